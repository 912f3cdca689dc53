/*
 * Shows what a template holds as a column of texts and icons, and offers the same view inside a
 * tip. Each setter stores its part of the state and calls Refresh, which reloads m_build if a
 * template id is set, then brings texts and icons in line with it and asks for a new layout.
 * LayOut serves both measuring and placing, so the height asked for matches the rows set. The tip
 * creates a read-only summary, hands it the agent and the template id, and takes its own height
 * from it.
 */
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

// Profession 0 and numbers from CHAR_PROFESSIONS up become the unknown text, so the name lookup
// gets valid numbers only.
const CodedChar * FormatProfession(u32 profession, bool isWarning) {
    const bool isKnown = profession && profession < CHAR_PROFESSIONS;
    return GmColorText(TextEncode(isKnown ? ConstCharGetProfessionName(profession) : TEXT_UNKNOWN),
                       GM_COLOR_WARNING, isWarning);
}

class CSummary final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) Refresh();
    }
    // The title is copied, so the caller's buffer may go after the call. Null is kept as an empty
    // string, which GetTitle takes as a request for the template's own name.
    void SetTitle(const CodedChar * title) {
        m_title = title ? reinterpret_cast<const char16_t *>(title) : u"";
        Refresh();
    }
    // Clearing the id comes first: with one still set, Refresh would load the stored template over
    // this build.
    void SetBuild(const TemplateBuild & build) {
        m_templateId = 0;
        m_build = build;
        Refresh();
    }
    // The old build is emptied, so id 0 leaves nothing to show. Any other id is filled in by
    // Refresh, and setting the same id again reloads it.
    void SetTemplate(u32 id) {
        m_templateId = id;
        m_build = {};
        Refresh();
    }

private:
    // The ranges must not overlap. Skills start at 16 and pieces at 32, so there is room for 16
    // skill slots at most. Pieces come last because their range grows with TEMPLATE_PIECES and
    // TEMPLATE_UNLOCKS.
    enum : u32 {
        CHILD_TITLE,
        CHILD_PROFESSIONS,
        CHILD_ATTRIBUTES,
        CHILD_ERROR,
        CHILD_CODE,
        CHILD_SKILL = 16,  // TEMPLATE_SKILL_SLOTS codes
        CHILD_PIECE = 32,  // CHILDREN_PER_PIECE codes for each piece: its icon, and those of its upgrades
        CHILDREN_PER_PIECE = 1 + TEMPLATE_UNLOCKS,
    };

    void OnCreate(FrameParam) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        msg.size = {msg.limit.x, LayOut(msg.limit.x, FRAME_MEASURE, 0)};
    }
    // Rows are placed downward from the upper edge while y grows upward, hence the frame's height
    // as the top.
    void OnSize(const FrameMsgSize & msg) override { LayOut(msg.size.x, FRAME_PLACE, msg.size.y); }

    void OnTemplateChanged(const TemplateChanged & event) {
        if (event.templateId == m_templateId) Refresh();
    }
    // A change of the secondary professions open to this agent can alter the warning colour, so
    // the texts are made again.
    void OnProfessionsChanged(const SecondaryChoicesChanged & event) {
        if (event.agent == m_agent) Refresh();
    }
    void OpenCode();

    void Refresh();
    void SetTextOrHide(u32 child, const CodedChar * text);
    const CodedChar * GetTitle() const;
    const CodedChar * FormatProfessions() const;
    const CodedChar * FormatAttributes() const;
    void RefreshSkills();
    void RefreshPieces();
    // Returns the height of all rows for the given width. FRAME_MEASURE only adds heights and
    // ignores top; FRAME_PLACE also sets the rectangles. Both modes must add the same amounts, or
    // the rows will not fit the measured frame.
    f32 LayOut(f32 width, FrameLayoutMode mode, f32 top);
    bool HasStyle(u32 style) const { return FrameTestStyles(Id(), style) != 0; }

    u32 m_agent = 0, m_templateId = 0;
    TemplateBuild m_build;
    TemplateEquipment m_shownPieces;  // the pieces whose icons exist
    std::u16string m_title;           // coded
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

// The children have to exist before the Refresh at the end, which writes to them at once.
void CSummary::OnCreate(FrameParam) {
    FrameCreate(Id(), CTLTEXT_STYLE_SINGLE_LINE, CHILD_TITLE, CtlTextProc);
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_1);
    CtlTextSetColor(Child(CHILD_TITLE), UI_CREAM);
    for (const u32 child : {CHILD_PROFESSIONS, CHILD_ATTRIBUTES, CHILD_ERROR})
        FrameIgnoreMouse(FrameCreate(Id(), FRAME_STYLE_NONE, child, CtlTextMlProc));
    // The button exists only with this style, so later code tests for the child before using it.
    if (HasStyle(TMPL_SUMMARY_CODE)) {
        constexpr TextId TEXT_CODE{59953};
        FrameCreate(Id(), CTLBTN_STYLE_PLAIN, CHILD_CODE, UiCtlBtnProc, TextEncode(TEXT_CODE));
        HandleChild(CHILD_CODE, &CSummary::OpenCode);
    }
    if (HasStyle(TMPL_SUMMARY_READ_ONLY)) FrameIgnoreMouse(Id());
    Listen<TemplateChanged>(&CSummary::OnTemplateChanged);
    Listen<SecondaryChoicesChanged>(&CSummary::OnProfessionsChanged);
    Refresh();
}

// The event carries pointers into two local strings, which live only until the broadcast returns.
// The name is read back from the title control, so it is whatever the player sees, be it a given
// title or the template's name.
void CSummary::OpenCode() {
    const std::u16string code = AcctCliTemplateEncode(m_build),
                         title = CtlTextGetDecodedText(Child(CHILD_TITLE));
    FrameBroadcast(
        TemplateCode{.agent = 0, .type = m_build.type, .code = code.c_str(), .name = title.c_str()});
}

// --- contents

void CSummary::Refresh() {
    constexpr TextId TEXT_BAD_CODE{47349}, TEXT_FAILED{47350}, TEXT_BAD_FILE{47351};
    const CodedChar * error = nullptr;
    // The template is read anew at each refresh, which is how later changes to it show up. If that
    // fails the build is emptied, so no remains of it stand beside the error.
    if (m_templateId) {
        const TemplateResult result = AcctCliTemplateGet(m_templateId, &m_build);
        if (result != TEMPLATE_DONE) {
            m_build = {};
            error = TextEncode(result == TEMPLATE_BAD_CODE   ? TEXT_BAD_CODE
                               : result == TEMPLATE_BAD_FILE ? TEXT_BAD_FILE
                                                             : TEXT_FAILED);
        }
    }
    const bool hasBuild = m_build.type != TEMPLATE_NONE;
    CtlTextSetCodedText(Child(CHILD_TITLE), GetTitle());
    SetTextOrHide(CHILD_ERROR, error);
    SetTextOrHide(CHILD_PROFESSIONS, hasBuild ? FormatProfessions() : nullptr);
    SetTextOrHide(CHILD_ATTRIBUTES, m_build.type == TEMPLATE_SKILLS ? FormatAttributes() : nullptr);
    RefreshSkills();
    RefreshPieces();
    // Without a build there is nothing to encode, so the button is hidden.
    if (Child(CHILD_CODE)) FrameShow(Child(CHILD_CODE), hasBuild);
    FrameRelayout(Id());
}

// Null hides the child, and LayOut then gives it no space.
void CSummary::SetTextOrHide(u32 child, const CodedChar * text) {
    CtlTextMlSetCodedText(Child(child), text);
    FrameShow(Child(child), text != nullptr);
}

// A given title wins over the template's name. A build set directly has no id, so without a title
// the result is null.
const CodedChar * CSummary::GetTitle() const {
    if (!m_title.empty()) return reinterpret_cast<const CodedChar *>(m_title.c_str());
    return m_templateId ? TextEncode(TEXT_PLAIN, {{TEXT_STR1, AcctCliTemplateGetName(m_templateId)}})
                        : nullptr;
}

// Equipment does not name a profession itself: it comes from the check, and if that finds none,
// null hides the row. Skills carry both professions, and the check only decides which of them are
// coloured.
const CodedChar * CSummary::FormatProfessions() const {
    constexpr TextId TEXT_BOTH{767};
    constexpr u32 SECONDARY_PROBLEMS =
        TMPL_SECONDARY_LOCKED | TMPL_CHAPTER_MISSING | TMPL_CHAPTER_MISSING_PVP;
    const bool isEquipment = m_build.type == TEMPLATE_EQUIPMENT;
    // Equipment needs some agent for the check, so the controlled character stands in when none is
    // set. A skill template with agent 0 skips the check and keeps the default result.
    const u32 agent = m_agent || !isEquipment ? m_agent : CharCliAgentGetControlled();
    const TmplCheckResult checkResult = agent ? TmplCheckBuild(agent, m_build) : TmplCheckResult();
    const bool isWrongProfession = checkResult.problemFlags & TMPL_OTHER_PROFESSION;
    if (isEquipment)
        return checkResult.primary ? FormatProfession(checkResult.primary, isWrongProfession) : nullptr;
    const TemplateSkills & skills = m_build.skills;
    const CodedChar * primary = FormatProfession(skills.primary, isWrongProfession);
    if (!AcctCliTemplateUsesSecondary(skills)) return primary;
    return TextEncode(
        TEXT_BOTH, {{TEXT_CODED1, primary},
                    {TEXT_CODED2, FormatProfession(skills.secondary,
                                                   (checkResult.problemFlags & SECONDARY_PROBLEMS) != 0)}});
}

// Sorted by points, lowest first.
const CodedChar * CSummary::FormatAttributes() const {
    constexpr TextId TEXT_ATTRIBUTE{47348};  // %num1% points in %str1%
    const TemplateSkills & skills = m_build.skills;
    TemplateAttrib sortedAttributes[TEMPLATE_ATTRIBS];
    // The count is cut to the size of the local array, since the copy below relies on it.
    const u32 attributeCount = std::min(skills.attribCount, TEMPLATE_ATTRIBS);
    // Reversing before a stable sort puts attributes with equal points in the reverse of their
    // template order. A 12, B 9, C 12 is copied as C, B, A and sorted to B 9, C 12, A 12.
    std::reverse_copy(skills.attribs, skills.attribs + attributeCount, sortedAttributes);
    std::stable_sort(sortedAttributes, sortedAttributes + attributeCount,
                     [](const TemplateAttrib & a, const TemplateAttrib & b) { return a.points < b.points; });
    const CodedChar * text = nullptr;
    for (u32 i = 0; i < attributeCount; ++i) {
        const CodedChar * attributeText = TextEncode(
            TEXT_ATTRIBUTE, {{TEXT_NUM1, sortedAttributes[i].points},
                             {TEXT_CODED1, TextEncode(ConstAttribGetName(sortedAttributes[i].attribute))}});
        // The separator goes only between entries. With no attributes the text stays null and the
        // row is hidden.
        text = text ? TextConcat(TextAppend(text, TEXT_LIST_SEPARATOR), attributeText) : attributeText;
    }
    return text;
}

void CSummary::RefreshSkills() {
    // Points by attribute number, for the tips below. Attributes that the template does not name
    // stay at 0.
    u32 points[ATTRIBUTES] = {};
    for (u32 i = 0; i < std::min(m_build.skills.attribCount, TEMPLATE_ATTRIBS); ++i)
        if (m_build.skills.attribs[i].attribute < ATTRIBUTES)
            points[m_build.skills.attribs[i].attribute] = m_build.skills.attribs[i].points;
    for (u32 slot = 0; slot < TEMPLATE_SKILL_SLOTS; ++slot) {
        FrameId image = Child(CHILD_SKILL + slot);
        // Skill icons exist only for a skill template. LayOut relies on this, as it places every
        // slot without looking whether the image is there.
        if (m_build.type != TEMPLATE_SKILLS) {
            if (image) FrameDestroy(image);
            continue;
        }
        if (!image) image = FrameCreate(Id(), FRAME_STYLE_NONE, CHILD_SKILL + slot, GmSkillImageProc);
        const u32 skill = TmplToMapSkill(m_build.skills.skills[slot]);
        const u32 attribute = ConstSkillGet(skill).attribute;
        GmSkillImageSetSkill(image, skill);
        // Images are reused from one refresh to the next, so an empty slot must drop the tip of
        // the skill it showed before.
        if (!skill || HasStyle(TMPL_SUMMARY_READ_ONLY)) {
            FrameClearTip(image);
            continue;
        }
        // The tip describes the skill at the template's rank: with 12 points in its attribute it
        // shows rank 12. A skill whose attribute is outside the table gets rank 0.
        const GmSkillTip tip = {.skill = skill,
                                .rankMode = GmSkillTip::FIXED_RANK,
                                .rank = attribute < ATTRIBUTES ? points[attribute] : 0};
        FrameSetTip(image, FRAME_STYLE_NONE, GmSkillTipProc, &tip, sizeof(tip));
    }
}

void CSummary::RefreshPieces() {
    // Any other type counts as equipment without pieces, so a change from equipment to skills
    // removes the icons.
    const TemplateEquipment noEquipment,
        &equipment = m_build.type == TEMPLATE_EQUIPMENT ? m_build.equipment : noEquipment;
    if (!CtlSetIfChanged(&m_shownPieces, equipment)) return;  // New icons would close an open tip.
    for (u32 i = 0; i < TEMPLATE_PIECES; ++i) {
        const TemplatePiece & piece = equipment.pieces[i];
        const bool isShown = i < equipment.count && piece.pvpItem && piece.slot < EQUIP_COSTUME;
        for (u32 iconIndex = 0; iconIndex < CHILDREN_PER_PIECE; ++iconIndex) {
            const u32 childCode = CHILD_PIECE + i * CHILDREN_PER_PIECE + iconIndex;
            // The old icon goes before the test below, so icons of pieces or upgrades that are no
            // longer there disappear too.
            DestroyChild(childCode);
            // Icon 0 is the item and the others are its upgrades: an unlockCount of 2 gives icons
            // 0, 1 and 2, the last two from unlocks[0] and unlocks[1].
            if (!isShown || iconIndex > piece.unlockCount) continue;
            const FrameId image = FrameCreate(Id(), FRAME_STYLE_NONE, childCode, GmItemImageProc);
            if (iconIndex)
                GmItemImageSetItem(image, piece.unlocks[iconIndex - 1], GM_ITEM_IMAGE_PVP_UNLOCK);
            else
                GmItemImageSetItem(image, piece.pvpItem, GM_ITEM_IMAGE_PVP_ITEM, piece.dye);
        }
    }
}

// --- layout

f32 CSummary::LayOut(f32 width, FrameLayoutMode mode, f32 top) {
    constexpr f32 GAP = 2, SMALL_ICON_SIZE = 32, PIECE_ICON_SIZE = 36;
    const f32 halfLine = FrameGetFontHeight(Id()) / 2;
    f32 usedHeight = 0;
    // A row that is missing, hidden or without height adds no gap either. With top 200, 22 used
    // and a height of 20, the row's y is 158 and the used height becomes 44.
    const auto addRowIfShown = [&](u32 child) {
        if (!Child(child) || !FrameIsShown(Child(child))) return;
        const f32 height = FrameCalcSize(Child(child), {width, 0}).y;
        if (height <= 0) return;
        if (mode == FRAME_PLACE)
            FrameSetRect(Child(child), {0, top - usedHeight - height}, {std::max(width, 1.0f), height});
        usedHeight += height + GAP;
    };
    addRowIfShown(CHILD_TITLE);
    addRowIfShown(CHILD_PROFESSIONS);
    addRowIfShown(CHILD_ATTRIBUTES);
    if (m_build.type == TEMPLATE_SKILLS) {
        // Read-only summaries have icons of a fixed size; otherwise the row of skills fills the
        // width.
        const f32 iconSize =
            HasStyle(TMPL_SUMMARY_READ_ONLY) ? SMALL_ICON_SIZE : width / TEMPLATE_SKILL_SLOTS;
        // The mode is tested in the loop condition, so measuring skips the loop but still adds the
        // height after it.
        for (u32 slot = 0; mode == FRAME_PLACE && slot < TEMPLATE_SKILL_SLOTS; ++slot)
            FrameSetRect(Child(CHILD_SKILL + slot),
                         {static_cast<f32>(slot) * iconSize, top - usedHeight - iconSize},
                         {iconSize, iconSize});
        usedHeight += iconSize + GAP;
    }
    for (u32 i = 0; i < TEMPLATE_PIECES; ++i) {
        const u32 firstChild = CHILD_PIECE + i * CHILDREN_PER_PIECE;
        // RefreshPieces makes the first icon of each piece it shows, so a missing one means that
        // the piece takes no row.
        if (!Child(firstChild)) continue;
        for (u32 iconIndex = 0; mode == FRAME_PLACE && iconIndex < CHILDREN_PER_PIECE; ++iconIndex)
            if (const FrameId image = Child(firstChild + iconIndex))
                FrameSetRect(
                    image,
                    {static_cast<f32>(iconIndex) * PIECE_ICON_SIZE, top - usedHeight - PIECE_ICON_SIZE},
                    {PIECE_ICON_SIZE, PIECE_ICON_SIZE});
        usedHeight += PIECE_ICON_SIZE;
    }
    if (FrameIsShown(Child(CHILD_ERROR))) usedHeight += halfLine;
    addRowIfShown(CHILD_ERROR);
    if (const FrameId codeButton = Child(CHILD_CODE); codeButton && FrameIsShown(codeButton)) {
        const Coord2f size = FrameCalcSize(codeButton);
        usedHeight += halfLine;
        if (mode == FRAME_PLACE) FrameSetRect(codeButton, {0, top - usedHeight - size.y}, size);
        usedHeight += size.y + GAP;
    }
    return usedHeight;
}

// --- tip

namespace {

// A tip around one summary. Its width is fixed at creation by the template's type, and the height
// follows from the summary at that width.
class CTip final : public UiCtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = UiCtlTipProc; }

private:
    void OnCreate(FrameParam param) override {
        if (!VERIFY(param.Is<TmplTip>())) return;
        constexpr f32 EQUIPMENT_WIDTH = 400, SKILLS_WIDTH = 270;
        constexpr u32 CHILD_SUMMARY = 0;
        const auto & tip = *param.As<TmplTip>();
        m_width = AcctCliTemplateGetType(tip.id) == TEMPLATE_EQUIPMENT ? EQUIPMENT_WIDTH : SKILLS_WIDTH;
        const FrameId summary = FrameCreate(Id(), FRAME_STYLE_FILL_PARENT | TMPL_SUMMARY_READ_ONLY,
                                            CHILD_SUMMARY, TmplSummaryProc);
        // The agent is set first, so the template's professions are checked against it as soon as
        // they are loaded.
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
