#pragma once

#include "ZandorKit/Velkor/Tools/VORTypeInspectorInternal.h"
#include "ZandorRuntime/Core/ZDRNode.h"

extern HBClass kVORSceneGraphViewClass;
extern HBString* const VORSceneGraphSelectedNodeDidChange; // posted by the view

// The tree of nodes below a root, with the members of the selected one. Nodes can be hidden, added
// and removed, as if the program had done so.
struct VORSceneGraphView : VORTool, VOROutlineSource {
    static constexpr HBClass& kClass = kVORSceneGraphViewClass;

    VORSceneGraphView();

    void setRootNode(const HBRef<ZDRNode>& node);
    HBRef<ZDRNode> selectedNode() const;
    void updateSceneGraph(); // tells others that the scene has changed, and shows it

    std::vector<VOROutlineRow> rowsBelow(const VOROutlineRow* row) override;
    void setText(const VOROutlineRow& row, int column, const std::string& text) override;
    void selectionDidChange() override;

    HBRef<VORTypeInspector> typeInspector;
    std::unique_ptr<VOROutline> outline; // null without its interface

private:
    void add(); // a node below the selected one
    void del();

    HBRef<ZDRNode> rootNode;
};
