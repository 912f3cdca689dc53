/*
 * Keeps lines and pings in world positions, ages them and turns them into sprite geometry for the
 * current view. The player's strokes run through BeginLine, MovePen and EndLine, which write
 * points into the shared map of lines and queue positions as grid knots. Update sends that queue
 * at intervals, advances the ages and drops what has expired. Other players' lines and the route
 * enter the same map, so they share its ageing, expiry and drawing.
 */
#include "qv/ui/game/compass/compasscanvas.h"
#include "base/archive/filepath.h"
#include "engine/gr/math/grvec.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avapi.h"
#include "qv/char/chclimap.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/compass/compassart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <numbers>

constexpr u32 RED = 0xFFFF0000, PALE_YELLOW = 0xFFFFFF20;
constexpr u32 ROUTE_LINE = ~0u;
constexpr u32 RGB_MASK = 0xFFFFFF;
// Sets both the shortest time between two fixed points in MovePen and the pace at which AddKnots
// reveals received ones; the two must agree for a line to replay at its drawn speed.
constexpr f32 SECONDS_PER_KNOT = 0.025f;
constexpr f32 SEND_INTERVAL_SECONDS = 0.25f;
constexpr f32 LINE_SECONDS = 5, PING_SECONDS = 3;
constexpr f32 MAX_RADIUS = 0.375f;  // fraction of the disc; slightly smaller than the map
constexpr u32 MAX_PINGS = 8, MAX_POINTS = 8000;

CompassCanvas::CompassCanvas(FrameId frame)
    : m_frame(frame), m_ribbon(COMPASS_ART_DOTS), m_dots(COMPASS_ART_PING, GR_TEXOP_ADD_BY_ALPHA),
      // Mipmaps would blur the ring's edge.
      m_waves(COMPASS_ART_WAVE, GR_TEXOP_ADD_BY_ALPHA, GR_TEXTURE_NO_MIPS) {}

void CompassCanvas::AddContent() const {
    const HGrModel ribbon = m_ribbon.Model(), pings[] = {m_waves.Model(), m_dots.Model()};
    FrameContentAddModels(m_frame, 1, &ribbon, FRAME_LAYER_FACE);
    FrameContentAddModels(m_frame, ArrayLength(pings), pings, FRAME_LAYER_OVERLAY);
}

// --- the player's drawing

static Coord2i ToKnot(const Coord2f & position) {
    // Limits each coordinate to the range of a signed 16-bit number. Rounding to the grid loses
    // detail: 200 / 96 gives knot 2, which AddKnots turns back into 192.
    constexpr f32 MAX_KNOT_COORDINATE = 32767;
    const auto toKnotCoordinate = [=](f32 coordinate) {
        return MathRoundToInt(
            std::clamp(coordinate / KNOT_GRID_SIZE, -MAX_KNOT_COORDINATE, MAX_KNOT_COORDINATE));
    };
    return {toKnotCoordinate(position.x), toKnotCoordinate(position.y)};
}

void CompassCanvas::QueueKnot(const Coord2f & position) { m_unsentKnots.push_back(ToKnot(position)); }

void CompassCanvas::SendQueuedKnots() {
    // Each message carries the same line number, so the receiver's AddKnots appends later parts to
    // the first. An empty queue sends nothing.
    for (usize sentCount = 0; sentCount < m_unsentKnots.size(); sentCount += MAX_DRAW_KNOTS)
        CharCliDrawMinimapSend(
            m_playerLineNumber,
            static_cast<u32>(std::min<usize>(m_unsentKnots.size() - sentCount, MAX_DRAW_KNOTS)),
            m_unsentKnots.data() + sentCount);
    m_unsentKnots.clear();
}

void CompassCanvas::BeginLine(const Coord2f & position) {
    // Large enough that a number's previous line has expired when it is reused.
    constexpr u32 MAX_LINE_NUMBER = 64;
    // Queued knots hold no line number; they go out under the current one. A new line must wait
    // until Update has sent the rest of the last one, or that rest would join the new line.
    if (m_isDrawing || !m_unsentKnots.empty() || !HasSpaceForPoints()) return;
    // Runs from 1 to 64 and starts again: 64 % 64 + 1 gives 1.
    m_playerLineNumber = m_playerLineNumber % MAX_LINE_NUMBER + 1;
    m_isDrawing = true;
    m_secondsSincePoint = 0;
    // the start, and the point that follows the pointer
    GetPlayerLine() = {.color = UI_WHITE, .points = {{position, 0}, {position, 0}}};
}

// The last point follows the pointer; at intervals it becomes fixed and a new one is added. Small movements still
// count as a click: the hand may shake, and a move event also occurs when another frame appears under the pointer.
void CompassCanvas::MovePen(const Coord2f & position) {
    constexpr f32 CLICK_DISTANCE = 200;
    if (!m_isDrawing) return;
    std::vector<Point> & points = GetPlayerLine().points;
    const bool isClick =
        !points.empty() && points.size() <= 2 &&
        std::hypot(position.x - points[0].position.x, position.y - points[0].position.y) < CLICK_DISTANCE;
    if (points.empty() || isClick || m_secondsSincePoint <= SECONDS_PER_KNOT || !HasSpaceForPoints()) {
        if (!points.empty()) points.back() = {position, 0};
        return;
    }
    m_secondsSincePoint = 0;
    // The start is queued only when the first point becomes fixed. Until then a press has queued
    // nothing, which lets EndLine tell a click from a line.
    if (m_unsentKnots.empty() && points.size() == 2) QueueKnot(points[0].position);
    points.push_back({position, 0});
    QueueKnot(position);
}

void CompassCanvas::EndLine(const Coord2f & position) {
    if (!std::exchange(m_isDrawing, false)) return;
    Line & line = GetPlayerLine();
    if (!line.points.empty()) line.points.back() = {position, 0};
    QueueKnot(position);
    // A click has only the start and the pointer's point, and one unsent knot, queued just above.
    // That knot still goes out, and a single knot under a new line number becomes a ping in the
    // receiver's AddKnots.
    if (line.points.size() > 2 || m_unsentKnots.size() != 1) return;
    m_lines.erase({LOCAL_PLAYER, m_playerLineNumber});  // a click
    AddPing(position, RED);
}

// --- other players' drawings

bool CompassCanvas::HasSpaceForPoints() const {
    // Counts all lines, the route included. Callers test before they add, so one message can take
    // the total past the limit.
    usize pointCount = 0;
    for (const auto & [id, line] : m_lines) pointCount += line.points.size();
    return pointCount < MAX_POINTS;
}

void CompassCanvas::AddKnots(u32 agent, u32 lineNumber, u32 count, const Coord2i * knots) {
    const auto toPosition = [&](u32 i) {
        return Coord2f{static_cast<f32>(knots[i].x) * KNOT_GRID_SIZE,
                       static_cast<f32>(knots[i].y) * KNOT_GRID_SIZE};
    };
    // Must be read before operator[] below creates the entry.
    const bool isNewLine = !m_lines.contains({agent, lineNumber});
    if (isNewLine && count == 1) return AddPing(toPosition(0), RED);
    if (!HasSpaceForPoints()) return;
    // The ages start at -0.025, -0.05 and so on, so the tenth point reaches age 0 after 0.25
    // seconds, the interval between two sends.
    Line & line = m_lines[{agent, lineNumber}];
    line.color = UI_WHITE;
    // Negative ages let the points appear one after the other, as they were drawn.
    for (u32 i = 0; i < count; ++i)
        line.points.push_back({toPosition(i), -SECONDS_PER_KNOT * static_cast<f32>(i + 1)});
}

void CompassCanvas::AddPing(const Coord2f & position, u32 color, u32 agent) {
    if (m_pings.size() >= MAX_PINGS) return;
    m_pings.push_back({.position = position, .color = color, .agent = agent, .ageSeconds = 0});
    if (FrameIsVisible(m_frame)) SndPlay(FilePath(COMPASS_SOUND_PING), SND_TYPE_UI | SND_FLAG_NO_HANDLE);
}

void CompassCanvas::SetRoute(u32 count, const Coord2f * positions) {
    // Replaces the whole route. Its points show at once and expire like drawn ones unless the
    // route is set again; a count of 0 leaves an empty line, which the next Update erases.
    Line & line = m_lines[{ROUTE_LINE, ROUTE_LINE}];
    line = {.color = PALE_YELLOW, .points = {}};
    for (u32 i = 0; i < std::min(count, MAX_POINTS); ++i) line.points.push_back({positions[i], 0});
}

// --- updates

std::vector<CompassCanvas::CurvePoint> CompassCanvas::GetVisiblePoints(const CompassView & view,
                                                                       const Line & line) {
    std::vector<CurvePoint> points;
    for (const Point & point : line.points) {
        if (point.ageSeconds < -SECONDS_PER_KNOT) break;  // The following points are not visible yet.
        // Opacity climbs from 0 to 1 in the 0.025 seconds before age 0, then falls slowly at
        // first: 0.75 at 2.5 seconds, 0 at 5.
        const f32 ageFraction = std::max(point.ageSeconds, 0.0f) / LINE_SECONDS;
        points.push_back(
            {CompassClampOffset(view.WorldToOffset(point.position), MAX_RADIUS),
             point.ageSeconds < 0 ? 1 + point.ageSeconds / SECONDS_PER_KNOT : 1 - ageFraction * ageFraction});
    }
    return points;
}

// One coordinate of a Catmull-Rom spline from p1 (t = 0) to p2 (t = 1).
static f32 EvaluateSpline(f32 p0, f32 p1, f32 p2, f32 p3, f32 t, f32 * slope) {
    // Coefficients of a cubic that equals p1 at t = 0 and p2 at t = 1, with slope (p2 - p0) / 2 at
    // p1. Neighbouring pieces share that slope, so the curve has no corner where they meet.
    const f32 a = (3 * p1 - p0 - 3 * p2 + p3) / 2, b = p0 - 2.5f * p1 + 2 * p2 - p3 / 2, c = (p2 - p0) / 2;
    *slope = (3 * a * t + 2 * b) * t + c;
    return ((a * t + b) * t + c) * t + p1;
}

// Draws a spline through all points, with four quads between two points.
void CompassCanvas::AddLine(const CompassView & view, const Line & line) {
    constexpr u32 STEPS = 4;
    constexpr f32 HALF_WIDTH = 1.92f;
    const std::vector<CurvePoint> points = GetVisiblePoints(view, line);
    const usize count = points.size();
    if (count < 2) return;
    Coord2f previousDirection = {};
    u32 vertexPairCount = 0;
    const auto addVertexPair = [&](const Coord2f & offset, Coord2f direction, f32 opacity, f32 v) {
        direction = MathNormalizeCopy2(direction);
        // A sharp turn would swap the two sides of the ribbon and twist the quad, so a direction
        // more than 90 degrees from the last one is reversed. The first pair compares with zero
        // and stays as it is.
        if (direction.x * previousDirection.x + direction.y * previousDirection.y < 0)
            direction = {-direction.x, -direction.y};
        previousDirection = direction;
        // The spline can swing beyond its points, so their own clamping in GetVisiblePoints is not
        // enough.
        const Coord2f framePoint = view.OffsetToFrame(CompassClampOffset(offset, MAX_RADIUS));
        const u32 alpha = static_cast<u32>(std::clamp(opacity, 0.0f, 1.0f) * 255);
        const u32 color = (line.color & RGB_MASK) | alpha << 24, firstVertex = m_ribbon.VertexCount();
        m_ribbon.AddVertex({framePoint.x + direction.y * HALF_WIDTH, framePoint.y - direction.x * HALF_WIDTH},
                           color, {0, v});
        m_ribbon.AddVertex({framePoint.x - direction.y * HALF_WIDTH, framePoint.y + direction.x * HALF_WIDTH},
                           color, {0.5f, v});
        if (vertexPairCount++) {
            m_ribbon.AddTriangle(firstVertex - 2, firstVertex, firstVertex - 1);
            m_ribbon.AddTriangle(firstVertex - 1, firstVertex, firstVertex + 1);
        }
    };
    for (usize i = 0; i < count; ++i) {
        // At the ends, the end point stands in for missing neighbours: with two points A and B,
        // the first piece uses A, A, B, B.
        const Coord2f &p0 = points[i ? i - 1 : 0].offset, &p1 = points[i].offset,
                      &p2 = points[std::min(i + 1, count - 1)].offset,
                      &p3 = points[std::min(i + 2, count - 1)].offset;
        const bool isLast = i + 1 == count;
        for (u32 step = 0; step < (isLast ? 1 : STEPS); ++step) {
            const f32 t = static_cast<f32>(step) / STEPS;
            Coord2f direction;
            const f32 x = EvaluateSpline(p0.x, p1.x, p2.x, p3.x, t, &direction.x),
                      y = EvaluateSpline(p0.y, p1.y, p2.y, p3.y, t, &direction.y);
            const f32 nextOpacity = points[std::min(i + 1, count - 1)].opacity;
            // v changes only within the first and the last quad and stays at 0.25 between them, so
            // a longer line stretches just the middle of the image.
            addVertexPair({x, y}, direction, points[i].opacity + t * (nextOpacity - points[i].opacity),
                          isLast      ? 0.5f
                          : i || step ? 0.25f
                                      : 0);
        }
    }
}

void CompassCanvas::AddWave(const CompassView & view, const Coord2f & centre, f32 radiusFraction, u32 color) {
    constexpr u32 SEGMENTS = 16;
    constexpr f32 SEGMENT_ANGLE = 2 * std::numbers::pi_v<f32> / SEGMENTS;
    const u32 centreVertex = m_waves.VertexCount();
    const auto addVertex = [&](f32 x, f32 y) {
        // The ring grows through its texture coordinates, not its geometry: a point COMPASS_RADIUS
        // * radiusFraction right of the centre gets 0.5 + 0.5, the edge of the image. The fraction
        // must not be 0, which MIN_FRACTION in AddPings ensures.
        const f32 scale = 1 / (2 * COMPASS_RADIUS * radiusFraction);
        m_waves.AddVertex(view.OffsetToFrame({x, y}), color,
                          {0.5f + (x - centre.x) * scale, 0.5f + (y - centre.y) * scale});
    };
    // The vertices are those of the disc, which clips the ring. Its centre may be outside.
    addVertex(0, 0);
    for (u32 i = 0; i < SEGMENTS; ++i) {
        const f32 angle = SEGMENT_ANGLE * static_cast<f32>(i);
        addVertex(COMPASS_RADIUS * std::cos(angle), COMPASS_RADIUS * std::sin(angle));
        m_waves.AddTriangle(centreVertex, centreVertex + 1 + i, centreVertex + 1 + (i + 1) % SEGMENTS);
    }
}

void CompassCanvas::AddPings(const CompassView & view) {
    constexpr f32 DOT_HALF_SIZE = 9.6f, DOT_FADE_START = 2, LATER_WAVES_FRACTION = 0.4f,
                  AGENT_PING_FRACTION = 0.5f, MIN_FRACTION = 0.001f;
    for (const Ping & ping : m_pings) {
        // The fractional part of the age restarts each second, and with it a new wave, which fades
        // as it grows.
        const f32 progress = ping.ageSeconds - std::floor(ping.ageSeconds), opacity = 1 - progress * progress;
        const Coord2f offset = view.WorldToOffset(ping.position);
        const auto toColor = [&](f32 alpha) {
            return (ping.color & RGB_MASK) | static_cast<u32>(static_cast<f32>(ping.color >> 24) * alpha)
                                                 << 24;
        };
        // An agent's ping at age 1.5 has a wave of 0.5 * 0.4 * 0.5 = 0.1 of the radius.
        const f32 radiusFraction = progress * (ping.ageSeconds > 1 ? LATER_WAVES_FRACTION : 1) *
                                   (ping.agent ? AGENT_PING_FRACTION : 1);
        AddWave(view, offset, std::max(radiusFraction, MIN_FRACTION), toColor(opacity));
        // The dot of a distant ping is held near the edge, while its wave spreads from the true
        // offset. After two seconds the dot fades together with the wave.
        m_dots.Add(view.OffsetToFrame(CompassClampOffset(offset, MAX_RADIUS)), DOT_HALF_SIZE,
                   toColor(ping.ageSeconds > DOT_FADE_START ? opacity : 1));
    }
}

void CompassCanvas::Update(f32 seconds) {
    m_secondsSincePoint += seconds;
    m_secondsSinceSend += seconds;
    if (m_secondsSinceSend >= SEND_INTERVAL_SECONDS) {
        m_secondsSinceSend = 0;
        SendQueuedKnots();
    }
    for (auto line = m_lines.begin(); line != m_lines.end();) {
        std::vector<Point> & points = line->second.points;
        const bool isBeingDrawn = m_isDrawing && line->first == LineId{LOCAL_PLAYER, m_playerLineNumber};
        for (Point & point : points) point.ageSeconds += seconds;
        if (isBeingDrawn && !points.empty())
            points.back().ageSeconds = 0;  // the pointer holds the last point
        // Lines hold their oldest points first, so expired ones are at the front and a line
        // vanishes from its start.
        const auto firstUnexpired = std::find_if(points.begin(), points.end(), [](const Point & point) {
            return point.ageSeconds <= LINE_SECONDS;
        });
        points.erase(points.begin(), firstUnexpired);
        line = points.empty() ? m_lines.erase(line) : std::next(line);
    }
    for (Ping & ping : m_pings) {
        ping.ageSeconds += seconds;
        // A ping whose agent is gone keeps its last position here and is removed below.
        if (!ping.agent || !AvValidate(ping.agent)) continue;
        const Coord3f agentPosition = AvGetPosition(ping.agent);
        ping.position = {agentPosition.x, agentPosition.y};
    }
    m_pings.remove_if([](const Ping & ping) {
        return ping.ageSeconds > PING_SECONDS || (ping.agent && !AvValidate(ping.agent));
    });
}

void CompassCanvas::UpdateModels(const CompassView & view) {
    for (const auto & [id, line] : m_lines) AddLine(view, line);
    AddPings(view);
    m_ribbon.UpdateModel(), m_dots.UpdateModel(), m_waves.UpdateModel();
}
