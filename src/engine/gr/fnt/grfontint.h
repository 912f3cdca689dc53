// grfontint.h - fonts. Internal to the renderer.
//
// Glyphs remain encoded, and are decoded when they are drawn. The data that a line's layout needs is in a table per
// range, which is built when the range is read.
#pragma once
#include "base/rtl/list.h"
#include "engine/gr/fnt/fntband.h"
#include "engine/gr/fnt/fntcolor.h"
#include "engine/gr/fnt/fntconv.h"
#include "engine/gr/fnt/fntgeo.h"
#include "engine/gr/fnt/fntrle.h"
#include "engine/gr/fnt/grfont.h"
#include <vector>

struct GrGlyph {
    FontGlyph encoded;
    FontProfile profile;
    u32 range;  // index of the range that stores its pixels
};

// The characters from firstChar to endChar - 1.
struct GrFontRange {
    enum State {
        LOADED,
        FAILED,  // the file is damaged or missing: the range remains empty
        NOT_LOADED,
        PENDING,  // archive file that is not downloaded yet: retried regularly
        BUILT_IN,
        UNLOADED,  // the glyphs were freed, because they were not used for a while
    };
    bool Contains(char16_t c) const { return firstChar <= c && c < endChar; }

    State state = NOT_LOADED;
    u32 firstChar = 0;
    u32 endChar = 0;
    u32 lineHeight = 0;  // line height of its glyphs if they must be enlarged, otherwise 0
    u32 lastUseMs = 0;
    u32 lastTryMs = 0;  // last attempt to read a pending range
    TArray<char16_t> filename;
    TArray<u8> data;
    TArray<GrGlyph> glyphs;  // indexed by character; width 0 if the font lacks the glyph
};

class GrFont final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grfo");
    static constexpr u32 MAX_HEIGHT = FONT_MAX_CY - 1;

    GrFont(bool automatic, Coord2u cell);
    ~GrFont() override;

    void AddRange(u32 firstChar, u32 endChar, const char16_t * filename, u32 lineHeight = 0);
    void AddBuiltInRange(u32 firstChar, const u8 * data, u32 bytes);
    void PurgeRanges(u32 now);
    void RetryPendingRanges();

    // Returns null if the font lacks the glyph; loads its range if necessary.
    const GrGlyph * FindGlyph(char16_t c);
    const u8 * Data(const GrGlyph & glyph) const { return m_ranges[glyph.range].data.Data(); }
    // The encoded glyph, with its position and size scaled to the font's line height.
    FontGlyph GetScaledGlyph(const GrGlyph & glyph) const;
    void UpdateProfiles();                      // recalculates thresholds and profiles if glyphs were added
    bool IsDirty() const { return m_isDirty; }  // true if glyphs were added

    Coord2u Cell() const { return m_cell; }
    i32 Height() const { return static_cast<i32>(m_cell.y); }
    i32 Spacing() const { return m_spacing; }
    i32 SpaceWidth() const { return m_spaceWidth; }
    const FontThresholds & Thresholds() const { return m_thresholds; }

    TLink link;  // links all fonts

private:
    GrFontRange * AddRange(u32 firstChar);
    void LoadIfNeeded(GrFontRange * range);
    void LoadRange(GrFontRange * range);
    void SetRangeData(GrFontRange * range, const u8 * data, u32 bytes);
    const GrGlyph * FindGlyphInRange(u32 range, char16_t c);
    void CalcThresholds();

    std::vector<GrFontRange> m_ranges;
    u32 m_recentRanges[2];  // indices of the last used ranges
    Coord2u m_cell;
    i32 m_spacing;
    i32 m_spaceWidth;
    FontThresholds m_thresholds = FONT_LINEAR_THRESHOLDS;
    bool m_hasAutoThresholds;
    bool m_isDirty = true;
};

// --- A line of text ----------------------------------------------------------------------------------

// A glyph and its position.
struct GrFontItem {
    const GrGlyph * glyph;
    i32 x;
    bool isAccelerator;  // true if the character is underlined as an accelerator
};

struct GrFontExtent {
    u32 chars;  // number of characters that fit
    i32 width;  // width of these characters
};

constexpr i32 GR_FONT_MAX_WIDTH = 1 << 22;  // largest line width in font pixels; longer lines are cut

// Lays out a line. items may be null; its glyphs are valid until the font loads another range.
GrFontExtent GrFontLayout(GrFont * font, const char16_t * text, u32 count, i32 maxWidth, u32 flags,
                          TArray<GrFontItem> * items);

// Draws the part of a line that is inside drawnRect. The image has the same size.
void GrFontDrawLine(const GrFont & font, const TArray<GrFontItem> & items, u32 flags,
                    const FontRect & drawnRect, FontGreyImage * greys);

void GrFontClearPixelCache();  // the cache's keys are addresses, so clear it when glyph data changes

void GrFontAddToBuildCount();  // counts built text models, to report excessive use

// Texture sheets that all texts share.
void GrFontReleaseSheets();  // call after the last font was destroyed
u32 GrFontSheetCount();
