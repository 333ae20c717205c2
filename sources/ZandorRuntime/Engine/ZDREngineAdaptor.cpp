/*
 * Passes the steps of an engine's life, setup with a scene, drawing and cleanup, on to function
 * pointers that each adaptor holds by value. The creation functions end in one that stores this
 * table together with a retained context. Each forwarded call hands over the adaptor itself first,
 * so that the engine can reach its context and user info from it. The class has no finalizer, so
 * releasing an adaptor doesn't call the engine's cleanup.
 */
#include "ZandorRuntime/Engine/ZDREngineAdaptor.h"

#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

constinit HBClass kZDREngineAdaptorContextClass{
    .name = "ZDREngineAdaptor",
    .create = HBCreateInstance<ZDREngineAdaptor>,
};

uint32_t ZDREngineAdaptorGetTypeID()
{
    return ZDRTypeRegister(kZDREngineAdaptorContextClass);
}

HBRef<ZDREngineAdaptor> ZDREngineAdaptorCreateWithEngineContext(
    ZDREngineContext* context, const ZDREngineInterface& interface)
{
    auto adaptor = HBCreate<ZDREngineAdaptor>();
    adaptor->interface = interface;
    adaptor->context = context;
    return adaptor;
}

HBRef<ZDREngineAdaptor> ZDREngineAdaptorCreateWithOptions(
    const ZDREngineInterface& interface, HBDictionary* options)
{
    // The options may be null. The local reference keeps the new context alive until the adaptor
    // has retained it.
    auto context = ZDREngineContextCreateWithOptions(options);
    return ZDREngineAdaptorCreateWithEngineContext(context, interface);
}

HBRef<ZDREngineAdaptor> ZDREngineAdaptorCreate(const ZDREngineInterface& interface)
{
    return ZDREngineAdaptorCreateWithOptions(interface, nullptr);
}

ZDREngineContext* ZDREngineAdaptorGetContext(const ZDREngineAdaptor* adaptor)
{
    return adaptor ? adaptor->context.get() : nullptr;
}

void ZDREngineAdaptorSetContext(ZDREngineAdaptor* adaptor, ZDREngineContext* context)
{
    adaptor->context = context;
}

const ZDREngineInterface* ZDREngineAdaptorGetInterfacePtr(const ZDREngineAdaptor* adaptor)
{
    // Points into the adaptor: it is valid as long as the adaptor lives, and shows what a later
    // ZDREngineAdaptorSetInterface stores.
    return &adaptor->interface;
}

void ZDREngineAdaptorSetInterface(ZDREngineAdaptor* adaptor, const ZDREngineInterface* interface)
{
    adaptor->interface = interface ? *interface : ZDREngineInterface {
    };
}

void* ZDREngineAdaptorGetUserInfo(const ZDREngineAdaptor* adaptor)
{
    return adaptor->userInfo;
}

void ZDREngineAdaptorSetUserInfo(ZDREngineAdaptor* adaptor, void* userInfo)
{
    adaptor->userInfo = userInfo;
}

bool ZDREngineAdaptorSetupEngineWithScene(
    ZDREngineAdaptor* adaptor, ZDRScene* scene, HBDictionary* options)
{
    // A null adaptor, an empty entry and an engine that fails all give the same false.
    return adaptor && adaptor->interface.setupWithScene
        && adaptor->interface.setupWithScene(adaptor, scene, options);
}

bool ZDREngineAdaptorRender(ZDREngineAdaptor* adaptor, void* argument, double time)
{
    return adaptor && adaptor->interface.render
        && adaptor->interface.render(adaptor, argument, time);
}

void ZDREngineAdaptorCleanup(ZDREngineAdaptor* adaptor)
{
    if (adaptor && adaptor->interface.cleanup)
        adaptor->interface.cleanup(adaptor);
}
