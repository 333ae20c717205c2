// Runs the kernel of an effect on the vertices of an element.

#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Core/ZDRMesh.h"
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDRRendererElement.h"
#include "ZandorRuntime/FX/ZDRFXBinding.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLKernelObject.h"
#include "ZandorRuntime/FX/ZDRFXCLProfile.h"
#include "ZandorRuntime/FX/ZDRFXParameter.h"
#include "ZandorRuntime/FX/ZDRFXPass.h"
#include "ZandorRuntime/FX/ZDRFXTechnique.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"

#include <algorithm>

namespace {

// Serves for a single run of one kernel. It first collects a value for each binding and uploads
// the mesh sources among them, then compares their counts, and only then makes the kernel
// resident, sets the arguments and executes it. Lists and counts are not reset, so a second run
// needs a new object.
class Evaluation {
public:
    Evaluation(
        const ZDRRendererElement* element, ZDREngineContext* context, const ZDRFXCLProfile* profile)
        : mesh(element->mesh)
        , context(context)
        , profile(profile)
    {
    }
    void run(ZDRFXCLKernel* kernel);

private:
    struct Argument {
        HBRef<HBString> symbol;
        int64_t index; // -1: by the symbol
        HBRef<HBObject> value;
    };

    void addArgument(HBString* symbol, const ZDRFXBinding* binding);
    void addSource(HBString* symbol, const ZDRFXBinding* binding, ZDRMeshSource* source);
    ZDRMeshSource* sourceFor(const ZDRFXParameter* parameter) const;
    bool setArguments(ZDRFXCLKernelObject* kernel);

    ZDRMesh* const mesh;
    ZDREngineContext* const context;
    const ZDRFXCLProfile* const profile;
    std::vector<Argument> arguments;
    HBRef<HBMutableArray> buffers = HBMutableArrayCreate(); // that the kernel works on
    // The start values give way to the first source. Sources of 300 and 200 entries lead to a
    // count of 300 and a leastCount of 200; without a source, count stays 0.
    int64_t leastCount = INT64_MAX, count = 0;              // of the entries of all sources
};

} // namespace

ZDRMeshSource* Evaluation::sourceFor(const ZDRFXParameter* parameter) const
{
    // The names are held by reference because constexpr needs constants: the address of a global
    // pointer is one, its value need not be.
    static constexpr std::pair<HBString* const&, ZDRMeshSourceSemantic> kSemantics[] = {
        {kZDRMeshSourceSemanticVertex, kZDRMeshSemanticVertex},
        {kZDRMeshSourceSemanticNormal, kZDRMeshSemanticNormal},
        {kZDRMeshSourceSemanticColor, kZDRMeshSemanticColor},
        {kZDRMeshSourceSemanticTexcoord, kZDRMeshSemanticTexcoord}};
    for (auto [name, semantic] : kSemantics) {
        if (!mesh || !parameter->semantic || !name->equals(parameter->semantic))
            continue;
        // Only texture coordinates can come in several sets. A mappingChannel of 1 asks for input
        // set 1; without the option it is set 0.
        auto channel = parameter->options && semantic == kZDRMeshSemanticTexcoord
            ? parameter->options->get<HBNumber>("mappingChannel"_hb)
            : nullptr;
        return ZDRMeshGetSourceWithSemanticAndInputSet(
            mesh, semantic, channel ? channel->integer() : 0);
    }
    return nullptr;
}

void Evaluation::addSource(HBString* symbol, const ZDRFXBinding* binding, ZDRMeshSource* source)
{
    auto buffer = ZDRResourceManagerMakeMeshSourceResident(
        context->resourceManager, source, context->rendererContext);
    // Without a buffer the source adds neither an argument nor a count.
    if (!buffer)
        return;
    count = std::max(count, ZDRMeshSourceGetCount(source));
    leastCount = std::min(leastCount, ZDRMeshSourceGetCount(source));
    arguments.push_back({symbol, binding->symbolIndex, buffer});
    buffers->append(buffer);
}

void Evaluation::addArgument(HBString* symbol, const ZDRFXBinding* binding)
{
    const ZDRFXParameter* parameter =
        binding->paramRef ? ZDRFXCLProfileGetParameterWithID(profile, binding->paramRef) : nullptr;
    if (!parameter)
        return;
    // A value that is set wins over the semantic, which is looked at only when there is none. Mesh
    // sources become buffers, while other values are passed on as they are.
    auto source = HBCast<ZDRMeshSource>(parameter->value.get());
    if (!source && !parameter->value)
        source = sourceFor(parameter);
    if (source)
        addSource(symbol, binding, source);
    else if (parameter->value)
        arguments.push_back({symbol, binding->symbolIndex, parameter->value});
}

// Kernels are shared, and remember what others have set. So each argument must be set anew.
bool Evaluation::setArguments(ZDRFXCLKernelObject* kernel)
{
    ZDRRendererContext* renderer = context->rendererContext;
    std::vector<bool> isSet(ZDRRendererContextGetKernelArgumentsCount(kernel));
    for (const Argument& argument : arguments) {
        int64_t index = argument.index != -1
            ? argument.index
            : ZDRRendererContextGetKernelArgumentIndex(kernel, argument.symbol);
        // The cast makes a negative index huge, so one comparison keeps out both ends: with 3
        // arguments, -1 and 3 are refused and 2 is accepted.
        if (uint64_t(index) < isSet.size()
            && ZDRRendererContextSetKernelObjectValueAtIndex(
                renderer, kernel, uint32_t(index), argument.value))
            isSet[size_t(index)] = true;
    }
    // A single argument left unset refuses the run, since it could still hold what another user of
    // the kernel has set.
    return std::find(isSet.begin(), isSet.end(), false) == isSet.end();
}

void Evaluation::run(ZDRFXCLKernel* kernel)
{
    for (auto [symbol, binding] : *kernel->bindings)
        addArgument(const_cast<HBString*>(static_cast<const HBString*>(symbol)),
            static_cast<const ZDRFXBinding*>(binding));
    if (!count)
        return;
    // The larger count becomes the size of the run, so each source must have that many entries.
    // With 300 and 200, the items from 200 to 299 would reach past the end of the shorter one.
    if (leastCount < count) {
        ZDRLogErr(
            "%@: a source has %d entries where another one has %d", kernel, leastCount, count);
        return;
    }
    ZDRRendererContext* renderer = context->rendererContext;
    auto object = HBCast<ZDRFXCLKernelObject>(
        ZDRResourceManagerMakeProgramResident(context->resourceManager, kernel, renderer));
    if (!object)
        return;
    // OpenCL may use a buffer shared with GL only between acquire and release. The release below
    // is therefore reached on both paths, also when the arguments are incomplete and nothing is
    // executed.
    ZDRRendererContextCLAcquireGLObjects(renderer, buffers);
    if (setArguments(object))
        ZDRRendererContextExecuteCLKernel(renderer, object, uint64_t(count));
    else
        ZDRLogErr("%@: not all arguments have a value", kernel);
    ZDRRendererContextCLReleaseGLObjects(renderer, buffers);
}

// Takes the first pass of the main technique. When there is no such technique or pass, or its
// program is not an OpenCL kernel, nothing happens.
void ZDRFXCLProfileEvaluateRendererElement(
    const ZDRRendererElement* element, ZDREngineContext* context, const ZDRFXCLProfile* profile)
{
    HBObject* identifier = ZDRFXCLProfileGetMainTechniqueID(profile);
    const ZDRFXTechnique* technique =
        identifier ? ZDRFXCLProfileGetTechniqueWithID(profile, identifier) : nullptr;
    const ZDRFXPass* pass = technique && ZDRFXTechniqueGetPassCount(technique)
        ? ZDRFXTechniqueGetPassAtIndex(technique, 0)
        : nullptr;
    if (auto kernel = HBCast<ZDRFXCLKernel>(pass ? ZDRFXPassGetProgram(pass) : nullptr))
        Evaluation(element, context, profile).run(kernel);
}
