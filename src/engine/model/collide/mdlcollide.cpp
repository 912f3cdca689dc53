#include "engine/model/collide/mdlcollide.h"
#include "base/rtl/hash.h"
#include "base/rtl/log.h"
#include "engine/gr/view/grtrans.h"
#include "engine/model/mdlinstance.h"
#include <algorithm>

// --- Files -------------------------------------------------------------------------------------------

HFile ModelOpenCollision(const char16_t * file, u32 * status) {
    char16_t path[FILE_ID_MAX_PATH];
    const u32 fileId = ExtractArchiveFileId(file);
    const bool hasCollisionStream = fileId && FileExists(nullptr, fileId, MDL_COLLISION_STREAM);
    if (hasCollisionStream) FileIdStreamToPath(fileId, MDL_COLLISION_STREAM, path);
    u32 error;
    const HFile handle = FileOpen(hasCollisionStream ? path : file, FILE_OPEN_READ, &error);
    if (status) *status = error;
    if (handle) return handle;
    char16_t displayName[LOG_CHARS];
    FileRefGetName(file, displayName, LOG_CHARS);
    LogMsgW(LOG_ERROR, u"Model: collision data for model file '%s' could not be opened (%u)",
            static_cast<const char16_t *>(displayName), error);
    return nullptr;
}

static bool ReadCollisionFile(HFile file, MdlFile * mdlFile) {
    u32 bytes;
    const void * const data = FileLock(file, &bytes);
    const char * error = MdlFileReadCollision(bytes, data, mdlFile);
    FileUnlock(file, data);
    if (error) LogMsg(LOG_ERROR, "Model: invalid collision data: %s", error);
    return !error;
}

template <class T>
static void AppendArray(const TArray<T> & from, TArray<T> * to) {
    to->AddArray(from.Data(), from.Count());
}

bool ModelReadCollisionData(HFile handle, ModelCollision * collision) {
    MdlFile file;
    if (!VERIFY(handle) || !ReadCollisionFile(handle, &file)) return false;
    collision->flags = file.header.flags;
    AppendArray(file.outline, &collision->outline);
    AppendArray(file.radii, &collision->radii);
    AppendArray(file.shapes, &collision->shapes);
    return true;
}

bool ModelReadSolids(HFile handle, TArray<u32> * flags, TArray<u32> * planeCounts, TArray<GrPlane> * planes) {
    static constexpr u32 SOLID_FLAGS[MDL_SOLID_TYPES] = {
        MODEL_SOLID_BLOCKS_SIGHT | MODEL_SOLID_BLOCKS_SHOTS,
        MODEL_SOLID_BLOCKS_SIGHT | MODEL_SOLID_BLOCKS_SHOTS | MODEL_SOLID_WHEN_CLOSED,
        MODEL_SOLID_BLOCKS_SIGHT | MODEL_SOLID_BLOCKS_SHOTS | MODEL_SOLID_WHEN_OPEN, MODEL_SOLID_BLOCKS_SIGHT,
        MODEL_SOLID_BLOCKS_SHOTS};
    MdlFile file;
    if (!VERIFY(handle) || !VERIFY(flags) || !VERIFY(planeCounts) || !VERIFY(planes) ||
        !ReadCollisionFile(handle, &file))
        return false;
    for (const MdlSolid & solid : file.solids) {
        flags->Add(SOLID_FLAGS[solid.type]);
        planeCounts->Add(solid.planeCount);
    }
    AppendArray(file.planes, planes);
    return true;
}

f32 ModelGetTrunkHeight(HModel handle) {
    CModel * const model = ModelFromHandle(handle);
    const ModelData * const data = model ? model->GetLoadedData() : nullptr;
    for (u32 i = 0; data && i < data->File().shapes.Count(); ++i)
        if (data->File().shapes[i].type == MDL_SHAPE_TRUNK) return data->File().shapes[i].b;
    return 0;
}

// --- Floors ------------------------------------------------------------------------------------------

// Sets the current model transform to the model's position, until it is destroyed.
class CModelTransformScope {
public:
    explicit CModelTransformScope(HModel handle) : m_model(ModelFromHandle(handle)) {
        GrTransformPush(GR_TRANSFORM_MODEL);
        if (Data()) GrTransformLoad(GR_TRANSFORM_MODEL, m_model->CalcWorldMatrix());
    }
    ~CModelTransformScope() { GrTransformPop(GR_TRANSFORM_MODEL); }
    CModelTransformScope(const CModelTransformScope &) = delete;

    u32 FloorCount() const { return Data() ? Data()->File().floors.Count() : 0; }
    HGrGeoset Floor(u32 layer) const {  // layer: from 1
        return layer && layer <= FloorCount() ? Data()->Floor(layer - 1) : nullptr;
    }

private:
    const ModelData * Data() const { return m_model ? m_model->GetLoadedData() : nullptr; }

    CModel * m_model;
};

bool ModelIntersectLayers(HModel model, const Coord3f & origin, const Coord3f & direction, f32 radius,
                          f32 * distance, u32 * layer) {
    const CModelTransformScope scope(model);
    bool isHit = false;
    for (u32 i = 1; i <= scope.FloorCount(); ++i) {  // layer 0 is the terrain
        // Only hits nearer than *distance count.
        if (!scope.Floor(i) ||
            !GrGeosetIntersectCylinder(scope.Floor(i), origin, direction, radius, distance))
            continue;
        *layer = i;
        isHit = true;
    }
    return isHit;
}

static constexpr f32 MAX_HEIGHT = 12000;  // higher than any floor
static constexpr Coord3f DOWN = {0, 0, 1};

bool ModelQueryAltitude(HModel model, const Coord3f & point, u32 layer, f32 radius, f32 * altitude) {
    const CModelTransformScope scope(model);
    const HGrGeoset floor = scope.Floor(layer);
    const Coord3f origin = {point.x, point.y, point.z - MAX_HEIGHT};  // z points down
    f32 distance = 2 * MAX_HEIGHT;
    // A gap in the floor has the altitude of the floor around it.
    if (!floor || (!GrGeosetIntersectCylinder(floor, origin, DOWN, 0, &distance) &&
                   !GrGeosetIntersectCylinder(floor, origin, DOWN, radius, &distance)))
        return false;
    *altitude = origin.z + distance;
    return true;
}

bool ModelQueryGeometryCircle(HModel model, const Coord3f & point, u32 layer, f32 radius, HGrGeoset * geoset,
                              u32 * geosetHash) {
    static constexpr f32 MAX_STEP_UP = 36;  // higher triangles belong to another flight of stairs
    const CModelTransformScope scope(model);
    TArray<Coord3f> corners;
    if (const HGrGeoset floor = scope.Floor(layer))
        GrGeosetCollectTriangles(floor, {point.x, point.y, point.z - MAX_STEP_UP}, DOWN, radius, &corners);
    GrTransformPoints(GR_TRANSFORM_MODEL, GR_FORWARD, corners.Count(), corners.Data());
    const u32 newHash = HashBytes(corners.Data(), corners.Count() * sizeof(Coord3f)) ^ corners.Count();
    if (std::exchange(*geosetHash, newHash) == newHash) return false;  // *geoset is up to date
    HandleCloseSafe(*geoset);
    TArray<u16> indices;
    for (u32 i = 0; i < corners.Count(); ++i) indices.Add(static_cast<u16>(i));
    *geoset = corners.IsEmpty() ? nullptr
                                : GrGeosetCreate({corners.Count(), GR_FVF_POSITION, corners.Data(),
                                                  indices.Count(), indices.Data()});
    return true;
}

// --- Ground cover ------------------------------------------------------------------------------------

void ModelLoadGroundCover(u32 count, const char16_t * const * files, TArray<ModelGroundCover> * covers,
                          TArray<HGrTexture> * textures) {
    const u32 firstTexture = textures->Count();
    TArray<u32> fileIds;  // file ids of the textures from firstTexture on
    for (u32 i = 0; i < count; ++i) {
        const GrRef<ModelData> data = ModelDataFromFile(files[i]);
        const MdlFile & file = data->File();
        const bool isRigid = !file.meshes.IsEmpty() && file.meshes[0].groupCount <= 1;
        const HGrGeoset geoset = isRigid ? data->Geoset(0) : nullptr;
        const u32 texture =
            geoset ? file.layers[data->FirstLayer(file.meshes[0].material)].texture : MDL_NONE;
        if (texture == MDL_NONE) {
            fileIds.Add(FILE_ID_UNUSED);
            covers->Add({.geoset = nullptr, .texture = textures->Add(nullptr), .flags = 0});
            continue;
        }
        const u32 fileId = file.textures[texture];
        const u32 index =
            static_cast<u32>(std::find(fileIds.begin(), fileIds.end(), fileId) - fileIds.begin());
        if (index == fileIds.Count()) {
            fileIds.Add(fileId);
            textures->Add(HandleDuplicate(data->Texture(texture)));
        }
        covers->Add({HandleDuplicate(geoset), firstTexture + index, file.header.flags});
    }
}
