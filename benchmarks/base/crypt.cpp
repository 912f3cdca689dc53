/*
 * Compares CryptHash and CryptProcess with OpenSSL, and BigNumModExp with GMP. Both sides get the
 * same data, key or numbers, and keys and numbers are prepared before the timing starts.
 */
#define OPENSSL_SUPPRESS_DEPRECATED  // RC4 is deprecated
#include "base/crypt/bignum.h"
#include "base/crypt/cptapi.h"
#include "bench.h"
#include <gmp.h>
#include <openssl/rc4.h>
#include <openssl/sha.h>
#include <vector>

BENCH(Crypt) {
    std::vector<u8> data(65536), output(65536);
    u8 digest[32];
    const u32 bytes = static_cast<u32>(data.size());
    BenchCompare(
        "sha1_64k", 0.9, [&] { CryptHash(CRYPT_SHA1, digest, bytes, data.data()); },
        [&] { SHA1(data.data(), bytes, digest); });
    BenchCompare(
        "sha256_64k", 0.9, [&] { CryptHash(CRYPT_SHA256, digest, bytes, data.data()); },
        [&] { SHA256(data.data(), bytes, digest); });

    // Both RC4 keys are set up once and keep their state, so each round continues the key stream
    // of the one before.
    const HCryptKey key = CryptKeyCreate(CRYPT_RC4, 8, "password");
    TArray<u8> stream;
    RC4_KEY referenceKey;
    RC4_set_key(&referenceKey, 8, reinterpret_cast<const u8 *>("password"));
    BenchCompare(
        "rc4_64k", 0.5, [&] { CryptProcess(key, &stream, bytes, data.data()); },
        [&] { RC4(&referenceKey, bytes, data.data(), output.data()); });
    HandleClose(key);
}

BENCH(BigNum) {
    BigNum base, exponent, modulus, result;
    const u32 seedLimbs[] = {1, 2, 3, 4, 5};
    BigNum seed;
    BigNumFromBytes(&seed, sizeof(seedLimbs), seedLimbs);
    BigNumRandom(&exponent, 256, &seed);
    for (BigNum * number : {&base, &modulus}) {
        BigNumRandom(number, 2048, &seed);
        // Makes both numbers odd, so the modulus can never be 0.
        number->limbs[0] |= 1;
    }
    // Holds base, exponent, modulus and result. The result also starts as a copy of the base, so
    // that all four are initialised and can be cleared in one loop.
    mpz_t referenceNumbers[4];
    const auto import = [&](u32 index, const BigNum & number) {
        mpz_init(referenceNumbers[index]);
        // The arguments mean: least significant limb first, 4 bytes per limb, the machine's own
        // byte order and no unused bits.
        mpz_import(referenceNumbers[index], number.limbs.Count(), -1, 4, 0, 0, number.limbs.Data());
    };
    import(0, base), import(1, exponent), import(2, modulus), import(3, base);
    BenchCompare(
        "modexp_2048", 0.3, [&] { BigNumModExp(&result, base, exponent, modulus); },
        [&] {
            mpz_powm(referenceNumbers[3], referenceNumbers[0], referenceNumbers[1], referenceNumbers[2]);
        });
    for (auto & number : referenceNumbers) mpz_clear(number);
}
