#include "base/os/dialog/osdraw.h"
#include "base/os/input/ime.h"
#include "base/rtl/array.h"
#include "host/system/text.h"

HostRect RectIntersect(const HostRect & a, const HostRect & b) {
    const HostRect both = {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                           std::min(a.bottom, b.bottom)};
    return both.left < both.right && both.top < both.bottom ? both : HostRect{};
}

HostRect RectInset(const HostRect & rect, i32 by) {
    return {rect.left + by, rect.top + by, rect.right - by, rect.bottom - by};
}

static u8 * PixelAt(const OsBitmap & picture, i32 x, i32 y) {
    return picture.bits + (static_cast<usize>(y) * picture.width + static_cast<usize>(x)) * 3;
}

static void Blend(u8 * pixel, u32 color, u32 coverage) {
    for (u32 i = 0; i < 3; ++i) {
        const u32 wanted = color >> 8 * i & 0xFF;
        pixel[i] = static_cast<u8>((pixel[i] * (255 - coverage) + wanted * coverage + 127) / 255);
    }
}

void OsDrawFill(const OsBitmap & picture, const HostRect & rect, u32 color) {
    const HostRect area = RectIntersect(rect, picture.clip);
    for (i32 y = area.top; y < area.bottom; ++y)
        for (i32 x = area.left; x < area.right; ++x) Blend(PixelAt(picture, x, y), color, 255);
}

void OsDrawFrame(const OsBitmap & picture, const HostRect & rect, u32 color) {
    OsDrawFill(picture, {rect.left, rect.top, rect.right, rect.top + 1}, color);
    OsDrawFill(picture, {rect.left, rect.bottom - 1, rect.right, rect.bottom}, color);
    OsDrawFill(picture, {rect.left, rect.top, rect.left + 1, rect.bottom}, color);
    OsDrawFill(picture, {rect.right - 1, rect.top, rect.right, rect.bottom}, color);
}

void OsDrawRound(const OsBitmap & picture, const HostRect & rect, u32 fill, u32 frame) {
    const HostRect inner = RectInset(rect, 1);
    OsDrawFill(picture, inner, fill);
    OsDrawFill(picture, {rect.left + 2, rect.top, rect.right - 2, rect.top + 1}, frame);
    OsDrawFill(picture, {rect.left + 2, rect.bottom - 1, rect.right - 2, rect.bottom}, frame);
    OsDrawFill(picture, {rect.left, rect.top + 2, rect.left + 1, rect.bottom - 2}, frame);
    OsDrawFill(picture, {rect.right - 1, rect.top + 2, rect.right, rect.bottom - 2}, frame);
    constexpr u32 CORNER = 150, BESIDE = 130;  // how much of the frame's colour the pixels there take
    const auto blend = [&](i32 x, i32 y, u32 coverage) {
        if (RectContains(picture.clip, x, y)) Blend(PixelAt(picture, x, y), frame, coverage);
    };
    for (const i32 x : {rect.left, rect.right - 1}) {
        for (const i32 y : {rect.top, rect.bottom - 1}) {
            const i32 inwardX = x == rect.left ? 1 : -1, inwardY = y == rect.top ? 1 : -1;
            blend(x + inwardX, y + inwardY, CORNER);
            blend(x + inwardX, y, BESIDE);
            blend(x, y + inwardY, BESIDE);
        }
    }
}

u32 OsDrawText(const OsBitmap & picture, const HostFont & font, i32 x, i32 top, const char16_t * text,
               u32 chars, u32 color) {
    const HostFontLine line = HostFontGetLine(font);
    const u32 width = HostFontGetWidth(font, text, chars);
    // Letters may reach a little beyond their own width.
    constexpr i32 MARGIN = 2;
    const HostRect whole = {x - MARGIN, top, x + static_cast<i32>(width) + MARGIN, top + line.height};
    const HostRect area = RectIntersect(whole, picture.clip);
    if (!area.Width()) return width;

    const u32 columns = static_cast<u32>(area.Width()), rows = static_cast<u32>(area.Height());
    TArray<u8> coverage;
    coverage.SetCountZero(columns * rows);
    HostFontDraw(font, text, chars, x - area.left, top + line.ascent - area.top,
                 {coverage.Data(), columns, rows, columns});
    for (u32 i = 0; i < coverage.Count(); ++i) {
        if (!coverage[i]) continue;
        const i32 column = static_cast<i32>(i % columns), row = static_cast<i32>(i / columns);
        Blend(PixelAt(picture, area.left + column, area.top + row), color, coverage[i]);
    }
    return width;
}

// Between two characters of a script without spaces. The user reads such scripts only if his settings say so.
static bool BreaksBetween(char16_t before, char16_t behind) {
    constexpr char16_t FIRST_EAST_ASIAN = 0x2E80;
    static const bool s_readsThem = ImeGetUserLanguage() != IME_LANG_NONE;
    return s_readsThem && (before >= FIRST_EAST_ASIAN || behind >= FIRST_EAST_ASIAN);
}

u32 OsTextFit(const HostFont & font, const char16_t * text, u32 chars, i32 width) {
    const char16_t *const lineEnd = std::find(text, text + chars, u'\n'), *at = text;
    for (i32 used = 0; at < lineEnd;) {
        const char16_t * next = at;
        TextNext(&next, lineEnd);
        used += static_cast<i32>(HostFontGetWidth(font, at, static_cast<u32>(next - at)));
        if (used > width && at > text) break;
        at = next;
    }
    const u32 fits = static_cast<u32>(at - text);
    if (at == lineEnd || *at == ' ' || BreaksBetween(at[-1], *at)) return fits;
    for (u32 word = fits; word > 1; --word)
        if (text[word - 1] == ' ') return word;
    return fits;
}

u32 OsTextSkipBreak(const char16_t * text, u32 chars) {
    u32 at = 0;
    while (at < chars && text[at] == ' ') ++at;
    return at < chars && text[at] == '\n' ? at + 1 : at;
}
