// Shows the scene in a file, and plays it. Drag to turn it.
#include "ZandorKit/Views.h"

#include <gtk/gtk.h>

int main(int argumentCount, char** arguments)
{
    gtk_init();
    auto file = HBURLCreateWithFileSystemPath(argumentCount > 1 ? arguments[1] : "scene.dae");
    HBRef<HBError> error;
    auto scene = VORScene::sceneWithURL(file, nullptr, &error);
    if (!scene) {
        HBPrint("%@: %@\n", file, HBErrorCopyLocalizedDescription(error));
        return 1;
    }
    auto view = VORView::view();
    view->setScene(scene);
    view->setPlaying(scene->endTime() > 0); // a still scene needs no more frames
    view->setAutoenablesDefaultLighting(true);
    view->setAllowsCameraControl(true);

    GtkWidget* window = gtk_window_new();
    gtk_window_set_default_size(GTK_WINDOW(window), 640, 360);
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    gtk_window_present(GTK_WINDOW(window));
    while (g_list_model_get_n_items(gtk_window_get_toplevels()))
        g_main_context_iteration(nullptr, true);
}
