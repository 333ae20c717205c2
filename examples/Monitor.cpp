// Shows the scene in a file, with all that is inside. Click the gear below for more.
#include "ZandorKit/Views.h"

#include <gtk/gtk.h>

int main(int, char** arguments)
{
    gtk_init();
    auto view = VORView::view();
    view->setScene(VORScene::sceneWithURL(HBURLCreateWithFileSystemPath(arguments[1])));
    view->setAutoenablesDefaultLighting(true);
    view->setAllowsCameraControl(true);
    view->setShowsStatistics(true);

    GtkWidget* window = gtk_window_new();
    gtk_window_set_default_size(GTK_WINDOW(window), 640, 360);
    gtk_window_set_child(GTK_WINDOW(window), view->widget());
    gtk_window_present(GTK_WINDOW(window));

    auto monitor = VORMonitor::monitor();
    monitor->setVORView(view);
    monitor->launchMonitor();
    while (g_list_model_get_n_items(gtk_window_get_toplevels()))
        g_main_context_iteration(nullptr, true);
}
