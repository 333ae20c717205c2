#pragma once

#include "Host/Base/HBString.h"

extern HBClass kZDRRenderTargetContextClass;

enum ZDRRenderBufferType : uint32_t {
    kZDRRenderBufferTypeDepth = 0,
    kZDRRenderBufferTypeColor = 1,
    kZDRRenderBufferTypeStencilIndex = 2,
};

// One attachment of a framebuffer, before GL has it.
struct ZDRRenderTarget : HBObject {
    static constexpr HBClass& kClass = kZDRRenderTargetContextClass;

    ZDRRenderBufferType bufferType = kZDRRenderBufferTypeDepth;
    int16_t storageType = 0;       // of a colour: a base type, 0 for eight bits a component
    uint32_t storageSize = 0;      // bytes, written when it is attached
    bool rendersToTexture = false; // else to a renderbuffer
    bool forcesTextureRect = false;
};

uint32_t ZDRRenderTargetGetTypeID();
HBRef<ZDRRenderTarget> ZDRRenderTargetCreate(
    ZDRRenderBufferType bufferType, int16_t storageType, bool renderToTexture);
ZDRRenderBufferType ZDRRenderTargetGetBufferType(const ZDRRenderTarget* target);
int16_t ZDRRenderTargetGetStorageType(const ZDRRenderTarget* target);
bool ZDRRenderTargetGetRenderToTexture(const ZDRRenderTarget* target);
bool ZDRRenderTargetGetForceTextureRect(const ZDRRenderTarget* target);
void ZDRRenderTargetSetForceTextureRect(ZDRRenderTarget* target, bool force);
uint32_t ZDRRenderTargetGetStorageSize(const ZDRRenderTarget* target);
void ZDRRenderTargetSetStorageSize(ZDRRenderTarget* target, uint32_t size);

// The slots of a framebuffer. They are compared by address.
extern HBString* const kZDRFramebufferColorSlot0Key;
extern HBString* const kZDRFramebufferColorSlot1Key;
extern HBString* const kZDRFramebufferColorSlot2Key;
extern HBString* const kZDRFramebufferColorSlot3Key;
extern HBString* const kZDRFramebufferColorSlot4Key;
extern HBString* const kZDRFramebufferColorSlot5Key;
extern HBString* const kZDRFramebufferColorSlot6Key;
extern HBString* const kZDRFramebufferColorSlot7Key;
extern HBString* const kZDRFramebufferDepthSlot0Key;
extern HBString* const kZDRFramebufferStencilSlot0Key;

ZDRRenderBufferType ZDRRenderBufferGetBufferTypeForSlot(const HBString* slot);
