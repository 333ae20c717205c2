/*
 * Each test here runs the same picture checks along different rendering routes. The outer test
 * starts the disabled one in a fresh process per environment, since GTK reads such settings as it
 * starts. Inside, both renderers show the red half, then a translucent background, and where a
 * shared GL context exists, textures are counted too.
 */
#include "Host/Graphics/HGColor.h"
#include "ViewWindow.h"
#include "ZandorKit/Velkor/VORToolkitGLInternal.h"

#include <cstdlib>
#include <epoxy/gl.h>

// Pictures take several roads to the screen, which GTK and its environment decide.

static constexpr char kSharesTextures[] = "VORLANE_TEST_SHARES_TEXTURES";

// Half transparent: what lies below shines through.
static void testBackground(const HBRef<VORView>& view, const ViewWindow& window)
{
    view->setBackgroundColor(HGColorCreate(1, 1, 1, 0.5));
    EXPECT_FALSE(view->isOpaque());
    EXPECT_TRUE(waitUntil([&] {
        auto picture = window.picture();
        if (!picture)
            return false;
        // Row 48, column 32 is the middle of the lower half, where only the background shows.
        // White at half alpha is premultiplied, so blue and alpha are both about 128.
        const uint8_t* lower = picture->bytes() + (48 * 64 + 32) * 4;
        return std::abs(lower[0] - 128) <= 1 && std::abs(lower[3] - 128) <= 1;
    }));
}

// Those that GTK's contexts know.
static int countTextures(GdkGLContext* context)
{
    int count = 0;
    gdk_gl_context_make_current(context);
    // Counting goes by trying names, as GL has no call that lists them.
    for (GLuint name = 1; name < 10'000; name++)
        count += glIsTexture(name);
    gdk_gl_context_clear_current();
    return count;
}

static void testTexturesGo(GdkGLContext* context)
{
    int counts[2];
    for (int& count : counts) {
        for (int i = 0; i < 5; i++) {
            auto view = VORView::view();
            view->setScene(makeHalf());
            ViewWindow window(view);
            EXPECT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
        }
        // The first five views may leave textures cached for later use. Five more must not add to
        // them.
        count = countTextures(context);
    }
    EXPECT_LE(counts[1], counts[0]);
}

// Run by the test below, once for each road.
TEST(VORViewRoads, DISABLED_ShowHalf)
{
    // That the variable exists is what counts, not its value. It is read before the toolkit
    // starts.
    VORSharesTexturesOfSoftwareGL = std::getenv(kSharesTextures);
    startToolkit();
    int scale = std::getenv("GDK_SCALE") ? 2 : 1;
    for (HBString* renderer : {"rendererGL2"_hb, "rendererGL3"_hb}) {
        auto view = VORView::view();
        view->setRendererID(renderer);
        EXPECT_TRUE(view->rendererID()->equals(renderer));
        auto gl = VORToolkitGLCreateContext(gdk_display_get_default(), view->pixelFormat().get());
        // A context to share comes exactly when sharing was asked for, so the plain roads must get
        // none.
        EXPECT_EQ(gl.toolkitContext != nullptr, VORSharesTexturesOfSoftwareGL);
        view->setScene(makeHalf());
        ViewWindow window(view);
        EXPECT_TRUE(waitUntil([&] { return showsHalf(window.picture()); }));
        EXPECT_EQ(view->drawableSize(), (ZDRVector2{64. * scale, 64. * scale}));
        testBackground(view, window);
        if (gl.toolkitContext)
            testTexturesGo(gl.toolkitContext);
    }
}

TEST(VORViewRoads, AllShowTheSame)
{
    const std::string shares = std::string(kSharesTextures) + "=1 ";
    const std::string roads[] = {"", shares, shares + "GDK_DEBUG=gl-egl", "GDK_DEBUG=gl-disable",
        "GSK_RENDERER=cairo", "GDK_SCALE=2"};
    for (const std::string& road : roads)
        EXPECT_EQ(runDisabledTest("VORViewRoads.DISABLED_ShowHalf", road), 0) << road;
}
