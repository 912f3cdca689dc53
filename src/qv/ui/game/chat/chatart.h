// chatart.h - the chat window's pictures. Who paints them reads these rows too.
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt CHAT_ART_STATE = SkinCells(143014, {64, 64}, {40, 32}, 2);  // closed, open
