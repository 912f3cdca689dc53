// peerhandler.h - a function for each message that clients send, with the record already in its hands.
//
//     static void OnSay(GamePlayer & player, const ChatSay & message) { ... }
//     static const PeerHandler<GamePlayer> HANDLERS[] = {PeerHandles<OnSay>()};
#pragma once
#include "sandbox/peer/peerwire.h"

template <class Who>  // has sent it
struct PeerHandler {
    u32 number;
    const u32 * words;
    u32 count;
    void (*call)(Who & who, const void * record);
};

template <auto HANDLER, class Who, class Record>
PeerHandler<Who> PeerHandlesBy(void (*)(Who &, const Record &)) {
    const MsgDef def = MsgSent<Record>();
    return {Record::ID, def.words, def.count,
            [](Who & who, const void * record) { HANDLER(who, *static_cast<const Record *>(record)); }};
}
template <auto HANDLER>
auto PeerHandles() {
    return PeerHandlesBy<HANDLER>(HANDLER);
}
