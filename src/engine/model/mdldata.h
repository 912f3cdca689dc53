// mdldata.h - loaded model files, shared by all instances.
//
// Each file name in use has one ModelData, even if the file is missing or damaged. In that case it is empty, logs an
// error once, and tries to load the file again every second. Geometry and textures are created when the file is
// loaded, and never change.
//
// Unused data is kept for a while, because models often appear again soon.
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
    void Release();  // does not delete it: the cache does that later
    bool IsUsed() const { return m_refCount; }

    bool IsLoaded() const { return m_isLoaded; }
    bool TryPreload();  // returns true if the file is loaded or missing
    void Load();        // reads the file; does not wait for its textures

    const MdlFile & File() const { return m_file; }
    u32 BoneCount() const { return m_file.bones.Count(); }
    const MdlClip & Clip(u32 sequence) const { return m_clips[sequence]; }
    u32 FirstEvent(u32 sequence) const { return m_firstEvents[sequence]; }
    u32 FirstLayer(u32 material) const { return m_firstLayers[material]; }
    // Returns null if the mesh has no triangles.
    HGrGeoset Geoset(u32 mesh) const { return m_geosets[mesh]; }
    // Writes null for detail levels that do not draw the mesh.
    void GetGeosets(u32 mesh, HGrGeoset (&geosets)[MDL_LOD_LEVELS]) const;
    // Returns null if the floor has no triangles.
    HGrGeoset Floor(u32 floor) const { return m_floors[floor]; }
    HGrTexture Texture(u32 texture) const { return m_textures[texture]; }
    u32 BillboardCount() const { return m_billboards.Count(); }
    u32 BillboardMesh(u32 index) const { return m_billboards[index]; }  // returns the mesh of a billboard

    // Whether it has particles, lightning or trails.
    bool HasEmitters() const {
        return !m_file.clouds.IsEmpty() || !m_file.lightnings.IsEmpty() || !m_file.trails.IsEmpty();
    }
    void WaitForTextures() const;

    // Returns the number of sequences with this id, and the index of the first one.
    u32 FindSequences(u32 id, u32 * firstIndex) const;

    char16_t * const name;  // file name
    f32 unusedSeconds = 0;
    THashLink link;

private:
    void ReadFile(u32 bytes, const void * data);
    void IndexSequences();
    void CreateTextures();
    void CreateGeosets();
    void CreateFloors();

    u32 m_refCount = 0;
    bool m_isLoaded = false;
    bool m_isErrorLogged = false;
    struct HFileRec * m_openFile = nullptr;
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

// Layout of the transforms in render models: bones, then the identity for the world, then billboards.
inline u32 MdlWorldTransformIndex(u32 boneCount) { return boneCount; }
inline u32 MdlBillboardTransformIndex(u32 boneCount, u32 billboard) { return boneCount + 1 + billboard; }

GrRef<ModelData> ModelDataFromFile(const char16_t * name);  // loads the file if it is available
bool ModelDataPreload(const char16_t * name);
void ModelDataTick(f32 seconds);
void ModelDataRetain(bool isRetained);  // keeps unused files longer
void ModelDataFreeUnused();
