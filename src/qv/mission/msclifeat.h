// msclifeat.h - boards of feats: who was best at something.
//
// A board has three lists. They are asked for, and arrive later (FeatListReady); what came within the last minute is not
// asked for again.
#pragma once
#include "qv/state/topictypes.h"
#include <string>
#include <vector>

constexpr u32 FEAT_BOARDS = 13;  // as a board: none
constexpr u32 FEAT_LISTS = 3;
constexpr u32 FEAT_NAME_CHARS = 32;
constexpr u32 MAX_FEAT_PARTICIPANTS = 8;

struct FeatEntry {
    u32 score;
    std::u16string name;
    std::vector<std::u16string> others;  // who took part; mostly none
    bool operator==(const FeatEntry &) const = default;
};

void MissionCliFeatRequest(u32 board, u32 list);
const FeatEntry * MissionCliFeatGetEntry(u32 board, u32 list, u32 rank);  // from 0; null: no more

// --- Events

struct FeatBoardOpened {
    u32 agent, board;
};
struct FeatListReady {
    u32 board, list;
};
