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
    constexpr f32 FLUSH_MS = 16, LONGEST_FLUSH_MS = 100;
    DnUpdate();
    TextUpdate(static_cast<u32>(std::lround(seconds * 1000)));
    TextBufferRecycle();
    const f32 flushMs = MissionCliGetNamedValue(u"MsgQueueFlushMs", FLUSH_MS);  // a server may name any
    // With fewer pictures than that there is nothing to collect: what he asks for leaves in the same one.
    const bool isSlow = seconds * 1000 >= flushMs;
    GcMsgQueueFlush(flushMs > 0 && !isSlow ? static_cast<u32>(std::min(flushMs, LONGEST_FLUSH_MS)) : 0);
    SndUpdate();
}

namespace {

constexpr u32 KEY_F10 = 0x29;

// The notice of who may play this, which one territory asks for every hour: it comes and goes by itself.
class CRating : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiRatingProc; }
    void OnCreate(FrameParam) override {
        constexpr f32 SHOWN_SECONDS = 3.5f;
        FrameSetTimer(Id(), 0, SHOWN_SECONDS);
        FrameIgnoreMouse(Id());
    }
    void OnTimer(const FrameMsgTimer &) override { FrameFadeOpacity(Id(), 1, 0, 0.25f, FRAME_FADE_DESTROY); }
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
        CHILD_PAGE = 8,
        CHILD_NOTICE,
        CHILD_ADDRESS,
    };
    enum Timer : u32 {
        TIMER_RATING,
        TIMER_PLAYED,
    };

    void ListenToScreens();
    void ListenToChat();
    void LogNotice(const ChatNotice & line) { Log(line.channel, line.text); }
    template <class Line>
    void LogLine(const Line & line) {
        Log(line.channel, ChatGetLine(line));
    }
    void Log(ChatChannel channel, const CodedChar * text) {
        if (m_isPlaying) ChatLogAppend(channel, text);
    }

    void BeginGame();
    void EndGame();
    void OnPlayStateChanged(const PlayStateChanged & reset);
    void OnKeyUp(const FrameMsgKeyUp & msg);
    void ToggleUi();
    void ShowWhatIsAsked() {
        if (m_isUiHidden) ToggleUi();
    }
    void Capture();
    void ScaleToScreen() { UiTextFitScreen(); }

    void ShowRatingSoon() { FrameSetTimer(Id(), TIMER_RATING, 1); }
    void ShowNoRating() { FrameKillTimer(Id(), TIMER_RATING); }
    void ShowRating();
    void TellPlayed();

    void AskPage(const UiOpenUrlRequest & page);
    void OpenPage();
    void RefusePage() { FrameBroadcast(UrlRefused{m_page.c_str()}); }
    void LaunchPage(const char * url);
    void ShowAddress(const char * url);
    PrefFlag PageWarning() const {
        return UiUrlIsWiki(m_page.c_str()) ? PREF_FLAG_WARN_ON_URL_LAUNCH_WIKI
                                           : PREF_FLAG_WARN_ON_URL_LAUNCH_GENERIC;
    }

    void ShowNotice(const AccountNoticeSet & notice);
    void AcceptNotice();
    void TellNotice(AccountNoticeQuery & ask) { ask.value = m_notice; }

    void LeaveFullScreen();
    void Exit() { EventQuit(); }
    void Minimize() { HostWindowMinimize(GrDeviceGetWindow(nullptr)); }

    std::string m_page;  // that the player is asked about
    u32 m_notice = 0;
    bool m_isPlaying = false;
    bool m_isPictureUnheard = false;  // it was taken where there is no chat
    bool m_isUiHidden = ParamGetFlag(PARAM_FLAG_NO_UI) != 0;
    GrMode m_mode = GR_MODE_HIDDEN;  // of the last picture; hidden: there was none
};

void OnWindowMoved(const EventHdr *, const void *) {
    UiFitMonitor();
    if (GrDeviceGetMode(nullptr) != GR_MODE_WINDOWED) return;
    PrefSetValue(PREF_VALUE_WINDOW_POS_X, GrDeviceGetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_WINDOW_X));
    PrefSetValue(PREF_VALUE_WINDOW_POS_Y, GrDeviceGetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_WINDOW_Y));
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

// --- life

void CRoot::OnCreate(FrameParam) {
    constexpr u32 FILE_OF_TESTERS = 4;
    constexpr UiChild CHILDREN[] = {
        {CHILD_EXIT, u"BtnExit", UiCaptionButtonProc, TEXT_EMPTY, CTLBTN_STYLE_PLAIN},
        {CHILD_RESTORE, u"BtnRestore", UiCaptionButtonProc, TEXT_EMPTY,
         CTLBTN_STYLE_PLAIN | UI_CAPTION_RESTORE},
        {CHILD_MINIMIZE, u"BtnMin", UiCaptionButtonProc, TEXT_EMPTY,
         CTLBTN_STYLE_PLAIN | UI_CAPTION_MINIMIZE},
        {CHILD_GAME, u"Game", UiGameProc},
    };
    EventSetHandler(EVENT_WINDOW_MOVED, OnWindowMoved);
    OsSetAppInfo(FileExists(nullptr, FILE_OF_TESTERS));
    LoadSharedArt();
    // A question that one has not understood, or an error, is what these two are for.
    for (const u32 key : {CONST_KEY_SCREENSHOT, CONST_KEY_ALTERNATE_LANGUAGE})
        FrameRegisterKey(Id(), key, FRAME_KEY_PRIORITY | FRAME_KEY_ANY_MODIFIERS | FRAME_KEY_DURING_MODAL);
    FrameRegisterKey(Id(), 'H', FRAME_KEY_PRIORITY | FRAME_KEY_CTRL | FRAME_KEY_SHIFT);
    FrameRegisterKey(Id(), KEY_F10, FRAME_KEY_PRIORITY | FRAME_KEY_SHIFT);
    DnStatSetAllowed(true);
    ListenToScreens();
    ListenToChat();
    if (!CreateChildren(CHILDREN)) return;
    FrameSetDepth(Child(CHILD_GAME), -1);
    FrameSubclass(Id(), UiRootKeysProc);
    FrameSetForm(Id(), u"UiRoot");
    ScaleToScreen();
}

void CRoot::OnDestroy() {
    EventRemoveHandler(EVENT_WINDOW_MOVED, OnWindowMoved);
    UiScreenshotEnd();
    ChatLogClose();
    UiGraphsClose();
}

void CRoot::ListenToScreens() {
    Listen<PlayerControlGained>(&CRoot::BeginGame);
    Listen<MarkerFocused>(&CRoot::BeginGame);
    Listen<LeaveRequested>(&CRoot::EndGame);
    Listen<PlayEnded>(&CRoot::EndGame);
    Listen<PlayStateChanged>(&CRoot::OnPlayStateChanged);
    Listen<CharSelectEntered>(&CRoot::ShowRatingSoon);
    Listen<LoginScreenEntered>(&CRoot::ShowNoRating);
    Listen<UiOpenUrlRequest>(&CRoot::AskPage);
    Listen<AccountNoticeSet>(&CRoot::ShowNotice);
    Listen<AccountNoticeQuery>(&CRoot::TellNotice);
    Listen<ModalOpened>(&CRoot::ShowWhatIsAsked);
    Listen<FrameMsgScreenSize>(&CRoot::ScaleToScreen);
    Handle<FrameMsgKeyUp>(&CRoot::OnKeyUp);
    Handle<FrameMsgAfterRender>(&CRoot::Capture);
    FrameSubscribe<FrameMsgTick>(Id());

    When(CHILD_EXIT, &CRoot::Exit);
    When(CHILD_RESTORE, &CRoot::LeaveFullScreen);
    When(CHILD_MINIMIZE, &CRoot::Minimize);
    When<DlgOk>(CHILD_PAGE, &CRoot::OpenPage);
    When<DlgCancel>(CHILD_PAGE, &CRoot::RefusePage);
    When<DlgOk>(CHILD_NOTICE, &CRoot::AcceptNotice);
}

// --- the chat's log, which also holds what comes while no window shows it

void CRoot::ListenToChat() {
    Listen<ChatNotice>(&CRoot::LogNotice);
    Listen<ChatAgentLine>(&CRoot::LogLine<ChatAgentLine>);
    Listen<ChatNamedLine>(&CRoot::LogLine<ChatNamedLine>);
    Listen<ChatPlayerLine>(&CRoot::LogLine<ChatPlayerLine>);
}

void CRoot::OnPlayStateChanged(const PlayStateChanged & reset) {
    constexpr f32 PLAYED_SECONDS = 300;
    FrameKillTimer(Id(), TIMER_PLAYED);
    const bool isPlaying = reset.isPlaying || reset.value;
    if (UiContext * context = UiContextGet(); context && isPlaying != m_isPlaying) {
        const u32 now = TimeGetMs(), pause = isPlaying ? now - context->stoppedMs : 0;
        context->startMs += pause;
        context->noticeMs += pause;
        context->stoppedMs = now;
    }
    m_isPlaying = isPlaying;
    if (!m_isPlaying) return;
    ChatLogOpen();
    FrameSetTimer(Id(), TIMER_PLAYED, PLAYED_SECONDS);
}

// --- in and out of the world: there the game view does each frame's work

void CRoot::BeginGame() {
    FrameUnsubscribe<FrameMsgTick>(Id());
    if (std::exchange(m_isPictureUnheard, false)) UiScreenshotTellAgain();
    ChatLogSetReady(true);
}

void CRoot::EndGame() {
    ChatLogSetReady(false);
    PrefFlushNow();
    MissionCliOnLeave();
    FrameSubscribe<FrameMsgTick>(Id());
}

// --- keys

void CRoot::OnKeyDown(const FrameMsgKeyDown & msg) {
    switch (msg.key.key) {
    case KEY_F10: return UiGraphsToggle();
    case 'H': return ToggleUi();
    case CONST_KEY_ALTERNATE_LANGUAGE: return UiLanguageAlternateKeyDown();
    case CONST_KEY_SCREENSHOT:
        UiScreenshotBegin(!(msg.key.modifiers & FRAME_MODIFIER_SHIFT));
        FrameSubscribe<FrameMsgAfterRender>(Id());
        return;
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

void CRoot::Capture() {
    if (!UiScreenshotCapture()) return;
    FrameUnsubscribe<FrameMsgAfterRender>(Id());
    m_isPictureUnheard |= !m_isPlaying;
}

// --- the window

void CRoot::OnSize(const FrameMsgSize &) {
    const GrMode mode = GrDeviceGetMode(nullptr);
    const u32 borderless = GrDeviceGetParam(nullptr, mode, GR_METRIC_BORDERLESS);
    const u32 width = GrDeviceGetParam(nullptr, mode, GR_METRIC_CX);
    const u32 height = GrDeviceGetParam(nullptr, mode, GR_METRIC_CY);
    const bool isFull = mode == GR_MODE_FULL_SCREEN;
    for (const u32 button : {CHILD_EXIT, CHILD_RESTORE, CHILD_MINIMIZE})
        FrameShow(Child(button), isFull || borderless);
    if (!width || !height || mode == GR_MODE_HIDDEN) return;  // nothing that the player has chosen
    // The first mode may have been that of a switch, for this time.
    const GrMode previous = std::exchange(m_mode, mode);
    if (previous != GR_MODE_HIDDEN && previous != mode)
        PrefSetFlag(PREF_FLAG_WINDOWED, mode == GR_MODE_WINDOWED);
    if (!isFull) PrefSetValue(PREF_VALUE_SCREEN_BORDERLESS, borderless);
    const HostMonitor first = HostMonitorPrimary();
    const bool isOnFirst = HostMonitorFromWindow(GrDeviceGetWindow(nullptr)).id == first.id;
    if (isFull ? !isOnFirst : borderless) return;  // as large as the monitor: no size that he has given it
    const bool isDesktops = isFull && Coord2i{static_cast<i32>(width), static_cast<i32>(height)} ==
                                          Coord2i{first.rect.Width(), first.rect.Height()};
    PrefSetValue(isFull ? PREF_VALUE_SCREEN_SIZE_X : PREF_VALUE_WINDOW_SIZE_X, isDesktops ? 0 : width);
    PrefSetValue(isFull ? PREF_VALUE_SCREEN_SIZE_Y : PREF_VALUE_WINDOW_SIZE_Y, isDesktops ? 0 : height);
}

void CRoot::LeaveFullScreen() {
    if (GrDeviceGetMode(nullptr) == GR_MODE_WINDOWED)
        GrDeviceSetParam(nullptr, GR_MODE_WINDOWED, GR_METRIC_BORDERLESS, 0);
    else
        GrDeviceSetMode(nullptr, GR_MODE_WINDOWED);
}

// --- reminders

void CRoot::OnTimer(const FrameMsgTimer & timer) { timer.code == TIMER_RATING ? ShowRating() : TellPlayed(); }

void CRoot::ShowRating() {
    constexpr f32 AGAIN_SECONDS = 3600;
    FrameSetTimer(Id(), TIMER_RATING, AGAIN_SECONDS);
    if (GcGetAccountTerritory() != TERRITORY_KOREA || !PrefGetFlag(PREF_FLAG_SHOW_RATING)) return;
    if (!Child(CHILD_RATING))
        FrameCreate(Id(), FRAME_STYLE_POPUP, CHILD_RATING, UiCtlInstanceProc<CRating>, nullptr,
                    u"RatingKorea");
    FrameSetDepth(Child(CHILD_RATING), 1);
    FrameFadeOpacity(Child(CHILD_RATING), 0, 1, 0.25f, FRAME_FADE_FROM_SOURCE);
    FrameSetForm(Id(), u"UiRoot");
}

void CRoot::TellPlayed() {
    constexpr f32 AGAIN_SECONDS = 300;
    constexpr u32 MINUTE_MS = 60000, NOTICE_MINUTES = 60, LONG_MINUTES = 120;
    constexpr TextId TEXT_PLAYED{31476}, TEXT_PLAYED_LONG{31477};
    FrameSetTimer(Id(), TIMER_PLAYED, AGAIN_SECONDS);
    UiContext * context = UiContextGet();
    const u32 now = TimeGetMs();
    if (!context || now - context->noticeMs < NOTICE_MINUTES * MINUTE_MS) return;
    context->noticeMs = now;
    const u32 played = (now - context->startMs) / MINUTE_MS;
    CommPostCodedText(CHAT_SERVER, TextEncode(played > LONG_MINUTES ? TEXT_PLAYED_LONG : TEXT_PLAYED,
                                              {{TEXT_CODED1, ConstTimeFormatElapsed(played * 60)}}));
}

// --- pages of the web

// The game's maker has no such site yet (rtl/product.h).
bool IsUnwritten(std::string_view url) {
    constexpr std::string_view SCHEME = "https://";
    return url.substr(0, url.find_first_of("/?#", SCHEME.size())).ends_with(".invalid");
}

void CRoot::AskPage(const UiOpenUrlRequest & page) {
    constexpr TextId TEXT_ASK{68604}, TEXT_WIKI{69099}, TEXT_NOT_WRITTEN{68607}, TEXT_NOT_AGAIN{68605};
    if (!VERIFY(page.url && *page.url)) return;
    m_page = page.url;
    if (!PrefGetFlag(PageWarning())) return LaunchPage(m_page.c_str());
    const CodedChar * text = TextEncode(TEXT_ASK);
    if (IsUnwritten(page.url))
        text = TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_NOT_WRITTEN);
    else if (UiUrlIsWiki(page.url))
        text = TextAppend(TextAppend(text, TEXT_PARAGRAPH), TEXT_WIKI);
    const FrameId box = UiMessageCreate(
        Id(), CHILD_PAGE, DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_CHECK | DLGMSG_STYLE_WARNING,
        text);
    DlgMsgSetBtnText(box, DLGMSG_BTN_CHECK, TextEncode(TEXT_NOT_AGAIN));
}

void CRoot::OpenPage() {
    if (DlgMsgIsChecked(Child(CHILD_PAGE))) PrefSetFlag(PageWarning(), 0);
    LaunchPage(std::string(m_page).c_str());
}

// No program here shows pages of the web: he may have another machine.
void CRoot::ShowAddress(const char * url) {
    constexpr TextId TEXT_NO_BROWSER{68606};
    UiMessageCreate(Id(), CHILD_ADDRESS, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_NO_BROWSER, {{TEXT_STR1, StrAnsiToWide(url).Data()}}));
}

// The browser would open behind a full screen.
void CRoot::LaunchPage(const char * url) {
    if (GrDeviceGetMode(nullptr) == GR_MODE_FULL_SCREEN) Minimize();
    if (!UrlOpenString(url)) ShowAddress(url);
    FrameBroadcast(UrlOpened{url});
}

// --- what an account must know before it goes on

void CRoot::ShowNotice(const AccountNoticeSet & notice) {
    constexpr TextId TEXT_NOTICE{87737};
    m_notice = notice.value;
    if (!m_notice) return;
    UiMessageCreate(Id(), CHILD_NOTICE, DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL | DLGMSG_STYLE_NOTICE,
                    TextEncode(TEXT_NOTICE));
}

void CRoot::AcceptNotice() {
    m_notice = 1;
    MissionCliResetChapterMasks();
    FrameBroadcast(LeaveRequested{true});
}

}  // namespace

void UiRootProc(const FrameMsg & msg) { UiCtlInstanceProc<CRoot>(msg); }
