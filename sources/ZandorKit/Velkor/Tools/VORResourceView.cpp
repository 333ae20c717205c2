/*
 * Shows the textures that the resource manager of a view's engine holds, on one page the atlases
 * and on another the single textures. autoUpdate does all the work: it is called repeatedly while
 * the tool is shown, and when a choice or the page changes. Each time the lists are read anew, the
 * menus are numbered to match, and the selected index picks the texture to draw.
 */
#include "ZandorKit/Velkor/Tools/VORResourceViewInternal.h"

#include "Host/Base/HBFormat.h"
#include "ZandorKit/Velkor/VORViewInternal.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRResourceManager.h"
#include "ZandorRuntime/Engine/ResourceManager/ZDRTexture.h"

constinit HBClass kVORResourceViewClass{
    .name = "VORResourceView",
    .create = HBCreateInstance<VORResourceView>,
};

VORResourceView::VORResourceView()
    : VORTool("VORKitImagePackerView")
{
    if (!mainView())
        return;
    VORCallWhileShown(mainView(), 0.5, [this] { autoUpdate(); });
    connect<&VORResourceView::autoUpdate>("_packerIndex", "notify::selected");
    connect<&VORResourceView::autoUpdate>("_textureIndex", "notify::selected");
    connect<&VORResourceView::autoUpdate>("_container", "notify::visible-child");
}

void VORResourceView::setView(const HBRef<VORView>& newView)
{
    view = newView;
    if (mainView())
        autoUpdate();
}

static void showNumbers(GtkDropDown* menu, size_t count)
{
    std::vector<std::string> numbers;
    // Counted from 1 for the reader, while chosen counts from 0: "1" stands for index 0.
    for (size_t i = 1; i <= count; i++)
        numbers.push_back(std::to_string(i));
    VORSetChoices(menu, numbers);
}

// Null when nothing is selected or the list has become shorter. The pointer is not a reference, so
// it must not outlive the list.
template <class T> static const T* chosen(GtkDropDown* menu, const std::vector<HBRef<T>>& list)
{
    guint index = gtk_drop_down_get_selected(menu);
    return index < list.size() ? list[index].get() : nullptr;
}

void VORResourceView::autoUpdate()
{
    HBRef<VORView> shown = view.get();
    // A null context stands for no engine: the menus become empty and the memory 0.
    if (!shown)
        return updateAtlases(nullptr), updateTextures(nullptr);
    VORViewUseEngine(shown, [this](ZDREngineContext* context) {
        updateAtlases(context);
        updateTextures(context);
    });
}

static void showMemory(GtkLabel* label, uint64_t bytes)
{
    // In units of 1024 bytes, rounded down: 1536 bytes show as 1.
    gtk_label_set_text(label, HBFormat("%d", bytes >> 10).c_str());
}

void VORResourceView::updateAtlases(ZDREngineContext* context)
{
    std::vector<HBRef<ZDRRectanglePacker>> packers;
    uint64_t used = 0, all = 0;
    if (auto manager = context ? ZDREngineContextGetResourceManager(context) : nullptr) {
        packers = ZDRResourceManagerGetPackers(manager);
        used = ZDRResourceManagerGetUsedTextureCacheSize(manager);
        all = ZDRResourceManagerGetTextureCacheSize(manager);
    }
    showMemory(find<GtkLabel>("_koUsed"), used);
    showMemory(find<GtkLabel>("_koFree"), all);
    auto menu = find<GtkDropDown>("_packerIndex");
    showNumbers(menu, packers.size());
    auto picture = find<GtkPicture>("_packerView");
    // Only the page on screen is mapped. Reading back a texture for a hidden one would be wasted,
    // and a change of page calls autoUpdate anyway.
    if (!gtk_widget_get_mapped(GTK_WIDGET(picture)))
        return;
    auto packer = chosen(menu, packers);
    VORShowTexture(
        picture, packer ? HBCast<ZDRTexture>(ZDRRectanglePackerGetTexture(packer)) : nullptr, {});
}

void VORResourceView::updateTextures(ZDREngineContext* context)
{
    std::vector<HBRef<ZDRTexture>> textures;
    auto manager = context ? ZDREngineContextGetResourceManager(context) : nullptr;
    int64_t count = manager ? ZDRResourceManagerGetCountOfResidentTexture(manager) : 0;
    for (int64_t i = 0; i < count; i++) {
        auto texture = ZDRResourceManagerGetResidentTextureAtIndex(manager, i);
        // Textures with a packer are seen in its atlas. Leaving them out shifts the numbers: of
        // three where the second is packed, "2" is the third. So the menu must be read against
        // this list, not the manager's.
        if (texture && !texture->packer)
            textures.push_back(texture);
    }
    auto menu = find<GtkDropDown>("_textureIndex");
    showNumbers(menu, textures.size());
    auto picture = find<GtkPicture>("_textureView");
    if (gtk_widget_get_mapped(GTK_WIDGET(picture)))
        VORShowTexture(picture, chosen(menu, textures), {});
}
