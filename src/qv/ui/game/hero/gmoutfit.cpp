#include "qv/ui/game/hero/gmoutfit.h"
#include "engine/controls/list/ctlframelist.h"
#include "qv/char/chcli.h"
#include "qv/char/chclidisplay.h"
#include "qv/const/constmission.h"
#include "qv/item/itcliinv.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/hero/heroart.h"
#include "qv/ui/uiart.h"
#include <algorithm>

u32 GmOutfitGetOwnAppearance() {
    const CharClass * const characterClass = CharCliPlayerGetClassData(MissionCliGetPlayerId());
    return characterClass ? characterClass->appearance : 0;
}

void GmOutfitSetItems(FrameId doll, u32 inventory, u32 slotMask) {
    for (u32 slot = 0; slot < DOLL_SLOTS; ++slot) {
        bool isActive = false;
        const u32 item =
            inventory && slotMask >> slot & 1 ? ItemCliInventoryGetEquipped(inventory, slot, &isActive) : 0;
        constexpr u32 OWN_DYE = 0;
        GmDollSetItem(doll, isActive ? item : 0, slot, OWN_DYE);
    }
}

void GmOutfitSetDisguise(FrameId doll, const CharModelOverride & disguise) {
    constexpr u32 COMPOSITE_MASK = 0xFFFF, MATERIAL_SHIFT = 16;
    for (u32 i = 0; i < ArrayLength(disguise.items); ++i)
        if (disguise.items[i] & COMPOSITE_MASK)
            GmDollSetCostume(doll, disguise.items[i] & COMPOSITE_MASK, disguise.items[i] >> MATERIAL_SHIFT,
                             disguise.dyes[i]);
}

void GmOutfitApplyVisibility(FrameId doll, bool isPlayer) {
    constexpr u32 ALL_FLAGS = ~0u;
    // indexed by DisplayPiece
    constexpr u32 HIDE_FLAGS[DISPLAY_PIECES] = {DOLL_FLAG_OWN_COLORS, DOLL_FLAG_HIDE_HEAD,
                                                DOLL_FLAG_HIDE_COSTUME, DOLL_FLAG_HIDE_COSTUME_HEAD};
    const u32 displayFlag = MissionCliGetMap() == MISSION_MAP_OUTPOST ? DISPLAY_IN_OUTPOSTS : DISPLAY_OUTSIDE;
    u32 flags = 0;
    for (u32 piece = 0; isPlayer && piece < DISPLAY_PIECES; ++piece)
        if (!(CharCliGetDisplayFlags() & DisplayBits(piece, displayFlag))) flags |= HIDE_FLAGS[piece];
    const bool hidesCostumes =
        (MissionCliGetMapFlags() & (MISSION_IS_TEAM_MAP | MISSION_SHOWS_COSTUMES)) == MISSION_IS_TEAM_MAP &&
        MissionCliGetMap() == MISSION_MAP_GAME;
    if (isPlayer && hidesCostumes) flags |= DOLL_FLAG_HIDE_COSTUME | DOLL_FLAG_HIDE_COSTUME_HEAD;
    GmDollSetFlags(doll, ALL_FLAGS, flags);
}

// --- fading

static constexpr f32 FADE_SECONDS = 1, FADE_STEP_SECONDS = 1.0f / 60;

void GmOutfitFade::Start(FrameId owner, u32 timer) {
    m_alpha = 0;
    FrameSetTimer(owner, timer, FADE_STEP_SECONDS);
}
bool GmOutfitFade::OnTimer(FrameId owner, u32 timer, f32 seconds) {
    if (m_alpha >= 1) return false;
    m_alpha = std::min(1.0f, m_alpha + seconds / FADE_SECONDS);
    if (m_alpha < 1) FrameSetTimer(owner, timer, FADE_STEP_SECONDS);
    return true;  // the caller has to apply the new alpha
}

// --- portraits ------------------------------------------------------------------------------------------

namespace {

class CPortrait final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = GmDollProc;
        *query.styles |= DOLL_STYLE_BACKGROUND;
    }

    void SetSelected(bool isSelected) {
        if (!CtlSetIfChanged(&m_isSelected, isSelected)) return;
        GmDollSetBackgroundColor(Id(), m_isSelected ? PORTRAIT_COLOR_SELECTED : PORTRAIT_COLOR, DOLL_GRADUAL);
        FrameSetDepth(Id(), m_isSelected);  // the selected one above the others
        FrameContentClear(Id());
    }

private:
    void OnCreate(FrameParam) override {
        GmDollSetBackgroundColor(Id(), PORTRAIT_COLOR, DOLL_IMMEDIATE);
        GmDollSetCamera(Id(), DOLL_FIXED, DOLL_VIEW_BODY);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {84, 84};
        SkipBaseProc();
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 MARGIN = 4;
        if (!draw.Has(FRAME_LAYER_TOP)) return;
        if (m_isSelected)
            UiArtDraw(Id(), MathRectAdd(draw.outerRect, {-MARGIN, -MARGIN, MARGIN, MARGIN}),
                      HERO_ART_HIGHLIGHT, FRAME_LAYER_TOP);
        else
            UiArtDraw(Id(), draw.outerRect, SKIN_PANEL_RIM, FRAME_LAYER_TOP);
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        SkipBaseProc();
        if (mouse.button == FRAME_BUTTON_LEFT) Notify(ItemActivated{});
    }

    bool m_isSelected = false;
};

void LayOutRow(u32 count, const FrameId * items, const FrameMsgSize & msg) {
    f32 x = 0;
    for (u32 i = 0; i < count; ++i) {
        const Coord2f itemSize = FrameCalcSize(items[i]);
        FrameSetRect(items[i], {x, msg.size.y - itemSize.y}, itemSize);
        x += itemSize.x;
    }
}
void MeasureRow(u32 count, const FrameId * items, FrameMsgMeasure * measure) {
    measure->size = {0, 0};
    for (u32 i = 0; i < count; ++i) {
        const Coord2f itemSize = FrameCalcSize(items[i]);
        measure->size = {measure->size.x + itemSize.x, std::max(measure->size.y, itemSize.y)};
    }
}

class CPortraits final : public UiCtlInstance {
public:
    void SetPortraits(const GmPortraits & portraits) {
        m_portraits = portraits;
        u32 index = 0;
        for (; index < m_portraits.count; ++index)
            if (!GetPortrait(index))
                CtlFrameListAddItem(Child(CHILD_LIST), FRAME_STYLE_NONE, index, UiCtlInstanceProc<CPortrait>);
        for (; GetPortrait(index); ++index) CtlFrameListRemoveItem(Child(CHILD_LIST), index);
        for (u32 i = 0; i < m_portraits.count; ++i) {
            m_portraits.setAppearance(GetPortrait(i), i, m_portraits.data);
            GmDollSetView(GetPortrait(i), DOLL_VIEW_FITTED, DOLL_IMMEDIATE);
        }
        m_fade.Start(Id(), TIMER_FADE);
        ApplyFade();
    }

    void SelectPortrait(u32 index, bool scrollsIntoView) {
        if (const FrameId previous = GetPortrait(m_selectedIndex))
            CtlCall(previous, &CPortrait::SetSelected, false);
        m_selectedIndex = index;
        const FrameId selected = GetPortrait(m_selectedIndex);
        if (selected) CtlCall(selected, &CPortrait::SetSelected, true);
        if (!selected || !scrollsIntoView) return;
        const f32 x = FrameCalcSize(selected).x * static_cast<f32>(m_selectedIndex);
        CtlViewSetScrollPosH(Child(CHILD_LIST), static_cast<i32>(x));
    }

private:
    enum ChildCode : u32 {
        CHILD_LIST
    };
    enum Timer : u32 {
        TIMER_FADE
    };

    void OnCreate(FrameParam param) override {
        constexpr CtlViewPage PAGE = {.styles = CTLFRAMELIST_STYLE_NATURAL_WIDTH, .proc = CtlFrameListProc};
        const FrameId list = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | CTLVIEW_STYLE_SCROLL_BOTTOM,
                                         CHILD_LIST, UiCtlViewProc, &PAGE, u"Icons");
        CtlFrameListSetLayoutHandler(list, LayOutRow);
        CtlFrameListSetMeasureHandler(list, MeasureRow);
        HandleChild(CHILD_LIST, &CPortraits::OnPortraitClicked);
        if (const auto * portraits = param.As<GmPortraits>()) SetPortraits(*portraits);
    }
    FrameId GetPortrait(u32 index) const { return CtlFrameListGetItemFrameId(Child(CHILD_LIST), index); }

    void OnPortraitClicked(const ListActivated & pressed) { Notify(ListSelected{pressed.item}); }
    void OnTimer(const FrameMsgTimer & timer) override {
        if (m_fade.OnTimer(Id(), TIMER_FADE, timer.seconds)) ApplyFade();
    }
    void ApplyFade() {
        for (u32 i = 0; i < m_portraits.count; ++i) GmDollSetAlpha(GetPortrait(i), m_fade.Alpha());
    }

    GmPortraits m_portraits = {};
    GmOutfitFade m_fade;
    u32 m_selectedIndex = ~0u;
};

}  // namespace

void GmPortraitsProc(const FrameMsg & msg) { UiCtlInstanceProc<CPortraits>(msg); }
void GmPortraitsSet(FrameId row, const GmPortraits & portraits) {
    CtlCall(row, &CPortraits::SetPortraits, portraits);
}
void GmPortraitsSelect(FrameId row, u32 index, bool scrollsIntoView) {
    CtlCall(row, &CPortraits::SelectPortrait, index, scrollsIntoView);
}
