/*
 * Mirrors what the server reports about heroes and pets, and sends the player's orders for them. A
 * hero enters the pool first; activation then adds a record to the party list and writes its agent
 * into the pool entry, and DeactivateHero undoes both. Pets live apart, in a map by agent.
 * Requests do not touch this state: it changes when messages arrive, and the handlers then
 * broadcast the events. Listeners may change the lists during a broadcast, so handlers work with
 * copies once an event can go out.
 */
#include "qv/char/chclihero.h"
#include "base/rtl/str.h"
#include "engine/agent/agent.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chcliskill.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>
#include <string>
#include <vector>

namespace {

constexpr usize MAX_PETS = 256;

// The disabled flag stays outside HeroData, so holders of that struct have to ask
// CharCliHeroIsDisabled.
struct PoolEntry {
    HeroData data = {};
    bool isDisabled = false;
};
// Owns the text of the name; data.name is only a pointer that GetPetData sets before the data is
// handed out.
struct Pet {
    PetData data = {};
    std::u16string name;
};
struct Heroes {
    static constexpr Topic TOPIC = TOPIC_CHCLIHERO;

    std::vector<PoolEntry> pool;           // in the order of arrival
    std::vector<ActiveHero> activeHeroes;  // in the order of arrival
    std::map<u32, Pet> pets;               // by agent
    // Stays 0 until the server sends a limit.
    u32 limit = 0;
};

}  // namespace

static Heroes & State() { return TopicState<Heroes>(); }

// The result points into a vector, so it is good only until a hero is added to or removed from the
// pool. Look the hero up again after any broadcast.
static PoolEntry * FindInPool(u32 hero) {
    auto & pool = State().pool;
    const auto it =
        std::ranges::find_if(pool, [=](const PoolEntry & entry) { return entry.data.heroId == hero; });
    return it == pool.end() ? nullptr : &*it;
}
static ActiveHero * FindActiveHero(u32 agent) {
    auto & activeHeroes = State().activeHeroes;
    const auto it = std::ranges::find(activeHeroes, agent, &ActiveHero::agent);
    // Agent 0 means "not active" in the pool, so it must not match a hero here.
    return it == activeHeroes.end() || !agent ? nullptr : &*it;
}
static Pet * FindPet(u32 agent) {
    const auto it = State().pets.find(agent);
    return it == State().pets.end() ? nullptr : &it->second;
}

// --- messages -----------------------------------------------------------------------------------------------

static void OnHeroInPool(const HeroPoolMsg & message) {
    // The secondary profession may equal CHAR_PROFESSIONS while the primary may not, so code that
    // uses it as an index has to test it first.
    if (!TOPIC_CHECK(message.hero && message.hero < HEROES && message.primary < CHAR_PROFESSIONS &&
                     message.secondary <= CHAR_PROFESSIONS))
        return;
    PoolEntry * entry = FindInPool(message.hero);
    const bool isNew = !entry;
    if (isNew) entry = &State().pool.emplace_back();
    // The old state is copied before it is overwritten: the agent is carried over below, and the
    // disabled flag decides which event goes out. For a new entry both are still zero.
    const PoolEntry previous = *entry;
    HeroData & data = entry->data;
    // Replaces the whole struct. The message does not name an agent, so without the carry-over a
    // hero in the party would look inactive after an update.
    data = {.heroId = message.hero,
            .agent = previous.data.agent,
            .level = message.level,
            .primary = message.primary,
            .secondary = message.secondary,
            .model = {message.modelFile, message.appearance},
            .flags = message.flags,
            .hasName = *message.name != 0};
    StrCopy(data.name, TopicCleanName(message.name).c_str(), ArrayLength(data.name));
    std::copy(message.items.begin(), message.items.end(), data.items);
    std::copy(message.dyes.begin(), message.dyes.end(), data.dyes);
    entry->isDisabled = message.isDisabled;
    // Events use this copy because a listener may change the pool and so move or remove the entry.
    // The pointer in HeroAddedToPool is therefore good only during the broadcast.
    const PoolEntry updated = *entry;
    // A hero that arrives disabled is reported only as added. HeroDisabled and HeroEnabled mark a
    // change of a hero already known.
    if (isNew) {
        FrameBroadcast(HeroAddedToPool{&updated.data});
    } else if (previous.isDisabled != updated.isDisabled) {
        if (updated.isDisabled)
            FrameBroadcast(HeroDisabled{updated.data.heroId});
        else
            FrameBroadcast(HeroEnabled{updated.data.heroId});
    }
    // Sent for each update of a known hero, even if the appearance is the same as before.
    if (!isNew) FrameBroadcast(HeroAppearanceChanged{updated.data.heroId, updated.data.agent});
}

// Does nothing for a hero that is not active, so callers need not test that first. The event comes
// last, when the party list and the pool agree that the hero is gone.
static void DeactivateHero(u32 hero) {
    auto & activeHeroes = State().activeHeroes;
    const auto it = std::ranges::find(activeHeroes, hero, &ActiveHero::heroId);
    if (it == activeHeroes.end()) return;
    // Copied because the erase destroys the record, whose agent is still needed for the cleanup
    // and the event.
    const ActiveHero oldHero = *it;
    activeHeroes.erase(it);
    if (PoolEntry * const entry = FindInPool(hero)) entry->data.agent = 0;
    if (!AgentValidate(oldHero.agent)) {  // not visible, so no agent's removal will clean up
        CharCliForgetSkillBar(oldHero.agent);
        CharCliForgetAttribs(oldHero.agent);
    }
    FrameBroadcast(HeroDeactivated{oldHero.heroId, oldHero.agent});
}
static void OnHeroActive(const HeroActiveMsg & message) {
    PoolEntry * const entry = FindInPool(message.hero);
    if (!TOPIC_CHECK(entry && message.agent && message.agent < AGENT_IDS && message.aiMode < CHAR_AI_MODES))
        return;
    // A second activation replaces the first, so a hero is never listed twice. If hero 5 is active
    // as agent 40 and now arrives as agent 52, listeners get HeroDeactivated for 40 and then
    // HeroActivated for 52, and the hero moves to the end of the order.
    DeactivateHero(message.hero);
    // Listeners of HeroDeactivated may have changed the pool.
    if (PoolEntry * const newEntry = FindInPool(message.hero)) newEntry->data.agent = message.agent;
    const ActiveHero hero = {.heroId = message.hero,
                             .agent = message.agent,
                             .inventory = message.inventory,
                             .aiMode = message.aiMode,
                             .target = 0};
    // The list gets its own copy. The event points to the local one, which stays in place even if
    // a listener changes the list, but is gone when this handler returns.
    State().activeHeroes.push_back(hero);
    FrameBroadcast(HeroActivated{&hero});
}
static void OnHeroInactive(const HeroInactiveMsg & message) { DeactivateHero(message.hero); }

static void OnHeroRemovedFromPool(const HeroPoolRemovedMsg & message) {
    // Runs before the entry is erased, so listeners of HeroDeactivated can still read the hero's
    // data from the pool.
    DeactivateHero(message.hero);
    // Removal has no event of its own: it is reported as HeroDisabled, and only if the hero was in
    // the pool.
    if (std::erase_if(State().pool,
                      [&](const PoolEntry & entry) { return entry.data.heroId == message.hero; }))
        FrameBroadcast(HeroDisabled{message.hero});
}

// A pet with a locked target keeps its previous mode, and returns to it afterwards.
static void OnAiMode(const HeroModeMsg & message) {
    if (!TOPIC_CHECK(message.aiMode < CHAR_AI_MODES)) return;
    // Heroes are tried before pets, and an agent that is neither is ignored without an event.
    if (ActiveHero * const hero = FindActiveHero(message.agent)) {
        hero->aiMode = message.aiMode;
        FrameBroadcast(HeroModeChanged{hero->heroId, message.agent, message.aiMode});
    } else if (Pet * const pet = FindPet(message.agent); pet && !pet->data.target) {
        pet->data.aiMode = message.aiMode;
        FrameBroadcast(PetModeChanged{message.agent, message.aiMode});
    }
}
static void OnTargetLocked(const HeroTargetMsg & message) {
    if (ActiveHero * const hero = FindActiveHero(message.agent)) {
        hero->target = message.target;
        FrameBroadcast(HeroTargetLocked{hero->heroId, message.agent, message.target});
    } else if (Pet * const pet = FindPet(message.agent)) {
        // A target other than 0 makes OnAiMode ignore new modes for this pet; 0 lets them through
        // again.
        pet->data.target = message.target;
        FrameBroadcast(PetTargetLocked{message.agent, message.target});
    }
}
static void OnHeroLimit(const HeroLimitMsg & message) { State().limit = message.limit; }

static void OnPet(const PetMsg & message) {
    auto & pets = State().pets;
    if (!TOPIC_CHECK(message.agent && message.agent < AGENT_IDS && message.aiMode < CHAR_AI_MODES &&
                     TopicIsValidText(message.name) && TopicHasSpace(pets, message.agent, MAX_PETS)))
        return;
    // Creates the pet if the agent is new; otherwise the known one is updated in place.
    Pet & pet = pets[message.agent];
    pet.name = message.name;
    // The message carries no target, so the old one is kept, which is 0 for a new pet. The name
    // pointer becomes null here until GetPetData sets it.
    pet.data = {.agent = message.agent,
                .owner = message.owner,
                .aiMode = message.aiMode,
                .model = {message.modelFile, 0},
                .target = pet.data.target};
    FrameBroadcast(PetAgentChanged{message.agent});
    FrameBroadcast(PetChanged{message.agent});
}
static void OnPetRemoved(const PetRemovedMsg & message) {
    // The event goes out only if the agent really was a known pet.
    if (State().pets.erase(message.agent)) FrameBroadcast(PetRemoved{message.agent});
}

static void OnStylist(const HeroStylistOpenedMsg &) { FrameBroadcast(StylistOpened{}); }
static void OnMercenaryRegister(const HeroRegisterOpenedMsg &) { FrameBroadcast(MercenariesOpened{}); }

// --- queries ------------------------------------------------------------------------------------------------

const ActiveHero * CharCliHeroEnum(u32 * cursor) {
    // The cursor is an index, so removing a hero during the loop makes it skip one.
    const auto & activeHeroes = State().activeHeroes;
    return *cursor < activeHeroes.size() ? &activeHeroes[(*cursor)++] : nullptr;
}
u32 CharCliHeroGetCount() { return static_cast<u32>(State().activeHeroes.size()); }
u32 CharCliHeroLimit() { return State().limit; }
const ActiveHero * CharCliHeroGetByAgent(u32 agent) { return FindActiveHero(agent); }
const HeroData * CharCliHeroPoolEnum(u32 * cursor) {
    const auto & pool = State().pool;
    return *cursor < pool.size() ? &pool[(*cursor)++].data : nullptr;
}
const HeroData * CharCliHeroDataGet(u32 hero) {
    const PoolEntry * const entry = FindInPool(hero);
    return entry ? &entry->data : nullptr;
}
bool CharCliHeroIsDisabled(u32 hero) {
    const PoolEntry * const entry = FindInPool(hero);
    return entry && entry->isDisabled;
}

// Sets the pointer at each read, because a later message may give the string a new buffer. An
// unnamed pet gets null, not an empty text.
static const PetData * GetPetData(Pet & pet) {
    pet.data.name = pet.name.empty() ? nullptr : reinterpret_cast<const CodedChar *>(pet.name.c_str());
    return &pet.data;
}
const PetData * CharCliPetEnum(u32 * cursor) {
    // The cursor is the agent returned last, not an index. With pets 12 and 30, cursor 0 yields
    // 12, 12 yields 30, and 30 yields null. Agent 0 is never stored, so starting there misses
    // none, and removing a pet between calls does not upset the loop.
    const auto next = State().pets.upper_bound(*cursor);
    if (next == State().pets.end()) return nullptr;
    *cursor = next->first;
    return GetPetData(next->second);
}
const PetData * CharCliPetGet(u32 agent) {
    Pet * const pet = FindPet(agent);
    return pet ? GetPetData(*pet) : nullptr;
}

// --- requests -------------------------------------------------------------------------------------------

static bool IsInTown() { return MissionCliGetMap() == MISSION_MAP_OUTPOST; }

bool CharCliHeroAddToParty(u32 hero) { return IsInTown() && TopicSend(HeroAdd{.hero = hero}); }
bool CharCliHeroKickFromParty(u32 hero) {
    // With no hero in the party there is nobody to dismiss, so nothing is sent, not even for
    // HEROES.
    return IsInTown() && CharCliHeroGetCount() && TopicSend(HeroKick{.hero = hero});
}
bool CharCliHeroSetAiMode(u32 agent, u32 mode) {
    return VERIFY(mode < CHAR_AI_MODES) && TopicSend(HeroSetMode{.agent = agent, .aiMode = mode});
}
bool CharCliHeroLockTarget(u32 agent, u32 target) {
    return TopicSend(HeroLockTarget{.agent = agent, .target = target});
}
bool CharCliHeroDropBundle(u32 agent) { return TopicSend(HeroDropBundle{.agent = agent}); }
bool CharCliHeroToggleSkill(u32 agent, u32 slot) {
    return VERIFY(slot < SKILL_SLOTS) && TopicSend(HeroToggleSkill{.agent = agent, .slot = slot});
}
bool CharCliHeroUseSkill(u32 agent, u32 slot, u32 target) {
    u32 skill = 0, copyIndex = 0;
    if (!VERIFY(slot < SKILL_SLOTS) || IsInTown()) return false;
    // The message names the skill and its copy rather than the slot, so the slot is resolved here.
    // If skill stays 0, nothing is sent.
    CharCliSkillGetHotKey(agent, slot, &skill, &copyIndex);
    return skill &&
           TopicSend(HeroUseSkill{.agent = agent, .skill = skill, .copyIndex = copyIndex, .target = target});
}
bool CharCliHeroCancelSkill(u32 agent, u32 slot) {
    u32 skill = 0, copyIndex = 0;
    if (!VERIFY(slot < SKILL_SLOTS) || IsInTown()) return false;
    // Resolved as in CharCliHeroUseSkill, so the slot must still hold the skill that is to be
    // cancelled.
    CharCliSkillGetHotKey(agent, slot, &skill, &copyIndex);
    return skill && TopicSend(HeroCancelSkill{.agent = agent, .skill = skill, .copyIndex = copyIndex});
}

bool CharCliSetAppearance(u32 appearance) { return TopicSend(CharSetAppearance{.appearance = appearance}); }

// Voices are sent shifted by one, which keeps 0 free for the release: voice 0 goes out as 1, voice
// 3 as 4.
constexpr u32 NO_VOICE = 0, FIRST_VOICE = 1;  // NO_VOICE: the mercenary is released

static bool SetMercenary(u32 hero, u32 voice) {
    // Mercenaries occupy one run of hero ids; other heroes are refused before anything is sent.
    if (!VERIFY(hero >= ConstCharMercenaryHero(0) && hero < ConstCharMercenaryHero(MERCENARIES)))
        return false;
    const HeroData * const mercenary = CharCliHeroDataGet(hero);
    // A hero in the party leaves it first, because the new mercenary has another appearance.
    if (mercenary && mercenary->agent) CharCliHeroKickFromParty(hero);
    return TopicSend(HeroSetMercenary{.hero = hero, .voice = voice});
}
bool CharCliMercenaryCreate(u32 hero, u32 voice) { return SetMercenary(hero, FIRST_VOICE + voice); }
bool CharCliMercenaryRelease(u32 hero) { return SetMercenary(hero, NO_VOICE); }

static constexpr MsgDef SENT[] = {
    MsgSent<HeroSetMode>(),      MsgSent<HeroLockTarget>(), MsgSent<HeroDropBundle>(),
    MsgSent<HeroToggleSkill>(),  MsgSent<HeroUseSkill>(),   MsgSent<HeroCancelSkill>(),
    MsgSent<HeroAdd>(),          MsgSent<HeroKick>(),       MsgSent<CharSetAppearance>(),
    MsgSent<HeroSetMercenary>(),
};
// The handlers are static and named nowhere else, so one that is missing from this table is never
// called.
static constexpr MsgDef RECEIVED[] = {
    MsgReceived<OnHeroInPool>(), MsgReceived<OnHeroActive>(),        MsgReceived<OnHeroInactive>(),
    MsgReceived<OnAiMode>(),     MsgReceived<OnTargetLocked>(),      MsgReceived<OnHeroLimit>(),
    MsgReceived<OnPet>(),        MsgReceived<OnPetRemoved>(),        MsgReceived<OnHeroRemovedFromPool>(),
    MsgReceived<OnStylist>(),    MsgReceived<OnMercenaryRegister>(),
};
const TopicMessages CHCLIHERO_MESSAGES = {SENT, RECEIVED};
