// The friends window: friends online and offline, ignored players, and players met recently.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/edit/ctledit.h"
#include "engine/gr/fnt/grfont.h"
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
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmgroup.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/social/charaction.h"
#include "qv/ui/game/social/friendrename.h"
#include "qv/ui/game/social/socialwindows.h"
#include "qv/ui/shared/uireauth.h"
#include "qv/ui/uievents.h"
#include <string>

namespace {

// Packs actions into a bit set: an action with value n sets bit n, so values 1 and 3 give 2 | 8 =
// 10. The values must stay below 32. Being constexpr, it lets GROUP_INFOS be built at compile
// time.
constexpr u32 MakeActionMask(std::initializer_list<CharAction> actions) {
    u32 mask = 0;
    for (const CharAction action : actions) mask |= 1u << action;
    return mask;
}

// The value of a group serves three purposes: index into GROUP_INFOS, item code in the view, and
// bit number in the pending and closed masks. The order here must therefore match the table.
// GROUPS is both the count and the result for a record that belongs to no group.
enum Group : u32 {
    GROUP_ONLINE,
    GROUP_OFFLINE,
    GROUP_IGNORED,
    GROUP_MET,
    GROUP_TRADED,
    GROUPS,
};
struct GroupInfo {
    FriendCategory category;
    TextId name;
    // Bits from MakeActionMask. They go to the action menu of a row, and the whisper bit also
    // decides whether a double click and the hover colour work.
    u32 actionMask;
    u32 color;
    u32 maxEntries = 0;  // 0: players cannot be added by name
    TextId hint = TEXT_NONE;
};
// Online and offline friends share one category and are told apart by status alone. Just the
// online entry has a limit and a hint, so friends are added through that group, and Refresh counts
// both groups against its limit of 100.
constexpr GroupInfo GROUP_INFOS[GROUPS] = {
    {FRIEND_FRIEND, TextId{486},
     MakeActionMask({CHAR_ACTION_WHISPER, CHAR_ACTION_REMOVE, CHAR_ACTION_IGNORE, CHAR_ACTION_RENAME}),
     UI_CREAM, 100, TextId{497}},
    {FRIEND_FRIEND, TextId{487}, MakeActionMask({CHAR_ACTION_REMOVE, CHAR_ACTION_IGNORE, CHAR_ACTION_RENAME}),
     UI_GREY},
    {FRIEND_IGNORED, TextId{488},
     MakeActionMask({CHAR_ACTION_ADD, CHAR_ACTION_REMOVE_IGNORED, CHAR_ACTION_RENAME}), UI_OFF_WHITE, 20,
     TextId{498}},
    {FRIEND_MET, TextId{59771}, MakeActionMask({CHAR_ACTION_WHISPER, CHAR_ACTION_ADD, CHAR_ACTION_IGNORE}),
     UI_OFF_WHITE},
    {FRIEND_TRADED, TextId{59772}, MakeActionMask({CHAR_ACTION_WHISPER, CHAR_ACTION_ADD, CHAR_ACTION_IGNORE}),
     UI_OFF_WHITE},
};

Group GetFriendGroup(const FriendRecord & record) {  // GROUPS: none
    switch (record.category) {
    // Busy and away friends count as online. A status that is not known yet is treated as offline,
    // so such a friend gets no whisper action.
    case FRIEND_FRIEND:
        return record.status == FRIEND_OFFLINE || record.status == FRIEND_UNKNOWN ? GROUP_OFFLINE
                                                                                  : GROUP_ONLINE;
    case FRIEND_IGNORED: return GROUP_IGNORED;
    case FRIEND_MET: return GROUP_MET;
    case FRIEND_TRADED: return GROUP_TRADED;
    // Callers must test for GROUPS before they use the result as an index, because GROUP_INFOS has
    // no entry for it.
    default: return GROUPS;
    }
}

// --- row of a player

class CFriendRow final : public GmDockPanel {  // createParam: a FriendRecord. Notifies with CharActionChosen
public:
    // Updates the name and the status label only. The group, the colour and the action menu are
    // fixed in OnCreate, so a record that moves to another group needs a new row.
    void Refresh(const FriendRecord & record);
    // The action menu was created with this account name. If the name has changed, OnFriendChanged
    // replaces the row instead of refreshing it.
    bool IsSameAccount(const FriendRecord & record) const { return m_account == record.accountName; }

private:
    enum ChildCode : u32 {
        CHILD_ACTIONS,
        CHILD_NAME,
        CHILD_STATUS,
    };

    void OnCreate(FrameParam param) override;
    void OnActionChosen(const CharActionChosen & chosen) { Notify(chosen); }
    // The shift binds tighter than the &, so this tests the single whisper bit of the group's
    // mask.
    bool CanWhisper() const { return GROUP_INFOS[m_group].actionMask & 1u << CHAR_ACTION_WHISPER; }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.isDoubleClick && mouse.button == FRAME_BUTTON_LEFT && CanWhisper())
            Notify(CharActionChosen{CHAR_ACTION_WHISPER});
    }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        constexpr u32 HOVERED_COLOR = 0xFFFFF5DF;
        if (const FrameId name = Child(CHILD_NAME))  // null while the row is being destroyed
            CtlTextSetColor(name,
                            focus.hasFocus && CanWhisper() ? HOVERED_COLOR : GROUP_INFOS[m_group].color);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {0, 1, 0, 1}; }
    // The order matters: the actions and the status label take their widths at the two sides
    // first, and the name fills what is left. A long name is then shortened by EllipsisTextProc
    // rather than pushing the label out.
    void OnLayout(GmDockLayout & layout) override {
        constexpr f32 GAP = 4;
        layout.Add(Child(CHILD_ACTIONS), GM_DOCK_LEFT);
        layout.AddSpace(GAP, FRAME_MARGIN_LEFT);
        layout.Add(Child(CHILD_STATUS), GM_DOCK_RIGHT);
        layout.AddSpace(GAP, FRAME_MARGIN_RIGHT);
        layout.Add(Child(CHILD_NAME), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_CENTRE);
    }

    Group m_group = GROUP_ONLINE;
    std::u16string m_account;
};

const CodedChar * FormatFriendName(const FriendRecord & record) {
    constexpr TextId TEXT_WITH_CHARACTER{489}, TEXT_WITH_MAP{2067};
    const CodedChar * name = TextEncode(TEXT_PLAIN, {{TEXT_STR1, record.accountName}});
    const Group group = GetFriendGroup(record);
    // Offline friends and ignored players are listed by account name alone, even if the record
    // still holds a character or a map.
    if (group == GROUP_OFFLINE || group == GROUP_IGNORED) return name;
    // StrCmp is nonzero when the names differ. A player added under the character's own name is
    // thus not shown with the same name twice.
    if (record.characterName[0] && StrCmp(record.accountName, record.characterName))
        name = TextEncode(TEXT_WITH_CHARACTER,
                          {{TEXT_STR1, record.accountName}, {TEXT_STR2, record.characterName}});
    // Map 0 stands for no map. The upper bound keeps an unexpected number from the record out of
    // the ConstMissionGet lookup.
    if (record.map && record.map < MAP_COUNT)
        name =
            TextAppend(name, TEXT_WITH_MAP,
                       {{TEXT_STR1, u""}, {TEXT_CODED2, TextEncode(ConstMissionGet(record.map).nameText)}});
    return name;
}

// Subclass of a text: truncates it with "..." if it is too long.
void EllipsisTextProc(const FrameMsg & msg) {
    constexpr f32 NO_LIMIT = 1e5f;
    const auto * draw = msg.As<FrameMsgDraw>();
    // Only the drawing of the text layer is replaced. Other messages, and draws of other layers,
    // go to the normal text control.
    if (!draw || !draw->Has(FRAME_LAYER_TEXT)) return FrameCallBaseProc(msg);
    const std::u16string name = CtlTextGetDecodedText(msg.frame), dots = u"...";
    const auto makeFrameText = [&](const std::u16string & text, f32 width) {
        return FrameText{.text = text.c_str(),
                         .rect = {0, 0, width, draw->size.y},
                         .layout = FRAME_TEXT_SINGLE_LINE,
                         .fontFlags = GR_FONT_SHADOW,
                         .color = CtlTextGetColor(msg.frame)};
    };
    // Lays the full name out in the given width and returns how many characters fit, which the
    // layout call writes through params.chars.
    const auto countFittingChars = [&](f32 width) {
        u32 chars = 0;
        FrameTextLayoutParams params = {.chars = &chars};
        FrameTextLayout(msg.frame, makeFrameText(name, width), &params, nullptr);
        return chars;
    };
    // If the whole name fits, the base control draws it as usual, and the dots cost no space.
    if (countFittingChars(draw->size.x) == name.size()) return FrameCallBaseProc(msg);
    // The second pass reserves room for the dots. With a frame 100 wide and dots 12 wide, the name
    // is laid out again in 88, and the characters that fit there are kept.
    const u32 visibleChars =
        countFittingChars(draw->size.x - FrameMeasureText(msg.frame, makeFrameText(dots, NO_LIMIT)).x);
    // The shortened text has already been measured, so it is drawn without a width limit to keep
    // the layout from cutting it again.
    FrameContentAddText(msg.frame, makeFrameText(name.substr(0, visibleChars) + dots, NO_LIMIT));
}

void CFriendRow::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<FriendRecord>())) return;
    const auto & record = *param.As<FriendRecord>();
    m_group = GetFriendGroup(record);
    m_account = record.accountName;
    const CharActionParam actions = {GROUP_INFOS[m_group].actionMask, record.accountName};
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_ACTIONS, CharActionProc, &actions);
    HandleChild(CHILD_ACTIONS, &CFriendRow::OnActionChosen);
    const FrameId name = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc);
    FrameSubclass(name, EllipsisTextProc);
    CtlTextSetColor(name, GROUP_INFOS[m_group].color);
    CtlTextSetTextFlags(name, GR_FONT_SHADOW);
    // Must come last, since Refresh writes to the name control created above.
    Refresh(record);
}

void CFriendRow::Refresh(const FriendRecord & record) {
    constexpr TextId TEXT_BUSY{496}, TEXT_AWAY{495};
    CtlTextSetCodedText(Child(CHILD_NAME), FormatFriendName(record));
    // The label is removed first and created again only for busy or away, so a friend who returns
    // to plain online loses it. This also frees the child code before it is reused.
    DestroyChild(CHILD_STATUS);
    FrameInvalidateLayout(Id());
    if (record.status != FRIEND_BUSY && record.status != FRIEND_AWAY) return;
    const FrameId status = FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_STATUS, CtlTextProc,
                                       TextEncode(record.status == FRIEND_BUSY ? TEXT_BUSY : TEXT_AWAY));
    CtlTextSetColor(status, UI_OFF_WHITE);
}

// The field to add a player has no record, and comes first.
bool IsSortedAfter(FrameId a, FrameId b) {
    // The user data holds the friend id that AddRow stores there. Records are looked up afresh for
    // each comparison, so the order follows the current account names.
    const FriendRecord *recordA = FriendGet(static_cast<u32>(FrameGetUserData(a))),
                       *recordB = FriendGet(static_cast<u32>(FrameGetUserData(b)));
    // If a is the field, the result is false; if only b is the field, it is true. That keeps the
    // field on top, while two players compare by account name without regard to case.
    return recordA && (!recordB || StrCmpI(recordA->accountName, recordB->accountName) > 0);
}

// --- the player's own status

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
        for (const auto & [text, status] : STATUS_OPTIONS) {
            CtlDropListAddItem(Child(CHILD_LIST), TextEncode(text), status);
            // The item just added is the last one, so its index is the count minus one: after the
            // third option the count is 3 and the index 2.
            if (status == FriendGetStatus())
                CtlDropListSetSelection(Child(CHILD_LIST), CtlDropListGetCount(Child(CHILD_LIST)) - 1);
        }
        // Attached after the list is filled, so that selecting the current status above cannot
        // reach OnStatusSelected and send the status back.
        HandleChild(CHILD_LIST, &COwnStatus::OnStatusSelected);
    }
    void OnStatusSelected(const ListSelected & selected) {
        // The selected item is used as an index into STATUS_OPTIONS, which works because OnCreate
        // adds the options in table order. The check drops a value outside the table, such as one
        // for no selection.
        if (selected.item < ArrayLength(STATUS_OPTIONS))
            FriendSetStatus(STATUS_OPTIONS[selected.item].status);
    }

    static constexpr struct {
        TextId text;
        FriendStatus status;
    } STATUS_OPTIONS[] = {{TextId{494}, FRIEND_ONLINE},
                          {TextId{491}, FRIEND_AWAY},
                          {TextId{492}, FRIEND_BUSY},
                          {TextId{493}, FRIEND_OFFLINE}};
};

// --- lists

class CFriends final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_VIEW,
        CHILD_RENAME,
    };
    static constexpr u32 ITEM_STATUS = GROUPS;  // lower item codes are groups
    static constexpr u32 ITEM_ADD_FIELD = 0;    // item code in a group's list; friends have their ids

    // Goes through two levels: the view's item for the group, then the list inside that group. It
    // needs the group to have been created, which OnCreate does before it adds players.
    FrameId GetList(u32 group) const {
        return GmGroupGetList(CtlFrameListGetItemFrameId(Child(CHILD_VIEW), group));
    }
    // FRAME_NONE for groups with no limit set, where OnCreate makes no field. Callers use this to
    // skip the field's handling.
    FrameId GetAddField(u32 group) const {
        return GROUP_INFOS[group].maxEntries ? CtlFrameListGetItemFrameId(GetList(group), ITEM_ADD_FIELD)
                                             : FRAME_NONE;
    }

    void OnCreate(FrameParam) override;
    void OnGroupNotified(const ItemNotified & notify);
    void OnRowNotified(const RowNotified & row);
    void OnAddFieldNotified(u32 group, const FrameNotifyMsg & notify);
    void PerformAction(u32 friendId, u32 action);

    void AddRow(const FriendRecord & record) {
        const u32 group = GetFriendGroup(record);
        if (group == GROUPS) return;
        // The friend id becomes the item code, which lets later events find the row directly. Code
        // 0 is taken by the add field, so a friend's id must not be 0.
        const FrameId item = CtlFrameListAddItem(GetList(group), FRAME_STYLE_NONE, record.friendId,
                                                 UiCtlInstanceProc<CFriendRow>, &record);
        FrameSetUserData(item, record.friendId);
        // IsSortedAfter reads the user data, which is set only after the item was added. Without
        // this second sort, the row could stay where it was placed before its id was known.
        CtlFrameListResortItem(GetList(group), record.friendId);
    }
    // Searches the lists of all groups, because a changed record gives only its new group and not
    // the one its row is still in.
    void RemoveRow(u32 friendId) {
        for (u32 group = 0; group < GROUPS; ++group)
            if (CtlFrameListGetItemFrameId(GetList(group), friendId))
                CtlFrameListRemoveItem(GetList(group), friendId);
    }
    void OnFriendAdded(const FriendAdded & added) {
        AddRow(*added.friendRecord);
        ClearAddField(added.friendRecord->category);
        Refresh();
    }
    void OnFriendRemoved(const FriendRemoved & removed) {
        RemoveRow(removed.friendId);
        // Passes the id on so that the removed player is left out of the counts even if the friend
        // list still holds the record during this event.
        Refresh(removed.friendId);
    }
    void OnFriendChanged(const FriendChanged & changed) {
        const FriendRecord & record = *changed.friendRecord;
        const u32 group = GetFriendGroup(record);
        // The row is looked up in the group that the new record belongs to. When a friend goes
        // from online to offline, the offline list has no such row, so the old one is removed and
        // a new one added with the right colour and actions.
        const FrameId row =
            group < GROUPS ? CtlFrameListGetItemFrameId(GetList(group), record.friendId) : FRAME_NONE;
        if (row && CtlCall(row, &CFriendRow::IsSameAccount, record)) {  // keep the row: its menu may be open
            CtlCall(row, &CFriendRow::Refresh, record);
        } else {
            RemoveRow(record.friendId);
            AddRow(record);
        }
        // Adding a player who is already in another category arrives as a change, not as
        // FriendAdded, so the waiting field is released here too. A mere status change must not
        // clear it.
        if (record.category != changed.previousCategory) ClearAddField(record.category);
        Refresh();
    }
    void OnRequestFailed() {  // keeps the typed name, so that the player can correct it
        // The failure is not matched to a group, so the fields of all waiting groups are released.
        // Refresh then enables them again where there is space.
        m_pendingGroupMask = 0;
        Refresh();
    }
    void ClearAddField(FriendCategory category) {  // the requested player was added
        for (u32 group = 0; group < GROUPS; ++group) {
            const u32 groupBit = 1u << group;
            // Skips groups that are not waiting, so that an event from elsewhere does not erase a
            // name the player is still typing. The offline group shares its category with the
            // online one but has no field and never sets its bit.
            if (!(m_pendingGroupMask & groupBit) || GROUP_INFOS[group].category != category) continue;
            m_pendingGroupMask &= ~groupBit;
            CtlEditSetText(GetAddField(group), u"");
        }
    }
    void Refresh(u32 removedFriend = 0);

    u32 m_pendingGroupMask = 0;               // bit n: group n waits for the server to add a player
    static inline u32 s_closedGroupMask = 0;  // bit n: group n is collapsed; until the program ends
};

void CFriends::OnCreate(FrameParam) {
    constexpr u32 EDIT_STYLES = CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ALPHA | CTL_EDIT_STYLE_LOWER_CASE |
                                CTL_EDIT_STYLE_UPPER_CASE | CTL_EDIT_STYLE_ENABLE_IME |
                                CTL_EDIT_STYLE_MULTIWORD | CTL_EDIT_STYLE_NUMERIC;
    constexpr u32 NAME_CHARS = 20;
    static const CtlViewPage PAGE = {FRAME_STYLE_NONE, CtlFrameListProc};
    const FrameId view = FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT | FRAME_STYLE_FILL_PARENT, CHILD_VIEW,
                                     UiCtlViewProc, &PAGE);
    // Added before the groups, so the player's own status stands at the top.
    CtlFrameListAddItem(view, FRAME_STYLE_SIZED, ITEM_STATUS, UiCtlInstanceProc<COwnStatus>);
    for (u32 i = 0; i < GROUPS; ++i) {
        const GmGroup group = {.name = TextEncode(GROUP_INFOS[i].name),
                               .isOpen = !(s_closedGroupMask >> i & 1),
                               .sortProc = IsSortedAfter};
        CtlFrameListAddItem(view, FRAME_STYLE_NONE, i, GmGroupProc, &group);
        if (!GROUP_INFOS[i].maxEntries) continue;
        const FrameId edit = CtlFrameListAddItem(GetList(i), EDIT_STYLES, ITEM_ADD_FIELD, GmEditProc);
        CtlEditSetMaxChars(edit, NAME_CHARS);
        CtlEditSetHintText(edit, TextEncode(GROUP_INFOS[i].hint));
    }
    // Two handlers share this child and differ by notification type: one takes messages from a
    // group itself, the other those from a row inside a group.
    HandleChild(CHILD_VIEW, &CFriends::OnGroupNotified);
    HandleChild(CHILD_VIEW, &CFriends::OnRowNotified);
    Listen<FriendAdded>(&CFriends::OnFriendAdded);
    Listen<FriendRemoved>(&CFriends::OnFriendRemoved);
    Listen<FriendChanged>(&CFriends::OnFriendChanged);
    Listen<FriendFailed>(&CFriends::OnRequestFailed);
    // The groups and their lists must exist by now, since AddRow looks them up. The closing
    // Refresh sets the visibility once for the whole list.
    u32 cursor = 0;
    while (const FriendRecord * record = FriendEnum(&cursor)) AddRow(*record);
    Refresh();
}

// Hides empty groups, unless players can be added to them.
void CFriends::Refresh(u32 removedFriend) {
    u32 groupCounts[GROUPS] = {}, cursor = 0;
    while (const FriendRecord * record = FriendEnum(&cursor))
        if (record->friendId != removedFriend && GetFriendGroup(*record) < GROUPS)
            ++groupCounts[GetFriendGroup(*record)];
    for (u32 group = 0; group < GROUPS; ++group) {
        // Offline friends use up the same limit. With 60 online and 40 offline the total is 100,
        // so the add field is hidden although the online group shows only 60.
        const u32 totalCount = group == GROUP_ONLINE ? groupCounts[GROUP_ONLINE] + groupCounts[GROUP_OFFLINE]
                                                     : groupCounts[group];
        if (const FrameId addField = GetAddField(group)) {
            const bool hasSpace = totalCount < GROUP_INFOS[group].maxEntries;
            // A field that waits for an answer stays visible but disabled, which prevents a second
            // request from the same group.
            FrameEnable(addField, hasSpace && !(m_pendingGroupMask >> group & 1));
            CtlFrameListShowItem(GetList(group), ITEM_ADD_FIELD, hasSpace);
        }
        // For a group with a limit of 0 the second test is false, as the count is unsigned, so it
        // shows only while it has players. The online group also shows when empty, as long as
        // friends can be added.
        CtlFrameListShowItem(Child(CHILD_VIEW), group,
                             groupCounts[group] || totalCount < GROUP_INFOS[group].maxEntries);
    }
}

void CFriends::OnGroupNotified(const ItemNotified & notify) {
    // Clears the group's bit and then sets it if the group is closed. Closing group 1 with a mask
    // of 4 gives 6, and opening it again gives 4.
    if (const auto * opened = notify.notification.As<GroupOpened>())
        s_closedGroupMask = (s_closedGroupMask & ~(1u << notify.item)) | u32{!opened->isOpen} << notify.item;
}

void CFriends::OnRowNotified(const RowNotified & row) {
    if (row.row == ITEM_ADD_FIELD) return OnAddFieldNotified(row.group, row.notification);
    if (const auto * chosen = row.notification.As<CharActionChosen>()) PerformAction(row.row, chosen->action);
}

void CFriends::OnAddFieldNotified(u32 group, const FrameNotifyMsg & notify) {
    const FrameId addField = notify.frame;
    if (notify.Is<EditEscape>()) return CtlEditSetText(addField, u"");
    if (!notify.Is<EditEnter>()) return;
    char16_t name[20];
    CtlEditGetText(addField, name, ArrayLength(name));
    GmNameNormalize(name);
    // Normalising may leave nothing of the input. An empty name sends no request, and the field
    // stays enabled.
    if (!name[0]) return;
    const FriendCategory category = GROUP_INFOS[group].category;
    const FriendRecord * existing = FriendFindByName(name);
    // The server would not answer.
    if (existing && existing->category == category) return CtlEditSetText(addField, u"");
    // Set before the request, because ClearAddField ignores groups without this bit and would
    // leave the typed name in place.
    m_pendingGroupMask |= 1u << group;
    FrameEnable(addField, false);
    // A player already known in another category is moved, so typing an ignored player's name into
    // the friends field makes them a friend instead of adding a second record.
    if (existing)
        FriendMove(existing->friendId, category);
    else
        FriendAdd(name, name, category);  // listed under the name of the character
}

void CFriends::PerformAction(u32 friendId, u32 action) {
    const FriendRecord * record = FriendGet(friendId);
    // The record is looked up by id at the time of the action, as the player may have been removed
    // while the menu was open.
    if (!record) return;
    switch (action) {
    case CHAR_ACTION_WHISPER:
        // Whispers go to the character if one is known, otherwise to the account name.
        return FrameBroadcast(
            WhisperStart{record->characterName[0] ? record->characterName : record->accountName});
    case CHAR_ACTION_ADD: return FriendMove(friendId, FRIEND_FRIEND);
    case CHAR_ACTION_IGNORE: return FriendMove(friendId, FRIEND_IGNORED);
    case CHAR_ACTION_REMOVE:
    case CHAR_ACTION_REMOVE_IGNORED: return FriendRemove(friendId);
    case CHAR_ACTION_RENAME:
        // Both dialogs would use the same child code, so one still open for another friend is
        // closed first.
        DestroyChild(CHILD_RENAME);
        FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_MODAL, CHILD_RENAME, FriendRenameProc, record);
        return;
    }
}

// --- window: shows the lists, or a login panel if the friends server is not available

class CFriendsWindow final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_LISTS,
        CHILD_LOGIN,
    };

    void OnCreate(FrameParam) override {
        FrameSubscribe<FrameMsgAppEvent>(Id());
        // Events report only later changes, so the current state is asked for once here.
        Refresh(GcFriendsAvailable());
    }
    void OnAppEvent(const FrameMsgAppEvent & event) override {
        if (event.code == GC_EVENT_FRIENDS)
            Refresh(static_cast<const GcFriends *>(event.data)->isAvailable != 0);
    }
    void Refresh(bool isAvailable) {
        const u32 child = isAvailable ? CHILD_LISTS : CHILD_LOGIN;
        // A repeated event with the same state changes nothing. Rebuilding the lists would lose a
        // half-typed name, an open menu and the scroll position.
        if (Child(child)) return;
        FrameDestroyChildren(Id());
        FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, child,
                    isAvailable ? UiCtlInstanceProc<CFriends> : UiReauthPanelProc);
    }
};

}  // namespace

void FriendsProc(const FrameMsg & msg) { UiCtlInstanceProc<CFriendsWindow>(msg); }
