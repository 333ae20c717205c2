// Transforms in scene archives.

#include "ZandorRuntime/Core/ZDRTransformsInternal.h"
#include "ZandorRuntime/Foundation/ZDRError.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

// Beside the matrix, which older readers take alone.
static void writeDecomposition(ZDRTransforms* transforms, HBMutableDictionary* list)
{
    ZDRVector3 position;
    ZDRTransformsGetPosition(transforms, &position);
    auto axisAngle = ZDRVector4CopyPropertyList(&ZDRTransformsGetAxisAngleRotation(transforms));
    list->set("position"_hb, ZDRVector3CopyPropertyList(&position));
    list->set("scale"_hb, ZDRVector3CopyPropertyList(&ZDRTransformsGetScale(transforms)));
    // The key inside names the form, which is how readRotation tells them apart. That the outer
    // key is there at all tells readMatrix that position, scale and rotation were written beside
    // the matrix.
    list->set("rotation"_hb, HBDictionaryCreate({{"axisAngle"_hb, axisAngle}}));
}

HBRef<HBObject> ZDRTransformsCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error)
{
    auto transforms = static_cast<ZDRTransforms*>(object);
    auto list = HBMutableDictionaryCreate();
    list->set(
        "matrix4x4"_hb, ZDRMatrix4x4CopyPropertyList(&ZDRTransformsGetTransformMatrix(transforms)));
    // A flat scale such as (1, 0, 1) leaves a matrix from which the rotation can't be told again,
    // so the parts are written as well. Otherwise the list does without them.
    if (!ZDRTransformsPartsAreInMatrix(transforms))
        writeDecomposition(transforms, list);
    // The matrix above is the local one, without the pivot. The pivot is written by this same
    // function, so it gets parts or a pivot of its own where needed.
    if (transforms->pivot) {
        list->set("pivot"_hb,
            ZDRTransformsCopyPropertyList(transforms->pivot->transforms, library, options, error));
    }
    return list;
}

namespace {

// What the readers of archived values get beside the value.
struct Reading {
    HBDictionary* options;
    // May be null. An error that a nested reader has left here is kept.
    HBRef<HBError>* error;
};

// One way to archive a rotation: its key, what to log when the value can't be read, and a reader
// that sets the rotation only on success.
struct RotationForm {
    HBString* key;
    const char* failure;
    bool (*read)(ZDRTransforms* transforms, HBObject* value, const Reading& reading);
};

} // namespace

static bool readQuaternion(ZDRTransforms* transforms, HBObject* value, const Reading& reading)
{
    ZDRVector4 rotation{0, 0, 0, 1};
    if (!ZDRVector4InitWithPropertyList(&rotation, value, reading.options, reading.error))
        return false;
    auto [x, y, z, w] = rotation;
    ZDRTransformsSetQuaternionRotation(transforms, {x, y, z, w});
    return true;
}

static bool readEuler(ZDRTransforms* transforms, HBObject* value, const Reading& reading)
{
    ZDRVector3 angles;
    if (!ZDRVector3InitWithPropertyList(&angles, value, reading.options, reading.error))
        return false;
    ZDRTransformsSetEulerRotation(transforms, angles);
    return true;
}

static bool readAxisAngle(ZDRTransforms* transforms, HBObject* value, const Reading& reading)
{
    ZDRVector4 rotation;
    if (!ZDRVector4InitWithPropertyList(&rotation, value, reading.options, reading.error))
        return false;
    ZDRTransformsSetAxisAngleRotation(transforms, rotation);
    return true;
}

static bool readRotationMatrix(ZDRTransforms* transforms, HBObject* value, const Reading& reading)
{
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    if (!ZDRMatrix4x4InitWithPropertyList(&matrix, value, reading.options, reading.error))
        return false;
    // Only the rotation drawn from the matrix is kept, as a quaternion.
    ZDRQuaternion rotation;
    ZDRMatrix4x4GetRotation(matrix, &rotation);
    ZDRTransformsSetQuaternionRotation(transforms, rotation);
    return true;
}

// The first key of the table that is present decides. With both "euler" and "axisAngle" in the
// list the Euler angles are taken, and if they can't be read the result is false: the axis and
// angle are not tried.
static bool readRotation(
    ZDRTransforms* transforms, const HBDictionary* list, const Reading& reading)
{
    static const RotationForm forms[] = {
        {"quaternion"_hb, "Could not read a quaternion", readQuaternion},
        {"euler"_hb, "Could not read Euler", readEuler},
        {"axisAngle"_hb, "Could not read the axis angle", readAxisAngle},
        {"matrix4x4"_hb, "Could not read a matrix", readRotationMatrix},
    };
    for (const RotationForm& form : forms) {
        HBObject* value = list->get(form.key);
        if (!value)
            continue;
        if (form.read(transforms, value, reading))
            return true;
        ZDRLogErr(form.failure);
        return false;
    }
    ZDRLogErr("No data present to deserialize a rotation (serialized data : %@)", list);
    return false;
}

static bool readVector(
    ZDRVector3* vector, HBString* key, const HBDictionary* list, const Reading& reading)
{
    HBObject* value = list->get(key);
    return value && ZDRVector3InitWithPropertyList(vector, value, reading.options, reading.error);
}

// The rotation comes last in the condition, as its reader sets it at once. Position and scale wait
// until it has succeeded, so a failure sets none of the three.
static bool readDecomposition(
    ZDRTransforms* transforms, const HBDictionary* list, const Reading& reading)
{
    ZDRVector3 position, scale{1, 1, 1};
    auto rotation = list->get<HBDictionary>("rotation"_hb);
    if (readVector(&position, "position"_hb, list, reading)
        && readVector(&scale, "scale"_hb, list, reading) && rotation
        && readRotation(transforms, rotation, reading)) {
        ZDRTransformsSetPosition(transforms, position);
        ZDRTransformsSetScale(transforms, scale);
        return true;
    }
    ZDRLogErr("Could not read a transform, position, scale and rotation have to be present "
              "(serializedData: %@)",
        list);
    // A missing key gives no error by itself, so one is made here, but not over what a reader has
    // reported.
    if (reading.error && !*reading.error)
        *reading.error = ZDRSceneSourceCreateMalformedDocumentError(false);
    return false;
}

static bool readMatrix(ZDRTransforms* transforms, const HBDictionary* list, const Reading& reading)
{
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    if (!ZDRMatrix4x4InitWithPropertyList(
            &matrix, list->get("matrix4x4"_hb), reading.options, reading.error)) {
        ZDRLogErr("Could not read a matrix (serializedData: %@)", list);
        return false;
    }
    bool hasParts = list->contains("rotation"_hb);
    // The parts have to come before the matrix: their setters make the matrix follow from them,
    // while ZDRTransformsSetMatrixOfParts keeps rotation and scale as just read and puts back the
    // archived matrix, shear included. Its elements 12 to 14 thereby replace the position that was
    // read.
    if (hasParts && !readDecomposition(transforms, list, reading))
        return false;
    (hasParts ? ZDRTransformsSetMatrixOfParts : ZDRTransformsSetTransformMatrix)(
        transforms, matrix);
    return true;
}

bool ZDRTransformsInitWithPropertyList(
    HBObject* object, HBObject* value, HBDictionary* options, HBRef<HBError>* error)
{
    auto list = HBCast<HBDictionary>(value);
    if (!list)
        return false;
    auto read = ZDRTransformsCreate(); // so that a bad list changes nothing
    // With a matrix the parts are optional; without one, position, scale and rotation all have to
    // be there.
    bool isMatrix = list->contains("matrix4x4"_hb);
    if (!(isMatrix ? readMatrix : readDecomposition)(read, list, {options, error}))
        return false;

    // Read in full before the object is touched, since a pivot that can't be read makes the whole
    // list fail.
    HBRef<ZDRTransforms> pivot;
    if (HBObject* archivedPivot = list->get("pivot"_hb)) {
        pivot = ZDRTransformsCreate();
        if (!ZDRTransformsInitWithPropertyList(pivot, archivedPivot, options, error)) {
            ZDRLogErr("Could not read the pivot (serializedData: %@)", list);
            return false;
        }
    }
    auto transforms = static_cast<ZDRTransforms*>(object);
    ZDRTransformsCopy(read, transforms);
    // Null when the list has no pivot, which removes one that the object had before.
    ZDRTransformsSetPivot(transforms, pivot); // tells the observer
    return true;
}
