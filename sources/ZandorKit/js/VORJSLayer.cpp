/*
 * Registers the script class VORLayer, whose single member of its own is the readable and writable
 * contents.
 */
#include "ZandorKit/js/VORJSLayer.h"

static constexpr VORMember kMembers[] = {
    VORProperty<&VORJSLayer::contents, &VORJSLayer::setContents>("contents"_hb)};

constinit VORClass kVORJSLayerClass{{
    .name = "VORLayer",
    .base = &kVORJSObjectClass,
    .members = kMembers,
    .create = HBCreateInstance<VORJSLayer>,
}};
