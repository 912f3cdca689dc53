// bitarray.h - a set of small numbers, stored as one bit each.
//
// The array grows as far as the highest set bit. Its last word is never zero, so its size bounds the largest member.
#pragma once
#include "base/rtl/array.h"

constexpr u32 BIT_NONE = ~0u;

class BitArray {
public:
    bool Test(u32 bit) const;  // false beyond the end
    void Set(u32 bit, bool value = true);
    void SetBits(u32 firstBit, u32 count, u32 value);  // count 1..32
    // Replaces the whole set. The lowest bit of the first byte is member 0.
    void SetBytes(const void * data, u32 bytes);
    void Or(const BitArray & other);
    void Clear() { m_words.Clear(); }

    u32 FindSet(u32 from = 0) const;    // the lowest member not below `from`, or BIT_NONE
    u32 FindClear(u32 from = 0) const;  // the lowest non-member below 32 * WordCount(), or BIT_NONE

    u32 WordCount() const { return m_words.Count(); }
    const u32 * Words() const { return m_words.Data(); }

private:
    void Trim();

    TArray<u32> m_words;
};
