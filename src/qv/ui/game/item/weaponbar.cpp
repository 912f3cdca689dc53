// The sets of weapons that the player can take up at once, and the button for what he carries in both hands.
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

bool IsShown(u32 set) { return PrefGetFlag(PrefFlagNth(PREF_FLAG_WEAPON_SET1, set)) != 0; }

// --- one set

struct SetWanted {
    u32 set;
    u32 item = 0;  // that shall belong to it; 0: none
};

class CWeaponSet final : public UiCtlInstance {  // createParam: const u32 *, the set
public:
    static void OnClassInit() {
        s_grounds.Open();
        s_keys.Open();
    }
    static void OnClassShutdown() {
        s_grounds.Close();
        s_keys.Close();
    }

private:
    static constexpr f32 REST = 0.75f;  // as large is a set that is not in use

    void OnCreate(FrameParam param) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void DrawItem(u32 item, const Rect2f & rect, FrameLayer layer);
    void ShowTip();
    void OnTaken(const WeaponSetActivated & taken) {
        m_isActive = taken.set == m_set;
        FrameSetDepth(Id(), m_isActive);
        FrameSubscribe<FrameMsgTime>(Id());
    }
    void OnTime(const FrameMsgTime & time) override {
        constexpr f32 A_SECOND = 2;
        const f32 goal = m_isActive ? 1 : REST, step = A_SECOND * time.seconds;
        m_scale = m_isActive ? std::min(m_scale + step, goal) : std::max(m_scale - step, goal);
        if (m_scale == goal) FrameUnsubscribe<FrameMsgTime>(Id());
        FrameContentClear(Id());
    }
    void OnChanged(const WeaponSetChanged & changed) {
        if (changed.set != m_set) return;
        ShowTip();
        FrameContentClear(Id());
    }
    void OnIcon(const ItemIconChanged & changed) {
        const WeaponSet held = ItemCliGetWeaponSet(m_set);
        if (changed.item == held.mainHand || changed.item == held.offHand) FrameContentClear(Id());
    }
    void OnKeyRemap() override { FrameContentClear(Id()); }
    void OnHit(FrameMsgHitTestClient & hit) {
        const f32 border = hit.size.x * (1 - m_scale) / 2;
        const auto isIn = [&](f32 at) { return at >= border && at < hit.size.x - border; };
        if (!isIn(hit.point.x) || !isIn(hit.point.y)) hit.element = FRAME_ELEMENT_NONE;
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT) Notify(SetWanted{m_set});
    }

    static bool IsWeapon(const FrameDrag & drag) {
        constexpr u32 WEAPONS = 1u << EQUIP_MAIN_HAND | 1u << EQUIP_OFF_HAND;
        const u32 item = static_cast<u32>(drag.data);
        return drag.type == GM_DRAG_ITEM && ItemCliIsEquippable(item) && ItemCliGetEquipMask(item) & WEAPONS;
    }
    void OnDragOver(FrameMsgDragOver & drag) {
        drag.result = IsWeapon(drag) ? GM_DROP_EQUIP : GM_DROP_REFUSED;
    }
    void OnDrop(const FrameMsgDrop & drag) {
        if (IsWeapon(drag)) Notify(SetWanted{m_set, static_cast<u32>(drag.data)});
    }

    static inline UiArtList s_grounds{ITEM_ART_WEAPONS, UI_ART_COLORED}, s_keys{GM_ART_KEYS_SKILL};

    u32 m_set = 0;
    f32 m_scale = REST;
    bool m_isActive = false;
};

void CWeaponSet::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<u32>())) return;
    m_set = *param.As<u32>();
    m_isActive = ItemCliGetActiveWeaponSet() == m_set;
    m_scale = m_isActive ? 1 : REST;
    FrameSetDepth(Id(), m_isActive);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    FrameSetTipPlacement(Id(), FRAME_TIP_TOP | FRAME_TIP_LEFT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT);
    Handle<WeaponSetActivated>(&CWeaponSet::OnTaken);  // from the bar
    Listen<WeaponSetChanged>(&CWeaponSet::OnChanged);
    Listen<ItemIconChanged>(&CWeaponSet::OnIcon);
    Handle<FrameMsgHitTestClient>(&CWeaponSet::OnHit);
    Handle<FrameMsgDragOver>(&CWeaponSet::OnDragOver);
    Handle<FrameMsgDrop>(&CWeaponSet::OnDrop);
    FrameSubscribe<FrameMsgKeyRemap>(Id());
    ShowTip();
}

void CWeaponSet::ShowTip() {
    const WeaponSet held = ItemCliGetWeaponSet(m_set);
    const GmTipItemPair both = {{held.mainHand, held.offHand}};
    const GmTipItem one = {held.mainHand ? held.mainHand : held.offHand};
    if (!one.id) return FrameClearTip(Id());
    if (held.mainHand && held.offHand)
        FrameSetTip(Id(), 0, GmTipItemPairProc, &both, sizeof both);
    else
        FrameSetTip(Id(), 0, GmTipItemProc, &one, sizeof one);
}

void CWeaponSet::DrawItem(u32 item, const Rect2f & rect, FrameLayer layer) {
    constexpr FrameUvRect LEFT_COLUMNS = {{0, 0}, {52.0f / 64, 1}};
    const HandleOwner<HGrTexture> texture(UiIconGetItemTexture(item));
    const HGrTexture picture = texture;
    if (!picture) return;
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(picture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    FrameContentAddMaterial(Id(), rect, material, LEFT_COLUMNS, layer);
}

// What lies in one layer may be painted in any order: what lies over something has the next one.
void CWeaponSet::OnDraw(const FrameMsgDraw & draw) {
    constexpr f32 WIDTH = 52.0f / 64, KEY = 0.46f;
    const f32 side = draw.size.x * m_scale, border = (draw.size.x - side) / 2;
    const Rect2f all = {border, border, border + side, border + side};
    s_grounds.Draw(Id(), all, 0, FRAME_LAYER_BACKGROUND_2);
    HGrModel light = nullptr;
    s_grounds.Draw(Id(), all, 1, FRAME_LAYER_BACKGROUND_3, &light);
    if (light) {
        const u32 alpha = static_cast<u32>((m_scale - REST) / (1 - REST) * 255);
        GrModelSetColor(light, alpha << 24 | 0xFFFFFF);
        HandleClose(light);
    }

    const WeaponSet held = ItemCliGetWeaponSet(m_set);
    const f32 width = side * WIDTH, left = all.x0 + (side - width) / 2;
    const Rect2f rect = {left, all.y0, left + width, all.y1};
    if (held.offHand) DrawItem(held.offHand, rect, FRAME_LAYER_FACE);
    if (held.mainHand) DrawItem(held.mainHand, rect, FRAME_LAYER_IMAGE);

    const u32 label = GmKeyGetLabel(GmGetActionKey(CONST_KEY_WEAPON_SET1 + m_set));
    if (label != GM_KEY_NO_LABEL)
        s_keys.Draw(Id(), {all.x1 - side * KEY, all.y0, all.x1, all.y0 + side * KEY}, label,
                    FRAME_LAYER_TEXT);
}

// --- the bar

class CWeaponBar final : public UiCtlInstance {
public:
    void Select(u32 set);
    void Cycle(bool isForward);

private:
    static constexpr u32 NONE = ~0u;
    static constexpr f32 OVERLAP = 0.25f;

    void OnCreate(FrameParam) override {
        m_set = ItemCliGetActiveWeaponSet();
        FrameIgnoreMouse(Id());
        Listen<WeaponSetActivated>(&CWeaponBar::OnTaken);
        Listen<WeaponSetRefused>(&CWeaponBar::OnAnswer);
        Listen<PrefMsgFlag>(&CWeaponBar::OnPref);
        for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set) Refresh(set);
    }
    void Refresh(u32 set) {
        if (!IsShown(set)) return DestroyChild(set);
        if (!Child(set))
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, set, UiCtlInstanceProc<CWeaponSet>, &set);
    }
    void OnPref(const PrefMsgFlag & pref) {
        const u32 set = u32{pref.pref} - PREF_FLAG_WEAPON_SET1;
        if (set < ITEM_WEAPON_SETS) Refresh(set);
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        const auto * wanted = notify.As<SetWanted>();
        if (wanted && (!wanted->item || Shown() != wanted->set)) Select(wanted->set);
        if (wanted && wanted->item && Shown() == wanted->set)
            FrameBroadcast(ItemEquip{wanted->item, CharCliAgentGetControlled()});
    }
    u32 Shown() const { return m_pending != NONE ? m_pending : m_set; }

    // The bar shows at once what was asked for, and the old set again when the server refuses.
    void Tell(u32 set) {
        for (u32 i = 0; i < ITEM_WEAPON_SETS; ++i)
            if (Child(i)) FrameSend(Child(i), WeaponSetActivated{0, set});
    }
    void OnTaken(const WeaponSetActivated & taken) {  // also by the server's own will
        m_set = taken.set;
        OnAnswer();
    }
    void OnAnswer() {
        m_pending = NONE;
        Tell(m_set);
    }

    void OnSize(const FrameMsgSize & msg) override {
        const GmGrid grid = GmGridFit(msg.size, ITEM_WEAPON_SETS, OVERLAP);
        for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set)
            if (Child(set))
                FrameSetRect(Child(set), GmGridPosition(grid, set, msg.size.y), {grid.side, grid.side});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = GmGridSize(GmGridFit(msg.limit, ITEM_WEAPON_SETS, OVERLAP));
    }

    u32 m_set = 0;
    u32 m_pending = NONE;  // nothing else is asked for until it is answered
};

void CWeaponBar::Cycle(bool isForward) {
    const u32 by = isForward ? 1 : ITEM_WEAPON_SETS - 1;
    u32 next = (m_set + by) % ITEM_WEAPON_SETS;
    while (next != m_set && !IsShown(next)) next = (next + by) % ITEM_WEAPON_SETS;
    Select(next);
}

void CWeaponBar::Select(u32 set) {
    if (!VERIFY(set < ITEM_WEAPON_SETS) || m_pending != NONE || !IsShown(set)) return;
    if (set != m_set) {
        if (!CharCliSetWeaponSet(set)) return;
        m_pending = set;
        Tell(set);
    } else if (CharCliAgentGetBundle(CharCliAgentGetControlled())) {
        CharCliBundleDrop();
    }
    const WeaponSet held = ItemCliGetWeaponSet(set);
    if ((held.mainHand || held.offHand) && GmChatIsCallKeyDown())
        CharCliCallWeaponSet(CharCliAgentGetControlled(), held.mainHand, held.offHand);
}

// --- what is carried in both hands

class CBundle final : public UiCtlInstance {
    static constexpr u32 CHILD_DROP = 0;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_PUT_DOWN{762};
        FrameIgnoreMouse(Id());
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN | FRAME_STYLE_FILL_PARENT | FRAME_STYLE_DISABLED, CHILD_DROP,
                    UiCtlBtnProc, TextEncode(TEXT_PUT_DOWN));
        FrameSetOpacity(Child(CHILD_DROP), 0);
        HandleChild(CHILD_DROP, &CBundle::Drop);
        Listen<BundlePickedUp>(&CBundle::OnTaken);
        Listen<BundleDropped>(&CBundle::OnDropped);
        Show(CharCliAgentGetBundle(CharCliAgentGetControlled()) != 0);
    }
    void Drop() { CharCliBundleDrop(); }
    void OnTaken(const BundlePickedUp & taken) {
        if (taken.agent == CharCliAgentGetControlled()) Show(true);
    }
    void OnDropped(const BundleDropped & dropped) {
        if (dropped.agent == CharCliAgentGetControlled()) Show(false);
    }
    void Show(bool isShown) {
        constexpr f32 FADE = 0.15f;
        if (std::exchange(m_isShown, isShown) == isShown) return;
        FrameEnable(Child(CHILD_DROP), isShown);
        FrameFadeOpacity(Child(CHILD_DROP), !isShown, isShown, FADE);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = FrameCalcSize(Child(CHILD_DROP), msg.limit);
        msg.size.x = std::max(msg.size.x, msg.limit.x);
    }

    bool m_isShown = false;
};

}  // namespace

void WeaponBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CWeaponBar>(msg); }
void GmWeaponBarSelect(FrameId bar, u32 set) { CtlCall(bar, &CWeaponBar::Select, set); }
void GmWeaponBarCycle(FrameId bar, bool isForward) { CtlCall(bar, &CWeaponBar::Cycle, isForward); }
void BundleProc(const FrameMsg & msg) { UiCtlInstanceProc<CBundle>(msg); }
