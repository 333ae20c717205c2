/*
 * Keeps a morpher's targets, weights and calculation mode twice: in VORMorpherReserved as the
 * application set them, and in the runtime's ZDRMorph. Setters change the reserved state first and
 * then post a command, which apply carries out on the runtime object. Getters answer from the
 * reserved state, except on a presentation instance, which reads the runtime under the scene lock
 * and hands its setters on to the model. syncPeerModel fills the state the other way, from the
 * runtime. Targets have to be set before weights, as a weight is accepted only for an index that
 * has a target.
 */
#include "ZandorKit/classes/VORMorpher.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/classes/VOREntityInternal.h"
#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Controllers/ZDRMorph.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"

#include <algorithm>
#include <memory>

struct VORMorpherReserved : VOREntityReserved {
    HBArrayOf<VORGeometry> targets;
    // May be shorter than targets, as it grows only when a weight is set; an index past its end
    // counts as 0. It is never longer.
    std::vector<float> weights;
    VORMorpherCalculationMode calculationMode{};
};

// Numbers from kSetFirstWeight on are weights, one command for each index: the weight at index 3
// is command 2 + 3 = 5. Another kind of command can't simply be added at the end, where it would
// be taken for a weight.
enum : uint32_t { kSetCalculationMode = 0, kSetTargets = 1, kSetFirstWeight = 2 };

static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    auto morph = static_cast<VORMorpher*>(object)->morphRef();
    if (commandID == kSetCalculationMode) {
        // A mode other than additive counts as normalized, so the runtime gets one of these two
        // constants whatever number was posted.
        bool isAdditive = static_cast<HBNumber*>(arguments)->integer() == kZDRMorphAdditive;
        ZDRMorphSetCalculationMode(morph, isAdditive ? kZDRMorphAdditive : kZDRMorphNormalized);
    } else if (commandID == kSetTargets) {
        ZDRMorphSetTargets(morph, static_cast<HBArray*>(arguments));
    } else {
        float weight = VORStored<float>::fromArguments(arguments);
        // Undoes the sum made in setWeightForTargetAtIndex: command 2 is index 0.
        ZDRMorphSetWeightAtIndex(morph, int64_t(commandID) - kSetFirstWeight, weight);
    }
    return true;
}

// The properties marked as not copied are carried over by copyTo, which sets them in the order
// they need.
static constexpr VORMember kMembers[] = {
    VORInherited("name"_hb),
    VORProperty<&VORMorpher::usesNormalizedWeights, &VORMorpher::setUsesNormalizedWeights>(
        "usesNormalizedWeights"_hb, kVORMemberNotCopied),
    VORProperty<&VORMorpher::presentationMorpher>("presentationMorpher"_hb),
    VORMessage<&VORMorpher::weightForTargetAtIndex>("weightForTargetAtIndex"_hb),
    VORMessage<&VORMorpher::setWeightForTargetAtIndex>("setWeightForTargetAtIndex"_hb),
    VORMessage<&VORMorpher::copy>("copy"_hb),
    VORProperty<&VORMorpher::targets, &VORMorpher::setTargets>(
        "targets"_hb, kVORMemberHidden | kVORMemberNotCopied),
    VORProperty<&VORMorpher::calculationMode, &VORMorpher::setCalculationMode>(
        "calculationMode"_hb, kVORMemberHidden | kVORMemberNotCopied),
};

constinit VORClass kVORMorpherClass{{
    .name = "VORMorpher",
    .base = &kVOREntityClass,
    .members = kMembers,
    .create = HBCreateInstance<VORMorpher>,
    .createCoreObject = VORCreateCoreObject<ZDRMorphCreate>,
    .apply = apply,
}};

VORMorpher::VORMorpher()
    : VOREntity(std::make_unique<VORMorpherReserved>())
{
}

HBRef<VORMorpher> VORMorpher::morpher()
{
    return VORCreate<VORMorpher>();
}

HBRef<VORMorpher> VORMorpher::morpherWithMorphRef(ZDRMorph* morph)
{
    return VORWithCoreObject<VORMorpher>(morph);
}

HBRef<ZDRMorph> VORMorpher::morphRef() const
{
    return HBCast<ZDRMorph>(coreObject());
}

HBRef<VORMorpher> VORMorpher::presentationMorpher() const
{
    return HBCast<VORMorpher>(presentationInstance());
}

HBRef<HBString> VORMorpher::description() const
{
    return HBStringCreateWithFormat("<VORMorpher %p>", this);
}

static HBArrayOf<VORGeometry> targetsOf(const ZDRMorph* morph)
{
    const HBArray* known = ZDRMorphGetTargets(morph);
    if (!known)
        return nullptr;
    // Keeps the runtime's order, because a weight finds its target by index on both sides.
    std::vector<HBRef<VORGeometry>> targets;
    for (ZDRGeometry* target : HBEach<ZDRGeometry>(known))
        targets.push_back(VORGeometry::geometryWithGeometryRef(target));
    return HBArrayOf<VORGeometry>(targets);
}

void VORMorpher::syncPeerModel()
{
    VOREntity::syncPeerModel();
    auto& own = state<VORMorpherReserved>();
    auto morph = morphRef();
    own.targets = targetsOf(morph);
    own.weights.clear();
    // Asks for the model weights, unlike weightForTargetAtIndex on a presentation instance, so
    // that the value of a running animation isn't taken for one that was set.
    for (int64_t i = 0; i < own.targets.count(); i++)
        own.weights.push_back(ZDRMorphGetModelWeightAtIndex(morph, i));
    // The cast needs both enums to number the modes alike. The number posted by setCalculationMode
    // relies on the same.
    own.calculationMode = VORMorpherCalculationMode(ZDRMorphGetCalculationMode(morph));
}

HBRef<VORObject> VORMorpher::createCopy() const
{
    HBRef<ZDRMorph> core;
    {
        // The lock covers only the copying of the runtime object. The block ends it before the
        // public copy is made and the setters post their commands.
        auto morph = morphRef();
        ZDREntityLockScene lock(morph);
        core = ZDRMorphCreateCopy(morph);
    }
    auto copy = withCoreObject(publicClass(), core);
    VORImmediateTransactionScope scope;
    copyTo(copy);
    copyAnimationsTo(copy);
    return copy;
}

// What is still on its way to the runtime counts, too.
void VORMorpher::copyTo(VORAnimatable* copy) const
{
    VOREntity::copyTo(copy);
    auto morpher = static_cast<VORMorpher*>(copy);
    auto& own = state<VORMorpherReserved>();
    // Targets go first: setWeightForTargetAtIndex refuses an index without a target. Weights that
    // the copy already has post nothing.
    morpher->setTargets(own.targets);
    morpher->setCalculationMode(own.calculationMode);
    for (size_t i = 0; i < own.weights.size(); i++)
        morpher->setWeightForTargetAtIndex(double(own.weights[i]), int64_t(i));
}

HBArrayOf<VORGeometry> VORMorpher::targets() const
{
    if (!isPresentationInstance())
        return state<VORMorpherReserved>().targets;
    auto morph = morphRef();
    ZDREntityLockScene lock(morph);
    return targetsOf(morph);
}

void VORMorpher::setTargets(const HBArrayOf<VORGeometry>& targets)
{
    if (isPresentationInstance())
        return model<VORMorpher>()->setTargets(targets);
    auto& own = state<VORMorpherReserved>();
    // Weights stay with their index, not with their geometry. With 3 weights and 2 new targets,
    // min(3, 2) = 2 drops the last one; with 5 new targets the 3 stay and none is added.
    own.targets = targets;
    // The runtime forgets the others' weights, too: they are 0 when targets come back.
    own.weights.resize(std::min(own.weights.size(), size_t(targets.count())));
    // The command carries runtime geometries, since apply hands the list to the runtime as it is.
    auto list = HBMutableArrayCreate();
    for (VORGeometry* target : targets)
        list->append(target->geometryRef());
    post<VORMorpher>(kSetTargets, list);
    didChangeValueForKey("targets"_hb);
}

double VORMorpher::weightForTargetAtIndex(int64_t index) const
{
    if (isPresentationInstance()) {
        auto morph = morphRef();
        ZDREntityLockScene lock(morph);
        return double(ZDRMorphGetWeightAtIndex(morph, index));
    }
    auto& weights = state<VORMorpherReserved>().weights;
    // The unsigned cast catches negative indices with the same comparison: -1 becomes the largest
    // 64-bit number, which is past the end and gives 0.
    return uint64_t(index) < weights.size() ? double(weights[size_t(index)]) : 0;
}

void VORMorpher::setWeightForTargetAtIndex(double weight, int64_t index)
{
    if (isPresentationInstance())
        return model<VORMorpher>()->setWeightForTargetAtIndex(weight, index);
    auto& own = state<VORMorpherReserved>();
    if (uint64_t(index) >= uint64_t(own.targets.count())) {
        VORKitLogErr("%@ setWeight:forTargetAtIndex:%d - index out of bounds (%d)", this, index,
            own.targets.count());
        return;
    }
    // Fills the gap with zeros: with 1 weight known, index 3 makes max(1, 4) = 4 of them. A low
    // index doesn't cut off the weights behind it.
    own.weights.resize(std::max(own.weights.size(), size_t(index) + 1));
    float& known = own.weights[size_t(index)];
    // Compared as float, the precision that is stored, so that setting 0.1 twice posts one
    // command. Against the double, 0.1 would look changed each time.
    if (known == float(weight))
        return;
    known = float(weight);
    auto arguments = VORStored<float>::arguments(known);
    // The key path names this one weight for animations, and the command number differs for each
    // index, so no two weights share a command.
    post<VORMorpher>(uint32_t(kSetFirstWeight + index), arguments,
        HBStringCreateWithFormat("weights[%d]", index).get());
}

VORMorpherCalculationMode VORMorpher::calculationMode() const
{
    if (!isPresentationInstance())
        return state<VORMorpherReserved>().calculationMode;
    auto morph = morphRef();
    ZDREntityLockScene lock(morph);
    return VORMorpherCalculationMode(ZDRMorphGetCalculationMode(morph));
}

void VORMorpher::setCalculationMode(VORMorpherCalculationMode mode)
{
    if (isPresentationInstance())
        return model<VORMorpher>()->setCalculationMode(mode);
    auto& own = state<VORMorpherReserved>().calculationMode;
    if (own == mode)
        return;
    own = mode;
    post<VORMorpher>(kSetCalculationMode, HBNumberCreate(int16_t(mode)).get());
    didChangeValueForKey("calculationMode"_hb);
}

bool VORMorpher::usesNormalizedWeights() const
{
    // Derived from the calculation mode without a field of its own, so the two can't disagree.
    return calculationMode() == VORMorpherCalculationMode::Normalized;
}

void VORMorpher::setUsesNormalizedWeights(bool uses)
{
    setCalculationMode(
        uses ? VORMorpherCalculationMode::Normalized : VORMorpherCalculationMode::Additive);
}
