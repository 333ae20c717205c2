#pragma once

#include "ZandorIO/ZDRLibrary.h"
#include "ZandorKit/Velkor/Tools/VOROutlineInternal.h"

extern HBClass kVORLibraryViewClass;

// What was loaded with a scene, by kind.
struct VORLibraryView : VORTool, VOROutlineSource {
    static constexpr HBClass& kClass = kVORLibraryViewClass;

    VORLibraryView();

    void setLibrary(const HBRef<ZDRLibrary>& library);

    std::vector<VOROutlineRow> rowsBelow(const VOROutlineRow* row) override;

    std::unique_ptr<VOROutline> outline; // null without its interface

private:
    HBRef<ZDRLibrary> library;
};
