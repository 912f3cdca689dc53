#include "base/crypt/bignum.h"
#include "testlib/test.h"

static BigNum FromHex(const std::string & text) {
    std::vector<u8> bytes;
    for (usize end = text.size(); end; end -= std::min<usize>(end, 2))
        bytes.push_back(
            static_cast<u8>(std::stoul(text.substr(end < 2 ? 0 : end - 2, end < 2 ? 1 : 2), nullptr, 16)));
    BigNum number;
    BigNumFromBytes(&number, static_cast<u32>(bytes.size()), bytes.data());
    return number;
}

static std::string ToHex(const BigNum & number) {
    std::string text;
    for (u32 i = number.limbs.Count(); i--;) {
        char digits[9];
        std::snprintf(digits, sizeof(digits), text.empty() ? "%x" : "%08x", number.limbs[i]);
        text += digits;
    }
    return text.empty() ? "0" : text;
}

// Rich in limbs where carries go wrong.
static BigNum RandomNumber(TestRandom * random, u32 limbs) {
    BigNum number;
    number.limbs.SetCount(limbs);
    for (u32 & limb : number.limbs)
        limb = random->OneIn(3) ? 0 - random->Below(2) : static_cast<u32>(random->Next());
    if (limbs) number.limbs.Top() |= 1u << random->Below(32);
    return number;
}

// a * b + c, limb by limb.
static BigNum NaiveMulAdd(const BigNum & a, const BigNum & b, const BigNum & c) {
    BigNum sum;
    sum.limbs.SetCountZero(a.limbs.Count() + b.limbs.Count() + c.limbs.Count() + 1);
    const auto add = [&](u32 at, u64 value) {
        for (; value; ++at) {
            value += sum.limbs[at];
            sum.limbs[at] = static_cast<u32>(value);
            value >>= 32;
        }
    };
    for (u32 i = 0; i < a.limbs.Count(); ++i)
        for (u32 j = 0; j < b.limbs.Count(); ++j) add(i + j, u64{a.limbs[i]} * b.limbs[j]);
    for (u32 i = 0; i < c.limbs.Count(); ++i) add(i, c.limbs[i]);
    while (sum.limbs.Count() && !sum.limbs.Top()) sum.limbs.Pop();
    return sum;
}

TEST(BigNum, DivisionUndoesMultiplication) {
    TestRandom   random;
    const BigNum zero;
    for (u32 round = 0; round < 20000; ++round) {
        const BigNum a = RandomNumber(&random, random.Below(12)),
                     b = RandomNumber(&random, 1 + random.Below(12));
        BigNum quotient, remainder, product;
        BigNumDivMod(a, b, &remainder, &quotient);
        ASSERT_EQ(ToHex(NaiveMulAdd(quotient, b, remainder)), ToHex(a)) << ToHex(b);
        ASSERT_EQ(BigNumCompare(remainder, b), -1) << ToHex(a) << " / " << ToHex(b);
        BigNumMul(&product, a, b);
        ASSERT_EQ(ToHex(product), ToHex(NaiveMulAdd(a, b, zero)));

        BigNumSquare(&product, a);
        ASSERT_EQ(ToHex(product), ToHex(NaiveMulAdd(a, a, zero)));
        BigNumMul(&product, a, b);

        const u32 bits = random.Below(32);
        BigNum    shifted, power;
        BigNumSetBits(&power, bits, 1);
        BigNumShiftLeft(&shifted, a, bits);
        ASSERT_EQ(ToHex(shifted), ToHex(NaiveMulAdd(a, power, zero)));
        BigNumShiftRight(&shifted, shifted, bits);
        ASSERT_EQ(BigNumCompare(shifted, a), 0);

        // A result may replace an operand.
        BigNum x;
        BigNumCopy(&x, a);
        BigNumMul(&x, x, b);
        ASSERT_EQ(ToHex(x), ToHex(product));
        BigNumCopy(&x, b);
        BigNumDivMod(a, x, &x, nullptr);
        ASSERT_EQ(ToHex(x), ToHex(remainder));
    }
}

TEST(BigNum, ModExp) {
    struct Case {
        const char * base;
        const char * exponent;
        const char * modulus;
        const char * result;
    };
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
    };
    for (const Case & test : cases) {
        BigNum result, base = FromHex(test.base);
        BigNumModExp(&result, base, FromHex(test.exponent), FromHex(test.modulus));
        EXPECT_EQ(ToHex(result), test.result) << test.base;
        BigNumModExp(&base, base, FromHex(test.exponent), FromHex(test.modulus));
        EXPECT_EQ(ToHex(base), test.result) << test.base;
    }
}

// Both ends of a connection make the same numbers from the same seed.
TEST(BigNum, RandomFollowsFromItsSeed) {
    BigNum    seed, number;
    const u32 limbs[] = {1, 2, 3};
    BigNumFromBytes(&seed, sizeof(limbs), limbs);
    BigNumRandom(&number, 128, &seed);
    EXPECT_EQ(ToHex(number), "651bb684259dfba0cdbb3f1175d98282");
    EXPECT_EQ(ToHex(seed), "4cbd651b70f0259d660dcdbb");
    BigNumRandom(&number, 33, &seed);
    EXPECT_LE(number.limbs.Count(), 2u);
    EXPECT_TRUE(number.limbs.Count() < 2 || number.limbs[1] == 1);
}

TEST(BigNum, Values) {
    BigNum   number;
    const u8 bytes[] = {1, 2, 3, 4, 5};
    BigNumFromBytes(&number, 5, bytes);
    u32 count;
    EXPECT_EQ(MemCmp(BigNumGetData(number, &count), bytes, 5), 0);
    EXPECT_EQ(count, 8u);
    BigNumSetBits(&number, 30, 5);
    EXPECT_EQ(ToHex(number), "7c0000000");
    BigNumSetValue(&number, 0);
    EXPECT_EQ(number.limbs.Count(), 0u);
    BigNum result;
    EXPECT_ASSERT(BigNumDivMod(number, number, &result, nullptr));
    EXPECT_ASSERT(BigNumRandom(&number, 8, &number));
}
