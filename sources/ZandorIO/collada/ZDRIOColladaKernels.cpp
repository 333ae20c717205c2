#include "Host/Base/HBSystem.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

using ZDRIOCollada::copyText;
using ZDRIOCollada::getAttribute;
using ZDRIOCollada::getChild;
using ZDRIOCollada::getChildren;
using ZDRIOCollada::getText;

// The element that a reference in an extra names. Attributes there are plain texts.
static daeElement* resolveText(daeElement* element, const std::string& reference)
{
    return reference.empty() ? nullptr : daeURI(*element, reference).getElement().cast();
}

ZDRFXCLKernel* ZDRIO_COLLADA_ReadKernel(daeElement* element, ZDRIOColladaImport& import)
{
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(element);
    if (auto known = ZDRLibraryGetEntryWithUniqueID(import.library, key))
        return HBCast<ZDRFXCLKernel>(known);
    auto code = getChild(element, "code"), name = getChild(element, "name");
    if (!code || !name)
        return nullptr;
    auto entryPoint = copyText(getText(name));
    if (!entryPoint || getAttribute(name, "source") != getAttribute(code, "sid")) {
        ZDRIOLogWarn("Ignoring kernel with invalid <code> or <name>");
        return nullptr;
    }
    auto source = HBStringCreate(code->hasCharData() ? code->getCharData() : "");
    if (!source) {
        ZDRIOLogWarn("Could not interpret the source, ignoring a kernel");
        return nullptr;
    }
    auto kernel = ZDRFXCLKernelCreateWithSource(source);
    ZDRFXCLKernelSetEntryPointFunctionName(kernel, entryPoint);
    ZDRLibraryAddEntryWithUniqueID(
        import.library, key, getAttribute(element, "id").c_str(), kernel);
    return kernel;
}

// Parameters

// A buffer of zeros, which the kernel fills.
static HBRef<ZDRMeshSource> makeComputedSource(daeElement* source, ZDRIOColladaImport& import)
{
    auto technique = getChild(source, "technique_common");
    auto accessor = getChild(technique, "accessor");
    std::string id = getAttribute(source, "id");
    if (!accessor) {
        ZDRIOLogWarn(id.empty()
                ? "Found a source %s without a Technique_common element. This might be caused by "
                  "an exporter bug. Skipping it."
                : "The source %s does not have a Technique_common element. This might be caused by "
                  "an exporter bug. Skipping it.",
            id);
        return nullptr;
    }
    if (ZDRIO_COLLADA_AccessorType(accessor) != kZDRBaseTypeFloat) {
        ZDRIOLogWarn(id.empty() ? "Found a source with some unsupported traits (advanced params or "
                                  "non-float arrays). Skipping it"
                                : "The source %s has some unsupported traits (advanced params or "
                                  "non-float arrays). Skipping it",
            id);
        return nullptr;
    }
    int64_t count = HBParseInteger(getAttribute(accessor, "count"));
    int64_t paramCount = 0, length;
    for (auto child : getChildren(accessor))
        paramCount += std::string_view(child->getElementName()) == "param";
    // The system promises more memory than there is.
    bool hasRoom = count >= 0 && !__builtin_mul_overflow(count, paramCount * 4, &length)
        && length <= HBGetMemorySize() / 8;
    auto result = hasRoom ? ZDRMeshSourceCreateMutable(
                      nullptr, kZDRMeshSemanticVertex, count, paramCount, kHBNumberTypeFloat)
                          : nullptr;
    if (!result) {
        ZDRIOLogWarn(
            "There is no memory for the %lld values of the source %s, skipping it", count, id);
        return nullptr;
    }
    auto key = ZDRIO_COLLADA_CreateUniqueIDForEntity(source);
    if (!ZDRLibraryContainsUniqueID(import.library, key))
        ZDRLibraryAddEntryWithUniqueID(import.library, key, id.c_str(), result);
    return result;
}

static HBObject* findComputedSource(
    daeElement* owner, const std::string& reference, ZDRIOColladaImport& import)
{
    auto source = resolveText(owner, reference);
    if (!source || std::string_view(source->getElementName()) != "source")
        return nullptr;
    auto entry = ZDRLibraryGetEntryWithUniqueID(
        import.library, ZDRIO_COLLADA_CreateUniqueIDForEntity(source).get());
    if (!entry)
        ZDRIOLogWarn("Could not locate the source for the URL %s in the library", reference);
    return entry;
}

static HBRef<HBObject> readValue(daeElement* parameter, ZDRIOColladaImport& import)
{
    if (auto source = getChild(parameter, "source")) {
        if (auto value = makeComputedSource(source, import))
            return value;
    }
    if (auto element = getChild(parameter, "float")) {
        auto number = float(HBParseDouble(getText(element)));
        auto value = ZDRValueCreate(kZDRBaseTypeFloat, 1);
        ZDRValueInitFrom(value, &number);
        return value;
    }
    for (auto technique : getChildren(getChild(parameter, "extra"))) {
        if (getAttribute(technique, "profile") == "OpenCL")
            return findComputedSource(
                technique, getAttribute(getChild(technique, "input"), "source"), import);
    }
    return nullptr;
}

static void readParameter(daeElement* element, ZDRFXCLProfile* profile, ZDRIOColladaImport& import)
{
    auto sid = copyText(getAttribute(element, "sid"));
    if (!sid) {
        ZDRIOLogWarn("Skipping a <newparam> without a SID");
        return;
    }
    auto parameter = ZDRFXParameterCreate();
    ZDRFXCLProfileSetParameterWithID(profile, sid, parameter);
    if (auto value = readValue(element, import))
        ZDRFXParameterSetValue(parameter, value);
    else
        ZDRIOLogWarn("No value set for the param %@", sid);
}

static void readBinding(daeElement* element, ZDRFXCLKernel* kernel)
{
    auto symbol = copyText(getAttribute(element, "symbol"));
    auto reference = copyText(getAttribute(getChild(element, "OpenCL:param"), "ref"));
    if (!symbol || !reference) {
        ZDRIOLogWarn("Ignoring an invalid <bind>");
        return;
    }
    auto binding = ZDRFXBindingCreate();
    ZDRFXBindingSetSymbol(binding, symbol);
    ZDRFXBindingSetParamRef(binding, reference);
    if (std::string index = getAttribute(element, "symbolIndex"); !index.empty())
        ZDRFXBindingSetSymbolIndex(binding, HBParseInteger(index));
    ZDRFXCLKernelSetBindingForSymbol(kernel, symbol, binding);
}

// Instances

HBRef<ZDRFXCLProfile> ZDRIO_COLLADA_CreateInstanceKernel(
    daeElement* instance, ZDRIOColladaImport& import)
{
    auto element = resolveText(instance, getAttribute(instance, "url"));
    if (!element || std::string_view(element->getElementName()) != "kernel")
        return nullptr;
    auto kernel = ZDRIO_COLLADA_ReadKernel(element, import);
    if (!kernel)
        return nullptr;
    auto profile = ZDRFXCLProfileCreate();
    auto technique = ZDRFXTechniqueCreate();
    auto pass = ZDRFXPassCreate();
    ZDRFXPassSetProgram(pass, kernel);
    ZDRFXTechniqueAppendPass(technique, pass);
    ZDRFXCLProfileSetTechniqueWithID(profile, "OpenCL"_hb, technique);
    for (auto child : getChildren(getChild(instance, "technique"))) {
        std::string_view name = child->getElementName();
        if (name == "newparam")
            readParameter(child, profile, import);
        else if (name == "bind")
            readBinding(child, kernel);
    }
    return profile;
}

void ZDRIO_COLLADA_ReadOverrideInput(daeElement* element, ZDRNode* node, ZDRIOColladaImport& import)
{
    auto profile = HBCast<ZDRFXCLProfile>(ZDREntityGetAttribute(node, kZDROpenCLProfileKey));
    if (!profile) {
        ZDRIOLogWarn("Got an override_input but no instance_kernel!");
        return;
    }
    std::string name = getAttribute(element, "semantic");
    auto semantic = ZDRIO_COLLADA_GetSourceSemantic(name.c_str());
    if (!semantic) {
        ZDRIOLogWarn("Unknown semantic %s", name);
        return;
    }
    auto geometry = ZDRNodeGetGeometry(node);
    if (!geometry) {
        ZDRIOLogWarn("To override a source, a node needs to have a geometry");
        return;
    }
    auto source = ZDRMeshGetSourceWithSemanticAndInputSet(
        ZDRGeometryGetMesh(geometry), ZDRMeshSourceSemanticForSemanticString(semantic), 0);
    if (!source) {
        ZDRIOLogWarn("Could not find a source with the given semantic, aborting the override");
        return;
    }
    auto computed =
        HBCast<ZDRMeshSource>(findComputedSource(element, getAttribute(element, "source"), import));
    if (!computed)
        return;
    int64_t missing = ZDRMeshSourceGetCount(source) - ZDRMeshSourceGetCount(computed);
    if (missing <= 0 || ZDRMeshSourcePrepareAppend(computed, missing))
        ZDRFXCLProfileSetOverridingSourceForSemantic(profile, semantic, computed);
}
