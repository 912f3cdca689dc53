/*
 * Caches one ModelData per file name and builds clips, textures, geosets and floors from the file.
 * An entry exists from the first request on, whether or not its file can be read, so users have to
 * check IsLoaded. Loading leads from Load to ReadFile, whose steps walk the shared arrays of the
 * file in step with its records. ModelDataTick retries files that are in use but not loaded, and
 * deletes entries that have been unused for a while.
 */
#include "engine/model/mdldata.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/gr/ddi.h"
#include "engine/gr/model/grgeo.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexcube.h"

// --- The cache ---------------------------------------------------------------------------------------

static THash<ModelData, &ModelData::link, &ModelData::name> s_cache;
static bool s_keepsUnusedLonger;
static f32 s_secondsSinceTick;

static ModelData * GetOrCreateData(const char16_t * name) {
    ModelData * data = s_cache.Find(name);
    if (!data) s_cache.Add(data = new ModelData(name));
    // Also protects an entry that was only preloaded: it has no reference yet, but now gets the
    // full waiting time.
    data->unusedSeconds = 0;
    return data;
}

GrRef<ModelData> ModelDataFromFile(const char16_t * name) {
    GrRef<ModelData> data(GetOrCreateData(name));
    if (!data->IsLoaded()) data->Load();
    return data;
}

// Takes no reference, so the data has to be requested before the unused time runs out. True means
// that the attempt is finished, not that the file is usable.
bool ModelDataPreload(const char16_t * name) { return GetOrCreateData(name)->TryPreload(); }
void ModelDataRetain(bool isRetained) { s_keepsUnusedLonger = isRetained; }

static void DeleteData(ModelData * data) {
    s_cache.Remove(data);
    delete data;
}

void ModelDataTick(f32 seconds) {
    static constexpr f32 TICK_SECONDS = 1, MAX_UNUSED_SECONDS = 5, MAX_RETAINED_SECONDS = 60;
    s_secondsSinceTick += seconds;
    if (s_secondsSinceTick < TICK_SECONDS) return;
    // The whole accumulated time is counted, not just one second: with frames of 0.4 seconds, the
    // third one passes the limit and adds 1.2.
    const f32 elapsedSeconds = std::exchange(s_secondsSinceTick, 0.0f);
    for (ModelData * data : s_cache) {
        if (!data->IsUsed()) {
            data->unusedSeconds += elapsedSeconds;
            if (data->unusedSeconds > (s_keepsUnusedLonger ? MAX_RETAINED_SECONDS : MAX_UNUSED_SECONDS))
                DeleteData(data);
        } else if (!data->IsLoaded()) {
            // A failed file is thus tried again about once per second while it is in use.
            // m_isErrorLogged keeps this from filling the log.
            data->Load();
        }
    }
}

void ModelDataFreeUnused() {
    for (ModelData * data : s_cache) {
        if (!data->IsUsed()) DeleteData(data);
    }
}

// --- Files -------------------------------------------------------------------------------------------

ModelData::ModelData(const char16_t * name) : name(StrDup(name)) {}

ModelData::~ModelData() {
    HandleCloseSafe(m_openFile);
    for (HGrGeoset geoset : m_geosets) HandleCloseSafe(geoset);
    for (HGrGeoset floor : m_floors) HandleCloseSafe(floor);
    for (HGrTexture texture : m_textures) HandleCloseSafe(texture);
    MemFree(name);
}

void ModelData::Release() {
    // Nothing is deleted here. The entry stays in the cache, and its waiting time starts now.
    if (!--m_refCount) unusedSeconds = 0;
}

bool ModelData::TryPreload() {
    if (m_isLoaded) return true;
    if (!m_openFile) m_openFile = FileOpen(name, FILE_OPEN_READ);
    // If the file could not be opened, Load follows at once, so that the failure is logged and the
    // caller does not wait forever.
    if (m_openFile && !FileIsLoaded(m_openFile)) return false;
    Load();
    return true;
}

void ModelData::Load() {
    if (!m_openFile) m_openFile = FileOpen(name, FILE_OPEN_READ);
    u32 bytes = 0;
    const void * data = m_openFile ? FileLock(m_openFile, &bytes) : nullptr;
    // Also called without data, because ReadFile reports the error in that case.
    ReadFile(bytes, data);
    if (data) FileUnlock(m_openFile, data);
    HandleCloseSafe(std::exchange(m_openFile, nullptr));
}

void ModelData::ReadFile(u32 bytes, const void * data) {
    const char * error = bytes ? MdlFileRead(bytes, data, &m_file) : "it is missing or empty";
    if (error) {
        // A failed read may have filled some of the arrays, so they are all emptied.
        m_file = {};
        char16_t displayName[LOG_CHARS];
        FileRefGetName(name, displayName, LOG_CHARS);
        if (!std::exchange(m_isErrorLogged, true))
            LogMsg(LOG_ERROR, "Model file '%S' cannot be used: %s", displayName, error);
        return;
    }
    m_isLoaded = true;
    IndexSequences();
    CreateTextures();
    CreateGeosets();
    CreateFloors();
}

// Tracks and clips point into the arrays of m_file and into m_tracks, so none of these may change
// afterwards.
void ModelData::IndexSequences() {
    const MdlValue * values = m_file.values.Data();
    for (const MdlTrack & track : m_file.tracks) {
        m_tracks.Add(
            {track.type, track.target, track.keyCount, m_file.times.Data() + track.firstTime, values});
        values += track.keyCount;
    }
    // Taken only now that all tracks have been added, because a growing array can move its
    // elements.
    const MdlClip::Track * tracks = m_tracks.Data();
    u32 firstEvent = 0;
    // Sequences own consecutive tracks and events: with 3 and 2 tracks, their clips start at
    // tracks 0 and 3.
    for (const MdlSequence & sequence : m_file.sequences) {
        m_clips.Add({tracks, sequence.trackCount});
        m_firstEvents.Add(firstEvent);
        tracks += sequence.trackCount;
        firstEvent += sequence.eventCount;
    }
}

// Requires the sequences to be sorted by id. For ids 1, 4, 4, 7, a search for 4 returns 2 with
// first index 1; a search for 5 returns 0, and the index is then where 5 would be inserted.
u32 ModelData::FindSequences(u32 id, u32 * firstIndex) const {
    const auto isBefore = [](const MdlSequence & sequence, u32 requestedId) {
        return sequence.id < requestedId;
    };
    const MdlSequence * begin = m_file.sequences.begin();
    const MdlSequence * end = m_file.sequences.end();
    const MdlSequence * rangeBegin = std::lower_bound(begin, end, id, isBefore);
    const MdlSequence * rangeEnd = rangeBegin;
    while (rangeEnd != end && rangeEnd->id == id) ++rangeEnd;
    *firstIndex = static_cast<u32>(rangeBegin - begin);
    return static_cast<u32>(rangeEnd - rangeBegin);
}

// Reflecting layers need cube textures. Textures that instances can replace must be readable, because their copies
// are made from them.
void ModelData::CreateTextures() {
    TArray<u32> flags;
    TArray<u32> isCubeTexture;
    flags.SetCountZero(m_file.textures.Count());
    isCubeTexture.SetCountZero(m_file.textures.Count());
    for (const MdlLayer & layer : m_file.layers) {
        // MDL_NONE is not an index, so such layers must not reach the arrays below.
        if (layer.texture == MDL_NONE) continue;
        if (layer.coords == GR_COORDS_REFLECT) isCubeTexture[layer.texture] = true;
        if (layer.blit != MDL_NONE) flags[layer.texture] |= GR_TEXTURE_BLIT_SOURCE;
    }
    u32 layer = 0;
    for (const MdlMaterial & material : m_file.materials) {
        const u32 lowestTexture = material.layerCount ? m_file.layers[layer].texture : MDL_NONE;
        if (material.blend == GR_TEXOP_LOAD && lowestTexture != MDL_NONE)
            flags[lowestTexture] |= GR_TEXTURE_OPAQUE;
        // Materials own consecutive layers: 2, 1 and 3 layers start at 0, 2 and 3. BuildSurface
        // finds them through this index.
        m_firstLayers.Add(layer);
        layer += material.layerCount;
    }
    for (u32 i = 0; i < m_file.textures.Count(); ++i) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(m_file.textures[i], path);
        m_textures.Add(isCubeTexture[i] ? GrTextureCubeCreateFromFile(path)
                                        : GrTextureCreateFromFile(path, flags[i]));
    }
}

void ModelData::WaitForTextures() const {
    for (HGrTexture texture : m_textures) GrTextureFromHandle(texture)->Data()->Update();
}

void ModelData::CreateGeosets() {
    const MdlGroup * groups = m_file.groups.Data();
    const u8 * vertices = m_file.vertices.Data();
    const u16 * indices = m_file.indices.Data();
    for (const MdlMesh & mesh : m_file.meshes) {
        TArray<u32> boneCounts, boneIndices;
        // A billboard ignores the bones of its groups. All its groups share one transform of its
        // own; the index stays the same throughout the loop because m_billboards grows only
        // afterwards.
        const bool isBillboard = mesh.flags & (MDL_MESH_BILLBOARD | MDL_MESH_UPRIGHT);
        for (u32 i = 0; i < mesh.groupCount; ++i) {
            boneCounts.Add(isBillboard ? 1 : groups[i].boneCount);
            if (isBillboard)
                boneIndices.Add(MdlBillboardTransformIndex(BoneCount(), m_billboards.Count()));
            else
                boneIndices.AddArray(groups[i].bones, groups[i].boneCount);
        }
        // Must come before the geoset is added: the count is then still the index of this mesh.
        if (isBillboard) m_billboards.Add(m_geosets.Count());
        GrGeosetDesc desc = {mesh.vertexCount, mesh.fvf, vertices, mesh.indexCount, indices};
        desc.groupCount = mesh.groupCount;
        desc.groupTransformCounts = boneCounts.Data();
        desc.transformIndexCount = boneIndices.Count();
        desc.transformIndices = boneIndices.Data();
        // An empty mesh gets null, so that geoset and mesh indices stay equal.
        m_geosets.Add(mesh.indexCount ? GrGeosetCreate(desc) : nullptr);
        groups += mesh.groupCount;
        // The vertices are raw bytes, and their size depends on the format of each mesh.
        vertices += usize{mesh.vertexCount} * GrFvfGetStride(mesh.fvf);
        indices += mesh.indexCount;
    }
}

void ModelData::GetGeosets(u32 mesh, HGrGeoset (&geosets)[MDL_LOD_LEVELS]) const {
    const TArray<MdlMesh> & meshes = m_file.meshes;
    const bool isNearOnly = meshes[mesh].flags & MDL_MESH_NEAR_ONLY;
    for (u32 level = 0; level < MDL_LOD_LEVELS; ++level) {
        // Coarser versions directly follow their mesh, by ascending level. If only level 1 exists,
        // level 2 finds no match and repeats the mesh of level 1. The handles remain property of
        // this object.
        if (level && mesh + 1 < meshes.Count() && meshes[mesh + 1].flags == level * MDL_MESH_LOD_UNIT) ++mesh;
        geosets[level] = level && isNearOnly ? nullptr : m_geosets[mesh];
    }
}

void ModelData::CreateFloors() {
    const MdlTriangle * triangles = m_file.triangles.Data();
    for (const MdlFloor & floor : m_file.floors) {
        TArray<u16> indices;
        // Triangles share no vertices, so the indices just count up: 2 triangles have indices 0 to
        // 5. With 16 bits per index, this works for up to 21845 triangles.
        for (u32 i = 0; i < floor.triangleCount * 3; ++i) indices.Add(static_cast<u16>(i));
        // An empty floor keeps its place as null, so that the following floors do not change their
        // numbers.
        m_floors.Add(indices.IsEmpty() ? nullptr
                                       : GrGeosetCreate({indices.Count(), GR_FVF_POSITION, triangles,
                                                         indices.Count(), indices.Data()}));
        triangles += floor.triangleCount;
    }
}
