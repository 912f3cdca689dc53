/*
 * Implements a button that opens a popup list of entries and reports the value of the chosen one.
 * The list exists only while the menu is open: after creating it, the menu notifies its parent,
 * which then adds the entries and rows. A click on an entry closes the list first and then passes
 * the value on. The open state is held both by the existence of the list and by a flag in the
 * button, and the menu's handlers keep the two in step. In a passive style, the button also serves
 * as the icon of an entry.
 */
#include "qv/ui/controls/menu/uictldropmenu.h"
#include "engine/controls/ctlpopup.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/list/ctlframelist.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/uiart.h"
#include <algorithm>

// --- button -------------------------------------------------------------------------------------------

namespace {

class CDropMenuBtn final : public UiCtlInstance {
public:
    void SetHovered(bool isHovered) { SetAndRedraw(&m_isHovered, isHovered); }
    void SetOpen(bool isOpen) { SetAndRedraw(&m_isOpen, isOpen); }
    void SetValue(uptr value) { SetAndRedraw(&m_value, value); }

private:
    void OnCreate(FrameParam param) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override;
    void OnMouseFocus(const FrameMsgMouseFocus & focus) override { SetHovered(focus.hasFocus); }
    template <class T>
    void SetAndRedraw(T * stored, T value) {
        // An unchanged value causes no redraw, so the setters can be called freely, for example on
        // each update of an entry.
        if (CtlSetIfChanged(stored, value)) FrameContentClear(Id());
    }

    bool m_isHovered = false;
    bool m_isOpen = false;
    uptr m_value = 0;
};

}  // namespace

void CDropMenuBtn::OnCreate(FrameParam param) {
    m_value = param.ValueOr(uptr{0});
    // A passive button leaves the mouse to the entry around it, which passes on the hovered state
    // with SetHovered.
    if (FrameTestStyles(Id(), UI_DROP_MENU_BTN_PASSIVE)) FrameIgnoreMouse(Id());
}

void CDropMenuBtn::OnMeasure(FrameMsgMeasure & measure) {
    constexpr f32 MAX_SIZE = 24;
    // A square that fits the limits, with a side of at most 24: limits of 100 x 20 give 20 x 20,
    // and 100 x 60 give 24 x 24.
    const f32 side = std::min({measure.limit.x, measure.limit.y, MAX_SIZE});
    measure.size = {side, side};
}

void CDropMenuBtn::OnDraw(const FrameMsgDraw & draw) {
    // The button has no pictures of its own. It requests each part together with m_value, so that
    // whoever answers can choose the picture by the value, and only for layers that are being
    // drawn.
    const auto requestPart = [&](UiDropMenuPart part, FrameLayer layer) {
        if (draw.Has(layer)) FrameContentRequest(Id(), part, m_value, draw.clientRect, layer);
    };
    if (!FrameTestStyles(Id(), UI_DROP_MENU_BTN_PASSIVE))
        requestPart(m_isOpen ? UI_DROP_MENU_PART_BACKGROUND_OPEN : UI_DROP_MENU_PART_BACKGROUND,
                    FRAME_LAYER_BACKGROUND);
    requestPart(m_isOpen ? UI_DROP_MENU_PART_ICON_OPEN : UI_DROP_MENU_PART_ICON, FRAME_LAYER_BACKGROUND_2);
    // On a layer of its own above the icon. An open button already looks different and gets no
    // highlight.
    if (m_isHovered && !m_isOpen) requestPart(UI_DROP_MENU_PART_HOVERED, FRAME_LAYER_BACKGROUND_3);
}

void CDropMenuBtn::OnMouseDown(const FrameMsgMouseDown & mouse) {
    if (mouse.button != FRAME_BUTTON_LEFT || !mouse.isInside) return;
    // The state changes before the notification. If the menu must not open, it sets the button
    // back with SetOpen, which sends no notification of its own.
    SetOpen(!m_isOpen);
    Notify(BtnChecked{m_isOpen});
}

void UiCtlDropMenuBtnProc(const FrameMsg & msg) { UiCtlInstanceProc<CDropMenuBtn>(msg); }

// --- entry --------------------------------------------------------------------------------------------

namespace {

class CDropMenuEntry final : public UiCtlInstance {
    enum : u32 {
        CHILD_ICON,
        CHILD_LABEL,
    };

    void OnCreate(FrameParam param) override;
    void OnEnable(const FrameMsgEnable &) override { UpdateContent(); }
    void OnMouseFocus(const FrameMsgMouseFocus &) override { UpdateContent(); }
    void OnMouseUp(const FrameMsgMouseUp & mouse) override {
        // Reacts to the release instead of the press, so moving the mouse off the entry before
        // releasing the button cancels the click.
        if (mouse.button == FRAME_BUTTON_LEFT && mouse.isInside) Notify(BtnClicked{});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDrawHighlight(Id(), draw.clientRect, FRAME_LAYER_BACKGROUND,
                               {.isHovered = FrameHasMouseFocus(Id())});
    }
    void OnInsets(FrameMsgInsets & insets) override { insets.insets = {.bottom = 2, .top = 2}; }
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & measure) override;
    void UpdateContent();

    static constexpr f32 PADDING = 2, GAP = 4;
    static constexpr FrameMargins LEFT_AND_RIGHT = FRAME_MARGIN_LEFT | FRAME_MARGIN_RIGHT;
};

}  // namespace

void CDropMenuEntry::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<UiDropMenuEntry>())) return;
    const auto & entry = *param.As<UiDropMenuEntry>();
    const FrameProc iconProc = entry.icon.proc;
    // Icon and text are both optional, so the layout and the updates below test whether each child
    // exists.
    if (iconProc)
        FrameCreate(Id(), FRAME_STYLE_SIZED | UI_DROP_MENU_BTN_PASSIVE, CHILD_ICON, iconProc,
                    &entry.icon.value);
    if (entry.text) {
        const FrameId label =
            FrameCreate(Id(), FRAME_STYLE_SIZE_PARENT | CTLTEXT_STYLE_MIDDLE | CTLTEXT_STYLE_SINGLE_LINE,
                        CHILD_LABEL, CtlTextProc, entry.text);
        CtlTextSetTextFlags(label, GR_FONT_GLOW);
    }
    UpdateContent();
}

void CDropMenuEntry::UpdateContent() {
    // A disabled entry does not count as hovered, even with the mouse over it.
    const bool isEnabled = FrameIsEnabled(Id()), isHovered = isEnabled && FrameHasMouseFocus(Id());
    if (const FrameId label = Child(CHILD_LABEL))
        CtlTextSetColor(label, !isEnabled ? UI_GREY : isHovered ? UI_CREAM : UI_OFF_WHITE);
    // The icon's procedure has to be based on the button above, because this calls a method of its
    // class.
    if (const FrameId icon = Child(CHILD_ICON)) CtlCall(icon, &CDropMenuBtn::SetHovered, isHovered);
    FrameContentClear(Id());  // causes a redraw
}

void CDropMenuEntry::OnSize(const FrameMsgSize & msg) {
    Rect2f freeRect = {0, 0, msg.size.x, msg.size.y};
    // Takes the space from left to right: with a width of 100 and an icon of 20, the icon is at 2
    // to 22 and the label gets 26 to 98.
    FrameMarginsInset(PADDING, LEFT_AND_RIGHT, &freeRect);
    if (const FrameId icon = Child(CHILD_ICON)) {
        FrameMarginsPlace(icon, FRAME_MARGIN_CENTRE | FRAME_MARGIN_LEFT | FRAME_MARGIN_CONSUME_WIDTH,
                          &freeRect);
        FrameMarginsInset(GAP, FRAME_MARGIN_LEFT, &freeRect);
    }
    if (const FrameId label = Child(CHILD_LABEL))
        FrameMarginsPlace(label, FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_FILL_HEIGHT, &freeRect);
}

void CDropMenuEntry::OnMeasure(FrameMsgMeasure & measure) {
    const FrameId icon = Child(CHILD_ICON), label = Child(CHILD_LABEL);
    const Coord2f iconSize = icon ? FrameCalcSize(icon, measure.limit) : Coord2f{0, 0};
    const Coord2f labelSize = label ? FrameCalcSize(label, measure.limit) : Coord2f{0, 0};
    // Must add up the same parts as OnSize: 2 * 2 for the padding, 20 for an icon, 4 for the gap
    // and 72 for a label make 100. The gap counts only with an icon.
    measure.size = {2 * PADDING + iconSize.x + (icon ? GAP : 0) + labelSize.x,
                    std::max(iconSize.y, labelSize.y)};
}

// --- menu ---------------------------------------------------------------------------------------------

namespace {

class CDropMenu final : public UiCtlInstance {
public:
    // Public because UiCtlDropMenuGetBtn needs the button's code.
    enum : u32 {
        CHILD_BTN,
        CHILD_LIST,
    };

    void AddEntry(const UiDropMenuEntry & entry);
    void AddRow(FrameProc proc) {
        // The separate item code keeps clicks in a row from being taken for a choice in
        // OnItemNotify.
        if (VERIFY(List()))
            CtlFrameListAddItem(List(), FRAME_STYLE_NONE, ITEM_CODE_ROW, proc ? proc : UiCtlSeparatorProc);
    }
    void Refill();

private:
    enum : u32 {  // codes of the list's items
        ITEM_CODE_ENTRY,
        ITEM_CODE_ROW,
    };

    void OnCreate(FrameParam param) override;
    void OnEnable(const FrameMsgEnable & enable) override;
    void OnMeasure(FrameMsgMeasure & measure) override {
        measure.size = FrameCalcSize(Child(CHILD_BTN), measure.limit);
    }
    void OnSize(const FrameMsgSize & msg) override;
    void OnMoved(const FrameMsgMoved &) override {
        // The popup's position is derived from the menu's rectangle, so a move has to go through
        // OnSize again.
        if (List()) FrameInvalidateLayout(Id());
    }
    void OnTick(const FrameMsgTick &) override {
        // The flag has to outlast only the click that closed the list, so the first tick clears it
        // and ends the subscription.
        m_hasJustClosed = false;
        FrameUnsubscribe<FrameMsgTick>(Id());
    }

    FrameId List() const { return LiveChild(CHILD_LIST); }
    void Open();
    // Destroying the list leads to OnListClosed, which also resets the button.
    void Close() { DestroyChild(CHILD_LIST); }
    void OnListClosed();
    void OnBtnChecked(const BtnChecked & btn);
    void OnItemNotify(const ItemNotified & notified);

    // A click on the button closes the menu, as a click anywhere else does, and then reaches the button, which must
    // not open it again.
    bool m_hasJustClosed = false;
};

}  // namespace

void CDropMenu::OnCreate(FrameParam param) {
    HandleChild(CHILD_BTN, &CDropMenu::OnBtnChecked);
    HandleChild(CHILD_LIST, &CDropMenu::OnItemNotify);
    HandleChild<ChildDestroying>(CHILD_LIST, &CDropMenu::OnListClosed);
    if (!VERIFY(param.Is<UiDropMenuIcon>())) return;
    const auto & icon = *param.As<UiDropMenuIcon>();
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_BTN, icon.proc, &icon.value);
}

void CDropMenu::OnEnable(const FrameMsgEnable & enable) {
    if (!enable.isEnabled) Close();
    // Closing the list runs handlers that may destroy the menu.
    if (!IsDestroyed()) FrameEnable(Child(CHILD_BTN), enable.isEnabled);
}

void CDropMenu::Open() {
    constexpr u32 STYLES = CTLFRAMELIST_STYLE_NATURAL_WIDTH | FRAME_STYLE_POPUP | FRAME_STYLE_EPHEMERAL |
                           FRAME_STYLE_RELAYOUT_PARENT;
    // The list must not exist yet, as only one child can have this code.
    if (!VERIFY(!List())) return;
    const FrameId list = FrameCreate(Id(), STYLES, CHILD_LIST, CtlFrameListProc);
    if (!list) return;
    FrameSubclass(list, UiCtlTipProc);
    // Sent only once the list exists, because the parent adds its entries in response, and
    // AddEntry refuses to work without a list.
    Notify(MenuOpened{});
}

void CDropMenu::OnSize(const FrameMsgSize & msg) {
    if (List()) CtlPopupSetPlacement(List(), {.controlRect = CtlPopupPinRect(List(), msg.outerRect)});
}

void CDropMenu::OnListClosed() {
    // Runs however the list was closed, by this class or by a click elsewhere. The flag is set in
    // each case, since the cause is not known here.
    m_hasJustClosed = true;
    FrameSubscribe<FrameMsgTick>(Id());
    CtlCall(Child(CHILD_BTN), &CDropMenuBtn::SetOpen, false);
}

void CDropMenu::OnItemNotify(const ItemNotified & notified) {
    // Only clicks in entries count; other notifications and those from rows are ignored.
    if (!notified.notification.Is<BtnClicked>() || notified.item != ITEM_CODE_ENTRY) return;
    // Read before Close, which destroys the item together with the list.
    const uptr value = FrameGetUserData(notified.notification.frame);
    Close();
    // The menu is closed by now, so the parent's handler may disable or destroy it, or open
    // something else.
    if (!IsDestroyed()) Notify(MenuChosen{value});
}

void CDropMenu::OnBtnChecked(const BtnChecked & btn) {
    // A press on the button of an open menu first closes the list, which sets m_hasJustClosed and
    // resets the button. The same press then toggles the button to open and arrives here as
    // checked, so the button is set back and the menu stays closed.
    if (!btn.isChecked)
        Close();
    else if (m_hasJustClosed)  // by the same click
        CtlCall(Child(CHILD_BTN), &CDropMenuBtn::SetOpen, false);
    else
        Open();
}

void CDropMenu::AddEntry(const UiDropMenuEntry & entry) {
    if (!VERIFY(List())) return;
    // An entry's own procedure gets the same parameter, but must send BtnClicked itself for the
    // entry to be chosen.
    const FrameProc proc = entry.proc ? entry.proc : UiCtlInstanceProc<CDropMenuEntry>;
    const FrameId item = CtlFrameListAddItem(List(), FRAME_STYLE_NONE, ITEM_CODE_ENTRY, proc, &entry);
    if (!item) return;
    // OnItemNotify reads the value back from the clicked frame, so the menu needs no list of its
    // entries.
    FrameSetUserData(item, entry.value);
    // Done after the creation, so that the entry's OnEnable can turn the existing label grey.
    if (!entry.isEnabled) FrameEnable(item, false);
}

void CDropMenu::Refill() {
    // A closed menu needs no refill: its entries are requested anew each time it opens.
    if (!List()) return;
    CtlFrameListClear(List());
    if (!IsDestroyed()) Notify(MenuOpened{});  // the parent adds the entries again
}

void UiCtlDropMenuProc(const FrameMsg & msg) { UiCtlInstanceProc<CDropMenu>(msg); }

void UiCtlDropMenuAddEntry(FrameId menu, const UiDropMenuEntry & entry) {
    CtlCall(menu, &CDropMenu::AddEntry, entry);
}
void UiCtlDropMenuAddRow(FrameId menu, FrameProc proc) { CtlCall(menu, &CDropMenu::AddRow, proc); }
void UiCtlDropMenuRefill(FrameId menu) { CtlCall(menu, &CDropMenu::Refill); }
void UiCtlDropMenuSetValue(FrameId menu, uptr value) {
    // The menu keeps no value itself; it belongs to the button, which sends it with its requests
    // for content.
    CtlCall(UiCtlDropMenuGetBtn(menu), &CDropMenuBtn::SetValue, value);
}
FrameId UiCtlDropMenuGetBtn(FrameId menu) { return FrameGetChild(menu, CDropMenu::CHILD_BTN); }
