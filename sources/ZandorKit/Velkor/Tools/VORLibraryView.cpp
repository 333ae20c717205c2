/*
 * Shows a library as an outline of two levels: its kinds, and below each kind the entries of it.
 * setLibrary only stores the library and asks for a refresh; the outline then fetches the rows
 * through rowsBelow.
 */
#include "ZandorKit/Velkor/Tools/VORLibraryViewInternal.h"

#include "Host/Base/HBArray.h"
#include "Host/Base/HBFormat.h"
#include "Host/Base/HBNumber.h"
#include "ZandorRuntime/Foundation/ZDRArchiveLibrary.h"

constinit HBClass kVORLibraryViewClass{
    .name = "VORLibraryView",
    .create = HBCreateInstance<VORLibraryView>,
};

VORLibraryView::VORLibraryView()
    : VORTool("VORKitLibraryView")
{
    if (auto list = find<GtkColumnView>("_outlineView"))
        outline =
            std::make_unique<VOROutline>(list, std::vector<VOROutline::Column>{{"Library"}}, this);
}

void VORLibraryView::setLibrary(const HBRef<ZDRLibrary>& newLibrary)
{
    if (library == newLibrary)
        return;
    library = newLibrary;
    if (outline)
        outline->refresh();
}

// A group has no object, so its text is also the key by which the outline knows it again. The
// entries travel in the row itself, and rowsBelow reads them from there when the group is opened.
static VOROutlineRow makeGroup(ZDRLibrary* library, uint32_t kind)
{
    auto entries = ZDRLibraryCopyEntriesWithKind(library, kind);
    auto name = ZDRLibraryGetStringForType(kind);
    std::string text = name ? name->utf8() : std::to_string(kind);
    return {nullptr, text, {text}, entries && entries->count(), entries};
}

std::vector<VOROutlineRow> VORLibraryView::rowsBelow(const VOROutlineRow* row)
{
    std::vector<VOROutlineRow> rows;
    if (!library)
        return rows;
    if (!row) {
        auto kinds = ZDRLibraryCopyKinds(library);
        for (int64_t i = 0; kinds && i < kinds->count(); i++)
            rows.push_back(makeGroup(library, uint32_t(kinds->at<HBNumber>(i)->integer())));
        return rows;
    }
    auto entries = HBCast<HBArray>(row->info.get());
    for (int64_t i = 0; entries && i < entries->count(); i++) {
        HBObject* entry = entries->at(i);
        // The entry itself identifies the row, so the key can stay empty.
        rows.push_back(
            {entry, "", {HBFormat("%p", static_cast<const void*>(entry))}, false, nullptr});
    }
    return rows;
}
