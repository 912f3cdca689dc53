// Learned skills. New characters know the skills of their first bar, and two of each attribute. Others are learned
// from trainers and tomes, or captured from a boss.
#include "qv/char/chcli.h"
#include "qv/char/chclilearn.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclimap.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

struct SavedSkills {  // older versions always wrote 64 skills, whatever the count
    u32 secondary = PROFESSION_NONE;
    std::vector<u32> skills;  // learned in addition to those that everybody has
};
struct SkillLearner {
    static constexpr Topic TOPIC = TOPIC_CHCLILEARN;

    SavedSkills saved;
    std::vector<u32> offeredSkills;  // by a dead boss
    u32 unplacedSkill = 0;           // learned, but not yet on the bar
};
constexpr char SAVE_KEY_LEARNED_SKILLS[] = "learned";
constexpr const char16_t * BOSS_NAME = u"Harrow of the Fen";
constexpr u32 TOME_PROFESSION = PROFESSION_STORMCALLER;

u32 GetPrimaryProfession(const GamePlayer & player) {
    return CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
}

bool CanUseSkill(GamePlayer & player, const ConstSkill & skillData) {
    return !skillData.profession || skillData.profession == GetPrimaryProfession(player) ||
           skillData.profession == player.states.Get<SkillLearner>().saved.secondary;
}
bool CanLearnSkill(GamePlayer & player, const ConstSkill & skillData) {
    return skillData.isUnlockable && CanUseSkill(player, skillData);
}

bool HasChapter(const GamePlayer & player, u32 chapter) {
    return !player.account || player.account->HasChapter(chapter);
}

// One bit per profession. Heroes can have professions of all chapters.
u32 GetSecondaryChoiceBits(GamePlayer & player, const GameCharRef & charRef) {
    u32 choiceBits = 0;
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession)
        if (charRef.kind == GameCharRef::HERO ||
            HasChapter(player, ConstCharGetProfessionChapter(profession)))
            choiceBits |= 1u << profession;
    return choiceBits & ~(1u << GameGetProfessions(player, charRef).primary);
}

}  // namespace

// Skills of a previous secondary profession return when it is selected again. PvP characters know all skills that the
// account has unlocked.
std::vector<u32> GameGetLearnedSkills(GamePlayer & player) {
    constexpr u32 SKILLS_PER_ATTRIBUTE = 2;
    const bool isPvp = player.character->saveData.contains(SAVE_KEY_IS_PVP);
    std::vector<u32> skills = player.states.Get<SkillLearner>().saved.skills;
    std::erase_if(skills, [&](u32 skill) { return !CanUseSkill(player, ConstSkillGet(skill)); });
    const auto startingBar = GameMakeStartingSkillBar(GetPrimaryProfession(player));
    std::map<std::pair<u32, u32>, u32> counts;  // by profession and attribute
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & skillData = ConstSkillGet(skill);
        if (!CanLearnSkill(player, skillData)) continue;
        const bool isFreeSkill =
            ++counts[{skillData.profession, skillData.attribute}] <= SKILLS_PER_ATTRIBUTE;
        const bool isKnown = isFreeSkill || startingBar->FindSlot(skill) < SKILL_SLOTS ||
                             (isPvp && GameHasUnlocked(player, UNLOCK_SKILL, skill));
        if (isKnown && !std::ranges::count(skills, skill)) skills.push_back(skill);
    }
    return skills;
}

static void SaveSkills(GamePlayer & player) {
    const SavedSkills & savedSkills = player.states.Get<SkillLearner>().saved;
    std::vector<u32> words = {savedSkills.secondary, static_cast<u32>(savedSkills.skills.size())};
    words.insert(words.end(), savedSkills.skills.begin(), savedSkills.skills.end());
    player.character->saveData[SAVE_KEY_LEARNED_SKILLS].assign(reinterpret_cast<const char *>(words.data()),
                                                               words.size() * sizeof(u32));
    player.character->saveData["secondary"] = std::to_string(savedSkills.secondary);
}

static void LearnAndOfferSlot(GamePlayer & player, u32 skill, u32 bossId) {
    GameLearnSkill(player, skill);
    player.states.Get<SkillLearner>().unplacedSkill = skill;
    player.Send(LearnPlaceOfferMsg{.skill = skill, .agent = bossId, .isOwned = 1});
}

void GameSendSkills(GamePlayer & player) {
    const std::vector<u32> skills = GameGetLearnedSkills(player);
    for (usize sentCount = 0;;) {
        LearnedSkillsMsg msg = {.isFirst = !sentCount};
        while (sentCount < skills.size() && msg.skills.count < LearnedSkillsMsg::MAX_SKILLS)
            msg.skills.items[msg.skills.count++] = skills[sentCount++];
        msg.isLast = sentCount == skills.size();
        player.Send(msg);
        if (msg.isLast) return;
    }
}

void GameSendProfessions(GamePlayer & viewer, const GameAgent & agent) {
    const GameCharRef charRef = agent.player       ? GameCharRef{GameCharRef::SELF}
                                : agent.controller ? GameGetCharRef(*agent.controller, agent.id)
                                                   : GameCharRef{};
    if (charRef.kind != GameCharRef::SELF && charRef.kind != GameCharRef::HERO) return;
    GamePlayer & player = agent.player ? *agent.player : *agent.controller;
    const GameProfessions professions = GameGetProfessions(player, charRef);
    viewer.Send(CharProfessionsMsg{.agent = agent.id,
                                   .primary = professions.primary,
                                   .secondary = professions.secondary,
                                   .secondaryChoices = GetSecondaryChoiceBits(player, charRef)});
}

std::vector<u32> GameGetLearnableSkills(GamePlayer & player) {
    const std::vector<u32> learnedSkills = GameGetLearnedSkills(player);
    std::vector<u32> learnableSkills;
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & skillData = ConstSkillGet(skill);
        if (HasChapter(player, skillData.chapter) && CanLearnSkill(player, skillData) &&
            !std::ranges::count(learnedSkills, skill))
            learnableSkills.push_back(skill);
    }
    return learnableSkills;
}

void GameLearnSkill(GamePlayer & player, u32 skill) {
    SavedSkills & savedSkills = player.states.Get<SkillLearner>().saved;
    savedSkills.skills.push_back(skill);
    SaveSkills(player);
    player.Send(LearnedSkillChangedMsg{.skill = skill, .isLearned = 1});
}

// --- arrival and bosses

static void OnInstanceCreated(GameInstance & instance) {
    constexpr u32 EXTRA_LEVELS = 4;
    if (!GameIsExplorable(instance.key.map)) return;
    GameAgent boss = GameMakeMonster(CLASS_BRUTE, {}, EXTRA_LEVELS);
    boss.name = BOSS_NAME;
    boss.skillBar = GameMakeStartingSkillBar(PROFESSION_STORMCALLER);
    GameAddAgentAtTownPlace(instance, PLACE_TEACHER, std::move(boss));
}

static void OnSendAgents(GamePlayer & player) {
    if (player.isObserver) return;
    SkillLearner & learner = player.states.Get<SkillLearner>() = {};
    const auto & savedData = player.character->saveData[SAVE_KEY_LEARNED_SKILLS];
    constexpr u32 HEADER_WORDS = 2;  // the profession, and the number of skills
    std::vector<u32> words(savedData.size() / sizeof(u32));
    if (words.size() >= HEADER_WORDS) {
        std::memcpy(words.data(), savedData.data(), words.size() * sizeof(u32));
        learner.saved.secondary = words[0];
        words.resize(HEADER_WORDS + std::min<usize>(words[1], words.size() - HEADER_WORDS));
        learner.saved.skills.assign(words.begin() + HEADER_WORDS, words.end());
    }
    GameSendSkills(player);
}

// On maps with sealed decks, each character has its own.
static void OnWorldSent(GamePlayer & player) {
    constexpr u32 SEED_COUNT = 1000000;
    std::string & seed = player.character->saveData["deck"];
    if (!ConstSealedDeckIsMap(player.instance->key.map) || player.isObserver) return;
    if (seed.empty()) seed = std::to_string(1 + GameRandomBelow(*player.instance, SEED_COUNT));
    player.Send(SealedDeckMsg{.seed = static_cast<u32>(std::atoi(seed.c_str()))});
}

static std::vector<u32> GetCapturableSkills(GamePlayer & player) {
    constexpr usize MAX_SKILLS = 6;
    std::vector<u32> skills = GameGetLearnableSkills(player);
    skills.resize(std::min(skills.size(), MAX_SKILLS));
    return skills;
}
static void OfferSkillCapture(GamePlayer & player, u32 bossId) {
    SkillLearner & learner = player.states.Get<SkillLearner>();
    LearnCaptureOfferMsg msg = {.bosses = {1, {bossId}}};
    learner.offeredSkills = GetCapturableSkills(player);
    if (learner.offeredSkills.empty())
        return GameSendSystemText(player, "You already know all of this boss's skills.");
    for (const u32 skill : learner.offeredSkills) msg.skills.items[msg.skills.count++] = skill;
    player.Send(msg);
}

// The window would cover a fight, so the offer waits. Until then the dead boss stays, because clients only know the
// names of agents that exist.
static void OfferCaptureAfterFight(GameInstance & instance, u32 learnerId, u32 bossId) {
    constexpr u32 RETRY_MS = 1000;
    const GameAgent * const agent = GameFindAgent(instance, learnerId);
    GameAgent * const boss = GameFindAgent(instance, bossId);
    if (!agent || !boss) return;
    if (!agent->IsDead() && !GameIsInCombat(*agent->player)) return OfferSkillCapture(*agent->player, bossId);
    // The boss's body stays until the skills have been offered.
    boss->downUntilMs = std::max(boss->downUntilMs, GameGetWorld(instance).nowMs + 2 * RETRY_MS);
    GameRunAfter(instance, RETRY_MS, [=, instancePointer = &instance] {
        OfferCaptureAfterFight(*instancePointer, learnerId, bossId);
    });
}
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    if (agent.name != BOSS_NAME) return;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        if (GameIsInCombat(*player) && !GetCapturableSkills(*player).empty())
            GameSendSystemText(
                *player,
                agent.name + u" has a skill that you can capture. Stay nearby until the fight is over.");
        OfferCaptureAfterFight(instance, player->agentId, agent.id);
    }
}

// --- requests

static void OnSetSecondary(GamePlayer & player, const LearnSetSecondary & request) {
    const GameCharRef charRef = GameGetCharRef(player, request.agent);
    const GameAgent * const agent = GameFindAgent(*player.instance, request.agent);
    const bool isHero = charRef.kind == GameCharRef::HERO;
    if (!agent || (!isHero && charRef.kind != GameCharRef::SELF)) return;
    const bool canChange = GameIsOutpost(player.instance->key.map) && !player.simulatedError;
    const u32 choiceBits = GetSecondaryChoiceBits(player, charRef) | 1u << PROFESSION_NONE;
    if (canChange && request.profession < CHAR_PROFESSIONS && choiceBits >> request.profession & 1) {
        if (isHero) {
            GameSetHeroSecondary(player, charRef.heroId, request.profession);
            GameAttributes & attributes = GameGetHeroAttributes(player, charRef.heroId);
            // The new skills may need all attributes that were raised so far.
            for (u32 i = 0; i < ATTRIBUTES; ++i)
                attributes.targetRanks[i] =
                    std::max(attributes.targetRanks[i], std::exchange(attributes.baseRanks[i], 0u));
        } else {
            player.states.Get<SkillLearner>().saved.secondary = request.profession;
            SaveSkills(player);
        }
    }
    GameRemoveUnusableSkills(player, request.agent);
    GameBroadcastProperty(*player.instance, *agent, GameSendProfessions);
    GameUpdatePet(player, charRef);
    if (isHero) return GameSendHeroAttributes(player, charRef.heroId);
    if (const GameParty * const party = GameGetParty(player)) GameUpdateListing(*player.instance, party->id);
    GameSendSkills(player);
    GameSendAttributes(player);
}

static void OnCapture(GamePlayer & player, const LearnCapture & request) {
    SkillLearner & learner = player.states.Get<SkillLearner>();
    if (!std::ranges::count(learner.offeredSkills, request.skill)) return;
    learner.offeredSkills.clear();
    LearnAndOfferSlot(player, request.skill, player.agentId);
}

static void OnCaptureNothing(GamePlayer & player, const LearnCaptureNothing &) {
    player.states.Get<SkillLearner>().offeredSkills.clear();
}

static void OnPlaceSkill(GamePlayer & player, const LearnPlaceInSlot & request) {
    if (const u32 skill = std::exchange(player.states.Get<SkillLearner>().unplacedSkill, 0))
        GameSetSkillSlot(player, request.slot, skill);
}

bool GameIsChoosingSkill(GamePlayer & player) {
    const SkillLearner & learner = player.states.Get<SkillLearner>();
    return !learner.offeredSkills.empty() || learner.unplacedSkill;
}

void GameOpenTome(GamePlayer & player, u32 itemId) {
    player.Send(LearnTomeOfferMsg{.item = itemId, .profession = TOME_PROFESSION});
}

static void OnUseTome(GamePlayer & player, const LearnUseTome & request) {
    const GameItem * tome = GameFindItem(player, request.item);
    const ConstSkill & skillData = ConstSkillGet(request.skill < SKILLS ? request.skill : 0);
    if (!tome || tome->def != GAME_ITEM_TOME || skillData.profession != TOME_PROFESSION ||
        !skillData.isUnlockable)
        return;
    GameRemoveItem(player, request.item, 1);
    LearnAndOfferSlot(player, request.skill, player.agentId);
}

static void RunLearnCommand(GamePlayer & player, const std::string & skill) {
    const u32 skillId = static_cast<u32>(std::max(std::atoi(skill.c_str()), 0));
    if (skillId && skillId < SKILLS) LearnAndOfferSlot(player, skillId, player.agentId);
}
static void RunTomeCommand(GamePlayer & player, const std::string &) {
    GameGiveItem(player, {.def = GAME_ITEM_TOME});
}
static void RunDeckCommand(GamePlayer & player, const std::string & seed) {
    player.Send(SealedDeckMsg{.seed = static_cast<u32>(std::max(std::atoi(seed.c_str()), 0))});
}

static const GameHandler HANDLERS[] = {GameHandles<OnSetSecondary>(), GameHandles<OnCapture>(),
                                       GameHandles<OnCaptureNothing>(), GameHandles<OnPlaceSkill>(),
                                       GameHandles<OnUseTome>()};
static const GameCommand COMMANDS[] = {{"learn", "SKILL: teaches you this skill", RunLearnCommand},
                                       {"tome", "gives you a skill book", RunTomeCommand},
                                       {"deck", "SEED: deals you a sealed deck of skills", RunDeckCommand}};
const PeerTopic PEER_CHCLILEARN = {.handlers = HANDLERS,
                                   .commands = COMMANDS,
                                   .onInstanceCreated = OnInstanceCreated,
                                   .onSendAgents = OnSendAgents,
                                   .onWorldSent = OnWorldSent,
                                   .onAgentSent = GameSendProfessions,
                                   .onDeath = OnDeath};
