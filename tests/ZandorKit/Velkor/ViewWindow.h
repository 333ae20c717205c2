#pragma once

#include "Host/Graphics/HGImage.h"
#include "ZandorKit/Views.h"

#include <atomic>
#include <functional>
#include <gtk/gtk.h>
#include <string>

void startToolkit(); // whose warnings end the process

// In a process of its own, with these variables. 0 when it succeeds.
int runDisabledTest(const std::string& name, const std::string& environment = "");

// A view in a window, and what is needed to look at it.
class ViewWindow {
public:
    explicit ViewWindow(const HBRef<VORView>& view, int width = 64, int height = 64);
    ~ViewWindow();
    ViewWindow(const ViewWindow&) = delete;
    ViewWindow& operator=(const ViewWindow&) = delete;

    HBRef<HGImage> picture() const; // of the view

    GtkWidget* const window;
    GtkWidget* const widget;
};

// A delegate that counts frames, passes of a refinement as well.
struct FrameCounter : VORSceneRendererDelegate {
    void rendererWillRenderScene(VORSceneRenderer&, const HBRef<VORScene>&, double) override
    {
        count++;
    }
    std::atomic<int> count = 0;
};

// What GTK shows of it, with the top row first. Null when that is nothing.
HBRef<HGImage> copyPictureOfWidget(GtkWidget* widget, int pixelsPerPoint = 1);

// Runs the main loop until that holds. False when it doesn't within 30 seconds.
bool waitUntil(const std::function<bool()>& holds);
void runLoopFor(double seconds);

// A red plane of 2 x 1 that stands on the x axis, before an orthographic camera of scale 1. It
// fills the upper half of a square view.
HBRef<VORScene> makeHalf();
// Whether rows 0 to 31 are red, and the others white.
bool showsHalf(const HBRef<HGImage>& picture);
