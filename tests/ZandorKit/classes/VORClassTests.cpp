/*
 * Walks the member tables of the public classes and checks that each settable entry leads to a
 * working value. For a member, valueFor() picks a value that differs from the present one, the
 * value is set by name, and areSame() compares what is read back from the object, from its
 * presentation instance after a flush, or from a scene that was saved and opened again. Further
 * tests compare table addresses with the runtime's own variable list and call members without
 * arguments. A new member of an unusual type needs a row in kValues, and one that a file format
 * drops needs its name in kStoredClasses.
 */
#include "ZandorKit/Vorlane.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include "LogLines.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

#include <set>

// The classes whose tables are walked.
static VORClass* const kClasses[] = {&kVORBoxClass, &kVORCameraClass, &kVORCapsuleClass,
    &kVORConeClass, &kVORCylinderClass, &kVORFloorClass, &kVORGeometryClass, &kVORLightClass,
    &kVORMaterialClass, &kVORNodeClass, &kVORPlaneClass, &kVORPyramidClass, &kVORSceneClass,
    &kVORShapeClass, &kVORSphereClass, &kVORTextClass, &kVORTorusClass, &kVORTubeClass};

namespace {

// Does nothing when called, since the tests only store it and read it back.
struct Delegate : VORNodeRendererDelegate {
    void renderNode(
        const HBRef<VORNode>&, const HBRef<VORRenderer>&, const HBRef<HBDictionary>&) override
    {
    }
};

} // namespace

// For properties that take only some values of their type.
static const std::pair<std::string_view, HBRef<HBObject>> kValues[] = {
    {"type", "spot"_hb},
    {"rendererDelegate", HBCreate<Delegate>()},
    {"constraints", HBArrayCreate()},
    {"quaternion", VORBoxValue(VORVector4{0, 0.6, 0, 0.8})},
    {"filters", HBArrayCreate({"blur"_hb})},
    {"alignmentMode", kHCAlignmentRight},
    {"truncationMode", kHCTruncationEnd},
    {"string", "another text"_hb},
    {"containerFrame", VORBoxValue(HGRect{1, 2, 3, 4})},
    {"materials", HBArrayCreate()},
    {"levelsOfDetail", HBArrayCreate()},
    {"contents", HGColorCreate(0.25, 0.5, 0.75)},
    {"program", VORProgram::program()},
    {"shaderModifiers",
        HBDictionaryCreate({{VORShaderModifierEntryPointSurface, "_surface.diffuse *= .5;"_hb}})},
    {"lightingModelName", VORLightingModelPhong},
    {"transparencyMode", VORBoxValue(1)},
    {"cullMode", VORBoxValue(1)},
    {"primitiveType", VORBoxValue(2)},
    {"minificationFilter", VORBoxValue(1)},
    {"magnificationFilter", VORBoxValue(1)},
    {"mipFilter", VORBoxValue(1)},
    {"image", HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, "\0\0\0\xff", 4)},
};

// Another value than a new object has.
static HBRef<HBObject> valueFor(const VORMember& member, const HBRef<HBObject>& present)
{
    // Names go before types, so a row in kValues overrides the general choice below for a member
    // of that name in whichever class it occurs. The quaternion there has unit length, as 0.6² +
    // 0.8² = 1.
    for (auto& [name, value] : kValues) {
        if (member.name->equals(name))
            return value;
    }
    switch (member.baseType) {
    case kZDRBaseTypeBool:
        // The opposite of the present value, because a fixed one would equal the default of some
        // members and prove nothing.
        return HBBooleanFor(!HBIsTrue(present));
    case kZDRBaseTypeVector3:
        return VORBoxValue(VORVector3{1, 2, 3});
    case kZDRBaseTypeVector4:
        return VORBoxValue(VORVector4{0, 1, 0, 0.5});
    case kZDRBaseTypeMatrix4x4:
        // A quarter turn about z, a scale of 2 and a move by (1, 2, 3): the x axis (1, 0, 0) goes
        // to (0, 2, 0) and the y axis to (-2, 0, 0). It can therefore be split into position,
        // rotation and scale and put together again without loss.
        return VORBoxValue(HCTransform3D{{0, 2, 0, 0, -2, 0, 0, 0, 0, 0, 2, 0, 1, 2, 3, 1}});
    case kZDRBaseTypePtr:
        if (member.valueClass == &kHBStringClass)
            return "another"_hb;
        if (member.valueClass == &kHGColorClass)
            return HGColorCreate(0.25, 0.5, 0.75);
        if (member.valueClass == &kHTFontClass)
            return HTFontCreate("DejaVu Sans"_hb, 12);
        if (member.valueClass == &kHGPathClass) {
            auto path = HGPathCreate();
            // Paths are compared by bounding box, so this one must not be empty.
            path->addRect({1, 2, 3, 4});
            return path;
        }
        // The cast is unchecked, so the member's class must be a VORClass by now. Any other class
        // needs a branch above or a row in kValues.
        return VORCreateWithClass(static_cast<VORClass&>(*member.valueClass));
    default:
        return VORBoxValue(member.baseType == kZDRBaseTypeInt ? 3 : 0.75);
    }
}

// Public objects are told by what they stand for: a presentation object has one of its own for
// each. Paths are copied.
static bool areSame(const VORMember& member, const HBRef<HBObject>& a, const HBRef<HBObject>& b)
{
    if (member.baseType == kZDRBaseTypeVector4 || member.baseType == kZDRBaseTypeMatrix4x4) {
        // Both start as zeros because a vector fills just the first four of the sixteen numbers;
        // the other twelve then add nothing to the distance.
        HCTransform3D first{}, second{}; // rounded where one form is made from another
        return VORWriteValueToTypedBytes(a, &first, member.baseType)
            && VORWriteValueToTypedBytes(b, &second, member.baseType)
            && ZDRMatrix4x4Distance(first, second) < 1e-6;
    }
    auto path = HBCast<HGPath>(a), otherPath = HBCast<HGPath>(b);
    if (path && otherPath)
        return path->boundingBox() == otherPath->boundingBox();
    // Two public objects match when they share a runtime object, even if they are different
    // wrappers. Where either side is something else or null, HBEqual decides.
    auto first = HBCast<VORObject>(a), second = HBCast<VORObject>(b);
    return first && second ? first->coreObject() == second->coreObject() : HBEqual(a, b);
}

// The parameter is the class to create, and the class's name becomes the name of the test
// instance, so a class may stand in kClasses only once.
class VORClassTables : public testing::TestWithParam<VORClass*> { };
INSTANTIATE_TEST_SUITE_P(, VORClassTables, testing::ValuesIn(kClasses),
    [](const auto& info) { return info.param->name; });

TEST_P(VORClassTables, LeadToValuesThatReachTheRuntime)
{
    LogLines log;
    auto scene = ZDRSceneCreate();
    // Inherited members are tried on an object of the parameter's class, not of the superclass
    // that lists them, so a subclass that breaks one is found.
    for (const VORClass* type = GetParam(); type; type = type->superclass()) {
        for (const VORMember& member : type->members) {
            if (!member.set)
                continue;
            // A new object for each member keeps one value from affecting the next, as with a
            // camera's projection matrix and its field of view.
            auto object = VORCreateWithClass(*GetParam());
            // An object that doesn't have a scene yet gets the id of the one made above, before a
            // value is set and flushed.
            if (!object->sceneRef()) {
                ZDRSetSceneID(HBCast<ZDREntity>(object->coreObject()).get(), ZDRGetSceneID(scene));
            }
            // A member without a key path passes. One that has a path must lead to an address in
            // the runtime object.
            EXPECT_TRUE(!member.keyPath
                || ZDRHBTypeGetModelInfoAtPath(object->coreObject().get(), member.keyPath).address)
                << member.name->text();
            // Has to be read before the value is set, since the choice for a Boolean depends on
            // the present one.
            auto value = valueFor(member, object->valueForKey(member.name));
            object->setValue(value, member.name);
            // Before the flush the public object must already answer with the new value; the
            // presentation instance is asked only after it.
            EXPECT_TRUE(areSame(member, object->valueForKey(member.name), value))
                << member.name->text();
            VORTransaction::flush();
            auto shown = object->presentationInstance()->valueForKey(member.name);
            EXPECT_TRUE(areSame(member, shown, value)) << member.name->text();
            // Taking the lines also empties the log, so a message is reported with the member that
            // caused it.
            EXPECT_EQ(log.take(), std::vector<std::string>()) << member.name->text();
        }
    }
}

// Other classes have their values in objects that are listed by themselves.
TEST(VORClassTable, HasNoValueOfLightsAndCamerasThatTheMonitorLacks)
{
    for (VORClass* type : {&kVORCameraClass, &kVORLightClass}) {
        auto core = VORCreateWithClass(*type)->coreObject();
        auto listed = ZDRCopyInstanceVariables(core);
        // Rows are matched by address, so a table and the runtime may name the same variable
        // differently.
        std::set<const void*> addresses;
        for (HBDictionary* row : HBEach<HBDictionary>(listed))
            addresses.insert(ZDRInstanceVariableDescriptionGetAddress(row));
        // Inherited members are left out here, unlike in the walks that follow superclass().
        for (const VORMember& member : type->members) {
            void* address = member.keyPath
                ? ZDRHBTypeGetModelInfoAtPath(core, member.keyPath).address
                : nullptr;
            EXPECT_TRUE(!address || addresses.contains(address)) << member.name->text();
        }
    }
}

namespace {

// Where a node has an object of the class, and what a file of that kind doesn't keep of it.
struct StoredClass {
    VORClass* type;
    // Null stands for the node itself.
    HBString* keyPath;
    // The ending also picks how saveAndOpen() writes the scene.
    std::string file;
    // Names of members, inherited ones included. A listed value that does come back fails the test
    // too, so the list has to stay exact.
    std::set<std::string_view> lost;
};

} // namespace

// Documents have the scale of orthographic cameras only, no colour under a picture, and the channel
// where a geometry takes the material.
static const StoredClass kStoredClasses[] = {
    {&kVORNodeClass, nullptr, "scene.zdr", {"gizmo"}},
    {&kVORNodeClass, nullptr, "scene.dae", {"gizmo", "pivot"}},
    {&kVORCameraClass, "camera"_hb, "scene.zdr", {"projectionTransform"}},
    {&kVORCameraClass, "camera"_hb, "scene.dae", {"projectionTransform", "orthographicScale"}},
    {&kVORLightClass, "light"_hb, "scene.zdr",
        {"fresnelExponent", "fresnelBias", "fresnelDirection"}},
    {&kVORLightClass, "light"_hb, "scene.dae", {}},
    {&kVORFloorClass, "geometry"_hb, "scene.zdr", {"reflectionBlur", "reflectionJittering"}},
    {&kVORMaterialClass, "geometry.firstMaterial"_hb, "scene.zdr", {}},
    {&kVORMaterialClass, "geometry.firstMaterial"_hb, "scene.dae", {}},
    {&kVORMaterialPropertyClass, "geometry.firstMaterial.diffuse"_hb, "scene.zdr", {"borderColor"}},
    {&kVORMaterialPropertyClass, "geometry.firstMaterial.diffuse"_hb, "scene.dae",
        {"borderColor", "color", "mappingChannel", "maxAnisotropy"}},
};

// Gives the node a camera, a light and a picture as diffuse contents, so that the key paths in
// kStoredClasses lead to an object. The pixel's length is passed as 4 because its bytes begin with
// zeros, at which a C string would end.
static HBRef<VORNode> makeNode(const HBRef<VORGeometry>& geometry)
{
    auto node = VORNode::nodeWithGeometry(geometry);
    node->setCamera(VORCamera::camera());
    node->setLight(VORLight::light());
    node->light()->setType(VORLightTypeSpot);
    node->setValueForKeyPath(
        HGImageCreate({.width = 1, .height = 1, .bytesPerRow = 4}, "\0\0\0\xff", 4),
        "geometry.firstMaterial.diffuse.contents"_hb);
    return node;
}

static HBRef<VORObject> objectIn(const HBRef<VORNode>& node, HBString* keyPath)
{
    // The result is null if the path leads to nothing or to an object of another kind; comesBack()
    // relies on that for opened files.
    return keyPath ? HBCast<VORObject>(node->valueForKeyPath(keyPath)) : node;
}

static HBRef<VORScene> saveAndOpen(const HBRef<VORScene>& scene, const std::string& path)
{
    auto url = HBURLCreateWithFileSystemPath(path);
    bool isSaved =
        path.ends_with(".dae") ? scene->writeToURL(url, nullptr, nullptr) : scene->writeToURL(url);
    return isSaved ? VORScene::sceneWithURL(url) : nullptr;
}

// Builds a scene with one node, sets a single value on the stored object, and compares it with the
// same member after saving and opening. The value differs from the default as a rule, so one that
// the file drops reads back as something else and gives false.
static bool comesBack(const StoredClass& stored, const VORMember& member, const std::string& path)
{
    auto scene = VORScene::scene();
    // The path "geometry" must lead to a floor when floors are tested; a box serves all other
    // rows.
    auto node = makeNode(stored.type == &kVORFloorClass ? HBRef<VORGeometry>(VORFloor::floor())
                                                        : VORBox::boxWithWidth(1, 1, 1, 0));
    scene->rootNode()->addChildNode(node);
    auto object = objectIn(node, stored.keyPath);
    auto value = valueFor(member, object->valueForKey(member.name));
    object->setValue(value, member.name);
    auto opened = saveAndOpen(scene, path);
    // A scene that couldn't be saved or opened counts as one without nodes, which keeps at(0) from
    // being reached.
    auto nodes = opened ? opened->rootNode()->childNodes() : HBArrayOf<VORNode>();
    auto found = nodes.count() ? objectIn(nodes.at(0), stored.keyPath) : nullptr;
    return found && areSame(member, found->valueForKey(member.name), value);
}

// Each value alone, as all others are at first.
TEST(VORClassTable, LeadsToValuesThatComeBackFromFiles)
{
    TemporaryFolder folder;
    for (const StoredClass& stored : kStoredClasses) {
        for (const VORClass* type = stored.type; type; type = type->superclass()) {
            for (const VORMember& member : type->members) {
                // Pointers other than strings and colours are skipped: areSame() would compare
                // runtime objects, and an opened file has new ones.
                bool isPlain = member.baseType != kZDRBaseTypePtr
                    || member.valueClass == &kHBStringClass || member.valueClass == &kHGColorClass;
                if (!member.set || !isPlain)
                    continue;
                std::string_view name = member.name->text();
                // Exactly one of the two must be true. For "gizmo" in scene.zdr the list says
                // lost, so comesBack() has to be false; for a name that isn't listed it has to be
                // true.
                EXPECT_NE(
                    comesBack(stored, member, folder / stored.file), stored.lost.contains(name))
                    << stored.type->name << "." << name << " in " << stored.file;
            }
        }
    }
}

// Scripts leave arguments out, and give values of any kind.
TEST_P(VORClassTables, HaveMessagesThatCopeWithoutArguments)
{
    LogLines log;
    for (const VORClass* type = GetParam(); type; type = type->superclass()) {
        for (const VORMember& member : type->members) {
            // Names the member in the report of a failure further down, as nothing in the loop
            // prints it.
            SCOPED_TRACE(member.name->text());
            auto object = VORCreateWithClass(*GetParam());
            try {
                if (member.call)
                    member.call(object, {});
                if (member.set)
                    member.set(object, nullptr);
            } catch (const HBException&) { // as for an index that is out of range
            }
            VORTransaction::flush();
        }
    }
    auto object = VORCreateWithClass(*GetParam());
    // Drops what the loop logged, so that the count at the end covers the four accesses with a
    // null key alone, one line for each.
    log.take();
    EXPECT_EQ(object->valueForKey(nullptr), nullptr);
    object->setValue(1, nullptr);
    EXPECT_EQ(object->valueForKeyPath(nullptr), nullptr);
    object->setValueForKeyPath(1, nullptr);
    EXPECT_EQ(log.take().size(), 4u);
}

// Those have no runtime object of their own.
TEST(VORClassTable, LeadsToValuesOfTextureSlotsAndOptions)
{
    LogLines log;
    auto material = VORMaterial::material();
    for (const VORMember& member : kVORMaterialPropertyClass.members) {
        // The same slot of one material serves every round, so values set earlier are still there
        // when the next member is tried.
        auto property = material->specular();
        auto value = valueFor(member, property->valueForKey(member.name));
        property->setValue(value, member.name);
        EXPECT_TRUE(areSame(member, property->valueForKey(member.name), value))
            << member.name->text();
        VORTransaction::flush();
        auto shown = property->presentationInstance()->valueForKey(member.name);
        EXPECT_TRUE(areSame(member, shown, value)) << member.name->text();
    }
    auto options = VOREdgeAntialiasingOptions::options();
    for (const VORMember& member : kVOREdgeAntialiasingOptionsClass.members) {
        auto value = valueFor(member, options->valueForKey(member.name));
        // Options are only read back from the object itself, with neither flush nor presentation
        // instance.
        options->setValue(value, member.name);
        EXPECT_TRUE(areSame(member, options->valueForKey(member.name), value))
            << member.name->text();
    }
    EXPECT_EQ(log.take(), std::vector<std::string>());
}
