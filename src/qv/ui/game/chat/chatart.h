// chatart.h - the art of the chat window. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

constexpr SkinArt CHAT_ART_STATE = SkinCells(143014, {64, 64}, {40, 32}, 2);  // window closed, open
