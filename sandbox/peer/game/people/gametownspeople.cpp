#include "sandbox/peer/game/people/gametownspeople.h"
#include "qv/state/msg/chclidialog.h"
#include "sandbox/content/maps/townprops.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/people/gametalk.h"
#include <algorithm>

namespace {

enum : u32 {  // rows of src/qv/const/composite
    COMPOSITE_HOOD = 5,
    COMPOSITE_STRAW_HAT = 41,
    COMPOSITE_SHIRT = 50,
    COMPOSITE_QUILT = 55
};

}  // namespace

static constexpr GameNpcStyle NPC_STYLES[] = {
    {MAP_TOWN,  // also used for maps without a style
     0,
     5,
     COMPOSITE_SHIRT,
     COMPOSITE_STRAW_HAT,
     6,
     {0x82, 0x93, 0x94, 0x96, 0x88, 0x97, 0x95, 0x8A},
     {0x72, 0x83, 0x54, 0x76},
     {u"Dorrin Vail", u"Junia Frome", u"Odo Lint", u"Greta Thole", u"Ansel Wherry", u"Imke Sallow",
      u"Jory Tamsett", u"Nessa Farrow"},
     {"Good day. Mind the wet stones.", "I'd stay and talk, but the bread won't fetch itself.",
      "Fog again tonight, if you ask my knee.",
      "Old Temmy, at the well in Hollow Quay, has seen it all. Ask her."}},
    {MAP_HERON,
     1,
     3,
     COMPOSITE_QUILT,
     COMPOSITE_STRAW_HAT,
     4,
     {0x84, 0x94, 0x85, 0x48, 0x98, 0x88, 0x44, 0x95},
     {0x54, 0x85, 0x45, 0x84},
     {u"Bertold Quirn", u"Alwen Prust", u"Pim Harrol", u"Mirren Dowse", u"Corrin Meade", u"Thea Wickett",
      u"Hob Larrow", u"Sunna Prew"},
     {"Quiet. You'll wake the fish.", "Out of the mist, into the mist. That was my day.",
      "If you fall in, fall flat. It isn't deep.", "Dry feet? Wrong town."}},
    {MAP_MOLE,
     0,
     4,
     COMPOSITE_SHIRT,
     COMPOSITE_STRAW_HAT,
     6,
     {0xD9, 0xB9, 0xDB, 0x96, 0xB6, 0x9D, 0x69, 0xB8},
     {0xD6, 0x6D, 0xDB, 0x96},
     {u"Edrik Pole", u"Maud Tarrish", u"Lorn Askew", u"Brid Callow", u"Tobin Ferrel", u"Ysa Marl",
      u"Gil Drover", u"Oona Threave"},
     {"One more stone on the wall, and one more wave behind it.",
      "Here to save the wall? Just click \"Enter mission\" in the party window.",
      "Whoever built this couldn't swim.", "It was here yesterday. The wall, I mean."}},
    {MAP_TIDETURN,  // half of the dyes for each team
     0,
     6,
     COMPOSITE_SHIRT,
     COMPOSITE_STRAW_HAT,
     3,
     {0x22, 0x66, 0xA2, 0xA6, 0x22, 0x66, 0x2A, 0x6A},
     {0x33, 0xD3, 0x3A, 0xDD},
     {u"Fenner Bray", u"Lisk Odell", u"Rafe Tolly", u"Winna Strake", u"Dob Carraway", u"Hesper Lyle",
      u"Marl Tunney", u"Ottilie Crane"},
     {"Red! Or blue. Let me check my shirt.", "Sit at the top: the sand flies.",
      "I came for one match. That was in spring.", "Did you see that? No? Then I'll tell you."}},
    {MAP_AMBER,
     4,
     3,
     COMPOSITE_SHIRT,
     COMPOSITE_STRAW_HAT,
     2,
     {0xA3, 0xAD, 0xA2, 0xA5, 0xDA, 0xA9, 0x3D, 0xAC},
     {0x32, 0x53, 0x22, 0x52},
     {u"Tavi Corrente", u"Mirella Sorn", u"Beno Lascar", u"Ondina Vey", u"Paolo Brisk", u"Carmela Dust",
      u"Iacopo Sarto", u"Selvia Oro"},
     {"Up or down? Down is friendlier.", "The shade is for talking. The sun is for working.",
      "My mother lives on the fourth terrace. I write to her.",
      "Salt, oil, amber. The rest is conversation."}},
    {MAP_TARN,
     0,
     2,
     COMPOSITE_QUILT,
     COMPOSITE_HOOD,
     0xB,
     {0x96, 0xB6, 0x99, 0xB9, 0x69, 0x98, 0xB8, 0x66},
     {0x26, 0x62, 0x72, 0x92},
     {u"Halvar Stenn", u"Ingra Froste", u"Eskil Brand", u"Runa Tjorn", u"Sten Oxby", u"Gudrin Vale",
      u"Torvil Kase", u"Yrsa Lund"},
     {"Shut the gate. Never mind the enemy: there's a draught.", "Summer was on a Tuesday.",
      "Snow keeps. I'll say that much for it.", "Stamp your feet. It helps, and we can hear you coming."}},
    {MAP_REEDGATE,
     1,
     4,
     COMPOSITE_QUILT,
     COMPOSITE_STRAW_HAT,
     4,
     {0x88, 0x8B, 0x48, 0x98, 0xB8, 0x84, 0x89, 0x28},
     {0x28, 0x82, 0x38, 0x83},
     {u"Cobb Marrick", u"Tilda Fenwright", u"Joss Harker", u"Wenna Pike", u"Abel Rushen", u"Nan Culver",
      u"Dirk Sedley", u"Ros Ottery"},
     {"Sit down. The fire is free.", "Two went out this morning. We're keeping their soup warm.",
      "Don't count the lights in the reeds.", "Sharp blade, dry socks. Not in that order."}},
    {MAP_CURLEW,
     0,
     5,
     COMPOSITE_SHIRT,
     COMPOSITE_STRAW_HAT,
     3,
     {0x66, 0x94, 0xA6, 0x96, 0x69, 0x9A, 0x46, 0x64},
     {0x36, 0xA6, 0x63, 0xD6},
     {u"Kerrin Ebbe", u"Sela Dunlin", u"Rook Petrie", u"Anni Shingle", u"Davin Swale", u"Ebba Trill",
      u"Col Mizzen", u"Hanna Reefe"},
     {"I'd hum along, but my front door would open.", "Low tide at noon. Bring a bucket.",
      "Everyone here sings. Some of us shouldn't.", "If a stone hums at you, hum back. It's only polite."}}};

u32 GameGetNpcStyleIndex(const GameInstance & instance) {
    const auto found =
        std::ranges::find(NPC_STYLES, GameGetMap(instance.key.map).file, &GameNpcStyle::mapFile);
    return found == std::end(NPC_STYLES) ? 0 : static_cast<u32>(found - NPC_STYLES);
}
const GameNpcStyle & GameGetNpcStyle(const GameInstance & instance) {
    return NPC_STYLES[GameGetNpcStyleIndex(instance)];
}
const char16_t * GameGetWandererName(const GameInstance & instance, u32 index) {
    constexpr u32 NAMES_PER_STYLE = ArrayLength(NPC_STYLES[0].wandererNames);
    return NPC_STYLES[(GameGetNpcStyleIndex(instance) + index / NAMES_PER_STYLE) % ArrayLength(NPC_STYLES)]
        .wandererNames[index % NAMES_PER_STYLE];
}

static constexpr GameTownsperson TOWNSPEOPLE[] = {
#include <table/townsperson.inc>
};

// --- conversations

// Shows the lines one by one, while the player can move on.
static void TellStory(GamePlayer & player, GameAgent & npc) {
    for (const char * line :
         {"Once a lamplighter lost her way in the marsh, and hung her lamps on the reeds.",
          "By morning she was home. Her lamps were not.",
          "They are still waiting for her. Don't follow them: they think everyone is her."})
        GameSendSpeech(player, npc, line);
}
const GameNpcService NPC_TELLS_STORY = {DIALOG_ASK, "Tell me.", TellStory, true};

const GameNpcService * GameGetOnlyService(const GameAgent & npc) {
    const GameTownsperson * const person = npc.townsperson;
    const bool isOnly = person && person->service && !person->service2 && !person->question;
    return isOnly && !person->service->isOnRequest ? person->service : nullptr;
}
GameDialogOption GameMakeServiceOption(const GameNpcService & service) {
    return {service.kind, service.request, [&service](GamePlayer & player, GameAgent & npc) {
                GameCloseDialog(player);
                service.provide(player, npc);
            }};
}

static void ShowConversation(GamePlayer & player, const GameAgent & npc, const char16_t * text) {
    const GameTownsperson & townsperson = *npc.townsperson;
    std::vector<GameDialogOption> options;
    for (const GameNpcService * service : {townsperson.service, townsperson.service2})
        if (service) options.push_back(GameMakeServiceOption(*service));
    const auto addQuestion = [&](DialogKind kind, const char16_t * question, const char16_t * reply) {
        if (question && reply != text)
            options.push_back({kind, GameToUtf8(question), [reply](GamePlayer & visitor, GameAgent & self) {
                                   ShowConversation(visitor, self, reply);
                               }});
    };
    addQuestion(townsperson.kind, townsperson.question, townsperson.reply);
    addQuestion(townsperson.kind2, townsperson.question2, townsperson.reply2);
    options.push_back({DIALOG_BYE, "Farewell."});
    GameShowDialog(player, npc, GameToUtf8(text), std::move(options));
}

static void TalkToTownsperson(GamePlayer & player, GameAgent & npc) {
    const char16_t * const greeting = npc.townsperson->greeting;
    const GameNpcService * const service = GameGetOnlyService(npc);
    if (!service) return ShowConversation(player, npc, greeting);
    if (*greeting) GameSendSpeechBubble(player, npc, GameToUtf8(greeting));
    service->provide(player, npc);
}

// --- the people of a town

GameAgent & GameAddTownsperson(GameInstance & instance, const GameTownsperson & townsperson) {
    const auto & [place, coordinates] = townsperson.position;
    GameAgent agent = GameMakeNpc(townsperson.npcClass, townsperson.name, {}, townsperson.jobTitle);
    agent.townsperson = &townsperson;
    agent.onTalk = TalkToTownsperson;
    return GameAddAgentAt(instance,
                          place == TOWN_PLACE_COUNT ? coordinates
                                                    : TownGetPlace(GameGetMap(instance.key.map).file, place),
                          std::move(agent));
}

void GameAddTownspeople(GameInstance & instance, u32 guildService) {
    for (const GameTownsperson & townsperson : TOWNSPEOPLE)
        if (GameGetMap(townsperson.town).file == GameGetMap(instance.key.map).file &&
            townsperson.guildService == guildService)
            GameAddTownsperson(instance, townsperson);
}

GameAgent * GameFindProvider(GameInstance & instance, const GameNpcService & service) {
    for (auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.townsperson &&
            (agent.townsperson->service == &service || agent.townsperson->service2 == &service))
            return &agent;
    return nullptr;
}
