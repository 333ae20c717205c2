#pragma once

#include <glib-object.h>

struct VORRendererOwner;

// The properties "path" and "url" of a widget or paintable: the file with its scene. They are for
// interface files and bindings. A member of GObject's instances, which begin as zeros.
struct VORSourceProperties {
    static void install(GObjectClass* type, guint path, guint url);

    // What can't be opened shows nothing.
    void setPath(VORRendererOwner* owner, const GValue* value);
    void setURL(VORRendererOwner* owner, const GValue* value);
    void clear();

    char* path; // as set
    char* url;
};
