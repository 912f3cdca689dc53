// trnview.h - the drawn part of a terrain: the chunks around the camera.
//
// A chunk has a mesh and materials. When the camera moves, chunks are added and removed, or change their level of
// detail. All changes needed at one moment form a batch: first the meshes, since each depends on its neighbours, then
// the textures and materials. Each frame works on the batch as far as its budget allows. The complete batch is
// installed together, because chunks from different moments would not fit together at their edges. Changes that become
// necessary meanwhile wait for the next batch.
#pragma once
#include "engine/map/terrain/tex/trntex.h"
#include "engine/map/terrain/trnmesh.h"

struct TrnSettings {  // for all terrains
    u32 texQuality = 2;
    u32 detailFactor = 1;   // multiplies the view distance
    f32 distanceScale = 1;  // multiplies distances for the choice of detail
    i32 budget = 3000;      // per frame, in units of about a microsecond
};
extern TrnSettings g_trnSettings;

struct TrnChunk {
    Coord2u coord = {};
    TrnBoxErrors errors = {};
    u32 level = ~0u;      // 0 near to 3 far; ~0: not chosen yet
    bool isNear = false;  // high detail: each tile has its own vertices, and the GPU blends the tile types
    bool needsMesh = true;
    bool needsMaterial = true;
    bool isInBatch = false;
    TrnMesh mesh;                       // installed
    HGrGeoset geosets[TRN_PARTS] = {};  // a far chunk uses only the first
    HGrMaterial materials[TRN_PARTS] = {};
    HGrTexture lightTexture = nullptr;
    u32 lightLevel = 0;
    HGrModel model = nullptr;
    HGrModel borders = nullptr;  // debugging: marks the chunk's edges

    // Built by the current batch, not installed yet.
    TrnMesh nextMesh;
    HGrGeoset nextGeosets[TRN_PARTS] = {};
    TArray<u16> nextIndices;
    u32 nextVertexCount = 0;
    HGrMaterial nextMaterials[TRN_PARTS] = {};
    HGrTexture nextLightTexture = nullptr;
    u32 nextLightLevel = 0;

    TrnChunk() = default;
    ~TrnChunk();
    TrnChunk(const TrnChunk &) = delete;
};

class TrnView {
public:
    TrnView(const TerrainRecord & terrain, const MapFileNames & names);
    ~TrnView();
    TrnView(const TrnView &) = delete;

    // Returns true if the drawn mesh changed.
    bool Update(const Coord3f & eye, bool runsTasks);
    void AddVisibleModels(MapView view, TArray<HGrModel> * models);
    void CompletePendingWork();  // completes all pending work

    // After a change of settings: chooses the level of detail again, or rebuilds all materials.
    void InvalidateDetail() { m_halfChunk = {INT32_MIN, INT32_MIN}; }
    void InvalidateMaterials();
    void ApplyTextureQuality();  // rebuilds materials if the texture quality changed
    void SetEnabled(bool isEnabled) { m_isEnabled = isEnabled; }

    const TrnChunk * FindChunk(u32 x, u32 y) const { return m_chunks[y * m_dims.x + x]; }  // null: not drawn
    TrnTex & Tex() { return m_tex; }
    const TrnTex & Tex() const { return m_tex; }

    bool showsBorders = false;

private:
    enum Stage : u32 {
        STAGE_IDLE,
        STAGE_SPLIT,
        STAGE_MESH,
        STAGE_MATERIAL,
    };

    void SetChunkRect(const GrRectu & rect);
    void RemoveChunk(TrnChunk * chunk);
    void ChooseDetailLevel(TrnChunk * chunk);
    bool RunTasks(i32 budget);
    bool StartBatch();
    bool RunBatchStage(i32 * budget);
    bool SplitChunk(TrnChunk * chunk, i32 * budget);
    bool BuildMesh(TrnChunk * chunk, i32 * budget);
    bool BuildMaterials(TrnChunk * chunk, i32 * budget);
    bool InstallBatch();  // returns true if a mesh changed
    void SetOverlayTransform(const TrnChunk & chunk) const;
    TrnChunk * FindNeighbour(const TrnChunk & chunk, TrnSide side) const;

    const TerrainRecord & m_terrain;
    TrnTex m_tex;
    Coord2u m_dims;               // chunks
    TArray<TrnChunk *> m_chunks;  // owned; null outside m_drawnChunks
    GrRectu m_drawnChunks = {};   // chunks around the camera

    Coord3f m_eye;
    Coord2i m_halfChunk;                          // position of the eye, in half chunks
    u32 m_texQuality = g_trnSettings.texQuality;  // quality of the current materials
    bool m_isEnabled = true;
    bool m_needsDetailUpdate = true;  // the eye or the settings changed
    u32 m_boost = 0;                  // minimum budget for this frame, in thousands of units
    bool m_wasSkipped = false;
    bool m_isNearMeshPending = false;  // high-detail meshes are still missing
    bool m_hasMeshChanged = false;     // not reported yet

    Stage m_stage = STAGE_IDLE;
    TArray<TrnChunk *> m_batch;  // null: removed since the batch started
    u32 m_batchIndex = 0;
    Coord3f m_batchEye = {};
    TrnChunk * m_materialChunk = nullptr;  // the chunk that m_tex is working on
};

// High detail: four vertices per tile. A part without tiles gets null.
void TrnCreateNearGeosets(const TerrainRecord & terrain, const TrnAtlas & atlas, Coord2u chunk,
                          HGrGeoset (&geosets)[TRN_PARTS]);
// Marks the chunk's edges, for debugging.
HGrModel TrnCreateBorderModel(const TerrainRecord & terrain, Coord2u chunk);
HGrGeoset TrnCreateFarGeoset(const TerrainRecord & terrain, Coord2u chunk, const TArray<u16> & indices);
