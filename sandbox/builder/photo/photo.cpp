#include "sandbox/builder/photo/photo.h"
#include "engine/gr/math/grmatrix.h"
#include <algorithm>

// --- What stands there

Photo::Photo(const PhotoCamera & camera, u32 width, u32 height) : m_camera(camera), m_dims{width, height} {
    constexpr f32 DEGREE = 0.017453293f;
    m_ahead = Unit(camera.target - camera.eye);
    m_right = Unit(Cross(VEC_UP, m_ahead));
    m_up = Cross(m_ahead, m_right);
    m_scale.y = static_cast<f32>(height) / (2 * std::tan(camera.degrees * DEGREE / 2));
    m_scale.x = m_scale.y;
    if (camera.shape > 0) m_scale.x *= static_cast<f32>(width) / (static_cast<f32>(height) * camera.shape);
}

f32 Photo::Find(const Coord3f & at, f32 radius) const {
    constexpr f32 SHADOW = 300;
    const Coord3f way = at - m_camera.eye;
    const f32 ahead = MathDot3(way, m_ahead), reach = radius + SHADOW;
    const f32 wide = static_cast<f32>(m_dims.x) / 2 / m_scale.x,
              high = static_cast<f32>(m_dims.y) / 2 / m_scale.y;
    if (ahead < -reach ||
        std::fabs(MathDot3(way, m_right)) > std::max(ahead, 0.0f) * wide + reach * (1 + wide) ||
        std::fabs(MathDot3(way, m_up)) > std::max(ahead, 0.0f) * high + reach * (1 + high))
        return 0;
    return 2 * radius * m_scale.y / std::max(ahead, 1.0f);
}

void Photo::Add(const PhotoModel & model, const GrMatrix & place) {
    Add(model, std::vector<GrMatrix>(model.file.bones.Count(), place), model.surfaces);
}

void Photo::Add(const PhotoModel & model, const std::vector<GrMatrix> & bones,
                const std::vector<PhotoSurface> & dress) {
    for (const PhotoMesh & mesh : model.meshes) {
        if (!dress[mesh.material].isShown) continue;
        std::vector<GrMatrix> groups;
        for (const MdlGroup & group : mesh.groups) {
            GrMatrix mean = {};
            for (u32 i = 0; i < group.boneCount; ++i)
                for (u32 n = 0; n < 12; ++n)
                    mean.m[n / 4][n % 4] +=
                        bones[group.bones[i]].m[n / 4][n % 4] / static_cast<f32>(group.boneCount);
            groups.push_back(mean);
        }
        Piece piece = {&dress[mesh.material], mesh.vertices, &mesh.indices};
        for (PhotoVertex & vertex : piece.vertices) {
            const GrMatrix & place = groups[vertex.group];
            vertex.at = GrMatrixPoint(place, vertex.at),
            vertex.normal = Unit(GrMatrixVector(place, vertex.normal));
        }
        m_pieces.push_back(std::move(piece));
    }
}

void Photo::AddGround(PhotoMesh && ground) {
    m_ground = std::move(ground);
    m_pieces.push_back({nullptr, m_ground.vertices, &m_ground.indices});
}

// --- Taking it

namespace {

struct Ray {
    f32 near = 0;  // the nearer, the greater; 0: it meets nothing
    Coord3f normal;
    Paint color;  // alpha 0: the ground's
    Paint light;
};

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

    Coord3f Enter(const Coord3f & p) const {
        const Coord3f way = (isMirrored ? Coord3f{p.x, p.y, -p.z} : p) - eye;
        return {MathDot3(way, right), MathDot3(way, up), MathDot3(way, ahead)};
    }
    Coord3f Way(f32 x, f32 y) const {  // one unit ahead
        return ahead + right * ((x - static_cast<f32>(dims.x) / 2) / scale.x) -
               up * ((y - static_cast<f32>(dims.y) / 2) / scale.y);
    }
    Coord2f Texel(const Coord3f & at, f32 weight) const {
        return {static_cast<f32>(dims.x) / 2 + at.x * weight * scale.x,
                static_cast<f32>(dims.y) / 2 - at.y * weight * scale.y};
    }
};

constexpr f32 NEAREST = 4, FARTHEST = 1e5f;

// Calls each(x, y, near, mix) for the rays that meet a triangle before what `nearOf` knows there; mix gives a value of the
// corners at that place.
template <class N, class F>
void Fill(const Lens & lens, const Corner & a, const Corner & b, const Corner & c, bool hasTwoSides,
          const N & nearOf, const F & each) {
    const Corner * const corners[3] = {&a, &b, &c};
    Coord2f p[3];
    f32 weight[3], near[3];
    for (u32 i = 0; i < 3; ++i) {
        const f32 ahead = corners[i]->at.z;
        weight[i] = lens.isFlat ? 1 : 1 / ahead;
        near[i] = lens.isFlat ? FARTHEST - ahead : weight[i];
        p[i] = lens.Texel(corners[i]->at, weight[i]);
    }
    const f32 area = (p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (p[1].y - p[0].y);
    if (std::fabs(area) < 1e-7f || (!hasTwoSides && (area > 0) == lens.isMirrored)) return;
    const auto first = [](f32 value) { return static_cast<u32>(std::max(std::ceil(value - 0.5f), 0.0f)); };
    const auto end = [&](f32 value, u32 side) {
        return static_cast<u32>(Clamp(std::ceil(value - 0.5f), 0, static_cast<f32>(side)));
    };
    const u32 left = first(std::min({p[0].x, p[1].x, p[2].x})),
              top = first(std::min({p[0].y, p[1].y, p[2].y})),
              right = end(std::max({p[0].x, p[1].x, p[2].x}), lens.dims.x),
              bottom = end(std::max({p[0].y, p[1].y, p[2].y}), lens.dims.y);
    for (u32 y = top; y < bottom; ++y)
        for (u32 x = left; x < right; ++x) {
            const f32 px = static_cast<f32>(x) + 0.5f - p[0].x, py = static_cast<f32>(y) + 0.5f - p[0].y;
            const f32 v = (px * (p[2].y - p[0].y) - (p[2].x - p[0].x) * py) / area,
                      w = ((p[1].x - p[0].x) * py - px * (p[1].y - p[0].y)) / area, u = 1 - v - w;
            if (u < 0 || v < 0 || w < 0) continue;
            const f32 here = u * near[0] + v * near[1] + w * near[2];
            if (here <= nearOf(x, y)) continue;
            const f32 sum = u * weight[0] + v * weight[1] + w * weight[2];
            const f32 second = v * weight[1] / sum, third = w * weight[2] / sum;
            each(x, y, here, [=](const auto & of) {
                return of(a) * (1 - second - third) + of(b) * second + of(c) * third;
            });
        }
}

}  // namespace

class PhotoLab {
public:
    PhotoLab(const Photo & photo, const PhotoLight & light);
    Picture Develop() const;

private:
    using Plate = std::vector<Ray>;

    template <class F>
    static void Draw(const Photo::Piece & piece, const Lens & lens, const F & draw);
    Plate Expose(const Lens & lens) const;
    void Shade();
    f32 SunAt(const Coord3f & at) const;
    Paint Lit(const Ray & ray, const Coord3f & at, const Coord3f & way) const;
    Paint Look(const Lens & lens, const Plate & plate, u32 x, u32 y) const;
    Paint Water(const Coord3f & at, const Coord3f & way, f32 depth, const Paint & below,
                const Coord2f & from) const;

    const Photo & m_photo;
    const PhotoLight & m_light;
    Lens m_lens, m_sun, m_mirror;
    Plate m_plate;
    std::vector<f32> m_shadows;     // how near the sun sees something
    std::vector<Paint> m_mirrored;  // what the water shows
};

PhotoLab::PhotoLab(const Photo & photo, const PhotoLight & light) : m_photo(photo), m_light(light) {
    const u32 fine = photo.m_camera.fine;
    m_lens = {photo.m_camera.eye,
              photo.m_right,
              photo.m_up,
              photo.m_ahead,
              {photo.m_dims.x * fine, photo.m_dims.y * fine},
              {photo.m_scale.x * static_cast<f32>(fine), photo.m_scale.y * static_cast<f32>(fine)}};
    Shade();
    if (light.water.a > 0) {
        m_mirror = m_lens;
        m_mirror.dims = photo.m_dims, m_mirror.scale = photo.m_scale, m_mirror.isMirrored = true;
        const Plate plate = Expose(m_mirror);
        for (u32 i = 0; i < plate.size(); ++i)
            m_mirrored.push_back(Look(m_mirror, plate, i % m_mirror.dims.x, i / m_mirror.dims.x));
    }
    m_plate = Expose(m_lens);
}

template <class F>
void PhotoLab::Draw(const Photo::Piece & piece, const Lens & lens, const F & draw) {
    std::vector<Corner> corners;
    for (const PhotoVertex & vertex : piece.vertices)
        corners.push_back({lens.Enter(vertex.at), vertex.normal, {vertex.art.x, vertex.art.y, 0}});
    for (usize i = 0; i + 2 < piece.indices->size(); i += 3) {
        Corner cut[4];  // what lies before the eye
        u32 count = 0;
        for (u32 n = 0; n < 3; ++n) {
            const Corner &from = corners[(*piece.indices)[i + n]],
                         &to = corners[(*piece.indices)[i + (n + 1) % 3]];
            const f32 here = from.at.z - NEAREST, there = to.at.z - NEAREST;
            if (here > 0 || lens.isFlat) cut[count++] = from;
            if ((here > 0) != (there > 0) && !lens.isFlat)
                cut[count++] = Mix(from, to, here / (here - there));
        }
        for (u32 n = 2; n < count; ++n) draw(cut[0], cut[n - 1], cut[n]);
    }
}

// The level of a picture in which a texel is about as large as a ray.
static u32 LevelOf(const PhotoArt & art, const Lens & lens, const Corner & a, const Corner & b,
                   const Corner & c) {
    const auto area = [](const auto & p, const auto & q, const auto & r) {
        return std::fabs((q.x - p.x) * (r.y - p.y) - (r.x - p.x) * (q.y - p.y));
    };
    const f32 texels = area(a.art, b.art, c.art) * static_cast<f32>(art.dims.x * art.dims.y);
    const f32 rays =
        area(lens.Texel(a.at, 1 / a.at.z), lens.Texel(b.at, 1 / b.at.z), lens.Texel(c.at, 1 / c.at.z));
    return texels > rays ? static_cast<u32>(0.5f * std::log2(texels / std::max(rays, 1e-3f)) + 0.3f) : 0;
}

PhotoLab::Plate PhotoLab::Expose(const Lens & lens) const {
    Plate plate(usize{lens.dims.x} * lens.dims.y);
    const auto rayAt = [&](u32 x, u32 y) -> Ray & { return plate[usize{y} * lens.dims.x + x]; };
    for (const Photo::Piece & piece : m_photo.m_pieces) {
        const PhotoSurface * const surface = piece.surface;
        Draw(piece, lens, [&](const Corner & a, const Corner & b, const Corner & c) {
            const u32 level = surface ? LevelOf(surface->art, lens, a, b, c) : 0;
            Fill(
                lens, a, b, c, surface && surface->isCut, [&](u32 x, u32 y) { return rayAt(x, y).near; },
                [&](u32 x, u32 y, f32 near, const auto & mix) {
                    if (lens.isMirrored &&  // below the water
                        lens.eye.z +
                                lens.Way(static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f).z / near <
                            0)
                        return;
                    Ray ray = {
                        near, mix([](const Corner & k) { return k.normal; }), {0, 0, 0, 0}, {0, 0, 0, 0}};
                    if (surface) {
                        const Coord3f art = mix([](const Corner & k) { return k.art; });
                        ray.color = surface->art.At(art, level);
                        if (surface->isCut && ray.color.a < 0.5f) return;
                        ray.color.a = surface->isLit ? 1 : 0.5f;
                        if (surface->light.dims.x) ray.light = surface->light.At(art, level);
                    }
                    rayAt(x, y) = ray;
                });
        });
    }
    return plate;
}

void PhotoLab::Shade() {
    constexpr u32 SIDE = 2048;
    m_sun.ahead = m_light.sun * -1.0f;
    m_sun.right = Unit(Cross(VEC_UP, m_sun.ahead)), m_sun.up = Cross(m_sun.ahead, m_sun.right);
    m_sun.eye = m_photo.m_camera.target + m_light.sun * (FARTHEST / 2);
    m_sun.dims = {SIDE, SIDE}, m_sun.isFlat = true;
    m_sun.scale.x = m_sun.scale.y = SIDE / 2 / m_light.shadowReach;
    m_shadows.resize(usize{SIDE} * SIDE);
    const auto nearAt = [&](u32 x, u32 y) -> f32 & { return m_shadows[usize{y} * SIDE + x]; };
    for (const Photo::Piece & piece : m_photo.m_pieces) {
        const PhotoSurface * const surface = piece.surface;
        Draw(piece, m_sun, [&](const Corner & a, const Corner & b, const Corner & c) {
            Fill(m_sun, a, b, c, true, nearAt, [&](u32 x, u32 y, f32 near, const auto & mix) {
                if (surface && surface->isCut &&
                    surface->art.At(mix([](const Corner & k) { return k.art; }), 1).a < 0.5f)
                    return;
                nearAt(x, y) = near;
            });
        });
    }
}

f32 PhotoLab::SunAt(const Coord3f & at) const {  // 0 in the shadow
    constexpr u32 SOFT = 3;
    const Coord3f place = m_sun.Enter(at);
    const Coord2f texel = m_sun.Texel(place, 1);
    const f32 side = static_cast<f32>(m_sun.dims.x);
    if (!(texel.x > SOFT && texel.x < side - SOFT && texel.y > SOFT && texel.y < side - SOFT)) return 1;
    const f32 near = FARTHEST - place.z + 1.2f / m_sun.scale.x;
    u32 free = 0;
    for (u32 i = 0; i < SOFT * SOFT; ++i)
        free += m_shadows[(static_cast<usize>(texel.y) + i / SOFT - 1) * m_sun.dims.x +
                          static_cast<usize>(texel.x) + i % SOFT - 1] <= near;
    return static_cast<f32>(free) / (SOFT * SOFT);
}

static Paint Times(const Paint & a, const Paint & b) { return {a.r * b.r, a.g * b.g, a.b * b.b, a.a}; }

Paint PhotoLab::Lit(const Ray & ray, const Coord3f & at, const Coord3f & way) const {
    const f32 size = 1 / (ray.near * m_lens.scale.y);
    const Paint color = ray.color.a > 0 ? ray.color : m_light.ground(at, size);
    if (ray.color.a == 0.5f) return color + ray.light;
    const f32 facing = MathDot3(ray.normal, m_light.sun);
    const f32 sun = facing > 0 ? facing * SunAt(at + ray.normal * (2.5f / m_sun.scale.x)) : 0;
    Paint light = m_light.ambient * (0.68f - 0.32f * ray.normal.z) + m_light.sunlight * sun;
    for (const PhotoLamp & lamp : m_light.lamps) {
        const Coord3f there = lamp.at - at;
        const f32 far = Length(there);
        if (far < lamp.reach)
            light = light + lamp.color * (Clamp(0.35f + 0.65f * MathDot3(ray.normal, there) / far) *
                                          (1 - far / lamp.reach) * (1 - far / lamp.reach));
    }
    const f32 edge = std::pow(1 - std::fabs(MathDot3(ray.normal, way)), 3.0f);
    return Times(color, light) + m_light.edge * edge + ray.light;
}

Paint PhotoLab::Water(const Coord3f & at, const Coord3f & way, f32 depth, const Paint & below,
                      const Coord2f & from) const {
    const f32 far = Length(at - m_lens.eye), calm = 1 / (1 + far * 0.0012f);
    const f32 wave = 2 * Noise(at.x * 0.011f + 500, at.y * 0.026f + 500, 1024, 3) - 1,
              ripple = 2 * Noise(at.x * 0.045f + 500, at.y * 0.10f + 500, 1024, 4) - 1;
    const f32 slope = (wave + 0.7f * ripple) * calm;
    const Coord2f where = {from.x + slope * 9, from.y + std::fabs(slope) * 16};
    const u32 x = static_cast<u32>(Clamp(where.x, 0, static_cast<f32>(m_mirror.dims.x) - 1)),
              y = static_cast<u32>(Clamp(where.y, 0, static_cast<f32>(m_mirror.dims.y) - 1));
    const Paint & mirrored = m_mirrored[usize{y} * m_mirror.dims.x + x];
    const f32 steep = Clamp(std::fabs(way.z) + 0.12f * slope);
    const Paint under = Mix(below, m_light.water * (m_light.ambient.g + 0.5f * m_light.sunlight.g),
                            1 - std::exp(-depth / 46));
    const Paint water = Mix(under, mirrored, 0.10f + 0.62f * std::pow(1 - steep, 2.4f));
    const f32 surf = Smooth(17, 5, depth + 7 * ripple);
    return Mix(water, Paint{0.86f, 0.88f, 0.88f} * (m_light.ambient.g + 0.35f * m_light.sunlight.g),
               0.7f * surf);
}

Paint PhotoLab::Look(const Lens & lens, const Plate & plate, u32 x, u32 y) const {
    const Ray & ray = plate[usize{y} * lens.dims.x + x];
    const Coord3f ahead = lens.Way(static_cast<f32>(x) + 0.5f, static_cast<f32>(y) + 0.5f), way = Unit(ahead);
    const f32 far = ray.near > 0 ? 1 / ray.near : FARTHEST;
    const Coord3f real = lens.isMirrored ? Coord3f{way.x, way.y, -way.z} : way;
    const auto under = [&](const Coord3f & at) {
        if (!(ray.near > 0) && !m_light.sky) return Paint{0, 0, 0, 0};
        Paint seen = ray.near > 0 ? Lit(ray, lens.isMirrored ? Coord3f{at.x, at.y, -at.z} : at, real)
                                  : m_light.sky(real);
        seen.a = 1;
        return seen;
    };
    Coord3f at = lens.eye + ahead * far;
    Paint paint = under(at);
    if (m_light.water.a > 0 && !lens.isMirrored && at.z > 0 && ahead.z > 0) {
        const f32 surface = -lens.eye.z / ahead.z;
        const f32 depth = at.z;
        at = lens.eye + ahead * surface;
        const f32 fine = static_cast<f32>(m_photo.m_camera.fine);
        paint = Water(at, way, depth, paint, {static_cast<f32>(x) / fine, static_cast<f32>(y) / fine});
        paint.a = 1;
    } else if (!(ray.near > 0)) {
        return paint;
    }
    const f32 alpha = paint.a;
    const f32 haze = Clamp((Length(at - lens.eye) - m_light.fogStart) / (m_light.fogEnd - m_light.fogStart));
    paint = Mix(paint, m_light.fog, haze);
    paint.a = alpha;
    return paint;
}

Picture PhotoLab::Develop() const {
    const u32 fine = m_photo.m_camera.fine;
    return PicturePaint(
        m_photo.m_dims.x, m_photo.m_dims.y,
        [&](f32 u, f32 v) {
            const u32 left = static_cast<u32>(u * static_cast<f32>(m_photo.m_dims.x)) * fine,
                      top = static_cast<u32>(v * static_cast<f32>(m_photo.m_dims.y)) * fine;
            Paint sum = {0, 0, 0, 0};
            for (u32 i = 0; i < fine * fine; ++i) {
                const Paint p = Look(m_lens, m_plate, left + i % fine, top + i / fine);
                sum = sum + Paint{Clamp(p.r), Clamp(p.g), Clamp(p.b)} * p.a;
                sum.a += p.a;
            }
            if (sum.a <= 0) return Paint{0, 0, 0, 0};
            const f32 share = 1 / sum.a;
            return Paint{sum.r * share, sum.g * share, sum.b * share, sum.a / static_cast<f32>(fine * fine)};
        },
        false);
}

Picture Photo::Take(const PhotoLight & light) const { return PhotoLab(*this, light).Develop(); }
