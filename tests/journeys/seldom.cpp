// What servers say now and then only, and the sandbox by command: each of it has its place in the world, or on the screen.
#include "engine/model/post/postproc.h"
#include "net/gamelib/gmchat.h"
#include "qv/agentview/avchar.h"
#include "qv/agentview/avthing.h"
#include "qv/char/chcli.h"
#include "qv/char/chclimap.h"
#include "qv/cinematic/cicli.h"
#include "qv/comm/comm.h"
#include "qv/guild/gldcli.h"
#include "qv/mission/mscli.h"
#include "qv/mission/msclistatus.h"
#include "qv/pref/prapi.h"
#include "qv/ui/game/camera/gmcam.h"
#include "qv/ui/game/view/gmview.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"
#include <cmath>

class Seldom : public testing::Test {
protected:
    Seldom() { EnterTown(player); }

    void Say(const char16_t * command) {
        constexpr u32 ON_ITS_WAY_MS = 200;
        EXPECT_TRUE(CommSendChat(command, 0));
        player.Wait(ON_ITS_WAY_MS);
    }
    void Say(const char16_t * command, const std::function<bool()> & isSo) {  // on a busy machine later
        Say(command);
        player.Until(isSo);
    }
    void ExpectShown(const char16_t * command, const char * text) {
        Say(command, [&] { return player.Sees(text); });
    }

    Player player;
};

TEST_F(Seldom, BefallsCharactersAndThings) {
    const u32 own = CharCliAgentGetControlled();
    Say(u"/disguise 4", [=] { return CharCliAgentGetModelOverride(own) != nullptr; });
    Say(u"/wound 60", [=] { return std::abs(AvGetHealth(own).value - 0.6f) < 0.05f; });
    Say(u"/status 33");
    TArray<u32> things;
    AvEnumAgents(AV_TYPE_GADGET, &things);
    for (const u32 thing : things) {
        AvSelectSetTarget(thing);
        player.Wait(100);
        if (player.Sees("Gate Lever")) break;
    }
    EXPECT_TRUE(player.Sees("Gate Lever")) << "one has a name of its own";
    const auto hasMarkers = [] {
        u32 cursor = 0;
        MapMarker marker;
        return CharCliMarkerEnum(&cursor, &marker);
    };
    EXPECT_TRUE(hasMarkers());
    Say(u"/markers 0", [&] { return !hasMarkers(); });
    PostProcEnable();
    EXPECT_TRUE(PostProcIsInitialized());
    Say(u"/screen 4 0.9");
    player.Wait(1000);
    Say(u"/mapeffect 622");
    player.Picture("seldom_befallen");
    PostProcDisable();
    Say(u"/disguise 0", [=] { return !CharCliAgentGetModelOverride(own); });
    player.Wait(200);
    player.Picture("seldom_himself");
}

TEST_F(Seldom, IsToldByMissionsAndServers) {
    ExpectShown(u"/popup 0", "The ferry leaves");
    player.Click("The ferry leaves when the lamp on the pier is lit.");
    player.Until([&] { return !player.Sees("The ferry leaves"); });
    ExpectShown(u"/popup 0", "The ferry leaves");
    player.Key(OS_KEY_ESCAPE);
    player.Until([&] { return !player.Sees("The ferry leaves"); });
    // Says nothing, for weeks: nobody would know what holds him up.
    FrameBroadcast(HintCenter{{nullptr, 0, ~0u}});
    player.Key('I');
    player.Await("Inventory");
    player.Key('I');
    ExpectShown(u"/popup 1", "The ferry leaves");
    ExpectShown(u"/partynotice 40", "Another party is waiting");
    Say(u"/partyothers 3");
    ExpectShown(u"/partymessage", "Go without them?");
    Say(u"/district 7", [] { return MissionCliGetDistrict() == 7; });
    player.Picture("seldom_told");
    player.Click("No");
    Say(u"/partynotice 0", [&] { return !player.Sees("Another party is waiting"); });
    ExpectShown(u"/message", "The tide gates close");
    player.Click("OK");

    EXPECT_FALSE(MissionCliIsGameMaster());
    const auto flies = [&] {  // after the key that begins and ends it
        player.Key('F', FRAME_MODIFIER_CTRL | FRAME_MODIFIER_SHIFT);
        player.Wait(100);
        return CamGetMode(CAM_MODE_FREE);
    };
    EXPECT_FALSE(flies());
    Say(u"/role master", [] { return MissionCliIsGameMaster(); });
    EXPECT_TRUE(flies());
    EXPECT_FALSE(flies());
    Say(u"/role", [] { return !MissionCliIsGameMaster(); });
    EXPECT_FALSE(flies());
    const u32 hall = GuildCliGetHallMap();
    Say(u"/hall 0", [=] { return GuildCliGetHallMap() != hall; });

    for (const char16_t * command : {u"/objective", u"/objectivetext", u"/objectivedone"}) Say(command);
    const FrameId log = GmViewOpenWindow(GameView(), GM_WINDOW_QUESTS);
    player.Click("Mission objectives");
    player.Until([&] { return player.Sees("The tide is late"); });
    ExpectShown(u"/objective Light the lamp on the pier.", "Light the lamp on the pier");
    player.Picture("seldom_objectives");
    FrameDestroy(log);

    ExpectShown(u"/scene", "The Lights in the Marsh");
    player.Wait(500);
    player.Picture("seldom_scene");
    CinematicCliRequestSkip();
    player.Until([] { return !CinematicCliIsRunning(); });
}

TEST_F(Seldom, IsADeckThatIsDealt) {
    constexpr u32 DEALERS_YARD = 823;
    PrefSetFlag(PREF_FLAG_DECK_SHOWS_LIST, true);
    GoTo(player, DEALERS_YARD);
    player.Until([] { return PrefGetValue(PREF_VALUE_SEALED_SEED) != 0; });
    player.Click("SkillBar");
    player.Await("DeckBuilder");
    player.Picture("seldom_deck");
}

TEST(Announcements, ChangeWhileOneReadsThem) {
    constexpr u32 NEWS_FILE = 10, LEVEL = 2;
    const std::string news = "[Tide]\nheader = \"High water\"\ntext = \"The quay is closed until noon.\"\n"
                             "[ChatFilter]\nherring = Censor\n";
    Player player;
    player.Until([&] { return player.Sees("Welcome to the sandbox"); });
    player.Until([&] {  // whoever is connected will hear of it
        bool isConnected = false;
        player.Servers().Run([&] {
            for (const PeerClient & client : player.Servers().Listener().Clients())
                isConnected |= client.session && client.wire.Protocol() == MSG_PROTOCOL_LOGIN;
        });
        return isConnected;
    });
    player.Wait(2500);  // the servers look once a second
    char16_t word[] = u"herring";
    ChatFilterApply(word, LEVEL);
    EXPECT_STREQ(Narrow(word).c_str(), "herring");
    player.Servers().Run(
        [&] { player.Servers().Files().Put(NEWS_FILE, {news.begin(), news.end()}, FILE_SET_START); });
    player.Until([&] { return player.Sees("High water"); });
    EXPECT_FALSE(player.Sees("Welcome to the sandbox"));
    ChatFilterApply(word, LEVEL);
    EXPECT_STRNE(Narrow(word).c_str(), "herring");
    player.Wait(500);
    player.Picture("news_changed");
}
