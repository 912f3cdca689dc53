#include "sandbox/builder/model/still.h"
#include <algorithm>

namespace {

struct Hit {
    const StillPart * part;
    f32 depth;
};

class Sight {
public:
    Sight(const std::vector<StillPart> & parts, const StillView & view) : m_parts(parts), m_view(view) {
        constexpr f32 DEGREE = 0.017453293f;
        const f32 turn = view.turn * DEGREE, above = view.above * DEGREE;
        const Coord3f ahead = {-std::sin(turn), std::cos(turn), 0};
        m_right = {std::cos(turn), std::sin(turn), 0};
        m_towards = ahead * std::cos(above) + VEC_UP * std::sin(above);
        m_up = VEC_UP * std::cos(above) - ahead * std::sin(above);
    }

    Coord2f Point(const Coord3f & p) const {
        return {m_view.at.x - MathDot3(p, m_right) * m_view.unit / m_view.wide,
                m_view.at.y - MathDot3(p, m_up) * m_view.unit};
    }

    // Which parts a square of texels may show, and from which depth on.
    std::vector<Hit> Find(f32 x, f32 y, f32 side) const {
        std::vector<Hit> found;
        const f32 reach = side * 0.75f * std::max(m_view.wide, 1.0f) / m_view.unit;
        for (const StillPart & part : m_parts) {
            f32 depth = m_view.reach;
            while (depth > -m_view.reach) {
                const f32 d = part.solid.Distance(Place(x, y, depth));
                if (d < reach) break;
                depth -= std::max((d - reach) * 0.8f, 0.2f);
            }
            if (depth > -m_view.reach) found.push_back({&part, std::min(depth + reach, m_view.reach)});
        }
        return found;
    }
    Paint Look(f32 x, f32 y, const std::vector<Hit> & found) const {
        const f32 touch = 0.13f / m_view.unit;
        Hit hit = {nullptr, -m_view.reach};
        for (const Hit & begin : found)
            for (f32 depth = begin.depth; depth > hit.depth;) {
                const f32 d = begin.part->solid.Distance(Place(x, y, depth));
                if (d < touch) {
                    hit = {begin.part, depth};
                    break;
                }
                depth -= d * 0.8f;
            }
        if (!hit.part) return {0, 0, 0, 0};
        Paint paint = Mix(Shade(*hit.part, Place(x, y, hit.depth)), m_view.haze,
                          m_view.haze.a * Smooth(0, -90, hit.depth));
        paint.a = 1;
        return paint;
    }

private:
    Coord3f Place(f32 x, f32 y, f32 depth) const {
        const f32 across = (m_view.at.x - x) * m_view.wide / m_view.unit;
        return m_right * across + m_up * ((m_view.at.y - y) / m_view.unit) + m_towards * depth;
    }
    f32 Distance(const Coord3f & p) const {
        f32 d = 1e9f;
        for (const StillPart & part : m_parts) d = std::min(d, part.solid.Distance(p));
        return d;
    }
    f32 Shadow(const Coord3f & from, const Coord3f & light) const {  // soft, 1: none
        f32 least = 1;
        for (f32 way = 0.7f; way < 22 && least > 0;) {
            const f32 d = Distance(from + light * way);
            least = std::min(least, 5 * d / way);
            way += std::max(d, 0.6f);
        }
        return Clamp(least);
    }
    Paint Shade(const StillPart & part, const Coord3f & at) const {
        const Coord3f light = Unit(m_right * 0.55f + m_towards * 0.60f + VEC_UP * 0.62f);
        const Coord3f normal = part.solid.Normal(at, 0.1f);
        f32 closed = 0;
        for (const f32 step : {0.8f, 2.0f, 4.0f})
            closed += Clamp(1 - Distance(at + normal * step) / step) / 3;
        const Coat coat = part.paint({at, normal, 1 - closed, 1});
        const f32 facing = std::max(MathDot3(normal, light), 0.0f),
                  lit = facing > 0 ? facing * Shadow(at + normal * 0.2f, light) : 0,
                  shine = std::pow(std::max(MathDot3(normal, Unit(light + m_towards)), 0.0f), 30.0f) * 0.22f *
                          lit;
        const f32 edge = std::pow(1 - Clamp(MathDot3(normal, m_towards)), 3.0f) *
                         Smooth(-0.7f, 0.5f, MathDot3(normal, m_up - m_right)) * (1 - closed);
        const Paint & under = coat.under;  // in the sun's last light, and in the sky's
        return {under.r * (0.28f + 1.20f * lit) + shine + m_view.behind.r * edge + coat.over.r,
                under.g * (0.32f + 1.06f * lit) + shine + m_view.behind.g * edge + coat.over.g,
                under.b * (0.42f + 0.86f * lit) + shine + m_view.behind.b * edge + coat.over.b, 1};
    }

    const std::vector<StillPart> & m_parts;
    const StillView & m_view;
    Coord3f m_right;  // the model's, as it is seen
    Coord3f m_up;
    Coord3f m_towards;  // who looks
};

}  // namespace

Picture StillPaint(u32 width, u32 height, const std::vector<StillPart> & parts, const StillView & view) {
    constexpr u32 BLOCK = 8;
    const u32 fine = view.fine;
    const f32 step = 1 / static_cast<f32>(fine);
    const Sight sight(parts, view);
    Picture picture = {width, height, std::vector<u32>(usize{width} * height)};
    std::vector<Hit> found;
    for (u32 top = 0; top < height; top += BLOCK)
        for (u32 left = 0; left < width; left += BLOCK) {
            found = sight.Find(static_cast<f32>(left) + BLOCK / 2, static_cast<f32>(top) + BLOCK / 2, BLOCK);
            if (found.empty()) continue;
            for (u32 y = top; y < std::min(top + BLOCK, height); ++y)
                for (u32 x = left; x < std::min(left + BLOCK, width); ++x) {
                    Paint sum = {0, 0, 0, 0};
                    f32 count = 0;
                    Paint first = {};
                    // Where the first and the last ray see the same, so do those between them.
                    for (u32 ray = 0; ray < fine * fine; ++ray) {
                        const u32 i = ray == 0 ? 0 : fine * fine - ray;
                        const Paint p = sight.Look(
                            static_cast<f32>(x) + (static_cast<f32>(i % fine) + 0.5f) * step,
                            static_cast<f32>(y) + (static_cast<f32>(i / fine) + 0.5f) * step, found);
                        sum = {sum.r + Clamp(p.r) * p.a, sum.g + Clamp(p.g) * p.a, sum.b + Clamp(p.b) * p.a,
                               sum.a + p.a};
                        ++count;
                        if (ray == 0) first = p;
                        if (ray == 1 && p.a == first.a &&
                            std::max({std::fabs(p.r - first.r), std::fabs(p.g - first.g),
                                      std::fabs(p.b - first.b)}) < 0.05f)
                            break;
                    }
                    if (sum.a <= 0) continue;
                    const auto channel = [](f32 value) {
                        return static_cast<u32>(Clamp(value) * 255 + 0.5f);
                    };
                    picture.argb[usize{y} * width + x] = channel(sum.a / count) << 24 |
                                                         channel(sum.r / sum.a) << 16 |
                                                         channel(sum.g / sum.a) << 8 | channel(sum.b / sum.a);
                }
        }
    return picture;
}

Coord2f StillPoint(const StillView & view, const Coord3f & at) {
    const std::vector<StillPart> none;
    return Sight(none, view).Point(at);
}
