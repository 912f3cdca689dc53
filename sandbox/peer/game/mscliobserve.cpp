#include "sandbox/peer/game/peergame.h"

const PeerTopic PEER_MSCLIOBSERVE = {};
