#pragma once

#include "Host/Base/HBData.h"
#include "Host/Base/HBURL.h"
#include "ZandorIO/ZDRSceneSourceStatus.h"

struct ZDRLibrary;
struct ZDRScene;

extern HBClass kZDRSceneSourceContextClass;

// What a scene is loaded from: a URL, data, or both, and what the last load found there.
struct ZDRSceneSource : HBObject {
    static constexpr HBClass& kClass = kZDRSceneSourceContextClass;

    HBRef<HBURL> url;
    HBRef<HBData> data; // of a remote URL what has been downloaded
    int32_t status = 0;
    HBRef<ZDRLibrary> library;
    HBRef<HBMutableDictionary> properties = HBMutableDictionaryCreate();
};

enum ZDRSceneSourceFileFormat : int32_t {
    ZDRSceneSourceFileFormatUnknown = -1,
    ZDRSceneSourceFileFormatCOLLADA = 0,
    ZDRSceneSourceFileFormatArchive = 1,
    ZDRSceneSourceFileFormatOBJ = 2,
};

uint32_t ZDRSceneSourceGetTypeID();
HBRef<ZDRSceneSource> ZDRSceneSourceCreate();
// Options are given to each load; these are not read.
HBRef<ZDRSceneSource> ZDRSceneSourceCreateWithURL(HBURL* url, HBDictionary* options = nullptr);
HBRef<ZDRSceneSource> ZDRSceneSourceCreateWithData(HBData* data, HBDictionary* options = nullptr);

HBURL* ZDRSceneSourceGetURL(const ZDRSceneSource* source);
HBData* ZDRSceneSourceGetData(const ZDRSceneSource* source);
void ZDRSceneSourceSetData(ZDRSceneSource* source, HBData* data);
ZDRLibrary* ZDRSceneSourceGetLibrary(const ZDRSceneSource* source); // of the last load
void ZDRSceneSourceSetLibrary(ZDRSceneSource* source, ZDRLibrary* library);
int64_t ZDRSceneSourceGetSceneCount(const ZDRSceneSource* source); // 1
int32_t ZDRSceneSourceGetStatus(const ZDRSceneSource* source);     // 0
int32_t ZDRSceneSourceGetStatusAtIndex(const ZDRSceneSource* source, int64_t index);
HBRef<HBDictionary> ZDRSceneSourceCopyProperties(const ZDRSceneSource* source);
HBRef<HBDictionary> ZDRSceneSourceCopyPropertiesAtIndex(
    const ZDRSceneSource* source, int64_t index, HBDictionary* options); // null but for index 0
void ZDRSceneSourceSetProperty(ZDRSceneSource* source, HBString* key, HBObject* value);

ZDRSceneSourceFileFormat ZDRSceneSourceGetFileFormat(
    const ZDRSceneSource* source, HBRef<HBError>* error);

// Loads the scene. One load runs at a time in the whole process. Errors go to the status block.
HBRef<ZDRScene> ZDRSceneSourceCreateSceneAtIndex(ZDRSceneSource* source, int64_t index,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block = {});

// Tells the block what is wrong with a COLLADA document; does nothing for others.
void ZDRSceneSourcePerformConsistencyCheck(
    ZDRSceneSource* source, const ZDRSceneSourceStatusBlock& block);

// What a viewer wants of any document: a camera, a light, normals, sound clipping planes, one
// merged geometry, images that fit into the texture memory.
HBRef<HBMutableDictionary> ZDRIOCreateOptionsForRealtimeViewer();

// The options, with what readers need for one load: the document's folder, also as the last asset
// folder, and a place to remember silent hosts. The URL may be null.
HBRef<HBMutableDictionary> ZDRIOCreateImportContextFromOptions(
    const HBDictionary* options, const HBURL* url);
