/*
 * Answers questions about parties, the current map and the party search for the party windows.
 * Most functions read the client's present state on each call and cache nothing, so results can
 * change between two calls. The hero selection ids and the search categories are pure conversions
 * that come in matching pairs. The event helpers at the end share one list of event types, so a
 * frame subscribes to the same events that are later tested for a party.
 */
#include "qv/ui/game/party/ptutil.h"
#include "net/gamelib/gmterritory.h"
#include "qv/agentview/avchar.h"
#include "qv/char/chcli.h"
#include "qv/const/constmission.h"
#include "qv/mission/mscli.h"
#include "qv/mission/mscliteam.h"
#include "qv/net/cli/gc.h"
#include "qv/party/pycli.h"
#include <algorithm>

// The player goes into the upper 16 bits and the agent into the lower: player 3 and agent 0x12
// give 0x30012. Values from 0xFFFF up are refused, and the result is then 0.
u32 PtMakeHeroSelectionId(PlayerId player, u32 heroAgent) {
    constexpr u32 ID_LIMIT = 0xFFFF;
    return VERIFY(player < ID_LIMIT && heroAgent < ID_LIMIT) ? player << 16 | heroAgent : 0;
}
// Either output may be null if the caller needs only one half.
void PtSplitHeroSelectionId(u32 id, u32 * player, u32 * heroAgent) {
    if (player) *player = id >> 16;
    if (heroAgent) *heroAgent = id & 0xFFFF;
}

// --- party size

u32 PtGetMemberCount(u32 party) { return PtGetPartySize(party) + PartyCliGetHenchmanCount(party); }
// Henchmen are left out here and added by PtGetMemberCount: 2 players, 3 heroes and 1 extra give
// 6, and with 2 henchmen the member count is 8.
u32 PtGetPartySize(u32 party) {
    return PartyCliGetPlayerCount(party) + PartyCliGetHeroCount(party) + PartyCliGetExtraCount(party);
}
u32 PtGetMaxPartySize() { return ConstMissionGet(MissionCliGetMapId()).partySize; }

bool PtIsMember(u32 party, u32 agent) {
    const PlayerId player = AvGetPlayerId(agent);
    return player && PartyCliFindPlayer(party, player, nullptr);
}
const char16_t * PtGetLeaderName(u32 party) {
    const PartyPlayer * const leader = PartyCliGetPlayer(party, 0);
    return leader ? CharCliPlayerGetName(leader->player) : nullptr;
}

const CodedChar * PtGetTeamPartyName(u32 party) {
    constexpr TextId TEXT_RANKED{2655};
    const CodedChar * const name = MissionCliGetTeamPartyName(party);
    const u32 rank = MissionCliGetTeamPartyRank(party);
    // Without a rank the name is returned unchanged, and a missing name stays null.
    return name && rank ? TextEncode(TEXT_RANKED, {{TEXT_NUM1, rank}, {TEXT_CODED1, name}}) : name;
}

// --- map

bool PtMapAllowsParty() { return !(MissionCliGetMapFlags() & MISSION_IS_ONE_PARTY); }

bool PtMapHasEnterButton() {
    constexpr u32 ENTERABLE_TYPE_MASK = 0x9BF3;  // bit n: map type n
    const u32 mapType = MissionCliGetMapType();
    // The range check comes first because shifting a 32-bit value by 32 or more is undefined. Type
    // 4 gives 0x9BF, whose lowest bit is set; type 2 gives 0x26FC, whose lowest bit is not.
    return mapType < 32 && ENTERABLE_TYPE_MASK >> mapType & 1 &&
           !(MissionCliGetMapFlags() & MISSION_NOT_ENTERABLE);
}

bool PtIsLeaderLockMap() {
    const u32 mapType = MissionCliGetMapType();
    return MissionCliGetMap() == MISSION_MAP_OUTPOST &&
           (mapType == MISSION_TYPE_GUILD_HALL || mapType == MISSION_TYPE_BATTLE_OUTPOST);
}

bool PtIsInvitable(u32 agent, PlayerId * player) {
    const PlayerId agentPlayer = agent ? AvGetPlayerId(agent) : PlayerId{};
    // The player is written even if the answer is no, and is empty for a henchman or for agent 0.
    if (player) *player = agentPlayer;
    if (agentPlayer)
        return !PartyCliFindPlayer(OWN_PARTY, agentPlayer, nullptr) && !PartyCliIsPlayerInvited(agentPlayer);
    return agent && AvIsHenchman(agent) && !PartyCliFindHenchman(OWN_PARTY, agent, nullptr);
}

// --- party search

static constexpr u32 CATEGORY_ORDER[PT_SEARCH_CATEGORIES] = {1, 2, 0, 4, 3};
static constexpr TextId CATEGORY_TEXTS[PT_SEARCH_CATEGORIES] = {TextId{57782}, TextId{57784}, TextId{57785},
                                                                TextId{57786}, TextId{57833}};

u32 PtGetSearchCategory(u32 index) {
    return index < PT_SEARCH_CATEGORIES ? CATEGORY_ORDER[index] : PT_SEARCH_CATEGORIES;
}
// Inverse of PtGetSearchCategory: index 0 holds category 1, and category 0 is found at index 2.
// Unknown categories give -1.
i32 PtGetSearchCategoryIndex(u32 category) {
    const auto position = std::ranges::find(CATEGORY_ORDER, category);
    return position == std::end(CATEGORY_ORDER) ? -1
                                                : static_cast<i32>(position - std::begin(CATEGORY_ORDER));
}
TextId PtGetSearchCategoryText(u32 category) {
    return category < PT_SEARCH_CATEGORIES ? CATEGORY_TEXTS[category] : TEXT_NONE;
}
bool PtSearchFiltersLanguage() { return GcGetTerritory() == TERRITORY_EUROPE; }

// --- events

template <class... Events>
static void SubscribeEvents(FrameId frame, UiEvents<Events...>) {
    (FrameSubscribe<Events>(frame), ...);
}
template <class... Events>
static bool IsPartyEvent(const FrameMsg & msg, u32 party, UiEvents<Events...>) {
    // An event's data is read only after its type has matched, since Data would otherwise
    // interpret a different message.
    return ((msg.Is<Events>() && msg.Data<Events>().party == party) || ...);
}
void PtSubscribePartyEvents(FrameId frame) { SubscribeEvents(frame, PT_SIZE_EVENTS); }
bool PtIsEventOfParty(const FrameMsg & msg, u32 party) { return IsPartyEvent(msg, party, PT_SIZE_EVENTS); }
