// Text styles, line breaking and text layout.
//
// Lines break at spaces and line feeds, and between Chinese, Japanese and Korean characters, except where a character
// must not begin or end a line. Lines are aligned to pixels.
#include "base/rtl/str.h"
#include "engine/frame/frameint.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <cmath>

// An alpha of 0 in FrameText means that no colour is set, and GetFormat then takes the colour of
// the style. That is why a style must have an alpha other than 0.
static constexpr u32 ALPHA_MASK = 0xFF000000;

// --- styles -------------------------------------------------------------------------------------------

static std::vector<FrameTextStyle> s_styles;

// Styles can be registered in any order. Numbers that are skipped hold default styles until they
// are registered, and registering a number again replaces its style.
void FrameTextStyleRegister(u32 style, const FrameTextStyle & data) {
    constexpr u32 MAX_STYLES = 1024;
    if (!VERIFY(style < MAX_STYLES) || !VERIFY(data.color & ALPHA_MASK)) return;
    if (style >= s_styles.size()) s_styles.resize(style + 1);
    s_styles[style] = data;
}

// Ignores case and returns the first match. Skipped numbers have no tag and are passed over.
u32 FrameTextStyleFind(const char16_t * tag) {
    if (!VERIFY(tag)) return FRAME_TEXT_STYLE_DEFAULT;
    const auto match = std::find_if(s_styles.begin(), s_styles.end(), [tag](const FrameTextStyle & style) {
        return style.tag && !StrCmpI(style.tag, tag);
    });
    return match == s_styles.end() ? FRAME_TEXT_STYLE_DEFAULT : static_cast<u32>(match - s_styles.begin());
}

// A number beyond the end gives the last style: with 5 styles, 9 gives style 4. The reference
// points into the vector, so do not keep it across FrameTextStyleRegister, which may move the
// elements.
const FrameTextStyle & FrameTextStyleGet(u32 style) {
    static const FrameTextStyle s_plain;
    return s_styles.empty() ? s_plain : s_styles[std::min<usize>(style, s_styles.size() - 1)];
}

f32 FrameTextStyleGetFontHeight(u32 style) {
    // The default stands for the style of a frame, and no frame is known here. FrameGetFontHeight
    // looks it up first.
    if (!VERIFY(style != FRAME_TEXT_STYLE_DEFAULT)) return 0;
    return FrameFontGet(FrameTextStyleGet(style).font).height;
}

f32 FrameGetFontHeight(FrameId id) {
    const Frame * frame = FrameFromId(id);
    return frame ? FrameTextStyleGetFontHeight(frame->text.style) : 0;
}

void FrameSetTextStyle(FrameId id, u32 style) {
    Frame * frame = FrameFromId(id);
    if (!frame) return;
    frame->text.style = style;
    // Sent after the new style is stored, so that handlers already read the new value.
    FrameSend<FrameMsgTextStyle>(frame);
}

// The style is copied once. GetFormat reads it from the frame itself and does not look at the
// parent again.
void FrameTextOnCreate(Frame * frame) {
    if (frame->parent) frame->text.style = frame->parent->text.style;
}

// --- line breaks --------------------------------------------------------------------------------------

static constexpr char16_t NO_LINE_START[] = {
    0x0021, 0x0022, 0x0025, 0x0027, 0x0029, 0x002C, 0x002E, 0x003A, 0x003B, 0x003F, 0x005D, 0x007D,
    0x00B0, 0x00B7, 0x2013, 0x2014, 0x2019, 0x201D, 0x2022, 0x2025, 0x2026, 0x2027, 0x2032, 0x2033,
    0x3001, 0x3002, 0x3009, 0x300B, 0x300D, 0x300F, 0x3011, 0x3015, 0x301E, 0x3041, 0x3043, 0x3045,
    0x3047, 0x3049, 0x3063, 0x3083, 0x3085, 0x3087, 0x308E, 0x30A1, 0x30A3, 0x30A5, 0x30A7, 0x30A9,
    0x30C3, 0x30E3, 0x30E5, 0x30E7, 0x30EE, 0x30FB, 0x30FC, 0xFF01, 0xFF05, 0xFF09, 0xFF0C, 0xFF0E,
    0xFF1A, 0xFF1B, 0xFF1F, 0xFF3D, 0xFF5D, 0xFF61, 0xFF64, 0xFF70, 0xFF9E, 0xFF9F, 0xFFE0};
static constexpr char16_t NO_LINE_END[] = {0x0028, 0x005B, 0x005C, 0x007B, 0x00A5, 0x2018, 0x2019, 0x201C,
                                           0x2035, 0x3008, 0x300A, 0x300C, 0x300E, 0x3010, 0x3014, 0x301D,
                                           0xFF04, 0xFF08, 0xFF3B, 0xFF5B, 0xFFE1, 0xFFE5, 0xFFE6};
// FrameTextCanBreakBetween uses a binary search, which needs sorted tables. The count catches an
// entry that was lost or added by mistake.
static_assert(std::ranges::is_sorted(NO_LINE_START) && ArrayLength(NO_LINE_START) == 71);
static_assert(std::ranges::is_sorted(NO_LINE_END) && ArrayLength(NO_LINE_END) == 23);

// The ideographic space U+3000 counts here and not in IsWhitespace, so it is not dropped at a line
// break.
static bool IsIdeograph(char16_t c) {  // also other characters that can be separated from their neighbours
    return (c >= 0x3000 && c <= 0x9FAF) || (c >= 0xAC00 && c <= 0xD7A3) || (c >= 0xF900 && c <= 0xFAFF) ||
           (c >= 0xFF00 && c <= 0xFFDC);
}

// Includes the line feed, other control characters and the terminating null.
static bool IsWhitespace(char16_t c) { return c <= ' '; }

// The break comes before a space, not after it: it is allowed between 'a' and ' ', but not between
// ' ' and 'b'. Two ideographs can be separated unless the tables forbid it, so U+4E00 and the full
// stop U+3002 stay together.
bool FrameTextCanBreakBetween(char16_t previous, char16_t next) {
    if (next == '\n') return true;
    if (!IsWhitespace(next) && !IsIdeograph(next) && !IsIdeograph(previous)) return false;
    return !std::ranges::binary_search(NO_LINE_START, next) &&
           !std::ranges::binary_search(NO_LINE_END, previous);
}

// hasTextBefore: another text precedes this one in the line. Then the line can also break before the first character.
static bool CanBreakBefore(const char16_t * lineStart, const char16_t * character, bool hasTextBefore) {
    // The first character has no predecessor in this text, so `character[-1]` must not be read for
    // it.
    if (character != lineStart) return FrameTextCanBreakBetween(character[-1], *character);
    return *character == '\n' || (hasTextBefore && IsWhitespace(*character));
}

// --- lines --------------------------------------------------------------------------------------------

namespace {

constexpr f32 LINE_GAP = 2;  // pixels between lines

struct TextFormat {  // for all lines of a text
    HGrFont font;
    u32 fontFlags;
    u32 color;
    f32 height;  // line height
    f32 pixelSize;
};

struct Line {
    const char16_t * text;
    // Without the whitespace at the break, so this is never more than consumedChars.
    u32 drawnChars;
    // The next line starts this many characters further on.
    u32 consumedChars;
    // Of the drawn characters, without the indent.
    f32 width;
};

}  // namespace

static u32 MeasureLine(const TextFormat & format, const char16_t * text, u32 chars, f32 maxWidth,
                       f32 * width) {
    u32 fittingChars = 0;
    GrFontMeasure(format.font, text, chars, maxWidth, format.height, format.fontFlags, &fittingChars, width);
    return fittingChars;
}

// Returns the end of the line: a line feed, or what fits. Spaces before a line feed or the end of the text always
// fit.
static u32 FindLineEnd(const char16_t * text, u32 chars, u32 fittingChars) {
    // Only the part that fits is searched. For "ab  " and a line feed with 2 fitting characters,
    // the result is 4, so the spaces do not cause another line. For "ab  cd" with 3 fitting
    // characters, it stays 3.
    const u32 end = static_cast<u32>(std::find(text, text + fittingChars, u'\n') - text);
    if (end < fittingChars) return end;
    u32 afterSpaces = end;
    while (afterSpaces < chars && text[afterSpaces] == ' ') ++afterSpaces;
    return afterSpaces == chars || !text[afterSpaces] || text[afterSpaces] == '\n' ? afterSpaces : end;
}

// indent: width of the text before this one in the same line.
static Line BreakLine(const TextFormat & format, const char16_t * text, u32 chars, f32 maxWidth, f32 indent,
                      bool isSingleLine) {
    Line line = {.text = text, .drawnChars = 0, .consumedChars = 0, .width = 0};
    const u32 fittingChars = MeasureLine(format, text, chars, maxWidth - indent, &line.width);
    line.drawnChars = line.consumedChars = fittingChars;
    // A single line ignores line feeds and word boundaries, and what does not fit is left out.
    if (isSingleLine) return line;

    const u32 end = FindLineEnd(text, chars, fittingChars);
    // The rest of the text fits. Trailing spaces beyond the width are consumed but not drawn.
    if (end == chars || !text[end]) {
        line.consumedChars = end;
        return line;
    }
    // Goes back to the last place where a break is allowed. If 8 characters of "hello world" fit,
    // it stops at the space: 5 are drawn, 6 are consumed, and the next line starts with "world".
    const char16_t * breakPoint = text + end;
    while (breakPoint != text && !CanBreakBefore(text, breakPoint, indent > 0)) --breakPoint;
    // The loop also stops at the start of the text, where a break may not be allowed, so this must
    // be tested again.
    if (CanBreakBefore(text, breakPoint, indent > 0)) {
        // A space at the break belongs to this line.
        line.consumedChars = static_cast<u32>(breakPoint - text) + IsWhitespace(*breakPoint);
        while (breakPoint != text && IsWhitespace(breakPoint[-1])) --breakPoint;
        line.drawnChars = static_cast<u32>(breakPoint - text);
    } else {
        // After an indent, a word that is too long moves to the next line.
        line.drawnChars = line.consumedChars = indent > 0 ? 0 : end;
    }
    // The width so far belongs to all fitting characters, and a shorter line would be aligned
    // wrongly with it.
    if (line.drawnChars != fittingChars) MeasureLine(format, text, line.drawnChars, maxWidth, &line.width);
    return line;
}

// n lines have n - 1 gaps, so one gap is added to the box. With a line height of 12, a box of 40
// gives 42 / 14 = 3 lines. The result is rounded, so a box of 34 also gives 3 and the last one
// sticks out. There is always at least one line.
static u32 GetMaxLines(f32 boxHeight, f32 lineHeight, bool isSingleLine) {
    constexpr f32 UNLIMITED_HEIGHT = 4194303;
    constexpr u32 MAX_LINES = 1000;
    if (isSingleLine) return 1;
    if (boxHeight > UNLIMITED_HEIGHT) return MAX_LINES;
    return std::max(1u, static_cast<u32>(std::nearbyint((boxHeight + LINE_GAP) / (lineHeight + LINE_GAP))));
}

// Returns a static list to avoid allocations: it is valid until the next call.
static const TArray<Line> & BreakLines(const TextFormat & format, const char16_t * text, u32 chars,
                                       const Coord2f & size, f32 indent, bool isSingleLine) {
    static TArray<Line> s_lines;
    s_lines.Clear();
    // The text ends after `chars` characters or at its terminating null, whichever comes first.
    for (u32 remainingLines = GetMaxLines(size.y, format.height, isSingleLine);
         remainingLines && chars && *text; --remainingLines) {
        const Line line = BreakLine(format, text, chars, size.x, indent, isSingleLine);
        s_lines.Add(line);
        // The same text would give the same empty line again. After an indent, an empty line is
        // fine, because the next one has the full width.
        if (!line.consumedChars && !(indent > 0)) break;  // a character is wider than the box
        text += line.consumedChars;
        chars -= line.consumedChars;
        // Only the first line shares its space with earlier text.
        indent = 0;
    }
    return s_lines;
}

// --- layout -------------------------------------------------------------------------------------------

static u32 KeepOneEffect(u32 fontFlags) {
    constexpr u32 EFFECTS = GR_FONT_BOLD | GR_FONT_OUTLINE | GR_FONT_GLOW | GR_FONT_SHADOW;
    for (const u32 effect : {GR_FONT_BOLD, GR_FONT_OUTLINE, GR_FONT_GLOW, GR_FONT_SHADOW}) {
        if (fontFlags & effect) return (fontFlags & ~EFFECTS) | effect;
    }
    return fontFlags;
}

static TextFormat GetFormat(const Frame * frame, const FrameText & text) {
    const bool usesFrameStyle = text.style == FRAME_TEXT_STYLE_DEFAULT;
    const FrameTextStyle & style = FrameTextStyleGet(usesFrameStyle ? frame->text.style : text.style);
    const FrameFont font = FrameFontGet(style.font);
    // The flags of the text, the style and the font are combined before one effect is chosen, so a
    // bold style beats a shadow that the text asks for.
    return {font.handle, KeepOneEffect(text.fontFlags | style.fontFlags | font.fontFlags),
            text.color & ALPHA_MASK ? text.color : style.color, font.height, FrameGetPixelSize()};
}

// Returns the bottom of the first line. For a box from 0 to 100 and 3 lines of height 12, this is
// 88 at the top, 28 at the bottom and 58 in the middle, where the lines fill 30 to 70.
static f32 GetFirstLineY(const Rect2f & box, u32 layout, f32 lineHeight, u32 lineCount) {
    const f32 lineDistance = lineHeight + LINE_GAP, count = static_cast<f32>(lineCount);
    f32 y = box.y1 - lineHeight;
    if (layout & FRAME_TEXT_BOTTOM)
        y = box.y0 + (count - 1) * lineDistance;
    else if (layout & FRAME_TEXT_MIDDLE)
        y = (box.y0 + box.y1) / 2 + (count * lineDistance - LINE_GAP) / 2 - lineHeight;
    // If there are too many lines for the box, the first one does not start any higher than this.
    return std::min(y, box.y1);
}

static f32 GetLineX(const Rect2f & box, u32 layout, f32 width) {
    // Right wins if both flags are set. A line wider than the box sticks out on the left here, and
    // on both sides if centred.
    if (layout & FRAME_TEXT_RIGHT) return box.x1 - width;
    if (layout & FRAME_TEXT_CENTRE) return (box.x0 + box.x1) / 2 - width / 2;
    return box.x0;
}

static void ExtendRect(Rect2f * bounds, const Rect2f & rect) {
    *bounds = {std::min(bounds->x0, rect.x0), std::min(bounds->y0, rect.y0), std::max(bounds->x1, rect.x1),
               std::max(bounds->y1, rect.y1)};
}

static HGrModel CreateLineModel(const TextFormat & format, const Line & line, const Rect2f & rect) {
    // Lines are never clipped, because captions may be wider than their boxes.
    constexpr f32 MAX_COORD = 1e6f;
    constexpr Rect2f NO_CLIPPING = {-MAX_COORD, -MAX_COORD, MAX_COORD, MAX_COORD};
    return GrFontBuildModel(format.font, line.text, line.drawnChars, format.height, {rect.x0, rect.y0, 0},
                            NO_CLIPPING, format.color, format.fontFlags);
}

static void AddLine(const TextFormat & format, const Line & line, const Rect2f & rect,
                    const FrameTextLayoutParams & results, TArray<HGrModel> * models) {
    if (results.bounds) ExtendRect(results.bounds, rect);
    // Counts the consumed characters, so the sum is the offset at which text that did not fit
    // begins.
    if (results.chars) *results.chars += line.consumedChars;
    if (results.lines) results.lines->Add({line.text, line.drawnChars, line.consumedChars, rect});
    // Empty lines get no model but still count in the bounds and in `lines`, so there can be fewer
    // models than lines.
    if (models && line.drawnChars) {
        if (const HGrModel model = CreateLineModel(format, line, rect)) models->Add(model);
    }
}

static void LayOutText(const Frame * frame, const FrameText & text, const FrameTextLayoutParams & results,
                       TArray<HGrModel> * models) {
    const TextFormat format = GetFormat(frame, text);
    // Returns before any result is written, so callers must set their own start values.
    if (!VERIFY(format.height > 0)) return;
    Rect2f box = text.rect;
    // The pen is where an earlier text ended, relative to the upper left corner of the box, with y
    // going negative downwards. The box shrinks to what is left below it, but never turns over.
    if (results.pen) box.y1 = std::max(box.y0, box.y1 + results.pen->y);
    // An invalid box counts as 0 x 0, which still allows one line.
    const Coord2f size = MathRectIsValid(box) ? MathRectGetSize(box) : Coord2f{0, 0};
    f32 indent = results.pen ? results.pen->x : 0;
    const auto & lines =
        BreakLines(format, text.text, text.chars, size, indent, text.layout & FRAME_TEXT_SINGLE_LINE);

    // Starts inside out, so that the first line inside the box replaces all four sides.
    if (results.bounds) *results.bounds = {box.x1, box.y1, box.x0, box.y0};
    if (results.chars) *results.chars = 0;
    const f32 lineDistance = format.height + LINE_GAP * format.pixelSize;
    const auto snap = [&](f32 value) { return format.pixelSize * std::nearbyint(value / format.pixelSize); };
    f32 y = GetFirstLineY(box, text.layout, format.height, lines.Count());
    for (const Line & line : lines) {
        const f32 start = GetLineX(box, text.layout, line.width);
        // Centred text is centred together with the text before it, so it moves by just half of
        // the indent.
        const f32 x = start + (text.layout & FRAME_TEXT_CENTRE ? indent / 2 : indent);
        if (results.pen) {
            // Compares addresses, so the loop must take the lines by reference.
            if (&line == lines.begin()) {
                // The bounds of the first line also cover the indent.
                if (results.bounds) results.bounds->x0 = start;
            } else {
                results.pen->y -= lineDistance;
            }
            results.pen->x = x + line.width - box.x0;
        }
        // Only the copies are rounded, so errors do not add up from line to line. With a pixel
        // size of 0.5, 10.3 becomes 10.5.
        const f32 left = snap(x), bottom = snap(y);
        AddLine(format, line, {left, bottom, left + line.width, bottom + format.height}, results, models);
        indent = 0;
        y -= lineDistance;
    }
}

void FrameTextLayout(FrameId id, const FrameText & text, FrameTextLayoutParams * params,
                     TArray<HGrModel> * models) {
    const Frame * frame = FrameFromId(id);
    // At least one kind of output must be wanted. Null `params` are replaced by empty ones, so
    // LayOutText can test the single results.
    if (!frame || !VERIFY(text.text) || !VERIFY(params || models)) return;
    LayOutText(frame, text, params ? *params : FrameTextLayoutParams{}, models);
}

Coord2f FrameMeasureText(FrameId id, const FrameText & text) {
    // Zero, because FrameTextLayout may return without writing the bounds.
    Rect2f bounds = {};
    FrameTextLayoutParams params = {.bounds = &bounds};
    FrameTextLayout(id, text, &params, nullptr);
    // Text without lines leaves the bounds inside out, which must not become a negative size.
    return MathRectIsEmpty(bounds) ? Coord2f{0, 0} : MathRectGetSize(bounds);
}
