#include "sandbox/content/objects/house.h"
#include "sandbox/builder/model/materials.h"
#include <algorithm>

namespace {

constexpr f32 DOOR_HEIGHT = 79, DOOR_HALF_WIDTH = 17, DOOR_RECESS = 6;
constexpr f32 PARAPET_HEIGHT = 13, FOUNDATION_DEPTH = 12;

constexpr Coord3f OUTWARDS[] = {{0, 1, 0}, {0, -1, 0}, {-1, 0, 0}, {1, 0, 0}};  // by HouseSide

// --- roofs

// Positions relative to a roof's highest line: along it, down the slope, and above the slope's lower face.
struct RoofShape {
    Coord2f centre, down;  // down: horizontal unit vector to the lower edge
    bool hasTwoSlopes;     // the other one is mirrored
    f32 halfLength, span;  // span: horizontal, from the ridge to the wall below the eaves
    f32 ridgeHeight, rise;
    f32 overhang, thickness;

    Coord2f ToLocal(const Coord3f & p) const {  // along the ridge, and horizontally away from it
        const Coord2f offset = {p.x - centre.x, p.y - centre.y};
        const f32 across = offset.x * down.x + offset.y * down.y;
        return {offset.x * down.y - offset.y * down.x, hasTwoSlopes ? std::fabs(across) : across};
    }
    f32 Slant() const { return std::hypot(rise, span); }
    f32 DistanceAboveSlope(const Coord3f & p) const {
        return (ToLocal(p).y * rise + (-p.z - ridgeHeight) * span) / Slant();
    }
};

RoofShape GetRoofShape(const HouseBlock & block, const HouseStyle & style) {
    const f32 halfWidth = (block.right - block.left) / 2, halfDepth = (block.front - block.back) / 2;
    const Coord2f centre = {(block.left + block.right) / 2, (block.back + block.front) / 2};
    const f32 smallerHalf = std::min(halfWidth, halfDepth);
    RoofShape shape = {.centre = centre,
                       .down = {0, 1},
                       .hasTwoSlopes = true,
                       .halfLength = halfWidth,
                       .span = halfDepth,
                       .ridgeHeight = block.top + block.roofRise,
                       .rise = block.roofRise,
                       .overhang = std::min(style.isSouthern ? 8.0f : 11.0f, 3 + 0.15f * smallerHalf),
                       .thickness = style.tiles == TILES_STRAW ? 8.0f
                                    : style.season == WINTER   ? 7.0f  // with snow
                                    : smallerHalf < 25         ? 3.8f
                                                               : 4.6f};
    if (block.roof == ROOF_ACROSS) shape.down = {1, 0}, shape.halfLength = halfDepth, shape.span = halfWidth;
    if (block.roof == ROOF_SLOPING) {
        shape.centre.x = block.left, shape.down = {1, 0}, shape.hasTwoSlopes = false;
        shape.halfLength = halfDepth, shape.span = 2 * halfWidth;
    }
    return shape;
}

Sdf MakeSdf(const HouseBlock & block, std::function<f32(const Coord3f &)> distance) {
    constexpr f32 MARGIN = 20;  // for eaves
    const Coord3f size = {block.right - block.left, block.front - block.back, block.top - block.bottom};
    return {std::move(distance),
            ZUp((block.left + block.right) / 2, (block.back + block.front) / 2,
                (block.bottom + block.top + block.roofRise) / 2),
            Length(size) / 2 + block.roofRise / 2 + MARGIN};
}

Sdf MakeSlopes(const HouseBlock & block, const RoofShape & shape) {
    return MakeSdf(block, [=](const Coord3f & p) {
        const Coord2f local = shape.ToLocal(p);
        const f32 aboveSlope = shape.DistanceAboveSlope(p), halfThickness = shape.thickness / 2,
                  downSlope =
                      (local.y * shape.span - (-p.z - shape.ridgeHeight) * shape.rise) / shape.Slant(),
                  slopeLength = (shape.span + shape.overhang) * shape.Slant() / shape.span;
        return std::max({std::fabs(aboveSlope - halfThickness) - halfThickness, downSlope - slopeLength,
                         std::fabs(local.x) - shape.halfLength - shape.overhang,
                         shape.hasTwoSlopes ? -1e9f : -local.y - 1});
    });
}
Sdf MakeGables(const HouseBlock & block, const RoofShape & shape) {  // the walls below the slopes
    return MakeSdf(block, [=](const Coord3f & p) {
        const Coord2f local = shape.ToLocal(p);
        return std::max({shape.DistanceAboveSlope(p), std::fabs(local.x) - shape.halfLength,
                         local.y - shape.span, -local.y - (shape.hasTwoSlopes ? 1e9f : 0),
                         block.top - 2 + p.z});
    });
}
Sdf MakeHippedRoof(const HouseBlock & block, f32 overhang, f32 thickness) {
    const f32 halfWidth = (block.right - block.left) / 2 + overhang,
              halfDepth = (block.front - block.back) / 2 + overhang, span = std::min(halfWidth, halfDepth),
              slant = std::hypot(span, block.roofRise), sine = block.roofRise / slant, cosine = span / slant;
    return MakeSdf(block, [=](const Coord3f & p) {
        const f32 x = std::fabs(p.x - (block.left + block.right) / 2) - halfWidth,
                  y = std::fabs(p.y - (block.back + block.front) / 2) - halfDepth, nearest = std::max(x, y),
                  height = -p.z - block.top;
        return std::max({nearest * sine + (height - 1) * cosine, nearest, 1 - thickness - height});
    });
}

// Horizontal distance from the nearest edge between two slopes.
f32 DistanceFromRidge(const HouseBlock & block, const Coord3f & p) {
    const f32 x = std::fabs(p.x - (block.left + block.right) / 2),
              y = std::fabs(p.y - (block.back + block.front) / 2), halfWidth = (block.right - block.left) / 2,
              halfDepth = (block.front - block.back) / 2;
    switch (block.roof) {
    case ROOF_ALONG: return y;
    case ROOF_ACROSS: return x;
    case ROOF_HIPPED: {
        const f32 hip = std::fabs((halfWidth - x) - (halfDepth - y)) * 0.7f;
        return std::min(hip, halfWidth > halfDepth ? y : x);
    }
    default: return 1e9f;
    }
}

// --- surfaces

Color FlatTileColor(const SurfacePoint & point, const Color & color, f32 along) {  // overlapping rows
    const f32 rowPosition = (-point.position.z + 400) / 4.6f, row = std::floor(rowPosition),
              rowFraction = rowPosition - row, column = along / 6.5f + 0.5f * std::fmod(row, 2.0f);
    const f32 jointDistance = std::min(column - std::floor(column), std::floor(column) + 1 - column) * 6.5f;
    const f32 shade =
        HashFraction(static_cast<u32>(row), static_cast<u32>(static_cast<i32>(std::floor(column))), 4);
    return color * (SurfaceLight(point) * (0.66f + 0.5f * shade) *
                    (0.55f + 0.45f * SmoothStep(0.05f, 0.3f, rowFraction)) *
                    (0.72f + 0.28f * SmoothStep(0.2f, 0.8f, jointDistance)) *
                    (0.85f + 0.3f * Grain(point.position * 0.2f)));
}

// Rows of half pipes. down: distance from the ridge
Color RoundTileColor(const SurfacePoint & point, const Color & color, f32 along, f32 down) {
    constexpr f32 TILE_WIDTH = 6, TILE_LENGTH = 9.5f;
    const f32 column = along / TILE_WIDTH + 40, row = down / TILE_LENGTH,
              across = 2 * (column - std::floor(column)) - 1, rowFraction = row - std::floor(row);
    const u32 tile = Hash(static_cast<u32>(column), static_cast<u32>(row + 8), 5);
    const Color fired =
        Mix(color, Mix(Color{0.74f, 0.52f, 0.34f}, {0.46f, 0.24f, 0.17f}, HashFraction(tile, 1, 1)),
            0.4f * HashFraction(tile, 2, 1));
    const f32 lichen = SmoothStep(0.6f, 0.8f, Grain(point.position * 0.13f));
    return Mix(fired, {0.50f, 0.46f, 0.36f}, 0.45f * lichen) *
           (SurfaceLight(point) * (0.82f + 0.3f * HashFraction(tile, 3, 1)) *
            (1.12f - 0.62f * across * across - 0.12f * across) *
            (0.62f + 0.38f * SmoothStep(1, 0.82f, rowFraction)));
}

Color StrawColor(const SurfacePoint & point, const Color & color) {  // layers with ragged edges
    const bool slopesAlongX = std::fabs(point.normal.x) > std::fabs(point.normal.y);
    const Coord3f stretched = point.position * 0.1f;
    const f32 stalk = Noise(slopesAlongX ? Coord3f{stretched.x, 12 * stretched.y, stretched.z}
                                         : Coord3f{12 * stretched.x, stretched.y, stretched.z}),
              layerPosition = (-point.position.z + 400 + 4 * stalk) / 17,
              rowFraction = layerPosition - std::floor(layerPosition);
    return color * (SurfaceLight(point) * (0.55f + 0.75f * stalk) *
                    (0.7f + 0.3f * SmoothStep(0, 0.25f, rowFraction)));
}

f32 EdgeMask(f32 value, f32 halfWidth) {
    return SmoothStep(halfWidth + 0.35f, halfWidth - 0.35f, std::fabs(value));
}

class House {
public:
    explicit House(const HouseStyle & style);
    Mesh MakeSolidMesh() const;
    void Write(const Mesh & solidMesh) const;

private:
    enum Material : u8 {
        WALL,
        ROOF,
        TRIM,  // dressed stone in the south, wood in the north
        CHIMNEY,
    };
    struct SolidPart {
        Sdf shape;
        Material material;
        const HouseBlock * block;
    };
    struct Window {
        Coord3f centre;  // on the wall
        HouseSide side;
        f32 halfWidth, halfHeight;
        u32 kind;
        u32 hash;

        Coord3f Outwards() const { return OUTWARDS[side]; }
        Coord3f Right() const { return {-Outwards().y, Outwards().x, 0}; }  // as seen from outside
        f32 Random(u32 i) const { return HashFraction(hash, i, 3); }
        bool IsShutterClosed(f32 side) const {  // side: 1 is the right one
            constexpr f32 CLOSED_FRACTION = 0.16f, HALF_CLOSED_FRACTION = 0.12f;
            const f32 random = Random(1);
            return kind != HouseWindows::BALCONY_DOOR &&
                   random < CLOSED_FRACTION + (side > 0 ? HALF_CLOSED_FRACTION : 0);
        }
    };

    void Add(const Sdf & shape, Material material, const HouseBlock * block = nullptr) {
        m_solid.Add(shape), m_parts.push_back({shape, material, block});
    }
    void AddWall(const Sdf & shape, const HouseBlock * block) { Add(shape, WALL, block), m_walls.Add(shape); }
    void AddBlock(const HouseBlock & block);
    void AddArcade(const HouseArcade & arcade);
    void AddWindows(const HouseWindows & windows);
    void AddDoor();
    void AddBalcony(const HouseBalcony & balcony);
    void AddStair(const HouseStair & stair);
    void AddRoof(const HouseBlock & block);
    void AddParapet(const HouseBlock & block);
    void AddChimney(const Coord3f & chimney);
    void AddPanel(const HousePanel & panel);
    Coord3f FindWall(HouseSide side, f32 along, f32 height) const;
    bool HasShutters(const Window & window) const;
    TrimPart GetPane(const Window & window) const;
    void AddWindowTrims(const Window & window);

    Color ColorAt(const SurfacePoint & point) const;
    Color WallColor(const SurfacePoint & point, const HouseBlock * block) const;
    Color StoneColor(const SurfacePoint & point) const;
    Color PlasterColor(const SurfacePoint & point, const Color & tint) const;
    f32 BeamMask(const SurfacePoint & point, const HouseBlock & block, f32 along, f32 halfWidth) const;
    Color RoofColor(const SurfacePoint & point, const HouseBlock & block) const;
    bool PaintWindow(const SurfacePoint & point, Color * color) const;
    f32 LightBelowEaves(const SurfacePoint & point) const;

    const HouseStyle & m_style;
    SdfModel m_solid, m_walls;  // m_walls: without roofs and openings
    std::vector<SolidPart> m_parts;
    std::vector<Window> m_windows;
    TrimMesh m_trims;
    f32 m_height = 0;
};

House::House(const HouseStyle & style) : m_style(style) {
    for (const HouseBlock & block : style.blocks) AddBlock(block);
    for (const HouseArcade & arcade : style.arcades) AddArcade(arcade);
    for (const HouseWindows & windows : style.windows) AddWindows(windows);
    AddDoor();
    for (const HouseBlock & block : style.blocks) AddRoof(block);
    for (const Coord3f & chimney : style.chimneys) AddChimney(chimney);
    for (const HouseBalcony & balcony : style.balconies) AddBalcony(balcony);
    for (const HouseStair & stair : style.stairs) AddStair(stair);
    for (const HousePanel & panel : style.panels) AddPanel(panel);
    for (const Window & window : m_windows) AddWindowTrims(window);
}

// --- solid parts

void House::AddBlock(const HouseBlock & block) {
    constexpr f32 OVERLAP = 1;  // hides the rounded edges between two storeys
    const f32 bottom = block.bottom > 0 ? block.bottom - OVERLAP : -FOUNDATION_DEPTH;
    AddWall(
        SdfBox(ZUp((block.left + block.right) / 2, (block.back + block.front) / 2, (bottom + block.top) / 2),
               {(block.right - block.left) / 2, (block.front - block.back) / 2, (block.top - bottom) / 2},
               0.4f),
        &block);
    if (block.roof == ROOF_ALONG || block.roof == ROOF_ACROSS || block.roof == ROOF_SLOPING)
        AddWall(MakeGables(block, GetRoofShape(block, m_style)), &block);
    m_height = std::max(m_height, block.top + (block.roof == ROOF_FLAT ? PARAPET_HEIGHT : block.roofRise));
}

void House::AddRoof(const HouseBlock & block) {
    const RoofShape shape = GetRoofShape(block, m_style);
    switch (block.roof) {
    case ROOF_NONE: break;
    case ROOF_FLAT: AddParapet(block); break;
    case ROOF_HIPPED: Add(MakeHippedRoof(block, shape.overhang, shape.thickness + 1), ROOF, &block); break;
    default: Add(MakeSlopes(block, shape), ROOF, &block);
    }
}

void House::AddParapet(const HouseBlock & block) {
    constexpr f32 THICKNESS = 6, CORNICE = 2.6f;
    const Coord3f centre = ZUp((block.left + block.right) / 2, (block.back + block.front) / 2, block.top),
                  half = {(block.right - block.left) / 2, (block.front - block.back) / 2, 0};
    const Sdf outside = SdfBox(centre + VEC_UP * (PARAPET_HEIGHT / 2 - 1),
                               half + Coord3f{0, 0, PARAPET_HEIGHT / 2 + 1}, 0.4f),
              inside = SdfBox(centre + VEC_UP * 20, half + Coord3f{-THICKNESS, -THICKNESS, 20}, 0.2f);
    Add(MakeSdf(block, [=](const Coord3f & p) { return std::max(outside.distance(p), -inside.distance(p)); }),
        WALL, &block);
    Add(SdfBox(centre + VEC_UP * -3, half + Coord3f{CORNICE, CORNICE, 2}, 0.4f), TRIM);
}

void House::AddChimney(const Coord3f & chimney) {
    constexpr f32 LENGTH = 60, HALF_WIDTH = 7;
    const Coord3f top = ZUp(chimney.x, chimney.y, chimney.z);
    Add(SdfBox(top - VEC_UP * (LENGTH / 2), {HALF_WIDTH, HALF_WIDTH, LENGTH / 2}, 0.4f), CHIMNEY);
    Add(SdfBox(top - VEC_UP * 5, {HALF_WIDTH + 2, HALF_WIDTH + 2, 2}, 0.4f), CHIMNEY);
    m_solid.Subtract(SdfBox(top, {HALF_WIDTH - 3.5f, HALF_WIDTH - 3.5f, 6}, 0.3f));
    m_height = std::max(m_height, chimney.z);
}

void House::AddArcade(const HouseArcade & arcade) {
    constexpr f32 THICKNESS = 9;
    const f32 bottom = arcade.bottom > 0 ? arcade.bottom : -FOUNDATION_DEPTH;
    const Sdf wall =
        SdfBox(ZUp((arcade.left + arcade.right) / 2, arcade.front - THICKNESS / 2, (bottom + arcade.top) / 2),
               {(arcade.right - arcade.left) / 2, THICKNESS / 2, (arcade.top - bottom) / 2}, 0.4f);
    const f32 spacing = (arcade.right - arcade.left) / static_cast<f32>(arcade.arches),
              springHeight = arcade.bottom + arcade.archHeight - arcade.archHalfWidth;
    AddWall({[=](const Coord3f & p) {
                 const f32 bay = (p.x - arcade.left) / spacing,
                           x = (bay - std::floor(Clamp(bay, 0, static_cast<f32>(arcade.arches) - 0.01f)) -
                                0.5f) *
                               spacing,
                           up = std::max(-p.z - springHeight, 0.0f);
                 return std::max({wall.distance(p), arcade.archHalfWidth - std::hypot(x, up)});
             },
             wall.center, wall.radius},
            nullptr);
}

// Returns the outermost point of the walls at this position.
Coord3f House::FindWall(HouseSide side, f32 along, f32 height) const {
    constexpr f32 START = 100, TOLERANCE = 0.02f;
    const Coord3f & outwards = OUTWARDS[side];
    const Coord3f base = ZUp(outwards.x ? 0 : along, outwards.x ? along : 0, height);
    f32 distance = START;
    for (f32 step = START; step > TOLERANCE && distance > -START; distance -= step)
        step = m_walls.Distance(base + outwards * distance);
    return base + outwards * distance;
}

void House::AddWindows(const HouseWindows & windows) {
    for (const f32 position : windows.positions) {
        Window window = {FindWall(windows.side, position, windows.height),
                         windows.side,
                         m_style.isSouthern ? 9.0f : 10.0f,
                         m_style.isSouthern ? 13.0f : 11.5f,
                         windows.kind,
                         Hash(static_cast<u32>(m_windows.size()), m_style.file, 12)};
        if (windows.kind == HouseWindows::BALCONY_DOOR) window.halfWidth = 9, window.halfHeight = 23;
        if (windows.kind == HouseWindows::ROUND) window.halfWidth = window.halfHeight = 11;
        m_windows.push_back(window);
    }
    if (!m_style.isSouthern) return;
    constexpr f32 RECESS = 3.4f;
    for (usize i = m_windows.size() - windows.positions.size(); i < m_windows.size(); ++i) {
        const Window & window = m_windows[i];
        if (window.kind == HouseWindows::ROUND) continue;
        const Coord3f right = window.Right(), out = window.Outwards();
        m_solid.Subtract(
            SdfBox(window.centre,
                   {std::fabs(right.x) * window.halfWidth + std::fabs(out.x) * RECESS,
                    std::fabs(right.y) * window.halfWidth + std::fabs(out.y) * RECESS, window.halfHeight},
                   0.2f));
    }
}

void House::AddDoor() {
    const f32 wallY = FindWall(HOUSE_FRONT, m_style.doorX, DOOR_HEIGHT / 2).y;
    Add(SdfBox(ZUp(m_style.doorX, wallY + 1, DOOR_HEIGHT / 2),
               {DOOR_HALF_WIDTH + 4, 2, DOOR_HEIGHT / 2 + 4.5f}, 0.5f),
        TRIM);
    m_solid.Subtract(SdfBox(ZUp(m_style.doorX, wallY, DOOR_HEIGHT / 2),
                            {DOOR_HALF_WIDTH, DOOR_RECESS, DOOR_HEIGHT / 2}, 0.3f));
    Add(SdfBox(ZUp(m_style.doorX, wallY + 9, -2.5f), {DOOR_HALF_WIDTH + 5, 9, 6}, 0.5f), TRIM);
    m_trims.AddPanel(ZUp(m_style.doorX + DOOR_HALF_WIDTH, wallY - DOOR_RECESS + 0.5f, DOOR_HEIGHT),
                     ZUp(m_style.doorX - DOOR_HALF_WIDTH, wallY - DOOR_RECESS + 0.5f, DOOR_HEIGHT),
                     ZUp(m_style.doorX + DOOR_HALF_WIDTH, wallY - DOOR_RECESS + 0.5f, 0), m_style.door);
}

void House::AddBalcony(const HouseBalcony & balcony) {
    constexpr f32 HALF_THICKNESS = 2, RAIL_HEIGHT = 25;
    const f32 centreX = (balcony.left + balcony.right) / 2, halfWidth = (balcony.right - balcony.left) / 2,
              wallY = FindWall(HOUSE_FRONT, centreX, balcony.height + 2).y, frontY = wallY + balcony.depth;
    Add(SdfBox(ZUp(centreX, (wallY + frontY) / 2 - 1, balcony.height - HALF_THICKNESS),
               {halfWidth, balcony.depth / 2 + 1, HALF_THICKNESS}, 0.4f),
        TRIM);
    for (const f32 x : {balcony.left + 7, balcony.right - 7})  // its supports
        m_trims.AddBox(ZUp(x, wallY + 0.35f * balcony.depth, balcony.height - 2 * HALF_THICKNESS - 2),
                       VEC_FRONT, 2.5f, 2, 0.35f * balcony.depth,
                       m_style.isSouthern ? TRIM_SANDSTONE : TRIM_WOOD_DARK);
    const f32 railTop = balcony.height + RAIL_HEIGHT, railY = frontY - 1;
    const auto addRail = [&](const Coord2f & from, const Coord2f & to) {
        m_trims.AddPanel(ZUp(from.x, from.y, railTop), ZUp(to.x, to.y, railTop),
                         ZUp(from.x, from.y, balcony.height), balcony.rail);
    };
    addRail({balcony.right, railY}, {balcony.left, railY});
    addRail({balcony.right, wallY}, {balcony.right, railY}),
        addRail({balcony.left, railY}, {balcony.left, wallY});
}

void House::AddStair(const HouseStair & stair) {
    constexpr u32 STEPS = 9;
    const f32 run = (stair.front - stair.back) * 0.78f / STEPS;  // the rest is a landing
    for (u32 i = 0; i < STEPS; ++i) {
        const f32 top = stair.height * static_cast<f32>(i + 1) / STEPS,
                  front = stair.front - run * static_cast<f32>(i);
        Add(SdfBox(ZUp((stair.left + stair.right) / 2, (front + stair.back) / 2, top / 2 - 6),
                   {(stair.right - stair.left) / 2, (front - stair.back) / 2, top / 2 + 6}, 0.4f),
            TRIM);
    }
}

// --- trims

bool House::HasShutters(const Window & window) const {
    return m_style.shutters != TRIM_PART_COUNT && window.kind != HouseWindows::ROUND;
}

TrimPart House::GetPane(const Window & window) const {
    constexpr f32 LIT_FRACTION = 0.25f;  // in the north; lamps would look odd in the southern sun
    const f32 random = window.Random(0);
    if (window.kind == HouseWindows::BALCONY_DOOR)
        return m_style.isSouthern ? TRIM_BALCONY_DOOR : TRIM_DOOR_OAK;
    if (window.kind == HouseWindows::ROUND) return TRIM_ROUND_WINDOW;
    if (m_style.isSouthern) return random < 0.5f ? TRIM_WINDOW_WHITE : TRIM_WINDOW_CURTAIN;
    return random < LIT_FRACTION ? TRIM_WINDOW_LIT : TRIM_WINDOW_DARK;
}

void House::AddWindowTrims(const Window & window) {
    constexpr f32 OFFSET = 0.5f;  // from the wall
    const Coord3f right = window.Right(), out = window.Outwards();
    const auto addPanel = [&](f32 left, f32 leftOffset, f32 end, f32 endOffset, TrimPart part) {
        const Coord3f from = window.centre + right * left + out * leftOffset,
                      to = window.centre + right * end + out * endOffset, up = VEC_UP * window.halfHeight;
        m_trims.AddPanel(from + up, to + up, from - up, part);
    };
    const f32 paneOffset = m_style.isSouthern && window.kind != HouseWindows::ROUND ? -2.9f : OFFSET;
    addPanel(-window.halfWidth, paneOffset, window.halfWidth, paneOffset, GetPane(window));
    if (window.kind == HouseWindows::ROUND) return;
    const TrimPart frame = m_style.isSouthern ? TRIM_SANDSTONE : TRIM_WOOD_DARK;
    constexpr f32 SILL_HALF_DEPTH = 1.6f;
    if (window.kind == HouseWindows::WINDOW)
        m_trims.AddBox(window.centre - VEC_UP * (window.halfHeight + 1.3f) + out * SILL_HALF_DEPTH, out,
                       window.halfWidth + 3, 1.3f, SILL_HALF_DEPTH, frame);
    if (!m_style.isSouthern)
        m_trims.AddBox(window.centre + VEC_UP * (window.halfHeight + 1) + out * 1.2f, out,
                       window.halfWidth + 2.5f, 1.6f, 1.2f, frame);
    if (HasShutters(window)) {
        // Some are closed. Open ones stand off the wall at different angles.
        constexpr f32 MAX_OFFSET = 3;
        for (const f32 side : {1.0f, -1.0f}) {
            const f32 hinge = side * window.halfWidth;
            const bool isClosed = window.IsShutterClosed(side);
            const f32 end = isClosed ? 0 : hinge + side * window.halfWidth * 0.96f, hingeOffset = 2 * OFFSET,
                      endOffset = hingeOffset + (isClosed ? 0 : MAX_OFFSET * window.Random(side > 0 ? 3 : 4));
            if (hinge < end)
                addPanel(hinge, hingeOffset, end, endOffset, m_style.shutters);
            else
                addPanel(end, endOffset, hinge, hingeOffset, m_style.shutters);
        }
    }
    if (window.kind == HouseWindows::FLOWERS) {
        constexpr f32 BOX_OFFSET = 6.5f, HEIGHT = 17;
        const f32 halfWidth = window.halfWidth + 5;
        const Coord3f top = window.centre - VEC_UP * (window.halfHeight - 10) + out * (BOX_OFFSET + 1);
        m_trims.AddPanel(top - right * halfWidth, top + right * halfWidth,
                         top - right * halfWidth - VEC_UP * HEIGHT - out * 2, TRIM_FLOWER_BOX);
        m_trims.AddBox(window.centre - VEC_UP * (window.halfHeight + 3) + out * (BOX_OFFSET / 2), out,
                       halfWidth - 2.6f, 3, BOX_OFFSET / 2 - 1, TRIM_WOOD_LIGHT);
    }
}

void House::AddPanel(const HousePanel & panel) {
    const Coord3f out = OUTWARDS[panel.side], right = {-out.y, out.x, 0};
    const Coord3f wall = FindWall(panel.side, panel.position, panel.bottom + panel.height / 2),
                  base = wall + VEC_UP * (-panel.height / 2);
    const auto add = [&](f32 left, f32 width, f32 bottom, f32 height, f32 topOffset, f32 bottomOffset) {
        const Coord3f low = base + right * left + VEC_UP * bottom + out * bottomOffset,
                      high = base + right * left + VEC_UP * (bottom + height) + out * topOffset;
        m_trims.AddPanel(high, high + right * width, low, panel.part);
    };
    const f32 halfWidth = panel.width / 2;
    switch (panel.part) {
    case TRIM_IVY:
    case TRIM_BLOSSOMS:
    case TRIM_CREEPER: {
        // Two layers. Upper panels cover the ends of lower ones.
        const f32 offset = 1.2f + 0.02f * panel.bottom;
        add(-halfWidth, panel.width, 0, panel.height, offset, offset);
        add(-halfWidth * 0.8f, panel.width * 0.9f, panel.height * 0.12f, panel.height * 0.8f, offset + 2.4f,
            offset + 1.2f);
        break;
    }
    case TRIM_AWNING_RED:
    case TRIM_AWNING_BLUE: {  // slopes away from the wall
        constexpr f32 DEPTH = 24;
        add(-halfWidth, panel.width, 0, panel.height, 0.5f, DEPTH);
        break;
    }
    case TRIM_SIGN_ANCHOR:
    case TRIM_SIGN_FISH:
    case TRIM_SIGN_JUG:
    case TRIM_SIGN_KEY: {  // hangs from an arm, at a right angle to the wall
        const Coord3f top = base + VEC_UP * panel.height + out * 5;
        m_trims.AddBox(top + VEC_UP * 2 + out * (halfWidth - 2), out, 0.8f, 0.8f, halfWidth + 3, TRIM_IRON);
        m_trims.AddPanel(top, top + out * panel.width, top - VEC_UP * panel.height, panel.part);
        break;
    }
    default: add(-halfWidth, panel.width, 0, panel.height, 3.5f, 3.5f);
    }
}

// --- colours

// Roofs and balconies shade the walls below them.
f32 House::LightBelowEaves(const SurfacePoint & point) const {
    if (point.normal.z < -0.5f) return 1;
    constexpr f32 STEP_FACTOR = 1.55f, MAX_DISTANCE = 46, SOFTNESS = 4.5f;
    const Coord3f direction = Normalize({point.normal.x * 0.62f, point.normal.y * 0.62f, -1});
    f32 light = 1;
    for (f32 distance = 2; distance < MAX_DISTANCE; distance *= STEP_FACTOR)
        light = std::min(
            light,
            Clamp(0.5f + SOFTNESS * m_solid.Distance(point.position + point.normal + direction * distance) /
                             (2 * distance)));
    return 0.46f + 0.54f * light;
}

// Sills, posts and braces. halfWidth: of the wall
f32 House::BeamMask(const SurfacePoint & point, const HouseBlock & block, f32 along, f32 halfWidth) const {
    constexpr f32 MAX_BAY = 27, BEAM_HALF_WIDTH = 2.3f;
    const f32 height = -point.position.z, bayCount = std::ceil(2 * halfWidth / MAX_BAY),
              bayWidth = (2 * halfWidth - 2 * BEAM_HALF_WIDTH) / bayCount,
              bay = (along + halfWidth - BEAM_HALF_WIDTH) / bayWidth,
              postDistance = std::fabs(std::remainder(bay, 1.0f)) * bayWidth;
    f32 beam = EdgeMask(postDistance, BEAM_HALF_WIDTH);
    if (height > block.top) {  // the gable
        const RoofShape shape = GetRoofShape(block, m_style);
        beam = std::max({beam, EdgeMask(height - block.top - 1, 3),
                         EdgeMask(height - block.top - 0.52f * block.roofRise, 2.4f),
                         EdgeMask(shape.DistanceAboveSlope(point.position) + 3, 3)});
        return beam;
    }
    const f32 floors = std::max(1.0f, std::round((block.top - block.bottom) / FLOOR_HEIGHT)),
              floorHeight = (block.top - block.bottom) / floors,
              floorPosition = std::fmod(height - block.bottom, floorHeight);
    const f32 lowRail = floorHeight * 0.34f, fraction = floorPosition / floorHeight;
    beam = std::max({beam, EdgeMask(std::min(floorPosition, floorHeight - floorPosition) - 1, 2.8f),
                     EdgeMask(floorPosition - lowRail, 1.7f)});
    // Braces in the outer bays, and crosses below the rail in every other one.
    const f32 bayIndex = std::floor(bay), inBay = bay - bayIndex;
    if (bayIndex <= 0 || bayIndex >= bayCount - 1)
        return std::max(
            beam,
            EdgeMask((bayIndex <= 0 ? 1 - inBay - fraction : inBay - fraction) * bayWidth * 0.9f, 1.9f));
    if (floorPosition < lowRail && std::fmod(bayIndex, 2.0f) == 1) {
        const f32 up = floorPosition / lowRail;
        return std::max({beam, EdgeMask((inBay - up) * 14, 1.5f), EdgeMask((1 - inBay - up) * 14, 1.5f)});
    }
    return beam;
}

Color House::PlasterColor(const SurfacePoint & point, const Color & tint) const {
    const Coord3f & p = point.position;
    const f32 height = -p.z, seed = static_cast<f32>(m_style.file % 100);
    const Color plaster = {m_style.plaster.r * tint.r, m_style.plaster.g * tint.g,
                           m_style.plaster.b * tint.b};
    const f32 clouds = Noise(p * 0.035f + Coord3f{seed, 0, 0}),
              streaks = Noise({p.x * 0.35f, p.y * 0.35f, p.z * 0.025f});
    Color color = plaster * (SurfaceLight(point) *
                             (0.80f + 0.16f * clouds + 0.12f * streaks + 0.10f * Grain(p * 0.35f)));
    if (!m_style.isSouthern) return color;
    // Where it has come off, the stones show.
    const f32 damage = 0.86f * Noise(p * 0.03f + Coord3f{0, seed, 3}) + 0.14f * Noise(p * 0.17f) +
                       0.08f * SmoothStep(60, 8, height);
    color = color * (1 - 0.2f * SmoothBand(damage, 0.80f, 0.83f, 0.02f));
    return Mix(color, MasonryColor(point, m_style.stone * 0.95f, 12, RUBBLE_MASONRY),
               SmoothStep(0.825f, 0.84f, damage));
}

Color House::StoneColor(const SurfacePoint & point) const {
    constexpr f32 STONE_SIZE = 15;
    const Color stone = MasonryColor(point, m_style.stone, STONE_SIZE, m_style.masonry);
    const bool isDry = m_style.isSouthern || m_style.season == WINTER;
    return isDry ? stone : DampStoneColor(point, stone, -point.position.z);
}

Color House::WallColor(const SurfacePoint & point, const HouseBlock * block) const {
    constexpr f32 PLINTH_HEIGHT = 13;
    const f32 height = -point.position.z;
    if (!block) return StoneColor(point);  // arcades
    if (point.normal.z < -0.7f)            // a flat roof
        return FlatTileColor(
            {{point.position.x, 0, point.position.y}, point.normal, point.ambientOcclusion, 1},
            m_style.isSouthern ? Color{0.66f, 0.44f, 0.30f} : m_style.stone, point.position.x);
    const bool facesX = std::fabs(point.normal.x) > std::fabs(point.normal.y);
    const f32 centre = facesX ? (block->back + block->front) / 2 : (block->left + block->right) / 2,
              halfWidth = facesX ? (block->front - block->back) / 2 : (block->right - block->left) / 2,
              along = (facesX ? point.position.y : point.position.x) - centre;
    if (block->wall == WALL_STONE || (height < PLINTH_HEIGHT && block->wall == WALL_PLASTER))
        return StoneColor(point);
    if (block->wall == WALL_BOARDS) {
        constexpr f32 BOARD_WIDTH = 7.5f;
        const f32 board = along / BOARD_WIDTH + 40,
                  gap = std::fabs(std::remainder(board, 1.0f)) * BOARD_WIDTH;
        return WoodColor(point,
                         m_style.plaster *
                             (0.8f + 0.35f * HashFraction(static_cast<u32>(board + 0.5f), 1, 3)),
                         VEC_UP) *
               (0.5f + 0.5f * SmoothStep(3.7f, 3.1f, gap));
    }
    const Color plaster = PlasterColor(point, block->tint);
    if (block->wall == WALL_RENDER) return plaster * (height < 2 * PLINTH_HEIGHT ? 0.72f : 1.0f);
    if (block->wall == WALL_TIMBER)
        return Mix(plaster, WoodColor(point, BEAM, VEC_UP), BeamMask(point, *block, along, halfWidth));
    // big stones at the corners
    const f32 courseHeight = 11, course = std::floor(height / courseHeight),
              inCourse = height - course * courseHeight, stoneLength = std::fmod(course, 2.0f) ? 9.0f : 15.0f,
              fromCorner = halfWidth - std::fabs(along);
    if (m_style.isSouthern && fromCorner < stoneLength && height < block->top) {
        const f32 joint = std::min({inCourse, courseHeight - inCourse, stoneLength - fromCorner});
        return RockColor(point, m_style.stone *
                                    (0.98f + 0.2f * HashFraction(static_cast<u32>(course), along > 0, 8))) *
               (0.55f + 0.45f * SmoothStep(0.1f, 0.8f, joint));
    }
    return plaster;
}

Color House::RoofColor(const SurfacePoint & point, const HouseBlock & block) const {
    const bool isStraw = m_style.tiles == TILES_STRAW;
    if (m_style.season == WINTER && point.normal.z > -0.2f && point.normal.z < 0.3f &&
        GetRoofShape(block, m_style).DistanceAboveSlope(point.position) > 2.6f)
        return Color{0.72f, 0.75f, 0.77f} * SurfaceLight(point);
    if (point.normal.z > -0.2f && !isStraw)  // edges and eaves
        return WoodColor(point, m_style.isSouthern ? Color{0.50f, 0.36f, 0.24f} : BEAM * 1.2f, VEC_RIGHT);
    if (isStraw) return StrawColor(point, m_style.roof);
    const bool slopesAlongX = std::fabs(point.normal.x) > std::fabs(point.normal.y);
    const f32 along = slopesAlongX ? point.position.y : point.position.x,
              ridgeHeight = block.top + block.roofRise;
    constexpr f32 CAP_HALF_WIDTH = 3, CAP_LENGTH = 10;  // tiles that cover the edges between two slopes
    if (const f32 distance = DistanceFromRidge(block, point.position); distance < CAP_HALF_WIDTH) {
        const f32 joint = std::fabs(std::remainder(along, CAP_LENGTH));
        return m_style.roof *
               (SurfaceLight(point) * (1.15f - 0.12f * distance) *
                (0.9f + 0.25f * HashFraction(static_cast<u32>(along / CAP_LENGTH + 40.5f), 1, 2)) *
                (0.6f + 0.4f * SmoothStep(0.3f, 1.2f, joint)));
    }
    if (m_style.tiles != TILES_ROUND) return FlatTileColor(point, m_style.roof, along);
    const f32 steepness = std::max(std::sqrt(1 - point.normal.z * point.normal.z), 0.2f);
    return RoundTileColor(point, m_style.roof, along, (ridgeHeight + 20 + point.position.z) / steepness);
}

// What the trims show, for greater distances. Returns false outside of windows.
bool House::PaintWindow(const SurfacePoint & point, Color * color) const {
    for (const Window & window : m_windows) {
        const Coord3f offset = point.position - window.centre;
        if (MathDot3(point.normal, window.Outwards()) < 0.7f ||
            std::fabs(MathDot3(offset, window.Outwards())) > 5)
            continue;
        constexpr f32 FRAME = 3;
        const f32 x = MathDot3(offset, window.Right()), side = x > 0 ? 1 : -1,
                  across = std::fabs(x) / window.halfWidth, v = 0.5f + offset.z / (2 * window.halfHeight);
        if (v < 0 || v > 1) {
            if (std::fabs(x) > window.halfWidth + FRAME || std::fabs(offset.z) > window.halfHeight + FRAME)
                continue;
            *color =
                m_style.isSouthern ? RockColor(point, m_style.stone * 1.08f) : WoodColor(point, BEAM, VEC_UP);
            return true;
        }
        const bool isShutter = HasShutters(window) &&
                               (across > 1 ? !window.IsShutterClosed(side) : window.IsShutterClosed(side));
        if (across > (isShutter ? 2.0f : 1.0f)) continue;
        *color = isShutter ? TrimGetColor(m_style.shutters, across - std::floor(across), v)
                           : TrimGetColor(GetPane(window), 0.5f + 0.5f * side * across, v);
        if (color->a == 0) continue;
        return true;
    }
    return false;
}

Color House::ColorAt(const SurfacePoint & point) const {
    const SolidPart & part = *std::ranges::min_element(
        m_parts, {}, [&](const SolidPart & candidate) { return candidate.shape.distance(point.position); });
    if (part.material == ROOF) return RoofColor(point, *part.block) * (point.normal.z > 0.3f ? 0.6f : 1.0f);
    if (part.material == CHIMNEY) return MasonryColor(point, m_style.stone * 0.9f, 9);
    const f32 height = -point.position.z;
    if (height > 0 && height < DOOR_HEIGHT &&
        std::fabs(point.position.x - m_style.doorX) < DOOR_HALF_WIDTH - 0.3f && point.normal.y > 0.7f &&
        part.material == WALL && part.block && point.position.y < part.block->front - DOOR_RECESS + 1)
        return TrimGetColor(m_style.door, 0.5f - (point.position.x - m_style.doorX) / (2 * DOOR_HALF_WIDTH),
                            1 - height / DOOR_HEIGHT);
    const f32 light = LightBelowEaves(point);
    if (part.material == TRIM)
        return (m_style.isSouthern || height < 5 ? MasonryColor(point, m_style.stone * 1.08f, 24)
                                                 : WoodColor(point, BEAM * 1.2f, VEC_UP)) *
               light;
    Color color;
    return (PaintWindow(point, &color) ? color : WallColor(point, part.block)) * light;
}

Mesh House::MakeSolidMesh() const {
    constexpr f32 CELL_SIZE = 2.4f;
    constexpr u32 MAX_TRIANGLES = 900;
    constexpr MeshClipPlane OPEN_BOTTOM = {{0, 0, FOUNDATION_DEPTH - 2}, {0, 0, 1}};
    TriangleMesh triangles =
        TriangleMeshMake(m_solid, {{-97, -76, -m_height - 12}, {97, 92, 14}}, CELL_SIZE, {OPEN_BOTTOM});
    TriangleMeshSimplify(&triangles, MAX_TRIANGLES, [](const Coord3f &) { return 1.0f; });
    MeshParams params = {};
    params.model = &m_solid, params.width = params.height = 1024;
    params.painter = PaintInSeason(
        m_style.season, [this](const SurfacePoint & point) { return LayerColors{ColorAt(point)}; });
    params.isMirrored = false, params.creaseCosine = params.seamCosine = 0.95f;  // all faces are flat
    params.normalStep = 1, params.occlusionRange = 17;
    return MeshMake(triangles, params);
}

void House::Write(const Mesh & solidMesh) const {
    ModelFile model(m_style.file);
    m_trims.AddTo(&model);
    model.AddTexturedMesh(solidMesh, FINISH_PLAIN);
    // Characters keep a distance of half their width.
    constexpr f32 OBSTACLE_HALF_WIDTH = 92, OBSTACLE_HALF_DEPTH = 68, RADIUS = 112;
    model.AddObstacle({{-OBSTACLE_HALF_WIDTH, -OBSTACLE_HALF_DEPTH},
                       {OBSTACLE_HALF_WIDTH, -OBSTACLE_HALF_DEPTH},
                       {OBSTACLE_HALF_WIDTH, OBSTACLE_HALF_DEPTH},
                       {-OBSTACLE_HALF_WIDTH, OBSTACLE_HALF_DEPTH}});
    model.file.radii.Add({.key = 0, .radius = RADIUS});
    model.AddSilhouette(86, m_height);
    // Houses do not stop the camera: they fade out if they hide the player.
    for (const HouseBlock & block : m_style.blocks) {
        const RoofShape roof = GetRoofShape(block, m_style);
        const bool hasGables = block.roof == ROOF_ALONG || block.roof == ROOF_ACROSS;
        const f32 top = hasGables ? block.top : block.top + 0.5f * block.roofRise;
        model.AddCollisionBox(
            ZUp((block.left + block.right) / 2, (block.back + block.front) / 2, (block.bottom + top) / 2),
            {(block.right - block.left) / 2, (block.front - block.back) / 2, (top - block.bottom) / 2});
        if (hasGables)
            model.AddCollisionRoof(roof.centre, roof.down, roof.halfLength, roof.span, block.top,
                                   roof.ridgeHeight);
    }
    model.Write();
}

}  // namespace

void WriteHouses(const std::vector<HouseStyle> & styles) {
    std::vector<Mesh> meshes(styles.size());
    std::vector<std::function<void()>> jobs;
    for (usize i = 0; i < styles.size(); ++i)
        jobs.push_back([&, i] { meshes[i] = House(styles[i]).MakeSolidMesh(); });
    RunInParallel(jobs);
    for (usize i = 0; i < styles.size(); ++i) House(styles[i]).Write(meshes[i]);
}
