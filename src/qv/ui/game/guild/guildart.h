// guildart.h - images of the guild window, also used by the content builder.
#pragma once
#include "qv/const/constskin.h"

// menu of a member: closed, open
constexpr SkinArt GUILD_ART_MENU = SkinCells(2211100, {64, 32}, {24, 24}, 2);
