#pragma once

#include "Host/Base/HBError.h"

struct ZDREngineContext;
struct ZDRFXProgram;
struct ZDRNode;

extern HBClass kZDRFXProgramDelegateContextClass;

// Each may be null. The last argument is the owner.
struct ZDRFXProgramDelegateCallbacks {
    // For each attribute and uniform that the linked program uses, before and after the node is
    // drawn. True when a value was set.
    bool (*bindValueForSymbol)(ZDREngineContext*, HBString* symbol, uint32_t program,
        int32_t location, ZDRNode*, HBObject*) = nullptr;
    void (*unbindValueForSymbol)(ZDREngineContext*, HBString* symbol, uint32_t program,
        int32_t location, ZDRNode*, HBObject*) = nullptr;
    // With what GL says of the texts. Whoever calls it clears it: one failure is reported. The
    // program is null.
    void (*handleError)(ZDRFXProgram*, HBError*, HBObject*) = nullptr;
    bool (*isOpaque)(HBObject*) = nullptr;
};

// What the application wants to do and hear while its program draws.
struct ZDRFXProgramDelegate : HBObject {
    static constexpr HBClass& kClass = kZDRFXProgramDelegateContextClass;

    ZDRFXProgramDelegateCallbacks callbacks;
    HBRef<HBObject> owner;
};

uint32_t ZDRFXProgramDelegateGetTypeID();
HBRef<ZDRFXProgramDelegate> ZDRFXProgramDelegateCreate(
    HBObject* owner, const ZDRFXProgramDelegateCallbacks& callbacks);
// Those inside the delegate; entries may be cleared.
ZDRFXProgramDelegateCallbacks* ZDRFXProgramDelegateGetCallbacks(ZDRFXProgramDelegate* delegate);
HBObject* ZDRFXProgramDelegateGetUserInfo(const ZDRFXProgramDelegate* delegate); // the owner
