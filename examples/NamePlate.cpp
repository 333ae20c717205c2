// A name plate with raised letters and two screw holes. How large is it?
#include "ZandorKit/Vorlane.h"

int main()
{
    auto name = VORText::textWithString("Zoë & Søn"_hb, 2);
    name->setFont(HTFontCreate("DejaVu Serif"_hb, 36));
    name->setChamferRadius(0.5);

    VORVector3 low, high;
    name->getBoundingBoxMin(&low, &high);
    HGRect edge{low.x - 20, low.y - 10, high.x - low.x + 40, high.y - low.y + 20};

    auto outline = HGPathCreate();
    outline->addRect(edge);
    for (double x : {edge.x + 4, edge.x + edge.width - 10}) // outlines inside are holes
        outline->addEllipse({x, edge.y + edge.height / 2 - 3, 6, 6});

    auto plate = VORNode::nodeWithGeometry(VORShape::shapeWithPath(outline, 3));
    auto letters = VORNode::nodeWithGeometry(name);
    letters->setPosition({0, 0, 2.5}); // half of each depth
    plate->addChildNode(letters);

    plate->getBoundingBoxMin(&low, &high);
    HBPrint("%.0f by %.0f by %.0f\n", // 230 by 49 by 5
        high.x - low.x, high.y - low.y, high.z - low.z);
}
