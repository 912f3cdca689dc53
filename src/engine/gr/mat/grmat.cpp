/*
 * Turns requests for layers, passes, GPU programs or material files into shared material objects.
 * The public functions check their arguments, turn handles into pointers and obtain a shader. They
 * then intern a material made of a collage (the list of textures), that shader, flags and a sort
 * order. Collages are interned first, so materials can be hashed and compared by collage pointer.
 * File materials take their own path: they start with a provisional sort order, and ReadFile later
 * sets the one from the file and decides whether the material is enabled.
 */
#include "engine/gr/mat/grmat.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/prop.h"
#include "engine/gr/core/grdevint.h"
#include "engine/gr/mat/grmatfile.h"
#include "engine/gr/mat/grmatint.h"

// --- Collages -------------------------------------------------------------------------------------

static GrInternTable<GrCollage> s_collages;

// Holds one reference per entry, which the destructor gives back. m_ids runs parallel to
// m_textures, and the copy count is stored along with the ids because it tells which state of the
// textures they describe.
GrCollage::GrCollage(const TArray<GrTexture *> & textures) : m_idsCopyCount(GrTextureGetCopyCount()) {
    for (GrTexture * texture : textures) {
        texture->AddRef();
        // Add returns the index of the new entry. The mask keeps the shift below the 32 bits of
        // the cube mask: a cube texture at index 3 sets 0x8, and one at index 32 shares bit 0 with
        // index 0.
        const u32 bit = m_textures.Add(texture) & 31;
        m_ids.Add(texture->Id());
        if (texture->Data()->GetType() == DDI_TEXTURE_CUBE) m_cubeMask |= 1u << bit;
    }
}

GrCollage::~GrCollage() {
    for (GrTexture * texture : m_textures) texture->Release();
}

// A texture that got its own copy of shared data has a new id.
void GrCollage::UpdateTextureIds() {
    // The count has to be renewed together with the ids, or the two would describe different
    // states. The cube mask stays as the constructor computed it.
    m_idsCopyCount = GrTextureGetCopyCount();
    for (u32 i = 0; i < m_ids.Count(); ++i) m_ids[i] = m_textures[i]->Id();
}

// A true result is kept, so the textures are polled only until they have once all been ready. A
// collage without textures counts as loaded at once.
bool GrCollage::IsLoaded() {
    if (!m_isLoaded)
        m_isLoaded = std::all_of(m_textures.begin(), m_textures.end(),
                                 [](GrTexture * texture) { return texture->Data()->IsReady(); });
    return m_isLoaded;
}

static GrRef<GrCollage> GetOrCreateCollage(const TArray<GrTexture *> & textures) {
    bool isNew;
    auto collage = s_collages.Intern(new GrCollage(textures), &isNew);
    // Only a collage that is new in the table gets an id. An equal one found there already has its
    // id, and assigning another would break lookups by the first.
    if (isNew) collage->AssignId(GrCollage::ID_TYPE);
    return collage;
}

// Lets the device layer get from a collage id to its texture ids. If the id is unknown, the result
// is false and the outputs are left untouched.
bool DdiCollageGetTextures(u32 id, u32 * count, const u32 ** textures) {
    auto * collage = GrIdDerefId<GrCollage>(id);
    if (!collage) return false;
    // The caller receives a pointer to the collage's own array, not a copy, so it must not outlive
    // the collage or be kept across an update of the ids.
    const TArray<u32> & ids = collage->GetTextureIds();
    *count = ids.Count();
    *textures = ids.Data();
    return true;
}

// --- Materials ------------------------------------------------------------------------------------

GrMaterial::GrMaterial(const GrRef<GrCollage> & collage, const GrRef<GrMaterialShader> & shader, u32 flags,
                       u32 sortOrder)
    : m_collage(collage), m_shader(shader), m_flags(flags), m_sortOrder(sortOrder),
      m_isResolved(!shader->IsBinary()) {}

// Hashing pointers works because equal texture lists yield the same collage object. The sort order
// is left out on purpose: ReadFile changes it while the material is in its table, and a hash that
// included it would then no longer match. Materials that differ only in sort order share a hash,
// and IsSame tells them apart.
u32 GrMaterial::CalcContentHash() const {
    const void * identity[] = {m_collage.Get(), m_shader.Get()};
    return GrContentHash().Add(identity, sizeof(identity)).Add(m_flags).value;
}

// For example, a file material that has read sort order 11 must still match a new request for the
// same file, which carries the provisional value 2.
bool GrMaterial::IsSame(const GrMaterial & other) const {
    // Materials from a file have the sort order of the file, which may not be loaded yet.
    return m_collage == other.m_collage && m_shader == other.m_shader && m_flags == other.m_flags &&
           (m_shader->IsBinary() || m_sortOrder == other.m_sortOrder);
}

// Passes a null on to the caller for a handle that gives no material, so callers have to test the
// result.
GrMaterial * GrMaterialFromHandle(HGrMaterial handle) {
    auto * material = HandleGetObject<GrMaterial>(handle, GrMaterial::ACCESS_KEY);
    VERIFY(material);
    return material;
}

bool GrMaterialIsLoaded(HGrMaterial handle) {
    GrMaterial * material = GrMaterialFromHandle(handle);
    return material && material->IsReady();
}

void GrMaterial::MarkTexturesUsed(GrDevice * device, u32 shaderLevel) {
    const TArray<u32> & ids = m_collage->GetTextureIds();
    DdiTextureMarkUsed(device, ids.Count(), ids.Data(), m_shader->GetTextureUseMask(shaderLevel));
}

// --- Material files -------------------------------------------------------------------------------

// False: the caller supplied fewer textures or texture transforms than the file needs.
static bool IsHeaderCompatible(const GrFileShader & shader, const GrMaterialHeader & header, u32 textureCount,
                               u32 cubeMask) {
    // The checks differ in their effect. Surplus textures or transforms are only logged, missing
    // ones make the result false, and different texture types are logged as an error without
    // affecting the result.
    const u32 transformCount = shader.TexTransforms().Count();
    const char16_t * name = shader.Data().name;
    // Material data without a name was supplied from memory, so there is no file name to look up
    // for the messages.
    char16_t nameBuffer[LOG_CHARS] = u"";
    if (name) FileRefGetName(name, nameBuffer, LOG_CHARS);
    const char16_t * displayName = name ? nameBuffer : u"(embedded)";
    if (header.textureCount != textureCount)
        LogMsg(LOG_INFO, "Material expected %u textures but got %u.", header.textureCount, textureCount);
    // If the file needs 2 textures, a caller with 3 gets a log entry and passes, while a caller
    // with 1 gets the entry and fails here.
    if (textureCount < header.textureCount) return false;
    if (header.cubeMask != cubeMask) {
        if (name)
            LogMsg(LOG_ERROR, "Material '%S' texture types 0x%x don't match collage 0x%x!", displayName,
                   header.cubeMask, cubeMask);
        else
            LogMsg(LOG_ERROR, "Embedded material texture types 0x%x don't match collage 0x%x!",
                   header.cubeMask, cubeMask);
    }
    if (header.texTransformRange != transformCount)
        LogMsg(LOG_INFO, "Material %S expected %u texture transform indices but got %u.", displayName,
               header.texTransformRange, transformCount);
    return transformCount >= header.texTransformRange;
}

// Returns false only while the data is pending, which leaves the material unresolved so that a
// later call can try again. True means that the outcome is settled, not that the material is
// usable: that is in m_isEnabled. Call it only for materials with a file shader, because the cast
// is not checked.
bool GrMaterial::ReadFile(GrFileWait wait) {
    auto & shader = static_cast<GrFileShader &>(*m_shader.Get());
    if (wait) shader.Data().Load(wait);
    if (shader.Data().IsPending()) return false;
    const GrMaterialHeader * header = shader.Resolve();
    // Set even if there is no header, so a failed file counts as settled too.
    m_isResolved = true;
    // The header is tested first, because it is null if the shader could not be resolved, and the
    // compatibility check dereferences it.
    m_isEnabled = header && IsHeaderCompatible(shader, *header, m_collage->GetTextureIds().Count(),
                                               m_collage->CubeMask());
    // Replaces the provisional order from CreateFileMaterial. This is possible for an interned
    // material only because neither the hash nor, for file shaders, IsSame depends on it.
    if (header) m_sortOrder = header->sortOrder;
    return true;
}

// --- Creation -------------------------------------------------------------------------------------

static constexpr u32 SORT_FIRST = 1;
static constexpr u32 SORT_OPAQUE = 2;
// Upper limit of the opaque groups. ChooseSortOrder compares numerically, so a new opaque group
// must not lie above this value, and a translucent one must not lie at or below it.
static constexpr u32 SORT_LAST_OPAQUE = 3;
static constexpr u32 SORT_TRANSLUCENT = 11;
// The three stencil groups must stay consecutive, because ChooseSortOrder recognises them by the
// range 12 to 14.
static constexpr u32 SORT_STENCIL_INCR = 12;
static constexpr u32 SORT_STENCIL_DECR = 13;
static constexpr u32 SORT_STENCIL_TEST = 14;

// One material flag can stand for several shader flags: the vertex variants also switch on the
// vertex program.
struct FlagPair {
    u32 materialFlag;
    u32 shaderFlags;
};

// Collects the shader flags of the table rows whose material flag is set. A flag without a row is
// dropped silently, so a new material flag has no effect on the shader until it gets one.
template <u32 N>
static u32 TranslateFlags(u32 flags, const FlagPair (&table)[N]) {
    u32 shaderFlags = 0;
    for (const FlagPair & pair : table) shaderFlags |= flags & pair.materialFlag ? pair.shaderFlags : 0;
    return shaderFlags;
}

// Takes the sort order as requested by the caller, not the final one: ChooseSortOrder needs to
// know whether the shader is translucent, and the shader is created with these flags.
static u32 GetShaderFlags(u32 flags, u32 sortOrder) {
    static constexpr FlagPair FLAG_MAP[] = {
        {GR_MATERIAL_VARIANT, GR_SHADER_VARIANT},
        {GR_MATERIAL_NO_COLOR, GR_SHADER_NO_COLOR},
        {GR_MATERIAL_ALPHA_ONLY, GR_SHADER_ALPHA_ONLY},
        {GR_MATERIAL_NO_DEPTH_TEST, GR_SHADER_NO_DEPTH_TEST},
        {GR_MATERIAL_NO_DEPTH_WRITE, GR_SHADER_NO_DEPTH_WRITE},
        {GR_MATERIAL_VERTEX_VARIANT_1, GR_SHADER_VERTEX_VARIANT_1 | GR_SHADER_VERTEX_PROGRAM},
        {GR_MATERIAL_VERTEX_VARIANT_2, GR_SHADER_VERTEX_VARIANT_2 | GR_SHADER_VERTEX_PROGRAM},
        {GR_MATERIAL_PROGRAM_USES_CONSTANT, GR_SHADER_USES_CONSTANT},
        {GR_MATERIAL_PROGRAM_LIT, GR_SHADER_LIT},
    };
    u32 shaderFlags = TranslateFlags(flags, FLAG_MAP);
    // Culling is a choice between three states, so it can't be a row in the table. Disabled
    // culling wins; otherwise the stencil decrement pass culls the opposite winding from other
    // materials.
    if (flags & GR_MATERIAL_DISABLE_CULLING)
        shaderFlags |= GR_SHADER_CULL_NONE;
    else
        shaderFlags |= flags & GR_MATERIAL_STENCIL_DECR ? GR_SHADER_CULL_CW : GR_SHADER_CULL_CCW;
    // Only the first of these flags applies.
    if (flags & GR_MATERIAL_STENCIL_INCR)
        shaderFlags |= GR_SHADER_STENCIL_INCR;
    else if (flags & GR_MATERIAL_STENCIL_DECR)
        shaderFlags |= GR_SHADER_STENCIL_DECR;
    else if (flags & GR_MATERIAL_STENCIL_TEST)
        shaderFlags |= GR_SHADER_STENCIL_TEST;
    else if (flags & GR_MATERIAL_STENCIL_VARIANT)
        shaderFlags |= GR_SHADER_STENCIL_VARIANT;
    return sortOrder == SORT_FIRST ? shaderFlags | GR_SHADER_SORT_FIRST : shaderFlags;
}

// Translates the smaller set of flags that callers may combine with a material file. Unlike
// GetShaderFlags, it adds no culling mode by default: without GR_MATERIAL_DISABLE_CULLING, no cull
// flag is passed on.
static u32 GetFileShaderFlags(u32 flags) {
    static constexpr FlagPair FLAG_MAP[] = {
        {GR_MATERIAL_VARIANT, GR_SHADER_VARIANT},
        {GR_MATERIAL_NO_DEPTH_TEST, GR_SHADER_NO_DEPTH_TEST},
        {GR_MATERIAL_NO_DEPTH_WRITE, GR_SHADER_NO_DEPTH_WRITE},
        {GR_MATERIAL_DISABLE_CULLING, GR_SHADER_CULL_NONE},
        {GR_MATERIAL_COORDS_PROJECTED, GR_SHADER_COORDS_PROJECTED},
    };
    static constexpr u32 INVALID_FLAGS = GR_MATERIAL_NO_COLOR | GR_MATERIAL_ALPHA_ONLY |
                                         GR_MATERIAL_VERTEX_VARIANT_1 | GR_MATERIAL_VERTEX_VARIANT_2 |
                                         GR_MATERIAL_STENCIL_VARIANT | GR_MATERIAL_STENCIL_INCR |
                                         GR_MATERIAL_STENCIL_DECR | GR_MATERIAL_STENCIL_TEST;
    // These flags have no row in the table above, so they would not reach the shader even if the
    // caller sets them.
    VERIFY(!(flags & INVALID_FLAGS));
    return TranslateFlags(flags, FLAG_MAP);
}

// Never fails: a request that doesn't suit the material is logged and replaced by the default
// group for its translucency. With the default order, the stencil flags are tested in the same
// sequence as in GetShaderFlags, so the group agrees with the stencil mode.
static u32 ChooseSortOrder(u32 flags, bool isTranslucent, u32 requestedOrder) {
    if (requestedOrder == GR_SORT_DEFAULT) {
        if (flags & GR_MATERIAL_STENCIL_INCR) return SORT_STENCIL_INCR;
        if (flags & GR_MATERIAL_STENCIL_DECR) return SORT_STENCIL_DECR;
        if (flags & GR_MATERIAL_STENCIL_TEST) return SORT_STENCIL_TEST;
        return isTranslucent ? SORT_TRANSLUCENT : SORT_OPAQUE;
    }
    const bool isOpaqueGroup = requestedOrder <= SORT_LAST_OPAQUE;
    const bool isStencilGroup = requestedOrder >= SORT_STENCIL_INCR && requestedOrder <= SORT_STENCIL_TEST;
    // Stencil groups suit both kinds of material. Otherwise exactly one of the two conditions must
    // hold: order 2 for an opaque material gives true != false and is kept, while order 2 for a
    // translucent one gives true != true and becomes 11.
    if (requestedOrder < GR_SORTS && (isStencilGroup || isOpaqueGroup != isTranslucent))
        return requestedOrder;
    if (isTranslucent)
        LogMsg(LOG_ERROR, "Sort order %u not valid for translucent material", requestedOrder);
    else
        LogMsg(LOG_ERROR, "Sort order %u not valid for opaque material", requestedOrder);
    return isTranslucent ? SORT_TRANSLUCENT : SORT_OPAQUE;
}

static GrInternTable<GrMaterial> s_materials;
// Keeps the materials whose sort order can still change after they were interned.
static GrInternTable<GrMaterial> s_fileMaterials;

// Common last step for layers, passes and programs. A null shader means that its creation failed,
// and is passed on as a null material.
static GrRef<GrMaterial> CreateMaterial(const TArray<GrTexture *> & textures,
                                        const GrRef<GrMaterialShader> & shader, u32 flags, u32 sortOrder) {
    if (!shader) return {};
    VERIFY(sortOrder < GR_SORTS);
    // The order is settled before interning, so a request for the default and one for group 2 can
    // lead to the same opaque material.
    sortOrder = ChooseSortOrder(flags, shader->Flags() & GR_SHADER_TRANSLUCENT, sortOrder);
    // Unless the shader is ordered, these bits carry no meaning for the material. Left in place,
    // they would make otherwise equal materials differ in hash and comparison, and so prevent
    // sharing.
    if (!(shader->Flags() & GR_SHADER_ORDERED)) flags &= ~GR_MATERIAL_SORT_MASK;
    return s_materials.Intern(new GrMaterial(GetOrCreateCollage(textures), shader, flags, sortOrder));
}

static HGrMaterial ToHandle(const GrRef<GrMaterial> & material) {
    return material ? HandleCreate<HGrMaterial>(material.Get(), GrMaterial::ACCESS_KEY) : nullptr;
}

// Stops at the first handle without a texture, and the list then holds only the textures before
// it. The pointers carry no reference of their own; the collage takes them later.
static bool ResolveTextures(u32 count, const HGrTexture * handles, TArray<GrTexture *> * textures) {
    for (u32 i = 0; i < count; ++i) {
        GrTexture * texture = GrTextureFromHandle(handles[i]);
        if (!texture) return false;
        textures->Add(texture);
    }
    return true;
}

// Works on texture pointers and returns a reference instead of a handle. The texture entries must
// not be null, because the collage uses each one without a test.
GrRef<GrMaterial> GrMaterialCreateLayered(u32 layerCount, GrTexture * const * texture, const GrTexOp * texOp,
                                          const u32 * texFlags, const i32 * texArray,
                                          const i32 * texTransform, u32 flags, u32 sortOrder) {
    // The count is checked first, since the second check reads that many operations.
    if (!VERIFY(layerCount && layerCount <= GR_MAX_LAYERS) ||
        !VERIFY(std::all_of(texOp, texOp + layerCount, [](GrTexOp op) { return op < GR_TEXOPS; })))
        return {};
    TArray<GrTexture *> textures;
    textures.AddArray(texture, layerCount);
    return CreateMaterial(textures,
                          GrShaderCreateLayered({layerCount, texOp, texFlags, texArray, texTransform},
                                                GetShaderFlags(flags, sortOrder)),
                          flags, sortOrder);
}

HGrMaterial GrMaterialCreate(u32 layerCount, const HGrTexture * texture, const GrTexOp * texOp,
                             const u32 * texFlags, const i32 * texArray, const i32 * texTransform, u32 flags,
                             u32 sortOrder) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(layerCount) || !VERIFY(texture) || !VERIFY(texOp) || !VERIFY(sortOrder < GR_SORTS))
        return nullptr;
    // Skip the layers below the last LOAD, because it covers them completely.
    u32 firstVisible = layerCount - 1;
    // Walks down from the top layer. With the operations MOD-like, LOAD, MOD-like it stops at
    // index 1 and keeps the upper two layers. Layer 0 ends the walk whatever its operation is.
    for (; firstVisible && texOp[firstVisible] != GR_TEXOP_LOAD; --firstVisible)
        VERIFY(texOp[firstVisible] < GR_TEXOP_FIRST_EFFECT);
    TArray<GrTexture *> textures;
    // Only the remaining layers are resolved, so the handle of a hidden layer is never looked at.
    if (!ResolveTextures(layerCount - firstVisible, texture + firstVisible, &textures)) return nullptr;
    // An optional array that is null must stay null. Adding the offset to it would give a pointer
    // that looks like a real array.
    const auto skipHidden = [=](auto * array) { return array ? array + firstVisible : nullptr; };
    return ToHandle(GrMaterialCreateLayered(layerCount - firstVisible, textures.Data(), texOp + firstVisible,
                                            skipHidden(texFlags), skipHidden(texArray),
                                            skipHidden(texTransform), flags, sortOrder));
}

HGrMaterial GrMaterialCreateMultipass(const GrMaterialPasses & passes, u32 flags, u32 sortOrder) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(passes.passCount) || !VERIFY(passes.bufferOp) || !VERIFY(passes.stageCount) ||
        !VERIFY(passes.stageTotalCount) || !VERIFY(passes.texArg) || !VERIFY(passes.texture) ||
        !VERIFY(passes.texColorOp) || !VERIFY(passes.texAlphaOp))
        return nullptr;
    // The per-stage arrays are read up to this sum, so it has to agree with the total that the
    // caller stated for them.
    u32 stageTotal = 0;
    for (u32 i = 0; i < passes.passCount; ++i) stageTotal += passes.stageCount[i];
    if (!VERIFY(stageTotal == passes.stageTotalCount)) return nullptr;

    TArray<GrTexture *> textures;
    TArray<i32> slots;
    for (u32 i = 0; i < stageTotal; ++i) {
        // ResolveTextures is no use here, because it fails on an entry without a texture, which is
        // allowed for a stage.
        auto * texture = HandleGetObject<GrTexture>(passes.texture[i], GrTexture::ACCESS_KEY);
        // The texture list is compact, and the slots map stages to it. Stages with textures A,
        // none, B give the list A, B and the slots 0, GR_STAGE_NO_TEXTURE, 1.
        slots.Add(texture ? static_cast<i32>(textures.Add(texture)) : GR_STAGE_NO_TEXTURE);
    }
    // Borrows the caller's arrays and the local slots, so it is valid only during this call.
    const GrMultipassDefs defs = {.passCount = passes.passCount,
                                  .bufferOp = passes.bufferOp,
                                  .stageCount = passes.stageCount,
                                  .stageTotalCount = stageTotal,
                                  .texArg = passes.texArg,
                                  .slot = slots.Data(),
                                  .texColorOp = passes.texColorOp,
                                  .texAlphaOp = passes.texAlphaOp,
                                  .texFlags = passes.texFlags,
                                  .texArray = passes.texArray,
                                  .texTransform = passes.texTransform};
    return ToHandle(CreateMaterial(textures, GrShaderCreateMultipass(defs, GetShaderFlags(flags, sortOrder)),
                                   flags, sortOrder));
}

// Splits the stage records into the parallel arrays that GrMaterialCreateMultipass expects. An
// empty span gives a stage total of 0, which is rejected there with a null handle.
HGrMaterial GrMaterialCreateStages(std::span<const GrMaterialStage> stages, GrTexOp bufferOp, u32 flags,
                                   u32 sortOrder) {
    const u32 count = static_cast<u32>(stages.size());
    TArray<HGrTexture> textures;
    TArray<u32> args, texFlags;
    TArray<GrTexOp> colorOps, alphaOps;
    TArray<i32> arrays, transforms;
    for (const GrMaterialStage & stage : stages) {
        textures.Add(stage.texture);
        args.Add(stage.texArg), colorOps.Add(stage.texColorOp), alphaOps.Add(stage.texAlphaOp);
        texFlags.Add(stage.texFlags), arrays.Add(stage.texArray), transforms.Add(stage.texTransform);
    }
    // With a single pass, the addresses of the local count and of the bufferOp parameter serve as
    // arrays of one entry.
    return GrMaterialCreateMultipass({.passCount = 1,
                                      .bufferOp = &bufferOp,
                                      .stageCount = &count,
                                      .stageTotalCount = count,
                                      .texArg = args.Data(),
                                      .texture = textures.Data(),
                                      .texColorOp = colorOps.Data(),
                                      .texAlphaOp = alphaOps.Data(),
                                      .texFlags = texFlags.Data(),
                                      .texArray = arrays.Data(),
                                      .texTransform = transforms.Data()},
                                     flags, sortOrder);
}

// Pixel programs are required for each pass, vertex programs are optional. The texture arrays run
// through the passes in order: with texture counts 2 and 1, entries 0 and 1 belong to pass 0 and
// entry 2 to pass 1.
HGrMaterial GrMaterialCreateFromProgram(const GrMaterialPrograms & programs, u32 flags, u32 sortOrder) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(programs.passCount) || !VERIFY(programs.pixelProgram) || !VERIFY(programs.textureCount) ||
        !VERIFY(programs.texture) || !VERIFY(programs.frameBlend))
        return nullptr;
    TArray<GrMaterialProgram *> pixelPrograms, vertexPrograms;
    u32 textureCount = 0;
    for (u32 i = 0; i < programs.passCount; ++i) {
        const HGrMaterialProgram handle = programs.vertexProgram ? programs.vertexProgram[i] : nullptr;
        pixelPrograms.Add(
            HandleGetObject<GrMaterialProgram>(programs.pixelProgram[i], GrMaterialProgram::ACCESS_KEY));
        // A pass without a vertex program still adds an entry, so that the index in the list
        // remains the pass number.
        vertexPrograms.Add(handle ? HandleGetObject<GrMaterialProgram>(handle, GrMaterialProgram::ACCESS_KEY)
                                  : nullptr);
        // A null vertex handle is fine, but one that is given and yields no program makes the
        // creation fail.
        if (!VERIFY(pixelPrograms.Top()) || !VERIFY(!handle || vertexPrograms.Top())) return nullptr;
        textureCount += programs.textureCount[i];
    }
    TArray<GrTexture *> textures;
    if (!ResolveTextures(textureCount, programs.texture, &textures)) return nullptr;
    const GrProgramDefs defs = {.passCount = programs.passCount,
                                .pixelProgram = pixelPrograms.Data(),
                                .vertexProgram = programs.vertexProgram ? vertexPrograms.Data() : nullptr,
                                .textureCount = programs.textureCount,
                                .texFlags = programs.texFlags,
                                .texArray = programs.texArray,
                                .texTransform = programs.texTransform,
                                .frameBlend = programs.frameBlend};
    return ToHandle(CreateMaterial(textures, GrShaderCreateProgram(defs, GetShaderFlags(flags, sortOrder)),
                                   flags, sortOrder));
}

// Doesn't need the contents of the file: textures and transforms are compared with its header only
// in ReadFile. Until then, a mismatch goes unnoticed.
static GrRef<GrMaterial> CreateFileMaterial(const GrRef<GrMaterialData> & data, u32 textureCount,
                                            const HGrTexture * texture, u32 texTransformCount,
                                            const i32 * texTransform, u32 flags) {
    TArray<GrTexture *> textures;
    if (!ResolveTextures(textureCount, texture, &textures)) return {};
    const GrRef<GrFileShader> shader =
        GrShaderCreateFile(data.Get(), texTransformCount, texTransform, GetFileShaderFlags(flags));
    // SORT_OPAQUE is only a provisional value, and the final group comes from the header.
    return s_fileMaterials.Intern(new GrMaterial(GetOrCreateCollage(textures),
                                                 GrRef<GrMaterialShader>(shader.Get()), flags, SORT_OPAQUE));
}

HGrMaterial GrMaterialCreateFromFile(const char16_t * filename, u32 textureCount, const HGrTexture * texture,
                                     u32 texTransformCount, const i32 * texTransform, u32 flags) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(filename) || !VERIFY(!textureCount || texture) || !VERIFY(!texTransformCount || texTransform))
        return nullptr;
    return ToHandle(CreateFileMaterial(GrMaterialDataFromFile(filename), textureCount, texture,
                                       texTransformCount, texTransform, flags));
}

HGrMaterial GrMaterialCreateFromData(u32 bytes, const void * data, u32 textureCount,
                                     const HGrTexture * texture, u32 texTransformCount,
                                     const i32 * texTransform, u32 flags) {
    VERIFY(PropIsInteractive());
    if (!VERIFY(bytes && data) || !VERIFY(!textureCount || texture) ||
        !VERIFY(!texTransformCount || texTransform))
        return nullptr;
    const GrRef<GrMaterial> material = CreateFileMaterial(GrMaterialDataFromMemory(data, bytes), textureCount,
                                                          texture, texTransformCount, texTransform, flags);
    // The data is already in memory, so it is resolved before the handle is returned. The result
    // is not passed on: data that can't be used still yields a handle, but to a material that
    // isn't enabled.
    if (material) material->Resolve(GR_WAIT_FOR_FILE);
    return ToHandle(material);
}

// Sends the material's shader to the device for validation and returns the result of the flush.
// This may block, both for the material file and in the flush.
bool GrDeviceValidateMaterial(HGrDevice deviceHandle, HGrMaterial handle) {
    GrDevice * device = GrDeviceFromHandle(deviceHandle);
    GrMaterial * material = GrMaterialFromHandle(handle);
    if (!device || !material || !VERIFY(!device->m_inSubFrame)) return false;
    // Without the file's data, the device would create an empty shader, and keep it.
    if (!material->Resolve(GR_WAIT_FOR_FILE) || !material->IsEnabled()) return false;
    GrDeviceAllocCommand<DdiCmdValidateShader>(device)->shader = material->Shader().Id();
    return GrDeviceFlush(device);
}
