/*
 * Writes one page with a PDF context and searches the file for its entries and drawing commands.
 * Nothing is on disk until HGPDFContextFinish, which also reports failures. The page's commands
 * are compressed, so inflatePage unpacks them first.
 */
#include "Host/Graphics/HGPDFContext.h"

#include "TemporaryFolder.h"

#include <gio/gio.h>

#include <iterator>

// The drawing commands of the one page.
static std::string inflatePage(const std::string& file)
{
    // Skips the 7 characters of the word and its line break. The first stream of the file is taken
    // to be the page.
    size_t begin = file.find("stream\n") + 7;
    auto decompressor = g_zlib_decompressor_new(G_ZLIB_COMPRESSOR_FORMAT_ZLIB);
    std::string commands(10000, '\0');
    gsize read, written = 0;
    // The input runs on to the end of the file, and the decompressor stops where the compressed
    // data ends. At most 10000 bytes come out, and an error shows up as missing commands.
    g_converter_convert(G_CONVERTER(decompressor), file.data() + begin, file.size() - begin,
        commands.data(), commands.size(), G_CONVERTER_INPUT_AT_END, &read, &written, nullptr);
    g_object_unref(decompressor);
    return commands.substr(0, written);
}

TEST(HGPDFContext, WritesOnePageThatShowsItsRectangle)
{
    TemporaryFolder folder;
    std::string path = folder / "page.pdf";
    auto context = HGPDFContextCreate(path, {-120, -100, 240, 200}, "Circles & squares", "Tests");
    context->setStrokeGray(0.5, 1);
    context->moveTo(-120, -100);
    context->lineTo(-110, -70);
    context->strokePath();
    EXPECT_FALSE(std::filesystem::exists(path));
    ASSERT_TRUE(HGPDFContextFinish(context));

    std::ifstream stream(path, std::ios::binary);
    std::string file(std::istreambuf_iterator<char>(stream), {});
    EXPECT_TRUE(file.starts_with("%PDF-"));
    // The page starts at 0, so the corner (-120, -100) moves there. Counted from the top, it
    // becomes (0, 200), and (-110, -70) becomes (10, 170).
    EXPECT_NE(file.find("/MediaBox [ 0 0 240 200 ]"), file.npos);
    EXPECT_NE(file.find("/Title (Circles & squares)"), file.npos);
    EXPECT_NE(file.find("/Creator (Tests)"), file.npos);
    std::string commands = inflatePage(file);
    EXPECT_NE(commands.find("1 0 0 -1 0 200 cm"), file.npos) << commands; // from the top down
    EXPECT_NE(commands.find("0 200 m 10 170 l S"), file.npos) << commands;
}

TEST(HGPDFContext, TellsWhyAFileCannotBeWritten)
{
    TemporaryFolder folder;
    auto context = HGPDFContextCreate(folder / "missing/page.pdf", {0, 0, 10, 10}, "", "");
    HBRef<HBError> error;
    EXPECT_FALSE(HGPDFContextFinish(context, &error));
    ASSERT_NE(error, nullptr);
    // Code 2 is ENOENT, as the folder does not exist.
    EXPECT_EQ(error->code, 2);
}
