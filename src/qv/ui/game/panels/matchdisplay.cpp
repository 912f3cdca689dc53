// The introduction of the teams before a match: a card per team, in a circle around the middle of the screen.
#include "engine/controls/ctltext.h"
#include "qv/const/constcolor.h"
#include "qv/const/constmission.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliteam.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlpanel.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/game/panels/gmpanels.h"
#include "qv/ui/uiapi.h"
#include <algorithm>
#include <cmath>
#include <vector>

namespace {

struct TeamCard {  // createParam of CMatchCard
    u32 team;
    f32 delaySeconds;  // until the card fades in
};

class CMatchCard final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

private:
    enum ChildCode : u32 {
        CHILD_NAME,
        CHILD_TERRITORY,
        CHILD_RANK,
        CHILD_EMBLEM,
    };
    enum TimerCode : u32 {
        TIMER_SHOW,
        TIMER_HIDE,
    };

    void OnCreate(FrameParam param) override;
    void AddText(u32 childCode, u32 textStyle, const CodedChar * text, u32 styles = 0);
    void CreateEmblem(u32 party);
    void OnTime(const FrameMsgTime &) override {
        GmDollSetAlpha(Child(CHILD_EMBLEM), FrameGetOpacity(Id()));  // dolls do not inherit it
    }
    void OnTimer(const FrameMsgTimer & timer) override {
        constexpr f32 FADE_IN_SECONDS = 1, HOLD_SECONDS = 10, FADE_OUT_SECONDS = 0.5f;
        if (timer.code == TIMER_HIDE)
            return FrameFadeOpacity(Id(), 1, 0, FADE_OUT_SECONDS, FRAME_FADE_DESTROY);
        FrameFadeOpacity(Id(), 0, 1, FADE_IN_SECONDS);
        FrameSetTimer(Id(), TIMER_HIDE, HOLD_SECONDS);
    }
    void OnInsets(FrameMsgInsets & msg) override {
        if (CallBaseProc()) msg.insets = {PADDING, PADDING, PADDING, PADDING};
    }
    void OnMeasure(FrameMsgMeasure & msg) override;
    void OnSize(const FrameMsgSize & msg) override;
    f32 GetTextHeight(u32 childCode, f32 width) const;

    static constexpr u32 TEXT_CHILDREN[] = {CHILD_NAME, CHILD_TERRITORY, CHILD_RANK};  // from top to bottom
    static constexpr f32 PADDING = 6, EMBLEM_SIZE = 96, SPACING = 4;
};

void CMatchCard::OnCreate(FrameParam param) {
    constexpr TextId TEXT_RANK{531}, TEXT_TOURNAMENT_RANK{61746}, TEXT_NO_RANK{537};
    constexpr u32 DEFAULT_RATING = 1000;
    if (!VERIFY(param.Is<TeamCard>())) return;
    const TeamCard & card = *param.As<TeamCard>();
    const u32 party = MissionCliGetTeamPartyId(card.team);
    FrameIgnoreMouse(Id());
    AddText(CHILD_NAME, CONST_STYLE_HEADER_2, MissionCliGetTeamPartyName(party));
    AddText(CHILD_TERRITORY, CONST_STYLE_HEADER_1,
            TextEncode(UiTerritoryGetTextId(MissionCliGetPartyKind(party))), CTLTEXT_STYLE_SINGLE_LINE);
    const u32 rank = MissionCliGetTeamPartyRank(party), rating = MissionCliGetPartyRating(party);
    const bool isTournament = MissionCliGetMapType() == MISSION_TYPE_TOURNAMENT;
    AddText(CHILD_RANK, CONST_STYLE_BODY,
            TextEncode(isTournament ? TEXT_TOURNAMENT_RANK : TEXT_RANK,
                       {{TEXT_CODED1,
                         rank ? TextEncode(TEXT_NUMBER, {{TEXT_NUM1, rank}}) : TextEncode(TEXT_NO_RANK)},
                        {TEXT_NUM1, rating ? rating : DEFAULT_RATING}}));
    CreateEmblem(party);
    FrameSetOpacity(Id(), 0);
    FrameSubscribe<FrameMsgTime>(Id());
    FrameSetTimer(Id(), TIMER_SHOW, card.delaySeconds);
}

// The team's cape, as its members wear it.
void CMatchCard::CreateEmblem(u32 party) {
    const u32 teamColor = MissionCliGetPartyTeamColor(party);
    const FrameId emblem =
        FrameCreate(Id(), DOLL_STYLE_BACKGROUND | DOLL_STYLE_FADING_BACKGROUND | DOLL_STYLE_SAME_HEIGHT,
                    CHILD_EMBLEM, GmDollProc);
    FrameSubclass(emblem, UiCtlPanelSkinProc, UI_PANEL_RIM);
    FrameIgnoreMouse(emblem);
    GmDollSetHiddenParts(emblem, ~(1u << CPS_PART_CAPE));
    GmDollSetBackgroundColor(emblem, ConstColorGetTeamColor(teamColor), DOLL_IMMEDIATE);
    GmDollSetTabard(emblem, MissionCliGetPartyTabard(party));
    GmDollSetTeamColor(emblem, teamColor);
    GmDollSetView(emblem, DOLL_VIEW_BACK, DOLL_IMMEDIATE);
    GmDollSetAlpha(emblem, 0);
}

void CMatchCard::AddText(u32 childCode, u32 textStyle, const CodedChar * text, u32 styles) {
    const FrameId child = FrameCreate(Id(), styles | FRAME_STYLE_SIZED, childCode, CtlTextProc, text);
    FrameSetTextStyle(child, textStyle);
}

f32 CMatchCard::GetTextHeight(u32 childCode, f32 width) const {
    const f32 minHeight = childCode == CHILD_NAME ? 2 * FrameGetFontHeight(Child(childCode)) : 0;
    return std::max(FrameCalcSize(Child(childCode), {width, 0}).y, minHeight);
}

// The card is as high as the emblem, unless large fonts need more.
void CMatchCard::OnMeasure(FrameMsgMeasure & msg) {
    constexpr f32 WIDTH = 300 - 2 * PADDING;
    f32 height = -SPACING;
    for (const u32 childCode : TEXT_CHILDREN)
        height += GetTextHeight(childCode, WIDTH - EMBLEM_SIZE - SPACING) + SPACING;
    msg.size = {WIDTH, std::max(height, EMBLEM_SIZE)};
}

void CMatchCard::OnSize(const FrameMsgSize & msg) {
    FrameSetRect(Child(CHILD_EMBLEM), {0, (msg.size.y - EMBLEM_SIZE) / 2}, {EMBLEM_SIZE, EMBLEM_SIZE});
    f32 y = msg.size.y;
    const f32 left = EMBLEM_SIZE + SPACING, width = std::max(msg.size.x - left, 1.0f);
    for (const u32 childCode : TEXT_CHILDREN) {
        const f32 height = GetTextHeight(childCode, width);
        FrameSetRect(Child(childCode), {left, y - height}, {width, height});
        y -= height + SPACING;
    }
}

// --- circle of cards

class CMatchDisplay final : public UiCtlInstance {
    void OnCreate(FrameParam) override;
    void OnNotify(const FrameNotifyMsg & notify) override {
        constexpr f32 FADE_SECONDS = 0;  // destroys this frame only after the notification
        if (!notify.Is<ChildDestroying>()) return;
        m_cards[notify.childCode] = FRAME_NONE;  // the other cards keep their positions
        if (std::ranges::count(m_cards, FRAME_NONE) == std::ssize(m_cards))
            FrameFadeOpacity(Id(), 0, 0, FADE_SECONDS, FRAME_FADE_DESTROY);
    }
    void OnSize(const FrameMsgSize & msg) override;

    std::vector<FrameId> m_cards;  // clockwise from the top
};

void CMatchDisplay::OnCreate(FrameParam) {
    constexpr f32 FIRST_DELAY_SECONDS = 2, DELAY_STEP_SECONDS = 0.2f;
    FrameIgnoreMouse(Id());
    u32 teamCount = 0;
    const u32 * const teams = MissionCliGetTeams(&teamCount);
    std::vector<TeamCard> cards;
    for (u32 i = 0; i < teamCount; ++i) cards.push_back({teams[i], FIRST_DELAY_SECONDS});
    // Teams without a rank have rank 0: the subtraction wraps, and puts them last.
    std::ranges::stable_sort(cards, {}, [](const TeamCard & card) {
        return MissionCliGetTeamPartyRank(MissionCliGetTeamPartyId(card.team)) - 1;
    });
    for (u32 i = 0; i < teamCount; ++i) {
        if (teamCount > 2) cards[i].delaySeconds += DELAY_STEP_SECONDS * static_cast<f32>(i);
        m_cards.push_back(
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, i, UiCtlInstanceProc<CMatchCard>, &cards[i]));
    }
}

void CMatchDisplay::OnSize(const FrameMsgSize & msg) {
    constexpr f32 TWO_PI = 6.2831853f;
    const usize cardCount = m_cards.size();
    const f32 radius = cardCount <= 2 ? 100.0f : cardCount <= 4 ? 200.0f : 240.0f;
    for (usize i = 0; i < cardCount; ++i) {
        if (!m_cards[i]) continue;
        const Coord2f size = FrameCalcSize(m_cards[i], msg.size);
        const f32 angle = TWO_PI * static_cast<f32>(i) / static_cast<f32>(cardCount);
        FrameSetRect(m_cards[i],
                     {msg.size.x / 2 + radius * std::sin(angle) - size.x / 2,
                      msg.size.y / 2 + radius * std::cos(angle) - size.y / 2},
                     size);
    }
}

}  // namespace

void MatchDisplayStart(FrameId view, u32 childCode) {
    const u32 type = MissionCliGetMapType();
    const bool isMatch = type == MISSION_TYPE_MATCH || type == MISSION_TYPE_MATCH_OF_PARTIES ||
                         type == MISSION_TYPE_TOURNAMENT;
    const bool isInMission = MissionCliGetMap() == MISSION_MAP_GAME;
    if (isInMission && isMatch && MissionCliGetTeamCount() >= 2)
        FrameCreate(view, FRAME_STYLE_FILL_PARENT | FRAME_STYLE_POPUP, childCode,
                    UiCtlInstanceProc<CMatchDisplay>);
}
