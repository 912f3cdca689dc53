// gmchat.h - the chat window, as others use it: what was said, and the line in which the player writes.
//
// It is closed, open, or open until the line is sent; which one it was stays over travels.
#pragma once
#include "engine/frame/frame.h"
#include "qv/comm/comm.h"

void GmChatProc(const FrameMsg & msg);  // no createParam

struct GmChatClose {
    static constexpr u32 ID = 70;
};
struct GmChatFocus {  // the player writes now
    static constexpr u32 ID = 71;
};
struct GmChatIsClosed {
    static constexpr u32 ID = 72;
    bool answer = true;
};
struct GmChatOpen {
    static constexpr u32 ID = 73;
};
struct GmChatOpenForOne {  // until a line is sent
    static constexpr u32 ID = 74;
};
struct GmChatWhisper {  // null: to nobody yet
    static constexpr u32 ID = 75;
    const char16_t * name;
};

// While the player holds the key for it, a click calls the target to his team. Never for observers.
bool GmChatIsCallKeyDown();

u32 GmChatGetChannelColor(ChatChannel channel);  // ARGB
u32 GmChatGetChannelNameColor(ChatChannel channel);
