/*
 * Converts points between world and viewport space, and finds where a segment meets the nodes of a
 * scene. A viewport point is unprojected at depths 0 and 1, which gives a world segment. HitTest
 * walks the nodes with it, moves it into the space of each, drops nodes whose bounding box it
 * misses, then tests the faces of the box or the triangles of the mesh. Hits gather in one vector
 * in the order of the walk. takeResults must come last, since it moves that vector out, sorted by
 * distance if asked.
 */
#include "ZandorRuntime/Utils/ZDRHitTest.h"

#include "ZandorRuntime/Controllers/ZDRMorpher.h"
#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRIndexReader.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRProjectionInfos.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Core/ZDRVertexReader.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Math/ZDRIntersection.h"

#include <cmath>
#include <limits>

// Keys of the options dictionary. Their text lacks the ZDR of the constants. A key that is absent
// leaves the default in Options.
HBString* const kZDRHitTestClipToZRange = "kHitTestClipToZRange"_hb;
HBString* const kZDRHitTestBackFaceCulling = "kHitTestBackFaceCulling"_hb;
HBString* const kZDRHitTestSkipTransparentNode = "kHitTestSkipTransparentNode"_hb;
HBString* const kZDRHitTestSkipHiddenNode = "kHitTestSkipHiddenNode"_hb;
HBString* const kZDRHitTestSortResults = "kHitTestSortResults"_hb;
HBString* const kZDRHitTestIgnoreChildNodes = "kHitTestIgnoreChildNodes"_hb;
HBString* const kZDRHitTestBoundingBoxOnly = "kHitTestBoundingBoxOnly"_hb;
HBString* const kZDRHitTestFirstFoundOnly = "kHitTestFirstFoundOnly"_hb;
HBString* const kZDRHitTestRootNode = "kHitTestRootNode"_hb;

// Projection

namespace {

// Clip space seen from a node, and the way back.
bool computeViewProjection(ZDRNode* pointOfView, ZDRScene* scene, double width, double height,
    ZDRMatrix4x4* viewProjection)
{
    ZDRProjectionInfos infos;
    if (!ZDRNodeGetProjectionInfos(pointOfView, &infos))
        return false;
    // Without a scene the depth range of the node stays as it is, so the same point can get
    // another depth than with one.
    if (scene && infos.flags & kZDRProjectionAutomaticZRange)
        ZDRAdjustZRangeOfProjectionInfos(&infos, pointOfView, scene);
    ZDRVector4 viewport{0, 0, width, height};
    const ZDRMatrix4x4& projection = ZDRProjectionInfosGetMatrix(&infos, &viewport);
    ZDRMatrix4x4 world, view = kZDRMatrix4x4Identity;
    ZDRNodeComputeWorldMatrix(pointOfView, &world);
    ZDRMatrix4x4Invert(world, &view);
    // Points are multiplied from the left, so the matrix that applies first, world to view, stands
    // first.
    ZDRMatrix4x4Mult(view, projection, viewProjection);
    return true;
}

// Takes the point with w = 1 and returns the result undivided: callers need w itself, to divide by
// it and to notice a 0.
ZDRVector4 multiply(const ZDRVector3& point, const ZDRMatrix4x4& m)
{
    ZDRVector4 result;
    ZDRVector4MultMatrix4x4({point.x, point.y, point.z, 1}, m, &result);
    return result;
}

} // namespace

// Passes no scene, so an automatic depth range isn't fitted to one.
bool ZDRProjectPoints(const ZDRVector3* points, int64_t count, ZDRNode* pointOfView,
    ZDRVector3* result, double width, double height)
{
    return ZDRProjectPoints(points, count, pointOfView, nullptr, result, width, height);
}

// When the point of view has no projection this returns false and leaves `result` untouched.
bool ZDRProjectPoints(const ZDRVector3* points, int64_t count, ZDRNode* pointOfView,
    ZDRScene* scene, ZDRVector3* result, double width, double height)
{
    ZDRMatrix4x4 viewProjection;
    if (!computeViewProjection(pointOfView, scene, width, height, &viewProjection))
        return false;
    ZDRProjectPoints(points, count, viewProjection, result, width, height);
    return true;
}

void ZDRProjectPoints(const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& viewProjection,
    ZDRVector3* result, double width, double height)
{
    for (int64_t i = 0; i < count; i++) {
        auto [x, y, z, w] = multiply(points[i], viewProjection);
        double scale = w == 0 ? 0 : float(1 / w);
        if (scale == 0)
            break;
        // From -1...1 in clip space to 0...width, 0...height and a depth of 0...1. With x = 1, w =
        // 2 and a width of 200, scale is 0.5 and the result (0.5 + 1) * 200 * 0.5 = 150.
        result[i] = {
            (x * scale + 1) * width * 0.5, (y * scale + 1) * height * 0.5, (z * scale + 1) * 0.5};
    }
}

bool ZDRUnProjectPoints(const ZDRVector3* points, int64_t count, ZDRNode* pointOfView,
    ZDRScene* scene, ZDRVector3* result, double width, double height)
{
    ZDRMatrix4x4 viewProjection;
    return computeViewProjection(pointOfView, scene, width, height, &viewProjection)
        && ZDRUnProjectPoints(points, count, viewProjection, result, width, height);
}

bool ZDRUnProjectPoints(const ZDRVector3* points, int64_t count, const ZDRMatrix4x4& viewProjection,
    ZDRVector3* result, double width, double height)
{
    ZDRMatrix4x4 inverse = kZDRMatrix4x4Identity;
    // Both are divisors below. Nothing has been written to `result` yet when this fails.
    if (width == 0 || height == 0) {
        ZDRLogErr("_ZDRUnProjectPoints : invalid viewport dimension");
        return false;
    }
    ZDRMatrix4x4Invert(viewProjection, &inverse);
    double scale = 1;
    for (int64_t i = 0; i < count; i++) {
        const ZDRVector3& point = points[i];
        // Undoes the mapping of ZDRProjectPoints: 150 in a width of 200 becomes 2 * 150 / 200 - 1
        // = 0.5, and depths 0 and 1 become -1 and 1.
        ZDRVector3 clip{2 * point.x / width - 1, 2 * point.y / height - 1, 2 * point.z - 1};
        auto [x, y, z, w] = multiply(clip, inverse);
        if (w == 0)
            ZDRLogErr("error in _ZDRUnProjectPoints");
        else
            scale = 1 / w;
        // Written only after the point has been read, so `points` and `result` may be the same
        // array, as in ZDRHitTestComputeHitSegment.
        result[i] = {x * scale, y * scale, z * scale};
    }
    return true;
}

bool ZDRHitTestComputeHitSegment(ZDRNode* pointOfView, ZDRScene* scene, ZDRVector3* start,
    ZDRVector3* end, double width, double height, double x, double y)
{
    // The same place at both ends of the depth range. The segment between them covers all that can
    // be seen at (x, y).
    ZDRVector3 points[2] = {{x, y, 0}, {x, y, 1}};
    if (!ZDRUnProjectPoints(points, 2, pointOfView, scene, points, width, height))
        return false;
    // Either end may be null if the caller doesn't want it. On failure neither is written.
    if (start)
        *start = points[0];
    if (end)
        *end = points[1];
    return true;
}

// Hit testing

namespace {

struct Options {
    explicit Options(const HBDictionary* options)
    {
        // Without a dictionary the defaults below hold.
        if (!options)
            return;
        // Writes only if the key is there, so that a missing key differs from one that is set to
        // false.
        auto read = [options](HBString* key, bool* option) {
            if (HBObject* value = options->get(key))
                *option = HBIsTrue(value);
        };
        read(kZDRHitTestClipToZRange, &clipToZRange);
        read(kZDRHitTestBackFaceCulling, &cullBackFaces);
        read(kZDRHitTestSkipTransparentNode, &skipTransparent);
        read(kZDRHitTestSkipHiddenNode, &skipHidden);
        read(kZDRHitTestSortResults, &sort);
        read(kZDRHitTestIgnoreChildNodes, &ignoreChildren);
        read(kZDRHitTestBoundingBoxOnly, &boxesOnly);
        read(kZDRHitTestFirstFoundOnly, &firstOnly);
        root = options->get<ZDRNode>(kZDRHitTestRootNode);
    }

    // On, only the segment itself counts; off, its line goes on beyond the end, but still not back
    // before the start.
    bool clipToZRange = true;
    bool cullBackFaces = true;
    // Has an effect only while skipHidden is on too, and only in HitTest::walk.
    bool skipTransparent = true;
    bool skipHidden = true;
    bool sort = true;
    bool ignoreChildren = false;
    bool boxesOnly = false;
    bool firstOnly = false;
    // Replaces the node at which the test starts. A plain pointer, used only during the call that
    // was given the dictionary.
    ZDRNode* root = nullptr;
};

// A skin is bent by the GPU; only a test needs the mesh as it is seen.
ZDRMesh* meshAsSeen(ZDRNode* node)
{
    // Falls back to the presentation mesh both without a skinner and when the skinner yields no
    // mesh.
    ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    ZDRMesh* bent = skinner ? ZDRSkinnerGetSkinnedMesh(skinner, node) : nullptr;
    return bent ? bent : ZDRNodeGetPresentationMesh(node);
}

// A triangle that the line meets. `face` is the index by which normalOfFace finds it again, so
// normals are computed for hits alone and not for each triangle.
struct Hit {
    int64_t face;
    double t; // on the line
};

// Called for a few triangles of thousands, and kept out of the way of the others.
[[gnu::noinline, gnu::cold]] void add(std::vector<Hit>* hits, int64_t face, double t)
{
    hits->push_back({face, t});
}

// Looks along a line, which is a point then. Triangles side by side see their common edge in the
// same place, so that no line passes between them.
class LineOfSight {
public:
    // `right` and `up` are perpendicular to the line, so all its points have the same two
    // coordinates. For direction (2, 0, 4) `right` is (1, 0, -0.5): the points (3, 0, 1) and (5,
    // 0, 5) both give 2.5. Dividing by the largest component keeps the factors within -1...1.
    explicit LineOfSight(const ZDRRay3& line)
        : line(line)
    {
        // Two axes, less what the line does along them while it follows the third.
        auto [x, y, z] = line.direction;
        double stepX = std::abs(x), stepY = std::abs(y), stepZ = std::abs(z);
        if (stepZ >= stepX && stepZ >= stepY) {
            right = {1, 0, -x / z};
            up = {0, 1, -y / z};
        } else if (stepY >= stepX) {
            right = {1, -x / y, 0};
            up = {0, -z / y, 1};
        } else {
            right = {-y / x, 1, 0};
            up = {-z / x, 0, 1};
        }
        lineRight = ZDRVector3Dot(line.origin, right);
        lineUp = ZDRVector3Dot(line.origin, up);
    }

    // Edges and corners belong to a triangle. It is met at origin + t direction.
    bool meets(const ZDRVector3& a, const ZDRVector3& b, const ZDRVector3& c, double* t) const
    {
        // Relative to the line, which is thus at (0, 0). If all corners lie on one side of it the
        // triangle can't contain it, and the second axis need not be computed.
        double aRight = ZDRVector3Dot(a, right) - lineRight;
        double bRight = ZDRVector3Dot(b, right) - lineRight;
        double cRight = ZDRVector3Dot(c, right) - lineRight;
        if (lowest(aRight, bRight, cRight) > 0 || highest(aRight, bRight, cRight) < 0)
            return false; // as nearly all triangles
        double aUp = ZDRVector3Dot(a, up) - lineUp;
        double bUp = ZDRVector3Dot(b, up) - lineUp;
        double cUp = ZDRVector3Dot(c, up) - lineUp;
        // The side of each edge on which the line passes: the same number for both triangles that
        // have it, negated.
        double ab = aRight * bUp - aUp * bRight;
        double bc = bRight * cUp - bUp * cRight;
        double ca = cRight * aUp - cUp * aRight;
        double area = ab + bc + ca;
        // An area of 0 is a triangle without extent or seen edge-on. Otherwise the line is inside
        // unless the signs are mixed; a 0 means on an edge, and counts. Corners (-1, -1), (2, -1),
        // (-1, 2) give 3, 3, 3 and area 9: inside. Either winding passes here, as testElement
        // chooses the side.
        if (area == 0 || (lowest(ab, bc, ca) < 0 && highest(ab, bc, ca) > 0))
            return false;
        // Each corner is weighted by the number of the edge opposite to it: `bc` is 0, and `a`
        // without weight, when the line passes through edge bc. The division by the squared length
        // makes t = 1 the end of `direction`, whatever its length.
        ZDRVector3 way = (a * bc + b * ca + c * ab) / area - line.origin;
        *t = ZDRVector3Dot(way, line.direction) / ZDRVector3Dot(line.direction, line.direction);
        return true;
    }

private:
    static double lowest(double a, double b, double c) { return std::min(std::min(a, b), c); }
    static double highest(double a, double b, double c) { return std::max(std::max(a, b), c); }

    ZDRRay3 line;
    ZDRVector3 right, up;
    double lineRight, lineUp;
};

// Nearly all of a test's time is spent here.
template <class Position>
std::vector<Hit> findHits(
    const ZDRIndexReader& indexes, Position position, const ZDRRay3& line, double range)
{
    std::vector<Hit> hits;
    LineOfSight sight(line);
    indexes.forEachTriangle([&, sight](int64_t face, uint32_t a, uint32_t b, uint32_t c) {
        double t;
        // Both ends of the range count as hits.
        if (sight.meets(position(a), position(b), position(c), &t) && t >= 0 && t <= range)
            add(&hits, face, t);
    });
    return hits;
}

std::vector<Hit> findHits(const ZDRIndexReader& indexes, const ZDRVertexReader& positions,
    const ZDRRay3& line, double range)
{
    // Asked once for the whole mesh and not at each vertex: each branch gets its own copy of the
    // loop, with its own way to read positions.
    if (positions.holdsFloats(3)) {
        return findHits(
            indexes, [positions](uint32_t i) { return positions.floatVector3(i); }, line, range);
    }
    return findHits(
        indexes, [positions](uint32_t i) { return positions.vector3(i); }, line, range);
}

// The order of the corners decides to which side the normal points. `face` must come from findHits
// with the same indexes, since the normal is set only when the triangle is visited.
ZDRVector3 normalOfFace(
    const ZDRIndexReader& indexes, const ZDRVertexReader& positions, int64_t face)
{
    ZDRVector3 normal;
    indexes.forEachTriangle(face, 1, [&](int64_t, uint32_t a, uint32_t b, uint32_t c) {
        ZDRTriangle3Normal(
            {{positions.vector3(a), positions.vector3(b), positions.vector3(c)}}, &normal);
    });
    return normal;
}

// One test of one world segment. It keeps a reference to the options, which must outlive it, and
// gathers results over all nodes until takeResults.
class HitTest {
public:
    HitTest(const ZDRSegment3& segment, const Options& options)
        : options(options)
        , segment(segment)
    {
    }

    void walk(ZDRNode* start)
    {
        ZDRNodeApplyHierarchy(start, [this](ZDRNode* node) {
            if (options.skipHidden && node->hidden)
                return kZDRNodeWalkOn;
            if (options.skipHidden && options.skipTransparent && node->opacity == 0)
                return kZDRNodeWalkSkipChildren;
            return test(node);
        });
    }

    // Tests this node alone, without a look at `hidden` or `opacity`, which `walk` checks before.
    // The return value tells the walk how to go on.
    ZDRNodeWalk test(ZDRNode* node);
    HBRef<HBArray> takeResults();

private:
    // The segment in the space of the node that is being tested. A point of its line is origin + t
    // direction, and counts for t from 0 to `range`.
    struct Local {
        ZDRNode* node;
        ZDRMatrix4x4 world;
        ZDRSegment3 segment;
        ZDRRay3 line;
        double range;
    };

    bool missesBox(const Local& local, const ZDRVector3& minimum, const ZDRVector3& maximum) const;
    void testBox(const Local& local, const ZDRVector3& minimum, const ZDRVector3& maximum);
    void testMesh(const Local& local, ZDRMesh* mesh);
    void testElement(const Local& local, ZDRMesh* mesh, int64_t elementIndex);
    void addResult(const Local& local, const ZDRVector3& point, const ZDRVector3& normal,
        int64_t element, int64_t face);
    // The first in the order of the walk, which need not be the nearest.
    bool isDone() const { return options.firstOnly && !results.empty(); }

    const Options& options;
    ZDRSegment3 segment;
    std::vector<HBRef<HBObject>> results;
};

ZDRNodeWalk HitTest::test(ZDRNode* node)
{
    // A node without geometry can still have children that are hit.
    if (!node->geometry)
        return kZDRNodeWalkOn;
    Local local{node, ZDRNodeGetWorldMatrix(node), {}, {},
        options.clipToZRange ? 1 : std::numeric_limits<double>::max()};
    ZDRMatrix4x4 inverse;
    // A scale of 0, for example, can't be undone. The matrices of the children contain this one,
    // so they can't be inverted either.
    if (!ZDRMatrix4x4Invert(local.world, &inverse))
        return kZDRNodeWalkSkipChildren;
    // Both ends are moved and the direction isn't normalized, so t = 0 and t = 1 remain the ends
    // of the segment in any node's space, however it is scaled.
    ZDRSegment3MultMatrix4x4(segment, inverse, &local.segment);
    local.line = {local.segment.a, local.segment.b - local.segment.a};

    // Has to come before the box and the mesh are read, or they could be those of the old weights.
    if (ZDRMorpher* morpher = ZDRNodeGetMorpher(node))
        ZDRMorpherUpdateIfNeeded(
            morpher, node); // its weights may have changed since the last frame
    ZDRVector3 minimum, maximum;
    bool hasBox = ZDRGetBoundingBox(node, false, &minimum, &maximum);
    // Only this node is ruled out; its children are tested against their own boxes.
    if (hasBox && missesBox(local, minimum, maximum))
        return kZDRNodeWalkOn;
    // A floor is tested by its box even if meshes are asked for. Without a box, neither case gives
    // a result.
    if (options.boxesOnly || ZDRNodeGetFloor(node)) {
        if (hasBox)
            testBox(local, minimum, maximum);
    } else if (ZDRMesh* mesh = meshAsSeen(node)) {
        testMesh(local, mesh);
    }
    return isDone() ? kZDRNodeWalkStop : kZDRNodeWalkOn;
}

bool HitTest::missesBox(
    const Local& local, const ZDRVector3& minimum, const ZDRVector3& maximum) const
{
    if (!options.clipToZRange)
        return !ZDRIntersectsRay3BoundingBox(local.line, minimum, maximum);
    // A segment that lies wholly inside crosses no side of the box, so this is asked separately.
    return !ZDRBoundingBoxContainsSegment3(minimum, maximum, local.segment)
        && !ZDRIntersectsSegment3BoundingBox(local.segment, minimum, maximum, nullptr);
}

void HitTest::testBox(const Local& local, const ZDRVector3& minimum, const ZDRVector3& maximum)
{
    ZDRVector3 corners[8];
    // The bits of the index choose the maximum: 4 for x, 2 for y, 1 for z. Corner 5 is (maximum x,
    // minimum y, maximum z).
    for (int i = 0; i < 8; i++) {
        corners[i] = {(i & 4 ? maximum : minimum).x, (i & 2 ? maximum : minimum).y,
            (i & 1 ? maximum : minimum).z};
    }
    // Corners are listed so that the cross product below points into the box. For {0, 2, 3, 1},
    // the side of minimum x, y cross y + z gives +x. A changed order would turn both culling and
    // the reported normal.
    static constexpr int faces[6][4] = {
        {0, 2, 3, 1}, {0, 4, 6, 2}, {2, 6, 7, 3}, {4, 5, 7, 6}, {5, 1, 3, 7}, {0, 1, 5, 4}};
    for (const auto& [a, b, c, d] : faces) {
        ZDRVector3 inward, point;
        ZDRVector3CrossProduct(corners[b] - corners[a], corners[c] - corners[a], &inward);
        // A line that runs against the inward normal leaves the box through this face, so it sees
        // its back. Materials have no say in this.
        if (options.cullBackFaces && ZDRVector3Dot(inward, local.line.direction) < 0)
            continue;
        auto meets = [&](auto function, const auto& line) {
            return function(line, corners[a], corners[b], corners[c], corners[d], &point);
        };
        bool isHit = options.clipToZRange ? meets(ZDRIntersectsSegment3Quad, local.segment)
                                          : meets(ZDRIntersectsRay3Quad, local.line);
        // No triangle is involved, so element and face are reported as 0.
        if (isHit && !isDone())
            addResult(local, point, -inward, 0, 0);
    }
}

void HitTest::testMesh(const Local& local, ZDRMesh* mesh)
{
    // Results before this index belong to nodes tested earlier, and mustn't be given this mesh.
    size_t first = results.size();
    for (int64_t i = 0; i < ZDRMeshGetElementsCount(mesh) && !isDone(); i++)
        testElement(local, mesh, i);
    // Here the face was found in a bent mesh, which isn't the one of the geometry, so the result
    // is given the mesh to which it refers.
    if (ZDRNodeGetSkinner(local.node) || ZDRNodeGetMorpher(local.node)) {
        for (size_t i = first; i < results.size(); i++)
            ZDRHitTestResultKeepMesh(static_cast<ZDRHitTestResult*>(results[i].get()), mesh);
    }
}

void HitTest::testElement(const Local& local, ZDRMesh* mesh, int64_t elementIndex)
{
    ZDRVertexReader positions(ZDRMeshGetVertices(mesh));
    const ZDRMeshElement* element = ZDRMeshGetElementAtIndex(mesh, elementIndex);
    // The side that counts: 1 is the front, -1 the back, 0 both.
    int side = options.cullBackFaces;
    const ZDRMaterial* material = ZDRGeometryGetMaterialAtIndex(local.node->geometry, elementIndex);
    // The material matters only while culling is asked for; without it both sides count already.
    if (side && material) {
        if (ZDRMaterialIsDoubleSided(material))
            side = 0;
        else if (ZDRMaterialGetCullMode(material) == kZDRCullModeFront)
            side = -1;
    }
    ZDRIndexReader indexes(element, positions.count());
    const ZDRSkinner* skinner = ZDRNodeGetSkinner(local.node);
    // Mirroring reverses the winding, so the computed normal points inwards. It is turned back
    // before it serves for culling and goes into the result.
    double outwards = skinner && ZDRSkinnerMirrorsMesh(skinner, mesh) ? -1 : 1;
    const auto& [origin, direction] = local.line;
    for (auto [face, t] : findHits(indexes, positions, local.line, local.range)) {
        ZDRVector3 normal = normalOfFace(indexes, positions, face) * outwards;
        // With direction (0, 0, -1) and normal (0, 0, 1) the product is -1: kept for side 1,
        // dropped for side -1. Both vectors are in the node's space, so a mirroring scale of the
        // node doesn't swap front and back.
        if (!side || ZDRVector3Dot(normal, direction) * side < 0)
            addResult(local, origin + direction * t, normal, elementIndex, face);
    }
}

void HitTest::addResult(const Local& local, const ZDRVector3& point, const ZDRVector3& normal,
    int64_t element, int64_t face)
{
    // The loop in testElement goes through all its hits, so this is what keeps them to one when
    // only the first is wanted.
    if (isDone())
        return;
    auto result = ZDRHitTestResultCreate();
    result->node = local.node;
    result->modelTransform = local.world;
    result->geometryIndex = element;
    result->faceIndex = face;
    result->localCoordinate = point;
    result->localNormal = normal;
    // The length of the normal depends on the caller: in testBox it grows with the size of the
    // face.
    ZDRVector3Normalize(&result->localNormal);
    // takeResults sorts by this, as world space is common to all nodes.
    ZDRVector3MultMatrix4x4(point, local.world, &result->worldCoordinate);
    results.push_back(std::move(result));
}

// Nearest first. Distances that are the same as floats keep the order of the walk.
HBRef<HBArray> HitTest::takeResults()
{
    auto distance = [this](HBObject* result) {
        // Squared distance from the start of the segment; the root wouldn't change the order.
        ZDRVector3 way = static_cast<ZDRHitTestResult*>(result)->worldCoordinate - segment.a;
        return float(ZDRVector3Dot(way, way));
    };
    if (!options.sort || results.size() < 2)
        return HBArrayCreateWithVector(std::move(results));
    auto sorted = HBArrayCreateMutableCopy(HBArrayCreateWithVector(std::move(results)).get());
    sorted->sort([&](HBObject* a, HBObject* b) {
        float distanceA = distance(a), distanceB = distance(b);
        // Negative if `a` is nearer: for 4 and 9 this is 0 - 1 = -1.
        return int(distanceA > distanceB) - int(distanceA < distanceB);
    });
    return sorted;
}

} // namespace

// Returns an empty array, not null, when nothing is hit. `options` is declared before `test`,
// which refers to it.
HBRef<HBArray> ZDRNodeCreateHitTestResultsWithSegment(
    ZDRNode* node, const ZDRSegment3& segment, const HBDictionary* dictionary)
{
    Options options(dictionary);
    HitTest test(segment, options);
    ZDRNode* start = options.root ? options.root : node;
    if (options.ignoreChildren)
        test.test(start);
    else
        test.walk(start);
    return test.takeResults();
}

HBRef<HBArray> ZDRSceneCreateHitTestResultsWithSegment(
    ZDRScene* scene, const ZDRSegment3& segment, const HBDictionary* options)
{
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    // Null means that the scene has no root node, unlike an empty array, which means no hits.
    return root ? ZDRNodeCreateHitTestResultsWithSegment(root, segment, options) : nullptr;
}

HBRef<HBArray> ZDRSceneCreateHitTestResultsAtPoint(ZDRScene* scene, ZDRNode* pointOfView,
    const HBDictionary* options, double x, double y, double width, double height)
{
    ZDRSegment3 segment;
    // Fails without a projection or with a width or height of 0; the result is null then and no
    // node is visited.
    if (!ZDRHitTestComputeHitSegment(
            pointOfView, scene, &segment.a, &segment.b, width, height, x, y))
        return nullptr;
    return ZDRSceneCreateHitTestResultsWithSegment(scene, segment, options);
}
