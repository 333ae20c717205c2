#pragma once

#include "Host/Base/HBTable.h"
#include "Host/Base/HBURL.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"

#include <string>
#include <vector>

// The materials of all libraries that a Wavefront document names.
class ZDRIOObjMaterials {
public:
    ZDRIOObjMaterials(const HBURL* document, const HBDictionary* options);

    // Libraries that can't be had are passed over. One name may have blanks, or there are several.
    void readLibraries(std::string_view names);

    // 0, after a warning, for a name that no library has: the default material.
    size_t find(std::string_view name) const;
    HBRef<ZDRMaterial> create(size_t index) const;

private:
    struct Material {
        std::string name = "default";
        ZDRColor4 colors[4] = { // emission, ambient, diffuse, specular
            {0, 0, 0, 1}, {0.2f, 0.2f, 0.2f, 1}, {0.8f, 0.8f, 0.8f, 1}, {0, 0, 0, 1}};
        float shininess = 65;
        float opacity = 1;
        HBRef<ZDRImage> image = nullptr;
    };

    bool readLibrary(std::string_view name);
    void readMaterials(const HBData* data, const HBURL* library);
    HBRef<ZDRImage> readImage(std::string_view rest, const HBURL* library);

    const HBURL* document;
    HBRef<HBMutableDictionary> context;
    std::vector<Material> materials;     // the default one first; none without a library
    HBTable<std::string, size_t> places; // of the first one with a name
    HBTable<HBRef<HBURL>, HBNothing, HBObjectsByValue> libraries; // each is read once
    HBTable<std::string, HBRef<ZDRImage>> images;
};
