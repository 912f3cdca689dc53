#include "qv/ui/uiscreen.h"
#include "base/os/install/install.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "engine/frame/frame.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/agentview/avapi.h"
#include "qv/comm/comm.h"
#include "qv/param/param.h"
#include <algorithm>

static constexpr u32 SEEN_MODES[] = {GR_MODE_FULL_SCREEN, GR_MODE_WINDOWED};

// --- the best picture that the machine can do

struct Quality {
    u32 reflections;
    u32 terrain;
    u32 shadows;
    u32 textures;
};

static Quality GetQuality() {
    return {MapGetPref(MAP_PREF_REFLECTIONS), MapGetPref(MAP_PREF_TEX_QUALITY), AvPrefGet(AV_PREF_SHADOWS),
            GrDeviceGetMetric(nullptr, GR_METRIC_TEXTURE_DETAIL)};
}

static void SetQuality(const Quality & quality) {
    MapSetPref(MAP_PREF_TEX_QUALITY, quality.terrain);
    MapSetPref(MAP_PREF_REFLECTIONS, quality.reflections);
    AvPrefSet(AV_PREF_SHADOWS, quality.shadows);
    for (const u32 mode : SEEN_MODES)
        GrDeviceSetParam(nullptr, mode, GR_METRIC_TEXTURE_DETAIL, quality.textures);
    MapApplyTerrainPrefs();
}

static bool s_isWaiting, s_isUiHidden;
static Quality s_quality;

void UiScreenshotBegin(bool keepUi) {
    constexpr u32 BEST = 3;
    if (s_isWaiting) return;
    s_isWaiting = true;
    s_isUiHidden = !keepUi;
    if (s_isUiHidden) {
        FrameShowUi(false);
        AvHide();
    }
    FrameShowCursor(false);
    ModelSuppressImpostors(true);
    s_quality = GetQuality();
    SetQuality({BEST, BEST, std::max(s_quality.shadows, BEST), 0});
}

void UiScreenshotCapture() {
    constexpr TextId TEXT_SAVED{1862}, TEXT_FAILED{1863};
    char16_t path[MAX_PATH];
    if (!s_isWaiting) return;
    const bool isSaved = UiScreenshotMakePath(path) && UiScreenshotSave(path);
    CommPostCodedText(CHAT_NOTICE,
                      isSaved ? TextEncode(TEXT_SAVED, {{TEXT_STR1, path}}) : TextEncode(TEXT_FAILED));
    if (s_isUiHidden) {
        FrameShowUi(true);
        AvShow();
    }
    FrameShowCursor(true);
    ModelSuppressImpostors(false);
    SetQuality(s_quality);
    s_isWaiting = false;
}

// --- the file

static constexpr u32 NUMBERS = 1000;

static u32 NumberOf(const char16_t * path) {  // "qv012.jpg": 12; NUMBERS for another name
    constexpr u32 PREFIX = 2, DIGITS = 3;
    const char16_t * digits = PathGetFileName(path) + PREFIX;
    u32 number = 0;
    for (u32 i = 0; i < DIGITS; ++i) {
        if (digits[i] < '0' || digits[i] > '9') return NUMBERS;
        number = number * 10 + digits[i] - '0';
    }
    return number;
}

// Behind the last one, so that they lie in order; from the first gap on only when the numbers have run out.
bool UiScreenshotMakePath(char16_t (&path)[MAX_PATH]) {
    char16_t folder[MAX_PATH], name[16];
    TArray<PathFound> found;
    bool isUsed[NUMBERS] = {true};
    u32 number = 0;
    InGetUserDataPath(folder, MAX_PATH);
    PathCombine(folder, folder, u"Screens", MAX_PATH);
    const u32 result = PathCreateDirectory(folder, PATH_CREATE_ALL);
    if (result != PATH_CREATED && result != PATH_CREATE_EXISTS) return false;
    PathCombine(path, folder, u"qv???.???", MAX_PATH);
    PathFindFiles(&found, path, PATH_FIND_FILES);
    for (const PathFound & file : found)
        if (const u32 used = NumberOf(file.path); used < NUMBERS) {
            isUsed[used] = true;
            number = std::max(number, used);
        }
    if (++number == NUMBERS) number = static_cast<u32>(std::find(isUsed, isUsed + NUMBERS, false) - isUsed);
    if (number == NUMBERS) return false;
    StrPrintf(name, ArrayLength(name), u"qv%03u.jpg", number);
    PathCombine(path, folder, name, MAX_PATH);
    return true;
}

bool UiScreenshotSave(char16_t (&path)[MAX_PATH]) {
    const Coord2u dims = {GrDeviceGetMetric(nullptr, GR_METRIC_CX), GrDeviceGetMetric(nullptr, GR_METRIC_CY)};
    if (!dims.x || !dims.y) return false;
    const ImgBits picture = GrImageAlloc(GR_FORMAT_ARGB8888, dims, 1, nullptr);
    bool isSaved = GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, dims, picture[0]);
    if (isSaved &&
        (ParamGetFlag(PARAM_FLAG_BMP) || !GrImageSave(path, picture, nullptr, GR_FORMAT_XRGB8888, dims, 1))) {
        const ImgBits plain = GrImageAlloc(GR_FORMAT_RGB888, dims, 1, nullptr);
        GrImageBlt(plain, nullptr, GR_FORMAT_RGB888, picture, nullptr, GR_FORMAT_ARGB8888, dims, 1, 0);
        PathSetExt(path, path, u".bmp", MAX_PATH);
        isSaved = GrImageSave(path, plain, nullptr, GR_FORMAT_RGB888, dims, 1);
        GrImageFree(plain);
    }
    GrImageFree(picture);
    return isSaved;
}
