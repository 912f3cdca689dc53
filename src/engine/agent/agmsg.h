// agmsg.h - the messages that drive the world's agents (agrecord.h).
#pragma once
#include "net/msg/msg.h"

void AgentRegister();  // start-up: what servers say of agents is handled from now on

// Where the agents' notices to the server go: the game connection while it stands, else null.
void AgentSetConnection(MsgConn * conn);
