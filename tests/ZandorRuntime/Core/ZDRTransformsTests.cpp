/*
 * Checks that the matrix of a transform and its parts, which are position, scale and three forms
 * of rotation, stay in step however they are written: by setter, by raw address or from an
 * archive. Most tests write one form and read the others, using a quarter turn about Z as the
 * common example. Others cover the pivot, what an archive must hold beyond the matrix, and
 * matrices that are flat or reduced to a line. The end turns to bounding spheres and to the stack
 * of transforms.
 */
#include "ZandorRuntime/Core/ZDRTransforms.h"

#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRTransformsStack.h"
#include "ZandorRuntime/Math/ZDRFrustum.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

static constexpr double kQuarterTurn = M_PI / 2; // about Z: x goes to y
static const double kSine = std::sqrt(0.5);

static ZDRMatrix4x4 translation(double x, double y, double z)
{
    ZDRMatrix4x4 matrix;
    ZDRMatrix4x4MakeTranslation(&matrix, {x, y, z});
    return matrix;
}

// The translation stands in the last four numbers of a matrix, after the three axes.
static ZDRVector3 positionOf(const ZDRMatrix4x4& matrix)
{
    return {matrix.m[12], matrix.m[13], matrix.m[14]};
}

// Compares as many numbers as b has, so a must point to at least that many. Callers pass the
// address of x and rely on y, z and w following it in memory. A NaN is near nothing, since its
// comparison is false.
static bool isNear(const double* a, std::initializer_list<double> b)
{
    return std::equal(
        b.begin(), b.end(), a, [](double x, double y) { return std::fabs(x - y) < 1e-7; });
}

// Position (1, 2, 3), scale (1, 2, 3) and a quarter turn about Z.
static const ZDRMatrix4x4 kMatrix{{0, 1, 0, 0, -2, 0, 0, 0, 0, 0, 3, 0, 1, 2, 3, 1}};
// A quaternion holds half the angle: for a quarter turn, the sine and the cosine of 45 degrees are
// both the root of 0.5. The order is x, y, z, w.
static const ZDRQuaternion kQuaternion{0, 0, kSine, kSine};
static const ZDRVector4 kAxisAngle{0, 0, 1, kQuarterTurn};
static const ZDRVector3 kEuler{0, 0, kQuarterTurn};

namespace {

struct WrittenForm {
    const char* name;
    void (*write)(ZDRTransforms*);
};

class TransformsForms : public testing::TestWithParam<WrittenForm> { };

} // namespace

TEST_P(TransformsForms, ReadBackAsEveryOther)
{
    // Each reading order, since a getter leaves its form up to date for the next.
    for (int first = 0; first < 4; first++) {
        auto t = ZDRTransformsCreate();
        // Position and scale are set before the form under test, so writing a rotation has to keep
        // them. The matrix cases replace them with the same values.
        ZDRTransformsSetPosition(t, {1, 2, 3});
        ZDRTransformsSetScale(t, {1, 2, 3});
        GetParam().write(t);
        // Goes once round the four forms from a different start each time: with first at 2, the
        // order is 2, 3, 0, 1.
        for (int form = first; form < first + 4; form++) {
            switch (form % 4) {
            case 0:
                EXPECT_TRUE(isNear(ZDRTransformsGetMatrix(t).m,
                    {0, 1, 0, 0, -2, 0, 0, 0, 0, 0, 3, 0, 1, 2, 3, 1}));
                break;
            case 1:
                EXPECT_TRUE(
                    isNear(&ZDRTransformsGetQuaternionRotation(t).x, {0, 0, 0.7071068, 0.7071068}));
                break;
            case 2:
                EXPECT_TRUE(isNear(&ZDRTransformsGetAxisAngleRotation(t).x, {0, 0, 1, 1.5707963}));
                break;
            case 3:
                EXPECT_TRUE(isNear(&ZDRTransformsGetEulerRotation(t).x, {0, 0, 1.5707963}));
            }
        }
        EXPECT_TRUE(isNear(&ZDRTransformsGetScale(t).x, {1, 2, 3}));
    }
}

// Writes a part the way an animation by address would, through ZDRSetValue and not its setter. The
// transform has to conclude from the address alone which form changed and which ones are now out
// of date.
template <class T>
static void writeByAddress(ZDRTransforms* t, T ZDRTransforms::Parts::*member, T value)
{
    ZDRSetValue(t, &(ZDRTransformsGetParts(t)->*member), &value, sizeof value);
}

INSTANTIATE_TEST_SUITE_P(ZDRTransforms, TransformsForms,
    testing::Values(
        WrittenForm{"Matrix", [](auto t) { ZDRTransformsSetTransformMatrix(t, kMatrix); }},
        WrittenForm{
            "Quaternion", [](auto t) { ZDRTransformsSetQuaternionRotation(t, kQuaternion); }},
        WrittenForm{"AxisAngle", [](auto t) { ZDRTransformsSetAxisAngleRotation(t, kAxisAngle); }},
        WrittenForm{"Euler", [](auto t) { ZDRTransformsSetEulerRotation(t, kEuler); }},
        WrittenForm{"MatrixByAddress",
            [](auto t) { ZDRSetValue(t, &t->matrix, &kMatrix, sizeof kMatrix); }},
        WrittenForm{"QuaternionByAddress",
            [](auto t) { writeByAddress(t, &ZDRTransforms::Parts::quaternion, kQuaternion); }},
        WrittenForm{"AxisAngleByAddress",
            [](auto t) { writeByAddress(t, &ZDRTransforms::Parts::axisAngle, kAxisAngle); }},
        WrittenForm{"EulerByAddress",
            [](auto t) { writeByAddress(t, &ZDRTransforms::Parts::euler, kEuler); }},
        WrittenForm{"ComponentsByAddress",
            [](auto t) { // one number at a time: the others must be up to date
                ZDRTransformsSetEulerRotation(t, {0, 0, 1});
                // Only the angle is written here. The axis (0, 0, 1) has to be worked out from the
                // Euler angles before the write, or the new angle would meet an outdated axis.
                ZDRSetValue(t, &t->parts->axisAngle.w, &kAxisAngle.w, sizeof(double));
            }}),
    [](const auto& info) { return info.param.name; });

TEST(ZDRTransforms, ChangesOfThePositionKeepTheRotation)
{
    auto t = ZDRTransformsCreate();
    ZDRTransformsSetEulerRotation(t, kEuler);
    double x = 5;
    // Writes x alone by its address. The setter on the next line then changes y as well, and
    // neither may touch the rotation.
    ZDRSetValue(t, ZDRTransformGetPositionVirtualAddress(t, 0), &x, sizeof x);
    ZDRTransformsSetPosition(t, {x, 1, 0});
    // The comparison is exact on purpose: angles worked out again from the matrix could differ by
    // rounding.
    EXPECT_EQ(ZDRTransformsGetEulerRotation(t), kEuler);
    EXPECT_EQ(positionOf(ZDRTransformsGetMatrix(t)), (ZDRVector3{5, 1, 0}));
}

TEST(ZDRTransforms, TellsWhichMembersChangeTogether)
{
    auto t = ZDRTransformsCreate();
    double* position = ZDRTransformGetPositionVirtualAddress(t, 0);
    ZDRTransforms::Parts* parts = ZDRTransformsGetParts(t);
    // Members are linked when writing one also changes the other or its neighbours. That holds
    // within the position, among the forms of the rotation, and between the matrix and the parts,
    // but not between position, scale and rotation.
    EXPECT_TRUE(ZDRValuesAreLinked(t, position, position + 2));
    EXPECT_TRUE(ZDRValuesAreLinked(t, &parts->quaternion, &parts->euler.z));
    EXPECT_TRUE(ZDRValuesAreLinked(t, &t->matrix.m[5], &parts->scale));
    EXPECT_FALSE(ZDRValuesAreLinked(t, position, &parts->scale));
    EXPECT_FALSE(ZDRValuesAreLinked(t, &parts->scale, &parts->quaternion));
    // The matrix and the Euler angles give the same group, 1, although they lie in different
    // places. The flags give 0.
    EXPECT_EQ(ZDRGetValueSharedGroup(t, &t->matrix), 1);
    EXPECT_EQ(ZDRGetValueSharedGroup(t, &parts->euler.z), 1);
    EXPECT_EQ(ZDRGetValueSharedGroup(t, &t->flags), 0);
}

TEST(ZDRTransforms, TurnAboutTheirPivotWhileTheyHaveOne)
{
    auto node = ZDRNodeCreate();
    ZDRTransforms* t = ZDRNodeGetTransform(node);
    ZDRTransformsSetEulerRotation(t, kEuler);
    auto pivot = ZDRTransformsCreate();
    ZDRTransformsSetPosition(pivot, {1, 0, 0});
    // Looks at the transform's own matrix and at the world matrix of the node, so a stored world
    // matrix must notice the changes of the pivot too.
    auto expectTranslation = [&](double x, double y, double z) {
        EXPECT_TRUE(isNear(&ZDRTransformsGetMatrix(t).m[12], {x, y, z}));
        EXPECT_TRUE(isNear(&ZDRNodeGetWorldMatrix(node).m[12], {x, y, z}));
    };
    ZDRTransformsSetPivot(t, pivot);
    // The pivot is taken off before the turn: the origin goes to (-1, 0, 0), and the quarter turn
    // takes that to (0, -1, 0). Nothing is added back afterwards.
    expectTranslation(0, -1, 0);
    ZDRTransformsSetPivot(t, nullptr);
    expectTranslation(0, 0, 0);
    ZDRTransformsSetPivot(t, pivot);
    expectTranslation(0, -1, 0);
    // Here the pivot object itself changes and is not set again, and the transform using it has to
    // follow.
    ZDRTransformsSetPosition(pivot, {2, 0, 0});
    expectTranslation(0, -2, 0);
    // Without an inverse there is nothing to take off, and the result is the same as with no
    // pivot.
    ZDRTransformsSetTransformMatrix(pivot, {}); // has no inverse
    expectTranslation(0, 0, 0);
}

TEST(ZDRTransforms, ReadPositionScaleAndRotationFromArchives)
{
    // Reads the list as a vector in place, so it must hold at least three numbers.
    auto numbers = [](std::initializer_list<double> values) {
        return ZDRVector3CopyPropertyList(reinterpret_cast<const ZDRVector3*>(values.begin()));
    };
    auto euler = numbers({0, 0, kQuarterTurn});
    auto rotation = HBDictionaryCreate({{"euler"_hb, euler}});
    auto vector = numbers({1, 2, 3});
    auto list = HBDictionaryCreate(
        {{"position"_hb, vector}, {"scale"_hb, vector}, {"rotation"_hb, rotation}});
    auto t = ZDRTransformsCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(t, list, nullptr, nullptr));
    EXPECT_TRUE(
        ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(ZDRTransformsGetMatrix(t), kMatrix, 1e-6));

    auto text = HBArrayCreate({"text"_hb});
    auto badEuler = HBDictionaryCreate({{"euler"_hb, text}});
    // Each of these replaces a single key in a list that is otherwise good, so a refusal can only
    // come from that key. Wrong types, null and errors inside a nested dictionary are all refused
    // with an error.
    const std::pair<HBString*, HBObject*> badValues[] = {{"position"_hb, text}, {"scale"_hb, text},
        {"scale"_hb, nullptr}, {"rotation"_hb, badEuler}, {"pivot"_hb, badEuler}};
    for (auto [key, value] : badValues) {
        auto bad = HBDictionaryCreateMutableCopy(list);
        bad->set(key, value);
        HBRef<HBError> error;
        EXPECT_FALSE(ZDRInitWithPropertyList(t, bad, nullptr, &error)) << key->text();
        EXPECT_TRUE(error) << key->text();
    }
    // The failed reading of a pivot must not leave a half-read one behind.
    EXPECT_FALSE(ZDRTransformsHasPivot(t));
}

TEST(ZDRTransforms, SurviveTheirOwnArchive)
{
    auto t = ZDRTransformsCreate();
    ZDRTransformsSetTransformMatrix(t, kMatrix);
    ZDRTransformsSetPivotPosition(t, {4, 5, 6});
    auto list = ZDRCopyPropertyList(t, nullptr, nullptr, nullptr);
    auto read = ZDRTransformsCreate();
    ASSERT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
    // The matrix was set as a whole and must come back to the last bit, so nothing is compared by
    // nearness here.
    EXPECT_EQ(ZDRTransformsGetTransformMatrix(read), kMatrix);
    ASSERT_TRUE(ZDRTransformsHasPivot(read));
    EXPECT_EQ(*ZDRTransformsGetPivotMatrix(read), translation(4, 5, 6));
}

TEST(ZDRTransforms, KeepInArchivesWhatTheirMatrixDoesntTell)
{
    // A matrix does not tell which signs its scale had. Two negative axes look like a half turn,
    // so (-1, -1, 1) would come back positive and turned. A single one shows only that something
    // is mirrored, which is read as three negative axes, so (-1, -2, -3) needs no help but (-1, 1,
    // 1) does. The cases with zeros need more than the matrix as well.
    const std::pair<ZDRVector3, bool> cases[] = {{{1, 2, 3}, true}, {{-1, -2, -3}, true},
        {{0, 0, 0}, false}, {{2, 0, 2}, false}, {{-1, 1, 1}, false}, {{-1, -1, 1}, false}};
    for (auto [scale, isInMatrix] : cases) {
        auto t = ZDRTransformsCreate();
        ZDRTransformsSetPosition(t, {1, 2, 3});
        ZDRTransformsSetScale(t, scale);
        ZDRTransformsSetAxisAngleRotation(t, kAxisAngle);
        auto list = HBCast<HBDictionary>(ZDRCopyPropertyList(t, nullptr, nullptr, nullptr));
        EXPECT_TRUE(list->contains("matrix4x4"_hb)); // all that older readers know
        // One entry means the matrix alone. In the other cases the parts have to be written beside
        // it.
        EXPECT_EQ(list->count() == 1, isInMatrix) << scale.x << scale.y;
        auto read = ZDRTransformsCreate();
        ASSERT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
        EXPECT_TRUE(ZDRMatrix4x4IsApproximativelyEqualToMatrix4x4(
            ZDRTransformsGetMatrix(read), ZDRTransformsGetMatrix(t), 1e-6));
        EXPECT_TRUE(isNear(&ZDRTransformsGetScale(read).x, {scale.x, scale.y, scale.z}));
        EXPECT_TRUE(isNear(&ZDRTransformsGetAxisAngleRotation(read).x, {0, 0, 1, kQuarterTurn}));
    }
}

// An animation of the angle alone needs the axis that was set.
TEST(ZDRTransforms, KeepInArchivesWhatTheyTurnAbout)
{
    // The bool tells whether the matrix alone brings the same axis and angle back. At angle 0 the
    // axis Y is lost, 7 is more than a full turn and would lose it, and -1 about Y could as well
    // be 1 about the opposite axis. About Y, 2.8 and 4 come back as they were, while 2.8 about the
    // opposite of Y does not.
    const std::pair<ZDRVector4, bool> cases[] = {{{0, 0, 0, 0}, true}, {{0, 1, 0, 1}, true},
        {{0, 1, 0, 0}, false}, {{0, 1, 0, -1}, false}, {{0, 1, 0, 4}, true}, {{0, 1, 0, 7}, false},
        {{0, 1, 0, 2.8}, true}, {{0, -1, 0, 2.8}, false}};
    for (const auto& [turn, isInMatrix] : cases) {
        auto t = ZDRTransformsCreate();
        ZDRTransformsSetAxisAngleRotation(t, turn);
        auto list = HBCast<HBDictionary>(ZDRCopyPropertyList(t, nullptr, nullptr, nullptr));
        EXPECT_EQ(list->count() == 1, isInMatrix) << turn.w;
        auto read = ZDRTransformsCreate();
        ASSERT_TRUE(ZDRInitWithPropertyList(read, list, nullptr, nullptr));
        // Whatever the archive had to hold for it, the very numbers that were set must come back,
        // not just an equal turn.
        EXPECT_TRUE(
            isNear(&ZDRTransformsGetAxisAngleRotation(read).x, {turn.x, turn.y, turn.z, turn.w}));
    }
}

TEST(ZDRTransforms, KnowHowSomethingFlatIsTurned)
{
    for (int side = 0; side < 3; side++) {
        ZDRMatrix4x4 flat = kMatrix;
        // Sets one of the three axes to zero. The two that are left still fix the rotation, as the
        // third must stand at right angles to them, so only the scale of that side becomes 0.
        std::fill_n(&flat.m[4 * side], 3, 0);
        double scale[] = {1, 2, 3};
        scale[side] = 0;
        auto t = ZDRTransformsCreate();
        ZDRTransformsSetTransformMatrix(t, flat);
        EXPECT_TRUE(isNear(&ZDRTransformsGetScale(t).x, {scale[0], scale[1], scale[2]})) << side;
        EXPECT_TRUE(isNear(&ZDRTransformsGetAxisAngleRotation(t).x, {0, 0, 1, kQuarterTurn}))
            << side;
    }
}

TEST(ZDRTransforms, KnowWhereALineLeads)
{
    for (int side = 0; side < 3; side++) {
        // The ends include both directions along an axis, so that for some sides the line points
        // exactly against the axis it belongs to.
        for (const ZDRVector3& end : {ZDRVector3{1, -2, 3}, {0, 0, 2}, {0, 0, -2}, {-1, 0, 0}}) {
            ZDRMatrix4x4 line{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
            std::copy_n(&end.x, 3, &line.m[4 * side]);
            auto t = ZDRTransformsCreate();
            ZDRTransformsSetTransformMatrix(t, line);
            ZDRVector3 scale = ZDRTransformsGetScale(t);
            // One axis does not fix a rotation, so the test asks for no particular one. Setting
            // the scale makes the matrix out of the parts again, and the line must then be twice
            // as long in the same direction. That fails if the chosen rotation does not lead to
            // its end.
            ZDRTransformsSetScale(t, scale * 2);
            EXPECT_TRUE(isNear(
                &ZDRTransformsGetTransformMatrix(t).m[4 * side], {end.x * 2, end.y * 2, end.z * 2}))
                << side << end.x << end.z;
        }
    }
}

TEST(ZDRTransforms, ScaleSpheresByTheirLargestAxis)
{
    auto t = ZDRTransformsCreate();
    ZDRTransformsSetScale(t, {1, 3, 2});
    ZDRTransformsSetPosition(t, {1, 0, 0});
    ZDRSphere sphere{{0, 0, 0}, 1};
    // The sphere is input and output at once. With the scale (1, 3, 2) the radius becomes 3, the
    // largest of them, and the centre moves with the position.
    ZDRTransformBoundingSphere(sphere, t, &sphere);
    EXPECT_EQ(sphere, (ZDRSphere{{1, 0, 0}, 3}));

    // The cube from -4 to 4.
    const ZDRPlane planes[6] = {
        {-1, 0, 0, 4}, {1, 0, 0, 4}, {0, 1, 0, 4}, {0, -1, 0, 4}, {0, 0, 1, 4}, {0, 0, -1, 4}};
    const ZDRSphere unit{{0, 0, 0}, 1};
    // Goes in and out: the plane numbered here is a hint for the test, and a rejection leaves the
    // number of its own plane behind.
    int hint = 3;
    // Still at x = 1 with radius 3, the sphere reaches from -2 to 4. Touching the plane at 4 from
    // within counts as inside.
    EXPECT_EQ(ZDRGetBoundingSphereRelativePositionAgainstFrustum(unit, t, planes, &hint),
        kZDRFrustumInside);
    // Now it reaches from -1 to 5 and crosses the plane at 4.
    ZDRTransformsSetPosition(t, {2, 0, 0});
    EXPECT_EQ(ZDRGetBoundingSphereRelativePositionAgainstFrustum(unit, t, planes, &hint),
        kZDRFrustumIntersects);
    // From -10 to -4 it only touches the cube from outside, which counts as outside. The plane
    // that rejects it is {1, 0, 0, 4}, number 1, as the hint tells afterwards.
    ZDRTransformsSetPosition(t, {-7, 0, 0});
    EXPECT_EQ(ZDRGetBoundingSphereRelativePositionAgainstFrustum(unit, t, planes, &hint),
        kZDRFrustumOutside);
    EXPECT_EQ(hint, 1);
}

TEST(ZDRTransformsStack, RestoresTheOuterSpaceAfterAPop)
{
    auto stack = ZDRTransformsStackCreate();
    ZDRTransformsStackMultMatrix4x4(stack, translation(1, 0, 0));
    ZDRTransformsStackPush(stack);
    // The pointer is kept to show that a later push at the same depth hands out this object again.
    ZDRTransforms* inner = ZDRTransformsStackGetTransforms(stack);
    ZDRTransformsStackMultMatrix4x4(stack, translation(0, 1, 0));
    EXPECT_EQ(ZDRTransformsStackGetMatrix4x4(stack), translation(1, 1, 0));
    ZDRTransformsStackPop(stack);
    EXPECT_EQ(ZDRTransformsStackGetMatrix4x4(stack), translation(1, 0, 0));
    ZDRTransformsStackPush(stack);
    EXPECT_EQ(ZDRTransformsStackGetTransforms(stack), inner);
    // The reused transform must start from the outer matrix. If it kept its old content, (1, 1, 0)
    // would show up here.
    EXPECT_EQ(ZDRTransformsStackGetMatrix4x4(stack), translation(1, 0, 0));
    // Resets with one push still open. The next push then starts from the identity, so nothing of
    // the outer translation is left.
    ZDRTransformsStackReset(stack);
    ZDRTransformsStackPush(stack);
    EXPECT_EQ(ZDRTransformsStackGetMatrix4x4(stack), kZDRMatrix4x4Identity);
}
