// The code of a template, to read it and to pass it on.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/item/itclipvp.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmplace.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/templates/tmplsummary.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include <string>

namespace {

class CCode final : public UiCtlInstance {
    enum : u32 {
        CHILD_CLOSE,
        CHILD_LOAD,
        CHILD_SAVE,
        CHILD_LINK,
        CHILD_CODE,
        CHILD_NAME,
        CHILD_SUMMARY,
        CHILD_CODE_LABEL,
        CHILD_NAME_LABEL,
    };
    static constexpr u32 CHARS = 260;

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnText(const FrameMsgDecodedText & text) override {  // a name for his own build
        CtlEditSetText(Child(CHILD_NAME), text.text);
        ShowButtons();
    }

    void OnEquipment(const PvpItemsReady & event);
    void OnTyped();
    void ShowAgent();
    void ShowButtons();
    std::u16string TextOf(u32 child) const {
        char16_t text[CHARS];
        CtlEditGetText(Child(child), text, CHARS);
        return text;
    }

    void Leave() { FrameDestroy(Id()); }
    void Load() { TmplApply(CharCliAgentGetControlled(), m_build); }
    void Save() {
        const TemplateBuild build = m_build;
        FrameBroadcast(TemplateSave{build.type, 0, &build});
    }
    void Link();

    TemplateType m_type = TEMPLATE_NONE;
    TemplateBuild m_build;
    u32 m_agent = 0;
    bool m_isAwaited = false;  // what he wears; whatever is typed meanwhile takes its place
};

}  // namespace

void TmplCodeProc(const FrameMsg & msg) { UiCtlInstanceProc<CCode>(msg); }

void CCode::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LOAD{50491}, TEXT_SAVE{50492}, TEXT_LINK{59954}, TEXT_CODE{59956}, TEXT_NAME{50801};
    constexpr u32 BTN = CTLBTN_STYLE_PLAIN, LINE = CTLTEXT_STYLE_SINGLE_LINE;
    const UiChild children[] = {
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TEXT_CANCEL, BTN},
        {CHILD_LOAD, u"BtnLoad", UiCtlBtnProc, TEXT_LOAD, BTN},
        {CHILD_SAVE, u"BtnSave", UiCtlBtnProc, TEXT_SAVE, BTN},
        {CHILD_LINK, u"BtnLink", UiCtlBtnProc, TEXT_LINK, BTN},
        {CHILD_CODE, u"EdtCode", GmEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP},
        {CHILD_NAME, u"EdtName", GmEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_SUMMARY, u"Summary", TmplSummaryProc},
        {CHILD_CODE_LABEL, u"TxtCode", CtlTextProc, TEXT_CODE, LINE},
        {CHILD_NAME_LABEL, u"TxtName", CtlTextProc, TEXT_NAME, LINE},
    };
    if (!VERIFY(param.Is<TemplateCode>())) return;
    const auto & opened = *param.As<TemplateCode>();
    m_type = static_cast<TemplateType>(opened.type);
    m_agent = opened.agent;
    if (!VERIFY(m_type < TEMPLATE_NONE)) return;
    const std::u16string code = opened.code ? opened.code : u"", name = opened.name ? opened.name : u"";
    if (!CreateChildren(children)) return;
    for (const u32 edit : {CHILD_CODE, CHILD_NAME}) {
        CtlEditSetMaxChars(Child(edit), CHARS);
        HandleChild<EditChanged>(edit, &CCode::OnTyped);
    }
    HandleChild(CHILD_CLOSE, &CCode::Leave);
    HandleChild(CHILD_LOAD, &CCode::Load);
    HandleChild(CHILD_SAVE, &CCode::Save);
    HandleChild(CHILD_LINK, &CCode::Link);
    Listen<PvpItemsReady>(&CCode::OnEquipment);
    Listen<PartyMembersLocked>(&CCode::OnTyped);
    TmplSummarySetAgent(Child(CHILD_SUMMARY), m_agent);
    const u32 own = CharCliAgentGetControlled();
    if (m_type == TEMPLATE_EQUIPMENT && m_agent != own) TmplNeedWorn(own);
    if (m_agent && m_type == TEMPLATE_EQUIPMENT) {
        m_isAwaited = ItemCliPvpRequest(GmItemAgentGetInventory(m_agent));
        return ShowButtons();
    }
    if (m_agent) {
        m_build = TmplCaptureSkills(m_agent);
        return ShowAgent();
    }
    CtlEditSetText(Child(CHILD_NAME), name.c_str());
    CtlEditSetText(Child(CHILD_CODE), code.c_str());
    OnTyped();
}

void CCode::OnEquipment(const PvpItemsReady & event) {
    if (!m_isAwaited || event.inventory != GmItemAgentGetInventory(m_agent)) return;
    m_isAwaited = false;
    if (TmplCaptureEquipment(m_agent, &m_build)) ShowAgent();
}

void CCode::ShowAgent() {
    constexpr TextId TEXT_SKILLS{44160}, TEXT_EQUIPMENT{59955}, TEXT_SKILLS_OF{58904},
        TEXT_EQUIPMENT_OF{58903};
    const bool isSkills = m_type == TEMPLATE_SKILLS;
    const CodedChar * name = CharCliAgentGetName(m_agent);
    const auto of = [=](TextId text) {
        return TextEncode(text, {{TEXT_CODED1, name ? name : TextEncode(TEXT_UNKNOWN)}});
    };
    CtlEditSetText(Child(CHILD_CODE), AcctCliTemplateEncode(m_build).c_str());
    TmplSummarySetTitle(Child(CHILD_SUMMARY), of(isSkills ? TEXT_SKILLS_OF : TEXT_EQUIPMENT_OF));
    TmplSummarySetBuild(Child(CHILD_SUMMARY), m_build);
    if (m_agent == CharCliAgentGetControlled())
        FrameDecodeText(Id(), of(isSkills ? TEXT_SKILLS : TEXT_EQUIPMENT));
    ShowButtons();
}

// A code of the other type is none here. Blanks come along when one is copied, and are not seen.
void CCode::OnTyped() {
    std::u16string code = TextOf(CHILD_CODE);
    m_isAwaited = false;
    std::erase(code, u' ');
    if (!AcctCliTemplateDecode(code.c_str(), &m_build) || m_build.type != m_type) m_build = {};
    const std::u16string name = TextOf(CHILD_NAME);
    if (!m_agent)  // else it says whose build it is
        TmplSummarySetTitle(Child(CHILD_SUMMARY),
                            name.empty() ? nullptr : TextEncode(TEXT_PLAIN, {{TEXT_STR1, name.c_str()}}));
    TemplateBuild shown = m_build;
    shown.type = m_type;  // An invalid code shows an empty build.
    TmplSummarySetBuild(Child(CHILD_SUMMARY), shown);
    ShowButtons();
}

void CCode::ShowButtons() {
    const bool hasBuild = m_build.type != TEMPLATE_NONE;
    const bool fits = hasBuild && !TmplCheck(CharCliAgentGetControlled(), m_build).faults &&
                      !(m_type == TEMPLATE_SKILLS && PartyCliIsMembershipLocked());
    FrameEnable(Child(CHILD_LOAD), fits);
    FrameEnable(Child(CHILD_SAVE), hasBuild);
    FrameEnable(Child(CHILD_LINK), hasBuild && CtlEditGetTextLength(Child(CHILD_NAME)));
    FrameRelayout(Id());
}

// "[name;code]": what would end it early is left out of the name.
void CCode::Link() {
    std::u16string name = TextOf(CHILD_NAME);
    std::erase_if(name, [](char16_t one) { return one == '[' || one == ';' || one == ']'; });
    TemplateBuild build = m_build;
    for (u32 & skill : build.skills.skills) skill = TmplSkillStored(skill);
    const std::u16string link = u"[" + name + u";" + AcctCliTemplateEncode(build) + u"]";
    FrameBroadcast(ChatInsert{link.c_str()});
}

void CCode::OnSize(const FrameMsgSize & msg) {
    constexpr f32 BUTTON = 100, GAP = 4, SKILLS = 300, EDIT = 300;
    const f32 half = FrameGetFontHeight(Id()) / 2;
    f32 x = msg.size.x, height = 0;
    for (const u32 button : {CHILD_CLOSE, CHILD_SAVE, CHILD_LOAD, CHILD_LINK}) {
        const Coord2f size = FrameCalcSize(Child(button), {0, 0});
        const f32 width = std::max(size.x, std::min(BUTTON, msg.size.x / 4 - GAP));
        FrameSetRect(Child(button), {x - width, 0}, {width, size.y});
        x -= width + GAP;
        height = std::max(height, size.y);
    }
    f32 y = height + half;
    const f32 labels = std::max(FrameCalcSize(Child(CHILD_CODE_LABEL), {0, 0}).x,
                                FrameCalcSize(Child(CHILD_NAME_LABEL), {0, 0}).x);
    const auto addRow = [&](u32 label, u32 edit) {
        const Coord2f name = FrameCalcSize(Child(label), {0, 0}), field = FrameCalcSize(Child(edit), {0, 0});
        FrameSetRect(Child(label), {0, y + (field.y - name.y) / 2}, name);
        FrameSetRect(Child(edit), {labels + GAP, y}, {EDIT, field.y});
        y += field.y + half;
    };
    addRow(CHILD_CODE_LABEL, CHILD_CODE);
    addRow(CHILD_NAME_LABEL, CHILD_NAME);
    const f32 width = m_type == TEMPLATE_SKILLS ? std::min(msg.size.x, SKILLS) : msg.size.x;
    FrameSetRect(Child(CHILD_SUMMARY), {0, y}, {width, std::max(msg.size.y - y, 1.0f)});
}
