// constskin.h - images of the skin for all windows and controls: files, sizes and slicing.
//
// The controls use this table to draw the images, and the content builder to create them, so both always match. Add
// new images here.
//
// Images are drawn in one of these ways:
//   STRETCHED       complete, stretched to the control
//   SLICED_THIRDS   nine slices of equal size; the corners keep their size, one unit per texel
//   SLICED_BORDERS  nine slices with borders of a given size
//   CELLS           a grid of images of the same size, row by row from the top left
//   CUSTOM          by the texture coordinates of the control, which may use every texel
#pragma once
#include "host/types.h"

enum class SkinCut : u8 {
    STRETCHED,
    SLICED_THIRDS,
    SLICED_BORDERS,
    CELLS,
    CUSTOM
};

struct SkinArt {
    u32 file;
    Coord2u dims;  // in texels
    SkinCut cut = SkinCut::STRETCHED;
    Coord2u partDims = {};  // size of a border (left and right, bottom and top), or of a cell
    u32 cells = 1;

    constexpr Coord2u CellDims() const { return cut == SkinCut::CELLS ? partDims : dims; }
};

constexpr SkinArt SkinStretched(u32 file, Coord2u dims) { return {file, dims}; }
constexpr SkinArt SkinCustom(u32 file, Coord2u dims) { return {file, dims, SkinCut::CUSTOM}; }
constexpr SkinArt SkinSlicedThirds(u32 file, Coord2u dims) { return {file, dims, SkinCut::SLICED_THIRDS}; }
constexpr SkinArt SkinSlicedBorders(u32 file, Coord2u dims, Coord2u border) {
    return {file, dims, SkinCut::SLICED_BORDERS, border};
}
constexpr SkinArt SkinCells(u32 file, Coord2u dims, Coord2u cell, u32 cells) {
    return {file, dims, SkinCut::CELLS, cell, cells};
}

// --- windows. Images are larger than the window, because they include shadow and rim ---

struct SkinOverhang {
    f32 left, bottom, right, top;
};
constexpr SkinOverhang SKIN_WINDOW_OVERHANG = {3, 5, 3, 12};

constexpr SkinArt SKIN_WINDOW_NO_TITLE = SkinSlicedThirds(134710, {128, 32});  // without a title bar
constexpr SkinArt SKIN_WINDOW_TITLE = SkinSlicedThirds(134731, {128, 32});
constexpr SkinArt SKIN_PANEL_TITLE = SkinSlicedThirds(134732, {128, 32});
constexpr SkinArt SKIN_WINDOW_BODY = SkinSlicedThirds(134712, {128, 128});
// Resizable in both directions.
constexpr SkinArt SKIN_WINDOW_BODY_GRIP = SkinSlicedThirds(134711, {128, 128});
constexpr SkinArt SKIN_WINDOW_BODY_GRIP_WIDTH = SkinSlicedThirds(293020, {128, 128});
constexpr SkinArt SKIN_WINDOW_BODY_GRIP_HEIGHT = SkinSlicedThirds(293021, {128, 128});
// The middle is transparent.
constexpr SkinArt SKIN_WINDOW_BODY_TINTED = SkinSlicedThirds(158484, {128, 128});
constexpr SkinArt SKIN_BANNER = SkinSlicedThirds(164469, {512, 32});  // behind the heading of a page

enum SkinClose : u32 {
    SKIN_CLOSE_NORMAL,
    SKIN_CLOSE_HOVERED,
    SKIN_CLOSE_PRESSED
};
constexpr SkinArt SKIN_CLOSE = SkinCells(134733, {64, 16}, {16, 16}, 3);

constexpr SkinArt SKIN_TIP = SkinSlicedThirds(143005, {32, 32});
constexpr SkinArt SKIN_TIP_TINTED = SkinSlicedThirds(284000, {32, 32});  // the middle is translucent
constexpr SkinArt SKIN_HINT = SkinSlicedThirds(151817, {32, 32});
constexpr SkinArt SKIN_HINT_WARNING = SkinSlicedThirds(151819, {32, 32});
constexpr SkinArt SKIN_HINT_MINOR = SkinSlicedThirds(344369, {32, 32});
constexpr SkinArt SKIN_HINT_CLOSE = SkinCells(151818, {32, 16}, {16, 16}, 2);  // normal, hovered
constexpr SkinArt SKIN_HINT_CLOSE_WARNING = SkinCells(151820, {32, 16}, {16, 16}, 2);

constexpr SkinArt SKIN_PANEL_SUNKEN = SkinSlicedThirds(134698, {32, 32});
constexpr SkinArt SKIN_PANEL_RAISED = SkinSlicedThirds(134696, {32, 32});
constexpr SkinArt SKIN_PANEL_INPUT_METHOD = SkinSlicedThirds(134697, {32, 32});
constexpr SkinArt SKIN_PANEL_PLAIN = SkinSlicedThirds(191395, {32, 32});
constexpr SkinArt SKIN_PANEL_RIM = SkinSlicedThirds(144524, {32, 32});   // drawn over its content
constexpr SkinArt SKIN_PANEL_GLOW = SkinSlicedThirds(156340, {32, 32});  // drawn additively
constexpr SkinArt SKIN_PANEL_FRAMED = SkinSlicedThirds(164437, {128, 128});

// --- buttons ---

constexpr SkinArt SKIN_BTN_UP = SkinSlicedThirds(134705, {32, 32});
constexpr SkinArt SKIN_BTN_DOWN = SkinSlicedThirds(134704, {32, 32});
constexpr SkinArt SKIN_BTN_DISABLED = SkinSlicedThirds(134703, {32, 32});
constexpr SkinArt SKIN_BTN_DEFAULT_UP = SkinSlicedThirds(134702, {32, 32});
constexpr SkinArt SKIN_BTN_DEFAULT_DOWN = SkinSlicedThirds(195338, {32, 32});
constexpr SkinArt SKIN_BTN_LIGHT_UP = SkinSlicedThirds(134709, {32, 32});
constexpr SkinArt SKIN_BTN_LIGHT_DOWN = SkinSlicedThirds(134708, {32, 32});
constexpr SkinArt SKIN_BTN_LIGHT_DISABLED = SkinSlicedThirds(134707, {32, 32});
constexpr SkinArt SKIN_HOVER = SkinStretched(134700, {32, 32});  // drawn with a modulate-2x blend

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

enum SkinCaption : u32 {  // title bar buttons, for windows without the desktop's frame
    SKIN_CAPTION_EXIT,
    SKIN_CAPTION_EXIT_PRESSED,
    SKIN_CAPTION_RESTORE,
    SKIN_CAPTION_RESTORE_PRESSED,
    SKIN_CAPTION_MINIMIZE,
    SKIN_CAPTION_MINIMIZE_PRESSED,
};
constexpr SkinArt SKIN_CAPTION = SkinCells(143762, {128, 32}, {21, 21}, 6);

// --- text fields and lists ---

constexpr SkinArt SKIN_DROP_LIST = SkinSlicedThirds(134713, {128, 32});
constexpr SkinArt SKIN_DROP_LIST_OPEN = SkinSlicedThirds(134715, {128, 32});
constexpr SkinArt SKIN_DROP_LIST_DISABLED = SkinSlicedThirds(300838, {128, 32});
constexpr SkinArt SKIN_DROP_LIST_POPUP = SkinSlicedThirds(134714, {32, 32});
// Without an upper rim, because it is attached to the bottom of a text field.
constexpr SkinArt SKIN_COMPLETION_POPUP = SkinSlicedThirds(142998, {32, 32});

constexpr SkinArt SKIN_EDIT = SkinSlicedThirds(134716, {32, 16});
constexpr SkinArt SKIN_EDIT_FOCUS = SkinSlicedThirds(134717, {32, 16});

// The state of the input method. Both Chinese input methods have several modes, with one cell each.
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
constexpr SkinArt SKIN_SLIDER_THUMB = SkinStretched(134730, {32, 32});
constexpr SkinArt SKIN_SLIDER_THUMB_DISABLED = SkinStretched(205452, {32, 32});

enum SkinArrow : u32 {
    SKIN_ARROW_BACK,
    SKIN_ARROW_FORWARD,
    SKIN_ARROW_BACK_PRESSED,
    SKIN_ARROW_FORWARD_PRESSED
};
constexpr SkinArt SKIN_SCROLL_ARROWS_VERTICAL = SkinCells(134723, {64, 16}, {16, 16}, 4);    // back is up
constexpr SkinArt SKIN_SCROLL_ARROWS_HORIZONTAL = SkinCells(134724, {64, 16}, {16, 16}, 4);  // back is left
constexpr SkinArt SKIN_SCROLL_TRACK_VERTICAL = SkinStretched(134725, {16, 16});
constexpr SkinArt SKIN_SCROLL_TRACK_HORIZONTAL = SkinStretched(134726, {16, 16});
constexpr SkinArt SKIN_SCROLL_THUMB_VERTICAL = SkinSlicedThirds(134727, {16, 16});
constexpr SkinArt SKIN_SCROLL_THUMB_HORIZONTAL = SkinSlicedThirds(134728, {16, 16});

constexpr SkinArt SKIN_TAB_SELECTED = SkinSlicedThirds(134721, {32, 32});
constexpr SkinArt SKIN_TAB = SkinSlicedThirds(134722, {32, 32});
constexpr SkinArt SKIN_PAGE = SkinSlicedThirds(134720, {32, 32});

// --- bars. The image of a fill is full on its left and empty on its right. It is shifted along the bar, and its
// first and last columns are stretched over the remaining space ---

struct SkinFill {
    u32 startColumn;  // the column at the start of an empty bar
    u32 endColumn;    // the column after the end of a full bar
};

constexpr u32 SKIN_ACTIONS = 4;
constexpr SkinFill SKIN_ACTION_FILL = {180, 186};  // a bright edge between both parts
constexpr SkinArt SKIN_ACTION_BARS[SKIN_ACTIONS] = {
    SkinStretched(205419, {256, 16}),  // interrupted
    SkinStretched(205420, {256, 16}),  // charging
    SkinStretched(205421, {256, 16}),  // completed
    SkinStretched(205422, {256, 16}),  // active
};
constexpr SkinArt SKIN_ACTION_RIM = SkinSlicedBorders(205424, {32, 32}, {16, 16});
// Both flashes are drawn additively.
constexpr SkinArt SKIN_ACTION_FLASH_INTERRUPTED = SkinSlicedBorders(205423, {32, 32}, {16, 16});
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
    SKIN_STAT_UNAVAILABLE,  // drawn over another fill; transparent in its full part
    SKIN_STAT_HEALTH_BLEEDING,
    SKIN_STAT_UNKNOWN,
    SKIN_STATS,
};
constexpr SkinArt SKIN_STAT_BARS[SKIN_STATS] = {
    SkinStretched(205426, {16, 16}), SkinStretched(205427, {16, 16}), SkinStretched(205428, {16, 16}),
    SkinStretched(205429, {16, 16}), SkinStretched(205430, {16, 16}), SkinStretched(205431, {16, 16}),
    SkinStretched(205432, {16, 16}), SkinStretched(205433, {16, 16}), SkinStretched(205434, {16, 16}),
    SkinStretched(205436, {16, 16}),
};
constexpr SkinArt SKIN_STAT_TEAM = SkinStretched(205435, {16, 16});  // adjusted to each team's colour
constexpr SkinArt SKIN_STAT_RIM_WIDE = SkinSlicedThirds(205437, {32, 32});
constexpr SkinArt SKIN_STAT_RIM = SkinSlicedThirds(205438, {16, 16});
constexpr SkinArt SKIN_STAT_HOVERED = SkinSlicedThirds(205439, {16, 16});
constexpr SkinArt SKIN_STAT_SELECTED = SkinSlicedThirds(205440, {16, 16});
constexpr SkinArt SKIN_STAT_HOVERED_SELECTED = SkinSlicedThirds(205441, {16, 16});

constexpr SkinFill SKIN_MISSION_FILL = {6, 5};
constexpr SkinArt SKIN_MISSION_BAR = SkinStretched(198581, {16, 16});  // white; coloured when drawn
constexpr SkinArt SKIN_MISSION_MARKER = SkinStretched(198582, {16, 16});
constexpr SkinArt SKIN_MISSION_RIM = SkinSlicedThirds(198583, {16, 16});  // white; coloured when drawn

enum SkinRate : u32 {
    SKIN_RATE_LEFT,
    SKIN_RATE_RIGHT
};
constexpr SkinArt SKIN_RATE_ARROWS = SkinCells(31522, {32, 16}, {10, 16}, 2);

// --- lines and symbols ---

constexpr SkinArt SKIN_LINE = SkinStretched(143760, {32, 4});         // uses only the top row
constexpr SkinArt SKIN_LINE_STRONG = SkinStretched(329728, {32, 4});  // uses only the top row
constexpr SkinArt SKIN_LINE_THICK = SkinSlicedBorders(294789, {32, 16}, {5, 0});
constexpr SkinArt SKIN_BULLET = SkinCells(108147, {32, 16}, {13, 13}, 2);  // completed, open
constexpr SkinArt SKIN_TEXT_BULLET = SkinStretched(192402, {16, 16});
// Sparks in the upper half, a steady glow in the lower one; drawn additively.
constexpr SkinArt SKIN_ANIMATED_OUTLINE = SkinCustom(164397, {64, 32});
constexpr SkinArt SKIN_BOTTOM_BAR = SkinStretched(164426, {256, 64});
constexpr SkinArt SKIN_GLOW_BAND = SkinCustom(205455, {512, 128});

enum SkinMessage : u32 {
    SKIN_MESSAGE_NOTICE,
    SKIN_MESSAGE_QUESTION,
    SKIN_MESSAGE_WARNING
};
constexpr SkinArt SKIN_MESSAGE = SkinCells(144535, {256, 64}, {64, 64}, 3);

// --- icons ---

enum SkinSkillFrame : u32 {  // drawn over skill icons, which are visible inside
    SKIN_SKILL_FRAME,
    SKIN_SKILL_FRAME_EMPTY,
    SKIN_SKILL_FRAME_ELITE,  // drawn over SKIN_SKILL_FRAME
    SKIN_SKILL_OVERLAY_A,
    SKIN_SKILL_OVERLAY_B,
};
constexpr SkinArt SKIN_SKILL_FRAMES = SkinCells(104946, {256, 128}, {56, 56}, 5);
constexpr SkinArt SKIN_SKILL_LOCK = SkinCustom(122685, {64, 64});  // uses 56 x 56 texels
// Four cells per icon: normal, hovered, pressed, hovered and pressed.
constexpr SkinArt SKIN_START_MENU = SkinCells(143781, {256, 256}, {24, 24}, 72);
// The rim of a card. Texture coordinates: along the rim, and from outside to inside.
constexpr SkinArt SKIN_CARD_RIM = SkinCustom(2210000, {64, 32});
constexpr SkinArt SKIN_TABARD_CLOTH = SkinCustom(107270, {256, 128});  // drawn over an emblem

// --- cursors, in the order of their numbers. Their texels are either opaque or transparent ---

struct SkinCursor {
    SkinArt art;      // from the top left corner
    Coord2u hotSpot;  // from the top left
};
constexpr SkinCursor SKIN_CURSORS[] = {
    {SkinCustom(8957, {32, 32}), {0, 0}},      // arrow
    {SkinCustom(134682, {32, 32}), {8, 0}},    // over links
    {SkinCustom(134688, {32, 32}), {16, 16}},  // resizes horizontally
    {SkinCustom(134690, {32, 32}), {16, 16}},  // resizes vertically
    {SkinCustom(134692, {32, 32}), {16, 16}},  // resizes along the rising diagonal
    {SkinCustom(134694, {32, 32}), {16, 16}},  // resizes along the falling diagonal
};
constexpr SkinCursor SKIN_CURSOR_GRAB = {SkinCustom(134684, {32, 32}), {7, 14}};  // over draggable items
// The dragged item can be dropped here; also over characters.
constexpr SkinArt SKIN_CURSOR_DROP = SkinCustom(9075, {32, 32});
constexpr SkinArt SKIN_CURSOR_ATTACK = SkinCustom(9077, {32, 32});    // over foes
constexpr SkinArt SKIN_CURSOR_REFUSED = SkinCustom(89820, {32, 32});  // drawn over the arrow: not possible
