// msgrecord.h - declares a message as the struct of its record. The macros also define how each field is sent.
//
//     struct AgentTeleportMsg {
//         MSG_ID(0x2D);
//         MSG_U32(agent);
//         MSG_POINT(position);
//         MSG_U16(plane);
//     };
//
// Each field needs a line of its own, because fields are found by line number; they are sent in this order. Client
// and servers share these structs, so they contain no pointers. `AgentTeleportMsg message = {.agent = 5}` has its
// number, and zeros in the other fields.
#pragma once
#include "net/msg/msg.h"
#include <array>
#include <utility>

template <u32 LINE>
struct MsgLine {};  // selects the WordAt overload of the field declared on this line

#define MSG_FIELD(word, ...)                                                                                 \
    static constexpr u32 WordAt(MsgLine<__LINE__>) { return word; }                                          \
    __VA_ARGS__

#define MSG_ID(number)                                                                                       \
    static constexpr u32 ID = number;                                                                        \
    static constexpr u32 LINE = __LINE__;                                                                    \
    u32 id = number

// Integers take a whole word in the record; the macro's name is the size that is sent. MSG_ENUM: an integer with an
// enumeration type.
#define MSG_U8(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_INTEGER, 1), u32 name)
#define MSG_U16(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_INTEGER, 2), u32 name)
#define MSG_U32(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_INTEGER, 4), u32 name)
#define MSG_ENUM(type, name, bytes) MSG_FIELD(MsgFieldWord(MSG_FIELD_INTEGER, bytes), type name)
#define MSG_U64(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_TWO_WORDS), MsgU64 name)
#define MSG_F32(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_WORD), f32 name)
#define MSG_POINT(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_TWO_WORDS), Coord2f name)
#define MSG_POINT3(name) MSG_FIELD(MsgFieldWord(MSG_FIELD_THREE_WORDS), Coord3f name)
// Texts (with terminator), bytes and arrays: the record has the maximum size, but only the used elements are sent.
#define MSG_TEXT(name, chars)                                                                                \
    MSG_FIELD(MsgFieldWord(MSG_FIELD_TEXT, chars, 1), alignas(4) char16_t name[chars])
#define MSG_BYTES(name, bytes) MSG_FIELD(MsgFieldWord(MSG_FIELD_BYTES, bytes), MsgArray<u8, bytes> name)
#define MSG_ARRAY(type, name, elements)                                                                      \
    MSG_FIELD(MsgFieldWord(MSG_FIELD_ARRAY, elements, MsgShiftOf(sizeof(type))),                             \
              MsgArray<type, elements> name)
// Any trivially copyable struct.
#define MSG_STRUCT(type, name) MSG_FIELD(MsgFieldWord(MSG_FIELD_BLOCK, sizeof(type)), alignas(4) type name)

struct MsgU64 {
    u32 low, high;

    MsgU64() = default;
    constexpr MsgU64(u64 value) : low(static_cast<u32>(value)), high(static_cast<u32>(value >> 32)) {}
    constexpr operator u64() const { return u64{high} << 32 | low; }
};

template <class T, u32 MAX>
struct MsgArray {
    u32 count;
    T items[MAX];

    const T * begin() const { return items; }
    const T * end() const { return items + count; }
};

constexpr u32 MsgShiftOf(usize bytes) {  // log2; elements must have 1, 2, 4, 8 ... bytes
    u32 shift = 0;
    while (usize{1} << shift < bytes) ++shift;
    return usize{1} << shift == bytes ? shift : throw "the size of an element is not a power of two";
}

// --- deriving the definition from the struct ---

template <class Record>
struct MsgWords {
    static constexpr u32 MAX_LINES = 128;

    std::array<u32, MAX_LINES> words = {Record::ID};
    u32 count = 1;
    u32 recordBytes = sizeof(u32);

    template <u32... LINES>
    constexpr explicit MsgWords(std::integer_sequence<u32, LINES...>) {
        (AddLine<Record::LINE + 1 + LINES>(), ...);
    }
    template <u32 LINE>
    constexpr void AddLine() {
        if constexpr (requires { Record::WordAt(MsgLine<LINE>{}); }) {
            const u32 word = Record::WordAt(MsgLine<LINE>{});
            recordBytes += MsgFieldRecordBytes(word);
            words[count++] = word;
        }
    }
};

template <class Record>
inline constexpr MsgWords<Record> MSG_WORDS{
    std::make_integer_sequence<u32, MsgWords<Record>::MAX_LINES - 1>{}};

template <class Record>
constexpr MsgDef MsgSent() {
    static_assert(MSG_WORDS<Record>.recordBytes == sizeof(Record), "a field was declared without its macro");
    return {MSG_WORDS<Record>.words.data(), MSG_WORDS<Record>.count, nullptr};
}

template <auto HANDLER, class Record>
constexpr MsgDef MsgReceivedBy(bool (*)(const Record &)) {
    MsgDef def = MsgSent<Record>();
    def.dispatch = [](const void * record, uptr) { return HANDLER(*static_cast<const Record *>(record)); };
    return def;
}
template <auto HANDLER, class Record>
constexpr MsgDef MsgReceivedBy(void (*)(const Record &)) {
    MsgDef def = MsgSent<Record>();
    def.dispatch = [](const void * record, uptr) {
        HANDLER(*static_cast<const Record *>(record));
        return true;
    };
    return def;
}
// HANDLER: void OnMessage(const Record & message), or a function that returns bool: false ends the connection.
template <auto HANDLER>
constexpr MsgDef MsgReceived() {
    return MsgReceivedBy<HANDLER>(HANDLER);
}
