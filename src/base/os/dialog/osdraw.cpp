/*
 * Draws by blending colours into the bitmap's pixels, and splits text into lines. Shapes are first
 * cut to the clip rectangle with RectIntersect, since GetPixel and BlendPixel check no bounds.
 * Text is rendered into a temporary coverage buffer and then blended pixel by pixel. To lay out a
 * paragraph, a caller alternates OsTextCountFitting and OsTextCountBreakChars until the text is
 * used up.
 */
#include "base/os/dialog/osdraw.h"
#include "base/os/input/ime.h"
#include "base/rtl/array.h"
#include "host/system/text.h"

HostRect RectIntersect(const HostRect & a, const HostRect & b) {
    const HostRect intersection = {std::max(a.left, b.left), std::max(a.top, b.top),
                                   std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
    // Rectangles that do not overlap would give right < left. Returning zeros instead lets callers
    // test just the width.
    return intersection.left < intersection.right && intersection.top < intersection.bottom ? intersection
                                                                                            : HostRect{};
}

HostRect RectInset(const HostRect & rect, i32 inset) {
    return {rect.left + inset, rect.top + inset, rect.right - inset, rect.bottom - inset};
}

static u8 * GetPixel(const OsBitmap & bitmap, i32 x, i32 y) {
    return bitmap.bits + (static_cast<usize>(y) * bitmap.width + static_cast<usize>(x)) * 3;
}

// Coverage 0 keeps the pixel and 255 replaces it exactly; 127 rounds to the nearest value. Black
// at coverage 150 over 240 gives (240 * 105 + 127) / 255 = 99.
static void BlendPixel(u8 * pixel, u32 color, u32 coverage) {
    for (u32 i = 0; i < 3; ++i) {
        const u32 channel = color >> 8 * i & 0xFF;
        pixel[i] = static_cast<u8>((pixel[i] * (255 - coverage) + channel * coverage + 127) / 255);
    }
}

void OsDrawFill(const OsBitmap & bitmap, const HostRect & rect, u32 color) {
    constexpr u32 FULL_COVERAGE = 255;
    const HostRect area = RectIntersect(rect, bitmap.clip);
    for (i32 y = area.top; y < area.bottom; ++y)
        for (i32 x = area.left; x < area.right; ++x) BlendPixel(GetPixel(bitmap, x, y), color, FULL_COVERAGE);
}

void OsDrawOutline(const OsBitmap & bitmap, const HostRect & rect, u32 color) {
    OsDrawFill(bitmap, {rect.left, rect.top, rect.right, rect.top + 1}, color);
    OsDrawFill(bitmap, {rect.left, rect.bottom - 1, rect.right, rect.bottom}, color);
    OsDrawFill(bitmap, {rect.left, rect.top, rect.left + 1, rect.bottom}, color);
    OsDrawFill(bitmap, {rect.right - 1, rect.top, rect.right, rect.bottom}, color);
}

// The frame's sides stop two pixels before each corner. The corner pixel stays untouched, its two
// neighbours on the edges are blended with the background, and the diagonal one with the fill,
// which must therefore be drawn first.
void OsDrawRoundedRect(const OsBitmap & bitmap, const HostRect & rect, u32 fillColor, u32 frameColor) {
    const HostRect inner = RectInset(rect, 1);
    OsDrawFill(bitmap, inner, fillColor);
    OsDrawFill(bitmap, {rect.left + 2, rect.top, rect.right - 2, rect.top + 1}, frameColor);
    OsDrawFill(bitmap, {rect.left + 2, rect.bottom - 1, rect.right - 2, rect.bottom}, frameColor);
    OsDrawFill(bitmap, {rect.left, rect.top + 2, rect.left + 1, rect.bottom - 2}, frameColor);
    OsDrawFill(bitmap, {rect.right - 1, rect.top + 2, rect.right, rect.bottom - 2}, frameColor);
    constexpr u32 CORNER_OPACITY = 150, EDGE_OPACITY = 130;  // opacity of the frame's colour in these pixels
    const auto blendFrame = [&](i32 x, i32 y, u32 coverage) {
        if (RectContains(bitmap.clip, x, y)) BlendPixel(GetPixel(bitmap, x, y), frameColor, coverage);
    };
    for (const i32 x : {rect.left, rect.right - 1}) {
        for (const i32 y : {rect.top, rect.bottom - 1}) {
            const i32 inwardX = x == rect.left ? 1 : -1, inwardY = y == rect.top ? 1 : -1;
            blendFrame(x + inwardX, y + inwardY, CORNER_OPACITY);
            blendFrame(x + inwardX, y, EDGE_OPACITY);
            blendFrame(x, y + inwardY, EDGE_OPACITY);
        }
    }
}

u32 OsDrawText(const OsBitmap & bitmap, const HostFont & font, i32 x, i32 top, const char16_t * text,
               u32 chars, u32 color) {
    const HostLineMetrics lineMetrics = HostFontGetLineMetrics(font);
    const u32 width = HostFontGetWidth(font, text, chars);
    // Glyphs may extend slightly beyond their advance width.
    constexpr i32 MARGIN = 2;
    const HostRect textRect = {x - MARGIN, top, x + static_cast<i32>(width) + MARGIN,
                               top + lineMetrics.height};
    const HostRect area = RectIntersect(textRect, bitmap.clip);
    if (!area.Width()) return width;

    const u32 columns = static_cast<u32>(area.Width()), rows = static_cast<u32>(area.Height());
    TArray<u8> coverage;
    coverage.SetCountZero(columns * rows);
    // The buffer covers just the visible area, so the origin is relative to it: for x = 10 and
    // area.left = 8 the text starts at column 2, and it is negative if the clip cuts off the
    // beginning.
    HostFontDraw(font, text, chars, x - area.left, top + lineMetrics.ascent - area.top,
                 {coverage.Data(), columns, rows, columns});
    for (u32 i = 0; i < coverage.Count(); ++i) {
        if (!coverage[i]) continue;
        const i32 column = static_cast<i32>(i % columns), row = static_cast<i32>(i / columns);
        BlendPixel(GetPixel(bitmap, area.left + column, area.top + row), color, coverage[i]);
    }
    return width;
}

// Whether a line can break between two characters without a space, as in East Asian scripts. Applies only if the
// user's language uses such a script.
static bool CanBreakBetween(char16_t before, char16_t after) {
    constexpr char16_t FIRST_EAST_ASIAN = 0x2E80;
    static const bool s_usesEastAsianScript = ImeGetUserLanguage() != IME_LANG_NONE;
    return s_usesEastAsianScript && (before >= FIRST_EAST_ASIAN || after >= FIRST_EAST_ASIAN);
}

u32 OsTextCountFitting(const HostFont & font, const char16_t * text, u32 chars, i32 width) {
    const char16_t *const lineEnd = std::find(text, text + chars, u'\n'), *cursor = text;
    for (i32 usedWidth = 0; cursor < lineEnd;) {
        const char16_t * next = cursor;
        TextReadCodePoint(&next, lineEnd);
        usedWidth += static_cast<i32>(HostFontGetWidth(font, cursor, static_cast<u32>(next - cursor)));
        // The first code point is accepted even if it is too wide, so callers that loop over lines
        // make progress.
        if (usedWidth > width && cursor > text) break;
        cursor = next;
    }
    const u32 fitCount = static_cast<u32>(cursor - text);
    // cursor[-1] exists here: the cursor is still at the start only if the line is empty, which
    // the first condition catches.
    if (cursor == lineEnd || *cursor == ' ' || CanBreakBetween(cursor[-1], *cursor)) return fitCount;
    // If 5 characters of "ab cde" fit, the search goes back to the space and returns 3, including
    // that space. A word without a space before it is split at the width.
    for (u32 wordEnd = fitCount; wordEnd > 1; --wordEnd)
        if (text[wordEnd - 1] == ' ') return wordEnd;
    return fitCount;
}

u32 OsTextCountBreakChars(const char16_t * text, u32 chars) {
    // Takes at most one line break, so blank lines survive: two spaces and two breaks give 3.
    u32 count = 0;
    while (count < chars && text[count] == ' ') ++count;
    return count < chars && text[count] == '\n' ? count + 1 : count;
}
