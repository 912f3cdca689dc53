// The storage's page of materials: a line for each, with how much there is of it.
#include "base/rtl/owner.h"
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

bool HasLine(u32 element) {
    if (element >= ITEM_ELEMENTS) return false;
    const ConstElement & row = ConstItemGetElement(element);
    return !(row.flags & ELEMENT_NOT_STORED) && row.storageRow < ITEM_ELEMENTS;
}
u32 ItemOf(u32 element) {
    const auto items = ItemCliGetBagItems(BAG_MATERIALS);
    return element < items.size() ? items[element] : 0;
}

// --- one material

class CMaterial final : public UiCtlInstance {  // createParam: const u32 *, which one
public:
    static void OnClassInit() { s_signs.Open(); }
    static void OnClassShutdown() { s_signs.Close(); }

    void Refresh() {
        constexpr u32 LIT = 0xFFFFFFFF;
        const u32 item = ItemOf(m_element), count = item ? ItemCliGetQuantity(item) : 0;
        if (std::exchange(m_item, item) != item) ShowTip();
        CtlTextSetCodedText(Child(CHILD_COUNT), TextEncode(TEXT_NUMBER, {{TEXT_NUM1, count}}));
        CtlTextSetColor(Child(CHILD_COUNT), m_isLit ? LIT : count ? UI_CREAM : UI_GREY);
        FrameContentClear(Id());
    }
    void SetLit(bool isLit) {
        if (CtlSetIfChanged(&m_isLit, isLit)) Refresh();
    }

private:
    static constexpr u32 CHILD_COUNT = 0;

    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<u32>())) return;
        m_element = *param.As<u32>();
        FrameCreate(Id(), CTLTEXT_STYLE_RIGHT | CTLTEXT_STYLE_MIDDLE, CHILD_COUNT, CtlTextProc);
        FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT);
        Handle<FrameMsgDragMove>(&CMaterial::OnDragMove);
        Handle<FrameMsgDragEnd>(&CMaterial::OnDragEnd);
        Refresh();
    }
    void ShowTip() {  // of the stack, or of its kind
        const GmTipItem tip = {m_item};
        if (m_item)
            FrameSetTip(Id(), 0, GmTipItemProc, &tip, sizeof tip);
        else
            FrameSetTip(Id(), 0, GmTipItemElementProc, &m_element, sizeof m_element);
    }
    void OnSize(const FrameMsgSize & msg) override {
        FrameSetRect(Child(CHILD_COUNT), {0, -3}, {msg.size.x - 23, msg.size.y + 3});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr GrColorAdjustment LIT = {.value = 1.25f}, NONE = {.saturation = 0.3f, .value = 0.8f};
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        const Rect2f at = {draw.size.x - draw.size.y, 0, draw.size.x, draw.size.y};
        if (!m_isLit && ItemOf(m_element)) return s_signs.Draw(Id(), at, m_element, FRAME_LAYER_IMAGE);
        FrameUvRect texels;
        const HandleOwner<HGrTexture> sign(FrameImageListCopyToTexture(s_signs.Get(), m_element, &texels));
        if (!sign) return;
        GrTextureAdjustColor(sign, m_isLit ? LIT : NONE);
        const HandleOwner<HGrMaterial> material(
            FrameMaterialCreate(sign, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES));
        FrameContentAddMaterial(Id(), at, material, texels, FRAME_LAYER_IMAGE);
    }

    void OnMouseFocus(const FrameMsgMouseFocus & focus) override {
        UiDragSetHoverCursor(Id(), focus.hasFocus && ItemOf(m_element));
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) m_drag.Press(mouse);
    }
    void OnMouseUp(const FrameMsgMouseUp &) override { m_drag.Release(); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        const u32 item = ItemOf(m_element);
        if (!m_drag.Begins(mouse) || !item) return;
        const GmItemImage image = {
            .flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_COUNT | GM_ITEM_IMAGE_NO_BACKGROUND, .item = item};
        GmDragStart(Id(), {.type = GM_DRAG_ITEM, .data = reinterpret_cast<void *>(uptr{item})}, INV_SLOT_SIZE,
                    GmItemImageProc, &image);
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd() { GmDragEnd(Id()); }

    static inline UiArtList s_signs{ITEM_ART_MATERIALS};

    GmDragSource m_drag;
    u32 m_element = 0;
    u32 m_item = ~0u;  // that its tip tells of; 0: none is there
    bool m_isLit = false;
};

// --- the page

class CMaterials final : public UiCtlInstance {
    static constexpr u32 COLUMNS = 3;
    static constexpr Coord2f LINE = {60, 16}, STEP = {70, 20};
    static constexpr f32 MARGIN = 4;

    void OnCreate(FrameParam) override {
        FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
        for (u32 element = 0; element < ITEM_ELEMENTS; ++element)
            if (HasLine(element)) {
                FrameCreate(Id(), 0, element, UiCtlInstanceProc<CMaterial>, &element);
                m_lines = std::max(m_lines, ConstItemGetElement(element).storageRow + 1);
            }
        Handle<InvBagAddItem>(&CMaterials::OnTake);
        Handle<FrameMsgDragOver>(&CMaterials::OnDragOver);
        Handle<FrameMsgDragTarget>(&CMaterials::OnDragTarget);
        Handle<FrameMsgDrop>(&CMaterials::OnDrop);
        Listen<ItemPlaced>(&CMaterials::OnPlaced);
        Listen<ItemRemoved>(&CMaterials::OnRemoved);
        Listen<ItemChanged>(&CMaterials::OnChanged);
        Listen<BagReplaced>(&CMaterials::RefreshAll);
        Listen<BagResized>(&CMaterials::RefreshAll);
    }
    void RefreshOne(u32 element) {
        if (element < ITEM_ELEMENTS && Child(element)) CtlCall(Child(element), &CMaterial::Refresh);
    }
    void RefreshAll() {
        for (u32 element = 0; element < ITEM_ELEMENTS; ++element) RefreshOne(element);
    }
    void OnPlaced(const ItemPlaced & placed) {
        if (placed.bag == BAG_MATERIALS) RefreshOne(placed.slot);
    }
    void OnRemoved(const ItemRemoved & removed) {
        if (removed.bag == BAG_MATERIALS) RefreshOne(removed.slot);
    }
    void OnChanged(const ItemChanged & changed) { RefreshOne(ItemCliGetElement(changed.item)); }

    void OnTake(const InvBagAddItem & take) {
        const u32 element = ItemCliGetElement(take.item);
        if (HasLine(element)) InvRequestMove(take.item, BAG_MATERIALS, element, take.isSplit);
    }
    void Light(u32 element) {  // ITEM_ELEMENTS: none
        for (const u32 one : {std::exchange(m_lit, element), element})
            if (one < ITEM_ELEMENTS && Child(one)) CtlCall(Child(one), &CMaterial::SetLit, one == element);
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        const u32 element =
            drag.type == GM_DRAG_ITEM ? ItemCliGetElement(static_cast<u32>(drag.data)) : ITEM_ELEMENTS;
        drag.result = HasLine(element) ? GM_DROP_PLACE : GM_DROP_REFUSED;
        if (drag.result) Light(element);
    }
    void OnDragTarget(const FrameMsgDragTarget & target) {
        if (!target.isTarget) Light(ITEM_ELEMENTS);
    }
    void OnDrop(const FrameMsgDrop & drop) {
        Light(ITEM_ELEMENTS);
        if (drop.type == GM_DRAG_ITEM)
            OnTake({static_cast<u32>(drop.data), (drop.modifiers & FRAME_MODIFIER_CTRL) != 0});
    }

    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(Id(), draw.client, SKIN_PANEL_WELL, FRAME_LAYER_BACKGROUND);
    }
    void OnSize(const FrameMsgSize & msg) override {
        for (u32 element = 0; element < ITEM_ELEMENTS; ++element) {
            if (!Child(element)) continue;
            const u32 line = ConstItemGetElement(element).storageRow;
            FrameSetRect(Child(element),
                         {MARGIN + STEP.x * static_cast<f32>(line % COLUMNS),
                          msg.size.y - STEP.y * static_cast<f32>(line / COLUMNS + 1)},
                         LINE);
        }
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 WIDTH = 208;
        msg.size = {WIDTH, STEP.y * static_cast<f32>((m_lines + COLUMNS - 1) / COLUMNS) + MARGIN};
    }

    u32 m_lines = 0;
    u32 m_lit = ITEM_ELEMENTS;
};

}  // namespace

void StorageMaterialsProc(const FrameMsg & msg) { UiCtlInstanceProc<CMaterials>(msg); }
