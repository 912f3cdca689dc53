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

// --- numbers of the key exchange, lowest byte first ---

static const char PRIME[] = "FDB04E4EBDE4CA49784F6B8BB0BBB2A033C30E9DB1DB520D2F05D16AF6811B7F2201EC4304AA55D4"
                            "7757A13FFB83A55285D1CB27189845F4935E7A287708563F";
static constexpr u32 GENERATOR = 2;

class Number {
public:
    explicit Number(const char * digits) { BN_hex2bn(&m_value, digits); }
    explicit Number(u32 value) : m_value(BN_new()) { BN_set_word(m_value, value); }
    explicit Number(const Bytes & data)
        : m_value(BN_lebin2bn(data.data(), static_cast<int>(data.size()), nullptr)) {}
    ~Number() { BN_free(m_value); }
    Number(const Number &) = delete;

    Bytes ToBytes() const {
        Bytes data(HANDSHAKE_PRIME_BYTES);
        BN_bn2lebinpad(m_value, data.data(), static_cast<int>(data.size()));
        return data;
    }
    Bytes Power(const Number & exponent, const Number & modulus) const {
        const Number result(0u);
        BN_CTX * context = BN_CTX_new();
        BN_mod_exp(result.m_value, m_value, exponent.m_value, modulus.m_value, context);
        BN_CTX_free(context);
        return result.ToBytes();
    }

private:
    BIGNUM * m_value = nullptr;
};

// --- ciphers ---

void PeerWire::Cipher::Start(const Bytes & key, const Bytes & forSeals) {
    macKey = forSeals;
    for (u32 k = 0; k < 256; ++k) permutation[k] = static_cast<u8>(k);
    u8 at = 0;
    for (u32 k = 0; k < 256; ++k) {
        at = static_cast<u8>(at + permutation[k] + key[k % key.size()]);
        std::swap(permutation[k], permutation[at]);
    }
}

void PeerWire::Cipher::Run(u8 * data, usize bytes) {
    for (usize k = 0; k < bytes; ++k) {
        j = static_cast<u8>(j + permutation[++i]);
        std::swap(permutation[i], permutation[j]);
        data[k] ^= permutation[static_cast<u8>(permutation[i] + permutation[j])];
    }
}

static constexpr usize SEAL_BYTES = 8;

Bytes PeerWire::Cipher::Seal(const u8 * text, usize bytes) {
    Bytes data(sizeof(sealed)), seal(EVP_MAX_MD_SIZE);
    std::memcpy(data.data(), &sealed, sizeof(sealed));
    data.insert(data.end(), text, text + bytes);
    ++sealed;
    HMAC(EVP_sha256(), macKey.data(), static_cast<int>(macKey.size()), data.data(), data.size(), seal.data(),
         nullptr);
    seal.resize(SEAL_BYTES);
    return seal;
}

// 32 bytes into 20: those behind the twentieth go over the first, then five rounds of SHA-1 stir them.
static Bytes FoldKey(const Bytes & material) {
    u32 words[5] = {}, state[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    for (usize k = 0; k < material.size(); ++k) words[k % 20 / 4] ^= u32{material[k]} << k % 4 * 8;
    const auto rotate = [](u32 value, u32 bits) { return value << bits | value >> (32 - bits); };
    for (const u32 word : words) {
        const u32 chosen = (state[1] & state[2]) | (~state[1] & state[3]);
        const u32 next = rotate(state[0], 5) + chosen + state[4] + 0x5A827999 + word;
        state[4] = state[3];
        state[3] = state[2];
        state[2] = rotate(state[1], 30);
        state[1] = state[0];
        state[0] = next;
    }
    Bytes key(20);
    for (u32 k = 0; k < 5; ++k) words[k] += state[k];
    std::memcpy(key.data(), words, key.size());
    return key;
}

static Bytes Derived(Bytes session, u8 purpose) {
    session.push_back(purpose);
    return PeerHash(session);
}

// --- the handshake ---

template <class Record>
static bool TakeRecord(Bytes * input, Bytes * records, Record * record) {
    std::memcpy(record, input->data(), sizeof(*record));
    records->insert(records->end(), input->begin(), input->begin() + sizeof(*record));
    input->erase(input->begin(), input->begin() + sizeof(*record));
    return record->header.bytes == sizeof(*record) - sizeof(HandshakeHeader);
}

bool PeerWire::OnHello() {
    HandshakeHello hello;
    if (!TakeRecord(&m_input, &m_records, &hello) || hello.header.record != HANDSHAKE_HELLO) return false;
    m_protocol = hello.protocol;
    m_build = hello.build;
    if (m_build < ProductGetBuild()) return Refuse(NET_CLIENT_OUTDATED), true;

    const Number prime(PRIME);
    m_exponent = PeerRandom(HANDSHAKE_PRIME_BYTES);
    const Bytes ours = Number(GENERATOR).Power(Number(m_exponent), prime), salt = PeerRandom(20);
    HandshakeOffer offer = {
        {HANDSHAKE_OFFER, sizeof(offer) - sizeof(HandshakeHeader)}, GENERATOR, {}, {}, {}};
    std::copy_n(prime.ToBytes().data(), sizeof(offer.prime), offer.prime);
    std::copy_n(ours.data(), sizeof(offer.publicValue), offer.publicValue);
    std::copy_n(salt.data(), sizeof(offer.salt), offer.salt);
    const auto * data = reinterpret_cast<const u8 *>(&offer);
    m_records.insert(m_records.end(), data, data + sizeof(offer));
    m_output.insert(m_output.end(), data, data + sizeof(offer));
    m_state = ANSWER;
    return true;
}

bool PeerWire::OnAnswer() {
    HandshakeAnswer answer;
    Bytes secret;
    if (!TakeRecord(&m_input, &m_records, &answer) || answer.header.record != HANDSHAKE_ANSWER ||
        !m_key.Open({}, answer.seal, sizeof(answer.seal), &secret) || secret.size() != HANDSHAKE_SECRET_BYTES)
        return false;
    const Bytes theirs(answer.publicValue, answer.publicValue + sizeof(answer.publicValue));
    const Bytes shared = Number(theirs).Power(Number(m_exponent), Number(PRIME));
    m_records.insert(m_records.end(), shared.begin(), shared.begin() + HANDSHAKE_SHARED_BYTES);
    m_records.insert(m_records.end(), secret.begin(), secret.end());
    m_session = PeerHash(m_records);
    m_receive.Start(FoldKey(Derived(m_session, 0)), Derived(m_session, 3));
    m_send.Start(FoldKey(Derived(m_session, 1)), Derived(m_session, 4));
    m_state = MESSAGES;
    Bytes proof = Derived(m_session, 2);
    m_send.Run(proof.data(), proof.size());
    m_output.insert(m_output.end(), proof.begin(), proof.end());
    return true;
}

void PeerWire::Refuse(u32 error) {
    const HandshakeRefuse refuse = {{HANDSHAKE_REFUSE, sizeof(refuse) - sizeof(HandshakeHeader)}, error};
    const auto * data = reinterpret_cast<const u8 *>(&refuse);
    m_output.insert(m_output.end(), data, data + sizeof(refuse));
    m_state = REFUSED;
}

bool PeerWire::Receive(const u8 * data, usize bytes) {
    m_input.insert(m_input.end(), data, data + bytes);
    if (m_state == HELLO && m_input.size() >= sizeof(HandshakeHello) && !OnHello()) return false;
    if (m_state == ANSWER && m_input.size() >= sizeof(HandshakeAnswer) && !OnAnswer()) return false;
    return m_state != MESSAGES || (OpenSeals() && Decode());
}

// --- records ---

static u32 ReadNumber(const u8 * data, u32 bytes) {
    u32 value = 0;
    for (u32 k = bytes; k--;) value = value << 8 | data[k];
    return value;
}

bool PeerWire::OpenSeals() {
    usize at = 0;
    while (m_input.size() - at >= 2) {
        const usize bytes = ReadNumber(&m_input[at], 2);
        if (m_input.size() - at < 2 + bytes + SEAL_BYTES) break;
        u8 * const text = &m_input[at] + 2;
        const Bytes seal = m_receive.Seal(text, bytes);
        if (!std::equal(seal.begin(), seal.end(), text + bytes)) return false;
        m_receive.Run(text, bytes);
        m_plain.insert(m_plain.end(), text, text + bytes);
        at += 2 + bytes + SEAL_BYTES;
    }
    m_input.erase(m_input.begin(), m_input.begin() + static_cast<i64>(at));
    return true;
}

Bytes PeerWire::TakeOutput() {
    constexpr usize MOST_BYTES = 0xFFFF;
    for (usize at = 0; at < m_said.size(); at += MOST_BYTES) {
        const usize bytes = std::min(MOST_BYTES, m_said.size() - at);
        const u8 * const text = &m_said[at];
        const Bytes seal = m_send.Seal(text, bytes);
        m_output.insert(m_output.end(), {static_cast<u8>(bytes), static_cast<u8>(bytes >> 8)});
        m_output.insert(m_output.end(), text, text + bytes);
        m_output.insert(m_output.end(), seal.begin(), seal.end());
    }
    m_said.clear();
    return std::exchange(m_output, {});
}

// --- messages ---

i64 PeerDecode(const PeerMessageTable & table, std::span<const u8> input, PeerMessage * message) {
    if (input.size() < 2) return 0;
    message->number = ReadNumber(input.data(), 2);
    const std::vector<u32> * words = table.Find(message->number);
    if (!words) return -1;
    message->record = {message->number};
    usize at = 2;
    for (usize field = 1; field < words->size(); ++field) {
        const u32 word = (*words)[field], count = word >> 8, element = 1u << (word >> 4 & 15);
        u32 wireBytes = 0, lengthBytes = 0, recordWords = 0, length = 0;
        switch (word & 15) {
        case MSG_FIELD_NUMBER:
        case MSG_FIELD_WORD: wireBytes = 4; break;
        case MSG_FIELD_TWO_WORDS: wireBytes = 8; break;
        case MSG_FIELD_THREE_WORDS: wireBytes = 12; break;
        case MSG_FIELD_INTEGER: wireBytes = count; break;
        case MSG_FIELD_BLOCK: wireBytes = count; break;
        default: lengthBytes = 2;
        }
        if (lengthBytes) {
            if (input.size() < at + 2) return 0;
            length = ReadNumber(&input[at], 2);
            const bool isText = (word & 15) == MSG_FIELD_TEXT, isBytes = (word & 15) == MSG_FIELD_BYTES;
            const u32 size = isBytes ? 1 : element;
            if (length + isText > count) return -1;
            wireBytes = length * size;
            recordWords = (count * size + 3) / 4;
            if (!isText) message->record.push_back(length);
        } else {
            recordWords = (wireBytes + 3) / 4;
        }
        if (input.size() < at + lengthBytes + wireBytes) return 0;
        const usize first = message->record.size();
        message->record.resize(first + recordWords);
        std::copy_n(input.data() + at + lengthBytes, wireBytes,
                    reinterpret_cast<u8 *>(message->record.data() + first));
        at += lengthBytes + wireBytes;
    }
    return static_cast<i64>(at);
}

bool PeerWire::Decode() {
    std::span<const u8> rest = m_plain;
    for (;;) {
        PeerMessage message;
        const i64 bytes = PeerDecode(*m_table, rest, &message);
        if (bytes <= 0) {
            if (bytes) fprintf(stderr, "The sandbox's servers do not know message %u\n", message.number);
            m_plain.erase(m_plain.begin(), m_plain.end() - static_cast<i64>(rest.size()));
            return !bytes;
        }
        rest = rest.subspan(static_cast<usize>(bytes));
        m_messages.push_back(std::move(message));
    }
}

bool PeerWire::Next(PeerMessage * message) {
    if (m_messages.empty()) return false;
    *message = std::move(m_messages.front());
    m_messages.pop_front();
    return true;
}

Bytes PeerEncode(const std::vector<u32> & words, const void * record) {
    const auto * source = static_cast<const u8 *>(record) + 4;
    Bytes wire = {static_cast<u8>(words[0]), static_cast<u8>(words[0] >> 8)};
    for (usize field = 1; field < words.size(); ++field) {
        const u32 word = words[field], type = word & 15, count = word >> 8;
        const u32 size = type == MSG_FIELD_BYTES ? 1 : 1u << (word >> 4 & 15);
        u32 length = 0;
        if (type == MSG_FIELD_TEXT) {
            const auto isEnd = [&](u32 at) { return !ReadNumber(source + usize{at} * size, size); };
            while (!isEnd(length)) ++length;
        } else if (type == MSG_FIELD_BYTES || type == MSG_FIELD_ARRAY) {
            length = ReadNumber(source, 4);
            source += 4;
        } else {
            const u32 bytes = type == MSG_FIELD_INTEGER || type == MSG_FIELD_BLOCK ? count
                              : type                                               ? 4 * type
                                                                                   : 4;
            wire.insert(wire.end(), source, source + bytes);
            source += (bytes + 3) / 4 * 4;
            continue;
        }
        wire.insert(wire.end(), {static_cast<u8>(length), static_cast<u8>(length >> 8)});
        wire.insert(wire.end(), source, source + usize{length} * size);
        source += (usize{count} * size + 3) / 4 * 4;
    }
    return wire;
}

void PeerWire::SendPlain(Bytes data) {
    m_send.Run(data.data(), data.size());
    m_said.insert(m_said.end(), data.begin(), data.end());
}
