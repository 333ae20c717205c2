/*
 * Keeps a node's transformation elements in a vector, in the order of appending, with a dictionary
 * beside it for those that come with an identifier, and multiplies them into one matrix.
 */
#include "ZandorIO/collada/ZDRTransformsArray.h"

#include "ZandorRuntime/Math/ZDRMatrix4x4.h"

constinit HBClass kZDRTransformsArrayContextClass{
    .name = "ZDRTransformsArray",
    .create = HBCreateInstance<ZDRTransformsArray>,
};

uint32_t ZDRTransformsArrayGetTypeID()
{
    return ZDRTypeRegister(kZDRTransformsArrayContextClass);
}

HBRef<ZDRTransformsArray> ZDRTransformsArrayCreate()
{
    return HBCreate<ZDRTransformsArray>();
}

void ZDRTransformsArrayAppendTransforms(
    ZDRTransformsArray* array, ZDRTransforms* transforms, HBString* identifier)
{
    array->transforms.push_back(transforms);
    // An element without an identifier, or with one already taken, is still in the vector and
    // still counts in the matrix.
    if (identifier)
        array->transformsByIdentifier->setIfAbsent(identifier, transforms);
}

ZDRTransforms* ZDRTransformsArrayGetTransformsWithIdentifier(
    const ZDRTransformsArray* array, const HBString* identifier)
{
    return array->transformsByIdentifier->get<ZDRTransforms>(identifier);
}

ZDRTransforms* ZDRTransformsArrayGetTransformsAtIndex(
    const ZDRTransformsArray* array, int64_t index)
{
    return array->transforms[size_t(index)];
}

int64_t ZDRTransformsArrayGetTransformsCount(const ZDRTransformsArray* array)
{
    return int64_t(array->transforms.size());
}

ZDRMatrix4x4 ZDRTransformsArrayEval(const ZDRTransformsArray* array)
{
    // Each element goes in front of the product so far: A, B gives Mult(B, Mult(A, identity)). An
    // empty array gives the identity.
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    for (const auto& transforms : array->transforms) {
        ZDRMatrix4x4 product;
        ZDRMatrix4x4Mult(ZDRTransformsGetMatrix(transforms), matrix, &product);
        matrix = product;
    }
    return matrix;
}
