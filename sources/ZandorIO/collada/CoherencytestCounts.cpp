/*
 * Compares the numbers a COLLADA document states with the data it holds: index lists against
 * primitive counts and input offsets, skin weights against vertices, and sources against the
 * arrays they read. CHECK_counts walks the database and hands each geometry, controller, geometry
 * instance and source to its own method, which returns its number of faults to be summed. The
 * methods share a few single checks, which also record the error. References have not been checked
 * at this stage, so a target may be null and is tested before use. Material bindings give only
 * warnings.
 */
#include "ZandorIO/collada/CoherencytestInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/conditioners/ConditionerBaseInternal.h"
#include "ZandorIO/conditioners/MeshSourceInfoInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

// More than this many indices are too many.
static constexpr uint64_t kMaximumLength = INT32_MAX;

// A template because the inputs of vertices and those of primitives are arrays of different types.
template <class Array> static std::vector<std::string> getSemantics(const Array& inputs)
{
    std::vector<std::string> semantics;
    for (size_t i = 0; i < inputs.getCount(); i++)
        semantics.push_back(getAttribute(inputs[i], "semantic"));
    return semantics;
}

static uint64_t GetMaxOffsetFromInputs(const domInputLocalOffset_Array& inputs)
{
    // This is how many indices one vertex takes in an index list. Inputs may share an offset, so
    // the highest one counts and not the number of inputs: offsets 0, 1 and 1 give 2. The result
    // is used as a divisor in checkStripCounts, and the added one keeps it from being 0 when the
    // highest offset is 0.
    return add(getMaxOffset(inputs), 1);
}

// Single checks

int Coherencytest::CHECK_inputs(
    daeElement* element, const std::vector<std::string>& semantics, const char* semantic)
{
    // One match is enough, and case does not matter.
    for (const auto& text : semantics) {
        if (HBStringCreate(text)->equalsIgnoringCase(semantic))
            return 0;
    }
    // The error is built only if the caller of runChecks wants details; the fault counts either
    // way.
    if (detailedErrors)
        detailedErrors->append(createError(element, kChild,
            HBStringCreateWithFormat("No input with the semantic \"%s\" found", semantic).get()));
    return 1;
}

// The name only goes into the message. The actual number is the one found in the document and the
// expected one is computed; swapped, the comparison would still work but the message would
// mislead.
int Coherencytest::checkChildCount(
    daeElement* element, const char* childName, uint64_t actual, uint64_t expected)
{
    return actual == expected
        ? 0
        : addError(element, kCount, "The number of elements in the <%s> tag (%d) should be %d."_hb,
            childName, actual, expected);
}

// Here the roles are turned round: the stated count is what is judged, and the number really found
// is what it should be.
int Coherencytest::checkCountAttribute(daeElement* element, uint64_t count, uint64_t expected)
{
    return count == expected
        ? 0
        : addError(element, kCount, "The \"count\" attribute of the <%s> tag (%d) should be %d."_hb,
            element->getTypeName(), count, expected);
}

template <class T>
int Coherencytest::checkURI(daeElement* element, const daeURI& uri, const char* name)
{
    // A URI that leads nowhere and one that leads to the wrong kind of element give different
    // messages. The type must match exactly, and the name has to be the tag of T, as it is what
    // the message shows.
    auto target = uri.getElement().cast();
    if (!target)
        return checkResolvableURI(element, uri);
    return target->typeID() == T::ID()
        ? 0
        : addError(element, kReference, "The URI %s should point to a <%s> but points to a <%s>"_hb,
            uri.str(), name, target->getTypeName());
}

// Geometries

template <class T> int Coherencytest::checkSimpleCounts(T* primitive, uint64_t corners)
{
    const auto& inputs = primitive->getInput_array();
    int faults = CHECK_inputs(primitive, getSemantics(inputs), "VERTEX");
    // A primitive without a list is allowed and has no length to compare.
    auto list = primitive->getP();
    if (!list)
        return faults;
    uint64_t stride = GetMaxOffsetFromInputs(inputs);
    // Two triangles with 3 corners and 2 indices per vertex need 2 * 3 * 2 = 12 entries in the
    // list.
    uint64_t length = multiply(multiply(primitive->getCount(), corners), stride);
    if (length > kMaximumLength)
        faults += addError(primitive, kRange, "Offset too large"_hb);
    return faults + checkChildCount(primitive, "p", list->getValue().getCount(), length);
}

// For strips and fans, where each one has a list of its own. Their length is free, so corners is
// the least number of vertices, and the stated count is that of the lists.
template <class T> int Coherencytest::checkStripCounts(T* primitive, uint64_t corners)
{
    const auto& inputs = primitive->getInput_array();
    int faults = CHECK_inputs(primitive, getSemantics(inputs), "VERTEX");
    const auto& lists = primitive->getP_array();
    faults += checkCountAttribute(primitive, primitive->getCount(), lists.getCount());
    uint64_t stride = GetMaxOffsetFromInputs(inputs);
    if (multiply(corners, stride) > kMaximumLength)
        faults += addError(primitive, kRange, "Offset too large"_hb);
    for (size_t i = 0; i < lists.getCount(); i++) {
        uint64_t count = lists[i]->getValue().getCount();
        // With 3 corners and 2 indices per vertex a list needs at least 6 entries. 8 entries are 4
        // vertices and pass; 9 are long enough but fail the next test, as half a vertex is left
        // over; 5 fail both.
        if (count < multiply(corners, stride))
            faults += addError(
                primitive, kCount, "The %dth <p> element has less than %d vertices"_hb, i, corners);
        if (count % stride)
            faults += addError(primitive, kCount,
                "The number of vertices in the %dth <p> element should be a multiple of %d"_hb, i,
                stride);
    }
    return faults;
}

int Coherencytest::checkPolygons(domPolygons* polygons)
{
    // Polygons with holes are stored apart from plain ones, but the count covers both: 4 plain
    // ones and 1 with holes need a count of 5.
    return CHECK_inputs(polygons, getSemantics(polygons->getInput_array()), "VERTEX")
        + checkCountAttribute(polygons, polygons->getCount(),
            polygons->getP_array().getCount() + polygons->getPh_array().getCount());
}

int Coherencytest::checkPolylist(domPolylist* polylist)
{
    int faults = CHECK_inputs(polylist, getSemantics(polylist->getInput_array()), "VERTEX");
    // Without either list there is nothing left to compare.
    if (!polylist->getVcount() || !polylist->getP())
        return faults;
    const auto& counts = polylist->getVcount()->getValue();
    faults += checkCountAttribute(polylist, polylist->getCount(), counts.getCount());
    // The polygons differ in size, so their corners are summed. Sizes of 4 and 3 make 7 corners,
    // and with 2 indices per vertex the list must have 14 entries.
    uint64_t corners = 0;
    for (size_t i = 0; i < counts.getCount(); i++)
        corners = add(corners, counts[i]);
    uint64_t length = multiply(corners, GetMaxOffsetFromInputs(polylist->getInput_array()));
    if (length > kMaximumLength)
        faults += addError(polylist, kRange, "Offset too large"_hb);
    return faults + checkChildCount(polylist, "p", polylist->getP()->getValue().getCount(), length);
}

int Coherencytest::CHECK_Geometry(domGeometry* geometry)
{
    auto mesh = geometry->getMesh();
    // A geometry of another kind than a mesh is not examined.
    if (!mesh)
        return 0;
    int faults = 0;
    if (auto vertices = mesh->getVertices())
        faults += CHECK_inputs(vertices, getSemantics(vertices->getInput_array()), "POSITION");
    else
        faults += addError(geometry, kChild, "This <%s> does not have a <%s> descendant"_hb,
            geometry->getTypeName(), "vertices");
    // The arrays have different element types, so both the array and the check are generic; cast
    // gives the check a plain pointer.
    auto check = [&](auto& elements, auto use) {
        for (size_t i = 0; i < elements.getCount(); i++)
            faults += use(elements[i].cast());
    };
    check(mesh->getTriangles_array(), [&](auto element) { return checkSimpleCounts(element, 3); });
    check(mesh->getPolygons_array(), [&](auto element) { return checkPolygons(element); });
    check(mesh->getPolylist_array(), [&](auto element) { return checkPolylist(element); });
    // For strips, fans and line strips the number is a minimum per list, while for triangles and
    // lines it is the exact size of each one.
    check(mesh->getTristrips_array(), [&](auto element) { return checkStripCounts(element, 3); });
    check(mesh->getTrifans_array(), [&](auto element) { return checkStripCounts(element, 3); });
    check(mesh->getLines_array(), [&](auto element) { return checkSimpleCounts(element, 2); });
    check(mesh->getLinestrips_array(), [&](auto element) { return checkStripCounts(element, 2); });
    return faults;
}

// Controllers

int Coherencytest::checkSkinGeometryCompatibility(domSkin* skin, domGeometry* geometry)
{
    auto weights = skin->getVertex_weights();
    if (!weights)
        return 0;
    int faults = 0;
    uint64_t count = weights->getCount();
    if (auto mesh = geometry->getMesh()) {
        auto vertices = mesh->getVertices();
        if (!vertices) {
            faults += addError(geometry, kChild, "This <%s> does not have a <%s> descendant"_hb,
                geometry->getTypeName(), "vertices");
        } else if (vertices->getInput_array().getCount()) {
            // The first input stands for the number of vertices.
            auto input = vertices->getInput_array()[0];
            faults += checkURI<domSource>(input, input->getSource(), "source");
            // checkURI adds its fault without ending the method, so the source can still be null
            // from here on.
            auto source = resolve<domSource>(input->getSource());
            auto technique = source ? source->getTechnique_common().cast() : nullptr;
            // A mismatch is reported at the mesh's accessor, with the skin's count as the number
            // it should have.
            if (technique && technique->getAccessor())
                faults += checkCountAttribute(
                    technique->getAccessor(), technique->getAccessor()->getCount(), count);
        }
    }
    if (!weights->getVcount() || !weights->getV())
        return faults;
    const auto& counts = weights->getVcount()->getValue();
    // Influences of 2 and 1 on two vertices make 3. With a joint and a weight index for each, the
    // v list needs 3 * 2 = 6 entries, and vcount needs 2.
    uint64_t influences = 0;
    for (size_t i = 0; i < counts.getCount(); i++)
        influences = add(influences, counts[i]);
    return faults + checkChildCount(weights, "vcount", counts.getCount(), count)
        + checkChildCount(weights, "v", weights->getV()->getValue().getCount(),
            multiply(influences, GetMaxOffsetFromInputs(weights->getInput_array())));
}

int Coherencytest::CHECK_Controller(domController* controller)
{
    auto skin = controller->getSkin();
    if (!skin)
        return 0;
    // A skin may deform a geometry directly or the result of a morph, which in turn names the
    // geometry. Both ways end in the same comparison.
    if (auto geometry = resolve<domGeometry>(skin->getSource()))
        return checkSkinGeometryCompatibility(skin, geometry);
    auto source = resolve<domController>(skin->getSource());
    if (auto morph = source ? source->getMorph().cast() : nullptr) {
        auto geometry = resolve<domGeometry>(morph->getSource());
        return geometry ? checkSkinGeometryCompatibility(skin, geometry)
                        : checkURI<domGeometry>(morph, morph->getSource(), "geometry");
    }
    return checkURI<domGeometry>(skin, skin->getSource(), "geometry");
}

// Instances

int Coherencytest::CHECK_material_symbols(
    domGeometry* geometry, daeElement* instance, domBind_material* bindMaterial)
{
    // Nothing here counts as a fault and each way out returns 0, so with warnings off the work can
    // be skipped. The geometry must not be null.
    if (!ZDRIOShouldLogWarn())
        return 0;
    if (!bindMaterial) {
        ZDRIOLogWarn("No bind_material in %s", elementStringDescription(instance));
        return 0;
    }
    auto technique = bindMaterial->getTechnique_common();
    if (!technique) {
        ZDRIOLogWarn("Invalid bind_material %s: no technique_common",
            elementStringDescription(bindMaterial));
        return 0;
    }
    std::vector<std::string> symbols;
    for (size_t i = 0; i < technique->getInstance_material_array().getCount(); i++)
        symbols.push_back(getAttribute(technique->getInstance_material_array()[i], "symbol"));
    for (const auto& primitive :
        geometry->getMesh() ? getPrimitives(geometry->getMesh()) : std::vector<Primitive>()) {
        std::string material = getAttribute(primitive.element, "material");
        // A primitive that names no material needs no binding. A name must match a symbol exactly,
        // including case.
        if (!material.empty() && std::ranges::find(symbols, material) == symbols.end())
            warnAbout(primitive.element, "binding not found for material symbol\n");
    }
    return 0;
}

int Coherencytest::CHECK_InstanceGeometry(domInstance_geometry* instance)
{
    int faults = checkURI<domGeometry>(instance, instance->getUrl(), "geometry");
    // The symbols are compared only after the URI has proved to lead to a geometry, because the
    // callee uses it without a test.
    return faults ? faults
                  : CHECK_material_symbols(resolve<domGeometry>(instance->getUrl()), instance,
                      instance->getBind_material());
}

// Sources

static uint64_t GetSizeFromType(const std::string& type)
{
    static constexpr std::pair<std::string_view, uint64_t> kSizes[] = {{"bool2", 2}, {"int2", 2},
        {"float2", 2}, {"bool3", 3}, {"int3", 3}, {"float3", 3}, {"bool4", 4}, {"int4", 4},
        {"float4", 4}, {"float2x2", 4}, {"float3x3", 9}, {"float4x4", 16}};
    auto text = HBStringCreate(type);
    for (auto [name, size] : kSizes) {
        if (text->equalsIgnoringCase(name))
            return size;
    }
    // Any type not listed, such as float or name, takes one value.
    return 1;
}

int Coherencytest::CHECK_Source(domSource* source)
{
    // A source without children has no data to be wrong.
    if (getChildren(source).empty())
        return 0;
    auto technique = source->getTechnique_common();
    auto accessor = technique ? technique->getAccessor().cast() : nullptr;
    int faults = 0;
    // size is the number of array values that one element takes, summed over the parameters: three
    // of type float give 3, one float4x4 gives 16. itemCount is how many values the array offers,
    // and stays 0 if no array is found.
    uint64_t size = 0, itemCount = 0;
    for (size_t i = 0; accessor && i < accessor->getParam_array().getCount(); i++) {
        auto param = accessor->getParam_array()[i];
        std::string type = getAttribute(param, "type");
        if (type.empty())
            faults += addError(param, kAttribute, "This <%s> does not have a <%s> attribute"_hb,
                param->getTypeName(), "type");
        else
            size += GetSizeFromType(type);
    }

    auto target = accessor ? accessor->getSource().getElement().cast() : nullptr;
    // Returns false if the target is not of this type, so that the next one can be tried.
    auto checkArray = [&]<class T>(std::type_identity<T>) {
        auto array = target ? daeSafeCast<T>(target) : nullptr;
        if (!array)
            return false;
        itemCount = array->getCount();
        faults += checkCountAttribute(array, itemCount, array->getValue().getCount());
        return true;
    };
    // The chain stops at the first type that fits, so the array is counted once. The warning comes
    // only if none fits.
    if (target && !checkArray(std::type_identity<domFloat_array>())
        && !checkArray(std::type_identity<domInt_array>())
        && !checkArray(std::type_identity<domBool_array>())
        && !checkArray(std::type_identity<domIDREF_array>())
        && !checkArray(std::type_identity<domName_array>()))
        ZDRIOLogWarn("Unknown array type %s", target->getTypeName());
    for (size_t i = 0; i < source->getTechnique_array().getCount(); i++) {
        auto own = source->getTechnique_array()[i];
        auto computed = getAttribute(own, "profile") == "OpenCL"
            ? getChild(own, "computed_float_array")
            : nullptr;
        // Such an array states its size in an attribute, which replaces the one found above. A
        // negative number is raised to 0 first, as it would turn into a huge one when made
        // unsigned.
        if (computed)
            itemCount =
                uint64_t(std::max<int64_t>(HBParseInteger(getAttribute(computed, "count")), 0));
    }
    if (!accessor)
        return faults;

    uint64_t stride = accessor->getStride(), count = accessor->getCount();
    // With a smaller stride, one element would reach into the next. The size needed is not worked
    // out in that case.
    if (stride < size)
        return faults
            + addError(source, kRange, "The stride of this source should at least be %d"_hb, size);
    // The last element needs only its own values, not a full stride: size 3, stride 4 and count 10
    // need 3 + 4 * 9 = 39 values, not 40. A count of 0 is handled apart because count - 1 would
    // wrap round.
    uint64_t needed = count ? add(size, multiply(stride, count - 1)) : 0;
    return itemCount >= needed ? faults
                               : faults
            + addError(source, kRange,
                "The number of items in this source is %d but should at least be %d."_hb, itemCount,
                needed);
}

// Takes the elements from the database rather than from the scene, so those that nothing instances
// are checked as well.
int Coherencytest::CHECK_counts()
{
    auto database = dae->getDatabase();
    int faults = 0;
    for (auto geometry : database->typeLookup<domGeometry>())
        faults += CHECK_Geometry(geometry);
    for (auto controller : database->typeLookup<domController>())
        faults += CHECK_Controller(controller);
    for (auto instance : database->typeLookup<domInstance_geometry>())
        faults += CHECK_InstanceGeometry(instance);
    for (auto source : database->typeLookup<domSource>())
        faults += CHECK_Source(source);
    return faults;
}

} // namespace ZDRIOCollada
