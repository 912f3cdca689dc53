// Learned skills. Whoever begins knows those of his first bar and two of each attribute; the others he learns from a trainer,
// from the fallen, and out of tomes. One beast outside of the towns has something to teach.
#include "qv/char/chclilearn.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/acctcliunlock.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclimap.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/server/peeraccount.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace {

struct Saved {  // as words; older servers wrote 64 skills, whatever their count
    u32 secondary = PROFESSION_NONE;
    std::vector<u32> skills;  // besides those of his professions
};
struct Learner {  // a player
    static constexpr Topic TOPIC = TOPIC_CHCLILEARN;

    Saved saved;
    std::vector<u32> offered;  // by the fallen
    u32 learned = 0;           // that has no place yet
};
constexpr char BLOCK[] = "learned";
constexpr const char16_t * TEACHER = u"Harrow of the Fen";
constexpr u32 TOME_PROFESSION = PROFESSION_STORMCALLER;

u32 PrimaryOf(const GamePlayer & player) {
    return CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance);
}

bool MayUse(GamePlayer & player, const ConstSkill & row) {
    return !row.profession || row.profession == PrimaryOf(player) ||
           row.profession == player.states.Get<Learner>().saved.secondary;
}
bool IsOfHis(GamePlayer & player, const ConstSkill & row) { return row.isUnlockable && MayUse(player, row); }

bool HasChapter(const GamePlayer & player, u32 chapter) {
    return !player.account || player.account->HasChapter(chapter);
}

// What can be his second profession, a bit each. Heroes come from all lands.
u32 ChoicesOf(GamePlayer & player, const GameCharRef & who) {
    u32 choices = 0;
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession)
        if (who.kind == GameCharRef::HERO || HasChapter(player, ConstCharGetProfessionChapter(profession)))
            choices |= 1u << profession;
    return choices & ~(1u << GameGetProfessions(player, who).primary);
}

}  // namespace

// What he learned with another second profession waits until he has it again. Who is made for matches knows all that his
// account has unlocked.
std::vector<u32> GameGetLearnedSkills(GamePlayer & player) {
    constexpr u32 OF_EACH = 2;
    const bool isForMatches = player.character->saveData.contains("matches");
    std::vector<u32> skills = player.states.Get<Learner>().saved.skills;
    std::erase_if(skills, [&](u32 skill) { return !MayUse(player, ConstSkillGet(skill)); });
    const auto first = GameMakeStartingSkillBar(PrimaryOf(player));
    std::map<std::pair<u32, u32>, u32> counts;  // by profession and attribute
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        if (!IsOfHis(player, row)) continue;
        const bool isFirst = ++counts[{row.profession, row.attribute}] <= OF_EACH;
        const bool isGiven = isFirst || first->Find(skill, 0) < SKILL_SLOTS ||
                             (isForMatches && GameHasUnlocked(player, UNLOCK_SKILL, skill));
        if (isGiven && !std::ranges::count(skills, skill)) skills.push_back(skill);
    }
    return skills;
}

static void Save(GamePlayer & player) {
    const Saved & saved = player.states.Get<Learner>().saved;
    std::vector<u32> words = {saved.secondary, static_cast<u32>(saved.skills.size())};
    words.insert(words.end(), saved.skills.begin(), saved.skills.end());
    player.character->saveData[BLOCK].assign(reinterpret_cast<const char *>(words.data()),
                                             words.size() * sizeof(u32));
    player.character->saveData["secondary"] = std::to_string(saved.secondary);
}

static void Learn(GamePlayer & player, u32 skill, u32 teacher) {
    GameLearnSkill(player, skill);
    player.states.Get<Learner>().learned = skill;
    player.Send(LearnPlaceOfferMsg{.skill = skill, .agent = teacher, .isOwned = 1});
}

void GameSendSkills(GamePlayer & player) {
    const std::vector<u32> skills = GameGetLearnedSkills(player);
    for (usize done = 0;;) {
        LearnedSkillsMsg tell = {.isFirst = !done};
        while (done < skills.size() && tell.skills.count < LearnedSkillsMsg::MAX_SKILLS)
            tell.skills.items[tell.skills.count++] = skills[done++];
        tell.isLast = done == skills.size();
        player.Send(tell);
        if (tell.isLast) return;
    }
}

void GameSendProfessions(GamePlayer & seer, const GameAgent & agent) {
    const GameCharRef who = agent.player       ? GameCharRef{GameCharRef::SELF}
                            : agent.controller ? GameToCharRef(*agent.controller, agent.id)
                                               : GameCharRef{};
    if (who.kind != GameCharRef::SELF && who.kind != GameCharRef::HERO) return;
    GamePlayer & player = agent.player ? *agent.player : *agent.controller;
    const GameProfessions his = GameGetProfessions(player, who);
    seer.Send(CharProfessionsMsg{.agent = agent.id,
                                 .primary = his.primary,
                                 .secondary = his.secondary,
                                 .choices = ChoicesOf(player, who)});
}

std::vector<u32> GameGetLearnableSkills(GamePlayer & player) {
    const std::vector<u32> known = GameGetLearnedSkills(player);
    std::vector<u32> others;
    for (u32 skill = 1; skill < SKILLS; ++skill) {
        const ConstSkill & row = ConstSkillGet(skill);
        if (HasChapter(player, row.chapter) && IsOfHis(player, row) && !std::ranges::count(known, skill))
            others.push_back(skill);
    }
    return others;
}

void GameLearnSkill(GamePlayer & player, u32 skill) {
    Saved & saved = player.states.Get<Learner>().saved;
    saved.skills.push_back(skill);
    Save(player);
    player.Send(LearnedSkillChangedMsg{.skill = skill, .isLearned = 1});
}

// --- coming and going ---------------------------------------------------------------------------------------

static void OnInstance(GameInstance & instance) {
    constexpr u32 MORE_LEVELS = 4;
    if (!GameIsExplorable(instance.place.map)) return;
    GameAgent boss = GameMakeMonster(CLASS_BRUTE, {}, MORE_LEVELS);
    boss.name = TEACHER;
    boss.skillBar = GameMakeStartingSkillBar(PROFESSION_STORMCALLER);
    GameAddAt(instance, PLACE_TEACHER, std::move(boss));
}

static void OnAgents(GamePlayer & player) {
    if (player.isObserver) return;
    Learner & learner = player.states.Get<Learner>() = {};
    const auto & block = player.character->saveData[BLOCK];
    std::vector<u32> words(block.size() / sizeof(u32));
    if (words.size() >= 2) {
        std::memcpy(words.data(), block.data(), words.size() * sizeof(u32));
        learner.saved.secondary = words[0];
        words.resize(2 + std::min<usize>(words[1], words.size() - 2));
        learner.saved.skills.assign(words.begin() + 2, words.end());
    }
    GameSendSkills(player);
}

// Where decks are dealt, each character has one of his own.
static void OnWindows(GamePlayer & player) {
    constexpr u32 SEEDS = 1000000;
    std::string & seed = player.character->saveData["deck"];
    if (!ConstSealedDeckIsMap(player.instance->place.map) || player.isObserver) return;
    if (seed.empty()) seed = std::to_string(1 + GameRandomBelow(*player.instance, SEEDS));
    player.Send(SealedDeckMsg{.seed = static_cast<u32>(std::atoi(seed.c_str()))});
}

static std::vector<u32> LessonsFor(GamePlayer & player) {
    constexpr usize MOST = 6;
    std::vector<u32> lessons = GameGetLearnableSkills(player);
    lessons.resize(std::min(lessons.size(), MOST));
    return lessons;
}
static void Offer(GamePlayer & player, u32 teacher) {
    Learner & learner = player.states.Get<Learner>();
    LearnCaptureOfferMsg tell = {.bosses = {1, {teacher}}};
    learner.offered = LessonsFor(player);
    if (learner.offered.empty())
        return GameSendSystemText(player, "You already know all skills of this boss.");
    for (const u32 skill : learner.offered) tell.skills.items[tell.skills.count++] = skill;
    player.Send(tell);
}

// The window would lie over whom he fights. Until he has time for it the teacher lies there: his client knows the name of nobody
// who is gone.
static void OfferAfterFight(GameInstance & instance, u32 learner, u32 teacher) {
    constexpr u32 AGAIN_MS = 1000;
    const GameAgent * const agent = GameFindAgent(instance, learner);
    GameAgent * const fallen = GameFindAgent(instance, teacher);
    if (!agent || !fallen) return;
    if (!agent->IsDead() && !GameIsInCombat(*agent->player)) return Offer(*agent->player, teacher);
    fallen->downUntilMs = std::max(fallen->downUntilMs, GameGetWorld(instance).nowMs + 2 * AGAIN_MS);
    GameRunAfter(instance, AGAIN_MS, [=, here = &instance] { OfferAfterFight(*here, learner, teacher); });
}
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    if (agent.name != TEACHER) return;
    for (GamePlayer * player : GameGetRewardedPlayers(instance, agent)) {
        if (GameIsInCombat(*player) && !LessonsFor(*player).empty())
            GameSendSystemText(
                *player,
                agent.name + u" has a skill that you can capture. Stay nearby until the fight is over.");
        OfferAfterFight(instance, player->agent, agent.id);
    }
}

// --- what players ask for -----------------------------------------------------------------------------------

static void OnSecondary(GamePlayer & player, const LearnSetSecondary & ask) {
    const GameCharRef who = GameToCharRef(player, ask.agent);
    const GameAgent * const agent = GameFindAgent(*player.instance, ask.agent);
    const bool isHero = who.kind == GameCharRef::HERO;
    if (!agent || (!isHero && who.kind != GameCharRef::SELF)) return;
    const bool isFree = GameIsOutpost(player.instance->place.map) && !player.refusal;
    const u32 choices = ChoicesOf(player, who) | 1u << PROFESSION_NONE;
    if (isFree && ask.profession < CHAR_PROFESSIONS && choices >> ask.profession & 1) {
        if (isHero) {
            GameHeroSetSecondary(player, who.hero, ask.profession);
            GameAttributes & attribs = GameGetHeroAttributes(player, who.hero);
            for (u32 i = 0; i < ATTRIBUTES; ++i)  // all that is wanted has a part, and what he has is wanted
                attribs.wanted[i] = std::max(attribs.wanted[i], std::exchange(attribs.bases[i], 0u));
        } else {
            player.states.Get<Learner>().saved.secondary = ask.profession, Save(player);
        }
    }
    GameDropForeignSkills(player, ask.agent);
    GameSendProperty(*player.instance, *agent, GameSendProfessions);
    GameMindPet(player, who);
    if (isHero) return GameSendHeroAttributes(player, who.hero);
    if (const GameParty * const party = GameGetParty(player)) GameListingRefresh(*player.instance, party->id);
    GameSendSkills(player);
    GameSendAttributes(player);
}

static void OnCapture(GamePlayer & player, const LearnCapture & ask) {
    Learner & learner = player.states.Get<Learner>();
    if (!std::ranges::count(learner.offered, ask.skill)) return;
    learner.offered.clear();
    Learn(player, ask.skill, player.agent);
}

static void OnCaptureNothing(GamePlayer & player, const LearnCaptureNothing &) {
    player.states.Get<Learner>().offered.clear();
}

static void OnPlace(GamePlayer & player, const LearnPlaceInSlot & ask) {
    if (const u32 skill = std::exchange(player.states.Get<Learner>().learned, 0))
        GameSetSkill(player, ask.slot, skill);
}

bool GameIsChoosingSkill(GamePlayer & player) {
    const Learner & learner = player.states.Get<Learner>();
    return !learner.offered.empty() || learner.learned;
}

void GameOpenTome(GamePlayer & player, u32 item) {
    player.Send(LearnTomeOfferMsg{.item = item, .profession = TOME_PROFESSION});
}

static void OnTome(GamePlayer & player, const LearnUseTome & ask) {
    const GameItem * tome = GameFindItem(player, ask.item);
    const ConstSkill & row = ConstSkillGet(ask.skill < SKILLS ? ask.skill : 0);
    if (!tome || tome->def != GAME_ITEM_TOME || row.profession != TOME_PROFESSION || !row.isUnlockable)
        return;
    GameTakeItem(player, ask.item, 1);
    Learn(player, ask.skill, player.agent);
}

static void DoLearn(GamePlayer & player, const std::string & skill) {
    const u32 id = static_cast<u32>(std::max(std::atoi(skill.c_str()), 0));
    if (id && id < SKILLS) Learn(player, id, player.agent);
}
static void DoTome(GamePlayer & player, const std::string &) {
    GameGiveItem(player, {.def = GAME_ITEM_TOME});
}
static void DoDeck(GamePlayer & player, const std::string & seed) {
    player.Send(SealedDeckMsg{.seed = static_cast<u32>(std::max(std::atoi(seed.c_str()), 0))});
}

static const GameHandler HANDLERS[] = {GameHandles<OnSecondary>(), GameHandles<OnCapture>(),
                                       GameHandles<OnCaptureNothing>(), GameHandles<OnPlace>(),
                                       GameHandles<OnTome>()};
static const GameCommand COMMANDS[] = {{"learn", "SKILL: teaches you this skill", DoLearn},
                                       {"tome", "gives you a skill book", DoTome},
                                       {"deck", "SEED: deals you a sealed deck of skills", DoDeck}};
const PeerTopic PEER_CHCLILEARN = {.handlers = HANDLERS,
                                   .commands = COMMANDS,
                                   .onInstance = OnInstance,
                                   .onAgents = OnAgents,
                                   .onWindows = OnWindows,
                                   .onAgent = GameSendProfessions,
                                   .onDeath = OnDeath};
