// From a material to its program: what an element asks for in a frame after the lights have
// changed, what it asks for in every frame, and what the first element of a make pays.

#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRGLSL.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUberShader.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"

#include <benchmark/benchmark.h>
#include <epoxy/gl.h>

namespace {

// 100,000 nodes, a hundred in a row with one of 1,000 materials that differ in their colours.
struct Elements {
    // With hasModifiers, one array with a single surface modifier is set on all the materials, so
    // makeHashCodes can time the same elements with and without modifiers.
    explicit Elements(bool hasModifiers = false)
    {
        auto modifier =
            ZDRShaderModifierCreate("_surface.diffuse.rgb *= 0.5;"_hb, kZDRShaderModifierSurface);
        auto modifiers = HBArrayCreate({modifier.get()});
        for (int i = 0; i < 1000; i++) {
            auto material = ZDRMaterialCreate();
            // Red goes from 0.1 for the first material to 0.5995 for the last in steps of 0.0005,
            // so no two have the same diffuse colour.
            ZDRColor4 color{0.1f + float(i) / 2000, 0.5f, 0.5f, 1};
            ZDREffectCommonProfileSetColor(
                ZDRMaterialGetCommonProfile(material), kZDREffectPropertyDiffuse, &color);
            if (hasModifiers)
                ZDREntitySetShaderModifiers(material, modifiers);
            materials.push_back(material);
        }
        for (int i = 0; i < 100'000; i++)
            nodes.push_back(ZDRNodeCreate());
        // The list holds one light of each of these three types and is the same for every hash
        // code that is made.
        for (ZDRLightType type : {kZDRLightTypeDirectional, kZDRLightTypeOmni, kZDRLightTypeSpot}) {
            auto light = ZDRLightCreate();
            ZDRLightSetType(light, type);
            auto node = ZDRNodeCreate();
            ZDRNodeSetLight(node, light);
            lights->append(node);
        }
    }

    // Node i takes material i / 100: nodes 0 to 99 get the first, node 99,999 gets number 999. The
    // two counts in the constructor belong together, since more nodes without more materials would
    // read past the end.
    template <class Function> void forEach(Function&& function) const
    {
        for (size_t i = 0; i < nodes.size(); i++)
            function(nodes[i].get(), materials[i / 100].get());
    }

    // The node may be null, as it is where a benchmark needs one code for a material and no
    // particular element. The caller gets a counted reference and decides how long the code lives.
    HBRef<ZDRRendererElementProgramHashCode> hashCode(ZDRNode* node, ZDRMaterial* material) const
    {
        return ZDRRendererElementProgramHashCodeCreate(
            node, nullptr, nullptr, lights, true, material);
    }

    std::vector<HBRef<ZDRMaterial>> materials;
    std::vector<HBRef<ZDRNode>> nodes;
    // Made by the member initializer, so it exists when the constructor's body appends the light
    // nodes.
    HBRef<HBMutableArray> lights = HBMutableArrayCreate();
};

} // namespace

static void makeHashCodes(benchmark::State& state)
{
    Elements elements(state.range(0));
    // Lives until the function returns, while each code made in the loop is let go at the end of
    // its own statement. There is thus at least one code alive between any two elements.
    auto kept = elements.hashCode(nullptr, elements.materials[0]);
    for (auto _ : state) {
        elements.forEach([&](ZDRNode* node, ZDRMaterial* material) {
            benchmark::DoNotOptimize(elements.hashCode(node, material));
        });
    }
}
BENCHMARK(makeHashCodes)->ArgName("modifiers")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

static void readPropertyCodes(benchmark::State& state)
{
    Elements elements;
    for (auto _ : state) {
        elements.forEach([&](ZDRNode*, ZDRMaterial* material) {
            auto profile = ZDRMaterialGetCommonProfile(material);
            // Each element asks for the codes of all the hashed properties, although a hundred
            // neighbours share one profile, so a pass makes 100,000 times kZDRHashedPropertyCount
            // calls.
            for (int32_t property = 0; property < kZDRHashedPropertyCount; property++) {
                benchmark::DoNotOptimize(
                    ZDREffectCommonProfileGetEffectPropertyHashCode(profile, property));
            }
        });
    }
}
BENCHMARK(readPropertyCodes)->Unit(benchmark::kMillisecond);

static void findPrograms(benchmark::State& state)
{
    Elements elements;
    auto tree = ZDRCommonProfileProgramTreeCreate(kZDRProfileCore);
    // One code serves for all the lookups, so only the profile changes from one material to the
    // next. Tree and code are made before the loop and outlive it, which leaves the making of hash
    // codes to makeHashCodes.
    auto hashCode = elements.hashCode(nullptr, elements.materials[0]);
    for (auto _ : state) {
        elements.forEach([&](ZDRNode*, ZDRMaterial* material) {
            benchmark::DoNotOptimize(ZDRCommonProfileProgramTreeGetProgramWithHashCode(
                tree, hashCode, ZDRMaterialGetCommonProfile(material)));
        });
    }
}
BENCHMARK(findPrograms)->Unit(benchmark::kMillisecond);

// The measure for findPrograms: what an element would pay if its program were found by the address
// of its profile alone, with one lock and one table lookup.
static void findAddresses(benchmark::State& state)
{
    Elements elements;
    HBMutex mutex("benchmark");
    HBTable<const void*, const void*> table;
    // The keys and values are bare addresses that own nothing; `elements` keeps the materials
    // alive for as long as the table is used.
    for (auto& material : elements.materials)
        table.set(ZDRMaterialGetCommonProfile(material), material);
    for (auto _ : state) {
        elements.forEach([&](ZDRNode*, ZDRMaterial* material) {
            // Taken anew for each element, so a pass counts 100,000 lockings. The mutex is local
            // and the benchmark runs on one thread, so it never has to wait.
            std::lock_guard guard(mutex);
            benchmark::DoNotOptimize(table.get(ZDRMaterialGetCommonProfile(material)));
        });
    }
}
BENCHMARK(findAddresses)->Unit(benchmark::kMillisecond);

// The plainest material, and one with everything.
static HBRef<ZDRRendererElementProgramHashCode> hashCodeOfMake(
    const Elements& elements, bool isRich)
{
    // This changes the first material itself, although `elements` is const, because the vector
    // holds references. Each caller therefore builds its own Elements and asks for one make only.
    ZDRMaterial* material = elements.materials[0];
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    ZDREffectCommonProfileSetLightingModel(
        profile, isRich ? kZDRLightingModelBlinn : kZDRLightingModelConstant);
    // isRich stands in the loop's condition, so the plain material skips the loop and gets no
    // textures. The rich one gets a texture of its own and half intensity in every slot.
    for (int32_t i = 0; isRich && i < kZDREffectSlotCount; i++) {
        ZDREffectCommonProfileSetTexture(profile, i, ZDRTextureCreate().get());
        ZDREffectCommonProfileSetIntensity(profile, i, 0.5f);
    }
    // Comes last, so that the code is made from the material with its lighting model and textures
    // already set.
    return elements.hashCode(nullptr, material);
}

static void generateProgram(benchmark::State& state)
{
    Elements elements;
    // The hash code is made once before the loop, so only the making of the program from it is
    // timed. No GL context is created here; compileProgram measures the work that needs one.
    auto hashCode = hashCodeOfMake(elements, state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(ZDRUberShaderCreateProgram(kZDRProfileCore, hashCode));
}
BENCHMARK(generateProgram)->ArgName("rich")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

static void compileProgram(benchmark::State& state)
{
    // Mesa would otherwise keep compiled shaders on disk and hand them back from the second round
    // on. The variable has to be set before the context is created, and the last argument replaces
    // a value that is already there.
    setenv("MESA_SHADER_CACHE_DISABLE", "true", true);
    auto glContext = HGLContextCreate(HGLPixelFormatChoose(kHGLProfile3_2Core, 24, 8, 0).get());
    // Stays in scope to the end of the function, because glDeleteProgram in the loop is a bare GL
    // call and needs a current context.
    HGLContextLock lock(glContext);
    auto context = ZDRRendererContextCreateWithGLContext(glContext);
    Elements elements;
    // The program with its shader texts is made before the loop, so compiling is timed without the
    // generating that generateProgram measures.
    auto program =
        ZDRUberShaderCreateProgram(kZDRProfileCore, hashCodeOfMake(elements, state.range(0)).get());
    auto text = [&](ZDRFXShaderStage stage) {
        return ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(program, stage));
    };
    for (auto _ : state) {
        // Each program object is deleted in the round that made it, so that they don't pile up in
        // the driver. The time of the deletion is part of the result.
        glDeleteProgram(ZDRCreateProgramObject(
            context, text(kZDRFXShaderStageVertex), text(kZDRFXShaderStageFragment), false));
    }
}
BENCHMARK(compileProgram)->ArgName("rich")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

BENCHMARK_MAIN();
