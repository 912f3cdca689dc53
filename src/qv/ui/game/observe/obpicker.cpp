#include "qv/ui/game/observe/obpicker.h"
#include "base/rtl/random.h"
#include <algorithm>
#include <cstddef>
#include <utility>

static bool Contains(const std::vector<u32> & keys, u32 key) {
    return std::ranges::find(keys, key) != keys.end();
}

static void Shuffle(std::vector<u32> & keys) {
    for (usize i = keys.size(); i > 1; --i) std::swap(keys[i - 1], keys[RandomUnsigned() % i]);
}

void ObPicker::UpdateListed(const std::vector<u32> & listed) {
    const auto isUnlisted = [&](u32 key) { return !Contains(listed, key); };
    std::erase_if(m_unwatched, isUnlisted);
    m_cursor -= static_cast<usize>(std::count_if(
        m_watched.begin(),
        m_watched.begin() + static_cast<std::ptrdiff_t>(std::min(m_cursor, m_watched.size())), isUnlisted));
    std::erase_if(m_watched, isUnlisted);
    for (const u32 key : listed)
        if (!Contains(m_unwatched, key) && !Contains(m_watched, key)) m_unwatched.push_back(key);
    Shuffle(m_unwatched);
}

bool ObPicker::CanPick(u32 key) const { return key != m_current && !Contains(m_excluded, key); }

u32 ObPicker::PickNext() {
    const auto next = std::ranges::find_if(m_unwatched, [&](u32 key) { return !Contains(m_excluded, key); });
    if (next == m_unwatched.end()) return PickWatched();
    m_current = *next;
    std::swap(*next, m_unwatched.back());
    m_unwatched.pop_back();
    m_watched.push_back(m_current);
    m_cursor = m_watched.size() - 1;
    return m_current;
}

// Goes back to the first match that was watched, then once more through all of them in a new order.
u32 ObPicker::PickWatched() {
    bool canShuffle = m_watched.size() > 1 && m_cursor + 1 != m_watched.size();
    while (!m_watched.empty()) {
        if (m_cursor) {
            --m_cursor;
        } else if (std::exchange(canShuffle, false)) {
            Shuffle(m_watched);
            m_cursor = m_watched.size() - 1;
        } else {
            break;
        }
        if (CanPick(m_watched[m_cursor])) return m_current = m_watched[m_cursor];
    }
    // No other match is left.
    return !m_watched.empty() && CanPick(m_watched[0]) ? m_current = m_watched[0] : 0;
}
