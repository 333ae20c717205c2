#pragma once

#include "ZandorKit/classes/VOREntity.h"
#include "ZandorKit/materials/VORProgram.h"

#include <functional>

struct VORNode;
struct VORShadableHelper;

extern VORClass kVORShadableClass;

// Where a shader modifier changes the generated program, in this order: a vertex, the surface
// before it is lit, each light, and the colour that results.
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
    // HGColor, and a sampler a VORMaterialProperty.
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

protected:
    using VOREntity::VOREntity;

    void copyTo(VORAnimatable* copy) const override;
    void syncPeerModel() override;
    void didChangeValueForKey(const HBString* key) override;

private:
    VORShadableHelper* helper() const; // made when it is missing
    void sendUniform(const HBRef<HBString>& name, const HBRef<HBObject>& value, bool animates);
};
