/*
 * Holds how a texture is read and reduces wraps, filters and anisotropy to one 32-bit number.
 * Whatever changes one of these members has to run `updateHash` afterwards, as the functions here
 * that unarchive a sampler, create one with options or set its anisotropy do. Border colour and
 * texture type stay out of the number and can be written alone. Three samplers are made on first
 * use and then shared for the life of the process.
 */
#include "ZandorRuntime/Core/ZDRTextureSampler.h"

#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

static HBString* const kAnisotropyKey = "anisotropy"_hb;

// Textures are kept by image and by this number:
//   | anisotropy × 512, cut to 16 | mip filter 2 | mag filter 2 | min filter 2 |
//   | wrap P 3 | wrap T 3 | wrap S 3 | 1 |
// Above 128 there is no anisotropy in it. Animated border colours don't change it.
static void updateHash(HBObject* object)
{
    auto sampler = static_cast<ZDRTextureSampler*>(object);
    uint32_t anisotropy = 0;
    // The product has only the upper 16 bits to itself, hence the upper bound; a NaN fails the
    // comparison too and leaves 0. The lower bound keeps the product, at most 1e6 × 512 below
    // zero, within an int32_t. The default of -1 gives -512, whose low 16 bits are 0xFE00.
    if (sampler->anisotropy <= 128)
        anisotropy = uint32_t(int32_t(std::max(sampler->anisotropy, -1e6f) * 512)) << 16;
    // Nothing is masked: a wrap has to fit 3 bits and a filter 2, or it runs into its neighbour. A
    // default sampler, with wraps of 1, min and mag filters of 2 and a mip filter of 0, gets
    // 0x2893 in the low half and 0xFE002893 in all.
    sampler->hash = anisotropy | 1 | uint32_t(sampler->wrapS) << 1 | uint32_t(sampler->wrapT) << 4
        | uint32_t(sampler->wrapP) << 7 | uint32_t(sampler->minFilter) << 10
        | uint32_t(sampler->magFilter) << 12 | uint32_t(sampler->mipFilter) << 14;
}

static size_t getHash(const HBObject* sampler)
{
    return static_cast<const ZDRTextureSampler*>(sampler)->hash;
}

static HBRef<HBArray> copyInstanceVariables(HBObject* object)
{
    auto sampler = static_cast<ZDRTextureSampler*>(object);
    return ZDRInstanceVariablesCreate({
        {"wrapS"_hb, kZDRBaseTypeInt, &sampler->wrapS},
        {"wrapT"_hb, kZDRBaseTypeInt, &sampler->wrapT},
        {"wrapP"_hb, kZDRBaseTypeInt, &sampler->wrapP},
        {"minFilter"_hb, kZDRBaseTypeInt, &sampler->minFilter},
        {"magFilter"_hb, kZDRBaseTypeInt, &sampler->magFilter},
        {"mipFilter"_hb, kZDRBaseTypeInt, &sampler->mipFilter},
        {"borderColor"_hb, kZDRBaseTypeColor4, &sampler->borderColor},
        {"anisotropy"_hb, kZDRBaseTypeFloat, &sampler->anisotropy},
    });
}

// Archives

static constexpr struct {
    // Pointers to members let one table drive both reading and writing, so that the two can't
    // drift apart. `wrapP`, the border colour and the texture type aren't archived; reading leaves
    // them as they were.
    HBString* key;
    int32_t ZDRTextureSampler::*member;
} kArchivedMembers[] = {
    {"minFilter"_hb, &ZDRTextureSampler::minFilter},
    {"magFilter"_hb, &ZDRTextureSampler::magFilter},
    {"mipFilter"_hb, &ZDRTextureSampler::mipFilter},
    {"wrapS"_hb, &ZDRTextureSampler::wrapS},
    {"wrapT"_hb, &ZDRTextureSampler::wrapT},
};

static HBRef<HBObject> copyPropertyList(
    HBObject* object, ZDRLibrary*, HBDictionary*, HBRef<HBError>*)
{
    auto sampler = static_cast<ZDRTextureSampler*>(object);
    auto list = HBMutableDictionaryCreate();
    for (auto [key, member] : kArchivedMembers)
        list->set(key, HBNumberCreate(sampler->*member));
    list->set(kAnisotropyKey, HBNumberCreate(sampler->anisotropy));
    return list;
}

// The default stands for an absent number and, after a warning, for what is none.
template <class T>
static T readNumber(const HBDictionary* list, HBString* key, T defaultValue, const char* format,
    HBRef<HBError>* error)
{
    HBObject* archived = list->get(key);
    T value = defaultValue;
    if (!archived || HBNumberGet(archived, &value))
        return value;
    ZDRLogWarn(format, key, list, defaultValue);
    // The error is noted, yet reading goes on: `initWithPropertyList` still returns true, with the
    // default in place.
    HBSetError(error, [] { return ZDRSceneSourceCreateMalformedDocumentError(false); });
    return defaultValue;
}

static bool initWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary*, HBRef<HBError>* error)
{
    auto sampler = static_cast<ZDRTextureSampler*>(object);
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    for (auto [key, member] : kArchivedMembers) {
        // 2 is linear for a filter and repeat for a wrap. An archive with none of these keys
        // therefore gives a repeating sampler with mipmaps, while a new one clamps and has none.
        sampler->*member = readNumber<int32_t>(list, key, 2,
            "While reading a texture sampler: could not read %@ (serializedData: %@), using the "
            "default value %d instead",
            error);
    }
    sampler->anisotropy = readNumber<float>(list, kAnisotropyKey, 0,
        "While reading a texture sampler: could not read %@ (serializedData: %@), using the "
        "default value %f instead",
        error);
    // Until here the hash describes the values from before reading.
    updateHash(sampler);
    return true;
}

static constexpr ZDRProtocolWords protocols{
    .copyInstanceVariables = copyInstanceVariables,
    .initWithPropertyList = initWithPropertyList,
    .copyPropertyList = copyPropertyList,
    .finalizeDeserialization = ZDRFinalizeNothing,
};

// `ZDRTextureSamplerCreate` doesn't call `updateHash` itself; the hash of the default members
// comes from `.init`.
constinit HBClass kZDRTextureSamplerContextClass{
    .name = "ZDRTextureSampler",
    .create = HBCreateInstance<ZDRTextureSampler>,
    .init = updateHash,
    .hash = getHash,
    .protocols = &protocols,
};

uint32_t ZDRTextureSamplerGetTypeID()
{
    return ZDRTypeRegister(kZDRTextureSamplerContextClass);
}

HBRef<ZDRTextureSampler> ZDRTextureSamplerCreate()
{
    return HBCreate<ZDRTextureSampler>();
}

HBRef<ZDRTextureSampler> ZDRTextureSamplerCreateWithOptions(int32_t minFilter, int32_t magFilter,
    int32_t mipFilter, int32_t wrapS, int32_t wrapT, int32_t wrapP)
{
    auto sampler = ZDRTextureSamplerCreate();
    sampler->minFilter = minFilter;
    sampler->magFilter = magFilter;
    sampler->mipFilter = mipFilter;
    sampler->wrapS = wrapS;
    sampler->wrapT = wrapT;
    sampler->wrapP = wrapP;
    updateHash(sampler);
    return sampler;
}

// Shared samplers

ZDRTextureSampler* ZDRTextureSamplerGetDefault()
{
    // The static is made once, on the first call, even when several threads arrive together;
    // `leak` gives up the reference whose end would release the sampler.
    static ZDRTextureSampler* const sampler = ZDRTextureSamplerCreate().leak();
    return sampler;
}

// For lookup textures and pictures of the screen's size.
static ZDRTextureSampler* createForPasses(ZDRFilterMode filter)
{
    auto sampler = ZDRTextureSamplerCreateWithOptions(filter, filter, kZDRFilterModeNone,
        kZDRWrapModeClamp, kZDRWrapModeClamp, kZDRWrapModeClamp);
    sampler->textureType = kZDRTextureType2D;
    // This also brings the hash up to date. The texture type set above needs no such step, since
    // it isn't part of the hash.
    ZDRTextureSamplerSetAnisotropy(sampler, 1);
    return sampler.leak();
}

ZDRTextureSampler* ZDRTextureSamplerNearest()
{
    static ZDRTextureSampler* const sampler = createForPasses(kZDRFilterModeNearest);
    return sampler;
}

ZDRTextureSampler* ZDRTextureSamplerBilinearNoAnisotropy()
{
    static ZDRTextureSampler* const sampler = createForPasses(kZDRFilterModeLinear);
    return sampler;
}

// Members

int32_t ZDRTextureSamplerGetWrapModeS(const ZDRTextureSampler* sampler)
{
    return sampler->wrapS;
}

int32_t ZDRTextureSamplerGetWrapModeT(const ZDRTextureSampler* sampler)
{
    return sampler->wrapT;
}

int32_t ZDRTextureSamplerGetWrapModeP(const ZDRTextureSampler* sampler)
{
    return sampler->wrapP;
}

int32_t ZDRTextureSamplerGetMinFilter(const ZDRTextureSampler* sampler)
{
    return sampler->minFilter;
}

int32_t ZDRTextureSamplerGetMagFilter(const ZDRTextureSampler* sampler)
{
    return sampler->magFilter;
}

int32_t ZDRTextureSamplerGetMipFilter(const ZDRTextureSampler* sampler)
{
    return sampler->mipFilter;
}

bool ZDRTextureSamplerUseMipmaps(const ZDRTextureSampler* sampler)
{
    return sampler->mipFilter != kZDRFilterModeNone;
}

int32_t ZDRTextureSamplerGetTextureType(const ZDRTextureSampler* sampler)
{
    return sampler->textureType;
}

// The pointer leads into the sampler: it shows later changes and lasts no longer than the sampler
// does.
const ZDRColor4* ZDRTextureSamplerGetBorderColor(const ZDRTextureSampler* sampler)
{
    return &sampler->borderColor;
}

void ZDRTextureSamplerSetBorderColor(ZDRTextureSampler* sampler, const ZDRColor4& color)
{
    sampler->borderColor = color;
}

float ZDRTextureSamplerGetAnisotropy(const ZDRTextureSampler* sampler)
{
    return sampler->anisotropy;
}

void ZDRTextureSamplerSetAnisotropy(ZDRTextureSampler* sampler, float anisotropy)
{
    sampler->anisotropy = anisotropy;
    updateHash(sampler);
}

uint32_t ZDRTextureSamplerHash(const ZDRTextureSampler* sampler)
{
    // Nothing is lost: `updateHash` computes in 32 bits, and the member is only wider.
    return uint32_t(sampler->hash);
}
