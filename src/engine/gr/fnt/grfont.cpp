#include "engine/gr/fnt/grfont.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "base/rtl/time.h"
#include "engine/gr/core/grperf.h"
#include "engine/gr/fnt/fntbuiltin.h"
#include "engine/gr/fnt/fnthist.h"
#include "engine/gr/fnt/grfontint.h"

static TList<GrFont, &GrFont::link> & Fonts() {
    static TList<GrFont, &GrFont::link> s_fonts;
    return s_fonts;
}

static u32 s_frameTime;  // ms, of the last frame's end

// --- Measures ---------------------------------------------------------------------------------------

GrFont::GrFont(bool automatic, Coord2u cell)
    : m_recent{~0u, ~0u}, m_cell(cell), m_spacing(FontLetterSpacing(cell.y)),
      m_spaceWidth(FontSpaceWidth(cell.y)), m_isAutomatic(automatic) {
    Fonts().LinkTail(this);
}

GrFont::~GrFont() {
    FontClearRamps();
    link.Unlink();
    if (Fonts().IsEmpty()) GrFontReleaseSheets();
}

static u8 * Decode(const u8 * data, const FontGlyph & glyph) {
    static u8 s_pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE + FONT_GLYPH_SLACK];
    FontRleDecode(data, glyph, s_pixels);
    return s_pixels;
}

// Where grey stops being edge, where it is the body of a letter, and where highlight. Ranges without greys have
// no say: those that are not loaded, blank ones, black and white ones.
void GrFont::CalcThresholds() {
    static constexpr u32 LAST = 255;
    u32 edge = 0, body = LAST, light = 0;
    for (const GrFontRange & range : m_ranges) {
        FontHistogram histogram;
        for (const GrGlyph & glyph : range.glyphs)
            if (glyph.code.width)
                histogram.Add(Decode(range.data.Data(), glyph.code),
                              u32{glyph.code.width} * glyph.code.height);
        if (!histogram.Sum(1, LAST - 1)) continue;
        body = std::min(body, histogram.Mode(histogram.Percentile(50, 1, LAST - 1), LAST - 1));
        edge = std::max(edge, histogram.Percentile(90, 1, body > 1 ? body - 1 : body));
        light = std::max(light, histogram.Percentile(95, body + 1, LAST));
    }
    m_thresholds = FONT_LINEAR_THRESHOLDS;
    if (edge)
        m_thresholds = {
            {0, static_cast<u8>(edge), static_cast<u8>(body), static_cast<u8>(std::max(light, body))}};
}

void GrFont::RefreshMeasures() {
    if (!m_dirty) return;
    m_dirty = false;
    if (m_isAutomatic) CalcThresholds();
    const u32 ink = (m_thresholds.value[0] + m_thresholds.value[1]) / 2;
    for (GrFontRange & range : m_ranges) {
        for (u32 i = 0; i < range.glyphs.Count(); ++i) {
            const FontGlyph & code = range.glyphs[i].code;
            if (code.width && FontIsLetter(range.first + i))
                range.glyphs[i].profile = FontProfileOfLetter(Decode(range.data.Data(), code), code.top,
                                                              code.width, code.height, m_cell.y, ink);
        }
    }
}

// --- Ranges -----------------------------------------------------------------------------------------

GrFontRange * GrFont::AddRange(u32 first) {
    std::fill_n(m_recent, ArrayLength(m_recent), ~0u);
    GrFontRange & range = m_ranges.emplace_back();
    range.first = first;
    range.lastUse = s_frameTime;
    return &range;
}

void GrFont::AddRange(u32 first, u32 term, const char16_t * filename, u32 lineHeight) {
    GrFontRange * range = AddRange(first);
    range->term = term;
    if (lineHeight < m_cell.y) range->lineHeight = lineHeight;
    range->filename.AddArray(filename, StrLen(filename) + 1);
}

void GrFont::AddBuiltInRange(u32 first, const u8 * data, u32 bytes) {
    GrFontRange * range = AddRange(first);
    range->state = GrFontRange::BUILT_IN;
    range->term = 0x10000;
    SetData(range, data, bytes);
    range->term = first + range->glyphs.Count();
}

void GrFont::SetData(GrFontRange * range, const u8 * data, u32 bytes) {
    range->data.SetAlloc(bytes + FONT_GLYPH_DATA_PAD);
    range->data.AddArray(data, bytes);
    range->data.SetCountZero(bytes + FONT_GLYPH_DATA_PAD);
    GrFontForgetPixels();
    const u32 number = static_cast<u32>(range - m_ranges.data());
    u32 tooHigh = 0;
    for (u32 at = 0, c = range->first; at < bytes && c < range->term; ++c) {
        GrGlyph glyph = {};
        at = FontRleParse(data, bytes, at, &glyph.code);
        if (!at) {
            LogMsg(LOG_ERROR, "Font range 0x%x - 0x%x is damaged from 0x%x on", range->first, range->term, c);
            break;
        }
        if (u32{glyph.code.top} + glyph.code.height > (range->lineHeight ? range->lineHeight : m_cell.y)) {
            glyph.code.width = 0;
            ++tooHigh;
        }
        glyph.range = number;
        glyph.profile = FontProfileOfCell(Drawn(glyph).width);
        range->glyphs.Add(glyph);
    }
    if (tooHigh)
        LogMsg(LOG_ERROR, "Font range 0x%x - 0x%x: %u characters are higher than a line", range->first,
               range->term, tooHigh);
    m_dirty = true;
}

FontGlyph GrFont::Drawn(const GrGlyph & glyph) const {
    FontGlyph drawn = glyph.code;
    const u32 from = m_ranges[glyph.range].lineHeight;
    if (!from) return drawn;
    const auto grow = [&](u32 pixels) { return pixels * m_cell.y / from; };
    const auto side = [](u32 pixels) { return static_cast<u8>(std::min(pixels, FONT_GLYPH_MAX_SIDE)); };
    drawn.top = static_cast<u8>(grow(drawn.top));
    drawn.height = side(grow(u32{glyph.code.top} + glyph.code.height) - drawn.top);
    drawn.width = side(grow(drawn.width));
    return drawn;
}

static u32 s_lateRanges;

u32 GrFontCountLateRanges() { return s_lateRanges; }

void GrFont::LoadAwaited() {
    for (GrFontRange & range : m_ranges)
        if (range.state == GrFontRange::AWAITED) LoadIfNeeded(&range);
}

void GrFont::LoadIfNeeded(GrFontRange * range) {
    static constexpr u32 MS_BETWEEN_TRIES = 500;
    switch (range->state) {
    case GrFontRange::NOT_LOADED:
    case GrFontRange::UNLOADED: return Load(range);
    case GrFontRange::AWAITED:
        if (s_frameTime - range->lastTry >= MS_BETWEEN_TRIES) Load(range);
        return;
    default: return;
    }
}

void GrFont::Load(GrFontRange * range) {
    HFile file = FileOpen(range->filename.Data(), FILE_OPEN_READ);
    u32 bytes = 0;
    const void * data = file ? FileLock(file, &bytes) : nullptr;
    if (bytes) {
        s_lateRanges += range->state == GrFontRange::AWAITED;
        range->state = GrFontRange::LOADED;
        SetData(range, static_cast<const u8 *>(data), bytes);
    } else {
        const bool mayCome = !file && ExtractArchiveFileId(range->filename.Data());
        if (!mayCome) LogMsg(LOG_ERROR, "Failed to load font range 0x%x - 0x%x", range->first, range->term);
        range->state = mayCome ? GrFontRange::AWAITED : GrFontRange::FAILED;
        range->lastTry = s_frameTime;
    }
    if (file) FileUnlock(file, data);
    HandleCloseSafe(file);
}

const GrGlyph * GrFont::FindIn(u32 number, char16_t c) {
    GrFontRange & range = m_ranges[number];
    LoadIfNeeded(&range);
    range.lastUse = s_frameTime;
    const u32 index = c - range.first;
    const GrGlyph * glyph = index < range.glyphs.Count() ? &range.glyphs[index] : nullptr;
    return glyph && glyph->code.width ? glyph : nullptr;
}

// Most characters of a text come from one or two ranges.
const GrGlyph * GrFont::Find(char16_t c) {
    if (c == ' ') return nullptr;
    if (m_recent[0] < m_ranges.size() && m_ranges[m_recent[0]].Contains(c)) return FindIn(m_recent[0], c);
    if (m_recent[1] < m_ranges.size() && m_ranges[m_recent[1]].Contains(c)) {
        std::swap(m_recent[0], m_recent[1]);
        return FindIn(m_recent[0], c);
    }
    for (u32 i = 0; i < m_ranges.size(); ++i) {
        if (!m_ranges[i].Contains(c)) continue;
        m_recent[1] = std::exchange(m_recent[0], i);
        return FindIn(i, c);
    }
    return nullptr;
}

void GrFont::PurgeRanges(u32 now) {
    static constexpr u32 UNUSED_MS = 300000;
    for (GrFontRange & range : m_ranges) {
        if (range.state != GrFontRange::LOADED || now - range.lastUse <= UNUSED_MS) continue;
        range.glyphs.SetAlloc(0);
        range.data.SetAlloc(0);
        range.state = GrFontRange::UNLOADED;
    }
}

// --- For everybody ----------------------------------------------------------------------------------

static GrFont * FontFromHandle(HGrFont handle) {
    auto * font = HandleGetObject<GrFont>(handle, GrFont::ACCESS_KEY);
    VERIFY(font);
    return font;
}

HGrFont GrFontCreate(bool automatic, Coord2u cell) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(cell.y && cell.y <= GrFont::MAX_HEIGHT)) return nullptr;
    return HandleCreate<HGrFont>(new GrFont(automatic, cell), GrFont::ACCESS_KEY);
}

HGrFont GrFontCreateDefault() {
    const HGrFont handle = GrFontCreate(false, {g_fontBuiltIn.cellWidth, g_fontBuiltIn.cellHeight});
    if (GrFont * font = FontFromHandle(handle))
        font->AddBuiltInRange(g_fontBuiltIn.first, g_fontBuiltIn.data, g_fontBuiltIn.bytes);
    return handle;
}

void GrFontAddRange(HGrFont handle, u32 first, u32 term, const char16_t * filename, u32 lineHeight) {
    GrFont * font = FontFromHandle(handle);
    if (font && VERIFY(filename && first <= term)) font->AddRange(first, term, filename, lineHeight);
}

Coord2u GrFontGetMetrics(HGrFont handle) {
    const GrFont * font = FontFromHandle(handle);
    return font ? font->Cell() : Coord2u{0, 0};
}

void GrFontMeasure(HGrFont handle, const char16_t * text, u32 charCount, f32 maxWidth, f32 height, u32 flags,
                   u32 * chars, f32 * width) {
    GrFont * font = FontFromHandle(handle);
    if (!font || !VERIFY(text) || !VERIFY(height > 0) || !VERIFY(chars || width)) return;
    const f32 lineHeight = static_cast<f32>(font->Height());
    const f32 pixels = (lineHeight * maxWidth + 0.5f * height) / height;
    const i32 limit = !(pixels > 0)                ? 0
                      : pixels < GR_FONT_MAX_WIDTH ? static_cast<i32>(pixels)
                                                   : GR_FONT_MAX_WIDTH;
    const GrFontExtent extent = GrFontLayout(font, text, charCount, limit, flags, nullptr);
    if (chars) *chars = extent.chars;
    if (width) *width = static_cast<f32>(extent.width) * height / lineHeight;
}

void GrFontPurgeRanges() {
    for (GrFont * font : Fonts()) font->PurgeRanges(s_frameTime);
}

// A text is made once and drawn until it changes. Whoever makes many anew in frame after frame finds it in the log.
static u32 s_builds;  // in this frame

void GrFontCountBuild() { ++s_builds; }

static void ReportFrequentBuilds(u32 now) {
    static constexpr u32 MANY = 50;  // in a frame
    static constexpr u32 TOO_MANY = 800;
    static constexpr u32 PAUSE_MS = 100;
    static u32 s_busyFrames, s_score;
    const u32 builds = std::exchange(s_builds, 0);
    if (s_busyFrames) s_score += builds;
    if (builds > MANY)
        ++s_busyFrames;
    else if (s_busyFrames)
        --s_busyFrames;
    if (s_score >= TOO_MANY) {
        LogMsgAt(LOG_INFO, __FILE__, __LINE__,
                 "GrFontBuildModel(): Extremely frequent calls. %u pages allocated.", GrFontSheetCount());
        s_score = 0;
    } else if (now - s_frameTime > PAUSE_MS) {
        s_score = 0;
    } else if (s_score) {
        --s_score;
    }
}

void GrFontFrameEnd() {
    const u32 now = TimeGetMs();
    GrPerfCount(GR_COUNTER_GLYPH_SHEETS, GrFontSheetCount());
    ReportFrequentBuilds(now);
    s_frameTime = now;
    for (GrFont * font : Fonts()) font->LoadAwaited();
}
