/*
 * Checks big number arithmetic against schoolbook multiplication, bit-by-bit exponentiation and
 * fixed results. Numbers are compared as hex text, so a failure shows both values. Random operands
 * come from RandomNumber, whose top limb is never zero, so a call with at least one limb gives a
 * valid divisor or modulus. Division is checked by multiplying back, and several calls are
 * repeated with the result written over an operand.
 */
#include "base/crypt/bignum.h"
#include "testlib/test.h"
#include <cstdio>

// Reads the text from its end, two digits at a time, so the bytes come out lowest first, the order
// BigNumFromBytes takes. An odd digit at the front becomes a byte of its own: "10001" gives 01,
// 00, 01. An empty text gives no bytes at all.
static BigNum FromHex(const std::string & text) {
    std::vector<u8> bytes;
    for (usize end = text.size(); end; end -= std::min<usize>(end, 2))
        bytes.push_back(
            static_cast<u8>(std::stoul(text.substr(end < 2 ? 0 : end - 2, end < 2 ? 1 : 2), nullptr, 16)));
    BigNum number;
    BigNumFromBytes(&number, static_cast<u32>(bytes.size()), bytes.data());
    return number;
}

// Goes from the highest limb down. Only the first limb printed drops its leading zeros; later ones
// are padded to eight digits, or limbs 5 and 1 would read "51" instead of "500000001". A nonzero
// result with a superfluous zero limb on top prints a leading 0, and so does not match the trimmed
// value of NaiveMulAdd.
static std::string ToHex(const BigNum & number) {
    std::string text;
    for (u32 i = number.limbs.Count(); i--;) {
        char digits[9];
        std::snprintf(digits, sizeof(digits), text.empty() ? "%x" : "%08x", number.limbs[i]);
        text += digits;
    }
    return text.empty() ? "0" : text;
}

// Returns a random number with many limbs of all zeros or all ones, where carry errors show.
static BigNum RandomNumber(TestRandom * random, u32 limbs) {
    BigNum number;
    number.limbs.SetCount(limbs);
    for (u32 & limb : number.limbs)
        limb = random->OneIn(3) ? 0 - random->Below(2) : static_cast<u32>(random->Next());
    // One random bit keeps the top limb from being zero, so the number has exactly the requested
    // count of limbs. With 0 limbs the result is zero.
    if (limbs) number.limbs.Top() |= 1u << random->Below(32);
    return number;
}

// a * b + c, limb by limb.
static BigNum NaiveMulAdd(const BigNum & a, const BigNum & b, const BigNum & c) {
    BigNum sum;
    // The product fits the limbs of a and b together, and adding c takes at most one limb more
    // than the longer of the two, so a carry never runs past the end.
    sum.limbs.SetCountZero(a.limbs.Count() + b.limbs.Count() + c.limbs.Count() + 1);
    // Adds value at a limb and carries upwards until nothing is left. The largest product, (2^32 -
    // 1)^2, plus a full limb is 2^64 - 2^32, which still fits the u64.
    const auto add = [&](u32 limbIndex, u64 value) {
        for (; value; ++limbIndex) {
            value += sum.limbs[limbIndex];
            sum.limbs[limbIndex] = static_cast<u32>(value);
            value >>= 32;
        }
    };
    for (u32 i = 0; i < a.limbs.Count(); ++i)
        for (u32 j = 0; j < b.limbs.Count(); ++j) add(i + j, u64{a.limbs[i]} * b.limbs[j]);
    for (u32 i = 0; i < c.limbs.Count(); ++i) add(i, c.limbs[i]);
    while (sum.limbs.Count() && !sum.limbs.Top()) sum.limbs.Pop();
    return sum;
}

TEST(BigNum, DivisionInvertsMultiplication) {
    TestRandom random;
    const BigNum zero;
    for (u32 round = 0; round < 20000; ++round) {
        const u32 maxLimbs = random.OneIn(100) ? 100 : 12;  // large numbers are stored on the heap
        // a may have no limbs and be zero; b has at least one, so it is never a zero divisor.
        const BigNum a = RandomNumber(&random, random.Below(maxLimbs)),
                     b = RandomNumber(&random, 1 + random.Below(maxLimbs));
        BigNum quotient, remainder, product;
        BigNumDivMod(a, b, &remainder, &quotient);
        ASSERT_EQ(ToHex(NaiveMulAdd(quotient, b, remainder)), ToHex(a)) << ToHex(b);
        // The equation above also holds if the quotient is too small and the remainder too large.
        // Requiring a remainder below b rules that out.
        ASSERT_EQ(BigNumCompare(remainder, b), -1) << ToHex(a) << " / " << ToHex(b);
        BigNumMul(&product, a, b);
        ASSERT_EQ(ToHex(product), ToHex(NaiveMulAdd(a, b, zero)));

        BigNumSquare(&product, a);
        ASSERT_EQ(ToHex(product), ToHex(NaiveMulAdd(a, a, zero)));
        // The square has replaced a * b in product, which is needed again further down.
        BigNumMul(&product, a, b);

        const u32 bits = random.Below(32);
        BigNum shifted, power;
        // Sets the single bit at this position, so power is 2^bits: for 5 it is 20 in hex.
        BigNumSetBits(&power, bits, 1);
        BigNumShiftLeft(&shifted, a, bits);
        ASSERT_EQ(ToHex(shifted), ToHex(NaiveMulAdd(a, power, zero)));
        BigNumShiftRight(&shifted, shifted, bits);
        ASSERT_EQ(BigNumCompare(shifted, a), 0);

        // The result may overwrite an operand.
        BigNum x;
        BigNumCopy(&x, a);
        BigNumMul(&x, x, b);
        ASSERT_EQ(ToHex(x), ToHex(product));
        BigNumCopy(&x, b);
        // x is both divisor and remainder, so the divisor must not be destroyed while it is still
        // needed.
        BigNumDivMod(a, x, &x, nullptr);
        ASSERT_EQ(ToHex(x), ToHex(remainder));
    }
}

TEST(BigNum, ModExpKnownValues) {
    struct Case {
        const char * base;
        const char * exponent;
        const char * modulus;
        const char * result;
    };
    // All values are in hex. The last case gives zero because 2^128 - 1 is a multiple of 2^64 - 1.
    const Case cases[] = {
        // from Python's pow
        {"c6a5387777330bdbd7210dff076ce2ef87b0b125ec1d7da0a6eb8c9ebd69fe29d76d4330f1446beab0c11fdecb91ce375bc"
         "8fbbcbde5c0994164d8399f767c45",
         "3fd4235992edcf451a1afe878b33e968617959ce3f1f65a8de5271007814e8a25f2dd97f1cfb10f62827688de6a16a3b0d4"
         "64138a62332553fc1ea36f17fd374",
         "fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"
         "ffffffffffffffffffffffffffdc7",
         "2c3aa3fea8b0bbe2e43ac9f7324c2e3f45e6b2843c25b8f1dd25d84693df7696708f42ddc7b7fdcd3a6e99e741929c3027e"
         "51622cec387e5644a9e82d62f72bc"},
        {"2a9eba0df561d802a759159fb7ff337f5cae3bf3729c619c60a3cab359eeefb015c33b2df1461aaf8eb18b90074513021da"
         "8978206f5c6671e0c07e9e115e4b9e30691c238642ea126a1e48cc11d357c30d8b7628dbd25e",
         "3d88daf504b74ba4a0fe75d",
         "e3bc4069545de11cc9dea959c212e9c82b1478c281d687c966c377b9aa2bb2edb20035b7398",
         "cb20e4135708c35b88fd000a1faa801447206bcacb862224181aee01a991b3ea43002a9ff70"},
        {"5", "0", "1", "1"},
        {"7", "1", "7", "0"},
        {"3039", "10001", "ffffffffffffffff0000000000000001", "853d60b99da08825883f4e647c3bd11d"},
        {"2b1e1885283b73a66c2ea417b99de255f386825473b7a490f23b2cc4b4174a672b5ebaa061076dc3ba6ace6c0a78250fb33"
         "9a4769ddcc6f8efb6fbfe8de4ab47",
         "1",
         "d58298e214b044d79acd8acde5f6db1d76b6745180b65386569c803601a5ba50ad38835eddd6ff552fa73207237751aa446"
         "2ebfc5f915ef09cfbac6e7687a66f",
         "2b1e1885283b73a66c2ea417b99de255f386825473b7a490f23b2cc4b4174a672b5ebaa061076dc3ba6ace6c0a78250fb33"
         "9a4769ddcc6f8efb6fbfe8de4ab47"},
        {"47fbb3b46583d61435bb5c11e95027004448a6a1c5c7d1861674518de3bb41b36bf82959cb01c357b9c7e435396bcb8fac9"
         "abb0c3478442b4a8aa593eb40a9b8",
         "602fe0c239edd3a7de0d208d886c5d060fa1c95e553fb510e06acd4694398c5e11e99fb01597ac1e2eb17c8b573f6c53311"
         "55190b0ecf26cf3c17e55777039f",
         "9a070205e323bb2abf00188dca22e4c76237dbe6b03da701c632976a10363c5f972651dafdb119a9ec801bdfdf2965b3819"
         "ad93b21e6a46f1c670ea90d243a17",
         "8c20f578176caa6e3012204349dcfc05312cf0ca84c4e2d426e439ae6457233309d88d14f87d4f4b275e4b023474899ca9e"
         "400fecccd5e0ad6c3d66ea5dab0f3"},
        {"6b8c290d32bba064ebc1d3d2899f57f77f2a75ec92aeb20c15b7d95f8034a6a704789365eaeb999b8a2e547e22184e82156"
         "07df9e4794195021cd6ff548914ef",
         "dde4b940a8c16a8f554d8c2b83a04209be01b4ff09131582c2c93ab25362104946dc860b36ac08417ea3a98c3d0560da382"
         "fe103131b13d65ec29f8119e333b",
         "fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"
         "fffffffffffffffffffffffffffff",
         "235300d85f23a9aa1dbf1960fd096390b3a333a64b6a699a53c19304c024be2c24db52823b2bb5bdfd280c13ec1aa6e0038"
         "779b9e86b5d7b8dde2f25967dc014"},
        {"4d", "3", "1", "0"},
        {"ffffffffffffffffffffffffffffffff", "10001", "ffffffffffffffff", "0"},
    };
    for (const Case & test : cases) {
        BigNum result, base = FromHex(test.base);
        BigNumModExp(&result, base, FromHex(test.exponent), FromHex(test.modulus));
        EXPECT_EQ(ToHex(result), test.result) << test.base;
        BigNumModExp(&base, base, FromHex(test.exponent), FromHex(test.modulus));
        EXPECT_EQ(ToHex(base), test.result) << test.base;
    }
}

TEST(BigNum, ModExpMatchesSquareAndMultiply) {
    TestRandom random;
    for (u32 round = 0; round < 300; ++round) {
        const u32 maxLimbs = random.OneIn(10) ? 50 : 6;
        const BigNum base = RandomNumber(&random, random.Below(maxLimbs)),
                     exponent = RandomNumber(&random, 2);
        BigNum modulus = RandomNumber(&random, 1 + random.Below(maxLimbs)), expected;
        BigNumSetValue(&expected, 1);
        // Goes from the highest of 64 bits down; RandomNumber gave the exponent exactly two limbs.
        // For an exponent of 5, binary 101, the value goes from 1 to base, base^2 and base^5.
        // Reducing after each bit keeps the numbers short.
        for (u32 bit = 64; bit--;) {
            BigNumSquare(&expected, expected);
            if (exponent.limbs[bit / 32] >> bit % 32 & 1) BigNumMul(&expected, expected, base);
            BigNumMod(&expected, expected, modulus);
        }
        // The result goes over the modulus here, which must stay intact until the last reduction.
        BigNumModExp(&modulus, base, exponent, modulus);
        ASSERT_EQ(ToHex(modulus), ToHex(expected)) << "round " << round;
    }
}

// Both ends of a connection must generate the same numbers from the same seed.
TEST(BigNum, RandomIsDeterminedBySeed) {
    BigNum seed, number;
    const u32 limbs[] = {1, 2, 3};
    BigNumFromBytes(&seed, sizeof(limbs), limbs);
    BigNumRandom(&number, 128, &seed);
    EXPECT_EQ(ToHex(number), "651bb684259dfba0cdbb3f1175d98282");
    // Generating also changes the seed, so the next number depends on the calls made before.
    EXPECT_EQ(ToHex(seed), "4cbd651b70f0259d660dcdbb");
    BigNumRandom(&number, 33, &seed);
    EXPECT_LE(number.limbs.Count(), 2u);
    // 33 bits leave one bit for the second limb, so if there is a second limb, it can only be 1.
    EXPECT_TRUE(number.limbs.Count() < 2 || number.limbs[1] == 1);
}

TEST(BigNum, Values) {
    BigNum number;
    const u8 bytes[] = {1, 2, 3, 4, 5};
    BigNumFromBytes(&number, 5, bytes);
    u32 count;
    EXPECT_EQ(MemCmp(BigNumGetData(number, &count), bytes, 5), 0);
    // Five bytes take two limbs of four bytes, and the size returned counts whole limbs.
    EXPECT_EQ(count, 8u);
    // Replaces the old value: five ones from bit 30 up are 1f * 2^30, which is 7c0000000.
    BigNumSetBits(&number, 30, 5);
    EXPECT_EQ(ToHex(number), "7c0000000");
    BigNumSetValue(&number, 0);
    EXPECT_EQ(number.limbs.Count(), 0u);
    BigNum result;
    // The number is zero by now, so this divides by zero.
    EXPECT_ASSERT(BigNumDivMod(number, number, &result, nullptr));
    EXPECT_ASSERT(BigNumRandom(&number, 8, &number));
}
