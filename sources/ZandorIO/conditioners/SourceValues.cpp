/*
 * Works out which values of a source can really be read, and rewrites its array in place. The
 * constructor of SourceValues turns the accessor into an offset, stride, width and count that stay
 * within the array, and reorderSource relies on these without checking again. Both functions that
 * change an array also change its accessor, so a SourceValues made before has the old layout and
 * must be made anew.
 */
#include "ZandorIO/conditioners/SourceValuesInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

// Vertices have at most 4 components. What else an accessor names would only take memory, once for
// each new vertex.
static constexpr uint64_t kMaximumWidth = 4;

// Calls back with the one array that the source has.
template <class Use> static void withArray(domSource* source, Use use)
{
    if (auto array = source->getFloat_array().cast())
        use(array);
    else if (auto array = source->getInt_array().cast())
        use(array);
    else if (auto array = source->getName_array().cast())
        use(array);
    else if (auto array = source->getIDREF_array().cast())
        use(array);
    else if (auto array = source->getBool_array().cast())
        use(array);
}

SourceValues::SourceValues(domSource* source)
    : source(source)
{
    auto technique = source->getTechnique_common();
    accessor = technique ? technique->getAccessor().cast() : nullptr;
    if (!accessor)
        return;
    offset = accessor->getOffset();
    stride = accessor->getStride();
    uint64_t paramCount = accessor->getParam_array().getCount();
    // Without params and stride this stays 0, and the source is unusable.
    stride = std::max(stride, paramCount); // a missing one reads as 1
    width = std::min(paramCount ? paramCount : stride, kMaximumWidth);
    uint64_t available = 0;
    withArray(source, [&](auto array) { available = array->getValue().getCount(); });
    // The offset is compared first, so that the subtraction can't wrap around.
    if (!stride || offset > available || width > available - offset)
        return;
    // The last vertex needs its width but not a full stride. With 12 values, stride 5 and width 3
    // this is 9 / 5 + 1 = 2: a third vertex would need values 10 to 12.
    uint64_t fitting = (available - offset - width) / stride + 1;
    // The limit keeps UINT32_MAX out of the valid indexes, so it can stand for no old vertex.
    count = std::min<uint64_t>({accessor->getCount(), fitting, UINT32_MAX - 1});
}

void removeUnnamedValues(domSource* source)
{
    auto technique = source->getTechnique_common();
    auto accessor = technique ? technique->getAccessor().cast() : nullptr;
    auto list = source->getFloat_array().cast();
    if (!accessor || !list)
        return;
    static constexpr uint64_t kMaximumParams = 64; // each removal walks the others
    const auto& params = accessor->getParam_array();
    if (params.getCount() > kMaximumParams)
        return;
    std::vector<uint64_t> places;
    std::vector<daeElement*> unnamed;
    for (uint64_t i = 0; i < params.getCount(); i++) {
        if (params[i]->getName() && *params[i]->getName())
            places.push_back(i);
        else
            unnamed.push_back(params[i]);
    }
    auto& values = list->getValue();
    uint64_t offset = accessor->getOffset(), stride = accessor->getStride();
    uint64_t count = accessor->getCount(), available = values.getCount();
    // Nothing has been changed yet when this gives up. The order of the tests matters: past the
    // first three the stride is at least 2, so the division is possible.
    if (places.empty() || unnamed.empty() || stride < params.getCount() || offset > available
        || count > (available - offset) / stride)
        return;
    // With params X, unnamed, Y and stride 4 the places are 0 and 2, so values 0, 2, 4, 6 move to
    // 0, 1, 2, 3. There are fewer places than the stride, hence nothing is overwritten before it
    // is read.
    uint64_t next = 0; // never beyond the number that is read
    for (uint64_t i = 0; i < count; i++) {
        for (uint64_t place : places)
            values[next++] = values[offset + i * stride + place];
    }
    values.setCount(next);
    list->setCount(next);
    accessor->setOffset(0);
    accessor->setStride(places.size());
    for (auto param : unnamed)
        accessor->removeChildElement(param);
}

void reorderSource(const SourceValues& values, const std::vector<uint32_t>& indexes)
{
    withArray(values.source, [&](auto element) {
        auto& array = element->getValue();
        using Value = std::remove_cvref_t<decltype(array[0])>;
        // A copy is needed, since indexes may repeat old vertices and name them in any order.
        std::vector<Value> old(size_t(values.count * values.width));
        for (size_t i = 0; i < values.count; i++) {
            for (size_t k = 0; k < values.width; k++)
                old[i * values.width + k] = array[values.offset + i * values.stride + k];
        }
        // Emptied first, or old values would remain where an index has no old vertex.
        array.setCount(0);
        array.setCount(indexes.size() * values.width);
        if constexpr (std::is_arithmetic_v<Value>) {
            if (values.missing && array.getCount())
                std::fill_n(&array[0], array.getCount(), Value(values.missing));
        }
        for (size_t i = 0; i < indexes.size(); i++) {
            if (indexes[i] >= values.count)
                continue;
            for (size_t k = 0; k < values.width; k++)
                array[i * values.width + k] = old[indexes[i] * values.width + k];
        }
        element->setCount(array.getCount());
    });
    // Needs an accessor, which any SourceValues with a count above 0 has.
    values.accessor->setOffset(0);
    values.accessor->setStride(values.width);
    values.accessor->setCount(indexes.size());
}

} // namespace ZDRIOCollada
