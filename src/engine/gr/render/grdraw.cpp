// Turns models into batches of draw commands.
//
// All visible submodels are sorted by sort group, and then by the rule of the group. A command selects the shader or
// the textures wherever they change between draws. A new batch begins when the device's light slots are used up.
#include "engine/gr/core/grdevint.h"
#include "engine/gr/math/grsort.h"
#include "engine/gr/model/grmodelint.h"
#include <bit>
#include <limits>

enum GrSortType : u8 {
    SORT_NONE,       // group 0 is always empty
    SORT_NEAREST,    // by shader and textures, nearest first: few state changes, little overdraw
    SORT_FAR_FIRST,  // back to front, for translucent submodels
    SORT_STATE,      // by shader and textures, at any depth
};

static constexpr GrSortType s_sortType[GR_SORTS] = {
    SORT_NONE,      SORT_NEAREST,   SORT_NEAREST,   SORT_NEAREST,   SORT_FAR_FIRST, SORT_FAR_FIRST,
    SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST, SORT_FAR_FIRST,
    SORT_STATE,     SORT_STATE,     SORT_STATE,     SORT_FAR_FIRST, SORT_FAR_FIRST};

// --- Nearest depth of each shader and collage -----------------------------------------------------

// The smallest depth at which a draw uses each shader or collage, by id. A frame has many calls, each with few of all
// ids, so Reset only clears the ids that were used.
class GrNearestDepths {
public:
    void Reset() {
        for (const u32 id : m_idsWithDepth) m_depths.Data()[id] = NO_DEPTH;
        m_idsWithDepth.Clear();
    }
    void LowerDepth(u32 id, f32 depth) {
        GrowArray(&m_depths, id + 1, NO_DEPTH);
        f32 & nearest = m_depths.Data()[id];
        if (nearest == NO_DEPTH) m_idsWithDepth.Add(id);
        nearest = std::min(nearest, depth);
    }
    void AddMissing(u32 id) {  // new ids get depth 0, and so come first
        while (m_depths.Count() <= id) m_idsWithDepth.Add(m_depths.Add(0));
    }
    f32 GetDepth(u32 id) const { return m_depths[id]; }

    // BeginRanks, AddToRanking for each id, then EndRanks: ranks the ids by depth, equal ones by id.
    void BeginRanks() {
        for (const u32 id : m_rankedIds) m_ranks.Data()[id] = DDI_INVALID_ID;
        m_rankedIds.Clear();
        GrowArray(&m_ranks, m_depths.Count(), DDI_INVALID_ID);
    }
    void AddToRanking(u32 id) {
        if (std::exchange(m_ranks.Data()[id], 0) == DDI_INVALID_ID) m_rankedIds.Add(id);
    }
    void EndRanks() {
        std::sort(m_rankedIds.begin(), m_rankedIds.end(), [depths = m_depths.Data()](u32 a, u32 b) {
            return depths[a] != depths[b] ? depths[a] < depths[b] : a < b;
        });
        for (u32 i = 0; i < m_rankedIds.Count(); ++i) m_ranks.Data()[m_rankedIds.Data()[i]] = i;
    }
    u32 GetRank(u32 id) const { return m_ranks.Data()[id]; }

private:
    static constexpr f32 NO_DEPTH = std::numeric_limits<f32>::infinity();

    template <class T>
    static void GrowArray(TArray<T> * values, u32 count, T value) {
        const u32 previousCount = values->Count();
        if (count <= previousCount) return;
        values->SetCount(count);
        std::fill(values->begin() + previousCount, values->end(), value);
    }

    TArray<f32> m_depths;
    TArray<u32> m_idsWithDepth;
    TArray<u32> m_ranks;
    TArray<u32> m_rankedIds;
};

static TArray<GrDrawable> s_groups[GR_SORTS];
static GrNearestDepths s_shaderDepths;
static GrNearestDepths s_collageDepths;

static void UpdateNearestDepths(bool keepsPrevious) {
    if (!keepsPrevious) {
        s_shaderDepths.Reset();
        s_collageDepths.Reset();
    }
    for (const TArray<GrDrawable> & group : s_groups) {
        for (const GrDrawable & item : group) {
            if (keepsPrevious) {
                s_shaderDepths.AddMissing(item.shader);
                s_collageDepths.AddMissing(item.collage);
            } else {
                s_shaderDepths.LowerDepth(item.shader, item.depth);
                s_collageDepths.LowerDepth(item.collage, item.depth);
            }
        }
    }
}

static void RankByDepth() {
    s_shaderDepths.BeginRanks();
    s_collageDepths.BeginRanks();
    for (u32 group = 0; group < GR_SORTS; ++group) {
        if (s_sortType[group] != SORT_NEAREST) continue;
        for (const GrDrawable & item : s_groups[group]) {
            s_shaderDepths.AddToRanking(item.shader);
            s_collageDepths.AddToRanking(item.collage);
        }
    }
    s_shaderDepths.EndRanks();
    s_collageDepths.EndRanks();
}

// --- Sorting --------------------------------------------------------------------------------------

struct GrDrawItem {
    u64 key;  // primary sort key
    GrSubmodel * submodel;
};

// 21 bits per id: no type has two million objects.
static u64 PackStateKey(u32 shader, u32 collage, u32 transformId) {
    return u64{shader} << 42 | u64{collage} << 21 | transformId;
}

static u64 MakeSortKey(const GrDrawable & item, GrSortType type) {
    switch (type) {
    case SORT_NEAREST:
        return PackStateKey(s_shaderDepths.GetRank(item.shader), s_collageDepths.GetRank(item.collage),
                            item.transformId);
    case SORT_FAR_FIRST:
        // For floats from 0 on, the bits as an integer sort in the same order as the values.
        return u64{~std::bit_cast<u32>(item.depth + 0.0f)} << 32 | item.shader;
    default: return PackStateKey(item.shader, item.collage, item.transformId);
    }
}

static bool IsAfter(const GrDrawItem & a, const GrDrawItem & b) {
    if (a.key != b.key) return a.key > b.key;
    const GrSubmodel & first = *a.submodel;
    const GrSubmodel & second = *b.submodel;
    if (first.collageId != second.collageId) return first.collageId > second.collageId;
    return first.model->transformState->Id() > second.model->transformState->Id();
}

// Quicksort with a fixed choice of pivots. Do not replace it: much of the interface has the same depth, so the order
// in which this algorithm leaves equal items decides which of them is visible.
static void SortByDepth(GrDrawItem * items, u32 count) {
    struct Range {
        u32 low;
        u32 high;
        u32 Count() const { return high - low; }
    };
    Range stack[32];  // larger halves, sorted later; enough for any count
    u32 depth = 0;
    Range range = {0, count};
    while (range.Count() >= 2) {
        std::swap(items[range.low], items[range.low + range.Count() / 2]);
        const GrDrawItem pivot = items[range.low];
        u32 i = range.low;
        u32 j = range.high;
        for (;;) {
            do ++i;
            while (i < range.high && !IsAfter(items[i], pivot));
            do --j;
            while (j > range.low && !IsAfter(pivot, items[j]));
            if (j < i) break;
            std::swap(items[i], items[j]);
        }
        std::swap(items[range.low], items[j]);
        Range smaller = {range.low, j};
        Range larger = {i, range.high};
        if (smaller.Count() >= larger.Count()) std::swap(smaller, larger);
        if (larger.Count() >= 2) stack[depth++] = larger;
        range = smaller.Count() >= 2 ? smaller : depth ? stack[--depth] : Range{0, 0};
    }
}

static bool HasEqualKeys(const GrDrawItem * items, u32 count) {
    return std::adjacent_find(items, items + count, [](const GrDrawItem & a, const GrDrawItem & b) {
               return a.key == b.key;
           }) != items + count;
}

static void SortGroup(const TArray<GrDrawable> & group, GrSortType type, GrDrawItem * items) {
    const u32 count = group.Count();
    const auto fillItems = [&] {
        for (u32 i = 0; i < count; ++i)
            items[i] = {MakeSortKey(group.Data()[i], type), group.Data()[i].submodel};
    };
    fillItems();
    if (count < 2) return;
    static TArray<GrDrawItem> s_scratch;
    GrSortByKey(items, count, &s_scratch);
    if (type != SORT_FAR_FIRST || !HasEqualKeys(items, count)) return;
    fillItems();
    SortByDepth(items, count);
}

// Returns the submodels of all groups in drawing order.
static const TArray<GrDrawItem> & SortGroups() {
    static TArray<GrDrawItem> s_items;
    s_items.Clear();
    VERIFY(s_groups[GR_SORT_DEFAULT].IsEmpty());
    RankByDepth();
    for (u32 group = 1; group < GR_SORTS; ++group)
        SortGroup(s_groups[group], s_sortType[group], s_items.AddUninit(s_groups[group].Count()));
    return s_items;
}

// --- Batches --------------------------------------------------------------------------------------

static bool IsLit(const GrDevice & device, const GrSubmodel & submodel) {
    if (!device.IsLightingForced() && !(submodel.shaderFlags & GR_SHADER_LIT)) return false;
    return !submodel.dynaset || submodel.dynaset->GetFvf() & GR_FVF_NORMAL;
}

// Assigns light slots to the submodels from `first` on. Returns the end of the batch: the first submodel whose lights
// need more slots than are left.
static u32 AssignLightsToBatch(GrDevice * device, const TArray<GrDrawItem> & items, u32 first) {
    u32 usedSlotMask = 0;
    u32 end = first;
    for (; end < items.Count(); ++end) {
        GrSubmodel & submodel = *items.Data()[end].submodel;
        submodel.lightMask = 0;
        if (!IsLit(*device, submodel)) continue;
        const GrModel & model = *submodel.model;
        if (!GrLightGather(device, model.lightZone, model.privateLights, submodel.bound, &submodel.lightMask,
                           &usedSlotMask) &&
            end != first)
            break;  // the first submodel of a batch must do with the lights that it got
    }
    return end;
}

static void WriteDrawCommand(GrDevice * device, const GrSubmodel & submodel, u32 sequence) {
    const u32 bytes = submodel.constants.Count() * static_cast<u32>(sizeof(DdiConstant));
    const u32 type = submodel.dynaset ? DDI_CMD_DRAW_DYNASET : DDI_CMD_DRAW_GEOSET;
    auto * draw = device->m_queues.Alloc<DdiCmdDraw>(GR_QUEUE_FRAME, type, bytes);
    draw->model = submodel.model->Id();
    draw->submodel = submodel.index;
    draw->geometry = submodel.dynaset ? submodel.dynaset->Id() : submodel.geoset->Id();
    draw->transformId = submodel.model->transformState->Id();
    draw->flags = submodel.materialFlags;
    draw->color =
        submodel.materialFlags & GR_MATERIAL_HALF_COLOR ? submodel.color >> 1 & 0x7F7F7F7F : submodel.color;
    draw->sequence = sequence;
    draw->lightMask = submodel.lightMask;
    draw->constantCount = submodel.constants.Count();
    MemCopy(draw->Constants(), submodel.constants.Data(), bytes);
}

static void WriteBatch(GrDevice * device, const GrDrawItem * items, u32 count) {
    TArray<u8> & queue = device->m_queues.buffers[device->m_queues.WritableQueue(GR_QUEUE_FRAME)];
    const u32 start = queue.Count();
    u32 shader = DDI_INVALID_ID;
    u32 collage = DDI_INVALID_ID;
    u32 group = 0;
    u32 sequence = 0;
    GrDeviceAllocCommand<DdiCmdBatch>(device);
    for (u32 i = 0; i < count; ++i) {
        const GrSubmodel & submodel = *items[i].submodel;
        if (std::exchange(shader, submodel.shaderId) != submodel.shaderId) {
            auto * command = GrDeviceAllocCommand<DdiCmdShader>(device);
            command->shader = submodel.shaderId;
            command->flags = submodel.shaderFlags;
        }
        if (std::exchange(collage, submodel.collageId) != submodel.collageId) {
            auto * command = GrDeviceAllocCommand<DdiCmdCollage>(device);
            command->collage = submodel.collageId;
            command->nearestDepth = s_collageDepths.GetDepth(submodel.collageId);
        }
        if (std::exchange(group, submodel.sortOrder) != submodel.sortOrder ||
            s_sortType[group] == SORT_FAR_FIRST)
            ++sequence;
        WriteDrawCommand(device, submodel, sequence);
    }
    // The queue's memory may have moved since the batch's header was written.
    reinterpret_cast<DdiCmdBatch *>(queue.Data() + start)->batchBytes = queue.Count() - start;
}

// Models are scattered in memory, so the next ones are fetched into the cache ahead of time.
static void PrefetchModels(const HGrModel * models, u32 count, u32 i) {
    constexpr u32 HANDLES_AHEAD = 12, OBJECTS_AHEAD = 6, CACHE_LINE_BYTES = 64;
    if (i + HANDLES_AHEAD < count) __builtin_prefetch(models[i + HANDLES_AHEAD]);
    if (i + OBJECTS_AHEAD >= count || !models[i + OBJECTS_AHEAD]) return;
    const u8 * object = reinterpret_cast<const u8 *>(models[i + OBJECTS_AHEAD]->object);
    for (u32 offset = 0; offset < sizeof(GrModel); offset += CACHE_LINE_BYTES)
        __builtin_prefetch(object + offset);
}

void GrDeviceDrawModels(HGrDevice handle, u32 count, const HGrModel * models, u32 flags) {
    static constexpr u32 ALL_GROUPS = ~0u;
    GrDevice * device = GrDeviceFromHandle(handle);
    if (!device) return;
    GrDeviceBeginSubFrame(device);
    GrPerfAddToCounter(GR_COUNTER_DRAWS, 1);
    GrPerfAddToCounter(GR_COUNTER_MODELS, count);
    for (TArray<GrDrawable> & group : s_groups) group.Clear();
    const u32 shaderLevel = GrDeviceGetShaderLevel(device->Id());
    for (u32 i = 0; i < count; ++i) {
        PrefetchModels(models, count, i);
        if (GrModel * model = GrModelFromHandle(models[i]))
            model->AddToRender(device, shaderLevel, ALL_GROUPS, flags, s_groups);
    }
    UpdateNearestDepths(flags & GR_DRAW_KEEP_DEPTHS);
    const TArray<GrDrawItem> & items = SortGroups();
    for (u32 first = 0; first < items.Count();) {
        const u32 end = AssignLightsToBatch(device, items, first);
        WriteBatch(device, items.Data() + first, end - first);
        first = end;
    }
}
