#pragma once

#include "Host/Base/HBArray.h"
#include "ZandorRuntime/Math/ZDRVector3.h"

extern HBClass kZDROctreeContextClass;

// Boxes within boxes, until few elements are left in each.
struct ZDROctree : HBObject {
    static constexpr HBClass& kClass = kZDROctreeContextClass;

    // Octant i has the upper half of x, y, z where the bits 0, 1, 2 of i are set. Null where
    // nothing is.
    HBRef<ZDROctree> children[8];
    ZDRVector3 min{-1, -1, -1}, max{1, 1, 1};
    HBRef<HBArray> elements; // of a leaf, and those that no octant took; null when there are none
};

// Answers 0 when the element belongs to the box.
struct ZDROctreeTest {
    int (*compare)(HBObject* element, const ZDRVector3& min, const ZDRVector3& max);
};

uint32_t ZDROctreeGetTypeID();
HBRef<ZDROctree> ZDROctreeCreate();
HBRef<ZDROctree> ZDROctreeCreateWithBBOX(const ZDRVector3& min, const ZDRVector3& max);

// Fewer elements than the threshold make a leaf, which keeps the array. Each of more goes to the
// first octant that takes it. A box of the 32nd level is a leaf, whatever it holds.
void ZDROctreeInsertElements(
    ZDROctree* octree, const ZDROctreeTest& test, int64_t threshold, HBArray* elements);
