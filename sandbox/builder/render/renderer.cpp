/*
 * Draws models and ground into a picture on the CPU. The Add methods move vertices into world
 * space and queue draw calls; Render sorts these and hands them to a RenderJob. The job first
 * rasterizes a shadow map from the sun, then the nearest surface at each sample, and, where there
 * is water, a second view of the mirrored world. Only then are colours worked out, from stored
 * samples: lighting, water and fog. ComposeImage averages the samples of each texel. Heights run
 * downwards: z is positive below the water, which lies at 0.
 */
#include "sandbox/builder/render/renderer.h"
#include "engine/gr/math/grmatrix.h"
#include <algorithm>

// --- scene

SoftwareRenderer::SoftwareRenderer(const RenderCamera & camera, u32 width, u32 height)
    : m_camera(camera), m_dims{width, height} {
    // The view must not run parallel to VEC_UP, or the cross product is zero and there is no right
    // side.
    m_forward = Normalize(camera.target - camera.eye);
    m_right = Normalize(Cross(VEC_UP, m_forward));
    m_up = Cross(m_forward, m_right);
    // Texels per unit of sideways offset at distance 1. A height of 600 and 90 degrees give 600 /
    // (2 * 1) = 300, so a point 10 ahead and 1 up lands 30 texels above the middle.
    m_scale.y = static_cast<f32>(height) / (2 * std::tan(camera.fovDegrees * RADIANS_PER_DEGREE / 2));
    m_scale.x = m_scale.y;
    // Squeezes the field of a picture of another shape into this one. With 800 by 600 texels and a
    // ratio of 2, x is scaled by 800 / 1200, so twice as much is seen across as down.
    if (camera.aspectRatio > 0)
        m_scale.x *= static_cast<f32>(width) / (static_cast<f32>(height) * camera.aspectRatio);
}

// Tells how many texels high a sphere appears, or 0 if neither it nor its shadow can reach the
// view. With a radius of 50, 1000 ahead at a scale of 300, it is 2 * 50 * 300 / 1000 = 30.
f32 SoftwareRenderer::ProjectedHeight(const Coord3f & position, f32 radius) const {
    constexpr f32 MAX_SHADOW_LENGTH = 300;
    const Coord3f offset = position - m_camera.eye;
    const f32 distanceAhead = MathDot3(offset, m_forward), reach = radius + MAX_SHADOW_LENGTH;
    const f32 halfWidth = static_cast<f32>(m_dims.x) / 2 / m_scale.x,
              halfHeight = static_cast<f32>(m_dims.y) / 2 / m_scale.y;
    // The view widens by halfWidth for each unit ahead. The margin allows for reach sideways and
    // for as much reach in depth, where the view is wider.
    if (distanceAhead < -reach ||
        std::fabs(MathDot3(offset, m_right)) >
            std::max(distanceAhead, 0.0f) * halfWidth + reach * (1 + halfWidth) ||
        std::fabs(MathDot3(offset, m_up)) >
            std::max(distanceAhead, 0.0f) * halfHeight + reach * (1 + halfHeight))
        return 0;
    // At least 1, so that an object around or just behind the eye gets a large height and no
    // division by zero.
    return 2 * radius * m_scale.y / std::max(distanceAhead, 1.0f);
}

// Gives all bones the same matrix, so the model moves as a rigid whole, in its undyed materials.
void SoftwareRenderer::Add(const RenderModel & model, const GrMatrix & transform) {
    Add(model, std::vector<GrMatrix>(model.file.bones.Count(), transform), model.materials);
}

// The draw call copies the vertices but points to the materials and indices, so the model and the
// materials passed in must live until Render is done.
void SoftwareRenderer::Add(const RenderModel & model, const std::vector<GrMatrix> & bones,
                           const std::vector<RenderMaterial> & materials) {
    for (const RenderMesh & mesh : model.meshes) {
        if (!materials[mesh.material].isVisible) continue;
        std::vector<GrMatrix> groups;
        for (const MdlGroup & group : mesh.groups) {
            // A vertex belongs to a group, not to bones, and moves by the plain mean of the
            // group's bone matrices. If one bone moves by 0 and the other by 10, it moves by 5.
            GrMatrix mean = {};
            for (u32 i = 0; i < group.boneCount; ++i)
                for (u32 n = 0; n < 12; ++n)
                    mean.m[n / 4][n % 4] +=
                        bones[group.bones[i]].m[n / 4][n % 4] / static_cast<f32>(group.boneCount);
            groups.push_back(mean);
        }
        DrawCall drawCall = {&materials[mesh.material], mesh.vertices, &mesh.indices};
        for (RenderVertex & vertex : drawCall.vertices) {
            const GrMatrix & transform = groups[vertex.group];
            // Normals take the turn but not the shift, and are normalized again because a mean of
            // matrices or a scale changes their length.
            vertex.position = GrMatrixTransformPoint(transform, vertex.position),
            vertex.normal = Normalize(GrMatrixTransformVector(transform, vertex.normal));
        }
        m_drawCalls.push_back(std::move(drawCall));
    }
}

// The renderer takes the mesh over, since the draw call points to its indices; the move must
// therefore come first. Add one ground at most: another would replace the indices that the earlier
// call points to. The null material marks the ground.
void SoftwareRenderer::AddGround(RenderMesh && ground) {
    m_ground = std::move(ground);
    m_drawCalls.push_back({nullptr, m_ground.vertices, &m_ground.indices});
}

// --- rendering

namespace {

struct PixelSample {
    f32 depth = 0;                    // greater is nearer; 0: nothing is drawn here
    const RenderMaterial * material;  // null: the ground
    Coord3f normal;
    Color color;
    Color emissive;
};

struct Vertex {
    Coord3f position;  // in view space: right, up, forward
    // Stays in world space, unlike the position, so that shading can compare it with the sun's
    // direction directly.
    Coord3f normal;
    Coord3f uv;
};
Vertex Mix(const Vertex & a, const Vertex & b, f32 fraction) {
    return {Mix(a.position, b.position, fraction), Mix(a.normal, b.normal, fraction),
            Mix(a.uv, b.uv, fraction)};
}

// A camera for the three uses here: the picture, the sun's map and the reflection. It takes world
// points to view space and on to samples, and gives back the ray through a sample.
struct View {
    Coord3f eye, right, up, forward;
    Coord2u dims;
    Coord2f scale;
    bool isOrthographic = false;  // for the sun's shadow map
    bool isMirrored = false;      // renders the reflection in the water

    // The reflection is drawn by flipping the world at the water's plane, z = 0, and leaving the
    // camera where it is. Flipping twice gives the same point back, so this serves in both
    // directions.
    Coord3f Unmirror(const Coord3f & p) const { return isMirrored ? Coord3f{p.x, p.y, -p.z} : p; }
    Coord3f ToViewSpace(const Coord3f & p) const {
        const Coord3f offset = Unmirror(p) - eye;
        return {MathDot3(offset, right), MathDot3(offset, up), MathDot3(offset, forward)};
    }
    // Left unnormalized on purpose: multiplied by a sample's distance along forward, it leads from
    // the eye exactly to the surface. Rows run downwards, hence the minus for up.
    Coord3f ViewDirection(u32 x, u32 y) const {  // with a forward component of 1
        return forward + right * ((static_cast<f32>(x) + 0.5f - static_cast<f32>(dims.x) / 2) / scale.x) -
               up * ((static_cast<f32>(y) + 0.5f - static_cast<f32>(dims.y) / 2) / scale.y);
    }
    // In perspective the position must lie in front of the eye; ForEachTriangle sees to that by
    // clipping.
    Coord2f ToScreen(const Coord3f & position) const {
        const f32 size = isOrthographic ? 1 : 1 / position.z;
        return {static_cast<f32>(dims.x) / 2 + position.x * size * scale.x,
                static_cast<f32>(dims.y) / 2 - position.y * size * scale.y};
    }
};

constexpr f32 NEAR_PLANE = 4, FAR_PLANE = 1e5f;

f32 SignedDoubleArea(const auto & a, const auto & b, const auto & c) {
    return (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
}

// Rasterizes a triangle. Calls each(x, y, depth, interpolate) for each sample where it is nearer than depthAt(x, y).
// interpolate(member) returns the value of a corner's member at that sample.
enum VisibleSides {
    FRONT_SIDE,
    BOTH_SIDES
};
template <class N, class F>
void RasterizeTriangle(const View & view, const Vertex (&corners)[3], VisibleSides sides, const N & depthAt,
                       const F & each) {
    Coord2f p[3];
    f32 size[3], depths[3];
    for (u32 i = 0; i < 3; ++i) {
        const f32 distance = corners[i].position.z;
        // The inverse of the distance changes linearly across the screen, while the distance
        // itself does not, so it can be mixed from the corners by area. It also grows as things
        // come nearer.
        size[i] = view.isOrthographic ? 1 : 1 / distance;
        // Without perspective the distance is itself linear; subtracting it from FAR_PLANE makes
        // greater mean nearer here too.
        depths[i] = view.isOrthographic ? FAR_PLANE - distance : size[i];
        p[i] = view.ToScreen(corners[i].position);
    }
    const f32 area = SignedDoubleArea(p[0], p[1], p[2]);
    // Leaves out triangles too thin to divide by and those seen from behind. A front side has a
    // positive area; mirroring reverses the order of the corners and so the sign.
    if (std::fabs(area) < 1e-7f || (sides == FRONT_SIDE && (area > 0) == view.isMirrored)) return;
    // the first row or column whose centre is beyond the value
    const auto firstBeyond = [](f32 value, u32 side) {
        // Centres lie at halves: 2.3 gives ceil(1.8) = 2, whose centre is 2.5, and 2.7 gives 3.
        // Used as an end, 4.2 gives 4, so 3 is the last column. Clamping keeps the loops inside
        // the picture.
        return static_cast<u32>(Clamp(std::ceil(value - 0.5f), 0, static_cast<f32>(side)));
    };
    const u32 left = firstBeyond(std::min({p[0].x, p[1].x, p[2].x}), view.dims.x),
              top = firstBeyond(std::min({p[0].y, p[1].y, p[2].y}), view.dims.y),
              right = firstBeyond(std::max({p[0].x, p[1].x, p[2].x}), view.dims.x),
              bottom = firstBeyond(std::max({p[0].y, p[1].y, p[2].y}), view.dims.y);
    const f32 inverseArea = 1 / area;
    for (u32 y = top; y < bottom; ++y)
        for (u32 x = left; x < right; ++x) {
            const Coord2f position = {static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f};
            // The shares of the corners, as parts of the whole area. Dividing by the signed area
            // makes them positive inside for either order of corners, which triangles with two
            // sides need.
            const f32 v = SignedDoubleArea(p[0], position, p[2]) * inverseArea,
                      w = SignedDoubleArea(p[0], p[1], position) * inverseArea, u = 1 - v - w;
            if (u < 0 || v < 0 || w < 0) continue;
            const f32 depth = u * depths[0] + v * depths[1] + w * depths[2];
            // At equal depth the triangle that was drawn first stays.
            if (depth <= depthAt(x, y)) continue;
            // Corrects the shares for perspective. Halfway on screen between corners at distances
            // 10 and 30, the sizes are 0.1 and 0.033, so the far corner counts 0.0167 / 0.0667 =
            // 0.25, not 0.5. Without this, textures would bend along the triangles' edges.
            const f32 sum = u * size[0] + v * size[1] + w * size[2], second = v * size[1] / sum,
                      third = w * size[2] / sum;
            each(x, y, depth, [&corners, second, third](auto Vertex::* value) {
                return corners[0].*value * (1 - second - third) + corners[1].*value * second +
                       corners[2].*value * third;
            });
        }
}

// Returns the mipmap level with about one texel per sample.
u32 ChooseMipLevel(const RenderTexture & texture, const View & view, const Vertex (&corners)[3]) {
    // Compares the triangle's area in texels of the largest level with its area in samples, so one
    // level holds for the whole triangle.
    const f32 texels = std::fabs(SignedDoubleArea(corners[0].uv, corners[1].uv, corners[2].uv)) *
                       static_cast<f32>(texture.dims.x * texture.dims.y);
    const f32 samples =
        std::fabs(SignedDoubleArea(view.ToScreen(corners[0].position), view.ToScreen(corners[1].position),
                                   view.ToScreen(corners[2].position)));
    // Each level has a quarter of the texels, hence half the logarithm. 16 texels a sample give
    // 0.5 * 4 + 0.3 = 2.3, so level 2. The 0.3 moves on to the next level a little early, and the
    // lower limit avoids dividing by zero.
    return texels > samples ? static_cast<u32>(0.5f * std::log2(texels / std::max(samples, 1e-3f)) + 0.3f)
                            : 0;
}

Color Multiply(const Color & a, const Color & b) { return {a.r * b.r, a.g * b.g, a.b * b.b, a.a}; }

}  // namespace

// The work of one picture. The constructor fills all buffers, and ComposeImage just reads them. It
// keeps references, so renderer and environment must outlive it.
class RenderJob {
public:
    RenderJob(const SoftwareRenderer & renderer, const RenderEnvironment & environment);
    Image ComposeImage() const;

private:
    using SampleBuffer = std::vector<PixelSample>;

    // Calls draw(material, corners) for each triangle in front of the camera.
    template <class F>
    void ForEachTriangle(const View & view, const F & draw) const;
    SampleBuffer RasterizeView(const View & view) const;
    void RenderShadowMap();
    f32 GetSunVisibility(const Coord3f & position) const;  // 0: in the shadow
    Color ShadeSample(const PixelSample & sample, const Coord3f & position, const Coord3f & direction) const;
    Color GetSampleColor(const View & view, const SampleBuffer & samples, u32 x, u32 y) const;
    Color GetWaterColor(const Coord3f & position, const Coord3f & direction, f32 depth, const Color & below,
                        u32 x, u32 y) const;

    const SoftwareRenderer & m_renderer;
    const RenderEnvironment & m_environment;
    View m_view, m_sunView, m_mirrorView;
    SampleBuffer m_samples;
    std::vector<f32> m_shadowMap;     // depths as seen from the sun
    std::vector<Color> m_reflection;  // one per texel
};

RenderJob::RenderJob(const SoftwareRenderer & renderer, const RenderEnvironment & environment)
    : m_renderer(renderer), m_environment(environment) {
    const u32 samplesPerSide = renderer.m_camera.samplesPerSide;
    // The reflection is rendered with one sample a texel, as ripples distort it anyway. The
    // picture's own view is copied before the mirror flag is set, then made finer.
    m_mirrorView = {renderer.m_camera.eye, renderer.m_right, renderer.m_up,
                    renderer.m_forward,    renderer.m_dims,  renderer.m_scale};
    m_view = m_mirrorView, m_mirrorView.isMirrored = true;
    m_view.dims = {renderer.m_dims.x * samplesPerSide, renderer.m_dims.y * samplesPerSide};
    m_view.scale = {renderer.m_scale.x * static_cast<f32>(samplesPerSide),
                    renderer.m_scale.y * static_cast<f32>(samplesPerSide)};
    // Has to come before any colour is worked out: the reflection below already asks which places
    // lie in the shadow.
    RenderShadowMap();
    m_samples = RasterizeView(m_view);
    // Without water the reflection stays empty; GetSampleColor tests the same alpha before it
    // looks there.
    if (environment.waterColor.a <= 0) return;
    const SampleBuffer samples = RasterizeView(m_mirrorView);
    for (u32 i = 0; i < samples.size(); ++i)
        m_reflection.push_back(
            GetSampleColor(m_mirrorView, samples, i % renderer.m_dims.x, i / renderer.m_dims.x));
}

template <class F>
void RenderJob::ForEachTriangle(const View & view, const F & draw) const {
    std::vector<Vertex> corners;
    for (const SoftwareRenderer::DrawCall & drawCall : m_renderer.m_drawCalls) {
        corners.clear();
        for (const RenderVertex & v : drawCall.vertices)
            corners.push_back({view.ToViewSpace(v.position), v.normal, {v.uv.x, v.uv.y, 0}});
        for (usize i = 0; i + 2 < drawCall.indices->size(); i += 3) {
            // Cutting a triangle with one plane leaves at most four corners: four if one corner is
            // behind, three if two are, none if all are.
            Vertex clipped[4];  // at the near plane
            u32 count = 0;
            for (u32 n = 0; n < 3; ++n) {
                const Vertex &from = corners[(*drawCall.indices)[i + n]],
                             &to = corners[(*drawCall.indices)[i + (n + 1) % 3]];
                const f32 fromDepth = from.position.z - NEAR_PLANE, toDepth = to.position.z - NEAR_PLANE;
                if (fromDepth > 0) clipped[count++] = from;
                // An edge that crosses the plane gains a corner there. From distance 10 to 2, the
                // depths are 6 and -2, so the cut lies at 6 / 8 = 0.75 of the way. Everything
                // passed on is in front, so dividing by z holds.
                if ((fromDepth > 0) != (toDepth > 0))
                    clipped[count++] = Mix(from, to, fromDepth / (fromDepth - toDepth));
            }
            // Splits what is left into triangles around the first corner, which keeps their order
            // and so their facing.
            for (u32 n = 2; n < count; ++n) draw(drawCall.material, {clipped[0], clipped[n - 1], clipped[n]});
        }
    }
}

// Stores what is nearest at each sample without lighting it, so the costly shading is later done
// once a sample, however many surfaces lie behind each other.
RenderJob::SampleBuffer RenderJob::RasterizeView(const View & view) const {
    SampleBuffer samples(usize{view.dims.x} * view.dims.y);
    const auto sampleAt = [&](u32 x, u32 y) -> PixelSample & { return samples[usize{y} * view.dims.x + x]; };
    ForEachTriangle(view, [&](const RenderMaterial * material, const Vertex(&corners)[3]) {
        // The ground has no texture; its colour comes from a function when it is shaded.
        const u32 level = material ? ChooseMipLevel(material->texture, view, corners) : 0;
        const auto depthAt = [&](u32 x, u32 y) { return sampleAt(x, y).depth; };
        RasterizeTriangle(view, corners, material && material->isAlphaTested ? BOTH_SIDES : FRONT_SIDE,
                          depthAt, [&](u32 x, u32 y, f32 depth, const auto & interpolate) {
                              // Here z is that of the flipped world, so a negative one is really
                              // below the water. Such ground must not hide what the water
                              // reflects.
                              if (view.isMirrored && view.eye.z + view.ViewDirection(x, y).z / depth < 0)
                                  return;  // below the water
                              PixelSample sample = {
                                  depth, material, interpolate(&Vertex::normal), {}, {0, 0, 0}};
                              if (material) {
                                  const Coord3f uv = interpolate(&Vertex::uv);
                                  sample.color = material->texture.Sample(uv, level);
                                  // Returns before the depth is stored, so that whatever lies
                                  // behind a hole can still be drawn.
                                  if (material->isAlphaTested && sample.color.a < 0.5f) return;
                                  if (material->emissive.dims.x)
                                      sample.emissive = material->emissive.Sample(uv, level);
                              }
                              sampleAt(x, y) = sample;
                          });
    });
    return samples;
}

void RenderJob::RenderShadowMap() {
    const u32 side = 4 * m_renderer.m_dims.y;
    m_sunView.forward = m_environment.sunDirection * -1.0f;
    m_sunView.right = Normalize(Cross(VEC_UP, m_sunView.forward)),
    m_sunView.up = Cross(m_sunView.forward, m_sunView.right);
    // Half of FAR_PLANE towards the sun from what the camera looks at, so that the scene lies well
    // between the near plane and the far one.
    m_sunView.eye = m_renderer.m_camera.target + m_environment.sunDirection * (FAR_PLANE / 2);
    m_sunView.dims = {side, side}, m_sunView.isOrthographic = true;
    // The map reaches shadowDistance to each side of the target. With a side of 2400 and a
    // distance of 3000 the scale is 0.4, so a texel covers 2.5 units.
    m_sunView.scale.x = m_sunView.scale.y = static_cast<f32>(side) / 2 / m_environment.shadowDistance;
    // Filled with 0, the farthest depth, so places where nothing was drawn cast no shadow.
    m_shadowMap.resize(usize{side} * side);
    const auto depthAt = [&](u32 x, u32 y) -> f32 & { return m_shadowMap[usize{y} * side + x]; };
    ForEachTriangle(m_sunView, [&](const RenderMaterial * material, const Vertex(&corners)[3]) {
        // Both sides cast shadows, even where the camera would see just the front.
        RasterizeTriangle(m_sunView, corners, BOTH_SIDES, depthAt,
                          [&](u32 x, u32 y, f32 depth, const auto & interpolate) {
                              // Light falls through holes as well; without this test, leaves would
                              // cast the shadows of whole rectangles.
                              if (material && material->isAlphaTested &&
                                  material->texture.Sample(interpolate(&Vertex::uv), 1).a < 0.5f)
                                  return;
                              depthAt(x, y) = depth;
                          });
    });
}

f32 RenderJob::GetSunVisibility(const Coord3f & position) const {
    constexpr u32 FILTER_SIZE = 3;
    const Coord3f viewPosition = m_sunView.ToViewSpace(position);
    const Coord2f texel = m_sunView.ToScreen(viewPosition);
    const f32 side = static_cast<f32>(m_sunView.dims.x);
    // Beyond the map nothing is known, so it counts as lit. The margin also keeps the block of
    // texels read below inside the map.
    if (!(texel.x > FILTER_SIZE && texel.x < side - FILTER_SIZE && texel.y > FILTER_SIZE &&
          texel.y < side - FILTER_SIZE))
        return 1;
    // The upper left texel of a block of 3 by 3 around the place.
    const usize first = (static_cast<usize>(texel.y) - FILTER_SIZE / 2) * m_sunView.dims.x +
                        static_cast<usize>(texel.x) - FILTER_SIZE / 2;
    u32 litSamples = 0;
    for (u32 i = 0; i < FILTER_SIZE * FILTER_SIZE; ++i)
        litSamples += m_shadowMap[first + i / FILTER_SIZE * m_sunView.dims.x + i % FILTER_SIZE] <=
                      FAR_PLANE - viewPosition.z + 1.2f / m_sunView.scale.x;
    return static_cast<f32>(litSamples) / (FILTER_SIZE * FILTER_SIZE);
}

Color RenderJob::ShadeSample(const PixelSample & sample, const Coord3f & position,
                             const Coord3f & direction) const {
    if (sample.material && !sample.material->isLit) return sample.color + sample.emissive;
    const f32 facing = MathDot3(sample.normal, m_environment.sunDirection);
    // Surfaces turned away from the sun need no lookup. The place is moved 2.5 shadow texels out
    // along the normal, again to keep a surface out of its own shadow.
    const f32 sun =
        facing > 0 ? facing * GetSunVisibility(position + sample.normal * (2.5f / m_sunView.scale.x)) : 0;
    // Light from the sky: a normal pointing up has z = -1 and gets 1.0 of it, a wall 0.68, and a
    // surface facing down 0.36.
    Color light = m_environment.ambient * (0.68f - 0.32f * sample.normal.z) + m_environment.sunColor * sun;
    for (const RenderPointLight & pointLight : m_environment.pointLights) {
        const Coord3f toLight = pointLight.position - position;
        // Falls to 0 at the light's range and is squared below: at half the range a quarter is
        // left.
        const f32 distance = Length(toLight), attenuation = 1 - distance / pointLight.range;
        if (attenuation > 0)
            light = light +
                    pointLight.color * (Clamp(0.35f + 0.65f * MathDot3(sample.normal, toLight) / distance) *
                                        attenuation * attenuation);
    }
    // Strongest where the surface is seen edge-on. Seen at 60 degrees from its normal, it is (1 -
    // 0.5) cubed = 0.125.
    const f32 edge = std::pow(1 - std::fabs(MathDot3(sample.normal, direction)), 3.0f);
    const Color color = sample.material
                            ? sample.color
                            : m_environment.groundColor(position, 1 / (sample.depth * m_view.scale.y));
    return Multiply(color, light) + m_environment.rimLight * edge + sample.emissive;
}

// x, y: position of the sample; depth: of the ground below the water
Color RenderJob::GetWaterColor(const Coord3f & position, const Coord3f & direction, f32 depth,
                               const Color & below, u32 x, u32 y) const {
    const auto noise = [&](f32 size, u32 seed) {
        // Stretching y by 2.3 makes the waves shorter along y than along x.
        return 2 * Noise(position.x / size + 5000, position.y * 2.3f / size + 5000, 16384, seed) - 1;
    };
    // Waves flatten with distance, to about half at 830 units, where they would otherwise flicker
    // between neighbouring samples.
    const f32 ripple = noise(22, 4), distance = Length(position - m_view.eye),
              slope = (noise(90, 3) + 0.7f * ripple) / (1 + distance * 0.0012f);
    const auto shiftTexel = [&](u32 sample, f32 texels, u32 side) {
        // The reflection has one colour a texel, so the sample's place is divided down first.
        // Clamping repeats the border where a ripple reaches beyond the picture.
        const f32 texel = static_cast<f32>(sample / m_renderer.m_camera.samplesPerSide) + texels;
        return static_cast<usize>(Clamp(texel, 0, static_cast<f32>(side) - 1));
    };
    // Ripples shift the reflection to either side but vertically just downwards, because of fabs.
    const Color & mirrored =
        m_reflection[shiftTexel(y, 16 * std::fabs(slope), m_mirrorView.dims.y) * m_mirrorView.dims.x +
                     shiftTexel(x, 9 * slope, m_mirrorView.dims.x)];
    const f32 day = m_environment.ambient.g + 0.5f * m_environment.sunColor.g,
              steepness = Clamp(std::fabs(direction.z) + 0.12f * slope);
    // The ground fades into the water's own colour with depth: at 46 units about 63 percent is
    // water.
    const Color under = Mix(below, m_environment.waterColor * day, 1 - std::exp(-depth / 46)),
                water = Mix(under, mirrored, 0.10f + 0.62f * std::pow(1 - steepness, 2.4f));
    // The limits are reversed, so surf grows as the water gets shallower; ripples make its edge
    // uneven.
    f32 surf = SmoothStep(17, 5, depth + 7 * ripple);
    if (surf > 0) surf *= m_environment.surfOpacity ? m_environment.surfOpacity(position) : 0;
    // The water fades out towards the bank. Otherwise its edge would show the triangles of the ground.
    constexpr f32 OPAQUE_DEPTH = 7;
    return Mix(below, Mix(water, Color{0.80f, 0.82f, 0.82f} * day, surf), SmoothStep(0, OPAQUE_DEPTH, depth));
}

Color RenderJob::GetSampleColor(const View & view, const SampleBuffer & samples, u32 x, u32 y) const {
    const PixelSample & sample = samples[usize{y} * view.dims.x + x];
    const bool hasSurface = sample.depth > 0;
    // With neither a surface nor a sky the sample stays clear, which gives the picture a
    // transparent background.
    if (!hasSurface && !m_environment.skyColor) return {0, 0, 0, 0};
    const Coord3f unscaledDirection = view.ViewDirection(x, y),
                  direction = view.Unmirror(Normalize(unscaledDirection));
    // Depth is the inverse of the distance along forward, so the length of the unscaled ray turns
    // it into the true distance. The sky is put at FAR_PLANE.
    f32 distance = Length(unscaledDirection) * (hasSurface ? 1 / sample.depth : FAR_PLANE);
    const Coord3f position = view.Unmirror(view.eye) + direction * distance;
    Color color = hasSurface ? ShadeSample(sample, position, direction) : m_environment.skyColor(direction);
    // A ray that ends below z = 0 has passed through the water, even if it met no ground. The
    // mirrored view is left out, since its colours are what the water reflects.
    const bool isWater = m_environment.waterColor.a > 0 && !view.isMirrored && position.z > 0;
    if (isWater) {
        // Goes back along the ray to the surface. Ending 30 deep with direction.z = 0.5, that is
        // 60 units. The fog below then counts the way to the water, not to its bed.
        distance -= position.z / direction.z;
        color = GetWaterColor(view.eye + direction * distance, direction, position.z, color, x, y);
    }
    // The sky gets no fog. Elsewhere, with fog from 1000 to 5000, a distance of 3000 is half fog.
    if (hasSurface || isWater)
        color =
            Mix(color, m_environment.fog,
                Clamp((distance - m_environment.fogStart) / (m_environment.fogEnd - m_environment.fogStart)));
    color.a = 1;
    return color;
}

Image RenderJob::ComposeImage() const {
    const u32 samplesPerSide = m_renderer.m_camera.samplesPerSide;
    return ImagePaint(
        m_renderer.m_dims.x, m_renderer.m_dims.y,
        [&](f32 u, f32 v) {
            // u is the middle of a texel, so u times the width is x + 0.5, and cutting the
            // fraction off gives x back despite rounding.
            const u32 left = static_cast<u32>(u * static_cast<f32>(m_renderer.m_dims.x)) * samplesPerSide,
                      top = static_cast<u32>(v * static_cast<f32>(m_renderer.m_dims.y)) * samplesPerSide;
            Color sum = {0, 0, 0, 0};
            for (u32 i = 0; i < samplesPerSide * samplesPerSide; ++i) {
                const Color color =
                    GetSampleColor(m_view, m_samples, left + i % samplesPerSide, top + i / samplesPerSide);
                // Weighted by alpha, so clear samples do not darken edges: one covered sample of
                // four keeps its full colour with an alpha of 0.25. Each is clamped first, or one
                // glaring sample would outweigh the rest and leave a jagged edge.
                sum = {sum.r + Clamp(color.r) * color.a, sum.g + Clamp(color.g) * color.a,
                       sum.b + Clamp(color.b) * color.a, sum.a + color.a};
            }
            // All samples are clear, and dividing by their alpha would fail.
            if (sum.a <= 0) return sum;
            return Color{sum.r / sum.a, sum.g / sum.a, sum.b / sum.a,
                         sum.a / static_cast<f32>(samplesPerSide * samplesPerSide)};
        },
        IMAGE_NOT_DITHERED);
}

Image SoftwareRenderer::Render(const RenderEnvironment & environment) {
    // Draws near objects first, so that hidden triangles are skipped early.
    const auto distanceTo = [&](const DrawCall & drawCall) {
        // Judged by the first vertex alone, so each queued mesh must have one. A rough order will
        // do, since the depth test decides what is seen.
        return Length(drawCall.vertices[0].position - m_camera.eye);
    };
    // Stable, so that draw calls at equal distance keep the order they had; where depths are
    // equal, that order decides which surface shows.
    std::ranges::stable_sort(m_drawCalls, {}, distanceTo);
    return RenderJob(*this, environment).ComposeImage();
}
