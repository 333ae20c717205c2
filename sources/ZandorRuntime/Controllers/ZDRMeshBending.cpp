/*
 * Bends a mesh on the CPU by multiplying each vertex with the weighted sum of its joints'
 * matrices. ZDRMeshCreateWorkingCopy makes the mesh that is written to, and ZDRMeshBending::bend
 * fills it from the unbent one. Values hides how the numbers are laid out, and Influences sums up
 * the joints of a vertex. Where a layout needs converting, the results reach the mesh when the
 * Values objects go, at the end of bend.
 */
#include "ZandorRuntime/Controllers/ZDRMeshBending.h"

#include "ZandorRuntime/Controllers/ZDRSkin.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"

#include <algorithm>
#include <cmath>

ZDRMeshState::ZDRMeshState(ZDRMesh* mesh)
    : mesh(mesh)
    , positions(mesh ? ZDRMeshGetVertices(mesh) : nullptr)
{
}

HBRef<ZDRMesh> ZDRMeshCreateWorkingCopy(ZDRMesh* mesh)
{
    // The loops walk the sources of the original while those of the copy are replaced, so the
    // indexes hold. The index also serves as the input set.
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

using Joint = ZDRMeshBending::Joint;
using Four = ZDRJointMatrix::Four;

Joint jointOf(const ZDRJointMatrix& m)
{
    // Turns rows into columns: the fourth numbers of the three rows become the translation. A
    // vertex is then x, y and z times one column each, plus the translation, with no sums across a
    // vector.
    Joint joint{m.x, m.y, m.z, Four{}};
    _MM_TRANSPOSE4_PS(joint.x, joint.y, joint.z, joint.translation);
    return joint;
}

ZDRVector3 vectorOf(const Four& numbers)
{
    return {double(numbers[0]), double(numbers[1]), double(numbers[2])};
}

// The inverse transpose. A joint that flattens space adds nothing to normals.
Joint turnOf(const ZDRJointMatrix& m)
{
    // Each cofactor row is the cross product of the other two rows, and divided by the determinant
    // they are the inverse transpose. A scale of 2 along x gives the cofactors (1, 0, 0), (0, 2,
    // 0), (0, 0, 2) and the determinant 2, so the rows are (0.5, 0, 0), (0, 1, 0), (0, 0, 1).
    const ZDRVector3 rows[] = {vectorOf(m.x), vectorOf(m.y), vectorOf(m.z)};
    ZDRVector3 cofactors[3];
    for (int i = 0; i < 3; i++)
        ZDRVector3CrossProduct(rows[(i + 1) % 3], rows[(i + 2) % 3], &cofactors[i]);
    double determinant = ZDRVector3Dot(rows[0], cofactors[0]);
    if (determinant == 0)
        return Joint();
    auto row = [&](int i) {
        ZDRVector3 turned = cofactors[i] * (1 / determinant);
        return Four{float(turned.x), float(turned.y), float(turned.z), 0};
    };
    Joint turn{row(0), row(1), row(2), Four{}};
    _MM_TRANSPOSE4_PS(turn.x, turn.y, turn.z, turn.translation);
    return turn;
}

bool isRigid(const ZDRJointMatrix& m)
{
    // The rows must have length 1 and be at right angles: a dot product of 1 with themselves and 0
    // with each other, within 1e-5. Such a matrix is its own inverse transpose, mirrored ones
    // included. The translation doesn't matter here.
    const ZDRVector3 rows[] = {vectorOf(m.x), vectorOf(m.y), vectorOf(m.z)};
    for (int i = 0; i < 3; i++) {
        for (int k = i; k < 3; k++) {
            if (std::abs(ZDRVector3Dot(rows[i], rows[k]) - (i == k)) > 1e-5)
                return false;
        }
    }
    return true;
}

// One kind of values. Floats side by side, which nearly all meshes have, are read and written in
// place; others are converted before and afterwards.
class Values {
public:
    // Takes as many values as both sources have. With none the pointers stay null, so get and set
    // need an index below count().
    Values(const ZDRMeshSource* from, ZDRMeshSource* to)
        : target(to)
        , valueCount(std::min(ZDRVertexReader(from).count(), ZDRVertexReader(to).count()))
    {
        if (!valueCount)
            return;
        if (isPacked(from) && isPacked(to)) {
            // From bytes to floats: a stride of 12 becomes 3.
            inStride = from->accessor->stride / 4;
            outStride = to->accessor->stride / 4;
            in = reinterpret_cast<const float*>(ZDRMeshSourceGetData(from)->bytes());
            out = reinterpret_cast<float*>(const_cast<uint8_t*>(ZDRMeshSourceGetData(to)->bytes()));
            return;
        }
        // Three floats for each value, which fits the default strides. Reading and writing share
        // this buffer, so a value has to be read before it is set.
        converted.resize(size_t(valueCount) * 3);
        ZDRVertexReader reader(from);
        for (int64_t i = 0; i < valueCount; i++) {
            ZDRVector3 value = reader.vector3(i);
            converted[size_t(i) * 3] = float(value.x);
            converted[size_t(i) * 3 + 1] = float(value.y);
            converted[size_t(i) * 3 + 2] = float(value.z);
        }
        in = out = converted.data();
    }
    ~Values()
    {
        // Nothing is written for packed sources, whose buffer is empty.
        ZDRVertexWriter writer(target);
        for (size_t i = 0; i < converted.size(); i += 3) {
            const double numbers[] = {
                double(converted[i]), double(converted[i + 1]), double(converted[i + 2])};
            writer.write(int64_t(i / 3), numbers, 3);
        }
    }
    // A copy would point into the buffer of the first one and write to the target a second time.
    Values(const Values&) = delete;

    int64_t count() const { return valueCount; }
    Four get(int64_t i) const
    {
        const float* value = in + i * inStride;
        return Four{value[0], value[1], value[2], 0};
    }
    void set(int64_t i, const Four& value) const
    {
        // Three numbers are written. A fourth component, if the source has one, stays as it is.
        float* place = out + i * outStride;
        place[0] = value[0];
        place[1] = value[1];
        place[2] = value[2];
    }

private:
    static bool isPacked(const ZDRMeshSource* source)
    {
        // The stride may be more than 12, so that floats with others between them can be used in
        // place too. The length check keeps the pointers within the data.
        const ZDRSourceAccessor* accessor = source->accessor;
        return accessor->baseType == kZDRBaseTypeFloat && !accessor->offset
            && accessor->componentsCountPerValue >= 3 && accessor->stride % 4 == 0
            && accessor->stride >= 12
            && ZDRMeshSourceGetData(source)->length() >= accessor->count * accessor->stride;
    }

    ZDRMeshSource* target;
    int64_t valueCount;
    int64_t inStride = 3, outStride = 3; // in floats
    const float* in = nullptr;
    float* out = nullptr;
    std::vector<float> converted;
};

// Plain pointers: the compiler can't know that what is written doesn't change a vector.
struct Influences {
    // The influences of vertex v go from starts[v] up to, but not including, starts[v + 1]. So
    // there is one start more than there are vertices.
    const int64_t* starts;
    const int16_t* joints;
    const float* weights;

    Joint sumOf(const Joint* matrices, int64_t vertex) const
    {
        // A vertex without influences gets a sum of zeros, which puts it at the origin.
        Four x{}, y{}, z{}, translation{};
        for (int64_t i = starts[vertex], end = starts[vertex + 1]; i < end; i++) {
            const Joint& joint = matrices[joints[i]];
            float weight = weights[i];
            x += joint.x * weight;
            y += joint.y * weight;
            z += joint.z * weight;
            translation += joint.translation * weight;
        }
        return {x, y, z, translation};
    }
};

void normalize(Four* vector)
{
    Four square = *vector * *vector;
    float length = std::sqrt(square[0] + square[1] + square[2]);
    // A vector of length 0, such as one whose joints all flatten space, is left as it is.
    if (length > 0)
        *vector /= length;
}

} // namespace

void ZDRMeshBending::bend(
    ZDRMesh* mesh, const ZDRSkin* skin, std::span<const ZDRJointMatrix> matrices, ZDRMesh* bent)
{
    // Clearing keeps the memory for the next frame.
    joints.clear();
    turns.clear();
    bool areRigid = true;
    for (const ZDRJointMatrix& matrix : matrices) {
        joints.push_back(jointOf(matrix));
        areRigid &= isRigid(matrix);
    }
    auto sourceOf = [](const ZDRMesh* of, ZDRMeshSourceSemantic semantic) {
        return ZDRMeshGetSourceWithSemanticAtIndex(of, semantic, 0);
    };
    Values positions(ZDRMeshGetVertices(mesh), ZDRMeshGetVertices(bent));
    Values normals(ZDRMeshGetNormals(mesh), ZDRMeshGetNormals(bent));
    Values tangents(
        sourceOf(mesh, kZDRMeshSemanticTexTangent), sourceOf(bent, kZDRMeshSemanticTexTangent));
    // With fewer normals than positions, the loop below would read past their end.
    bool hasNormals = normals.count() >= positions.count();
    bool hasTangents = tangents.count() >= positions.count();
    // If every joint is rigid, turns stays empty and the normals use the sum made for the
    // positions.
    for (size_t i = 0; hasNormals && !areRigid && i < matrices.size(); i++)
        turns.push_back(turnOf(matrices[i]));

    Influences influences{skin->starts.data(), skin->joints.data(), skin->weights.data()};
    // Vertices beyond those the skin knows aren't touched. An empty list of starts gives -1, and
    // the loop doesn't run.
    int64_t count = std::min(positions.count(), int64_t(skin->starts.size()) - 1);
    for (int64_t v = 0; v < count; v++) {
        Joint sum = influences.sumOf(joints.data(), v);
        Four p = positions.get(v);
        positions.set(v, sum.x * p[0] + sum.y * p[1] + sum.z * p[2] + sum.translation);
        if (hasNormals) {
            Joint turn = turns.empty() ? sum : influences.sumOf(turns.data(), v);
            Four n = normals.get(v);
            n = turn.x * n[0] + turn.y * n[1] + turn.z * n[2];
            // A sum of turns in different directions is shorter than 1 even when each of them is
            // rigid.
            normalize(&n);
            normals.set(v, n);
        }
        if (hasTangents) {
            // Tangents lie along the surface, so they follow the matrices themselves, without the
            // translation.
            Four t = tangents.get(v);
            tangents.set(v, sum.x * t[0] + sum.y * t[1] + sum.z * t[2]);
        }
    }
    ZDRMeshResetBoundingVolumes(bent);
}
