// What a node carries.

#include "ZandorKit/classes/VORNodeInternal.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"

// Keeps what a node carries in two places: public objects in the node's reserved state, and their
// runtime counterparts, which change through posted commands. Light, camera, geometry, skinner and
// morpher share one pair of templates, attached() to read and attach() to write, driven by a row
// for each kind. A read asks the runtime once and keeps the answer; a write swaps the public
// object, posts the row's command and then reports its key. Constraints, filters and the renderer
// delegate have fields of their own that are not loaded from the runtime. Setters called on a
// presentation node pass the change to its model node.
HBString* const VORProjectionTransform = "kProjectionTransform"_hb;
HBString* const VORModelTransform = "kModelTransform"_hb;
HBString* const VORViewTransform = "kViewTransform"_hb;
HBString* const VORNormalTransform = "kNormalTransform"_hb;
HBString* const VORModelViewTransform = "kModelViewTransform"_hb;
HBString* const VORModelViewProjectionTransform = "kModelViewProjectionTransform"_hb;
HBString* const VORRenderPassName = "kRenderPassName"_hb;

// The public morpher stands for the shapes. Each node has a morpher of its own for them.
static ZDRMorph* morphOf(const ZDRNode* node)
{
    // Gives the shapes and not the morpher, because a row's getter must return what the public
    // object stands for. kVORNodeSetMorph takes the same kind of object and builds a morpher
    // around it.
    ZDRMorpher* morpher = ZDRNodeGetMorpher(node);
    return morpher ? ZDRMorpherGetMorph(morpher) : nullptr;
}

namespace {

// One kind of public object that a node can carry.
template <class Object_, class Core> struct Attachment {
    using Object = Object_;
    // A pointer to a member, so that one constant row serves all nodes: own.*row.object is the
    // field in the state of the node at hand.
    HBRef<Object> VORNodeReserved::*object;
    // Tells "has none" from "not asked yet", since the object is null in both cases.
    bool VORNodeReserved::*isLoaded;
    Core* (*get)(const ZDRNode* node);
    // Posted with the core object, or with null to take it off. It needs an entry in kCommands, or
    // VORNodeApplyCommand() refuses it.
    VORNodeCommand command;
    HBString* key;
};

// The template arguments are deduced from the initializers, so a row names neither its public nor
// its runtime type.
constexpr Attachment kLight{&VORNodeReserved::light, &VORNodeReserved::lightIsLoaded,
    ZDRNodeGetLight, kVORNodeSetLight, "light"_hb};
constexpr Attachment kCamera{&VORNodeReserved::camera, &VORNodeReserved::cameraIsLoaded,
    ZDRNodeGetCamera, kVORNodeSetCamera, "camera"_hb};
constexpr Attachment kGeometry{&VORNodeReserved::geometry, &VORNodeReserved::geometryIsLoaded,
    ZDRNodeGetGeometry, kVORNodeSetGeometry, "geometry"_hb};
constexpr Attachment kSkinner{&VORNodeReserved::skinner, &VORNodeReserved::skinnerIsLoaded,
    ZDRNodeGetSkinner, kVORNodeSetSkinner, "skinner"_hb};
constexpr Attachment kMorpher{&VORNodeReserved::morpher, &VORNodeReserved::morpherIsLoaded, morphOf,
    kVORNodeSetMorph, "morpher"_hb};

} // namespace

template <class T> static HBRef<T> presentationOf(const HBRef<T>& object)
{
    return object ? HBCast<T>(object->presentationInstance()) : nullptr;
}

// It has no values that could be on screen.
static HBRef<VORSkinner> presentationOf(const HBRef<VORSkinner>& skinner)
{
    // As it is no template, this overload is preferred to the one above when attached() is used
    // for a skinner.
    return skinner;
}

// The main loop asks nodes for their cameras while a thread of the application has them.
static constinit HBMutex attachmentMutex{"what nodes carry"};

// A presentation node asks the runtime at each call and stores nothing. The scene is locked in
// load(), which runs without attachmentMutex, so that no thread waits for a scene while it holds
// up all other nodes. The price is that two threads can load at once; the flag decides between
// them.
template <class Row> HBRef<typename Row::Object> VORNode::attached(const Row& row) const
{
    auto load = [&] {
        auto node = nodeRef();
        ZDREntityLockScene lock(node);
        return VORWithCoreObject<typename Row::Object>(row.get(node));
    };
    if (isPresentationInstance())
        return presentationOf(load());
    auto& own = state<VORNodeReserved>();
    {
        std::lock_guard lock(attachmentMutex);
        if (own.*row.isLoaded)
            return own.*row.object;
    }
    auto loaded = load();
    std::lock_guard lock(attachmentMutex);
    // The first to get here stores its object, and a later one drops what it has loaded. Example:
    // thread A is still loading the old light when B attaches a new one. B has set the flag
    // through its own call of attached(), so A leaves the field alone and returns the new light.
    if (!std::exchange(own.*row.isLoaded, true))
        own.*row.object = loaded;
    return own.*row.object;
}

template <class Row> void VORNode::attach(const Row& row, HBRef<typename Row::Object> object)
{
    if (isPresentationInstance())
        return model<VORNode>()->attach(row, object);
    // The field is to hold an object for the model side, so one from a presentation node is
    // exchanged for the one found by its core object.
    if (object && object->isPresentationInstance())
        object = VORWithCoreObject<typename Row::Object>(object->coreObject().get());
    // Besides sparing an equal value its command, this call makes sure that the field is marked as
    // loaded. Without it a later read would overwrite the new object with the runtime's.
    if (object == attached(row))
        return;
    {
        // Holds the new object until the swap and the old one after it. It is declared before the
        // lock and so destroyed after it: if this was the last reference, the destructor runs
        // without the mutex.
        auto previous = object; // goes after the lock
        std::lock_guard lock(attachmentMutex);
        std::swap(state<VORNodeReserved>().*row.object, previous);
    }
    post<VORNode>(row.command, object ? object->coreObject().get() : nullptr);
    didChangeValueForKey(row.key);
}

HBRef<VORGeometry> VORNode::geometry() const
{
    return attached(kGeometry);
}

void VORNode::setGeometry(const HBRef<VORGeometry>& geometry)
{
    attach(kGeometry, geometry);
}

HBRef<VORLight> VORNode::light() const
{
    return attached(kLight);
}

void VORNode::setLight(const HBRef<VORLight>& light)
{
    attach(kLight, light);
}

HBRef<VORCamera> VORNode::camera() const
{
    return attached(kCamera);
}

void VORNode::setCamera(const HBRef<VORCamera>& camera)
{
    attach(kCamera, camera);
}

HBRef<VORSkinner> VORNode::skinner() const
{
    auto skinner = attached(kSkinner);
    // A skinner loaded from the runtime has no node yet, so the first node that is asked for it is
    // entered. setSkinner() needs this to see who uses it.
    if (skinner && !isPresentationInstance() && !skinner->node.get())
        skinner->node = const_cast<VORNode*>(this);
    return skinner;
}

// A skinner holds the pose of its node, and bends that one's geometry.
void VORNode::setSkinner(const HBRef<VORSkinner>& skinner)
{
    // attach() would pass the change on, too, but by then the presentation node would have been
    // entered as the skinner's node.
    if (isPresentationInstance())
        return model<VORNode>()->setSkinner(skinner);
    auto other = skinner ? skinner->node.get() : nullptr;
    // Having been used elsewhere is not enough: the other node must still carry it. Example: A
    // carries s. B.setSkinner(s) gives B a copy, and A keeps s. Had A been set to null before, B
    // would get s itself.
    bool isTaken = other && other != this && other->skinner() == skinner;
    auto own = isTaken ? skinner->copy() : skinner;
    if (own)
        own->node = this;
    attach(kSkinner, own);
}

HBRef<VORMorpher> VORNode::morpher() const
{
    return attached(kMorpher);
}

void VORNode::setMorpher(const HBRef<VORMorpher>& morpher)
{
    attach(kMorpher, morpher);
}

// Constraints and filters. Null always reaches the runtime: a node may have had some from before.

HBArrayOf<VORConstraint> VORNode::constraints() const
{
    if (isPresentationInstance())
        return model<VORNode>()->constraints();
    return state<VORNodeReserved>().constraints;
}

void VORNode::setConstraints(const HBArrayOf<VORConstraint>& constraints)
{
    if (isPresentationInstance())
        return model<VORNode>()->setConstraints(constraints);
    auto& own = state<VORNodeReserved>().constraints;
    // Compared by identity, not by content: a new array with the same constraints is posted again.
    if (constraints.get() && constraints.get() == own.get())
        return;
    own = constraints;
    std::vector<HBRef<HBObject>> runtime;
    for (VORConstraint* constraint : constraints)
        runtime.push_back(constraint->coreObject());
    // An empty array is posted as an empty array and null as null; the two are not made the same.
    auto arguments = constraints.get() ? HBArrayCreateWithVector(std::move(runtime)) : nullptr;
    post<VORNode>(kVORNodeSetConstraints, arguments);
    didChangeValueForKey("constraints"_hb);
}

HBArrayOf<HBObject> VORNode::filters() const
{
    if (!isPresentationInstance())
        return state<VORNodeReserved>().filters;
    // kVORNodeSetFilterValue changes values in the filters that the runtime's node holds, so these
    // are read here and not the model's array.
    auto node = nodeRef();
    ZDREntityLockScene lock(node);
    return HBArrayOf<HBObject>(ZDRNodeGetFilters(node));
}

void VORNode::setFilters(const HBArrayOf<HBObject>& filters)
{
    if (isPresentationInstance())
        return model<VORNode>()->setFilters(filters);
    auto& own = state<VORNodeReserved>().filters;
    if (filters.get() && filters.get() == own.get())
        return;
    own = filters;
    post<VORNode>(kVORNodeSetFilters, filters.get());
    didChangeValueForKey("filters"_hb);
}

// The renderer delegate. The runtime's record has it as its owner and nothing draws once it is
// gone.

static HBRef<HBDictionary> argumentsFor(ZDRRendererContext* context, const ZDRFXRenderPass* pass)
{
    HCTransform3D projection =
        ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackProjection);
    HCTransform3D model = ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackModel);
    HCTransform3D view = ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackView);
    HCTransform3D normal = ZDRRendererContextComputeNormalMatrix(context);
    HCTransform3D modelView, modelViewProjection;
    // The operands stand in the order in which the transforms act: model, then view, then
    // projection. Matrix products do not commute, so the order matters.
    ZDRMatrix4x4Mult(model, view, &modelView);
    ZDRMatrix4x4Mult(modelView, projection, &modelViewProjection);
    return HBDictionaryCreate({
        {VORProjectionTransform, VORBoxValue(projection).get()},
        {VORModelTransform, VORBoxValue(model).get()},
        {VORViewTransform, VORBoxValue(view).get()},
        {VORNormalTransform, VORBoxValue(normal).get()},
        {VORModelViewTransform, VORBoxValue(modelView).get()},
        {VORModelViewProjectionTransform, VORBoxValue(modelViewProjection).get()},
        {VORRenderPassName, pass ? pass->name.get() : nullptr},
    });
}

static void render(ZDREngineContext* context, ZDRNode* node, HBObject* owner, ZDRFXRenderPass* pass)
{
    // The engine context's user info must be the VORRenderer that is drawing, as the cast checks
    // nothing. The reference holds it during the delegate's call.
    HBRef<VORRenderer> renderer = static_cast<VORRenderer*>(ZDREngineContextGetUserInfo(context));
    auto arguments = argumentsFor(ZDREngineContextGetRendererContext(context), pass);
    static_cast<VORNodeRendererDelegate*>(owner)->renderNode(
        VORNode::nodeWithNodeRef(node), renderer, arguments);
}

HBRef<VORNodeRendererDelegate> VORNode::rendererDelegate() const
{
    if (isPresentationInstance())
        return model<VORNode>()->rendererDelegate();
    return state<VORNodeReserved>().rendererDelegate.get();
}

void VORNode::setRendererDelegate(const HBRef<VORNodeRendererDelegate>& delegate)
{
    if (isPresentationInstance())
        return model<VORNode>()->setRendererDelegate(delegate);
    auto& own = state<VORNodeReserved>();
    // One that has gone reads as null, and its record must go, too.
    if (delegate == own.rendererDelegate.get() && (delegate || !own.rendererRecord))
        return;
    // Null also gets here when the delegate has gone by itself: both sides of the comparison are
    // null then, but the record is still there. It is dropped, and null is posted for the
    // runtime's node.
    own.rendererDelegate = delegate;
    own.rendererRecord = delegate ? ZDRRendererDelegateCreate(render, 0, delegate) : nullptr;
    post<VORNode>(kVORNodeSetRendererDelegate, own.rendererRecord);
    didChangeValueForKey("rendererDelegate"_hb);
}
