// Bounding volumes of nodes.

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNodeInternal.h"

#include <emmintrin.h>
#include <limits>

// A node with a fixed box is never marked box-dirty here, but its always-rendered mark is set all
// the same, because that answer also depends on children, which a fixed box doesn't cover.
void ZDRNodeMarkBoxesDirty(ZDRNode* node, bool includeLocal)
{
    node->flags |= kZDRNodeAlwaysRenderedDirty;
    if (!(node->flags & kZDRNodeHasFixedBox)) {
        node->flags |= kZDRNodeSubtreeBoxDirty;
        if (includeLocal)
            node->flags |= kZDRNodeLocalBoxDirty;
    }
    // Up to the root: a dirty ancestor may have clean ones, because hidden nodes and nodes without
    // a box stay dirty.
    for (ZDRNode* above = node->parent; above; above = above->parent) {
        above->flags |= kZDRNodeAlwaysRenderedDirty;
        // An ancestor with a fixed box keeps it, yet the walk goes on past it, since the
        // always-rendered answers further up may still change.
        if (!(above->flags & kZDRNodeHasFixedBox))
            above->flags |= kZDRNodeSubtreeBoxDirty;
    }
}

void ZDRNodeBoundingBoxDidUpdate(ZDRNode* node)
{
    ZDRNodeMarkBoxesDirty(node, true);
}

// With a null box the node goes back to computed boxes.
void ZDRNodeSetBoundingBox(ZDRNode* node, const ZDRAABB* box)
{
    // The old fixed box must go first: while the flag is on, marking would skip this node, and the
    // old box would still be handed out.
    ZDRNodeSetFlag(node, kZDRNodeHasFixedBox, false);
    ZDRNodeMarkBoxesDirty(node, true);
    if (!box)
        return;
    node->box = *box;
    // With both marks gone, the getters hand out the given box without computing anything.
    node->flags &= ~(kZDRNodeSubtreeBoxDirty | kZDRNodeLocalBoxDirty);
    ZDRNodeSetFlag(node, kZDRNodeHasFixedBox, true);
}

// Zero is allowed, so a flat box with half extents (1, 1, 0) counts. One negative number is enough
// to make the box invalid.
static bool isValid(const ZDRAABB& box)
{
    auto [x, y, z] = box.halfExtents;
    return x >= 0 && y >= 0 && z >= 0;
}

static void computeLocalBox(ZDRNode* node, ZDRAABB* box)
{
    ZDRAABBInvalidate(box);
    ZDRMorpher* morpher = ZDRNodeGetMorpher(node);
    if (morpher)
        ZDRMorpherUpdateIfNeeded(morpher, node);
    // A morpher's geometry takes the place of the node's own, so the box fits the shape after
    // morphing.
    ZDRGeometry* shown = morpher ? ZDRMorpherGetMorphedGeometry(morpher) : node->geometry.get();
    ZDRVector3 minimum, maximum{1, 1, 1};
    // Without a geometry, a renderer delegate is enough to get a box, with its upper corner at (1,
    // 1, 1). If neither gives bounds, the box stays invalidated.
    if (shown ? ZDRGetBoundingBox(shown, false, &minimum, &maximum)
              : ZDRNodeGetRendererDelegate(node) != nullptr)
        ZDRAABBCreateFromExtrema(box, minimum, maximum);
}

// Tries the skinner first, then the kept box, then computes. The skinner's box is never kept in
// the node. A fixed box comes back from here too, unless a skinner answers before it.
bool ZDRNodeGetLocalBoundingBox(ZDRNode* node, ZDRAABB* box)
{
    ZDRSkinner* skinner = node->geometry ? ZDRNodeGetSkinner(node) : nullptr;
    if (skinner) {
        ZDRSkinnerGetBoundingBox(skinner, node, box); // moves with the joints
        if (isValid(*box))
            return true;
    }
    if (!(node->flags & kZDRNodeLocalBoxDirty)) {
        *box = node->box;
        return isValid(*box);
    }
    bool keepsIt = !node->firstChild; // else the place is that of the whole subtree's box
    if (keepsIt)
        node->flags &= ~kZDRNodeLocalBoxDirty; // before the mesh is brought up to date and says so
    // If the morpher's update marks the box dirty again, that mark survives, and the next call
    // computes once more.
    computeLocalBox(node, box);
    if (keepsIt)
        node->box = *box;
    return isValid(*box);
}

namespace {

// A box that grows by its corners, two numbers at a time: x and y, then z and one that doesn't
// count.
class GrowingBox {
public:
    // Moves the center as a point and takes the half extents along the absolute values of the
    // axes, which gives the same bounds as moving all eight corners. A quarter turn about z makes
    // the x axis (0, 1) and the y axis (-1, 0), so half extents (2, 1) become (0, 2) + (1, 0) =
    // (1, 2). Without the absolute values the first would be -1.
    void add(const ZDRAABB& box, const ZDRMatrix4x4& m)
    {
        const auto& [center, half] = box;
        for (int i = 0; i < 2; i++) {
            // Each axis takes four numbers of the matrix, and the last four hold the translation.
            // Round 0 reads the x and y parts of each, round 1 the z part and the one that doesn't
            // count.
            __m128d x = _mm_loadu_pd(m.m + 2 * i), y = _mm_loadu_pd(m.m + 4 + 2 * i);
            __m128d z = _mm_loadu_pd(m.m + 8 + 2 * i), place = _mm_loadu_pd(m.m + 12 + 2 * i);
            __m128d middle = center.x * x + center.y * y + center.z * z + place;
            __m128d extent = size(half.x * x) + size(half.y * y) + size(half.z * z);
            low[i] = _mm_min_pd(low[i], middle - extent);
            high[i] = _mm_max_pd(high[i], middle + extent);
        }
    }

    void add(const ZDRAABB& box) { add(box, kZDRMatrix4x4Identity); }

    // One number is enough to tell, because adding a box moves all corners together. A box of no
    // size isn't empty.
    bool isEmpty() const { return low[0][0] > high[0][0]; }

    // Corners -1 and 3 give center 1 and half extent 2. Call it only when something was added: an
    // empty one would give negative half extents.
    ZDRAABB box() const
    {
        __m128d center[] = {(low[0] + high[0]) * 0.5, (low[1] + high[1]) * 0.5};
        __m128d half[] = {(high[0] - low[0]) * 0.5, (high[1] - low[1]) * 0.5};
        return {{center[0][0], center[0][1], center[1][0]}, {half[0][0], half[0][1], half[1][0]}};
    }

private:
    // -0.0 has only the sign bit set, so this clears the sign of both numbers.
    static __m128d size(__m128d numbers) { return _mm_andnot_pd(_mm_set1_pd(-0.0), numbers); }

    static constexpr double kMost = std::numeric_limits<double>::max();
    // Starts inside out, so that the first box added replaces both corners.
    __m128d low[2] = {{kMost, kMost}, {kMost, kMost}};
    __m128d high[2] = {{-kMost, -kMost}, {-kMost, -kMost}};
};

} // namespace

bool ZDRNodeGetBoundingBox(ZDRNode* node, bool recursive, ZDRAABB* box)
{
    // Leaves the marks alone, so a hidden node that was dirty is still dirty when it is shown.
    if (node->hidden) {
        ZDRAABBInvalidate(box);
        return false;
    }
    // The kept box may include the children, so a call that isn't recursive can use it only when
    // it is fixed.
    if (!(node->flags & kZDRNodeSubtreeBoxDirty)
        && (recursive || node->flags & kZDRNodeHasFixedBox)) {
        *box = node->box;
        return true;
    }
    bool found = ZDRNodeGetLocalBoundingBox(node, box);
    if (!recursive)
        return found;
    if (!node->firstChild) {
        // The local mark is still set when the box came from a skinner or was marked dirty
        // meanwhile. Then node->box can't be relied on, and the subtree stays dirty.
        if (found && !(node->flags & kZDRNodeLocalBoxDirty)) // what is kept of a leaf is all of it
            ZDRNodeSetFlag(node, kZDRNodeSubtreeBoxDirty, false);
        return found;
    }
    GrowingBox whole;
    if (found)
        whole.add(*box);
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling) {
        ZDRNodeWillVisit(child->nextSibling);
        ZDRAABB childBox;
        // A child's box is in the child's own space, and its matrix brings it into this node's.
        // Children that are hidden or have no box add nothing.
        if (ZDRNodeGetBoundingBox(child, true, &childBox))
            whole.add(childBox, ZDRTransformsGetMatrix(child->transforms));
    }
    if (whole.isEmpty())
        return false;
    node->box = *box = whole.box();
    ZDRNodeSetFlag(node, kZDRNodeSubtreeBoxDirty, false);
    // Otherwise the local getter would take the subtree's box for what the node itself draws.
    ZDRNodeSetFlag(node, kZDRNodeLocalBoxDirty, true); // it has lost its place
    return true;
}

// The kept subtree boxes may include floors, so the result is gathered anew on each call and isn't
// kept. Only a fixed box is taken as it is, for the whole subtree.
bool ZDRNodeGetBoundingBoxOmittingFloor(ZDRNode* node, ZDRAABB* box)
{
    ZDRAABBInvalidate(box);
    if (node->hidden)
        return false;
    bool isFloor = ZDRNodeGetFloor(node);
    if (node->flags & kZDRNodeHasFixedBox && !isFloor)
        return ZDRNodeGetBoundingBox(node, true, box);
    bool found = !isFloor && ZDRNodeGetLocalBoundingBox(node, box);
    if (!node->firstChild)
        return found;
    GrowingBox whole;
    if (found)
        whole.add(*box);
    for (ZDRNode* child = node->firstChild; child; child = child->nextSibling) {
        ZDRAABB childBox;
        // A floor among the children is left out with all below it. If the starting node is a
        // floor, only its own box is left out and its children still count.
        if (!ZDRNodeGetFloor(child) && ZDRNodeGetBoundingBoxOmittingFloor(child, &childBox))
            whole.add(childBox, ZDRTransformsGetMatrix(child->transforms));
    }
    if (!whole.isEmpty())
        *box = whole.box();
    return !whole.isEmpty();
}

bool ZDRNodeGetBoundingBox(
    HBObject* object, bool recursive, ZDRVector3* minimum, ZDRVector3* maximum)
{
    ZDRAABB box;
    bool found = ZDRNodeGetBoundingBox(static_cast<ZDRNode*>(object), recursive, &box);
    // The corners are written even when nothing was found, so callers must look at the result
    // first.
    ZDRAABBGetExtrema(box, minimum, maximum);
    return found;
}

// Nothing is kept here: the spheres are gathered anew on each call, and hidden nodes count too.
bool ZDRNodeGetBoundingSphere(HBObject* object, bool recursive, ZDRSphere* sphere)
{
    auto node = static_cast<ZDRNode*>(object);
    bool found = node->geometry && ZDRGetBoundingSphere(node->geometry, recursive, sphere);
    // Radius -1 marks the empty sphere, from which the merging below can start.
    if (!found)
        *sphere = {{}, -1};
    for (ZDRNode* child = recursive ? node->firstChild.get() : nullptr; child;
         child = child->nextSibling) {
        ZDRSphere childSphere;
        if (!ZDRNodeGetBoundingSphere(child, true, &childSphere))
            continue;
        // Must come before the merging, which needs both spheres in this node's space.
        ZDRTransformBoundingSphere(childSphere, child->transforms, &childSphere);
        ZDRSphereMakeByMergingSpheres(sphere, *sphere, childSphere); // the empty one adds nothing
        found = true;
    }
    return found;
}
