// bitarray2d.h - a two-dimensional bit array that grows as bits are set.
//
// All other bits are 0, so an empty array uses no memory.
#pragma once
#include "base/rtl/array.h"
#include <vector>

class BitArray2d {
public:
    u32 RowCount() const { return static_cast<u32>(m_rows.size()); }
    u32 WordCount(u32 row) const { return row < m_rows.size() ? m_rows[row].Count() : 0; }
    u32 GetWord(u32 row, u32 word) const { return word < WordCount(row) ? m_rows[row][word] : 0; }

    void SetWord(u32 row, u32 word, u32 value) {
        if (word >= WordCount(row)) {
            if (!value) return;
            if (row >= m_rows.size()) m_rows.resize(row + 1);
            m_rows[row].SetCountZero(word + 1);
        }
        m_rows[row][word] = value;
    }

private:
    std::vector<TArray<u32>> m_rows;
};
