/*
 * Keeps one UV set index for each effect property, shininess included, as a value that can be
 * compared, hashed, copied, described and archived. All of these work on the one array uvSets,
 * indexed by property number. The class object hands the static functions to the object system,
 * while the public functions read and change single indices. When a common profile is at hand, its
 * own UV set goes first and the index kept here is the fallback. The archive keys are those of the
 * common profile's table.
 */
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"

#include "ZandorRuntime/Core/ZDREffectCommonProfileInternal.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRPropertyList.h"

#include <algorithm>
#include <numeric>

// The key table is indexed up to this count when archiving, so a shorter table would be read past
// its end.
static_assert(std::size(kZDREffectPropertyUVSetKeys) == kZDRBindInfoPropertyCount);

// The type

static bool equal(const HBObject* a, const HBObject* b)
{
    return ZDREffectCommonProfileBindInfoIsEqual(
        static_cast<const ZDREffectCommonProfileBindInfo*>(a),
        static_cast<const ZDREffectCommonProfileBindInfo*>(b));
}

// A plain sum, so equal objects hash alike. Order doesn't count: indices 1, 0 and 0, 1 collide,
// and equal has to tell them apart. Starting from a size_t keeps the addition unsigned, so a
// negative index wraps instead of overflowing.
static size_t hash(const HBObject* object)
{
    auto& sets = static_cast<const ZDREffectCommonProfileBindInfo*>(object)->uvSets;
    return std::accumulate(std::begin(sets), std::end(sets), size_t(0));
}

static HBRef<HBString> copyDescription(const HBObject* object)
{
    auto& sets = static_cast<const ZDREffectCommonProfileBindInfo*>(object)->uvSets;
    return HBStringCreateWithFormat(
        "<ZDRCommonProfileEffectBindInfo ambient:%d diffuse:%d emission:%d specular:%d "
        "reflective:%d transparent:%d normal:%d shininess:%d>",
        sets[kZDREffectPropertyAmbient], sets[kZDREffectPropertyDiffuse],
        sets[kZDREffectPropertyEmission], sets[kZDREffectPropertySpecular],
        sets[kZDREffectPropertyReflective], sets[kZDREffectPropertyTransparent],
        sets[kZDREffectPropertyNormal], sets[kZDREffectPropertyShininess]);
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto& sets = static_cast<ZDREffectCommonProfileBindInfo*>(object)->uvSets;
    auto row = [&sets](int32_t property) -> ZDRInstanceVariable {
        return {kZDREffectPropertyUVSetKeys[property], kZDRBaseTypeInt, &sets[property]};
    };
    // The rows point into the object and hold no copies, so they must not be used after it is
    // gone. They are listed by hand: a tenth property would need its own row, and no assertion
    // checks that.
    return ZDRInstanceVariablesCreate(
        {row(0), row(1), row(2), row(3), row(4), row(5), row(6), row(7), row(8)});
}

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary*, HBDictionary*, HBRef<HBError>*)
{
    auto bindInfo = static_cast<ZDREffectCommonProfileBindInfo*>(object);
    auto list = HBMutableDictionaryCreate();
    for (int32_t property = 0; property < kZDRBindInfoPropertyCount; property++) {
        ZDRSerializeIndexAsNumber(
            list, kZDREffectPropertyUVSetKeys[property], bindInfo->uvSets[property]);
    }
    return list;
}

// An absent index stays as it is.
static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>* error)
{
    auto bindInfo = static_cast<ZDREffectCommonProfileBindInfo*>(object);
    auto list = HBCast<HBDictionary>(value);
    // Starts false when the value is no dictionary; the loop is then skipped and the call fails at
    // the end.
    bool done = list;
    for (int32_t property = 0; list && property < kZDRBindInfoPropertyCount; property++) {
        HBString* key = kZDREffectPropertyUVSetKeys[property];
        HBObject* archived = list->get(key);
        // Only an index that is there but is no readable number gets past this line. It spoils the
        // result, yet the remaining keys are still read.
        if (!archived || HBNumberGet(archived, &bindInfo->uvSets[property]))
            continue;
        ZDRLogErr("Could not deserialize the property %@ in the serialized effect %@", key, list);
        done = false;
    }
    // The error is raised once, however many keys failed; the log names each of them.
    return done || ZDRFailAsMalformed(error);
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

constinit HBClass kZDREffectCommonProfileBindInfoContextClass{
    .name = "ZDREffectCommonProfileBindInfo",
    .create = HBCreateInstance<ZDREffectCommonProfileBindInfo>,
    .equal = equal,
    .hash = hash,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDREffectCommonProfileBindInfoGetTypeID()
{
    return ZDRTypeRegister(kZDREffectCommonProfileBindInfoContextClass);
}

HBRef<ZDREffectCommonProfileBindInfo> ZDREffectCommonProfileBindInfoCreate()
{
    return HBCreate<ZDREffectCommonProfileBindInfo>();
}

// With a null source the result is a fresh object with its initial indices, not null, because the
// copying below ignores null.
HBRef<ZDREffectCommonProfileBindInfo> ZDREffectCommonProfileBindInfoCreateCopy(
    const ZDREffectCommonProfileBindInfo* bindInfo)
{
    auto copy = ZDREffectCommonProfileBindInfoCreate();
    ZDREffectCommonProfileBindInfoCopy(bindInfo, copy);
    return copy;
}

void ZDREffectCommonProfileBindInfoCopy(
    const ZDREffectCommonProfileBindInfo* source, ZDREffectCommonProfileBindInfo* destination)
{
    // Copying an object onto itself is left out also because std::ranges::copy doesn't allow a
    // destination that begins inside its source.
    if (source && destination && source != destination)
        std::ranges::copy(source->uvSets, destination->uvSets);
}

// Unlike in the copying above, neither argument may be null.
bool ZDREffectCommonProfileBindInfoIsEqual(
    const ZDREffectCommonProfileBindInfo* a, const ZDREffectCommonProfileBindInfo* b)
{
    return std::ranges::equal(a->uvSets, b->uvSets);
}

// The valid properties are 0 to 8, so shininess passes, while -1 and 9 don't. The getter answers 0
// for those, which can't be told from a stored 0, and the setter ignores them.
static bool hasUVSet(int32_t property)
{
    return property >= 0 && property < kZDRBindInfoPropertyCount;
}

int64_t ZDREffectCommonProfileBindInfoGetPropertyUV(
    const ZDREffectCommonProfileBindInfo* bindInfo, int32_t property)
{
    return hasUVSet(property) ? bindInfo->uvSets[property] : 0;
}

void ZDREffectCommonProfileBindInfoSetPropertyUV(
    ZDREffectCommonProfileBindInfo* bindInfo, int32_t property, int64_t uvSet)
{
    if (hasUVSet(property))
        bindInfo->uvSets[property] = uvSet;
}

int64_t ZDREffectCommonProfileBindInfoGetPropertyUVForCommonProfile(
    const ZDREffectCommonProfileBindInfo* bindInfo, int32_t property,
    const ZDREffectCommonProfile* profile)
{
    // -1 stands for no UV set in the profile, and a missing profile is treated alike. With 1
    // stored here, a profile's 2 gives 2, its 0 gives 0, and its -1 gives 1.
    int64_t uvSet = profile ? ZDREffectCommonProfileGetUVSet(profile, property) : -1;
    return uvSet != -1 ? uvSet : ZDREffectCommonProfileBindInfoGetPropertyUV(bindInfo, property);
}
