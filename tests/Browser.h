#pragma once

#include "TemporaryFolder.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

#include <array>

// What a browser without a window shows of a page. Only for tests in files that end in
// "BrowserTests.cpp", which are left out where there is no such browser.

// 640 x 360 pixels, empty when there is no picture.
struct BrowserPicture {
    static constexpr int kWidth = 640, kHeight = 360;
    using Color = std::array<int, 3>;
    std::vector<Color> pixels;

    explicit BrowserPicture(const std::string& path)
    {
        GdkPixbuf* picture = gdk_pixbuf_new_from_file(path.c_str(), nullptr);
        if (!picture)
            return;
        const guint8* bytes = gdk_pixbuf_read_pixels(picture);
        int channels = gdk_pixbuf_get_n_channels(picture);
        EXPECT_EQ(gdk_pixbuf_get_width(picture), kWidth);
        EXPECT_EQ(gdk_pixbuf_get_height(picture), kHeight);
        for (int y = 0; y < kHeight; y++) {
            const guint8* row = bytes + y * gdk_pixbuf_get_rowstride(picture);
            for (int x = 0; x < kWidth; x++, row += channels)
                pixels.push_back({row[0], row[1], row[2]});
        }
        g_object_unref(picture);
    }

    // The part of the pixels that differ by more than 16, as they may at edges.
    double differenceFrom(const BrowserPicture& other) const
    {
        if (pixels.empty() || pixels.size() != other.pixels.size())
            return 1;
        size_t count = 0;
        for (size_t i = 0; i < pixels.size(); i++) {
            bool isNear = true;
            for (size_t k = 0; k < 3; k++)
                isNear &= std::abs(pixels[i][k] - other.pixels[i][k]) <= 16;
            count += !isNear;
        }
        return double(count) / double(pixels.size());
    }
};

// Its scripts have a minute of the page's own time, which passes at once when they have nothing to
// do, and as usual while a busy machine makes them wait. The decode() of a picture doesn't count as
// something to do, so pages wait for its load event.
inline BrowserPicture drawPage(const std::string& url, const std::string& file)
{
    std::string command =
        "timeout 120 chromium-headless-shell --no-sandbox --use-angle=swiftshader "
        "--enable-unsafe-swiftshader --virtual-time-budget=60000 "
        "--window-size=640,360 --hide-scrollbars --screenshot='"
        + file + "' '" + url + "' > '" + file + ".log' 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    return BrowserPicture(file);
}
