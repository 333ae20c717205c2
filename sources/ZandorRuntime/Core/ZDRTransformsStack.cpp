/*
 * Keeps a stack of matrices, one ZDRTransforms object in each place that has been used. A push
 * carries the current matrix into the new top, and the set and multiply functions then change that
 * top in place, so a pop brings back the matrix from before the push. The variants that take a
 * ZDRTransforms pass its matrix on to those that take a ZDRMatrix4x4. ZDRTransformsStackCreate
 * makes the first push itself, so a new stack has a top at once.
 */
#include "ZandorRuntime/Core/ZDRTransformsStack.h"

#include "ZandorRuntime/Foundation/ZDRStack.h"

constinit HBClass kZDRTransformsStackContextClass{
    .name = "ZDRTransformsStack", .create = HBCreateInstance<ZDRTransformsStack>};

uint32_t ZDRTransformsStackGetTypeID()
{
    return ZDRTypeRegister(kZDRTransformsStackContextClass);
}

HBRef<ZDRTransformsStack> ZDRTransformsStackCreate()
{
    auto stack = HBCreate<ZDRTransformsStack>();
    stack->stack = ZDRStackCreate(64, kHBTypeStackCallBacks);
    ZDRTransformsStackPush(stack);
    return stack;
}

void ZDRTransformsStackPush(ZDRTransformsStack* stack)
{
    // Must be read before the push, since the getter looks at the current top. It is null when
    // nothing has been pushed yet, and then there is no matrix to carry over.
    HBRef<ZDRTransforms> previous = ZDRTransformsStackGetTransforms(stack);
    ZDRStackPush(stack->stack);
    // A place used for the first time holds no object; one that was popped earlier still has its
    // own, which is overwritten below.
    if (!ZDRTransformsStackGetTransforms(stack))
        ZDRStackSetValue(stack->stack, ZDRTransformsCreate().get());
    if (previous)
        ZDRTransformsStackSetTransforms(stack, previous);
}

void ZDRTransformsStackPop(ZDRTransformsStack* stack)
{
    ZDRStackPop(stack->stack);
}

void ZDRTransformsStackReset(ZDRTransformsStack* stack)
{
    ZDRStackReset(stack->stack);
}

ZDRTransforms* ZDRTransformsStackGetTransforms(const ZDRTransformsStack* stack)
{
    return static_cast<ZDRTransforms*>(ZDRStackGetValue(stack->stack));
}

const ZDRMatrix4x4& ZDRTransformsStackGetMatrix4x4(const ZDRTransformsStack* stack)
{
    return ZDRTransformsGetMatrix(ZDRTransformsStackGetTransforms(stack));
}

void ZDRTransformsStackSetTransforms(ZDRTransformsStack* stack, ZDRTransforms* transforms)
{
    // Only the matrix goes over. The top keeps its own object, so later changes to the stack do
    // not reach the argument.
    ZDRTransformsStackSetMatrix4x4(stack, ZDRTransformsGetMatrix(transforms));
}

void ZDRTransformsStackSetMatrix4x4(ZDRTransformsStack* stack, const ZDRMatrix4x4& matrix)
{
    ZDRTransformsSetTransformMatrix(ZDRTransformsStackGetTransforms(stack), matrix);
}

void ZDRTransformsStackMultTransforms(ZDRTransformsStack* stack, ZDRTransforms* transforms)
{
    ZDRTransformsStackMultMatrix4x4(stack, ZDRTransformsGetMatrix(transforms));
}

void ZDRTransformsStackMultMatrix4x4(ZDRTransformsStack* stack, const ZDRMatrix4x4& matrix)
{
    ZDRTransforms* top = ZDRTransformsStackGetTransforms(stack);
    // Anything times an identity is itself, so the product can be skipped.
    if (ZDRTransformsIsIdentity(top)) {
        ZDRTransformsSetTransformMatrix(top, matrix);
        return;
    }
    ZDRMatrix4x4 product;
    ZDRMatrix4x4Mult(matrix, ZDRTransformsGetMatrix(top), &product);
    ZDRTransformsSetTransformMatrix(top, product);
}
