// A round plate for each type of location, with a symbol. Missions have laurels for completed objectives, and a glow
// while objectives are left.
#include "sandbox/content/worldmap/icons.h"
#include "qv/ui/game/worldmap/locationart.h"
#include "sandbox/builder/brush.h"
#include <algorithm>

namespace {

// What PaintSymbol can draw. The tables of plates, seals and landmarks choose from these, and a
// new one needs its own case in the switch there.
enum Symbol {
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

// Draws symbols on a plate. x, y: -1 to 1 within the plate, y downwards
class SymbolPainter {
public:
    // Keeps a reference to the brush, so a painter must not outlive it. The callbacks below make
    // one as a temporary and use it at once.
    SymbolPainter(const Brush & brush, const Point & centre, f64 radius)
        : m_brush(brush), m_centre(centre), m_radius(radius) {}
    // Positions are scaled and moved, sizes just scaled. With centre (16, 16) and radius 8.5, the
    // point (-0.65, -0.35) lands on (10.475, 13.025).
    Point ToBrush(f64 x, f64 y) const { return {m_centre.x + x * m_radius, m_centre.y + y * m_radius}; }
    void FillRect(f64 x, f64 y, f64 w, f64 h, const Gradient & gradient) const {
        const Point position = ToBrush(x, y);
        m_brush.FillRect({position.x, position.y, w * m_radius, h * m_radius}, gradient);
    }
    // y is the base of the triangle; its tip lies height above that, at y - height.
    void FillTriangle(f64 x, f64 y, f64 halfWidth, f64 height, const Gradient & gradient) const {
        m_brush.FillPolygon({ToBrush(x - halfWidth, y), ToBrush(x, y - height), ToBrush(x + halfWidth, y)},
                            gradient);
    }
    // Points and width are both in plate units, so strokes get thinner with the plate: 0.13 is
    // about 1.1 at radius 8.5. Each pair of neighbouring points becomes a line of its own, and
    // fewer than two points draw nothing.
    void StrokeLine(std::initializer_list<Point> points, const Color & color, f64 width) const {
        std::vector<Point> transformed;
        for (const Point & point : points) transformed.push_back(ToBrush(point.x, point.y));
        for (usize i = 0; i + 1 < transformed.size(); ++i)
            m_brush.StrokeLine({transformed[i], transformed[i + 1]}, color, width * m_radius);
    }
    void PaintSymbol(Symbol symbol) const;

private:
    // x is the middle and y the ground. Walls are size high and 0.7 * size wide to each side; the
    // roof reaches a full size, which makes the eaves. The total height is 1.8 * size, so
    // PaintHouse(0, 0.5, 0.5) ends at y = -0.4.
    void PaintHouse(f64 x, f64 y, f64 size) const {
        FillRect(x - size * 0.7, y - size, size * 1.4, size, ICON_GOLD);
        FillTriangle(x, y - size, size, size * 0.8, {Hex(0xF0856A), Hex(0xA03A28)});
    }
    // side is 1 or -1 and mirrors the sword, so that two calls give a crossed pair. The second
    // line is the guard, across the blade near its lower end.
    void PaintSword(f64 side) const {
        StrokeLine({{-0.5 * side, 0.5}, {0.5 * side, -0.55}}, ICON_GOLD.top, 0.13);
        StrokeLine({{-0.55 * side, 0.2}, {-0.2 * side, 0.55}}, GOLD, 0.13);
    }

    const Brush & m_brush;
    Point m_centre;
    f64 m_radius;
};

}  // namespace

void SymbolPainter::PaintSymbol(Symbol symbol) const {
    switch (symbol) {
    case HOUSE: return PaintHouse(0, 0.5, 0.5);
    // The middle house is larger and comes last, in front of its neighbours.
    case TOWN: return PaintHouse(-0.35, 0.5, 0.34), PaintHouse(0.36, 0.5, 0.34), PaintHouse(0, 0.55, 0.46);
    case KEEP:
        FillRect(-0.42, -0.3, 0.84, 0.85, ICON_GOLD);
        // Battlements: three blocks with gaps of 0.14 between them. They reach down to -0.27, a
        // little into the wall that starts at -0.3, so no seam shows.
        for (const f64 x : {-0.5, -0.12, 0.26}) FillRect(x, -0.55, 0.24, 0.28, ICON_GOLD);
        return FillRect(-0.12, 0.2, 0.24, 0.35, INSET_FILL);
    case SWORDS: return PaintSword(1), PaintSword(-1);
    case CAVE:
        m_brush.FillPolygon({ToBrush(-0.65, 0.5), ToBrush(-0.45, -0.3), ToBrush(0, -0.6), ToBrush(0.5, -0.25),
                             ToBrush(0.65, 0.5)},
                            DISABLED_RIM);
        // The dark mouth stands on the same base line as the rock, y = 0.5, and must be drawn
        // after it.
        return m_brush.FillPolygon(
            {ToBrush(-0.3, 0.5), ToBrush(-0.2, 0), ToBrush(0, -0.2), ToBrush(0.22, 0.02), ToBrush(0.3, 0.5)},
            INSET_FILL);
    case CROWN:
        m_brush.FillPolygon({ToBrush(-0.6, 0.4), ToBrush(-0.65, -0.35), ToBrush(-0.3, 0), ToBrush(0, -0.55),
                             ToBrush(0.3, 0), ToBrush(0.65, -0.35), ToBrush(0.6, 0.4)},
                            GOLD_RIM);
        return FillRect(-0.6, 0.3, 1.2, 0.18, ICON_GOLD);
    case ANCHOR:
        // This goes straight to the brush, so the radius has to be applied by hand. The ring's
        // width stays at 1.2 or more, which matters below a radius of about 11, where 0.11 of it
        // would be less.
        m_brush.StrokeCircle(ToBrush(0, -0.45), 0.18 * m_radius, ICON_GOLD, std::max(0.11 * m_radius, 1.2));
        StrokeLine({{0, -0.28}, {0, 0.55}}, ICON_GOLD.top, 0.15);
        StrokeLine({{-0.3, -0.12}, {0.3, -0.12}}, ICON_GOLD.top, 0.12);
        return StrokeLine({{-0.52, 0.1}, {-0.34, 0.45}, {0, 0.58}, {0.34, 0.45}, {0.52, 0.1}}, ICON_GOLD.top,
                          0.15);
    case BANNER:
        StrokeLine({{-0.35, -0.65}, {-0.35, 0.65}}, ICON_GOLD.top, 0.12);
        // The third point, at x = 0.25 between two at 0.6, makes the notch in the cloth.
        return m_brush.FillPolygon({ToBrush(-0.28, -0.6), ToBrush(0.6, -0.4), ToBrush(0.25, -0.15),
                                    ToBrush(0.6, 0.1), ToBrush(-0.28, 0.15)},
                                   {Hex(0x86B8F2), Hex(0x2B5AA0)});
    case SPEARS:
        for (const f64 x : {-0.35, 0.0, 0.35}) {
            // The shaft starts at -0.3, above the base of the head at -0.22, so the head painted
            // next covers its end.
            StrokeLine({{x, -0.3}, {x, 0.6}}, BRONZE, 0.1);
            FillTriangle(x, -0.22, 0.14, 0.42, ICON_GOLD);
        }
        return;
    case TENT: FillTriangle(0, 0.5, 0.62, 1, ICON_GOLD); return FillTriangle(0, 0.5, 0.18, 0.6, INSET_FILL);
    case PILLAR:
        FillRect(-0.18, -0.45, 0.36, 0.95, ICON_GOLD), FillRect(-0.34, 0.42, 0.68, 0.16, ICON_GOLD);
        // Drawn over the pillar, so that its top seems to shine. The radius is scaled here, since
        // FillGlow is the brush's own.
        return m_brush.FillGlow(ToBrush(0, -0.5), 0.45 * m_radius, Hex(0xFFD080, 0.9f));
    case STONES:
        // The middle stone is taller, but they share the ground at y = 0.5: -0.5 + 1 and -0.25 +
        // 0.75.
        for (const f64 x : {-0.42, 0.0, 0.42})
            FillRect(x - 0.13, x == 0 ? -0.5 : -0.25, 0.26, x == 0 ? 1 : 0.75, DISABLED_RIM);
        return;
    case GATE:
        FillRect(-0.5, -0.45, 0.24, 1, ICON_GOLD), FillRect(0.26, -0.45, 0.24, 1, ICON_GOLD);
        // The beam covers the tops of both posts and juts out 0.1 on each side.
        return FillRect(-0.6, -0.6, 1.2, 0.22, ICON_GOLD);
    case HALL:
        FillTriangle(0, -0.05, 0.7, 0.55, GOLD_RIM), FillRect(-0.62, 0.42, 1.24, 0.14, ICON_GOLD);
        // Columns end at 0.44, just inside the floor slab that starts at 0.42.
        for (const f64 x : {-0.5, -0.17, 0.17, 0.5}) FillRect(x - 0.07, -0.02, 0.14, 0.46, ICON_GOLD);
        return;
    // Draws nothing, so a plate with this symbol would stay bare.
    case GLYPHS: return;
    }
}

// --- plates

static f64 PlateRadius(const LocationShape & shape) {
    // Insets must not add up to more than the size, since these numbers are unsigned and would
    // wrap round.
    const u32 width = shape.dims.x - shape.insets.left - shape.insets.right,
              height = shape.dims.y - shape.insets.top - shape.insets.bottom;
    // The largest circle around the anchor that keeps within half the inner size and doesn't cross
    // the left or upper border, less 1 as a margin. In a 32 by 32 picture without insets, the
    // anchor (14, 16) gives min(16, 16, 14, 16) - 1 = 13.
    return std::min({width / 2.0, height / 2.0, static_cast<f64>(shape.anchor.x),
                     static_cast<f64>(shape.dims.y - shape.anchor.y)}) -
           1;
}
// The anchor's y counts from the bottom, the brush's from the top, hence the flip. Plates, laurels
// and glows use this same point, so they line up when their shapes agree.
static Point PlateCentre(const LocationShape & shape) {
    return {static_cast<f64>(shape.anchor.x), static_cast<f64>(shape.dims.y - shape.anchor.y)};
}

// How WritePlate draws one icon list. A row that leaves out scale gets the full PlateRadius.
struct PlateStyle {
    LocationIconList list;
    Symbol symbol;
    Gradient face;
    f64 scale = 1;  // relative to the available space
};
static const Gradient SLATE = {Hex(0x46566A), Hex(0x1E2733)}, MOSS = {Hex(0x56683E), Hex(0x232C1A)},
                      WINE = {Hex(0x7C3038), Hex(0x33141A)}, EARTH = {Hex(0x7A5C38), Hex(0x332414)},
                      SEA = {Hex(0x2F6F86), Hex(0x123340)}, NIGHT = {Hex(0x4A3F74), Hex(0x1C1830)},
                      SAND = {Hex(0xA58A50), Hex(0x4C3A1A)}, ICE = {Hex(0x7FA0B4), Hex(0x35505E)};

// One row for each list. A second row for the same list would write the same art again.
static const PlateStyle PLATE_STYLES[] = {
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

// Contested locations show their owner in the centre, and ports the type of location. There the symbol is on a small
// plate above.
static bool HasSymbolAbove(LocationIconList list) {
    // The range relies on the order of LocationIconList: whatever stands between these two
    // enumerators also gets the small plate above.
    return list == LOCATION_PORT || (list >= LOCATION_FACTION_FORT && list <= LOCATION_FACTION_TOWN);
}

// Paints from back to front: glow, outline, rim, face, symbol. The sprite's second cell is the
// hovered one, with a glow and a golden rim.
static void WritePlate(const PlateStyle & plate) {
    const LocationIcon & icon = LOCATION_ICONS[plate.list];
    const LocationShape & shape = icon.Shape();
    SpriteWrite(icon.Art(), [&](const Brush & brush, u32 isHovered) {
        const Point centre = PlateCentre(shape);
        const f64 radius = PlateRadius(shape) * plate.scale;
        // Comes first, so the plate hides its middle and a ring a quarter of the radius wide is
        // left.
        if (isHovered) brush.FillGlow(centre, radius * 1.25, Hex(0xFFE2A0, 0.9f));
        // One unit lower than the plate, which leaves a dark edge below it like a shadow.
        brush.FillCircle({centre.x, centre.y + 1}, radius, OUTLINE);
        brush.FillCircle(centre, radius - 0.5, isHovered ? GOLD_RIM : BRONZE_RIM);
        // What the face leaves free is the rim: at radius 20 the rim's disc is 19.5 and the face
        // 17.2, so the ring is 2.3 wide.
        brush.FillCircle(centre, radius * 0.86, plate.face);
        if (!HasSymbolAbove(plate.list))
            return SymbolPainter(brush, centre, radius * 0.80).PaintSymbol(plate.symbol);
        // The small plate reaches 0.72 + 0.46 = 1.18 radii above the centre. A scale of 0.85
        // brings that back to about one PlateRadius, so a larger scale needs room at the top of
        // the picture.
        const Point above = {centre.x, centre.y - radius * 0.72};
        brush.FillCircle(above, radius * 0.46, OUTLINE);
        brush.FillCircle(above, radius * 0.42, plate.face);
        SymbolPainter(brush, above, radius * 0.40).PaintSymbol(plate.symbol);
    });
}

// --- decorations

struct Laurel {  // leaves along the plate's edge: degrees from the top, clockwise
    LocationIconList list;
    f64 from, to;
};
// An angle may pass 360, as in 320 to 400, which runs over the top to 40 degrees. from must not be
// larger than to, or no leaf is drawn.
static constexpr Laurel LAURELS[] = {
    {LOCATION_MISSION_PRIMARY, 185, 330}, {LOCATION_MISSION_SECONDARY, 30, 175},
    {LOCATION_HARD_PRIMARY, 190, 300},    {LOCATION_HARD_SECONDARY, 60, 170},
    {LOCATION_HARD_THIRD, 320, 400},
};
// Draws one arc of leaves into the icon's sprite, with nothing behind them. Separate parts of a
// wreath are separate icons, so their arcs must not overlap.
static void WriteLaurel(u32 iconList, f64 fromDegrees, f64 toDegrees) {
    const LocationIcon & icon = LOCATION_ICONS[iconList];
    SpriteWrite(icon.Art(), [&](const Brush & brush, u32) {
        const Point centre = PlateCentre(icon.Shape());
        const f64 radius = PlateRadius(icon.Shape()) * 0.9, baseLeafSize = radius * 0.26;
        constexpr f64 RADIANS_PER_DEGREE = 3.14159265 / 180, STEP_DEGREES = 24;
        // A leaf every 24 degrees while the arc lasts. From 190 to 300 that makes five, the last
        // at 286; from 320 to 400 four, the last at 392.
        for (f64 angle = fromDegrees; angle <= toDegrees; angle += STEP_DEGREES) {
            // A unit vector from the centre outward: 0 degrees is (0, -1), up, and 90 is (1, 0),
            // right.
            const f64 x = std::sin(angle * RADIANS_PER_DEGREE), y = -std::cos(angle * RADIANS_PER_DEGREE);
            const Point position = {centre.x + x * radius * 0.86, centre.y + y * radius * 0.86};
            const auto paintLeaf = [&](f64 scale, const Gradient & gradient) {
                const f64 leafSize = baseLeafSize * scale;
                // A rhombus: two tips along the outward direction, and two sides at 0.55 of that,
                // along (-y, x), which is at a right angle to it.
                brush.FillPolygon({{position.x + x * leafSize, position.y + y * leafSize},
                                   {position.x - y * leafSize * 0.55, position.y + x * leafSize * 0.55},
                                   {position.x - x * leafSize, position.y - y * leafSize},
                                   {position.x + y * leafSize * 0.55, position.y - x * leafSize * 0.55}},
                                  gradient);
            };
            // The dark leaf is larger and comes first, so it frames the golden one.
            paintLeaf(1.25, OUTLINE), paintLeaf(0.95, GOLD_RIM);
        }
    });
}

static void WriteGlow(u32 iconList) {
    const LocationIcon & icon = LOCATION_ICONS[iconList];
    SpriteWrite(icon.Art(), [&](const Brush & brush, u32) {
        // Reaches 1.2 times PlateRadius, so that it still shows around a plate of full scale.
        brush.FillGlow(PlateCentre(icon.Shape()), PlateRadius(icon.Shape()) * 1.2, Hex(0xFFD060, 1));
    });
}

static void WriteFactionPlate() {  // red, since towns replace the colour by that of their faction
    const LocationIcon & icon = LOCATION_ICONS[LOCATION_FACTION_BACKGROUND];
    SpriteWrite(icon.Art(), [&](const Brush & brush, u32 isHovered) {
        const Point centre = PlateCentre(icon.Shape());
        // Takes the full radius, without a scale like those in PLATE_STYLES.
        const f64 radius = PlateRadius(icon.Shape());
        brush.FillCircle(centre, radius, OUTLINE);
        brush.FillCircle(centre, radius - 1,
                         isHovered ? Gradient(Hex(0xFF9A90), Hex(0xC04A40))
                                   : Gradient(Hex(0xE07068), Hex(0x8C2C26)));
    });
}

// --- icons for the zoomed-out map

static void WriteDistantIcons() {
    // Five colours of wax, picked by seal % 5 below; that number has to follow the size of this
    // table.
    static const Gradient WAX[] = {{Hex(0xD0604A), Hex(0x70201A)},
                                   {Hex(0xC87838), Hex(0x6C3812)},
                                   {Hex(0xB8505C), Hex(0x601C2A)},
                                   {Hex(0xC89A40), Hex(0x6C4C14)},
                                   {Hex(0xA85040), Hex(0x581A14)}};
    const auto writeIcon = [&](LocationIconList list, const auto & paint) {
        const LocationIcon & icon = LOCATION_ICONS[list];
        SpriteWrite(icon.Art(), paint);
    };
    // A seal's number holds both choices: the remainder by 5 is its wax, the quotient its symbol.
    // Seal 7 is a TOWN in the third wax. Four symbols make 20 seals, and a number from 20 on would
    // read past SYMBOLS.
    writeIcon(LOCATION_SEALS, [](const Brush & brush, u32 seal) {
        constexpr Symbol SYMBOLS[] = {BANNER, TOWN, SWORDS, HALL};
        // Fixed coordinates, not taken from the icon's shape as for plates. If the size of this
        // art changes, they must change too, also in the glow below.
        const Point centre = {16, 16};
        brush.FillCircle({16.5, 17}, 12.5, OUTLINE);
        brush.FillCircle(centre, 12, WAX[seal % 5]);
        brush.StrokeCircle(centre, 9.5, Fade(Gradient(OUTLINE), 0.5f), 1);
        SymbolPainter(brush, centre, 8.5).PaintSymbol(SYMBOLS[seal / 5]);
    });
    // Same centre as the seals, with a radius of 15.5 against their 12, so it shows around them.
    writeIcon(LOCATION_SEALS_GLOW,
              [](const Brush & brush, u32) { brush.FillGlow({16, 16}, 15.5, Hex(0xFFE080, 1)); });
}

static void WriteLandmarks() {
    struct Landmark {
        LocationIconList list;
        Symbol symbol;
    };
    constexpr Landmark LANDMARKS[] = {{LOCATION_LANDMARK, PILLAR},      {LOCATION_LANDMARK_2, STONES},
                                      {LOCATION_HARD_LANDMARK, PILLAR}, {LOCATION_HARD_LANDMARK_2, STONES},
                                      {LOCATION_GATE, STONES},          {LOCATION_GATE_ZOOMED_OUT, STONES}};
    // the second image is for locations that the player has visited
    for (const Landmark & landmark : LANDMARKS) {
        const LocationIcon & icon = LOCATION_ICONS[landmark.list];
        SpriteWrite(icon.Art(), [&](const Brush & brush, u32 isVisited) {
            const Point centre = PlateCentre(icon.Shape());
            const f64 radius = PlateRadius(icon.Shape());
            // There is no plate here, so a glow sets the symbol off: warm once visited, otherwise
            // a half transparent black. The symbol itself is the same in both images.
            brush.FillGlow(centre, radius, isVisited ? Hex(0xFFE2A0, 0.8f) : Hex(0x000000, 0.5f));
            SymbolPainter(brush, centre, radius * 0.9).PaintSymbol(landmark.symbol);
        });
    }
    const LocationIcon & areaIcon = LOCATION_ICONS[LOCATION_EXPLORABLE];
    SpriteWrite(areaIcon.Art(), [](const Brush & brush, u32 cell) {  // a ribbon behind the area's name
        // Each end has a notch 9 deep: from x = 66 to 75, and from 190 to 181. The points are
        // fixed, so they depend on the size of this art.
        brush.FillPolygon({{66, 40}, {190, 40}, {181, 50}, {190, 60}, {66, 60}, {75, 50}},
                          cell ? DISABLED_RIM : GOLD_RIM);
        // The same ribbon, slightly smaller, leaves the first one visible as a rim. A cell other
        // than 0 gets the disabled colours for both.
        brush.FillPolygon({{69, 41.5}, {187, 41.5}, {179, 50}, {187, 58.5}, {69, 58.5}, {77, 50}},
                          cell ? DISABLED_FACE : EARTH);
    });
}

// Writes the sprites of the map's locations, one group after another. The steps share the constant
// tables and LOCATION_ICONS but no results, so none needs another to run before it.
void WriteLocationIcons() {
    constexpr LocationIconList MEDALS[] = {LOCATION_FACTION_MEDAL, LOCATION_EAST_MEDAL, LOCATION_NORTH_MEDAL};
    for (const PlateStyle & plate : PLATE_STYLES) WritePlate(plate);
    for (const Laurel & laurel : LAURELS) WriteLaurel(laurel.list, laurel.from, laurel.to);
    // Relies on the two enumerators after each medal being its other parts; something inserted
    // between them would get the wrong laurel. The list is a plain number here so that 1 and 2 can
    // be added. The angles are those of the LOCATION_HARD rows in LAURELS.
    for (const u32 firstList : MEDALS) {  // three icon lists per medal, for different parts of the laurel
        WriteLaurel(firstList, 190, 300), WriteLaurel(firstList + 1, 60, 170),
            WriteLaurel(firstList + 2, 320, 400);
    }
    for (const u32 list :
         {LOCATION_MISSION_GLOW, LOCATION_FACTION_GLOW, LOCATION_LATE_GLOW, LOCATION_HARD_GLOW})
        WriteGlow(list);
    WriteFactionPlate(), WriteDistantIcons(), WriteLandmarks();
}
