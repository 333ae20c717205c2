// Blocks in a window. Drag to turn them; one that is clicked jumps.
#include "ZandorKit/Vorlane.h"

#define GLFW_INCLUDE_NONE
#include <GLFW/glfw3.h>
#include <epoxy/gl.h>

// Shows 25 blocks, five by five around the origin, in a GLFW window whose GL context the renderer
// borrows. main builds the scene, then repeats one cycle: draw, swap, take events, run the main
// queue, read the mouse. A drag turns the node that holds all blocks, while a fresh press looks
// for the block under the cursor and hands it to jump, whose animation shows in the frames that
// follow.
static HBRef<VORNode> makeBlock(int column, int row)
{
    auto shape = VORBox::boxWithWidth(0.9, 0.9, 0.9, 0.1);
    shape->firstMaterial()->setColor(HGColorCreate(0.2 * column + 0.1, 0.5, 0.2 * row + 0.1));
    auto block = VORNode::nodeWithGeometry(shape);
    block->setPosition({column - 2., 0, row - 2.});
    return block;
}

// Moves up by 1 from where the block stands, in 0.3 seconds, and back in as many.
static void jump(const HBRef<VORNode>& block)
{
    auto up = HCBasicAnimationCreate("position.y"_hb);
    up->byValue = HBNumberCreate(1);
    up->duration = 0.3;
    up->autoreverses = true;
    up->timingFunction = HCMediaTimingFunctionCreateWithName("easeOut"_hb);
    block->addAnimation(up, "jump"_hb);
}

int main()
{
    auto blocks = VORNode::node(), eye = VORNode::node();
    for (int i = 0; i < 25; i++)
        blocks->addChildNode(makeBlock(i % 5, i / 5));
    eye->setCamera(VORCamera::camera());
    eye->setPosition({0, 6, 7});
    eye->setRotation({1, 0, 0, -0.7});
    auto scene = VORScene::scene();
    scene->rootNode()->addChildNode(blocks);
    scene->rootNode()->addChildNode(eye);

    glfwInit();
    glfwWindowHint(GLFW_SAMPLES, 4); // smooth edges
    GLFWwindow* window = glfwCreateWindow(640, 360, "Blocks", nullptr, nullptr);
    // Also reached when glfwInit failed, as GLFW then creates no window.
    if (!window)
        return 1;
    // Must come before the renderer is made, which wraps whatever context is current.
    glfwMakeContextCurrent(window);
    auto renderer = VORRenderer::rendererWithContext(HGLContextWrapCurrent());
    renderer->setScene(scene);
    renderer->setAutoenablesDefaultLighting(true);
    glClearColor(1, 1, 1, 1);

    bool wasPressed = false;
    double angle = 0, lastX = 0;
    while (!glfwWindowShouldClose(window)) {
        int width, height;
        glfwGetFramebufferSize(window, &width, &height);
        glViewport(0, 0, width, height);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        renderer->render();
        glfwSwapBuffers(window);
        glfwPollEvents();
        HBMainQueueRun();

        double x, y;
        glfwGetCursorPos(window, &x, &y);
        // The cursor is given in window units, which differ from the framebuffer's pixels on dense
        // displays, so the size is asked for again.
        glfwGetWindowSize(window, &width, &height);
        bool isPressed = glfwGetMouseButton(window, GLFW_MOUSE_BUTTON_LEFT);
        if (isPressed && wasPressed) {
            // 50 units to the right turn the blocks by half a radian.
            angle += (x - lastX) / 100;
            blocks->setRotation({0, 1, 0, angle});
        } else if (isPressed) {
            // GLFW counts y down from the top, the hit test up from the bottom: 100 in a window
            // 360 high becomes 260.
            auto hits = renderer->hitTest({x, height - y}, {double(width), double(height)});
            if (!hits.isEmpty())
                jump(hits.at(0)->node());
        }
        wasPressed = isPressed;
        // Kept up to date without a button, too, or a drag would start with a leap.
        lastX = x;
    }
    glfwTerminate();
}
