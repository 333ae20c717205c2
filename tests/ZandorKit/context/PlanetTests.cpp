#include "Host/Graphics/HGImageSource.h"

#include "StoredFiles.h"
#include "TemporaryFolder.h"

// The example as it stands.
#define main drawPlanet
#include "../../../examples/Planet.cpp"
#undef main

static HBRef<HGImage> read(const std::string& path)
{
    auto data = HBFileRead(path);
    auto source = data ? HGImageSourceCreateWithData(data) : nullptr;
    return source ? HGImageSourceCreateImage(source) : nullptr;
}

// It opens the README.
TEST(Planet, LooksAsItsPictureSays)
{
    TemporaryFolder folder;
    auto here = std::filesystem::current_path();
    std::filesystem::current_path(folder.path);
    int result = drawPlanet();
    std::filesystem::current_path(here);
    ASSERT_EQ(result, 0);
    auto drawn = read(folder / "planet.png"), stored = read(storedFile("../examples/planet.png"));
    ASSERT_TRUE(drawn && stored);
    ASSERT_EQ(drawn->layout.width, stored->layout.width);
    int different = 0; // drivers round in their own way
    for (int64_t y = 0; y < stored->layout.height; y++) {
        const uint8_t* a = drawn->bytes() + y * drawn->layout.bytesPerRow;
        const uint8_t* b = stored->bytes() + y * stored->layout.bytesPerRow;
        for (int64_t x = 0; x < stored->layout.width * 4; x++)
            different += std::abs(a[x] - b[x]) > 3;
    }
    EXPECT_LT(different, 50);
}
