// constcolor.h - the colours that people, their things, teams and guilds are told apart by.
//
// Colours of teams, guilds and dyes are adjustments: what makes red art theirs (GrTextureAdjustColor). Hair and skin
// are plain colours, by which the grey art of bodies is multiplied.
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/const.h"

// --- teams

constexpr u32 CONST_TEAMS = 7;  // numbered from 1; the last one stands for all others

const GrColorAdjustment & ConstColorGetTeamShift(u32 team);
u32 ConstColorGetTeamColor(u32 team);       // ARGB
u32 ConstColorGetTeamColorLight(u32 team);  // for text

// --- guilds: a hue, and how bright it is

constexpr u32 COLOR_COUNT_GUILD = 16;
constexpr u32 COLOR_COUNT_GUILD_BRIGHTNESS = 16;

struct GuildColor {
    u32 color;
    u32 brightness;
};
constexpr u32 ConstColorGuildPack(const GuildColor & color) { return color.color << 4 | color.brightness; }
constexpr GuildColor ConstColorGuildUnpack(u32 packed) { return {packed >> 4 & 15, packed & 15}; }
GrColorAdjustment ConstColorGuildGetAdjust(const GuildColor & color);

// --- things

constexpr u32 ITEM_COLORS = 14;                // of dyes; 0: none
constexpr u32 ITEM_COLOR_NEUTRAL = 57400;      // of things that take no dye
constexpr u32 ITEM_FLAG_DYEABLE = 0x20000000;  // then a packed colour is up to four dyes, four bits each

struct ConstItemColor {
    TextId nameText;
    f32 hue;  // degrees
    f32 saturation;
    f32 value;
};
const ConstItemColor & ConstItemColorGet(u32 color);
u32 ConstItemColorGetChoice(u32 index);  // what a new character chooses from; 0 behind the last
bool ConstItemColorIsIdentity(u32 packed, u32 itemFlags);
GrColorAdjustment ConstItemColorGetShift(u32 packed, u32 itemFlags);

// Of effects: a hundredth of the full circle, and changes in percent.
GrColorAdjustment ConstColorGetDyeShift(i8 hue, i8 saturation, i8 value);

// --- people

constexpr u32 CONST_RACES = 3;

struct ConstBodyColor {
    u32 argb;
    bool isCommon;  // random appearances use it
};
struct ConstBodyColors {
    const ConstBodyColor * colors;
    u32 count;
};
ConstBodyColors ConstColorHairGetChoices(u32 race);
ConstBodyColors ConstColorSkinGetChoices(u32 race);
