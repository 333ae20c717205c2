/*
 * Keeps the parameters of a shape twice: in the companion, where a model reads and compares them,
 * and in the runtime's geometry, which gets each change as a command. A setter stores the value,
 * posts the command and tells the observers; apply finds the parameter by the command's ID and
 * sets it in the runtime. Presentation instances read from the runtime and hand what is set to
 * their model.
 */
#include "ZandorKit/classes/VORParametricGeometryInternal.h"

#include "Host/Base/HBFormat.h"

#include <memory>

static const ZDRParameterInfo* infoOfCommand(uint64_t commandID)
{
    for (const ZDRParameterInfo& info : kZDRParameterInfos) {
        if (info.commandID == commandID)
            return &info;
    }
    return nullptr;
}

// The value is a float or an integer, as the parameter is.
static bool apply(HBObject* object, uint64_t commandID, HBObject* arguments, HBString*, double)
{
    const ZDRParameterInfo* info = infoOfCommand(commandID);
    if (!info)
        return false;
    auto core = static_cast<VORObject*>(object)->coreObject();
    auto geometry = static_cast<ZDRParametricGeometry*>(core.get());
    // Has to choose as the setters did when the arguments were packed: setSize sends a float,
    // setCount an int32_t.
    if (ZDRParameterIsFloat(info->parameter)) {
        float size = VORStored<float>::fromArguments(arguments);
        ZDRParametricGeometrySetFloatValue(geometry, info->parameter, double(size));
    } else {
        int32_t count = VORStored<int32_t>::fromArguments(arguments);
        ZDRParametricGeometrySetIntValue(geometry, info->parameter, count);
    }
    return true;
}

static constexpr VORMember kMembers[] = {
    VORParameter<&VORParametricGeometry::primitiveType, &VORParametricGeometry::setPrimitiveType>(
        "primitiveType"_hb, kZDRParameterPrimitiveType, kVORMemberHidden),
};

constinit VORClass kVORParametricGeometryClass{{
    .name = "VORParametricGeometry",
    .base = &kVORGeometryClass,
    .members = kMembers,
    .apply = apply,
    .applyName = "_ZDRParametricGeometryCommandApplyFunc -",
}};

VORParametricGeometry::VORParametricGeometry()
    : VORGeometry(std::make_unique<VORParametricGeometryReserved>())
{
}

void VORParametricGeometry::syncPeerModel()
{
    VORGeometry::syncPeerModel();
    // Written straight into the companion. The setters would post the runtime's own values back to
    // it and tell the observers.
    state<VORParametricGeometryReserved>().parameters =
        HBCast<ZDRParametricGeometry>(coreObject())->parameters;
}

void VORParametricGeometry::copyTo(VORAnimatable* copy) const
{
    VORGeometry::copyTo(copy);
    auto shape = static_cast<VORParametricGeometry*>(copy);
    // Goes through the whole table, not just the parameters of this kind of shape. The setters
    // skip what the copy has already, so only differences are posted.
    for (const ZDRParameterInfo& info : kZDRParameterInfos) {
        if (ZDRParameterIsFloat(info.parameter))
            shape->setSize(info.parameter, size(info.parameter));
        else
            shape->setCount(info.parameter, count(info.parameter));
    }
}

// Parameters

static const VORMember* memberOf(const VORClass* type, uint64_t commandID)
{
    // Starts at the object's own class and ends with VORParametricGeometry, whose table holds
    // primitiveType. Members of VORGeometry and its bases are not considered.
    for (; type && type != &kVORGeometryClass; type = type->superclass()) {
        for (const VORMember& member : type->members) {
            if (member.commandID == commandID)
                return &member;
        }
    }
    return nullptr;
}

template <class T> void VORParametricGeometry::change(ZDRParameter parameter, T value)
{
    const ZDRParameterInfo& info = ZDRParameterGetInfo(parameter);
    // The value is in the companion already, so a block that reads the property gets the new one.
    // T must be float for a size and int32_t for a count, as apply unpacks them so.
    post<VORParametricGeometry>(
        uint32_t(info.commandID), VORStored<T>::arguments(value).get(), info.word);
    // A parameter without a member in these classes still reaches the runtime, but there is no key
    // to tell observers of.
    if (const VORMember* member = memberOf(&publicClass(), info.commandID))
        didChangeValueForKey(member->name);
}

double VORParametricGeometry::size(ZDRParameter parameter) const
{
    if (!isPresentationInstance())
        return state<VORParametricGeometryReserved>().parameters.size(parameter);
    auto geometry = HBCast<ZDRParametricGeometry>(coreObject());
    // Frames may be drawn meanwhile, so the runtime's value is read with its scene locked. The
    // model's branch above reads only the companion and needs no such lock.
    ZDREntityLockScene lock(geometry);
    return ZDRParametricGeometryGetFloatValue(geometry, parameter);
}

void VORParametricGeometry::setSize(ZDRParameter parameter, double size)
{
    if (isPresentationInstance())
        return model<VORParametricGeometry>()->setSize(parameter, size);
    auto& own = state<VORParametricGeometryReserved>().parameters.values[size_t(parameter)].size;
    // Compared as the float that is stored. For 0.1 that is about 0.1000000015, which as a double
    // would differ from 0.1 and post the same size again each time. NaN equals nothing, so it is
    // posted whenever it is set.
    if (own == float(size))
        return;
    own = float(size);
    change(parameter, own);
}

int64_t VORParametricGeometry::count(ZDRParameter parameter) const
{
    if (!isPresentationInstance())
        return state<VORParametricGeometryReserved>().parameters.count(parameter);
    auto geometry = HBCast<ZDRParametricGeometry>(coreObject());
    ZDREntityLockScene lock(geometry);
    return ZDRParametricGeometryGetIntValue(geometry, parameter);
}

void VORParametricGeometry::setCount(ZDRParameter parameter, int64_t count)
{
    if (isPresentationInstance())
        return model<VORParametricGeometry>()->setCount(parameter, count);
    auto& own = state<VORParametricGeometryReserved>().parameters.values[size_t(parameter)].count;
    // Setting the same count again posts no command and tells nobody.
    if (own == int32_t(count))
        return;
    own = int32_t(count);
    change(parameter, own);
}

VORGeometryPrimitiveType VORParametricGeometry::primitiveType() const
{
    // Read through count, so a presentation instance answers with the runtime's type.
    return VORGeometryPrimitiveType(count(kZDRParameterPrimitiveType));
}

void VORParametricGeometry::setPrimitiveType(VORGeometryPrimitiveType type)
{
    setCount(kZDRParameterPrimitiveType, type);
}

// Bounding volumes

bool VORParametricGeometry::getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const
{
    // With a fixedBox, or for a presentation instance, VORGeometry answers. Otherwise the box is
    // computed from the companion's parameters, so it fits a size just set even before the runtime
    // has got the command.
    if (isPresentationInstance() || state<VORGeometryReserved>().fixedBox)
        return VORGeometry::getBoundingBoxMin(minimum, maximum);
    auto geometry = HBCast<ZDRParametricGeometry>(coreObject());
    VORVector3 low, high;
    geometry->kind->getBoundingBox(state<VORParametricGeometryReserved>().parameters, &low, &high);
    if (minimum)
        *minimum = low;
    if (maximum)
        *maximum = high;
    return true;
}

bool VORParametricGeometry::getBoundingSphereCenter(VORVector3* center, double* radius) const
{
    if (isPresentationInstance())
        return VORGeometry::getBoundingSphereCenter(center, radius);
    auto geometry = HBCast<ZDRParametricGeometry>(coreObject());
    // The runtime's object only says which kind of shape it is; the sizes come from the companion,
    // as for the box.
    ZDRSphere sphere =
        geometry->kind->getBoundingSphere(state<VORParametricGeometryReserved>().parameters);
    if (center)
        *center = sphere.center;
    if (radius)
        *radius = sphere.radius;
    return true;
}

// Says the sizes, but neither how far it is swept nor the corners of a plane.
HBRef<HBString> VORParametricGeometry::description() const
{
    std::string text = HBFormat("<%s |", geometryDescription());
    const auto* kind = HBCast<ZDRParametricGeometry>(coreObject())->kind;
    for (auto [parameter, unused] : kind->parameters) {
        bool isPlaneCorner =
            kind->type == kZDRParametricPlane && parameter == kZDRParameterChamferRadius;
        const VORMember* member =
            memberOf(&publicClass(), ZDRParameterGetInfo(parameter).commandID);
        // Counts are left out as well, and so are parameters without a member to name them. A size
        // of 2.5 is added as the member's name and "=2.500".
        if (member && ZDRParameterIsFloat(parameter) && parameter != kZDRParameterRadialSpan
            && !isPlaneCorner)
            text += HBFormat(" %@=%.3f", member->name, size(parameter));
    }
    return HBStringCreate(text + ">");
}
