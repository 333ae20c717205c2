/*
 * Carries an application's GLSL program, shader modifiers, uniform values and opacity over to the
 * runtime material or geometry that a helper points at weakly. The setters hand their arguments to
 * post, which queues them on the current transaction or applies them at once under the scene's
 * lock; apply then changes the runtime object. While frames are drawn, the runtime calls back
 * through the delegate of its program, which leads to the helper, and the callbacks read the
 * current program and blocks under the helper's mutex. VORShadableHelperOfEntity goes the other
 * way and finds or rebuilds a helper from what an entity has. setProgram only stores and observes,
 * so that sending is a separate step.
 */
#include "ZandorKit/materials/VORShadableHelperInternal.h"

#include "Host/Base/HBNotificationCenter.h"
#include "ZandorKit/classes/VORNode.h"
#include "ZandorKit/context/VORRenderer.h"
#include "ZandorKit/materials/VORMaterialProperty.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDREffectSlot.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMeshSource.h"
#include "ZandorRuntime/Core/ZDRNotificationCenter.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"
#include "ZandorRuntime/FX/ZDRShaderModifier.h"

#include <algorithm>

constinit HBClass kVORShadableHelperClass{.name = "VORShadableHelper"};

using UniformTypes = decltype(VORShadableHelper::uniformTypes);

// The number decides how apply casts the argument object, so a command and the type that is posted
// with it have to change together.
enum : uint64_t {
    kSetProgram = 0,
    kSetModifiers = 1,
    kSetUniform = 2,
    kSetOpaque = 3,
    kSetLoadedProfile = 4,
};

// The program

// A public program as it was when it was set, for the flush.
struct ProgramTexts {
    // Keeps the helper alive while the command waits. applyProgram then makes it the object that
    // the delegate's callbacks get back.
    HBRef<VORShadableHelper> helper;
    HBRef<HBString> vertexShader, fragmentShader, name; // shaders are null for no program
    struct Symbol {
        HBRef<HBString> symbol, semantic;
        HBRef<HBDictionary> options;
    };
    std::vector<Symbol> symbols = {};
};

static HBRef<VORRenderer> rendererOf(const ZDREngineContext* context)
{
    return static_cast<VORRenderer*>(ZDREngineContextGetUserInfo(context));
}

static bool bindValue(ZDREngineContext* context, HBString* symbol, uint32_t programID,
    int32_t location, ZDRNode* node, HBObject* owner)
{
    auto helper = static_cast<VORShadableHelper*>(owner);
    // A block for the symbol wins, and the program's delegate is asked only when there is none.
    // True means that a block ran or that the delegate says it bound the symbol.
    if (auto block = helper->block(&VORShadableHelper::binders, symbol)) {
        block(programID, location, VORNode::nodeWithNodeRef(node), rendererOf(context));
        return true;
    }
    // Holds a reference of its own, since another thread may set a different program while the
    // delegate runs.
    auto program = helper->currentProgram();
    auto delegate = program ? program->delegate() : nullptr;
    return delegate
        && delegate->programBindValueForSymbol(
            program, symbol, location, programID, rendererOf(context));
}

static void unbindValue(ZDREngineContext* context, HBString* symbol, uint32_t programID,
    int32_t location, ZDRNode* node, HBObject* owner)
{
    auto helper = static_cast<VORShadableHelper*>(owner);
    // A symbol with a binder block never gets to the delegate, even when it has no unbinder: the
    // delegate didn't bind it and shouldn't be asked to undo it.
    if (helper->block(&VORShadableHelper::binders, symbol)) {
        if (auto block = helper->block(&VORShadableHelper::unbinders, symbol))
            block(programID, location, VORNode::nodeWithNodeRef(node), rendererOf(context));
        return;
    }
    auto program = helper->currentProgram();
    if (auto delegate = program ? program->delegate() : nullptr)
        delegate->programUnbindValueForSymbol(
            program, symbol, location, programID, rendererOf(context));
}

static void handleError(ZDRFXProgram*, HBError* error, HBObject* owner)
{
    auto program = static_cast<VORShadableHelper*>(owner)->currentProgram();
    auto delegate = program ? program->delegate() : nullptr;
    if (!delegate)
        delegate = HBCreate<VORProgramDelegate>(); // writes it to the log
    // Only the user info of the runtime's error goes on, under this library's domain and the code
    // 1. A null error gives a null user info.
    delegate->programHandleError(
        program, HBErrorCreate("VORErrorDomain"_hb, 1, error ? error->userInfo.get() : nullptr));
}

static bool isOpaque(HBObject* owner)
{
    auto helper = static_cast<VORShadableHelper*>(owner);
    auto program = helper->currentProgram();
    auto delegate = program ? program->delegate() : nullptr;
    // The delegate has the last word and gets the helper's flag to go by. Without a delegate the
    // flag itself is the answer.
    return delegate ? delegate->programIsOpaque(program, helper->isOpaque)
                    : helper->isOpaque.load();
}

// Of what the engine draws with: a geometry has an override material for it.
static ZDRMaterial* shadedMaterial(ZDREntity* entity, bool create)
{
    if (auto material = HBCast<ZDRMaterial>(entity))
        return material;
    auto geometry = HBCast<ZDRGeometry>(entity);
    // The override material is made only on request, so that merely looking at a geometry doesn't
    // change how it is drawn. An entity that is neither material nor geometry gives null.
    if (geometry && create && !ZDRGeometryGetOverrideMaterial(geometry))
        ZDRGeometrySetOverrideMaterial(geometry, ZDRMaterialCreate().get());
    return geometry ? ZDRGeometryGetOverrideMaterial(geometry) : nullptr;
}

// Goes from the profile to its main technique and on to pass 0. With create, each missing step is
// made on the way; without it, a missing profile or technique gives null and the material stays as
// it was.
static ZDRFXPass* firstPass(ZDRMaterial* material, bool create)
{
    ZDREffectProfile* profile = ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, create);
    if (!profile)
        return nullptr;
    const HBObject* identifier = ZDREffectProfileGetMainTechniqueID(profile);
    ZDRFXTechnique* technique =
        identifier ? ZDREffectProfileGetTechniqueWithID(profile, identifier) : nullptr;
    if (!technique && create) {
        auto made = ZDRFXTechniqueCreate();
        ZDREffectProfileSetTechniqueWithID(profile, "VORMaterialShader"_hb, made);
        // The raw pointer is used after made is gone, so it relies on the profile holding the
        // technique.
        technique = made;
    }
    if (technique && create && !ZDRFXTechniqueGetPassCount(technique))
        ZDRFXTechniqueAppendPass(technique, ZDRFXPassCreate().get());
    return technique ? ZDRFXTechniqueGetPassAtIndex(technique, 0) : nullptr;
}

// -1 for a semantic that is no attribute.
// Null for the program of a document.
static HBRef<VORShadableHelper> helperOfPass(const ZDRFXPass* pass)
{
    // applyProgram stores the helper as the delegate's user info, so a program that was built
    // there leads back to its helper.
    const ZDRFXProgram* program = pass ? ZDRFXPassGetProgram(pass) : nullptr;
    const ZDRFXProgramDelegate* delegate = program ? ZDRFXProgramGetDelegate(program) : nullptr;
    return delegate ? HBCast<VORShadableHelper>(ZDRFXProgramDelegateGetUserInfo(delegate))
                    : nullptr;
}

static int64_t attributeIndex(const HBString* semantic, const HBDictionary* options)
{
    static constexpr int64_t kFirstTexcoord = 6, kLastChannel = 7;
    if (HBEqual(semantic, kZDRMeshSourceSemanticVertex))
        return 0;
    if (HBEqual(semantic, kZDRMeshSourceSemanticNormal))
        return 1;
    if (HBEqual(semantic, kZDRMeshSourceSemanticColor))
        return 3;
    if (!HBEqual(semantic, kZDRMeshSourceSemanticTexcoord))
        return -1;
    int64_t channel = 0;
    if (options)
        VORUnboxInteger(options->get("mappingChannel"_hb), &channel);
    // Channel 2 gives 6 + 2 = 8. Channels out of range are held at the ends: -3 gives 6, and 9
    // counts as 7 and gives 13. Without options the channel is 0.
    return kFirstTexcoord + std::clamp<int64_t>(channel, 0, kLastChannel);
}

static void bindSymbol(ZDREffectProfile* profile, ZDRFXGLSLProgram* program, ZDRFXShader* shader,
    const ProgramTexts::Symbol& symbol)
{
    auto binding = ZDRFXBindingCreate();
    ZDRFXBindingSetSymbol(binding, symbol.symbol);
    // One name is the binding's symbol, its reference and the parameter's ID in the profile.
    // createProgram depends on this when it goes from a binding back to its semantic.
    ZDRFXBindingSetParamRef(binding, symbol.symbol);
    ZDRFXShaderAppendBinding(shader, binding);
    auto parameter = ZDRFXParameterCreate();
    ZDRFXParameterSetSemantic(parameter, symbol.semantic);
    ZDRFXParameterSetOptions(parameter, symbol.options);
    ZDREffectProfileSetParameterWithID(profile, symbol.symbol, parameter);
    int64_t index = attributeIndex(symbol.semantic, symbol.options);
    if (index >= 0)
        ZDRFXGLSLProgramSetAttributeIndex(program, symbol.symbol, index);
}

static void removeProgram(ZDREntity* entity)
{
    // Doesn't ask for creation, so that removing a program from a geometry without an override
    // material doesn't make one first.
    ZDRMaterial* material = shadedMaterial(entity, false);
    if (!material)
        return;
    // The material is changed and told before a geometry lets go of it, because afterwards the
    // geometry no longer leads to it.
    ZDRMaterialRemoveProfile(material, kZDREffectProfileGLSL);
    ZDRMaterialShadingDidUpdate(material);
    if (auto geometry = HBCast<ZDRGeometry>(entity))
        ZDRGeometrySetOverrideMaterial(geometry, nullptr);
}

static void applyProgram(ZDREntity* entity, const ProgramTexts& texts)
{
    // Both shaders are needed. With one missing, the entity keeps what it has, an earlier program
    // included.
    if (!texts.vertexShader || !texts.fragmentShader)
        return;
    ZDRMaterial* material = shadedMaterial(entity, true);
    // Only a pass whose program leads to a helper is used again. For anything else the profile
    // goes, and firstPass below starts with a new one instead of writing into a shared one.
    if (!helperOfPass(firstPass(material, false))) // copies share what a document has brought
        ZDRMaterialRemoveProfile(material, kZDREffectProfileGLSL);
    ZDRFXPass* pass = firstPass(material, true);
    auto program = ZDRFXGLSLProgramCreateWithSources(texts.vertexShader, texts.fragmentShader);
    ZDRFXProgramSetClientProgram(program, true);
    ZDREntitySetName(program, texts.name);
    // Looked up only now, since the steps above may have replaced the profile. It exists because
    // firstPass was told to create it.
    ZDREffectProfile* profile = ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, false);
    // All symbols are bound at the vertex shader, whatever their semantic.
    ZDRFXShader* shader = ZDRFXGLSLProgramGetShader(program, kZDRFXShaderStageVertex);
    for (const ProgramTexts::Symbol& symbol : texts.symbols)
        bindSymbol(profile, program, shader, symbol);
    ZDRFXProgramSetDelegate(program,
        ZDRFXProgramDelegateCreate(texts.helper, {bindValue, unbindValue, handleError, isOpaque})
            .get());
    ZDRFXPassSetDrawInstruction(pass, kZDRFXDrawGeometry);
    // The program goes into the pass last, when its symbols and its delegate are complete.
    ZDRFXPassSetProgram(pass, program);
    ZDRMaterialShadingDidUpdate(material);
}

// Shares the document's profile as it is and sets no delegate. A later applyProgram therefore
// finds no helper behind the pass and takes the profile out of this material before it builds its
// own, which leaves the other users of the profile alone.
static void applyLoadedProfile(ZDREntity* entity, ZDREffectProfile* profile)
{
    ZDRMaterial* material = shadedMaterial(entity, true);
    material->profiles[kZDREffectProfileGLSL] = profile;
    ZDRMaterialShadingDidUpdate(material);
}

// Commands

static bool apply(
    HBObject* object, uint64_t commandID, HBObject* arguments, HBString* keyPath, double)
{
    // The entity is held weakly and may be gone when the transaction is flushed. There is nothing
    // left to change then.
    auto entity = static_cast<VORShadableHelper*>(object)->entity.get();
    if (!entity)
        return true;
    switch (commandID) {
    case kSetProgram:
        // Without a box there is no program: sendProgram posts null to have the old one removed.
        if (auto texts = HBBoxGet<ProgramTexts>(arguments))
            applyProgram(entity, *texts);
        else
            removeProgram(entity);
        break;
    case kSetModifiers:
        ZDREntitySetShaderModifiers(entity, static_cast<HBArray*>(arguments));
        break;
    case kSetUniform: {
        auto list = static_cast<HBArray*>(arguments);
        // An animated uniform is named by its key path, any other by the second item of the list.
        // The first item is the value, and kHBNull fails the cast, so that the runtime gets null
        // for it.
        HBString* name = keyPath ? keyPath : list->at<HBString>(1);
        ZDREntitySetShaderModifierUniformValue(entity, name, HBCast<ZDRValue>(list->at(0)));
        break;
    }
    case kSetOpaque:
        // The new flag is already in the helper, where the isOpaque callback reads it. The
        // material only has to hear that its shading changed.
        if (ZDRMaterial* material = shadedMaterial(entity, false))
            ZDRMaterialShadingDidUpdate(material);
        break;
    case kSetLoadedProfile:
        applyLoadedProfile(entity, static_cast<ZDREffectProfile*>(arguments));
        break;
    }
    return true;
}

static void post(
    VORShadableHelper* helper, uint64_t commandID, HBObject* arguments, HBString* keyPath = nullptr)
{
    auto entity = helper->entity.get();
    if (!entity)
        return;
    ZDRTransaction* transaction = ZDRTransactionGetCurrent();
    // A transaction that isn't immediate keeps the command for its flush; otherwise the same
    // function runs right here. A key path also sets the flag next to it, and only sendUniform
    // passes one.
    if (!ZDRTransactionIsImmediate(transaction)) {
        ZDRTransactionAddCommand(transaction, nullptr, helper, entity, commandID, arguments,
            keyPath, keyPath != nullptr, apply);
        return;
    }
    ZDRTransactionLockScope flushLock; // the value may belong to another scene
    // Comes after the flush lock. Code that needs both has to keep this order, or two threads
    // could wait for each other.
    ZDREntityLockScene lock(entity);
    apply(helper, commandID, arguments, keyPath, 0);
}

// The helper

static void programDidChange(
    HBNotificationCenter*, HBObject* observer, HBString*, const void*, HBObject*)
{
    auto helper = static_cast<VORShadableHelper*>(observer);
    // Sends the texts anew, because the runtime works with a snapshot and doesn't see changes of
    // the public program by itself.
    helper->sendProgram();
    auto entity = helper->entity.get();
    // Posted after sendProgram, so that the change is queued or applied by the time a listener
    // hears of it.
    HBNotificationPost(
        kZDRSceneDidUpdateNotification, entity ? ZDRGetScene(entity).get() : nullptr);
}

VORShadableHelper::~VORShadableHelper()
{
    // programDidChange casts its observer without a check, so the helper must be out of the
    // notification center before it is gone.
    HBNotificationRemoveObserver(this, nullptr, nullptr);
}

HBRef<VORProgram> VORShadableHelper::currentProgram() const
{
    // The reference is taken under the lock and keeps the program alive for the caller, even if
    // setProgram replaces it right afterwards.
    std::lock_guard lock(mutex);
    return program;
}

void VORShadableHelper::setProgram(const HBRef<VORProgram>& wanted, HBRef<ZDREffectProfile> profile)
{
    // After the swaps this holds the old program and the parameter holds the old profile. Both are
    // let go after the lock, so that whatever their release sets off doesn't run under the mutex.
    HBRef<VORProgram> previous = wanted;
    {
        std::lock_guard lock(mutex);
        std::swap(program, previous);
        std::swap(loadedProfile, profile);
    }
    // The observation of the former program ends before the new one begins, so that changes of a
    // replaced program are no longer sent.
    HBNotificationRemoveObserver(this, VORProgramDidChangeNotification, nullptr);
    if (wanted)
        HBNotificationAddObserver(this, programDidChange, VORProgramDidChangeNotification, wanted);
}

void VORShadableHelper::sendProgram()
{
    HBRef<VORProgram> shown;
    HBRef<ZDREffectProfile> outdated;
    {
        std::lock_guard lock(mutex);
        shown = program;
        // From here on the texts are what counts, so a later copyProgram must not share the
        // document's profile any more.
        std::swap(outdated, loadedProfile);
    }
    if (!shown)
        return post(this, kSetProgram, nullptr);
    // The public program is read now and not at the flush. A change in between comes as a command
    // of its own through programDidChange.
    ProgramTexts texts{this, shown->vertexShader(), shown->fragmentShader(), shown->name()};
    for (HBString* symbol : shown->allSymbolsWithVorlaneSemantic())
        texts.symbols.push_back(
            {symbol, shown->semanticForSymbol(symbol), shown->optionsForSymbol(symbol)});
    post(this, kSetProgram, HBBoxCreate(std::move(texts)).get());
}

void VORShadableHelper::copyProgram(const VORShadableHelper* source)
{
    HBRef<VORProgram> copied;
    HBRef<ZDREffectProfile> profile;
    {
        // The source's lock is released before setProgram takes the one of this helper. Two
        // helpers that copy each other thus never hold one lock while they wait for the other.
        std::lock_guard lock(source->mutex);
        copied = source->program;
        profile = source->loadedProfile;
    }
    // The public program is shared, not duplicated: both helpers observe it and send its later
    // changes to their own entities.
    setProgram(copied, profile);
    // A profile that is still there means that the program is unchanged since it was loaded, so it
    // can be shared without building it again from its texts.
    if (profile)
        post(this, kSetLoadedProfile, profile);
    else
        sendProgram();
}

void VORShadableHelper::setOpaque(bool wanted)
{
    // exchange gives the old value, so that setting the same flag again posts nothing.
    if (isOpaque.exchange(wanted) != wanted)
        post(this, kSetOpaque, nullptr);
}

// The member pointer picks binders or unbinders. An empty block removes the entry, and for a
// binder this means that the delegate is asked for the symbol again.
void VORShadableHelper::setBlock(
    decltype(binders) VORShadableHelper::*table, const HBString* symbol, VORBindingBlock block)
{
    if (!symbol)
        return VORKitLogErr("a null symbol can't be bound");
    // Keys are compared by value, so the table gets a copy that the caller can't change later.
    auto key = HBStringCreateCopy(symbol);
    std::lock_guard lock(mutex);
    if (block)
        std::swap((this->*table)[key], block); // the old one goes after the lock
    else
        (this->*table).remove(key);
}

VORBindingBlock VORShadableHelper::block(
    const decltype(binders) VORShadableHelper::*table, const HBString* symbol) const
{
    std::lock_guard lock(mutex);
    // The block is returned as a copy and runs outside the mutex, so that it may itself call
    // setBlock on this helper.
    return (this->*table).get(symbol);
}

// Gathers the types of all modifiers in one table. sendUniform looks a name up there to learn how
// its value has to be written.
static void noteUniforms(const ZDRShaderModifier* modifier, UniformTypes* types)
{
    if (const HBDictionary* uniforms = ZDRShaderModifierGetUniforms(modifier)) {
        for (auto [name, type] : *uniforms)
            types->set(static_cast<HBString*>(const_cast<HBObject*>(name)),
                ZDRBaseType(static_cast<HBNumber*>(type)->integer()));
    }
}

static int32_t entryPointForKey(const HBString* key)
{
    // The place in this array becomes the runtime's entry point number through a cast in
    // setModifiers, so the order must match that enum. The surface key, second here, gives 1.
    HBString* const keys[] = {VORShaderModifierEntryPointGeometry,
        VORShaderModifierEntryPointSurface, VORShaderModifierEntryPointFragment,
        VORShaderModifierEntryPointLightingModel};
    auto known = std::find_if(
        std::begin(keys), std::end(keys), [key](HBString* one) { return HBEqual(one, key); });
    return known == std::end(keys) ? -1 : int32_t(known - keys);
}

void VORShadableHelper::setModifiers(const HBDictionary* given)
{
    // Types of the former modifiers go first, so that sendUniform refuses names that none of the
    // new ones declares.
    uniformTypes.clear();
    modifiers = given ? HBDictionaryCreateCopy(given) : nullptr;
    std::vector<HBRef<HBObject>> parsed;
    if (modifiers) {
        for (auto [key, text] : *modifiers) {
            auto name = HBCast<HBString>(key);
            auto source = HBCast<HBString>(text);
            int32_t entryPoint = name ? entryPointForKey(name) : -1;
            // A bad entry is logged and left out, while the others still go to the runtime. The
            // stored dictionary keeps it all the same.
            if (entryPoint < 0 || !source) {
                VORKitLogErr("ShaderModifiers - unkwnown entrypoint '%@'", key);
                continue;
            }
            auto modifier =
                ZDRShaderModifierCreate(source, ZDRShaderModifierEntryPoint(entryPoint));
            // Noted here and not at the flush, so that a uniform can be sent right after the
            // modifiers while their command still waits.
            noteUniforms(modifier, &uniformTypes);
            parsed.push_back(std::move(modifier));
        }
    }
    bool isEmpty = parsed.empty();
    // No dictionary, an empty one and one with only bad entries all end alike: the entity gets
    // null instead of an empty array.
    post(this, kSetModifiers, isEmpty ? nullptr : HBArrayCreateWithVector(std::move(parsed)).get());
}

// A sampler shows the picture of a slot that belongs to something else.
static HBRef<ZDRValue> createSampler(const VORMaterialProperty* property)
{
    if (!property)
        return nullptr;
    auto owner = property->coreObject();
    // The slot's owner may be in another scene than the entity that is shaded, so it is locked
    // while its slot is read.
    ZDREntityLockScene lock(owner);
    auto value = ZDRValueCreateWithSemantic(kZDRBaseTypePtr, kZDRTypeSemanticObject, 1);
    ZDRValueInitFrom(value, property->effectSlot().get());
    return value;
}

static HBRef<ZDRValue> createUniform(const HBRef<HBObject>& value, ZDRBaseType type)
{
    if (type == kZDRBaseTypePtr)
        return createSampler(HBCast<VORMaterialProperty>(value));
    // kZDRBaseTypeNone means that no modifier declares the name. This and a value that can't be
    // written as the declared type both give null.
    auto uniform = type == kZDRBaseTypeNone ? nullptr : ZDRValueCreate(type, 1);
    bool fits = uniform && VORWriteValueToTypedBytes(value, ZDRValueGetBytes(uniform), type);
    return fits ? uniform : nullptr;
}

// Null removes the value.
void VORShadableHelper::sendUniform(
    const HBString* name, const HBRef<HBObject>& value, bool animates)
{
    auto converted =
        value ? createUniform(value, uniformTypes.get(name, kZDRBaseTypeNone)) : nullptr;
    // Tells a failed conversion from a wanted null, which goes on as a removal.
    if (value && !converted)
        return VORKitLogErr("unknown or unsupported uniform named %@", name);
    bool isObject = converted && converted->semantic == kZDRTypeSemanticObject;
    auto key = HBStringCreateCopy(name);
    // The value comes first and the name second, as apply reads them.
    std::vector<HBRef<HBObject>> arguments = {
        converted ? HBRef<HBObject>(converted) : HBRef<HBObject>(kHBNull), key};
    // Only a plain value gets a key path and can be animated. A sampler or a removal has nothing
    // between its old and new state.
    post(this, kSetUniform, HBArrayCreateWithVector(std::move(arguments)).get(),
        animates && converted && !isObject ? key.get() : nullptr);
}

// What there is already

// The program of a document as an application would have made it. Null when it lacks a shader.
static HBRef<VORProgram> createProgram(const ZDREffectProfile* profile, const ZDRFXPass* pass)
{
    auto loaded = HBCast<ZDRFXGLSLProgram>(ZDRFXPassGetProgram(pass));
    if (!loaded)
        return nullptr;
    auto program = VORProgram::program();
    program->setName(ZDREntityGetName(loaded));
    for (ZDRFXShaderStage stage : {kZDRFXShaderStageVertex, kZDRFXShaderStageFragment}) {
        const ZDRFXShader* shader = ZDRFXGLSLProgramGetShader(loaded, stage);
        if (!shader)
            return nullptr;
        HBString* source = ZDRFXShaderGetSource(shader);
        if (stage == kZDRFXShaderStageVertex)
            program->setVertexShader(source);
        else
            program->setFragmentShader(source);
        // The reverse of bindSymbol: a binding leads to its parameter, and that has the semantic
        // and options. Bindings that lack one of these links are skipped. Both stages are
        // searched, as a document may bind symbols at either.
        for (const ZDRFXBinding* binding : shader->bindings) {
            auto parameter = ZDREffectProfileGetParameterWithID(profile, binding->paramRef);
            if (parameter && parameter->semantic && binding->symbol)
                program->setSemantic(parameter->semantic, binding->symbol, parameter->options);
        }
    }
    return program;
}

HBRef<VORShadableHelper> VORShadableHelperOfEntity(ZDREntity* entity)
{
    ZDRMaterial* material = shadedMaterial(entity, false);
    const ZDRFXPass* pass = material ? firstPass(material, false) : nullptr;
    // Blocks and later changes work on because the same helper is used again. Only a program leads
    // to it, so an entity with nothing but modifiers gets a new helper below.
    if (auto known = helperOfPass(pass))
        return known;
    const HBArray* modifiers = ZDREntityGetShaderModifiers(entity);
    if (!pass && !modifiers)
        return nullptr;
    auto helper = HBCreate<VORShadableHelper>();
    helper->entity = entity;
    if (modifiers) {
        for (ZDRShaderModifier* modifier : HBEach<ZDRShaderModifier>(modifiers))
            noteUniforms(modifier, &helper->uniformTypes);
    }
    if (pass) {
        ZDREffectProfile* profile = ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, false);
        // Stored without sending, since the entity already draws with this profile. The profile is
        // kept even when createProgram gives null, so that copyProgram can still pass it on.
        helper->setProgram(createProgram(profile, pass), profile);
    }
    return helper;
}
