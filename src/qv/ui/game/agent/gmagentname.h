// gmagentname.h - who an agent is, in one line: his professions and level, then his name.
//
// It follows an agent or a player by itself, or shows what it is told.
#pragma once
#include "engine/frame/frame.h"
#include "engine/text/text.h"
#include "qv/state/topictypes.h"

// Styles.
constexpr u32 GM_AGENT_NAME_NO_LEVEL = FRAME_STYLE_EX;
constexpr u32 GM_AGENT_NAME_NO_NAME = FRAME_STYLE_EX << 1;
constexpr u32 GM_AGENT_NAME_PALE = FRAME_STYLE_EX << 2;
constexpr u32 GM_AGENT_NAME_CHARACTER = FRAME_STYLE_EX << 3;  // it is one, though nobody sees him

void GmAgentNameProc(const FrameMsg & msg);  // no createParam

struct GmAgentNameSetAgent {  // 0: nobody
    static constexpr u32 ID = 70;
    u32 agent;
};
struct GmAgentNameSetColor {  // ARGB
    static constexpr u32 ID = 71;
    u32 color;
};
struct GmAgentNameEnable {  // else it keeps what it shows
    static constexpr u32 ID = 72;
    bool isEnabled;
};
struct GmAgentNameSetTextFlags {  // GR_FONT_...
    static constexpr u32 ID = 73;
    u32 fontFlags;
};
struct GmAgentNameSetPlayer {
    static constexpr u32 ID = 74;
    PlayerId player;
};
struct GmAgentNameSetName {
    static constexpr u32 ID = 75;
    const CodedChar * name;
};
struct GmAgentNameSetProfessions {
    static constexpr u32 ID = 76;
    u32 primary;
    u32 secondary;
    u32 level;
};

constexpr u32 GM_NO_LEVEL = ~0u;
const CodedChar * GmAgentProfessionText(u32 primary, u32 secondary, u32 level);  // "W/P12"
const CodedChar * GmAgentGetProfessionText(u32 agent, bool withLevel);
