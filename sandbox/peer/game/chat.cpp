// Chat lines are stored by the client, so this topic has no server side. Messages: comm.cpp.
#include "sandbox/peer/game/peergame.h"

const PeerTopic PEER_CHAT = {};
