// Matches, tournaments and missions, for late players, observers, and players who were disconnected.
#include "base/rtl/time.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/item/itclipvp.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "tests/sandbox/peer/testpartymember.h"

static constexpr u32 TOWN = 5, ARENA = 7, TIDETURN = 25;

static GameCharacter MakeObserver(const char16_t * name) {
    return {.name = name, .saveData = {{"watches", "1"}}};
}
static GameAgent & FindOpponent(const TestPartyMember & teammate) {
    const auto & players = teammate.player.instance->players;
    return *GameFindPlayerAgent(**std::ranges::find(players, GAME_TEAM_MONSTERS, &GamePlayer::team));
}
static void KillOpponent(PeerGame & game, const TestPartyMember & attacker) {
    GameAgent & opponent = FindOpponent(attacker);
    game.Run([&] {
        GameResurrect(*attacker.player.instance, opponent);
        GameKill(*attacker.player.instance, opponent);
    });
}
static void WinMatch(PeerGame & game, const TestPartyMember & player) {
    while (player.player.instance->states.Get<GameMatch>().isRunning) KillOpponent(game, player);
}
static void CompleteMission(PeerGame & game, GameInstance & instance) {
    game.Run([&] {
        GameMoveGate(instance, true);
        std::vector<u32> monsterIds;
        for (const auto & [id, agent] : GameGetWorld(instance).agents)
            if (agent.team == GAME_TEAM_MONSTERS) monsterIds.push_back(id);
        for (const u32 monsterId : monsterIds) GameKill(instance, *GameFindAgent(instance, monsterId));
    });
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
    player->Say(u"/rank 3");
    PassTime(game, 500);
    const auto first = EnterMap(game, MakeObserver(u"Oda Fen"), ARENA);
    PassTime(game, 5000);
    KillOpponent(game, *player);
    PassTime(game, 5000);
    const usize partyCount = first->GetReceived<PartyAddedMsg>().size();
    const auto second = EnterMap(game, MakeObserver(u"Josk Tarrow"), ARENA);
    PassTime(game, 5000);
    EXPECT_EQ(partyCount, 2u);
    EXPECT_EQ(first->GetReceived<PartyAddedMsg>().size(), partyCount) << "same view as before";
    EXPECT_EQ(second->GetReceived<PartyAddedMsg>().size(), partyCount);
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

    const auto townPlayer = EnterMap(game, {.name = u"Hedda Quill"}, TOWN);  // lists the current matches
    townPlayer->Send(ObserveListRequest{});
    const auto listedMatches = townPlayer->GetReceived<ObserveGameMsg>();
    ASSERT_EQ(listedMatches.size(), 2u) << "plus the match of bots";
    const auto lateObserver = EnterMap(game, MakeObserver(u"Asha Reed"), ARENA);
    const auto teams = lateObserver->GetReceived<TeamPartyMsg>();
    ASSERT_EQ(teams.size(), 2u);
    EXPECT_EQ(std::u16string_view(teams[0].name), u"Lamplighters") << "the leader's guild";
    EXPECT_EQ(teams[0].party, player->GetParty().id);
    EXPECT_NE(std::u16string(listedMatches[0].name1).find(teams[0].name), std::u16string::npos);
    EXPECT_NE(std::u16string(listedMatches[0].name2).find(teams[1].name), std::u16string::npos);
}

TEST(ServerMatches, TeamsOfBotsWearCapesOfTheirGuilds) {
    PeerGame game;
    const auto observer = EnterMap(game, MakeObserver(u"Oda Fen"), ARENA);
    PassTime(game, 2000);
    std::map<u32, GuildTabard> tabards;  // by guild
    for (const GuildMsg & guild : observer->GetReceived<GuildMsg>())
        if (guild.status >= GUILD_STATUS_TABARD) tabards[guild.guild] = guild.tabard;
    std::map<u32, u32> guilds;  // by agent
    for (const CharUpdateMsg & update : observer->GetReceived<CharUpdateMsg>())
        if (update.kind == CHAR_UPDATE_GUILD) guilds[update.agent] = update.value;
    EXPECT_EQ(guilds.size(), 8u);
    for (const TeamPartyMsg & team : observer->GetReceived<TeamPartyMsg>())
        for (const auto & [agentId, guild] : guilds)
            if (GameFindAgent(*observer->player.instance, agentId)->team == team.team)
                EXPECT_EQ(std::memcmp(&tabards[guild], &team.tabard, sizeof(GuildTabard)), 0) << agentId;
}

TEST(ServerMatches, MatchMapsHaveNoChests) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    for (const auto & [id, agent] : GameGetWorld(*player->player.instance).agents)
        EXPECT_NE(agent.type, GAME_AGENT_GADGET) << "a chest beside the start";
}

TEST(ServerMatches, ObserverAlwaysHasAnAgentToFollow) {
    PeerGame game;
    const auto getObservedId = [](TestPartyMember & teammate) {
        const auto received = teammate.GetReceived<AgentServerEventMsg>();
        return received.empty() ? 0 : received.back().agent;
    };
    const auto hallObserver = EnterMap(game, MakeObserver(u"Cass Undry"), GAME_GUILD_HALL_MAP);
    EXPECT_TRUE(getObservedId(*hallObserver)) << "without players";

    const auto townObserver = EnterMap(game, MakeObserver(u"Oda Fen"), TOWN);
    auto first = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    const auto second = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);
    townObserver->Send(CharWatchPlayer{.player = first->player.id});
    EXPECT_EQ(getObservedId(*townObserver), first->player.agentId);
    first.reset();
    PassTime(game, 100);
    EXPECT_TRUE(GameFindAgent(*second->player.instance, getObservedId(*townObserver)))
        << "has left through a portal";

    const auto fighter = EnterMap(game, {.name = u"Maren Tal"}, ARENA),
               matchObserver = EnterMap(game, MakeObserver(u"Asha Reed"), ARENA);
    PassTime(game, 500);
    EXPECT_EQ(getObservedId(*matchObserver), fighter->player.agentId);
    game.Run([&] { GameKill(*fighter->player.instance, *GameFindPlayerAgent(fighter->player)); });
    PassTime(game, 100);
    EXPECT_EQ(getObservedId(*matchObserver), FindOpponent(*fighter).id);
    PassTime(game, 5000);
    ASSERT_FALSE(GameFindPlayerAgent(fighter->player)->IsDead());
    EXPECT_EQ(getObservedId(*matchObserver), fighter->player.agentId) << "the selected agent";
}

TEST(ServerMatches, ReturningWinnerIsRewarded) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, ARENA),
               member = EnterMap(game, {.name = u"Oda Fen"}, ARENA);
    member->Join(*leader);
    PassTime(game, 500);
    member->Leave();
    WinMatch(game, *leader);
    const auto getExperience = [](const TestPartyMember & teammate) {
        return GameGetSavedNumber(teammate.character.saveData, "experience");
    };
    EXPECT_EQ(getExperience(*member), 0u);
    const auto returnToMatch = [&] {
        member->Enter(ARENA, ARENA);
        member->FinishLoading();
        PassTime(game, 100);
    };
    returnToMatch();
    const u32 reward = getExperience(*member);
    EXPECT_GT(reward, 0u);
    member->Leave();
    returnToMatch();
    EXPECT_EQ(getExperience(*member), reward) << "once";
    for (TestPartyMember * partyMember : {leader.get(), member.get()})
        EXPECT_EQ(partyMember->GetReceived<ScoreTimerMsg>().back().ms, 0u);
}

namespace {

struct PartyWithAbsentMember {  // in a match against bots, or in a mission
    explicit PartyWithAbsentMember(u32 missionMap) : map(missionMap) {
        game.areMonstersPassive = true;
        game.isPlayerExpected = [](const GameInstanceKey &) { return true; };
        game.findOfflineCharacter = [this](const std::u16string & name) {
            return name == member->character.name ? &member->character : nullptr;
        };
        member->Join(*leader);
        PassTime(game, 500);
    }
    void Win() {
        map == ARENA ? WinMatch(game, *leader) : CompleteMission(game, *leader->player.instance);
        PassTime(game, 200);
        EXPECT_EQ(leader->GetReceived<RewardMsg>().size(), 1u);
    }
    void WaitForDeparture() {
        constexpr u32 MAX_DELAY_MS = 45000;
        PassTime(game, MAX_DELAY_MS);
        EXPECT_TRUE(GameFindDepartedGroup(game, leader->character));
    }
    void EnterMap(TestPartyMember & player, u32 nextMap) {
        player.Enter(nextMap, map);
        player.FinishLoading();
        PassTime(game, 100);
    }

    const u32 map;
    PeerGame game;
    const std::unique_ptr<TestPartyMember> leader = ::EnterMap(game, {.name = u"Maren Tal"}, map),
                                           member = ::EnterMap(game, {.name = u"Oda Fen"}, map);
};

}  // namespace

TEST(ServerMatches, DisconnectedMemberIsRewardedOnceAnywhere) {
    constexpr u32 WILDS = 6;
    for (const u32 map : {ARENA, u32{MAP_BREAKWATER}})
        for (const u32 returnMap : {map, TOWN, WILDS})
            for (const bool isLoadingAtEnd : {false, true}) {
                SCOPED_TRACE(testing::Message() << map << ' ' << returnMap << ' ' << isLoadingAtEnd);
                PartyWithAbsentMember party(map);
                TestPartyMember & member = *party.member;
                member.Leave();
                if (isLoadingAtEnd) member.Enter(map, map);
                party.leader->GetParty().state |= PARTY_IS_HARD_MODE;
                party.Win();
                party.leader->GetParty().state &= ~PARTY_IS_HARD_MODE;  // as if another leader had left
                if (returnMap != map) party.WaitForDeparture();
                if (isLoadingAtEnd) member.Leave();
                EXPECT_TRUE(member.GetReceived<RewardMsg>().empty());
                const GameCharacter savedCharacter = member.character;
                for (const u32 nextMap : {returnMap, returnMap, TOWN}) {
                    party.EnterMap(member, nextMap);
                    EXPECT_EQ(member.GetReceived<RewardMsg>().size(), 1u);
                    member.Leave();
                }
                const RewardMsg leadersReward = party.leader->GetReceived<RewardMsg>()[0];
                EXPECT_EQ(GameGetSavedNumber(member.character.saveData, "experience"),
                          leadersReward.lines.items[0].amounts[0]);
                PeerGame restartedGame;
                const auto returned = EnterMap(restartedGame, savedCharacter, map, map);
                PassTime(restartedGame, 100);
                EXPECT_EQ(returned->GetReceived<RewardMsg>().size(), 1u);
            }
}

TEST(ServerMatches, MembersWhoLeftBeforeTheEndAreNotRewarded) {
    const std::pair<const char *, void (*)(PartyWithAbsentMember & party)> DEPARTURES[] = {
        {"logout", [](PartyWithAbsentMember & party) { party.member->Send(MissionLeave{}); }},
        {"removed by the leader",
         [](PartyWithAbsentMember & party) {
             party.leader->Send(PartyKickPlayer{.player = party.member->player.id});
         }},
        {"observes a match",
         [](PartyWithAbsentMember & party) {
             party.member->Leave();
             party.member->character.saveData["watches"] = "1";
         }},
        {"plays elsewhere",
         [](PartyWithAbsentMember & party) {
             party.member->Leave();
             party.EnterMap(*party.member, TOWN);
         }},
        {"too late to return", [](PartyWithAbsentMember & party) {
             party.member->Leave();
             party.leader->GetParty().partyGroup->members[1].leftTime = 1;
         }}};
    for (const u32 map : {ARENA, u32{MAP_BREAKWATER}})
        for (const auto & [name, depart] : DEPARTURES) {
            PartyWithAbsentMember party(map);
            depart(party);
            party.member->Leave();
            party.Win();
            party.WaitForDeparture();
            party.EnterMap(*party.member, TOWN);
            EXPECT_TRUE(party.member->GetReceived<RewardMsg>().empty()) << map << ' ' << name;
        }
}

TEST(ServerMatches, LosersAreNotifiedOfReturn) {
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
    for (const char16_t * notice :
         {u"The other team reached 3 kills.", u"Your team has lost", u"You will return in a moment."})
        EXPECT_TRUE(player->HasSeenNotice(notice));
}

TEST(ServerMatches, PlayersKnowWhyMatchEnds) {
    for (const bool isWon : {true, false}) {
        PeerGame game;
        const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
        PassTime(game, 500);
        EXPECT_TRUE(player->HasSeenNotice(u"The first team to reach 3 kills wins."));
        GameInstance & instance = *player->player.instance;
        if (isWon)
            WinMatch(game, *player);
        else
            instance.states.Get<GameMatch>().endMs = GameGetWorld(instance).nowMs;
        PassTime(game, 100);
        EXPECT_TRUE(player->HasSeenNotice(isWon ? u"Your team reached 3 kills." : u"Time is up."));
    }
}

TEST(ServerMatches, FightsEndWithMatch) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    GameInstance & instance = *player->player.instance;
    GameAgent & opponent = FindOpponent(*player);
    WinMatch(game, *player);
    PassTime(game, 6000);
    EXPECT_TRUE(opponent.IsDead());

    // A survivor beside the winner.
    game.Run([&] {
        GameResurrect(instance, opponent);
        GameTeleport(instance, opponent, GameGetMapPos(instance, *GameFindPlayerAgent(player->player)));
    });
    player->Send(CharAttack{.agent = opponent.id});
    PassTime(game, 3000);
    game.Run([&] { GameDamageOrHeal(instance, opponent, 0.5f); });  // such as by a spell that was cast before
    EXPECT_EQ(opponent.health, 1);
}

TEST(ServerMatches, WipedTeamRespawnsQuickly) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    GameInstance & instance = *player->player.instance;
    const GameAgent & playerAgent = *GameFindPlayerAgent(player->player);
    game.Run([&] {
        GameDamageOrHeal(instance, *GameFindPlayerAgent(player->player), 0.8f);
        GameTeleport(instance, FindOpponent(*player), GameGetMapPos(instance, playerAgent));
    });
    KillOpponent(game, *player);
    EXPECT_TRUE(FindOpponent(*player).IsDead());
    EXPECT_EQ(GameGetSavedNumber(player->player.character->saveData, "experience"), 0u)
        << "only at the end of the match";
    PassTime(game, 5000);
    EXPECT_FALSE(FindOpponent(*player).IsDead());
    EXPECT_GT(GameGetDistance(instance, FindOpponent(*player), playerAgent), GAME_TEAM_DISTANCE / 2)
        << "beside the winner";
    EXPECT_EQ(instance.states.Get<GameMatch>().scores[GAME_TEAM_PLAYERS], 1u);
    EXPECT_EQ(playerAgent.health, 1) << "equal conditions for the next round";
    player->ClearReceived();
    KillOpponent(game, *player);
    PassTime(game, 5000);
    for (const CharUpdateFloatMsg & update : player->GetReceived<CharUpdateFloatMsg>())
        EXPECT_FALSE(update.kind == CHAR_UPDATE_HEALING && update.agent == playerAgent.id)
            << "shown as 0, since she was not wounded";
    game.Run([&] { GameKill(instance, *GameFindPlayerAgent(player->player)); });
    EXPECT_EQ(GameGetMorale(instance, playerAgent.id), MORALE_NEUTRAL);
}

TEST(ServerMatches, ReturnedPlayerRespawnsWhereTeamBegan) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    const Coord2f start = GameGetSpawn(ARENA, GAME_NO_PORTAL).point;
    const auto getDistanceFromStart = [&] {
        const Coord2f position =
            GameGetPosition(*player->player.instance, *GameFindPlayerAgent(player->player));
        return std::hypot(position.x - start.x, position.y - start.y);
    };
    game.Run([&] {
        GameTeleport(*player->player.instance, *GameFindPlayerAgent(player->player),
                     {start.x, start.y + 600});
    });
    player->Leave();  // loses the connection
    player->Enter(ARENA, ARENA);
    player->FinishLoading();
    PassTime(game, 500);
    EXPECT_GT(getDistanceFromStart(), 500);
    EXPECT_TRUE(GameHasSpawnProtection(*player->player.instance, *GameFindPlayerAgent(player->player)))
        << "companions wait for an order";
    game.Run([&] { GameKill(*player->player.instance, *GameFindPlayerAgent(player->player)); });
    PassTime(game, 5000);
    ASSERT_FALSE(GameFindPlayerAgent(player->player)->IsDead());
    EXPECT_LT(getDistanceFromStart(), 200);
}

TEST(ServerMatches, TeamThatStaysAwayLoses) {
    constexpr u32 MAX_ABSENCE_MS = 20000;
    PeerGame game;
    const auto travelToMatch = [&](const char16_t * name) {
        const auto player = EnterMap(game, {.name = name}, TIDETURN);
        TravelWithParty(game, player->GetParty(), ARENA);
        return player->Leave();
    };
    const GameCharacter characters[] = {travelToMatch(u"Maren Tal"), travelToMatch(u"Oda Fen")};
    const auto player = EnterMap(game, characters[0], ARENA, TIDETURN),
               opponent = EnterMap(game, characters[1], ARENA, TIDETURN);
    PassTime(game, 500);
    const GameMatch & match = player->player.instance->states.Get<GameMatch>();
    ASSERT_EQ(player->player.instance->players.size(), 2u) << "no bots take part";
    game.Run([&] { GameKill(*player->player.instance, *GameFindPlayerAgent(player->player)); });
    opponent->Leave();
    EXPECT_TRUE(player->HasSeenNotice(u"Oda Fen is no longer here."));
    PassTime(game, MAX_ABSENCE_MS - 1000);
    opponent->Enter(ARENA, ARENA);
    opponent->FinishLoading();
    PassTime(game, MAX_ABSENCE_MS);
    EXPECT_TRUE(match.isRunning) << "has returned in time";
    opponent->Leave();
    PassTime(game, MAX_ABSENCE_MS + 100);
    EXPECT_FALSE(match.isRunning);
    EXPECT_TRUE(player->HasSeenNotice(u"The other team left the match."));
    EXPECT_EQ(player->GetReceived<RewardMsg>().size(), 1u) << "wins, although the opponent has more kills";
}

static void ArriveAtMatch(TestPartyMember & player, u32 previousMap = TIDETURN) {
    player.Leave();
    player.Enter(ARENA, previousMap);
    player.FinishLoading();
}
// The leader gives up before the other member arrives.
TEST(ServerMatches, LateMemberJoinsOwnTeam) {
    PeerGame game;
    game.isPlayerExpected = [](const GameInstanceKey &) { return true; };
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN),
               opponent = EnterMap(game, {.name = u"Josk Tarrow"}, TIDETURN);
    member->Join(*leader);
    for (TestPartyMember * partyLeader : {leader.get(), opponent.get()})
        TravelWithParty(game, partyLeader->GetParty(), ARENA);
    ArriveAtMatch(*leader);
    leader->Send(MissionLeave{});
    leader->Leave();
    ArriveAtMatch(*opponent);
    ArriveAtMatch(*member);
    EXPECT_EQ(member->player.team, GAME_TEAM_PLAYERS);
    EXPECT_EQ(opponent->player.team, GAME_TEAM_MONSTERS);
}

TEST(ServerMatches, DisconnectedLoserIsNotifiedElsewhere) {
    PeerGame game;
    const auto winner = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
               loser = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN),
               absentLoser = EnterMap(game, {.name = u"Josk Tarrow"}, TIDETURN);
    game.isPlayerExpected = [](const GameInstanceKey &) { return true; };
    game.findOfflineCharacter = [&](const std::u16string &) { return &absentLoser->character; };
    absentLoser->Join(*loser);
    for (TestPartyMember * partyLeader : {winner.get(), loser.get()})
        TravelWithParty(game, partyLeader->GetParty(), ARENA);
    for (TestPartyMember * player : {winner.get(), loser.get(), absentLoser.get()}) ArriveAtMatch(*player);
    PassTime(game, 500);
    absentLoser->Leave();
    WinMatch(game, *winner);
    PassTime(game, 100);
    EXPECT_EQ(winner->GetReceived<RewardMsg>().size(), 1u);
    absentLoser->Enter(TOWN, ARENA);
    absentLoser->FinishLoading();
    PassTime(game, 100);
    EXPECT_TRUE(absentLoser->HasSeenNotice(u"Your team has lost, 0 to "));
    EXPECT_TRUE(absentLoser->GetReceived<RewardMsg>().empty());
}

TEST(ServerMatches, BotsDoNotReplaceDisconnectedPlayers) {
    constexpr u32 MAX_WAIT_MS = 20000;
    for (const u32 disconnected : {0, 1})
        for (const bool wasHere : {true, false}) {  // false: has lost the connection on the way
            PeerGame game;
            std::unique_ptr<TestPartyMember> players[] = {EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
                                                          EnterMap(game, {.name = u"Oda Fen"}, TIDETURN)};
            for (const auto & player : players) TravelWithParty(game, player->GetParty(), ARENA);
            for (const auto & player : players) {
                player->Leave();
                if (wasHere || player != players[disconnected]) player->Enter(ARENA, TIDETURN);
            }
            if (wasHere) players[disconnected]->Leave();
            players[!disconnected]->FinishLoading();
            PassTime(game, wasHere ? 500 : MAX_WAIT_MS + 500);
            GameInstance & instance = *players[!disconnected]->player.instance;
            EXPECT_TRUE(instance.states.Get<GameMatch>().isRunning) << disconnected << wasHere;
            EXPECT_EQ(instance.players.size(), 1u) << disconnected << wasHere;
        }
}

TEST(ServerMatches, StartingPvpWeaponHasDescription) {
    for (u32 profession = 1; profession < CHAR_PROFESSIONS; ++profession) {
        PeerGame game;
        const auto player =
            EnterMap(game,
                     {.name = u"Maren Tal",
                      .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession),
                      .saveData = {{SAVE_KEY_IS_PVP, "1"}}},
                     TOWN);
        player->Send(PvpEquipmentRequest{.inventory = GAME_INVENTORY_ID});
        const PvpEquipmentMsg equipment = player->GetReceived<PvpEquipmentMsg>().back();
        const auto weapon = std::ranges::find(equipment.pieces, EQUIP_MAIN_HAND, &PvpPiece::slot);
        const CodedChar * title = nullptr;
        ASSERT_NE(weapon, equipment.pieces.end()) << profession;
        EXPECT_TRUE(ItemCliGetPvpDescription(weapon->pvpItem, &title, nullptr)) << profession;
    }
}

TEST(ServerMatches, OpponentsCompleteSkillCombos) {
    constexpr u32 LAST_STEP = 3;
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, ARENA);
    PassTime(game, 500);
    GameAgent & playerAgent = *GameFindPlayerAgent(player->player);
    u32 maxStep = 0;
    for (u32 ms = 0; ms < 60000; ms += 50) {
        PassTime(game, 50);
        playerAgent.health = 1;
        maxStep = std::max(maxStep, playerAgent.comboStep);
    }
    EXPECT_EQ(maxStep, LAST_STEP);
}

TEST(ServerMatches, OpponentsHelpEachOther) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, ARENA),
               member = EnterMap(game, {.name = u"Oda Fen"}, ARENA);
    member->Join(*leader);
    PassTime(game, 500);
    GameInstance & instance = *leader->player.instance;
    const auto countFightingOpponents = [&] {
        return std::ranges::count_if(instance.players, [](GamePlayer * player) {
            return player->team == GAME_TEAM_MONSTERS && GameFindPlayerAgent(*player)->order.kind;
        });
    };
    EXPECT_EQ(countFightingOpponents(), 0) << "during the introduction";
    game.Run([&] { GameDamageOrHeal(instance, FindOpponent(*leader), 0.1f, leader->player.agentId); });
    PassTime(game, 100);
    EXPECT_EQ(countFightingOpponents(), 2);
    WinMatch(game, *leader);
    PassTime(game, 100);
    EXPECT_EQ(countFightingOpponents(), 0) << "has ended";
}

TEST(ServerMatches, NewMemberSeesTournamentRegistration) {
    constexpr u32 TOURNAMENT_BATTLE = 4;  // the battle that registers for a tournament
    PeerGame game;
    const auto isRegistered = [](TestPartyMember & teammate) {
        return teammate.GetReceived<TournamentMsg>().end()[-2].ownInstance != 0;
    };
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN);
    leader->Say(u"/rank 3");
    member->Join(*leader);
    leader->Send(PartyLock{});
    EXPECT_TRUE(leader->HasSeenNotice(u"Not everyone is ready."));
    leader->Send(PartyUnlock{});
    member->Send(PartyLeave{});
    const std::vector<u32> henchmen = GameGetAvailableHenchmen(*leader->player.instance);
    for (u32 i = 0; i + 1 < TOURNAMENT_PARTY_SIZE; ++i) leader->Send(PartyInviteAgent{.agent = henchmen[i]});
    leader->Send(PartyLock{});
    leader->Send(PartyStartBattle{.battle = TOURNAMENT_BATTLE});
    EXPECT_TRUE(isRegistered(*leader));
    EXPECT_GT(leader->GetReceived<StatusWaitMsg>().back().seconds, 0u);
    leader->Send(TournamentPartiesRequest{.tournament = 2, .instance = 1});
    const auto tournamentParties = leader->GetReceived<TournamentPartyMsg>();
    EXPECT_EQ(std::u16string_view(tournamentParties.at(0).name), u"Lamplighters") << "the leader's guild";
    EXPECT_TRUE(std::ranges::is_sorted(tournamentParties, std::ranges::greater{},
                                       [](const auto & party) { return party.finalScore.points; }));
    EXPECT_LE(leader->GetReceived<TournamentMsg>().end()[-2].tournament.startTime,
              TimeGetSeconds() + TOURNAMENT_WAIT_SECONDS)
        << "announced for another day";
    leader->Send(PartyKickHenchman{.agent = henchmen[0]});
    member->Join(*leader);
    EXPECT_TRUE(isRegistered(*member));
    member->Send(PartyLeave{});
    EXPECT_FALSE(isRegistered(*member));
    EXPECT_EQ(member->GetReceived<StatusWaitMsg>().back().text[0], 0) << "no longer registered";
    PassTime(game, 1000 * TOURNAMENT_WAIT_SECONDS);
    EXPECT_FALSE(isRegistered(*leader)) << "has started";
}

TEST(ServerMatches, BattlesAreSelectedByCurrentLeader) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN);
    member->Join(*leader);
    leader->Send(PartyLock{});
    EXPECT_TRUE(member->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED);
    const GameCharacter savedLeader = leader->Leave();
    EXPECT_FALSE(member->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED)
        << "new leader can select a battle";
    member->Send(PartyLock{});
    EXPECT_TRUE(member->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED);
    const auto returnedLeader = EnterMap(game, savedLeader, TIDETURN, TIDETURN);
    for (TestPartyMember * partyMember : {member.get(), returnedLeader.get()})
        EXPECT_FALSE(partyMember->GetReceived<PartyStateMsg>().back().state & PARTY_IS_LOCKED)
            << "battles are sent again";
}

TEST(ServerMatches, PartiesMeetThatChallengeEachOther) {
    constexpr u32 CHALLENGE_BATTLE = 2;
    PeerGame game;
    auto first = EnterMap(game, {.name = u"Maren Tal"}, TIDETURN),
         second = EnterMap(game, {.name = u"Oda Fen"}, TIDETURN);
    const auto challenge = [](TestPartyMember & leader, const char16_t * name) {
        PartyStartBattle request = {.battle = CHALLENGE_BATTLE};
        GameCopyText(request.name, name);
        leader.Send(PartyLock{});
        leader.Send(request);
    };
    const auto hasDeparted = [&](const TestPartyMember & player) {
        return GameFindDepartedGroup(game, player.character) != nullptr;
    };
    challenge(*second, u"Josk Tarrow");
    EXPECT_EQ(second->GetReceived<PartyRefusedMsg>().size(), 1u) << "unknown leader";
    const auto late = EnterMap(game, {.name = u"Josk Tarrow"}, TIDETURN);
    challenge(*late, u"Oda Fen");
    EXPECT_FALSE(hasDeparted(*late)) << "the challenge was refused before";
    challenge(*second, u"Maren Tal");
    EXPECT_TRUE(first->HasSeenNotice(u"Oda Fen challenges your party."));
    EXPECT_TRUE(second->HasSeenNotice(u"The match begins when Maren Tal accepts.")) << "not the guild's name";
    EXPECT_FALSE(hasDeparted(*second));
    challenge(*first, u"oda fen");
    EXPECT_TRUE(hasDeparted(*first) && hasDeparted(*second));

    const GameCharacter firstCharacter = first->Leave(), secondCharacter = second->Leave();
    first = EnterMap(game, firstCharacter, ARENA, TIDETURN);
    const auto getTeamName = [](TestPartyMember & player, u32 team) {
        std::u16string name;
        for (const TeamPartyMsg & msg : player.GetReceived<TeamPartyMsg>())
            if (msg.team == team) name = msg.name;
        return name;
    };
    EXPECT_EQ(getTeamName(*first, GAME_TEAM_MONSTERS), u"Oda Fen")
        << "for the introduction, which begins before she arrives";
    const GameMatch & match = first->player.instance->states.Get<GameMatch>();
    PassTime(game, 1000);
    EXPECT_FALSE(match.isRunning) << "waits for the opponents";
    second = EnterMap(game, secondCharacter, ARENA, TIDETURN);
    PassTime(game, 100);
    ASSERT_TRUE(match.isRunning);
    EXPECT_EQ(first->player.instance->players.size(), 2u) << "no bots take part";
    EXPECT_EQ(getTeamName(*first, GAME_TEAM_MONSTERS), u"Oda Fen");
    game.isPlayerExpected = [](const GameInstanceKey &) { return true; };
    first->Leave();  // loses the connection
    second->ClearReceived();
    ArriveAtMatch(*second, ARENA);
    EXPECT_EQ(getTeamName(*second, GAME_TEAM_PLAYERS), u"") << "the introduction would cover the fight";
    EXPECT_EQ(getTeamName(*second, GAME_TEAM_MONSTERS), u"Oda Fen") << "for the party window's colour";
    ArriveAtMatch(*first, ARENA);
    WinMatch(game, *first);
    second->Leave();
    PassTime(game, 100);
    EXPECT_EQ(first->GetReceived<RewardMsg>().size(), 1u);
    first->Leave();
    second->ClearReceived();
    ArriveAtMatch(*second, ARENA);
    PassTime(game, 100);
    EXPECT_TRUE(second->HasSeenNotice(u"Your team has lost")) << "also when nobody else is left";
    EXPECT_EQ(getTeamName(*second, GAME_TEAM_PLAYERS), u"") << "the introduction would cover the result";
    EXPECT_EQ(getTeamName(*second, GAME_TEAM_MONSTERS), u"Oda Fen");
}

TEST(ServerMatches, MissionStartsWithoutSlowLoader) {
    constexpr u32 MAX_WAIT_MS = 20000;
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, MAP_BREAKWATER),
               member = EnterMap(game, {.name = u"Oda Fen"}, MAP_BREAKWATER);
    TestPartyMember slowMember(game, {.name = u"Josk Tarrow"}, MAP_BREAKWATER);
    for (TestPartyMember * partyMember : {member.get(), &slowMember}) partyMember->Join(*leader);
    game.Run([&] { GameMoveGate(*leader->player.instance, true); });
    PassTime(game, MAX_WAIT_MS + 1000);
    EXPECT_FALSE(GameIsGateClosed(*leader->player.instance)) << "the gate opens again";
    leader->Send(CinematicSkip{});
    EXPECT_TRUE(leader->GetReceived<CinematicStopMsg>().empty());
    leader->ClearReceived();
    member->Send(CinematicSkip{});
    EXPECT_EQ(leader->GetReceived<CinematicStopMsg>().size(), 1u)
        << "arrived after the cinematic had started";
    PassTime(game, 100);
    EXPECT_TRUE(leader->HasSeenNotice(u"Close the sea gate")) << "the chat is visible again";
    slowMember.FinishLoading();
    EXPECT_TRUE(slowMember.HasSeenNotice(u"Close the sea gate"));
    EXPECT_NE(std::u16string(slowMember.GetReceived<ObjectiveMsg>().back().text).find(u"(4 left)"),
              std::u16string::npos);

    CompleteMission(game, *leader->player.instance);
    EXPECT_TRUE(slowMember.GetReceived<StatusClockMsg>().empty());
    PassTime(game, 200);
    ASSERT_EQ(slowMember.GetReceived<StatusClockMsg>().size(), 1u) << "time to collect items";
    EXPECT_GT(slowMember.GetReceived<StatusClockMsg>()[0].ms, 0u);
}

TEST(ServerMatches, CampMissionCountsDefeatedMonsters) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto player = EnterMap(game, {.name = u"Maren Tal"}, GAME_REEDGATE_MISSION, GAME_REEDGATE_CAMP);
    const auto hasObjective = [&](const char16_t * part) {
        const auto objectives = player->GetReceived<ObjectiveMsg>();
        return !objectives.empty() &&
               std::u16string_view(objectives.back().text).find(part) != std::u16string_view::npos;
    };
    const auto killMonsters = [&](u32 count) {
        GameInstance & instance = *player->player.instance;
        const Coord2f position = GameGetPosition(instance, *GameFindPlayerAgent(player->player));
        for (u32 i = 0; i < count; ++i)
            GameDamageOrHeal(instance, GameAddAgent(instance, GameMakeMonster(CLASS_WOLF, position)), 1,
                             player->player.agentId);
    };
    EXPECT_TRUE(hasObjective(u"(10 left)"));
    game.Run([&] { killMonsters(4); });
    const GameCharacter disconnectedCharacter = player->Leave();
    player = EnterMap(game, disconnectedCharacter, GAME_REEDGATE_MISSION, GAME_REEDGATE_MISSION);
    EXPECT_TRUE(hasObjective(u"(6 left)"));
    game.Run([&] { killMonsters(5); });
    EXPECT_TRUE(player->GetReceived<RewardMsg>().empty());
    game.Run([&] { killMonsters(2); });
    EXPECT_EQ(player->GetReceived<RewardMsg>().size(), 1u);
    const GameCharacter character = player->Leave();
    player = EnterMap(game, character, GAME_REEDGATE_MISSION, TOWN);
    EXPECT_FALSE(hasObjective(u"")) << "not from the camp";
}

TEST(ServerMatches, FirstPlayerSeesMissingMembers) {
    PeerGame game;
    game.areMonstersPassive = true;
    GameCharacter savedCharacters[2];
    {
        const auto leader = EnterMap(game, {.name = u"Maren Tal"}, GAME_BREAKWATER_OUTPOST),
                   member = EnterMap(game, {.name = u"Oda Fen"}, GAME_BREAKWATER_OUTPOST);
        member->Join(*leader);
        TravelWithParty(game, leader->GetParty(), MAP_BREAKWATER);
        savedCharacters[0] = leader->Leave(), savedCharacters[1] = member->Leave();
    }
    TestPartyMember slowMember(game, savedCharacters[1], MAP_BREAKWATER, GAME_BREAKWATER_OUTPOST);
    const auto quickMember = EnterMap(game, savedCharacters[0], MAP_BREAKWATER, GAME_BREAKWATER_OUTPOST);
    EXPECT_TRUE(quickMember->HasSeenNotice(u"Still on the way: Oda Fen."));
    PassTime(game, 21000);
    slowMember.FinishLoading();
    EXPECT_FALSE(slowMember.HasSeenNotice(u"Still on the way"));
    slowMember.Leave();
    const auto returnedMember = EnterMap(game, quickMember->Leave(), MAP_BREAKWATER, MAP_BREAKWATER);
    EXPECT_TRUE(returnedMember->HasSeenNotice(u"Still on the way: Oda Fen."));
    EXPECT_FALSE(returnedMember->HasSeenNotice(u"The fight starts")) << "it is over, or going on";
}
