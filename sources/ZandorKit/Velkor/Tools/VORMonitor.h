#pragma once

#include "ZandorKit/Velkor/VORView.h"

extern HBClass kVORMonitorClass;

// A window with all that is inside a view: the nodes and their members, which can be changed, the
// textures of the renderer, what was loaded with the scene, and the pictures of each pass.
//
//   auto monitor = VORMonitor::monitor(); // its window closes with the last reference
//   monitor->setVORView(view);
//   monitor->launchMonitor();
//
// Only for the main thread.
struct VORMonitor : HBObject {
    static constexpr HBClass& kClass = kVORMonitorClass;

    static HBRef<VORMonitor> monitor();

    // Not kept. The window follows the view's scene, and closes with the view's own window.
    void setVORView(const HBRef<VORView>& view);
    void launchMonitor();                   // shows the window, also after it was closed
    void showModelInspector(int32_t index); // 0 nodes, 1 textures, 2 library, 3 passes
    GtkWidget* window() const;              // null before it is shown, and after it was closed

protected:
    VORMonitor();
    ~VORMonitor();

private:
    const std::unique_ptr<struct VORMonitorReserved> own;
};
