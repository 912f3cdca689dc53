// Unlocks of the account, for all its characters. Normal skills and most PvP equipment are unlocked from the start.
// The rest costs reward points, is sold in the store, or comes from commands.
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/server/peeraccount.h"

static constexpr char SAVE_KEY_UNLOCKS[] = "unlocked";  // entries such as "s17 h3 "

static GameSaveData & GetSaveData(GamePlayer & player) {  // tests have characters without an account
    return player.account ? player.account->saveData : player.character->saveData;
}
static std::string FormatUnlock(u32 kind, u32 unlockId) {
    constexpr char KINDS[] = {'p', 'h', 's', 'm'};  // by UnlockKind
    return KINDS[kind] + std::to_string(unlockId) + ' ';
}

// The store sells packs for one chapter, for all chapters, and for one chapter with the skills that all chapters
// share.
static bool HasBoughtSkillPack(const GamePlayer & player, u32 chapter) {
    constexpr u32 FIRST_SKILL_PACK = 28, ALL_SKILL_PACKS = 88,
                  CHAPTER_SKILL_PACKS[] = {15, 17, 18};  // features of the account
    const auto ownsFeature = [&](u32 feature) {
        return player.account && player.account->features.contains(feature);
    };
    if (ownsFeature(FIRST_SKILL_PACK + chapter) || ownsFeature(ALL_SKILL_PACKS)) return true;
    // Chapter 0: skills that all chapters share. Each of these packs has them.
    return chapter
               ? chapter <= ArrayLength(CHAPTER_SKILL_PACKS) && ownsFeature(CHAPTER_SKILL_PACKS[chapter - 1])
               : std::ranges::any_of(CHAPTER_SKILL_PACKS, ownsFeature);
}

bool GameHasUnlocked(GamePlayer & player, u32 kind, u32 unlockId) {
    constexpr u32 FEATURE_ALL_PVP_ITEMS = 33;  // unlocks all items
    if (GetSaveData(player)[SAVE_KEY_UNLOCKS].find(FormatUnlock(kind, unlockId)) != std::string::npos)
        return true;
    if (kind == UNLOCK_SKILL) {
        const ConstSkill & skillData = ConstSkillGet(unlockId);
        return skillData.isUnlockable &&
               (!(skillData.flags & SKILL_ELITE) || HasBoughtSkillPack(player, skillData.chapter));
    }
    return kind == UNLOCK_ITEM && ConstItemPvpGetUnlock(unlockId).file &&
           (unlockId % 4 != 1 ||  // three of four are unlocked from the start
            (player.account && player.account->features.contains(FEATURE_ALL_PVP_ITEMS)));
}

void GameUnlock(GamePlayer & player, u32 kind, u32 unlockId) {
    GetSaveData(player)[SAVE_KEY_UNLOCKS] += FormatUnlock(kind, unlockId);
    const UnlockMsg msg = {.kind = kind,
                           .unlockId = unlockId,
                           .charClass = kind == UNLOCK_HERO ? GameGetHeroClassId(unlockId) : 0};
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * other : instance.players) {
            if (other != &player && (!player.account || other->account != player.account)) continue;
            if (kind == UNLOCK_HERO && other->hasLoadedMap && !GameHasHero(*other, unlockId))
                GameGainHero(*other, unlockId);
            other->Send(msg);
            if (kind == UNLOCK_SKILL && other->hasLoadedMap &&
                other->character->saveData.contains(SAVE_KEY_IS_PVP))
                GameSendSkills(*other);
        }
}

template <u32 UNLOCK_COUNT>
static void SendAllUnlocks(GamePlayer & player, UnlockKind kind) {
    constexpr u32 WORD_BITS = 32;
    AllUnlocksMsg msg = {.kind = kind};
    msg.words.count = (UNLOCK_COUNT + WORD_BITS - 1) / WORD_BITS;
    for (u32 i = 1; i < UNLOCK_COUNT; ++i)
        msg.words.items[i / WORD_BITS] |= u32{GameHasUnlocked(player, kind, i)} << i % WORD_BITS;
    player.Send(msg);
}

static void OnMapLoaded(GamePlayer & player) {
    SendAllUnlocks<SKILLS>(player, UNLOCK_SKILL);
    SendAllUnlocks<ITEM_PVP_UNLOCKS>(player, UNLOCK_ITEM);
}

static void RunUnlockCommand(GamePlayer & player, const std::string & kindName) {
    constexpr u32 WILDS_MAP = 6;
    const auto unlockNext = [&](UnlockKind kind, u32 count, auto canUnlock) {
        for (u32 i = 1; i < count; ++i)
            if (canUnlock(i) && !GameHasUnlocked(player, kind, i)) return GameUnlock(player, kind, i);
        GameSendSystemText(player, "You have already unlocked everything of this kind.");
    };
    if (kindName == "map") return player.Send(UnlockMsg{.kind = UNLOCK_MAP, .unlockId = WILDS_MAP});
    if (kindName == "hero")
        return unlockNext(UNLOCK_HERO, HEROES,
                          [&](u32 i) { return ConstHeroGet(i).cost && !GameHasHero(player, i); });
    if (kindName == "item")
        return unlockNext(UNLOCK_ITEM, ITEM_PVP_UNLOCKS,
                          [](u32 i) { return ConstItemPvpGetUnlock(i).file != 0; });
    unlockNext(UNLOCK_SKILL, SKILLS, [](u32 i) { return ConstSkillGet(i).isUnlockable; });
}

static const GameCommand COMMANDS[] = {
    {"unlock", "KIND: unlocks another hero, item, skill or map", RunUnlockCommand}};
const PeerTopic PEER_ACCTCLIUNLOCK = {.commands = COMMANDS, .onMapLoaded = OnMapLoaded};
