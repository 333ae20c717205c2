#pragma once

#include "Host/Base/HBData.h"
#include "ZandorKit/classes/VORObject.h"
#include "ZandorRuntime/Core/ZDRMeshElement.h"

extern VORClass kVORGeometryElementClass;

enum VORGeometryPrimitiveType : int32_t {
    VORGeometryPrimitiveTypeTriangles = 0,     // 3 indices each
    VORGeometryPrimitiveTypeTriangleStrip = 1, // 1 each, and 2 more
    VORGeometryPrimitiveTypeLine = 2,
    VORGeometryPrimitiveTypePoint = 3,
};

// Which vertices of a geometry form triangles, lines or points. Never changes.
struct VORGeometryElement : VORObject {
    static constexpr VORClass& kClass = kVORGeometryElementClass;

    // An index has 1, 2 or 4 bytes. Null, after an error line, when there are too few.
    static HBRef<VORGeometryElement> geometryElementWithData(const HBRef<HBData>& data,
        VORGeometryPrimitiveType primitiveType, int64_t primitiveCount, int64_t bytesPerIndex);
    static HBRef<VORGeometryElement> geometryElementWithMeshElement(ZDRMeshElement* element);

    HBRef<HBData> data() const;
    VORGeometryPrimitiveType primitiveType() const;
    int64_t primitiveCount() const;
    int64_t bytesPerIndex() const;

    HBRef<ZDRMeshElement> meshElement() const;
    HBRef<HBObject> coreObject() const override;

protected:
    explicit VORGeometryElement(ZDRMeshElement* element);
};
