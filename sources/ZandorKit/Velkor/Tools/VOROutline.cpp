/*
 * Keeps a GTK tree of rows in step with a source that is asked again and again. refresh fetches
 * the rows and update changes the stores as little as it can, level by level, since an item that
 * stays also keeps its selection and its open rows. Lower levels are fetched when GTK opens a row.
 * Cells show the texts of their item and send edits back through setText. Two flags of the outline
 * steer this: one silences the selection during a refresh, the other spares an open cell.
 */
#include "ZandorKit/Velkor/Tools/VOROutlineInternal.h"

#include <set>
#include <string_view>

// The items of GTK's lists. A changed one says so, and its cells follow.

struct Item {
    // Must be the first member, as GObject treats a pointer to the item as one to its base.
    GObject base;
    // Owned by the item, and deleted in finalizeItem.
    VOROutlineRow* row;
    GListStore* below; // null while it is closed; not kept
};
struct ItemClass {
    GObjectClass base;
};

static void finalizeItem(GObject* object)
{
    auto item = reinterpret_cast<Item*>(object);
    delete item->row;
    // The weak pointer lies inside this item. If it stayed registered, a store that outlives the
    // item would write null into freed memory.
    if (item->below)
        g_object_remove_weak_pointer(
            G_OBJECT(item->below), reinterpret_cast<gpointer*>(&item->below));
    // Comes last, since the parent's finalize ends the object.
    static_cast<GObjectClass*>(g_type_class_peek_parent(G_OBJECT_GET_CLASS(object)))
        ->finalize(object);
}

static GType itemType()
{
    // A type name can be registered only once in a process, so the result is kept for all
    // outlines.
    static const GType type = [] {
        GType type = g_type_register_static_simple(
            G_TYPE_OBJECT, "VOROutlineItem", sizeof(ItemClass),
            [](gpointer itemClass, gpointer) {
                static_cast<GObjectClass*>(itemClass)->finalize = finalizeItem;
            },
            sizeof(Item), nullptr, G_TYPE_FLAG_NONE);
        g_signal_new(
            "changed", type, G_SIGNAL_RUN_LAST, 0, nullptr, nullptr, nullptr, G_TYPE_NONE, 0);
        return type;
    }();
    return type;
}

static Item* createItem(VOROutlineRow&& row)
{
    // GObject clears the memory of a new instance, so below starts as null. The caller gets the
    // only reference.
    auto item = static_cast<Item*>(g_object_new(itemType(), nullptr));
    item->row = new VOROutlineRow(std::move(row));
    return item;
}

struct VOROutline::Impl {
    GtkColumnView* view;
    std::vector<Column> columns;
    VOROutlineSource* source;
    GListStore* top;
    GtkTreeListModel* tree;
    GtkSingleSelection* selection;
    // Set during refresh: a nested call returns at once, and changes of the selection aren't
    // reported.
    bool isRefreshing = false;
    bool isEditing = false; // a cell is open

    void addColumn(int index);
    void update(GListStore* store, const VOROutlineRow* row);
    void openTop(guint place);
    static GListModel* open(gpointer object, gpointer data);
    Item* selectedItem() const; // null for none
    void select(const VOROutlineRow& row);
};

// Cells

namespace {

// One for each column, shared by its cells and handed to their signal handlers. The flags are
// pointers into Impl, so they can be used only as long as that exists.
struct CellFactory {
    VOROutline::Column column;
    int index;
    VOROutlineSource* source;
    bool *isRefreshing, *isEditing; // of the outline
};

} // namespace

// Kept while it is shown: a row that goes forgets its item before its cells are told.
static Item* itemOf(GtkListItem* cell)
{
    return static_cast<Item*>(g_object_get_data(G_OBJECT(cell), "item"));
}

static GtkWidget* innerOf(GtkListItem* cell)
{
    // Cells of the first text column have their label inside an expander, the others are the
    // widget itself.
    GtkWidget* child = gtk_list_item_get_child(cell);
    return GTK_IS_TREE_EXPANDER(child) ? gtk_tree_expander_get_child(GTK_TREE_EXPANDER(child))
                                       : child;
}

static void showText(GtkListItem* cell, const CellFactory* factory)
{
    const auto& texts = itemOf(cell)->row->texts;
    // A row may have fewer texts than there are columns; the rest are shown as empty, and as
    // unchecked in a check column.
    const char* text =
        size_t(factory->index) < texts.size() ? texts[size_t(factory->index)].c_str() : "";
    GtkWidget* widget = innerOf(cell);
    if (GTK_IS_CHECK_BUTTON(widget)) {
        // Setting the state emits "toggled" just as a click does. The mark lets wasToggled tell
        // the two apart.
        g_object_set_data(G_OBJECT(widget), "quiet", widget);
        gtk_check_button_set_active(GTK_CHECK_BUTTON(widget), text[0] == '1');
        g_object_set_data(G_OBJECT(widget), "quiet", nullptr);
    } else if (GTK_IS_EDITABLE_LABEL(widget)) {
        // While the user types, the label is left alone. wasEdited brings it up to date at the
        // end.
        if (!gtk_editable_label_get_editing(GTK_EDITABLE_LABEL(widget)))
            gtk_editable_set_text(GTK_EDITABLE(widget), text);
    } else {
        gtk_label_set_text(GTK_LABEL(widget), text);
    }
}

static void wasToggled(GtkWidget* button, GtkListItem* cell)
{
    if (g_object_get_data(G_OBJECT(button), "quiet"))
        return;
    auto factory = static_cast<CellFactory*>(g_object_get_data(G_OBJECT(cell), "factory"));
    bool isActive = gtk_check_button_get_active(GTK_CHECK_BUTTON(button));
    // A copy, because setText may lead to changes that replace or delete the item's own row.
    VOROutlineRow row = *itemOf(cell)->row;
    factory->source->setText(row, factory->index, isActive ? "1" : "0");
}

// The value may have changed meanwhile: only a text that differs from the first one is an edit.
static void wasEdited(GtkWidget* label, GParamSpec*, GtkListItem* cell)
{
    // The notification can also come when the cell has no row any more.
    if (!itemOf(cell))
        return;
    auto factory = static_cast<CellFactory*>(g_object_get_data(G_OBJECT(cell), "factory"));
    // Read before showText below, which overwrites it with the current value.
    std::string text = gtk_editable_get_text(GTK_EDITABLE(label));
    *factory->isEditing = gtk_editable_label_get_editing(GTK_EDITABLE_LABEL(label));
    if (*factory->isEditing)
        return g_object_set_data_full(G_OBJECT(label), "first", g_strdup(text.c_str()), g_free);
    // If the cell was opened at "3" and the source has "4" by now, leaving it untouched shows "4"
    // and sets nothing. Typing "5" differs from the first text, so "5" is set.
    VOROutlineRow row = *itemOf(cell)->row;
    showText(cell, factory);
    if (text != static_cast<const char*>(g_object_get_data(G_OBJECT(label), "first")))
        factory->source->setText(row, factory->index, text);
}

// In GTK 4.8 a label looks at itself again 0.1 s after it has lost the focus, gone or not. After a
// slow frame both times have come, and only the priority says who is first.
static void keepForAWhile(GObject* label)
{
    auto release = [](gpointer label) -> gboolean {
        g_object_unref(label);
        return G_SOURCE_REMOVE;
    };
    g_timeout_add_full(G_PRIORITY_LOW, 500, release, g_object_ref(label), nullptr);
}

static GtkWidget* createCell(GtkListItem* cell, const CellFactory* factory)
{
    if (factory->column.cell == VOROutlineCell::Check) {
        GtkWidget* button = gtk_check_button_new();
        g_signal_connect(button, "toggled", G_CALLBACK(wasToggled), cell);
        return button;
    }
    if (factory->column.cell == VOROutlineCell::Editable) {
        GtkWidget* label = gtk_editable_label_new("");
        // This connection ends with the cell. The label can live longer, as keepForAWhile holds a
        // reference to it.
        g_signal_connect_object(
            label, "notify::editing", G_CALLBACK(wasEdited), cell, GConnectFlags(0));
        GtkEventController* focus = gtk_event_controller_focus_new();
        g_signal_connect_swapped(focus, "leave", G_CALLBACK(keepForAWhile), label);
        gtk_widget_add_controller(label, focus);
        // Reaches for the label inside GTK's own widget. The check below skips the step if it is
        // built differently.
        GtkWidget* shown = gtk_widget_get_first_child(gtk_widget_get_first_child(label));
        if (GTK_IS_LABEL(shown))
            gtk_label_set_ellipsize(GTK_LABEL(shown), PANGO_ELLIPSIZE_END);
        return label;
    }
    GtkWidget* label = gtk_label_new(nullptr);
    gtk_label_set_xalign(GTK_LABEL(label), 0);
    gtk_label_set_ellipsize(GTK_LABEL(label), PANGO_ELLIPSIZE_END);
    // Only the first column gets the arrow, and only as plain text: check and editable cells have
    // returned above.
    if (factory->index)
        return label;
    GtkWidget* expander = gtk_tree_expander_new();
    gtk_tree_expander_set_child(GTK_TREE_EXPANDER(expander), label);
    return expander;
}

// Only when the pointer rests there: GTK asks the display several times for each new tooltip.
static gboolean showWhole(GtkWidget* widget, int, int, gboolean, GtkTooltip* tooltip, void*)
{
    gtk_tooltip_set_text(tooltip,
        GTK_IS_LABEL(widget) ? gtk_label_get_text(GTK_LABEL(widget))
                             : gtk_editable_get_text(GTK_EDITABLE(widget)));
    return true;
}

static void setUpCell(GtkSignalListItemFactory*, GtkListItem* cell, CellFactory* factory)
{
    // Set before the child is created, since the handlers connected there find their factory
    // through the cell.
    g_object_set_data(G_OBJECT(cell), "factory", factory);
    gtk_list_item_set_child(cell, createCell(cell, factory));
    // A check button has no text that showWhole could read.
    if (factory->column.cell == VOROutlineCell::Check)
        return;
    gtk_widget_set_has_tooltip(innerOf(cell), true);
    g_signal_connect(innerOf(cell), "query-tooltip", G_CALLBACK(showWhole), nullptr);
}

static void itemChanged(Item*, GtkListItem* cell)
{
    showText(cell, static_cast<CellFactory*>(g_object_get_data(G_OBJECT(cell), "factory")));
}

static void bindCell(GtkSignalListItemFactory*, GtkListItem* cell, CellFactory* factory)
{
    GtkWidget* child = gtk_list_item_get_child(cell);
    auto row = GTK_TREE_LIST_ROW(gtk_list_item_get_item(cell));
    // The getter returns a reference of our own. The cell takes it over and drops it when "item"
    // is replaced or cleared.
    g_object_set_data_full(G_OBJECT(cell), "item", gtk_tree_list_row_get_item(row), g_object_unref);
    if (GTK_IS_TREE_EXPANDER(child))
        gtk_tree_expander_set_list_row(GTK_TREE_EXPANDER(child), row);
    showText(cell, factory);
    // Connected at each binding and undone in unbindCell, because a cell is used for different
    // rows in turn.
    g_signal_connect(itemOf(cell), "changed", G_CALLBACK(itemChanged), cell);
}

static void unbindCell(GtkSignalListItemFactory*, GtkListItem* cell, CellFactory* factory)
{
    GtkWidget* widget = innerOf(cell);
    // Must be done while "item" is still set: ending the edit calls wasEdited, which looks up the
    // row there. The raised flag makes a refresh that the source asks for meanwhile return at
    // once.
    if (GTK_IS_EDITABLE_LABEL(widget)
        && gtk_editable_label_get_editing(GTK_EDITABLE_LABEL(widget))) {
        // What was typed is for this row, not for the next one. GTK is busy with the rows.
        bool wasRefreshing = std::exchange(*factory->isRefreshing, true);
        gtk_editable_label_stop_editing(GTK_EDITABLE_LABEL(widget), true);
        *factory->isRefreshing = wasRefreshing;
    }
    // Before the item is released, as that may be its last reference.
    g_signal_handlers_disconnect_by_func(
        itemOf(cell), reinterpret_cast<gpointer>(itemChanged), cell);
    g_object_set_data(G_OBJECT(cell), "item", nullptr);
}

void VOROutline::Impl::addColumn(int index)
{
    const Column& column = columns[size_t(index)];
    auto own = new CellFactory{column, index, source, &isRefreshing, &isEditing};
    GtkListItemFactory* factory = gtk_signal_list_item_factory_new();
    g_signal_connect(factory, "setup", G_CALLBACK(setUpCell), own);
    g_signal_connect(factory, "bind", G_CALLBACK(bindCell), own);
    g_signal_connect(factory, "unbind", G_CALLBACK(unbindCell), own);
    // The cells use this data as long as their factory lives, so it is deleted together with it.
    g_object_weak_ref(
        G_OBJECT(factory), [](gpointer own, GObject*) { delete static_cast<CellFactory*>(own); },
        own);
    // The column takes over the reference to the factory, so only the column itself is released
    // below.
    GtkColumnViewColumn* made = gtk_column_view_column_new(column.title, factory);
    gtk_column_view_column_set_resizable(made, true);
    // A width of 0 stands for a column that shares the space left over.
    if (column.width)
        gtk_column_view_column_set_fixed_width(made, column.width);
    else
        gtk_column_view_column_set_expand(made, true);
    gtk_column_view_append_column(view, made);
    g_object_unref(made);
}

// The tree

GListModel* VOROutline::Impl::open(gpointer object, gpointer data)
{
    auto item = static_cast<Item*>(object);
    if (!item->row->isExpandable)
        return nullptr; // else it would have an arrow
    item->below = g_list_store_new(itemType());
    // The reference to the store goes to GTK. When GTK drops it on closing the row, the weak
    // pointer turns below into null, and update leaves that level out.
    g_object_add_weak_pointer(G_OBJECT(item->below), reinterpret_cast<gpointer*>(&item->below));
    static_cast<Impl*>(data)->update(item->below, item->row);
    return G_LIST_MODEL(item->below);
}

static Item* itemAt(GListStore* store, guint index)
{
    // Null for an index past the end, which isAt relies on.
    auto item = static_cast<Item*>(g_list_model_get_item(G_LIST_MODEL(store), index));
    if (item)
        g_object_unref(item); // the store keeps it
    return item;
}

Item* VOROutline::Impl::selectedItem() const
{
    gpointer row = gtk_single_selection_get_selected_item(selection);
    if (!row)
        return nullptr;
    auto item = static_cast<Item*>(gtk_tree_list_row_get_item(GTK_TREE_LIST_ROW(row)));
    g_object_unref(item); // the row keeps it
    return item;
}

void VOROutline::Impl::select(const VOROutlineRow& row)
{
    // The model holds only rows whose parents are open, so a row inside a closed one isn't found
    // and the selection stays as it is.
    guint count = g_list_model_get_n_items(G_LIST_MODEL(tree));
    for (guint i = 0; i < count; i++) {
        auto shown = GTK_TREE_LIST_ROW(g_list_model_get_item(G_LIST_MODEL(tree), i));
        auto item = static_cast<Item*>(gtk_tree_list_row_get_item(shown));
        bool isFound = item->row->standsFor(row);
        g_object_unref(item);
        g_object_unref(shown);
        if (isFound)
            return gtk_single_selection_set_selected(selection, i);
    }
}

static bool isAt(GListStore* store, guint place, const VOROutlineRow& row)
{
    const Item* item = itemAt(store, place);
    return item && item->row->standsFor(row);
}

static void removeOthers(GListStore* store, const std::vector<VOROutlineRow>& rows)
{
    guint first = 0, count = g_list_model_get_n_items(G_LIST_MODEL(store));
    // Most refreshes change little, so the common beginning is skipped. If it covers the whole
    // store there is nothing to remove, as with A, B in the store and A, B, C wanted.
    while (first < rows.size() && isAt(store, first, rows[first]))
        first++;
    if (first == count)
        return;
    // The keys are views into rows, which must stay unchanged while the set is in use.
    std::set<std::pair<const HBObject*, std::string_view>> kept;
    for (const VOROutlineRow& row : rows)
        kept.emplace(row.object.get(), row.key);
    // From the end, so that a removal doesn't shift the places still to be looked at.
    for (guint i = count; i-- > first;) {
        const VOROutlineRow& row = *itemAt(store, i)->row;
        if (!kept.contains({row.object.get(), row.key}))
            g_list_store_remove(store, i);
    }
}

// Rows that stay keep their items, and with them the selection and what is open.
void VOROutline::Impl::update(GListStore* store, const VOROutlineRow* row)
{
    std::vector<VOROutlineRow> rows = source->rowsBelow(row);
    // Has to run before the loop, which moves the rows away.
    removeOthers(store, rows);
    guint place = 0;
    for (VOROutlineRow& next : rows) {
        // With A, B, C in the store and B, C, A wanted, A is removed here. B and C keep their
        // items, and A is inserted anew at the end.
        if (!isAt(store, place, next) && isAt(store, place + 1, next))
            g_list_store_remove(store, place); // it has moved, and comes again below
        Item* item = isAt(store, place, next) ? itemAt(store, place) : nullptr;
        if (item && isEditing) // a new item would end that: GTK binds the rows below it again
            next.isExpandable = item->row->isExpandable;
        if (item && item->row->isExpandable == next.isExpandable) {
            // Compared before the move replaces the old texts. Unchanged rows then cause no work
            // in their cells.
            bool hasChanged = item->row->texts != next.texts;
            *item->row = std::move(next);
            if (hasChanged)
                g_signal_emit_by_name(item, "changed");
            // Follows the open levels downwards. Closed ones have no store and are fetched when
            // they are opened.
            if (item->below)
                update(item->below, item->row);
        } else {
            if (item) // GTK asks only new ones whether they can be opened
                g_list_store_remove(store, place);
            // Read before the row is moved into its item.
            bool opens = next.isOpenAtFirst && next.isExpandable;
            Item* made = createItem(std::move(next));
            g_list_store_insert(store, place, made);
            g_object_unref(made);
            if (opens)
                openTop(place);
        }
        place++;
    }
    // With A, B, C in the store and C, A, B wanted, a new C goes in front, and the old one is left
    // over behind B.
    while (g_list_model_get_n_items(G_LIST_MODEL(store)) > place)
        g_list_store_remove(store, place);
}

void VOROutline::Impl::openTop(guint place)
{
    // The place counts among the rows of the top store, however many rows are open between them.
    GtkTreeListRow* row = gtk_tree_list_model_get_child_row(tree, place);
    gtk_tree_list_row_set_expanded(row, true);
    g_object_unref(row);
}

VOROutline::VOROutline(GtkColumnView* view, std::vector<Column> columns, VOROutlineSource* source)
    : impl(std::make_unique<Impl>())
{
    // An own reference, because the destructor still needs the view.
    impl->view = GTK_COLUMN_VIEW(g_object_ref(view));
    impl->columns = std::move(columns);
    impl->source = source;
    impl->top = g_list_store_new(itemType());
    // GTK takes over the reference that it is given, here and for the selection, so each gets an
    // extra one. The first false makes the model hand out tree rows instead of items, as bindCell
    // and selectedItem expect.
    impl->tree = gtk_tree_list_model_new(
        G_LIST_MODEL(g_object_ref(impl->top)), false, false, Impl::open, impl.get(), nullptr);
    impl->selection = gtk_single_selection_new(G_LIST_MODEL(g_object_ref(impl->tree)));
    // Otherwise GTK would select a row by itself, without a choice of the user.
    gtk_single_selection_set_autoselect(impl->selection, false);
    gtk_single_selection_set_can_unselect(impl->selection, true);
    g_signal_connect_swapped(impl->selection, "notify::selected-item", G_CALLBACK(+[](Impl* impl) {
        if (!impl->isRefreshing)
            impl->source->selectionDidChange();
    }),
        impl.get());
    gtk_column_view_set_model(view, GTK_SELECTION_MODEL(impl->selection));
    for (size_t i = 0; i < impl->columns.size(); i++)
        impl->addColumn(int(i));
    VORCallWhileShown(GTK_WIDGET(view), 0.5, [this] { refresh(); });
}

VOROutline::~VOROutline()
{
    // The empty function takes the place of the one that holds this outline.
    VORCallWhileShown(GTK_WIDGET(impl->view), 0, {});
    // Done before the model is taken away, which would otherwise report a change of the selection
    // to the source.
    g_signal_handlers_disconnect_by_data(impl->selection, impl.get());
    // The cells let go of their rows while the flags and the source that they use still exist.
    gtk_column_view_set_model(impl->view, nullptr);
    g_object_unref(impl->selection);
    g_object_unref(impl->tree);
    g_object_unref(impl->top);
    g_object_unref(impl->view);
}

// A selected row whose item is a new one stays selected, and nobody hears of it.
void VOROutline::refresh()
{
    if (std::exchange(impl->isRefreshing, true))
        return;
    const VOROutlineRow* row = selected();
    bool wasSelected = row;
    // A copy, since update may delete the item and its row.
    VOROutlineRow last = row ? *row : VOROutlineRow{};
    impl->update(impl->top, nullptr);
    if (wasSelected && !selected())
        impl->select(last);
    impl->isRefreshing = false;
    // The source hears of it only if the row can't be found again, and after the flag is lowered,
    // so that it may call refresh itself.
    if (wasSelected && !selected())
        impl->source->selectionDidChange();
}

const VOROutlineRow* VOROutline::selected() const
{
    // The pointer belongs to the item and can become invalid with the next refresh. Copy the row
    // to keep it longer.
    const Item* item = impl->selectedItem();
    return item ? item->row : nullptr;
}
