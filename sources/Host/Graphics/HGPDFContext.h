#pragma once

#include "Host/Base/HBFile.h"
#include "Host/Graphics/HGContext.h"

extern HBClass kHGPDFContextClass;

// A PDF file of one page.
struct HGPDFContext : HGContext {
    static constexpr HBClass& kClass = kHGPDFContextClass;

    HBFileWriter writer;

protected:
    HGPDFContext(std::string_view path, const HGRect& page, const std::string& title,
        const std::string& creator);
};

// The page shows what is drawn inside its rectangle, in points.
HBRef<HGPDFContext> HGPDFContextCreate(std::string_view path, const HGRect& page,
    const std::string& title, const std::string& creator);

// Writes the file. Without this call there is none.
bool HGPDFContextFinish(HGPDFContext* context, HBRef<HBError>* error = nullptr);
