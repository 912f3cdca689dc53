#include "sandbox/peer/game/people/gamepeople.h"
#include "base/rtl/time.h"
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
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include <array>
#include <cmath>
#include <ranges>

struct ClassData {
    const char16_t * name;
    Profession profession;
    u32 sex;
    u32 modelFile;  // 0: a person
    u32 level;      // of monsters: the lowest in their areas
    f32 scale;
    f32 speed;
    u32 minDamage = 3, maxDamage = 6;
    f32 healthFactor = 1;  // relative to a player of the same level
    u32 skill = 0;
};
static constexpr ClassData CLASS_DATA[CLASSES] = {
    {},
    {u"Townsman", PROFESSION_REEDKEEPER, 0, 0, 5, 1, 235},
    {u"Townswoman", PROFESSION_KITHSINGER, 1, 0, 5, 1, 235},
    {u"Guard", PROFESSION_SHIELDSWORN, 0, 0, 15, 1, 235},
    {u"Merchant", PROFESSION_LAMPBEARER, 1, 0, 10, 1, 235},
    {u"Marsh Wolf", PROFESSION_NONE, 0, CREATURE_WOLF, 1, 0.85f, 250, 4, 7, 0.5f},
    {u"Loom Spider", PROFESSION_NONE, 0, CREATURE_SPIDER, 2, 1, 200, 4, 8, 0.5f, 8},
    {u"Bog Brute", PROFESSION_NONE, 0, MONSTER_BRUTE, 4, 1.4f, 180, 7, 14, 1},
    {u"Bone Sentry", PROFESSION_NONE, 0, MONSTER_SKELETON, 3, 1, 200, 4, 8, 0.5f, 92},
    {u"Guard", PROFESSION_SHIELDSWORN, 1, 0, 15, 1, 235},
    {u"Hound", PROFESSION_NONE, 0, CREATURE_HOUND, 1, 0.58f, 250, 4, 7, 0.5f},
    {u"Peat Wolf", PROFESSION_NONE, 0, CREATURE_DARK_WOLF, 1, 1, 250, 4, 7, 0.5f},
    {u"Heather Wolf", PROFESSION_NONE, 0, CREATURE_RED_WOLF, 1, 0.72f, 250, 4, 7, 0.5f},
    {u"Tarn Spider", PROFESSION_NONE, 0, CREATURE_BLUE_SPIDER, 2, 1.25f, 200, 4, 8, 0.5f, 8},
    {u"Straw Spider", PROFESSION_NONE, 0, CREATURE_PALE_SPIDER, 2, 0.8f, 200, 4, 8, 0.5f, 8},
    {u"Gorse Boar", PROFESSION_NONE, 0, CREATURE_BOAR, 2, 0.8f, 230, 5, 9, 0.7f},
};

GameClass GameGetSpecies(u32 npcClass) {
    switch (npcClass) {
    case CLASS_DARK_WOLF:
    case CLASS_RED_WOLF: return CLASS_WOLF;
    case CLASS_BLUE_SPIDER:
    case CLASS_PALE_SPIDER: return CLASS_SPIDER;
    default: return static_cast<GameClass>(npcClass);
    }
}

static f32 GetBodyRadius(GameClass npcClass) {
    constexpr f32 SPIDER_RADIUS = 39;  // includes the legs
    const f32 scale = CLASS_DATA[npcClass].scale;
    // Small animals need as much space as a person, because they are long.
    return GameGetSpecies(npcClass) == CLASS_SPIDER ? SPIDER_RADIUS * scale
                                                    : GAME_PERSON_RADIUS * std::max(scale, 1.0f);
}

// Variants of the appearance of townspeople, one male and one female each. They differ between towns.
struct VariantRange {
    u32 first, count;

    bool Contains(u32 variant) const { return variant - first < count; }
};
constexpr VariantRange ELDERLY_VARIANTS = {0, 1}, TOWNSPERSON_VARIANTS = {1, 14}, GUARD_VARIANTS = {15, 3};
constexpr u32 VARIANT_COUNT = GUARD_VARIANTS.first + GUARD_VARIANTS.count,
              FIRST_VARIANT_CLASS = CHAR_OWNER_CLASS + 400;

static u32 GetVariant(const GameAgent & agent) { return (agent.ownerData - FIRST_VARIANT_CLASS) / 2; }
static bool IsGuard(const GameAgent & agent) { return GUARD_VARIANTS.Contains(GetVariant(agent)); }
static bool IsTownsperson(const GameAgent & agent) { return GetVariant(agent) < GUARD_VARIANTS.first; }
static u32 GetSex(const GameAgent & agent) { return (agent.ownerData - FIRST_VARIANT_CLASS) % 2; }

static u32 GetMapFile(const GameInstance & instance) { return GameGetMap(instance.key.map).file; }

static void SendVariantClass(GamePlayer & player, u32 variant, u32 sex) {
    // A combination of face and hair is unique among all towns. STEP visits all combinations.
    constexpr u32 FACES = 5, HAIR_STYLES = 5, HAIR_COLORS = 6, GREY_HAIR = HAIR_COLORS, STEP = 13,
                  HEIGHTS = 9;
    const GameNpcStyle & style = GameGetNpcStyle(*player.instance);
    const u32 town = GameGetNpcStyleIndex(*player.instance),
              combination = (town * VARIANT_COUNT + variant) * STEP % (FACES * HAIR_STYLES * HAIR_COLORS);
    u32 face = combination % FACES, hairStyle = combination / FACES % HAIR_STYLES,
        hairColor = combination / (FACES * HAIR_STYLES);
    // Men with hats would look bald with a crest, because hats hide it. They get another style in grey or white.
    constexpr u32 CREST = 4;
    if (!sex && hairStyle == CREST) hairStyle = hairColor % CREST, hairColor = GREY_HAIR + hairColor / CREST;
    if (ELDERLY_VARIANTS.Contains(variant)) {
        constexpr u32 OLD_FACES[] = {3, 4};  // of men and women: sandbox/content/people/face.cpp
        face = OLD_FACES[sex], hairColor = GREY_HAIR + town % 2;  // grey or white
    }
    const bool isGuard = GUARD_VARIANTS.Contains(variant);
    // Shown in portraits, and until the clothes have loaded.
    const Profession profession = isGuard ? PROFESSION_SHIELDSWORN : PROFESSION_REEDKEEPER;
    player.Send(CharClassMsg{
        .classId = FIRST_VARIANT_CLASS + 2 * variant + sex,
        .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, face) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, hairStyle) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, hairColor) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, variant * 7 % HEIGHTS - HEIGHTS / 2) |
                      CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SKIN_COLOR,
                                                style.firstSkinColor + variant % style.skinColorCount),
        .flags = CHAR_CLASS_NEUTRAL,
        .profession = profession,
        .level = CLASS_DATA[isGuard ? CLASS_GUARD : CLASS_TOWNSMAN].level,
        .scale = 1});
}

void GameSendClasses(GamePlayer & player) {
    for (u32 npcClass = 1; npcClass < CLASSES; ++npcClass) {
        const ClassData & classData = CLASS_DATA[npcClass];
        CharClassMsg msg = {.classId = CHAR_OWNER_CLASS + npcClass,
                            .appearance =
                                CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, classData.profession) |
                                CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, classData.sex) |
                                CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, npcClass % 4) |
                                CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, npcClass % 4),
                            .flags = classData.modelFile ? 0 : CHAR_CLASS_NEUTRAL,
                            .profession = classData.profession,
                            .level = classData.level,
                            .modelFile = classData.modelFile,
                            .scale = classData.scale};
        GameCopyText(msg.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, classData.name}}));
        player.Send(msg);
    }
    for (u32 variant = 0; variant < VARIANT_COUNT; ++variant)
        for (const u32 sex : {0, 1}) SendVariantClass(player, variant, sex);
}

u32 GameGetModelFile(GameClass npcClass) { return CLASS_DATA[npcClass].modelFile; }

static u32 HashName(std::u16string_view name) {
    u32 hash = 0;
    for (const char16_t letter : name) hash = hash * 31 + letter;
    return hash;
}

constexpr u32 NO_DYE = 0, DYE_BROWN = 0x88;
constexpr u32 BARE_HEAD = 0;  // instead of the default hat

// People with the same clothes share an item, whose id is unique.
static void SendEquippedItem(GamePlayer & viewer, u32 agentId, u32 composite, u32 dyes,
                             ItemType type = ITEM_TYPE_CHEST) {
    constexpr u32 FIRST_ITEM_ID = 100000, DYE_CODES = 256;
    const u32 slot = composite == BARE_HEAD ? u32{EQUIP_HEAD} : ConstCompositeGet(composite).slot,
              itemId = FIRST_ITEM_ID + composite * DYE_CODES + dyes;
    ItemMsg msg = GameMakeItemMsg(itemId, composite, type, ITEM_COMPOSITE | ITEM_DYEABLE);
    msg.material = CPS_MATERIAL_DEFAULT;
    msg.color = dyes;
    viewer.Send(msg);
    viewer.Send(CharEquippedMsg{.agent = agentId, .slot = slot, .item = itemId});
}

enum : u32 {  // numbers in src/qv/const/composite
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
            GameGetNpcStyle(instance).hatComposite};
}

// Counts agents of the same kind that were added earlier, so that their clothes alternate.
template <class IsSameKind>
static u32 CountEarlierAgents(const GamePlayer & viewer, const GameAgent & agent, IsSameKind isSameKind) {
    return static_cast<u32>(
        std::ranges::count_if(GameGetWorld(*viewer.instance).agents, [&](const auto & idAndAgent) {
            return idAndAgent.first < agent.id && isSameKind(idAndAgent.second);
        }));
}

// Clerks and officials wear a coat of office.
static void SendOfficialOutfit(GamePlayer & viewer, const GameAgent & agent) {
    constexpr u32 DYE_OFFICE = 2, DYE_HERALD = 7;
    const u32 dye = agent.name.starts_with(u"Herald ") ? DYE_HERALD : DYE_OFFICE;
    for (const u32 composite : {COAT_OF_OFFICE, BERET, TROUSERS})
        SendEquippedItem(viewer, agent.id, composite, dye);
    SendEquippedItem(viewer, agent.id, BOOTS, DYE_BROWN);
    SendEquippedItem(viewer, agent.id, WRAPS, NO_DYE);
}

// Guards wear the colour of the town's banners, captains a beret. Every second one of the others has no hat.
static void SendGuardOutfit(GamePlayer & viewer, const GameAgent & agent) {
    constexpr u32 DYE_WEAPON = 2;
    const u32 dye = GameGetNpcStyle(*viewer.instance).guardDye;
    const bool isLeader = agent.name.starts_with(u"Captain ") || agent.name.starts_with(u"Marshal ");
    const u32 earlierCount = CountEarlierAgents(
        viewer, agent, [](const GameAgent & other) { return IsGuard(other) && other.jobTitle.empty(); });
    for (const u32 composite : {TABARD, TROUSERS}) SendEquippedItem(viewer, agent.id, composite, dye);
    SendEquippedItem(viewer, agent.id, BOOTS, DYE_BROWN);
    SendEquippedItem(viewer, agent.id, GLOVES, NO_DYE);
    const u32 hats[] = {KETTLE_HAT, BARE_HEAD}, hat = isLeader ? u32{BERET} : hats[earlierCount % 2];
    SendEquippedItem(viewer, agent.id, hat, dye, ITEM_TYPE_HELM);
    SendEquippedItem(viewer, agent.id, isLeader ? SWORD : SPEAR, DYE_WEAPON,
                     isLeader ? ITEM_TYPE_SWORD : ITEM_TYPE_SPEAR);
}

// Clothes show what somebody does.
enum OutfitStyle : u8 {
    STYLE_ANY,
    STYLE_CRAFT,
    STYLE_OFFICE
};
static OutfitStyle GetOutfitStyle(const GameAgent & agent) {
    static constexpr struct {
        std::u16string_view jobTitle;
        OutfitStyle style;
    } JOB_STYLES[] = {
        {u"Smith", STYLE_CRAFT},    {u"Materials", STYLE_CRAFT},  {u"Dyer", STYLE_CRAFT},
        {u"Archive", STYLE_OFFICE}, {u"Collector", STYLE_OFFICE}, {u"Names and scrolls", STYLE_OFFICE},
        {u"Guilds", STYLE_OFFICE},  {u"Runes", STYLE_OFFICE},     {u"Books", STYLE_OFFICE}};
    for (const auto & jobStyle : JOB_STYLES)
        if (agent.jobTitle == jobStyle.jobTitle) return jobStyle.style;
    return STYLE_ANY;
}

void GameSendNpcOutfit(GamePlayer & viewer, const GameAgent & agent) {
    constexpr u32 BROWNS[] = {0x88, 0xB8, 0x98, 0x99}, ANY_CUTS = 3;
    if (IsGuard(agent) && !agent.controller)
        return agent.jobTitle.empty() ? SendGuardOutfit(viewer, agent) : SendOfficialOutfit(viewer, agent);
    if (!IsTownsperson(agent)) return;
    // People without a special job wear different cuts in turn, men and women separately. When a cut is used again,
    // its colours change.
    const u32 sex = GetSex(agent);
    const OutfitStyle outfitStyle = GetOutfitStyle(agent);
    const u32 earlierCount = CountEarlierAgents(viewer, agent, [&](const GameAgent & other) {
        return IsTownsperson(other) && GetSex(other) == sex && GetOutfitStyle(other) == outfitStyle;
    });
    const GameNpcStyle & style = GameGetNpcStyle(*viewer.instance);
    const u32 torsos[] = {style.torsoComposite, TUNIC, style.torsoComposite == QUILT ? SHIRT : QUILT, APRON,
                          DARK_ROBE};
    const u32 cuts = outfitStyle ? 1 : ANY_CUTS,
              cut = outfitStyle ? ANY_CUTS - 1 + outfitStyle : earlierCount % cuts,
              round = earlierCount / cuts, color = round + 2 * cut, torso = torsos[cut];
    const u32 dye = agent.jobTitle.empty() ? style.dyes[(color + 4 * sex) % ArrayLength(style.dyes)]
                                           : style.brightDyes[(round + cut) % ArrayLength(style.brightDyes)];
    const u32 legsDye =
        sex ? style.dyes[(color + 3) % ArrayLength(style.dyes)] : BROWNS[(round + cut) % ArrayLength(BROWNS)];
    const bool isDark = torso == DARK_ROBE, isGown = sex && torso == TUNIC;
    const u32 legs = isDark || isGown ? DARK_GOWN : torso == APRON ? TROUSERS : SKIRT;
    SendEquippedItem(viewer, agent.id, torso, dye);
    SendEquippedItem(viewer, agent.id, legs, isDark || (isGown && round < 2) ? dye : legsDye);
    SendEquippedItem(viewer, agent.id, BOOTS, DYE_BROWN);
    SendEquippedItem(viewer, agent.id, WRAPS, NO_DYE);
    const u32 womensHats[] = {CAP, BARE_HEAD, style.hatComposite},
              mensHats[] = {style.hatComposite, BARE_HEAD};
    const u32 hat = isDark ? BERET : sex ? womensHats[(cut + round) % 3] : mensHats[(cut + round) % 2];
    SendEquippedItem(viewer, agent.id, hat, dye, ITEM_TYPE_HELM);
}

static GameAgent MakeAgent(GameClass npcClass, const Coord2f & point, u32 level) {
    const ClassData & classData = CLASS_DATA[npcClass];
    GameAgent agent;
    agent.ownerData = CHAR_OWNER_CLASS + npcClass;
    agent.initialPosition = agent.spawnPoint = point;
    agent.maxSpeed = classData.speed;
    agent.bodyRadius = GetBodyRadius(npcClass);
    agent.level = level;
    agent.maxHealth =
        static_cast<u32>(classData.healthFactor * static_cast<f32>(GameMaxHealthAtLevel(level)));
    agent.weapon.minDamage = classData.minDamage;
    agent.weapon.maxDamage = classData.maxDamage;
    if (!classData.skill) return agent;
    agent.skillBar = std::make_shared<GameSkillBar>();
    agent.skillBar->SetSlot(0, classData.skill);
    return agent;
}

std::u16string GameGetAgentName(const GameAgent & agent) {
    if (agent.player) return agent.player->character->name;
    if (!agent.name.empty()) return agent.name;
    const u32 npcClass = agent.ownerData - CHAR_OWNER_CLASS;
    return npcClass && npcClass < CLASSES ? CLASS_DATA[npcClass].name : u"";
}

GameAgent GameMakeNpc(GameClass npcClass, const char16_t * name, const Coord2f & point,
                      const char16_t * jobTitle) {
    GameAgent agent = MakeAgent(npcClass, point, CLASS_DATA[npcClass].level);
    agent.name = name;
    agent.jobTitle = jobTitle;
    const bool isOld = agent.name.starts_with(u"Old ") || agent.name.starts_with(u"Grandmother "),
               isGuard = npcClass == CLASS_GUARD || npcClass == CLASS_GUARDSWOMAN;
    const VariantRange & variants = isGuard ? GUARD_VARIANTS
                                    : isOld ? ELDERLY_VARIANTS
                                            : TOWNSPERSON_VARIANTS;
    if (isGuard || npcClass == CLASS_TOWNSMAN || npcClass == CLASS_TOWNSWOMAN)
        agent.ownerData = FIRST_VARIANT_CLASS + 2 * (variants.first + HashName(agent.name) % variants.count) +
                          CLASS_DATA[npcClass].sex;
    return agent;
}

// Changes the appearance until it is unique in the instance, if there are enough.
static void ChooseUniqueVariant(GameInstance & instance, GameAgent * agent) {
    const auto isTaken = [&] {
        return std::ranges::any_of(GameGetWorld(instance).agents, [&](const auto & idAndAgent) {
            return idAndAgent.second.type == GAME_AGENT_CHARACTER &&
                   idAndAgent.second.ownerData == agent->ownerData;
        });
    };
    for (const VariantRange & variants : {TOWNSPERSON_VARIANTS, GUARD_VARIANTS})
        for (u32 i = 0; i < variants.count && variants.Contains(GetVariant(*agent)) && isTaken(); ++i) {
            const u32 nextVariant = (GetVariant(*agent) - variants.first + 1) % variants.count;
            agent->ownerData = FIRST_VARIANT_CLASS + 2 * (variants.first + nextVariant) + GetSex(*agent);
        }
}

GameAgent & GameAddAgentAt(GameInstance & instance, const TownPlace & place, GameAgent agent) {
    const auto & [point, degrees, sits] = place;
    agent.initialPosition = agent.spawnPoint = point;
    if (sits) agent.status |= CHAR_STATUS_SITTING;
    ChooseUniqueVariant(instance, &agent);
    GameAgent & npc = GameAddAgent(instance, std::move(agent));
    const f32 angle = degrees * 3.1415927f / 180;
    GameTurnToward(instance, npc, {point.x + 100 * std::sin(angle), point.y + 100 * std::cos(angle)});
    return npc;
}
GameAgent & GameAddAgentAtTownPlace(GameInstance & instance, u32 townPlace, GameAgent agent) {
    return GameAddAgentAt(instance, TownGetPlace(GetMapFile(instance), townPlace), std::move(agent));
}

GameAgent GameMakeMonster(GameClass monsterClass, const Coord2f & point, u32 extraLevels) {
    GameAgent agent = MakeAgent(monsterClass, point, CLASS_DATA[monsterClass].level + extraLevels);
    agent.team = GAME_TEAM_MONSTERS;
    agent.canWander = true;
    return agent;
}

// Returns a position near the arrival point. People ahead of arriving players must not be directly in front of them.
static Coord2f FindWandererPosition(GameInstance & instance, u32 maxOffset, GameCrowdArea area) {
    constexpr u32 MAX_TRIES = 400;  // much of the area may be water
    constexpr f32 MIN_DISTANCE_AHEAD = 200;
    const GameMap & map = GameGetMap(instance.key.map);
    const Coord2f center = map.spawn, viewDirection = {std::cos(map.facing), std::sin(map.facing)};
    Coord2f point = center;
    for (u32 i = 0; i < MAX_TRIES; ++i) {
        for (f32 Coord2f::* axis : {&Coord2f::x, &Coord2f::y})
            point.*axis = center.*axis + static_cast<f32>(GameRandomBelow(instance, 2 * maxOffset)) -
                          static_cast<f32>(maxOffset);
        const f32 distanceAhead =
            (point.x - center.x) * viewDirection.x + (point.y - center.y) * viewDirection.y;
        if (area == GAME_AHEAD_OF_ARRIVALS && distanceAhead < MIN_DISTANCE_AHEAD) continue;
        if (GameCanWandererStandAt(instance, point)) return point;
    }
    return center;
}

static void GreetPlayer(GamePlayer & player, GameAgent & self) {
    self.lastInteraction = {player.agentId, GameGetWorld(*player.instance).nowMs};
    const auto & lines = GameGetNpcStyle(*player.instance).greetings;
    GameSendSpeech(player, self, lines[GameRandomBelow(*player.instance, ArrayLength(lines))]);
}

void GameAddCrowd(GameInstance & instance, u32 count, GameCrowdArea area) {
    const u32 maxOffset = area == GAME_AHEAD_OF_ARRIVALS ? 650 : 1000;  // 650: in view of the arrival point
    for (u32 i = 0; i < count; ++i) {
        const GameClass npcClass = i % 2 ? CLASS_TOWNSWOMAN : CLASS_TOWNSMAN;
        GameAgent agent = GameMakeNpc(npcClass, GameGetWandererName(instance, i),
                                      FindWandererPosition(instance, maxOffset, area));
        ChooseUniqueVariant(instance, &agent);
        agent.canWander = true;
        agent.onTalk = GreetPlayer;
        GameAgent & wanderer = GameAddAgent(instance, std::move(agent));
        const Coord2f position = GameGetPosition(instance, wanderer);
        const f32 angle = static_cast<f32>(i);  // in different directions
        GameTurnToward(instance, wanderer,
                       {position.x + 100 * std::cos(angle), position.y + 100 * std::sin(angle)});
    }
}

void GamePopulate(GameInstance & instance) {
    constexpr u32 WANDERERS = 8;
    if (GameIsOutpost(instance.key.map)) {
        GameAddTownspeople(instance);
        return GameAddCrowd(instance, WANDERERS, GAME_AHEAD_OF_ARRIVALS);
    }
    if (GameIsExplorable(instance.key.map)) GameAddMonsters(instance);
}

// --- the bot of each town

struct TownBot : GameBot {
    static constexpr Topic TOPIC = TOPIC_CHCLIMOVE;

    u32 nextWalkMs = 0, nextLineMs = 0, lineCount = 0;
};
struct TownBotLines {  // of the whole game, so that the next town's bot begins with another line
    static constexpr Topic TOPIC = TOPIC_CHCLIMOVE;

    u32 nextLine = 0;
};
template <class Record>
static PeerMessage ToPeerMessage(const Record & record) {
    PeerMessage message;
    message.id = Record::ID;
    message.record.resize(sizeof(record) / sizeof(u32));
    std::memcpy(message.record.data(), &record, sizeof(record));
    return message;
}

void GameAddBot(GameInstance & instance, GameBot & bot, const char16_t * name, u32 appearance) {
    bot.character.name = name;
    bot.character.appearance = appearance;
    bot.player.character = &bot.character;
    bot.player.isBot = true;
    // A position apart from arriving players.
    bot.player.arrivalPortalMap = GameGetMap(instance.key.map).portals[0].map;
    bot.player.sendBytes = [](std::vector<u8>) {};
    GetPeerGame()->Enter(&bot.player, instance.key);
    GetPeerGame()->SendWorld(&bot.player);
}

void GameTownBotTick(GameInstance & instance) {
    static constexpr const char16_t * LINES[] = {
        // up to 31 characters, which fit into a speech bubble
        u"!Has anyone seen my other boot?", u"!There are wolves outside again.",
        u"!Where do you get supper here?", u"$Selling a lantern, hardly used."};
    constexpr u32 WALK_INTERVAL_MS = 45000, LINE_INTERVAL_MS = 300000, MAX_OFFSET = 600;
    if (!GameIsPublicOutpost(instance.key.map)) return;
    TownBot & bot = instance.states.Get<TownBot>();
    const u32 nowMs = GameGetWorld(instance).nowMs;
    if (TimeIsBefore(nowMs, bot.nextWalkMs)) return;
    bot.nextWalkMs = nowMs + WALK_INTERVAL_MS;
    if (!bot.player.instance)
        return GameAddBot(instance, bot, u"Wren Hallow",
                          CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER) |
                              CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, 2));
    GetPeerGame()->Receive(
        &bot.player, ToPeerMessage(CharMoveTo{
                         .position = FindWandererPosition(instance, MAX_OFFSET, GAME_AHEAD_OF_ARRIVALS)}));
    if (bot.lineCount == ArrayLength(LINES) || TimeIsBefore(nowMs, bot.nextLineMs)) return;
    ++bot.lineCount;
    bot.nextLineMs = nowMs + LINE_INTERVAL_MS;
    ChatSay request = {};
    GameCopyText(request.text,
                 LINES[GetPeerGame()->states.Get<TownBotLines>().nextLine++ % ArrayLength(LINES)]);
    GetPeerGame()->Receive(&bot.player, ToPeerMessage(request));
}
