// The file of a map's weather: tables of what its settings are made of, then the settings, each with a row of every
// table. Row 0 stands for "as everywhere".
#include "engine/map/environment/envrecord.h"
#include "engine/services/polygon.h"

constexpr u32 MAGIC = 0x92991030;
constexpr u16 VERSION = 16, NO_NAME = 0xFFFF;
constexpr f32 PI = 3.14159265f;
constexpr f32 FARTHEST = 1e6f;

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
enum Tag : u32 {  // the tables come before them
    TAG_GLOBAL = 8,
    TAG_REGIONS = 9,
    TAG_TAGS = 11,
    TAG_CORNERS = 12,
};
}  // namespace
constexpr u32 GROUPS[TABLES] = {ENV_GROUP_PLANE,  ENV_GROUP_POST, ENV_GROUP_FOG,   ENV_GROUP_LIGHT,
                                ENV_GROUP_UNUSED, ENV_GROUP_SKY,  ENV_GROUP_WATER, ENV_GROUP_WIND};

namespace {

class Reader {
public:
    Reader(MsReader data, EnvData * out) : m_data(data), m_out(out) {}
    bool Read();

private:
    struct Rows {
        const u8 * first;
        u32 count;
        u32 bytes;  // a row
    };

    f32 Share() { return static_cast<f32>(m_row.Get<u8>()) / 256; }
    f32 Angle(MsReader * from) { return static_cast<f32>(from->Get<u8>()) * 2 * PI / 256; }
    f32 Scroll() { return static_cast<f32>(m_row.Get<u16>()) / 32768 - 1; }
    f32 Float() { return m_row.GetFloat(-FARTHEST, FARTHEST); }
    EnvFile File();
    u32 Color();
    u32 ColorAlpha() { return m_row.Get<u32>(); }  // blue comes first in both
    void ReadRow(Table table, EnvSettings * settings);
    u32 ReadSettings(EnvSettings * settings);  // gives the groups
    void ReadRegion();
    void ReadTag();
    void ReadCorners();

    MsReader m_data;
    MsReader m_row;
    Rows m_rows[TABLES] = {};
    EnvData * m_out;
};

EnvFile Reader::File() {
    const u16 index = m_row.Get<u16>();
    if (index == NO_NAME) return nullptr;
    if (index < m_out->names.Count()) return m_out->names[index];
    m_row.Fail();
    return nullptr;
}

u32 Reader::Color() {
    const u32 blue = m_row.Get<u8>(), green = m_row.Get<u8>(), red = m_row.Get<u8>();
    return 0xFF000000 | red << 16 | green << 8 | blue;
}

void Reader::ReadRow(Table table, EnvSettings * s) {
    switch (table) {
    case TABLE_PLANE:
        s->planeOpacity = Share();
        s->planeFadeBand = Share();
        s->planeHeight = static_cast<f32>(m_row.Get<u32>());
        s->planeTiling = 1 + 15 * Share();
        s->planeSpeed = Share();
        s->planeTexture = File();
        break;
    case TABLE_POST:
        s->bloom = Share();
        s->saturation = Share();
        s->tintAmount = Share();
        s->tintColor = Color();
        break;
    case TABLE_FOG:
        s->fogColor = Color();
        s->fogStart = static_cast<f32>(m_row.Get<u32>());
        s->fogEnd = static_cast<f32>(m_row.Get<u32>());
        s->hazeStart = static_cast<f32>(m_row.Get<i32>());
        s->hazeEnd = static_cast<f32>(m_row.Get<i32>());
        break;
    case TABLE_LIGHT:
        s->ambientColor = Color();
        s->ambientIntensity = Share();
        s->sunColor = Color();
        s->sunIntensity = Share();
        break;
    case TABLE_UNUSED: File(); break;
    case TABLE_SKY:
        s->cloudDomeScale = Share();
        s->rampTexture = File();
        s->cloudTexture[0] = File();
        s->cloudTexture[1] = File();
        s->sunTexture = File();
        s->hazeDistance = Share();
        s->cloudScroll[0] = Scroll();
        s->cloudScroll[1] = Scroll();
        s->sunSize = Share();
        s->hazeOffset = m_row.IsAtEnd() ? 0 : Share();  // older files have none
        break;
    case TABLE_WATER:
        s->technique = m_row.GetBelow<u8>(4);
        s->waterFlags = m_row.Get<u32>() & 7;
        s->water.height = Float();
        for (f32 MapWaterLook::* value :
             {&MapWaterLook::waveHeight, &MapWaterLook::patternScale, &MapWaterLook::perturbStrength,
              &MapWaterLook::patternSpeed, &MapWaterLook::perturbScale, &MapWaterLook::perturbSpeed,
              &MapWaterLook::fresnel, &MapWaterLook::specular, &MapWaterLook::highlightSize})
            s->water.*value = Float();
        s->water.absorptionColor = ColorAlpha();
        s->water.surfaceColor = ColorAlpha();
        s->patternTexture = File();
        s->perturbTexture = File();
        break;
    case TABLE_WIND:
        s->windAzimuth = Angle(&m_row);
        s->windElevation = Angle(&m_row);
        if (s->windElevation > PI / 2 + 0.001f) s->windElevation -= 2 * PI;
        s->windGust = Share();
        s->windStrength = 1000 * Share();
        break;
    default: VERIFY(false);
    }
}

u32 Reader::ReadSettings(EnvSettings * settings) {
    u32 groups = 0;
    for (u32 table = 0; table < TABLES; ++table) {
        const Rows & rows = m_rows[table];
        const u32 row = m_data.GetBelow<u16>(rows.count);
        if (!m_data.IsGood()) return 0;
        m_row = MsReader(rows.first + row * rows.bytes, rows.bytes);
        ReadRow(static_cast<Table>(table), settings);
        if (!m_row.IsGood()) m_data.Fail();
        if (row) groups |= GROUPS[table];
    }
    return groups;
}

void Reader::ReadRegion() {
    auto region = std::make_unique<EnvRegion>();
    region->settings = m_out->global;
    region->groups = ReadSettings(&region->settings);
    region->centre.x = static_cast<f32>(m_data.Get<i32>());
    region->centre.y = static_cast<f32>(m_data.Get<i32>());
    const f32 inner = static_cast<f32>(m_data.Get<u32>()), outer = static_cast<f32>(m_data.Get<u32>());
    region->innerRadiusSq = inner * inner, region->outerRadiusSq = outer * outer;
    m_out->regions.push_back(std::move(region));
}

void Reader::ReadTag() {
    constexpr u32 DISABLED = 1;
    const u32 id = m_data.Get<u16>(), index = m_data.Get<u16>(), flags = m_data.Get<u8>();
    if (index == 0xFFFF) return m_out->tags.push_back({id, ENV_EVERYWHERE});
    if (index >= m_out->regions.size()) return static_cast<void>(m_data.Fail());
    m_out->tags.push_back({id, index});
    m_out->regions[index]->isDisabled |= (flags & DISABLED) != 0;
}

void Reader::ReadCorners() {
    const u32 count = m_data.Get<u8>(), index = m_data.GetBelow<u16>(static_cast<u32>(m_out->regions.size()));
    if (!m_data.IsGood()) return;
    EnvRegion * region = m_out->regions[index].get();
    for (u32 i = 0; i < count; ++i) {
        const f32 x = m_data.GetFloat(-FARTHEST, FARTHEST);
        region->corners.push_back({x, m_data.GetFloat(-FARTHEST, FARTHEST)});
    }
    if (region->corners.empty()) return;
    const PolygonCentre middle =
        MathPolygonCentre(static_cast<u32>(region->corners.size()), region->corners.data());
    region->centre = middle.centre, region->outerRadiusSq = middle.radiusSq;
}

bool Reader::Read() {
    if (m_data.Get<u32>() != MAGIC || m_data.Get<u16>() != VERSION) return false;
    const u32 skyBytes = m_data.Get<u16>() ? 16 : 15;
    const u32 bytes[TABLES] = {10, 6, 19, 8, 2, skyBytes, 57, 4};
    const auto each = [this](u32 tag, const auto & read) {
        if (!MsTagRead(&m_data, tag)) return m_data.Fail();
        for (u32 left = m_data.Get<u16>(); left && m_data.IsGood(); --left) read();
        return m_data.IsGood();
    };
    for (u32 table = 0; table < TABLES; ++table) {
        if (!MsTagRead(&m_data, table)) return false;
        const u32 count = m_data.Get<u16>();
        m_rows[table] = {m_data.Take(u64{count} * bytes[table]), count, bytes[table]};
    }
    if (!MsTagRead(&m_data, TAG_GLOBAL)) return false;
    ReadSettings(&m_out->global);
    m_out->global.sunAngle = Angle(&m_data);
    if (!each(TAG_REGIONS, [this] { ReadRegion(); }) || !each(TAG_TAGS, [this] { ReadTag(); })) return false;
    if (MsTagRead(&m_data, TAG_CORNERS))
        for (u32 left = m_data.Get<u16>(); left && m_data.IsGood(); --left) ReadCorners();
    return m_data.IsGood() && MsTagRead(&m_data, MS_TAG_END);
}

}  // namespace

bool EnvRead(MsReader data, const MapFileNames & names, EnvData * out) {
    for (u32 i = 0; i < names.Count(); ++i) out->names.Add(ExtractArchiveFileId(names[i]));
    return Reader(data, out).Read();
}
