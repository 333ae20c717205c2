#pragma once

#include "Host/Base/HBTable.h"
#include "Host/Base/HBURL.h"
#include "ZandorIO/ZDRLibrary.h"
#include "ZandorIO/collada/ZDRIOColladaTextInternal.h"
#include "ZandorRuntime/Core/ZDREntity.h"

#include "ZandorRuntime/Core/ZDRTransforms.h"
#include "ZandorRuntime/Math/ZDRColor4.h"

#include <span>
#include <vector>

struct ZDREffectCommonProfile;
struct ZDRMesh;
struct ZDRMeshElement;
struct ZDRNode;
struct ZDRSceneExportDelegate;

// What the writers of a document's parts share. The animations come first: they decide which values
// get a scoped identifier, and how the transform of a node is written.
struct ZDRIOColladaExportContext {
    using Text = ZDRIOCollada::Text;

    Text& text;
    ZDRScene* scene;
    ZDRLibrary* library;
    HBURL* destinationURL; // from which the ways to pictures lead
    ZDRSceneExportDelegate* delegate;
    HBRef<HBError> error{}; // the last one about something that was left out

    // Identifiers, which XML and addresses of animations can hold. An object keeps the first one.
    HBTable<HBRef<HBObject>, std::string> identifiers{};
    HBTable<std::string> takenIDs{};
    std::vector<std::string> prefixes{}; // the last one is for what has no name
    uint32_t identifierCount = 1;
    std::string copyIDForEntity(ZDREntity* entity);
    std::string copyIDForHBType(HBObject* object);
    std::string copyID(HBObject* object);
    bool invalidID(const std::string& identifier) const;
    std::string takeID(HBObject* object, std::string identifier);
    std::string takeFreeID(const std::string& wanted); // for what is no object
    // A node with a pivot becomes two: the inner one holds what is in the node's own space.
    static bool hasInnerNode(const ZDRNode* node);
    std::string copyIDOfInnerNode(const ZDRNode* node);
    void forgetID(HBObject* object); // the next one is another one

    // Scoped identifiers of animated values, by their addresses.
    struct SID {
        std::string text;
        bool isWritten = false;
    };
    HBTable<const void*, SID> sids{};
    uint32_t sidCount = 1;
    std::string copySIDForAddress(HBObject* owner, const void* address);
    void writeSIDAttribute(const void* address);

    // What drives a node: its matrix, or its parts. The first animation decides.
    enum Mode { kAny = 0, kMatrix = 1, kParts = 2 };
    enum Rotation { kAnyRotation = 0, kAxisAngle = 1, kEuler = 2 };
    HBTable<ZDRTransforms*, Mode> transformModes{};
    HBTable<ZDRTransforms*, Rotation> rotationModes{};
    HBTable<ZDRTransforms*, ZDRVector4> rotationAxes{}; // where only the angle is driven

    HBTable<const HBObject*> written{}; // so that nothing is written twice

    struct Controller {
        std::string identifier;
        bool hasJoints;
    };
    HBTable<const ZDRNode*, Controller> controllers{}; // of nodes that something bends

    void writeEntryIDAndNameAttributes(ZDREntity* entity);
    void writeNodeAttribute(const char* element, const std::string& identifier); // url="#..."
    void writeMatrix(const ZDRMatrix4x4& matrix);
    void writeColor(const char* element, const ZDRColor4& color, int componentCount);
    // An element with a number, and its scoped identifier when something animates it. Animations
    // are found by the address: give the member itself, not what a getter returns.
    template <class Number> void writeValue(const char* element, const Number& number)
    {
        ZDRIOCollada::Element value(text, element);
        writeSIDAttribute(&number);
        if constexpr (std::is_same_v<Number, bool>)
            text.number(int(number));
        else
            text.number(number);
    }

    void ZDRIOError(const std::string& message); // the document goes on without that part
};

namespace ZDRIOCollada {

// Of our own elements.
class Extra : public Element {
public:
    explicit Extra(Text& text)
        : Element(text, {"extra", "technique"})
    {
        text.attribute("profile", "Vorlane");
    }
};

// A name that XML allows, with "_" for everything else. Identifiers have ASCII letters only.
std::string createXSNameStringFromString(std::string_view text, bool isIdentifier);

// Calls write(entry) for the entries of one kind inside an element of that name, if there are any.
template <class T, class Write>
void writeLibrary(ZDRIOColladaExportContext& context, const char* name, Write&& write)
{
    auto entries = ZDRLibraryCopyEntriesWithKind(context.library, HBClassGetTypeID(T::kClass));
    if (!entries || !entries->count())
        return;
    Element library(context.text, name);
    for (T* entry : HBEach<T>(entries))
        write(entry);
}

// The parts of a document, in its order.
void writeAnimations(ZDRIOColladaExportContext& context);
void writeCameras(ZDRIOColladaExportContext& context);
void writeLights(ZDRIOColladaExportContext& context);
void writeImages(ZDRIOColladaExportContext& context);
void writeMaterials(ZDRIOColladaExportContext& context);
void writeEffects(ZDRIOColladaExportContext& context);
void writeMeshes(ZDRIOColladaExportContext& context);
void writeControllers(ZDRIOColladaExportContext& context);
void writeVisualScene(ZDRIOColladaExportContext& context);

bool isWritten(const ZDRMeshElement* element); // points are not
// Colours behind a picture and what the lighting model hides have no element.
bool isWritten(const ZDREffectCommonProfile* profile, const void* address);

void writeInput(ZDRIOColladaExportContext& context, const char* semantic, const std::string& source,
    int64_t offset = -1);
// One float for each name; more where the type has more.
void writeSource(ZDRIOColladaExportContext& context, const std::string& identifier,
    std::span<const char* const> names, const char* type, std::span<const double> numbers);
void writeWords(ZDRIOColladaExportContext& context, const std::string& identifier,
    const char* array, const std::vector<std::string>& words, const char* name, const char* type);
void writeAccessor(ZDRIOColladaExportContext& context, const std::string& arrayID, int64_t count,
    int64_t stride, std::span<const char* const> names, const char* type);

} // namespace ZDRIOCollada
