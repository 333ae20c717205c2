#pragma once

#include "ZandorRuntime/Core/ZDRGenericSource.h"
#include "ZandorRuntime/Math/ZDRVector2.h"
#include "ZandorRuntime/Math/ZDRVector4.h"

extern HBClass kZDRMeshSourceContextClass;

// What the values of a source are to the vertices of a mesh.
enum ZDRMeshSourceSemantic : int32_t {
    kZDRMeshSemanticUnknown = -1, // never in a mesh
    kZDRMeshSemanticVertex = 0,   // position
    kZDRMeshSemanticNormal = 1,
    kZDRMeshSemanticColor = 2,
    kZDRMeshSemanticTexcoord = 3,
    kZDRMeshSemanticTexTangent = 4,
    kZDRMeshSemanticJoints = 5,
    kZDRMeshSemanticWeights = 6,
    kZDRMeshSemanticEdgeAA = 7,
};
inline constexpr int kZDRMeshSemanticCount = 8;

// The semantics' public names.
extern HBString* const kZDRMeshSourceSemanticVertex;   // "kGeometrySourceSemanticVertex"
extern HBString* const kZDRMeshSourceSemanticNormal;   // "kGeometrySourceSemanticNormal"
extern HBString* const kZDRMeshSourceSemanticColor;    // "kGeometrySourceSemanticColor"
extern HBString* const kZDRMeshSourceSemanticTexcoord; // "kGeometrySourceSemanticTexcoord"

// One stream of vertex attributes. Components are floats, doubles, signed or unsigned bytes; what
// is said of values below speaks of the stored numbers, so a colour in bytes reads from 0 to 255.
struct ZDRMeshSource : ZDRGenericSource {
    static constexpr HBClass& kClass = kZDRMeshSourceContextClass;

    ZDRMeshSourceSemantic semantic = kZDRMeshSemanticVertex;
};

HBRef<ZDRMeshSource> ZDRMeshSourceCreate(); // empty
// Packed values. Null, after an error log, for numbers that are neither bytes, floats nor doubles.
HBRef<ZDRMeshSource> ZDRMeshSourceCreate(HBData* data, ZDRMeshSourceSemantic semantic,
    int64_t count, int64_t componentsCountPerValue, HBNumberType type);
// The accessor reads the new source.
HBRef<ZDRMeshSource> ZDRMeshSourceCreateWithData(
    ZDRSourceAccessor* accessor, HBData* data, ZDRMeshSourceSemantic semantic);
// The accessor keeps its source, whose data the new one shares.
HBRef<ZDRMeshSource> ZDRMeshSourceCreateWithAccessor(
    ZDRSourceAccessor* accessor, ZDRMeshSourceSemantic semantic);
// With a copy of the data, or zeros for null.
HBRef<ZDRMeshSource> ZDRMeshSourceCreateMutable(const HBData* data, ZDRMeshSourceSemantic semantic,
    int64_t count, int64_t componentsCountPerValue, HBNumberType type);
HBRef<ZDRMeshSource> ZDRMeshSourceCreateMutableWithAccessor(
    ZDRSourceAccessor* accessor, HBMutableData* data, ZDRMeshSourceSemantic semantic);

// As for generic sources. The first shares the data also of a mutable source.
HBRef<ZDRMeshSource> ZDRMeshSourceCreateCopy(ZDRMeshSource* source);
HBRef<ZDRMeshSource> ZDRMeshSourceCreateDeepCopy(ZDRMeshSource* source);
HBRef<ZDRMeshSource> ZDRMeshSourceCreateMutableCopy(ZDRMeshSource* source);

// An immutable copy of a packed float source with components that take less memory: signed bytes,
// shorts and unsigned bytes for values up to 1, or half floats. Values take a multiple of 4 bytes.
// Null, after an error log, for other sources.
HBRef<ZDRMeshSource> ZDRMeshSourceCreateCopyWithComponentsBaseType(
    ZDRMeshSource* source, ZDRBaseType type);

ZDRMeshSourceSemantic ZDRMeshSourceGetSemantic(const ZDRMeshSource* source);
int64_t ZDRMeshSourceGetCount(const ZDRMeshSource* source);
int64_t ZDRMeshSourceGetComponentsCountPerValue(const ZDRMeshSource* source);
HBNumberType ZDRMeshSourceGetComponentsValueType(const ZDRMeshSource* source); // -1: no such type
ZDRSourceAccessor* ZDRMeshSourceGetAccessor(const ZDRMeshSource* source);
HBData* ZDRMeshSourceGetData(const ZDRMeshSource* source);
bool ZDRMeshSourceIsMutable(const ZDRMeshSource* source);
void ZDRMeshSourceMakeImmutable(ZDRMeshSource* source);

// Components that a value lacks read as 0. A type that can't be read leaves the output alone. Loops
// over many values use ZDRVertexReader.
void ZDRMeshSourceGetValueAtIndexAsVector4(
    const ZDRMeshSource* source, ZDRVector4* value, int64_t index);
void ZDRMeshSourceGetValueAtIndexAsVector3(
    const ZDRMeshSource* source, ZDRVector3* value, int64_t index);
void ZDRMeshSourceGetValueAtIndexAsVector2(
    const ZDRMeshSource* source, ZDRVector2* value, int64_t index);

// The following change mutable sources. Bytes take the low 8 bits of the integer part. Components
// beyond the given ones are set to what stands for "none" in the source's semantic: an opaque
// colour, a joint of -1.
void ZDRMeshSourceSetValueAtIndexAsVector3(
    ZDRMeshSource* source, const ZDRVector3& value, int64_t index);
void ZDRMeshSourceSetValueAtIndexAsVector2(
    ZDRMeshSource* source, const ZDRVector2& value, int64_t index);
void ZDRMeshSourceAppendVector3(ZDRMeshSource* source, const ZDRVector3* values, int64_t count);
void ZDRMeshSourceAppendVector2(ZDRMeshSource* source, const ZDRVector2* values, int64_t count);
void ZDRMeshSourceAppendCopyOfElement(ZDRMeshSource* source, int64_t index);
// Room for more values, all zero. Null, with nothing changed, when there is none to be had.
void* ZDRMeshSourcePrepareAppend(ZDRMeshSource* source, int64_t count);
void ZDRMeshSourceRemoveValuesInRange(ZDRMeshSource* source, int64_t location, int64_t length);

// By public name; the vertex semantic, after a warning, for an unknown one.
ZDRMeshSourceSemantic ZDRMeshSourceSemanticForSemanticString(const HBString* name);
