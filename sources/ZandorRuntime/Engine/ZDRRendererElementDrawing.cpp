// Draws one renderer element.

#include "ZandorRuntime/Controllers/ZDRSkinner.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImage.h"
#include "ZandorRuntime/Core/ZDRLight.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRMeshNormals.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/FX/ZDRFXRenderPass.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRFXUniforms.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRGeometryModifiers.h"
#include "ZandorRuntime/Engine/QuentaEngine/ZDRRendererElementProgramHashCode.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/Engine/ZDRRendererDelegate.h"
#include "ZandorRuntime/Engine/ZDRRendererElementStateInternal.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRUniform.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"
#include "ZandorRuntime/Math/ZDRMirror.h"

#include <algorithm>
#include <cmath>
#include <epoxy/gl.h>
#include <numbers>

using State = ZDRRendererElementState;

namespace {

// Lives for one element and carries what its steps hand to each other: chooseProgram fills in
// profile, hashCode and program, and the later steps read them. What outlasts the element is in
// state, which remembers what GL was sent last, so that neighbours with equal settings cost few
// calls. Whatever changes GL without telling state has to be followed by a reset.
class Drawing {
public:
    Drawing(State* state, ZDRRendererElement* element);
    void draw();
    bool bindOther(ZDRFXProgram* other);

private:
    void chooseProgram();
    bool runProxies();
    bool runModifierProxies();
    void bindProgram(bool wasReset);
    void bindProgramObject();
    void sendLights();
    void sendFrame();
    bool isInvisible() const;
    bool bindProfile(bool wasReset);
    void prepareMesh();
    void setStates();

    void drawMesh();
    void sendMatrices();
    void sendBoundingBox();
    bool bindLightmap();
    void fireDelegate(bool binds);
    void bindModifiers(bool binds);

    // Built anew for each use, since bindProgram may put another object into state. Locations
    // asked for before bindProgram would belong to the previous program.
    ZDRFXUniforms uniforms() const { return {renderer, state->programObject}; }
    int32_t at(ZDRUniform index) const { return uniforms().at(index); }
    template <class T> void send(ZDRUniform index, const T& value) const
    {
        uniforms().set(index, value);
    }
    void sendInverse(ZDRUniform index, const ZDRMatrix4x4& matrix) const;
    bool hasModifiers() const
    {
        return hashCode && (hashCode->shaderModifiers[0] || hashCode->shaderModifiers[1]);
    }
    // Of the material's modifiers, and of the geometry's.
    ZDREntity* modifierOwner(int32_t which) const;

    State* const state;
    ZDRRendererContext* const renderer;
    ZDRRendererElement* const element;
    // Copied when the object is made, whereas element->node may be cleared while the application
    // draws its pictures. That is why draw() looks at element->node again.
    ZDRNode* const node;
    ZDREffectProfile* profile = nullptr;
    ZDREffectCommonProfile* commonProfile = nullptr; // the same, if it is one
    // Stays null for a GLSL profile, and hasModifiers() is then false.
    ZDRRendererElementProgramHashCode* hashCode = nullptr;
    ZDRFXProgram* program = nullptr;
    // Set by runModifierProxies and read by bindModifiers, which then takes the drawn textures
    // from the slots again.
    bool hasRunModifierProxies = false;
};

} // namespace

Drawing::Drawing(State* state, ZDRRendererElement* element)
    : state(state)
    , renderer(state->rendererContext)
    , element(element)
    , node(element->node)
{
}

// Programs

void Drawing::chooseProgram()
{
    profile = ZDRRendererElementChooseProfile(element, state->passProfile);
    if (!profile)
        return;
    // When the pass brings the profile, the pass also decides on the hash code, and the program
    // comes from the engine context. Otherwise the element is asked for its own program.
    bool usesPassProfile = profile == state->passProfile;
    ZDREngineContext* context = state->engineContext;
    if (profile->kind == kZDREffectProfileGLSL) {
        program =
            ZDRGLSLProfileEvaluateRendererElement(element, static_cast<ZDRFXGLSLProfile*>(profile));
        return;
    }
    // For another kind of profile, program stays null, so bindProgram leaves no program in state
    // and draw() gives up. A null hash code ends in the same way.
    if (profile->kind != kZDREffectProfileCommon)
        return;
    commonProfile = static_cast<ZDREffectCommonProfile*>(profile);
    hashCode = ZDRRendererElementGetHashCode(element, context);
    if (usesPassProfile)
        hashCode = ZDRFXRenderPassGetOverridingProgramHashCode(state->pass, element, context);
    if (hashCode) {
        program = usesPassProfile
            ? ZDREngineContextEvaluateProgramWithHashCode(context, hashCode, profile)
            : ZDRRendererElementGetProgram(element, context, hashCode, profile);
    }
}

// 0 stands for the material and 1 for the geometry, the same numbering as in
// hashCode->shaderModifiers. The result may be null, which the callers check.
ZDREntity* Drawing::modifierOwner(int32_t which) const
{
    if (!which)
        return element->material;
    return ZDRGeometryGetModifiers(node, element->geometry).owner;
}

// Pictures that the application draws

// Those of the slots follow the bit that says that they are known.
static constexpr uint16_t kIsExamined = kZDRCommonProfileProxiesAreKnown;
// The position in this table decides the bit in proxyCache: the slot at i has the bit 2 << i, so
// that diffuse at 1 has 4 and reflective at 3 has 16. A new order would give bits that are already
// cached another meaning.
static constexpr int32_t kSlotsInOrder[] = {kZDREffectPropertyEmission, kZDREffectPropertyDiffuse,
    kZDREffectPropertySpecular, kZDREffectPropertyReflective, kZDREffectPropertyTransparent,
    kZDREffectPropertyFilter, kZDREffectPropertyNormal, kZDREffectPropertyAmbient};

// True when one was drawn, which leaves other things bound.
bool Drawing::runProxies()
{
    // Zero means that the profile hasn't been examined yet, and each slot is tried. The examined
    // bit alone means that no slot has a picture to draw, which is the quick way out. With further
    // bits, only their slots are tried.
    uint16_t known = commonProfile->proxyCache & kZDRCommonProfileProxyCacheOfRenderer;
    if (known == kIsExamined)
        return false;
    uint16_t found = kIsExamined;
    for (int i = 0; i < kZDREffectSlotCount; i++) {
        auto bit = uint16_t(2 << i);
        ZDREffectSlot* slot = commonProfile->slots[kSlotsInOrder[i]];
        if (slot && (!known || known & bit)
            && ZDRRendererContextExecuteSlotTextureProxy(
                renderer, state->resourceManager, state->engineContext, slot))
            found |= bit;
    }
    // Stored after the first examination only. If just diffuse was drawn then, the cache gets the
    // examined bit and 4, and later calls ask that slot alone.
    if (!known)
        commonProfile->proxyCache |= found;
    return found != kIsExamined;
}

// Calls the block for those custom uniforms of the owner that are slots with an image proxy. An
// owner that is null or has no uniforms is passed over.
template <class Block> static void forEachCustomSlot(ZDREntity* owner, Block&& block)
{
    const HBDictionary* values = owner ? ZDREntityGetShaderModifierUniforms(owner) : nullptr;
    if (!values)
        return;
    for (auto [name, object] : *values) {
        auto value = HBCast<ZDRValue>(object);
        // The storage holds a pointer to an object only if the semantic says so, hence the test
        // before it is read as one.
        auto slot = value && value->semantic == kZDRTypeSemanticObject
            ? HBCast<ZDREffectSlot>(*static_cast<HBObject**>(value->storage))
            : nullptr;
        if (slot && slot->imageProxy)
            block(slot);
    }
}

// Needs a hash code, which hasModifiers() has made sure of in draw(). One picture drawn for either
// owner is enough to return true, but the remaining slots are still executed.
bool Drawing::runModifierProxies()
{
    for (int32_t which = 0; which < 2; which++) {
        if (!hashCode->shaderModifiers[which])
            continue;
        forEachCustomSlot(modifierOwner(which), [this](ZDREffectSlot* slot) {
            hasRunModifierProxies |= ZDRRendererContextExecuteSlotTextureProxy(
                renderer, state->resourceManager, state->engineContext, slot);
        });
    }
    return hasRunModifierProxies;
}

// What holds for all elements with one program

void Drawing::sendInverse(ZDRUniform index, const ZDRMatrix4x4& matrix) const
{
    // Spares the inversion for programs that don't have the uniform.
    if (at(index) == -1)
        return;
    ZDRMatrix4x4 inverse = kZDRMatrix4x4Identity;
    ZDRMatrix4x4Invert(matrix, &inverse);
    send(index, inverse);
}

// Ambient lights are added up into one colour, so that reds of 0.3 and 0.5 give 0.8, and the
// others are sent one by one. Lights from kZDRMaximumLightCount on are left out, ambient ones
// included.
void Drawing::sendLights()
{
    ZDRVector4 ambient{0, 0, 0, 1};
    int64_t count = state->lights ? state->lights->count() : 0;
    for (int32_t i = 0; i < std::min(count, kZDRMaximumLightCount); i++) {
        ZDRLight* light = ZDRNodeGetLight(static_cast<ZDRNode*>(state->lights->at(i)));
        if (!light)
            continue;
        if (light->type == kZDRLightTypeAmbient) {
            ambient.x += light->color.r;
            ambient.y += light->color.g;
            ambient.z += light->color.b;
            continue;
        }
        // A light keeps its place in the list as its index, and lightMatrices is read with the
        // same index. With an ambient light at 0 and a spot at 1, the spot is sent as 1, and
        // nothing is sent for 0.
        const ZDRMatrix4x4& matrix = state->lightMatrices[i];
        ZDRMatrix4x4 inverse = kZDRMatrix4x4Identity;
        bool isSpot = light->type == kZDRLightTypeSpot;
        if (isSpot)
            ZDRMatrix4x4Invert(matrix, &inverse);
        ZDRRendererContextSetLight(
            renderer, light, matrix, isSpot ? &inverse : nullptr, i, state->resourceManager);
    }
    // Sent even if there is no ambient light, because the program object would otherwise keep the
    // colour it got earlier.
    send(kZDRUniformAmbientLight, ambient);
}

// Environment maps stand upright in a world whose y axis points up.
static ZDRMatrix4x4 worldToCubeWorld(const ZDRScene* scene)
{
    ZDRMatrix4x4 matrix = kZDRMatrix4x4Identity;
    if (!scene)
        return matrix;
    const ZDRVector3& up = scene->upAxis;
    // An up axis of z = 1 is turned by -90 degrees about x, which takes (0, 0, 1) to (0, 1, 0),
    // and z = -1 is turned the other way. The comparisons are exact: an axis that is tilted even
    // slightly, or that points along x, leaves the identity.
    if (std::abs(up.z) == 1)
        ZDRMatrix4x4MakeRotationX(&matrix, -up.z * std::numbers::pi / 2);
    else if (up.y == -1)
        ZDRMatrix4x4MakeRotationX(&matrix, -std::numbers::pi);
    return matrix;
}

// The first call fixes the result for the rest of the process, and later arguments are ignored.
double ZDRRendererElementStateGetFirstTime(double now)
{
    static const double first = now;
    return first;
}

// Runs when a program object is newly bound, not for each element, so only values that elements
// with one program share belong here.
void Drawing::sendFrame()
{
    const ZDREngineContext* context = state->engineContext;
    // Planes at 1 and 101 give 0.01. Equal planes would divide by zero, so nothing is sent and the
    // program keeps its earlier value.
    if (context->zFar != context->zNear)
        send(kZDRUniformZRange, float(1 / (context->zFar - context->zNear)));
    double now = context->systemTime;
    // The difference is taken in double precision before it becomes a float. A float near
    // 800000000 moves in steps of 64, so a large clock value sent as it is would make animations
    // stand still and jump.
    send(kZDRUniformTime, float(now - ZDRRendererElementStateGetFirstTime(now)));
    send(kZDRUniformProjection, state->projection);
    sendInverse(kZDRUniformInverseProjection, state->projection);
    send(kZDRUniformView, state->view);
    // These three are the only ones that need the inverse of the view, which is not computed if
    // the program has none of them.
    if (at(kZDRUniformCameraPosition) == -1 && at(kZDRUniformInverseView) == -1
        && at(kZDRUniformViewToCubeWorld) == -1)
        return;
    ZDRMatrix4x4 inverseView = kZDRMatrix4x4Identity, viewToCubeWorld;
    ZDRMatrix4x4Invert(state->view, &inverseView);
    ZDRVector3 eye;
    ZDRMatrix4x4GetTranslation(inverseView, &eye);
    send(kZDRUniformCameraPosition, eye);
    send(kZDRUniformInverseView, inverseView);
    // The first factor is applied first, as in sendMatrices: from the view to the world, and from
    // there to the world of the cube.
    ZDRMatrix4x4Mult(inverseView, worldToCubeWorld(context->scene), &viewToCubeWorld);
    send(kZDRUniformViewToCubeWorld, viewToCubeWorld);
}

void Drawing::bindProgramObject()
{
    // Has to come first, since GL sets uniforms in the program that is current.
    ZDRRendererContextBindProgramObject(renderer, state->programObject);
    if (commonProfile && commonProfile->lightingModel != kZDRLightingModelNone)
        sendLights();
    sendFrame();
}

// Programs with equal texts share an object, which keeps what it was sent.
void Drawing::bindProgram(bool wasReset)
{
    if (program == state->program && !wasReset)
        return;
    auto object = program
        ? ZDRResourceManagerMakeProgramResident(state->resourceManager, program, renderer)
        : nullptr;
    HBRef<ZDRFXGLSLProgramObject> programObject = HBCast<ZDRFXGLSLProgramObject>(object);
    // Stays null if no object could be made, and this is what draw() and bindOther() test to see
    // whether they can go on.
    state->program = programObject ? program : nullptr;
    // Both state and the renderer must already have this object for the lights and the frame's
    // values to be left out. Another program with the same object therefore costs nothing here.
    bool isNew = programObject != state->programObject
        || ZDRRendererContextBindedProgramObject(renderer) != programObject;
    // Must be set before bindProgramObject, which binds this object and looks up its locations
    // through it.
    state->programObject = programObject;
    if (!programObject)
        ZDRRendererContextUnbindProgramObject(renderer);
    else if (isNew)
        bindProgramObject();
}

// The surface

bool Drawing::isInvisible() const
{
    // A transparency of 0.5 with a world alpha of 0 gives 0, and the element is left out.
    // Modifiers can change the resulting colour, so elements that have them are drawn in any case.
    return commonProfile && !hasModifiers()
        && commonProfile->transparencyMode == kZDRTransparencyModeAOne
        && commonProfile->transparency * ZDRNodeGetWorldAlpha(node) <= 0;
}

// False for an element that can't be seen.
bool Drawing::bindProfile(bool wasReset)
{
    if (state->lastCommonProfile)
        ZDRRendererContextUnbindCommonProfile(renderer, state->lastCommonProfile, &state->textures);
    // Cleared before the early return, so that after an invisible element the next one with a
    // common profile doesn't take its own for bound.
    state->lastCommonProfile = nullptr;
    if (isInvisible())
        return false;
    // Alpha counts as constant only if both the hash code and the pass say so. Without a hash code
    // it is taken to be constant.
    bool hasConstantAlpha = !hashCode
        || (ZDRRendererElementProgramHashCodeHasConstantAlpha(hashCode)
            && state->passHasConstantAlpha);
    // The two factors multiply: a node at 0.5 under a modulation of 0.5 gets 0.25.
    float opacity = ZDRNodeGetWorldAlpha(node) * renderer->materialModulation.a;
    ZDRRendererContextBindProfile(renderer, state->resourceManager, profile, &state->textures,
        ZDRRendererElementIsDoubleSided(element), hasConstantAlpha, opacity);
    state->lastCommonProfile = commonProfile;
    if (!commonProfile || !wasReset)
        return true;
    // The application draws them anew for the next picture.
    for (ZDREffectSlot* slot : commonProfile->slots) {
        // Happens after the profile has been bound, which needs these textures.
        if (slot && slot->imageProxy)
            ZDREffectSlotSetTexture(slot, nullptr);
    }
    return true;
}

// A mesh that other geometries show, too, stays as it is, and this one gets another.
static void addTangents(ZDRRendererElement* element)
{
    // True when the node shows another mesh than the one its geometry holds. Tangents made in the
    // geometry would then miss the mesh that is drawn, so they go straight into the element's
    // mesh.
    const ZDRNode* node = element->node;
    bool isBent = element->geometry == node->geometry
        && ZDRNodeGetPresentationMesh(node) != ZDRGeometryGetMesh(node->geometry);
    if (!element->geometry || isBent) {
        ZDRMeshCreateTextureTangentsIfNeeded(element->mesh);
        return;
    }
    ZDRGeometryCreateTextureTangents(element->geometry);
    // The geometry may have another mesh now, so the element takes mesh and mesh element from it
    // again, the latter by its index. With the old pointers it would be drawn without tangents.
    element->mesh = element->geometry->mesh;
    element->meshElement = ZDRMeshGetElementAtIndex(element->mesh, element->meshElementIndex);
}

// Also used for the elements of a run. Once the mesh has tangents, further calls do nothing.
void ZDRRendererElementAddTangentsIfNeeded(
    ZDRRendererElement* element, const ZDRRendererElementProgramHashCode* hashCode)
{
    if (hashCode->key.flags & kZDRHashedNeedsTangents && element->mesh
        && !ZDRMeshContainsSourcesWithSemantic(element->mesh, kZDRMeshSemanticTexTangent))
        addTangents(element);
}

void Drawing::prepareMesh()
{
    // Comes before the joints, since it can replace element->meshElement, for which the matrices
    // are looked up below.
    if (hashCode)
        ZDRRendererElementAddTangentsIfNeeded(element, hashCode);
    if (!(node->flags & kZDRNodeHasSkinner) || !element->meshElement || !state->programObject)
        return;
    ZDRSkinner* skinner = ZDRNodeGetSkinner(node);
    // Joint matrices go to the program only if the skinner leaves the skinning to it.
    if (!skinner || !ZDRSkinnerGetSkin(skinner) || ZDRSkinnerUsesSoftwareRendering(skinner))
        return;
    int64_t count = 0;
    const float* rows = ZDRSkinnerGetJointMatricesForElement(skinner, element->meshElement, &count);
    if (count)
        ZDRRendererContextSetVector4UniformAtLocation(
            renderer, at(kZDRUniformJointMatrices), rows, count);
}

// Sends a switch that differs from what was sent last.
template <class Set> static void update(int32_t& known, int32_t value, Set&& set)
{
    // The cached value stands for what GL has. Code that sets the same switch by another way must
    // update it too, or the next equal value is skipped wrongly.
    if (known == value)
        return;
    known = value;
    set(value);
}

static bool isMirroredByJoints(const ZDRRendererElement* element)
{
    return element->node->flags & kZDRNodeHasSkinner
        && ZDRSkinnerMirrorsMesh(ZDRNodeGetSkinner(element->node), element->mesh);
}

// Two mirrors cancel each other out: a node mirrored by its matrix whose joints mirror the mesh as
// well counts as not mirrored, and one of the two alone counts as mirrored.
bool ZDRRendererElementIsMirrored(const ZDRRendererElement* element)
{
    return ZDRMatrix4x4IsMirror(ZDRNodeGetWorldMatrix(element->node))
        != isMirroredByJoints(element);
}

float ZDRRendererElementGetOrientation(const ZDRRendererElement* element)
{
    // GL sees lines and points from their front, whatever a mirror does.
    bool hasFaces = ZDRRendererElementGetPrimitiveType(element) < kZDRMeshElementLines;
    return hasFaces && ZDRRendererElementIsMirrored(element) ? -1 : 1;
}

// Shared by single elements and runs, where it is called again for each mesh as the mirroring
// changes.
void ZDRRendererElementStateSetSides(
    State* state, const ZDRRendererElementStates& states, bool isMirrored)
{
    ZDRRendererContext* renderer = state->rendererContext;
    update(state->doubleSided, states.isDoubleSided,
        [renderer](int32_t on) { ZDRRendererContextSetDoubleSided(renderer, on); });
    // Without culling the mode has no effect. The cached one is left as it was, so that the next
    // one-sided element is compared with what GL really got.
    if (states.isDoubleSided)
        return;
    // -1 means that no mode is forced. A forced mode is still swapped for mirrored elements.
    int32_t mode = state->forcedCullMode != -1 ? state->forcedCullMode : states.cullMode;
    // A mirror reverses the winding of the faces, so the other side has to be culled: mode 0
    // becomes 1, and 1 becomes 0.
    update(state->cullMode, mode ^ int32_t(isMirrored),
        [renderer](int32_t sent) { ZDRRendererContextSetCullMode(renderer, sent); });
}

void Drawing::setStates()
{
    ZDRRendererElementStates states = ZDRRendererElementGetStates(element);
    update(state->writesDepth, states.writesDepth,
        [this](int32_t on) { ZDRRendererContextSetEnableWriteToDepth(renderer, on); });
    update(state->readsDepth, states.readsDepth,
        [this](int32_t on) { ZDRRendererContextSetEnableReadsFromDepth(renderer, on); });
    // An opaque element blends, too, when the whole picture is modulated, for instance with an
    // alpha of 0.5.
    bool blends = !ZDRRendererElementIsOpaque(element) || renderer->materialModulation.a != 1;
    update(state->blends, blends,
        [this](int32_t on) { ZDRRendererContextSetEnableBlendMode(renderer, on); });
    bool isMirrored = !states.isDoubleSided && ZDRRendererElementIsMirrored(element);
    ZDRRendererElementStateSetSides(state, states, isMirrored);
}

// The mesh

static void sendBox(int32_t location, const ZDRAABB& box)
{
    ZDRVector3 minimum, maximum;
    ZDRAABBGetExtrema(box, &minimum, &maximum);
    const float values[] = {float(minimum.x), float(minimum.y), float(minimum.z), float(maximum.x),
        float(maximum.y), float(maximum.z)};
    // GL reads the six numbers column by column, as three columns of two. A box from (0, 0, 0) to
    // (1, 2, 3) arrives as (0, 0), (0, 1), (2, 3), which shaders have to take apart in the same
    // way.
    if (location != -1)
        glUniformMatrix3x2fv(location, 1, GL_FALSE, values);
}

void Drawing::sendBoundingBox()
{
    ZDRAABB box, worldBox;
    // If the node has no box, nothing is sent, and the program keeps the boxes it got before.
    if ((at(kZDRUniformBoundingBox) == -1 && at(kZDRUniformWorldBoundingBox) == -1)
        || !ZDRNodeGetBoundingBox(node, false, &box))
        return;
    sendBox(at(kZDRUniformBoundingBox), box);
    ZDRAABBXFormMatrix4x4(box, ZDRNodeGetWorldMatrix(node), &worldBox);
    sendBox(at(kZDRUniformWorldBoundingBox), worldBox);
}

// Most programs use the last two of the matrices only.
void Drawing::sendMatrices()
{
    const ZDRMatrix4x4& model = ZDRNodeGetWorldMatrix(node);
    // Kept in state rather than made for each element. The product is computed only for programs
    // that ask for it and may otherwise be that of an earlier element.
    ZDRMatrix4x4 &modelView = state->modelView, &product = state->product;
    ZDRMatrix4x4Mult(model, state->view, &modelView);
    if (at(kZDRUniformModelViewProjection) != -1
        || at(kZDRUniformInverseModelViewProjection) != -1) {
        ZDRMatrix4x4Mult(modelView, state->projection, &product);
        send(kZDRUniformModelViewProjection, product);
        sendInverse(kZDRUniformInverseModelViewProjection, product);
    }
    if (at(kZDRUniformNormalTransform) != -1)
        send(kZDRUniformNormalTransform, ZDRMatrix4x4GetNormalMatrix(modelView));
    send(kZDRUniformModel, model);
    sendInverse(kZDRUniformInverseModel, model);
    send(kZDRUniformModelView, modelView);
    sendInverse(kZDRUniformInverseModelView, modelView);
    // Asked first, because the orientation can require a look at the skinner.
    if (at(kZDRUniformOrientationPreserved) != -1)
        send(kZDRUniformOrientationPreserved, ZDRRendererElementGetOrientation(element));
    sendBoundingBox();
}

// True when it has taken a texture unit.
bool Drawing::bindLightmap()
{
    const HBDictionary* info = ZDRNodeGetLightmapInfo(node);
    auto image = info ? info->get<ZDRImage>("image"_hb) : nullptr;
    // Taken from the element's own material, not from the profile of the pass. It supplies the
    // sampler of its diffuse slot for the lightmap.
    auto own = element->material
        ? HBCast<ZDREffectCommonProfile>(ZDRMaterialGetPreferredProfile(element->material))
        : nullptr;
    if (!image || !own || !element->mesh
        || !ZDRMeshContainsSourcesWithSemantic(element->mesh, kZDRMeshSemanticTexcoord))
        return false;
    ZDRTextureSampler* sampler =
        ZDREffectCommonProfileGetTextureSampler(own, kZDREffectPropertyDiffuse);
    auto texture =
        ZDRResourceManagerMakeImageResident(state->resourceManager, image, sampler, renderer);
    if (!texture)
        return false;
    // Takes the first unit after those of the profile: with three in use it gets unit 3, and the
    // count becomes 4. drawMesh gives it back after the draw call.
    int32_t unit = state->textures.usedCount++;
    state->textures.entries[unit] = {kZDREffectPropertyFilter, texture, unit, sampler};
    uniforms().setUnit(kZDRUniformLightmap, unit);
    ZDRRendererContextBindTexture(renderer, texture, sampler, nullptr, unit);
    return true;
}

// Called once before and once after the draw call, to let the application bind and unbind each
// attribute and uniform of the program itself.
void Drawing::fireDelegate(bool binds)
{
    struct Call {
        ZDREngineContext* context;
        ZDRFXProgramDelegate* delegate;
        uint32_t program;
        ZDRNode* node;
        bool binds;
    };
    // These references keep the delegate and the program object alive while the application's
    // callbacks run, whatever those release.
    HBRef<ZDRFXProgramDelegate> delegate = ZDRFXProgramGetDelegate(state->program);
    HBRef<ZDRFXGLSLProgramObject> object = state->programObject;
    Call call{
        state->engineContext, delegate, ZDRFXGLSLProgramObjectGetProgramID(object), node, binds};
    // Captures nothing and gets all it needs through the context pointer. Either callback may be
    // missing. The location is handed on less one, so that 1 becomes 0.
    auto fire = [](HBString* name, int32_t location, void* context) {
        auto call = static_cast<const Call*>(context);
        auto callbacks = ZDRFXProgramDelegateGetCallbacks(call->delegate);
        HBObject* owner = ZDRFXProgramDelegateGetUserInfo(call->delegate);
        if (call->binds && callbacks->bindValueForSymbol)
            callbacks->bindValueForSymbol(
                call->context, name, call->program, location - 1, call->node, owner);
        else if (!call->binds && callbacks->unbindValueForSymbol)
            callbacks->unbindValueForSymbol(
                call->context, name, call->program, location - 1, call->node, owner);
    };
    ZDRFXGLSLProgramObjectApplyFunctionForAttributes(object, fire, &call);
    ZDRFXGLSLProgramObjectApplyFunctionForUniforms(object, fire, &call);
}

void Drawing::bindModifiers(bool binds)
{
    // Starts after the units of the profile and the lightmap, so bindLightmap has to run before.
    // Each modifier moves it on by what it took: from 4, one that takes 2 leaves 6 to the next.
    // The count in state isn't changed.
    int32_t unit = state->textures.usedCount;
    for (int32_t which = 0; which < 2; which++) {
        ZDREntity* owner = modifierOwner(which);
        const HBArray* modifiers = hashCode->shaderModifiers[which];
        if (!owner || !modifiers)
            continue;
        HBDictionary* values = ZDREntityGetShaderModifierUniforms(owner);
        for (HBObject* object : *modifiers) {
            auto modifier = HBCast<ZDRShaderModifier>(object);
            if (binds)
                unit += ZDRShaderModifierBindUniforms(
                    modifier, state->engineContext, values, owner, unit);
            else
                ZDRShaderModifierUnbindUniforms(modifier, state->engineContext, values, owner);
        }
        // The textures have been bound by now, and the slots let go of them so that they are drawn
        // anew next time.
        if (binds && hasRunModifierProxies)
            forEachCustomSlot(
                owner, [](ZDREffectSlot* slot) { ZDREffectSlotSetTexture(slot, nullptr); });
    }
}

void Drawing::drawMesh()
{
    bool hasDelegate = ZDRFXProgramGetDelegate(state->program) != nullptr;
    // Keeps the node alive if a callback of the delegate removes it from the scene.
    HBRef<ZDRNode> kept = hasDelegate ? node : nullptr;
    bool isGLSL = profile->kind == kZDREffectProfileGLSL;
    // Others than the engine's programs read the stack, and GL's own matrix.
    if (isGLSL || hasDelegate || hasModifiers())
        ZDRRendererContextSetMatrix4x4(
            renderer, kZDRTransformStackModel, ZDRNodeGetWorldMatrix(node));
    if (element->mesh)
        ZDRRendererContextBindMesh(renderer, state->resourceManager, element->mesh);
    state->lastElement = element;
    if (isGLSL)
        ZDRGLSLProfileBindParameters(element, state->engineContext, state->program,
            state->programObject, static_cast<ZDRFXGLSLProfile*>(profile));
    // Precedes the delegate and the modifiers, so that what these send for the same uniform
    // prevails.
    sendMatrices();
    bool hasLightmap = node->flags & kZDRNodeHasLightmapInfo && bindLightmap();
    ZDRRendererContextBindMeshElement(renderer, state->resourceManager, element->meshElement);
    if (hasDelegate)
        fireDelegate(true);
    if (hasModifiers())
        bindModifiers(true);
    ZDRRendererContextRenderResidentMeshElement(renderer, element->meshElement);
    // Undone in the reverse order of binding: the modifiers first, then the delegate.
    if (hasModifiers())
        bindModifiers(false);
    if (hasDelegate)
        fireDelegate(false);
    if (hasLightmap) {
        // Brings the count back to what bindProfile left. The next element may skip bindProfile,
        // and its lightmap must find the same unit free.
        auto& entry = state->textures.entries[--state->textures.usedCount];
        entry.texture = nullptr;
        entry.sampler = nullptr;
    }
}

void Drawing::draw()
{
    chooseProgram();
    if (!profile)
        return;
    // The pictures are drawn before anything is bound for this element, since drawing them leaves
    // other bindings behind. The reset below makes state forget what it believed to be bound.
    bool needsReset = commonProfile && runProxies();
    if (hasModifiers())
        needsReset |= runModifierProxies();
    if (needsReset)
        ZDRRendererElementStateReset(state, state->engineContext);
    if (!element->node)
        return; // the application has removed it meanwhile

    // Binding can be skipped if program and profile are those of the element before. Elements that
    // aren't opaque always bind, because bindProfile passes on the alpha of their own node. Two
    // GLSL elements with one program match here as well, as both have a null common profile, and
    // get their parameters in drawMesh.
    bool isBound = program && program == state->program && !needsReset
        && commonProfile == state->lastCommonProfile && ZDRRendererElementIsOpaque(element);
    if (!isBound) {
        bindProgram(needsReset);
        if (!state->program || !bindProfile(needsReset))
            return;
    }
    // Goes before drawMesh, as it may exchange the mesh that is bound there.
    prepareMesh();
    setStates();
    drawMesh();
}

// Prepares a run: takes the profile and hash code of this element, but the program of the caller,
// and draws nothing. It runs no proxies, so the caller must choose elements that have none to
// draw.
bool Drawing::bindOther(ZDRFXProgram* other)
{
    chooseProgram();
    program = other;
    bindProgram(false);
    // False has two causes. If state->program is null, the program couldn't be made, and otherwise
    // the element is invisible. drawRun tells them apart in this way.
    if (!state->program || !bindProfile(false))
        return false;
    setStates();
    return true;
}

bool ZDRRendererElementStateBindProgram(
    State* state, ZDRRendererElement* element, ZDRFXProgram* program)
{
    return Drawing(state, element).bindOther(program);
}

static void drawDelegate(State* state, ZDRRendererElement* element)
{
    // Both references outlive the callback, in which the application may remove the node or its
    // delegate.
    HBRef<ZDRNode> node = element->node;
    HBRef<ZDRRendererDelegate> delegate = ZDRNodeGetRendererDelegate(node);
    if (!delegate)
        return;
    ZDRRendererContext* renderer = state->rendererContext;
    ZDRRendererContextPushTransforms(renderer, kZDRTransformStackModel);
    // Forgets the bindings before the application draws, so that the next element binds its own
    // again instead of relying on those from before.
    ZDRRendererElementStateReset(state, state->engineContext);
    ZDRRendererContextSetMatrix4x4(renderer, kZDRTransformStackModel, ZDRNodeGetWorldMatrix(node));
    ZDRRendererDelegateFireWithNode(delegate, state->engineContext, node, state->pass);
    ZDRRendererContextPopTransforms(renderer, kZDRTransformStackModel);
}

void ZDRRendererElementStateProcessRendererElement(
    State* state, ZDRRendererElement* element, const ZDREngineSubTree* tree)
{
    if ((element->flags & kZDRRendererElementKind) == kZDRNodeRenderableDelegate)
        return drawDelegate(state, element);
    // Runs before the Drawing is made, because its constructor copies the node and would miss a
    // change made here. Elements of the delegate kind have already returned and don't get this
    // call.
    if (element->willRender)
        element->willRender(state, element, tree);
    Drawing(state, element).draw();
}
