/*
 * Reads Wavefront material libraries into plain descriptions, and makes a material of one when
 * asked. readLibraries() runs while the document is read; find() then turns a name into an index,
 * which create() takes. One import context serves for locating libraries and loading pictures,
 * while tables of libraries and pictures keep the same thing from being fetched again.
 */
#include "Host/Base/HBHTTP.h"
#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/Core/ZDRIOURLLoading.h"
#include "ZandorIO/Obj/ZDRIOObjMaterialsInternal.h"
#include "ZandorIO/Obj/ZDRIOObjStatementsInternal.h"
#include "ZandorIO/ZDRSceneSource.h"
#include "ZandorRuntime/Core/ZDRTextureSampler.h"

#include <algorithm>

ZDRIOObjMaterials::ZDRIOObjMaterials(const HBURL* document, const HBDictionary* options)
    : document(document)
    , context(ZDRIOCreateImportContextFromOptions(options, document))
{
}

size_t ZDRIOObjMaterials::find(std::string_view name) const
{
    if (const size_t* place = places.find(name))
        return *place;
    ZDRIOLogWarn("ZDROBJFindMaterial():  can't find material \"%s\".\n", std::string(name));
    return 0;
}

HBRef<ZDRMaterial> ZDRIOObjMaterials::create(size_t index) const
{
    auto made = ZDRMaterialCreate();
    // Without a library there isn't even the default description, so the index, which find() gives
    // as 0, must not be used.
    if (materials.empty())
        return made;
    const Material& material = materials[index];
    auto profile = ZDRMaterialGetCommonProfile(made);
    ZDRMaterialSetName(made, ZDRIOObjCopyName(material.name).get());
    // The place of a colour in the list is also the number of its property.
    for (int32_t i = 0; i < 4; i++)
        ZDREffectCommonProfileSetColor(profile, i, &material.colors[i]);
    // Tools write white for all that has no ambient colour of its own, also for what is dark.
    if (material.colors[kZDREffectPropertyAmbient] == ZDRColor4{1, 1, 1, 1})
        ZDREffectCommonProfileSetEnableLockAmbientWithDiffuse(profile, true);
    // Tools write the exponent 0 for what is matt. It would light the whole thing.
    if (material.shininess == 0)
        ZDREffectCommonProfileSetColor(profile, kZDREffectPropertySpecular, nullptr);
    ZDREffectCommonProfileSetFloatProperty(profile, 8, material.shininess);
    ZDREffectCommonProfileSetFloatProperty(
        profile, kZDREffectPropertyTransparency, material.opacity);
    if (material.image) {
        // Bricks and tiles are painted with coordinates beyond 1.
        auto sampler =
            ZDRTextureSamplerCreateWithOptions(kZDRFilterModeLinear, kZDRFilterModeLinear,
                kZDRFilterModeLinear, kZDRWrapModeRepeat, kZDRWrapModeRepeat, kZDRWrapModeRepeat);
        // The same picture may be shared by many materials, but the sampler is made anew for each.
        ZDREffectCommonProfileSetImage(profile, kZDREffectPropertyDiffuse, material.image);
        ZDREffectCommonProfileSetTextureSampler(profile, kZDREffectPropertyDiffuse, sampler);
    }
    return made;
}

// Libraries

static std::string withSlashes(std::string_view path)
{
    std::string name(ZDRIOObjCopyName(path)->text());
    std::replace(name.begin(), name.end(), '\\', '/');
    return name;
}

void ZDRIOObjMaterials::readLibraries(std::string_view names)
{
    // The whole text is tried as one name first: "my colours.mtl" is one file if it exists, and
    // otherwise two names.
    if (names.empty() || readLibrary(names))
        return;
    while (!names.empty()) {
        // The last name has no blank after it, and npos becomes the length of the rest.
        size_t length = std::min(names.find_first_of(" \t"), names.size());
        readLibrary(names.substr(0, length));
        names = ZDRIOObjWithoutBlanks(names.substr(length));
    }
}

bool ZDRIOObjMaterials::readLibrary(std::string_view name)
{
    auto folder = document ? HBURLCreateByDeletingLastComponent(document) : nullptr;
    auto wanted = HBURLCreateWithPathInFolder(withSlashes(name), folder);
    auto library = wanted ? ZDRIOCopyResolvedImageURL(wanted, context) : nullptr;
    // Counts as success, or readLibraries() would go on to split a name that has already been
    // found.
    if (library && libraries.contains(library))
        return true;
    if (!library)
        return false;
    auto data =
        ZDRIOObjCreateText(library->isFileURL() ? ZDRCreateDataWithContentOfURL(library, nullptr)
                                                : HBHTTPGet(library));
    if (!data)
        return false;
    // Only a library whose text was had is noted, so one that failed may be tried again.
    libraries.set(library);
    readMaterials(data, library);
    return true;
}

void ZDRIOObjMaterials::readMaterials(const HBData* data, const HBURL* library)
{
    auto append = [this](Material material) {
        // One that is called "default" comes before the one that is always there.
        const size_t* known = places.find(material.name);
        // Say the default one is at 0. A "default" in a library at 3 replaces it here, but another
        // one at 5 finds 3 and changes nothing.
        if (!known || !*known)
            places.set(material.name, materials.size());
        // Added even if its name is taken, so that the statements that follow don't alter the
        // first one of that name.
        materials.push_back(std::move(material));
    };
    if (materials.empty())
        append({});
    // Statements before the first "newmtl" change the default material.
    size_t current = 0;
    ZDRIOObjStatements text(data);
    for (auto word = text.next(); !word.empty(); word = text.next()) {
        // Looked up for each statement, since adding a material can move the whole list.
        auto& material = materials[current];
        static constexpr std::string_view kColors[] = {"Ke", "Ka", "Kd", "Ks"};
        // The order of the prefixes is that of Material::colors, so the place found serves as the
        // index below.
        auto color = std::find(std::begin(kColors), std::end(kColors), word.substr(0, 2));
        if (color != std::end(kColors)) {
            float numbers[3] = {};
            ZDRIOObjReadNumbers(text, numbers);
            material.colors[color - kColors] = {numbers[0], numbers[1], numbers[2], 1};
        } else if (word.starts_with("Ns")) {
            float number = 0;
            text.readNumber(&number);
            // An exponent of 32 becomes 0.25, and 1000 becomes 1.
            material.shininess = std::clamp(number / 128, 0.0f, 1.0f); // 1 is the exponent 128
        } else if (word == "d") {                                      // "decal" names a map
            // Some programs write 0 for what is to be seen.
            float number = 0;
            if (text.readNumber(&number) && number > 0)
                material.opacity = std::min(number, 1.0f);
        } else if (word.starts_with("map_Kd")) {
            material.image = readImage(ZDRIOObjWithoutBlanks(text.readRest()), library);
        } else if (word == "newmtl") { // "norm" names a map
            // Taken before the new one is added, when the size is the place it will get.
            current = materials.size();
            append({std::string(ZDRIOObjWithoutBlanks(text.readRest()))});
        }
    }
}

// Maps

static std::string_view takeWord(std::string_view& rest)
{
    auto word = rest.substr(0, rest.find_first_of(" \t"));
    rest = ZDRIOObjWithoutBlanks(rest.substr(word.size()));
    return word;
}

static bool isNumberOrSwitch(std::string_view word)
{
    double number;
    const char* end = word.data() + word.size();
    // The word has to be a number up to its end: "1" is one, "1.png" is not. An empty word is none
    // either, which ends the loop in withoutOptions() when nothing is left.
    auto result = std::from_chars(word.data(), end, number);
    return word == "on" || word == "off" || (result.ec == std::errc() && result.ptr == end);
}

// The name in "-clamp on -o 1 1 1 a picture.png".
static std::string_view withoutOptions(std::string_view whole)
{
    auto rest = whole;
    // In the example "-clamp" takes "on" along and "-o" its three numbers. "a" is neither a number
    // nor a switch, so the rest from there on is the name, blanks included.
    while (rest.starts_with('-')) {
        auto option = takeWord(rest);
        // The value of these two is a word, which the loop below would take for the start of the
        // name.
        if (option == "-imfchan" || option == "-type")
            takeWord(rest);
        while (isNumberOrSwitch(rest.substr(0, rest.find_first_of(" \t"))))
            takeWord(rest);
    }
    // A file name may itself start with a dash: "-wall.png" is used up as an option, and then the
    // whole text is the name.
    return rest.empty() ? whole : rest;
}

HBRef<ZDRImage> ZDRIOObjMaterials::readImage(std::string_view rest, const HBURL* library)
{
    std::string name = withSlashes(withoutOptions(rest));
    if (const auto* known = images.find(name))
        return *known;
    auto folder = HBURLCreateByDeletingLastComponent(library);
    auto file = name.empty() ? nullptr : HBURLCreateWithPathInFolder(name, folder);
    auto image = file ? ZDRIOCreateImageFromURLAndPreloadIfNeeded(file, context) : nullptr;
    if (image)
        ZDREntitySetName(image, HBStringCreate(name).get());
    // A picture that couldn't be had is remembered as null too, so it isn't asked for once more.
    images.set(name, image);
    return image;
}
