// mdlbody.h - the visible part of a model instance: creates and updates the renderer's models that draw it.
//
// An instance has the meshes of its own file and those of its skins, all on one skeleton. They are drawn by up to six
// render models, one per render mode. These are created on first use, and again after skins or textures have changed.
// Old ones are closed a few frames later, because the renderer may still be drawing them.
#pragma once
#include "engine/model/mdlemit.h"
#include "engine/model/mdlmerge.h"
#include <array>
#include <memory>

// The meshes of one file, with the instance's own colours and textures: the model's own file, or a skin.
struct MdlMeshSet {
    explicit MdlMeshSet(GrRef<ModelData> file) : data(std::move(file)) {}
    ~MdlMeshSet();
    MdlMeshSet(const MdlMeshSet &) = delete;

    void SetTexture(u32 blit, HGrTexture texture);  // takes ownership of the handle

    GrRef<ModelData> data;
    bool isIncluded = false;  // true if its file was loaded when the parts were collected
    TArray<u32> colors;
    HGrTexture textures[MODEL_BLITS] = {};  // replacement textures; null keeps the texture of the file
    TArray<HGrCloth> cloths;
};

class MdlBody {
public:
    static constexpr u32 OWN_MESHES = 0;  // index of the mesh set from the model's own file; skins follow

    MdlBody() = default;
    ~MdlBody() noexcept { DiscardModels(); }

    MdlMeshSet * GetMeshSet(u32 index) { return m_meshSets[index].get(); }
    void SetMeshSet(u32 index, std::unique_ptr<MdlMeshSet> meshSet);
    void SetTint(u32 color);                // the tint multiplies all colours; white changes nothing
    void SetUntextured(bool isUntextured);  // draws only lighting and colours, without textures
    void SetRenderGroup(u32 group);
    void DiscardModels();  // the render models are created again when they are needed

    struct Frame {
        const TArray<GrMatrix> * matrices;  // matrices of the bones, the world and the billboards
        const MdlPose * pose;
        f32 seconds;
        u32 alpha;
        u32 glow;  // RGB colour that is added to the model, or 0 for none
        Coord3f wind;
        bool isSolidOnly;
        u32 detailLevel;  // level of detail; 0 is the finest
    };
    void AddRenderables(const Frame & frame, MdlEmission * emission, TArray<HGrModel> * renderables);
    // The render model that last drew its meshes; null if there is none.
    HGrModel GetDrawnModel(u32 * submodelCount);
    void WaitForTextures() const;
    // Only the bones can still change: all files are loaded, there is no cloth or scrolling texture.
    bool IsStatic() const;

private:
    enum RenderMode : u32 {
        MODE_SOLID,       // opaque model in full detail
        MODE_LOW_DETAIL,  // distant model with fewer triangles
        MODE_MERGED,      // replaces MODE_LOW_DETAIL as soon as the merged texture is ready
        MODE_FADED,       // translucent model
        MODE_GLOW,        // light that is added over the model of another mode
        MODE_PARTICLES,
        RENDER_MODES,
    };
    struct RenderModel {
        HGrModel model = nullptr;
        TArray<u32> colors;  // colours of the submodels; alpha 0 hides a submodel
    };
    struct Part {
        HGrGeoset geosets[MDL_LOD_LEVELS];  // geometry per detail level; null if not drawn there
        u32 meshSet;
        u32 material;
        u32 mesh;   // index in the mesh set, or MDL_NONE
        u32 cloth;  // index of the cloth in the mesh set, or MDL_NONE
        u32 color;
        bool isTinted;
    };
    struct Scroll {
        Coord2f rate;
        Coord2f offset;
    };

    bool HasNewFiles() const;
    void CollectParts();
    void SortParts();
    bool CanMerge(const Part & part);
    void AddPart(u32 meshSet, u32 material, u32 mesh, u32 cloth);
    MdlSurface BuildSurface(const Part & part);
    HGrMaterial CreateMaterial(MdlSurface surface, MdlMaterialMode mode);
    void SetDetailLevel(u32 detailLevel);
    bool UpdateMergedMesh();
    i32 GetOrAddScrollTransform(const Coord2f & rate);
    RenderModel & GetOrCreateModel(RenderMode mode, const MdlEmission * emission);
    void CreateModel(RenderMode mode, const MdlEmission * emission, RenderModel * renderModel);
    void SetColor(RenderModel * renderModel, u32 submodel, u32 color);
    void SetColors(RenderMode mode, RenderModel * renderModel, const Frame & frame);
    void ApplyScrolling(HGrModel model);
    void SimulateCloths(const Frame & frame, HGrModel model, u32 firstSubmodel);

    std::array<std::unique_ptr<MdlMeshSet>, 1 + MODEL_SKINS> m_meshSets;
    std::array<RenderModel, RENDER_MODES> m_renderModels;
    RenderMode m_renderMode = MODE_SOLID;  // the mode in which its meshes were last drawn
    TArray<Part> m_parts;
    u32 m_firstMergedPart = 0;  // this part and the following ones can be merged
    MdlMergedMesh m_merged;
    u32 m_detailLevel = 0;     // detail level of the MODE_LOW_DETAIL and MODE_MERGED models
    TArray<Scroll> m_scrolls;  // scroll rate and offset of each texture transform
    u32 m_tint = 0xFFFFFFFF;
    u32 m_renderGroup = 0;
    bool m_isUntextured = false;
};

// Closes a handle two ticks later, when the renderer no longer uses it.
void ModelRetire(HandleRec * handle);
void ModelCloseRetiredHandles();
void ModelRetireAll();
