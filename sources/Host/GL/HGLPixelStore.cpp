/*
 * Saves GL's pixel transfer state, sets it for rows without gaps and puts it back at the end. Both
 * halves need the same context to be current.
 */
#include "Host/GL/HGLPixelStore.h"

#include <epoxy/gl.h>

namespace {

struct Names {
    GLenum buffer, binding, alignment, parameters[7];
};

} // namespace

// In the order of Direction: Reading takes index 0, Writing 1.
static constexpr Names kNames[] = {
    {GL_PIXEL_UNPACK_BUFFER, GL_PIXEL_UNPACK_BUFFER_BINDING, GL_UNPACK_ALIGNMENT,
        {GL_UNPACK_SWAP_BYTES, GL_UNPACK_LSB_FIRST, GL_UNPACK_ROW_LENGTH, GL_UNPACK_IMAGE_HEIGHT,
            GL_UNPACK_SKIP_PIXELS, GL_UNPACK_SKIP_ROWS, GL_UNPACK_SKIP_IMAGES}},
    {GL_PIXEL_PACK_BUFFER, GL_PIXEL_PACK_BUFFER_BINDING, GL_PACK_ALIGNMENT,
        {GL_PACK_SWAP_BYTES, GL_PACK_LSB_FIRST, GL_PACK_ROW_LENGTH, GL_PACK_IMAGE_HEIGHT,
            GL_PACK_SKIP_PIXELS, GL_PACK_SKIP_ROWS, GL_PACK_SKIP_IMAGES}},
};

HGLPixelStore::HGLPixelStore(Direction direction)
    : direction(direction)
{
    const Names& names = kNames[direction];
    glGetIntegerv(names.binding, &buffer);
    // While a buffer is bound, GL takes pointers to pixels as offsets into it.
    glBindBuffer(names.buffer, 0);
    glGetIntegerv(names.alignment, &alignment);
    // With an alignment of 4, a row of 9 bytes would take 12.
    glPixelStorei(names.alignment, 1);
    for (int i = 0; i < 7; i++) {
        glGetIntegerv(names.parameters[i], &parameters[i]);
        glPixelStorei(names.parameters[i], 0);
    }
}

HGLPixelStore::~HGLPixelStore()
{
    const Names& names = kNames[direction];
    for (int i = 0; i < 7; i++)
        glPixelStorei(names.parameters[i], parameters[i]);
    glPixelStorei(names.alignment, alignment);
    glBindBuffer(names.buffer, GLuint(buffer));
}
