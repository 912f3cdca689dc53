#include "engine/model/model.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "base/rtl/str.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/model/mdlinstance.h"
#include <cmath>
#include <utility>

CModel * ModelFromHandle(HModel handle) {
    auto * model = HandleGetObject<CModel>(handle, CModel::ACCESS_KEY);
    VERIFY(model);
    return model;
}

static const ModelData * GetLoadedData(HModel handle) {
    CModel * model = ModelFromHandle(handle);
    return model ? model->GetLoadedData() : nullptr;
}

// --- Creation ----------------------------------------------------------------------------------------

HModel ModelLoad(const char16_t * file, const Coord3f & position, u32 flags) {
    VERIFY(PropIsInteractive());
    return HandleCreate<HModel>(new CModel(VERIFY(file) ? file : u"", position, flags), CModel::ACCESS_KEY);
}

HModel ModelLoadWithTextures(const char16_t * file, const Coord3f & position, u32 flags,
                             const HGrTexture * textures) {
    const HModel model = ModelLoad(file, position, flags);
    for (u32 i = 0; textures && i < MODEL_BLITS; ++i) {
        if (textures[i]) ModelSetBlitTexture(model, i, textures[i]);
    }
    return model;
}

bool ModelPreload(const char16_t * file) { return !VERIFY(file) || ModelDataPreload(file); }
bool ModelIsLoaded(HModel model) { return GetLoadedData(model); }
bool ModelHasPose(HModel handle) {
    const CModel * model = ModelFromHandle(handle);
    return model && model->HasPose();
}

void ModelGetFileName(HModel handle, u32 chars, char16_t * name) {
    const CModel * model = ModelFromHandle(handle);
    StrCopy(name, model ? model->FileName() : u"", chars);
}

// --- File properties ---------------------------------------------------------------------------------

u32 ModelGetFlags(HModel model) {
    const ModelData * data = GetLoadedData(model);
    return data ? data->File().header.flags : 0;
}
u32 ModelGetFileFlags(HModel model) {
    const ModelData * data = GetLoadedData(model);
    return data ? data->File().header.fileFlags : 0;
}

ModelCylinder ModelGetAxisBounds(HModel model, u32 cylinder) {
    // While the file is missing, the size of a person.
    static constexpr ModelCylinder DEFAULT_BOUNDS = {14, 72, 0};
    const ModelData * data = GetLoadedData(model);
    return data && VERIFY(cylinder < MDL_CYLINDERS) ? data->File().header.cylinders[cylinder]
                                                    : DEFAULT_BOUNDS;
}

void ModelGetSoundFiles(HModel model, u32 key, TArray<u32> * fileIds) {
    const ModelData * data = GetLoadedData(model);
    for (u32 i = 0; data && i < data->File().sounds.Count(); ++i) {
        if (data->File().sounds[i].key == key) fileIds->Add(data->File().sounds[i].fileId);
    }
}

f32 ModelGetLinkScale(HModel model) {
    const ModelData * data = GetLoadedData(model);
    return data ? data->File().header.linkScale : 1;
}

// --- Position ----------------------------------------------------------------------------------------

ModelOrientation ModelOrientationFromAxes(const Coord3f & forward, const Coord3f & up) {
    const Coord3f left = MathVecCross(forward, up);
    return {{left.y, forward.y, up.y}, {left.z, forward.z, up.z}};
}

void ModelBuildTransform(const Coord3f & position, const Coord3f & forward, const Coord3f & up, f32 scale,
                         f32 (&rows)[3][4]) {
    const Coord3f left = MathVecCross(forward, up);
    const f32 result[3][4] = {{-scale * left.x, scale * left.y, -scale * left.z, position.x},
                              {-scale * forward.x, scale * forward.y, -scale * forward.z, position.y},
                              {-scale * up.x, scale * up.y, -scale * up.z, position.z}};
    MemCopy(rows, result, sizeof(rows));
}

static Coord3f GetUnitRowOrDefault(const Coord3f & row, const Coord3f & defaultRow, const char * rowName) {
    static constexpr f32 TOLERANCE = 0.01f;
    if (std::fabs(MathDot3(row, row) - 1) <= TOLERANCE) return row;
    LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "A model's %s vector is not a unit vector: (%g, %g, %g)", rowName,
             f64{row.x}, f64{row.y}, f64{row.z});
    return defaultRow;
}

void ModelSetPosition(HModel handle, const Coord3f & position, const Coord3f & forward, const Coord3f & up) {
    if (CModel * model = ModelFromHandle(handle))
        model->SetPlacement(position,
                            {GetUnitRowOrDefault(forward, MODEL_ORIENTATION_DEFAULT.forward, "forward"),
                             GetUnitRowOrDefault(up, MODEL_ORIENTATION_DEFAULT.up, "up")});
}
void ModelSetPositionForward(HModel model, const Coord3f & position, const Coord3f & forward) {
    ModelSetPosition(model, position, forward, MODEL_ORIENTATION_DEFAULT.up);
}
void ModelSetPositionDefault(HModel model, const Coord3f & position) {
    ModelSetPosition(model, position, MODEL_ORIENTATION_DEFAULT.forward, MODEL_ORIENTATION_DEFAULT.up);
}

void ModelSetScale(HModel handle, f32 scale) {
    static constexpr f32 MAX_SCALE = 10000;
    CModel * model = ModelFromHandle(handle);
    if (model && VERIFY(scale > 0 && scale < MAX_SCALE)) model->SetScale(scale);
}
f32 ModelGetScale(HModel handle) {
    const CModel * model = ModelFromHandle(handle);
    return model ? model->Scale() : 1;
}

// --- Appearance --------------------------------------------------------------------------------------

void ModelSetAlpha(HModel handle, u32 alpha) {
    if (CModel * model = ModelFromHandle(handle)) model->SetAlpha(std::min(alpha, 255u));
}
void ModelSetCategory(HModel handle, u32 category) {
    if (CModel * model = ModelFromHandle(handle)) model->ModifyBody().SetRenderGroup(category);
}
void ModelSetParam(HModel handle, u32 param, const GrFloat4 & value) {
    CModel * model = ModelFromHandle(handle);
    if (model && VERIFY(param < MODEL_PARAMS)) model->SetParam(param, value);
}

void ModelEffectAdd(HModel handle, u32 effect) {
    CModel * model = ModelFromHandle(handle);
    if (model && VERIFY(effect < MODEL_EFFECTS)) model->SetEffects(model->Effects() | 1u << effect);
}
void ModelEffectRemove(HModel handle, u32 effect) {
    CModel * model = ModelFromHandle(handle);
    if (model && VERIFY(effect < MODEL_EFFECTS)) model->SetEffects(model->Effects() & ~(1u << effect));
}

void ModelSetDisplayMode(HModel handle, u32 mode) {
    // For debugging, by mode. White: unchanged.
    static constexpr u32 TINTS[] = {0xFFFFFFFF, 0xFFFF6060, 0xFF60FF60, 0xFF6080FF, 0xFFFFFFFF, 0xFFFFFFFF,
                                    0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFE050, 0xFFFF70FF};
    CModel * model = ModelFromHandle(handle);
    if (model && VERIFY(mode < ArrayLength(TINTS))) model->ModifyBody().SetTint(TINTS[mode]);
}
void ModelSetTextureMode(HModel handle, u32 mode) {
    if (CModel * model = ModelFromHandle(handle)) model->ModifyBody().SetUntextured(mode);
}

// --- Skins -------------------------------------------------------------------------------------------

static MdlMeshSet * GetMeshSet(HModel handle, u32 skin) {
    CModel * model = ModelFromHandle(handle);
    if (!model || !VERIFY(skin < MODEL_SKINS || skin == MODEL_NO_SKIN)) return nullptr;
    return model->ModifyBody().GetMeshSet(skin == MODEL_NO_SKIN ? u32{MdlBody::OWN_MESHES} : skin + 1);
}

void ModelSetSkin(HModel handle, u32 slot, const char16_t * file, u32 colorCount, const u32 * colors) {
    CModel * model = ModelFromHandle(handle);
    if (!model || !VERIFY(slot < MODEL_SKINS)) return;
    std::unique_ptr<MdlMeshSet> meshSet;
    if (file) {
        meshSet = std::make_unique<MdlMeshSet>(ModelDataFromFile(file));
        meshSet->colors.AddArray(colors, colorCount);
    }
    model->ModifyBody().SetMeshSet(slot + 1, std::move(meshSet));  // the first are its own meshes
}

// --- Instance textures -------------------------------------------------------------------------------

// Index of the file's texture for this slot: that of the first layer that uses it.
static u32 FindBlitTextureIndex(const MdlMeshSet & meshSet, u32 blit) {
    for (const MdlLayer & layer : meshSet.data->File().layers) {
        if (layer.blit == blit) return layer.texture;
    }
    return MDL_NONE;
}

bool ModelGetBlitTexture(HModel handle, u32 blit, HGrTexture * instanceTexture, HGrTexture * fileTexture,
                         u32 skin) {
    *instanceTexture = *fileTexture = nullptr;
    MdlMeshSet * meshSet = GetMeshSet(handle, skin);
    if (!meshSet || !VERIFY(blit < MODEL_BLITS)) return false;
    const u32 textureIndex = FindBlitTextureIndex(*meshSet, blit);
    if (textureIndex == MDL_NONE) return false;
    if (!meshSet->textures[blit]) {
        char16_t path[FILE_ID_MAX_PATH];
        FileIdToPath(meshSet->data->File().textures[textureIndex], path);
        meshSet->SetTexture(blit, GrTextureCreateFromFile(path, GR_TEXTURE_ENABLE_MODIFICATION));
        ModelFromHandle(handle)->ModifyBody().DiscardModels();
    }
    *instanceTexture = HandleDuplicate(meshSet->textures[blit]);
    *fileTexture = HandleDuplicate(meshSet->data->Texture(textureIndex));
    return true;
}

void ModelSetBlitTexture(HModel handle, u32 blit, HGrTexture texture, u32 skin) {
    MdlMeshSet * meshSet = GetMeshSet(handle, skin);
    if (!meshSet || !VERIFY(blit < MODEL_BLITS)) return;
    meshSet->SetTexture(blit, texture ? HandleDuplicate(texture) : nullptr);
    ModelFromHandle(handle)->ModifyBody().DiscardModels();
}

void ModelBlitTexRestore(HModel handle, u32 blit, u32 skin) {
    HGrTexture instanceTexture, fileTexture;
    if (!ModelGetBlitTexture(handle, blit, &instanceTexture, &fileTexture, skin)) return;
    GrTextureBlt(instanceTexture, {0, 0}, fileTexture);
    HandleClose(instanceTexture);
    HandleClose(fileTexture);
}

// --- Linked models -----------------------------------------------------------------------------------

u32 ModelGetAttachKey(HModel model) {
    const ModelData * data = GetLoadedData(model);
    return data ? data->File().header.attachKey : 0;
}

void ModelGetAttachKeys(HModel model, TArray<u32> * keys) {
    const ModelData * data = GetLoadedData(model);
    for (u32 i = 0; data && i < data->File().attachPoints.Count(); ++i)
        keys->Add(data->File().attachPoints[i].key);
}

void ModelGetAttachPoints(HModel handle, u32 key, TArray<Coord3f> * positions, TArray<Coord3f> * directions) {
    CModel * model = ModelFromHandle(handle);
    const GrMatrix * matrices = model ? model->GetUpdatedMatrices() : nullptr;
    if (!matrices) return;
    for (const MdlAttachPoint & point : model->GetLoadedData()->File().attachPoints) {
        if (point.key != key) continue;
        const GrMatrix & matrix = matrices[point.bone];
        positions->Add(GrMatrixTransformPoint(matrix, point.position));
        if (directions) directions->Add(MathNormalizeCopy(GrMatrixTransformVector(matrix, point.direction)));
    }
}

bool ModelGetFramingPoint(HModel model, u32, Coord3f * point, f32 * radius) {
    static constexpr u32 KEY_PORTRAIT = 0x64B0B3FA;
    TArray<Coord3f> positions;
    ModelGetAttachPoints(model, KEY_PORTRAIT, &positions, nullptr);
    if (positions.Count() != 1) return false;
    *point = positions[0];
    *radius = GetLoadedData(model)->File().header.framingRadius;
    return true;
}

void ModelLink(HModel parentHandle, u32 key, HModel childHandle, u32 flags) {
    CModel * parent = ModelFromHandle(parentHandle);
    CModel * child = ModelFromHandle(childHandle);
    if (!parent || !child) return;
    if (child->IsLinked())
        LogMsg(LOG_ERROR, "ModelLink(): Trying to link model that is already linked");
    else if (!parent->Link(key, child, flags))
        LogMsg(LOG_ERROR, "ModelLink(): Trying to link model below itself");
}

void ModelUnlink(HModel parentHandle, u32 key, HModel childHandle) {
    CModel * parent = ModelFromHandle(parentHandle);
    CModel * child = ModelFromHandle(childHandle);
    if (parent && child) parent->Unlink(key, child);
}

// --- Sequences ---------------------------------------------------------------------------------------

static TArray<ModelSeqFallback> s_fallbacks;  // sorted by id

void ModelSeqSetFallbackTable(u32 count, const ModelSeqFallback * table) {
    if (!VERIFY(s_fallbacks.IsEmpty())) return;
    s_fallbacks.AddArray(table, count);
    std::stable_sort(s_fallbacks.begin(), s_fallbacks.end(),
                     [](const ModelSeqFallback & a, const ModelSeqFallback & b) { return a.id < b.id; });
}

static bool FindSequence(const ModelData & data, u32 id, u32 * index) {
    static constexpr u32 MAX_FALLBACKS = 8;  // fallbacks can be chained; limited because of cycles
    for (u32 i = 0; i < MAX_FALLBACKS; ++i) {
        if (data.FindSequences(id, index)) return true;
        u32 position;
        const ModelSeqFallback * fallback =
            ArrayFindSorted(s_fallbacks, &ModelSeqFallback::id, id, &position);
        if (!fallback) return false;
        id = fallback->fallbackId;
    }
    return false;
}

void CModel::PlaySequence(u32 id, u32 flags) {
    const ModelData * data = GetLoadedData();
    u32 index;
    if (!data)
        m_pendingSequence = {id, flags};
    else if (FindSequence(*data, id, &index))
        ModifyPlayer().Play(index, flags);
}
void ModelSeqPlay(HModel handle, u32 id, u32 flags) {
    if (CModel * model = ModelFromHandle(handle)) model->PlaySequence(id, flags);
}
void ModelSeqPlayIndex(HModel handle, u32 index, u32 flags) {
    if (CModel * model = ModelFromHandle(handle)) model->ModifyPlayer().Play(index, flags);
}
void ModelSeqPlayLayered(HModel handle, u32 index, f32 fadeIn, f32 hold, f32 fadeOut) {
    if (CModel * model = ModelFromHandle(handle))
        model->ModifyPlayer().PlayLayered(index, fadeIn, hold, fadeOut);
}

void ModelSeqLayerAdd(HModel handle, u32 id, f32 weight, u32 flags) {
    const ModelData * data = GetLoadedData(handle);
    u32 index;
    if (!data) return;
    if (data->FindSequences(id, &index) && data->Clip(index).trackCount)
        return ModelFromHandle(handle)->ModifyPlayer().AddLayer(index, weight, flags);
    char16_t name[LOG_CHARS];
    FileRefGetName(data->name, name, LOG_CHARS);
    LogMsg(LOG_NOTICE, "model %S has no deformers for sequence 0x%x", static_cast<const char16_t *>(name),
           id);
}
void ModelSeqLayerSet(HModel handle, u32 id, f32 weight) {
    if (GetLoadedData(handle)) ModelFromHandle(handle)->ModifyPlayer().SetLayerWeight(id, weight);
}
void ModelSeqLayerRemove(HModel handle, u32 id) {
    if (GetLoadedData(handle)) ModelFromHandle(handle)->ModifyPlayer().RemoveLayer(id);
}

bool ModelSeqGetRange(HModel model, u32 id, u32 * count, u32 * first) {
    const ModelData * data = GetLoadedData(model);
    *first = 0;
    *count = data ? data->FindSequences(id, first) : 0;
    return *count;
}

ModelSeqInfo ModelSeqGetInfo(HModel model, u32 index) {
    const ModelData * data = GetLoadedData(model);
    if (!data || index >= data->File().sequences.Count()) return {};
    const MdlSequence & sequence = data->File().sequences[index];
    return {sequence.id, sequence.seconds, sequence.value};
}

void ModelSeqGetIds(HModel model, TArray<u32> * ids) {
    const ModelData * data = GetLoadedData(model);
    for (u32 i = 0; data && i < data->File().sequences.Count(); ++i) ids->Add(data->File().sequences[i].id);
}

const ModelSeqEvent * ModelSeqGetEvents(HModel model, u32 index, u32 * count) {
    const ModelData * data = GetLoadedData(model);
    *count = 0;
    if (!data || index >= data->File().sequences.Count() || !data->File().sequences[index].eventCount)
        return nullptr;
    *count = data->File().sequences[index].eventCount;
    return &data->File().events[data->FirstEvent(index)];
}

f32 ModelStopEmitters(HModel handle, bool endsEmission) {
    // Without endsEmission, this only returns the seconds until all particles have vanished.
    CModel * model = ModelFromHandle(handle);
    return model ? model->StopEmitters(endsEmission) : 0;
}

// --- Each frame --------------------------------------------------------------------------------------

void ModelAnimate(HModel handle, f32 seconds, TArray<HGrModel> * renderables, u32 flags) {
    if (CModel * model = ModelFromHandle(handle)) model->Animate(seconds, renderables, flags);
}
f32 ModelGetDrawRadius(HModel handle) {
    const CModel * model = ModelFromHandle(handle);
    return model ? model->GetDrawRadius() : 0;
}

void ModelTick(f32 seconds) {
    ModelCloseRetiredHandles();
    ModelDataTick(seconds);
}

struct ModelView {
    Coord3f eye;
    Coord3f direction;
};
static TArray<ModelView> s_views;  // saved views
static bool s_usesRichMaterials;

void ModelViewPush() {
    if (VERIFY(s_views.Count() < MODEL_VIEWS)) s_views.Add({g_modelWorld.eye, g_modelWorld.direction});
}
void ModelViewSet(const Coord3f & eye, const Coord3f & direction) {
    g_modelWorld.eye = eye;
    g_modelWorld.direction = direction;
}
void ModelViewPop() {
    if (!VERIFY(!s_views.IsEmpty())) return;
    const ModelView previous = s_views.Pop();
    ModelViewSet(previous.eye, previous.direction);
}

Coord3f ModelSetWind(const Coord3f & wind) { return std::exchange(g_modelWorld.wind, wind); }
void ModelSetMaterialMode(bool usesRichMaterials) { s_usesRichMaterials = usesRichMaterials; }
bool ModelGetMaterialMode() { return s_usesRichMaterials; }

void ModelSuppressAsyncLoad(bool isSuppressed) {
    ModelUpdateSuppressCount(&g_modelWorld.asyncLoadSuppressed, isSuppressed);
}
void ModelToggleDebug() { g_modelWorld.isFrozen = !g_modelWorld.isFrozen; }
