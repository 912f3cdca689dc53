// constcolor.h - the colours of teams, guilds, items, hair and skin.
//
// Colours of teams, guilds and dyes are adjustments that are applied to red textures (GrTextureAdjustColor). Hair and
// skin have plain colours, which are multiplied with grey textures.
#pragma once
#include "engine/gr/tex/grtex2d.h"
#include "qv/const/const.h"

// --- teams ---

constexpr u32 TEAM_COUNT = 7;  // numbered from 1; the last one also represents all further teams

const GrColorAdjustment & ConstColorGetTeamShift(u32 team);
u32 ConstColorGetTeamColor(u32 team);       // ARGB
u32 ConstColorGetTeamColorLight(u32 team);  // for text

// --- guilds: a hue and a brightness ---

constexpr u32 COLOR_COUNT_GUILD = 16;
constexpr u32 COLOR_COUNT_GUILD_BRIGHTNESS = 16;

struct GuildColor {
    u32 color;
    u32 brightness;
};
constexpr u32 ConstColorGuildPack(const GuildColor & color) { return color.color << 4 | color.brightness; }
constexpr GuildColor ConstColorGuildUnpack(u32 packed) { return {packed >> 4 & 15, packed & 15}; }
GrColorAdjustment ConstColorGuildGetAdjust(const GuildColor & color);

// --- items ---

// A packed colour contains up to four dyes, with four bits each.
constexpr u32 ITEM_COLORS = 14;            // dye colours; 0: none
constexpr u32 ITEM_COLOR_NEUTRAL = 57400;  // of items without ITEM_DYEABLE

struct ConstItemColor {
    TextId nameText;
    f32 hue;  // degrees
    f32 saturation;
    f32 value;
};
const ConstItemColor & ConstItemColorGet(u32 color);
u32 ConstItemColorGetChoice(u32 index);  // the choices for new characters; 0 after the last one
bool ConstItemColorIsIdentity(u32 packed, u32 itemFlags);
GrColorAdjustment ConstItemColorGetShift(u32 packed, u32 itemFlags);

// For effects. hue: hundredths of a full circle; saturation and value: changes in percent.
GrColorAdjustment ConstColorGetDyeShift(i8 hue, i8 saturation, i8 value);

// --- hair and skin ---

constexpr u32 CONST_RACES = 3;

struct ConstBodyColor {
    u32 argb;
    bool isCommon;  // used for random appearances
};
struct ConstBodyColors {
    const ConstBodyColor * colors;
    u32 count;
};
ConstBodyColors ConstColorHairGetChoices(u32 race);
ConstBodyColors ConstColorSkinGetChoices(u32 race);
