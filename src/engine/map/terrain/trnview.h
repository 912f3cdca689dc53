// trnview.h - the part of a terrain that is drawn: the chunks around the camera.
//
// A chunk has a mesh and a material. As the camera moves, chunks come and go, and others want more or less detail. All
// that is wanted at one moment is one wave of work: first the meshes, since each depends on its neighbours', then
// the textures. Some of it is done in each frame, as much as the budget allows; when all is there it is shown at once,
// so that chunks with edges of different moments never meet. What is wanted meanwhile is the next wave.
//
// The records of chunks are made for those in the rectangle around the camera alone.
#pragma once
#include "engine/map/terrain/tex/trntex.h"
#include "engine/map/terrain/trnmesh.h"

struct TrnSettings {  // of all terrains
    u32 texQuality = 2;
    u32 detailFactor = 1;   // the ground reaches so much farther
    f32 distanceScale = 1;  // below 1: everything counts as nearer
    i32 budget = 3000;      // units a frame
};
extern TrnSettings g_trnSettings;

struct TrnChunk {
    Coord2u place = {};
    TrnBoxErrors errors = {};
    u32 level = ~0u;      // 0 near, 3 far; not known yet
    bool isNear = false;  // tiles have vertices of their own, and are blended while they are drawn
    bool wantsShape = true;
    bool wantsLook = true;
    bool isInWave = false;
    TrnMesh mesh;                       // shown
    HGrGeoset geosets[TRN_PARTS] = {};  // a far chunk has the first alone
    HGrMaterial materials[TRN_PARTS] = {};
    HGrTexture light = nullptr;
    u32 lightLevel = 0;
    HGrModel model = nullptr;
    HGrModel bands = nullptr;  // its edges, for who looks for faults

    // Made by the wave, not shown yet
    TrnMesh nextMesh;
    HGrGeoset nextGeosets[TRN_PARTS] = {};
    TArray<u16> nextIndices;
    u32 nextVertexCount = 0;
    HGrMaterial nextMaterials[TRN_PARTS] = {};
    HGrTexture nextLight = nullptr;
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

    // True: the drawn mesh is another one.
    bool Update(const Coord3f & eye, bool runs);
    void Render(MapView view, TArray<HGrModel> * models);
    void Flush();  // does all that is wanted

    void Reclassify() { m_halfCell = {INT32_MIN, INT32_MIN}; }  // detail has other rules
    void RelookAll();                                           // looks have
    void ApplyQuality();                                        // of the settings, where it shows
    void SetEnabled(bool isEnabled) { m_isEnabled = isEnabled; }

    const TrnChunk * Find(u32 x, u32 y) const { return m_chunks[y * m_dims.x + x]; }  // null: not drawn
    TrnTex & Looks() { return m_tex; }
    const TrnTex & Looks() const { return m_tex; }

    bool showsBands = false;

private:
    enum Stage : u32 {
        STAGE_IDLE,
        STAGE_CUT,
        STAGE_MESH,
        STAGE_LOOK,
    };

    void SetRect(const GrRectu & rect);
    void Remove(TrnChunk * chunk);
    void Classify(TrnChunk * chunk);
    bool Run(i32 budget);
    bool StartWave();
    bool StepWave(i32 * budget);
    bool Cut(TrnChunk * chunk, i32 * budget);
    bool Mesh(TrnChunk * chunk, i32 * budget);
    bool Look(TrnChunk * chunk, i32 * budget);
    bool Install();  // true: a mesh changed
    void PlaceOverlay(const TrnChunk & chunk) const;
    TrnChunk * Neighbour(const TrnChunk & chunk, TrnSide side) const;

    const TerrainRecord & m_terrain;
    TrnTex m_tex;
    Coord2u m_dims;               // chunks
    TArray<TrnChunk *> m_chunks;  // all places; owned
    GrRectu m_rect = {};

    Coord3f m_eye;
    Coord2i m_halfCell;
    u32 m_quality = g_trnSettings.texQuality;  // that of all looks
    bool m_isEnabled = true;
    bool m_isMoved = true;  // detail is to be looked at again
    u32 m_boost = 0;        // in this frame the budget is at least that many thousand units
    bool m_wasSkipped = false;
    bool m_isNearWaiting = false;  // for its detail
    bool m_isMeshNew = false;      // and nobody has been told

    Stage m_stage = STAGE_IDLE;
    TArray<TrnChunk *> m_wave;  // null: gone meanwhile
    u32 m_at = 0;
    Coord3f m_waveEye = {};
    TrnChunk * m_looking = nullptr;  // whose looks are being made
};

// The two kinds of vertices. Near ones: four a tile. A part without tiles is null.
void TrnCreateNearGeosets(const TerrainRecord & terrain, const TrnAtlas & atlas, Coord2u chunk,
                          HGrGeoset (&geosets)[TRN_PARTS]);
HGrModel TrnCreateBands(const TerrainRecord & terrain, Coord2u chunk);  // along its edges
HGrGeoset TrnCreateFarGeoset(const TerrainRecord & terrain, Coord2u chunk, const TArray<u16> & indices);
