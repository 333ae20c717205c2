#pragma once

#include "ZandorKit/classes/VORGeometryElement.h"
#include "ZandorKit/classes/VORGeometrySource.h"
#include "ZandorKit/materials/VORMaterial.h"

#include <memory>

struct HBDictionary;
struct VORBoundingBox;
struct VORBoundingSphere;
struct VORBox;
struct VORCapsule;
struct VORCone;
struct VORCylinder;

struct VOREdgeAntialiasingOptions;
struct VORFloor;
struct VORLevelOfDetail;
struct VORPlane;
struct VORPyramid;
struct VORSphere;
struct VORTorus;
struct VORTube;

struct ZDRGeometry;

extern VORClass kVORGeometryClass;

// What a node draws: vertices, what they form, and a material for each element.
struct VORGeometry : VORShadable {
    static constexpr VORClass& kClass = kVORGeometryClass;

    static HBRef<VORGeometry> geometry();
    static HBRef<VORGeometry> geometryWithSources(
        const HBArrayOf<VORGeometrySource>& sources, const HBArrayOf<VORGeometryElement>& elements);
    static HBRef<VORGeometry> geometryWithGeometryRef(ZDRGeometry* geometry); // that stands for it
    HBRef<ZDRGeometry> geometryRef() const;
    HBRef<VORGeometry> presentationGeometry() const;
    HBRef<VORGeometry> copy() const { return VORCopy(this); } // shares mesh and materials

    // Where there are fewer materials than elements, they repeat. An index outside the list throws
    // an HBException and changes nothing.
    HBArrayOf<VORMaterial> materials() const;
    void setMaterials(const HBArrayOf<VORMaterial>& materials);
    HBRef<VORMaterial> firstMaterial() const;                  // null when there is none
    void setFirstMaterial(const HBRef<VORMaterial>& material); // null takes it away
    HBRef<VORMaterial> materialWithName(const HBRef<HBString>& name) const;
    void insertMaterial(const HBRef<VORMaterial>& material, int64_t index);
    void removeMaterialAtIndex(int64_t index);
    void replaceMaterialAtIndex(int64_t index, const HBRef<VORMaterial>& material);
    void removeMaterial(const HBRef<VORMaterial>& material);
    void replaceMaterial(const HBRef<VORMaterial>& material, const HBRef<VORMaterial>& replacement);
    void removeAllMaterials();

    // Null when there are none. The vertices of ready-made shapes and texts follow their sizes with
    // the next flush: until then a new box of width 3 has those of width 1, and a new text none.
    HBArrayOf<VORGeometrySource> geometrySourcesForSemantic(const HBRef<HBString>& semantic) const;
    int64_t geometryElementCount() const;
    HBRef<VORGeometryElement> geometryElementAtIndex(int64_t index) const;
    virtual VORGeometryPrimitiveType primitiveType() const; // of the first element
    // Shows edges or corners, at once. Only ready-made shapes get their triangles back: of others,
    // change a copy().
    virtual void setPrimitiveType(VORGeometryPrimitiveType type);

    // The bounding volumes. False, with nothing written, when there is none; outputs may be null. A
    // fixed box takes the place of the computed one, and null removes it.
    virtual bool getBoundingBoxMin(VORVector3* minimum, VORVector3* maximum) const;
    void setBoundingBoxMin(const VORVector3* minimum, const VORVector3* maximum);
    virtual bool getBoundingSphereCenter(VORVector3* center, double* radius) const;
    HBRef<VORBoundingBox> getBoundingBox() const; // for scripts; null when there is none
    HBRef<VORBoundingSphere> getBoundingSphere() const;

    // What is drawn in its place when its node is far or small.
    HBArrayOf<VORLevelOfDetail> levelsOfDetail() const;
    void setLevelsOfDetail(const HBArrayOf<VORLevelOfDetail>& levels);

    HBRef<VOREdgeAntialiasingOptions> edgeAntialiasing() const;
    void edgeAntialiasingDidChange(); // told by these

    // Ready-made shapes. The options, which may be null, are in VORPrimitiveOptions.h.
    static HBRef<VORPlane> planeWithWidth(
        double width, double height, const HBRef<HBDictionary>& options);
    static HBRef<VORBox> boxWithWidth(double width, double height, double length,
        double cornerRadius, const HBRef<HBDictionary>& options);
    static HBRef<VORPyramid> pyramidWithWidth(
        double width, double height, double length, const HBRef<HBDictionary>& options);
    static HBRef<VORSphere> sphereWithRadius(double radius, const HBRef<HBDictionary>& options);
    static HBRef<VORCylinder> cylinderWithRadius(
        double radius, double height, const HBRef<HBDictionary>& options);
    static HBRef<VORCone> coneWithHeight(
        double height, double topRadius, double bottomRadius, const HBRef<HBDictionary>& options);
    static HBRef<VORTube> tubeWithInnerRadius(
        double innerRadius, double outerRadius, double height, const HBRef<HBDictionary>& options);
    static HBRef<VORCapsule> capsuleWithRadius(
        double radius, double height, const HBRef<HBDictionary>& options);
    static HBRef<VORTorus> torusWithRingRadius(
        double ringRadius, double pipeRadius, const HBRef<HBDictionary>& options);
    static HBRef<VORFloor> floorWithOptions(const HBRef<HBDictionary>& options);
    // Sets a property to the number that an option has.
    void setValueForKey(const HBRef<HBString>& key, const HBRef<HBString>& optionKey,
        const HBRef<HBDictionary>& options);

    // Key paths can begin with materials[n].
    HBRef<HBObject> valueForUndefinedKey(const HBRef<HBString>& key) const override;
    HBRef<HBObject> valueForKeyPath(const HBRef<HBString>& keyPath) const override;
    void setValueForKeyPath(const VORBoxed& value, const HBRef<HBString>& keyPath) override;
    VORAnimationTarget animationTargetForKeyPath(const HBRef<HBString>& keyPath) const override;

    HBRef<HBString> description() const override;

protected:
    VORGeometry();
    explicit VORGeometry(std::unique_ptr<VORObjectReserved> reserved); // for derived classes

    HBRef<VORObject> createCopy() const override;
    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;
    std::string geometryDescription() const; // what all descriptions begin with

private:
    std::vector<HBRef<VORMaterial>>& materialList() const;
    HBRef<VORMaterial> materialAtSpecialKey(
        const HBRef<HBString>& keyPath, HBRef<HBString>* rest) const;
};
