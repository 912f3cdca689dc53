// gmskilllist.h - skills to choose from: in groups, as the player likes them sorted and shown, with a card for the chosen one.
//
//     FrameId list = FrameCreate(window, 0, CHILD_SKILLS, GmSkillListProc);
//     GmSkillListSetKind(list, GM_SKILL_LIST_TOME);
//     GmSkillListSetAgent(list, agent);                 // whose ranks its texts tell
//     GmSkillListAdd(list, {skill, GM_SKILL_DIMMED_KNOWN});    // once for each copy
//     HandleChild<ListSelected>(CHILD_SKILLS, &CWindow::ShowButton);
//
// How skills are sorted and shown is the player's choice for all lists at once; which groups are open is kept for each
// kind of list and each character.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"

constexpr u32 GM_SKILL_LIST_PLAIN = FRAME_STYLE_EX;  // a style: no card, and no row is marked

enum GmSkillFlags : u32 {
    GM_SKILL_PLAIN = 0,
    GM_SKILL_DIMMED = 0x1,
    GM_SKILL_IS_KNOWN = 0x2,  // these two are written beside its name
    GM_SKILL_IS_UNLOCKED = 0x4,
    GM_SKILL_DIMMED_KNOWN = 0x3,
};
struct GmSkillEntry {
    u32 skill = 0;
    u32 flags = GM_SKILL_PLAIN;
};

enum GmSkillListKind : u32 {  // which lists open their groups together
    GM_SKILL_LIST_CAPTURE,
    GM_SKILL_LIST_DECK,
    GM_SKILL_LIST_TOME,
    GM_SKILL_LIST_LEARN,
    GM_SKILL_LIST_UNLOCK,
    GM_SKILL_LIST_KINDS,  // none: all are open
};

struct SkillDragQuery {  // also of cards: may it be dragged?
    Coord2f size;        // of the image
    bool isAllowed = false;
};
void GmSkillListProc(const FrameMsg & msg);  // no createParam. Tells ListSelected, of skill 0 for none

void GmSkillListClear(FrameId list);
void GmSkillListAdd(FrameId list, const GmSkillEntry & entry);
void GmSkillListRemove(FrameId list, u32 skill);  // one copy
u32 GmSkillListCount(FrameId list, u32 skill);    // of its copies
bool GmSkillListIsEmpty(FrameId list);
void GmSkillListSelect(FrameId list, u32 skill);
GmSkillEntry GmSkillListGetSelection(FrameId list);  // skill 0: none
void GmSkillListSetAgent(FrameId list, u32 agent);
void GmSkillListSetKind(FrameId list, GmSkillListKind kind);
void GmSkillListSetTitle(FrameId list, const CodedChar * text);
