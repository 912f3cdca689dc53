// Parties and heroes: their members, also while these are absent or travelling, and what parties do together.
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclicall.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constskill.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/chcliattrib.h"
#include "qv/state/msg/chclicall.h"
#include "qv/state/msg/chclihero.h"
#include "qv/state/msg/chclilearn.h"
#include "qv/state/msg/chclimap.h"
#include "qv/state/msg/chcliskill.h"
#include "qv/state/msg/itcli.h"
#include "qv/state/msg/trdcli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/combat/gameskills.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/hero/gamefollow.h"
#include "sandbox/peer/game/hero/gamehero.h"
#include "sandbox/peer/game/item/gameitems.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testlib/logcapture.h"
#include "tests/sandbox/peer/testclient.h"
#include "tests/sandbox/peer/testpartymember.h"
#include "tests/sandbox/peer/testplayer.h"
#include <cmath>

namespace {

constexpr u32 TOWN = 5, WILDS = 6, ARENA = 7, OUTPOST = 22, TIDETURN = 25, CAPITAL = 31, HERO = 1,
              OTHER_HERO = 2;

GameCharacter MakeCharacterWithHeroes(const char16_t * name, std::initializer_list<u32> heroes) {
    GameCharacter character = {.name = name};
    for (const u32 heroId : heroes) character.saveData["heroes"] += static_cast<char>('A' + heroId);
    return character;
}
using Players = std::vector<GamePlayer *>;

i64 CountOpponents(const TestPartyMember & teammate) {
    return std::ranges::count(teammate.player.instance->players, GAME_TEAM_MONSTERS, &GamePlayer::team);
}

}  // namespace

TEST(ServerParties, IncludeLoadingMembers) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, OUTPOST);
    TestPartyMember slowMember(game, {.name = u"Oda Fen"}, OUTPOST);
    slowMember.Join(*leader);
    EXPECT_EQ(leader->GetReceived<PartyPlayerMsg>().back().flags, 0u);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    const auto questions = leader->GetReceived<PartyFormationRefusedMsg>();
    ASSERT_EQ(questions.size(), 1u);
    EXPECT_NE(std::u16string(questions[0].text).find(u"Oda Fen"), std::u16string::npos);
    ChatSay say = {};
    GameCopyText(say.text, u"#Wait at the gate.");
    leader->Send(say);
    ASSERT_EQ(slowMember.GetReceived<ChatNamedMsg>().size(), 1u);
    EXPECT_EQ(std::u16string_view(slowMember.GetReceived<ChatNamedMsg>()[0].name), u"Maren Tal");
    slowMember.FinishLoading();
    EXPECT_EQ(leader->GetReceived<PartyPlayerMsg>().back().flags, PARTY_PLAYER_PRESENT);

    const auto first = EnterMap(game, {.name = u"Josk Tarrow"}, ARENA);
    TestPartyMember second(game, {.name = u"Hedda Quill"}, ARENA);
    second.Join(*first);
    PassTime(game, 1000);
    EXPECT_EQ(CountOpponents(*first), 0);
    second.FinishLoading();
    PassTime(game, 100);
    EXPECT_EQ(CountOpponents(*first), 2) << "one opponent per player";
}

TEST(ServerParties, StartOnlyWhenReadyAndNotTooLarge) {
    constexpr u32 ANY_OPPONENT = 1, TOURNAMENT_BATTLE = 4;
    PeerGame game;
    const auto leader =
                   EnterMap(game, MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO, 3}), TIDETURN),
               member = EnterMap(game, MakeCharacterWithHeroes(u"Oda Fen", {HERO}), TIDETURN);
    member->Join(*leader);
    const auto isRefused = [&](const auto & request) {
        leader->ClearReceived();
        leader->Send(PartyLock{});
        leader->Send(request);
        return !leader->GetReceived<PartyRefusedMsg>().empty();
    };
    const auto areRefused = [&] {
        return std::vector{isRefused(PartyStartBattle{.battle = ANY_OPPONENT}),
                           isRefused(PartyStartBattle{.battle = TOURNAMENT_BATTLE}),
                           isRefused(PartyEnterMap{})};
    };
    EXPECT_EQ(areRefused(), std::vector(3, true));
    EXPECT_FALSE(leader->GetParty().state & PARTY_IS_LOCKED) << "leader must be able to remove members";
    leader->Send(HeroKick{.hero = HERO});
    leader->Send(HeroKick{.hero = OTHER_HERO});
    EXPECT_EQ(areRefused(), (std::vector{true, true, false})) << "member is not ready";
    member->Send(PartySetReady{.isReady = 1});
    EXPECT_EQ(areRefused(), std::vector(3, false));
    member->Leave();
    EXPECT_EQ(areRefused(), std::vector(3, false)) << "disconnected members delay nothing";
}

TEST(ServerParties, MeetOpponentsOfLeadersLevel) {
    for (const u32 level : {1u, 7u, CHAR_MAX_LEVEL}) {
        PeerGame game;
        GameCharacter savedCharacter = {.name = u"Maren Tal"};
        savedCharacter.saveData["experience"] = std::to_string(CharLevelGetExperience(level));
        const auto player = EnterMap(game, savedCharacter, ARENA);
        PassTime(game, 100);
        for (GamePlayer * gamePlayer : player->player.instance->players)
            EXPECT_EQ(GameFindPlayerAgent(*gamePlayer)->level, level);
        EXPECT_EQ(CountOpponents(*player), 1);
    }
}

// Others need the hero's class when the player has the hero in the party.
TEST(ServerParties, ReceiveClassesOfUnknownHeroes) {
    PeerGame game;
    const auto player = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (u32 heroId = 1; heroId < ConstCharMercenaryHero(0); ++heroId) {
        if (!ConstHeroGet(heroId).cost) continue;
        const auto classes = player->GetReceived<CharClassMsg>();
        const auto heroClass = std::ranges::find(classes, GameGetHeroClassId(heroId), &CharClassMsg::classId);
        ASSERT_NE(heroClass, classes.end()) << heroId;
        EXPECT_EQ(heroClass->profession, ConstHeroGet(heroId).profession);
    }
}

TEST(ServerParties, KeepSlotsOfDisconnectedMembers) {
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               third = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);
    const auto reconnectLeader = [&] { leader = EnterMap(game, leader->Leave(), TOWN, TOWN); };
    const auto expectAbsenceAnnounced = [&] {
        EXPECT_TRUE(member->HasSeenNotice(u"Maren Tal is no longer here."));
        member->ClearReceived();
    };
    member->Join(*leader);
    GameCharacter savedCharacter = leader->Leave();
    expectAbsenceAnnounced();
    third->Join(*member);
    leader = EnterMap(game, savedCharacter, TOWN, TOWN);
    EXPECT_EQ(leader->GetPartyPlayers(), (Players{&leader->player, &member->player, &third->player}))
        << "leads again";

    leader->Send(MissionLeave{});
    expectAbsenceAnnounced();
    reconnectLeader();
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player}) << "had left permanently";
    EXPECT_EQ(member->GetPartyPlayers()[0], &member->player);

    auto companion = EnterMap(game, {.name = u"Tilda Moor"}, TOWN);
    companion->Join(*leader);
    savedCharacter = companion->Leave();
    leader->Send(MissionLeave{});
    const GameCharacter savedLeader = leader->Leave();
    companion = EnterMap(game, savedCharacter, TOWN, TOWN);
    companion->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(companion->GetReceived<PartyFormationRefusedMsg>().empty())
        << "the leader had left, in spite of the lost connection";
    leader = EnterMap(game, savedLeader, TOWN, TOWN);
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player});

    leader->Join(*member);
    savedCharacter = leader->Leave();
    for (const u32 heroId : {HERO, OTHER_HERO}) GamePartyAddHero(member->player, heroId, 1000 + heroId, 1);
    leader = EnterMap(game, savedCharacter, TOWN, TOWN);
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player}) << "the place was taken";

    const auto oldLeader = EnterMap(game, {.name = u"Hedda Quill"}, TOWN),
               newLeader = EnterMap(game, {.name = u"Sorrel Reed"}, TOWN);
    newLeader->Join(*oldLeader);
    savedCharacter = oldLeader->Leave();
    newLeader->GetParty().partyGroup->members[0].leftTime = 1;  // more than ten minutes ago
    const auto guest = EnterMap(game, savedCharacter, TOWN, TOWN);
    guest->Join(*newLeader);
    EXPECT_EQ(newLeader->GetPartyPlayers(), (Players{&newLeader->player, &guest->player}))
        << "invited players don't lead";
}

// Players can leave an explorable area without their party.
TEST(ServerParties, DoNotMoveMembersWhoPlayElsewhere) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, WILDS),
         member = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    member->Join(*leader);
    member = EnterMap(game, member->Leave(), TOWN, WILDS);
    game.Run([&] { GamePartyTravel(leader->GetParty(), GameMakeTravelRequest(OUTPOST)); });
    EXPECT_TRUE(GameFindDepartedGroup(game, leader->character));
    EXPECT_FALSE(GameFindDepartedGroup(game, member->character))
        << "would return there after a lost connection";
    leader = EnterMap(game, leader->Leave(), OUTPOST, WILDS);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(leader->GetReceived<PartyFormationRefusedMsg>().empty()) << "not travelling";
}

// The character is renamed at the login while the server still expects it back.
TEST(ServerParties, ForgetRenamedMembers) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    member->Join(*leader);
    member->character.name = u"Oda Reed";
    member->Leave();
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player});
}

TEST(ServerParties, TakeBackMembersAfterObserving) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    auto member = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    member->Join(*leader);
    const auto getPosition = [&] {
        return GameGetPosition(*member->player.instance, *GameFindPlayerAgent(member->player));
    };
    const Coord2f start = getPosition(), awayPosition = {start.x + 500, start.y};
    game.Run([&] {
        GameTeleport(*member->player.instance, *GameFindPlayerAgent(member->player),
                     {awayPosition.x, awayPosition.y, 0});
    });
    GameCharacter savedCharacter = member->Leave();
    savedCharacter.saveData["watches"] = "1",
    savedCharacter.saveData[SAVE_KEY_HOME_MAP] = std::to_string(TOWN);
    savedCharacter = EnterMap(game, savedCharacter, ARENA, TOWN)->Leave();
    savedCharacter.saveData.erase("watches");
    member = EnterMap(game, savedCharacter, TOWN, ARENA);
    EXPECT_EQ(member->GetPartyPlayers(), (Players{&leader->player, &member->player}));
    EXPECT_LT(std::hypot(getPosition().x - awayPosition.x, getPosition().y - awayPosition.y), 60)
        << "at the previous position";
}

namespace {

struct PartyOfTwo {  // in an explorable area; instances exist as long as tickets would keep them
    static constexpr u32 BREAD_COUNT = 12;  // of new characters

    PartyOfTwo() {
        game.areMonstersPassive = true;
        game.isPlayerExpected = [](const GameInstanceKey &) { return true; };
        game.findOfflineCharacter = [this](const std::u16string & name) {
            const auto found = std::ranges::find(savedCharacters, name, &GameCharacter::name);
            return found == savedCharacters.end() ? nullptr : &*found;
        };
        maren->Join(*oda);
    }
    void Leave(std::unique_ptr<TestPartyMember> & partyMember) {
        (partyMember == maren ? savedCharacters[0] : savedCharacters[1]) = partyMember->Leave();
    }
    void EnterMap(std::unique_ptr<TestPartyMember> & partyMember, u32 map) {
        GameCharacter & character = partyMember == maren ? savedCharacters[0] : savedCharacters[1];
        const u32 previousMap = std::exchange(character.lastInstanceKey.map, map);
        partyMember = ::EnterMap(game, character, map, previousMap);
    }
    // After a lost connection, players return to their party, or else to the same instance.
    void Reconnect(std::unique_ptr<TestPartyMember> & partyMember) {
        const GameCharacter & character = partyMember == maren ? savedCharacters[0] : savedCharacters[1];
        const GamePartyGroup * const departedGroup = GameFindDepartedGroup(game, character);
        EnterMap(partyMember, departedGroup ? departedGroup->instanceKey.map : character.lastInstanceKey.map);
    }
    void TravelTo(std::unique_ptr<TestPartyMember> & partyMember, u32 map, bool withParty) {
        if (withParty)
            game.Run([&] { GamePartyTravel(partyMember->GetParty(), GameMakeTravelRequest(map)); });
        Leave(partyMember);
        EnterMap(partyMember, map);
    }
    std::pair<u32, u32> CountGoldAndBread(const std::unique_ptr<TestPartyMember> & partyMember) const {
        const GameInventory & inventory = GameGetInventory(partyMember->player);
        const auto bread = std::ranges::find(inventory.items, GAME_ITEM_BREAD, &GameItem::def);
        return {inventory.gold, bread == inventory.items.end() ? 0 : bread->quantity};
    }
    void DropEverything(const std::unique_ptr<TestPartyMember> & partyMember) {
        const GameInventory & inventory = GameGetInventory(partyMember->player);
        const auto bread = std::ranges::find(inventory.items, GAME_ITEM_BREAD, &GameItem::def);
        partyMember->Send(ItemDrop{.item = bread->id, .quantity = bread->quantity});
        partyMember->Send(ItemDropGold{.gold = inventory.gold});
        EXPECT_EQ(CountGoldAndBread(partyMember), std::pair(0u, 0u));
    }
    void ExpectTogether() {
        EXPECT_EQ(&maren->GetParty(), &oda->GetParty());
        EXPECT_EQ(maren->GetPartyPlayers().size(), 2u);
    }

    PeerGame game;
    std::vector<GameCharacter> savedCharacters = {{.name = u"Maren Tal", .lastInstanceKey = {.map = WILDS}},
                                                  {.name = u"Oda Fen", .lastInstanceKey = {.map = WILDS}}};
    std::unique_ptr<TestPartyMember> maren = ::EnterMap(game, savedCharacters[0], WILDS),
                                     oda = ::EnterMap(game, savedCharacters[1], WILDS);
};

}  // namespace

// A disconnected player finds the party wherever it has gone, and gets back all dropped items.
TEST(ServerParties, KeepMembersAndItemsWhileTravelling) {
    constexpr std::pair<u32, u32> ALL_ITEMS = {1250, PartyOfTwo::BREAD_COUNT};
    for (const bool withParty : {true, false})  // otherwise by the world map, which only moves a lone player
        for (const bool isLeaderDisconnected : {true, false}) {
            PartyOfTwo party;
            auto &traveller = isLeaderDisconnected ? party.oda : party.maren,
                 &disconnected = isLeaderDisconnected ? party.maren : party.oda;
            for (const auto * partyMember : {&traveller, &disconnected}) party.DropEverything(*partyMember);
            party.Leave(disconnected);
            party.TravelTo(traveller, TOWN, withParty);
            EXPECT_EQ(party.CountGoldAndBread(traveller), ALL_ITEMS);
            party.Reconnect(disconnected);
            party.ExpectTogether();
            EXPECT_EQ(party.CountGoldAndBread(disconnected), ALL_ITEMS);
            party.Leave(disconnected);
            party.Reconnect(disconnected);
            EXPECT_EQ(disconnected->player.instance->key.map, TOWN) << "not to the explorable area";
            party.TravelTo(traveller, OUTPOST, false);  // the party is in a town, which the player leaves
            party.Leave(disconnected);
            EXPECT_FALSE(GameFindDepartedGroup(party.game, disconnected->character))
                << "stays in the instance";
        }
}

// Dropped items stay for the remaining members.
TEST(ServerParties, GetDroppedItemsBackAfterLeaving) {
    constexpr std::pair<u32, u32> NOTHING = {0, 0}, ALL_ITEMS = {1250, PartyOfTwo::BREAD_COUNT};
    PartyOfTwo party;
    party.DropEverything(party.maren);
    party.TravelTo(party.maren, TOWN, false);
    EXPECT_EQ(party.CountGoldAndBread(party.maren), NOTHING);
    party.oda->Send(MissionLeave{});
    party.Leave(party.oda);
    EXPECT_EQ(party.CountGoldAndBread(party.maren), ALL_ITEMS) << "already in the game";
    EXPECT_TRUE(party.maren->HasSeenNotice(u"were returned to you"));

    party.Reconnect(party.oda);
    party.DropEverything(party.oda);
    party.Leave(party.oda);
    party.game.isPlayerExpected = nullptr;
    party.game.Tick(50);  // removes the instance
    party.EnterMap(party.oda, TOWN);
    EXPECT_EQ(party.CountGoldAndBread(party.oda), ALL_ITEMS);
    party.DropEverything(party.oda);
    party.Leave(party.oda);
    party.EnterMap(party.oda, WILDS);
    EXPECT_EQ(party.CountGoldAndBread(party.oda), NOTHING) << "items in towns are for others";

    PartyOfTwo otherParty;
    otherParty.DropEverything(otherParty.maren);
    otherParty.Leave(otherParty.maren);
    GameRenameDropOwner(otherParty.game, u"Maren Tal", u"Maren Quill");
    otherParty.savedCharacters[0].name = u"Maren Quill";
    otherParty.Leave(otherParty.oda);
    otherParty.EnterMap(otherParty.maren, TOWN);
    EXPECT_EQ(otherParty.CountGoldAndBread(otherParty.maren), ALL_ITEMS) << "after a rename";
}

// The camp allows larger parties than towns.
TEST(ServerParties, ReturnTogetherFromMissions) {
    for (const bool isOdaFirst : {true, false}) {
        PartyOfTwo party;
        party.Leave(party.oda);
        party.savedCharacters[1].saveData["heroes"] = {'A' + HERO, 'A' + OTHER_HERO, 'A' + 3};
        party.Reconnect(party.oda);
        party.ExpectTogether();
        EXPECT_EQ(party.maren->GetParty().Size(), 5u);
        party.game.Run([&] { GamePartyTravel(party.maren->GetParty(), GameMakeTravelRequest(TOWN)); });
        auto &first = isOdaFirst ? party.oda : party.maren, &second = isOdaFirst ? party.maren : party.oda;
        for (auto * partyMember : {&first, &second})
            party.Leave(*partyMember), party.EnterMap(*partyMember, TOWN);
        party.ExpectTogether();
        for (auto * partyMember : {&first, &second}) {
            party.Leave(*partyMember), party.Reconnect(*partyMember);
            party.ExpectTogether();
        }
        for (auto * partyMember : {&first, &second})
            party.Leave(*partyMember);  // both are disconnected at the same time
        for (auto * partyMember : {&first, &second}) party.Reconnect(*partyMember);
        party.ExpectTogether();
    }
}

// The party travels on while a member is still on the way to its last destination. The member's client returns with the old
// ticket, even after the arrival if it has lost the connection before it heard of that.
TEST(ServerParties, SendLateMembersToNewInstance) {
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    std::unique_ptr<TestPartyMember> leader, member;
    MissionTravelMsg firstTravel = {};
    peer.Run([&] {
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        const GameInstanceKey town = {TOWN, TERRITORY_EUROPE, 1, 0};
        leader = EnterMap(peer.Game(), {.name = u"Maren Tal", .lastInstanceKey = town}, TOWN);
        member = EnterMap(peer.Game(), {.name = u"Oda Fen", .lastInstanceKey = town}, TOWN);
        for (TestPartyMember * partyMember : {leader.get(), member.get()})
            partyMember->player.peer = &peer, partyMember->player.account = &account;
        member->Join(*leader);
        TravelWithParty(peer.Game(), leader->GetParty(), WILDS);
        firstTravel = member->GetReceived<MissionTravelMsg>().at(0);
        const GameInstanceKey moor = GameFindDepartedGroup(peer.Game(), leader->character)->instanceKey;
        leader->Leave();
        leader->player.account = &account;
        peer.Game().Enter(&leader->player, leader->character.lastInstanceKey = moor);
        leader->FinishLoading();
        TravelWithParty(peer.Game(), leader->GetParty(), OUTPOST);
        member->Leave();
    });
    for (u32 attempt = 0; attempt < 2; ++attempt) {
        TestClient game(peer, MSG_PROTOCOL_GAME);
        const auto nextTravel = game.Request<MissionTravelMsg>(
            GameEnterRequest{.tokenA = firstTravel.tokenA, .tokenB = firstTravel.tokenB});
        EXPECT_EQ(nextTravel.result, NET_SUCCESS);
        EXPECT_EQ(nextTravel.map, OUTPOST);
        const auto arrival = game.Request<MissionInstanceMsg>(
            GameEnterRequest{.tokenA = nextTravel.tokenA, .tokenB = nextTravel.tokenB});
        EXPECT_EQ(arrival.map, OUTPOST);
    }
    EXPECT_TRUE(TestUntil([&] {
        bool isPlaying = false;
        peer.Run([&] { isPlaying = peer.IsPlaying(member->character); });
        return !isPlaying;
    }));
    peer.Run([&] { leader.reset(), member.reset(); });
}

TEST(ServerParties, EnterExplorableAreasComplete) {
    constexpr u32 CAMP = 60;
    PeerGame game;
    GameCharacter savedCharacter = MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO, 3});
    savedCharacter.saveData["henchmen"] = "0123";
    EXPECT_EQ(EnterMap(game, savedCharacter, CAMP)->GetParty().Size(), 8u);
    const auto leader = EnterMap(game, savedCharacter, WILDS, CAMP),
               other = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    EXPECT_EQ(leader->GetParty().Size(), 8u);
    other->Send(PartyInviteAgent{.agent = leader->GetParty().henchmen.at(0).agentId});
    EXPECT_EQ(other->GetParty().Size(), 1u) << "is in another party";
}

TEST(ServerParties, KeepMoraleAfterLostConnections) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto player = EnterMap(game, {.name = u"Maren Tal"}, WILDS);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    const auto getMorale = [&] { return GameGetMorale(*player->player.instance, player->player.agentId); };
    game.Run([&] { GameKill(*player->player.instance, *GameFindPlayerAgent(player->player)); });
    const u32 loweredMorale = getMorale();
    EXPECT_LT(loweredMorale, MORALE_NEUTRAL);
    player = EnterMap(game, player->Leave(), WILDS, WILDS);
    EXPECT_EQ(getMorale(), loweredMorale);
    player = EnterMap(game, player->Leave(), TOWN, WILDS);
    EXPECT_EQ(getMorale(), MORALE_NEUTRAL);
}

TEST(ServerParties, AreNeverLedByBots) {
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    GameBot stranger;
    game.Run([&] { GameAddBot(*leader->player.instance, stranger, u"Asha Reed", 0); });
    GamePartyMerge(*GameGetParty(stranger.player), leader->GetParty());
    member->Join(*leader);
    leader.reset();
    EXPECT_EQ(member->GetPartyPlayers(), Players{&member->player});
    game.Leave(&stranger.player);
}

TEST(ServerParties, StrangersLeaveGroupsAlone) {
    constexpr u32 INVITE_DELAY_MS = 22000;
    PeerGame game;
    const auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    PassTime(game, INVITE_DELAY_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    const u32 strangersPartyId = guest->GetReceived<PartyInviteMsg>()[0].party;
    game.Run([] { EXPECT_EQ(GameFindBotName(u"corrie vane"), u"Corrie Vane") << "ignoring is possible"; });
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    const PartyInviteMsg lastInvite = guest->GetReceived<PartyInviteMsg>().back();
    EXPECT_EQ(lastInvite.party, strangersPartyId);
    EXPECT_TRUE(lastInvite.isRemoved) << "the friend joins, too";
    EXPECT_TRUE(guest->HasSeenNotice(u"Maren Tal invites you"));
}

TEST(ServerParties, StrangersAnnounceThatTheyStay) {
    constexpr u32 INVITE_DELAY_MS = 22000;
    PeerGame game;
    const auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    PassTime(game, INVITE_DELAY_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    const auto takeLines = [&] {
        const auto lines = guest->GetReceived<ChatPlayerMsg>();
        guest->ClearReceived();
        return lines;
    };
    guest->Send(PartyAcceptInvite{.party = guest->GetReceived<PartyInviteMsg>()[0].party});
    const auto greeting = takeLines();
    TravelWithParty(game, guest->GetParty(), WILDS);
    const auto farewell = takeLines();
    ASSERT_TRUE(greeting.size() == 1 && farewell.size() == 1);
    for (const auto & line : {greeting[0], farewell[0]})
        EXPECT_NE(std::u16string_view(line.text).find(u"expected elsewhere"), std::u16string_view::npos);
}

// Once per session, and never again after the player has declined.
TEST(ServerParties, StrangersDoNotRepeatInvitations) {
    constexpr u32 INVITE_DELAY_MS = 22000;
    GameCharacter savedCharacter = {.name = u"Oda Fen"};
    for (const char * const session : {"no answer", "declines", "has declined"}) {
        PeerGame game;
        auto guest = EnterMap(game, savedCharacter, TOWN);
        PassTime(game, INVITE_DELAY_MS);
        const auto invites = guest->GetReceived<PartyInviteMsg>();
        ASSERT_EQ(invites.empty(), session == std::string("has declined")) << session;
        if (session == std::string("declines")) guest->Send(PartyDeclineInvite{.party = invites[0].party});
        guest = EnterMap(game, guest->Leave(), TOWN);
        PassTime(game, INVITE_DELAY_MS);
        EXPECT_TRUE(guest->GetReceived<PartyInviteMsg>().empty()) << session;
        savedCharacter = guest->Leave();
    }
}

TEST(ServerParties, StrangersInviteLonePlayersOnly) {
    constexpr u32 INVITE_DELAY_MS = 22000;
    PeerGame game;
    game.Run([] { EXPECT_EQ(GameFindBotName(u"bertil oake"), u"Bertil Oake") << "in all towns"; });
    const auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    PassTime(game, INVITE_DELAY_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    guest->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*guest->player.instance)[0]});
    EXPECT_TRUE(guest->GetReceived<PartyInviteMsg>().back().isRemoved) << "joining would separate them";

    const auto traveller = EnterMap(game, {.name = u"Tilda Roe"}, OUTPOST);
    PassTime(game, 3 * 60000);
    EXPECT_TRUE(traveller->GetReceived<PartyInviteMsg>().empty()) << "longer delay in other towns";
    PassTime(game, 2 * 60000);
    EXPECT_EQ(traveller->GetReceived<PartyInviteMsg>().size(), 1u);
}

// Listings and requests of a party end with it.
TEST(ServerParties, ListingsEndAlthoughBotsStay) {
    for (const bool leavesGame : {false, true}) {
        PeerGame game;
        const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
                   other = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
        GameBot bot;
        game.Run([&] { GameAddBot(*leader->player.instance, bot, u"Asha Reed", 0); });
        GamePartyMerge(*GameGetParty(bot.player), leader->GetParty());
        leader->Send(PartyPostListing{.category = 1});
        other->Send(PartyInvitePlayer{.player = leader->player.id});
        const u32 partyId = leader->GetParty().id;
        if (leavesGame) {
            leader->Leave();
            ASSERT_EQ(other->GetReceived<PartyListingRemovedMsg>().size(), 1u);
            EXPECT_EQ(other->GetReceived<PartyListingRemovedMsg>()[0].listing, partyId);
            EXPECT_TRUE(other->GetReceived<PartyInviteMsg>().back().isRemoved);
        } else {
            leader->Send(PartyLeave{});
            EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player});
            leader->Send(PartyAcceptInvite{.party = other->GetParty().id});
            EXPECT_EQ(leader->GetPartyPlayers(), (Players{&other->player, &leader->player}));
        }
        game.Leave(&bot.player);
    }
}

TEST(ServerParties, IgnoredPlayersCannotInvite) {
    constexpr u32 INVITE_DELAY_MS = 22000;
    PeerGame game;
    PeerAccount account;  // new accounts ignore one bot
    const auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    guest->player.account = &account;
    PassTime(game, INVITE_DELAY_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    const auto ignored = EnterMap(game, {.name = u"Loud Larkin"}, TOWN);
    ignored->Send(PartyInvitePlayer{.player = guest->player.id});
    EXPECT_FALSE(guest->HasSeenNotice(u"Loud Larkin"));
    EXPECT_FALSE(guest->GetReceived<PartyInviteMsg>().back().isRemoved) << "others can still invite";
    guest->Say(u"\"loud larkin,Are you coming?");
    EXPECT_TRUE(guest->HasSeenNotice(u"You are ignoring Loud Larkin"));
    ignored->Join(*guest);
    ignored->Say(u"#Follow me!");
    game.Run([&] { GamePartyShowOnCompass(ignored->player, ignored->player.agentId); });
    ignored->Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = ignored->player.agentId});
    EXPECT_EQ(guest->GetReceived<ChatAgentMsg>().size() + guest->GetReceived<MapPingMsg>().size(), 0u);
    ignored->Send(TradeRequest{.agent = guest->player.agentId});
    const auto third = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);
    guest->Send(TradeRequest{.agent = third->player.agentId});
    guest->Send(TradeSubmit{.gold = 5});
    third->Send(TradeSubmit{});
    PassTime(game, 1500);
    for (TestPartyMember * trader : {guest.get(), third.get()}) trader->Send(TradeAccept{});
    const u32 gold = GameGetInventory(guest->player).gold;
    PassTime(game, 1000);
    EXPECT_EQ(GameGetInventory(guest->player).gold, gold - 5) << "new trades are possible";
    guest->player.account = nullptr;
}

// Otherwise the player could only rejoin the party in towns.
TEST(ServerParties, KeepSlotAfterLogoutInExplorableArea) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, WILDS);
    auto member = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    member->Join(*leader);
    member->Send(MissionLeave{});
    for (const bool isLate : {false, true}) {
        const GameCharacter savedCharacter = member->Leave();
        if (isLate) leader->GetParty().partyGroup->members[1].leftTime = 1;
        member = EnterMap(game, savedCharacter, WILDS, WILDS);
        EXPECT_EQ(member->GetPartyPlayers().size(), isLate ? 1u : 2u);
    }
}

TEST(ServerParties, KeepLeaderWhileLoading) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    member->Join(*leader);
    leader->Leave();
    EXPECT_EQ(member->GetPartyPlayers()[0], &member->player);
    leader->Enter(TOWN, TOWN);
    EXPECT_EQ(member->GetPartyPlayers()[0], &leader->player);
}

// The remaining members could not even see that hard mode is selected.
TEST(ServerParties, KeepHardModeOnlyWithSuitableLeader) {
    constexpr u32 MAX_EXPERIENCE = 10000000;
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, OUTPOST);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, OUTPOST);
    game.Run([&] { GameGainExperience(leader->player, MAX_EXPERIENCE); });
    member->Join(*leader);
    leader->Send(PartyPostListing{.category = 1});
    leader->Send(PartySetMode{.isOn = 1});
    EXPECT_EQ(member->GetReceived<PartyListingMsg>().back().listing.flags, u32{PARTY_LISTING_HARD});
    EXPECT_TRUE(member->GetParty().state & PARTY_IS_HARD_MODE);
    const GameCharacter savedLeader = leader->Leave();
    EXPECT_FALSE(member->GetParty().state & PARTY_IS_HARD_MODE) << "could not deselect hard mode";
    leader = EnterMap(game, savedLeader, OUTPOST, OUTPOST);
    EXPECT_TRUE(member->GetParty().state & PARTY_IS_HARD_MODE) << "has returned";
    leader->Send(PartyLeave{});
    EXPECT_FALSE(member->GetParty().state & PARTY_IS_HARD_MODE);

    const auto townPlayer = EnterMap(game, leader->character, TOWN);
    townPlayer->Send(PartySetMode{.isOn = 1});
    townPlayer->Send(PartyPostListing{.category = 3});
    EXPECT_EQ(townPlayer->GetReceived<PartyListingMsg>().back().listing.flags, 0u) << "no hard mode in towns";
}

TEST(ServerParties, ShowTargetsOnCompass) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               stranger = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);
    member->Join(*leader);
    const auto & agents = GameGetWorld(*leader->player.instance).agents;
    const auto chest = std::ranges::find_if(
        agents, [](const auto & entry) { return entry.second.type == GAME_AGENT_GADGET; });
    ASSERT_NE(chest, agents.end());
    for (const u8 isCalled : {0, 1}) leader->Send(CharUseGadget{.agent = chest->first, .isCalled = isCalled});
    EXPECT_EQ(member->GetReceived<MapPingMsg>().size(), 1u);
    EXPECT_TRUE(stranger->GetReceived<MapPingMsg>().empty());
}

TEST(ServerParties, InvitationsAreShownAndRemoved) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    for (const u32 henchman : GameGetAvailableHenchmen(*guest->player.instance))
        guest->Send(PartyInviteAgent{.agent = henchman});
    ASSERT_GT(guest->GetParty().Size(), 3u);
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    EXPECT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u) << "henchmen stay in town";
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    EXPECT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 2u) << "first invitation may have been ignored";
    for (TestPartyMember * partyMember : {leader.get(), guest.get()}) partyMember->ClearReceived();
    leader->Send(PartyCancelInvite{.party = guest->GetParty().id});
    for (TestPartyMember * partyMember : {leader.get(), guest.get()}) {
        const auto removals = partyMember->GetReceived<PartyRemovedMsg>();
        ASSERT_EQ(removals.size(), 1u);
        EXPECT_NE(removals[0].party, partyMember->GetParty().id);
    }

    const auto member =
        EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);  // not the player who sent the invitation
    member->Join(*leader);
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    const u32 partyId = leader->GetParty().id;
    leader->Send(PartyKickPlayer{.player = member->player.id});
    EXPECT_TRUE(member->HasSeenNotice(u"Maren Tal has removed you"));
    member->Join(*leader);
    leader->Leave();
    guest->Send(PartyAcceptInvite{.party = partyId});
    EXPECT_EQ(guest->GetPartyPlayers(), Players{&guest->player});
}

TEST(ServerParties, ReportDeclinesAndLocateInvitees) {
    constexpr u32 BOT_DELAY_MS = 12000;
    PeerGame game;
    const auto capitalPlayer = EnterMap(game, {.name = u"Hedda Quill"}, CAPITAL),
               leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (const char16_t * name : {u"Oda Fen", u"Josk Tarrow"}) {
        const auto guest = EnterMap(game, {.name = name}, TOWN);
        leader->Send(PartyInvitePlayer{.player = guest->player.id});
        guest->Send(PartyDeclineInvite{.party = leader->GetParty().id});
        EXPECT_TRUE(leader->HasSeenNotice(name));
    }
    PassTime(game, BOT_DELAY_MS);
    const auto invite = [&](TestPartyMember & teammate, const char16_t * name) {
        PartyInviteByName request = {};
        GameCopyText(request.name, name);
        teammate.Send(request);
        PassTime(game, 2000);
    };
    invite(*leader, u"kestrin");
    EXPECT_EQ(leader->GetParty().henchmen.size(), 1u) << "same instance";
    invite(*leader, u"Corrie Vane");
    EXPECT_TRUE(leader->HasSeenNotice(u"Corrie Vane has declined."));
    for (TestPartyMember * teammate : {capitalPlayer.get(), leader.get()}) {
        invite(*teammate, u"Wren Hallow");
        EXPECT_EQ(teammate->GetPartyPlayers().size(), 2u) << "strangers differ between towns";
    }
    leader->Say(u"\"wren hallow,hello");
    ASSERT_FALSE(leader->GetReceived<ChatNamedMsg>().empty()) << "like an offline player";
    EXPECT_EQ(std::u16string_view(leader->GetReceived<ChatNamedMsg>().back().name), u"Wren Hallow");
    leader->Say(u"\"tova the younger,hello");  // a bot of the guild
    EXPECT_EQ(std::u16string_view(leader->GetReceived<ChatNamedMsg>().back().name), u"Tova the Younger");
    invite(*leader, u"kestrin");
    EXPECT_EQ(leader->GetParty().henchmen.size(), 1u);
    const auto guest = EnterMap(game, {.name = u"Asha Reed"}, TOWN);
    ChatSay say = {};
    GameCopyText(say.text, u"/invite Asha Reed");
    leader->Send(say);
    EXPECT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    guest->Leave();
    game.Enter(&guest->player, {.map = TOWN, .territory = TERRITORY_INTERNATIONAL});
    guest->FinishLoading();
    leader->Send(say);
    EXPECT_TRUE(leader->HasSeenNotice(u"Asha Reed is in the international district"));
    guest->Leave();
    game.Enter(&guest->player, {.map = TOWN, .district = 2});
    guest->FinishLoading();
    leader->Send(say);
    EXPECT_TRUE(leader->HasSeenNotice(u"Asha Reed is in District 2"));
    invite(*leader, u"Asha Read");
    ASSERT_FALSE(leader->GetReceived<PartyRefusedMsg>().empty());
    EXPECT_NE(std::u16string_view(leader->GetReceived<PartyRefusedMsg>().back().text).find(u"Asha Read"),
              std::u16string_view::npos)
        << "reason is shown";
    for (TestPartyMember * partyMember : {leader.get(), guest.get()})
        partyMember->Leave(), partyMember->ClearReceived(), partyMember->Enter(WILDS, TOWN),
            partyMember->FinishLoading();
    leader->Send(say);
    EXPECT_TRUE(guest->GetReceived<PartyInviteMsg>().empty()) << "client cannot accept it there";
}

TEST(ServerParties, MergingRemovesInvitations) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    guest->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*guest->player.instance)[0]});
    leader->Send(PartyPostListing{.category = 1});
    guest->Send(PartyPostListing{.category = 1, .joinListing = leader->GetParty().id});
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    leader->Send(PartySearchRequest{.listing = guest->GetParty().id});
    EXPECT_EQ(guest->GetPartyPlayers().size(), 2u);
    EXPECT_TRUE(guest->GetReceived<PartyInviteMsg>().back().isRemoved);
}

TEST(ServerParties, LeaderAnswersInvitations) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               first = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN),
               second = EnterMap(game, {.name = u"Hedda Quill"}, TOWN);
    member->Join(*leader);
    for (TestPartyMember * partyMember : {first.get(), second.get()})
        partyMember->Send(PartyInvitePlayer{.player = member->player.id});
    member->Send(PartyAcceptInvite{.party = second->GetParty().id});
    EXPECT_EQ(second->GetPartyPlayers().size(), 1u) << "only the leader can answer";
    leader->Send(PartyAcceptInvite{.party = second->GetParty().id});
    EXPECT_EQ(second->GetPartyPlayers(), (Players{&second->player, &leader->player, &member->player}));
    EXPECT_TRUE(first->GetReceived<PartyInviteMsg>().back().isRemoved) << "no longer waiting";
}

TEST(ServerParties, RemindUnreadyMembers) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, OUTPOST),
               member = EnterMap(game, {.name = u"Oda Fen"}, OUTPOST);
    member->Join(*leader);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(member->HasSeenNotice(u"Maren Tal is waiting for you"));
    member->ClearReceived();
    leader->Send(PartyEnterMap{});
    EXPECT_FALSE(member->HasSeenNotice(u"is waiting for you")) << "travels without the leader";
}

// Other parties can then no longer accept them.
TEST(ServerParties, JoinRequestsEndWhenLeaderLeaves) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               other = EnterMap(game, {.name = u"Hedda Quill"}, TOWN);
    member->Join(*leader);
    other->Send(PartyPostListing{.category = 1});
    leader->Send(PartyPostListing{.category = 1, .joinListing = other->GetParty().id});
    const u32 requestedId = member->GetParty().id;
    leader->Send(PartyLeave{});
    other->Send(PartySearchRequest{.listing = requestedId});
    EXPECT_EQ(member->GetPartyPlayers(), (Players{&member->player}));
}

TEST(ServerParties, HenchmenTravelToOtherTowns) {
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    leader->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*leader->player.instance)[0]});
    const GameCharacter savedLeader = leader->Leave();
    leader = EnterMap(game, savedLeader, TIDETURN, TOWN);
    GameInstance & instance = *leader->player.instance;
    ASSERT_EQ(leader->GetParty().henchmen.size(), 1u);
    const u32 travellingId = leader->GetParty().henchmen[0].agentId;
    ASSERT_TRUE(GameFindAgent(instance, travellingId));
    EXPECT_EQ(GameGetAvailableHenchmen(instance).size(), 4u) << "lives in another town";
    std::vector<u32> henchmanIds = GameGetAvailableHenchmen(instance), armedIds;
    henchmanIds.push_back(travellingId);
    for (const CharEquippedMsg & equipped : leader->GetReceived<CharEquippedMsg>())
        armedIds.push_back(equipped.agent);
    for (const u32 agentId : henchmanIds)
        EXPECT_EQ(std::ranges::count(armedIds, agentId) != 0,
                  !(GameFindAgent(instance, agentId)->status & CHAR_STATUS_SITTING))
            << "sitting henchmen show no weapon";
    leader->Send(PartyKickHenchman{.agent = travellingId});
    EXPECT_FALSE(GameFindAgent(instance, travellingId)) << "has returned to town";
}

TEST(ServerParties, HenchmenLeaveForPlayers) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               heroOwner = EnterMap(game, MakeCharacterWithHeroes(u"Hedda Quill", {1, 2, 3}), TOWN);
    for (const u32 henchman : GameGetAvailableHenchmen(*leader->player.instance))
        leader->Send(PartyInviteAgent{.agent = henchman});
    const u32 ownListing = leader->GetParty().id, fullSize = leader->GetParty().Size();
    for (const PartyListingMsg & msg : leader->GetReceived<PartyListingMsg>())
        if (std::u16string_view(msg.listing.leader) == u"Tilda Marrow")
            leader->Send(PartySearchRequest{.listing = msg.listing.id});
    PassTime(game, 3100);
    EXPECT_EQ(leader->GetParty().henchmen.size(), fullSize - 1) << "would stay in town";
    ASSERT_FALSE(leader->GetReceived<PartyRefusedMsg>().empty());
    EXPECT_NE(std::u16string_view(leader->GetReceived<PartyRefusedMsg>().back().text).find(u"Tilda Marrow"),
              std::u16string_view::npos);
    const auto requestToJoin = [&](TestPartyMember & teammate) {
        teammate.Send(PartyPostListing{.category = 1, .joinListing = ownListing});
        leader->Send(PartySearchRequest{.listing = teammate.GetParty().id});
        return leader->GetParty().players.size() * 10 + leader->GetParty().henchmen.size();
    };
    leader->Send(PartyPostListing{.category = 1});
    EXPECT_EQ(requestToJoin(*heroOwner), 10 + fullSize - 1) << "no henchman leaves without need";
    EXPECT_EQ(requestToJoin(*guest), 20 + fullSize - 2);
}

TEST(ServerParties, RepeatedListingGetsOneRequest) {
    constexpr u32 REQUEST_DELAY_MS = 5100;
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (const u32 category : {1, 2, 3}) {
        leader->Send(PartyPostListing{.category = category});
        PassTime(game, REQUEST_DELAY_MS);
    }
    EXPECT_EQ(leader->GetReceived<PartyListingRequestsMsg>().size(), 1u);
    leader->Send(PartySearchWithdraw{.listing = leader->GetReceived<PartyListingRequestsMsg>()[0].listing});
    leader->ClearReceived();
    leader->Send(PartyPostListing{.category = 1});
    PassTime(game, REQUEST_DELAY_MS);
    EXPECT_TRUE(leader->GetReceived<PartyListingRequestsMsg>().empty()) << "request was declined";
}

TEST(ServerParties, DeclinedSearchRequestIsReported) {
    constexpr u32 REPLY_DELAY_MS = 3000;
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    leader->Send(PartyPostListing{.category = 1});
    const u32 listing = leader->GetParty().id;
    guest->Send(PartyPostListing{.category = 1, .joinListing = listing});
    guest->Send(PartySearchWithdraw{.listing = listing});
    guest->Send(PartySearchRequest{.listing = listing});
    leader->Send(PartySearchWithdraw{.listing = guest->GetParty().id});
    EXPECT_FALSE(leader->HasSeenNotice(u"has declined")) << "request was withdrawn";
    EXPECT_TRUE(guest->HasSeenNotice(u"Maren Tal has declined."));
    for (const PartyListingMsg & msg : guest->GetReceived<PartyListingMsg>())
        if (std::u16string_view(msg.listing.leader) == u"Osric Plume")
            guest->Send(PartySearchRequest{.listing = msg.listing.id});
    PassTime(game, REPLY_DELAY_MS + 100);
    EXPECT_TRUE(guest->HasSeenNotice(u"Osric Plume has declined."));
}

// Requests survive all other changes, and belong to the party, not to a leader who has left.
TEST(ServerParties, SearchRequestsAreListed) {
    constexpr u32 LEVEL = 4;
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    GameCharacter newCharacter = {
        .name = u"Oda Fen",
        .appearance = CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_ASHREADER)};
    auto member = EnterMap(game, newCharacter, TOWN);
    member->Join(*leader);
    leader->Send(PartyPostListing{.category = 1});
    const u32 ownListing = leader->GetParty().id;
    EXPECT_EQ(member->GetReceived<PartyOwnListingMsg>().back().listing, ownListing);

    std::vector<std::unique_ptr<TestPartyMember>> guests;
    for (const char16_t * name : {u"Josk Tarrow", u"Hedda Quill"}) {
        guests.push_back(EnterMap(game, {.name = name}, TOWN));
        guests.back()->Send(PartyPostListing{.category = 1, .joinListing = ownListing});
    }
    leader->ClearReceived();
    leader->Send(HeroAdd{.hero = HERO});
    leader->Send(PartySearchRequest{.listing = guests[0]->GetParty().id});  // accepts the request
    EXPECT_EQ(leader->GetPartyPlayers().size(), 3u);
    EXPECT_TRUE(leader->GetReceived<PartyOwnListingMsg>().empty())
        << "client forgets requests after its own listing";
    const auto seesRequest = [&](TestPartyMember & teammate) {
        const auto requests = teammate.GetReceived<PartyListingRequestsMsg>();
        return !requests.empty() && requests.back().listing == guests[1]->GetParty().id &&
               requests.back().theyRequested;
    };
    EXPECT_TRUE(seesRequest(*guests[0])) << "now a member of the requested party";
    member = EnterMap(game, member->Leave(), TOWN, TOWN);
    EXPECT_TRUE(seesRequest(*member));

    ChatSay whisper = {};  // to a bot
    GameCopyText(whisper.text, u"\"hob larkin,How hard is it?");
    member->Send(whisper);
    ASSERT_EQ(member->GetReceived<ChatNamedMsg>().size(), 1u);
    EXPECT_EQ(std::u16string_view(member->GetReceived<ChatNamedMsg>()[0].name), u"Hob Larkin");

    guests[0]->Send(PartyLeave{});
    EXPECT_EQ(guests[0]->GetReceived<PartyOwnListingMsg>().back().listing, 0u);
    leader->Leave();
    const auto getLatestListing = [&] { return guests[1]->GetReceived<PartyListingMsg>().back().listing; };
    EXPECT_EQ(std::u16string_view(getLatestListing().leader), u"Oda Fen");
    EXPECT_EQ(getLatestListing().primary, PROFESSION_ASHREADER);
    member->Send(LearnSetSecondary{.agent = member->player.agentId, .profession = PROFESSION_LAMPBEARER});
    EXPECT_EQ(getLatestListing().secondary, PROFESSION_LAMPBEARER);
    game.Run([&] { GameGainExperience(member->player, CharLevelGetExperience(LEVEL)); });
    EXPECT_EQ(getLatestListing().leaderLevel, LEVEL);
    for (const u32 henchman : GameGetAvailableHenchmen(*member->player.instance))
        EXPECT_TRUE(std::ranges::any_of(member->GetReceived<CharUpdateMsg>(),
                                        [=](const CharUpdateMsg & update) {
                                            return update.agent == henchman &&
                                                   update.kind == CHAR_UPDATE_LEVEL && update.value == LEVEL;
                                        }))
            << "available henchmen have the viewer's level";
}

TEST(ServerParties, CalledSkillsNameTheTarget) {
    constexpr u32 LAMPLIGHT = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    const auto healer = EnterMap(game, {.name = u"Maren Tal"}, WILDS),
               other = EnterMap(game, {.name = u"Oda Fen"}, WILDS),
               stranger = EnterMap(game, {.name = u"Josk Tarrow"}, WILDS);
    healer->Say(u"#hello");
    EXPECT_TRUE(healer->HasSeenNotice(u"You are alone in your party"));
    healer->ClearReceived();
    other->Join(*healer);
    healer->Say(u"#hello");
    EXPECT_FALSE(healer->HasSeenNotice(u"You are alone in your party"));

    GameFindPlayerAgent(healer->player)->skillBar->SetSlot(0, LAMPLIGHT);
    healer->Send(SkillUse{
        .agent = healer->player.agentId, .skill = LAMPLIGHT, .target = other->player.agentId, .isCalled = 1});
    const auto received = other->GetReceived<ChatAgentMsg>();
    ASSERT_EQ(received.size(), 1u);
    EXPECT_EQ(received[0].agent, healer->player.agentId);
    EXPECT_NE(std::u16string_view(received[0].text).find(u"Oda Fen"), std::u16string_view::npos);
    EXPECT_TRUE(stranger->GetReceived<ChatAgentMsg>().empty());
}

TEST(ServerParties, FlagDisappearsWithItsLeader) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, WILDS);
    const auto member = EnterMap(game, MakeCharacterWithHeroes(u"Oda Fen", {HERO}), WILDS);
    member->Join(*leader);
    const u32 heroId = GameGetHeroAgentId(member->player, HERO);
    const auto hasFlag = [&] {
        return GameFindFollower(*member->player.instance, heroId)->partyFlagPosition.has_value();
    };
    leader->Send(MapPartyFlag{.point = {100, -7000}});
    EXPECT_TRUE(hasFlag());
    EXPECT_EQ(member->GetReceived<MapFlagMsg>().back().point.x, 100);
    member->Send(PartyLeave{});
    EXPECT_FALSE(hasFlag());
    EXPECT_TRUE(std::isinf(member->GetReceived<MapFlagMsg>().back().point.x));
    EXPECT_TRUE(std::isinf(leader->GetReceived<MapFlagMsg>().back().point.x)) << "no companions left";
    leader->Send(MapPartyFlag{.point = {200, -7000}});
    member->Join(*leader);
    EXPECT_TRUE(hasFlag()) << "flag is already set";
    EXPECT_EQ(member->GetReceived<MapFlagMsg>().back().point.x, 200);
    leader.reset();
    EXPECT_FALSE(hasFlag());
    EXPECT_TRUE(std::isinf(member->GetReceived<MapFlagMsg>().back().point.x));
}

TEST(ServerParties, RespawnRemovesFlags) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO}), WILDS);
    GameInstance & instance = *leader->player.instance;
    const u32 heroIds[] = {GameGetHeroAgentId(leader->player, HERO),
                           GameGetHeroAgentId(leader->player, OTHER_HERO)};
    const Coord2f start = GameGetPosition(instance, *GameFindPlayerAgent(leader->player)),
                  farPosition = {start.x, start.y + 1000};
    leader->Send(MapPartyFlag{.point = farPosition});
    leader->Send(MapHeroFlag{.agent = heroIds[0], .point = farPosition});
    game.Run([&] {
        for (const u32 agentId : {heroIds[0], heroIds[1], leader->player.agentId}) {
            GameTeleport(instance, *GameFindAgent(instance, agentId), {farPosition.x, farPosition.y});
            GameKill(instance, *GameFindAgent(instance, agentId));
        }
    });
    PassTime(game, 18000);
    for (const u32 heroId : heroIds) {
        EXPECT_FALSE(GameFindAgent(instance, heroId)->IsDead());
        EXPECT_LT(
            GameGetDistance(instance, *GameFindAgent(instance, heroId), *GameFindPlayerAgent(leader->player)),
            500);
    }
    std::map<u32, Coord2f> flags;  // as the client shows them
    for (const MapFlagMsg & msg : leader->GetReceived<MapFlagMsg>()) flags[msg.agent] = msg.point;
    EXPECT_EQ(flags.size(), 2u);
    for (const auto & [agent, point] : flags) EXPECT_TRUE(std::isinf(point.x)) << agent;
}

TEST(ServerParties, DistantCompanionAppearsNextToLeader) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO}), WILDS);
    GameInstance & instance = *leader->player.instance;
    GameTeleport(instance, *GameFindPlayerAgent(leader->player), {3000, -4000});
    PassTime(game, 100);
    const u32 memberIds[] = {leader->player.agentId, GameGetHeroAgentId(leader->player, HERO),
                             GameGetHeroAgentId(leader->player, OTHER_HERO)};
    for (const u32 agentId : memberIds)
        for (const u32 otherId : memberIds) {
            if (agentId >= otherId) continue;
            const f32 distance = GameGetDistance(instance, *GameFindAgent(instance, agentId),
                                                 *GameFindAgent(instance, otherId));
            EXPECT_GT(distance, 25) << agentId << ' ' << otherId;
            EXPECT_LT(distance, 500) << agentId << ' ' << otherId;
        }
}

TEST(ServerParties, RefusalNamesTheHero) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto owner = EnterMap(game, MakeCharacterWithHeroes(u"Maren Tal", {HERO}), WILDS);
    GameAgent & hero = *GameFindAgent(*owner->player.instance, GameGetHeroAgentId(owner->player, HERO));
    hero.energy = 0;
    const auto & slots = hero.skillBar->slots;
    const auto skill =
        std::ranges::find_if(slots, [](const auto & slot) { return ConstSkillGet(slot.skill).energy; });
    ASSERT_NE(skill, std::end(slots));
    owner->Send(HeroUseSkill{.agent = hero.id, .skill = skill->skill, .target = hero.id});
    const auto notices = owner->GetReceived<ChatNoticeMsg>();
    ASSERT_FALSE(notices.empty());
    const CodedChar * const expectedText =
        TextEncode(TextId{1864}, {{TEXT_CODED1, TextEncode(ConstHeroGet(HERO).nameText)},
                                  {TEXT_CODED2, TextEncode(TextId{27314})}});
    EXPECT_TRUE(TextIsSame(reinterpret_cast<const CodedChar *>(notices.back().text), expectedText));
}

TEST(ServerParties, HeroesKeepOrdersOnNextMap) {
    constexpr u32 RANK = 3;
    PeerGame game;
    auto owner = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (const u32 heroId : {HERO, OTHER_HERO}) owner->Send(HeroAdd{.hero = heroId});
    const auto sumRanks = [&](u32 heroId) {
        u32 sum = 0;
        for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
            sum += GameGetHeroAttributes(owner->player, heroId).GetRank(attribute);
        return sum;
    };
    EXPECT_GT(sumRanks(HERO), 0u) << "AI distributes the points";
    const u32 agentId = GameGetHeroAgentId(owner->player, HERO),
              primary = GameGetProfessions(owner->player, {GameCharRef::HERO, HERO}).primary,
              secondary = primary == PROFESSION_STORMCALLER ? PROFESSION_LAMPBEARER : PROFESSION_STORMCALLER;
    u32 attribute = 0;  // of the secondary profession
    while (ConstAttribGet(attribute).profession != secondary || ConstAttribGet(attribute).isPrimary)
        ++attribute;
    owner->Send(LearnSetSecondary{.agent = agentId, .profession = secondary});  // like a template
    owner->Send(AttribSetAll{.agent = agentId, .attributes = {1, {attribute}}, .baseLevels = {1, {RANK}}});
    EXPECT_EQ(sumRanks(HERO), RANK);
    owner->Send(AttribIncrease{.agent = agentId, .sequence = 7, .attribute = attribute});
    const AllAttribsMsg received = owner->GetReceived<AllAttribsMsg>().back();
    EXPECT_EQ(received.agent, agentId);
    EXPECT_EQ(received.sequence, 7u);
    EXPECT_EQ(received.availablePoints, received.totalPoints - 10);  // 1 + 2 + 3 + 4

    owner = EnterMap(game, owner->Leave(), WILDS, TOWN);
    EXPECT_EQ(sumRanks(HERO), RANK + 1);
    const GameAgent & hero = *GameFindAgent(*owner->player.instance, GameGetHeroAgentId(owner->player, HERO));
    EXPECT_EQ(GameGetAttributeRank(hero, attribute), RANK + 1) << "skills depend on it";
    EXPECT_EQ(GameGetProfessions(owner->player, {GameCharRef::HERO, HERO}).secondary, secondary);
    EXPECT_GT(sumRanks(OTHER_HERO), RANK + 1);

    owner->Send(
        AttribSetAll{.agent = hero.id, .attributes = {1, {attribute}}, .baseLevels = {1, {ATTRIB_MAX_BASE}}});
    const u32 lowLevelRanks = sumRanks(HERO);
    EXPECT_LT(lowLevelRanks, u32{ATTRIB_MAX_BASE}) << "not enough points yet";
    game.Run([&] { GameGainExperience(owner->player, 20000); });
    EXPECT_GT(sumRanks(HERO), lowLevelRanks);
    owner = EnterMap(game, owner->Leave(), TOWN, WILDS);
    game.Run([&] { GameGainExperience(owner->player, 200000); });
    EXPECT_EQ(sumRanks(HERO), u32{ATTRIB_MAX_BASE});
}

// All members reach the leader's instance, whatever their own district is.
TEST(ServerParties, TravelToTheSameInstance) {
    constexpr u32 GERMAN = 2;
    const TestFolder folder;
    Peer peer({.dataFolder = folder.Path(), .keyFolder = TestPeerKeyFolder()});
    peer.Advance(1);
    peer.Run([&] {
        PeerGame & game = peer.Game();
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        PeerCharacter & character = account.characters.front();
        const auto findDestination = [&](u32 fromMap, u32 toMap) {
            GameInstanceKey instanceKey;
            character.lastInstanceKey = {fromMap,
                                         fromMap == CAPITAL ? TERRITORY_INTERNATIONAL : TERRITORY_EUROPE, 1,
                                         fromMap == CAPITAL ? 0 : GERMAN};
            EXPECT_EQ(peer.FindDestination(account, character, GameMakeTravelRequest(toMap), &instanceKey),
                      NET_SUCCESS);
            return std::pair{instanceKey.territory, instanceKey.language};
        };
        character.saveData["district"] = "2 2";
        EXPECT_EQ(findDestination(WILDS, CAPITAL), (std::pair{i32{TERRITORY_INTERNATIONAL}, 0u}))
            << "shared district";
        EXPECT_EQ(findDestination(CAPITAL, WILDS), (std::pair{i32{TERRITORY_EUROPE}, GERMAN}))
            << "own district again";
        EXPECT_EQ(findDestination(TOWN, WILDS), (std::pair{i32{TERRITORY_EUROPE}, GERMAN}));

        const auto enterMap = [&](const char16_t * name, u32 homeMap, u32 map) {
            GameCharacter savedCharacter = {.name = name, .lastInstanceKey = {map, TERRITORY_EUROPE, 1, 0}};
            for (const char * const key : {SAVE_KEY_HOME_MAP, SAVE_KEY_LAST_TOWN})
                savedCharacter.saveData[key] = std::to_string(homeMap);
            auto teammate = EnterMap(game, savedCharacter, map);
            teammate->player.peer = &peer, teammate->player.account = &account;
            return teammate;
        };
        const auto leader = enterMap(u"Maren Tal", TOWN, GAME_GUILD_HALL_MAP),
                   member = enterMap(u"Oda Fen", OUTPOST, GAME_GUILD_HALL_MAP);
        member->Join(*leader);
        leader->character.saveData["district"] = "2 0", member->character.saveData["district"] = "2 2";
        leader->Send(PartyTravelBackRequest{});
        for (TestPartyMember * partyMember : {leader.get(), member.get()}) {
            const auto travels = partyMember->GetReceived<MissionTravelMsg>();
            ASSERT_EQ(travels.size(), 1u);
            EXPECT_EQ(travels[0].map, TOWN);
        }

        const auto first = enterMap(u"Asha Reed", TOWN, MAP_BREAKWATER);
        // Still loading the mission, which has already ended.
        TestPartyMember second(game, {.name = u"Tilda Moor"}, MAP_BREAKWATER);
        second.player.peer = &peer, second.player.account = &account;
        second.Join(*first);
        first->Send(PartyTravelBackRequest{});
        for (TestPartyMember * partyMember : {first.get(), &second})
            EXPECT_EQ(partyMember->GetReceived<MissionTravelMsg>().size(), 1u);

        const auto portalPlayer = enterMap(u"Sorrel Reed", OUTPOST, WILDS);
        const Coord2f portalPosition = GameGetMap(WILDS).portals[0].point;
        const auto teleportFromPortal = [&](f32 distance) {
            GameTeleport(*portalPlayer->player.instance, *GameFindPlayerAgent(portalPlayer->player),
                         {portalPosition.x, portalPosition.y + distance, 0});
        };
        teleportFromPortal(90);
        portalPlayer->Leave();
        portalPlayer->Enter(WILDS, WILDS);  // as if only the portal had a free position
        portalPlayer->player.account = &account;
        portalPlayer->FinishLoading();
        PassTime(game, 100);
        EXPECT_TRUE(portalPlayer->GetReceived<MissionTravelMsg>().empty());
        teleportFromPortal(200);
        PassTime(game, 100);
        teleportFromPortal(0);
        PassTime(game, 100);
        const auto travels = portalPlayer->GetReceived<MissionTravelMsg>();
        ASSERT_EQ(travels.size(), 1u);
        EXPECT_EQ(travels[0].map, OUTPOST);

        constexpr u32 TOURNAMENT_BATTLE = 4;  // the battle that registers for a tournament
        const auto fighter = enterMap(u"Asha Reed", TOWN, TIDETURN);
        for (const u32 heroId : {1, 2, 3}) fighter->Send(HeroAdd{.hero = heroId});
        GamePartySetState(fighter->GetParty(), PARTY_IS_LOCKED);
        fighter->Send(PartyStartBattle{.battle = TOURNAMENT_BATTLE});
        PassTime(game, 1000 * TOURNAMENT_WAIT_SECONDS - 1000);
        EXPECT_TRUE(fighter->GetReceived<MissionTravelMsg>().empty());
        PassTime(game, 2000);
        ASSERT_EQ(fighter->GetReceived<MissionTravelMsg>().size(), 1u);
        EXPECT_EQ(fighter->GetReceived<MissionTravelMsg>()[0].map, ARENA);

        const auto fighterInArena = enterMap(u"Josk Tarrow", TOWN, ARENA);
        PassTime(game, 500);
        fighterInArena->player.instance->states.Get<GameMatch>().isRunning = false;
        PassTime(game, 10500);
        EXPECT_EQ(fighterInArena->GetReceived<MissionTravelMsg>().size(), 1u);
        EXPECT_TRUE(fighterInArena->HasSeenNotice(u"0 to 0. You will return in a moment."));
    });
}

TEST(ServerParties, PartiesReuniteAfterTravel) {
    constexpr u32 TOWN = 5, WILDS = 6;
    PeerGame game;
    auto leader = std::make_unique<TestPlayer>(game, u"Maren Tal", TOWN),
         member = std::make_unique<TestPlayer>(game, u"Oda Fen", TOWN);
    GamePartyMerge(*GameGetParty(member->player), *GameGetParty(leader->player));
    const auto enterMap = [&](std::unique_ptr<TestPlayer> & partyMember, u32 map, u32 previousMap) {
        game.Leave(&partyMember->player);
        const GameCharacter savedCharacter = partyMember->character;
        partyMember =
            std::make_unique<TestPlayer>(game, savedCharacter.name.c_str(), map, savedCharacter, previousMap);
    };
    const auto expectPartySize = [&](usize count) {
        const GameParty & party = *GameGetParty(leader->player);
        EXPECT_EQ(party.players[0], &leader->player);
        EXPECT_EQ(party.players.size(), count);
    };
    TravelWithParty(game, *GameGetParty(leader->player), WILDS);
    enterMap(member, WILDS, TOWN);
    const u32 partyMessageCount = member->ownPartyMessageCount;
    enterMap(leader, WILDS, TOWN);
    expectPartySize(2);
    EXPECT_EQ(member->partyPlayerIds, (std::vector<u32>{leader->player.id, member->player.id}));
    EXPECT_EQ(member->ownPartyMessageCount, partyMessageCount) << "unchanged party";
    enterMap(leader, WILDS, WILDS);
    expectPartySize(2);
    enterMap(member, TOWN, WILDS);
    EXPECT_EQ(GameGetParty(member->player)->players.size(), 1u) << "has left alone";
    expectPartySize(1);
    TravelWithParty(game, *GameGetParty(leader->player), TOWN);
    EXPECT_EQ(GameFindDepartedGroup(game, leader->character)->instanceKey.map, TOWN);
    EXPECT_FALSE(GameFindDepartedGroup(game, member->character));
}

TEST(ServerParties, CalledValuesMatchTheBars) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const auto getCalledText = [&](f32 points) {
        GameAgent & playerAgent = client.GetAgent();
        playerAgent.health = points / static_cast<f32>(playerAgent.maxHealth);
        const auto received = CollectMessages<ChatAgentMsg>(game, client, [&] {
            client.Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = playerAgent.id});
        });
        return received.size() == 1 ? std::u16string(received[0].text) : u"";
    };
    EXPECT_EQ(getCalledText(62.6f), getCalledText(62));
    EXPECT_NE(getCalledText(62.6f), getCalledText(63));
    EXPECT_EQ(getCalledText(0.2f), getCalledText(1)) << "alive";
}

TEST(ServerParties, WeaponCallNamesBothItems) {
    PeerGame game;
    TestPlayer client(game, u"Maren Tal", 6);
    const GameItem spear = *GameGiveItem(client.player, {.def = GAME_ITEM_SPEAR});
    const GameItem shield = *GameGiveItem(client.player, {.def = GAME_ITEM_SHIELD});
    const auto getCalledText = [&](u32 mainHand, u32 offHand) {
        const auto received = CollectMessages<ChatAgentMsg>(
            game, client, [&] { client.Send(CallWeaponSet{.mainHand = mainHand, .offHand = offHand}); });
        return received.empty() ? u"" : std::u16string(received[0].text);
    };
    const auto containsName = [](const std::u16string & line, const GameItem & item) {
        return line.find(reinterpret_cast<const char16_t *>(GameGetItemName(item))) != line.npos;
    };
    const std::u16string bothText = getCalledText(spear.id, shield.id);
    EXPECT_TRUE(containsName(bothText, spear) && containsName(bothText, shield));
    EXPECT_TRUE(containsName(getCalledText(spear.id, 0), spear));
    EXPECT_EQ(getCalledText(1, 0), u"") << "item is not owned";
}
