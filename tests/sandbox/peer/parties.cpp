// Parties: their members, also while these are absent or travelling, and what parties do together. Heroes are here,
// too.
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcliattrib.h"
#include "qv/char/chclibuff.h"
#include "qv/char/chclicall.h"
#include "qv/char/chclistat.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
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
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamemap.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/server/peeraccount.h"
#include "testclient.h"
#include "testpartymember.h"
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
    TestPartyMember slow(game, {.name = u"Oda Fen"}, OUTPOST);
    slow.Join(*leader);
    EXPECT_EQ(leader->GetReceived<PartyPlayerMsg>().back().flags, 0u);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    const auto asked = leader->GetReceived<PartyFormationRefusedMsg>();
    ASSERT_EQ(asked.size(), 1u);
    EXPECT_NE(std::u16string(asked[0].text).find(u"Oda Fen"), std::u16string::npos);
    ChatSay line = {};
    GameCopyText(line.text, u"#Wait at the gate.");
    leader->Send(line);
    ASSERT_EQ(slow.GetReceived<ChatNamedMsg>().size(), 1u);
    EXPECT_EQ(std::u16string_view(slow.GetReceived<ChatNamedMsg>()[0].name), u"Maren Tal");
    slow.FinishLoading();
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

TEST(ServerParties, MeetEqualNumberOfOpponents) {
    constexpr u32 ANY_OPPONENT = 1, SIGNS_UP = 4;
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
                           isRefused(PartyStartBattle{.battle = SIGNS_UP}), isRefused(PartyEnterMap{})};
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
        GameCharacter kept = {.name = u"Maren Tal"};
        kept.saveData["experience"] = std::to_string(CharLevelGetExperience(level));
        const auto player = EnterMap(game, kept, ARENA);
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
        const auto look = std::ranges::find(classes, GameGetHeroClassId(heroId), &CharClassMsg::classId);
        ASSERT_NE(look, classes.end()) << heroId;
        EXPECT_EQ(look->profession, ConstHeroGet(heroId).profession);
    }
}

TEST(ServerParties, KeepPlaceOfDisconnectedMembers) {
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               third = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);
    const auto back = [&] { leader = EnterMap(game, leader->Leave(), TOWN, TOWN); };
    member->Join(*leader);
    GameCharacter kept = leader->Leave();
    third->Join(*member);
    leader = EnterMap(game, kept, TOWN, TOWN);
    EXPECT_EQ(leader->GetPartyPlayers(), (Players{&leader->player, &member->player, &third->player}))
        << "leads again";

    leader->Send(MissionLeave{});
    back();
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player}) << "had left permanently";
    EXPECT_EQ(member->GetPartyPlayers()[0], &member->player);

    auto friendOfHis = EnterMap(game, {.name = u"Tilda Moor"}, TOWN);
    friendOfHis->Join(*leader);
    kept = friendOfHis->Leave();
    leader->Send(MissionLeave{});
    const GameCharacter leaders = leader->Leave();
    friendOfHis = EnterMap(game, kept, TOWN, TOWN);
    friendOfHis->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(friendOfHis->GetReceived<PartyFormationRefusedMsg>().empty())
        << "he had, in spite of her lost connection";
    leader = EnterMap(game, leaders, TOWN, TOWN);
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player});

    leader->Join(*member);
    kept = leader->Leave();
    for (const u32 heroId : {HERO, OTHER_HERO}) GamePartyAddHero(member->player, heroId, 1000 + heroId, 1);
    leader = EnterMap(game, kept, TOWN, TOWN);
    EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player}) << "the place was taken";

    const auto previous = EnterMap(game, {.name = u"Hedda Quill"}, TOWN),
               heir = EnterMap(game, {.name = u"Sorrel Reed"}, TOWN);
    heir->Join(*previous);
    kept = previous->Leave();
    heir->GetParty().partyGroup->members[0].leftTime = 1;  // more than ten minutes ago
    const auto guest = EnterMap(game, kept, TOWN, TOWN);
    guest->Join(*heir);
    EXPECT_EQ(heir->GetPartyPlayers(), (Players{&heir->player, &guest->player}))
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
    const auto where = [&] {
        return GameGetPosition(*member->player.instance, *GameFindPlayerAgent(member->player));
    };
    const Coord2f start = where(), aside = {start.x + 500, start.y};
    game.Run([&] {
        GameTeleport(*member->player.instance, *GameFindPlayerAgent(member->player), {aside.x, aside.y, 0});
    });
    GameCharacter kept = member->Leave();
    kept.saveData["watches"] = "1", kept.saveData[SAVE_KEY_HOME_MAP] = std::to_string(TOWN);
    kept = EnterMap(game, kept, ARENA, TOWN)->Leave();
    kept.saveData.erase("watches");
    member = EnterMap(game, kept, TOWN, ARENA);
    EXPECT_EQ(member->GetPartyPlayers(), (Players{&leader->player, &member->player}));
    EXPECT_LT(std::hypot(where().x - aside.x, where().y - aside.y), 60) << "at the previous position";
}

namespace {

struct Friends {  // in an explorable area; instances exist as long as tickets would keep them
    static constexpr u32 BREADS = 12;  // of new characters

    Friends() {
        game.areMonstersPassive = true;
        game.isPlayerExpected = [](const GameInstanceKey &) { return true; };
        game.findOfflineCharacter = [this](const std::u16string & name) {
            const auto found = std::ranges::find(kept, name, &GameCharacter::name);
            return found == kept.end() ? nullptr : &*found;
        };
        maren->Join(*oda);
    }
    void Leave(std::unique_ptr<TestPartyMember> & who) { (who == maren ? kept[0] : kept[1]) = who->Leave(); }
    void EnterMap(std::unique_ptr<TestPartyMember> & who, u32 map) {
        GameCharacter & character = who == maren ? kept[0] : kept[1];
        const u32 from = std::exchange(character.lastInstanceKey.map, map);
        who = ::EnterMap(game, character, map, from);
    }
    void Reconnect(std::unique_ptr<TestPartyMember> &
                       who) {  // after a lost connection: to the party, or to the same instance
        const GameCharacter & character = who == maren ? kept[0] : kept[1];
        const GamePartyGroup * const call = GameFindDepartedGroup(game, character);
        EnterMap(who, call ? call->instanceKey.map : character.lastInstanceKey.map);
    }
    void TravelTo(std::unique_ptr<TestPartyMember> & who, u32 map, bool isParty) {
        if (isParty) game.Run([&] { GamePartyTravel(who->GetParty(), GameMakeTravelRequest(map)); });
        Leave(who);
        EnterMap(who, map);
    }
    std::pair<u32, u32>
    CountGoldAndBread(const std::unique_ptr<TestPartyMember> & who) const {  // gold and bread
        const GameInventory & inventory = GameGetInventory(who->player);
        const auto bread = std::ranges::find(inventory.items, GAME_ITEM_BREAD, &GameItem::def);
        return {inventory.gold, bread == inventory.items.end() ? 0 : bread->quantity};
    }
    void DropEverything(const std::unique_ptr<TestPartyMember> & who) {
        const GameInventory & inventory = GameGetInventory(who->player);
        const auto bread = std::ranges::find(inventory.items, GAME_ITEM_BREAD, &GameItem::def);
        who->Send(ItemDrop{.item = bread->id, .quantity = bread->quantity});
        who->Send(ItemDropGold{.gold = inventory.gold});
        EXPECT_EQ(CountGoldAndBread(who), std::pair(0u, 0u));
    }
    void ExpectTogether() {
        EXPECT_EQ(&maren->GetParty(), &oda->GetParty());
        EXPECT_EQ(maren->GetPartyPlayers().size(), 2u);
    }

    PeerGame game;
    std::vector<GameCharacter> kept = {{.name = u"Maren Tal", .lastInstanceKey = {.map = WILDS}},
                                       {.name = u"Oda Fen", .lastInstanceKey = {.map = WILDS}}};
    std::unique_ptr<TestPartyMember> maren = ::EnterMap(game, kept[0], WILDS),
                                     oda = ::EnterMap(game, kept[1], WILDS);
};

}  // namespace

// A disconnected player finds the party wherever it has gone, and gets back all dropped items.
TEST(ServerParties, KeepMembersAndItemsWhileTravelling) {
    constexpr std::pair<u32, u32> ALL = {1250, Friends::BREADS};
    for (const bool isByGate : {true, false})  // otherwise by the world map, which only moves a lone player
        for (const bool leads : {true, false}) {
            Friends friends;
            auto &traveller = leads ? friends.oda : friends.maren,
                 &disconnected = leads ? friends.maren : friends.oda;
            for (const auto * partyMember : {&traveller, &disconnected}) friends.DropEverything(*partyMember);
            friends.Leave(disconnected);
            friends.TravelTo(traveller, TOWN, isByGate);
            EXPECT_EQ(friends.CountGoldAndBread(traveller), ALL);
            friends.Reconnect(disconnected);
            friends.ExpectTogether();
            EXPECT_EQ(friends.CountGoldAndBread(disconnected), ALL);
            friends.Leave(disconnected);
            friends.Reconnect(disconnected);
            EXPECT_EQ(disconnected->player.instance->key.map, TOWN) << "not to the explorable area";
            friends.TravelTo(traveller, OUTPOST, false);  // the party is in a town, which the player leaves
            friends.Leave(disconnected);
            EXPECT_FALSE(GameFindDepartedGroup(friends.game, disconnected->character))
                << "stays in the instance";
        }
}

// Dropped items stay for the remaining members.
TEST(ServerParties, GetDroppedItemsBackAfterLeaving) {
    constexpr std::pair<u32, u32> NOTHING = {0, 0}, ALL = {1250, Friends::BREADS};
    Friends friends;
    friends.DropEverything(friends.maren);
    friends.TravelTo(friends.maren, TOWN, false);
    EXPECT_EQ(friends.CountGoldAndBread(friends.maren), NOTHING);
    friends.oda->Send(MissionLeave{});
    friends.Leave(friends.oda);
    EXPECT_EQ(friends.CountGoldAndBread(friends.maren), ALL) << "already in the game";
    EXPECT_TRUE(friends.maren->HasSeenNotice(u"you get back"));

    friends.Reconnect(friends.oda);
    friends.DropEverything(friends.oda);
    friends.Leave(friends.oda);
    friends.game.isPlayerExpected = nullptr;
    friends.game.Tick(50);  // removes the instance
    friends.EnterMap(friends.oda, TOWN);
    EXPECT_EQ(friends.CountGoldAndBread(friends.oda), ALL);
    friends.DropEverything(friends.oda);
    friends.Leave(friends.oda);
    friends.EnterMap(friends.oda, WILDS);
    EXPECT_EQ(friends.CountGoldAndBread(friends.oda), NOTHING) << "items in towns are for others";

    Friends others;
    others.DropEverything(others.maren);
    others.Leave(others.maren);
    GameRenameDropOwner(others.game, u"Maren Tal", u"Maren Quill");
    others.kept[0].name = u"Maren Quill";
    others.Leave(others.oda);
    others.EnterMap(others.maren, TOWN);
    EXPECT_EQ(others.CountGoldAndBread(others.maren), ALL) << "after a rename";
}

// The camp allows larger parties than towns.
TEST(ServerParties, ReturnTogetherFromMissions) {
    for (const bool sheIsFirst : {true, false}) {
        Friends friends;
        friends.Leave(friends.oda);
        friends.kept[1].saveData["heroes"] = {'A' + HERO, 'A' + OTHER_HERO, 'A' + 3};
        friends.Reconnect(friends.oda);
        friends.ExpectTogether();
        EXPECT_EQ(friends.maren->GetParty().Size(), 5u);
        friends.game.Run([&] { GamePartyTravel(friends.maren->GetParty(), GameMakeTravelRequest(TOWN)); });
        auto &first = sheIsFirst ? friends.oda : friends.maren,
             &second = sheIsFirst ? friends.maren : friends.oda;
        for (auto * partyMember : {&first, &second})
            friends.Leave(*partyMember), friends.EnterMap(*partyMember, TOWN);
        friends.ExpectTogether();
        for (auto * partyMember : {&first, &second}) {
            friends.Leave(*partyMember), friends.Reconnect(*partyMember);
            friends.ExpectTogether();
        }
        for (auto * partyMember : {&first, &second})
            friends.Leave(*partyMember);  // both are disconnected at the same time
        for (auto * partyMember : {&first, &second}) friends.Reconnect(*partyMember);
        friends.ExpectTogether();
    }
}

// The party travels on while a member is still on the way to its last destination.
TEST(ServerParties, SendLateMembersToNewInstance) {
    Peer peer({.keyFolder = TestPeerKeyFolder()});
    std::unique_ptr<TestPartyMember> leader, member;
    MissionTravelMsg first = {};
    peer.Run([&] {
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        const GameInstanceKey town = {TOWN, TERRITORY_EUROPE, 1, 0};
        leader = EnterMap(peer.Game(), {.name = u"Maren Tal", .lastInstanceKey = town}, TOWN);
        member = EnterMap(peer.Game(), {.name = u"Oda Fen", .lastInstanceKey = town}, TOWN);
        for (TestPartyMember * partyMember : {leader.get(), member.get()})
            partyMember->player.peer = &peer, partyMember->player.account = &account;
        member->Join(*leader);
        TravelWithParty(peer.Game(), leader->GetParty(), WILDS);
        first = member->GetReceived<MissionTravelMsg>().at(0);
        const GameInstanceKey moor = GameFindDepartedGroup(peer.Game(), leader->character)->instanceKey;
        leader->Leave();
        leader->player.account = &account;
        peer.Game().Enter(&leader->player, leader->character.lastInstanceKey = moor);
        leader->FinishLoading();
        TravelWithParty(peer.Game(), leader->GetParty(), OUTPOST);
        member->Leave();
    });
    TestClient game(peer, MSG_PROTOCOL_GAME);
    const auto next =
        game.Request<MissionTravelMsg>(GameEnterRequest{.tokenA = first.tokenA, .tokenB = first.tokenB});
    EXPECT_EQ(next.result, NET_SUCCESS);
    EXPECT_EQ(next.map, OUTPOST);
    peer.Run([&] { leader.reset(), member.reset(); });
}

TEST(ServerParties, EnterExplorableAreasComplete) {
    constexpr u32 CAMP = 60;
    PeerGame game;
    GameCharacter kept = MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO, 3});
    kept.saveData["henchmen"] = "0123";
    EXPECT_EQ(EnterMap(game, kept, CAMP)->GetParty().Size(), 8u);
    const auto leader = EnterMap(game, kept, WILDS, CAMP),
               other = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    EXPECT_EQ(leader->GetParty().Size(), 8u);
    other->Send(PartyInviteAgent{.agent = leader->GetParty().henchmen.at(0).agentId});
    EXPECT_EQ(other->GetParty().Size(), 1u) << "is in another party";
}

TEST(ServerParties, ReuniteAfterLostConnections) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto player = EnterMap(game, {.name = u"Maren Tal"}, WILDS);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    const auto morale = [&] { return GameGetMorale(*player->player.instance, player->player.agentId); };
    game.Run([&] { GameKill(*player->player.instance, *GameFindPlayerAgent(player->player)); });
    const u32 fallen = morale();
    EXPECT_LT(fallen, MORALE_NEUTRAL);
    player = EnterMap(game, player->Leave(), WILDS, WILDS);
    EXPECT_EQ(morale(), fallen);
    player = EnterMap(game, player->Leave(), TOWN, WILDS);
    EXPECT_EQ(morale(), MORALE_NEUTRAL);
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
    constexpr u32 PATIENCE_MS = 22000;
    PeerGame game;
    auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    PassTime(game, PATIENCE_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    const u32 strangers = guest->GetReceived<PartyInviteMsg>()[0].party;
    game.Run([] { EXPECT_EQ(GameFindBotName(u"corrie vane"), u"Corrie Vane") << "ignoring is possible"; });
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    const PartyInviteMsg last = guest->GetReceived<PartyInviteMsg>().back();
    EXPECT_EQ(last.party, strangers);
    EXPECT_TRUE(last.isRemoved) << "the friend joins, too";
    EXPECT_TRUE(guest->HasSeenNotice(u"Maren Tal invites you"));

    guest = EnterMap(game, guest->Leave(), TOWN);
    PassTime(game, PATIENCE_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    guest->Send(PartyDeclineInvite{.party = strangers});
    guest = EnterMap(game, guest->Leave(), TOWN);
    PassTime(game, PATIENCE_MS);
    EXPECT_TRUE(guest->GetReceived<PartyInviteMsg>().empty()) << "has declined";
}

TEST(ServerParties, StrangersInviteLonePlayersOnly) {
    constexpr u32 PATIENCE_MS = 22000;
    PeerGame game;
    game.Run([] { EXPECT_EQ(GameFindBotName(u"bertil oake"), u"Bertil Oake") << "in all towns"; });
    const auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    PassTime(game, PATIENCE_MS);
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
TEST(ServerParties, ReturnItemsAlthoughBotsStay) {
    for (const bool goesAway : {false, true}) {
        PeerGame game;
        const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
                   other = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
        GameBot company;
        game.Run([&] { GameAddBot(*leader->player.instance, company, u"Asha Reed", 0); });
        GamePartyMerge(*GameGetParty(company.player), leader->GetParty());
        leader->Send(PartyPostListing{.category = 1});
        other->Send(PartyInvitePlayer{.player = leader->player.id});
        const u32 party = leader->GetParty().id;
        if (goesAway) {
            leader->Leave();
            ASSERT_EQ(other->GetReceived<PartyListingRemovedMsg>().size(), 1u);
            EXPECT_EQ(other->GetReceived<PartyListingRemovedMsg>()[0].listing, party);
            EXPECT_TRUE(other->GetReceived<PartyInviteMsg>().back().isRemoved);
        } else {
            leader->Send(PartyLeave{});
            EXPECT_EQ(leader->GetPartyPlayers(), Players{&leader->player});
            leader->Send(PartyAcceptInvite{.party = other->GetParty().id});
            EXPECT_EQ(leader->GetPartyPlayers(), (Players{&other->player, &leader->player}));
        }
        game.Leave(&company.player);
    }
}

TEST(ServerParties, IgnoredPlayersAreNotHeard) {
    constexpr u32 PATIENCE_MS = 22000;
    PeerGame game;
    PeerAccount account;  // new accounts ignore one bot
    const auto guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    guest->player.account = &account;
    PassTime(game, PATIENCE_MS);
    ASSERT_EQ(guest->GetReceived<PartyInviteMsg>().size(), 1u);
    const auto ignored = EnterMap(game, {.name = u"Loud Larkin"}, TOWN);
    ignored->Send(PartyInvitePlayer{.player = guest->player.id});
    EXPECT_FALSE(guest->HasSeenNotice(u"Loud Larkin"));
    EXPECT_FALSE(guest->GetReceived<PartyInviteMsg>().back().isRemoved) << "others can still invite";
    guest->Say(u"\"loud larkin,Are you coming?");
    EXPECT_TRUE(guest->HasSeenNotice(u"You ignore Loud Larkin"));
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
    for (TestPartyMember * side : {guest.get(), third.get()}) side->Send(TradeAccept{});
    const u32 gold = GameGetInventory(guest->player).gold;
    PassTime(game, 1000);
    EXPECT_EQ(GameGetInventory(guest->player).gold, gold - 5) << "new trades are possible";
    guest->player.account = nullptr;
}

// Otherwise the player could only rejoin the party in towns.
TEST(ServerParties, KeepPlaceAfterLogoutInExplorableArea) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, WILDS);
    auto member = EnterMap(game, {.name = u"Oda Fen"}, WILDS);
    member->Join(*leader);
    member->Send(MissionLeave{});
    for (const bool isLate : {false, true}) {
        const GameCharacter kept = member->Leave();
        if (isLate) leader->GetParty().partyGroup->members[1].leftTime = 1;
        member = EnterMap(game, kept, WILDS, WILDS);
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
    constexpr u32 MOST = 10000000;
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, OUTPOST);
    const auto member = EnterMap(game, {.name = u"Oda Fen"}, OUTPOST);
    game.Run([&] { GameGainExperience(leader->player, MOST); });
    member->Join(*leader);
    leader->Send(PartyPostListing{.category = 1});
    leader->Send(PartySetMode{.isOn = 1});
    EXPECT_EQ(member->GetReceived<PartyListingMsg>().back().listing.flags, u32{PARTY_LISTING_HARD});
    EXPECT_TRUE(member->GetParty().state & PARTY_IS_HARD_MODE);
    const GameCharacter kept = leader->Leave();
    EXPECT_FALSE(member->GetParty().state & PARTY_IS_HARD_MODE) << "could not deselect hard mode";
    leader = EnterMap(game, kept, OUTPOST, OUTPOST);
    EXPECT_TRUE(member->GetParty().state & PARTY_IS_HARD_MODE) << "has returned";
    leader->Send(PartyLeave{});
    EXPECT_FALSE(member->GetParty().state & PARTY_IS_HARD_MODE);

    const auto seller = EnterMap(game, leader->character, TOWN);
    seller->Send(PartySetMode{.isOn = 1});
    seller->Send(PartyPostListing{.category = 3});
    EXPECT_EQ(seller->GetReceived<PartyListingMsg>().back().listing.flags, 0u) << "no hard mode in towns";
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
        const auto ends = partyMember->GetReceived<PartyRemovedMsg>();
        ASSERT_EQ(ends.size(), 1u);
        EXPECT_NE(ends[0].party, partyMember->GetParty().id);
    }

    const auto member = EnterMap(game, {.name = u"Josk Tarrow"}, TOWN);  // not the one who has invited
    member->Join(*leader);
    leader->Send(PartyInvitePlayer{.player = guest->player.id});
    const u32 party = leader->GetParty().id;
    leader->Send(PartyKickPlayer{.player = member->player.id});
    EXPECT_TRUE(member->HasSeenNotice(u"Maren Tal has removed you"));
    member->Join(*leader);
    leader->Leave();
    guest->Send(PartyAcceptInvite{.party = party});
    EXPECT_EQ(guest->GetPartyPlayers(), Players{&guest->player});
}

TEST(ServerParties, ReportDeclinesAndLocateInvitees) {
    constexpr u32 PATIENCE_MS = 12000;
    PeerGame game;
    const auto elsewhere = EnterMap(game, {.name = u"Hedda Quill"}, CAPITAL),
               leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (const char16_t * name : {u"Oda Fen", u"Josk Tarrow"}) {
        const auto guest = EnterMap(game, {.name = name}, TOWN);
        leader->Send(PartyInvitePlayer{.player = guest->player.id});
        guest->Send(PartyDeclineInvite{.party = leader->GetParty().id});
        EXPECT_TRUE(leader->HasSeenNotice(name));
    }
    PassTime(game, PATIENCE_MS);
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
    for (TestPartyMember * teammate : {elsewhere.get(), leader.get()}) {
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

// Requests of a listing end when its leader leaves the party.
TEST(ServerParties, DeadTargetsAreNoLongerCalled) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               member = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               other = EnterMap(game, {.name = u"Hedda Quill"}, TOWN);
    member->Join(*leader);
    other->Send(PartyPostListing{.category = 1});
    leader->Send(PartyPostListing{.category = 1, .joinListing = other->GetParty().id});
    const u32 asked = member->GetParty().id;
    leader->Send(PartyLeave{});
    other->Send(PartySearchRequest{.listing = asked});
    EXPECT_EQ(member->GetPartyPlayers(), (Players{&member->player}));
}

TEST(ServerParties, HenchmenTravelToOtherTowns) {
    PeerGame game;
    auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    leader->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*leader->player.instance)[0]});
    const GameCharacter kept = leader->Leave();
    leader = EnterMap(game, kept, TIDETURN, TOWN);
    GameInstance & instance = *leader->player.instance;
    ASSERT_EQ(leader->GetParty().henchmen.size(), 1u);
    const u32 guest = leader->GetParty().henchmen[0].agentId;
    ASSERT_TRUE(GameFindAgent(instance, guest));
    EXPECT_EQ(GameGetAvailableHenchmen(instance).size(), 4u) << "lives in another town";
    std::vector<u32> all = GameGetAvailableHenchmen(instance), armed;
    all.push_back(guest);
    for (const CharEquippedMsg & worn : leader->GetReceived<CharEquippedMsg>()) armed.push_back(worn.agent);
    for (const u32 agentId : all)
        EXPECT_EQ(std::ranges::count(armed, agentId) != 0,
                  !(GameFindAgent(instance, agentId)->status & CHAR_STATUS_SITTING))
            << "sitting henchmen show no weapon";
    leader->Send(PartyKickHenchman{.agent = guest});
    EXPECT_FALSE(GameFindAgent(instance, guest)) << "has returned to town";
}

TEST(ServerParties, HenchmenMakeRoomForPlayers) {
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               guest = EnterMap(game, {.name = u"Oda Fen"}, TOWN),
               many = EnterMap(game, MakeCharacterWithHeroes(u"Hedda Quill", {1, 2, 3}), TOWN);
    for (const u32 henchman : GameGetAvailableHenchmen(*leader->player.instance))
        leader->Send(PartyInviteAgent{.agent = henchman});
    const u32 own = leader->GetParty().id, full = leader->GetParty().Size();
    for (const PartyListingMsg & msg : leader->GetReceived<PartyListingMsg>())
        if (std::u16string_view(msg.listing.leader) == u"Tilda Marrow")
            leader->Send(PartySearchRequest{.listing = msg.listing.id});
    PassTime(game, 3100);
    EXPECT_EQ(leader->GetParty().henchmen.size(), full - 1) << "would stay in town";
    ASSERT_FALSE(leader->GetReceived<PartyRefusedMsg>().empty());
    EXPECT_NE(std::u16string_view(leader->GetReceived<PartyRefusedMsg>().back().text).find(u"Tilda Marrow"),
              std::u16string_view::npos);
    const auto request = [&](TestPartyMember & teammate) {
        teammate.Send(PartyPostListing{.category = 1, .joinListing = own});
        leader->Send(PartySearchRequest{.listing = teammate.GetParty().id});
        return leader->GetParty().players.size() * 10 + leader->GetParty().henchmen.size();
    };
    leader->Send(PartyPostListing{.category = 1});
    EXPECT_EQ(request(*many), 10 + full - 1) << "no henchman leaves without need";
    EXPECT_EQ(request(*guest), 20 + full - 2);
}

TEST(ServerParties, RepeatedListingAsksOnce) {
    constexpr u32 COMES_MS = 5100;
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (const u32 category : {1, 2, 3}) {
        leader->Send(PartyPostListing{.category = category});
        PassTime(game, COMES_MS);
    }
    EXPECT_EQ(leader->GetReceived<PartyListingRequestsMsg>().size(), 1u);
    leader->Send(PartySearchWithdraw{.listing = leader->GetReceived<PartyListingRequestsMsg>()[0].listing});
    leader->ClearReceived();
    leader->Send(PartyPostListing{.category = 1});
    PassTime(game, COMES_MS);
    EXPECT_TRUE(leader->GetReceived<PartyListingRequestsMsg>().empty()) << "request was declined";
}

TEST(ServerParties, DeclinedSearchRequestIsReported) {
    constexpr u32 THINKS_MS = 3000;
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN),
               asker = EnterMap(game, {.name = u"Oda Fen"}, TOWN);
    leader->Send(PartyPostListing{.category = 1});
    const u32 own = leader->GetParty().id;
    asker->Send(PartyPostListing{.category = 1, .joinListing = own});
    asker->Send(PartySearchWithdraw{.listing = own});
    asker->Send(PartySearchRequest{.listing = own});
    leader->Send(PartySearchWithdraw{.listing = asker->GetParty().id});
    EXPECT_FALSE(leader->HasSeenNotice(u"has declined")) << "request was withdrawn";
    EXPECT_TRUE(asker->HasSeenNotice(u"Maren Tal has declined."));
    for (const PartyListingMsg & msg : asker->GetReceived<PartyListingMsg>())
        if (std::u16string_view(msg.listing.leader) == u"Osric Plume")
            asker->Send(PartySearchRequest{.listing = msg.listing.id});
    PassTime(game, THINKS_MS + 100);
    EXPECT_TRUE(asker->HasSeenNotice(u"Osric Plume has declined."));
}

// Requests survive all other changes, and belong to the party, not to a leader who has left.
TEST(ServerParties, SearchRequestsAreListed) {
    constexpr u32 LEVEL = 4;
    PeerGame game;
    const auto leader = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    GameCharacter kept = {.name = u"Oda Fen",
                          .appearance =
                              CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_ASHREADER)};
    auto member = EnterMap(game, kept, TOWN);
    member->Join(*leader);
    leader->Send(PartyPostListing{.category = 1});
    const u32 own = leader->GetParty().id;
    EXPECT_EQ(member->GetReceived<PartyOwnListingMsg>().back().listing, own);

    std::vector<std::unique_ptr<TestPartyMember>> askers;
    for (const char16_t * name : {u"Josk Tarrow", u"Hedda Quill"}) {
        askers.push_back(EnterMap(game, {.name = name}, TOWN));
        askers.back()->Send(PartyPostListing{.category = 1, .joinListing = own});
    }
    leader->ClearReceived();
    leader->Send(HeroAdd{.hero = HERO});
    leader->Send(PartySearchRequest{.listing = askers[0]->GetParty().id});  // accepts the request
    EXPECT_EQ(leader->GetPartyPlayers().size(), 3u);
    EXPECT_TRUE(leader->GetReceived<PartyOwnListingMsg>().empty())
        << "client forgets requests after its own listing";
    const auto knows = [&](TestPartyMember & teammate) {
        const auto asks = teammate.GetReceived<PartyListingRequestsMsg>();
        return !asks.empty() && asks.back().listing == askers[1]->GetParty().id && asks.back().theyRequested;
    };
    EXPECT_TRUE(knows(*askers[0])) << "now a member of the requested party";
    member = EnterMap(game, member->Leave(), TOWN, TOWN);
    EXPECT_TRUE(knows(*member));

    ChatSay whisper = {};  // to a bot
    GameCopyText(whisper.text, u"\"hob larkin,How hard is it?");
    member->Send(whisper);
    ASSERT_EQ(member->GetReceived<ChatNamedMsg>().size(), 1u);
    EXPECT_EQ(std::u16string_view(member->GetReceived<ChatNamedMsg>()[0].name), u"Hob Larkin");

    askers[0]->Send(PartyLeave{});
    EXPECT_EQ(askers[0]->GetReceived<PartyOwnListingMsg>().back().listing, 0u);
    leader->Leave();
    const auto look = [&] { return askers[1]->GetReceived<PartyListingMsg>().back().listing; };
    EXPECT_EQ(std::u16string_view(look().leader), u"Oda Fen");
    EXPECT_EQ(look().primary, PROFESSION_ASHREADER);
    member->Send(LearnSetSecondary{.agent = member->player.agentId, .profession = PROFESSION_LAMPBEARER});
    EXPECT_EQ(look().secondary, PROFESSION_LAMPBEARER);
    game.Run([&] { GameGainExperience(member->player, CharLevelGetExperience(LEVEL)); });
    EXPECT_EQ(look().level, LEVEL);
    for (const u32 henchman : GameGetAvailableHenchmen(*member->player.instance))
        EXPECT_TRUE(std::ranges::any_of(member->GetReceived<CharUpdateMsg>(),
                                        [=](const CharUpdateMsg & update) {
                                            return update.agent == henchman &&
                                                   update.kind == CHAR_UPDATE_LEVEL && update.value == LEVEL;
                                        }))
            << "available henchmen have the viewer's level";
}

TEST(ServerParties, SkillCallsNameTheTarget) {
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

    GameFindPlayerAgent(healer->player)->skillBar->SetSlot(0, LAMPLIGHT, 0);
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
    const auto isPosted = [&] {
        return GameFindFollower(*member->player.instance, heroId)->partyFlagPosition.has_value();
    };
    leader->Send(MapPartyFlag{.point = {100, -7000}});
    EXPECT_TRUE(isPosted());
    EXPECT_EQ(member->GetReceived<MapFlagMsg>().back().point.x, 100);
    member->Send(PartyLeave{});
    EXPECT_FALSE(isPosted());
    EXPECT_TRUE(std::isinf(member->GetReceived<MapFlagMsg>().back().point.x));
    EXPECT_TRUE(std::isinf(leader->GetReceived<MapFlagMsg>().back().point.x)) << "no companions left";
    leader->Send(MapPartyFlag{.point = {200, -7000}});
    member->Join(*leader);
    EXPECT_TRUE(isPosted()) << "flag is already set";
    EXPECT_EQ(member->GetReceived<MapFlagMsg>().back().point.x, 200);
    leader.reset();
    EXPECT_FALSE(isPosted());
    EXPECT_TRUE(std::isinf(member->GetReceived<MapFlagMsg>().back().point.x));
}

TEST(ServerParties, RespawnRemovesFlags) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO}), WILDS);
    GameInstance & instance = *leader->player.instance;
    const u32 heroes[] = {GameGetHeroAgentId(leader->player, HERO),
                          GameGetHeroAgentId(leader->player, OTHER_HERO)};
    const Coord2f start = GameGetPosition(instance, *GameFindPlayerAgent(leader->player)),
                  far = {start.x, start.y + 1000};
    leader->Send(MapPartyFlag{.point = far});
    leader->Send(MapHeroFlag{.agent = heroes[0], .point = far});
    game.Run([&] {
        for (const u32 agentId : {heroes[0], heroes[1], leader->player.agentId}) {
            GameTeleport(instance, *GameFindAgent(instance, agentId), {far.x, far.y});
            GameKill(instance, *GameFindAgent(instance, agentId));
        }
    });
    PassTime(game, 18000);
    for (const u32 heroId : heroes) {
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

TEST(ServerParties, DistantCompanionAppearsBesideLeader) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = EnterMap(game, MakeCharacterWithHeroes(u"Maren Tal", {HERO, OTHER_HERO}), WILDS);
    GameInstance & instance = *leader->player.instance;
    GameTeleport(instance, *GameFindPlayerAgent(leader->player), {3000, -4000});
    PassTime(game, 100);
    const u32 all[] = {leader->player.agentId, GameGetHeroAgentId(leader->player, HERO),
                       GameGetHeroAgentId(leader->player, OTHER_HERO)};
    for (const u32 agentId : all)
        for (const u32 other : all) {
            if (agentId >= other) continue;
            const f32 distance =
                GameGetDistance(instance, *GameFindAgent(instance, agentId), *GameFindAgent(instance, other));
            EXPECT_GT(distance, 25) << agentId << ' ' << other;
            EXPECT_LT(distance, 500) << agentId << ' ' << other;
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
    const CodedChar * const why =
        TextEncode(TextId{1864}, {{TEXT_CODED1, TextEncode(ConstHeroGet(HERO).nameText)},
                                  {TEXT_CODED2, TextEncode(TextId{27314})}});
    EXPECT_TRUE(TextIsSame(reinterpret_cast<const CodedChar *>(notices.back().text), why));
}

TEST(ServerParties, HeroesKeepOrdersOnNextMap) {
    constexpr u32 RANK = 3;
    PeerGame game;
    auto owner = EnterMap(game, {.name = u"Maren Tal"}, TOWN);
    for (const u32 heroId : {HERO, OTHER_HERO}) owner->Send(HeroAdd{.hero = heroId});
    const auto ranks = [&](u32 heroId) {
        u32 sum = 0;
        for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
            sum += GameGetHeroAttributes(owner->player, heroId).GetRank(attribute);
        return sum;
    };
    EXPECT_GT(ranks(HERO), 0u) << "AI distributes the points";
    const u32 agentId = GameGetHeroAgentId(owner->player, HERO),
              primary = GameGetProfessions(owner->player, {GameCharRef::HERO, HERO}).primary,
              secondary = primary == PROFESSION_STORMCALLER ? PROFESSION_LAMPBEARER : PROFESSION_STORMCALLER;
    u32 attribute = 0;  // of the secondary profession
    while (ConstAttribGet(attribute).profession != secondary || ConstAttribGet(attribute).isPrimary)
        ++attribute;
    owner->Send(LearnSetSecondary{.agent = agentId, .profession = secondary});  // like a template
    owner->Send(AttribSetAll{.agent = agentId, .attributes = {1, {attribute}}, .bases = {1, {RANK}}});
    EXPECT_EQ(ranks(HERO), RANK);
    owner->Send(AttribIncrease{.agent = agentId, .sequence = 7, .attribute = attribute});
    const AllAttribsMsg received = owner->GetReceived<AllAttribsMsg>().back();
    EXPECT_EQ(received.agent, agentId);
    EXPECT_EQ(received.sequence, 7u);
    EXPECT_EQ(received.available, received.total - 10);  // 1 + 2 + 3 + 4

    owner = EnterMap(game, owner->Leave(), WILDS, TOWN);
    EXPECT_EQ(ranks(HERO), RANK + 1);
    const GameAgent & self = *GameFindAgent(*owner->player.instance, GameGetHeroAgentId(owner->player, HERO));
    EXPECT_EQ(GameGetAttributeRank(self, attribute), RANK + 1) << "skills depend on it";
    EXPECT_EQ(GameGetProfessions(owner->player, {GameCharRef::HERO, HERO}).secondary, secondary);
    EXPECT_GT(ranks(OTHER_HERO), RANK + 1);

    owner->Send(
        AttribSetAll{.agent = self.id, .attributes = {1, {attribute}}, .bases = {1, {ATTRIB_MAX_BASE}}});
    const u32 first = ranks(HERO);
    EXPECT_LT(first, u32{ATTRIB_MAX_BASE}) << "not enough points yet";
    game.Run([&] { GameGainExperience(owner->player, 20000); });
    EXPECT_GT(ranks(HERO), first);
    owner = EnterMap(game, owner->Leave(), TOWN, WILDS);
    game.Run([&] { GameGainExperience(owner->player, 200000); });
    EXPECT_EQ(ranks(HERO), u32{ATTRIB_MAX_BASE});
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
        const auto find = [&](u32 from, u32 to) {
            GameInstanceKey instanceKey;
            character.lastInstanceKey = {from, from == CAPITAL ? TERRITORY_INTERNATIONAL : TERRITORY_EUROPE,
                                         1, from == CAPITAL ? 0 : GERMAN};
            EXPECT_EQ(peer.FindDestination(account, character, GameMakeTravelRequest(to), &instanceKey),
                      NET_SUCCESS);
            return std::pair{instanceKey.territory, instanceKey.language};
        };
        character.saveData["district"] = "2 2";
        EXPECT_EQ(find(WILDS, CAPITAL), (std::pair{i32{TERRITORY_INTERNATIONAL}, 0u})) << "shared district";
        EXPECT_EQ(find(CAPITAL, WILDS), (std::pair{i32{TERRITORY_EUROPE}, GERMAN})) << "own district again";
        EXPECT_EQ(find(TOWN, WILDS), (std::pair{i32{TERRITORY_EUROPE}, GERMAN}));

        const auto client = [&](const char16_t * name, u32 home, u32 map) {
            GameCharacter kept = {.name = name, .lastInstanceKey = {map, TERRITORY_EUROPE, 1, 0}};
            kept.saveData[SAVE_KEY_HOME_MAP] = std::to_string(home);
            auto teammate = EnterMap(game, kept, map);
            teammate->player.peer = &peer, teammate->player.account = &account;
            return teammate;
        };
        const auto leader = client(u"Maren Tal", TOWN, GAME_HALL_MAP),
                   member = client(u"Oda Fen", OUTPOST, GAME_HALL_MAP);
        member->Join(*leader);
        leader->character.saveData["district"] = "2 0", member->character.saveData["district"] = "2 2";
        leader->Send(PartyTravelBackRequest{});
        for (TestPartyMember * partyMember : {leader.get(), member.get()}) {
            const auto travels = partyMember->GetReceived<MissionTravelMsg>();
            ASSERT_EQ(travels.size(), 1u);
            EXPECT_EQ(travels[0].map, TOWN);
        }

        const auto first = client(u"Asha Reed", TOWN, MAP_BREAKWATER);
        // Still loading the mission, which has already ended.
        TestPartyMember second(game, {.name = u"Tilda Moor"}, MAP_BREAKWATER);
        second.player.peer = &peer, second.player.account = &account;
        second.Join(*first);
        first->Send(PartyTravelBackRequest{});
        for (TestPartyMember * partyMember : {first.get(), &second})
            EXPECT_EQ(partyMember->GetReceived<MissionTravelMsg>().size(), 1u);

        const auto home = client(u"Sorrel Reed", TOWN, WILDS);
        const Coord2f gate = GameGetMap(WILDS).portals[0].point;
        const auto stand = [&](f32 away) {
            GameTeleport(*home->player.instance, *GameFindPlayerAgent(home->player),
                         {gate.x, gate.y + away, 0});
        };
        stand(90);
        home->Leave();
        home->Enter(WILDS, WILDS);  // as if only the portal had a free position
        home->player.account = &account;
        home->FinishLoading();
        PassTime(game, 100);
        EXPECT_TRUE(home->GetReceived<MissionTravelMsg>().empty());
        stand(200);
        PassTime(game, 100);
        stand(0);
        PassTime(game, 100);
        EXPECT_EQ(home->GetReceived<MissionTravelMsg>().size(), 1u);

        constexpr u32 SIGNS_UP = 4;  // the battle that registers for a tournament
        const auto fighter = client(u"Asha Reed", TOWN, TIDETURN);
        for (const u32 heroId : {1, 2, 3}) fighter->Send(HeroAdd{.hero = heroId});
        GamePartySetState(fighter->GetParty(), PARTY_IS_LOCKED);
        fighter->Send(PartyStartBattle{.battle = SIGNS_UP});
        PassTime(game, 1000 * TOURNAMENT_WAIT_SECONDS - 1000);
        EXPECT_TRUE(fighter->GetReceived<MissionTravelMsg>().empty());
        PassTime(game, 2000);
        ASSERT_EQ(fighter->GetReceived<MissionTravelMsg>().size(), 1u);
        EXPECT_EQ(fighter->GetReceived<MissionTravelMsg>()[0].map, ARENA);

        const auto late = client(u"Josk Tarrow", TOWN, ARENA);
        PassTime(game, 500);
        late->player.instance->states.Get<GameMatch>().isRunning = false;
        PassTime(game, 10500);
        EXPECT_EQ(late->GetReceived<MissionTravelMsg>().size(), 1u);
        EXPECT_TRUE(late->HasSeenNotice(u"0 to 0. You will return in a moment."));
    });
}
