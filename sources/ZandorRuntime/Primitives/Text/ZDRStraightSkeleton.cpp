/*
 * Shrinks the outlines of a region step by step, until a given distance is reached or the outlines
 * can be followed no further. Constructing a Skeleton turns vertices into corners. Its move then
 * works in rounds: setOut gives the corners velocities, findNextMeeting finds when something
 * touches, advance goes there and writes the results into the vertices, and join merges what has
 * met. Splits and successors use the corner numbers from before join, so the order of these calls
 * matters. The two functions at the end work on the caller's component, or on a copy whose paths
 * are collected.
 */
#include "ZandorRuntime/Primitives/Text/ZDRStraightSkeleton.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

// Larger than any finite time, so meetings that do not happen drop out of every minimum.
static constexpr double kNever = std::numeric_limits<double>::infinity();

// What counts as equal, as a part of the outer outline's larger side.
static constexpr double kSamePlace = 1e-4;
static constexpr double kSameTime = 1e-6;
static constexpr double kNoArea = 1e-7; // of that side's square

// Positive when b points to the left of a: (1, 0) and (0, 1) give 1.
static double cross(const ZDRVector2& a, const ZDRVector2& b)
{
    return a.x * b.y - a.y * b.x;
}

// The places must differ, or there is no direction. For neighbours join sees to that.
static ZDRVector2 directionBetween(const ZDRVector2& from, const ZDRVector2& to)
{
    ZDRVector2 direction = to - from;
    ZDRVector2Normalize(&direction);
    return direction;
}

namespace {

struct Box {
    ZDRVector2 low, high;

    explicit Box(const ZDRVector2& point)
        : low(point)
        , high(point)
    {
    }
    void include(const ZDRVector2& point)
    {
        low = {std::min(low.x, point.x), std::min(low.y, point.y)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    }
    bool contains(const ZDRVector2& point, double tolerance) const
    {
        return point.x >= low.x - tolerance && point.x <= high.x + tolerance
            && point.y >= low.y - tolerance && point.y <= high.y + tolerance;
    }
    // Boxes that only touch meet as well, so a corner that just reaches an edge is still looked
    // at.
    bool meets(const Box& other) const
    {
        return low.x <= other.high.x && other.low.x <= high.x && low.y <= other.high.y
            && other.low.y <= high.y;
    }
};

// A corner of the moving outlines. Each outline has the filled side to its left, and its corners
// lie side by side in their list.
struct Corner {
    ZDRVector2 place;
    size_t first, last; // of the chain of vertices that have met in it
    // Passed on to whatever the corner merges with. The vertices of such a corner are not written.
    bool isFixed = false;

    size_t previous = 0, next = 0;
    ZDRVector2 velocity = {};
    bool isReflex = false;

    // False for fixed corners and for those where the outline turns back on itself.
    bool moves() const { return velocity != ZDRVector2(); }
    ZDRVector2 placeAfter(double time) const { return place + velocity * time; }
};

constexpr size_t kGone = SIZE_MAX;

// A reflex corner runs into an edge, which goes by its first corner.
struct Split {
    double time = kNever;
    size_t edge = kGone;
};

// Where a corner or an edge comes along until something happens.
struct Track {
    Box box;
    size_t corner;
    bool isEdge;
};

// Time is how far the edges move.
class Skeleton {
public:
    // The component needs the outer outline first, with at least one vertex. It must outlive the
    // skeleton and its vertices must stay in place, since pointers to them are kept.
    Skeleton(ZDRShapeConnectedComponent& component, std::vector<ZDRStraightSkeletonArc>* arcs)
        : outside(component.boundaries[0].vertices[0].position)
        , arcs(arcs)
    {
        for (const ZDRShapeVertex& vertex : component.boundaries[0].vertices)
            outside.include(vertex.position);
        // Tolerances for places, times and areas are scaled by this, so they fit small and large
        // shapes alike.
        size = std::max(outside.high.x - outside.low.x, outside.high.y - outside.low.y);
        for (ZDRShapeBoundary& boundary : component.boundaries) {
            size_t begin = corners.size();
            // Taken backwards, because setOut moves edges to their left and the filled side has to
            // be there.
            for (size_t i = boundary.vertices.size(); i > 0; i--) {
                ZDRShapeVertex& vertex = boundary.vertices[i - 1];
                corners.push_back({vertex.position, vertices.size(), vertices.size()});
                chain.push_back(kGone);
                vertices.push_back(&vertex);
            }
            closeOutline(corners, begin);
        }
        // Has to come before join, which would merge neighbours in one place and leave nothing to
        // compare.
        fixSharedPlaces();
        join(1e-9 * size);
    }

    // Each round that goes on has lost at least one corner, so the loop ends. After an early stop
    // the vertices keep what the last step wrote.
    void move(double radius)
    {
        for (double passed = 0, remaining = radius; !corners.empty();) {
            setOut();
            auto [time, split] = findNextMeeting(remaining);
            // A meeting almost at once would be a step without length, so all stop. The time may
            // also be infinite or beyond the end, hence the minimum.
            if ((time < kSameTime * size && time <= remaining)
                || !advance(std::min(time, remaining), passed))
                return;
            passed += time;
            // Turns negative when the next meeting lies beyond the end: with 5 remaining and a
            // meeting at 8 the corners move by 5, and -3 ends the loop.
            remaining -= time;
            if (remaining <= kSameTime * size)
                return;
            size_t before = corners.size();
            join(kSamePlace * size);
            // If nothing has merged, the next round would find the same meeting again. A split
            // that is not over would need the outline cut in two, which is not done here.
            if (corners.size() == before || (split != kGone && !isOver(splits[split], split)))
                return;
        }
    }

private:
    // The outline reaches from begin to the end of the list. A single corner becomes its own
    // neighbour.
    static void closeOutline(std::vector<Corner>& corners, size_t begin)
    {
        for (size_t i = begin; i < corners.size(); i++) {
            corners[i].previous = i == begin ? corners.size() - 1 : i - 1;
            corners[i].next = i + 1 == corners.size() ? begin : i + 1;
        }
    }

    // Outlines that touch have several vertices in one place, for which the faces have only one.
    void fixSharedPlaces()
    {
        std::vector<Corner*> sorted;
        for (Corner& corner : corners)
            sorted.push_back(&corner);
        // Equal places end up side by side, so comparing neighbours finds them all. Sorting
        // pointers leaves the corners in their order.
        std::sort(sorted.begin(), sorted.end(), [](const Corner* a, const Corner* b) {
            return a->place.x != b->place.x ? a->place.x < b->place.x : a->place.y < b->place.y;
        });
        for (size_t i = 1; i < sorted.size(); i++) {
            if (sorted[i]->place == sorted[i - 1]->place)
                sorted[i]->isFixed = sorted[i - 1]->isFixed = true;
        }
    }

    // Neighbours that have come this close become one. Outlines that enclose nothing any more go.
    void join(double distance)
    {
        auto absorbs = [&](Corner& corner, const Corner& other) {
            if (!(ZDRVector2Distance(corner.place, other.place) < distance))
                return false;
            // The first corner keeps its place and takes over the other's vertices: if its chain
            // ends in 4 and the other is only 7, chain[4] becomes 7 and so does last.
            chain[corner.last] = other.first;
            corner.last = other.last;
            corner.isFixed |= other.isFixed;
            return true;
        };
        std::vector<Corner> joined;
        successors.assign(corners.size(), kGone);
        for (size_t begin = 0, end; begin < corners.size(); begin = end) {
            // The first corner's predecessor is the last of its outline, which tells where the
            // outline ends.
            end = corners[begin].previous + 1;
            size_t first = joined.size();
            for (size_t i = begin; i < end; i++) {
                // The first corner is added without a comparison, as the one at the back belongs
                // to the outline before.
                if (joined.size() == first || !absorbs(joined.back(), corners[i]))
                    joined.push_back(corners[i]);
                successors[i] = joined.size() - 1;
            }
            // An outline is a ring, so its last corners can also lie at the first. After pop_back
            // the size is the number of the removed corner, and what led there now leads to the
            // first.
            while (joined.size() > first + 1 && absorbs(joined[first], joined.back())) {
                joined.pop_back();
                std::replace(successors.begin() + std::ptrdiff_t(begin),
                    successors.begin() + std::ptrdiff_t(end), joined.size(), first);
            }
            closeOutline(joined, first);
            // One or two corners have no area, so they go as well. Holes run the other way round
            // and count negative, hence the absolute value.
            if (std::abs(areaFrom(joined, first)) < kNoArea * size * size) {
                joined.erase(joined.begin() + std::ptrdiff_t(first), joined.end());
                std::fill(successors.begin() + std::ptrdiff_t(begin),
                    successors.begin() + std::ptrdiff_t(end), kGone);
            }
        }
        corners = std::move(joined);
    }

    // Adds up a fan of triangles around the first corner, to the end of the list, so the outline
    // must be the last one. The square (0, 0), (2, 0), (2, 2), (0, 2) gives (4 + 4) / 2 = 4.
    static double areaFrom(const std::vector<Corner>& corners, size_t first)
    {
        double sum = 0;
        for (size_t i = first + 2; i < corners.size(); i++)
            sum += cross(corners[i - 1].place - corners[first].place,
                corners[i].place - corners[first].place);
        return sum / 2;
    }

    // Both edges of a corner move by 1 while it moves along their bisector. Where the outline turns
    // back on itself there is none.
    void setOut()
    {
        for (Corner& corner : corners) {
            ZDRVector2 in = directionBetween(corners[corner.previous].place, corner.place);
            ZDRVector2 out = directionBetween(corner.place, corners[corner.next].place);
            ZDRVector2 sum = in + out;
            double square = ZDRVector2Dot(sum, sum);
            // The speed is 2 / |sum| and grows without bound towards a full turn. This limit keeps
            // it at 200 or below.
            bool turnsBack = square < 0.01 * 0.01;
            // The sum turned left lies on the bisector. From in (1, 0) and out (0, 1) come the sum
            // (1, 1), the square 2 and the velocity (-1, 1), which moves both edges by 1.
            corner.velocity = turnsBack || corner.isFixed
                ? ZDRVector2()
                : ZDRVector2{-sum.y, sum.x} * (2 / square);
            // A right turn, with more than 180 degrees on the filled side. Only these corners are
            // tested against edges.
            corner.isReflex = corner.moves() && cross(in, out) < 0;
        }
    }

    // With the corner that runs into an edge then, or kGone when only neighbours meet.
    std::pair<double, size_t> findNextMeeting(double limit)
    {
        std::vector<double> edgeTimes;
        for (const Corner& corner : corners)
            edgeTimes.push_back(timeUntilNextMeets(corner));
        // Needs at least one corner, which the loop in move ensures.
        double time = *std::min_element(edgeTimes.begin(), edgeTimes.end());
        double tolerance = kSameTime * size;
        // Splits after the first meeting of neighbours do not matter, so the tracks end there.
        findSplits(std::min(time + tolerance, limit));
        for (size_t i = 0; i < corners.size(); i++) {
            // The corner meets its next neighbour by then anyway, and join deals with that.
            if (splits[i].time >= edgeTimes[i] - tolerance)
                splits[i].time = kNever;
            time = std::min(time, splits[i].time);
        }
        // Times within the tolerance are one meeting, so a split shortly after neighbours meet is
        // reported too.
        auto first = std::find_if(splits.begin(), splits.end(),
            [&](const Split& split) { return split.time < time + tolerance; });
        return {time, first == splits.end() ? kGone : size_t(first - splits.begin())};
    }

    // The squared length of the edge over its closing speed. In the unit square (0, 0) moves by
    // (1, 1) and (1, 0) by (-1, 1): closing is 2 and the time 1 / 2.
    double timeUntilNextMeets(const Corner& corner) const
    {
        const Corner& next = corners[corner.next];
        ZDRVector2 way = next.place - corner.place;
        double closing = ZDRVector2Dot(corner.velocity - next.velocity, way);
        return corner.moves() && next.moves() && closing > 0 ? ZDRVector2Dot(way, way) / closing
                                                             : kNever;
    }

    // Looks only at edges whose tracks meet that of a corner, in their order along the longer side.
    void findSplits(double limit)
    {
        splits.assign(corners.size(), {});
        std::vector<Track> tracks = createTracks(limit);
        bool isWide = outside.high.x - outside.low.x > outside.high.y - outside.low.y;
        auto low = [=](const Track& track) { return isWide ? track.box.low.x : track.box.low.y; };
        auto high = [=](const Track& track) {
            return isWide ? track.box.high.x : track.box.high.y;
        };
        std::sort(tracks.begin(), tracks.end(),
            [=](const Track& a, const Track& b) { return low(a) < low(b); });
        std::vector<const Track*> open[2]; // of corners and edges
        // Tracks come by their low ends, so one that ended before this track cannot meet later
        // ones either and is dropped. Each pair is tested once, when its second track comes up.
        for (const Track& track : tracks) {
            auto& others = open[!track.isEdge];
            std::erase_if(others, [&](const Track* other) { return high(*other) < low(track); });
            for (const Track* other : others) {
                if (other->box.meets(track.box))
                    findSplit(track.isEdge ? other->corner : track.corner,
                        track.isEdge ? track.corner : other->corner);
            }
            open[track.isEdge].push_back(&track);
        }
    }

    std::vector<Track> createTracks(double limit) const
    {
        std::vector<Track> tracks;
        for (size_t i = 0; i < corners.size(); i++) {
            Track track{Box(corners[i].place), i, false};
            // Corners move in straight lines, so a box around both ends covers the whole way.
            track.box.include(corners[i].placeAfter(limit));
            if (corners[i].isReflex)
                tracks.push_back(track);
            // The corner's box grows into that of its edge, so the corner's own track has to be
            // stored before.
            track.isEdge = true;
            track.box.include(corners[corners[i].next].place);
            track.box.include(corners[corners[i].next].placeAfter(limit));
            tracks.push_back(track);
        }
        return tracks;
    }

    void findSplit(size_t number, size_t edge)
    {
        const Corner &corner = corners[number], &start = corners[edge], &end = corners[start.next];
        // The corner's own two edges touch it from the start.
        if (edge == number || start.next == number)
            return;
        ZDRVector2 along = directionBetween(start.place, end.place);
        ZDRVector2 fromStart = corner.place - start.place, fromEnd = corner.place - end.place;
        // With an edge from (0, 0) to (4, 0) whose ends move by (1, 1) and (-1, 1), and a corner
        // at (2, 3) moving by (0, -2), closing is -3 and the time -3 / -3 = 1. The corner is then
        // 1 past the start and 1 before the end, so it hits.
        double closing = cross(start.velocity - corner.velocity, along);
        double time = cross(fromStart, along) / closing;
        double beyondStart =
            ZDRVector2Dot(fromStart + (corner.velocity - start.velocity) * time, along);
        double beyondEnd = ZDRVector2Dot(fromEnd + (corner.velocity - end.velocity) * time, along);
        double tolerance = 1e-6 * size; // corners can run straight into each other
        // Only here is the division checked: when corner and edge hardly approach, closing is near
        // zero and the time is of no use.
        if (std::abs(closing) > 1e-5 && time >= 0 && time < splits[number].time
            && beyondStart >= -tolerance && beyondEnd <= tolerance)
            splits[number] = {time, edge};
    }

    // False when a corner would leave the shape; nothing has moved then.
    bool advance(double time, double passed)
    {
        for (const Corner& corner : corners) {
            if (!outside.contains(corner.placeAfter(time), 1e-9 * size))
                return false;
        }
        for (Corner& corner : corners) {
            ZDRVector2 start = std::exchange(corner.place, corner.placeAfter(time));
            // A corner at rest adds an arc too, with both ends in one place.
            if (arcs)
                arcs->push_back({start, corner.place});
            // All vertices that have met in the corner get the same result. The distance counts
            // from the very start, not from this step.
            for (size_t i = corner.first; i != kGone && !corner.isFixed; i = chain[i]) {
                vertices[i]->insetPosition = corner.place;
                vertices[i]->insetDistance = passed + time;
            }
        }
        return true;
    }

    // The corner and the edge have become neighbours, because all between them has vanished.
    bool isOver(const Split& split, size_t corner) const
    {
        // Both numbers are from before join, so they go through successors. The corner must now be
        // one of the edge's two ends. If either has vanished with its outline, the answer is false
        // and move stops.
        size_t joined = successors[corner], edge = successors[split.edge];
        return joined != kGone && edge != kGone && (joined == edge || joined == corners[edge].next);
    }

    Box outside; // of the outer outline
    double size;
    std::vector<ZDRStraightSkeletonArc>* arcs;
    std::vector<ZDRShapeVertex*> vertices;
    std::vector<size_t> chain; // for each vertex the next one in its corner
    std::vector<Corner> corners;
    std::vector<size_t> successors; // of the corners before the last meeting
    std::vector<Split> splits;      // one for each corner
};

} // namespace

void ZDRShapeConnectedComponentSkeletonize(ZDRShapeConnectedComponent& component, double radius)
{
    if (radius > 0)
        Skeleton(component, nullptr).move(radius);
}

std::vector<ZDRStraightSkeletonArc> ZDRShapeConnectedComponentSkeletonizationCreateArcs(
    const ZDRShapeConnectedComponent& component, double radius)
{
    // The skeleton writes into the vertices, so it gets a copy and the caller's component stays as
    // it is.
    ZDRShapeConnectedComponent copy = component;
    std::vector<ZDRStraightSkeletonArc> arcs;
    if (radius > 0)
        Skeleton(copy, &arcs).move(radius);
    return arcs;
}
