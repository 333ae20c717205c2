/*
 * Exits with 0 if the view's scene has a root node under GTK 4.
 */
#include "ZandorKit/Views.h"

#include <gtk/gtk.h>

int main()
{
    auto view = VORView::view();
    view->setScene(VORScene::scene());
    return view->scene()->rootNode() && gtk_get_major_version() == 4 ? 0 : 1;
}
