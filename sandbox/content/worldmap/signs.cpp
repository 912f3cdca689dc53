// A round plate for each kind of place, with what one finds there on it. Missions have laurels around it for what was
// reached, and a light behind it while there is something to do.
#include "sandbox/content/worldmap/signs.h"
#include "qv/ui/game/worldmap/locationart.h"
#include "sandbox/builder/brush.h"
#include <algorithm>

namespace {

enum Glyph {
    HOUSE,
    TOWN,
    KEEP,
    SWORDS,
    CAVE,
    CROWN,
    ANCHOR,
    BANNER,
    SPEARS,
    TENT,
    PILLAR,
    STONES,
    GATE,
    HALL,
    GLYPHS,
};

// x, y: -1 to 1 within the plate, y downward.
class Sign {
public:
    Sign(const Brush & brush, const Point & middle, f64 radius)
        : m_b(brush), m_middle(middle), m_radius(radius) {}
    Point At(f64 x, f64 y) const { return {m_middle.x + x * m_radius, m_middle.y + y * m_radius}; }
    void Box(f64 x, f64 y, f64 w, f64 h, const Gradient & ramp) const {
        const Point at = At(x, y);
        m_b.FillRect({at.x, at.y, w * m_radius, h * m_radius}, ramp);
    }
    void Roof(f64 x, f64 y, f64 half, f64 height, const Gradient & ramp) const {
        m_b.FillPolygon({At(x - half, y), At(x, y - height), At(x + half, y)}, ramp);
    }
    void Line(std::initializer_list<Point> points, const Color & paint, f64 width) const {
        std::vector<Point> all;
        for (const Point & point : points) all.push_back(At(point.x, point.y));
        for (usize i = 0; i + 1 < all.size(); ++i) m_b.StrokeLine({all[i], all[i + 1]}, paint, width * m_radius);
    }
    void Draw(Glyph glyph) const;

private:
    void House(f64 x, f64 y, f64 size) const {
        Box(x - size * 0.7, y - size, size * 1.4, size, ICON_GOLD);
        Roof(x, y - size, size, size * 0.8, {Hex(0xF0856A), Hex(0xA03A28)});
    }
    void Sword(f64 side) const {
        Line({{-0.5 * side, 0.5}, {0.5 * side, -0.55}}, ICON_GOLD.top, 0.13);
        Line({{-0.55 * side, 0.2}, {-0.2 * side, 0.55}}, GOLD, 0.13);
    }

    const Brush & m_b;
    Point m_middle;
    f64 m_radius;
};

}  // namespace

void Sign::Draw(Glyph glyph) const {
    switch (glyph) {
    case HOUSE: return House(0, 0.5, 0.5);
    case TOWN: return House(-0.35, 0.5, 0.34), House(0.36, 0.5, 0.34), House(0, 0.55, 0.46);
    case KEEP:
        Box(-0.42, -0.3, 0.84, 0.85, ICON_GOLD);
        for (const f64 x : {-0.5, -0.12, 0.26}) Box(x, -0.55, 0.24, 0.28, ICON_GOLD);
        return Box(-0.12, 0.2, 0.24, 0.35, INSET_FILL);
    case SWORDS: return Sword(1), Sword(-1);
    case CAVE:
        m_b.FillPolygon({At(-0.65, 0.5), At(-0.45, -0.3), At(0, -0.6), At(0.5, -0.25), At(0.65, 0.5)}, DISABLED_RIM);
        return m_b.FillPolygon({At(-0.3, 0.5), At(-0.2, 0), At(0, -0.2), At(0.22, 0.02), At(0.3, 0.5)}, INSET_FILL);
    case CROWN:
        m_b.FillPolygon({At(-0.6, 0.4), At(-0.65, -0.35), At(-0.3, 0), At(0, -0.55), At(0.3, 0), At(0.65, -0.35),
                   At(0.6, 0.4)},
                  GOLD_RIM);
        return Box(-0.6, 0.3, 1.2, 0.18, ICON_GOLD);
    case ANCHOR:
        m_b.StrokeCircle(At(0, -0.45), 0.18 * m_radius, ICON_GOLD, std::max(0.11 * m_radius, 1.2));
        Line({{0, -0.28}, {0, 0.55}}, ICON_GOLD.top, 0.15);
        Line({{-0.3, -0.12}, {0.3, -0.12}}, ICON_GOLD.top, 0.12);
        return Line({{-0.52, 0.1}, {-0.34, 0.45}, {0, 0.58}, {0.34, 0.45}, {0.52, 0.1}}, ICON_GOLD.top, 0.15);
    case BANNER:
        Line({{-0.35, -0.65}, {-0.35, 0.65}}, ICON_GOLD.top, 0.12);
        return m_b.FillPolygon({At(-0.28, -0.6), At(0.6, -0.4), At(0.25, -0.15), At(0.6, 0.1), At(-0.28, 0.15)},
                         {Hex(0x86B8F2), Hex(0x2B5AA0)});
    case SPEARS:
        for (const f64 x : {-0.35, 0.0, 0.35}) {
            Line({{x, -0.3}, {x, 0.6}}, BRONZE, 0.1);
            Roof(x, -0.22, 0.14, 0.42, ICON_GOLD);
        }
        return;
    case TENT: Roof(0, 0.5, 0.62, 1, ICON_GOLD); return Roof(0, 0.5, 0.18, 0.6, INSET_FILL);
    case PILLAR:
        Box(-0.18, -0.45, 0.36, 0.95, ICON_GOLD), Box(-0.34, 0.42, 0.68, 0.16, ICON_GOLD);
        return m_b.FillGlow(At(0, -0.5), 0.45 * m_radius, Hex(0xFFD080, 0.9f));
    case STONES:
        for (const f64 x : {-0.42, 0.0, 0.42})
            Box(x - 0.13, x == 0 ? -0.5 : -0.25, 0.26, x == 0 ? 1 : 0.75, DISABLED_RIM);
        return;
    case GATE:
        Box(-0.5, -0.45, 0.24, 1, ICON_GOLD), Box(0.26, -0.45, 0.24, 1, ICON_GOLD);
        return Box(-0.6, -0.6, 1.2, 0.22, ICON_GOLD);
    case HALL:
        Roof(0, -0.05, 0.7, 0.55, GOLD_RIM), Box(-0.62, 0.42, 1.24, 0.14, ICON_GOLD);
        for (const f64 x : {-0.5, -0.17, 0.17, 0.5}) Box(x - 0.07, -0.02, 0.14, 0.46, ICON_GOLD);
        return;
    case GLYPHS: return;
    }
}

// --- Plates -----------------------------------------------------------------------------------------

static f64 RadiusOf(const LocationShape & shape) {
    const u32 width = shape.dims.x - shape.insets.left - shape.insets.right,
              height = shape.dims.y - shape.insets.top - shape.insets.bottom;
    return std::min({width / 2.0, height / 2.0, static_cast<f64>(shape.anchor.x),
                     static_cast<f64>(shape.dims.y - shape.anchor.y)}) -
           1;
}
static Point MiddleOf(const LocationShape & shape) {
    return {static_cast<f64>(shape.anchor.x), static_cast<f64>(shape.dims.y - shape.anchor.y)};
}

struct PlaceSign {
    LocationIconList list;
    Glyph glyph;
    Gradient face;
    f64 part = 1;  // of the room that there is
};
static const Gradient SLATE = {Hex(0x46566A), Hex(0x1E2733)}, MOSS = {Hex(0x56683E), Hex(0x232C1A)},
                  WINE = {Hex(0x7C3038), Hex(0x33141A)}, EARTH = {Hex(0x7A5C38), Hex(0x332414)},
                  SEA = {Hex(0x2F6F86), Hex(0x123340)}, NIGHT = {Hex(0x4A3F74), Hex(0x1C1830)},
                  SAND = {Hex(0xA58A50), Hex(0x4C3A1A)}, ICE = {Hex(0x7FA0B4), Hex(0x35505E)};

static const PlaceSign PLATES[] = {
    {LOCATION_GUILD_HALL, HALL, NIGHT},
    {LOCATION_PORT, ANCHOR, SEA, 0.75},
    {LOCATION_PORT_ZOOMED_OUT, ANCHOR, SEA},
    {LOCATION_DEPTHS, CAVE, EARTH},
    {LOCATION_CAPITAL, CROWN, WINE},
    {LOCATION_MISSION, BANNER, SLATE, 0.72},
    {LOCATION_ARENA, SWORDS, WINE},
    {LOCATION_OUTPOST, HOUSE, MOSS},
    {LOCATION_TOWN, TOWN, EARTH},
    {LOCATION_FACTION_FORT, KEEP, SAND, 0.85},
    {LOCATION_FACTION_MISSION, BANNER, SAND, 0.85},
    {LOCATION_FACTION_ARENA, SWORDS, WINE, 0.85},
    {LOCATION_FACTION_OUTPOST, HOUSE, SAND},
    {LOCATION_FACTION_TOWN, TOWN, SAND, 0.85},
    {LOCATION_GATE_OPEN, GATE, SLATE, 0.6},
    {LOCATION_GATE_OPEN_ZOOMED_OUT, GATE, SLATE, 0.8},
    {LOCATION_EAST_FORT, KEEP, EARTH, 0.7},
    {LOCATION_EAST_MISSION, SPEARS, EARTH, 0.7},
    {LOCATION_EAST_ARENA, SWORDS, EARTH, 0.7},
    {LOCATION_EAST_OUTPOST, TENT, EARTH},
    {LOCATION_EAST_TOWN, TOWN, EARTH, 0.7},
    {LOCATION_NORTH_BATTLE, SPEARS, ICE, 0.7},
    {LOCATION_NORTH_FORT, KEEP, ICE, 0.7},
    {LOCATION_NORTH_MISSION, BANNER, ICE, 0.7},
    {LOCATION_NORTH_OUTPOST, TENT, ICE},
    {LOCATION_NORTH_TOWN, TOWN, ICE, 0.7},
    {LOCATION_PASS, GATE, ICE, 0.8},
    {LOCATION_PASS_ZOOMED_OUT, GATE, ICE},
    {LOCATION_HARD_MISSION, SWORDS, WINE, 0.6},
    {LOCATION_HARD_DONE, CROWN, WINE, 0.6},
};

// In contested land the middle belongs to those who hold the place, in a port to the kind of place: the sign stands
// above that.
static bool HasSignAbove(LocationIconList list) {
    return list == LOCATION_PORT || (list >= LOCATION_FACTION_FORT && list <= LOCATION_FACTION_TOWN);
}

static void WritePlate(const PlaceSign & plate) {
    const LocationIcon & sign = LOCATION_ICONS[plate.list];
    const LocationShape & shape = sign.Shape();
    SpriteWrite(sign.Art(), [&](const Brush & b, u32 cell) {
        const Point middle = MiddleOf(shape);
        const f64 radius = RadiusOf(shape) * plate.part;
        if (cell) b.FillGlow(middle, radius * 1.25, Hex(0xFFE2A0, 0.9f));
        b.FillCircle({middle.x, middle.y + 1}, radius, OUTLINE);
        b.FillCircle(middle, radius - 0.5, cell ? GOLD_RIM : BRONZE_RIM);
        b.FillCircle(middle, radius * 0.86, plate.face);
        if (!HasSignAbove(plate.list)) return Sign(b, middle, radius * 0.80).Draw(plate.glyph);
        const Point above = {middle.x, middle.y - radius * 0.72};
        b.FillCircle(above, radius * 0.46, OUTLINE);
        b.FillCircle(above, radius * 0.42, plate.face);
        Sign(b, above, radius * 0.40).Draw(plate.glyph);
    });
}

// --- What is around them ----------------------------------------------------------------------------

struct Ornament {  // leaves along a part of the plate's rim: degrees from the top, clockwise
    LocationIconList list;
    f64 from, to;
};
static constexpr Ornament LAURELS[] = {
    {LOCATION_MISSION_PRIMARY, 185, 330}, {LOCATION_MISSION_SECONDARY, 30, 175},
    {LOCATION_HARD_PRIMARY, 190, 300},    {LOCATION_HARD_SECONDARY, 60, 170},
    {LOCATION_HARD_THIRD, 320, 400},
};
static void WriteLaurel(u32 list, f64 from, f64 to) {
    const LocationIcon & sign = LOCATION_ICONS[list];
    SpriteWrite(sign.Art(), [&](const Brush & b, u32) {
        const Point middle = MiddleOf(sign.Shape());
        const f64 radius = RadiusOf(sign.Shape()) * 0.9, size = radius * 0.26;
        constexpr f64 DEGREE = 3.14159265 / 180, STEP = 24;
        for (f64 angle = from; angle <= to; angle += STEP) {
            const f64 x = std::sin(angle * DEGREE), y = -std::cos(angle * DEGREE);
            const Point at = {middle.x + x * radius * 0.86, middle.y + y * radius * 0.86};
            const auto leaf = [&](f64 grow, const Gradient & ramp) {
                const f64 s = size * grow;
                b.FillPolygon({{at.x + x * s, at.y + y * s},
                         {at.x - y * s * 0.55, at.y + x * s * 0.55},
                         {at.x - x * s, at.y - y * s},
                         {at.x + y * s * 0.55, at.y - x * s * 0.55}},
                        ramp);
            };
            leaf(1.25, OUTLINE), leaf(0.95, GOLD_RIM);
        }
    });
}

static void WriteGlow(u32 list) {
    const LocationIcon & sign = LOCATION_ICONS[list];
    SpriteWrite(sign.Art(), [&](const Brush & b, u32) {
        b.FillGlow(MiddleOf(sign.Shape()), RadiusOf(sign.Shape()) * 1.2, Hex(0xFFD060, 1));
    });
}

static void WriteGround() {  // white: towns give it the colour of their faction
    const LocationIcon & sign = LOCATION_ICONS[LOCATION_FACTION_GROUND];
    SpriteWrite(sign.Art(), [&](const Brush & b, u32 cell) {
        const Point middle = MiddleOf(sign.Shape());
        const f64 radius = RadiusOf(sign.Shape());
        b.FillCircle(middle, radius, OUTLINE);
        b.FillCircle(middle, radius - 1,
               cell ? Gradient(Hex(0xFF9A90), Hex(0xC04A40)) : Gradient(Hex(0xE07068), Hex(0x8C2C26)));
    });
}

// --- From afar --------------------------------------------------------------------------------------

static void WriteSeals() {
    static const Gradient WAX[] = {{Hex(0xD0604A), Hex(0x70201A)},
                               {Hex(0xC87838), Hex(0x6C3812)},
                               {Hex(0xB8505C), Hex(0x601C2A)},
                               {Hex(0xC89A40), Hex(0x6C4C14)},
                               {Hex(0xA85040), Hex(0x581A14)}};
    const auto write = [&](LocationIconList list, const auto & paint) {
        const LocationIcon & sign = LOCATION_ICONS[list];
        SpriteWrite(sign.Art(), paint);
    };
    write(LOCATION_SEALS, [](const Brush & b, u32 seal) {
        constexpr Glyph KINDS[] = {BANNER, TOWN, SWORDS, HALL};
        const Point middle = {16, 16};
        b.FillCircle({16.5, 17}, 12.5, OUTLINE);
        b.FillCircle(middle, 12, WAX[seal % 5]);
        b.StrokeCircle(middle, 9.5, Fade(Gradient(OUTLINE), 0.5f), 1);
        Sign(b, middle, 8.5).Draw(KINDS[seal / 5]);
    });
    write(LOCATION_SEALS_GLOW, [](const Brush & b, u32) { b.FillGlow({16, 16}, 15.5, Hex(0xFFE080, 1)); });
}

static void WriteWonders() {
    struct Wonder {
        LocationIconList list;
        Glyph glyph;
    };
    constexpr Wonder WONDERS[] = {{LOCATION_LANDMARK, PILLAR},      {LOCATION_LANDMARK_2, STONES},
                                  {LOCATION_HARD_LANDMARK, PILLAR}, {LOCATION_HARD_LANDMARK_2, STONES},
                                  {LOCATION_GATE, STONES},          {LOCATION_GATE_ZOOMED_OUT, STONES}};
    for (const Wonder & wonder : WONDERS) {  // their second picture: he has been there
        const LocationIcon & sign = LOCATION_ICONS[wonder.list];
        SpriteWrite(sign.Art(), [&](const Brush & b, u32 cell) {
            const Point middle = MiddleOf(sign.Shape());
            const f64 radius = RadiusOf(sign.Shape());
            b.FillGlow(middle, radius, cell ? Hex(0xFFE2A0, 0.8f) : Hex(0x000000, 0.5f));
            Sign(b, middle, radius * 0.9).Draw(wonder.glyph);
        });
    }
    const LocationIcon & wilds = LOCATION_ICONS[LOCATION_WILDS];
    SpriteWrite(wilds.Art(), [](const Brush & b, u32 cell) {  // a ribbon behind the name of the land
        b.FillPolygon({{66, 40}, {190, 40}, {181, 50}, {190, 60}, {66, 60}, {75, 50}}, cell ? DISABLED_RIM : GOLD_RIM);
        b.FillPolygon({{69, 41.5}, {187, 41.5}, {179, 50}, {187, 58.5}, {69, 58.5}, {77, 50}}, cell ? DISABLED_FACE : EARTH);
    });
}

void SignsWrite() {
    constexpr LocationIconList MEDALS[] = {LOCATION_FACTION_MEDAL, LOCATION_EAST_MEDAL, LOCATION_NORTH_MEDAL};
    for (const PlaceSign & plate : PLATES) WritePlate(plate);
    for (const Ornament & laurel : LAURELS) WriteLaurel(laurel.list, laurel.from, laurel.to);
    for (const u32 first : MEDALS) {
        WriteLaurel(first, 190, 300), WriteLaurel(first + 1, 60, 170), WriteLaurel(first + 2, 320, 400);
    }
    for (const u32 list :
         {LOCATION_MISSION_GLOW, LOCATION_FACTION_GLOW, LOCATION_LATE_GLOW, LOCATION_HARD_GLOW})
        WriteGlow(list);
    WriteGround(), WriteSeals(), WriteWonders();
}
