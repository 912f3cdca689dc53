// Mixes up to four dyes, with a preview of the dyed item on the player's character.
#include "base/rtl/rtlmath.h"
#include "base/services/color.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chclidisplay.h"
#include "qv/const/constcolor.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclitool.h"
#include "qv/state/msg/itclitool.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <algorithm>
#include <array>
#include <vector>

namespace {

// A colour mix packs up to four colour ids of 4 bits each. Loops shift ids out until the rest is
// 0: 0x53 gives colour 3, then 5, then ends.
constexpr u32 COLOR_BITS = 4, COLOR_MASK = 15, MIX_MASK = 0xFFFF;
constexpr Coord2f ICON_SIZE = {52, 64};

// --- slot for a dye

struct DyeSlotChanged {
    u32 dye;  // item; 0: none
};

// The slot doesn't change its own dye on a drop, drag or removal. It notifies the window, which
// checks the stack's quantity and calls SetDye, so m_dye matches the window's m_dyes.
class CDyeSlot final : public UiCtlInstance {  // notifies with DyeSlotChanged
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = GmItemImageProc;
        query.baseParam = nullptr;
    }

    void SetDye(u32 dye) {
        m_dye = dye;
        GmItemImageSetItem(Id(), m_dye);
        ShowTip();
    }

private:
    void OnCreate(FrameParam) override {
        // The image's own tip is off because ShowTip sets one. SetHighlighted must repeat this
        // flag, as it replaces the earlier flags.
        GmItemImageSetFlags(Id(), GM_ITEM_IMAGE_NO_TIP);
        GmItemImageSetSize(Id(), ICON_SIZE);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        constexpr Coord2f TIP_OFFSET = {-20, -20};
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                             TIP_OFFSET);
        Handle<FrameMsgDragOver>(&CDyeSlot::OnDragOver);
        Handle<FrameMsgDragTarget>(&CDyeSlot::OnDragTarget);
        Handle<FrameMsgDrop>(&CDyeSlot::OnDrop);
        Handle<FrameMsgDragMove>(&CDyeSlot::OnDragMove);
        Handle<FrameMsgDragEnd>(&CDyeSlot::OnDragEnd);
        Listen<ItemRemoved>(&CDyeSlot::OnItemRemoved);
    }
    // Lists the names of the dye's colours from the lowest 4 bits up: 0x53 names colour 3, then
    // colour 5. Without colours, names stays null.
    void ShowTip() {
        const CodedChar * names = nullptr;
        u32 colorMix = 0;
        ItemCliGetDyeColor(m_dye, &colorMix);
        for (; colorMix; colorMix >>= COLOR_BITS) {
            const CodedChar * name = TextEncode(ConstItemColorGet(colorMix & COLOR_MASK).nameText);
            names = names ? TextConcat(TextAppend(names, TEXT_LIST_SEPARATOR), name) : name;
        }
        UiTipSet(Id(), names);
    }
    // Accepts dyes from the inventory and from other dye slots. The type is tested first, as data
    // is an item id for these drags.
    static bool IsDye(const FrameDrag & drag) {
        return (drag.type == GM_DRAG_ITEM || drag.type == GM_DRAG_DYE) &&
               ItemCliGetDyeColor(static_cast<u32>(drag.data)) != ITEM_NO_DYE_COLOR;
    }
    void SetHighlighted(bool isHighlighted) {
        GmItemImageSetFlags(Id(), isHighlighted ? GM_ITEM_IMAGE_NO_TIP | GM_ITEM_IMAGE_HIGHLIGHT
                                                : GM_ITEM_IMAGE_NO_TIP);
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = IsDye(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED;
        SetHighlighted(drag.result != GM_DROP_REFUSED);
    }
    void OnDragTarget(const FrameMsgDragTarget & target) {
        if (!target.isTarget) SetHighlighted(false);
    }
    void OnDrop(const FrameMsgDrop & drop) {
        SetHighlighted(false);
        if (IsDye(drop)) Notify(DyeSlotChanged{static_cast<u32>(drop.data)});
    }
    // The dye leaves the slot when the drag starts, not when it is dropped. Dropping it on another
    // slot moves it; dropping it elsewhere takes it out of the mix.
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !m_dye) return;
        const u32 dye = m_dye;
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_BACKGROUND, .item = dye};
        GmDragStart(Id(), {.type = GM_DRAG_DYE, .data = reinterpret_cast<void *>(uptr{dye})}, ICON_SIZE,
                    GmItemImageProc, &image);
        Notify(DyeSlotChanged{.dye = 0});
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd() { GmDragEnd(Id()); }
    void OnItemRemoved(const ItemRemoved & removed) {
        if (m_dye && removed.item == m_dye) Notify(DyeSlotChanged{.dye = 0});
    }

    u32 m_dye = 0;
};

// --- preview

u32 GetMixedColor(u32 colorMix) {  // for the light behind the character
    constexpr u32 GREY = 0xFF808080;
    constexpr f32 DEGREES = 360, MIN_LIGHTNESS = 0.25f;
    if (!colorMix) return GREY;
    u8 colors[ITEM_DYE_MIX_MAX][3], color[3];
    u32 colorCount = 0;
    for (; colorMix && colorCount < ITEM_DYE_MIX_MAX; colorMix >>= COLOR_BITS, ++colorCount) {
        const ConstItemColor & dye = ConstItemColorGet(colorMix & COLOR_MASK);
        f32 rgb[3];
        // The hue goes from degrees to a fraction of a turn. A value of 0 gives a lightness of
        // 0.25, and 1 gives 0.5, so dark dyes still light the background.
        ColorHslToRgb(dye.hue / DEGREES, std::min(dye.saturation, 1.0f), MIN_LIGHTNESS + dye.value / 4,
                      &rgb[0], &rgb[1], &rgb[2]);
        for (u32 i = 0; i < 3; ++i)
            colors[colorCount][i] = static_cast<u8>(MathRoundToUnsigned(rgb[i] * 255));
    }
    ColorAverage(colorCount, colors, color);
    return 0xFF000000u | u32{color[0]} << 16 | u32{color[1]} << 8 | color[2];
}

struct PreviewItemChanged {
    u32 item;  // 0: none
};

// Drops and removals are passed to the window, which answers with SetItem. The doll wears the
// player's equipment, with the previewed item in its slot.
class CDyePreview final : public UiCtlInstance {  // notifies with PreviewItemChanged
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= DOLL_STYLE_BACKGROUND;
        query.baseProc = GmDollProc;
    }

    void SetItem(u32 item, u32 colorMix);

private:
    void OnCreate(FrameParam) override {
        CpsSummary summary;
        CpsGetSummary(nullptr, &summary);
        GmDollSetAppearance(Id(), summary.appearance);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        Handle<FrameMsgDragOver>(&CDyePreview::OnDragOver);
        Handle<FrameMsgDrop>(&CDyePreview::OnDrop);
        Listen<ItemRemoved>(&CDyePreview::OnItemRemoved);
    }
    // Leaves out dyedSlot, which SetItem fills. Inactive or hidden equipment is passed as 0 rather
    // than skipped, since an earlier preview may have put something in that slot.
    void ShowOtherEquipment(u32 dyedSlot) {
        constexpr u32 SHOWS_COSTUME = 0x20, SHOWS_COSTUME_HEAD = 0x80, NO_DYE = 0;
        const u32 flags = CharCliGetDisplayFlags();
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            bool isActive = false;
            const u32 item = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), slot, &isActive);
            // An off-hand item can't be worn with a two-handed one. If EQUIP_OFF_HAND is previewed
            // while a two-handed weapon is equipped, the weapon's slot gets 0.
            const bool needsBothHands =
                dyedSlot == EQUIP_OFF_HAND && ItemCliGetData(item).flags & ITEM_TWO_HANDED;
            const bool isHidden = needsBothHands || (slot == EQUIP_COSTUME && !(flags & SHOWS_COSTUME)) ||
                                  (slot == EQUIP_COSTUME_HEAD && !(flags & SHOWS_COSTUME_HEAD));
            if (slot != dyedSlot) GmDollSetItem(Id(), isActive && !isHidden ? item : 0, slot, NO_DYE);
        }
    }
    static bool CanPreview(const FrameDrag & drag) {
        const u32 item = static_cast<u32>(drag.data);
        return drag.type == GM_DRAG_ITEM && GmDyeCanDye(item) &&
               ItemCliTypeGetEquipSlot(ItemCliGetData(item).type) < ITEM_EQUIP_SLOTS;
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = CanPreview(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drop) {
        if (CanPreview(drop)) Notify(PreviewItemChanged{static_cast<u32>(drop.data)});
    }
    void OnItemRemoved(const ItemRemoved & removed) {
        if (m_item && removed.item == m_item) Notify(PreviewItemChanged{0});
    }

    u32 m_item = 0;
};

// The window calls this on each Refresh, often with the same item and another mix. The other
// equipment is set again when the item changes, but the mix is applied regardless.
void CDyePreview::SetItem(u32 item, u32 colorMix) {
    constexpr u32 DOLL_VIEWS[ITEM_EQUIP_SLOTS] = {7, 8, 9, 10, 11, 12, 13, 9, 11};
    const u32 slot = ItemCliTypeGetEquipSlot(ItemCliGetData(item).type);
    if (CtlSetIfChanged(&m_item, item)) ShowOtherEquipment(slot);
    if (slot < ITEM_EQUIP_SLOTS && m_item) {
        GmDollSetItem(Id(), m_item, slot, colorMix);
        GmDollSetCamera(Id(), DOLL_TURNS_WITH_CURSOR, DOLL_VIEWS[slot]);
        GmDollSetView(Id(), DOLL_VIEWS[slot], DOLL_GRADUAL);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);  // GmDollSetCamera has cleared it
    }
    // Outside the condition, so that the light follows the dyes even while no item is chosen.
    GmDollSetBackgroundColor(Id(), GetMixedColor(colorMix), DOLL_GRADUAL);
}

// --- window

class CDyeWindow final : public UiCtlInstance {  // createParam: a DyeOpen
    enum ChildCode : u32 {
        CHILD_APPLY,
        CHILD_CANCEL,
        CHILD_DYE,  // four
        CHILD_PREVIEW = CHILD_DYE + ITEM_DYE_MIX_MAX,
        CHILD_WARNING,
    };

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * changed = notify.As<DyeSlotChanged>())
            SetDyeInSlot(notify.childCode - CHILD_DYE, changed->dye);
    }
    void OnPreviewItem(const PreviewItemChanged & changed) {
        m_item = changed.item;
        Refresh();
    }
    void OnItemChanged(const ItemChanged & changed);
    void SetDyeInSlot(u32 slot, u32 dye);
    void Refresh();
    TextId GetWarning(u32 colorMix) const;
    void ApplyDyes();
    void Destroy() { FrameDestroy(Id()); }

    // Item ids by slot, 0 for an empty one. An id may fill several slots if the stack is large
    // enough; SetDyeInSlot and OnItemChanged see to that.
    std::array<u32, ITEM_DYE_MIX_MAX> m_dyes = {};
    u32 m_item = 0;
};

void CDyeWindow::OnCreate(FrameParam param) {
    constexpr TextId TEXT_APPLY{56283};
    constexpr Coord2f MIN_SIZE = {320, 360}, MAX_SIZE = {400, 600};
    static constexpr UiChild CHILDREN[] = {
        {CHILD_APPLY, u"Apply", UiCtlBtnProc, TEXT_APPLY, CTLBTN_STYLE_PLAIN},
        {CHILD_CANCEL, u"Cancel", UiCtlBtnProc, TEXT_CANCEL, CTLBTN_STYLE_PLAIN},
        {CHILD_DYE, u"Dye1", UiCtlInstanceProc<CDyeSlot>},
        {CHILD_DYE + 1, u"Dye2", UiCtlInstanceProc<CDyeSlot>},
        {CHILD_DYE + 2, u"Dye3", UiCtlInstanceProc<CDyeSlot>},
        {CHILD_DYE + 3, u"Dye4", UiCtlInstanceProc<CDyeSlot>},
        {CHILD_PREVIEW, u"Preview", UiCtlInstanceProc<CDyePreview>},
        {CHILD_WARNING, u"MixWarning", CtlTextProc, TEXT_EMPTY, CTLTEXT_STYLE_CENTRE},
    };
    if (!VERIFY(param.Is<DyeOpen>()) || !CreateChildren(CHILDREN, u"GmView-Dye")) return;
    const auto & opened = *param.As<DyeOpen>();
    FrameSubclass(Child(CHILD_PREVIEW), UiCtlPanelSkinProc, UI_PANEL_RIM);
    FrameSetMinSize(Id(), MIN_SIZE);
    FrameSetMaxSize(Id(), MAX_SIZE);
    CtlTextSetColor(Child(CHILD_WARNING), UI_RED);
    HandleChild(CHILD_APPLY, &CDyeWindow::ApplyDyes);
    HandleChild(CHILD_CANCEL, &CDyeWindow::Destroy);
    HandleChild(CHILD_PREVIEW, &CDyeWindow::OnPreviewItem);
    Listen<ItemChanged>(&CDyeWindow::OnItemChanged);
    m_item = opened.item;
    // Returns early if opened.dye is 0, as the slot is empty already. The Refresh below then sets
    // up the preview, the warning and the Apply button.
    SetDyeInSlot(0, opened.dye);
    Refresh();
}

// If the stack has too few dyes for all slots, other slots are emptied.
void CDyeWindow::SetDyeInSlot(u32 slot, u32 dye) {
    if (m_dyes[slot] == dye) return;
    // The number of slots that the stack can still fill, the new one included. With 2 dyes, slots
    // 0 and 1 filled and slot 2 as the target, slot 0 stays and the count drops to 1, so slot 1 is
    // emptied. Testing for <= 1 before the decrement keeps a quantity of 0 from wrapping around.
    u32 availableCount = ItemCliGetQuantity(dye);
    for (u32 i = 0; dye && i < ITEM_DYE_MIX_MAX; ++i)
        if (i != slot && m_dyes[i] == dye && (availableCount <= 1 || !--availableCount)) {
            // Cleared directly instead of through a nested SetDyeInSlot, so that Refresh runs
            // once, when the slots are settled.
            m_dyes[i] = 0;
            CtlCall(Child(CHILD_DYE + i), &CDyeSlot::SetDye, 0);
        }
    m_dyes[slot] = dye;
    CtlCall(Child(CHILD_DYE + slot), &CDyeSlot::SetDye, dye);
    Refresh();
}

// Keeps the first slots that the stack can fill: with the dye in slots 0 and 2 and a quantity of
// 1, slot 2 is emptied. One slot stays even at quantity 0; ItemRemoved deals with that.
void CDyeWindow::OnItemChanged(const ItemChanged & changed) {  // the stack may have become smaller
    u32 usedCount = 0;
    for (u32 i = 0; i < ITEM_DYE_MIX_MAX; ++i)
        if (m_dyes[i] == changed.item && ++usedCount > std::max(ItemCliGetQuantity(changed.item), 1u))
            SetDyeInSlot(i, 0);
}

// Sorted, so that equal mixes can be compared.
std::vector<u32> GetSortedColors(u32 colorMix) {
    std::vector<u32> colors;
    for (; colorMix; colorMix >>= COLOR_BITS) colors.push_back(colorMix & COLOR_MASK);
    std::ranges::sort(colors);
    return colors;
}

// Brings the preview, the warning and the Apply button in line with m_item and m_dyes; call it
// after changing either. Colours are appended at the low end, so dyes of colours 3 and 5 give
// 0x35. Past four colours, MIX_MASK drops the earliest: 1 to 5 leave 0x2345.
void CDyeWindow::Refresh() {
    u32 colorMix = 0;
    for (const u32 dye : m_dyes) {
        u32 dyeColors = 0;
        ItemCliGetDyeColor(dye, &dyeColors);
        for (; dyeColors; dyeColors >>= COLOR_BITS)
            colorMix = (colorMix << COLOR_BITS | (dyeColors & COLOR_MASK)) & MIX_MASK;
    }
    const TextId warning = GetWarning(colorMix);
    CtlCall(Child(CHILD_PREVIEW), &CDyePreview::SetItem, m_item, colorMix);
    CtlTextSetCodedText(Child(CHILD_WARNING), TextEncode(warning));
    FrameEnable(Child(CHILD_APPLY), warning == TEXT_EMPTY);
}

// The first problem in the order of the returns wins, so with neither item nor dye the result is
// TEXT_NO_ITEM. Refresh takes TEXT_EMPTY to mean that the dyes can be applied.
TextId CDyeWindow::GetWarning(u32 colorMix) const {
    constexpr TextId TEXT_NO_ITEM{56451}, TEXT_NO_DYE{56450}, TEXT_MIXED_WITH_SINGLE{56400},
        TEXT_SAME_COLORS{56453}, TEXT_ALREADY_DYED{56452};
    bool hasSingleColors = false, hasMixedColors = false;
    for (const u32 dye : m_dyes) {
        u32 dyeColors = 0;
        ItemCliGetDyeColor(dye, &dyeColors);
        // A dye of one colour is single, one of several is mixed. 0x3 beside 0x21 gives a warning;
        // 0x3 beside 0x5 passes.
        hasSingleColors |= GetSortedColors(dyeColors).size() == 1;
        hasMixedColors |= GetSortedColors(dyeColors).size() > 1;
    }
    const ItemData data = ItemCliGetData(m_item);
    const std::vector<u32> mixColors = GetSortedColors(colorMix);
    if (!m_item) return TEXT_NO_ITEM;
    if (mixColors.empty()) return TEXT_NO_DYE;
    if (hasSingleColors && hasMixedColors) return TEXT_MIXED_WITH_SINGLE;
    // Sorted colours with equal ends are all the same: 3, 3 is rejected, while 3, 3, 5 and a lone
    // 3 pass.
    if (mixColors.size() > 1 && mixColors.front() == mixColors.back()) return TEXT_SAME_COLORS;
    // Sorting makes the order irrelevant, so an item coloured 0x35 counts as already dyed for a
    // mix of 0x53.
    return data.flags & ITEM_DYEABLE && GetSortedColors(data.color) == mixColors ? TEXT_ALREADY_DYED
                                                                                 : TEXT_EMPTY;
}

// Passes on the filled slots without gaps: {7, 0, 9, 0} becomes 7, 9 with a count of 2. If
// ItemCliDyeItem returns false, the window stays open.
void CDyeWindow::ApplyDyes() {
    constexpr u32 DYE_SOUND = 91632;
    u32 dyes[ITEM_DYE_MIX_MAX], dyeCount = 0;
    for (const u32 dye : m_dyes)
        if (dye) dyes[dyeCount++] = dye;
    if (!m_item || !dyeCount || !ItemCliDyeItem(m_item, dyeCount, dyes)) return;
    UiPlaySound(DYE_SOUND);
    Destroy();
}

}  // namespace

void DyeProc(const FrameMsg & msg) { UiCtlInstanceProc<CDyeWindow>(msg); }
