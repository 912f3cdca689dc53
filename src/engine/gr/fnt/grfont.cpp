/*
 * Keeps fonts as lists of character ranges, reads each range's file when a text first asks for one
 * of its characters, and hands out the glyphs for layout and drawing. A lookup goes from FindGlyph
 * through LoadIfNeeded and LoadRange to SetRangeData, which copies the encoded file, parses it
 * into a glyph table and marks the font dirty. UpdateProfiles must then run before thresholds and
 * letter profiles match the new glyphs. GrFontFrameEnd supplies the time that use stamps, retries
 * and purging share, so these advance once per frame.
 */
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

// The list is created on first use, so it exists before the first font links itself, whatever the
// order of static initialisation.
static TList<GrFont, &GrFont::link> & GetFonts() {
    static TList<GrFont, &GrFont::link> s_fonts;
    return s_fonts;
}

static u32 s_frameEndMs;  // time when the last frame ended

// --- Thresholds and profiles -------------------------------------------------------------------------

GrFont::GrFont(bool hasAutoThresholds, Coord2u cell)
    : m_recentRanges{~0u, ~0u}, m_cell(cell), m_spacing(FontLetterSpacing(cell.y)),
      m_spaceWidth(FontSpaceWidth(cell.y)), m_hasAutoThresholds(hasAutoThresholds) {
    GetFonts().LinkTail(this);
}

GrFont::~GrFont() {
    FontClearRamps();
    // Unlink first: the list only becomes empty after the last font has left it, and then the
    // shared texture sheets can go.
    link.Unlink();
    if (GetFonts().IsEmpty()) GrFontReleaseSheets();
}

// Returns one shared buffer that the next call overwrites, so use the pixels before decoding
// another glyph. It holds the largest glyph, 128 x 128, plus slack because the decoder stores 16
// pixels per step, even if fewer remain.
static u8 * DecodeGlyph(const u8 * data, const FontGlyph & glyph) {
    static u8 s_pixels[FONT_GLYPH_MAX_SIDE * FONT_GLYPH_MAX_SIDE + FONT_GLYPH_SLACK];
    FontRleDecode(data, glyph, s_pixels);
    return s_pixels;
}

// Finds the greys that separate edge, body and highlight of letters. Ignores ranges without greys: those that are not
// loaded, blank, or black and white.
void GrFont::CalcThresholds() {
    static constexpr u32 MAX_GREY = 255;
    u32 edgeGrey = 0, bodyGrey = MAX_GREY, highlightGrey = 0;
    for (const GrFontRange & range : m_ranges) {
        FontHistogram histogram;
        for (const GrGlyph & glyph : range.glyphs)
            if (glyph.encoded.width)
                histogram.Add(DecodeGlyph(range.data.Data(), glyph.encoded),
                              u32{glyph.encoded.width} * glyph.encoded.height);
        // Only greys from 1 to 254 count here. A range without them would distort the minimum and
        // maximum taken over all ranges.
        if (!histogram.Sum(1, MAX_GREY - 1)) continue;
        // The body is the most frequent grey from the median up, so a large number of faint edge
        // pixels can't win. Across ranges, the darkest body is kept.
        bodyGrey =
            std::min(bodyGrey, histogram.Mode(histogram.Percentile(50, 1, MAX_GREY - 1), MAX_GREY - 1));
        // The edge is searched below the body, the highlight above it. With a body of 1, the upper
        // limit stays at 1 instead of dropping to 0, which would put it below the lower limit.
        edgeGrey = std::max(edgeGrey, histogram.Percentile(90, 1, bodyGrey > 1 ? bodyGrey - 1 : bodyGrey));
        highlightGrey = std::max(highlightGrey, histogram.Percentile(95, bodyGrey + 1, MAX_GREY));
    }
    // Stays linear if no range had greys, and also discards thresholds of an earlier calculation.
    m_thresholds = FONT_LINEAR_THRESHOLDS;
    if (edgeGrey)
        m_thresholds = {{0, static_cast<u8>(edgeGrey), static_cast<u8>(bodyGrey),
                         static_cast<u8>(std::max(highlightGrey, bodyGrey))}};
}

// Does nothing until SetRangeData sets the dirty flag again. Thresholds come first because the ink
// threshold is derived from them: edge values of 0 and 102 give 51. Only letters get a profile
// made from their pixels; other glyphs keep the cell profile from SetRangeData.
void GrFont::UpdateProfiles() {
    if (!m_isDirty) return;
    m_isDirty = false;
    if (m_hasAutoThresholds) CalcThresholds();
    const u32 inkThreshold = (m_thresholds.value[0] + m_thresholds.value[1]) / 2;
    for (GrFontRange & range : m_ranges) {
        for (u32 i = 0; i < range.glyphs.Count(); ++i) {
            const FontGlyph & encoded = range.glyphs[i].encoded;
            if (encoded.width && FontIsLetter(range.firstChar + i))
                range.glyphs[i].profile =
                    FontMakeLetterProfile(DecodeGlyph(range.data.Data(), encoded), encoded.top, encoded.width,
                                          encoded.height, m_cell.y, inkThreshold);
        }
    }
}

// --- Ranges ------------------------------------------------------------------------------------------

GrFontRange * GrFont::AddRange(u32 firstChar) {
    // ~0u is never below the number of ranges, so FindGlyph skips these entries. The returned
    // pointer is valid only until the next range is added, because the vector may move its
    // elements.
    std::fill_n(m_recentRanges, ArrayLength(m_recentRanges), ~0u);
    GrFontRange & range = m_ranges.emplace_back();
    range.firstChar = firstChar;
    range.lastUseMs = s_frameEndMs;
    return &range;
}

void GrFont::AddRange(u32 firstChar, u32 endChar, const char16_t * filename, u32 lineHeight) {
    GrFontRange * range = AddRange(firstChar);
    range->endChar = endChar;
    // Stored only if the glyphs need enlarging. Otherwise it stays 0, which GetScaledGlyph takes
    // as no scaling.
    if (lineHeight < m_cell.y) range->lineHeight = lineHeight;
    range->filename.AddArray(filename, StrLen(filename) + 1);
}

// The state BUILT_IN keeps LoadIfNeeded and PurgeRanges away from this range, which has no file to
// read again. The end follows from the data: 95 glyphs from 0x20 on give an end of 0x7F.
void GrFont::AddBuiltInRange(u32 firstChar, const u8 * data, u32 bytes) {
    GrFontRange * range = AddRange(firstChar);
    range->state = GrFontRange::BUILT_IN;
    range->endChar = 0x10000;  // until the number of glyphs is known
    SetRangeData(range, data, bytes);
    range->endChar = firstChar + range->glyphs.Count();
}

void GrFont::SetRangeData(GrFontRange * range, const u8 * data, u32 bytes) {
    // The decoder fetches 8 bytes at a time and may read beyond the last glyph, hence the pad.
    // Parsing below uses the size without the pad, so padding is not taken for glyphs.
    range->data.SetCapacity(bytes + FONT_GLYPH_DATA_PAD);
    range->data.AddArray(data, bytes);
    range->data.SetCountZero(bytes + FONT_GLYPH_DATA_PAD);
    GrFontClearPixelCache();
    const u32 rangeIndex = static_cast<u32>(range - m_ranges.data());
    u32 oversizedCount = 0;
    for (u32 offset = 0, character = range->firstChar; offset < bytes && character < range->endChar;
         ++character) {
        GrGlyph glyph = {};
        offset = FontRleParse(data, bytes, offset, &glyph.encoded);
        // An offset of 0 means invalid data, since a valid glyph ends after byte 0. Glyphs parsed
        // so far remain usable.
        if (!offset) {
            LogMsg(LOG_ERROR, "Font range 0x%x - 0x%x is damaged from 0x%x on", range->firstChar,
                   range->endChar, character);
            break;
        }
        if (u32{glyph.encoded.top} + glyph.encoded.height >
            (range->lineHeight ? range->lineHeight : m_cell.y)) {
            // The glyph becomes blank but still gets its entry, because the table is indexed by
            // character and later ones would shift otherwise.
            glyph.encoded.width = 0;
            ++oversizedCount;
        }
        // Must be set before GetScaledGlyph, which looks up the line height through this index.
        glyph.range = rangeIndex;
        glyph.profile = FontMakeCellProfile(GetScaledGlyph(glyph).width);
        range->glyphs.Add(glyph);
    }
    if (oversizedCount)
        LogMsg(LOG_ERROR, "Font range 0x%x - 0x%x: %u characters are higher than a line", range->firstChar,
               range->endChar, oversizedCount);
    m_isDirty = true;
}

FontGlyph GrFont::GetScaledGlyph(const GrGlyph & glyph) const {
    FontGlyph scaledGlyph = glyph.encoded;
    const u32 originalHeight = m_ranges[glyph.range].lineHeight;
    if (!originalHeight) return scaledGlyph;
    const auto scale = [&](u32 pixels) { return pixels * m_cell.y / originalHeight; };
    const auto clampSide = [](u32 pixels) { return static_cast<u8>(std::min(pixels, FONT_GLYPH_MAX_SIDE)); };
    scaledGlyph.top = static_cast<u8>(scale(scaledGlyph.top));
    // Scales the lower edge and subtracts the top, so rounding can't move the edge. From line
    // height 14 to 21, top 3 and height 9 become 4 and 18 - 4 = 14; scaling the height alone would
    // give 13.
    scaledGlyph.height = clampSide(scale(u32{glyph.encoded.top} + glyph.encoded.height) - scaledGlyph.top);
    scaledGlyph.width = clampSide(scale(scaledGlyph.width));
    return scaledGlyph;
}

static u32 s_lateRangeCount;

u32 GrFontCountLateRanges() { return s_lateRangeCount; }

void GrFont::RetryPendingRanges() {
    for (GrFontRange & range : m_ranges)
        if (range.state == GrFontRange::PENDING) LoadIfNeeded(&range);
}

void GrFont::LoadIfNeeded(GrFontRange * range) {
    static constexpr u32 RETRY_INTERVAL_MS = 500;
    switch (range->state) {
    case GrFontRange::NOT_LOADED:
    case GrFontRange::UNLOADED: return LoadRange(range);
    case GrFontRange::PENDING:
        // The unsigned difference stays correct when the millisecond counter wraps. FAILED ranges
        // reach the default case and are not tried again.
        if (s_frameEndMs - range->lastTryMs >= RETRY_INTERVAL_MS) LoadRange(range);
        return;
    default: return;
    }
}

void GrFont::LoadRange(GrFontRange * range) {
    HFile file = FileOpen(range->filename.Data(), FILE_OPEN_READ);
    u32 bytes = 0;
    const void * data = file ? FileLock(file, &bytes) : nullptr;
    // The size is still 0 if the file could not be opened. Only that case, with a name that has an
    // archive file id, is worth retrying; a file that opens without yielding data fails for good.
    if (bytes) {
        // Compare before the state is overwritten: only ranges that had been pending count as
        // late.
        s_lateRangeCount += range->state == GrFontRange::PENDING;
        range->state = GrFontRange::LOADED;
        SetRangeData(range, static_cast<const u8 *>(data), bytes);
    } else {
        const bool mayBeDownloaded = !file && ExtractArchiveFileId(range->filename.Data());
        if (!mayBeDownloaded)
            LogMsg(LOG_ERROR, "Failed to load font range 0x%x - 0x%x", range->firstChar, range->endChar);
        range->state = mayBeDownloaded ? GrFontRange::PENDING : GrFontRange::FAILED;
        range->lastTryMs = s_frameEndMs;
    }
    // Unlock only now, because SetRangeData copies from the locked memory.
    if (file) FileUnlock(file, data);
    HandleCloseSafe(file);
}

const GrGlyph * GrFont::FindGlyphInRange(u32 rangeIndex, char16_t character) {
    GrFontRange & range = m_ranges[rangeIndex];
    LoadIfNeeded(&range);
    range.lastUseMs = s_frameEndMs;
    const u32 index = character - range.firstChar;
    // A file may hold fewer glyphs than its range promises: with 50 glyphs from 0x100 on, 0x140
    // has index 64 and yields null.
    const GrGlyph * glyph = index < range.glyphs.Count() ? &range.glyphs[index] : nullptr;
    return glyph && glyph->encoded.width ? glyph : nullptr;
}

// Checks the two most recent ranges first, because most texts only use one or two.
const GrGlyph * GrFont::FindGlyph(char16_t character) {
    // Returns before any range is touched, so a space never causes a file to be read.
    if (character == ' ') return nullptr;
    if (m_recentRanges[0] < m_ranges.size() && m_ranges[m_recentRanges[0]].Contains(character))
        return FindGlyphInRange(m_recentRanges[0], character);
    if (m_recentRanges[1] < m_ranges.size() && m_ranges[m_recentRanges[1]].Contains(character)) {
        std::swap(m_recentRanges[0], m_recentRanges[1]);
        return FindGlyphInRange(m_recentRanges[0], character);
    }
    for (u32 i = 0; i < m_ranges.size(); ++i) {
        if (!m_ranges[i].Contains(character)) continue;
        // The new range takes the first place and the former first moves to second: {2, 0} becomes
        // {5, 2} after a hit in range 5. In this full search, the range added first wins if ranges
        // overlap.
        m_recentRanges[1] = std::exchange(m_recentRanges[0], i);
        return FindGlyphInRange(i, character);
    }
    return nullptr;
}

// Invalidates glyph pointers from earlier lookups in the freed ranges. Filename and limits remain,
// so the next lookup can load the range again.
void GrFont::PurgeRanges(u32 nowMs) {
    static constexpr u32 UNUSED_TIMEOUT_MS = 300000;
    for (GrFontRange & range : m_ranges) {
        if (range.state != GrFontRange::LOADED || nowMs - range.lastUseMs <= UNUSED_TIMEOUT_MS) continue;
        range.glyphs.SetCapacity(0);
        range.data.SetCapacity(0);
        range.state = GrFontRange::UNLOADED;
    }
}

// --- Interface ---------------------------------------------------------------------------------------

static GrFont * FontFromHandle(HGrFont handle) {
    auto * font = HandleGetObject<GrFont>(handle, GrFont::ACCESS_KEY);
    VERIFY(font);
    return font;
}

HGrFont GrFontCreate(GrFontThresholds thresholds, Coord2u cell) {
    VERIFY(PropIsInteractive());
    // A height of 0 must not get through, because GrFontMeasure divides by it.
    if (!VERIFY(cell.y && cell.y <= GrFont::MAX_HEIGHT)) return nullptr;
    return HandleCreate<HGrFont>(new GrFont(thresholds == GR_FONT_AUTO_THRESHOLDS, cell), GrFont::ACCESS_KEY);
}

HGrFont GrFontCreateDefault() {
    const HGrFont handle = GrFontCreate(GR_FONT_LINEAR, {g_fontBuiltIn.cellWidth, g_fontBuiltIn.cellHeight});
    if (GrFont * font = FontFromHandle(handle))
        font->AddBuiltInRange(g_fontBuiltIn.first, g_fontBuiltIn.data, g_fontBuiltIn.bytes);
    return handle;
}

void GrFontAddRange(HGrFont handle, u32 first, u32 endChar, const char16_t * filename, u32 lineHeight) {
    GrFont * font = FontFromHandle(handle);
    if (font && VERIFY(filename && first <= endChar)) font->AddRange(first, endChar, filename, lineHeight);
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
    // Converts to font pixels and rounds to nearest by adding half a pixel. Line height 20, height
    // 10 and maxWidth 33.3 give (666 + 5) / 10 = 67.1, so 67.
    const f32 requestedPixels = (lineHeight * maxWidth + 0.5f * height) / height;
    // The negated comparison also turns NaN into 0. Limiting before the cast matters, because
    // converting a float that doesn't fit into an i32 is undefined.
    const i32 maxPixels = !(requestedPixels > 0)                ? 0
                          : requestedPixels < GR_FONT_MAX_WIDTH ? static_cast<i32>(requestedPixels)
                                                                : GR_FONT_MAX_WIDTH;
    const GrFontExtent extent = GrFontLayout(font, text, charCount, maxPixels, flags, nullptr);
    if (chars) *chars = extent.chars;
    if (width) *width = static_cast<f32>(extent.width) * height / lineHeight;
}

void GrFontPurgeRanges() {
    for (GrFont * font : GetFonts()) font->PurgeRanges(s_frameEndMs);
}

// Logs when too many texts are built in successive frames. Callers should keep a model until its text changes.
static u32 s_buildsThisFrame;

void GrFontAddToBuildCount() { ++s_buildsThisFrame; }

static void ReportFrequentBuilds(u32 nowMs) {
    static constexpr u32 BUSY_FRAME_BUILDS = 50;
    static constexpr u32 REPORT_SCORE = 800;
    static constexpr u32 RESET_PAUSE_MS = 100;
    static u32 s_busyFrameCount, s_score;
    const u32 buildCount = std::exchange(s_buildsThisFrame, 0);
    // Builds only score if earlier frames were busy, so a single burst isn't reported. At a steady
    // 100 builds per frame, the first frame adds nothing, later ones add 100 and lose 1, and the
    // tenth reaches 892 and logs.
    if (s_busyFrameCount) s_score += buildCount;
    if (buildCount > BUSY_FRAME_BUILDS)
        ++s_busyFrameCount;
    else if (s_busyFrameCount)
        --s_busyFrameCount;
    if (s_score >= REPORT_SCORE) {
        LogMsgAt(LOG_INFO, __FILE__, __LINE__,
                 "GrFontBuildModel(): Extremely frequent calls. %u pages allocated.", GrFontSheetCount());
        s_score = 0;
    } else if (nowMs - s_frameEndMs > RESET_PAUSE_MS) {
        s_score = 0;
    } else if (s_score) {
        --s_score;
    }
}

void GrFontFrameEnd() {
    const u32 nowMs = TimeGetMs();
    GrPerfAddToCounter(GR_COUNTER_GLYPH_SHEETS, GrFontSheetCount());
    // Must run before s_frameEndMs is updated, since it measures the pause since the previous
    // frame. The retries below need the new time for their interval.
    ReportFrequentBuilds(nowMs);
    s_frameEndMs = nowMs;
    for (GrFont * font : GetFonts()) font->RetryPendingRanges();
}
