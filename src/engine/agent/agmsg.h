// agmsg.h - the messages that drive the world's agents.
#pragma once
#include "net/msg/msg.h"

// Where the agents' notices to the server go: the game connection while it stands, else null.
void AgentSetConnection(MsgConn * conn);
