#include "qv/ui/game/pvpitem/pvplist.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/ctltextselectable.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/account/acctcliunlock.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/const/constupgrade.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclipvp.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uitip.h"
#include <algorithm>

// --- pages ------------------------------------------------------------------------------------------------

static constexpr struct {
    u32 slot;
    u8 types[5];
} PAGES[PVP_PAGES] = {
    {EQUIP_MAIN_HAND, {5, 15, 26, 32, 35}},
    {EQUIP_MAIN_HAND, {2, 22, 27, 28, 36}},
    {EQUIP_OFF_HAND, {12, 24, 39}},
    {EQUIP_HEAD, {16}},
    {EQUIP_CHEST, {7}},
    {EQUIP_HANDS, {13}},
    {EQUIP_LEGS, {19}},
    {EQUIP_FEET, {4}},
};
u32 PvpPageGetSlot(u32 page) { return VERIFY(page < PVP_PAGES) ? PAGES[page].slot : u32{ITEM_EQUIP_SLOTS}; }
bool PvpPageHasType(u32 page, u32 itemType) {
    return page < PVP_PAGES && itemType && std::ranges::count(PAGES[page].types, itemType);
}

namespace {

struct Row {  // what both tables have
    TextId name, description;
    u32 chapter;
    u32 order;
    bool isPale;    // he can have it, and not use it
    bool isLocked;  // he cannot have it
};

// --- one entry --------------------------------------------------------------------------------------------------

struct EntryParam {
    u32 row;
    u32 worn;  // an item, of the first entry
    u32 agent;
    bool isOfPieces;
};
struct Rank {  // in the list
    u32 group = 0, order = 0;
    auto operator<=>(const Rank &) const = default;
};

class CEntry final : public GmRow {
public:
    Rank RankOf() const {
        u32 attribute = 0, rank = 0;
        const bool isOwn = m_own.isOfPieces && m_own.row &&
                           ItemCliPvpGetRequirement(m_own.row, &attribute, &rank) && !m_row.isPale;
        return {!m_own.row         ? 0u
                : m_own.isOfPieces ? (isOwn ? 1u : 2u)
                : m_row.isLocked   ? 2u
                                   : 1u,
                m_row.order};
    }

private:
    enum : u32 {
        CHILD_IMAGE,
        CHILD_NAME,
        CHILD_TEXT,
    };

    void OnCreate(FrameParam param) override {
        GmRow::OnCreate(param);
        if (!VERIFY(param.Is<EntryParam>())) return;
        m_own = *param.As<EntryParam>();
        m_row = Read();
        const GmItemImage image = {
            GM_ITEM_IMAGE_NO_BACKGROUND |
                (m_row.isLocked && !m_own.isOfPieces ? GM_ITEM_IMAGE_GENERIC : GM_ITEM_IMAGE_PLAIN),
            0, m_own.row ? m_own.row : m_own.worn,
            !m_own.row         ? GM_ITEM_IMAGE_ITEM
            : m_own.isOfPieces ? GM_ITEM_IMAGE_PVP_ITEM
                               : GM_ITEM_IMAGE_PVP_UNLOCK};
        FrameCreate(Id(), 0, CHILD_IMAGE, GmItemImageProc, &image);
        FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc);
        FrameCreate(Id(), 0, CHILD_TEXT, CtlTextProc);
        for (const u32 child : {CHILD_IMAGE, CHILD_NAME, CHILD_TEXT}) FrameIgnoreMouse(Child(child));
        Show();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        constexpr u32 SOUND = 175330;
        if (mouse.button == FRAME_BUTTON_LEFT) UiPlaySound(SOUND);
        GmRow::OnMouseDown(mouse);
    }
    Row Read() const {
        if (!m_own.row) return {};
        if (!m_own.isOfPieces) {
            const ConstPvpUnlock & row = ConstItemPvpGetUnlock(m_own.row);
            const bool isLocked = !AcctCliIsPvpUnlocked(m_own.row);
            return {row.nameText, row.descriptionText, row.chapter, row.sortKey, false, isLocked};
        }
        const ConstPvpItem & row = ConstItemPvpGetItem(m_own.row);
        u32 attribute = 0, rank = 0;
        const bool hasNeed = ItemCliPvpGetRequirement(m_own.row, &attribute, &rank);
        const AttribRecord * record = hasNeed ? CharCliAttribGet(m_own.agent, attribute) : nullptr;
        const bool isPale = hasNeed && (!record || record->level < static_cast<i32>(rank));
        return {row.nameText, row.descriptionText, row.chapter, m_own.row, isPale, false};
    }
    void Show() {
        constexpr TextId TEXT_NOTHING{410}, TEXT_NEEDS_CHAPTER{373};
        constexpr u32 PALE_TEXT = 0xFFACACAC, OFF_NAME = 0xFFB4B4B4;
        const CodedChar *name = TextEncode(m_own.row ? m_row.name : TEXT_NOTHING), *text = nullptr;
        if (m_own.row) text = TextEncode(m_row.description);
        if (!m_own.row && m_own.worn) ItemCliGetDescription(m_own.worn, &name, &text);
        const bool lacksChapter = m_row.chapter && !(MissionCliGetPvpChapters() >> m_row.chapter & 1);
        const bool isOff = m_row.isLocked || lacksChapter;
        CtlTextSetCodedText(Child(CHILD_NAME), name);
        CtlTextSetCodedText(Child(CHILD_TEXT), text);
        CtlTextSetColor(Child(CHILD_NAME), isOff ? OFF_NAME : UI_CREAM);
        CtlTextSetColor(Child(CHILD_TEXT), isOff ? UI_GREY : m_row.isPale ? PALE_TEXT : UI_OFF_WHITE);
        FrameEnable(Id(), !isOff);
        if (!lacksChapter) return;
        UiTipSet(Id(), TextEncode(TEXT_NEEDS_CHAPTER,
                                  {{TEXT_CODED1, TextEncode(ConstChapterGetName(m_row.chapter))}}));
    }
    f32 Side() const { return m_own.isOfPieces ? 52.0f : 26.0f; }
    void OnMeasure(FrameMsgMeasure & msg) override {
        const f32 width = std::max(msg.limit.x - Side() - 2 * GAP, 1.0f);
        const f32 texts =
            FrameCalcSize(Child(CHILD_NAME), {width, 0}).y + FrameCalcSize(Child(CHILD_TEXT), {width, 0}).y;
        msg.size = {msg.limit.x, std::max(Side(), texts) + GAP};
    }
    void OnSize(const FrameMsgSize & msg) override {
        const f32 side = Side(), x = side + GAP, width = std::max(msg.size.x - x - GAP, 1.0f);
        f32 top = msg.size.y - GAP / 2;
        FrameSetRect(Child(CHILD_IMAGE), {GAP / 2, top - side}, {side, side});
        for (const u32 child : {CHILD_NAME, CHILD_TEXT}) {
            const f32 height = FrameCalcSize(Child(child), {width, 0}).y;
            FrameSetRect(Child(child), {x, top - height}, {width, height});
            top -= height;
        }
    }

    static constexpr f32 GAP = 6;

    EntryParam m_own = {};
    Row m_row = {};
};

bool IsBehind(FrameId a, FrameId b) { return CtlCall(a, &CEntry::RankOf) > CtlCall(b, &CEntry::RankOf); }

// --- the list ---------------------------------------------------------------------------------------------------

class CList final : public UiCtlInstance {
public:
    void SetFilter(const PvpListFilter & filter) {
        if (!CtlSetIfChanged(&m_filter, filter)) return;
        CtlFrameListClear(Entries());  // what was chosen for somebody or something else
        Fill();
    }
    void Select(u32 row);
    u32 Selected() const {
        u32 row = 0;
        return CtlFrameListGetSelection(Entries(), &row) ? row : 0;
    }
    bool IsEmpty() const { return CtlFrameListIsEmpty(Entries()); }
    bool KeepsPiece() const { return m_kind.isOfPieces && CtlFrameListGetItemFrameId(Entries(), 0); }

private:
    enum : u32 {
        CHILD_ENTRIES,
        CHILD_TITLE,
    };

    void OnCreate(FrameParam param) override {
        static const CtlViewPage ENTRIES = {0, CtlFrameListSelProc};
        if (VERIFY(param.Is<PvpListKind>())) m_kind = *param.As<PvpListKind>();
        FrameSetTextStyle(FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_TITLE, CtlTextProc),
                          CONST_STYLE_HEADER_2);
        const FrameId entries =
            FrameCreate(Id(), CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_ENTRIES, UiCtlViewProc, &ENTRIES);
        FrameSubclass(entries, UiCtlPanelSkinProc);
        CtlFrameListSetSortHandler(entries, IsBehind);
        HandleChild<ListSelected>(CHILD_ENTRIES, &CList::OnSelected);
        Listen<AttribChanged>(&CList::OnAttribute);
        Listen<ItemUnlocked>(&CList::OnUnlocked);
        if (!m_kind.isOfPieces) return;
        Listen<ItemEquipped>(&CList::OnWorn<ItemEquipped>);
        Listen<ItemUnequipped>(&CList::OnWorn<ItemUnequipped>);
    }
    void OnSize(const FrameMsgSize & msg) override {
        GmDockLayout place(msg);
        place.Add(Child(CHILD_TITLE), GM_DOCK_TOP_ROW);
        place.AddSpace(FrameGetFontHeight(Id()), FRAME_MARGIN_TOP);
        place.Add(Child(CHILD_ENTRIES), GM_DOCK_FILL);
    }

    FrameId Entries() const { return Child(CHILD_ENTRIES); }
    void OnBeforeRender(const FrameMsgBeforeRender &) override {  // new entries have their places
        const FrameId chosen = CtlFrameListGetItemFrameId(Entries(), Selected());
        const FrameGeometry at = chosen ? FrameGetGeometry(chosen) : FrameGeometry{};
        if (chosen && at.size.y <= 0) return;  // not yet: the list is not shown
        FrameUnsubscribe<FrameMsgBeforeRender>(Id());
        if (chosen) CtlViewMakeVisible(Entries(), MathRectFromPosSize(at.position, at.size));
    }
    void OnSelected() { Notify(ListSelected{Selected()}); }
    void OnUnlocked(const ItemUnlocked & event) {
        if (!m_kind.isOfPieces && CtlFrameListGetItemFrameId(Entries(), event.unlock)) Fill();
    }
    void OnAttribute(const AttribChanged & event) {
        if (event.agent == m_filter.agent && m_kind.isOfPieces) Fill();
    }
    template <class Event>
    void OnWorn(const Event & event) {
        if (event.inventory == GmItemAgentGetInventory(m_filter.agent) &&
            event.slot == PvpPageGetSlot(m_filter.page))
            Fill();
    }
    void Fill();
    void Add(u32 row, u32 worn = 0) {
        const EntryParam made = {row, worn, m_filter.agent, m_kind.isOfPieces};
        CtlFrameListAddItem(Entries(), 0, row, UiCtlInstanceProc<CEntry>, &made);
    }
    bool IsOffered(u32 row) const;
    u32 KeptPiece() const;
    bool HasNoChoice() const {  // heroes keep their armour
        constexpr u32 FIRST_ARMOUR = 3;
        return m_filter.page >= FIRST_ARMOUR && m_filter.agent != CharCliAgentGetControlled();
    }

    PvpListKind m_kind = {};
    PvpListFilter m_filter;
};

}  // namespace

void PvpListProc(const FrameMsg & msg) { UiCtlInstanceProc<CList>(msg); }
void PvpListSetFilter(FrameId list, const PvpListFilter & filter) {
    CtlCall(list, &CList::SetFilter, filter);
}
void PvpListSelect(FrameId list, u32 row) { CtlCall(list, &CList::Select, row); }
u32 PvpListGetSelected(FrameId list) { return CtlCall(list, &CList::Selected); }
bool PvpListIsEmpty(FrameId list) { return CtlCallOr(true, list, &CList::IsEmpty); }
bool PvpListKeepsPiece(FrameId list) { return CtlCall(list, &CList::KeepsPiece); }

void CList::Select(u32 row) {
    const bool isThere = CtlFrameListGetItemFrameId(Entries(), row);
    const u32 first = CtlFrameListGetShownItem(Entries(), CTLFRAMELIST_FIRST).code;
    if (!CtlFrameListIsEmpty(Entries())) CtlFrameListSetSelection(Entries(), isThere ? row : first);
    FrameSubscribe<FrameMsgBeforeRender>(Id());
}

bool CList::IsOffered(u32 row) const {
    const u32 profession = CharCliAgentGetProfessionPrimary(m_filter.agent);
    const auto isOpen = [=](const auto & one) {
        return one.isUsed && (MissionCliGetPvpChapters() >> one.chapter & 1) &&
               (one.profession >= CHAR_PROFESSIONS || one.profession == profession);
    };
    if (!m_kind.isOfPieces) {
        const ConstPvpUnlock & unlock = ConstItemPvpGetUnlock(row);
        return isOpen(unlock) && !unlock.isHidden && (unlock.kind & m_kind.kinds) &&
               ConstUpgradeFitsPvp(unlock.itemType, m_filter.itemType);
    }
    const ConstPvpItem & item = ConstItemPvpGetItem(row);
    return isOpen(item) && PvpPageHasType(m_filter.page, item.itemType);
}

// What he wears and nothing of the table can take the place of: it gets other upgrades.
u32 CList::KeptPiece() const {
    constexpr u32 FIXED = ITEM_IS_PVP | ITEM_IS_PROTECTED;
    bool isWorn = false;
    const u32 worn = ItemCliInventoryGetEquipped(GmItemAgentGetInventory(m_filter.agent),
                                                 PvpPageGetSlot(m_filter.page), &isWorn);
    const bool isFixed = worn && (ItemCliGetData(worn).flags & FIXED) == FIXED;
    return isFixed || HasNoChoice() ? worn : 0;
}

void CList::Fill() {
    constexpr TextId TEXT_PIECES{394}, TEXT_UPGRADES{54505};
    const u32 selected = Selected();
    if (m_filter.page >= PVP_PAGES) return;
    CtlFrameListClear(Entries());
    if (m_kind.isOfPieces) {
        if (const u32 worn = KeptPiece()) Add(0, worn);
        if (!HasNoChoice())
            for (u32 row = 1; row < ITEM_PVP_ITEMS; ++row)
                if (IsOffered(row)) Add(row);
        CtlTextSetCodedText(Child(CHILD_TITLE), TextEncode(TEXT_PIECES));
    } else {
        for (u32 row = 1; row < ITEM_PVP_UNLOCKS; ++row)
            if (IsOffered(row)) Add(row);
        if (!CtlFrameListIsEmpty(Entries())) Add(0);
        const TextId kind = GmItemTypeGetText(m_filter.itemType, m_kind.kinds);
        CtlTextSetCodedText(Child(CHILD_TITLE),
                            kind == TEXT_NONE ? nullptr
                                              : TextEncode(TEXT_UPGRADES, {{TEXT_CODED1, TextEncode(kind)}}));
    }
    Select(selected);
}
