/*
 * Gives the engine's text fields the look of the game. The procs for the plain field and for the
 * one with completions name an engine proc as their base and, on creation, put UiCtlEditBoxProc
 * over it, which draws the parts, chooses the text colour and passes on what it does not handle.
 * The labelled field is a frame of its own around a label and a plain field; it forwards the
 * messages and notifications of the field in both directions, so that callers can treat it as an
 * edit.
 */
#include "qv/ui/controls/edit/uictledit.h"
#include "base/os/input/ime.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/view/ctltextml.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/text/text.h"
#include "qv/ui/controls/edit/uictlime.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlscroll.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/uiart.h"

// --- skin

static UiArtList s_inputMethodIcons(SKIN_INPUT_METHOD);

// Draws the icon of the input method. The upper half of `status` is the mode of the two Chinese input methods.
static void DrawInputMethodIcon(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    // Nothing is drawn without the focus, or for a language that is 0 or not below 5.
    constexpr u32 MAX_IME_MODE = 8, STATUS_MODE_SHIFT = 16, LANGUAGE_COUNT = 5;
    const auto [imeStatus, language] = EventGetInputLanguage();
    if (!FrameHasFocus(msg.frame) || !language || language >= LANGUAGE_COUNT) return;
    // The limit keeps the cell within the icons of the modes: a status of 0x00030001 gives mode 3,
    // and 0x000C0000 gives 12, which becomes 8.
    const u32 imeMode = std::min(imeStatus >> STATUS_MODE_SHIFT, MAX_IME_MODE);
    // A status of 0 shows the Latin icon, any other that of the language. For the two Chinese
    // languages a mode other than 0 replaces this; as modes count from 1 here, the cell after the
    // base constant is the first one used.
    u32 cell = imeStatus ? language : u32{SKIN_INPUT_LATIN};
    if (imeMode && language == IME_LANG_CHT) cell = SKIN_INPUT_TRADITIONAL_MODE + imeMode;
    if (imeMode && language == IME_LANG_CHS) cell = SKIN_INPUT_SIMPLIFIED_MODE + imeMode;
    s_inputMethodIcons.Draw(msg.frame, request.rect, cell, request.layer, request.model);
}

// Returns false for a part it does not know, so that the caller leaves it to the base proc.
static bool DrawPart(const FrameMsg & msg, const FrameMsgContentRequest & request) {
    constexpr u32 SELECTION_COLOR = 0x60A096DC;
    switch (request.part) {
    case CTL_EDIT_PART_BACKGROUND: {
        // A read-only field keeps the normal background even with the focus, as nothing can be
        // typed into it.
        const bool isFocusedForInput = FrameHasFocus(msg.frame) && !CtlEditIsReadOnly(msg.frame);
        UiArtDraw(msg.frame, request.rect, isFocusedForInput ? SKIN_EDIT_FOCUS : SKIN_EDIT, request.layer,
                  UI_ART_BLEND, request.model);
        return true;
    }
    case CTL_EDIT_PART_CARET:
        FrameContentAddColor(msg.frame, request.rect, UI_OFF_WHITE, request.layer, request.model);
        return true;
    case CTL_EDIT_PART_SELECTION:
        FrameContentAddColor(msg.frame, request.rect, SELECTION_COLOR, request.layer, request.model);
        return true;
    case CTL_EDIT_PART_INPUT_LANGUAGE: DrawInputMethodIcon(msg, request); return true;
    }
    return false;
}

void UiCtlEditBoxProc(const FrameMsg & msg) {
    constexpr TextId TEXT_CAPS_LOCK{42};
    switch (msg.id) {
    case FrameMsgClassInit::ID: s_inputMethodIcons.Open(); return;
    case FrameMsgClassShutdown::ID: s_inputMethodIcons.Close(); return;
    case FrameMsgContentRequest::ID:
        if (DrawPart(msg, msg.Data<FrameMsgContentRequest>())) return;
        break;
    // The text colour depends on whether the field is enabled, so the content has to be built
    // again.
    case FrameMsgEnable::ID: FrameContentClear(msg.frame); break;
    case FrameMsgInsets::ID:
        msg.Data<FrameMsgInsets>().insets = {.left = 6, .bottom = 3, .right = 6, .top = 3};
        return;
    }
    if (const auto * line = msg.As<CtlEditMsgText>()) {
        // The message is read-only, so the colour is set in a copy. Hints stay grey in an enabled
        // field, too.
        FrameText text = line->text;
        text.color = FrameIsEnabled(msg.frame) && !line->isHint ? UI_OFF_WHITE : UI_GREY;
        return FrameContentAddText(msg.frame, text);
    }
    // This message and the next one are questions, answered by filling in their data. Both still
    // go on to the base proc.
    if (auto * warning = msg.As<CtlEditMsgCapsLock>()) *warning = {TextEncode(TEXT_CAPS_LOCK), UiCtlTipProc};
    if (auto * procs = msg.As<CtlEditMsgProcs>())
        *procs = {.candidates = UiCtlImeCandProc, .reading = UiCtlImeReadingProc, .scroll = UiCtlScrollProc};
    FrameCallBaseProc(msg);
}

void UiCtlEditProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlEditProc; return;
    case FrameMsgCreate::ID: FrameSubclass(msg.frame, UiCtlEditBoxProc); return;
    }
    FrameCallBaseProc(msg);
}

// --- field with completions

// The popup has no border at the side of the field. Above the field its image is flipped vertically.
static bool IsAboveField(FrameId list) {
    // Maps the list's origin into the field's coordinates, in which y grows upwards: an origin at
    // y = 24 lies above the field, one at y = -80 below it. The list has to be a child of the
    // field.
    const FrameId field = FrameGetParent(list);
    return FrameMapPoint(list, {0, 0}, field).y > 0;
}

static void CompletionListProc(const FrameMsg & msg) {
    constexpr u32 PART_BACKGROUND = 0;
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = UiCtlViewProc; return;
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        if (request.part != PART_BACKGROUND) break;
        const Rect2f & rect = request.rect;
        // Above the field, the image is flipped vertically.
        UiArtDraw(msg.frame, IsAboveField(msg.frame) ? Rect2f{rect.x0, rect.y1, rect.x1, rect.y0} : rect,
                  SKIN_COMPLETION_POPUP, request.layer, UI_ART_BLEND, request.model);
        return;
    }
    case FrameMsgInsets::ID:
        // The side next to the field has no border, so an inset of 2 is enough there instead of 4:
        // at the bottom if the list is above the field, at the top if it is below.
        msg.Data<FrameMsgInsets>().insets = IsAboveField(msg.frame)
                                                ? FrameInsets{.left = 4, .bottom = 2, .right = 4, .top = 4}
                                                : FrameInsets{.left = 4, .bottom = 4, .right = 4, .top = 2};
        return;
    }
    FrameCallBaseProc(msg);
}

void UiCtlEditAutoCompleteProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlEditAutoCompleteProc; return;
    case FrameMsgCreate::ID: FrameSubclass(msg.frame, UiCtlEditBoxProc); return;
    }
    if (auto * list = msg.As<CtlEditAutoCompleteMsgList>()) {
        *list = {.item = UiCtlTextSelectableProc, .list = CompletionListProc, .left = 1, .width = -1};
        return;
    }
    FrameCallBaseProc(msg);
}

// --- field with a label

namespace {

class CLabeledEdit final : public CtlInstance {
public:
    Coord2f GetLabelSize() const { return CalcChildSize(CHILD_LABEL); }
    void SetLabelColor(u32 color) const { CtlTextMlSetColor(FrameGetChild(Id(), CHILD_LABEL), color); }
    void OnMessage(const FrameMsg & msg);

private:
    enum Child : u32 {
        CHILD_EDIT,
        CHILD_LABEL,
    };
    void OnCreate(FrameParam param) const;
    void LayOutChildren(const Coord2f & size) const;
    Coord2f CalcChildSize(Child child, const Coord2f & limit = {0, 0}) const {
        return FrameCalcSize(FrameGetChild(Id(), child), limit);
    }
};

}  // namespace

void CLabeledEdit::OnCreate(FrameParam param) const {
    // Without the parameter neither child is created.
    if (!VERIFY(param.Is<UiLabeledEdit>())) return;
    const auto & edit = *param.As<UiLabeledEdit>();
    FrameCreate(Id(), edit.styles | FRAME_STYLE_SIZED, CHILD_EDIT, UiCtlEditProc);
    const FrameId label = FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LABEL, CtlTextMlProc, edit.label);
    CtlTextMlSetTextFlags(label, GR_FONT_SHADOW);
    // Keeps the label from taking mouse input.
    FrameIgnoreMouse(label);
}

// Aligns the vertical centre of the label with that of the field.
void CLabeledEdit::LayOutChildren(const Coord2f & size) const {
    const f32 gap = FrameGetFontHeight(Id()) / 2;
    // The label's top is lowered by half the difference of the heights. In a frame 30 high with a
    // field of 24 and a label of 16, the label's top is at 26 and its centre at 18; the field
    // reaches from 6 to 30, so its centre is at 18 as well.
    Rect2f freeRect = {0, 0, size.x,
                       size.y - (CalcChildSize(CHILD_EDIT).y - CalcChildSize(CHILD_LABEL).y) / 2};
    FrameMarginsPlace(FrameGetChild(Id(), CHILD_LABEL),
                      FRAME_MARGIN_LEFT | FRAME_MARGIN_TOP | FRAME_MARGIN_CONSUME_WIDTH, &freeRect);
    // Placing the label has moved x0 past it. The field gets the remaining width after the gap,
    // and the full height again, since the lowered top was meant for the label.
    freeRect = {freeRect.x0 + gap, 0, freeRect.x1, size.y};
    FrameMarginsPlace(FrameGetChild(Id(), CHILD_EDIT), FRAME_MARGIN_FILL_WIDTH | FRAME_MARGIN_TOP, &freeRect);
}

void CLabeledEdit::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID: OnCreate(msg.Data<FrameMsgCreate>().param); break;
    case FrameMsgEnable::ID:
        FrameEnable(FrameGetChild(Id(), CHILD_EDIT), msg.Data<FrameMsgEnable>().isEnabled);
        break;
    case FrameMsgSize::ID: LayOutChildren(msg.Data<FrameMsgSize>().size); break;
    case FrameMsgMeasure::ID: {
        auto & measure = msg.Data<FrameMsgMeasure>();
        // Takes all the width it is offered, and the height of the taller child: 24 for a field of
        // 24 and a label of 16.
        measure.size = {measure.limit.x, std::max(CalcChildSize(CHILD_LABEL, measure.limit).y,
                                                  CalcChildSize(CHILD_EDIT, measure.limit).y)};
        break;
    }
    case FrameMsgChildNotify::ID:
        // The parent hears from the field as it would from a plain edit; notifications of the
        // label are not passed on.
        if (msg.Data<FrameMsgChildNotify>().notify.childCode == CHILD_EDIT)
            Forward(msg.Data<FrameMsgChildNotify>().notify);
        break;
    default:  // messages for an edit
        // Messages in this range go to the field instead of the base proc. This is what makes the
        // functions of an edit work on the frame of the labelled field.
        if (msg.id >= FRAME_MSG_EX && msg.id < FRAME_MSG_EVENT)
            return FrameForward(FrameGetChild(Id(), CHILD_EDIT), msg);
    }
    FrameCallBaseProc(msg);
}

void UiCtlLabeledEditProc(const FrameMsg & msg) { CtlInstanceProc<CLabeledEdit>(msg); }
Coord2f UiCtlLabeledEditGetLabelSize(FrameId edit) { return CtlCall(edit, &CLabeledEdit::GetLabelSize); }
void UiCtlLabeledEditSetLabelColor(FrameId edit, u32 color) {
    CtlCall(edit, &CLabeledEdit::SetLabelColor, color);
}
