/*
 * Generates the GLSL program for one combination of material, lights, node and shader modifiers,
 * as described by a hash code. Maker first turns the hash code into defines and into pieces of
 * GLSL for lights, surface fields and texture coordinates. Then each stage copies the defines,
 * puts the pieces in place of markers in the uber text and preprocesses the result. The steps of
 * Maker::make build on each other, as later ones ask which defines earlier ones have added. The
 * defines of modifiers go in first and so win over whatever is merely added later.
 */
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUberShader.h"

#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Engine/FX/shaders/ZDRShaderTexts.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRCommonProfileProgramTree.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRUniformDeclarations.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRStringPreprocess.h"

#include <algorithm>

using HashCode = ZDRRendererElementProgramHashCode;

// The stages that compute a quantity, as values of its define.
static constexpr HBString* kVertexStage = "1"_hb; // only there
static constexpr HBString* kPixelStage = "2"_hb;  // there, and handed on
static constexpr HBString* kFlag = ""_hb;

// What the texts call a property.
struct PropertyNames {
    // The root of the names in the shader: diffuse gives the fields diffuse and diffuseTexcoord
    // and the uniform u_diffuseTextureMatrix.
    std::string_view word;
    HBString *use, *color, *intensity, *texcoord, *map, *cubemap;
};

// Indexed by effect property, so the rows have to stay in the order of that enumeration. A row
// left out would leave null names at the end.
static constexpr PropertyNames kProperties[kZDREffectSlotCount] = {
    {"emission", "USE_EMISSION"_hb, "USE_EMISSION_COLOR"_hb, "USE_EMISSION_INTENSITY"_hb,
        "USE_EMISSIONTEXCOORD"_hb, "USE_EMISSION_MAP"_hb, "USE_EMISSION_CUBEMAP"_hb},
    {"ambient", "USE_AMBIENT"_hb, "USE_AMBIENT_COLOR"_hb, "USE_AMBIENT_INTENSITY"_hb,
        "USE_AMBIENTTEXCOORD"_hb, "USE_AMBIENT_MAP"_hb, "USE_AMBIENT_CUBEMAP"_hb},
    {"diffuse", "USE_DIFFUSE"_hb, "USE_DIFFUSE_COLOR"_hb, "USE_DIFFUSE_INTENSITY"_hb,
        "USE_DIFFUSETEXCOORD"_hb, "USE_DIFFUSE_MAP"_hb, "USE_DIFFUSE_CUBEMAP"_hb},
    {"specular", "USE_SPECULAR"_hb, "USE_SPECULAR_COLOR"_hb, "USE_SPECULAR_INTENSITY"_hb,
        "USE_SPECULARTEXCOORD"_hb, "USE_SPECULAR_MAP"_hb, "USE_SPECULAR_CUBEMAP"_hb},
    {"reflective", "USE_REFLECTIVE"_hb, "USE_REFLECTIVE_COLOR"_hb, "USE_REFLECTIVE_INTENSITY"_hb,
        "USE_REFLECTIVETEXCOORD"_hb, "USE_REFLECTIVE_MAP"_hb, "USE_REFLECTIVE_CUBEMAP"_hb},
    {"transparent", "USE_TRANSPARENT"_hb, "USE_TRANSPARENT_COLOR"_hb,
        "USE_TRANSPARENT_INTENSITY"_hb, "USE_TRANSPARENTTEXCOORD"_hb, "USE_TRANSPARENT_MAP"_hb,
        "USE_TRANSPARENT_CUBEMAP"_hb},
    {"multiply", "USE_MULTIPLY"_hb, "USE_MULTIPLY_COLOR"_hb, "USE_MULTIPLY_INTENSITY"_hb,
        "USE_MULTIPLYTEXCOORD"_hb, "USE_MULTIPLY_MAP"_hb, "USE_MULTIPLY_CUBEMAP"_hb},
    {"normal", "USE_NORMAL"_hb, "USE_NORMAL_COLOR"_hb, "USE_NORMAL_INTENSITY"_hb,
        "USE_NORMALTEXCOORD"_hb, "USE_NORMAL_MAP"_hb, "USE_NORMAL_CUBEMAP"_hb},
};

namespace {

// The modifiers of one entry point. Further ones are ignored.
struct Modifiers {
    Modifiers(const HashCode* code, ZDRShaderModifierEntryPoint entryPoint, int64_t capacity)
    {
        // The result is capped at the capacity, so that end() stays inside the array even if the
        // hash code has more modifiers.
        count = std::min(capacity,
            ZDRRendererElementProgramHashCodeCopyShaderModifiersForEntryPoint(
                code, entryPoint, modifiers, capacity));
    }
    ZDRShaderModifier* const* begin() const { return modifiers; }
    ZDRShaderModifier* const* end() const { return modifiers + count; }

    // Tells whether one of them has the define, whatever its value. Maker asks this of single
    // entry points, since its own defines don't tell which modifier they came from.
    bool define(const HBString* name) const
    {
        return std::any_of(begin(), end(), [name](const ZDRShaderModifier* modifier) {
            return modifier->defines && modifier->defines->contains(name);
        });
    }

    static constexpr int64_t kMaximum = 32;
    ZDRShaderModifier* modifiers[kMaximum];
    int64_t count = 0;
};

// One stage on its way from the uber text to what GL compiles.
struct Stage {
    // The defines are copied because each stage adds its own. With a shared dictionary, the
    // varying that the vertex stage defines as out would stay out for the fragment stage, as add
    // doesn't overwrite.
    Stage(HBString* text, const HBDictionary* defines)
        : text(text ? text->text() : std::string_view())
        , defines(HBDictionaryCreateMutableCopy(defines))
    {
    }

    void add(HBString* define, HBString* value = kFlag) { defines->setIfAbsent(define, value); }
    // Kept by name, so a uniform that is asked for twice is written once.
    void declareUniform(HBString* name, HBString* type) { uniforms->set(name, type); }
    void declareUniforms(const HBDictionary* others)
    {
        if (others)
            uniforms->setAll(others);
    }
    void replace(std::string_view marker, std::string_view code);
    void splice(const Modifiers& modifiers, std::string_view marker);
    HBRef<HBString> finish(bool hasModifiers) const;

    std::string_view header; // not preprocessed here
    std::string declarations;
    std::string text;
    HBRef<HBMutableDictionary> defines;
    HBRef<HBMutableDictionary> uniforms = HBMutableDictionaryCreate(); // name to type
};

class Maker {
public:
    Maker(ZDRRendererContextProfile profile, const HashCode* code);
    // Call it once: the steps append to the strings of this object, so a second call would repeat
    // them.
    HBRef<ZDRFXGLSLProgram> make();

private:
    uint32_t property(int32_t index) const { return code->key.properties[index]; }
    bool isEnabled(int32_t index) const { return property(index) & kZDRHashedPropertyIsEnabled; }
    bool hasTexture(int32_t index) const { return property(index) & kZDRHashedPropertyHasTexture; }
    bool has(HBString* define) const { return defines->contains(define); }
    // Leaves a present value alone, which keeps a modifier's choice and doesn't lower a quantity
    // from the pixel to the vertex stage. Use set where the pixels need the quantity whatever was
    // there before.
    void add(HBString* define, HBString* value = kFlag) { defines->setIfAbsent(define, value); }
    void set(HBString* define, HBString* value) { defines->set(define, value); }

    void chooseDialect();
    void chooseTransparency();
    void addLights();
    void addLight(int32_t index);
    void addProperties();
    void addProperty(int32_t index, bool isWanted);
    void addTexcoord(std::string_view name, int32_t uvSet);
    void addUVSets();
    void chooseStages();
    HBRef<HBString> makeVertexText();
    HBRef<HBString> makeFragmentText();

    const ZDRRendererContextProfile profile;
    // Borrowed, and read until make has returned.
    const HashCode* const code;
    const Modifiers geometryModifiers, surfaceModifiers, fragmentModifiers, lightingModifiers;
    HBRef<HBMutableDictionary> defines = HBMutableDictionaryCreate();

    int32_t model;
    bool isLit, isLitPerPixel, hasHighlights;
    bool isRGBZero;
    bool diffuseHasAlpha;
    bool blendsInShader; // else the blend colour does it, and the shader writes opaque pixels

    std::string surface; // declaration of the struct
    // Ends up in one stage: with the vertices when lit per vertex, else with the pixels.
    std::string lightDeclarations, lightCode;
    std::string varyings, vertexTexcoords, fragmentTexcoords;
    std::string textureMatrices;
    int32_t texcoordCount = 0; // channels of the mesh
};

} // namespace

static std::string_view resource(HBString* name)
{
    const HBString* text = ZDRGetTextResourceWithName(name);
    return text ? text->text() : std::string_view();
}

static HBRef<HBString> preprocess(std::string_view text, const HBDictionary* defines)
{
    auto result = HBMutableStringCreate();
    ZDRStringPreprocess(result, HBStringCreate(text).get(), defines);
    return result;
}

// Stages

void Stage::replace(std::string_view marker, std::string_view code)
{
    // The search goes on behind the inserted code, so a marker inside that code is left alone and
    // can't cause an endless loop. Empty code just removes the marker.
    for (size_t at = text.find(marker); at != text.npos; at = text.find(marker, at + code.size()))
        text.replace(at, marker.size(), code);
}

// Each modifier has its own block, so that names of one don't disturb the next.
void Stage::splice(const Modifiers& modifiers, std::string_view marker)
{
    std::string body;
    for (const ZDRShaderModifier* modifier : modifiers) {
        if (modifier->declaration)
            declarations.append(modifier->declaration->text()).append("\n");
        if (modifier->code)
            body.append("{\n").append(modifier->code->text()).append("\n}\n");
        else
            ZDRLogErr("Invalid shader modifier : no code provided");
        if (modifier->defines)
            defines->setAll(modifier->defines);
        declareUniforms(modifier->standardUniforms);
    }
    // Also done without modifiers: the empty body then takes the marker out of the text.
    replace(marker, body);
}

HBRef<HBString> Stage::finish(bool hasModifiers) const
{
    // The header goes in as it is, since its #ifdef is for the GL compiler to decide. What follows
    // the uniforms passes through the preprocessor, which is where the defines take effect.
    std::string result(header);
    for (auto [name, type] : *uniforms) {
        result.append("uniform ").append(static_cast<HBString*>(type)->text()).append(" ");
        result.append(static_cast<HBString*>(name)->text()).append(";\n");
    }
    result.append(preprocess(declarations + text, defines)->text());
    return HBStringCreate(hasModifiers ? ZDRRemoveRepeatedUniforms(result) : result);
}

// The variant

Maker::Maker(ZDRRendererContextProfile profile, const HashCode* code)
    : profile(profile)
    , code(code)
    , geometryModifiers(code, kZDRShaderModifierGeometry, Modifiers::kMaximum)
    , surfaceModifiers(code, kZDRShaderModifierSurface, Modifiers::kMaximum)
    , fragmentModifiers(code, kZDRShaderModifierFragment, Modifiers::kMaximum)
    , lightingModifiers(code, kZDRShaderModifierLightingModel, 1)
{
    // This comes before the steps that add defines, so that add finds those of the modifiers
    // present and leaves them as they are.
    for (auto modifiers :
        {&geometryModifiers, &surfaceModifiers, &fragmentModifiers, &lightingModifiers}) {
        for (const ZDRShaderModifier* modifier : *modifiers) {
            if (modifier->defines)
                defines->setAll(modifier->defines);
        }
    }
    model = code->key.commonProfile & kZDRHashedProfileModel;
    // The constant model and none are unlit even when the lighting flag is set.
    isLit = code->key.flags & kZDRHashedLightingEnabled && model != kZDRLightingModelConstant
        && model != kZDRLightingModelNone;
    // The vertex stage knows neither the side that is seen, nor the face, nor the normal map, nor
    // what a property is there.
    isLitPerPixel = (code->key.commonProfile
                        & (kZDRHashedProfileIsLitPerPixel | kZDRHashedProfileIsDoubleSided))
        || code->key.node & kZDRHashedNodeLacksNormals || hasTexture(kZDREffectPropertyNormal)
        || std::any_of(
            std::begin(kProperties), std::end(kProperties), [this](const PropertyNames& names) {
                // USE_NORMAL doesn't count, because addLights provides the normal in whichever
                // stage does the lighting.
                return names.use != "USE_NORMAL"_hb && lightingModifiers.define(names.use);
            });
    bool modelHasHighlights = model == kZDRLightingModelPhong || model == kZDRLightingModelBlinn;
    // A modifier can bring highlights to a material that has none: Lambert with the specular
    // property enabled gets them only if a surface or lighting modifier defines USE_SPECULAR.
    // addLights, addProperties and chooseStages all go by this.
    hasHighlights = (isLit && modelHasHighlights && isEnabled(kZDREffectPropertySpecular))
        || surfaceModifiers.define("USE_SPECULAR"_hb)
        || lightingModifiers.define("USE_SPECULAR"_hb);
    chooseTransparency();
}

void Maker::chooseTransparency()
{
    isRGBZero = (code->key.commonProfile >> kZDRHashedProfileTransparencyModeShift
                    & kZDRHashedProfileTransparencyMode)
        == kZDRTransparencyModeRGBZero;
    uint32_t diffuse = property(kZDREffectPropertyDiffuse);
    // A texture decides by its own alpha bit. A plain colour counts as having alpha unless it is
    // marked opaque, and in RGB zero mode it doesn't count at all.
    diffuseHasAlpha = hasTexture(kZDREffectPropertyDiffuse)
        ? diffuse & kZDRHashedPropertyTextureHasAlpha
        : !isRGBZero && !(diffuse & kZDRHashedPropertyIsOpaque);
    bool isOpaque = code->key.flags & kZDRHashedIsOpaque;
    bool isConstant = code->key.flags & kZDRHashedHasConstantAlpha;
    // One of three reasons is enough. An opaque diffuse colour with constant alpha and no
    // transparent texture meets none of them, so fading is left to the blend colour. A diffuse
    // texture with alpha moves the blending into the shader.
    blendsInShader =
        (hasTexture(kZDREffectPropertyTransparent) && !isOpaque) || diffuseHasAlpha || !isConstant;
}

void Maker::chooseDialect()
{
    if (profile == kZDRProfileLegacy) {
        add("__VERSION__"_hb, "120"_hb);
        return;
    }
    // GLSL 1.50 has one overloaded texture function in place of one for each sampler type. Texts
    // and modifiers can keep the old names, since the preprocessor renames them.
    for (HBString* name : {"texture1D"_hb, "texture2D"_hb, "textureCube"_hb, "texture3D"_hb})
        add(name, "texture"_hb);
    add("__VERSION__"_hb, "150"_hb);
}

// Lights

static constexpr std::string_view kLightStructs[] = {
    {},
    "struct ZDRDirectionalLight {\n    vec4 color;\n    vec3 position;\n};\n",
    "struct ZDRPointLight {\n    vec4 color;\n    vec3 position;\n    float properties[6];\n};\n",
    "struct ZDRSpotLight {\n    vec4 color;\n    vec3 position;\n    vec3 direction;\n"
    "    float properties[6];\n};\n",
};
// Indexed by light type, like the structs above. The six properties there are split between
// distance and cone: appendLightValues reads 0 to 2 for the attenuation and 3 to 5 for spots.
static constexpr std::string_view kLightStructNames[] = {
    {}, "ZDRDirectionalLight", "ZDRPointLight", "ZDRSpotLight"};

void Maker::addLights()
{
    if (!isLit)
        return;
    for (const ZDRShaderModifier* modifier : lightingModifiers) {
        if (modifier->declaration)
            lightDeclarations.append(modifier->declaration->text()).append("\n");
    }
    lightDeclarations += resource("VORShaderLightDecl.glsl"_hb);
    bool isDeclared[4] = {};
    for (int32_t i = 0; i < code->key.lightsCount; i++) {
        int32_t type = code->key.lights[i] & kZDRHashedLightType;
        // The struct is written for the first light of its type only, as GLSL doesn't allow a
        // second definition.
        if (!std::exchange(isDeclared[type], true))
            lightDeclarations += kLightStructs[type];
        // An ambient light gets no code of its own. It only sets the define, which addProperties
        // later reads to decide on the ambient property.
        if (type == kZDRLightTypeAmbient)
            add("USE_AMBIENT_LIGHTING"_hb);
        else
            addLight(i);
    }
    add("USE_LIGHTING"_hb);
    if (code->key.commonProfile & kZDRHashedProfileAvoidsOverLighting)
        add("AVOID_OVERLIGHTING"_hb);
    if (!isLitPerPixel) {
        // The light code runs in the vertex stage, so the normal needn't be handed on for it. add
        // keeps the pixel value if a modifier has asked for that.
        add("USE_NORMAL"_hb, kVertexStage);
        add("USE_PER_VERTEX_LIGHTING"_hb);
        return;
    }
    add("USE_PER_PIXEL_LIGHTING"_hb);
    set("USE_NORMAL"_hb, kPixelStage);
    // The direction to a point or spot light depends on the place of the pixel, and highlights
    // need the position too. Directional lights without highlights do without it.
    if (hasHighlights || isDeclared[kZDRLightTypeOmni] || isDeclared[kZDRLightTypeSpot])
        set("USE_POSITION"_hb, kPixelStage);
}

// Lines of code that name a light.
static void appendLines(
    std::string& code, std::string_view light, std::initializer_list<std::string_view> lines)
{
    // The light's name replaces the first @ of a line and no other. For u_light2,
    // "_light.intensity = @.color;" becomes "_light.intensity = u_light2.color;".
    for (std::string_view line : lines) {
        size_t at = line.find('@');
        code.append("    ").append(line.substr(0, at));
        if (at != line.npos)
            code.append(light).append(line.substr(at + 1));
        code.append("\n");
    }
}

static void appendLightValues(
    std::string& code, std::string_view light, int32_t type, bool attenuates, bool hasGobo)
{
    appendLines(code, light, {"VORShaderLight _light;", "_light.intensity = @.color;"});
    if (type == kZDRLightTypeDirectional) {
        // The position of a directional light serves as its direction, whatever the place of the
        // surface.
        appendLines(code, light, {"_light.direction = @.position;"});
    } else if (attenuates) {
        // Attenuation needs the distance as well, so the length is worked out once and the
        // direction divided by it.
        appendLines(code, light,
            {"vec3 D = @.position - _surface.position;", "_light.dist = length(D);",
                "_light.direction = D / _light.dist;", "_light.att.x = @.properties[0];",
                "_light.att.y = @.properties[1];", "_light.att.z = @.properties[2];"});
    } else {
        appendLines(code, light, {"_light.direction = normalize(@.position - _surface.position);"});
    }
    if (type == kZDRLightTypeSpot) {
        appendLines(code, light,
            {"_light.dir = @.direction;", "_light.spot.x = @.properties[3];",
                "_light.spot.y = @.properties[4];", "_light.spot.z = @.properties[5];"});
    }
    if (hasGobo)
        appendLines(code, light, {"_light.goboMatrix = @GoboMatrix;"});
}

// Writes the uniforms of one light and a block of code that fills _light and then applies the
// attenuation and lighting texts to it. The block has braces of its own, so that _light can be
// declared anew for the next light.
void Maker::addLight(int32_t index)
{
    uint8_t bits = code->key.lights[index];
    int32_t type = bits & kZDRHashedLightType,
            attenuation = bits >> kZDRHashedLightAttenuationShift & kZDRHashedLightFalloff,
            spotAttenuation = bits >> kZDRHashedLightSpotShift & kZDRHashedLightFalloff;
    bool isSpot = type == kZDRLightTypeSpot;
    bool hasGobo = isSpot && bits & kZDRHashedLightHasGobo;
    // The number is the place in the hash code, with ambient lights counted: after an ambient
    // light at 0, a point light at 1 is u_light1.
    std::string name = "u_light" + std::to_string(index);

    lightDeclarations.append("uniform ").append(kLightStructNames[type]);
    lightDeclarations.append(" ").append(name).append(";\n");
    if (hasGobo) {
        lightDeclarations.append("uniform sampler2D ").append(name).append("Gobo;\n");
        lightDeclarations.append("uniform mat4 ").append(name).append("GoboMatrix;\n");
    }

    lightCode.append("  {\n");
    appendLightValues(lightCode, name, type, attenuation, hasGobo);

    static constexpr HBString* kModes[] = {nullptr, "1"_hb, "2"_hb, "3"_hb};
    // These defines differ from light to light, so the text is preprocessed here with a dictionary
    // of its own. Left to the stage, all lights would share one attenuation mode.
    auto local = HBMutableDictionaryCreate();
    local->set("USE_ATTENUATION"_hb, kModes[attenuation]);
    local->set("USE_SPOT_ATTENUATION"_hb, kModes[isSpot ? spotAttenuation : 0]);
    if (hasGobo) {
        local->set("USE_GOBO"_hb, "1"_hb);
        local->set("GOBO_SAMPLER"_hb, HBStringCreate(name + "Gobo").get());
    }
    std::string implementation;
    if (local->count())
        implementation += resource("VORShaderLightAttenuationImpl.glsl"_hb);
    // A lighting modifier takes the place of the built-in models. The attenuation text still goes
    // in front of its code.
    if (lightingModifiers.count) {
        if (const HBString* text = lightingModifiers.modifiers[0]->code)
            implementation.append(text->text()).append("\n");
    } else {
        if (hasHighlights)
            local->set("USE_SPECULAR"_hb, "1"_hb);
        // Whatever is neither Blinn nor Phong is lit as Lambert.
        local->set(model == kZDRLightingModelBlinn ? "USE_LM_BLINN"_hb
                : model == kZDRLightingModelPhong  ? "USE_LM_PHONG"_hb
                                                   : "USE_LM_LAMBERT"_hb,
            kFlag);
        implementation += resource("VORShaderLightLightingModelsImpl.glsl"_hb);
    }
    lightCode.append(preprocess(implementation, local)->text()).append("  }\n");
}

// Properties and texture coordinates

void Maker::addTexcoord(std::string_view name, int32_t uvSet)
{
    std::string field = std::string(name) + "Texcoord;\n";
    // The search includes the type in front, so a name that is merely the end of another one
    // doesn't match.
    if (surface.find("    vec2 " + field) != surface.npos)
        return; // a custom sampler that is called like a property
    surface.append("    vec2 ").append(field);
    fragmentTexcoords.append("    _surface.").append(name).append("Texcoord = ");
    // uvSet is a place in the hash code's UV sets, the same number that addUVSets puts in the name
    // of the varying.
    if (uvSet == kZDRHashedNoUVSet)
        fragmentTexcoords.append("vec2(0.0);\n");
    else
        fragmentTexcoords.append("v_texcoord").append(std::to_string(uvSet)).append(";\n");
}

// isWanted only limits what the property's own settings add. If a modifier has defined the use or
// the texture coordinate, the surface gets the field all the same, so that the modifier's code can
// refer to it.
void Maker::addProperty(int32_t index, bool isWanted)
{
    const PropertyNames& names = kProperties[index];
    uint32_t bits = property(index);
    if (isWanted && isEnabled(index)) {
        add(names.use);
        if (bits & kZDRHashedPropertyHasTexture) {
            uint32_t type =
                bits >> kZDRHashedPropertyTextureTypeShift & kZDRHashedPropertyTextureType;
            add(type == kZDRTextureTypeCube ? names.cubemap : names.map);
            add(names.texcoord);
            if (bits & kZDRHashedPropertyHasIntensity)
                add(names.intensity);
        } else {
            add(names.color);
        }
    }
    if (index != kZDREffectPropertyNormal && has(names.use))
        surface.append("    vec4 ").append(names.word).append(";\n");
    if (has(names.texcoord))
        addTexcoord(names.word, bits >> kZDRHashedPropertyUVSetShift & kZDRHashedPropertyUVSet);
}

void Maker::addProperties()
{
    bool locksAmbient = code->key.commonProfile & kZDRHashedProfileLocksAmbient;
    // The resource leaves the struct open. Properties and custom slots append their fields until
    // the closing brace is added at the end, so addTexcoord must not be called after that.
    surface = resource("VORShaderSurfaceDecl.glsl"_hb);
    addProperty(kZDREffectPropertyAmbient, has("USE_AMBIENT_LIGHTING"_hb) && !locksAmbient);
    addProperty(kZDREffectPropertyDiffuse, true);
    addProperty(kZDREffectPropertySpecular, hasHighlights);
    addProperty(kZDREffectPropertyEmission, true);
    addProperty(kZDREffectPropertyFilter, true);
    addProperty(kZDREffectPropertyNormal, hasTexture(kZDREffectPropertyNormal));
    addProperty(kZDREffectPropertyReflective, true);
    bool isOne = code->key.flags & kZDRHashedGlobalAlphaIsOne;
    addProperty(kZDREffectPropertyTransparent, blendsInShader && !(isRGBZero && isOne));
    for (int32_t i = 0; i < code->key.customSlotCount; i++)
        addTexcoord(code->customSlotNames[i]->text(), code->key.customSlotUVSets[i]);
    surface += "\n} _surface;\n";
}

void Maker::addUVSets()
{
    static constexpr HBString* kNeeds[] = {"NEED_IN_TEXCOORD0"_hb, "NEED_IN_TEXCOORD1"_hb,
        "NEED_IN_TEXCOORD2"_hb, "NEED_IN_TEXCOORD3"_hb, "NEED_IN_TEXCOORD4"_hb,
        "NEED_IN_TEXCOORD5"_hb, "NEED_IN_TEXCOORD6"_hb, "NEED_IN_TEXCOORD7"_hb};
    for (int32_t i = 0; i < code->key.uvSetsCount; i++) {
        auto [channel, owner] = code->key.uvSets[i];
        std::string varying = "v_texcoord" + std::to_string(i);
        std::string source = "_geometry.texcoords[" + std::to_string(channel) + "]";
        varyings.append("varying vec2 ").append(varying).append(";\n");
        vertexTexcoords.append("    ").append(varying).append(" = ");
        // A shared set is passed through and needs no matrix. One with an owner has its texture
        // matrix applied at the vertices: set 1 on channel 0, owned by diffuse, gives v_texcoord1
        // = (u_diffuseTextureMatrix * vec4(_geometry.texcoords[0], 0., 1.)).xy.
        if (owner == kZDRHashedUVSetIsShared) {
            vertexTexcoords.append(source).append(";\n");
        } else {
            std::string_view name = owner < kZDREffectSlotCount
                ? kProperties[owner].word
                : code->customSlotNames[owner - kZDREffectSlotCustom]->text();
            std::string matrix = "u_" + std::string(name) + "TextureMatrix";
            textureMatrices.append("uniform mat4 ").append(matrix).append(";\n");
            vertexTexcoords.append("(").append(matrix).append(" * vec4(").append(source);
            vertexTexcoords.append(", 0., 1.)).xy;\n");
        }
        add(kNeeds[channel]);
        // The highest channel plus one, not the number of channels in use: 0 and 3 give 4, so that
        // index 3 stays within the count.
        texcoordCount = std::max(texcoordCount, channel + 1);
    }
    if (!fragmentTexcoords.empty())
        add("USE_TEXCOORD"_hb);
}

// What the stages compute follows from what was added.
void Maker::chooseStages()
{
    if (hasHighlights) {
        for (HBString* quantity : {"USE_VIEW"_hb, "USE_SHININESS"_hb}) {
            if (isLitPerPixel)
                set(quantity, kPixelStage);
            else
                add(quantity, kVertexStage);
        }
    }
    if (isEnabled(kZDREffectPropertyIndexOfRefraction)
        && isEnabled(kZDREffectPropertyFresnelExponent) && isEnabled(kZDREffectPropertyReflective))
        add("USE_FRESNEL"_hb);
    bool isMirror = has("USE_REFLECTIVE_MAP"_hb) || has("USE_REFLECTIVE_CUBEMAP"_hb);
    if (isMirror || has("USE_FRESNEL"_hb)) {
        // Reflections and the Fresnel term need these at the pixels, so set raises a vertex-stage
        // value even when the lighting itself is done per vertex.
        for (HBString* quantity : {"USE_VIEW"_hb, "USE_NORMAL"_hb, "USE_POSITION"_hb})
            set(quantity, kPixelStage);
    }
    if (has("USE_NORMAL_MAP"_hb)) {
        for (HBString* quantity :
            {"USE_POSITION"_hb, "USE_NORMAL"_hb, "USE_TANGENT"_hb, "USE_BITANGENT"_hb})
            set(quantity, kPixelStage);
    }
    // Pixel values that the normal map has just set stay, as add doesn't touch them. A bitangent
    // that only a modifier asks for still gets its tangent and normal in the vertex stage.
    if (has("USE_BITANGENT"_hb)) {
        add("USE_TANGENT"_hb, kVertexStage);
        add("USE_NORMAL"_hb, kVertexStage);
    }
    // This has to follow the steps that may define USE_NORMAL, or a normal needed only for a
    // reflection would be missed. The pixels get the position, and makeFragmentText adds the
    // derivative macros.
    if (code->key.node & kZDRHashedNodeLacksNormals && has("USE_NORMAL"_hb)) {
        add("LACKS_NORMALS"_hb);
        if (code->key.node & kZDRHashedNodeLacksFaces)
            add("LACKS_FACES"_hb);
        for (HBString* quantity : {"USE_NORMAL"_hb, "USE_POSITION"_hb})
            set(quantity, kPixelStage);
    }
    if (code->key.node & kZDRHashedNodeHasColors)
        add("USE_VERTEX_COLOR"_hb);
}

HBRef<HBString> Maker::makeVertexText()
{
    HBString* text = ZDRFXGLSLProgramGetVertexShaderSourceWithName("UberShader"_hb);
    if (!text)
        ZDRLogErr("failed to load vertex uber shader.");
    Stage stage(text, defines);
    stage.declarations.append(resource("VORShaderGeometryDecl.glsl"_hb)).append(surface);
    stage.declarations.append(resource("VORShaderLightingContribution.glsl"_hb));

    bool isLitHere = has("USE_PER_VERTEX_LIGHTING"_hb);
    // A position or view vector needs the model-view transform by itself, so the projection is
    // kept apart. Otherwise one combined matrix is enough and the other two aren't declared.
    if (has("USE_POSITION"_hb) || has("USE_VIEW"_hb) || isLitHere) {
        stage.declareUniform("u_modelViewTransform"_hb, "mat4"_hb);
        stage.declareUniform("u_projectionTransform"_hb, "mat4"_hb);
        stage.add("SEPARATE_PROJECTION"_hb, "1"_hb);
    } else {
        stage.declareUniform("u_modelViewProjectionTransform"_hb, "mat4"_hb);
    }
    if (has("USE_NORMAL"_hb) || has("USE_TANGENT"_hb) || isLitHere)
        stage.declareUniform("u_normalTransform"_hb, "mat4"_hb);
    stage.declarations.append(textureMatrices).append(varyings);
    stage.replace("__DoTexcoord__", vertexTexcoords);
    stage.declarations.append("#define kVORTexcoordCount ");
    stage.declarations.append(std::to_string(texcoordCount)).append("\n");
    // The number of influences becomes the value of a define; with 0 neither of the two is added.
    if (int32_t influences = code->key.node & kZDRHashedNodeInfluences) {
        stage.add("USE_SKINNING"_hb);
        stage.add("MAX_BONE_INFLUENCES"_hb, HBStringCreate(std::to_string(influences)).get());
    }
    if (code->key.node & kZDRHashedNodeHasColors)
        stage.add("HAS_VERTEX_COLOR"_hb);
    if (code->key.node & kZDRHashedNodeHasZeroNormals)
        stage.add("HAS_ZERO_NORMALS"_hb);
    if (geometryModifiers.count)
        stage.add("USE_GEOMETRY_MODIFIER"_hb);
    stage.splice(geometryModifiers, "__DoGeometryModifier__");
    if (isLitHere) {
        stage.declarations.append(lightDeclarations);
        stage.replace("__DoLighting__", lightCode);
        // The code and declarations of the lighting modifier are already part of the light pieces,
        // so only its uniforms are left to declare.
        for (const ZDRShaderModifier* modifier : lightingModifiers)
            stage.declareUniforms(modifier->standardUniforms);
    }
    if (profile == kZDRProfileCore) {
        // varyings is written once with the old keyword. Each stage turns it into its own
        // direction, out here and in for the fragments.
        stage.add("attribute"_hb, "in"_hb);
        stage.add("varying"_hb, "out"_hb);
    }
    return stage.finish(ZDRRendererElementProgramHashCodeHasShaderModifiers(code));
}

// How a varying changes along the picture. By itself, the difference to the next pixel is wrong
// where that one lies beyond the horizon of the face; what is divided by w changes evenly. Embedded
// systems don't tell.
static constexpr std::string_view kDerivatives = R"(#ifdef GL_ES
#define _alongX(v) (0.0 * (v))
#define _alongY(v) (0.0 * (v))
#else
#define _alongX(v) ((dFdx((v) * gl_FragCoord.w) - (v) * dFdx(gl_FragCoord.w)) / gl_FragCoord.w)
#define _alongY(v) ((dFdy((v) * gl_FragCoord.w) - (v) * dFdy(gl_FragCoord.w)) / gl_FragCoord.w)
#endif
)";

HBRef<HBString> Maker::makeFragmentText()
{
    HBString* text = ZDRFXGLSLProgramGetFragmentShaderSourceWithName("UberShader"_hb);
    if (!text)
        ZDRLogErr("failed to load fragment uber shader.");
    Stage stage(text, defines);
    stage.declarations.append(surface);
    stage.declarations.append(resource("VORShaderLightingContribution.glsl"_hb));
    stage.declarations.append(resource("VORShaderOutputDecl.glsl"_hb));
    if (surfaceModifiers.count)
        stage.add("USE_SURFACE_MODIFIER"_hb);
    if (fragmentModifiers.count)
        stage.add("USE_FRAGMENT_MODIFIER"_hb);
    stage.splice(surfaceModifiers, "__DoSurfaceModifier__");
    stage.splice(fragmentModifiers, "__DoFragmentModifier__");

    if (code->key.commonProfile & kZDRHashedProfileLocksAmbient)
        stage.add("LOCK_AMBIENT_WITH_DIFFUSE"_hb);
    if (code->key.commonProfile & kZDRHashedProfileIsDoubleSided)
        stage.add("USE_DOUBLE_SIDED"_hb);
    if (isRGBZero)
        stage.add("USE_TRANSPARENCY_RGBZERO"_hb);
    if (blendsInShader && !(code->key.flags & kZDRHashedGlobalAlphaIsOne)) {
        // The opacity define comes only on top of this one: with a global alpha of one, RGB zero
        // mode gets neither.
        stage.add("USE_TRANSPARENCY"_hb);
        if (isRGBZero)
            stage.add("USE_NODE_OPACITY"_hb);
    }
    // Colours of vertices have an alpha, too; it counts when the result is blended by it.
    bool isTransparent = !(code->key.flags & kZDRHashedHasConstantAlpha);
    bool hasVertexAlpha = blendsInShader && code->key.node & kZDRHashedNodeHasColors;
    // Defined if the property says so, or if none of the three sources of alpha applies. An opaque
    // diffuse colour with constant alpha gets it, unless there are vertex colours and the shader
    // blends.
    if (property(kZDREffectPropertyDiffuse) & kZDRHashedPropertyIsPremultiplied
        || !(diffuseHasAlpha || isTransparent || hasVertexAlpha))
        stage.add("DIFFUSE_PREMULTIPLIED"_hb);

    stage.declarations.append(varyings);
    stage.replace("__DoTexcoord__", fragmentTexcoords);
    if (has("USE_PER_PIXEL_LIGHTING"_hb)) {
        stage.declarations.append(lightDeclarations);
        stage.replace("__DoLighting__", lightCode);
        for (const ZDRShaderModifier* modifier : lightingModifiers)
            stage.declareUniforms(modifier->standardUniforms);
    }
    // Code in the uber text or in a modifier can count on _alongX and _alongY in these two cases
    // only.
    if (has("LACKS_NORMALS"_hb) || has("USE_NORMAL_MAP"_hb))
        stage.header = kDerivatives;
    // What isn't seen hides nothing. The legacy profile has a test of its own.
    if (profile == kZDRProfileCore && !(code->key.flags & kZDRHashedIsOpaque))
        stage.add("DISCARDS_INVISIBLE"_hb);
    if (profile == kZDRProfileCore)
        stage.add("varying"_hb, "in"_hb);
    return stage.finish(ZDRRendererElementProgramHashCodeHasShaderModifiers(code));
}

HBRef<ZDRFXGLSLProgram> Maker::make()
{
    // The order matters: addProperties asks for the ambient define of addLights, addUVSets for the
    // coordinates that addProperties has collected, and chooseStages for the maps and quantities
    // found so far. The texts come last, since each stage copies the defines as they are then.
    chooseDialect();
    addLights();
    addProperties();
    addUVSets();
    chooseStages();
    auto vertexText = makeVertexText();
    auto program = ZDRFXGLSLProgramCreateWithSources(vertexText, makeFragmentText().get());
    ZDRFXProgramSetProfile(program, kZDRFXProgramProfileCommon);
    ZDRCommonProfileShaderAssignAttributesAndUniformsIndexes(program);
    for (auto modifiers : {&geometryModifiers, &surfaceModifiers, &fragmentModifiers}) {
        for (ZDRShaderModifier* modifier : *modifiers)
            ZDRShaderModifierAssignUniforms(modifier, program);
    }
    return program;
}

HBRef<ZDRFXGLSLProgram> ZDRUberShaderCreateProgram(
    ZDRRendererContextProfile profile, const ZDRRendererElementProgramHashCode* hashCode)
{
    return Maker(profile, hashCode).make();
}
