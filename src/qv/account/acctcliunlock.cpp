#include "qv/account/acctcliunlock.h"
#include "engine/text/text.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/topic.h"
#include <bitset>

struct Unlocks {
    static constexpr Topic TOPIC = TOPIC_ACCTCLIUNLOCK;

    std::bitset<SKILLS> skills;
    std::bitset<ITEM_PVP_UNLOCKS> items;
    bool hasReceivedItems = false;
    u32 heroClasses[HEROES] = {};
};

template <usize N>
static void UnpackBits(const MsgArray<u32, UNLOCK_WORDS> & words, std::bitset<N> * bits) {
    constexpr u32 WORD_BITS = 32;
    for (u32 i = 0; i < N; ++i)
        bits->set(i, i / WORD_BITS < words.count && words.items[i / WORD_BITS] >> i % WORD_BITS & 1);
}

static void OnAllUnlocks(const AllUnlocksMsg & message) {
    if (!TOPIC_CHECK(message.kind == UNLOCK_ITEM || message.kind == UNLOCK_SKILL)) return;
    Unlocks & state = TopicState<Unlocks>();
    if (message.kind == UNLOCK_SKILL) {
        UnpackBits(message.words, &state.skills);
        FrameBroadcast(SkillUnlocksReplaced{});
    } else {
        UnpackBits(message.words, &state.items);
        state.hasReceivedItems = true;
        FrameBroadcast(PvpUnlocksReady{});
    }
}

static void OnUnlock(const UnlockMsg & message) {
    constexpr u32 ID_LIMITS[UNLOCKS] = {ITEM_PVP_UNLOCKS, HEROES, SKILLS, MAP_COUNT};
    if (!TOPIC_CHECK(message.kind < UNLOCKS) || !TOPIC_CHECK(message.unlockId < ID_LIMITS[message.kind]))
        return;
    const u32 id = message.unlockId;
    switch (message.kind) {
    case UNLOCK_ITEM:
        TopicState<Unlocks>().items.set(id);
        FrameBroadcast(ItemUnlocked{id});
        break;
    case UNLOCK_HERO:
        TopicState<Unlocks>().heroClasses[id] = message.charClass;
        FrameBroadcast(HeroUnlocked{id});
        break;
    case UNLOCK_SKILL:
        TopicState<Unlocks>().skills.set(id);
        FrameBroadcast(SkillUnlocked{id});
        break;
    case UNLOCK_MAP: FrameBroadcast(MissionUnlocked{.map = id, .isNew = true}); break;
    }
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnAllUnlocks>(), MsgReceived<OnUnlock>()};
const TopicMessages ACCTCLIUNLOCK_MESSAGES = {{}, RECEIVED};

bool AcctCliIsSkillUnlocked(u32 skill) { return skill < SKILLS && TopicState<Unlocks>().skills.test(skill); }
bool AcctCliIsPvpUnlocked(u32 unlock) {
    return unlock < ITEM_PVP_UNLOCKS && TopicState<Unlocks>().items.test(unlock);
}
u32 AcctCliGetHeroClass(u32 hero) { return hero < HEROES ? TopicState<Unlocks>().heroClasses[hero] : 0; }
bool AcctCliPvpUnlocksReady() { return TopicState<Unlocks>().hasReceivedItems; }

bool AcctCliGetUnlockDescription(u32 unlock, const CodedChar ** title, const CodedChar ** text) {
    const ConstPvpUnlock & row = ConstItemPvpGetUnlock(unlock);
    if (row.nameText == TEXT_UNKNOWN) return false;
    *title = TextEncode(row.nameText);
    if (text) *text = row.descriptionText == TEXT_EMPTY ? nullptr : TextEncode(row.descriptionText);
    return true;
}
