/*
 * Reads a map's plant zones from binary data into flat arrays and tests shapes against the zones'
 * areas. Reader::Read needs a fixed order: definitions first, because covers refer to models by
 * the position of their names there, and areas look up their layers by definition id. Definitions,
 * layers and areas refer to their parts by a first index and a count in the common arrays of
 * ZoneData. If a step fails, ZoneDataRead returns false and leaves what was already added in
 * place. ZoneModelRead is a separate step that takes a model's radius from its collision data.
 */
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
constexpr f32 MAX_COORD = 1e6f;

enum ZoneChunk : u32 {
    ZONE_CHUNK_DEFS = 1,
    ZONE_CHUNK_COVERS = 2,
    ZONE_CHUNK_AREAS = 3,
};

// Needed only while reading, since ReadArea copies the range of layers into the area.
struct ZoneDef {  // definition of a zone's plants, referenced by areas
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
    bool ReadZoneDef();
    bool ReadLayers(u32 layerCount, u32 entryCount);
    bool ReadZoneDefs();
    bool ReadCovers();
    bool ReadArea();
    bool ReadAreas();
    u32 AddModel(const char16_t * name);

    MsReader m_data;
    const MapFileNames & m_names;
    ZoneData & m_zones;
    TArray<ZoneDef> m_defs;
    u32 m_lastId = 0;  // highest id so far; definitions without an id get the next one
    std::unordered_map<u32, u32> m_modelsByFile;
    // Entry i belongs to m_names[i], so the count is also the position of the next unused name.
    TArray<u32> m_modelsByName;  // in the order of their names in the file
};
}  // namespace

// --- Plants -----------------------------------------------------------------------------------------

static u32 GetSizeLevel(f32 radius) {
    constexpr f32 MIN_RADIUS = 9.6f;  // limit of level 0; it doubles with each level
    u32 level = 0;
    // Radius 9.5 gives level 0, 9.6 gives 1 and 20 gives 2, as it passes 9.6 and 19.2 but not
    // 38.4. The last level takes everything larger.
    for (f32 limit = MIN_RADIUS; level + 1 < ZONE_LEVEL_COUNT && !(radius < limit); limit *= 2) ++level;
    return level;
}

u32 Reader::AddModel(const char16_t * name) {
    const u32 fileId = ExtractArchiveFileId(name);
    // The count is taken before the model is added, so it is the index the new model will get. A
    // file named again reuses its model but still gets an entry in m_modelsByName: names A, B, A
    // give 0, 1, 0.
    const auto [entry, isNew] = m_modelsByFile.try_emplace(fileId, m_zones.models.Count());
    if (isNew) {
        ZoneModel model = {};
        StrCopy(model.name.path, name, FILE_ID_MAX_PATH);
        model.fileId = fileId;
        m_zones.models.Add(model);
    }
    m_modelsByName.Add(entry->second);
    return entry->second;
}

bool Reader::ReadLayers(u32 layerCount, u32 entryCount) {
    constexpr u32 LAYER_BYTES = 25, ENTRY_BYTES = 8;
    constexpr f32 MAX_VALUE = 10000, MAX_SCALE_VARIATION = 0.5f;
    // Checked before any memory is reserved for counts that come from the file. In 32 bits, 200
    // million layers of 25 bytes would wrap and could pass.
    if (u64{layerCount} * LAYER_BYTES + u64{entryCount} * ENTRY_BYTES > m_data.RemainingBytes()) return false;
    ZoneLayer * const layers = m_zones.layers.AddUninit(layerCount);
    // Layers are stored field by field: the first field of all layers, then the second one, and so on.
    const auto forEachLayer = [&](const auto & read) { std::for_each_n(layers, layerCount, read); };
    forEachLayer([&](ZoneLayer & layer) { layer.band = m_data.Get<u32>(); });
    forEachLayer([&](ZoneLayer & layer) {
        layer.radius = m_data.GetFloat(0, MAX_VALUE);
        layer.level = GetSizeLevel(layer.radius);
    });
    forEachLayer([&](ZoneLayer & layer) { layer.clearance = m_data.GetFloat(0, MAX_VALUE); });
    forEachLayer([&](ZoneLayer & layer) { layer.density = m_data.GetFloat(-MAX_VALUE, MAX_VALUE); });
    forEachLayer([&](ZoneLayer & layer) { layer.scaleVariation = m_data.GetFloat(0, MAX_SCALE_VARIATION); });
    forEachLayer([&](ZoneLayer & layer) { layer.pattern = m_data.GetBelow<u8>(ZONE_PATTERNS); });
    // Runs ahead of the entries, which are added only below. If 10 exist and the layers have 2, 0
    // and 3, they start at 10, 12 and 12, and the total must equal entryCount.
    u32 entry = m_zones.entries.Count();
    forEachLayer([&](ZoneLayer & layer) {
        layer.firstEntry = entry;
        layer.entryCount = m_data.GetBelow<u32>(entryCount + 1);
        entry += layer.entryCount;
    });
    if (!m_data.IsGood() || entry - m_zones.entries.Count() != entryCount) return false;
    const u32 first = m_zones.entries.Count();
    // AddModel lengthens m_modelsByName, so each entry takes the next name. ReadZoneDef has
    // checked that enough names are left.
    for (u32 i = 0; i < entryCount; ++i)
        m_zones.entries.Add(
            {m_data.GetFloat(-MAX_VALUE, MAX_VALUE), 0, AddModel(m_names[m_modelsByName.Count()])});
    for (u32 i = 0; i < entryCount; ++i) m_zones.entries[first + i].flags = m_data.Get<u32>();
    return m_data.IsGood();
}

bool Reader::ReadZoneDef() {
    u32 id = m_data.Get<u32>();
    // Ids 5, 0, 2, 0 in the file become 5, 6, 2, 7.
    if (!id) id = m_lastId + 1;
    m_lastId = std::max(m_lastId, id);
    while (m_data.Get<char16_t>()) {
    }  // skips the name, which is only for editors
    const u32 layerCount = m_data.Get<u32>(), entryCount = m_data.Get<u32>();
    const u32 firstLayer = m_zones.layers.Count();
    // The subtraction cannot wrap, because this check keeps the names used within the names
    // available.
    if (!m_data.IsGood() || entryCount > m_names.Count() - m_modelsByName.Count()) return false;
    if (!entryCount) LogMsg(LOG_NOTICE, "Zones: Zone id #%u has zero models", id);
    // Ids must be unique, as ReadArea finds the definition by its id.
    if (std::any_of(m_defs.begin(), m_defs.end(), [&](const ZoneDef & def) { return def.id == id; }))
        return false;
    m_defs.Add({id, firstLayer, layerCount});
    return ReadLayers(layerCount, entryCount);
}

bool Reader::ReadZoneDefs() {
    if (!MsTagRead(&m_data, ZONE_CHUNK_DEFS)) return false;
    m_data.Get<u32>();  // the chunk's size
    for (u32 remaining = m_data.Get<u32>(); remaining; --remaining)
        if (!ReadZoneDef()) return false;
    return m_data.IsGood();
}

bool Reader::ReadCovers() {
    MsReader covers;
    TArray<u32> nameIndices;
    if (!MsChunkRead(&m_data, ZONE_CHUNK_COVERS, &covers) || !covers.GetArray(&nameIndices, covers.Get<u8>()))
        return false;
    for (u32 i = 0, codes = 0; i < nameIndices.Count(); ++i) {
        // The low four bits come first: byte 0x52 gives 2 to the first model and 5 to the second.
        codes = i % 2 ? codes >> 4 : covers.Get<u8>();  // a byte holds two
        if (nameIndices[i] >= m_modelsByName.Count()) return false;
        // Goes through the name index, so names that share a file set the same model and the last
        // one counts.
        m_zones.models[m_modelsByName[nameIndices[i]]].textureSizeCode = codes & 15;
    }
    return covers.IsGood();
}

// --- Areas ------------------------------------------------------------------------------------------

bool Reader::ReadArea() {
    constexpr u32 MIN_CORNERS = 3, MAX_CORNERS = 100;
    // Spreads the 16-bit value over the altitude range: 0 is -25000, 32768 is 0 and 65535 rounds
    // to 24999.
    constexpr f32 ALTITUDE_STEP = 50000.0f / 65536, LOWEST_Z = -25000;
    const u32 id = m_data.Get<u32>();
    ZoneArea area = {};
    area.seed = m_data.Get<u8>();
    area.waterZ = MathRound(static_cast<f32>(m_data.Get<u16>()) * ALTITUDE_STEP + LOWEST_Z);
    area.firstCorner = m_zones.corners.Count();
    area.cornerCount = m_data.Get<u32>();
    if (area.cornerCount < MIN_CORNERS) return false;
    // Unlike too few corners, which fail the whole read, too many only drop this area; its corners
    // are skipped so that the next area starts at the right byte.
    if (area.cornerCount > MAX_CORNERS) {
        LogMsg(LOG_ERROR, "Zone vertex count exceeded %u", MAX_CORNERS);
        return m_data.ReadBytes(u64{area.cornerCount} * sizeof(Coord2f));
    }
    // Starts inside out, so the first corner replaces all four limits.
    area.bounds = {MAX_COORD, MAX_COORD, -MAX_COORD, -MAX_COORD};
    for (u32 i = 0; i < area.cornerCount; ++i) {
        const f32 x = m_data.GetFloat(-MAX_COORD, MAX_COORD), y = m_data.GetFloat(-MAX_COORD, MAX_COORD);
        m_zones.corners.Add({x, y});
        area.bounds = {std::min(area.bounds.x0, x), std::min(area.bounds.y0, y), std::max(area.bounds.x1, x),
                       std::max(area.bounds.y1, y)};
    }
    for (const ZoneDef & def : m_defs) {
        if (def.id != id) continue;
        area.firstLayer = def.firstLayer;
        area.layerCount = def.layerCount;
    }
    // An area with an unknown id or a definition without layers is dropped without an error. Its
    // corners stay in the array, where no area refers to them.
    if (area.layerCount) m_zones.areas.Add(area);
    return m_data.IsGood();
}

bool Reader::ReadAreas() {
    if (!MsTagRead(&m_data, ZONE_CHUNK_AREAS)) return false;
    m_data.Get<u32>();  // the chunk's size
    for (u32 remaining = m_data.Get<u32>(); remaining; --remaining)
        if (!ReadArea()) return false;
    return m_data.IsGood();
}

bool Reader::Read() {
    MsReader end;
    return m_data.Get<u32>() == MAGIC && m_data.Get<u8>() == VERSION && ReadZoneDefs() && ReadCovers() &&
           ReadAreas() && MsChunkRead(&m_data, MS_TAG_END, &end);
}

bool ZoneDataRead(MsReader data, const MapFileNames & names, ZoneData * zones) {
    return Reader(data, names, zones).Read();
}

void ZoneModelRead(ZoneModel * model) {
    // Marks the model first, so a missing or unreadable file is not tried again and the radius
    // keeps its value.
    if (std::exchange(model->isRead, true) || !FileExists(nullptr, model->fileId)) return;
    const HandleOwner<HFile> file = ModelOpenCollision(model->name.path);
    ModelCollision collision;
    if (!file || !ModelReadCollisionData(file, &collision)) return;
    for (const MdlShape & shape : collision.shapes)
        if (shape.type == MDL_SHAPE_TRUNK) model->radius = shape.a;
}

// --- Geometry ---------------------------------------------------------------------------------------

static bool IntersectsRect(const Coord2f & a, const Coord2f & b, const Rect2f & rect) {
    if (std::max(a.x, b.x) < rect.x0 || std::min(a.x, b.x) > rect.x1 || std::max(a.y, b.y) < rect.y0 ||
        std::min(a.y, b.y) > rect.y1)
        return false;
    // The line misses the rectangle if all corners are on the same side of it.
    const auto side = [&](f32 x, f32 y) { return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x); };
    // Needed although the bounds overlap: for a line from (0, 0) to (10, 10) and a rectangle from
    // (6, 0) to (8, 2), the values are -60, -80, -40 and -60, so the line misses. Touching counts
    // as intersecting.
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
    // Starting with the last corner as the previous one closes the polygon.
    for (u32 i = 0, previous = area.cornerCount - 1; i < area.cornerCount; previous = i++)
        if (IntersectsRect(corners[previous], corners[i], rect)) return ZONE_PARTLY;
    // No edge touches the rectangle, so it lies wholly inside or wholly outside, and one corner
    // decides.
    return MathPointInPolygon({rect.x0, rect.y0}, area.cornerCount, corners) ? ZONE_INSIDE : ZONE_OUTSIDE;
}

bool ZoneAreaContains(const ZoneData & zones, const ZoneArea & area, const Circle2f & circle) {
    const Coord2f * corners = zones.corners.Data() + area.firstCorner;
    for (u32 i = 0, previous = area.cornerCount - 1; i < area.cornerCount; previous = i++) {
        // A repeated corner makes an edge without length; its point is still tested as an end of
        // the adjacent edges.
        if (corners[previous].x == corners[i].x && corners[previous].y == corners[i].y) continue;
        // Compares squares to avoid a root. A circle that just touches an edge still counts as
        // contained.
        if (MathDistSqPointSegment2(circle.centre, corners[previous], corners[i]) <
            circle.radius * circle.radius)
            return false;
    }
    // With all edges at least a radius away, the whole circle is on the same side as its centre.
    return MathPointInPolygon(circle.centre, area.cornerCount, corners);
}
