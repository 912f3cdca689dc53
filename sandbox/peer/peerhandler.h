// peerhandler.h - tables of functions that handle messages from clients, one per message.
//
//     static void OnSay(GamePlayer & player, const ChatSay & request) { ... }
//     static const PeerHandler<GamePlayer> HANDLERS[] = {PeerHandles<OnSay>()};
#pragma once
#include "sandbox/peer/peerwire.h"

template <class Sender>
struct PeerHandler {
    u32 messageId;
    const u32 * definition;
    u32 definitionSize;
    void (*call)(Sender & sender, const void * record);
};

template <auto HANDLER, class Sender, class Record>
PeerHandler<Sender> PeerMakeHandler(void (*)(Sender &, const Record &)) {
    const MsgDef def = MsgSent<Record>();
    return {Record::ID, def.words, def.count, [](Sender & sender, const void * record) {
                HANDLER(sender, *static_cast<const Record *>(record));
            }};
}
template <auto HANDLER>
auto PeerHandles() {
    return PeerMakeHandler<HANDLER>(HANDLER);
}
