// Images from and to the disk and the archive.
#include "base/archive/file.h"
#include "engine/gr/img/grimage.h"

bool GrImageLoad(const char16_t * fileName, ImgBits * bits, u32 ** palette, u32 * format, Coord2u * dims,
                 u32 * levels) {
    HFile        file = FileOpen(fileName, FILE_OPEN_READ);
    u32          bytes = 0;
    // A file that cannot be opened gives null and 0 bytes, for which GrImageDecode returns false.
    const void * data = file ? FileLock(file, &bytes) : nullptr;
    bool         decoded = GrImageDecode(data, bytes, bits, palette, format, dims, levels);
    if (data) FileUnlock(file, data);
    if (file) HandleClose(file);
    return decoded;
}

bool GrImageSave(const char16_t * fileName, ImgBits bits, const u32 * palette, u32 format, Coord2u dims,
                 u32 levels) {
    TArray<u8> data;
    // Encodes in memory first, so the target is opened only when there is something complete to
    // write.
    if (!GrImageEncode(&data, fileName, bits, palette, format, dims, levels)) return false;
    HFile file = FileOpen(fileName, FILE_OPEN_WRITE);
    if (!file) return false;
    bool written = FileWrite(file, data.Data(), data.Count()) && FileFlush(file);
    HandleClose(file);
    // The handle is already closed here, so the incomplete file can be deleted.
    if (!written) FileDeletePath(fileName);
    return written;
}
