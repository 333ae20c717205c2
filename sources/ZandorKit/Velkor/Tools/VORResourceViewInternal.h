#pragma once

#include "Host/Base/HBObject.h"
#include "ZandorKit/Velkor/Tools/VORTexturePictureInternal.h"
#include "ZandorKit/Velkor/Tools/VORToolInternal.h"

struct VORView;
struct ZDREngineContext;

extern HBClass kVORResourceViewClass;

// The textures that a renderer keeps: the atlases, with the memory that all textures take, and
// those that are in none.
struct VORResourceView : VORTool {
    static constexpr HBClass& kClass = kVORResourceViewClass;

    VORResourceView();

    void setView(const HBRef<VORView>& view); // not kept

private:
    void autoUpdate();
    void updateAtlases(ZDREngineContext* context);
    void updateTextures(ZDREngineContext* context);

    HBWeak<VORView> view;
};
