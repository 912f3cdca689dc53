/*
 * Bakes several skinned parts, each with its own layers and tint, into one texture and one vertex
 * buffer. MdlCanMerge decides beforehand whether a part qualifies. ComposeTexture gives each part
 * a slot according to its index, draws the part's layers into it and records the reduced size in
 * dims. BuildMesh reads dims to move the texture coordinates into the same slots, so it has to
 * follow the ComposeTexture call that created the texture, with the parts in the same order.
 * CreateMaterial needs that texture too.
 */
#include "engine/model/mdlmerge.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/tex/grtex2dint.h"

namespace {
// Has to match FVF member by member: geoset data is converted into arrays of this type, and the
// merged mesh is created directly from such an array.
struct Vertex {
    Coord3f position;
    // When read, this is a group of the part's own mesh; CreateSortedMesh replaces it with the
    // group in the merged mesh.
    u32 group;
    Coord3f normal;
    Coord2f texCoords;
};
// Where the textures of a part are in the merged one.
struct TextureSlot {
    Coord2u position;
    // Size after the reduction, at most SLOT_SIDE per side. A smaller texture leaves the rest of
    // its slot unused.
    Coord2u dims;
    u32 mipLevels[MDL_MAX_LAYERS];  // level of each layer that has the slot's size
};
// The key by which vertices are grouped. Thanks to the ascending order, vertices that follow bones
// 2 and 5 share a group, whichever bone was found first.
struct MainBones {
    u32 bones[2];  // one bone twice, or two in ascending order
    // Compares the first bone, then the second, and also provides the equality that separates the
    // groups.
    auto operator<=>(const MainBones &) const = default;
};
struct SortedVertex {
    MainBones bones;
    // Position among the vertices of all parts in sequence, which is what the merged indices refer
    // to until they are remapped.
    u32 originalIndex;
    Vertex vertex;
};
}  // namespace

static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);

static TArray<Vertex> GetVertices(const GrGeosetData & mesh) {
    constexpr u32 FIRST_VERTEX = 0;
    TArray<Vertex> vertices;
    ConvertFvf(vertices.AddUninit(mesh.vertexCount), FIRST_VERTEX, FVF, mesh.vertices.Data(), mesh.fvf,
               mesh.vertexCount, nullptr, GR_KEEP_VERTEX_SPACE);
    return vertices;
}

bool MdlCanMerge(const MdlSurface & surface, HGrGeoset geoset) {
    const MdlMaterial & material = *surface.material;
    // CreateMaterial uses fixed values for these properties, so a part that differs in one of them
    // would look different once merged.
    if (material.blend != GR_TEXOP_LOAD || material.flags || material.sortOrder != GR_SORT_DEFAULT ||
        !material.isLit)
        return false;
    for (u32 i = 0; i < material.layerCount; ++i) {
        const MdlLayer & layer = surface.layers[i];
        // The first layer is copied without blending, so its operation does not matter.
        // ComposePartTexture draws the others with alpha blending and can reproduce no other
        // operation.
        const bool isOpaqueOrBlended = !i || layer.op == GR_TEXOP_BLEND_ALPHA;
        if (!isOpaqueOrBlended || layer.flags & MDL_LAYER_EMISSIVE || layer.texFlags || layer.coords ||
            layer.scroll != Coord2f{} || layer.texture == MDL_NONE || layer.blit == MODEL_BLIT_SCENE)
            return false;
    }
    const TArray<Vertex> vertices = GetVertices(GrIdDeref<GrGeoset>(geoset)->Data());
    // Coordinates outside 0 to 1 repeat a separate texture, but would reach into neighbouring
    // slots of the merged one. This check converts the whole mesh, so it comes after the cheap
    // ones. A mesh without vertices passes.
    return std::all_of(vertices.begin(), vertices.end(), [](const Vertex & vertex) {
        const Coord2f & texCoords = vertex.texCoords;
        return texCoords.x >= 0 && texCoords.x <= 1 && texCoords.y >= 0 && texCoords.y <= 1;
    });
}

// --- Texture -----------------------------------------------------------------------------------------

static constexpr u32 SLOT_SIDE = 64, SLOT_COLUMNS = 4;  // of the slots in the merged texture
// Four columns and 8 / 4 = 2 rows of 64 texels, thus 256 x 128.
static constexpr Coord2u TEXTURE_DIMS = {SLOT_SIDE * SLOT_COLUMNS,
                                         SLOT_SIDE * MDL_MAX_MERGED_PARTS / SLOT_COLUMNS};

static Coord2u GetSlotPosition(u32 part) {
    // Part 5 is in column 5 % 4 = 1 and row 5 / 4 = 1, so its slot begins at {64, 64}.
    return {part % SLOT_COLUMNS * SLOT_SIDE, part / SLOT_COLUMNS * SLOT_SIDE};
}

// Halves a texture's size until it fits into a slot, and returns the corresponding mip level.
static u32 ReduceToSlotSize(Coord2u * dims) {
    u32 mipLevel = 0;
    // 256 x 32 becomes 128 x 16, then 64 x 8, which is level 2. The minimum of 1 keeps the short
    // side of a narrow texture from reaching 0.
    for (; std::max(dims->x, dims->y) > SLOT_SIDE; ++mipLevel)
        *dims = {std::max(dims->x / 2, 1u), std::max(dims->y / 2, 1u)};
    return mipLevel;
}

// Returns false while a texture is loading, or if the layers' textures have different sizes.
static bool InitTextureSlot(const MdlSurface & surface, TextureSlot * slot) {
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        Coord2u dims;
        if (!GrTextureGetDims(surface.textures[i], &dims)) return false;
        // Only the reduced sizes have to agree: 256 x 256 at level 2 and 128 x 128 at level 1 both
        // give 64 x 64.
        slot->mipLevels[i] = ReduceToSlotSize(&dims);
        if (i && dims != slot->dims) return false;
        slot->dims = dims;
    }
    return true;
}

// Blends the layers in the same order as MdlMaterialCreate.
static void ComposePartTexture(const MdlMergePart & part, const TextureSlot & slot, HGrTexture texture) {
    constexpr u32 TEXTURE_FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    constexpr u32 NO_LAYER_FLAGS = 0;
    const MdlSurface & surface = part.surface;
    // The layers are composed in a temporary texture because the tint applies to a whole texture,
    // and the merged one already contains other parts.
    const HandleOwner<HGrTexture> partTexture =
        GrTextureCreateBlank(GR_FORMAT_ARGB8888, slot.dims, GR_DEFAULT_LEVELS, TEXTURE_FLAGS);
    constexpr u32 TEXTURE_END = ~0u;  // clipped to the size of the level
    const auto blitLayer = [&](u32 layer) {
        GrTextureBltRect(partTexture, {0, 0}, surface.textures[layer], {0, 0, TEXTURE_END, TEXTURE_END},
                         slot.mipLevels[layer], layer ? GR_BLT_ALPHA_BLEND : 0);
    };
    const auto blitLayersWithFlags = [&](u32 flags) {
        // Starts at 1 because layer 0 is the base, which is copied separately.
        for (u32 i = 1; i < surface.material->layerCount; ++i)
            if (surface.layers[i].flags == flags) blitLayer(i);
    };
    blitLayer(0);
    blitLayersWithFlags(NO_LAYER_FLAGS);
    // Has to happen between the two passes: it colours what has been drawn so far, while the
    // layers of the second pass keep their own colours.
    if (surface.isTinted) GrTextureTint(partTexture, part.color);
    blitLayersWithFlags(MDL_LAYER_UNTINTED);
    GrTextureBlt(texture, slot.position, partTexture);
}

bool MdlMergedMesh::IsTexturePending() const {
    // Also false as long as there is no texture at all.
    return texture && !GrTextureFromHandle(texture)->Data()->IsReady();
}

bool MdlMergedMesh::ComposeTexture(std::span<const MdlMergePart> parts) {
    // The texture is composed only once. Later calls ignore the parts and just report whether it
    // is ready.
    if (texture) return !IsTexturePending();
    // This array and dims have a fixed size, so the caller must not pass more than
    // MDL_MAX_MERGED_PARTS parts.
    TextureSlot slots[MDL_MAX_MERGED_PARTS];
    for (u32 i = 0; i < parts.size(); ++i) {
        // All slots are determined before the texture is created. After a failure it is still
        // null, so the next call starts again with the first part.
        if (!InitTextureSlot(parts[i].surface, &slots[i])) return false;
        slots[i].position = GetSlotPosition(i);
        dims[i] = slots[i].dims;
    }
    texture = GrTextureCreateBlank(GR_FORMAT_ARGB8888, TEXTURE_DIMS, GR_DEFAULT_LEVELS,
                                   GR_TEXTURE_NO_DETAIL_REDUCTION);
    for (u32 i = 0; i < parts.size(); ++i) ComposePartTexture(parts[i], slots[i], texture);
    return !IsTexturePending();
}

HGrMaterial MdlMergedMesh::CreateMaterial() const {
    static constexpr MdlMaterial MATERIAL = {.blend = GR_TEXOP_LOAD,
                                             .flags = 0,
                                             .sortOrder = GR_SORT_DEFAULT,
                                             .isLit = true,
                                             .color = MDL_NONE,
                                             .layerCount = 1};
    static constexpr MdlLayer LAYER = {.texture = MDL_NONE,
                                       .blit = MDL_NONE,
                                       .op = GR_TEXOP_LOAD,
                                       .flags = 0,
                                       .texFlags = 0,
                                       .coords = 0,
                                       .scroll = {}};
    // The tints are already in the texels, and a tinted material would apply a colour again. The
    // layer refers to no texture of the file because the composed one is passed directly.
    return MdlMaterialCreate({.material = &MATERIAL,
                              .layers = &LAYER,
                              .textures = {texture},
                              .transforms = {MDL_NO_TRANSFORM},
                              .isTinted = false,
                              .isAnimated = true},
                             MDL_MATERIAL_SOLID);
}

// --- Mesh --------------------------------------------------------------------------------------------

static MainBones FindMainBones(const u32 * bones, u32 count) {
    // The two most frequent bones, or one bone twice.
    MainBones mainBones = {{bones[0], bones[0]}};
    // A more frequent bone replaces the pair; an equally frequent one only fills the second place
    // while that is free. {5, 5, 3} gives {5, 5}, and {4, 4, 7, 7} gives {4, 7}. Of three equally
    // frequent bones, the last is ignored.
    i64 maxOccurrences = 0;
    for (u32 i = 0; i < count; ++i) {
        const i64 occurrences = std::count(bones, bones + count, bones[i]);
        if (occurrences > maxOccurrences) mainBones = {{bones[i], bones[i]}};
        if (occurrences == maxOccurrences && mainBones.bones[0] == mainBones.bones[1])
            mainBones.bones[1] = bones[i];
        maxOccurrences = std::max(maxOccurrences, occurrences);
    }
    if (mainBones.bones[0] > mainBones.bones[1]) std::swap(mainBones.bones[0], mainBones.bones[1]);
    return mainBones;
}

static void AddVertices(const GrGeosetData & mesh, Coord2u slotPosition, const Coord2u & slotDims,
                        TArray<SortedVertex> * vertices) {
    TArray<MainBones> groups;
    const u32 * bones = mesh.transforms.indices.Data();
    // The bones of all groups are in one list without gaps, so the pointer moves on by the count
    // of each group.
    for (const u32 count : mesh.transforms.counts) {
        groups.Add(FindMainBones(bones, count));
        bones += count;
    }
    // Offset and size are in texels. For part 5 with a texture of 64 x 32, x = 0.5 becomes (64 +
    // 64 * 0.5) / 256 = 0.375.
    const auto mapToSlot = [](u32 offset, u32 size, f32 fraction, u32 total) {
        return (static_cast<f32>(offset) + static_cast<f32>(size) * fraction) / static_cast<f32>(total);
    };
    for (Vertex vertex : GetVertices(mesh)) {
        vertex.texCoords = {mapToSlot(slotPosition.x, slotDims.x, vertex.texCoords.x, TEXTURE_DIMS.x),
                            mapToSlot(slotPosition.y, slotDims.y, vertex.texCoords.y, TEXTURE_DIMS.y)};
        vertices->Add({groups[vertex.group], vertices->Count(), vertex});
    }
}

// Sorts the vertices by their bones, which become the groups of the mesh.
static HGrGeoset CreateSortedMesh(TArray<SortedVertex> * sorted, TArray<u16> * indices) {
    // std::sort is not stable, so the original index decides between equal bones and makes the
    // order unambiguous.
    std::sort(sorted->begin(), sorted->end(), [](const SortedVertex & a, const SortedVertex & b) {
        return a.bones == b.bones ? a.originalIndex < b.originalIndex : a.bones < b.bones;
    });
    TArray<Vertex> vertices;
    TArray<u16> newIndices;
    TArray<u32> boneCounts, bones;
    newIndices.SetCount(sorted->Count());
    for (const SortedVertex & entry : *sorted) {
        // A group begins where the bones change. For the first entry, IsEmpty prevents the access
        // to the one before it. Bones {2, 2}, {2, 2}, {2, 5} result in the counts 1, 2, the bone
        // list 2, 2, 5 and the vertex groups 0, 0, 1.
        if (vertices.IsEmpty() || entry.bones != (&entry - 1)->bones) {
            boneCounts.Add(entry.bones.bones[0] == entry.bones.bones[1] ? 1 : 2);
            bones.AddArray(entry.bones.bones, boneCounts.Top());
        }
        newIndices[entry.originalIndex] = static_cast<u16>(vertices.Add(entry.vertex));
        vertices.Top().group = boneCounts.Count() - 1;
    }
    // The triangles still refer to the order before sorting.
    for (u16 & index : *indices) index = newIndices[index];
    GrGeosetDesc desc = {vertices.Count(), FVF, vertices.Data(), indices->Count(), indices->Data()};
    desc.groupCount = boneCounts.Count();
    desc.groupTransformCounts = boneCounts.Data();
    desc.transformIndexCount = bones.Count();
    desc.transformIndices = bones.Data();
    return GrGeosetCreate(desc);
}

void MdlMergedMesh::BuildMesh(std::span<const MdlMergePart> parts) {
    TArray<SortedVertex> vertices;
    TArray<u16> indices;
    for (u32 i = 0; i < parts.size(); ++i) {
        const GrGeosetData & part = GrIdDeref<GrGeoset>(parts[i].geoset)->Data();
        // Must precede AddVertices: the count is still that of the earlier parts, which is the
        // offset of this part's indices.
        for (const u16 index : part.indices) indices.Add(static_cast<u16>(vertices.Count() + index));
        AddVertices(part, GetSlotPosition(i), dims[i], &vertices);
    }
    if (vertices.Count() <= GR_MAX_VERTICES) mesh = CreateSortedMesh(&vertices, &indices);
}
