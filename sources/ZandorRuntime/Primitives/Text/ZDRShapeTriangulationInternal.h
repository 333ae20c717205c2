#pragma once

#include "ZandorRuntime/Primitives/Text/ZDRShapeTriangulation.h"

#include <cstddef>

// Triangles that cover a large one around all points without gaps. Points and triangles go by
// number. An edge is 4 × triangle + place: it starts at that corner and runs counter-clockwise.
struct ZDRShapeTriangulation {
    static constexpr int32_t kNone = -1;

    struct Edge {
        bool isFixed = false;  // a piece of an outline
        bool isBorder = false; // of an odd number of outlines: only one of its sides is filled
    };
    struct Triangle {
        int32_t corners[3];
        int32_t across[3] = {kNone, kNone, kNone}; // the same edge, as the neighbour's
        Edge edges[3] = {};
        bool isVisited = false;
        bool isFilled = false;
    };

    std::vector<ZDRVector2> points; // the first three are the corners of the large triangle
    std::vector<Triangle> triangles;
    std::vector<int32_t> edgeFrom; // for each point one that starts there, once all are in
    std::vector<int32_t> stack;

    static int32_t next(int32_t edge) { return (edge & 3) == 2 ? edge - 2 : edge + 1; }
    static int32_t previous(int32_t edge) { return edge & 3 ? edge - 1 : edge + 2; }

    Triangle& triangleOf(int32_t edge) { return triangles[std::size_t(edge >> 2)]; }
    Edge& edge(int32_t edge) { return triangleOf(edge).edges[edge & 3]; }
    int32_t& across(int32_t edge) { return triangleOf(edge).across[edge & 3]; }
    int32_t& start(int32_t edge) { return triangleOf(edge).corners[edge & 3]; }
    int32_t end(int32_t edge) { return start(next(edge)); }
    const ZDRVector2& startPoint(int32_t edge) { return points[std::size_t(start(edge))]; }
    const ZDRVector2& endPoint(int32_t edge) { return points[std::size_t(end(edge))]; }

    void link(int32_t edge, int32_t opposite)
    {
        across(edge) = opposite;
        if (opposite != kNone)
            across(opposite) = edge;
    }
};

// Makes the way between two points a row of triangle edges. False when it crosses an outline.
bool ZDRShapeTriangulationAddEdge(ZDRShapeTriangulation& triangulation, int32_t from, int32_t to);
