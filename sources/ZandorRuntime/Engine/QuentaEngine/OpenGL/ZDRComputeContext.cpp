/*
 * Runs OpenCL kernels on buffers that GL also uses. One compute context is made on demand for each
 * resource manager, and the renderer contexts of that manager keep a pointer to it. Callers
 * acquire the buffers, set the arguments, execute, then release the buffers. Whether the device
 * can share with GL is found out once, at the making: if so, acquiring and releasing hand over the
 * buffers themselves, otherwise they copy the bytes into separate OpenCL memory and back.
 */
#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRComputeContext.h"

#include "ZandorRuntime/Engine/QuentaEngine/OpenGL/ZDRRendererContext.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRBufferObject.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManagerRegistry.h"
#include "ZandorRuntime/FX/ZDRFXCLKernel.h"
#include "ZandorRuntime/FX/ZDRFXCLKernelObject.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Foundation/ZDRValue.h"

// Must stand before the include of cl.h, which chooses by it the API version to declare, here 1.2.
#define CL_TARGET_OPENCL_VERSION 120
#include <CL/cl.h>
#include <CL/cl_gl.h>
#include <epoxy/gl.h>

#include <algorithm>

static cl_context contextOf(const ZDRComputeContext* compute)
{
    return static_cast<cl_context>(compute->context);
}

static cl_command_queue queueOf(const ZDRComputeContext* compute)
{
    return static_cast<cl_command_queue>(compute->queue);
}

// Also runs for an object whose making stopped half-way, so each handle is tested. The device
// comes straight from clGetDeviceIDs and needs no release.
static void finalize(HBObject* object)
{
    auto compute = static_cast<ZDRComputeContext*>(object);
    if (compute->queue)
        clReleaseCommandQueue(queueOf(compute));
    if (compute->context)
        clReleaseContext(contextOf(compute));
}

constinit HBClass kZDRComputeContextClass{.name = "ZDRComputeContext", .finalize = finalize};

// Making one

static cl_device_id findDevice(cl_device_type type, cl_int* error)
{
    cl_platform_id platforms[16];
    // Receives the number of platforms that exist, not of those written. With 20 of them only 16
    // entries are filled, hence the min in the loop.
    cl_uint count = 0;
    *error = clGetPlatformIDs(cl_uint(std::size(platforms)), platforms, &count);
    for (cl_uint i = 0; !*error && i < std::min(count, cl_uint(std::size(platforms))); i++) {
        cl_device_id device = nullptr;
        // A platform without a device of this type answers with an error. It is dropped, so that
        // the next platform gets its turn; the first device found wins.
        if (!clGetDeviceIDs(platforms[i], type, 1, &device, nullptr))
            return device;
    }
    // The platforms could be listed but none had a device. Without this the caller would log error
    // 0.
    if (!*error)
        *error = CL_DEVICE_NOT_FOUND;
    return nullptr;
}

// Only the list of extensions is to be believed: some implementations accept a GL context and end
// the process when they are asked for its buffers.
static bool canShareWithGL(cl_device_id device)
{
    // The first call asks for the length alone, the second fills the string. If the query fails
    // the length stays 0, nothing is found in the empty string, and the device counts as one that
    // can't share.
    size_t length = 0;
    clGetDeviceInfo(device, CL_DEVICE_EXTENSIONS, 0, nullptr, &length);
    std::string extensions(length, '\0');
    clGetDeviceInfo(device, CL_DEVICE_EXTENSIONS, length, extensions.data(), nullptr);
    return extensions.find("cl_khr_gl_sharing") != std::string::npos;
}

static HBRef<ZDRComputeContext> makeComputeContext(const HGLContext* glContext)
{
    cl_int error = 0;
    cl_device_id device = findDevice(CL_DEVICE_TYPE_GPU, &error);
    // Without a GPU any device will do, such as a processor. This search overwrites the error of
    // the first, so the log shows the later one.
    if (!device)
        device = findDevice(CL_DEVICE_TYPE_ALL, &error);
    if (!device) {
        ZDRLogWarn("__RendererContextBuildCLContextIfNeeded cl_error:%d", error);
        return nullptr;
    }
    auto compute = HBCreate<ZDRComputeContext>();
    compute->device = device;
    compute->sharesWithGL = canShareWithGL(device);
    // Pairs of key and value, ended by 0. The key of the display must fit the window system that
    // made the GL context.
    const cl_context_properties sharing[] = {CL_GL_CONTEXT_KHR,
        cl_context_properties(glContext->native),
        glContext->system == HGLSystem::GLX ? CL_GLX_DISPLAY_KHR : CL_EGL_DISPLAY_KHR,
        cl_context_properties(glContext->display.load()), 0};
    compute->context = clCreateContext(
        compute->sharesWithGL ? sharing : nullptr, 1, &device, nullptr, nullptr, &error);
    // When the context fails, no queue is tried and the error stays as it is, so the one check
    // below reports either failure.
    if (compute->context)
        compute->queue = clCreateCommandQueue(contextOf(compute), device, 0, &error);
    if (error)
        ZDRLogWarn("__RendererContextBuildCLContextIfNeeded cl_error:%d", error);
    return compute->context ? compute : nullptr;
}

// Looks in the renderer context, then in the manager, and only then makes one. If none can be made
// nothing is stored, so the next call tries again.
ZDRComputeContext* ZDRRendererContextGetComputeContext(ZDRRendererContext* context)
{
    if (context->compute || !context->glContext)
        return context->compute;
    auto manager = ZDRResourceManagerRegistryGetResourceManagerForContext(context->glContext, true);
    {
        // Held for the look alone: making a context can take long, and other users of the mutex
        // would wait for it.
        std::lock_guard lock(manager->residencyMutex);
        context->compute = manager->compute;
    }
    if (context->compute)
        return context->compute;
    auto made = makeComputeContext(context->glContext);
    std::lock_guard lock(manager->residencyMutex);
    // Another thread may have stored its context while the lock was free. That one then wins and
    // ours is dropped, because memory kept in a resource works only with the context it was made
    // in. The lock is declared after made, so it is released before a dropped context is
    // finalized.
    if (!manager->compute)
        manager->compute = made;
    context->compute = manager->compute;
    return context->compute;
}

void* ZDRRendererContextGetCLContext(ZDRRendererContext* context)
{
    const ZDRComputeContext* compute = ZDRRendererContextGetComputeContext(context);
    return compute ? compute->context : nullptr;
}

void* ZDRRendererContextGetCLCommandQueue(ZDRRendererContext* context)
{
    const ZDRComputeContext* compute = ZDRRendererContextGetComputeContext(context);
    return compute ? compute->queue : nullptr;
}

// Buffers

static cl_mem makeMemory(
    const ZDRComputeContext* compute, const ZDRVRAMResource* resource, cl_int* error)
{
    // A sharing device gets a handle to the GL buffer itself. Otherwise the memory is separate,
    // has the buffer's size and starts without its contents, which copyEach brings over; other
    // kinds of resources have no such way and give CL_INVALID_OPERATION.
    auto buffer = HBCast<ZDRBufferObject>(resource);
    if (compute->sharesWithGL)
        return clCreateFromGLBuffer(
            contextOf(compute), CL_MEM_READ_WRITE, cl_GLuint(resource->name), error);
    if (buffer)
        return clCreateBuffer(contextOf(compute), CL_MEM_READ_WRITE, buffer->size, nullptr, error);
    *error = CL_INVALID_OPERATION;
    return nullptr;
}

// The handle is made at the first request and kept in the resource, so later calls return the same
// one. While the resource has no GL name, none is made.
void* ZDRRendererContextGetCLMemForVRAMResource(
    ZDRRendererContext* context, ZDRVRAMResource* resource)
{
    const ZDRComputeContext* compute = ZDRRendererContextGetComputeContext(context);
    if (!compute || !resource->name || resource->computeMemory)
        return resource->computeMemory;
    cl_int error = 0;
    resource->computeMemory = makeMemory(compute, resource, &error);
    if (error)
        ZDRLogErr("ZDRRendererContextGetCLMemForVRAMResource cl_error:%d", error);
    return resource->computeMemory;
}

using Memories = std::vector<cl_mem>;

// Resources without memory are left out, so the list can be shorter than the array, or empty.
static Memories memoriesOf(ZDRRendererContext* context, const HBArray* resources)
{
    Memories memories;
    for (ZDRVRAMResource* resource : HBEach<ZDRVRAMResource>(resources)) {
        void* memory = ZDRRendererContextGetCLMemForVRAMResource(context, resource);
        if (memory)
            memories.push_back(static_cast<cl_mem>(memory));
    }
    return memories;
}

// For devices that can't work on GL's buffers.
template <class Copy> static cl_int copyEach(const HBArray* resources, Copy&& copy)
{
    // A failure doesn't end the loop: the remaining buffers are still copied, and the last error
    // is returned.
    cl_int error = 0;
    for (HBObject* resource : *resources) {
        auto buffer = HBCast<ZDRBufferObject>(resource);
        if (!buffer || !buffer->computeMemory)
            continue;
        std::vector<uint8_t> bytes(buffer->size);
        // A buffer can be a block within a larger GL buffer, while its OpenCL memory starts at 0.
        // With 256 bytes at offset 1024, GL's bytes 1024 to 1279 match OpenCL's 0 to 255.
        auto offset = GLintptr(buffer->memoryBlock ? buffer->memoryBlock->offset : 0);
        glBindBuffer(GL_ARRAY_BUFFER, GLuint(buffer->name));
        if (cl_int failure = copy(static_cast<cl_mem>(buffer->computeMemory), offset, bytes))
            error = failure;
    }
    // The earlier binding of GL_ARRAY_BUFFER isn't restored; code that relies on one must bind
    // again.
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    return error;
}

void ZDRRendererContextCLAcquireGLObjects(ZDRRendererContext* context, const HBArray* resources)
{
    // Comes before context->compute is read, since asking for the memories is what creates the
    // compute context. For an empty array that pointer may still be null, and the return below
    // keeps it from being used.
    Memories memories = memoriesOf(context, resources);
    const ZDRComputeContext* compute = context->compute;
    if (memories.empty())
        return;
    cl_int error = 0;
    if (compute->sharesWithGL) {
        // GL must be done with the buffers before OpenCL takes them, so this waits for all its
        // commands.
        glFinish();
        error = clEnqueueAcquireGLObjects(
            queueOf(compute), cl_uint(memories.size()), memories.data(), 0, nullptr, nullptr);
    } else {
        error = copyEach(resources, [&](cl_mem memory, GLintptr offset, auto& bytes) {
            // From GL into bytes, then on to OpenCL. The write is a blocking one (true), because
            // bytes is gone after this round of the loop.
            glGetBufferSubData(GL_ARRAY_BUFFER, offset, GLsizeiptr(bytes.size()), bytes.data());
            return clEnqueueWriteBuffer(
                queueOf(compute), memory, true, 0, bytes.size(), bytes.data(), 0, nullptr, nullptr);
        });
    }
    if (error)
        ZDRLogErr("ZDRRendererContextCLAcquireGLObjects cl_error:%d", error);
}

void ZDRRendererContextCLReleaseGLObjects(ZDRRendererContext* context, const HBArray* resources)
{
    Memories memories = memoriesOf(context, resources);
    const ZDRComputeContext* compute = context->compute;
    if (memories.empty())
        return;
    cl_int error = 0;
    if (compute->sharesWithGL) {
        error = clEnqueueReleaseGLObjects(
            queueOf(compute), cl_uint(memories.size()), memories.data(), 0, nullptr, nullptr);
        // Waits for the kernels and the release itself, so that GL commands issued afterwards see
        // the results.
        clFinish(queueOf(compute));
    } else {
        error = copyEach(resources, [&](cl_mem memory, GLintptr offset, auto& bytes) {
            // The queue works in order, so this blocking read also waits for the kernels enqueued
            // before it.
            cl_int failure = clEnqueueReadBuffer(
                queueOf(compute), memory, true, 0, bytes.size(), bytes.data(), 0, nullptr, nullptr);
            // After a failed read bytes may still hold its initial zeros, which would wipe the GL
            // buffer.
            if (!failure)
                glBufferSubData(GL_ARRAY_BUFFER, offset, GLsizeiptr(bytes.size()), bytes.data());
            return failure;
        });
    }
    if (error)
        ZDRLogErr("ZDRRendererContextCLReleaseGLObjects cl_error:%d", error);
}

// Kernels

static cl_kernel kernelOf(const ZDRFXCLKernelObject* object)
{
    return static_cast<cl_kernel>(ZDRFXCLKernelObjectGetKernelID(object));
}

// CL_INVALID_ARG_INDEX for a name that the kernel doesn't have.
static cl_int findArgument(cl_kernel kernel, std::string_view name, cl_uint* index)
{
    cl_uint count = 0;
    clGetKernelInfo(kernel, CL_KERNEL_NUM_ARGS, sizeof count, &count, nullptr);
    for (*index = 0; *index < count; ++*index) {
        size_t length = 0;
        // The names can be asked for because programs are built with -cl-kernel-arg-info; OpenCL
        // needn't keep them otherwise.
        cl_int error = clGetKernelArgInfo(kernel, *index, CL_KERNEL_ARG_NAME, 0, nullptr, &length);
        std::string text(length, '\0');
        if (!error)
            error = clGetKernelArgInfo(
                kernel, *index, CL_KERNEL_ARG_NAME, length, text.data(), nullptr);
        if (error)
            return error;
        // The length includes the closing null, which is part of text. "size" arrives as 5
        // characters and would not equal the 4 of the name; c_str() ends the comparison at the
        // null.
        if (text.c_str() == name)
            return 0;
    }
    return CL_INVALID_ARG_INDEX;
}

int64_t ZDRRendererContextGetKernelArgumentsCount(const ZDRFXCLKernelObject* kernel)
{
    cl_uint count = 0;
    clGetKernelInfo(kernelOf(kernel), CL_KERNEL_NUM_ARGS, sizeof count, &count, nullptr);
    return count;
}

int64_t ZDRRendererContextGetKernelArgumentIndex(
    const ZDRFXCLKernelObject* kernel, const HBString* name)
{
    cl_uint index = 0;
    return findArgument(kernelOf(kernel), name->text(), &index) ? -1 : int64_t(index);
}

// Null for what no argument can be.
static const void* valueOf(ZDRRendererContext* context, HBObject* value, void** memory)
{
    // Of the numbers, only a float is accepted; setArgument relies on this when it passes
    // sizeof(float).
    if (auto number = HBCast<ZDRValue>(value))
        return ZDRValueGetType(number) == kZDRBaseTypeFloat ? ZDRValueGetBytes(number) : nullptr;
    auto buffer = HBCast<ZDRBufferObject>(value);
    *memory = buffer ? ZDRRendererContextGetCLMemForVRAMResource(context, buffer) : nullptr;
    // OpenCL wants the address of the handle, not the handle. It therefore lies in the caller's
    // variable, which must live until the argument is set.
    return *memory ? memory : nullptr;
}

static bool setArgument(ZDRRendererContext* context, ZDRFXCLKernelObject* kernel, uint32_t index,
    HBObject* value, cl_int* error)
{
    // Stays null for a number, and by that selects the size below: that of a float or that of a
    // handle.
    void* memory = nullptr;
    const void* bytes = valueOf(context, value, &memory);
    if (bytes)
        *error =
            clSetKernelArg(kernelOf(kernel), index, memory ? sizeof memory : sizeof(float), bytes);
    // A value of an unfit kind gives false but leaves the error at 0, so the callers log only what
    // OpenCL itself reports.
    return bytes && !*error;
}

bool ZDRRendererContextSetKernelObjectValueAtIndex(
    ZDRRendererContext* context, ZDRFXCLKernelObject* kernel, uint32_t index, HBObject* value)
{
    cl_int error = 0;
    bool isSet = setArgument(context, kernel, index, value, &error);
    if (error)
        ZDRLogErr("ZDRRendererContextSetKernelObjectValueAtIndex returned error:%d", error);
    return isSet;
}

bool ZDRRendererContextSetKernelObjectValueByName(
    ZDRRendererContext* context, ZDRFXCLKernelObject* kernel, const HBString* name, HBObject* value)
{
    cl_uint index = 0;
    cl_int error = findArgument(kernelOf(kernel), name->text(), &index);
    bool isSet = !error && setArgument(context, kernel, index, value, &error);
    if (error)
        ZDRLogErr("clSetKernelArgByNameQUENTA returned error:%d", error);
    return isSet;
}

// Enqueues count work items in one dimension and leaves the group size to OpenCL. It returns
// without waiting for them; the wait comes when the buffers are released.
void ZDRRendererContextExecuteCLKernel(
    ZDRRendererContext* context, ZDRFXCLKernelObject* kernel, uint64_t count)
{
    const ZDRComputeContext* compute = ZDRRendererContextGetComputeContext(context);
    if (!compute)
        return;
    size_t size = count;
    cl_int error = clEnqueueNDRangeKernel(
        queueOf(compute), kernelOf(kernel), 1, nullptr, &size, nullptr, 0, nullptr, nullptr);
    if (error)
        ZDRLogErr("ZDRRendererContextExecuteCLKernel returned error:%d", error);
}

static void logBuild(cl_program program, cl_device_id device)
{
    size_t length = 0;
    clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, 0, nullptr, &length);
    std::string text(length, '\0');
    clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, length, text.data(), nullptr);
    // The log is passed as an argument, since percent signs in it would be taken for formats.
    ZDRLogErr("%s", text.c_str());
}

// Null if there is no compute context, source or entry point, or if a stage of the building fails.
HBRef<ZDRFXCLKernelObject> ZDRRendererContextCreateKernelObject(
    ZDRRendererContext* context, const ZDRFXCLKernel* kernel)
{
    const ZDRComputeContext* compute = ZDRRendererContextGetComputeContext(context);
    if (!compute || !kernel->source || !kernel->entryPointFunctionName)
        return nullptr;
    const char* text = kernel->source->utf8();
    cl_int error = 0;
    cl_program program = clCreateProgramWithSource(contextOf(compute), 1, &text, nullptr, &error);
    if (!program)
        return nullptr;
    auto device = static_cast<cl_device_id>(compute->device);
    HBRef<ZDRFXCLKernelObject> object;
    // Zero means success, so this branch is the failed build, whose log tells the reason.
    if (clBuildProgram(program, 1, &device, "-cl-kernel-arg-info", nullptr, nullptr)) {
        logBuild(program, device);
    } else {
        cl_kernel made = clCreateKernel(program, kernel->entryPointFunctionName->utf8(), &error);
        if (error)
            ZDRLogErr("failed to create cl program:%d", error);
        else
            object = ZDRFXCLKernelObjectCreateWithKernelID(made);
    }
    // Right on each path: a kernel keeps its program alive until the kernel is released too.
    clReleaseProgram(program);
    return object;
}

// Gives up one reference; OpenCL keeps the memory until queued commands that use it have finished.
// Null is allowed.
void ZDRComputeReleaseMemory(void* memory)
{
    if (memory)
        clReleaseMemObject(static_cast<cl_mem>(memory));
}

// Null is allowed here as well. Releasing the last kernel also lets go of the program that it was
// made from.
void ZDRComputeReleaseKernel(void* kernel)
{
    if (kernel)
        clReleaseKernel(static_cast<cl_kernel>(kernel));
}
