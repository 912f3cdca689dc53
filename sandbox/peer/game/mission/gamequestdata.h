// gamequestdata.h - all quests. Only gamequest.cpp includes it.
//
// The player must talk to an NPC (contactName) or defeat monsters, then return to the giver for the reward. Characters
// save the numbers of their quests: add new quests at the end.
#pragma once
#include "qv/char/chclistat.h"
#include "qv/state/msg/chcliquest.h"
#include "sandbox/peer/game/people/gamepeople.h"

struct GameQuestData {
    const char16_t * name;
    const char16_t * category;
    u32 flags = 0;
    const char16_t * giverName;
    const char16_t * offerText = nullptr;  // null: cannot be accepted from the giver
    const char16_t * rewardText;
    const char16_t * task;
    const char16_t * description;
    const char16_t * contactName = nullptr;  // null: the quest is about monsters
    const char16_t * contactText = nullptr;
    GameClass monsterClass = CLASSES;
    const char * monsterName = "";  // in messages about the progress
    u32 requiredCount = 1;
    u32 gold;
    u32 experience;
    u32 town = HOLLOW_QUAY;  // of the giver and the contact
};
// The first quests reach level 2. Clients then open the skills window, and skills can only be changed in towns.
constexpr u32 FIRST_QUEST_EXPERIENCE = CharLevelGetExperience(2);
constexpr GameQuestData QUEST_DATA[] = {
    {.name = u"A Stranger at the Well",
     .category = u"The First Days",
     .flags = QUEST_IS_GUIDE | QUEST_IS_STORY | QUEST_NOT_ABANDONABLE,
     .giverName = u"Old Temmy Fenn",
     .rewardText = u"So you've met him. Now you know as much as we do. Here, buy yourself a warm meal.",
     .task = u"Find Bram Oddly, who tells stories on the market square.",
     .description = u"You have come to a town that the sea has forgotten. Old Temmy Fenn, at the well, says "
                    u"that one man here knows how the marsh got its lights. He tells the story to anyone who "
                    u"stands still long enough.",
     .contactName = u"Bram Oddly",
     .contactText = u"A lamplighter lost her way out there, and her lamps are still waiting for her. Tell "
                    u"Temmy I said so.",
     .gold = 60,
     .experience = FIRST_QUEST_EXPERIENCE},
    {.name = u"Teeth in the Reeds",
     .category = u"Beyond the Gate",
     .giverName = u"Warden Holt",
     .offerText = u"The wolves come closer every night. Go through the gate and defeat three of them, and "
                  u"the town will reward you. Click a wolf to attack it. To use a skill, click it at the "
                  u"bottom of the screen, or press its key.",
     .rewardText = u"I counted fewer howls tonight. Well done. Breakwater could use your help, too: you can "
                   u"travel there from your world map.",
     .task = u"Defeat wolves on Gannet Moor, beyond the gate.",
     .description = u"Warden Holt guards the western side of the gate. He has counted the howls for a week, "
                    u"and does not like the total. With three wolves fewer, he could sleep.",
     .monsterClass = CLASS_WOLF,
     .monsterName = "Wolves",
     .requiredCount = 3,
     .gold = 120,
     .experience = 700},
    {.name = u"Thread for the Sailmaker",
     .category = u"Beyond the Gate",
     .giverName = u"Harbour Master Quill",
     .offerText = u"No ships without sails, and no sails without thread. The spiders on the moor have "
                  u"plenty, but they won't give it away. Will you deal with two of them?",
     .rewardText = u"Strong as rope, light as breath. When a ship comes, she'll have sails. If you'd rather "
                   u"fight people, travel to Tideturn Yard from your world map.",
     .task = u"Defeat spiders on Gannet Moor for their thread.",
     .description = u"Harbour Master Quill still orders new sails every spring, for the ships that will come "
                    u"back one day. The best thread is spun by the spiders on Gannet Moor, a little farther "
                    u"out than the first wolves.",
     .monsterClass = CLASS_SPIDER,
     .monsterName = "Spiders",
     .requiredCount = 2,
     .gold = 90,
     .experience = 500},
    {.name = u"A Light for the Gate",
     .category = u"Errands in Town",
     .giverName = u"Sanna Wick",
     .offerText = u"I have one lantern to spare, and it's for the wardens. Would you tell Ines Marrow at the "
                  u"gate that it's ready?",
     .rewardText = u"Thank you. Only forty more to light.",
     .task = u"Tell Warden Ines Marrow at the gate that her lantern is ready.",
     .description = u"Every evening, Sanna Wick lights all the lanterns in town by herself. She has no time "
                    u"to walk to the gate and back.",
     .contactName = u"Warden Ines Marrow",
     .contactText = u"At last! It's hard to guard what you can't see.",
     .gold = 40,
     .experience = 150},
    {.name = u"Up the Stair",
     .category = u"The First Days",
     .flags = QUEST_IS_GUIDE | QUEST_IS_STORY | QUEST_NOT_ABANDONABLE,
     .giverName = u"Grandmother Issa",
     .rewardText =
         u"Still wet, and the size of a thumb. She keeps her word. Here, for climbing all those steps.",
     .task = u"Fetch a piece of amber from Netmaker Alba on the quay.",
     .description = u"You have come to a town that is mostly stairs. Grandmother Issa, at the well on the "
                    u"highest terrace, is waiting for a piece of amber from the nets. Netmaker Alba has it, "
                    u"down on the quay, where you stepped ashore.",
     .contactName = u"Netmaker Alba",
     .contactText = u"For Issa? Here. She's at the well, at the top of the stair. Everything is at the top "
                    u"of the stair.",
     .gold = 60,
     .experience = FIRST_QUEST_EXPERIENCE,
     .town = AMBER_STAIR},
    {.name = u"Thinner Each Year",
     .category = u"Beyond the Gate",
     .giverName = u"Warden Rasco",
     .offerText = u"No caravan will cross the fells while the wolves are this hungry. Take the road behind "
                  u"me and defeat three of them, and the town will reward you. Click a wolf to attack it. To "
                  u"use a skill, click it at the bottom of the screen, or press its key.",
     .rewardText = u"Three fewer. Tomorrow someone will try the road, and blame me for the rest. Breakwater, "
                   u"in the north, could use your help, too: take the Long Ship to Hollow Quay from your "
                   u"world map, then travel on.",
     .task = u"Defeat wolves in the Sedge Fells, behind the town.",
     .description = u"Warden Rasco guards the upper end of Amber Stair, where the road to the Sedge Fells "
                    u"begins. The wolves there have had a bad year, and make up for it with carters.",
     .monsterClass = CLASS_WOLF,
     .monsterName = "Wolves",
     .requiredCount = 3,
     .gold = 120,
     .experience = 700,
     .town = AMBER_STAIR},
    {.name = u"The Fourth Line",
     .category = u"The First Days",
     .flags = QUEST_IS_GUIDE | QUEST_IS_STORY | QUEST_NOT_ABANDONABLE,
     .giverName = u"Old Ossin",
     .rewardText =
         u"\"And mind the step!\" Of course. It's open, I can hear it from here. Take this, for your ears.",
     .task = u"Ask Singer Maelis for the fourth line of Ossin's song.",
     .description = u"You have come to an island where doors only open for a song. Old Ossin, at the well, "
                    u"has forgotten the last line of his, and is locked out. Singer Maelis, on the way from "
                    u"the quay to the green, knows every song in the village.",
     .contactName = u"Singer Maelis",
     .contactText = u"Ossin again? The fourth line is \"and mind the step\". Sing it to him. He's at the "
                    u"well, on the green.",
     .gold = 60,
     .experience = FIRST_QUEST_EXPERIENCE,
     .town = CURLEW_SOUND},
    {.name = u"Out of Tune",
     .category = u"Beyond the Gate",
     .giverName = u"Warden Tamsin Rook",
     .offerText = u"The wolves on the downs howl out of tune, and the stones are starting to copy them. Take "
                  u"the road behind me and defeat three, and the village will reward you. Click a wolf to "
                  u"attack it. To use a skill, click it at the bottom of the screen, or press its key.",
     .rewardText = u"Listen. That's nearly a chord. Well done. Breakwater could use your help, too: you can "
                   u"travel there from your world map.",
     .task = u"Defeat wolves on Humming Downs, behind the village.",
     .description = u"Warden Tamsin Rook guards the road to Humming Downs. She has a good ear, and has not "
                    u"slept since the wolves came.",
     .monsterClass = CLASS_WOLF,
     .monsterName = "Wolves",
     .requiredCount = 3,
     .gold = 120,
     .experience = 700,
     .town = CURLEW_SOUND},
};

struct GameFirstQuest {  // of characters who begin in this town
    u32 town;
    u32 quest, nextQuest;
    const char16_t * nextQuestHint;  // follows the reward text while the next quest is offered
};
constexpr GameFirstQuest FIRST_QUESTS[] = {
    {HOLLOW_QUAY, 0, 1, u" Warden Holt at the gate has work for you, if wolves don't frighten you."},
    {AMBER_STAIR, 4, 5, u" Warden Rasco, behind me, has work for someone who doesn't mind wolves."},
    {CURLEW_SOUND, 6, 7, u" Warden Tamsin Rook, at the road to the downs, has work for you, too."}};
