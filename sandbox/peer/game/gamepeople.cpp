#include "sandbox/peer/game/gamepeople.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chclimove.h"
#include "qv/state/msg/comm.h"
#include "sandbox/content/creatures/files.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/content/people/files.h"
#include "sandbox/peer/game/gametalk.h"
#include <cmath>

struct ClassRow {
    const char16_t * name;
    Profession profession;
    u32 sex;
    u32 model;  // 0: a person
    u32 level;
    f32 scale;
    f32 damage;
    f32 speed;
    u32 skill = 0;
};
static constexpr ClassRow ROWS[CLASSES] = {
    {},
    {u"Townsman", PROFESSION_REEDKEEPER, 0, 0, 5, 1, 0.05f, 235},
    {u"Townswoman", PROFESSION_KITHSINGER, 1, 0, 5, 1, 0.05f, 235},
    {u"Guard", PROFESSION_SHIELDSWORN, 0, 0, 15, 1, 0.2f, 235},
    {u"Merchant", PROFESSION_LAMPBEARER, 1, 0, 10, 1, 0.05f, 235},
    {u"Marsh Wolf", PROFESSION_NONE, 0, CREATURE_WOLF, 3, 1, 0.06f, 250},
    {u"Loom Spider", PROFESSION_NONE, 0, CREATURE_SPIDER, 4, 1, 0.08f, 200, 8},
    {u"Bog Brute", PROFESSION_NONE, 0, MONSTER_BRUTE, 8, 1, 0.15f, 180},
    {u"Bone Sentry", PROFESSION_NONE, 0, MONSTER_SKELETON, 6, 1, 0.1f, 200, 7},
};

void GameTellClasses(GamePlayer & player) {
    for (u32 kind = 1; kind < CLASSES; ++kind) {
        const ClassRow & row = ROWS[kind];
        CharTellClass tell = {.classId = CHAR_OF_CLASS + kind,
                              .appearance =
                                  CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, row.profession) |
                                  CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, row.sex) |
                                  CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, kind % 4) |
                                  CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, kind % 4),
                              .profession = row.profession,
                              .value = row.level,
                              .modelFile = row.model,
                              .scale = row.scale};
        GamePut(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, row.name}}));
        player.Send(tell);
    }
}

u32 GameModelOf(GameClass kind) { return ROWS[kind].model; }

static GameAgent Make(GameClass kind, const Coord2f & point) {
    GameAgent agent;
    agent.ownerData = CHAR_OF_CLASS + kind;
    agent.point = agent.home = point;
    agent.level = ROWS[kind].level;
    agent.damage = ROWS[kind].damage;
    agent.maxSpeed = ROWS[kind].speed;
    agent.skill = ROWS[kind].skill;
    return agent;
}

std::u16string GameNameOf(const GameAgent & agent) {
    if (agent.player) return agent.player->character->name;
    if (!agent.name.empty()) return agent.name;
    const u32 kind = agent.ownerData - CHAR_OF_CLASS;
    return kind && kind < CLASSES ? ROWS[kind].name : u"";
}

GameAgent GamePerson(GameClass kind, const char16_t * name, const Coord2f & point) {
    GameAgent agent = Make(kind, point);
    agent.name = name;
    return agent;
}

GameAgent GameBeast(GameClass kind, const Coord2f & point) {
    GameAgent agent = Make(kind, point);
    agent.team = GAME_TEAM_BEASTS;
    agent.isStroller = true;
    return agent;
}

// Around the place where players arrive, and where one can stand.
static Coord2f SomePoint(GameInstance & instance, u32 reach) {
    constexpr u32 TRIES = 50;
    const Coord2f middle = GameGetMap(instance.place.map).spawn;
    Coord2f point = middle;
    for (u32 i = 0; i < TRIES; ++i) {
        for (f32 Coord2f::*axis : {&Coord2f::x, &Coord2f::y})
            point.*axis =
                middle.*axis + static_cast<f32>(GameRandom(instance, 2 * reach)) - static_cast<f32>(reach);
        const PropContextScope scope(GameGetWorld(instance).context);
        if (GameIsOpen(point)) return point;
    }
    return middle;
}

void GameAddCrowd(GameInstance & instance, u32 count) {
    constexpr u32 REACH = 1000;
    static constexpr const char16_t * NAMES[] = {
        u"Dorrin Vail", u"Mabry Toll", u"Esk Hanlow",  u"Junia Frome", u"Corvin Dace", u"Petra Moss",
        u"Halle Wick",  u"Oswin Tarr", u"Linna Sedge", u"Garret Pell", u"Tova Brask",  u"Rill Anders"};
    for (u32 i = 0; i < count; ++i) {
        const GameClass kind = i % 2 ? CLASS_TOWNSWOMAN : CLASS_TOWNSMAN;
        GameAgent agent = GamePerson(kind, NAMES[i % ArrayLength(NAMES)], SomePoint(instance, REACH));
        agent.isStroller = true;
        GameAdd(instance, std::move(agent));
    }
}

// --- townsfolk

struct Folk {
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
    {PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Warden Holt",
     "Wolves beyond the gate. They strike back, and they are not alone.",
     {{DIALOG_FIGHT, "How does one fight them?",
       "Choose one, and strike. Your skills lie below: each has its key. If it goes badly, run back through "
       "the gate."},
      {DIALOG_TRAVEL, "Where does the road lead?",
       "Into the marsh. Step through the gate and you are there. I do not recommend it, and I am paid to say "
       "so."}}},
    {PLACE_GATE_EAST,
     CLASS_GUARD,
     u"Warden Ines Marrow",
     "Keep to the road until the bridge.",
     {{DIALOG_ASK, "And behind the bridge?", "Behind the bridge there is no road."}, {}}},
    {PLACE_WELL,
     CLASS_TOWNSWOMAN,
     u"Old Temmy Fenn",
     "This water comes from the hills. The sea does not know.",
     {{DIALOG_ASK, "Have you lived here long?",
       "I came for the <c=#FFEAB8>Lantern Fair</c>, one summer. Nobody has told me which way the coach "
       "went."},
      {DIALOG_CRAFT, "Can you mend my clothes?", "I can. I do not."}}},
    {PLACE_QUAY_MASTER,
     CLASS_TOWNSMAN,
     u"Harbour Master Quill",
     "No ship today. Nor yesterday, come to think of it.",
     {{DIALOG_TRAVEL, "When does the next one leave?", "When it has come."}, {}}},
    {PLACE_LANTERN_KEEPER,
     CLASS_TOWNSWOMAN,
     u"Sanna Wick",
     "Somebody has to light them all, and it is always me.",
     {{DIALOG_ASK, "How many are there?", "Fifty-two. Fifty-one, when the wind is from the sea."}, {}}},
    {PLACE_STORYTELLER,
     CLASS_TOWNSMAN,
     u"Bram Oddly",
     "Have you heard how the marsh got its lights?",
     {{DIALOG_ASK, "Tell me.", ""}, {}}},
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
    for (const Folk & folk : FOLK) {
        const TownPlace & place = TOWN_PLACE[folk.place];
        GameAgent & agent = GameAdd(instance, GamePerson(folk.kind, folk.name, place.point));
        const f32 turn = place.degrees * 3.1415927f / 180;
        GameFace(instance, agent,
                 {place.point.x + 100 * std::sin(turn), place.point.y + 100 * std::cos(turn)});
        agent.onTalk = [&folk](GamePlayer & player, GameAgent & self) {
            Talk(player, self, folk, folk.says);
        };
    }
}

void GameAddPeople(GameInstance & instance) {
    constexpr u32 STROLLERS = 8, BEASTS = 24, REACH = 3000;
    if (GameIsOutpost(instance.place.map)) {
        AddTownsfolk(instance);
        return GameAddCrowd(instance, STROLLERS);
    }
    if (ConstMissionGet(instance.place.map).type == MISSION_TYPE_MATCH) return;  // two teams, and nobody else
    for (u32 i = 0; i < BEASTS; ++i)
        GameAdd(instance, GameBeast(static_cast<GameClass>(CLASS_WOLF + i % 4), SomePoint(instance, REACH)));
}

// --- the companion

struct Companion : GameScripted {
    static constexpr Topic TOPIC = TOPIC_CHCLIMOVE;

    u32 nextMs = 0;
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
    who.player.cameFrom = GameGetMap(instance.place.map).portals[0].map;  // not where the others arrive
    who.player.output = [](std::vector<u8>) {};
    GetPeerGame()->Enter(&who.player, instance.place);
    GetPeerGame()->Show(&who.player);
}

void GameCompanionTick(GameInstance & instance) {
    static constexpr const char16_t * LINES[] = {
        u"!Has anybody seen my other boot?", u"!Going out by the gate. Who comes along?",
        u"!The lake is quiet today.", u"$Selling a lantern, hardly used."};
    constexpr u32 PAUSE_MS = 6000, REACH = 600, TALKS = 4;
    if (!GameIsOutpost(instance.place.map)) return;
    Companion & companion = instance.states.Get<Companion>();
    const u32 now = GameGetWorld(instance).time;
    if (static_cast<i32>(now - companion.nextMs) < 0) return;
    companion.nextMs = now + PAUSE_MS;
    if (!companion.player.instance)
        return GameArrive(instance, companion, u"Wren Hallow",
                          CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_THORNWALKER) |
                              CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, 2));
    GetPeerGame()->Receive(&companion.player, AsMessage(CharMoveTo{.position = SomePoint(instance, REACH)}));
    if (GameRandom(instance, TALKS)) return;
    ChatSay say = {};
    GamePut(say.text, LINES[GameRandom(instance, ArrayLength(LINES))]);
    GetPeerGame()->Receive(&companion.player, AsMessage(say));
}
