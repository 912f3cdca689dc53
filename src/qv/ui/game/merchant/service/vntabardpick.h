// vntabardpick.h - three parts of a guild's cape to choose: its colours, its emblem, its pattern.
//
// Each gets the present tabard, or null, and writes its part into one. None notifies but for the player's own
// changes.
#pragma once
#include "engine/frame/frame.h"
#include "qv/guild/gldcli.h"

void VnTabardColorProc(const FrameMsg & msg);  // createParam of all: a const GuildTabard *, or null
void VnTabardEmblemProc(const FrameMsg & msg);
void VnTabardPatternProc(const FrameMsg & msg);

struct VnTabardChanged {};  // told by all three

void VnTabardShuffle(FrameId picker);
void VnTabardGet(FrameId picker, GuildTabard * tabard);

// A button with an arrow. Class flags: which; none: to the left.
constexpr u32 VN_ARROW_FAR_LEFT = 0x1;
constexpr u32 VN_ARROW_RIGHT = 0x2;
constexpr u32 VN_ARROW_FAR_RIGHT = 0x4;
constexpr u32 VN_ARROW_ZOOM = 0x8;
void VnArrowBtnProc(const FrameMsg & msg);
