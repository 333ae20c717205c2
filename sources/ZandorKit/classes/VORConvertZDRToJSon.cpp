/*
 * Turns a scene archive into JSON text by rebuilding its nested lists with values that JSON can
 * hold. Control runs from the archive to its library storage, there to the meshes, and for all
 * else to a general recursive conversion. Index and vertex data need the sizes and types noted
 * beside them, so they become numbers before the general conversion sees them; it would otherwise
 * write them as single bytes. Mesh data that doesn't fit its description falls back to that
 * general form.
 */
#include "ZandorKit/classes/VORConvertZDRToJSon.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBDate.h"
#include "Host/Base/HBJSON.h"
#include "Host/Base/HBNumber.h"
#include "Host/Graphics/HGImageSource.h"
#include "Host/Graphics/HGImageWriter.h"
#include "ZandorKit/utils/VORLog.h"
#include "ZandorRuntime/Core/ZDRComponent.h"
#include "ZandorRuntime/Foundation/ZDRArchiveData.h"

#include <cstring>
#include <glib.h>
#include <memory>

// The list with other values under its keys. Null leaves a key out.
template <class Convert>
static HBRef<HBDictionary> convertValues(const HBDictionary* list, Convert&& convert)
{
    // The result is a new dictionary, so the archive itself stays as it was.
    auto result = HBMutableDictionaryCreate();
    for (auto [key, value] : *list) {
        if (HBRef<HBObject> converted = convert(key, value))
            result->set(static_cast<HBString*>(key), converted);
    }
    return result;
}

// Values of any kind

static HBRef<HBString> createDataURL(const char* type, const HBData* data)
{
    // GLib allocates the text, so g_free has to release it; the pointer does so once the URL is
    // built.
    std::unique_ptr<char, decltype(&g_free)> digits(
        g_base64_encode(data->bytes(), size_t(data->length())), g_free);
    return HBStringCreate(std::string("data:image/") + type + ";base64," + digits.get());
}

// Null when it is no picture.
static HBRef<HBString> convertPicture(HBData* data)
{
    std::string_view bytes(reinterpret_cast<const char*>(data->bytes()), size_t(data->length()));
    // PNG and JPEG data are known by their first bytes and are embedded unchanged, which saves
    // decoding and keeps JPEG from being encoded a second time.
    if (bytes.starts_with("\x89PNG\r\n"))
        return createDataURL("png", data);
    if (bytes.starts_with("\xFF\xD8\xFF"))
        return createDataURL("jpeg", data);
    // Data without these signatures is a picture if the image source can decode it, and is then
    // written anew as PNG.
    auto source = HGImageSourceCreateWithData(data);
    auto picture = source ? HGImageSourceCreateImage(source) : nullptr;
    auto file = HGImageCopyEncoded(picture, HGFileFormat::PNG);
    return file ? createDataURL("png", file) : nullptr;
}

// Without signs, the least significant byte first.
static HBRef<HBArray> convertIntegers(const HBData* data, int64_t size)
{
    auto numbers = HBMutableArrayCreate();
    // Bytes at the end that don't fill a number are left out: 7 bytes of size 2 give 3 numbers.
    for (int64_t i = 0; i + size <= data->length(); i += size) {
        // Cleared for each number, as fewer than 4 bytes may be copied in. The bytes 01 02 of size
        // 2 give 0x0201 = 513.
        uint32_t number = 0;
        std::memcpy(&number, data->bytes() + i, size_t(size));
        numbers->append(HBNumberCreate(int64_t(number)));
    }
    return numbers;
}

// Lists and arrays are converted in depth. What is no list, array, date or data is returned as it
// is, so numbers and text made by an earlier step pass through unchanged.
static HBRef<HBObject> convert(HBObject* value)
{
    if (auto list = HBCast<HBDictionary>(value))
        return convertValues(list, [](HBObject*, HBObject* entry) { return convert(entry); });
    if (auto array = HBCast<HBArray>(value)) {
        auto result = HBMutableArrayCreate();
        for (HBObject* element : *array)
            result->append(convert(element));
        return result;
    }
    if (auto date = HBCast<HBDate>(value))
        return HBDateCopyText(date);
    auto data = HBCast<HBData>(value);
    if (!data)
        return value;
    // Pictures are tried first, because the conversion to integers takes data of every kind.
    if (auto picture = convertPicture(data))
        return picture;
    return convertIntegers(data, 1);
}

// Meshes

static HBRef<HBObject> convertElement(HBObject* value)
{
    auto element = HBCast<HBDictionary>(value);
    int64_t size = 0;
    auto data = element ? element->get<HBData>("indexes"_hb) : nullptr;
    // A number has room for 4 bytes, so other sizes, like missing data, leave the element to the
    // general conversion.
    if (!data || !HBNumberGet(element->get("bytesPerIndex"_hb), &size) || size < 1 || size > 4)
        return convert(value);
    auto result = HBDictionaryCreateMutableCopy(element);
    result->set("indexes"_hb, convertIntegers(data, size));
    // The indexes are an array of numbers by now; this pass handles the element's other values.
    return convert(result);
}

namespace {

// How the vectors of a source lie among those that share its data.
struct Vectors {
    // A length of 0 marks a source that can't be used: the constructor sets it last, after all
    // checks have passed.
    ZDRBaseType type = kZDRBaseTypeNone;
    int64_t componentCount = 0, count = 0;
    int64_t length = 0; // of a vector in the archive

    explicit Vectors(const HBDictionary* source)
    {
        auto accessor = source ? source->get<HBDictionary>("accessor"_hb) : nullptr;
        int32_t number = 0;
        // The limit of 16 components matches the buffer in convertVertices, which holds 16
        // doubles.
        if (!accessor || !HBNumberGet(accessor->get("componentsType"_hb), &number)
            || !ZDRComponentTypeIsKnown(ZDRBaseType(number))
            || !HBNumberGet(accessor->get("componentsPerValue"_hb), &componentCount)
            || !HBNumberGet(accessor->get("valuesCount"_hb), &count) || count < 0
            || componentCount < 1 || componentCount > 16)
            return;
        type = ZDRBaseType(number);
        length = componentCount * ZDRSizeOfBaseType_32(type);
    }

    HBRef<HBNumber> createNumber(const uint8_t* bytes) const
    {
        // Every type is read as a double, then stored as an integer, a double or a float, so that
        // a float isn't widened in the result.
        double number = ZDRComponentRead(type, bytes);
        return !ZDRBaseTypeIsFloatingValue(type) ? HBNumberCreate(int64_t(number))
            : type == kZDRBaseTypeDouble         ? HBNumberCreate(number)
                                                 : HBNumberCreate(float(number));
    }
};

} // namespace

// Gives all sources in the order of "subIDs" or none: one bad entry shifts the offsets of those
// after it, and sources that share data must have the same count.
static std::vector<Vectors> vectorsOf(const HBDictionary* info, const HBDictionary* sources)
{
    std::vector<Vectors> result;
    auto entryIDs = info->get<HBArray>("subIDs"_hb);
    for (int64_t i = 0, entryID; entryIDs && i < entryIDs->count(); i++) {
        if (!HBNumberGet(entryIDs->at(i), &entryID))
            return {};
        auto key = HBStringCreate(std::to_string(entryID));
        result.emplace_back(sources->get<HBDictionary>(key));
        if (!result.back().length || result.back().count != result.front().count)
            return {};
    }
    return result;
}

// Null when the data is not what the sources say.
static HBRef<HBArray> convertVertices(const HBDictionary* info, const HBDictionary* sources)
{
    auto data = info->get<HBData>("data"_hb);
    auto members = vectorsOf(info, sources);
    int64_t stride = 0;
    for (const Vectors& vectors : members)
        stride += vectors.length;
    // The order of the tests matters: only a list that isn't empty has a stride above 0 to divide
    // by. Dividing also avoids the overflow that count * stride could have. With 100 bytes and a
    // stride of 24, at most 100 / 24 = 4 vectors per source fit.
    if (!data || members.empty() || members.front().count > data->length() / stride)
        return nullptr;
    auto numbers = HBMutableArrayCreate();
    for (int64_t i = 0, offset = 0; i < members.front().count; i++) {
        for (const Vectors& vectors : members) {
            uint8_t vector[16 * sizeof(double)];
            // The size of a component in memory, which may differ from that in the archive; the
            // buffer is read by this one.
            int64_t size = ZDRSizeOfBaseType(vectors.type);
            // Vectors are converted one at a time, since neighbours in the data may have different
            // types.
            if (!ZDRConvertFromPlatformIndependentData(data->bytes() + offset, vector,
                    vectors.length, sizeof vector, vectors.type, vectors.componentCount, 1,
                    vectors.length, vectors.componentCount * size))
                return nullptr;
            for (int64_t j = 0; j < vectors.componentCount; j++)
                numbers->append(vectors.createNumber(vector + j * size));
            // Moves by the archive's length. With sources of 12 and 8 bytes, the second vector of
            // the second source starts at 20 + 12 = 32.
            offset += vectors.length;
        }
    }
    return numbers;
}

// Indexes and vertices are replaced in a copy of the mesh, and the closing convert takes care of
// the rest. The order can't be turned round, as convert would already have split the data into
// bytes.
static HBRef<HBObject> convertMesh(HBObject* value, const HBDictionary* sources)
{
    auto mesh = HBCast<HBDictionary>(value);
    if (!mesh)
        return convert(value);
    auto result = HBDictionaryCreateMutableCopy(mesh);
    if (auto elements = mesh->get<HBArray>("geometryElements"_hb)) {
        auto converted = HBMutableArrayCreate();
        for (HBObject* element : *elements)
            converted->append(convertElement(element));
        result->set("geometryElements"_hb, converted);
    }
    if (auto infos = mesh->get<HBDictionary>("primarySourcesInfo"_hb)) {
        auto convertInfo = [sources](HBObject*, HBObject* entry) -> HBRef<HBObject> {
            auto info = HBCast<HBDictionary>(entry);
            auto numbers = info && sources ? convertVertices(info, sources) : nullptr;
            // The entry stays as it is when its data can't be told apart by source; convert then
            // writes it as plain data.
            if (!numbers)
                return entry;
            auto result = HBDictionaryCreateMutableCopy(info);
            result->set("data"_hb, numbers);
            return result;
        };
        result->set("primarySourcesInfo"_hb, convertValues(infos, convertInfo));
    }
    return convert(result);
}

// The archive

static HBRef<HBDictionary> convertStorage(const HBDictionary* storage)
{
    // Fetched once for all meshes, whose vertex infos refer to these sources by ID. It may be
    // null.
    auto sources = storage->get<HBDictionary>("geometrySource"_hb);
    return convertValues(storage, [&](HBObject* key, HBObject* entries) -> HBRef<HBObject> {
        if (HBEqual(key, "animation"_hb))
            return nullptr;
        auto meshes = HBEqual(key, "geometry"_hb) ? HBCast<HBDictionary>(entries) : nullptr;
        return meshes ? convertValues(
                   meshes, [&](HBObject*, HBObject* mesh) { return convertMesh(mesh, sources); })
                      : convert(entries);
    });
}

// Null for what is no archive.
static HBRef<HBDictionary> convertArchive(const HBDictionary* archive)
{
    auto library = archive ? archive->get<HBDictionary>("library"_hb) : nullptr;
    auto storage = library ? library->get<HBDictionary>("libraryStorage"_hb) : nullptr;
    if (!storage)
        return nullptr;
    return convertValues(archive, [&](HBObject*, HBObject* value) -> HBRef<HBObject> {
        // The library is recognized by identity and rebuilt around its converted storage; the
        // archive's other values take the general path.
        return value == library
            ? HBDictionaryCreate({{"libraryStorage"_hb, convertStorage(storage)}})
            : convert(value);
    });
}

HBRef<HBString> VORConvertZDRToJSon(const HBDictionary* archive)
{
    auto converted = convertArchive(archive);
    // Both failures, no archive and no JSON text, end in the same error line and a null result.
    auto text = converted ? HBJSONCreateText(converted) : nullptr;
    if (!text)
        VORKitLogErr("can't export to JSON: the scene plist is not a valid JSON object");
    return text;
}
