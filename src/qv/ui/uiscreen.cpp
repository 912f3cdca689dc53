#include "qv/ui/uiscreen.h"
#include "base/os/exe/exethread.h"
#include "base/os/install/install.h"
#include "base/rtl/array.h"
#include "base/rtl/str.h"
#include "engine/frame/frame.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "qv/agentview/avapi.h"
#include "qv/chat/chat.h"
#include "qv/param/param.h"
#include "qv/ui/uisettings.h"
#include <algorithm>
#include <atomic>
#include <utility>

// --- best quality for one frame

static constexpr struct {
    UiSetting setting;
    u32 bestValue;  // of shadows: the minimum
} BEST_SETTINGS[] = {
    {UI_SETTING_TERRAIN, 3}, {UI_SETTING_REFLECTIONS, 3}, {UI_SETTING_SHADOWS, 3}, {UI_SETTING_TEXTURES, 0}};

static bool s_isCapturePending, s_isUiHidden;
static u32 s_previousValues[ArrayLength(BEST_SETTINGS)];

void UiScreenshotBegin(bool keepUi) {
    if (s_isCapturePending) return;
    s_isCapturePending = true;
    s_isUiHidden = !keepUi;
    if (s_isUiHidden) {
        FrameShowUi(false);
        AvHide();
    }
    FrameShowCursor(false);
    ModelSuppressImpostors(true);
    for (u32 i = 0; i < ArrayLength(BEST_SETTINGS); ++i) {
        const auto & [setting, bestValue] = BEST_SETTINGS[i];
        s_previousValues[i] = UiSettingGet(setting);
        UiSettingApply(setting,
                       setting == UI_SETTING_SHADOWS ? std::max(s_previousValues[i], bestValue) : bestValue);
    }
    MapApplyTerrainPrefs();
}

static void RestoreUiAndSettings() {
    if (s_isUiHidden) {
        FrameShowUi(true);
        AvShow();
    }
    FrameShowCursor(true);
    ModelSuppressImpostors(false);
    for (u32 i = 0; i < ArrayLength(BEST_SETTINGS); ++i)
        UiSettingApply(BEST_SETTINGS[i].setting, s_previousValues[i]);
    MapApplyTerrainPrefs();
}

// --- saving

static struct {
    char16_t path[MAX_PATH];
    Coord2u dims;
    ImgBits bits;
    HostThread * thread;  // null: nothing is being saved
    std::atomic<bool> isDone;
    bool isSaved;
} s_screenshot;

static constexpr u32 LEVEL_COUNT = 1;  // no mip levels

static u32 SaveScreenshot(void *) {
    auto & [path, dims, bits, thread, isDone, isSaved] = s_screenshot;
    isSaved = !ParamGetFlag(PARAM_FLAG_BMP) &&
              GrImageSave(path, bits, IMG_NO_PALETTE, GR_FORMAT_XRGB8888, dims, LEVEL_COUNT);
    if (!isSaved) {
        const ImgBits rgbBits = GrImageAlloc(GR_FORMAT_RGB888, dims, LEVEL_COUNT);
        GrImageBlt(rgbBits, IMG_NO_PALETTE, GR_FORMAT_RGB888, bits, IMG_NO_PALETTE, GR_FORMAT_ARGB8888, dims,
                   LEVEL_COUNT);
        PathSetExt(path, path, u".bmp", MAX_PATH);
        isSaved = GrImageSave(path, rgbBits, IMG_NO_PALETTE, GR_FORMAT_RGB888, dims, LEVEL_COUNT);
        GrImageFree(rgbBits);
    }
    GrImageFree(bits);
    isDone = true;
    return 0;
}

static void PostResultToChat() {
    constexpr TextId TEXT_SAVED{1862}, TEXT_FAILED{1863};
    if (s_screenshot.isSaved) return ChatPostFileNotice(TEXT_SAVED, s_screenshot.path);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_FAILED));
}
void UiScreenshotRepeatNotice() {
    if (!s_screenshot.thread) PostResultToChat();  // else UiScreenshotFinish posts the result
}

static bool CaptureAndStartSaving() {
    s_screenshot.isSaved = false;
    s_screenshot.dims = {GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CX),
                         GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_CY)};
    const Coord2u dims = s_screenshot.dims;
    if (!dims.x || !dims.y || !UiScreenshotMakePath(s_screenshot.path)) return false;
    s_screenshot.bits = GrImageAlloc(GR_FORMAT_ARGB8888, dims, LEVEL_COUNT);
    s_screenshot.isDone = false;
    if (GrDeviceCaptureFrame(GR_DEFAULT_DEVICE, GR_FORMAT_ARGB8888, dims, s_screenshot.bits[0]))
        s_screenshot.thread = ThreadCreate(SaveScreenshot, nullptr, u"Screenshot");
    if (!s_screenshot.thread) GrImageFree(s_screenshot.bits);
    return s_screenshot.thread;
}

void UiScreenshotFinish() {
    if (!s_screenshot.thread) return;
    ExeThreadWaitAndClose(std::exchange(s_screenshot.thread, nullptr));
    PostResultToChat();
}

bool UiScreenshotCapture() {
    if (std::exchange(s_isCapturePending, false)) {
        UiScreenshotFinish();
        if (!CaptureAndStartSaving()) PostResultToChat();
        RestoreUiAndSettings();
    }
    if (s_screenshot.isDone) UiScreenshotFinish();
    return !s_screenshot.thread;  // no screenshot is being saved
}

// --- the file

static constexpr u32 FILE_NUMBER_COUNT = 1000;

static u32 ReadFileNumber(const char16_t * path) {  // "qv012.jpg": 12; FILE_NUMBER_COUNT for another name
    constexpr u32 PREFIX_CHARS = 2, DIGIT_COUNT = 3;
    const char16_t * digits = PathGetFileName(path) + PREFIX_CHARS;
    u32 number = 0;
    for (u32 i = 0; i < DIGIT_COUNT; ++i) {
        if (digits[i] < '0' || digits[i] > '9') return FILE_NUMBER_COUNT;
        number = number * 10 + digits[i] - '0';
    }
    return number;
}

// Continues after the highest number, so that the files stay in order. Uses the first gap if no higher number is
// left.
bool UiScreenshotMakePath(char16_t (&path)[MAX_PATH]) {
    char16_t folder[MAX_PATH], name[16];
    TArray<PathFindResult> files;
    bool isUsed[FILE_NUMBER_COUNT] = {true};  // numbers start at 1
    u32 number = 0;
    InGetUserDataPath(folder, MAX_PATH);
    PathCombine(folder, folder, u"Screens", MAX_PATH);
    const u32 result = PathCreateDirectory(folder, PATH_CREATE_ALL);
    if (result != PATH_CREATED && result != PATH_CREATE_EXISTS) return false;
    PathCombine(path, folder, u"qv???.???", MAX_PATH);
    PathFindFiles(&files, path, PATH_FIND_FILES);
    for (const PathFindResult & file : files)
        if (const u32 usedNumber = ReadFileNumber(file.path); usedNumber < FILE_NUMBER_COUNT) {
            isUsed[usedNumber] = true;
            number = std::max(number, usedNumber);
        }
    if (++number == FILE_NUMBER_COUNT)
        number = static_cast<u32>(std::find(isUsed, isUsed + FILE_NUMBER_COUNT, false) - isUsed);
    if (number == FILE_NUMBER_COUNT) return false;
    StrPrintf(name, ArrayLength(name), u"qv%03u.jpg", number);
    PathCombine(path, folder, name, MAX_PATH);
    return true;
}
