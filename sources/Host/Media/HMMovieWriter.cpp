/*
 * Makes a movie by sending raw pictures to ffmpeg, which encodes them into a temporary file.
 * start() checks the request, opens the file and launches the program. add() draws into one buffer
 * and sends all of it, and finish() ends the input, waits for the program and finishes the file
 * only if it has succeeded. Movie holds what lives between these calls, so dropping it also stops
 * the program.
 */
#include "Host/Media/HMMovieWriter.h"

#include "Host/Base/HBFile.h"
#include "Host/Base/HBFormat.h"
#include "Host/Graphics/HGBitmap.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <gio/gio.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

static HBRef<HBError> createError(std::string_view description)
{
    return HBErrorCreate(kHBErrorDomainFile, kHBErrorFileUnwritable,
        HBDictionaryCreate({{kHBErrorDescriptionKey, HBStringCreate(description)}}).get());
}

namespace {

// The program that encodes. It reads pictures from one end of a socket pair: writing to a pipe that
// nobody reads any more would end this process.
class Encoder {
public:
    ~Encoder();
    HBRef<HBError> start(const std::vector<std::string>& arguments);
    HBRef<HBError> write(const uint8_t* bytes, size_t length);
    HBRef<HBError> finish(); // after the last picture

private:
    HBRef<HBError> copyReport() const;

    GSubprocess* process = nullptr;
    int input = -1;
    int report = -1; // a file in memory: the program never waits for somebody to read what it says
};

} // namespace

Encoder::~Encoder()
{
    // Ends a program that is still encoding. After the wait it can no longer write to its file; if
    // it has ended already, both calls have nothing left to do.
    if (process) {
        g_subprocess_force_exit(process);
        g_subprocess_wait(process, nullptr, nullptr);
        g_object_unref(process);
    }
    for (int file : {input, report}) {
        if (file >= 0)
            close(file);
    }
}

HBRef<HBError> Encoder::start(const std::vector<std::string>& arguments)
{
    int ends[2];
    report = memfd_create("ffmpeg", MFD_CLOEXEC);
    if (report < 0 || socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends))
        return HBErrorCreatePOSIX(errno);
    input = ends[0];
    // These point into `arguments`, which must stay unchanged until the program is launched. A
    // null pointer marks their end.
    std::vector<const char*> words;
    for (const std::string& argument : arguments)
        words.push_back(argument.c_str());
    words.push_back(nullptr);

    GSubprocessLauncher* launcher = g_subprocess_launcher_new(G_SUBPROCESS_FLAGS_STDOUT_SILENCE);
    g_subprocess_launcher_take_stdin_fd(launcher, ends[1]);
    // The launcher closes the descriptors it takes, so it gets a duplicate; copyReport() still
    // needs `report`.
    g_subprocess_launcher_take_stderr_fd(launcher, fcntl(report, F_DUPFD_CLOEXEC, 0));
    GError* error = nullptr;
    process = g_subprocess_launcher_spawnv(launcher, words.data(), &error);
    // With ends[1] closed here, only the program holds that end, and send() fails when it is gone
    // instead of waiting for it.
    g_object_unref(launcher); // and this process's copies of what the program has got
    if (process)
        return nullptr;
    auto result = createError(error->message);
    g_error_free(error);
    return result;
}

HBRef<HBError> Encoder::write(const uint8_t* bytes, size_t length)
{
    while (length) {
        // send() may take only a part, so the loop goes on behind it. An interrupted call counts
        // as 0 bytes and is repeated. After any other failure the answer comes from how the
        // program has ended.
        ssize_t count = send(input, bytes, length, MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR)
            return finish();
        bytes += std::max<ssize_t>(count, 0);
        length -= size_t(std::max<ssize_t>(count, 0));
    }
    return nullptr;
}

HBRef<HBError> Encoder::finish()
{
    // The program sees the end of its input and completes the movie. Waiting without this would
    // never end, as it would wait for more pictures.
    shutdown(input, SHUT_WR);
    g_subprocess_wait(process, nullptr, nullptr);
    return g_subprocess_get_successful(process) ? nullptr : copyReport();
}

HBRef<HBError> Encoder::copyReport() const
{
    // At most the first 4096 bytes of what was said. pread starts at 0 wherever the program has
    // left the shared position, and a failed read counts as no text.
    std::string text(4096, '\0');
    ssize_t length = pread(report, text.data(), text.size(), 0);
    text.resize(size_t(std::max<ssize_t>(length, 0)));
    while (text.ends_with('\n'))
        text.pop_back();
    return createError(text.empty() ? "ffmpeg has ended before the movie" : text);
}

struct HMMovieWriter::Movie {
    Movie(std::string_view path, int64_t width, int64_t height);
    void show(const HBRef<HGImage>& picture);

    // Stands before the encoder and so is destroyed after it, when the program has stopped
    // writing.
    HBFileWriter file;
    Encoder encoder;
    const int64_t width, height;
    // One colour sample of yuv420p covers 2 x 2 pixels. A movie of 641 x 361 gets 362 rows of 4 *
    // 642 = 2568 bytes. `pixels` takes its size from these two, so they must be declared before
    // it.
    const int64_t bytesPerRow, rowCount; // of what is encoded: both sides are even
    std::vector<uint8_t> pixels;
    bool hasPictures = false;
};

HMMovieWriter::HMMovieWriter() = default;
HMMovieWriter::~HMMovieWriter() = default;

HMMovieWriter::Movie::Movie(std::string_view path, int64_t width, int64_t height)
    : file(path)
    , width(width)
    , height(height)
    , bytesPerRow(4 * (width + width % 2))
    , rowCount(height + height % 2)
    , pixels(size_t(bytesPerRow * rowCount))
{
}

void HMMovieWriter::Movie::show(const HBRef<HGImage>& picture)
{
    // Otherwise the last picture would show through a transparent one. The bitmap draws straight
    // into `pixels` and leaves out the added row and column.
    std::fill(pixels.begin(), pixels.end(), 0);
    auto bitmap = HGBitmapCreateWithMemory(
        width, height, bytesPerRow, HGByteOrder::BGRA, pixels.data(), int64_t(pixels.size()));
    bitmap->drawImage(picture, {0, 0, double(width), double(height)});
    // Columns come first: the last row is then copied with its added pixel, which fills the corner
    // too.
    if (width % 2) {
        for (int64_t row = 0; row < height; row++) {
            uint8_t* end = &pixels[size_t((row + 1) * bytesPerRow - 4)];
            std::memcpy(end, end - 4, 4);
        }
    }
    if (height % 2)
        std::memcpy(&pixels[size_t(height * bytesPerRow)],
            &pixels[size_t((height - 1) * bytesPerRow)], size_t(bytesPerRow));
    hasPictures = true;
}

// H.264 is read by all players in one form alone: half as many colours, in the range of television.
static constexpr const char* kColorOptions[] = {"-vf",
    "scale=out_color_matrix=bt709:out_range=tv,format=yuv420p", "-colorspace", "bt709",
    "-color_primaries", "bt709", "-color_trc", "bt709"};

HBRef<HBError> HMMovieWriter::start(
    const HBURL* url, int64_t width, int64_t height, const HBString* codec)
{
    // An earlier movie is given up before anything is checked. If this start fails, there is none,
    // and add() says so.
    movie = nullptr;
    auto path = url && url->isFileURL() ? url->copyFileSystemPath() : nullptr;
    if (!path)
        return createError("movies can only be written to files");
    // One less than the greatest side, so that an odd side still has room for its extra row or
    // column.
    int64_t most = HGPixelLayout::kMaximumSide - 1;
    if (width < 1 || height < 1 || width > most || height > most)
        return createError(HBFormat("no movie can have the size %d x %d", width, height));
    auto begun = std::make_unique<Movie>(path->text(), width, height);
    HBRef<HBError> error;
    // Writing nothing shows before the launch whether the file takes data; only if it does not is
    // finish() called, for the error.
    if (!begun->file.write(nullptr, 0) && !begun->file.finish(&error))
        return error;

    // The size is that of the buffer, not the one asked for. Raw pictures have nothing between
    // them, so ffmpeg cuts the stream by this size and each write must be exactly one picture.
    // With bgr0 it ignores the fourth byte.
    std::vector<std::string> arguments{"ffmpeg", "-v", "error", "-xerror", "-f", "rawvideo",
        "-pixel_format", "bgr0", "-video_size",
        HBFormat("%dx%d", begun->bytesPerRow / 4, begun->rowCount), "-framerate", "30", "-i",
        "pipe:0", "-codec:v", codec ? std::string(codec->text()) : "h264"};
    arguments.insert(arguments.end(), std::begin(kColorOptions), std::end(kColorOptions));
    // ffmpeg chooses the container by the extension of the output, so without one it must be told.
    if (!url->copyPathExtension())
        arguments.insert(arguments.end(), {"-f", "mp4"});
    // Standard input carries the pictures, so -y keeps ffmpeg from asking there whether to
    // overwrite. With "file:" a colon in the path is not taken for the end of a protocol's name.
    arguments.insert(arguments.end(), {"-y", "file:" + begun->file.temporaryPath()});
    error = begun->encoder.start(arguments);
    if (!error)
        movie = std::move(begun);
    return error;
}

HBRef<HBError> HMMovieWriter::add(const HBRef<HGImage>& picture)
{
    if (!movie)
        return createError("no movie has been started");
    // Null sends the buffer once more. Before the first picture that is black, and finish() still
    // refuses a movie that has had nothing else.
    if (picture)
        movie->show(picture);
    return movie->encoder.write(movie->pixels.data(), movie->pixels.size());
}

HBRef<HBError> HMMovieWriter::finish()
{
    // Taken out of the member, so the movie is over whatever happens next, and a second call
    // answers with an error.
    auto finished = std::move(movie);
    if (!finished || !finished->hasPictures)
        return createError("there are no pictures for the movie");
    auto error = finished->encoder.finish();
    if (!error)
        finished->file.finish(&error);
    return error;
}
