// guildart.h - pictures of the guild window. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt GUILD_ART_MENU = SkinCells(2211100, {64, 32}, {24, 24}, 2);  // of a member: closed, open
