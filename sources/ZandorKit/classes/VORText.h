#pragma once

#include "Host/Compositor/HCTextModes.h"
#include "Host/Text/HTAttributedString.h"
#include "ZandorKit/classes/VORExtrudedGeometry.h"

struct ZDRTextGeometry;

extern VORClass kVORTextClass;

// A string as solid letters, in units of its font: one of size 36 has 36 to the em. The first line
// is at the top, and the lower left corner of the text at the origin.
struct VORText : VORExtrudedGeometry {
    static constexpr VORClass& kClass = kVORTextClass;

    static HBRef<VORText> text();
    // Plain text, or attributed text, which brings its own fonts and paragraph styles.
    static HBRef<VORText> textWithString(const HBRef<HBObject>& string, double extrusionDepth);
    static HBRef<VORText> textWithGeometryRef(ZDRTextGeometry* geometry); // that stands for it
    HBRef<VORText> copy() const { return VORCopy(this); }

    HBRef<HBObject> string() const;
    void setString(const HBRef<HBObject>& string);
    HBRef<HTFont> font() const;              // of attributed text, that of its first character
    void setFont(const HBRef<HTFont>& font); // letters smaller than 0.01 stand unevenly

    // How far lines in place of a curve may stray from it, in the text's units: 0.6 at first. Small
    // letters are only round with setFlatness(size * 0.005).
    double flatness() const;
    void setFlatness(double flatness);

    // Lines broken to fit the frame are aligned in it; those that aren't are truncated. Without a
    // frame the text takes the room that it needs. What would lie below the frame is left out.
    HGRect containerFrame() const;
    void setContainerFrame(const HGRect& frame);
    bool isWrapped() const;
    void setWrapped(bool wrapped);
    HBRef<HBString> alignmentMode() const; // kHCAlignment...
    void setAlignmentMode(const HBRef<HBString>& mode);
    HBRef<HBString> truncationMode() const; // kHCTruncation...
    void setTruncationMode(const HBRef<HBString>& mode);

    HGSize textSize() const; // of the letters

    // Each letter has elements of its own, and so materials.
    bool wantsSeparateGeometryElements() const;
    void setWantsSeparateGeometryElements(bool separate);

    int32_t chamferSegmentCount() const { return 1; }
    void setChamferSegmentCount(int32_t) { } // of no effect

    HBRef<HBString> description() const override;

protected:
    VORText();
    void copyTo(VORAnimatable* copy) const override;
    void getParameters(ZDRTextParameters* parameters) const override;
};
