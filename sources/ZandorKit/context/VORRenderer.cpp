/*
 * Sets up a renderer and keeps it in step with the engine that draws for it. VORRenderer is the
 * public face; its fields, the engine and the mutex are in VORRendererReserved, where read and
 * exchange give access to single fields. A setter writes a field or an engine option directly, or
 * posts a command that ends in apply. A new scene goes into its field first, and followScene then
 * brings the engine after it, but not during a frame. The engine finds its way back to the
 * renderer, and so to the delegate, through the user info of its context. Where several locks are
 * needed, the order is GL context, renderer mutex, scene.
 */
#include "ZandorKit/context/VORRenderer.h"

#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNotificationCenter.h"
#include "Host/Base/HBPreferences.h"
#include "ZandorKit/classes/VORAnimatableInternal.h"
#include "ZandorKit/context/VORRendererInternal.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Engine/FX/ZDRFXScheduler.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDRQuentaEngine.h"

#include <memory>

constinit HBClass kVORSceneRendererDelegateClass{.name = "VORSceneRendererDelegate"};

HBString* const VORRendererEnableDefaultLightKey = "defaultLight"_hb;
HBString* const VORRendererEnableDefaultCameraKey = "defaultCamera"_hb;
HBString* const VORRendererIDKey = "rendererID"_hb;
HBString* const VORRendererOffscreenSampleCount = "VORRendererOffscreenSampleCount"_hb;

// "playing" and "isPlaying" read the same value, but only "playing" can be set. "backgroundColor"
// is marked as hidden.
static constexpr VORMember kMembers[] = {
    VORProperty<&VORRenderer::scene, &VORRenderer::setScene>("scene"_hb),
    VORProperty<&VORRenderer::currentTime, &VORRenderer::setCurrentTime>("currentTime"_hb),
    VORProperty<&VORRenderer::isJitteringEnabled, &VORRenderer::setJitteringEnabled>(
        "jitteringEnabled"_hb),
    VORProperty<&VORRenderer::delegate, &VORRenderer::setDelegate>("delegate"_hb),
    VORProperty<&VORRenderer::isPlaying, &VORRenderer::setPlaying>("playing"_hb),
    VORProperty<&VORRenderer::isPlaying>("isPlaying"_hb),
    VORProperty<&VORRenderer::loops, &VORRenderer::setLoops>("loops"_hb),
    VORProperty<&VORRenderer::pointOfView, &VORRenderer::setPointOfView>("pointOfView"_hb),
    VORMessage<&VORRenderer::play>("play"_hb),
    VORMessage<&VORRenderer::pause>("pause"_hb),
    VORMessage<&VORRenderer::stop>("stop"_hb),

    VORProperty<&VORRenderer::backgroundColor, &VORRenderer::setBackgroundColor>(
        "backgroundColor"_hb, kVORMemberHidden),
};

// The command ID alone decides what arguments is cast to, and nothing checks the cast: a node, a
// number or a boolean object. Whoever posts a command has to pass the type that its case expects,
// and the time must not be null. An unknown ID changes nothing and still returns true.
bool VORRendererReserved::apply(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto& own = static_cast<VORRenderer*>(object)->state<VORRendererReserved>();
    auto context = own.engineContext();
    switch (commandID) {
    case kVORRendererCommandPointOfView:
        own.applyPointOfView(static_cast<VORNode*>(arguments));
        break;
    case kVORRendererCommandCurrentTime:
        own.setSceneTime(static_cast<HBNumber*>(arguments)->doubleValue());
        break;
    case kVORRendererCommandSSAO:
        ZDREngineContextSetRenderingOptionForKey(
            context, kZDREngineRenderingOptionEnableSSAO, arguments);
        // The option alone doesn't touch passes that exist already, so they are invalidated along
        // with it.
        ZDRFXInvalidatePasses(context);
        break;
    }
    return true;
}

// Being constinit, this is complete before any dynamic initializer runs, so static objects
// elsewhere can refer to it whatever the order of initialization.
constinit VORClass kVORRendererClass{{.name = "VORRenderer",
    .base = &kVORObjectClass,
    .members = kMembers,
    .apply = VORRendererReserved::apply}};

// Creation

VORRenderer::VORRenderer(const HBRef<HBDictionary>& options, bool isPrivate)
    : VORObject(std::make_unique<VORRendererReserved>(*this, options, isPrivate))
{
    // This has to wait for the body: only now has the VORObject base been constructed with its
    // state, so that state() can be used.
    state<VORRendererReserved>().observeTextures();
}

// The order matters. Observers go first, so that no notification reaches a renderer that is half
// gone. The framebuffers are dropped while the engine still has its renderer context. The user
// info is cleared at the end because others may still hold the engine, which engine() hands out;
// its callbacks then find null instead of a dead renderer.
VORRenderer::~VORRenderer()
{
    auto& own = state<VORRendererReserved>();
    HBNotificationRemoveObserver(this, nullptr, nullptr);
    own.preloadRenderer = nullptr;
    auto context = own.engineContext();
    for (auto framebuffer : {&own.offscreenFramebuffer, &own.multisampledFramebuffer})
        ZDRRendererContextDropFramebuffer(context->rendererContext, *framebuffer);
    ZDREngineAdaptorCleanup(own.engine);
    ZDREngineContextSetUserInfo(context, nullptr);
}

// Runs as an argument of the VORObject constructor, so the base of the renderer doesn't exist yet.
// Only the address of the renderer may be used here, which is all that connectEngine needs.
VORRendererReserved::VORRendererReserved(
    VORRenderer& renderer, const HBRef<HBDictionary>& options, bool isPrivate)
    : renderer(renderer)
    , isPrivate(isPrivate)
    , engine(ZDRQuentaEngineCreateWithOptions(options))
{
    ZDREngineContext* context = ZDREngineAdaptorGetContext(engine);
    connectEngine(engine);
    // The preference can only switch SMAA on. If it is missing or false, the option stays as the
    // engine was created with it.
    if (HBPreferenceGetBoolean("VORForceSMAA").value_or(false))
        ZDREngineContextSetRenderingOptionForKey(
            context, kZDREngineRenderingOptionEnableSMAA, HBBooleanFor(true));
    ZDREngineContextSetRenderingOptionForKey(
        context, kZDREngineRenderingOptionFrustumCulling, HBBooleanFor(true));
}

HBRef<VORRenderer> VORRenderer::rendererWithContext(
    const HBRef<HGLContext>& context, const HBRef<HBDictionary>& options)
{
    auto renderer = HBCreate<VORRenderer>(options, false);
    renderer->setContext(context);
    return renderer;
}

HBRef<VORRenderer> VORRenderer::offscreenRendererWithSize(
    const ZDRVector2& size, const HBRef<HGLContext>& context, const HBRef<HBDictionary>& options)
{
    auto renderer = HBCreate<VORRenderer>(options, false);
    renderer->state<VORRendererReserved>().initializeOffscreen(size, context, options);
    return renderer;
}

HBRef<HBObject> VORRenderer::coreObject() const
{
    return engine();
}

HBRef<HBString> VORRenderer::description() const
{
    return HBStringCreateWithFormat(
        "<VORRenderer %p: scene = %@, pointOfView = %@, currentTime = %f, context = %p>", this,
        scene(), pointOfView(), currentTime(), context().get());
}

// This is the mutex that setScene, setContext and setEngine hold while they work, so a caller who
// has it keeps other threads from changing these halfway through.
void VORRenderer::lock()
{
    state<VORRendererReserved>().mutex.lock();
}

void VORRenderer::unlock()
{
    state<VORRendererReserved>().mutex.unlock();
}

// The engine

// The engine calls on the thread that draws, within a frame of the renderer.
template <auto function> static void tellDelegate(ZDREngineContext* context, double)
{
    // Null once the engine has been taken from its renderer, by setEngine or by the destructor.
    // The call is then dropped.
    auto renderer = static_cast<VORRenderer*>(ZDREngineContextGetUserInfo(context));
    // The renderer has only a weak reference. This strong one keeps the delegate alive until its
    // method returns.
    auto delegate = renderer ? renderer->delegate() : nullptr;
    if (delegate)
        (delegate.get()->*function)(
            *renderer, VORScene::sceneWithSceneRef(context->scene), renderer->currentTime());
}

// Makes the engine report to this renderer. Callbacks that are already set stay, so an engine that
// comes with its own willRender or didRender doesn't tell the delegate about that step.
void VORRendererReserved::connectEngine(ZDREngineAdaptor* connected)
{
    ZDREngineContext* context = ZDREngineAdaptorGetContext(connected);
    ZDREngineContextSetUserInfo(context, &renderer);
    ZDREngineRenderCallbacks* callbacks = ZDREngineContextGetRenderCallbacks(context);
    if (!callbacks->willRender)
        callbacks->willRender = tellDelegate<&VORSceneRendererDelegate::rendererWillRenderScene>;
    if (!callbacks->didRender)
        callbacks->didRender = tellDelegate<&VORSceneRendererDelegate::rendererDidRenderScene>;
}

// The result holds a reference of its own, so the context stays usable for the caller even if
// setEngine swaps the engine meanwhile.
HBRef<ZDREngineContext> VORRendererReserved::engineContext() const
{
    return ZDREngineAdaptorGetContext(read(&VORRendererReserved::engine).get());
}

HBRef<ZDREngineAdaptor> VORRenderer::engine() const
{
    return state<VORRendererReserved>().read(&VORRendererReserved::engine);
}

HBRef<ZDREngineContext> VORRenderer::engineContext() const
{
    return state<VORRendererReserved>().engineContext();
}

// Null and the present engine are ignored, so a renderer is never left without one. The test comes
// after both locks, so that two threads can't swap engines at once.
void VORRenderer::setEngine(const HBRef<ZDREngineAdaptor>& engine)
{
    auto& own = state<VORRendererReserved>();
    HGLContextLock glLock(context().get());
    HBObjectLock lock(this, own.mutex);
    if (!engine || engine == this->engine())
        return;
    ZDREngineAdaptorCleanup(engine);
    auto previous = own.exchange(&VORRendererReserved::engine, engine);
    // From here on the old engine may live on elsewhere, but its callbacks no longer reach this
    // renderer.
    ZDREngineContextSetUserInfo(ZDREngineAdaptorGetContext(previous), nullptr);
    own.connectEngine(engine);
    // The new engine knows neither the scene nor the point of view until this hands them over.
    own.setUpEngine();
}

HBRef<HGLContext> VORRenderer::context() const
{
    return ZDREngineContextGetGLContext(engineContext().get());
}

// Locks the new GL context before the mutex, in the same order as setEngine; the opposite order in
// one of them could deadlock. The passes are invalidated and the known textures attached only
// after the engine has the new context, since both steps are meant for that one.
void VORRenderer::setContext(const HBRef<HGLContext>& context)
{
    if (context == this->context())
        return;
    auto& own = state<VORRendererReserved>();
    HGLContextLock glLock(context);
    HBObjectLock lock(this, own.mutex);
    auto engineContext = own.engineContext();
    ZDREngineContextSetGLContext(engineContext, context);
    ZDRFXInvalidatePasses(engineContext);
    own.attachKnownTextures();
}

// The scene

HBRef<VORScene> VORRenderer::scene() const
{
    return state<VORRendererReserved>().read(&VORRendererReserved::scene);
}

HBRef<ZDRScene> VORRendererReserved::coreScene() const
{
    auto shown = read(&VORRendererReserved::scene);
    return shown ? shown->sceneRef() : nullptr;
}

// Gives the engine the present scene and settles where it is seen from. A point of view of the
// renderer replaces what the setup chose. Without one, the choice of the engine is read back and
// adopted. The inner block ends the scene lock before adoptPointOfView is called.
void VORRendererReserved::setUpEngine()
{
    auto core = coreScene();
    auto context = engineContext();
    HBRef<ZDRNode> seenFrom;
    {
        ZDREntityLockScene lock(core);
        ZDREngineAdaptorSetupEngineWithScene(engine, core, nullptr);
        if (auto node = read(&VORRendererReserved::pointOfView))
            ZDREngineContextSetPointOfView(context, node->nodeRef().get());
        seenFrom = ZDREngineContextGetPointOfView(context);
    }
    adoptPointOfView(seenFrom);
}

// Returns true if the engine was set up anew. Within a frame, when frameDepth isn't 0, it does
// nothing, so the scene can't change under the drawing; the engine keeps the old one until a later
// call. Going from scene A to B, a node that belongs to A is dropped as point of view, and so is
// an adopted one. A node set by the application that is in B, or in no scene yet, stays.
bool VORRendererReserved::followScene()
{
    if (frameDepth || engineContext()->scene == coreScene())
        return false;
    auto node = renderer.pointOfView();
    auto sceneOfNode = node ? node->scene() : nullptr;
    // A node of a tree that has just been built may still be on its way into the scene.
    if (pointOfViewIsAdopted || (sceneOfNode && sceneOfNode != renderer.scene()))
        keepPointOfView(nullptr, false);
    setUpEngine();
    return true;
}

void VORRenderer::setScene(const HBRef<VORScene>& scene)
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    if (scene == this->scene())
        return;
    // The field has to change first, because followScene compares it with the scene of the engine.
    own.exchange(&VORRendererReserved::scene, scene);
    own.followScene();
    didChangeValueForKey("scene"_hb);
}

// Changes the field alone. The engine keeps its old scene until followScene is called, and the
// mutex isn't taken here.
void VORRendererReserved::leaveScene(const HBRef<VORScene>& next)
{
    exchange(&VORRendererReserved::scene, next);
    renderer.didChangeValueForKey("scene"_hb);
}

HBRef<VORSceneRendererDelegate> VORRenderer::delegate() const
{
    return state<VORRendererReserved>().read(&VORRendererReserved::delegate).get();
}

// The application has to keep the delegate alive, as only a weak reference is stored.
void VORRenderer::setDelegate(const HBRef<VORSceneRendererDelegate>& delegate)
{
    state<VORRendererReserved>().exchange(&VORRendererReserved::delegate, HBWeak(delegate));
}

// Settings

HBRef<HGColor> VORRenderer::backgroundColor() const
{
    return state<VORRendererReserved>().read(&VORRendererReserved::backgroundColor);
}

void VORRenderer::setBackgroundColor(const HBRef<HGColor>& color)
{
    state<VORRendererReserved>().exchange(&VORRendererReserved::backgroundColor, color);
}

// For example, red 1, green 0.5, blue 0 with alpha 0.5 gives {0.5, 0.25, 0, 0.5}.
ZDRColor4 VORRenderer::backgroundColorComponents() const
{
    auto color = backgroundColor();
    if (!color)
        return {0, 0, 0, 0};
    float alpha = color->alpha;
    return {color->red * alpha, color->green * alpha, color->blue * alpha, alpha};
}

bool VORRenderer::autoenablesDefaultLighting() const
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    return ZDREngineContextGetBooleanOptionForKey(
        own.engineContext().get(), kZDREngineRenderingOptionForceLighting, false);
}

void VORRenderer::setAutoenablesDefaultLighting(bool enables)
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    // The scene is locked after the renderer. A thread that holds the scene and then asks for the
    // renderer could deadlock with this one.
    ZDREntityLockScene sceneLock(own.coreScene().get());
    ZDREngineContextSetRenderingOptionForKey(
        own.engineContext().get(), kZDREngineRenderingOptionForceLighting, HBBooleanFor(enables));
    didChangeValueForKey("autoenablesDefaultLighting"_hb);
}

bool VORRenderer::autoAdjustCamera() const
{
    return ZDREngineContextGetAutoAdjustZRange(engineContext().get());
}

void VORRenderer::setAutoAdjustCamera(bool adjusts)
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    ZDREngineContextSetAutoAdjustZRange(own.engineContext().get(), adjusts);
}

bool VORRenderer::enableSSAO() const
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    ZDREntityLockScene sceneLock(own.coreScene().get());
    return ZDREngineContextGetBooleanOptionForKey(
        own.engineContext().get(), kZDREngineRenderingOptionEnableSSAO, false);
}

// Only posts a command, so enableSSAO(), which asks the engine, returns the old value until apply
// has run.
void VORRenderer::setEnableSSAO(bool enable)
{
    VORTransaction::postCommandWithContext(state<VORRendererReserved>().coreScene().get(), this,
        kVORRendererCommandSSAO, HBBooleanFor(enable), nullptr,
        VORCommandApplyFunction<VORRenderer>);
}

bool VORRenderer::isJitteringEnabled() const
{
    return state<VORRendererReserved>().isJitteringEnabled;
}

void VORRenderer::setJitteringEnabled(bool isEnabled)
{
    state<VORRendererReserved>().isJitteringEnabled = isEnabled;
    didChangeValueForKey("jitteringEnabled"_hb);
}

bool VORRenderer::showsStatistics() const
{
    return statisticsLevel() != 0;
}

// True becomes level 1, so this also lowers a level of 2 to 1.
void VORRenderer::setShowsStatistics(bool shows)
{
    setStatisticsLevel(shows);
}

uint32_t VORRenderer::statisticsLevel() const
{
    auto log = state<VORRendererReserved>().read(&VORRendererReserved::logLayer);
    return log ? log->logLevel() : 0;
}

// The log layer exists only while the level isn't 0, which is why a missing one reads as 0. Level
// 0 leaves log null, and the exchange then drops the layer. A new layer gets its level before it
// is stored, so no other thread sees it without one.
void VORRenderer::setStatisticsLevel(uint32_t level)
{
    auto& own = state<VORRendererReserved>();
    auto log = level ? own.read(&VORRendererReserved::logLayer) : nullptr;
    if (level && !log)
        log = HBCreate<VORRendererLogLayer>();
    if (log)
        log->setLogLevel(level);
    own.exchange(&VORRendererReserved::logLayer, log);
}

ZDRVector2 VORRenderer::rendererSize() const
{
    return state<VORRendererReserved>().read(&VORRendererReserved::rendererSize);
}

void VORRenderer::setRendererSize(const ZDRVector2& size)
{
    auto& own = state<VORRendererReserved>();
    HBObjectLock lock(this, own.mutex);
    // The size is kept even without a renderer context. In that case no back buffer is told, and a
    // warning is logged.
    own.exchange(&VORRendererReserved::rendererSize, size);
    ZDRRendererContext* context = own.engineContext()->rendererContext;
    if (context)
        ZDRRenderContextSetBackBufferSize(context, size.x, size.y);
    else
        VORKitLogWarn("setRendererSize - no renderer context");
}

// Takes over what the other renderer shows, but with the given scene and system time. It writes
// the fields directly, without commands and without telling observers of the scene. If the other
// one has no point of view, this one goes by its own, as followScene leaves it.
void VORRendererReserved::follow(
    const VORRendererReserved& other, const HBRef<VORScene>& shown, double time)
{
    exchange(&VORRendererReserved::scene, shown);
    auto node = other.read(&VORRendererReserved::pointOfView);
    if (node)
        exchange(&VORRendererReserved::pointOfView, node);
    followScene();
    auto context = engineContext(), otherContext = other.engineContext();
    // Needed even though the field was set above: followScene returns early when the engine
    // already has the scene, and it may also drop the node.
    if (node)
        ZDREngineContextSetPointOfView(context, node->nodeRef().get());
    for (HBString* key :
        {kZDREngineRenderingOptionForceLighting, kZDREngineRenderingOptionEnableSSAO}) {
        bool isOn = ZDREngineContextGetBooleanOptionForKey(otherContext, key, false);
        if (isOn != ZDREngineContextGetBooleanOptionForKey(context, key, false))
            ZDREngineContextSetRenderingOptionForKey(context, key, HBBooleanFor(isOn));
    }
    ZDREngineContextSetAutoAdjustZRange(context, ZDREngineContextGetAutoAdjustZRange(otherContext));
    renderer.setBackgroundColor(other.renderer.backgroundColor());
    renderer.setDelegate(other.renderer.delegate());
    // Both are set, so that the frame is drawn for the given time and not for the moment of
    // drawing.
    systemTime = givenSystemTime = time;
    sceneTime = other.sceneTime.load();
}

// Goes through the public setters, with actions disabled so that the new values don't animate.
// Engine, GL context, size, statistics, playing and looping are not copied.
void VORRenderer::setupSettingsWithRenderer(const VORRenderer& other)
{
    VORTransactionScope scope;
    VORTransaction::setDisableActions(true);
    setScene(other.scene());
    setBackgroundColor(other.backgroundColor());
    setAutoenablesDefaultLighting(other.autoenablesDefaultLighting());
    setAutoAdjustCamera(other.autoAdjustCamera());
    setEnableSSAO(other.enableSSAO());
    setJitteringEnabled(other.isJitteringEnabled());
    setCurrentTime(other.currentTime());
    // The delegate of a private renderer stays with it and isn't passed on.
    if (!other.state<VORRendererReserved>().isPrivate)
        setDelegate(other.delegate());
    // Comes after setScene, which may drop the present point of view or adopt one that the engine
    // picked. The one of the other renderer has to have the last word.
    setPointOfView(other.pointOfView());
}
