// gamemsg.h - what keeps a game connection alive. All that is played comes from the topics of the game, each
// with messages of its own on the same channel.
#pragma once
#include "net/msg/msgrecord.h"

struct GamePing {  // every five seconds, with the client's clock
    MSG_ID(8);
    MSG_U32(time);
};
struct GamePong {
    MSG_ID(1);
    MSG_U32(time);  // as in the ping
    MSG_F32(load);  // of the server's processor, 0 to 1
};
struct GameEnterRequest {  // the first message: the place that the login server has kept
    MSG_ID(9);
    MSG_U32(tokenA);
    MSG_U32(tokenB);
};
