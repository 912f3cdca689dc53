#include "qv/mission/msclitourn.h"
#include "qv/const/consttime.h"
#include "qv/state/msg/msclitourn.h"
#include "qv/state/topic.h"
#include <algorithm>
#include <vector>

namespace {

struct Tournaments {
    static constexpr Topic TOPIC = TOPIC_MSCLITOURN;

    std::vector<Tournament> all;
};

}  // namespace

static std::vector<Tournament> & All() { return TopicState<Tournaments>().all; }

static bool OnTournament(const TournamentTell & message) {
    constexpr usize    MOST = 100;
    constexpr u32      ROUND_KINDS = 5;
    const Tournament & told = message.tournament;
    const auto         known = std::ranges::find(All(), told.id, &Tournament::id);
    if (!TOPIC_CHECK(told.id && told.type < 2 && told.period < TOURNAMENT_PERIODS &&
                     told.ticket < TOURNAMENT_TICKETS && told.roundKind < ROUND_KINDS &&
                     (known != All().end() || All().size() < MOST)))
        return true;
    if (known == All().end())
        All().push_back(told);
    else
        *known = told;
    FrameBroadcast(TournamentChanged{});
    return true;
}
static bool OnGone(const TournamentTellGone & message) {
    if (std::erase_if(All(), [&](const Tournament & one) { return one.id == message.tournament; }))
        FrameBroadcast(TournamentChanged{});
    return true;
}

u32                MissionCliGetTournamentCount() { return static_cast<u32>(All().size()); }
const Tournament * MissionCliGetTournament(u32 tournament) {
    const auto found = std::ranges::find(All(), tournament, &Tournament::id);
    return found == All().end() ? nullptr : &*found;
}
const Tournament * MissionCliTournamentNext(u32 * cursor) {
    return *cursor < All().size() ? &All()[(*cursor)++] : nullptr;
}

static constexpr MsgDef RECEIVED[] = {MsgReceived<OnTournament>(), MsgReceived<OnGone>()};
const TopicMessages     MSCLITOURN_MESSAGES = {.received = RECEIVED};
