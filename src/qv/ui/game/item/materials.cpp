// The storage pane for materials: an icon and a number for each.
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/inventory/invbag.h"
#include "qv/ui/game/inventory/invslot.h"
#include "qv/ui/game/item/itemart.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

// One past the last valid element, so the range checks in CanBeStored, RefreshSlot and
// HighlightSlot reject it without a special case.
constexpr u32 NO_ELEMENT = ITEM_ELEMENTS;

// The range check must come first, because the element indexes the constant table. Creating slots,
// accepting drags and moving items all ask this function, so an item is accepted only for an
// element that has a slot.
bool CanBeStored(u32 element) {
    if (element >= ITEM_ELEMENTS) return false;
    const ConstElement & data = ConstItemGetElement(element);
    return !(data.flags & ELEMENT_NOT_STORED) && data.storageRow < ITEM_ELEMENTS;
}
// The element is also the slot number in the materials bag. An element past the end of the bag's
// list counts as not stored and gives 0, as does an empty slot.
u32 GetStoredItem(u32 element) {
    const auto items = ItemCliGetBagItems(BAG_MATERIALS);
    return element < items.size() ? items[element] : 0;
}

// --- slot of a material

class CMaterialSlot final : public UiCtlInstance {  // createParam: const u32 *, the material
public:
    static void OnClassInit() {
        // All three lists hold the same art. They must be open before the two calls below recolor
        // the dim and the bright one.
        for (UiArtList * icons : {&s_icons, &s_dimIcons, &s_brightIcons}) icons->Open();
        FrameImageListAdjustColor(s_dimIcons.Get(), {.saturation = 0.3f, .value = 0.8f});
        FrameImageListAdjustColor(s_brightIcons.Get(), {.value = 1.25f});
    }
    static void OnClassShutdown() {
        for (UiArtList * icons : {&s_icons, &s_dimIcons, &s_brightIcons}) icons->Close();
    }

    // Reads the stored stack anew instead of taking values from an event, so one method serves
    // creation, item events and highlighting.
    void Refresh() {
        constexpr u32 HIGHLIGHTED_COLOR = 0xFFFFFFFF;
        const u32 item = GetStoredItem(m_element), count = item ? ItemCliGetQuantity(item) : 0;
        // The exchange stores the new item and returns the old one, so a mere change of quantity
        // keeps the tip. On the first call m_item is ~0, which differs even from 0, so an empty
        // slot gets its tip too.
        if (std::exchange(m_item, item) != item) ShowTip();
        CtlTextSetCodedText(Child(CHILD_COUNT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, count}}));
        CtlTextSetColor(Child(CHILD_COUNT), m_isHighlighted ? HIGHLIGHTED_COLOR : count ? UI_CREAM : UI_GREY);
        FrameContentClear(Id());
    }
    void SetHighlighted(bool isHighlighted) {
        if (CtlSetIfChanged(&m_isHighlighted, isHighlighted)) Refresh();
    }

private:
    static constexpr u32 CHILD_COUNT = 0;

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_element = *param.As<u32>();
        // The text must exist before Refresh at the end writes the count into it.
        FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE, CHILD_COUNT, CtlTextProc);
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT);
        Handle<FrameMsgDragMove>(&CMaterialSlot::OnDragMove);
        Handle<FrameMsgDragEnd>(&CMaterialSlot::OnDragEnd);
        Refresh();
    }
    void ShowTip() {  // without a stack, a tip for the material
        const GmTipItem tip = {m_item};
        if (m_item)
            FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemProc, &tip, sizeof tip);
        else
            FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemElementProc, &m_element, sizeof m_element);
    }
    void OnSize(const FrameMsgSize & msg) override {
        // Leaves 23 units at the right for the icon: in a slot of 60 by 16 the text ends at x = 37
        // and the icon starts at 44. The 3 units above and below give the text more height than
        // the slot has.
        FrameSetRect(Child(CHILD_COUNT), {0, -3}, {msg.size.x - 23, msg.size.y + 3});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        // The highlight wins over the stored state, so an empty slot also lights up while a
        // matching item is dragged over the pane.
        const UiArtList & icons = m_isHighlighted            ? s_brightIcons
                                  : GetStoredItem(m_element) ? s_icons
                                                             : s_dimIcons;
        icons.Draw(Id(), {draw.size.x - draw.size.y, 0, draw.size.x, draw.size.y}, m_element,
                   FRAME_LAYER_IMAGE);
    }

    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        UiDragSetHoverCursor(Id(), focus.hasFocus && GetStoredItem(m_element));
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        const u32 item = GetStoredItem(m_element);
        // TryBeginDrag comes first, so the drag source sees each move even when the slot is empty.
        // Without a stack no drag starts.
        if (!m_drag.TryBeginDrag(mouse) || !item) return;
        const GmItemImage image = {
            .flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_COUNT | GM_ITEM_IMAGE_NO_BACKGROUND, .item = item};
        // The data pointer carries the item number itself, not an address. Drop targets cast it
        // back to u32, as OnDragOver and OnDrop of the pane do.
        GmDragStart(Id(), {.type = GM_DRAG_ITEM, .data = reinterpret_cast<void *>(uptr{item})}, INV_SLOT_SIZE,
                    GmItemImageProc, &image);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd() { GmDragEnd(Id()); }

    static inline UiArtList s_icons{ITEM_ART_MATERIALS}, s_dimIcons{ITEM_ART_MATERIALS},
        s_brightIcons{ITEM_ART_MATERIALS};

    GmDragSource m_drag;
    u32 m_element = 0;
    u32 m_item = ~0u;  // shown in the tip; 0: none, ~0: no tip yet
    bool m_isHighlighted = false;
};

// --- pane

class CMaterials final : public UiCtlInstance {
    static constexpr u32 COLUMNS = 3;
    static constexpr Coord2f SLOT_SIZE = {60, 16}, SLOT_SPACING = {70, 20};
    static constexpr f32 MARGIN = 4;

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
        // The child code of a slot is its element. Elements that can't be stored leave gaps in the
        // codes, which is why other methods test Child(element) before using it.
        for (u32 element = 0; element < ITEM_ELEMENTS; ++element)
            if (CanBeStored(element)) {
                FrameCreate(Id(), FRAME_STYLE_NONE, element, UiCtlInstanceProc<CMaterialSlot>, &element);
                // Counts up to the highest row in use, not the number of slots, so unused rows
                // keep their space: rows 0, 1 and 5 give 6.
                m_slotCount = std::max(m_slotCount, ConstItemGetElement(element).storageRow + 1);
            }
        Handle<InvBagAddItem>(&CMaterials::OnAddItem);
        Handle<FrameMsgDragOver>(&CMaterials::OnDragOver);
        Handle<FrameMsgDragTarget>(&CMaterials::OnDragTarget);
        Handle<FrameMsgDrop>(&CMaterials::OnDrop);
        Listen<ItemPlaced>(&CMaterials::OnItemPlaced);
        Listen<ItemRemoved>(&CMaterials::OnItemRemoved);
        Listen<ItemChanged>(&CMaterials::OnItemChanged);
        // These two events refresh all slots, whichever bag they concern, because the content of
        // each slot may differ afterwards.
        Listen<BagReplaced>(&CMaterials::RefreshAll);
        Listen<BagResized>(&CMaterials::RefreshAll);
    }
    void RefreshSlot(u32 element) {
        if (element < ITEM_ELEMENTS && Child(element)) CtlCall(Child(element), &CMaterialSlot::Refresh);
    }
    void RefreshAll() {
        for (u32 element = 0; element < ITEM_ELEMENTS; ++element) RefreshSlot(element);
    }
    void OnItemPlaced(const ItemPlaced & placed) {
        if (placed.bag == BAG_MATERIALS) RefreshSlot(placed.slot);
    }
    void OnItemRemoved(const ItemRemoved & removed) {
        if (removed.bag == BAG_MATERIALS) RefreshSlot(removed.slot);
    }
    // The event is matched by material and not by bag. A change to a stack elsewhere just makes
    // the slot read its stored stack again.
    void OnItemChanged(const ItemChanged & changed) { RefreshSlot(ItemCliGetElement(changed.item)); }

    // Handles drops on the pane as well as requests sent by the storage tab. The target slot
    // follows from the material, wherever the item was dropped; an item that can't be stored is
    // ignored.
    void OnAddItem(const InvBagAddItem & request) {
        const u32 element = ItemCliGetElement(request.item);
        if (CanBeStored(element)) InvRequestMove(request.item, BAG_MATERIALS, element, request.isSplit);
    }
    void HighlightSlot(u32 element) {
        // The exchange yields the previous element before the new one is visited. Going from 4 to
        // 7 turns 4 off and 7 on; NO_ELEMENT only turns the previous one off.
        for (const u32 changed : {std::exchange(m_highlightedElement, element), element})
            if (changed < ITEM_ELEMENTS && Child(changed))
                CtlCall(Child(changed), &CMaterialSlot::SetHighlighted, changed == element);
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        // The data is an item number only for item drags, so the type is tested before the cast.
        const u32 element =
            drag.type == GM_DRAG_ITEM ? ItemCliGetElement(static_cast<u32>(drag.data)) : NO_ELEMENT;
        drag.result = CanBeStored(element) ? GM_DROP_PLACE : GM_DROP_REFUSED;
        // Lights up the slot where the item will land, which need not be the one under the cursor.
        if (drag.result) HighlightSlot(element);
    }
    void OnDragTarget(const FrameMsgDragTarget & target) {
        if (!target.isTarget) HighlightSlot(NO_ELEMENT);
    }
    void OnDrop(const FrameMsgDrop & drop) {
        HighlightSlot(NO_ELEMENT);
        if (drop.type == GM_DRAG_ITEM)
            OnAddItem({.item = static_cast<u32>(drop.data),
                       .isSplit = (drop.modifiers & FRAME_MODIFIER_CTRL) != 0});
    }

    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.clientRect, SKIN_PANEL_SUNKEN, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & msg) override {
        for (u32 element = 0; element < ITEM_ELEMENTS; ++element) {
            if (!Child(element)) continue;
            const u32 cell = ConstItemGetElement(element).storageRow;
            FrameSetRect(Child(element),
                         {MARGIN + SLOT_SPACING.x * static_cast<f32>(cell % COLUMNS),
                          msg.size.y - SLOT_SPACING.y * static_cast<f32>(cell / COLUMNS + 1)},
                         SLOT_SIZE);
        }
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // Fits the grid: margin 4, two steps of 70, a slot of 60 and margin 4 again make 208.
        // Change it together with the constants above.
        constexpr f32 WIDTH = 208;
        // Rounds up to whole lines: 7 rows give (7 + 2) / 3 = 3 lines, so a height of 64.
        msg.size = {WIDTH, SLOT_SPACING.y * static_cast<f32>((m_slotCount + COLUMNS - 1) / COLUMNS) + MARGIN};
    }

    u32 m_slotCount = 0;
    u32 m_highlightedElement = NO_ELEMENT;
};

}  // namespace

void StorageMaterialsProc(const FrameMsg & msg) { UiCtlInstanceProc<CMaterials>(msg); }
