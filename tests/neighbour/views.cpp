#include "ZandorKit/Views.h"

int main()
{
    auto view = VORView::view();
    view->setScene(VORScene::scene());
    return view->scene()->rootNode() ? 0 : 1;
}
