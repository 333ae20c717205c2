#pragma once

#include "Host/Base/HBLock.h"
#include "Host/GL/HGLContext.h"
#include "Host/Graphics/HGColor.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/classes/VORObjectInternal.h"
#include "ZandorKit/classes/VORScene.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorKit/context/VORRendererLogLayer.h"
#include "ZandorRuntime/Animation/ZDRAnimationManager.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRFramebuffer.h"
#include "ZandorRuntime/Engine/ZDREngineAdaptor.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

#include <cmath>
#include <functional>

// No moment has been given.
inline constexpr double kVORNoTime = NAN;

enum : uint32_t {
    kVORRendererCommandPointOfView = 0,
    kVORRendererCommandCurrentTime = 1,
    kVORRendererCommandSSAO = 2,
};

// What is left to do after a frame, when its locks have been given back.
struct VORRendererFrame {
    std::vector<HBRef<ZDRAnimationManager>> animations; // whose delegates are to be told
    HBRef<ZDRNode> pointOfView;                         // that the engine has looked from
};

// What a frame has shown, or an evaluation without a picture.
struct VORRendererMoment {
    uint64_t sceneID = 0; // none
    double systemTime = 0, sceneTime = 0;
};

// Locks are taken in this order: GL context, renderer, flush (to read), scene.
struct VORRendererReserved : VORObjectReserved {
    VORRendererReserved(VORRenderer& renderer, const HBRef<HBDictionary>& options, bool isPrivate);

    static VORRendererReserved& of(const HBRef<VORRenderer>& renderer)
    {
        return renderer->state<VORRendererReserved>();
    }

    VORRenderer& renderer;
    // The owner of a private renderer, a view or a layer, refines still pictures itself.
    const bool isPrivate;
    HBWeak<struct VORRendererOwner> owner;

    HBRecursiveMutex mutex{"renderer", HBLockPlace::Renderer};

    int32_t frameDepth = 0; // a callback of a frame may draw another one
    VORRendererMoment lastMoment;
    bool isMovedByOwner = false; // who gives the scene another state in each frame
    // In materials of the frame, whose delegates are told when it ends.
    std::vector<HBRef<ZDRAnimationManager>> animationsOfLayers;

    // These are read at any time, also while a frame is drawn.
    mutable HBMutex fieldsMutex{"settings of a renderer"};
    HBRef<ZDREngineAdaptor> engine;
    HBRef<VORScene> scene;
    HBRef<VORNode> pointOfView;
    bool pointOfViewIsAdopted = false; // it follows the engine's choice
    HBRef<VORNode> startOfFlight; // that no flush has begun yet: the next one has the same start
    HBWeak<VORSceneRendererDelegate> delegate;
    HBRef<HGColor> backgroundColor;
    ZDRVector2 viewport{}; // of the last frame
    ZDRVector2 rendererSize{};
    HBRef<VORRenderer> preloadRenderer;
    HBRef<VORRendererLogLayer> logLayer; // null: no statistics

    template <class T> T read(T VORRendererReserved::*field) const
    {
        std::lock_guard lock(fieldsMutex);
        return this->*field;
    }
    // What was there goes after the lock.
    template <class T> T exchange(T VORRendererReserved::*field, T value)
    {
        std::lock_guard lock(fieldsMutex);
        std::swap(this->*field, value);
        return value;
    }

    // Clocks, in seconds.
    std::atomic<double> sceneTime = 0;
    std::atomic<double> timeAhead = 0; // the scene is shown so much later
    std::atomic<double> systemTime = 0;
    std::atomic<double> givenSystemTime = kVORNoTime; // without one each frame has its own moment
    std::atomic<double> lastSystemTime = kVORNoTime;  // none since playing began
    std::atomic<double> nextFrameTime = INFINITY;
    std::atomic<bool> isPlaying = false;
    std::atomic<bool> loops = true;
    std::atomic<bool> isFrozen = false;
    std::atomic<bool> isAnimating = false;
    std::atomic<bool> isJitteringEnabled = false;
    std::atomic<uint32_t> drawnElements = 0; // in the last frame, before it was refined

    // Without a window. Written once.
    bool rendersOffscreen = false;
    HBRef<ZDRFramebuffer> offscreenFramebuffer;
    HBRef<ZDRFramebuffer> multisampledFramebuffer; // null: one sample for each pixel

    HBRef<ZDREngineContext> engineContext() const;
    HBRef<ZDRScene> coreScene() const;

    // For flushes: it takes no lock that a frame has. The next frame or hit test follows.
    void leaveScene(const HBRef<VORScene>& next);

    // Shows a scene, which is locked, at that time and as another renderer does, which isn't.
    void follow(const VORRendererReserved& other, const HBRef<VORScene>& scene, double systemTime);

    void connectEngine(ZDREngineAdaptor* engine);
    // With the renderer locked.
    void setUpEngine(); // for the scene
    // When the renderer has got another scene. Not during a frame, which needs the scene that it
    // has begun with: true when the engine has the new one now.
    bool followScene();
    void keepPointOfView(const HBRef<VORNode>& node, bool isAdopted);
    void adoptPointOfView(ZDRNode* node);
    // With the scene locked. What the engine looks from, or would in a frame.
    ZDRNode* findPointOfView();
    // The same. Another renderer may have shown the scene at another time since the last frame.
    void returnToLastMoment();
    void observeTextures();
    void attachTexture(
        const VORMaterialProperty* property, const HGLContext* context, ZDRTexture* texture);
    void detachTexture(const VORMaterialProperty* property, const HGLContext* context);
    void attachKnownTextures();
    void setPlaying(bool plays);
    void setSceneTime(double time);
    void advanceClock(double time);
    double timeWithinScene(const ZDRScene* scene, double time);

    // Changes that reach the engine with a flush.
    static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath,
        double duration);
    void applyPointOfView(const VORNode* node);

    // With the GL context and the renderer locked.
    VORRendererFrame draw(HGLContext* glContext);
    VORRendererFrame drawScene();
    void drawTree(ZDRNode* node); // without a frame around it
    VORRendererFrame drawOffscreen(const ZDRVector2& size);
    void leaveOffscreen();
    bool showsFrameBefore();
    HBRef<HGImage> copyPicture(int32_t width, int32_t height);
    HBRef<HGImage> drawPicture(const ZDRVector2& size, VORRendererFrame (&frames)[2]);
    void imitate(const VORRendererReserved& other);
    HBRef<HGImage> drawPictureWithAnother(const ZDRVector2& size, VORRendererFrame (&frames)[2]);
    // With no lock.
    bool evaluateAnimations(double time); // true while they go on
    void renderFrame();
    void finish(const VORRendererFrame& frame);

    void initializeOffscreen(
        const ZDRVector2& size, HGLContext* glContext, const HBRef<HBDictionary>& options);
    bool preload(const HBRef<VORAnimatable>& object, const std::function<bool()>& shouldAbort);
};
