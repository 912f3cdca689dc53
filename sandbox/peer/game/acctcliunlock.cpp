// What the account has unlocked: plain skills and most of the equipment for matches. The rest comes by command.
#include "qv/state/msg/acctcliunlock.h"
#include "qv/const/constitem.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamepeople.h"
#include <bitset>

namespace {

struct Unlocked {  // by a player
    static constexpr Topic TOPIC = TOPIC_ACCTCLIUNLOCK;

    std::bitset<SKILLS> skills;
    std::bitset<ITEM_PVP_UNLOCKS> items;
    u32 heroes = 0;
};

}  // namespace

template <usize N>
static void TellAll(GamePlayer & player, UnlockKind kind, const std::bitset<N> & bits) {
    constexpr u32 BITS = 32;
    UnlockTellAll tell = {.kind = kind};
    tell.words.count = (N + BITS - 1) / BITS;
    for (u32 i = 0; i < N; ++i) tell.words.items[i / BITS] |= static_cast<u32>(bits.test(i)) << i % BITS;
    player.Send(tell);
}

static void OnView(GamePlayer & player) {
    Unlocked & has = player.states.Get<Unlocked>();
    for (u32 skill = 1; skill < SKILLS; ++skill)
        if (ConstSkillGet(skill).isUnlockable && !(ConstSkillGet(skill).flags & SKILL_ELITE))
            has.skills.set(skill);
    for (u32 item = 0; item < ITEM_PVP_UNLOCKS; ++item)
        if (item % 4 != 1 && ConstItemPvpGetUnlock(item).file) has.items.set(item);
    TellAll(player, UNLOCK_SKILL, has.skills);
    TellAll(player, UNLOCK_ITEM, has.items);
}

static void DoUnlock(GamePlayer & player, const std::string & what) {
    constexpr u32 HEROES_TO_MEET = 3, WILDS = 6;
    Unlocked & has = player.states.Get<Unlocked>();
    if (what == "hero") {
        constexpr GameClass LOOKS[HEROES_TO_MEET] = {CLASS_GUARD, CLASS_TOWNSWOMAN, CLASS_MERCHANT};
        const u32 hero = has.heroes++ % HEROES_TO_MEET;
        player.Send(
            UnlockTell{.kind = UNLOCK_HERO, .number = 1 + hero, .charClass = CHAR_OF_CLASS + LOOKS[hero]});
    } else if (what == "map") {
        player.Send(UnlockTell{.kind = UNLOCK_MAP, .number = WILDS});
    } else if (what == "item") {
        for (u32 item = 0; item < ITEM_PVP_UNLOCKS; ++item)
            if (ConstItemPvpGetUnlock(item).file && !has.items.test(item)) {
                has.items.set(item);
                return player.Send(UnlockTell{.kind = UNLOCK_ITEM, .number = item});
            }
        GameTell(player, "You have them all.");
    } else {
        for (u32 skill = 1; skill < SKILLS; ++skill)
            if (ConstSkillGet(skill).isUnlockable && !has.skills.test(skill)) {
                has.skills.set(skill);
                return player.Send(UnlockTell{.kind = UNLOCK_SKILL, .number = skill});
            }
        GameTell(player, "You have them all.");
    }
}

static const GameCommand COMMANDS[] = {{"unlock", "hero, item, skill or map: one more", DoUnlock}};
const PeerTopic PEER_ACCTCLIUNLOCK = {.commands = COMMANDS, .onView = OnView};
