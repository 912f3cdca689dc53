// PvP equipment: the pieces that are equipped, and requests for new ones.
#pragma once
#include "net/msg/msgrecord.h"
#include "qv/state/topics.h"

struct PvpPiece {
    u8 slot;
    u8 dye;
    u16 pvpItem;     // 0: no PvP item
    u16 unlocks[3];  // 0: none
    u16 reserved[3];
    bool operator==(const PvpPiece &) const = default;
};
static_assert(sizeof(PvpPiece) == 16);

struct PvpEquipmentMsg {
    static constexpr u32 MAX_PIECES = 7;
    MSG_ID(TopicMsgId(TOPIC_ITCLIPVP, 0));
    MSG_U32(inventory);
    MSG_ARRAY(PvpPiece, pieces, MAX_PIECES);
};
struct PvpEquipmentRequest {
    MSG_ID(TopicMsgId(TOPIC_ITCLIPVP, 0));
    MSG_U32(inventory);
};
struct PvpCreateItem {
    MSG_ID(TopicMsgId(TOPIC_ITCLIPVP, 1));
    MSG_U32(inventory);
    MSG_U8(slot);
    MSG_U8(mode);
    MSG_U16(pvpItem);
    MSG_U8(dye);
    MSG_ARRAY(u32, unlocks, 3);
};
