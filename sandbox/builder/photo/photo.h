// photo.h - pictures of the game's own models, taken while its content is made: a card shows whom one will be, and the way to
// a place what one will see there.
//
//     SoftwareRenderer photo({{0, -900, -200}, {0, 0, -80}, 50}, 512, 512);
//     photo.Add(RenderGetModel(PROP_HOUSE), MakeTransform({0, 0, 0}));
//     Picture picture = photo.Take(light);
//
// No device draws them: they are the same everywhere. A topic that takes some comes after those that made the models
// (topics.cmake). Space is the world's: z counts down.
#pragma once
#include "sandbox/builder/photo/photomodel.h"
#include <functional>

struct RenderCamera {
    Coord3f eye;
    Coord3f target;
    f32 fovDegrees = 40;  // that are seen from the upper edge to the lower one
    f32 aspectRatio = 0;     // how much wider than high the picture is shown; 0: its texels are square
    u32 raysPerSide = 2;      // rays a texel, along each side
};

struct RenderPointLight {
    Coord3f position;
    Color color;
    f32 range;
};
struct RenderEnvironment {
    Coord3f sunDirection;  // the way to it
    Color sunColor;
    Color ambient;
    Color rimLight = {0, 0, 0};    // from behind, along the edges of what stands there
    f32 shadowDistance = 100;  // around the camera's target
    std::vector<RenderPointLight> pointLights = {};
    Color fog = {};
    f32 fogStart = 1e9f, fogEnd = 2e9f;
    Color waterColor = {0, 0, 0, 0};                                      // at height 0; clear: there is none
    std::function<Color(const Coord3f & way)> skyColor = {};              // none: the picture is clear there
    std::function<Color(const Coord3f & at, f32 size)> groundColor = {};  // size: units that a ray stands for
};

class SoftwareRenderer {
public:
    SoftwareRenderer(const RenderCamera & camera, u32 width, u32 height);

    // How many texels it is high; 0: neither it nor its shadow is seen.
    f32 ProjectedHeight(const Coord3f & at, f32 radius) const;
    void Add(const RenderModel & model, const GrMatrix & place);
    // On its bones. The dress is needed until the picture is taken.
    void Add(const RenderModel & model, const std::vector<GrMatrix> & bones,
             const std::vector<RenderMaterial> & dress);
    void AddGround(RenderMesh && ground);

    Image Render(const RenderEnvironment & light);

private:
    struct Piece {
        const RenderMaterial * surface;  // null: the ground
        std::vector<RenderVertex> vertices;
        const std::vector<u32> * indices;
    };
    friend class RenderJob;

    RenderCamera m_camera;
    Coord2u m_dims;
    Coord3f m_right, m_up, m_ahead;
    Coord2f m_scale;  // texels that one unit has one unit away
    std::vector<Piece> m_pieces;
    RenderMesh m_ground;
};
