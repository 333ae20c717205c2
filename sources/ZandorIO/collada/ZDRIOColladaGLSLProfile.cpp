/*
 * Reads the GLSL profile of a COLLADA effect into a material: codes, parameters, and techniques
 * with their passes and shaders. readGLSLProfile drives it, and the static readers below it each
 * turn one element into one object and call the next reader for its children. Codes and parameters
 * are stored in the profile by sid, and shaders fetch their code from there, so the codes must be
 * stored before the techniques are read.
 */
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOUtils.h"
#include "ZandorIO/ZDRSceneSourceOptions.h"
#include "ZandorIO/collada/ZDRIOColladaGLSLProfileInternal.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProfile.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"

using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getChildren;
using ZDRIOCollada::getText;

static HBRef<HBString> copySID(daeElement* element)
{
    // An element without a sid gets a random one, so that it can still be stored, though nothing
    // in the document can refer to it.
    auto sid = copyText(getAttribute(element, "sid"));
    return sid ? sid : ZDRIOCreateRandomIdentifier();
}

static HBRef<ZDRFXParameter> readParameter(
    daeElement* element, daeElement* profile, ZDRIOColladaImport& import)
{
    auto parameter = ZDRFXParameterCreate();
    for (auto child : getChildren(element)) {
        // Whatever isn't semantic, annotate or modifier is taken as the value, whose element name
        // is its type. If there were several, the last would be set last.
        std::string_view name = child->getElementName();
        if (name == "semantic")
            ZDRFXParameterSetSemantic(parameter, copyText(getText(child)).get());
        else if (name != "annotate" && name != "modifier")
            ZDRFXParameterSetValue(
                parameter, ZDRIO_COLLADA_CopyGLSLParameterValue(child, profile, import).get());
    }
    return parameter;
}

static HBRef<ZDRFXBinding> readBinding(
    daeElement* element, daeElement* profile, ZDRIOColladaImport& import)
{
    auto binding = ZDRFXBindingCreate();
    ZDRFXBindingSetSymbol(binding, copyText(getAttribute(element, "symbol")).get());
    auto children = getChildren(element);
    // A binding without children keeps just its symbol.
    if (children.empty())
        return binding;
    // Only the first child counts: a param refers to a parameter by name, and anything else is a
    // value given in place.
    if (std::string_view(children[0]->getElementName()) == "param")
        ZDRFXBindingSetParamRef(binding, copyText(getAttribute(children[0], "ref")).get());
    else
        ZDRFXBindingSetValue(
            binding, ZDRIO_COLLADA_CopyGLSLParameterValue(children[0], profile, import).get());
    return binding;
}

// Null for a stage that programs don't have.
static HBRef<ZDRFXShader> readShader(daeElement* element, daeElement* profile,
    const ZDRFXGLSLProfile* target, ZDRIOColladaImport& import)
{
    std::string stage = getAttribute(element, "stage");
    if (stage != "VERTEXPROGRAM" && stage != "FRAGMENTPROGRAM") {
        ZDRIOLogErr("ZDRIO_COLLADA_ZDRShaderStageFromStage - unknown stage");
        return nullptr;
    }
    auto shader = ZDRFXShaderCreate(
        stage == "VERTEXPROGRAM" ? kZDRFXShaderStageVertex : kZDRFXShaderStageFragment);
    // The text of this element is the entry point, and its "source" attribute is the sid of the
    // code.
    if (auto name = getChild(element, "name")) {
        ZDRFXShaderSetEntryPointFunctionName(shader, copyText(getText(name)).get());
        auto code = copyText(getAttribute(name, "source"));
        // Looks in the codes that readGLSLProfile has stored already. If the sid is missing or
        // unknown, an error is logged and the shader is still returned, with its bindings but
        // without a source.
        auto source = code ? ZDRFXGLSLProfileGetSourceWithID(target, code) : nullptr;
        if (source)
            ZDRFXShaderSetSource(shader, source);
        else
            ZDRIOLogErr("can't find code with sid %s", getAttribute(name, "source"));
    }
    for (auto child : getChildren(element)) {
        if (std::string_view(child->getElementName()) == "bind")
            ZDRFXShaderAppendBinding(shader, readBinding(child, profile, import).get());
    }
    return shader;
}

static ZDRFXDrawInstruction drawInstructionWithName(std::string_view name)
{
    static constexpr std::string_view kNames[] = {"GEOMETRY", "SCENE_GEOMETRY", "SCENE_IMAGE",
        "FULL_SCREEN_QUAD", "FULL_SCREEN_QUAD_PLUS_HALF_PIXEL"};
    for (uint32_t i = 0; i < std::size(kNames); i++) {
        // The values count from 1 in the order of the list: "GEOMETRY" gives 1 and "SCENE_IMAGE"
        // gives 3. The list must keep the order of ZDRFXDrawInstruction. A name that isn't listed
        // draws nothing.
        if (kNames[i] == name)
            return ZDRFXDrawInstruction(i + 1);
    }
    return kZDRFXDrawNone;
}

static HBRef<ZDRFXPass> readPass(daeElement* element, daeElement* profile,
    const ZDRFXGLSLProfile* target, ZDRIOColladaImport& import)
{
    auto pass = ZDRFXPassCreate();
    // A pass has one program, which collects the shaders of both stages.
    auto program = ZDRFXGLSLProgramCreate();
    for (auto child : getChildren(element)) {
        std::string_view name = child->getElementName();
        if (name == "draw") {
            ZDRFXPassSetDrawInstruction(pass, drawInstructionWithName(getText(child)));
        } else if (name == "shader") {
            // A shader of an unknown stage comes back null and is left out; the rest of the pass
            // is still read.
            if (auto shader = readShader(child, profile, target, import))
                ZDRFXGLSLProgramSetShader(program, shader);
        }
    }
    // The sid of the pass becomes the name of its program, not of the pass. Without one the
    // program stays unnamed.
    if (auto name = copyText(getAttribute(element, "sid")))
        ZDREntitySetAttribute(program, kZDRNameKey, name);
    ZDRFXPassSetProgram(pass, program);
    return pass;
}

static HBRef<ZDRFXTechnique> readTechnique(daeElement* element, daeElement* profile,
    const ZDRFXGLSLProfile* target, ZDRIOColladaImport& import)
{
    auto technique = ZDRFXTechniqueCreate();
    for (auto child : getChildren(element)) {
        // Passes are appended in document order. Other children of the technique are skipped.
        if (std::string_view(child->getElementName()) == "pass")
            ZDRFXTechniqueAppendPass(technique, readPass(child, profile, target, import).get());
    }
    return technique;
}

// Calls back with each such child and the name by which others refer to it.
template <class Read> static void forEach(daeElement* parent, std::string_view name, Read read)
{
    // Takes direct children only. A null parent is relied on to have none, as readGLSLProfile
    // passes the instance unchecked.
    for (auto child : getChildren(parent)) {
        if (name == child->getElementName())
            read(child, copySID(child));
    }
}

void ZDRIOCollada::readGLSLProfile(domEffect* effect, domInstance_effect* instance,
    ZDRMaterial* material, ZDRIOColladaImport& import)
{
    // Safe mode treats the effect as if it had no GLSL profile, so no shader code is taken from
    // the document.
    auto element = import.isOn(kZDRIOSceneSourceUseSafeMode)
        ? nullptr
        : ZDRIO_COLLADA_GetProfileFromEffect(effect, domProfile_GLSL::ID());
    if (!element)
        return;
    auto profile =
        HBCast<ZDRFXGLSLProfile>(ZDRMaterialGetProfile(material, kZDREffectProfileGLSL, true));
    // Shaders name codes, and samplers name parameters, that may stand behind them.
    forEach(element, "code", [&](daeElement* child, HBRef<HBString> sid) {
        // A code without text isn't stored, and a shader that names it then logs that it can't be
        // found.
        if (auto text = copyText(child->getCharData()))
            ZDRFXGLSLProfileSetSourceWithID(profile, sid, text);
    });
    // The effect's parameters come first and the profile's after them, so for a sid that both use,
    // the profile's is set last.
    for (daeElement* owner : {static_cast<daeElement*>(effect), element}) {
        forEach(owner, "newparam", [&](daeElement* child, HBRef<HBString> sid) {
            ZDRFXGLSLProfileSetParameterWithID(
                profile, sid, readParameter(child, element, import).get());
        });
    }
    // Must follow the newparam loop, because it only changes parameters that are already stored
    // and skips other names. Just the value is taken over: a semantic in the setparam is read into
    // the temporary parameter and dropped with it.
    forEach(instance, "setparam", [&](daeElement* child, HBRef<HBString>) {
        auto name = copyText(getAttribute(child, "ref"));
        auto parameter = name ? ZDRFXGLSLProfileGetParameterWithID(profile, name) : nullptr;
        if (parameter)
            ZDRFXParameterSetValue(
                parameter, ZDRFXParameterGetValue(readParameter(child, element, import).get()));
    });
    // Comes last, when each code that a shader may name has been stored.
    forEach(element, "technique", [&](daeElement* child, HBRef<HBString> sid) {
        ZDRFXGLSLProfileSetTechniqueWithID(
            profile, sid, readTechnique(child, element, profile, import).get());
    });
}
