#pragma once

#include "ZandorKit/Velkor/Tools/VORToolInternal.h"

struct VORNode;
struct VORView;
struct ZDREngineContext;

extern HBClass kVORRendererOptionsPanelClass;

// How a view draws: a small window for it, which the gear in the statistics opens. A frame can be
// captured there and drawn again element by element.
struct VORRendererOptionsPanel : VORTool {
    static constexpr HBClass& kClass = kVORRendererOptionsPanelClass;

    // There is one for each view, until it is closed. Null when it can't be made.
    static HBRef<VORRendererOptionsPanel> rendererOptionsPanelForView(const HBRef<VORView>& view);
    void open();  // shows it, in front of others
    void close(); // what was captured stays on screen

    explicit VORRendererOptionsPanel(const HBRef<VORView>& view);

private:
    void windowDidClose() override;
    void GLOWToggled();
    void showBoundingBoxesToggled();
    void showBoundingSpheresToggled();
    void SSAOToggled();
    void disablePassesToggle();
    void setAntialiasingLevel();
    void updateCameras();
    void selectCamera();
    void runBench();
    void capture();
    void updateSeek();

    bool isOn(const char* id) const;
    void setOption(const char* id, HBString* option, bool changesPasses);
    void limitElements(uint32_t count); // 0: all

    HBWeak<VORView> view;
    std::vector<HBRef<VORNode>> cameras; // as in the list
    bool isListing = false;
};
