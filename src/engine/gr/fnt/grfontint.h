// grfontint.h - fonts, for the renderer's own modules.
//
// Glyphs stay as they are stored; they are decoded when they are drawn. What a line needs to know about them
// stands in a table a range, made when the range is read.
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
    FontGlyph code;
    FontProfile profile;
    u32 range;  // which one of the font holds its pixels
};

struct GrFontRange {  // characters from first up to term
    enum State {
        LOADED,
        FAILED,  // stays empty
        NOT_LOADED,
        AWAITED,  // a file of the archive that is not downloaded yet: asked for now and then
        BUILT_IN,
        UNLOADED,  // for want of use
    };
    bool Contains(char16_t c) const { return first <= c && c < term; }

    State state = NOT_LOADED;
    u32 first = 0;
    u32 term = 0;
    u32 lineHeight = 0;  // that its glyphs were made for, when this font's is larger
    u32 lastUse = 0;     // ms
    u32 lastTry = 0;     // to read it, while it is awaited
    TArray<char16_t> filename;
    TArray<u8> data;
    TArray<GrGlyph> glyphs;  // by character; those without width are missing
};

class GrFont final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grfo");
    static constexpr u32 MAX_HEIGHT = FONT_MAX_CY - 1;

    GrFont(bool automatic, Coord2u cell);
    ~GrFont() override;

    void AddRange(u32 first, u32 term, const char16_t * filename, u32 lineHeight = 0);
    void AddBuiltInRange(u32 first, const u8 * data, u32 bytes);
    void PurgeRanges(u32 now);
    void LoadAwaited();

    const GrGlyph * Find(char16_t c);  // null: none. Reads the range when it must
    const u8 * Data(const GrGlyph & glyph) const { return m_ranges[glyph.range].data.Data(); }
    // Its code, with the place and the size that it has in a line.
    FontGlyph Drawn(const GrGlyph & glyph) const;
    void RefreshMeasures();                   // once it is dirty
    bool IsDirty() const { return m_dirty; }  // glyphs came

    Coord2u Cell() const { return m_cell; }
    i32 Height() const { return static_cast<i32>(m_cell.y); }
    i32 Spacing() const { return m_spacing; }  // between letters
    i32 SpaceWidth() const { return m_spaceWidth; }
    const FontThresholds & Thresholds() const { return m_thresholds; }

    TLink link;  // every font

private:
    GrFontRange * AddRange(u32 first);
    void LoadIfNeeded(GrFontRange * range);
    void Load(GrFontRange * range);
    void SetData(GrFontRange * range, const u8 * data, u32 bytes);
    const GrGlyph * FindIn(u32 range, char16_t c);
    void CalcThresholds();

    std::vector<GrFontRange> m_ranges;
    u32 m_recent[2];  // ranges that were asked last
    Coord2u m_cell;
    i32 m_spacing;
    i32 m_spaceWidth;
    FontThresholds m_thresholds = FONT_LINEAR_THRESHOLDS;
    bool m_isAutomatic;
    bool m_dirty = true;
};

// --- A line of text -----------------------------------------------------------------------------------

struct GrFontItem {  // a glyph in its place
    const GrGlyph * glyph;
    i32 x;
    bool isMarked;  // the accelerator
};

struct GrFontExtent {
    u32 chars;  // that fit
    i32 width;  // of these
};

constexpr i32 GR_FONT_MAX_WIDTH = 1 << 22;  // a line ends there

// items may be null. Its glyphs are good as long as nobody asks the font for others.
GrFontExtent GrFontLayout(GrFont * font, const char16_t * text, u32 count, i32 maxWidth, u32 flags,
                          TArray<GrFontItem> * items);

// Draws what of the line lies in the rectangle, which is as large as the picture.
void GrFontDrawLine(const GrFont & font, const TArray<GrFontItem> & items, u32 flags, const FontRect & rect,
                    FontGreyImage * greys);

void GrFontForgetPixels();  // of glyphs that were drawn: other codes may lie at their places now

void GrFontCountBuild();  // a text became a model

// The sheets of pixels that all texts share.
void GrFontReleaseSheets();  // the last font is gone
u32 GrFontSheetCount();
