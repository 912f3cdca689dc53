// The score summary: a number in the team's colour for each of two teams, or a single line.
#include "engine/controls/ctltext.h"
#include "engine/gr/fnt/grfont.h"
#include "qv/const/constcolor.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscliscore.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/compass/compass.h"
#include "qv/ui/game/score/gmscore.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>
#include <string>

namespace {

class CScoreSummary final : public UiCtlInstance {
public:
    enum ChangeEffect : bool {
        WITHOUT_EFFECT,
        WITH_EFFECT
    };
    void Refresh(const ScoreSummary & summary, ChangeEffect effect);

private:
    enum ChildCode : u32 {
        CHILD_TEXT_A,
        CHILD_TEXT_B,
        CHILD_BURST_A,
        CHILD_BURST_B,
        CHILD_TEXT,  // used instead of the team texts
    };
    static constexpr u32 TEAMS = 2;

    void OnCreate(FrameParam param) override {
        FrameIgnoreMouse(Id());
        if (VERIFY(param.Is<ScoreSummary>())) Refresh(*param.As<ScoreSummary>(), WITHOUT_EFFECT);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {msg.limit.x, CalcTextHeight(CHILD_TEXT, msg.limit.x) + CalcTeamsHeight(msg.limit.x)};
    }
    void OnSize(const FrameMsgSize & msg) override;

    void SetChildText(u32 childCode, const CodedChar * text, u32 frameStyles, u32 textStyle, u32 color);
    void PlayChangeEffect(u32 teamIndex);
    f32 CalcTextHeight(u32 childCode, f32 width) const {
        return Child(childCode) ? FrameCalcSize(Child(childCode), {std::max(width, 1.0f), 0}).y : 0;
    }
    f32 CalcTeamsHeight(f32 width) const {
        return std::max(CalcTextHeight(CHILD_TEXT_A, width / 2), CalcTextHeight(CHILD_TEXT_B, width / 2));
    }

    std::u16string m_texts[TEAMS];
};

void CScoreSummary::SetChildText(u32 childCode, const CodedChar * text, u32 frameStyles, u32 textStyle,
                                 u32 color) {
    FrameId child = Child(childCode);
    if (!child) {
        child = FrameCreate(Id(), FRAME_STYLE_SIZED | frameStyles, childCode, CtlTextProc);
        FrameSetTextStyle(child, textStyle);
        CtlTextSetTextFlags(child, GR_FONT_OUTLINE);
    }
    if (color) CtlTextSetColor(child, color);
    if (text) CtlTextSetCodedText(child, text);
}

void CScoreSummary::Refresh(const ScoreSummary & summary, ChangeEffect effect) {
    const bool hasTeams = summary.teamA || summary.teamB;
    for (const u32 childCode : {CHILD_TEXT_A, CHILD_TEXT_B, CHILD_TEXT})
        if ((childCode == CHILD_TEXT) == hasTeams) DestroyChild(childCode);
    if (!hasTeams)
        return SetChildText(CHILD_TEXT, summary.textA, CTLTEXT_STYLE_CENTRE, CONST_STYLE_HEADER_2, UI_WHITE);
    const struct {
        u32 team;
        const CodedChar * text;
        u32 frameStyles;
    } TEAM_TEXTS[TEAMS] = {{summary.teamA, summary.textA, 0},
                           {summary.teamB, summary.textB, CTLTEXT_STYLE_RIGHT}};
    for (u32 teamIndex = 0; teamIndex < TEAMS; ++teamIndex) {
        const auto & teamText = TEAM_TEXTS[teamIndex];
        SetChildText(CHILD_TEXT_A + teamIndex, teamText.text, teamText.frameStyles | CTLTEXT_STYLE_MIDDLE,
                     CONST_STYLE_BANNER, teamText.team ? ConstColorGetTeamColorLight(teamText.team) : 0);
        if (!teamText.text) continue;
        const std::u16string text(reinterpret_cast<const char16_t *>(teamText.text),
                                  TextCodedLen(teamText.text));
        const std::u16string previousText = std::exchange(m_texts[teamIndex], text);
        if (effect == WITH_EFFECT && !previousText.empty() && previousText != text)
            PlayChangeEffect(teamIndex);
    }
}

// Plays the effect at the number, which is near the outer edge.
void CScoreSummary::PlayChangeEffect(u32 teamIndex) {
    constexpr f32 MIN_SIZE = 24, EFFECT_INSET = 12;
    constexpr Coord2f CENTRE_DOT_SIZE = {1, 1};  // the effect spreads around its frame
    const FrameGeometry textGeometry = FrameGetGeometry(Child(CHILD_TEXT_A + teamIndex));
    const f32 size = 2 * std::max(MIN_SIZE, textGeometry.size.y);
    const u32 childCode = CHILD_BURST_A + teamIndex;
    DestroyChild(childCode);
    const FrameId burst = FrameCreate(Id(), FRAME_STYLE_NONE, childCode, CompassQuestEffectProc, &size);
    FrameSetRect(burst,
                 {teamIndex ? textGeometry.position.x + textGeometry.size.x - EFFECT_INSET
                            : textGeometry.position.x + EFFECT_INSET,
                  textGeometry.position.y + textGeometry.size.y / 2},
                 CENTRE_DOT_SIZE);
}

void CScoreSummary::OnSize(const FrameMsgSize & msg) {
    const f32 width = msg.size.x, textHeight = CalcTextHeight(CHILD_TEXT, width),
              teamsHeight = CalcTeamsHeight(width);
    if (Child(CHILD_TEXT)) FrameSetRect(Child(CHILD_TEXT), {0, 0}, {width, textHeight});
    for (u32 i = 0; i < TEAMS; ++i)
        if (const FrameId text = Child(CHILD_TEXT_A + i))
            FrameSetRect(text, {width / 2 * static_cast<f32>(i), textHeight}, {width / 2, teamsHeight});
}

}  // namespace

void ScoreSummaryProc(const FrameMsg & msg) { UiCtlInstanceProc<CScoreSummary>(msg); }
void GmScoreSummaryShow(FrameId window, const ScoreSummary & summary) {
    CtlCall(window, &CScoreSummary::Refresh, summary, CScoreSummary::WITH_EFFECT);
}
