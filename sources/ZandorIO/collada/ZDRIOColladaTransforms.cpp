/*
 * Turns the transform elements of a COLLADA node into an array with one entry for each, in
 * document order, and evaluates that array into the matrix of the scene's node. A reader per
 * element name fills fresh transforms and answers with a kind. Decomposition follows these kinds
 * to tell whether the elements fit one translation, rotation and scale; if they don't, the node's
 * transforms are marked as not animatable at the source.
 */
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorIO/collada/ZDRTransformsArray.h"
#include "ZandorRuntime/Core/ZDRNode.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using ZDRIOCollada::getNumbers;

// What an element does, in the order in which the parts of a node's own transform act.
enum Kind : int {
    // Decomposition compares these values, so their order matters. Translate, rotate about z,
    // rotate about x and scale are 1, 2, 4, 6 and fit; a scale before a translate is 6, 1 and does
    // not.
    kNothing = 0,
    kTranslation = 1,
    kRotationAboutZ = 2,
    kRotationAboutY = 3,
    kRotationAboutX = 4,
    kRotation = 5, // about any other axis
    kScale = 6,
    kMatrix = 7,
    kOther = 8, // nothing that one part of a transform could hold
};

// None, after an error line, unless the element has that many numbers.
static std::vector<double> readNumbers(daeElement* element, size_t count, const char* error)
{
    // Too many numbers are refused just as too few. The readers then leave the transforms as they
    // were created.
    auto numbers = getNumbers(element);
    if (numbers.size() == count)
        return numbers;
    ZDRIOLogErr("%s", error);
    return {};
}

static Kind readTranslation(daeElement* element, ZDRTransforms* transforms)
{
    auto v = readNumbers(element, 3,
        "Found a translate element without three associated floats; please ensure the document has "
        "been checked for consistency");
    if (!v.empty())
        ZDRTransformsSetPosition(transforms, {v[0], v[1], v[2]});
    return kTranslation;
}

static Kind readRotation(daeElement* element, ZDRTransforms* transforms)
{
    auto v = readNumbers(element, 4,
        "Found a Rotate element without the 4 required floats, please ensure the document has been "
        "checked for coherency");
    if (v.empty())
        return kRotation;
    // Degrees in the document, radians here: 90 becomes about 1.571.
    double angle = v[3] * std::numbers::pi / 180;
    if (angle != 0)
        ZDRTransformsSetAxisAngleRotation(transforms, {v[0], v[1], v[2], angle});
    // From half a turn on, the orientation no longer tells the angle: 270 degrees end up where -90
    // do. An animation between such angles needs the element itself.
    if (std::abs(angle) >= std::numbers::pi)
        return kOther;
    ZDRVector3 axis{v[0], v[1], v[2]};
    // Only the exact unit axes count. A turn about 0 0 -1 or 0 0 2 is a kRotation.
    return axis == ZDRVector3{0, 0, 1} ? kRotationAboutZ
        : axis == ZDRVector3{0, 1, 0}  ? kRotationAboutY
        : axis == ZDRVector3{1, 0, 0}  ? kRotationAboutX
                                       : kRotation;
}

static Kind readScale(daeElement* element, ZDRTransforms* transforms)
{
    auto v = readNumbers(element, 3,
        "Found a scale element without three associated floats; please ensure the document has "
        "been checked for consistency");
    if (!v.empty() && (v[0] != 1 || v[1] != 1 || v[2] != 1))
        ZDRTransformsSetScale(transforms, {v[0], v[1], v[2]});
    return kScale;
}

static Kind readMatrix(daeElement* element, ZDRTransforms* transforms)
{
    if (readNumbers(element, 16, "Found a matrix element without its 16 floats, ignoring it")
            .empty())
        return kMatrix;
    ZDRMatrix4x4 matrix;
    // Reads one matrix, whose 16 numbers have been counted above.
    ZDRIO_COLLADA_FillZDRMatrices4x4WithListOfFloats(
        &matrix, 1, static_cast<domMatrix*>(element)->getValue());
    ZDRMatrix4x4Reset4thColumn(&matrix);
    ZDRTransformsSetTransformMatrix(transforms, matrix);
    return kMatrix;
}

static Kind readLookAt(daeElement* element, ZDRTransforms* transforms)
{
    auto v = readNumbers(element, 9, "Found a lookat element without its 9 floats, ignoring it");
    if (v.empty())
        return kOther;
    ZDRVector3 eye{v[0], v[1], v[2]}, target{v[3], v[4], v[5]}, up{v[6], v[7], v[8]}, side;
    ZDRVector3 view = target - eye;
    ZDRVector3Normalize(&view);
    ZDRVector3Normalize(&up);
    ZDRVector3CrossProduct(view, up, &side);
    // Written as a negation so that a length that is not a number is caught as well as 0, which
    // comes from an eye that lies on its target.
    if (!(ZDRVector3Length(view) > 0)) {
        ZDRIOLogErr("Found a lookat element without a direction, taking its place only");
        ZDRTransformsSetPosition(transforms, eye);
        return kOther;
    }
    // The up vector need not be square to the view. Where it lies along it, as above a map, x stays
    // on the right.
    if (!(ZDRVector3Length(side) > 1e-9))
        side = std::abs(view.x) < 0.9 ? ZDRVector3{1, 0, 0} : ZDRVector3{0, -1, 0};
    // Makes up square to the view. A view along 0 0 -1 with the side 1 0 0 gives 0 1 0.
    ZDRVector3CrossProduct(side, view, &up);
    ZDRMatrix4x4 toView, matrix = kZDRMatrix4x4Identity;
    ZDRMatrix4x4MakeLookAt(&toView, eye, target, up);
    // The look-at matrix leads into the space of the eye. The node needs the way back, which
    // places it at the eye.
    ZDRMatrix4x4Invert(toView, &matrix);
    ZDRTransformsSetTransformMatrix(transforms, matrix);
    return kOther;
}

static Kind readSkew(daeElement*, ZDRTransforms*)
{
    ZDRIOLogWarn("We do not handle skew transforms yet");
    return kNothing;
}

namespace {

// Whether one translation, one rotation and one scale can stand for all elements. Three turns about
// z, y and x make one rotation, and so does a single one about any other axis.
class Decomposition {
public:
    void add(Kind kind)
    {
        // A turn about any other axis uses up the whole rotation, so no turn may come before it.
        // One after it fails already because its kind is not greater than the last.
        bool isSecondRotation = kind == kRotation && last >= kRotationAboutZ;
        bool isSecondMatrix = kind == kMatrix && last != kNothing;
        // Kinds have to rise strictly, which also refuses two of the same kind. A matrix has the
        // highest value that can pass, so it passes only alone. Once false, this stays false.
        isWhole = isWhole && kind != kOther && kind > last && !isSecondRotation && !isSecondMatrix;
        last = kind;
    }

    bool isWhole = true;

private:
    Kind last = kNothing;
};

} // namespace

HBRef<ZDRTransformsArray> ZDRIO_COLLADA_CreateTransformsArray(
    domNode* element, const ZDRIOColladaImport& import, bool* isDecomposable)
{
    static constexpr std::pair<std::string_view, Kind (*)(daeElement*, ZDRTransforms*)> kReaders[] =
        {{"translate", readTranslation}, {"rotate", readRotation}, {"scale", readScale},
            {"matrix", readMatrix}, {"lookat", readLookAt}, {"skew", readSkew}};
    auto array = ZDRTransformsArrayCreate();
    Decomposition decomposition;
    for (auto child : ZDRIOCollada::getChildren(element)) {
        auto reader = std::ranges::find(kReaders, std::string_view(child->getElementName()),
            [](const auto& entry) { return entry.first; });
        // A node's other children are no transforms and get no entry.
        if (reader == std::end(kReaders))
            continue;
        auto transforms = ZDRTransformsCreate();
        Kind kind = reader->second(child, transforms);
        // One that rests at nothing counts as soon as an animation moves it.
        bool counts = kind == kOther || !ZDRTransformsIsIdentity(transforms)
            || import.drivenElements.contains(child);
        // An element at rest doesn't spoil the order, but one of kOther counts even then, as a
        // rotation by 360 degrees does.
        if (kind != kNothing && counts)
            decomposition.add(kind);
        // Appended whether it counts or not, so that each element read keeps its place and its
        // sid.
        ZDRTransformsArrayAppendTransforms(array, transforms,
            ZDRIOCollada::copyText(ZDRIOCollada::getAttribute(child, "sid")).get());
    }
    if (isDecomposable)
        *isDecomposable = decomposition.isWhole;
    return array;
}

void ZDRIO_COLLADA_ReadNodeTransforms(
    domNode* element, ZDRNode* node, const ZDRIOColladaImport& import)
{
    bool isDecomposable;
    auto array = ZDRIO_COLLADA_CreateTransformsArray(element, import, &isDecomposable);
    auto transforms = ZDRNodeGetTransform(node);
    if (!isDecomposable)
        ZDRTransformsSetSourceIsNotAnimatable(transforms, true);
    // Without any transform element, the node's matrix is not touched.
    if (ZDRTransformsArrayGetTransformsCount(array))
        ZDRTransformsSetTransformMatrix(transforms, ZDRTransformsArrayEval(array));
}
