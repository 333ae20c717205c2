#pragma once

#include "ZandorRuntime/Core/ZDRImage.h"

void ZDRImageSetSource(ZDRImage* image, ZDRImageSourceKind kind, HBObject* source);
HBURL* ZDRImageGetReference(const ZDRImage* image); // what archives name, or null

// The image's words for scene archives.
bool ZDRImageInitWithPropertyList(
    HBObject* object, HBObject* list, HBDictionary* options, HBRef<HBError>* error);
HBRef<HBObject> ZDRImageCopyPropertyList(
    HBObject* object, ZDRLibrary* library, HBDictionary* options, HBRef<HBError>* error);
