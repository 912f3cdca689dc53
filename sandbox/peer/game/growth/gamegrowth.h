// gamegrowth.h - experience, levels, skill points, attributes, unlocks and titles. All changes are saved with the
// character or account, and sent to the client.
#pragma once
#include "qv/const/constchar.h"
#include "sandbox/peer/game/peergame.h"

u32 GameGetLevel(const GamePlayer & player);
void GameGainExperience(GamePlayer & player, u32 amount);
// Also shows the reward on the screen.
void GameGiveReward(GamePlayer & player, const std::u16string & reason, u32 experience, u32 gold);

void GameGiveMissionReward(GamePlayer & player, const std::u16string & reason, u32 experience);

// Points of a CharStat that also has a total: skill points, reward points and faction points.
u32 GameGetSpentPoints(const GamePlayer & player, u32 stat);
u32 GameGetAvailablePoints(const GamePlayer & player, u32 stat);
bool GameSpendPoints(GamePlayer & player, u32 stat, u32 points);  // returns false if there are not enough
void GameEarnPoints(GamePlayer & player, u32 stat, u32 points);   // up to the limit

struct GameProfessions {
    u32 primary;
    u32 secondary;  // PROFESSION_NONE
};
GameProfessions GameGetProfessions(const GamePlayer & player);
struct GameAttributes {  // the ranks of a player or a hero
    static constexpr Topic TOPIC = TOPIC_CHCLIATTRIB;

    u32 baseRanks[ATTRIBUTES] = {};
    // Set by a template for a hero; reached as soon as there are enough points.
    u32 targetRanks[ATTRIBUTES] = {};
    i8 bonus = 0;                // added to all ranks until the player leaves
    bool isSetByPlayer = false;  // otherwise the AI distributes the hero's points

    u32 GetRank(u32 attribute) const;
    std::string ToSavedData() const;
    void Load(const std::string & savedData);
};
void GameSendAttributes(GamePlayer & player);  // call it after a new level or profession
void GameSendHeroAttributes(GamePlayer & player, u32 heroId);
// Returns null for agents that belong to no player. Their ranks depend on their level.
const GameAttributes * GameFindAttributes(const GameAgent & agent);

// Unlocks are shared by all characters of the account. kind: UnlockKind.
bool GameHasUnlocked(GamePlayer & player, u32 kind, u32 unlockId);
void GameUnlock(GamePlayer & player, u32 kind, u32 unlockId);

u32 GameGetFeatureCount(const PeerAccount & account, u32 feature);  // how often the account has bought it
// Uses up one of the features that the account has bought. Returns false if none is left.
bool GameTryUseFeature(GamePlayer & player, u32 feature);
void GameDeductUsedFeatures(PeerAccount & account);  // at a login, before the features are sent

enum GameTitle : u32 {  // rows of ConstTitleGetName
    TITLE_PATHFINDER,
    TITLE_OATHS,
    TITLE_MONSTERS,
    GAME_TITLES,
};
void GameGainTitlePoints(GamePlayer & player, GameTitle title, u32 points);
u32 GameGetTitleRank(const GamePlayer & player, u32 title);  // for skills that depend on a title

// --- progress on the world map

bool GameCanChooseHardMode(const GamePlayer & player);  // from the highest level on
enum GameMissionMode : u32 {
    GAME_NORMAL_MODE,
    GAME_HARD_MODE
};
void GameCompleteMission(GamePlayer & player, u32 map, u32 medal, GameMissionMode mode = GAME_NORMAL_MODE);
void GameReachLandmark(GamePlayer & player, u32 map);  // marks it on the world map
