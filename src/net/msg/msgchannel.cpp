/*
 * Keeps the list of channels and fills their tables of messages, which the codec then indexes by
 * message number. MsgChannelRegister finds or creates the channel, and AddEntries admits each
 * definition only after MsgDefValidate has measured its record. The codec relies on these checks
 * and does not repeat them for each message.
 */
#include "net/msg/msgcodec.h"
#include <memory>
#include <vector>

static constexpr u32 PROTOCOL_LARGE_FIELDS = 0x80;  // flag in the protocol number
static constexpr u32 MAX_LARGE_FIELD_BYTES = 4096, MAX_SMALL_FIELD_BYTES = 512;

// Allocated separately, because connections keep pointers to them.
static std::vector<std::unique_ptr<MsgChannel>> & GetChannels() {
    static std::vector<std::unique_ptr<MsgChannel>> channels;
    return channels;
}

const MsgChannel * MsgChannelFind(u32 protocol, u32 owner) {
    for (const auto & channel : GetChannels())
        if (channel->protocol == protocol && channel->owner == owner) return channel.get();
    return nullptr;
}

// Example: a text of 5 characters with 2 bytes each takes 10 bytes, padded to 12, so with the
// number the record has 16 bytes.
u32 MsgDefValidate(const u32 * words, u32 count, u32 fieldLimit) {
    u32 recordBytes = sizeof(u32);  // the decoded record begins with the message number
    for (u32 i = 1; i < count; ++i) {
        const u32 fieldBytes = MsgFieldRecordBytes(words[i]);
        const u32 lengthBytes =
            MsgFieldType(words[i]) == MSG_FIELD_BYTES || MsgFieldType(words[i]) == MSG_FIELD_ARRAY ? 4 : 0;
        // The limit applies to the content, without the length word that bytes and arrays have in
        // the record.
        if (!VERIFY(fieldBytes) || !VERIFY(fieldBytes - lengthBytes <= fieldLimit)) return 0;  // invalid
        recordBytes += fieldBytes;
    }
    return recordBytes;
}

enum Direction : bool {
    SENT,
    RECEIVED
};

static void AddEntries(TArray<MsgEntry> * entries, const MsgDef * defs, u32 count, u32 fieldLimit,
                       Direction direction) {
    for (const MsgDef * def = defs; def != defs + count; ++def) {
        if (!VERIFY(def->count) || !VERIFY(direction == SENT || def->dispatch)) continue;
        const u32 number = def->words[0], bytes = MsgDefValidate(def->words, def->count, fieldLimit);
        if (!VERIFY(number <= 0xFFFF) || !VERIFY(bytes && bytes <= MSG_MAX_BUFFER_SIZE)) continue;
        // Numbers in the gap must get null fields, since that marks a message as not registered.
        if (number >= entries->Count()) entries->SetCountZero(number + 1);
        MsgEntry & entry = (*entries)[number];
        // The first definition of a number wins; a second one is not stored.
        if (VERIFY(!entry.fields)) entry = {def->words, def->count, bytes, def->dispatch};
    }
}

// May be called repeatedly for one channel, and then adds to it. MsgDecoder keeps a pointer into
// the received table while a message is incomplete, so register everything before connections
// receive data.
void MsgChannelRegister(u32 protocol, u32 owner, const MsgDef * sent, u32 sentCount, const MsgDef * received,
                        u32 receivedCount) {
    auto * channel = const_cast<MsgChannel *>(MsgChannelFind(protocol, owner));
    if (!channel) {
        GetChannels().push_back(std::make_unique<MsgChannel>());
        channel = GetChannels().back().get();
        channel->protocol = protocol;
        channel->owner = owner;
    }
    // Owner 0 is the client. Its servers may send larger fields than they accept.
    const bool isLarge = protocol & PROTOCOL_LARGE_FIELDS;
    AddEntries(&channel->sent, sent, sentCount,
               isLarge || owner ? MAX_LARGE_FIELD_BYTES : MAX_SMALL_FIELD_BYTES, SENT);
    AddEntries(&channel->received, received, receivedCount,
               isLarge || !owner ? MAX_LARGE_FIELD_BYTES : MAX_SMALL_FIELD_BYTES, RECEIVED);
}

// Connections hold plain pointers to their channel, so close them first.
void MsgChannelUnregister(u32 protocol, u32 owner) {
    std::erase_if(GetChannels(), [=](const auto & channel) {
        return channel->protocol == protocol && channel->owner == owner;
    });
}
