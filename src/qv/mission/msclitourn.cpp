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
    std::vector<TournamentParty> parties, coming;
};
struct Known {
    Tournament data;
    u32 ownInstance;
    std::map<u32, Instance> instances;
};
struct Tournaments {
    static constexpr Topic TOPIC = TOPIC_MSCLITOURN;

    std::map<u32, Known> all;
    std::map<std::pair<u32, u32>, u32> askedMs;  // by tournament and instance
};

Known * Find(u32 tournament) {
    auto & all = TopicState<Tournaments>().all;
    const auto found = all.find(tournament);
    return found == all.end() ? nullptr : &found->second;
}

bool IsSound(const Tournament & tournament) {
    constexpr u32 ROUND_KINDS = 5, INSTANCES = 1000;
    return tournament.id && tournament.period < TOURNAMENT_PERIODS && tournament.roundKind < ROUND_KINDS &&
           tournament.ticket < TOURNAMENT_TICKETS && tournament.instanceCount <= INSTANCES &&
           tournament.name <= CONST_TEXTS && tournament.description <= CONST_TEXTS;
}

}  // namespace

static void OnTournament(const TournamentMsg & message) {
    constexpr usize MOST = 200;
    const Tournament & told = message.tournament;
    auto & all = TopicState<Tournaments>().all;
    if (!TOPIC_CHECK(IsSound(told)) || !TOPIC_CHECK(all.size() < MOST || all.contains(told.id)) ||
        !TOPIC_CHECK(message.ownInstance <= told.instanceCount))
        return;
    const bool isNew = !all.contains(told.id);
    Known & known = all[told.id];
    known.data = told;
    std::erase_if(known.instances, [&](const auto & each) { return each.first > told.instanceCount; });
    known.ownInstance = message.ownInstance;
    if (isNew) FrameBroadcast(BattlesChanged{});
    FrameBroadcast(TournamentChanged{});
}

static void OnGone(const TournamentRemovedMsg & message) {
    if (!TopicState<Tournaments>().all.erase(message.tournament)) return;
    FrameBroadcast(BattlesChanged{});
    FrameBroadcast(TournamentChanged{});
}

static void OnParty(const TournamentPartyMsg & message) {
    constexpr u32 MOST = 1024, NONE = 0xFFFF;
    Known * const known = Find(message.tournament);
    if (!TOPIC_CHECK(known && message.instance && message.instance <= known->data.instanceCount)) return;
    auto & coming = known->instances[message.instance].coming;
    if (!message.index) coming.clear();
    if (!TOPIC_CHECK(message.index == coming.size() && message.index < MOST)) return;
    coming.push_back({TopicCleanName(message.name), TopicCleanName(message.tag),
                      message.opponent == NONE ? -1 : static_cast<i32>(message.opponent), message.final,
                      message.rounds, message.seed, message.isActive != 0, message.rank, message.status});
}

static void OnParties(const TournamentPartiesEndMsg & message) {
    Known * const known = Find(message.tournament);
    if (!TOPIC_CHECK(known && message.instance && message.instance <= known->data.instanceCount)) return;
    Instance & instance = known->instances[message.instance];
    if (!message.count) instance.coming.clear();
    if (!TOPIC_CHECK(instance.coming.size() == message.count)) return;
    const std::vector<TournamentParty> previous = std::exchange(instance.parties, std::move(instance.coming));
    instance.coming.clear();
    if (instance.parties == previous) return;  // windows ask every few seconds
    FrameBroadcast(TournamentPartiesReady{message.tournament, message.instance});
}

static void OnOpened(const TournamentOpenedMsg & message) {
    FrameBroadcast(TournamentOpened{message.agent, message.tournament});
}

static constexpr MsgDef SENT[] = {MsgSent<TournamentPartiesRequest>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnTournament>(), MsgReceived<OnGone>(),
                                      MsgReceived<OnParty>(), MsgReceived<OnParties>(),
                                      MsgReceived<OnOpened>()};
const TopicMessages MSCLITOURN_MESSAGES = {SENT, RECEIVED};

std::vector<u32> MissionCliGetTournaments() {
    std::vector<u32> ids;
    for (const auto & [id, known] : TopicState<Tournaments>().all) ids.push_back(id);
    return ids;
}
const Tournament * MissionCliGetTournament(u32 tournament) {
    const Known * const known = Find(tournament);
    return known ? &known->data : nullptr;
}
u32 MissionCliTournamentGetOwnInstance(u32 tournament) {
    const Known * const known = Find(tournament);
    return known ? known->ownInstance : 0;
}

static const std::vector<TournamentParty> & PartiesOf(u32 tournament, u32 instance) {
    static const std::vector<TournamentParty> NOBODY;
    const Known * const known = Find(tournament);
    if (!known) return NOBODY;
    const auto found = known->instances.find(instance);
    return found == known->instances.end() ? NOBODY : found->second.parties;
}
u32 MissionCliGetTournamentPartyCount(u32 tournament, u32 instance) {
    return static_cast<u32>(PartiesOf(tournament, instance).size());
}
const TournamentParty * MissionCliGetTournamentParty(u32 tournament, u32 instance, u32 index) {
    const auto & parties = PartiesOf(tournament, instance);
    return index < parties.size() ? &parties[index] : nullptr;
}

void MissionCliRequestTournamentInstance(u32 tournament, u32 instance) {
    constexpr i32 PACE_MS = 2000;
    Tournaments & state = TopicState<Tournaments>();
    const std::pair<u32, u32> wanted = {tournament, instance};
    const u32 now = ExeTimeGetMs();
    const auto before = state.askedMs.find(wanted);
    if (before != state.askedMs.end() && ExeTimeDiff(now, before->second) < PACE_MS) return;
    if (TopicSend(TournamentPartiesRequest{.tournament = tournament, .instance = instance}))
        state.askedMs[wanted] = now;
}
