#include "qv/ui/game/inventory/invslot.h"
#include "base/archive/filepath.h"
#include "base/rtl/handle.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itclitool.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/game/inventory/invart.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <utility>

namespace {

constexpr u32 SOUND_DYE = 91614, SOUND_USE = 91616;

bool IsItemDrag(const FrameDrag & drag) { return drag.type == GM_DRAG_ITEM || drag.type == GM_DRAG_BAG; }

// Whether a salvage tool yields upgrades or only materials from an item.
GmDrop GetSalvageDropResult(u32 item, u32 tool) {
    constexpr u32 NOT_SALVAGEABLE[] = {ITEM_TYPE_BAG, ITEM_TYPE_USABLE, ITEM_TYPE_KEY, ITEM_TYPE_TOOL,
                                       ITEM_TYPE_SCROLL};
    const ItemData data = ItemCliGetData(item);
    const u32 usage = ItemCliGetUsageKind(tool);
    if (ItemCliIsOperationPending() || data.flags & ITEM_IS_PVP ||
        ItemCliComponentGetTargetType(item) != ITEM_TYPES)
        return GM_DROP_REFUSED;
    for (const u32 type : NOT_SALVAGEABLE)
        if (data.type == type) return GM_DROP_REFUSED;
    const bool hasMaterials = usage != ITEM_USAGE_SALVAGE_UPGRADES && ItemCliHasMaterials(item);
    if (!hasMaterials && (data.flags & ITEM_NO_UPGRADE_SALVAGE || !(data.flags & ITEM_HAS_UPGRADES)))
        return GM_DROP_REFUSED;
    const bool yieldsUpgrades = usage != ITEM_USAGE_SALVAGE_MATERIALS &&
                                (!hasMaterials || data.flags & (ITEM_HAS_UPGRADES | ITEM_IS_VALUABLE));
    return yieldsUpgrades ? GM_DROP_SALVAGE : GM_DROP_SALVAGE_MATERIALS;
}

bool CanAttachUpgrade(u32 item, u32 component) {
    return !ItemCliIsOperationPending() && ItemCliComponentFits(item, component) &&
           (!(ItemCliGetData(component).flags & PVP_INSCRIPTION) ||
            ItemCliGetData(item).flags & ITEM_TAKES_INSCRIPTIONS);
}

u32 GetAttachSound(u32 component) {
    constexpr struct {
        ItemType targets[2];
        u32 prefixSound, suffixSound;
    } WEAPONS[] = {{{ITEM_TYPE_AXE, ITEM_TYPE_HAMMER}, 3105030, 3105031},
                   {{ITEM_TYPE_BOW, ITEM_TYPE_STAFF}, 3105032, 3105033},
                   {{ITEM_TYPE_SWORD, ITEM_TYPE_DAGGERS}, 3105034, 3105035},
                   {{ITEM_TYPE_SCYTHE, ITEM_TYPE_SPEAR}, 3105036, 3105037}};
    constexpr u32 OTHER_SOUND = 91612;
    const u32 flags = ItemCliGetData(component).flags, target = ItemCliComponentGetTargetType(component);
    for (const auto & weapon : WEAPONS)
        if (flags & (PVP_PREFIX | PVP_SUFFIX) && std::ranges::count(weapon.targets, target))
            return flags & PVP_PREFIX ? weapon.prefixSound : weapon.suffixSound;
    return OTHER_SOUND;
}

class CInvSlot final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = GmItemImageProc;
        query.baseParam = nullptr;
    }
    static void OnClassInit() { s_backgrounds.Open(), s_femaleBackgrounds.Open(); }
    static void OnClassShutdown() { s_backgrounds.Close(), s_femaleBackgrounds.Close(); }

    void SetItem(u32 item);
    void SetFlags(InvSlotFlags flags) { m_flags = flags, Refresh(); }
    void SetKind(InvSlotKind kind) { m_kind = kind, Refresh(); }
    void SetOffered(bool isOffered) { m_isOffered = isOffered, Refresh(); }
    void SetEquipMask(u32 mask) { m_equipMask = mask; }
    void StartUseDrag(GmDrag dragType, HGrTexture cursorTexture);

private:
    static constexpr f32 HOLD_SECONDS = 0.5f;
    static inline UiArtList s_backgrounds{INV_ART_SLOTS}, s_femaleBackgrounds{INV_ART_SLOTS_FEMALE};

    void OnCreate(FrameParam) override;
    void OnDestroy() override { HandleCloseSafe(m_cursorTexture); }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnTimer(const FrameMsgTimer &) override;

    // --- appearance
    void Refresh();
    void SetHovered(bool isHovered);
    void UpdateCursor();
    bool HasOwnBackground() const { return m_kind == INV_SLOT_OPEN_BAG || m_kind == INV_SLOT_EQUIPPED; }
    bool IsDimmed() const { return m_isDragSource || m_isOffered; }

    // --- dragging
    void OnMouseFocus(const FrameMsgMouseFocus &) override { UpdateCursor(); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button != FRAME_BUTTON_LEFT) return;
        if (mouse.isDoubleClick && m_item) return Notify(BtnClicked{.isDoubleClick = true});
        m_drag.Press(mouse);
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && m_drag.Release() && mouse.isInside) Notify(BtnClicked{});
    }
    void OnDragMove(const FrameMsgDragMove & drag);
    void OnDragEnd(const FrameMsgDragEnd & end);
    void EndUseDrag();
    void OnItemRemoved(const ItemRemoved & removed);
    void OnIconChanged(const ItemIconChanged & changed) {
        if (m_item && changed.item == m_item) FrameContentClear(Id());
    }

    // --- drops
    GmDrop GetDropResult(const FrameDrag & drag) const;
    GmDrop GetItemDropResult(u32 item) const;
    GmDrop GetBagDropResult(u32 item) const;
    bool CanOpenBag(const FrameDrag & drag) const;
    bool IsEquipmentPack() const { return m_item && ItemCliBagItemGetBag(m_item, nullptr) == BAG_EQUIPMENT; }
    void OnDragTarget(const FrameMsgDragTarget & target);
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(const FrameMsgDrop & drag);
    void AttachUpgrade(u32 component);
    void DyeItem(u32 dye);

    GmDragSource m_drag;
    HGrTexture m_cursorTexture = nullptr;  // while the item is used on another one
    InvSlotFlags m_flags = INV_SLOT_PLAIN;
    InvSlotKind m_kind = INV_SLOT_BARE;
    u32 m_equipMask = 0;
    u32 m_item = 0;
    u32 m_draggedOverItem = 0;    // the last item that was dragged over the slot
    bool m_isDragSource = false;  // dragged, or used on another item
    bool m_isOffered = false;
    bool m_isHovered = false;
};

void CInvSlot::OnCreate(FrameParam) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER | FRAME_MOUSE_DROP);
    Handle<FrameMsgDragMove>(&CInvSlot::OnDragMove);
    Handle<FrameMsgDragEnd>(&CInvSlot::OnDragEnd);
    Handle<FrameMsgDragTarget>(&CInvSlot::OnDragTarget);
    Handle<FrameMsgDragOver>(&CInvSlot::OnDragOver);
    Handle<FrameMsgDrop>(&CInvSlot::OnDrop);
    Listen<ItemRemoved>(&CInvSlot::OnItemRemoved);
    Listen<ItemIconChanged>(&CInvSlot::OnIconChanged);
    Refresh();
}

// --- appearance

void CInvSlot::SetItem(u32 item) {
    if (m_item == item) return;
    m_item = item;
    m_draggedOverItem = 0;
    GmItemImageSetItem(Id(), m_item);
    Refresh();
    UpdateCursor();
}

void CInvSlot::Refresh() {
    constexpr struct {
        InvSlotFlags slot;
        GmItemImageFlags image;
    } IMAGE_FLAGS[] = {{INV_SLOT_SHOWS_COUNT, GM_ITEM_IMAGE_COUNT},
                       {INV_SLOT_BADGE, GM_ITEM_IMAGE_BADGE},
                       {INV_SLOT_LARGE_BADGE, GM_ITEM_IMAGE_LARGE_BADGE},
                       {INV_SLOT_TIP_BESIDE, GM_ITEM_IMAGE_TIP_BESIDE},
                       {INV_SLOT_HIGHLIGHT, GM_ITEM_IMAGE_HIGHLIGHT}};
    GmItemImageFlags flags = GM_ITEM_IMAGE_PLAIN;
    for (const auto & mapping : IMAGE_FLAGS)
        if (m_flags & mapping.slot) flags = flags | mapping.image;
    if (m_isHovered) flags = flags | GM_ITEM_IMAGE_HIGHLIGHT;
    if (IsDimmed())
        flags = flags | GM_ITEM_IMAGE_DRAGGED;
    else if (m_flags & INV_SLOT_INACTIVE)
        flags = flags | GM_ITEM_IMAGE_INACTIVE;
    else if (HasOwnBackground() || (!m_item && m_kind != INV_SLOT_BARE))
        flags = flags | GM_ITEM_IMAGE_NO_BACKGROUND;
    GmItemImageSetFlags(Id(), flags);
}

void CInvSlot::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_BACKGROUND) || IsDimmed() || m_flags & INV_SLOT_INACTIVE) return;
    if (m_kind == INV_SLOT_BARE || (m_item && !HasOwnBackground())) return;
    const bool isFemale = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, GmOutfitGetOwnAppearance());
    (isFemale ? s_femaleBackgrounds : s_backgrounds)
        .Draw(Id(), draw.clientRect, m_kind, FRAME_LAYER_BACKGROUND);
}

void CInvSlot::SetHovered(bool isHovered) {
    if (m_isHovered == isHovered) return;
    m_isHovered = isHovered;
    Refresh();
}

void CInvSlot::UpdateCursor() {
    if (m_item && !(m_flags & INV_SLOT_NO_DRAG) && FrameHasMouseFocus(Id()))
        UiDragSetHoverCursor(Id());
    else
        FrameClearCursor(Id());
}

// --- dragging

void CInvSlot::OnMouseMove(const FrameMsgMouseMove & mouse) {
    if (!m_drag.TryBeginDrag(mouse) || !m_item || m_flags & INV_SLOT_NO_DRAG) return;
    const GmItemImage image = {
        .flags = GM_ITEM_IMAGE_FADED | GM_ITEM_IMAGE_COUNT | GM_ITEM_IMAGE_NO_BACKGROUND, .item = m_item};
    const bool isBag = ItemCliGetData(m_item).type == ITEM_TYPE_BAG;
    m_isDragSource = true;
    Refresh();
    GmDragStart(Id(),
                {.type = isBag ? GM_DRAG_BAG : GM_DRAG_ITEM, .data = reinterpret_cast<void *>(uptr{m_item})},
                INV_SLOT_SIZE, GmItemImageProc, &image);
}

void CInvSlot::StartUseDrag(GmDrag dragType, HGrTexture cursorTexture) {
    if (!VERIFY(!m_isDragSource)) return;
    if (cursorTexture) m_cursorTexture = HandleDuplicate(cursorTexture);
    m_isDragSource = true;
    Refresh();
    FrameDragStart(Id(),
                   {.type = dragType, .data = reinterpret_cast<void *>(uptr{m_item}), .dropsAtPress = true});
}

void CInvSlot::OnDragMove(const FrameMsgDragMove & drag) {
    if (IsItemDrag(drag)) return UiDragSetDropCursor(Id(), drag.result);
    const SkinArt & art = drag.type != GM_DRAG_SALVAGE     ? INV_CURSOR_USE
                          : drag.result == GM_DROP_SALVAGE ? INV_CURSOR_SALVAGE_PARTS
                                                           : INV_CURSOR_SALVAGE;
    FrameSetCursorFile(Id(), FilePath(art.file), {0, 0});
    if (m_cursorTexture) FrameCursorBlendTexture(Id(), m_cursorTexture);
    if (!drag.result) FrameCursorBlendFile(Id(), FilePath(SKIN_CURSOR_REFUSED.file));
}

void CInvSlot::EndUseDrag() {
    m_isDragSource = false;
    HandleCloseSafe(std::exchange(m_cursorTexture, nullptr));
    GmDragEnd(Id());
    Refresh();
    UpdateCursor();
}

void CInvSlot::OnDragEnd(const FrameMsgDragEnd & end) {
    if (m_isDragSource) EndUseDrag();
    Notify(DragEnded{end});
}

void CInvSlot::OnItemRemoved(const ItemRemoved & removed) {
    if (!m_isDragSource || removed.item != m_item) return;
    EndUseDrag();
    FrameDragCancel();
}

// --- drops

GmDrop CInvSlot::GetItemDropResult(u32 item) const {
    const bool isEquippable = ItemCliIsEquippable(item);
    if (isEquippable && ItemCliGetEquipMask(item) & m_equipMask && !(m_flags & INV_SLOT_NO_DRAG))
        return GM_DROP_EQUIP;
    if (!(m_flags & INV_SLOT_TAKES_ITEMS) || item == m_item) return GM_DROP_REFUSED;
    const bool isEquipped = ItemCliGetEquippedSlot(item) < ITEM_EQUIP_SLOTS;
    if (m_item && m_flags & INV_SLOT_REFUSES_EQUIPPED && isEquipped) return GM_DROP_REFUSED;
    return IsEquipmentPack() && !isEquippable ? GM_DROP_REFUSED : GM_DROP_PLACE;
}

GmDrop CInvSlot::GetBagDropResult(u32 item) const {
    u32 containedItemCount = 0;
    ItemCliBagItemGetBag(item, &containedItemCount);
    const u32 acceptFlag = containedItemCount ? INV_SLOT_TAKES_FULL_BAGS : INV_SLOT_TAKES_EMPTY_BAGS;
    return item == m_item || !(m_flags & acceptFlag) || IsEquipmentPack() ? GM_DROP_REFUSED : GM_DROP_PLACE;
}

GmDrop CInvSlot::GetDropResult(const FrameDrag & drag) const {
    const u32 item = static_cast<u32>(drag.data);
    switch (drag.type) {
    case GM_DRAG_PAGE: return !m_item && m_flags & INV_SLOT_TAKES_ITEMS ? GM_DROP_PLACE : GM_DROP_REFUSED;
    case GM_DRAG_ITEM: return GetItemDropResult(item);
    case GM_DRAG_BAG: return GetBagDropResult(item);
    }
    if (!m_item || m_item == item) return GM_DROP_REFUSED;
    switch (drag.type) {  // used on the item in this slot
    case GM_DRAG_UPGRADE: return CanAttachUpgrade(m_item, item) ? GM_DROP_UPGRADE : GM_DROP_REFUSED;
    case GM_DRAG_USE_DYE: return GmDyeCanDye(m_item) ? GM_DROP_DYE : GM_DROP_REFUSED;
    case GM_DRAG_KIT: return GM_DROP_KIT;
    case GM_DRAG_SALVAGE: return GetSalvageDropResult(m_item, item);
    }
    return GM_DROP_REFUSED;
}

// Whether a bag opens when something is held over it. The equipment pack opens only for equipment.
bool CInvSlot::CanOpenBag(const FrameDrag & drag) const {
    if (!m_item || ItemCliBagItemGetBag(m_item, nullptr) == ITEM_BAGS) return false;
    return !IsEquipmentPack() || !IsItemDrag(drag) || ItemCliIsEquippable(static_cast<u32>(drag.data));
}

void CInvSlot::OnDragTarget(const FrameMsgDragTarget & target) {
    constexpr u32 TIMER_HOLD = 0;
    if (target.isTarget) return FrameSetTimer(Id(), TIMER_HOLD, HOLD_SECONDS);
    FrameKillTimer(Id(), TIMER_HOLD);
    SetHovered(false);
}

void CInvSlot::OnDragOver(FrameMsgDragOver & drag) {
    drag.result = GetDropResult(drag);
    if (!drag.result && CanOpenBag(drag)) drag.result = GM_DROP_OPEN_BAG;
    if (IsItemDrag(drag)) m_draggedOverItem = static_cast<u32>(drag.data);
    SetHovered(drag.result != GM_DROP_REFUSED);
}

void CInvSlot::OnTimer(const FrameMsgTimer &) {
    if (!IsEquipmentPack() || !m_draggedOverItem || ItemCliIsEquippable(m_draggedOverItem))
        Notify(InvSlotHeldOver{});
}

void CInvSlot::OnDrop(const FrameMsgDrop & drag) {
    const u32 item = static_cast<u32>(drag.data);
    const GmDrop result = GetDropResult(drag);
    const InvSlotDrop drop = {.item = item, .isSplit = (drag.modifiers & FRAME_MODIFIER_CTRL) != 0};
    SetHovered(false);
    switch (result) {
    case GM_DROP_EQUIP: return Notify(InvSlotEquip{item});
    case GM_DROP_PLACE:
        if (drag.type == GM_DRAG_PAGE) return Notify(*reinterpret_cast<const GmDragPage *>(drag.data));
        return Notify(drop);
    case GM_DROP_UPGRADE: return AttachUpgrade(item);
    case GM_DROP_DYE: return DyeItem(item);
    case GM_DROP_KIT:
        UiPlaySound(SOUND_USE);
        ItemCliApplyItem(item, m_item);
        return;
    case GM_DROP_SALVAGE:
    case GM_DROP_SALVAGE_MATERIALS:
        UiPlaySound(SOUND_USE);
        ItemCliSalvageStart(item, m_item);
        return;
    default: return;
    }
}

void CInvSlot::AttachUpgrade(u32 component) {
    constexpr u32 KIND_PREFIX = 0, KIND_OTHER = 1, KIND_INSCRIPTION = 2, KIND_SUFFIX = 3;
    const u32 flags = ItemCliGetData(component).flags;
    const u32 kind = flags & PVP_PREFIX        ? KIND_PREFIX
                     : !(flags & PVP_SUFFIX)   ? KIND_OTHER
                     : flags & PVP_INSCRIPTION ? KIND_INSCRIPTION
                                               : KIND_SUFFIX;
    UiPlaySound(GetAttachSound(component));
    ItemCliUpgradeStart(kind, component, m_item);
}

void CInvSlot::DyeItem(u32 dye) {
    if (ItemCliTypeGetEquipSlot(ItemCliGetData(m_item).type) < ITEM_EQUIP_SLOTS)
        return FrameBroadcast(DyeOpen{dye, m_item});  // opens a preview
    UiPlaySound(SOUND_DYE);
    constexpr u32 DYE_COUNT = 1;
    ItemCliDyeItem(m_item, DYE_COUNT, &dye);
}

}  // namespace

void InvSlotProc(const FrameMsg & msg) { UiCtlInstanceProc<CInvSlot>(msg); }
void InvSlotSetItem(FrameId slot, u32 item) { CtlCall(slot, &CInvSlot::SetItem, item); }

u32 InvSlotGetItem(FrameId slot) { return GmItemImageGetItem(slot); }

void InvSlotSetFlags(FrameId slot, InvSlotFlags flags) { CtlCall(slot, &CInvSlot::SetFlags, flags); }
void InvSlotSetKind(FrameId slot, InvSlotKind kind) { CtlCall(slot, &CInvSlot::SetKind, kind); }
void InvSlotSetEquipMask(FrameId slot, u32 mask) { CtlCall(slot, &CInvSlot::SetEquipMask, mask); }
void InvSlotSetKey(FrameId slot, u32 key) { GmItemImageSetKey(slot, key); }
void InvSlotSetOffered(FrameId slot, bool isOffered) { CtlCall(slot, &CInvSlot::SetOffered, isOffered); }
void InvSlotStartUseDrag(FrameId slot, GmDrag dragType, HGrTexture cursorTexture) {
    CtlCall(slot, &CInvSlot::StartUseDrag, dragType, cursorTexture);
}
