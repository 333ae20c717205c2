/*
 * Shows a tree of runtime nodes in an outline and lets the user hide, add and remove them. The
 * outline asks rowsBelow for rows, which are built from the ZDRNode objects under the scene's
 * lock. Edits go the other way, through the public VORNode in a transaction of their own, and then
 * updateSceneGraph posts the change and refreshes the outline. A new selection is posted and
 * handed to the type inspector.
 */
#include "ZandorKit/Velkor/Tools/VORSceneGraphViewInternal.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORTransaction.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Core/ZDRScene.h"

#include <cmath>

constinit HBClass kVORSceneGraphViewClass{
    .name = "VORSceneGraphView",
    .create = HBCreateInstance<VORSceneGraphView>,
};
HBString* const VORSceneGraphSelectedNodeDidChange = "VORSceneGraphSelectedNodeDidChange"_hb;

// Must match the place of "Visibility" among the columns and of its text in makeRow.
static constexpr int kVisibilityColumn = 1;

VORSceneGraphView::VORSceneGraphView()
    : VORTool("VORKitSceneGraphView")
    , typeInspector(HBCreate<VORTypeInspector>())
{
    auto list = find<GtkColumnView>("_outlineView");
    // Without its interface the tool stays usable but has no outline, so the other methods test
    // for that.
    if (!list)
        return;
    // Made in the body, when all members exist, because the source is this object. If asked now,
    // it has no root and gives no rows.
    outline = std::make_unique<VOROutline>(list,
        std::vector<VOROutline::Column>{{"Node", VOROutlineCell::Text, 230},
            {"Visibility", VOROutlineCell::Check, 80}, {"Geometry", VOROutlineCell::Text, 80},
            {"Bbox"}},
        this);
    if (typeInspector->mainView())
        gtk_paned_set_end_child(find<GtkPaned>("_mainView"), typeInspector->mainView());
    connect<&VORSceneGraphView::add>("add", "clicked");
    connect<&VORSceneGraphView::del>("del", "clicked");
}

void VORSceneGraphView::setRootNode(const HBRef<ZDRNode>& node)
{
    // Setting the same root again costs no refresh.
    if (rootNode == node)
        return;
    rootNode = node;
    if (outline)
        outline->refresh();
}

HBRef<ZDRNode> VORSceneGraphView::selectedNode() const
{
    const VOROutlineRow* row = outline ? outline->selected() : nullptr;
    return row ? HBCast<ZDRNode>(row->object.get()) : nullptr;
}

void VORSceneGraphView::updateSceneGraph()
{
    // A root that is in no scene has nobody to tell; only the outline is refreshed.
    if (auto scene = rootNode ? ZDRGetScene(rootNode) : nullptr)
        HBNotificationPost(kZDRSceneDidUpdateNotification, scene.get());
    if (outline)
        outline->refresh();
}

// Cells

static std::string labelOf(ZDRNode* node)
{
    // The node's own name comes first, then that of its geometry: an unnamed node with a geometry
    // "Box" is shown as "Box-node". A geometry without a name lends its class name in brackets.
    if (auto name = ZDREntityGetName(node))
        return name->utf8();
    auto geometry = ZDRNodeGetGeometry(node);
    if (!geometry)
        return "(N/A)";
    auto name = ZDREntityGetName(geometry);
    return name ? HBFormat("%@-node", name) : HBFormat("[%s]-node", geometry->objectClass()->name);
}

// "1" for a geometry of its own, "-1" when only a node below has one, "0" for none.
static const char* geometryOf(ZDRNode* node)
{
    if (ZDRNodeGetGeometry(node))
        return "1";
    bool hasBelow = false;
    ZDRNodeApplyHierarchy(node, [&](ZDRNode* below) -> int32_t {
        hasBelow = ZDRNodeGetGeometry(below);
        // The walk must stop at the first find, as the next node would overwrite hasBelow.
        return hasBelow ? kZDRNodeWalkStop : kZDRNodeWalkOn;
    });
    return hasBelow ? "-1" : "0";
}

static std::string textOfBox(const ZDRAABB& box)
{
    static constexpr double kInfinite = 1e6;
    if (std::abs(box.halfExtents.x) > kInfinite)
        return "<inf. box>";
    return HBFormat("<%.2f,%.2f,%.2f %.2f,%.2f,%.2f>", box.center.x, box.center.y, box.center.z,
        box.halfExtents.x, box.halfExtents.y, box.halfExtents.z);
}

static std::string boxesOf(ZDRNode* node)
{
    ZDRAABB box, all;
    bool isValid = ZDRNodeGetBoundingBox(node, false, &box);
    std::string text = HBFormat("local:%s (valid:%d)", textOfBox(box), isValid);
    // The box that takes in the nodes below is left out when there is none.
    if (ZDRNodeGetBoundingBox(node, true, &all))
        text += " hier:" + textOfBox(all);
    return text;
}

static VOROutlineRow makeRow(ZDRNode* node)
{
    std::string label = HBFormat("%p %s", static_cast<const void*>(node), labelOf(node));
    // The texts follow the order of the columns. The check box says visible, so it is the reverse
    // of hidden, and setText turns it back. The key is empty because the node alone identifies its
    // row.
    return {node, "", {label, ZDRNodeIsHidden(node) ? "0" : "1", geometryOf(node), boxesOf(node)},
        ZDRNodeHasChildren(node), nullptr};
}

std::vector<VOROutlineRow> VORSceneGraphView::rowsBelow(const VOROutlineRow* row)
{
    if (!rootNode)
        return {};
    // Held until the return, so that children, names and boxes of all these rows are read under
    // one lock.
    ZDREntityLockScene lock(rootNode);
    if (!row) {
        VOROutlineRow root = makeRow(rootNode);
        // The root is the only first row; opened, it shows its children at once.
        root.isOpenAtFirst = true;
        return {root};
    }
    // The cast needs no check, since makeRow puts nothing but nodes into rows.
    auto node = static_cast<ZDRNode*>(row->object.get());
    std::vector<VOROutlineRow> rows;
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) { rows.push_back(makeRow(child)); });
    return rows;
}

void VORSceneGraphView::selectionDidChange()
{
    HBNotificationPost(VORSceneGraphSelectedNodeDidChange, this);
    typeInspector->setInstance(selectedNode());
}

// Edits. The public objects make them, and so know of them.

template <class Edit> static void edit(const HBRef<ZDRNode>& node, const Edit& change)
{
    // Null when nothing is selected; the buttons then change nothing.
    if (!node)
        return;
    VORTransaction::begin();
    // A duration of 0 makes the change take effect at once instead of being animated.
    VORTransaction::setAnimationDuration(0);
    change(VORNode::nodeWithNodeRef(node));
    VORTransaction::commit();
    // Flushed before returning, because the callers go on to refresh the outline from the runtime
    // nodes, not from the public ones.
    VORTransaction::flush();
}

void VORSceneGraphView::setText(const VOROutlineRow& row, int column, const std::string& text)
{
    if (column != kVisibilityColumn)
        return;
    edit(HBCast<ZDRNode>(row.object.get()),
        [&](const HBRef<VORNode>& node) { node->setHidden(text == "0"); });
    updateSceneGraph();
}

void VORSceneGraphView::add()
{
    edit(selectedNode(), [](const HBRef<VORNode>& node) { node->addChildNode(VORNode::node()); });
    updateSceneGraph();
}

void VORSceneGraphView::del()
{
    edit(selectedNode(), [](const HBRef<VORNode>& node) { node->removeFromParentNode(); });
    updateSceneGraph();
}
