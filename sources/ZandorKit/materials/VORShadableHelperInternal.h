#pragma once

#include "Host/Base/HBLock.h"
#include "Host/Base/HBTable.h"
#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/materials/VORShadable.h"

struct ZDREffectProfile;
struct ZDRFXProgramDelegate;

extern HBClass kVORShadableHelperClass;

// Carries what an application adds to the shading of one material or geometry. The runtime's
// program keeps it, so that blocks and later changes of the program work without the public object.
struct VORShadableHelper : HBObject {
    static constexpr HBClass& kClass = kVORShadableHelperClass;

    HBWeak<ZDREntity> entity; // the runtime's material or geometry
    HBRef<HBDictionary> modifiers;
    HBTable<HBRef<HBString>, ZDRBaseType, HBObjectsByValue> uniformTypes;
    std::atomic<bool> isOpaque = true;

    // Read while frames are drawn.
    mutable HBMutex mutex{"shading"};
    HBRef<VORProgram> program;
    HBRef<ZDREffectProfile> loadedProfile; // of a document, while the program is as it was there
    HBTable<HBRef<HBString>, VORBindingBlock, HBObjectsByValue> binders, unbinders;

    void setProgram(
        const HBRef<VORProgram>& program, HBRef<ZDREffectProfile> loadedProfile = nullptr);
    HBRef<VORProgram> currentProgram() const;
    void sendProgram(); // as it is now
    void copyProgram(const VORShadableHelper* source);
    void setOpaque(bool isOpaque);
    void setModifiers(const HBDictionary* modifiers);
    void sendUniform(const HBString* name, const HBRef<HBObject>& value, bool animates);
    void setBlock(
        decltype(binders) VORShadableHelper::*table, const HBString* symbol, VORBindingBlock block);
    // An empty function when there is none.
    VORBindingBlock block(
        const decltype(binders) VORShadableHelper::*table, const HBString* symbol) const;

protected:
    VORShadableHelper() = default;
    ~VORShadableHelper();
};

// What the runtime's material or geometry has already: from an earlier public object, or from a
// document. Null when that is nothing.
HBRef<VORShadableHelper> VORShadableHelperOfEntity(ZDREntity* entity);

struct VORShadableReserved : VOREntityReserved {
    HBRef<VORShadableHelper> helper; // null until it is needed
};
