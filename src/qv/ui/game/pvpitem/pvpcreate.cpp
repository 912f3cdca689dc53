// Creates equipment for PvP characters and their heroes.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctlpage.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmcolorpick.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/hero/gmposse.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/pvpitem/pvplist.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uimessage.h"

namespace {

// The colour picker works with indices into this array, not with dye values: index 0 is dye 9,
// index 3 is dye 4. GetSelectedPiece translates back, so the order here can change without
// touching other code.
constexpr u32 DYE_COLORS[] = {9, 2, 3, 4, 5, 6, 7, 8};

// Creation parameter of a page. CPage::OnCreate copies both values, so the window can pass a local
// variable.
struct PageParam {
    u32 page;
    u32 agent;
};

// --- page for one equipment slot. Notifies with ColorPicked and ListSelected ----------------------------------------

class CPage final : public UiCtlInstance {
public:
    void SelectCurrentEquipment();
    TemplatePiece GetSelectedPiece() const;
    // Updates the colour picker only. The lists keep the entries of the previous agent until
    // SelectCurrentEquipment gives them a new filter.
    void SetAgent(u32 agent) {
        m_agent = agent;
        ShowColors();
    }
    void SetColor(u32 color) { GmColorPickSelect(Child(CHILD_COLORS), color); }  // an index

private:
    // CHILD_UPGRADES must stay last: the lists of upgrades use the codes CHILD_UPGRADES + 0 to +
    // 2, which would collide with a code added after it.
    enum : u32 {
        CHILD_COLORS,
        CHILD_HEADING,
        CHILD_PIECES,
        CHILD_UPGRADES,  // one per element of UPGRADE_KINDS
    };
    // Bit masks, tested against the kind of an unlock. Their order is also the order of the lists
    // from top to bottom.
    static constexpr u32 UPGRADE_KINDS[] = {PVP_PREFIX, PVP_SUFFIX, PVP_INSCRIPTION};

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnSize(const FrameMsgSize & msg) override;

    void ShowColors();
    // The item type decides which upgrades are listed, and the piece which of them get selected.
    // An empty piece selects nothing itself.
    void ShowUpgrades(u32 itemType, const TemplatePiece & selectedPiece);

    u32 m_page = 0, m_agent = 0;
};

void CPage::OnCreate(FrameParam param) {
    constexpr TextId TEXT_HEADING{50506};
    // A list of items ignores this mask; only lists of upgrades read it.
    constexpr u32 ALL_UPGRADE_KINDS = ~0u;
    if (!VERIFY(param.Is<PageParam>())) return;
    const auto & params = *param.As<PageParam>();
    m_page = params.page;
    m_agent = params.agent;
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_HEADING, CtlTextProc, TextEncode(TEXT_HEADING));
    const PvpListKind pieces = {.upgradeKinds = ALL_UPGRADE_KINDS, .listsItems = true};
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PIECES, PvpListProc, &pieces);
    // These lists start hidden. ShowUpgrades shows those that have entries for the item type.
    for (u32 i = 0; i < ArrayLength(UPGRADE_KINDS); ++i) {
        const PvpListKind upgrades = {.upgradeKinds = UPGRADE_KINDS[i], .listsItems = false};
        FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_UPGRADES + i, PvpListProc, &upgrades);
    }
    const GmColorPick colors = {.colors = DYE_COLORS, .count = ArrayLength(DYE_COLORS), .selectedIndex = 0};
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_COLORS, GmColorPickProc, &colors);
    ShowColors();
}

void CPage::ShowColors() {  // armour of heroes, and the head of some professions, cannot be dyed
    constexpr u32 FIRST_ARMOUR = 3,
                  BARE_HEADED_PROFESSIONS[] = {PROFESSION_STORMCALLER, PROFESSION_BANNERLING};
    // The first three pages are weapons and off-hand items, which can be dyed for heroes, too. So
    // for a hero, page 1 shows the picker and page 4 does not, while the player sees it on both.
    const bool isPlayer = m_agent == CharCliAgentGetControlled();
    const bool hasBareHead =
        m_page == FIRST_ARMOUR &&
        std::ranges::count(BARE_HEADED_PROFESSIONS, CharCliAgentGetProfessionPrimary(m_agent));
    FrameShow(Child(CHILD_COLORS), (isPlayer || m_page < FIRST_ARMOUR) && !hasBareHead);
    FrameInvalidateLayout(Id());
}

void CPage::SelectCurrentEquipment() {
    const u32 inventory = GmItemAgentGetInventory(m_agent), slot = PvpPageGetSlot(m_page);
    const TemplateEquipment * equipment = ItemCliPvpGetEquipment(inventory);
    if (!inventory || !equipment) return;
    const FrameId pieces = Child(CHILD_PIECES);
    // The filter has to come before the selection: a changed filter refills the list, and only an
    // entry that is listed can be selected.
    PvpListSetFilter(pieces, {m_agent, m_page});
    const TemplatePiece * currentPiece = nullptr;
    // Comparing the slot is not enough, as pages 0 and 1 share the main hand. With an axe
    // equipped, page 0 finds no piece and page 1 finds the axe. A piece without a PvP item has no
    // type to compare here, so its slot decides.
    for (u32 i = 0; i < equipment->count && !currentPiece; ++i)
        if (equipment->pieces[i].slot == slot &&
            (!equipment->pieces[i].pvpItem ||
             PvpPageHasType(m_page, ConstItemPvpGetItem(equipment->pieces[i].pvpItem).itemType)))
            currentPiece = &equipment->pieces[i];
    const bool hasFixedItem = PvpListHasFixedItem(pieces);
    // A fixed item is entry 0 of the list, whatever its own number is. If the requested entry is
    // not listed, the list selects its first one instead.
    PvpListSelect(pieces, currentPiece && !hasFixedItem ? currentPiece->pvpItem : 0);
    const u32 item = PvpListGetSelected(pieces);  // 0: the current piece
    bool isActive = false;
    const u32 itemType = item ? ConstItemPvpGetItem(item).itemType
                              : ItemCliGetData(ItemCliInventoryGetEquipped(inventory, slot, &isActive)).type;
    // The current upgrades belong to the current piece. If the list had to select a different
    // item, an empty piece is passed on, so that they are not carried over to it.
    const bool isFound = currentPiece && (hasFixedItem || currentPiece->pvpItem == item);
    ShowUpgrades(itemType ? itemType : u32{ITEM_TYPES}, isFound ? *currentPiece : TemplatePiece());
}

// An unchanged filter leaves a list alone. So changing from one sword to another keeps the chosen
// upgrades, while changing to an axe refills the lists and starts again with their first entries.
void CPage::ShowUpgrades(u32 itemType, const TemplatePiece & selectedPiece) {
    for (u32 i = 0; i < ArrayLength(UPGRADE_KINDS); ++i) {
        const FrameId list = Child(CHILD_UPGRADES + i);
        PvpListSetFilter(list, {m_agent, m_page, itemType});
        for (u32 unlockIndex = 0; unlockIndex < selectedPiece.unlockCount; ++unlockIndex)
            if (ConstItemPvpGetUnlock(selectedPiece.unlocks[unlockIndex]).kind & UPGRADE_KINDS[i])
                PvpListSelect(list, selectedPiece.unlocks[unlockIndex]);
        // Visibility has a meaning beyond looks: GetSelectedPiece skips hidden lists, and OnSize
        // gives them no room.
        FrameShow(list, !PvpListIsEmpty(list));
    }
    // The height of each list depends on how many are shown, so it must be calculated again.
    FrameInvalidateLayout(Id());
}

// Collects the choices from the controls each time; the page keeps no copy of them. The upgrades
// are packed without gaps: with no prefix, suffix 120 and no inscription, unlocks[0] is 120 and
// unlockCount is 1.
TemplatePiece CPage::GetSelectedPiece() const {
    const u32 color = GmColorPickGetSelected(Child(CHILD_COLORS));
    TemplatePiece piece = {.slot = PvpPageGetSlot(m_page),
                           .pvpItem = PvpListGetSelected(Child(CHILD_PIECES))};
    for (u32 i = 0; i < ArrayLength(UPGRADE_KINDS); ++i)
        if (const FrameId list = Child(CHILD_UPGRADES + i); FrameIsShown(list))
            if (const u32 unlock = PvpListGetSelected(list)) piece.unlocks[piece.unlockCount++] = unlock;
    // A hidden picker still has a selected index, so it must not decide the dye of a piece that
    // cannot be dyed.
    if (FrameIsShown(Child(CHILD_COLORS)) && color < ArrayLength(DYE_COLORS)) piece.dye = DYE_COLORS[color];
    return piece;
}

void CPage::OnNotify(const FrameNotifyMsg & notify) {
    // The upgrades are updated before the notification goes on to the window, which then reads the
    // piece in ShowButtons. Entry 0 is left out because it has no row in the table of PvP items to
    // take a type from.
    const auto * selected = notify.As<ListSelected>();
    if (selected && selected->item && notify.childCode == CHILD_PIECES)
        ShowUpgrades(ConstItemPvpGetItem(selected->item).itemType, {});
    Forward(notify);
}

// The pieces are on the left and the shown upgrade lists are stacked on the right; without any of
// these, the pieces take the whole width. A free area of 406 x 312 with three lists gives columns
// of 200 and lists of (312 - 2 * 6) / 3 = 100.
void CPage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 6;
    GmDockLayout layout(msg);
    layout.Add(Child(CHILD_HEADING), GM_DOCK_TOP_ROW);
    layout.AddSpace(GAP, FRAME_MARGIN_TOP);
    layout.Add(Child(CHILD_COLORS), FRAME_MARGIN_CONSUME_HEIGHT | FRAME_MARGIN_BOTTOM | FRAME_MARGIN_LEFT);
    layout.AddSpace(GAP, FRAME_MARGIN_BOTTOM);
    const Rect2f area = layout.FreeArea();
    u32 shownListCount = 0, shownIndex = 0;
    for (u32 i = 0; i < ArrayLength(UPGRADE_KINDS); ++i)
        shownListCount += FrameIsShown(Child(CHILD_UPGRADES + i));
    const f32 width = area.x1 - area.x0, height = std::max(area.y1 - area.y0, 1.0f);
    const f32 columnWidth = shownListCount ? (width - GAP) / 2 : width,
              listHeight = shownListCount ? (height - GAP * static_cast<f32>(shownListCount - 1)) /
                                                static_cast<f32>(shownListCount)
                                          : 0;
    FrameSetRect(Child(CHILD_PIECES), {0, area.y0}, {std::max(columnWidth, 1.0f), height});
    for (u32 i = 0; i < ArrayLength(UPGRADE_KINDS); ++i) {
        if (!FrameIsShown(Child(CHILD_UPGRADES + i))) continue;
        // y grows upwards, so the stack starts at the upper edge and goes down. shownIndex counts
        // shown lists only, which closes the gap a hidden list would leave.
        const f32 top = area.y1 - static_cast<f32>(shownIndex++) * (listHeight + GAP);
        FrameSetRect(Child(CHILD_UPGRADES + i), {columnWidth + GAP, top - listHeight},
                     {std::max(columnWidth, 1.0f), std::max(listHeight, 1.0f)});
    }
}

// --- window ---------------------------------------------------------------------------------------------------------

class CPvpCreate final : public UiCtlInstance {
    // The last two are message boxes, which ConfirmAndCreateItem creates when it needs them.
    enum : u32 {
        CHILD_POSSE,
        CHILD_CREATE,
        CHILD_EQUIP,
        CHILD_PAGES,
        CHILD_HINT,
        CHILD_CONFIRM,
        CHILD_PROTECTED,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;

    // While the posse control has no agent to offer, the window works on the controlled character.
    u32 GetAgent() const {
        const u32 agent = GmPosseGetAgent(Child(CHILD_POSSE));
        return agent ? agent : CharCliAgentGetControlled();
    }
    FrameId GetPage(u32 page) const {
        return CtlPageGetPageFrame(Child(CHILD_PAGES), static_cast<i32>(page));
    }
    // Only the current page counts, so each request is about one piece. Choices on the other pages
    // wait until their page is selected.
    TemplatePiece GetSelectedPiece() const {
        return CtlCall(GetPage(static_cast<u32>(CtlPageGetCurrent(Child(CHILD_PAGES)))),
                       &CPage::GetSelectedPiece);
    }
    void SelectCurrentEquipment();
    void OnEquipmentReady(const PvpItemsReady & ready);
    void OnAgentChosen();
    void OnPageNotified(const PageNotified & notify);
    void SelectWeaponPage();
    void ShowButtons();
    void ConfirmAndCreateItem();
    void SendCreateRequest();
    // ShowButtons hides the toggle where equipping is not possible, but leaves it checked. Testing
    // visibility as well makes the item go to storage in that case.
    bool IsEquipChecked() const {
        return FrameIsShown(Child(CHILD_EQUIP)) && CtlBtnIsChecked(Child(CHILD_EQUIP));
    }

    // Keeps the create button disabled, so that no second request starts before the answer to the
    // first one is shown.
    bool m_isWaiting = false;  // for the answer to the last request
    // The equipment the pages were last set to. OnEquipmentReady compares new data with it.
    TemplateEquipment m_selectedEquipment;
};

}  // namespace

void PvpCreateProc(const FrameMsg & msg) { UiCtlInstanceProc<CPvpCreate>(msg); }

void CPvpCreate::OnCreate(FrameParam) {
    constexpr TextId TEXT_CREATE{50505}, TEXT_EQUIP{50504}, TEXT_HINT{70165};
    // Indexed by page, like PAGE_FILTERS in pvplist.cpp. Both must have the same order, or a tab
    // would show items of another slot.
    constexpr TextId TAB_NAMES[PVP_PAGES] = {TextId{54107}, TextId{54108}, TextId{50509}, TextId{54109},
                                             TextId{54110}, TextId{54111}, TextId{54112}, TextId{54113}};
    // For other characters the window stays empty and registers no handlers. OnSize has to expect
    // that the children do not exist.
    if (!CharCliPlayerIsPvp()) return;
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_POSSE, GmPosseProc), FRAME_DEPTH_ABOVE);
    FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PAGES, UiCtlPageProc);
    // GetAgent asks the posse control, which therefore has to be created before the pages.
    for (u32 page = 0; page < PVP_PAGES; ++page) {
        const PageParam params = {page, GetAgent()};
        CtlPageAddPage(Child(CHILD_PAGES), TextEncode(TAB_NAMES[page]), FRAME_STYLE_NONE,
                       static_cast<i32>(page), UiCtlInstanceProc<CPage>, &params);
    }
    // Starts disabled; ShowButtons enables it once the unlocks and the equipment are known.
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED, CHILD_CREATE, UiCtlBtnProc,
                TextEncode(TEXT_CREATE));
    CtlBtnSetChecked(
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_EQUIP, UiCtlBtnProc, TextEncode(TEXT_EQUIP)), true);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_HINT, CtlTextProc, TextEncode(TEXT_HINT));
    HandleChild<AgentChosen>(CHILD_POSSE, &CPvpCreate::OnAgentChosen);
    HandleChild<PageSelected>(CHILD_PAGES, &CPvpCreate::ShowButtons);
    HandleChild(CHILD_PAGES, &CPvpCreate::OnPageNotified);
    HandleChild(CHILD_CREATE, &CPvpCreate::ConfirmAndCreateItem);
    HandleChild<DlgYes>(CHILD_CONFIRM, &CPvpCreate::SendCreateRequest);
    // The unlocks and the equipment can arrive in either order. Both events lead to
    // SelectCurrentEquipment, which does nothing until it has both.
    Listen<PvpUnlocksReady>(&CPvpCreate::SelectCurrentEquipment);
    Listen<PvpItemsReady>(&CPvpCreate::OnEquipmentReady);
    // Opening the window takes the same path as choosing an agent: request, weapon page, buttons.
    OnAgentChosen();
}

// Resets all pages to what the agent wears, which discards the player's choices. This is also
// where waiting ends, after the pages show the new state.
void CPvpCreate::SelectCurrentEquipment() {
    const TemplateEquipment * equipment = ItemCliPvpGetEquipment(GmItemAgentGetInventory(GetAgent()));
    if (!AcctCliPvpUnlocksReady() || !equipment) return;
    m_selectedEquipment = *equipment;
    for (u32 page = 0; page < PVP_PAGES; ++page) CtlCall(GetPage(page), &CPage::SelectCurrentEquipment);
    m_isWaiting = false;
    ShowButtons();
}

// Template windows request the equipment, too. While it stays the same, the player's choices must not be lost.
void CPvpCreate::OnEquipmentReady(const PvpItemsReady & ready) {
    const TemplateEquipment * equipment = ItemCliPvpGetEquipment(ready.inventory);
    // Equipment of other inventories is announced by the same event.
    if (ready.inventory != GmItemAgentGetInventory(GetAgent()) || !equipment) return;
    // The answer to our own request resets the pages even if nothing has changed, because
    // m_isWaiting would stay set otherwise. Without a pending request, only a real difference
    // does.
    m_isWaiting || *equipment != m_selectedEquipment ? SelectCurrentEquipment() : ShowButtons();
}

void CPvpCreate::OnAgentChosen() {
    const u32 agent = GetAgent();
    // The return value tells whether there is an answer to wait for.
    m_isWaiting = ItemCliPvpRequest(GmItemAgentGetInventory(agent));
    for (u32 page = 0; page < PVP_PAGES; ++page) CtlCall(GetPage(page), &CPage::SetAgent, agent);
    SelectWeaponPage();
    ShowButtons();
}

// Goes through pages 0 to 2 and stops at the first one with the type. An axe gives page 1, and a
// shield with an empty main hand gives page 2. Without a weapon the loop ends at 3, which is the
// page for the head.
void CPvpCreate::SelectWeaponPage() {  // the page of the current weapon's type
    constexpr u32 WEAPON_PAGES = 3;
    const u32 inventory = GmItemAgentGetInventory(GetAgent());
    bool isActive = false;
    u32 weapon = ItemCliInventoryGetEquipped(inventory, EQUIP_MAIN_HAND, &isActive), page = 0;
    if (!weapon) weapon = ItemCliInventoryGetEquipped(inventory, EQUIP_OFF_HAND, &isActive);
    while (page < WEAPON_PAGES && !(weapon && PvpPageHasType(page, ItemCliGetData(weapon).type))) ++page;
    CtlPageSelectPage(Child(CHILD_PAGES), static_cast<i32>(page));
}

void CPvpCreate::OnPageNotified(const PageNotified & notify) {
    const auto * picked = notify.notification.As<ColorPicked>();
    if (!picked) return ShowButtons();
    // Only the current page passes its colour on. Setting the colour of the other pages can
    // therefore not start another round from them.
    if (notify.page != CtlPageGetCurrent(Child(CHILD_PAGES))) return;
    for (u32 page = 0; page < PVP_PAGES; ++page)  // all pages use the same colour
        if (static_cast<i32>(page) != notify.page) CtlCall(GetPage(page), &CPage::SetColor, picked->color);
}

void CPvpCreate::ShowButtons() {
    const u32 agent = GetAgent();
    // Only the player's own character can equip the new item at once, and only if a PvP item is
    // chosen rather than entry 0. Otherwise the hint takes the place of the toggle.
    const bool canEquip = agent == CharCliAgentGetControlled() && GetSelectedPiece().pvpItem;
    FrameShow(Child(CHILD_EQUIP), canEquip);
    FrameShow(Child(CHILD_HINT), !canEquip);
    FrameEnable(Child(CHILD_CREATE), !m_isWaiting && AcctCliPvpUnlocksReady() &&
                                         ItemCliPvpGetEquipment(GmItemAgentGetInventory(agent)));
    FrameInvalidateLayout(Id());
}

// Replacing an item that is not PvP equipment needs a confirmation.
void CPvpCreate::ConfirmAndCreateItem() {
    constexpr TextId TEXT_CONFIRM_REPLACE{55532}, TEXT_CREATE{50505}, TEXT_PROTECTED{70164};
    const TemplatePiece piece = GetSelectedPiece();
    bool isActive = false;
    // An item that goes to storage replaces nothing, so the equipped one matters only if the
    // toggle is checked.
    const u32 currentItem =
        IsEquipChecked()
            ? ItemCliInventoryGetEquipped(GmItemAgentGetInventory(GetAgent()), piece.slot, &isActive)
            : 0;
    // An empty slot counts as PvP equipment, so it passes both tests below and the request is sent
    // without a question.
    const u32 flags = currentItem ? ItemCliGetData(currentItem).flags : u32{ITEM_IS_PVP};
    if (!(flags & ITEM_IS_PVP)) {
        const FrameId confirmDialog =
            UiMessageCreate(Id(), CHILD_CONFIRM, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_WARNING,
                            TextEncode(TEXT_CONFIRM_REPLACE));
        // A yes arrives as DlgYes from CHILD_CONFIRM and runs SendCreateRequest, which reads the
        // selection again.
        return DlgMsgSetBtnText(confirmDialog, DLGMSG_BTN_YES, TextEncode(TEXT_CREATE));
    }
    // A protected item is not replaced: the player gets a notice and no request is sent.
    if ((flags & ITEM_IS_PROTECTED) && piece.pvpItem)
        UiMessageCreate(Id(), CHILD_PROTECTED, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE,
                        TextEncode(TEXT_PROTECTED));
    else
        SendCreateRequest();
}

void CPvpCreate::SendCreateRequest() {
    TemplatePiece piece = GetSelectedPiece();
    const bool isEquipped = IsEquipChecked();
    // ITEM_EQUIP_SLOTS is one past the real slots and means none.
    if (!isEquipped) piece.slot = ITEM_EQUIP_SLOTS;
    m_isWaiting = ItemCliPvpCreate(GmItemAgentGetInventory(GetAgent()), piece,
                                   isEquipped ? PVP_ITEM_EQUIP : PVP_ITEM_STORE);
    ShowButtons();
}

void CPvpCreate::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BTN_WIDTH = 120, GAP = 6;
    if (!Child(CHILD_PAGES)) return;
    GmDockLayout layout(msg);
    layout.Add(Child(CHILD_POSSE), GM_DOCK_TOP_ROW);
    layout.AddSpace(GAP, FRAME_MARGIN_TOP);
    const Coord2f buttonSize = FrameCalcSize(Child(CHILD_CREATE));
    FrameSetRect(Child(CHILD_CREATE), {msg.size.x - BTN_WIDTH, 0}, {BTN_WIDTH, buttonSize.y});
    // Both get the same place, as only one of them is shown at a time. They are centred on the
    // button: with heights of 30 and 20, y is 5.
    for (const u32 child : {CHILD_EQUIP, CHILD_HINT}) {
        const Coord2f size = FrameCalcSize(Child(child), {std::max(msg.size.x - BTN_WIDTH - GAP, 1.0f), 0});
        FrameSetRect(Child(child), {0, (buttonSize.y - size.y) / 2}, size);
    }
    // Reserves the row of the buttons, which are placed by hand, before the pages fill the rest.
    layout.AddSpace(buttonSize.y + GAP, FRAME_MARGIN_BOTTOM);
    layout.Add(Child(CHILD_PAGES), GM_DOCK_FILL);
}
