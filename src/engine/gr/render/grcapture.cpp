// Pictures of what was drawn.
#include "engine/gr/core/grdevint.h"
#include "engine/gr/img/imgblt.h"

struct Capture {
    void * bits;
    bool isTaken;  // a lost device takes none, and says nothing
};

static void ConvertCapture(void * dest, GrFormat destFormat, const Coord2u & destDims,
                           const void * sourceBits, GrFormat sourceFormat, const Coord2u & sourceDims,
                           u32 sourcePitch) {
    const u32 destPitch = static_cast<u32>(ImgCalcFormatLevelSize(destFormat, {destDims.x, 1}, 0));
    Capture * taken = static_cast<Capture *>(dest);
    taken->isTaken = true;
    if (!sourceBits) {
        MemZero(taken->bits, usize{destPitch} * destDims.y);
        return;
    }
    u8 * pixels = static_cast<u8 *>(taken->bits);
    const u8 * source = static_cast<const u8 *>(sourceBits);
    const Coord2u dims = {std::min(destDims.x, sourceDims.x), std::min(destDims.y, sourceDims.y)};
    ImgBlt({&pixels, nullptr, destFormat, &destPitch}, {&source, nullptr, sourceFormat, &sourcePitch}, dims,
           1, 0);
}

bool GrDeviceCaptureFrame(HGrDevice handle, GrFormat format, const Coord2u & dims, void * bits) {
    if (!VERIFY(bits) || !VERIFY(format < GR_FORMATS) ||
        !VERIFY(!(ImgFmtClassify(format) & IMG_FMT_COMPRESSED)))
        return false;
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return false;
    if (device->m_inSubFrame) GrDeviceCloseSubFrame(device);
    Capture taken = {bits, false};
    auto * capture = GrDeviceAllocCommand<DdiCmdCaptureFrame>(device);
    capture->proc = ConvertCapture;
    capture->destBits = &taken;
    capture->destFormat = format;
    capture->destDims = dims;
    return GrDeviceFlush(device) && taken.isTaken;
}
