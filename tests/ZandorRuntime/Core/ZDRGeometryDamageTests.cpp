#include "Host/Graphics/HGImage.h"
#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"

#include <gtest/gtest.h>

#include <cmath>

// A geometry whose material has something to archive under each key.
static HBRef<ZDRGeometry> makeFullGeometry()
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    const uint8_t pixel[] = {1, 2, 3, 255};
    auto image = ZDRImageCreateWithHGImage(HGImageCreate({1, 1, 4}, pixel, sizeof pixel).get());
    for (int32_t property : {kZDREffectPropertyDiffuse, kZDREffectPropertyNormal}) {
        ZDREffectCommonProfileSetImage(profile, property, image);
        ZDREffectCommonProfileSetUVSet(profile, property, 1);
        ZDREffectCommonProfileSetTextureSampler(profile, property, ZDRTextureSamplerCreate().get());
    }
    ZDRMaterialSetName(material, "paint"_hb);
    ZDRMaterialSetDoubleSided(material, true);
    ZDREffectCommonProfileSetPerPixelLit(profile, false);
    ZDREffectCommonProfileSetAvoidsOverLighting(profile, true);
    ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(profile, true);

    auto geometry = ZDRGeometryCreate();
    ZDRGeometrySetMesh(geometry, HBCreate<ZDRMesh>().get());
    ZDRGeometryAppendMaterial(geometry, material);
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    return geometry;
}

static HBRef<HBObject> archive(ZDRLibrary* library)
{
    auto options =
        HBDictionaryCreate({{"kCreatePropertyListShouldKeepReferencesToFilesOption"_hb, kHBFalse}});
    return ZDRCopyPropertyList(library, library, options, nullptr);
}

static bool read(HBObject* list, ZDRLibrary* library)
{
    auto options = HBDictionaryCreate(
        {{"__library__"_hb, library}, {"versionNumber"_hb, HBNumberCreate(0.12).get()}});
    bool isComplete = ZDRInitWithPropertyList(library, list, options, nullptr);
    return ZDRFinalizeDeserialization(library, library, list, nullptr) && isComplete;
}

// A copy with another value, or none, in the place that the count-down ends at.
static HBRef<HBObject> replaceOne(HBObject* value, int& countDown, HBObject* other)
{
    if (!countDown--)
        return other;
    if (auto dictionary = HBCast<HBDictionary>(value)) {
        auto copy = HBMutableDictionaryCreate();
        for (auto [key, member] : *dictionary)
            copy->set(key, replaceOne(member, countDown, other));
        return copy;
    }
    if (auto array = HBCast<HBArray>(value)) {
        auto copy = HBMutableArrayCreate();
        for (HBObject* member : *array)
            copy->append(replaceOne(member, countDown, other));
        return copy;
    }
    return value;
}

static void expectSound(ZDRMaterial* material)
{
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    EXPECT_NE(ZDREffectCommonProfileNameForLightingModel(profile->lightingModel), nullptr);
    EXPECT_LE(uint32_t(material->cullMode), 1u);
    ZDREffectCommonProfileIsOpaque(profile);
    ZDREffectCommonProfileGetImagesCount(profile);
    for (int32_t property = 0; property <= kZDREffectPropertyFresnelExponent; property++)
        ZDREffectCommonProfileGetEffectPropertyHashCode(profile, property);
}

// Each value of the archive in turn is missing or senseless. Whatever can still be read is sound:
// saved again, it makes a whole archive.
TEST(ZDRGeometryArchive, TakesNoHarmFromAnyWrongValue)
{
    LogLines log;
    auto library = ZDRLibraryCreate();
    auto geometry = makeFullGeometry();
    ZDRLibraryAddEntry(library, geometry);
    ZDRFillLibraryForSerialization(geometry, library, nullptr);
    auto list = archive(library);
    ASSERT_TRUE(read(list, ZDRLibraryCreate().get()));

    const HBRef<HBObject> wrongValues[] = {nullptr, HBNumberCreate(-1), HBNumberCreate(INT64_MAX),
        HBNumberCreate(std::nan("")), HBNumberCreate(1e300), HBStringCreate("text"), kHBTrue,
        HBArrayCreate({"1"_hb}), HBDictionaryCreate({{"1"_hb, "1"_hb}})};
    int places = 0;
    for (bool isPastTheEnd = false; !isPastTheEnd; places++) {
        for (HBObject* wrong : wrongValues) {
            int countDown = places;
            auto damaged = replaceOne(list, countDown, wrong);
            isPastTheEnd = countDown >= 0;
            auto found = ZDRLibraryCreate();
            if (damaged)
                read(damaged, found);
            ZDRLibraryApplyEntriesWithType(found, ZDRMaterialGetTypeID(),
                [](HBObject* entry) { expectSound(static_cast<ZDRMaterial*>(entry)); });
            ZDRLibraryApplyEntriesWithType(found, ZDRGeometryGetTypeID(), [](HBObject* entry) {
                auto geometry = static_cast<ZDRGeometry*>(entry);
                EXPECT_EQ(geometry->bindInfos->count(), geometry->materials->count());
            });
            EXPECT_TRUE(read(archive(found).get(), ZDRLibraryCreate().get()))
                << "after value " << places;
        }
        log.take();
    }
    EXPECT_GT(places, 100);
}
