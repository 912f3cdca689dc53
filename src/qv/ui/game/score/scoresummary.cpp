// How it stands: a number for each of two teams in its colour, or one line for all.
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/constcolor.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscliscore.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string>

namespace {

class CScoreSummary final : public UiCtlInstance {
public:
    void Show(const ScoreSummary & summary, bool isHeard);

private:
    enum ChildCode : u32 {
        CHILD_TEXT_A,
        CHILD_TEXT_B,
        CHILD_BURST_A,
        CHILD_BURST_B,
        CHILD_TEXT,  // for all
    };
    static constexpr u32 SIDES = 2;

    void OnCreate(FrameParam param) override {
        FrameIgnoreMouse(Id());
        if (VERIFY(param.Is<ScoreSummary>())) Show(*param.As<ScoreSummary>(), false);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {msg.limit.x, HeightOf(CHILD_TEXT, msg.limit.x) + PairHeight(msg.limit.x)};
    }
    void OnSize(const FrameMsgSize & msg) override;

    void ShowText(u32 code, const CodedChar * text, u32 styles, u32 textStyle, u32 color);
    void Burst(u32 side);
    f32 HeightOf(u32 code, f32 width) const {
        return Child(code) ? FrameCalcSize(Child(code), {std::max(width, 1.0f), 0}).y : 0;
    }
    f32 PairHeight(f32 width) const {
        return std::max(HeightOf(CHILD_TEXT_A, width / 2), HeightOf(CHILD_TEXT_B, width / 2));
    }

    std::u16string m_texts[SIDES];
};

void CScoreSummary::ShowText(u32 code, const CodedChar * text, u32 styles, u32 textStyle, u32 color) {
    FrameId child = Child(code);
    if (!child) {
        child = FrameCreate(Id(), FRAME_STYLE_SIZED | styles, code, CtlTextProc);
        FrameSetTextStyle(child, textStyle);
        CtlTextSetTextFlags(child, GR_FONT_OUTLINE);
    }
    if (color) CtlTextSetColor(child, color);
    if (text) CtlTextSetCodedText(child, text);
}

void CScoreSummary::Show(const ScoreSummary & summary, bool isHeard) {
    constexpr u32 WHITE = 0xFFFFFFFF;
    const bool isPair = summary.teamA || summary.teamB;
    for (const u32 code : {CHILD_TEXT_A, CHILD_TEXT_B, CHILD_TEXT})
        if ((code == CHILD_TEXT) == isPair) DestroyChild(code);
    if (!isPair)
        return ShowText(CHILD_TEXT, summary.textA, CTLTEXT_STYLE_CENTRE, CONST_STYLE_HEADER_2, WHITE);
    const struct {
        u32 team;
        const CodedChar * text;
        u32 styles;
    } SIDE[SIDES] = {{summary.teamA, summary.textA, 0}, {summary.teamB, summary.textB, CTLTEXT_STYLE_RIGHT}};
    for (u32 side = 0; side < SIDES; ++side) {
        const auto & it = SIDE[side];
        ShowText(CHILD_TEXT_A + side, it.text, it.styles | CTLTEXT_STYLE_MIDDLE, CONST_STYLE_BANNER,
                 it.team ? ConstColorGetTeamColorLight(it.team) : 0);
        if (!it.text) continue;
        const std::u16string text(reinterpret_cast<const char16_t *>(it.text), TextCodedLen(it.text));
        const std::u16string before = std::exchange(m_texts[side], text);
        if (isHeard && !before.empty() && before != text) Burst(side);
    }
}

// Where the number stands, near the outer edge.
void CScoreSummary::Burst(u32 side) {
    constexpr f32 LEAST = 24, INSIDE = 12;
    const FrameGeometry text = FrameGetGeometry(Child(CHILD_TEXT_A + side));
    const f32 size = 2 * std::max(LEAST, text.size.y);
    const u32 code = CHILD_BURST_A + side;
    DestroyChild(code);
    const FrameId burst = FrameCreate(Id(), 0, code, CompassQuestEffectProc, &size);
    FrameSetRect(burst,
                 {side ? text.position.x + text.size.x - INSIDE : text.position.x + INSIDE,
                  text.position.y + text.size.y / 2},
                 {1, 1});
}

void CScoreSummary::OnSize(const FrameMsgSize & msg) {
    const f32 width = msg.size.x, one = HeightOf(CHILD_TEXT, width), pair = PairHeight(width);
    if (Child(CHILD_TEXT)) FrameSetRect(Child(CHILD_TEXT), {0, 0}, {width, one});
    for (u32 side = 0; side < SIDES; ++side)
        if (const FrameId text = Child(CHILD_TEXT_A + side))
            FrameSetRect(text, {width / 2 * static_cast<f32>(side), one}, {width / 2, pair});
}

}  // namespace

void ScoreSummaryProc(const FrameMsg & msg) { UiCtlInstanceProc<CScoreSummary>(msg); }
void GmScoreSummaryShow(FrameId window, const ScoreSummary & summary) {
    CtlCall(window, &CScoreSummary::Show, summary, true);
}
