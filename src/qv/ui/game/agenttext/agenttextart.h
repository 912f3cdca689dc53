// agenttextart.h - the art of texts over agents. Also used by the content builder (sandbox/content).
#pragma once
#include "qv/const/constskin.h"

// A rounded box with a tail below its centre. In texels: the border is 4 wide, the tail 8 wide and 10 high.
constexpr SkinArt AT_ART_BUBBLE = SkinCustom(144538, {64, 64});

constexpr SkinArt AT_ART_MARKER = SkinStretched(379423, {32, 32});        // beside the names of marked agents
constexpr SkinArt AT_ART_PARTY = SkinCells(9125, {16, 16}, {16, 16}, 1);  // beside the size of a party

enum AtDigit : u32 {  // cells: 0 to 9, then these
    AT_DIGIT_MINUS = 10,
    AT_DIGIT_PLUS,
    AT_DIGITS,
};
constexpr SkinArt AtDigits(u32 file) { return SkinCells(file, {128, 128}, {32, 32}, AT_DIGITS); }
constexpr SkinArt AT_ART_HEALED = AtDigits(265565), AT_ART_GAINED = AtDigits(265566),
                  AT_ART_DAMAGE_BY_FOE = AtDigits(265567), AT_ART_DAMAGE = AtDigits(265568),
                  AT_ART_PLAIN = AtDigits(265569);
