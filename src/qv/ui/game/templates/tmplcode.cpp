// Shows the code of a template, to be copied or edited.
#include "base/rtl/str.h"
#include "engine/controls/ctltext.h"
#include "qv/char/chcli.h"
#include "qv/item/itclipvp.h"
#include "qv/party/pycli.h"
#include "qv/ui/controls/edit/uictledit.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/controls/gmdocklayout.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/inventory/invmove.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/game/templates/tmplsummary.h"
#include "qv/ui/game/view/gmwindows.h"
#include "qv/ui/uievents.h"
#include "qv/ui/uitip.h"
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
    static constexpr u32 MAX_CHARS = 260;

    void OnCreate(FrameParam param) override;
    void OnSize(const FrameMsgSize & msg) override;
    // The suggested name for the character's build
    void OnDecodedText(const FrameMsgDecodedText & text) override {
        CtlEditSetText(Child(CHILD_NAME), text.text);
        RefreshButtons();
    }

    void OnEquipmentReady(const PvpItemsReady & event);
    void OnTextEdited();
    void ShowCharacterBuild();
    void RefreshButtons();
    std::u16string GetText(u32 child) const {
        char16_t text[MAX_CHARS];
        CtlEditGetText(Child(child), text, MAX_CHARS);
        return text;
    }

    void DestroyWindow() { FrameDestroy(Id()); }
    void LoadBuild() { TmplApplyBuild(CharCliAgentGetControlled(), m_build); }
    void SaveBuild() {
        const TemplateBuild build = m_build;
        FrameBroadcast(TemplateSave{build.type, 0, &build});
    }
    void InsertLink();

    TemplateType m_type = TEMPLATE_NONE;
    TemplateBuild m_build;
    u32 m_agent = 0;
    bool m_isEquipmentPending = false;  // the character's equipment is requested; typing cancels that
};

}  // namespace

void TmplCodeProc(const FrameMsg & msg) { UiCtlInstanceProc<CCode>(msg); }

void CCode::OnCreate(FrameParam param) {
    constexpr TextId TEXT_LOAD{50491}, TEXT_SAVE{50492}, TEXT_LINK{59954}, TEXT_CODE{59956}, TEXT_NAME{50801};
    constexpr u32 BUTTON_STYLES = CTLBTN_STYLE_PLAIN, SINGLE_LINE = CTLTEXT_STYLE_SINGLE_LINE;
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_CLOSE, u"BtnClose", UiCtlBtnProc, TEXT_CANCEL, BUTTON_STYLES},
        {CHILD_LOAD, u"BtnLoad", UiCtlBtnProc, TEXT_LOAD, BUTTON_STYLES},
        {CHILD_SAVE, u"BtnSave", UiCtlBtnProc, TEXT_SAVE, BUTTON_STYLES},
        {CHILD_LINK, u"BtnLink", UiCtlBtnProc, TEXT_LINK, BUTTON_STYLES},
        {CHILD_CODE, u"EdtCode", GmEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP},
        {CHILD_NAME, u"EdtName", GmEditProc, TEXT_EMPTY, CTL_STYLE_TAB_STOP | CTL_EDIT_STYLE_ENABLE_IME},
        {CHILD_SUMMARY, u"Summary", TmplSummaryProc},
        {CHILD_CODE_LABEL, u"TxtCode", CtlTextProc, TEXT_CODE, SINGLE_LINE},
        {CHILD_NAME_LABEL, u"TxtName", CtlTextProc, TEXT_NAME, SINGLE_LINE},
    };
    if (!VERIFY(param.Is<TemplateCode>())) return;
    const auto & params = *param.As<TemplateCode>();
    m_type = static_cast<TemplateType>(params.type);
    m_agent = params.agent;
    if (!VERIFY(m_type < TEMPLATE_NONE)) return;
    const std::u16string code = params.code ? params.code : u"", name = params.name ? params.name : u"";
    if (!CreateChildren(children)) return;
    for (const u32 edit : {CHILD_CODE, CHILD_NAME}) {
        CtlEditSetMaxChars(Child(edit), MAX_CHARS);
        HandleChild<EditChanged>(edit, &CCode::OnTextEdited);
    }
    HandleChild(CHILD_CLOSE, &CCode::DestroyWindow);
    HandleChild(CHILD_LOAD, &CCode::LoadBuild);
    HandleChild(CHILD_SAVE, &CCode::SaveBuild);
    HandleChild(CHILD_LINK, &CCode::InsertLink);
    Listen<PvpItemsReady>(&CCode::OnEquipmentReady);
    Listen<PartyMembersLocked>(&CCode::OnTextEdited);
    TmplSummarySetAgent(Child(CHILD_SUMMARY), m_agent);
    if (m_agent && m_type == TEMPLATE_EQUIPMENT) {
        m_isEquipmentPending = ItemCliPvpRequest(GmItemAgentGetInventory(m_agent));
        return RefreshButtons();
    }
    if (m_agent) {
        m_build = TmplGetCurrentSkills(m_agent);
        return ShowCharacterBuild();
    }
    CtlEditSetText(Child(CHILD_NAME), name.c_str());
    CtlEditSetText(Child(CHILD_CODE), code.c_str());
    OnTextEdited();
}

void CCode::OnEquipmentReady(const PvpItemsReady & event) {
    if (!m_isEquipmentPending || event.inventory != GmItemAgentGetInventory(m_agent)) return;
    m_isEquipmentPending = false;
    if (TmplGetCurrentEquipment(m_agent, &m_build)) ShowCharacterBuild();
}

void CCode::ShowCharacterBuild() {
    constexpr TextId TEXT_MY_SKILLS{44160}, TEXT_MY_EQUIPMENT{59955}, TEXT_SKILLS_OF{58904},
        TEXT_EQUIPMENT_OF{58903};
    const bool isSkills = m_type == TEMPLATE_SKILLS;
    const CodedChar * name = CharCliAgentGetName(m_agent);
    const auto formatForCharacter = [=](TextId text) {
        return TextEncode(text, {{TEXT_CODED1, name ? name : TextEncode(TEXT_UNKNOWN)}});
    };
    CtlEditSetText(Child(CHILD_CODE), AcctCliTemplateEncode(m_build).c_str());
    TmplSummarySetTitle(Child(CHILD_SUMMARY),
                        formatForCharacter(isSkills ? TEXT_SKILLS_OF : TEXT_EQUIPMENT_OF));
    TmplSummarySetBuild(Child(CHILD_SUMMARY), m_build);
    if (m_agent == CharCliAgentGetControlled())  // The decoded text becomes the suggested name of the build.
        FrameDecodeText(Id(), formatForCharacter(isSkills ? TEXT_MY_SKILLS : TEXT_MY_EQUIPMENT));
    RefreshButtons();
}

// Codes of the other type are invalid here. Spaces are ignored, since they are easily copied along with a code.
void CCode::OnTextEdited() {
    std::u16string code = GetText(CHILD_CODE);
    m_isEquipmentPending = false;
    std::erase(code, u' ');
    if (!AcctCliTemplateDecode(code.c_str(), &m_build) || m_build.type != m_type) m_build = {};
    const std::u16string name = GetText(CHILD_NAME);
    if (!m_agent)  // The title of a character's build names the character.
        TmplSummarySetTitle(Child(CHILD_SUMMARY),
                            name.empty() ? nullptr : TextEncode(TEXT_PLAIN, {{TEXT_STR1, name.c_str()}}));
    TemplateBuild shownBuild = m_build;
    shownBuild.type = m_type;  // An invalid code shows an empty build.
    TmplSummarySetBuild(Child(CHILD_SUMMARY), shownBuild);
    RefreshButtons();
}

void CCode::RefreshButtons() {
    const bool hasBuild = m_build.type != TEMPLATE_NONE;
    const u32 agent = CharCliAgentGetControlled();
    const TmplCheckResult checkResult = hasBuild ? TmplCheckBuild(agent, m_build) : TmplCheckResult{};
    const bool canLoad =
        hasBuild && !checkResult.problemFlags && !(m_type == TEMPLATE_SKILLS && PartyCliIsMembershipLocked());
    FrameEnable(Child(CHILD_LOAD), canLoad);
    UiTipSet(Child(CHILD_LOAD), TmplGetProblemText(agent, checkResult));
    FrameEnable(Child(CHILD_SAVE), hasBuild);
    FrameEnable(Child(CHILD_LINK), hasBuild && CtlEditGetTextLength(Child(CHILD_NAME)));
    FrameRelayout(Id());
}

// Inserts "[name;code]" into the chat. The name must not contain these delimiters.
void CCode::InsertLink() {
    std::u16string name = GetText(CHILD_NAME);
    std::erase_if(name, [](char16_t c) { return c == '[' || c == ';' || c == ']'; });
    TemplateBuild build = m_build;
    for (u32 & skill : build.skills.skills) skill = TmplToStoredSkill(skill);
    const std::u16string link = u"[" + name + u";" + AcctCliTemplateEncode(build) + u"]";
    FrameBroadcast(ChatInsert{link.c_str()});
}

void CCode::OnSize(const FrameMsgSize & msg) {
    constexpr f32 MIN_BUTTON_WIDTH = 100, GAP = 4, MAX_SKILLS_WIDTH = 300, FIELD_WIDTH = 300;
    const f32 halfLine = FrameGetFontHeight(Id()) / 2;
    f32 x = msg.size.x, height = 0;
    for (const u32 button : {CHILD_CLOSE, CHILD_SAVE, CHILD_LOAD, CHILD_LINK}) {
        const Coord2f size = FrameCalcSize(Child(button));
        const f32 width = std::max(size.x, std::min(MIN_BUTTON_WIDTH, msg.size.x / 4 - GAP));
        FrameSetRect(Child(button), {x - width, 0}, {width, size.y});
        x -= width + GAP;
        height = std::max(height, size.y);
    }
    f32 y = height + halfLine;
    const f32 labelWidth =
        std::max(FrameCalcSize(Child(CHILD_CODE_LABEL)).x, FrameCalcSize(Child(CHILD_NAME_LABEL)).x);
    const auto addRow = [&](u32 label, u32 field) {
        const Coord2f labelSize = FrameCalcSize(Child(label)), fieldSize = FrameCalcSize(Child(field));
        FrameSetRect(Child(label), {0, y + (fieldSize.y - labelSize.y) / 2}, labelSize);
        FrameSetRect(Child(field), {labelWidth + GAP, y}, {FIELD_WIDTH, fieldSize.y});
        y += fieldSize.y + halfLine;
    };
    addRow(CHILD_CODE_LABEL, CHILD_CODE);
    addRow(CHILD_NAME_LABEL, CHILD_NAME);
    const f32 width = m_type == TEMPLATE_SKILLS ? std::min(msg.size.x, MAX_SKILLS_WIDTH) : msg.size.x;
    FrameSetRect(Child(CHILD_SUMMARY), {0, y}, {width, std::max(msg.size.y - y, 1.0f)});
}
