/*
 * Keeps the edge smoothing options of a geometry as plain values in the object's reserved state.
 * Getters read them directly, while every setter goes through one template, which stores the value
 * and then tells the parent geometry. Objects without a parent, such as copies, just store.
 */
#include "ZandorKit/classes/VOREdgeAntialiasingOptions.h"

#include "ZandorKit/classes/VORGeometry.h"
#include "ZandorKit/classes/VORObjectInternal.h"

#include <memory>

// The values form a struct of their own, so that a copy can take them all in one assignment
// without taking the parent. A new option belongs in there to be copied.
struct VOREdgeAntialiasingOptionsReserved : VORObjectReserved {
    struct Values {
        bool isEnabled = false, debugMode = false;
        double trimFactor = 0, minimumEdgeLength = 0, minimumEdgeAngle = 0;
        double minimumTriangleArea = 0;
    } values;
    // Weak, so the options don't keep their geometry alive. Once it is gone, setters still store
    // the value but have no one to tell.
    HBWeak<VORGeometry> parent;
};
using Values = VOREdgeAntialiasingOptionsReserved::Values;

static constexpr VORMember kMembers[] = {
    VORProperty<&VOREdgeAntialiasingOptions::isEnabled, &VOREdgeAntialiasingOptions::setEnabled>(
        "enabled"_hb),
    VORProperty<&VOREdgeAntialiasingOptions::trimFactor,
        &VOREdgeAntialiasingOptions::setTrimFactor>("trimFactor"_hb),
    VORProperty<&VOREdgeAntialiasingOptions::minimumEdgeLength,
        &VOREdgeAntialiasingOptions::setMinimumEdgeLength>("minimumEdgeLength"_hb),
    VORProperty<&VOREdgeAntialiasingOptions::minimumEdgeAngle,
        &VOREdgeAntialiasingOptions::setMinimumEdgeAngle>("minimumEdgeAngle"_hb),
    VORProperty<&VOREdgeAntialiasingOptions::minimumTriangleArea,
        &VOREdgeAntialiasingOptions::setMinimumTriangleArea>("minimumTriangleArea"_hb),
    VORProperty<&VOREdgeAntialiasingOptions::debugMode, &VOREdgeAntialiasingOptions::setDebugMode>(
        "debugMode"_hb),
};

// The record names no create function; options() is what makes instances here.
constinit VORClass kVOREdgeAntialiasingOptionsClass{
    {.name = "VOREdgeAntialiasingOptions", .base = &kVORObjectClass, .members = kMembers}};

VOREdgeAntialiasingOptions::VOREdgeAntialiasingOptions()
    : VORObject(std::make_unique<VOREdgeAntialiasingOptionsReserved>())
{
}

HBRef<VOREdgeAntialiasingOptions> VOREdgeAntialiasingOptions::options()
{
    return HBCreate<VOREdgeAntialiasingOptions>();
}

HBRef<VORObject> VOREdgeAntialiasingOptions::createCopy() const
{
    auto copy = options();
    // Written straight to the state rather than through the setters. The copy has no parent, so
    // changing it later doesn't touch the geometry of the original.
    copy->state<VOREdgeAntialiasingOptionsReserved>().values =
        state<VOREdgeAntialiasingOptionsReserved>().values;
    return copy;
}

void VOREdgeAntialiasingOptions::setParent(VORGeometry* geometry)
{
    // Only sets whom later changes are reported to; the geometry isn't told of the values already
    // there.
    state<VOREdgeAntialiasingOptionsReserved>().parent = geometry;
}

// The field is a member pointer given at compile time, so each setter names just its field and
// can't forget the notice to the parent.
template <auto field, class T> void VOREdgeAntialiasingOptions::set(T value)
{
    auto& own = state<VOREdgeAntialiasingOptionsReserved>();
    // Stored before the parent is told, so that it finds the new value if it reads the options.
    // There is no comparison with the old value: setting 0.5 twice tells the parent twice.
    own.values.*field = value;
    if (auto parent = own.parent.get())
        parent->edgeAntialiasingDidChange();
}

bool VOREdgeAntialiasingOptions::isEnabled() const
{
    return state<VOREdgeAntialiasingOptionsReserved>().values.isEnabled;
}

void VOREdgeAntialiasingOptions::setEnabled(bool isEnabled)
{
    set<&Values::isEnabled>(isEnabled);
}

double VOREdgeAntialiasingOptions::trimFactor() const
{
    return state<VOREdgeAntialiasingOptionsReserved>().values.trimFactor;
}

void VOREdgeAntialiasingOptions::setTrimFactor(double factor)
{
    set<&Values::trimFactor>(factor);
}

double VOREdgeAntialiasingOptions::minimumEdgeLength() const
{
    return state<VOREdgeAntialiasingOptionsReserved>().values.minimumEdgeLength;
}

void VOREdgeAntialiasingOptions::setMinimumEdgeLength(double length)
{
    set<&Values::minimumEdgeLength>(length);
}

double VOREdgeAntialiasingOptions::minimumEdgeAngle() const
{
    return state<VOREdgeAntialiasingOptionsReserved>().values.minimumEdgeAngle;
}

void VOREdgeAntialiasingOptions::setMinimumEdgeAngle(double angle)
{
    set<&Values::minimumEdgeAngle>(angle);
}

double VOREdgeAntialiasingOptions::minimumTriangleArea() const
{
    return state<VOREdgeAntialiasingOptionsReserved>().values.minimumTriangleArea;
}

void VOREdgeAntialiasingOptions::setMinimumTriangleArea(double area)
{
    set<&Values::minimumTriangleArea>(area);
}

bool VOREdgeAntialiasingOptions::debugMode() const
{
    return state<VOREdgeAntialiasingOptionsReserved>().values.debugMode;
}

void VOREdgeAntialiasingOptions::setDebugMode(bool isOn)
{
    set<&Values::debugMode>(isOn);
}
