/*
 * Holds the state that program descriptions share: profile, opacity, client flag and delegate,
 * behind plain getters and setters. Opacity is the one value with a second source, since the
 * delegate may answer in place of the stored flag.
 */
#include "ZandorRuntime/FX/ZDRFXProgram.h"

#include "ZandorRuntime/Core/ZDRNotificationCenter.h"

static void finalize(HBObject* object)
{
    auto program = static_cast<ZDRFXProgram*>(object);
    // Posted before the delegate is let go, so that a handler running at once still finds the
    // fields in place.
    ZDRNotificationCenterPostWillDie(kZDRNotificationProgramWillDie, program);
    program->delegate = nullptr;
}

static constexpr ZDRProtocolWords protocols{.joinsScenes = ZDRTrait::No};

constinit HBClass kZDRFXProgramContextClass{
    .name = "ZDRFXProgram",
    .base = &kZDREntityContextClass,
    .finalize = finalize,
    .protocols = &protocols,
};

void ZDRFXProgramInitialize(ZDRFXProgram* program)
{
    program->isOpaque = true;
}

ZDRFXProgramProfile ZDRFXProgramGetProfile(const ZDRFXProgram* program)
{
    return program->profile;
}

void ZDRFXProgramSetProfile(ZDRFXProgram* program, ZDRFXProgramProfile profile)
{
    program->profile = profile;
}

ZDRFXProgramDelegate* ZDRFXProgramGetDelegate(const ZDRFXProgram* program)
{
    return program->delegate;
}

void ZDRFXProgramSetDelegate(ZDRFXProgram* program, ZDRFXProgramDelegate* delegate)
{
    program->delegate = delegate;
}

bool ZDRFXProgramIsClientProgram(const ZDRFXProgram* program)
{
    return program->isClientProgram;
}

void ZDRFXProgramSetClientProgram(ZDRFXProgram* program, bool flag)
{
    program->isClientProgram = flag;
}

bool ZDRFXProgramIsOpaque(const ZDRFXProgram* program)
{
    const ZDRFXProgramDelegate* delegate = program->delegate;
    // Asked anew on each call, so the answer can change without a setter. The stored flag counts
    // only when there is no delegate or its isOpaque is null.
    if (delegate && delegate->callbacks.isOpaque)
        return delegate->callbacks.isOpaque(delegate->owner);
    return program->isOpaque;
}

void ZDRFXProgramSetOpaque(ZDRFXProgram* program, bool flag)
{
    program->isOpaque = flag;
}
