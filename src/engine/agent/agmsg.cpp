// Nobody stands in the world yet: what a server says of agents is heard, and let go.
#include "engine/agent/agmsg.h"
#include "engine/agent/agrecord.h"

template <class Record>
static bool OnRecord(const Record &) {
    return true;
}

void AgentRegister() {
    static constexpr MsgDef SENT[] = {MsgSent<AgentClockStalled>(), MsgSent<AgentClockResumed>()};
    static constexpr MsgDef RECEIVED[] = {
        MsgReceived<OnRecord<AgentClockAdvance>>(), MsgReceived<OnRecord<AgentClockSet>>(),
        MsgReceived<OnRecord<AgentAdd>>(),          MsgReceived<OnRecord<AgentRemove>>(),
        MsgReceived<OnRecord<AgentNotice>>(),       MsgReceived<OnRecord<AgentCheck>>(),
        MsgReceived<OnRecord<AgentOwnerData>>(),    MsgReceived<OnRecord<AgentFacing>>(),
        MsgReceived<OnRecord<AgentFlags>>(),        MsgReceived<OnRecord<AgentMaxSpeed>>(),
        MsgReceived<OnRecord<AgentHalt>>(),         MsgReceived<OnRecord<AgentMove>>(),
        MsgReceived<OnRecord<AgentMoveToAgent>>(),  MsgReceived<OnRecord<AgentMoveSpeed>>(),
        MsgReceived<OnRecord<AgentPlace>>(),        MsgReceived<OnRecord<AgentRotationHalt>>(),
        MsgReceived<OnRecord<AgentTurn>>(),         MsgReceived<OnRecord<AgentTeam>>(),
    };
    MsgChannelRegister(MSG_PROTOCOL_GAME, 0, SENT, ArrayLength(SENT), RECEIVED, ArrayLength(RECEIVED));
}

void AgentSetConnection(MsgConn *) {}
