#include "ZandorRuntime/Controllers/ZDRMeshBending.h"

#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <cmath>

HBRef<ZDRMesh> ZDRMeshCreateWorkingCopy(ZDRMesh* mesh)
{
    auto copy = ZDRMeshCreateCopy(mesh);
    for (auto semantic :
        {kZDRMeshSemanticVertex, kZDRMeshSemanticNormal, kZDRMeshSemanticTexTangent}) {
        for (int64_t i = 0; i < ZDRMeshGetSourcesCountForSemantic(mesh, semantic); i++) {
            auto source = ZDRMeshGetSourceWithSemanticAtIndex(mesh, semantic, i);
            auto writable = ZDRMeshSourceCreateMutableCopy(source);
            ZDRMeshSetSourceWithInputSet(copy, writable, i);
        }
    }
    return copy;
}

namespace {

typedef float Four __attribute__((vector_size(16)));

// The first three columns of a matrix for row vectors, as its rows.
struct Joint {
    Four x, y, z, translation;
};
struct Turn { // for normals
    Four x, y, z;
};

Four rowOf(const ZDRMatrix4x4& m, int row)
{
    return Four{float(m.m[row * 4]), float(m.m[row * 4 + 1]), float(m.m[row * 4 + 2]), 0};
}

Joint jointOf(const ZDRMatrix4x4& m)
{
    return {rowOf(m, 0), rowOf(m, 1), rowOf(m, 2), rowOf(m, 3)};
}

// A joint that flattens space adds nothing to normals.
Turn turnOf(const ZDRMatrix4x4& m)
{
    ZDRMatrix4x4 turned;
    if (ZDRMatrix4x4Dot(m) == 0)
        return Turn();
    ZDRMatrix4x4InverseTranspose(m, &turned);
    return {rowOf(turned, 0), rowOf(turned, 1), rowOf(turned, 2)};
}

bool isRigid(const ZDRMatrix4x4& m)
{
    auto row = [&m](int i) { return ZDRVector3{m.m[i * 4], m.m[i * 4 + 1], m.m[i * 4 + 2]}; };
    for (int i = 0; i < 3; i++) {
        for (int k = i; k < 3; k++) {
            if (std::abs(ZDRVector3Dot(row(i), row(k)) - (i == k)) > 1e-6)
                return false;
        }
    }
    return true;
}

// One kind of values. Floats side by side, which nearly all meshes have, are read and written in
// place.
class Values {
public:
    Values(const ZDRMeshSource* from, ZDRMeshSource* to)
        : reader(from)
        , writer(to)
    {
        if (isPacked(from) && isPacked(to)) {
            stride = to->accessor->stride / 4;
            in = reinterpret_cast<const float*>(ZDRMeshSourceGetData(from)->bytes());
            out = reinterpret_cast<float*>(const_cast<uint8_t*>(ZDRMeshSourceGetData(to)->bytes()));
        }
    }

    int64_t count() const { return std::min(reader.count(), writer.count()); }

    Four get(int64_t i) const
    {
        if (in) {
            const float* value = in + i * stride;
            return Four{value[0], value[1], value[2], 0};
        }
        ZDRVector3 value = reader.vector3(i);
        return Four{float(value.x), float(value.y), float(value.z), 0};
    }
    void set(int64_t i, const Four& value)
    {
        if (out) {
            float* place = out + i * stride;
            place[0] = value[0];
            place[1] = value[1];
            place[2] = value[2];
        } else {
            const double numbers[] = {double(value[0]), double(value[1]), double(value[2])};
            writer.write(i, numbers, 3);
        }
    }

private:
    static bool isPacked(const ZDRMeshSource* source)
    {
        const ZDRSourceAccessor* accessor = source ? source->accessor.get() : nullptr;
        return accessor && accessor->baseType == kZDRBaseTypeFloat && !accessor->offset
            && accessor->componentsCountPerValue >= 3
            && accessor->stride == accessor->componentsCountPerValue * 4
            && ZDRMeshSourceGetData(source)->length() >= accessor->count * accessor->stride;
    }

    ZDRVertexReader reader;
    ZDRVertexWriter writer;
    const float* in = nullptr;
    float* out = nullptr;
    int64_t stride = 0;
};

void normalize(Four* vector)
{
    Four square = *vector * *vector;
    float length = std::sqrt(square[0] + square[1] + square[2]);
    if (length > 0)
        *vector /= length;
}

} // namespace

void ZDRMeshBend(
    ZDRMesh* mesh, const ZDRSkin* skin, std::span<const ZDRMatrix4x4> matrices, ZDRMesh* bent)
{
    std::vector<Joint> joints;
    std::vector<Turn> turns; // none when the joints' own will do
    bool areRigid = true;
    for (const ZDRMatrix4x4& matrix : matrices) {
        joints.push_back(jointOf(matrix));
        areRigid &= isRigid(matrix);
    }
    auto sourceOf = [](const ZDRMesh* of, ZDRMeshSourceSemantic semantic) {
        return ZDRMeshGetSourceWithSemanticAtIndex(of, semantic, 0);
    };
    Values positions(ZDRMeshGetVertices(mesh), ZDRMeshGetVertices(bent));
    bool hasNormals = ZDRMeshGetNormals(mesh) && ZDRMeshGetNormals(bent);
    bool hasTangents =
        sourceOf(mesh, kZDRMeshSemanticTexTangent) && sourceOf(bent, kZDRMeshSemanticTexTangent);
    Values normals(ZDRMeshGetNormals(mesh), ZDRMeshGetNormals(bent));
    Values tangents(
        sourceOf(mesh, kZDRMeshSemanticTexTangent), sourceOf(bent, kZDRMeshSemanticTexTangent));
    for (size_t i = 0; hasNormals && !areRigid && i < matrices.size(); i++)
        turns.push_back(turnOf(matrices[i]));

    int64_t count = std::min(positions.count(), int64_t(skin->starts.size()) - 1);
    for (int64_t v = 0; v < count; v++) {
        Joint sum{};
        Turn turn{};
        for (int64_t i = skin->starts[size_t(v)]; i < skin->starts[size_t(v) + 1]; i++) {
            auto number = size_t(skin->joints[size_t(i)]);
            float weight = skin->weights[size_t(i)];
            const Joint& joint = joints[number];
            sum.x += joint.x * weight;
            sum.y += joint.y * weight;
            sum.z += joint.z * weight;
            sum.translation += joint.translation * weight;
            if (!turns.empty()) {
                turn.x += turns[number].x * weight;
                turn.y += turns[number].y * weight;
                turn.z += turns[number].z * weight;
            }
        }
        Four p = positions.get(v);
        positions.set(v, sum.x * p[0] + sum.y * p[1] + sum.z * p[2] + sum.translation);
        if (hasNormals && v < normals.count()) {
            const Turn& by = turns.empty() ? Turn{sum.x, sum.y, sum.z} : turn;
            Four n = normals.get(v);
            n = by.x * n[0] + by.y * n[1] + by.z * n[2];
            normalize(&n);
            normals.set(v, n);
        }
        if (hasTangents && v < tangents.count()) {
            Four t = tangents.get(v);
            tangents.set(v, sum.x * t[0] + sum.y * t[1] + sum.z * t[2]);
        }
    }
    ZDRMeshResetBoundingVolumes(bent);
}
