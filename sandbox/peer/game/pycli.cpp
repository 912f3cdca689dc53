// Parties: everybody begins in one of his own. They travel together, and wait ten minutes for who was cut off. Two strangers
// in each town invite whoever is alone, and leave him again after a while; the player's companion accepts any invitation, and
// they decline.
#include "qv/party/pycli.h"
#include "base/rtl/time.h"
#include "net/gamelib/gmterritory.h"
#include "qv/char/chcli.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/chcli.h"
#include "qv/state/msg/comm.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/content/maps/files.h"
#include "sandbox/peer/game/gamefollow.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamehero.h"
#include "sandbox/peer/game/gameitems.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include "sandbox/peer/game/gameskills.h"
#include "sandbox/peer/game/gametalk.h"
#include "sandbox/peer/server/peer.h"
#include <algorithm>
#include <cmath>
#include <list>
#include <ranges>
#include <set>

namespace {

constexpr u32 TOWN = 5, WILDS = 6, MATCH = 7, CAMP = 60,
              OFFERS_MISSIONS = 63;  // src/qv/const/mission

struct Person {
    const char16_t * name;
    Profession profession;
    u32 sex, face, hair, hairColor;

    u32 Appearance() const {
        return CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, profession) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_SEX, sex) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_FACE, face) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, hair) |
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_COLOR, hairColor);
    }
};
constexpr u32 STRANGERS = 2, OFFERED = 4;
constexpr struct Company {  // in each place: that of its ground, or the first one
    u32 ground;
    Person strangers[STRANGERS];
    Person people[OFFERED];  // henchmen
} COMPANIES[] = {
    {MAP_TOWN,
     {{u"Corrie Vane", PROFESSION_SHIELDSWORN, 1, 0, 3, 0},
      {u"Bertil Oake", PROFESSION_LAMPBEARER, 0, 1, 1, 1}},
     {{u"Alden Frew", PROFESSION_SHIELDSWORN, 0, 0, 2, 2},
      {u"Sister Oona", PROFESSION_LAMPBEARER, 1, 3, 4, 3},
      {u"Kestrin", PROFESSION_THORNWALKER, 1, 1, 1, 4},
      {u"Mottle", PROFESSION_ASHREADER, 0, 3, 3, 5}}},
    {MAP_HERON,
     {{u"Wat Ollery", PROFESSION_THORNWALKER, 0, 2, 2, 0},
      {u"Hanne Tide", PROFESSION_REEDKEEPER, 1, 4, 0, 1}},
     {{u"Brida Flint", PROFESSION_REEDKEEPER, 1, 2, 2, 2},
      {u"Osk", PROFESSION_THORNWALKER, 0, 3, 4, 3},
      {u"Brother Wend", PROFESSION_LAMPBEARER, 0, 1, 0, 4},
      {u"Tarra Sedge", PROFESSION_DUSKHAND, 1, 0, 3, 5}}},
    {MAP_MOLE,
     {{u"Jessamy Crake", PROFESSION_STORMCALLER, 1, 3, 4, 0},
      {u"Torben Rill", PROFESSION_SHIELDSWORN, 0, 4, 1, 1}},
     {{u"Harl Stonecrop", PROFESSION_SHIELDSWORN, 0, 1, 4, 2},
      {u"Merrin Gale", PROFESSION_STORMCALLER, 1, 1, 0, 3},
      {u"Sister Pell", PROFESSION_LAMPBEARER, 1, 4, 2, 4},
      {u"Grist", PROFESSION_DUSKHAND, 0, 0, 1, 5}}},
    {MAP_TIDETURN,
     {{u"Quentin Sparr", PROFESSION_DUSKHAND, 0, 2, 4, 0},
      {u"Idony Marsh", PROFESSION_MIRRORWRIGHT, 1, 2, 2, 1}},
     {{u"Kit Barrow", PROFESSION_DUSKHAND, 0, 3, 2, 2},
      {u"Ravenna Shaw", PROFESSION_SHIELDSWORN, 1, 0, 1, 3},
      {u"Silvan Moth", PROFESSION_MIRRORWRIGHT, 0, 3, 3, 4},
      {u"Orla Quick", PROFESSION_LAMPBEARER, 1, 3, 0, 5}}},
    {MAP_AMBER,
     {{u"Fiora Calend", PROFESSION_KITHSINGER, 1, 1, 0, 0},
      {u"Dante Moraine", PROFESSION_ASHREADER, 0, 1, 2, 1}},
     {{u"Ramiro Sole", PROFESSION_KITHSINGER, 0, 3, 1, 2},
      {u"Ines Calvarre", PROFESSION_SHIELDSWORN, 1, 4, 3, 3},
      {u"Father Lumo", PROFESSION_LAMPBEARER, 0, 1, 4, 4},
      {u"Zuleika Marr", PROFESSION_STORMCALLER, 1, 2, 2, 5}}},
    {MAP_TARN,
     {{u"Orm Haldane", PROFESSION_SHIELDSWORN, 0, 4, 3, 0},
      {u"Vigdis Rowe", PROFESSION_STORMCALLER, 1, 0, 1, 1}},
     {{u"Hakkon Dray", PROFESSION_SHIELDSWORN, 0, 1, 0, 2},
      {u"Sunniva", PROFESSION_ASHREADER, 1, 3, 4, 3},
      {u"Old Ketil", PROFESSION_LAMPBEARER, 0, 1, 3, 6},
      {u"Eira Fell", PROFESSION_THORNWALKER, 1, 1, 0, 5}}},
    {MAP_REEDGATE,
     {{u"Sibley Crane", PROFESSION_REEDKEEPER, 1, 4, 3, 0},
      {u"Lewin Ash", PROFESSION_LAMPBEARER, 0, 1, 4, 1}},
     {{u"Dag Hollin", PROFESSION_REEDKEEPER, 0, 0, 1, 2},
      {u"Maeve Torrin", PROFESSION_LAMPBEARER, 1, 2, 1, 3},
      {u"Pike", PROFESSION_THORNWALKER, 0, 2, 3, 4},
      {u"Ulla Renn", PROFESSION_ASHREADER, 1, 0, 2, 5}}},
};
constexpr u32 HENCHMEN = OFFERED * ArrayLength(COMPANIES);
constexpr const Person & HenchmanOf(u32 kind) { return COMPANIES[kind / OFFERED].people[kind % OFFERED]; }
constexpr u32 HENCHMAN_CLASS = CHAR_OWNER_CLASS + 200;

struct Parties {
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::map<u32, GameParty> parties;
    std::set<std::pair<u32, u32>> invites;  // from, to
    u32 lastId = 0;
    GameBot strangers[STRANGERS];
};

struct AllFellows {  // of the whole game: they outlive the lands where they were
    static constexpr Topic TOPIC = TOPIC_PYCLI;

    std::list<std::shared_ptr<GamePartyGroup>> all;  // the newest first
    u32 lastTravelId = 0;
};

}  // namespace

static u32 CompanyOf(const GameInstance & instance) {
    const auto found = std::ranges::find(COMPANIES, GameGetMap(instance.place.map).file, &Company::ground);
    return found == std::end(COMPANIES) ? 0 : static_cast<u32>(found - COMPANIES);
}
static Parties & In(GameInstance & instance) { return instance.states.Get<Parties>(); }
static GameMember & As(GamePlayer & player) { return player.states.Get<GameMember>(); }

GameParty * GameFindParty(GameInstance & instance, u32 id) {
    const auto found = In(instance).parties.find(id);
    return found == In(instance).parties.end() ? nullptr : &found->second;
}
GameParty * GameGetParty(const GamePlayer & player) { return As(const_cast<GamePlayer &>(player)).party; }
static u32 HeroesToCome(const GamePlayer & player) {
    return static_cast<u32>(player.character->saveData["heroes"].size());
}
u32 GameParty::Movers() const {
    usize count = players.size() + heroes.size();
    for (const GamePlayer * player : players)
        if (!player->hasLoadedMap) count += HeroesToCome(*player);
    return static_cast<u32>(count);
}
// Into the wilds go all who have come together at one of their gates.
static u32 MostIn(const GameInstance & instance) {
    constexpr u32 MOST = 8;
    const u32 map = instance.place.map;
    return GameIsExplorable(map) ? MOST : ConstMissionGet(map).partySize;
}
bool GamePartyIsFull(const GameParty & party, const GameInstance & instance, u32 more) {
    return party.Size() + more > MostIn(instance);
}

bool GameIsOneTeam(const GamePlayer & speaker, const GamePlayer & other) {
    if (speaker.isObserver || other.isObserver) return other.isObserver;
    if (ConstMissionGet(speaker.instance->place.map).type == MISSION_TYPE_MATCH)
        return speaker.team == other.team;
    return &speaker == &other || (GameGetParty(speaker) && GameGetParty(speaker) == GameGetParty(other));
}

void GameRefuse(GamePlayer & player, const char16_t * text) {
    PartyRefusedMsg tell = {.code = PARTY_REFUSED};
    GameCopyText(tell.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, text}}));
    player.Send(tell);
}

// --- telling

// To all who know who is in it: themselves, parties that have invited each other, and who watches.
template <class Record>
static void TellAbout(const GameParty & party, const Record & record) {
    GameInstance & here = *party.instance;
    GameSendParty(party, record);
    for (const auto & [from, to] : In(here).invites)
        if (from == party.id || to == party.id)
            if (const GameParty * const other = GameFindParty(here, from == party.id ? to : from))
                GameSendParty(*other, record);
    for (GamePlayer * player : here.players)
        if (player->isObserver && As(*player).isTold) player->Send(record);
}

static PartyPlayerMsg Describe(const GameParty & party, GamePlayer & player) {
    return {.party = party.id, .player = player.number, .flags = As(player).flags};
}
static PartyHenchmanMsg Describe(const GameParty & party, const GameParty::Henchman & henchman) {
    const Person & row = HenchmanOf(henchman.kind);
    PartyHenchmanMsg tell = {.party = party.id,
                             .agent = henchman.agent,
                             .profession = row.profession,
                             .level = GameGetLevel(*party.players[0])};
    GameCopyText(tell.name, row.name);
    return tell;
}
static PartyHeroMsg Describe(const GameParty & party, const PartyHero & hero) {
    return {
        .party = party.id, .agent = hero.agent, .owner = hero.owner, .hero = hero.hero, .level = hero.level};
}
static void TellAll(GamePlayer & to, const GameParty & party) {
    to.Send(PartyAddedMsg{.party = party.id});
    for (GamePlayer * player : party.players) to.Send(Describe(party, *player));
    for (const GameParty::Henchman & henchman : party.henchmen) to.Send(Describe(party, henchman));
    for (const PartyHero & hero : party.heroes) to.Send(Describe(party, hero));
    for (const u32 agent : party.teamAgents) to.Send(PartyTeamAgentMsg{.party = party.id, .agent = agent});
}
static void TellOwn(GamePlayer & player) {  // who comes, or has another one
    const GameParty & party = *GameGetParty(player);
    TellAll(player, party);
    player.Send(OwnPartyMsg{.party = party.id});
    player.Send(PartyStateMsg{.state = party.state});
    As(player).isTold = true;
    for (GamePlayer * other : party.players)
        if (const u32 called = As(*other).called)
            player.Send(PartyCalledTargetMsg{.player = other->number, .agent = called});
    for (const auto & [from, to] : In(*player.instance).invites) {
        const GameParty * const other = GameFindParty(*player.instance, from == party.id ? to : from);
        if ((from != party.id && to != party.id) || !other) continue;
        TellAll(player, *other);
        player.Send(PartyInviteMsg{.party = other->id,
                                   .invite = from == party.id ? PARTY_INVITE_OUT : PARTY_INVITE_IN});
    }
    GameSetPartyFlag(player, party.flag.point, party.flag.plane);
}

void GamePartySetState(GameParty & party, u32 state) {
    party.state = state;
    GameSendParty(party, PartyStateMsg{.state = state});
}
static void Unlock(GameParty & party) {
    if (party.state & PARTY_IS_LOCKED) GamePartySetState(party, party.state & ~u32{PARTY_IS_LOCKED});
}
// Another one leads. He has not heard between which battles they choose; and before they set out, they go the harder way only
// if he could choose it, and so sees that they do.
static void FollowLeader(GameParty & party) {
    const bool isDecided = !GameIsOutpost(party.instance->place.map);
    const u32 mode = isDecided || GameMayGoHard(*party.players[0]) ? party.partyGroup->mode : 0;
    const u32 state = (party.state & ~u32{PARTY_IS_LOCKED | PARTY_IS_HARD_MODE}) | mode;
    if (state != party.state) GamePartySetState(party, state);
}

static constexpr char STAYS_ALONE[] = "declines strangers";

// Over the heads of leaders stands how many they are.
static void TellLeader(GamePlayer & seer, const GameAgent & agent) {
    const GameParty * const party = agent.player ? GameGetParty(*agent.player) : nullptr;
    if (!party) return;
    const bool leads = agent.player == party->players[0] && party->players.size() > 1;
    seer.Send(CharPartySizeMsg{.player = agent.player->number, .size = leads ? party->Size() : 0});
}
static void Refresh(GameInstance & instance, const GameParty & party) {
    for (const GameParty::Henchman & henchman : party.henchmen)  // they go with whoever leads now
        if (GameFollower * const follower = GameFindFollower(instance, henchman.agent))
            follower->leader = party.players[0]->agent;
    for (GamePlayer * player : party.players) {
        GameSendProperty(*player, TellLeader);
        if (player->isTravelling || !player->hasLoadedMap) continue;  // he brings those of before
        std::string & henchmen = player->character->saveData["henchmen"] = "";
        for (const GameParty::Henchman & henchman : party.henchmen)
            if (player == party.players[0]) henchmen += static_cast<char>('0' + henchman.kind);
    }
    GameListingRefresh(instance, party.id);
}

// --- who belongs together
//
//                        HERE      DISCONNECTED                      CALLED      ELSEWHERE
// He leaves their land:  DISCONNECTED   -                            -           -
// He comes to it:        -         HERE, if his place is free   HERE        HERE, if his place is free
// He comes elsewhere:    -         ELSEWHERE; but if nobody of  ELSEWHERE   -
//                                  them is left there, all the
//                                  others are CALLED after him
// They go on:            CALLED    CALLED                       CALLED      forgotten
//
// He leaves their land also when his line breaks, when he logs out in the wilds, and to watch a match. Who takes leave is
// forgotten, as who logs out elsewhere does, and who has been away for ten minutes counts as that.

static AllFellows & All(PeerGame & game) { return game.states.Get<AllFellows>(); }

static bool IsAwaited(const GamePartyGroup::Member & member) {
    return member.where != GamePartyGroup::HERE && TimeGetRealTime() - member.left < 10 * GAME_MINUTE;
}
static auto FindMember(GamePartyGroup & partyGroup, const GameCharacter & character) {
    return std::ranges::find(partyGroup.members, character.name, &GamePartyGroup::Member::name);
}
static const GamePartyGroup::Member * FindAwaited(GamePartyGroup & partyGroup,
                                                  const GameCharacter & character) {
    const auto member = FindMember(partyGroup, character);
    return member != partyGroup.members.end() && IsAwaited(*member) ? &*member : nullptr;
}
static void Forget(GamePartyGroup & partyGroup, const GameCharacter & character) {
    std::erase_if(partyGroup.members, [&](const auto & one) { return one.name == character.name; });
}

static std::shared_ptr<GamePartyGroup> NewFellows(const GamePartyGroup & partyGroup) {
    auto & all = All(*GetPeerGame()).all;
    std::erase_if(all, [](const auto & one) {
        return one.use_count() == 1 && std::ranges::none_of(one->members, IsAwaited);
    });
    return all.emplace_front(std::make_shared<GamePartyGroup>(partyGroup));
}
// They are the same there, whoever of them comes first. Whom nobody plays stays behind.
static std::shared_ptr<GamePartyGroup> SetOut(GamePartyGroup & previous, const GameInstanceKey & place,
                                              u32 gate) {
    const auto goes = [](const GamePartyGroup::Member & member) {
        return !member.isBot && member.where != GamePartyGroup::ELSEWHERE;
    };
    GamePartyGroup next = {
        .place = place, .gate = gate, .call = ++All(*GetPeerGame()).lastTravelId, .mode = previous.mode};
    std::ranges::copy_if(previous.members, std::back_inserter(next.members), goes);
    std::erase_if(previous.members, goes);
    for (GamePartyGroup::Member & member : next.members)
        if (std::exchange(member.where, GamePartyGroup::CALLED) == GamePartyGroup::HERE)
            member.left = TimeGetRealTime();
    return NewFellows(next);
}

const GamePartyGroup * GameFindDepartedGroup(PeerGame & game, const GameCharacter & character) {
    for (const auto & partyGroup : All(game).all)
        if (const auto * member = FindAwaited(*partyGroup, character);
            member && member->where == GamePartyGroup::CALLED)
            return partyGroup.get();
    return nullptr;
}
u32 GameGetLastTravelId(PeerGame & game) { return All(game).lastTravelId; }

// --- members

static GameParty & NewParty(GameInstance & instance, std::shared_ptr<GamePartyGroup> partyGroup = nullptr) {
    Parties & all = In(instance);
    GameParty & party = all.parties[++all.lastId];
    party.id = all.lastId;
    party.instance = &instance;
    party.partyGroup = partyGroup ? partyGroup : NewFellows({.place = instance.place});
    party.state = party.partyGroup->mode;
    return party;
}
static GameParty * FindParty(GameInstance & instance, const GamePartyGroup & partyGroup) {
    for (auto & [id, party] : In(instance).parties)
        if (party.partyGroup.get() == &partyGroup) return &party;
    return nullptr;
}
bool GameIsPartyHere(GameInstance & instance, const std::u16string & name) {
    return std::ranges::any_of(In(instance).parties, [&](const auto & each) {
        return std::ranges::count(each.second.partyGroup->members, name, &GamePartyGroup::Member::name) != 0;
    });
}
static void TellInvite(const GameParty & party, u32 other, PartyInvite invite, bool isGone) {
    GameSendParty(party, PartyInviteMsg{.party = other, .invite = invite, .isRemoved = isGone});
}
static void EndInvite(GameInstance & instance, u32 from, u32 to) {
    if (!In(instance).invites.erase({from, to})) return;
    const bool isInvitedToo = In(instance).invites.contains({to, from});
    const auto tell = [&](u32 own, u32 other, PartyInvite invite) {
        const GameParty * const party = GameFindParty(instance, own);
        if (!party) return;
        TellInvite(*party, other, invite, true);
        if (!isInvitedToo) GameSendParty(*party, PartyRemovedMsg{.party = other});
    };
    tell(from, to, PARTY_INVITE_OUT);
    tell(to, from, PARTY_INVITE_IN);
}
// They ask whoever is alone, and come between nobody and his company.
static void EndStrangersInvite(const GameParty & party) {
    if (const GameParty * const theirs = GameGetParty(In(*party.instance).strangers[0].player))
        EndInvite(*party.instance, theirs->id, party.id);
}
// Who lives here stays; the others are gone.
static void SendHome(GameParty & party) {
    for (const GameParty::Henchman & henchman : std::exchange(party.henchmen, {}))
        GameRemoveFollower(*party.instance, henchman.agent);
}
// Nobody of them is here any more. Some may come back.
static void EndParty(GameParty & party) {
    GameInstance & here = *party.instance;
    SendHome(party);
    const auto invites = In(here).invites;
    for (const auto & [from, to] : invites)
        if (from == party.id || to == party.id) EndInvite(here, from, to);
    TellAbout(party, PartyRemovedMsg{.party = party.id});
    const u32 id = party.id;
    In(here).parties.erase(id);
    GameListingRefresh(here, id);
}

// Who led them leads them again when he is back. Clients have them in the order in which they hear of them: those behind him
// are told anew.
static void Take(GameParty & party, GamePlayer & player) {
    if (party.players.empty()) TellAbout(party, PartyAddedMsg{.party = party.id});
    GamePartyGroup & partyGroup = *party.partyGroup;
    if (FindMember(partyGroup, *player.character) == partyGroup.members.end())
        partyGroup.members.push_back({player.character->name, player.isBot});
    FindMember(partyGroup, *player.character)->where = GamePartyGroup::HERE;
    const auto rank = [&](const GamePlayer * one) { return FindMember(partyGroup, *one->character); };
    auto place =
        party.players.insert(std::ranges::upper_bound(party.players, rank(&player), {}, rank), &player);
    As(player).party = &party;
    TellAbout(party, Describe(party, player));
    if (place == party.players.begin()) FollowLeader(party);
    while (++place != party.players.end()) {
        GamePlayer & behind = **place;
        TellAbout(party, PartyMemberRemovedMsg{
                             .party = party.id, .member = PARTY_MEMBER_PLAYER, .memberId = behind.number});
        TellAbout(party, Describe(party, behind));
        if (const u32 called = As(behind).called)
            GameSendParty(party, PartyCalledTargetMsg{.player = behind.number, .agent = called});
    }
}
// With his heroes and creatures, who are given back.
static GameParty Drop(GameParty & party, GamePlayer & player) {
    GameParty his;
    const auto gone = [&](PartyMember member, u32 which) {
        TellAbout(party, PartyMemberRemovedMsg{.party = party.id, .member = member, .memberId = which});
    };
    const bool led = party.players[0] == &player;
    if (led) {  // his word goes with him
        GameSetPartyFlag(player, {INFINITY, INFINITY}, 0);
        const auto invites = In(*player.instance).invites;
        for (const auto & [from, to] : invites)
            if (from == party.id) EndInvite(*player.instance, from, to);
    }
    std::erase(party.players, &player);
    std::erase_if(party.heroes, [&](const PartyHero & hero) {
        if (hero.owner != player.number) return false;
        his.heroes.push_back(hero);
        gone(PARTY_MEMBER_HERO, hero.agent);
        return true;
    });
    std::erase_if(party.teamAgents, [&](u32 agent) {
        const GameFollower * const follower = GameFindFollower(*player.instance, agent);
        const bool isHis = follower && (follower->leader == player.agent ||
                                        std::ranges::count(his.heroes, follower->leader, &PartyHero::agent));
        if (!isHis) return false;
        his.teamAgents.push_back(agent);
        gone(PARTY_MEMBER_TEAM_AGENT, agent);
        return true;
    });
    gone(PARTY_MEMBER_PLAYER, player.number);
    if (led && !party.players.empty()) FollowLeader(party);
    const auto member = FindMember(*party.partyGroup, *player.character);
    if (member !=
        party.partyGroup->members.end()) {  // else they have gone on, or he has got another name since
        member->count = party.Size() + 1 + HeroesToCome(player);
        // As many as with whoever else is away, and comes back, too
        for (const GamePartyGroup::Member & other : party.partyGroup->members)
            if (other.where == GamePartyGroup::DISCONNECTED && IsAwaited(other))
                member->count = std::max(member->count, other.count);
        member->where = GamePartyGroup::DISCONNECTED;
        member->left = TimeGetRealTime();
    }
    const bool commandsNobody = party.heroes.empty() && party.henchmen.empty();
    if (!led && commandsNobody && std::isfinite(party.flag.point.x))
        GameSetPartyFlag(*party.players[0], {INFINITY, INFINITY}, 0);
    return his;
}
static void Bring(GameParty & party, const GameParty & his) {
    for (const PartyHero & hero : his.heroes) {
        TellAbout(party, Describe(party, hero));
        party.heroes.push_back(hero);
    }
    for (const u32 agent : his.teamAgents) {
        TellAbout(party, PartyTeamAgentMsg{.party = party.id, .agent = agent});
        party.teamAgents.push_back(agent);
    }
}

static void Move(GamePlayer & player, GameParty & to) {
    GameInstance & here = *player.instance;
    GameParty & from = *GameGetParty(player);
    const bool isTold = std::exchange(As(player).isTold, false);  // else he hears it all when his map stands
    const bool led = from.players[0] == &player;
    for (const auto & [one, other] : In(here).invites)  // they are no longer his
        if (isTold && (one == from.id || other == from.id)) {
            const u32 others = one == from.id ? other : one;
            player.Send(PartyInviteMsg{.party = others,
                                       .invite = one == from.id ? PARTY_INVITE_OUT : PARTY_INVITE_IN,
                                       .isRemoved = true});
            player.Send(PartyRemovedMsg{.party = others});
        }
    const GameParty his = Drop(from, player);
    Forget(*from.partyGroup, *player.character);
    Forget(*to.partyGroup, *player.character);  // if he led them once, he is a guest now
    As(player).flags &= PARTY_PLAYER_PRESENT;
    Take(to, player);
    Bring(to, his);
    if (isTold) TellOwn(player), GameSendOwnListing(player), GameSendTournaments(player);
    const u32 previous = from.id;
    if (from.players.empty()) {
        EndParty(from);
    } else {
        if (led) {  // these two were his word
            GameListingEnd(here, from.id);
            from.partyGroup->mode = 0;
            FollowLeader(from);
        }
        Refresh(here, from);
    }
    if (isTold) player.Send(PartyRemovedMsg{.party = previous});
    Refresh(here, to);
}
// Whom nobody plays has come for the leader's sake, and does not become one.
static void SendOffScripted(const GameParty & party, const GamePlayer & leader) {
    if (party.players[0] != &leader || leader.isBot) return;
    for (GamePlayer * other : std::vector(party.players))
        if (other->isBot) Move(*other, NewParty(*party.instance));
}
void GamePartyLeave(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    SendOffScripted(*party, player);
    if (party->players.size() > 1) return Move(player, NewParty(*player.instance));
    // Whose line is broken comes back without him, and neither waits for the other.
    Forget(*party->partyGroup, *player.character);
    party->partyGroup = NewFellows({.place = party->partyGroup->place,
                                    .mode = party->partyGroup->mode,
                                    .members = {{player.character->name, player.isBot}}});
}
void GamePartyMerge(const GameParty & from, GameParty & to) {
    EndInvite(*to.instance, to.id, from.id);  // also who has found them otherwise
    EndInvite(*to.instance, from.id, to.id);
    for (GamePlayer * player : std::vector(from.players)) Move(*player, to);
}

void GamePartyAddHero(GamePlayer & player, u32 hero, u32 agent, u32 level) {
    GameParty his;
    his.heroes.push_back({agent, player.number, hero, level});
    if (GameParty * party = GameGetParty(player)) Bring(*party, his), Refresh(*player.instance, *party);
}
void GamePartyAddTeamAgent(GamePlayer & player, u32 agent) {
    GameParty his;
    his.teamAgents.push_back(agent);
    if (GameParty * party = GameGetParty(player)) Bring(*party, his);
}
void GamePartyRemoveHero(GamePlayer & player, u32 agent) {
    GameParty * const party = GameGetParty(player);
    if (!party || !std::erase_if(party->heroes, [=](const PartyHero & hero) { return hero.agent == agent; }))
        return;
    TellAbout(*party,
              PartyMemberRemovedMsg{.party = party->id, .member = PARTY_MEMBER_HERO, .memberId = agent});
    Refresh(*player.instance, *party);
}
void GamePartyRemoveTeamAgent(GamePlayer & player, u32 agent) {
    GameParty * const party = GameGetParty(player);
    if (party && std::erase(party->teamAgents, agent))
        TellAbout(*party, PartyMemberRemovedMsg{
                              .party = party->id, .member = PARTY_MEMBER_TEAM_AGENT, .memberId = agent});
}

void GamePartyCall(GamePlayer & player, u32 agent) {  // 0: nobody any more
    As(player).called = agent;
    if (const GameParty * party = GameGetParty(player))
        GameSendParty(*party, PartyCalledTargetMsg{.player = player.number, .agent = agent});
}

static void Go(GameParty & party, u32 map);
static GameParty * LedBy(GamePlayer & player);  // null: somebody else leads it

// --- henchmen: they stand in towns, and go along outside

static GameAgent MakeHenchman(u32 kind, const Coord2f & point) {
    GameAgent agent = GameMakeNpc(CLASS_GUARD, HenchmanOf(kind).name, point);
    agent.ownerData = HENCHMAN_CLASS + kind;
    agent.level = GAME_LEVEL_OF_VIEWER;
    return agent;
}
static u32 TakeAlong(GamePlayer & leader, u32 kind) {
    GameAgent agent = MakeHenchman(kind, {});
    agent.skillBar = GameMakeStartingSkillBar(HenchmanOf(kind).profession);
    agent.level = GameGetLevel(leader);
    GameAgent & added = GameAddFollower(leader, agent);
    GameArm(*leader.instance, added, GameGetStartingGear(HenchmanOf(kind).profession));
    return added.id;
}
// Their clothes are those of their profession; what they hold has numbers that nobody else's things reach. Who sits has
// put it away.
static void TellHands(GamePlayer & seer, const GameAgent & agent) {
    constexpr u32 FIRST_ITEM = 90000;
    const u32 kind = agent.ownerData - HENCHMAN_CLASS;
    if (kind >= HENCHMEN || agent.status & CHAR_STATUS_SITTING) return;
    for (GameItem thing : GameGetStartingGear(HenchmanOf(kind).profession)) {
        if (thing.worn > EQUIP_OFF_HAND) continue;
        thing.id = FIRST_ITEM + 2 * kind + thing.worn;
        GameSendItem(seer, thing);
        seer.Send(CharEquippedMsg{.agent = agent.id, .slot = thing.worn, .item = thing.id});
    }
}
static void TellHenchmanClasses(GamePlayer & player) {
    for (u32 kind = 0; kind < HENCHMEN; ++kind) {
        const Person & row = HenchmanOf(kind);
        CharClassMsg tell = {.classId = HENCHMAN_CLASS + kind,
                             .appearance = row.Appearance(),
                             .flags = CHAR_CLASS_HENCHMAN | CHAR_CLASS_TARGET_WHEN_DEAD,
                             .profession = row.profession,
                             .level = GameGetLevel(player),
                             .scale = 1};
        GameCopyText(tell.name, TextEncode(TEXT_PLAIN, {{TEXT_STR1, row.name}}));
        player.Send(tell);
    }
}
std::vector<u32> GameGetAvailableHenchmen(GameInstance & instance) {
    std::vector<u32> agents;
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.ownerData >= HENCHMAN_CLASS && agent.ownerData < HENCHMAN_CLASS + HENCHMEN &&
            !GameFindFollower(instance, id))
            agents.push_back(id);
    return agents;
}
static u32 FindOnOffer(GameInstance & instance, u32 kind) {
    for (const auto & [id, agent] : GameGetWorld(instance).agents)
        if (agent.ownerData == HENCHMAN_CLASS + kind && !GameFindFollower(instance, id)) return id;
    return 0;
}
// They are as good as their leader; who waits, as whoever looks at him.
void GameHenchmenGrow(GamePlayer & player) {
    const GameParty * const party = GameGetParty(player);
    if (!party) return;
    for (const u32 id : GameGetAvailableHenchmen(*player.instance))
        if (GameFindAgent(*player.instance, id)->level == GAME_LEVEL_OF_VIEWER)
            player.Send(CharUpdateMsg{.kind = CHAR_UPDATE_LEVEL, .agent = id, .value = GameGetLevel(player)});
    for (const PartyHero & hero : party->heroes)
        if (hero.owner == player.number) {
            PartyHero now = hero;
            now.level = GameGetLevel(player);
            TellAbout(*party, Describe(*party, now));
        }
    if (party->players[0] != &player) return;
    GameListingRefresh(*player.instance, party->id);
    for (const GameParty::Henchman & henchman : party->henchmen) {
        GameAgent * const agent = GameFindAgent(*player.instance, henchman.agent);
        if (!agent) continue;
        TellAbout(*party, Describe(*party, henchman));
        if (!GameFindFollower(*player.instance, henchman.agent)) continue;
        agent->level = GameGetLevel(player);
        GameSendUpdate(*player.instance, CHAR_UPDATE_LEVEL, agent->id, 0, agent->level);
        GameArm(*player.instance, *agent, GameGetStartingGear(HenchmanOf(henchman.kind).profession));
    }
}

static void AddHenchman(GamePlayer & leader, u32 kind, u32 agent);
static void OfferHimself(GamePlayer & player, GameAgent & self, u32 kind) {
    const GameParty * const party = GameGetParty(player);
    if (party && std::ranges::count(party->henchmen, kind, &GameParty::Henchman::kind))
        return GameSay(player, self, "I am ready. Lead on, I will follow.");
    if (!LedBy(player))
        return GameSay(player, self, "I would join you, but your party leader has to ask me.");
    if (GamePartyIsFull(*party, *player.instance))
        return GameSay(player, self, "Your party is full. If somebody leaves it, I will join you.");
    GameSay(player, self, "Do you want me to join your party?",
            {{DIALOG_YES, "Yes, join us.",
              [kind](GamePlayer & leader, GameAgent & speaker) {
                  GameEndTalk(leader);
                  if (LedBy(leader)) AddHenchman(leader, kind, speaker.id);
              }},
             {DIALOG_BYE, "Not now."}});
}

static void OnInstance(GameInstance & instance) {
    if (!GameIsOutpost(instance.place.map)) return;
    const u32 first = CompanyOf(instance) * OFFERED;
    for (u32 i = 0; i < OFFERED; ++i) {
        const u32 kind = first + i;
        GameAgent & henchman = GameAddAt(instance, PLACE_HENCHMEN + i, MakeHenchman(kind, {}));
        henchman.onTalk = [kind](GamePlayer & player, GameAgent & self) { OfferHimself(player, self, kind); };
    }
    if (instance.place.map != TOWN) return;
    GameAddNpc(instance, PLACE_FERRY, CLASS_TOWNSWOMAN, u"Ferrywoman Dell", u"Ferry").onTalk =
        [](GamePlayer & player, GameAgent & self) {
            if (!LedBy(player))
                return GameSay(player, self, "Your party leader has to tell me when to leave.");
            GameSay(player, self, "The ferry takes your whole party to Reedgate Camp. Shall we leave?",
                    {{DIALOG_TRAVEL, "Cast off.",
                      [](GamePlayer & leader, GameAgent &) {
                          GameEndTalk(leader);
                          if (GameParty * const party = LedBy(leader)) Go(*party, CAMP);
                      }},
                     {DIALOG_BYE, "Not now."}});
        };
}

static void AddHenchman(GamePlayer & leader, u32 kind, u32 agent) {
    GameParty & party = *GameGetParty(leader);
    const bool isElsewhere = GameFindFollower(*leader.instance, agent) != nullptr;  // with somebody else
    if (isElsewhere || std::ranges::count(party.henchmen, kind, &GameParty::Henchman::kind)) return;
    if (GamePartyIsFull(party, *leader.instance)) return GameRefuse(leader, u"Your party is full.");
    party.henchmen.push_back({kind, agent});
    TellAbout(party, Describe(party, party.henchmen.back()));
    EndStrangersInvite(party);
    Refresh(*leader.instance, party);
}

// --- coming and going

// Who comes after them has his place; another one, as long as they are no more than they were with him.
static bool HasPlace(GamePlayer & player, GamePartyGroup & partyGroup) {
    const GamePartyGroup::Member * const self = FindAwaited(partyGroup, *player.character);
    if (!self || self->where == GamePartyGroup::CALLED) return self != nullptr;
    GameInstance & here = *player.instance;
    const GameParty * const party = FindParty(here, partyGroup);
    const u32 others = party ? party->Size() : 0;
    return others + 1 + HeroesToCome(player) <= std::max(MostIn(here), self->count);
}
// He is where they are, or they follow him; else he begins anew.
static std::shared_ptr<GamePartyGroup> FellowsFor(GamePlayer & player) {
    const GameInstanceKey & place = player.instance->place;
    const auto isLeft = [](const GamePartyGroup::Member & member) {
        return !member.isBot && member.where == GamePartyGroup::HERE;
    };
    const auto & all = All(*GetPeerGame()).all;
    for (const auto & partyGroup : all)
        if (partyGroup->place == place && HasPlace(player, *partyGroup)) return partyGroup;
    for (const auto & partyGroup : all)
        if (const auto * self = FindAwaited(*partyGroup, *player.character);
            self && self->where == GamePartyGroup::DISCONNECTED && partyGroup->place != place &&
            std::ranges::none_of(partyGroup->members, isLeft))
            return SetOut(*partyGroup, place, player.gate);
    return NewFellows({.place = place});
}
static GameParty & PartyFor(GamePlayer & player) {
    GameInstance & here = *player.instance;
    if (player.isBot) return NewParty(here);  // he is in many places at once
    const std::shared_ptr<GamePartyGroup> own = FellowsFor(player);
    for (const auto & others : All(*GetPeerGame()).all)
        if (const auto self = FindMember(*others, *player.character);
            others != own && self != others->members.end())
            self->where = GamePartyGroup::ELSEWHERE;
    GameParty * const party = FindParty(here, *own);
    return party ? *party : NewParty(here, own);
}

// From here on he is one of them, though his map does not stand yet.
static void OnEnter(GamePlayer & player) {
    if (player.isObserver) return;
    As(player) = {};
    Take(PartyFor(player), player);
}

static void OnAgents(GamePlayer & player) {
    if (player.isObserver) return;
    GameInstance & here = *player.instance;
    GameParty & party = *GameGetParty(player);
    std::string left;
    As(player).flags = PARTY_PLAYER_PRESENT;
    As(player).enteredMs = GameGetWorld(here).nowMs;
    TellAbout(party, Describe(party, player));
    const std::string henchmen = player.character->saveData["henchmen"];
    for (const char kind : henchmen) {
        const u32 which = static_cast<u32>(kind - '0');
        const bool isThere = std::ranges::count(party.henchmen, which, &GameParty::Henchman::kind) != 0;
        if (which >= HENCHMEN || isThere) continue;
        if (GamePartyIsFull(party, here, 1 + HeroesToCome(player))) {
            const std::u16string_view name = HenchmanOf(which).name;
            left += (left.empty() ? "" : ", ") + std::string(name.begin(), name.end());
            continue;
        }
        const u32 own = GameIsOutpost(here.place.map) ? FindOnOffer(here, which) : 0;  // he lives there
        party.henchmen.push_back({which, own ? own : TakeAlong(player, which)});
        TellAbout(party, Describe(party, party.henchmen.back()));
    }
    if (!left.empty())
        GameSendSystemText(player, "There is no room for your whole party here. Left behind: " + left + ".");
    Refresh(here, party);
}
// Who watches is in none, and knows all of them, once there are any: some come to fight because he is there.
static void TellObservers(GameInstance & instance) {
    const auto & parties = In(instance).parties;
    for (GamePlayer * player : instance.players) {
        if (!player->isObserver || !player->hasLoadedMap || parties.empty()) continue;
        if (std::exchange(As(*player).isTold, true)) continue;
        for (const auto & [id, party] : parties) TellAll(*player, party);
        player->Send(PartyStateMsg{.state = PARTY_IS_OBSERVED});
    }
}
static void OnAgent(GamePlayer & player, const GameAgent & agent) {
    TellHands(player, agent);
    TellLeader(player, agent);
}
static void OnLeaveMap(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    SendOffScripted(*party, player);
    const GameParty his = Drop(*party, player);
    for (const u32 agent : his.teamAgents) GameRemoveFollower(*player.instance, agent);
    for (const PartyHero & hero : his.heroes) GameRemoveFollower(*player.instance, hero.agent);
    As(player).party = nullptr;
    if (party->players.empty()) {
        EndParty(*party);
        GameReturnDroppedItems(*player.instance);
    } else {
        Refresh(*player.instance, *party);
    }
}

// So long whoever is there first waits for the others.
static constexpr u32 LONGEST_WAIT_MS = 20000;
static constexpr char16_t BEGINS[] = u" It starts when everyone is here, or in 20 seconds at the latest.";

// Who of them is loading, between two servers, or cut off. Empty: nobody.
static std::u16string WhoIsOnTheWay(const GameParty & party) {
    std::u16string names;
    const auto add = [&](const std::u16string & name) { names += (names.empty() ? u"" : u", ") + name; };
    for (const GamePlayer * player : party.players)
        if (!player->hasLoadedMap) add(player->character->name);
    for (const GamePartyGroup::Member & member : party.partyGroup->members)
        if (member.where != GamePartyGroup::ELSEWHERE && IsAwaited(member)) add(member.name);
    return names.empty() ? names : u"Still on the way: " + names + u".";
}
bool GameHaveAllCome(GameInstance & instance) {
    const auto hasWaited = [&](GamePlayer * one) {
        return one->hasLoadedMap && GameGetWorld(instance).nowMs - As(*one).enteredMs >= LONGEST_WAIT_MS;
    };
    const auto isWhole = [](const GamePlayer * one) {
        const GameParty * const party = GameGetParty(*one);
        return !party || WhoIsOnTheWay(*party).empty();
    };
    return std::ranges::all_of(instance.players, isWhole) || std::ranges::any_of(instance.players, hasWaited);
}
static void OnWindows(GamePlayer & player) {
    if (player.isObserver) return;
    TellOwn(player);
    const std::u16string missing = WhoIsOnTheWay(*GameGetParty(player));
    const bool begins = GameIsPartyInstance(player.instance->place.map) && !GameHaveAllCome(*player.instance);
    if (begins && !missing.empty()) GameSendSystemText(player, missing + BEGINS);
}

static void SayToTeam(GamePlayer & player, const char16_t * text) {
    ChatPlayerMsg line = {.channel = CHAT_TEAM, .player = player.number};
    GameCopyText(line.text, text);
    GameSendTeam(player, line);
}

// Where the first of them finds a place, all go; also who is still on the way to this map. Who comes too late, goes after the
// others.
void GamePartyTravel(GameParty & party, const TravelRequest & target, u32 gate, bool isOver) {
    const std::vector<GamePlayer *> players = party.players;
    const GamePlayer & first =
        **std::ranges::find_if(players, [](const GamePlayer * one) { return !one->isBot; });
    const GamePartyGroup * const call = GameFindDepartedGroup(*GetPeerGame(), *first.character);
    GameInstanceKey place = call ? call->place : GameInstanceKey{.map = target.map};
    const bool isRefused =
        !call && first.peer &&
        (first.refusal || first.peer->FindPlace(*first.account, *first.character, target, &place));
    if (!call && !isRefused) {
        party.partyGroup->mode = party.state & PARTY_IS_HARD_MODE;
        SetOut(*party.partyGroup, place, gate);
    }
    for (GamePlayer * player : players) {
        if (player->isBot) {
            SayToTeam(*player, u"Go without me: I have something to do here.");
            continue;
        }
        if (!player->peer || (!player->hasLoadedMap && isOver)) continue;
        player->isTravelling = true;
        isRefused ? GameTravel(*player, target)
                  : GameTravelToInstance(*player, place, gate);  // he reads why not
    }
}

// --- what players ask for

static GameParty * LedBy(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    return party && party->players[0] == &player && !player.refusal ? party : nullptr;
}

static void Invite(GamePlayer & leader, GamePlayer & guest);

static void TellDeclined(const GameParty & party, const GamePlayer & guest) {
    GameSendSystemText(*party.players[0], guest.character->name + u" has declined.");
}
static void TellNoRoom(const GameParty & party, const GamePlayer & guest) {
    GameSendSystemText(*party.players[0],
                       guest.character->name + u" wanted to join you, but your party is full.");
}
static void React(GamePlayer & guest, u32 from, bool accepts) {
    constexpr u32 THINKS_MS = 1000;
    GameRunAfter(*guest.instance, THINKS_MS, [&guest, from, accepts] {
        GameParty *const party = GameGetParty(guest), *const other = GameFindParty(*guest.instance, from);
        if (!party || !other || !In(*guest.instance).invites.contains({from, party->id})) return;
        EndInvite(*guest.instance, from, party->id);
        if (!accepts) return TellDeclined(*other, guest);
        if (GamePartyIsFull(*other, *guest.instance, party->Movers())) return TellNoRoom(*other, guest);
        GamePartyMerge(*party, *other);
    });
}
static void Invite(GamePlayer & leader, GamePlayer & guest) {
    GameInstance & here = *leader.instance;
    GameParty *const party = GameGetParty(leader), *const other = GameGetParty(guest);
    if (!party || !other || party == other) return;
    if (!GameIsOutpost(here.place.map))  // elsewhere nobody has a window to accept it
        return GameRefuse(leader, u"You can only form a party in towns.");
    if (GamePartyIsFull(*party, here, other->Movers()))
        return GameRefuse(leader, u"Your party has no room for all of them.");
    if (!In(here).invites.insert({party->id, other->id}).second)  // who ignored him then knows of none
        return TellInvite(*other, party->id, PARTY_INVITE_IN, false);
    for (GamePlayer * player : party->players)
        if (As(*player).isTold) TellAll(*player, *other);
    for (GamePlayer * player : other->players)
        if (As(*player).isTold) TellAll(*player, *party);
    TellInvite(*party, other->id, PARTY_INVITE_OUT, false);
    TellInvite(*other, party->id, PARTY_INVITE_IN, false);
    GamePlayer & answers = *other->players[0];
    if (GameIsIgnored(answers, leader)) return;  // his client drops the invitation
    GameSendSystemText(answers, leader.character->name + u" invites you to a party.");
    if (!leader.isBot) EndStrangersInvite(*other);
    const bool isStranger =
        std::ranges::any_of(In(here).strangers, [&](const GameBot & one) { return &one.player == &answers; });
    if (answers.isBot) React(answers, party->id, !isStranger);
}

static void OnInvitePlayer(GamePlayer & player, const PartyInvitePlayer & ask) {
    if (!LedBy(player)) return;
    for (GamePlayer * other : player.instance->players)
        if (other->number == ask.player) return Invite(player, *other);
}
// As the list above the party calls it, where it can be chosen at once.
static std::u16string NameOfDistrict(const GameInstanceKey & here, const GameInstanceKey & there) {
    const std::string number = std::to_string(there.district);
    if (there.territory == here.territory && there.language == here.language)
        return u"District " + std::u16string(number.begin(), number.end());
    return there.territory == TERRITORY_INTERNATIONAL ? u"the international district"
                                                      : u"a district of another language";
}
static void OnInviteByName(GamePlayer & player, const PartyInviteByName & ask) {
    if (!LedBy(player)) return;
    // This instance first: a character that no player controls may be in several instances at once.
    for (GamePlayer * other : player.instance->players)
        if (GameIsSameName(ask.name, other->character->name)) return Invite(player, *other);
    for (u32 kind = 0; kind < HENCHMEN; ++kind)
        if (const u32 agent = FindOnOffer(*player.instance, kind);
            agent && GameIsSameName(ask.name, HenchmanOf(kind).name))
            return AddHenchman(player, kind, agent);
    const GamePlayer * const away = GetPeerGame()->Find(ask.name);
    const GameInstanceKey & here = player.instance->place;
    if (away && !away->isBot && GameIsPublicOutpost(here.map) && away->instance->place.map == here.map &&
        GameStatusOf(*away) != FRIEND_OFFLINE)
        return GameSendSystemText(player, away->character->name + u" is in " +
                                              NameOfDistrict(here, away->instance->place) +
                                              u": see the list above your party.");
    GameRefuse(player, (u"Nobody here is called " + std::u16string(ask.name) + u".").c_str());
}
static void OnInviteAgent(GamePlayer & player, const PartyInviteAgent & ask) {
    const GameAgent * const agent = GameFindAgent(*player.instance, ask.agent);
    const u32 kind = agent ? agent->ownerData - HENCHMAN_CLASS : ~0u;
    if (LedBy(player) && kind < HENCHMEN) AddHenchman(player, kind, ask.agent);
}
// The strangers have somewhere to go, and stay together.
static void EndCompany(GameInstance & here) {
    GamePlayer &one = In(here).strangers[0].player, &other = In(here).strangers[1].player;
    const GameParty * const party = GameGetParty(one);
    if (!party || party->players.size() <= STRANGERS) return;
    SayToTeam(one, u"We are expected elsewhere. Farewell, and mind the wolves!");
    Move(one, NewParty(here));
    if (GameGetParty(other) == party) Move(other, *GameGetParty(one));
}
static void OnAccept(GamePlayer & player, const PartyAcceptInvite & ask) {
    GameParty *const own = LedBy(player), *const other = GameFindParty(*player.instance, ask.party);
    if (!own || !other || !In(*player.instance).invites.contains({ask.party, own->id})) return;
    EndInvite(*player.instance, ask.party, own->id);
    if (GamePartyIsFull(*other, *player.instance, own->Movers())) {
        TellNoRoom(*other, player);
        return GameRefuse(player, u"The party has no room for all of you.");
    }
    constexpr u32 STAYS_MS = 60000;
    GameInstance & here = *player.instance;
    GamePartyMerge(*own, *other);
    if (GameGetParty(In(here).strangers[0].player) == other)
        GameRunAfter(here, STAYS_MS, [&here] { EndCompany(here); });
}
static void Decline(GamePlayer & guest, u32 from) {
    const GameParty *const own = GameGetParty(guest), *const other = GameFindParty(*guest.instance, from);
    if (!In(*guest.instance).invites.contains({from, own->id})) return;
    EndInvite(*guest.instance, from, own->id);
    if (other) TellDeclined(*other, guest);
}
static void OnDecline(GamePlayer & player, const PartyDeclineInvite & ask) {
    if (!LedBy(player)) return;
    const GamePlayer & stranger = In(*player.instance).strangers[0].player;
    if (stranger.instance && GameGetParty(stranger)->id == ask.party)
        player.character->saveData[STAYS_ALONE] = "1";
    Decline(player, ask.party);
}
static void OnCancel(GamePlayer & player, const PartyCancelInvite & ask) {
    if (const GameParty * own = LedBy(player)) EndInvite(*player.instance, own->id, ask.party);
}
static void OnLeave(GamePlayer & player, const PartyLeave &) {
    GameParty * const party = GameGetParty(player);
    if (!party) return;
    GamePartyLeave(player);
    if (GameGetParty(player) != party) return;
    if (GameIsOutpost(player.instance->place.map)) SendHome(*party);
    TellAbout(*party, PartyMemberRemovedMsg{.party = party->id, .member = PARTY_MEMBER_HENCHMEN});
    Refresh(*player.instance, *party);
}
static void OnKickPlayer(GamePlayer & player, const PartyKickPlayer & ask) {
    GameParty * const party = LedBy(player);
    for (GamePlayer * other : party ? party->players : std::vector<GamePlayer *>()) {
        if (other->number != ask.player || other == &player) continue;
        GameSendSystemText(*other, player.character->name + u" has removed you from the party.");
        return GamePartyLeave(*other);
    }
}
static void DropHenchman(GameParty & party, u32 agent) {
    if (!std::erase_if(party.henchmen, [=](const auto & one) { return one.agent == agent; })) return;
    GameRemoveFollower(*party.instance, agent);
    TellAbout(party,
              PartyMemberRemovedMsg{.party = party.id, .member = PARTY_MEMBER_HENCHMAN, .memberId = agent});
    Refresh(*party.instance, party);
}
static void OnKickHenchman(GamePlayer & player, const PartyKickHenchman & ask) {
    GameParty * const party = LedBy(player);
    if (party && GameIsOutpost(player.instance->place.map)) DropHenchman(*party, ask.agent);
}
bool GamePartyMakeRoom(GameParty & party, u32 more) {
    if (party.Movers() + more > MostIn(*party.instance)) return false;
    while (GamePartyIsFull(party, *party.instance, more)) DropHenchman(party, party.henchmen.back().agent);
    return true;
}
static void OnMode(GamePlayer & player, const PartySetMode & ask) {
    GameParty * const party = LedBy(player);
    if (!party || !GameMayGoHard(player)) return;
    party->partyGroup->mode = ask.isOn ? PARTY_IS_HARD_MODE : 0;
    GamePartySetState(*party, (party->state & ~PARTY_IS_HARD_MODE) | party->partyGroup->mode);
    GameListingRefresh(*player.instance, party->id);
}
static void OnReady(GamePlayer & player, const PartySetReady & ask) {
    As(player).flags = PARTY_PLAYER_PRESENT | (ask.isReady ? PARTY_PLAYER_READY : 0);
    if (const GameParty * party = GameGetParty(player)) TellAbout(*party, Describe(*party, player));
}
std::u16string GameAskWhoIsNotReady(const GameParty & party) {
    std::u16string why;
    const GamePlayer & leader = *party.players[0];
    for (GamePlayer * one : party.players) {
        if (one == &leader || one->isBot || As(*one).flags & PARTY_PLAYER_READY) continue;
        GameSendSystemText(*one, leader.character->name +
                                     u" is waiting for you: click \"Ready\" beside your name.");
        why = u"Not everyone is ready.";
    }
    return why;
}
// He may go all the same.
static std::u16string AskWhoIsMissing(const GameParty & party) {
    const std::u16string names = WhoIsOnTheWay(party);
    return names.empty() ? GameAskWhoIsNotReady(party) : names;
}
static void OnLock(GamePlayer & player, const PartyLock &) {
    GameParty * const party = LedBy(player);
    if (!party) return;
    if (const std::u16string why = AskWhoIsMissing(*party); !why.empty()) GameSendSystemText(player, why);
    GameSendBattles(player);
    GamePartySetState(*party, party->state | PARTY_IS_LOCKED);
}
static void OnUnlock(GamePlayer & player, const PartyUnlock &) {
    if (GameParty * party = LedBy(player)) GamePartySetState(*party, party->state & ~u32{PARTY_IS_LOCKED});
}

// --- on the way

static void Go(GameParty & party, u32 map) { GamePartyTravel(party, GameMakeTravelRequest(map)); }
// Their opponents are never more. Henchmen stay behind where there is no room.
bool GameFitsIntoMatch(GameParty & party) {
    if (party.Movers() <= ConstMissionGet(MATCH).partySize) return true;
    Unlock(party);  // so that he can send somebody away
    GameRefuse(*party.players[0], u"Only four can take part.");
    return false;
}
// Arenas, and where parties measure their strength, lead to a match. MISSIONS: nowhere.
static u32 DestinationFrom(u32 map) {
    switch (ConstMissionGet(map).type) {
    case MISSION_TYPE_ARENA:
    case MISSION_TYPE_BATTLE_OUTPOST:
    case MISSION_TYPE_SKIRMISH:
    case MISSION_TYPE_COMPETITION: return MATCH;
    }
    const auto found = std::ranges::find(GAME_MISSIONS, map, &GameMissionOf::outpost);
    return found == std::end(GAME_MISSIONS) ? MISSIONS : found->map;
}
static void OfferMissions(GamePlayer & player) {
    constexpr TextId SLOW{26930}, FIERCE{26931}, SLOW_MORE{26932}, FIERCE_MORE{26933};
    PartyMissionsMsg tell = {.missions = {2, {WILDS, CAMP}},
                             .foes = {2, {1, 2}},
                             .foeNames = {2, {SLOW, FIERCE}},
                             .foeDescriptions = {2, {SLOW_MORE, FIERCE_MORE}}};
    player.Send(tell);
}
static void OnEnterMap(GamePlayer & player, const PartyEnterMap & ask) {
    GameParty * const party = LedBy(player);
    if (!party) return GameRefuse(player, u"Only the party leader can do this.");
    if (const std::u16string why = ask.needsConfirmation ? AskWhoIsMissing(*party) : u""; !why.empty()) {
        PartyFormationRefusedMsg tell = {.code = 2};
        GameCopyText(tell.text, TextEncode(TEXT_PLAIN, {{TEXT_STR1, (why + u" Go anyway?").c_str()}}));
        return player.Send(tell);
    }
    if (player.instance->place.map == OFFERS_MISSIONS) return OfferMissions(player);
    const u32 map = DestinationFrom(player.instance->place.map);
    if (map == MATCH && !GameFitsIntoMatch(*party)) return;
    map < MISSIONS ? Go(*party, map) : GameRefuse(player, u"There is no mission to enter here.");
}
static void OnRequestParty(GamePlayer & player, const PartyRequestParty &) {
    if (LedBy(player)) OfferMissions(player);
}
static void OnEnterMission(GamePlayer & player, const PartyEnterMission & ask) {
    if (GameParty * party = LedBy(player)) Go(*party, ask.mission);
}
static void OnBeginState(GamePlayer & player, const PartyBeginState &) {
    if (GameParty * party = LedBy(player)) Go(*party, WILDS);
}
static void OnFollowRedirect(GamePlayer & player, const PartyFollowRedirect &) {
    if (GameParty * party = LedBy(player); party && party->state & PARTY_HAS_REDIRECT) Go(*party, WILDS);
}
static void OnTravel(GamePlayer & player, const PartyTravelRequest & ask) {
    GameParty * const party = LedBy(player);
    if (!party) return GameRefuse(player, u"Only the party leader can travel.");
    GamePartyTravel(
        *party, {.map = ask.map, .territory = ask.territory, .district = ask.data, .language = ask.value});
}
static void OnTravelByKey(GamePlayer & player, const PartyTravelByKeyRequest & ask) {
    GameParty * const party = LedBy(player);
    if (!party) return GameRefuse(player, u"Only the party leader can travel.");
    if (!GameGuildFindHall(*GetPeerGame(), ask.key))
        return GameRefuse(player, u"This guild hall does not exist.");
    TravelRequest target = GameMakeTravelRequest(0);
    target.key = ask.key;
    GamePartyTravel(*party, target);
}
static void OnTravelBack(GamePlayer & player, const PartyTravelBackRequest &) {
    GameParty * const party = LedBy(player);
    party ? Go(*party, 0) : GameRefuse(player, u"Only the party leader can travel.");
}

// --- strangers

std::u16string GameFindStranger(const std::u16string & name) {
    for (const Company & company : COMPANIES)
        for (const Person & one : company.strangers)
            if (GameIsSameName(name, one.name)) return one.name;
    return u"";
}

static void Approach(GameInstance & instance) {
    constexpr u32 PAUSE_MS = 20000, PAUSE_ELSEWHERE_MS = 240000;  // who travels is left alone for a while
    const u32 pause = instance.place.map == TOWN ? PAUSE_MS : PAUSE_ELSEWHERE_MS;
    Parties & all = In(instance);
    if (!GameIsPublicOutpost(instance.place.map)) return;
    if (!all.strangers[0].player.instance) {
        for (u32 i = 0; i < STRANGERS; ++i) {
            const Person & one = COMPANIES[CompanyOf(instance)].strangers[i];
            GameAddBot(instance, all.strangers[i], one.name, one.Appearance());
        }
        Move(all.strangers[1].player, *GameGetParty(all.strangers[0].player));
        return;
    }
    for (GamePlayer * player : std::list<GamePlayer *>(instance.players)) {
        const GameParty * const party = GameGetParty(*player);
        const bool isInvited = party && std::ranges::any_of(all.invites, [&](const auto & invite) {
                                   return invite.second == party->id;
                               });
        const bool isAlone =
            party && party->Size() == 1 && !player->isBot && As(*player).isTold && !isInvited;
        if (!isAlone || As(*player).wasInvited || player->character->saveData.contains(STAYS_ALONE) ||
            GameGetWorld(instance).nowMs - As(*player).enteredMs < pause)
            continue;
        As(*player).wasInvited = true;
        Invite(all.strangers[0].player, *player);
    }
}
// Whom somebody has called is nobody to attack any more.
static void OnDeath(GameInstance & instance, GameAgent & agent) {
    for (GamePlayer * player : instance.players)
        if (As(*player).called == agent.id) GamePartyCall(*player, 0);
}
static void OnTick(GameInstance & instance, u32) {
    const auto isReal = [](const GamePlayer * one) { return !one->isBot && one->hasLoadedMap; };
    if (std::ranges::any_of(instance.players, isReal)) Approach(instance);
    GameFollowTick(instance);
    TellObservers(instance);
}

static void DoInvite(GamePlayer & player, const std::string & name) {
    PartyInviteByName ask = {};
    GameCopyText(ask.name, std::u16string(name.begin(), name.end()).c_str());
    if (!name.empty()) return OnInviteByName(player, ask);
    GameBot & stranger = In(*player.instance).strangers[0];
    if (stranger.player.instance) Invite(stranger.player, player);
}
static void DoRedirect(GamePlayer & player, const std::string &) {
    if (GameParty * party = GameGetParty(player))
        GamePartySetState(*party, party->state ^ PARTY_HAS_REDIRECT);
}
static void DoPartyNotice(GamePlayer & player, const std::string & seconds) {
    constexpr int LONGEST = 3600;
    PartyRedirectNoticeMsg tell = {
        .hasStart = 1, .seconds = static_cast<u32>(std::clamp(std::atoi(seconds.c_str()), 0, LONGEST))};
    if (tell.seconds)
        GameCopyText(
            tell.text,
            TextEncode(TEXT_PLAIN, {{TEXT_STR1, u"Another party is waiting for yours at the bridge."}}));
    player.Send(tell);
}
static void DoPartyWaits(GamePlayer & player, const std::string & waits) {
    player.Send(PartyWaitingMsg{.isWaiting = waits != "0"});
}
static void DoPartyMessage(GamePlayer & player, const std::string &) {
    PartyTextMsg tell = {};
    GameCopyText(tell.text,
                 TextEncode(TEXT_PLAIN,
                            {{TEXT_STR1, u"Two members of your party are still in town. Go without them?"}}));
    player.Send(tell);
}
static void DoOthers(GamePlayer & player, const std::string & count) {
    if (const GameParty * party = GameGetParty(player))
        player.Send(PartyExtraCountMsg{
            .party = party->id, .count = static_cast<u32>(std::clamp(std::atoi(count.c_str()), 0, 12))});
}

static const GameHandler HANDLERS[] = {
    GameHandles<OnInvitePlayer>(), GameHandles<OnInviteByName>(), GameHandles<OnInviteAgent>(),
    GameHandles<OnAccept>(),       GameHandles<OnDecline>(),      GameHandles<OnCancel>(),
    GameHandles<OnLeave>(),        GameHandles<OnKickPlayer>(),   GameHandles<OnKickHenchman>(),
    GameHandles<OnMode>(),         GameHandles<OnReady>(),        GameHandles<OnLock>(),
    GameHandles<OnUnlock>(),       GameHandles<OnEnterMap>(),     GameHandles<OnRequestParty>(),
    GameHandles<OnEnterMission>(), GameHandles<OnBeginState>(),   GameHandles<OnFollowRedirect>(),
    GameHandles<OnTravel>(),       GameHandles<OnTravelByKey>(),  GameHandles<OnTravelBack>(),
};
static const GameCommand COMMANDS[] = {
    {"invite", "invites you to another party; NAME: invites this player to yours", DoInvite},
    {"redirect", "lets your party follow others, or not", DoRedirect},
    {"partynotice", "SECONDS: shows how long others wait for your party; 0: ends it", DoPartyNotice},
    {"partywaits", "makes your party wait for the server; 0: ends it", DoPartyWaits},
    {"partymessage", "asks your party a question", DoPartyMessage},
    {"partyothers", "COUNT: adds party members whom you cannot see", DoOthers},
};
const PeerTopic PEER_PYCLI = {.handlers = HANDLERS,
                              .commands = COMMANDS,
                              .onInstance = OnInstance,
                              .onEnter = OnEnter,
                              .onView = TellHenchmanClasses,
                              .onAgents = OnAgents,
                              .onWindows = OnWindows,
                              .onAgent = OnAgent,
                              .onDeath = OnDeath,
                              .onLeave = OnLeaveMap,
                              .onTick = OnTick};
