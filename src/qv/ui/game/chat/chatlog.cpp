#include "qv/ui/game/chat/chatlog.h"
#include "base/rtl/time.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/agentview/avapi.h"
#include "qv/chat/chat.h"
#include "qv/const/consttime.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/chat/chatmarkup.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <string>

constexpr u32 CHILD_VIEW = 0;

namespace {

struct Line {
    FrameId frame = FRAME_NONE;
    ChatChannel channel = CHAT_ALL;
    u64 time = 0;
    TextBuffer text;
    bool isOld = false;  // its time is over
    bool isEmpty = false;
    std::vector<ChatTemplate> templates;
};

class CChatLog final : public UiCtlInstance {
public:
    void SetOpen(bool isOpen);

private:
    void OnCreate(FrameParam) override;
    void OnText(const FrameMsgDecodedText & text) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnLanguage(const FrameMsgLanguage &) override { AskKinds(); }

    void AskKinds();
    void Add(ChatChannel channel, const CodedChar * text, u64 time, bool isOld);
    u32 TakeLine();
    void Write(Line * line);
    void Show(const Line & line);
    void ShowAll() {
        for (const Line & line : m_lines) Show(line);
    }
    void RefreshAll() {
        for (const Line & line : m_lines) CtlTextMlRefresh(line.frame);
    }

    void OnNotice(const ChatNotice & notice) { AddNow(notice.channel, notice.text); }
    template <class Event>
    void OnLine(const Event & line) {
        AddNow(line.channel, ChatGetLine(line));
    }
    void AddNow(ChatChannel channel, const CodedChar * text) { Add(channel, text, TimeGetRealTime(), false); }
    void OnPref(const PrefMsgFlag & pref);

    void OnItem(const ItemNotified & notify);
    void OnPageSize(const ViewChanged & change);
    void Rewrite(Line * line, TArray<char16_t> * text);
    void OnLink(const Line & line, const LinkClicked & clicked);

    std::vector<Line> m_lines;  // by the code of their items, which is that of their timers, too
    u32 m_oldest = 0;           // once there are as many as it keeps
    bool m_isOpen = false;
    std::u16string m_kinds[TEMPLATE_NONE];
};

}  // namespace

// Closed, there is nothing between the names that the pointer could meet.
static void ViewProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlViewProc;
    else if (msg.id == FrameMsgHitTest::ID && !FrameGetUserData(msg.frame))
        msg.Data<FrameMsgHitTest>().element = FRAME_ELEMENT_NONE;
    else
        FrameCallBaseProc(msg);
}

static f32 LineGap() {  // signs that fill their whole square want more air
    constexpr f32 USUAL = 2, WIDE = 6;
    switch (TextGetLanguage()) {
    case TEXT_KOREAN:
    case TEXT_CHINESE_TRADITIONAL:
    case TEXT_CHINESE_SIMPLIFIED:
    case TEXT_JAPANESE: return WIDE;
    default: return USUAL;
    }
}

// The world behind the letters may be as light as they are, and full of lines.
static void DrawVeil(FrameId line, const FrameMsgDraw & draw) {
    constexpr u32 VEIL = 0xA0000000;
    constexpr f32 BESIDE = 3;
    if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
    if (const f32 width = FrameCalcSize(line, {draw.size.x, 0}).x; width > 0)
        FrameContentAddColor(line, {-BESIDE, draw.outer.y0, width + BESIDE, draw.outer.y1}, VEIL,
                             FRAME_LAYER_BACKGROUND);
}

static void LineProc(const FrameMsg & msg) {
    if (msg.Is<FrameMsgMoved>()) FrameSetUserData(msg.frame, TimeGetMs());
    if (msg.Is<FrameMsgDraw>()) DrawVeil(msg.frame, msg.Data<FrameMsgDraw>());
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextMlProc;
    else if (msg.id == FrameMsgInsets::ID)
        msg.Data<FrameMsgInsets>().insets = {0, LineGap(), 0, 0};
    else
        FrameCallBaseProc(msg);
}

static void ListProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlFrameListProc;
    else if (msg.id == FrameMsgInsets::ID)
        msg.Data<FrameMsgInsets>().insets = {12, 0, 0, 0};
    else
        FrameCallBaseProc(msg);
}

void CChatLog::OnCreate(FrameParam) {
    static constexpr CtlViewPage PAGE = {0, ListProc};
    constexpr u32 STYLES = FRAME_STYLE_FILL_PARENT | CTLVIEW_STYLE_ALIGN_BOTTOM | CTLVIEW_STYLE_SCROLL_LEFT |
                           CTLVIEW_STYLE_BARS_ALWAYS;
    m_lines.reserve(CHAT_LOG_SIZE);
    FrameIgnoreMouse(Id());
    HandleChild(CHILD_VIEW, &CChatLog::OnItem);
    HandleChild(CHILD_VIEW, &CChatLog::OnPageSize);
    const FrameId view = FrameCreate(Id(), STYLES, CHILD_VIEW, ViewProc, &PAGE);
    FrameIgnoreMouse(CtlViewGetPage(view));
    CtlViewShowBars(view, false);

    AskKinds();
    ChatLogLine line;
    for (u32 cursor = 0; ChatLogGetNext(&cursor, &line);)
        Add(line.channel, line.text, line.time, !line.isNew);

    Listen<ChatNotice>(&CChatLog::OnNotice);
    Listen<ChatAgentLine>(&CChatLog::OnLine<ChatAgentLine>);
    Listen<ChatNamedLine>(&CChatLog::OnLine<ChatNamedLine>);
    Listen<ChatPlayerLine>(&CChatLog::OnLine<ChatPlayerLine>);
    Listen<ChatFilterChanged>(&CChatLog::RefreshAll);
    Listen<PrefMsgFlag>(&CChatLog::OnPref);
    FrameSubscribe<FrameMsgLanguage>(Id());
}

// --- Lines ------------------------------------------------------------------------------------------

static i32 EndOf(const CtlViewScroll & scroll) {
    return std::max(scroll.range.max - static_cast<i32>(scroll.page) + 1, scroll.range.min);
}

u32 CChatLog::TakeLine() {
    constexpr u32 STYLES = FRAME_STYLE_SIZED | CTLTEXTML_STYLE_ON_PRESS;
    constexpr u32 LETTERS = GR_FONT_OUTLINE | GR_FONT_SHADOW;  // they lie over the world
    constexpr u32 UNDER_POINTER = 0xFFFF0000;
    const FrameId view = Child(CHILD_VIEW);
    if (m_lines.size() < CHAT_LOG_SIZE) {
        const u32 code = static_cast<u32>(m_lines.size());
        Line & line = m_lines.emplace_back();
        line.frame = CtlFrameListAddItem(view, STYLES, code, LineProc);
        FrameIgnoreMouse(line.frame);
        CtlTextMlSetTextFlags(line.frame, LETTERS);
        CtlTextMlSetLinkTextFlags(line.frame, LETTERS);
        CtlTextMlSetLinkHoverColor(line.frame, UNDER_POINTER);
        CtlTextMlSetDecodeNotify(line.frame, true);
        return code;
    }
    const u32 code = std::exchange(m_oldest, (m_oldest + 1) % CHAT_LOG_SIZE);
    const FrameId oldest = m_lines[code].frame;
    const CtlViewScroll scroll = CtlViewGetScrollDataV(view);
    if (m_isOpen && FrameIsShown(oldest) && scroll.pos < EndOf(scroll))  // what is read stays where it is
        CtlViewSetScrollPosV(view, scroll.pos - MathRoundToInt(FrameGetGeometry(oldest).size.y));
    CtlFrameListMoveItem(view, code, CTLFRAMELIST_LAST);
    return code;
}

void CChatLog::Add(ChatChannel channel, const CodedChar * text, u64 time, bool isOld) {
    if (channel == CHAT_ERROR || !text) return;
    constexpr f32 SHOWN_SECONDS = 18.5f;
    const u32 code = TakeLine();
    Line & line = m_lines[code];
    line.channel = channel;
    line.time = time;
    line.isOld = isOld;
    TextBufferSet(&line.text, text);
    Write(&line);
    Show(line);
    if (!isOld) FrameSetTimer(Id(), code, SHOWN_SECONDS);
}

void CChatLog::Write(Line * line) {
    constexpr TextId TEXT_TIME{100270}, TEXT_STAFF{57736};  // %str1% a colour, %str2% the time
    constexpr char16_t PALE[] = u"0xC8FFFFFF";
    const CodedChar * text = nullptr;
    if (PrefGetFlag(PREF_FLAG_CHAT_TIMES)) {
        const CodedChar * clock = ConstTimeFormatClock(line->time, OsGetTimeFormatFlags());
        text = TextConcat(TextEncode(TEXT_TIME, {{TEXT_STR1, PALE}, {TEXT_CODED2, clock}}),
                          TextEncode(TEXT_PLAIN, {{TEXT_STR1, u" "}}));
    }
    if (line->channel == CHAT_STAFF) text = TextConcat(text, TextEncode(TEXT_STAFF));
    line->isEmpty = false;
    CtlTextMlSetColor(line->frame, GmChatGetChannelColor(line->channel));
    CtlTextMlSetLinkColor(line->frame, GmChatGetChannelNameColor(line->channel));
    CtlTextMlSetCodedText(line->frame, TextConcat(text, line->text.Data()));
}

void CChatLog::Show(const Line & line) {
    const bool isShown = !line.isEmpty && !ChatLogIsFiltered(line.channel) && (m_isOpen || !line.isOld);
    if (isShown) FrameFadeOpacity(line.frame, 1, 1, 0, FRAME_FADE_FROM_SOURCE);  // in place of a running one
    if (isShown != FrameIsShown(line.frame)) FrameShow(line.frame, isShown);
}

// Its time is over, and then it has faded.
void CChatLog::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 FADE_SECONDS = 2.5f;
    if (timer.code >= m_lines.size()) return;
    Line & line = m_lines[timer.code];
    if (std::exchange(line.isOld, true) || m_isOpen) return Show(line);
    FrameFadeOpacity(line.frame, 1, 0, FADE_SECONDS);
    FrameSetTimer(Id(), timer.code, FADE_SECONDS);
}

void CChatLog::SetOpen(bool isOpen) {
    const FrameId view = Child(CHILD_VIEW);
    m_isOpen = isOpen;
    FrameSetUserData(view, m_isOpen);
    CtlViewShowBars(view, m_isOpen);
    ShowAll();
}

void CChatLog::OnPref(const PrefMsgFlag & pref) {
    if (pref.pref == PREF_FLAG_CHAT_TIMES)
        for (Line & line : m_lines) Write(&line);
    else if (pref.pref >= PREF_FLAG_HIDE_CHAT_ALLIANCE && pref.pref <= PREF_FLAG_HIDE_CHAT_TRADE)
        ShowAll();
}

// --- What is in them --------------------------------------------------------------------------------

void CChatLog::AskKinds() {
    constexpr TextId TEXTS[TEMPLATE_NONE] = {TextId{75648}, TextId{75647}};
    for (u32 type = 0; type < TEMPLATE_NONE; ++type) FrameDecodeText(Id(), TextEncode(TEXTS[type]), type);
}

void CChatLog::OnText(const FrameMsgDecodedText & text) {
    if (!VERIFY(text.param < TEMPLATE_NONE)) return;
    m_kinds[text.param] = text.text;
    RefreshAll();
}

void CChatLog::OnItem(const ItemNotified & notify) {
    if (notify.item >= m_lines.size()) return;
    Line & line = m_lines[notify.item];
    if (const auto * rewrite = notify.what.As<TextRewriteQuery>()) Rewrite(&line, &rewrite->text);
    if (const auto * clicked = notify.what.As<LinkClicked>()) OnLink(line, *clicked);
}

void CChatLog::Rewrite(Line * line, TArray<char16_t> * text) {
    const std::u16string result =
        ChatMarkUpLine(text->Data(), {line->channel, PrefGetChatFilter(), m_kinds, &line->templates});
    text->Clear();
    text->AddArray(result.c_str(), static_cast<u32>(result.size()) + 1);
    const bool isEmpty = result.empty();
    if (std::exchange(line->isEmpty, isEmpty) != isEmpty) Show(*line);
}

// A new line lifts the others: who presses in that moment means what stood there before.
void CChatLog::OnLink(const Line & line, const LinkClicked & clicked) {
    constexpr u32 SENDER = 1, MOMENT_MS = 300;
    const u32 moved = static_cast<u32>(FrameGetUserData(line.frame));
    if (!clicked.isDouble && TimeGetMs() - moved < MOMENT_MS) return;
    if (clicked.link == SENDER) {
        const std::u16string name = CtlTextMlGetLinkText(line.frame, clicked.link);
        if (!clicked.isDouble) return Notify(ChatSenderClicked{name.c_str()});
        char16_t plain[CHAT_EDIT_CHARS];
        ChatCopyWithoutSuffix(plain, name.c_str(), ArrayLength(plain));
        const u32 agent = CharCliPlayerGetAgent(CharCliPlayerFindByName(plain));
        if (!AvValidate(agent)) return;
        FrameSetFocus(FRAME_NONE);
        return AvSelectSetTarget(agent);
    }
    const std::vector<ChatTemplate> templates = line.templates;  // whoever hears of it may write into the log
    for (const ChatTemplate & found : templates)
        if (found.link == clicked.link)
            FrameBroadcast(TemplateCode{0, found.type, found.code.c_str(), found.name.c_str()});
}

// --- Scrolling --------------------------------------------------------------------------------------

// Who has not scrolled back goes on seeing what is new.
void CChatLog::OnPageSize(const ViewChanged & change) {
    const CtlViewScroll & before = change.before.vertical;
    if (!m_isOpen || !before.page || before.pos >= EndOf(before))
        CtlViewSetScrollPosV(Child(CHILD_VIEW), EndOf(change.now.vertical));
}

void GmChatLogProc(const FrameMsg & msg) { UiCtlInstanceProc<CChatLog>(msg); }
void ChatLogSetOpen(FrameId log, bool isOpen) { CtlCall(log, &CChatLog::SetOpen, isOpen); }
