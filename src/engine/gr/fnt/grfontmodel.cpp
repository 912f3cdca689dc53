/*
 * Turns a line of text into a model of textured quads. GrFontBuildModel lays out the text, clips
 * it in font pixels, draws the visible part into one grey image, and splits that into bands, which
 * are packed into pages. Each page becomes a region of a shared texture sheet, with one material
 * and one geoset that has a quad per band. The layout has to come first, since loading glyphs can
 * change the thresholds that the colour ramp is made from. The sheets are shared by all texts
 * until GrFontReleaseSheets drops them.
 */
#include "base/rtl/prop.h"
#include "engine/gr/fnt/grfontint.h"
#include "engine/gr/model/grmodelint.h"
#include "engine/gr/tex/grtexsheet.h"
#include <cmath>
#include <memory>

static constexpr GrFormat FORMAT = GR_FORMAT_ARGB4444;
static constexpr u32 PIXEL_BYTES = 2;
static constexpr u32 LEVELS = 1;

// --- Sheets ------------------------------------------------------------------------------------------

static std::vector<std::unique_ptr<GrTextureSheet>> & GetSheets() {
    static std::vector<std::unique_ptr<GrTextureSheet>> s_sheets;
    return s_sheets;
}

// Only drops the list's ownership of the sheets; the next text starts again with a new one.
void GrFontReleaseSheets() { GetSheets().clear(); }
u32 GrFontSheetCount() { return static_cast<u32>(GetSheets().size()); }

// Copies the top left part of an image into the first sheet with enough space.
static GrRef<GrTexture> AddToSheets(Coord2u regionDims, ImgBits image, Coord2u imageDims, GrRectu * rect) {
    // AllocBits returns null if a sheet has no room for the region, and then the next one is
    // tried. `rect` receives the place in the sheet, which WriteQuad needs for the texture
    // coordinates.
    for (const auto & sheet : GetSheets()) {
        if (GrTexture * texture = sheet->AllocBits(regionDims, image, FORMAT, imageDims, LEVELS, rect))
            return GrRef<GrTexture>(texture);
    }
    static constexpr Coord2u SHEET_DIMS = {FONT_MAX_CX, FONT_MAX_CY};
    GetSheets().push_back(std::make_unique<GrTextureSheet>(SHEET_DIMS, FORMAT, GR_TEXTURE_NO_MIPS));
    return GrRef<GrTexture>(
        GetSheets().back()->AllocBits(regionDims, image, FORMAT, imageDims, LEVELS, rect));
}

// --- Building ----------------------------------------------------------------------------------------

namespace {

struct Vertex {
    static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_TEXCOORDS(1);
    f32 x, y, z;
    f32 u, v;
};
// The vertices are passed to GrGeoset::Create as raw memory described by FVF, so the struct must
// not have padding.
static_assert(sizeof(Vertex) == GrFvfGetStride(Vertex::FVF));
constexpr u32 QUAD_VERTICES = 4;
constexpr u32 QUAD_INDICES = 6;

// Position, height and clip rectangle of a line, in the caller's units.
struct LinePlacement {
    f32 height;
    Coord3f position;
    Rect2f clip;

    // A line clipped at the left or bottom starts at the clip edge. y grows upwards, so position
    // is the bottom left corner of the line.
    f32 Left() const { return std::max(position.x, clip.x0); }
    f32 Bottom() const { return std::max(position.y, clip.y0); }
};

}  // namespace

// Compares before converting, because converting a float outside the range of i32 is undefined.
// The negated comparison also turns NaN into 0.
static i32 ClampPixels(f32 pixels, i32 limit) {
    return !(pixels > 0) ? 0 : pixels < static_cast<f32>(limit) ? static_cast<i32>(pixels) : limit;
}

// The part of a text that is inside the clip rectangle, in font pixels; all 0 if there is none.
static FontRect ClipText(i32 columns, i32 rows, const LinePlacement & placement) {
    const f32 rowCount = static_cast<f32>(rows);
    // With 16 rows and a height of 8 this is 2. A clip edge 3 units right of the position then
    // gives left = 6, and one 10.25 units right gives 20.5, rounded up to column 21. The other
    // sides round down what they cut off, so partly visible pixels stay on all sides.
    const f32 pixelsPerUnit = rowCount / placement.height;
    const f32 width = static_cast<f32>(columns) / pixelsPerUnit;
    const Coord3f & position = placement.position;
    const Rect2f & clip = placement.clip;
    FontRect rect = {0, 0, columns, rows};
    if (position.x < clip.x0) rect.left = ClampPixels((clip.x0 - position.x) * pixelsPerUnit, columns);
    if (position.x + width > clip.x1)
        rect.right = ClampPixels(std::ceil((clip.x1 - position.x) * pixelsPerUnit), columns);
    // Rows count downwards from the top while y grows upwards, so clip.y0 limits the bottom row
    // and clip.y1 the top row.
    if (position.y < clip.y0) rect.bottom = rows - ClampPixels((clip.y0 - position.y) * pixelsPerUnit, rows);
    if (position.y + placement.height > clip.y1)
        rect.top = ClampPixels((position.y + placement.height - clip.y1) * pixelsPerUnit, rows);
    return rect.left < rect.right && rect.top < rect.bottom ? rect : FontRect{0, 0, 0, 0};
}

// The texture coordinates are half a texel inside, so that filtering does not read neighbouring texts of the sheet.
static void WriteQuad(const FontBand & band, f32 left, const LinePlacement & placement, f32 pixelsPerUnit,
                      const GrRectu & textureRect, Vertex * quad) {
    // Used for both u and v, which relies on the sheets being as high as they are wide.
    static constexpr f32 TEXEL = 1.0f / FONT_MAX_CX;
    const f32 columns = static_cast<f32>(band.Columns()), rows = static_cast<f32>(band.Rows());
    // Here pixelsPerUnit is the size of a font pixel in the caller's units, the reciprocal of the
    // value in ClipText: 0.5 for a height of 8 and 16 rows. From the centre of the first texel to
    // that of the last there are only columns - 1 texels, so the quad is that wide too.
    const f32 x[] = {left, left + pixelsPerUnit * (columns - 1)};
    const f32 y[] = {placement.Bottom() + pixelsPerUnit * rows, placement.Bottom()};
    const f32 u = static_cast<f32>(textureRect.x0) + 0.5f,
              v = static_cast<f32>(textureRect.y0 + band.pageRow) + 0.5f;
    for (u32 i = 0; i < QUAD_VERTICES; ++i) {
        // Corners are ordered top left, top right, bottom left, bottom right, as the index pattern
        // in CreateQuads expects.
        const u32 column = i % 2, row = i / 2;
        quad[i] = {x[column], y[row], placement.position.z, (column ? u + columns - 1 : u) * TEXEL,
                   (row ? v + rows : v) * TEXEL};
    }
}

static GrRef<GrGeoset> CreateQuads(const TArray<Vertex> & vertices) {
    static constexpr u16 quad[QUAD_INDICES] = {0, 1, 2, 2, 1, 3};
    TArray<u16> indices;
    for (u32 first = 0; first < vertices.Count(); first += QUAD_VERTICES) {
        // The second quad gets 4, 5, 6, 6, 5, 7. Indices have 16 bits, so a page must not have
        // more than 65536 vertices.
        for (const u16 corner : quad) indices.Add(static_cast<u16>(first + corner));
    }
    return GrRef<GrGeoset>(GrGeoset::Create(
        {vertices.Count(), Vertex::FVF, vertices.Data(), indices.Count(), indices.Data()}, 0));
}

static GrRef<GrMaterial> CreateMaterial(GrTexture * texture) {
    static constexpr GrTexOp TEXTURE_OP = GR_TEXOP_BLEND_ALPHA;
    static constexpr u32 TEXTURE_FLAGS = GR_TEXFLAG_MODULATE_ARG | GR_TEXFLAG_CONSTANT_COLOR |
                                         GR_TEXFLAG_CONSTANT_ALPHA | GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V;
    static constexpr u32 MATERIAL_FLAGS = GR_MATERIAL_NO_DEPTH_TEST | GR_MATERIAL_NO_DEPTH_WRITE |
                                          GR_MATERIAL_DISABLE_CULLING | GR_MATERIAL_NO_FOG |
                                          GR_MATERIAL_NO_MULTISAMPLE;
    return GrMaterialCreateLayered(1, &texture, &TEXTURE_OP, &TEXTURE_FLAGS, GR_SAME_TEX_COORDS,
                                   GR_SAME_TEX_TRANSFORM, MATERIAL_FLAGS, GR_SORT_DEFAULT);
}

namespace {

// A text drawn in greys, and the colours to convert it to.
struct DrawnText {
    FontGreyImage greys;
    u32 flags;
    const u32 * ramp;
};

}  // namespace

// Converts the bands of a page to coloured pixels, and adds them to a sheet.
static GrRef<GrTexture> CreatePageTexture(const DrawnText & text, const FontBands & bands, u32 page,
                                          GrRectu * rect) {
    const Coord2u dims = bands.GetPageDims(page);
    // Zeroed, because bands need not cover the whole page and the rest must stay transparent.
    const ImgBits image = ImgAlloc(FORMAT, dims, LEVELS, IMG_NO_PALETTE, MEM_FLAG_ZERO);
    for (u32 i = bands.FirstBand(page); i < bands.FirstBand(page + 1); ++i) {
        const FontBand band = bands.GetBand(i);
        // Column 0 of the grey image is the left edge of the first band, hence the subtraction.
        FontConvert(&text.greys, band.rect.left - bands.GetBand(0).rect.left, band.Columns(), text.flags,
                    text.ramp,
                    {.levels = image, .levelCount = LEVELS, .width = dims.x, .bytesPerPixel = PIXEL_BYTES},
                    {0, band.pageRow});
    }
    // A single band only takes the rows that it needs, plus one for effects.
    static constexpr u32 ROW_STEP = 4;
    const u32 rows = static_cast<u32>(bands.GetBand(0).Rows());
    // Rounds up to a multiple of 4 that is at least rows + 1: 15 rows take 16, and 16 rows take
    // 20. The page height is the limit.
    const u32 usedRows =
        bands.Count() == 1 ? std::min(dims.y, (rows + ROW_STEP) / ROW_STEP * ROW_STEP) : dims.y;
    GrRef<GrTexture> texture = AddToSheets({dims.x, usedRows}, image, dims, rect);
    MemFree(image);
    return texture;
}

static GrModel * CreateModel(const DrawnText & text, const FontBands & bands, const LinePlacement & placement,
                             f32 pixelsPerUnit) {
    // Carried on across pages, because the bands continue the line from one page to the next.
    f32 left = placement.Left();
    // These references keep the objects alive until the model's constructor has received the plain
    // pointers.
    std::vector<GrRef<GrGeoset>> quads;
    std::vector<GrRef<GrMaterial>> materials;
    TArray<GrIdObject *> modelGeometry;
    TArray<GrMaterial *> modelMaterials;
    for (u32 page = 0; page < bands.GetPageCount(); ++page) {
        GrRectu rect;
        materials.push_back(CreateMaterial(CreatePageTexture(text, bands, page, &rect).Get()));
        TArray<Vertex> vertices;
        for (u32 i = bands.FirstBand(page); i < bands.FirstBand(page + 1); ++i) {
            const FontBand band = bands.GetBand(i);
            WriteQuad(band, left, placement, pixelsPerUnit, rect, vertices.AddUninit(QUAD_VERTICES));
            // The same width as the quad that WriteQuad has just made, so the next quad begins
            // exactly where this one ends.
            left += pixelsPerUnit * static_cast<f32>(band.Columns() - 1);
        }
        quads.push_back(CreateQuads(vertices));
        modelGeometry.Add(quads.back().Get());
        modelMaterials.Add(materials.back().Get());
    }
    return new GrModel(bands.GetPageCount(), modelGeometry.Data(), modelMaterials.Data());
}

HGrModel GrFontBuildModel(HGrFont handle, const char16_t * text, u32 charCount, f32 height,
                          const Coord3f & position, const Rect2f & clip, u32 color, u32 flags) {
    static constexpr u32 RENDER_GROUP = 6;
    auto * font = HandleGetObject<GrFont>(handle, GrFont::ACCESS_KEY);
    // ClipText divides by the height. The comparison also rejects NaN.
    if (!VERIFY(font) || !VERIFY(text) || !VERIFY(height > 0)) return nullptr;
    GrFontAddToBuildCount();
    TArray<GrFontItem> items;
    const GrFontExtent extent = GrFontLayout(font, text, charCount, GR_FONT_MAX_WIDTH, flags, &items);
    const LinePlacement placement = {height, position, clip};
    const FontBands bands(ClipText(extent.width, font->Height(), placement));
    const FontRect rect = bands.GetBorderedRect();
    // One row more than the rectangle, since the quads reach one row below the text for effects.
    DrawnText drawnText = {{rect.right - rect.left, rect.bottom - rect.top + 1},
                           flags,
                           FontGetRamp(FORMAT, color, font->Thresholds())};
    GrFontDrawLine(*font, items, flags, rect, &drawnText.greys);

    // The last argument is the size of a font pixel in the caller's units.
    GrModel * model = CreateModel(drawnText, bands, placement, height / static_cast<f32>(font->Height()));
    model->renderGroup = RENDER_GROUP;
    model->combiner.SetTransform(0, GR_MATRIX_IDENTITY, model->tag);
    return GrModelMakeHandle(model);
}
