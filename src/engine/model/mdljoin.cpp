/*
 * Decides which parts can share one draw, paints their pictures into a common one and merges their
 * vertices into one mesh. Paint gives part i the cell i of a grid and notes in dims how much of it
 * the part fills; Join reads dims to move the texture coordinates into that cell. So Paint has to
 * find all pictures before Join runs, and both need the parts in the same order.
 */
#include "engine/model/mdljoin.h"
#include "engine/gr/math/grfvf.h"
#include "engine/gr/model/grgeoint.h"
#include "engine/gr/tex/grtex2dint.h"

namespace {
// The fields have to match FVF in order and size, since ConvertFvf writes straight into an array
// of these.
struct Vertex {
    Coord3f at;
    u32 group;
    Coord3f normal;
    Coord2f art;
};
struct Place {  // of a part in the picture
    Coord2u at;
    Coord2u dims;
    u32 levels[MDL_MAX_LAYERS];  // of the pictures, which are as large there
};
struct MainBones {
    u32 bones[2];  // the same one twice, or two in their order
    auto operator<=>(const MainBones &) const = default;
};
struct Placed {
    MainBones bones;
    u32 from;  // its place among all
    Vertex vertex;
};
}  // namespace

static constexpr GrFvf FVF = GR_FVF_POSITION | GR_FVF_GROUP | GR_FVF_NORMAL | GR_FVF_TEXCOORDS(1);

static TArray<Vertex> VerticesOf(const GrGeosetData & mesh) {
    TArray<Vertex> vertices;
    ConvertFvf(vertices.AddUninit(mesh.vertexCount), 0, FVF, mesh.vertices.Data(), mesh.fvf, mesh.vertexCount,
               nullptr, false);
    return vertices;
}

// Refuses what one lit, opaque layer cannot reproduce. Texture coordinates must stay within 0 to
// 1, because others could reach past the part's own picture into another cell.
bool MdlCanJoin(const MdlSurface & surface, HGrGeoset geoset) {
    const MdlMaterial & material = *surface.material;
    if (material.blend != GR_TEXOP_LOAD || material.flags || material.sortOrder != GR_SORT_DEFAULT ||
        !material.isLit)
        return false;
    for (u32 i = 0; i < material.layerCount; ++i) {
        const MdlLayer & layer = surface.layers[i];
        const bool isLaidOver = !i || layer.op == GR_TEXOP_BLEND_ALPHA;
        if (!isLaidOver || layer.flags & MDL_LAYER_EMISSIVE || layer.texFlags || layer.coords ||
            layer.scroll != Coord2f{} || layer.texture == MDL_NONE || layer.blit == MODEL_BLIT_SCENE)
            return false;
    }
    const TArray<Vertex> vertices = VerticesOf(GrIdDeref<GrGeoset>(geoset)->Data());
    return std::all_of(vertices.begin(), vertices.end(), [](const Vertex & vertex) {
        const Coord2f & art = vertex.art;
        return art.x >= 0 && art.x <= 1 && art.y >= 0 && art.y <= 1;
    });
}

// --- The picture -------------------------------------------------------------------------------------

static constexpr u32 SIDE = 64, COLUMNS = 4;  // of the places in it
// 256 by 128 texels: four columns and, for eight parts, two rows. MDL_JOIN_PARTS has to stay a
// multiple of COLUMNS, or the last row would not get its full height.
static constexpr Coord2u DIMS = {SIDE * COLUMNS, SIDE * MDL_JOIN_PARTS / COLUMNS};

static Coord2u PlaceOf(u32 part) { return {part % COLUMNS * SIDE, part / COLUMNS * SIDE}; }

// How large a picture is in its place, and which of its levels is as large.
static u32 FindLevel(Coord2u * dims) {
    u32 level = 0;
    // 256 by 128 becomes 64 by 32 at level 2; a picture that already fits keeps level 0.
    for (; std::max(dims->x, dims->y) > SIDE; ++level)
        *dims = {std::max(dims->x / 2, 1u), std::max(dims->y / 2, 1u)};
    return level;
}

// False while one of the pictures has still to come; all must be as large as each other.
static bool FindPlace(const MdlSurface & surface, Place * place) {
    for (u32 i = 0; i < surface.material->layerCount; ++i) {
        Coord2u dims;
        if (!GrTextureGetDims(surface.textures[i], &dims)) return false;
        place->levels[i] = FindLevel(&dims);
        // Compares the sizes after halving, so square pictures of 256 and 64 texels go together,
        // with levels 2 and 0.
        if (i && dims != place->dims) return false;
        place->dims = dims;
    }
    return true;
}

// Its layers in the order of MdlMaterialCreate.
static void PaintPart(const MdlJoinPart & part, const Place & place, HGrTexture picture) {
    constexpr u32 FLAGS = GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS;
    const MdlSurface & surface = part.surface;
    // The part is put together in a texture of its own, so that the tint falls on its layers
    // alone.
    const HandleOwner<HGrTexture> painted = GrTextureCreateBlank(GR_FORMAT_ARGB8888, place.dims, 0, FLAGS);
    const auto lay = [&](u32 layer) {
        GrTextureBltRect(painted, {0, 0}, surface.textures[layer], {0, 0, ~0u, ~0u}, place.levels[layer],
                         layer ? GR_BLT_ALPHA_BLEND : 0);
    };
    const auto layOthers = [&](u32 flags) {
        for (u32 i = 1; i < surface.material->layerCount; ++i)
            if (surface.layers[i].flags == flags) lay(i);
    };
    lay(0);
    layOthers(0);
    // Colours what has been laid so far, so it has to come before the untinted layers.
    if (surface.isTinted) GrTextureTint(painted, part.color);
    layOthers(MDL_LAYER_UNTINTED);
    GrTextureBlt(picture, place.at, painted, 0);
}

bool MdlJoined::IsAwaited() const { return picture && !GrTextureFromHandle(picture)->Data()->IsReady(); }

bool MdlJoined::Paint(std::span<const MdlJoinPart> parts) {
    if (picture) return !IsAwaited();
    Place places[MDL_JOIN_PARTS];
    // All places are found before anything is created. If a picture is missing, the common one
    // stays null and the next call starts again.
    for (u32 i = 0; i < parts.size(); ++i) {
        if (!FindPlace(parts[i].surface, &places[i])) return false;
        places[i].at = PlaceOf(i);
        dims[i] = places[i].dims;
    }
    picture = GrTextureCreateBlank(GR_FORMAT_ARGB8888, DIMS, 0, GR_TEXTURE_NO_DETAIL_REDUCTION);
    for (u32 i = 0; i < parts.size(); ++i) PaintPart(parts[i], places[i], picture);
    return !IsAwaited();
}

HGrMaterial MdlJoined::CreateMaterial() const {
    static constexpr MdlMaterial MATERIAL = {GR_TEXOP_LOAD, 0, GR_SORT_DEFAULT, true, MDL_NONE, 1};
    static constexpr MdlLayer LAYER = {MDL_NONE, MDL_NONE, GR_TEXOP_LOAD, 0, 0, 0, {}};
    return MdlMaterialCreate({&MATERIAL, &LAYER, {picture}, {-1}, false, true}, MDL_LOOK_SOLID);
}

// --- The mesh ----------------------------------------------------------------------------------------

static MainBones FindMainBones(const u32 * bones, u32 count) {
    // A bone listed more often counts for more: {5, 9, 9} gives 9 twice. {7, 3, 3, 7} is a tie and
    // gives both, swapped below to {3, 7} so that equal pairs compare as equal. A third bone in a
    // tie is dropped. The list must not be empty, since its first entry is read at once.
    MainBones main = {{bones[0], bones[0]}};
    i64 most = 0;
    for (u32 i = 0; i < count; ++i) {
        const i64 times = std::count(bones, bones + count, bones[i]);
        if (times > most) main = {{bones[i], bones[i]}};
        if (times == most && main.bones[0] == main.bones[1]) main.bones[1] = bones[i];
        most = std::max(most, times);
    }
    if (main.bones[0] > main.bones[1]) std::swap(main.bones[0], main.bones[1]);
    return main;
}

static void AddVertices(const GrGeosetData & mesh, Coord2u at, const Coord2u & dims, TArray<Placed> * all) {
    TArray<MainBones> groups;
    const u32 * bones = mesh.transforms.indices.Data();
    for (const u32 count : mesh.transforms.counts) {
        groups.Add(FindMainBones(bones, count));
        bones += count;
    }
    // Part 5 starts at {64, 64}. If it is 64 wide, a coordinate of 0.5 across becomes (64 + 64 *
    // 0.5) / 256 = 0.375.
    const auto place = [](u32 start, u32 size, f32 share, u32 whole) {
        return (static_cast<f32>(start) + static_cast<f32>(size) * share) / static_cast<f32>(whole);
    };
    for (Vertex vertex : VerticesOf(mesh)) {
        vertex.art = {place(at.x, dims.x, vertex.art.x, DIMS.x), place(at.y, dims.y, vertex.art.y, DIMS.y)};
        // The count before adding is the vertex's number among all parts, which the indices in
        // Join refer to. Its group is still that of its own mesh until CreateSorted replaces it.
        all->Add({groups[vertex.group], all->Count(), vertex});
    }
}

// Vertices lie sorted by the bones that they follow.
static HGrGeoset CreateSorted(TArray<Placed> * all, TArray<u16> * indices) {
    std::sort(all->begin(), all->end(), [](const Placed & a, const Placed & b) {
        // The tie-break keeps the original order among equal bones, which std::sort alone does not
        // promise.
        return a.bones == b.bones ? a.from < b.from : a.bones < b.bones;
    });
    TArray<Vertex> vertices;
    TArray<u16> places;
    TArray<u32> counts, bones;
    places.SetCount(all->Count());
    for (const Placed & each : *all) {
        // Looking one element back is valid, because vertices is empty just for the first one.
        if (vertices.IsEmpty() || each.bones != (&each - 1)->bones) {
            counts.Add(each.bones.bones[0] == each.bones.bones[1] ? 1 : 2);
            bones.AddArray(each.bones.bones, counts.Top());
        }
        places[each.from] = static_cast<u16>(vertices.Add(each.vertex));
        vertices.Top().group = counts.Count() - 1;
    }
    for (u16 & index : *indices) index = places[index];
    GrGeosetDesc desc = {vertices.Count(), FVF, vertices.Data(), indices->Count(), indices->Data()};
    desc.groupCount = counts.Count();
    desc.groupTransformCounts = counts.Data();
    desc.transformIndexCount = bones.Count();
    desc.transformIndices = bones.Data();
    return GrGeosetCreate(desc, 0);
}

void MdlJoined::Join(std::span<const MdlJoinPart> parts) {
    TArray<Placed> all;
    TArray<u16> indices;
    for (u32 i = 0; i < parts.size(); ++i) {
        const GrGeosetData & part = GrIdDeref<GrGeoset>(parts[i].geoset)->Data();
        // Has to run before AddVertices adds this part: if the earlier parts have 100 vertices,
        // index 5 becomes 105.
        for (const u16 index : part.indices) indices.Add(static_cast<u16>(all.Count() + index));
        AddVertices(part, PlaceOf(i), dims[i], &all);
    }
    // Above the limit mesh is left as it was, and the indices go unused.
    if (all.Count() <= GR_MAX_VERTICES) mesh = CreateSorted(&all, &indices);
}
