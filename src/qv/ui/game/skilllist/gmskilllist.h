// gmskilllist.h - a list of skills to choose from, in groups, with a card for the selected skill.
//
//     FrameId list = FrameCreate(window, FRAME_STYLE_NONE, CHILD_SKILLS, GmSkillListProc);
//     GmSkillListSetKind(list, GM_SKILL_LIST_TOME);
//     GmSkillListSetAgent(list, agent);                      // for the ranks in descriptions
//     GmSkillListAdd(list, {skill, GM_SKILL_DIMMED_KNOWN});  // once for each copy
//     HandleChild<ListSelected>(CHILD_SKILLS, &CWindow::ShowButton);
//
// Sort order and view are preferences, shared by all lists. Open groups are remembered for each kind of list and each
// character.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

// a style: no card, and the selected skill is not highlighted
constexpr u32 GM_SKILL_LIST_PLAIN = FRAME_STYLE_EX;

enum GmSkillFlags : u32 {
    GM_SKILL_PLAIN = 0,
    GM_SKILL_DIMMED = 0x1,
    GM_SKILL_IS_KNOWN = 0x2,  // tags beside the skill's name
    GM_SKILL_IS_UNLOCKED = 0x4,
    GM_SKILL_DIMMED_KNOWN = 0x3,
};
struct GmSkillEntry {
    u32 skill = 0;
    u32 flags = GM_SKILL_PLAIN;
};

enum GmSkillListKind : u32 {  // lists of the same kind share their open groups
    GM_SKILL_LIST_CAPTURE,
    GM_SKILL_LIST_DECK,
    GM_SKILL_LIST_TOME,
    GM_SKILL_LIST_LEARN,
    GM_SKILL_LIST_UNLOCK,
    GM_SKILL_LIST_KINDS,  // no kind: all groups are open
};

struct SkillDragQuery {  // Sent to the parent of a skill list or card: may the skill be dragged?
    Coord2f size;        // size of the drag image
    bool isAllowed = false;
};
// no createParam. Notifies its parent with ListSelected; skill 0: no selection
void GmSkillListProc(const FrameMsg & msg);

void GmSkillListClear(FrameId list);
void GmSkillListAdd(FrameId list, const GmSkillEntry & entry);
void GmSkillListRemove(FrameId list, u32 skill);  // removes one copy
u32 GmSkillListCount(FrameId list, u32 skill);    // number of copies
inline bool GmSkillListContains(FrameId list, u32 skill) { return GmSkillListCount(list, skill) != 0; }
bool GmSkillListIsEmpty(FrameId list);
void GmSkillListSelect(FrameId list, u32 skill);
GmSkillEntry GmSkillListGetSelection(FrameId list);  // skill 0: no selection
void GmSkillListSetAgent(FrameId list, u32 agent);
void GmSkillListSetKind(FrameId list, GmSkillListKind kind);
void GmSkillListSetTitle(FrameId list, const CodedChar * text);
