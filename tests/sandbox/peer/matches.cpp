// Matches, tournaments and missions, for late players, observers, and players who were disconnected.
#include "qv/char/chclibuff.h"
#include "qv/char/chclistat.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameskills.h"
#include "testpartymember.h"

static constexpr u32 TOWN = 5, ARENA = 7, TIDETURN = 25;

static GameCharacter MakeObserver(const char16_t * name) {
    return {.name = name, .saveData = {{"watches", "1"}}};
}
static GameAgent & FindOpponent(const TestPartyMember & teammate) {
    const auto & all = teammate.player.instance->players;
    return *GameFindPlayerAgent(**std::ranges::find(all, GAME_TEAM_MONSTERS, &GamePlayer::team));
}
static void KillOpponent(PeerGame & game, const TestPartyMember & by) {
    GameAgent & opponent = FindOpponent(by);
    game.Run([&] {
        GameResurrect(*by.player.instance, opponent);
        GameKill(*by.player.instance, opponent);
    });
}
static void WinMatch(PeerGame & game, const TestPartyMember & player) {
    while (player.player.instance->states.Get<GameMatch>().isRunning) KillOpponent(game, player);
}
static std::vector<u8> GetScoreChart(TestPartyMember & teammate, u32 type = 0) {  // of the players' team
    std::vector<u8> chart;
    for (const ScoreSamplesMsg & msg : teammate.GetReceived<ScoreSamplesMsg>())
        if (msg.team == GAME_TEAM_PLAYERS && msg.type == type)
            chart.insert(chart.end(), msg.samples.begin(), msg.samples.end());
    return chart;
}

TEST(ServerMatches, ObserversSeeTheSameMatch) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    const auto first = EnterMap(game, MakeObserver(u"Oda Fen"), ARENA);
    PassTime(game, 5000);
    KillOpponent(game, *player);
    PassTime(game, 5000);
    const usize parties = first->GetReceived<PartyAddedMsg>().size();
    const auto second = EnterMap(game, MakeObserver(u"Josk Tarrow"), ARENA);
    PassTime(game, 5000);
    EXPECT_EQ(parties, 2u);
    EXPECT_EQ(first->GetReceived<PartyAddedMsg>().size(), parties) << "same view as before";
    EXPECT_EQ(second->GetReceived<PartyAddedMsg>().size(), parties);
    EXPECT_GT(GetScoreChart(*first).back(), 0);
    EXPECT_EQ(GetScoreChart(*first), GetScoreChart(*second));
    EXPECT_EQ(GetScoreChart(*first, 1).back(), 0) << "no deaths";

    player->Leave();  // loses the connection
    player->Enter(ARENA, ARENA);
    player->FinishLoading();
    const auto received = first->GetReceived<TeamPartyMsg>();
    EXPECT_EQ(received.back().team, u32{GAME_TEAM_MONSTERS}) << "team order is unchanged";
    EXPECT_EQ(received.end()[-2].party, player->GetParty().id);
    EXPECT_EQ(first->GetReceived<PartyPlayerMsg>().back().party, player->GetParty().id);

    const auto asker = EnterMap(game, {.name = u"Hedda Quill"}, TOWN);  // lists the current matches
    asker->Send(ObserveListRequest{});
    const auto listed = asker->GetReceived<ObserveGameMsg>();
    ASSERT_EQ(listed.size(), 2u) << "plus the match of bots";
    const auto late = EnterMap(game, MakeObserver(u"Asha Reed"), ARENA);
    const auto teams = late->GetReceived<TeamPartyMsg>();
    ASSERT_EQ(teams.size(), 2u);
    EXPECT_EQ(std::u16string_view(teams[0].name), u"Lamplighters") << "the leader's guild";
    EXPECT_EQ(teams[0].party, player->GetParty().id);
    EXPECT_NE(std::u16string(listed[0].name1).find(teams[0].name), std::u16string::npos);
    EXPECT_NE(std::u16string(listed[0].name2).find(teams[1].name), std::u16string::npos);
}

TEST(ServerMatches, MatchMapsHaveNoChests) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    for (const auto & [id, agent] : GameGetWorld(*player->player.instance).agents)
        EXPECT_NE(agent.type, GAME_AGENT_GADGET) << "a chest beside the start";
}

TEST(ServerMatches, ObserverAlwaysHasAnAgentToFollow) {
    PeerGame game;
    const auto sees = [](TestPartyMember & teammate) {
        const auto received = teammate.GetReceived<AgentServerEventMsg>();
        return received.empty() ? 0 : received.back().agent;
    };
    const auto guest = EnterMap(game, MakeObserver(u"Cass Undry"), GAME_HALL_MAP);
    EXPECT_TRUE(sees(*guest)) << "without players";

    const auto watcher = EnterMap(game, MakeObserver(u"Oda Fen"), TOWN);
    auto first = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    const auto second = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);
    watcher->Send(CharWatchPlayer{.player = first->player.id});
    EXPECT_EQ(sees(*watcher), first->player.agentId);
    first.reset();
    PassTime(game, 100);
    EXPECT_TRUE(GameFindAgent(*second->player.instance, sees(*watcher))) << "has left through a portal";

    const auto fighter = EnterMap(game, {.name = u"Maren Tal"}, ARENA),
               friendly = EnterMap(game, MakeObserver(u"Asha Reed"), ARENA);
    PassTime(game, 500);
    EXPECT_EQ(sees(*friendly), fighter->player.agentId);
    game.Run([&] { GameKill(*fighter->player.instance, *GameFindPlayerAgent(fighter->player)); });
    PassTime(game, 100);
    EXPECT_EQ(sees(*friendly), FindOpponent(*fighter).id);
    PassTime(game, 5000);
    ASSERT_FALSE(GameFindPlayerAgent(fighter->player)->IsDead());
    EXPECT_EQ(sees(*friendly), fighter->player.agentId) << "the selected agent";
}

TEST(ServerMatches, ReturningWinnerIsRewarded) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, ARENA),
               member = EnterMap(game, {.name = u"Oda Fen"}, ARENA);
    member->Join(*leader);
    PassTime(game, 500);
    member->Leave();
    WinMatch(game, *leader);
    const auto gained = [](const TestPartyMember & teammate) {
        return GameGetSavedNumber(teammate.character.saveData, "experience");
    };
    EXPECT_EQ(gained(*member), 0u);
    const auto comeBack = [&] {
        member->Enter(ARENA, ARENA);
        member->FinishLoading();
        PassTime(game, 100);
    };
    comeBack();
    const u32 won = gained(*member);
    EXPECT_GT(won, 0u);
    member->Leave();
    comeBack();
    EXPECT_EQ(gained(*member), won) << "once";
    for (TestPartyMember * partyMember : {leader.get(), member.get()})
        EXPECT_EQ(partyMember->GetReceived<ScoreTimerMsg>().back().ms, 0u);
}

TEST(ServerMatches, LosersAreToldAboutReturn) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    GameInstance & instance = *player->player.instance;
    while (instance.states.Get<GameMatch>().isRunning)
        game.Run([&] {
            GameResurrect(instance, *GameFindPlayerAgent(player->player));
            GameKill(instance, *GameFindPlayerAgent(player->player));
        });
    PassTime(game, 100);
    EXPECT_TRUE(player->HasSeenNotice(u"Your team has lost"));
    EXPECT_TRUE(player->HasSeenNotice(u"You will return in a moment."));
}

TEST(ServerMatches, WipedTeamRespawnsSoon) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    GameInstance & instance = *player->player.instance;
    const GameAgent & playerAgent = *GameFindPlayerAgent(player->player);
    game.Run([&] { GameDamageOrHeal(instance, *GameFindPlayerAgent(player->player), 0.8f); });
    KillOpponent(game, *player);
    EXPECT_TRUE(FindOpponent(*player).IsDead());
    EXPECT_EQ(GameGetSavedNumber(player->player.character->saveData, "experience"), 0u)
        << "only at the end of the match";
    PassTime(game, 5000);
    EXPECT_FALSE(FindOpponent(*player).IsDead());
    EXPECT_EQ(instance.states.Get<GameMatch>().scores[GAME_TEAM_PLAYERS], 1u);
    EXPECT_EQ(playerAgent.health, 1) << "equal conditions for the next round";
    game.Run([&] { GameKill(instance, *GameFindPlayerAgent(player->player)); });
    EXPECT_EQ(GameGetMorale(instance, playerAgent.id), MORALE_NEUTRAL);
}

TEST(ServerMatches, OpponentsCompleteSkillCombos) {
    constexpr u32 LAST = 3;
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    GameAgent & playerAgent = *GameFindPlayerAgent(player->player);
    u32 most = 0;
    for (u32 ms = 0; ms < 60000; ms += 50) {
        PassTime(game, 50);
        playerAgent.health = 1;
        most = std::max(most, playerAgent.comboStep);
    }
    EXPECT_EQ(most, LAST);
}

TEST(ServerMatches, OpponentsHelpEachOther) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, ARENA),
               member = EnterMap(game, {.name = u"Oda Fen"}, ARENA);
    member->Join(*leader);
    PassTime(game, 500);
    GameInstance & instance = *leader->player.instance;
    const auto busy = [&] {
        return std::ranges::count_if(instance.players, [](GamePlayer * player) {
            return player->team == GAME_TEAM_MONSTERS && GameFindPlayerAgent(*player)->order.kind;
        });
    };
    EXPECT_EQ(busy(), 0) << "during the introduction";
    game.Run([&] { GameDamageOrHeal(instance, FindOpponent(*leader), 0.1f, leader->player.agentId); });
    PassTime(game, 100);
    EXPECT_EQ(busy(), 2);
    WinMatch(game, *leader);
    PassTime(game, 100);
    EXPECT_EQ(busy(), 0) << "has ended";
}

TEST(ServerMatches, NewMemberSeesTournamentRegistration) {
    constexpr u32 SIGNS_UP = 4;  // the battle that registers for a tournament
    PeerGame game;
    const auto takesPart = [](TestPartyMember & teammate) {
        return teammate.GetReceived<TournamentMsg>().end()[-2].ownInstance != 0;
    };
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
               late = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN);
    late->Join(*leader);
    leader->Send(PartyLock{});
    EXPECT_TRUE(leader->HasSeenNotice(u"Not everyone is ready."));
    leader->Send(PartyUnlock{});
    late->Send(PartyLeave{});
    const std::vector<u32> henchmen = GameGetAvailableHenchmen(*leader->player.instance);
    for (u32 i = 0; i + 1 < TOURNAMENT_PARTY_SIZE; ++i) leader->Send(PartyInviteAgent{.agent = henchmen[i]});
    leader->Send(PartyLock{});
    leader->Send(PartyStartBattle{.battle = SIGNS_UP});
    EXPECT_TRUE(takesPart(*leader));
    EXPECT_GT(leader->GetReceived<StatusWaitMsg>().back().seconds, 0u);
    leader->Send(TournamentPartiesRequest{.tournament = 2, .instance = 1});
    EXPECT_EQ(std::u16string_view(leader->GetReceived<TournamentPartyMsg>().at(0).name), u"Lamplighters")
        << "the leader's guild";
    leader->Send(PartyKickHenchman{.agent = henchmen[0]});
    late->Join(*leader);
    EXPECT_TRUE(takesPart(*late));
    late->Send(PartyLeave{});
    EXPECT_FALSE(takesPart(*late));
    EXPECT_EQ(late->GetReceived<StatusWaitMsg>().back().text[0], 0) << "no longer registered";
    PassTime(game, 1000 * TOURNAMENT_WAIT_SECONDS);
    EXPECT_FALSE(takesPart(*leader)) << "has started";
}

TEST(ServerMatches, BattlesAreSelectedByCurrentLeader) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
               late = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN);
    late->Join(*leader);
    leader->Send(PartyLock{});
    EXPECT_TRUE(late->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED);
    const GameCharacter kept = leader->Leave();
    EXPECT_FALSE(late->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED)
        << "new leader can select a battle";
    late->Send(PartyLock{});
    EXPECT_TRUE(late->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED);
    const auto back = EnterMap(game, kept, TIDETURN, TIDETURN);
    for (TestPartyMember * partyMember : {late.get(), back.get()})
        EXPECT_FALSE(partyMember->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED)
            << "battles are sent again";
}

TEST(ServerMatches, MissionStartsWithoutSlowLoader) {
    constexpr u32 PATIENCE_MS = 20000;
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, MAP_BREAKWATER),
               member = EnterMap(game, {.name = u"Oda Fen"}, MAP_BREAKWATER);
    TestPartyMember slow(game, {.name = u"Josk Tarrow"}, MAP_BREAKWATER);
    for (TestPartyMember * partyMember : {member.get(), &slow}) partyMember->Join(*leader);
    game.Run([&] { GameMoveGate(*leader->player.instance, true); });
    PassTime(game, PATIENCE_MS + 1000);
    EXPECT_FALSE(GameIsGateClosed(*leader->player.instance)) << "the gate opens again";
    EXPECT_TRUE(leader->HasSeenNotice(u"Close the sea gate")) << "objective is also shown in the chat";
    leader->Send(CinematicSkip{});
    EXPECT_TRUE(leader->GetReceived<CinematicStopMsg>().empty());
    member->Send(CinematicSkip{});
    EXPECT_EQ(leader->GetReceived<CinematicStopMsg>().size(), 1u)
        << "arrived after the cinematic had started";
    slow.FinishLoading();
    EXPECT_TRUE(slow.HasSeenNotice(u"Close the sea gate"));
    EXPECT_NE(std::u16string(slow.GetReceived<ObjectiveMsg>().back().text).find(u"(4 left)"),
              std::u16string::npos);

    GameInstance & instance = *leader->player.instance;
    game.Run([&] {
        GameMoveGate(instance, true);
        std::vector<u32> beasts;
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.team == GAME_TEAM_MONSTERS) beasts.push_back(id);
        for (const u32 beast : beasts) GameKill(instance, *GameFindAgent(instance, beast));
    });
    EXPECT_TRUE(slow.GetReceived<StatusClockMsg>().empty());
    PassTime(game, 200);
    ASSERT_EQ(slow.GetReceived<StatusClockMsg>().size(), 1u) << "time to collect items";
    EXPECT_GT(slow.GetReceived<StatusClockMsg>()[0].ms, 0u);
}

TEST(ServerMatches, FirstPlayerSeesMissingMembers) {
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter kept[2];
    {
        const auto leader = EnterMap(game, {.name = u"Maren Tal"}, GAME_BREAKWATER_OUTPOST),
                   member = EnterMap(game, {.name = u"Oda Fen"}, GAME_BREAKWATER_OUTPOST);
        member->Join(*leader);
        TravelWithParty(game, leader->GetParty(), MAP_BREAKWATER);
        kept[0] = leader->Leave(), kept[1] = member->Leave();
    }
    TestPartyMember slow(game, kept[1], MAP_BREAKWATER, GAME_BREAKWATER_OUTPOST);
    const auto quick = EnterMap(game, kept[0], MAP_BREAKWATER, GAME_BREAKWATER_OUTPOST);
    EXPECT_TRUE(quick->HasSeenNotice(u"Still on the way: Oda Fen."));
    PassTime(game, 21000);
    slow.FinishLoading();
    EXPECT_FALSE(slow.HasSeenNotice(u"Still on the way"));
}
