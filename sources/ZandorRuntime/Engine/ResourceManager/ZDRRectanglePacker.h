#pragma once

#include "Host/Base/HBObject.h"
#include "ZandorRuntime/Math/ZDRRect.h"

#include <memory>

extern HBClass kZDRRectanglePackerContextClass;

// Hands out rectangles of a texture, so that many small images share it. Each one splits a free
// rectangle into itself and two leftovers; they merge again when all three are free. This is known
// as guillotine packing.
struct ZDRRectanglePacker : HBObject {
    static constexpr HBClass& kClass = kZDRRectanglePackerContextClass;

    struct Node {
        std::unique_ptr<Node> smaller, larger; // the leftovers, null when there is nothing left
        std::unique_ptr<Node> taken;           // null for a leaf
        Node* parent = nullptr;
        ZDRRect rect;
        bool free = true; // also of a node that is split
    };

    std::unique_ptr<Node> root;
    double paddingX = 0, paddingY = 0;
    HBRef<HBObject> texture;
};

HBRef<ZDRRectanglePacker> ZDRRectanglePackerCreateWithSize(float width, float height);

// The gaps to the right of and below each rectangle.
void ZDRRectanglePackerSetPadding(ZDRRectanglePacker* packer, double x, double y);

// False, with nothing changed, when there is no room.
bool ZDRRectanglePackerGetRectWithSize(
    ZDRRectanglePacker* packer, ZDRRect* rect, float width, float height);
bool ZDRRectanglePackerReleaseRect(ZDRRectanglePacker* packer, const ZDRRect& rect);
bool ZDRRectanglePackerIsEmpty(const ZDRRectanglePacker* packer); // true for null

HBObject* ZDRRectanglePackerGetTexture(const ZDRRectanglePacker* packer);
void ZDRRectanglePackerSetTexture(ZDRRectanglePacker* packer, HBObject* texture);
