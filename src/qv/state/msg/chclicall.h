// chclicall.h - calls to the team, which the server turns into chat messages.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct CallUpkeep {
    MSG_ID(38);
    MSG_U32(agent);
    MSG_U32(buff);
};
struct CallEffect {
    MSG_ID(39);
    MSG_U32(agent);
    MSG_U32(skill);
};
struct CallTarget {
    MSG_ID(40);
    MSG_U8(kind);  // CharCall
    MSG_U32(agent);
};
struct CallSkill {
    MSG_ID(42);
    MSG_U32(agent);
    MSG_U32(skill);
};
struct CallWeaponSet {
    MSG_ID(43);
    MSG_U32(agent);
    MSG_U32(mainHand);
    MSG_U32(offHand);
};
