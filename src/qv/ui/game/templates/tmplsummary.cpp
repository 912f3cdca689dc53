#include "qv/ui/game/templates/tmplsummary.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/controls/uictlbtn.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictltip.h"
#include "qv/ui/game/controls/gmitemimage.h"
#include "qv/ui/game/controls/gmtext.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskilltip.h"
#include "qv/ui/game/templates/tmplrules.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <string>

namespace {

const CodedChar * ProfessionName(u32 profession, bool warns) {
    const bool isKnown = profession && profession < CHAR_PROFESSIONS;
    return GmColored(TextEncode(isKnown ? ConstCharGetProfessionName(profession) : TEXT_UNKNOWN),
                     GM_COLOR_WARNING, warns);
}

class CSummary final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) Show();
    }
    void SetTitle(const CodedChar * title) {
        m_title = title ? reinterpret_cast<const char16_t *>(title) : u"";
        Show();
    }
    void SetBuild(const TemplateBuild & build) {
        m_template = 0;
        m_build = build;
        Show();
    }
    void SetTemplate(u32 id) {
        m_template = id;
        m_build = {};
        Show();
    }

private:
    enum : u32 {
        CHILD_TITLE,
        CHILD_PROFESSIONS,
        CHILD_ATTRIBUTES,
        CHILD_ERROR,
        CHILD_CODE,
        CHILD_SKILL = 16,  // TEMPLATE_SKILL_SLOTS of them
        CHILD_PIECE = 32,  // for each piece its picture, and those of its upgrades
        PIECE_CHILDREN = 1 + TEMPLATE_UNLOCKS,
    };

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & msg) override { msg.size = {msg.limit.x, Place(msg.limit.x, false, 0)}; }
    void OnSize(const FrameMsgSize & msg) override { Place(msg.size.x, true, msg.size.y); }

    void OnTemplate(const TemplateChanged & event) {
        if (event.templateId == m_template) Show();
    }
    void OnProfessions(const SecondaryChoicesChanged & event) {
        if (event.agent == m_agent) Show();
    }
    void OpenCode();

    void Show();
    void ShowText(u32 child, const CodedChar * text);
    const CodedChar * Title() const;
    const CodedChar * Professions() const;
    const CodedChar * Attributes() const;
    void ShowSkills();
    void ShowPieces();
    f32 Place(f32 width, bool moves, f32 top);
    bool Has(u32 style) const { return FrameTestStyles(Id(), style) != 0; }

    u32 m_agent = 0, m_template = 0;
    TemplateBuild m_build;
    TemplateEquipment m_pieces;  // that have their pictures
    std::u16string m_title;      // coded
};

}  // namespace

void TmplSummaryProc(const FrameMsg & msg) { UiCtlInstanceProc<CSummary>(msg); }
void TmplSummarySetAgent(FrameId summary, u32 agent) { CtlCall(summary, &CSummary::SetAgent, agent); }
void TmplSummarySetTitle(FrameId summary, const CodedChar * title) {
    CtlCall(summary, &CSummary::SetTitle, title);
}
void TmplSummarySetBuild(FrameId summary, const TemplateBuild & build) {
    CtlCall(summary, &CSummary::SetBuild, build);
}
void TmplSummarySetTemplate(FrameId summary, u32 id) { CtlCall(summary, &CSummary::SetTemplate, id); }

void CSummary::OnCreate(FrameParam) {
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_TITLE, CtlTextProc);
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_1);
    CtlTextSetColor(Child(CHILD_TITLE), UI_CREAM);
    for (const u32 child : {CHILD_PROFESSIONS, CHILD_ATTRIBUTES, CHILD_ERROR})
        FrameIgnoreMouse(FrameCreate(Id(), 0, child, CtlTextMlProc));
    if (Has(TMPL_SUMMARY_CODE)) {
        constexpr TextId TEXT_CODE{59953};
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CODE, UiCtlBtnProc, TextEncode(TEXT_CODE));
        HandleChild(CHILD_CODE, &CSummary::OpenCode);
    }
    if (Has(TMPL_SUMMARY_READ_ONLY)) FrameIgnoreMouse(Id());
    Listen<TemplateChanged>(&CSummary::OnTemplate);
    Listen<SecondaryChoicesChanged>(&CSummary::OnProfessions);
    Show();
}

void CSummary::OpenCode() {
    const std::u16string code = AcctCliTemplateEncode(m_build),
                         title = CtlTextGetDecodedText(Child(CHILD_TITLE));
    FrameBroadcast(TemplateCode{0, m_build.type, code.c_str(), title.c_str()});
}

// --- what is in it ------------------------------------------------------------------------------------------------

void CSummary::Show() {
    constexpr TextId TEXT_BAD_CODE{47349}, TEXT_FAILED{47350}, TEXT_BAD_FILE{47351};
    const CodedChar * error = nullptr;
    if (m_template) {
        const TemplateResult result = AcctCliTemplateGet(m_template, &m_build);
        if (result != TEMPLATE_DONE) {
            m_build = {};
            error = TextEncode(result == TEMPLATE_BAD_CODE   ? TEXT_BAD_CODE
                               : result == TEMPLATE_BAD_FILE ? TEXT_BAD_FILE
                                                             : TEXT_FAILED);
        }
    }
    const bool hasBuild = m_build.type != TEMPLATE_NONE;
    CtlTextSetCodedText(Child(CHILD_TITLE), Title());
    ShowText(CHILD_ERROR, error);
    ShowText(CHILD_PROFESSIONS, hasBuild ? Professions() : nullptr);
    ShowText(CHILD_ATTRIBUTES, m_build.type == TEMPLATE_SKILLS ? Attributes() : nullptr);
    ShowSkills();
    ShowPieces();
    if (Child(CHILD_CODE)) FrameShow(Child(CHILD_CODE), hasBuild);
    FrameRelayout(Id());
}

void CSummary::ShowText(u32 child, const CodedChar * text) {
    CtlTextMlSetCodedText(Child(child), text);
    FrameShow(Child(child), text != nullptr);
}

const CodedChar * CSummary::Title() const {
    if (!m_title.empty()) return reinterpret_cast<const CodedChar *>(m_title.c_str());
    return m_template ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, AcctCliTemplateGetName(m_template)}}) : nullptr;
}

const CodedChar * CSummary::Professions() const {
    constexpr TextId TEXT_BOTH{767};
    constexpr u32 SECOND = TMPL_SECONDARY_LOCKED | TMPL_CHAPTER_MISSING | TMPL_CHAPTER_MISSING_PVP;
    const bool isEquipment = m_build.type == TEMPLATE_EQUIPMENT;
    const u32 agent = m_agent || !isEquipment ? m_agent : CharCliAgentGetControlled();
    const TmplFit fit = agent ? TmplCheck(agent, m_build) : TmplFit();
    const bool isOther = fit.faults & TMPL_OTHER_PROFESSION;
    if (isEquipment) return fit.primary ? ProfessionName(fit.primary, isOther) : nullptr;
    const TemplateSkills & skills = m_build.skills;
    const CodedChar * primary = ProfessionName(skills.primary, isOther);
    if (!AcctCliTemplateUsesSecondary(skills)) return primary;
    return TextEncode(TEXT_BOTH,
                      {{TEXT_CODED1, primary},
                       {TEXT_CODED2, ProfessionName(skills.secondary, (fit.faults & SECOND) != 0)}});
}

// From the fewest points to the most.
const CodedChar * CSummary::Attributes() const {
    constexpr TextId TEXT_ATTRIBUTE{47348};  // %num1% points in %str1%
    const TemplateSkills & skills = m_build.skills;
    TemplateAttrib sorted[TEMPLATE_ATTRIBS];
    const u32 count = std::min(skills.attribCount, TEMPLATE_ATTRIBS);
    std::reverse_copy(skills.attribs, skills.attribs + count, sorted);
    std::stable_sort(sorted, sorted + count,
                     [](const TemplateAttrib & a, const TemplateAttrib & b) { return a.points < b.points; });
    const CodedChar * text = nullptr;
    for (u32 i = 0; i < count; ++i) {
        const CodedChar * one =
            TextEncode(TEXT_ATTRIBUTE, {{TEXT_NUM1, sorted[i].points},
                                        {TEXT_CODED1, TextEncode(ConstAttribGetName(sorted[i].attribute))}});
        text = text ? TextConcat(TextAppend(text, TEXT_LIST_SEPARATOR), one) : one;
    }
    return text;
}

void CSummary::ShowSkills() {
    u32 points[ATTRIBUTES] = {};
    for (u32 i = 0; i < std::min(m_build.skills.attribCount, TEMPLATE_ATTRIBS); ++i)
        if (m_build.skills.attribs[i].attribute < ATTRIBUTES)
            points[m_build.skills.attribs[i].attribute] = m_build.skills.attribs[i].points;
    for (u32 slot = 0; slot < TEMPLATE_SKILL_SLOTS; ++slot) {
        FrameId image = Child(CHILD_SKILL + slot);
        if (m_build.type != TEMPLATE_SKILLS) {
            if (image) FrameDestroy(image);
            continue;
        }
        if (!image) image = FrameCreate(Id(), 0, CHILD_SKILL + slot, GmSkillImageProc);
        const u32 skill = TmplSkillToMapVersion(m_build.skills.skills[slot]);
        const u32 attribute = ConstSkillGet(skill).attribute;
        GmSkillImageSetSkill(image, skill);
        if (!skill || Has(TMPL_SUMMARY_READ_ONLY)) {
            FrameClearTip(image);
            continue;
        }
        const GmSkillTip tip = {.skill = skill,
                                .power = GmSkillTip::POWER_AT_RANK,
                                .rank = attribute < ATTRIBUTES ? points[attribute] : 0};
        FrameSetTip(image, 0, GmSkillTipProc, &tip, sizeof(tip));
    }
}

void CSummary::ShowPieces() {
    const TemplateEquipment none, &equipment = m_build.type == TEMPLATE_EQUIPMENT ? m_build.equipment : none;
    if (!CtlSetIfChanged(&m_pieces, equipment)) return;  // else a tip that is open would go
    for (u32 i = 0; i < TEMPLATE_PIECES; ++i) {
        const TemplatePiece & piece = equipment.pieces[i];
        const bool isShown = i < equipment.count && piece.item && piece.slot < EQUIP_COSTUME;
        for (u32 part = 0; part < PIECE_CHILDREN; ++part) {
            const u32 code = CHILD_PIECE + i * PIECE_CHILDREN + part;
            DestroyChild(code);
            if (!isShown || part > piece.unlockCount) continue;
            const FrameId image = FrameCreate(Id(), 0, code, GmItemImageProc);
            if (part)
                GmItemImageSetItem(image, piece.unlocks[part - 1], GM_ITEM_IMAGE_PVP_UNLOCK);
            else
                GmItemImageSetItem(image, piece.item, GM_ITEM_IMAGE_PVP_ITEM, piece.dye);
        }
    }
}

// --- place --------------------------------------------------------------------------------------------------------

f32 CSummary::Place(f32 width, bool moves, f32 top) {
    constexpr f32 GAP = 2, SMALL = 32, PIECE = 36;
    const f32 half = FrameGetFontHeight(Id()) / 2;
    f32 used = 0;
    const auto addRow = [&](u32 child) {
        if (!Child(child) || !FrameIsShown(Child(child))) return;
        const f32 height = FrameCalcSize(Child(child), {width, 0}).y;
        if (height <= 0) return;
        if (moves) FrameSetRect(Child(child), {0, top - used - height}, {std::max(width, 1.0f), height});
        used += height + GAP;
    };
    addRow(CHILD_TITLE);
    addRow(CHILD_PROFESSIONS);
    addRow(CHILD_ATTRIBUTES);
    if (m_build.type == TEMPLATE_SKILLS) {
        const f32 side = Has(TMPL_SUMMARY_READ_ONLY) ? SMALL : width / TEMPLATE_SKILL_SLOTS;
        for (u32 slot = 0; moves && slot < TEMPLATE_SKILL_SLOTS; ++slot)
            FrameSetRect(Child(CHILD_SKILL + slot), {static_cast<f32>(slot) * side, top - used - side},
                         {side, side});
        used += side + GAP;
    }
    for (u32 i = 0; i < TEMPLATE_PIECES; ++i) {
        const u32 first = CHILD_PIECE + i * PIECE_CHILDREN;
        if (!Child(first)) continue;
        for (u32 part = 0; moves && part < PIECE_CHILDREN; ++part)
            if (const FrameId image = Child(first + part))
                FrameSetRect(image, {static_cast<f32>(part) * PIECE, top - used - PIECE}, {PIECE, PIECE});
        used += PIECE;
    }
    if (FrameIsShown(Child(CHILD_ERROR))) used += half;
    addRow(CHILD_ERROR);
    if (const FrameId code = Child(CHILD_CODE); code && FrameIsShown(code)) {
        const Coord2f size = FrameCalcSize(code, {0, 0});
        used += half;
        if (moves) FrameSetRect(code, {0, top - used - size.y}, size);
        used += size.y + GAP;
    }
    return used;
}

// --- the tip ------------------------------------------------------------------------------------------------------

namespace {

class CTip final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<TmplTip>())) return;
        constexpr f32 EQUIPMENT = 400, SKILLS = 270;
        const auto & tip = *param.As<TmplTip>();
        m_width = AcctCliTemplateGetType(tip.id) == TEMPLATE_EQUIPMENT ? EQUIPMENT : SKILLS;
        const FrameId summary =
            FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | TMPL_SUMMARY_READ_ONLY, 0, TmplSummaryProc);
        TmplSummarySetAgent(summary, tip.agent);
        TmplSummarySetTemplate(summary, tip.id);
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {m_width, FrameCalcSize(Child(0), {m_width, 0}).y};
    }

    f32 m_width = 0;
};

}  // namespace

void TmplTipProc(const FrameMsg & msg) { UiCtlInstanceProc<CTip>(msg); }
