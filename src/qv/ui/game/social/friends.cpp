// The lists of friends: who is here, who is not, who is ignored, and who was met of late.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "net/gamelib/gmname.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/friend/friend.h"
#include "qv/mission/mscli.h"
#include "qv/net/cli/gc.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictllist.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/social/charaction.h"
#include "qv/ui/game/social/friendrename.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/shared/uireauth.h"
#include "qv/ui/uievents.h"
#include <string>

namespace {

constexpr u32 ACTIONS(std::initializer_list<CharAction> actions) {
    u32 bits = 0;
    for (const CharAction action : actions) bits |= 1u << action;
    return bits;
}

enum Group : u32 {
    GROUP_ONLINE,
    GROUP_OFFLINE,
    GROUP_IGNORED,
    GROUP_MET,
    GROUP_TRADED,
    GROUPS,
};
struct GroupRow {
    FriendCategory category;
    TextId name;
    u32 actions;
    u32 color;
    u32 most = 0;  // that can be added by name; 0: none
    TextId hint = TEXT_NONE;
};
constexpr GroupRow GROUP[GROUPS] = {
    {FRIEND_FRIEND, TextId{486},
     ACTIONS({CHAR_ACTION_WHISPER, CHAR_ACTION_REMOVE, CHAR_ACTION_IGNORE, CHAR_ACTION_RENAME}), UI_CREAM,
     100, TextId{497}},
    {FRIEND_FRIEND, TextId{487}, ACTIONS({CHAR_ACTION_REMOVE, CHAR_ACTION_IGNORE, CHAR_ACTION_RENAME}),
     UI_GREY},
    {FRIEND_IGNORED, TextId{488}, ACTIONS({CHAR_ACTION_ADD, CHAR_ACTION_REMOVE_IGNORED, CHAR_ACTION_RENAME}),
     UI_OFF_WHITE, 20, TextId{498}},
    {FRIEND_MET, TextId{59771}, ACTIONS({CHAR_ACTION_WHISPER, CHAR_ACTION_ADD, CHAR_ACTION_IGNORE}),
     UI_OFF_WHITE},
    {FRIEND_TRADED, TextId{59772}, ACTIONS({CHAR_ACTION_WHISPER, CHAR_ACTION_ADD, CHAR_ACTION_IGNORE}),
     UI_OFF_WHITE},
};

Group GroupOf(const FriendRecord & record) {  // GROUPS: in none
    switch (record.category) {
    case FRIEND_FRIEND:
        return record.status == FRIEND_OFFLINE || record.status == FRIEND_UNKNOWN ? GROUP_OFFLINE
                                                                                  : GROUP_ONLINE;
    case FRIEND_IGNORED: return GROUP_IGNORED;
    case FRIEND_MET: return GROUP_MET;
    case FRIEND_TRADED: return GROUP_TRADED;
    default: return GROUPS;
    }
}

// --- somebody

class CFriend final : public GmDockPanel {  // createParam: a FriendRecord. Tells CharActionChosen
public:
    void Show(const FriendRecord & record);
    bool IsOf(const FriendRecord & record) const { return m_account == record.accountName; }

private:
    enum ChildCode : u32 {
        CHILD_ACTIONS,
        CHILD_NAME,
        CHILD_STATUS,
    };

    void OnCreate(FrameParam param) override;
    void OnAction(const CharActionChosen & chosen) { Notify(chosen); }
    bool CanWhisper() const { return GROUP[m_group].actions & 1u << CHAR_ACTION_WHISPER; }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDouble && mouse.button == FRAME_BUTTON_LEFT && CanWhisper())
            Notify(CharActionChosen{CHAR_ACTION_WHISPER});
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        constexpr u32 HOT = 0xFFFFF5DF;
        if (const FrameId name = Child(CHILD_NAME))  // gone when the row goes under the mouse
            CtlTextSetColor(name, focus.hasFocus && CanWhisper() ? HOT : GROUP[m_group].color);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 1, 0, 1}; }
    void Place(GmDockLayout & place) override {
        constexpr f32 GAP = 4;
        place.Add(Child(CHILD_ACTIONS), GM_DOCK_LEFT);
        place.AddSpace(GAP, FRAME_MARGIN_LEFT);
        place.Add(Child(CHILD_STATUS), GM_DOCK_RIGHT);
        place.AddSpace(GAP, FRAME_MARGIN_RIGHT);
        place.Add(Child(CHILD_NAME), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }

    Group m_group = GROUP_ONLINE;
    std::u16string m_account;
};

const CodedChar * NameOf(const FriendRecord & record) {
    constexpr TextId TEXT_PLAYS{489}, TEXT_PLACE{2067};
    const CodedChar * name = TextEncode(TEXT_PLAIN, {{TEXT_STR1, record.accountName}});
    const Group group = GroupOf(record);
    if (group == GROUP_OFFLINE || group == GROUP_IGNORED) return name;
    if (record.characterName[0] && StrCmp(record.accountName, record.characterName))
        name = TextEncode(TEXT_PLAYS, {{TEXT_STR1, record.accountName}, {TEXT_STR2, record.characterName}});
    if (record.map && record.map < MISSIONS)
        name =
            TextAppend(name, TEXT_PLACE,
                       {{TEXT_STR1, u""}, {TEXT_CODED2, TextEncode(ConstMissionGet(record.map).nameText)}});
    return name;
}

void NameProc(const FrameMsg & msg) {  // on top of a text: one without room for all of it ends in dots
    constexpr f32 FAR = 1e5f;
    const auto * draw = msg.As<FrameMsgDraw>();
    if (!draw || !draw->Has(FRAME_LAYER_TEXT)) return FrameCallBaseProc(msg);
    const std::u16string name = CtlTextGetDecodedText(msg.frame), dots = u"...";
    const auto line = [&](const std::u16string & text, f32 width) {
        return FrameText{.text = text.c_str(),
                         .rect = {0, 0, width, draw->size.y},
                         .layout = FRAME_TEXT_SINGLE_LINE,
                         .color = CtlTextGetColor(msg.frame)};
    };
    const auto fitting = [&](f32 width) {
        u32 chars = 0;
        FrameTextLayoutParams params = {.chars = &chars};
        FrameTextLayout(msg.frame, line(name, width), &params, nullptr);
        return chars;
    };
    if (fitting(draw->size.x) == name.size()) return FrameCallBaseProc(msg);
    const u32 kept = fitting(draw->size.x - FrameMeasureText(msg.frame, line(dots, FAR)).x);
    FrameContentAddText(msg.frame, line(name.substr(0, kept) + dots, FAR));
}

void CFriend::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<FriendRecord>())) return;
    const auto & record = *param.As<FriendRecord>();
    m_group = GroupOf(record);
    m_account = record.accountName;
    const CharActionParam actions = {GROUP[m_group].actions, record.accountName};
    FrameCreate(Id(), 0, CHILD_ACTIONS, CharActionProc, &actions);
    HandleChild(CHILD_ACTIONS, &CFriend::OnAction);
    const FrameId name = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc);
    FrameSubclass(name, NameProc);
    CtlTextSetColor(name, GROUP[m_group].color);
    Show(record);
}

void CFriend::Show(const FriendRecord & record) {
    constexpr TextId TEXT_BUSY{496}, TEXT_AWAY{495};
    CtlTextSetCodedText(Child(CHILD_NAME), NameOf(record));
    DestroyChild(CHILD_STATUS);
    FrameInvalidateLayout(Id());
    if (record.status != FRIEND_BUSY && record.status != FRIEND_AWAY) return;
    const FrameId status = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_STATUS, CtlTextProc,
                                       TextEncode(record.status == FRIEND_BUSY ? TEXT_BUSY : TEXT_AWAY));
    CtlTextSetColor(status, UI_OFF_WHITE);
}

// The field to add somebody stands before all names.
bool ComesAfter(FrameId a, FrameId b) {
    const FriendRecord *first = FriendGet(static_cast<u32>(FrameGetUserData(a))),
                       *second = FriendGet(static_cast<u32>(FrameGetUserData(b)));
    return first && (!second || StrCmpI(first->accountName, second->accountName) > 0);
}

// --- the player himself

class COwnStatus final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_LABEL,
        CHILD_LIST,
    };

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_STATUS{490};
        static constexpr UiChild CHILDREN[] = {
            {CHILD_NAME, u"CharName", CtlTextProc},
            {CHILD_LABEL, u"StatusLabel", CtlTextProc, TEXT_STATUS, CTLTEXT_STYLE_MIDDLE},
            {CHILD_LIST, u"StatusList", UiCtlDropListProc},
        };
        if (!CreateChildren(CHILDREN, u"FriendsListStatus")) return;
        const char16_t * name = CharCliPlayerGetName(MissionCliGetPlayerId());
        FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
        CtlTextSetColor(Child(CHILD_NAME), UI_CREAM);
        CtlTextSetText(Child(CHILD_NAME), name ? name : u"");
        for (const auto & [text, status] : STATUS) {
            CtlDropListAddItem(Child(CHILD_LIST), TextEncode(text), status);
            if (status == FriendGetStatus())
                CtlDropListSetSelection(Child(CHILD_LIST), CtlDropListGetCount(Child(CHILD_LIST)) - 1);
        }
        HandleChild(CHILD_LIST, &COwnStatus::OnChosen);
    }
    void OnChosen(const ListSelected & selected) {
        if (selected.item < ArrayLength(STATUS)) FriendSetStatus(STATUS[selected.item].status);
    }

    static constexpr struct {
        TextId text;
        FriendStatus status;
    } STATUS[] = {{TextId{494}, FRIEND_ONLINE},
                  {TextId{491}, FRIEND_AWAY},
                  {TextId{492}, FRIEND_BUSY},
                  {TextId{493}, FRIEND_OFFLINE}};
};

// --- the lists

class CFriends final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_VIEW,
        CHILD_RENAME,
    };
    static constexpr u32 ITEM_STATUS = GROUPS;  // below: the groups
    static constexpr u32 ADD = 0;               // in a group's list, where friends have their numbers

    FrameId List(u32 group) const {
        return GmGroupGetList(CtlFrameListGetItemFrameId(Child(CHILD_VIEW), group));
    }
    FrameId AddBox(u32 group) const {
        return GROUP[group].most ? CtlFrameListGetItemFrameId(List(group), ADD) : FRAME_NONE;
    }

    void OnCreate(FrameParam) override;
    void OnGroup(const ItemNotified & notify);
    void OnRow(const RowNotified & row);
    void OnAddBox(u32 group, const FrameNotifyMsg & notify);
    void OnAction(u32 friendId, u32 action);

    void Add(const FriendRecord & record) {
        const u32 group = GroupOf(record);
        if (group == GROUPS) return;
        const FrameId item =
            CtlFrameListAddItem(List(group), 0, record.friendId, UiCtlInstanceProc<CFriend>, &record);
        FrameSetUserData(item, record.friendId);
        CtlFrameListResortItem(List(group), record.friendId);
    }
    void Remove(u32 friendId) {
        for (u32 group = 0; group < GROUPS; ++group)
            if (CtlFrameListGetItemFrameId(List(group), friendId))
                CtlFrameListRemoveItem(List(group), friendId);
    }
    void OnAdded(const FriendAdded & added) {
        Add(*added.friendRecord);
        Welcome(added.friendRecord->category);
        Refresh();
    }
    void OnRemoved(const FriendRemoved & removed) {
        Remove(removed.friendId);
        Refresh(removed.friendId);
    }
    void OnChanged(const FriendChanged & changed) {
        const FriendRecord & record = *changed.friendRecord;
        const u32 group = GroupOf(record);
        const FrameId row =
            group < GROUPS ? CtlFrameListGetItemFrameId(List(group), record.friendId) : FRAME_NONE;
        if (row && CtlCall(row, &CFriend::IsOf, record)) {  // his menu may be open
            CtlCall(row, &CFriend::Show, record);
        } else {
            Remove(record.friendId);
            Add(record);
        }
        if (record.category != changed.previousCategory) Welcome(record.category);
        Refresh();
    }
    void OnFailed() {  // the name stays, to be put right
        m_asked = 0;
        Refresh();
    }
    void Welcome(FriendCategory category) {  // somebody new: his name has left its box
        for (u32 group = 0; group < GROUPS; ++group) {
            const u32 bit = 1u << group;
            if (!(m_asked & bit) || GROUP[group].category != category) continue;
            m_asked &= ~bit;
            CtlEditSetText(AddBox(group), u"");
        }
    }
    void Refresh(u32 leaving = 0);

    u32 m_asked = 0;                 // groups whose box waits for the server, a bit each
    static inline u32 s_closed = 0;  // groups, a bit each, until the program ends
};

void CFriends::OnCreate(FrameParam) {
    constexpr u32 EDIT = CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_LOWER_CASE |
                         CTL_EDIT_STYLE_UPPER_CASE | CTL_EDIT_STYLE_ENABLE_IME | CTL_EDIT_STYLE_MULTIWORD |
                         CTL_EDIT_STYLE_NUMERIC;
    constexpr u32 NAME_CHARS = 20;
    static const CtlViewPage PAGE = {0, CtlFrameListProc};
    const FrameId view = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT | FRAME_STYLE_FILL_PARENT, CHILD_VIEW,
                                     UiCtlViewProc, &PAGE);
    CtlFrameListAddItem(view, FRAME_STYLE_SIZED, ITEM_STATUS, UiCtlInstanceProc<COwnStatus>);
    for (u32 i = 0; i < GROUPS; ++i) {
        const GmGroup group = {TextEncode(GROUP[i].name), !(s_closed >> i & 1), ComesAfter};
        CtlFrameListAddItem(view, 0, i, GmGroupProc, &group);
        if (!GROUP[i].most) continue;
        const FrameId edit = CtlFrameListAddItem(List(i), EDIT, ADD, GmEditProc);
        CtlEditSetMaxChars(edit, NAME_CHARS);
        CtlEditSetHintText(edit, TextEncode(GROUP[i].hint));
    }
    HandleChild(CHILD_VIEW, &CFriends::OnGroup);
    HandleChild(CHILD_VIEW, &CFriends::OnRow);
    Listen<FriendAdded>(&CFriends::OnAdded);
    Listen<FriendRemoved>(&CFriends::OnRemoved);
    Listen<FriendChanged>(&CFriends::OnChanged);
    Listen<FriendFailed>(&CFriends::OnFailed);
    u32 cursor = 0;
    while (const FriendRecord * record = FriendEnum(&cursor)) Add(*record);
    Refresh();
}

// A group without anybody in it is there only while somebody can be added.
void CFriends::Refresh(u32 leaving) {
    u32 count[GROUPS] = {}, cursor = 0;
    while (const FriendRecord * record = FriendEnum(&cursor))
        if (record->friendId != leaving && GroupOf(*record) < GROUPS) ++count[GroupOf(*record)];
    for (u32 group = 0; group < GROUPS; ++group) {
        const u32 all = group == GROUP_ONLINE ? count[GROUP_ONLINE] + count[GROUP_OFFLINE] : count[group];
        if (const FrameId box = AddBox(group)) {
            const bool hasRoom = all < GROUP[group].most;
            FrameEnable(box, hasRoom && !(m_asked >> group & 1));
            CtlFrameListShowItem(List(group), ADD, hasRoom);
        }
        CtlFrameListShowItem(Child(CHILD_VIEW), group, count[group] || all < GROUP[group].most);
    }
}

void CFriends::OnGroup(const ItemNotified & notify) {
    if (const auto * opened = notify.what.As<GroupOpened>())
        s_closed = (s_closed & ~(1u << notify.item)) | u32{!opened->isOpen} << notify.item;
}

void CFriends::OnRow(const RowNotified & row) {
    if (row.row == ADD) return OnAddBox(row.group, row.what);
    if (const auto * chosen = row.what.As<CharActionChosen>()) OnAction(row.row, chosen->action);
}

void CFriends::OnAddBox(u32 group, const FrameNotifyMsg & notify) {
    const FrameId box = notify.frame;
    if (notify.Is<EditEscape>()) return CtlEditSetText(box, u"");
    if (!notify.Is<EditEnter>()) return;
    char16_t name[20];
    CtlEditGetText(box, name, ArrayLength(name));
    GmNameNormalize(name);
    if (!name[0]) return;
    const FriendCategory category = GROUP[group].category;
    const FriendRecord * known = FriendFindByName(name);
    if (known && known->category == category) return CtlEditSetText(box, u"");  // nobody would answer
    m_asked |= 1u << group;
    FrameEnable(box, false);
    if (known)
        FriendMove(known->friendId, category);
    else
        FriendAdd(name, name, category);
}

void CFriends::OnAction(u32 friendId, u32 action) {
    const FriendRecord * record = FriendGet(friendId);
    if (!record) return;
    switch (action) {
    case CHAR_ACTION_WHISPER:
        return FrameBroadcast(
            WhisperStart{record->characterName[0] ? record->characterName : record->accountName});
    case CHAR_ACTION_ADD: return FriendMove(friendId, FRIEND_FRIEND);
    case CHAR_ACTION_IGNORE: return FriendMove(friendId, FRIEND_IGNORED);
    case CHAR_ACTION_REMOVE:
    case CHAR_ACTION_REMOVE_IGNORED: return FriendRemove(friendId);
    case CHAR_ACTION_RENAME:
        DestroyChild(CHILD_RENAME);
        FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_RENAME, FriendRenameProc, record);
        return;
    }
}

// --- the window: without a login there is nothing to show

class CFriendsWindow final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_LISTS,
        CHILD_LOGIN,
    };

    void OnCreate(FrameParam) override {
        FrameSubscribe<FrameMsgAppEvent>(Id());
        Show(GcFriendsAvailable());
    }
    void OnAppEvent(const FrameMsgAppEvent & event) override {
        if (event.code == GC_EVENT_FRIENDS)
            Show(static_cast<const GcFriends *>(event.data)->isAvailable != 0);
    }
    void Show(bool isAvailable) {
        const u32 wanted = isAvailable ? CHILD_LISTS : CHILD_LOGIN;
        if (Child(wanted)) return;
        FrameDestroyChildren(Id());
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, wanted,
                    isAvailable ? UiCtlInstanceProc<CFriends> : UiReauthPanelProc);
    }
};

}  // namespace

void FriendsProc(const FrameMsg & msg) { UiCtlInstanceProc<CFriendsWindow>(msg); }
