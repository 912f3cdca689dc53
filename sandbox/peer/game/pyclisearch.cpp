// Parties that look for others: eight that nobody plays, and those of players. Who leads one of the eight comes when he
// is asked, or asks himself, and joins. Besides: who offers himself in a town, and what a locked party can play.
#include "qv/state/msg/pyclisearch.h"
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/state/msg/pycli.h"
#include "sandbox/peer/game/gamegrowth.h"
#include "sandbox/peer/game/gameguild.h"
#include "sandbox/peer/game/gamematch.h"
#include "sandbox/peer/game/gamemission.h"
#include "sandbox/peer/game/gameparty.h"
#include "sandbox/peer/game/gamepeople.h"
#include <algorithm>
#include <set>

namespace {

constexpr u32 ENGLISH = TEXT_ENGLISH, GERMAN = TEXT_GERMAN, ARENA = 7,
              FIRST_WRITTEN = 1000000;  // no party of players ever has this number

enum Manner : u8 {
    DECLINES,
    COMES,
    ASKS,  // as soon as somebody else looks for others
};
constexpr struct {
    const char16_t * leader;
    const char16_t * description;
    u32 category, language, district, size, henchmen, level;
    Profession primary, secondary;
    u32 flags;
    Manner manner;
} WRITTEN[] = {
    {u"Tilda Marrow", u"company until the lamps are lit", 1, ENGLISH, 1, 3, 0, 12, PROFESSION_SHIELDSWORN,
     PROFESSION_LAMPBEARER, 0, COMES},
    {u"Osric Plume", u"", 1, ENGLISH, 2, 1, 2, 9, PROFESSION_THORNWALKER, PROFESSION_NONE, 0, DECLINES},
    {u"Jutta Kerbel", u"Abendrunde am Kai", 1, GERMAN, 1, 2, 0, 15, PROFESSION_ASHREADER,
     PROFESSION_MIRRORWRIGHT, 0, COMES},
    {u"Hob Larkin", u"hard way to the mill!", 2, ENGLISH, 1, 4, 1, 20, PROFESSION_STORMCALLER,
     PROFESSION_DUSKHAND, PARTY_LISTING_HARD, DECLINES},
    {u"Ysolde Penn", u"a walk round the market", 2, ENGLISH, 1, 1, 0, 7, PROFESSION_LAMPBEARER,
     PROFESSION_NONE, 0, ASKS},
    {u"Dieter Hagen", u"Handel am Kai", 3, GERMAN, 1, 1, 0, 20, PROFESSION_BANNERLING, PROFESSION_NONE, 0,
     DECLINES},
    {u"Mabry Stole", u"selling dyes, all colours", 3, ENGLISH, 1, 1, 0, 18, PROFESSION_KITHSINGER,
     PROFESSION_NONE, 0, DECLINES},
    {u"Quince Adder", u"The Reedmen want you", 4, ENGLISH, 1, 1, 0, 20, PROFESSION_DUSKHAND, PROFESSION_NONE,
     0, DECLINES},
};
static_assert(std::ranges::all_of(WRITTEN, [](const auto & row) {
    return std::char_traits<char16_t>::length(row.description) < ArrayLength(PartyListing{}.description);
}));

struct Search {
    static constexpr Topic TOPIC = TOPIC_PYCLISEARCH;

    std::map<u32, PartyListing> listings;  // those of players by their parties
    std::set<std::pair<u32, u32>> asks;    // which one, to join which one
    std::list<GameBot> arrived;
    u32 lastOrder = 0;
};

}  // namespace

static Search & In(GameInstance & instance) { return instance.states.Get<Search>(); }

// --- telling

static PartyListingRequestsMsg DescribeAsks(GameInstance & instance, u32 own, u32 other) {
    const auto & asks = In(instance).asks;
    return {.listing = other,
            .theyRequested = asks.contains({other, own}),
            .weRequested = asks.contains({own, other})};
}
static void TellAsks(GameInstance & instance, u32 a, u32 b) {
    for (const auto & [own, other] : {std::pair(a, b), std::pair(b, a)})
        if (const GameParty * party = GameFindParty(instance, own))
            GameSendParty(*party, DescribeAsks(instance, own, other));
}
// His client forgets who asks whom whenever it hears of its own listing.
void GameSendOwnListing(GamePlayer & player) {
    GameInstance & here = *player.instance;
    const GameParty * const party = GameGetParty(player);
    const u32 own = party && In(here).listings.contains(party->id) ? party->id : 0;
    player.Send(PartyOwnListingMsg{.listing = own});
    for (const auto & [from, to] : In(here).asks)
        if (own && (from == own || to == own)) player.Send(DescribeAsks(here, own, from == own ? to : from));
}
static void TellOwnListing(const GameParty & party) {
    for (GamePlayer * player : party.players)
        if (player->hasLoadedMap) GameSendOwnListing(*player);
}
void GameListingEnd(GameInstance & instance, u32 listing) {
    Search & all = In(instance);
    if (!all.listings.erase(listing)) return;
    std::erase_if(all.asks, [=](const auto & ask) { return ask.first == listing || ask.second == listing; });
    instance.Broadcast(PartyListingRemovedMsg{.listing = listing});
    if (const GameParty * party = GameFindParty(instance, listing)) TellOwnListing(*party);
}
static void Post(GameInstance & instance, PartyListing listing) {
    PartyListing & known = In(instance).listings[listing.id];
    listing.order = known.order ? known.order : ++In(instance).lastOrder;
    known = listing;
    instance.Broadcast(PartyListingMsg{.listing = listing});
}
void GameListingRefresh(GameInstance & instance, u32 party) {
    const auto found = In(instance).listings.find(party);
    if (found == In(instance).listings.end()) return;
    const GameParty * const its = GameFindParty(instance, party);
    if (!its) return GameListingEnd(instance, party);
    PartyListing listing = found->second;
    listing.size = static_cast<u32>(its->players.size() + its->heroes.size());
    listing.henchmen = static_cast<u32>(its->henchmen.size());
    const GamePlayer & leader = *its->players[0];
    GameCopyText(listing.leader, leader.character->name.c_str());
    const GameProfessions professions = GameGetProfessions(leader);
    listing.primary = professions.primary, listing.secondary = professions.secondary;
    listing.level = GameGetLevel(leader);
    const bool isHard = its->state & PARTY_IS_HARD_MODE && instance.place.map == GAME_BREAKWATER_OUTPOST;
    listing.flags = isHard ? PARTY_LISTING_HARD : 0;  // elsewhere it changes nothing
    Post(instance, listing);
}

static void OnInstance(GameInstance & instance) {
    if (!GameIsPublicOutpost(instance.place.map)) return;
    for (const auto & row : WRITTEN) {
        PartyListing listing = {.id = FIRST_WRITTEN + static_cast<u32>(&row - WRITTEN),
                                .category = row.category,
                                .flags = row.flags,
                                .district = row.district,
                                .language = row.language,
                                .size = row.size,
                                .henchmen = row.henchmen,
                                .primary = row.primary,
                                .secondary = row.secondary,
                                .level = row.level};
        GameCopyText(listing.description, row.description);
        GameCopyText(listing.leader, row.leader);
        Post(instance, listing);
    }
}
static void OnWindows(GamePlayer & player) {
    for (const auto & [id, listing] : In(*player.instance).listings)
        player.Send(PartyListingMsg{.listing = listing});
    for (const u32 agent : GameGetAvailableHenchmen(*player.instance))
        player.Send(PartyHenchmanOfferMsg{.agent = agent});
    GameSendOwnListing(player);
}

std::u16string GameFindLeader(const std::u16string & name) {
    const auto found =
        std::ranges::find_if(WRITTEN, [&](const auto & row) { return GameIsSameName(name, row.leader); });
    return found == std::end(WRITTEN) ? u"" : found->leader;
}

// --- finding each other

// He was on his way, and is somebody now.
static GameParty & Arrive(GameInstance & instance, u32 listing) {
    const auto & row = WRITTEN[listing - FIRST_WRITTEN];
    GameBot & who = In(instance).arrived.emplace_back();
    GameAddBot(instance, who, row.leader,
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, row.primary) |
                   CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, listing % 4));
    GameListingEnd(instance, listing);
    return *GameGetParty(who.player);
}
static void Join(GameInstance & instance, u32 from, u32 to) {
    if (to >= FIRST_WRITTEN) std::swap(from, to);  // whom nobody plays leads nobody
    const bool isWritten = from >= FIRST_WRITTEN;
    GameParty *const one = GameFindParty(instance, from), *const other = GameFindParty(instance, to);
    if (!other || one == other || (!one && !isWritten)) return;
    if (!one && GamePartyIsFull(*other, instance))  // henchmen would go farther
        return GameRefuse(*other->players[0],
                          (std::u16string(u"There is no room for ") + WRITTEN[from - FIRST_WRITTEN].leader +
                           u", who would have to stay behind.")
                              .c_str());
    if (!one || GamePartyMakeRoom(*other, one->Movers()))
        return GamePartyMerge(one ? *one : Arrive(instance, from), *other);
    for (const GameParty * party : {one, other})
        if (party) GameRefuse(*party->players[0], u"Your party has no room for everyone.");
}
static void Ask(GameInstance & instance, u32 from, u32 to) {
    Search & all = In(instance);
    all.asks.insert({from, to});
    if (!all.asks.contains({to, from})) return TellAsks(instance, from, to);
    all.asks.erase({from, to});
    all.asks.erase({to, from});
    TellAsks(instance, from, to);
    Join(instance, to, from);  // who asked first comes over
}

static GameParty * LedBy(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    return party && party->players[0] == &player && !player.refusal ? party : nullptr;
}
static void Decline(GameInstance & instance, u32 asker, u32 own, const std::u16string & name) {
    const GameParty * const party = GameFindParty(instance, asker);  // null: nobody plays them
    if (In(instance).asks.erase({asker, own}) && party)
        GameSendSystemText(*party->players[0], name + u" has declined.");
    TellAsks(instance, asker, own);
}
static void OnAsk(GamePlayer & player, const PartySearchRequest & ask) {
    constexpr u32 THINKS_MS = 3000;
    GameInstance & here = *player.instance;
    GameParty * const party = LedBy(player);
    if (!party || party->id == ask.listing || !In(here).listings.contains(ask.listing)) return;
    Ask(here, party->id, ask.listing);
    if (ask.listing < FIRST_WRITTEN || !In(here).listings.contains(ask.listing)) return;
    GameRunAfter(here, THINKS_MS, [&here, own = party->id, listing = ask.listing] {
        const auto & row = WRITTEN[listing - FIRST_WRITTEN];
        if (row.manner == DECLINES) return Decline(here, own, listing, row.leader);
        if (In(here).asks.contains({own, listing})) Ask(here, listing, own);
    });
}
static void OnWithdraw(GamePlayer & player, const PartySearchWithdraw & ask) {
    const GameParty * const party = LedBy(player);
    if (!party) return;
    In(*player.instance).asks.erase({party->id, ask.listing});
    Decline(*player.instance, ask.listing, party->id, player.character->name);
}

static void OnPost(GamePlayer & player, const PartyPostListing & ask) {
    constexpr u32 COMES_MS = 5000;
    GameInstance & here = *player.instance;
    const GameParty * const party = LedBy(player);
    if (!party || !GameIsOutpost(here.place.map)) return;
    PartyListing listing = {.id = party->id,
                            .category = ask.category,
                            .district = here.place.district,
                            .language = here.place.language};
    GameCopyText(listing.description, ask.description);
    PartyListing & known = In(here).listings[party->id];
    const bool isNew = !known.id;
    listing.order = known.order;
    known = listing;
    GameListingRefresh(here, party->id);
    if (isNew) TellOwnListing(*party);
    if (ask.joinListing) OnAsk(player, {.listing = ask.joinListing});
    if (!isNew) return;  // other words, or another category
    for (u32 row = 0; row < ArrayLength(WRITTEN); ++row)
        if (WRITTEN[row].manner == ASKS)
            GameRunAfter(here, COMES_MS, [&here, own = listing.id, from = FIRST_WRITTEN + row] {
                const Search & all = In(here);
                if (all.listings.contains(own) && all.listings.contains(from) &&
                    !all.asks.contains({from, own}))
                    Ask(here, from, own);
            });
}
static void OnRemove(GamePlayer & player, const PartyRemoveListing &) {
    if (const GameParty * party = LedBy(player)) GameListingEnd(*player.instance, party->id);
}
static void OnCategory(GamePlayer & player, const PartySetSearchMode & ask) {
    const GameParty * const party = LedBy(player);
    const auto found =
        party ? In(*player.instance).listings.find(party->id) : In(*player.instance).listings.end();
    if (found == In(*player.instance).listings.end()) return;
    found->second.category = ask.category;
    GameListingRefresh(*player.instance, party->id);
}

// --- battles

static constexpr struct {
    PartyBattleType type;
    const char16_t * name;
    u32 value, tournament;
} BATTLES[] = {{PARTY_BATTLE_RANDOM, u"", 0, 0},
               {PARTY_BATTLE_CHALLENGE, u"", 0, 0},
               {PARTY_BATTLE_CHAMPION, u"Wardens of the Reed", 4, 0},  // so often they have won
               {PARTY_BATTLE_TOURNAMENT_JOIN, u"", 0, 2}};

void GameSendBattles(GamePlayer & player) {
    player.Send(PartyBattleListMsg{.count = ArrayLength(BATTLES)});
    for (u32 id = 0; const auto & row : BATTLES) {
        PartyBattleMsg tell = {
            .battle = {.id = ++id, .type = row.type, .value = row.value, .tournament = row.tournament}};
        GameCopyText(tell.battle.name, row.name);
        player.Send(tell);
    }
}
static void SetContest(GameParty & party, u32 ms) {
    party.contestMs = ms;
    for (GamePlayer * player : party.players)
        if (player->hasLoadedMap) GameSendTournaments(*player);
}
static void Register(GameInstance & here, GameParty & party) {
    constexpr u32 WAITS_MS = 1000 * TOURNAMENT_WAIT_SECONDS;
    if (party.contestMs) return;
    SetContest(party, GameGetWorld(here).nowMs + WAITS_MS);
    GameRunAfter(here, WAITS_MS, [&here, id = party.id] {
        GameParty * const ready = GameFindParty(here, id);
        if (!ready || ready->players[0]->isTravelling) return;
        SetContest(*ready, 0);
        if (GameFitsIntoMatch(*ready)) GamePartyTravel(*ready, GameMakeTravelRequest(ARENA));
    });
}
static void OnBattle(GamePlayer & player, const PartyStartBattle & ask) {
    GameParty * const party = LedBy(player);
    const u32 row = ask.battle - 1;
    if (!party || !(party->state & PARTY_IS_LOCKED) || row >= ArrayLength(BATTLES) ||
        !GameFitsIntoMatch(*party))
        return;
    const std::u16string why = GameAskWhoIsNotReady(*party);
    if (why.empty() && BATTLES[row].type != PARTY_BATTLE_TOURNAMENT_JOIN)
        return GamePartyTravel(*party, GameMakeTravelRequest(ARENA));
    GamePartySetState(*party, party->state & ~u32{PARTY_IS_LOCKED});
    why.empty() ? Register(*player.instance, *party) : GameRefuse(player, why.c_str());
}

static const GameHandler HANDLERS[] = {GameHandles<OnBattle>(),   GameHandles<OnPost>(),
                                       GameHandles<OnRemove>(),   GameHandles<OnAsk>(),
                                       GameHandles<OnWithdraw>(), GameHandles<OnCategory>()};
const PeerTopic PEER_PYCLISEARCH = {.handlers = HANDLERS, .onInstance = OnInstance, .onWindows = OnWindows};
