#include "qv/ui/game/social/charaction.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/text/text.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/uiart.h"
#include <string>

namespace {

class CMenuEntry final : public UiCtlInstance {  // createParam: its text
public:
    void SetHovered(bool isHovered) {
        m_isHovered = isHovered;
        CtlTextSetColor(Child(CHILD_TEXT), m_isHovered ? UI_CREAM : UI_OFF_WHITE);
        FrameContentClear(Id());
    }

private:
    static constexpr u32 CHILD_TEXT = 0;

    void OnCreate(FrameParam param) override {
        constexpr u32 STYLES = FRAME_STYLE_FILL_PARENT | FRAME_STYLE_SIZE_PARENT | CTLTEXT_STYLE_SINGLE_LINE;
        CtlTextSetColor(FrameCreate(Id(), STYLES, CHILD_TEXT, CtlTextProc, param), UI_OFF_WHITE);
    }
    void OnInsets(FrameMsgInsets & msg) override { msg.insets = {1, 0, 1, 2}; }
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = FrameCalcSize(Child(CHILD_TEXT), msg.limit); }
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override { SetHovered(focus.hasFocus); }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && mouse.isInside) Notify(ItemActivated{});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_IMAGE))
            UiArtDrawHighlight(Id(), draw.clientRect, FRAME_LAYER_IMAGE, {.isHovered = m_isHovered});
    }

    bool m_isHovered = false;
};

class CCharAction final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = UiCtlBtnProc;
        query.baseParam = nullptr;
        *query.styles |= CTLBTN_STYLE_ON_PRESS | CTLBTN_STYLE_PLAIN;
    }
    static void OnClassInit() { s_arrow.Open(); }
    static void OnClassShutdown() { s_arrow.Close(); }

private:
    static constexpr u32 CHILD_MENU = 0;

    static inline UiArtList s_arrow{SKIN_EXPAND};

    void OnDraw(const FrameMsgDraw & draw) override {
        constexpr f32 HALF_SIZE = 8;
        const Coord2f centre = {draw.size.x / 2, draw.size.y / 2};
        if (draw.Has(FRAME_LAYER_IMAGE))
            s_arrow.Draw(
                Id(),
                {centre.x - HALF_SIZE, centre.y - HALF_SIZE, centre.x + HALF_SIZE, centre.y + HALF_SIZE},
                SKIN_EXPAND_OPEN, FRAME_LAYER_IMAGE);
    }
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<CharActionParam>())) return;
        const auto & params = *param.As<CharActionParam>();
        m_actions = params.actions;
        m_name = params.name;
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {18, 18};
        SkipBaseProc();
    }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (!CallBaseProc() || mouse.button != FRAME_BUTTON_LEFT) return;
        m_pressPoint = mouse.point;
        m_hoveredAction = CHAR_ACTIONS;
        m_isDragging = false;
        Child(CHILD_MENU) ? CloseMenu() : OpenMenu();
    }
    // If the menu moved with the button, another entry would be under the pointer.
    void OnMoved(const FrameMsgMoved &) override { CloseMenu(); }
    void OpenMenu();
    void CloseMenu() { DestroyChild(CHILD_MENU); }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override {
        constexpr f32 MIN_DRAG_DISTANCE = 4;
        if (!(mouse.buttons & FRAME_MOUSE_LEFT) || !Child(CHILD_MENU)) return;
        const f32 dx = mouse.point.x - m_pressPoint.x, dy = mouse.point.y - m_pressPoint.y;
        if (!m_isDragging && dx * dx + dy * dy < MIN_DRAG_DISTANCE * MIN_DRAG_DISTANCE) return;
        m_isDragging = true;
        SetHoveredEntry(FindActionAt(mouse.point));
    }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (!CallBaseProc() || mouse.button != FRAME_BUTTON_LEFT || !std::exchange(m_isDragging, false))
            return;
        const u32 action = FindActionAt(mouse.point);
        if (action < CHAR_ACTIONS) Notify(CharActionChosen{action});  // The menu stays open.
    }
    void OnNotify(const FrameNotifyMsg & notify) override {
        if (notify.childCode != CHILD_MENU) return;
        if (notify.Is<ChildDestroying>()) CtlBtnSetChecked(Id(), false);
        if (const auto * entry = notify.As<ListActivated>()) SelectAction(entry->item);
    }
    void SelectAction(u32 action) {
        CloseMenu();
        Notify(CharActionChosen{action});
    }
    void SetHoveredEntry(u32 action) {
        const FrameId menu = Child(CHILD_MENU);
        if (action == m_hoveredAction || !menu) return;
        for (const u32 entry : {std::exchange(m_hoveredAction, action), action})
            if (const FrameId frame = CtlFrameListGetItemFrameId(menu, entry))
                CtlCall(frame, &CMenuEntry::SetHovered, entry == action);
    }
    u32 FindActionAt(const Coord2f & point) const;  // CHAR_ACTIONS: none

    u32 m_actions = 0;
    std::u16string m_name;
    Coord2f m_pressPoint = {0, 0};
    u32 m_hoveredAction = CHAR_ACTIONS;
    bool m_isDragging = false;
};

void CCharAction::OpenMenu() {
    constexpr TextId TEXTS[CHAR_ACTIONS] = {TextId{443}, TextId{439}, TextId{440},
                                            TextId{441}, TextId{442}, TextId{445}};
    if (!(m_actions & ((1u << CHAR_ACTIONS) - 1))) return;
    const FrameId menu =
        FrameCreate(Id(), FRAME_STYLE_POPUP | FRAME_STYLE_EPHEMERAL | CTLFRAMELIST_STYLE_NATURAL_WIDTH,
                    CHILD_MENU, CtlFrameListProc);
    FrameSubclass(menu, UiCtlTipProc);
    for (u32 action = 0; action < CHAR_ACTIONS; ++action)
        if (m_actions >> action & 1)
            CtlFrameListAddItem(menu, FRAME_STYLE_NONE, action, UiCtlInstanceProc<CMenuEntry>,
                                TextEncode(TEXTS[action], {{TEXT_STR1, m_name.c_str()}}));
    const Coord2f size = FrameCalcSize(menu);
    FrameSetRect(menu, {0, -size.y}, size);
    CtlBtnSetChecked(Id(), true);
}

u32 CCharAction::FindActionAt(const Coord2f & point) const {
    const FrameId menu = Child(CHILD_MENU);
    if (!menu) return CHAR_ACTIONS;
    for (u32 action = 0; action < CHAR_ACTIONS; ++action) {
        const FrameId entry = CtlFrameListGetItemFrameId(menu, action);
        if (!entry) continue;
        const Coord2f position = FrameMapPoint(Id(), point, entry), size = FrameGetGeometry(entry).size;
        if (position.x >= 0 && position.y >= 0 && position.x < size.x && position.y < size.y) return action;
    }
    return CHAR_ACTIONS;
}

}  // namespace

void CharActionProc(const FrameMsg & msg) { UiCtlInstanceProc<CCharAction>(msg); }
