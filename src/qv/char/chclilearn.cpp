/*
 * Counts how many copies of each skill the character has learned, and relays the offers that let
 * the player place, capture or choose a skill. A full list arrives in parts and is gathered aside,
 * then replaces the counts at once; later messages add or remove single copies. Offers are checked
 * and broadcast without being stored, so the answer functions rely on the caller to know what was
 * offered. A sealed deck goes to the preferences instead of the topic state.
 */
#include "qv/char/chclilearn.h"
#include "qv/char/chcli.h"
#include "qv/char/chcliskill.h"
#include "qv/char/chclistate.h"
#include "qv/const/constdeck.h"
#include "qv/const/constskill.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>

namespace {

struct LearnedSkills {
    static constexpr Topic TOPIC = TOPIC_CHCLILEARN;

    // A skill without copies has no entry. CharCliSkillNextLearned depends on this, since it
    // returns keys without looking at counts.
    std::map<u32, u32> copiesBySkill;
    std::map<u32, u32> incomingCopies;  // a list whose end has not arrived yet
};

LearnedSkills & State() { return TopicState<LearnedSkills>(); }
bool IsSkill(u32 skill) { return skill && skill < SKILLS; }

constexpr u32 MAX_COPIES = 32;

}  // namespace

// --- messages -------------------------------------------------------------------------------------------------

static void OnSkills(const LearnedSkillsMsg & message) {
    LearnedSkills & state = State();
    // Drops what is left of a list that never reached its end.
    if (message.isFirst) state.incomingCopies.clear();
    // The list names a skill once per copy, so three entries of one skill make a count of 3. A bad
    // id or a copy beyond 32 is skipped and the rest still counts. IsSkill is tested first, so a
    // bad id creates no entry.
    for (const u32 skill : message.skills)
        if (TOPIC_CHECK(IsSkill(skill) && state.incomingCopies[skill] < MAX_COPIES))
            ++state.incomingCopies[skill];
    // Until the last part arrives, queries go on answering from the old counts.
    if (!message.isLast) return;
    state.copiesBySkill = std::move(state.incomingCopies);
    // A map that has been moved from need not be empty, so it is cleared explicitly.
    state.incomingCopies.clear();
    FrameBroadcast(SkillsReplaced{});
}

static void OnSkillChanged(const LearnedSkillChangedMsg & message) {
    if (!TOPIC_CHECK(IsSkill(message.skill))) return;
    std::map<u32, u32> & copiesBySkill = State().copiesBySkill;
    const auto it = copiesBySkill.find(message.skill);
    const u32 count = it == copiesBySkill.end() ? 0 : it->second;
    if (message.isLearned) {
        if (!TOPIC_CHECK(count < MAX_COPIES)) return;
        copiesBySkill[message.skill] = count + 1;
        // Copies are numbered from 0: with two copies known, the count becomes 3 and the new copy
        // has index 2.
        FrameBroadcast(SkillLearned{.skill = message.skill, .copyIndex = count});
    } else if (TOPIC_CHECK(count)) {
        // The last copy takes its entry along, or the skill would still be listed as learned.
        if (count == 1)
            copiesBySkill.erase(it);
        else
            it->second = count - 1;
        // The highest index is the one that goes: of three copies, index 2 is forgotten, and 0 and
        // 1 remain.
        FrameBroadcast(SkillForgotten{.skill = message.skill, .copyIndex = count - 1});
    }
}

static void OnCaptureOffer(const LearnCaptureOfferMsg & message) {
    // An offer without bosses is the signal that the capture is over.
    if (!message.bosses.count) {
        FrameBroadcast(SkillCaptureEnded{});
        return;
    }
    // Unlike in OnSkills, one bad id rejects the whole message. The event points into the
    // message's own arrays, so listeners must copy what they keep.
    if (!TOPIC_CHECK(std::all_of(message.skills.begin(), message.skills.end(), IsSkill) &&
                     std::all_of(message.bosses.begin(), message.bosses.end(),
                                 [](u32 agent) { return agent && agent < AGENT_IDS; })))
        return;
    FrameBroadcast(SkillCaptureOffered{message.bosses.count, message.bosses.items, message.skills.count,
                                       message.skills.items});
}

static void OnPlacementOffer(const LearnPlaceOfferMsg & message) {
    if (TOPIC_CHECK(IsSkill(message.skill) && message.agent < AGENT_IDS))
        FrameBroadcast(SkillPlacementOffered{message.skill, message.agent, message.isOwned != 0});
}

static void OnTomeOffer(const LearnTomeOfferMsg & message) {
    if (TOPIC_CHECK(message.item && message.profession < CHAR_PROFESSIONS))
        FrameBroadcast(TomeOffered{message.item, message.profession, message.isElite != 0});
}

static void OnSealedDeck(const SealedDeckMsg & message) {
    // Keep the choices that the player has made for this deck.
    if (PrefGetValue(PREF_VALUE_SEALED_SEED) == message.seed) return;
    // Storing the seed makes a repeated message for the same deck return above. A new seed resets
    // the count and switches all chapters on.
    PrefSetValue(PREF_VALUE_SEALED_SEED, message.seed);
    PrefSetValue(PREF_VALUE_SEALED_COUNT, SEALED_DECK_COUNT);
    for (u32 i = 0; i < SEALED_DECK_CHAPTERS; ++i) PrefSetFlag(PrefFlagNth(PREF_FLAG_SEALED_C0, i), true);
    FrameBroadcast(SealedDeckChanged{message.seed});
    FrameBroadcast(SkillBarChanged{CharCliAgentGetControlled()});
}

// --- queries and requests -------------------------------------------------------------------------------------

u32 CharCliSkillGetInventoryCount(u32 skill) {
    const auto & copiesBySkill = State().copiesBySkill;
    const auto it = copiesBySkill.find(skill);
    return it == copiesBySkill.end() ? 0 : it->second;
}
u32 CharCliSkillNextLearned(u32 skill) {
    const auto & copiesBySkill = State().copiesBySkill;
    // Finds the first key above the given one: with skills 5 and 9 learned, 0 gives 5, 5 gives 9,
    // and 9 gives 0.
    const auto next = copiesBySkill.upper_bound(skill);
    return next == copiesBySkill.end() ? 0 : next->first;
}

u32 CharCliAgentGetSecondaryBits(u32 agent) {
    // An agent without a record has no choices, so the result is 0.
    const CharRecord * record = CharGetState().FindChar(agent);
    return record ? record->secondaryChoices : 0;
}
bool CharCliAgentSetSecondary(u32 agent, u32 profession) {
    return VERIFY(profession < CHAR_PROFESSIONS) &&
           TopicSend(LearnSetSecondary{.agent = agent, .profession = profession});
}

// The slot is not checked against the bar, because SKILL_PLACE_LATER is a valid answer too.
bool CharCliSkillPlaceLearned(u32 slot) { return TopicSend(LearnPlaceInSlot{.slot = slot}); }
bool CharCliSkillCapture(u32 skill) { return TopicSend(LearnCapture{.skill = skill}); }
bool CharCliSkillCaptureCancel() { return TopicSend(LearnCaptureNothing{}); }
bool ItemCliUseTome(u32 item, u32 skill) { return TopicSend(LearnUseTome{.item = item, .skill = skill}); }

static constexpr MsgDef SENT[] = {MsgSent<LearnPlaceInSlot>(), MsgSent<LearnSetSecondary>(),
                                  MsgSent<LearnCapture>(), MsgSent<LearnCaptureNothing>(),
                                  MsgSent<LearnUseTome>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnSkills>(),       MsgReceived<OnSkillChanged>(),
                                      MsgReceived<OnCaptureOffer>(), MsgReceived<OnPlacementOffer>(),
                                      MsgReceived<OnTomeOffer>(),    MsgReceived<OnSealedDeck>()};
const TopicMessages CHCLILEARN_MESSAGES = {SENT, RECEIVED};
