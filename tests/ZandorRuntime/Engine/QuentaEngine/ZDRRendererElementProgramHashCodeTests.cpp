/*
 * Checks which elements can share a shader program. An Element bundles a node, its geometry, a
 * material and lights, and hashCode() condenses them into a code that the program tree uses for
 * its lookup. Codes of equal content are one shared object while somebody holds them, so the tests
 * compare references. What the tree keeps depends on this too: programs whose codes are still held
 * stay, old ones may go. The remaining tests look at what goes into a code, what is left out
 * beyond its limits, and at two threads making the same code.
 */
#include "LogLines.h"

#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

using HashCode = ZDRRendererElementProgramHashCode;

namespace {

struct Element {
    HBRef<ZDRNode> node = ZDRNodeCreate();
    HBRef<ZDRGeometry> geometry = ZDRGeometryCreate();
    HBRef<ZDRMaterial> material = ZDRMaterialCreate();
    // A plain pointer to what the material hands out, so the material has to be declared before it
    // and has to stay alive as long as it is used.
    ZDREffectCommonProfile* const profile = ZDRMaterialGetCommonProfile(material);
    HBRef<HBMutableArray> lights = HBMutableArrayCreate();

    Element() { ZDRNodeSetGeometry(node, geometry); }

    void setDiffuse(float r, float g, float b)
    {
        ZDRColor4 color{r, g, b, 1};
        ZDREffectCommonProfileSetColor(profile, kZDREffectPropertyDiffuse, &color);
    }
    ZDREffectSlot* setTexture(ZDREffectProperty property)
    {
        // Hands back the slot of the new texture, so that a test can go on to change its transform
        // or its UV set.
        ZDREffectCommonProfileSetTexture(profile, property, ZDRTextureCreate().get());
        return ZDREffectCommonProfileGetEffectSlot(profile, property, true);
    }
    void addLight(ZDRLightType type)
    {
        auto light = ZDRLightCreate();
        ZDRLightSetType(light, type);
        auto lightNode = ZDRNodeCreate();
        ZDRNodeSetLight(lightNode, light);
        lights->append(lightNode);
    }
    HBRef<HashCode> hashCode() const
    {
        // Makes the code afresh from the element's current state at each call. Nothing is
        // remembered here, so a change to the material shows in the next call.
        return ZDRRendererElementProgramHashCodeCreate(
            node, nullptr, nullptr, lights, true, material);
    }
};

} // namespace

static void modify(ZDREntity* owner, std::string_view text, ZDRShaderModifierEntryPoint entryPoint)
{
    auto modifier = ZDRShaderModifierCreate(HBStringCreate(text).get(), entryPoint);
    // Sets a list of one, which takes the place of modifiers set earlier on the same owner.
    ZDREntitySetShaderModifiers(owner, HBArrayCreate({modifier.get()}).get());
}

// A thousand materials that differ in the shade of one color must end up with a single program.
// The red runs from 0.1 to just under 0.6, so it never reaches the special case of white, which is
// tried at the end.
TEST(ZDRRendererElementProgramHashCode, IsOneForAllMaterialsOfOneMake)
{
    auto tree = ZDRCommonProfileProgramTreeCreate(kZDRProfileCore);
    auto programOf = [&](const Element& element) {
        return ZDRCommonProfileProgramTreeGetProgramWithHashCode(
            tree, element.hashCode().get(), element.profile);
    };
    {
        std::vector<Element> elements(1000);
        for (size_t i = 0; i < elements.size(); i++) {
            elements[i].setDiffuse(0.1f + float(i) / 2000, 0.5f, 0.3f);
            for (ZDRLightType type :
                {kZDRLightTypeDirectional, kZDRLightTypeOmni, kZDRLightTypeSpot})
                elements[i].addLight(type);
            EXPECT_EQ(elements[i].hashCode(), elements[0].hashCode());
            EXPECT_EQ(programOf(elements[i]), programOf(elements[0]));
        }
        EXPECT_EQ(tree->programs.size(), 1u);

        ZDRFXGLSLProgram* grey = programOf(elements[0]);
        // White gets a code of its own, although the shader texts come out the same for both
        // stages. A different code therefore doesn't always mean a different text.
        elements[1].setDiffuse(1, 1, 1);
        EXPECT_NE(elements[1].hashCode(), elements[0].hashCode());
        ZDRFXGLSLProgram* white = programOf(elements[1]);
        for (ZDRFXShaderStage stage : {kZDRFXShaderStageVertex, kZDRFXShaderStageFragment}) {
            EXPECT_EQ(ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(white, stage))->text(),
                ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(grey, stage))->text());
        }
    }
    // The elements and their codes are gone by now while the tree lives on, so it must not hold on
    // to anything made for them.
    EXPECT_TRUE(tree->programs.empty());
    EXPECT_TRUE(tree->answers.empty());
    EXPECT_TRUE(tree->resources.empty());
}

// An element keeps the hash code that it is drawn with.
TEST(ZDRCommonProfileProgramTree, ForgetsProgramsOfManyOldModifiers)
{
    auto tree = ZDRCommonProfileProgramTreeCreate(kZDRProfileCore);
    Element element;
    std::vector<Element> others(100);
    // Stands in for the elements on screen: a code in this list counts as in use. Clearing it in
    // show() leaves the program of the last text without a user.
    std::vector<HBRef<HashCode>> kept;
    auto draw = [&](const Element& drawn, const ZDREffectProfile* profile) {
        kept.push_back(drawn.hashCode());
        return ZDRCommonProfileProgramTreeGetProgramWithHashCode(tree, kept.back(), profile);
    };
    auto show = [&](int text) {
        kept.clear();
        modify(element.material, HBFormat("_surface.diffuse.r = %d.;", text),
            kZDRShaderModifierSurface);
        return draw(element, element.profile);
    };
    ZDRFXGLSLProgram *first = show(0), *second = show(1);
    // Going back and forth between two texts must find the old programs again, even though the
    // code of the other text has been dropped each time.
    for (int i = 0; i < 100; i++)
        EXPECT_EQ(show(i % 2), i % 2 ? second : first);
    EXPECT_EQ(tree->programs.size(), 2u);
    // 200 new texts follow, each in use for one step only. The unused programs may pile up to a
    // point, but the count has to stay at 65 or below.
    for (int text = 2; text < 202; text++) {
        show(text);
        EXPECT_LE(tree->programs.size(), 65u);
    }

    // Many that are in use stay: geometries with modifiers of their own can share a material.
    kept.clear();
    std::vector<ZDRFXGLSLProgram*> programs;
    // All codes stay in the list now, so 100 programs are in use, more than the bound above. The
    // first round fills the list and compares each program with itself; the second must get the
    // same 100 again.
    for (int round = 0; round < 2; round++) {
        for (size_t i = 0; i < others.size(); i++) {
            modify(others[i].geometry, HBFormat("_surface.diffuse.g = %d.;", int(i)),
                kZDRShaderModifierSurface);
            programs.push_back(draw(others[i], element.profile));
            EXPECT_EQ(programs.back(), programs[i]);
        }
    }
}

static void addSampler(ZDREntity* owner, std::string_view name, int32_t uvSet)
{
    ZDREffectSlot* slot = ZDREntityGetCustomSlot(owner, HBStringCreate(name).get(), true);
    ZDREffectSlotSetUVSet(slot, uvSet);
}

// Two elements that need different programs, or different treatment while they are drawn.
TEST(ZDRRendererElementProgramHashCode, TellsElementsApart)
{
    constexpr std::string_view half = "_surface.diffuse.rgb *= 0.5;";
    const struct {
        const char* difference;
        std::function<void(Element&)> a, b;
    } cases[] = {
        {"text behind a comment in another script",
            [](auto& e) { modify(e.material, "/* é */ a = 1.;", kZDRShaderModifierSurface); },
            [](auto& e) { modify(e.material, "/* é */ a = 2.;", kZDRShaderModifierSurface); }},
        {"owner of the modifier",
            [=](auto& e) { modify(e.material, half, kZDRShaderModifierSurface); },
            [=](auto& e) { modify(e.geometry, half, kZDRShaderModifierSurface); }},
        {"flags of the modifier",
            [=](auto& e) { modify(e.material, half, kZDRShaderModifierSurface); },
            [=](auto& e) {
                modify(
                    e.material, "#pragma opaque\n" + std::string(half), kZDRShaderModifierSurface);
            }},
        {"entry point", [](auto& e) { modify(e.material, "a;", kZDRShaderModifierSurface); },
            [](auto& e) { modify(e.material, "a;", kZDRShaderModifierFragment); }},
        {"name of a custom sampler", [](auto& e) { addSampler(e.material, "a", 0); },
            [](auto& e) { addSampler(e.material, "b", 0); }},
        {"coordinates of a custom sampler",
            [](auto& e) {
                // Both elements have the same two names and the same two channels, and only the
                // pairing is swapped. A code that listed names and channels apart from each other
                // would miss it.
                addSampler(e.material, "a", 0);
                addSampler(e.material, "b", 1);
            },
            [](auto& e) {
                addSampler(e.material, "b", 0);
                addSampler(e.material, "a", 1);
            }},
        {"opacity of the node", [](auto&) {}, [](auto& e) { ZDRNodeSetAlpha(e.node, 0.5f); }},
        {"kind of a light", [](auto& e) { e.addLight(kZDRLightTypeOmni); },
            [](auto& e) { e.addLight(kZDRLightTypeSpot); }},
    };
    for (auto& test : cases) {
        Element a, b, same;
        test.a(a);
        test.a(same);
        test.b(b);
        // Kept in a variable so that the object stays alive. Otherwise the next code could be made
        // at the same address and look equal.
        auto code = a.hashCode();
        EXPECT_EQ(code, same.hashCode()) << test.difference;
        EXPECT_NE(code, b.hashCode()) << test.difference;
        EXPECT_NE(code->hashString->text(), b.hashCode()->hashString->text()) << test.difference;
    }
}

// Four textures need three sets of coordinates. Diffuse has a transform that changes nothing and
// emission has none, so they share one; transparent reads another channel, and filter has a real
// shift of 0.5.
TEST(ZDRRendererElementProgramHashCode, SharesTextureCoordinatesWithoutTransform)
{
    Element element;
    auto uvSetOf = [](const HashCode* code, int32_t property) {
        // The number of the UV set sits in the upper bits of the property's entry.
        return code->key.properties[property] >> kZDRHashedPropertyUVSetShift;
    };
    element.setTexture(kZDREffectPropertyDiffuse)->imageTransform = ZDRTransformsCreate();
    element.setTexture(kZDREffectPropertyEmission);
    // Far beyond the last channel. The result further down shows 7 in the low byte, so the number
    // is limited and not cut off, which would leave another channel.
    element.setTexture(kZDREffectPropertyTransparent)->uvSet = 100;
    ZDREffectSlot* multiply = element.setTexture(kZDREffectPropertyFilter);
    multiply->imageTransform = ZDRTransformsCreate();
    ZDRTransformsSetPosition(multiply->imageTransform, {0.5, 0, 0});
    auto code = element.hashCode();
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetUVSetsCount(code), 3);
    EXPECT_EQ(uvSetOf(code, kZDREffectPropertyEmission), uvSetOf(code, kZDREffectPropertyDiffuse));
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetUVSetInfo(
                  code, int32_t(uvSetOf(code, kZDREffectPropertyTransparent))),
        0xFF07); // the last channel that there can be
    // The upper byte names the property whose transform applies and the low byte is the channel,
    // here 0. In the check above, 0xFF in the upper byte stands for no transform.
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetUVSetInfo(
                  code, int32_t(uvSetOf(code, kZDREffectPropertyFilter))),
        kZDREffectPropertyFilter << 8);
}

// Fills the slots and adds nine samplers, each with a shift of its own, so that none can share
// coordinates with another. The code has to stay within its fixed sizes and report what it drops
// in two log lines.
TEST(ZDRRendererElementProgramHashCode, LeavesOutWhatIsTooMuch)
{
    Element element;
    ZDRColor4 grey{0.5f, 0.5f, 0.5f, 1};
    for (int32_t property = 0; property < kZDREffectSlotCount; property++) {
        ZDREffectCommonProfileSetColor(element.profile, property, &grey);
        element.setTexture(ZDREffectProperty(property))->imageTransform = ZDRTransformsCreate();
        ZDRTransformsSetPosition(element.profile->slots[property]->imageTransform, {0.5, 0, 0});
        ZDREffectCommonProfileSetUVSet(element.profile, property, property);
    }
    for (int i = 0; i < 9; i++) {
        std::string name = "sampler" + std::to_string(i);
        addSampler(element.material, name, i);
        ZDREffectSlot* slot =
            ZDREntityGetCustomSlot(element.material, HBStringCreate(name).get(), false);
        slot->imageTransform = ZDRTransformsCreate();
        ZDRTransformsSetPosition(slot->imageTransform, {0.5, 0, 0});
    }
    LogLines log;
    auto code = element.hashCode();
    EXPECT_EQ(log.take().size(), 2u);
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetCustomSlotCount(code), 8);
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetUVSetsCount(code), kZDRHashedUVSetCount);
    // The eighth sampler still has a place in the code, but the UV sets have run out by then, so
    // it is marked as having none.
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetCustomSlotUVSet(code, 7), kZDRHashedNoUVSet);
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetCustomSlotName(code, 0)->text(), "sampler0");
    // Index 8 is the sampler that was dropped. Asking for it must give a harmless answer and not
    // read past the end.
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetCustomSlotName(code, 8)->text(), "unknown");
    EXPECT_EQ(ZDRRendererElementProgramHashCodeGetCustomSlotUVSet(code, 8), -1);
}

// The address sanitizer and the thread sanitizer see what goes wrong.
TEST(ZDRRendererElementProgramHashCode, LivesOnceWhileThreadsMakeAndDropIt)
{
    std::atomic<const HashCode*> held[2] = {};
    std::atomic<bool> isOver = false;
    auto work = [&](int own) {
        Element element;
        modify(element.material, "a = 1.;", kZDRShaderModifierSurface);
        while (!isOver) {
            auto code = element.hashCode();
            held[own] = code.get();
            // The pointer is compared and never followed. If it isn't null, the other thread still
            // held its code at the moment of this read, and our own is alive too, so two different
            // addresses mean two codes at once.
            const HashCode* other = held[1 - own];
            if (other && other != code.get())
                ADD_FAILURE() << "two at once";
            // Has to happen before the code goes out of scope at the end of the round; otherwise
            // the other thread could compare with an object that is gone.
            held[own] = nullptr;
        }
    };
    std::thread first(work, 0), second(work, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    isOver = true;
    first.join();
    second.join();
}
