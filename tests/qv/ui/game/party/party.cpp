// The party window: inviting players, heroes and henchmen, answering invitations, and starting missions.
#include "engine/controls/edit/ctledit.h"
#include "engine/controls/list/ctldroplist.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/char/chclihero.h"
#include "qv/const/constkey.h"
#include "qv/mission/mscli.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/pycli.h"
#include "qv/ui/game/party/ptroster.h"
#include "qv/ui/game/party/ptrows.h"
#include "qv/ui/game/view/gmwindows.h"
#include "testlib/player/town.h"
#include <map>

static constexpr u32 CAMP = 60;

static u32 FindHenchman() {
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents)
        if (AvIsHenchman(agent)) return agent;
    return 0;
}

static u32 FindCharacter(const char16_t * name) {
    TArray<u32> agents;
    AvEnumAgents(AV_TYPE_CHAR, &agents);
    for (const u32 agent : agents)
        if (TextIsSame(CharCliAgentGetName(agent), TextEncode(TEXT_PLAIN, {{TEXT_STR1, name}}))) return agent;
    return 0;
}

// The party window and the chat must not overlap, at any resolution and with large fonts.
static void ExpectNoPartyChatOverlap(Player & player) {
    constexpr struct {
        Coord2u screen;
        i32 textSize;
    } SCREENS[] = {{{1024, 768}, 0}, {{800, 600}, 0}, {{1024, 768}, 2}, {{1280, 720}, 0}, {{1024, 768}, 0}};
    std::map<std::pair<u32, i32>, f32> partyHeights;  // must be the same each time a setting returns
    for (const auto & [screen, textSize] : SCREENS) {
        FrameSetTextSize(textSize);
        player.Resize(screen);
        player.Wait(300);
        player.StepFrame();
        const FrameGeometry partyGeometry = FrameGetGeometry(player.Find("Party")),
                            chatGeometry = FrameGetGeometry(player.Find("Chat"));
        EXPECT_GE(partyGeometry.position.y, chatGeometry.position.y + chatGeometry.size.y)
            << screen.x << " " << textSize;
        EXPECT_GE(chatGeometry.size.y, 100) << screen.x << " " << textSize;
        const f32 previousHeight =
            partyHeights.try_emplace({screen.x, textSize}, partyGeometry.size.y).first->second;
        EXPECT_NEAR(partyGeometry.size.y, previousHeight, 5)
            << screen.x << " " << textSize;  // less than a row
    }
}

static void SendChat(Player & player, const char * text) {
    player.PressKey(OS_KEY_ENTER);
    player.Type(text);
    player.PressKey(OS_KEY_ENTER);
}

TEST(PartyWindow, PartyIsFormedAndTravelsTogether) {
    Player player;
    EnterTown(player);
    player.WaitUntil([] { return CharCliPlayerFindByName(u"Wren Hallow") != 0; });
    ASSERT_TRUE(player.Find("Party"));
    EXPECT_EQ(PartyCliGetPlayerCount(), 1u);
    EXPECT_FALSE(player.Find("Leave party")) << "a single player has no party to leave";

    player.Type("Party/EdtInvite", "wren hallow");
    player.PressKey(OS_KEY_ENTER);
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    EXPECT_FALSE(FrameHasFocus(player.Find("Party/EdtInvite"))) << "keys must control the character again";

    // The player opens the list again before the hero has joined.
    const auto setDelay = [&](u32 ms) {
        player.Servers().Run([&] { player.Servers().SetGameDelay(ms, 0); });
    };
    setDelay(1000);
    player.ChooseInList("Party/LstHeroes", "Sh1 Orsa Venn");
    player.Click("Party/LstHeroes");
    const FrameId heroes = player.Find("Party/LstHeroes");
    const u32 oldHeroCount = CtlDropListGetCount(heroes);
    EXPECT_EQ(PartyCliGetHeroCount(), 0u);
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });
    setDelay(0);
    player.Wait(300);
    EXPECT_TRUE(CtlDropListIsOpen(heroes));
    player.Click("Party/LstHeroes");
    EXPECT_EQ(CtlDropListGetCount(heroes), oldHeroCount - 1);
    const u32 henchman = FindHenchman();
    ASSERT_TRUE(henchman);
    AvSelectSetTarget(henchman);
    player.Wait(1100);
    player.Click("Party/BtnInvite");
    player.WaitUntil([=] { return PartyCliFindHenchman(0, henchman, nullptr); });
    EXPECT_EQ(CharCliHeroGetCount(), 1u);
    player.Wait(300);
    player.TakeScreenshot("party_town");

    const auto getChatText = [&] {
        char16_t message[20];
        CtlEditGetText(player.Find("Chat/EditMessage"), message, 20);
        return std::u16string(message);
    };
    player.PressKey(OS_KEY_ENTER);
    player.Type("wait");
    EXPECT_EQ(getChatText(), u"wait");
    player.Click("Party/Orsa Venn");  // selecting a party member removes the focus from the chat
    EXPECT_EQ(FrameGetFocus(), FRAME_NONE);
    EXPECT_EQ(getChatText(), u"wait") << "the unfinished line must be kept";
    player.PressKey(OS_KEY_ENTER);
    player.PressKey(OS_KEY_ESCAPE);

    player.Click("Leave party");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 1 && !PartyCliGetHeroCount(); });

    // Another party invites the player.
    SendChat(player, "/invite");
    player.WaitUntil([&] { return player.Find("Accept") != FRAME_NONE; });
    player.Click("Accept");  // ignored right after the button has appeared, to avoid accidental clicks
    player.Wait(800);
    EXPECT_EQ(PartyCliGetPlayerCount(), 1u);
    player.TakeScreenshot("party_join");
    ExpectNoPartyChatOverlap(player);
    player.Wait(600);
    player.Click("Accept");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 3; });
    EXPECT_FALSE(PartyCliIsLeader());
    EXPECT_FALSE(player.Find("Party/BtnInvite")) << "only the leader can invite";

    // The leader adds a hero while the player's list is open. The rows of the open list must not move.
    const auto send = [&](const auto & record) {
        player.Servers().Run([&] { player.Servers().Game().FindPlayer(u"Sorrel Vane")->Send(record); });
    };
    const u32 joinedParty = PartyCliGetPartyId();
    const PlayerId leaderPlayer = PartyCliGetPlayer(0, 0)->player,
                   otherPlayer = PartyCliGetPlayer(0, 1)->player;
    // Frees a slot.
    send(PartyMemberRemovedMsg{
        .party = joinedParty, .memberKind = PARTY_MEMBER_PLAYER, .memberId = otherPlayer});
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 2; });
    player.Click("Party/LstHeroes");
    const FrameId heroList = player.Find("Party/LstHeroes"),
                  openList = FrameGetRelative(heroList, FRAME_LAST);
    const auto getLowerEdge = [](FrameId frame) { return FrameMapPoint(frame, {0, 0}, FRAME_ROOT).y; };
    player.StepFrame();
    const f32 oldListEdge = getLowerEdge(heroList), oldOpenEdge = getLowerEdge(openList);
    send(PartyHeroMsg{.party = joinedParty, .agent = 901, .owner = leaderPlayer, .hero = 3, .level = 1});
    EXPECT_TRUE(TestUntil([&] { return player.StepFrame(), getLowerEdge(heroList) < oldListEdge - 10; }));
    EXPECT_NEAR(getLowerEdge(openList), oldOpenEdge, 1);
    player.Click("Party/LstHeroes");
    player.Wait(600);
    player.Click("Leave party");
    player.WaitUntil([] { return PartyCliGetPlayerCount() == 1; });
    EXPECT_TRUE(PartyCliIsLeader());

    // The ferry needs a confirmation, since the complete party travels.
    const u32 ferrywoman = FindCharacter(u"Ferrywoman Dell [Ferry]");
    ASSERT_TRUE(CharCliTalkTo(ferrywoman, false));
    player.Click("Not now.");
    player.Wait(500);
    EXPECT_EQ(MissionCliGetMapId(), TOWN);
    ASSERT_TRUE(CharCliTalkTo(ferrywoman, false));
    player.Click("Cast off.");
    player.WaitUntil([] { return MissionCliGetMapId() == CAMP; });
    WaitForArrival(player);

    // Entering a mission with a small party needs a confirmation.
    SendChat(player, "/experience 2000");
    player.WaitUntil([] {
        const HeroData * const tamsin = CharCliHeroDataGet(2);
        return tamsin && tamsin->level == 2;
    });
    player.ChooseInList("Party/LstHeroes", "Th2 Tamsin Reede");
    player.WaitUntil([] { return PartyCliGetHeroCount() == 1; });
    player.Click("Enter mission");
    player.Click("No");
    EXPECT_TRUE(FrameIsEnabled(player.WaitForFrame("Enter mission")));
    player.Click("Enter mission");
    player.Wait(300);
    player.TakeScreenshot("party_few");
    player.Click("Yes");
    player.WaitUntil([] { return MissionCliGetMapId() == WILDS; });
    player.WaitUntil([] { return GameView() && CharCliAgentGetControlled() && PartyCliGetHeroCount() == 1; });
    player.Wait(2500);
    EXPECT_EQ(PartyCliGetTeamAgentCount(), 1u) << "the hero's pet";
    player.TakeScreenshot("party_wilds");
    const FrameId window = player.Find("Party");
    u32 keyRemap[OS_KEYS];
    FrameGetKeyRemap(OS_KEYS, keyRemap);
    const auto getHotkeyWith = [&](u32 action) {
        keyRemap[u'P'] = action;
        FrameSetKeyRemap(OS_KEYS, keyRemap);
        player.StepFrame();
        return std::u16string(FrameGetHotkey(window));
    };
    EXPECT_EQ(getHotkeyWith(CONST_KEY_INTERACT), u"");
    EXPECT_EQ(getHotkeyWith(CONST_KEY_OPEN_PARTY), u"P");

    // The player's own pet is numbered before the hero's pet. Removing it renumbers the other one.
    constexpr u32 OWN_PET = 1;
    u32 cursor = 0;
    const u32 heroPet = CharCliPetEnum(&cursor)->agent;
    const auto hasButton = [&](const char * number) {
        return FindFrame(PtAgentCommanderBtnProc, [=](FrameId button) {
                   return Player::GetFrameText(button) == number;
               }) != FRAME_NONE;
    };
    EXPECT_TRUE(hasButton("2"));
    for (const u32 agent : {OWN_PET, heroPet}) send(PetMsg{.agent = agent});
    player.WaitUntil([&] { return hasButton("3"); });
    send(PetRemovedMsg{.agent = OWN_PET});
    player.WaitUntil([&] { return hasButton("2"); });

    // Another player, who took longer to load, arrives with a hero.
    constexpr u32 FRIEND = 900, HERO = 901;
    const u32 party = PartyCliGetPartyId();
    const auto getPartyHeight = [&] { return FrameGetGeometry(player.Find("Party")).size.y; };
    const auto sendAndAwaitGrowth = [&](const auto & record) {
        const f32 oldHeight = getPartyHeight();
        player.Servers().Run([&] { player.Servers().Game().FindPlayer(u"Sorrel Vane")->Send(record); });
        player.WaitUntil([&] { return getPartyHeight() > oldHeight; });
        player.Wait(100);
    };
    sendAndAwaitGrowth(PartyPlayerMsg{.party = party, .player = PlayerId{FRIEND}});
    sendAndAwaitGrowth(
        PartyHeroMsg{.party = party, .agent = HERO, .owner = PlayerId{FRIEND}, .hero = 3, .level = 1});
    const f32 fullHeight = getPartyHeight();
    FrameSetHeight(player.Find("Party"), fullHeight - 30);  // as if dragged by the player
    player.Wait(300);
    EXPECT_LT(getPartyHeight(), fullHeight);
}

// If the target has invited the player, or was invited, that invitation is selected instead of an earlier one.
TEST(PartyWindow, InvitationOfTargetIsSelected) {
    constexpr u32 INVITED_PARTY = 900, STRANGER_PARTY = 901, TARGET_PARTY = 902;
    Player player;
    EnterTown(player);
    player.WaitUntil([] { return CharCliPlayerFindByName(u"Wren Hallow") != 0; });
    const PlayerId wren = CharCliPlayerFindByName(u"Wren Hallow");
    player.WaitUntil([=] { return AvValidate(CharCliPlayerGetAgent(wren)); });
    AvSelectSetTarget(CharCliPlayerGetAgent(wren));
    player.Wait(100);
    EXPECT_FALSE(FrameIsEnabled(player.Find("Party/Remove")));
    const auto invite = [&](u32 party, PlayerId member, PartyInvite inviteKind) {
        player.Servers().Run([&] {
            GamePlayer & ownPlayer = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
            ownPlayer.Send(PartyAddedMsg{.party = party});
            ownPlayer.Send(PartyPlayerMsg{.party = party, .player = member});
            ownPlayer.Send(PartyInviteMsg{.party = party, .direction = inviteKind});
        });
    };
    invite(INVITED_PARTY, wren, PARTY_INVITE_OUT);
    player.WaitUntil([&] { return FrameIsEnabled(player.Find("Party/Remove")); });
    const auto getSelection = [] {
        return PtRosterGetSelection(FindFrame(PtRosterProc, [](FrameId roster) {
            return FrameTestStyles(roster, PT_ROSTER_INCOMING_INVITES) != 0;
        }));
    };
    invite(STRANGER_PARTY, PlayerId{STRANGER_PARTY}, PARTY_INVITE_IN);
    player.WaitUntil([&] { return getSelection().id == STRANGER_PARTY; });
    invite(TARGET_PARTY, wren, PARTY_INVITE_IN);
    player.WaitUntil([&] { return getSelection().id == TARGET_PARTY; });
}

// Refusals that arrive meanwhile are about other requests. A second click would reset the selection.
TEST(PartyWindow, StartButtonIsDisabledDuringMissionSelection) {
    constexpr u32 ARENA_OUTPOST = 63;
    Player player;
    EnterTown(player);
    TravelTo(player, ARENA_OUTPOST);
    player.Click("Find opponents");
    player.WaitUntil([] { return GmViewGetWindow(GameView(), GM_WINDOW_MISSIONS) != FRAME_NONE; });
    player.Servers().Run([&] {
        GamePlayer & ownPlayer = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
        ownPlayer.Send(PartyRefusedMsg{}),
            ownPlayer.Send(PartyFormationRefusedMsg{.reason = FORMATION_ERROR});
    });
    player.Wait(300);
    EXPECT_FALSE(FrameIsEnabled(player.Find("Find opponents")));
}

// One invitation replaces another while the player is about to click.
TEST(PartyWindow, ClickOnJustReplacedInvitationIsIgnored) {
    constexpr u32 NEW_PARTY = 900;
    Player player;
    EnterTown(player);
    SendChat(player, "/invite");
    player.WaitForFrame("Decline");
    player.Wait(800);
    u32 inviteCount = 0;
    const u32 replacedParty = *PartyCliGetInvitesIn(&inviteCount);
    player.Servers().Run([&] {
        GamePlayer & ownPlayer = *player.Servers().Game().FindPlayer(u"Sorrel Vane");
        ownPlayer.Send(PartyAddedMsg{.party = NEW_PARTY});
        ownPlayer.Send(PartyPlayerMsg{.party = NEW_PARTY, .player = PlayerId{NEW_PARTY}});
        ownPlayer.Send(PartyInviteMsg{.party = NEW_PARTY, .direction = PARTY_INVITE_IN});
        ownPlayer.Send(PartyInviteMsg{.party = replacedParty, .direction = PARTY_INVITE_IN, .isRemoved = 1});
    });
    EXPECT_TRUE(
        TestUntil([&] { return player.StepFrame(), *PartyCliGetInvitesIn(&inviteCount) == NEW_PARTY; }));
    player.Click("Decline");
    player.Wait(800);
    EXPECT_TRUE(FrameIsEnabled(player.Find("Decline"))) << "the click was meant for the previous invitation";
    player.Click("Decline");
    EXPECT_FALSE(FrameIsEnabled(player.Find("Decline")));
}
