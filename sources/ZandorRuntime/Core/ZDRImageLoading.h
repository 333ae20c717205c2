#pragma once

#include "Host/Base/HBDictionary.h"
#include "Host/Base/HBError.h"
#include "Host/Base/HBURL.h"

struct HBData;
struct HGImage;
struct HGImageSource;
struct ZDRImage;

// What images need of the loaders, writers and public classes above them.

// The bytes at a URL, from the client's own reader when it takes that URL.
HBRef<HBData> ZDRCreateDataWithContentOfURL(HBURL* url, HBRef<HBError>* error);
HBRef<HGImageSource> ZDRCreateImageSourceWithURL(HBURL* url);

// Where the picture that a document names really is: looked for in the asset folders of the
// options. Null when it is nowhere or may not be read.
HBRef<HBURL> ZDRIOCopyResolvedImageURL(HBURL* url, const HBDictionary* options);

extern HBClass kZDRSceneExportDelegateClass;

// Writes the pictures of a scene that is saved, in a place and form of its own.
struct ZDRSceneExportDelegate : HBObject {
    static constexpr HBClass& kClass = kZDRSceneExportDelegateClass;

    // Answers the file that it has written, which the document names then. Null: what is done
    // without a delegate. Called under the lock of the scene. A picture from memory has no URL.
    virtual HBRef<HBURL> writeImage(const HBRef<HGImage>& picture, const HBRef<HBURL>& documentURL,
        const HBRef<HBURL>& originalURL) = 0;
};

// Lets the delegate write the picture, or writes one without a URL beside the document. The way to
// the file from the document, or null when nothing was written, which is an error only where the
// system refuses. The delegate may be null.
HBRef<HBString> ZDRExportImageAndGetRelativePath(ZDRImage* image, HBURL* documentURL,
    ZDRSceneExportDelegate* delegate, HBRef<HBError>* error = nullptr);

// Stays the same for as long as no other file takes this one's place and nobody writes into it; 0
// when it can't be examined. Takes a URL or a path.
double VORGetFileTimestampAtURL(const HBObject* file);

// The pixels of what an application set as contents, or null.
HBRef<HGImage> VORCopyHGImageFromImage(HBObject* object);

// Options of the archive's readers and writers.
extern HBString* const kZDRIOSerializationEnclosingFolderURLKey; // "daeEnclosingFolderURL"
extern HBString* const kZDRIOSerializationDestinationURL;        // "VORSceneExportDestinationURL"
extern HBString* const kZDRIOSerializationExportDelegate;
extern HBString* const kZDRIOSceneSourceSkipImagePathResolution;
extern HBString* const kZDRIOSerializationKeepsReferencesToFiles; // true when absent
