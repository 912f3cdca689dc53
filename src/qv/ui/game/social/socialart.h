// socialart.h - icons of NPC dialogues. Also used by the content builder (sandbox/content).
//
// Each icon has two cells: normal and hovered.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt SOCIAL_ART_LARGE = SkinCells(144536, {256, 128}, {32, 32}, 26);  // TalkLarge
constexpr SkinArt SOCIAL_ART_SMALL = SkinCells(144537, {128, 64}, {16, 16}, 22);   // TalkSmall

enum TalkLarge : u32 {  // services, quests and important answers
    TALK_CRAFT,
    TALK_SHOP,
    TALK_HERO,
    TALK_STORAGE,
    TALK_SKILLS,
    TALK_GUILD,
    TALK_QUEST,
    TALK_QUEST_DONE,
    TALK_TRAVEL,
    TALK_YES,
    TALK_ASK,
    TALK_FIGHT,
    TALK_NO,
    TALK_LARGE_ICONS,
};
enum TalkSmall : u32 {
    TALK_LINK,
    TALK_BYE,
    TALK_BACK,
    TALK_GOLD,
    TALK_GIFT,
    TALK_STAR,
    TALK_HEART,
    TALK_FLAG,
    TALK_PAGE,
    TALK_LOCK,
    TALK_CLOCK,
    TALK_SMALL_ICONS,
};
