#include "qv/ui/uiroot.h"
#include "base/archive/filepath.h"
#include "base/os/system/ansi.h"
#include "base/os/system/appinfo.h"
#include "base/rtl/time.h"
#include "base/services/url.h"
#include "engine/event/event.h"
#include "engine/frame/input/frheld.h"
#include "engine/gr/core/grdev.h"
#include "engine/sound/sound.h"
#include "net/gamelib/gmterritory.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chcli.h"
#include "qv/chat/chat.h"
#include "qv/comm/comm.h"
#include "qv/const/constkey.h"
#include "qv/const/constskin.h"
#include "qv/const/consttime.h"
#include "qv/download/dn.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/param/param.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/shared/uiartframes.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uicontext.h"
#include "qv/ui/uidnstat.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uigame.h"
#include "qv/ui/uigraphs.h"
#include "qv/ui/uimessage.h"
#include "qv/ui/uiscreen.h"
#include "qv/ui/uitext.h"
#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>

void UiRootUpdate(f32 seconds) {
    constexpr f32 DEFAULT_FLUSH_MS = 16, MAX_FLUSH_MS = 100;
    DnUpdate();
    TextUpdate(static_cast<u32>(std::lround(seconds * 1000)));
    TextBufferRecycle();
    // The server can set any value.
    const f32 flushMs = MissionCliGetNamedValue(u"MsgQueueFlushMs", DEFAULT_FLUSH_MS);
    // At lower frame rates batching only adds delay, so everything is sent in the same frame.
    const bool isSlow = seconds * 1000 >= flushMs;
    GcMsgQueueFlush(flushMs > 0 && !isSlow ? static_cast<u32>(std::min(flushMs, MAX_FLUSH_MS)) : 0);
    SndUpdate();
}

namespace {

constexpr u32 KEY_F10 = 0x29;
constexpr f32 RATING_FADE_SECONDS = 0.25f;

// The age rating, which one territory requires every hour. It closes automatically.
class CRatingOverlay : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiRatingProc; }
    void OnCreate(FrameParam) override {
        constexpr u32 TIMER_HIDE = 0;
        constexpr f32 SHOWN_SECONDS = 3.5f;
        FrameSetTimer(Id(), TIMER_HIDE, SHOWN_SECONDS);
        FrameIgnoreMouse(Id());
    }
    void OnTimer(const FrameMsgTimer &) override {
        FrameFadeOpacity(Id(), 1, 0, RATING_FADE_SECONDS, FRAME_FADE_DESTROY);
    }
};

class CRoot : public UiCtlInstance {
public:
    void OnCreate(FrameParam) override;
    void OnDestroy() override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnTick(const FrameMsgTick & tick) override { UiRootUpdate(tick.rawSeconds); }

private:
    enum ChildCode : u32 {
        CHILD_GAME = 2,
        CHILD_EXIT,
        CHILD_RESTORE,
        CHILD_MINIMIZE,
        CHILD_RATING,
        CHILD_URL = 8,
        CHILD_NOTICE,
        CHILD_URL_TEXT,
    };
    enum Timer : u32 {
        TIMER_RATING,
        TIMER_PLAY_TIME,
    };

    void RegisterHandlers();
    void ListenToChat();
    void LogNotice(const ChatNotice & line) { LogText(line.channel, line.text); }
    template <class Line>
    void LogLine(const Line & line) {
        LogText(line.channel, ChatFormatLine(line));
    }
    void LogText(ChatChannel channel, const CodedChar * text) {
        if (m_isPlaying) ChatLogAppend(channel, text);
    }

    void OnWorldEntered();
    void OnWorldLeft();
    void OnPlayStateChanged(const PlayStateChanged & change);
    void OnKeyUp(const FrameMsgKeyUp & msg);
    void ToggleUi();
    void ShowUiForDialog() {
        if (m_isUiHidden) ToggleUi();
    }
    void CaptureScreenshot();
    void UpdateTextSize() { UiTextFitScreen(); }

    void StartRatingTimer() {
        constexpr f32 DELAY_SECONDS = 1;
        FrameSetTimer(Id(), TIMER_RATING, DELAY_SECONDS);
    }
    void StopRatingTimer() { FrameKillTimer(Id(), TIMER_RATING); }
    void ShowAgeRating();
    void PostPlayTime();

    void OnOpenUrlRequest(const UiOpenUrlRequest & request);
    void ShowMissingPageNotice();
    void OnUrlConfirmed();
    void OnUrlRefused() { FrameBroadcast(UrlRefused{m_url.c_str()}); }
    void LaunchUrl(const char * url);
    void ShowUrlAsText(const char * url);
    PrefFlag GetUrlWarningPref() const {
        return UiUrlIsWiki(m_url.c_str()) ? PREF_FLAG_WARN_ON_URL_LAUNCH_WIKI
                                          : PREF_FLAG_WARN_ON_URL_LAUNCH_GENERIC;
    }

    void ShowNotice(const AccountNoticeSet & notice);
    void AcceptNotice();
    void OnNoticeQuery(AccountNoticeQuery & query) { query.noticeId = m_noticeId; }

    void RestoreWindow();
    void Exit() { EventQuit(); }
    void Minimize() { HostWindowMinimize(GrDeviceGetWindow(GR_DEFAULT_DEVICE)); }

    std::string m_url;  // the last one that was requested
    u32 m_noticeId = 0;
    bool m_isPlaying = false;
    bool m_isScreenshotUnreported = false;  // taken while there was no chat to report it
    bool m_isUiHidden = ParamGetFlag(PARAM_FLAG_NO_UI) != 0;
    GrMode m_previousMode = GR_MODE_HIDDEN;  // GR_MODE_HIDDEN before the first frame
};

void OnWindowMoved(const EventHdr *, const void *) {
    UiAdaptToMonitor();
    if (GrDeviceGetMode(GR_DEFAULT_DEVICE) != GR_MODE_WINDOWED) return;
    PrefSetValue(PREF_VALUE_WINDOW_POS_X,
                 GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_WINDOW_X));
    PrefSetValue(PREF_VALUE_WINDOW_POS_Y,
                 GrDeviceGetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_WINDOW_Y));
}

void LoadSharedArt() {
    for (u32 i = 0; i < FRAME_CURSORS; ++i) {
        const SkinCursor & cursor = SKIN_CURSORS[i];
        FrameSetSystemCursorFile(static_cast<FrameCursor>(i), FilePath(cursor.art.file),
                                 {static_cast<i32>(cursor.hotSpot.x), static_cast<i32>(cursor.hotSpot.y)});
    }
    UiArtList icons(SKIN_MESSAGE);
    icons.Open();
    DlgMsgSetImageList(icons.Get());
    icons.Close();
}

// --- creation and destruction

void CRoot::OnCreate(FrameParam) {
    constexpr u32 TESTERS_FILE = 4;  // exists only in the testers' content
    constexpr UiChild CHILDREN[] = {
        {CHILD_EXIT, u"BtnExit", UiCaptionButtonProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_RESTORE, u"BtnRestore", UiCaptionButtonProc, TEXT_EMPTY,
         CTLBTN_STYLE_PLAIN | UI_CAPTION_RESTORE},
        {CHILD_MINIMIZE, u"BtnMin", UiCaptionButtonProc, TEXT_EMPTY,
         CTLBTN_STYLE_PLAIN | UI_CAPTION_MINIMIZE},
        {CHILD_GAME, u"Game", UiGameProc},
    };
    EventSetHandler(EVENT_WINDOW_MOVED, OnWindowMoved);
    OsSetAppInfo(FileExists(nullptr, TESTERS_FILE));
    LoadSharedArt();
    // These also work over modal dialogs: to capture an error, or to read a question in the other language.
    for (const u32 key : {CONST_KEY_SCREENSHOT, CONST_KEY_ALTERNATE_LANGUAGE})
        FrameRegisterKey(Id(), key, FRAME_KEY_PRIORITY | FRAME_KEY_ANY_MODIFIERS | FRAME_KEY_DURING_MODAL);
    FrameRegisterKey(Id(), 'H', FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT);
    FrameRegisterKey(Id(), KEY_F10, FRAME_KEY_PRIORITY | FRAME_KEY_SHIFT);
    DnStatSetAllowed(true);
    RegisterHandlers();
    ListenToChat();
    if (!CreateChildren(CHILDREN)) return;
    FrameSetDepth(Child(CHILD_GAME), FRAME_DEPTH_BELOW);
    FrameSubclass(Id(), UiRootKeysProc);
    FrameSetForm(Id(), u"UiRoot");
    UpdateTextSize();
}

void CRoot::OnDestroy() {
    EventRemoveHandler(EVENT_WINDOW_MOVED, OnWindowMoved);
    UiScreenshotFinish();
    ChatLogClose();
    UiGraphsClose();
}

void CRoot::RegisterHandlers() {
    Listen<PlayerControlGained>(&CRoot::OnWorldEntered);
    Listen<MarkerFocused>(&CRoot::OnWorldEntered);
    Listen<LeaveRequested>(&CRoot::OnWorldLeft);
    Listen<PlayEnded>(&CRoot::OnWorldLeft);
    Listen<PlayStateChanged>(&CRoot::OnPlayStateChanged);
    Listen<CharSelectEntered>(&CRoot::StartRatingTimer);
    Listen<LoginScreenEntered>(&CRoot::StopRatingTimer);
    Listen<UiOpenUrlRequest>(&CRoot::OnOpenUrlRequest);
    Listen<AccountNoticeSet>(&CRoot::ShowNotice);
    Listen<AccountNoticeQuery>(&CRoot::OnNoticeQuery);
    Listen<ModalOpened>(&CRoot::ShowUiForDialog);
    Listen<FrameMsgScreenSize>(&CRoot::UpdateTextSize);
    Handle<FrameMsgKeyUp>(&CRoot::OnKeyUp);
    Handle<FrameMsgAfterRender>(&CRoot::CaptureScreenshot);
    FrameSubscribe<FrameMsgTick>(Id());

    HandleChild(CHILD_EXIT, &CRoot::Exit);
    HandleChild(CHILD_RESTORE, &CRoot::RestoreWindow);
    HandleChild(CHILD_MINIMIZE, &CRoot::Minimize);
    HandleChild<DlgOk>(CHILD_URL, &CRoot::OnUrlConfirmed);
    HandleChild<DlgCancel>(CHILD_URL, &CRoot::OnUrlRefused);
    HandleChild<DlgOk>(CHILD_NOTICE, &CRoot::AcceptNotice);
}

// --- chat log: also records lines while no chat window is open

void CRoot::ListenToChat() {
    Listen<ChatNotice>(&CRoot::LogNotice);
    Listen<ChatAgentLine>(&CRoot::LogLine<ChatAgentLine>);
    Listen<ChatNamedLine>(&CRoot::LogLine<ChatNamedLine>);
    Listen<ChatPlayerLine>(&CRoot::LogLine<ChatPlayerLine>);
}

void CRoot::OnPlayStateChanged(const PlayStateChanged & change) {
    constexpr f32 FIRST_CHECK_SECONDS = 300;
    FrameKillTimer(Id(), TIMER_PLAY_TIME);
    const bool isPlaying = change.isPlaying || change.reserved;  // no sender sets `reserved` yet
    if (UiContext * context = UiContextGet(); context && isPlaying != m_isPlaying) {
        const u32 nowMs = TimeGetMs(), pauseMs = isPlaying ? nowMs - context->lastPlayEndMs : 0;
        context->playStartMs += pauseMs;
        context->lastPlayNoticeMs += pauseMs;
        context->lastPlayEndMs = nowMs;
    }
    m_isPlaying = isPlaying;
    if (!m_isPlaying) return;
    ChatLogOpen();
    FrameSetTimer(Id(), TIMER_PLAY_TIME, FIRST_CHECK_SECONDS);
}

// --- entering and leaving the world

void CRoot::OnWorldEntered() {
    FrameUnsubscribe<FrameMsgTick>(Id());  // the game view calls UiRootUpdate now
    if (std::exchange(m_isScreenshotUnreported, false)) UiScreenshotRepeatNotice();
    ChatLogSetReady(true);
}

void CRoot::OnWorldLeft() {
    ChatLogSetReady(false);
    PrefFlushNow();
    MissionCliOnLeave();
    FrameSubscribe<FrameMsgTick>(Id());
}

// --- keys

void CRoot::OnKeyDown(const FrameMsgKeyDown & msg) {
    switch (msg.key.key) {
    case KEY_F10: return UiGraphsToggle();  // with Shift
    case 'H': return ToggleUi();            // with Ctrl and Shift
    case CONST_KEY_ALTERNATE_LANGUAGE: return UiLanguageAlternateKeyDown();
    case CONST_KEY_SCREENSHOT: {
        const bool keepUi = !(msg.key.modifiers & FRAME_MODIFIER_SHIFT);
        UiScreenshotBegin(keepUi);
        FrameSubscribe<FrameMsgAfterRender>(Id());
        return;
    }
    }
}

void CRoot::OnKeyUp(const FrameMsgKeyUp & msg) {
    if (msg.key.key == CONST_KEY_ALTERNATE_LANGUAGE) UiLanguageAlternateKeyUp();
}

void CRoot::ToggleUi() {
    m_isUiHidden = !m_isUiHidden;
    FrameShowUi(!m_isUiHidden);
    m_isUiHidden ? AvHide() : AvShow();
}

void CRoot::CaptureScreenshot() {
    if (!UiScreenshotCapture()) return;
    FrameUnsubscribe<FrameMsgAfterRender>(Id());
    m_isScreenshotUnreported |= !m_isPlaying;
}

// --- the window

void CRoot::OnSize(const FrameMsgSize &) {
    const GrMode mode = GrDeviceGetMode(GR_DEFAULT_DEVICE);
    const u32 borderless = GrDeviceGetParam(GR_DEFAULT_DEVICE, mode, GR_METRIC_BORDERLESS);
    const u32 width = GrDeviceGetParam(GR_DEFAULT_DEVICE, mode, GR_METRIC_CX);
    const u32 height = GrDeviceGetParam(GR_DEFAULT_DEVICE, mode, GR_METRIC_CY);
    const bool isFullScreen = mode == GR_MODE_FULL_SCREEN;
    for (const u32 button : {CHILD_EXIT, CHILD_RESTORE, CHILD_MINIMIZE})
        FrameShow(Child(button), isFullScreen || borderless);
    if (!width || !height || mode == GR_MODE_HIDDEN) return;  // not the player's choice
    // The first mode is not saved, because a command-line switch may have set it for this run only.
    const GrMode previousMode = std::exchange(m_previousMode, mode);
    if (previousMode != GR_MODE_HIDDEN && previousMode != mode)
        PrefSetFlag(PREF_FLAG_WINDOWED, mode == GR_MODE_WINDOWED);
    if (!isFullScreen) PrefSetValue(PREF_VALUE_SCREEN_BORDERLESS, borderless);
    const HostMonitor primary = HostMonitorPrimary();
    const bool isOnPrimary = HostMonitorFromWindow(GrDeviceGetWindow(GR_DEFAULT_DEVICE)).id == primary.id;
    if (isFullScreen ? !isOnPrimary : borderless) return;  // the monitor's size, not the player's choice
    const bool isDesktopSize = isFullScreen && Coord2i{static_cast<i32>(width), static_cast<i32>(height)} ==
                                                   Coord2i{primary.rect.Width(), primary.rect.Height()};
    PrefSetValue(isFullScreen ? PREF_VALUE_SCREEN_SIZE_X : PREF_VALUE_WINDOW_SIZE_X,
                 isDesktopSize ? 0 : width);
    PrefSetValue(isFullScreen ? PREF_VALUE_SCREEN_SIZE_Y : PREF_VALUE_WINDOW_SIZE_Y,
                 isDesktopSize ? 0 : height);
}

void CRoot::RestoreWindow() {
    constexpr u32 WITH_BORDER = 0;
    if (GrDeviceGetMode(GR_DEFAULT_DEVICE) != GR_MODE_WINDOWED)
        return GrDeviceSetMode(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED);
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS, WITH_BORDER);
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_CX,
                     PrefGetValue(PREF_VALUE_WINDOW_SIZE_X));
    GrDeviceSetParam(GR_DEFAULT_DEVICE, GR_MODE_WINDOWED, GR_METRIC_CY,
                     PrefGetValue(PREF_VALUE_WINDOW_SIZE_Y));
}

// --- reminders

void CRoot::OnTimer(const FrameMsgTimer & timer) {
    timer.code == TIMER_RATING ? ShowAgeRating() : PostPlayTime();
}

void CRoot::ShowAgeRating() {
    constexpr f32 REPEAT_SECONDS = 3600;
    FrameSetTimer(Id(), TIMER_RATING, REPEAT_SECONDS);
    if (GcGetAccountTerritory() != TERRITORY_KOREA || !PrefGetFlag(PREF_FLAG_SHOW_RATING)) return;
    if (!Child(CHILD_RATING))
        FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_RATING, UiCtlInstanceProc<CRatingOverlay>, nullptr,
                    u"RatingKorea");
    FrameSetDepth(Child(CHILD_RATING), FRAME_DEPTH_ABOVE);
    FrameFadeOpacity(Child(CHILD_RATING), 0, 1, RATING_FADE_SECONDS, FRAME_FADE_FROM_SOURCE);
    FrameSetForm(Id(), u"UiRoot");
}

void CRoot::PostPlayTime() {
    constexpr f32 CHECK_SECONDS = 300;
    constexpr u32 MINUTE_MS = 60000, NOTICE_MINUTES = 60, LONG_PLAY_MINUTES = 120;
    constexpr TextId TEXT_PLAYED{31476}, TEXT_PLAYED_LONG{31477};
    FrameSetTimer(Id(), TIMER_PLAY_TIME, CHECK_SECONDS);
    UiContext * context = UiContextGet();
    const u32 nowMs = TimeGetMs();
    if (!context || nowMs - context->lastPlayNoticeMs < NOTICE_MINUTES * MINUTE_MS) return;
    context->lastPlayNoticeMs = nowMs;
    const u32 playedMinutes = (nowMs - context->playStartMs) / MINUTE_MS;
    CommPostCodedText(CHAT_SERVER,
                      TextEncode(playedMinutes > LONG_PLAY_MINUTES ? TEXT_PLAYED_LONG : TEXT_PLAYED,
                                 {{TEXT_CODED1, ConstTimeFormatElapsed(playedMinutes * 60)}}));
}

// --- web pages

// Whether the publisher has not set this web address yet (rtl/product.h).
bool IsPlaceholderUrl(std::string_view url) {
    constexpr std::string_view SCHEME = "https://";
    return url.substr(0, url.find_first_of("/?#", SCHEME.size())).ends_with(".invalid");
}

void CRoot::OnOpenUrlRequest(const UiOpenUrlRequest & request) {
    constexpr TextId TEXT_CONFIRM{68604}, TEXT_WIKI{69099}, TEXT_DO_NOT_ASK_AGAIN{68605};
    if (!VERIFY(request.url && *request.url)) return;
    m_url = request.url;
    if (IsPlaceholderUrl(request.url)) return ShowMissingPageNotice();
    if (!PrefGetFlag(GetUrlWarningPref())) return LaunchUrl(m_url.c_str());
    const CodedChar * text = TextEncode(TEXT_CONFIRM);
    if (UiUrlIsWiki(request.url)) text = TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_WIKI);
    const FrameId box = UiMessageCreate(
        Id(), CHILD_URL, DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_CHECK | DLGMSG_STYLE_WARNING,
        text);
    DlgMsgSetBtnText(box, DLGMSG_BTN_CHECK, TextEncode(TEXT_DO_NOT_ASK_AGAIN));
}

void CRoot::ShowMissingPageNotice() {
    constexpr TextId TEXT_NO_PAGE{68607}, TEXT_HELP_IN_GAME{68608};
    const CodedChar * text = TextEncode(TEXT_NO_PAGE);
    if (UiUrlIsWiki(m_url.c_str())) text = TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_HELP_IN_GAME);
    UiMessageCreate(Id(), CHILD_URL_TEXT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, text);
    OnUrlRefused();
}

void CRoot::OnUrlConfirmed() {
    if (DlgMsgIsChecked(Child(CHILD_URL))) PrefSetFlag(GetUrlWarningPref(), 0);
    LaunchUrl(std::string(m_url).c_str());
}

// For machines without a browser: the player may open the address on another one.
void CRoot::ShowUrlAsText(const char * url) {
    constexpr TextId TEXT_NO_BROWSER{68606};
    UiMessageCreate(Id(), CHILD_URL_TEXT, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_NO_BROWSER, {{TEXT_STR1, StrAnsiToWide(url).Data()}}));
}

// Minimises a full-screen game, because the browser would open behind it.
void CRoot::LaunchUrl(const char * url) {
    if (GrDeviceGetMode(GR_DEFAULT_DEVICE) == GR_MODE_FULL_SCREEN) Minimize();
    if (!UrlOpenString(url)) ShowUrlAsText(url);
    FrameBroadcast(UrlOpened{url});
}

// --- the notice that an account must accept

void CRoot::ShowNotice(const AccountNoticeSet & notice) {
    constexpr TextId TEXT_NOTICE{87737};
    m_noticeId = notice.noticeId;
    if (!m_noticeId) return;
    UiMessageCreate(Id(), CHILD_NOTICE, DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_NOTICE));
}

void CRoot::AcceptNotice() {
    constexpr u32 ACCEPTED_NOTICE = 1;
    m_noticeId = ACCEPTED_NOTICE;
    MissionCliResetChapterMasks();
    FrameBroadcast(LeaveRequested{.toCharSelect = true});
}

}  // namespace

void UiRootProc(const FrameMsg & msg) { UiCtlInstanceProc<CRoot>(msg); }
