// Start and end of the interface: opens the window, checks the GPU, and applies the player's settings.
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/product.h"
#include "base/rtl/str.h"
#include "base/services/url.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/event/event.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/map.h"
#include "engine/model/model.h"
#include "engine/model/post/postproc.h"
#include "host/device/device.h"
#include "qv/agentview/avapi.h"
#include "qv/alert/alert.h"
#include "qv/const/constemb.h"
#include "qv/const/constkey.h"
#include "qv/const/constskin.h"
#include "qv/download/dn.h"
#include "qv/lang/lang.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uicontext.h"
#include "qv/ui/uiroot.h"
#include "qv/ui/uisettings.h"
#include "qv/ui/uitext.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

static constexpr u32 FORMS_FILE = 96337;

static StartRecord s_startRecord;

const StartRecord & UiGetStartRecord() { return s_startRecord; }
void UiForgetPassword() { MemZero(s_startRecord.password, sizeof s_startRecord.password); }

enum HelpPage : u32 {  // URL_ID_... of base/services/url.h
    HELP_DISPLAY = 1,
    HELP_VIDEO_CARD = 2,
    HELP_DRIVER = 6,
};

static bool FailStart(const char * reason, HelpPage help) {
    AlertShow(reason, help);
    AlertSetFailed();
    EventQuit();
    return false;
}

static bool FailWithoutDriver() {
    const char * missingFeature = HostMissingDriverFeature();
    const std::string reason =
        std::string("The game cannot draw here: it needs a graphics driver with ") +
        (missingFeature ? missingFeature : "OpenGL 3.3 or later") +
        ". If it was updated just now, restart the machine first. Without such a card, "
        "start it by:\n\nLIBGL_ALWAYS_SOFTWARE=1 ./run";
    return FailStart(reason.c_str(), HELP_DISPLAY);
}

// --- the window ---------------------------------------------------------------------------------------

// Whether the primary monitor has a mode of this size, and with this refresh rate unless that is 0.
static bool HasDisplayMode(Coord2u size, u32 refreshRate = 0) {
    constexpr u32 MIN_COLOR_BITS = 24, FIRST_ADAPTER = 0;
    Coord2u modeSize;
    u32 colorBits, modeRate;
    for (u32 i = 0; GrDeviceGetDisplayMode(GR_INTERFACE_BEST, FIRST_ADAPTER, i, &modeSize.x, &modeSize.y,
                                           &colorBits, &modeRate);
         ++i)
        if (modeSize == size && colorBits >= MIN_COLOR_BITS && (!refreshRate || modeRate == refreshRate))
            return true;
    return false;
}

static void SetFullScreenMode(HGrDevice device, Coord2u size, u32 refreshRate) {
    GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_CX, size.x);
    GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_CY, size.y);
    GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE, refreshRate);
}

// The player's resolution and refresh rate if the monitor still supports them, else the desktop's.
static void RestoreFullScreenMode(HGrDevice device) {
    Coord2u size = {PrefGetValue(PREF_VALUE_SCREEN_SIZE_X), PrefGetValue(PREF_VALUE_SCREEN_SIZE_Y)};
    const u32 refreshRate = PrefGetValue(PREF_VALUE_REFRESH);
    const HostRect desktop = HostMonitorPrimary().rect;
    if (!HasDisplayMode(size)) size = {static_cast<u32>(desktop.Width()), static_cast<u32>(desktop.Height())};
    SetFullScreenMode(device, size, HasDisplayMode(size, refreshRate) ? refreshRate : 0);
}

static HostMonitor s_monitor;  // the one that shows the window

// The player's full-screen resolution belongs to the primary monitor. Other monitors use their own.
void UiAdaptToMonitor() {
    const HostMonitor monitor = HostMonitorFromWindow(GrDeviceGetWindow(GR_DEFAULT_DEVICE));
    const HostMonitor previous = std::exchange(s_monitor, monitor);
    // The same id may now belong to another monitor.
    const bool isSameMonitor = previous.id == monitor.id && previous.rect == monitor.rect;
    if (isSameMonitor && previous.refreshRate == monitor.refreshRate) return;
    if (!isSameMonitor) {
        if (monitor.id == HostMonitorPrimary().id)
            RestoreFullScreenMode(GR_DEFAULT_DEVICE);
        else
            SetFullScreenMode(
                GR_DEFAULT_DEVICE,
                {static_cast<u32>(monitor.rect.Width()), static_cast<u32>(monitor.rect.Height())}, 0);
    }
    UiUpdateFrameRateCap();
}

static void ApplyDeviceSettings(HGrDevice device) {
    constexpr Coord2u SAFE_SIZE = {800, 600};
    constexpr u32 COLOR_BITS = 24;
    s_monitor = HostMonitorPrimary();  // until the window is visible
    GrDeviceSetParam(device, GR_MODE_WINDOWED, GR_METRIC_WINDOW_X, PrefGetValue(PREF_VALUE_WINDOW_POS_X));
    GrDeviceSetParam(device, GR_MODE_WINDOWED, GR_METRIC_WINDOW_Y, PrefGetValue(PREF_VALUE_WINDOW_POS_Y));
    GrDeviceSetParam(device, GR_MODE_WINDOWED, GR_METRIC_CX, PrefGetValue(PREF_VALUE_WINDOW_SIZE_X));
    GrDeviceSetParam(device, GR_MODE_WINDOWED, GR_METRIC_CY, PrefGetValue(PREF_VALUE_WINDOW_SIZE_Y));
    if (s_startRecord.displayReset)
        SetFullScreenMode(device, SAFE_SIZE, 0);
    else
        RestoreFullScreenMode(device);
    GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_COLOR_DEPTH, COLOR_BITS);
    for (const UiSetting setting : {UI_SETTING_GAMMA, UI_SETTING_VERTICAL_SYNC, UI_SETTING_SAMPLES,
                                    UI_SETTING_SHADERS, UI_SETTING_FILTER})
        UiSettingRestore(setting);
    // Blends between mip levels, else the border between two levels is visible.
    for (const GrMode mode : {GR_MODE_WINDOWED, GR_MODE_FULL_SCREEN})
        GrDeviceSetParam(device, mode, GR_METRIC_MIP_LINEAR, 1);
    GrDeviceSetTitle(device, ProductGetName());
}

static bool OpenInMode(HGrDevice device, GrMode mode) {
    GrDeviceSetMode(device, mode);
    return GrDeviceValidate(device);
}

// Tries ever smaller full-screen modes, without multisampling.
static bool OpenWithFallbackMode(HGrDevice device) {
    constexpr struct {
        u32 width, height, colorBits;
    } FALLBACK_MODES[] = {{1024, 768, 32}, {1024, 768, 16}, {800, 600, 32}, {800, 600, 16}, {640, 480, 16}};
    UiSettingApply(UI_SETTING_SAMPLES, 0);
    GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_REFRESH_RATE, 0);
    for (const auto & [width, height, colorBits] : FALLBACK_MODES) {
        GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_CX, width);
        GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_CY, height);
        GrDeviceSetParam(device, GR_MODE_FULL_SCREEN, GR_METRIC_COLOR_DEPTH, colorBits);
        if (OpenInMode(device, GR_MODE_FULL_SCREEN)) return true;
    }
    return false;
}

static bool OpenWindow(HGrDevice device) {
    constexpr u32 BORDERLESS_FULL_SCREEN = 2;
    const bool isWindowed = PrefGetFlag(PREF_FLAG_WINDOWED) || ParamGetFlag(PARAM_FLAG_WINDOWED);
    ApplyDeviceSettings(device);
    if (PrefGetFlag(PREF_FLAG_WINDOWED_FULLSCREEN)) {  // stored by earlier versions
        PrefSetValue(PREF_VALUE_SCREEN_BORDERLESS, BORDERLESS_FULL_SCREEN);
        PrefSetFlag(PREF_FLAG_WINDOWED_FULLSCREEN, 0);
    }
    GrDeviceSetParam(device, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS,
                     PrefGetValue(PREF_VALUE_SCREEN_BORDERLESS));
    // Media centres only have a full screen.
    if ((ParamGetFlag(PARAM_FLAG_MCE) || !isWindowed) && OpenInMode(device, GR_MODE_FULL_SCREEN)) return true;
    return OpenInMode(device, GR_MODE_WINDOWED) || OpenWithFallbackMode(device);
}

// --- GPU ------------------------------------------------------------------------------------

struct GpuRange {
    u32 vendorId;
    u32 firstGpuId;
    u32 lastGpuId;
};

static bool IsGpuInRanges(const GpuRange * ranges, usize count, u32 vendorId, u32 gpuId) {
    return std::any_of(ranges, ranges + count, [&](const GpuRange & range) {
        return range.vendorId == vendorId && gpuId >= range.firstGpuId && gpuId <= range.lastGpuId;
    });
}

// Whether to warn the player: always for GPUs that cannot draw the game, only once for each slow or unknown card.
static bool CheckNewGpuNeedsWarning(u32 vendorId, u32 gpuId) {
    constexpr u32 ATI = 0x1002, NVIDIA = 0x10DE, INTEL = 0x8086, S3 = 0x5333;
    // vendor, first and last GPU
    constexpr GpuRange UNSUPPORTED[] = {{NVIDIA, 0x0020, 0x0020}, {NVIDIA, 0x0028, 0x002D},
                                        {NVIDIA, 0x002E, 0x002F}, {NVIDIA, 0x00A0, 0x00A0},
                                        {S3, 0x8A26, 0x8A26},     {S3, 0x8D04, 0x8D04}};
    constexpr GpuRange SLOW[] = {
        {ATI, 0x4337, 0x4337},    {ATI, 0x4C59, 0x4C5A},    {ATI, 0x4C57, 0x4C57},   {ATI, 0x5159, 0x515A},
        {ATI, 0x5144, 0x5144},    {ATI, 0x5157, 0x5157},    {INTEL, 0x7800, 0x7800}, {INTEL, 0x7120, 0x712A},
        {INTEL, 0x1132, 0x1132},  {INTEL, 0x2562, 0x2562},  {INTEL, 0x3582, 0x3582}, {INTEL, 0x2572, 0x2572},
        {NVIDIA, 0x0100, 0x010F}, {NVIDIA, 0x0110, 0x011F}, {NVIDIA, 0x0150, 0x015F}};
    if (!vendorId) return false;  // unknown hardware
    if (IsGpuInRanges(UNSUPPORTED, ArrayLength(UNSUPPORTED), vendorId, gpuId)) return true;
    if (gpuId == PrefGetValue(PREF_VALUE_LAST_DEVICE)) return false;
    PrefSetValue(PREF_VALUE_LAST_DEVICE, gpuId & 0xFFFF);
    return (vendorId != ATI && vendorId != NVIDIA && vendorId != INTEL) ||
           IsGpuInRanges(SLOW, ArrayLength(SLOW), vendorId, gpuId);
}

static bool ConfirmGpu(HGrDevice device) {  // false: the player does not want to continue with this GPU
    if (!CheckNewGpuNeedsWarning(GrDeviceGetMetric(device, GR_METRIC_PCI_VENDOR),
                                 GrDeviceGetMetric(device, GR_METRIC_PCI_DEVICE)))
        return true;
    HostWindowMinimize(GrDeviceGetWindow(device));
    if (!AlertAsk(ConstTextEmbGet(CONST_TEXT_CONTINUE), ConstTextEmbGet(CONST_TEXT_VIDEO_CARD),
                  HELP_VIDEO_CARD))
        return false;
    HostWindowRestore(GrDeviceGetWindow(device));
    return GrDeviceValidate(device);
}

static void OnDriverError(const EventHdr *, const void *) {
    LogMsg(LOG_ERROR, "Driver internal error encountered.");
    FailStart(ConstTextEmbGet(CONST_TEXT_DRIVER_ERROR), HELP_DRIVER);
}

// --- settings of the subsystems -----------------------------------------------------------------------

// Uses the first allowed language if the preferred one is not.
static void SetLanguageOrFallback(u32 preferred, UiLanguageUse use) {
    bool isSet = UiLanguageTrySet(preferred, use);
    for (u32 language = 0; !isSet && language < TEXT_LANGUAGE_COUNT; ++language)
        isSet = UiLanguageTrySet(language, use);
}

static void ApplyLanguages() {
    const u32 textLanguage = PrefGetValue(PREF_VALUE_LANGUAGE);
    const bool audioMatchesText = PrefGetFlag(PREF_FLAG_LANGUAGE_AUDIO_MATCH_TEXT) != 0;
    const u32 audioForText =
        LangIsAudioLanguage(textLanguage) ? textLanguage : LangAudioFromText(textLanguage);
    const u32 audioLanguage = audioMatchesText ? audioForText : PrefGetValue(PREF_VALUE_LANGUAGE_AUDIO);
    SetLanguageOrFallback(textLanguage, UI_LANGUAGE_TEXT);
    SetLanguageOrFallback(audioLanguage, UI_LANGUAGE_AUDIO);
    // Restores the preferences, because the preferred languages may be available again after the next release.
    PrefSetValue(PREF_VALUE_LANGUAGE, textLanguage);
    PrefSetValue(PREF_VALUE_LANGUAGE_AUDIO, audioLanguage);
}

static void ApplyWorldSettings() {
    if (s_startRecord.postProcess) PostProcessStart();
    UiSettingApply(UI_SETTING_REFLECTIONS, s_startRecord.reflections);
    UiSettingApply(UI_SETTING_TERRAIN, s_startRecord.terrainQuality);
    UiSettingApply(UI_SETTING_NO_LOD, s_startRecord.noLod != 0);
    UiSettingApply(UI_SETTING_SHADOWS, s_startRecord.shadowQuality);
    UiSettingApply(UI_SETTING_TEXTURES, s_startRecord.textureLod);
    UiSettingRestore(UI_SETTING_PLAYER_RESOLUTION);
    MapApplyTerrainPrefs();
    UiSettingRestore(UI_SETTING_CAMERA_FOV);
    UiSettingRestore(UI_SETTING_CAMERA_TURNING);
}

static void ApplySoundSettings() {
    UiSettingApply(UI_SETTING_VOLUME, s_startRecord.volMaster);
    UiSettingApply(UI_SETTING_VOLUME_MUSIC, s_startRecord.volMusic);
    UiSettingApply(UI_SETTING_VOLUME_BACKGROUND, s_startRecord.volBackground);
    UiSettingApply(UI_SETTING_VOLUME_EFFECTS, s_startRecord.volEffect);
    UiSettingApply(UI_SETTING_VOLUME_DIALOG, s_startRecord.volDialog);
    UiSettingApply(UI_SETTING_VOLUME_UI, s_startRecord.volUi);
    UiSettingApply(UI_SETTING_SOUND_QUALITY, s_startRecord.soundQuality);
    UiSettingApply(UI_SETTING_SOUND_STEREO, s_startRecord.soundOptimizeStereo);
    UiSettingApply(UI_SETTING_SOUND_HARDWARE, s_startRecord.soundHardware3d);
    UiSettingApply(UI_SETTING_SOUND_REVERB, s_startRecord.soundEax);
    UiSettingApply(UI_SETTING_SOUND_IN_BACKGROUND, s_startRecord.soundGlobalFocus);
}

static void RegisterFontsAndStyles() {
    const FilePath bullet(SKIN_TEXT_BULLET.file);
    UiTextRegisterFonts();
    UiTextRegisterStyles();
    CtlTextMlSetBulletArt({.filename = bullet,
                           .artSize = {16, 16},
                           .viewPosition = {0, 0},
                           .viewSize = {16, 16},
                           .offset = {0, 3}});
}

// --- start and end ------------------------------------------------------------------------------------

// The host layer also works without a display, but then nobody sees the game. Only an explicit SDL_VIDEODRIVER allows
// it.
static bool HasDisplay() {
    const char * driver = std::getenv("SDL_VIDEODRIVER");
    if ((driver && *driver) || HostScreenExists()) return true;
    std::fputs(
        PRODUCT_NAME
        " needs a display: start it in a desktop session or with DISPLAY set, or without a window with "
        "SDL_VIDEODRIVER=offscreen.\n",
        stderr);
    AlertSetFailed();
    EventQuit();
    return false;
}

bool UiInitialize(const StartRecord & record) {
    UiContextCreate();
    s_startRecord = record;
    if (!FileExists(nullptr, FORMS_FILE)) {
        AlertStartupError("Some of the game's content is missing or damaged.\n\nDelete Qv.dat beside the "
                          "program, and start the game again: it then downloads its content again.");
        EventQuit();
        return false;
    }
    if (!HasDisplay()) return false;
    const HandleOwner<HGrDevice> device = GrDeviceCreate(GR_INTERFACE_BEST);
    if (device) GrDeviceSetDefault(device);
    if (!device || !OpenWindow(device)) return FailWithoutDriver();
    if (!ConfirmGpu(device)) {
        EventQuit();
        return false;
    }
    UiAdaptToMonitor();
    HostWindowSetMinSize(GrDeviceGetWindow(device), 800, 600);  // the game's windows do not fit into less
    EventSetHandler(EVENT_DEVICE_RESET_REQUESTED, OnDriverError);
    constexpr u32 SHADERS = GR_CAP_VERTEX_SHADERS | GR_CAP_VERTEX_SHADER_1_1 | GR_CAP_PIXEL_SHADER_1_1;
    if (ParamGetFlag(PARAM_FLAG_NO_SHADERS)) GrDeviceDisableCaps(device, SHADERS);

    FrameInit(device);
    UiLanguageInitText();
    GrTextureRegisterDownloads(DnCanDownload);
    ApplyLanguages();
    if (ParamGetFlag(PARAM_FLAG_NO_UI)) {
        FrameShowUi(false);
        AvHide();
    }
    FrameSetKeyRemap(OS_KEYS, ConstKeyGetDefaultMap());
    ApplyWorldSettings();
    ApplySoundSettings();
    RegisterFontsAndStyles();
    UiTextFitScreen();
    FrameLoadForms(FilePath(FORMS_FILE));
    return true;
}

void UiCreateRoot() {
    FrameCreate(FRAME_ROOT, FRAME_STYLE_NONE, 0, UiRootProc, nullptr, u"Root");
    FrameSetForm(FRAME_ROOT, u"SCREEN");
}

void UiShutdown() {
    if (!UiContextGet()) return;
    CtlTextMlSetBulletArt({});
    EventRemoveHandler(EVENT_DEVICE_RESET_REQUESTED, OnDriverError);
    PostProcessStop();
    FrameShutdown();
    UiContextDestroy();
    UiForgetPassword();
}

// --- frame rate ---------------------------------------------------------------------------------------

// The settings cap the requested rate. Vertical sync needs no second limit, except for a minimised window.
u32 UiCalcFrameRate(u32 requestedRate) {
    constexpr u32 MAX_RATE = 400, MIN_RATE = 15, DEFAULT_REFRESH_RATE = 60;
    enum {
        LIMIT_30 = 1,
        LIMIT_60,
        LIMIT_REFRESH
    };
    const bool hasDevice = GrDeviceIsCreated();
    const u32 reportedRate =
        hasDevice ? GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_DESKTOP_REFRESH_RATE) : 0;
    const u32 refreshRate = reportedRate ? reportedRate : DEFAULT_REFRESH_RATE;
    const bool isMinimized = hasDevice && HostWindowIsMinimized(GrDeviceGetWindow(GR_DEFAULT_DEVICE));
    // Only an inactive window requests a rate.
    u32 rate = isMinimized ? MIN_RATE : requestedRate ? requestedRate : MAX_RATE;
    if (const u32 cap = ParamGetValue(PARAM_VALUE_FPS))
        rate = std::min(rate, cap);
    else if (const i32 limit = PrefGetEnum(PREF_ENUM_FPS_LIMIT))
        rate = std::min(rate, limit == LIMIT_30 ? 30 : limit == LIMIT_60 ? 60 : refreshRate);
    rate = std::clamp(rate, MIN_RATE, MAX_RATE);
    const bool isLimitedBySync =
        hasDevice && GrDeviceGetMetric(GR_DEFAULT_DEVICE, GR_METRIC_VERTICAL_SYNC) && rate >= refreshRate;
    return isLimitedBySync ? 0 : rate;  // 0: no limit
}

void UiSetFrameRateLimit(u32 framesPerSecond) { EventSetFrameRateLimit(UiCalcFrameRate(framesPerSecond)); }
