// The character window: portrait and names, statistics, and pages for factions, titles and the account.
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>

namespace {

enum Page : i32 {
    PAGE_ACCOUNT,
    PAGE_FACTIONS,
    PAGE_TITLES,
};
i32 s_selectedPage = PAGE_FACTIONS;  // remembered for the next window

class CAttributes final : public UiCtlInstance {
    enum : u32 {
        CHILD_STATS,
        CHILD_PORTRAIT,
        CHILD_PAGES,
        CHILD_NAME,
        CHILD_PROFESSIONS,
    };

    void OnCreate(FrameParam) override;
    void AddPages();
    void RefreshProfessions();
    void OnProfessionsChanged(const ProfessionsChanged & changed) {
        if (changed.agent == CharCliAgentGetControlled()) RefreshProfessions();
    }
    void OnPageSelected(const PageSelected & selected) { s_selectedPage = selected.page; }
    void OnSize(const FrameMsgSize & msg) override;
};

void CAttributes::OnCreate(FrameParam) {
    constexpr u32 RELAYOUT = FRAME_STYLE_RELAYOUT_PARENT;
    const FrameId doll = FrameCreate(Id(), RELAYOUT | GM_AGENT_DOLL_BUTTON, CHILD_PORTRAIT, GmAgentDollProc);
    const char16_t * name = CharCliPlayerGetCharName(MissionCliGetPlayerId());
    GmAgentDollSetAgent(doll, CharCliAgentGetControlled());
    GmAgentDollSetPortraitView(doll, DOLL_VIEW_HEAD);
    GmAgentDollSetZoomView(doll, DOLL_VIEW_BODY);
    FrameSetTextStyle(FrameCreate(Id(), RELAYOUT | CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc,
                                  name ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}) : nullptr),
                      CONST_STYLE_HEADER_2);
    FrameSetTextStyle(FrameCreate(Id(), RELAYOUT | CTLTEXT_STYLE_SINGLE_LINE, CHILD_PROFESSIONS, CtlTextProc),
                      CONST_STYLE_HEADER_1);
    FrameCreate(Id(), RELAYOUT, CHILD_STATS, AttribStatsProc);
    AddPages();
    RefreshProfessions();
    HandleChild(CHILD_PAGES, &CAttributes::OnPageSelected);
    Listen<ProfessionsChanged>(&CAttributes::OnProfessionsChanged);
}

void CAttributes::AddPages() {
    constexpr TextId TEXT_FACTIONS{27539}, TEXT_TITLES{27540}, TEXT_ACCOUNT{61659};
    static constexpr CtlViewPage ACCOUNT_VIEW_PAGE = {.styles = FRAME_STYLE_NONE,
                                                      .proc = AttribAccountPageProc};
    const FrameId pages = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_PAGES, UiCtlPageProc);
    CtlPageAddPage(pages, TextEncode(TEXT_FACTIONS), FRAME_STYLE_NONE, PAGE_FACTIONS, AttribFactionsPageProc);
    CtlPageAddPage(pages, TextEncode(TEXT_TITLES), FRAME_STYLE_NONE, PAGE_TITLES, AttribTitlesPageProc);
    CtlPageAddPage(pages, TextEncode(TEXT_ACCOUNT), CTLVIEW_STYLE_SCROLL_RIGHT, PAGE_ACCOUNT, UiCtlViewProc,
                   &ACCOUNT_VIEW_PAGE);
    CtlPageSelectPage(pages, s_selectedPage);
}

void CAttributes::RefreshProfessions() {
    constexpr TextId TEXT_TWO_PROFESSIONS{767};  // %str1% / %str2%
    const u32 player = CharCliAgentGetControlled();
    const auto getProfessionName = [](u32 profession) -> const CodedChar * {
        return profession == PROFESSION_NONE || profession >= CHAR_PROFESSIONS
                   ? nullptr
                   : TextEncode(ConstCharGetProfessionName(profession));
    };
    const CodedChar * primary = getProfessionName(CharCliAgentGetProfessionPrimary(player));
    const CodedChar * secondary = getProfessionName(CharCliAgentGetProfessionSecondary(player));
    CtlTextSetCodedText(
        Child(CHILD_PROFESSIONS),
        secondary ? TextEncode(TEXT_TWO_PROFESSIONS, {{TEXT_CODED1, primary}, {TEXT_CODED2, secondary}})
                  : primary);
}

// Layout: the portrait with the names beside it, the statistics, the pages.
void CAttributes::OnSize(const FrameMsgSize & msg) {
    constexpr f32 PORTRAIT_SIZE = 52, PORTRAIT_SPACING = 10, TOP_PADDING = 8, LINE_SPACING = 6,
                  STATS_SPACING = 2, PAGES_SPACING = 4;
    const Coord2f size = msg.size;
    const f32 textX = PORTRAIT_SIZE + PORTRAIT_SPACING, width = std::max(size.x - textX, 1.0f);
    const f32 nameHeight = FrameCalcSize(Child(CHILD_NAME), {width, 0}).y;
    const f32 professionsHeight = FrameCalcSize(Child(CHILD_PROFESSIONS), {width, 0}).y;
    const f32 headerHeight =
        std::max(PORTRAIT_SIZE, TOP_PADDING + nameHeight + LINE_SPACING + professionsHeight);
    const f32 statsHeight = FrameCalcSize(Child(CHILD_STATS), {size.x, 0}).y;
    f32 y = size.y - TOP_PADDING - nameHeight;
    FrameSetRect(Child(CHILD_PORTRAIT), {0, size.y - PORTRAIT_SIZE}, {PORTRAIT_SIZE, PORTRAIT_SIZE});
    FrameSetRect(Child(CHILD_NAME), {textX, y}, {width, nameHeight});
    FrameSetRect(Child(CHILD_PROFESSIONS), {textX, y - LINE_SPACING - professionsHeight},
                 {width, professionsHeight});
    y = size.y - headerHeight - STATS_SPACING - statsHeight;
    FrameSetRect(Child(CHILD_STATS), {0, y}, {size.x, statsHeight});
    FrameSetRect(Child(CHILD_PAGES), {0, 0}, {size.x, std::max(y - PAGES_SPACING, 1.0f)});
}

}  // namespace

void AttributesProc(const FrameMsg & msg) { UiCtlInstanceProc<CAttributes>(msg); }
