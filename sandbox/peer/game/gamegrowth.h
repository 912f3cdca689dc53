// gamegrowth.h - what a character gains in the sandbox: experience and levels, points for attributes, titles.
//
// Each is kept with him, and told to him at once.
#pragma once
#include "qv/const/constchar.h"
#include "sandbox/peer/game/peergame.h"

u32 GameGetLevel(const GamePlayer & player);
void GameGainExperience(GamePlayer & player, u32 amount);
// It is celebrated, too.
void GameReward(GamePlayer & player, const std::u16string & why, u32 experience, u32 gold);

// Skill points, reward points, and those of factions: a CharStat that has a total behind it.
u32 GamePointsSpent(const GamePlayer & player, u32 stat);
u32 GamePointsLeft(const GamePlayer & player, u32 stat);
bool GameSpendPoints(GamePlayer & player, u32 stat, u32 points);  // false: he has not so many
void GameEarnPoints(GamePlayer & player, u32 stat, u32 points);   // up to as many as one can have

struct GameProfessions {
    u32 primary;
    u32 secondary;  // PROFESSION_NONE
};
GameProfessions GameGetProfessions(const GamePlayer & player);
struct GameAttributes {  // what the points of a player's character, or of a hero, were spent on
    static constexpr Topic TOPIC = TOPIC_CHCLIATTRIB;

    u32 bases[ATTRIBUTES] = {};
    u32 wanted[ATTRIBUTES] = {};  // by a template, for a hero: he goes on as his points allow
    i8 bonus = 0;                 // on all, until he leaves
    bool isChosen = false;        // by the player: until then a hero spends them himself

    u32 GetRank(u32 attribute) const;
    std::string Store() const;
    void Load(const std::string & stored);
};
void GameSendAttributes(GamePlayer & player);  // after a level, or another profession

// What the account has unlocked for all its characters; kind: an UnlockKind.
bool GameHasUnlocked(GamePlayer & player, u32 kind, u32 number);
void GameUnlock(GamePlayer & player, u32 kind, u32 number);  // and it is told

u32 GameCountFeature(const PeerAccount & account, u32 feature);  // that it has bought
// One of what the account has bought: a change of somebody's looks. False: it has none left.
bool GameUseFeature(GamePlayer & player, u32 feature);
void GameDeductUsedFeatures(
    PeerAccount & account);  // what was used up is gone, before a login counts the rest

enum GameTitle : u32 {  // rows of ConstTitleGetName
    TITLE_PATHFINDER,
    TITLE_OATHS,
    TITLE_BEASTS,
    GAME_TITLES,
};
void GameGainTitlePoints(GamePlayer & player, GameTitle title, u32 points);
u32 GameGetTitleRank(const GamePlayer & player, u32 title);  // of the skills that grow with it
