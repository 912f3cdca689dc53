#include "qv/party/pyclisearch.h"
#include "base/rtl/str.h"
#include "qv/comm/comm.h"
#include "qv/const/constchar.h"
#include "qv/party/pycli.h"
#include "qv/state/msg/pyclisearch.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <map>
#include <vector>

namespace {

constexpr usize MAX_ENTRIES = 1000;

struct SearchState {
    static constexpr Topic TOPIC = TOPIC_PYCLISEARCH;

    struct Requests {
        bool theyRequested = false;
        bool weRequested = false;
    };
    std::map<u32, PartyListing> listings;
    std::map<u32, Requests> requests;
    std::vector<u32> henchmen;
    std::vector<PartyBattle> battles;
    u32 remainingBattles = 0;
    u32 ownListing = 0;
};

}  // namespace

static SearchState & State() { return TopicState<SearchState>(); }

// --- messages -----------------------------------------------------------------------------------------------

// Ensures that a received text ends within its array.
template <u32 N>
static void TerminateText(char16_t (&text)[N]) {
    text[N - 1] = 0;
}

static u32 GetListingChanges(const PartyListing & previous, const PartyListing & current) {
    const std::u16string_view previousDescription = previous.description,
                              currentDescription = current.description;
    return (previous.partySize != current.partySize || previous.henchmanCount != current.henchmanCount
                ? PARTY_LISTING_CHANGED_SIZE
                : 0) |
           (previousDescription != currentDescription || previous.flags != current.flags
                ? PARTY_LISTING_CHANGED_DESCRIPTION
                : 0) |
           (previous.category != current.category ? PARTY_LISTING_CHANGED_CATEGORY : 0);
}

static void OnListing(const PartyListingMsg & message) {
    constexpr u32 CATEGORY_COUNT = 5;
    PartyListing listing = message.listing;
    auto & listings = State().listings;
    TerminateText(listing.description), TerminateText(listing.leader);
    StrCopy(listing.leader, TopicCleanName(listing.leader).c_str(), ArrayLength(listing.leader));
    StrCopy(listing.description, TopicCleanLine(listing.description).c_str(),
            ArrayLength(listing.description));
    if (!TOPIC_CHECK(listing.id && listing.category < CATEGORY_COUNT && listing.primary < CHAR_PROFESSIONS &&
                     listing.secondary < CHAR_PROFESSIONS &&
                     TopicHasSpace(listings, listing.id, MAX_ENTRIES)))
        return;
    const auto [existing, isNew] = listings.try_emplace(listing.id, listing);
    if (isNew) {
        FrameBroadcast(ListingAdded{&listing});
        return;
    }
    const u32 changes = GetListingChanges(existing->second, listing);
    existing->second = listing;
    FrameBroadcast(ListingChanged{&listing, changes});
}
static void OnListingRemoved(const PartyListingRemovedMsg & message) {
    if (!State().listings.erase(message.listing)) return;
    State().requests.erase(message.listing);
    FrameBroadcast(ListingRemoved{message.listing});
}
static void OnOwnListing(const PartyOwnListingMsg & message) {
    State().ownListing = message.listing;
    State().requests.clear();
    FrameBroadcast(OwnListingChanged{message.listing});
}
static void OnRequests(const PartyListingRequestsMsg & message) {
    SearchState & state = State();
    if (!TOPIC_CHECK(state.listings.contains(message.listing))) return;
    const bool isRelevant = !CommIsIgnored(state.listings[message.listing].leader);
    const SearchState::Requests currentRequests = {message.theyRequested != 0 && isRelevant,
                                                   message.weRequested != 0};
    const SearchState::Requests previousRequests =
        std::exchange(state.requests[message.listing], currentRequests);
    if ((previousRequests.theyRequested && !currentRequests.theyRequested) ||
        (previousRequests.weRequested && !currentRequests.weRequested))
        FrameBroadcast(ListingRequestsCleared{message.listing});
    if (currentRequests.theyRequested) FrameBroadcast(ListingRequestedUs{message.listing});
    if (currentRequests.weRequested) FrameBroadcast(ListingWeRequested{message.listing});
}

static void OnHenchman(const PartyHenchmanOfferMsg & message) {
    auto & henchmen = State().henchmen;
    const auto offer = std::ranges::find(henchmen, message.agent);
    if (!TOPIC_CHECK(message.agent && message.agent < AGENT_IDS && henchmen.size() < MAX_ENTRIES)) return;
    if (message.isRemoved && offer != henchmen.end()) {
        henchmen.erase(offer);
        FrameBroadcast(HenchmanWithdrawn{message.agent});
    } else if (!message.isRemoved && offer == henchmen.end()) {
        henchmen.push_back(message.agent);
        FrameBroadcast(HenchmanOffered{message.agent});
    }
}

static void NotifyIfListComplete() {
    if (!State().remainingBattles) FrameBroadcast(BattlesChanged{});
}
static void OnBattleList(const PartyBattleListMsg & message) {
    State().battles.clear();
    State().remainingBattles = message.count;
    NotifyIfListComplete();
}
static void OnBattle(const PartyBattleMsg & message) {
    PartyBattle battle = message.battle;
    SearchState & state = State();
    if (!TOPIC_CHECK(state.remainingBattles)) return;
    --state.remainingBattles;
    TerminateText(battle.name);
    // Unknown types are ignored, and duplicate ids too, because windows identify battles by them.
    if (TOPIC_CHECK(battle.id && battle.type < PARTY_BATTLE_TYPES && !PartyCliGetBattle(battle.id)))
        state.battles.push_back(battle);
    NotifyIfListComplete();
}

// --- queries ------------------------------------------------------------------------------------------------

template <class Map>
static const typename Map::mapped_type * FindNextInMap(const Map & map, u32 * cursor) {
    const auto next = map.upper_bound(*cursor);
    if (next == map.end()) return nullptr;
    *cursor = next->first;
    return &next->second;
}
const PartyListing * PartyCliEnumSearchParties(u32 * cursor) {
    return FindNextInMap(State().listings, cursor);
}
const PartyListing * PartyCliGetSearchParty(u32 listing) {
    const auto found = State().listings.find(listing);
    return found == State().listings.end() ? nullptr : &found->second;
}
u32 PartyCliGetOwnSearchId() { return State().ownListing; }
static auto GetRequests(u32 listing) {
    const auto found = State().requests.find(listing);
    return found == State().requests.end() ? SearchState::Requests() : found->second;
}
bool PartyCliSearchRequestedUs(u32 listing) { return GetRequests(listing).theyRequested; }
bool PartyCliSearchWeRequested(u32 listing) { return GetRequests(listing).weRequested; }
u32 CharCliHenchmanEnum(u32 * cursor) {
    const auto & henchmen = State().henchmen;
    return *cursor < henchmen.size() ? henchmen[(*cursor)++] : 0;
}

const PartyBattle * PartyCliEnumBattles(u32 * cursor) {
    const auto & battles = State().battles;
    return *cursor < battles.size() ? &battles[(*cursor)++] : nullptr;
}
const PartyBattle * PartyCliGetBattle(u32 battle) {
    const auto & battles = State().battles;
    const auto found = std::ranges::find(battles, battle, &PartyBattle::id);
    return found == battles.end() ? nullptr : &*found;
}

// --- requests -----------------------------------------------------------------------------------------------

template <class Record>
static bool SendAsLeader(const Record & record) {
    return PartyCliIsLeader() && TopicSend(record);
}
bool PartyCliPostListing(u32 category, const char16_t * description, u32 joinListing) {
    PartyPostListing request = {.category = category, .joinListing = joinListing};
    StrCopy(request.description, description, ArrayLength(request.description));
    return SendAsLeader(request);
}
bool PartyCliRemoveListing() { return SendAsLeader(PartyRemoveListing{}); }
bool PartyCliSearchRequest(u32 listing) { return SendAsLeader(PartySearchRequest{.listing = listing}); }
bool PartyCliSearchWithdraw(u32 listing) { return SendAsLeader(PartySearchWithdraw{.listing = listing}); }
bool PartyCliSetSearchMode(u32 category) { return SendAsLeader(PartySetSearchMode{.category = category}); }
bool PartyCliStartBattle(u32 battle, const char16_t * name) {
    PartyStartBattle request = {.battle = battle};
    StrCopy(request.name, name, ArrayLength(request.name));
    return SendAsLeader(request);
}

static constexpr MsgDef SENT[] = {MsgSent<PartyStartBattle>(),    MsgSent<PartyPostListing>(),
                                  MsgSent<PartyRemoveListing>(),  MsgSent<PartySearchRequest>(),
                                  MsgSent<PartySearchWithdraw>(), MsgSent<PartySetSearchMode>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnListing>(),    MsgReceived<OnListingRemoved>(),
                                      MsgReceived<OnOwnListing>(), MsgReceived<OnRequests>(),
                                      MsgReceived<OnHenchman>(),   MsgReceived<OnBattleList>(),
                                      MsgReceived<OnBattle>()};
const TopicMessages PYCLISEARCH_MESSAGES = {SENT, RECEIVED};
