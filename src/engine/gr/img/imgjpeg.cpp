// Writes screenshots as JPEG. Reading is not supported.
#include "engine/gr/img/imgfile.h"
#include "host/media/jpeg.h"

// Encodes a single XRGB 8888 level and appends the encoder's output to the file through a
// callback. Other formats, mip chains and empty images are refused with false.
bool ImgJpegWrite(const ImgFileImage & image, TArray<u8> * file) {
    constexpr u32 QUALITY = 95;
    if (image.format != GR_FORMAT_XRGB8888 || image.levels != 1 || !image.dims.x || !image.dims.y)
        return false;
    auto append = [](void * user, const u8 * data, usize bytes) {
        static_cast<TArray<u8> *>(user)->AddArray(data, static_cast<u32>(bytes));
    };
    return HostJpegEncode(image.bits[0], image.dims, QUALITY, append, file);
}
