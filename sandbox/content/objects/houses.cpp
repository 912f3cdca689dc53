// Houses of all towns.
#include "sandbox/builder/model/materials.h"
#include "sandbox/builder/model/modelfile.h"
#include "sandbox/content/objects/files.h"
#include "sandbox/content/objects/objects.h"
#include <algorithm>

namespace {

Color RoofTileColor(const SurfacePoint & point, const Color & color,
                    f32 horizontalPosition) {  // overlapping rows
    const f32 rowPosition = (-point.position.z + 400) / 4.6f, row = std::floor(rowPosition),
              rowFraction = rowPosition - row,
              column = horizontalPosition / 6.5f + 0.5f * std::fmod(row, 2.0f);
    const f32 jointDistance = std::min(column - std::floor(column), std::floor(column) + 1 - column) * 6.5f;
    const f32 shade =
        HashFraction(static_cast<u32>(row), static_cast<u32>(static_cast<i32>(std::floor(column))), 4);
    return color * (SurfaceLight(point) * (0.66f + 0.5f * shade) *
                    (0.55f + 0.45f * SmoothStep(0.05f, 0.3f, rowFraction)) *
                    (0.72f + 0.28f * SmoothStep(0.2f, 0.8f, jointDistance)) *
                    (0.85f + 0.3f * Grain(point.position * 0.2f)));
}

Color ThatchColor(const SurfacePoint & point, const Color & color) {  // layers with ragged edges
    const f32 stalk = Noise({point.position.x * 1.2f, point.position.y * 0.1f, point.position.z * 0.1f}),
              layerPosition = (-point.position.z + 400 + 4 * stalk) / 17,
              rowFraction = layerPosition - std::floor(layerPosition);
    return color * (SurfaceLight(point) * (0.55f + 0.75f * stalk) *
                    (0.7f + 0.3f * SmoothStep(0, 0.25f, rowFraction)));
}

f32 EdgeMask(f32 value, f32 halfWidth) {
    return SmoothStep(halfWidth + 0.35f, halfWidth - 0.35f, std::fabs(value));
}

// A ground floor of stone, upper floors of timber and plaster that project, and a steep roof along x.
enum OpeningLayer {
    BASE_LAYER,
    GLOW_LAYER
};

class House {
public:
    struct Style {
        PropFile file;
        Color plaster, tiles;
        u32 floors;   // above the ground floor
        f32 side;     // of the door: 1 or -1. The chimney is on the opposite side
        Color paint;  // of the door and the shutters
        Color stone = STONE;
        enum : u8 {
            BEAMS,
            PLASTER,
            BOARDS
        } wall = BEAMS;
        bool hasStraw = false;  // instead of tiles
        bool hasShutters = false;
        Season season = SUMMER;
    };
    explicit House(const Style & style);
    void Write() const;

private:
    static constexpr f32 HALF_WIDTH = 78, HALF_DEPTH = 54, GROUND_FLOOR_HEIGHT = 88, FLOOR_HEIGHT = 62,
                         DOOR_HEIGHT = 79, DOOR_HALF_WIDTH = 17;  // people are up to 73 high
    static constexpr f32 DOOR_RECESS = 6, WINDOW_FRAME = 2.5f;

    struct Window {
        Coord3f centre;    // on the wall
        Coord3f outwards;  // horizontal
        f32 halfWidth;     // of the panes
        bool isLit;

        f32 HalfHeight() const { return halfWidth * 1.15f; }
        f32 ShutterHalfWidth() const { return halfWidth * 0.5f; }
    };

    void AddWindow(const Coord3f & centre, const Coord3f & outwards, f32 halfWidth);
    SdfModel Build() const;
    Mesh BuildOpenings() const;
    static Color WindowTexel(f32 u, f32 v, bool isLit, bool isGlow);
    Color DoorTexel(f32 u, f32 v) const;
    Image PaintOpenings(OpeningLayer layer) const;
    Color ColorAt(const SurfacePoint & point) const;
    Color GroundFloorColor(const SurfacePoint & point) const;
    Color UpperFloorColor(const SurfacePoint & point, f32 facadeX, bool isFront) const;

    const Style m_style;
    const f32 m_eavesHeight, m_ridgeHeight, m_doorX, m_chimneyX;
    std::vector<Window> m_windows;
};

House::House(const Style & style)
    : m_style(style), m_eavesHeight(GROUND_FLOOR_HEIGHT + FLOOR_HEIGHT * static_cast<f32>(style.floors)),
      m_ridgeHeight(m_eavesHeight + 76), m_doorX(style.side * 26), m_chimneyX(style.side * -44) {
    constexpr f32 GROUND_FLOOR_WINDOW = 12, UPPER_WINDOW = 9, PROJECTION = 5, GABLE_PROJECTION = 3;
    for (const f32 side : {1.0f, -1.0f}) {
        const Coord3f front = VEC_FRONT * side, right = VEC_RIGHT * side;
        AddWindow(ZUp(side > 0 ? style.side * -34 : 0, side * HALF_DEPTH, 50), front, GROUND_FLOOR_WINDOW);
        AddWindow(ZUp(side * HALF_WIDTH, 0, 50), right, GROUND_FLOOR_WINDOW);
        for (f32 floor = GROUND_FLOOR_HEIGHT; floor < m_eavesHeight; floor += FLOOR_HEIGHT) {
            const f32 height = floor + FLOOR_HEIGHT / 2 + 1;
            for (const f32 x : {-30.0f, 30.0f})
                AddWindow(ZUp(x, side * (HALF_DEPTH + PROJECTION), height), front, UPPER_WINDOW);
            AddWindow(ZUp(side * (HALF_WIDTH + PROJECTION), 0, height), right, UPPER_WINDOW);
        }
        AddWindow(ZUp(side * (HALF_WIDTH + GABLE_PROJECTION), 0, m_eavesHeight + 16), right, UPPER_WINDOW);
    }
}

void House::AddWindow(const Coord3f & centre, const Coord3f & outwards, f32 halfWidth) {
    constexpr f32 LIT_FRACTION = 0.25f;  // in the north; lamps would look odd in the southern sun
    const bool isLit = !m_style.hasShutters &&
                       HashFraction(static_cast<u32>(m_windows.size()), m_style.file, 12) < LIT_FRACTION;
    m_windows.push_back({centre, outwards, halfWidth, isLit});
}

SdfModel House::Build() const {
    const f32 pitch = std::atan2(m_ridgeHeight - m_eavesHeight + 6, HALF_DEPTH + 12.0f),
              gableHeight = m_eavesHeight + 38;
    SdfModel house;
    house.Add(SdfBox(ZUp(0, 0, GROUND_FLOOR_HEIGHT / 2 - 6),
                     {HALF_WIDTH, HALF_DEPTH, GROUND_FLOOR_HEIGHT / 2 + 6}, 0.5f));
    house.Add(SdfBox(ZUp(0, 0, (GROUND_FLOOR_HEIGHT + m_eavesHeight) / 2),
                     {HALF_WIDTH + 5, HALF_DEPTH + 5, (m_eavesHeight - GROUND_FLOOR_HEIGHT) / 2}, 0.5f));
    SdfModel gable;  // the space below the roof
    gable.Add(SdfBox(ZUp(0, 0, gableHeight), {HALF_WIDTH + 3, HALF_DEPTH + 4, 44}, 0.5f));
    for (const f32 side : {1.0f, -1.0f})
        gable.Intersect(
            SdfPlane(ZUp(0, 0, m_ridgeHeight - 4), {0, side * std::sin(pitch), -std::cos(pitch)}));
    house.Add({[gable](const Coord3f & p) { return gable.Distance(p); }, ZUp(0, 0, gableHeight), 110});
    for (const f32 side : {1.0f, -1.0f}) {  // roof
        const f32 length = std::hypot(HALF_DEPTH + 16.0f, m_ridgeHeight - m_eavesHeight + 8.0f) / 2;
        house.Add(SdfBox(ZUp(0, side * (HALF_DEPTH + 13) / 2, (m_ridgeHeight + m_eavesHeight - 5) / 2),
                         {HALF_WIDTH + 13, length, 2.6f}, 0.4f, {side * pitch, 0, 0}));
    }
    house.Add(SdfBox(ZUp(m_chimneyX, -20, m_eavesHeight + 64), {9, 9, 34}, 0.5f));
    house.Subtract(SdfBox(ZUp(m_chimneyX, -20, m_eavesHeight + 102), {5.5f, 5.5f, 8}, 0.3f));
    house.Add(SdfBox(ZUp(m_doorX, HALF_DEPTH + 1, DOOR_HEIGHT / 2),
                     {DOOR_HALF_WIDTH + 3.5f, 2, DOOR_HEIGHT / 2 + 4}, 0.5f));  // door frame
    house.Subtract(SdfBox(ZUp(m_doorX, HALF_DEPTH, DOOR_HEIGHT / 2),
                          {DOOR_HALF_WIDTH, DOOR_RECESS, DOOR_HEIGHT / 2}, 0.3f));
    house.Add(SdfBox(ZUp(m_doorX, HALF_DEPTH + 9, -2.5f), {DOOR_HALF_WIDTH + 5, 9, 6}, 0.5f));
    return house;
}

// The texture of BuildOpenings has a door on the left, and a dark and a lit window on the right. Shutters show the
// door's planks between its hinges and its ring.
struct TexturePart {
    f32 left, top, right, bottom;
};
constexpr TexturePart DOOR_PART = {0, 0, 0.5f, 1}, DARK_WINDOW_PART = {0.5f, 0, 1, 0.5f},
                      LIT_WINDOW_PART = {0.5f, 0.5f, 1, 1}, SHUTTER_PART = {0.02f, 0.28f, 0.3f, 0.72f},
                      SILL_PART = {0.52f, 0.47f, 0.98f, 0.5f};

// x, height: from the centre, in units. Each pane reflects a slightly different part of the sky.
Color WindowPaneColor(f32 x, f32 height, f32 halfWidth, bool isLit) {
    const u32 pane = (x > 0) + 2 * (height > 0);
    const f32 up = 0.5f + height / (2.3f * halfWidth), tilt = HashFraction(pane, isLit, 14) - 0.5f;
    if (isLit) {
        const f32 distance = std::hypot(x, height + 0.2f * halfWidth) / halfWidth;
        return Mix(Color{0.52f, 0.38f, 0.21f}, {0.30f, 0.20f, 0.11f},
                   SmoothStep(0.1f, 1.3f, distance + 0.2f * tilt));
    }
    const f32 reflection =
        SmoothStep(0.1f, 0.12f, std::fabs(up - 0.55f + 0.35f * x / halfWidth + 0.2f * tilt));
    return Mix(Color{0.30f, 0.35f, 0.40f}, {0.12f, 0.14f, 0.17f}, Clamp(1.1f - up + 0.5f * tilt)) *
           (1.25f - 0.25f * reflection);
}

// u, v: 0 to 1 across the window with its frame
Color House::WindowTexel(f32 u, f32 v, bool isLit, bool isGlow) {
    constexpr f32 PANES_HALF_WIDTH = 10, BAR = 0.75f;  // of an average window
    const f32 x = (2 * u - 1) * (PANES_HALF_WIDTH + WINDOW_FRAME),
              height = (1 - 2 * v) * (PANES_HALF_WIDTH * 1.15f + WINDOW_FRAME);
    const f32 frameDistance =
                  std::max(std::fabs(x) - PANES_HALF_WIDTH, std::fabs(height) - PANES_HALF_WIDTH * 1.15f),
              barDistance = std::min(std::fabs(x), std::fabs(height)) - BAR;
    const Color pane = WindowPaneColor(x, height, PANES_HALF_WIDTH, isLit);
    if (isGlow) return frameDistance < 0 && barDistance > 0 && isLit ? pane * 0.6f : Color{0, 0, 0};
    const f32 grain = Noise(Coord3f{x * (std::fabs(x) > PANES_HALF_WIDTH ? 4 : 0.4f),
                                    height * (std::fabs(x) > PANES_HALF_WIDTH ? 0.4f : 4), 3});
    const Color wood = BEAM * (0.95f + 0.5f * grain);
    if (frameDistance > 0)  // the outer edges are bevelled
        return wood * (frameDistance > WINDOW_FRAME - 0.5f ? 0.65f : height > 0 ? 1.0f : 1.2f);
    if (barDistance < 0) return wood * 0.9f;
    // The frame casts a shadow on the panes.
    const f32 shadow =
        SmoothStep(0, 3.5f, PANES_HALF_WIDTH * 1.15f - height) * SmoothStep(0, 1.5f, x + PANES_HALF_WIDTH);
    return pane * (0.45f + 0.55f * shadow * SmoothStep(0, 0.6f, barDistance));
}

Color House::DoorTexel(f32 u, f32 v) const {
    constexpr Color IRON = {0.17f, 0.17f, 0.18f};
    constexpr f32 PLANK_WIDTH = 2 * DOOR_HALF_WIDTH / 6;
    const f32 x = (2 * u - 1) * DOOR_HALF_WIDTH, height = (1 - v) * DOOR_HEIGHT,
              plank = (x + DOOR_HALF_WIDTH) / PLANK_WIDTH,
              gap = std::fabs(std::remainder(plank, 1.0f)) * PLANK_WIDTH;
    const f32 grain = Noise(Coord3f{x * 3.2f, height * 0.12f, 0}) * 0.6f +
                      Noise(Coord3f{x * 7, height * 0.3f, 5}) * 0.4f,
              wear = SmoothStep(22, 0, height) * Noise(Coord3f{x * 0.5f, height * 0.3f, 9});
    Color color =
        Mix(m_style.paint, Color{0.42f, 0.36f, 0.29f}, 0.6f * wear) *
        ((0.66f + 0.45f * grain) * (0.88f + 0.24f * HashFraction(static_cast<u32>(plank), m_style.file, 15)) *
         (0.35f + 0.65f * SmoothStep(0.1f, 0.75f, gap)));
    // Two hinges that taper, with nails, and a ring.
    for (const f32 hingeHeight : {14.0f, DOOR_HEIGHT - 13}) {
        const f32 along = x + DOOR_HALF_WIDTH, across = std::fabs(height - hingeHeight),
                  halfWidth = 1.9f - 0.035f * along;
        if (along > 27) continue;
        if (across < halfWidth)
            color = IRON * (std::hypot(std::remainder(along, 7.0f), across) < 0.7f
                                ? 2.2f
                                : 1.1f + 0.5f * (height - hingeHeight) / halfWidth);
        else if (height < hingeHeight)
            color = color * (0.55f + 0.45f * SmoothStep(0, 1.3f, across - halfWidth));
    }
    const f32 ring = std::fabs(std::hypot(x - 12.3f, height - 38) - 2.3f);
    if (ring < 0.55f || std::hypot(x - 12.3f, height - 40.6f) < 1.1f) color = IRON * 1.8f;
    // The lintel and the left jamb cast a shadow.
    return color * (0.5f + 0.5f * SmoothStep(0, 9, DOOR_HEIGHT - height)) *
           (0.75f + 0.25f * SmoothStep(0, 4, x + DOOR_HALF_WIDTH));
}

Image House::PaintOpenings(OpeningLayer layer) const {
    return ImagePaint(256, 256, [=, this](f32 u, f32 v) {
        if (u > 0.5f)
            return WindowTexel(2 * u - 1, v < 0.5f ? 2 * v : 2 * v - 1, v > 0.5f, layer == GLOW_LAYER);
        return layer == GLOW_LAYER ? Color{0, 0, 0} : DoorTexel(2 * u, v);
    });
}

// Windows and the door in detail, in front of those painted on the walls.
Mesh House::BuildOpenings() const {
    constexpr f32 OFFSET = 0.5f;  // from the wall
    Mesh mesh;
    // profile: distance from the wall and height of each row
    const auto addStrip = [&](const Coord3f & centre, const Coord3f & outwards, f32 halfWidth,
                              const std::vector<Coord2f> & profile, const TexturePart & part) {
        constexpr f32 BORDER = 1.0f / 256;  // keeps out the neighbouring part of the texture
        const Coord3f right = {-outwards.y, outwards.x, 0};
        Mesh strip = MeshGrid(1, static_cast<u32>(profile.size() - 1), [&](f32 u, f32 v) {
            const f32 row = v * static_cast<f32>(profile.size() - 1);
            const usize index = std::min(static_cast<usize>(row), profile.size() - 2);
            const f32 fraction = row - static_cast<f32>(index);
            return centre + right * ((2 * u - 1) * halfWidth) +
                   outwards * Mix(profile[index].x, profile[index + 1].x, fraction) +
                   VEC_UP * Mix(profile[index].y, profile[index + 1].y, fraction);
        });
        for (MeshVertex & vertex : strip.vertices)
            vertex.uv = {Mix(part.left + BORDER, part.right - BORDER, vertex.uv.x),
                         Mix(part.top + BORDER, part.bottom - BORDER, vertex.uv.y)};
        MeshAppend(&mesh, strip);
    };
    for (const Window & window : m_windows) {
        const f32 halfWidth = window.halfWidth + WINDOW_FRAME,
                  halfHeight = window.HalfHeight() + WINDOW_FRAME;
        addStrip(window.centre, window.outwards, halfWidth, {{OFFSET, halfHeight}, {OFFSET, -halfHeight}},
                 window.isLit ? LIT_WINDOW_PART : DARK_WINDOW_PART);
        constexpr f32 SILL_DEPTH = 4, SILL_HEIGHT = 3;
        addStrip(window.centre, window.outwards, halfWidth + 1.5f,
                 {{0, -halfHeight + 1},
                  {SILL_DEPTH, -halfHeight + 1},
                  {SILL_DEPTH, -halfHeight + 1 - SILL_HEIGHT}},
                 SILL_PART);
        if (!m_style.hasShutters) continue;
        const Coord3f right = {-window.outwards.y, window.outwards.x, 0};
        for (const f32 side : {1.0f, -1.0f})
            addStrip(window.centre + right * (side * (halfWidth + window.ShutterHalfWidth())),
                     window.outwards, window.ShutterHalfWidth(),
                     {{2 * OFFSET, halfHeight}, {2 * OFFSET, -halfHeight}}, SHUTTER_PART);
    }
    addStrip(ZUp(m_doorX, HALF_DEPTH - DOOR_RECESS, 0), VEC_FRONT, DOOR_HALF_WIDTH,
             {{OFFSET, DOOR_HEIGHT}, {OFFSET, 0}}, DOOR_PART);
    mesh.baseImage = PaintOpenings(BASE_LAYER), mesh.overlayImage = PaintOpenings(GLOW_LAYER);
    return mesh;
}

Color House::GroundFloorColor(const SurfacePoint & point) const {
    const f32 height = -point.position.z, doorDistance = std::fabs(point.position.x - m_doorX);
    if (point.position.y > HALF_DEPTH - DOOR_RECESS - 1 && doorDistance < DOOR_HALF_WIDTH + 4.5f &&
        height < DOOR_HEIGHT + 5 &&
        (doorDistance < DOOR_HALF_WIDTH + 0.2f || point.position.y > HALF_DEPTH)) {
        const bool isDoor = point.position.y < HALF_DEPTH - DOOR_RECESS + 1 && point.normal.y > 0.7f;
        return WoodColor(point, isDoor ? m_style.paint : BEAM * 1.2f, VEC_UP);
    }
    return MasonryColor(point, m_style.stone, 15);
}

// Sills, posts and braces, equal on all floors, and the gable above.
Color House::UpperFloorColor(const SurfacePoint & point, f32 facadeX, bool isFront) const {
    constexpr f32 POST_SPACING = 30, SILL = 2, MIDDLE_H = FLOOR_HEIGHT / 2;
    const bool isGable = -point.position.z >= m_eavesHeight;
    const f32 height = isGable
                           ? -point.position.z - m_eavesHeight
                           : std::fmod(-point.position.z - GROUND_FLOOR_HEIGHT + FLOOR_HEIGHT, FLOOR_HEIGHT);
    const f32 postPosition = (facadeX + (isFront ? POST_SPACING / 2 : 0)) / POST_SPACING,
              postDistance = (postPosition - std::floor(postPosition + 0.5f)) * POST_SPACING;
    const f32 braceDistance =
        std::fabs(std::fabs(facadeX) - (isFront ? 66 : 40) + (height - MIDDLE_H) * 0.5f);
    f32 beam = std::max(
        {EdgeMask(postDistance, 2.4f), EdgeMask(height - SILL, 3),
         isGable ? EdgeMask(height - 34, 2.4f)
                 : std::max(EdgeMask(height - FLOOR_HEIGHT + SILL, 3), EdgeMask(braceDistance, 2.1f))});
    if (m_style.wall != Style::BEAMS) beam = 0.6f * EdgeMask(height - SILL, 3);
    Color wall =
        m_style.plaster *
        (SurfaceLight(point) *
         (0.74f + 0.28f * Grain(point.position * 0.09f) + 0.12f * Noise(point.position * 0.8f)) *
         (0.82f + 0.18f * SmoothStep(GROUND_FLOOR_HEIGHT, GROUND_FLOOR_HEIGHT + 14, -point.position.z)));
    if (m_style.wall == Style::BOARDS) {
        constexpr f32 BOARD_WIDTH = 7.5f;
        const f32 board = facadeX / BOARD_WIDTH + 40,
                  gap = std::fabs(std::remainder(board, 1.0f)) * BOARD_WIDTH;
        wall =
            WoodColor(point,
                      m_style.plaster * (0.8f + 0.35f * HashFraction(static_cast<u32>(board + 0.5f), 1, 3)),
                      VEC_UP) *
            (0.5f + 0.5f * SmoothStep(3.7f, 3.1f, gap));
    }
    return Mix(wall, WoodColor(point, BEAM, VEC_UP), beam);
}

Color House::ColorAt(const SurfacePoint & point) const {
    const f32 height = -point.position.z;
    const bool isFront = std::fabs(point.normal.y) > std::fabs(point.normal.x);
    if (std::fabs(point.position.x - m_chimneyX) < 11 && std::fabs(point.position.y + 20) < 11 &&
        height > m_eavesHeight + 38)  // the chimney
        return MasonryColor(point, m_style.stone * 0.9f, 9);
    if (point.normal.z < -0.3f && height > m_eavesHeight - 12)  // the roof
        return m_style.hasStraw ? ThatchColor(point, m_style.tiles)
                                : RoofTileColor(point, m_style.tiles, point.position.x);
    const bool isRoofEdge =
        height > GROUND_FLOOR_HEIGHT &&
        (std::fabs(point.position.x) > HALF_WIDTH + 5.6f || std::fabs(point.position.y) > HALF_DEPTH + 5.6f);
    if (point.normal.z > 0.35f || isRoofEdge) return WoodColor(point, BEAM, VEC_RIGHT);
    for (const Window & window : m_windows) {
        const Coord3f offset = point.position - window.centre;
        if (MathDot3(point.normal, window.outwards) < 0.7f ||
            std::fabs(MathDot3(offset, window.outwards)) > 4)
            continue;
        const f32 x = offset.y * window.outwards.x - offset.x * window.outwards.y,
                  across = std::fabs(x) - window.halfWidth, up = std::fabs(offset.z) - window.HalfHeight();
        if (std::max(across, up) < 0) return WindowPaneColor(x, -offset.z, window.halfWidth, window.isLit);
        if (std::max(across, up) < WINDOW_FRAME) return WoodColor(point, BEAM, VEC_UP);
        if (m_style.hasShutters && up < WINDOW_FRAME && across < WINDOW_FRAME + 2 * window.ShutterHalfWidth())
            return WoodColor(point, m_style.paint, VEC_UP);
    }
    const f32 facadeX = isFront ? point.position.x : point.position.y;
    return height < GROUND_FLOOR_HEIGHT - 1 ? GroundFloorColor(point)
                                            : UpperFloorColor(point, facadeX, isFront);
}

void House::Write() const {
    ModelFile model(m_style.file);
    model.AddTexturedMesh(BuildOpenings(), FINISH_GLOWING, MDL_MESH_NEAR_ONLY);
    const Painter paint = PaintInSeason(
        m_style.season, [this](const SurfacePoint & point) { return LayerColors{ColorAt(point)}; });
    model.AddTexturedMesh(
        MeshMakeRigid(
            Build(), {{-97, -76, -m_ridgeHeight - 26}, {97, 76, 14}},
            {.cellSize = 3.4f, .maxTriangles = 900, .width = 1024, .height = 1024, .painter = paint}),
        FINISH_PLAIN);
    // Characters keep a distance of half their width.
    constexpr f32 CLEARANCE = 14, RADIUS = 112;
    model.AddObstacle({{-HALF_WIDTH - CLEARANCE, -HALF_DEPTH - CLEARANCE},
                       {HALF_WIDTH + CLEARANCE, -HALF_DEPTH - CLEARANCE},
                       {HALF_WIDTH + CLEARANCE, HALF_DEPTH + CLEARANCE},
                       {-HALF_WIDTH - CLEARANCE, HALF_DEPTH + CLEARANCE}});
    model.file.radii.Add({.key = 0, .radius = RADIUS});
    model.AddSilhouette(HALF_WIDTH + 8, m_ridgeHeight);
    // Houses do not stop the camera: they fade out if they hide the player.
    model.AddCollisionBox(ZUp(0, 0, m_eavesHeight / 2), {HALF_WIDTH + 5, HALF_DEPTH + 5, m_eavesHeight / 2});
    model.AddCollisionRoof({HALF_WIDTH + 12, HALF_DEPTH + 12}, m_eavesHeight - 6, m_ridgeHeight + 2);
    model.Write();
}

}  // namespace

void WriteHouseModels() {
    const House::Style houses[] = {{.file = PROP_HOUSE,
                                    .plaster = {0.72f, 0.66f, 0.54f},
                                    .tiles = {0.48f, 0.23f, 0.15f},
                                    .floors = 1,
                                    .side = -1,
                                    .paint = {0.40f, 0.25f, 0.15f}},
                                   {.file = PROP_HOUSE_OCHRE,
                                    .plaster = {0.62f, 0.48f, 0.31f},
                                    .tiles = {0.36f, 0.22f, 0.15f},
                                    .floors = 1,
                                    .side = 1,
                                    .paint = {0.24f, 0.33f, 0.27f}},
                                   {.file = PROP_HOUSE_GREY,
                                    .plaster = {0.66f, 0.64f, 0.58f},
                                    .tiles = {0.28f, 0.31f, 0.37f},
                                    .floors = 2,
                                    .side = 1,
                                    .paint = {0.44f, 0.19f, 0.14f}},
                                   {.file = PROP_HOUSE_GOLD,
                                    .plaster = {0.86f, 0.66f, 0.38f},
                                    .tiles = {0.62f, 0.32f, 0.18f},
                                    .floors = 1,
                                    .side = 1,
                                    .paint = {0.24f, 0.42f, 0.42f},
                                    .stone = SANDSTONE,
                                    .wall = House::Style::PLASTER,
                                    .hasShutters = true},
                                   {.file = PROP_HOUSE_WHITE,
                                    .plaster = {0.88f, 0.84f, 0.74f},
                                    .tiles = {0.66f, 0.37f, 0.20f},
                                    .floors = 2,
                                    .side = -1,
                                    .paint = {0.28f, 0.38f, 0.54f},
                                    .stone = SANDSTONE,
                                    .wall = House::Style::PLASTER,
                                    .hasShutters = true},
                                   {.file = PROP_HOUSE_LOW,
                                    .plaster = {0.50f, 0.42f, 0.31f},
                                    .tiles = {0.56f, 0.46f, 0.28f},
                                    .floors = 0,
                                    .side = 1,
                                    .paint = {0.36f, 0.27f, 0.19f},
                                    .wall = House::Style::PLASTER,
                                    .hasStraw = true},
                                   {.file = PROP_HOUSE_BOARDS,
                                    .plaster = {0.36f, 0.27f, 0.19f},
                                    .tiles = {0.36f, 0.33f, 0.30f},
                                    .floors = 2,
                                    .side = -1,
                                    .paint = {0.46f, 0.36f, 0.22f},
                                    .wall = House::Style::BOARDS}};
    for (const House::Style & style : houses) House(style).Write();
    House::Style snowyHouse = *std::ranges::find(houses, PROP_HOUSE_GREY, &House::Style::file);
    snowyHouse.file = PROP_HOUSE_SNOW, snowyHouse.season = WINTER;
    House(snowyHouse).Write();
}
