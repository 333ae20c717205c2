// A snowman from ready-made shapes. How tall is he?
#include "ZandorKit/Vorlane.h"

// Stacks shapes along the y axis under one node and measures them together. Each shape gets a node
// of its own, placed by the height of its centre, and the bounding box of the common parent then
// takes in all of them.
static void put(VORNode* parent, const HBRef<VORGeometry>& shape, double height)
{
    auto node = VORNode::nodeWithGeometry(shape);
    node->setPosition({0, height, 0});
    parent->addChildNode(node);
}

int main()
{
    auto hat = VORCylinder::cylinderWithRadius(0.3, 0.5);
    hat->firstMaterial()->diffuse()->setContents(HGColorCreate(0, 0, 0));

    auto snowman = VORNode::node();
    put(snowman, VORSphere::sphereWithRadius(1), 1);
    put(snowman, VORSphere::sphereWithRadius(0.7), 2.5);
    put(snowman, VORSphere::sphereWithRadius(0.4), 3.4);
    // The hat is 0.5 high, so it reaches from 3.7 to 4.2 and sits a little over the top of the
    // head at 3.8.
    put(snowman, hat, 3.95);

    VORVector3 low, high;
    snowman->getBoundingBoxMin(&low, &high);
    HBPrint("%.1f tall\n", high.y - low.y); // 4.2 tall
}
