#pragma once

#include "ZandorIO/ZDRSceneSourceOptions.h" // the keys of errors

// What an application may ask for when it loads a scene. A switch is on only when its value is the
// boolean true.

extern HBString* const VORSceneSourceCreateCameraIfAbsentKey;
extern HBString* const VORSceneSourceCreateLightIfAbsentKey;
extern HBString* const VORSceneSourceCreateNormalsIfAbsentKey; // without any, lit models are black
extern HBString* const VORSceneSourceAdjustInvalidCameraClippingPlanesKey;
extern HBString* const VORSceneSourceFlattenSceneKey;
extern HBString* const VORSceneSourceConvertToYUpIfNeeded;
// Metres, 0 for none. What has no unit, such as an OBJ file, keeps its numbers.
extern HBString* const VORSceneSourceConvertToUnit;
extern HBString* const VORSceneSourceUseSafeModeKey; // nothing from the network or system folders
extern HBString* const VORSceneSourceAssetDirectoryURLsKey; // array, searched for images
extern HBString* const VORSceneSourceOverrideAssetURLsKey;  // only the asset folders are searched
extern HBString* const VORSceneSourceCheckConsistencyKey;
extern HBString* const VORSceneSourceSkipConsistencyCheckKey;
extern HBString* const VORSceneSourceStrictConformanceKey;
extern HBString* const VORSceneSourceForceMorphNormals;
extern HBString* const VORSceneSourceVerboseMode;
extern HBString* const VORSceneSourceSceneIndexKey; // number
extern HBString* const VORSceneSourceFormatHint;    // no effect

// What a source tells of the document that it has loaded.

extern HBString* const VORSceneSourceAssetContributorsKey; // dictionaries with the next two
extern HBString* const VORSceneSourceAssetAuthorKey;
extern HBString* const VORSceneSourceAssetAuthoringToolKey;
extern HBString* const VORSceneSourceAssetCreatedDateKey;
extern HBString* const VORSceneSourceAssetModifiedDateKey;
extern HBString* const VORSceneSourceAssetUpAxisKey; // "0.0 1.0 0.0"
extern HBString* const VORSceneSourceAssetUnitKey;   // dictionary with the next two
extern HBString* const VORSceneSourceAssetUnitNameKey;
extern HBString* const VORSceneSourceAssetUnitMeterKey;
extern HBString* const VORSceneSourceGeometryMemoryUsageKey; // bytes
extern HBString* const VORSceneSourceTextureMemoryUsageKey;  // bytes

// When a scene is saved: its format, and what can stand there.
extern HBString* const VORSceneSourceFormat;
extern HBString* const VORSceneSourceFormatCOLLADA; // "dae"
extern HBString* const VORSceneSourceFormatZDR;     // "zdr"
// The HBURL where the file will lie, if not where it is written. Ways to pictures begin there, and
// a document has its pictures from memory there at once.
extern HBString* const VORSceneExportDestinationURL;
// The VORSceneSource that a scene comes from. What it holds beside the scene, such as animations
// that wait for the application, is saved, too.
extern HBString* const VORSceneSourceInputSource;
