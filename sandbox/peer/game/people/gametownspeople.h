// gametownspeople.h - townspeople: their appearance, names, conversations and services.
//
// Each town has a file with its people, townsperson/TOWN.csv. Every row can have a greeting, questions and services, and
// quests (mission/gamequestdata.h) find their people by name, so that an NPC can talk, sell, teach and give quests in
// any combination. The town's clothes and the people who walk around are a row of NPC_STYLES (gametownspeople.cpp).
#pragma once
#include "qv/char/chclidialog.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/people/gamepeople.h"

struct GameNpcStyle {
    u32 mapFile;
    u32 firstSkinColor, skinColorCount;
    u32 torsoComposite, hatComposite;
    u32 guardDye;                       // dye of their tabards, as on the town's banners
    u32 dyes[8], brightDyes[4];         // two colours each; bright ones are for merchants
    const char16_t * wandererNames[8];  // alternately male and female
    const char * greetings[4];          // of the people who walk around
};
const GameNpcStyle & GameGetNpcStyle(const GameInstance & instance);
u32 GameGetNpcStyleIndex(const GameInstance & instance);  // row in NPC_STYLES
// After this town's names come those of other towns, because crowds may need more.
const char16_t * GameGetWandererName(const GameInstance & instance, u32 index);

constexpr const char16_t * GAME_STORYTELLER = u"Bram Oddly";  // in Hollow Quay

// What an NPC sells, teaches or does for players.
struct GameNpcService {
    DialogKind kind;
    const char * request;  // the player's answer that selects it, when the NPC has other subjects, too
    void (*provide)(GamePlayer & player, GameAgent & npc);
    bool isOnRequest = false;  // the player must ask for it, even if there is no other subject
};
// merchant/gamevendor.cpp
extern const GameNpcService NPC_SELLS_GOODS, NPC_SELLS_ARMS, NPC_COLLECTS_KEYS, NPC_TRADES_DYES,
    NPC_TRADES_MATERIALS, NPC_TRADES_RARE_MATERIALS, NPC_TRADES_RUNES;
// merchant/gameservices.cpp
extern const GameNpcService NPC_TEACHES_SKILLS, NPC_SELLS_UNLOCKS, NPC_SERVES_GUILDS, NPC_SELLS_SCROLLS,
    NPC_TAKES_DONATIONS;
// `git grep NPC_RUNS_FERRY` finds the file of another one.
extern const GameNpcService NPC_CHANGES_LOOKS, NPC_REGISTERS_MERCENARIES, NPC_GIVES_BOOKS, NPC_STORES_ITEMS,
    NPC_SHOWS_RANKINGS, NPC_RUNS_FERRY, NPC_TELLS_STORY;

// A place of the town, in front of its building, or coordinates: {x, y, degrees clockwise from north}. The command
// /where shows those of the player.
struct GameNpcPosition {
    TownPlaceId place = TOWN_PLACE_COUNT;
    TownPlace coordinates = {};

    constexpr GameNpcPosition(TownPlaceId townPlace) : place(townPlace) {}
    constexpr GameNpcPosition(f32 x, f32 y, f32 degrees) : coordinates{{x, y}, degrees} {}
};

struct GameTownsperson {  // the columns of townsperson/*.csv, in this order; all after `name` can be left out
    u32 town;             // towns with the same map file have the same people
    GameNpcPosition position;
    GameClass npcClass;
    const char16_t * name;
    const char16_t * jobTitle = u"";
    const GameNpcService *service = nullptr, *service2 = nullptr;
    u32 guildService = 0;  // of guild halls: comes when the guild has hired this service
    const char16_t * greeting = u"";
    DialogKind kind = DIALOG_ASK;
    const char16_t *question = nullptr, *reply = nullptr;
    DialogKind kind2 = DIALOG_ASK;
    const char16_t *question2 = nullptr, *reply2 = nullptr;
};
// `townsperson` must live as long as the instance.
GameAgent & GameAddTownsperson(GameInstance & instance, const GameTownsperson & townsperson);
// All people of the town. In guild halls, 0 adds those who need not be hired.
void GameAddTownspeople(GameInstance & instance, u32 guildService = 0);

// Returns null if nobody there provides the service.
GameAgent * GameFindProvider(GameInstance & instance, const GameNpcService & service);
// Returns the service that the NPC provides without a dialogue, because there is no other subject. Null: none.
const GameNpcService * GameGetOnlyService(const GameAgent & npc);
struct GameDialogOption GameMakeServiceOption(const GameNpcService & service);
