/*
 * Turns the parameters of a COLLADA effect into runtime values: numbers, images and samplers. The
 * name of an element decides its way, first through a table of number types, then as a sampler or
 * a surface. A sampler leads through its source to a surface, and the surface to one image or to a
 * cube, which is shared through the library of the import. A reference that leads nowhere is
 * reported, and leaves a gap in the result or gives null.
 */
#include "Host/Base/HBFormat.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/FX/ZDRFXSampler.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

#include <algorithm>
#include <cstdio>

using ZDRIOCollada::findAtPath;
using ZDRIOCollada::findElementWithID;
using ZDRIOCollada::getAs;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getChildren;
using ZDRIOCollada::getNumbers;
using ZDRIOCollada::getText;

// Texture samplers

// Of "NEAREST_MIPMAP_LINEAR" only the beginning counts.
static int32_t readFilter(daeElement* sampler, std::string_view name)
{
    // A missing element means linear, but a text that is neither LINEAR... nor NONE means nearest.
    // So LINEAR_MIPMAP_NEAREST gives linear and NEAREST_MIPMAP_LINEAR nearest.
    auto element = getChild(sampler, name);
    std::string filter = getText(element);
    return !element || filter.starts_with("LINEAR") ? kZDRFilterModeLinear
        : filter == "NONE"                          ? kZDRFilterModeNone
                                                    : kZDRFilterModeNearest;
}

// Texts are compared whole, and what isn't listed here, such as WRAP, repeats.
static int32_t readWrapMode(daeElement* sampler, std::string_view name)
{
    std::string mode = getText(getChild(sampler, name));
    return mode == "MIRROR" ? kZDRWrapModeMirror
        : mode == "BORDER"  ? kZDRWrapModeClampToBorder
        : mode == "CLAMP"   ? kZDRWrapModeClamp
                            : kZDRWrapModeRepeat;
}

HBRef<ZDRTextureSampler> ZDRIO_COLLADA_CreateTextureSampler(daeElement* sampler)
{
    if (!sampler)
        return nullptr;
    // A filter is needed to draw at all; no mipmaps are fine.
    auto filter = [&](std::string_view name) {
        int32_t mode = readFilter(sampler, name);
        return mode == kZDRFilterModeNone ? int32_t(kZDRFilterModeLinear) : mode;
    };
    bool isDepth = std::string_view(sampler->getElementName()) == "samplerDEPTH";
    // The mipmap filter doesn't go through the lambda, so NONE stays in force there. A depth
    // sampler gets linear whatever its own mipfilter says.
    return ZDRTextureSamplerCreateWithOptions(filter("minfilter"), filter("magfilter"),
        isDepth ? int32_t(kZDRFilterModeLinear) : readFilter(sampler, "mipfilter"),
        readWrapMode(sampler, "wrap_s"), readWrapMode(sampler, "wrap_t"),
        readWrapMode(sampler, "wrap_p"));
}

// GLSL surfaces

static ZDRImage* readCube(daeElement* cube, ZDRIOColladaImport& import)
{
    // The key belongs to the cube element, so surfaces that lead to the same cube share one image.
    // A bare pointer is returned: the entry in the library has to keep the image alive once the
    // local reference ends.
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(cube);
    HBRef<ZDRImage> image = HBCast<ZDRImage>(ZDRLibraryGetEntryWithUniqueID(import.library, key));
    if (!image) {
        image = ZDRImageCreate();
        image->type = kZDRImageTypeCube;
        ZDRLibraryAddEntryWithUniqueID(import.library, key, nullptr, image);
    }
    int number = 0;
    for (auto face : getChildren(cube)) {
        if (std::string_view(face->getElementName()) != "face")
            continue;
        // Counted before the lookup, so that a missing side doesn't shift the others: if the
        // second of six can't be found, subImage-1 and subImage-3 to subImage-6 are set.
        number++;
        if (auto side = getAs<domImage>(findElementWithID(cube, getAttribute(face, "ref")))) {
            ZDRImageSetAttribute(image, HBStringCreate("subImage-" + std::to_string(number)).get(),
                ZDRIO_COLLADA_ReadImage(side, import));
        } else {
            ZDRIOLogWarn("____ZDRIO_COLLADA_LoadImageSurface: can't find sub image\n");
        }
    }
    return image;
}

static ZDRImage* readSurface(daeElement* surface, ZDRIOColladaImport& import)
{
    // An init_from that can't be resolved is no end: after the warning, init_cube still gets its
    // turn. Without either the result is null.
    if (auto source = getChild(surface, "init_from")) {
        if (auto image = getAs<domImage>(findElementWithID(surface, getText(source))))
            return ZDRIO_COLLADA_ReadImage(image, import);
        ZDRIOLogWarn("____ZDRIO_COLLADA_LoadImageSurface: can't find image\n");
    }
    auto cube = getChild(surface, "init_cube");
    return cube ? readCube(cube, import) : nullptr;
}

// GLSL values

struct ParameterType {
    std::string_view name;
    ZDRBaseType type;
    // How many of the base type make up the value: float2 is two doubles, but float3 is a single
    // vector.
    int64_t count;
};
// Names have to match as a whole. A type that isn't listed, such as float3x3, ends as null in
// ZDRIO_COLLADA_CopyGLSLParameterValue.
static constexpr ParameterType kParameterTypes[] = {
    {"bool", kZDRBaseTypeBool, 1}, {"bool2", kZDRBaseTypeBool, 2}, {"bool3", kZDRBaseTypeBool, 3},
    {"bool4", kZDRBaseTypeBool, 4}, {"int", kZDRBaseTypeInt, 1}, {"int2", kZDRBaseTypeInt, 2},
    {"int3", kZDRBaseTypeInt, 3}, {"int4", kZDRBaseTypeInt, 4}, {"float", kZDRBaseTypeFloat, 1},
    {"float2", kZDRBaseTypeDouble, 2}, {"float3", kZDRBaseTypeVector3, 1},
    {"float4", kZDRBaseTypeVector4, 1},
    {"float4x4", kZDRBaseTypeMatrix4x4, 1}, // in the order written
};

template <class Number> static void store(const std::vector<double>& numbers, ZDRValue* value)
{
    auto places = static_cast<Number*>(ZDRValueGetBytes(value));
    // The room in the value limits the copy, not the text. An int3 of 12 bytes has 12 / 4 = 3
    // places: a fourth number is dropped, and with only two numbers the third place stays as it
    // was created.
    size_t count = size_t(ZDRValueGetLength(value)) / sizeof(Number);
    for (size_t i = 0; i < std::min(count, numbers.size()); i++)
        places[i] = Number(numbers[i]);
}

static HBRef<ZDRValue> copyNumbers(daeElement* element, const ParameterType& type)
{
    auto value = ZDRValueCreate(type.type, type.count);
    auto numbers = getNumbers(element);
    // The type given to store must be the one that the value holds, since it sets both the step
    // between places and their count.
    switch (type.type) {
    case kZDRBaseTypeBool:
        store<bool>(numbers, value);
        break;
    case kZDRBaseTypeInt:
        store<int32_t>(numbers, value);
        break;
    case kZDRBaseTypeFloat:
        store<float>(numbers, value);
        break;
    // Pairs, vectors and matrices come here; their places are doubles, though the document calls
    // them floats.
    default:
        store<double>(numbers, value);
    }
    return value;
}

static HBRef<ZDRFXSampler> copySampler(
    daeElement* element, daeElement* profile, ZDRIOColladaImport& import)
{
    auto target = findAtPath(profile, getText(getChild(element, "source")));
    if (!target) {
        std::puts("__ZDRIO_COLLADA_CopySampler: error");
        return nullptr;
    }
    // From here on a sampler is returned even when the surface or image is missing, so its filters
    // and wrap modes aren't lost.
    auto sampler = ZDRFXSamplerCreate();
    ZDRFXSamplerSetTextureSampler(sampler, ZDRIO_COLLADA_CreateTextureSampler(element).get());
    // The source names either a parameter that wraps the surface or the surface itself. The test
    // below covers both: a parameter without a surface, and a target of another kind.
    auto surface = std::string_view(target->getElementName()) == "newparam"
        ? getChild(target, "surface")
        : target;
    if (!surface || std::string_view(surface->getElementName()) != "surface") {
        std::puts("__ZDRIO_COLLADA_CopySampler: error");
        return sampler;
    }
    auto image = readSurface(surface, import);
    if (!image)
        std::puts("__ZDRIO_COLLADA_CopySampler failed to resolve image reference");
    ZDRFXSamplerSetImage(sampler, image);
    return sampler;
}

// Neither element may be null here: the name of the value is read at once, and sampler sources are
// looked up from the profile.
HBRef<HBObject> ZDRIO_COLLADA_CopyGLSLParameterValue(
    daeElement* value, daeElement* profile, ZDRIOColladaImport& import)
{
    std::string_view name = value->getElementName();
    for (const auto& type : kParameterTypes) {
        if (type.name == name)
            return copyNumbers(value, type);
    }
    // The beginning is enough, so sampler2D, samplerCUBE and samplerDEPTH all go the same way.
    if (name.starts_with("sampler"))
        return copySampler(value, profile, import);
    return name == "surface" ? HBRef<ZDRImage>(readSurface(value, import)) : nullptr;
}
