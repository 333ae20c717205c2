/*
 * Writes a loaded scene as lines of text and finds the first difference between two such lists.
 * describeScene starts with the up axis and the times and then goes down the nodes, whose
 * geometries, cameras, lights and morphs add their own lines. Values that may differ without a
 * visible change are left out or put in a fixed order on the way: identifiers, the order of
 * dictionary keys, the order of elements and the way corners share vertices. compareScenes then
 * needs no knowledge of scenes.
 */
#pragma once

#include "Host/Base/HBFormat.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDREffectCommonProfileBindInfo.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <set>

// What archives hold of a scene, line by line and without identifiers, so that two scenes can be
// compared.

using SceneLines = std::vector<std::string>;

// Rounds to five significant digits, so 0.1234567 becomes 0.12346, and writes anything nearer to
// zero than 1e-6 as 0. Small errors and a negative zero then don't count as differences.
inline std::string numberText(double number)
{
    char text[32];
    std::snprintf(text, sizeof text, "%.5g", std::abs(number) < 1e-6 ? 0 : number);
    return text;
}

// Goes down a property list and writes one line for each leaf, with the keys and array indexes
// that lead to it as its path. A key in leftOut is dropped at whatever depth it occurs, together
// with all below it.
inline void describeList(const HBObject* value, const std::set<std::string>& leftOut,
    const std::string& path, SceneLines& lines)
{
    double number;
    if (auto dictionary = HBCast<HBDictionary>(value)) {
        for (auto [key, entry] : *dictionary) {
            std::string name(HBCast<HBString>(key)->text());
            if (!leftOut.contains(name))
                describeList(entry, leftOut, path + "." + name, lines);
        }
    } else if (auto array = HBCast<HBArray>(value)) {
        for (int64_t i = 0; i < array->count(); i++)
            describeList(array->at(i), leftOut, path + "." + std::to_string(i), lines);
    } else if (auto data = HBCast<HBData>(value)) {
        std::string text;
        // Data is read as floats of four bytes. A rest of fewer than four is ignored: 10 bytes
        // give two numbers.
        for (int64_t i = 0; i + 4 <= data->length(); i += 4) {
            float component;
            std::memcpy(&component, data->bytes() + i, 4);
            text += numberText(double(component)) + " ";
        }
        lines.push_back(path + "=" + text);
    } else if (HBNumberGet(value, &number)) {
        lines.push_back(path + "=" + numberText(number));
    } else {
        lines.push_back(path + "=" + HBFormat("%@", value));
    }
}

// Sorts the lines of this one object, so that the order of keys in its dictionaries doesn't
// matter, and appends them. Lines that were there before keep their places.
inline void describeArchive(HBObject* object, const std::set<std::string>& leftOut,
    const std::string& path, SceneLines& lines)
{
    SceneLines own;
    auto list = ZDRCopyPropertyList(object, ZDRLibraryCreate().get(), nullptr, nullptr);
    describeList(list, leftOut, path, own);
    std::ranges::sort(own);
    lines.insert(lines.end(), own.begin(), own.end());
}

// Writes the values at each corner in place of the indexes, so two meshes that share their
// vertices differently but look the same give the same text. A geometry without a mesh gives just
// its name.
inline void describeGeometry(ZDRGeometry* geometry, const std::string& path, SceneLines& lines)
{
    lines.push_back(path + HBFormat(".name=%@", ZDRGeometryGetName(geometry)));
    ZDRMesh* mesh = ZDRGeometryGetMesh(geometry);
    SceneLines elements;
    for (int64_t i = 0; mesh && i < ZDRMeshGetElementsCount(mesh); i++) {
        auto element = ZDRMeshGetElementAtIndex(mesh, i);
        auto text = path + ".element=" + std::to_string(element->type)
            + (element->doubleSided ? " double-sided" : "");
        ZDRIndexReader indexes(element, INT32_MAX);
        for (int semantic = 0; semantic < kZDRMeshSemanticTexTangent; semantic++) {
            auto sources = ZDRMeshGetSourcesForSemantic(mesh, ZDRMeshSourceSemantic(semantic));
            for (ZDRMeshSource* source : HBEach<ZDRMeshSource>(sources)) {
                text += "\nsource " + std::to_string(semantic) + ":";
                ZDRVertexReader values(source);
                // The number of components to read and write for each corner, whatever the source
                // itself stores.
                int width = semantic == 3 ? 2 : semantic == 2 ? 4 : 3;
                for (int64_t k = 0; k < indexes.indexCount(); k++) {
                    double value[4];
                    values.read(indexes[k], value, width);
                    for (int c = 0; c < width; c++)
                        text += " " + numberText(value[c]);
                }
            }
        }
        // i has to stay the place of the element in its mesh here, since it also selects the
        // material. That is why the texts are sorted after the loop.
        ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(geometry, i);
        auto profile = material ? ZDRMaterialGetCommonProfile(material) : nullptr;
        SceneLines looks;
        if (profile) {
            looks.push_back(HBFormat(" %@ ", ZDRMaterialGetName(material)));
            bool isConstant = profile->lightingModel == 0 || profile->lightingModel == 4;
            // Where a model doesn't show a value, a document has no place for it.
            std::set<std::string> leftOut{"textureSampler", "reflectivity", "litPerPixel"};
            for (auto& slot : {"emission", "ambient", "diffuse", "specular", "reflective",
                     "transparent", "filter", "normal"}) {
                // Gives keys such as "diffuseImageID". Pictures and samplers are described below
                // by what they hold.
                for (auto& part : {"ImageID", "TextureSampler", "UVSet"})
                    leftOut.insert(slot + std::string(part));
            }
            // Indexed by slot->property, so the order has to be that of the property numbers.
            static constexpr const char* kColors[] = {"emissionColor", "ambientColor",
                "diffuseColor", "specularColor", "reflectiveColor", "transparentColor",
                "filterColor", "normalColor"};
            for (const ZDREffectSlot* slot : profile->slots) {
                // Behind a picture the plain colour isn't compared, and neither is that of the
                // normal slot.
                if (slot->image || slot->property == kZDREffectPropertyNormal)
                    leftOut.insert(kColors[slot->property]);
            }
            if (isConstant || profile->lightingModel == 1)
                leftOut.insert({"specularColor", "shininess"});
            if (isConstant)
                leftOut.insert("indexOfRefraction");
            describeArchive(profile, leftOut, "", looks);
            looks.push_back(profile->perPixelLit ? " per pixel" : " per vertex");
            looks.push_back(material->writesDepth ? "" : " writes no depth");
            looks.push_back(material->readsDepth ? "" : " reads no depth");
            // Bind infos may be fewer than elements and then repeat: with two of them, element 3
            // uses number 1.
            auto bindInfo = ZDRGeometryGetBindInfoAtIndex(
                geometry, i % ZDRGeometryGetMaterialsAndBindInfoCount(geometry));
            for (const ZDREffectSlot* slot : profile->slots) {
                if (!slot->image)
                    continue;
                // A slot without a sampler counts as one with the default sampler, so the two
                // forms compare as equal.
                auto sampler = slot->textureSampler ? slot->textureSampler.get()
                                                    : ZDRTextureSamplerGetDefault();
                auto size = ZDRImageGetSize(slot->image);
                looks.push_back(HBFormat(" picture %d: %d x %d, %d %d %d %d %d, set %d",
                    slot->property, size.x, size.y, sampler->wrapS, sampler->wrapT,
                    sampler->minFilter, sampler->magFilter, sampler->mipFilter,
                    ZDREffectCommonProfileBindInfoGetPropertyUVForCommonProfile(
                        bindInfo, slot->property, profile)));
            }
        }
        for (const auto& look : looks)
            text += "\n" + look;
        // Points are left out of the comparison.
        if (element->type != kZDRMeshElementPoints)
            elements.push_back(text);
    }
    // Each element is still one string with line breaks in it, so sorting moves its lines
    // together. They are split afterwards.
    std::ranges::sort(elements); // a document is read by kinds of elements
    for (const auto& element : elements) {
        for (std::string_view line : HBSplit(element, "\n"))
            lines.emplace_back(line);
    }
}

// Writes the node and then its children, whose paths add their place, as in "/0/2". Matrices are
// those of the world, so a difference in a parent shows up in the nodes below it too.
inline void describeNode(ZDRNode* node, const std::string& path, SceneLines& lines)
{
    std::string matrix;
    for (double number : ZDRNodeGetWorldMatrix(node).m)
        matrix += " " + numberText(number);
    lines.push_back(path + "=" + HBFormat("%@", ZDRNodeGetName(node)) + matrix);
    lines.push_back(path
        + HBFormat(".is=%d %d %s %d", ZDRNodeIsJoint(node), ZDRNodeIsHidden(node),
            numberText(double(ZDRNodeGetAlpha(node))), ZDRNodeGetRenderingPriority(node)));
    if (node->geometry)
        describeGeometry(node->geometry, path + ".geometry", lines);
    static const std::set<std::string> kIdentifiers{"id", "kIDKey"};
    if (ZDRCamera* camera = ZDRNodeGetCamera(node)) {
        std::set<std::string> leftOut = kIdentifiers;
        leftOut.insert("aspectRatio"); // for other programs
        // An orthographic camera has no use for angles, and a perspective one none for xMag.
        if (ZDRProjectionInfosGetOrtho(&camera->projectionInfos))
            leftOut.insert({"xfov", "yfov"});
        else
            leftOut.insert("xMag");
        describeArchive(camera, leftOut, path + ".camera", lines);
    }
    if (ZDRLight* light = ZDRNodeGetLight(node))
        describeArchive(light, kIdentifiers, path + ".light", lines);
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node)) {
        std::string weights = std::to_string(morpher->morph->calculationMode);
        // The weights are read from the morph, one for each target, after the calculation mode.
        for (int64_t i = 0; i < morpher->morph->targets->count(); i++)
            weights += " " + numberText(double(ZDRMorphGetWeightAtIndex(morpher->morph, i)));
        lines.push_back(path + ".morph=" + weights);
    }
    int index = 0;
    ZDRNodeApplyChildren(node,
        [&](ZDRNode* child) { describeNode(child, path + "/" + std::to_string(index++), lines); });
}

inline SceneLines describeScene(ZDRScene* scene)
{
    // Held until the whole tree has been read.
    ZDREntityLockScene lock(scene);
    ZDRVector3 up;
    ZDRSceneGetUpAxis(scene, &up);
    SceneLines lines{HBFormat("up %g %g %g, from %g to %g, %g a second", up.x, up.y, up.z,
        ZDRSceneGetStartTime(scene), ZDRSceneGetEndTime(scene), ZDRSceneGetFrameRate(scene))};
    describeNode(ZDRSceneGetRootNode(scene), "", lines);
    return lines;
}

// The first lines that differ.
inline std::string compareScenes(const SceneLines& expected, const SceneLines& found)
{
    // Runs to the end of the longer list and takes a missing line as an empty one, so surplus
    // lines at the end are found too.
    for (size_t i = 0; i < std::max(expected.size(), found.size()); i++) {
        std::string a = i < expected.size() ? expected[i] : "",
                    b = i < found.size() ? found[i] : "";
        if (a == b)
            continue;
        // Starts the excerpt up to 60 characters ahead of the difference, as lines can be very
        // long. If the lines differ at 100, both excerpts show 200 characters from 40 on. The
        // minimum keeps substr within the second line.
        size_t at = size_t(std::ranges::mismatch(a, b).in1 - a.begin());
        at = at > 60 ? at - 60 : 0;
        return "..." + a.substr(at, 200) + "\n..." + b.substr(std::min(at, b.size()), 200);
    }
    // Empty if no line differs, which a test can compare with "".
    return "";
}
