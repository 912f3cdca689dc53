/*
 * Turns the tile types of a map into the textures and materials that its chunks are drawn with.
 * The constructor loads the arts and joins them in the atlas, which all chunks share.
 * BuildMaterials then runs as a coroutine for one chunk: it bakes the light and, for a far chunk,
 * the colours, looks for a reflection and hands the textures to CreateMaterial. The functions at
 * the end set shader constants, which do not depend on a chunk.
 */
#include "engine/map/terrain/tex/trntex.h"
#include "engine/gr/core/grdev.h"
#include "engine/gr/mat/grmatbuiltin.h"
#include "engine/gr/mat/grmatconst.h"
#include "engine/gr/model/grbuild.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/map/terrain/trnint.h"

GR_BUILTIN_MATERIAL(terrainnear);
GR_BUILTIN_MATERIAL(terrainplain);
GR_BUILTIN_MATERIAL(terrainfar);
GR_BUILTIN_MATERIAL(terrainnearshine);
GR_BUILTIN_MATERIAL(terrainfarshine);

constexpr u32 FLAT_NORMAL = 0xFF8080FF;  // straight up

// Budget that BuildMaterials requests before each piece of work. The light is indexed by level,
// and a coarser level costs about half as much as the one before.
constexpr i32 LIGHT_COSTS[TRN_LOD_LEVELS] = {500, 250, 120, 60};
constexpr i32 COLOR_STEP_COST = 300;
constexpr i32 MATERIAL_COST = 150;

TrnTex::TrnTex(const TrnData & terrain, u32 mapFlags, const MapFileNames & names) {
    // The first name may be that of the normal map.
    const u32 firstTileName = mapFlags & MAP_FLAG_SHINE && names.Count() ? 1 : 0;
    if (firstTileName) m_normalMap = GrTextureCreateFromFile(names[0]);

    // With 5 types and 2 tile files, namedTypes is 2 and artCount is 3, so types 2, 3 and 4 all
    // use the white art at index 2.
    const u32 typeCount = terrain.priorities.Count(),
              namedTypes = std::min(names.Count() - firstTileName, typeCount);
    // All types without a file share one white art, the last one.
    const u32 artCount = namedTypes + (namedTypes < typeCount ? 1 : 0);
    // m_arts keeps pointers into this array, so it must not be reallocated while they are in use.
    m_artStore = std::make_unique<TrnTileArt[]>(artCount);
    for (u32 i = 0; i < artCount; ++i) {
        if (i < namedTypes)
            m_artStore[i].Load(names[firstTileName + i]);
        else
            m_artStore[i].MakeWhite();
    }
    for (u32 i = 0; i < typeCount; ++i) {
        m_arts.Add(&m_artStore[std::min(i, artCount - 1)]);
        m_tileColors.Add(m_arts[i]->Color());
    }
    // Only the last art can be repeated, so the first artCount entries of m_arts are exactly the
    // distinct ones.
    m_atlas.Create(artCount, m_arts.Data());
}

TrnTex::~TrnTex() {
    HandleCloseSafe(m_normalMap);
    HandleCloseSafe(m_overlay);
}

const u16 * TrnTex::TileColors(u32 * count) const {
    *count = m_tileColors.Count();
    return m_tileColors.Data();
}

// Null removes the overlay. Only materials created afterwards take the change into account.
void TrnTex::SetOverlay(HGrTexture texture) {
    HandleCloseSafe(m_overlay);
    m_overlay = texture ? HandleDuplicate(texture) : nullptr;
}

// --- Materials of a chunk ---------------------------------------------------------------------------

// Returns the cube map that wet ground reflects. Null: the chunk is dry, or the map has none.
static HGrTexture FindReflection(const TerrainRecord & terrain, Coord2u chunk) {
    const TrnShine & shine = terrain.data.shine;
    const f32 lowest = terrain.ranges[chunk.y * terrain.data.Chunks().x + chunk.x].lowest;
    // Heights count downwards, hence the minus sign: if shine.height is 40 and the lowest point is
    // at -50, the whole chunk lies above the wet zone.
    if (!terrain.data.hasShine || !shine.strength || -lowest > shine.height) return nullptr;
    const Coord2f corner = terrain.CornerPosition(chunk.x * MAP_CHUNK_TILES, chunk.y * MAP_CHUNK_TILES);
    return MapCubeMapFind({corner.x, corner.y, lowest});
}

// The work can be suspended at each co_await. The coroutine holds only a reference to the terrain
// and a pointer to this object, so both must outlive it, just like *materials.
TrnWork TrnTex::BuildMaterials(const TerrainRecord & terrain, Coord2u chunk, u32 level, bool isNear,
                               TrnMaterials * materials) const {
    const u32 lightSide = TrnLightSide(level), colorSide = TrnColorSide(level);
    co_await TrnBudget{LIGHT_COSTS[level]};
    materials->light =
        GrTextureCreate(TrnBakeLight(terrain.data, chunk, level), GR_FORMAT_DXT5, {lightSide, lightSide},
                        ImgCalcLevelCount({lightSide, lightSide}), GR_TEXTURE_TRANSFER_OWNERSHIP);
    HGrTexture colors = m_atlas.Texture();
    // Owns the baked texture only, because the atlas texture belongs to m_atlas. It must last
    // until the materials are created, and as a local of the coroutine it is also released if the
    // work is destroyed while suspended.
    HandleOwner<HGrTexture> bakedColors;
    if (!isNear) {
        TrnColorBaker baker(terrain.data, chunk, level);
        do {
            // Requested again for each step, so that a long bake can be interrupted between steps.
            co_await TrnBudget{COLOR_STEP_COST};
        } while (!baker.Step(m_arts.Data()));
        colors = GrTextureCreate(baker.Take(), GR_FORMAT_DXT1, {colorSide, colorSide},
                                 ImgCalcLevelCount({colorSide, colorSide}),
                                 GR_TEXTURE_TRANSFER_OWNERSHIP | GR_TEXTURE_NO_DETAIL_REDUCTION);
        bakedColors = colors;
    }
    co_await TrnBudget{MATERIAL_COST};
    const HGrTexture cubeMap = FindReflection(terrain, chunk);
    const auto create = [&](TrnPart part) {
        return CreateMaterial(colors, materials->light, cubeMap, isNear, part);
    };
    materials->parts[TRN_PART_BLENDED] = create(TRN_PART_BLENDED);
    // A far chunk leaves this entry as it was.
    if (isNear) materials->parts[TRN_PART_PLAIN] = create(TRN_PART_PLAIN);
}

HGrMaterial TrnTex::CreateMaterial(HGrTexture colors, HGrTexture light, HGrTexture cubeMap, bool isNear,
                                   TrnPart part) const {
    if (display == TRN_DISPLAY_OVERLAY && m_overlay) {
        // The terrain without light, plus the overlay texture.
        constexpr u32 CLAMPED = GR_TEXFLAG_CLAMP_U | GR_TEXFLAG_CLAMP_V,
                      OVERLAY = CLAMPED | GR_TEXFLAG_TRANSFORM;
        // A near chunk reads the atlas once per layer, with coordinate sets 1 to 3, and adds the
        // overlay with set 0. A far chunk has a single colour texture and uses the tail of the
        // same arrays: textures + 2 is {colors, m_overlay} and TRANSFORMS + 2 is {-1, 0}.
        const HGrTexture textures[] = {colors, colors, colors, m_overlay};
        constexpr GrTexOp OPS[] = {GR_TEXOP_LOAD, GR_TEXOP_BLEND_ALPHA, GR_TEXOP_BLEND_ALPHA, GR_TEXOP_ADD};
        constexpr u32 FLAGS[] = {CLAMPED, CLAMPED, CLAMPED, OVERLAY}, FAR_FLAGS[] = {CLAMPED, OVERLAY};
        constexpr i32 SETS[] = {1, 2, 3, 0}, FAR_SETS[] = {0, 0}, TRANSFORMS[] = {-1, -1, -1, 0};
        constexpr GrTexOp FAR_OPS[] = {GR_TEXOP_LOAD, GR_TEXOP_ADD};
        if (isNear) return GrMaterialCreate(4, textures, OPS, FLAGS, SETS, TRANSFORMS, 0, GR_SORT_DEFAULT);
        return GrMaterialCreate(2, textures + 2, FAR_OPS, FAR_FLAGS, FAR_SETS, TRANSFORMS + 2, 0,
                                GR_SORT_DEFAULT);
    }
    // The light texture already contains the sun.
    constexpr u32 FLAGS = GR_MATERIAL_NO_DIRECTIONAL_LIGHT;
    if (!cubeMap) {
        const HGrTexture textures[] = {colors, light};
        const GrBuiltinMaterial & near =
            part == TRN_PART_PLAIN ? g_material_terrainplain : g_material_terrainnear;
        return GrMaterialCreateBuiltin(isNear ? near : g_material_terrainfar, 2, textures, FLAGS);
    }
    const bool hasNormalMap = m_normalMap && TrnPrefGet(MAP_PREF_TEX_QUALITY) >= TRN_MIN_NORMAL_MAP_QUALITY;
    // Either way this function owns one reference, a duplicate or a new texture, which the
    // HandleClose below gives back.
    const HGrTexture normalMap =
        hasNormalMap ? HandleDuplicate(m_normalMap) : GrTextureCreateSolid(FLAT_NORMAL);
    const HGrTexture textures[] = {colors, light, cubeMap, normalMap};
    // The part makes no difference here: with a reflection, both parts of a near chunk use the
    // same shader.
    const HGrMaterial material = GrMaterialCreateBuiltin(
        isNear ? g_material_terrainnearshine : g_material_terrainfarshine, 4, textures, FLAGS);
    HandleClose(normalMap);
    return material;
}

// --- Constants --------------------------------------------------------------------------------------

static void SetConstant(const char * name, const GrFloat4 & value) {
    GrDeviceSetMaterialConstant(GR_DEFAULT_DEVICE, GrMaterialConstantGetIndex(name), value);
}

// Red is in bits 16 to 23, so the colour 0xFF8000 becomes about 1, 0.5 and 0. The sun is weighted
// by the z of its direction, as for level ground. Only the sum is limited to 1, not the ambient
// part. Without a device the values are dropped, so they must be set again once there is one.
void TrnTexSetLightConstants(const MapEnvLight & light, const Coord3f & sunDirection) {
    if (!GrDeviceIsCreated()) return;
    GrFloat4 ambient = {{0, 0, 0, 1}}, ambientPlusSun = {{0, 0, 0, 1}};
    for (u32 i = 0; i < 3; ++i) {
        const auto channel = [&](u32 color) { return static_cast<f32>(color >> (16 - 8 * i) & 255) / 255; };
        ambient.v[i] = light.ambientIntensity * channel(light.ambientColor);
        ambientPlusSun.v[i] =
            std::min(1.0f, ambient.v[i] + sunDirection.z * light.sunIntensity * channel(light.sunColor));
    }
    SetConstant("lightAmbient", ambient);
    SetConstant("lightDiffusePlusAmbient", ambientPlusSun);
}

void TrnSetShineConstants(const TrnShine & shine) {
    if (!GrDeviceIsCreated()) return;
    const auto splat = [](f32 value) { return GrFloat4{{value, value, value, value}}; };
    // A scale of 0 gives 0 instead of a division by zero.
    SetConstant("trnShinyScale", splat(shine.scale ? 1 / shine.scale : 0));
    SetConstant("trnShinyStrength", splat(shine.strength));
    // A height of 100 gives -0.005. Heights below 1 count as 1, which keeps the divisor at 2 or
    // more.
    SetConstant("trnShinyHeight", {{-1 / (2 * std::max(shine.height, 1.0f)), 0, 0, 0}});
    SetConstant("trnNScale", {{shine.normalScale, 0, 0, 0}});
}
