// What was said stays with the client.
#include "sandbox/peer/game/peergame.h"

const PeerTopic PEER_CHAT = {};
