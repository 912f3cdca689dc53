// Parties: who belongs to them, also while he is away or on the way, and what they do together. And what heroes are given.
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

GameCharacter WithHeroes(const char16_t * name, std::initializer_list<u32> heroes) {
    GameCharacter character = {.name = name};
    for (const u32 hero : heroes) character.saveData["heroes"] += static_cast<char>('A' + hero);
    return character;
}
using Players = std::vector<GamePlayer *>;

i64 CountOpponents(const TestPartyMember & mate) {
    return std::ranges::count(mate.player.instance->players, GAME_TEAM_MONSTERS, &GamePlayer::team);
}

}  // namespace

TEST(PeerParties, HaveAlsoWhoIsStillOnTheWay) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, OUTPOST);
    TestPartyMember slow(game, {.name = u"Oda Fen"}, OUTPOST);
    slow.Join(*leader);
    EXPECT_EQ(leader->Heard<PartyPlayerMsg>().back().flags, 0u);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    const auto asked = leader->Heard<PartyFormationRefusedMsg>();
    ASSERT_EQ(asked.size(), 1u);
    EXPECT_NE(std::u16string(asked[0].text).find(u"Oda Fen"), std::u16string::npos);
    ChatSay line = {};
    GameCopyText(line.text, u"#Wait at the gate.");
    leader->Send(line);
    ASSERT_EQ(slow.Heard<ChatNamedMsg>().size(), 1u);
    EXPECT_EQ(std::u16string_view(slow.Heard<ChatNamedMsg>()[0].name), u"Maren Tal");
    slow.Show();
    EXPECT_EQ(leader->Heard<PartyPlayerMsg>().back().flags, PARTY_PLAYER_PRESENT);

    const auto first = Come(game, {.name = u"Josk Tarrow"}, ARENA);
    TestPartyMember second(game, {.name = u"Hedda Quill"}, ARENA);
    second.Join(*first);
    Pass(game, 1000);
    EXPECT_EQ(CountOpponents(*first), 0);
    second.Show();
    Pass(game, 100);
    EXPECT_EQ(CountOpponents(*first), 2) << "one for each";
}

TEST(PeerParties, MeetNobodyWhomTheyOutnumber) {
    constexpr u32 ANY_OPPONENT = 1, SIGNS_UP = 4;
    PeerGame game;
    const auto leader = Come(game, WithHeroes(u"Maren Tal", {HERO, OTHER_HERO, 3}), TIDETURN),
               member = Come(game, WithHeroes(u"Oda Fen", {HERO}), TIDETURN);
    member->Join(*leader);
    const auto isRefused = [&](const auto & ask) {
        leader->Forget();
        leader->Send(PartyLock{});
        leader->Send(ask);
        return !leader->Heard<PartyRefusedMsg>().empty();
    };
    const auto areRefused = [&] {
        return std::vector{isRefused(PartyStartBattle{.battle = ANY_OPPONENT}),
                           isRefused(PartyStartBattle{.battle = SIGNS_UP}), isRefused(PartyEnterMap{})};
    };
    EXPECT_EQ(areRefused(), std::vector(3, true));
    EXPECT_FALSE(leader->Party().state & PARTY_IS_LOCKED) << "he could send nobody away";
    leader->Send(HeroKick{.hero = HERO});
    leader->Send(HeroKick{.hero = OTHER_HERO});
    EXPECT_EQ(areRefused(), (std::vector{true, true, false})) << "she is not ready";
    member->Send(PartySetReady{.isReady = 1});
    EXPECT_EQ(areRefused(), std::vector(3, false));
    member->Leave();
    EXPECT_EQ(areRefused(), std::vector(3, false)) << "nobody waits ten minutes for who was cut off";
}

TEST(PeerParties, MeetInMatchesWhoIsAsGoodAsTheirLeader) {
    for (const u32 level : {1u, 7u, CHAR_MAX_LEVEL}) {
        PeerGame game;
        GameCharacter kept = {.name = u"Maren Tal"};
        kept.saveData["experience"] = std::to_string(CharLevelGetExperience(level));
        const auto player = Come(game, kept, ARENA);
        Pass(game, 100);
        for (GamePlayer * one : player->player.instance->players)
            EXPECT_EQ(GameFindPlayerAgent(*one)->level, level);
        EXPECT_EQ(CountOpponents(*player), 1);
    }
}

// Others take him along; and he stands beside his story at the archive.
TEST(PeerParties, KnowHowHeroesLookWhomTheyHaveNotMet) {
    PeerGame game;
    const auto player = Come(game, {.name = u"Maren Tal"}, TOWN);
    for (u32 hero = 1; hero < ConstCharMercenaryHero(0); ++hero) {
        if (!ConstHeroGet(hero).cost) continue;
        const auto classes = player->Heard<CharClassMsg>();
        const auto look = std::ranges::find(classes, GameHeroClass(hero), &CharClassMsg::classId);
        ASSERT_NE(look, classes.end()) << hero;
        EXPECT_EQ(look->profession, ConstHeroGet(hero).profession);
    }
}

TEST(PeerParties, WaitForWhoWasCutOffAndForNobodyElse) {
    PeerGame game;
    auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    const auto member = Come(game, {.name = u"Oda Fen"}, TOWN),
               third = Come(game, {.name = u"Josk Tarrow"}, TOWN);
    const auto back = [&] { leader = Come(game, leader->Leave(), TOWN, TOWN); };
    member->Join(*leader);
    GameCharacter kept = leader->Leave();
    third->Join(*member);
    leader = Come(game, kept, TOWN, TOWN);
    EXPECT_EQ(leader->Mates(), (Players{&leader->player, &member->player, &third->player}))
        << "he leads again";

    leader->Send(MissionLeave{});
    back();
    EXPECT_EQ(leader->Mates(), Players{&leader->player}) << "he had taken leave";
    EXPECT_EQ(member->Mates()[0], &member->player);

    auto friendOfHis = Come(game, {.name = u"Tilda Moor"}, TOWN);
    friendOfHis->Join(*leader);
    kept = friendOfHis->Leave();
    leader->Send(MissionLeave{});
    const GameCharacter leaders = leader->Leave();
    friendOfHis = Come(game, kept, TOWN, TOWN);
    friendOfHis->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(friendOfHis->Heard<PartyFormationRefusedMsg>().empty())
        << "he had, though her line was broken";
    leader = Come(game, leaders, TOWN, TOWN);
    EXPECT_EQ(leader->Mates(), Players{&leader->player});

    leader->Join(*member);
    kept = leader->Leave();
    for (const u32 hero : {HERO, OTHER_HERO}) GamePartyAddHero(member->player, hero, 1000 + hero, 1);
    leader = Come(game, kept, TOWN, TOWN);
    EXPECT_EQ(leader->Mates(), Players{&leader->player}) << "his place was taken";

    const auto previous = Come(game, {.name = u"Hedda Quill"}, TOWN),
               heir = Come(game, {.name = u"Sorrel Reed"}, TOWN);
    heir->Join(*previous);
    kept = previous->Leave();
    heir->Party().partyGroup->members[0].left = 1;  // that was long ago
    const auto guest = Come(game, kept, TOWN, TOWN);
    guest->Join(*heir);
    EXPECT_EQ(heir->Mates(), (Players{&heir->player, &guest->player})) << "whom they invite leads nobody";
}

// Out there one may leave the others.
TEST(PeerParties, CallNobodyFromWhereHeHasGoneAlone) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto leader = Come(game, {.name = u"Maren Tal"}, WILDS), member = Come(game, {.name = u"Oda Fen"}, WILDS);
    member->Join(*leader);
    member = Come(game, member->Leave(), TOWN, WILDS);
    game.Run([&] { GamePartyTravel(leader->Party(), GameMakeTravelRequest(OUTPOST)); });
    EXPECT_TRUE(GameFindDepartedGroup(game, leader->character));
    EXPECT_FALSE(GameFindDepartedGroup(game, member->character))
        << "when her line broke, she would find herself there";
    leader = Come(game, leader->Leave(), OUTPOST, WILDS);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(leader->Heard<PartyFormationRefusedMsg>().empty()) << "she is not on her way";
}

// At the login, while the server has not noticed yet that his line is broken.
TEST(PeerParties, LetGoWhoHasAnotherNameSince) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               member = Come(game, {.name = u"Oda Fen"}, TOWN);
    member->Join(*leader);
    member->character.name = u"Oda Reed";
    member->Leave();
    EXPECT_EQ(leader->Mates(), Players{&leader->player});
}

TEST(PeerParties, TakeBackWhoHasWatchedAMatch) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    auto member = Come(game, {.name = u"Oda Fen"}, TOWN);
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
    kept = Come(game, kept, ARENA, TOWN)->Leave();
    kept.saveData.erase("watches");
    member = Come(game, kept, TOWN, ARENA);
    EXPECT_EQ(member->Mates(), (Players{&leader->player, &member->player}));
    EXPECT_LT(std::hypot(where().x - aside.x, where().y - aside.y), 60) << "where he stood with them";
}

namespace {

struct Friends {  // on the moor; where they leave, the land waits for them as their tickets make it
    static constexpr u32 BREADS = 12;  // as everybody begins with

    Friends() {
        game.areMonstersPassive = true;
        game.isAwaited = [](const GameInstanceKey &) { return true; };
        game.findOfflineCharacter = [this](const std::u16string & name) {
            const auto found = std::ranges::find(kept, name, &GameCharacter::name);
            return found == kept.end() ? nullptr : &*found;
        };
        he->Join(*she);
    }
    void Leave(std::unique_ptr<TestPartyMember> & who) { (who == he ? kept[0] : kept[1]) = who->Leave(); }
    void Come(std::unique_ptr<TestPartyMember> & who, u32 map) {
        GameCharacter & character = who == he ? kept[0] : kept[1];
        const u32 from = std::exchange(character.place.map, map);
        who = ::Come(game, character, map, from);
    }
    void Return(std::unique_ptr<TestPartyMember> & who) {  // after a break: where they are, or where he was
        const GameCharacter & character = who == he ? kept[0] : kept[1];
        const GamePartyGroup * const call = GameFindDepartedGroup(game, character);
        Come(who, call ? call->place.map : character.place.map);
    }
    void Go(std::unique_ptr<TestPartyMember> & who, u32 map, bool isParty) {
        if (isParty) game.Run([&] { GamePartyTravel(who->Party(), GameMakeTravelRequest(map)); });
        Leave(who);
        Come(who, map);
    }
    std::pair<u32, u32> Has(const std::unique_ptr<TestPartyMember> & who) const {  // gold, and loaves
        const GameInventory & has = GameGetInventory(who->player);
        const auto bread = std::ranges::find(has.things, GAME_ITEM_BREAD, &GameItem::def);
        return {has.gold, bread == has.things.end() ? 0 : bread->quantity};
    }
    void LayDownAll(const std::unique_ptr<TestPartyMember> & who) {
        const GameInventory & has = GameGetInventory(who->player);
        const auto bread = std::ranges::find(has.things, GAME_ITEM_BREAD, &GameItem::def);
        who->Send(ItemDrop{.item = bread->id, .quantity = bread->quantity});
        who->Send(ItemDropGold{.gold = has.gold});
        EXPECT_EQ(Has(who), std::pair(0u, 0u));
    }
    void ExpectTogether() {
        EXPECT_EQ(&he->Party(), &she->Party());
        EXPECT_EQ(he->Mates().size(), 2u);
    }

    PeerGame game;
    std::vector<GameCharacter> kept = {{.name = u"Maren Tal", .place = {.map = WILDS}},
                                       {.name = u"Oda Fen", .place = {.map = WILDS}}};
    std::unique_ptr<TestPartyMember> he = ::Come(game, kept[0], WILDS), she = ::Come(game, kept[1], WILDS);
};

}  // namespace

// Whose line breaks finds the others, wherever they have gone meanwhile, and all that was laid down outside.
TEST(PeerParties, LoseNobodyAndNothingOnTheWay) {
    constexpr std::pair<u32, u32> ALL = {1250, Friends::BREADS};
    for (const bool isByGate :
         {true, false})  // else by the world's map, on which one who is alone goes alone
        for (const bool leads : {true, false}) {
            Friends friends;
            auto &goes = leads ? friends.she : friends.he, &breaks = leads ? friends.he : friends.she;
            for (const auto * one : {&goes, &breaks}) friends.LayDownAll(*one);
            friends.Leave(breaks);
            friends.Go(goes, TOWN, isByGate);
            EXPECT_EQ(friends.Has(goes), ALL);
            friends.Return(breaks);
            friends.ExpectTogether();
            EXPECT_EQ(friends.Has(breaks), ALL);
            friends.Leave(breaks);
            friends.Return(breaks);
            EXPECT_EQ(breaks->player.instance->place.map, TOWN) << "not back to the moor";
            friends.Go(goes, OUTPOST, false);  // a party that stands in a town: he leaves it
            friends.Leave(breaks);
            EXPECT_FALSE(GameFindDepartedGroup(friends.game, breaks->character)) << "she stays where she is";
        }
}

// What lies there is for who is left, as long as a friend is.
TEST(PeerParties, HaveAgainWhatNobodyOfThemIsLeftToFind) {
    constexpr std::pair<u32, u32> NOTHING = {0, 0}, ALL = {1250, Friends::BREADS};
    Friends friends;
    friends.LayDownAll(friends.he);
    friends.Go(friends.he, TOWN, false);
    EXPECT_EQ(friends.Has(friends.he), NOTHING);
    friends.she->Send(MissionLeave{});
    friends.Leave(friends.she);
    EXPECT_EQ(friends.Has(friends.he), ALL) << "he plays already";
    EXPECT_TRUE(friends.he->Reads(u"you get back"));

    friends.Return(friends.she);
    friends.LayDownAll(friends.she);
    friends.Leave(friends.she);
    friends.game.isAwaited = nullptr;
    friends.game.Tick(50);  // the moor has ended
    friends.Come(friends.she, TOWN);
    EXPECT_EQ(friends.Has(friends.she), ALL);
    friends.LayDownAll(friends.she);
    friends.Leave(friends.she);
    friends.Come(friends.she, WILDS);
    EXPECT_EQ(friends.Has(friends.she), NOTHING) << "in a town it is for others";

    Friends others;
    others.LayDownAll(others.he);
    others.Leave(others.he);
    GameRenameDropOwner(others.game, u"Maren Tal", u"Maren Quill");
    others.kept[0].name = u"Maren Quill";
    others.Leave(others.she);
    others.Come(others.he, TOWN);
    EXPECT_EQ(others.Has(others.he), ALL) << "under another name";
}

// A camp has room for more than a town.
TEST(PeerParties, ComeHomeTogetherAsManyAsTheyAre) {
    for (const bool sheIsFirst : {true, false}) {
        Friends friends;
        friends.Leave(friends.she);
        friends.kept[1].saveData["heroes"] = {'A' + HERO, 'A' + OTHER_HERO, 'A' + 3};
        friends.Return(friends.she);
        friends.ExpectTogether();
        EXPECT_EQ(friends.he->Party().Size(), 5u);
        friends.game.Run([&] { GamePartyTravel(friends.he->Party(), GameMakeTravelRequest(TOWN)); });
        auto &first = sheIsFirst ? friends.she : friends.he, &second = sheIsFirst ? friends.he : friends.she;
        for (auto * one : {&first, &second}) friends.Leave(*one), friends.Come(*one, TOWN);
        friends.ExpectTogether();
        for (auto * one : {&first, &second}) {
            friends.Leave(*one), friends.Return(*one);
            friends.ExpectTogether();
        }
        for (auto * one : {&first, &second}) friends.Leave(*one);  // both are away at the same time
        for (auto * one : {&first, &second}) friends.Return(*one);
        friends.ExpectTogether();
    }
}

// She is still between two servers when they leave the place to which they have called her.
TEST(PeerParties, LeadWhoComesLateAfterThem) {
    Peer peer({.keys = TestPeerKeys()});
    std::unique_ptr<TestPartyMember> leader, member;
    MissionTravelMsg first = {};
    peer.Run([&] {
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        const GameInstanceKey town = {TOWN, TERRITORY_EUROPE, 1, 0};
        leader = Come(peer.Game(), {.name = u"Maren Tal", .place = town}, TOWN);
        member = Come(peer.Game(), {.name = u"Oda Fen", .place = town}, TOWN);
        for (TestPartyMember * one : {leader.get(), member.get()})
            one->player.peer = &peer, one->player.account = &account;
        member->Join(*leader);
        Travel(peer.Game(), leader->Party(), WILDS);
        first = member->Heard<MissionTravelMsg>().at(0);
        const GameInstanceKey moor = GameFindDepartedGroup(peer.Game(), leader->character)->place;
        leader->Leave();
        leader->player.account = &account;
        peer.Game().Enter(&leader->player, leader->character.place = moor);
        leader->Show();
        Travel(peer.Game(), leader->Party(), OUTPOST);
        member->Leave();
    });
    TestClient game(peer, MSG_PROTOCOL_GAME);
    const auto next =
        game.Request<MissionTravelMsg>(GameEnterRequest{.tokenA = first.tokenA, .tokenB = first.tokenB});
    EXPECT_EQ(next.result, NET_SUCCESS);
    EXPECT_EQ(next.map, OUTPOST);
    peer.Run([&] { leader.reset(), member.reset(); });
}

TEST(PeerParties, GoIntoTheWildsAsTheyHaveGathered) {
    constexpr u32 CAMP = 60;
    PeerGame game;
    GameCharacter kept = WithHeroes(u"Maren Tal", {HERO, OTHER_HERO, 3});
    kept.saveData["henchmen"] = "0123";
    EXPECT_EQ(Come(game, kept, CAMP)->Party().Size(), 8u);
    const auto leader = Come(game, kept, WILDS, CAMP), other = Come(game, {.name = u"Oda Fen"}, WILDS);
    EXPECT_EQ(leader->Party().Size(), 8u);
    other->Send(PartyInviteAgent{.agent = leader->Party().henchmen.at(0).agent});
    EXPECT_EQ(other->Party().Size(), 1u) << "she goes along with somebody";
}

TEST(PeerParties, FindThemselvesAsTheyWereCutOff) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto player = Come(game, {.name = u"Maren Tal"}, WILDS);
    const auto member = Come(game, {.name = u"Oda Fen"}, WILDS);
    const auto morale = [&] { return GameGetMorale(*player->player.instance, player->player.agent); };
    game.Run([&] { GameKill(*player->player.instance, *GameFindPlayerAgent(player->player)); });
    const u32 fallen = morale();
    EXPECT_LT(fallen, MORALE_NEUTRAL);
    player = Come(game, player->Leave(), WILDS, WILDS);
    EXPECT_EQ(morale(), fallen);
    player = Come(game, player->Leave(), TOWN, WILDS);
    EXPECT_EQ(morale(), MORALE_NEUTRAL);
}

TEST(PeerParties, AreLedByWhoIsPlayed) {
    PeerGame game;
    auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    const auto member = Come(game, {.name = u"Oda Fen"}, TOWN);
    GameBot stranger;
    game.Run([&] { GameAddBot(*leader->player.instance, stranger, u"Asha Reed", 0); });
    GamePartyMerge(*GameGetParty(stranger.player), leader->Party());
    member->Join(*leader);
    leader.reset();
    EXPECT_EQ(member->Mates(), Players{&member->player});
    game.Leave(&stranger.player);
}

TEST(PeerParties, StrangersDoNotComeBetweenFriends) {
    constexpr u32 PATIENCE_MS = 22000;
    PeerGame game;
    auto guest = Come(game, {.name = u"Oda Fen"}, TOWN);
    Pass(game, PATIENCE_MS);
    ASSERT_EQ(guest->Heard<PartyInviteMsg>().size(), 1u);
    const u32 strangers = guest->Heard<PartyInviteMsg>()[0].party;
    game.Run([] { EXPECT_EQ(GameFindBotName(u"corrie vane"), u"Corrie Vane") << "he can ignore her"; });
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    leader->Send(PartyInvitePlayer{.player = guest->player.number});
    const PartyInviteMsg last = guest->Heard<PartyInviteMsg>().back();
    EXPECT_EQ(last.party, strangers);
    EXPECT_TRUE(last.isRemoved) << "whoever accepts now goes with his friend";
    EXPECT_TRUE(guest->Reads(u"Maren Tal invites you"));

    guest = Come(game, guest->Leave(), TOWN);
    Pass(game, PATIENCE_MS);
    ASSERT_EQ(guest->Heard<PartyInviteMsg>().size(), 1u);
    guest->Send(PartyDeclineInvite{.party = strangers});
    guest = Come(game, guest->Leave(), TOWN);
    Pass(game, PATIENCE_MS);
    EXPECT_TRUE(guest->Heard<PartyInviteMsg>().empty()) << "he has declined";
}

TEST(PeerParties, StrangersAskWhoIsAloneAsLongAsHeIs) {
    constexpr u32 PATIENCE_MS = 22000;
    PeerGame game;
    game.Run([] { EXPECT_EQ(GameFindBotName(u"bertil oake"), u"Bertil Oake") << "wherever players are"; });
    const auto guest = Come(game, {.name = u"Oda Fen"}, TOWN);
    Pass(game, PATIENCE_MS);
    ASSERT_EQ(guest->Heard<PartyInviteMsg>().size(), 1u);
    guest->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*guest->player.instance)[0]});
    EXPECT_TRUE(guest->Heard<PartyInviteMsg>().back().isRemoved) << "with them she would lose him";

    const auto traveller = Come(game, {.name = u"Tilda Roe"}, OUTPOST);
    Pass(game, 3 * 60000);
    EXPECT_TRUE(traveller->Heard<PartyInviteMsg>().empty()) << "elsewhere one may look around first";
    Pass(game, 2 * 60000);
    EXPECT_EQ(traveller->Heard<PartyInviteMsg>().size(), 1u);
}

// What one has written, and been asked, is for no one else.
TEST(PeerParties, LeaveNothingToWhomNobodyPlays) {
    for (const bool goesAway : {false, true}) {
        PeerGame game;
        const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
                   other = Come(game, {.name = u"Oda Fen"}, TOWN);
        GameBot company;
        game.Run([&] { GameAddBot(*leader->player.instance, company, u"Asha Reed", 0); });
        GamePartyMerge(*GameGetParty(company.player), leader->Party());
        leader->Send(PartyPostListing{.category = 1});
        other->Send(PartyInvitePlayer{.player = leader->player.number});
        const u32 party = leader->Party().id;
        if (goesAway) {
            leader->Leave();
            ASSERT_EQ(other->Heard<PartyListingRemovedMsg>().size(), 1u);
            EXPECT_EQ(other->Heard<PartyListingRemovedMsg>()[0].listing, party);
            EXPECT_TRUE(other->Heard<PartyInviteMsg>().back().isRemoved);
        } else {
            leader->Send(PartyLeave{});
            EXPECT_EQ(leader->Mates(), Players{&leader->player});
            leader->Send(PartyAcceptInvite{.party = other->Party().id});
            EXPECT_EQ(leader->Mates(), (Players{&other->player, &leader->player}));
        }
        game.Leave(&company.player);
    }
}

TEST(PeerParties, NobodyHearsOfWhomHeIgnores) {
    constexpr u32 PATIENCE_MS = 22000;
    PeerGame game;
    PeerAccount account;  // a new one knows somebody whom it ignores
    const auto guest = Come(game, {.name = u"Oda Fen"}, TOWN);
    guest->player.account = &account;
    Pass(game, PATIENCE_MS);
    ASSERT_EQ(guest->Heard<PartyInviteMsg>().size(), 1u);
    const auto ignored = Come(game, {.name = u"Loud Larkin"}, TOWN);
    ignored->Send(PartyInvitePlayer{.player = guest->player.number});
    EXPECT_FALSE(guest->Reads(u"Loud Larkin"));
    EXPECT_FALSE(guest->Heard<PartyInviteMsg>().back().isRemoved) << "others may still invite him";
    guest->Say(u"\"loud larkin,Are you coming?");
    EXPECT_TRUE(guest->Reads(u"You ignore Loud Larkin"));
    ignored->Join(*guest);
    ignored->Say(u"#Follow me!");
    game.Run([&] { GamePartyShowOnCompass(ignored->player, ignored->player.agent); });
    ignored->Send(CallTarget{.kind = CHAR_CALL_HEALTH, .agent = ignored->player.agent});
    EXPECT_EQ(guest->Heard<ChatAgentMsg>().size() + guest->Heard<MapPingMsg>().size(), 0u);
    ignored->Send(TradeRequest{.agent = guest->player.agent});
    const auto third = Come(game, {.name = u"Josk Tarrow"}, TOWN);
    guest->Send(TradeRequest{.agent = third->player.agent});
    guest->Send(TradeSubmit{.gold = 5});
    third->Send(TradeSubmit{});
    Pass(game, 1500);
    for (TestPartyMember * side : {guest.get(), third.get()}) side->Send(TradeAccept{});
    const u32 gold = GameGetInventory(guest->player).gold;
    Pass(game, 1000);
    EXPECT_EQ(GameGetInventory(guest->player).gold, gold - 5) << "his own trade waits for nobody";
    guest->player.account = nullptr;
}

// Only in towns could he join them again.
TEST(PeerParties, WaitOutsideAlsoForWhoLogsOut) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = Come(game, {.name = u"Maren Tal"}, WILDS);
    auto member = Come(game, {.name = u"Oda Fen"}, WILDS);
    member->Join(*leader);
    member->Send(MissionLeave{});
    for (const bool isLate : {false, true}) {
        const GameCharacter kept = member->Leave();
        if (isLate) leader->Party().partyGroup->members[1].left = 1;
        member = Come(game, kept, WILDS, WILDS);
        EXPECT_EQ(member->Mates().size(), isLate ? 1u : 2u);
    }
}

TEST(PeerParties, AreStillLedByWhoOnlyLoads) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               member = Come(game, {.name = u"Oda Fen"}, TOWN);
    member->Join(*leader);
    leader->Leave();
    EXPECT_EQ(member->Mates()[0], &member->player);
    leader->Enter(TOWN, TOWN);
    EXPECT_EQ(member->Mates()[0], &leader->player);
}

// Those whom he leaves could not even see that it is chosen.
TEST(PeerParties, GoTheHarderWayOnlyWithWhoHasChosenIt) {
    constexpr u32 MOST = 10000000;
    PeerGame game;
    auto leader = Come(game, {.name = u"Maren Tal"}, OUTPOST);
    const auto member = Come(game, {.name = u"Oda Fen"}, OUTPOST);
    game.Run([&] { GameGainExperience(leader->player, MOST); });
    member->Join(*leader);
    leader->Send(PartyPostListing{.category = 1});
    leader->Send(PartySetMode{.isOn = 1});
    EXPECT_EQ(member->Heard<PartyListingMsg>().back().listing.flags, u32{PARTY_LISTING_HARD});
    EXPECT_TRUE(member->Party().state & PARTY_IS_HARD_MODE);
    const GameCharacter kept = leader->Leave();
    EXPECT_FALSE(member->Party().state & PARTY_IS_HARD_MODE) << "she could not turn it off";
    leader = Come(game, kept, OUTPOST, OUTPOST);
    EXPECT_TRUE(member->Party().state & PARTY_IS_HARD_MODE) << "he is back";
    leader->Send(PartyLeave{});
    EXPECT_FALSE(member->Party().state & PARTY_IS_HARD_MODE);

    const auto seller = Come(game, leader->character, TOWN);
    seller->Send(PartySetMode{.isOn = 1});
    seller->Send(PartyPostListing{.category = 3});
    EXPECT_EQ(seller->Heard<PartyListingMsg>().back().listing.flags, 0u) << "in a town there is none";
}

TEST(PeerParties, ShowEachOtherWhereTheyGo) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               member = Come(game, {.name = u"Oda Fen"}, TOWN),
               stranger = Come(game, {.name = u"Josk Tarrow"}, TOWN);
    member->Join(*leader);
    const auto & agents = GameGetWorld(*leader->player.instance).agents;
    const auto chest =
        std::ranges::find_if(agents, [](const auto & each) { return each.second.type == GAME_AGENT_GADGET; });
    ASSERT_NE(chest, agents.end());
    for (const u8 isCalled : {0, 1}) leader->Send(CharUseGadget{.agent = chest->first, .isCalled = isCalled});
    EXPECT_EQ(member->Heard<MapPingMsg>().size(), 1u);
    EXPECT_TRUE(stranger->Heard<MapPingMsg>().empty());
}

TEST(PeerParties, InvitationsComeAndGo) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               guest = Come(game, {.name = u"Oda Fen"}, TOWN);
    for (const u32 henchman : GameGetAvailableHenchmen(*guest->player.instance))
        guest->Send(PartyInviteAgent{.agent = henchman});
    ASSERT_GT(guest->Party().Size(), 3u);
    leader->Send(PartyInvitePlayer{.player = guest->player.number});
    EXPECT_EQ(guest->Heard<PartyInviteMsg>().size(), 1u) << "henchmen stay where they are";
    leader->Send(PartyInvitePlayer{.player = guest->player.number});
    EXPECT_EQ(guest->Heard<PartyInviteMsg>().size(), 2u) << "when the first came, he may have ignored her";
    for (TestPartyMember * one : {leader.get(), guest.get()}) one->Forget();
    leader->Send(PartyCancelInvite{.party = guest->Party().id});
    for (TestPartyMember * one : {leader.get(), guest.get()}) {
        const auto ends = one->Heard<PartyRemovedMsg>();
        ASSERT_EQ(ends.size(), 1u);
        EXPECT_NE(ends[0].party, one->Party().id);
    }

    const auto member = Come(game, {.name = u"Josk Tarrow"}, TOWN);  // who stays is not who has invited
    member->Join(*leader);
    leader->Send(PartyInvitePlayer{.player = guest->player.number});
    const u32 party = leader->Party().id;
    leader->Send(PartyKickPlayer{.player = member->player.number});
    EXPECT_TRUE(member->Reads(u"Maren Tal has removed you"));
    member->Join(*leader);
    leader->Leave();
    guest->Send(PartyAcceptInvite{.party = party});
    EXPECT_EQ(guest->Mates(), Players{&guest->player});
}

TEST(PeerParties, HearWhoDeclinesAndFindWhoIsHere) {
    constexpr u32 PATIENCE_MS = 12000;
    PeerGame game;
    const auto elsewhere = Come(game, {.name = u"Hedda Quill"}, CAPITAL),
               leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    for (const char16_t * name : {u"Oda Fen", u"Josk Tarrow"}) {
        const auto guest = Come(game, {.name = name}, TOWN);
        leader->Send(PartyInvitePlayer{.player = guest->player.number});
        guest->Send(PartyDeclineInvite{.party = leader->Party().id});
        EXPECT_TRUE(leader->Reads(name));
    }
    Pass(game, PATIENCE_MS);
    const auto invite = [&](TestPartyMember & mate, const char16_t * name) {
        PartyInviteByName ask = {};
        GameCopyText(ask.name, name);
        mate.Send(ask);
        Pass(game, 2000);
    };
    invite(*leader, u"kestrin");
    EXPECT_EQ(leader->Party().henchmen.size(), 1u) << "she stands beside him";
    invite(*leader, u"Corrie Vane");
    EXPECT_TRUE(leader->Reads(u"Corrie Vane has declined."));
    for (TestPartyMember * mate : {elsewhere.get(), leader.get()}) {
        invite(*mate, u"Wren Hallow");
        EXPECT_EQ(mate->Mates().size(), 2u) << "each town has its own";
    }
    leader->Say(u"\"wren hallow,hello");
    ASSERT_FALSE(leader->Heard<ChatNamedMsg>().empty()) << "she answers as those who are not there";
    EXPECT_EQ(std::u16string_view(leader->Heard<ChatNamedMsg>().back().name), u"Wren Hallow");
    leader->Say(u"\"tova the younger,hello");  // one of the guild, as its window calls her
    EXPECT_EQ(std::u16string_view(leader->Heard<ChatNamedMsg>().back().name), u"Tova the Younger");
    invite(*leader, u"kestrin");
    EXPECT_EQ(leader->Party().henchmen.size(), 1u);
    const auto guest = Come(game, {.name = u"Asha Reed"}, TOWN);
    ChatSay say = {};
    GameCopyText(say.text, u"/invite Asha Reed");
    leader->Send(say);
    EXPECT_EQ(guest->Heard<PartyInviteMsg>().size(), 1u);
    guest->Leave();
    game.Enter(&guest->player, {.map = TOWN, .territory = TERRITORY_INTERNATIONAL});
    guest->Show();
    leader->Send(say);
    EXPECT_TRUE(leader->Reads(u"Asha Reed is in the international district"));
    guest->Leave();
    game.Enter(&guest->player, {.map = TOWN, .district = 2});
    guest->Show();
    leader->Send(say);
    EXPECT_TRUE(leader->Reads(u"Asha Reed is in District 2"));
    invite(*leader, u"Asha Read");
    ASSERT_FALSE(leader->Heard<PartyRefusedMsg>().empty());
    EXPECT_NE(std::u16string_view(leader->Heard<PartyRefusedMsg>().back().text).find(u"Asha Read"),
              std::u16string_view::npos)
        << "he sees what was wrong with it";
    for (TestPartyMember * one : {leader.get(), guest.get()})
        one->Leave(), one->Forget(), one->Enter(WILDS, TOWN), one->Show();
    leader->Send(say);
    EXPECT_TRUE(guest->Heard<PartyInviteMsg>().empty()) << "she has no window to accept it there";
}

TEST(PeerParties, EndTheirInvitationsHoweverTheyMeet) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               guest = Come(game, {.name = u"Oda Fen"}, TOWN);
    guest->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*guest->player.instance)[0]});
    leader->Send(PartyPostListing{.category = 1});
    guest->Send(PartyPostListing{.category = 1, .joinListing = leader->Party().id});
    leader->Send(PartyInvitePlayer{.player = guest->player.number});
    leader->Send(PartySearchRequest{.listing = guest->Party().id});
    EXPECT_EQ(guest->Mates().size(), 2u);
    EXPECT_TRUE(guest->Heard<PartyInviteMsg>().back().isRemoved);
}

TEST(PeerParties, AnswerAsOneAndAcceptOneInvitation) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               member = Come(game, {.name = u"Oda Fen"}, TOWN),
               first = Come(game, {.name = u"Josk Tarrow"}, TOWN),
               second = Come(game, {.name = u"Hedda Quill"}, TOWN);
    member->Join(*leader);
    for (TestPartyMember * one : {first.get(), second.get()})
        one->Send(PartyInvitePlayer{.player = member->player.number});
    member->Send(PartyAcceptInvite{.party = second->Party().id});
    EXPECT_EQ(second->Mates().size(), 1u) << "that is for who leads her";
    leader->Send(PartyAcceptInvite{.party = second->Party().id});
    EXPECT_EQ(second->Mates(), (Players{&second->player, &leader->player, &member->player}));
    EXPECT_TRUE(first->Heard<PartyInviteMsg>().back().isRemoved) << "he waits for nobody any more";
}

TEST(PeerParties, TellWhoWaitsForThem) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, OUTPOST),
               member = Come(game, {.name = u"Oda Fen"}, OUTPOST);
    member->Join(*leader);
    leader->Send(PartyEnterMap{.needsConfirmation = 1});
    EXPECT_TRUE(member->Reads(u"Maren Tal is waiting for you"));
    member->Forget();
    leader->Send(PartyEnterMap{});
    EXPECT_FALSE(member->Reads(u"is waiting for you")) << "she goes without his word";
}

// Who asked others, and then leaves his own, leaves no word behind that would carry them off.
TEST(PeerParties, AskForNobodyWhoHasGone) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               member = Come(game, {.name = u"Oda Fen"}, TOWN),
               other = Come(game, {.name = u"Hedda Quill"}, TOWN);
    member->Join(*leader);
    other->Send(PartyPostListing{.category = 1});
    leader->Send(PartyPostListing{.category = 1, .joinListing = other->Party().id});
    const u32 asked = member->Party().id;
    leader->Send(PartyLeave{});
    other->Send(PartySearchRequest{.listing = asked});
    EXPECT_EQ(member->Mates(), (Players{&member->player}));
}

TEST(PeerParties, HenchmenComeAlongToWhereOthersLive) {
    PeerGame game;
    auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    leader->Send(PartyInviteAgent{.agent = GameGetAvailableHenchmen(*leader->player.instance)[0]});
    const GameCharacter kept = leader->Leave();
    leader = Come(game, kept, TIDETURN, TOWN);
    GameInstance & here = *leader->player.instance;
    ASSERT_EQ(leader->Party().henchmen.size(), 1u);
    const u32 guest = leader->Party().henchmen[0].agent;
    ASSERT_TRUE(GameFindAgent(here, guest));
    EXPECT_EQ(GameGetAvailableHenchmen(here).size(), 4u) << "he does not live there";
    std::vector<u32> all = GameGetAvailableHenchmen(here), armed;
    all.push_back(guest);
    for (const CharEquippedMsg & worn : leader->Heard<CharEquippedMsg>()) armed.push_back(worn.agent);
    for (const u32 one : all)
        EXPECT_EQ(std::ranges::count(armed, one) != 0,
                  !(GameFindAgent(here, one)->status & CHAR_STATUS_SITTING))
            << "who sits has put it away";
    leader->Send(PartyKickHenchman{.agent = guest});
    EXPECT_FALSE(GameFindAgent(here, guest)) << "he has gone home";
}

TEST(PeerParties, HenchmenMakeRoomForWhoIsWelcome) {
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               guest = Come(game, {.name = u"Oda Fen"}, TOWN),
               many = Come(game, WithHeroes(u"Hedda Quill", {1, 2, 3}), TOWN);
    for (const u32 henchman : GameGetAvailableHenchmen(*leader->player.instance))
        leader->Send(PartyInviteAgent{.agent = henchman});
    const u32 own = leader->Party().id, full = leader->Party().Size();
    for (const PartyListingMsg & tell : leader->Heard<PartyListingMsg>())
        if (std::u16string_view(tell.listing.leader) == u"Tilda Marrow")
            leader->Send(PartySearchRequest{.listing = tell.listing.id});
    Pass(game, 3100);
    EXPECT_EQ(leader->Party().henchmen.size(), full - 1) << "she would stay in the town";
    ASSERT_FALSE(leader->Heard<PartyRefusedMsg>().empty());
    EXPECT_NE(std::u16string_view(leader->Heard<PartyRefusedMsg>().back().text).find(u"Tilda Marrow"),
              std::u16string_view::npos);
    const auto ask = [&](TestPartyMember & mate) {
        mate.Send(PartyPostListing{.category = 1, .joinListing = own});
        leader->Send(PartySearchRequest{.listing = mate.Party().id});
        return leader->Party().players.size() * 10 + leader->Party().henchmen.size();
    };
    leader->Send(PartyPostListing{.category = 1});
    EXPECT_EQ(ask(*many), 10 + full - 1) << "nobody goes for nothing";
    EXPECT_EQ(ask(*guest), 20 + full - 2);
}

TEST(PeerParties, AreAskedOnceHoweverTheyPutIt) {
    constexpr u32 COMES_MS = 5100;
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    for (const u32 category : {1, 2, 3}) {
        leader->Send(PartyPostListing{.category = category});
        Pass(game, COMES_MS);
    }
    EXPECT_EQ(leader->Heard<PartyListingRequestsMsg>().size(), 1u);
    leader->Send(PartySearchWithdraw{.listing = leader->Heard<PartyListingRequestsMsg>()[0].listing});
    leader->Forget();
    leader->Send(PartyPostListing{.category = 1});
    Pass(game, COMES_MS);
    EXPECT_TRUE(leader->Heard<PartyListingRequestsMsg>().empty()) << "she was declined";
}

TEST(PeerParties, HearWhoDoesNotWantThem) {
    constexpr u32 THINKS_MS = 3000;
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN),
               asker = Come(game, {.name = u"Oda Fen"}, TOWN);
    leader->Send(PartyPostListing{.category = 1});
    const u32 own = leader->Party().id;
    asker->Send(PartyPostListing{.category = 1, .joinListing = own});
    asker->Send(PartySearchWithdraw{.listing = own});
    asker->Send(PartySearchRequest{.listing = own});
    leader->Send(PartySearchWithdraw{.listing = asker->Party().id});
    EXPECT_FALSE(leader->Reads(u"has declined")) << "she has only changed her mind";
    EXPECT_TRUE(asker->Reads(u"Maren Tal has declined."));
    for (const PartyListingMsg & tell : asker->Heard<PartyListingMsg>())
        if (std::u16string_view(tell.listing.leader) == u"Osric Plume")
            asker->Send(PartySearchRequest{.listing = tell.listing.id});
    Pass(game, THINKS_MS + 100);
    EXPECT_TRUE(asker->Reads(u"Osric Plume has declined."));
}

// Who asks whom stays known whatever else happens, and a listing is its party's, not that of who has left it.
TEST(PeerParties, KnowWhoAsksThem) {
    constexpr u32 LEVEL = 4;
    PeerGame game;
    const auto leader = Come(game, {.name = u"Maren Tal"}, TOWN);
    GameCharacter kept = {.name = u"Oda Fen",
                          .appearance =
                              CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, PROFESSION_ASHREADER)};
    auto member = Come(game, kept, TOWN);
    member->Join(*leader);
    leader->Send(PartyPostListing{.category = 1});
    const u32 own = leader->Party().id;
    EXPECT_EQ(member->Heard<PartyOwnListingMsg>().back().listing, own);

    std::vector<std::unique_ptr<TestPartyMember>> askers;
    for (const char16_t * name : {u"Josk Tarrow", u"Hedda Quill"}) {
        askers.push_back(Come(game, {.name = name}, TOWN));
        askers.back()->Send(PartyPostListing{.category = 1, .joinListing = own});
    }
    leader->Forget();
    leader->Send(HeroAdd{.hero = HERO});
    leader->Send(PartySearchRequest{.listing = askers[0]->Party().id});  // he is welcome
    EXPECT_EQ(leader->Mates().size(), 3u);
    EXPECT_TRUE(leader->Heard<PartyOwnListingMsg>().empty()) << "his client would forget the other one";
    const auto knows = [&](TestPartyMember & mate) {
        const auto asks = mate.Heard<PartyListingRequestsMsg>();
        return !asks.empty() && asks.back().listing == askers[1]->Party().id && asks.back().theyRequested;
    };
    EXPECT_TRUE(knows(*askers[0])) << "he is one of those who are asked now";
    member = Come(game, member->Leave(), TOWN, TOWN);
    EXPECT_TRUE(knows(*member));

    ChatSay whisper = {};  // to one whom nobody plays
    GameCopyText(whisper.text, u"\"hob larkin,How hard is it?");
    member->Send(whisper);
    ASSERT_EQ(member->Heard<ChatNamedMsg>().size(), 1u);
    EXPECT_EQ(std::u16string_view(member->Heard<ChatNamedMsg>()[0].name), u"Hob Larkin");

    askers[0]->Send(PartyLeave{});
    EXPECT_EQ(askers[0]->Heard<PartyOwnListingMsg>().back().listing, 0u);
    leader->Leave();
    const auto look = [&] { return askers[1]->Heard<PartyListingMsg>().back().listing; };
    EXPECT_EQ(std::u16string_view(look().leader), u"Oda Fen");
    EXPECT_EQ(look().primary, PROFESSION_ASHREADER);
    member->Send(LearnSetSecondary{.agent = member->player.agent, .profession = PROFESSION_LAMPBEARER});
    EXPECT_EQ(look().secondary, PROFESSION_LAMPBEARER);
    game.Run([&] { GameGainExperience(member->player, CharLevelGetExperience(LEVEL)); });
    EXPECT_EQ(look().level, LEVEL);
    for (const u32 henchman : GameGetAvailableHenchmen(*member->player.instance))
        EXPECT_TRUE(std::ranges::any_of(member->Heard<CharUpdateMsg>(), [=](const CharUpdateMsg & update) {
            return update.agent == henchman && update.kind == CHAR_UPDATE_LEVEL && update.value == LEVEL;
        })) << "who waits is as good as whoever looks at him";
}

TEST(PeerParties, HearWhomHeHelps) {
    constexpr u32 LAMPLIGHT = 4;
    PeerGame game;
    game.areMonstersPassive = true;
    const auto healer = Come(game, {.name = u"Maren Tal"}, WILDS),
               other = Come(game, {.name = u"Oda Fen"}, WILDS),
               stranger = Come(game, {.name = u"Josk Tarrow"}, WILDS);
    healer->Say(u"#hello");
    EXPECT_TRUE(healer->Reads(u"You are alone in your party"));
    healer->Forget();
    other->Join(*healer);
    healer->Say(u"#hello");
    EXPECT_FALSE(healer->Reads(u"You are alone in your party"));

    GameFindPlayerAgent(healer->player)->skillBar->SetSlot(0, LAMPLIGHT, 0);
    healer->Send(SkillUse{
        .agent = healer->player.agent, .skill = LAMPLIGHT, .target = other->player.agent, .isCalled = 1});
    const auto heard = other->Heard<ChatAgentMsg>();
    ASSERT_EQ(heard.size(), 1u);
    EXPECT_EQ(heard[0].agent, healer->player.agent);
    EXPECT_NE(std::u16string_view(heard[0].text).find(u"Oda Fen"), std::u16string_view::npos);
    EXPECT_TRUE(stranger->Heard<ChatAgentMsg>().empty());
}

TEST(PeerParties, AFlagGoesWithWhoHasPutItDown) {
    PeerGame game;
    game.areMonstersPassive = true;
    auto leader = Come(game, {.name = u"Maren Tal"}, WILDS);
    const auto member = Come(game, WithHeroes(u"Oda Fen", {HERO}), WILDS);
    member->Join(*leader);
    const u32 hero = GameGetHeroAgentId(member->player, HERO);
    const auto isPosted = [&] {
        return GameFindFollower(*member->player.instance, hero)->partyFlagPosition.has_value();
    };
    leader->Send(MapPartyFlag{.point = {100, -7000}});
    EXPECT_TRUE(isPosted());
    EXPECT_EQ(member->Heard<MapFlagMsg>().back().point.x, 100);
    member->Send(PartyLeave{});
    EXPECT_FALSE(isPosted());
    EXPECT_TRUE(std::isinf(member->Heard<MapFlagMsg>().back().point.x));
    EXPECT_TRUE(std::isinf(leader->Heard<MapFlagMsg>().back().point.x)) << "it commands nobody any more";
    leader->Send(MapPartyFlag{.point = {200, -7000}});
    member->Join(*leader);
    EXPECT_TRUE(isPosted()) << "it stands already";
    EXPECT_EQ(member->Heard<MapFlagMsg>().back().point.x, 200);
    leader.reset();
    EXPECT_FALSE(isPosted());
    EXPECT_TRUE(std::isinf(member->Heard<MapFlagMsg>().back().point.x));
}

TEST(PeerParties, NobodyGoesBackToTheFlagWhereAllHaveFallen) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = Come(game, WithHeroes(u"Maren Tal", {HERO, OTHER_HERO}), WILDS);
    GameInstance & here = *leader->player.instance;
    const u32 heroes[] = {GameGetHeroAgentId(leader->player, HERO),
                          GameGetHeroAgentId(leader->player, OTHER_HERO)};
    const Coord2f start = GameGetPosition(here, *GameFindPlayerAgent(leader->player)),
                  far = {start.x, start.y + 1000};
    leader->Send(MapPartyFlag{.point = far});
    leader->Send(MapHeroFlag{.agent = heroes[0], .point = far});
    game.Run([&] {
        for (const u32 agent : {heroes[0], heroes[1], leader->player.agent}) {
            GameTeleport(here, *GameFindAgent(here, agent), {far.x, far.y});
            GameKill(here, *GameFindAgent(here, agent));
        }
    });
    Pass(game, 18000);
    for (const u32 hero : heroes) {
        EXPECT_FALSE(GameFindAgent(here, hero)->IsDead());
        EXPECT_LT(GameGetDistance(here, *GameFindAgent(here, hero), *GameFindPlayerAgent(leader->player)),
                  500);
    }
    std::map<u32, Coord2f> flags;  // as his client shows them
    for (const MapFlagMsg & tell : leader->Heard<MapFlagMsg>()) flags[tell.agent] = tell.point;
    EXPECT_EQ(flags.size(), 2u);
    for (const auto & [agent, point] : flags) EXPECT_TRUE(std::isinf(point.x)) << agent;
}

TEST(PeerParties, WhoIsFetchedStandsBesideHisLeader) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto leader = Come(game, WithHeroes(u"Maren Tal", {HERO, OTHER_HERO}), WILDS);
    GameInstance & here = *leader->player.instance;
    GameTeleport(here, *GameFindPlayerAgent(leader->player), {3000, -4000});
    Pass(game, 100);
    const u32 all[] = {leader->player.agent, GameGetHeroAgentId(leader->player, HERO),
                       GameGetHeroAgentId(leader->player, OTHER_HERO)};
    for (const u32 one : all)
        for (const u32 other : all) {
            if (one >= other) continue;
            const f32 way = GameGetDistance(here, *GameFindAgent(here, one), *GameFindAgent(here, other));
            EXPECT_GT(way, 25) << one << ' ' << other;
            EXPECT_LT(way, 500) << one << ' ' << other;
        }
}

TEST(PeerParties, HearWhichHeroCannot) {
    PeerGame game;
    game.areMonstersPassive = true;
    const auto owner = Come(game, WithHeroes(u"Maren Tal", {HERO}), WILDS);
    GameAgent & hero = *GameFindAgent(*owner->player.instance, GameGetHeroAgentId(owner->player, HERO));
    hero.energy = 0;
    const auto & slots = hero.skillBar->slots;
    const auto skill =
        std::ranges::find_if(slots, [](const auto & slot) { return ConstSkillGet(slot.skill).energy; });
    ASSERT_NE(skill, std::end(slots));
    owner->Send(HeroUseSkill{.agent = hero.id, .skill = skill->skill, .target = hero.id});
    const auto notices = owner->Heard<ChatNoticeMsg>();
    ASSERT_FALSE(notices.empty());
    const CodedChar * const why =
        TextEncode(TextId{1864}, {{TEXT_CODED1, TextEncode(ConstHeroGet(HERO).nameText)},
                                  {TEXT_CODED2, TextEncode(TextId{27314})}});
    EXPECT_TRUE(TextIsSame(reinterpret_cast<const CodedChar *>(notices.back().text), why));
}

TEST(PeerParties, HeroesKeepWhatTheyWereTold) {
    constexpr u32 RANK = 3;
    PeerGame game;
    auto owner = Come(game, {.name = u"Maren Tal"}, TOWN);
    for (const u32 hero : {HERO, OTHER_HERO}) owner->Send(HeroAdd{.hero = hero});
    const auto ranks = [&](u32 hero) {
        u32 sum = 0;
        for (u32 attribute = 0; attribute < ATTRIBUTES; ++attribute)
            sum += GameGetHeroAttributes(owner->player, hero).GetRank(attribute);
        return sum;
    };
    EXPECT_GT(ranks(HERO), 0u) << "nobody has to spend his points for him";
    const u32 agent = GameGetHeroAgentId(owner->player, HERO),
              primary = GameGetProfessions(owner->player, {GameCharRef::HERO, HERO}).primary,
              secondary = primary == PROFESSION_STORMCALLER ? PROFESSION_LAMPBEARER : PROFESSION_STORMCALLER;
    u32 attribute = 0;  // of the second profession
    while (ConstAttribGet(attribute).profession != secondary || ConstAttribGet(attribute).isPrimary)
        ++attribute;
    owner->Send(LearnSetSecondary{.agent = agent, .profession = secondary});  // these two, as a template does
    owner->Send(AttribSetAll{.agent = agent, .attributes = {1, {attribute}}, .bases = {1, {RANK}}});
    EXPECT_EQ(ranks(HERO), RANK);
    owner->Send(AttribIncrease{.agent = agent, .sequence = 7, .attribute = attribute});
    const AllAttribsMsg told = owner->Heard<AllAttribsMsg>().back();
    EXPECT_EQ(told.agent, agent);
    EXPECT_EQ(told.sequence, 7u);
    EXPECT_EQ(told.available, told.total - 10);  // 1 + 2 + 3 + 4

    owner = Come(game, owner->Leave(), WILDS, TOWN);
    EXPECT_EQ(ranks(HERO), RANK + 1);
    const GameAgent & self = *GameFindAgent(*owner->player.instance, GameGetHeroAgentId(owner->player, HERO));
    EXPECT_EQ(GameGetAttributeRank(self, attribute), RANK + 1) << "his skills go by it";
    EXPECT_EQ(GameGetProfessions(owner->player, {GameCharRef::HERO, HERO}).secondary, secondary);
    EXPECT_GT(ranks(OTHER_HERO), RANK + 1);

    owner->Send(
        AttribSetAll{.agent = self.id, .attributes = {1, {attribute}}, .bases = {1, {ATTRIB_MAX_BASE}}});
    const u32 first = ranks(HERO);
    EXPECT_LT(first, u32{ATTRIB_MAX_BASE}) << "his points do not reach yet";
    game.Run([&] { GameGainExperience(owner->player, 20000); });
    EXPECT_GT(ranks(HERO), first);
    owner = Come(game, owner->Leave(), TOWN, WILDS);
    game.Run([&] { GameGainExperience(owner->player, 200000); });
    EXPECT_EQ(ranks(HERO), u32{ATTRIB_MAX_BASE});
}

// All of them land where their leader does, and in the districts that they play in.
TEST(PeerParties, TravelToOnePlace) {
    constexpr u32 GERMAN = 2;
    const TestFolder folder;
    Peer peer({.folder = folder.Path(), .keys = TestPeerKeys()});
    peer.Advance(1);
    peer.Run([&] {
        PeerGame & game = peer.Game();
        PeerAccount & account = *peer.Accounts().Find("player@sandbox.invalid");
        PeerCharacter & character = account.characters.front();
        const auto find = [&](u32 from, u32 to) {
            GameInstanceKey place;
            character.place = {from, from == CAPITAL ? TERRITORY_INTERNATIONAL : TERRITORY_EUROPE, 1,
                               from == CAPITAL ? 0 : GERMAN};
            EXPECT_EQ(peer.FindPlace(account, character, GameMakeTravelRequest(to), &place), NET_SUCCESS);
            return std::pair{place.territory, place.language};
        };
        character.saveData["district"] = "2 2";
        EXPECT_EQ(find(WILDS, CAPITAL), (std::pair{i32{TERRITORY_INTERNATIONAL}, 0u})) << "all meet there";
        EXPECT_EQ(find(CAPITAL, WILDS), (std::pair{i32{TERRITORY_EUROPE}, GERMAN})) << "his own again";
        EXPECT_EQ(find(TOWN, WILDS), (std::pair{i32{TERRITORY_EUROPE}, GERMAN}));

        const auto visitor = [&](const char16_t * name, u32 home, u32 map) {
            GameCharacter kept = {.name = name, .place = {map, TERRITORY_EUROPE, 1, 0}};
            kept.saveData[SAVE_KEY_HOME_MAP] = std::to_string(home);
            auto mate = Come(game, kept, map);
            mate->player.peer = &peer, mate->player.account = &account;
            return mate;
        };
        const auto leader = visitor(u"Maren Tal", TOWN, GAME_HALL_MAP),
                   member = visitor(u"Oda Fen", OUTPOST, GAME_HALL_MAP);
        member->Join(*leader);
        leader->character.saveData["district"] = "2 0", member->character.saveData["district"] = "2 2";
        leader->Send(PartyTravelBackRequest{});
        for (TestPartyMember * one : {leader.get(), member.get()}) {
            const auto travels = one->Heard<MissionTravelMsg>();
            ASSERT_EQ(travels.size(), 1u);
            EXPECT_EQ(travels[0].map, TOWN);
        }

        const auto first = visitor(u"Asha Reed", TOWN, MAP_BREAKWATER);
        TestPartyMember second(game, {.name = u"Tilda Moor"},
                               MAP_BREAKWATER);  // still loads it, and need not go there alone
        second.player.peer = &peer, second.player.account = &account;
        second.Join(*first);
        first->Send(PartyTravelBackRequest{});
        for (TestPartyMember * one : {first.get(), &second})
            EXPECT_EQ(one->Heard<MissionTravelMsg>().size(), 1u);

        const auto home = visitor(u"Sorrel Reed", TOWN, WILDS);
        const Coord2f gate = GameGetMap(WILDS).portals[0].point;
        const auto stand = [&](f32 away) {
            GameTeleport(*home->player.instance, *GameFindPlayerAgent(home->player),
                         {gate.x, gate.y + away, 0});
        };
        stand(90);
        home->Leave();
        home->Enter(WILDS, WILDS);  // as if there were no room for him but in the gate
        home->player.account = &account;
        home->Show();
        Pass(game, 100);
        EXPECT_TRUE(home->Heard<MissionTravelMsg>().empty());
        stand(200);
        Pass(game, 100);
        stand(0);
        Pass(game, 100);
        EXPECT_EQ(home->Heard<MissionTravelMsg>().size(), 1u);

        constexpr u32 SIGNS_UP = 4;  // the battle that one registers for
        const auto fighter = visitor(u"Asha Reed", TOWN, TIDETURN);
        for (const u32 hero : {1, 2, 3}) fighter->Send(HeroAdd{.hero = hero});
        GamePartySetState(fighter->Party(), PARTY_IS_LOCKED);
        fighter->Send(PartyStartBattle{.battle = SIGNS_UP});
        Pass(game, 1000 * TOURNAMENT_WAIT_SECONDS - 1000);
        EXPECT_TRUE(fighter->Heard<MissionTravelMsg>().empty());
        Pass(game, 2000);
        ASSERT_EQ(fighter->Heard<MissionTravelMsg>().size(), 1u);
        EXPECT_EQ(fighter->Heard<MissionTravelMsg>()[0].map, ARENA);

        const auto late = visitor(u"Josk Tarrow", TOWN, ARENA);
        Pass(game, 500);
        late->player.instance->states.Get<GameMatch>().isOn = false;
        Pass(game, 10500);
        EXPECT_EQ(late->Heard<MissionTravelMsg>().size(), 1u);
        EXPECT_TRUE(late->Reads(u"0 to 0. You will return in a moment."));
    });
}
