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

// --- the best picture that the machine can do

static constexpr struct {
    UiSetting setting;
    u32 best;  // shadows may be better still
} BETTERED[] = {
    {UI_SETTING_TERRAIN, 3}, {UI_SETTING_REFLECTIONS, 3}, {UI_SETTING_SHADOWS, 3}, {UI_SETTING_TEXTURES, 0}};

static bool s_isWaiting, s_isUiHidden;
static u32 s_former[ArrayLength(BETTERED)];

void UiScreenshotBegin(bool keepUi) {
    if (s_isWaiting) return;
    s_isWaiting = true;
    s_isUiHidden = !keepUi;
    if (s_isUiHidden) {
        FrameShowUi(false);
        AvHide();
    }
    FrameShowCursor(false);
    ModelSuppressImpostors(true);
    for (u32 i = 0; i < ArrayLength(BETTERED); ++i) {
        const auto & [setting, best] = BETTERED[i];
        s_former[i] = UiSettingGet(setting);
        UiSettingApply(setting, setting == UI_SETTING_SHADOWS ? std::max(s_former[i], best) : best);
    }
    MapApplyTerrainPrefs();
}

static void GoBackToSettings() {
    if (s_isUiHidden) {
        FrameShowUi(true);
        AvShow();
    }
    FrameShowCursor(true);
    ModelSuppressImpostors(false);
    for (u32 i = 0; i < ArrayLength(BETTERED); ++i) UiSettingApply(BETTERED[i].setting, s_former[i]);
    MapApplyTerrainPrefs();
}

// --- on its way to the disk

static struct {
    char16_t path[MAX_PATH];
    Coord2u dims;
    ImgBits bits;
    HostThread * thread;  // null: there is none
    std::atomic<bool> isOver;
    bool isSaved;
} s_picture;

static u32 Save(void *) {
    auto & [path, dims, bits, thread, isOver, isSaved] = s_picture;
    isSaved = !ParamGetFlag(PARAM_FLAG_BMP) && GrImageSave(path, bits, nullptr, GR_FORMAT_XRGB8888, dims, 1);
    if (!isSaved) {
        const ImgBits plain = GrImageAlloc(GR_FORMAT_RGB888, dims, 1, nullptr);
        GrImageBlt(plain, nullptr, GR_FORMAT_RGB888, bits, nullptr, GR_FORMAT_ARGB8888, dims, 1, 0);
        PathSetExt(path, path, u".bmp", MAX_PATH);
        isSaved = GrImageSave(path, plain, nullptr, GR_FORMAT_RGB888, dims, 1);
        GrImageFree(plain);
    }
    GrImageFree(bits);
    isOver = true;
    return 0;
}

static void Tell() {
    constexpr TextId TEXT_SAVED{1862}, TEXT_FAILED{1863};
    if (s_picture.isSaved) return ChatPostFileNotice(TEXT_SAVED, s_picture.path);
    CommPostCodedText(CHAT_NOTICE, TextEncode(TEXT_FAILED));
}
void UiScreenshotTellAgain() {
    if (!s_picture.thread) Tell();  // else there will be another answer
}

static bool Begin() {
    s_picture.isSaved = false;
    s_picture.dims = {GrDeviceGetMetric(nullptr, GR_METRIC_CX), GrDeviceGetMetric(nullptr, GR_METRIC_CY)};
    const Coord2u dims = s_picture.dims;
    if (!dims.x || !dims.y || !UiScreenshotMakePath(s_picture.path)) return false;
    s_picture.bits = GrImageAlloc(GR_FORMAT_ARGB8888, dims, 1, nullptr);
    s_picture.isOver = false;
    if (GrDeviceCaptureFrame(nullptr, GR_FORMAT_ARGB8888, dims, s_picture.bits[0]))
        s_picture.thread = ThreadCreate(Save, nullptr, u"Screenshot");
    if (!s_picture.thread) GrImageFree(s_picture.bits);
    return s_picture.thread;
}

void UiScreenshotEnd() {
    if (!s_picture.thread) return;
    ExeThreadWaitAndClose(std::exchange(s_picture.thread, nullptr));
    Tell();
}

bool UiScreenshotCapture() {
    if (std::exchange(s_isWaiting, false)) {
        UiScreenshotEnd();
        if (!Begin()) Tell();
        GoBackToSettings();
    }
    if (s_picture.isOver) UiScreenshotEnd();
    return !s_picture.thread;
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
    TArray<PathFindResult> found;
    bool isUsed[NUMBERS] = {true};
    u32 number = 0;
    InGetUserDataPath(folder, MAX_PATH);
    PathCombine(folder, folder, u"Screens", MAX_PATH);
    const u32 result = PathCreateDirectory(folder, PATH_CREATE_ALL);
    if (result != PATH_CREATED && result != PATH_CREATE_EXISTS) return false;
    PathCombine(path, folder, u"qv???.???", MAX_PATH);
    PathFindFiles(&found, path, PATH_FIND_FILES);
    for (const PathFindResult & file : found)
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
