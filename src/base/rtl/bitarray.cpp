/*
 * Keeps bits in 32-bit words, where bit n is bit n % 32 of word n / 32. Writers first extend the
 * array with zero words as needed, and those that could leave zero words at the end finish with
 * Trim. Both searches share one scan that skips a whole word at a time.
 */
#include "base/rtl/bitarray.h"
#include <bit>

bool BitArray::Test(u32 bit) const {
    return bit / 32 < m_words.Count() && (m_words[bit / 32] >> bit % 32 & 1);
}

void BitArray::Set(u32 bit, bool value) {
    constexpr u32 BIT_COUNT = 1, BIT_VALUE = 1;
    // A bit beyond the end is already clear, so clearing it must neither grow the array nor index
    // it.
    if (value)
        SetBits(bit, BIT_COUNT, BIT_VALUE);
    else if (Test(bit)) {
        m_words[bit / 32] &= ~(1u << bit % 32);
        Trim();
    }
}

void BitArray::SetBits(u32 firstBit, u32 count, u32 value) {
    ASSERT(count >= 1 && count <= 32 && (count == 32 || !(value >> count)));
    const u32 wordIndex = firstBit / 32;
    const u32 shift = firstBit % 32;
    // Bits 30 to 33: (30 + 4 + 31) / 32 = 2 words, with mask 0xC0000000 in the first and 3 in the
    // second.
    const u32 wordCount = wordIndex + (shift + count + 31) / 32;
    if (wordCount > m_words.Count()) m_words.SetCountZero(wordCount);

    const u64 mask = ((u64{1} << count) - 1) << shift;
    const u64 bits = u64{value} << shift;
    m_words[wordIndex] = (m_words[wordIndex] & ~static_cast<u32>(mask)) | static_cast<u32>(bits);
    if (mask >> 32)
        m_words[wordIndex + 1] =
            (m_words[wordIndex + 1] & ~static_cast<u32>(mask >> 32)) | static_cast<u32>(bits >> 32);
    Trim();
}

void BitArray::SetBytes(const void * data, u32 bytes) {
    // SetCountZero zeroes only added words, so the old ones go first. This also zeroes the unused
    // bytes of a partial last word.
    m_words.Clear();
    m_words.SetCountZero(bytes / 4 + (bytes % 4 != 0));
    MemCopy(m_words.Data(), data, bytes);
    Trim();
}

// Needs no Trim: OR clears no bits, and the last word of `other` is not zero.
void BitArray::Or(const BitArray & other) {
    if (other.m_words.Count() > m_words.Count()) m_words.SetCountZero(other.m_words.Count());
    for (u32 i = 0; i < other.m_words.Count(); ++i) m_words[i] |= other.m_words[i];
}

// Returns the index of the lowest set bit, starting at firstBit. An invertMask of ~0u finds clear bits instead.
static u32 FindBit(const TArray<u32> & words, u32 firstBit, u32 invertMask) {
    // Only the first word is masked, to hide the bits below firstBit.
    for (u32 wordIndex = firstBit / 32, mask = ~0u << firstBit % 32; wordIndex < words.Count();
         ++wordIndex, mask = ~0u)
        if (const u32 bits = (words[wordIndex] ^ invertMask) & mask)
            return wordIndex * 32 + static_cast<u32>(std::countr_zero(bits));
    return BIT_NONE;
}

u32 BitArray::FindSet(u32 firstBit) const { return FindBit(m_words, firstBit, 0); }

u32 BitArray::FindClear(u32 firstBit) const { return FindBit(m_words, firstBit, ~0u); }

void BitArray::Trim() {
    u32 count = m_words.Count();
    while (count && !m_words[count - 1]) --count;
    m_words.SetCount(count);
}
