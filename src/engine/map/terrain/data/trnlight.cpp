/*
 * Turns the slopes around each vertex of a rectangle into a brightness byte, from 0 for dark to
 * 255 for full sun. TrnCalcVertexLight takes the sun's sine and cosine once, and CalcVertexLight
 * uses them per vertex. Heights one vertex outside the rectangle are read too, so a changed height
 * also affects the light of its neighbours.
 */
#include "engine/map/terrain/data/trndata.h"
#include <cmath>

static u8 CalcVertexLight(const TrnGrid<f32> & heights, u32 x, u32 y, f32 cosSun, f32 sinSun) {
    const Coord2u lastVertex = heights.Tiles();
    const f32 z = heights.At(x, y);
    // At the map's edge the vertex replaces its missing neighbour, which makes that slope 0.
    const f32 leftSlope = heights.At(x ? x - 1 : x, y) - z,
              rightSlope = z - heights.At(std::min(x + 1, lastVertex.x), y);
    const f32 upperSlope = heights.At(x, y ? y - 1 : y) - z,
              lowerSlope = z - heights.At(x, std::min(y + 1, lastVertex.y));

    // The mean normal of the four triangles around the vertex. It points down, like the sunlight.
    Coord3f normal = {};
    for (const f32 slopeX : {leftSlope, rightSlope}) {
        for (const f32 slopeY : {upperSlope, lowerSlope}) {
            const f32 scale =
                1 / std::sqrt(slopeX * slopeX + slopeY * slopeY + MAP_TILE_SIZE * MAP_TILE_SIZE);
            normal.x += slopeX * scale;
            normal.y += slopeY * scale;
            normal.z += MAP_TILE_SIZE * scale;
        }
    }
    const f32 cosine = (normal.x * cosSun + normal.z * sinSun) / std::sqrt(MathDot3(normal, normal));
    // The fourth power keeps moderate slopes bright: a cosine of 0.5 gives 255 * (1 - 0.0625),
    // rounded to 239.
    const f32 shade = 1 - std::clamp(cosine, 0.0f, 1.0f);
    return static_cast<u8>(MathRoundToUnsigned(255 * (1 - shade * shade * shade * shade)));
}

void TrnCalcVertexLight(const TrnGrid<f32> & heights, f32 sunAngle, const GrRectu & vertexRect,
                        TrnGrid<u8> * light) {
    const f32 cosSun = std::cos(sunAngle), sinSun = std::sin(sunAngle);
    for (u32 y = vertexRect.y0; y < vertexRect.y1; ++y)
        for (u32 x = vertexRect.x0; x < vertexRect.x1; ++x)
            light->At(x, y) = CalcVertexLight(heights, x, y, cosSun, sinSun);
}
