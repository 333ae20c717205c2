/*
 * Cuts up a list of triangles that is held as packed bytes, three indices after each other for a
 * triangle. An editor starts empty or with a copy of an element's indices. The three cuts first go
 * through beginCut, which checks the triangle, drops the element generated before and makes room
 * at the end; then they rewrite the old triangle in place and fill the new ones.
 * ZDRMeshElementEditorGenerateMeshElement turns the present bytes into an element and keeps it, so
 * that asking again without a cut costs nothing.
 */
#include "ZandorRuntime/Core/ZDRMeshElementEditor.h"

#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cstring>

constinit HBClass kZDRMeshElementEditorContextClass{.name = "ZDRMeshElementEditor"};

uint32_t ZDRMeshElementEditorGetTypeID()
{
    return ZDRTypeRegister(kZDRMeshElementEditorContextClass);
}

HBRef<ZDRMeshElementEditor> ZDRMeshElementEditorCreate()
{
    auto editor = HBCreate<ZDRMeshElementEditor>();
    editor->indexes = HBMutableDataCreate();
    return editor;
}

HBRef<ZDRMeshElementEditor> ZDRMeshElementEditorCreateWithMeshElement(ZDRMeshElement* element)
{
    return ZDRMeshElementEditorCreateWithMeshElementAndCapacity(element, 0);
}

HBRef<ZDRMeshElementEditor> ZDRMeshElementEditorCreateWithMeshElementAndCapacity(
    ZDRMeshElement* element, int64_t capacity)
{
    // Triangle n must lie at index 3 * n to be rewritten alone; in a strip, neighbours share their
    // indices.
    if (element->type != kZDRMeshElementTriangles) {
        ZDRLogErr(
            "ZDRMeshElementEditorCreateWithMeshElement: mesh element is not a triangle array");
        return nullptr;
    }
    auto editor = ZDRMeshElementEditorCreate();
    editor->source = element;
    editor->bytesPerIndex = element->bytesPerIndex;
    const HBData* indexes = element->indexes;
    int64_t length = 3 * int64_t(element->bytesPerIndex);
    if (!indexes || !length)
        return editor;
    // The smaller of the stated count and what the data holds, so that the copy below stays within
    // the data: 40 bytes at 2 bytes per index give 40 / 6 = 6 triangles, even if the element says
    // 10.
    editor->count = std::min<int64_t>(element->count, indexes->length() / length);
    if (!editor->count)
        return editor;
    int64_t reserved = std::max(capacity, editor->count) * length;
    // The reserved length comes first and the used one last, since the length has to end as count
    // * 3 * bytesPerIndex. A capacity below the count was raised to it.
    bool hasMemory =
        editor->indexes->setLength(reserved) && editor->indexes->setLength(editor->count * length);
    if (!hasMemory)
        return nullptr;
    std::memcpy(editor->indexes->mutableBytes(), indexes->bytes(), size_t(editor->count * length));
    return editor;
}

// Indices

static bool isKnownWidth(uint32_t bytes)
{
    if (bytes == 1 || bytes == 2 || bytes == 4 || bytes == 8)
        return true;
    ZDRLogErr("_ZDRMeshElementEditorSetIndex unknown bytes per index");
    return false;
}

int64_t ZDRMeshElementEditorGetIndex(
    const ZDRMeshElementEditor* editor, int64_t triangle, int64_t corner)
{
    uint32_t bytes = editor->bytesPerIndex;
    if (!isKnownWidth(bytes))
        return -1;
    // Must start as 0, for the copy fills the low bytes only. At width 2 the bytes 34 12 give
    // 0x1234.
    uint64_t vertex = 0; // least significant byte first
    std::memcpy(&vertex, editor->indexes->bytes() + (3 * triangle + corner) * bytes, bytes);
    return int64_t(vertex);
}

// Writes the low bytes only: 300 at width 1 is read back as 44. Triangle and corner are not
// compared with the count here; the cuts rely on beginCut for that.
void ZDRMeshElementEditorSetIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t corner, int64_t vertex)
{
    uint32_t bytes = editor->bytesPerIndex;
    if (isKnownWidth(bytes))
        std::memcpy(
            editor->indexes->mutableBytes() + (3 * triangle + corner) * bytes, &vertex, bytes);
}

static void setTriangle(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t a, int64_t b, int64_t c)
{
    ZDRMeshElementEditorSetIndex(editor, triangle, 0, a);
    ZDRMeshElementEditorSetIndex(editor, triangle, 1, b);
    ZDRMeshElementEditorSetIndex(editor, triangle, 2, c);
}

// The number of the first of some new triangles, or -1 when the one to be cut is not there.
static int64_t beginCut(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t newTriangles, const char* function)
{
    // Comes before the check, so a refused cut also makes the next generation build a new element.
    editor->generated = nullptr;
    int64_t count = editor->count;
    // A negative number becomes a huge unsigned one, so one comparison covers both ends.
    if (uint64_t(triangle) >= uint64_t(count)) {
        ZDRLogErr("%s: triangleIndex out of bounds", function);
        return -1;
    }
    // In bytes: 10 triangles and 2 new ones at width 2 take 12 * 3 * 2 = 72. The count grows only
    // after this has succeeded.
    if (!editor->indexes->setLength((count + newTriangles) * 3 * editor->bytesPerIndex))
        return -1;
    editor->count += newTriangles;
    return count;
}

// Cuts

int64_t ZDRMeshElementEditorSplitTriangleAtIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t vertex)
{
    int64_t added = beginCut(editor, triangle, 2, "ZDRMeshElementEditorSplitTriangleAtIndex");
    if (added < 0)
        return -1;
    // All corners are read before the first write, which overwrites this very triangle.
    int64_t a = ZDRMeshElementEditorGetIndex(editor, triangle, 0);
    int64_t b = ZDRMeshElementEditorGetIndex(editor, triangle, 1);
    int64_t c = ZDRMeshElementEditorGetIndex(editor, triangle, 2);
    // (0, 1, 2) cut at 9 becomes (0, 9, 2), (0, 1, 9) and (9, 1, 2). Each keeps one old edge in
    // its old direction, and with it the winding.
    setTriangle(editor, triangle, a, vertex, c);
    setTriangle(editor, added, a, b, vertex);
    setTriangle(editor, added + 1, vertex, b, c);
    return added;
}

// Only this triangle is cut. A neighbour along the same edge stays whole until the caller cuts it
// too.
int64_t ZDRMeshElementEditorSplitTriangleEdgeAtIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t vertex, int edge)
{
    int64_t added = beginCut(editor, triangle, 1, "ZDRMeshElementEditorSplitTriangleAtIndex");
    if (added < 0)
        return -1;
    int64_t a = ZDRMeshElementEditorGetIndex(editor, triangle, 0);
    int64_t b = ZDRMeshElementEditorGetIndex(editor, triangle, 1);
    int64_t c = ZDRMeshElementEditorGetIndex(editor, triangle, 2);
    // For (0, 1, 2) and vertex 9, edge 0 gives (0, 9, 2) and (9, 1, 2), edge 1 gives (0, 1, 9) and
    // (0, 9, 2), edge 2 gives (0, 1, 9) and (9, 1, 2).
    if (edge == 0) {
        setTriangle(editor, triangle, a, vertex, c);
        setTriangle(editor, added, vertex, b, c);
    } else if (edge == 1) {
        setTriangle(editor, triangle, a, b, vertex);
        setTriangle(editor, added, a, vertex, c);
    } else if (edge == 2) {
        setTriangle(editor, triangle, a, b, vertex);
        setTriangle(editor, added, vertex, b, c);
    }
    return added;
}

void ZDRMeshElementEditorSubdivideTriangleAtIndex(
    ZDRMeshElementEditor* editor, int64_t triangle, int64_t onCA, int64_t onAB, int64_t onBC)
{
    int64_t added = beginCut(editor, triangle, 3, "ZDRMeshElementEditorSubdivideTriangleAtIndex");
    if (added < 0)
        return;
    int64_t a = ZDRMeshElementEditorGetIndex(editor, triangle, 0);
    int64_t b = ZDRMeshElementEditorGetIndex(editor, triangle, 1);
    int64_t c = ZDRMeshElementEditorGetIndex(editor, triangle, 2);
    // With 3 on a b, 4 on b c and 5 on c a, (0, 1, 2) becomes the corners (0, 3, 5), (5, 4, 2) and
    // (3, 1, 4) around the middle (5, 3, 4).
    setTriangle(editor, triangle, a, onAB, onCA);
    setTriangle(editor, added, onCA, onBC, c);
    setTriangle(editor, added + 1, onCA, onAB, onBC);
    setTriangle(editor, added + 2, onAB, b, onBC);
}

ZDRMeshElement* ZDRMeshElementEditorGenerateMeshElement(ZDRMeshElementEditor* editor)
{
    // The editor's reference is dropped by the next cut, so a caller that needs the element for
    // longer must hold its own.
    if (editor->generated)
        return editor->generated;
    auto element = ZDRMeshElementCreate();
    // The one property taken over from the source; its primitive normals are not passed on.
    element->doubleSided = editor->source && editor->source->doubleSided;
    ZDRMeshElementSetCount(element, editor->count);
    auto indexes = HBDataCreate(editor->indexes->bytes(), editor->indexes->length());
    ZDRMeshElementSetIndexes(element, indexes, editor->bytesPerIndex);
    editor->generated = element;
    return element;
}
