// What an account uses of its features is kept with it; here nobody has used any yet.
#include "qv/state/msg/acctcli.h"
#include "sandbox/peer/game/peergame.h"

static void OnView(GamePlayer & player) { player.Send(AccountTellUsed{}); }

const PeerTopic PEER_ACCTCLI = {.onView = OnView};
