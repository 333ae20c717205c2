/*
 * Turns profiles, which are grids of u columns and v rows, into one indexed mesh. The vertex count
 * is checked against memory first. Then the vertices of the profiles are written one after the
 * other, row by row, and the indices are made in a second walk that goes by counts alone. Both
 * walks must therefore use the same order of profiles, rows, spans and columns, or the indices
 * point at the wrong vertices. The buffers are allocated once at their full size, and handed over
 * to data objects at the end.
 */
#include "ZandorRuntime/Primitives/ZDRProfileMesh.h"

#include "Host/Base/HBSystem.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMeshUtils.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

namespace {

// Stops at the first negative entry, so spans have to be filled from the front. A span of 0
// segments is still visited, because it has one sample.
template <class Visit> void forEachSpan(const ZDRProfile::Spans& spans, Visit&& visit)
{
    for (int i = 0; i < int(spans.size()) && spans[size_t(i)] >= 0; i++)
        visit(i, spans[size_t(i)]);
}

// A span has one sample more than segments, and neighbours do not share theirs: {2, 0, 3} gives 3
// + 1 + 4 = 8.
int64_t sampleCount(const ZDRProfile::Spans& spans)
{
    int64_t count = 0;
    forEachSpan(spans, [&](int, int64_t segments) { count += segments + 1; });
    return count;
}

// The single sample of a span with 0 segments lies at 0; the division would make it NaN.
float ratio(float dividend, int64_t divisor)
{
    return divisor ? dividend / float(divisor) : 0;
}

// Memory that becomes a data object without being copied.
template <class T> class Block {
public:
    // The extra byte keeps a count of 0 from asking malloc for 0 bytes, which may return null and
    // would then look like a lack of memory.
    explicit Block(int64_t count)
        : start(static_cast<T*>(std::malloc(size_t(count) * sizeof(T) + 1)))
    {
        if (!start)
            throw std::bad_alloc();
    }
    Block(const Block&) = delete;
    ~Block() { std::free(start); }

    T* get() const { return start; }
    HBRef<HBData> createData(int64_t count)
    {
        // The block gives up its memory here, so the destructor has nothing left to free and get()
        // returns null from now on. The count may be smaller than the one allocated, as it is for
        // indices.
        return HBDataCreateTakingOver(std::exchange(start, nullptr), count * int64_t(sizeof(T)));
    }

private:
    T* start;
};

// Vertices

class Vertices {
public:
    explicit Vertices(int64_t count)
        : count(count)
        , positions(count * 3)
        , normals(count * 3)
        , coordinates(count * 2)
    {
    }

    // Appends the vertices of one profile. The index of its first one is kept, so that the matrix
    // moves these and not those of earlier profiles.
    void add(const ZDRProfile& profile)
    {
        int64_t first = next;
        if (profile.curve)
            addTurnedCurve(profile);
        else
            addSurface(profile);
        if (profile.transform)
            transform(first, *profile.transform);
    }

    // To be called once, after all profiles are added: it empties the blocks, and takes the full
    // count whether or not that many vertices were written.
    HBRef<HBArray> createSources()
    {
        auto create = [this](Block<float>& block, ZDRMeshSourceSemantic semantic, int64_t length) {
            auto data = block.createData(count * length);
            return ZDRMeshSourceCreate(data, semantic, count, length, kHBNumberTypeFloat);
        };
        auto vertexSource = create(positions, kZDRMeshSemanticVertex, 3);
        auto normalSource = create(normals, kZDRMeshSemanticNormal, 3);
        auto coordinateSource = create(coordinates, kZDRMeshSemanticTexcoord, 2);
        return HBArrayCreate({vertexSource.get(), normalSource.get(), coordinateSource.get()});
    }

private:
    // The curve is asked for once in each column, and the angle is resolved once in each row.
    void addTurnedCurve(const ZDRProfile& profile)
    {
        std::vector<ZDRProfilePoint> columns;
        columns.reserve(size_t(sampleCount(profile.uSpans)));
        forEachSpan(profile.uSpans, [&](int span, int64_t segments) {
            for (int64_t m = 0; m <= segments; m++)
                columns.push_back(profile.curve(profile, span, ratio(float(m), segments)));
        });
        // Rays must not fall through the hole that rounding leaves there.
        if (profile.poleAtStart)
            columns.front().radius = 0;
        if (profile.poleAtEnd)
            columns.back().radius = 0;
        // Multiplying before dividing makes v exactly 1 in the last row of a full turn, which
        // addRow tests for.
        forEachSpan(profile.vSpans, [&](int, int64_t segments) {
            for (int64_t j = 0; j <= segments; j++)
                addRow(profile, columns, ratio(float(j) * profile.sweep, segments));
        });
    }

    void addRow(const ZDRProfile& profile, const std::vector<ZDRProfilePoint>& columns, float v)
    {
        using std::numbers::pi;
        double turn = v == 1 ? 0 : v; // the last row lies where the first one does, to the bit
        // The half turn added puts the first row at -z. A quarter further, at v = 0.25, the sine
        // is -1 and the row lies at -x, or at +x when the profile turns back. That mirroring also
        // reverses the side which the triangles face.
        double angle = 2 * pi * turn + pi, sine = std::sin(angle), cosine = std::cos(angle);
        double x = profile.turnsBack ? -sine : sine;
        float* position = positions.get() + next * 3;
        float* normal = normals.get() + next * 3;
        for (const ZDRProfilePoint& point : columns) {
            position[0] = float(point.radius * x);
            position[1] = float(point.height);
            position[2] = float(point.radius * cosine);
            normal[0] = float(point.normalOutwards * x);
            normal[1] = float(point.normalUpwards);
            normal[2] = float(point.normalOutwards * cosine);
            position += 3;
            normal += 3;
        }
        float* coordinate = coordinates.get() + next * 2;
        // The picture's middle is (0.5, 0.5), and t = 1 reaches its edge: the first row, with a
        // cosine of -1, ends at (1, 0.5). The sine is taken without the sign of turnsBack, so the
        // picture is not mirrored with the positions.
        if (profile.mapping == ZDRProfileMapping::Disc) {
            for (const ZDRProfilePoint& point : columns) {
                *coordinate++ = float(0.5 - 0.5 * point.t * cosine);
                *coordinate++ = float(0.5 - 0.5 * point.t * sine);
            }
        } else {
            // This takes v and not turn: the last row of a full turn needs 1 here although it lies
            // on the first, or the whole picture would run backwards through the last quads. With
            // a sweep of 0.25 the picture is cut off at a quarter, not squeezed.
            float s = profile.mapping == ZDRProfileMapping::Mirrored ? 1 - v : v;
            for (const ZDRProfilePoint& point : columns) {
                *coordinate++ = s;
                *coordinate++ = float(point.t);
            }
        }
        next += int64_t(columns.size());
    }

    // A row runs through all u spans before the next one starts, so that the vertex below is one
    // stride further, as the indices expect. Poles are not moved together here; the surface
    // function has to return the same point for the whole column.
    void addSurface(const ZDRProfile& profile)
    {
        forEachSpan(profile.vSpans, [&](int vSpan, int64_t rows) {
            for (int64_t j = 0; j <= rows; j++) {
                double v = ratio(float(j) * profile.sweep, rows);
                forEachSpan(profile.uSpans, [&](int uSpan, int64_t columns) {
                    for (int64_t m = 0; m <= columns; m++)
                        add(profile.surface(profile, uSpan, vSpan, ratio(float(m), columns), v));
                });
            }
        });
    }

    static void write(float* at, const ZDRVector3& vector)
    {
        at[0] = float(vector.x);
        at[1] = float(vector.y);
        at[2] = float(vector.z);
    }

    void add(const ZDRProfileVertex& vertex)
    {
        write(positions.get() + next * 3, vertex.position);
        write(normals.get() + next * 3, vertex.normal);
        coordinates.get()[next * 2] = float(vertex.coordinate.x);
        coordinates.get()[next * 2 + 1] = float(vertex.coordinate.y);
        next++;
    }

    // The normals are turned but not normalized again, hence the demand for a rigid matrix.
    void transform(int64_t first, const ZDRMatrix4x4& matrix)
    {
        for (int64_t i = first; i < next; i++) {
            float* position = positions.get() + i * 3;
            float* normal = normals.get() + i * 3;
            ZDRVector3 moved, turned;
            ZDRVector3MultMatrix4x4({position[0], position[1], position[2]}, matrix, &moved);
            ZDRVector3RotateAndScale({normal[0], normal[1], normal[2]}, matrix, &turned);
            write(position, moved);
            write(normal, turned);
        }
    }

    // The vertex that is written next, in all three blocks alike.
    int64_t count, next = 0;
    Block<float> positions, normals, coordinates;
};

// Indices

// The corners of a quad: a and c in its first row, d and b in the second.
template <class Index> struct Quad {
    Index a, c, d, b;
};

// Collects the indices of one element, from one or more profiles. Nothing is checked while
// writing, so the bound has to cover the worst case of them all.
template <class Index> class Indexes {
public:
    Indexes(ZDRMeshElementType type, int64_t bound)
        : type(type)
        , block(bound)
        , next(block.get())
    {
    }

    void add(const ZDRProfile& profile, int64_t firstVertex)
    {
        int64_t stride = sampleCount(profile.uSpans), row = firstVertex;
        forEachSpan(profile.vSpans, [&](int vSpan, int64_t rows) {
            // Only the first row of the first span counts as first: where a later span begins, the
            // last row before it has already drawn the line.
            for (int64_t j = 0; j < rows; j++, row += stride)
                addRow(profile, row, stride, !vSpan && !j);
            // Steps over the last row of samples, which starts no quads. With 2 segments there are
            // 3 rows, and the next span begins 3 strides on, unconnected.
            row += stride;
        });
    }

    HBRef<ZDRMeshElement> createElement()
    {
        // What was really written, which is usually below the bound. A strip writes nothing and
        // ends as the empty element.
        int64_t count = next - block.get();
        if (!count)
            return ZDRMeshElementGetEmptyElement();
        auto element = ZDRMeshElementCreate();
        element->type = type;
        element->count = uint32_t(count / ZDRMeshElementGetIndexCountPerPrimitive(element));
        auto data = block.createData(count);
        ZDRMeshElementSetIndexes(element, data, sizeof(Index));
        return element;
    }

private:
    void put(std::initializer_list<Index> vertices)
    {
        for (Index vertex : vertices)
            *next++ = vertex;
    }

    // With a stride of 5, vertex 0 gives a = 0, c = 1, d = 5 and b = 6.
    static Quad<Index> quadAt(int64_t vertex, int64_t stride)
    {
        return {
            Index(vertex), Index(vertex + 1), Index(vertex + stride), Index(vertex + stride + 1)};
    }

    // Quads at a pole are triangles.
    void addRow(const ZDRProfile& profile, int64_t row, int64_t stride, bool isFirstRow)
    {
        int64_t end = row + stride;
        forEachSpan(profile.uSpans, [&](int uSpan, int64_t columns) {
            int64_t quad = row, last = row + columns;
            // Moved on before the return below, since a span without quads still has a sample to
            // step over.
            row = last + 1;
            if (quad == last)
                return;
            if (!uSpan && profile.poleAtStart)
                addAtStart(quadAt(quad++, stride));
            // The last quad is held back for the pole. With 4 columns and two poles, quad 0 is a
            // triangle, 1 and 2 are whole, and 3 is a triangle. If a single column has both poles,
            // the start has already used it up and the end adds nothing.
            bool isAtEnd = row == end, endsAtPole = isAtEnd && profile.poleAtEnd && quad < last;
            last -= endsAtPole;
            if (type == kZDRMeshElementTriangles)
                addTriangles(quad, last, stride);
            else
                addOthers(quad, last, stride, isFirstRow, isAtEnd && !endsAtPole);
            if (endsAtPole)
                addAtEnd(quadAt(last, stride));
        });
    }

    void addTriangles(int64_t quad, int64_t last, int64_t stride)
    {
        Index* to = next;
        for (; quad < last; quad++, to += 6) {
            // Both triangles, a b c and a d b, share the diagonal and turn the same way, so they
            // face the same side.
            auto [a, c, d, b] = quadAt(quad, stride);
            to[0] = a;
            to[1] = b;
            to[2] = c;
            to[3] = a;
            to[4] = d;
            to[5] = b;
        }
        next = to;
    }

    // Each line once.
    void addOthers(int64_t quad, int64_t last, int64_t stride, bool isFirstRow, bool isAtEnd)
    {
        // A quad draws its edges a d and d b; its other two belong to its neighbours, except at
        // the first row and the last column. A grid of 2 by 2 quads thus has 8 + 2 + 2 = 12 lines.
        for (; quad < last; quad++) {
            auto [a, c, d, b] = quadAt(quad, stride);
            if (type == kZDRMeshElementPoints)
                put({a, c});
            if (type != kZDRMeshElementLines)
                continue;
            put({a, d, d, b});
            if (isFirstRow)
                put({a, c});
            if (isAtEnd && quad == last - 1)
                put({b, c});
        }
    }

    // Here a and d are the same point, so the triangle a d b would have no area and is left out.
    // Each row still has its own vertex at the pole, with its own normal and coordinate.
    void addAtStart(const Quad<Index>& quad)
    {
        auto [a, c, d, b] = quad;
        if (type == kZDRMeshElementTriangles)
            put({a, b, c});
        else if (type == kZDRMeshElementLines)
            put({a, b, a, c});
        else if (type == kZDRMeshElementPoints)
            put({a, c});
    }

    // Here c and b are the same point, and a b c is the triangle without area.
    void addAtEnd(const Quad<Index>& quad)
    {
        auto [a, c, d, b] = quad;
        if (type == kZDRMeshElementTriangles)
            put({a, d, b});
        else if (type == kZDRMeshElementLines)
            put({a, d, d, b});
        else if (type == kZDRMeshElementPoints)
            put({a, b});
    }

    ZDRMeshElementType type;
    Block<Index> block;
    Index* next;
};

// Must agree with the number of vertices that Vertices::add writes, as it also gives the first
// vertex of the next profile.
int64_t vertexCount(const ZDRProfile& profile)
{
    return sampleCount(profile.uSpans) * sampleCount(profile.vSpans);
}

// A quad is six indices of triangles, eight of lines or two of points at most.
int64_t boundOf(ZDRMeshElementType type, const ZDRProfile& profile)
{
    return vertexCount(profile) * (type == kZDRMeshElementTriangles ? 6 : 8);
}

// Counted in floating point, because the product of two large counts could overflow an integer
// before it is checked.
double boundOfVertices(std::span<const ZDRProfile> profiles)
{
    double count = 0;
    for (const ZDRProfile& profile : profiles)
        count += double(sampleCount(profile.uSpans)) * double(sampleCount(profile.vSpans));
    return count;
}

// The elements are numbered without gaps: a number that no profile uses gets an empty element, so
// the position in the array stays the element's number.
template <class Index>
HBRef<HBArray> createElements(ZDRMeshElementType type, std::span<const ZDRProfile> profiles)
{
    int last = 0;
    for (const ZDRProfile& profile : profiles)
        last = std::max(last, profile.element);
    std::vector<HBRef<HBObject>> elements;
    for (int i = 0; i <= last; i++) {
        int64_t bound = 0, vertex = 0;
        for (const ZDRProfile& profile : profiles)
            bound += profile.element == i ? boundOf(type, profile) : 0;
        Indexes<Index> indexes(type, bound);
        for (const ZDRProfile& profile : profiles) {
            if (profile.element == i)
                indexes.add(profile, vertex);
            // Also for profiles of other elements, because all of them share one run of vertices.
            vertex += vertexCount(profile);
        }
        elements.push_back(indexes.createElement());
    }
    return HBArrayCreateWithVector(std::move(elements));
}

} // namespace

bool ZDRPrimitiveFitsMemory(double vertexCount)
{
    static constexpr int kIndexCount = 6; // of triangles, which have the most
    // 8 floats and 6 indices are 32 + 24 = 56 bytes. With 16 GiB of memory, an eighth is 2 GiB,
    // enough for about 38 million vertices.
    static constexpr double kVertexSize = 8 * sizeof(float) + kIndexCount * sizeof(uint32_t);
    return vertexCount * kIndexCount < double(UINT32_MAX)
        && vertexCount * kVertexSize < double(HBGetMemorySize() / 8);
}

HBRef<ZDRMesh> ZDRMeshCreateFromProfiles(
    ZDRMeshElementType type, std::span<const ZDRProfile> profiles)
{
    try {
        // Comes before the integer counts and the allocations below, which rely on it. Too large a
        // shape and a failed allocation both end at the error log.
        if (ZDRPrimitiveFitsMemory(boundOfVertices(profiles))) {
            int64_t count = 0;
            for (const ZDRProfile& profile : profiles)
                count += vertexCount(profile);
            Vertices vertices(count);
            for (const ZDRProfile& profile : profiles)
                vertices.add(profile);
            // The width follows from the vertices of the whole mesh, so all elements get the same
            // one.
            auto elements = ZDRBytesPerIndexForVertexCount(count) == 2
                ? createElements<uint16_t>(type, profiles)
                : createElements<uint32_t>(type, profiles);
            auto sources = vertices.createSources();
            return ZDRMeshCreateWithMeshSourcesAndMeshElements(sources, elements);
        }
    } catch (const std::bad_alloc&) {
    }
    ZDRLogErr("A shape has too many segments");
    return nullptr;
}
