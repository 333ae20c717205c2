#pragma once

#include "ZandorRuntime/Foundation/ZDRType.h"

extern HBClass kZDRModelDescriptionContextClass;

// Where a key path leads: a value inside an object. Without an address it leads nowhere.
struct ZDRModelInfo {
    HBObject* owner = nullptr; // not retained
    void* address = nullptr;
    ZDRBaseType baseType = kZDRBaseTypeNone;
    ZDRTypeSemantic typeSemantic = kZDRTypeSemanticPlain;
};

// The same as an object.
struct ZDRModelDescription : HBObject, ZDRModelInfo {
    static constexpr HBClass& kClass = kZDRModelDescriptionContextClass;
};

uint32_t ZDRModelDescriptionGetTypeID();
HBRef<ZDRModelDescription> ZDRModelDescriptionCreate();
HBObject* ZDRModelDescriptionGetOwner(const ZDRModelInfo* description);
void* ZDRModelDescriptionGetAddress(const ZDRModelInfo* description);
ZDRBaseType ZDRModelDescriptionGetBaseType(const ZDRModelInfo* description);
ZDRTypeSemantic ZDRModelDescriptionGetTypeSemantic(const ZDRModelInfo* description);

// Key paths are words with dots between them, such as "geometry.firstMaterial.diffuse.color.r". A
// node knows "position", "scale", "rotation.euler", "matrix", "alpha" and "hidden", and paths go on
// behind its "geometry", "camera", "light" and "morpher".

// These words stand in paths that others make.
extern HBString* const kZDRModelPathTransform;
extern HBString* const kZDRModelPathTranslation;
extern HBString* const kZDRModelPathScale;
extern HBString* const kZDRModelPathAlpha;
extern HBString* const kZDRModelPathHidden;
extern HBString* const kZDRModelPathFOVX;
extern HBString* const kZDRModelPathWeight;
extern HBString* const kZDRModelPathEntityCustomAttribute; // a custom value's key follows

// Resolve a path under the lock of the object's scene. What is missing on the way, such as the slot
// of a colour, is made. Paths of documents, already split since IDs may contain dots, can begin
// with "/" and the ID of an entity, in the library or below the object. `logErrors` asks for the
// messages about words that an object doesn't know.
ZDRModelInfo ZDRHBTypeGetModelInfoAtPath(
    HBObject* object, const HBString* keyPath, bool logErrors = false);
ZDRModelInfo ZDRHBTypeGetModelInfoAtSplittedPath(
    HBObject* object, const HBArray* components, ZDRLibrary* library, bool logErrors);
// Null for a null object only.
HBRef<ZDRModelDescription> ZDRHBTypeCopyModelInfoAtPath(
    HBObject* object, const HBString* keyPath, bool logErrors = false);
HBRef<ZDRModelDescription> ZDRHBTypeCopyModelInfoAtSplittedPath(
    HBObject* object, const HBArray* components, ZDRLibrary* library, bool logErrors);

HBRef<HBArray> ZDRCreatePathComponentsFromString(const HBString* keyPath); // without empty ones
HBRef<HBArray> ZDRCreatePathComponentsFromStringAndSeparator(
    const HBString* keyPath, std::string_view separator);

// The entity that a leading "/" and ID names, or null. `hasRoot` tells whether there is such a
// beginning, whatever it leads to.
HBObject* ZDRModelDescriptionResolveRootComponentInPath(
    const HBArray* components, HBObject* root, ZDRLibrary* library, bool* hasRoot = nullptr);
