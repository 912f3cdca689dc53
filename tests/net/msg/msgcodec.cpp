// Encodes and decodes records with the client's code and with the server's, which must agree.
#include "net/msg/msgcodec.h"
#include "net/msg/msgrecord.h"
#include "sandbox/peer/peerwire.h"
#include "testlib/fuzz.h"
#include <algorithm>

using Bytes = std::vector<u8>;
using Words = std::vector<u32>;

static constexpr u32 PROTOCOL = 0x80;  // allows large fields in both directions

// Filled by OnRecord and shared by the tests, so it must be cleared before a decoder runs whose
// records are compared.
static std::vector<Words> s_received;
// The user value is the address of an array with the record size in bytes for each id, as Sizes()
// returns it. The first word of a record is its id, and a size of 12 copies 3 words. Unused bytes
// are copied too, so comparisons cover the entire record.
static bool OnRecord(const void * record, uptr user) {
    const auto * words = static_cast<const u32 *>(record);
    s_received.emplace_back(words, words + reinterpret_cast<const u32 *>(user)[words[0]] / 4);
    return true;
}

// Random definitions. The id of each is its index.
class Definitions {
public:
    // Registers the same definitions for both directions, so the channel can decode what it
    // encoded. m_defs points into the word lists of m_words, which therefore must not change
    // afterwards. MsgDefValidate returns the record size that OnRecord needs.
    explicit Definitions(TestRandom * random, u32 count = 40) {
        for (u32 number = 0; number < count; ++number) m_words.push_back(Make(random, number));
        for (const Words & words : m_words) {
            m_defs.push_back({words.data(), static_cast<u32>(words.size()), OnRecord});
            m_bytes.push_back(MsgDefValidate(words.data(), static_cast<u32>(words.size()), 4096));
        }
        const u32 all = static_cast<u32>(m_defs.size());
        MsgChannelRegister(PROTOCOL, 0, m_defs.data(), all, m_defs.data(), all);
    }
    // Runs before the members are destroyed, so the channel is unregistered while its words still
    // exist.
    ~Definitions() { MsgChannelUnregister(PROTOCOL, 0); }

    const Words & At(u32 number) const { return m_words[number]; }
    const u32 * Sizes() const { return m_bytes.data(); }
    u32 Count() const { return static_cast<u32>(m_words.size()); }

    // Returns a record with random values. Unused bytes are 0.
    Words Record(TestRandom * random, u32 number) const {
        Words record = {number};
        for (usize i = 1; i < m_words[number].size(); ++i) {
            const u32 word = m_words[number][i], count = MsgFieldCount(word), type = MsgFieldType(word);
            // These fields have a word with their length in front of the data.
            const bool isCounted = type == MSG_FIELD_BYTES || type == MSG_FIELD_ARRAY;
            u32 used = type == MSG_FIELD_TWO_WORDS ? 8 : type == MSG_FIELD_THREE_WORDS ? 12 : 4;
            if (type == MSG_FIELD_INTEGER || type == MSG_FIELD_BLOCK) used = count;
            if (type == MSG_FIELD_TEXT || isCounted) {
                // A text gets at most count - 1 characters, which leaves room for the terminator,
                // while counted fields may be full. With count 12, a text has 0 to 11 and a byte
                // field 0 to 12.
                const u32 length = random->Below(count + isCounted);
                used = length << MsgFieldElementShift(word);
                if (isCounted) record.push_back(length);
            }
            const usize at = record.size();
            // MsgFieldRecordBytes includes the length word, which was already added, so it is
            // subtracted here. The new words are 0, which also terminates texts. Growing can move
            // the buffer, so the data pointer is taken afterwards.
            record.resize(at + MsgFieldRecordBytes(word) / 4 - isCounted);
            auto * data = reinterpret_cast<u8 *>(record.data() + at);
            // Values are 1 to 255, because a 0 inside a text would look like its end.
            for (u32 k = 0; k < used; ++k) data[k] = static_cast<u8>(1 + random->Below(255));
        }
        return record;
    }

private:
    static Words Make(TestRandom * random, u32 number) {
        Words words = {number};
        for (u32 fields = random->Below(7); fields; --fields) {
            static constexpr MsgField TYPES[] = {
                MSG_FIELD_NUMBER,      MSG_FIELD_WORD,    MSG_FIELD_TWO_WORDS,
                MSG_FIELD_THREE_WORDS, MSG_FIELD_INTEGER, MSG_FIELD_BLOCK,
                MSG_FIELD_TEXT,        MSG_FIELD_BYTES,   MSG_FIELD_ARRAY};
            const MsgField type = TYPES[random->Below(ArrayLength(TYPES))];
            // An integer has 1 to 4 bytes, since 5 would make the definition invalid. Other counts
            // go up to 12, and up to 200 in about one of ten cases.
            const u32 maxCount = type == MSG_FIELD_INTEGER ? 4 : random->OneIn(10) ? 200 : 12;
            words.push_back(MsgFieldWord(type, 1 + random->Below(maxCount), random->Below(3)));
        }
        return words;
    }

    std::vector<Words> m_words;
    std::vector<MsgDef> m_defs;
    Words m_bytes;
};

// Both encoders must give the same bytes for each record. One stream is therefore enough to test
// both decoders.
TEST(MsgCodec, ClientAndPeerDecodeEachOther) {
    TestRandom random;
    Definitions definitions(&random);
    PeerMessageTable table;
    for (u32 number = 0; number < definitions.Count(); ++number) table.AddDefinition(definitions.At(number));
    const MsgChannel & channel = *MsgChannelFind(PROTOCOL, 0);

    std::vector<Words> sentRecords;
    Bytes fromClient, fromPeer;
    for (u32 i = 0; i < 2000; ++i) {
        sentRecords.push_back(definitions.Record(&random, random.Below(definitions.Count())));
        const Words & record = sentRecords.back();
        u8 wire[MSG_MAX_WIRE_BYTES];
        const u32 bytes = MsgEncode(channel, static_cast<u32>(record.size() * 4), record.data(), wire);
        const Bytes peerBytes = PeerEncode(definitions.At(record[0]), record.data());
        ASSERT_EQ(Bytes(wire, wire + bytes), peerBytes) << i;
        fromClient.insert(fromClient.end(), wire, wire + bytes);
    }

    std::vector<Words> receivedByPeer;
    PeerMessage message;
    Bytes remaining = fromClient;
    // PeerDecode returns how many bytes it used. The loop also stops at a message it cannot
    // decode, and the bytes left over then fail the check below.
    for (i64 bytes; (bytes = PeerDecode(table, remaining, &message)) > 0;
         remaining.erase(remaining.begin(), remaining.begin() + bytes))
        receivedByPeer.push_back(message.record);
    EXPECT_TRUE(remaining.empty());
    EXPECT_EQ(receivedByPeer, sentRecords);

    // Cuts the same stream at random places, into single bytes or pieces of up to 3000, so a
    // message may begin in one call and end in a later one. Each size starts with a new decoder.
    for (const u32 maxBytes : {1u, 2u, 3u, 50u, 3000u}) {
        MsgDecoder decoder;
        s_received.clear();
        for (usize at = 0; at < fromClient.size();) {
            const u32 bytes =
                static_cast<u32>(std::min<usize>(1 + random.Below(maxBytes), fromClient.size() - at));
            ASSERT_TRUE(decoder.Receive(channel, bytes, &fromClient[at],
                                        reinterpret_cast<uptr>(definitions.Sizes())));
            at += bytes;
        }
        EXPECT_EQ(s_received, sentRecords) << maxBytes;
    }
}

// --- declared messages ---

struct Everything {
    MSG_ID(0x121);
    MSG_U8(small);
    MSG_U16(middle);  // checks that fields may have comments
    MSG_U32(large);

    MSG_U64(mask);
    MSG_F32(speed);
    MSG_POINT(position);
    MSG_TEXT(name, 5);
    MSG_BYTES(appearance, 3);
    MSG_ARRAY(Coord2u, pairs, 2);
    MSG_STRUCT(Coord3f, block);
};
static Everything s_everything;
static bool OnEverything(const Everything & message) {
    s_everything = message;
    return message.small != 13;
}

static const MsgDef EVERYTHING[] = {MsgReceived<OnEverything>()};

// Encodes the struct as it lies in memory, so its layout must agree with the definition that the
// macros make. Decoding and encoding again must reproduce the same bytes.
TEST(MsgRecord, DefinitionMatchesStruct) {
    MsgChannelRegister(PROTOCOL, 0, EVERYTHING, 1, EVERYTHING, 1);
    const MsgChannel & channel = *MsgChannelFind(PROTOCOL, 0);
    Everything message = {.small = 7, .middle = 0xFFFF, .large = 5, .mask = u64{9} << 32, .speed = 1.5f};
    message.position = {-1, 2};
    message.name[0] = u'é';
    message.appearance = {2, {8, 9}};
    message.pairs = {1, {{3, 4}}};
    u8 wire[MSG_MAX_WIRE_BYTES];
    const u32 bytes = MsgEncode(channel, sizeof(message), &message, wire);
    // The id takes 2 bytes. Text, bytes and arrays take 2 for the length and then only what is in
    // use: one character of 2 bytes, two single bytes, one pair of 8. The sum is 59.
    EXPECT_EQ(bytes, 2u + 1 + 2 + 4 + 8 + 4 + 8 + (2 + 2) + (2 + 2) + (2 + 8) + 12);
    EXPECT_EQ(Bytes(wire, wire + 5), Bytes({0x21, 1, 7, 0xFF, 0xFF}));

    MsgDecoder decoder;
    EXPECT_TRUE(decoder.Receive(channel, bytes, wire, 0));
    EXPECT_EQ(s_everything.mask, u64{9} << 32);
    u8 again[MSG_MAX_WIRE_BYTES];
    EXPECT_EQ(MsgEncode(channel, sizeof(s_everything), &s_everything, again), bytes);
    EXPECT_EQ(Bytes(again, again + bytes), Bytes(wire, wire + bytes));
    // Byte 2 is the field small, directly after the id, and OnEverything refuses 13.
    wire[2] = 13;
    EXPECT_FALSE(decoder.Receive(channel, bytes, wire, 0));  // the handler returns false
    MsgChannelUnregister(PROTOCOL, 0);
}

TEST(MsgCodec, MalformedMessagesEndConnection) {
    MsgChannelRegister(PROTOCOL, 0, nullptr, 0, EVERYTHING, 1);
    const MsgChannel & channel = *MsgChannelFind(PROTOCOL, 0);
    // Uses a new decoder each time, so no input depends on the one before. An incomplete message
    // counts as accepted, since the rest could still follow.
    const auto isAccepted = [&](Bytes data) {
        MsgDecoder decoder;
        return decoder.Receive(channel, static_cast<u32>(data.size()), data.data(), 0);
    };
    Bytes complete = {0x21, 1};
    // The fields before name take 1 + 2 + 4 + 8 + 4 + 8 = 27 bytes.
    complete.resize(2 + 27);
    EXPECT_TRUE(isAccepted(complete));
    EXPECT_FALSE(isAccepted({0x22, 1}));
    EXPECT_FALSE(isAccepted({0xFF, 0xFF}));
    complete.insert(complete.end(), {4, 0});  // 4 characters fit, with the terminator
    EXPECT_TRUE(isAccepted(complete));
    // The low byte of the length. With the terminator, 5 characters would need 6 places, and the
    // length alone leads to refusal, before any character has arrived.
    complete[complete.size() - 2] = 5;
    EXPECT_FALSE(isAccepted(complete));
    MsgChannelUnregister(PROTOCOL, 0);
}

TEST(MsgChannel, InvalidDefinitionsAreRejected) {
    static constexpr u32 GOOD[] = {1, MsgFieldWord(MSG_FIELD_BYTES, 512)};
    static constexpr u32 LARGE[] = {2, MsgFieldWord(MSG_FIELD_BYTES, 513)};
    static constexpr u32 UNKNOWN[] = {3, 6}, WIDE[] = {4, MsgFieldWord(MSG_FIELD_INTEGER, 5)};
    const MsgDef good = {GOOD, 2, OnRecord};
    MsgChannelRegister(7, 0, &good, 1, &good, 1);
    const MsgChannel & channel = *MsgChannelFind(7, 0);
    // Refused are, in this order: an id that is already registered, a sent field of 513 bytes, an
    // unknown field word, an integer of 5 bytes and a definition with 0 words.
    for (const MsgDef def : {good, MsgDef{LARGE, 2, OnRecord}, MsgDef{UNKNOWN, 2, OnRecord},
                             MsgDef{WIDE, 2, OnRecord}, MsgDef{WIDE, 0, OnRecord}})
        EXPECT_VERIFY(MsgChannelRegister(7, 0, &def, 1, nullptr, 0));
    // Both use LARGE, so the handler is the only difference between the refused and the accepted
    // call.
    const MsgDef noHandler = {LARGE, 2, nullptr}, large = {LARGE, 2, OnRecord};
    EXPECT_VERIFY(MsgChannelRegister(7, 0, nullptr, 0, &noHandler, 1));
    MsgChannelRegister(7, 0, nullptr, 0, &large, 1);  // received messages may be larger than sent ones
    // The refused ids 2, 3 and 4 have not enlarged the sent table, while id 2 is now in the
    // received one.
    EXPECT_EQ(channel.sent.Count(), 2u);
    EXPECT_EQ(channel.received.Count(), 3u);
    MsgChannelUnregister(7, 0);
    EXPECT_FALSE(MsgChannelFind(7, 0));
}

FUZZ_TARGET(MsgDecoder) {
    // The fixed seed gives each run the same definitions, so the result depends on the input
    // alone.
    TestRandom random(1);
    Definitions definitions(&random);
    MsgDecoder decoder;
    s_received.clear();
    decoder.Receive(*MsgChannelFind(PROTOCOL, 0), static_cast<u32>(bytes), data,
                    reinterpret_cast<uptr>(definitions.Sizes()));
}
