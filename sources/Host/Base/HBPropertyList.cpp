/*
 * Reads and writes property lists through the functions of the internal header and turns the
 * reasons they give into an HBError. Reading picks the form by the first bytes. Writing runs the
 * same writer into memory or into a file, and keeps a sink that refuses bytes apart from a list
 * that can't be written.
 */
#include "Host/Base/HBPropertyList.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBPropertyListInternal.h"

static void setError(HBRef<HBError>* error, const std::string& reason)
{
    HBSetError(error, [&] {
        auto text = HBStringCreate("Not a property list: " + reason + ".");
        auto userInfo = HBDictionaryCreate({{kHBErrorDescriptionKey, text}});
        return HBErrorCreate(kHBErrorDomainFile, kHBErrorFileCorrupt, userInfo);
    });
}

HBRef<HBObject> HBPropertyListCreateWithData(HBData* data, HBRef<HBError>* error)
{
    if (!data) {
        if (error && !*error) // that of a file which can't be read says more
            setError(error, "there are no data");
        return nullptr;
    }
    std::string_view text(reinterpret_cast<const char*>(data->bytes()), size_t(data->length()));
    std::string failure;
    // The digits after it are left to the binary reader, so bplist01 fails there and isn't taken
    // for XML.
    auto list = text.starts_with("bplist") ? HBPropertyListReadBinary(data, failure)
                                           : HBPropertyListReadXML(data, failure);
    if (!list)
        setError(error, failure);
    return list;
}

HBRef<HBData> HBPropertyListCreateData(const HBObject* list, HBRef<HBError>* error)
{
    auto data = HBMutableDataCreate();
    bool isWhole = true;
    // The writer doesn't call the sink again after a false, so isWhole keeps that answer.
    const char* failure = HBPropertyListWriteBinary(list,
        [&](const void* bytes, int64_t length) { return isWhole = data->append(bytes, length); });
    if (!failure && isWhole)
        return HBDataCreateTakingOver(data);
    setError(error, failure ? failure : "it takes more memory than there is");
    return nullptr;
}

bool HBPropertyListWriteToFile(const HBObject* list, std::string_view path, HBRef<HBError>* error)
{
    HBFileWriter file(path);
    const char* failure = HBPropertyListWriteBinary(
        list, [&](const void* bytes, int64_t length) { return file.write(bytes, length); });
    // A refused write gives no reason here, so the answer is left to finish.
    if (!failure)
        return file.finish(error);
    setError(error, failure);
    return false;
}
