// bitarray.h - a set of small numbers, a bit each.
//
// It grows to what is set and never ends in a zero word, so its size tells the largest member.
#pragma once
#include "base/rtl/array.h"

constexpr u32 BIT_NONE = ~0u;

class BitArray {
public:
    bool Test(u32 bit) const;  // false beyond the end
    void Set(u32 bit, bool value = true);
    void SetBits(u32 firstBit, u32 count, u32 value);  // count 1..32
    void SetBytes(const void * data, u32 bytes);       // becomes the set that these bytes hold
    void Or(const BitArray & other);
    void Clear() { m_words.Clear(); }

    u32 FindSet(u32 from = 0) const;    // the lowest member not below `from`, or BIT_NONE
    u32 FindClear(u32 from = 0) const;  // the lowest non-member within the words, or BIT_NONE

    u32 WordCount() const { return m_words.Count(); }
    const u32 * Words() const { return m_words.Data(); }

private:
    void Trim();

    TArray<u32> m_words;
};
