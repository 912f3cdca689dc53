// Attributes: each level brings points; the professions say what they can be spent on.
#include "qv/state/msg/chcliattrib.h"
#include "qv/const/constchar.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameskills.h"
#include <algorithm>

static const char BLOCK[] = "attributes";  // a letter each, how far it was raised

static u32 TotalOf(const GamePlayer & player) {
    constexpr u32 FIRST = 20, A_LEVEL = 9;
    return FIRST + A_LEVEL * (GameLevelOf(player) - 1);
}

GameProfessions GameProfessionsOf(const GamePlayer & player) {
    const auto secondary = player.character->blocks.find("secondary");
    return {CharCliAppearanceGetSlot(CHAR_APPEARANCE_PROFESSION, player.character->appearance),
            secondary == player.character->blocks.end()
                ? u32{PROFESSION_NONE}
                : static_cast<u32>(std::atoi(secondary->second.c_str()))};
}
static bool IsOpen(const GameProfessions & professions, u32 attribute) {
    const ConstAttrib & row = ConstAttribGet(attribute);
    return row.profession != PROFESSION_NONE && (row.profession == professions.primary ||
                                                 (row.profession == professions.secondary && !row.isPrimary));
}

struct Spent {
    static constexpr Topic TOPIC = TOPIC_CHCLIATTRIB;

    u32 bases[ATTRIBUTES] = {};
    i8 bonus = 0;  // on all, until he leaves

    u32 Points() const {
        u32 points = 0;
        for (const u32 base : bases)
            for (u32 step = 0; step < base; ++step) points += CharAttribGetCost(step);
        return points;
    }
};

u32 GameAttributeOf(GamePlayer & player, u32 attribute) {
    const Spent & spent = player.states.Get<Spent>();
    return attribute < ATTRIBUTES
               ? static_cast<u32>(std::max(static_cast<i32>(spent.bases[attribute]) + spent.bonus, 0))
               : 0;
}

static void Save(GamePlayer & player) {
    std::string & block = player.character->blocks[BLOCK];
    block.clear();
    for (const u32 base : player.states.Get<Spent>().bases) block += static_cast<char>('a' + base);
}
static void Load(GamePlayer & player) {
    const std::string & block = player.character->blocks[BLOCK];
    Spent & spent = player.states.Get<Spent>();
    for (u32 i = 0; i < std::min<usize>(block.size(), ATTRIBUTES); ++i)
        spent.bases[i] = std::min<u32>(static_cast<u32>(block[i] - 'a'), ATTRIB_MAX_BASE);
}

void GameTellAttribs(GamePlayer & player, u32 sequence) {
    const GameProfessions professions = GameProfessionsOf(player);
    Spent & spent = player.states.Get<Spent>();
    AttribTellAll tell = {.agent = player.agent, .sequence = sequence, .total = TotalOf(player)};
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute) {
        u32 & base = spent.bases[attribute];
        if (!IsOpen(professions, attribute)) base = 0;  // of a profession that he has given up
        if (IsOpen(professions, attribute))
            tell.entries.items[tell.entries.count++] = {static_cast<u8>(attribute), static_cast<u8>(base),
                                                        spent.bonus, 1};
    }
    tell.available = tell.total - std::min(spent.Points(), tell.total);
    if (player.agent) player.Send(tell);
}

// Heroes are as good at all that is theirs as their level says; nobody spends points on them.
void GameTellHeroAttribs(GamePlayer & player, u32 hero, u32 sequence) {
    const GameAgent * const agent = GameFindAgent(*player.instance, GameHeroAgent(player, hero));
    if (!agent) return;
    const GameProfessions his = {GameHeroProfession(player, hero), PROFESSION_NONE};
    AttribTellAll tell = {.agent = agent->id, .sequence = sequence, .total = TotalOf(player)};
    for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
        if (IsOpen(his, attribute))
            tell.entries.items[tell.entries.count++] = {static_cast<u8>(attribute), 0,
                                                        static_cast<i8>(GameRankAt(agent->level)), 0};
    player.Send(tell);
}

// --- requests: the answer is what he has then

// False: it is about somebody else, who is answered.
static bool IsAboutHim(GamePlayer & player, u32 agent, u32 sequence) {
    const GameWho who = GameWhose(player, agent);
    if (who.kind == GameWho::HERO) GameTellHeroAttribs(player, who.hero, sequence);
    return who.kind == GameWho::HIMSELF;
}

static void Change(GamePlayer & player, u32 attribute, bool isUp, u32 sequence) {
    Spent & spent = player.states.Get<Spent>();
    if (attribute < ATTRIBUTES && IsOpen(GameProfessionsOf(player), attribute)) {
        u32 & base = spent.bases[attribute];
        if (!isUp && base) --base;
        if (isUp && base < ATTRIB_MAX_BASE && spent.Points() + CharAttribGetCost(base) <= TotalOf(player))
            ++base;
        Save(player);
    }
    GameTellAttribs(player, sequence);
}
static void OnDecrease(GamePlayer & player, const AttribDecrease & ask) {
    if (IsAboutHim(player, ask.agent, ask.sequence)) Change(player, ask.attribute, false, ask.sequence);
}
static void OnIncrease(GamePlayer & player, const AttribIncrease & ask) {
    if (IsAboutHim(player, ask.agent, ask.sequence)) Change(player, ask.attribute, true, ask.sequence);
}
static void OnSetAll(GamePlayer & player, const AttribSetAll & ask) {
    if (!IsAboutHim(player, ask.agent, 0)) return;
    Spent & spent = player.states.Get<Spent>();
    std::fill_n(spent.bases, ATTRIBUTES, 0u);
    for (u32 i = 0; i < std::min(ask.attributes.count, ask.bases.count); ++i) {
        const u32 attribute = ask.attributes.items[i];
        if (attribute >= ATTRIBUTES || !IsOpen(GameProfessionsOf(player), attribute)) continue;
        u32 & base = spent.bases[attribute];
        while (base < std::min(ask.bases.items[i], ATTRIB_MAX_BASE) &&
               spent.Points() + CharAttribGetCost(base) <= TotalOf(player))
            ++base;
    }
    Save(player);
    GameTellAttribs(player);
}

static void OnAgents(GamePlayer & player) {
    Load(player);
    GameTellAttribs(player);
}

static void DoBless(GamePlayer & player, const std::string & by) {
    player.states.Get<Spent>().bonus = static_cast<i8>(std::clamp(std::atoi(by.c_str()), -20, 20));
    GameTellAttribs(player);
}

static const GameHandler HANDLERS[] = {GameHandles<OnDecrease>(), GameHandles<OnIncrease>(),
                                       GameHandles<OnSetAll>()};
static const GameCommand COMMANDS[] = {
    {"bless", "STEPS: all your attributes stand so much higher, or lower", DoBless}};
const PeerTopic PEER_CHCLIATTRIB = {.handlers = HANDLERS, .commands = COMMANDS, .onAgents = OnAgents};
