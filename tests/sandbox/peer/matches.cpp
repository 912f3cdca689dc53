// Matches, tournaments and missions, as they are seen by who comes in the middle, watches, or was away for a moment.
#include "qv/char/chclibuff.h"
#include "qv/char/chclistat.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameskills.h"
#include "testpartymember.h"

static constexpr u32 TOWN = 5, ARENA = 7, TIDETURN = 25;

static GameCharacter Watcher(const char16_t * name) { return {.name = name, .saveData = {{"watches", "1"}}}; }
static GameAgent & Opponent(const TestPartyMember & mate) {
    const auto & all = mate.player.instance->players;
    return *GameFindPlayerAgent(**std::ranges::find(all, GAME_TEAM_MONSTERS, &GamePlayer::team));
}
static void Fell(PeerGame & game, const TestPartyMember & by) {
    GameAgent & opponent = Opponent(by);
    game.Run([&] {
        GameResurrect(*by.player.instance, opponent);
        GameKill(*by.player.instance, opponent);
    });
}
static void Win(PeerGame & game, const TestPartyMember & player) {
    while (player.player.instance->states.Get<GameMatch>().isOn) Fell(game, player);
}
static std::vector<u8> Chart(TestPartyMember & mate, u32 type = 0) {  // of those who play
    std::vector<u8> chart;
    for (const ScoreSamplesMsg & tell : mate.Heard<ScoreSamplesMsg>())
        if (tell.team == GAME_TEAM_PLAYERS && tell.type == type)
            chart.insert(chart.end(), tell.samples.begin(), tell.samples.end());
    return chart;
}

TEST(PeerMatches, AreTheSameForWhoeverWatches) {
    PeerGame game;
    const auto player = Come(game, {.name = u"Maren Tal"}, ARENA);
    Pass(game, 500);
    const auto first = Come(game, Watcher(u"Oda Fen"), ARENA);
    Pass(game, 5000);
    Fell(game, *player);
    Pass(game, 5000);
    const usize parties = first->Heard<PartyAddedMsg>().size();
    const auto second = Come(game, Watcher(u"Josk Tarrow"), ARENA);
    Pass(game, 5000);
    EXPECT_EQ(parties, 2u);
    EXPECT_EQ(first->Heard<PartyAddedMsg>().size(), parties) << "nothing has changed for him";
    EXPECT_EQ(second->Heard<PartyAddedMsg>().size(), parties);
    EXPECT_GT(Chart(*first).back(), 0);
    EXPECT_EQ(Chart(*first), Chart(*second));
    EXPECT_EQ(Chart(*first, 1).back(), 0) << "they have lost nobody";

    player->Leave();  // his line breaks for a moment
    player->Enter(ARENA, ARENA);
    player->Show();
    const auto told = first->Heard<TeamPartyMsg>();
    EXPECT_EQ(told.back().team, u32{GAME_TEAM_MONSTERS}) << "the buttons of both stay where they are";
    EXPECT_EQ(told.end()[-2].party, player->Party().id);
    EXPECT_EQ(first->Heard<PartyPlayerMsg>().back().party, player->Party().id);

    const auto asker = Come(game, {.name = u"Hedda Quill"}, TOWN);  // the list has what one sees then
    asker->Send(ObserveListRequest{});
    const auto listed = asker->Heard<ObserveGameMsg>();
    ASSERT_EQ(listed.size(), 2u) << "and the one that is always there";
    const auto late = Come(game, Watcher(u"Asha Reed"), ARENA);
    const auto teams = late->Heard<TeamPartyMsg>();
    ASSERT_EQ(teams.size(), 2u);
    EXPECT_EQ(std::u16string_view(teams[0].name), u"Lamplighters") << "whose guild she leads";
    EXPECT_EQ(teams[0].party, player->Party().id);
    EXPECT_NE(std::u16string(listed[0].name1).find(teams[0].name), std::u16string::npos);
    EXPECT_NE(std::u16string(listed[0].name2).find(teams[1].name), std::u16string::npos);
}

TEST(PeerMatches, AreFoughtWithWhatEachBrings) {
    PeerGame game;
    const auto player = Come(game, {.name = u"Maren Tal"}, ARENA);
    for (const auto & [id, agent] : GameGetWorld(*player->player.instance).agents)
        EXPECT_NE(agent.type, GAME_AGENT_GADGET) << "a chest beside the start";
}

TEST(PeerMatches, WhoWatchesAlwaysSeesSomebody) {
    PeerGame game;
    const auto sees = [](TestPartyMember & mate) {
        const auto told = mate.Heard<AgentServerEventMsg>();
        return told.empty() ? 0 : told.back().agent;
    };
    const auto guest = Come(game, Watcher(u"Cass Undry"), GAME_HALL_MAP);
    EXPECT_TRUE(sees(*guest)) << "in a hall where no player is";

    const auto watcher = Come(game, Watcher(u"Oda Fen"), TOWN);
    auto first = Come(game, {.name = u"Maren Tal"}, TOWN);
    const auto second = Come(game, {.name = u"Josk Tarrow"}, TOWN);
    watcher->Send(CharWatchPlayer{.player = first->player.number});
    EXPECT_EQ(sees(*watcher), first->player.agent);
    first.reset();
    Pass(game, 100);
    EXPECT_TRUE(GameFindAgent(*second->player.instance, sees(*watcher))) << "he has gone through a gate";

    const auto fighter = Come(game, {.name = u"Maren Tal"}, ARENA),
               friendly = Come(game, Watcher(u"Asha Reed"), ARENA);
    Pass(game, 500);
    EXPECT_EQ(sees(*friendly), fighter->player.agent);
    game.Run([&] { GameKill(*fighter->player.instance, *GameFindPlayerAgent(fighter->player)); });
    Pass(game, 100);
    EXPECT_EQ(sees(*friendly), Opponent(*fighter).id);
    Pass(game, 5000);
    ASSERT_FALSE(GameFindPlayerAgent(fighter->player)->IsDead());
    EXPECT_EQ(sees(*friendly), fighter->player.agent) << "whom he came to see";
}

TEST(PeerMatches, RewardAlsoWhoWasAwayWhenTheyWereWon) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, ARENA),
               member = Come(game, {.name = u"Oda Fen"}, ARENA);
    member->Join(*leader);
    Pass(game, 500);
    member->Leave();
    Win(game, *leader);
    const auto gained = [](const TestPartyMember & mate) {
        return GameGetSavedNumber(mate.character.saveData, "experience");
    };
    EXPECT_EQ(gained(*member), 0u);
    const auto comeBack = [&] {
        member->Enter(ARENA, ARENA);
        member->Show();
        Pass(game, 100);
    };
    comeBack();
    const u32 won = gained(*member);
    EXPECT_GT(won, 0u);
    member->Leave();
    comeBack();
    EXPECT_EQ(gained(*member), won) << "once";
    for (TestPartyMember * one : {leader.get(), member.get()})
        EXPECT_EQ(one->Heard<ScoreTimerMsg>().back().ms, 0u);
}

TEST(PeerMatches, WhoHasLostKnowsThatHeGoesHome) {
    PeerGame game;
    const auto player = Come(game, {.name = u"Maren Tal"}, ARENA);
    Pass(game, 500);
    GameInstance & here = *player->player.instance;
    while (here.states.Get<GameMatch>().isOn)
        game.Run([&] {
            GameResurrect(here, *GameFindPlayerAgent(player->player));
            GameKill(here, *GameFindPlayerAgent(player->player));
        });
    Pass(game, 100);
    EXPECT_TRUE(player->Reads(u"Your team has lost"));
    EXPECT_TRUE(player->Reads(u"You will return in a moment."));
}

TEST(PeerMatches, NobodyWaitsLongForTheOnlyOneOfATeam) {
    PeerGame game;
    const auto player = Come(game, {.name = u"Maren Tal"}, ARENA);
    Pass(game, 500);
    GameInstance & here = *player->player.instance;
    const GameAgent & own = *GameFindPlayerAgent(player->player);
    game.Run([&] { GameDamageOrHeal(here, *GameFindPlayerAgent(player->player), 0.8f); });
    Fell(game, *player);
    EXPECT_TRUE(Opponent(*player).IsDead());
    EXPECT_EQ(GameGetSavedNumber(player->player.character->saveData, "experience"), 0u)
        << "that is for the end";
    Pass(game, 5000);
    EXPECT_FALSE(Opponent(*player).IsDead());
    EXPECT_EQ(here.states.Get<GameMatch>().points[GAME_TEAM_PLAYERS], 1u);
    EXPECT_EQ(own.health, 1) << "the next round begins alike for both";
    game.Run([&] { GameKill(here, *GameFindPlayerAgent(player->player)); });
    EXPECT_EQ(GameGetMorale(here, own.id), MORALE_NEUTRAL);
}

TEST(PeerMatches, OpponentsEndTheirSeriesOfBlows) {
    constexpr u32 LAST = 3;
    PeerGame game;
    const auto player = Come(game, {.name = u"Maren Tal"}, ARENA);
    Pass(game, 500);
    GameAgent & own = *GameFindPlayerAgent(player->player);
    u32 most = 0;
    for (u32 ms = 0; ms < 60000; ms += 50) {
        Pass(game, 50);
        own.health = 1;
        most = std::max(most, own.comboStep);
    }
    EXPECT_EQ(most, LAST);
}

TEST(PeerMatches, OpponentsStandByEachOther) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, ARENA),
               member = Come(game, {.name = u"Oda Fen"}, ARENA);
    member->Join(*leader);
    Pass(game, 500);
    GameInstance & here = *leader->player.instance;
    const auto busy = [&] {
        return std::ranges::count_if(here.players, [](GamePlayer * one) {
            return one->team == GAME_TEAM_MONSTERS && GameFindPlayerAgent(*one)->order.kind;
        });
    };
    EXPECT_EQ(busy(), 0) << "the cards of both teams are seen";
    game.Run([&] { GameDamageOrHeal(here, Opponent(*leader), 0.1f, leader->player.agent); });
    Pass(game, 100);
    EXPECT_EQ(busy(), 2);
    Win(game, *leader);
    Pass(game, 100);
    EXPECT_EQ(busy(), 0) << "it is over";
}

TEST(PeerMatches, TournamentsAreToldToWhoJoinsInThatMinute) {
    constexpr u32 SIGNS_UP = 4;  // the battle that one registers for
    PeerGame game;
    const auto takesPart = [](TestPartyMember & mate) {
        return mate.Heard<TournamentMsg>().end()[-2].ownInstance != 0;
    };
    const auto leader = Come(game, {.name = u"Maren Tal"}, TIDETURN),
               late = Come(game, {.name = u"Oda Fen"}, TIDETURN);
    late->Join(*leader);
    leader->Send(PartyLock{});
    EXPECT_TRUE(leader->Reads(u"Not everyone is ready."));
    leader->Send(PartyUnlock{});
    late->Send(PartyLeave{});
    const std::vector<u32> henchmen = GameGetAvailableHenchmen(*leader->player.instance);
    for (u32 i = 0; i + 1 < TOURNAMENT_PARTY_SIZE; ++i) leader->Send(PartyInviteAgent{.agent = henchmen[i]});
    leader->Send(PartyLock{});
    leader->Send(PartyStartBattle{.battle = SIGNS_UP});
    EXPECT_TRUE(takesPart(*leader));
    EXPECT_GT(leader->Heard<StatusWaitMsg>().back().seconds, 0u);
    leader->Send(TournamentPartiesRequest{.tournament = 2, .instance = 1});
    EXPECT_EQ(std::u16string_view(leader->Heard<TournamentPartyMsg>().at(0).name), u"Lamplighters")
        << "his guild";
    leader->Send(PartyKickHenchman{.agent = henchmen[0]});
    late->Join(*leader);
    EXPECT_TRUE(takesPart(*late));
    late->Send(PartyLeave{});
    EXPECT_FALSE(takesPart(*late));
    EXPECT_EQ(late->Heard<StatusWaitMsg>().back().text[0], 0) << "he waits for nothing any more";
    Pass(game, 1000 * TOURNAMENT_WAIT_SECONDS);
    EXPECT_FALSE(takesPart(*leader)) << "it has begun";
}

TEST(PeerMatches, AreChosenByWhoLeadsNow) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TIDETURN),
               late = Come(game, {.name = u"Oda Fen"}, TIDETURN);
    late->Join(*leader);
    leader->Send(PartyLock{});
    EXPECT_TRUE(late->Heard<PartyStateMsg>().back().state & PARTY_IS_LOCKED);
    const GameCharacter kept = leader->Leave();
    EXPECT_FALSE(late->Heard<PartyStateMsg>().back().state & PARTY_IS_LOCKED) << "he leads now, and chooses";
    late->Send(PartyLock{});
    EXPECT_TRUE(late->Heard<PartyStateMsg>().back().state & PARTY_IS_LOCKED);
    const auto back = Come(game, kept, TIDETURN, TIDETURN);
    for (TestPartyMember * one : {late.get(), back.get()})
        EXPECT_FALSE(one->Heard<PartyStateMsg>().back().state & PARTY_IS_LOCKED)
            << "who leads again knows no battles";
}

TEST(PeerMatches, AMissionBeginsWithoutWhoLoadsTooLong) {
    constexpr u32 PATIENCE_MS = 20000;
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = Come(game, {.name = u"Maren Tal"}, MAP_BREAKWATER),
               member = Come(game, {.name = u"Oda Fen"}, MAP_BREAKWATER);
    TestPartyMember slow(game, {.name = u"Josk Tarrow"}, MAP_BREAKWATER);
    for (TestPartyMember * one : {member.get(), &slow}) one->Join(*leader);
    game.Run([&] { GameMoveGate(*leader->player.instance, true); });
    Pass(game, PATIENCE_MS + 1000);
    EXPECT_FALSE(GameIsGateShut(*leader->player.instance)) << "they come in by it, whoever could not wait";
    EXPECT_TRUE(leader->Reads(u"Close the sea gate")) << "nobody opens the quest log while beasts are near";
    leader->Send(CinematicSkip{});
    EXPECT_TRUE(leader->Heard<CinematicStopMsg>().empty());
    member->Send(CinematicSkip{});
    EXPECT_EQ(leader->Heard<CinematicStopMsg>().size(), 1u) << "he has not even seen it begin";
    slow.Show();
    EXPECT_TRUE(slow.Reads(u"Close the sea gate"));
    EXPECT_NE(std::u16string(slow.Heard<ObjectiveMsg>().back().text).find(u"(4 left)"), std::u16string::npos);

    GameInstance & here = *leader->player.instance;
    game.Run([&] {
        GameMoveGate(here, true);
        std::vector<u32> beasts;
        for (const auto & [id, agent] : GameGetWorld(here).agents)
            if (agent.team == GAME_TEAM_MONSTERS) beasts.push_back(id);
        for (const u32 beast : beasts) GameKill(here, *GameFindAgent(here, beast));
    });
    EXPECT_TRUE(slow.Heard<StatusClockMsg>().empty());
    Pass(game, 200);
    ASSERT_EQ(slow.Heard<StatusClockMsg>().size(), 1u) << "how long they may gather what lies there";
    EXPECT_GT(slow.Heard<StatusClockMsg>()[0].ms, 0u);
}

TEST(PeerMatches, WhoIsThereFirstKnowsForWhomHeWaits) {
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter kept[2];
    {
        const auto leader = Come(game, {.name = u"Maren Tal"}, GAME_BREAKWATER_OUTPOST),
                   member = Come(game, {.name = u"Oda Fen"}, GAME_BREAKWATER_OUTPOST);
        member->Join(*leader);
        Travel(game, leader->Party(), MAP_BREAKWATER);
        kept[0] = leader->Leave(), kept[1] = member->Leave();
    }
    TestPartyMember slow(game, kept[1], MAP_BREAKWATER, GAME_BREAKWATER_OUTPOST);
    const auto quick = Come(game, kept[0], MAP_BREAKWATER, GAME_BREAKWATER_OUTPOST);
    EXPECT_TRUE(quick->Reads(u"Still on the way: Oda Fen."));
    Pass(game, 21000);
    slow.Show();
    EXPECT_FALSE(slow.Reads(u"Still on the way"));
}
