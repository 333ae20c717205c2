#pragma once

#include "ZandorKit/Velkor/Tools/VORToolInternal.h"

#include <memory>
#include <string>
#include <vector>

// A row of an outline. It is found again by its object and key.
struct VOROutlineRow {
    HBRef<HBObject> object; // kept
    std::string key;
    std::vector<std::string> texts; // a cell each; of a check box "1" or "0"
    bool isExpandable = false;
    HBRef<HBObject> info;       // what the source wants to know of it again
    bool isOpenAtFirst = false; // only for the first rows

    bool standsFor(const VOROutlineRow& other) const
    {
        return object == other.object && key == other.key;
    }
};

// What an outline shows. Rows come with the texts of all cells, so that one lock serves them all.
struct VOROutlineSource {
    virtual ~VOROutlineSource() = default;
    virtual std::vector<VOROutlineRow> rowsBelow(const VOROutlineRow* row) = 0; // null: the first
    virtual void setText(const VOROutlineRow&, int /*column*/, const std::string&) { }
    virtual void selectionDidChange() { }
};

enum class VOROutlineCell { Text, Editable, Check };

// A tree with columns in a GtkColumnView. GTK asks for each cell once, so the outline compares the
// open rows with the source every half second while it is on screen, and replaces only what has
// come or gone: the selection and what is open stay.
class VOROutline {
public:
    struct Column {
        const char* title;
        VOROutlineCell cell = VOROutlineCell::Text;
        int width = 0; // 0: what is left
    };

    // The view must have no columns yet. The source must live as long as the outline.
    VOROutline(GtkColumnView* view, std::vector<Column> columns, VOROutlineSource* source);
    ~VOROutline();
    VOROutline(const VOROutline&) = delete;
    VOROutline& operator=(const VOROutline&) = delete;

    void refresh();
    const VOROutlineRow* selected() const;

private:
    struct Impl;
    const std::unique_ptr<Impl> impl;
};
