/*
 * Builds and draws the map's geometry in a plane where y grows upwards, so map y is negated on the
 * way in. MapScene sets up camera and view for a visible rectangle and draws models with them.
 * MapQuads collects textured rectangles, from which the tile grid and the quad over the world are
 * made, and MapEdgeFade darkens the surroundings of a rectangle. The functions that return a model
 * or geoset leave its handle to the caller, who has to close it.
 */
#include "qv/ui/game/map/mapdraw.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"

// --- Drawing ----------------------------------------------------------------------------------------

MapScene::MapScene(const Rect2f & visibleRect) {
    constexpr f32 DEPTH = 1;
    // Moves the view instead of the projection: this keeps coordinates near 0, where they are precise.
    const Coord2f size = {MathMax(visibleRect.x1 - visibleRect.x0, 1.0f),
                          MathMax(visibleRect.y1 - visibleRect.y0, 1.0f)};
    // size is at least 1 in each direction, so an empty rectangle still gives a projection with an
    // extent.
    GrTransformOrtho(GR_TRANSFORM_CAMERA, {0, 0, size.x, size.y}, DEPTH);
    // For a visible part from (1000, 600) to (1800, 1200), the map's point (1000, 600) is at
    // (1000, -600) in the plane. The translation by (-1000, 1200) moves it to (0, 600), the top
    // left of a view of 800 by 600.
    GrTransformTranslate(GR_TRANSFORM_VIEW, {-visibleRect.x0, visibleRect.y1, 0});
}
void MapScene::Draw(u32 count, const HGrModel * models) const {
    if (!count) return;
    GrModelsCaptureTransform(count, models);
    GrDeviceDrawModels(GR_DEFAULT_DEVICE, count, models);
}

HGrModel MapCreateModel(HGrGeoset geoset, HGrMaterial material) {
    const HGrModel model = GrModelCreate(geoset, material);
    MapSetModelTransform(model, {0, 0}, 1);
    return model;
}

void MapSetModelTransform(HGrModel model, const Coord2f & point, f32 size, f32 angle) {
    // The scope keeps these changes from affecting other models. The order matters: size and angle
    // apply around the model's own origin, and the result is moved to the point, so the offset
    // itself is neither scaled nor turned.
    const GrTransformScope<GR_TRANSFORM_MODEL> scope;
    GrTransformTranslate(GR_TRANSFORM_MODEL, {point.x, -point.y, 0});
    if (angle != 0) GrTransformRotate(GR_TRANSFORM_MODEL, angle, {0, 0, -1});
    GrTransformScaleUniform(GR_TRANSFORM_MODEL, size);
    GrModelSetTransform(model, MAP_SUBMODEL);
}

// --- Shapes -----------------------------------------------------------------------------------------

void MapQuads::Add(const Rect2f & rect, const Rect2f & textureRect) {
    // Corners in the order in which they are added: 0 top left, 1 bottom left, 2 top right, 3
    // bottom right. In the plane y1 is the upper edge, so it is paired with y0 of the texture.
    constexpr u16 CORNERS[] = {0, 1, 2, 2, 1, 3};
    const u32 firstVertex = m_vertices.Count();
    // A rectangle that does not fit is dropped whole, so no index wraps round. 16383 rectangles
    // fit; the next would start at vertex 65532, and 65532 + 4 exceeds 65535.
    if (firstVertex + 4 > 0xFFFF) return;  // indices have 16 bits
    m_vertices.Add({{rect.x0, rect.y1, 0}, {textureRect.x0, textureRect.y0}});
    m_vertices.Add({{rect.x0, rect.y0, 0}, {textureRect.x0, textureRect.y1}});
    m_vertices.Add({{rect.x1, rect.y1, 0}, {textureRect.x1, textureRect.y0}});
    m_vertices.Add({{rect.x1, rect.y0, 0}, {textureRect.x1, textureRect.y1}});
    for (const u16 corner : CORNERS) m_indices.Add(static_cast<u16>(firstVertex + corner));
}
HGrGeoset MapQuads::CreateGeoset() const {
    if (m_indices.IsEmpty()) return nullptr;
    return GrGeosetCreate({.vertexCount = m_vertices.Count(),
                           .fvf = MAP_FVF,
                           .vertices = m_vertices.Data(),
                           .indexCount = m_indices.Count(),
                           .indices = m_indices.Data()});
}

HGrModel GmMapBuildTileGrid(const MapTileGrid & grid, const HGrMaterial * materials) {
    const f32 tileTexels = static_cast<f32>(grid.tileTexels), halfTexel = 0.5f / tileTexels;
    // Derived from the width alone and used in both directions, so texels are square. The height
    // of the grid follows from its rows, and rect.y0 is not read.
    const f32 texelSize = (grid.rect.x1 - grid.rect.x0) / (static_cast<f32>(grid.tiles.x) * tileTexels);
    // With 4 tiles of 256 texels over a width of 1024, a texel measures 1. Overlapping tiles are
    // then 255 apart, so that the shared texels coincide, and others 256.
    const f32 tileSize = (tileTexels - (grid.isOverlapping ? 1.0f : 0.0f)) * texelSize;
    TArray<HGrGeoset> geosets;
    for (u32 row = 0; row < grid.tiles.y; ++row)
        for (u32 column = 0; column < grid.tiles.x; ++column) {
            const f32 x = grid.rect.x0 + static_cast<f32>(column) * tileSize;
            const f32 y = grid.rect.y1 - static_cast<f32>(row) * tileSize;
            MapQuads quad;
            // The texture runs from the centre of the first texel to the centre of the last, so
            // filtering does not reach past the tile's edge. For 256 texels that is a span of 255,
            // the size of an overlapping tile.
            quad.Add({x, y - tileSize, x + tileSize, y},
                     {halfTexel, halfTexel, 1 - halfTexel, 1 - halfTexel});
            geosets.Add(quad.CreateGeoset());
        }
    if (geosets.IsEmpty()) return nullptr;
    // Each tile is a submodel of its own, so materials must hold tiles.x * tiles.y entries, row by
    // row from the top left.
    const HGrModel model = GrModelCreate(geosets.Count(), geosets.Data(), materials);
    MapSetModelTransform(model, {0, 0}, 1);
    // These handles belong to this function and are released once the model has been created from
    // them.
    for (const HGrGeoset geoset : geosets) HandleClose(geoset);
    return model;
}

HGrModel GmMapBuildQuad(Coord2u worldChunks, HGrMaterial material) {
    constexpr f32 CHUNK_SIZE = 512;
    const f32 width = static_cast<f32>(worldChunks.x) * CHUNK_SIZE,
              height = static_cast<f32>(worldChunks.y) * CHUNK_SIZE;
    MapQuads quad;
    // The world extends from 0 down to -height. A world of 4 by 2 chunks measures 2048 by 1024, so
    // the texture is used down to 0.5 and is not stretched. worldChunks.x must not be 0, as the
    // width is a divisor.
    quad.Add({0, -height, width, 0}, {0, 0, 1, height / width});
    const HandleOwner<HGrGeoset> geoset = quad.CreateGeoset();
    return MapCreateModel(geoset, material);
}

// --- Edge fade --------------------------------------------------------------------------------------

constexpr u32 RAMP_TEXELS = 32;  // from hidden to visible

static HGrMaterial CreateFadeMaterial() {
    constexpr u32 SORT_LAST = 15;  // drawn on top
    // Multiplying by GREY_STEP repeats a value in red, green and blue. Row 15 gets 255 - 255 * 15
    // / 31 = 132, or 0x84, which is stored as 0xFF848484.
    constexpr u32 BYTES_PER_TEXEL = 4, BLACK = 0xFF000000, GREY_STEP = 0x010101;
    const ImgBits bits = GrImageAlloc(GR_FORMAT_ARGB8888, {RAMP_TEXELS, RAMP_TEXELS}, MAP_IMAGE_LEVELS);
    // Each row has one grey, from white at the top to black at the bottom.
    for (u32 texel = 0; texel < RAMP_TEXELS * RAMP_TEXELS; ++texel)
        MemStore(bits[0] + usize{texel} * BYTES_PER_TEXEL,
                 BLACK | (255 - 255 * (texel / RAMP_TEXELS) / (RAMP_TEXELS - 1)) * GREY_STEP);
    const MapTexture texture =
        GrTextureCreate(bits, GR_FORMAT_ARGB8888, {RAMP_TEXELS, RAMP_TEXELS}, MAP_IMAGE_LEVELS,
                        GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    // With this operation white hides the map and black leaves it unchanged, which is why the ramp
    // starts with white for the hidden side.
    return FrameMaterialCreate(texture, GR_TEXOP_MODULATE_INV, MAP_TEXFLAGS, SORT_LAST);
}

// Four fading bands inside the rectangle, and the hidden area outside.
static HGrGeoset CreateFadeGeoset(const Rect2f & rect, f32 fadeWidth, const Rect2f & coveredRect) {
    // Both points lie at the centre of a row, the first and the last, so filtering gives pure
    // white or black there. The 0.5 across is arbitrary, since a row has a single grey.
    constexpr Coord2f HIDDEN_UV = {0.5f, 0.5f / RAMP_TEXELS}, CLEAR_UV = {0.5f, 1 - 0.5f / RAMP_TEXELS};
    // First the bands that fade along the edges (12), then the corners of the hidden area around them (4).
    const MapVertex vertices[] = {{{rect.x0, rect.y1, 0}, HIDDEN_UV},
                                  {{rect.x0 + fadeWidth, rect.y1, 0}, CLEAR_UV},
                                  {{rect.x0, rect.y0, 0}, HIDDEN_UV},
                                  {{rect.x0 + fadeWidth, rect.y0, 0}, CLEAR_UV},
                                  {{rect.x1 - fadeWidth, rect.y1, 0}, CLEAR_UV},
                                  {{rect.x1, rect.y1, 0}, HIDDEN_UV},
                                  {{rect.x1 - fadeWidth, rect.y0, 0}, CLEAR_UV},
                                  {{rect.x1, rect.y0, 0}, HIDDEN_UV},
                                  {{rect.x0, rect.y1 - fadeWidth, 0}, CLEAR_UV},
                                  {{rect.x1, rect.y1 - fadeWidth, 0}, CLEAR_UV},
                                  {{rect.x0, rect.y0 + fadeWidth, 0}, CLEAR_UV},
                                  {{rect.x1, rect.y0 + fadeWidth, 0}, CLEAR_UV},
                                  {{coveredRect.x0, coveredRect.y1, 0}, HIDDEN_UV},
                                  {{coveredRect.x1, coveredRect.y1, 0}, HIDDEN_UV},
                                  {{coveredRect.x0, coveredRect.y0, 0}, HIDDEN_UV},
                                  {{coveredRect.x1, coveredRect.y0, 0}, HIDDEN_UV}};
    // The first 24 indices are the left, right, top and bottom bands, which overlap in the
    // corners. The other 24 join the corners 0, 2, 5 and 7 of the rectangle to the outer corners
    // 12 to 15, on the same four sides. The middle has no triangles and stays clear.
    static constexpr u16 INDICES[] = {0, 1, 3,  0,  3,  2,  4, 5,  7,  4, 7,  6,  0,  5,  9,  0,
                                      9, 8, 10, 11, 7,  10, 7, 2,  12, 0, 2,  12, 2,  14, 13, 15,
                                      5, 5, 15, 7,  12, 13, 5, 12, 5,  0, 14, 2,  15, 2,  7,  15};
    return GrGeosetCreate({.vertexCount = ArrayLength(vertices),
                           .fvf = MAP_FVF,
                           .vertices = vertices,
                           .indexCount = ArrayLength(INDICES),
                           .indices = INDICES});
}

void MapEdgeFade::Build(const Rect2f & rect, f32 fadeWidth, const Rect2f & coveredRect) {
    const HandleOwner<HGrGeoset> geoset = CreateFadeGeoset(rect, fadeWidth, coveredRect);
    // Later calls replace only the shape. The model, its material and its transform remain, so a
    // handle obtained from Model stays valid.
    if (m_model) return GrModelSetSubmodelGeoset(m_model, MAP_SUBMODEL, geoset);
    const MapMaterial material = CreateFadeMaterial();
    m_model = MapCreateModel(geoset, material);
}
