/*
 * Fills a material's common profile from the common profile of a COLLADA effect, then hands the
 * same effect to the GLSL reader. ZDRIO_COLLADA_ReadEffect settles the name, readCommonProfile
 * gathers the elements into one EffectReader, and the reader's methods write straight into the
 * target. A slot is tried as a texture first, followed through parameter, sampler and surface to
 * an image, and as a color only when it names no texture. Order matters: the shading element is
 * read first, the technique's extras then adjust what it set, and the effect's extras come last
 * and can override both. Strict conformance leaves out those last two steps.
 */
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOUtils.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaGLSLProfileInternal.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRIOColladaShininessInternal.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfile.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"

#include <algorithm>
#include <cmath>

using ZDRIOCollada::copyText;
using ZDRIOCollada::findAtPath;
using ZDRIOCollada::findElementWithID;
using ZDRIOCollada::getAs;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getChildren;
using ZDRIOCollada::getNumbers;
using ZDRIOCollada::getText;

// An effect while its common profile is read.
struct EffectReader {
    // readCommonProfile fills the fields by position, so their order here must match its
    // initializer.
    domEffect* effect;
    domInstance_effect* instance; // may be null
    daeElement* profile;
    domProfile_COMMON::domTechnique* technique; // may be null
    ZDREffectCommonProfile* target;
    // Held by reference: the reader must not outlive the import that it was made for.
    ZDRIOColladaImport& import;

    daeElement* findParameter(std::string_view name) const;
    daeElement* findSurface(const std::string& name) const;
    std::vector<double> readNumbers(daeElement* slot, std::string_view name) const;

    ZDRImage* readSamplerImage(daeElement* sampler) const;
    void readTextureExtras(int32_t property, daeElement* texture) const;
    void setTexture(int32_t property, daeElement* texture) const;
    void setColor(int32_t property, const std::vector<double>& numbers) const;
    void readSlot(int32_t property, daeElement* slot) const;
    void readExtraSlot(int32_t property, const char* path) const;
    void readExtraTexture(int32_t property, const char* path) const;
    void readFloat(int32_t property, daeElement* element) const;
    void readShininess(daeElement* element, bool isBlinn) const;
    void readShading(daeElement* shading) const;
    void readTechniqueExtras() const;
};

// Parameters

// The material's own value, else that of the technique, of the profile or of the effect.
daeElement* EffectReader::findParameter(std::string_view name) const
{
    // Searched from the narrowest scope to the widest, and the first match wins: a setparam in the
    // instance hides a newparam of the same name in the profile. A setparam carries the name in
    // "ref", a newparam in "sid". The attribute names are views of literals, so passing data() on
    // as a C string is sound.
    const std::pair<daeElement*, std::string_view> places[] = {
        {instance, "ref"}, {technique, "sid"}, {profile, "sid"}, {effect, "sid"}};
    // The instance and the technique may be null here; the loop relies on getChildren giving
    // nothing for a null element.
    for (auto [place, attribute] : places) {
        std::string_view kind = place && place == instance ? "setparam" : "newparam";
        for (auto child : getChildren(place)) {
            if (kind == child->getElementName() && name == getAttribute(child, attribute.data()))
                return child;
        }
    }
    return nullptr;
}

// Numbers that stand in the slot under that name, or in a parameter that it names.
std::vector<double> EffectReader::readNumbers(daeElement* slot, std::string_view name) const
{
    // A direct child wins, even when a param stands beside it.
    if (auto element = getChild(slot, name))
        return getNumbers(element);
    auto reference = getChild(slot, "param");
    auto parameter = reference ? findParameter(getAttribute(reference, "ref")) : nullptr;
    // The prefix takes in float, float3 and float4 alike, so callers must check how many numbers
    // they got. An empty result means that neither a value nor a usable parameter was found.
    for (auto child : getChildren(parameter)) {
        if (std::string_view(child->getElementName()).starts_with("float"))
            return getNumbers(child);
    }
    return {};
}

// Textures

daeElement* EffectReader::findSurface(const std::string& name) const
{
    // Samplers usually name a parameter by its sid. Only when there is none is the name tried as a
    // path inside the profile.
    auto element = findParameter(name);
    if (!element)
        element = findAtPath(profile, name);
    if (!element)
        return nullptr;
    // A path can lead to the surface itself, while a parameter holds it as a child. Both forms end
    // in the same element.
    auto surface = std::string_view(element->getElementName()) == "surface"
        ? element
        : getChild(element, "surface");
    // Logged only when the name led to something that has no surface. A name that leads nowhere
    // returns null above without a message.
    if (!surface)
        ZDRIOLogErr("Expecting a surface");
    return surface;
}

// Follows the sampler's source to a surface, the surface to an image identifier, and that to the
// image element, which is then read. Each break in this chain gives null, and setTexture then
// leaves the property without image and sampler.
ZDRImage* EffectReader::readSamplerImage(daeElement* sampler) const
{
    auto surface = findSurface(getText(getChild(sampler, "source")));
    if (!surface)
        return nullptr;
    if (getAttribute(surface, "type") != "2D") {
        ZDRIOLogWarn("Unsupported domFx_surface_type_enum");
        return nullptr;
    }
    // The identifier stands either as text in init_from or in the "ref" of init_planar/all.
    // init_from is used when both are there.
    auto source = getChild(surface, "init_from"),
         whole = getChild(getChild(surface, "init_planar"), "all");
    if (!source && !whole) {
        ZDRIOLogWarn("Could not find the image information (empty fx_surface array), ignoring it");
        return nullptr;
    }
    std::string identifier = source ? getText(source) : getAttribute(whole, "ref");
    auto image = getAs<domImage>(findElementWithID(surface, identifier));
    if (!image) {
        ZDRIOLogWarn("Could not find the image information for the id %s, ignoring it", identifier);
        return nullptr;
    }
    auto result = ZDRIO_COLLADA_ReadImage(image, import);
    if (!result)
        ZDRIOLogWarn(
            "Could not interpret or find the image for the id %s, ignoring it", identifier);
    return result;
}

// How the picture lies on the surface, and how strong it is, in our own documents.
void EffectReader::readTextureExtras(int32_t property, daeElement* texture) const
{
    // Blocks of other technique profiles are passed over, since their intensity and transform need
    // not mean the same.
    for (auto technique : getChildren(getChild(texture, "extra"))) {
        if (getAttribute(technique, "profile") != "Vorlane")
            continue;
        if (std::string intensity = getText(getChild(technique, "intensity")); !intensity.empty())
            ZDREffectCommonProfileSetIntensity(target, property, float(HBParseDouble(intensity)));
        // All 16 numbers are needed; otherwise this block's transform is skipped, but an intensity
        // set just above stays.
        float numbers[16];
        if (!ZDRIOReadFloatVectorFromCString(
                getText(getChild(technique, "transform")), numbers, 16))
            continue;
        ZDRMatrix4x4 matrix;
        // The document lists the matrix row by row, and the target holds it column by column, so
        // this transposes. Number 3, the end of the first row, goes to m[12], and number 12, the
        // start of the last row, goes to m[3].
        for (int i = 0; i < 16; i++)
            matrix.m[i % 4 * 4 + i / 4] = double(numbers[i]);
        auto transforms = ZDRTransformsCreate();
        ZDRTransformsSetTransformMatrix(transforms, matrix);
        ZDREffectCommonProfileSetImageTransforms(target, property, transforms);
    }
}

// The name is that of a parameter with a sampler or, as some tools write it, of an image.
void EffectReader::setTexture(int32_t property, daeElement* texture) const
{
    std::string name = getAttribute(texture, "texture");
    // Done before the image is looked up, so intensity and transform are set even if no image is
    // found.
    readTextureExtras(property, texture);
    // Once the name leads to a sampler, that decides the matter: if its image can't be read, the
    // name isn't tried as an image identifier as well.
    if (auto sampler = getChild(findParameter(name), "sampler2D")) {
        if (auto image = readSamplerImage(sampler)) {
            ZDREffectCommonProfileSetImage(target, property, image);
            ZDREffectCommonProfileSetTextureSampler(
                target, property, ZDRIO_COLLADA_CreateTextureSampler(sampler).get());
        }
        return;
    }
    // An image named directly brings no sampler settings, so linear filtering and repeat wrapping
    // are given in all places.
    if (auto image = getAs<domImage>(findElementWithID(effect, name))) {
        ZDREffectCommonProfileSetImage(target, property, ZDRIO_COLLADA_ReadImage(image, import));
        ZDREffectCommonProfileSetTextureSampler(target, property,
            ZDRTextureSamplerCreateWithOptions(kZDRFilterModeLinear, kZDRFilterModeLinear,
                kZDRFilterModeLinear, kZDRWrapModeRepeat, kZDRWrapModeRepeat, kZDRWrapModeRepeat)
                .get());
    }
}

// Slots

void EffectReader::setColor(int32_t property, const std::vector<double>& numbers) const
{
    // Anything but three or four numbers, such as the empty result of readNumbers, leaves the
    // property as it was. Three numbers get an alpha of 1.
    if (numbers.size() != 3 && numbers.size() != 4)
        return;
    ZDRColor4 color{float(numbers[0]), float(numbers[1]), float(numbers[2]),
        numbers.size() == 4 ? float(numbers[3]) : 1};
    ZDREffectCommonProfileSetColor(target, property, &color);
}

// A texture element counts only if its "texture" attribute isn't empty; then the color is not
// looked at. An empty attribute falls through to the color.
void EffectReader::readSlot(int32_t property, daeElement* slot) const
{
    if (!slot)
        return;
    if (auto texture = getChild(slot, "texture"); !getAttribute(texture, "texture").empty())
        return setTexture(property, texture);
    // Other tools write reflective colours that they don't show.
    if (property != kZDREffectPropertyReflective
        || import.isOn(kZDRIOSceneSourceWasExportedByVorlane))
        setColor(property, readNumbers(slot, "color"));
}

// Like readSlot, but for a slot kept in the technique's extras, and with no param lookup for the
// color. The technique must not be null.
void EffectReader::readExtraSlot(int32_t property, const char* path) const
{
    auto slot = ZDRIO_COLLADA_ExtraElementAtPath(technique->getExtra_array(), path, "*");
    if (auto texture = getChild(slot, "texture"); !getAttribute(texture, "texture").empty())
        return setTexture(property, texture);
    std::string color = getText(getChild(slot, "color"));
    float numbers[4];
    // Four numbers are tried before three, so that a given alpha is kept. If neither count can be
    // read, the property stays unchanged.
    for (int64_t count : {4, 3}) {
        // The braces build a vector from a range: float pointers don't convert to double, so this
        // can't be taken as a list of two numbers.
        if (ZDRIOReadFloatVectorFromCString(color, numbers, count))
            return setColor(property, {numbers, numbers + count});
    }
}

// For an extra that is itself the texture element and not a slot around one. It has no color to
// fall back on.
void EffectReader::readExtraTexture(int32_t property, const char* path) const
{
    auto texture = ZDRIO_COLLADA_ExtraElementAtPath(technique->getExtra_array(), path, "*");
    if (!getAttribute(texture, "texture").empty())
        setTexture(property, texture);
}

void EffectReader::readFloat(int32_t property, daeElement* element) const
{
    // Only the first number counts. Without a number the property keeps what the profile already
    // had.
    auto numbers = readNumbers(element, "float");
    if (numbers.empty())
        return;
    auto value = float(numbers[0]);
    // Some sources write opacity the other way round, and the import context knows whether this is
    // one. Then 0.25 is stored as 0.75; reflectivity and index of refraction are never turned.
    if (property == kZDREffectPropertyTransparency
        && ZDRIOImportContextShouldInvertOpacity(import.context))
        value = 1 - value;
    ZDREffectCommonProfileSetFloatProperty(target, property, value);
}

// Other tools write 0 for no highlight at all.
void EffectReader::readShininess(daeElement* element, bool isBlinn) const
{
    auto numbers = readNumbers(element, "float");
    if (numbers.empty())
        return;
    // The scale of the number depends on the lighting model, so it is converted first and the test
    // for 0 applies to the converted value.
    auto shininess = float(ZDRIOCollada::readShininess(numbers[0], isBlinn));
    if (shininess > 0 || import.isOn(kZDRIOSceneSourceWasExportedByVorlane))
        ZDREffectCommonProfileSetFloatProperty(target, kZDREffectPropertyShininess, shininess);
}

void EffectReader::readShading(daeElement* shading) const
{
    // The position in this list is passed on as the lighting model, so the order must match the
    // kZDRLightingModel values.
    static constexpr std::string_view kModels[] = {"constant", "lambert", "phong", "blinn"};
    auto model = std::ranges::find(kModels, std::string_view(shading->getElementName())) - kModels;
    ZDREffectCommonProfileSetLightingModel(target, int32_t(model));
    // Relies on Phong and Blinn standing after constant and Lambert, which have no highlight.
    if (model >= kZDRLightingModelPhong)
        readShininess(getChild(shading, "shininess"), model == kZDRLightingModelBlinn);
    readFloat(kZDREffectPropertyReflectivity, getChild(shading, "reflectivity"));
    readFloat(kZDREffectPropertyTransparency, getChild(shading, "transparency"));
    readFloat(kZDREffectPropertyIndexOfRefraction, getChild(shading, "index_of_refraction"));

    static constexpr std::pair<int32_t, std::string_view> kSlots[] = {
        {kZDREffectPropertyAmbient, "ambient"}, {kZDREffectPropertyDiffuse, "diffuse"},
        {kZDREffectPropertyEmission, "emission"}, {kZDREffectPropertySpecular, "specular"},
        {kZDREffectPropertyReflective, "reflective"},
        {kZDREffectPropertyTransparent, "transparent"}};
    for (auto [property, name] : kSlots)
        readSlot(property, getChild(shading, name));
    // "RGB_ZERO" is the one value told apart. A missing attribute or another value gives AOne, and
    // without a transparent element the mode isn't touched.
    if (auto transparent = getChild(shading, "transparent"))
        ZDREffectCommonProfileSetTransparencyMode(target,
            getAttribute(transparent, "opaque") == "RGB_ZERO" ? kZDRTransparencyModeRGBZero
                                                              : kZDRTransparencyModeAOne);
    // The constant model has no ambient or diffuse slot of its own, so these come from extras.
    // They are read after the loop above and therefore have the last word.
    if (model == kZDRLightingModelConstant) {
        readExtraSlot(kZDREffectPropertyAmbient, "constant_ambient");
        readExtraSlot(kZDREffectPropertyDiffuse, "constant_diffuse");
    }
}

// Must run after readShading, because the specular level scales the color that was set there. The
// technique must not be null.
void EffectReader::readTechniqueExtras() const
{
    readExtraTexture(kZDREffectPropertyNormal, "bump.texture");
    readExtraSlot(kZDREffectPropertyFilter, "multiply");
    if (auto exponent = ZDRIO_COLLADA_CopyExtraContentCStringAtPath(
            technique->getExtra_array(), "fresnelExponent.float", "Vorlane"))
        ZDREffectCommonProfileSetFloatProperty(
            target, kZDREffectPropertyFresnelExponent, float(HBParseDouble(*exponent)));

    // The level is multiplied into the color: with a level of 0.5, a red of 0.8 becomes 0.4. Alpha
    // is kept. A level of 1 would change nothing, and without a specular color, for instance where
    // the slot holds a texture, there is nothing to scale.
    float level = ZDRIO_COLLADA_GetSpecularLevel(technique->getExtra_array());
    auto specular = ZDREffectCommonProfileGetColor(target, kZDREffectPropertySpecular);
    if (level != 1 && specular) {
        ZDRColor4 color{specular->r * level, specular->g * level, specular->b * level, specular->a};
        ZDREffectCommonProfileSetColor(target, kZDREffectPropertySpecular, &color);
    }
}

// What our own documents and some tools keep beside the effect.
static void readEffectExtras(const domExtra_Array& extras, bool isOurs, ZDRMaterial* material)
{
    auto profile = ZDRMaterialGetCommonProfile(material);
    // Each setting is applied only if its extra is there, so an absent one keeps what was read
    // earlier.
    auto read = [&](const char* name, const char* technique, auto use) {
        if (auto text = ZDRIO_COLLADA_CopyExtraContentStringAtPath(extras, name, technique))
            use(text.get());
    };
    auto readInteger = [&](const char* name, const char* technique, auto use) {
        read(name, technique, [&](HBString* text) { use(text->integerValue()); });
    };
    // This can only switch the lock on; a 0 doesn't undo it.
    readInteger("ambient_diffuse_lock", "*", [&](int64_t value) {
        if (value)
            ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(profile, true);
    });
    // A 0 is believed only in our own documents. From other tools it is ignored, and just a value
    // other than 0 has an effect.
    readInteger("litPerPixel", "*", [&](int64_t value) {
        if (value || isOurs)
            ZDREffectCommonProfileSetPerPixelLit(profile, value != 0);
    });
    // Replaces the lighting model that readShading took from the element's name.
    read("extendedLightingModel", "*", [&](HBString* text) {
        if (text->equals("None"))
            ZDREffectCommonProfileSetLightingModel(profile, kZDRLightingModelNone);
    });
    // Works both ways: a 0 here also takes back the flag that readCommonProfile set before.
    readInteger("double_sided", "*",
        [&](int64_t value) { ZDRMaterialSetDoubleSided(material, value != 0); });

    readInteger("invertCulling", "Vorlane", [&](int64_t value) {
        if (value)
            ZDRMaterialSetCullMode(material, kZDRCullModeFront);
    });
    readInteger("avoidsOverLighting", "Vorlane", [&](int64_t value) {
        if (value == 1)
            ZDREffectCommonProfileSetAvoidsOverLighting(profile, true);
    });
    readInteger("writesToDepthBuffer", "Vorlane",
        [&](int64_t value) { ZDRMaterialSetEnableWriteInDepthBuffer(material, value != 0); });
    readInteger("readsFromDepthBuffer", "Vorlane",
        [&](int64_t value) { ZDRMaterialSetEnableReadsFromDepthBuffer(material, value != 0); });
    // Comes after readTechniqueExtras, so a value beside the effect replaces the one in the
    // technique.
    read("fresnelExponent", "Vorlane", [&](HBString* text) {
        ZDREffectCommonProfileSetFloatProperty(
            profile, kZDREffectPropertyFresnelExponent, float(text->doubleValue()));
    });
}

static void readCommonProfile(domEffect* effect, domInstance_effect* instance,
    ZDRMaterial* material, ZDRIOColladaImport& import)
{
    auto element = ZDRIO_COLLADA_GetProfileFromEffect(effect, domProfile_COMMON::ID());
    if (!element)
        return;
    auto profile = static_cast<domProfile_COMMON*>(element);
    auto technique = profile->getTechnique().cast();
    // Double sidedness is no part of the standard profile, so strict conformance ignores the flag.
    // Otherwise one flag is enough, on the effect, the profile or the technique.
    bool isStrict = import.isOn(kZDRIOSceneSourceStrictConformance);
    ZDRMaterialSetDoubleSided(material,
        !isStrict
            && (ZDRIO_COLLADA_HasDoubleSidedFlag(effect->getExtra_array())
                || ZDRIO_COLLADA_HasDoubleSidedFlag(profile->getExtra_array())
                || (technique && ZDRIO_COLLADA_HasDoubleSidedFlag(technique->getExtra_array()))));
    // The double-sided setting above holds even without a technique. Everything below needs one,
    // as the reader's extras methods use it unchecked.
    if (!technique)
        return;
    EffectReader reader{
        effect, instance, profile, technique, ZDRMaterialGetCommonProfile(material), import};
    // A missing shading element is only logged. The extras below are still read and can fill some
    // properties on their own.
    if (auto shading = ZDRIO_COLLADA_GetUsedTechnique(effect))
        reader.readShading(shading);
    else
        ZDRIOLogErr("ZDRIO_COLLADA_ReadEffect error 4\n");
    if (!isStrict) {
        reader.readTechniqueExtras();
        readEffectExtras(
            effect->getExtra_array(), import.isOn(kZDRIOSceneSourceWasExportedByVorlane), material);
    }
}

void ZDRIO_COLLADA_ReadEffect(domEffect* effect, domInstance_effect* instance,
    ZDRMaterial* material, ZDRIOColladaImport& import)
{
    // A material that already has a name keeps it, and then the effect's identifier isn't read
    // either.
    if (!ZDRMaterialGetName(material)) {
        ZDRIO_COLLADA_ReadEntityID(effect, material);
        if (auto name = copyText(getAttribute(effect, "name")))
            ZDRMaterialSetName(material, name);
    }
    // Each profile is read on its own: an effect without a common profile still gets its GLSL
    // profile.
    readCommonProfile(effect, instance, material, import);
    ZDRIOCollada::readGLSLProfile(effect, instance, material, import);
}
