// Two tournaments: one that anybody may enter, and one whose tickets are not sold.
#include "qv/state/msg/msclitourn.h"
#include "base/rtl/time.h"
#include "sandbox/peer/game/peergame.h"

static void OnView(GamePlayer & player) {
    constexpr u32    HOUR = 3600;
    constexpr TextId LANTERN_CUP{26941}, REED_CUP{26942}, LANTERN_CUP_MORE{26943}, REED_CUP_MORE{26944};
    const u32        now = static_cast<u32>((TimeGetRealTime() - TIME_EPOCH) / TIME_UNITS_PER_SECOND);
    const Tournament TOURNAMENTS[] = {
        {1, 1, LANTERN_CUP, LANTERN_CUP_MORE, now + HOUR, now, now + 2 * HOUR, 5, 0, 0, 1, 4, 8, 250, 1, 2,
         0},
        {2, 1, REED_CUP, REED_CUP_MORE, now + 4 * HOUR, now, now + 6 * HOUR, 6, 0, 0, 2, 4, 8, 0, 2, 3, 0}};
    for (const Tournament & tournament : TOURNAMENTS) player.Send(TournamentTell{.tournament = tournament});
}

const PeerTopic PEER_MSCLITOURN = {.onView = OnView};
