// peerwire.h - the server's side of a connection, without its socket: handshake, encryption and messages.
//
// Shares the definitions of messages with the client, but no code, so that a fault in one of them is noticed. Refuses
// clients with an older build: they get the update from the file server.
//
//     PeerMessageTable table;
//     table.Add<LoginRequest>();                     // each message that clients may send
//     PeerWire wire(key, table);
//     if (!wire.Receive(data, bytes)) ...            // invalid data: close the connection
//     while (wire.NextMessage(&message))
//         if (auto * request = message.As<LoginRequest>()) wire.Send(LoginMsg{...});
//     send(wire.TakeOutput())
#pragma once
#include "net/msg/msgrecord.h"
#include "sandbox/peer/peerkey.h"
#include <deque>
#include <map>
#include <span>

struct PeerMessage {
    u32 id = 0;
    std::vector<u32> record;

    template <class Record>
    const Record * As() const {
        return id == Record::ID ? reinterpret_cast<const Record *>(record.data()) : nullptr;
    }
};

class PeerMessageTable {
public:
    template <class Record>
    void Add() {
        const MsgDef def = MsgSent<Record>();
        AddDefinition({def.words, def.words + def.count});
    }
    void AddDefinition(const std::vector<u32> & words) { m_definitions[words[0]] = words; }
    const std::vector<u32> * Find(u32 messageId) const {
        const auto found = m_definitions.find(messageId);
        return found == m_definitions.end() ? nullptr : &found->second;
    }

private:
    std::map<u32, std::vector<u32>> m_definitions;
};

// Decodes the first message of the input. Returns its size in bytes; 0 if it is incomplete, -1 if its id is unknown.
i64 PeerDecode(const PeerMessageTable & table, std::span<const u8> input, PeerMessage * message);
std::vector<u8> PeerEncode(const std::vector<u32> & definition, const void * record);

class PeerWire {
public:
    PeerWire(const PeerKey & key, const PeerMessageTable & table) : m_key(key), m_table(&table) {}
    // Call it when the client's protocol is known.
    void SetTable(const PeerMessageTable & table) { m_table = &table; }

    bool Receive(const u8 * data, usize bytes);
    bool NextMessage(PeerMessage * message);
    // Also adds the MACs of everything that was sent since the last call.
    std::vector<u8> TakeOutput();

    template <class Record>
    void Send(const Record & record) {
        const MsgDef def = MsgSent<Record>();
        SendEncoded(PeerEncode({def.words, def.words + def.count}, &record));
    }
    // Encrypts data that is already encoded; tests send invalid messages with it.
    void SendEncoded(std::vector<u8> data);
    void Refuse(u32 error);  // instead of the handshake

    bool IsEncrypted() const { return m_state == CONNECTED; }
    bool HasRefused() const { return m_state == REFUSED; }
    u32 Protocol() const { return m_protocol; }
    u32 ClientBuild() const { return m_build; }
    // It is also the label of the blocks that the client encrypts with the server's key.
    const std::vector<u8> & SessionId() const { return m_sessionId; }

private:
    struct Cipher {  // RC4 with a message authentication code
        u8 permutation[256];
        u8 i = 0, j = 0;
        std::vector<u8> macKey;
        u64 recordCount = 0;
        void SetKeys(const std::vector<u8> & key, const std::vector<u8> & newMacKey);
        void XorKeystream(u8 * data, usize bytes);
        std::vector<u8> ComputeMac(const u8 * cipherText, usize bytes);  // of the next record
    };
    enum State {
        AWAITING_HELLO,
        AWAITING_ANSWER,
        CONNECTED,
        REFUSED,
    };

    bool OnHello();
    bool OnAnswer();
    bool DecryptRecords();
    bool DecodeMessages();

    const PeerKey & m_key;
    const PeerMessageTable * m_table;
    State m_state = AWAITING_HELLO;
    u32 m_protocol = 0, m_build = 0;
    std::vector<u8> m_input;
    std::vector<u8> m_decryptedInput;  // not yet decoded
    std::vector<u8> m_output;
    std::vector<u8> m_encryptedOutput;   // still without MACs
    std::vector<u8> m_handshakeRecords;  // sent and received ones; the session id is their hash
    std::vector<u8> m_privateExponent;
    std::vector<u8> m_sessionId;
    Cipher m_receiveCipher, m_sendCipher;
    std::deque<PeerMessage> m_messages;
};
