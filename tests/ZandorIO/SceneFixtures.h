#pragma once

#include "TemporaryFolder.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBNumber.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"

// What a load has told.
struct LoadReport {
    float progress;
    int64_t status;
    int64_t code; // of the error, 0 without one
    bool operator==(const LoadReport&) const = default;
};

struct Load {
    HBRef<ZDRSceneSource> source;
    HBRef<ZDRScene> scene;
    std::vector<LoadReport> reports;
    std::string error; // the last one's recovery suggestion, else its description
};

inline Load load(HBRef<ZDRSceneSource> source, HBDictionary* options = nullptr, float stopAt = 2)
{
    Load result{source, nullptr, {}, {}};
    result.scene = ZDRSceneSourceCreateSceneAtIndex(source, 0, options,
        [&](float progress, ZDRSceneSourceStatus status, HBError* error, bool* stop) {
            result.reports.push_back({progress, status, error ? error->code : 0});
            if (error) {
                auto reason = error->userInfo->get<HBString>(kHBErrorRecoverySuggestionKey);
                result.error = reason ? reason->text() : "";
            }
            *stop = progress >= stopAt;
        });
    return result;
}

inline HBRef<HBURL> urlOf(const std::string& path)
{
    return HBURLCreateWithFileSystemPath(path, false);
}

inline Load loadFile(const std::string& path, HBDictionary* options = nullptr, float stopAt = 2)
{
    return load(ZDRSceneSourceCreateWithURL(urlOf(path).get()), options, stopAt);
}

inline bool save(ZDRScene* scene, const std::string& path, HBDictionary* options = nullptr)
{
    ZDREntityLockScene lock(scene);
    return ZDRIOWriteSceneToURL(urlOf(path).get(), scene, options, nullptr);
}

inline HBRef<ZDRNode> makeNode(ZDRNode* parent, const char* name, double x = 0)
{
    auto node = ZDRNodeCreate();
    ZDRNodeSetName(node, HBStringCreate(name).get());
    ZDRTransformsSetPosition(ZDRNodeGetTransform(node), {x, 0, 0});
    if (parent)
        ZDRNodeAddChildNode(parent, node);
    return node;
}

// "root(a(b) c)": every node by its name.
inline std::string describeTree(ZDRNode* node)
{
    HBString* name = ZDRNodeGetName(node);
    std::string text(name ? name->text() : "?");
    if (!ZDRNodeHasChildren(node))
        return text;
    text += "(";
    ZDRNodeApplyChildren(node, [&](ZDRNode* child) { text += describeTree(child) + " "; });
    text.back() = ')';
    return text;
}

inline ZDRNode* findNode(ZDRScene* scene, const char* name)
{
    return ZDRNodeGetNodeWithName(ZDRSceneGetRootNode(scene), HBStringCreate(name).get());
}
