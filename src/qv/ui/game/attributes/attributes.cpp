// The window about the player's character: who he is, how he stands with others, what he is known for.
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/consttext.h"
#include "qv/mission/mscli.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/game/hero/gmagentdoll.h"
#include "qv/ui/game/view/gmwindows.h"
#include <algorithm>

namespace {

enum Page : i32 {
    PAGE_ACCOUNT,
    PAGE_FACTIONS,
    PAGE_TITLES,
};
i32 s_page = PAGE_FACTIONS;  // where the player left the last window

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
    void ShowProfessions();
    void OnProfessions(const ProfessionsChanged & changed) {
        if (changed.agent == CharCliAgentGetControlled()) ShowProfessions();
    }
    void OnPage(const PageSelected & selected) { s_page = selected.page; }
    void OnSize(const FrameMsgSize & msg) override;
};

void CAttributes::OnCreate(FrameParam) {
    constexpr u32 LAID = FRAME_STYLE_RELAYOUT_PARENT;
    constexpr u32 WHOLE = 14;
    const FrameId doll = FrameCreate(Id(), LAID | GM_AGENT_DOLL_BUTTON, CHILD_PORTRAIT, GmAgentDollProc);
    const char16_t * name = CharCliPlayerGetCharName(MissionCliGetPlayerId());
    GmAgentDollSetAgent(doll, CharCliAgentGetControlled());
    GmAgentDollSetCamera(doll, 0, true);
    GmAgentDollSetView(doll, WHOLE);
    FrameSetTextStyle(FrameCreate(Id(), LAID | CTLTEXT_STYLE_SINGLE_LINE, CHILD_NAME, CtlTextProc,
                                  name ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}) : nullptr),
                      CONST_STYLE_HEADER_2);
    FrameSetTextStyle(FrameCreate(Id(), LAID | CTLTEXT_STYLE_SINGLE_LINE, CHILD_PROFESSIONS, CtlTextProc),
                      CONST_STYLE_HEADER_1);
    FrameCreate(Id(), LAID, CHILD_STATS, AttribStatsProc);
    AddPages();
    ShowProfessions();
    HandleChild(CHILD_PAGES, &CAttributes::OnPage);
    Listen<ProfessionsChanged>(&CAttributes::OnProfessions);
}

void CAttributes::AddPages() {
    constexpr TextId TEXT_FACTIONS{27539}, TEXT_TITLES{27540}, TEXT_ACCOUNT{61659};
    static constexpr CtlViewPage ACCOUNT = {0, AttribAccountPageProc};
    const FrameId pages = FrameCreate(Id(), 0, CHILD_PAGES, UiCtlPageProc);
    CtlPageAddPage(pages, TextEncode(TEXT_FACTIONS), 0, PAGE_FACTIONS, AttribFactionsPageProc);
    CtlPageAddPage(pages, TextEncode(TEXT_TITLES), 0, PAGE_TITLES, AttribTitlesPageProc);
    CtlPageAddPage(pages, TextEncode(TEXT_ACCOUNT), CTLVIEW_STYLE_SCROLL_RIGHT, PAGE_ACCOUNT, UiCtlViewProc,
                   &ACCOUNT);
    CtlPageSelectPage(pages, s_page);
}

void CAttributes::ShowProfessions() {
    constexpr TextId TEXT_BOTH{767};  // %str1% / %str2%
    const u32 own = CharCliAgentGetControlled();
    const auto nameOf = [](u32 profession) -> const CodedChar * {
        return profession == PROFESSION_NONE || profession >= CHAR_PROFESSIONS
                   ? nullptr
                   : TextEncode(ConstCharGetProfessionName(profession));
    };
    const CodedChar * primary = nameOf(CharCliAgentGetProfessionPrimary(own));
    const CodedChar * secondary = nameOf(CharCliAgentGetProfessionSecondary(own));
    CtlTextSetCodedText(Child(CHILD_PROFESSIONS),
                        secondary ? TextEncode(TEXT_BOTH, {{TEXT_CODED1, primary}, {TEXT_CODED2, secondary}})
                                  : primary);
}

// The portrait with the names beside it; what he has reached; the pages.
void CAttributes::OnSize(const FrameMsgSize & msg) {
    constexpr f32 PORTRAIT = 52, BESIDE = 10, ABOVE = 8, BETWEEN = 6, GAP = 2, GAP_PAGES = 4;
    const Coord2f all = msg.size;
    const f32 left = PORTRAIT + BESIDE, width = std::max(all.x - left, 1.0f);
    const f32 name = FrameCalcSize(Child(CHILD_NAME), {width, 0}).y;
    const f32 professions = FrameCalcSize(Child(CHILD_PROFESSIONS), {width, 0}).y;
    const f32 head = std::max(PORTRAIT, ABOVE + name + BETWEEN + professions);
    const f32 stats = FrameCalcSize(Child(CHILD_STATS), {all.x, 0}).y;
    f32 y = all.y - ABOVE - name;
    FrameSetRect(Child(CHILD_PORTRAIT), {0, all.y - PORTRAIT}, {PORTRAIT, PORTRAIT});
    FrameSetRect(Child(CHILD_NAME), {left, y}, {width, name});
    FrameSetRect(Child(CHILD_PROFESSIONS), {left, y - BETWEEN - professions}, {width, professions});
    y = all.y - head - GAP - stats;
    FrameSetRect(Child(CHILD_STATS), {0, y}, {all.x, stats});
    FrameSetRect(Child(CHILD_PAGES), {0, 0}, {all.x, std::max(y - GAP_PAGES, 1.0f)});
}

}  // namespace

void AttributesProc(const FrameMsg & msg) { UiCtlInstanceProc<CAttributes>(msg); }
