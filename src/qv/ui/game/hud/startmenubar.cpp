// The start menu's button, and the menu that it opens: a line for each thing that the player can open here, with its key.
// A line is chosen by a click, or by pressing the button and letting go over the line; it can be dragged out, and stays on
// the screen where it was dropped.
#include "base/rtl/owner.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctldragmodel.h"
#include "engine/frame/input/frdrag.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/model/grmodel.h"
#include "qv/const/constkey.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/controls/gmselection.h"
#include "qv/ui/game/hud/hudart.h"
#include "qv/ui/game/hud/hudparts.h"
#include "qv/ui/game/hud/startmenu.h"
#include "qv/ui/shared/uidrag.h"
#include "qv/ui/shared/uistartmenuicon.h"
#include "qv/ui/uiart.h"
#include <algorithm>

namespace {

constexpr f32 MOVED = 4;  // from there on a press is a drag

bool IsFar(const Coord2f & from, const Coord2f & to) {
    const f32 x = to.x - from.x, y = to.y - from.y;
    return x * x + y * y >= MOVED * MOVED;
}

// --- A line. It tells StartMenuChosen, and StartMenuDropped with a point on the screen

class CMenuLine final : public UiCtlInstance {
public:
    void SetHovered(bool isHovered) {
        GmSelectionSetHovered(Child(CHILD_LIGHT), isHovered);
        StartMenuIconSetOpen(Child(CHILD_ICON), isHovered);
    }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_LIGHT,
        CHILD_NAME,
        CHILD_KEY
    };

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & layout) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override { SetHovered(focus.hasFocus); }
    void OnIconHover(const HoverChanged & hover) { SetHovered(hover.isOver); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        m_press = mouse.point;
        m_isDragged = false;
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && mouse.isInside && !m_isDragged)
            Notify(StartMenuChosen{m_item});
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag);
    void AddText(u32 code, const CodedChar * text);

    StartMenuItem m_item = START_MENU_ITEMS;
    Coord2f m_press = {};
    bool m_isDragged = false;
};

constexpr f32 LINE = 24, ICON = 21, NAME = 28;
constexpr f32 KEY = 26;  // as wide as most of them, which stand in a column

void CMenuLine::AddText(u32 code, const CodedChar * text) {
    const FrameId child =
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE, code, CtlTextProc, text);
    FrameSetTextStyle(child, CONST_STYLE_HEADER_1);
    CtlTextSetTextFlags(child, GR_FONT_SHADOW);
    CtlTextSetColor(child, StartMenuItemIsUsable(m_item) ? UI_CREAM : UI_GREY);
}

void CMenuLine::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<StartMenuItem>())) return;
    m_item = *param.As<StartMenuItem>();
    const FrameId icon = FrameCreate(Id(), START_MENU_ICON_NO_TIP | START_MENU_ICON_MOVABLE, CHILD_ICON,
                                     StartMenuIconProc, param);
    FrameSetMouseFlags(icon, FRAME_MOUSE_NONE, FRAME_MOUSE_LEFT);  // a press is the line's
    HandleChild(CHILD_ICON, &CMenuLine::OnIconHover);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_LIGHT, GmSelectionProc), -1);
    AddText(CHILD_NAME, StartMenuItemGetText(m_item));
    const u32 key = GmGetActionKey(StartMenuItemGetAction(m_item));
    if (key < OS_KEYS) AddText(CHILD_KEY, ConstKeyGetName(key));
    Handle<FrameMsgDragMove>(&CMenuLine::OnDragMove);
    Handle<FrameMsgDragEnd>(&CMenuLine::OnDragEnd);
}

void CMenuLine::OnMeasure(FrameMsgMeasure & measure) {
    constexpr f32 GAP = 4;
    const FrameId key = Child(CHILD_KEY);
    const f32 width = key ? FrameCalcSize(key, {0, 0}).x : 0;
    measure.size = {NAME + FrameCalcSize(Child(CHILD_NAME), {0, 0}).x +
                        (width <= KEY ? KEY + GAP : width + 2 * GAP),
                    LINE};
}

void CMenuLine::OnSize(const FrameMsgSize & layout) {
    constexpr f32 MARGIN = 4;
    const Coord2f size = layout.size;
    FrameSetRect(Child(CHILD_ICON), {0, (size.y - ICON) / 2}, {ICON, ICON});
    const FrameId name = Child(CHILD_NAME), key = Child(CHILD_KEY);
    FrameSetRect(name, {NAME, 0}, {FrameCalcSize(name, {0, 0}).x, size.y});
    if (!key) return;
    const f32 width = FrameCalcSize(key, {0, 0}).x;
    const f32 left = width <= KEY ? size.x - (KEY + width) / 2 : size.x - MARGIN - width;
    FrameSetRect(key, {left, 0}, {width, size.y});
}

void CMenuLine::OnMouseMove(const FrameMsgMouseMove & mouse) {
    constexpr Coord2f SIZE = {24, 24}, MIDDLE = {12, 12};
    if (m_isDragged || !(mouse.buttons & 1u << FRAME_BUTTON_LEFT) || !IsFar(m_press, mouse.point)) return;
    m_isDragged = true;
    const HandleOwner<HGrModel> model = StartMenuIconGetModel(Child(CHILD_ICON), SIZE, {0, 0});
    FrameDragImageCreate(0, CtlDragModelProc, model.Get(), SIZE, MIDDLE);
    FrameDragStart(Id(),
                   {.type = START_MENU_DRAG_LINE, .data = reinterpret_cast<const void *>(uptr{m_item})});
    FrameDragIgnoreWindows();
}

void CMenuLine::OnDragEnd(const FrameMsgDragEnd & drag) {
    constexpr f32 HALF = 12;
    FrameDragImageDestroy();
    FrameClearCursor(Id());
    if (!drag.result) return;
    Notify(StartMenuDropped{m_item,
                            FrameMapPoint(Id(), {drag.point.x - HALF, drag.point.y - HALF}, FRAME_ROOT)});
}

// --- The menu

constexpr u32 LINES_ABOVE = START_MENU_ITEMS;  // child codes of what parts the groups
constexpr u8 GROUP = 0xFF;
constexpr u8 LAYOUT[] = {  // from below
    START_MENU_CHARACTERS,
    START_MENU_OPTIONS,
    START_MENU_HELP,
    GROUP,
    START_MENU_SCORES,
    START_MENU_PARTY,
    START_MENU_PARTY_SEARCH,
    START_MENU_GUILD,
    START_MENU_FRIENDS,
    GROUP,
    START_MENU_OBSERVE,
    START_MENU_OBSERVE_STOP,
    START_MENU_MAP,
    START_MENU_WORLD_MAP,
    GROUP,
    START_MENU_QUESTS,
    START_MENU_SKILLS,
    START_MENU_ALL_BAGS,
    START_MENU_INVENTORY,
    START_MENU_ATTRIBUTES};

class CStartMenu final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP;
    }

    // The player pressed the button, and moves or lets go over the menu.
    void PointAt(const Coord2f & point, bool isChosen);

private:
    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & layout) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnNotify(const FrameNotifyMsg & notify) override { Forward(notify); }
    void OnHit(FrameMsgHitTest & hit);
    GmScreenQuadrant Side() const { return GmGetScreenQuadrant(FrameGetParent(Id())); }

    FrameId m_hovered = FRAME_NONE;
};

void CStartMenu::OnCreate(FrameParam) {
    // What is dropped within the menu has gone nowhere.
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    u32 groups = LINES_ABOVE;
    for (const u8 row : LAYOUT) {
        const StartMenuItem item = static_cast<StartMenuItem>(row);
        if (row == GROUP)
            FrameCreate(Id(), FRAME_STYLE_SIZED, groups++, UiCtlSeparatorProc);
        else if (StartMenuItemExists(item))
            FrameCreate(Id(), FRAME_STYLE_SIZED, item, UiCtlInstanceProc<CMenuLine>, &item);
    }
    Handle<FrameMsgHitTest>(&CStartMenu::OnHit);
}

// Its shadow lies over the button, which can be pressed through it.
void CStartMenu::OnHit(FrameMsgHitTest & hit) {
    constexpr f32 SHADOW = 17;
    const f32 height = Side().isUpper ? hit.size.y - hit.point.y : hit.point.y;
    if (height < SHADOW) hit.element = FRAME_ELEMENT_NONE;
}

void CStartMenu::OnInsets(FrameMsgInsets & msg) {
    msg.insets = {4, 24, 10, 10};
    if (Side().isRight) std::swap(msg.insets.left, msg.insets.right);
    if (Side().isUpper) std::swap(msg.insets.bottom, msg.insets.top);
}

void CStartMenu::OnMeasure(FrameMsgMeasure & measure) {
    constexpr f32 LEAST = 180;
    Coord2f all = {LEAST, 0};
    for (const FrameId line : FrameGetChildren(Id())) {
        const Coord2f size = FrameCalcSize(line, {0, 0});
        all = {std::max(all.x, size.x), all.y + size.y};
    }
    measure.size = all;
}

void CStartMenu::OnSize(const FrameMsgSize & layout) {
    f32 y = 0;
    for (const FrameId line : FrameGetChildren(Id())) {
        const f32 height = FrameCalcSize(line, {0, 0}).y;
        FrameSetRect(line, {0, y}, {layout.size.x, height});
        y += height;
    }
}

void CStartMenu::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
    Rect2f rect = draw.outer;
    if (Side().isRight) std::swap(rect.x0, rect.x1);
    if (Side().isUpper) std::swap(rect.y0, rect.y1);
    UiArtDraw(Id(), rect, HUD_ART_START_MENU, FRAME_LAYER_BACKGROUND);
}

void CStartMenu::PointAt(const Coord2f & point, bool isChosen) {
    FrameId found = FRAME_NONE;
    for (const FrameId line : FrameGetChildren(Id())) {
        const FrameGeometry place = FrameGetGeometry(line);
        const f32 x = point.x - place.position.x, y = point.y - place.position.y;
        if (x >= 0 && y >= 0 && x < place.size.x && y < place.size.y &&
            FrameGetChildId(line) < START_MENU_ITEMS)
            found = line;
    }
    if (isChosen) {
        if (found) Notify(StartMenuChosen{static_cast<StartMenuItem>(FrameGetChildId(found))});
        return;
    }
    if (found == m_hovered) return;
    if (m_hovered) CtlCall(m_hovered, &CMenuLine::SetHovered, false);
    if (found) CtlCall(found, &CMenuLine::SetHovered, true);
    m_hovered = found;
}

// --- The button

UiArtList s_bar(HUD_ART_START_BAR);

class CStartMenuBar final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        constexpr TextId TEXT_MENU{842};
        *query.styles |= CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS | CTLBTN_STYLE_PLAIN;
        query.baseProc = UiCtlBtnProc;
        query.baseParam = TextEncode(TEXT_MENU);
    }
    static void OnClassInit() { s_bar.Open(); }
    static void OnClassShutdown() { s_bar.Close(); }

    void Toggle() { CtlBtnClick(Id()); }

private:
    static constexpr u32 CHILD_MENU = 0;
    static constexpr f32 WIDTH = 84, HEIGHT = 21;

    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override {
        msg.insets = {0, 0, 0, 0};
        SkipBase();
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {WIDTH, HEIGHT};
        SkipBase();
    }
    void OnSize(const FrameMsgSize &) override { PlaceMenu(); }
    void OnMoved(const FrameMsgMoved & moved) override {
        const bool isRight = moved.position.x >= moved.parentSize.x / 2;
        if (isRight == m_isRight) return;
        m_isRight = isRight;
        FrameContentClear(Id());
    }
    void OnContent(const FrameMsgContentRequest & part) override;
    void OnNotifyParent(FrameMsgNotify & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        m_press = mouse.point;
        m_isDragged = false;
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus &) override { FrameContentClear(Id()); }
    void OnDragOver(FrameMsgDragOver & drag) {
        if (drag.type == START_MENU_DRAG_ICON) drag.result = START_MENU_DRAG_LINE;
    }
    void PaintCaption(const CtlBtnMsgText & caption);
    void OnMenuGone() { CtlBtnSetChecked(Id(), false); }
    void OnDropped(const StartMenuDropped & dropped);
    void OnChosen(const StartMenuChosen & chosen);

    FrameId Menu() const { return LiveChild(CHILD_MENU); }
    void PlaceMenu() const;
    void CloseMenu() { DestroyChild(CHILD_MENU); }

    bool m_isRight = false;  // of the screen's middle
    Coord2f m_press = {};
    bool m_isDragged = false;  // from the button into the menu
};

void CStartMenuBar::OnCreate(FrameParam) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP, FRAME_MOUSE_NONE);
    Handle<CtlBtnMsgText>(&CStartMenuBar::PaintCaption);
    Handle<FrameMsgDragOver>(&CStartMenuBar::OnDragOver);
    HandleChild<ChildDestroying>(CHILD_MENU, &CStartMenuBar::OnMenuGone);
    HandleChild(CHILD_MENU, &CStartMenuBar::OnDropped);
    HandleChild(CHILD_MENU, &CStartMenuBar::OnChosen);
}

// A little higher than the button, as its rim is.
void CStartMenuBar::OnContent(const FrameMsgContentRequest & part) {
    constexpr f32 RIM = 3;
    if (part.kind != CTLBTN_PART_FACE) return;
    SkipBase();
    const f32 scale = (part.rect.y1 - part.rect.y0) / HEIGHT;
    const f32 width = static_cast<f32>(HUD_ART_START_BAR.part.x) * scale;
    const bool isHovered = FrameHasMouseFocus(Id()) || FrameHasFocus(Id());
    const bool isDown = CtlBtnIsPushed(Id()) || CtlBtnIsChecked(Id());
    Rect2f rect = {part.rect.x0, part.rect.y0 - RIM * scale, part.rect.x0 + width,
                   part.rect.y1 + RIM * scale};
    if (m_isRight) rect.x0 = part.rect.x1, rect.x1 = part.rect.x1 - width;
    s_bar.Draw(Id(), rect, (isDown ? 2 : 0) + isHovered, part.layer, part.model);
}

void CStartMenuBar::PaintCaption(const CtlBtnMsgText & caption) {
    constexpr f32 SIGN = 22, MARGIN = 9;
    FrameText text = caption.text;
    text.fontFlags |= GR_FONT_GLOW;
    text.color = UI_OFF_WHITE;
    text.style = CONST_STYLE_HEADER_1;
    const f32 sign = std::clamp(text.rect.x1 - MARGIN - FrameMeasureText(Id(), text).x, 0.0f, SIGN);
    text.rect.x0 = m_isRight ? MARGIN : sign;
    text.rect.x1 -= m_isRight ? sign : MARGIN;
    FrameContentAddText(Id(), text);
}

// --- opening and closing: as the button is down

void CStartMenuBar::OnNotifyParent(FrameMsgNotify & msg) {
    const auto * set = msg.notify.As<BtnChecked>();
    if (!set) return;
    if (!set->isChecked) return CloseMenu();
    if (!Menu()) FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_MENU, UiCtlInstanceProc<CStartMenu>);
    PlaceMenu();
}

// Above the button, or below it in the upper half of the screen, and so near that the two look like one.
void CStartMenuBar::PlaceMenu() const {
    constexpr f32 OVER = 15;
    if (!Menu()) return;
    const FrameGeometry bar = FrameGetGeometry(Id());
    const Coord2f size = FrameCalcSize(Menu(), bar.parentSize);
    const GmScreenQuadrant side = GmGetScreenQuadrant(Id());
    FrameSetRect(Menu(),
                 {side.isRight ? bar.size.x - size.x : 0, side.isUpper ? OVER - size.y : bar.size.y - OVER},
                 size);
}

// --- from the button into the menu with one press

void CStartMenuBar::OnMouseMove(const FrameMsgMouseMove & mouse) {
    if (!Menu() || !(mouse.buttons & 1u << FRAME_BUTTON_LEFT)) return;
    if (!m_isDragged && !IsFar(m_press, mouse.point)) return;
    m_isDragged = true;
    CtlCall(Menu(), &CStartMenu::PointAt, FrameMapPoint(Id(), mouse.point, Menu()), false);
}

void CStartMenuBar::OnMouseUp(const FrameMsgMouseUp & mouse) {
    const bool wasDragged = std::exchange(m_isDragged, false);
    if (!CallBase() || mouse.button != FRAME_BUTTON_LEFT || !wasDragged || !Menu()) return;
    CtlCall(Menu(), &CStartMenu::PointAt, FrameMapPoint(Id(), mouse.point, Menu()), true);
}

// --- what the player chose

void CStartMenuBar::OnDropped(const StartMenuDropped & dropped) {
    const StartMenuDropped drop = {dropped.item,
                                   FrameMapPoint(FRAME_ROOT, dropped.point, FrameGetParent(Id()))};
    CloseMenu();
    Notify(drop);
}

void CStartMenuBar::OnChosen(const StartMenuChosen & menu) {
    const StartMenuChosen chosen = menu;  // which goes
    if (!StartMenuItemIsUsable(chosen.item)) return;
    CloseMenu();
    Notify(chosen);
}

}  // namespace

void StartMenuBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CStartMenuBar>(msg); }
void StartMenuToggle(FrameId bar) { CtlCall(bar, &CStartMenuBar::Toggle); }
