// obpicker.h - chooses which match to watch next, for who watches one after the other.
//
// Each that is listed comes once, in no order; then those he has seen come again, the last one first, and never the one
// that he sees. It knows matches by their keys; 0 is none.
#pragma once
#include "host/types.h"
#include <vector>

class ObPicker {
public:
    void Update(const std::vector<u32> & listed);                          // all that can be watched
    void Exclude(std::vector<u32> keys) { m_excluded = std::move(keys); }  // he does not care for these
    u32 PickNext();

private:
    bool IsWanted(u32 key) const;
    u32 PickSeen();

    std::vector<u32> m_new;
    std::vector<u32> m_seen;  // in the order in which they were picked
    std::vector<u32> m_excluded;
    usize m_cursor = 0;  // of m_seen: where he is on the way back
    u32 m_current = 0;
};
