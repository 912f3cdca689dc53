// compasscanvas.h - what players draw on the compass: lines, which fade after some seconds, and pings.
//
// The player's own line is visible immediately. It is sent to the other players in small messages while it is drawn;
// there it grows at the speed at which it was drawn.
#pragma once
#include "qv/ui/game/compass/compassview.h"
#include <list>
#include <map>
#include <vector>

constexpr f32 KNOT_GRID_SIZE = 96;  // network messages contain points in this unit

class CompassCanvas {
public:
    explicit CompassCanvas(FrameId frame);
    void AddContent() const;
    // call it on every tick, also while the compass is hidden, so that lines and pings expire
    void Update(f32 seconds);
    void UpdateModels(const CompassView & view);

    // --- the player's drawing, in world positions
    void BeginLine(const Coord2f & position);
    void MovePen(const Coord2f & position);
    void EndLine(const Coord2f & position);
    bool IsDrawing() const { return m_isDrawing; }

    void AddKnots(u32 agent, u32 lineNumber, u32 count, const Coord2i * knots);  // another player's line
    void AddPing(const Coord2f & position, u32 color, u32 agent = 0);  // agent: the ping follows this agent
    void SetRoute(u32 count, const Coord2f * positions);

private:
    struct Point {
        Coord2f position;
        f32 ageSeconds;  // negative: not visible yet
    };
    struct Line {
        u32 color;
        std::vector<Point> points;
    };
    struct CurvePoint {
        Coord2f offset;
        f32 opacity;
    };
    struct Ping {
        Coord2f position;
        u32 color;
        u32 agent;
        f32 ageSeconds;
    };
    static constexpr u32 LOCAL_PLAYER = 0;  // instead of an agent
    // the drawing agent, and its number of the line
    using LineId = std::pair<u32, u32>;

    void SendQueuedKnots();
    void QueueKnot(const Coord2f & position);
    bool HasSpaceForPoints() const;
    static std::vector<CurvePoint> GetVisiblePoints(const CompassView & view, const Line & line);
    void AddLine(const CompassView & view, const Line & line);
    void AddWave(const CompassView & view, const Coord2f & centre, f32 radiusFraction, u32 color);
    void AddPings(const CompassView & view);
    Line & GetPlayerLine() { return m_lines[{LOCAL_PLAYER, m_playerLineNumber}]; }

    FrameId m_frame;
    std::map<LineId, Line> m_lines;
    std::list<Ping> m_pings;
    bool m_isDrawing = false;
    u32 m_playerLineNumber = 0;
    f32 m_secondsSincePoint = 0;
    f32 m_secondsSinceSend = 0;
    std::vector<Coord2i> m_unsentKnots;
    GmSprites m_ribbon, m_dots, m_waves;
};
