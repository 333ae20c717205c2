/*
 * Collects coloured lines for boxes, spheres, rays, axes and rectangles, and draws them together
 * with GL. Each shape becomes vertices and pairs of indexes in one of two lists, world or screen;
 * a commit draws both lists and empties them. The program and the GL objects are made at the first
 * drawing and kept until the resources are destroyed. As a full list commits by itself, adding a
 * shape can draw too, so the GL context must be current then as well.
 */
#include "ZandorRuntime/Engine/ZDRDebugInfos.h"

#include "Host/Base/HBFormat.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgramObject.h"

#include <array>
#include <cmath>
#include <epoxy/gl.h>
#include <numbers>
#include <span>

using Vertex = ZDRDebugInfos::Vertex;

static HBRef<HBString> copyDescription(const HBObject* infos)
{
    return HBStringCreateWithFormat("<ZDRDebugInfos %p>", static_cast<const void*>(infos));
}

static void finalize(HBObject* infos)
{
    ZDRDebugInfosDestroyResources(static_cast<ZDRDebugInfos*>(infos));
}

constinit HBClass kZDRDebugInfosContextClass{
    .name = "ZDRDebugInfos", .finalize = finalize, .copyDescription = copyDescription};

uint32_t ZDRDebugInfosGetTypeID()
{
    return ZDRTypeRegister(kZDRDebugInfosContextClass);
}

HBRef<ZDRDebugInfos> ZDRDebugInfosCreate(ZDREngineContext* context)
{
    auto infos = HBCreate<ZDRDebugInfos>();
    infos->engineContext = context;
    return infos;
}

// Collecting

enum { kWorldLines = 0, kScreenLines = 1 };

// Indexes have 16 bits and can reach 65536 vertices, so the limit on vertices must stay below
// that.
static constexpr size_t kMostVertices = 8192, kMostIndexes = 16384; // in one drawing

static void append(ZDRDebugInfos* infos, int list, std::span<const Vertex> vertices,
    std::span<const uint16_t> indexes)
{
    ZDRDebugInfos::Lines& lines = infos->lists[list];
    // A shape is never split: if it doesn't fit, what has been collected is drawn first. With 8190
    // vertices in the list, the 8 of a box cause a commit.
    if (lines.vertices.size() + vertices.size() > kMostVertices
        || lines.indexes.size() + indexes.size() > kMostIndexes)
        ZDRDebugInfosCommit(infos);
    // Read after the commit, which empties the list. The shape's indexes count from its own first
    // vertex and are moved up by this: with 16 vertices in the list, the edge 0, 4 becomes 16, 20.
    auto first = uint16_t(lines.vertices.size());
    lines.vertices.insert(lines.vertices.end(), vertices.begin(), vertices.end());
    for (uint16_t index : indexes)
        lines.indexes.push_back(uint16_t(first + index));
}

static uint8_t byteOf(float component)
{
    // Fractions are cut off, so 0.5 gives 127. Values outside 0 to 1 wrap and are not clamped: 1.5
    // gives 382, then 126. The step through int32_t keeps this defined, which a direct cast from
    // float to a byte is not.
    return uint8_t(int32_t(component * 255));
}

static Vertex makeVertex(const ZDRVector3& point, const ZDRColor4& color)
{
    return {float(point.x), float(point.y), float(point.z), byteOf(color.r), byteOf(color.g),
        byteOf(color.b), byteOf(color.a)};
}

void ZDRDebugInfosDrawBox(
    ZDRDebugInfos* infos, const ZDRAABB& box, const ZDRMatrix4x4* transform, const ZDRColor4& color)
{
    // The two corners of an edge differ in one bit of their numbers, as 2 and 6 do. This relies on
    // ZDRAABBComputeCorners giving each axis one bit.
    static constexpr uint16_t kEdges[] = {
        0, 1, 0, 2, 1, 3, 2, 3, 4, 5, 4, 6, 5, 7, 6, 7, 0, 4, 2, 6, 1, 5, 3, 7};
    ZDRVector3 corners[8];
    Vertex vertices[8];
    ZDRAABBComputeCorners(box, transform, corners, sizeof(ZDRVector3));
    for (int i = 0; i < 8; i++)
        vertices[i] = makeVertex(corners[i], color);
    append(infos, kWorldLines, vertices, kEdges);
}

// Three circles of latitude and three meridians.
void ZDRDebugInfosDrawSphere(ZDRDebugInfos* infos, const ZDRSphere& sphere,
    const ZDRMatrix4x4* transform, const ZDRColor4& color)
{
    constexpr int circlePoints = 12;
    constexpr double pi = std::numbers::pi;
    ZDRSphere moved = sphere;
    // The transform applies to centre and radius, not to the points, so the outline stays round
    // under an uneven scale too.
    if (transform)
        ZDRSphereXFormMatrix4x4(sphere, *transform, &moved);
    std::array<Vertex, 6 * circlePoints> vertices;
    std::array<uint16_t, 2 * 6 * circlePoints> indexes;
    auto addCircle = [&](int circle, auto&& pointAt) {
        for (int i = 0; i < circlePoints; i++) {
            int at = circle * circlePoints + i;
            ZDRVector3 point = pointAt(i * 2 * pi / circlePoints);
            vertices[size_t(at)] = makeVertex(moved.center + point * moved.radius, color);
            indexes[size_t(2 * at)] = uint16_t(at);
            // The remainder closes the circle: in circle 2, point 11 is vertex 35 and its line
            // goes back to vertex 24.
            indexes[size_t(2 * at + 1)] = uint16_t(circle * circlePoints + (i + 1) % circlePoints);
        }
    };
    for (int i = 0; i < 3; i++) {
        // The latitudes lie 45, 90 and 135 degrees from the y axis, the middle one being the
        // equator. The meridians are full circles, so turns of 0, 60 and 120 degrees space them
        // evenly.
        double theta = (i + 1) * pi / 4, psi = i * pi / 3;
        addCircle(i, [theta](double phi) -> ZDRVector3 {
            return {
                std::sin(theta) * std::cos(phi), std::cos(theta), std::sin(theta) * std::sin(phi)};
        });
        addCircle(3 + i, [psi](double phi) -> ZDRVector3 {
            return {std::cos(psi) * std::cos(phi), std::sin(phi), std::sin(psi) * std::cos(phi)};
        });
    }
    append(infos, kWorldLines, vertices, indexes);
}

void ZDRDebugInfosDrawRay(
    ZDRDebugInfos* infos, const ZDRVector3& from, const ZDRVector3& to, const ZDRColor4& color)
{
    // The far end has the inverted colour, which shows the direction: a red ray ends in cyan. Its
    // alpha is 1, whatever the start has.
    const Vertex vertices[] = {
        makeVertex(from, color), makeVertex(to, {1 - color.r, 1 - color.g, 1 - color.b, 1})};
    static constexpr uint16_t kIndexes[] = {0, 1};
    append(infos, kWorldLines, vertices, kIndexes);
}

void ZDRDebugInfosDrawAxes(ZDRDebugInfos* infos, const ZDRMatrix4x4& transform)
{
    Vertex vertices[6];
    for (int axis = 0; axis < 3; axis++) {
        // Each axis goes from the origin to its unit point, both moved by the transform. The same
        // comparisons give the colour: x is red, y green and z blue.
        ZDRVector3 ends[2] = {{}, {double(axis == 0), double(axis == 1), double(axis == 2)}};
        for (int i = 0; i < 2; i++) {
            ZDRVector3 moved;
            ZDRVector3MultMatrix4x4(ends[i], transform, &moved);
            vertices[2 * axis + i] =
                makeVertex(moved, {float(axis == 0), float(axis == 1), float(axis == 2), 1});
        }
    }
    static constexpr uint16_t kIndexes[] = {0, 1, 2, 3, 4, 5};
    append(infos, kWorldLines, vertices, kIndexes);
}

void ZDRDebugInfosDrawRect(ZDRDebugInfos* infos, const ZDRRect& rect, const ZDRColor4& color)
{
    double left = rect.x, right = rect.x + rect.width, low = rect.y, high = rect.y + rect.height;
    // Screen lines are drawn with the identity matrix, so the rectangle is in clip space: x and y
    // of -1 with a width and height of 2 cover the whole viewport.
    const Vertex vertices[] = {makeVertex({left, low, 0}, color),
        makeVertex({right, low, 0}, color), makeVertex({right, high, 0}, color),
        makeVertex({left, high, 0}, color)};
    static constexpr uint16_t kIndexes[] = {0, 1, 1, 2, 2, 3, 3, 0};
    append(infos, kScreenLines, vertices, kIndexes);
}

// Drawing

static void makeVertexArrays(ZDRDebugInfos* infos, HGLContext* glContext)
{
    // The objects of both lists are made together, so the first one answers for both.
    if (infos->lists[0].vertexArray)
        return;
    // GL contexts don't share vertex arrays. The one that made them is remembered, as they must be
    // deleted there.
    infos->glContext = glContext;
    for (ZDRDebugInfos::Lines& lines : infos->lists) {
        glGenVertexArrays(1, &lines.vertexArray);
        glGenBuffers(1, &lines.vertexBuffer);
        glGenBuffers(1, &lines.indexBuffer);
        glBindVertexArray(lines.vertexArray);
        glBindBuffer(GL_ARRAY_BUFFER, lines.vertexBuffer);
        // The vertex array remembers this binding, so drawLines gets the index buffer back with
        // it. The binding of GL_ARRAY_BUFFER is not remembered and must be made again before each
        // upload.
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, lines.indexBuffer);
        glEnableVertexAttribArray(0); // a_position
        glVertexAttribPointer(0, 3, GL_FLOAT, false, sizeof(Vertex), nullptr);
        glEnableVertexAttribArray(3); // a_color
        // Normalized: the bytes 0 to 255 reach the shader as 0 to 1, which undoes byteOf.
        glVertexAttribPointer(3, 4, GL_UNSIGNED_BYTE, true, sizeof(Vertex),
            reinterpret_cast<const void*>(offsetof(Vertex, r)));
    }
}

static void drawLines(ZDRRendererContext* context, const ZDRDebugInfos::Lines& lines,
    int32_t matrixLocation, const ZDRMatrix4x4& matrix)
{
    if (lines.vertices.empty())
        return;
    glBindVertexArray(lines.vertexArray);
    glBindBuffer(GL_ARRAY_BUFFER, lines.vertexBuffer);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(lines.vertices.size() * sizeof(Vertex)),
        lines.vertices.data(), GL_STREAM_DRAW);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(lines.indexes.size() * sizeof(uint16_t)),
        lines.indexes.data(), GL_STREAM_DRAW);
    // Sets a uniform of the program in use, so draw must have bound it before.
    ZDRRendererContextSetMatrix4x4UniformAtLocation(context, matrixLocation, &matrix, 1);
    glDrawElements(GL_LINES, GLsizei(lines.indexes.size()), GL_UNSIGNED_SHORT, nullptr);
}

static void draw(ZDRDebugInfos* infos)
{
    ZDRRendererContext* context = ZDREngineContextGetRendererContext(infos->engineContext);
    ZDRResourceManager* manager = ZDREngineContextGetResourceManager(infos->engineContext);
    if (!infos->program)
        infos->program = ZDRFXGLSLProgramCreateWithName("Debug"_hb);
    auto object = infos->program ? HBCast<ZDRFXGLSLProgramObject>(
                      ZDRResourceManagerMakeProgramResident(manager, infos->program, context))
                                 : nullptr;
    if (!object)
        return;
    makeVertexArrays(infos, ZDRRendererContextGetGLContext(context));
    ZDRRendererContextBindProgramObject(context, object);
    int32_t location = ZDRFXGLSLProgramObjectGetUniformLocationOfSymbolNamed(
        object, "u_modelViewProjectionTransform"_hb);
    // The points of world lines are in world space already, so view and projection are enough.
    ZDRMatrix4x4 viewProjection;
    ZDRMatrix4x4Mult(ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackView),
        ZDRRendererContextGetMatrix4x4(context, kZDRTransformStackProjection), &viewProjection);
    drawLines(context, infos->lists[kWorldLines], location, viewProjection);
    drawLines(context, infos->lists[kScreenLines], location, kZDRMatrix4x4Identity);
    ZDRRendererContextUnbindProgramObject(context);
    // The vertex array of a mesh is bound no more.
    context->boundMesh = ZDRRendererContext::unknownMesh();
    ZDRRendererContextBindReset(context, manager);
}

void ZDRDebugInfosCommit(ZDRDebugInfos* infos)
{
    if (infos->lists[0].vertices.empty() && infos->lists[1].vertices.empty())
        return;
    draw(infos);
    // The lists are emptied even if draw found no program; otherwise they would go on growing.
    // Clearing keeps their memory for the next lines.
    for (ZDRDebugInfos::Lines& lines : infos->lists) {
        lines.vertices.clear();
        lines.indexes.clear();
    }
}

void ZDRDebugInfosDestroyResources(ZDRDebugInfos* infos)
{
    infos->program = nullptr;
    std::vector<GLuint> arrays, buffers;
    for (ZDRDebugInfos::Lines& lines : infos->lists) {
        if (lines.vertexArray) {
            arrays.push_back(lines.vertexArray);
            buffers.insert(buffers.end(), {lines.vertexBuffer, lines.indexBuffer});
        }
        // Zeroes the GL names, so that the next drawing makes new objects. Lines not yet drawn are
        // lost.
        lines = {};
    }
    auto glContext = infos->glContext.get();
    if (!glContext || arrays.empty())
        return;
    // The deletion may come later, when the context is current. It works on copies of the names
    // because finalize calls this function too, and infos is gone by then.
    glContext->whenCurrent([arrays, buffers] {
        glDeleteVertexArrays(GLsizei(arrays.size()), arrays.data());
        glDeleteBuffers(GLsizei(buffers.size()), buffers.data());
    });
}
