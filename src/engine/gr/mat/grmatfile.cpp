/*
 * Loads material files, checks them and turns their layers into the stages that the back end
 * draws. A file name gives one shared data object, which stays in the pending list until a poll
 * finds it loaded, while data from memory is interned by content. A shader combines such data with
 * its own texture transforms and flags. Resolve must have read the header before GetPassStages can
 * succeed, since the layers are checked against it. Chunks are looked up in the stored bytes at
 * each request, and the results point into them.
 */
#include "engine/gr/mat/grmatfile.h"
#include "base/archive/file.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"

// The first character goes into the lowest byte, so an id equals the u32 that a little-endian
// machine reads from the four characters in a file. The casts to u8 keep characters above 127 from
// being sign-extended.
static constexpr u32 MakeChunkId(const char (&id)[5]) {
    return u32{static_cast<u8>(id[0])} | u32{static_cast<u8>(id[1])} << 8 |
           u32{static_cast<u8>(id[2])} << 16 | u32{static_cast<u8>(id[3])} << 24;
}

static constexpr u32 SIGNATURE = MakeChunkId("YMAT");
static constexpr u32 VERSION = 4;
static constexpr u32 CHUNK_HEADER = MakeChunkId("GRMT");
static constexpr u32 CHUNK_STAGES = MakeChunkId("GRSN");
static constexpr u32 RANGE_LIMIT = 9;  // for the number of coordinate sets and of texture transforms

struct FileHeader {
    u32 signature;
    u32 version;
};
struct ChunkHeader {
    u32 id;
    u32 bytes;
};
struct HeaderChunk {
    u8 texArrayRange;
    u8 textureCount;
    u8 texTransformRange;
    u8 sortCode;
    u16 flags;
    u16 cubeMask;
    u32 textureUse[GR_SHADER_LEVELS];
};
static_assert(sizeof(HeaderChunk) == 24);

// --- File data ------------------------------------------------------------------------------------

struct GrMaterialFiles {
    THash<GrMaterialData, &GrMaterialData::nameLink, &GrMaterialData::name> byName;
    TList<GrMaterialData, &GrMaterialData::pendingLink> pending;
    GrInternTable<GrMaterialData> images;
};
static GrMaterialFiles s_files;

GrMaterialData::GrMaterialData(const char16_t * filename) : name(StrDup(filename)) {
    s_files.byName.Add(this);
    s_files.pending.LinkTail(this);
}

// Data in memory is trusted to be a material file, so its signature and version are not checked.
GrMaterialData::GrMaterialData(const void * image, u32 bytes) {
    m_fileData.AddArray(static_cast<const u8 *>(image), bytes);
}

GrMaterialData::~GrMaterialData() {
    HandleCloseSafe(m_file);
    // Must happen before name is freed, because the table finds its entries by it. Data from
    // memory and files that were not found are not linked here.
    if (nameLink.IsLinked()) s_files.byName.Remove(this);
    MemFree(name);
}

// Called again on each poll until the file is stored or given up. Between calls m_file stays open,
// so later calls only ask whether the data has arrived.
void GrMaterialData::Load(GrFileWait wait) {
    if (!IsPending()) return;
    if (!m_file) m_file = FileOpen(name, FILE_OPEN_READ);
    if (!m_file) {
        if (ExtractArchiveFileId(name)) return;  // not downloaded yet: try again later
        LogMsgW(LOG_ERROR, u"Material '%s' file not found", name);
        pendingLink.Unlink();
        s_files.byName.Remove(this);  // so that the next request tries to open the file again
        return;
    }
    if (!wait && !FileIsLoaded(m_file)) return;
    u32 bytes = 0;
    const void * fileData = FileLock(m_file, &bytes);
    // Invalid content is logged and leaves m_fileData empty. The object then stops being pending
    // but stays in byName, so later requests for the name share it, and the file is not read again
    // while it exists.
    StoreIfValid(fileData, bytes);
    if (fileData) FileUnlock(m_file, fileData);
    HandleClose(std::exchange(m_file, nullptr));
    pendingLink.Unlink();
}

void GrMaterialData::StoreIfValid(const void * fileData, u32 bytes) {
    const char * problem = nullptr;
    if (!fileData || bytes < sizeof(FileHeader))
        problem = "No or insufficient data";
    else if (MemLoad<FileHeader>(fileData).signature != SIGNATURE)
        problem = "Incorrect signature";
    else if (MemLoad<FileHeader>(fileData).version != VERSION)
        problem = "Incorrect version";
    if (!problem) {
        m_fileData.AddArray(static_cast<const u8 *>(fileData), bytes);
        return;
    }
    char16_t fileName[LOG_CHARS] = u"";
    FileRefGetName(name, fileName, LOG_CHARS);
    LogMsg(LOG_ERROR, "Failed to load material from '%S': %s", static_cast<const char16_t *>(fileName),
           problem);
}

// Walks the chunks, each a ChunkHeader followed by its bytes. Behind the 8-byte file header, a
// first chunk of 24 bytes has its data at 16, and the next chunk header is at 40. Each step
// advances by at least 8 bytes, so empty chunks cannot stall the loop. Without stored data the
// loop does not start. The result points into m_fileData and is valid only as long as this object.
bool GrMaterialData::FindChunk(u32 id, DdiChunk * chunk) const {
    for (usize offset = sizeof(FileHeader); offset + sizeof(ChunkHeader) <= m_fileData.Count();) {
        const auto header = MemLoad<ChunkHeader>(m_fileData.Data() + offset);
        offset += sizeof(ChunkHeader);
        // The loop condition keeps offset within the data, so the subtraction cannot wrap, whereas
        // offset + bytes could where usize has 32 bits.
        if (header.bytes > m_fileData.Count() - offset) return false;
        if (header.id == id) {
            chunk->data = m_fileData.Data() + offset;
            chunk->bytes = header.bytes;
            return true;
        }
        offset += header.bytes;
    }
    return false;
}

// Bit i of the file's flags selects entry i: 0x18 has bits 3 and 4 and gives generated
// coordinates, a tangent frame and wireframe. Bits from 9 up are ignored.
static u32 ToShaderFlags(u16 flags) {
    static constexpr u32 SHADER_FLAGS[] = {GR_SHADER_BUMP_ENV,
                                           GR_SHADER_LIT,
                                           GR_SHADER_LIT,
                                           GR_SHADER_GENERATED_COORDS | GR_SHADER_TANGENT_FRAME,
                                           GR_SHADER_WIREFRAME,
                                           GR_SHADER_USES_CONSTANT,
                                           GR_SHADER_GENERATED_COORDS,
                                           GR_SHADER_TRANSLUCENT,
                                           GR_SHADER_ORDERED};
    u32 shaderFlags = 0;
    for (u32 i = 0; i < ArrayLength(SHADER_FLAGS); ++i) shaderFlags |= flags >> i & 1 ? SHADER_FLAGS[i] : 0;
    return shaderFlags;
}

bool GrMaterialData::ReadHeader(GrMaterialHeader * header) const {
    // GR_SORT_... for each sort code of a file.
    static constexpr u8 SORT_ORDERS[] = {1, 2, 3, 4, 7, 5, 6, 10, 11, 15, 16, 9};
    // For codes past the end of the table: code 4 gives 7, but code 12 gives this value.
    static constexpr u8 DEFAULT_SORT_ORDER = 2;
    DdiChunk chunk;
    if (!FindChunk(CHUNK_HEADER, &chunk) || chunk.bytes < sizeof(HeaderChunk)) return false;
    const auto fileHeader = MemLoad<HeaderChunk>(chunk.data);
    // Both ranges are checked before the first write, so a failed call leaves *header unchanged.
    if (fileHeader.texArrayRange >= RANGE_LIMIT) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Material texArrayRange %u invalid.",
                 u32{fileHeader.texArrayRange});
        return false;
    }
    if (fileHeader.texTransformRange >= RANGE_LIMIT) {
        LogMsgAt(LOG_ERROR, __FILE__, __LINE__, "Material texTransformRange %u invalid.",
                 u32{fileHeader.texTransformRange});
        return false;
    }
    header->texArrayRange = fileHeader.texArrayRange;
    header->textureCount = fileHeader.textureCount;
    header->texTransformRange = fileHeader.texTransformRange;
    header->sortOrder = fileHeader.sortCode < ArrayLength(SORT_ORDERS) ? SORT_ORDERS[fileHeader.sortCode]
                                                                       : DEFAULT_SORT_ORDER;
    header->shaderFlags = ToShaderFlags(fileHeader.flags);
    header->cubeMask = fileHeader.cubeMask;
    MemCopy(header->textureUse, fileHeader.textureUse, sizeof(fileHeader.textureUse));
    return true;
}

GrRef<GrMaterialData> GrMaterialDataFromFile(const char16_t * filename) {
    if (GrMaterialData * data = s_files.byName.Find(filename)) return GrRef<GrMaterialData>(data);
    GrRef<GrMaterialData> data(new GrMaterialData(filename));
    data->Load(GR_NO_WAIT);
    return data;
}

GrRef<GrMaterialData> GrMaterialDataFromMemory(const void * image, u32 bytes) {
    return s_files.images.Intern(new GrMaterialData(image, bytes));
}

void GrMaterialPollFiles() {
    // Load can unlink the entry being visited, so the iteration has to tolerate its removal.
    for (GrMaterialData * data : s_files.pending) data->Load(GR_NO_WAIT);
}

// --- Layers of a file -----------------------------------------------------------------------------

struct FileLayers {
    u32 count;
    GrTexOp ops[GR_MAX_LAYERS];
    i32 texArray[GR_MAX_LAYERS];
    i32 texTransform[GR_MAX_LAYERS];
    u32 flags[GR_MAX_LAYERS];
    i32 slot[GR_MAX_LAYERS];
};

// Files have their own numbers for operations.
static GrTexOp ToTexOp(u32 op) {
    // Codes 0 to 5 stay, 6 to 14 become one higher, and 15 is screen. Unknown codes become a load.
    static constexpr u8 TEX_OPS[] = {0, 1, 2, 3, 4, 5, 7, 8, 9, 10, 11, 12, 13, 14, 15, GR_TEXOP_SCREEN};
    return op < ArrayLength(TEX_OPS) ? static_cast<GrTexOp>(TEX_OPS[op]) : GR_TEXOP_LOAD;
}

static bool HasAllFlags(u32 flags, u32 mask) { return (flags & mask) == mask; }

static u32 ToTexFlags(u32 fileFlags) {
    constexpr u32 UNCHANGED_BITS = 0x3;
    constexpr u32 SHIFTED_BITS = 0x7FFC | 0x30000 | 0x100000;  // one bit lower in files
    constexpr u32 MODULATE_2X_BIT = 0x200000;
    // File flags 0x5 become 0x9: bit 0 stays, and bit 2 moves to bit 3. Apart from the bit tested
    // below, bits outside both masks are dropped.
    u32 flags = (fileFlags & UNCHANGED_BITS) | (fileFlags & SHIFTED_BITS) << 1;
    if (fileFlags & MODULATE_2X_BIT) flags |= GR_TEXFLAG_MODULATE_2X_ARG;

    // Clear contradictory flags.
    const u32 opArgFlags = flags & GR_TEXFLAG_OP_ARG_MASK;
    // x & (x - 1) clears the lowest set bit, so it is nonzero if two or more operations are set.
    // Then none of them is kept.
    if (opArgFlags & (opArgFlags - 1)) flags &= ~GR_TEXFLAG_OP_ARG_MASK;
    if (HasAllFlags(flags, GR_TEXFLAG_ARG_COLOR_MASK)) flags &= ~GR_TEXFLAG_ARG_COLOR_MASK;
    if (HasAllFlags(flags, GR_TEXFLAG_ARG_ALPHA_MASK)) flags &= ~GR_TEXFLAG_ARG_ALPHA_MASK;
    constexpr u32 ARG_FLAGS = GR_TEXFLAG_ARG_COLOR_MASK | GR_TEXFLAG_ARG_ALPHA_MASK;
    // An operation needs a source, and a source needs an operation. This comes last because the
    // lines above may have removed either one.
    if (!(flags & ARG_FLAGS)) flags &= ~GR_TEXFLAG_OP_ARG_MASK;
    if (!(flags & GR_TEXFLAG_OP_ARG_MASK)) flags &= ~(ARG_FLAGS | GR_TEXFLAG_OP_ARG_MASK);
    return flags;
}

struct StagesChunk {  // all fields after the count are offsets of arrays
    u32 layerCount;
    u32 ops;
    u32 texArray;
    u32 texTransform;
    u32 flags;
    u32 slot;
};
static_assert(sizeof(StagesChunk) == 24);

// Reads an array. Its offset is stored at offsetField, and is relative to that position.
template <class T>
static bool ReadArray(const DdiChunk & chunk, u32 offsetField, u32 count, T * out) {
    const u8 * data = static_cast<const u8 *>(chunk.data);
    // Summed in 64 bits, so that a huge stored offset cannot wrap around and pass the check. If
    // the ops field at offset 4 holds 20, the array starts at 24, right behind the struct.
    const u64 offset = u64{offsetField} + MemLoad<u32>(data + offsetField);
    if (offset + u64{count} * sizeof(T) > chunk.bytes) return false;
    MemCopy(out, data + offset, usize{count} * sizeof(T));
    return true;
}

static bool ReadLayers(const DdiChunk & chunk, const GrMaterialHeader & header, u32 transformCount,
                       FileLayers * layers) {
    if (chunk.bytes < sizeof(StagesChunk)) return false;
    layers->count = MemLoad<StagesChunk>(chunk.data).layerCount;
    // The arrays of FileLayers have a fixed size, so the count must be checked before they are
    // filled.
    if (!layers->count || layers->count > GR_MAX_LAYERS) return false;
    if (!ReadArray(chunk, offsetof(StagesChunk, ops), layers->count, layers->ops) ||
        !ReadArray(chunk, offsetof(StagesChunk, texArray), layers->count, layers->texArray) ||
        !ReadArray(chunk, offsetof(StagesChunk, texTransform), layers->count, layers->texTransform) ||
        !ReadArray(chunk, offsetof(StagesChunk, flags), layers->count, layers->flags) ||
        !ReadArray(chunk, offsetof(StagesChunk, slot), layers->count, layers->slot))
        return false;
    for (u32 i = 0; i < layers->count; ++i) {
        layers->ops[i] = ToTexOp(layers->ops[i]);
        layers->flags[i] = ToTexFlags(layers->flags[i]);
        i32 & texArray = layers->texArray[i];
        if (texArray < GR_COORDS_POSITION && texArray != GR_COORDS_REFLECT) texArray = GR_COORDS_NORMAL;
        if (texArray >= static_cast<i32>(GR_MAX_TEX_ARRAYS)) return false;
        if (texArray < 0)  // generated coordinates have three components
            layers->flags[i] |= DDI_TEXFLAG_PROCEDURAL_3D;
        else
            layers->flags[i] &= ~GR_TEXFLAG_PROCEDURAL_3D_COORDS;
        const i32 transform = layers->texTransform[i];
        // The cast turns negative values into huge ones, so only the marker for no transform or a
        // valid index gets through. GetPassStages uses it as an index without checking the upper
        // end again.
        if (transform != GR_STAGE_NO_TRANSFORM && static_cast<u32>(transform) >= transformCount) return false;
        const i32 slot = layers->slot[i];
        if (slot != GR_STAGE_NO_TEXTURE && static_cast<u32>(slot) >= header.textureCount) return false;
    }
    return true;
}

// --- The shader -----------------------------------------------------------------------------------

GrFileShader::GrFileShader(GrMaterialData * data, u32 texTransformCount, const i32 * texTransform, u32 flags)
    : GrMaterialShader(flags), m_data(data), m_creationFlags(flags) {
    m_texTransform.AddArray(texTransform, texTransformCount);
    for (const i32 transform : m_texTransform) ExtendTexTransformRange(transform);
}

// Uses m_creationFlags rather than m_flags, since Resolve adds flags of the file later. The data
// is hashed by address, because equal requests for data already lead to the same object.
u32 GrFileShader::CalcContentHash() const {
    const GrMaterialData * data = m_data.Get();
    return GrContentHash().Add(m_creationFlags).Add(&data, sizeof(data)).Add(m_texTransform).value;
}

bool GrFileShader::IsSame(const GrFileShader & other) const {
    return m_creationFlags == other.m_creationFlags && m_data == other.m_data &&
           GrIsSameArray(m_texTransform, other.m_texTransform);
}

GrRef<GrFileShader> GrShaderCreateFile(GrMaterialData * data, u32 texTransformCount, const i32 * texTransform,
                                       u32 flags) {
    static GrInternTable<GrFileShader> s_shaders;
    bool isNew;
    auto shader = s_shaders.Intern(new GrFileShader(data, texTransformCount, texTransform, flags), &isNew);
    if (isNew) shader->AssignId(GrMaterialShader::ID_TYPE);
    return shader;
}

const GrMaterialHeader * GrFileShader::Resolve() {
    if (!m_hasHeader && m_data->ReadHeader(&m_header)) {
        m_hasHeader = true;
        m_flags |= m_header.shaderFlags;
        // A range of 3 extends to index 2. A range of 0 gives -1, which is ignored.
        ExtendTexArrayRange(static_cast<i32>(m_header.texArrayRange) - 1);
    }
    return m_hasHeader ? &m_header : nullptr;
}

u32 GrFileShader::GetTextureUseMask(u32 level) const {
    // Levels past the last use its mask. Before Resolve has succeeded, the masks are 0.
    return m_header.textureUse[std::min(level, GR_SHADER_LEVELS - 1)];
}

bool GrFileShader::GetPassStages(u32 pass, u32 * stageCount, GrStageDef * stages, bool * isLastPass) const {
    DdiChunk chunk;
    FileLayers layers = {};
    if (!m_hasHeader || !m_data->FindChunk(CHUNK_STAGES, &chunk) ||
        !ReadLayers(chunk, m_header, m_texTransform.Count(), &layers) ||
        !GrStagePack({layers.count, layers.ops, layers.flags}, pass, stageCount, stages, isLastPass))
        return false;
    // Up to here slot is a layer index, which GrShaderCompleteStages needs to look up the layer's
    // values. Only then may the loop replace it with the texture slot. For a stage of layer 1
    // whose texTransform is 0, the loop stores m_texTransform[0] and layers.slot[1].
    GrShaderCompleteStages(stageCount[pass], stages, layers.texArray, layers.texTransform);
    for (u32 i = 0; i < stageCount[pass]; ++i) {
        if (stages[i].texTransform >= 0) stages[i].texTransform = m_texTransform[stages[i].texTransform];
        if (stages[i].slot >= 0) stages[i].slot = layers.slot[stages[i].slot];
    }
    return true;
}

bool DdiShaderGetChunk(u32 id, u32 chunkId, DdiChunk * chunk) {
    auto * shader = GrIdDerefId<GrMaterialShader>(id);
    if (!shader || !VERIFY(shader->IsBinary())) return false;
    // Relies on IsBinary being true for no other class than GrFileShader.
    auto * file = static_cast<GrFileShader *>(shader);
    if (!file->Data().FindChunk(chunkId, chunk)) return false;
    chunk->shaderFlags = file->Flags();
    chunk->texTransformCount = file->TexTransforms().Count();
    chunk->texTransforms = file->TexTransforms().Data();
    return true;
}
