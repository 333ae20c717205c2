/*
 * Archives a library with one richly filled geometry, then reads the archive back once for each
 * damaged variant. Reading may fail, but what was read must be usable: materials answer their
 * queries, a geometry has as many bind infos as materials, and the library that came out can be
 * archived and read again without any failure. The helpers archive and read treat the whole
 * library as one object, which is also the place where its entries find each other.
 */
#include "DamagedLists.h"
#include "Host/Graphics/HGImage.h"
#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"

#include <gtest/gtest.h>

// A geometry whose material has something to archive under each key.
static HBRef<ZDRGeometry> makeFullGeometry()
{
    auto material = ZDRMaterialCreate();
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    const uint8_t pixel[] = {1, 2, 3, 255};
    auto image = ZDRImageCreateWithHGImage(HGImageCreate({1, 1, 4}, pixel, sizeof pixel).get());
    auto tiling = ZDRTransformsCreate();
    ZDRTransformsSetScale(tiling, {2, 2, 1});
    for (int32_t property : {kZDREffectPropertyDiffuse, kZDREffectPropertyNormal}) {
        ZDREffectCommonProfileSetImage(profile, property, image);
        ZDREffectCommonProfileSetUVSet(profile, property, 1);
        ZDREffectCommonProfileSetIntensity(profile, property, 0.5f);
        ZDREffectCommonProfileSetImageTransforms(profile, property, tiling);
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
    // A second, bare material gives the lists two entries, so that damage can hit one of them and
    // leave the other.
    ZDRGeometryAppendMaterial(geometry, ZDRMaterialCreate().get());
    return geometry;
}

static HBRef<HBObject> archive(ZDRLibrary* library)
{
    auto options =
        HBDictionaryCreate({{"kCreatePropertyListShouldKeepReferencesToFilesOption"_hb, kHBFalse}});
    return ZDRCopyPropertyList(library, library, options, nullptr);
}

// Finalizing stands on the left of && so that it runs even if the first pass failed, because a
// damaged archive may still have produced entries that need linking. The answer is true only if
// both passes succeeded.
static bool read(HBObject* list, ZDRLibrary* library)
{
    auto options = HBDictionaryCreate(
        {{"__library__"_hb, library}, {"versionNumber"_hb, HBNumberCreate(0.12).get()}});
    bool isComplete = ZDRInitWithPropertyList(library, list, options, nullptr);
    return ZDRFinalizeDeserialization(library, library, list, nullptr) && isComplete;
}

static void expectSound(ZDRMaterial* material)
{
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    EXPECT_NE(ZDREffectCommonProfileNameForLightingModel(profile->lightingModel), nullptr);
    // The cast turns a negative mode into a huge number, so one comparison admits just 0 and 1.
    EXPECT_LE(uint32_t(material->cullMode), 1u);
    // The results of this call and of those below are dropped. They are made because they walk
    // through the images and properties of the profile, where a half-read one would do harm.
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
    // The line above adds the geometry itself; this adds the parts it refers to, so that the
    // archive can name them by number.
    ZDRFillLibraryForSerialization(geometry, library, nullptr);
    auto list = archive(library);
    // The intact archive has to read completely, otherwise a failure further down would say
    // nothing about the damage.
    ASSERT_TRUE(read(list, ZDRLibraryCreate().get()));

    damageEachValue(list, [&](HBObject* damaged) {
        auto found = ZDRLibraryCreate();
        // The damage can leave no list at all. Then nothing is read, and the empty library goes
        // through the same checks. The result of read is ignored, since failing is allowed here.
        if (damaged)
            read(damaged, found);
        ZDRLibraryApplyEntriesWithType(found, ZDRMaterialGetTypeID(),
            [](HBObject* entry) { expectSound(static_cast<ZDRMaterial*>(entry)); });
        ZDRLibraryApplyEntriesWithType(found, ZDRGeometryGetTypeID(), [](HBObject* entry) {
            auto geometry = static_cast<ZDRGeometry*>(entry);
            // A material and its bind info are found under the same index, so lists of different
            // lengths would pair them wrongly.
            EXPECT_EQ(geometry->bindInfos->count(), geometry->materials->count());
        });
        // This archive was written from what survived, so unlike the damaged one it has no excuse
        // for failing.
        EXPECT_TRUE(read(archive(found).get(), ZDRLibraryCreate().get()))
            << HBCopyDescription(damaged)->text();
        // Empties the log after each variant, as the complaints about damage are expected and
        // would pile up.
        log.take();
    });
}
