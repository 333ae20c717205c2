/*
 * Keeps the program objects of each GL context, found by program or by the hash of the source. One
 * GLSL object can serve several programs, so it counts its attachments and goes only with the
 * last. A program that fails to compile can get the default program's object instead. Objects
 * leave the tables under the residency mutex and are deleted after it is released.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerInternal.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// One that serves no other program goes, with what finds it by its texts.
static void takeFromEntry(
    ZDRResourceManager::GLContextEntry& entry, const ZDRFXProgram* program, ZDRResources* taken)
{
    const auto* found = entry.programs.find(program);
    if (!found)
        return;
    // A reference of its own, since the pointer into the table is no longer good after the
    // removal.
    HBRef<ZDRVRAMResource> resource = *found;
    entry.programs.remove(program);
    if (auto object = HBCast<ZDRFXGLSLProgramObject>(resource)) {
        ZDRFXGLSLProgramObjectDetachOfProgram(object, nullptr);
        // With two programs on one object, the first removal leaves the count at 1, and the object
        // stays with its hash for the other. The second brings it to 0 and goes on.
        if (object->attachCount > 0)
            return;
        HBRef<HBString> hash;
        // The table is keyed by hash, so the object has to be searched for. Removal waits for the
        // end of the loop, as it would change the table being walked.
        for (auto [key, other] : entry.programsByHash) {
            if (other == object)
                hash = key;
        }
        if (hash)
            entry.programsByHash.remove(hash);
    }
    taken->push_back(resource);
}

void ZDRResourceManagerTakeProgram(
    ZDRResourceManager* manager, const ZDRFXProgram* program, ZDRResources* taken)
{
    // Each GL context has its own entry, and the program may have an object in several of them.
    for (auto [glContext, entry] : manager->glContexts)
        takeFromEntry(*entry, program, taken);
}

static HBRef<ZDRVRAMResource> find(
    ZDRResourceManager* manager, const ZDRFXProgram* program, const ZDRRendererContext* context)
{
    std::lock_guard lock(manager->residencyMutex);
    auto& programs = ZDRResourceManagerEntryForContext(manager, context).programs;
    const auto* found = programs.find(program);
    return found ? *found : nullptr;
}

// So that what doesn't compile is not compiled again for each frame.
static HBRef<ZDRVRAMResource> makeSubstitute(
    ZDRResourceManager* manager, const ZDRFXProgram* program, ZDRRendererContext* context)
{
    ZDRLogErr("ZDRResourceManagerMakeProgramResident failed to compile program - "
              "fallback on default program");
    ZDRFXProgram* standIn = ZDRFXGLSLProgramGetDefaultProgram();
    // If the default program itself is what failed, asking for it again would recurse without end.
    if (!standIn || standIn == program)
        return nullptr;
    auto substitute = ZDRResourceManagerMakeProgramResident(manager, standIn, context);
    // Counts the failed program as one more user of the default's object. takeFromEntry detaches
    // it again, so without this the object could go while the default program still needs it.
    if (auto object = HBCast<ZDRFXGLSLProgramObject>(substitute))
        ZDRFXGLSLProgramObjectAttachWithProgram(object, nullptr);
    return substitute;
}

HBRef<ZDRVRAMResource> ZDRResourceManagerMakeProgramResident(
    ZDRResourceManager* manager, ZDRFXProgram* program, ZDRRendererContext* context)
{
    if (auto object = find(manager, program, context))
        return object;
    // Only this thread has the GL context, so that nobody else makes one for it.
    auto object = ZDRRendererContextCreateProgramObjectForProgram(context, manager, program);
    // Only an object of the program's own gets it as source. A substitute keeps the default
    // program there.
    if (object)
        object->source = program;
    else if (program->hasStandIn)
        object = makeSubstitute(manager, program, context);
    // With neither an object nor a substitute nothing is stored, so the next call tries to compile
    // again.
    if (object) {
        std::lock_guard lock(manager->residencyMutex);
        ZDRResourceManagerEntryForContext(manager, context).programs.set(program, object);
    }
    return object;
}

bool ZDRResourceManagerIsProgramResident(
    ZDRResourceManager* manager, const ZDRFXProgram* program, ZDRRendererContext* context)
{
    return find(manager, program, context) != nullptr;
}

void ZDRResourceManagerMakeProgramObjectResident(ZDRResourceManager* manager, ZDRFXProgram* program,
    ZDRFXGLSLProgramObject* programObject, ZDRRendererContext* context)
{
    ZDRResources taken;
    {
        // Finding, taking and replacing the old object happen under one lock, so that no other
        // thread finds the program without an object in between.
        std::lock_guard lock(manager->residencyMutex);
        auto& entry = ZDRResourceManagerEntryForContext(manager, context);
        const auto* present = entry.programs.find(program);
        if (present && (*present)->isAttachment && (*present)->name == programObject->name)
            return;
        takeFromEntry(entry, program, &taken);
        programObject->isAttachment = true;
        programObject->source = program;
        entry.programs.set(program, programObject);
    }
    ZDRResourceManagerDelete(manager, taken);
}

HBRef<ZDRFXGLSLProgramObject> ZDRResourceManagerGLSLGetProgramObjectForSourceHash(
    ZDRResourceManager* manager, const HBString* hash, ZDRRendererContext* context)
{
    std::lock_guard lock(manager->residencyMutex);
    return ZDRResourceManagerEntryForContext(manager, context).programsByHash.get(hash);
}

void ZDRResourceManagerSetGLSLProgramObjectForSourceHash(ZDRResourceManager* manager,
    HBString* hash, ZDRFXGLSLProgramObject* programObject, ZDRRendererContext* context)
{
    // Adds no attachment. The entry lasts until takeFromEntry sees the object's count reach 0.
    std::lock_guard lock(manager->residencyMutex);
    ZDRResourceManagerEntryForContext(manager, context).programsByHash.set(hash, programObject);
}
