#pragma once

#include "ZandorKit/Velkor/Tools/VOROutlineInternal.h"

extern HBClass kVORTypeInspectorClass;

// Shows the members of an object and of all that it holds. Plain values can be changed: the public
// object follows, and the next frame shows it.
struct VORTypeInspector : VORTool, VOROutlineSource {
    static constexpr HBClass& kClass = kVORTypeInspectorClass;

    VORTypeInspector();

    HBRef<HBObject> instance() const { return inspected; }
    void setInstance(const HBRef<HBObject>& object);

    std::vector<VOROutlineRow> rowsBelow(const VOROutlineRow* row) override;
    void setText(const VOROutlineRow& row, int column, const std::string& text) override;

    std::unique_ptr<VOROutline> outline; // null without its interface

private:
    HBRef<HBObject> inspected;
};
