/*
 * Exports small scenes as movies and examines the files with ffprobe and ffmpeg, which have to be
 * installed. makeScene and makeSquare give pictures whose colors and places are known, run blocks
 * until an export has ended, and Frames decodes chosen frames for comparison with them. The tests
 * check the timing of the frames, what is left on disk after each kind of end, and the error when
 * the encoder can't be found.
 */
#include "LogLines.h"
#include "SceneRenderer.h"
#include "TemporaryFolder.h"
#include "ZandorKit/Vorlane.h"

#include <algorithm>
#include <cmath>

#ifndef __SANITIZE_THREAD__ // Mesa's threads take too long there

// Runs a shell command and gathers its standard output until fread returns 0. The exit status is
// not passed on, so to the callers a failed command shows as missing output. Closing the pipe also
// waits for the command to end.
static std::string outputOf(const std::string& command)
{
    std::string output;
    std::unique_ptr<FILE, decltype(&pclose)> pipe(popen(command.c_str(), "r"), pclose);
    for (char block[65536]; size_t length = fread(block, 1, sizeof block, pipe.get());)
        output.append(block, length);
    return output;
}

static HBRef<VORNode> makeSquare(const ZDRColor4& color, double side, const VORVector3& position)
{
    auto node = VORNode::nodeWithNodeRef(makePlane(makeMaterial(color), side).get());
    node->setPosition(position);
    return node;
}

static HBRef<VORNode> makeEye(double heightInView)
{
    auto eye = VORNode::node();
    eye->setCamera(VORCamera::camera());
    eye->camera()->setUsesOrthographicProjection(true);
    // The scale is half of the height in view: 5 for a view of 10 units.
    eye->camera()->setOrthographicScale(heightInView / 2);
    eye->setPosition({0, 0, 10});
    return eye;
}

// Red, and from the middle on blue, since another square jumps before the first one.
static HBRef<VORScene> makeScene(double endTime)
{
    auto blue = makeSquare({0, 0, 1, 1}, 5, {0, 2, 0});
    auto jump = HCKeyframeAnimationCreate("position"_hb);
    // The eye looks down from z = 10 and the red square is at z = 0, so blue is hidden at -1 and
    // covers red at 1.
    jump->values = {VORBoxValue(VORVector3{0, 2, -1}), VORBoxValue(VORVector3{0, 2, 1}),
        VORBoxValue(VORVector3{0, 2, 1})};
    jump->calculationMode = kHCCalculationModeDiscrete;
    jump->duration = 1;
    // Together with the next line this holds the last value, so that a frame at exactly one second
    // still shows blue.
    jump->fillMode = kHCFillModeBoth;
    jump->removedOnCompletion = false;
    // Follows the scene's time, unlike the transaction in the test below. The movie has to drive
    // both.
    jump->usesSceneTimeBase = true;
    blue->addAnimation(jump);

    auto scene = VORScene::scene();
    scene->setEndTime(endTime);
    for (auto& node : {makeSquare({1, 0, 0, 1}, 5, {0, 2, 0}), blue, makeEye(10)})
        scene->rootNode()->addChildNode(node);
    return scene;
}

static HBRef<HBURL> urlOf(const std::string& path)
{
    return HBURLCreateWithFileSystemPath(path);
}

// The test asks for 641 x 361 and expects the next even size.
static constexpr int kWidth = 642, kHeight = 362;

namespace {

// Some frames of a movie, as 3 bytes for each pixel.
class Frames {
public:
    // For the numbers 0 and 12 the filter is "eq(n,0)+eq(n,12)", where the sum acts as an "or".
    // With -vsync 0 ffmpeg doesn't fill the gaps between the chosen frames with repeated ones.
    Frames(const std::string& path, std::initializer_list<int> numbers)
    {
        std::string wanted;
        for (int number : numbers)
            wanted += (wanted.empty() ? "eq(n," : "+eq(n,") + std::to_string(number) + ")";
        bytes = outputOf("ffmpeg -v error -i '" + path + "' -vf \"select='" + wanted
            + "'\" -vsync 0 -f rawvideo -pix_fmt rgb24 -");
        EXPECT_EQ(bytes.size(), numbers.size() * kWidth * kHeight * 3);
    }
    // Here a frame is its position in the list given to the constructor: with {0, 12, 24, 30}, 3
    // means frame 30. The cast keeps bytes above 127 from becoming negative where char is signed.
    int at(int frame, int x, int y, int component) const
    {
        return uint8_t(bytes.at(size_t(((frame * kHeight + y) * kWidth + x) * 3 + component)));
    }
    void expectColor(int frame, int x, int y, std::array<int, 3> color) const
    {
        // Encoding loses a little, so colors are only compared to within 5.
        for (int i = 0; i < 3; i++)
            EXPECT_NEAR(at(frame, x, y, i), color[size_t(i)], 5) << frame << " " << i;
    }
    // The mean place of what is white in a row.
    double placeOfWhite(int frame, int y) const
    {
        // Each column counts by its brightness, which finds the place more finely than whole
        // pixels. A row without white gives 0 / 0, and that fails every comparison.
        double sum = 0, places = 0;
        for (int x = 0; x < kWidth; x++) {
            int white = std::max(at(frame, x, y, 1) - 100, 0); // black is not quite black
            sum += white;
            places += white * x;
        }
        return places / sum;
    }

private:
    std::string bytes;
};

} // namespace

static void run(const HBRef<VORExportOperation>& operation)
{
    auto queue = HBOperationQueueCreate();
    queue->add(operation);
    queue->waitUntilAllHaveRun();
}

TEST(VORMovieExportOperation, ShowsBothClocksInEvenSteps)
{
    TemporaryFolder folder;
    // The colon and the space test the handling of paths. Below, "file:" keeps the tools from
    // taking "a:" for a protocol.
    std::string path = folder / "a:b c.mp4";
    auto scene = makeScene(1);
    // Passes one unit a second, of 36 pixels.
    auto white = makeSquare({1, 1, 1, 1}, 0.5, {-8, -3, 0});
    scene->rootNode()->addChildNode(white);
    // Fixes the starting place, so that the transaction moves the square from -8.
    VORTransaction::flush();
    VORTransaction::begin();
    VORTransaction::setAnimationDuration(16);
    VORTransaction::setAnimationTimingFunction(HCMediaTimingFunctionCreateWithName("linear"_hb));
    white->setPosition({8, -3, 0});
    VORTransaction::commit();

    auto movie = scene->exportAsMovieOperationWithDestinationURL(urlOf(path), {641, 361});
    EXPECT_FALSE(movie->succeded());
    run(movie);
    ASSERT_TRUE(movie->succeded()) << HBFormat("%@", movie->error());
    EXPECT_EQ(movie->progress(), 1);

    // One second at 30 frames, with both the first and the last moment shown, makes 31.
    EXPECT_EQ(outputOf("ffprobe -v error -count_frames -show_entries stream=codec_name,width,"
                       "height,r_frame_rate,nb_read_frames -of csv=p=0 'file:"
                  + path + "'"),
        "h264,642,362,30/1,31\n");
    std::string times =
        outputOf("ffprobe -v error -show_entries frame=pts_time -of csv=p=0 'file:" + path + "'");
    EXPECT_TRUE(times.starts_with("0.000000")) << times;
    EXPECT_NE(times.find("\n1.000000"), times.npos) << times;

    Frames frames("file:" + path, {0, 12, 24, 30});
    frames.expectColor(0, 320, 100, {255, 0, 0});
    frames.expectColor(3, 320, 100, {0, 0, 255});
    frames.expectColor(0, 20, 20, {0, 0, 0});
    // The view of 10 units is 361 pixels high, 36.1 for each, so y = -3 lies about 108 rows below
    // the middle: row 289. Frames 12 and 24 are 0.4 and 0.8 seconds in, which moves the square by
    // about 14 and 29 pixels.
    double first = frames.placeOfWhite(0, 289);
    EXPECT_NEAR(frames.placeOfWhite(1, 289) - first, 0.4 * 36.1, 2);
    EXPECT_NEAR(frames.placeOfWhite(2, 289) - first, 0.8 * 36.1, 2);
}

namespace {

// Cancels when it is offered that picture, and shows every other one twice.
struct Editor : VORExportOperationDelegate {
    int lastPicture = -1, pictureCount = 0, endCount = 0;

    void exportDidEnd(const HBRef<VORExportOperation>& operation, void* userInfo) override
    {
        EXPECT_EQ(userInfo, this);
        EXPECT_EQ(operation->succeded(), !operation->error());
        endCount++;
    }
    HBRef<HGImage> imageToEncode(
        const HBRef<VORExportOperation>& operation, const HBRef<HGImage>& picture) override
    {
        // Never true for -1. For 2 it cancels at the third picture, which is still returned, and
        // so the movie has 3 frames.
        if (pictureCount == lastPicture)
            operation->cancel();
        return pictureCount++ % 2 ? nullptr : picture;
    }
};

struct End {
    const char* name;
    const char* path = "movie.mp4";
    HBString* codec = nullptr;
    // Gives 0.2 * 30 + 1 = 7 frames.
    double endTime = 0.2;
    int lastPicture = -1;
    bool isCanceled = false;
    int frameCount = 0; // 0: it fails
};

} // namespace

TEST(VORMovieExportOperation, EndsWithAWholeMovieOrTheOldFile)
{
    LogLines log;
    const End ends[] = {
        {.name = "whole", .frameCount = 7},
        {.name = "no extension", .path = "movie", .frameCount = 7},
        {.name = "VP9", .path = "movie.webm", .codec = "vp9"_hb, .frameCount = 7},
        {.name = "start = end", .endTime = 0, .frameCount = 1},
        {.name = "canceled in the middle", .lastPicture = 2, .frameCount = 3},
        {.name = "canceled before", .isCanceled = true},
        {.name = "missing folder", .path = "missing/movie.mp4"},
        {.name = "unknown codec", .codec = "pencil"_hb},
        {.name = "codec of another kind of file", .path = "movie.webm", .codec = "h264"_hb},
        {.name = "unknown kind of file", .path = "movie.txt"},
    };
    for (const End& end : ends) {
        SCOPED_TRACE(end.name);
        TemporaryFolder folder;
        bool isMissing = std::string(end.path).find('/') != std::string::npos;
        // Three bytes, by which the size at the end tells that a failed export left the old file
        // alone.
        if (!isMissing)
            folder.write(end.path, "old");
        auto editor = HBCreate<Editor>();
        editor->lastPicture = end.lastPicture;
        auto attributes = HBMutableDictionaryCreate();
        if (end.codec)
            attributes->set(VORExportMovieCodec, end.codec);
        auto movie = makeScene(end.endTime)
                         ->exportAsMovieOperationWithDestinationURL(
                             urlOf(folder / end.path), {32, 18}, attributes, editor, editor.get());
        if (end.isCanceled)
            movie->cancel();
        run(movie);
        EXPECT_EQ(editor->endCount, 1);
        EXPECT_EQ(movie->succeded(), end.frameCount > 0) << HBFormat("%@", movie->error());
        // Only failures are logged; a cancel is not one, even if it leaves no movie.
        EXPECT_EQ(log.take().empty(), end.frameCount || end.isCanceled);
        auto files = std::filesystem::directory_iterator(folder.path);
        // One entry means that no temporary file stays behind, and none that the missing folder
        // was not created.
        EXPECT_EQ(std::distance(files, {}), isMissing ? 0 : 1);
        if (end.frameCount) {
            EXPECT_EQ(outputOf("ffprobe -v error -count_frames -show_entries stream=nb_read_frames "
                               "-of csv=p=0 "
                          + folder / end.path),
                std::to_string(end.frameCount) + "\n");
        } else if (!isMissing) {
            EXPECT_EQ(std::filesystem::file_size(folder / end.path), 3u);
        }
    }
}

TEST(VORMovieExportOperationAlone, EndsWithoutTheProgramThatEncodes)
{
    LogLines log;
    TemporaryFolder folder;
    // The folder is empty, so no program is found. This changes the whole process and is not
    // undone, so tests that need ffmpeg can't follow in the same one.
    setenv("PATH", folder.path.c_str(), true);
    auto movie =
        makeScene(1)->exportAsMovieOperationWithDestinationURL(urlOf(folder / "a.mp4"), {32, 18});
    run(movie);
    EXPECT_FALSE(movie->succeded());
    EXPECT_TRUE(HBErrorCopyLocalizedDescription(movie->error())->contains("ffmpeg"));
    EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

#endif
