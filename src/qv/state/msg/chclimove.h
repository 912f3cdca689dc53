// chclimove.h - movement requests for the player's character. The server answers with the agent's own messages.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct CharMoveDirection {  // starts at `position` and moves as far as possible
    MSG_ID(67);
    MSG_POINT(position);
    MSG_U16(plane);
    MSG_POINT(direction);  // its length is the distance
    MSG_U8(moveCode);      // 1 forward, 2 and 3 diagonally forward, 4 to 6 backward, 7 and 8 sideways
};
struct CharMoveTo {
    MSG_ID(68);
    MSG_POINT(position);
    MSG_U16(plane);
};
struct CharTurn {
    MSG_ID(70);
    MSG_F32(angle);  // infinite: turns without end
    MSG_F32(rate);   // fraction of the maximum; 0: stops turning
};
struct CharReportPosition {  // after stopping
    MSG_ID(77);
    MSG_POINT(position);
    MSG_U16(plane);
};
struct CharTeleport {  // only for game masters
    MSG_ID(78);
    MSG_POINT(position);
    MSG_U16(plane);
};
