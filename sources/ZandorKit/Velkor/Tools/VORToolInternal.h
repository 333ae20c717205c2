#pragma once

#include "Host/Base/HBObject.h"

#include <functional>
#include <gtk/gtk.h>
#include <string>
#include <vector>

// A part of the tools, whose widgets come from an interface text with its name. Only for the main
// thread.
struct VORTool : HBObject {
    GtkWidget* mainView() const { return view; } // null when the text can't be loaded

    // By the name in the text. Null without it.
    template <class T> T* find(const char* id) const
    {
        return builder ? reinterpret_cast<T*>(gtk_builder_get_object(builder, id)) : nullptr;
    }

protected:
    explicit VORTool(const char* interface);
    ~VORTool();

    virtual void windowDidClose() { } // when the main view is a window, which can't be shown again

    // Calls a function of the tool when a widget sends the signal.
    template <auto action> void connect(const char* id, const char* signal)
    {
        if (auto widget = find<GObject>(id))
            g_signal_connect_swapped(widget, signal, G_CALLBACK(call<action>), this);
    }

private:
    template <class Tool> static Tool* toolOf(VORTool* tool, void (Tool::*)())
    {
        return static_cast<Tool*>(tool);
    }
    template <auto action> static void call(VORTool* tool) { (toolOf(tool, action)->*action)(); }

    static void findWindow(VORTool* tool);

    GtkBuilder* const builder;
    GtkWidget* const view;
};

// Calls a function every so many seconds while the widget is on screen, and when it comes there.
// An empty one ends that.
void VORCallWhileShown(GtkWidget* widget, double interval, std::function<void()> function);

// Fills a drop-down with texts. The chosen one stays if it is still there, or else it is the first.
void VORSetChoices(GtkDropDown* menu, const std::vector<std::string>& texts);
