/*
 * Defines the texts behind the option and property names that applications use with scene sources.
 * The header above must stay included: its extern declarations give these constants external
 * linkage, which a const at namespace scope lacks by default.
 */
#include "ZandorKit/classes/VORSceneSourceKeys.h"

// The same texts as those of the readers below.

HBString* const VORSceneSourceCreateCameraIfAbsentKey = "kSceneSourceCreateCameraIfAbsent"_hb;
HBString* const VORSceneSourceCreateLightIfAbsentKey = "kSceneSourceCreateLightIfAbsent"_hb;
HBString* const VORSceneSourceCreateNormalsIfAbsentKey = "kSceneSourceCreateNormalsIfAbsent"_hb;
// The text lacks the word Camera that the constant has, so texts can't be derived from the names.
HBString* const VORSceneSourceAdjustInvalidCameraClippingPlanesKey =
    "kSceneSourceAdjustInvalidClippingPlanes"_hb;
HBString* const VORSceneSourceFlattenSceneKey = "kSceneSourceFlattenScene"_hb;
HBString* const VORSceneSourceConvertToYUpIfNeeded = "kSceneSourceConvertToYUpIfNeeded"_hb;
HBString* const VORSceneSourceConvertToUnit = "kSceneSourceConvertToUnit"_hb;
// The source's constructor looks this switch up under kZDRIOSceneSourceUseSafeMode, and with a
// differing text it would find nothing.
HBString* const VORSceneSourceUseSafeModeKey = "kSceneSourceUseSafeMode"_hb;
HBString* const VORSceneSourceAssetDirectoryURLsKey = "kSceneSourceAssetDirectoryURLs"_hb;
HBString* const VORSceneSourceOverrideAssetURLsKey = "kSceneSourceOverrideAssetURLs"_hb;
HBString* const VORSceneSourceCheckConsistencyKey = "kSceneSourceCheckConsistency"_hb;
HBString* const VORSceneSourceSkipConsistencyCheckKey = "kSceneSourceSkipConsistencyCheck"_hb;
HBString* const VORSceneSourceStrictConformanceKey = "kSceneSourceStrictConformanceKey"_hb;
HBString* const VORSceneSourceForceMorphNormals = "kSceneSourceForceMorphNormals"_hb;
HBString* const VORSceneSourceVerboseMode = "kSceneSourceVerboseMode"_hb;
HBString* const VORSceneSourceSceneIndexKey = "kSceneSourceSceneIndexKey"_hb;
HBString* const VORSceneSourceFormatHint = "kSceneSourceFormatHint"_hb;
HBString* const VORSceneSourceAssetContributorsKey = "contributors"_hb;
HBString* const VORSceneSourceAssetAuthorKey = "author"_hb;
HBString* const VORSceneSourceAssetAuthoringToolKey = "authoring_tool"_hb;
HBString* const VORSceneSourceAssetCreatedDateKey = "created"_hb;
HBString* const VORSceneSourceAssetModifiedDateKey = "modified"_hb;
HBString* const VORSceneSourceAssetUpAxisKey = "up_axis"_hb;
HBString* const VORSceneSourceAssetUnitKey = "unit"_hb;
HBString* const VORSceneSourceAssetUnitNameKey = "unitName"_hb;
HBString* const VORSceneSourceAssetUnitMeterKey = "unitMeter"_hb;
// propertyForKey() answers this key and the next from the library, not from the document's
// properties.
HBString* const VORSceneSourceGeometryMemoryUsageKey = "geometryMemory"_hb;
HBString* const VORSceneSourceTextureMemoryUsageKey = "textureMemory"_hb;
// Serves both as format and as file extension, compared without regard to case when saving, so it
// has no dot.
HBString* const VORSceneSourceFormatCOLLADA = "dae"_hb;
HBString* const VORSceneSourceFormatZDR = "zdr"_hb;
HBString* const VORSceneExportDestinationURL = "VORSceneExportDestinationURL"_hb;
// writeToURL() takes this entry out before the writer sees the options.
HBString* const VORSceneSourceInputSource = "kSceneSourceInputSource"_hb;
