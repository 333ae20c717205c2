// A folder for browsers: the archive of the scene, the same as JSON, and the programs that the
// engine has for its materials.

#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBJSON.h"
#include "Host/Base/HBNumber.h"
#include "Host/Base/HBPropertyList.h"
#include "Host/Base/HBTable.h"
#include "ZandorIO/ZDRSceneArchive.h"
#include "ZandorKit/classes/VORConvertZDRToJSon.h"
#include "ZandorKit/classes/VORExportOperation.h"
#include "ZandorKit/classes/VORSceneSourceKeys.h"
#include "ZandorRuntime/Core/ZDRGeometry.h"
#include "ZandorRuntime/Core/ZDRImageLoading.h"
#include "ZandorRuntime/Core/ZDRMaterial.h"
#include "ZandorRuntime/Core/ZDRNode.h"
#include "ZandorRuntime/Core/ZDRPointOfView.h"
#include "ZandorRuntime/Core/ZDRScene.h"
#include "ZandorRuntime/Engine/ZDREngineContext.h"
#include "ZandorRuntime/Engine/ZDREnginePipeline.h"
#include "ZandorRuntime/FX/ZDRFXGLSLProgram.h"
#include "ZandorRuntime/FX/ZDRFXShader.h"
#include "ZandorRuntime/Foundation/ZDRError.h"

#include <algorithm>
#include <glib.h>

// The programs

namespace {

// Texts that are equal are written once.
class Shaders {
public:
    // Gives the name under which the text of this stage stands in the script, and adds the text
    // when it is new.
    std::string nameOf(const ZDRFXGLSLProgram* program, ZDRFXShaderStage stage);
    // Each entry ends with a comma, so something must follow it in the script: the table of
    // programs does.
    std::string text; // an entry for each of them

private:
    // Source and name. Searched from the front for each stage of each program, with the whole text
    // compared.
    std::vector<std::pair<HBRef<HBString>, std::string>> names;
};

} // namespace

// A string of the script, line by line as in the source. Browsers want the precision first.
static std::string quoteShader(std::string_view source)
{
    std::string quoted = "\"";
    auto append = [&](std::string_view text) {
        // Runs up to and including size(), so that the empty line after a final break counts as
        // well: "a\n" gives "a" with a break, then an empty line without one.
        for (size_t start = 0, end; start <= text.size(); start = end + 1) {
            end = std::min(text.find('\n', start), text.size());
            // Quoted line by line, since the breaks between lines need a form of their own. The
            // quotes that HBJSONQuote puts around each line are cut off again.
            std::string line = HBJSONQuote(text.substr(start, end - start));
            quoted += line.substr(1, line.size() - 2);
            // Writes \n for the shader, then a backslash at the end of the line, by which a
            // JavaScript string goes on in the next one. JSON has no such thing, so the result is
            // for scripts alone.
            if (end < text.size())
                quoted += "\\n\\\n";
        }
    };
    // The guard leaves the precision out where GL_ES isn't defined. It has to stand before the
    // source, whose floats depend on it.
    append("\n#ifdef GL_ES\nprecision highp float;\n#endif\n\n");
    append(source);
    return quoted + '"';
}

std::string Shaders::nameOf(const ZDRFXGLSLProgram* program, ZDRFXShaderStage stage)
{
    HBRef<HBString> source = ZDRFXShaderGetSource(ZDRFXGLSLProgramGetShader(program, stage));
    // Programs of different materials often share a stage. Both then point to one entry, which
    // keeps the script small.
    for (const auto& [known, name] : names) {
        if (HBEqual(known, source))
            return name;
    }
    // g_uuid_string_random returns memory that the caller frees with g_free, which the pointer
    // does on every way out.
    std::unique_ptr<char, decltype(&g_free)> identifier(g_uuid_string_random(), g_free);
    names.emplace_back(source, std::string("Shader-") + identifier.get());
    text += HBJSONQuote(names.back().second) + ": " + quoteShader(source->text()) + ",\n";
    return names.back().second;
}

// The material's name among those of a node: without one of its own, its identifier.
static HBString* nameOfMaterial(const ZDRGeometry* geometry, const ZDRMaterial* material)
{
    HBString* name = ZDRMaterialGetName(material);
    // The material itself is counted too, so 1 means that no other has this name. Of two called
    // "Red" neither can use it, and both go by their identifiers.
    int64_t count = 0;
    for (ZDRMaterial* other : HBEach<ZDRMaterial>(geometry->materials))
        count += HBEqual(ZDRMaterialGetName(other), name);
    return name && !name->isEmpty() && count == 1 ? name : ZDREntityGetID(material);
}

// Adds an entry for each material of the node for which the engine has a GLSL program. The context
// must have been set up with the scene, and the scene must be locked.
static void addPrograms(
    ZDREngineContext* context, ZDRNode* node, Shaders* shaders, std::string* table)
{
    ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
    ZDRMesh* mesh = geometry ? ZDRGeometryGetMesh(geometry) : nullptr;
    // A node without geometry, or whose geometry gives no mesh, adds nothing.
    for (int64_t i = 0; mesh && i < geometry->materials->count(); i++) {
        auto material = geometry->materials->at<ZDRMaterial>(i);
        // Evaluated with the lights of the context, so these must be in the scene already: a
        // program depends on them. The cast gives null for programs of another kind, which are
        // left out.
        auto program = HBCast<ZDRFXGLSLProgram>(ZDREngineContextEvaluateProgram(context, node, mesh,
            material, ZDRMaterialGetCommonProfile(material),
            ZDRGeometryGetBindInfoAtIndex(geometry, i), ZDREngineContextGetLights(context)));
        if (!program)
            continue;
        // Node "door" with material "Red" gives "shader-node(door)-material(Red)". Two nodes with
        // one identifier would give the same key, which is why tellCopiesApart comes before.
        std::string key = HBFormat(
            "shader-node(%@)-material(%@)", ZDRNodeGetID(node), nameOfMaterial(geometry, material));
        std::string vertex = shaders->nameOf(program, kZDRFXShaderStageVertex);
        std::string fragment = shaders->nameOf(program, kZDRFXShaderStageFragment);
        *table += table->empty() ? "" : ",\n";
        *table += HBJSONQuote(key) + " : {\n\t\"vertex\" : \"" + vertex + "\",\n\t\"fragment\" : \""
            + fragment + "\"}";
    }
}

// Walks the tree once, filling two texts: the shaders, by their names, and the table that leads
// from node and material to a pair of these names.
static std::string createScript(const HBRef<VORScene>& shown, const std::string& name)
{
    auto scene = HBCast<ZDRScene>(shown->coreObject());
    Shaders shaders;
    std::string table;
    auto context = ZDREngineContextCreate();
    // Held until the function returns, so that neither the tree nor the materials change between
    // setup, walk and cleanup.
    ZDREntityLockScene lock(scene);
    ZDREngineContextSetupWithScene(context, scene);
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        addPrograms(context, node, &shaders, &table);
        return kZDRNodeWalkOn;
    });
    ZDREngineContextCleanup(context);
    // Both texts end up in one object, the shaders first. A scene without programs leaves both
    // empty, and the object too.
    return "var " + name + "_shaders = {\n" + shaders.text + "\n" + table + "\n};\n";
}

// Scripts have fewer letters for names than XML.
static std::string createScriptName(const HBString* identifier)
{
    // Used only when there is no identifier at all. An empty one goes on as it is.
    std::string name(identifier ? identifier->text() : "untitled_scene");
    for (char& c : name) {
        // Works on bytes: each byte of a letter outside ASCII becomes an underscore of its own, so
        // "é" in UTF-8 gives two.
        if (!g_ascii_isalnum(c))
            c = '_';
    }
    // A name can't begin with a digit: "2nd floor" becomes "_2nd_floor". An empty one becomes "_".
    return name.empty() || g_ascii_isdigit(name[0]) ? "_" + name : name;
}

// The folder

static HBRef<HBError> createError(std::string_view text)
{
    return ZDRErrorCreate(0, HBStringCreate(text).get(), nullptr);
}

// Null, with an error, when there is none.
static HBRef<HBURL> makeFolder(const HBURL* url, HBRef<HBError>* error)
{
    // Null for a missing URL and for one that isn't a file's. Both end in the error below.
    auto path = url && url->isFileURL() ? url->copyFileSystemPath() : nullptr;
    if (!path) {
        *error = createError("bundles can only be written to folders");
        return nullptr;
    }
    auto folder = HBURLCreateWithFileSystemPath(path->text(), true);
    if (HBFileIsFolder(path->text()))
        return folder;
    // Something is there that isn't a folder, such as a file that was chosen as the destination.
    // The bundle then goes next to it, into the folder that holds it.
    if (HBFileExists(path->text()))
        return HBURLCreateByDeletingLastComponent(folder);
    return HBFileMakeFolders(path->text(), error) ? folder : nullptr;
}

static std::string pathIn(const HBURL* folder, std::string_view name)
{
    auto url = HBURLCreateByAppendingComponent(folder, name, false);
    return std::string(url->copyFileSystemPath()->text());
}

// The result isn't looked at here: areSound asks the writers after all texts have been handed
// over.
static void write(HBFileWriter* file, std::string_view text)
{
    file->write(text.data(), int64_t(text.size()));
}

// False, with an error, as soon as one has failed.
static bool areSound(std::initializer_list<HBFileWriter*> files, HBRef<HBError>* error)
{
    // Writing nothing only asks whether the writer still works. If it doesn't, finish is called
    // for the error that it reports. Files that are in order aren't finished by this.
    return std::ranges::all_of(
        files, [&](HBFileWriter* file) { return file->write(nullptr, 0) || file->finish(error); });
}

// The archive

// The engine has one for geometries without any, but no program of it would be in the bundle.
static void addMissingMaterials(const HBRef<VORScene>& shown)
{
    auto scene = HBCast<ZDRScene>(shown->coreObject());
    // A copy, because it gets an identifier and goes into the tree, and the engine's default
    // material is shared.
    auto material = ZDRMaterialCreateCopy(ZDRMaterialGetDefault());
    ZDREntitySetID(material, "material/default"_hb); // by which its programs are found
    ZDREntityLockScene lock(scene);
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        ZDRGeometry* geometry = ZDRNodeGetGeometry(node);
        // Only geometries with no material at all. They all get the same object, so
        // tellCopiesApart sees it many times but handles it once.
        if (geometry && !geometry->materials->count())
            ZDRGeometryAppendMaterial(geometry, material);
        return kZDRNodeWalkOn;
    });
}

// Neither would a browser know from where the engine looks at a scene without a camera, or with a
// hidden one.
static HBRef<ZDRNode> makeEye(ZDRScene* scene)
{
    ZDRNode* root = ZDRSceneGetRootNode(scene);
    HBRef<ZDRNode> first = ZDRGetFirstNodeWithCameraAttribute(root);
    // A camera that can be seen is used where it is, and the scene isn't changed.
    if (first && !ZDRNodeIsHiddenOrIsHiddenByAncestor(first))
        return first;
    // With a hidden camera a new node takes its place and uses the same camera object. Without
    // any, the engine's default is made, which can fail: the result may be null.
    auto eye = first ? ZDRNodeCreate() : ZDRCreateDefaultCameraNode(scene, false);
    if (first) {
        ZDRMatrix4x4 place = kZDRMatrix4x4Identity;
        ZDRMatrix4x4Invert(ZDRNodeGetWorldMatrix(root), &place);
        // The new node becomes a child of the root, so its matrix must be in the root's space:
        // world place times the root's inverse. With the camera at x = 5 and the root at x = 2, it
        // gets 3.
        ZDRMatrix4x4Mult(ZDRNodeGetWorldMatrix(first), place, &place);
        ZDRTransformsSetTransformMatrix(ZDRNodeGetTransform(eye), place);
        ZDRNodeSetCamera(eye, ZDRNodeGetCamera(first));
    }
    // At the front, so that a walk over the root's children in their order meets it before the
    // hidden camera.
    if (eye)
        ZDRNodeInsertChildNodeAtIndex(root, eye, 0);
    return eye;
}

// Nor that the engine has a light there, for scenes that ask for one.
static void addMissingCameraAndLight(const HBRef<VORScene>& shown)
{
    auto scene = HBCast<ZDRScene>(shown->coreObject());
    ZDREntityLockScene lock(scene);
    auto eye = makeEye(scene);
    // Without an eye there is no place for the light either.
    if (!eye)
        return;
    auto context = ZDREngineContextCreate();
    ZDREngineContextSetupWithScene(context, scene);
    // The flag says that the lights are the engine's own and not the scene's. Adding a light to a
    // scene that has some would change its programs.
    if (ZDREngineContextGetLights(context) && context->usesDefaultLight) {
        // As a child of the eye, the light goes wherever the camera goes.
        ZDRNodeAddChildNode(eye, ZDREngineContextGetDefaultLightNode(context));
        // Programs number the lights in the order of the tree.
        ZDREnginePipelineInvalidateActiveLights(ZDRSceneGetEnginePipeline(scene));
    }
    ZDREngineContextCleanup(context);
}

namespace {

// By which programs are found. Copies share those of their originals.
class Identifiers {
public:
    void tellApart(ZDREntity* entity)
    {
        // Keeps a reference to the old identifier, which is still needed for comparing after the
        // entity has got a new one.
        HBRef<HBString> own = ZDREntityGetID(entity), free = own;
        // An entity that was met before keeps what it has. Materials are often shared by
        // geometries, and a second visit would otherwise take the object for a copy of itself.
        if (!own || !known.set(entity))
            return;
        // Goes on until nobody has the name. Three nodes "door" become "door", "door-2" and
        // "door-3". If another node already took "door-2", the second "door" skips it and becomes
        // "door-3".
        while (counts.contains(free))
            free = HBStringCreateWithFormat("%@-%d", own, ++counts[own]);
        // New names count as taken as well, so a node met later that is really called "door-2"
        // becomes "door-2-2".
        counts.set(free, 1);
        if (free != own)
            ZDREntitySetID(entity, free);
    }

private:
    // By address, to recognize the same object, while the names below are compared by their text.
    HBTable<const ZDREntity*> known;
    HBTable<HBRef<HBString>, int, HBObjectsByValue> counts; // how often each was asked for
};

} // namespace

// Must come after everything has been added to the scene, so that the new camera, light and
// material take part, and before the archive and the programs are written, which have to agree on
// the names.
static void tellCopiesApart(const HBRef<VORScene>& shown)
{
    auto scene = HBCast<ZDRScene>(shown->coreObject());
    ZDREntityLockScene lock(scene);
    // Two tables, because a key names node and material separately: a node and a material may have
    // the same identifier.
    Identifiers nodes, materials;
    ZDRNodeApplyHierarchy(ZDRSceneGetRootNode(scene), [&](ZDRNode* node) {
        nodes.tellApart(node);
        if (ZDRGeometry* geometry = ZDRNodeGetGeometry(node)) {
            for (ZDRMaterial* material : HBEach<ZDRMaterial>(geometry->materials))
                materials.tellApart(material);
        }
        return kZDRNodeWalkOn;
    });
}

static HBRef<HBString> createJSON(const HBURL* archive, HBRef<HBError>* error)
{
    auto data = HBFileReadURL(archive, error);
    // The root of the archive has to be a dictionary. Errors of reading and parsing come from the
    // calls themselves.
    auto list = data ? HBCast<HBDictionary>(HBPropertyListCreateWithData(data, error)) : nullptr;
    auto text = list ? VORConvertZDRToJSon(list) : nullptr;
    // The converter gets no error to fill in, so one is made when it returns null for a list that
    // was read.
    if (list && !text)
        *error = createError("the scene holds values that JSON doesn't know");
    return text;
}

extern HBClass kVORWebGLExportOperationClass;

struct VORWebGLExportOperation : VORExportOperation {
    static constexpr HBClass& kClass = kVORWebGLExportOperationClass;

protected:
    using VORExportOperation::VORExportOperation;
    bool run(HBRef<HBError>* error) override;

private:
    bool save(VORScene* scene, const HBRef<HBURL>& url, HBRef<HBError>* error);
    HBRef<VORScene> archive(const HBRef<HBURL>& url, HBRef<HBError>* error);
};

constinit HBClass kVORWebGLExportOperationClass{
    .name = "VORWebGLExportOperation", .base = &kVORExportOperationClass};

bool VORWebGLExportOperation::save(VORScene* scene, const HBRef<HBURL>& url, HBRef<HBError>* error)
{
    auto given = attributes();
    // A copy, since the application's attributes must stay as they were given.
    auto options = HBDictionaryCreateMutableCopy(given);
    // The file is read back as a plain property list by createJSON, which a zipped one isn't.
    options->remove(kZDRIOCreatePropertyListShouldZip);
    options->set(kZDRIOSerializationKeepsReferencesToFiles, kHBFalse);
    options->set(VORSceneSourceFormat, VORSceneSourceFormatZDR);
    // Each of the two saves goes on from where the progress stands: from 0 the first ends at 0.4,
    // and the second, half done, is at 0.4 + 0.4 * 0.5 = 0.6. The rest, up to 1, is for the texts
    // and the script.
    double begun = progress();
    return scene->writeToURL(url, options, nullptr, [&](float done, HBError* problem, bool* stop) {
        static constexpr double kPart = 0.4; // of the whole work
        setProgress(begun + kPart * double(done));
        *stop = canceled();
        if (problem)
            *error = createError(HBFormat(
                "the scene can't be archived: %@", HBErrorCopyLocalizedDescription(problem)));
    });
}

// All files are made from the scene as it comes back from its archive, with normals everywhere:
// without them the engine lights faces by what browsers don't have.
HBRef<VORScene> VORWebGLExportOperation::archive(const HBRef<HBURL>& url, HBRef<HBError>* error)
{
    // The application's scene is only read. What is missing gets added to the copy that is loaded
    // from this first archive.
    if (!save(scene().get(), url, error))
        return nullptr;
    auto copy = VORScene::sceneWithURL(
        url, HBDictionaryCreate({{VORSceneSourceCreateNormalsIfAbsentKey, kHBTrue}}), error);
    if (!copy)
        return nullptr;
    // The order matters: lights decide the programs, and identifiers can be told apart only when
    // all nodes and materials are in.
    addMissingMaterials(copy);
    addMissingCameraAndLight(copy);
    tellCopiesApart(copy);
    // Written over the first archive at the same place, so that list, JSON and script describe one
    // scene.
    return save(copy.get(), url, error) ? copy : nullptr;
}

bool VORWebGLExportOperation::run(HBRef<HBError>* error)
{
    // When canceled before the start, it ends with false and without an error.
    auto folder = canceled() ? nullptr : makeFolder(outputURL().get(), error);
    if (!folder)
        return false;
    // The writers work on temporary files. Whatever leaves this function early hasn't put any of
    // the three in its place by finish.
    HBFileWriter list(pathIn(folder, "webGLExportScene.zdr"));
    HBFileWriter text(pathIn(folder, "webGLExportScene.json"));
    HBFileWriter script(pathIn(folder, "shaders.js"));
    const auto files = {&list, &text, &script};
    // Asked before the long work, so that a folder where nothing can be written is noticed at
    // once.
    if (!areSound(files, error))
        return false;
    // The scene is saved straight to the writer's temporary file, past the writer itself. Its
    // finish then handles that file like the others.
    auto url = HBURLCreateWithFileSystemPath(list.temporaryPath());
    auto copy = archive(url, error);
    auto json = copy ? createJSON(url, error) : nullptr;
    if (!json)
        return false;
    auto name = createScriptName(attributes()->get<HBString>(VORExportSceneIdentifier));
    write(&text, json->text());
    write(&script, createScript(copy, name));
    // They belong together: none takes the place of an old one before all are written.
    if (canceled() || !areSound(files, error)
        || !std::ranges::all_of(files, [&](HBFileWriter* file) { return file->finish(error); }))
        return false;
    setProgress(1);
    *error = nullptr; // what an archive leaves out is no failure
    return true;
}

HBRef<VORExportOperation> VORScene::exportAsWebGLOperationWithDestinationURL(
    const HBRef<HBURL>& url, const ZDRVector2& size, const HBRef<HBDictionary>& attributes,
    const HBRef<VORExportOperationDelegate>& delegate, void* userInfo)
{
    // Only prepares the operation: no file is touched before it runs. It gets a counted reference
    // to the scene, so the caller needn't keep one.
    auto operation =
        HBCreate<VORWebGLExportOperation>(HBRef<VORScene>(this), attributes, url, size);
    operation->setDelegate(delegate);
    operation->setUserInfo(userInfo);
    return operation;
}
