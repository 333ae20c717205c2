/*
 * Defines the option keys and the VORGeometry functions that make a ready-made shape from sizes
 * and a dictionary of options. Apart from the floor's, each function has the shape's own class
 * build it, then copies the options it knows onto properties by name. An option that is missing
 * leaves the property as the class made it, and keys that a function doesn't ask for are passed
 * over without a message.
 */
#include "ZandorKit/classes/VORPrimitiveOptions.h"

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"
#include "ZandorKit/classes/VORBox.h"
#include "ZandorKit/classes/VORCapsule.h"
#include "ZandorKit/classes/VORCone.h"
#include "ZandorKit/classes/VORCylinder.h"
#include "ZandorKit/classes/VORFloor.h"
#include "ZandorKit/classes/VORPlane.h"
#include "ZandorKit/classes/VORPyramid.h"
#include "ZandorKit/classes/VORSphere.h"
#include "ZandorKit/classes/VORTorus.h"
#include "ZandorKit/classes/VORTube.h"

// Dictionaries are searched by these texts, so changing one makes the option go unnoticed for
// callers that spell out the text.
HBString* const VORPrimitiveGenerateMappingCoordinates = "kPrimitiveGenerateMappingCoordinates"_hb;
HBString* const VORPrimitiveVertexTransformation = "kPrimitiveVertexTransformation"_hb;
HBString* const VORPrimitiveGenerateSmoothedEdges = "kPrimitiveGenerateSmoothedEdges"_hb;
HBString* const VORPrimitiveWidthSegments = "kPrimitiveWidthSegments"_hb;
HBString* const VORPrimitiveHeightSegments = "kPrimitiveHeightSegments"_hb;
HBString* const VORPrimitiveLengthSegments = "kPrimitiveLengthSegments"_hb;
HBString* const VORPrimitiveChamferSegments = "kPrimitiveChamferSegments"_hb;
HBString* const VORPrimitiveRotationSegments = "kPrimitiveRotationSegments"_hb;
HBString* const VORPrimitiveCapSegments = "kPrimitiveCapSegments"_hb;
HBString* const VORPrimitiveRingSegments = "kPrimitiveRingSegments"_hb;
HBString* const VORPrimitivePipeSegments = "kPrimitivePipeSegments"_hb;
HBString* const VORPrimitiveSphereType = "kPrimitiveSphereType"_hb;
HBString* const VORPrimitiveSphereSegments = "kPrimitiveSphereSegments"_hb;
HBString* const VORPrimitiveTypeSphere = "kPrimitiveTypeSphere"_hb;
HBString* const VORPrimitiveTypeGeosphere = "kPrimitiveTypeGeosphere"_hb;
HBString* const VORPrimitiveTypeHemisphere = "kPrimitiveTypeHemisphere"_hb;
HBString* const VORPrimitiveGeosphereBase = "kPrimitiveGeosphereBase"_hb;
// The text has Type in it where the constant has not, so one can't be derived from the other.
HBString* const VORPrimitiveIcosahedron = "kPrimitiveTypeIcosahedron"_hb;

// Sets the property called key to the number under optionKey, if there is one. Two names are
// needed because one option serves several shapes: VORPrimitiveRotationSegments is segmentCount on
// a sphere, radialSegmentCount on a cylinder and ringSegmentCount on a torus.
void VORGeometry::setValueForKey(const HBRef<HBString>& key, const HBRef<HBString>& optionKey,
    const HBRef<HBDictionary>& options)
{
    // A null dictionary counts as one without the option, so the functions below pass theirs on
    // unchecked. The number travels as an object, which keeps this code free of the property's
    // type.
    if (auto number = options ? options->get<HBNumber>(optionKey) : nullptr)
        setValue(HBRef<HBObject>(number), key);
}

// With 4 under VORPrimitiveWidthSegments and nothing else, widthSegmentCount becomes 4 and
// heightSegmentCount stays as it was. Round corners have no option here: set cornerRadius on the
// result.
HBRef<VORPlane> VORGeometry::planeWithWidth(
    double width, double height, const HBRef<HBDictionary>& options)
{
    auto plane = VORPlane::planeWithWidth(width, height);
    plane->setValueForKey("widthSegmentCount"_hb, VORPrimitiveWidthSegments, options);
    plane->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    return plane;
}

// The corner radius is an argument, but the number of segments that goes with it is an option and
// lands in chamferSegmentCount.
HBRef<VORBox> VORGeometry::boxWithWidth(double width, double height, double length,
    double cornerRadius, const HBRef<HBDictionary>& options)
{
    auto box = VORBox::boxWithWidth(width, height, length, cornerRadius);
    box->setValueForKey("widthSegmentCount"_hb, VORPrimitiveWidthSegments, options);
    box->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    box->setValueForKey("lengthSegmentCount"_hb, VORPrimitiveLengthSegments, options);
    box->setValueForKey("chamferSegmentCount"_hb, VORPrimitiveChamferSegments, options);
    return box;
}

// Takes the options of a box except the chamfer segments, for which a pyramid has no property.
HBRef<VORPyramid> VORGeometry::pyramidWithWidth(
    double width, double height, double length, const HBRef<HBDictionary>& options)
{
    auto pyramid = VORPyramid::pyramidWithWidth(width, height, length);
    pyramid->setValueForKey("widthSegmentCount"_hb, VORPrimitiveWidthSegments, options);
    pyramid->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    pyramid->setValueForKey("lengthSegmentCount"_hb, VORPrimitiveLengthSegments, options);
    return pyramid;
}

HBRef<VORSphere> VORGeometry::sphereWithRadius(double radius, const HBRef<HBDictionary>& options)
{
    auto sphere = VORSphere::sphereWithRadius(radius);
    // Only this one count is taken from the options. VORPrimitiveHeightSegments and
    // VORPrimitiveSphereSegments are not looked at.
    sphere->setValueForKey("segmentCount"_hb, VORPrimitiveRotationSegments, options);
    // The type is compared as a string, so it can't go through setValueForKey. Without it the
    // sphere keeps its own setting. With it, anything but VORPrimitiveTypeGeosphere turns geodesic
    // off, so VORPrimitiveTypeHemisphere gives the same result as VORPrimitiveTypeSphere.
    if (HBRef<HBObject> type = options ? options->get(VORPrimitiveSphereType) : nullptr)
        sphere->setGeodesic(HBEqual(type, VORPrimitiveTypeGeosphere));
    return sphere;
}

HBRef<VORCylinder> VORGeometry::cylinderWithRadius(
    double radius, double height, const HBRef<HBDictionary>& options)
{
    auto cylinder = VORCylinder::cylinderWithRadius(radius, height);
    cylinder->setValueForKey("radialSegmentCount"_hb, VORPrimitiveRotationSegments, options);
    cylinder->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    return cylinder;
}

HBRef<VORCone> VORGeometry::coneWithHeight(
    double height, double topRadius, double bottomRadius, const HBRef<HBDictionary>& options)
{
    // The order changes here: height comes first in this function and last in VORCone. All three
    // are doubles, so the compiler wouldn't notice a mix-up.
    auto cone = VORCone::coneWithTopRadius(topRadius, bottomRadius, height);
    cone->setValueForKey("radialSegmentCount"_hb, VORPrimitiveRotationSegments, options);
    cone->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    return cone;
}

HBRef<VORTube> VORGeometry::tubeWithInnerRadius(
    double innerRadius, double outerRadius, double height, const HBRef<HBDictionary>& options)
{
    // Inner comes before outer on both sides. Both are doubles, so nothing but the order tells
    // them apart.
    auto tube = VORTube::tubeWithInnerRadius(innerRadius, outerRadius, height);
    tube->setValueForKey("radialSegmentCount"_hb, VORPrimitiveRotationSegments, options);
    tube->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    return tube;
}

HBRef<VORCapsule> VORGeometry::capsuleWithRadius(
    double radius, double height, const HBRef<HBDictionary>& options)
{
    // The radius becomes the cap radius of the capsule, and the height is passed on as it is.
    auto capsule = VORCapsule::capsuleWithCapRadius(radius, height);
    capsule->setValueForKey("radialSegmentCount"_hb, VORPrimitiveRotationSegments, options);
    capsule->setValueForKey("heightSegmentCount"_hb, VORPrimitiveHeightSegments, options);
    return capsule;
}

HBRef<VORTorus> VORGeometry::torusWithRingRadius(
    double ringRadius, double pipeRadius, const HBRef<HBDictionary>& options)
{
    auto torus = VORTorus::torusWithRingRadius(ringRadius, pipeRadius);
    // Rotation segments count along the ring: 48 of them with 12 pipe segments give
    // ringSegmentCount 48 and pipeSegmentCount 12. VORPrimitiveRingSegments is not looked at.
    torus->setValueForKey("ringSegmentCount"_hb, VORPrimitiveRotationSegments, options);
    torus->setValueForKey("pipeSegmentCount"_hb, VORPrimitivePipeSegments, options);
    return torus;
}

// The dictionary has no name because nothing is read from it.
HBRef<VORFloor> VORGeometry::floorWithOptions(const HBRef<HBDictionary>&)
{
    return VORFloor::floor();
}
