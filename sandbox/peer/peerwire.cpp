/*
 * Turns the bytes received from one client into messages, and records to be sent into bytes.
 * Receive drives the state: a hello is answered with an offer or a refusal, the client's answer
 * yields the keys, and later input is split into records, checked, decrypted and decoded into the
 * queue that NextMessage empties. On the way out, SendEncoded encrypts at once, while TakeOutput
 * cuts the result into records and adds their MACs. Each direction has its own cipher, whose
 * keystream and record count must advance in step with the client's, so no byte or record may be
 * skipped, repeated or reordered.
 */
#include "sandbox/peer/peerwire.h"
#include "base/rtl/product.h"
#include "net/const/netresult.h"
#include "net/services/handshake.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>

using Bytes = std::vector<u8>;

// --- numbers of the key exchange, little-endian

static constexpr u32 GENERATOR = 2;

// Owns its BIGNUM, so copying is disabled: two owners would free it twice. Const methods can still
// write to the number, as only the pointer is const.
class BigNumber {
public:
    explicit BigNumber(BIGNUM * value) : m_value(value) {}  // takes ownership
    explicit BigNumber(u32 value) : m_value(BN_new()) { BN_set_word(m_value, value); }
    explicit BigNumber(const Bytes & data)
        : m_value(BN_lebin2bn(data.data(), static_cast<int>(data.size()), nullptr)) {}
    ~BigNumber() { BN_free(m_value); }
    BigNumber(const BigNumber &) = delete;

    // Pads with zeros at the high end, so that small values also fill the fixed-size fields of the
    // handshake. The value has to fit into HANDSHAKE_PRIME_BYTES, which a result modulo the prime
    // does.
    Bytes ToBytes() const {
        Bytes data(HANDSHAKE_PRIME_BYTES);
        BN_bn2lebinpad(m_value, data.data(), static_cast<int>(data.size()));
        return data;
    }
    Bytes PowerModulo(const BigNumber & exponent, const BigNumber & modulus) const {
        const BigNumber result(0u);
        BN_CTX * context = BN_CTX_new();
        BN_mod_exp(result.m_value, m_value, exponent.m_value, modulus.m_value, context);
        BN_CTX_free(context);
        return result.ToBytes();
    }
    // 0, 1 and prime - 1 would make the shared secret predictable.
    bool IsValidPublicValue(const BigNumber & prime) const {
        // Adds 1 to a copy, as the prime is shared. With a prime of 23, the value 21 passes since
        // 22 < 23, but 22 does not. Values above the prime are refused, too.
        const BigNumber next(BN_dup(m_value));
        BN_add_word(next.m_value, 1);
        return BN_cmp(m_value, BN_value_one()) > 0 && BN_cmp(next.m_value, prime.m_value) < 0;
    }

private:
    BIGNUM * m_value = nullptr;
};

// Group 14 of RFC 3526: 2048 bits.
static const BigNumber & GetPrime() {
    // Created on first use and then shared by all connections; C++ makes this initialization
    // thread-safe.
    static const BigNumber prime(BN_get_rfc3526_prime_2048(nullptr));
    return prime;
}

// --- ciphers

void PeerWire::Cipher::SetKeys(const Bytes & key, const Bytes & newMacKey) {
    // RC4's key schedule. It does not reset i, j and recordCount, so it expects a cipher that has
    // not been used yet. The key must not be empty, because its size is a divisor below.
    macKey = newMacKey;
    for (u32 k = 0; k < 256; ++k) permutation[k] = static_cast<u8>(k);
    u8 swapIndex = 0;
    for (u32 k = 0; k < 256; ++k) {
        swapIndex = static_cast<u8>(swapIndex + permutation[k] + key[k % key.size()]);
        std::swap(permutation[k], permutation[swapIndex]);
    }
}

// Encrypts and decrypts alike, as XOR undoes itself. The position is kept between calls: 3 bytes
// and then 5 give the same result as 8 at once. The indices are bytes, so they wrap from 255 to 0.
void PeerWire::Cipher::XorKeystream(u8 * data, usize bytes) {
    for (usize k = 0; k < bytes; ++k) {
        j = static_cast<u8>(j + permutation[++i]);
        std::swap(permutation[i], permutation[j]);
        data[k] ^= permutation[static_cast<u8>(permutation[i] + permutation[j])];
    }
}

// The leading part of the 32-byte HMAC that is sent with a record.
static constexpr usize RECORD_MAC_BYTES = 8;

// Covers the record's number and its ciphertext. The number is not transmitted, so a record that
// is repeated, dropped or moved fails the check. Each call counts as one record: call it exactly
// once for each, in order.
Bytes PeerWire::Cipher::ComputeMac(const u8 * cipherText, usize bytes) {
    Bytes authenticatedData(sizeof(recordCount)), mac(EVP_MAX_MD_SIZE);
    std::memcpy(authenticatedData.data(), &recordCount, sizeof(recordCount));
    authenticatedData.insert(authenticatedData.end(), cipherText, cipherText + bytes);
    ++recordCount;
    HMAC(EVP_sha256(), macKey.data(), static_cast<int>(macKey.size()), authenticatedData.data(),
         authenticatedData.size(), mac.data(), nullptr);
    mac.resize(RECORD_MAC_BYTES);
    return mac;
}

// Derives a 20-byte key from 32 bytes: folds them with XOR, then applies five rounds of SHA-1.
static Bytes DeriveCipherKey(const Bytes & material) {
    u32 words[5] = {}, state[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    // Bytes 20 to 31 fall on bytes 0 to 11 again. Byte 25, for example, goes to word 1, shifted by
    // 8 bits, like byte 5.
    for (usize k = 0; k < material.size(); ++k) words[k % 20 / 4] ^= u32{material[k]} << k % 4 * 8;
    const auto rotate = [](u32 value, u32 bits) { return value << bits | value >> (32 - bits); };
    // Only the first five of SHA-1's 80 rounds, without padding and with little-endian words, so a
    // library's SHA-1 cannot replace this.
    for (const u32 word : words) {
        const u32 mixed = (state[1] & state[2]) | (~state[1] & state[3]);
        const u32 next = rotate(state[0], 5) + mixed + state[4] + 0x5A827999 + word;
        state[4] = state[3];
        state[3] = state[2];
        state[2] = rotate(state[1], 30);
        state[1] = state[0];
        state[0] = next;
    }
    Bytes key(20);
    // Adds the state to the folded input, whereas SHA-1 would add it to the initial state.
    for (u32 k = 0; k < 5; ++k) words[k] += state[k];
    std::memcpy(key.data(), words, key.size());
    return key;
}

// The values are hashed into the keys, so they are part of the protocol: reordering them changes
// the keys, and clients could no longer connect.
enum SessionKeyPurpose : u8 {
    KEY_CLIENT_CIPHER,
    KEY_SERVER_CIPHER,
    KEY_PROOF,  // shows the client that the server has the private key
    KEY_CLIENT_MAC,
    KEY_SERVER_MAC,
};

// Appends the purpose as one byte to its own copy of the session id, for example 2 for KEY_PROOF,
// and hashes both. This gives independent keys from one id.
static Bytes DeriveKey(Bytes sessionId, SessionKeyPurpose purpose) {
    sessionId.push_back(purpose);
    return PeerSha256(sessionId);
}

// --- handshake

template <class Record>
static bool ReadRecord(Bytes * input, Bytes * records, Record * record) {
    // Relies on Receive having checked that the input holds a whole record. The record is added to
    // the hashed handshake even if its length turns out to be wrong, which then ends the
    // connection.
    std::memcpy(record, input->data(), sizeof(*record));
    records->insert(records->end(), input->begin(), input->begin() + sizeof(*record));
    input->erase(input->begin(), input->begin() + sizeof(*record));
    return record->header.bytes == sizeof(*record) - sizeof(HandshakeHeader);
}

bool PeerWire::OnHello() {
    HandshakeHello hello;
    if (!ReadRecord(&m_input, &m_handshakeRecords, &hello) || hello.header.record != HANDSHAKE_HELLO)
        return false;
    m_protocol = hello.protocol;
    m_build = hello.build;
    // An equal or newer build is accepted. A refusal still returns true, so that the caller does
    // not treat it as invalid data and can send it.
    if (m_build < ProductGetBuild()) {
        Refuse(NET_CLIENT_OUTDATED);
        return true;
    }

    // Kept until OnAnswer, which needs it for the shared secret.
    m_privateExponent = PeerRandomBytes(HANDSHAKE_EXPONENT_BYTES);
    const Bytes publicValue = BigNumber(GENERATOR).PowerModulo(BigNumber(m_privateExponent), GetPrime()),
                salt = PeerRandomBytes(20);
    HandshakeOffer offer = {.header = {HANDSHAKE_OFFER, sizeof(offer) - sizeof(HandshakeHeader)},
                            .generator = GENERATOR,
                            .prime = {},
                            .publicValue = {},
                            .salt = {}};
    std::copy_n(GetPrime().ToBytes().data(), sizeof(offer.prime), offer.prime);
    std::copy_n(publicValue.data(), sizeof(offer.publicValue), offer.publicValue);
    std::copy_n(salt.data(), sizeof(offer.salt), offer.salt);
    const auto * data = reinterpret_cast<const u8 *>(&offer);
    // The offer is hashed exactly as it is sent, after the hello. Any difference from the client's
    // bytes would lead to different keys.
    m_handshakeRecords.insert(m_handshakeRecords.end(), data, data + sizeof(offer));
    m_output.insert(m_output.end(), data, data + sizeof(offer));
    m_state = AWAITING_ANSWER;
    return true;
}

bool PeerWire::OnAnswer() {
    HandshakeAnswer answer;
    Bytes clientSecret;
    // ReadRecord has to come first, as it fills the answer. The label is empty because there is no
    // session id yet.
    if (!ReadRecord(&m_input, &m_handshakeRecords, &answer) || answer.header.record != HANDSHAKE_ANSWER ||
        !m_key.Decrypt({}, answer.seal, sizeof(answer.seal), &clientSecret) ||
        clientSecret.size() != HANDSHAKE_SECRET_BYTES)
        return false;
    const BigNumber clientValue(Bytes(answer.publicValue, answer.publicValue + sizeof(answer.publicValue)));
    if (!clientValue.IsValidPublicValue(GetPrime())) return false;
    const Bytes sharedSecret = clientValue.PowerModulo(BigNumber(m_privateExponent), GetPrime());
    // Only the first, lowest bytes of the shared secret are used. The session id is the hash of
    // hello, offer, answer, these bytes and the client's secret, in this order.
    m_handshakeRecords.insert(m_handshakeRecords.end(), sharedSecret.begin(),
                              sharedSecret.begin() + HANDSHAKE_SHARED_BYTES);
    m_handshakeRecords.insert(m_handshakeRecords.end(), clientSecret.begin(), clientSecret.end());
    m_sessionId = PeerSha256(m_handshakeRecords);
    // The keys are named after the sender: the server receives with the client's keys and sends
    // with its own.
    m_receiveCipher.SetKeys(DeriveCipherKey(DeriveKey(m_sessionId, KEY_CLIENT_CIPHER)),
                            DeriveKey(m_sessionId, KEY_CLIENT_MAC));
    m_sendCipher.SetKeys(DeriveCipherKey(DeriveKey(m_sessionId, KEY_SERVER_CIPHER)),
                         DeriveKey(m_sessionId, KEY_SERVER_MAC));
    m_state = CONNECTED;
    Bytes proof = DeriveKey(m_sessionId, KEY_PROOF);
    // The proof uses up the start of the sending keystream, so it must precede all messages. It
    // goes directly to the output without a MAC, and is not counted as a record.
    m_sendCipher.XorKeystream(proof.data(), proof.size());
    m_output.insert(m_output.end(), proof.begin(), proof.end());
    return true;
}

// Written unencrypted, so it has to happen before the connection is encrypted. Later input is
// stored but no longer processed.
void PeerWire::Refuse(u32 error) {
    const HandshakeRefuse refusal = {{HANDSHAKE_REFUSE, sizeof(refusal) - sizeof(HandshakeHeader)}, error};
    const auto * data = reinterpret_cast<const u8 *>(&refusal);
    m_output.insert(m_output.end(), data, data + sizeof(refusal));
    m_state = REFUSED;
}

// Accepts pieces of any size; incomplete input waits for the next call. The checks follow each
// other without else, so that records arriving together with the answer are handled in the same
// call. After false, the connection cannot go on.
bool PeerWire::Receive(const u8 * data, usize bytes) {
    m_input.insert(m_input.end(), data, data + bytes);
    if (m_state == AWAITING_HELLO && m_input.size() >= sizeof(HandshakeHello) && !OnHello()) return false;
    if (m_state == AWAITING_ANSWER && m_input.size() >= sizeof(HandshakeAnswer) && !OnAnswer()) return false;
    return m_state != CONNECTED || (DecryptRecords() && DecodeMessages());
}

// --- records ---

static u32 ReadLittleEndian(const u8 * data, u32 bytes) {
    u32 value = 0;
    // Starts at the highest byte: 34 12 (hexadecimal) gives 0x12, then 0x1234.
    for (u32 k = bytes; k--;) value = value << 8 | data[k];
    return value;
}

bool PeerWire::DecryptRecords() {
    constexpr u32 LENGTH_BYTES = 2;
    usize offset = 0;
    while (m_input.size() - offset >= LENGTH_BYTES) {
        const usize bytes = ReadLittleEndian(&m_input[offset], LENGTH_BYTES);
        // A record with 5 bytes of content takes 2 + 5 + 8 = 15 bytes. Until all are there,
        // neither the record count nor the keystream may move.
        if (m_input.size() - offset < LENGTH_BYTES + bytes + RECORD_MAC_BYTES) break;
        u8 * const record = &m_input[offset] + LENGTH_BYTES;
        // The MAC covers the ciphertext, so it is checked before decrypting in place.
        const Bytes mac = m_receiveCipher.ComputeMac(record, bytes);
        if (!std::equal(mac.begin(), mac.end(), record + bytes)) return false;
        m_receiveCipher.XorKeystream(record, bytes);
        m_decryptedInput.insert(m_decryptedInput.end(), record, record + bytes);
        offset += LENGTH_BYTES + bytes + RECORD_MAC_BYTES;
    }
    m_input.erase(m_input.begin(), m_input.begin() + static_cast<i64>(offset));
    return true;
}

Bytes PeerWire::TakeOutput() {
    constexpr usize MAX_RECORD_BYTES = 0xFFFF;
    // The length has two bytes, which limits a record to 65535 bytes: 70000 bytes become records
    // of 65535 and 4465. Records ignore the borders of messages, so a message may span two of
    // them.
    for (usize offset = 0; offset < m_encryptedOutput.size(); offset += MAX_RECORD_BYTES) {
        const usize bytes = std::min(MAX_RECORD_BYTES, m_encryptedOutput.size() - offset);
        const u8 * const record = &m_encryptedOutput[offset];
        const Bytes mac = m_sendCipher.ComputeMac(record, bytes);
        m_output.insert(m_output.end(), {static_cast<u8>(bytes), static_cast<u8>(bytes >> 8)});
        m_output.insert(m_output.end(), record, record + bytes);
        m_output.insert(m_output.end(), mac.begin(), mac.end());
    }
    m_encryptedOutput.clear();
    return std::exchange(m_output, {});
}

// --- messages ---

// A field of a message's definition: its type, the size of an element (as a power of two), and their maximum number.
static constexpr u32 FIELD_TYPE_MASK = 15, FIELD_SIZE_SHIFT = 4, FIELD_SIZE_MASK = 15, FIELD_COUNT_SHIFT = 8;

// Builds the record in the layout of its struct: the id, then each field padded to whole words,
// with variable fields at their maximum size. Also returns -1 if a field has too many elements.
// The message may be partly filled when the result is 0 or -1.
i64 PeerDecode(const PeerMessageTable & table, std::span<const u8> input, PeerMessage * message) {
    if (input.size() < 2) return 0;
    message->id = ReadLittleEndian(input.data(), 2);
    const std::vector<u32> * definition = table.Find(message->id);
    if (!definition) return -1;
    message->record = {message->id};
    usize offset = 2;
    for (usize field = 1; field < definition->size(); ++field) {
        // A word of 0x2010 plus the type means at most 32 elements of 1 << 1 = 2 bytes.
        const u32 word = (*definition)[field], count = word >> FIELD_COUNT_SHIFT,
                  element = 1u << (word >> FIELD_SIZE_SHIFT & FIELD_SIZE_MASK);
        u32 wireBytes = 0, lengthBytes = 0, recordWords = 0, elementCount = 0;
        switch (word & FIELD_TYPE_MASK) {
        case MSG_FIELD_NUMBER:
        case MSG_FIELD_WORD: wireBytes = 4; break;
        case MSG_FIELD_TWO_WORDS: wireBytes = 8; break;
        case MSG_FIELD_THREE_WORDS: wireBytes = 12; break;
        case MSG_FIELD_INTEGER: wireBytes = count; break;
        case MSG_FIELD_BLOCK: wireBytes = count; break;
        default: lengthBytes = 2;
        }
        if (lengthBytes) {
            if (input.size() < offset + 2) return 0;
            elementCount = ReadLittleEndian(&input[offset], 2);
            const bool isText = (word & FIELD_TYPE_MASK) == MSG_FIELD_TEXT,
                       isBytes = (word & FIELD_TYPE_MASK) == MSG_FIELD_BYTES;
            const u32 size = isBytes ? 1 : element;
            // Text needs room for its terminator: with a maximum of 32, it may have 31 characters,
            // but an array 32 elements.
            if (elementCount + isText > count) return -1;
            wireBytes = elementCount * size;
            recordWords = (count * size + 3) / 4;
            if (!isText) message->record.push_back(elementCount);
        } else {
            recordWords = (wireBytes + 3) / 4;
        }
        if (input.size() < offset + lengthBytes + wireBytes) return 0;
        const usize firstWord = message->record.size();
        // The new words are zero. This terminates text, clears the unused rest of a field and
        // extends short integers to a full word.
        message->record.resize(firstWord + recordWords);
        std::copy_n(input.data() + offset + lengthBytes, wireBytes,
                    reinterpret_cast<u8 *>(message->record.data() + firstWord));
        offset += lengthBytes + wireBytes;
    }
    return static_cast<i64>(offset);
}

// Decodes everything that is complete with the current table, so SetTable affects only later
// input. The span points into m_decryptedInput, which must therefore stay unchanged until the loop
// ends.
bool PeerWire::DecodeMessages() {
    std::span<const u8> input = m_decryptedInput;
    for (;;) {
        PeerMessage message;
        const i64 bytes = PeerDecode(*m_table, input, &message);
        if (bytes <= 0) {
            if (bytes) fprintf(stderr, "The sandbox's servers do not know message %u\n", message.id);
            // What remains in the span is the undecoded end; everything before it is removed.
            m_decryptedInput.erase(m_decryptedInput.begin(),
                                   m_decryptedInput.end() - static_cast<i64>(input.size()));
            return !bytes;
        }
        input = input.subspan(static_cast<usize>(bytes));
        m_messages.push_back(std::move(message));
    }
}

bool PeerWire::NextMessage(PeerMessage * message) {
    if (m_messages.empty()) return false;
    *message = std::move(m_messages.front());
    m_messages.pop_front();
    return true;
}

// The reverse of PeerDecode. Skips the record's first word, as the id is taken from the
// definition.
Bytes PeerEncode(const std::vector<u32> & definition, const void * record) {
    const auto * source = static_cast<const u8 *>(record) + 4;
    Bytes wire = {static_cast<u8>(definition[0]), static_cast<u8>(definition[0] >> 8)};
    for (usize field = 1; field < definition.size(); ++field) {
        const u32 word = definition[field], type = word & FIELD_TYPE_MASK, count = word >> FIELD_COUNT_SHIFT;
        const u32 size = type == MSG_FIELD_BYTES ? 1 : 1u << (word >> FIELD_SIZE_SHIFT & FIELD_SIZE_MASK);
        u32 elementCount = 0;
        if (type == MSG_FIELD_TEXT) {
            const auto isTerminator = [&](u32 index) {
                // A character ends the text only if all of its bytes are zero. The text must be
                // terminated, as the search has no other limit.
                return !ReadLittleEndian(source + usize{index} * size, size);
            };
            while (!isTerminator(elementCount)) ++elementCount;
        } else if (type == MSG_FIELD_BYTES || type == MSG_FIELD_ARRAY) {
            // The count is a full word in the record, but has two bytes on the wire, so it must
            // fit into 16 bits.
            elementCount = ReadLittleEndian(source, 4);
            source += 4;
        } else {
            // The types MSG_FIELD_WORD to MSG_FIELD_THREE_WORDS equal their number of words.
            const u32 bytes = type == MSG_FIELD_INTEGER || type == MSG_FIELD_BLOCK ? count
                              : type                                               ? 4 * type
                                                                                   : 4;
            wire.insert(wire.end(), source, source + bytes);
            // Padding exists only in the record: a block of 5 bytes is sent as 5, but the source
            // moves by 8.
            source += (bytes + 3) / 4 * 4;
            continue;
        }
        wire.insert(wire.end(), {static_cast<u8>(elementCount), static_cast<u8>(elementCount >> 8)});
        wire.insert(wire.end(), source, source + usize{elementCount} * size);
        // Only the used elements are sent, but the source skips the whole field: at most 5
        // elements of 2 bytes take 12 bytes.
        source += (usize{count} * size + 3) / 4 * 4;
    }
    return wire;
}

// Needs the keys, so call it only once IsEncrypted returns true. The order of the calls is the
// order in the keystream. MACs follow in TakeOutput, so that several messages can share a record.
void PeerWire::SendEncoded(Bytes data) {
    m_sendCipher.XorKeystream(data.data(), data.size());
    m_encryptedOutput.insert(m_encryptedOutput.end(), data.begin(), data.end());
}
