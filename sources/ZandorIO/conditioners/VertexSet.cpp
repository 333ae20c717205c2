/*
 * Gives each distinct row of indices a number, counting up from 0. With uniform rows, insert first
 * tries the last vertex at the same position, then the hash table. Otherwise it tries the table
 * and then the chain of vertices at that position, where rows with different gaps can be joined. A
 * row that none of these finds is appended. The first column indexes the lists by position
 * unchecked, so it must be below positionCount.
 */
#include "ZandorIO/conditioners/VertexSetInternal.h"

namespace ZDRIOCollada {

VertexSet::VertexSet(size_t positionCount, size_t sourceCount, bool isUniform)
    : width(sourceCount + 1)
    , places(1024)
{
    if (isUniform) {
        recentAtPosition.resize(positionCount, kNone);
    } else {
        firstAtPosition.resize(positionCount, kNone);
        lastAtPosition.resize(positionCount, kNone);
    }
}

static uint32_t hashRow(const uint32_t* row, size_t width)
{
    uint64_t hash = row[0];
    for (size_t i = 1; i < width; i++)
        hash = (hash ^ (hash >> 29)) * 0x9E3779B97F4A7C15 + row[i];
    hash *= 0x9E3779B97F4A7C15;
    return uint32_t(hash >> 32);
}

bool VertexSet::agrees(uint32_t vertex, const uint32_t* row) const
{
    const uint32_t* present = &rows[vertex * width];
    for (size_t i = 0; i < width; i++) {
        // Only a gap in the row asked for is passed over. A gap in the present one counts as a
        // difference, since filling it is the work of findCompatible.
        if (row[i] != present[i] && row[i] != kNone)
            return false;
    }
    return true;
}

// Looks at a few vertices of the position only: a document can have all of its vertices at one.
uint32_t VertexSet::findCompatible(const uint32_t* row)
{
    if (firstAtPosition.empty())
        return kNone;
    int tries = 64;
    for (uint32_t vertex = firstAtPosition[row[0]]; vertex != kNone && tries--;
         vertex = nextAtPosition[vertex]) {
        uint32_t* present = &rows[vertex * width];
        bool isSame = true;
        for (size_t i = 1; i < width && isSame; i++)
            isSame = row[i] == present[i] || row[i] == kNone || present[i] == kNone;
        if (!isSame)
            continue;
        // Filled only once the whole row has agreed: (5, 2, kNone) and then (5, kNone, 7) become
        // the one vertex (5, 2, 7).
        for (size_t i = 1; i < width; i++) {
            if (present[i] == kNone)
                present[i] = row[i];
        }
        return vertex;
    }
    return kNone;
}

uint32_t VertexSet::append(const uint32_t* row)
{
    auto vertex = uint32_t(size());
    rows.insert(rows.end(), row, row + width);
    if (!firstAtPosition.empty()) {
        uint32_t& last = lastAtPosition[row[0]];
        (last == kNone ? firstAtPosition[row[0]] : nextAtPosition[last]) = vertex;
        last = vertex;
        nextAtPosition.push_back(kNone);
    }
    return vertex;
}

void VertexSet::remember(Place place)
{
    size_t mask = places.size() - 1;
    size_t at = place.hash & mask;
    while (places[at].vertex != kNone)
        at = (at + 1) & mask;
    places[at] = place;
}

uint32_t VertexSet::insert(const uint32_t* row)
{
    if (recentAtPosition.empty())
        return findOrAppend(row);
    uint32_t& recent = recentAtPosition[row[0]];
    if (recent == kNone || !agrees(recent, row))
        recent = findOrAppend(row);
    return recent;
}

uint32_t VertexSet::findOrAppend(const uint32_t* row)
{
    uint32_t hash = hashRow(row, width);
    size_t mask = places.size() - 1;
    for (size_t at = hash & mask; places[at].vertex != kNone; at = (at + 1) & mask) {
        if (places[at].hash == hash && agrees(places[at].vertex, row))
            return places[at].vertex;
    }
    uint32_t vertex = findCompatible(row);
    if (vertex == kNone)
        vertex = append(row);
    // At least half of the places stay empty, so each search ends at one. With 1024 places the
    // 513th entry gives 1026 > 1024, and the table grows to 4096, again a power of 2 as the mask
    // needs.
    if (2 * ++placesTaken > places.size()) {
        std::vector<Place> old(4 * places.size());
        old.swap(places);
        for (auto place : old) {
            if (place.vertex != kNone)
                remember(place);
        }
    }
    // The hash is that of the row asked for, not of the completed vertex, so one vertex can have
    // several places.
    remember({hash, vertex});
    return vertex;
}

std::vector<uint32_t> VertexSet::copyColumn(size_t column) const
{
    std::vector<uint32_t> indexes(size());
    for (size_t i = 0; i < indexes.size(); i++)
        indexes[i] = get(i, column);
    return indexes;
}

} // namespace ZDRIOCollada
