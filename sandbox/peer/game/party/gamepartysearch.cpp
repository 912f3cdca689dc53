// Party search, with listings of players and eight bots. Bots join when they are asked, or ask themselves. Battles
// and registrations of parties are here, too.
#include "qv/char/chcli.h"
#include "qv/const/constchar.h"
#include "qv/mission/mscli.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/state/msg/pycli.h"
#include "qv/state/msg/pyclisearch.h"
#include "sandbox/peer/game/growth/gamegrowth.h"
#include "sandbox/peer/game/guild/gameguild.h"
#include "sandbox/peer/game/match/gamematch.h"
#include "sandbox/peer/game/mission/gamemission.h"
#include "sandbox/peer/game/party/gameparty.h"
#include "sandbox/peer/game/people/gamepeople.h"
#include <algorithm>
#include <set>

namespace {

constexpr u32 LANGUAGE_ENGLISH = TEXT_ENGLISH, LANGUAGE_GERMAN = TEXT_GERMAN, MAP_ARENA = 7,
              FIRST_BOT_LISTING = 1000000;  // listings of players have lower ids

enum BotReply : u8 {
    REPLY_DECLINE,
    REPLY_JOIN,
    REPLY_ASK,  // soon after a player has posted a listing
};
constexpr struct {
    const char16_t * leader;
    const char16_t * description;
    u32 category, language, district, size, henchmen, level;
    Profession primary, secondary;
    u32 flags;
    BotReply reply;
} BOT_LISTINGS[] = {
    {u"Tilda Marrow", u"company until the lamps are lit", 1, LANGUAGE_ENGLISH, 1, 3, 0, 12,
     PROFESSION_SHIELDSWORN, PROFESSION_LAMPBEARER, 0, REPLY_JOIN},
    {u"Osric Plume", u"", 1, LANGUAGE_ENGLISH, 2, 1, 2, 9, PROFESSION_THORNWALKER, PROFESSION_NONE, 0,
     REPLY_DECLINE},
    {u"Jutta Kerbel", u"Abendrunde am Kai", 1, LANGUAGE_GERMAN, 1, 2, 0, 15, PROFESSION_ASHREADER,
     PROFESSION_MIRRORWRIGHT, 0, REPLY_JOIN},
    {u"Hob Larkin", u"a hard fight on the moor!", 2, LANGUAGE_ENGLISH, 1, 2, 1, 20, PROFESSION_STORMCALLER,
     PROFESSION_DUSKHAND, PARTY_LISTING_HARD, REPLY_DECLINE},
    {u"Ysolde Penn", u"a walk round the market", 2, LANGUAGE_ENGLISH, 1, 1, 0, 7, PROFESSION_LAMPBEARER,
     PROFESSION_NONE, 0, REPLY_ASK},
    {u"Dieter Hagen", u"Handel am Kai", 3, LANGUAGE_GERMAN, 1, 1, 0, 20, PROFESSION_BANNERLING,
     PROFESSION_NONE, 0, REPLY_DECLINE},
    {u"Mabry Stole", u"selling dyes, all colours", 3, LANGUAGE_ENGLISH, 1, 1, 0, 18, PROFESSION_KITHSINGER,
     PROFESSION_NONE, 0, REPLY_DECLINE},
    {u"Quince Adder", u"The Reedmen want you", 4, LANGUAGE_ENGLISH, 1, 1, 0, 20, PROFESSION_DUSKHAND,
     PROFESSION_NONE, 0, REPLY_DECLINE},
};
static_assert(std::ranges::all_of(BOT_LISTINGS, [](const auto & botListing) {
    constexpr u32 MAX_PARTY_SIZE = 4;  // in most outposts
    return std::char_traits<char16_t>::length(botListing.description) <
               ArrayLength(PartyListing{}.description) &&
           botListing.size + botListing.henchmen <= MAX_PARTY_SIZE;
}));

struct SearchState {
    static constexpr Topic TOPIC = TOPIC_PYCLISEARCH;

    std::map<u32, PartyListing> listings;    // by id, which is the party's for players
    std::set<std::pair<u32, u32>> requests;  // ids of the requesting and the requested listing
    std::list<GameBot> arrivedBots;
    u32 lastArrivalIndex = 0;
};

}  // namespace

static SearchState & GetSearchState(GameInstance & instance) { return instance.states.Get<SearchState>(); }

// --- messages

static PartyListingRequestsMsg MakeRequestsMsg(GameInstance & instance, u32 ownId, u32 otherId) {
    const auto & requests = GetSearchState(instance).requests;
    return {.listing = otherId,
            .theyRequested = requests.contains({otherId, ownId}),
            .weRequested = requests.contains({ownId, otherId})};
}
static void SendRequests(GameInstance & instance, u32 firstId, u32 secondId) {
    for (const auto & [ownId, otherId] : {std::pair(firstId, secondId), std::pair(secondId, firstId)})
        if (const GameParty * party = GameFindParty(instance, ownId))
            GameSendToParty(*party, MakeRequestsMsg(instance, ownId, otherId));
}
// Clients forget all requests when they receive their own listing.
void GameSendOwnListing(GamePlayer & player) {
    GameInstance & instance = *player.instance;
    const GameParty * const party = GameGetParty(player);
    const u32 ownId = party && GetSearchState(instance).listings.contains(party->id) ? party->id : 0;
    player.Send(PartyOwnListingMsg{.listing = ownId});
    for (const auto & [fromId, toId] : GetSearchState(instance).requests)
        if (ownId && (fromId == ownId || toId == ownId))
            player.Send(MakeRequestsMsg(instance, ownId, fromId == ownId ? toId : fromId));
}
static void SendOwnListingToParty(const GameParty & party) {
    for (GamePlayer * player : party.players)
        if (player->hasLoadedMap) GameSendOwnListing(*player);
}
void GameRemoveListing(GameInstance & instance, u32 listingId) {
    SearchState & search = GetSearchState(instance);
    if (!search.listings.erase(listingId)) return;
    std::erase_if(search.requests, [=](const auto & fromAndToId) {
        return fromAndToId.first == listingId || fromAndToId.second == listingId;
    });
    instance.Broadcast(PartyListingRemovedMsg{.listing = listingId});
    if (const GameParty * party = GameFindParty(instance, listingId)) SendOwnListingToParty(*party);
}
static void PostListing(GameInstance & instance, PartyListing listing) {
    PartyListing & savedListing = GetSearchState(instance).listings[listing.id];
    listing.arrivalIndex =
        savedListing.arrivalIndex ? savedListing.arrivalIndex : ++GetSearchState(instance).lastArrivalIndex;
    savedListing = listing;
    instance.Broadcast(PartyListingMsg{.listing = listing});
}
void GameUpdateListing(GameInstance & instance, u32 partyId) {
    const auto found = GetSearchState(instance).listings.find(partyId);
    if (found == GetSearchState(instance).listings.end()) return;
    const GameParty * const party = GameFindParty(instance, partyId);
    if (!party) return GameRemoveListing(instance, partyId);
    PartyListing listing = found->second;
    listing.partySize = static_cast<u32>(party->players.size() + party->heroes.size());
    listing.henchmanCount = static_cast<u32>(party->henchmen.size());
    const GamePlayer & leader = *party->players[0];
    GameCopyText(listing.leader, leader.character->name.c_str());
    const GameProfessions professions = GameGetProfessions(leader);
    listing.primary = professions.primary;
    listing.secondary = professions.secondary;
    listing.leaderLevel = GameGetLevel(leader);
    const bool isHard = party->state & PARTY_IS_HARD_MODE && instance.key.map == GAME_BREAKWATER_OUTPOST;
    listing.flags = isHard ? PARTY_LISTING_HARD : 0;  // other missions have no hard mode
    PostListing(instance, listing);
}

static void OnInstanceCreated(GameInstance & instance) {
    if (!GameIsPublicOutpost(instance.key.map)) return;
    for (const auto & botListing : BOT_LISTINGS) {
        PartyListing listing = {.id = FIRST_BOT_LISTING + static_cast<u32>(&botListing - BOT_LISTINGS),
                                .category = botListing.category,
                                .flags = botListing.flags,
                                .district = botListing.district,
                                .language = botListing.language,
                                .partySize = botListing.size,
                                .henchmanCount = botListing.henchmen,
                                .primary = botListing.primary,
                                .secondary = botListing.secondary,
                                .leaderLevel = botListing.level};
        GameCopyText(listing.description, botListing.description);
        GameCopyText(listing.leader, botListing.leader);
        PostListing(instance, listing);
    }
}
static void OnWorldSent(GamePlayer & player) {
    for (const auto & [id, listing] : GetSearchState(*player.instance).listings)
        player.Send(PartyListingMsg{.listing = listing});
    for (const u32 agentId : GameGetAvailableHenchmen(*player.instance))
        player.Send(PartyHenchmanOfferMsg{.agent = agentId});
    GameSendOwnListing(player);
}

std::u16string GameFindListingLeaderName(const std::u16string & name) {
    const auto found = std::ranges::find_if(
        BOT_LISTINGS, [&](const auto & botListing) { return GameIsSameName(name, botListing.leader); });
    return found == std::end(BOT_LISTINGS) ? u"" : found->leader;
}

// --- requests to join

// The bot of a listing becomes a real party.
static GameParty & AddBotParty(GameInstance & instance, u32 listingId) {
    const auto & botListing = BOT_LISTINGS[listingId - FIRST_BOT_LISTING];
    GameBot & bot = GetSearchState(instance).arrivedBots.emplace_back();
    GameAddBot(instance, bot, botListing.leader,
               CharCliAppearanceMakeSlot(CHAR_APPEARANCE_PROFESSION, botListing.primary) |
                   CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HAIR_STYLE, listingId % 4));
    GameRemoveListing(instance, listingId);
    return *GameGetParty(bot.player);
}
static void JoinParties(GameInstance & instance, u32 fromId, u32 toId) {
    if (toId >= FIRST_BOT_LISTING) std::swap(fromId, toId);  // bots always join the players
    const bool isBotListing = fromId >= FIRST_BOT_LISTING;
    GameParty * const joiningParty = GameFindParty(instance, fromId);
    GameParty * const targetParty = GameFindParty(instance, toId);
    if (!targetParty || joiningParty == targetParty || (!joiningParty && !isBotListing)) return;
    // Don't replace a henchman by a bot, who stays in town.
    if (!joiningParty && GamePartyIsFull(*targetParty, instance))
        return GameShowPartyError(*targetParty->players[0],
                                  (std::u16string(u"Your party is full. Remove a member to make room for ") +
                                   BOT_LISTINGS[fromId - FIRST_BOT_LISTING].leader + u".")
                                      .c_str());
    if (!joiningParty || GamePartyTryMakeRoom(*targetParty, joiningParty->CountPlayersAndHeroes()))
        return GamePartyMerge(joiningParty ? *joiningParty : AddBotParty(instance, fromId), *targetParty);
    for (const GameParty * party : {joiningParty, targetParty})
        if (party) GameShowPartyError(*party->players[0], u"Both parties together are too large.");
}
static void AddRequest(GameInstance & instance, u32 fromId, u32 toId) {
    SearchState & search = GetSearchState(instance);
    search.requests.insert({fromId, toId});
    if (!search.requests.contains({toId, fromId})) return SendRequests(instance, fromId, toId);
    search.requests.erase({fromId, toId});
    search.requests.erase({toId, fromId});
    SendRequests(instance, fromId, toId);
    JoinParties(instance, toId, fromId);  // the party that asked first joins the other
}

static GameParty * FindLedParty(GamePlayer & player) {
    GameParty * const party = GameGetParty(player);
    return party && party->players[0] == &player && !player.simulatedError ? party : nullptr;
}
static void DeclineRequest(GameInstance & instance, u32 requesterId, u32 ownId, const std::u16string & name) {
    const GameParty * const party = GameFindParty(instance, requesterId);  // null for bots
    if (GetSearchState(instance).requests.erase({requesterId, ownId}) && party)
        GameSendSystemText(*party->players[0], name + u" has declined.");
    SendRequests(instance, requesterId, ownId);
}
static void OnSearchRequest(GamePlayer & player, const PartySearchRequest & request) {
    constexpr u32 REPLY_DELAY_MS = 3000;
    GameInstance & instance = *player.instance;
    GameParty * const party = FindLedParty(player);
    if (!party || party->id == request.listing ||
        !GetSearchState(instance).listings.contains(request.listing))
        return;
    AddRequest(instance, party->id, request.listing);
    if (request.listing < FIRST_BOT_LISTING || !GetSearchState(instance).listings.contains(request.listing))
        return;
    GameRunAfter(instance, REPLY_DELAY_MS, [&instance, ownId = party->id, listingId = request.listing] {
        const auto & botListing = BOT_LISTINGS[listingId - FIRST_BOT_LISTING];
        if (botListing.reply == REPLY_DECLINE)
            return DeclineRequest(instance, ownId, listingId, botListing.leader);
        if (GetSearchState(instance).requests.contains({ownId, listingId}))
            AddRequest(instance, listingId, ownId);
    });
}
static void OnWithdraw(GamePlayer & player, const PartySearchWithdraw & request) {
    const GameParty * const party = FindLedParty(player);
    if (!party) return;
    GetSearchState(*player.instance).requests.erase({party->id, request.listing});
    DeclineRequest(*player.instance, request.listing, party->id, player.character->name);
}

static void OnPostListing(GamePlayer & player, const PartyPostListing & request) {
    constexpr u32 BOT_DELAY_MS = 5000;
    GameInstance & instance = *player.instance;
    const GameParty * const party = FindLedParty(player);
    if (!party || !GameIsOutpost(instance.key.map)) return;
    PartyListing listing = {.id = party->id,
                            .category = request.category,
                            .district = instance.key.district,
                            .language = instance.key.language};
    GameCopyText(listing.description, request.description);
    PartyListing & savedListing = GetSearchState(instance).listings[party->id];
    const bool isNew = !savedListing.id;
    listing.arrivalIndex = savedListing.arrivalIndex;
    savedListing = listing;
    GameUpdateListing(instance, party->id);
    if (isNew) SendOwnListingToParty(*party);
    if (request.joinListing) OnSearchRequest(player, {.listing = request.joinListing});
    if (!isNew) return;  // only the text or category has changed
    for (u32 i = 0; i < ArrayLength(BOT_LISTINGS); ++i)
        if (BOT_LISTINGS[i].reply == REPLY_ASK)
            GameRunAfter(instance, BOT_DELAY_MS,
                         [&instance, ownId = listing.id, botListingId = FIRST_BOT_LISTING + i] {
                             const SearchState & search = GetSearchState(instance);
                             if (search.listings.contains(ownId) && search.listings.contains(botListingId) &&
                                 !search.requests.contains({botListingId, ownId}))
                                 AddRequest(instance, botListingId, ownId);
                         });
}
static void OnRemoveListing(GamePlayer & player, const PartyRemoveListing &) {
    if (const GameParty * party = FindLedParty(player)) GameRemoveListing(*player.instance, party->id);
}
static void OnSetCategory(GamePlayer & player, const PartySetSearchMode & request) {
    const GameParty * const party = FindLedParty(player);
    const auto found = party ? GetSearchState(*player.instance).listings.find(party->id)
                             : GetSearchState(*player.instance).listings.end();
    if (found == GetSearchState(*player.instance).listings.end()) return;
    found->second.category = request.category;
    GameUpdateListing(*player.instance, party->id);
}

// --- battles

static constexpr struct {
    PartyBattleType type;
    const char16_t * name;
    u32 opponentWins, tournament;
} BATTLES[] = {{PARTY_BATTLE_RANDOM, u"", 0, 0},
               {PARTY_BATTLE_CHALLENGE, u"", 0, 0},
               {PARTY_BATTLE_CHAMPION, u"Wardens of the Reed", 4, 0},
               {PARTY_BATTLE_TOURNAMENT_JOIN, u"", 0, 2}};

void GameSendBattles(GamePlayer & player) {
    player.Send(PartyBattleListMsg{.count = ArrayLength(BATTLES)});
    for (u32 id = 0; const auto & battle : BATTLES) {
        PartyBattleMsg msg = {.battle = {.id = ++id,
                                         .type = battle.type,
                                         .opponentWins = battle.opponentWins,
                                         .tournament = battle.tournament}};
        GameCopyText(msg.battle.name, battle.name);
        player.Send(msg);
    }
}
static void SetTournamentStart(GameParty & party, u32 startMs) {
    party.tournamentStartMs = startMs;
    for (GamePlayer * player : party.players)
        if (player->hasLoadedMap) GameSendTournaments(*player);
}
static void RegisterForTournament(GameInstance & instance, GameParty & party) {
    constexpr u32 DELAY_MS = 1000 * TOURNAMENT_WAIT_SECONDS, NOT_REGISTERED = 0;
    if (party.tournamentStartMs) return;
    SetTournamentStart(party, GameGetWorld(instance).nowMs + DELAY_MS);
    GameRunAfter(instance, DELAY_MS, [&instance, id = party.id] {
        GameParty * const registeredParty = GameFindParty(instance, id);
        if (!registeredParty || registeredParty->players[0]->isTravelling) return;
        SetTournamentStart(*registeredParty, NOT_REGISTERED);
        if (GameCheckMatchPartySize(*registeredParty))
            GamePartyTravel(*registeredParty, GameMakeTravelRequest(MAP_ARENA));
    });
}

static bool HasTeamName(const GameParty & party, const std::u16string & name) {
    return GameIsSameName(name, party.players[0]->character->name) ||
           GameIsSameName(name, GameGetTeamName(party));
}
// On the same map, in any district. Prefers a party that has challenged this one. Returns null if there is none.
static GameParty * FindChallengedParty(const GameParty & challenger) {
    GameParty * found = nullptr;
    for (GameInstance & instance : GetPeerGame()->Instances())
        for (const GamePlayer * player : instance.players) {
            GameParty * const party = GameIsActivePlayer(*player) ? GameGetParty(*player) : nullptr;
            if (!party || party == &challenger || instance.key.map != challenger.instance->key.map ||
                player->isTravelling || !HasTeamName(*party, challenger.challengedParty))
                continue;
            if (HasTeamName(challenger, party->challengedParty)) return party;
            found = party;
        }
    return found;
}
static void StartMatch(GameParty & firstParty, GameParty & secondParty) {
    GamePartyTravel(firstParty, GameMakeTravelRequest(MAP_ARENA));
    const GamePartyGroup * const firstGroup =
        GameFindDepartedGroup(*GetPeerGame(), *firstParty.players[0]->character);
    if (!firstGroup) return;  // the journey was refused
    const GameInstanceKey & match = firstGroup->instanceKey;
    GamePartyTravel(secondParty, {.map = match.map,
                                  .territory = static_cast<u32>(match.territory),
                                  .district = match.district,
                                  .language = match.language});
}
// The match begins when both parties have selected each other.
static void ChallengeParty(GameParty & party, const std::u16string & name) {
    GamePlayer & leader = *party.players[0];
    party.challengedParty = name;
    GameParty * const opponent = FindChallengedParty(party);
    if (!opponent) {
        party.challengedParty.clear();
        return GameShowPartyError(leader, u"No other party here has this name.");
    }
    if (HasTeamName(party, opponent->challengedParty) && GameCheckMatchPartySize(*opponent))
        return StartMatch(*opponent, party);
    // The name of the leader, because both leaders can be in the same guild.
    GameSendSystemText(leader,
                       u"The match begins when " + opponent->players[0]->character->name + u" accepts.");
    if (!GameIsIgnored(*opponent->players[0], leader))
        GameSendSystemText(*opponent->players[0],
                           leader.character->name +
                               u" challenges your party. To accept, select a battle against this name.");
}
static void OnStartBattle(GamePlayer & player, const PartyStartBattle & request) {
    GameParty * const party = FindLedParty(player);
    const u32 battleIndex = request.battle - 1;
    if (!party || !(party->state & PARTY_IS_LOCKED) || battleIndex >= ArrayLength(BATTLES) ||
        !GameCheckMatchPartySize(*party))
        return;
    const PartyBattleType type = BATTLES[battleIndex].type;
    const std::u16string reason = GameRemindUnreadyPlayers(*party);
    party->challengedParty.clear();
    if (reason.empty() && type != PARTY_BATTLE_TOURNAMENT_JOIN && type != PARTY_BATTLE_CHALLENGE)
        return GamePartyTravel(*party, GameMakeTravelRequest(MAP_ARENA));
    GamePartySetState(*party, party->state & ~u32{PARTY_IS_LOCKED});
    if (!reason.empty()) return GameShowPartyError(player, reason.c_str());
    type == PARTY_BATTLE_CHALLENGE ? ChallengeParty(*party, request.name)
                                   : RegisterForTournament(*player.instance, *party);
}

static const GameHandler HANDLERS[] = {GameHandles<OnStartBattle>(),   GameHandles<OnPostListing>(),
                                       GameHandles<OnRemoveListing>(), GameHandles<OnSearchRequest>(),
                                       GameHandles<OnWithdraw>(),      GameHandles<OnSetCategory>()};
const PeerTopic PEER_PYCLISEARCH = {
    .handlers = HANDLERS, .onInstanceCreated = OnInstanceCreated, .onWorldSent = OnWorldSent};
