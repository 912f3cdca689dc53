// A playback writes its pictures into a folder "Capture", when there is one where the program runs.
#include "base/os/system/path.h"
#include "base/rtl/str.h"
#include "engine/event/event.h"
#include "engine/frame/frameint.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"

static constexpr Coord2u DIMS = {640, 480};

static ImgBits s_bits;
static u32 s_count;

void FrameCaptureBegin(HGrDevice device) {
    if (!EventIsPlayback()) return;
    TArray<PathFindResult> found;
    PathFindFiles(&found, u"Capture", PATH_FIND_FOLDERS);
    if (found.IsEmpty()) return;
    GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CX, DIMS.x);
    GrDeviceSetParam(device, GR_MODE_HIDDEN, GR_METRIC_CY, DIMS.y);
    GrDeviceSetMode(device, GR_MODE_HIDDEN);
    s_bits = GrImageAlloc(GR_FORMAT_RGB888, DIMS, 1, nullptr);
    s_count = 0;
}

void FrameCaptureTake() {
    if (!s_bits) return;
    char16_t path[MAX_PATH];
    StrPrintf(path, ArrayLength(path), u"Capture\\%08u.bmp", s_count++);
    if (GrDeviceCaptureFrame(nullptr, GR_FORMAT_RGB888, DIMS, s_bits[0]))
        GrImageSave(path, s_bits, nullptr, GR_FORMAT_RGB888, DIMS, 1);
}

void FrameCaptureEnd() {
    if (s_bits) GrImageFree(s_bits);
    s_bits = nullptr;
}
