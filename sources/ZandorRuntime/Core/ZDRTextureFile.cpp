/*
 * Checks a side length read from a texture file and cuts the file's bytes into mip levels;
 * `length` gives a level's bytes from its width and height.
 */
#include "ZandorRuntime/Core/ZDRTextureFileInternal.h"

#include <algorithm>

bool ZDRTextureFileSideIsPossible(uint32_t side)
{
    return side >= 1 && side <= 1u << 20;
}

std::vector<HBRef<HBData>> ZDRTextureFileCutLevels(HBData* file, int64_t offset, int64_t end,
    int64_t width, int64_t height, HBFunctionRef<int64_t(int64_t, int64_t)> length)
{
    std::vector<HBRef<HBData>> levels;
    for (bool isLast = false; !isLast && offset < end;) {
        int64_t size = length(width, height);
        // Compared with the bytes that are left, so that a huge size can't overflow a sum.
        if (size > file->length() - offset)
            break;
        levels.push_back(HBDataCreateSlice(file, offset, size));
        offset += size;
        isLast = width == 1 && height == 1;
        width = std::max(width / 2, int64_t(1));
        height = std::max(height / 2, int64_t(1));
    }
    return levels;
}
