#include "qv/ui/game/chat/gmchat.h"
#include "base/rtl/str.h"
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

enum State : u32 {  // as preferences keep it
    CLOSED,
    OPEN,
    OPEN_FOR_ONE,  // until a line is sent
    STATES,        // at first
};
enum Child : u32 {
    CHILD_STATE,
    CHILD_MESSAGE,
    CHILD_NAME,
    CHILD_FILTERS,
    CHILD_LOG,
    CHILD_TABS,
    CHILD_WARNING,
};

// --- What the player writes into ----------------------------------------------------------------------

// It asks its window.
struct EditKey {
    u32 key;
    bool isRepeat;
    bool isTaken = false;  // the edit does not get it
};
struct EditChar {
    char16_t character;
    bool isTaken = false;
};
struct EditColor {
    u32 color = 0xFFFFFFFF;
};

template <class N>
N Ask(FrameId edit, N question) {
    FrameNotify(edit, question);
    return question;
}

void EditProc(const FrameMsg & msg) {  // on top of an edit's skin
    bool isTaken = false;
    switch (msg.id) {
    case FrameMsgKeyDown::ID:
        isTaken = Ask(msg.frame,
                      EditKey{msg.Data<FrameMsgKeyDown>().key.key, msg.Data<FrameMsgKeyDown>().key.isRepeat})
                      .isTaken;
        break;
    case FrameMsgChar::ID:
        isTaken = Ask(msg.frame, EditChar{msg.Data<FrameMsgChar>().character}).isTaken;
        break;
    }
    if (const auto * line = msg.As<CtlEditMsgText>(); line && !line->isHint) {
        FrameText text = line->text;
        text.color = Ask(msg.frame, EditColor{}).color;
        return FrameContentAddText(msg.frame, text);
    }
    if (!isTaken && FrameIsValid(msg.frame)) FrameCallBaseProc(msg);
}

// --- The button beside it -----------------------------------------------------------------------------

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
        if (draw.Has(FRAME_LAYER_IMAGE)) s_art.Draw(Id(), draw.client, m_isOpen, FRAME_LAYER_IMAGE);
    }

    bool m_isOpen = false;
};

// --- Tabs: a row without pages ------------------------------------------------------------------------

void TabProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgContentRequest::ID: return;
    case FrameMsgDraw::ID:
        if (msg.Data<FrameMsgDraw>().Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, msg.Data<FrameMsgDraw>().outer,
                      CtlBtnIsChecked(msg.frame) ? SKIN_TAB_SELECTED : SKIN_TAB, FRAME_LAYER_BACKGROUND);
        break;
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = {9, 3, 9, 3}; return;
    }
    if (const auto * caption = msg.As<CtlBtnMsgText>()) {
        FrameText text = caption->text;
        text.color = !FrameIsEnabled(msg.frame) ? 0xFF808080 : UI_OFF_WHITE;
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
        msg.Data<CtlPageMsgMetrics>() = {false, nullptr, TabProc, 0, 1, 0, HEIGHT, 0};
    else
        FrameCallBaseProc(msg);
}

// --- The window ---------------------------------------------------------------------------------------

class CGmChat final : public UiCtlInstance {
public:
    bool IsClosed() const { return m_state == CLOSED; }
    void Close() { Set(CLOSED, m_tab); }
    void Open() {
        if (IsClosed()) Set(OPEN, m_tab);
    }
    void OpenForOne() {
        if (IsClosed()) Set(OPEN_FOR_ONE, m_tab);
    }
    void Focus();
    void WriteTo(ChatTab tab, const char16_t * name);

private:
    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnKeyDown(const FrameMsgKeyDown & key) override;
    void OnChar(const FrameMsgChar & typed) override;
    void OnKeyUp() { SelectPressed(m_pressed); }
    void SelectPressed(ChatTab tab);
    void OnHit(FrameMsgHitTestClient & hit) {
        if (m_state != OPEN) hit.element = FRAME_ELEMENT_NONE;
    }

    // --- Its state
    void Set(State state, ChatTab tab);
    State OpenState() const { return m_state == CLOSED ? OPEN_FOR_ONE : m_state; }
    void MakeTabs();
    void RefreshTabs();
    bool HasTab(ChatTab tab) const { return CtlPageIsPageEnabled(Child(CHILD_TABS), static_cast<i32>(tab)); }
    ChatTab ChooseTab(ChatTab tab) const;
    ChatTab FirstTab() const;
    // It holds on the next map too. Who watches a match has other tabs there than at home.
    static void Keep(ChatTab tab) {
        if (!MissionCliIsObserver()) PrefSetValue(PREF_VALUE_CHAT_TAB, tab);
    }
    void Choose(State state, ChatTab tab) {  // by the player's own hand
        Keep(tab);
        Set(state, tab);
    }
    bool ShowsFirstHint() const {
        return MissionCliGetMap() == MISSION_MAP_OUTPOST && PrefGetFlag(PREF_FLAG_FIRST_CHAT);
    }

    // --- What is written
    std::u16string Text(u32 child) const;
    void SetMessage(const char16_t * text);
    void OnMessageChanged();
    void Begin(const char16_t * text) {  // another line
        ChatEditResetHistory();
        SetMessage(text);
    }
    u32 Room() const;  // for the message, in characters
    void SetMaxChars() { CtlEditSetMaxChars(Child(CHILD_MESSAGE), Room() + 1); }
    void CheckText();
    void Warn(TextId text);
    void Send();
    void Leave();  // gives the keys back to the game
    void Restore();
    void RefreshNames();

    // --- What happens to it
    void OnMessageKey(EditKey & ask);
    void OnNameKey(EditKey & ask);
    void OnNameChar(EditChar & ask);
    void OnColor(EditColor & ask);
    void OnNameChanged() { SetMaxChars(), CheckText(); }
    void OnNameFocus(const EditFocusChanged & name) {
        if (name.hasFocus) RefreshNames();
    }
    void OnMessageGoes() {
        if (!Text(CHILD_MESSAGE).empty()) PrefSetValue(PREF_VALUE_CHAT_TAB, m_tab);  // with whom it is for
        ChatEditSaveMessage(Text(CHILD_MESSAGE).c_str(), FrameHasFocus(Child(CHILD_MESSAGE)));
    }
    void OnNameGoes() { ChatEditSaveName(Text(CHILD_NAME).c_str(), FrameHasFocus(Child(CHILD_NAME))); }
    void OnSender(const ChatSenderClicked & sender) { WriteTo(CHAT_TAB_WHISPER, sender.name); }
    void OnTab(const PageSelected & selected);
    void OnStateButton() { Set(m_state == CLOSED ? OPEN : CLOSED, m_tab); }

    void OnInsert(const ChatInsert & insert);
    void OnGuild() { m_isInGuild = true, RefreshTabs(); }
    void OnNoGuild() { m_isInGuild = false, RefreshTabs(); }

    static constexpr u32 NAME_CHARS = 20;

    State m_state = STATES;
    ChatTab m_tab = CHAT_TABS;
    ChatTab m_pressed = CHAT_TABS;  // by its key; what that writes may mean another one
    u32 m_failures = 0;             // of the text: it cannot be sent
    bool m_isInGuild = !GuildCliHasData() || GuildCliGetPlayerGuildId() != 0;
};

}  // namespace

void CGmChat::OnCreate(FrameParam) {
    constexpr u32 MESSAGE_STYLES = CTL_EDIT_STYLE_KEEP_SELECTION | CTL_EDIT_STYLE_ENABLE_IME;
    constexpr u32 NAME_STYLES = CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_LOWER_CASE | CTL_EDIT_STYLE_UPPER_CASE |
                                CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_MULTIWORD |
                                CTL_EDIT_STYLE_NUMERIC | CTL_EDITAUTOCOMPLETE_STYLE_SHOW_ALL;
    constexpr TextId TEXT_NAME{730};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_STATE, u"BtnStateSwitch", UiCtlInstanceProc<CStateButton>, TEXT_EMPTY, CTLBTN_STYLE_ON_PRESS},
        {CHILD_MESSAGE, u"EditMessage", UiCtlEditProc, TEXT_EMPTY, MESSAGE_STYLES},
        {CHILD_NAME, u"EditName", UiCtlEditAutoCompleteProc, TEXT_EMPTY, NAME_STYLES},
        {CHILD_FILTERS, u"Filters", GmChatFiltersProc},
        {CHILD_LOG, u"Log", GmChatLogProc},
        {CHILD_TABS, u"Tabs", TabsProc},
    };
    if (!CreateChildren(CHILDREN, u"GmChat")) return;
    FrameSetDepth(Child(CHILD_LOG), -1);
    for (const u32 edit : {CHILD_MESSAGE, CHILD_NAME}) {
        FrameSubclass(Child(edit), EditProc);
        FrameSetMouseFlags(Child(edit), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    }
    CtlEditSetMaxChars(Child(CHILD_NAME), NAME_CHARS + 1);
    CtlEditSetHintText(Child(CHILD_NAME), TextEncode(TEXT_NAME));
    MakeTabs();

    HandleChild(CHILD_STATE, &CGmChat::OnStateButton);
    HandleChild<EditChanged>(CHILD_MESSAGE, &CGmChat::OnMessageChanged);
    HandleChild(CHILD_MESSAGE, &CGmChat::OnMessageKey);
    HandleChild(CHILD_MESSAGE, &CGmChat::OnColor);
    HandleChild<ChildDestroying>(CHILD_MESSAGE, &CGmChat::OnMessageGoes);
    HandleChild<EditChanged>(CHILD_NAME, &CGmChat::OnNameChanged);
    HandleChild<EditCandidateSelected>(CHILD_NAME, &CGmChat::Focus);
    HandleChild(CHILD_NAME, &CGmChat::OnNameFocus);
    HandleChild(CHILD_NAME, &CGmChat::OnNameKey);
    HandleChild(CHILD_NAME, &CGmChat::OnNameChar);
    HandleChild<ChildDestroying>(CHILD_NAME, &CGmChat::OnNameGoes);
    HandleChild(CHILD_LOG, &CGmChat::OnSender);
    HandleChild(CHILD_TABS, &CGmChat::OnTab);

    Handle<FrameMsgHitTestClient>(&CGmChat::OnHit);
    Handle<FrameMsgKeyUp>(&CGmChat::OnKeyUp);
    Listen<ChatInsert>(&CGmChat::OnInsert);
    Listen<GuildLoaded>(&CGmChat::OnGuild);
    Listen<GuildCleared>(&CGmChat::OnNoGuild);
    for (u32 tab = 0; tab < CHAT_TABS; ++tab)
        FrameRegisterKey(Id(), ChatTabGetInfo(static_cast<ChatTab>(tab)).key, FRAME_KEY_SHIFT);
    FrameRegisterKey(Id(), CONST_KEY_COMMAND_LINE, FRAME_KEY_ANY_MODIFIERS);
    Restore();
}

// As it was on the last map, with what was not sent there.
void CGmChat::Restore() {
    char16_t message[CHAT_EDIT_CHARS], name[CHAT_EDIT_CHARS];
    const bool wroteMessage = ChatEditGetMessage(message), wroteName = ChatEditGetName(name);
    CtlEditSetText(Child(CHILD_MESSAGE), message);
    const char16_t * last = ChatEditGetLastWhisperName();
    CtlEditSetText(Child(CHILD_NAME), name[0] || !last ? name : last);

    u32 state = PrefGetValue(PREF_VALUE_CHAT_STATE), tab = PrefGetValue(PREF_VALUE_CHAT_TAB);
    if (state >= STATES) state = CLOSED;
    if (state == CLOSED && ShowsFirstHint()) state = OPEN_FOR_ONE;
    if (tab >= CHAT_TABS || (tab == CHAT_TAB_WHISPER && Text(CHILD_NAME).empty())) tab = CHAT_TAB_ALL;
    Set(static_cast<State>(state), ChooseTab(static_cast<ChatTab>(tab)));
    if (wroteMessage && m_state != CLOSED) FrameSetFocus(Child(CHILD_MESSAGE));
    if (wroteName && m_state != CLOSED && m_tab == CHAT_TAB_WHISPER) FrameSetFocus(Child(CHILD_NAME));
}

void CGmChat::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 GROUND = 0xA0101418;
    if (m_state != OPEN) return;
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        FrameContentAddColor(Id(), draw.client, GROUND, FRAME_LAYER_BACKGROUND);
    if (draw.Has(FRAME_LAYER_BACKGROUND_2))
        UiArtDraw(Id(), draw.outer, SKIN_PANEL_RIM, FRAME_LAYER_BACKGROUND_2);
}

// --- Its state ----------------------------------------------------------------------------------------

void CGmChat::Set(State state, ChatTab tab) {
    constexpr TextId TEXT_FIRST{728}, TEXT_WHISPER{729};
    if (state == m_state && tab == m_tab) return;
    const bool isOpen = state != CLOSED, isWhisper = tab == CHAT_TAB_WHISPER;
    if (!isOpen && (FrameHasFocus(Child(CHILD_MESSAGE)) || FrameHasFocus(Child(CHILD_NAME))))
        FrameSetFocus(FRAME_NONE);
    if (std::exchange(m_state, state) != state) PrefSetValue(PREF_VALUE_CHAT_STATE, state);
    m_tab = tab;

    // What is let go over it does not fall on the ground behind it, and who turns the wheel there does not mean the eye.
    const FrameMouseBits kept = FRAME_MOUSE_DROP | FRAME_MOUSE_WHEEL;
    FrameSetMouseFlags(Id(), state == OPEN ? kept : FRAME_MOUSE_NONE, kept);
    FrameShow(Child(CHILD_FILTERS), state == OPEN);
    FrameShow(Child(CHILD_TABS), isOpen);
    FrameShow(Child(CHILD_MESSAGE), isOpen);
    FrameShow(Child(CHILD_NAME), isOpen && isWhisper);
    ChatLogSetOpen(Child(CHILD_LOG), state == OPEN);
    CtlCall(Child(CHILD_STATE), &CStateButton::SetOpen, isOpen);
    if (isOpen) FrameSetForm(Id(), isWhisper ? u"GmChat-NameAndMessage" : u"GmChat-MessageOnly");
    CtlPageSelectPage(Child(CHILD_TABS), static_cast<i32>(tab));
    CtlEditSetHintText(Child(CHILD_MESSAGE), isWhisper          ? TextEncode(TEXT_WHISPER)
                                             : ShowsFirstHint() ? TextEncode(TEXT_FIRST)
                                                                : nullptr);
    FrameContentClear(Id());
    FrameContentClear(Child(CHILD_MESSAGE));
    FrameInvalidateLayout(Id());
    SetMaxChars();
    CheckText();
}

void CGmChat::MakeTabs() {
    constexpr TextId WATCHERS{724};
    static constexpr struct {
        ChatTab tab;
        TextId text;
    } TABS[] = {{CHAT_TAB_ALL, TextId{722}},        {CHAT_TAB_GUILD, TextId{723}},
                {CHAT_TAB_TEAM, TextId{725}},       {CHAT_TAB_TRADE, TextId{726}},
                {CHAT_TAB_ALLIANCE, TextId{16194}}, {CHAT_TAB_WHISPER, TextId{727}}};
    for (const auto & row : TABS) {
        const bool isWatching = row.tab == CHAT_TAB_TEAM && MissionCliIsObserver();
        CtlPageAddPage(Child(CHILD_TABS), TextEncode(isWatching ? WATCHERS : row.text), 0,
                       static_cast<i32>(row.tab), PageProc);
    }
    RefreshTabs();
}

void CGmChat::RefreshTabs() {
    const FrameId tabs = Child(CHILD_TABS);
    for (u32 i = 0; i < CHAT_TABS; ++i) {
        const ChatTab tab = static_cast<ChatTab>(i);
        const bool isPublic = tab == CHAT_TAB_ALL || tab == CHAT_TAB_TRADE,
                   isOfGuild = tab == CHAT_TAB_GUILD || tab == CHAT_TAB_ALLIANCE;
        const bool isAble = !(isPublic && MissionCliIsObserver()) && !(isOfGuild && !m_isInGuild);
        (isAble ? CtlPageEnablePage : CtlPageDisablePage)(tabs, static_cast<i32>(i));
    }
    if (m_state != STATES) Set(m_state, ChooseTab(m_tab));
}

// What is being written is for those of its tab, also while that is not there: the guild may be told of later.
ChatTab CGmChat::ChooseTab(ChatTab tab) const {
    return HasTab(tab) || CtlEditGetTextLength(Child(CHILD_MESSAGE)) ? tab : FirstTab();
}
ChatTab CGmChat::FirstTab() const {
    if (MissionCliIsObserver()) return CHAT_TAB_TEAM;  // who watches with him, not allies in all towns
    u32 tab = 0;
    while (tab < CHAT_TABS - 1 && !HasTab(static_cast<ChatTab>(tab))) ++tab;
    return static_cast<ChatTab>(tab);
}

// Another line, for those of a tab. name: to whom he whispers; none: to whoever stands there, or else with whom he has
// whispered last.
void CGmChat::WriteTo(ChatTab tab, const char16_t * name) {
    if (!HasTab(tab)) return;
    char16_t plain[CHAT_EDIT_CHARS] = {};
    if (name) ChatCopyWithoutSuffix(plain, name, ArrayLength(plain));
    Choose(OpenState(), tab);
    Begin(u"");
    if (tab == CHAT_TAB_WHISPER) {
        const char16_t * const last = Text(CHILD_NAME).empty() ? ChatEditGetLastWhisperName() : nullptr;
        if (const char16_t * const whom = plain[0] ? plain : last) CtlEditSetText(Child(CHILD_NAME), whom);
        OnNameChanged();
    }
    Focus();
}

void CGmChat::Focus() {
    if (m_state == CLOSED) return;
    const bool wantsName = m_tab == CHAT_TAB_WHISPER && Text(CHILD_NAME).empty();
    FrameSetFocus(Child(wantsName ? CHILD_NAME : CHILD_MESSAGE));
}

void CGmChat::OnTab(const PageSelected & selected) {
    const auto tab = static_cast<ChatTab>(selected.page);
    if (!VERIFY(tab < CHAT_TABS)) return;
    Choose(m_state, tab);
    Focus();
}

// --- What is written ------------------------------------------------------------------------------------

std::u16string CGmChat::Text(u32 child) const {
    char16_t text[2 * CHAT_EDIT_CHARS];
    CtlEditGetText(Child(child), text, ArrayLength(text));
    return text;
}

void CGmChat::SetMessage(const char16_t * text) {
    CtlEditSetText(Child(CHILD_MESSAGE), text);
    CheckText();
}

u32 CGmChat::Room() const {
    const u32 taken = m_tab == CHAT_TAB_WHISPER ? static_cast<u32>(Text(CHILD_NAME).size()) : 0;
    return CHAT_TYPED_CHARS - std::min(taken, CHAT_TYPED_CHARS);
}

// Marks what the others could not read. It cannot be sent.
void CGmChat::CheckText() {
    if (m_tab >= CHAT_TABS) return;
    constexpr TextId TEXT_NO_TEXT{715}, TEXT_OTHER_SCRIPT{714};
    const std::u16string text = Text(CHILD_MESSAGE);
    const ChatChannel channel = ChatTabGetInfo(m_tab).channel;
    const bool isOfDistrict = channel == CHAT_ALL || channel == CHAT_TEAM || channel == CHAT_TRADE;
    const bool everyScript = !isOfDistrict || MissionCliIsObserver() || MissionCliIsScriptFreeDistrict();
    char16_t copy[CHAT_EDIT_CHARS];
    u32 failures = 0;
    GmChatTextSanitize(copy, text.c_str(), ArrayLength(copy), GcGetTerritory(), everyScript, &failures);
    if (m_state == CLOSED) failures = 0;  // the warning goes with the line

    std::vector<u32> marks(text.size());
    const usize checked = StrLen(copy);
    for (usize i = 0; i < marks.size(); ++i) marks[i] = i >= checked || copy[i] != text[i];
    const bool isMarked = std::ranges::find(marks, 1u) != marks.end();
    CtlEditSetHighlights(Child(CHILD_MESSAGE), isMarked ? static_cast<u32>(marks.size()) : 0, marks.data());
    if (std::exchange(m_failures, failures) == failures) return;
    Warn(failures & GM_CHAT_INVALID_CHARACTER ? TEXT_NO_TEXT
         : failures & GM_CHAT_OTHER_SCRIPT    ? TEXT_OTHER_SCRIPT
                                              : TEXT_NONE);
}

void CGmChat::Warn(TextId text) {
    DestroyChild(CHILD_WARNING);
    if (text == TEXT_NONE) return;
    const FrameGeometry tabs = FrameGetGeometry(Child(CHILD_TABS));
    const FrameId tip = FrameCreate(Id(), 0, CHILD_WARNING, UiTipTextProc, TextEncode(text));
    FrameIgnoreMouse(tip);
    FrameSetDepth(tip, 1);
    FrameMove(tip, {tabs.position.x, tabs.position.y + tabs.size.y + 2});
}

// A sign at its front says for whom a line is, however it came there: it is gone, and its tab is chosen. So the player
// always sees to whom he writes.
void CGmChat::OnMessageChanged() {
    std::u16string text = Text(CHILD_MESSAGE), name;
    const ChatTab tab = ChatTabOfSign(text[0]);
    if (tab == CHAT_TABS || !HasTab(tab) || CtlEditIsComposing(Child(CHILD_MESSAGE))) return CheckText();
    text.erase(0, 1);
    const usize comma = text.find(u',');  // "Name,text, as it is sent
    if (tab == CHAT_TAB_WHISPER && comma && comma <= NAME_CHARS) {
        name = text.substr(0, comma);
        text.erase(0, comma + 1);
    }
    WriteTo(tab, name.c_str());
    SetMessage(text.c_str());
}

void CGmChat::Leave() {
    Begin(u"");
    FrameSetFocus(FRAME_NONE);
    if (m_state == OPEN_FOR_ONE) Set(CLOSED, m_tab);
}

void CGmChat::Send() {
    const std::u16string text = Text(CHILD_MESSAGE), name = Text(CHILD_NAME);
    // What he means for a guild that he does not have nobody else hears: the server tells him.
    const ChatTab meant = ChatTabOfSign(text[0]);
    const bool isForNobody = (meant == CHAT_TAB_GUILD || meant == CHAT_TAB_ALLIANCE) && !HasTab(meant);
    const bool isPlain = !text.empty() && text[0] != '/' && !isForNobody;
    if (isPlain && m_tab == CHAT_TAB_WHISPER && name.empty()) return Focus();
    if (isPlain && !HasTab(m_tab)) return Set(m_state, FirstTab());  // he sees to whom it would go now
    const std::u16string line = isForNobody ? text : ChatBuildLine(m_tab, name.c_str(), text.c_str());
    if (!line.empty()) {
        ChatEditAddHistory(text.c_str());
        const bool isDone = ChatRunCommand(m_tab, name.c_str(), text.c_str());
        if (!isDone) {
            CommSendChat(line.c_str(), text[0] == '/' ? AvSelectGetManualTarget() : 0);
            Keep(m_tab);
        }
        if (IsDestroyed()) return;
        if (ShowsFirstHint()) {
            PrefSetFlag(PREF_FLAG_FIRST_CHAT, false);
            CtlEditSetHintText(Child(CHILD_MESSAGE), nullptr);
        }
    }
    Leave();
}

void CGmChat::OnInsert(const ChatInsert & insert) {
    constexpr TextId TEXT_NO_ROOM{63457};
    if (!insert.text) return;
    if (m_state == CLOSED) Set(OPEN, m_tab);
    const std::u16string text = Text(CHILD_MESSAGE) + insert.text;
    if (text.size() > Room()) return CommPostCodedText(CHAT_ERROR, TextEncode(TEXT_NO_ROOM));
    SetMessage(text.c_str());
    OnMessageChanged();
    if (!IsDestroyed()) Focus();
}

void CGmChat::RefreshNames() {
    TArray<char16_t> names;
    ChatEditGetNameSet(&names);
    std::vector<const CodedChar *> texts;
    for (const char16_t * name = names.begin(); name && name < names.end(); name += StrLen(name) + 1)
        texts.push_back(TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}));
    CtlEditAutoCompleteSetCandidates(Child(CHILD_NAME), static_cast<u32>(texts.size()), texts.data());
}

// --- Keys -----------------------------------------------------------------------------------------------

// While the player walks. What such a key writes reaches the window alone.
void CGmChat::OnKeyDown(const FrameMsgKeyDown & key) {
    if (key.key.key == CONST_KEY_COMMAND_LINE) {
        Set(OpenState(), m_tab);
        Begin(u"/");
        FrameSetFocus(Child(CHILD_MESSAGE));
        return;
    }
    for (u32 tab = 0; tab < CHAT_TABS; ++tab)
        if (ChatTabGetInfo(static_cast<ChatTab>(tab)).key == key.key.key) {
            m_pressed = static_cast<ChatTab>(tab);
            FrameRegisterChars(Id());
        }
}

// The signs lie on other keys elsewhere: what is printed on them counts.
void CGmChat::OnChar(const FrameMsgChar & typed) {
    const ChatTab tab = ChatTabOfSign(typed.character);
    SelectPressed(tab < CHAT_TABS ? tab : m_pressed);
}
void CGmChat::SelectPressed(ChatTab tab) {
    if (std::exchange(m_pressed, CHAT_TABS) == CHAT_TABS) return;
    FrameUnregisterChars(Id());
    WriteTo(tab, nullptr);
}

// In the name's field, which takes no signs.
void CGmChat::OnNameChar(EditChar & ask) {
    const ChatTab tab = ChatTabOfSign(ask.character);
    ask.isTaken = tab < CHAT_TABS && Text(CHILD_NAME).empty();
    if (ask.isTaken) WriteTo(tab, nullptr);
}

void CGmChat::OnMessageKey(EditKey & ask) {
    if (CtlEditIsComposing(Child(CHILD_MESSAGE))) return;
    ask.isTaken = true;
    switch (ask.key) {
    case OS_KEY_ESCAPE: return Leave();
    case OS_KEY_ENTER:
    case OS_KEY_PAD_ENTER: return m_failures || ask.isRepeat ? void() : Send();  // the press that opened it?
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
    ask.isTaken = false;
}

void CGmChat::OnNameKey(EditKey & ask) {
    const bool isEnter = ask.key == OS_KEY_ENTER || ask.key == OS_KEY_PAD_ENTER;
    if (!isEnter && ask.key != OS_KEY_TAB && ask.key != OS_KEY_ESCAPE) return;
    if (CtlEditIsComposing(Child(CHILD_NAME))) return;
    ask.isTaken = true;
    if (ask.key == OS_KEY_TAB || (isEnter && !Text(CHILD_NAME).empty())) {
        FrameSetFocus(Child(CHILD_MESSAGE));
        return;
    }
    FrameSetFocus(FRAME_NONE);
    if (m_state == OPEN_FOR_ONE) Set(CLOSED, m_tab);
}

void CGmChat::OnColor(EditColor & ask) {
    const bool isPlain = m_failures || Text(CHILD_MESSAGE)[0] == '/';
    if (!isPlain && m_tab < CHAT_TABS) ask.color = ChatTabGetInfo(m_tab).color;
}

void GmChatProc(const FrameMsg & msg) { UiCtlInstanceProc<CGmChat>(msg); }
bool GmChatIsClosed(FrameId chat) { return CtlCallOr(true, chat, &CGmChat::IsClosed); }
void GmChatClose(FrameId chat) { CtlCall(chat, &CGmChat::Close); }
void GmChatOpen(FrameId chat) { CtlCall(chat, &CGmChat::Open); }
void GmChatOpenForOneLine(FrameId chat) { CtlCall(chat, &CGmChat::OpenForOne); }
void GmChatFocus(FrameId chat) { CtlCall(chat, &CGmChat::Focus); }
void GmChatWhisper(FrameId chat, const char16_t * name) {
    CtlCall(chat, &CGmChat::WriteTo, CHAT_TAB_WHISPER, name);
}

// --- For others -----------------------------------------------------------------------------------------

bool GmChatIsCallKeyDown() { return !MissionCliIsObserver() && GmIsActionHeld(CONST_KEY_CALL); }
bool GmChatIsCallClick(const FrameMouse & press) { return !press.isDouble && GmChatIsCallKeyDown(); }

static constexpr u32 OTHER_COLOR = 0xFFCCCCCC;
static constexpr struct {
    u32 text, name;
} COLORS[COMM_TYPES] = {
    {0xFFE0E0E0, 0xFFFFC060}, {0xFFE0E0E0, 0xFF60A0FF}, {0xFFC0D0FF, 0xFFC0D0FF}, {0xFFFFFFFF, 0xFFFFFF80},
    {0xFFB0B0B0, 0xFFCCCCCC}, {0xFF50FFDF, 0xFF50FFDF}, {0xFFFFFFFF, 0xFFFFFFFF}, {0xFFCCCCCC, 0xFFCCCCCC},
    {0xFF50FFDF, 0xFFCCCCCC}, {0xFFE0E0E0, 0xFF00FF60}, {0xFF80FF80, 0xFF80FF80}, {0xFFE0E0E0, 0xFF80C0FF},
    {0xFFFFC4C0, 0xFFFFC0C4}, {0xFFFF9020, 0xFFFF9020}, {0xFFE0E0E0, 0xFF80C0FF},
};
u32 GmChatGetChannelColor(ChatChannel channel) {
    return channel < COMM_TYPES ? COLORS[channel].text : OTHER_COLOR;
}
u32 GmChatGetChannelNameColor(ChatChannel channel) {
    return channel < COMM_TYPES ? COLORS[channel].name : OTHER_COLOR;
}
