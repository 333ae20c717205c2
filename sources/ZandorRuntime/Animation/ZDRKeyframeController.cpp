/*
 * Holds the data of a keyframe animation as separate sources for times, values, modes, timing
 * functions and tangents, and evaluates it. Evaluation doesn't read the sources directly: it uses
 * a ZDRKeyframes built from them and cached on the controller. Each change drops that cache and
 * raises the revision, under the controller's mutex, so the next evaluation builds it anew. The
 * last part keeps a global table, with its own mutex, of protocols for proxies that compute their
 * output elsewhere.
 */
#include "ZandorRuntime/Animation/ZDRKeyframeController.h"

#include "Host/Base/HBTable.h"
#include "ZandorRuntime/Animation/ZDRAnimation.h"
#include "ZandorRuntime/Animation/ZDRKeyframeControllerInternal.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRSourceAccessorInternal.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cstring>

static constexpr ZDRProtocolWords protocols{
    .initWithPropertyList = ZDRKeyframeControllerInitWithPropertyList,
    .copyPropertyList = ZDRKeyframeControllerCopyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

constinit HBClass kZDRKeyframeControllerContextClass{
    .name = "ZDRKeyframeController",
    .create = HBCreateInstance<ZDRKeyframeController>,
    .protocols = &protocols,
};

uint32_t ZDRKeyframeControllerGetTypeID()
{
    return ZDRTypeRegister(kZDRKeyframeControllerContextClass);
}

HBRef<ZDRKeyframeController> ZDRKeyframeControllerCreate()
{
    return HBCreate<ZDRKeyframeController>();
}

HBRef<ZDRGenericSource> ZDRKeyframeSourceCreate(ZDRBaseType type, int64_t components, int64_t count)
{
    auto accessor = ZDRSourceAccessorCreate(type, components, count, 0, 0);
    auto source = ZDRGenericSourceCreateMutable(accessor, true);
    // The source needs its accessor at creation, so the link back can only be made afterwards.
    ZDRSourceAccessorSetSource(accessor, source);
    return source;
}

HBRef<ZDRKeyframeController> ZDRKeyframeControllerCreateWithCapacity(int64_t count,
    ZDRBaseType baseType, bool hasInterpolationModes, bool hasTimingFunctions, bool hasTCB,
    bool hasTangents)
{
    auto controller = ZDRKeyframeControllerCreate();
    ZDRKeyframeSources& sources = controller->sources;
    sources.keyTimes = ZDRKeyframeSourceCreate(kZDRBaseTypeDouble, 1, count);
    sources.values = ZDRKeyframeSourceCreate(baseType, 1, count);
    // A mode belongs to the way between two keys, so 4 keys have 3 modes. The check keeps 0 keys
    // from asking for -1.
    if (hasInterpolationModes)
        sources.interpolationModes =
            ZDRKeyframeSourceCreate(kZDRBaseTypeChar, 1, count ? count - 1 : 0);
    if (hasTimingFunctions)
        sources.timingFunctions = ZDRKeyframeSourceCreate(kZDRBaseTypeHGFloat, 4, count);
    if (hasTCB) {
        sources.tensionValues = ZDRKeyframeSourceCreate(kZDRBaseTypeFloat, 1, count);
        sources.continuityValues = ZDRKeyframeSourceCreate(kZDRBaseTypeFloat, 1, count);
        sources.biasValues = ZDRKeyframeSourceCreate(kZDRBaseTypeFloat, 1, count);
    }
    if (hasTangents) {
        // One (time, value) pair for each component: a key with three components has three pairs
        // on either side.
        int64_t components = ZDRBaseTypeGetComponentCount(baseType);
        sources.inTangents = ZDRKeyframeSourceCreate(kZDRBaseTypeVector2, components, count);
        sources.outTangents = ZDRKeyframeSourceCreate(kZDRBaseTypeVector2, components, count);
        // Holds until ZDRKeyframeControllerSetKeyframeAtIndex is given a tangent.
        sources.computesTangents = true;
    }
    return controller;
}

HBRef<ZDRKeyframeController> ZDRKeyframeControllerCreateWithPropertyList(
    HBObject* list, HBDictionary* options, HBRef<HBError>* error)
{
    auto controller = ZDRKeyframeControllerCreate();
    // The controller is returned whatever comes of this, so callers have to look at error.
    ZDRInitWithPropertyList(controller, list, options, error);
    return controller;
}

// Changes

void ZDRKeyframeControllerOutdate(ZDRKeyframeController* controller)
{
    // Call with the mutex held, as ZDRKeyframeControllerCopyKeyframes reads these fields under it.
    // The revision tells a build that is under way that its sources are old.
    controller->revision++;
    controller->isSetUp = false;
    controller->keyframes = nullptr;
    // Before the first evaluation nobody can have built on the old data, so the global count is
    // left alone.
    if (controller->hasPlayed)
        ZDRAnimationCountRevision();
}

template <class T> static void set(ZDRKeyframeController* controller, T& member, T value)
{
    std::lock_guard lock(controller->mutex);
    std::swap(member, value); // the old one goes after the lock
    ZDRKeyframeControllerOutdate(controller);
}

int64_t ZDRKeyframeSourceGetCount(const ZDRGenericSource* source)
{
    // A missing source counts as empty, which lets callers check an index without asking for the
    // source first.
    return source && source->accessor ? source->accessor->count : 0;
}

bool ZDRKeyframeSourceStore(const ZDRGenericSource* source, int64_t index, const void* bytes)
{
    // Nothing to store is a success, so optional sources need no check by the caller. Without
    // bytes the old value stays. Otherwise bytes must hold a whole value of the source's type.
    if (!source || !bytes)
        return true;
    void* value = ZDRSourceAccessorGetMutableValuePtrAtIndex(source->accessor, index);
    if (value) {
        std::memcpy(
            value, bytes, size_t(ZDRSourceAccessorGetPlatformValueLength(source->accessor)));
    }
    return value != nullptr;
}

bool ZDRKeyframeControllerSetKeyframeAtIndex(ZDRKeyframeController* controller, int64_t index,
    const void* value, ZDRKeyframeInterpolationMode mode, const ZDRTimingFunction* timingFunction,
    const void* inTangent, const void* outTangent, double time, float tension, float continuity,
    float bias)
{
    static constexpr double kStraight[4] = {};
    ZDRKeyframeSources& sources = controller->sources;
    // The cast turns a negative index into a huge one, so one comparison covers both ends. Without
    // key times every index is refused.
    if (uint64_t(index) >= uint64_t(ZDRKeyframeSourceGetCount(sources.keyTimes))) {
        ZDRLogErr("ZDRKeyframeControllerRef - index out of bounds");
        return false;
    }
    // The modes are stored as single bytes, and storing copies raw memory, so the enum must be
    // narrowed first.
    auto shortMode = int8_t(mode);
    if (index < ZDRKeyframeSourceGetCount(sources.interpolationModes)) // no way begins at the last
        ZDRKeyframeSourceStore(sources.interpolationModes, index, &shortMode);
    ZDRKeyframeSourceStore(sources.tensionValues, index, &tension);
    ZDRKeyframeSourceStore(sources.continuityValues, index, &continuity);
    ZDRKeyframeSourceStore(sources.biasValues, index, &bias);
    // The flag is for the whole controller: one tangent given for one key turns it off for all of
    // them.
    if ((sources.inTangents && inTangent) || (sources.outTangents && outTangent))
        sources.computesTangents = false;
    ZDRKeyframeSourceStore(sources.inTangents, index, inTangent);
    ZDRKeyframeSourceStore(sources.outTangents, index, outTangent);
    // A missing timing function overwrites the old one with zeros, unlike a missing tangent, which
    // leaves what was there.
    ZDRKeyframeSourceStore(sources.timingFunctions, index,
        timingFunction ? ZDRTimingFunctionGetControlPoints(timingFunction) : kStraight);
    // Only the time and the value decide the result. If the time can't be stored, the value isn't
    // tried.
    bool isStored = ZDRKeyframeSourceStore(sources.keyTimes, index, &time)
        && ZDRKeyframeSourceStore(sources.values, index, value);
    // Last: a frame that has read half of the change must not keep it.
    std::lock_guard lock(controller->mutex);
    ZDRKeyframeControllerOutdate(controller);
    return isStored;
}

// Like the other getters, reads without the lock and returns a pointer that is not retained for
// the caller.
ZDRGenericSource* ZDRKeyframeControllerGetKeyTimes(const ZDRKeyframeController* controller)
{
    return controller->sources.keyTimes;
}

// The duration and the range of indices for ZDRKeyframeControllerSetKeyframeAtIndex both follow
// from this source.
void ZDRKeyframeControllerSetKeyTimes(ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.keyTimes, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetValues(const ZDRKeyframeController* controller)
{
    return controller->sources.values;
}

// The key count and the keyframe type are read from this source, so both change with it.
void ZDRKeyframeControllerSetValues(ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.values, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetTimingFunctions(const ZDRKeyframeController* controller)
{
    return controller->sources.timingFunctions;
}

void ZDRKeyframeControllerSetTimingFunctions(
    ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.timingFunctions, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetInterpolationModes(
    const ZDRKeyframeController* controller)
{
    return controller->sources.interpolationModes;
}

void ZDRKeyframeControllerSetInterpolationModes(
    ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.interpolationModes, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetTensionValues(const ZDRKeyframeController* controller)
{
    return controller->sources.tensionValues;
}

void ZDRKeyframeControllerSetTensionValues(
    ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.tensionValues, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetContinuityValues(const ZDRKeyframeController* controller)
{
    return controller->sources.continuityValues;
}

void ZDRKeyframeControllerSetContinuityValues(
    ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.continuityValues, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetBiasValues(const ZDRKeyframeController* controller)
{
    return controller->sources.biasValues;
}

void ZDRKeyframeControllerSetBiasValues(ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.biasValues, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetInTangents(const ZDRKeyframeController* controller)
{
    return controller->sources.inTangents;
}

void ZDRKeyframeControllerSetInTangents(ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.inTangents, HBRef<ZDRGenericSource>(source));
}

ZDRGenericSource* ZDRKeyframeControllerGetOutTangents(const ZDRKeyframeController* controller)
{
    return controller->sources.outTangents;
}

void ZDRKeyframeControllerSetOutTangents(
    ZDRKeyframeController* controller, ZDRGenericSource* source)
{
    set(controller, controller->sources.outTangents, HBRef<ZDRGenericSource>(source));
}

ZDRKeyframeCalculationMode ZDRKeyframeControllerGetCalculationMode(
    const ZDRKeyframeController* controller)
{
    return controller->sources.calculationMode;
}

// Even a plain number goes through set, since the cached keyframes were built with the old one.
void ZDRKeyframeControllerSetCalculationMode(
    ZDRKeyframeController* controller, ZDRKeyframeCalculationMode mode)
{
    set(controller, controller->sources.calculationMode, mode);
}

ZDRKeyframeInterpolationMode ZDRKeyframeControllerGetDefaultInterpolationMode(
    const ZDRKeyframeController* controller)
{
    return controller->sources.defaultInterpolationMode;
}

void ZDRKeyframeControllerSetDefaultInterpolationMode(
    ZDRKeyframeController* controller, ZDRKeyframeInterpolationMode mode)
{
    set(controller, controller->sources.defaultInterpolationMode, mode);
}

// Reading

int64_t ZDRKeyframeSourceLoad(
    const ZDRGenericSource* source, int64_t index, void* destination, int64_t capacity)
{
    // On any failure the destination is left as it is and 0 is returned, otherwise the number of
    // bytes copied.
    if (index < 0 || index >= ZDRKeyframeSourceGetCount(source)
        || !ZDRSourceAccessorHoldsValues(source->accessor, index, 1))
        return 0;
    int64_t length = ZDRSourceAccessorGetPlatformValueLength(source->accessor);
    if (length > capacity)
        return 0;
    const void* value = ZDRSourceAccessorGetValuePtrAtIndex(source->accessor, index);
    std::memcpy(destination, value, size_t(length));
    return length;
}

int64_t ZDRKeyframeControllerGetKeyCount(const ZDRKeyframeController* controller)
{
    // Counts values, not key times, so the two sources should be equally long.
    return ZDRKeyframeSourceGetCount(controller->sources.values);
}

double ZDRKeyframeControllerGetKeyTimeAtIndex(
    const ZDRKeyframeController* controller, int64_t index)
{
    // Stays 0 when there is no such key, as the load then writes nothing.
    double time = 0;
    ZDRKeyframeSourceLoad(controller->sources.keyTimes, index, &time, sizeof time);
    return time;
}

double ZDRKeyframeControllerGetDuration(const ZDRKeyframeController* controller)
{
    // The time of the last key, so the times must ascend: keys at 0, 0.5 and 2 give 2. Without
    // keys the index is -1, which the load refuses, and the duration is 0.
    return ZDRKeyframeControllerGetKeyTimeAtIndex(
        controller, ZDRKeyframeSourceGetCount(controller->sources.keyTimes) - 1);
}

int64_t ZDRKeyframeControllerGetValueAtIndex(
    const ZDRKeyframeController* controller, int64_t index, void* destination)
{
    // No limit is passed, so the destination must have room for a whole value of the keyframe
    // type.
    return ZDRKeyframeSourceLoad(controller->sources.values, index, destination, INT64_MAX);
}

ZDRBaseType ZDRKeyframeControllerGetKeyframeType(const ZDRKeyframeController* controller)
{
    const ZDRGenericSource* values = controller->sources.values;
    return values && values->accessor ? values->accessor->baseType : kZDRBaseTypeNone;
}

// Playing

HBRef<ZDRKeyframes> ZDRKeyframeControllerCopyKeyframes(ZDRKeyframeController* controller)
{
    ZDRKeyframeSources sources;
    uint32_t revision;
    {
        std::lock_guard lock(controller->mutex);
        if (controller->keyframes)
            return controller->keyframes;
        // Copies the references, not the values behind them. This is why a change to a single key
        // has to raise the revision, too.
        sources = controller->sources;
        revision = controller->revision;
        // Set together with the copy: any later change may concern keyframes already in use and
        // has to be counted.
        controller->hasPlayed = true;
    }
    // Built outside the lock, so setters needn't wait. Two threads may build at once; the first to
    // finish is cached.
    auto keyframes = ZDRKeyframesCreate(sources);
    std::lock_guard lock(controller->mutex);
    // If the revision was 5 at the copy and a setter has made it 6 since, this result serves the
    // current call only and the next one builds again.
    if (controller->revision == revision && !controller->keyframes)
        controller->keyframes = keyframes;
    return keyframes;
}

bool ZDRKeyframeControllerEvaluateAtTime(
    ZDRKeyframeController* controller, bool reverse, bool additive, void* destination, double time)
{
    // A reference of its own, so a setter that drops the cached one meanwhile doesn't take the
    // keyframes away during the evaluation.
    auto keyframes = ZDRKeyframeControllerCopyKeyframes(controller);
    return ZDRKeyframesEvaluate(keyframes, reverse, additive, destination, time);
}

// Proxies

using ProxyProtocols = HBTable<uint32_t, const ZDRKeyframeControllerProxyProtocol*>;

// Initialized at compile time, so protocols can be registered from static constructors elsewhere.
static constinit HBMutex proxyMutex{"keyframe proxies"};

static ProxyProtocols& proxyProtocols()
{
    // Never deleted, so the table is still there while static objects are destroyed at exit.
    // Callers must hold proxyMutex.
    static ProxyProtocols* protocols = new ProxyProtocols;
    return *protocols;
}

void ZDRRegisterKeyframeControllerProxyProtocol(
    uint32_t typeID, const ZDRKeyframeControllerProxyProtocol* protocol)
{
    std::lock_guard lock(proxyMutex);
    // The first registration of a type wins, later ones are ignored. Only the pointer is kept, so
    // the protocol has to stay alive.
    if (!proxyProtocols().contains(typeID))
        proxyProtocols().set(typeID, protocol);
}

void ZDRKeyframeControllerProxySetTarget(
    ZDRKeyframeControllerProxy* proxy, HBObject* target, int64_t index)
{
    proxy->target = target;
    proxy->index = index;
}

int32_t ZDRKeyframeControllerGetProxyOutput(ZDRKeyframeControllerProxy* proxy, int64_t a, int64_t b)
{
    std::unique_lock lock(proxyMutex);
    const ZDRKeyframeControllerProxyProtocol* protocol = proxyProtocols().get(proxy->typeID());
    // Released before the call, so that getOutput may itself register protocols or ask another
    // proxy. A type without a protocol gives 0.
    lock.unlock();
    return protocol ? protocol->getOutput(proxy, a, b) : 0;
}
