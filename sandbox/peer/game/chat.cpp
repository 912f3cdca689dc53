// Chat lines are stored by the client, so this topic has no server side. Messages: gamechat.cpp.
#include "sandbox/peer/game/peergame.h"

const PeerTopic PEER_CHAT = {};
