// mdldata.h - model files in memory, shared by all that is made of them.
//
// One ModelData stands for each file name that anybody uses, also while the file is missing or damaged: it is
// then empty, says so in the log once, and asks for the file again once a second. What it holds for drawing,
// geometry and textures, is made when the file has come and never changes.
//
// A data that nobody uses any more stays for a while: a wolf is rarely alone.
#pragma once
#include "base/rtl/hash.h"
#include "engine/gr/core/grobject.h"
#include "engine/model/mdlpose.h"

class ModelData {
public:
    explicit ModelData(const char16_t * name);
    ~ModelData();
    ModelData(const ModelData &) = delete;

    void AddRef() { ++m_refCount; }
    void Release();  // who keeps it, the cache decides
    bool IsUsed() const { return m_refCount; }

    bool IsLoaded() const { return m_isLoaded; }
    bool Preload();  // true: loaded, or there is nothing to load
    void Load();     // waits for the file, not for its textures

    const MdlFile & File() const { return m_file; }
    u32 BoneCount() const { return m_file.bones.Count(); }
    const MdlClip & Clip(u32 sequence) const { return m_clips[sequence]; }
    u32 FirstEvent(u32 sequence) const { return m_firstEvents[sequence]; }
    u32 FirstLayer(u32 material) const { return m_firstLayers[material]; }
    HGrGeoset Geoset(u32 mesh) const { return m_geosets[mesh]; }  // null for one that cannot be drawn
    void GetGeosets(u32 mesh, HGrGeoset (&geosets)[MDL_LOD_LEVELS]) const;  // null: not seen from so far away
    HGrGeoset Floor(u32 floor) const { return m_floors[floor]; }            // the same
    HGrTexture Texture(u32 texture) const { return m_textures[texture]; }
    u32 BillboardCount() const { return m_billboards.Count(); }
    u32 Billboard(u32 index) const { return m_billboards[index]; }  // its mesh

    bool Emits() const {  // particles, lightning or trails
        return !m_file.clouds.IsEmpty() || !m_file.lightnings.IsEmpty() || !m_file.trails.IsEmpty();
    }
    void WaitForTextures() const;

    // The run of sequences with an id.
    u32 FindSequences(u32 id, u32 * first) const;

    char16_t * const name;  // of the file
    f32 idleSeconds = 0;
    THashLink link;

private:
    void Accept(u32 bytes, const void * data);
    void IndexSequences();
    void MakeTextures();
    void MakeGeosets();
    void MakeFloors();

    u32 m_refCount = 0;
    bool m_isLoaded = false;
    bool m_isReported = false;
    struct HFileRec * m_reading = nullptr;
    MdlFile m_file;
    TArray<MdlClip::Track> m_tracks;
    TArray<MdlClip> m_clips;
    TArray<u32> m_firstEvents;
    TArray<u32> m_firstLayers;
    TArray<HGrGeoset> m_geosets;
    TArray<HGrGeoset> m_floors;
    TArray<HGrTexture> m_textures;
    TArray<u32> m_billboards;
};

// Transforms of the models that draw a file: its bones, then the world itself, then what turns to the eye.
inline u32 MdlWorldTransform(u32 boneCount) { return boneCount; }
inline u32 MdlBillboardTransform(u32 boneCount, u32 billboard) { return boneCount + 1 + billboard; }

GrRef<ModelData> ModelDataFromFile(const char16_t * name);  // loads it when it is there
bool ModelDataPreload(const char16_t * name);
void ModelDataTick(f32 seconds);
void ModelDataRetain(bool isRetained);  // what is unused stays longer
void ModelDataFreeUnused();
