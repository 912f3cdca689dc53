// constskin.h - the pictures of the skin that every window and control wears: their files, sizes and cuts.
//
// The controls draw by these rows, and whoever paints the pictures paints by them, so that neither can miss the
// other. A new picture is a new row here.
//
// A picture is stretched in one of these ways:
//   WHOLE    all of it.
//   SLICED_THIRDS   its corners keep their size, a third of the picture each, one unit a texel.
//   SLICED_BORDERS  the same with corners of the size given.
//   CELLS    it is many pictures of one size, row by row from the top left, each drawn whole.
//   OWN      by coordinates of the one who draws it, who may use every texel.
#pragma once
#include "host/types.h"

enum class SkinCut : u8 {
    WHOLE,
    SLICED_THIRDS,
    SLICED_BORDERS,
    CELLS,
    OWN
};

struct SkinArt {
    u32 file;
    Coord2u dims;  // of the file, in texels
    SkinCut cut = SkinCut::WHOLE;
    Coord2u part = {};  // of one border (left and right, bottom and top), or of one cell
    u32 cells = 1;

    constexpr Coord2u CellDims() const { return cut == SkinCut::CELLS ? part : dims; }
};

constexpr SkinArt SkinWhole(u32 file, Coord2u dims) { return {file, dims}; }
constexpr SkinArt SkinCustom(u32 file, Coord2u dims) { return {file, dims, SkinCut::OWN}; }
constexpr SkinArt SkinSlicedThirds(u32 file, Coord2u dims) { return {file, dims, SkinCut::SLICED_THIRDS}; }
constexpr SkinArt SkinSlicedBorders(u32 file, Coord2u dims, Coord2u border) {
    return {file, dims, SkinCut::SLICED_BORDERS, border};
}
constexpr SkinArt SkinCells(u32 file, Coord2u dims, Coord2u cell, u32 cells) {
    return {file, dims, SkinCut::CELLS, cell, cells};
}

// --- windows. Their art is larger than they are, for the shadow and the rim.

struct SkinOverhang {
    f32 left, bottom, right, top;
};
constexpr SkinOverhang SKIN_WINDOW_OVERHANG = {3, 5, 3, 12};

constexpr SkinArt SKIN_WINDOW_NO_TITLE = SkinSlicedThirds(134710, {128, 32});  // without a title
constexpr SkinArt SKIN_WINDOW_TITLE = SkinSlicedThirds(134731, {128, 32});
constexpr SkinArt SKIN_PANEL_TITLE = SkinSlicedThirds(134732, {128, 32});
constexpr SkinArt SKIN_WINDOW_BODY = SkinSlicedThirds(134712, {128, 128});
constexpr SkinArt SKIN_WINDOW_BODY_GRIP = SkinSlicedThirds(134711, {128, 128});  // sized both ways
constexpr SkinArt SKIN_WINDOW_BODY_GRIP_WIDTH = SkinSlicedThirds(293020, {128, 128});
constexpr SkinArt SKIN_WINDOW_BODY_GRIP_HEIGHT = SkinSlicedThirds(293021, {128, 128});
constexpr SkinArt SKIN_WINDOW_BODY_TINTED = SkinSlicedThirds(158484, {128, 128});  // its middle is clear
constexpr SkinArt SKIN_BANNER = SkinSlicedThirds(164469, {512, 32});  // behind a line that heads a page

enum SkinClose : u32 {
    SKIN_CLOSE_NORMAL,
    SKIN_CLOSE_HOVERED,
    SKIN_CLOSE_PRESSED
};
constexpr SkinArt SKIN_CLOSE = SkinCells(134733, {64, 16}, {16, 16}, 3);

constexpr SkinArt SKIN_TIP = SkinSlicedThirds(143005, {32, 32});
constexpr SkinArt SKIN_TIP_TINTED = SkinSlicedThirds(284000, {32, 32});  // its middle is clear
constexpr SkinArt SKIN_HINT = SkinSlicedThirds(151817, {32, 32});
constexpr SkinArt SKIN_HINT_WARNING = SkinSlicedThirds(151819, {32, 32});
constexpr SkinArt SKIN_HINT_QUIET = SkinSlicedThirds(344369, {32, 32});
constexpr SkinArt SKIN_HINT_CLOSE = SkinCells(151818, {32, 16}, {16, 16}, 2);  // normal, hot
constexpr SkinArt SKIN_HINT_CLOSE_WARNING = SkinCells(151820, {32, 16}, {16, 16}, 2);

constexpr SkinArt SKIN_PANEL_WELL = SkinSlicedThirds(134698, {32, 32});
constexpr SkinArt SKIN_PANEL_RAISED = SkinSlicedThirds(134696, {32, 32});
constexpr SkinArt SKIN_PANEL_INPUT_METHOD =
    SkinSlicedThirds(134697, {32, 32});  // of the input method's windows
constexpr SkinArt SKIN_PANEL_PLAIN = SkinSlicedThirds(191395, {32, 32});
constexpr SkinArt SKIN_PANEL_RIM = SkinSlicedThirds(144524, {32, 32});   // over what it frames
constexpr SkinArt SKIN_PANEL_GLOW = SkinSlicedThirds(156340, {32, 32});  // added to what lies below
constexpr SkinArt SKIN_PANEL_FRAMED = SkinSlicedThirds(164437, {128, 128});

// --- buttons

constexpr SkinArt SKIN_BTN_UP = SkinSlicedThirds(134705, {32, 32});
constexpr SkinArt SKIN_BTN_DOWN = SkinSlicedThirds(134704, {32, 32});
constexpr SkinArt SKIN_BTN_DISABLED = SkinSlicedThirds(134703, {32, 32});
constexpr SkinArt SKIN_BTN_DEFAULT_UP = SkinSlicedThirds(134702, {32, 32});
constexpr SkinArt SKIN_BTN_DEFAULT_DOWN = SkinSlicedThirds(195338, {32, 32});
constexpr SkinArt SKIN_BTN_LIGHT_UP = SkinSlicedThirds(134709, {32, 32});
constexpr SkinArt SKIN_BTN_LIGHT_DOWN = SkinSlicedThirds(134708, {32, 32});
constexpr SkinArt SKIN_BTN_LIGHT_DISABLED = SkinSlicedThirds(134707, {32, 32});
constexpr SkinArt SKIN_HOVER = SkinWhole(134700, {32, 32});  // multiplies what lies below by twice itself

enum SkinCheck : u32 {
    SKIN_CHECK_OFF,
    SKIN_CHECK_OFF_PRESSED,
    SKIN_CHECK_ON,
    SKIN_CHECK_ON_PRESSED,
    SKIN_CHECK_ON_DISABLED,
    SKIN_CHECK_OFF_DISABLED,
};
constexpr SkinArt SKIN_CHECK = SkinCells(134699, {128, 32}, {21, 21}, 6);

enum SkinMark : u32 {
    SKIN_MARK_DOT,
    SKIN_MARK_TICK,
    SKIN_MARK_DASH,
    SKIN_MARK_CROSS
};
constexpr SkinArt SKIN_MARK = SkinCells(157942, {64, 64}, {32, 32}, 4);

enum SkinExpand : u32 {
    SKIN_EXPAND_CLOSED,
    SKIN_EXPAND_CLOSED_HOVERED,
    SKIN_EXPAND_OPEN,
    SKIN_EXPAND_OPEN_HOVERED
};
constexpr SkinArt SKIN_EXPAND = SkinCells(193142, {32, 32}, {16, 16}, 4);

enum SkinSwitch : u32 {
    SKIN_SWITCH_OFF,
    SKIN_SWITCH_ON,
    SKIN_SWITCH_DISABLED
};
constexpr SkinArt SKIN_SWITCH = SkinCells(151338, {64, 32}, {32, 16}, 3);

enum SkinCaption : u32 {  // the buttons of a game window without the desktop's frame
    SKIN_CAPTION_EXIT,
    SKIN_CAPTION_EXIT_PRESSED,
    SKIN_CAPTION_RESTORE,
    SKIN_CAPTION_RESTORE_PRESSED,
    SKIN_CAPTION_MINIMIZE,
    SKIN_CAPTION_MINIMIZE_PRESSED,
};
constexpr SkinArt SKIN_CAPTION = SkinCells(143762, {128, 32}, {21, 21}, 6);

// --- fields and lists

constexpr SkinArt SKIN_DROP_LIST = SkinSlicedThirds(134713, {128, 32});
constexpr SkinArt SKIN_DROP_LIST_OPEN = SkinSlicedThirds(134715, {128, 32});
constexpr SkinArt SKIN_DROP_LIST_DISABLED = SkinSlicedThirds(300838, {128, 32});
constexpr SkinArt SKIN_DROP_LIST_POPUP = SkinSlicedThirds(134714, {32, 32});
// Hangs below an edit box: no top rim.
constexpr SkinArt SKIN_COMPLETION_POPUP = SkinSlicedThirds(142998, {32, 32});

constexpr SkinArt SKIN_EDIT = SkinSlicedThirds(134716, {32, 16});
constexpr SkinArt SKIN_EDIT_FOCUS = SkinSlicedThirds(134717, {32, 16});

// How the input method writes. Each of the two Chinese ones has a cell for each of its modes.
enum SkinInput : u32 {
    SKIN_INPUT_LATIN,
    SKIN_INPUT_KOREAN,
    SKIN_INPUT_CHINESE_TRADITIONAL,
    SKIN_INPUT_CHINESE_SIMPLIFIED,
    SKIN_INPUT_JAPANESE,
    SKIN_INPUT_TRADITIONAL_MODE = 4,  // plus the mode, from 1
    SKIN_INPUT_SIMPLIFIED_MODE = 15,  // plus the mode, from 1
};
constexpr SkinArt SKIN_INPUT_METHOD = SkinCells(8959, {128, 128}, {17, 17}, 24);

constexpr SkinArt SKIN_ROW_HOVERED = SkinSlicedThirds(122679, {16, 16});
constexpr SkinArt SKIN_ROW_SELECTED = SkinSlicedThirds(122681, {16, 16});
constexpr SkinArt SKIN_ROW_HOVERED_SELECTED = SkinSlicedThirds(122683, {16, 16});

constexpr SkinArt SKIN_SLIDER = SkinSlicedThirds(134729, {32, 16});
constexpr SkinArt SKIN_SLIDER_DISABLED = SkinSlicedThirds(205451, {32, 16});
constexpr SkinArt SKIN_SLIDER_KNOB = SkinWhole(134730, {32, 32});
constexpr SkinArt SKIN_SLIDER_KNOB_DISABLED = SkinWhole(205452, {32, 32});

enum SkinArrow : u32 {
    SKIN_ARROW_BACK,
    SKIN_ARROW_FORWARD,
    SKIN_ARROW_BACK_PRESSED,
    SKIN_ARROW_FORWARD_PRESSED
};
constexpr SkinArt SKIN_SCROLL_ARROWS_VERTICAL = SkinCells(134723, {64, 16}, {16, 16}, 4);    // back is up
constexpr SkinArt SKIN_SCROLL_ARROWS_HORIZONTAL = SkinCells(134724, {64, 16}, {16, 16}, 4);  // back is left
constexpr SkinArt SKIN_SCROLL_TRACK_VERTICAL = SkinWhole(134725, {16, 16});
constexpr SkinArt SKIN_SCROLL_TRACK_HORIZONTAL = SkinWhole(134726, {16, 16});
constexpr SkinArt SKIN_SCROLL_THUMB_VERTICAL = SkinSlicedThirds(134727, {16, 16});
constexpr SkinArt SKIN_SCROLL_THUMB_HORIZONTAL = SkinSlicedThirds(134728, {16, 16});

constexpr SkinArt SKIN_TAB_SELECTED = SkinSlicedThirds(134721, {32, 32});
constexpr SkinArt SKIN_TAB = SkinSlicedThirds(134722, {32, 32});
constexpr SkinArt SKIN_PAGE = SkinSlicedThirds(134720, {32, 32});

// --- bars. The picture of a fill is full on its left and empty on its right. It is shifted along the bar; its first
// and last columns are stretched over what it leaves free.

struct SkinFill {
    u32 start;  // the column that lies where the bar starts, when it is empty
    u32 end;    // the column behind the bar's end, when it is full
};

constexpr u32 SKIN_ACTIONS = 4;
constexpr SkinFill SKIN_ACTION_FILL = {180, 186};  // a bright edge between the two
constexpr SkinArt SKIN_ACTION_BARS[SKIN_ACTIONS] = {
    SkinWhole(205419, {256, 16}),  // broken off
    SkinWhole(205420, {256, 16}),  // loading
    SkinWhole(205421, {256, 16}),  // done
    SkinWhole(205422, {256, 16}),  // running
};
constexpr SkinArt SKIN_ACTION_RIM = SkinSlicedBorders(205424, {32, 32}, {16, 16});
constexpr SkinArt SKIN_ACTION_FLASH_INTERRUPTED =
    SkinSlicedBorders(205423, {32, 32}, {16, 16});  // added, as the next
constexpr SkinArt SKIN_ACTION_FLASH_DONE = SkinSlicedBorders(205425, {32, 32}, {16, 16});

constexpr SkinFill SKIN_STAT_FILL = {5, 4};
enum SkinStat : u32 {
    SKIN_STAT_HEALTH_POISONED,
    SKIN_STAT_HEALTH_WITHERED,
    SKIN_STAT_DISABLED,
    SKIN_STAT_ENERGY,
    SKIN_STAT_EXPERIENCE,
    SKIN_STAT_HEALTH,
    SKIN_STAT_TITLE,
    SKIN_STAT_UNAVAILABLE,  // lies over another fill: clear where that is full
    SKIN_STAT_HEALTH_BLEEDING,
    SKIN_STAT_UNKNOWN,
    SKIN_STATS,
};
constexpr SkinArt SKIN_STAT_BARS[SKIN_STATS] = {
    SkinWhole(205426, {16, 16}), SkinWhole(205427, {16, 16}), SkinWhole(205428, {16, 16}),
    SkinWhole(205429, {16, 16}), SkinWhole(205430, {16, 16}), SkinWhole(205431, {16, 16}),
    SkinWhole(205432, {16, 16}), SkinWhole(205433, {16, 16}), SkinWhole(205434, {16, 16}),
    SkinWhole(205436, {16, 16}),
};
constexpr SkinArt SKIN_STAT_TEAM = SkinWhole(205435, {16, 16});  // turned into each team's colour
constexpr SkinArt SKIN_STAT_RIM_WIDE = SkinSlicedThirds(205437, {32, 32});
constexpr SkinArt SKIN_STAT_RIM = SkinSlicedThirds(205438, {16, 16});
constexpr SkinArt SKIN_STAT_HOVERED = SkinSlicedThirds(205439, {16, 16});
constexpr SkinArt SKIN_STAT_SELECTED = SkinSlicedThirds(205440, {16, 16});
constexpr SkinArt SKIN_STAT_HOVERED_SELECTED = SkinSlicedThirds(205441, {16, 16});

constexpr SkinFill SKIN_MISSION_FILL = {6, 5};
constexpr SkinArt SKIN_MISSION_BAR = SkinWhole(198581, {16, 16});  // white: coloured as it is drawn
constexpr SkinArt SKIN_MISSION_MARKER = SkinWhole(198582, {16, 16});
constexpr SkinArt SKIN_MISSION_RIM = SkinSlicedThirds(198583, {16, 16});  // white too

enum SkinRate : u32 {
    SKIN_RATE_LEFT,
    SKIN_RATE_RIGHT
};
constexpr SkinArt SKIN_RATE_ARROWS = SkinCells(31522, {32, 16}, {10, 16}, 2);

// --- lines and marks

constexpr SkinArt SKIN_LINE = SkinWhole(143760, {32, 4});         // its top row alone
constexpr SkinArt SKIN_LINE_STRONG = SkinWhole(329728, {32, 4});  // likewise
constexpr SkinArt SKIN_LINE_THICK = SkinSlicedBorders(294789, {32, 16}, {5, 0});
constexpr SkinArt SKIN_BULLET = SkinCells(108147, {32, 16}, {13, 13}, 2);  // done, open
constexpr SkinArt SKIN_TEXT_BULLET = SkinWhole(192402, {16, 16});
// Sparks above, a steady glow below; added.
constexpr SkinArt SKIN_ANIMATED_OUTLINE = SkinCustom(164397, {64, 32});
constexpr SkinArt SKIN_BOTTOM_BAR = SkinWhole(164426, {256, 64});
constexpr SkinArt SKIN_GLOW_BAND = SkinCustom(205455, {512, 128});

enum SkinMessage : u32 {
    SKIN_MESSAGE_NOTICE,
    SKIN_MESSAGE_QUESTION,
    SKIN_MESSAGE_WARNING
};
constexpr SkinArt SKIN_MESSAGE = SkinCells(144535, {256, 64}, {64, 64}, 3);

// --- icons

enum SkinSkillFrame : u32 {  // over the icon of a skill, which shows inside of them
    SKIN_SKILL_FRAME,
    SKIN_SKILL_FRAME_EMPTY,
    SKIN_SKILL_FRAME_ELITE,  // on top of the first
    SKIN_SKILL_OVERLAY_A,
    SKIN_SKILL_OVERLAY_B,
};
constexpr SkinArt SKIN_SKILL_FRAMES = SkinCells(104946, {256, 128}, {56, 56}, 5);
constexpr SkinArt SKIN_SKILL_LOCK = SkinCustom(122685, {64, 64});  // 56 of them
// Four for each sign: normal, hot, pressed, both.
constexpr SkinArt SKIN_START_MENU = SkinCells(143781, {256, 256}, {24, 24}, 72);
// Around a card: along it, and from outside to inside.
constexpr SkinArt SKIN_CARD_RIM = SkinCustom(2210000, {64, 32});
constexpr SkinArt SKIN_TABARD_CLOTH = SkinCustom(107270, {256, 128});  // lies over an emblem

// --- cursors, in the order of their numbers. Each texel is there or not.

struct SkinCursor {
    SkinArt art;
    Coord2u hotSpot;  // from the top left
};
constexpr SkinCursor SKIN_CURSORS[] = {
    {SkinCustom(8957, {32, 32}), {0, 0}},      // arrow
    {SkinCustom(134682, {32, 32}), {8, 0}},    // hand, over a link
    {SkinCustom(134688, {32, 32}), {16, 16}},  // sizes left and right
    {SkinCustom(134690, {32, 32}), {16, 16}},  // up and down
    {SkinCustom(134692, {32, 32}), {16, 16}},  // along the rising diagonal
    {SkinCustom(134694, {32, 32}), {16, 16}},  // along the falling one
};
constexpr SkinCursor SKIN_CURSOR_GRAB = {SkinCustom(134684, {32, 32}), {7, 14}};  // over what can be dragged
constexpr SkinArt SKIN_CURSOR_DROP = SkinCustom(9075, {32, 32});  // what is dragged can go here; over people
constexpr SkinArt SKIN_CURSOR_ATTACK = SkinCustom(9077, {32, 32});    // over an enemy
constexpr SkinArt SKIN_CURSOR_REFUSED = SkinCustom(89820, {32, 32});  // over the arrow: it cannot
