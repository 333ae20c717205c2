#pragma once

#include "Host/Base/HBString.h"

struct HBDictionary;

// Options of loading a scene. A switch is on only when its value is the boolean true.

extern HBString* const kZDRIOSceneSourceTriggerOptionsForRealtimeViewer;
extern HBString* const kZDRIOSceneSourceCreateCameraIfAbsent;
extern HBString* const kZDRIOSceneSourceCreateLightIfAbsent;
extern HBString* const kZDRIOSceneSourceCreateNormalsIfAbsent;
extern HBString* const kZDRIOSceneSourceAutoAdjustInvalidZRange;
extern HBString* const kZDRIOSceneSourceFlattenScene;
extern HBString* const kZDRIOSceneSourceAutoLimitMemoryForImages;
extern HBString* const kZDRIOSceneSourceMaximumMemoryForImages; // bytes
extern HBString* const kZDRIOSceneSourceSplitMeshesForGLES;
extern HBString* const kZDRIOSceneSourceConvertToYUpIfNeeded;
extern HBString* const kZDRIOSceneSourceConvertToUnit; // metres, 0 for none
extern HBString* const kZDRIOSceneSourceCleanupMeshes;
extern HBString* const kZDRIOSceneSourceRemoveAllLights;
extern HBString* const kZDRIOSceneSourceRemoveColorArrays;
extern HBString* const kZDRIOSceneSourceInterleaveSources;
extern HBString* const kZDRIOSceneSourceMakeSourcesCheaper;
extern HBString* const kZDRIOSceneSourcePreloadImages;
extern HBString* const kZDRIOSceneSourceUseSafeMode; // nothing from the network or system folders
extern HBString* const kZDRIOSceneSourceAssetDirectoryURLs; // array, searched for images
extern HBString* const kZDRIOPreferredExtensions;           // array, tried first for images
extern HBString* const kZDRIOSceneSourceOverrideAssetURLs;  // only the asset folders are searched
extern HBString* const kZDRIOSceneSourceCheckConsistency;
extern HBString* const kZDRIOSceneSourceSkipConsistencyCheck;
extern HBString* const kZDRIOSceneSourceStrictConformance;
extern HBString* const kZDRIOUseVertex4; // on unless it is false
extern HBString* const kZDRIOSceneSourceForceMorphNormals;
extern HBString* const kZDRIOSceneSourceVerboseMode;
extern HBString* const kZDRIOSceneSourceBakeKeyframing; // on for the number 1
extern HBString* const kZDRIOSceneSourceProcessIsSandboxed;
extern HBString* const kZDRIOSceneSourceSkipSandboxValidation;
extern HBString* const kZDRIOSceneSourceInvertMaterialOpacity;
extern HBString* const kZDRIOSceneSourceWasExportedByVorlane;

// No effect; known so that callers may pass them.
extern HBString* const kZDRIOSceneSourceFormatHint;
extern HBString* const kZDRIOSceneSourceCreateNewLibrary;
extern HBString* const kZDRIOSceneSourceOptimizeVertexCache;

bool ZDRIOImportContextShouldInvertOpacity(const HBDictionary* context);

// The context adds what readers remember while they load.
extern HBString* const kZDRIOEnclosingDirectoryURL; // the document's folder
extern HBString* const kZDRIOSilentHosts;           // set of those that have given no answer

// Properties of a source that has been loaded.
extern HBString* const kZDRIOSceneSourceAssetContributors; // dictionaries with the next two
extern HBString* const kZDRIOSceneSourceAssetAuthor;
extern HBString* const kZDRIOSceneSourceAssetAuthoringTool;
extern HBString* const kZDRIOSceneSourceAssetCreated;
extern HBString* const kZDRIOSceneSourceAssetModified;
extern HBString* const kZDRIOSceneSourceAssetUpAxis; // "0.0 1.0 0.0"
extern HBString* const kZDRIOSceneSourceAssetUnit;   // dictionary with the next two
extern HBString* const kZDRIOSceneSourceAssetUnitName;
extern HBString* const kZDRIOSceneSourceAssetUnitMeter;

// Formats.
extern HBString* const kZDRIOSceneSourceCOLLADAFormat; // "dae"
extern HBString* const kZDRIOSceneSourceZDRFormat;     // "zdr"

// What an error holds beside its description.
extern HBString* const VORDetailedErrorsKey;
extern HBString* const VORConsistencyElementIDErrorKey;
extern HBString* const VORConsistencyElementTypeErrorKey;
extern HBString* const VORConsistencyLineNumberErrorKey;
