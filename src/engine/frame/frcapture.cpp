// Saves each rendered frame of a playback to the folder "Capture" in the working directory, if it exists.
#include "base/os/system/path.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"

static constexpr Coord2u IMAGE_SIZE = {640, 480};
static constexpr u32 LEVEL_COUNT = 1;

static ImgBits s_image;
static u32 s_savedImageCount;

void FrameCaptureBegin(HGrDevice device) {
    if (!EventIsPlayback()) return;
    TArray<PathFindResult> folders;
    PathFindFiles(&folders, u"Capture", PATH_FIND_FOLDERS);
    if (folders.IsEmpty()) return;  // images are only saved if the folder exists
    GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CX, IMAGE_SIZE.x);
    GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CY, IMAGE_SIZE.y);
    GrDeviceSetMode(device, GR_MODE_HIDDEN);
    s_image = GrImageAlloc(GR_FORMAT_RGB888, IMAGE_SIZE, LEVEL_COUNT);
    s_savedImageCount = 0;
}

void FrameCaptureSaveImage() {
    if (!s_image) return;
    char16_t path[MAX_PATH];
    StrPrintf(path, ArrayLength(path), u"Capture\\%08u.bmp", s_savedImageCount++);
    if (GrDeviceCaptureFrame(GR_DEFAULT_DEVICE, GR_FORMAT_RGB888, IMAGE_SIZE, s_image[0]))
        GrImageSave(path, s_image, IMG_NO_PALETTE, GR_FORMAT_RGB888, IMAGE_SIZE, LEVEL_COUNT);
}

void FrameCaptureEnd() {
    if (s_image) GrImageFree(s_image);
    s_image = nullptr;
}
