/*
 * Draws pages into a PDF file, which Cairo hands over piece by piece to an HBFileWriter through
 * write(). Drawing goes through the base class; HGPDFContextBeginNextPage() separates pages, and
 * HGPDFContextFinish() must come last, as it completes the file and reports errors.
 */
#include "Host/Graphics/HGPDFContext.h"

#include <cairo-pdf.h>

constinit HBClass kHGPDFContextClass{.name = "HGPDFContext", .base = &kHGContextClass};

static cairo_status_t write(void* writer, const unsigned char* bytes, unsigned int length)
{
    bool done = static_cast<HBFileWriter*>(writer)->write(bytes, length);
    return done ? CAIRO_STATUS_SUCCESS : CAIRO_STATUS_WRITE_ERROR;
}

HGPDFContext::HGPDFContext(
    std::string_view path, const HGRect& page, const std::string& title, const std::string& creator)
    : writer(path)
{
    // The surface keeps the address of `writer` for all later output.
    cairo_surface_t* surface =
        cairo_pdf_surface_create_for_stream(write, &writer, page.width, page.height);
    cairo_pdf_surface_set_metadata(surface, CAIRO_PDF_METADATA_TITLE, title.c_str());
    cairo_pdf_surface_set_metadata(surface, CAIRO_PDF_METADATA_CREATOR, creator.c_str());
    start(cairo_create(surface), page);
    // The Cairo context holds its own reference to the surface.
    cairo_surface_destroy(surface);
}

HBRef<HGPDFContext> HGPDFContextCreate(
    std::string_view path, const HGRect& page, const std::string& title, const std::string& creator)
{
    return HBCreate<HGPDFContext>(path, page, title, creator);
}

void HGPDFContextBeginNextPage(HGPDFContext* context)
{
    // Transform, clip and colour carry over to the next page, so start() isn't needed again.
    cairo_show_page(context->cairo);
}

bool HGPDFContextFinish(HGPDFContext* context, HBRef<HBError>* error)
{
    cairo_surface_t* surface = cairo_get_target(context->cairo);
    cairo_show_page(context->cairo); // also an empty one
    cairo_surface_finish(surface);
    // Asked only now because finishing still writes, and may fail in doing so.
    cairo_status_t status = cairo_surface_status(surface);
    if (status == CAIRO_STATUS_SUCCESS || status == CAIRO_STATUS_WRITE_ERROR)
        return context->writer.finish(error); // which knows what went wrong in writing
    HBSetError(error, [] { return HBErrorCreatePOSIX(ENOMEM); });
    return false;
}
