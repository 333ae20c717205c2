/*
 * Implements the material: a set of effect profiles plus switches for depth, culling and
 * double-sidedness, tied into the runtime through a class record and its table of protocol
 * functions. A new material gets its common profile at once, while a GLSL profile appears on
 * request and is then preferred for drawing. Archiving splits the two parts: the material's list
 * carries the switches and an effect ID, and the profile's archive is found through that ID when
 * reading. Changes to double-sidedness through the setter or an animation, and calls of the depth
 * setters, post a shading event to the material's scene.
 */
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include "ZandorRuntime/Core/ZDREntityModelPath.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <cstring>

static HBString* const kCommonProfileKey = "commonProfile"_hb;
static HBString* const kEffectIDKey = "effectID"_hb;

// The type

static void initialize(HBObject* object)
{
    auto material = static_cast<ZDRMaterial*>(object);
    // The profile is given its material here, a plain pointer back that ZDRMaterialRemoveProfile
    // has to clear.
    material->profiles[kZDREffectProfileCommon] = ZDREffectCommonProfileCreate(material);
}

static void finalize(HBObject* object)
{
    auto material = static_cast<ZDRMaterial*>(object);
    // Goes through ZDRMaterialRemoveProfile instead of leaving the references to their
    // destructors, because a common profile that someone else still holds would otherwise point
    // back to a dead material.
    for (int32_t kind = 0; kind < int32_t(std::size(material->profiles)); kind++)
        ZDRMaterialRemoveProfile(material, kind);
}

static HBRef<HBString> copyDescription(const HBObject* object)
{
    return HBStringCreateWithFormat("<ZDRMaterial 0x%lx>", reinterpret_cast<uintptr_t>(object));
}

// Animations write the members by address. Both faces take another program than one.
static void setValue(HBObject* object, void* address, const void* bytes, int64_t length)
{
    auto material = static_cast<ZDRMaterial*>(object);
    // The address does not tell which member is written, so the flag is compared before and after
    // the copy. Writing the value it already has posts nothing, and neither does a write to
    // another member such as cullMode.
    bool wasDoubleSided = material->doubleSided;
    std::memcpy(address, bytes, size_t(length));
    if (material->doubleSided != wasDoubleSided)
        ZDRMaterialShadingDidUpdate(material);
}

static constexpr ZDRModelWord kWords[] = {
    {"doubleSided", kZDRBaseTypeBool, ZDRMember<&ZDRMaterial::doubleSided>},
    {"cullMode", kZDRBaseTypeInt, ZDRMember<&ZDRMaterial::cullMode>},
};

// The common profile's own words can stand alone.
static void resolveModelPath(HBObject* object, ZDRModelPath path, ZDRModelInfo* result)
{
    // The order decides who owns a word: entity words win over the material's, and both win over
    // the profile's. At the end of the path the result is left as it was.
    auto material = static_cast<ZDRMaterial*>(object);
    if (path.isAtEnd() || ZDRResolveEntityPath(material, path, result)
        || ZDRResolveMemberPath(kWords, material, path, result))
        return;
    if (ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material)) {
        // "commonProfile" followed by a word, and that word alone, reach the profile as the same
        // path: the prefix is skipped only when it is present.
        bool isNamed = path.word() == "commonProfile";
        ZDRResolveModelPath(profile, isNamed ? path.next() : path, result);
    }
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto material = static_cast<ZDRMaterial*>(object);
    return ZDRInstanceVariablesCreate({
        {"name"_hb, kZDRBaseTypePtr, ZDRMaterialGetName(material), kZDRTypeSemanticObject},
        {"commonProfile"_hb, kZDRBaseTypePtr, ZDRMaterialGetCommonProfile(material),
            kZDRTypeSemanticObject},
        {"cullMode"_hb, kZDRBaseTypeInt, &material->cullMode},
        {"enableReadsFromDepthBuffer"_hb, kZDRBaseTypeBool, &material->readsDepth},
        {"enableWriteInDepthBuffer"_hb, kZDRBaseTypeBool, &material->writesDepth},
        {"doubleSided"_hb, kZDRBaseTypeBool, &material->doubleSided},
        {"SceneID"_hb, kZDRBaseTypeInt, &material->sceneID},
    });
}

static HBObject* searchByID(HBObject* object, HBObject* identifier)
{
    // Compares the material's own identifier only; its profile is not searched.
    return ZDREqual(static_cast<ZDRMaterial*>(object)->identifier, identifier) ? object : nullptr;
}

// Archives

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>*)
{
    auto material = static_cast<ZDRMaterial*>(object);
    auto list = ZDREntityCopyPropertyList(material, library, options);
    // The profile itself is not written into this list. The ID is the key under which
    // findProfileList later looks for it among the library's effects, so both must use the same
    // number.
    list->set(kEffectIDKey, HBNumberCreate(ZDRLibraryGetEntryID(library, material)));
    list->set("name"_hb, ZDRMaterialGetName(material));
    list->set("enableWriteInDepthBuffer"_hb, HBBooleanFor(material->writesDepth));
    list->set("enableReadsFromDepthBuffer"_hb, HBBooleanFor(material->readsDepth));
    list->set("doubleSided"_hb, HBBooleanFor(material->doubleSided));
    list->set("cullMode"_hb, HBNumberCreate(int8_t(material->cullMode)));
    return list;
}

HBRef<HBMutableDictionary> ZDRMaterialCopyEffectPropertyList(
    ZDRMaterial* material, ZDRLibrary* library, HBDictionary* options)
{
    // A material without a common profile yields an empty dictionary, not null.
    auto list = HBMutableDictionaryCreate();
    if (ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material))
        list->set(kCommonProfileKey, ZDRCopyPropertyList(profile, library, options, nullptr));
    return list;
}

// The archive of the common profile: among the library's effects, or in the material's own list.
static HBObject* findProfileList(const HBDictionary* list, const ZDRLibrary* library)
{
    HBObject* effectID = list->get(kEffectIDKey);
    // The material's own list counts only when it has no effect ID. With an ID, a missing library
    // or an unknown effect gives null and there is no second try in the list.
    if (!effectID)
        return list->get(kCommonProfileKey);
    int64_t number;
    const HBDictionary* archive = library ? ZDRLibraryGetSerializedDictionary(library) : nullptr;
    const HBDictionary* effects = archive ? archive->get<HBDictionary>("effect"_hb) : nullptr;
    if (!effects || !HBNumberGet(effectID, &number))
        return nullptr;
    // Effects are keyed by the decimal text of the ID: 7 is looked up as "7".
    auto effect = effects->get<HBDictionary>(HBStringCreateWithFormat("%ld", number).get());
    return effect ? effect->get(kCommonProfileKey) : nullptr;
}

// Archives hold booleans or numbers. What is neither changes nothing.
static void readSwitch(const HBObject* archived, bool* value)
{
    // Zero reads as false and every other number as true, so 1 and 2 give the same result.
    double number;
    if (auto boolean = HBCast<HBBoolean>(archived))
        *value = boolean->value;
    else if (HBNumberGet(archived, &number))
        *value = number != 0;
}

static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>*)
{
    auto material = static_cast<ZDRMaterial*>(object);
    auto list = HBCast<HBDictionary>(value);
    // Only a value that is not a dictionary makes reading fail. A profile that cannot be read is
    // logged, and the material is kept with its switches.
    if (!list)
        return false;
    ZDREntityInitWithPropertyList(material, list);
    if (auto name = list->get<HBString>("name"_hb))
        ZDRMaterialSetName(material, name);

    // The profile is read before the switches, so that the material's own entries have the last
    // word.
    HBObject* profileList = findProfileList(list, ZDRLibraryFromOptions(options));
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    if (profile && profileList && !ZDRInitWithPropertyList(profile, profileList, options, nullptr))
        ZDRLogWarn("Could not deserialize an effect");

    // The profile's list may say something else; these count.
    readSwitch(list->get("enableWriteInDepthBuffer"_hb), &material->writesDepth);
    readSwitch(list->get("enableReadsFromDepthBuffer"_hb), &material->readsDepth);
    readSwitch(list->get("doubleSided"_hb), &material->doubleSided);
    // Starts from the current mode so that an entry that is neither boolean nor number leaves
    // front or back culling as it is. The detour over a bool limits the result to 0 or 1: an
    // archived 2 becomes kZDRCullModeFront.
    bool cullsFront = material->cullMode;
    readSwitch(list->get("cullMode"_hb), &cullsFront);
    ZDRMaterialSetCullMode(material, cullsFront);
    return true;
}

static bool finalizeDeserialization(
    HBObject* object, ZDRLibrary* library, HBObject* value, HBRef<HBError>* error)
{
    ZDREffectCommonProfile* profile =
        ZDRMaterialGetCommonProfile(static_cast<ZDRMaterial*>(object));
    // Looks the profile's list up again in the same way as initWithPropertyList, so that the
    // second pass gets the same archive as the first. Having no profile or no list counts as
    // success, as nothing is left to finish.
    auto list = HBCast<HBDictionary>(value);
    HBObject* profileList = list ? findProfileList(list, library) : nullptr;
    return !profile || !profileList
        || ZDRFinalizeDeserialization(profile, library, profileList, error);
}

static void fillLibraryForSerialization(
    HBObject* object, ZDRLibrary* library, HBDictionary* options)
{
    if (auto profile = ZDRMaterialGetCommonProfile(static_cast<ZDRMaterial*>(object)))
        ZDRFillLibraryForSerialization(profile, library, options);
}

static void shadingDidUpdate(HBObject* object)
{
    ZDRMaterialShadingDidUpdate(static_cast<ZDRMaterial*>(object));
}

static constexpr ZDRProtocolWords protocols{
    .setValue = setValue,
    .resolveModelPath = resolveModelPath,
    .copyInstanceVariables = copyInstanceVariables,
    .searchByID = searchByID,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = finalizeDeserialization,
    .fillLibraryForSerialization = fillLibraryForSerialization,
    .shadingDidUpdate = shadingDidUpdate,
};

// constinit demands constant initialization, so the record is complete before any dynamic
// initializer of another file can use it.
constinit HBClass kZDRMaterialContextClass{
    .name = "ZDRMaterial",
    .base = &kZDREntityContextClass,
    .create = HBCreateInstance<ZDRMaterial>,
    .init = initialize,
    .finalize = finalize,
    .copyDescription = copyDescription,
    .protocols = &protocols,
};

uint32_t ZDRMaterialGetTypeID()
{
    return ZDRTypeRegister(kZDRMaterialContextClass);
}

HBRef<ZDRMaterial> ZDRMaterialCreate()
{
    return HBCreate<ZDRMaterial>();
}

HBRef<ZDRMaterial> ZDRMaterialCreateCopy(ZDRMaterial* material)
{
    auto copy = ZDRMaterialCreate();
    ZDRMaterialCopy(material, copy);
    return copy;
}

void ZDRMaterialCopy(ZDRMaterial* source, ZDRMaterial* destination)
{
    // The switches are written directly, without the setters, so these lines post no shading event
    // for the destination.
    destination->doubleSided = source->doubleSided;
    destination->cullMode = source->cullMode;
    destination->writesDepth = source->writesDepth;
    destination->readsDepth = source->readsDepth;
    ZDREffectCommonProfile* from = ZDRMaterialGetCommonProfile(source);
    ZDREffectCommonProfile* to = ZDRMaterialGetCommonProfile(destination);
    // Copies values into the destination's existing profile and does not share the source's. If
    // either side has none, the destination keeps what it had; its GLSL profile is left alone in
    // any case.
    if (from && to)
        ZDREffectCommonProfileCopy(from, to);
    ZDREntityCopyTo(source, destination);
    ZDRMaterialSetName(destination, ZDRMaterialGetName(source));
}

// Every thread that draws asks it: what its profile keeps must be there before.
static ZDRMaterial* makeDefault()
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    // These two calls are made for what they leave in the profile; their answers are dropped.
    ZDREffectCommonProfileIsOpaque(profile);
    ZDREffectCommonProfileGetImagesCount(profile);
    profile->proxyCache = kZDRCommonProfileProxiesAreKnown;
    // Gives up the reference without releasing it, so the plain pointer stays valid for the rest
    // of the process.
    return material.leak();
}

ZDRMaterial* ZDRMaterialGetDefault()
{
    // C++ runs the initializer of a local static once and lets other threads wait for it, so no
    // caller sees a half-prepared material.
    static ZDRMaterial* const material = makeDefault();
    return material;
}

HBString* ZDRMaterialGetName(const ZDRMaterial* material)
{
    return ZDREntityGetName(material);
}

void ZDRMaterialSetName(ZDRMaterial* material, HBString* name)
{
    ZDREntitySetName(material, name);
}

// Profiles

ZDREffectCommonProfile* ZDRMaterialGetCommonProfile(const ZDRMaterial* material)
{
    return static_cast<ZDREffectCommonProfile*>(material->profiles[kZDREffectProfileCommon].get());
}

ZDREffectProfile* ZDRMaterialGetProfile(ZDRMaterial* material, int32_t kind, bool create)
{
    // The third slot of the array cannot be reached from here: its kind gives null, whatever
    // create says.
    if (kind != kZDREffectProfileCommon && kind != kZDREffectProfileGLSL)
        return nullptr;
    auto& profile = material->profiles[kind];
    // A removed common profile is not made anew, even with create set. The reference above makes
    // the new GLSL profile land in the material's slot, which owns it.
    if (!profile && create && kind == kZDREffectProfileGLSL)
        profile = ZDRFXGLSLProfileCreate();
    return profile;
}

ZDREffectProfile* ZDRMaterialGetPreferredProfile(const ZDRMaterial* material)
{
    ZDREffectProfile* program = material->profiles[kZDREffectProfileGLSL];
    // Can still be null, when the common profile was removed and no GLSL profile was made.
    return program ? program : ZDRMaterialGetCommonProfile(material);
}

bool ZDRMaterialRemoveProfile(ZDRMaterial* material, int32_t kind)
{
    // The cast catches negative kinds with the same comparison: -1 turns into 4294967295, far
    // above the 3 slots.
    if (uint32_t(kind) >= std::size(material->profiles) || !material->profiles[kind])
        return false;
    // Must come before the slot is emptied, since the profile is reached through that slot and
    // this may be its last reference.
    if (kind == kZDREffectProfileCommon)
        ZDRMaterialGetCommonProfile(material)->material = nullptr; // others may keep it
    material->profiles[kind] = nullptr;
    return true;
}

// Switches

void ZDRMaterialShadingDidUpdate(ZDRMaterial* material)
{
    // The temporary reference to the scene lives until the end of the full expression, which keeps
    // the scene alive during the call.
    ZDRScenePostPipelineEvent(ZDRGetScene(material).get(), kZDRPipelineEventShading, material);
}

bool ZDRMaterialIsDoubleSided(const ZDRMaterial* material)
{
    return material->doubleSided;
}

void ZDRMaterialSetDoubleSided(ZDRMaterial* material, bool flag)
{
    // An unchanged flag posts nothing, unlike the depth setters below, which post on every call.
    if (material->doubleSided == flag)
        return;
    material->doubleSided = flag;
    ZDRMaterialShadingDidUpdate(material);
}

int32_t ZDRMaterialGetCullMode(const ZDRMaterial* material)
{
    return material->cullMode;
}

void ZDRMaterialSetCullMode(ZDRMaterial* material, int32_t mode)
{
    // Keeps the low eight bits of the mode, so 0 and 1 pass unchanged. No shading event is posted.
    material->cullMode = uint8_t(mode);
}

bool ZDRMaterialGetEnableWriteInDepthBuffer(const ZDRMaterial* material)
{
    return material->writesDepth;
}

void ZDRMaterialSetEnableWriteInDepthBuffer(ZDRMaterial* material, bool flag)
{
    material->writesDepth = flag;
    ZDRMaterialShadingDidUpdate(material);
}

bool ZDRMaterialGetEnableReadsFromDepthBuffer(const ZDRMaterial* material)
{
    return material->readsDepth;
}

void ZDRMaterialSetEnableReadsFromDepthBuffer(ZDRMaterial* material, bool flag)
{
    material->readsDepth = flag;
    ZDRMaterialShadingDidUpdate(material);
}
