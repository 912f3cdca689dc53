// Reads the environment chunk of a map file. It has a table of rows for each group of settings. A setting consists of
// a row index per table, where row 0 means that the group is not overridden.
#include "engine/map/environment/envrecord.h"
#include "engine/services/polygon.h"

constexpr u32 MAGIC = 0x92991030;
constexpr u16 VERSION = 16, NO_FILE = 0xFFFF;
constexpr f32 PI = 3.14159265f;
constexpr f32 MAX_COORD = 1e6f;

// The values double as the tags in front of the tables in the file, as indices into m_tables, and
// as the order in which a setting lists its row indices, so enumerators can't be reordered or
// removed.
enum Table : u32 {
    TABLE_PLANE,
    TABLE_POST,
    TABLE_FOG,
    TABLE_LIGHT,
    TABLE_UNUSED,
    TABLE_SKY,
    TABLE_WATER,
    TABLE_WIND,
    TABLES,
};
namespace {
enum Tag : u32 {  // numbers above those of the tables
    TAG_GLOBAL = 8,
    TAG_REGIONS = 9,
    TAG_TAGS = 11,
    TAG_CORNERS = 12,
};
}  // namespace
// Indexed by Table, so the order must match the enumerators.
constexpr u32 TABLE_GROUPS[TABLES] = {ENV_GROUP_PLANE,  ENV_GROUP_POST, ENV_GROUP_FOG,   ENV_GROUP_LIGHT,
                                      ENV_GROUP_UNUSED, ENV_GROUP_SKY,  ENV_GROUP_WATER, ENV_GROUP_WIND};

namespace {

// Works with two readers: m_data walks through the whole chunk, while m_rowReader is limited to a
// single table row. Rows stay undecoded until a setting refers to them, and a row that several
// settings use is decoded again for each.
class Reader {
public:
    Reader(MsReader data, EnvData * out) : m_data(data), m_envData(out) {}
    bool Read();

private:
    struct SettingsTable {
        const u8 * firstRow;
        u32 rowCount;
        u32 rowBytes;  // per row
    };

    // Byte 128 gives 0.5 and 255 gives 0.996, so the result stays below 1.
    f32 ReadFraction() { return static_cast<f32>(m_rowReader.Get<u8>()) / 256; }
    f32 ReadAngle(MsReader * data) { return static_cast<f32>(data->Get<u8>()) * 2 * PI / 256; }
    // Maps 0 to -1, 32768 to 0 (no movement) and 65535 to just below 1.
    f32 ReadScroll() { return static_cast<f32>(m_rowReader.Get<u16>()) / 32768 - 1; }
    f32 ReadFloat() { return m_rowReader.GetFloat(-MAX_COORD, MAX_COORD); }
    EnvFile ReadFileName();
    u32 ReadColor();
    u32 ReadColorWithAlpha() { return m_rowReader.Get<u32>(); }  // same byte order as the file
    void ReadPlane(EnvSettings * settings);
    void ReadPostProcessing(EnvSettings * settings);
    void ReadFog(EnvSettings * settings);
    void ReadLight(EnvSettings * settings);
    void ReadSky(EnvSettings * settings);
    void ReadWater(EnvSettings * settings);
    void ReadWind(EnvSettings * settings);
    void ReadRow(Table table, EnvSettings * settings);
    u32 ReadSettings(EnvSettings * settings);  // returns the overridden groups
    void ReadRegion();
    void ReadTag();
    void ReadCorners();

    MsReader m_data;
    MsReader m_rowReader;
    SettingsTable m_tables[TABLES] = {};
    EnvData * m_envData;
};

// Resolves an index into the chunk's name list. NO_FILE yields null without an error, whereas any
// other index past the end fails the row. The settings refer to m_envData->names, so that list
// must be complete before the first row is read and must live as long as the settings.
EnvFile Reader::ReadFileName() {
    const u16 index = m_rowReader.Get<u16>();
    if (index == NO_FILE) return nullptr;
    if (index < m_envData->names.Count()) return m_envData->names[index];
    m_rowReader.Fail();
    return nullptr;
}

u32 Reader::ReadColor() {
    // The declarators are evaluated from left to right, which keeps the file's order of blue,
    // green, red. Bytes 0x10, 0x20, 0x30 become 0xFF302010.
    const u32 blue = m_rowReader.Get<u8>(), green = m_rowReader.Get<u8>(), red = m_rowReader.Get<u8>();
    return 0xFF000000 | red << 16 | green << 8 | blue;
}

void Reader::ReadPlane(EnvSettings * s) {
    s->planeOpacity = ReadFraction();
    s->planeFadeBand = ReadFraction();
    s->planeHeight = static_cast<f32>(m_rowReader.Get<u32>());
    // Ranges from 1 for byte 0 to about 15.9 for byte 255; 128 gives 8.5.
    s->planeTiling = 1 + 15 * ReadFraction();
    s->planeSpeed = ReadFraction();
    s->planeTexture = ReadFileName();
}

void Reader::ReadPostProcessing(EnvSettings * s) {
    s->bloom = ReadFraction();
    s->saturation = ReadFraction();
    s->tintAmount = ReadFraction();
    s->tintColor = ReadColor();
}

void Reader::ReadFog(EnvSettings * s) {
    s->fogColor = ReadColor();
    s->fogStart = static_cast<f32>(m_rowReader.Get<u32>());
    s->fogEnd = static_cast<f32>(m_rowReader.Get<u32>());
    s->hazeStart = static_cast<f32>(m_rowReader.Get<i32>());
    s->hazeEnd = static_cast<f32>(m_rowReader.Get<i32>());
}

void Reader::ReadLight(EnvSettings * s) {
    s->ambientColor = ReadColor();
    s->ambientIntensity = ReadFraction();
    s->sunColor = ReadColor();
    s->sunIntensity = ReadFraction();
}

void Reader::ReadSky(EnvSettings * s) {
    s->cloudDomeScale = ReadFraction();
    s->rampTexture = ReadFileName();
    s->cloudTexture[0] = ReadFileName();
    s->cloudTexture[1] = ReadFileName();
    s->sunTexture = ReadFileName();
    s->hazeDistance = ReadFraction();
    s->cloudScroll[0] = ReadScroll();
    s->cloudScroll[1] = ReadScroll();
    s->sunSize = ReadFraction();
    s->hazeOffset = m_rowReader.IsAtEnd() ? 0 : ReadFraction();  // missing in older files
}

void Reader::ReadWater(EnvSettings * s) {
    s->technique = m_rowReader.GetBelow<u8>(4);
    s->waterFlags = m_rowReader.Get<u32>() & 7;
    s->water.height = ReadFloat();
    for (f32 MapWaterParams::* value :
         {&MapWaterParams::waveHeight, &MapWaterParams::patternScale, &MapWaterParams::perturbStrength,
          &MapWaterParams::patternSpeed, &MapWaterParams::perturbScale, &MapWaterParams::perturbSpeed,
          &MapWaterParams::fresnel, &MapWaterParams::specular, &MapWaterParams::highlightSize})
        s->water.*value = ReadFloat();
    s->water.absorptionColor = ReadColorWithAlpha();
    s->water.surfaceColor = ReadColorWithAlpha();
    s->patternTexture = ReadFileName();
    s->perturbTexture = ReadFileName();
}

void Reader::ReadWind(EnvSettings * s) {
    s->windAzimuth = ReadAngle(&m_rowReader);
    s->windElevation = ReadAngle(&m_rowReader);
    // Angles beyond a quarter turn stand for negative elevations: byte 192 is read as 3/2 PI and
    // becomes -PI / 2. The small tolerance keeps byte 64, which is PI / 2 itself, from being
    // wrapped by a rounding error.
    if (s->windElevation > PI / 2 + 0.001f) s->windElevation -= 2 * PI;
    s->windGust = ReadFraction();
    s->windStrength = 1000 * ReadFraction();
}

void Reader::ReadRow(Table table, EnvSettings * settings) {
    switch (table) {
    case TABLE_PLANE: ReadPlane(settings); break;
    case TABLE_POST: ReadPostProcessing(settings); break;
    case TABLE_FOG: ReadFog(settings); break;
    case TABLE_LIGHT: ReadLight(settings); break;
    // The result is dropped, but a bad index still fails the row.
    case TABLE_UNUSED: ReadFileName(); break;
    case TABLE_SKY: ReadSky(settings); break;
    case TABLE_WATER: ReadWater(settings); break;
    case TABLE_WIND: ReadWind(settings); break;
    default: VERIFY(false);
    }
}

// Reads one row index per table and decodes that row into the settings. Row 0 is decoded like the
// others, so its values do get written; it merely leaves the group's bit out of the result.
u32 Reader::ReadSettings(EnvSettings * settings) {
    u32 overrides = 0;
    for (u32 table = 0; table < TABLES; ++table) {
        const SettingsTable & currentTable = m_tables[table];
        const u32 row = m_data.GetBelow<u16>(currentTable.rowCount);
        // Must come before the row's address is computed from an index that may not be valid.
        if (!m_data.IsGood()) return 0;
        m_rowReader = MsReader(currentTable.firstRow + row * currentTable.rowBytes, currentTable.rowBytes);
        ReadRow(static_cast<Table>(table), settings);
        // The next table replaces m_rowReader, so an error has to be passed on to m_data now or it
        // would be lost.
        if (!m_rowReader.IsGood()) m_data.Fail();
        // Row 0 has the settings of a group that is not overridden.
        if (row) overrides |= TABLE_GROUPS[table];
    }
    return overrides;
}

void Reader::ReadRegion() {
    auto region = std::make_unique<EnvRegion>();
    // Starts from a copy because the tables don't cover all fields: sunAngle, for example, keeps
    // the global value. The global settings must therefore be read before the regions.
    region->settings = m_envData->global;
    region->overrides = ReadSettings(&region->settings);
    region->centre.x = static_cast<f32>(m_data.Get<i32>());
    region->centre.y = static_cast<f32>(m_data.Get<i32>());
    const f32 innerRadius = static_cast<f32>(m_data.Get<u32>()),
              outerRadius = static_cast<f32>(m_data.Get<u32>());
    region->innerRadiusSq = innerRadius * innerRadius, region->outerRadiusSq = outerRadius * outerRadius;
    m_envData->regions.push_back(std::move(region));
}

void Reader::ReadTag() {
    constexpr u32 DISABLED = 1, NO_REGION = 0xFFFF;
    const u32 id = m_data.Get<u16>(), regionIndex = m_data.Get<u16>(), flags = m_data.Get<u8>();
    if (regionIndex == NO_REGION) return m_envData->tags.push_back({id, ENV_GLOBAL});
    if (regionIndex >= m_envData->regions.size()) return static_cast<void>(m_data.Fail());
    m_envData->tags.push_back({id, regionIndex});
    // Several tags may share a region, and one of them with the flag is enough to disable it.
    m_envData->regions[regionIndex]->isDisabled |= (flags & DISABLED) != 0;
}

// Turns a region that has already been read into a polygon. Its centre and outer radius are
// replaced by those of the corners' bounding circle, while innerRadiusSq keeps the value from the
// file. A list of zero corners leaves the circle as it was.
void Reader::ReadCorners() {
    const u32 cornerCount = m_data.Get<u8>(),
              regionIndex = m_data.GetBelow<u16>(static_cast<u32>(m_envData->regions.size()));
    if (!m_data.IsGood()) return;
    EnvRegion * region = m_envData->regions[regionIndex].get();
    for (u32 i = 0; i < cornerCount; ++i) {
        const f32 x = m_data.GetFloat(-MAX_COORD, MAX_COORD);
        region->corners.push_back({x, m_data.GetFloat(-MAX_COORD, MAX_COORD)});
    }
    if (region->corners.empty()) return;
    const BoundingCircle bounds =
        MathPolygonCentre(static_cast<u32>(region->corners.size()), region->corners.data());
    region->centre = bounds.centre, region->outerRadiusSq = bounds.radiusSq;
}

// The order of the steps follows the data's dependencies: settings need the tables, regions copy
// the global settings, and tags and corners refer to regions by index.
bool Reader::Read() {
    if (m_data.Get<u32>() != MAGIC || m_data.Get<u16>() != VERSION) return false;
    const u32 skyRowBytes = m_data.Get<u16>() ? 16 : 15;  // older files have one value less
    // Each size is the sum of what the matching Read method consumes, such as 3 + 4 * 4 = 19 bytes
    // for fog. With 15 bytes for the sky, the row ends before hazeOffset, which ReadSky detects.
    const u32 rowBytes[TABLES] = {10, 6, 19, 8, 2, skyRowBytes, 57, 4};
    const auto readList = [this](u32 tag, const auto & read) {
        if (!MsTagRead(&m_data, tag)) return m_data.Fail();
        // Checking the reader each time ends the loop at the first error instead of running
        // through the remaining count.
        for (u32 remaining = m_data.Get<u16>(); remaining && m_data.IsGood(); --remaining) read();
        return m_data.IsGood();
    };
    for (u32 table = 0; table < TABLES; ++table) {
        if (!MsTagRead(&m_data, table)) return false;
        const u32 count = m_data.Get<u16>();
        m_tables[table] = {m_data.ReadBytes(u64{count} * rowBytes[table]), count, rowBytes[table]};
    }
    if (!MsTagRead(&m_data, TAG_GLOBAL)) return false;
    ReadSettings(&m_envData->global);
    m_envData->global.sunAngle = ReadAngle(&m_data);
    if (!readList(TAG_REGIONS, [this] { ReadRegion(); }) || !readList(TAG_TAGS, [this] { ReadTag(); }))
        return false;
    // This list is optional: without its tag, reading goes on with the end tag.
    if (MsTagRead(&m_data, TAG_CORNERS))
        for (u32 remaining = m_data.Get<u16>(); remaining && m_data.IsGood(); --remaining) ReadCorners();
    return m_data.IsGood() && MsTagRead(&m_data, MS_TAG_END);
}

}  // namespace

bool EnvRead(MsReader data, const MapFileNames & names, EnvData * envData) {
    // Names are appended, so envData must arrive with an empty list for the file's indices to
    // match. If reading fails, envData is left partly filled.
    for (u32 i = 0; i < names.Count(); ++i) envData->names.Add(ExtractArchiveFileId(names[i]));
    return Reader(data, envData).Read();
}
