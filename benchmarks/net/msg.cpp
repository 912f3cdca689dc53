#include "base/crypt/cptapi.h"
#include "bench.h"
#include "net/msg/msgcodec.h"
#include "net/msg/msgrecord.h"
#include <chrono>
#include <vector>

struct Move {
    MSG_ID(0x2A);
    MSG_U32(agent);
    MSG_POINT(position);
    MSG_U16(plane);
    MSG_U16(currentPlane);
};
static u32 s_handled;
static bool OnMove(const Move & message) {
    s_handled += message.plane;
    return true;
}

// Decrypts and decodes the messages of a crowded town for one frame, in at most 3 % of it.
BENCH(Decode) {
    constexpr u32 MESSAGES = 2000, READ_BYTES = 2920;
    constexpr f64 TARGET_FRAME_FRACTION = 0.03, FRAME_NS = 16e6;
    const MsgDef defs[] = {MsgReceived<OnMove>()};
    MsgChannelRegister(0, 0, defs, 1, defs, 1);
    const MsgChannel & channel = *MsgChannelFind(0, 0);
    std::vector<u8> wire;
    for (u32 i = 0; i < MESSAGES; ++i) {
        const Move message = {.agent = i, .position = {1, 2}, .plane = 1, .currentPlane = 2};
        u8 one[MSG_MAX_WIRE_BYTES];
        const u32 bytes = MsgEncode(channel, sizeof(message), &message, one);
        wire.insert(wire.end(), one, one + bytes);
    }
    const HCryptKey encipher = CryptKeyCreate(CRYPT_RC4, 3, "key"),
                    decipher = CryptKeyCreate(CRYPT_RC4, 3, "key");
    TArray<u8> secret, plain;
    static MsgDecoder decoder;
    f64 best = 1e9;
    for (u32 run = 0; run < 500; ++run) {
        CryptProcess(encipher, &secret, static_cast<u32>(wire.size()), wire.data());
        const auto begin = std::chrono::steady_clock::now();
        for (u32 at = 0; at < secret.Count(); at += READ_BYTES) {
            CryptProcess(decipher, &plain, std::min(READ_BYTES, secret.Count() - at), &secret[at]);
            decoder.Receive(channel, plain.Count(), plain.Data(), 0);
        }
        best = std::min(
            best, std::chrono::duration<f64, std::nano>(std::chrono::steady_clock::now() - begin).count());
    }
    DoNotOptimize(s_handled);
    BenchReport("decode_2000_moves_in_frame", 1 / best, 1 / (TARGET_FRAME_FRACTION * FRAME_NS), 1);
    HandleClose(encipher);
    HandleClose(decipher);
    MsgChannelUnregister(0, 0);
}
