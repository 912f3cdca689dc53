/*
 * Stores the display flags last received: a request only sends the masked bits, and the stored
 * flags change when a message brings new ones.
 */
#include "qv/char/chclidisplay.h"
#include "qv/state/msg/chclidisplay.h"
#include "qv/state/topic.h"

namespace {
struct DisplayState {
    static constexpr Topic TOPIC = TOPIC_CHCLIDISPLAY;
    // DisplayBits(4, 1) is 1 << 8, so this starts at 255: both bits set for each of the four
    // pieces.
    u32 flags = DisplayBits(DISPLAY_PIECES, 1) - 1;
};
}  // namespace

static void OnDisplayFlags(const DisplayFlagsMsg & message) {
    u32 & flags = TopicState<DisplayState>().flags;  // which pieces of armour are shown, and where
    const u32 changedFlags = flags ^ message.flags;
    flags = message.flags;
    if (changedFlags) FrameBroadcast(DisplayFlagsChanged{changedFlags, flags});
}
static constexpr MsgDef SENT[] = {MsgSent<DisplaySetFlags>()};
static constexpr MsgDef RECEIVED[] = {MsgReceived<OnDisplayFlags>()};
const TopicMessages CHCLIDISPLAY_MESSAGES = {SENT, RECEIVED};

u32 CharCliGetDisplayFlags() { return TopicState<DisplayState>().flags; }
bool CharCliSetDisplayFlags(u32 flags, u32 mask) {
    return TopicSend(DisplaySetFlags{.flags = flags & mask, .mask = mask});
}
