// compasscanvas.h - what players draw on the compass: lines that fade after some seconds, and pings.
//
// One's own line is shown at once, and goes to the others in small messages while it is drawn. Theirs grow as fast as they
// were drawn.
#pragma once
#include "qv/ui/game/compass/compassview.h"
#include <list>
#include <map>
#include <vector>

class CompassCanvas {
public:
    explicit CompassCanvas(FrameId frame);
    void AddContent() const;
    void Age(f32 seconds);  // also while nothing is drawn: what comes meanwhile must go again
    void Show(const CompassView & view);

    // The player draws. Places are in the world.
    void Begin(const Coord2f & place);
    void Go(const Coord2f & place);
    void End(const Coord2f & place);
    bool IsDrawing() const { return m_isDrawing; }

    void AddKnots(u32 agent, u32 path, u32 count, const Coord2i * knots);  // of somebody else
    void AddPing(const Coord2f & place, u32 color, u32 agent = 0);         // agent: follows him
    void SetRoute(u32 count, const Coord2f * places);

private:
    struct Point {
        Coord2f place;
        f32 age;  // negative: not drawn yet
    };
    struct Line {
        u32 color;
        std::vector<Point> points;
    };
    struct Ping {
        Coord2f place;
        u32 color;
        u32 agent;
        f32 age;
    };
    using LineId = std::pair<u32, u32>;  // who draws, 0 the player; and his number for it

    void Send();
    void Queue(const Coord2f & place);
    bool HasRoom() const;
    void ShowLine(const CompassView & view, const Line & line);
    void AddWave(const CompassView & view, const Coord2f & offset, f32 share, u32 color);
    void ShowPings(const CompassView & view);
    Line & Own() { return m_lines[{0, m_ownPath}]; }

    FrameId m_frame;
    std::map<LineId, Line> m_lines;
    std::list<Ping> m_pings;
    bool m_isDrawing = false;
    u32 m_ownPath = 0;
    f32 m_sinceKnot = 0;  // seconds
    f32 m_sinceSend = 0;
    std::vector<Coord2i> m_unsent;
    GmSprites m_ribbon, m_dots, m_waves;
};
