// obpicker.h - chooses the next match for players who watch several in a row.
//
// Picks each listed match once, in random order. Then it repeats matches that the player has watched, latest first,
// but never the current one. Matches are identified by their keys; 0: none.
#pragma once
#include "host/types.h"
#include <vector>

class ObPicker {
public:
    void UpdateListedGames(const std::vector<u32> & listedGames);  // the keys of all available matches
    void ExcludeGames(std::vector<u32> keys) { m_excludedGames = std::move(keys); }  // never picks these
    u32 PickNext();

private:
    bool CanPick(u32 game) const;
    u32 PickWatchedGame();

    std::vector<u32> m_unwatchedGames;
    std::vector<u32> m_watchedGames;  // in the order in which they were picked
    std::vector<u32> m_excludedGames;
    usize m_repeatIndex = 0;  // index in m_watchedGames of the match that was repeated last
    u32 m_currentGame = 0;
};
