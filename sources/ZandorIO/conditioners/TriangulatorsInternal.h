#pragma once

#include "ZandorIO/conditioners/ConditionerBaseInternal.h"

namespace ZDRIOCollada {

// These turn polygons into <triangles>, which come behind those that the mesh has. They have the
// material and the inputs of the polygons. Run the deindexer before.

class Polylist2Triangles : public ConditionerBase {
public:
    std::string getBaseName() const override { return "polylists2triangles"; }
    std::string getDescription() const override { return "polylists2triangles"; }
    std::string getCategory() const override { return "geometry processing"; }
    bool init() override { return true; }
    int execute() override;
};

class Polygons2Triangles : public ConditionerBase {
public:
    std::string getBaseName() const override { return "polygons2triangles"; }
    std::string getDescription() const override { return "polygons2triangles"; }
    std::string getCategory() const override { return "geometry processing"; }
    bool init() override { return true; }
    int execute() override;
};

} // namespace ZDRIOCollada
