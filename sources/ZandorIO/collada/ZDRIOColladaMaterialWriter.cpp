/*
 * Writes the image, material and effect libraries of a COLLADA document from a scene library. A
 * material becomes two entries: a material element that only points to an effect, and an effect
 * that holds the values; both build the effect's id from the material's id. EffectWriter handles
 * one material, writing the texture params first, then the shading that refers to them by sid,
 * then extras for what the format cannot hold. The addresses in context.sids run through all of
 * it: a value at its usual setting may be left out, but not if its address is there.
 */
#include "Host/Base/HBFormat.h"
#include "ZandorIO/collada/ZDRIOColladaExportContextInternal.h"
#include "ZandorIO/collada/ZDRIOColladaShininessInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Foundation/ZDRUtils.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

using ZDRIOCollada::Element;
using ZDRIOCollada::Extra;

// Images. Surroundings of six pictures have no place in a document.

static bool isPicture(const ZDRImage* image)
{
    // Null counts as no picture, so a slot's image can be passed unchecked. A cube map is treated
    // the same way throughout: it gets no library entry, param or texture, and its slot is written
    // as a colour.
    return image && image->type != kZDRImageTypeCube;
}

// Gives an empty string when no URL can be made from the path.
static std::string copyRelativeURL(const HBString* path)
{
    auto url = HBURLCreateWithFileSystemPath(path->text());
    return std::string(url ? url->text()->text() : "");
}

// As a URL, relative to the document where that can be.
static std::string copyReference(ZDRIOColladaExportContext& context, ZDRImage* image)
{
    // The image's own URL comes first, then the one it refers to; both may be null.
    HBRef<HBURL> url = ZDRImageGetURL(image) ? ZDRImageGetURL(image) : image->reference.get();
    HBRef<HBError> cause;
    // An image that has a URL is only exported when a delegate is there to ask. Without a URL the
    // export is tried in any case. If it gives no path, control falls through to the choices below
    // and cause is kept for the message.
    if (context.delegate || !url) {
        if (auto path = ZDRExportImageAndGetRelativePath(
                image, context.destinationURL, context.delegate, &cause))
            return copyRelativeURL(path);
    }
    if (url) {
        // Only file URLs can be made relative to the destination. Other URLs, and those whose
        // relative path comes out empty, are written in absolute form.
        auto path = url->isFileURL() ? ZDRCopyRelativePathBetweenURLs(context.destinationURL, url)
                                     : nullptr;
        return path && !path->isEmpty() ? copyRelativeURL(path)
                                        : std::string(url->copyAbsoluteURL()->text()->text());
    }
    // Without a URL, a path noted on the image has to do, the runtime path before the location.
    for (HBString* key : {kZDRImageRuntimePath, kZDRImageLocation}) {
        if (auto path = HBCast<HBString>(ZDRImageGetAttribute(image, key)))
            return copyRelativeURL(path);
    }
    // The cause can be null here, so the message gives a reason only where one is known. The
    // placeholder returned below keeps init_from from being empty.
    std::string reason = cause ? HBFormat(": %@", HBErrorCopyLocalizedDescription(cause)) : "";
    context.ZDRIOError("failed to generate a path for an image" + reason);
    return "./no-path-found";
}

// Where tools have noted that the picture is.
static void writeLocation(ZDRIOColladaExportContext& context, ZDRImage* image)
{
    // A runtime path alone does not open the extra; it is only written beside a location or a
    // relative path.
    auto find = [&](HBString* key) { return HBCast<HBString>(ZDRImageGetAttribute(image, key)); };
    if (!find(kZDRImageLocation) && !find(kZDRImageRelativePath))
        return;
    Extra extra(context.text);
    for (HBString* key : {kZDRImageLocation, kZDRImageRelativePath, kZDRImageRuntimePath}) {
        if (auto path = find(key)) {
            Element element(context.text, std::string(key->text()).c_str());
            context.text.write(path->text());
        }
    }
}

void ZDRIOCollada::writeImages(ZDRIOColladaExportContext& context)
{
    auto images =
        ZDRLibraryCopyEntriesWithKind(context.library, HBClassGetTypeID(kZDRImageContextClass));
    // Gathered before anything is written, so that a library with nothing but cube maps leaves no
    // empty library_images.
    std::vector<ZDRImage*> pictures;
    for (ZDRImage* image : HBEach<ZDRImage>(images)) {
        if (isPicture(image))
            pictures.push_back(image);
    }
    if (pictures.empty())
        return;
    Element library(context.text, "library_images");
    for (ZDRImage* image : pictures) {
        Element element(context.text, "image");
        context.writeEntryIDAndNameAttributes(image);
        {
            // The inner scope closes init_from before the location follows, which makes the two
            // siblings within the image.
            Element reference(context.text, "init_from");
            context.text.write(copyReference(context, image));
        }
        writeLocation(context, image);
    }
}

// Materials

void ZDRIOCollada::writeMaterials(ZDRIOColladaExportContext& context)
{
    writeLibrary<ZDRMaterial>(context, "library_materials", [&](ZDRMaterial* material) {
        Element element(context.text, "material");
        context.writeEntryIDAndNameAttributes(material);
        // Must stay the same as the id given in EffectWriter::write, prefix included. A material
        // with the id "m1" points to "effect_m1".
        context.writeNodeAttribute(
            "instance_effect", "effect_" + context.copyIDForEntity(material));
    });
}

// Effects

static bool isLit(const ZDREffectCommonProfile* profile)
{
    // Constant and None are the unlit models. Their ambient and diffuse slots go to the
    // technique's extra instead of the shading element, and their index of refraction is not
    // written.
    return profile->lightingModel != kZDRLightingModelConstant
        && profile->lightingModel != kZDRLightingModelNone;
}

static bool hasHighlights(const ZDREffectCommonProfile* profile)
{
    return isLit(profile) && profile->lightingModel != kZDRLightingModelLambert;
}

// Tells whether the value at an address in the profile reaches the document. It repeats the
// conditions of writeShading and writeEffectProperty, so a change there needs one here. A slot's
// colour is not written where a picture takes its place, nor is a specular colour without
// highlights.
bool ZDRIOCollada::isWritten(const ZDREffectCommonProfile* profile, const void* address)
{
    for (const ZDREffectSlot* slot : profile->slots) {
        if (slot && ZDRMemberHolds(slot->color, address))
            return !isPicture(slot->image)
                && (slot->property != kZDREffectPropertySpecular || hasHighlights(profile));
    }
    // An address that matches none of the cases counts as written. For a Lambert profile this
    // gives false for shininess, and true for both the index of refraction and the transparency.
    return address == &profile->shininess
        ? hasHighlights(profile)
        : address != &profile->indexOfRefraction || isLit(profile);
}

namespace {

// Serves a single material and is built as an aggregate from the context and that material. The
// profile must not be null, which writeEffects checks beforehand.
struct EffectWriter {
    ZDRIOColladaExportContext& context;
    ZDRMaterial* material;
    // Has to be declared after material, because members are initialised in the order of their
    // declaration.
    ZDREffectCommonProfile* profile = ZDRMaterialGetCommonProfile(material);
    // Sampler and image pairs that already have their params in this effect.
    HBTable<std::string> writtenParams{};

    // The property is used as an index without a check, so it must lie below kZDREffectSlotCount.
    // The result may be null.
    const ZDREffectSlot* slot(int32_t property) const { return profile->slots[property]; }
    bool hasPicture(int32_t property) const
    {
        return slot(property) && isPicture(slot(property)->image);
    }
    // Has more to say than that colour.
    bool says(int32_t property, const ZDRColor4& usual) const;

    std::string copyIDForSampleAndImage(const ZDREffectSlot* slot) const;
    void writeEffectParam(int32_t property);
    void writeTexture(const ZDREffectSlot* slot, int32_t property);
    void writeEffectProperty(int32_t property, const char* name, bool writesOpaque = false);
    void writeFloat(const char* name, const float& value, double shown);
    void writeShading();
    void writeTechniqueExtra();
    void writeSwitch(const char* name, int value, const void* address);
    void writeEffectExtra();
    void write();
};

} // namespace

// The ids and the sampler params both go through here, so a slot without a sampler of its own gets
// the default one in both.
static ZDRTextureSampler* samplerOf(const ZDREffectSlot* slot)
{
    return slot->textureSampler ? slot->textureSampler.get() : ZDRTextureSamplerGetDefault();
}

// A missing slot says nothing. A colour equal to the usual one still counts when its address is in
// context.sids, since its sid needs an element to sit on.
bool EffectWriter::says(int32_t property, const ZDRColor4& usual) const
{
    const ZDREffectSlot* given = slot(property);
    return given
        && (hasPicture(property) || given->color != usual
            || context.sids.contains(static_cast<const void*>(&given->color)));
}

// Joins both ids, so slots with the same picture and sampler share one param, while the same
// picture under another sampler gets its own. writeTexture refers to the param by this same text.
std::string EffectWriter::copyIDForSampleAndImage(const ZDREffectSlot* slot) const
{
    return context.copyID(samplerOf(slot)) + "_" + context.copyID(slot->image);
}

// Writes two params for a picture: a surface that names the image, and a sampler that names the
// surface by its sid.
void EffectWriter::writeEffectParam(int32_t property)
{
    if (!hasPicture(property))
        return;
    // The image type indexes these tables, which have no entry for cube maps. The hasPicture check
    // above must therefore come first.
    static constexpr const char* kSurfaces[] = {"1D", "2D", "3D"};
    static constexpr const char* kSamplers[] = {"sampler1D", "sampler2D", "sampler3D"};
    static constexpr const char* kWraps[] = {"CLAMP", "WRAP", "BORDER", "MIRROR"};
    static constexpr const char* kFilters[] = {"NONE", "NEAREST", "LINEAR", "LINEAR"};
    const ZDRImage* image = slot(property)->image;
    std::string identifier = copyIDForSampleAndImage(slot(property));
    // Another slot may have written this pair already, and a second param would repeat its sid.
    if (writtenParams.contains(identifier))
        return;
    writtenParams.set(identifier);
    auto& text = context.text;
    auto write = [&](const char* name, std::string_view content) {
        Element element(text, name);
        text.write(content);
    };
    {
        Element param(text, "newparam");
        text.attribute("sid", identifier + "_surface");
        Element surface(text, "surface");
        text.attribute("type", kSurfaces[image->type]);
        write("init_from", context.copyID(slot(property)->image));
    }
    const ZDRTextureSampler* sampler = samplerOf(slot(property));
    // Modes count from 1: 1 gives CLAMP, 2 WRAP, 3 BORDER and 4 MIRROR. The mask keeps other
    // numbers within the table, so 0 ends up at index 3 and 5 at index 0.
    auto wrap = [](int32_t mode) { return kWraps[(uint32_t(mode) - 1) & 3]; };
    Element param(text, "newparam");
    text.attribute("sid", identifier);
    Element element(text, kSamplers[image->type]);
    write("source", identifier + "_surface");
    write("wrap_s", wrap(sampler->wrapS));
    if (image->type != kZDRImageType1D)
        write("wrap_t", wrap(sampler->wrapT));
    if (image->type == kZDRImageType3D)
        write("wrap_p", wrap(sampler->wrapP));
    // Filters count from 0, without the shift used for wrapping. Both 2 and 3 are written as
    // LINEAR.
    write("minfilter", kFilters[sampler->minFilter & 3]);
    write("magfilter", kFilters[sampler->magFilter & 3]);
    write("mipfilter", kFilters[sampler->mipFilter & 3]);
}

void EffectWriter::writeTexture(const ZDREffectSlot* slot, int32_t property)
{
    Element texture(context.text, "texture");
    context.text.attribute("texture", copyIDForSampleAndImage(slot));
    // The channel is named after the property, as CHANNEL2 for property 2, so slots that share a
    // sampler can still use different texture coordinates.
    context.text.attribute("texcoord", HBFormat("CHANNEL%d", property));
    ZDRTransforms* transform = slot->imageTransform;
    // An identity matrix or an intensity of 1 needs no extra, unless context.sids holds its
    // address.
    bool isMoved = transform
        && (!ZDRTransformsIsIdentity(transform) || context.sids.contains(&transform->matrix));
    bool isWeaker = slot->intensity != 1 || context.sids.contains(&slot->intensity);
    if (!isMoved && !isWeaker)
        return;
    Extra extra(context.text);
    if (isMoved) {
        Element element(context.text, "transform");
        context.writeSIDAttribute(&transform->matrix);
        context.writeMatrix(ZDRTransformsGetMatrix(transform));
    }
    if (isWeaker)
        context.writeValue("intensity", slot->intensity);
}

void EffectWriter::writeEffectProperty(int32_t property, const char* name, bool writesOpaque)
{
    static constexpr const char* kOpaque[] = {"A_ONE", "RGB_ZERO"};
    const ZDREffectSlot* given = slot(property);
    if (!given)
        return;
    Element element(context.text, name);
    if (writesOpaque)
        context.text.attribute("opaque", kOpaque[profile->transparencyMode != 0]);
    if (hasPicture(property))
        return writeTexture(given, property);
    // Colours have no place for their strength.
    ZDRColor4 shown = ZDREffectSlotGetColorWithIntensity(given);
    // The shown colour is a local copy with the intensity worked in, so the sid is looked up by
    // the address of the slot's own colour. A texture keeps its intensity apart, in its extra.
    Element color(context.text, "color");
    context.writeSIDAttribute(&given->color);
    for (float component : {shown.r, shown.g, shown.b, shown.a})
        context.text.number(component);
}

// The value comes by reference because its address is the key to its sid; a copy would have a
// different one. The number shown may differ from the stored one, as it can for shininess.
void EffectWriter::writeFloat(const char* name, const float& value, double shown)
{
    Element element(context.text, {name, "float"});
    context.writeSIDAttribute(&value);
    // An unchanged value goes out as a float. Widened to double, 0.1f would be
    // 0.10000000149011612.
    if (shown == double(value))
        context.text.number(value);
    else
        context.text.number(shown);
}

// The COLLADA schema fixes the order of these children, so the calls cannot be rearranged freely.
void EffectWriter::writeShading()
{
    // The lighting model is the index. The format has no element for None, so it is written as
    // constant and told apart by extendedLightingModel in writeEffectExtra.
    static constexpr const char* kModels[] = {"constant", "lambert", "phong", "blinn", "constant"};
    static constexpr ZDRColor4 kBlack{0, 0, 0, 1};
    ZDRLightingModel model = profile->lightingModel;
    Element shading(context.text, kModels[model]);
    if (says(kZDREffectPropertyEmission, kBlack))
        writeEffectProperty(kZDREffectPropertyEmission, "emission");
    if (isLit(profile)) {
        writeEffectProperty(kZDREffectPropertyAmbient, "ambient");
        writeEffectProperty(kZDREffectPropertyDiffuse, "diffuse");
    }
    if (hasHighlights(profile)) {
        writeEffectProperty(kZDREffectPropertySpecular, "specular");
        // The stored shininess is converted for the document, in a way that depends on whether the
        // model is Blinn. The sid still belongs to the stored value.
        writeFloat("shininess", profile->shininess,
            ZDRIOCollada::writtenShininess(profile->shininess, model == kZDRLightingModelBlinn));
    }
    writeEffectProperty(kZDREffectPropertyReflective, "reflective");
    writeEffectProperty(kZDREffectPropertyTransparent, "transparent", true);
    writeFloat("transparency", profile->transparency, profile->transparency);
    if (isLit(profile))
        writeFloat("index_of_refraction", profile->indexOfRefraction, profile->indexOfRefraction);
}

// What the format has no place for.
void EffectWriter::writeTechniqueExtra()
{
    static constexpr ZDRColor4 kWhite{1, 1, 1, 1};
    bool isConstant = !isLit(profile);
    bool multiplies = says(kZDREffectPropertyFilter, kWhite);
    // Only a picture counts here; a normal slot with a plain colour is left out.
    bool hasBumps = hasPicture(kZDREffectPropertyNormal);
    const float& fresnel = profile->fresnelExponent;
    // Avoids an empty extra. Once anything else opens it, the Fresnel exponent is written too,
    // even at 0.
    if (!isConstant && !multiplies && !hasBumps && fresnel == 0 && !context.sids.contains(&fresnel))
        return;
    Extra extra(context.text);
    if (isConstant) {
        writeEffectProperty(kZDREffectPropertyAmbient, "constant_ambient");
        writeEffectProperty(kZDREffectPropertyDiffuse, "constant_diffuse");
    }
    if (multiplies)
        writeEffectProperty(kZDREffectPropertyFilter, "multiply");
    if (hasBumps)
        writeEffectProperty(kZDREffectPropertyNormal, "bump");
    writeFloat("fresnelExponent", fresnel, fresnel);
}

void EffectWriter::writeSwitch(const char* name, int value, const void* address)
{
    Element element(context.text, name);
    context.writeSIDAttribute(address);
    context.text.number(value);
}

void EffectWriter::writeEffectExtra()
{
    Extra extra(context.text);
    if (profile->lightingModel == kZDRLightingModelNone) {
        Element element(context.text, "extendedLightingModel");
        context.text.write("None");
    }
    // Leaves out a switch at its usual value unless its address has a sid. The depth switches are
    // usually 1, so they appear only when turned off.
    auto writeUnless = [&](int usual, const char* name, int value, const void* address) {
        if (value != usual || context.sids.contains(address))
            writeSwitch(name, value, address);
    };
    writeUnless(0, "double_sided", material->doubleSided, &material->doubleSided);
    // Written in every case, so this extra is never empty and needs no check beforehand.
    writeSwitch("litPerPixel", profile->perPixelLit, &profile->perPixelLit);
    writeUnless(0, "invertCulling", material->cullMode, &material->cullMode);
    writeUnless(0, "ambient_diffuse_lock", profile->lockAmbientWithDiffuse,
        &profile->lockAmbientWithDiffuse);
    writeUnless(
        0, "avoidsOverLighting", ZDREffectCommonProfileGetAvoidsOverLighting(profile), nullptr);
    writeUnless(1, "writesToDepthBuffer", material->writesDepth, nullptr);
    writeUnless(1, "readsFromDepthBuffer", material->readsDepth, nullptr);
}

void EffectWriter::write()
{
    Element effect(context.text, "effect");
    context.text.attribute("id", "effect_" + context.copyIDForEntity(material));
    {
        Element element(context.text, "profile_COMMON");
        // The params come before the technique, as the schema asks and because its textures refer
        // to them.
        for (int32_t property = 0; property < kZDREffectSlotCount; property++)
            writeEffectParam(property);
        {
            Element technique(context.text, "technique");
            context.text.attribute("sid", "common");
            writeShading();
            writeTechniqueExtra();
        }
        if (material->doubleSided) { // other programs look for it here
            Extra extra(context.text);
            // No address is passed, since the switch in writeEffectExtra is the one that goes with
            // the sid.
            writeSwitch("double_sided", 1, nullptr);
        }
    }
    writeEffectExtra();
}

void ZDRIOCollada::writeEffects(ZDRIOColladaExportContext& context)
{
    writeLibrary<ZDRMaterial>(context, "library_effects", [&](ZDRMaterial* material) {
        // A material without a common profile gets no effect, as EffectWriter reads the profile
        // without checking it.
        if (ZDRMaterialGetCommonProfile(material))
            EffectWriter{context, material}.write();
    });
}
