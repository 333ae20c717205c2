/*
 * Resolves key paths against a small node graph and checks the address, base type and semantic
 * that come back, along with what is logged for an unknown word. The parameterised suites build a
 * new KeyPathWorld for every case, so an expected address can only be worked out inside the test.
 * A LogLines object has to exist before the lookup it watches, and take() hands over the lines.
 * Other tests begin at an entity's ID, pick values of a source by number, or turn a found
 * description into a target.
 */
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include "Host/Base/HBFormat.h"
#include "LogLines.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorRuntime/Core/ZDRCamera.h"
#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelTarget.h"

#include <gtest/gtest.h>

namespace {

// A node "root" with a camera, and a child "arm.1".
struct KeyPathWorld {
    HBRef<ZDRNode> node = ZDRNodeCreate(), child = ZDRNodeCreate();
    HBRef<ZDRCamera> camera = HBCreate<ZDRCamera>();
    // Kept here because the case "customProperty.mood" compares addresses: the lookup has to lead
    // to the bytes of this very value, not to those of a copy.
    HBRef<ZDRValue> mood = ZDRValueCreate(kZDRBaseTypeFloat, 1);

    KeyPathWorld()
    {
        ZDRNodeSetID(node, "root"_hb);
        // The dot is deliberate trouble for dotted paths. The test that looks for this ID
        // therefore passes its path as an array of words.
        ZDRNodeSetID(child, "arm.1"_hb);
        ZDRNodeSetCamera(node, camera);
        ZDRNodeAddChildNode(node, child);
        ZDREntitySetValueForKey(node, "mood"_hb, mood);
    }
};

struct PathCase {
    const char* path;
    ZDRBaseType type;
    ZDRTypeSemantic semantic;
    // A function and not a pointer, because the cases exist before the world whose members they
    // point at.
    const void* (*address)(KeyPathWorld& world);
};

class KeyPath : public testing::TestWithParam<PathCase> { };

} // namespace

TEST_P(KeyPath, LeadsToAValue)
{
    KeyPathWorld world;
    LogLines log;
    // Errors are asked for with the last argument, so the empty log expected below means that
    // nothing was found wrong, not that logging was off.
    ZDRModelInfo found =
        ZDRHBTypeGetModelInfoAtPath(world.node, HBStringCreate(GetParam().path).get(), true);
    EXPECT_EQ(found.address, GetParam().address(world));
    EXPECT_EQ(found.baseType, GetParam().type);
    EXPECT_EQ(found.typeSemantic, GetParam().semantic);
    EXPECT_TRUE(log.take().empty());
}

// The argument is an expression in w that is evaluated only when the test calls the lambda. As it
// captures nothing, the lambda converts to the function pointer in PathCase.
#define AT(member) [](KeyPathWorld& w) -> const void* { return &(member); }

static constexpr auto kPlain = kZDRTypeSemanticPlain;

// A matrix word mRC stands for m[(R - 1) * 4 + C - 1]: m41 is 3 * 4 + 0 = 12, where the
// translation begins, and m43 is 14. Empty words are skipped, as in ".position..y", and "(2)"
// counts from zero, so it is z. A bare "rotation" has no base type and leads to the transforms
// themselves, while "rotation.w" is the w of axisAngle. "alpha.x" is the same float as the
// opacity, and "/nobody", which no entity is called, leaves the search at the node it began with.
INSTANTIATE_TEST_SUITE_P(ZDRModelDescription, KeyPath,
    testing::Values(
        PathCase{"translation", kZDRBaseTypeVector3, kPlain, AT(w.node->transforms->matrix.m[12])},
        PathCase{".position..y", kZDRBaseTypeHGFloat, kPlain, AT(w.node->transforms->matrix.m[13])},
        PathCase{"position.(2)", kZDRBaseTypeHGFloat, kPlain, AT(w.node->transforms->matrix.m[14])},
        PathCase{"transform", kZDRBaseTypeMatrix4x4, kPlain, AT(w.node->transforms->matrix)},
        PathCase{
            "transform.m41", kZDRBaseTypeHGFloat, kPlain, AT(w.node->transforms->matrix.m[12])},
        PathCase{"matrix.m12", kZDRBaseTypeHGFloat, kPlain, AT(w.node->transforms->matrix.m[1])},
        PathCase{"rotation", kZDRBaseTypeNone, kPlain, AT(*w.node->transforms)},
        PathCase{
            "rotation.w", kZDRBaseTypeHGFloat, kPlain, AT(w.node->transforms->parts->axisAngle.w)},
        PathCase{"rotation.quaternion", kZDRBaseTypeVector4, kZDRTypeSemanticQuaternion,
            AT(w.node->transforms->parts->quaternion)},
        PathCase{"rotation.quaternion.x", kZDRBaseTypeHGFloat, kPlain,
            AT(w.node->transforms->parts->quaternion.x)},
        PathCase{"rotation.axisAngle", kZDRBaseTypeVector4, kZDRTypeSemanticAxisAngle,
            AT(w.node->transforms->parts->axisAngle)},
        PathCase{"rotation.euler.z", kZDRBaseTypeHGFloat, kPlain,
            AT(w.node->transforms->parts->euler.z)},
        PathCase{"alpha.x", kZDRBaseTypeFloat, kPlain, AT(w.node->opacity)},
        PathCase{"hidden", kZDRBaseTypeBool, kPlain, AT(w.node->hidden)},
        PathCase{"pivot.m43", kZDRBaseTypeHGFloat, kPlain,
            AT(w.node->transforms->pivot->transforms->matrix.m[14])},
        PathCase{"camera.xFov", kZDRBaseTypeDouble, kPlain, AT(w.camera->projectionInfos.xFov)},
        PathCase{"customProperty.mood", kZDRBaseTypeFloat, kPlain,
            [](KeyPathWorld& w) -> const void* { return ZDRValueGetBytes(w.mood); }},
        PathCase{"/nobody.alpha", kZDRBaseTypeFloat, kPlain, AT(w.node->opacity)}),
    [](const auto& info) { return HBFormat("Case%d", info.index); });

namespace {

struct MessageCase {
    const char* path;
    // Expected only in the round that asks for errors.
    const char* whenLogging;
    // Expected in both rounds, even when no errors are asked for.
    const char* always;
};

class UnknownKeyPath : public testing::TestWithParam<MessageCase> { };

} // namespace

TEST_P(UnknownKeyPath, SaysWhichWordIsUnknown)
{
    KeyPathWorld world;
    LogLines log;
    // Both rounds share one log, so take() in the first must leave nothing behind for the second.
    for (bool logErrors : {false, true}) {
        auto description = ZDRHBTypeCopyModelInfoAtPath(
            world.node, HBStringCreate(GetParam().path).get(), logErrors);
        EXPECT_EQ(ZDRModelDescriptionGetAddress(description), nullptr);
        std::string expected = GetParam().always;
        if (logErrors)
            expected += GetParam().whenLogging;
        // Joined into one string, so that a second, unexpected line makes the comparison fail too.
        std::string lines;
        for (const std::string& line : log.take())
            lines += line;
        // The prefix is added only to a message. A case with two empty texts demands silence in
        // both rounds.
        EXPECT_EQ(lines, expected.empty() ? "" : "Vorlane: error, " + expected);
    }
}

// Unknown words of a node, a transform or a camera are reported on request, those of vectors,
// matrices and rotations in any case. For "customProperty.joy" the message names the first word,
// not the missing key. The last four paths give no address and no message.
INSTANTIATE_TEST_SUITE_P(ZDRModelDescription, UnknownKeyPath,
    testing::Values(MessageCase{"m11", "_ZDRModelPathResolveNode unknown path m11", ""},
        MessageCase{"filters", "_ZDRModelPathResolveNode unknown path filters", ""},
        MessageCase{"transform.x", "_ZDRModelPathResolveTransform unknown path x", ""},
        MessageCase{"camera.blue", "_ZDRModelPathResolveCamera unknown path blue", ""},
        MessageCase{
            "customProperty.joy", "_ZDRModelPathResolveNode unknown path customProperty", ""},
        MessageCase{"position.w", "", "_ZDRModelPathResolveVector3 unknown path w"},
        MessageCase{"transform.matrix.m51", "", "_ZDRModelPathResolveMatrix unknown path m51"},
        MessageCase{"rotation.blue", "", "_ZDRModelPathResolveRotation unknown path blue"},
        MessageCase{"rotation.quaternion.r", "", "_ZDRModelPathResolveVector4 unknown path r"},
        MessageCase{"attributes", "", ""}, MessageCase{"geometry.firstMaterial", "", ""},
        MessageCase{"light.color", "", ""}, MessageCase{"", "", ""}),
    [](const auto& info) { return HBFormat("Case%d", info.index); });

// The stranger has the same ID as the child but is not in the tree of the node, so the address
// tells which of the two was found.
TEST(ZDRModelDescription, BeginsAtTheEntityThatAPathNames)
{
    KeyPathWorld world;
    auto stranger = ZDRNodeCreate();
    ZDRNodeSetID(stranger, "arm.1"_hb);
    auto path = HBArrayCreate({"/arm.1"_hb, "alpha"_hb});
    auto find = [&](ZDRLibrary* library) {
        return ZDRHBTypeGetModelInfoAtSplittedPath(world.node, path, library, false).address;
    };
    EXPECT_EQ(find(nullptr), &world.child->opacity);
    auto library = ZDRLibraryCreate();
    // A library without a matching entry changes nothing: the child is still found below the node.
    EXPECT_EQ(find(library), &world.child->opacity);
    ZDRLibraryAddEntry(library, stranger);
    // Once the library has an entry with this ID, it goes before the child.
    EXPECT_EQ(find(library), &stranger->opacity);
}

TEST(ZDRModelDescription, KnowsNothingOfTypesWithoutWords)
{
    LogLines log;
    EXPECT_EQ(ZDRHBTypeGetModelInfoAtPath("text"_hb, "alpha"_hb).address, nullptr);
    // The lookup leaves out the argument for logging and still writes one line.
    ASSERT_EQ(log.take().size(), 1u);
    // Without an object there is no description at all, rather than one with a null address.
    EXPECT_EQ(ZDRHBTypeCopyModelInfoAtPath(nullptr, "alpha"_hb), nullptr);
}

TEST(ZDRModelDescription, FindsValuesOfArraysByNumber)
{
    auto accessor = ZDRSourceAccessorCreate(kZDRBaseTypeFloat, 1, 3, 0, 0);
    auto weights = ZDRGenericSourceCreateMutable(accessor, true);
    // Accessor and source refer to each other: the source is created from the accessor, which
    // learns of its source only now.
    ZDRSourceAccessorSetSource(accessor, weights);
    auto first = reinterpret_cast<const float*>(ZDRGenericSourceGetData(weights)->bytes());
    struct {
        const char* path;
        const float* address;
    } cases[] = {{"weights", first}, {"weights[2]", first + 2}, {"(1)", first + 1},
        {"2", first + 2}, {"[3]", nullptr}, {"[-1]", nullptr}};
    // With three values the numbers 0 to 2 are valid, in brackets, in parentheses or bare. "[3]"
    // is one past the end and "[-1]" lies before the start, and both give null instead of an
    // address outside the data.
    for (auto [path, address] : cases) {
        EXPECT_EQ(ZDRHBTypeGetModelInfoAtPath(weights, HBStringCreate(path).get()).address, address)
            << path;
    }
}

TEST(ZDRModelTarget, KnowsWhichNumbersAreAngles)
{
    auto node = ZDRNodeCreate();
    struct {
        const char* path;
        bool isAngle;
        // 4 for a whole axisAngle and 1 in the other rows, also in those that are no angle.
        int32_t kind;
    } cases[] = {{"rotation.axisAngle", true, 4}, {"rotation.w", true, 1}, {"rotation.x", false, 1},
        {"rotation.euler.y", true, 1}, {"rotation.euler", true, 1},
        {"rotation.quaternion", false, 1}, {"scale", false, 1}, {"alpha", false, 1}};
    for (auto [path, isAngle, expected] : cases) {
        ZDRModelInfo found = ZDRHBTypeGetModelInfoAtPath(node, HBStringCreate(path).get());
        // Starts at 0, which no row expects, so the test notices if the call leaves it unwritten.
        int32_t kind = 0;
        auto target = ZDRModelTargetCreateWithModelDescription(&found);
        EXPECT_EQ(ZDRModelTargetsARotationAngle(target, &kind), isAngle) << path;
        EXPECT_EQ(kind, expected) << path;
    }
}
