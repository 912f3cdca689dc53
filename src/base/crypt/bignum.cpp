#include "base/crypt/bignum.h"
#include <bit>

// --- Words
//
// The arithmetic uses 64-bit words, which takes a quarter of the steps of 32-bit ones, in temporary buffers, so that
// results can overwrite operands. Small numbers need no heap allocation.

using u128 = unsigned __int128;

namespace {
class Words {
public:
    Words() = default;
    explicit Words(const BigNum & number, u32 spareWords = 0) {
        const u32 count = (number.limbs.Count() + 1) / 2;
        SetCount(count + spareWords);  // reserves space for longer results
        m_count = count;
        if (count) m_data[count - 1] = 0;
        MemCopy(m_data, number.limbs.Data(), usize{number.limbs.Count()} * sizeof(u32));
    }
    Words(const Words &) = delete;
    Words & operator=(const Words &) = delete;

    u64 & operator[](u32 index) { return m_data[index]; }
    const u64 & operator[](u32 index) const { return m_data[index]; }
    u64 * Data() { return m_data; }
    const u64 * Data() const { return m_data; }
    u32 Count() const { return m_count; }

    void SetCount(u32 count) {  // the content becomes undefined
        if (count > ArrayLength(m_inline)) {
            m_heap.SetCount(count);
            m_data = m_heap.Data();
        }
        m_count = count;
    }
    void Normalize(u32 count) {
        while (count && !m_data[count - 1]) --count;
        m_count = count;
    }
    void Wipe() { MemWipe(m_data, usize{m_count} * sizeof(u64)); }
    void CopyFrom(const Words & other) {
        SetCount(other.m_count);
        MemCopy(m_data, other.m_data, usize{m_count} * sizeof(u64));
    }

private:
    u64 m_inline[20];  // enough for the product of two 512-bit numbers
    TArray<u64> m_heap;
    u64 * m_data = m_inline;
    u32 m_count = 0;
};
}  // namespace

static void Normalize(BigNum * number) {
    u32 count = number->limbs.Count();
    while (count && !number->limbs[count - 1]) --count;
    number->limbs.SetCount(count);
}

static void StoreWords(BigNum * number, const Words & words) {
    number->limbs.SetCount(2 * words.Count());
    MemCopy(number->limbs.Data(), words.Data(), usize{words.Count()} * sizeof(u64));
    Normalize(number);
}

// accumulator += digit * number. Returns the carry.
static inline u64 AddProduct(u64 * accumulator, const u64 * number, u32 count, u64 digit) {
    u64 carry = 0;
#pragma GCC unroll 4
    for (u32 i = 0; i < count; ++i) {
        const u128 sum = u128{digit} * number[i] + accumulator[i] + carry;
        accumulator[i] = static_cast<u64>(sum);
        carry = static_cast<u64>(sum >> 64);
    }
    return carry;
}

// accumulator -= digit * number. Returns the borrow.
static inline u64 SubtractProduct(u64 * accumulator, const u64 * number, u32 count, u64 digit) {
    u64 borrow = 0;
#pragma GCC unroll 4
    for (u32 i = 0; i < count; ++i) {
        const u128 product = u128{digit} * number[i] + borrow;
        const u64 low = static_cast<u64>(product), previous = accumulator[i];
        accumulator[i] = previous - low;
        borrow = static_cast<u64>(product >> 64) + (previous < low);
    }
    return borrow;
}

// The result has a spare word, for a division that follows.
static void Multiply(Words * product, const Words & a, const Words & b) {
    product->SetCount(a.Count() + b.Count() + 1);
    u64 * productWords = product->Data();
    MemZero(productWords, usize{a.Count() + b.Count()} * sizeof(u64));
    for (u32 i = 0; i < a.Count(); ++i, ++productWords)
        productWords[b.Count()] = AddProduct(productWords, b.Data(), b.Count(), a[i]);
    product->Normalize(a.Count() + b.Count());
}

// Each product of two different words is computed once and doubled.
static void Square(Words * product, const Words & a) {
    const u32 count = a.Count();
    product->SetCount(2 * count + 1);
    u64 * productWords = product->Data();
    MemZero(productWords, usize{2 * count} * sizeof(u64));
    // Products of two different words occur twice: they are computed once, and doubled in the second loop.
    for (u32 i = 0; i + 1 < count; ++i)
        productWords[i + count] = AddProduct(productWords + 2 * i + 1, a.Data() + i + 1, count - i - 1, a[i]);
    u64 shiftedOutBit = 0, carry = 0;
    for (u32 i = 0; i < count; ++i) {
        const u64 low = productWords[2 * i], high = productWords[2 * i + 1];
        const u128 square = u128{a[i]} * a[i];
        const u128 sum = u128{low << 1 | shiftedOutBit} + static_cast<u64>(square) + carry;
        const u128 next =
            u128{high << 1 | low >> 63} + static_cast<u64>(square >> 64) + static_cast<u64>(sum >> 64);
        productWords[2 * i] = static_cast<u64>(sum);
        productWords[2 * i + 1] = static_cast<u64>(next);
        carry = static_cast<u64>(next >> 64);
        shiftedOutBit = high >> 63;
    }
    product->Normalize(2 * count);
}

static void ShiftWordsLeft(Words * words, u32 bits) {  // bits: below 64; needs a spare word
    if (!bits) return;
    u64 carry = 0;
    for (u32 i = 0; i < words->Count(); ++i) {
        const u64 word = (*words)[i];
        (*words)[i] = word << bits | carry;
        carry = word >> (64 - bits);
    }
    (*words)[words->Count()] = carry;
    words->Normalize(words->Count() + 1);
}

static void ShiftWordsRight(Words * words, u32 bits) {
    if (!bits) return;
    u64 carry = 0;
    for (u32 i = words->Count(); i--;) {
        const u64 word = (*words)[i];
        (*words)[i] = word >> bits | carry;
        carry = word << (64 - bits);
    }
    words->Normalize(words->Count());
}

// The quotient must fit into one word: high is below the divisor. Uses the CPU instruction, since the compiler would
// call a general 128-bit division.
static inline u64 DivideTwoWords(u64 high, u64 low, u64 divisor) {
    u64 quotient, remainder;
    asm("divq %4" : "=a"(quotient), "=d"(remainder) : "a"(low), "d"(high), "r"(divisor) : "cc");
    return quotient;
}

// Long division (Knuth's algorithm D). The divisor's top bit must be set. `number` becomes the remainder, and needs a
// spare word. Each quotient digit is estimated from the top words; the estimate is at most two too high.
static void Divide(Words * number, const Words & divisor, Words * quotient) {
    const u32 divisorWords = divisor.Count(), numberWords = number->Count();
    if (quotient) quotient->SetCount(numberWords < divisorWords ? 0 : numberWords - divisorWords + 1);
    if (numberWords < divisorWords) return;
    const u64 topDivisorWord = divisor[divisorWords - 1];
    (*number)[numberWords] = 0;
    for (u32 wordIndex = numberWords - divisorWords + 1; wordIndex--;) {
        u64 * remainderWords = number->Data() + wordIndex;
        u64 digit = remainderWords[divisorWords] >= topDivisorWord
                        ? ~u64{0}
                        : DivideTwoWords(remainderWords[divisorWords], remainderWords[divisorWords - 1],
                                         topDivisorWord);

        const u64 borrow = SubtractProduct(remainderWords, divisor.Data(), divisorWords, digit);
        bool isBelow = remainderWords[divisorWords] < borrow;
        remainderWords[divisorWords] -= borrow;
        // The estimated digit may be too large: then the remainder is negative, and the divisor is added again.
        for (; isBelow; --digit) {
            remainderWords[divisorWords] += AddProduct(remainderWords, divisor.Data(), divisorWords, 1);
            isBelow = remainderWords[divisorWords] != 0;
        }
        if (quotient) (*quotient)[wordIndex] = digit;
    }
    number->Normalize(divisorWords);
    if (quotient) quotient->Normalize(numberWords - divisorWords + 1);
}

static u32 CountLeadingZeros(const Words & words) {
    return static_cast<u32>(std::countl_zero(words[words.Count() - 1]));
}

// --- Values

void BigNumSetValue(BigNum * number, u32 value) { BigNumFromBytes(number, sizeof(value), &value); }

void BigNumSetBits(BigNum * number, u32 firstBit, u32 bits) {
    const u32 end = bits ? firstBit + bits : 0;
    number->limbs.Clear();
    number->limbs.SetCountZero((end + 31) / 32);
    for (u32 bit = firstBit; bit < end; ++bit) number->limbs[bit / 32] |= 1u << bit % 32;
}

void BigNumFromBytes(BigNum * number, u32 bytes, const void * data) {
    ASSERT(data || !bytes);
    number->limbs.Clear();
    number->limbs.SetCountZero((bytes + 3) / 4);
    MemCopy(number->limbs.Data(), data, bytes);
    Normalize(number);
}

const u32 * BigNumGetData(const BigNum & number, u32 * bytes) {
    if (bytes) *bytes = number.limbs.Count() * sizeof(u32);
    return number.limbs.Data();
}

void BigNumCopy(BigNum * result, const BigNum & source) {
    if (result == &source) return;
    result->limbs.SetCount(source.limbs.Count());
    MemCopy(result->limbs.Data(), source.limbs.Data(), usize{source.limbs.Count()} * sizeof(u32));
}

i32 BigNumCompare(const BigNum & a, const BigNum & b) {
    const u32 count = a.limbs.Count();
    if (count != b.limbs.Count()) return count > b.limbs.Count() ? 1 : -1;
    for (u32 i = count; i--;)
        if (a.limbs[i] != b.limbs[i]) return a.limbs[i] > b.limbs[i] ? 1 : -1;
    return 0;
}

// --- Arithmetic

void BigNumShiftLeft(BigNum * result, const BigNum & source, u32 bits) {
    ASSERT(bits < 32);
    constexpr u32 SPARE_WORDS = 1;
    Words words(source, SPARE_WORDS);
    ShiftWordsLeft(&words, bits);
    StoreWords(result, words);
}

void BigNumShiftRight(BigNum * result, const BigNum & source, u32 bits) {
    ASSERT(bits < 32);
    Words words(source);
    ShiftWordsRight(&words, bits);
    StoreWords(result, words);
}

void BigNumMul(BigNum * result, const BigNum & a, const BigNum & b) {
    const Words wordsA(a), wordsB(b);
    Words product;
    Multiply(&product, wordsA, wordsB);
    StoreWords(result, product);
}

void BigNumSquare(BigNum * result, const BigNum & a) {
    const Words words(a);
    Words product;
    Square(&product, words);
    StoreWords(result, product);
}

void BigNumDivMod(const BigNum & a, const BigNum & b, BigNum * remainder, BigNum * quotient) {
    ASSERT(b.limbs.Count());
    ASSERT(!remainder || remainder != quotient);
    constexpr u32 SHIFT_WORDS = 1, DIVIDE_WORDS = 1;  // spare words that the two steps need
    Words number(a, SHIFT_WORDS + DIVIDE_WORDS), divisor(b, SHIFT_WORDS), digits;
    const u32 shift = CountLeadingZeros(divisor);
    ShiftWordsLeft(&number, shift);
    ShiftWordsLeft(&divisor, shift);
    Divide(&number, divisor, quotient ? &digits : nullptr);
    ShiftWordsRight(&number, shift);
    if (remainder) StoreWords(remainder, number);
    if (quotient) StoreWords(quotient, digits);
    number.Wipe();  // the operand may have been secret
}

void BigNumMod(BigNum * result, const BigNum & a, const BigNum & modulus) {
    BigNumDivMod(a, modulus, result, nullptr);
}

// --- Powers
//
// Reducing each product by a division would cost more than the multiplication. So for an odd modulus m of n words,
// numbers x are converted to Montgomery form, x * 2^(64 n) mod m. Then a product is reduced by adding multiples of m
// until its low n words are zero, and dropping those.

namespace {
class Montgomery {
public:
    explicit Montgomery(const BigNum & modulus) : m_modulus(modulus), m_words(modulus) {
        const u64 lowest = m_words[0];
        // Correct in the lowest three bits; each step doubles the number of correct bits.
        u64 inverse = lowest;
        for (u32 correctBits = 3; correctBits < 64; correctBits *= 2) inverse *= 2 - lowest * inverse;
        m_negativeInverse = 0 - inverse;
    }
    void ToMontgomery(Words * result, const BigNum & number) const {
        BigNum shifted;
        shifted.limbs.SetCountZero(2 * m_words.Count());
        shifted.limbs.AddArray(number.limbs.Data(), number.limbs.Count());
        BigNumMod(&shifted, shifted, m_modulus);
        result->SetCount(m_words.Count());
        MemZero(result->Data(), usize{result->Count()} * sizeof(u64));
        MemCopy(result->Data(), shifted.limbs.Data(), usize{shifted.limbs.Count()} * sizeof(u32));
        MemWipe(shifted.limbs.Data(), usize{shifted.limbs.Count()} * sizeof(u32));
    }
    void Wipe() { m_product.Wipe(); }
    void FromMontgomery(BigNum * result, const Words & number) {
        m_product.SetCount(2 * number.Count());
        MemZero(m_product.Data(), usize{m_product.Count()} * sizeof(u64));
        MemCopy(m_product.Data(), number.Data(), usize{number.Count()} * sizeof(u64));
        Words reduced;
        Reduce(&reduced);
        StoreWords(result, reduced);
    }
    void Multiply(Words * result, const Words & a, const Words & b) {
        &a == &b ? Square(&m_product, a) : ::Multiply(&m_product, a, b);
        Reduce(result);
    }

private:
    void Reduce(Words * result) {
        // Adds multiples of the modulus until the lower half is 0. The upper half is the result.
        const u32 size = m_words.Count();
        const u64 * modulus = m_words.Data();
        u64 * productWords = m_product.Data();
        u64 carry = 0;
        for (u32 i = 0; i < size; ++i, ++productWords) {
            const u64 productCarry =
                AddProduct(productWords, modulus, size, productWords[0] * m_negativeInverse);
            const u128 sum = u128{productWords[size]} + productCarry + carry;
            productWords[size] = static_cast<u64>(sum);
            carry = static_cast<u64>(sum >> 64);
        }
        u32 top = size;  // finds the highest word that differs from the modulus
        while (top && productWords[top - 1] == modulus[top - 1]) --top;
        if (carry || !top || productWords[top - 1] > modulus[top - 1])
            SubtractProduct(productWords, modulus, size, 1);
        result->SetCount(size);
        MemCopy(result->Data(), productWords, usize{size} * sizeof(u64));
    }

    const BigNum & m_modulus;
    Words m_words;
    Words m_product;
    u64 m_negativeInverse;  // negative inverse of the modulus, modulo 2^64
};
}  // namespace

static u32 CountBits(const BigNum & number) {
    return 32 * number.limbs.Count() - static_cast<u32>(std::countl_zero(number.limbs.Top()));
}

static void ModExpEvenModulus(BigNum * result, const BigNum & base, const BigNum & exponent,
                              const BigNum & modulus) {
    BigNum value;
    BigNumSetValue(&value, 1);
    for (u32 bit = CountBits(exponent); bit--;) {
        BigNumSquare(&value, value);
        BigNumMod(&value, value, modulus);
        if (!(exponent.limbs[bit / 32] >> bit % 32 & 1)) continue;
        BigNumMul(&value, value, base);
        BigNumMod(&value, value, modulus);
    }
    BigNumCopy(result, value);
}

// Processes four bits of the exponent per step, with precomputed powers of the base.
void BigNumModExp(BigNum * result, const BigNum & base, const BigNum & exponent, const BigNum & modulus) {
    constexpr u32 STEP_BITS = 4;
    ASSERT(modulus.limbs.Count());
    if (exponent.limbs.IsEmpty()) return BigNumSetValue(result, 1);
    if (!(modulus.limbs[0] & 1)) return ModExpEvenModulus(result, base, exponent, modulus);

    Montgomery montgomery(modulus);
    Words powers[1 << STEP_BITS];
    montgomery.ToMontgomery(&powers[1], base);
    for (u32 i = 2; i < ArrayLength(powers); ++i) montgomery.Multiply(&powers[i], powers[i - 1], powers[1]);

    const auto getDigit = [&](u32 bit) {
        return exponent.limbs[bit / 32] >> bit % 32 & ((1 << STEP_BITS) - 1);
    };
    u32 bit = (CountBits(exponent) - 1) / STEP_BITS * STEP_BITS;
    Words value;
    value.CopyFrom(powers[getDigit(bit)]);
    while (bit) {
        bit -= STEP_BITS;
        for (u32 i = 0; i < STEP_BITS; ++i) montgomery.Multiply(&value, value, value);
        if (getDigit(bit)) montgomery.Multiply(&value, value, powers[getDigit(bit)]);
    }
    montgomery.FromMontgomery(result, value);

    // Wipes all copies: the base may contain a password, and the exponent may be a private key.
    for (Words & power : powers) power.Wipe();
    value.Wipe();
    montgomery.Wipe();
}

// --- Random numbers

static u32 GetNextRandom(u32 value) {
    constexpr u32 MULTIPLIER = 48271, MAX_VALUE = 0x7FFFFFFF;
    return (value * MULTIPLIER + value / (MAX_VALUE / MULTIPLIER)) & MAX_VALUE;
}

void BigNumRandom(BigNum * result, u32 bits, BigNum * seed) {
    ASSERT(seed != result);
    constexpr u32 FIRST_PASS_MASK = 123459876;

    TArray<u32> & state = seed->limbs;
    if (state.IsEmpty()) state.SetCountZero(1);
    result->limbs.SetCount((bits + 31) / 32);
    u32 next = 0;
    for (u32 i = 0; i < result->limbs.Count(); ++i) {
        const u32 low = GetNextRandom(state[next] ^ (i == next ? FIRST_PASS_MASK : 0));
        const u32 high = GetNextRandom(low);
        result->limbs[i] = (low & 0xFFFF) | high << 16;
        state[next] = high;
        next = (next + 1) % state.Count();
    }
    if (bits % 32) result->limbs.Top() &= (1u << bits % 32) - 1;
    Normalize(result);
    // The next call continues at this position.
    std::rotate(state.begin(), state.begin() + next, state.end());
}
