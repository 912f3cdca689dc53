// msclifeat.h - leaderboards of feats.
//
// A board has three lists. They are sent on request (FeatListReady). Lists that are less than a minute old are not
// requested again.
#pragma once
#include "qv/state/topictypes.h"
#include <string>
#include <vector>

constexpr u32 FEAT_BOARDS = 13;  // this value as a board: none
constexpr u32 FEAT_LISTS = 3;
constexpr u32 FEAT_NAME_CHARS = 32;
constexpr u32 MAX_FEAT_PARTICIPANTS = 8;

struct FeatEntry {
    u32 score;
    std::u16string name;
    std::vector<std::u16string> otherPlayers;  // other participants; usually none
    bool operator==(const FeatEntry &) const = default;
};

void MissionCliFeatRequest(u32 board, u32 list);
const FeatEntry * MissionCliFeatGetEntry(u32 board, u32 list, u32 rank);  // rank from 0; null: no more

// --- events ---

struct FeatBoardOpened {
    u32 agent, board;
};
struct FeatListReady {
    u32 board, list;
};
