/*
 * Wraps a table of callbacks and their owner in one object that a program can hold. Creation fills
 * both in, and the getters hand them back.
 */
#include "ZandorRuntime/FX/ZDRFXProgramDelegate.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Foundation/ZDRType.h"

constinit HBClass kZDRFXProgramDelegateContextClass{
    .name = "ZDRFXProgramDelegate",
    .create = HBCreateInstance<ZDRFXProgramDelegate>,
    .copyDescription =
        [](const HBObject* object) {
            return HBStringCreateWithFormat(
                "<ZDRFXProgramDelegate %p>", static_cast<const void*>(object));
        },
};

uint32_t ZDRFXProgramDelegateGetTypeID()
{
    return ZDRTypeRegister(kZDRFXProgramDelegateContextClass);
}

HBRef<ZDRFXProgramDelegate> ZDRFXProgramDelegateCreate(
    HBObject* owner, const ZDRFXProgramDelegateCallbacks& callbacks)
{
    auto delegate = HBCreate<ZDRFXProgramDelegate>();
    // A copy of the whole table, so the caller's own may go away after this call.
    delegate->callbacks = callbacks;
    delegate->owner = owner;
    return delegate;
}

ZDRFXProgramDelegateCallbacks* ZDRFXProgramDelegateGetCallbacks(ZDRFXProgramDelegate* delegate)
{
    // This points into the delegate and is valid only while the delegate lives.
    return &delegate->callbacks;
}

HBObject* ZDRFXProgramDelegateGetUserInfo(const ZDRFXProgramDelegate* delegate)
{
    return delegate->owner;
}
