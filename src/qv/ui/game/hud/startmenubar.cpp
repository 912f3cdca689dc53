// The start menu's button, and the menu that it opens, with an entry for each item and its key. An entry is selected
// by a click, or by pressing the button and releasing it over the entry. An entry that is dragged out of the menu
// leaves an icon on the screen.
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

// Movement below this still counts as a click.
constexpr f32 MIN_DRAG_DISTANCE = 4;

bool IsDragDistance(const Coord2f & from, const Coord2f & to) {
    const f32 x = to.x - from.x, y = to.y - from.y;
    // Compares squares, which saves the root: a move by 3 and 3 gives 18, at least 16, and is a
    // drag. One by 3 and 2 gives 13 and is not.
    return x * x + y * y >= MIN_DRAG_DISTANCE * MIN_DRAG_DISTANCE;
}

// --- entry. Notifies the menu with StartMenuChosen, or with StartMenuDropped and a point in screen coordinates

class CMenuEntry final : public UiCtlInstance {
public:
    // Public because CStartMenu calls it too: while the start button is held, the menu itself
    // decides which entry is highlighted.
    void SetHovered(bool isHovered) {
        GmSelectionSetHovered(Child(CHILD_SELECTION), isHovered);
        StartMenuIconSetOpen(Child(CHILD_ICON), isHovered);
    }

private:
    enum : u32 {
        CHILD_ICON,
        CHILD_SELECTION,
        CHILD_NAME,
        CHILD_KEY
    };

    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override { SetHovered(focus.hasFocus); }
    // The icon lies on the entry and reports its hovering separately, so the entry stays
    // highlighted while the mouse is over the icon.
    void OnIconHovered(const HoverChanged & hover) { SetHovered(hover.isHovered); }
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        m_pressPoint = mouse.point;
        m_isDragged = false;
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        // A drag that ends over its own entry must not choose it as well, hence the test of the
        // flag.
        if (mouse.button == FRAME_BUTTON_LEFT && mouse.isInside && !m_isDragged)
            Notify(StartMenuChosen{m_item});
    }
    void OnDragMove(const FrameMsgDragMove & drag) { UiDragSetDropCursor(Id(), drag.result); }
    void OnDragEnd(const FrameMsgDragEnd & drag);
    void AddText(u32 code, const CodedChar * text);

    // START_MENU_ITEMS stands for no item until OnCreate has read the parameter.
    StartMenuItem m_item = START_MENU_ITEMS;
    Coord2f m_pressPoint = {};
    bool m_isDragged = false;
};

constexpr f32 ENTRY_HEIGHT = 24, ICON_SIZE = 21, NAME_X = 28;
constexpr f32 KEY_COLUMN_WIDTH = 26;  // wide enough for most keys

void CMenuEntry::AddText(u32 code, const CodedChar * text) {
    const FrameId child =
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_MIDDLE, code, CtlTextProc, text);
    FrameSetTextStyle(child, CONST_STYLE_HEADER_1);
    CtlTextSetTextFlags(child, GR_FONT_SHADOW);
    // The colour is set once, which is enough because the menu is built anew each time it opens. A
    // grey entry still notifies when it is clicked, and CStartMenuBar::OnItemChosen ignores it.
    CtlTextSetColor(child, StartMenuItemIsUsable(m_item) ? UI_CREAM : UI_GREY);
}

void CMenuEntry::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<StartMenuItem>())) return;
    m_item = *param.As<StartMenuItem>();
    const FrameId icon = FrameCreate(Id(), START_MENU_ICON_NO_TIP | START_MENU_ICON_MOVABLE, CHILD_ICON,
                                     StartMenuIconProc, param);
    FrameSetMouseFlags(icon, FRAME_MOUSE_NONE, FRAME_MOUSE_LEFT);  // the entry handles clicks
    HandleChild(CHILD_ICON, &CMenuEntry::OnIconHovered);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_SELECTION, GmSelectionProc),
                  FRAME_DEPTH_BELOW);
    AddText(CHILD_NAME, StartMenuItemGetText(m_item));
    const u32 key = GmGetActionKey(StartMenuItemGetAction(m_item));
    // An action without a key gets no key child, so OnMeasure and OnSize must cope without one.
    if (key < OS_KEYS) AddText(CHILD_KEY, ConstKeyGetName(key));
    Handle<FrameMsgDragMove>(&CMenuEntry::OnDragMove);
    Handle<FrameMsgDragEnd>(&CMenuEntry::OnDragEnd);
}

void CMenuEntry::OnMeasure(FrameMsgMeasure & measure) {
    constexpr f32 GAP = 4;
    const FrameId key = Child(CHILD_KEY);
    const f32 keyWidth = key ? FrameCalcSize(key).x : 0;
    // A narrow or missing key still reserves the whole column, which keeps the keys of different
    // entries in line. With a name of 60, a key of 20 gives 28 + 60 + 26 + 4 = 118. A key of 40
    // needs its own width and a gap on both sides: 28 + 60 + 40 + 8 = 136.
    measure.size = {NAME_X + FrameCalcSize(Child(CHILD_NAME)).x +
                        (keyWidth <= KEY_COLUMN_WIDTH ? KEY_COLUMN_WIDTH + GAP : keyWidth + 2 * GAP),
                    ENTRY_HEIGHT};
}

void CMenuEntry::OnSize(const FrameMsgSize & msg) {
    constexpr f32 KEY_PADDING = 4;
    const Coord2f size = msg.size;
    FrameSetRect(Child(CHILD_ICON), {0, (size.y - ICON_SIZE) / 2}, {ICON_SIZE, ICON_SIZE});
    const FrameId name = Child(CHILD_NAME), key = Child(CHILD_KEY);
    FrameSetRect(name, {NAME_X, 0}, {FrameCalcSize(name).x, size.y});
    if (!key) return;
    const f32 keyWidth = FrameCalcSize(key).x;
    // A narrow key is centred in the column at the right edge: in an entry of 180, a key of 10
    // starts at 180 - 36 / 2 = 162, with its centre at 167, the middle of 154 to 180. A wider key
    // is aligned to the right: one of 40 starts at 180 - 4 - 40 = 136.
    const f32 keyX = keyWidth <= KEY_COLUMN_WIDTH ? size.x - (KEY_COLUMN_WIDTH + keyWidth) / 2
                                                  : size.x - KEY_PADDING - keyWidth;
    FrameSetRect(key, {keyX, 0}, {keyWidth, size.y});
}

void CMenuEntry::OnMouseMove(const FrameMsgMouseMove & mouse) {
    constexpr Coord2f DRAG_IMAGE_SIZE = {24, 24}, DRAG_IMAGE_CENTRE = {12, 12};
    // The drag starts once for each press. The flag stays set until the next press, so that
    // further moves do not start another and the release is not taken for a click.
    if (m_isDragged || !(mouse.buttons & 1u << FRAME_BUTTON_LEFT) ||
        !IsDragDistance(m_pressPoint, mouse.point))
        return;
    m_isDragged = true;
    const HandleOwner<HGrModel> model = StartMenuIconGetModel(Child(CHILD_ICON), DRAG_IMAGE_SIZE, {0, 0});
    FrameDragImageCreate(FRAME_STYLE_NONE, CtlDragModelProc, model.Get(), DRAG_IMAGE_SIZE, DRAG_IMAGE_CENTRE);
    // The data is the item's number itself, cast to a pointer. A receiver has to cast it back and
    // must not dereference it.
    FrameDragStart(Id(),
                   {.type = START_MENU_DRAG_LINE, .data = reinterpret_cast<const void *>(uptr{m_item})});
    FrameDragIgnoreWindows();
}

void CMenuEntry::OnDragEnd(const FrameMsgDragEnd & drag) {
    // Must agree with the centre of the drag image in OnMouseMove, as it leads from the mouse to
    // the image's lower left corner. A drop at {300, 200} gives {288, 188}, which is then mapped
    // to the screen.
    constexpr f32 HALF_IMAGE_SIZE = 12;
    // The image and the cursor are cleared before the result is tested, so that a cancelled drag
    // leaves nothing behind either.
    FrameDragImageDestroy();
    FrameClearCursor(Id());
    if (!drag.result) return;
    Notify(StartMenuDropped{
        m_item,
        FrameMapPoint(Id(), {drag.point.x - HALF_IMAGE_SIZE, drag.point.y - HALF_IMAGE_SIZE}, FRAME_ROOT)});
}

// --- menu

constexpr u32 FIRST_SEPARATOR = START_MENU_ITEMS;  // child code
// Must differ from the value of each item, since the rows hold both.
constexpr u8 SEPARATOR = 0xFF;
// An item's value becomes the child code of its entry, so an item may stand here only once.
// Separators get codes from START_MENU_ITEMS on, which tells them from entries.
constexpr u8 ROWS[] = {  // from bottom to top
    START_MENU_CHARACTERS,
    START_MENU_OPTIONS,
    START_MENU_HELP,
    SEPARATOR,
    START_MENU_SCORES,
    START_MENU_PARTY,
    START_MENU_PARTY_SEARCH,
    START_MENU_GUILD,
    START_MENU_FRIENDS,
    SEPARATOR,
    START_MENU_OBSERVE,
    START_MENU_OBSERVE_STOP,
    START_MENU_MAP,
    START_MENU_WORLD_MAP,
    SEPARATOR,
    START_MENU_QUESTS,
    START_MENU_SKILLS,
    START_MENU_ALL_BAGS,
    START_MENU_INVENTORY,
    START_MENU_ATTRIBUTES};

enum ButtonState : bool {
    BUTTON_HELD,
    BUTTON_RELEASED,
};

// Builds the entries, stacks them and passes their notifications on to the button, its parent. It
// is drawn for a button at the lower left of the screen and mirrored for the other quadrants.
class CStartMenu final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        *query.styles |= FRAME_STYLE_EPHEMERAL | FRAME_STYLE_POPUP;
    }

    // The player has pressed the button, and moves to an entry or releases the button there.
    void OnButtonDrag(const Coord2f & point, ButtonState button);

private:
    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    // The entries' StartMenuChosen and StartMenuDropped go up unchanged. The button closes the
    // menu and passes them on.
    void OnNotify(const FrameNotifyMsg & notify) override { Forward(notify); }
    void OnHitTest(FrameMsgHitTest & hit);
    // Asks for the quadrant of the button, not of the menu, so that the art, the insets and the
    // position set by the button flip together.
    GmScreenQuadrant GetQuadrant() const { return GmGetScreenQuadrant(FrameGetParent(Id())); }

    // The entry that OnButtonDrag has highlighted. It is not changed by ordinary hovering.
    FrameId m_hoveredEntry = FRAME_NONE;
};

void CStartMenu::OnCreate(FrameParam) {
    // A drag that ends within the menu is cancelled.
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    u32 separatorCode = FIRST_SEPARATOR;
    // Items that do not exist in this map get no entry. Those that are only disabled do get one,
    // in grey.
    for (const u8 row : ROWS) {
        const StartMenuItem item = static_cast<StartMenuItem>(row);
        if (row == SEPARATOR)
            FrameCreate(Id(), FRAME_STYLE_SIZED, separatorCode++, UiCtlSeparatorProc);
        else if (StartMenuItemExists(item))
            FrameCreate(Id(), FRAME_STYLE_SIZED, item, UiCtlInstanceProc<CMenuEntry>, &item);
    }
    Handle<FrameMsgHitTest>(&CStartMenu::OnHitTest);
}

// The menu's shadow overlaps the button, which must still receive clicks.
void CStartMenu::OnHitTest(FrameMsgHitTest & hit) {
    constexpr f32 SHADOW_HEIGHT = 17;
    // Measured from the edge next to the button: the top one if the menu hangs below the button,
    // otherwise the bottom one. The 17 units cover the overlap of 15 that UpdateMenuPosition sets
    // up.
    const f32 distance = GetQuadrant().isUpper ? hit.size.y - hit.point.y : hit.point.y;
    if (distance < SHADOW_HEIGHT) hit.element = FRAME_ELEMENT_NONE;
}

void CStartMenu::OnInsets(FrameMsgInsets & msg) {
    // These are for a button at the lower left. At the upper right both pairs are swapped: left
    // 10, right 4, top 24, bottom 10.
    msg.insets = {.left = 4, .bottom = 24, .right = 10, .top = 10};
    if (GetQuadrant().isRight) std::swap(msg.insets.left, msg.insets.right);
    if (GetQuadrant().isUpper) std::swap(msg.insets.bottom, msg.insets.top);
}

void CStartMenu::OnMeasure(FrameMsgMeasure & measure) {
    constexpr f32 MIN_WIDTH = 180;
    Coord2f size = {MIN_WIDTH, 0};
    // The widest entry decides the width and the heights add up. Two entries of 210 x 24 and 118 x
    // 24 give 210 x 48.
    for (const FrameId entry : FrameGetChildren(Id())) {
        const Coord2f entrySize = FrameCalcSize(entry);
        size = {std::max(size.x, entrySize.x), size.y + entrySize.y};
    }
    measure.size = size;
}

void CStartMenu::OnSize(const FrameMsgSize & msg) {
    // y counts upwards, so the first child is the lowest row. The heights come from the same call
    // as in OnMeasure, so the rows fill the measured height exactly.
    f32 y = 0;
    for (const FrameId entry : FrameGetChildren(Id())) {
        const f32 height = FrameCalcSize(entry).y;
        FrameSetRect(entry, {0, y}, {msg.size.x, height});
        y += height;
    }
}

void CStartMenu::OnDraw(const FrameMsgDraw & draw) {
    if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
    Rect2f rect = draw.outerRect;
    // Exchanged corners mirror the art, which keeps its connecting side at the button.
    if (GetQuadrant().isRight) std::swap(rect.x0, rect.x1);
    if (GetQuadrant().isUpper) std::swap(rect.y0, rect.y1);
    UiArtDraw(Id(), rect, HUD_ART_START_MENU, FRAME_LAYER_BACKGROUND);
}

// The button handles the mouse while it is held, so the menu has to look for the entry itself.
// `point` is in the menu's coordinates.
void CStartMenu::OnButtonDrag(const Coord2f & point, ButtonState button) {
    FrameId entryAtPoint = FRAME_NONE;
    for (const FrameId entry : FrameGetChildren(Id())) {
        const FrameGeometry geometry = FrameGetGeometry(entry);
        const f32 x = point.x - geometry.position.x, y = point.y - geometry.position.y;
        // The lower bounds belong to an entry and the upper ones do not, so a point on the edge
        // between two rows hits only the upper row. The child code rules out separators.
        if (x >= 0 && y >= 0 && x < geometry.size.x && y < geometry.size.y &&
            FrameGetChildId(entry) < START_MENU_ITEMS)
            entryAtPoint = entry;
    }
    // Nothing of this object may be used after the notification, because the button destroys the
    // menu when it accepts the choice. A release beside the entries does nothing, and the menu
    // stays open.
    if (button == BUTTON_RELEASED) {
        if (entryAtPoint) Notify(StartMenuChosen{static_cast<StartMenuItem>(FrameGetChildId(entryAtPoint))});
        return;
    }
    // As long as the mouse stays on one entry there is nothing to update. On a change the old
    // entry is reset before the new one is highlighted.
    if (entryAtPoint == m_hoveredEntry) return;
    if (m_hoveredEntry) CtlCall(m_hoveredEntry, &CMenuEntry::SetHovered, false);
    if (entryAtPoint) CtlCall(entryAtPoint, &CMenuEntry::SetHovered, true);
    m_hoveredEntry = entryAtPoint;
}

// --- button

UiArtList s_buttonArt(HUD_ART_START_BAR);

class CStartMenuBar final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) {
        constexpr TextId TEXT_MENU{842};
        *query.styles |= CTLBTN_STYLE_TOGGLE | CTLBTN_STYLE_ON_PRESS | CTLBTN_STYLE_PLAIN;
        query.baseProc = UiCtlBtnProc;
        query.baseParam = TextEncode(TEXT_MENU);
    }
    // The art is shared by the instances of this class, so it is opened and closed with the class
    // and not with each button.
    static void OnClassInit() { s_buttonArt.Open(); }
    static void OnClassShutdown() { s_buttonArt.Close(); }

    // Goes through a click, so that opening by key follows the same path as the mouse: the checked
    // state changes, and OnNotifyParent creates or closes the menu.
    void Toggle() { CtlBtnClick(Id()); }

private:
    static constexpr u32 CHILD_MENU = 0;
    static constexpr f32 WIDTH = 84, HEIGHT = 21;

    void OnCreate(FrameParam) override;
    void OnInsets(FrameMsgInsets & msg) override {
        // The base button would apply its own insets afterwards, so it is skipped. OnMeasure does
        // the same for the size.
        msg.insets = {0, 0, 0, 0};
        SkipBaseProc();
    }
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = {WIDTH, HEIGHT};
        SkipBaseProc();
    }
    void OnSize(const FrameMsgSize &) override { UpdateMenuPosition(); }
    void OnMoved(const FrameMsgMoved & moved) override {
        const bool isRight = moved.position.x >= moved.parentSize.x / 2;
        // The art and the caption are mirrored in the right half, so they are drawn anew only when
        // the button crosses the middle.
        if (isRight == m_isInRightHalf) return;
        m_isInRightHalf = isRight;
        FrameContentClear(Id());
    }
    void OnContentRequest(const FrameMsgContentRequest & request) override;
    void OnNotifyParent(FrameMsgNotify & msg) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        m_pressPoint = mouse.point;
        m_isDragged = false;
    }
    void OnMouseMove(const FrameMsgMouseMove & mouse) override;
    void OnMouseUp(const FrameMsgMouseUp & mouse) override;
    // The face depends on whether the mouse is over the button, so it has to be drawn again.
    void OnMouseFocus(const FrameMsgMouseFocus &) override { FrameContentClear(Id()); }
    void OnDragOver(FrameMsgDragOver & drag) {
        if (drag.type == START_MENU_DRAG_ICON) drag.result = START_MENU_DRAG_LINE;
    }
    void DrawCaption(const CtlBtnMsgText & caption);
    // The menu can also disappear without a click on the button. Unchecking it here keeps both in
    // step, or the next click would only uncheck the button and open nothing.
    void OnMenuDestroying() { CtlBtnSetChecked(Id(), false); }
    void OnItemDropped(const StartMenuDropped & dropped);
    void OnItemChosen(const StartMenuChosen & chosen);

    FrameId GetMenu() const { return LiveChild(CHILD_MENU); }
    void UpdateMenuPosition() const;
    void CloseMenu() { DestroyChild(CHILD_MENU); }

    bool m_isInRightHalf = false;  // relative to the screen's centre
    Coord2f m_pressPoint = {};
    bool m_isDragged = false;  // from the button into the menu
};

void CStartMenuBar::OnCreate(FrameParam) {
    FrameSetMouseFlags(Id(), FRAME_MOUSE_DROP);
    Handle<CtlBtnMsgText>(&CStartMenuBar::DrawCaption);
    Handle<FrameMsgDragOver>(&CStartMenuBar::OnDragOver);
    HandleChild<ChildDestroying>(CHILD_MENU, &CStartMenuBar::OnMenuDestroying);
    HandleChild(CHILD_MENU, &CStartMenuBar::OnItemDropped);
    HandleChild(CHILD_MENU, &CStartMenuBar::OnItemChosen);
}

// The art has a border above and below the button.
void CStartMenuBar::OnContentRequest(const FrameMsgContentRequest & request) {
    constexpr f32 BORDER = 3;
    constexpr u32 FIRST_PRESSED_CELL = 2;  // each followed by its hovered form
    // The other parts are left to the base button.
    if (request.part != CTLBTN_PART_FACE) return;
    SkipBaseProc();
    // The art is scaled with the button's height. At a height of 42 the scale is 2, and the border
    // above and below becomes 6.
    const f32 scale = (request.rect.y1 - request.rect.y0) / HEIGHT;
    const f32 width = static_cast<f32>(HUD_ART_START_BAR.CellDims().x) * scale;
    const bool isHovered = FrameHasMouseFocus(Id()) || FrameHasFocus(Id());
    const bool isPressed = CtlBtnIsPushed(Id()) || CtlBtnIsChecked(Id());
    Rect2f rect = {request.rect.x0, request.rect.y0 - BORDER * scale, request.rect.x0 + width,
                   request.rect.y1 + BORDER * scale};
    // x0 beyond x1 mirrors the art: it starts at the button's right edge and runs to the left.
    if (m_isInRightHalf) rect.x0 = request.rect.x1, rect.x1 = request.rect.x1 - width;
    // The cells are 0 for idle, 1 for hovered, 2 for pressed and 3 for both. An open menu counts
    // as pressed, and keyboard focus as hovered.
    s_buttonArt.Draw(Id(), rect, (isPressed ? FIRST_PRESSED_CELL : 0) + isHovered, request.layer,
                     request.model);
}

void CStartMenuBar::DrawCaption(const CtlBtnMsgText & caption) {
    constexpr f32 ICON_WIDTH = 22, PADDING = 9;
    FrameText text = caption.text;
    text.fontFlags |= GR_FONT_GLOW;
    text.color = UI_OFF_WHITE;
    text.style = CONST_STYLE_HEADER_1;
    // Leaves room for the icon in the art, but gives it up if the caption is long. With a right
    // edge of 84, a text of 40 would leave 35, limited to 22. A text of 60 leaves 15, and one of
    // 80 leaves none. This must be worked out before the edges are changed below.
    const f32 iconWidth =
        std::clamp(text.rect.x1 - PADDING - FrameMeasureText(Id(), text).x, 0.0f, ICON_WIDTH);
    text.rect.x0 = m_isInRightHalf ? PADDING : iconWidth;
    text.rect.x1 -= m_isInRightHalf ? iconWidth : PADDING;
    FrameContentAddText(Id(), text);
}

// --- opening and closing: the menu is open while the button is checked

void CStartMenuBar::OnNotifyParent(FrameMsgNotify & msg) {
    // Only a change of the checked state matters here. Other notifications are left alone.
    const auto * checked = msg.notify.As<BtnChecked>();
    if (!checked) return;
    if (!checked->isChecked) return CloseMenu();
    if (!GetMenu()) FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_MENU, UiCtlInstanceProc<CStartMenu>);
    // A new menu has no position yet, so it is placed at once.
    UpdateMenuPosition();
}

// Above the button, or below it in the upper half of the screen. They overlap, so that they look connected.
void CStartMenuBar::UpdateMenuPosition() const {
    constexpr f32 OVERLAP = 15;
    if (!GetMenu()) return;
    const FrameGeometry button = FrameGetGeometry(Id());
    const Coord2f size = FrameCalcSize(GetMenu(), button.parentSize);
    const GmScreenQuadrant quadrant = GmGetScreenQuadrant(Id());
    // In the lower half a button 21 high puts the menu at y = 21 - 15 = 6. In the upper half a
    // menu 300 high goes to 15 - 300 = -285, so its top reaches 15 into the button. At the right,
    // a menu of 200 on a button of 84 starts at -116, which lines up the right edges.
    FrameSetRect(GetMenu(),
                 {quadrant.isRight ? button.size.x - size.x : 0,
                  quadrant.isUpper ? OVERLAP - size.y : button.size.y - OVERLAP},
                 size);
}

// --- dragging from the button into the menu

void CStartMenuBar::OnMouseMove(const FrameMsgMouseMove & mouse) {
    if (!GetMenu() || !(mouse.buttons & 1u << FRAME_BUTTON_LEFT)) return;
    // Once the distance has been passed, the drag goes on even if the mouse comes back to where it
    // was pressed.
    if (!m_isDragged && !IsDragDistance(m_pressPoint, mouse.point)) return;
    m_isDragged = true;
    CtlCall(GetMenu(), &CStartMenu::OnButtonDrag, FrameMapPoint(Id(), mouse.point, GetMenu()), BUTTON_HELD);
}

void CStartMenuBar::OnMouseUp(const FrameMsgMouseUp & mouse) {
    // Cleared before the early returns, so that no release leaves the flag set.
    const bool wasDragged = std::exchange(m_isDragged, false);
    // The base button has to see each release, so it is called first in the condition. If it
    // returns false, nothing of this object is used any more. A release without a drag is a plain
    // click, after which the menu stays open.
    if (!CallBaseProc() || mouse.button != FRAME_BUTTON_LEFT || !wasDragged || !GetMenu()) return;
    CtlCall(GetMenu(), &CStartMenu::OnButtonDrag, FrameMapPoint(Id(), mouse.point, GetMenu()),
            BUTTON_RELEASED);
}

// --- notifications from the menu

void CStartMenuBar::OnItemDropped(const StartMenuDropped & dropped) {
    // Mapped from the screen to the button's parent, and copied before the menu and the entry that
    // sent it are destroyed.
    const StartMenuDropped drop = {dropped.item,
                                   FrameMapPoint(FRAME_ROOT, dropped.point, FrameGetParent(Id()))};
    CloseMenu();
    Notify(drop);
}

void CStartMenuBar::OnItemChosen(const StartMenuChosen & notification) {
    const StartMenuChosen chosen = notification;  // a copy, since the menu is destroyed
    // A choice that cannot be used now is ignored, and the menu stays open.
    if (!StartMenuItemIsUsable(chosen.item)) return;
    CloseMenu();
    Notify(chosen);
}

}  // namespace

void StartMenuBarProc(const FrameMsg & msg) { UiCtlInstanceProc<CStartMenuBar>(msg); }
// The frame must have been created with StartMenuBarProc, since a method of that class is called
// on it.
void StartMenuToggle(FrameId button) { CtlCall(button, &CStartMenuBar::Toggle); }
