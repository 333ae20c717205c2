#pragma once

#include "ZandorIO/ZDRSceneSource.h"

struct ZDRSceneExportDelegate;

// The framework's own scene format, "zdr": a binary property list.
//   "version", "readerMinimumRequiredVersion"   texts
//   "zipped"                                    boolean; when true, the rest lies in "zippedData"
//   "library", "scene"                          the objects, and the scene that refers to them
//   "created", "contributors"
//
// Pictures with files are named, the others embedded; all of them when the option
// kZDRIOSerializationKeepsReferencesToFiles (ZDRImageLoading.h) is false. Nodes without an ID come
// back as "node/1". Not saved: override materials, levels of detail, fixed boxes, custom
// projections, constraints, filters, shader modifiers, programs, and all animations but keyframed
// ones in scene time.

extern HBString* const kZDRIOSerializationFormatVersion;                  // "0.12"
extern HBString* const kZDRIOSerializationFormatReaderMinRequiredVersion; // "0.11"
extern HBString* const kZDRIOSerializationFormatMinSupportedVersion;      // "0.10"

// Options of writing.
extern HBString* const kZDRIOCreatePropertyListShouldZip;
extern HBString* const kZDRIOSerializationLibrary; // of the scene's source: all of it is saved
extern HBString* const kZDRIOSerializationFormat;  // "dae" writes a COLLADA document

// From the source's data when it has some; the URL then only serves relative paths.
HBRef<ZDRScene> ZDRIOCreateSceneAtURL(HBURL* url, ZDRSceneSource* source, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block);
HBRef<ZDRScene> ZDRIOCreateSceneWithData(HBData* data, ZDRSceneSource* source, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneSourceStatusBlock& block);

// For any file: what reads it goes down step by step.
bool ZDRIOSceneIsTooDeep(ZDRScene* scene);

// Null when it fails or is stopped, or when the tree is too deep for a property list.
HBRef<HBDictionary> ZDRCreatePropertyListFromScene(ZDRScene* scene, ZDRLibrary* library,
    HBDictionary* options, const ZDRSceneExportProgressBlock& block);

// Saves the scene, whose lock the caller holds. The delegate may be null. A save that fails leaves
// the old file as it was, and tells the block why.
bool ZDRIOWriteSceneToURL(HBURL* url, ZDRScene* scene, HBDictionary* options,
    ZDRSceneExportDelegate* delegate, const ZDRSceneExportProgressBlock& block = {});
