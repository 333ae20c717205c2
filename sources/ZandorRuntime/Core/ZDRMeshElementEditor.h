#pragma once

#include "ZandorRuntime/Core/ZDRMeshElement.h"

extern HBClass kZDRMeshElementEditorContextClass;

// A list of triangles that can be cut up. New triangles come last, so the numbers of the present
// ones stay valid, and all keep the winding of the one that they are cut from.
struct ZDRMeshElementEditor : HBObject {
    static constexpr HBClass& kClass = kZDRMeshElementEditorContextClass;

    HBRef<ZDRMeshElement> source;
    HBRef<ZDRMeshElement> generated; // null after a change
    HBRef<HBMutableData> indexes;
    uint32_t bytesPerIndex = 0; // 1, 2, 4 or 8; larger vertex numbers are cut to it
    int64_t count = 0;          // of triangles
};

uint32_t ZDRMeshElementEditorGetTypeID();
HBRef<ZDRMeshElementEditor> ZDRMeshElementEditorCreate(); // empty
// Null, after an error log, for what is no list of triangles. The capacity is a hint.
HBRef<ZDRMeshElementEditor> ZDRMeshElementEditorCreateWithMeshElement(ZDRMeshElement* element);
HBRef<ZDRMeshElementEditor> ZDRMeshElementEditorCreateWithMeshElementAndCapacity(
    ZDRMeshElement* element, int64_t capacity);

int64_t ZDRMeshElementEditorGetIndex(
    const ZDRMeshElementEditor* editor, int64_t triangle, int64_t corner);
void ZDRMeshElementEditorSetIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t corner, int64_t vertex);

// The following change nothing for a triangle that there is not, and say so with an error log. The
// first two give the number of the first new triangle, or -1.

// Into three, at a vertex inside.
int64_t ZDRMeshElementEditorSplitTriangleAtIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t vertex);
// Into two, at a vertex on edge 0 (a b), 1 (b c) or 2 (c a).
int64_t ZDRMeshElementEditorSplitTriangleEdgeAtIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t vertex, int edge);
// Into four, at a vertex on each edge.
void ZDRMeshElementEditorSubdivideTriangleAtIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t onCA, int64_t onAB, int64_t onBC);

// Made once for all changes so far; the editor keeps it.
ZDRMeshElement* ZDRMeshElementEditorGenerateMeshElement(ZDRMeshElementEditor* editor);
