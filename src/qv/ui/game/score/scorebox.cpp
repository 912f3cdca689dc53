// The scores of the current mission: up to six boxes, whose contents the server sends. They form two rows, or two
// columns if the panel is higher than wide, starting at the nearer edge of the screen.
#include "base/rtl/owner.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/fnt/grfont.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/constcolor.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/mission/mscliscore.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/score/scoreart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <string>

namespace {

bool HasText(const CodedChar * text) { return text && *text != CodedChar{}; }

std::u16string CopyCodedText(const CodedChar * text) {
    return text ? std::u16string(reinterpret_cast<const char16_t *>(text), TextCodedLen(text))
                : std::u16string();
}

class CScoreBox final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_BURST,
        CHILD_ICON,
        CHILD_TIMER,
        CHILD_VALUE,
        CHILD_CAPTION,
    };
    static constexpr u32 TIMER_REFRESH = 0;
    static constexpr f32 ICON_SIZE = 52;

    void OnCreate(FrameParam param) override {
        FrameIgnoreMouse(Id());
        Handle<ScoreDisplayChanged>(&CScoreBox::OnDisplayChanged);
        if (VERIFY(param.Is<ScoreDisplayChanged>()))
            Refresh(*param.As<ScoreDisplayChanged>(), WITHOUT_HIGHLIGHT);
    }
    void OnDisplayChanged(const ScoreDisplayChanged & changed) { Refresh(changed, HIGHLIGHT_CHANGE); }
    void OnTimer(const FrameMsgTimer &) override { RefreshTimer(); }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;

    enum Highlight : bool {
        WITHOUT_HIGHLIGHT,
        HIGHLIGHT_CHANGE
    };
    void Refresh(const ScoreDisplayChanged & changed, Highlight highlight);
    void RefreshValue(const ScoreDisplay & display, Highlight highlight);
    void RefreshIcon(u32 icon, u32 team);
    void RefreshTimer();
    FrameId SetChildText(u32 childCode, const CodedChar * text, u32 color, u32 textStyle);
    FrameId GetValueFrame() const { return Child(CHILD_VALUE) ? Child(CHILD_VALUE) : Child(CHILD_TIMER); }
    f32 GetIconWidth() const { return Child(CHILD_ICON) ? ICON_SIZE : 0; }
    Coord2f CalcValueSize(f32 boxWidth) const;
    Coord2f CalcRowSize(f32 boxWidth) const;

    u32 m_display = SCORE_DISPLAYS;
    u32 m_artSubclass = 0;  // subclass index of the frame art; 0: none
    std::u16string m_value;
};

void CScoreBox::Refresh(const ScoreDisplayChanged & changed, Highlight highlight) {
    const ScoreDisplay & display = *changed.record;
    m_display = changed.display;
    const bool isFramed = display.flags & SCORE_DISPLAY_FRAMED;
    if (isFramed && !m_artSubclass) m_artSubclass = FrameSubclass(Id(), UiCtlTipProc);
    if (!isFramed && m_artSubclass) FrameUnsubclass(Id(), std::exchange(m_artSubclass, 0));
    FrameKillTimer(Id(), TIMER_REFRESH);
    if (display.flags & SCORE_DISPLAY_TIMER) {
        SetChildText(CHILD_TIMER, nullptr, UI_WHITE, CONST_STYLE_HEADER_2);
        RefreshTimer();
    } else {
        DestroyChild(CHILD_TIMER);
    }
    RefreshValue(display, highlight);
    RefreshIcon(display.icon, display.team);
    if (HasText(display.caption))
        SetChildText(CHILD_CAPTION, display.caption, display.captionColor, CONST_STYLE_HEADER_2);
    else
        DestroyChild(CHILD_CAPTION);
    FrameRelayout(Id());
}

FrameId CScoreBox::SetChildText(u32 childCode, const CodedChar * text, u32 color, u32 textStyle) {
    FrameId child = Child(childCode);
    if (!child) child = FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_CENTRE, childCode, CtlTextProc);
    FrameSetTextStyle(child, textStyle);
    CtlTextSetTextFlags(child, GR_FONT_OUTLINE);
    CtlTextSetColor(child, color);
    if (text) CtlTextSetCodedText(child, text);
    return child;
}

void CScoreBox::RefreshTimer() {
    constexpr f32 REFRESH_SECONDS = 0.5f;
    constexpr u32 MS_PER_SECOND = 1000;
    CtlTextSetCodedText(Child(CHILD_TIMER),
                        ConstTimeFormatDuration(MissionCliScoreGetTimerMs(m_display) / MS_PER_SECOND));
    FrameSetTimer(Id(), TIMER_REFRESH, REFRESH_SECONDS);
}

// A changed value is highlighted by a burst of light.
void CScoreBox::RefreshValue(const ScoreDisplay & display, Highlight highlight) {
    const std::u16string value = CopyCodedText(display.valueText);
    const bool hasChanged = std::exchange(m_value, value) != value;
    if (!HasText(display.valueText)) return DestroyChild(CHILD_VALUE);
    const FrameId text =
        SetChildText(CHILD_VALUE, display.valueText, display.valueColor,
                     display.flags & SCORE_DISPLAY_LARGE ? CONST_STYLE_BANNER : CONST_STYLE_BODY);
    if (!hasChanged || highlight == WITHOUT_HIGHLIGHT) return;
    const f32 size = 2 * FrameGetFontHeight(text);
    DestroyChild(CHILD_BURST);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_BURST, CompassQuestEffectProc, &size),
                  FRAME_DEPTH_ABOVE);
}

void CScoreBox::RefreshIcon(u32 icon, u32 team) {
    constexpr u32 CONTIGUOUS_ICONS = 11, OTHER_ICONS[] = {14, 16, 17};  // the remaining cells are empty
    if (icon >= CONTIGUOUS_ICONS && !std::ranges::count(OTHER_ICONS, icon)) return DestroyChild(CHILD_ICON);
    UiArtList iconList(SCORE_ART_ICONS);
    iconList.Open();
    FrameUvRect uvRect;
    const HandleOwner<HGrTexture> texture(FrameImageListCopyToTexture(iconList.Get(), icon, &uvRect));
    iconList.Close();
    if (!texture) return DestroyChild(CHILD_ICON);
    if (team) GrTextureAdjustColor(texture, ConstColorGetTeamShift(team));
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    if (!Child(CHILD_ICON)) FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ICON, CtlImgProc);
    CtlImgSetImage(Child(CHILD_ICON), {material, {ICON_SIZE, ICON_SIZE}, uvRect});
}

// Layout: the caption at the top, below it the value or timer with the icon beside it.
Coord2f CScoreBox::CalcValueSize(f32 boxWidth) const {
    const f32 limit = boxWidth > 0 ? std::max(boxWidth - GetIconWidth(), 1.0f) : 0;  // 0: unlimited
    return GetValueFrame() ? FrameCalcSize(GetValueFrame(), {limit, 0}) : Coord2f{0, 0};
}
Coord2f CScoreBox::CalcRowSize(f32 boxWidth) const {
    const Coord2f valueSize = CalcValueSize(boxWidth);
    return {valueSize.x + GetIconWidth(), std::max(valueSize.y, GetIconWidth())};
}

constexpr f32 CAPTION_GAP = 4;

void CScoreBox::OnMeasure(FrameMsgMeasure & msg) {
    const FrameId caption = Child(CHILD_CAPTION);
    const Coord2f rowSize = CalcRowSize(msg.limit.x),
                  captionSize = caption ? FrameCalcSize(caption, {msg.limit.x, 0}) : Coord2f{0, 0};
    msg.size = {std::max(msg.limit.x, std::max(rowSize.x, captionSize.x)),
                rowSize.y + captionSize.y + (caption && rowSize.y > 0 ? CAPTION_GAP : 0)};
}

void CScoreBox::OnSize(const FrameMsgSize & msg) {
    f32 top = msg.size.y;
    if (const FrameId caption = Child(CHILD_CAPTION)) {
        const f32 height = FrameCalcSize(caption, {msg.size.x, 0}).y;
        FrameSetRect(caption, {0, top - height}, {msg.size.x, height});
        top -= height + CAPTION_GAP;
    }
    const Coord2f rowSize = CalcRowSize(msg.size.x);
    f32 x = (msg.size.x - rowSize.x) / 2;
    for (const FrameId child : {GetValueFrame(), Child(CHILD_ICON)}) {
        if (!child) continue;
        const Coord2f size =
            child == Child(CHILD_ICON) ? Coord2f{ICON_SIZE, ICON_SIZE} : CalcValueSize(msg.size.x);
        const Coord2f position = {x, top - (rowSize.y + size.y) / 2};
        FrameSetRect(child, position, size);
        if (child == Child(CHILD_VALUE) && Child(CHILD_BURST))
            FrameSetRect(Child(CHILD_BURST), position, size);
        x += size.x;
    }
}

// --- panel

class CScorePanel final : public UiCtlInstance {
    static constexpr f32 BOX_WIDTH = 150, BOX_HEIGHT = 100, GAP = 8;

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ScoreDisplayChanged>(&CScorePanel::OnDisplayChanged);
        Listen<ScoreDisplayRemoved>(&CScorePanel::OnDisplayRemoved);
    }
    void OnDisplayChanged(const ScoreDisplayChanged & changed) {
        if (const FrameId box = Child(changed.display)) return FrameSend(box, changed);
        FrameCreate(Id(), FRAME_STYLE_SIZED, changed.display, UiCtlInstanceProc<CScoreBox>, &changed);
    }
    void OnDisplayRemoved(const ScoreDisplayRemoved & removed) { DestroyChild(removed.display); }
    bool HasBoxes() const {
        for (u32 display = 0; display < SCORE_DISPLAYS; ++display)
            if (Child(display)) return true;
        return false;
    }
    void OnMoved(const FrameMsgMoved &) override {
        const GmScreenQuadrant quadrant = GmGetScreenQuadrant(Id());
        if (quadrant.isRight == m_quadrant.isRight && quadrant.isUpper == m_quadrant.isUpper) return;
        m_quadrant = quadrant;
        FrameInvalidateLayout(Id());
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr Coord2f TALL_SIZE = {308, 316}, WIDE_SIZE = {466, 208};
        msg.size = !HasBoxes() ? Coord2f{0, 0} : msg.limit.y > msg.limit.x ? TALL_SIZE : WIDE_SIZE;
    }
    void OnSize(const FrameMsgSize & msg) override;

    GmScreenQuadrant m_quadrant = {};
};

// The first row has boxes 0 to 2, with 0 in the middle, or boxes 4 and 5. The second row has box 3. For a high panel,
// rows are columns.
void CScorePanel::OnSize(const FrameMsgSize & msg) {
    const bool isTall = msg.size.y > msg.size.x,
               startsAtFarEdge = isTall ? m_quadrant.isRight : m_quadrant.isUpper;
    const f32 boxLength = isTall ? BOX_HEIGHT : BOX_WIDTH, boxThickness = isTall ? BOX_WIDTH : BOX_HEIGHT;
    const f32 centre = (isTall ? msg.size.y : msg.size.x) / 2,
              panelThickness = isTall ? msg.size.x : msg.size.y;
    const f32 firstRow = startsAtFarEdge ? panelThickness - boxThickness : 0,
              secondRow = firstRow + (startsAtFarEdge ? -boxThickness - GAP : boxThickness + GAP);
    const f32 start = centre - 1.5f * boxLength - GAP, step = boxLength + GAP;
    const f32 positions[SCORE_DISPLAYS] = {
        start + step,    start, start + 2 * step, centre - boxLength / 2, centre - boxLength - GAP / 2,
        centre + GAP / 2};
    for (u32 display = 0; display < SCORE_DISPLAYS; ++display) {
        const FrameId box = Child(display);
        if (!box) continue;
        constexpr u32 SECOND_ROW_BOX = 3;
        const f32 rowPosition = display == SECOND_ROW_BOX ? secondRow : firstRow;
        const f32 height = FrameCalcSize(box, {BOX_WIDTH, BOX_HEIGHT}).y;
        const Coord2f position =
            isTall ? Coord2f{rowPosition, positions[display]} : Coord2f{positions[display], rowPosition};
        FrameSetRect(box, {position.x, position.y + BOX_HEIGHT - height}, {BOX_WIDTH, height});
    }
}

}  // namespace

void GmScoreBoxProc(const FrameMsg & msg) { UiCtlInstanceProc<CScorePanel>(msg); }
