#include "qv/mission/msclitourn.h"
#include "base/os/system/exetime.h"
#include "qv/const/consttext.h"
#include "qv/const/consttime.h"
#include "qv/party/pyclisearch.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/state/topic.h"
#include <map>
#include <utility>

namespace {

struct Instance {
    std::vector<TournamentParty> parties, incomingParties;
};
struct TournamentEntry {
    Tournament data;
    u32 ownInstance;
    std::map<u32, Instance> instances;
};
struct Tournaments {
    static constexpr Topic TOPIC = TOPIC_MSCLITOURN;

    std::map<u32, TournamentEntry> tournaments;
    std::map<std::pair<u32, u32>, u32> requestMs;  // by tournament and instance
};

TournamentEntry * FindTournament(u32 tournament) {
    auto & tournaments = TopicState<Tournaments>().tournaments;
    const auto found = tournaments.find(tournament);
    return found == tournaments.end() ? nullptr : &found->second;
}

bool IsValidTournament(const Tournament & tournament) {
    constexpr u32 ROUND_KINDS = 5, MAX_INSTANCES = 1000;
    return tournament.id && tournament.period < TOURNAMENT_PERIODS && tournament.roundKind < ROUND_KINDS &&
           tournament.ticketKind < TOURNAMENT_TICKETS && tournament.instanceCount <= MAX_INSTANCES &&
           tournament.name <= CONST_TEXTS && tournament.description <= CONST_TEXTS;
}

}  // namespace

static void OnTournament(const TournamentMsg & message) {
    constexpr usize MAX_TOURNAMENTS = 200;
    const Tournament & newData = message.tournament;
    auto & tournaments = TopicState<Tournaments>().tournaments;
    if (!TOPIC_CHECK(IsValidTournament(newData)) ||
        !TOPIC_CHECK(tournaments.size() < MAX_TOURNAMENTS || tournaments.contains(newData.id)) ||
        !TOPIC_CHECK(message.ownInstance <= newData.instanceCount))
        return;
    const bool isNew = !tournaments.contains(newData.id);
    TournamentEntry & entry = tournaments[newData.id];
    entry.data = newData;
    std::erase_if(entry.instances,
                  [&](const auto & instance) { return instance.first > newData.instanceCount; });
    entry.ownInstance = message.ownInstance;
    if (isNew) FrameBroadcast(BattlesChanged{});
    FrameBroadcast(TournamentChanged{});
}

static void OnTournamentRemoved(const TournamentRemovedMsg & message) {
    if (!TopicState<Tournaments>().tournaments.erase(message.tournament)) return;
    FrameBroadcast(BattlesChanged{});
    FrameBroadcast(TournamentChanged{});
}

static void OnParty(const TournamentPartyMsg & message) {
    constexpr u32 MAX_PARTIES = 1024, NO_OPPONENT = 0xFFFF;
    TournamentEntry * const entry = FindTournament(message.tournament);
    if (!TOPIC_CHECK(entry && message.instance && message.instance <= entry->data.instanceCount)) return;
    auto & incomingParties = entry->instances[message.instance].incomingParties;
    if (!message.index) incomingParties.clear();
    if (!TOPIC_CHECK(message.index == incomingParties.size() && message.index < MAX_PARTIES)) return;
    incomingParties.push_back(
        {.name = TopicCleanName(message.name),
         .tag = TopicCleanName(message.tag),
         .opponent = message.opponent == NO_OPPONENT ? -1 : static_cast<i32>(message.opponent),
         .finalScore = message.finalScore,
         .roundsScore = message.roundsScore,
         .seed = message.seed,
         .isActive = message.isActive != 0,
         .rank = message.rank,
         .status = message.status});
}

static void OnPartiesEnd(const TournamentPartiesEndMsg & message) {
    TournamentEntry * const entry = FindTournament(message.tournament);
    if (!TOPIC_CHECK(entry && message.instance && message.instance <= entry->data.instanceCount)) return;
    Instance & instance = entry->instances[message.instance];
    if (!message.count) instance.incomingParties.clear();
    if (!TOPIC_CHECK(instance.incomingParties.size() == message.count)) return;
    const std::vector<TournamentParty> previousParties =
        std::exchange(instance.parties, std::move(instance.incomingParties));
    instance.incomingParties.clear();
    if (instance.parties == previousParties) return;  // windows request the parties every few seconds
    FrameBroadcast(TournamentPartiesReady{message.tournament, message.instance});
}

static void OnOpened(const TournamentOpenedMsg & message) {
    FrameBroadcast(TournamentOpened{message.agent, message.tournament});
}

static constexpr MsgDef SENT[] = {MsgSent<TournamentPartiesRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnTournament>(), MsgReceived<OnTournamentRemoved>(),
                                      MsgReceived<OnParty>(), MsgReceived<OnPartiesEnd>(),
                                      MsgReceived<OnOpened>()};
const TopicMessages MSCLITOURN_MESSAGES = {SENT, RECEIVED};

std::vector<u32> MissionCliGetTournaments() {
    std::vector<u32> ids;
    for (const auto & [id, entry] : TopicState<Tournaments>().tournaments) ids.push_back(id);
    return ids;
}
const Tournament * MissionCliGetTournament(u32 tournament) {
    const TournamentEntry * const entry = FindTournament(tournament);
    return entry ? &entry->data : nullptr;
}
u32 MissionCliTournamentGetOwnInstance(u32 tournament) {
    const TournamentEntry * const entry = FindTournament(tournament);
    return entry ? entry->ownInstance : 0;
}

static const std::vector<TournamentParty> & GetParties(u32 tournament, u32 instance) {
    static const std::vector<TournamentParty> NO_PARTIES;
    const TournamentEntry * const entry = FindTournament(tournament);
    if (!entry) return NO_PARTIES;
    const auto found = entry->instances.find(instance);
    return found == entry->instances.end() ? NO_PARTIES : found->second.parties;
}
u32 MissionCliGetTournamentPartyCount(u32 tournament, u32 instance) {
    return static_cast<u32>(GetParties(tournament, instance).size());
}
const TournamentParty * MissionCliGetTournamentParty(u32 tournament, u32 instance, u32 index) {
    const auto & parties = GetParties(tournament, instance);
    return index < parties.size() ? &parties[index] : nullptr;
}

void MissionCliRequestTournamentInstance(u32 tournament, u32 instance) {
    constexpr i32 MIN_INTERVAL_MS = 2000;
    Tournaments & state = TopicState<Tournaments>();
    const std::pair<u32, u32> key = {tournament, instance};
    const u32 nowMs = ExeTimeGetMs();
    const auto lastRequest = state.requestMs.find(key);
    if (lastRequest != state.requestMs.end() && ExeTimeDiff(nowMs, lastRequest->second) < MIN_INTERVAL_MS)
        return;
    if (TopicSend(TournamentPartiesRequest{.tournament = tournament, .instance = instance}))
        state.requestMs[key] = nowMs;
}
