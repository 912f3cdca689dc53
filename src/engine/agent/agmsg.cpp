#include "engine/agent/agmsg.h"

void AgentSetConnection(MsgConn *) {}
