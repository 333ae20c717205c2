#pragma once

#include "Host/Base/HBDictionary.h"

struct ZDREngineAdaptor;
struct ZDREngineContext;
struct ZDRScene;

extern HBClass kZDREngineAdaptorContextClass;

// What an engine can do. Each may be null.
struct ZDREngineInterface {
    bool (*setupWithScene)(ZDREngineAdaptor*, ZDRScene*, HBDictionary* options) = nullptr;
    bool (*render)(ZDREngineAdaptor*, void* argument, double time) = nullptr;
    void (*cleanup)(ZDREngineAdaptor*) = nullptr;
};

// A renderer's handle on an engine and the context that it draws with. Whoever drops it cleans up
// first.
struct ZDREngineAdaptor : HBObject {
    static constexpr HBClass& kClass = kZDREngineAdaptorContextClass;

    ZDREngineInterface interface;
    HBRef<ZDREngineContext> context;
    void* userInfo = nullptr;
};

uint32_t ZDREngineAdaptorGetTypeID();
HBRef<ZDREngineAdaptor> ZDREngineAdaptorCreateWithEngineContext(
    ZDREngineContext* context, const ZDREngineInterface& interface);
// With an engine context of its own, which gets the rendering options.
HBRef<ZDREngineAdaptor> ZDREngineAdaptorCreateWithOptions(
    const ZDREngineInterface& interface, HBDictionary* options);
HBRef<ZDREngineAdaptor> ZDREngineAdaptorCreate(const ZDREngineInterface& interface);

ZDREngineContext* ZDREngineAdaptorGetContext(const ZDREngineAdaptor* adaptor); // null for null
void ZDREngineAdaptorSetContext(ZDREngineAdaptor* adaptor, ZDREngineContext* context);
const ZDREngineInterface* ZDREngineAdaptorGetInterfacePtr(const ZDREngineAdaptor* adaptor);
void ZDREngineAdaptorSetInterface(
    ZDREngineAdaptor* adaptor, const ZDREngineInterface* interface); // null: it can do nothing
void* ZDREngineAdaptorGetUserInfo(const ZDREngineAdaptor* adaptor);
void ZDREngineAdaptorSetUserInfo(ZDREngineAdaptor* adaptor, void* userInfo);

// False when the engine can't. The adaptor may be null.
bool ZDREngineAdaptorSetupEngineWithScene(
    ZDREngineAdaptor* adaptor, ZDRScene* scene, HBDictionary* options);
// One frame, into the framebuffer and viewport that are set. The caller holds the GL context, the
// read side of the flush lock and the scene, taken in this order.
bool ZDREngineAdaptorRender(ZDREngineAdaptor* adaptor, void* argument, double time);
void ZDREngineAdaptorCleanup(ZDREngineAdaptor* adaptor);
