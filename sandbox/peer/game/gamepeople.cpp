#include "sandbox/peer/game/gamepeople.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/itcli.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/gamefolk.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gametalk.h"
#include <array>
#include <cmath>
#include <ranges>

struct ClassRow {
    const char16_t * name;
    Profession profession;
    u32 sex;
    u32 model;  // 0: a person
    u32 level;  // of beasts: beside the way; farther out they are stronger
    f32 scale;
    f32 speed;
    u32 low = 3, high = 6;  // points of a blow
    f32 health = 1;         // in parts of what people have
    u32 skill = 0;
};
static constexpr ClassRow ROWS[CLASSES] = {
    {},
    {u"Townsman", PROFESSION_REEDKEEPER, 0, 0, 5, 1, 235},
    {u"Townswoman", PROFESSION_KITHSINGER, 1, 0, 5, 1, 235},
    {u"Guard", PROFESSION_SHIELDSWORN, 0, 0, 15, 1, 235},
    {u"Merchant", PROFESSION_LAMPBEARER, 1, 0, 10, 1, 235},
    {u"Marsh Wolf", PROFESSION_NONE, 0, CREATURE_WOLF, 1, 0.85f, 250, 4, 7, 0.5f},
    {u"Loom Spider", PROFESSION_NONE, 0, CREATURE_SPIDER, 2, 1, 200, 4, 8, 0.5f, 8},
    {u"Bog Brute", PROFESSION_NONE, 0, MONSTER_BRUTE, 4, 1, 180, 7, 14, 1},
    {u"Bone Sentry", PROFESSION_NONE, 0, MONSTER_SKELETON, 3, 1, 200, 5, 9, 0.7f, 7},
    {u"Guard", PROFESSION_SHIELDSWORN, 1, 0, 15, 1, 235},
    {u"Hound", PROFESSION_NONE, 0, CREATURE_HOUND, 1, 0.75f, 250, 4, 7, 0.5f},
};

// Looks of townsfolk, as many of men as of women; each place tells other ones.
struct Looks {
    u32 first, count;

    bool Has(u32 look) const { return look - first < count; }
};
constexpr Looks OLD_LOOKS = {0, 1}, USUAL_LOOKS = {1, 14}, GUARD_LOOKS = {15, 6};
constexpr u32 LOOKS = GUARD_LOOKS.first + GUARD_LOOKS.count, FIRST_LOOK = CHAR_OWNER_CLASS + 400;

static u32 GetAppearance(const GameAgent & agent) { return (agent.ownerData - FIRST_LOOK) / 2; }
static bool IsGuard(const GameAgent & agent) { return GUARD_LOOKS.Has(GetAppearance(agent)); }
static bool IsFolk(const GameAgent & agent) { return GetAppearance(agent) < GUARD_LOOKS.first; }
static u32 SexOf(const GameAgent & agent) { return (agent.ownerData - FIRST_LOOK) % 2; }

static u32 GroundOf(const GameInstance & instance) { return GameGetMap(instance.place.map).file; }

static void TellLook(GamePlayer & player, u32 look, u32 sex) {
    // Whoever is of one sex has a face and hair that nobody else has in any place: STEP goes through all that there are.
    constexpr u32 FACES = 5, STYLES = 5, COLORS = 6, GREY = COLORS, STEP = 13, HEIGHTS = 9;
    const GameNpcStyle & folk = GameGetNpcStyle(*player.instance);
    const u32 mix =
        (GameGetNpcStyleIndex(*player.instance) * LOOKS + look) * STEP % (FACES * STYLES * COLORS);
    const bool isGuard = GUARD_LOOKS.Has(look);
    // In portraits, and where what he wears has not come yet
    const Profession clothes = isGuard ? PROFESSION_SHIELDSWORN : PROFESSION_REEDKEEPER;
    player.Send(CharClassMsg{
        .classId = FIRST_LOOK + 2 * look + sex,
        .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, clothes) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, mix % FACES) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, mix / FACES % STYLES) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR,
                                                OLD_LOOKS.Has(look) ? GREY : mix / (FACES * STYLES)) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, look * 7 % HEIGHTS - HEIGHTS / 2) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SKIN_COLOR, folk.skin + look % folk.skins),
        .flags = CHAR_CLASS_NEUTRAL,
        .profession = clothes,
        .level = ROWS[isGuard ? CLASS_GUARD : CLASS_TOWNSMAN].level,
        .scale = 1});
}

void GameSendClasses(GamePlayer & player) {
    for (u32 kind = 1; kind < CLASSES; ++kind) {
        const ClassRow & row = ROWS[kind];
        CharClassMsg tell = {.classId = CHAR_OWNER_CLASS + kind,
                             .appearance =
                                 CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, row.profession) |
                                 CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, row.sex) |
                                 CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, kind % 4) |
                                 CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, kind % 4),
                             .flags = row.model ? 0 : CHAR_CLASS_NEUTRAL,
                             .profession = row.profession,
                             .level = row.level,
                             .modelFile = row.model,
                             .scale = row.scale};
        GameCopyText(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, row.name}}));
        player.Send(tell);
    }
    for (u32 look = 0; look < LOOKS; ++look)
        for (const u32 sex : {0, 1}) TellLook(player, look, sex);
}

u32 GameModelOf(GameClass kind) { return ROWS[kind].model; }

static u32 NumberOf(std::u16string_view name) {
    u32 number = 0;
    for (const char16_t letter : name) number = number * 31 + letter;
    return number;
}

constexpr u32 BARE_HEAD = 0;  // no composite, in place of the hat of his class

// All who wear the same see one thing, whose number nobody else's reaches.
static void TellWorn(GamePlayer & seer, u32 agent, u32 composite, u32 dyes, ItemType type = ITEM_TYPE_CHEST) {
    constexpr u32 FIRST_ITEM = 100000, DYES = 256;
    const u32 slot = composite == BARE_HEAD ? u32{EQUIP_HEAD} : ConstCompositeGet(composite).slot,
              item = FIRST_ITEM + composite * DYES + dyes;
    seer.Send(ItemMsg{.item = item,
                      .file = composite,
                      .type = type,
                      .material = CPS_MATERIAL_DEFAULT,
                      .color = dyes,
                      .flags = ITEM_COMPOSITE | ITEM_DYEABLE,
                      .quantity = 1,
                      .profession = CHAR_PROFESSIONS,
                      .formula = ITEM_NO_FORMULA,
                      .element = ITEM_ELEMENTS,
                      .usage = ITEM_USAGES,
                      .target = ITEM_TYPES});
    seer.Send(CharEquippedMsg{.agent = agent, .slot = slot, .item = item});
}

enum : u32 {  // src/qv/const/composite
    TROUSERS = 2,
    BOOTS,
    GLOVES,
    WRAPS = 14,
    DARK_ROBE = 48,
    DARK_GOWN,
    SHIRT = 50,
    SKIRT,
    CAP,
    APRON,
    TUNIC,
    QUILT,
    TABARD,
    KETTLE_HAT,
    COAT_OF_OFFICE,
    BERET,
    SWORD = 127,
    SPEAR = 136
};

std::vector<u32> GameGetNpcComposites(const GameInstance & instance) {
    return {TROUSERS,
            BOOTS,
            GLOVES,
            WRAPS,
            DARK_ROBE,
            DARK_GOWN,
            SHIRT,
            SKIRT,
            CAP,
            APRON,
            TUNIC,
            QUILT,
            TABARD,
            KETTLE_HAT,
            COAT_OF_OFFICE,
            BERET,
            GameGetNpcStyle(instance).hat};
}

// So many of his kind, as `isLike` has it, were there before him.
template <class IsLike>
static u32 TurnOf(const GamePlayer & seer, const GameAgent & agent, IsLike isLike) {
    return static_cast<u32>(
        std::ranges::count_if(GameGetWorld(*seer.instance).agents, [&](const auto & each) {
            return each.first < agent.id && isLike(each.second);
        }));
}

// Who only writes lists wears ermine.
static void DressOfficial(GamePlayer & seer, const GameAgent & agent) {
    constexpr u32 OFFICE = 2, HERALD = 7;
    const u32 dye = agent.name.starts_with(u"Herald ") ? HERALD : OFFICE;
    for (const u32 piece : {COAT_OF_OFFICE, BERET, TROUSERS}) TellWorn(seer, agent.id, piece, dye);
    TellWorn(seer, agent.id, BOOTS, 0x88);
    TellWorn(seer, agent.id, WRAPS, 0);
}

// Guards have the colour of their town's banners. Captains wear no brim; of the others each second one wears no hat.
static void DressGuard(GamePlayer & seer, const GameAgent & agent) {
    const u32 dye = GameGetNpcStyle(*seer.instance).guards;
    const bool leads = agent.name.starts_with(u"Captain ") || agent.name.starts_with(u"Marshal ");
    const u32 turn =
        TurnOf(seer, agent, [](const GameAgent & other) { return IsGuard(other) && other.calling.empty(); });
    for (const u32 piece : {TABARD, TROUSERS}) TellWorn(seer, agent.id, piece, dye);
    TellWorn(seer, agent.id, BOOTS, 0x88);
    TellWorn(seer, agent.id, GLOVES, 0);
    const u32 hats[] = {KETTLE_HAT, BARE_HEAD}, hat = leads ? u32{BERET} : hats[turn % 2];
    TellWorn(seer, agent.id, hat, dye, ITEM_TYPE_HELM);
    TellWorn(seer, agent.id, leads ? SWORD : SPEAR, 2, leads ? ITEM_TYPE_SWORD : ITEM_TYPE_SPEAR);
}

// What somebody does shows in his clothes.
enum Dress : u8 {
    DRESS_ANY,
    DRESS_CRAFT,
    DRESS_DESK
};
static Dress DressOf(const GameAgent & agent) {
    static constexpr struct {
        std::u16string_view calling;
        Dress dress;
    } ROWS[] = {{u"Smith", DRESS_CRAFT},  {u"Materials", DRESS_CRAFT}, {u"Dyer", DRESS_CRAFT},
                {u"Archive", DRESS_DESK}, {u"Collector", DRESS_DESK},  {u"Names and scrolls", DRESS_DESK},
                {u"Guilds", DRESS_DESK},  {u"Runes", DRESS_DESK},      {u"Books", DRESS_DESK}};
    for (const auto & row : ROWS)
        if (agent.calling == row.calling) return row.dress;
    return DRESS_ANY;
}

void GameSendNpcOutfit(GamePlayer & seer, const GameAgent & agent) {
    constexpr u32 BROWNS[] = {0x88, 0xB8, 0x98, 0x99}, ANY_CUTS = 3;
    if (IsGuard(agent) && !agent.controller)
        return agent.calling.empty() ? DressGuard(seer, agent) : DressOfficial(seer, agent);
    if (!IsFolk(agent)) return;
    // Who has no clothes by his trade has, among men and among women, one after the other another cut. Who has the same
    // one, in a later round, has other colours above and below.
    const u32 sex = SexOf(agent);
    const Dress dress = DressOf(agent);
    const u32 turn = TurnOf(seer, agent, [&](const GameAgent & other) {
        return IsFolk(other) && SexOf(other) == sex && DressOf(other) == dress;
    });
    const GameNpcStyle & folk = GameGetNpcStyle(*seer.instance);
    const u32 torsos[] = {folk.torso, TUNIC, folk.torso == QUILT ? SHIRT : QUILT, APRON, DARK_ROBE};
    const u32 cuts = dress ? 1 : ANY_CUTS, cut = dress ? ANY_CUTS - 1 + dress : turn % cuts,
              round = turn / cuts, color = round + 2 * cut, torso = torsos[cut];
    const u32 dye = agent.calling.empty() ? folk.dyes[(color + 4 * sex) % ArrayLength(folk.dyes)]
                                          : folk.bright[(round + cut) % ArrayLength(folk.bright)];
    const u32 other =
        sex ? folk.dyes[(color + 3) % ArrayLength(folk.dyes)] : BROWNS[(round + cut) % ArrayLength(BROWNS)];
    const bool isDark = torso == DARK_ROBE, isGown = sex && torso == TUNIC;
    const u32 legs = isDark || isGown ? DARK_GOWN : torso == APRON ? TROUSERS : SKIRT;
    TellWorn(seer, agent.id, torso, dye);
    TellWorn(seer, agent.id, legs, isDark || (isGown && round < 2) ? dye : other);
    TellWorn(seer, agent.id, BOOTS, 0x88);
    TellWorn(seer, agent.id, WRAPS, 0);
    const u32 womensHats[] = {CAP, BARE_HEAD, folk.hat}, mensHats[] = {folk.hat, BARE_HEAD};
    const u32 hat = isDark ? BERET : sex ? womensHats[(cut + round) % 3] : mensHats[(cut + round) % 2];
    TellWorn(seer, agent.id, hat, dye, ITEM_TYPE_HELM);
}

static GameAgent Make(GameClass kind, const Coord2f & point, u32 level) {
    const ClassRow & row = ROWS[kind];
    GameAgent agent;
    agent.ownerData = CHAR_OWNER_CLASS + kind;
    agent.initialPosition = agent.spawnPoint = point;
    agent.maxSpeed = row.speed;
    agent.level = level;
    agent.maxHealth = static_cast<u32>(row.health * static_cast<f32>(GameMaxHealthAtLevel(level)));
    agent.weapon.minDamage = row.low;
    agent.weapon.maxDamage = row.high;
    if (!row.skill) return agent;
    agent.skillBar = std::make_shared<GameSkillBar>();
    agent.skillBar->SetSlot(0, row.skill, 0);
    return agent;
}

std::u16string GameGetAgentName(const GameAgent & agent) {
    if (agent.player) return agent.player->character->name;
    if (!agent.name.empty()) return agent.name;
    const u32 kind = agent.ownerData - CHAR_OWNER_CLASS;
    return kind && kind < CLASSES ? ROWS[kind].name : u"";
}

GameAgent GameMakeNpc(GameClass kind, const char16_t * name, const Coord2f & point,
                      const char16_t * calling) {
    GameAgent agent = Make(kind, point, ROWS[kind].level);
    agent.name = name;
    agent.calling = calling;
    const bool isOld = agent.name.starts_with(u"Old ") || agent.name.starts_with(u"Grandmother "),
               isGuard = kind == CLASS_GUARD || kind == CLASS_GUARDSWOMAN;
    const Looks & looks = isGuard ? GUARD_LOOKS : isOld ? OLD_LOOKS : USUAL_LOOKS;
    if (isGuard || kind == CLASS_TOWNSMAN || kind == CLASS_TOWNSWOMAN)
        agent.ownerData =
            FIRST_LOOK + 2 * (looks.first + NumberOf(agent.name) % looks.count) + ROWS[kind].sex;
    return agent;
}

// While there are enough of them, nobody shares his look with somebody who was there before him.
static void ChooseLook(GameInstance & instance, GameAgent * agent) {
    const auto isTaken = [&] {
        return std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & each) {
            return each.second.type == GAME_AGENT_CHARACTER && each.second.ownerData == agent->ownerData;
        });
    };
    for (const Looks & looks : {USUAL_LOOKS, GUARD_LOOKS})
        for (u32 i = 0; i < looks.count && looks.Has(GetAppearance(*agent)) && isTaken(); ++i) {
            const u32 next = (GetAppearance(*agent) - looks.first + 1) % looks.count;
            agent->ownerData = FIRST_LOOK + 2 * (looks.first + next) + SexOf(*agent);
        }
}

GameAgent & GameAddAt(GameInstance & instance, u32 townPlace, GameAgent agent) {
    const auto & [point, degrees, sits] = TownGetPlace(GroundOf(instance), townPlace);
    agent.initialPosition = agent.spawnPoint = point;
    if (sits) agent.status |= CHAR_STATUS_SITTING;
    ChooseLook(instance, &agent);
    GameAgent & added = GameAddAgent(instance, std::move(agent));
    const f32 turn = degrees * 3.1415927f / 180;
    GameTurnToward(instance, added, {point.x + 100 * std::sin(turn), point.y + 100 * std::cos(turn)});
    return added;
}
GameAgent & GameAddNpc(GameInstance & instance, u32 townPlace, GameClass kind, const char16_t * name,
                       const char16_t * calling) {
    return GameAddAt(instance, townPlace,
                     GameMakeNpc(kind, GameNameThere(instance, townPlace, name), {}, calling));
}

GameAgent GameMakeMonster(GameClass kind, const Coord2f & point, u32 moreLevels) {
    GameAgent agent = Make(kind, point, ROWS[kind].level + moreLevels);
    agent.team = GAME_TEAM_MONSTERS;
    agent.canWander = true;
    return agent;
}

bool GameCanStrollerStandAt(GameInstance & instance, const Coord2f & point) {
    constexpr f32 APART = 45, BEFORE_PLAYER = 180;
    const auto isNear = [&](const Coord2f & other, f32 apart) {
        return std::hypot(other.x - point.x, other.y - point.y) < apart;
    };
    const auto isPlace = [&](u32 place) {
        return isNear(TownGetPlace(GroundOf(instance), place).point, APART);
    };
    const auto isPlayer = [&](const auto & each) {
        return each.second.player && isNear(GameGetPosition(instance, each.second), BEFORE_PLAYER);
    };
    const bool isDry = GameGetGroundZ(instance, point) <= 0;
    return isDry && std::ranges::none_of(std::views::iota(0u, u32{TOWN_PLACE_COUNT}), isPlace) &&
           std::ranges::none_of(GameGetWorld(instance).agents, isPlayer) &&
           GameIsPositionFree(instance, {point.x, point.y});
}

// Around the place where players arrive. Who is ahead of them, but not right before them, hides nothing in their first view.
static Coord2f SomePoint(GameInstance & instance, u32 reach, bool isAhead) {
    constexpr u32 TRIES = 400;  // much may be water
    constexpr f32 RIGHT_BEFORE = 200;
    const GameMap & map = GameGetMap(instance.place.map);
    const Coord2f middle = map.spawn, view = {std::cos(map.facing), std::sin(map.facing)};
    Coord2f point = middle;
    for (u32 i = 0; i < TRIES; ++i) {
        for (f32 Coord2f::* axis : {&Coord2f::x, &Coord2f::y})
            point.*axis = middle.*axis + static_cast<f32>(GameRandomBelow(instance, 2 * reach)) -
                          static_cast<f32>(reach);
        const f32 ahead = (point.x - middle.x) * view.x + (point.y - middle.y) * view.y;
        if (isAhead && ahead < RIGHT_BEFORE) continue;
        if (GameCanStrollerStandAt(instance, point)) return point;
    }
    return middle;
}

static void Greet(GamePlayer & player, GameAgent & self) {
    const auto & lines = GameGetNpcStyle(*player.instance).greetings;
    GameSpeak(player, self, lines[GameRandomBelow(*player.instance, ArrayLength(lines))]);
}

void GameAddCrowd(GameInstance & instance, u32 count, bool isAhead) {
    constexpr u32 REACH = 1000;
    for (u32 i = 0; i < count; ++i) {
        const GameClass kind = i % 2 ? CLASS_TOWNSWOMAN : CLASS_TOWNSMAN;
        GameAgent agent =
            GameMakeNpc(kind, GameStrollerName(instance, i), SomePoint(instance, REACH, isAhead));
        ChooseLook(instance, &agent);
        agent.canWander = true;
        agent.onTalk = Greet;
        GameAgent & added = GameAddAgent(instance, std::move(agent));
        const Coord2f at = GameGetPosition(instance, added);
        const f32 turn = static_cast<f32>(i);  // each looks elsewhere
        GameTurnToward(instance, added, {at.x + 100 * std::cos(turn), at.y + 100 * std::sin(turn)});
    }
}

void GamePopulate(GameInstance & instance) {
    constexpr u32 STROLLERS = 8;
    if (GameIsOutpost(instance.place.map)) {
        GameAddTownNpcs(instance);
        return GameAddCrowd(instance, STROLLERS, true);
    }
    if (GameIsExplorable(instance.place.map)) GameAddMonsters(instance);
}

// --- the companion

struct Companion : GameBot {
    static constexpr Topic TOPIC = TOPIC_CHCLIMOVE;

    u32 nextMs = 0, nextLineMs = 0, lines = 0;
};
template <class Record>
static PeerMessage AsMessage(const Record & record) {
    PeerMessage message;
    message.number = Record::ID;
    message.record.resize(sizeof(record) / sizeof(u32));
    std::memcpy(message.record.data(), &record, sizeof(record));
    return message;
}

void GameAddBot(GameInstance & instance, GameBot & who, const char16_t * name, u32 appearance) {
    who.character.name = name;
    who.character.appearance = appearance;
    who.player.character = &who.character;
    who.player.isBot = true;
    who.player.gate = GameGetMap(instance.place.map).portals[0].map;  // not where the others arrive
    who.player.output = [](std::vector<u8>) {};
    GetPeerGame()->Enter(&who.player, instance.place);
    GetPeerGame()->Show(&who.player);
}

void GameCompanionTick(GameInstance & instance) {
    static constexpr const char16_t * LINES[] = {
        u"!Has anybody seen my other boot?", u"!Outside there are wolves again. Mind your heels.",
        u"!Does anybody know a good place for supper?", u"$Selling a lantern, hardly used."};
    constexpr u32 PAUSE_MS = 45000, LINE_MS = 300000, REACH = 600;
    if (!GameIsPublicOutpost(instance.place.map)) return;
    Companion & companion = instance.states.Get<Companion>();
    const u32 now = GameGetWorld(instance).nowMs;
    if (static_cast<i32>(now - companion.nextMs) < 0) return;
    companion.nextMs = now + PAUSE_MS;
    if (!companion.player.instance)
        return GameAddBot(instance, companion, u"Wren Hallow",
                          CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER) |
                              CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, 2));
    GetPeerGame()->Receive(&companion.player,
                           AsMessage(CharMoveTo{.position = SomePoint(instance, REACH, true)}));
    if (companion.lines == ArrayLength(LINES) || static_cast<i32>(now - companion.nextLineMs) < 0) return;
    companion.nextLineMs = now + LINE_MS;
    ChatSay say = {};
    GameCopyText(say.text, LINES[companion.lines++]);
    GetPeerGame()->Receive(&companion.player, AsMessage(say));
}
