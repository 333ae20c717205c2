/*
 * Defines the dictionary keys by which callers set up a scene load, readers keep notes in the
 * loading context, and loaded sources and errors give out their properties, along with two format
 * names. A lookup goes by the text behind a constant, so changing a text breaks dictionaries that
 * were written with the literal string. The header is included for more than its types: a const at
 * namespace scope is private to its file unless an extern declaration comes first, so without it
 * other files could not link to these.
 */
#include "ZandorIO/ZDRSceneSourceOptions.h"

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBNumber.h"

// This text lacks the kSceneSource prefix of the keys that follow, so it cannot be derived from
// the constant's name.
HBString* const kZDRIOSceneSourceTriggerOptionsForRealtimeViewer =
    "triggerOptionsForRealtimeViewer"_hb;
HBString* const kZDRIOSceneSourceCreateCameraIfAbsent = "kSceneSourceCreateCameraIfAbsent"_hb;
HBString* const kZDRIOSceneSourceCreateLightIfAbsent = "kSceneSourceCreateLightIfAbsent"_hb;
HBString* const kZDRIOSceneSourceCreateNormalsIfAbsent = "kSceneSourceCreateNormalsIfAbsent"_hb;
// Constant and text differ in wording here, so a search for one does not find the other.
HBString* const kZDRIOSceneSourceAutoAdjustInvalidZRange =
    "kSceneSourceAdjustInvalidClippingPlanes"_hb;
HBString* const kZDRIOSceneSourceFlattenScene = "kSceneSourceFlattenScene"_hb;
HBString* const kZDRIOSceneSourceAutoLimitMemoryForImages =
    "kSceneSourceAutoLimitMemoryForImages"_hb;
HBString* const kZDRIOSceneSourceMaximumMemoryForImages = "kSceneSourceMaximumMemoryForImages"_hb;
HBString* const kZDRIOSceneSourceSplitMeshesForGLES = "kSceneSourceSplitMeshesForGLES"_hb;
HBString* const kZDRIOSceneSourceConvertToYUpIfNeeded = "kSceneSourceConvertToYUpIfNeeded"_hb;
HBString* const kZDRIOSceneSourceConvertToUnit = "kSceneSourceConvertToUnit"_hb;
HBString* const kZDRIOSceneSourceCleanupMeshes = "kSceneSourceCleanupMeshes"_hb;
HBString* const kZDRIOSceneSourceRemoveAllLights = "kSceneSourceRemoveAllLights"_hb;
HBString* const kZDRIOSceneSourceRemoveColorArrays = "kSceneSourceRemoveColorArrays"_hb;
HBString* const kZDRIOSceneSourceInterleaveSources = "kSceneSourceInterleaveSources"_hb;
HBString* const kZDRIOSceneSourceMakeSourcesCheaper = "kSceneSourceMakeSourcesCheaper"_hb;
HBString* const kZDRIOSceneSourcePreloadImages = "kSceneSourcePreloadImages"_hb;
HBString* const kZDRIOSceneSourceUseSafeMode = "kSceneSourceUseSafeMode"_hb;
HBString* const kZDRIOSceneSourceAssetDirectoryURLs = "kSceneSourceAssetDirectoryURLs"_hb;
HBString* const kZDRIOPreferredExtensions = "preferredExtensions"_hb;
HBString* const kZDRIOSceneSourceOverrideAssetURLs = "kSceneSourceOverrideAssetURLs"_hb;
HBString* const kZDRIOSceneSourceCheckConsistency = "kSceneSourceCheckConsistency"_hb;
HBString* const kZDRIOSceneSourceSkipConsistencyCheck = "kSceneSourceSkipConsistencyCheck"_hb;
// The text ends in Key although the constant does not.
HBString* const kZDRIOSceneSourceStrictConformance = "kSceneSourceStrictConformanceKey"_hb;
HBString* const kZDRIOUseVertex4 = "vertex4"_hb;
HBString* const kZDRIOSceneSourceForceMorphNormals = "kSceneSourceForceMorphNormals"_hb;
HBString* const kZDRIOSceneSourceVerboseMode = "kSceneSourceVerboseMode"_hb;
HBString* const kZDRIOSceneSourceBakeKeyframing = "kSceneSourceBakeKeyframing"_hb;
HBString* const kZDRIOSceneSourceProcessIsSandboxed = "kSceneSourceProcessIsSandboxed"_hb;
HBString* const kZDRIOSceneSourceSkipSandboxValidation = "kSceneSourceSkipSandboxValidation"_hb;
HBString* const kZDRIOSceneSourceInvertMaterialOpacity = "kSceneSourceInvertMaterialOpacity"_hb;
// Here the text repeats the constant's whole name, with a prefix that the other load options leave
// out.
HBString* const kZDRIOSceneSourceWasExportedByVorlane = "kZDRIOSceneSourceWasExportedByVorlane"_hb;
HBString* const kZDRIOSceneSourceFormatHint = "kSceneSourceFormatHint"_hb;
HBString* const kZDRIOSceneSourceCreateNewLibrary = "kSceneSourceCreateNewLibrary"_hb;
HBString* const kZDRIOSceneSourceOptimizeVertexCache = "kSceneSourceOptimizeVertexCache"_hb;

// The context holds the load options too, so these two texts must not clash with any of those
// above.
HBString* const kZDRIOEnclosingDirectoryURL = "kEnclosingDirectoryURL"_hb;
HBString* const kZDRIOSilentHosts = "__silentHosts__"_hb;

// Several of these texts, such as authoring_tool, created and up_axis, are spelled like the
// elements of a COLLADA asset tag.
HBString* const kZDRIOSceneSourceAssetContributors = "contributors"_hb;
HBString* const kZDRIOSceneSourceAssetAuthor = "author"_hb;
HBString* const kZDRIOSceneSourceAssetAuthoringTool = "authoring_tool"_hb;
HBString* const kZDRIOSceneSourceAssetCreated = "created"_hb;
HBString* const kZDRIOSceneSourceAssetModified = "modified"_hb;
HBString* const kZDRIOSceneSourceAssetUpAxis = "up_axis"_hb;
HBString* const kZDRIOSceneSourceAssetUnit = "unit"_hb;
HBString* const kZDRIOSceneSourceAssetUnitName = "unitName"_hb;
HBString* const kZDRIOSceneSourceAssetUnitMeter = "unitMeter"_hb;

HBString* const kZDRIOSceneSourceCOLLADAFormat = "dae"_hb;
HBString* const kZDRIOSceneSourceZDRFormat = "zdr"_hb;

// In these four the text equals the constant's name. runChecks stores its list of faults under the
// first, and createError marks a single fault with the next two.
HBString* const VORDetailedErrorsKey = "VORDetailedErrorsKey"_hb;
HBString* const VORConsistencyElementIDErrorKey = "VORConsistencyElementIDErrorKey"_hb;
HBString* const VORConsistencyElementTypeErrorKey = "VORConsistencyElementTypeErrorKey"_hb;
HBString* const VORConsistencyLineNumberErrorKey = "VORConsistencyLineNumberErrorKey"_hb;

bool ZDRIOImportContextShouldInvertOpacity(const HBDictionary* context)
{
    // A load without a context is one without options, so null gives false; it has to be tested
    // before the lookup, which goes through the pointer.
    return context && HBIsTrue(context->get(kZDRIOSceneSourceInvertMaterialOpacity));
}
