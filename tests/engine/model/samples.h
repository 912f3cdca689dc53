// samples.h - the model files that several tests use.
#pragma once
#include "figure.h"

constexpr u32 SEQ_WAVE = 0x100;
constexpr u32 FILE_FIGURE = 100, FILE_CHECKERS = 200;

// Bone positions are pivots in model coordinates, not offsets from the parent: the lower right arm
// turns about x 22, where its box begins. Up is negative z, so the head ends at -74.
// EverythingAtOnce refers to bones and materials by number, so the order of the calls here
// matters.
inline Figure WavingFigure() {  // a trunk, a head and two arms, with an idle and a waving sequence
    Figure figure;
    const u32 root = figure.Bone(MDL_NONE, {0, 0, -30});
    const u32 chest = figure.Bone(root, {0, 0, -48});
    const u32 head = figure.Bone(chest, {0, 0, -60});
    const u32 left = figure.Bone(chest, {-10, 0, -56}), right = figure.Bone(chest, {10, 0, -56});
    const u32 rightLow = figure.Bone(right, {22, 0, -56});
    // The figure only names its texture by file id. A test that draws it has to write
    // FILE_CHECKERS as well.
    figure.file.textures.Add(FILE_CHECKERS);
    const u32 skin = figure.Material(GR_TEXOP_LOAD, 0);
    figure.Box({-8, -5, -48}, {8, 5, -2}, root, root, skin);
    figure.Box({-10, -6, -60}, {10, 6, -46}, chest, chest, skin);
    figure.Box({-5, -5, -74}, {5, 6, -62}, head, head, skin);
    figure.Box({-34, -3, -59}, {-10, 3, -53}, left, left, skin);
    figure.Box({10, -3, -59}, {22, 3, -53}, right, right, skin);
    figure.Box({22, -3, -59}, {34, 3, -53}, rightLow, rightLow, skin);
    // This point lies at the outer end of the lower right arm, in the middle of the box's end
    // face, and so follows the waving hand.
    figure.file.attachPoints.Add({0x5F19EA9B, rightLow, {34, 0, -56}, {0, 0, -1}});
    // Key times stay within the length given for the sequence, 0 to 2 here and 0 to 1 for the
    // wave. First and last keys are equal, so a repeat does not jump.
    figure.Sequence(0, 2);
    figure.Track(MDL_TRACK_ROTATION, chest,
                 {{0, Turn({0, 0, 1}, -0.2f)}, {1, Turn({0, 0, 1}, 0.2f)}, {2, Turn({0, 0, 1}, -0.2f)}});
    figure.Sequence(SEQ_WAVE, 1);
    // Two equal keys hold the upper arm still at -0.9; the wave comes from the lower arm alone.
    figure.Track(MDL_TRACK_ROTATION, right, {{0, Turn({0, 1, 0}, -0.9f)}, {1, Turn({0, 1, 0}, -0.9f)}});
    figure.Track(MDL_TRACK_ROTATION, rightLow,
                 {{0, Turn({0, 1, 0}, -1.2f)}, {0.5f, Turn({0, 1, 0}, 0.2f)}, {1, Turn({0, 1, 0}, -1.2f)}});
    return figure;
}

// Adds a cloth of 7 by 9 vertices behind the figure. Grid numbers serve directly as vertex indices
// and the counts are taken from whole lists, so the figure must not have any cloth yet.
inline void AddCape(Figure * figure, u32 bone, u32 material) {
    static constexpr u32 COLUMNS = 7, ROWS = 9;
    TArray<MdlClothVertex> & vertices = figure->file.clothVertices;
    // The length is measured between the starting positions, so the cloth begins with every
    // constraint at rest.
    const auto join = [&](u32 a, u32 b) {
        const f32 length = std::sqrt(MathLengthSq3(vertices[a].position - vertices[b].position));
        figure->file.constraints.Add({a, b, length});
    };
    for (u32 i = 0; i < COLUMNS * ROWS; ++i) {
        // `u` runs across and `v` down, both from 0 to 1. Vertex 17 is column 3 of row 2, so u is
        // 0.5, v is 0.25 and the position is (0, -8.5, -47.5). The width grows from 20 at the top
        // to 28 at the hem.
        const f32 u = static_cast<f32>(i % COLUMNS) / (COLUMNS - 1),
                  v = static_cast<f32>(i / COLUMNS) / (ROWS - 1);
        vertices.Add({{(u - 0.5f) * (20 + 8 * v), -8 - 2 * v, -60 + 50 * v}, {u, v}, bone});
    }
    // A second loop is needed because the joins reach vertices of the next row, which must exist
    // before they are measured.
    for (u32 i = 0; i < COLUMNS * ROWS; ++i) {
        const bool hasRight = i % COLUMNS + 1 < COLUMNS, hasBelow = i / COLUMNS + 1 < ROWS;
        if (hasRight) join(i, i + 1);
        if (hasBelow) join(i, i + COLUMNS);
        if (!hasRight || !hasBelow) continue;
        join(i, i + COLUMNS + 1);
        // Two triangles fill each square, for the first one 0, 1, 7 and 1, 8, 7. They share the
        // edge 1 to 7, while the join above braces the other diagonal, 0 to 8. The largest index
        // is 62, well within 16 bits.
        for (const u32 corner : {i, i + 1, i + COLUMNS, i + 1, i + COLUMNS + 1, i + COLUMNS})
            figure->file.clothIndices.Add(static_cast<u16>(corner));
    }
    figure->file.cloths.Add({material, GR_CLOTH_TWO_SIDED | GR_CLOTH_UNIT_NORMALS, COLUMNS * ROWS, COLUMNS,
                             figure->file.clothIndices.Count(), figure->file.constraints.Count(), 1, 8, 1});
    // The plane lies between the back of the chest box at y -6 and the top row of the cape at y
    // -8, and faces away from the body.
    figure->file.colliders.Add({GR_CLOTH_PLANE, bone, {0, -7, 0}, {0, -1, 0}, 0});
}

// Extends the waving figure with at least one entry in many more lists of the file, so that one
// sample exercises them together.
inline Figure EverythingAtOnce() {
    Figure figure = WavingFigure();
    MdlFile & file = figure.file;
    const u32 dust = figure.Material(GR_TEXOP_ADD_BY_ALPHA, 0);
    AddCape(&figure, 1, 0);
    figure.Event(1, 0.45f);
    figure.Track(MDL_TRACK_ALPHA, 0, {{0, {{1}}}, {0.5f, {{0.2f}}}});
    figure.Track(MDL_TRACK_SWITCH, 3, {{0, {{0}}}, {0.5f, {{1}}}});
    figure.Track(MDL_TRACK_SCALE, 2, {{0, {{1}}}, {0.5f, {{1.5f}}}});
    file.sounds.Add({5, 6});
    // The values are matched to fields by position alone, so a field inserted into MdlCloud would
    // shift all values after it.
    MdlCloud cloud = {dust, MDL_NONE, 5, {}, {0, 0, -40}, 0.2f, {0.5f, 1}, GR_CLOUD_QUAD_GEOMETRY, 1, 1,
                      1,    1,        2, 2,  0,           4,    10};
    file.clouds.Add(cloud);
    file.emitters.Add({1, {}, 3, {GR_CLOUD_SHAPE_MODEL, 0.01f, {0, 1}, {}, {0, 0}, {0, 0}, {0, 4}, {1, 1}}});
    file.colors.Add({0, 0xFFFFC040});
    file.scales.Add({0, 2});
    file.obstacles.Add({{{0, 0, -1}, 0}, GR_CLOUD_OBSTACLE_BOUNCE, 0.5f});
    const MdlLightningEndpoint end = {MDL_NONE, {GR_LIGHTNING_EP_BALL, {0, 1}, {}}};
    file.lightnings.Add({dust, MDL_NONE, {0, {0.1f, 0.2f}, 20, 6, 0, 40, 1, 0.1f, 0}, 0.03f, end, end, 0});
    file.trails.Add({dust, 3, 1, {}, {0, 9, 0}, 0.3f, 0.01f, 1, 0, ~0u});
    file.floors.Add({1});
    file.triangles.Add({{{0, 0, 0}, {9, 0, 0}, {0, 9, 0}}});
    file.outline.Add({1, MDL_OUTLINE_LOOP_END, 0, 0, {1, 2, 3}});
    file.radii.Add({0, 12});
    file.shapes.Add({MDL_SHAPE_TRUNK, 4, 50});
    file.solids.Add({MDL_SOLID_WALL, 1});
    file.planes.Add({{0, 0, 1}, 5});
    return figure;
}
