#pragma once

#include "Host/Base/HBError.h"
#include "Host/Base/HBURL.h"
#include "Host/Graphics/HGImage.h"

#include <memory>

// Makes a movie of pictures, 30 a second, with the program `ffmpeg`:
//
//   HMMovieWriter writer;
//   auto error = writer.start(url, 640, 360);
//   while (!error && ...)
//       error = writer.add(picture);
//   if (!error)
//       error = writer.finish();
//
// Each step answers what has gone wrong, or null. Until the last one, an old file stays as it is.
class HMMovieWriter {
public:
    HMMovieWriter();
    ~HMMovieWriter(); // without finish(): nothing is left behind
    HMMovieWriter(const HMMovieWriter&) = delete;
    HMMovieWriter& operator=(const HMMovieWriter&) = delete;

    // The URL's extension says which kind of file it is, without one MP4. The codec is a name that
    // ffmpeg knows, by default H.264. An odd side gets one more row or column, as the last one.
    HBRef<HBError> start(
        const HBURL* url, int64_t width, int64_t height, const HBString* codec = nullptr);
    // On black, stretched to the movie's size. Null: the one before stands longer.
    HBRef<HBError> add(const HBRef<HGImage>& picture);
    HBRef<HBError> finish();

private:
    struct Movie;
    std::unique_ptr<Movie> movie; // while it is being made
};
