// peerwire.h - the server's end of a connection, without a socket: bytes in, messages out, and the reverse.
//
// It shakes hands, seals and deciphers, and reads and writes messages by the definitions that it shares with the client,
// but with code of its own. Who brings a previous build is refused: he gets the newer program from the file server.
//
//     PeerMessageTable table;
//     table.Add<LoginRequest>();                    // each message that clients send
//     PeerWire wire(key, table);
//     if (!wire.Receive(data, bytes)) ...       // the client breaks the rules: close
//     while (wire.Next(&message)) if (auto * ask = message.As<LoginRequest>()) wire.Send(LoginMsg{...});
//     send(wire.TakeOutput())
#pragma once
#include "net/msg/msgrecord.h"
#include "sandbox/peer/peerkey.h"
#include <deque>
#include <map>
#include <span>

struct PeerMessage {
    u32 number = 0;
    std::vector<u32> record;

    template <class Record>
    const Record * As() const {
        return number == Record::ID ? reinterpret_cast<const Record *>(record.data()) : nullptr;
    }
};

class PeerMessageTable {
public:
    template <class Record>
    void Add() {
        const MsgDef def = MsgSent<Record>();
        AddWords({def.words, def.words + def.count});
    }
    void AddWords(const std::vector<u32> & words) { m_words[words[0]] = words; }
    const std::vector<u32> * Find(u32 number) const {
        const auto found = m_words.find(number);
        return found == m_words.end() ? nullptr : &found->second;
    }

private:
    std::map<u32, std::vector<u32>> m_words;
};

// One whole message at the front of the input, which stays as it is. Gives its bytes; 0: more must come; -1: it is
// none of the table's.
i64 PeerDecode(const PeerMessageTable & table, std::span<const u8> input, PeerMessage * message);
std::vector<u8> PeerEncode(const std::vector<u32> & words, const void * record);

class PeerWire {
public:
    PeerWire(const PeerKey & key, const PeerMessageTable & table) : m_key(key), m_table(&table) {}
    void SetTable(const PeerMessageTable & table) {
        m_table = &table;
    }  // when the client's protocol is known

    bool Receive(const u8 * data, usize bytes);
    bool Next(PeerMessage * message);
    std::vector<u8> TakeOutput();  // what was said since the last call has one seal

    template <class Record>
    void Send(const Record & record) {
        const MsgDef def = MsgSent<Record>();
        SendPlain(PeerEncode({def.words, def.words + def.count}, &record));
    }
    void SendPlain(std::vector<u8> data);  // enciphered as it is: also what no client understands
    void Refuse(u32 error);                // in the place of the handshake

    bool IsEnciphered() const { return m_state == MESSAGES; }
    bool HasRefused() const { return m_state == REFUSED; }
    u32 Protocol() const { return m_protocol; }
    u32 Build() const { return m_build; }
    const std::vector<u8> & Session() const { return m_session; }  // the label of what the client seals

private:
    struct Cipher {  // RC4, and the seals
        u8 permutation[256];
        u8 i = 0, j = 0;
        std::vector<u8> macKey;
        u64 sealed = 0;
        void Start(const std::vector<u8> & key, const std::vector<u8> & forSeals);
        void Run(u8 * data, usize bytes);
        std::vector<u8> Seal(const u8 * text, usize bytes);  // of the next record
    };
    enum State {
        HELLO,
        ANSWER,
        MESSAGES,
        REFUSED,
    };

    bool OnHello();
    bool OnAnswer();
    bool OpenSeals();
    bool Decode();

    const PeerKey & m_key;
    const PeerMessageTable * m_table;
    State m_state = HELLO;
    u32 m_protocol = 0, m_build = 0;
    std::vector<u8> m_input;  // not used up yet
    std::vector<u8> m_plain;  // of these, deciphered
    std::vector<u8> m_output;
    std::vector<u8> m_said;     // enciphered, and not sealed yet
    std::vector<u8> m_records;  // of the handshake, both sides'
    std::vector<u8> m_exponent;
    std::vector<u8> m_session;
    Cipher m_receive, m_send;
    std::deque<PeerMessage> m_messages;
};
