#pragma once

#include <dom/domCOLLADA.h>

#include <cstdint>
#include <vector>

namespace ZDRIOCollada {

// Where the values of a source are, as far as its array really has them.
struct SourceValues {
    domSource* source = nullptr;
    domAccessor* accessor = nullptr;
    uint64_t offset = 0;
    uint64_t stride = 0;
    uint64_t width = 0; // values of one vertex
    uint64_t count = 0; // of vertices; 0 when the source can't be used
    double missing = 0; // what vertices without a value have

    explicit SourceValues(domSource* source);
};

// When some params of an accessor have names, the others say which numbers are to be skipped. Takes
// both away. When none has a name, all numbers count.
void removeUnnamedValues(domSource* source);

// Lets vertex i of the source have what the old vertex indexes[i] had, if there is one.
// The values are packed then, from the array's beginning.
void reorderSource(const SourceValues& values, const std::vector<uint32_t>& indexes);

} // namespace ZDRIOCollada
