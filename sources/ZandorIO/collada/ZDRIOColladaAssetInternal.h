#pragma once

#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"

struct HBDate;

namespace ZDRIOCollada {

// Axis, unit, authors and dates of a document go to the scene and to the properties; what readers
// must know of the authoring tool goes to the context.
void readAsset(domCOLLADA* document, ZDRScene* scene, HBMutableDictionary* properties,
    HBMutableDictionary* context);

// ISO 8601: "2008-01-01T12:00:00+01:00", "20080101T120000Z". A time alone is one of today. Null for
// other texts.
HBRef<HBDate> createDateWithISO8601String(const char* text);

// Whether the tool writes transparency where the format has opacity.
bool invertsOpacity(std::string_view authoringTool);

} // namespace ZDRIOCollada
