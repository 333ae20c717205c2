/*
 * Finds the value inside an object that a key path names, and reports its owner, address and type.
 * A path, given as text or as split words, becomes a ZDRModelPath; resolve() deals with a leading
 * "/" and ID, then leaves the other words to the type of the object it has reached. The Get
 * functions return the finding as a plain struct, and the Copy functions wrap the same finding in
 * an object of its own.
 */
#include "ZandorRuntime/Model/ZDRModelDescription.h"

#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"
#include "ZandorRuntime/Foundation/ZDRLog.h"
#include "ZandorRuntime/Model/ZDRModelPath.h"

constinit HBClass kZDRModelDescriptionContextClass{.name = "ZDRModelDescription"};

// The text is what a path has to contain, and it can differ from the constant's name, as with
// "xFov" and "weights" below.
HBString* const kZDRModelPathTransform = "transform"_hb;
HBString* const kZDRModelPathTranslation = "translation"_hb;
HBString* const kZDRModelPathScale = "scale"_hb;
HBString* const kZDRModelPathAlpha = "alpha"_hb;
HBString* const kZDRModelPathHidden = "hidden"_hb;
HBString* const kZDRModelPathFOVX = "xFov"_hb;
HBString* const kZDRModelPathWeight = "weights"_hb;
HBString* const kZDRModelPathEntityCustomAttribute = "customProperty"_hb;

uint32_t ZDRModelDescriptionGetTypeID()
{
    return ZDRTypeRegister(kZDRModelDescriptionContextClass);
}

HBRef<ZDRModelDescription> ZDRModelDescriptionCreate()
{
    return HBCreate<ZDRModelDescription>();
}

// This and the next getters take the plain struct, so a ZDRModelDescription can be passed as well.
// The owner comes back unretained and has to be kept alive by someone else.
HBObject* ZDRModelDescriptionGetOwner(const ZDRModelInfo* description)
{
    return description->owner;
}

void* ZDRModelDescriptionGetAddress(const ZDRModelInfo* description)
{
    return description->address;
}

ZDRBaseType ZDRModelDescriptionGetBaseType(const ZDRModelInfo* description)
{
    return description->baseType;
}

ZDRTypeSemantic ZDRModelDescriptionGetTypeSemantic(const ZDRModelInfo* description)
{
    return description->typeSemantic;
}

// Paths

HBRef<HBArray> ZDRCreatePathComponentsFromStringAndSeparator(
    const HBString* keyPath, std::string_view separator)
{
    return HBStringCreateArrayBySeparating(keyPath, separator, false);
}

HBRef<HBArray> ZDRCreatePathComponentsFromString(const HBString* keyPath)
{
    return ZDRCreatePathComponentsFromStringAndSeparator(keyPath, ".");
}

static bool isRootComponent(std::string_view word)
{
    // A lone "/" has no ID behind it and counts as an ordinary word.
    return word.size() >= 2 && word[0] == '/';
}

// Looks an ID up in order of preference: unique IDs of the library, its document IDs, then the
// objects below the given one. Without a library the last step alone remains.
static HBObject* findRoot(std::string_view word, HBObject* object, ZDRLibrary* library)
{
    auto identifier = HBStringCreate(word.substr(1));
    HBObject* found = nullptr;
    if (library)
        found = ZDRLibraryGetEntryWithUniqueID(library, identifier);
    if (library && !found)
        found = ZDRLibraryGetEntryWithDocumentID(library, identifier);
    return found ? found : ZDRSearchByID(object, identifier);
}

HBObject* ZDRModelDescriptionResolveRootComponentInPath(
    const HBArray* components, HBObject* root, ZDRLibrary* library, bool* hasRoot)
{
    // A first component that comes back as null counts as no root.
    auto first = components->at<HBString>(0);
    bool isRoot = first && isRootComponent(first->text());
    if (hasRoot)
        *hasRoot = isRoot;
    return isRoot ? findRoot(first->text(), root, library) : nullptr;
}

static ZDRModelInfo resolve(HBObject* object, ZDRModelPath path, ZDRLibrary* library)
{
    // Starts without an address, which is also the answer for a null object.
    ZDRModelInfo result;
    if (!object)
        return result;
    if (isRootComponent(path.word())) {
        // An ID that nothing has is left out.
        if (HBObject* root = findRoot(path.word(), object, library))
            object = root;
        // The ID is used up whether or not it was found. With "/abc" and "scale", the scale is
        // that of abc, or of the starting object if abc is unknown.
        path = path.next();
    }
    // This fails when the type has no resolver at all, and is logged whatever logErrors says. An
    // unknown word doesn't come here; it shows in the missing address.
    if (!ZDRResolveModelPath(object, path, &result)) {
        ZDRLogErr(" ZDRHBTypeCopyModelInfoAtSplittedPath: target kind %d not implemented",
            object->typeID());
    }
    return result;
}

static HBRef<ZDRModelDescription> createDescription(HBObject* object, const ZDRModelInfo& info)
{
    if (!object)
        return nullptr;
    auto description = ZDRModelDescriptionCreate();
    // Copies the ZDRModelInfo part alone and leaves the HBObject part of the new object as it was
    // created.
    static_cast<ZDRModelInfo&>(*description) = info;
    return description;
}

ZDRModelInfo ZDRHBTypeGetModelInfoAtPath(HBObject* object, const HBString* keyPath, bool logErrors)
{
    // The path holds views into the text of keyPath, which must stay unchanged during the call.
    // With no library, an ID at the beginning is searched for below the object, and it can't
    // contain a dot, since the text is split there.
    return resolve(object, ZDRModelPath(keyPath->text(), logErrors), nullptr);
}

ZDRModelInfo ZDRHBTypeGetModelInfoAtSplittedPath(
    HBObject* object, const HBArray* components, ZDRLibrary* library, bool logErrors)
{
    return resolve(object, ZDRModelPath(components, logErrors), library);
}

HBRef<ZDRModelDescription> ZDRHBTypeCopyModelInfoAtPath(
    HBObject* object, const HBString* keyPath, bool logErrors)
{
    return createDescription(object, ZDRHBTypeGetModelInfoAtPath(object, keyPath, logErrors));
}

HBRef<ZDRModelDescription> ZDRHBTypeCopyModelInfoAtSplittedPath(
    HBObject* object, const HBArray* components, ZDRLibrary* library, bool logErrors)
{
    return createDescription(
        object, ZDRHBTypeGetModelInfoAtSplittedPath(object, components, library, logErrors));
}
