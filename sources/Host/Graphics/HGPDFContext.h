#pragma once

#include "Host/Base/HBFile.h"
#include "Host/Graphics/HGContext.h"

extern HBClass kHGPDFContextClass;

// A PDF file. All its pages have one size.
struct HGPDFContext : HGContext {
    static constexpr HBClass& kClass = kHGPDFContextClass;

    HBFileWriter writer;

protected:
    HGPDFContext(std::string_view path, const HGRect& page, const std::string& title,
        const std::string& creator);
};

// Pages show what is drawn inside their rectangle, in points.
HBRef<HGPDFContext> HGPDFContextCreate(std::string_view path, const HGRect& page,
    const std::string& title, const std::string& creator);

void HGPDFContextBeginNextPage(HGPDFContext* context);

// Writes the file. Without this call there is none.
bool HGPDFContextFinish(HGPDFContext* context, HBRef<HBError>* error = nullptr);
