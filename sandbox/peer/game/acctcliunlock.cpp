// What the account has unlocked for all its characters: plain skills and most of the equipment for matches from the
// beginning, the rest for reward points, in the shop, or by command.
#include "qv/state/msg/acctcliunlock.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/server/peeraccount.h"

static constexpr char BLOCK[] = "unlocked";  // "s17 h3 "

static GameSaveData & KeptOf(GamePlayer & player) {  // without an account, as in tests, his own
    return player.account ? player.account->saveData : player.character->saveData;
}
static std::string Word(u32 kind, u32 number) {
    constexpr char KINDS[] = {'p', 'h', 's', 'm'};  // by UnlockKind
    return KINDS[kind] + std::to_string(number) + ' ';
}

// Those of a chapter, of all chapters, or of one together with what all share.
static bool HasBoughtSkills(const GamePlayer & player, u32 chapter) {
    constexpr u32 SHARED = 28, ALL = 88, FORMER[] = {15, 17, 18};  // features
    const auto has = [&](u32 feature) {
        return player.account && player.account->features.contains(feature);
    };
    if (has(SHARED + chapter) || has(ALL)) return true;
    return chapter ? chapter <= ArrayLength(FORMER) && has(FORMER[chapter - 1])
                   : std::ranges::any_of(FORMER, has);
}

bool GameHasUnlocked(GamePlayer & player, u32 kind, u32 number) {
    constexpr u32 FITTINGS = 33;  // a feature: all items
    if (KeptOf(player)[BLOCK].find(Word(kind, number)) != std::string::npos) return true;
    if (kind == UNLOCK_SKILL) {
        const ConstSkill & row = ConstSkillGet(number);
        const auto isOnFirstBar = [&] {  // heroes begin with it
            return GameMakeStartingSkillBar(row.profession)->Find(number, 0) < SKILL_SLOTS;
        };
        return row.isUnlockable &&
               (!(row.flags & SKILL_ELITE) || HasBoughtSkills(player, row.chapter) || isOnFirstBar());
    }
    return kind == UNLOCK_ITEM && ConstItemPvpGetUnlock(number).file &&
           (number % 4 != 1 || (player.account && player.account->features.contains(FITTINGS)));
}

void GameUnlock(GamePlayer & player, u32 kind, u32 number) {
    KeptOf(player)[BLOCK] += Word(kind, number);
    const UnlockMsg tell = {
        .kind = kind, .number = number, .charClass = kind == UNLOCK_HERO ? GameHeroClass(number) : 0};
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (GamePlayer * other : instance.players) {
            if (other != &player && (!player.account || other->account != player.account)) continue;
            if (kind == UNLOCK_HERO && other->hasLoadedMap && !GameHasHero(*other, number))
                GameGainHero(*other, number);
            other->Send(tell);
            if (kind == UNLOCK_SKILL && other->hasLoadedMap && other->character->saveData.contains("matches"))
                GameSendSkills(*other);
        }
}

template <u32 COUNT>
static void TellAll(GamePlayer & player, UnlockKind kind) {
    constexpr u32 BITS = 32;
    AllUnlocksMsg tell = {.kind = kind};
    tell.words.count = (COUNT + BITS - 1) / BITS;
    for (u32 i = 1; i < COUNT; ++i)
        tell.words.items[i / BITS] |= u32{GameHasUnlocked(player, kind, i)} << i % BITS;
    player.Send(tell);
}

static void OnView(GamePlayer & player) {
    TellAll<SKILLS>(player, UNLOCK_SKILL);
    TellAll<ITEM_PVP_UNLOCKS>(player, UNLOCK_ITEM);
}

static void DoUnlock(GamePlayer & player, const std::string & what) {
    constexpr u32 WILDS = 6;
    const auto next = [&](UnlockKind kind, u32 count, auto isThere) {
        for (u32 i = 1; i < count; ++i)
            if (isThere(i) && !GameHasUnlocked(player, kind, i)) return GameUnlock(player, kind, i);
        GameSendSystemText(player, "You have already unlocked everything of this kind.");
    };
    if (what == "map") return player.Send(UnlockMsg{.kind = UNLOCK_MAP, .number = WILDS});
    if (what == "hero")
        return next(UNLOCK_HERO, HEROES,
                    [&](u32 i) { return ConstHeroGet(i).cost && !GameHasHero(player, i); });
    if (what == "item")
        return next(UNLOCK_ITEM, ITEM_PVP_UNLOCKS, [](u32 i) { return ConstItemPvpGetUnlock(i).file != 0; });
    next(UNLOCK_SKILL, SKILLS, [](u32 i) { return ConstSkillGet(i).isUnlockable; });
}

static const GameCommand COMMANDS[] = {
    {"unlock", "KIND: unlocks another hero, item, skill or map", DoUnlock}};
const PeerTopic PEER_ACCTCLIUNLOCK = {.commands = COMMANDS, .onView = OnView};
