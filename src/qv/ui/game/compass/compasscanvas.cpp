#include "qv/ui/game/compass/compasscanvas.h"
#include "base/archive/filepath.h"
#include "engine/gr/math/grvec.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <numbers>

constexpr u32 WHITE = 0xFFFFFFFF, RED = 0xFFFF0000, PALE_YELLOW = 0xFFFFFF20;
constexpr u32 ROUTE = ~0u;
constexpr f32 KNOT = 96;            // units
constexpr f32 KNOT_EVERY = 0.025f;  // seconds
constexpr f32 SEND_EVERY = 0.25f;
constexpr f32 LINE_LIFE = 5, PING_LIFE = 3;
constexpr f32 REACH = 0.375f;  // of the disc: a little inside the map
constexpr u32 MOST_PINGS = 8, MOST_POINTS = 8000;

CompassCanvas::CompassCanvas(FrameId frame)
    : m_frame(frame), m_ribbon(COMPASS_ART_DOTS), m_dots(COMPASS_ART_PING, GR_TEXOP_ADD_BY_ALPHA),
      m_waves(COMPASS_ART_WAVE, GR_TEXOP_ADD_BY_ALPHA, GR_TEXTURE_NO_MIPS) {}  // else its edge is not clear

void CompassCanvas::AddContent() const {
    const HGrModel ribbon = m_ribbon.Model(), pings[] = {m_waves.Model(), m_dots.Model()};
    FrameContentAddModels(m_frame, 1, &ribbon, FRAME_LAYER_FACE);
    FrameContentAddModels(m_frame, ArrayLength(pings), pings, FRAME_LAYER_OVERLAY);
}

// --- The player draws -------------------------------------------------------------------------------

static Coord2i KnotAt(const Coord2f & place) {
    constexpr f32 FARTHEST = 32767;
    const auto part = [=](f32 at) { return MathRoundToInt(std::clamp(at / KNOT, -FARTHEST, FARTHEST)); };
    return {part(place.x), part(place.y)};
}

void CompassCanvas::Queue(const Coord2f & place) { m_unsent.push_back(KnotAt(place)); }

void CompassCanvas::Send() {
    for (usize at = 0; at < m_unsent.size(); at += MAX_DRAW_KNOTS)
        CharCliDrawMinimapSend(m_ownPath,
                               static_cast<u32>(std::min<usize>(m_unsent.size() - at, MAX_DRAW_KNOTS)),
                               m_unsent.data() + at);
    m_unsent.clear();
}

void CompassCanvas::Begin(const Coord2f & place) {
    constexpr u32 PATHS = 64;  // until a number comes again, all that had it is gone
    if (m_isDrawing || !m_unsent.empty() || !HasRoom()) return;
    m_ownPath = m_ownPath % PATHS + 1;
    m_isDrawing = true;
    m_sinceKnot = 0;
    Own() = {WHITE, {{place, 0}, {place, 0}}};
}

// The last point follows the pointer; from time to time it stays, and a new one goes on. While he clicks, his hand may move
// a little; and moves are also told when something else has come under the pointer.
void CompassCanvas::Go(const Coord2f & place) {
    constexpr f32 STILL = 200;
    if (!m_isDrawing) return;
    std::vector<Point> & points = Own().points;
    const bool isClick = !points.empty() && points.size() <= 2 &&
                         std::hypot(place.x - points[0].place.x, place.y - points[0].place.y) < STILL;
    if (points.empty() || isClick || m_sinceKnot <= KNOT_EVERY || !HasRoom()) {
        if (!points.empty()) points.back() = {place, 0};
        return;
    }
    m_sinceKnot = 0;
    if (m_unsent.empty() && points.size() == 2) Queue(points[0].place);
    points.push_back({place, 0});
    Queue(place);
}

void CompassCanvas::End(const Coord2f & place) {
    if (!std::exchange(m_isDrawing, false)) return;
    Line & line = Own();
    if (!line.points.empty()) line.points.back() = {place, 0};
    Queue(place);
    if (line.points.size() > 2 || m_unsent.size() != 1) return;
    m_lines.erase({0, m_ownPath});  // it was a click
    AddPing(place, RED);
}

// --- Others do --------------------------------------------------------------------------------------

bool CompassCanvas::HasRoom() const {
    usize points = 0;
    for (const auto & [id, line] : m_lines) points += line.points.size();
    return points < MOST_POINTS;
}

void CompassCanvas::AddKnots(u32 agent, u32 path, u32 count, const Coord2i * knots) {
    const auto place = [&](u32 i) {
        return Coord2f{static_cast<f32>(knots[i].x) * KNOT, static_cast<f32>(knots[i].y) * KNOT};
    };
    const bool isNew = !m_lines.contains({agent, path});
    if (isNew && count == 1) return AddPing(place(0), RED);
    if (!HasRoom()) return;
    Line & line = m_lines[{agent, path}];
    line.color = WHITE;
    for (u32 i = 0; i < count; ++i) line.points.push_back({place(i), -KNOT_EVERY * static_cast<f32>(i + 1)});
}

void CompassCanvas::AddPing(const Coord2f & place, u32 color, u32 agent) {
    if (m_pings.size() >= MOST_PINGS) return;
    m_pings.push_back({place, color, agent, 0});
    if (FrameIsVisible(m_frame)) SndPlay(FilePath(COMPASS_SOUND_PING), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
}

void CompassCanvas::SetRoute(u32 count, const Coord2f * places) {
    Line & line = m_lines[{ROUTE, ROUTE}];
    line = {PALE_YELLOW, {}};
    for (u32 i = 0; i < std::min(count, MOST_POINTS); ++i) line.points.push_back({places[i], 0});
}

// --- A frame ----------------------------------------------------------------------------------------

// A soft curve through all points, a quad for each quarter of the way between two.
void CompassCanvas::ShowLine(const CompassView & view, const Line & line) {
    constexpr u32 STEPS = 4;
    constexpr f32 HALF_WIDTH = 1.92f;
    struct Shown {
        Coord2f at;
        f32 strength;
    };
    std::vector<Shown> points;
    for (const Point & point : line.points) {
        if (point.age < -KNOT_EVERY) break;  // the rest comes later
        const f32 old = std::max(point.age, 0.0f) / LINE_LIFE;
        points.push_back({CompassPullIn(view.Offset(point.place), REACH),
                          point.age < 0 ? 1 + point.age / KNOT_EVERY : 1 - old * old});
    }
    const usize count = points.size();
    if (count < 2) return;
    Coord2f previous = {};
    u32 pairs = 0;
    const auto add = [&](const Coord2f & offset, Coord2f way, f32 strength, f32 v) {
        way = MathNormalizeCopy2(way);
        if (way.x * previous.x + way.y * previous.y < 0) way = {-way.x, -way.y};
        previous = way;
        const Coord2f at = view.Point(CompassPullIn(offset, REACH));
        const u32 alpha = static_cast<u32>(std::clamp(strength, 0.0f, 1.0f) * 255);
        const u32 color = (line.color & 0xFFFFFF) | alpha << 24, first = m_ribbon.VertexCount();
        m_ribbon.AddVertex({at.x + way.y * HALF_WIDTH, at.y - way.x * HALF_WIDTH}, color, {0, v});
        m_ribbon.AddVertex({at.x - way.y * HALF_WIDTH, at.y + way.x * HALF_WIDTH}, color, {0.5f, v});
        if (pairs++) {
            m_ribbon.AddTriangle(first - 2, first, first - 1);
            m_ribbon.AddTriangle(first - 1, first, first + 1);
        }
    };
    for (usize i = 0; i < count; ++i) {
        const Coord2f &p0 = points[i ? i - 1 : 0].at, &p1 = points[i].at,
                      &p2 = points[std::min(i + 1, count - 1)].at,
                      &p3 = points[std::min(i + 2, count - 1)].at;
        const auto curve = [&](f32 Coord2f::* c, f32 s, f32 * slope) {
            const f32 a = (3 * p1.*c - p0.*c - 3 * p2.*c + p3.*c) / 2,
                      b = p0.*c - 2.5f * p1.*c + 2 * p2.*c - p3.*c / 2, d = (p2.*c - p0.*c) / 2;
            *slope = (3 * a * s + 2 * b) * s + d;
            return ((a * s + b) * s + d) * s + p1.*c;
        };
        const bool isLast = i + 1 == count;
        for (u32 step = 0; step < (isLast ? 1 : STEPS); ++step) {
            const f32 s = static_cast<f32>(step) / STEPS;
            Coord2f way;
            const f32 x = curve(&Coord2f::x, s, &way.x), y = curve(&Coord2f::y, s, &way.y);
            const f32 next = points[std::min(i + 1, count - 1)].strength;
            add({x, y}, way, points[i].strength + s * (next - points[i].strength),
                isLast      ? 0.5f
                : i || step ? 0.25f
                            : 0);
        }
    }
}

// A ring around a place that may lie beyond the disc, at whose edge it is cut. share: of the disc, that it fills.
void CompassCanvas::AddWave(const CompassView & view, const Coord2f & offset, f32 share, u32 color) {
    constexpr u32 SEGMENTS = 16;
    constexpr f32 TURN = 2 * std::numbers::pi_v<f32> / SEGMENTS;
    const u32 middle = m_waves.VertexCount();
    const auto add = [&](f32 x, f32 y) {
        const f32 scale = 1 / (2 * COMPASS_RADIUS * share);
        m_waves.AddVertex(view.Point({x, y}), color,
                          {0.5f + (x - offset.x) * scale, 0.5f + (y - offset.y) * scale});
    };
    add(0, 0);
    for (u32 i = 0; i < SEGMENTS; ++i) {
        const f32 angle = TURN * static_cast<f32>(i);
        add(COMPASS_RADIUS * std::cos(angle), COMPASS_RADIUS * std::sin(angle));
        m_waves.AddTriangle(middle, middle + 1 + i, middle + 1 + (i + 1) % SEGMENTS);
    }
}

void CompassCanvas::ShowPings(const CompassView & view) {
    constexpr f32 DOT = 9.6f, DOT_FADES = 2, LATER = 0.4f, FOLLOWING = 0.5f, LEAST = 0.001f;
    for (const Ping & ping : m_pings) {
        const f32 part = ping.age - std::floor(ping.age), left = 1 - part * part;
        const Coord2f offset = view.Offset(ping.place);
        const auto color = [&](f32 strength) {
            return (ping.color & 0xFFFFFF) | static_cast<u32>(static_cast<f32>(ping.color >> 24) * strength)
                                                 << 24;
        };
        const f32 share = part * (ping.age > 1 ? LATER : 1) * (ping.agent ? FOLLOWING : 1);
        AddWave(view, offset, std::max(share, LEAST), color(left));
        m_dots.Add(view.Point(CompassPullIn(offset, REACH)), DOT, color(ping.age > DOT_FADES ? left : 1));
    }
}

void CompassCanvas::Age(f32 seconds) {
    m_sinceKnot += seconds;
    m_sinceSend += seconds;
    if (m_sinceSend >= SEND_EVERY) {
        m_sinceSend = 0;
        Send();
    }
    for (auto each = m_lines.begin(); each != m_lines.end();) {
        std::vector<Point> & points = each->second.points;
        const bool isDrawn = m_isDrawing && each->first == LineId{0, m_ownPath};
        for (Point & point : points) point.age += seconds;
        if (isDrawn && !points.empty()) points.back().age = 0;  // the pointer holds it
        const auto young = std::find_if(points.begin(), points.end(),
                                        [](const Point & point) { return point.age <= LINE_LIFE; });
        points.erase(points.begin(), young);
        each = points.empty() ? m_lines.erase(each) : std::next(each);
    }
    for (Ping & ping : m_pings) {
        ping.age += seconds;
        if (!ping.agent || !AvValidate(ping.agent)) continue;
        const Coord3f at = AvGetPosition(ping.agent);
        ping.place = {at.x, at.y};
    }
    m_pings.remove_if(
        [](const Ping & ping) { return ping.age > PING_LIFE || (ping.agent && !AvValidate(ping.agent)); });
}

void CompassCanvas::Show(const CompassView & view) {
    for (const auto & [id, line] : m_lines) ShowLine(view, line);
    ShowPings(view);
    m_ribbon.Show(), m_dots.Show(), m_waves.Show();
}
