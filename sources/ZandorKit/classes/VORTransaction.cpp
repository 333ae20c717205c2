/*
 * Passes the settings of the current transaction on to the runtime and decides how a change to an
 * object gets there. postCommandWithContext() queues a command in the current transaction or, in
 * immediate mode, applies it within the call while it holds the transaction lock and the scene
 * locks. VORImmediateTransactionScope turns that mode on for the length of a block. Scripts reach
 * the settings through kMembers and the shared object from jsInstance().
 */
#include "ZandorKit/classes/VORTransaction.h"

#include "ZandorKit/utils/VORConversions.h"
#include "ZandorRuntime/Animation/ZDRTimingFunction.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Model/ZDRModelValueStorage.h"

// Scripts may name a timing function.
static void setTimingFunctionFromScript(const HBRef<HBObject>& function)
{
    // A string is looked up as a name. What is neither a name nor a timing function comes out of
    // HBCast as null and is set as such.
    if (auto name = HBCast<HBString>(function))
        VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName(name));
    else
        VORTransaction::setAnimationTimingFunction(HBCast<HCMediaTimingFunction>(function));
}

static constexpr VORMember kMembers[] = {
    VORProperty<&VORTransaction::animationDuration, &VORTransaction::setAnimationDuration>(
        "animationDuration"_hb),
    VORProperty<&VORTransaction::animationTimingFunction, &setTimingFunctionFromScript>(
        "animationTimingFunction"_hb),
    VORProperty<&VORTransaction::disableActions, &VORTransaction::setDisableActions>(
        "disableActions"_hb),
    VORMessage<&VORTransaction::begin>("begin"_hb),
    VORMessage<&VORTransaction::commit>("commit"_hb),
    VORMessage<&VORTransaction::flush>("flush"_hb),
    VORMessage<&VORTransaction::lock>("lock"_hb),
    VORMessage<&VORTransaction::unlock>("unlock"_hb),
};

constinit VORClass kVORTransactionClass{
    {.name = "VORTransaction", .base = &kVORObjectClass, .members = kMembers}};

void VORTransaction::begin()
{
    ZDRTransactionBegin();
}

void VORTransaction::commit()
{
    ZDRTransactionCommit();
}

void VORTransaction::flush()
{
    ZDRTransactionFlush();
}

int64_t VORTransaction::currentState()
{
    return ZDRTransactionGetCurrentDepth();
}

void VORTransaction::lock()
{
    ZDRTransactionLock();
}

void VORTransaction::unlock()
{
    ZDRTransactionUnlock();
}

double VORTransaction::animationDuration()
{
    return ZDRTransactionGetDuration();
}

void VORTransaction::setAnimationDuration(double seconds)
{
    ZDRTransactionSetDuration(seconds);
}

HBRef<HCMediaTimingFunction> VORTransaction::animationTimingFunction()
{
    return HCMediaTimingFunctionFromVORTimingFunction(ZDRTransactionGetTimingFunction());
}

void VORTransaction::setAnimationTimingFunction(const HBRef<HCMediaTimingFunction>& function)
{
    auto converted = VORTimingFunctionFromHCMediaTimingFunction(function);
    ZDRTransactionSetTimingFunction(converted);
}

bool VORTransaction::disableActions()
{
    return ZDRTransactionGetDisableActions();
}

void VORTransaction::setDisableActions(bool disables)
{
    ZDRTransactionSetDisableActions(disables);
}

std::function<void()> VORTransaction::completionBlock()
{
    // Hands out a copy of the stored function, or an empty one if there is no block, so test it
    // before the call.
    auto block = HBCallableGet<void()>(ZDRTransactionGetCompletionBlock());
    return block ? *block : nullptr;
}

void VORTransaction::setCompletionBlock(std::function<void()> block)
{
    // An empty function is turned into null. Wrapped in a callable, it would look like a block and
    // throw std::bad_function_call when called.
    auto callable = block ? HBCallableCreate<void()>(std::move(block)) : nullptr;
    ZDRTransactionSetCompletionBlock(callable);
}

HBRef<HBObject> VORTransaction::valueForKey(const HBRef<HBString>& key)
{
    return ZDRTransactionGetValue(key);
}

void VORTransaction::setValue(const VORBoxed& value, const HBRef<HBString>& key)
{
    ZDRTransactionSetValue(key, value.object);
}

// What waits would come back over what is set from now on.
void VORTransaction::setImmediateMode(bool isImmediate)
{
    if (isImmediate)
        flush();
    ZDRTransactionSetImmediateMode(isImmediate);
}

HBRef<VORTransaction> VORTransaction::jsInstance()
{
    // Made at the first call and never released, so the plain pointer stays valid until the
    // process ends.
    static VORTransaction* instance = HBCreate<VORTransaction>().leak();
    return instance;
}

// Where something animates the value, the next frame would bring back the old one.
static void storeModelValue(HBObject* coreObject, HBObject* arguments, const HBString* keyPath)
{
    auto scene = ZDRGetScene(coreObject);
    ZDRModelValueStorage* storage = scene ? ZDRSceneGetModelValueStorage(scene) : nullptr;
    auto value = HBCast<ZDRValue>(arguments);
    // There is something to store only if the command has a key path and a ZDRValue, and the
    // object's scene has a storage with items in it.
    if (!keyPath || !value || !storage || storage->items.empty())
        return;
    ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(coreObject, keyPath);
    // The address is null where the path leads to no value in the object.
    if (place.address)
        ZDRModelValueStorageUpdateModelValueWithValue(storage, &place, value);
}

// The runtime object that a command brings along, be it alone or first in a list.
static HBRef<HBObject> coreObjectIn(HBObject* arguments)
{
    // A list counts by its first object. A VORObject is exchanged for its runtime object, and
    // anything else is returned as it is.
    auto list = HBCast<HBArray>(arguments);
    HBRef<HBObject> first = list ? list->at(0) : arguments;
    auto object = HBCast<VORObject>(first);
    return object ? object->coreObject() : first;
}

static uint64_t sceneIDOf(const HBObject* object)
{
    auto scene = ZDRGetScene(object);
    // Objects without a scene get 0 and so come first in the order of locking.
    return scene ? ZDRGetSceneID(scene) : 0;
}

void VORTransaction::postCommandWithContext(HBObject* context, VORObject* object,
    uint32_t commandID, HBObject* arguments, HBString* keyPath,
    ZDRCommandApplyFunction applyFunction)
{
    ZDRTransaction* transaction = ZDRTransactionGetCurrent();
    auto coreObject = object ? object->coreObject() : nullptr;
    // The context also stands in when there is no object at all. From here on, coreObject decides
    // which scene is locked and where the model value is stored.
    if (context && !HBTypeIsZDREntity(coreObject)) // a renderer's engine is in no scene
        coreObject = context;
    if (!ZDRTransactionIsImmediate(transaction)) {
        // Here the command is just queued: no scene is locked and no model value is stored in this
        // call.
        ZDRTransactionAddCommand(transaction, context, object, coreObject, commandID, arguments,
            keyPath, keyPath != nullptr, applyFunction);
        return;
    }
    HBRef<HBObject> changed = coreObject;
    HBRef<HBObject> attached = coreObjectIn(arguments);
    // A flush locks several scenes, too, and another thread may attach things the other way round:
    // both lock the older scene first.
    if (sceneIDOf(attached) < sceneIDOf(changed))
        std::swap(changed, attached);
    // The transaction lock comes before the scene locks. The two declared on the next line are
    // taken from left to right, which is what makes the swap count: with changed in scene 7 and
    // attached in scene 3, scene 3 is locked first.
    ZDRTransactionLockScope flushLock;
    ZDREntityLockScene lock(changed), otherLock(attached);
    // Uses coreObject, because after a swap changed holds the attached object instead.
    storeModelValue(coreObject, arguments, keyPath);
    applyFunction(object, commandID, arguments, keyPath, 0);
}

// Does nothing if the current transaction is immediate already, so scopes can be nested and the
// outermost one alone begins and commits.
VORImmediateTransactionScope::VORImmediateTransactionScope()
    : isOutermost(!ZDRTransactionIsImmediate(ZDRTransactionGetCurrent()))
{
    if (!isOutermost)
        return;
    VORTransaction::begin();
    ZDRTransactionSetImmediateMode(true); // without a flush, which waits for frames
}

VORImmediateTransactionScope::~VORImmediateTransactionScope()
{
    // Ends the transaction that the constructor began, which is the one that was made immediate;
    // the one around it keeps its own mode.
    if (isOutermost)
        VORTransaction::commit();
}
