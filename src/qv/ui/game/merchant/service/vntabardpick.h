// vntabardpick.h - controls to design a guild's cape: colours, emblem, pattern.
#pragma once
#include "engine/frame/frame.h"
#include "qv/guild/gldcli.h"

// createParam of each: const GuildTabard *, or null for defaults.
void VnTabardColorProc(const FrameMsg & msg);
void VnTabardEmblemProc(const FrameMsg & msg);
void VnTabardPatternProc(const FrameMsg & msg);

struct VnTabardChanged {};  // notification of all three, only for the player's changes

void VnTabardShuffle(FrameId picker);
void VnTabardReadChoice(FrameId picker, GuildTabard * tabard);  // writes only what this control edits

// A button with an arrow. Class flags: its direction; 0: left.
constexpr u32 VN_ARROW_FAR_LEFT = 0x1;
constexpr u32 VN_ARROW_RIGHT = 0x2;
constexpr u32 VN_ARROW_FAR_RIGHT = 0x4;
constexpr u32 VN_ARROW_ZOOM = 0x8;
void VnArrowBtnProc(const FrameMsg & msg);
