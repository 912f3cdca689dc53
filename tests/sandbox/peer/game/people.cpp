// Townspeople, monsters and bots: appearance, conversations, services and positions.
#include "qv/const/constchar.h"
#include "qv/const/constcomposite.h"
#include "qv/state/msg/chclidialog.h"
#include "qv/state/msg/chclivendor.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/itclibook.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/people/gametalk.h"
#include "sandbox/peer/game/people/gametownspeople.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"

namespace {

struct Reaction {
    std::u16string speech, dialogText;
    std::vector<u32> answerKinds;  // DialogKind
    std::vector<u32> services;     // CharService
};
template <class Action>
Reaction GetReaction(PeerGame & game, TestPlayer & client, const Action & action) {
    Reaction reaction;
    std::vector<ChatAgentMsg> speeches;
    std::vector<DialogMsg> dialogs;
    std::vector<DialogButtonMsg> buttons;
    for (const ServiceOfferMsg & offer : CollectMessages<ServiceOfferMsg>(game, client, [&] {
             buttons = CollectMessages<DialogButtonMsg>(game, client, [&] {
                 dialogs = CollectMessages<DialogMsg>(
                     game, client, [&] { speeches = CollectMessages<ChatAgentMsg>(game, client, action); });
             });
         }))
        reaction.services.push_back(offer.service);
    if (!speeches.empty()) reaction.speech = speeches.back().text;
    if (!dialogs.empty()) reaction.dialogText = dialogs.back().text;
    for (const DialogButtonMsg & button : buttons) reaction.answerKinds.push_back(button.kind);
    return reaction;
}

bool Contains(const std::u16string & text, const std::u16string & part) {
    return text.find(part) != text.npos;
}

}  // namespace

TEST(ServerPeople, NpcCombinesConversationServicesAndQuests) {
    static constexpr GameTownsperson MERCHANT = {.town = AMBER_STAIR,
                                                 .position = {40, -80, 90},
                                                 .npcClass = CLASS_TOWNSMAN,
                                                 .name = u"Tam Orrel",
                                                 .service = &NPC_SELLS_GOODS,
                                                 .greeting = u"Rope?"},
                                     TEACHER = {.town = AMBER_STAIR,
                                                .position = PLACE_WELL,
                                                .npcClass = CLASS_TOWNSWOMAN,
                                                .name = u"Lio Marsh",
                                                .service = &NPC_TRADES_DYES,
                                                .service2 = &NPC_TEACHES_SKILLS,
                                                .greeting = u"Red?",
                                                .kind = DIALOG_TRAVEL,
                                                .question = u"Where to?",
                                                .reply = u"Up."},
                                     QUEST_GIVER = {.town = AMBER_STAIR,
                                                    .position = PLACE_FERRY,
                                                    .npcClass = CLASS_TOWNSWOMAN,
                                                    .name = u"Warden Rasco",  // has a quest
                                                    .service = &NPC_SELLS_GOODS,
                                                    .greeting = u"Lamps?"};
    using Kinds = std::vector<u32>;
    const Kinds goods = {SERVICE_BUY, SERVICE_SELL}, dyes = {SERVICE_TRADE_BUY, SERVICE_TRADE_SELL};
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", AMBER_STAIR);
    const auto talkTo = [&](const GameTownsperson & townsperson) {
        return GetReaction(game, client, [&] {
            for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents)
                if (agent.townsperson == &townsperson) return GameBeginConversation(client.player, agent);
        });
    };
    const auto answer = [&](u32 number) {
        return GetReaction(game, client, [&] { client.Send(DialogAnswer{.answer = number}); });
    };
    game.Run([&] {
        for (const GameTownsperson * townsperson : {&MERCHANT, &TEACHER, &QUEST_GIVER})
            GameAddTownsperson(*client.player.instance, *townsperson);
    });

    const Reaction shop = talkTo(MERCHANT);
    EXPECT_TRUE(Contains(shop.speech, u"Rope?"));
    EXPECT_EQ(shop.services, goods) << "opens without a dialogue";
    EXPECT_TRUE(shop.answerKinds.empty());

    const Reaction choice = talkTo(TEACHER);
    EXPECT_TRUE(Contains(choice.dialogText, u"Red?"));
    EXPECT_EQ(choice.answerKinds, (Kinds{DIALOG_SHOP, DIALOG_SKILLS, DIALOG_TRAVEL, DIALOG_BYE}));
    EXPECT_TRUE(choice.services.empty());
    EXPECT_EQ(answer(1).services, dyes);
    talkTo(TEACHER);
    EXPECT_EQ(answer(2).services, Kinds{SERVICE_LEARN_SKILL});
    talkTo(TEACHER);
    EXPECT_TRUE(Contains(answer(3).dialogText, u"Up."));

    EXPECT_EQ(talkTo(QUEST_GIVER).answerKinds, (Kinds{DIALOG_QUEST, DIALOG_SHOP, DIALOG_BYE}));
    EXPECT_EQ(answer(2).services, goods);
    talkTo(QUEST_GIVER);
    answer(1);
    EXPECT_TRUE(client.character.saveData["quests"].starts_with(",5,")) << "active quest";
    EXPECT_EQ(talkTo(QUEST_GIVER).answerKinds, (Kinds{DIALOG_SHOP, DIALOG_BYE})) << "repeats the task";
    EXPECT_EQ(answer(1).services, goods);
}

TEST(ServerPeople, EveryoneInTownsAnswers) {
    PeerGame game;
    for (const u32 town : {HOLLOW_QUAY, AMBER_STAIR, CURLEW_SOUND, HERON_WEIR, GAME_BREAKWATER_OUTPOST,
                           HIGH_TARN, TIDETURN_YARD, GAME_REEDGATE_CAMP}) {
        TestPlayer client(game, u"Maren Tal", town);
        EXPECT_TRUE(GameFindProvider(*client.player.instance, NPC_STORES_ITEMS)) << town;
        for (auto & [id, agent] : GameGetWorld(*client.player.instance).agents) {
            if (!agent.townsperson) continue;
            const Reaction reaction =
                GetReaction(game, client, [&] { GameBeginConversation(client.player, agent); });
            EXPECT_FALSE(reaction.speech.empty() && reaction.dialogText.empty())
                << GameToUtf8(agent.name.c_str());
        }
    }
}

// Townspeople must differ in clothes, colours and hats, which players recognise from a distance.
TEST(ServerPeople, TownspeopleLookDifferent) {
    std::map<u32, std::string> namesByHead;  // by appearance, in all towns
    for (const MapToFile & mapEntry : MAP_TO_FILE) {
        if (std::ranges::count(MAPS_WITHOUT_TRAVEL, mapEntry.map) || !GameIsPublicOutpost(mapEntry.map))
            continue;
        PeerGame game;
        TestPlayer first(game, u"Maren Tal", mapEntry.map);
        std::map<u32, u32> appearances;
        for (const CharClassMsg & msg :
             CollectMessages<CharClassMsg>(game, first, [&] { GameSendClasses(first.player); }))
            appearances[msg.classId] = msg.appearance;
        std::map<std::array<u32, 5>, std::string> namesByClothes;
        for (const auto & [id, agent] : GameGetWorld(*first.player.instance).agents) {
            if (agent.type != GAME_AGENT_CHARACTER || agent.name.empty() || agent.canWander) continue;
            const u32 sex = CharCliAppearanceGetSlot(CHAR_APPEARANCE_SEX, appearances[agent.ownerData]);
            std::array<u32, 5> clothes = {0, 0, 0, 0, sex};
            for (const ItemMsg & item : CollectMessages<ItemMsg>(
                     game, first, [&, &npc = agent] { GameSendNpcOutfit(first.player, npc); })) {
                const u32 slot = ConstCompositeGet(item.file).slot;
                if (slot == CPS_SLOT_TORSO) clothes[0] = item.file;
                if (slot == CPS_SLOT_LEGS) clothes[1] = item.file, clothes[2] = item.color;
                if (slot == CPS_SLOT_HEAD) clothes[3] = item.file;
            }
            if (!clothes[0]) continue;  // henchmen wear the armour of their profession
            const auto expectUnique = [&](auto & names, const auto & appearance) {
                const std::string name(agent.name.begin(), agent.name.end());
                const auto [other, isFirst] = names.try_emplace(appearance, name);
                EXPECT_TRUE(isFirst) << mapEntry.map << ": " << name << " and " << other->second;
            };
            expectUnique(namesByClothes, clothes);
            u32 head = 0;
            for (const CharAppearance slot : {CHAR_APPEARANCE_SEX, CHAR_APPEARANCE_FACE,
                                              CHAR_APPEARANCE_HAIR_STYLE, CHAR_APPEARANCE_HAIR_COLOR})
                head = head * 16 + CharCliAppearanceGetSlot(slot, appearances[agent.ownerData]);
            expectUnique(namesByHead, head);
        }
        EXPECT_FALSE(namesByClothes.empty()) << mapEntry.map;
    }
}

TEST(ServerPeople, TalkOrderApproachesNpc) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    u32 talkCount = 0;
    GameAgent & keeper =
        GameAddAgent(*client.player.instance, GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0}));
    keeper.onTalk = [&](GamePlayer & player, GameAgent & self) {
        ++talkCount;
        GameRemoveAgent(*player.instance, self.id);
    };
    client.Send(CharTalk{.agent = keeper.id});
    PassTime(game, 1000);
    EXPECT_EQ(talkCount, 0u);
    PassTime(game, 5000);
    EXPECT_EQ(talkCount, 1u);
    EXPECT_GT(client.GetClientPosition(client.player.agentId).x, 400);
}

TEST(ServerPeople, StandingNpcFacesSpeaker) {
    for (const bool sits : {false, true}) {
        PeerGame game;
        TestPlayer client(game, u"Maren Tal", 5);
        GameInstance & instance = *client.player.instance;
        GameAgent npc = GameMakeNpc(CLASS_MERCHANT, u"Dorrin Vail", {600, 0});
        if (sits) npc.status |= CHAR_STATUS_SITTING;
        npc.onTalk = [](GamePlayer &, GameAgent &) {};
        GameAgent & keeper = GameAddAgent(instance, std::move(npc));
        GameTurnToward(instance, keeper, {900, 0});
        client.Send(CharTalk{.agent = keeper.id});
        PassTime(game, 8000);
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentAddMsg npcState;
        ASSERT_TRUE(AgentGetState(keeper.id, &npcState));
        EXPECT_EQ(npcState.direction.x < 0, !sits);
    }
}

TEST(ServerPeople, WalkerListensWhenAnotherArrives) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    GameInstance & instance = *client.player.instance;
    std::vector<u32> walkerIds, otherIds;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (!agent.player) (agent.canWander && walkerIds.size() < 2 ? walkerIds : otherIds).push_back(id);
    ASSERT_EQ(walkerIds.size(), 2u);
    for (const u32 id : otherIds) GameRemoveAgent(instance, id);
    GameAgent &listener = *GameFindAgent(instance, walkerIds[0]),
              &passer = *GameFindAgent(instance, walkerIds[1]);
    client.Send(CharTalk{.agent = listener.id});
    for (u32 seconds = 0; seconds < 20 && !listener.lastInteraction.first; ++seconds) PassTime(game, 1000);
    const auto getDirection = [&] {
        const PropContextScope scope(GameGetWorld(instance).context);
        AgentAddMsg state;
        AgentGetState(listener.id, &state);
        return state.direction;
    };
    const Coord2f position = GameGetPosition(instance, listener), direction = getDirection();
    const auto getPointBehind = [&](f32 distance) {
        return MapPos{position.x - distance * direction.x, position.y - distance * direction.y};
    };
    GameTeleport(instance, passer, getPointBehind(150));
    GameWalkTo(instance, passer, getPointBehind(60));
    PassTime(game, 1000);
    EXPECT_LT(GameGetDistance(instance, listener, passer), 65);
    EXPECT_EQ(getDirection().x, direction.x);
}

TEST(ServerPeople, StorytellerMustHearTheQuestion) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    GameInstance & instance = *client.player.instance;
    const u32 bookId = GameGiveItem(client.player, {.def = GAME_ITEM_ALMANAC})->id;
    const GameAgent * storyteller = nullptr;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.name == GAME_STORYTELLER) storyteller = &agent;
    ASSERT_TRUE(storyteller);
    for (const f32 distance : {100.0f, 900.0f}) {
        GameTeleport(instance, client.GetAgent(),
                     {storyteller->spawnPoint.x + distance, storyteller->spawnPoint.y});
        const auto answers =
            CollectMessages<DialogSpeechMsg>(game, client, [&] { client.Send(BookAction{.item = bookId}); });
        EXPECT_EQ(answers.size(), distance < 500 ? 1u : 0u);
    }
}

TEST(ServerPeople, MonstersLiveOnBothRiverBanks) {
    constexpr f32 RIVER_Y = -1300;        // its northernmost point
    constexpr f32 GROUP_DISTANCE = 600;   // monsters this close to each other fight together
    constexpr f32 SOLITARY_RANGE = 2500;  // from the arrival point
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    GameInstance & instance = *client.player.instance;
    std::map<f32, u32> levelsByDistance;
    std::vector<std::pair<Coord2f, bool>> spawnPoints;  // and whether the monster must be alone
    u32 northernCount = 0;
    for (const auto & [id, agent] : GameGetWorld(instance).agents) {
        if (agent.team != GAME_TEAM_MONSTERS || !agent.name.empty()) continue;
        const f32 distance = GameGetDistance(instance, client.GetAgent(), agent);
        levelsByDistance[distance] = agent.level;
        const bool isSolitary = distance < SOLITARY_RANGE;
        for (const auto & [other, isOtherSolitary] : spawnPoints)
            if (isSolitary || isOtherSolitary)
                EXPECT_GE(std::hypot(other.x - agent.spawnPoint.x, other.y - agent.spawnPoint.y),
                          GROUP_DISTANCE)
                    << agent.level;
        spawnPoints.emplace_back(agent.spawnPoint, isSolitary);
        northernCount += agent.initialPosition.y > RIVER_Y;
        if (agent.initialPosition.y > RIVER_Y) EXPECT_GT(agent.level, 8u);
    }
    EXPECT_GE(northernCount, 5u);
    EXPECT_EQ(levelsByDistance.begin()->second, 1u);
}

TEST(ServerPeople, TownBotStopsTalking) {
    constexpr u32 LONG_MS = 600000;
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 5);
    const auto lines = CollectMessages<ChatPlayerMsg>(game, client, [&] { PassTime(game, LONG_MS); });
    ASSERT_FALSE(lines.empty());
    EXPECT_LE(lines.size(), 3u);
}

TEST(ServerPeople, TownBotsBeginWithDifferentLines) {
    constexpr u32 FIRST_LINE_MS = 60000;
    PeerGame game;
    std::set<std::u16string> firstLines;
    for (const u32 town : {HOLLOW_QUAY, AMBER_STAIR, CURLEW_SOUND}) {
        TestPlayer client(game, u"Maren Tal", town);
        const auto lines =
            CollectMessages<ChatPlayerMsg>(game, client, [&] { PassTime(game, FIRST_LINE_MS); });
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_TRUE(firstLines.insert(lines[0].text).second) << town;
    }
}
