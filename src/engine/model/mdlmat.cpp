/*
 * Turns the layers of a surface into the texture stages of a render material, in an order that
 * decides what tint and light affect. MdlMaterialCreate starts with the lowest layer, then adds
 * plain layers, tint, untinted layers, light and finally emissive layers, each stage working on
 * the result of those before. The mode changes how alpha is made, the blend and the sort order;
 * the depth mode needs just the lowest layer and returns early.
 */
#include "engine/model/mdlmat.h"
#include "engine/gr/ddi.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grbuild.h"

// Solid objects are drawn before the terrain, so that hidden terrain pixels are skipped. Foliage and animated models
// hide little and have many small triangles, so they are drawn later: the GPU can work on the terrain while the CPU
// submits them.
static constexpr u32 SORT_SOLID = 1, SORT_DETAILED = 3;
// Faded models are drawn last, their depth first, so that everything behind them shows through.
static constexpr u32 SORT_FADED_DEPTH = 12;
static constexpr u32 SORT_FADED = 15;

static constexpr u32 LOWEST_LAYER = 0;

class CMaterialStages {
public:
    void Add(u32 stageArgs, GrTexOp colorOp, GrTexOp alphaOp) {
        Add({.texArg = stageArgs,
             .texture = nullptr,
             .texColorOp = colorOp,
             .texAlphaOp = alphaOp,
             .texTransform = MDL_NO_TRANSFORM});
    }
    void AddLayer(const MdlSurface & surface, u32 layer, GrTexOp colorOp, GrTexOp alphaOp,
                  u32 stageArgs = 0) {
        const MdlLayer & source = surface.layers[layer];
        const i32 transform = surface.transforms[layer];
        Add({.texArg = GR_STAGE_TEXTURE_COLOR | stageArgs,
             .texture = surface.textures[layer],
             .texColorOp = colorOp,
             .texAlphaOp = alphaOp,
             .texFlags = source.texFlags | (transform < 0 ? 0 : GR_TEXFLAG_TRANSFORM),
             .texArray = source.coords,
             .texTransform = transform});
    }
    HGrMaterial Create(GrTexOp blend, u32 flags, u32 sortOrder) const {
        return GrMaterialCreateStages({m_stages, m_count}, blend, flags, sortOrder);
    }

private:
    void Add(const GrMaterialStage & stage) {
        constexpr u32 LIGHT_ARGS = GR_STAGE_VERTEX_COLOR | GR_STAGE_VERTEX_COLOR_2;
        m_stages[m_count] = stage;
        // Set here for both kinds of stage, so that no caller has to remember the flag when it
        // uses vertex colours.
        if (stage.texArg & LIGHT_ARGS) m_stages[m_count].texFlags |= GR_TEXFLAG_VERTEX_COLOR;
        ++m_count;
    }

    u32 m_count = 0;
    // The three extra stages are the tint, the separate light and the constant alpha of particles.
    // Add relies on this size, so another kind of stage needs more room.
    GrMaterialStage m_stages[MDL_MAX_LAYERS + 3];
};

// An opaque blend would ignore the faded alpha, and a plain addition would keep its full
// brightness. Blends not named here stay as they are.
static GrTexOp GetFadedBlend(GrTexOp blend) {
    if (blend == GR_TEXOP_LOAD || blend == GR_TEXOP_LOAD_IF_ALPHA) return GR_TEXOP_BLEND_ALPHA;
    return blend == GR_TEXOP_ADD ? GR_TEXOP_ADD_BY_ALPHA : blend;
}

// The lowest layer determines the alpha. If the material does not use alpha, that of the texture is ignored.
static void AddLowestLayer(const MdlSurface & surface, MdlMaterialMode mode, bool isLit,
                           CMaterialStages * stages) {
    const bool hasAlpha = surface.material->blend != GR_TEXOP_LOAD;
    u32 stageArgs = hasAlpha ? GR_STAGE_TEXTURE_ALPHA : 0;
    GrTexOp alphaOp = hasAlpha ? GR_TEXOP_LOAD : GR_TEXOP_KEEP;
    // With alpha in use, the fade is multiplied by that of the texture, so holes stay holes;
    // otherwise the constant alpha stands alone.
    if (mode == MDL_MATERIAL_FADED) {
        stageArgs |= hasAlpha ? GR_STAGE_CONSTANT_ALPHA_2 : GR_STAGE_CONSTANT_ALPHA;
        alphaOp = hasAlpha ? GR_TEXOP_MODULATE : GR_TEXOP_LOAD;
    } else if (mode == MDL_MATERIAL_PARTICLES) {
        // Particles use the texture's alpha even if the blend is GR_TEXOP_LOAD, times that of the
        // vertex.
        stageArgs |= GR_STAGE_TEXTURE_ALPHA | GR_STAGE_VERTEX_ALPHA_2;
        alphaOp = GR_TEXOP_MODULATE;
    }
    if (isLit) stageArgs |= GR_STAGE_VERTEX_COLOR_2;
    stages->AddLayer(surface, LOWEST_LAYER, isLit ? GR_TEXOP_MODULATE : GR_TEXOP_LOAD, alphaOp, stageArgs);
}

HGrMaterial MdlMaterialCreate(const MdlSurface & surface, MdlMaterialMode mode) {
    const MdlMaterial & material = *surface.material;
    const bool isLit = material.isLit || mode == MDL_MATERIAL_PARTICLES;
    CMaterialStages stages;
    if (mode == MDL_MATERIAL_DEPTH) {
        // The texture's alpha is kept although no colour is written, so that the blend can still
        // tell holes from surface.
        stages.AddLayer(surface, LOWEST_LAYER, GR_TEXOP_LOAD, GR_TEXOP_LOAD, GR_STAGE_TEXTURE_ALPHA);
        return stages.Create(material.blend, material.flags | GR_MATERIAL_NO_COLOR, SORT_FADED_DEPTH);
    }
    // Decides where light is applied. If only one layer is not emissive, the lowest stage
    // multiplies by light itself; with two or more, light needs its own stage after them, or the
    // upper ones would stay unlit.
    u32 layersBelowLight = 0;
    for (u32 i = 0; i < material.layerCount; ++i)
        layersBelowLight += !(surface.layers[i].flags & MDL_LAYER_EMISSIVE);
    constexpr u32 NO_LAYER_FLAGS = 0;
    // Keeps the layers of one kind in their order; the lowest is skipped because AddLowestLayer
    // has added it.
    const auto addUpperLayersWithFlags = [&](u32 flags) {
        for (u32 i = 1; i < material.layerCount; ++i) {
            if (surface.layers[i].flags != flags) continue;
            GrTexOp op = surface.layers[i].op;
            // Light dims faster than its surface: a faded lamp in front of the camera must not leave a bright
            // rectangle.
            if (mode == MDL_MATERIAL_FADED && flags == MDL_LAYER_EMISSIVE && op == GR_TEXOP_ADD)
                op = GR_TEXOP_ADD_CURRENT_BY_ALPHA_REV;
            stages.AddLayer(surface, i, op, GR_TEXOP_KEEP);
        }
    };
    AddLowestLayer(surface, mode, isLit && layersBelowLight == 1, &stages);
    addUpperLayersWithFlags(NO_LAYER_FLAGS);
    if (surface.isTinted) stages.Add(GR_STAGE_CONSTANT_COLOR, GR_TEXOP_MODULATE, GR_TEXOP_KEEP);
    addUpperLayersWithFlags(MDL_LAYER_UNTINTED);
    if (isLit && layersBelowLight > 1) stages.Add(GR_STAGE_VERTEX_COLOR, GR_TEXOP_MODULATE, GR_TEXOP_KEEP);
    addUpperLayersWithFlags(MDL_LAYER_EMISSIVE);
    // Multiplies the alpha from the lowest stage once more, so one constant fades all particles
    // together, and leaves the colour alone.
    if (mode == MDL_MATERIAL_PARTICLES) stages.Add(GR_STAGE_CONSTANT_ALPHA, GR_TEXOP_KEEP, GR_TEXOP_MODULATE);
    const bool isFaded = mode == MDL_MATERIAL_FADED;
    u32 sortOrder = material.sortOrder;
    // A faded solid model loses even an order set by its material, as it must come after its depth
    // pass at 12. Materials that are not solid keep theirs.
    if (MdlIsSolid(material) && isFaded) sortOrder = SORT_FADED;
    const bool isDetailed = surface.isAnimated || material.blend == GR_TEXOP_LOAD_IF_ALPHA;
    if (MdlIsSolid(material) && sortOrder == GR_SORT_DEFAULT)
        sortOrder = isDetailed ? SORT_DETAILED : SORT_SOLID;
    return stages.Create(isFaded ? GetFadedBlend(material.blend) : material.blend, material.flags, sortOrder);
}

// Adds one colour where the depth equals what is already drawn, so the surface itself has to be
// drawn first, with the same geometry.
HGrMaterial MdlMaterialCreateGlow() {
    CMaterialStages stages;
    stages.Add(GR_STAGE_CONSTANT_COLOR, GR_TEXOP_LOAD, GR_TEXOP_KEEP);
    return stages.Create(GR_TEXOP_ADD, GR_MATERIAL_DEPTH_EQUAL | GR_MATERIAL_NO_DEPTH_WRITE, SORT_FADED);
}

HGrTexture MdlTextureCreateNeutral(const MdlLayer & layer) {
    u32 color = 0;  // has no effect with the operation of the layer
    // White leaves a product unchanged, and doubling needs about half: 2 * 128 / 255 is roughly 1.
    // For the other operations, zero adds nothing and its alpha of 0 blends nothing in.
    if (layer.op == GR_TEXOP_LOAD || layer.op == GR_TEXOP_MODULATE) color = 0xFFFFFFFF;
    if (layer.op == GR_TEXOP_MODULATE_2X) color = 0xFF808080;
    return layer.coords == GR_COORDS_REFLECT ? GrTextureCubeCreateSolid(color) : GrTextureCreateSolid(color);
}
