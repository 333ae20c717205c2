#pragma once

#include "ZandorKit/classes/VOREntity.h"
#include "ZandorKit/materials/VORProgram.h"

#include <functional>

struct VORNode;
struct VORShadableHelper;

extern VORClass kVORShadableClass;

// Where a shader modifier changes the generated program, in this order: a vertex, the surface
// before it is lit, each light, and the colour that results. The first one sees the vertex, in the
// node's space, and the others the surface, in the camera's:
//
//   _geometry  vec4 position, vec3 normal, vec4 tangent, vec4 color, vec2 texcoords[8]
//   _surface   vec3 position, normal, tangent, bitangent, and view, which points to the eye; float
//              shininess; vec4 diffuse, ambient, specular, emission, reflective, transparent and
//              multiply. Where a picture is looked up stands beside it, as vec2 diffuseTexcoord and
//              so on, also for the normal map, but not for reflections
//   _light     vec4 intensity, and vec3 direction, which points to the light
//   _lightingContribution  vec3 ambient, diffuse and specular, to which each light adds
//   _output    vec4 color, multiplied by its alpha
//   u_time     seconds, everywhere
//   u_modelTransform, u_viewTransform, u_projectionTransform  mat4, everywhere: from the node's
//              space into the world, on into the camera's and into the picture. Also the products
//              u_modelViewTransform and u_modelViewProjectionTransform, and the way back of each:
//              u_inverseViewTransform * vec4(_surface.position, 1.) lies in the world
//
// Shadows follow the GLSL of geometries, not that of materials: what cuts or moves a shape stands
// there. A geometry that stands in from afar has the near one's, unless it has some of its own.
//
// "#pragma transparent" says that one can see through the surface, "#pragma opaque" that one can't.
// Functions follow "#pragma declaration", and what is done "#pragma body". Uniforms have lines of
// their own; they are int, float, vec2 to vec4, mat4 or sampler2D.
extern HBString* const VORShaderModifierEntryPointGeometry;
extern HBString* const VORShaderModifierEntryPointSurface;
extern HBString* const VORShaderModifierEntryPointLightingModel;
extern HBString* const VORShaderModifierEntryPointFragment;

// Sets a value of the program with GL before the node is drawn, or cleans up afterwards. On the
// thread that draws.
using VORBindingBlock = std::function<void(uint32_t programID, int32_t location,
    const HBRef<VORNode>& node, const HBRef<VORRenderer>& renderer)>;

// What materials and geometries have in common: GLSL of the application.
struct VORShadable : VOREntity {
    static constexpr VORClass& kClass = kVORShadableClass;

    // Pieces of GLSL by entry point. The uniforms that they declare are properties from then on,
    // which can be animated: material->setValue(0.5, "rain"_hb). A vec4 takes a VORVector4, not an
    // HGColor, and a sampler a VORMaterialProperty with a picture. One that belongs to something
    // already, such as material->diffuse(), keeps its place there. Any other is for one material: a
    // second one takes it and leaves the first black, so give each a copy (VORCopy).
    HBRef<HBDictionary> shaderModifiers() const;
    void setShaderModifiers(const HBRef<HBDictionary>& modifiers);
    HBArrayOf<HBString> shaderModifiersUniformNames() const;

    // Takes the place of the generated program. Its uniforms are no properties: they get their
    // values by VORProgram::setSemantic, from the blocks below or from the program's delegate.
    HBRef<VORProgram> program() const;
    void setProgram(const HBRef<VORProgram>& program);
    bool isOpaque() const; // with such a program
    void setOpaque(bool isOpaque);
    // For the symbols of that program. Null removes a block.
    void handleBindingOfSymbol(const HBRef<HBString>& symbol, VORBindingBlock block);
    void handleUnbindingOfSymbol(const HBRef<HBString>& symbol, VORBindingBlock block);

    HBRef<HBObject> valueForUndefinedKey(const HBRef<HBString>& key) const override;
    void setValueForUndefinedKey(const HBRef<HBObject>& value, const HBRef<HBString>& key) override;

protected:
    using VOREntity::VOREntity;

    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;
    void didChangeValueForKey(const HBString* key) override;

private:
    VORShadableHelper* helper() const; // made when it is missing
    void sendUniform(const HBRef<HBString>& name, const HBRef<HBObject>& value, bool animates);
};
