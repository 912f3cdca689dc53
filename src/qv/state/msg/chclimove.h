// chclimove.h - how the player's character is made to walk. The server answers with the agents' own messages.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct CharMoveDirection {  // from where he is, as far as he can
    MSG_ID(67);
    MSG_POINT(position);
    MSG_U16(plane);
    MSG_POINT(direction);  // as long as the way
    MSG_U8(code);          // 1 ahead, 2 and 3 with a step aside, 4 to 6 backward, 7 and 8 sideways
};
struct CharMoveTo {
    MSG_ID(68);
    MSG_POINT(position);
    MSG_U16(plane);
};
struct CharTurn {
    MSG_ID(70);
    MSG_F32(angle);  // infinite: without end
    MSG_F32(rate);   // a part of the full one; 0: he stops turning
};
struct CharReportPosition {  // where he has stopped
    MSG_ID(77);
    MSG_POINT(position);
    MSG_U16(plane);
};
struct CharTeleport {  // game masters: he is there at once
    MSG_ID(78);
    MSG_POINT(position);
    MSG_U16(plane);
};
