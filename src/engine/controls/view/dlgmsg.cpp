/*
 * Builds a modal message box from its styles: an optional icon, a scrollable text, one to three
 * buttons and an optional check box. OnCreate makes the children, and ApplySkin subclasses them
 * afterwards. Measure and LayOut must use the same gaps, or the text gets a different width from
 * the one it was measured with. An answer is sent as a notification, and the box then closes
 * unless a style or the result of Notify keeps it open. The standard icons come from one list
 * shared by the boxes, which must be set before a box is created.
 */
#include "engine/controls/view/dlgmsg.h"
#include "base/rtl/owner.h"
#include "engine/controls/ctlbtn.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/controls/view/ctlview.h"
#include <algorithm>

namespace {

// These codes share one number space with DlgMsgBtn, whose values are the child codes of the
// buttons, so the values must differ.
constexpr u32 CHILD_ICON = 0;
constexpr u32 CHILD_TEXT = 1;
constexpr u32 ICON_STYLES = DLGMSG_STYLE_WARNING | DLGMSG_STYLE_QUESTION | DLGMSG_STYLE_NOTICE;

class DlgMsg : public CtlInstance {
public:
    // A box is modal and a popup whatever styles its creator passes. Messages that OnMessage
    // passes on go to the dialog class.
    static void OnClass(FrameMsgClassQuery & query) {
        query.baseProc = CtlDefDlgProc;
        *query.styles |= FRAME_STYLE_MODAL | FRAME_STYLE_POPUP;
    }
    void OnMessage(const FrameMsg & msg);

    // The child is a CtlView, which forwards the message to the text, its page.
    void SetText(const CodedChar * text) { CtlTextMlSetCodedText(Child(CHILD_TEXT), text); }
    // Which buttons exist depends on the styles; a text for a missing one is ignored.
    void SetBtnText(DlgMsgBtn btn, const CodedChar * text) {
        if (Child(btn)) CtlBtnSetCodedText(Child(btn), text);
    }
    void SetImage(const CtlImage & image) {
        if (Child(CHILD_ICON)) CtlImgSetImage(Child(CHILD_ICON), image);
    }
    // Without DLGMSG_STYLE_CHECK there is no check box: setting it does nothing, and IsChecked
    // returns false.
    void SetChecked(bool isChecked) {
        if (VERIFY(Has(DLGMSG_STYLE_CHECK))) CtlBtnSetChecked(Child(DLGMSG_BTN_CHECK), isChecked);
    }
    bool IsChecked() const {
        return VERIFY(Has(DLGMSG_STYLE_CHECK)) && CtlBtnIsChecked(Child(DLGMSG_BTN_CHECK));
    }

private:
    void OnCreate(FrameParam codedText);
    void OnChildNotify(const FrameNotifyMsg & notify);

    FrameId Child(u32 code) const { return FrameGetChild(Id(), code); }
    // True if at least one of the styles is set, while HasAll needs all of them.
    bool Has(u32 styles) const { return FrameTestStyles(Id(), styles) != 0; }
    bool HasAll(u32 styles) const { return FrameTestStyles(Id(), styles) == styles; }
    void AddBtn(DlgMsgBtn btn, u32 keyStyles);
    void AddBtns();
    void UpdateIcon();
    void ApplySkin();

    Coord2f LayOutBtns(Rect2f available, FrameLayoutMode mode) const;
    void LayOut(const Coord2f & size);
    Coord2f Measure(const Coord2f & limit) const;
};

// Empty until DlgMsgSetImageList is called. A box reads it only during its creation, so a new list
// does not change open boxes.
HandleOwner<HFrameImageList> s_icons;

}  // namespace

// --- children -----------------------------------------------------------------------------------------

void DlgMsg::AddBtn(DlgMsgBtn btn, u32 keyStyles) {
    constexpr u32 STYLES =
        FRAME_STYLE_SIZED | CTLBTN_STYLE_PLAIN | CTLBTN_STYLE_WIDER |
        CTLBTN_STYLE_IGNORE_EARLY_KEYS;  // the box may appear while the player types or fights
    FrameCreate(Id(), STYLES | keyStyles, btn, CtlBtnProc);
}

// Enter and Space press the first button, Escape the last one.
void DlgMsg::AddBtns() {
    constexpr u32 CONFIRM_KEY_STYLES = CTLBTN_STYLE_DEFAULT, REFUSE_KEY_STYLES = CTLBTN_STYLE_CANCEL;
    const bool canCancel = Has(DLGMSG_STYLE_CANCEL);
    // If the styles ask for both pairs, OK and Cancel win over Yes and No.
    if (HasAll(DLGMSG_STYLE_OK | DLGMSG_STYLE_CANCEL)) {
        AddBtn(DLGMSG_BTN_OK, CONFIRM_KEY_STYLES);
        AddBtn(DLGMSG_BTN_CANCEL, REFUSE_KEY_STYLES);
    } else if (HasAll(DLGMSG_STYLE_YES | DLGMSG_STYLE_NO)) {
        AddBtn(DLGMSG_BTN_YES, CONFIRM_KEY_STYLES);
        // With three buttons, Escape belongs to Cancel, so No has no key.
        AddBtn(DLGMSG_BTN_NO, canCancel ? 0 : REFUSE_KEY_STYLES);
        if (canCancel) AddBtn(DLGMSG_BTN_CANCEL, REFUSE_KEY_STYLES);
    } else {
        // Any other combination gives a single button, which gets both keys. It is Cancel unless
        // OK is set, so there is always at least one button.
        AddBtn(Has(DLGMSG_STYLE_OK) ? DLGMSG_BTN_OK : DLGMSG_BTN_CANCEL,
               CONFIRM_KEY_STYLES | REFUSE_KEY_STYLES);
    }
}

void DlgMsg::UpdateIcon() {
    // The values are indices into the image list, so its images must be in this order.
    enum Icon : u32 {
        NOTICE,
        QUESTION,
        WARNING,
    };
    // Without a list, the icon frame has no image but still takes its space in the layout.
    if (!s_icons) return;
    // If several styles are set, a warning goes before a notice, and a notice before a question.
    const Icon icon = Has(DLGMSG_STYLE_WARNING) ? WARNING : Has(DLGMSG_STYLE_NOTICE) ? NOTICE : QUESTION;
    CtlImage image;
    // The owner closes its handle at the end of this function, so the image has to be passed on
    // before that.
    const HandleOwner<HGrMaterial> material = FrameImageListGetTexture(s_icons, icon, &image.uvRect);
    const Coord2u dims = FrameImageListGetDims(s_icons);
    image.material = material;
    image.size = {static_cast<f32>(dims.x), static_cast<f32>(dims.y)};
    CtlImgSetImage(Child(CHILD_ICON), image);
}

void DlgMsg::OnCreate(FrameParam codedText) {
    constexpr CtlViewPage TEXT_PAGE = {.styles = FRAME_STYLE_NONE, .proc = CtlTextMlProc};
    if (Has(ICON_STYLES) && FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ICON, CtlImgProc)) UpdateIcon();
    // The view adds a scroll bar if the text is higher than the space that the box can give it.
    FrameCreate(Id(), FRAME_STYLE_SIZED | CTLVIEW_STYLE_SCROLL_RIGHT, CHILD_TEXT, CtlViewProc, &TEXT_PAGE);
    AddBtns();
    if (Has(DLGMSG_STYLE_CHECK))
        FrameCreate(Id(), FRAME_STYLE_SIZED | CTLBTN_STYLE_TOGGLE, DLGMSG_BTN_CHECK, CtlBtnProc);
    // Needs the text child created above. With null, the box has no text until DlgMsgSetText is
    // called.
    if (codedText) CtlTextMlSetCodedText(Child(CHILD_TEXT), codedText.As<CodedChar>());
}

void DlgMsg::ApplySkin() {
    // Runs on FrameMsgCreated, when OnCreate has already made the children. A class that is null
    // in the answer leaves its frames as they are.
    const auto skin = FrameQuery<DlgMsgMsgClasses>(Id());
    if (skin.text) FrameSubclass(Child(CHILD_TEXT), skin.text);
    for (const u32 btn : {DLGMSG_BTN_CANCEL, DLGMSG_BTN_CHECK, DLGMSG_BTN_NO, DLGMSG_BTN_OK, DLGMSG_BTN_YES})
        if (skin.button && Child(btn)) FrameSubclass(Child(btn), skin.button);
}

// --- layout -------------------------------------------------------------------------------------------
//
// The buttons are in the bottom right corner, with the check box and the text above them. The icon is at the left.

static constexpr f32 MIN_BTN_WIDTH = 120, ICON_SIZE = 56, ICON_GAP = 10, ICON_MARGIN = 20;
static constexpr f32 TOP_GAP = 10, CHECK_GAP = 10, GAP_ABOVE_CHECK = 16, GAP_ABOVE_BTNS = 14;

// Returns the size of all buttons together.
Coord2f DlgMsg::LayOutBtns(Rect2f available, FrameLayoutMode mode) const {
    // Measuring and placing share this loop, so that both give the same row. The rectangle is a
    // copy: the width that the buttons consume is not lost to the caller.
    constexpr FrameMargins MARGIN_FLAGS =
        FRAME_MARGIN_BOTTOM | FRAME_MARGIN_RIGHT | FRAME_MARGIN_CONSUME_WIDTH;
    Coord2f rowSize = {0, 0};
    // Goes from right to left, so a box with three buttons shows Yes, No and Cancel in this order.
    for (const u32 btn : {DLGMSG_BTN_CANCEL, DLGMSG_BTN_OK, DLGMSG_BTN_NO, DLGMSG_BTN_YES}) {
        if (!Child(btn)) continue;
        // A button can be wider than the minimum, but not narrower: three at the minimum make a
        // row of 360.
        FrameMarginsParams params = {.inputMask = FrameMarginsParams::WIDTH_AT_LEAST,
                                     .childSize = {MIN_BTN_WIDTH, 0}};
        Coord2f occupied = {};
        if (mode == FRAME_MEASURE)
            FrameMarginsMeasure(Child(btn), MARGIN_FLAGS, &available, &occupied, &params);
        else
            FrameMarginsPlace(Child(btn), MARGIN_FLAGS, &available, &params);
        rowSize = {rowSize.x + params.size.x, std::max(rowSize.y, params.size.y)};
    }
    return rowSize;
}

void DlgMsg::LayOut(const Coord2f & size) {
    Rect2f available = {0, 0, size.x, size.y};
    // The buttons come first, because everything except the icon is stacked above their row, whose
    // height is known only now.
    FrameMarginsInset(LayOutBtns(available, FRAME_PLACE).y, FRAME_MARGIN_BOTTOM, &available);
    if (const FrameId icon = Child(CHILD_ICON)) {
        FrameMarginsParams params = {.inputMask =
                                         FrameMarginsParams::WIDTH_IS | FrameMarginsParams::HEIGHT_IS,
                                     .childSize = {ICON_SIZE, ICON_SIZE}};
        // The icon does not consume space here; the inset below keeps 56 + 10 = 66 at the left
        // free for it.
        FrameMarginsPlace(icon, FRAME_MARGIN_TOP | FRAME_MARGIN_LEFT, &available, &params);
    }
    if (Child(CHILD_ICON)) FrameMarginsInset(ICON_SIZE + ICON_GAP, FRAME_MARGIN_LEFT, &available);
    if (const FrameId checkbox = Child(DLGMSG_BTN_CHECK)) {
        FrameMarginsInset(CHECK_GAP, FRAME_MARGIN_BOTTOM, &available);
        FrameMarginsPlace(checkbox, FRAME_MARGIN_BOTTOM | FRAME_MARGIN_LEFT | FRAME_MARGIN_CONSUME_HEIGHT,
                          &available);
        FrameMarginsInset(GAP_ABOVE_CHECK, FRAME_MARGIN_BOTTOM, &available);
    } else {
        FrameMarginsInset(GAP_ABOVE_BTNS, FRAME_MARGIN_BOTTOM, &available);
    }
    // Applied after the icon is placed, so the gap lowers the text but not the icon.
    FrameMarginsInset(TOP_GAP, FRAME_MARGIN_TOP, &available);
    // Only the text keeps this distance from the right edge; the check box is already placed and
    // may use the full remaining width.
    if (Child(CHILD_ICON)) FrameMarginsInset(ICON_MARGIN, FRAME_MARGIN_RIGHT, &available);
    // The text comes last and fills whatever is left.
    FrameMarginsPlace(Child(CHILD_TEXT), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_FILL_HEIGHT, &available);
}

Coord2f DlgMsg::Measure(const Coord2f & limit) const {
    constexpr f32 DEFAULT_WIDTH = 360, WIDE_WIDTH = 560, ADDITIONAL_ICON_WIDTH = 40;
    constexpr Coord2f MIN_SIZE = {330, 130};
    const bool hasIcon = Child(CHILD_ICON) != FRAME_NONE;
    // The width at which the text is wrapped, 400 for a default box with an icon. The box itself
    // can become narrower for a short text, or wider for its buttons.
    const f32 width = std::min(limit.x, (Has(DLGMSG_STYLE_WIDE) ? WIDE_WIDTH : DEFAULT_WIDTH) +
                                            (hasIcon ? ADDITIONAL_ICON_WIDTH : 0));
    // 56 + 10 + 20 = 86, the same amount that LayOut removes. Of a width of 400, 314 are left for
    // the text.
    const f32 iconWidth = hasIcon ? ICON_SIZE + ICON_GAP + ICON_MARGIN : 0;
    const Coord2f btnsSize = LayOutBtns({0, 0, limit.x, limit.y}, FRAME_MEASURE);
    // The width stays above 0, because a limit of 0 leaves a direction open, as it does here for
    // the height.
    const Coord2f textSize = FrameCalcSize(Child(CHILD_TEXT), {.x = std::max(1.0f, width - iconWidth)});
    // Leaves out ICON_MARGIN, as LayOut does for the check box: 334 of 400.
    const f32 checkboxWidth = width - (hasIcon ? ICON_SIZE + ICON_GAP : 0);
    const f32 checkboxHeight =
        Child(DLGMSG_BTN_CHECK)
            ? CHECK_GAP + FrameCalcSize(Child(DLGMSG_BTN_CHECK), {.x = checkboxWidth}).y + GAP_ABOVE_CHECK
            : GAP_ABOVE_BTNS;
    // With buttons 30 high, a text 100 high and no check box, the height is 30 + 14 + 100 + 10 =
    // 154. An icon reserves at least 56 if the text is lower.
    const Coord2f size = {std::max(btnsSize.x, textSize.x + iconWidth),
                          btnsSize.y + checkboxHeight + std::max(textSize.y, hasIcon ? ICON_SIZE : 0) +
                              TOP_GAP};
    // The limit wins over the minimum size. If it cuts the height, the text view has to scroll.
    return {std::min(limit.x, std::max(MIN_SIZE.x, size.x)), std::min(limit.y, std::max(MIN_SIZE.y, size.y))};
}

// --- messages -----------------------------------------------------------------------------------------

void DlgMsg::OnChildNotify(const FrameNotifyMsg & notify) {
    const auto close = [this](const auto & answer) {
        // The answer is sent before the box is destroyed. If Notify returns false, the box stays
        // open, just as with DLGMSG_STYLE_KEEP_OPEN.
        if (Notify(answer) && !Has(DLGMSG_STYLE_KEEP_OPEN)) FrameDestroy(Id());
    };
    // A clicked link counts as an answer and can close the box. It arrives through the text's
    // view, which forwards the notifications of its page.
    if (const auto * link = notify.As<LinkClicked>()) return close(*link);
    // A change of the check box is passed on, but does not close the box.
    if (const auto * checkbox = notify.As<BtnChecked>()) {
        Notify(*checkbox);
        return;
    }
    if (!notify.Is<BtnClicked>()) return;
    // Clicks from other children, such as the check box, are ignored.
    switch (notify.childCode) {
    case DLGMSG_BTN_CANCEL: return close(DlgCancel{});
    case DLGMSG_BTN_NO: return close(DlgNo{});
    case DLGMSG_BTN_OK: return close(DlgOk{});
    case DLGMSG_BTN_YES: return close(DlgYes{});
    }
}

void DlgMsg::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgCreated::ID: ApplySkin(); break;
    case FrameMsgChildNotify::ID: OnChildNotify(msg.Data<FrameMsgChildNotify>().notify); break;
    case FrameMsgSize::ID: LayOut(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        break;
    case DlgMsgMsgClasses::ID: return;  // without a skin, there are no classes
    }
    FrameCallBaseProc(msg);
}

void DlgMsgProc(const FrameMsg & msg) { CtlInstanceProc<DlgMsg>(msg); }

void DlgMsgSetBtnText(FrameId dialog, DlgMsgBtn btn, const CodedChar * text) {
    CtlCall(dialog, &DlgMsg::SetBtnText, btn, text);
}
void DlgMsgSetText(FrameId dialog, const CodedChar * text) { CtlCall(dialog, &DlgMsg::SetText, text); }
void DlgMsgSetImage(FrameId dialog, const CtlImage & image) { CtlCall(dialog, &DlgMsg::SetImage, image); }
void DlgMsgSetChecked(FrameId dialog, bool isChecked) { CtlCall(dialog, &DlgMsg::SetChecked, isChecked); }
bool DlgMsgIsChecked(FrameId dialog) { return CtlCall(dialog, &DlgMsg::IsChecked); }

static void OnQuit(const EventHdr *, const void *) { s_icons.Close(); }

void DlgMsgSetImageList(HFrameImageList list) {
    if (!VERIFY(list)) return;
    // Registered only if there was no list before, so that replacing the list does not register
    // the handler again.
    if (!s_icons) EventSetHandler(EVENT_QUIT, OnQuit);
    // The duplicate belongs to s_icons and is closed on quit; the caller remains responsible for
    // its own handle.
    s_icons = HandleDuplicate(list);
}
