// Mixes up to four dyes, and shows on the character how the item would look in them.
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

constexpr u32 COLOR_BITS = 4, COLOR_MASK = 15, MIX_MASK = 0xFFFF;
constexpr Coord2f PICTURE = {52, 64};

// --- a dye that is in the mix

struct DyeChanged {
    u32 dye;  // that it shall hold now
};

class CDyeSlot final : public UiCtlInstance {  // tells DyeChanged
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
        GmItemImageSetFlags(Id(), GM_ITEM_IMAGE_NO_TIP);
        GmItemImageSetSize(Id(), PICTURE);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT,
                             {-20, -20});
        Handle<FrameMsgDragOver>(&CDyeSlot::OnDragOver);
        Handle<FrameMsgDragTarget>(&CDyeSlot::OnDragTarget);
        Handle<FrameMsgDrop>(&CDyeSlot::OnDrop);
        Handle<FrameMsgDragMove>(&CDyeSlot::OnDragMove);
        Handle<FrameMsgDragEnd>(&CDyeSlot::OnDragEnd);
        Listen<ItemRemoved>(&CDyeSlot::OnRemoved);
    }
    void ShowTip() {
        const CodedChar * names = nullptr;
        u32 mix = 0;
        ItemCliGetDyeColor(m_dye, &mix);
        for (; mix; mix >>= COLOR_BITS) {
            const CodedChar * name = TextEncode(ConstItemColorGet(mix & COLOR_MASK).nameText);
            names = names ? TextConcat(TextAppend(names, TEXT_LIST_SEPARATOR), name) : name;
        }
        UiTipSet(Id(), names);
    }
    static bool IsDye(const FrameDrag & drag) {
        return (drag.type == GM_DRAG_ITEM || drag.type == GM_DRAG_DYE) &&
               ItemCliGetDyeColor(static_cast<u32>(drag.data)) != ITEM_NO_DYE_COLOR;
    }
    void Highlight(bool isOn) {
        GmItemImageSetFlags(Id(),
                            isOn ? GM_ITEM_IMAGE_NO_TIP | GM_ITEM_IMAGE_HIGHLIGHT : GM_ITEM_IMAGE_NO_TIP);
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = IsDye(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED;
        Highlight(drag.result != GM_DROP_REFUSED);
    }
    void OnDragTarget(const FrameMsgDragTarget & target) {
        if (!target.isTarget) Highlight(false);
    }
    void OnDrop(const FrameMsgDrop & drop) {
        Highlight(false);
        if (IsDye(drop)) Notify(DyeChanged{static_cast<u32>(drop.data)});
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT || !m_dye) return;
        const u32 dye = m_dye;
        const GmItemImage image = {.flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_NO_BACKGROUND, .item = dye};
        GmDragStart(Id(), {.type = GM_DRAG_DYE, .data = reinterpret_cast<void *>(uptr{dye})}, PICTURE,
                    GmItemImageProc, &image);
        Notify(DyeChanged{0});
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd() { GmDragEnd(Id()); }
    void OnRemoved(const ItemRemoved & removed) {
        if (m_dye && removed.item == m_dye) Notify(DyeChanged{0});
    }

    u32 m_dye = 0;
};

// --- the character in the item

u32 MixColor(u32 mix) {  // as a light behind him
    constexpr u32 GREY = 0xFF808080;
    constexpr f32 TURN = 360, LEAST_LIGHT = 0.25f;
    if (!mix) return GREY;
    u8 colors[ITEM_DYE_MIX_MAX][3], color[3];
    u32 count = 0;
    for (; mix && count < ITEM_DYE_MIX_MAX; mix >>= COLOR_BITS, ++count) {
        const ConstItemColor & dye = ConstItemColorGet(mix & COLOR_MASK);
        f32 rgb[3];
        ColorHslToRgb(dye.hue / TURN, std::min(dye.saturation, 1.0f), LEAST_LIGHT + dye.value / 4, &rgb[0],
                      &rgb[1], &rgb[2]);
        for (u32 i = 0; i < 3; ++i) colors[count][i] = static_cast<u8>(MathRoundToUnsigned(rgb[i] * 255));
    }
    ColorAverage(count, colors, color);
    return 0xFF000000u | u32{color[0]} << 16 | u32{color[1]} << 8 | color[2];
}

struct DyedItemChanged {
    u32 item;  // the one that was dropped on it, or none
};

class CDyePreview final : public UiCtlInstance {  // tells DyedItemChanged
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= DOLL_STYLE_BACKGROUND;
        query.baseProc = GmDollProc;
    }

    void Set(u32 item, u32 mix);

private:
    void OnCreate(FrameParam) override {
        CpsSummary own;
        CpsGetSummary(nullptr, &own);
        GmDollSetAppearance(Id(), own.appearance);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
        Handle<FrameMsgDragOver>(&CDyePreview::OnDragOver);
        Handle<FrameMsgDrop>(&CDyePreview::OnDrop);
        Listen<ItemRemoved>(&CDyePreview::OnRemoved);
    }
    void Dress(u32 besides) {
        constexpr u32 SHOWS_COSTUME = 0x20, SHOWS_COSTUME_HEAD = 0x80;
        const u32 flags = CharCliGetDisplayFlags();
        for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) {
            bool isShown = false;
            const u32 item = ItemCliInventoryGetEquipped(ItemCliInventoryGetPlayer(), slot, &isShown);
            const bool leavesNoHand =
                besides == EQUIP_OFF_HAND && ItemCliGetData(item).flags & ITEM_TWO_HANDED;
            const bool isHidden = leavesNoHand || (slot == EQUIP_COSTUME && !(flags & SHOWS_COSTUME)) ||
                                  (slot == EQUIP_COSTUME_HEAD && !(flags & SHOWS_COSTUME_HEAD));
            if (slot != besides) GmDollSetItem(Id(), isShown && !isHidden ? item : 0, slot, 0);
        }
    }
    static bool Takes(const FrameDrag & drag) {
        const u32 item = static_cast<u32>(drag.data);
        return drag.type == GM_DRAG_ITEM && GmDyeCanDye(item) &&
               ItemCliTypeGetEquipSlot(ItemCliGetData(item).type) < ITEM_EQUIP_SLOTS;
    }
    void OnDragOver(FrameMsgDragOver & drag) { drag.result = Takes(drag) ? GM_DROP_PLACE : GM_DROP_REFUSED; }
    void OnDrop(const FrameMsgDrop & drop) {
        if (Takes(drop)) Notify(DyedItemChanged{static_cast<u32>(drop.data)});
    }
    void OnRemoved(const ItemRemoved & removed) {
        if (m_item && removed.item == m_item) Notify(DyedItemChanged{0});
    }

    u32 m_item = 0;
};

void CDyePreview::Set(u32 item, u32 mix) {
    constexpr u32 VIEWS[ITEM_EQUIP_SLOTS] = {7, 8, 9, 10, 11, 12, 13, 9, 11};
    const u32 slot = ItemCliTypeGetEquipSlot(ItemCliGetData(item).type);
    if (CtlSetIfChanged(&m_item, item)) Dress(slot);
    if (slot < ITEM_EQUIP_SLOTS && m_item) {
        GmDollSetItem(Id(), m_item, slot, mix);
        GmDollSetCamera(Id(), true, true, VIEWS[slot]);
        GmDollSetView(Id(), VIEWS[slot], false);
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);  // GmDollSetCamera has cleared it
    }
    GmDollSetBackgroundColor(Id(), MixColor(mix), false);
}

// --- the window

class CDye final : public UiCtlInstance {  // createParam: a DyeOpen
    enum ChildCode : u32 {
        CHILD_APPLY,
        CHILD_CANCEL,
        CHILD_DYE,  // four of them
        CHILD_PREVIEW = CHILD_DYE + ITEM_DYE_MIX_MAX,
        CHILD_WARNING,
    };

    void OnCreate(FrameParam param) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (const auto * changed = notify.As<DyeChanged>()) Place(notify.childCode - CHILD_DYE, changed->dye);
    }
    void OnItem(const DyedItemChanged & changed) {
        m_item = changed.item;
        Refresh();
    }
    void OnChanged(const ItemChanged & changed);
    void Place(u32 slot, u32 dye);
    void Refresh();
    TextId Judge(u32 mix) const;
    void Apply();
    void Go() { FrameDestroy(Id()); }

    std::array<u32, ITEM_DYE_MIX_MAX> m_dyes = {};
    u32 m_item = 0;
};

void CDye::OnCreate(FrameParam param) {
    constexpr TextId TEXT_APPLY{56283};
    constexpr Coord2f LEAST = {320, 360}, MOST = {400, 600};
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
    FrameSetMinSize(Id(), LEAST);
    FrameSetMaxSize(Id(), MOST);
    CtlTextSetColor(Child(CHILD_WARNING), UI_RED);
    HandleChild(CHILD_APPLY, &CDye::Apply);
    HandleChild(CHILD_CANCEL, &CDye::Go);
    HandleChild(CHILD_PREVIEW, &CDye::OnItem);
    Listen<ItemChanged>(&CDye::OnChanged);
    m_item = opened.item;
    Place(0, opened.dye);
    Refresh();
}

// No more of one stack than it has: the slots that held it first give it back.
void CDye::Place(u32 slot, u32 dye) {
    if (m_dyes[slot] == dye) return;
    u32 left = ItemCliGetQuantity(dye);
    for (u32 i = 0; dye && i < ITEM_DYE_MIX_MAX; ++i)
        if (i != slot && m_dyes[i] == dye && (left <= 1 || !--left)) {
            m_dyes[i] = 0;
            CtlCall(Child(CHILD_DYE + i), &CDyeSlot::SetDye, 0);
        }
    m_dyes[slot] = dye;
    CtlCall(Child(CHILD_DYE + slot), &CDyeSlot::SetDye, dye);
    Refresh();
}

void CDye::OnChanged(const ItemChanged & changed) {  // a stack may hold fewer now
    u32 used = 0;
    for (u32 i = 0; i < ITEM_DYE_MIX_MAX; ++i)
        if (m_dyes[i] == changed.item && ++used > std::max(ItemCliGetQuantity(changed.item), 1u)) Place(i, 0);
}

// The colours of a mix, in an order of their own: two mixes are alike when these are.
std::vector<u32> ColorsOf(u32 mix) {
    std::vector<u32> colors;
    for (; mix; mix >>= COLOR_BITS) colors.push_back(mix & COLOR_MASK);
    std::ranges::sort(colors);
    return colors;
}

void CDye::Refresh() {
    u32 mix = 0;
    for (const u32 dye : m_dyes) {
        u32 colors = 0;
        ItemCliGetDyeColor(dye, &colors);
        for (; colors; colors >>= COLOR_BITS) mix = (mix << COLOR_BITS | (colors & COLOR_MASK)) & MIX_MASK;
    }
    const TextId warning = Judge(mix);
    CtlCall(Child(CHILD_PREVIEW), &CDyePreview::Set, m_item, mix);
    CtlTextSetCodedText(Child(CHILD_WARNING), TextEncode(warning));
    FrameEnable(Child(CHILD_APPLY), warning == TEXT_EMPTY);
}

TextId CDye::Judge(u32 mix) const {
    constexpr TextId TEXT_NO_ITEM{56451}, TEXT_NO_DYE{56450}, TEXT_MIXES_MIXED{56400}, TEXT_ALL_ONE{56453},
        TEXT_IS_SO{56452};
    bool hasSimple = false, hasMixed = false;
    for (const u32 dye : m_dyes) {
        u32 colors = 0;
        ItemCliGetDyeColor(dye, &colors);
        hasSimple |= ColorsOf(colors).size() == 1;
        hasMixed |= ColorsOf(colors).size() > 1;
    }
    const ItemData data = ItemCliGetData(m_item);
    const std::vector<u32> colors = ColorsOf(mix);
    if (!m_item) return TEXT_NO_ITEM;
    if (colors.empty()) return TEXT_NO_DYE;
    if (hasSimple && hasMixed) return TEXT_MIXES_MIXED;
    if (colors.size() > 1 && colors.front() == colors.back()) return TEXT_ALL_ONE;
    return data.flags & ITEM_DYEABLE && ColorsOf(data.color) == colors ? TEXT_IS_SO : TEXT_EMPTY;
}

void CDye::Apply() {
    constexpr u32 SOUND = 91632;
    u32 dyes[ITEM_DYE_MIX_MAX], count = 0;
    for (const u32 dye : m_dyes)
        if (dye) dyes[count++] = dye;
    if (!m_item || !count || !ItemCliDyeItem(m_item, count, dyes)) return;
    UiPlaySound(SOUND);
    Go();
}

}  // namespace

void DyeProc(const FrameMsg & msg) { UiCtlInstanceProc<CDye>(msg); }
