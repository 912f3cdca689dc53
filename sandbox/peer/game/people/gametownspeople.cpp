#include "sandbox/peer/game/people/gametownspeople.h"
#include "qv/state/msg/chclidialog.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/people/gamepeople.h"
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

struct LocalName {
    u32 mapFile;
    TownPlaceId townPlace;
    const char16_t * name;
};
static constexpr LocalName LOCAL_NAMES[] = {
    {MAP_AMBER, PLACE_STALL_FRUIT, u"Zafira Quince"},
    {MAP_AMBER, PLACE_STALL_CLOTH, u"Clerk Basil Orrane"},
    {MAP_AMBER, PLACE_STALL_IRON, u"Cato Verrin"},
    {MAP_AMBER, PLACE_STALL_HERBS, u"Scribe Oriane"},
    {MAP_AMBER, PLACE_STORAGE, u"Keeper Maruna"},
    {MAP_AMBER, PLACE_SMITHY, u"Dario Furnel"},
    {MAP_AMBER, PLACE_STYLIST, u"Lucan Fayre"},
    {MAP_AMBER, PLACE_TAILOR, u"Envoy Tamas Sel"},
    {MAP_AMBER, PLACE_GUILD_HOUSE, u"Yara Solenne"},
    {MAP_AMBER, PLACE_TRAINER, u"Master Ilario"},
    {MAP_AMBER, PLACE_RUNE_TRADER, u"Keeper Sabela"},
    {MAP_AMBER, PLACE_DYE_TRADER, u"Noor Saffrane"},
    {MAP_AMBER, PLACE_COLLECTOR, u"Old Marcan"},
    {MAP_AMBER, PLACE_HERO_STEPS, u"Registrar Otho"},
    {MAP_AMBER, PLACE_ARENA, u"Herald Cale"},
    {MAP_AMBER, PLACE_INN, u"Fulk Marjoram"},
    {MAP_CURLEW, PLACE_STALL_FRUIT, u"Dilly Marram"},
    {MAP_CURLEW, PLACE_STALL_CLOTH, u"Clerk Ivo Skerry"},
    {MAP_CURLEW, PLACE_STALL_IRON, u"Corm Anvey"},
    {MAP_CURLEW, PLACE_STALL_HERBS, u"Scribe Petra Dace"},
    {MAP_CURLEW, PLACE_STORAGE, u"Keeper Una Brill"},
    {MAP_CURLEW, PLACE_SMITHY, u"Tobias Grapnel"},
    {MAP_CURLEW, PLACE_STYLIST, u"Florian Wisp"},
    {MAP_CURLEW, PLACE_TAILOR, u"Envoy Leof Strand"},
    {MAP_CURLEW, PLACE_GUILD_HOUSE, u"Hesta Mullion"},
    {MAP_CURLEW, PLACE_TRAINER, u"Master Aldous Pye"},
    {MAP_CURLEW, PLACE_RUNE_TRADER, u"Keeper Linnet Shoal"},
    {MAP_CURLEW, PLACE_DYE_TRADER, u"Saffi Dulse"},
    {MAP_CURLEW, PLACE_COLLECTOR, u"Jem Driftwell"},
    {MAP_CURLEW, PLACE_HERO_STEPS, u"Registrar Noll"},
    {MAP_CURLEW, PLACE_ARENA, u"Herald Piers Gannow"},
    {MAP_CURLEW, PLACE_INN, u"Perkin Samphire"},
    {MAP_HERON, PLACE_STORAGE, u"Keeper Marit Osier"},
    {MAP_MOLE, PLACE_STORAGE, u"Keeper Gwenna Stroud"},
    {MAP_TIDETURN, PLACE_STORAGE, u"Keeper Tansy Holm"},
    {MAP_TARN, PLACE_STORAGE, u"Keeper Sigrid Ashby"},
    {MAP_TARN, PLACE_STALL_FRUIT, u"Solva Rimmer"},
    {MAP_REEDGATE, PLACE_STORAGE, u"Keeper Rhoda Finch"},
};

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
const char16_t * GameGetLocalNpcName(const GameInstance & instance, u32 townPlace,
                                     const char16_t * defaultName) {
    for (const LocalName & localName : LOCAL_NAMES)
        if (localName.mapFile == GameGetMap(instance.key.map).file && localName.townPlace == townPlace)
            return localName.name;
    return defaultName;
}

// --- townspeople with a conversation

struct TalkingNpc {
    u32 mapFile;
    TownPlaceId townPlace;
    GameClass npcClass;
    const char16_t * name;
    const char * greeting;
    struct {
        DialogKind kind;
        const char * question;
        const char * reply;
    } topics[2];
};
static constexpr TalkingNpc TALKING_NPCS[] = {
    {MAP_TOWN,
     PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Warden Holt",
     "Wolves beyond the gate. Where you see one, there are more.",
     {{DIALOG_FIGHT, "How do I fight them?",
       "Click a wolf to attack it. To use a skill, click it at the bottom of the screen, or press its key. "
       "If the fight goes badly, run back to town."},
      {DIALOG_TRAVEL, "Where does the road lead?",
       "To Gannet Moor. Go through the gate and straight on. I don't recommend it, and I'm paid to say "
       "so."}}},
    {MAP_TOWN,
     PLACE_GATE_EAST,
     CLASS_GUARDSWOMAN,
     u"Warden Ines Marrow",
     "Keep to the road until you reach the bridge.",
     {{DIALOG_ASK, "And after the bridge?",
       "The road forks, and everything that bites gets stronger. I don't miss either half."},
      {}}},
    {MAP_TOWN,
     PLACE_WELL,
     CLASS_TOWNSWOMAN,
     u"Old Temmy Fenn",
     "This water comes all the way from the hills. Don't tell the sea.",
     {{DIALOG_ASK, "Have you lived here long?",
       "I came for the <c=#FFEAB8>Lantern Fair</c> one summer. I'm still waiting for the coach home."},
      {DIALOG_CRAFT, "Can you mend my clothes?", "I can. I won't."}}},
    {MAP_TOWN,
     PLACE_QUAY_MASTER,
     CLASS_TOWNSMAN,
     u"Harbour Master Quill",
     "No ship today. Nor yesterday, come to think of it.",
     {{DIALOG_TRAVEL, "When does the next one leave?",
       "Only the ferry leaves from here. To cross the strait, open your world map and click the anchor off "
       "the coast."},
      {}}},
    {MAP_TOWN,
     PLACE_LANTERN_KEEPER,
     CLASS_TOWNSWOMAN,
     u"Sanna Wick",
     "Someone has to light all these lanterns, and it's always me.",
     {{DIALOG_ASK, "How many are there?", "Fifty-two. Fifty-one, when the wind is from the sea."}, {}}},
    {MAP_TOWN,
     PLACE_STORYTELLER,
     CLASS_TOWNSMAN,
     GAME_STORYTELLER,
     "Have you heard how the marsh got its lights?",
     {{DIALOG_ASK, "Tell me.", ""}, {}}},
    {MAP_AMBER,
     PLACE_QUAY_MASTER,
     CLASS_TOWNSMAN,
     u"Harbour Master Sorio",
     "Ninety-six steps. Whatever you're carrying, sell it down here.",
     {{DIALOG_ASK, "Who counted them?", "Everyone does, once. Nobody counts on the way down."},
      {DIALOG_TRAVEL, "How do I get back north?",
       "On the Long Ship. Open your world map and click the anchor off the coast."}}},
    {MAP_AMBER,
     PLACE_FERRY,
     CLASS_TOWNSWOMAN,
     u"Netmaker Alba",
     "Amber comes up in the nets after a storm. Fish, less so.",
     {{DIALOG_ASK, "May I see some?", "The smith sells it. I only untangle it."}, {}}},
    {MAP_AMBER,
     PLACE_WELL,
     CLASS_TOWNSWOMAN,
     u"Grandmother Issa",
     "They dug the first well so deep that they found the sea. This is the second one.",
     {{DIALOG_ASK, "Is it always this hot?", "Hot? Wait for the afternoon."}, {}}},
    {MAP_AMBER,
     PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Warden Rasco",
     "Behind us lie the Sedge Fells. The wind is free. Everything else bites.",
     {{DIALOG_FIGHT, "Is it worse than the north?", "The wolves are thinner. That's not good news."}, {}}},
    {MAP_AMBER,
     PLACE_GATE_EAST,
     CLASS_GUARDSWOMAN,
     u"Warden Pia Corvo",
     "No gate, no lever. We are the gate.",
     {}},
    {MAP_AMBER,
     PLACE_LANTERN_KEEPER,
     CLASS_TOWNSWOMAN,
     u"Lume Tessaro",
     "At night, ships steer by the lamps on the stair. If one goes out, they find the rocks.",
     {}},
    {MAP_AMBER,
     PLACE_STORYTELLER,
     CLASS_TOWNSMAN,
     u"Ser Quillo",
     "The first step was laid by a giant. The second, by his accountant.",
     {}},
    {MAP_CURLEW,
     PLACE_WELL,
     CLASS_TOWNSMAN,
     u"Old Ossin",
     "My door wants four lines. I've been out here since the third.",
     {{DIALOG_ASK, "Why do your doors need a song?",
       "Keys rust. Songs only go flat, and our doors are forgiving."},
      {}}},
    {MAP_CURLEW,
     PLACE_STORYTELLER,
     CLASS_TOWNSWOMAN,
     u"Singer Maelis",
     "Every door on this island has its own song. I know all of them. People are very polite to me.",
     {{DIALOG_ASK, "Will you sing one?", "Not here. Half the village would be standing open."}, {}}},
    {MAP_CURLEW,
     PLACE_GATE_WEST,
     CLASS_GUARDSWOMAN,
     u"Warden Tamsin Rook",
     "The road goes up to Humming Downs. The stones hum. The wolves join in.",
     {{DIALOG_FIGHT, "How do I fight them?",
       "Click a wolf to attack it. To use a skill, click it at the bottom of the screen, or press its key. "
       "If the fight goes badly, run back to the village."},
      {}}},
    {MAP_CURLEW,
     PLACE_GATE_EAST,
     CLASS_GUARD,
     u"Warden Bo Lister",
     "Stay near the road at first. The hum gets deeper farther out, and so do the growls.",
     {}},
    {MAP_CURLEW,
     PLACE_QUAY_MASTER,
     CLASS_TOWNSWOMAN,
     u"Harbour Master Ness",
     "The tide comes in when it likes. We write it down afterwards.",
     {{DIALOG_TRAVEL, "How do I get to the mainland?",
       "Open your world map and click a town. Hollow Quay is the nearest. Somebody will row."},
      {}}},
    {MAP_CURLEW,
     PLACE_FERRY,
     CLASS_TOWNSMAN,
     u"Boatman Garth Ruddle",
     "I sing to the boat, too. It doesn't help, but it's used to it.",
     {}},
    {MAP_CURLEW,
     PLACE_LANTERN_KEEPER,
     CLASS_TOWNSWOMAN,
     u"Isa Thrum",
     "I light the lamps at dusk. They don't need a song, only a match.",
     {}},
    {MAP_HERON,
     PLACE_WELL,
     CLASS_TOWNSMAN,
     u"Old Brannock",
     "The river is in no hurry here. Nor am I.",
     {{DIALOG_ASK, "Why do you live on stilts?",
       "Twice a year the river comes in, and it never wipes its feet."},
      {}}},
    {MAP_HERON,
     PLACE_FERRY,
     CLASS_TOWNSWOMAN,
     u"Reedcutter Elin",
     "Mind the third plank. It's looser than it looks.",
     {{DIALOG_TRAVEL, "Where do the planks lead?",
       "To the road, and the road takes you to Gannet Moor. There's nothing to stand on there, either."},
      {}}},
    {MAP_HERON,
     PLACE_STALL_IRON,
     CLASS_TOWNSMAN,
     u"Hunter Garrin Sloe",
     "Sleep by day, if you can. At night you'll hear them drinking.",
     {{DIALOG_FIGHT, "Hear what?", "Wolves, upstream. That's why I drink something else."}, {}}},
    {MAP_HERON,
     PLACE_STORYTELLER,
     CLASS_TOWNSWOMAN,
     u"Dunna Reave",
     "I've counted the herons here for thirty years. There's one.",
     {{DIALOG_ASK, "Only one?", "Always the same one. He counts me, too."}, {}}},
    {MAP_MOLE,
     PLACE_GATE_WEST,
     CLASS_GUARDSWOMAN,
     u"Warden Elsbet Crane",
     "The wall is holding. The gate isn't, and things are walking in.",
     {{DIALOG_FIGHT, "How can I help?",
       "Ask the people at the well to join you. Then your party leader clicks \"Enter mission\" in the party "
       "window. Close the gate with the lever beside it, and defeat whatever got in."},
      {}}},
    {MAP_TIDETURN,
     PLACE_ARENA,
     CLASS_GUARD,
     u"Marshal Dorn Ebbing",
     "Two teams, one yard, and no more time than the tide leaves us.",
     {{DIALOG_FIGHT, "How do I take part?",
       "Your party leader clicks \"Select a battle\" in the party window. Everyone else clicks the "
       "clock beside their name, then \"Ready\". Up to four of you can fight."},
      {}}},
    {MAP_TIDETURN,
     PLACE_STORYTELLER,
     CLASS_TOWNSWOMAN,
     u"Pinch Amory",
     "Two to one on whoever's taller.",
     {{DIALOG_ASK, "And on me?", "Let me see your boots. Three to one."}, {}}},
    {MAP_TIDETURN,
     PLACE_QUAY_MASTER,
     CLASS_TOWNSMAN,
     u"Raker Wyll",
     "I rake the sand after each match. You wouldn't believe what people leave behind.",
     {{DIALOG_ASK, "Such as?", "Teeth. Courage. Once, a boot with a foot's worth of gold in it."}, {}}},
    {MAP_REEDGATE,
     PLACE_STORYTELLER,
     CLASS_GUARDSWOMAN,
     u"Captain Ysolt Renn",
     "These are the last fires. Nobody lights any out there.",
     {{DIALOG_FIGHT, "What's out there?",
       "Gannet Moor, and plenty that isn't a gannet. Don't go alone. When your party is ready, its leader "
       "clicks \"Enter mission\" in the party window."},
      {}}},
    {MAP_REEDGATE,
     PLACE_WELL,
     CLASS_TOWNSMAN,
     u"Cook Barnaby Thrush",
     "Eel soup. It was eel soup yesterday, too, but today I washed the pot.",
     {}},
    {MAP_REEDGATE,
     PLACE_FERRY,
     CLASS_TOWNSWOMAN,
     u"Ferrywoman Hale",
     "My sister ferries people here. I count the ones who come back.",
     {{DIALOG_TRAVEL, "How do I get back?",
       "Pick a town on your world map. The road behind the camp only goes to the moor, and the moor only "
       "sends you back here."},
      {}}},
    {MAP_REEDGATE,
     PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Watchman Moll",
     "The reeds are moving. It's mostly the wind.",
     {}},
    {MAP_TARN,
     PLACE_GATE_WEST,
     CLASS_GUARD,
     u"Sergeant Brynn Tolver",
     "It's our flag today. The other one is in my bag, ironed.",
     {{DIALOG_FIGHT, "Who attacks a fort in the snow?", "People without a fort. It gets cold out there."},
      {}}},
    {MAP_TARN,
     PLACE_WELL,
     CLASS_TOWNSWOMAN,
     u"Grandmother Signa",
     "This well has been frozen since I was a girl. We drink from the tarn.",
     {}},
    {MAP_TARN,
     PLACE_LANTERN_KEEPER,
     CLASS_TOWNSMAN,
     u"Stoker Ulf Carrow",
     "Coal up, ash down. The stairs are the same both ways. My knees aren't.",
     {}},
};

// Shows the lines one by one, while the player can move on.
static void TellStory(GamePlayer & player, GameAgent & self) {
    GameCloseDialog(player);
    for (const char * line :
         {"Once a lamplighter lost her way in the marsh, and hung her lamps on the reeds.",
          "By morning she was home. Her lamps were not.",
          "They are still waiting for her. Don't follow them: they think everyone is her."})
        GameSendSpeech(player, self, line);
}

static void ShowConversation(GamePlayer & player, GameAgent & self, const TalkingNpc & npc,
                             const char * text) {
    std::vector<GameDialogOption> options;
    for (const auto & topic : npc.topics)
        if (topic.question && topic.reply != text)
            options.push_back({topic.kind, topic.question,
                               [&npc, reply = topic.reply](GamePlayer & listener, GameAgent & speaker) {
                                   // Instead of an empty reply, the NPC tells a story.
                                   *reply ? ShowConversation(listener, speaker, npc, reply)
                                          : TellStory(listener, speaker);
                               }});
    options.push_back({DIALOG_BYE, "Farewell."});
    GameShowDialog(player, self, text, std::move(options));
}

void GameAddTownNpcs(GameInstance & instance) {
    for (const TalkingNpc & npc : TALKING_NPCS)
        if (npc.mapFile == GameGetMap(instance.key.map).file)
            GameAddNpc(instance, npc.townPlace, npc.npcClass, npc.name).onTalk = [&npc](GamePlayer & player,
                                                                                        GameAgent & self) {
                ShowConversation(player, self, npc, npc.greeting);
            };
}
