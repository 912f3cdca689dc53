// pvplist.h - equipment for matches to choose from: pieces for one place of the body, or upgrades of one kind.
//
// The first entry stands for what is there: the piece that he wears, or no upgrade. What the account has not unlocked is
// shown too, and cannot be chosen.
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/constitem.h"

struct PvpListKind {  // createParam
    u32 kinds;        // of upgrades: PVP_PREFIX and so on
    bool isOfPieces;
};
void PvpListProc(const FrameMsg & msg);  // tells ListSelected: a row of the table, 0 is the first entry

constexpr u32 PVP_PAGES = 8;
u32 PvpPageGetSlot(u32 page);  // where its pieces are worn
bool PvpPageHasType(u32 page, u32 itemType);

struct PvpListFilter {
    u32 agent = 0;
    u32 page = 0;
    u32 itemType = ITEM_TYPES;  // that the upgrades go onto
    bool operator==(const PvpListFilter &) const = default;
};
void PvpListSetFilter(FrameId list, const PvpListFilter & filter);  // a new one forgets the choice
void PvpListSelect(FrameId list, u32 row);                          // the first entry, where there is no such
u32 PvpListGetSelected(FrameId list);
bool PvpListIsEmpty(FrameId list);
bool PvpListKeepsPiece(FrameId list);  // the first entry is what he wears
