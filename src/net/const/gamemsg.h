// gamemsg.h - messages that open a game connection and keep it alive. All others are in the topics of the game
// (src/qv/state/msg), on the same channel.
#pragma once
#include "net/msg/msgrecord.h"

struct GamePing {  // sent every five seconds
    MSG_ID(8);
    MSG_U32(time);  // client's clock, ms
};
struct GamePong {
    MSG_ID(1);
    MSG_U32(time);  // copied from the ping
    MSG_F32(load);  // CPU load of the server, 0 to 1
};
struct GameEnterRequest {  // the first message; the tokens come from TravelMsg
    MSG_ID(9);
    MSG_U32(tokenA);
    MSG_U32(tokenB);
};
