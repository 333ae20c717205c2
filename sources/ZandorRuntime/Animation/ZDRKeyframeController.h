#pragma once

#include "Host/Base/HBLock.h"
#include "ZandorRuntime/Animation/ZDRKeyframes.h"

struct ZDRGenericSource;
struct ZDRTimingFunction;

extern HBClass kZDRKeyframeControllerContextClass;

enum ZDRKeyframeCalculationMode : int32_t {
    kZDRKeyframeCalculationNormal = 0,
    kZDRKeyframeCalculationPaced = 1, // key times follow from the distances between the values
};

// Typed arrays with one entry for each key, times and values and whatever else each key has. All
// but those two may be null.
struct ZDRKeyframeSources {
    ZDRKeyframeInterpolationMode defaultInterpolationMode = kZDRKeyframeInterpolationLinear;
    ZDRKeyframeCalculationMode calculationMode = kZDRKeyframeCalculationNormal;
    HBRef<ZDRGenericSource> keyTimes;           // double, ascending
    HBRef<ZDRGenericSource> values;             // of the base type that is animated
    HBRef<ZDRGenericSource> timingFunctions;    // 4 control points; zeros are a straight line
    HBRef<ZDRGenericSource> interpolationModes; // char; one for each interval, so one fewer
    HBRef<ZDRGenericSource> tensionValues;      // float, as the next two
    HBRef<ZDRGenericSource> continuityValues;
    HBRef<ZDRGenericSource> biasValues;
    HBRef<ZDRGenericSource> inTangents; // a (time, value) pair for each component, as the next
    HBRef<ZDRGenericSource> outTangents;
    bool computesTangents = false; // from tension, continuity and bias
};

// The keys of an animation. Copies of the animation share them, also in other scenes. A source that
// has been handed over is not written into any more: whoever does so hands it over again.
struct ZDRKeyframeController : HBObject {
    static constexpr HBClass& kClass = kZDRKeyframeControllerContextClass;

    ZDRKeyframeSources sources;

    HBMutex mutex{"keyframes"}; // guards all of this once animations play it
    HBRef<ZDRKeyframes> keyframes;
    uint32_t revision = 0;  // counts the changes
    bool hasPlayed = false; // so that frames are told of them
    bool isSetUp = false;
};

uint32_t ZDRKeyframeControllerGetTypeID();
HBRef<ZDRKeyframeController> ZDRKeyframeControllerCreate();
// Zeros for `count` keys.
HBRef<ZDRKeyframeController> ZDRKeyframeControllerCreateWithCapacity(int64_t count,
    ZDRBaseType baseType, bool hasInterpolationModes, bool hasTimingFunctions, bool hasTCB,
    bool hasTangents);
HBRef<ZDRKeyframeController> ZDRKeyframeControllerCreateWithPropertyList(
    HBObject* list, HBDictionary* options, HBRef<HBError>* error);

// Value and tangents point to bytes in the layouts of the sources. What has no source is ignored;
// tangents and timing function may be null.
bool ZDRKeyframeControllerSetKeyframeAtIndex(ZDRKeyframeController* controller, int64_t index,
    const void* value, ZDRKeyframeInterpolationMode mode, const ZDRTimingFunction* timingFunction,
    const void* inTangent, const void* outTangent, double time, float tension, float continuity,
    float bias);

ZDRGenericSource* ZDRKeyframeControllerGetKeyTimes(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetValues(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetTimingFunctions(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetInterpolationModes(
    const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetTensionValues(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetContinuityValues(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetBiasValues(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetInTangents(const ZDRKeyframeController* controller);
ZDRGenericSource* ZDRKeyframeControllerGetOutTangents(const ZDRKeyframeController* controller);
void ZDRKeyframeControllerSetKeyTimes(ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetValues(ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetTimingFunctions(
    ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetInterpolationModes(
    ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetTensionValues(
    ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetContinuityValues(
    ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetBiasValues(
    ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetInTangents(
    ZDRKeyframeController* controller, ZDRGenericSource* source);
void ZDRKeyframeControllerSetOutTangents(
    ZDRKeyframeController* controller, ZDRGenericSource* source);

ZDRKeyframeCalculationMode ZDRKeyframeControllerGetCalculationMode(
    const ZDRKeyframeController* controller);
void ZDRKeyframeControllerSetCalculationMode(
    ZDRKeyframeController* controller, ZDRKeyframeCalculationMode mode);
// For intervals without a mode of their own.
ZDRKeyframeInterpolationMode ZDRKeyframeControllerGetDefaultInterpolationMode(
    const ZDRKeyframeController* controller);
void ZDRKeyframeControllerSetDefaultInterpolationMode(
    ZDRKeyframeController* controller, ZDRKeyframeInterpolationMode mode);

int64_t ZDRKeyframeControllerGetKeyCount(const ZDRKeyframeController* controller);
double ZDRKeyframeControllerGetKeyTimeAtIndex(
    const ZDRKeyframeController* controller, int64_t index);
double ZDRKeyframeControllerGetDuration(const ZDRKeyframeController* controller); // the last time
int64_t ZDRKeyframeControllerGetValueAtIndex(
    const ZDRKeyframeController* controller, int64_t index, void* destination); // bytes written
ZDRBaseType ZDRKeyframeControllerGetKeyframeType(const ZDRKeyframeController* controller);

// Key times from 0 to 1 that give the values an even speed.
void ZDRKeyframeControllerSetupKeyTimesForPacedMode(ZDRKeyframeController* controller);
// Paced key times and computed tangents, where the controller wants them.
void ZDRKeyframeControllerSetup(ZDRKeyframeController* controller);

// The block for frames, made anew after a change. It has no keys when the sources don't fit
// together.
HBRef<ZDRKeyframes> ZDRKeyframeControllerCopyKeyframes(ZDRKeyframeController* controller);
bool ZDRKeyframeControllerEvaluateAtTime(
    ZDRKeyframeController* controller, bool reverse, bool additive, void* destination, double time);

// Objects that stand for one result of another object, by type.
struct ZDRKeyframeControllerProxy : HBObject {
    HBRef<HBObject> target;
    int64_t index = 0;
};

struct ZDRKeyframeControllerProxyProtocol {
    int32_t (*getOutput)(ZDRKeyframeControllerProxy* proxy, int64_t a, int64_t b);
};

// The first registration of a type stays.
void ZDRRegisterKeyframeControllerProxyProtocol(
    uint32_t typeID, const ZDRKeyframeControllerProxyProtocol* protocol);
void ZDRKeyframeControllerProxySetTarget(
    ZDRKeyframeControllerProxy* proxy, HBObject* target, int64_t index);
int32_t ZDRKeyframeControllerGetProxyOutput(
    ZDRKeyframeControllerProxy* proxy, int64_t a, int64_t b); // 0 for a type that is not registered
