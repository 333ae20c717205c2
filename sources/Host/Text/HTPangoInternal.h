#pragma once

#include "Host/Base/HBLock.h"

#include <memory>
#include <pango/pango.h>

// Pango's objects may be used from one thread at a time, and share much. Whoever calls it holds
// this lock, and makes or releases no HTFont meanwhile.
extern HBMutex kHTPangoLock;

// Both for the whole process; places and widths are not rounded. Null on a machine without fonts.
PangoContext* HTPangoGetContext();

struct HTPangoRelease {
    void operator()(PangoFontDescription* description) const
    {
        pango_font_description_free(description);
    }
    void operator()(PangoAttrList* attributes) const { pango_attr_list_unref(attributes); }
    void operator()(PangoLayoutIter* line) const { pango_layout_iter_free(line); }
    void operator()(void* object) const { g_object_unref(object); }
};
template <class T> using HTPangoRef = std::unique_ptr<T, HTPangoRelease>;

HTPangoRef<PangoFontDescription> HTPangoCreateFontDescription(const char* name, double size);

struct HTFont;
HBRef<HTFont> HTFontCreateWithPangoFont(PangoFont* font); // takes the lock
