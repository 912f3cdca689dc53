#include "qv/ui/game/chat/gmchat.h"
#include "base/rtl/str.h"
#include "engine/frame/input/frheld.h"
#include "net/gamelib/gmchat.h"
#include "qv/agentview/avapi.h"
#include "qv/chat/chat.h"
#include "qv/const/constkey.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/chat/chatart.h"
#include "qv/ui/game/chat/chatfilters.h"
#include "qv/ui/game/chat/chatline.h"
#include "qv/ui/game/chat/chatlog.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmiconbtn.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

enum State : u32 {  // stored as a preference
    CLOSED,
    OPEN,
    OPEN_FOR_ONE_LINE,  // closes after a message has been sent
    STATE_UNSET,        // initial value
};
enum Child : u32 {
    CHILD_STATE_BUTTON,
    CHILD_MESSAGE,
    CHILD_NAME,
    CHILD_FILTERS,
    CHILD_LOG,
    CHILD_TABS,
};

// --- edit controls

// Queries that the edit controls send to the window.
struct EditKey {
    u32 key;
    bool isRepeat;
    bool isHandled = false;  // true: the edit control ignores the key
};
struct EditChar {
    char16_t character;
    u32 modifiers;
    bool isHandled = false;
};
struct EditColor {
    u32 color = 0xFFFFFFFF;
};

template <class N>
N QueryWindow(FrameId edit, N query) {
    FrameNotify(edit, query);
    return query;
}

constexpr u32 CHILD_WARNING = 20;  // the child codes of the edit control are lower

// Diagonally outside of the edit control, towards the centre of the screen.
void PlaceWarning(FrameId edit, const Rect2f & editRect) {
    const FrameId tip = FrameGetChild(edit, CHILD_WARNING);
    if (!tip) return;
    const Coord2f size = FrameCalcSize(tip);
    const GmScreenQuadrant quadrant = GmGetScreenQuadrant(edit);
    FrameSetRect(tip,
                 {quadrant.isRight ? editRect.x0 - size.x : editRect.x1,
                  quadrant.isUpper ? editRect.y0 - size.y : editRect.y1},
                 size);
}

void EditProc(const FrameMsg & msg) {  // subclass of an edit control
    bool isHandled = false;
    switch (msg.id) {
    case FrameMsgKeyDown::ID:
        isHandled = QueryWindow(msg.frame, EditKey{msg.Data<FrameMsgKeyDown>().key.key,
                                                   msg.Data<FrameMsgKeyDown>().key.isRepeat})
                        .isHandled;
        break;
    case FrameMsgChar::ID:
        isHandled = QueryWindow(msg.frame, EditChar{msg.Data<FrameMsgChar>().character,
                                                    msg.Data<FrameMsgChar>().modifiers})
                        .isHandled;
        break;
    }
    if (const auto * line = msg.As<CtlEditMsgText>(); line && !line->isHint) {
        FrameText text = line->text;
        text.color = QueryWindow(msg.frame, EditColor{}).color;
        return FrameContentAddText(msg.frame, text);
    }
    if (!isHandled && FrameIsValid(msg.frame)) FrameCallBaseProc(msg);
    if (const auto * layout = msg.As<FrameMsgSize>()) PlaceWarning(msg.frame, layout->outerRect);
}

// --- the button that opens and closes the window

class CStateButton final : public GmBareBtn {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    void SetOpen(bool isOpen) {
        m_isOpen = isOpen;
        FrameContentClear(Id());
    }

private:
    static inline UiArtList s_art{CHAT_ART_STATE};

    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE)) s_art.Draw(Id(), draw.clientRect, m_isOpen, FRAME_LAYER_IMAGE);
    }

    bool m_isOpen = false;
};

// --- tabs: a row of tabs without pages

void TabProc(const FrameMsg & msg) {
    constexpr u32 DISABLED_COLOR = 0xFF808080;
    switch (msg.id) {
    case FrameMsgContentRequest::ID: return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().outerRect,
                      CtlBtnIsChecked(msg.frame) ? SKIN_TAB_SELECTED : SKIN_TAB, FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 9, .bottom = 3, .right = 9, .top = 3};
        return;
    }
    if (const auto * caption = msg.As<CtlBtnMsgText>()) {
        FrameText text = caption->text;
        text.color = !FrameIsEnabled(msg.frame) ? DISABLED_COLOR : UI_OFF_WHITE;
        return FrameContentAddText(msg.frame, text);
    }
    FrameCallBaseProc(msg);
}
void PageProc(const FrameMsg & msg) { FrameCallBaseProc(msg); }
void TabsProc(const FrameMsg & msg) {
    constexpr f32 HEIGHT = 24;
    if (msg.id == FrameMsgClassQuery::ID)
        msg.Data<FrameMsgClassQuery>().baseProc = CtlPageProc;
    else if (msg.Is<CtlPageMsgMetrics>())
        msg.Data<CtlPageMsgMetrics>() = {.isTabRowHidden = false, .tabClass = TabProc, .height = HEIGHT};
    else
        FrameCallBaseProc(msg);
}

// --- window

class CGmChat final : public UiCtlInstance {
public:
    bool IsClosed() const { return m_state == CLOSED; }
    void Close() { SetState(CLOSED, m_tab); }
    void Open() {
        if (IsClosed()) SetState(OPEN, m_tab);
    }
    void OpenForOneLine() {
        if (IsClosed()) SetState(OPEN_FOR_ONE_LINE, m_tab);
    }
    void FocusInput();
    void StartMessageInTab(ChatTab tab, const char16_t * name);

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnKeyDown(const FrameMsgKeyDown & key) override;
    void OnChar(const FrameMsgChar & typed) override;
    void OnKeyUp() { SelectTabAfterKeyPress(m_pressedTab); }
    void SelectTabAfterKeyPress(ChatTab tab);
    void OnHitTest(FrameMsgHitTestClient & hit) {
        if (m_state != OPEN) hit.element = FRAME_ELEMENT_NONE;
    }

    // --- state
    void SetState(State state, ChatTab tab);
    State GetOpenState() const { return m_state == CLOSED ? OPEN_FOR_ONE_LINE : m_state; }
    void CreateTabs();
    void RefreshTabs();
    bool IsTabEnabled(ChatTab tab) const {
        return CtlPageIsPageEnabled(Child(CHILD_TABS), static_cast<i32>(tab));
    }
    ChatTab GetTabOrDefault(ChatTab tab) const;
    ChatTab GetDefaultTab() const;
    // The tab is kept for the next map, but not while observing: observers have different tabs.
    static void SaveTab(ChatTab tab) {
        if (!MissionCliIsObserver()) PrefSetValue(PREF_VALUE_CHAT_TAB, tab);
    }
    void SelectTab(State state, ChatTab tab) {  // the player has selected the tab
        SaveTab(tab);
        SetState(state, tab);
    }
    bool NeedsFirstHint() const {
        return MissionCliGetMap() == MISSION_MAP_OUTPOST && PrefGetFlag(PREF_FLAG_FIRST_CHAT);
    }

    // --- message
    std::u16string GetText(u32 child) const;
    void SetMessage(const char16_t * text);
    void StartNewMessage(const char16_t * text) {
        ChatEditResetHistory();
        SetMessage(text);
    }
    u32 GetMaxMessageChars() const;  // depends on the recipient
    void UpdateMaxMessageChars() { CtlEditSetMaxChars(Child(CHILD_MESSAGE), GetMaxMessageChars() + 1); }
    void ValidateMessage();
    void ShowWarning(TextId text);
    void SubmitMessage();
    void EndTyping();  // returns the keyboard focus to the game
    void RestoreState();
    void RefreshNameCandidates();

    // --- events
    void OnMessageKey(EditKey & query);
    void OnNameKey(EditKey & query);
    void SelectTabByKey(u32 edit, EditChar & query);
    void OnMessageChar(EditChar & query) { SelectTabByKey(CHILD_MESSAGE, query); }
    void OnNameChar(EditChar & query) { SelectTabByKey(CHILD_NAME, query); }
    void OnColorQuery(EditColor & query);
    void OnNameChanged() { UpdateMaxMessageChars(), ValidateMessage(); }
    void OnNameFocus(const EditFocusChanged & name) {
        if (name.hasFocus) RefreshNameCandidates();
    }
    void OnMessageDestroying() {
        // The tab must be stored with an unsent message, because it decides on the recipients.
        if (!GetText(CHILD_MESSAGE).empty()) PrefSetValue(PREF_VALUE_CHAT_TAB, m_tab);
        ChatEditSaveMessage(GetText(CHILD_MESSAGE).c_str(), FrameHasFocus(Child(CHILD_MESSAGE)));
    }
    void OnNameDestroying() {
        ChatEditSaveName(GetText(CHILD_NAME).c_str(), FrameHasFocus(Child(CHILD_NAME)));
    }
    void OnSenderClicked(const ChatSenderClicked & sender) {
        StartMessageInTab(CHAT_TAB_WHISPER, sender.name);
    }
    void OnTabSelected(const PageSelected & selected);
    void OnStateButtonClicked() { SetState(m_state == CLOSED ? OPEN : CLOSED, m_tab); }

    void OnInsert(const ChatInsert & insert);
    void OnGuildLoaded() { m_isInGuild = true, RefreshTabs(); }
    void OnGuildCleared() { m_isInGuild = false, RefreshTabs(); }

    static constexpr u32 NAME_CHARS = 20;

    State m_state = STATE_UNSET;
    ChatTab m_tab = CHAT_TAB_NONE;
    ChatTab m_pressedTab = CHAT_TAB_NONE;  // selected by its key; the typed character may select another tab
    u32 m_failureFlags = 0;                // GM_CHAT_...: why the text cannot be sent
    bool m_isInGuild = !GuildCliHasData() || GuildCliGetPlayerGuildId() != 0;
};

}  // namespace

void CGmChat::OnCreate(FrameParam) {
    constexpr u32 MESSAGE_STYLES = CTL_EDIT_STYLE_KEEP_SELECTION | CTL_EDIT_STYLE_ENABLE_IME;
    constexpr u32 NAME_STYLES = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE |
                                CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_MULTIWORD |
                                CTL_EDIT_STYLE_NUMERIC | CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL;
    constexpr TextId TEXT_NAME_HINT{730};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_STATE_BUTTON, u"BtnStateSwitch", UiCtlInstanceProc<CStateButton>, TEXT_EMPTY,
         CTLBTN_STYLE_ON_PRESS},
        {CHILD_MESSAGE, u"EditMessage", UiCtlEditProc, TEXT_EMPTY, MESSAGE_STYLES},
        {CHILD_NAME, u"EditName", UiCtlEditAutoCompleteProc, TEXT_EMPTY, NAME_STYLES},
        {CHILD_FILTERS, u"Filters", GmChatFiltersProc},
        {CHILD_LOG, u"Log", GmChatLogProc},
        {CHILD_TABS, u"Tabs", TabsProc},
    };
    if (!CreateChildren(CHILDREN, u"GmChat")) return;
    FrameSetDepth(Child(CHILD_LOG), FRAME_DEPTH_BELOW);
    for (const u32 edit : {CHILD_MESSAGE, CHILD_NAME}) {
        FrameSubclass(Child(edit), EditProc);
        FrameSetMouseFlags(Child(edit), FRAME_MOUSE_DROP);
    }
    CtlEditSetMaxChars(Child(CHILD_NAME), NAME_CHARS + 1);
    CtlEditSetHintText(Child(CHILD_NAME), TextEncode(TEXT_NAME_HINT));
    CreateTabs();

    HandleChild(CHILD_STATE_BUTTON, &CGmChat::OnStateButtonClicked);
    HandleChild<EditChanged>(CHILD_MESSAGE, &CGmChat::ValidateMessage);
    HandleChild(CHILD_MESSAGE, &CGmChat::OnMessageKey);
    HandleChild(CHILD_MESSAGE, &CGmChat::OnMessageChar);
    HandleChild(CHILD_MESSAGE, &CGmChat::OnColorQuery);
    HandleChild<ChildDestroying>(CHILD_MESSAGE, &CGmChat::OnMessageDestroying);
    HandleChild<EditChanged>(CHILD_NAME, &CGmChat::OnNameChanged);
    HandleChild<EditCandidateSelected>(CHILD_NAME, &CGmChat::FocusInput);
    HandleChild(CHILD_NAME, &CGmChat::OnNameFocus);
    HandleChild(CHILD_NAME, &CGmChat::OnNameKey);
    HandleChild(CHILD_NAME, &CGmChat::OnNameChar);
    HandleChild<ChildDestroying>(CHILD_NAME, &CGmChat::OnNameDestroying);
    HandleChild(CHILD_LOG, &CGmChat::OnSenderClicked);
    HandleChild(CHILD_TABS, &CGmChat::OnTabSelected);

    Handle<FrameMsgHitTestClient>(&CGmChat::OnHitTest);
    Handle<FrameMsgKeyUp>(&CGmChat::OnKeyUp);
    Listen<ChatInsert>(&CGmChat::OnInsert);
    Listen<GuildLoaded>(&CGmChat::OnGuildLoaded);
    Listen<GuildCleared>(&CGmChat::OnGuildCleared);
    for (u32 tab = 0; tab < CHAT_TABS; ++tab)
        FrameRegisterKey(Id(), ChatTabGetInfo(static_cast<ChatTab>(tab)).key, FRAME_KEY_SHIFT);
    FrameRegisterKey(Id(), CONST_KEY_COMMAND_LINE, FRAME_KEY_ANY_MODIFIERS);
    RestoreState();
}

// Restores the state of the previous map, including an unsent message.
void CGmChat::RestoreState() {
    char16_t message[CHAT_EDIT_CHARS], name[CHAT_EDIT_CHARS];
    const bool wasTypingMessage = ChatEditGetMessage(message), wasTypingName = ChatEditGetName(name);
    CtlEditSetText(Child(CHILD_MESSAGE), message);
    const char16_t * lastName = ChatEditGetLastWhisperName();
    CtlEditSetText(Child(CHILD_NAME), name[0] || !lastName ? name : lastName);

    u32 state = PrefGetValue(PREF_VALUE_CHAT_STATE), tab = PrefGetValue(PREF_VALUE_CHAT_TAB);
    if (state >= STATE_UNSET) state = CLOSED;
    if (state == CLOSED && NeedsFirstHint()) state = OPEN_FOR_ONE_LINE;
    if (tab >= CHAT_TABS || (tab == CHAT_TAB_WHISPER && GetText(CHILD_NAME).empty())) tab = CHAT_TAB_ALL;
    SetState(static_cast<State>(state), GetTabOrDefault(static_cast<ChatTab>(tab)));
    if (wasTypingMessage && m_state != CLOSED) FrameSetFocus(Child(CHILD_MESSAGE));
    if (wasTypingName && m_state != CLOSED && m_tab == CHAT_TAB_WHISPER) FrameSetFocus(Child(CHILD_NAME));
}

void CGmChat::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 BACKGROUND_COLOR = 0xA0101418;
    if (m_state != OPEN) return;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(Id(), draw.clientRect, BACKGROUND_COLOR, FRAME_LAYER_BACKGROUND);
    if (draw.Has(FRAME_LAYER_BACKGROUND_2))
        UiArtDraw(Id(), draw.outerRect, SKIN_PANEL_RIM, FRAME_LAYER_BACKGROUND_2);
}

// --- state

void CGmChat::SetState(State state, ChatTab tab) {
    constexpr TextId TEXT_FIRST_HINT{728}, TEXT_MESSAGE_HINT{729};
    if (state == m_state && tab == m_tab) return;
    const bool isOpen = state != CLOSED, isWhisper = tab == CHAT_TAB_WHISPER;
    if (!isOpen && (FrameHasFocus(Child(CHILD_MESSAGE)) || FrameHasFocus(Child(CHILD_NAME))))
        FrameSetFocus(FRAME_NONE);
    if (std::exchange(m_state, state) != state) PrefSetValue(PREF_VALUE_CHAT_STATE, state);
    m_tab = tab;

    // The open window blocks drops on the world below it, and zooming with the mouse wheel.
    const FrameMouseBits blockedFlags = FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL;
    FrameSetMouseFlags(Id(), state == OPEN ? blockedFlags : FRAME_MOUSE_NONE, blockedFlags);
    FrameShow(Child(CHILD_FILTERS), state == OPEN);
    FrameShow(Child(CHILD_TABS), isOpen);
    FrameShow(Child(CHILD_MESSAGE), isOpen);
    FrameShow(Child(CHILD_NAME), isOpen && isWhisper);
    ChatLogSetOpen(Child(CHILD_LOG), state == OPEN);
    CtlCall(Child(CHILD_STATE_BUTTON), &CStateButton::SetOpen, isOpen);
    if (isOpen) FrameSetForm(Id(), isWhisper ? u"GmChat-NameAndMessage" : u"GmChat-MessageOnly");
    CtlPageSelectPage(Child(CHILD_TABS), static_cast<i32>(tab));
    CtlEditSetHintText(Child(CHILD_MESSAGE), isWhisper          ? TextEncode(TEXT_MESSAGE_HINT)
                                             : NeedsFirstHint() ? TextEncode(TEXT_FIRST_HINT)
                                                                : nullptr);
    FrameContentClear(Id());
    FrameContentClear(Child(CHILD_MESSAGE));
    FrameInvalidateLayout(Id());
    UpdateMaxMessageChars();
    ValidateMessage();
}

void CGmChat::CreateTabs() {
    constexpr TextId TEXT_OBSERVERS{724};
    static constexpr struct {
        ChatTab tab;
        TextId text;
    } TABS[] = {{CHAT_TAB_ALL, TextId{722}},        {CHAT_TAB_GUILD, TextId{723}},
                {CHAT_TAB_TEAM, TextId{725}},       {CHAT_TAB_TRADE, TextId{726}},
                {CHAT_TAB_ALLIANCE, TextId{16194}}, {CHAT_TAB_WHISPER, TextId{727}}};
    for (const auto & tabText : TABS) {
        const bool isObserverTab = tabText.tab == CHAT_TAB_TEAM && MissionCliIsObserver();
        CtlPageAddPage(Child(CHILD_TABS), TextEncode(isObserverTab ? TEXT_OBSERVERS : tabText.text),
                       FRAME_STYLE_NONE, static_cast<i32>(tabText.tab), PageProc);
    }
    RefreshTabs();
}

void CGmChat::RefreshTabs() {
    const FrameId tabs = Child(CHILD_TABS);
    for (u32 i = 0; i < CHAT_TABS; ++i) {
        const ChatTab tab = static_cast<ChatTab>(i);
        const bool isPublicTab = tab == CHAT_TAB_ALL || tab == CHAT_TAB_TRADE,
                   isGuildTab = tab == CHAT_TAB_GUILD || tab == CHAT_TAB_ALLIANCE;
        const bool isAvailable = !(isPublicTab && MissionCliIsObserver()) && !(isGuildTab && !m_isInGuild);
        (isAvailable ? CtlPageEnablePage : CtlPageDisablePage)(tabs, static_cast<i32>(i));
    }
    if (m_state != STATE_UNSET) SetState(m_state, GetTabOrDefault(m_tab));
}

// An unsent message keeps its tab, even if the tab is disabled: guild data may arrive later.
ChatTab CGmChat::GetTabOrDefault(ChatTab tab) const {
    return IsTabEnabled(tab) || CtlEditGetTextLength(Child(CHILD_MESSAGE)) ? tab : GetDefaultTab();
}
ChatTab CGmChat::GetDefaultTab() const {
    if (MissionCliIsObserver()) return CHAT_TAB_TEAM;  // other observers
    u32 tab = 0;
    while (tab < CHAT_TABS - 1 && !IsTabEnabled(static_cast<ChatTab>(tab))) ++tab;
    return static_cast<ChatTab>(tab);
}

// Starts a new line in a tab. name: the recipient of a whisper. If it is missing, keeps the entered name, or else
// takes the last one the player whispered to.
void CGmChat::StartMessageInTab(ChatTab tab, const char16_t * name) {
    if (!IsTabEnabled(tab)) return;
    char16_t plainName[CHAT_EDIT_CHARS] = {};
    if (name) ChatCopyWithoutSuffix(plainName, name, ArrayLength(plainName));
    SelectTab(GetOpenState(), tab);
    StartNewMessage(u"");
    if (tab == CHAT_TAB_WHISPER) {
        const char16_t * const lastName =
            GetText(CHILD_NAME).empty() ? ChatEditGetLastWhisperName() : nullptr;
        if (const char16_t * const recipient = plainName[0] ? plainName : lastName)
            CtlEditSetText(Child(CHILD_NAME), recipient);
        OnNameChanged();
    }
    FocusInput();
}

void CGmChat::FocusInput() {
    if (m_state == CLOSED) return;
    const bool needsName = m_tab == CHAT_TAB_WHISPER && GetText(CHILD_NAME).empty();
    FrameSetFocus(Child(needsName ? CHILD_NAME : CHILD_MESSAGE));
}

void CGmChat::OnTabSelected(const PageSelected & selected) {
    const auto tab = static_cast<ChatTab>(selected.page);
    if (!VERIFY(tab < CHAT_TABS)) return;
    SelectTab(m_state, tab);
    FocusInput();
}

// --- message

std::u16string CGmChat::GetText(u32 child) const {
    char16_t text[2 * CHAT_EDIT_CHARS];
    CtlEditGetText(Child(child), text, ArrayLength(text));
    return text;
}

void CGmChat::SetMessage(const char16_t * text) {
    CtlEditSetText(Child(CHILD_MESSAGE), text);
    ValidateMessage();
}

u32 CGmChat::GetMaxMessageChars() const {
    const u32 nameChars = m_tab == CHAT_TAB_WHISPER ? static_cast<u32>(GetText(CHILD_NAME).size()) : 0;
    return CHAT_TYPED_CHARS - std::min(nameChars, CHAT_TYPED_CHARS);
}

// Highlights characters that other players could not read, and disables sending.
void CGmChat::ValidateMessage() {
    if (m_tab >= CHAT_TAB_NONE) return;
    constexpr TextId TEXT_INVALID_CHARACTER{715}, TEXT_OTHER_SCRIPT{714};
    const std::u16string text = GetText(CHILD_MESSAGE);
    const ChatChannel channel = ChatTabGetInfo(m_tab).channel;
    const bool isDistrictChannel = channel == CHAT_ALL || channel == CHAT_TEAM || channel == CHAT_TRADE;
    const bool allowsAllScripts =
        !isDistrictChannel || MissionCliIsObserver() || MissionCliIsScriptFreeDistrict();
    char16_t sanitized[CHAT_EDIT_CHARS];
    u32 failureFlags = 0;
    GmChatTextSanitize(sanitized, text.c_str(), ArrayLength(sanitized), GcGetTerritory(),
                       allowsAllScripts ? GM_CHAT_ALL_SCRIPTS : GM_CHAT_LOCAL_SCRIPTS, &failureFlags);
    if (m_state == CLOSED) failureFlags = 0;  // the message is hidden, and so is its warning

    std::vector<u32> highlights(text.size());
    const usize checkedChars = StrLen(sanitized);
    for (usize i = 0; i < highlights.size(); ++i)
        highlights[i] = i >= checkedChars || sanitized[i] != text[i];
    const bool hasHighlights = std::ranges::find(highlights, 1u) != highlights.end();
    CtlEditSetHighlights(Child(CHILD_MESSAGE), hasHighlights ? static_cast<u32>(highlights.size()) : 0,
                         highlights.data());
    if (std::exchange(m_failureFlags, failureFlags) == failureFlags) return;
    ShowWarning(failureFlags & GM_CHAT_INVALID_CHARACTER ? TEXT_INVALID_CHARACTER
                : failureFlags & GM_CHAT_OTHER_SCRIPT    ? TEXT_OTHER_SCRIPT
                                                         : TEXT_NONE);
}

void CGmChat::ShowWarning(TextId text) {
    const FrameId message = Child(CHILD_MESSAGE);
    if (const FrameId previousTip = FrameGetChild(message, CHILD_WARNING)) FrameDestroy(previousTip);
    if (text == TEXT_NONE) return;
    FrameIgnoreMouse(FrameCreate(message, FRAME_STYLE_POPUP | FRAME_STYLE_RELAYOUT_PARENT, CHILD_WARNING,
                                 UiTipTextProc, TextEncode(text)));
}

void CGmChat::EndTyping() {
    StartNewMessage(u"");
    FrameSetFocus(FRAME_NONE);
    if (m_state == OPEN_FOR_ONE_LINE) SetState(CLOSED, m_tab);
}

void CGmChat::SubmitMessage() {
    const std::u16string text = GetText(CHILD_MESSAGE), name = GetText(CHILD_NAME);
    const bool isForTab = !text.empty() && !ChatHasPrefix(text.c_str());
    if (isForTab && m_tab == CHAT_TAB_WHISPER && name.empty()) return FocusInput();
    // shows the new recipients before anything is sent
    if (isForTab && !IsTabEnabled(m_tab)) return SetState(m_state, GetDefaultTab());
    const std::u16string line = ChatBuildLine(m_tab, name.c_str(), text.c_str());
    if (!line.empty()) {
        ChatEditAddHistory(text.c_str());
        const bool wasCommand = ChatRunCommand(m_tab, name.c_str(), text.c_str());
        if (!wasCommand) {
            CommSendChat(line.c_str(), text[0] == '/' ? AvSelectGetManualTarget() : 0);
            SaveTab(m_tab);
        }
        if (IsDestroyed()) return;
        if (NeedsFirstHint()) {
            PrefSetFlag(PREF_FLAG_FIRST_CHAT, false);
            CtlEditSetHintText(Child(CHILD_MESSAGE), nullptr);
        }
    }
    EndTyping();
}

void CGmChat::OnInsert(const ChatInsert & insert) {
    constexpr TextId TEXT_NO_SPACE{63457};
    if (!insert.text) return;
    if (m_state == CLOSED) SetState(OPEN, m_tab);
    const std::u16string text = GetText(CHILD_MESSAGE) + insert.text;
    if (text.size() > GetMaxMessageChars()) return CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_NO_SPACE));
    SetMessage(text.c_str());
    FocusInput();
}

void CGmChat::RefreshNameCandidates() {
    TArray<char16_t> names;
    ChatEditGetNameSet(&names);
    std::vector<const CodedChar *> texts;
    for (const char16_t * name = names.begin(); name && name < names.end(); name += StrLen(name) + 1)
        texts.push_back(TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}));
    CtlEditAutoCompleteSetCandidates(Child(CHILD_NAME), static_cast<u32>(texts.size()), texts.data());
}

// --- keys

// Keys while no edit control has the focus.
void CGmChat::OnKeyDown(const FrameMsgKeyDown & msg) {
    if (msg.key.key == CONST_KEY_COMMAND_LINE) {
        SetState(GetOpenState(), m_tab);
        StartNewMessage(u"/");
        FrameSetFocus(Child(CHILD_MESSAGE));
        return;
    }
    for (u32 tab = 0; tab < CHAT_TABS; ++tab)
        if (ChatTabGetInfo(static_cast<ChatTab>(tab)).key == msg.key.key) {
            m_pressedTab = static_cast<ChatTab>(tab);
            FrameRegisterChars(Id());
        }
}

// Keyboard layouts differ: the typed character has priority over the key.
void CGmChat::OnChar(const FrameMsgChar & typed) {
    const ChatTab tab = ChatTabFromPrefix(typed.character);
    SelectTabAfterKeyPress(tab < CHAT_TABS ? tab : m_pressedTab);
}
void CGmChat::SelectTabAfterKeyPress(ChatTab tab) {
    if (std::exchange(m_pressedTab, CHAT_TAB_NONE) == CHAT_TAB_NONE) return;
    FrameUnregisterChars(Id());
    StartMessageInTab(tab, nullptr);
}

// In an empty edit control, too, Shift and the key of a tab select the tab that the typed character belongs to. All other
// prefixes stay in the text.
void CGmChat::SelectTabByKey(u32 edit, EditChar & query) {
    const ChatTab tab = ChatTabFromPrefix(query.character);
    bool isTabKeyDown = false;
    for (u32 i = 0; i < CHAT_TABS; ++i)
        isTabKeyDown |= FrameIsKeyDown(ChatTabGetInfo(static_cast<ChatTab>(i)).key);
    query.isHandled = isTabKeyDown && (query.modifiers & FRAME_MODIFIER_SHIFT) && tab != CHAT_TAB_NONE &&
                      IsTabEnabled(tab) && GetText(edit).empty();
    if (query.isHandled) StartMessageInTab(tab, nullptr);
}

void CGmChat::OnMessageKey(EditKey & query) {
    if (CtlEditIsComposing(Child(CHILD_MESSAGE))) return;
    query.isHandled = true;
    switch (query.key) {
    case OS_KEY_ESCAPE: return EndTyping();
    case OS_KEY_ENTER:
    // a repeated Enter comes from the key press that opened the chat
    case OS_KEY_PAD_ENTER: return m_failureFlags || query.isRepeat ? void() : SubmitMessage();
    case OS_KEY_TAB:
        if (m_tab == CHAT_TAB_WHISPER) FrameSetFocus(Child(CHILD_NAME));
        return;
    case OS_KEY_UP:
        if (const char16_t * line = ChatEditHistoryUp()) SetMessage(line);
        return;
    case OS_KEY_DOWN:
        if (const char16_t * line = ChatEditHistoryDown()) SetMessage(line);
        return;
    }
    query.isHandled = false;
}

void CGmChat::OnNameKey(EditKey & query) {
    const bool isEnter = query.key == OS_KEY_ENTER || query.key == OS_KEY_PAD_ENTER;
    if (!isEnter && query.key != OS_KEY_TAB && query.key != OS_KEY_ESCAPE) return;
    if (CtlEditIsComposing(Child(CHILD_NAME))) return;
    query.isHandled = true;
    if (query.key == OS_KEY_TAB || (isEnter && !GetText(CHILD_NAME).empty())) {
        FrameSetFocus(Child(CHILD_MESSAGE));
        return;
    }
    FrameSetFocus(FRAME_NONE);
    if (m_state == OPEN_FOR_ONE_LINE) SetState(CLOSED, m_tab);
}

void CGmChat::OnColorQuery(EditColor & query) {
    const bool hasDefaultColor = m_failureFlags || GetText(CHILD_MESSAGE)[0] == '/';
    if (!hasDefaultColor && m_tab < CHAT_TABS) query.color = ChatTabGetInfo(m_tab).color;
}

void GmChatProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmChat>(msg); }
bool GmChatIsClosed(FrameId chat) { return CtlCallOr(true, chat, &CGmChat::IsClosed); }
void GmChatClose(FrameId chat) { CtlCall(chat, &CGmChat::Close); }
void GmChatOpen(FrameId chat) { CtlCall(chat, &CGmChat::Open); }
void GmChatOpenForOneLine(FrameId chat) { CtlCall(chat, &CGmChat::OpenForOneLine); }
void GmChatFocus(FrameId chat) { CtlCall(chat, &CGmChat::FocusInput); }
void GmChatWhisper(FrameId chat, const char16_t * name) {
    CtlCall(chat, &CGmChat::StartMessageInTab, CHAT_TAB_WHISPER, name);
}

// --- functions for other windows

bool GmChatIsCallKeyDown() { return !MissionCliIsObserver() && GmIsActionHeld(CONST_KEY_CALL); }
bool GmChatIsCallClick(const FrameMouse & press) { return !press.isDoubleClick && GmChatIsCallKeyDown(); }

static constexpr u32 DEFAULT_COLOR = 0xFFCCCCCC;
static constexpr struct {
    u32 text, name;
} CHANNEL_COLORS[COMM_TYPES] = {
    {0xFFE0E0E0, 0xFFFFC060}, {0xFFE0E0E0, 0xFF60A0FF}, {0xFFC0D0FF, 0xFFC0D0FF}, {0xFFFFFFFF, 0xFFFFFF80},
    {0xFFB0B0B0, 0xFFCCCCCC}, {0xFF50FFDF, 0xFF50FFDF}, {0xFFFFFFFF, 0xFFFFFFFF}, {0xFFCCCCCC, 0xFFCCCCCC},
    {0xFF50FFDF, 0xFFCCCCCC}, {0xFFE0E0E0, 0xFF00FF60}, {0xFF80FF80, 0xFF80FF80}, {0xFFE0E0E0, 0xFF80C0FF},
    {0xFFFFC4C0, 0xFFFFC0C4}, {0xFFFF9020, 0xFFFF9020}, {0xFFE0E0E0, 0xFF80C0FF},
};
u32 GmChatGetChannelColor(ChatChannel channel) {
    return channel < COMM_TYPES ? CHANNEL_COLORS[channel].text : DEFAULT_COLOR;
}
u32 GmChatGetChannelNameColor(ChatChannel channel) {
    return channel < COMM_TYPES ? CHANNEL_COLORS[channel].name : DEFAULT_COLOR;
}
