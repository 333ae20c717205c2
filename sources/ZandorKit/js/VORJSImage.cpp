#include "ZandorKit/js/VORJSImage.h"

constinit VORClass kVORJSImageClass{{
    .name = "VORImage",
    .base = &kVORJSObjectClass,
    .create = HBCreateInstance<VORJSImage>,
}};
