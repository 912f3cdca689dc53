// The weapon sets that the player can switch between, and the button to drop a bundle.
#include "base/rtl/owner.h"
#include "engine/controls/ctlbtn.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex.h"
#include "qv/char/chcli.h"
#include "qv/char/chclicall.h"
#include "qv/const/constkey.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliset.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/chat/gmchat.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/item/itemart.h"
#include "qv/ui/game/item/itemwindows.h"
#include "qv/ui/game/panels/gmtipitem.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/shared/uiicon.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>

namespace {

// The visibility flags of the sets are numbered on from PREF_FLAG_WEAPON_SET1, so the set's index
// selects its flag. CWeaponBar::OnPrefFlag does the reverse.
bool IsSetShown(u32 set) { return PrefGetFlag(PrefFlagNth(PREF_FLAG_WEAPON_SET1, set)) != 0; }

// --- weapon set

struct WeaponSetClicked {
    u32 set;
    // With an item, the bar makes the set active first and then equips the item. Without one, it
    // is a plain click.
    u32 item = 0;  // a weapon that was dropped on the set; 0: none
};

// Draws one set and reports clicks and drops to the bar, but does not switch sets itself. The bar
// answers with WeaponSetActivated, which starts the animation. m_scale then moves between
// INACTIVE_SCALE and 1, and sets the drawn size, the area that takes the mouse and the opacity of
// the highlight.
class CWeaponSet final : public UiCtlInstance {  // createParam: const u32 *, the set
public:
    // The art lists are static and shared by all sets, so they are opened and closed with the
    // class, not with each instance.
    static void OnClassInit() {
        s_backgrounds.Open();
        s_keys.Open();
    }
    static void OnClassShutdown() {
        s_backgrounds.Close();
        s_keys.Close();
    }

private:
    static constexpr f32 INACTIVE_SCALE = 0.75f;

    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void DrawItem(u32 item, const Rect2f & rect, FrameLayer layer);
    void ShowTip();
    void OnActivated(const WeaponSetActivated & activated) {
        // The bar sends the same message to each set that it shows, so this also deactivates the
        // set that was active before.
        m_isActive = activated.set == m_set;
        FrameSetDepth(Id(), m_isActive);  // The active set is larger, and overlaps the others.
        // Starts the animation; OnTime ends it when the scale arrives. If the scale is already
        // right, a single tick passes.
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void OnTime(const FrameMsgTime & time) override {
        constexpr f32 SCALE_PER_SECOND = 2;
        const f32 targetScale = m_isActive ? 1 : INACTIVE_SCALE, step = SCALE_PER_SECOND * time.seconds;
        // From 0.75 to 1 takes 0.125 seconds. With ticks of 0.05 seconds the step is 0.1, and the
        // scale goes 0.75, 0.85, 0.95, 1. The clamp assigns targetScale itself, so the exact
        // comparison below is reliable.
        m_scale = m_isActive ? std::min(m_scale + step, targetScale) : std::max(m_scale - step, targetScale);
        if (m_scale == targetScale) FrameUnsubscribe<FrameMsgTime>(Id());
        FrameContentClear(Id());
    }
    void OnSetChanged(const WeaponSetChanged & changed) {
        if (changed.set != m_set) return;
        ShowTip();
        FrameContentClear(Id());
    }
    void OnIconChanged(const ItemIconChanged & changed) {
        const WeaponSet weapons = ItemCliGetWeaponSet(m_set);
        if (changed.item == weapons.mainHand || changed.item == weapons.offHand) FrameContentClear(Id());
    }
    // The key's label is part of the drawn content.
    void OnKeyRemap() override { FrameContentClear(Id()); }
    void OnHitTest(FrameMsgHitTestClient & hit) {
        // The frame keeps its full size while an inactive set is drawn smaller, so the margin must
        // not react. At width 40 and scale 0.75 the border is 5, and coordinates from 5 up to, but
        // not including, 35 count. The width serves both axes because the bar makes the cells
        // square.
        const f32 border = hit.size.x * (1 - m_scale) / 2;
        const auto isInside = [&](f32 coordinate) {
            return coordinate >= border && coordinate < hit.size.x - border;
        };
        if (!isInside(hit.point.x) || !isInside(hit.point.y)) hit.element = FRAME_ELEMENT_NONE;
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Notify(WeaponSetClicked{m_set});
    }

    // The type is tested first: drag.data is an item's id only in an item drag, and the item
    // functions must not get other data.
    static bool IsWeaponDrag(const FrameDrag & drag) {
        constexpr u32 WEAPON_SLOT_MASK = 1u << EQUIP_MAIN_HAND | 1u << EQUIP_OFF_HAND;
        const u32 item = static_cast<u32>(drag.data);
        // One of the two hand slots is enough.
        return drag.type == GM_DRAG_ITEM && ItemCliIsEquippable(item) &&
               ItemCliGetEquipMask(item) & WEAPON_SLOT_MASK;
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = IsWeaponDrag(drag) ? GM_DROP_EQUIP : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        if (IsWeaponDrag(drag)) Notify(WeaponSetClicked{m_set, static_cast<u32>(drag.data)});
    }

    static inline UiArtList s_backgrounds{ITEM_ART_WEAPONS, UI_ART_COLORED}, s_keys{GM_ART_KEYS_SKILL};

    // Also the child index under which the bar created this frame.
    u32 m_set = 0;
    f32 m_scale = INACTIVE_SCALE;
    bool m_isActive = false;
};

void CWeaponSet::OnCreate(FrameParam param) {
    // Without a set the frame stays without handlers, and m_set keeps its default.
    if (!VERIFY(param.Is<u32>())) return;
    // Copies the value, because RefreshSet passes the address of its own parameter.
    m_set = *param.As<u32>();
    m_isActive = ItemCliGetActiveWeaponSet() == m_set;
    // Starts at the final scale, so a new set appears without an animation.
    m_scale = m_isActive ? 1 : INACTIVE_SCALE;
    FrameSetDepth(Id(), m_isActive);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT);
    // The set takes its state from the bar rather than from the game's event of the same type,
    // because the bar may already show a set that is merely requested.
    Handle<WeaponSetActivated>(&CWeaponSet::OnActivated);  // sent by the bar
    Listen<WeaponSetChanged>(&CWeaponSet::OnSetChanged);
    Listen<ItemIconChanged>(&CWeaponSet::OnIconChanged);
    Handle<FrameMsgHitTestClient>(&CWeaponSet::OnHitTest);
    Handle<FrameMsgDragOver>(&CWeaponSet::OnDragOver);
    Handle<FrameMsgDrop>(&CWeaponSet::OnDrop);
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    ShowTip();
}

void CWeaponSet::ShowTip() {
    const WeaponSet weapons = ItemCliGetWeaponSet(m_set);
    const GmTipItemPair weaponPair = {{weapons.mainHand, weapons.offHand}};
    // The main hand takes precedence. The id is 0 only if both hands are empty, so one test covers
    // the empty set.
    const GmTipItem firstWeapon = {weapons.mainHand ? weapons.mainHand : weapons.offHand};
    if (!firstWeapon.id) return FrameClearTip(Id());
    if (weapons.mainHand && weapons.offHand)
        FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemPairProc, &weaponPair, sizeof weaponPair);
    else
        FrameSetTip(Id(), FRAME_STYLE_NONE, GmTipItemProc, &firstWeapon, sizeof firstWeapon);
}

void CWeaponSet::DrawItem(u32 item, const Rect2f & rect, FrameLayer layer) {
    // The icon fills 52 of the texture's 64 columns. ICON_WIDTH_FRACTION in OnDraw gives the
    // rectangle the same proportion, so the icon is not distorted; change both together.
    constexpr FrameUvRect USED_TEXTURE_PART = {{0, 0}, {52.0f / 64, 1}};
    const HandleOwner<HGrTexture> texture(UiIconGetItemTexture(item));
    const HGrTexture icon = texture;
    // Without a texture the item is left out, and the rest of the set is still drawn.
    if (!icon) return;
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(icon, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    FrameContentAddMaterial(Id(), rect, material, USED_TEXTURE_PART, layer);
}

// Each element has its own layer, because the drawing order within a layer is undefined.
void CWeaponSet::OnDraw(const FrameMsgDraw & draw) {
    constexpr f32 ICON_WIDTH_FRACTION = 52.0f / 64, KEY_FRACTION = 0.46f;
    constexpr u32 CELL_INACTIVE = 0, CELL_ACTIVE = 1, WHITE_RGB = 0xFFFFFF;
    // In a cell of 40, an inactive set has size 30 and border 5, and the active one has size 40
    // and border 0. Half-way through the animation it is 35 and 2.5.
    const f32 size = draw.size.x * m_scale, border = (draw.size.x - size) / 2;
    const Rect2f rect = {border, border, border + size, border + size};
    s_backgrounds.Draw(Id(), rect, CELL_INACTIVE, FRAME_LAYER_BACKGROUND_2);
    HGrModel highlight = nullptr;
    // The highlight is drawn in the inactive state, too, but with alpha 0. Its model is needed to
    // set the opacity.
    s_backgrounds.Draw(Id(), rect, CELL_ACTIVE, FRAME_LAYER_BACKGROUND_3, &highlight);
    if (highlight) {
        // Maps the scale range to 0 to 255: 0.75 gives 0, 0.875 gives 127 (127.5 cut off) and 1
        // gives 255. The highlight thus fades in while the set grows.
        const u32 alpha = static_cast<u32>((m_scale - INACTIVE_SCALE) / (1 - INACTIVE_SCALE) * 255);
        GrModelSetColor(highlight, alpha << 24 | WHITE_RGB);
        // Draw hands out a handle that this function has to close.
        HandleClose(highlight);
    }

    const WeaponSet weapons = ItemCliGetWeaponSet(m_set);
    const f32 width = size * ICON_WIDTH_FRACTION, left = rect.x0 + (size - width) / 2;
    const Rect2f itemRect = {left, rect.y0, left + width, rect.y1};
    // Both icons use the same rectangle and overlap, so they must not share a layer.
    if (weapons.offHand) DrawItem(weapons.offHand, itemRect, FRAME_LAYER_FACE);
    if (weapons.mainHand) DrawItem(weapons.mainHand, itemRect, FRAME_LAYER_IMAGE);

    // The active set covers the edges of the others, so their labels keep a distance of the same width.
    const f32 right = rect.x1 - border, bottom = rect.y0 + border, labelSize = size * KEY_FRACTION;
    // The key actions of the sets are consecutive, like their preference flags.
    const u32 label = GmKeyGetLabelCell(GmGetActionKey(CONST_KEY_WEAPON_SET1 + m_set));
    if (label != GM_KEY_NO_LABEL)
        s_keys.Draw(Id(), {right - labelSize, bottom, right, bottom + labelSize}, label, FRAME_LAYER_TEXT);
}

// --- bar

class CWeaponBar final : public UiCtlInstance {
public:
    void SelectSet(u32 set);
    void CycleSets(bool isForward);

private:
    // Cannot be mistaken for a set, because valid sets are below ITEM_WEAPON_SETS.
    static constexpr u32 NONE = ~0u;
    static constexpr f32 OVERLAP = 0.25f;

    void OnCreate(FrameParam) override {
        m_activeSet = ItemCliGetActiveWeaponSet();
        FrameIgnoreMouse(Id());
        Listen<WeaponSetActivated>(&CWeaponBar::OnActivated);
        // A refusal leaves m_activeSet as it was, so ending the request brings the old highlight
        // back.
        Listen<WeaponSetRefused>(&CWeaponBar::OnRequestEnded);
        Listen<PrefMsgFlag>(&CWeaponBar::OnPrefFlag);
        for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set) RefreshSet(set);
    }
    // Can be called repeatedly: an existing child is kept. The set is also the child's index,
    // which HighlightSet and OnSize rely on.
    void RefreshSet(u32 set) {
        if (!IsSetShown(set)) return DestroyChild(set);
        if (!Child(set))
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, set, UiCtlInstanceProc<CWeaponSet>, &set);
    }
    void OnPrefFlag(const PrefMsgFlag & pref) {
        // The subtraction is unsigned, so a preference before the first flag wraps to a huge
        // number (one before gives 0xFFFFFFFF). The single comparison below therefore rejects
        // preferences on both sides of the range.
        const u32 set = u32{pref.pref} - PREF_FLAG_WEAPON_SET1;
        if (set < ITEM_WEAPON_SETS) RefreshSet(set);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        // A weapon that is dropped on a set is equipped there, so the set must be active.
        const auto * clicked = notify.As<WeaponSetClicked>();
        // A plain click goes to SelectSet even if the set is already shown, because that drops a
        // bundle. An item dropped on the shown set skips the call and so leaves the bundle alone.
        if (clicked && (!clicked->item || GetShownSet() != clicked->set)) SelectSet(clicked->set);
        // Checked again after SelectSet, which may have done nothing, for example while another
        // request is pending. The item would then end up in the wrong set. A request that is still
        // pending is enough to go on.
        if (clicked && clicked->item && GetShownSet() == clicked->set)
            FrameBroadcast(ItemEquip{clicked->item, CharCliAgentGetControlled()});
    }
    u32 GetShownSet() const { return m_pendingSet != NONE ? m_pendingSet : m_activeSet; }

    // The bar shows a requested set immediately, and reverts to the active one if the server refuses.
    void HighlightSet(u32 set) {
        // Hidden sets have no child.
        for (u32 i = 0; i < ITEM_WEAPON_SETS; ++i)
            if (Child(i)) FrameSend(Child(i), WeaponSetActivated{0, set});
    }
    void OnActivated(const WeaponSetActivated & activated) {  // can also come without a request
        // Must be stored before OnRequestEnded, which highlights m_activeSet.
        m_activeSet = activated.set;
        OnRequestEnded();
    }
    void OnRequestEnded() {
        m_pendingSet = NONE;
        HighlightSet(m_activeSet);
    }

    void OnSize(const FrameMsgSize & msg) override {
        // The grid has a cell for each set, shown or not, so hiding one leaves a gap and the
        // others keep their places.
        const GmGrid grid = GmGridFit(msg.size, ITEM_WEAPON_SETS, OVERLAP);
        for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set)
            if (Child(set))
                FrameSetRect(Child(set), GmGridGetPosition(grid, set, msg.size.y),
                             {grid.cellSize, grid.cellSize});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // Uses the same grid parameters as OnSize, so that the cells fit the measured size.
        msg.size = GmGridGetSize(GmGridFit(msg.limit, ITEM_WEAPON_SETS, OVERLAP));
    }

    // Changed by WeaponSetActivated, not by the request.
    u32 m_activeSet = 0;
    // While it is set, SelectSet ignores further selections. An activation or a refusal clears it.
    u32 m_pendingSet = NONE;  // requested from the server; NONE: no request
};

void CWeaponBar::CycleSets(bool isForward) {
    // A step back is a step forward by one less than the number of sets, which avoids going below
    // 0 in unsigned arithmetic. With four sets, going back from 0 gives (0 + 3) % 4 = 3.
    const u32 step = isForward ? 1 : ITEM_WEAPON_SETS - 1;
    u32 next = (m_activeSet + step) % ITEM_WEAPON_SETS;
    while (next != m_activeSet && !IsSetShown(next)) next = (next + step) % ITEM_WEAPON_SETS;
    // The search stops at the active set if no other is shown. Selecting it then has the same
    // effect as a click on it.
    SelectSet(next);
}

// Requests another set, or drops a held bundle if the set is already active. With the call key
// down, it then also calls out the set's weapons.
void CWeaponBar::SelectSet(u32 set) {
    // One request at a time, because m_pendingSet can hold just one.
    if (!VERIFY(set < ITEM_WEAPON_SETS) || m_pendingSet != NONE || !IsSetShown(set)) return;
    if (set != m_activeSet) {
        // If no request was made, nothing may be marked as pending: no answer would come to clear
        // it, and the bar would stay blocked.
        if (!CharCliSetWeaponSet(set)) return;
        m_pendingSet = set;
        HighlightSet(set);
    } else if (CharCliAgentGetBundle(CharCliAgentGetControlled())) {
        CharCliBundleDrop();
    }
    // Reads the selected set, which need not be active yet. An empty set is not called out.
    const WeaponSet weapons = ItemCliGetWeaponSet(set);
    if ((weapons.mainHand || weapons.offHand) && GmChatIsCallKeyDown())
        CharCliCallWeaponSet(CharCliAgentGetControlled(), weapons.mainHand, weapons.offHand);
}

// --- button to drop a bundle

class CBundleButton final : public UiCtlInstance {
    static constexpr u32 CHILD_DROP_BUTTON = 0;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_DROP{762};
        FrameIgnoreMouse(Id());
        // Starts disabled and, below, transparent, to match m_isShown = false. SetButtonVisible
        // skips calls that change nothing, so the three must agree from the start.
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_FILL_PARENT | FRAME_STYLE_DISABLED,
                    CHILD_DROP_BUTTON, UiCtlBtnProc, TextEncode(TEXT_DROP));
        FrameSetOpacity(Child(CHILD_DROP_BUTTON), 0);
        HandleChild(CHILD_DROP_BUTTON, &CBundleButton::DropBundle);
        Listen<BundlePickedUp>(&CBundleButton::OnBundlePickedUp);
        Listen<BundleDropped>(&CBundleButton::OnBundleDropped);
        // The events report changes only, so a bundle that is already held has to be looked up
        // here.
        SetButtonVisible(CharCliAgentGetBundle(CharCliAgentGetControlled()) != 0);
    }
    void DropBundle() { CharCliBundleDrop(); }
    void OnBundlePickedUp(const BundlePickedUp & pickedUp) {
        // Bundles of other agents are reported, too.
        if (pickedUp.agent == CharCliAgentGetControlled()) SetButtonVisible(true);
    }
    void OnBundleDropped(const BundleDropped & dropped) {
        if (dropped.agent == CharCliAgentGetControlled()) SetButtonVisible(false);
    }
    void SetButtonVisible(bool isShown) {
        constexpr f32 FADE_SECONDS = 0.15f;
        // Stores the new state and compares the old one, so that a repeated event does not restart
        // the fade.
        if (std::exchange(m_isShown, isShown) == isShown) return;
        // Opacity alone would leave an invisible button that still reacts.
        FrameEnable(Child(CHILD_DROP_BUTTON), isShown);
        // The flags serve as opacities: showing fades from 0 to 1, hiding from 1 to 0.
        FrameFadeOpacity(Child(CHILD_DROP_BUTTON), !isShown, isShown, FADE_SECONDS);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = FrameCalcSize(Child(CHILD_DROP_BUTTON), msg.limit);
        // Takes at least the full width offered; the height stays that of the button.
        msg.size.x = std::max(msg.size.x, msg.limit.x);
    }

    bool m_isShown = false;
};

}  // namespace

void WeaponBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CWeaponBar>(msg); }
void GmWeaponBarSelect(FrameId bar, u32 set) { CtlCall(bar, &CWeaponBar::SelectSet, set); }
void GmWeaponBarCycle(FrameId bar, bool isForward) { CtlCall(bar, &CWeaponBar::CycleSets, isForward); }
void BundleProc(const FrameMsg & msg) { UiCtlInstanceProc<CBundleButton>(msg); }
