/*
 * Draws models and ground into an Image on the processor, with shadows, lamps, water and fog.
 * SoftwareRenderer collects meshes already moved into world space, and Render hands them to a
 * RenderJob. The job first fills a shadow map as seen from the sun, then a plate that holds the
 * nearest surface met by a ray, and, where there is water, a smaller mirrored picture. Look works
 * out colours after that, so surfaces that end up covered cost no lighting. The three views share
 * one path, Draw and then Fill, and differ in their Lens.
 */
#include "sandbox/builder/photo/photo.h"
#include "engine/gr/math/grmatrix.h"
#include <algorithm>

// --- What stands there

SoftwareRenderer::SoftwareRenderer(const RenderCamera & camera, u32 width, u32 height)
    : m_camera(camera), m_dims{width, height} {
    constexpr f32 DEGREE = 0.017453293f;
    m_ahead = Normalize(camera.target - camera.eye);
    // With z counting down, up {0, 0, -1} and ahead {0, 1, 0} give {1, 0, 0}. The camera must not
    // look straight up or down, as the product is zero there and names no way to the right.
    m_right = Normalize(Cross(VEC_UP, m_ahead));
    m_up = Cross(m_ahead, m_right);
    // Half the height over the tangent of half the angle: 512 texels at 50 degrees give about 549
    // texels for one unit, one unit ahead.
    m_scale.y = static_cast<f32>(height) / (2 * std::tan(camera.fovDegrees * DEGREE / 2));
    m_scale.x = m_scale.y;
    // 512 by 512 texels shown twice as wide as high halve scale.x, so the view takes in twice the
    // width.
    if (camera.aspectRatio > 0) m_scale.x *= static_cast<f32>(width) / (static_cast<f32>(height) * camera.aspectRatio);
}

// Tests a sphere against the sides of the view and the plane of the eye. SHADOW widens it, so that
// a thing outside the picture still counts if its shadow may fall inside. The factor 1 + wide is a
// little more than the exact root of 1 + wide * wide, so the test errs towards keeping things.
f32 SoftwareRenderer::ProjectedHeight(const Coord3f & at, f32 radius) const {
    constexpr f32 SHADOW = 300;
    const Coord3f way = at - m_camera.eye;
    const f32 ahead = MathDot3(way, m_ahead), reach = radius + SHADOW;
    const f32 wide = static_cast<f32>(m_dims.x) / 2 / m_scale.x,
              high = static_cast<f32>(m_dims.y) / 2 / m_scale.y;
    if (ahead < -reach ||
        std::fabs(MathDot3(way, m_right)) > std::max(ahead, 0.0f) * wide + reach * (1 + wide) ||
        std::fabs(MathDot3(way, m_up)) > std::max(ahead, 0.0f) * high + reach * (1 + high))
        return 0;
    // The floor of 1 covers things beside or behind the eye. Radius 50 at 1000 ahead with a scale
    // of 549 gives about 55 texels.
    return 2 * radius * m_scale.y / std::max(ahead, 1.0f);
}

// With the same matrix on all bones, the mean over a group is that matrix again, so the model
// stands rigid.
void SoftwareRenderer::Add(const RenderModel & model, const GrMatrix & place) {
    Add(model, std::vector<GrMatrix>(model.file.bones.Count(), place), model.materials);
}

// Bakes the pose into copies of the vertices, but keeps pointers to the dress and to the model's
// indices, so both must outlive Render.
void SoftwareRenderer::Add(const RenderModel & model, const std::vector<GrMatrix> & bones,
                           const std::vector<RenderMaterial> & dress) {
    for (const RenderMesh & mesh : model.meshes) {
        if (!dress[mesh.material].isVisible) continue;
        std::vector<GrMatrix> groups;
        for (const MdlGroup & group : mesh.groups) {
            // The bones of a group count equally: with two bones, half of each matrix. Averaging
            // once a group saves doing it for each vertex.
            GrMatrix mean = {};
            for (u32 i = 0; i < group.boneCount; ++i)
                for (u32 n = 0; n < 12; ++n)
                    mean.m[n / 4][n % 4] +=
                        bones[group.bones[i]].m[n / 4][n % 4] / static_cast<f32>(group.boneCount);
            groups.push_back(mean);
        }
        Piece piece = {&dress[mesh.material], mesh.vertices, &mesh.indices};
        for (RenderVertex & vertex : piece.vertices) {
            const GrMatrix & place = groups[vertex.group];
            vertex.position = GrMatrixTransformPoint(place, vertex.position),
            vertex.normal = Normalize(GrMatrixTransformVector(place, vertex.normal));
        }
        m_pieces.push_back(std::move(piece));
    }
}

void SoftwareRenderer::AddGround(RenderMesh && ground) {
    // Moved first, because the piece points at the indices inside m_ground. For that reason there
    // is one ground at most, and the renderer must stay in place in memory until Render is done.
    m_ground = std::move(ground);
    m_pieces.push_back({nullptr, m_ground.vertices, &m_ground.indices});
}

// --- Taking it

namespace {

// Keeps what lighting needs later, so that nobody has to go back to the triangle.
struct Ray {
    f32 near = 0;                    // the nearer, the greater; 0: it meets nothing
    const RenderMaterial * surface;  // null: the ground
    Coord3f normal;
    Color color;
    Color light;
};

// Only the place is in the space of the lens. The normal stays in world space, where the
// directions of the lights are.
struct Corner {
    Coord3f at;  // right, up, ahead
    Coord3f normal;
    Coord3f art;
};
Corner Mix(const Corner & a, const Corner & b, f32 share) {
    return {Mix(a.at, b.at, share), Mix(a.normal, b.normal, share), Mix(a.art, b.art, share)};
}

struct Lens {
    Coord3f eye, right, up, ahead;
    Coord2u dims;
    Coord2f scale;
    bool isFlat = false;      // sees what is far as large: the sun
    bool isMirrored = false;  // sees what the water mirrors

    // The eye stays and the world is turned over at height 0. Done twice it gives the same point,
    // so Look uses it to get back to the real world.
    Coord3f Real(const Coord3f & p) const { return isMirrored ? Coord3f{p.x, p.y, -p.z} : p; }
    Coord3f Enter(const Coord3f & p) const {
        const Coord3f way = Real(p) - eye;
        return {MathDot3(way, right), MathDot3(way, up), MathDot3(way, ahead)};
    }
    Coord3f Way(u32 x, u32 y) const {  // of a ray, one unit ahead
        return ahead + right * ((static_cast<f32>(x) + 0.5f - static_cast<f32>(dims.x) / 2) / scale.x) -
               up * ((static_cast<f32>(y) + 0.5f - static_cast<f32>(dims.y) / 2) / scale.y);
    }
    Coord2f Texel(const Coord3f & at) const {
        const f32 size = isFlat ? 1 : 1 / at.z;
        return {static_cast<f32>(dims.x) / 2 + at.x * size * scale.x,
                static_cast<f32>(dims.y) / 2 - at.y * size * scale.y};
    }
};

constexpr f32 NEAREST = 4, FARTHEST = 1e5f;

f32 AreaOf(const auto & a, const auto & b, const auto & c) {  // twice; below 0 when they run the other way
    return (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
}

// Calls each(x, y, near, mix) for the rays that meet a triangle before what `nearOf` knows there; mix gives a value of the
// corners at that place.
template <class N, class F>
void Fill(const Lens & lens, const Corner (&corners)[3], bool hasTwoSides, const N & nearOf, const F & each) {
    Coord2f p[3];
    f32 size[3], near[3];
    for (u32 i = 0; i < 3; ++i) {
        const f32 ahead = corners[i].at.z;
        size[i] = lens.isFlat ? 1 : 1 / ahead;
        // Both measures change evenly across the picture, so they can be blended by area; with
        // perspective, ahead itself does not. Taking the flat distance from FARTHEST makes the
        // nearer one greater there too.
        near[i] = lens.isFlat ? FARTHEST - ahead : size[i];
        p[i] = lens.Texel(corners[i].at);
    }
    const f32 area = AreaOf(p[0], p[1], p[2]);
    // Front faces run clockwise, which gives a positive area since rows count downwards. The
    // mirror reverses that, hence the comparison with isMirrored. Slivers go before the division
    // by area.
    if (std::fabs(area) < 1e-7f || (!hasTwoSides && (area > 0) == lens.isMirrored)) return;
    // Serves for both ends, since the loops leave out right and bottom. An edge at 3.2 gives 3,
    // whose middle 3.5 lies behind it; 3.6 gives 4.
    const auto line = [](f32 value, u32 side) {  // the first one whose middle lies behind it
        return static_cast<u32>(Clamp(std::ceil(value - 0.5f), 0, static_cast<f32>(side)));
    };
    const u32 left = line(std::min({p[0].x, p[1].x, p[2].x}), lens.dims.x),
              top = line(std::min({p[0].y, p[1].y, p[2].y}), lens.dims.y),
              right = line(std::max({p[0].x, p[1].x, p[2].x}), lens.dims.x),
              bottom = line(std::max({p[0].y, p[1].y, p[2].y}), lens.dims.y);
    const f32 part = 1 / area;
    for (u32 y = top; y < bottom; ++y)
        for (u32 x = left; x < right; ++x) {
            const Coord2f at = {static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f};
            // The shares of the corners by area. As part carries the sign of area, shares inside
            // are positive whichever way the corners run.
            const f32 v = AreaOf(p[0], at, p[2]) * part, w = AreaOf(p[0], p[1], at) * part, u = 1 - v - w;
            if (u < 0 || v < 0 || w < 0) continue;
            const f32 here = u * near[0] + v * near[1] + w * near[2];
            // On a tie, what was drawn first stays.
            if (here <= nearOf(x, y)) continue;
            // Weighting by size undoes the perspective. Halfway on the picture between corners 10
            // and 30 ahead, the far one has a share of 0.25, not 0.5.
            const f32 sum = u * size[0] + v * size[1] + w * size[2], second = v * size[1] / sum,
                      third = w * size[2] / sum;
            each(x, y, here, [&corners, second, third](auto Corner::* value) {
                return corners[0].*value * (1 - second - third) + corners[1].*value * second +
                       corners[2].*value * third;
            });
        }
}

// The level of a picture in which a texel is about as large as a ray.
u32 LevelOf(const RenderTexture & art, const Lens & lens, const Corner (&c)[3]) {
    const f32 texels =
        std::fabs(AreaOf(c[0].art, c[1].art, c[2].art)) * static_cast<f32>(art.dims.x * art.dims.y);
    const f32 rays = std::fabs(AreaOf(lens.Texel(c[0].at), lens.Texel(c[1].at), lens.Texel(c[2].at)));
    // Halved, because one level halves both sides: 16 texels a ray give 2.3, so level 2. The 0.3
    // moves on to a coarser level early, from about 2.6 texels a ray. The floor covers triangles
    // seen edge-on, which have no rays.
    return texels > rays ? static_cast<u32>(0.5f * std::log2(texels / std::max(rays, 1e-3f)) + 0.3f) : 0;
}

Color Times(const Color & a, const Color & b) { return {a.r * b.r, a.g * b.g, a.b * b.b, a.a}; }

}  // namespace

// Takes one picture: the constructor draws all views, Develop makes the image. It holds references
// to the renderer and the light, which must outlive it.
class RenderJob {
public:
    RenderJob(const SoftwareRenderer & photo, const RenderEnvironment & light);
    Image Develop() const;

private:
    using RayBuffer = std::vector<Ray>;

    template <class F>
    void Draw(const Lens & lens, const F & draw) const;  // draw(surface, corners)
    RayBuffer Expose(const Lens & lens) const;
    void Shade();
    f32 SunAt(const Coord3f & at) const;  // 0 in the shadow
    Color Lit(const Ray & ray, const Coord3f & at, const Coord3f & way) const;
    Color Look(const Lens & lens, const RayBuffer & plate, u32 x, u32 y) const;
    Color Water(const Coord3f & at, const Coord3f & way, f32 depth, const Color & below, u32 x, u32 y) const;

    const SoftwareRenderer & m_photo;
    const RenderEnvironment & m_light;
    Lens m_lens, m_sun, m_mirror;
    RayBuffer m_plate;
    std::vector<f32> m_shadows;     // how near the sun sees something
    std::vector<Color> m_mirrored;  // a texel each
};

RenderJob::RenderJob(const SoftwareRenderer & photo, const RenderEnvironment & light)
    : m_photo(photo), m_light(light) {
    const u32 fine = photo.m_camera.raysPerSide;
    m_mirror = {photo.m_camera.eye, photo.m_right, photo.m_up, photo.m_ahead, photo.m_dims, photo.m_scale};
    // Copied before isMirrored is set, so m_lens sees the real world. It then gets more rays a
    // side, while the mirror keeps one a texel.
    m_lens = m_mirror, m_mirror.isMirrored = true;
    m_lens.dims = {photo.m_dims.x * fine, photo.m_dims.y * fine};
    m_lens.scale = {photo.m_scale.x * static_cast<f32>(fine), photo.m_scale.y * static_cast<f32>(fine)};
    // Shadows come first, because Look reads them through SunAt. Look sees no water through the
    // mirror, so it does not read m_mirrored while the loop below still fills it.
    Shade();
    m_plate = Expose(m_lens);
    if (light.waterColor.a <= 0) return;
    const RayBuffer plate = Expose(m_mirror);
    for (u32 i = 0; i < plate.size(); ++i)
        m_mirrored.push_back(Look(m_mirror, plate, i % photo.m_dims.x, i / photo.m_dims.x));
}

template <class F>
void RenderJob::Draw(const Lens & lens, const F & draw) const {
    std::vector<Corner> corners;
    for (const SoftwareRenderer::Piece & piece : m_photo.m_pieces) {
        corners.clear();
        for (const RenderVertex & v : piece.vertices)
            corners.push_back({lens.Enter(v.position), v.normal, {v.uv.x, v.uv.y, 0}});
        for (usize i = 0; i + 2 < piece.indices->size(); i += 3) {
            // One plane cuts a triangle into four corners at most.
            Corner cut[4];  // what lies before the eye
            u32 count = 0;
            for (u32 n = 0; n < 3; ++n) {
                const Corner &from = corners[(*piece.indices)[i + n]],
                             &to = corners[(*piece.indices)[i + (n + 1) % 3]];
                // Cutting at NEAREST keeps 1 / ahead finite and positive in Fill. An edge from 6
                // ahead to 2 behind has here 2 and there -6, so it is cut at 0.25 of its length,
                // which is 4 ahead.
                const f32 here = from.at.z - NEAREST, there = to.at.z - NEAREST;
                if (here > 0) cut[count++] = from;
                if ((here > 0) != (there > 0)) cut[count++] = Mix(from, to, here / (here - there));
            }
            // The fan keeps the direction of the corners, by which Fill tells front from back. A
            // triangle wholly behind the plane leaves count at 0 and draws nothing.
            for (u32 n = 2; n < count; ++n) draw(piece.surface, {cut[0], cut[n - 1], cut[n]});
        }
    }
}

RenderJob::RayBuffer RenderJob::Expose(const Lens & lens) const {
    RayBuffer plate(usize{lens.dims.x} * lens.dims.y);
    const auto rayAt = [&](u32 x, u32 y) -> Ray & { return plate[usize{y} * lens.dims.x + x]; };
    Draw(lens, [&](const RenderMaterial * surface, const Corner(&corners)[3]) {
        const u32 level = surface ? LevelOf(surface->texture, lens, corners) : 0;
        const auto nearOf = [&](u32 x, u32 y) { return rayAt(x, y).near; };
        Fill(lens, corners, surface && surface->isAlphaTested, nearOf, [&](u32 x, u32 y, f32 near, const auto & mix) {
            // 1 / near is the distance ahead, so this is the height in the world turned over,
            // where a negative z means below the surface in the real one.
            if (lens.isMirrored && lens.eye.z + lens.Way(x, y).z / near < 0) return;  // below the water
            Ray ray = {near, surface, mix(&Corner::normal), {}, {0, 0, 0}};
            if (surface) {
                const Coord3f art = mix(&Corner::art);
                ray.color = surface->texture.Sample(art, level);
                // Leaves before the ray is stored, so a hole hides nothing behind it.
                if (surface->isAlphaTested && ray.color.a < 0.5f) return;
                if (surface->emissive.dims.x) ray.light = surface->emissive.Sample(art, level);
            }
            rayAt(x, y) = ray;
        });
    });
    return plate;
}

void RenderJob::Shade() {
    const u32 side = 4 * m_photo.m_dims.y;
    m_sun.ahead = m_light.sunDirection * -1.0f;
    m_sun.right = Normalize(Cross(VEC_UP, m_sun.ahead)), m_sun.up = Cross(m_sun.ahead, m_sun.right);
    // Half of FARTHEST leaves as much room beyond the target as before it.
    m_sun.eye = m_photo.m_camera.target + m_light.sunDirection * (FARTHEST / 2);
    m_sun.dims = {side, side}, m_sun.isFlat = true;
    // The map reaches shadowDistance to each side of the target: 2048 texels for a distance of 100
    // are 10.24 a unit.
    m_sun.scale.x = m_sun.scale.y = static_cast<f32>(side) / 2 / m_light.shadowDistance;
    m_shadows.resize(usize{side} * side);
    const auto nearAt = [&](u32 x, u32 y) -> f32 & { return m_shadows[usize{y} * side + x]; };
    Draw(m_sun, [&](const RenderMaterial * surface, const Corner(&corners)[3]) {
        // Both sides count, so a thin sheet casts a shadow even if its back is turned to the sun.
        Fill(m_sun, corners, true, nearAt, [&](u32 x, u32 y, f32 near, const auto & mix) {
            if (surface && surface->isAlphaTested && surface->texture.Sample(mix(&Corner::art), 1).a < 0.5f) return;
            nearAt(x, y) = near;
        });
    });
}

// Returns the share of nine neighbouring texels that leave the place free, which softens the edge
// of a shadow: 6 of 9 give 0.67. Texels where the sun meets nothing hold 0 and count as free.
f32 RenderJob::SunAt(const Coord3f & at) const {
    constexpr u32 SOFT = 3;
    const Coord3f place = m_sun.Enter(at);
    const Coord2f texel = m_sun.Texel(place);
    const f32 side = static_cast<f32>(m_sun.dims.x);
    // Beyond the map all is lit. The margin keeps the block of three by three inside m_shadows.
    if (!(texel.x > SOFT && texel.x < side - SOFT && texel.y > SOFT && texel.y < side - SOFT)) return 1;
    const usize first =
        (static_cast<usize>(texel.y) - SOFT / 2) * m_sun.dims.x + static_cast<usize>(texel.x) - SOFT / 2;
    // A map texel knows one distance for its whole area, so a slack of 1.2 texels keeps a sloping
    // surface from shading itself.
    u32 free = 0;
    for (u32 i = 0; i < SOFT * SOFT; ++i)
        free += m_shadows[first + i / SOFT * m_sun.dims.x + i % SOFT] <=
                FARTHEST - place.z + 1.2f / m_sun.scale.x;
    return static_cast<f32>(free) / (SOFT * SOFT);
}

Color RenderJob::Lit(const Ray & ray, const Coord3f & at, const Coord3f & way) const {
    if (ray.surface && !ray.surface->isLit) return ray.color + ray.light;
    const f32 facing = MathDot3(ray.normal, m_light.sunDirection);
    // Lifting the place by 2.5 shadow texels along its normal also guards against self-shading.
    // Faces turned away skip the lookup.
    const f32 sun = facing > 0 ? facing * SunAt(at + ray.normal * (2.5f / m_sun.scale.x)) : 0;
    // A face turned up has normal.z -1 and gets the full ambient light, one turned down 0.36 of
    // it.
    Color light = m_light.ambient * (0.68f - 0.32f * ray.normal.z) + m_light.sunColor * sun;
    for (const RenderPointLight & lamp : m_light.pointLights) {
        const Coord3f there = lamp.position - at;
        // The light fades with the square of the share: a quarter at half the range, nothing from
        // the range on. A face at right angles to the lamp still gets 0.35.
        const f32 far = Length(there), share = 1 - far / lamp.range;
        if (share > 0)
            light = light +
                    lamp.color * (Clamp(0.35f + 0.65f * MathDot3(ray.normal, there) / far) * share * share);
    }
    const f32 edge = std::pow(1 - std::fabs(MathDot3(ray.normal, way)), 3.0f);
    // The size is the distance over the scale, so the ground that one ray covers. With ground in
    // the picture groundColor must be set, since calling an empty std::function throws.
    const Color color = ray.surface ? ray.color : m_light.groundColor(at, 1 / (ray.near * m_lens.scale.y));
    return Times(color, light) + m_light.rimLight * edge + ray.light;
}

// x, y: of the ray; depth: of what lies below it there.
Color RenderJob::Water(const Coord3f & at, const Coord3f & way, f32 depth, const Color & below, u32 x,
                       u32 y) const {
    const auto noise = [&](f32 size, u32 seed) {
        return 2 * Noise(at.x / size + 5000, at.y * 2.3f / size + 5000, 16384, seed) - 1;
    };
    // Distance flattens the waves: at about 833 units the slope is halved.
    const f32 ripple = noise(22, 4), far = Length(at - m_lens.eye),
              slope = (noise(90, 3) + 0.7f * ripple) / (1 + far * 0.0012f);
    const auto shifted = [&](u32 ray, f32 by, u32 side) {
        // The mirror has one ray a texel, so ray 7 at 2 a side becomes texel 3. The clamp keeps
        // shifted places inside the picture.
        const f32 texel = static_cast<f32>(ray / m_photo.m_camera.raysPerSide) + by;
        return static_cast<usize>(Clamp(texel, 0, static_cast<f32>(side) - 1));
    };
    const Color & mirrored = m_mirrored[shifted(y, 16 * std::fabs(slope), m_mirror.dims.y) * m_mirror.dims.x +
                                        shifted(x, 9 * slope, m_mirror.dims.x)];
    const f32 day = m_light.ambient.g + 0.5f * m_light.sunColor.g,
              steep = Clamp(std::fabs(way.z) + 0.12f * slope);
    // At depth 46 the ground keeps 37 percent of its colour. The mirrored share runs from 0.10
    // when looking straight down to 0.72 along the surface.
    const Color under = Mix(below, m_light.waterColor * day, 1 - std::exp(-depth / 46)),
                water = Mix(under, mirrored, 0.10f + 0.62f * std::pow(1 - steep, 2.4f));
    return Mix(water, Color{0.80f, 0.82f, 0.82f} * day, 0.7f * SmoothStep(17, 5, depth + 7 * ripple));  // surf
}

Color RenderJob::Look(const Lens & lens, const RayBuffer & plate, u32 x, u32 y) const {
    const Ray & ray = plate[usize{y} * lens.dims.x + x];
    const bool isMet = ray.near > 0;
    if (!isMet && !m_light.skyColor) return {0, 0, 0, 0};
    const Coord3f ahead = lens.Way(x, y), way = lens.Real(Normalize(ahead));
    // near counts along the axis of the lens; the length of Way turns that into a distance along
    // the ray.
    f32 far = Length(ahead) * (isMet ? 1 / ray.near : FARTHEST);
    const Coord3f at = lens.Real(lens.eye) + way * far;
    Color paint = isMet ? Lit(ray, at, way) : m_light.skyColor(way);
    // A ray that meets nothing but sinks below height 0 is water too, laid over the sky's colour.
    const bool isWater = m_light.waterColor.a > 0 && !lens.isMirrored && at.z > 0;
    if (isWater) {
        // Goes back along the ray to height 0: from 30 below with way.z 0.5, that is 60 units.
        far -= at.z / way.z;
        paint = Water(lens.eye + way * far, way, at.z, paint, x, y);
    }
    // Over water the fog counts to the surface, as far was shortened. Bare sky stays as skyColor
    // gave it.
    if (isMet || isWater)
        paint =
            Mix(paint, m_light.fog, Clamp((far - m_light.fogStart) / (m_light.fogEnd - m_light.fogStart)));
    paint.a = 1;
    return paint;
}

Image RenderJob::Develop() const {
    const u32 fine = m_photo.m_camera.raysPerSide;
    return ImagePaint(
        m_photo.m_dims.x, m_photo.m_dims.y,
        [&](f32 u, f32 v) {
            const u32 left = static_cast<u32>(u * static_cast<f32>(m_photo.m_dims.x)) * fine,
                      top = static_cast<u32>(v * static_cast<f32>(m_photo.m_dims.y)) * fine;
            Color sum = {0, 0, 0, 0};
            for (u32 i = 0; i < fine * fine; ++i) {
                const Color p = Look(m_lens, m_plate, left + i % fine, top + i / fine);
                // Weighted by alpha, so clear rays do not darken an edge: with one of four rays
                // clear, the colour is the mean of the other three and alpha is 0.75. Clamping
                // first keeps one very bright ray from outweighing its neighbours.
                sum = {sum.r + Clamp(p.r) * p.a, sum.g + Clamp(p.g) * p.a, sum.b + Clamp(p.b) * p.a,
                       sum.a + p.a};
            }
            if (sum.a <= 0) return sum;
            return Color{sum.r / sum.a, sum.g / sum.a, sum.b / sum.a, sum.a / static_cast<f32>(fine * fine)};
        },
        false);
}

Image SoftwareRenderer::Render(const RenderEnvironment & light) {
    // The nearest first: what they hide needs no colour.
    const auto wayTo = [&](const Piece & piece) { return Length(piece.vertices[0].position - m_camera.eye); };
    // The first vertex gives a rough order, which is enough: it saves work, while the comparison
    // in Fill decides what is in front. Each piece needs at least one vertex.
    std::ranges::stable_sort(m_pieces, {}, wayTo);
    return RenderJob(*this, light).Develop();
}
