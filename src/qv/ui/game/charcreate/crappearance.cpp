// The page for face, hair and skin. Each has a picker: a grid of small heads that show the character with one option
// each. Only the picker that the player uses is expanded; the others keep their place, but have faded.
#include "base/rtl/random.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/input/frunused.h"
#include "engine/text/text.h"
#include "qv/const/constpregame.h"
#include "qv/const/constskin.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr u32 COLUMNS = 4, MAX_HEADS = 16;
constexpr f32 CELL_SIZE = 73, HEAD_SIZE = 68, TITLE_HEIGHT = 28, TITLE_SPACING = 4, PADDING = 8;
constexpr f32 MAX_GROWTH = 5.1f, SPRING_SECONDS = 0.075f;

struct PickerParams {
    CrContext * context;
    CharAppearance slot;
    u32 view;  // DollView of the heads
    TextId title;
};
struct PickerTabbed {  // Tab: go to the next or previous picker
    bool isBack;
};

class CAppearancePicker final : public UiCtlInstance {
public:
    void SetExpanded(bool isExpanded);
    void RestartFadeIn() { SetOpacity(0); }

private:
    enum ChildCode : u32 {
        CHILD_PANEL,
        CHILD_TITLE,
        CHILD_HEADS,
    };

    void OnCreate(FrameParam createParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {COLUMNS * CELL_SIZE + 2 * PADDING,
                    TITLE_HEIGHT + static_cast<f32>(CountRows()) * CELL_SIZE + TITLE_SPACING};
    }
    static void PanelProc(const FrameMsg & msg) {
        if (msg.id == FrameMsgDraw::ID)
            CtlCall(FrameGetParent(msg.frame), &CAppearancePicker::DrawPanel, msg.Data<FrameMsgDraw>());
        FrameCallBaseProc(msg);
    }
    void DrawPanel(const FrameMsgDraw & draw);
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnTimer(const FrameMsgTimer &) override { CreateNextHead(); }
    void OnTime(const FrameMsgTime & time) override {
        UpdateFade(time.seconds);
        UpdateSelectionAnimation(time.seconds);
    }

    void OnAppearanceChanged(const CrAppearanceChanged & msg) {
        if (msg.slot == m_params.slot)
            FrameContentClear(Child(CHILD_PANEL));
        else if (msg.slot != CHAR_APPEARANCE_HEIGHT)
            RecreateHeads();
    }
    void RecreateHeads();
    void CreateNextHead();  // creates one head, and sets a timer for the next
    void UpdateFade(f32 seconds);
    void SetOpacity(f32 opacity);  // 0: closed, 1: expanded
    void UpdateSelectionAnimation(f32 seconds);

    u32 CountOptions() const {
        const CrContext & context = *m_params.context;
        return std::min(ConstCharGetAppearanceCount(m_params.slot, context.Race()), MAX_HEADS);
    }
    u32 CountRows() const { return (CountOptions() + COLUMNS - 1) / COLUMNS; }
    u32 GetSelectedOption() const {
        return CharCliAppearanceGetSlot(m_params.slot, m_params.context->GetCurrentAppearance());
    }
    static Coord2f GetCell(u32 head) {  // column and row
        return {static_cast<f32>(head % COLUMNS), static_cast<f32>(head / COLUMNS)};
    }
    Rect2f GetCellRect(const Coord2f & cell, f32 growth) const {
        const f32 x = cell.x * CELL_SIZE + PADDING, y = m_height - TITLE_HEIGHT - (cell.y + 1) * CELL_SIZE;
        return {x - growth, y - growth, x + HEAD_SIZE + growth, y + HEAD_SIZE + growth};
    }
    Rect2f GetHeadRect(u32 head) const { return GetCellRect(GetCell(head), m_growth[head].value); }
    void LayOutHead(u32 head) {
        const Rect2f rect = GetHeadRect(head);
        FrameSetRect(Child(CHILD_HEADS + head), {rect.x0, rect.y0}, {rect.x1 - rect.x0, rect.y1 - rect.y0});
    }

    PickerParams m_params = {};
    MathSpring m_growth[MAX_HEADS];
    MathSpring2 m_highlight = {.smoothTime = SPRING_SECONDS};  // column and row of the highlight
    f32 m_height = 0;
    f32 m_opacity = 0;  // opacity of the heads
    u32 m_createdHeadCount = 0;
    bool m_isExpanded = false;
};

void CAppearancePicker::OnCreate(FrameParam createParam) {
    if (!VERIFY(createParam.Is<PickerParams>())) return;
    m_params = *createParam.As<PickerParams>();
    std::fill_n(m_growth, MAX_HEADS, MathSpring{.smoothTime = SPRING_SECONDS});
    FrameCreate(Id(), FRAME_STYLE_FILL_PARENT, CHILD_PANEL, PanelProc);
    FrameSetDepth(Child(CHILD_PANEL), FRAME_DEPTH_BELOW);
    FrameIgnoreMouse(Child(CHILD_PANEL));
    FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, CHILD_TITLE, CrLabelProc, TextEncode(m_params.title));
    Listen<CrAppearanceChanged>(&CAppearancePicker::OnAppearanceChanged);
    Listen<CrSexChanged>(&CAppearancePicker::RecreateHeads);
    SetOpacity(0);
}

void CAppearancePicker::SetExpanded(bool isExpanded) {
    if (std::exchange(m_isExpanded, isExpanded) == isExpanded || !isExpanded) return;
    CreateNextHead();
    m_highlight.value = GetCell(GetSelectedOption());
    FrameSubscribe<FrameMsgTime>(Id());
    FrameSetFocus(Id());
}

// The number of options depends on the character's sex.
void CAppearancePicker::RecreateHeads() {
    m_createdHeadCount = 0;
    for (u32 i = CountOptions(); i < MAX_HEADS; ++i)
        if (Child(CHILD_HEADS + i)) FrameShow(Child(CHILD_HEADS + i), false);
    CreateNextHead();
    FrameRecalcSize(Id());
}

void CAppearancePicker::CreateNextHead() {
    constexpr u32 ALL_BITS = ~0u, FACE_AND_HAIR_MASK = 1u << CPS_PART_FACE | 1u << CPS_PART_HAIR;
    constexpr f32 STEP_SECONDS = 0.03125f;
    if (!m_isExpanded || m_createdHeadCount >= CountOptions()) return;
    constexpr u32 TIMER_NEXT_HEAD = 0;
    FrameSetTimer(Id(), TIMER_NEXT_HEAD, STEP_SECONDS);
    const u32 code = CHILD_HEADS + m_createdHeadCount;
    const u32 clearedMask = CharCliAppearanceMakeSlot(m_params.slot, ALL_BITS) |
                            CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ALL_BITS);
    const u32 appearance = (m_params.context->GetCurrentAppearance() & ~clearedMask) |
                           CharCliAppearanceMakeSlot(m_params.slot, m_createdHeadCount);
    if (!Child(code)) {
        FrameCreate(Id(), DOLL_STYLE_NO_ITEMS, code, GmDollProc);
        GmDollSetCamera(Child(code), DOLL_FIXED, DOLL_VIEW_BODY);
        GmDollPause(Child(code), RandomFloatRange(0, 2));  // prevents synchronous idle animations
        LayOutHead(m_createdHeadCount);
    }
    GmDollSetAppearance(Child(code), appearance);
    GmDollSetHiddenParts(Child(code), ~FACE_AND_HAIR_MASK);
    GmDollSetView(Child(code), m_params.view, DOLL_IMMEDIATE);
    GmDollSetAlpha(Child(code), m_opacity);
    FrameShow(Child(code), true);
    ++m_createdHeadCount;
}

void CAppearancePicker::UpdateFade(f32 seconds) {
    constexpr f32 FADE_SECONDS = 0.5f;
    const f32 target = m_isExpanded ? 1 : 0, step = seconds / FADE_SECONDS;
    if (m_opacity != target) return SetOpacity(std::clamp(target, m_opacity - step, m_opacity + step));
    if (!m_isExpanded) FrameUnsubscribe<FrameMsgTime>(Id());
}

void CAppearancePicker::SetOpacity(f32 opacity) {
    constexpr f32 CLOSED_PANEL_OPACITY = 0.1f;
    if ((opacity > 0) != (m_opacity > 0)) FrameContentClear(Child(CHILD_PANEL));
    m_opacity = opacity;
    FrameSetOpacity(Child(CHILD_PANEL), std::lerp(CLOSED_PANEL_OPACITY, 1.0f, opacity));
    for (u32 i = 0; i < MAX_HEADS; ++i) {
        if (!Child(CHILD_HEADS + i)) continue;
        GmDollSetAlpha(Child(CHILD_HEADS + i), opacity);
        FrameShow(Child(CHILD_HEADS + i), opacity > 0 && i < CountOptions());
    }
}

// Enlarges the selected head and the one under the pointer.
void CAppearancePicker::UpdateSelectionAnimation(f32 seconds) {
    constexpr f32 MIN_DISTANCE = 0.01f;
    const auto isMoving = [](f32 value, f32 target) { return std::abs(value - target) > MIN_DISTANCE; };
    const u32 selected = GetSelectedOption();
    bool hasMoved = false;
    for (u32 i = 0; i < m_createdHeadCount; ++i) {
        MathSpring & growth = m_growth[i];
        growth.target = i == selected || FrameHasMouseFocus(Child(CHILD_HEADS + i)) ? MAX_GROWTH : 0;
        if (!isMoving(growth.value, growth.target)) continue;
        MathSmoothDamp(&growth, seconds);
        LayOutHead(i);
        hasMoved = true;
    }
    m_highlight.target = GetCell(selected);
    if (isMoving(m_highlight.value.x, m_highlight.target.x) ||
        isMoving(m_highlight.value.y, m_highlight.target.y)) {
        MathSmoothDamp2(&m_highlight, seconds);
        hasMoved = true;
    }
    if (hasMoved)
        FrameContentClearLayers(Child(CHILD_PANEL), FrameLayerBit(FRAME_LAYER_BACKGROUND_2) |
                                                        FrameLayerBit(FRAME_LAYER_BACKGROUND_3));
}

void CAppearancePicker::OnSize(const FrameMsgSize & msg) {
    m_height = msg.size.y;
    FrameSetRect(Child(CHILD_TITLE), {PADDING, msg.size.y - TITLE_HEIGHT - TITLE_SPACING},
                 {msg.size.x - 2 * PADDING, TITLE_HEIGHT + TITLE_SPACING});
    for (u32 i = 0; i < MAX_HEADS; ++i)
        if (Child(CHILD_HEADS + i)) LayOutHead(i);
}

void CAppearancePicker::DrawPanel(const FrameMsgDraw & draw) {
    const FrameId panel = Child(CHILD_PANEL);
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        UiArtDraw(panel, draw.clientRect, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
    if (m_opacity <= 0) return;
    if (draw.Has(FRAME_LAYER_BACKGROUND_2))
        for (u32 i = 0; i < CountOptions(); ++i)
            UiArtDraw(panel, GetHeadRect(i), SKIN_PANEL_SUNKEN, FRAME_LAYER_BACKGROUND_2);
    // A layer of its own: within one layer, the drawing order is undefined.
    if (draw.Has(FRAME_LAYER_BACKGROUND_3))
        UiArtDrawHighlight(panel, GetCellRect(m_highlight.value, MAX_GROWTH), FRAME_LAYER_BACKGROUND_3,
                           {.isSelected = true});
}

void CAppearancePicker::OnNotify(const FrameNotifyMsg & notify) {
    if (notify.childCode < CHILD_HEADS || !notify.Is<MousePressed>()) return;
    UiPlaySound(UI_SOUND_SELECT);
    m_params.context->SetAppearanceSlot(m_params.slot, notify.childCode - CHILD_HEADS);
}

// Arrow keys wrap around: vertically within the column, horizontally through all rows.
void CAppearancePicker::OnKeyDown(const FrameMsgKeyDown & msg) {
    const u32 optionCount = CountOptions(), selected = std::min(GetSelectedOption(), optionCount - 1);
    u32 newSelection = selected;
    if (!m_isExpanded || !optionCount) return;
    switch (msg.key.key) {
    case OS_KEY_LEFT: newSelection = (selected + optionCount - 1) % optionCount; break;
    case OS_KEY_RIGHT: newSelection = (selected + 1) % optionCount; break;
    case OS_KEY_DOWN:
        newSelection = selected + COLUMNS < optionCount ? selected + COLUMNS : selected % COLUMNS;
        break;
    case OS_KEY_UP:
        newSelection = selected >= COLUMNS ? selected - COLUMNS : selected + (CountRows() - 1) * COLUMNS;
        if (newSelection >= optionCount) newSelection -= COLUMNS;
        break;
    case OS_KEY_TAB: return Notify(PickerTabbed{(msg.key.modifiers & FRAME_MODIFIER_SHIFT) != 0});
    default: return FrameForwardKey(Id(), msg.key);
    }
    m_params.context->SetAppearanceSlot(m_params.slot, newSelection);
}

// --- page

class CAppearancePage final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_STYLE,
        CHILD_HAIR,
        CHILD_FACE,
        CHILD_SKIN,
        PICKER_COUNT,
    };

    void OnCreate(FrameParam createParam) override {
        constexpr u32 VIEW_HAIR = 5, VIEW_FACE = 4;
        auto * context = const_cast<CrContext *>(createParam.As<CrContext>());
        if (!VERIFY(context)) return;
        const PickerParams pickers[PICKER_COUNT] = {
            {context, CHAR_APPEARANCE_HAIR_STYLE, VIEW_HAIR, TextId{415}},
            {context, CHAR_APPEARANCE_HAIR_COLOR, VIEW_HAIR, TextId{416}},
            {context, CHAR_APPEARANCE_FACE, VIEW_FACE, TextId{419}},
            {context, CHAR_APPEARANCE_SKIN_COLOR, DOLL_VIEW_FITTED, TextId{417}}};
        constexpr const char16_t * FRAME_NAMES[PICKER_COUNT] = {u"HairStyle", u"HairColor", u"FaceType",
                                                                u"SkinColor"};
        FrameIgnoreMouse(Id());
        for (u32 i = 0; i < PICKER_COUNT; ++i)
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, i, UiCtlInstanceProc<CAppearancePicker>,
                        &pickers[i], FRAME_NAMES[i]);
        FrameSubscribe<FrameMsgMouseFocusMoved>(Id());
        Handle<FrameMsgMouseFocusMoved>(&CAppearancePage::OnPointerMoved);
        for (u32 i = 0; i < PICKER_COUNT; ++i) HandleChild(i, &CAppearancePage::OnTabbed);
        ExpandPicker(CHILD_STYLE);
    }
    void OnTabbed(const PickerTabbed & tabbed) {
        ExpandPicker((m_expandedPicker + (tabbed.isBack ? PICKER_COUNT - 1 : 1)) % PICKER_COUNT);
    }
    void OnShow(const FrameMsgShow & msg) override {  // A hidden page has lost the keyboard focus.
        if (!msg.isShown || !Child(m_expandedPicker)) return;
        CtlCall(Child(m_expandedPicker), &CAppearancePicker::RestartFadeIn);
        FrameSetFocus(Child(m_expandedPicker));
    }
    void OnPointerMoved(const FrameMsgMouseFocusMoved & moved) {
        if (!moved.newFrame) return;
        for (u32 i = 0; i < PICKER_COUNT; ++i)
            if (FrameIsDescendant(Child(i), moved.newFrame)) return ExpandPicker(i);
    }
    void ExpandPicker(u32 picker) {
        m_expandedPicker = picker;
        for (u32 i = 0; i < PICKER_COUNT; ++i)
            CtlCall(Child(i), &CAppearancePicker::SetExpanded, i == picker);
    }
    // Two columns, with the character between them.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 EDGE_PADDING = 12, TOP_PADDING = 84, GAP = 8;
        constexpr u32 PICKERS_PER_COLUMN = 2;
        f32 columnTops[] = {msg.size.y - TOP_PADDING, msg.size.y - TOP_PADDING};
        for (u32 i = 0; i < PICKER_COUNT; ++i) {
            const u32 column = i / PICKERS_PER_COLUMN;
            const Coord2f size = FrameCalcSize(Child(i));
            columnTops[column] -= size.y;
            FrameSetRect(Child(i),
                         {column ? msg.size.x - size.x - EDGE_PADDING : EDGE_PADDING, columnTops[column]},
                         size);
            columnTops[column] -= GAP;
        }
    }

    u32 m_expandedPicker = CHILD_STYLE;
};

}  // namespace

void CrAppearanceProc(const FrameMsg & msg) { UiCtlInstanceProc<CAppearancePage>(msg); }

// --- labels

void CrLabelProc(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgClassQuery::ID: msg.Data<FrameMsgClassQuery>().baseProc = CtlTextProc; return;
    case FrameMsgCreate::ID: FrameSetTextStyle(msg.frame, CONST_STYLE_HEADER_2); return;
    case FrameMsgDecodedText::ID: FrameContentClear(msg.frame); break;  // the background fits the text
    case FrameMsgDraw::ID: {
        constexpr f32 LEFT_MARGIN = 5, RIGHT_MARGIN = 8;
        const auto & draw = msg.Data<FrameMsgDraw>();
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            UiArtDraw(msg.frame, {-LEFT_MARGIN, 0, FrameCalcSize(msg.frame).x + RIGHT_MARGIN, draw.size.y},
                      PREGAME_LABEL, FRAME_LAYER_BACKGROUND);
        break;
    }
    }
    FrameCallBaseProc(msg);
}
