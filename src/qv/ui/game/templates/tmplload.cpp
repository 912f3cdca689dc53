// Loads a template for a character.
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/templates/tmplbrowser.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/templates/tmplsummary.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
#include <string>

namespace {

class CLoad final : public CTmplBrowser {
    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;

    void OnSelectionChanged(const TmplSelection & selection) override {
        TmplSummarySetTemplate(Child(CHILD_SUMMARY),
                               selection.kind == TmplSelection::TEMPLATE ? selection.id : 0);
    }
    bool ValidateInput() override;
    void RunAction() override;
    void OnMembersLocked() { RefreshButtons(); }
    void OnHeroLeft(const HeroDeactivated & event);

    TemplateType m_type = TEMPLATE_NONE;
    u32 m_agent = 0;
    std::u16string m_agentName;  // the character's name, coded
};

}  // namespace

void TmplLoadProc(const FrameMsg & msg) { UiCtlInstanceProc<CLoad>(msg); }

void CLoad::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LOAD{50491};
    if (!VERIFY(param.Is<TemplateLoad>())) return;
    const auto & params = *param.As<TemplateLoad>();
    m_type = static_cast<TemplateType>(params.type);
    m_agent = params.agent;
    if (!VERIFY(m_type < TEMPLATE_NONE && m_agent)) return;
    if (const CodedChar * name = CharCliAgentGetName(m_agent))
        m_agentName = reinterpret_cast<const char16_t *>(name);
    CreateBrowser(m_type, TEXT_LOAD);
    HandleChild<ListActivated>(CHILD_LIST, &CLoad::PressDefaultButton);
    FrameCreate(Id(), TMPL_SUMMARY_CODE, CHILD_SUMMARY, TmplSummaryProc);
    TmplListSetAgent(GetList(), m_agent);
    TmplSummarySetAgent(Child(CHILD_SUMMARY), m_agent);
    Listen<HeroDeactivated>(&CLoad::OnHeroLeft);
    Listen<PartyMembersLocked>(&CLoad::OnMembersLocked);
    RefreshButtons();
}

bool CLoad::ValidateInput() {
    const TmplSelection selection = TmplListGetSelection(GetList());
    TemplateBuild build;
    const FrameId button = Child(CHILD_ACTION);
    FrameClearTip(button);
    if (!m_agent || selection.kind != TmplSelection::TEMPLATE ||
        AcctCliTemplateGet(selection.id, &build) != TEMPLATE_DONE)
        return false;
    const TmplCheckResult checkResult = TmplCheckBuild(m_agent, build);
    UiTipSet(button, TmplGetProblemText(m_agent, checkResult));
    return !checkResult.problemFlags && !(m_type == TEMPLATE_SKILLS && PartyCliIsMembershipLocked());
}

// Checks the template again: it may have changed since it was selected.
void CLoad::RunAction() {
    constexpr TextId TEXT_SUCCESS{50524}, TEXT_BAD_CODE{54096}, TEXT_BAD_FILE{54097}, TEXT_FAILED{54098};
    const u32 id = TmplListGetSelection(GetList()).id;
    const std::u16string name = AcctCliTemplateGetName(id);
    TemplateBuild build;
    const TemplateResult result = AcctCliTemplateGet(id, &build);
    const bool isApplied = result == TEMPLATE_DONE && TmplApplyBuild(m_agent, build);
    const TextId text = isApplied                     ? TEXT_SUCCESS
                        : result == TEMPLATE_BAD_CODE ? TEXT_BAD_CODE
                        : result == TEMPLATE_BAD_FILE ? TEXT_BAD_FILE
                                                      : TEXT_FAILED;
    CommPostCodedText(
        CHAT_NOTICE,
        TextEncode(text, {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_agentName.c_str())},
                          {TEXT_CODED2, TmplGetTypeName(m_type)},
                          {TEXT_CODED3, GmEscapeMarkup(name.c_str())}}));
    DestroyWindow();
}

void CLoad::OnHeroLeft(const HeroDeactivated & event) {
    constexpr TextId TEXT_HERO_LEFT{54099};
    if (event.agent != m_agent) return;
    m_agent = 0;
    ShowNotice(TextEncode(TEXT_HERO_LEFT,
                          {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_agentName.c_str())}}));
    TmplListSetAgent(GetList(), 0);
    TmplSummarySetAgent(Child(CHILD_SUMMARY), 0);
    RefreshButtons();
}

void CLoad::OnSize(const FrameMsgSize & msg) {
    GmDockLayout layout(msg);
    LayOutButtons(layout);
    LayOutSummaryAndList(layout, msg);
}
