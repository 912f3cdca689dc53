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
    std::vector<TournamentParty> parties, incoming;
};
struct KnownTournament {
    Tournament data;
    u32 ownInstance;
    std::map<u32, Instance> instances;
};
struct Tournaments {
    static constexpr Topic TOPIC = TOPIC_MSCLITOURN;

    std::map<u32, KnownTournament> tournaments;
    std::map<std::pair<u32, u32>, u32> requestMs;  // by tournament and instance
};

KnownTournament * FindTournament(u32 tournament) {
    auto & tournaments = TopicState<Tournaments>().tournaments;
    const auto found = tournaments.find(tournament);
    return found == tournaments.end() ? nullptr : &found->second;
}

bool IsValid(const Tournament & tournament) {
    constexpr u32 ROUND_KINDS = 5, INSTANCES = 1000;
    return tournament.id && tournament.period < TOURNAMENT_PERIODS && tournament.roundKind < ROUND_KINDS &&
           tournament.ticket < TOURNAMENT_TICKETS && tournament.instanceCount <= INSTANCES &&
           tournament.name <= CONST_TEXTS && tournament.description <= CONST_TEXTS;
}

}  // namespace

static void OnTournament(const TournamentMsg & message) {
    constexpr usize MAX_TOURNAMENTS = 200;
    const Tournament & received = message.tournament;
    auto & tournaments = TopicState<Tournaments>().tournaments;
    if (!TOPIC_CHECK(IsValid(received)) ||
        !TOPIC_CHECK(tournaments.size() < MAX_TOURNAMENTS || tournaments.contains(received.id)) ||
        !TOPIC_CHECK(message.ownInstance <= received.instanceCount))
        return;
    const bool isNew = !tournaments.contains(received.id);
    KnownTournament & known = tournaments[received.id];
    known.data = received;
    std::erase_if(known.instances, [&](const auto & each) { return each.first > received.instanceCount; });
    known.ownInstance = message.ownInstance;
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
    KnownTournament * const known = FindTournament(message.tournament);
    if (!TOPIC_CHECK(known && message.instance && message.instance <= known->data.instanceCount)) return;
    auto & incoming = known->instances[message.instance].incoming;
    if (!message.index) incoming.clear();
    if (!TOPIC_CHECK(message.index == incoming.size() && message.index < MAX_PARTIES)) return;
    incoming.push_back({TopicCleanName(message.name), TopicCleanName(message.tag),
                        message.opponent == NO_OPPONENT ? -1 : static_cast<i32>(message.opponent),
                        message.final, message.rounds, message.seed, message.isActive != 0, message.rank,
                        message.status});
}

static void OnPartiesEnd(const TournamentPartiesEndMsg & message) {
    KnownTournament * const known = FindTournament(message.tournament);
    if (!TOPIC_CHECK(known && message.instance && message.instance <= known->data.instanceCount)) return;
    Instance & instance = known->instances[message.instance];
    if (!message.count) instance.incoming.clear();
    if (!TOPIC_CHECK(instance.incoming.size() == message.count)) return;
    const std::vector<TournamentParty> previous =
        std::exchange(instance.parties, std::move(instance.incoming));
    instance.incoming.clear();
    if (instance.parties == previous) return;  // windows request the parties every few seconds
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
    for (const auto & [id, known] : TopicState<Tournaments>().tournaments) ids.push_back(id);
    return ids;
}
const Tournament * MissionCliGetTournament(u32 tournament) {
    const KnownTournament * const known = FindTournament(tournament);
    return known ? &known->data : nullptr;
}
u32 MissionCliTournamentGetOwnInstance(u32 tournament) {
    const KnownTournament * const known = FindTournament(tournament);
    return known ? known->ownInstance : 0;
}

static const std::vector<TournamentParty> & GetParties(u32 tournament, u32 instance) {
    static const std::vector<TournamentParty> NO_PARTIES;
    const KnownTournament * const known = FindTournament(tournament);
    if (!known) return NO_PARTIES;
    const auto found = known->instances.find(instance);
    return found == known->instances.end() ? NO_PARTIES : found->second.parties;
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
    const u32 now = ExeTimeGetMs();
    const auto previous = state.requestMs.find(key);
    if (previous != state.requestMs.end() && ExeTimeDiff(now, previous->second) < MIN_INTERVAL_MS) return;
    if (TopicSend(TournamentPartiesRequest{.tournament = tournament, .instance = instance}))
        state.requestMs[key] = now;
}
