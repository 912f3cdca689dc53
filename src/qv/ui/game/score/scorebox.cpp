// The scores of the mission that runs: up to six boxes, which the server fills. They stand in two rows, or in two columns
// where the place for them is taller than wide, and begin at the nearer edge of the screen.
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

std::u16string Copy(const CodedChar * text) {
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
    static constexpr f32 ICON = 52;

    void OnCreate(FrameParam param) override {
        FrameIgnoreMouse(Id());
        Handle<ScoreDisplayChanged>(&CScoreBox::OnDisplay);
        if (VERIFY(param.Is<ScoreDisplayChanged>())) Show(*param.As<ScoreDisplayChanged>(), false);
    }
    void OnDisplay(const ScoreDisplayChanged & changed) { Show(changed, true); }
    void OnTimer(const FrameMsgTimer &) override { ShowTimer(); }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;

    void Show(const ScoreDisplayChanged & changed, bool isHeard);
    void ShowValue(const ScoreDisplay & display, bool isHeard);
    void ShowIcon(u32 icon, u32 team);
    void ShowTimer();
    FrameId Text(u32 code, const CodedChar * text, u32 color, u32 style);
    FrameId Words() const { return Child(CHILD_VALUE) ? Child(CHILD_VALUE) : Child(CHILD_TIMER); }
    f32 IconWidth() const { return Child(CHILD_ICON) ? ICON : 0; }
    Coord2f WordsSize(f32 boxWidth) const;
    Coord2f RowSize(f32 boxWidth) const;

    u32 m_display = SCORE_DISPLAYS;
    u32 m_frameClass = 0;  // its place among the frame's classes
    std::u16string m_value;
};

void CScoreBox::Show(const ScoreDisplayChanged & changed, bool isHeard) {
    constexpr u32 WHITE = 0xFFFFFFFF;
    const ScoreDisplay & display = *changed.record;
    m_display = changed.display;
    const bool isFramed = display.flags & SCORE_DISPLAY_FRAMED;
    if (isFramed && !m_frameClass) m_frameClass = FrameSubclass(Id(), UiCtlTipProc);
    if (!isFramed && m_frameClass) FrameUnsubclass(Id(), std::exchange(m_frameClass, 0));
    FrameKillTimer(Id(), 0);
    if (display.flags & SCORE_DISPLAY_TIMER) {
        Text(CHILD_TIMER, nullptr, WHITE, CONST_STYLE_HEADER_2);
        ShowTimer();
    } else {
        DestroyChild(CHILD_TIMER);
    }
    ShowValue(display, isHeard);
    ShowIcon(display.icon, display.team);
    if (HasText(display.caption))
        Text(CHILD_CAPTION, display.caption, display.captionColor, CONST_STYLE_HEADER_2);
    else
        DestroyChild(CHILD_CAPTION);
    FrameRelayout(Id());
}

FrameId CScoreBox::Text(u32 code, const CodedChar * text, u32 color, u32 style) {
    FrameId child = Child(code);
    if (!child) child = FrameCreate(Id(), FRAME_STYLE_SIZED | CTLTEXT_STYLE_CENTRE, code, CtlTextProc);
    FrameSetTextStyle(child, style);
    CtlTextSetTextFlags(child, GR_FONT_OUTLINE);
    CtlTextSetColor(child, color);
    if (text) CtlTextSetCodedText(child, text);
    return child;
}

void CScoreBox::ShowTimer() {
    constexpr f32 STEP = 0.5f;
    constexpr u32 MS = 1000;
    CtlTextSetCodedText(Child(CHILD_TIMER),
                        ConstTimeFormatDuration(MissionCliScoreGetTimerMs(m_display) / MS));
    FrameSetTimer(Id(), 0, STEP);
}

// A value that has changed bursts into light.
void CScoreBox::ShowValue(const ScoreDisplay & display, bool isHeard) {
    const std::u16string value = Copy(display.value);
    const bool isOther = std::exchange(m_value, value) != value;
    if (!HasText(display.value)) return DestroyChild(CHILD_VALUE);
    const FrameId text = Text(CHILD_VALUE, display.value, display.valueColor,
                              display.flags & SCORE_DISPLAY_LARGE ? CONST_STYLE_BANNER : CONST_STYLE_BODY);
    if (!isOther || !isHeard) return;
    const f32 size = 2 * FrameGetFontHeight(text);
    DestroyChild(CHILD_BURST);
    FrameSetDepth(FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_BURST, CompassQuestEffectProc, &size),
                  1);
}

void CScoreBox::ShowIcon(u32 icon, u32 team) {
    constexpr u32 FIRST_GAP = 11, EXTRA[] = {14, 16, 17};  // the rest of the cells are empty
    if (icon >= FIRST_GAP && !std::ranges::count(EXTRA, icon)) return DestroyChild(CHILD_ICON);
    UiArtList all(SCORE_ART_ICONS);
    all.Open();
    FrameUvRect texels;
    const HandleOwner<HGrTexture> texture(FrameImageListCopyToTexture(all.Get(), icon, &texels));
    all.Close();
    if (!texture) return DestroyChild(CHILD_ICON);
    if (team) GrTextureAdjustColor(texture, ConstColorGetTeamShift(team));
    const HandleOwner<HGrMaterial> material(
        FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED));
    if (!Child(CHILD_ICON)) FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_ICON, CtlImgProc);
    CtlImgSetImage(Child(CHILD_ICON), {material, {ICON, ICON}, texels});
}

// The caption; below it the value or the time, and the icon beside that.
Coord2f CScoreBox::WordsSize(f32 boxWidth) const {
    const f32 limit = boxWidth > 0 ? std::max(boxWidth - IconWidth(), 1.0f) : 0;  // 0: unlimited
    return Words() ? FrameCalcSize(Words(), {limit, 0}) : Coord2f{0, 0};
}
Coord2f CScoreBox::RowSize(f32 boxWidth) const {
    const Coord2f words = WordsSize(boxWidth);
    return {words.x + IconWidth(), std::max(words.y, IconWidth())};
}

constexpr f32 CAPTION_GAP = 4;

void CScoreBox::OnMeasure(FrameMsgMeasure & msg) {
    const FrameId caption = Child(CHILD_CAPTION);
    const Coord2f row = RowSize(msg.limit.x),
                  head = caption ? FrameCalcSize(caption, {msg.limit.x, 0}) : Coord2f{0, 0};
    msg.size = {std::max(msg.limit.x, std::max(row.x, head.x)),
                row.y + head.y + (caption && row.y > 0 ? CAPTION_GAP : 0)};
}

void CScoreBox::OnSize(const FrameMsgSize & msg) {
    f32 top = msg.size.y;
    if (const FrameId caption = Child(CHILD_CAPTION)) {
        const f32 height = FrameCalcSize(caption, {msg.size.x, 0}).y;
        FrameSetRect(caption, {0, top - height}, {msg.size.x, height});
        top -= height + CAPTION_GAP;
    }
    const Coord2f row = RowSize(msg.size.x);
    f32 x = (msg.size.x - row.x) / 2;
    for (const FrameId part : {Words(), Child(CHILD_ICON)}) {
        if (!part) continue;
        const Coord2f size = part == Child(CHILD_ICON) ? Coord2f{ICON, ICON} : WordsSize(msg.size.x);
        const Coord2f at = {x, top - (row.y + size.y) / 2};
        FrameSetRect(part, at, size);
        if (part == Child(CHILD_VALUE) && Child(CHILD_BURST)) FrameSetRect(Child(CHILD_BURST), at, size);
        x += size.x;
    }
}

// --- all boxes

class CScorePanel final : public UiCtlInstance {
    static constexpr f32 WIDTH = 150, HEIGHT = 100, GAP = 8;

    void OnCreate(FrameParam) override {
        FrameIgnoreMouse(Id());
        Listen<ScoreDisplayChanged>(&CScorePanel::OnDisplay);
        Listen<ScoreDisplayRemoved>(&CScorePanel::OnRemoved);
    }
    void OnDisplay(const ScoreDisplayChanged & changed) {
        if (const FrameId box = Child(changed.display)) return FrameSend(box, changed);
        FrameCreate(Id(), FRAME_STYLE_SIZED, changed.display, UiCtlInstanceProc<CScoreBox>, &changed);
    }
    void OnRemoved(const ScoreDisplayRemoved & removed) { DestroyChild(removed.display); }
    bool HasBoxes() const {
        for (u32 display = 0; display < SCORE_DISPLAYS; ++display)
            if (Child(display)) return true;
        return false;
    }
    void OnMoved(const FrameMsgMoved &) override {
        const GmScreenQuadrant side = GmGetScreenQuadrant(Id());
        if (side.isRight == m_side.isRight && side.isUpper == m_side.isUpper) return;
        m_side = side;
        FrameInvalidateLayout(Id());
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr Coord2f TALL = {308, 316}, WIDE = {466, 208};
        msg.size = !HasBoxes() ? Coord2f{0, 0} : msg.limit.y > msg.limit.x ? TALL : WIDE;
    }
    void OnSize(const FrameMsgSize & msg) override;

    GmScreenQuadrant m_side = {};
};

// Three in the first line, then one in the middle of the second; or two, in the first.
void CScorePanel::OnSize(const FrameMsgSize & msg) {
    const bool isTall = msg.size.y > msg.size.x, isFar = isTall ? m_side.isRight : m_side.isUpper;
    const f32 cell = isTall ? HEIGHT : WIDTH, thick = isTall ? WIDTH : HEIGHT;
    const f32 middle = (isTall ? msg.size.y : msg.size.x) / 2, room = isTall ? msg.size.x : msg.size.y;
    const f32 first = isFar ? room - thick : 0, second = first + (isFar ? -thick - GAP : thick + GAP);
    const f32 begin = middle - 1.5f * cell - GAP, step = cell + GAP;
    const f32 along[SCORE_DISPLAYS] = {
        begin + step, begin, begin + 2 * step, middle - cell / 2, middle - cell - GAP / 2, middle + GAP / 2};
    for (u32 display = 0; display < SCORE_DISPLAYS; ++display) {
        const FrameId box = Child(display);
        if (!box) continue;
        constexpr u32 ALONE = 3;
        const f32 across = display == ALONE ? second : first;
        const f32 height = FrameCalcSize(box, {WIDTH, HEIGHT}).y;
        const Coord2f at = isTall ? Coord2f{across, along[display]} : Coord2f{along[display], across};
        FrameSetRect(box, {at.x, at.y + HEIGHT - height}, {WIDTH, height});
    }
}

}  // namespace

void GmScoreBoxProc(const FrameMsg & msg) { UiCtlInstanceProc<CScorePanel>(msg); }
