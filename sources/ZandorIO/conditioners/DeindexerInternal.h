#pragma once

#include "ZandorIO/conditioners/ConditionerBaseInternal.h"
#include "ZandorIO/conditioners/MeshSourceInfoInternal.h"
#include "ZandorIO/conditioners/VertexSetInternal.h"

#include <unordered_map>
#include <unordered_set>

namespace ZDRIOCollada {

// Documents give each corner of a primitive one index for its position, another one for its normal,
// and so on. Afterwards each corner has a single index, at which all sources of the mesh have what
// belongs to it. The weights of skins and the targets of morphs follow the new order.
class Deindexer : public ConditionerBase {
public:
    std::string getBaseName() const override { return "deindexer"; }
    std::string getDescription() const override { return "deindexer"; }
    std::string getCategory() const override { return "geometry processing"; }
    bool init() override { return true; }
    int execute() override; // 1: a morph target has another number of positions than its base

private:
    // The old position of each new vertex. Empty: the geometry is as it was.
    using Order = std::vector<uint32_t>;
    struct Morph {
        domMorph* element;
        domGeometry* base;
        std::vector<domGeometry*> targets;
    };

    bool findMorphs();
    void findSkins();
    void deindexGeometry(domGeometry* geometry); // once
    void followBase(const Morph& morph, size_t target);
    domGeometry* copyTarget(const Morph& morph, size_t target);
    void reorderTarget(domGeometry* target, const Order& own, domGeometry* base);
    void reorderSkins(domGeometry* geometry, const Order& order);

    std::vector<Morph> morphs;
    // Their bases and targets. These keep also the positions that no corner uses, since the others
    // may need them.
    std::unordered_set<domGeometry*> morphed;
    std::unordered_map<domGeometry*, std::vector<domSkin*>> skins;
    std::unordered_map<domGeometry*, Order> orders; // of what is done
    uint64_t copiedValues = 0;
};

} // namespace ZDRIOCollada
