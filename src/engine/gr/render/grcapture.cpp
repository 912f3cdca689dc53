// Copies rendered frames to memory, for screenshots.
#include "engine/gr/core/grdevint.h"
#include "engine/gr/img/imgblt.h"

struct FrameCapture {
    void * bits;
    bool isDone;  // false: the device is lost, and has not called back
};

static void ConvertCapture(void * param, GrFormat destFormat, const Coord2u & destDims,
                           const void * sourceBits, GrFormat sourceFormat, const Coord2u & sourceDims,
                           u32 sourcePitch) {
    // The size of an image one pixel high is the length of a row, so the rows in the caller's
    // buffer follow each other without padding.
    const u32 destPitch = static_cast<u32>(ImgCalcFormatLevelSize(destFormat, {destDims.x, 1}));
    FrameCapture * capture = static_cast<FrameCapture *>(param);
    // Set even when there are no source bits: the capture then succeeds with a zeroed image.
    capture->isDone = true;
    if (!sourceBits) {
        MemZero(capture->bits, usize{destPitch} * destDims.y);
        return;
    }
    u8 * pixels = static_cast<u8 *>(capture->bits);
    const u8 * source = static_cast<const u8 *>(sourceBits);
    // The image is cropped, not scaled. For a frame of 640x480 and a destination of 800x600,
    // 640x480 pixels are copied.
    const Coord2u dims = {std::min(destDims.x, sourceDims.x), std::min(destDims.y, sourceDims.y)};
    ImgBlt({.bits = &pixels, .format = destFormat, .pitches = &destPitch},
           {.bits = &source, .format = sourceFormat, .pitches = &sourcePitch}, dims);
}

bool GrDeviceCaptureFrame(HGrDevice handle, GrFormat format, const Coord2u & dims, void * bits) {
    if (!VERIFY(bits) || !VERIFY(format < GR_FORMATS) ||
        !VERIFY(!(ImgFmtClassify(format) & IMG_FMT_COMPRESSED)))
        return false;
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return false;
    // Sends the drawing queued so far, so that the capture includes it.
    if (device->m_inSubFrame) GrDeviceCloseSubFrame(device);
    FrameCapture capture = {.bits = bits, .isDone = false};
    auto * command = GrDeviceAllocCommand<DdiCmdCaptureFrame>(device);
    command->proc = ConvertCapture;
    // ConvertCapture receives this pointer.
    command->destBits = &capture;
    command->destFormat = format;
    command->destDims = dims;
    // The command points to a local variable, so it has to be sent before this function returns. A
    // successful flush alone does not prove that the callback ran, hence the second test.
    return GrDeviceFlush(device) && capture.isDone;
}
