// Text: its styles, and how it is broken into lines and set in a rectangle.
//
// A line ends where a word does, or between the signs of Chinese, Japanese and Korean, but for those that may not
// begin or end one, and always at a line feed. Lines stand on whole pixels.
#include "base/rtl/str.h"
#include "engine/frame/frameint.h"
#include "engine/gr/fnt/grfont.h"
#include <algorithm>
#include <cmath>

static constexpr u32 ALPHA = 0xFF000000;

// --- styles -------------------------------------------------------------------------------------------

static std::vector<FrameTextStyle> s_styles;

void FrameTextStyleRegister(u32 style, const FrameTextStyle & data) {
    constexpr u32 MOST = 1024;
    if (!VERIFY(style < MOST) || !VERIFY(data.color & ALPHA)) return;
    if (style >= s_styles.size()) s_styles.resize(style + 1);
    s_styles[style] = data;
}

u32 FrameTextStyleFind(const char16_t * tag) {
    if (!VERIFY(tag)) return FRAME_TEXT_STYLE_DEFAULT;
    const auto found = std::find_if(s_styles.begin(), s_styles.end(), [tag](const FrameTextStyle & style) {
        return style.tag && !StrCmpI(style.tag, tag);
    });
    return found == s_styles.end() ? FRAME_TEXT_STYLE_DEFAULT : static_cast<u32>(found - s_styles.begin());
}

const FrameTextStyle & FrameTextStyleGet(u32 style) {
    static const FrameTextStyle s_plain;
    return s_styles.empty() ? s_plain : s_styles[std::min<usize>(style, s_styles.size() - 1)];
}

f32 FrameTextStyleGetFontHeight(u32 style) {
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
    FrameSend<FrameMsgTextStyle>(frame);
}

void FrameTextOnCreate(Frame * frame) {
    if (frame->parent) frame->text.style = frame->parent->text.style;
}

// --- where a line may end -----------------------------------------------------------------------------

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
static_assert(std::ranges::is_sorted(NO_LINE_START) && ArrayLength(NO_LINE_START) == 71);
static_assert(std::ranges::is_sorted(NO_LINE_END) && ArrayLength(NO_LINE_END) == 23);

bool FrameTextCanBeginLine(char16_t sign) { return !std::ranges::binary_search(NO_LINE_START, sign); }

static bool IsIdeograph(char16_t c) {  // or another sign that is a word of its own
    return (c >= 0x3000 && c <= 0x9FAF) || (c >= 0xAC00 && c <= 0xD7A3) || (c >= 0xF900 && c <= 0xFAFF) ||
           (c >= 0xFF00 && c <= 0xFFDC);
}

static bool IsBlank(char16_t c) { return c <= ' '; }

// A line that begins with a blank is not empty for that; behind another text it may be.
static bool CanBreakBefore(const char16_t * lineStart, const char16_t * at, bool isBehindText) {
    const char16_t c = *at;
    if (c == '\n') return true;
    if (at == lineStart) return isBehindText && IsBlank(c);
    const char16_t before = at[-1];
    if (!IsBlank(c) && !IsIdeograph(c) && !IsIdeograph(before)) return false;
    return FrameTextCanBeginLine(c) && !std::ranges::binary_search(NO_LINE_END, before);
}

// --- lines --------------------------------------------------------------------------------------------

namespace {

constexpr f32 LINE_GAP = 2;  // between lines

struct Setting {  // how all lines of a text are set
    HGrFont font;
    u32 fontFlags;
    u32 color;
    f32 height;  // of a line
    f32 pixel;
};

struct Line {
    const char16_t * text;
    u32 drawn;
    u32 consumed;
    f32 width;
};

}  // namespace

static u32 Measure(const Setting & setting, const char16_t * text, u32 chars, f32 maxWidth, f32 * width) {
    u32 fitting = 0;
    GrFontMeasure(setting.font, text, chars, maxWidth, setting.height, setting.fontFlags, &fitting, width);
    return fitting;
}

// Up to the line feed, or as much as fits. Blanks before a line feed, or before the text's end, need no room.
static u32 FindEnd(const char16_t * text, u32 chars, u32 fitting) {
    const u32 end = static_cast<u32>(std::find(text, text + fitting, u'\n') - text);
    if (end < fitting) return end;
    u32 behind = end;
    while (behind < chars && text[behind] == ' ') ++behind;
    return behind == chars || !text[behind] || text[behind] == '\n' ? behind : end;
}

// indent: what another text took of the line before this one began.
static Line FitLine(const Setting & setting, const char16_t * text, u32 chars, f32 maxWidth, f32 indent,
                    bool isSingle) {
    Line line = {text, 0, 0, 0};
    const u32 fitting = Measure(setting, text, chars, maxWidth - indent, &line.width);
    line.drawn = line.consumed = fitting;
    if (isSingle) return line;

    const u32 end = FindEnd(text, chars, fitting);
    if (end == chars || !text[end]) {
        line.consumed = end;
        return line;
    }
    const char16_t * at = text + end;
    while (at != text && !CanBreakBefore(text, at, indent > 0)) --at;
    if (CanBreakBefore(text, at, indent > 0)) {
        line.consumed = static_cast<u32>(at - text) + IsBlank(*at);  // which goes with the line
        while (at != text && IsBlank(at[-1])) --at;
        line.drawn = static_cast<u32>(at - text);
    } else {
        line.drawn = line.consumed = indent > 0 ? 0 : end;  // the next line has more room
    }
    if (line.drawn != fitting) Measure(setting, text, line.drawn, maxWidth, &line.width);
    return line;
}

static u32 CalcMaxLines(f32 boxHeight, f32 lineHeight, bool isSingle) {
    constexpr f32 ENDLESS = 4194303;
    constexpr u32 MOST = 1000;
    if (isSingle) return 1;
    if (boxHeight > ENDLESS) return MOST;
    return std::max(1u, static_cast<u32>(std::nearbyint((boxHeight + LINE_GAP) / (lineHeight + LINE_GAP))));
}

// One reused list: a text is set in one go, and nothing else is set meanwhile.
static const TArray<Line> & BreakLines(const Setting & setting, const char16_t * text, u32 chars,
                                       const Coord2f & size, f32 indent, bool isSingle) {
    static TArray<Line> s_lines;
    s_lines.Clear();
    for (u32 left = CalcMaxLines(size.y, setting.height, isSingle); left && chars && *text; --left) {
        const Line line = FitLine(setting, text, chars, size.x, indent, isSingle);
        s_lines.Add(line);
        if (!line.consumed && !(indent > 0)) break;  // narrower than a letter: so are all others
        text += line.consumed;
        chars -= line.consumed;
        indent = 0;
    }
    return s_lines;
}

// --- the layout ---------------------------------------------------------------------------------------

static u32 KeepOneEffect(u32 fontFlags) {
    constexpr u32 EFFECTS = GR_FONT_BOLD | GR_FONT_OUTLINE | GR_FONT_GLOW | GR_FONT_SHADOW;
    for (const u32 effect : {GR_FONT_BOLD, GR_FONT_OUTLINE, GR_FONT_GLOW, GR_FONT_SHADOW}) {
        if (fontFlags & effect) return (fontFlags & ~EFFECTS) | effect;
    }
    return fontFlags;
}

static Setting Prepare(const Frame * frame, const FrameText & text) {
    const bool isOwn = text.style == FRAME_TEXT_STYLE_DEFAULT;
    const FrameTextStyle & style = FrameTextStyleGet(isOwn ? frame->text.style : text.style);
    const FrameFont font = FrameFontGet(style.font);
    return {font.handle, KeepOneEffect(text.fontFlags | style.fontFlags | font.fontFlags),
            text.color & ALPHA ? text.color : style.color, font.height, FrameGetPixelSize()};
}

static f32 FirstLineY(const Rect2f & box, u32 layout, f32 lineHeight, u32 lines) {
    const f32 step = lineHeight + LINE_GAP, count = static_cast<f32>(lines);
    f32 y = box.y1 - lineHeight;
    if (layout & FRAME_TEXT_BOTTOM)
        y = box.y0 + (count - 1) * step;
    else if (layout & FRAME_TEXT_MIDDLE)
        y = (box.y0 + box.y1) / 2 + (count * step - LINE_GAP) / 2 - lineHeight;
    return std::min(y, box.y1);
}

static f32 LineX(const Rect2f & box, u32 layout, f32 width) {
    if (layout & FRAME_TEXT_RIGHT) return box.x1 - width;
    if (layout & FRAME_TEXT_CENTRE) return (box.x0 + box.x1) / 2 - width / 2;
    return box.x0;
}

static void Widen(Rect2f * bounds, const Rect2f & rect) {
    *bounds = {std::min(bounds->x0, rect.x0), std::min(bounds->y0, rect.y0), std::max(bounds->x1, rect.x1),
               std::max(bounds->y1, rect.y1)};
}

static HGrModel BuildModel(const Setting & setting, const Line & line, const Rect2f & rect) {
    constexpr f32 FAR = 1e6f;  // a line is never cut: captions may reach over their boxes
    constexpr Rect2f EVERYWHERE = {-FAR, -FAR, FAR, FAR};
    return GrFontBuildModel(setting.font, line.text, line.drawn, setting.height, {rect.x0, rect.y0, 0},
                            EVERYWHERE, setting.color, setting.fontFlags);
}

static void Give(const Setting & setting, const Line & line, const Rect2f & rect,
                 const FrameTextLayoutParams & out, TArray<HGrModel> * models) {
    if (out.bounds) Widen(out.bounds, rect);
    if (out.chars) *out.chars += line.consumed;
    if (out.lines) out.lines->Add({line.text, line.drawn, line.consumed, rect});
    if (models && line.drawn) {
        if (const HGrModel model = BuildModel(setting, line, rect)) models->Add(model);
    }
}

static void Layout(const Frame * frame, const FrameText & text, const FrameTextLayoutParams & out,
                   TArray<HGrModel> * models) {
    const Setting setting = Prepare(frame, text);
    if (!VERIFY(setting.height > 0)) return;
    Rect2f box = text.rect;
    if (out.pen) box.y1 = std::max(box.y0, box.y1 + out.pen->y);
    const Coord2f size = MathRectIsValid(box) ? MathRectGetSize(box) : Coord2f{0, 0};
    f32 indent = out.pen ? out.pen->x : 0;
    const auto & lines =
        BreakLines(setting, text.text, text.chars, size, indent, text.layout & FRAME_TEXT_SINGLE_LINE);

    if (out.bounds) *out.bounds = {box.x1, box.y1, box.x0, box.y0};
    if (out.chars) *out.chars = 0;
    const f32 step = setting.height + LINE_GAP * setting.pixel;
    const auto snap = [&](f32 value) { return setting.pixel * std::nearbyint(value / setting.pixel); };
    f32 y = FirstLineY(box, text.layout, setting.height, lines.Count());
    for (const Line & line : lines) {
        const f32 start = LineX(box, text.layout, line.width);
        const f32 x = start + (text.layout & FRAME_TEXT_CENTRE ? indent / 2 : indent);
        if (out.pen) {
            if (&line == lines.begin()) {
                if (out.bounds) out.bounds->x0 = start;
            } else {
                out.pen->y -= step;
            }
            out.pen->x = x + line.width - box.x0;
        }
        const f32 left = snap(x), bottom = snap(y);
        Give(setting, line, {left, bottom, left + line.width, bottom + setting.height}, out, models);
        indent = 0;
        y -= step;
    }
}

void FrameTextLayout(FrameId id, const FrameText & text, FrameTextLayoutParams * params,
                     TArray<HGrModel> * models) {
    const Frame * frame = FrameFromId(id);
    if (!frame || !VERIFY(text.text) || !VERIFY(params || models)) return;
    Layout(frame, text, params ? *params : FrameTextLayoutParams{}, models);
}

Coord2f FrameMeasureText(FrameId id, const FrameText & text) {
    Rect2f bounds = {};
    FrameTextLayoutParams params = {.bounds = &bounds};
    FrameTextLayout(id, text, &params, nullptr);
    return MathRectIsEmpty(bounds) ? Coord2f{0, 0} : MathRectGetSize(bounds);
}
