#pragma once

#include <cstdint>

struct ZDRLibrary;
struct ZDRMesh;
struct ZDRNode;
struct ZDRScene;

// The larger steps of ZDRIOFinalizeLoadScene. They change a scene that nobody shows yet, under its
// lock. The library may be null.

// The same picture in other numbers. One new node below the root turns what is not Y up: all below
// it stays as its author made it. Lengths are multiplied where they stand, in clips, too. A unit of
// 0 leaves them alone.
void ZDRIOConvertUpAxisAndUnit(ZDRScene* scene, ZDRLibrary* library, bool toYUp, float unit);

// Drops texture coordinates that no node uses, and makes equal vertices one.
void ZDRIOCleanUpMeshes(ZDRScene* scene, ZDRLibrary* library);

// Gives the scene smaller copies of its pictures until they fit. Other scenes may show the same
// pictures, and keep them.
void ZDRIOLimitImageMemory(ZDRScene* scene, uint64_t budget, bool decodeAll);

// One geometry in place of the tree, where it shows the same and fits into the video memory.
void ZDRIOFlattenScene(ZDRScene* scene, ZDRLibrary* library, uint64_t videoMemory);
