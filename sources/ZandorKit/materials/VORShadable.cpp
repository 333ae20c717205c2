/*
 * Gives materials and geometries GLSL of the application, as modifiers of the generated program or
 * as a whole program, and ties the modifiers' uniforms to properties. The state lies in a
 * VORShadableHelper that belongs to the runtime's entity and is made on first need. A changed
 * property arrives in didChangeValueForKey and goes through sendUniform to the helper or, for a
 * custom sampler, to its material property. On a presentation instance, modifiers, programs,
 * opacity and binding blocks are passed on to the model, while undefined keys are read from the
 * runtime's entity.
 */
#include "ZandorKit/materials/VORShadable.h"

#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/materials/VORShadableHelperInternal.h"
#include "ZandorRuntime/Model/ZDRModelDescription.h"

HBString* const VORShaderModifierEntryPointGeometry = "VORShaderModifierEntryPointGeometry"_hb;
HBString* const VORShaderModifierEntryPointSurface = "VORShaderModifierEntryPointSurface"_hb;
HBString* const VORShaderModifierEntryPointLightingModel =
    "VORShaderModifierEntryPointLightingModel"_hb;
HBString* const VORShaderModifierEntryPointFragment = "VORShaderModifierEntryPointFragment"_hb;

static constexpr VORMember kMembers[] = {
    VORProperty<&VORShadable::program, &VORShadable::setProgram>("program"_hb, kVORMemberHidden),
    VORProperty<&VORShadable::shaderModifiers, &VORShadable::setShaderModifiers>(
        "shaderModifiers"_hb, kVORMemberHidden),
};

constinit VORClass kVORShadableClass{
    {.name = "VORShadable", .base = &kVOREntityClass, .members = kMembers}};

VORShadableHelper* VORShadable::helper() const
{
    // A reference to the field, so the assignment below stores the new helper for later calls.
    auto& helper = state<VORShadableReserved>().helper;
    if (!helper) {
        helper = HBCreate<VORShadableHelper>();
        helper->entity = HBCast<ZDREntity>(coreObject());
    }
    return helper;
}

void VORShadable::syncPeerModel()
{
    VOREntity::syncPeerModel();
    // The helper goes with the entity, so it is looked up afresh after the base class has
    // synchronized.
    state<VORShadableReserved>().helper =
        VORShadableHelperOfEntity(HBCast<ZDREntity>(coreObject()).get());
}

// Shader modifiers

HBRef<HBDictionary> VORShadable::shaderModifiers() const
{
    if (isPresentationInstance())
        return model<VORShadable>()->shaderModifiers();
    // Reads the field and not helper(), so that merely asking doesn't create a helper.
    auto& helper = state<VORShadableReserved>().helper;
    return helper ? helper->modifiers : nullptr;
}

void VORShadable::setShaderModifiers(const HBRef<HBDictionary>& modifiers)
{
    if (isPresentationInstance())
        return model<VORShadable>()->setShaderModifiers(modifiers);
    // The modifiers go first because the loop runs over the uniforms they declare. A value set
    // earlier, such as 0.5 for "rain", is sent now and without animation; uniforms that have no
    // value yet are passed over.
    helper()->setModifiers(modifiers);
    for (HBString* name : shaderModifiersUniformNames()) {
        if (auto value = valueForKey(name))
            sendUniform(name, value, false);
    }
}

HBArrayOf<HBString> VORShadable::shaderModifiersUniformNames() const
{
    if (isPresentationInstance())
        return model<VORShadable>()->shaderModifiersUniformNames();
    auto& helper = state<VORShadableReserved>().helper;
    std::vector<HBRef<HBString>> names;
    if (helper) {
        for (auto [name, type] : helper->uniformTypes)
            names.push_back(name);
    }
    return HBArrayOf<HBString>(names);
}

void VORShadable::sendUniform(
    const HBRef<HBString>& name, const HBRef<HBObject>& value, bool animates)
{
    auto property = HBCast<VORMaterialProperty>(value);
    // An undeclared name yields kZDRBaseTypeNone and so isn't taken for a sampler. Only a property
    // of the custom type is bound to this object under the name; one that has another place, such
    // as a diffuse slot, goes through the helper like a plain value.
    bool isSampler = helper()->uniformTypes.get(name, kZDRBaseTypeNone) == kZDRBaseTypePtr;
    if (isSampler && property && property->propertyType() == kVORMaterialPropertyCustom)
        property->synchronizeCustomPropertyWithParent(this, name);
    else
        helper()->sendUniform(name, value, animates);
}

void VORShadable::didChangeValueForKey(const HBString* key)
{
    auto& helper = state<VORShadableReserved>().helper;
    // Keys that aren't uniforms go straight to the base class, and no helper is made for them.
    if (helper && helper->uniformTypes.contains(key)) {
        auto name = HBStringCreateCopy(key);
        sendUniform(name, valueForKey(name), true);
    }
    VOREntity::didChangeValueForKey(key);
}

HBRef<HBObject> VORShadable::valueForUndefinedKey(const HBRef<HBString>& key) const
{
    if (isPresentationInstance()) {
        auto core = coreObject();
        // The address points into the entity's own memory, so the scene stays locked until the
        // value has been made from the bytes.
        ZDREntityLockScene lock(core);
        ZDRModelInfo place = ZDRHBTypeGetModelInfoAtPath(core, key);
        if (place.address)
            return VORHKValueFromTypedBytes(place.address, place.baseType);
    }
    return VOREntity::valueForUndefinedKey(key);
}

// The sampler's old picture stays with the property that had it.
void VORShadable::setValueForUndefinedKey(const HBRef<HBObject>& value, const HBRef<HBString>& key)
{
    auto old =
        isPresentationInstance() ? nullptr : HBCast<VORMaterialProperty>(valueForUndefinedKey(key));
    // Setting the same property again must not detach it, hence the comparison. A different one
    // has to leave before the new value is stored under the key.
    if (old && old != value)
        old->leaveParent(this, key);
    VOREntity::setValueForUndefinedKey(value, key);
}

// Programs

HBRef<VORProgram> VORShadable::program() const
{
    if (isPresentationInstance())
        return model<VORShadable>()->program();
    auto& helper = state<VORShadableReserved>().helper;
    return helper ? helper->currentProgram() : nullptr;
}

void VORShadable::setProgram(const HBRef<VORProgram>& program)
{
    if (isPresentationInstance())
        return model<VORShadable>()->setProgram(program);
    // Clearing a program that isn't there does nothing: no helper is made and no change is
    // reported.
    if (!program && !this->program())
        return;
    helper()->setProgram(program);
    helper()->sendProgram();
    // Calls the base class directly, past the override above, so "program" isn't looked up among
    // the uniforms.
    VOREntity::didChangeValueForKey("program"_hb);
}

bool VORShadable::isOpaque() const
{
    if (isPresentationInstance())
        return model<VORShadable>()->isOpaque();
    auto program = this->program();
    auto delegate = program ? program->delegate() : nullptr;
    // Uses helper(), which makes one if needed, so there is a flag even before anything was set.
    // The program's delegate receives that flag and has the last word.
    bool isOpaque = helper()->isOpaque;
    return delegate ? delegate->programIsOpaque(program, isOpaque) : isOpaque;
}

void VORShadable::setOpaque(bool isOpaque)
{
    if (isPresentationInstance())
        return model<VORShadable>()->setOpaque(isOpaque);
    helper()->setOpaque(isOpaque);
}

void VORShadable::handleBindingOfSymbol(const HBRef<HBString>& symbol, VORBindingBlock block)
{
    if (isPresentationInstance())
        return model<VORShadable>()->handleBindingOfSymbol(symbol, std::move(block));
    // The member pointer picks the table: setBlock serves binders here and unbinders in the next
    // method.
    helper()->setBlock(&VORShadableHelper::binders, symbol, std::move(block));
}

void VORShadable::handleUnbindingOfSymbol(const HBRef<HBString>& symbol, VORBindingBlock block)
{
    if (isPresentationInstance())
        return model<VORShadable>()->handleUnbindingOfSymbol(symbol, std::move(block));
    helper()->setBlock(&VORShadableHelper::unbinders, symbol, std::move(block));
}

// The values of uniforms have been copied by now.
void VORShadable::copyTo(VORAnimatable* copy) const
{
    VOREntity::copyTo(copy);
    auto shadable = static_cast<VORShadable*>(copy);
    // Has to follow the base class's copyTo: setShaderModifiers reads the values from the copy and
    // sends them to its entity.
    if (auto modifiers = shaderModifiers())
        shadable->setShaderModifiers(modifiers);
    auto& helper = state<VORShadableReserved>().helper;
    // A program held by this object's helper is copied from helper to helper. Otherwise program()
    // is asked, which on a presentation instance gives the model's. If that is null too,
    // setProgram returns early on a copy that has none.
    if (helper && helper->currentProgram())
        shadable->helper()->copyProgram(helper);
    else
        shadable->setProgram(program());
}
