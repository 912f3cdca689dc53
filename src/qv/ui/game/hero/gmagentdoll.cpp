#include "qv/ui/game/hero/gmagentdoll.h"
#include "base/rtl/owner.h"
#include "qv/agentview/avapi.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidisplay.h"
#include "qv/char/chclihero.h"
#include "qv/composite/cps.h"
#include "qv/guild/gldcli.h"
#include "qv/item/itcli.h"
#include "qv/item/itcliinv.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/hero/gmoutfit.h"
#include "qv/ui/game/hero/heroart.h"
#include "qv/ui/game/inventory/gmgold.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <optional>

namespace {

class CAgentDoll final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        if (agent != m_agent) ShowAgent(agent);
    }
    void SetZoomView(u32 view) { GmDollSetCamera(Child(CHILD_DOLL), DOLL_FIXED, view); }
    void SetView(u32 view) { ChangeView(view, DOLL_GRADUAL, 0); }
    void SetPortraitView(u32 view) {
        constexpr u32 PART_MASK_BELOW_CHEST = 0xFF70;
        ChangeView(view, DOLL_IMMEDIATE, view == DOLL_VIEW_FITTED ? PART_MASK_BELOW_CHEST : 0);
    }
    void ChangeView(u32 view, DollTransition transition, u32 hiddenParts) {
        m_hiddenParts = hiddenParts;
        GmDollSetView(Child(CHILD_DOLL), view, transition);
        if (m_agent) GmDollSetHiddenParts(Child(CHILD_DOLL), m_hiddenParts);
    }
    void SetTabard(const GuildTabard * tabard) {
        m_tabard = tabard ? std::optional(*tabard) : std::nullopt;
        ShowTabard();
        UpdateVisibility();
    }
    void SetBackgroundColor(u32 color) {
        if (VERIFY(FrameTestStyles(Id(), GM_AGENT_DOLL_BACKGROUND)))
            // An empty doll changes its colour immediately.
            GmDollSetBackgroundColor(Child(CHILD_DOLL), color, m_agent ? DOLL_GRADUAL : DOLL_IMMEDIATE);
        if (!m_agent) GmDollSetHiddenParts(Child(CHILD_DOLL), ALL_DOLL_PARTS);
    }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        UpdateBorders();
    }
    void SetHovered(bool isHovered) {
        m_isHovered = isHovered;
        UpdateBorders();
    }

private:
    enum ChildCode : u32 {
        CHILD_DOLL
    };

    void OnCreate(FrameParam) override;
    void OnDraw(const FrameMsgDraw & draw) override;

    bool IsSelf() const { return m_agent && m_agent == CharCliAgentGetControlled(); }
    void ShowAgent(u32 agent);
    void ShowEquipment();
    void ShowAppearance();
    void ShowCharacter(u32 appearance);
    void ShowComposite();
    void ShowTabard();
    void UpdateVisibility();
    void UpdateBorders() {
        FrameSetDepth(Id(), m_isHovered ? 2 : m_isSelected);  // the borders overlap neighbouring dolls
        FrameContentClear(Id());
    }

    // --- events
    void OnViewCreated(const AgentViewCreated & event) {
        if (event.agent == m_agent) ShowAppearance();
    }
    void OnAppearanceChanged(const AgentAppearanceChanged & event) {
        if (event.agent != m_agent || !m_agent) return;
        ShowAppearance();
        ShowEquipment();
    }
    void OnHeroAppearanceChanged(const HeroAppearanceChanged & event) {
        if (event.agent && event.agent == m_agent) ShowAppearance();
    }
    void OnDisplayFlagsChanged() {
        if (IsSelf()) UpdateVisibility();
    }
    template <class Event>
    void OnEquipmentChanged(const Event & event) {
        if (m_agent && event.inventory == GmItemAgentGetInventory(m_agent)) ShowEquipment();
    }
    void OnItemChanged(const ItemChanged & event) {  // it may have been dyed
        const u32 inventory = m_agent ? GmItemAgentGetInventory(m_agent) : 0;
        for (u32 slot = 0; inventory && slot < DOLL_SLOTS; ++slot) {
            bool isActive = false;
            if (ItemCliInventoryGetEquipped(inventory, slot, &isActive) == event.item) return ShowEquipment();
        }
    }

    // --- drops
    void OnDragOver(FrameMsgDragOver & drag);
    void OnDrop(const FrameMsgDrop & drag) {
        if (drag.type == GM_DRAG_ITEM && drag.result == GM_DROP_EQUIP)
            FrameBroadcast(ItemEquip{static_cast<u32>(drag.data), m_agent});
    }
    void OnNotify(const FrameNotifyMsg & notify) override { Forward(notify); }  // mouse notifications

    u32 m_agent = 0;
    u32 m_hiddenParts = 0;  // bit flags, see GmDollSetHiddenParts
    std::optional<GuildTabard> m_tabard;
    bool m_isSelected = false, m_isHovered = false;
};

}  // namespace

void CAgentDoll::OnCreate(FrameParam) {
    const u32 styles = FRAME_STYLE_FILL_PARENT | DOLL_STYLE_SAME_HEIGHT |
                       (FrameTestStyles(Id(), GM_AGENT_DOLL_BACKGROUND) ? DOLL_STYLE_BACKGROUND : 0);
    FrameCreate(Id(), styles, CHILD_DOLL, GmDollProc);
    FrameShow(Child(CHILD_DOLL), FrameTestStyles(Id(), GM_AGENT_DOLL_BACKGROUND));
    if (FrameTestStyles(Id(), GM_AGENT_DOLL_BUTTON))
        FrameSubclass(Child(CHILD_DOLL), UiCtlPanelSkinProc, UI_PANEL_RIM);
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    Handle<FrameMsgDragOver>(&CAgentDoll::OnDragOver);
    Handle<FrameMsgDrop>(&CAgentDoll::OnDrop);
    Listen<AgentViewCreated>(&CAgentDoll::OnViewCreated);
    Listen<AgentAppearanceChanged>(&CAgentDoll::OnAppearanceChanged);
    Listen<HeroAppearanceChanged>(&CAgentDoll::OnHeroAppearanceChanged);
    Listen<DisplayFlagsChanged>(&CAgentDoll::OnDisplayFlagsChanged);
    Listen<GuildLoaded>(&CAgentDoll::ShowTabard);
    Listen<GuildCleared>(&CAgentDoll::ShowTabard);
    Listen<GuildTabardChanged>(&CAgentDoll::ShowTabard);
    Listen<ItemEquipped>(&CAgentDoll::OnEquipmentChanged<ItemEquipped>);
    Listen<ItemUnequipped>(&CAgentDoll::OnEquipmentChanged<ItemUnequipped>);
    Listen<ItemChanged>(&CAgentDoll::OnItemChanged);
}

void CAgentDoll::OnDraw(const FrameMsgDraw & draw) {
    constexpr f32 MARGIN = 4;
    const Rect2f borderRect = MathRectAdd(draw.outerRect, {-MARGIN, -MARGIN, MARGIN, MARGIN});
    if (draw.Has(FRAME_LAYER_BACKGROUND) && FrameTestStyles(Id(), GM_AGENT_DOLL_BUTTON))
        UiArtDraw(Id(), draw.outerRect, SKIN_BTN_UP, FRAME_LAYER_BACKGROUND);
    if (draw.Has(FRAME_LAYER_BACKGROUND_2) && m_isSelected)
        UiArtDraw(Id(), borderRect, HERO_ART_SELECTED, FRAME_LAYER_BACKGROUND_2);
    if (draw.Has(FRAME_LAYER_BACKGROUND_3) && m_isHovered)
        UiArtDraw(Id(), borderRect, HERO_ART_HIGHLIGHT, FRAME_LAYER_BACKGROUND_3);
}

void CAgentDoll::ShowAgent(u32 agent) {
    m_agent = agent;
    FrameShow(Child(CHILD_DOLL), agent || FrameTestStyles(Id(), GM_AGENT_DOLL_BACKGROUND));
    if (!agent) return FrameClearTip(Child(CHILD_DOLL));
    ShowAppearance();
    ShowTabard();
    UpdateVisibility();
    ShowEquipment();
    const CodedChar * const name =
        FrameTestStyles(Id(), GM_AGENT_DOLL_NAME_TIP) ? CharCliAgentGetName(agent) : nullptr;
    if (name) {
        UiTipSet(Child(CHILD_DOLL), name);
        FrameSetTipPlacement(Child(CHILD_DOLL), FRAME_TIP_RIGHT, FRAME_TIP_LEFT);
    }
}

// --- appearance -----------------------------------------------------------------------------------------

void CAgentDoll::ShowEquipment() {
    constexpr u32 WEAPON_SLOT_MASK = 0x3, ALL_SLOT_MASK = 0x1FF;
    const CharModelOverride * const disguise = CharCliAgentGetModelOverride(m_agent);
    GmOutfitSetItems(Child(CHILD_DOLL), GmItemAgentGetInventory(m_agent),
                     disguise ? WEAPON_SLOT_MASK : ALL_SLOT_MASK);
    if (disguise) GmOutfitSetDisguise(Child(CHILD_DOLL), *disguise);
}

void CAgentDoll::ShowAppearance() {
    // The second value is a dye texture, or without a model file, the appearance of a person.
    constexpr u32 HERO_SCALED_BY_BODY = 16, MODEL_FILE = 0, MODEL_APPEARANCE = 1, MODEL_DYE = 1;
    GmDollSetHiddenParts(Child(CHILD_DOLL), m_hiddenParts);
    if (const CharModelOverride * const disguise = CharCliAgentGetModelOverride(m_agent))
        return ShowCharacter(disguise->appearance);
    if (IsSelf()) return ShowCharacter(GmOutfitGetOwnAppearance());
    const ActiveHero * const hero = CharCliHeroGetByAgent(m_agent);
    const HeroData * const heroData = hero ? CharCliHeroDataGet(hero->heroId) : nullptr;
    const PetData * const pet = CharCliPetGet(m_agent);
    if (heroData && !heroData->model[MODEL_FILE]) return ShowCharacter(heroData->model[MODEL_APPEARANCE]);
    const u32 * const model = heroData ? heroData->model : pet ? pet->model : nullptr;
    if (!model || !model[MODEL_FILE]) return ShowComposite();
    const HandleOwner<HComposite> body(CpsCreateMonster(model[MODEL_FILE], model[MODEL_DYE], {}));
    GmDollSetComposite(Child(CHILD_DOLL), body, hero && hero->heroId == HERO_SCALED_BY_BODY);
}

void CAgentDoll::ShowCharacter(u32 appearance) {
    GmDollSetComposite(Child(CHILD_DOLL), nullptr);
    GmDollSetAppearance(Child(CHILD_DOLL), appearance);
}

// Copies the agent's model from the world.
void CAgentDoll::ShowComposite() {
    HModel model = nullptr;
    HComposite composite = nullptr;
    AvCharGetDollModels(m_agent, &model, &composite);
    GmDollSetComposite(Child(CHILD_DOLL), composite);
    if (!composite) GmDollSetHiddenParts(Child(CHILD_DOLL), ALL_DOLL_PARTS);  // the agent has no model yet
    HandleCloseSafe(model);
    HandleCloseSafe(composite);
}

void CAgentDoll::ShowTabard() {
    GmDollSetTabard(Child(CHILD_DOLL), m_tabard   ? &*m_tabard
                                       : IsSelf() ? GuildCliGetTabard(GuildCliGetPlayerGuildId())
                                                  : nullptr);
}
void CAgentDoll::UpdateVisibility() {
    constexpr u32 HIDE_COSTUME = DOLL_FLAG_HIDE_COSTUME | DOLL_FLAG_HIDE_COSTUME_HEAD;
    GmOutfitApplyVisibility(Child(CHILD_DOLL), IsSelf());
    if (m_tabard)  // hides the costume, and clears the flag for the character's own colours
        GmDollSetFlags(Child(CHILD_DOLL), HIDE_COSTUME | DOLL_FLAG_OWN_COLORS, HIDE_COSTUME);
}

// --- drops ----------------------------------------------------------------------------------------------

void CAgentDoll::OnDragOver(FrameMsgDragOver & drag) {
    drag.result = GM_DROP_REFUSED;
    if (drag.type == GM_DRAG_STORAGE_GOLD && IsSelf() && GmGoldGetMaxWithdraw()) drag.result = GM_DROP_TAKE;
    const u32 item = static_cast<u32>(drag.data);
    if (drag.type == GM_DRAG_ITEM && GmItemCanEquip(item, m_agent)) drag.result = GM_DROP_EQUIP;
}

void GmAgentDollProc(const FrameMsg & msg) { UiCtlInstanceProc<CAgentDoll>(msg); }
void GmAgentDollSetAgent(FrameId doll, u32 agent) { CtlCall(doll, &CAgentDoll::SetAgent, agent); }
void GmAgentDollSetZoomView(FrameId doll, u32 view) { CtlCall(doll, &CAgentDoll::SetZoomView, view); }
void GmAgentDollSetView(FrameId doll, u32 view) { CtlCall(doll, &CAgentDoll::SetView, view); }
void GmAgentDollSetPortraitView(FrameId doll, u32 view) { CtlCall(doll, &CAgentDoll::SetPortraitView, view); }
void GmAgentDollSetTabard(FrameId doll, const GuildTabard * tabard) {
    CtlCall(doll, &CAgentDoll::SetTabard, tabard);
}
void GmAgentDollSetBackgroundColor(FrameId doll, u32 color) {
    CtlCall(doll, &CAgentDoll::SetBackgroundColor, color);
}
void GmAgentDollSetSelected(FrameId doll, bool isSelected) {
    CtlCall(doll, &CAgentDoll::SetSelected, isSelected);
}
void GmAgentDollSetHovered(FrameId doll, bool isHovered) {
    CtlCall(doll, &CAgentDoll::SetHovered, isHovered);
}
