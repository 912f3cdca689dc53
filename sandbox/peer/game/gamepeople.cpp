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
#include "sandbox/content/maps/townthings.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gametalk.h"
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
    {u"Marsh Wolf", PROFESSION_NONE, 0, CREATURE_WOLF, 1, 1, 250, 4, 7, 0.5f},
    {u"Loom Spider", PROFESSION_NONE, 0, CREATURE_SPIDER, 2, 1, 200, 4, 8, 0.5f, 8},
    {u"Bog Brute", PROFESSION_NONE, 0, MONSTER_BRUTE, 4, 1, 180, 7, 14, 1},
    {u"Bone Sentry", PROFESSION_NONE, 0, MONSTER_SKELETON, 3, 1, 200, 5, 9, 0.7f, 7},
};

// Townsfolk: as many looks of men, and of women.
constexpr u32 LOOKS = 32, FIRST_LOOK = CHAR_OF_CLASS + 400;

// Where other people do the work of those in Hollow Quay, and look and dress otherwise
struct PeopleElsewhere {
    u32 ground;
    Profession clothes[3];
    u32 skin;                               // the palest of three
    const char16_t * names[PLACE_INN + 1];  // by TownPlaceName; null: the same, or nobody
};
static constexpr PeopleElsewhere ELSEWHERE[] = {
    {MAP_AMBER,
     {PROFESSION_LAMPBEARER, PROFESSION_REEDKEEPER, PROFESSION_KITHSINGER},
     4,
     {nullptr,          nullptr,          nullptr,
      nullptr,          u"Zafira Quince", u"Clerk Basil Orrane",
      u"Cato Verrin",   u"Scribe Oriane", u"Keeper Maruna",
      u"Dario Furnel",  u"Lucan Fayre",   u"Envoy Tamas Sel",
      u"Yara Solenne",  u"Master Ilario", u"Keeper Sabela",
      u"Noor Saffrane", u"Old Marcan",    u"Registrar Otho",
      u"Herald Cale",   u"Fulk Marjoram"}}};

static u32 GroundOf(const GameInstance & instance) { return GameGetMap(instance.place.map).file; }
static const PeopleElsewhere * Elsewhere(const GameInstance & instance) {
    const auto found = std::ranges::find(ELSEWHERE, GroundOf(instance), &PeopleElsewhere::ground);
    return found == std::end(ELSEWHERE) ? nullptr : found;
}

static void TellLook(GamePlayer & player, u32 look) {
    constexpr Profession CLOTHES[] = {PROFESSION_THORNWALKER, PROFESSION_LAMPBEARER,  PROFESSION_ASHREADER,
                                      PROFESSION_DUSKHAND,    PROFESSION_STORMCALLER, PROFESSION_REEDKEEPER,
                                      PROFESSION_KITHSINGER,  PROFESSION_MIRRORWRIGHT};
    constexpr u32 CHOICES = 5, COLORS = 7, HEIGHTS = 9;  // around the usual one
    const PeopleElsewhere * const other = Elsewhere(*player.instance);
    const u32 one = look / 2,
              profession = other ? other->clothes[one % 3] : CLOTHES[one % ArrayLength(CLOTHES)],
              skin = other ? other->skin + one % 3 : one % CHOICES;
    player.Send(CharTellClass{
        .classId = FIRST_LOOK + look,
        .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, look % 2) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, one * 2 % CHOICES) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, (one * 3 + look) % CHOICES) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, one * 5 % COLORS) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, one * 7 % HEIGHTS - HEIGHTS / 2) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SKIN_COLOR, skin),
        .flags = CHAR_CLASS_NEUTRAL,
        .profession = profession,
        .level = ROWS[CLASS_TOWNSMAN].level,
        .scale = 1});
}

void GameTellClasses(GamePlayer & player) {
    for (u32 kind = 1; kind < CLASSES; ++kind) {
        const ClassRow & row = ROWS[kind];
        CharTellClass tell = {.classId = CHAR_OF_CLASS + kind,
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
        GamePut(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, row.name}}));
        player.Send(tell);
    }
    for (u32 look = 0; look < LOOKS; ++look) TellLook(player, look);
}

u32 GameModelOf(GameClass kind) { return ROWS[kind].model; }

static u32 NumberOf(std::u16string_view name) {
    u32 number = 0;
    for (const char16_t letter : name) number = number * 31 + letter;
    return number;
}

// All who wear the same see one thing, whose number nobody else's reaches.
static void TellWorn(GamePlayer & seer, u32 agent, u32 composite, u32 dyes, ItemType type = ITEM_TYPE_CHEST) {
    constexpr u32 FIRST_ITEM = 100000, DYES = 256;
    const u32 slot = ConstCompositeGet(composite).slot, item = FIRST_ITEM + composite * DYES + dyes;
    seer.Send(ItemTell{.item = item,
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
    seer.Send(CharTellWorn{.agent = agent, .slot = slot, .item = item});
}

void GameDressFolk(GamePlayer & seer, const GameAgent & agent) {
    enum : u32 {
        BOOTS = 3,
        HELMET = 10,
        GOWN,
        GOWN_SKIRT,
        WRAPS = 14,
        STRAW_HAT = 41,
        SHIRT = 50,
        SKIRT,
        CAP,
        JACKET = 55,
        SHAWL = 65,
        SPEAR = 136
    };
    constexpr u32 TORSOS[] = {SHIRT, JACKET, SHIRT, SHAWL, GOWN};
    // Two dyes each, mostly with grey or brown among them: of poor people, and of those who sell something
    constexpr u32 DULL[] = {0x82, 0x93, 0x94, 0x96, 0x88, 0x97, 0x95, 0x8A},
                  RICH[] = {0x72, 0x83, 0x54, 0x76, 0x22};
    constexpr u32 BROWNS[] = {0x88, 0xB8, 0x98, 0x99};
    const u32 look = agent.ownerData - FIRST_LOOK, number = NumberOf(agent.name);
    if (agent.ownerData == CHAR_OF_CLASS + CLASS_GUARD && !agent.master) {
        TellWorn(seer, agent.id, SPEAR, 2, ITEM_TYPE_SPEAR);
        return TellWorn(seer, agent.id, HELMET, 0x99);
    }
    if (agent.ownerData < FIRST_LOOK || look >= LOOKS) return;
    const bool isWoman = look % 2;
    const u32 dye =
        agent.calling.empty() ? DULL[number % ArrayLength(DULL)] : RICH[number % ArrayLength(RICH)];
    const u32 other =
        isWoman ? DULL[(number / 8 + number) % ArrayLength(DULL)] : BROWNS[number / 8 % ArrayLength(BROWNS)];
    const u32 torso = TORSOS[number / 4 % ArrayLength(TORSOS)];
    const bool isGown = torso == GOWN || torso == SHAWL;
    TellWorn(seer, agent.id, torso, dye);
    TellWorn(seer, agent.id, isGown ? GOWN_SKIRT : SKIRT, isGown ? dye : other);
    TellWorn(seer, agent.id, BOOTS, 0x88);
    TellWorn(seer, agent.id, WRAPS, 0);
    const u32 hat = number / 16 % 4;
    if (hat < 2) return TellWorn(seer, agent.id, hat || isWoman ? CAP : STRAW_HAT, dye);
    seer.Send(CharTellWorn{.agent = agent.id, .slot = EQUIP_HEAD});  // not that of his class
}

static GameAgent Make(GameClass kind, const Coord2f & point, u32 level) {
    const ClassRow & row = ROWS[kind];
    GameAgent agent;
    agent.ownerData = CHAR_OF_CLASS + kind;
    agent.point = agent.home = point;
    agent.maxSpeed = row.speed;
    agent.level = level;
    agent.maxHealth = static_cast<u32>(row.health * static_cast<f32>(GameHealthAt(level)));
    agent.arms.low = row.low;
    agent.arms.high = row.high;
    if (!row.skill) return agent;
    agent.bar = std::make_shared<GameBar>();
    agent.bar->Set(0, row.skill, 0);
    return agent;
}

std::u16string GameNameOf(const GameAgent & agent) {
    if (agent.player) return agent.player->character->name;
    if (!agent.name.empty()) return agent.name;
    const u32 kind = agent.ownerData - CHAR_OF_CLASS;
    return kind && kind < CLASSES ? ROWS[kind].name : u"";
}

GameAgent GamePerson(GameClass kind, const char16_t * name, const Coord2f & point, const char16_t * calling) {
    GameAgent agent = Make(kind, point, ROWS[kind].level);
    agent.name = name;
    agent.calling = calling;
    constexpr u32 GREY = 8;  // the first look with such hair
    const bool isOld = agent.name.starts_with(u"Old ") || agent.name.starts_with(u"Grandmother ");
    const u32 look = NumberOf(agent.name);
    if (kind == CLASS_TOWNSMAN || kind == CLASS_TOWNSWOMAN)
        agent.ownerData = FIRST_LOOK + (isOld ? GREY : look % LOOKS / 2 * 2) + ROWS[kind].sex;
    return agent;
}

const char16_t * GameNameThere(const GameInstance & instance, u32 townPlace, const char16_t * name) {
    const PeopleElsewhere * const other = Elsewhere(instance);
    return other && townPlace < ArrayLength(other->names) && other->names[townPlace] ? other->names[townPlace]
                                                                                     : name;
}

GameAgent & GameAddPerson(GameInstance & instance, u32 townPlace, GameClass kind, const char16_t * name,
                          const char16_t * calling) {
    const auto & [point, degrees] = TownPlaceOf(GroundOf(instance), townPlace);
    GameAgent & agent =
        GameAdd(instance, GamePerson(kind, GameNameThere(instance, townPlace, name), point, calling));
    const f32 turn = degrees * 3.1415927f / 180;
    GameFace(instance, agent, {point.x + 100 * std::sin(turn), point.y + 100 * std::cos(turn)});
    return agent;
}

GameAgent GameBeast(GameClass kind, const Coord2f & point, u32 moreLevels) {
    GameAgent agent = Make(kind, point, ROWS[kind].level + moreLevels);
    agent.team = GAME_TEAM_BEASTS;
    agent.isStroller = true;
    return agent;
}

bool GameIsOutOfTheWay(GameInstance & instance, const Coord2f & point) {
    constexpr f32 APART = 45, BEFORE_PLAYER = 180;
    const auto isNear = [&](const Coord2f & other, f32 apart) {
        return std::hypot(other.x - point.x, other.y - point.y) < apart;
    };
    const auto isPlace = [&](u32 place) {
        return isNear(TownPlaceOf(GroundOf(instance), place).point, APART);
    };
    const auto isPlayer = [&](const auto & each) {
        return each.second.player && isNear(GameWhere(instance, each.second), BEFORE_PLAYER);
    };
    return std::ranges::none_of(std::views::iota(0u, u32{TOWN_PLACES}), isPlace) &&
           std::ranges::none_of(GameGetWorld(instance).agents, isPlayer) &&
           GameIsFree(instance, {point.x, point.y});
}

// Around the place where players arrive. Who is ahead of them, but not right before them, hides nothing in their first view.
static Coord2f SomePoint(GameInstance & instance, u32 reach, bool isAhead) {
    constexpr u32 TRIES = 50;
    constexpr f32 RIGHT_BEFORE = 200;
    const GameMap & map = GameGetMap(instance.place.map);
    const Coord2f middle = map.spawn, view = {std::cos(map.facing), std::sin(map.facing)};
    Coord2f point = middle;
    for (u32 i = 0; i < TRIES; ++i) {
        for (f32 Coord2f::* axis : {&Coord2f::x, &Coord2f::y})
            point.*axis =
                middle.*axis + static_cast<f32>(GameRandom(instance, 2 * reach)) - static_cast<f32>(reach);
        const f32 ahead = (point.x - middle.x) * view.x + (point.y - middle.y) * view.y;
        if (isAhead && ahead < RIGHT_BEFORE) continue;
        if (GameIsOutOfTheWay(instance, point)) return point;
    }
    return middle;
}

static void Greet(GamePlayer & player, GameAgent & self) {
    constexpr u32 OF_TOWNS = 2;  // the last ones, about people who live there
    static constexpr const char * LINES[] = {
        "Good day. Mind the wet stones.", "I would stay and talk, but the bread will not fetch itself.",
        "Fog again tonight, if you ask my knee.", "The wardens at the gate know more than I do.",
        "Old Temmy at the well has seen it all. Ask her."};
    GameInstance & here = *player.instance;
    GameHalt(here, self);
    GameFace(here, self, GameWhere(here, *GameAgentOf(player)));
    const u32 count = ArrayLength(LINES) - (GameIsTown(here.place.map) && !Elsewhere(here) ? 0 : OF_TOWNS);
    GameSpeak(player, self, LINES[GameRandom(here, count)]);
}

void GameAddCrowd(GameInstance & instance, u32 count, bool isAhead) {
    constexpr u32 REACH = 1000;
    static constexpr const char16_t * NAMES[] = {
        u"Dorrin Vail",  u"Junia Frome",  u"Odo Lint",      u"Greta Thole", u"Ansel Wherry", u"Imke Sallow",
        u"Jory Tamsett", u"Nessa Farrow", u"Bertold Quirn", u"Alwen Prust", u"Pim Harrol",   u"Mirren Dowse",
        u"Corrin Meade", u"Thea Wickett", u"Hob Larrow",    u"Sunna Prew",  u"Edrik Pole",   u"Maud Tarrish",
        u"Lorn Askew",   u"Brid Callow",  u"Tobin Ferrel",  u"Ysa Marl",    u"Gil Drover",   u"Oona Threave"};
    constexpr u32 OTHERS = 8;  // in the next place
    const u32 first = (instance.place.map + 1) % 3 * OTHERS;
    for (u32 i = 0; i < count; ++i) {
        const GameClass kind = i % 2 ? CLASS_TOWNSWOMAN : CLASS_TOWNSMAN;
        GameAgent agent =
            GamePerson(kind, NAMES[(first + i) % ArrayLength(NAMES)], SomePoint(instance, REACH, isAhead));
        agent.isStroller = true;
        agent.onTalk = Greet;
        GameAgent & added = GameAdd(instance, std::move(agent));
        const Coord2f at = GameWhere(instance, added);
        const f32 turn = static_cast<f32>(i);  // each looks elsewhere
        GameFace(instance, added, {at.x + 100 * std::cos(turn), at.y + 100 * std::sin(turn)});
    }
}

// --- townsfolk

struct Folk {
    u32 ground;
    TownPlaceName place;
    GameClass kind;
    const char16_t * name;
    const char * says;
    struct {
        DialogKind kind;
        const char * question;
        const char * reply;
    } topics[2];
};
static constexpr Folk FOLK[] = {
    {MAP_TOWN,
     PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Warden Holt",
     "Wolves beyond the gate. They strike back, and they are not alone.",
     {{DIALOG_FIGHT, "How does one fight them?",
       "Choose one, and strike. Your skills lie below: each has its key. If it goes badly, run back through "
       "the gate."},
      {DIALOG_TRAVEL, "Where does the road lead?",
       "Into the marsh. Step through the gate and you are there. I do not recommend it, and I am paid to say "
       "so."}}},
    {MAP_TOWN,
     PLACE_GATE_EAST,
     CLASS_GUARD,
     u"Warden Ines Marrow",
     "Keep to the road until the bridge.",
     {{DIALOG_ASK, "And behind the bridge?",
       "Behind the bridge the road forks. I have not missed either half."},
      {}}},
    {MAP_TOWN,
     PLACE_WELL,
     CLASS_TOWNSWOMAN,
     u"Old Temmy Fenn",
     "This water comes from the hills. The sea does not know.",
     {{DIALOG_ASK, "Have you lived here long?",
       "I came for the <c=#FFEAB8>Lantern Fair</c>, one summer. Nobody has told me which way the coach "
       "went."},
      {DIALOG_CRAFT, "Can you mend my clothes?", "I can. I do not."}}},
    {MAP_TOWN,
     PLACE_QUAY_MASTER,
     CLASS_TOWNSMAN,
     u"Harbour Master Quill",
     "No ship today. Nor yesterday, come to think of it.",
     {{DIALOG_TRAVEL, "When does the next one leave?",
       "Nothing larger than a ferry leaves from here. A ship lies off the coast, and takes whoever wants to "
       "go across the strait: look for the anchor on your map of the world."},
      {}}},
    {MAP_TOWN,
     PLACE_LANTERN_KEEPER,
     CLASS_TOWNSWOMAN,
     u"Sanna Wick",
     "Somebody has to light them all, and it is always me.",
     {{DIALOG_ASK, "How many are there?", "Fifty-two. Fifty-one, when the wind is from the sea."}, {}}},
    {MAP_TOWN,
     PLACE_STORYTELLER,
     CLASS_TOWNSMAN,
     u"Bram Oddly",
     "Have you heard how the marsh got its lights?",
     {{DIALOG_ASK, "Tell me.", ""}, {}}},
    {MAP_AMBER,
     PLACE_QUAY_MASTER,
     CLASS_TOWNSMAN,
     u"Harbour Master Sorio",
     "Two hundred and twelve steps. Whatever you carry, sell it down here.",
     {{DIALOG_ASK, "Who counted them?", "Everybody does, once. On the way down nobody counts."},
      {DIALOG_TRAVEL, "How do I get back north?",
       "The Long Ship lies off the coast: look for the anchor on your map of the world."}}},
    {MAP_AMBER,
     PLACE_FERRY,
     CLASS_TOWNSWOMAN,
     u"Netmaker Alba",
     "Amber comes up in the nets after a storm. Fish, less so.",
     {{DIALOG_ASK, "May I see some?", "The smith deals in it. I only untangle it."}, {}}},
    {MAP_AMBER,
     PLACE_WELL,
     CLASS_TOWNSWOMAN,
     u"Grandmother Issa",
     "They dug this well from the top down to the sea. Then they had to dig another one.",
     {{DIALOG_ASK, "Is it always this hot?", "Hot? Wait for the afternoon."}, {}}},
    {MAP_AMBER,
     PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Warden Rasco",
     "Behind us lie the Sedge Fells. The wind is free, everything else bites.",
     {{DIALOG_FIGHT, "Is it worse than the north?", "The wolves are thinner. That is not good news."}, {}}},
    {MAP_AMBER, PLACE_GATE_EAST, CLASS_GUARD, u"Warden Pia Corvo", "No gate, no lever. We are the gate.", {}},
    {MAP_AMBER,
     PLACE_LANTERN_KEEPER,
     CLASS_TOWNSWOMAN,
     u"Lume Tessaro",
     "At night ships steer by the stair. One dark lamp, and they steer by the rocks.",
     {}},
    {MAP_AMBER,
     PLACE_STORYTELLER,
     CLASS_TOWNSMAN,
     u"Ser Quillo",
     "The first step was laid by a giant. The second one by his accountant.",
     {}},
};

// It comes in pieces, while the player goes on.
static void TellStory(GamePlayer & player, GameAgent & self) {
    GameEndTalk(player);
    for (const char * line :
         {"Once a lamplighter lost her way in the marsh, and hung her lamps on the reeds.",
          "In the morning she was home. The lamps were not.",
          "They are still waiting for her. Do not follow them: they take everybody for her."})
        GameSpeak(player, self, line);
}

static void Talk(GamePlayer & player, GameAgent & self, const Folk & folk, const char * says) {
    std::vector<GameAnswer> answers;
    for (const auto & topic : folk.topics)
        if (topic.question && topic.reply != says)
            answers.push_back({topic.kind, topic.question,
                               [&folk, reply = topic.reply](GamePlayer & who, GameAgent & speaker) {
                                   *reply ? Talk(who, speaker, folk, reply) : TellStory(who, speaker);
                               }});
    answers.push_back({DIALOG_BYE, "Farewell."});
    GameSay(player, self, says, std::move(answers));
}

// Whoever keeps a shop or a service comes with its own topic, and takes one of these places.
static void AddTownsfolk(GameInstance & instance) {
    for (const Folk & folk : FOLK)
        if (folk.ground == GroundOf(instance))
            GameAddPerson(instance, folk.place, folk.kind, folk.name).onTalk =
                [&folk](GamePlayer & player, GameAgent & self) { Talk(player, self, folk, folk.says); };
}

// Whoever went there for a fight or its loot would travel.
static bool IsBehindPortal(const GameMap & map, const Coord2f & point) {
    const auto isOnTheWay = [&](const GamePortal & portal) {
        return (point.x - map.spawn.x) * (portal.point.x - map.spawn.x) +
                   (point.y - map.spawn.y) * (portal.point.y - map.spawn.y) >
               0;
    };
    return std::ranges::any_of(map.portals, isOnTheWay);
}

// The farther out, the stronger. Nobody lurks where players come in, and the first ones that they meet are wolves, each by
// itself: a newcomer can fight them alone. Nor do the others stand so near each other that all of them come at once.
static void AddBeasts(GameInstance & instance) {
    struct Ring {  // around the arrival
        f32 nearest, farthest;
        u32 beasts, singles;
        u32 level, levels;  // more than their kind has: at its inner edge, and from there to the outer one
    };
    constexpr Ring RINGS[] = {{950, 4000, 24, 6, 0, 8},
                              {7000, 15000, 32, 0, 8, 3}};  // the river is between them
    constexpr u32 TRIES = 40, WHOLE_TURN = 628;
    constexpr f32 ALONE = 900, APART = 600;
    constexpr GameClass KINDS[] = {CLASS_SPIDER, CLASS_WOLF,   CLASS_WOLF, CLASS_SKELETON,
                                   CLASS_BRUTE,  CLASS_SPIDER, CLASS_WOLF, CLASS_WOLF};
    constexpr u32 NEAR_KINDS = 4;  // brutes live beyond the river
    const GameMap & map = GameGetMap(instance.place.map);
    const Coord2f middle = map.spawn;
    std::vector<std::pair<Coord2f, f32>> homes;  // and how far others keep from them
    for (const Ring & ring : RINGS)
        for (u32 i = 0; i < ring.beasts; ++i) {
            const f32 part = static_cast<f32>(i) / static_cast<f32>(ring.beasts);
            const f32 way = ring.nearest + (ring.farthest - ring.nearest) * part;
            const bool isSingle = i < ring.singles;
            for (u32 tries = 0; tries < TRIES; ++tries) {
                const f32 turn = 0.01f * static_cast<f32>(GameRandom(instance, WHOLE_TURN));
                const Coord2f point = {middle.x + way * std::cos(turn), middle.y + way * std::sin(turn)};
                {
                    const PropContextScope scope(GameGetWorld(instance).context);
                    if (!GameIsOpen({point.x, point.y}) || IsBehindPortal(map, point)) continue;
                }
                const auto isNear = [&](const auto & home) {
                    return std::hypot(home.first.x - point.x, home.first.y - point.y) < home.second;
                };
                if (std::ranges::any_of(homes, isNear)) continue;
                homes.emplace_back(point, isSingle ? ALONE : APART);
                const GameClass kind =
                    isSingle ? CLASS_WOLF : KINDS[i % (ring.level ? ArrayLength(KINDS) : NEAR_KINDS)];
                GameAdd(instance,
                        GameBeast(kind, point, isSingle ? 0 : ring.level + i * ring.levels / ring.beasts));
                break;
            }
        }
}

void GameAddPeople(GameInstance & instance) {
    constexpr u32 STROLLERS = 8;
    if (GameIsOutpost(instance.place.map)) {
        if (GameIsTown(instance.place.map)) AddTownsfolk(instance);
        return GameAddCrowd(instance, STROLLERS, true);
    }
    if (GameIsWild(instance.place.map)) AddBeasts(instance);
}

// --- the companion

struct Companion : GameScripted {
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

void GameArrive(GameInstance & instance, GameScripted & who, const char16_t * name, u32 appearance) {
    who.character.name = name;
    who.character.appearance = appearance;
    who.player.character = &who.character;
    who.player.isScripted = true;
    who.player.gate = GameGetMap(instance.place.map).portals[0].map;  // not where the others arrive
    who.player.output = [](std::vector<u8>) {};
    GetPeerGame()->Enter(&who.player, instance.place);
    GetPeerGame()->Show(&who.player);
}

void GameCompanionTick(GameInstance & instance) {
    static constexpr const char16_t * LINES[] = {
        u"!Has anybody seen my other boot?", u"!The gate is open. Mind the wolves.",
        u"!The lake is quiet today.", u"$Selling a lantern, hardly used."};
    constexpr u32 PAUSE_MS = 45000, LINE_MS = 300000, REACH = 600;
    if (!GameIsVisited(instance.place.map)) return;
    Companion & companion = instance.states.Get<Companion>();
    const u32 now = GameGetWorld(instance).time;
    if (static_cast<i32>(now - companion.nextMs) < 0) return;
    companion.nextMs = now + PAUSE_MS;
    if (!companion.player.instance)
        return GameArrive(instance, companion, u"Wren Hallow",
                          CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER) |
                              CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, 2));
    GetPeerGame()->Receive(&companion.player,
                           AsMessage(CharMoveTo{.position = SomePoint(instance, REACH, true)}));
    if (companion.lines == ArrayLength(LINES) || static_cast<i32>(now - companion.nextLineMs) < 0) return;
    companion.nextLineMs = now + LINE_MS;
    ChatSay say = {};
    GamePut(say.text, LINES[companion.lines++]);
    GetPeerGame()->Receive(&companion.player, AsMessage(say));
}
