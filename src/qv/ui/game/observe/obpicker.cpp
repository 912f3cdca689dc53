#include "qv/ui/game/observe/obpicker.h"
#include "base/rtl/random.h"
#include <algorithm>
#include <cstddef>
#include <utility>

static bool Has(const std::vector<u32> & keys, u32 key) { return std::ranges::find(keys, key) != keys.end(); }

static void Shuffle(std::vector<u32> & keys) {
    for (usize i = keys.size(); i > 1; --i) std::swap(keys[i - 1], keys[RandomUnsigned() % i]);
}

void ObPicker::Update(const std::vector<u32> & listed) {
    const auto isGone = [&](u32 key) { return !Has(listed, key); };
    std::erase_if(m_new, isGone);
    m_cursor -= static_cast<usize>(std::count_if(
        m_seen.begin(), m_seen.begin() + static_cast<std::ptrdiff_t>(std::min(m_cursor, m_seen.size())),
        isGone));
    std::erase_if(m_seen, isGone);
    for (const u32 key : listed)
        if (!Has(m_new, key) && !Has(m_seen, key)) m_new.push_back(key);
    Shuffle(m_new);
}

bool ObPicker::IsWanted(u32 key) const { return key != m_current && !Has(m_excluded, key); }

u32 ObPicker::PickNext() {
    const auto next = std::ranges::find_if(m_new, [&](u32 key) { return !Has(m_excluded, key); });
    if (next == m_new.end()) return PickSeen();
    m_current = *next;
    std::swap(*next, m_new.back());
    m_new.pop_back();
    m_seen.push_back(m_current);
    m_cursor = m_seen.size() - 1;
    return m_current;
}

// Back to the first one; from there once more, in another order.
u32 ObPicker::PickSeen() {
    bool mayShuffle = m_seen.size() > 1 && m_cursor + 1 != m_seen.size();
    while (!m_seen.empty()) {
        if (m_cursor) {
            --m_cursor;
        } else if (std::exchange(mayShuffle, false)) {
            Shuffle(m_seen);
            m_cursor = m_seen.size() - 1;
        } else {
            break;
        }
        if (IsWanted(m_seen[m_cursor])) return m_current = m_seen[m_cursor];
    }
    // All others have gone, or are not wanted.
    return !m_seen.empty() && IsWanted(m_seen[0]) ? m_current = m_seen[0] : 0;
}
