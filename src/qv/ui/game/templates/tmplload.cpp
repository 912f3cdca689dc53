// The templates that are there, one of which is loaded.
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/comm/comm.h"
#include "qv/party/pycli.h"
#include "qv/ui/game/controls/gmplace.h"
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

    void OnChosen(const TmplSelection & what) override {
        TmplSummarySetTemplate(Child(CHILD_SUMMARY), what.kind == TmplSelection::TEMPLATE ? what.id : 0);
    }
    bool CanAct() override;
    void Act() override;
    void OnLocked() { ShowButtons(); }
    void OnHeroLeft(const HeroDeactivated & event);

    TemplateType m_type = TEMPLATE_NONE;
    u32 m_agent = 0;
    std::u16string m_name;  // coded
};

}  // namespace

void TmplLoadProc(const FrameMsg & msg) { UiCtlInstanceProc<CLoad>(msg); }

void CLoad::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LOAD{50491};
    if (!VERIFY(param.Is<TemplateLoad>())) return;
    const auto & load = *param.As<TemplateLoad>();
    m_type = static_cast<TemplateType>(load.type);
    m_agent = load.agent;
    if (!VERIFY(m_type < TEMPLATE_NONE && m_agent)) return;
    if (const CodedChar * name = CharCliAgentGetName(m_agent))
        m_name = reinterpret_cast<const char16_t *>(name);
    CreateBrowser(m_type, TEXT_LOAD);
    HandleChild<ListActivated>(CHILD_LIST, &CLoad::PressAct);
    FrameCreate(Id(), TMPL_SUMMARY_CODE, CHILD_SUMMARY, TmplSummaryProc);
    TmplListSetAgent(List(), m_agent);
    TmplSummarySetAgent(Child(CHILD_SUMMARY), m_agent);
    if (m_type == TEMPLATE_EQUIPMENT) TmplNeedWorn(m_agent);
    Listen<HeroDeactivated>(&CLoad::OnHeroLeft);
    Listen<PartyMembersLocked>(&CLoad::OnLocked);
    ShowButtons();
}

bool CLoad::CanAct() {
    const TmplSelection what = TmplListGetSelection(List());
    TemplateBuild build;
    const FrameId button = Child(CHILD_ACT);
    FrameClearTip(button);
    if (!m_agent || what.kind != TmplSelection::TEMPLATE ||
        AcctCliTemplateGet(what.id, &build) != TEMPLATE_DONE)
        return false;
    const TmplFit fit = TmplCheck(m_agent, build);
    UiTipSet(button, TmplGetFaultText(m_agent, fit));
    return !fit.faults && !(m_type == TEMPLATE_SKILLS && PartyCliIsMembershipLocked());
}

// What has changed since the list was looked at is seen here.
void CLoad::Act() {
    constexpr TextId TEXT_SUCCESS{50524}, TEXT_BAD_CODE{54096}, TEXT_BAD_FILE{54097}, TEXT_FAILED{54098};
    const u32 id = TmplListGetSelection(List()).id;
    const std::u16string name = AcctCliTemplateGetName(id);
    TemplateBuild build;
    const TemplateResult result = AcctCliTemplateGet(id, &build);
    const bool isDone = result == TEMPLATE_DONE && TmplApply(m_agent, build);
    const TextId text = isDone                        ? TEXT_SUCCESS
                        : result == TEMPLATE_BAD_CODE ? TEXT_BAD_CODE
                        : result == TEMPLATE_BAD_FILE ? TEXT_BAD_FILE
                                                      : TEXT_FAILED;
    CommPostCodedText(CHAT_NOTICE,
                      TextEncode(text, {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_name.c_str())},
                                        {TEXT_CODED2, TmplGetTypeName(m_type)},
                                        {TEXT_CODED3, GmEscapeMarkup(name.c_str())}}));
    Leave();
}

void CLoad::OnHeroLeft(const HeroDeactivated & event) {
    constexpr TextId TEXT_GONE{54099};
    if (event.agent != m_agent) return;
    m_agent = 0;
    ShowNotice(TextEncode(TEXT_GONE, {{TEXT_CODED1, reinterpret_cast<const CodedChar *>(m_name.c_str())}}));
    TmplListSetAgent(List(), 0);
    TmplSummarySetAgent(Child(CHILD_SUMMARY), 0);
    ShowButtons();
}

void CLoad::OnSize(const FrameMsgSize & msg) {
    GmDockLayout place(msg);
    PlaceButtons(place);
    PlaceSummaryAndList(place, msg);
}
