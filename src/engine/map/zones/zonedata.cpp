#include "engine/map/zones/zonedata.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "engine/model/collide/mdlcollide.h"
#include "engine/services/polygon.h"
#include <cmath>
#include <unordered_map>

namespace {
constexpr u32 MAGIC = 0x59220320, VERSION = 10;
constexpr f32 FARTHEST = 1e6f;

enum ZoneChunk : u32 {
    ZONE_CHUNK_KINDS = 1,
    ZONE_CHUNK_COVERS = 2,
    ZONE_CHUNK_AREAS = 3,
};

struct Kind {  // what an area may name
    u32 id;
    u32 firstLayer;
    u32 layerCount;
};

class Reader {
public:
    Reader(MsReader data, const MapFileNames & names, ZoneData * zones)
        : m_data(data), m_names(names), m_zones(*zones) {}
    bool Read();

private:
    bool ReadKind();
    bool ReadLayers(u32 layerCount, u32 entryCount);
    bool ReadKinds();
    bool ReadCovers();
    bool ReadArea();
    bool ReadAreas();
    u32 AddModel(const char16_t * name);

    MsReader m_data;
    const MapFileNames & m_names;
    ZoneData & m_zones;
    TArray<Kind> m_kinds;
    u32 m_lastKind = 0;  // the highest id: who has none gets the next one
    std::unordered_map<u32, u32> m_modelOfFile;
    TArray<u32> m_modelOfName;  // of those that were named
};
}  // namespace

// --- What grows -------------------------------------------------------------------------------------

static u32 LevelOfRadius(f32 radius) {
    constexpr f32 SMALLEST = 9.6f;  // a tenth of a tile; each level is twice as large
    u32 level = 0;
    for (f32 limit = SMALLEST; level + 1 < ZONE_LEVEL_COUNT && !(radius < limit); limit *= 2) ++level;
    return level;
}

u32 Reader::AddModel(const char16_t * name) {
    const u32 fileId = ExtractArchiveFileId(name);
    const auto [at, isNew] = m_modelOfFile.try_emplace(fileId, m_zones.models.Count());
    if (isNew) {
        ZoneModel model = {};
        StrCopy(model.name.path, name, FILE_ID_MAX_PATH);
        model.fileId = fileId;
        m_zones.models.Add(model);
    }
    m_modelOfName.Add(at->second);
    return at->second;
}

// The numbers of all layers lie field by field.
bool Reader::ReadLayers(u32 layerCount, u32 entryCount) {
    constexpr u32 LAYER_BYTES = 25, ENTRY_BYTES = 8;
    constexpr f32 LARGEST = 10000, WIDEST_SPREAD = 0.5f;
    if (u64{layerCount} * LAYER_BYTES + u64{entryCount} * ENTRY_BYTES > m_data.Left()) return false;
    ZoneLayer * const layers = m_zones.layers.AddUninit(layerCount);
    const auto each = [&](const auto & read) { std::for_each_n(layers, layerCount, read); };
    each([&](ZoneLayer & layer) { layer.band = m_data.Get<u32>(); });
    each([&](ZoneLayer & layer) {
        layer.radius = m_data.GetFloat(0, LARGEST);
        layer.level = LevelOfRadius(layer.radius);
    });
    each([&](ZoneLayer & layer) { layer.clearance = m_data.GetFloat(0, LARGEST); });
    each([&](ZoneLayer & layer) { layer.density = m_data.GetFloat(-LARGEST, LARGEST); });
    each([&](ZoneLayer & layer) { layer.spread = m_data.GetFloat(0, WIDEST_SPREAD); });
    each([&](ZoneLayer & layer) { layer.pattern = m_data.GetBelow<u8>(ZONE_PATTERNS); });
    u32 entry = m_zones.entries.Count();
    each([&](ZoneLayer & layer) {
        layer.firstEntry = entry;
        layer.entryCount = m_data.GetBelow<u32>(entryCount + 1);
        entry += layer.entryCount;
    });
    if (!m_data.IsGood() || entry - m_zones.entries.Count() != entryCount) return false;
    const u32 first = m_zones.entries.Count();
    for (u32 i = 0; i < entryCount; ++i)
        m_zones.entries.Add(
            {m_data.GetFloat(-LARGEST, LARGEST), 0, AddModel(m_names[m_modelOfName.Count()])});
    for (u32 i = 0; i < entryCount; ++i) m_zones.entries[first + i].flags = m_data.Get<u32>();
    return m_data.IsGood();
}

bool Reader::ReadKind() {
    u32 id = m_data.Get<u32>();
    if (!id) id = m_lastKind + 1;
    m_lastKind = std::max(m_lastKind, id);
    while (m_data.Get<char16_t>()) {
    }  // its name is for authors
    const u32 layerCount = m_data.Get<u32>(), entryCount = m_data.Get<u32>();
    const u32 firstLayer = m_zones.layers.Count();
    if (!m_data.IsGood() || entryCount > m_names.Count() - m_modelOfName.Count()) return false;
    if (!entryCount) LogMsg(LOG_NOTICE, "Zones: Zone id #%u has zero models", id);
    if (std::any_of(m_kinds.begin(), m_kinds.end(), [&](const Kind & kind) { return kind.id == id; }))
        return false;
    m_kinds.Add({id, firstLayer, layerCount});
    return ReadLayers(layerCount, entryCount);
}

bool Reader::ReadKinds() {
    if (!MsTagRead(&m_data, ZONE_CHUNK_KINDS)) return false;
    m_data.Get<u32>();
    for (u32 left = m_data.Get<u32>(); left; --left)
        if (!ReadKind()) return false;
    return m_data.IsGood();
}

bool Reader::ReadCovers() {
    MsReader body;
    TArray<u32> names;
    if (!MsChunkRead(&m_data, ZONE_CHUNK_COVERS, &body) || !body.GetArray(&names, body.Get<u8>()))
        return false;
    for (u32 i = 0, codes = 0; i < names.Count(); ++i) {
        codes = i % 2 ? codes >> 4 : body.Get<u8>();
        if (names[i] >= m_modelOfName.Count()) return false;
        m_zones.models[m_modelOfName[names[i]]].sizeCode = codes & 15;
    }
    return body.IsGood();
}

// --- Where ------------------------------------------------------------------------------------------

bool Reader::ReadArea() {
    constexpr u32 MIN_CORNERS = 3, MAX_CORNERS = 100;
    constexpr f32 ALTITUDE_STEP = 50000.0f / 65536, LOWEST = -25000;
    const u32 id = m_data.Get<u32>();
    ZoneArea area = {};
    area.seed = m_data.Get<u8>();
    area.altitude = MathRound(static_cast<f32>(m_data.Get<u16>()) * ALTITUDE_STEP + LOWEST);
    area.firstCorner = m_zones.corners.Count();
    area.cornerCount = m_data.Get<u32>();
    if (area.cornerCount < MIN_CORNERS) return false;
    if (area.cornerCount > MAX_CORNERS) {
        LogMsg(LOG_ERROR, "Zone vertex count exceeded %u", MAX_CORNERS);
        return m_data.Take(u64{area.cornerCount} * sizeof(Coord2f));
    }
    area.bounds = {FARTHEST, FARTHEST, -FARTHEST, -FARTHEST};
    for (u32 i = 0; i < area.cornerCount; ++i) {
        const f32 x = m_data.GetFloat(-FARTHEST, FARTHEST), y = m_data.GetFloat(-FARTHEST, FARTHEST);
        m_zones.corners.Add({x, y});
        area.bounds = {std::min(area.bounds.x0, x), std::min(area.bounds.y0, y), std::max(area.bounds.x1, x),
                       std::max(area.bounds.y1, y)};
    }
    for (const Kind & kind : m_kinds) {
        if (kind.id != id) continue;
        area.firstLayer = kind.firstLayer;
        area.layerCount = kind.layerCount;
    }
    if (area.layerCount) m_zones.areas.Add(area);
    return m_data.IsGood();
}

bool Reader::ReadAreas() {
    if (!MsTagRead(&m_data, ZONE_CHUNK_AREAS)) return false;
    m_data.Get<u32>();
    for (u32 left = m_data.Get<u32>(); left; --left)
        if (!ReadArea()) return false;
    return m_data.IsGood();
}

bool Reader::Read() {
    MsReader end;
    return m_data.Get<u32>() == MAGIC && m_data.Get<u8>() == VERSION && ReadKinds() && ReadCovers() &&
           ReadAreas() && MsChunkRead(&m_data, MS_TAG_END, &end);
}

bool ZoneDataRead(MsReader data, const MapFileNames & names, ZoneData * zones) {
    return Reader(data, names, zones).Read();
}

void ZoneModelRead(ZoneModel * model) {
    if (std::exchange(model->isRead, true) || !FileExists(nullptr, model->fileId)) return;
    const HandleOwner<HFile> file = ModelOpenCollision(model->name.path);
    ModelCollision collision;
    if (!file || !ModelReadCollisionData(file, &collision)) return;
    for (const MdlShape & shape : collision.shapes)
        if (shape.type == MDL_SHAPE_TRUNK) model->radius = shape.a;
}

// --- Areas ------------------------------------------------------------------------------------------

static bool Meets(const Coord2f & a, const Coord2f & b, const Rect2f & rect) {
    if (std::max(a.x, b.x) < rect.x0 || std::min(a.x, b.x) > rect.x1 || std::max(a.y, b.y) < rect.y0 ||
        std::min(a.y, b.y) > rect.y1)
        return false;
    // All corners on one side of the line: they pass each other.
    const auto side = [&](f32 x, f32 y) { return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x); };
    const f32 sides[] = {side(rect.x0, rect.y0), side(rect.x1, rect.y0), side(rect.x0, rect.y1),
                         side(rect.x1, rect.y1)};
    const auto [low, high] = std::minmax_element(std::begin(sides), std::end(sides));
    return *low <= 0 && *high >= 0;
}

ZoneCoverage ZoneAreaGetCoverage(const ZoneData & zones, const ZoneArea & area, const Rect2f & rect) {
    const Rect2f & bounds = area.bounds;
    if (rect.x0 > bounds.x1 || rect.x1 < bounds.x0 || rect.y0 > bounds.y1 || rect.y1 < bounds.y0)
        return ZONE_OUTSIDE;
    const Coord2f * corners = zones.corners.Data() + area.firstCorner;
    for (u32 i = 0, last = area.cornerCount - 1; i < area.cornerCount; last = i++)
        if (Meets(corners[last], corners[i], rect)) return ZONE_PARTLY;
    return MathPointInPolygon({rect.x0, rect.y0}, area.cornerCount, corners) ? ZONE_INSIDE : ZONE_OUTSIDE;
}

bool ZoneAreaContains(const ZoneData & zones, const ZoneArea & area, const Circle2f & circle) {
    const Coord2f * corners = zones.corners.Data() + area.firstCorner;
    for (u32 i = 0, last = area.cornerCount - 1; i < area.cornerCount; last = i++) {
        if (corners[last].x == corners[i].x && corners[last].y == corners[i].y) continue;
        if (MathDistSqPointSegment2(circle.centre, corners[last], corners[i]) < circle.radius * circle.radius)
            return false;
    }
    return MathPointInPolygon(circle.centre, area.cornerCount, corners);
}
