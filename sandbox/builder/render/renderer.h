// renderer.h - renders the game's own models to images while the content is built: for character cards, and for the
// view of a map that is shown while it loads.
//
//     SoftwareRenderer renderer({{0, -900, -200}, {0, 0, -80}, 50}, 512, 512);
//     renderer.Add(RenderGetModel(PROP_HOUSE), MakeTransform({0, 0, 0}));
//     Image image = renderer.Render(environment);
//
// Runs on the CPU, so that images are the same on all machines. A topic that renders models is built after the topics
// that write them (topics.cmake). Coordinates are the world's: z points down.
#pragma once
#include "sandbox/builder/render/rendermodel.h"
#include <functional>

struct RenderCamera {
    Coord3f eye;
    Coord3f target;
    f32 fovDegrees = 40;     // vertical field of view
    f32 aspectRatio = 0;     // width to height, as displayed; 0: texels are square
    u32 samplesPerSide = 2;  // supersampling: per texel, in each direction
};

struct RenderPointLight {
    Coord3f position;
    Color color;
    f32 range;
};
struct RenderEnvironment {
    Coord3f sunDirection;  // points to the sun
    Color sunColor;
    Color ambient;
    Color rimLight = {0, 0, 0};  // from behind, along silhouettes
    f32 shadowDistance = 100;    // around the camera's target
    std::vector<RenderPointLight> pointLights = {};
    Color fog = {};
    f32 fogStart = 1e9f, fogEnd = 2e9f;
    Color waterColor = {0, 0, 0, 0};                                // at height 0; alpha 0: no water
    std::function<f32(const Coord3f & position)> surfOpacity = {};  // in shallow water; null: no surf
    std::function<Color(const Coord3f & direction)> skyColor = {};  // by direction; null: transparent
    std::function<Color(const Coord3f & position, f32 size)> groundColor =
        {};  // size: units covered by a sample
};

class SoftwareRenderer {
public:
    SoftwareRenderer(const RenderCamera & camera, u32 width, u32 height);

    // Returns the projected height in texels; 0: neither the object nor its shadow is visible.
    f32 ProjectedHeight(const Coord3f & position, f32 radius) const;
    void Add(const RenderModel & model, const GrMatrix & transform);
    // For animated models. `materials` must stay valid until the image is rendered.
    void Add(const RenderModel & model, const std::vector<GrMatrix> & bones,
             const std::vector<RenderMaterial> & materials);
    void AddGround(RenderMesh && ground);

    Image Render(const RenderEnvironment & environment);

private:
    struct DrawCall {
        const RenderMaterial * material;  // null: the ground
        std::vector<RenderVertex> vertices;
        const std::vector<u32> * indices;
    };
    friend class RenderJob;

    RenderCamera m_camera;
    Coord2u m_dims;
    Coord3f m_right, m_up, m_forward;
    Coord2f m_scale;  // texels per unit at a distance of 1
    std::vector<DrawCall> m_drawCalls;
    RenderMesh m_ground;
};
