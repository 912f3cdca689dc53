/*
 * Builds geosets for boxes, discs, cylinders and rectangles, and textures and materials of one
 * colour. Each shape collects vertices and 16-bit indices in a BuildShape on the stack, which then
 * creates the geoset; the model variants hand that geoset to CreateModel together with the
 * caller's material. Solid textures encode a single DXT block and use it for every level and cube
 * face. Handles made on the way are closed here, while the returned handle belongs to the caller.
 */
#include "engine/gr/model/grbuild.h"
#include "engine/gr/img/imgdxt.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/model/grmodel.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexcube.h"
#include <cmath>

// Passed to GrGeosetCreate as raw memory, so the order of the members has to match BUILD_FVF. The
// assertion below only compares the size.
struct BuildVertex {
    Coord3f position;
    Coord3f normal;
    Coord2f uv;
};
static constexpr GrFvf BUILD_FVF = GR_FVF_POSITION | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);
static_assert(sizeof(BuildVertex) == GrFvfGetStride(BUILD_FVF));

static constexpr Coord3f PLUS_Z = {0, 0, 1};
static constexpr Coord3f MINUS_Z = {0, 0, -1};
static constexpr f32 FULL_CIRCLE = 6.2831855f;
static constexpr u32 MIN_SEGMENTS = 3;
// A cylinder needs the most vertices: 2 * 16002 for the caps and 2 * 16001 for the side, 64006 in
// total, which still fits in 16 bits.
static constexpr u32 MAX_SEGMENTS = 16000;  // limit of 16-bit indices

struct BuildShape {
    TArray<BuildVertex> vertices;
    TArray<u16> indices;

    // The casts drop high bits silently, so callers must limit their vertex counts first. The
    // corners are ordered so that (b - a) x (c - a) points along the normal, provided that the
    // shape's limits are in ascending order.
    void AddTriangle(u32 a, u32 b, u32 c) {
        indices.Add(static_cast<u16>(a));
        indices.Add(static_cast<u16>(b));
        indices.Add(static_cast<u16>(c));
    }
    // The descriptor only points into the two arrays, which are destroyed with the BuildShape when
    // the builder returns.
    HGrGeoset CreateGeoset() {
        const GrGeosetDesc desc = {vertices.Count(), BUILD_FVF, vertices.Data(), indices.Count(),
                                   indices.Data()};
        return GrGeosetCreate(desc);
    }
};

// Takes over the geoset: its handle is closed even if the material is null or no model could be
// created. The material's handle remains the caller's. A null geoset is passed through as null, so
// builders need no check of their own.
static HGrModel CreateModel(HGrGeoset geoset, HGrMaterial material) {
    if (!geoset) return nullptr;
    const HGrModel model = VERIFY(material) ? GrModelCreate(geoset, material) : nullptr;
    HandleClose(geoset);
    return model;
}

// --- box ---------------------------------------------------------------------------------------------

// Coordinates are 0: minimum, 1: maximum, 2: centre.
struct BoxCorner {
    // Indices into the coordinate arrays of GrBuildBoxGeoset. Only x and y may be 2, as there is
    // no centre for z.
    u8 x, y, z;
    Coord3f normal;
    Coord2f uv;
};

// The middle half of the texture is wrapped around the sides; top and bottom use the rest.
static constexpr BoxCorner BOX_CORNERS[] = {
    {2, 2, 0, MINUS_Z, {0, 0}},
    {0, 0, 0, MINUS_Z, {0, 0.25f}},
    {1, 0, 0, MINUS_Z, {0.25f, 0.25f}},
    {1, 1, 0, MINUS_Z, {0.5f, 0.25f}},
    {0, 1, 0, MINUS_Z, {0.75f, 0.25f}},
    {2, 2, 1, PLUS_Z, {0, 1}},
    {0, 0, 1, PLUS_Z, {0, 0.75f}},
    {1, 0, 1, PLUS_Z, {0.25f, 0.75f}},
    {1, 1, 1, PLUS_Z, {0.5f, 0.75f}},
    {0, 1, 1, PLUS_Z, {0.75f, 0.75f}},
    {0, 0, 0, {0, -1, 0}, {0, 0.25f}},
    {1, 0, 0, {0, -1, 0}, {0.25f, 0.25f}},
    {0, 0, 1, {0, -1, 0}, {0, 0.75f}},
    {1, 0, 1, {0, -1, 0}, {0.25f, 0.75f}},
    {1, 0, 0, {1, 0, 0}, {0.25f, 0.25f}},
    {1, 1, 0, {1, 0, 0}, {0.5f, 0.25f}},
    {1, 0, 1, {1, 0, 0}, {0.25f, 0.75f}},
    {1, 1, 1, {1, 0, 0}, {0.5f, 0.75f}},
    {1, 1, 0, {0, 1, 0}, {0.5f, 0.25f}},
    {0, 1, 0, {0, 1, 0}, {0.75f, 0.25f}},
    {1, 1, 1, {0, 1, 0}, {0.5f, 0.75f}},
    {0, 1, 1, {0, 1, 0}, {0.75f, 0.75f}},
    {0, 1, 0, {-1, 0, 0}, {0.75f, 0.25f}},
    {0, 0, 0, {-1, 0, 0}, {1, 0.25f}},
    {0, 1, 1, {-1, 0, 0}, {0.75f, 0.75f}},
    {0, 0, 1, {-1, 0, 0}, {1, 0.75f}},
};

// Bottom and top are fans of four triangles around vertices 0 and 5. Each side has two triangles
// and four vertices of its own, since neighbouring sides need different normals. This also lets
// the last side end at u = 1 where the first one starts at u = 0.
static constexpr u16 BOX_INDICES[] = {0,  2,  1,  0,  3,  2,  0,  4,  3,  0,  1,  4,  5,  6,  7,  5,
                                      7,  8,  5,  8,  9,  5,  9,  6,  10, 11, 12, 12, 11, 13, 14, 15,
                                      16, 16, 15, 17, 18, 19, 20, 20, 19, 21, 22, 23, 24, 24, 23, 25};

HGrGeoset GrBuildBoxGeoset(const Coord3f & min, const Coord3f & max) {
    // Equal limits are accepted and give a flat box. NaN fails the comparisons and returns null.
    if (!VERIFY(max.x >= min.x && max.y >= min.y && max.z >= min.z)) return nullptr;
    // Ordered as the corner codes expect: x from -1 to 3 gives {-1, 3, 1}, so code 2 selects the
    // centre 1.
    const f32 x[] = {min.x, max.x, (min.x + max.x) * 0.5f};
    const f32 y[] = {min.y, max.y, (min.y + max.y) * 0.5f};
    const f32 z[] = {min.z, max.z};
    BuildShape shape;
    for (const BoxCorner & corner : BOX_CORNERS)
        shape.vertices.Add({{x[corner.x], y[corner.y], z[corner.z]}, corner.normal, corner.uv});
    shape.indices.AddArray(BOX_INDICES, ArrayLength(BOX_INDICES));
    return shape.CreateGeoset();
}

// --- round shapes ------------------------------------------------------------------------------------

HGrModel GrBuildDisc(const Coord3f & center, f32 radius, u32 segments, GrBuildUv uv, HGrMaterial material) {
    // Besides the index limit, this keeps the division by `segments` below from dividing by zero.
    if (!VERIFY(segments >= MIN_SEGMENTS && segments <= MAX_SEGMENTS)) return nullptr;
    const f32 centerUv = uv == GR_BUILD_UV_COVER ? 0.5f : 0;
    const f32 step = FULL_CIRCLE / static_cast<f32>(segments);
    BuildShape shape;
    shape.vertices.Add({center, MINUS_Z, {centerUv, centerUv}});
    f32 angle = 0;
    for (u32 i = 0; i < segments; ++i, angle += step) {
        const f32 x = std::cos(angle), y = std::sin(angle);
        // COVER flips v, so the rim point at the largest y gets v = 0: a quarter turn gives (0.5,
        // 0). The centred variant uses the point on the unit circle as it is.
        const Coord2f texCoord =
            uv == GR_BUILD_UV_COVER ? Coord2f{0.5f + 0.5f * x, 0.5f - 0.5f * y} : Coord2f{x, y};
        shape.vertices.Add({{center.x + radius * x, center.y + radius * y, center.z}, MINUS_Z, texCoord});
        // Vertex 0 is the centre and rim point i is vertex i + 1. The modulo closes the disc: with
        // 4 segments the last triangle is (0, 1, 4). A triangle may name a rim vertex that is only
        // added in the next pass.
        shape.AddTriangle(0, (i + 1) % segments + 1, i + 1);
    }
    return CreateModel(shape.CreateGeoset(), material);
}

HGrGeoset GrBuildCylinderGeoset(const Coord2f & center, f32 radius, f32 z0, f32 z1, u32 segments) {
    if (!VERIFY(segments >= MIN_SEGMENTS && segments <= MAX_SEGMENTS)) return nullptr;
    constexpr f32 PI = 3.1415927f;
    // Fraction of the texture that covers half of the side.
    const f32 sideFraction = std::atan2(std::abs(z1 - z0) / 2, radius) / PI;
    // v follows the angle seen from the middle of the cylinder. For radius 1 and height 2,
    // atan2(1, 1) / PI is 0.25, so the side runs from 0.25 to 0.75 and each cap gets a quarter.
    const f32 vTop = 0.5f + sideFraction, vBottom = 0.5f - sideFraction;
    const f32 step = FULL_CIRCLE / static_cast<f32>(segments);
    // Vertices of top or bottom: the centre, then the rim, whose first and last one coincide.
    const u32 capVertices = segments + 2;

    BuildShape shape;
    // Layout: top cap, bottom cap, then pairs of top and bottom vertices for the side. With 4
    // segments the caps start at 0 and 6, the side at 12, and there are 22 vertices. The code
    // below fills every one of them by index.
    shape.vertices.SetCount(2 * capVertices + 2 * (segments + 1));
    BuildVertex * v = shape.vertices.Data();
    v[0] = {{center.x, center.y, z1}, PLUS_Z, {0.5f, 1}};
    v[capVertices] = {{center.x, center.y, z0}, MINUS_Z, {0.5f, 0}};
    f32 angle = 0;
    for (u32 i = 0; i <= segments; ++i, angle += step) {
        if (i == segments) angle = 0;  // so that the seam closes exactly
        const f32 x = std::cos(angle), y = std::sin(angle);
        // The last rim point repeats the first position, but with u = 1. If they shared a vertex,
        // the last segment would run through the whole texture backwards.
        const f32 u = static_cast<f32>(i) / static_cast<f32>(segments);
        const Coord3f top = {center.x + radius * x, center.y + radius * y, z1};
        const Coord3f bottom = {top.x, top.y, z0};
        v[1 + i] = {top, PLUS_Z, {u, vTop}};
        v[capVertices + 1 + i] = {bottom, MINUS_Z, {u, vBottom}};
        // The side repeats the rim positions because its normals point outwards instead of along
        // z.
        v[2 * capVertices + 2 * i] = {top, {x, y, 0}, {u, vTop}};
        v[2 * capVertices + 2 * i + 1] = {bottom, {x, y, 0}, {u, vBottom}};
    }
    // No modulo is needed, since the rim has its own closing vertex.
    for (u32 i = 0; i < segments; ++i) shape.AddTriangle(0, i + 1, i + 2);
    // The reverse order of the top cap, as this one faces down.
    for (u32 i = 0; i < segments; ++i)
        shape.AddTriangle(capVertices, capVertices + i + 2, capVertices + i + 1);
    // Each segment joins its pair of vertices to the next pair, so the index advances by two.
    for (u32 i = 0, firstVertex = 2 * capVertices; i < segments; ++i, firstVertex += 2) {
        shape.AddTriangle(firstVertex, firstVertex + 1, firstVertex + 2);
        shape.AddTriangle(firstVertex + 2, firstVertex + 1, firstVertex + 3);
    }
    return shape.CreateGeoset();
}

HGrModel GrBuildCylinder(const Coord2f & center, f32 radius, f32 z0, f32 z1, u32 segments,
                         HGrMaterial material) {
    return CreateModel(GrBuildCylinderGeoset(center, radius, z0, z1, segments), material);
}

// --- rectangle ---------------------------------------------------------------------------------------

HGrGeoset GrBuildQuadGeoset(const Rect2f & rect, f32 z, GrBuildUv uv) {
    // The texture's first row is at y1.
    const Rect2f texRect = uv == GR_BUILD_UV_COVER ? Rect2f{0, 1, 1, 0} : Rect2f{-1, -1, 1, 1};
    // The corner (x0, y0) gets texture coordinates (0, 1) with COVER and (-1, -1) otherwise.
    BuildShape shape;
    shape.vertices.Add({{rect.x0, rect.y0, z}, MINUS_Z, {texRect.x0, texRect.y0}});
    shape.vertices.Add({{rect.x0, rect.y1, z}, MINUS_Z, {texRect.x0, texRect.y1}});
    shape.vertices.Add({{rect.x1, rect.y0, z}, MINUS_Z, {texRect.x1, texRect.y0}});
    shape.vertices.Add({{rect.x1, rect.y1, z}, MINUS_Z, {texRect.x1, texRect.y1}});
    // Both triangles share the diagonal between vertices 1 and 2.
    shape.AddTriangle(0, 1, 2);
    shape.AddTriangle(2, 1, 3);
    return shape.CreateGeoset();
}

HGrModel GrBuildQuad(const Rect2f & rect, f32 z, GrBuildUv uv, HGrMaterial material) {
    return CreateModel(GrBuildQuadGeoset(rect, z, uv), material);
}

// --- plain colours -----------------------------------------------------------------------------------

static constexpr Coord2u SOLID_DIMS = {4, 4};
// 4 x 4, 2 x 2 and 1 x 1 pixels. A DXT block covers 4 x 4, so each level takes exactly one.
static constexpr u32 SOLID_LEVELS = 3;

// Encodes a block of one colour, which is used for all levels. Returns its format.
static GrFormat MakeSolidBlock(u32 color, u8 (&block)[16]) {
    const u32 alpha = color >> 24;
    // DXT1 can express only opaque or fully transparent texels, so an alpha such as 0x80 needs
    // DXT5.
    const GrFormat format = alpha && alpha != 0xFF ? GR_FORMAT_DXT5 : GR_FORMAT_DXT1;
    const ImgDxtColorHalf colorHalf = ImgDxtEncodeSolid(color, format == GR_FORMAT_DXT1);
    if (!alpha) {
        std::memset(block, 0xFF, sizeof(block));  // equal colours, and the transparent code for all texels
    } else if (format == GR_FORMAT_DXT1) {
        // A DXT1 block has 8 bytes; the rest of the buffer stays unset.
        MemStore(block, colorHalf);
    } else {
        // DXT5 stores the alpha half before the colour half.
        MemStore(block, ImgDxtEncodeSolidAlpha(alpha));
        MemStore(block + 8, colorHalf);
    }
    return format;
}

HGrTexture GrTextureCreateSolid(u32 color) { return GrTextureCreateSolidEx(color, 0); }

HGrTexture GrTextureCreateSolidEx(u32 color, u32 textureFlags) {
    u8 block[16];
    const GrFormat format = MakeSolidBlock(color, block);
    // All three levels point to the same block; a null entry follows them.
    u8 * levels[] = {block, block, block, nullptr};
    return GrTextureCreate(levels, format, SOLID_DIMS, SOLID_LEVELS, textureFlags);
}

HGrTextureCube GrTextureCubeCreateSolid(u32 color, u32 textureFlags) {
    u8 block[16];
    const GrFormat format = MakeSolidBlock(color, block);
    u8 * levels[] = {block, block, block, nullptr};
    // The six faces share one list of levels.
    u8 ** faces[] = {levels, levels, levels, levels, levels, levels};
    return GrTextureCubeCreate(faces, format, SOLID_DIMS, SOLID_LEVELS, textureFlags);
}

HGrMaterial GrMaterialCreateSolid(u32 color, u32 materialFlags, u32 textureFlags) {
    const HGrTexture texture = GrTextureCreateSolidEx(color, textureFlags);
    if (!texture) return nullptr;
    constexpr u32 TEX_FLAGS = 0;
    // Only a fully opaque colour replaces what is behind it; alpha 0 is blended as well.
    const HGrMaterial material = GrMaterialCreate(
        texture, color >> 24 == 0xFF ? GR_TEXOP_LOAD : GR_TEXOP_BLEND_ALPHA, TEX_FLAGS, materialFlags);
    // Closed whether or not the material was created, so a failure leaves no texture handle
    // behind.
    HandleClose(texture);
    return material;
}
