/*
 * Shows one skill entry as a card with icon, name, tag, stats and a scrolling description, and
 * starts drags of skills. The card keeps an entry and an agent; setting either one, or a change to
 * an attribute, a title or the concise preference, leads to RefreshTexts, which rebuilds all texts
 * and picks the form. Icon and stats depend on the entry alone and are updated in SetEntry.
 * GmSkillStartDrag can be used without a card: it asks the requester for permission and image size
 * before it creates anything.
 */
#include "qv/ui/game/skilllist/gmskillcard.h"
#include "engine/controls/ctltext.h"
#include "engine/controls/view/ctltextml.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclititle.h"
#include "qv/const/constskill.h"
#include "qv/const/consttext.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlview.h"
#include "qv/ui/game/controls/gmdrag.h"
#include "qv/ui/game/skill/gmskillimage.h"
#include "qv/ui/game/skill/gmskillstat.h"
#include "qv/ui/game/skill/gmskilltext.h"

// Known outranks unlocked: an entry with both flags is tagged as known. With neither flag the
// result is TEXT_EMPTY, which RefreshTexts takes as "no tag".
TextId GmSkillGetTagText(u32 flags) {
    constexpr TextId TEXT_KNOWN{903}, TEXT_UNLOCKED{904};
    return flags & GM_SKILL_IS_KNOWN ? TEXT_KNOWN : flags & GM_SKILL_IS_UNLOCKED ? TEXT_UNLOCKED : TEXT_EMPTY;
}

// The requester sends out the query and source is the frame that the drag starts from; a card
// passes itself for both. Returns the drag image, or FRAME_NONE if the drag is refused, the entry
// is empty or the source is not valid.
FrameId GmSkillStartDrag(FrameId requester, FrameId source, const GmSkillEntry & entry, u32 agent) {
    constexpr f32 DEFAULT_SIZE = 56;
    SkillDragQuery query = {{DEFAULT_SIZE, DEFAULT_SIZE}};
    // Handlers write their answer into the query, so size and permission may be read only after
    // this call. The source is also checked afterwards, which covers a handler that destroys it.
    FrameNotify(requester, query);
    if (!query.isAllowed || !entry.skill || !FrameIsValid(source)) return FRAME_NONE;
    const GmDragSkill draggedSkill = {.skill = entry.skill, .agent = agent, .slot = GM_DRAG_FROM_LIST};
    // The image is held at its centre: at the default size of 56 the offset is 28 in both
    // directions.
    const FrameId dragImage = FrameDragImageCreate(FRAME_STYLE_NONE, GmSkillImageProc, nullptr, query.size,
                                                   {query.size.x / 2, query.size.y / 2});
    GmSkillImageSetSkill(dragImage, entry.skill);
    FrameDragStart(source, {.type = GM_DRAG_SKILL, .data = &draggedSkill, .bytes = sizeof(draggedSkill)});
    return dragImage;
}

namespace {

class CCard final : public UiCtlInstance {
public:
    void SetAgent(u32 agent) {
        if (CtlSetIfChanged(&m_agent, agent)) RefreshTexts();
    }
    void SetEntry(const GmSkillEntry & entry);

private:
    enum ChildCode : u32 {
        CHILD_ICON,
        CHILD_TEXT,
        CHILD_NAME,
        CHILD_TAG,
        // Must stay last, because the codes that follow it are taken by the other stats.
        CHILD_STATS,  // the stats, GM_SKILL_STAT_SLOTS codes
    };

    void OnCreate(FrameParam) override;
    void OnMouseDown(const FrameMsgMouseDown & mouse) override {
        if (mouse.button == FRAME_BUTTON_LEFT && m_entry.skill)
            GmSkillStartDrag(Id(), Id(), m_entry, m_agent);
    }
    void OnDragEnd() { GmDragEnd(Id()); }

    void RefreshTexts();
    void OnAttributeChanged(const AttribChanged & changed) {
        // The description depends on the agent's rank, so only the attribute that this skill uses
        // matters, and only for this agent.
        if (changed.agent == m_agent && changed.attrib->attribute == ConstSkillGet(m_entry.skill).attribute)
            RefreshTexts();
    }
    void OnTitleChanged(const TitleChanged & changed) {
        if (m_entry.skill && changed.title == ConstSkillGet(m_entry.skill).title) RefreshTexts();
    }
    void OnPrefFlag(const PrefMsgFlag & changed) {
        if (changed.pref == PREF_FLAG_CONCISE_SKILLS) RefreshTexts();
    }

    GmSkillEntry m_entry;
    u32 m_agent = 0;
};

}  // namespace

void GmSkillCardProc(const FrameMsg & msg) { UiCtlInstanceProc<CCard>(msg); }
void GmSkillCardSetAgent(FrameId card, u32 agent) { CtlCall(card, &CCard::SetAgent, agent); }
void GmSkillCardSetEntry(FrameId card, const GmSkillEntry & entry) { CtlCall(card, &CCard::SetEntry, entry); }

void CCard::OnCreate(FrameParam) {
    constexpr u32 SINGLE_LINE = CTLTEXT_STYLE_SINGLE_LINE;
    static const CtlViewPage TEXT_PAGE = {FRAME_STYLE_NONE, CtlTextMlProc};
    const UiChild children[] = {
        // child, name in the form, proc, text, styles
        {CHILD_ICON, u"ImgIcon", GmSkillImageProc},
        {.code = CHILD_TEXT,
         .name = u"TxtDesc",
         .proc = UiCtlViewProc,
         .styles = CTLVIEW_STYLE_SCROLL_RIGHT,
         .param = &TEXT_PAGE},
        {CHILD_NAME, u"TxtName", CtlTextProc, TEXT_EMPTY, SINGLE_LINE},
        {CHILD_TAG, u"TxtTag", CtlTextProc, TEXT_EMPTY, SINGLE_LINE | CTLTEXT_STYLE_RIGHT},
    };
    CreateChildren(children, u"GmCtlSkList-Description-NoTag");
    // Lets a press on the icon reach the card, whose OnMouseDown starts the drag.
    FrameIgnoreMouse(Child(CHILD_ICON));
    FrameSetTextStyle(Child(CHILD_NAME), CONST_STYLE_HEADER_2);
    FrameSetTextStyle(Child(CHILD_TAG), CONST_STYLE_DEEMPHASIS);
    // The card starts in the form without a tag; RefreshTexts shows the tag and changes the form
    // together.
    FrameShow(Child(CHILD_TAG), false);
    Handle<FrameMsgDragEnd>(&CCard::OnDragEnd);
    Listen<AttribChanged>(&CCard::OnAttributeChanged);
    Listen<TitleChanged>(&CCard::OnTitleChanged);
    Listen<PrefMsgFlag>(&CCard::OnPrefFlag);
}

void CCard::SetEntry(const GmSkillEntry & entry) {
    // The new entry is stored even if skill and flags are equal, so its other fields are up to
    // date although nothing is redrawn.
    const GmSkillEntry previousEntry = std::exchange(m_entry, entry);
    if (previousEntry.skill == m_entry.skill && previousEntry.flags == m_entry.flags) return;
    GmSkillImageSetGrey(Child(CHILD_ICON), (m_entry.flags & GM_SKILL_DIMMED) != 0);
    // A change of flags alone, such as a skill becoming known, leaves the stats as they are and
    // keeps the scroll position. Only another skill starts again at the top.
    if (previousEntry.skill != m_entry.skill) {
        GmSkillImageSetSkill(Child(CHILD_ICON), m_entry.skill);
        GmSkillImageSetUnavailable(Child(CHILD_ICON), m_entry.skill && !GmSkillIsAvailable(m_entry.skill));
        GmSkillStatsCreate(Id(), CHILD_STATS, m_entry.skill);
    }
    RefreshTexts();
    if (previousEntry.skill != m_entry.skill) CtlViewSetScrollPosV(Child(CHILD_TEXT), 0);
}

void CCard::RefreshTexts() {
    const u32 skill = m_entry.skill;
    // Without a skill the texts are cleared. Without an agent there is no rank to work with, so
    // the full description is shown.
    const CodedChar * text = !skill    ? nullptr
                             : m_agent ? GmSkillGetDescriptionAtRank(skill, GmSkillGetRank(skill, m_agent))
                                       : GmSkillGetDescriptionFull(skill);
    CtlTextMlSetCodedText(CtlViewGetPage(Child(CHILD_TEXT)), text);
    CtlTextSetCodedText(Child(CHILD_NAME), skill ? TextEncode(ConstSkillGet(skill).nameText) : nullptr);
    const TextId tag = skill ? GmSkillGetTagText(m_entry.flags) : TEXT_EMPTY;
    CtlTextSetCodedText(Child(CHILD_TAG), tag == TEXT_EMPTY ? nullptr : TextEncode(tag));
    FrameShow(Child(CHILD_TAG), tag != TEXT_EMPTY);
    // The form has to follow the tag's visibility, since each of the two forms arranges the
    // children for one case.
    FrameSetForm(Id(), tag == TEXT_EMPTY ? u"GmCtlSkList-Description-NoTag" : u"GmCtlSkList-Description-Tag");
}
