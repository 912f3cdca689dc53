#include "qv/ui/game/observe/obpicker.h"
#include "base/rtl/random.h"
#include <algorithm>
#include <cstddef>
#include <utility>

static bool Contains(const std::vector<u32> & keys, u32 game) {
    return std::ranges::find(keys, game) != keys.end();
}

static void Shuffle(std::vector<u32> & keys) {
    for (usize i = keys.size(); i > 1; --i) std::swap(keys[i - 1], keys[RandomUnsigned() % i]);
}

void ObPicker::UpdateListedGames(const std::vector<u32> & listedGames) {
    const auto isUnlisted = [&](u32 game) { return !Contains(listedGames, game); };
    std::erase_if(m_unwatchedGames, isUnlisted);
    m_repeatIndex -= static_cast<usize>(std::count_if(
        m_watchedGames.begin(),
        m_watchedGames.begin() + static_cast<std::ptrdiff_t>(std::min(m_repeatIndex, m_watchedGames.size())),
        isUnlisted));
    std::erase_if(m_watchedGames, isUnlisted);
    for (const u32 game : listedGames)
        if (!Contains(m_unwatchedGames, game) && !Contains(m_watchedGames, game))
            m_unwatchedGames.push_back(game);
    Shuffle(m_unwatchedGames);
}

bool ObPicker::CanPick(u32 game) const { return game != m_currentGame && !Contains(m_excludedGames, game); }

u32 ObPicker::PickNext() {
    const auto next =
        std::ranges::find_if(m_unwatchedGames, [&](u32 game) { return !Contains(m_excludedGames, game); });
    if (next == m_unwatchedGames.end()) return PickWatchedGame();
    m_currentGame = *next;
    std::swap(*next, m_unwatchedGames.back());
    m_unwatchedGames.pop_back();
    m_watchedGames.push_back(m_currentGame);
    m_repeatIndex = m_watchedGames.size() - 1;
    return m_currentGame;
}

// Goes back to the first match that was watched, then once more through all of them in a new order.
u32 ObPicker::PickWatchedGame() {
    bool canShuffle = m_watchedGames.size() > 1 && m_repeatIndex + 1 != m_watchedGames.size();
    while (!m_watchedGames.empty()) {
        if (m_repeatIndex) {
            --m_repeatIndex;
        } else if (std::exchange(canShuffle, false)) {
            Shuffle(m_watchedGames);
            m_repeatIndex = m_watchedGames.size() - 1;
        } else {
            break;
        }
        if (CanPick(m_watchedGames[m_repeatIndex])) return m_currentGame = m_watchedGames[m_repeatIndex];
    }
    // No other game is left.
    return !m_watchedGames.empty() && CanPick(m_watchedGames[0]) ? m_currentGame = m_watchedGames[0] : 0;
}
