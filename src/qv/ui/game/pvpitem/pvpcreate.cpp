// The window in which a character for matches, or one of his heroes, gets his equipment.
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctlpage.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmcolorpick.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/hero/gmposse.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/pvpitem/pvplist.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uimessage.h"

namespace {

constexpr u32 COLORS[] = {9, 2, 3, 4, 5, 6, 7, 8};  // dyes

struct PageParam {
    u32 page;
    u32 agent;
};
// --- the pieces for one place of the body. It tells ColorPicked and ListSelected -----------------------------------

class CPage final : public UiCtlInstance {
public:
    void Reset();  // to what he wears
    TemplatePiece Piece() const;
    void SetAgent(u32 agent) {
        m_agent = agent;
        ShowColors();
    }
    void SetColor(u32 color) { GmColorPickSelect(Child(CHILD_COLORS), color); }  // an index

private:
    enum : u32 {
        CHILD_COLORS,
        CHILD_HEADING,
        CHILD_PIECES,
        CHILD_UPGRADES,  // one for each of KINDS
    };
    static constexpr u32 KINDS[] = {PVP_PREFIX, PVP_SUFFIX, PVP_INSCRIPTION};

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnSize(const FrameMsgSize & msg) override;

    void ShowColors();
    void ShowUpgrades(u32 itemType, const TemplatePiece & chosen);

    u32 m_page = 0, m_agent = 0;
};

void CPage::OnCreate(FrameParam param) {
    constexpr TextId TEXT_HEADING{50506};
    if (!VERIFY(param.Is<PageParam>())) return;
    const auto & made = *param.As<PageParam>();
    m_page = made.page;
    m_agent = made.agent;
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_HEADING, CtlTextProc, TextEncode(TEXT_HEADING));
    const PvpListKind pieces = {~0u, true};
    FrameCreate(Id(), 0, CHILD_PIECES, PvpListProc, &pieces);
    for (u32 i = 0; i < ArrayLength(KINDS); ++i) {
        const PvpListKind upgrades = {KINDS[i], false};
        FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_UPGRADES + i, PvpListProc, &upgrades);
    }
    const GmColorPick colors = {.colors = COLORS, .count = ArrayLength(COLORS), .selected = 0};
    FrameCreate(Id(), 0, CHILD_COLORS, GmColorPickProc, &colors);
    ShowColors();
}

void CPage::ShowColors() {  // what heroes wear has no colour of its own, nor have some professions' heads
    constexpr u32 FIRST_ARMOUR = 3, BARE_HEADED[] = {6, 9};
    const bool isOwn = m_agent == CharCliAgentGetControlled();
    const bool isBare =
        m_page == FIRST_ARMOUR && std::ranges::count(BARE_HEADED, CharCliAgentGetProfessionPrimary(m_agent));
    FrameShow(Child(CHILD_COLORS), (isOwn || m_page < FIRST_ARMOUR) && !isBare);
    FrameInvalidateLayout(Id());
}

void CPage::Reset() {
    const u32 inventory = GmItemAgentGetInventory(m_agent), slot = PvpPageGetSlot(m_page);
    const TemplateEquipment * worn = ItemCliPvpGetEquipment(inventory);
    if (!inventory || !worn) return;
    const FrameId pieces = Child(CHILD_PIECES);
    PvpListSetFilter(pieces, {m_agent, m_page});
    const TemplatePiece * found = nullptr;
    for (u32 i = 0; i < worn->count && !found; ++i)
        if (worn->pieces[i].slot == slot &&
            (!worn->pieces[i].item ||
             PvpPageHasType(m_page, ConstItemPvpGetItem(worn->pieces[i].item).itemType)))
            found = &worn->pieces[i];
    const bool isKept = PvpListKeepsPiece(pieces);
    PvpListSelect(pieces, found && !isKept ? found->item : 0);
    const u32 item = PvpListGetSelected(pieces);  // 0: what he wears
    bool isWorn = false;
    const u32 type = item ? ConstItemPvpGetItem(item).itemType
                          : ItemCliGetData(ItemCliInventoryGetEquipped(inventory, slot, &isWorn)).type;
    const bool isFound = found && (isKept || found->item == item);
    ShowUpgrades(type ? type : u32{ITEM_TYPES}, isFound ? *found : TemplatePiece());
}

void CPage::ShowUpgrades(u32 itemType, const TemplatePiece & chosen) {
    for (u32 i = 0; i < ArrayLength(KINDS); ++i) {
        const FrameId list = Child(CHILD_UPGRADES + i);
        PvpListSetFilter(list, {m_agent, m_page, itemType});
        for (u32 unlock = 0; unlock < chosen.unlockCount; ++unlock)
            if (ConstItemPvpGetUnlock(chosen.unlocks[unlock]).kind & KINDS[i])
                PvpListSelect(list, chosen.unlocks[unlock]);
        FrameShow(list, !PvpListIsEmpty(list));
    }
    FrameInvalidateLayout(Id());
}

TemplatePiece CPage::Piece() const {
    const u32 color = GmColorPickGetSelected(Child(CHILD_COLORS));
    TemplatePiece piece = {.slot = PvpPageGetSlot(m_page), .item = PvpListGetSelected(Child(CHILD_PIECES))};
    for (u32 i = 0; i < ArrayLength(KINDS); ++i)
        if (const FrameId list = Child(CHILD_UPGRADES + i); FrameIsShown(list))
            if (const u32 unlock = PvpListGetSelected(list)) piece.unlocks[piece.unlockCount++] = unlock;
    if (FrameIsShown(Child(CHILD_COLORS)) && color < ArrayLength(COLORS)) piece.dye = COLORS[color];
    return piece;
}

void CPage::OnNotify(const FrameNotifyMsg & notify) {
    const auto * selected = notify.As<ListSelected>();
    if (selected && selected->item && notify.childCode == CHILD_PIECES)
        ShowUpgrades(ConstItemPvpGetItem(selected->item).itemType, {});
    Forward(notify);
}

void CPage::OnSize(const FrameMsgSize & msg) {
    constexpr f32 GAP = 6;
    GmDockLayout place(msg);
    place.Add(Child(CHILD_HEADING), GM_DOCK_TOP_ROW);
    place.AddSpace(GAP, FRAME_MARGIN_TOP);
    place.Add(Child(CHILD_COLORS), FRAME_MARGIN_USE_HEIGHT | FRAME_MARGIN_BOTTOM | FRAME_MARGIN_LEFT);
    place.AddSpace(GAP, FRAME_MARGIN_BOTTOM);
    const Rect2f room = place.Free();
    u32 shown = 0, index = 0;
    for (u32 i = 0; i < ArrayLength(KINDS); ++i) shown += FrameIsShown(Child(CHILD_UPGRADES + i));
    const f32 width = room.x1 - room.x0, height = std::max(room.y1 - room.y0, 1.0f);
    const f32 left = shown ? (width - GAP) / 2 : width,
              each = shown ? (height - GAP * static_cast<f32>(shown - 1)) / static_cast<f32>(shown) : 0;
    FrameSetRect(Child(CHILD_PIECES), {0, room.y0}, {std::max(left, 1.0f), height});
    for (u32 i = 0; i < ArrayLength(KINDS); ++i) {
        if (!FrameIsShown(Child(CHILD_UPGRADES + i))) continue;
        const f32 top = room.y1 - static_cast<f32>(index++) * (each + GAP);
        FrameSetRect(Child(CHILD_UPGRADES + i), {left + GAP, top - each},
                     {std::max(left, 1.0f), std::max(each, 1.0f)});
    }
}

// --- the window -----------------------------------------------------------------------------------------------------

class CPvpCreate final : public UiCtlInstance {
    enum : u32 {
        CHILD_POSSE,
        CHILD_CREATE,
        CHILD_EQUIP,
        CHILD_PAGES,
        CHILD_HINT,
        CHILD_SURE,
        CHILD_FIXED,
    };

    void OnCreate(FrameParam) override;
    void OnSize(const FrameMsgSize & msg) override;

    u32 Agent() const {
        const u32 agent = GmPosseGetAgent(Child(CHILD_POSSE));
        return agent ? agent : CharCliAgentGetControlled();
    }
    FrameId Page(u32 page) const { return CtlPageGetPageFrame(Child(CHILD_PAGES), static_cast<i32>(page)); }
    TemplatePiece Piece() const {
        return CtlCall(Page(static_cast<u32>(CtlPageGetCurrent(Child(CHILD_PAGES)))), &CPage::Piece);
    }
    void OnReady() {
        if (!AcctCliPvpUnlocksReady() || !ItemCliPvpGetEquipment(GmItemAgentGetInventory(Agent()))) return;
        for (u32 page = 0; page < PVP_PAGES; ++page) CtlCall(Page(page), &CPage::Reset);
        m_isWaiting = false;
        ShowButtons();
    }
    void OnAgent();
    void OnPage(const PageNotified & notify);
    void ShowWeapon();
    void ShowButtons();
    void Create();
    void Send();
    bool Equips() const { return FrameIsShown(Child(CHILD_EQUIP)) && CtlBtnIsChecked(Child(CHILD_EQUIP)); }

    bool m_isWaiting = false;  // for the answer to the last one
};

}  // namespace

void PvpCreateProc(const FrameMsg & msg) { UiCtlInstanceProc<CPvpCreate>(msg); }

void CPvpCreate::OnCreate(FrameParam) {
    constexpr TextId TEXT_CREATE{50505}, TEXT_EQUIP{50504}, TEXT_HINT{70165};
    constexpr TextId TABS[PVP_PAGES] = {TextId{54107}, TextId{54108}, TextId{50509}, TextId{54109},
                                        TextId{54110}, TextId{54111}, TextId{54112}, TextId{54113}};
    if (!CharCliPlayerIsPvp()) return;
    FrameSetDepth(FrameCreate(Id(), 0, CHILD_POSSE, GmPosseProc), 1);
    FrameCreate(Id(), 0, CHILD_PAGES, UiCtlPageProc);
    for (u32 page = 0; page < PVP_PAGES; ++page) {
        const PageParam made = {page, Agent()};
        CtlPageAddPage(Child(CHILD_PAGES), TextEncode(TABS[page]), 0, static_cast<i32>(page),
                       UiCtlInstanceProc<CPage>, &made);
    }
    FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_DISABLED, CHILD_CREATE, UiCtlBtnProc,
                TextEncode(TEXT_CREATE));
    CtlBtnSetChecked(
        FrameCreate(Id(), CTLBTN_STYLE_TOGGLE, CHILD_EQUIP, UiCtlBtnProc, TextEncode(TEXT_EQUIP)), true);
    FrameCreate(Id(), FRAME_STYLE_HIDDEN, CHILD_HINT, CtlTextProc, TextEncode(TEXT_HINT));
    HandleChild<AgentChosen>(CHILD_POSSE, &CPvpCreate::OnAgent);
    HandleChild<PageSelected>(CHILD_PAGES, &CPvpCreate::ShowButtons);
    HandleChild(CHILD_PAGES, &CPvpCreate::OnPage);
    HandleChild(CHILD_CREATE, &CPvpCreate::Create);
    HandleChild<DlgYes>(CHILD_SURE, &CPvpCreate::Send);
    Listen<PvpUnlocksReady>(&CPvpCreate::OnReady);
    Listen<PvpItemsReady>(&CPvpCreate::OnReady);
    OnAgent();
}

void CPvpCreate::OnAgent() {
    const u32 agent = Agent();
    ItemCliPvpRequest(GmItemAgentGetInventory(agent));
    for (u32 page = 0; page < PVP_PAGES; ++page) CtlCall(Page(page), &CPage::SetAgent, agent);
    ShowWeapon();
    ShowButtons();
}

void CPvpCreate::ShowWeapon() {  // the page of what he fights with
    constexpr u32 WEAPON_PAGES = 3;
    const u32 inventory = GmItemAgentGetInventory(Agent());
    bool isWorn = false;
    u32 weapon = ItemCliInventoryGetEquipped(inventory, EQUIP_MAIN_HAND, &isWorn), page = 0;
    if (!weapon) weapon = ItemCliInventoryGetEquipped(inventory, EQUIP_OFF_HAND, &isWorn);
    while (page < WEAPON_PAGES && !(weapon && PvpPageHasType(page, ItemCliGetData(weapon).type))) ++page;
    CtlPageSelectPage(Child(CHILD_PAGES), static_cast<i32>(page));
}

void CPvpCreate::OnPage(const PageNotified & notify) {
    const auto * picked = notify.what.As<ColorPicked>();
    if (!picked) return ShowButtons();
    if (notify.page != CtlPageGetCurrent(Child(CHILD_PAGES))) return;
    for (u32 page = 0; page < PVP_PAGES; ++page)  // all pages have one colour
        if (static_cast<i32>(page) != notify.page) CtlCall(Page(page), &CPage::SetColor, picked->color);
}

void CPvpCreate::ShowButtons() {
    const u32 agent = Agent();
    const bool canEquip = agent == CharCliAgentGetControlled() && Piece().item;
    FrameShow(Child(CHILD_EQUIP), canEquip);
    FrameShow(Child(CHILD_HINT), !canEquip);
    FrameEnable(Child(CHILD_CREATE), !m_isWaiting && AcctCliPvpUnlocksReady() &&
                                         ItemCliPvpGetEquipment(GmItemAgentGetInventory(agent)));
    FrameInvalidateLayout(Id());
}

// What he has found or bought himself makes room only when he says so.
void CPvpCreate::Create() {
    constexpr TextId TEXT_SURE{55532}, TEXT_CREATE{50505}, TEXT_FIXED{70164};
    const TemplatePiece piece = Piece();
    bool isWorn = false;
    const u32 present =
        Equips() ? ItemCliInventoryGetEquipped(GmItemAgentGetInventory(Agent()), piece.slot, &isWorn) : 0;
    const u32 flags = present ? ItemCliGetData(present).flags : u32{ITEM_IS_PVP};
    if (!(flags & ITEM_IS_PVP)) {
        const FrameId box =
            UiMessageCreate(Id(), CHILD_SURE, DLGMSG_STYLE_YES | DLGMSG_STYLE_NO | DLGMSG_STYLE_WARNING,
                            TextEncode(TEXT_SURE));
        return DlgMsgSetBtnText(box, DLGMSG_BTN_YES, TextEncode(TEXT_CREATE));
    }
    if ((flags & ITEM_IS_PROTECTED) && piece.item)
        UiMessageCreate(Id(), CHILD_FIXED, DLGMSG_STYLE_OK | DLGMSG_STYLE_NOTICE, TextEncode(TEXT_FIXED));
    else
        Send();
}

void CPvpCreate::Send() {
    TemplatePiece piece = Piece();
    const bool equips = Equips();
    if (!equips) piece.slot = ITEM_EQUIP_SLOTS;
    m_isWaiting =
        ItemCliPvpCreate(GmItemAgentGetInventory(Agent()), piece, equips ? PVP_ITEM_EQUIP : PVP_ITEM_STORE);
    ShowButtons();
}

void CPvpCreate::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BUTTON = 120, GAP = 6;
    if (!Child(CHILD_PAGES)) return;
    GmDockLayout place(msg);
    place.Add(Child(CHILD_POSSE), GM_DOCK_TOP_ROW);
    place.AddSpace(GAP, FRAME_MARGIN_TOP);
    const Coord2f button = FrameCalcSize(Child(CHILD_CREATE), {0, 0});
    FrameSetRect(Child(CHILD_CREATE), {msg.size.x - BUTTON, 0}, {BUTTON, button.y});
    for (const u32 child : {CHILD_EQUIP, CHILD_HINT}) {
        const Coord2f size = FrameCalcSize(Child(child), {std::max(msg.size.x - BUTTON - GAP, 1.0f), 0});
        FrameSetRect(Child(child), {0, (button.y - size.y) / 2}, size);
    }
    place.AddSpace(button.y + GAP, FRAME_MARGIN_BOTTOM);
    place.Add(Child(CHILD_PAGES), GM_DOCK_FILL);
}
