#include "qv/ui/game/chat/chatlog.h"
#include "base/rtl/time.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/controls/view/ctlmarkup.h"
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
#include <cmath>
#include <string>

constexpr u32 CHILD_VIEW = 0;

namespace {

struct Line {
    FrameId frame = FRAME_NONE;
    ChatChannel channel = CHAT_ALL;
    u64 time = 0;
    TextBuffer text;
    bool isExpired = false;  // display time is over
    bool isEmpty = false;
    std::vector<ChatTemplate> templates;
};

struct LinesLaidOut {  // notification from the list
    f32 width;
};

class CChatLog final : public UiCtlInstance {
public:
    void SetOpen(bool isOpen);

private:
    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override {
        FrameSetRect(Child(CHILD_VIEW), {0, 0}, {msg.size.x, CalcViewHeight(msg.size.y)});
    }
    void OnDecodedText(const FrameMsgDecodedText & text) override;
    void OnTimer(const FrameMsgTimer & timer) override;
    void OnLanguage(const FrameMsgLanguage &) override { DecodeTemplateTypeNames(); }

    void DecodeTemplateTypeNames();
    void AddLine(ChatChannel channel, const CodedChar * text, u64 time, bool isExpired = false);
    u32 AddOrReuseLine();
    void UpdateText(Line * line);
    void UpdateVisibility(const Line & line) { ShowLine(line, m_isOpen || !line.isExpired); }
    void ShowLine(const Line & line, bool isShown = true);  // unless it is empty or filtered
    void RefreshAllLines() {
        for (const Line & line : m_lines) CtlTextMlRefresh(line.frame);
    }

    void OnNotice(const ChatNotice & notice) { AddNewLine(notice.channel, notice.text); }
    template <class Event>
    void OnLine(const Event & line) {
        AddNewLine(line.channel, ChatFormatLine(line));
    }
    void AddNewLine(ChatChannel channel, const CodedChar * text) {
        AddLine(channel, text, TimeGetRealTime());
    }
    void OnPrefFlag(const PrefMsgFlag & pref);

    void OnItemNotified(const ItemNotified & notified);
    void OnViewChanged(const ViewChanged & change);
    void OnLinesLaidOut(const LinesLaidOut & list) {
        m_lineWidth = list.width;
        FrameInvalidateLayout(Id());
    }
    f32 CalcViewHeight(f32 maxHeight) const;
    void RewriteText(Line * line, TArray<char16_t> * text);
    void OnLinkClicked(const Line & line, const LinkClicked & clicked);

    std::vector<Line> m_lines;  // indexed by item code; timers use the same codes
    u32 m_oldestLine = 0;       // index of the line to reuse when the log is full
    f32 m_lineWidth = 0;
    bool m_isOpen = false;
    std::u16string m_templateTypeNames[TEMPLATE_NONE];
};

}  // namespace

static void ViewProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = UiCtlViewProc;
    else if (msg.id == FrameMsgHitTest::ID && !FrameGetUserData(msg.frame))
        // While the log is closed (user data 0), the view itself ignores the mouse, and only names react to it.
        msg.Data<FrameMsgHitTest>().element = FRAME_ELEMENT_NONE;
    else
        FrameCallBaseProc(msg);
}

static f32 GetLineSpacing() {  // East Asian scripts need more spacing.
    constexpr f32 DEFAULT_SPACING = 2, EAST_ASIAN_SPACING = 6;
    switch (TextGetLanguage()) {
    case TEXT_KOREAN:
    case TEXT_CHINESE_TRADITIONAL:
    case TEXT_CHINESE_SIMPLIFIED:
    case TEXT_JAPANESE: return EAST_ASIAN_SPACING;
    default: return DEFAULT_SPACING;
    }
}

// Keeps the text readable in front of a bright or detailed background.
static void DrawTextBackground(FrameId line, const FrameMsgDraw & draw) {
    constexpr u32 BACKGROUND_COLOR = 0xA0000000;
    constexpr f32 PADDING = 3;
    if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
    if (const f32 width = FrameCalcSize(line, {draw.size.x, 0}).x; width > 0)
        FrameContentAddColor(line, {-PADDING, draw.outerRect.y0, width + PADDING, draw.outerRect.y1},
                             BACKGROUND_COLOR, FRAME_LAYER_BACKGROUND);
}

static void LineProc(const FrameMsg & msg) {
    if (msg.Is<FrameMsgMoved>()) FrameSetUserData(msg.frame, TimeGetMs());
    if (msg.Is<FrameMsgDraw>()) DrawTextBackground(msg.frame, msg.Data<FrameMsgDraw>());
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlTextMlProc;
    else if (msg.id == FrameMsgInsets::ID)
        msg.Data<FrameMsgInsets>().insets = {.bottom = GetLineSpacing()};
    else
        FrameCallBaseProc(msg);
}

static void ListProc(const FrameMsg & msg) {
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlFrameListProc;
    else if (msg.id == FrameMsgInsets::ID)
        msg.Data<FrameMsgInsets>().insets = {.left = 12};
    else
        FrameCallBaseProc(msg);
    if (const auto * layout = msg.As<FrameMsgSize>()) FrameNotify(msg.frame, LinesLaidOut{layout->size.x});
}

void CChatLog::OnCreate(FrameParam) {
    static constexpr CtlViewPage PAGE = {.styles = FRAME_STYLE_NONE, .proc = ListProc};
    constexpr u32 STYLES = CTLVIEW_STYLE_ALIGN_BOTTOM | CTLVIEW_STYLE_SCROLL_LEFT | CTLVIEW_STYLE_BARS_ALWAYS;
    m_lines.reserve(CHAT_LOG_SIZE);
    FrameIgnoreMouse(Id());
    HandleChild(CHILD_VIEW, &CChatLog::OnItemNotified);
    HandleChild(CHILD_VIEW, &CChatLog::OnViewChanged);
    HandleChild(CHILD_VIEW, &CChatLog::OnLinesLaidOut);
    const FrameId view = FrameCreate(Id(), STYLES, CHILD_VIEW, ViewProc, &PAGE);
    FrameIgnoreMouse(CtlViewGetPage(view));
    CtlViewShowBars(view, false);

    DecodeTemplateTypeNames();
    ChatLogLine loggedLine;
    for (u32 cursor = 0; ChatLogGetNext(&cursor, &loggedLine);)
        AddLine(loggedLine.channel, loggedLine.text, loggedLine.time, !loggedLine.isNew);

    Listen<ChatNotice>(&CChatLog::OnNotice);
    Listen<ChatAgentLine>(&CChatLog::OnLine<ChatAgentLine>);
    Listen<ChatNamedLine>(&CChatLog::OnLine<ChatNamedLine>);
    Listen<ChatPlayerLine>(&CChatLog::OnLine<ChatPlayerLine>);
    Listen<ChatFilterChanged>(&CChatLog::RefreshAllLines);
    Listen<PrefMsgFlag>(&CChatLog::OnPrefFlag);
    FrameSubscribe<FrameMsgLanguage>(Id());
}

// --- lines

static i32 GetMaxScrollPos(const CtlViewScroll & scroll) {
    return std::max(scroll.range.max - static_cast<i32>(scroll.page) + 1, scroll.range.min);
}

u32 CChatLog::AddOrReuseLine() {
    constexpr u32 STYLES = FRAME_STYLE_SIZED | CTLTEXTML_STYLE_ON_PRESS;
    constexpr u32 TEXT_FLAGS = GR_FONT_OUTLINE | GR_FONT_SHADOW;  // readable in front of the world
    constexpr u32 HOVER_COLOR = 0xFFFF0000;
    const FrameId view = Child(CHILD_VIEW);
    if (m_lines.size() < CHAT_LOG_SIZE) {
        const u32 code = static_cast<u32>(m_lines.size());
        Line & line = m_lines.emplace_back();
        line.frame = CtlFrameListAddItem(view, STYLES, code, LineProc);
        FrameIgnoreMouse(line.frame);
        CtlTextMlSetTextFlags(line.frame, TEXT_FLAGS);
        CtlTextMlSetLinkTextFlags(line.frame, TEXT_FLAGS);
        CtlTextMlSetLinkHoverColor(line.frame, HOVER_COLOR);
        CtlTextMlSetDecodeNotify(line.frame, true);
        return code;
    }
    const u32 code = std::exchange(m_oldestLine, (m_oldestLine + 1) % CHAT_LOG_SIZE);
    const FrameId oldest = m_lines[code].frame;
    const CtlViewScroll scroll = CtlViewGetScrollDataV(view);
    // keeps the visible lines in place
    if (m_isOpen && FrameIsShown(oldest) && scroll.pos < GetMaxScrollPos(scroll))
        CtlViewSetScrollPosV(view, scroll.pos - MathRoundToInt(FrameGetGeometry(oldest).size.y));
    CtlFrameListMoveItem(view, code, CTLFRAMELIST_LAST);
    return code;
}

void CChatLog::AddLine(ChatChannel channel, const CodedChar * text, u64 time, bool isExpired) {
    if (channel == CHAT_ERROR || !text) return;
    constexpr f32 DISPLAY_SECONDS = 18.5f;
    const u32 code = AddOrReuseLine();
    Line & line = m_lines[code];
    line.channel = channel;
    line.time = time;
    line.isExpired = isExpired;
    TextBufferSet(&line.text, text);
    UpdateText(&line);
    UpdateVisibility(line);
    if (!isExpired) FrameSetTimer(Id(), code, DISPLAY_SECONDS);
}

void CChatLog::UpdateText(Line * line) {
    constexpr TextId TEXT_TIME{100270}, TEXT_STAFF_PREFIX{57736};  // %str1%: a colour, %str2%: the time
    constexpr char16_t TIME_COLOR[] = u"0xC8FFFFFF";
    const CodedChar * prefix = nullptr;
    if (PrefGetFlag(PREF_FLAG_CHAT_TIMES)) {
        const CodedChar * timeText = ConstTimeFormatClock(line->time, OsGetTimeFormatFlags());
        prefix = TextConcat(TextEncode(TEXT_TIME, {{TEXT_STR1, TIME_COLOR}, {TEXT_CODED2, timeText}}),
                            TextEncode(TEXT_PLAIN, {{TEXT_STR1, u" "}}));
    }
    if (line->channel == CHAT_STAFF) prefix = TextConcat(prefix, TextEncode(TEXT_STAFF_PREFIX));
    line->isEmpty = false;
    CtlTextMlSetColor(line->frame, GmChatGetChannelColor(line->channel));
    CtlTextMlSetLinkColor(line->frame, GmChatGetChannelNameColor(line->channel));
    CtlTextMlSetCodedText(line->frame, TextConcat(prefix, line->text.Data()));
}

void CChatLog::ShowLine(const Line & line, bool isShown) {
    isShown = isShown && !line.isEmpty && !ChatLogIsFiltered(line.channel);
    if (isShown) FrameFadeOpacity(line.frame, 1, 1, 0, FRAME_FADE_FROM_SOURCE);  // cancels a running fade
    if (isShown != FrameIsShown(line.frame)) FrameShow(line.frame, isShown);
}

// Called twice: after the display time, and after the fade-out.
void CChatLog::OnTimer(const FrameMsgTimer & timer) {
    constexpr f32 FADE_SECONDS = 2.5f;
    if (timer.code >= m_lines.size()) return;
    Line & line = m_lines[timer.code];
    if (std::exchange(line.isExpired, true) || m_isOpen) return UpdateVisibility(line);
    FrameFadeOpacity(line.frame, 1, 0, FADE_SECONDS);
    FrameSetTimer(Id(), timer.code, FADE_SECONDS);
}

void CChatLog::SetOpen(bool isOpen) {
    const FrameId view = Child(CHILD_VIEW);
    m_isOpen = isOpen;
    FrameSetUserData(view, m_isOpen);
    CtlViewShowBars(view, m_isOpen);
    for (const Line & line : m_lines) UpdateVisibility(line);
}

void CChatLog::OnPrefFlag(const PrefMsgFlag & pref) {
    if (pref.pref == PREF_FLAG_CHAT_TIMES)
        for (Line & line : m_lines) UpdateText(&line);
    else if (pref.pref >= PREF_FLAG_HIDE_CHAT_ALLIANCE && pref.pref <= PREF_FLAG_HIDE_CHAT_TRADE)
        for (const Line & line : m_lines) ShowLine(line);  // also expired ones
}

// --- content

void CChatLog::DecodeTemplateTypeNames() {
    constexpr TextId TYPE_NAME_TEXTS[TEMPLATE_NONE] = {TextId{75648}, TextId{75647}};
    for (u32 type = 0; type < TEMPLATE_NONE; ++type)
        FrameDecodeText(Id(), TextEncode(TYPE_NAME_TEXTS[type]), type);
}

void CChatLog::OnDecodedText(const FrameMsgDecodedText & text) {
    if (!VERIFY(text.param < TEMPLATE_NONE)) return;
    m_templateTypeNames[text.param] = text.text;
    RefreshAllLines();
}

void CChatLog::OnItemNotified(const ItemNotified & notified) {
    if (notified.item >= m_lines.size()) return;
    Line & line = m_lines[notified.item];
    if (const auto * rewrite = notified.notification.As<TextRewriteQuery>())
        RewriteText(&line, &rewrite->text);
    if (const auto * clicked = notified.notification.As<LinkClicked>()) OnLinkClicked(line, *clicked);
}

void CChatLog::RewriteText(Line * line, TArray<char16_t> * text) {
    const std::u16string result = ChatMarkUpLine(
        text->Data(), {line->channel, PrefGetChatFilter(), m_templateTypeNames, &line->templates});
    text->Clear();
    text->AddArray(result.c_str(), static_cast<u32>(result.size()) + 1);
    const bool isEmpty = result.empty();
    if (std::exchange(line->isEmpty, isEmpty) != isEmpty) UpdateVisibility(*line);
}

void CChatLog::OnLinkClicked(const Line & line, const LinkClicked & clicked) {
    constexpr u32 SENDER_LINK = 1, IGNORE_AFTER_MOVE_MS = 300;
    // Ignores clicks right after the lines have moved: they were meant for the previous line at this position.
    const u32 lastMoveMs = static_cast<u32>(FrameGetUserData(line.frame));
    if (!clicked.isDoubleClick && TimeGetMs() - lastMoveMs < IGNORE_AFTER_MOVE_MS) return;
    if (clicked.linkId == SENDER_LINK) {
        const std::u16string name = CtlTextMlGetLinkText(line.frame, clicked.linkId);
        if (!clicked.isDoubleClick) return Notify(ChatSenderClicked{name.c_str()});
        char16_t plainName[CHAT_EDIT_CHARS];
        ChatCopyWithoutSuffix(plainName, name.c_str(), ArrayLength(plainName));
        const u32 agent = CharCliPlayerGetAgent(CharCliPlayerFindByName(plainName));
        if (!AvValidate(agent)) return;
        FrameSetFocus(FRAME_NONE);
        return AvSelectSetTarget(agent);
    }
    // a copy, because event handlers may add lines to the log
    const std::vector<ChatTemplate> templates = line.templates;
    for (const ChatTemplate & entry : templates)
        if (entry.link == clicked.linkId)
            FrameBroadcast(TemplateCode{
                .agent = 0, .type = entry.type, .code = entry.code.c_str(), .name = entry.name.c_str()});
}

// --- scrolling

void CChatLog::OnViewChanged(const ViewChanged & change) {
    const CtlViewScroll & previous = change.before.vertical;
    // Follows new lines unless the player has scrolled back.
    if (!m_isOpen || !previous.page || previous.pos >= GetMaxScrollPos(previous))
        CtlViewSetScrollPosV(Child(CHILD_VIEW), GetMaxScrollPos(change.now.vertical));
}

// Returns a height at which the upper edge does not cut a row of text, unless the player has scrolled back.
f32 CChatLog::CalcViewHeight(f32 maxHeight) const {
    const usize lineCount = m_lines.size();
    f32 height = 0;
    for (usize age = 0; age < lineCount; ++age) {
        const FrameId line = m_lines[(m_oldestLine + lineCount - 1 - age) % lineCount].frame;
        if (!FrameIsShown(line)) continue;
        const f32 lineHeight = FrameCalcSize(line, {.x = m_lineWidth}).y;
        if (height + lineHeight > maxHeight) {
            const f32 gap = CTL_MARKUP_LINE_GAP * FrameGetPixelSize(), spacing = GetLineSpacing(),
                      rowDistance = FrameGetFontHeight(line) + gap;
            const f32 rowCount = std::floor((maxHeight - height - spacing + gap) / rowDistance);
            return rowCount > 0 ? height + spacing + rowCount * rowDistance - gap : height;
        }
        height += lineHeight;
    }
    return maxHeight;
}

void GmChatLogProc(const FrameMsg & msg) { UiCtlInstanceProc<CChatLog>(msg); }
void ChatLogSetOpen(FrameId log, bool isOpen) { CtlCall(log, &CChatLog::SetOpen, isOpen); }
