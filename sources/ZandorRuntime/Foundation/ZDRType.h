#pragma once

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"

struct HBArray;
struct ZDRLibrary; // the catalogue of loaded entries, ZandorIO/ZDRLibrary.h
struct ZDRSphere;
struct ZDRVector3;

// What generic code can do with a runtime object. A type defines its record kZDR<Type>ContextClass
// with a constant table of these; null words have the defaults that the functions below state.
struct ZDRProtocolWords {
    // Members are read, written and compared by address: animations, key paths and the inspector.
    void (*setValue)(HBObject*, void* address, const void* bytes, int64_t length) = nullptr;
    void (*getValue)(HBObject*, const void* address, void* bytes, int64_t length) = nullptr;
    int32_t (*getValueSharedGroup)(HBObject*, const void* address) = nullptr;
    bool (*valuesAreLinked)(HBObject*, const void* address, const void* other) = nullptr;
    void (*valueDidChange)(HBObject*, const void* address) = nullptr;
    HBRef<HBArray> (*copyInstanceVariables)(HBObject*) = nullptr;

    bool (*getBoundingBox)(
        HBObject*, bool flag, ZDRVector3* minimum, ZDRVector3* maximum) = nullptr;
    bool (*getBoundingSphere)(HBObject*, bool flag, ZDRSphere* sphere) = nullptr;

    void (*setSceneID)(HBObject*, uint64_t sceneID) = nullptr;
    HBObject* (*searchByID)(HBObject*, HBObject* identifier) = nullptr;

    // The scene archive.
    bool (*initWithPropertyList)(
        HBObject*, HBObject* list, HBDictionary* options, HBRef<HBError>* error) = nullptr;
    HBRef<HBObject> (*copyPropertyList)(
        HBObject*, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error) = nullptr;
    bool (*finalizeDeserialization)(
        HBObject*, ZDRLibrary* library, HBObject* list, HBRef<HBError>* error) = nullptr;
    void (*fillLibraryForSerialization)(
        HBObject*, ZDRLibrary* library, HBDictionary* options) = nullptr;

    HBRef<HBObject> (*createCopy)(HBObject*) = nullptr;
};
