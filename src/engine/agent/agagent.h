// agagent.h - one agent in one of the two worlds.
//
// He stands, or goes straight from one point to the next; he looks somewhere, or turns. His next event - the end of the way
// or the turn, a new cell of the grid, something in his way, somebody whom he touches - is his timer.
//
// A point without a place is infinite. Times are those of his world; 0 is none.
#pragma once
#include "engine/agent/agent.h"
#include "engine/agent/aggrid.h"
#include "engine/agent/agrecord.h"

struct AgentWorld;

enum AgentWorldId : u32 {
    WORLD_SYNC,   // the server's
    WORLD_ASYNC,  // the predicted one
    AGENT_WORLDS,
};

enum AgentFlag : u32 {
    AGENT_FLAG_COLLIDE = 0x1,
    AGENT_FLAG_INVISIBLE = 0x2,            // nobody finds him
    AGENT_FLAG_PERSISTENT_ROTATION = 0x4,  // he may turn while he walks
    AGENT_FLAG_PASS_NEAR_TARGET = 0x8,     // goes on when his target lies behind something
    AGENT_FLAGS = 0xFFFF,                  // the server's; the rest is ours
    INTERNAL_FLAG_DESTROYING = 0x10000,    // removed; his module has not heard of it yet
    INTERNAL_FLAG_IN_WORLD = 0x20000,
    INTERNAL_FLAG_DETOUR = 0x40000,  // he is going round something
};

constexpr u32 AGENT_NEVER = 0x1FFFFFFF;  // milliseconds

bool AgentIsPoint(const AgentPoint & point);
bool AgentIsSamePoint(const AgentPoint & a, const AgentPoint & b);  // plane included
AgentPoint AgentNoPoint();

class CAgent final : public AgentTimer {
public:
    // add: in this world's times.
    CAgent(AgentWorldId world, const AgentAddMsg & add, const AgentClient & client);
    ~CAgent() override;

    bool IsMoving() const { return m_timeStopMovement != 0; }
    bool IsInWorld() const { return m_flags & INTERNAL_FLAG_IN_WORLD; }
    bool IsDestroying() const { return m_flags & INTERNAL_FLAG_DESTROYING; }

    AgentPoint PointAt(u32 time) const;
    Coord2f FacingAt(u32 time) const;
    u32 PositionChecksum() const;
    void Describe(AgentAddMsg * add) const;  // in his world's times

    void MoveTo(const AgentPoint & target, u32 targetAgent = 0, u32 currentPlane = ~0u);
    void Stop();
    void Place(const AgentPoint & point);
    void SetFacing(const Coord2f & direction, u32 facing);
    void SetMoveSpeed(f32 moveSpeed, u32 facing);  // a move follows
    void SetMaxSpeed(f32 maxSpeed);
    void SetFlags(u32 flags);
    void SetTeamToken(u32 token);
    void Rotate(f32 targetAngle, f32 rate);
    void StopRotation();
    void EnterGrid();  // or leaves it: he has become invisible
    void ForgetGrid() { std::fill(std::begin(m_cells), std::end(m_cells), AgentCells{}); }  // a new one comes
    void BindTo(CAgent * target);  // goes wherever that one goes; null: no longer
    void Remove();
    bool IsPathFree(const AgentPoint & from, const Coord2f & to) const;

    const u32 id;
    const AgentWorldId world;
    const u32 def;
    const AgentClient client;
    u32 ownerData;
    u32 moveValue = 0;
    u32 rotateValue = 0;

    // What the tracker records, and the other world's twin reads.
    const AgentPoint & Point() const { return m_point; }
    const AgentPoint & SegmentPoint() const { return m_segmentPoint; }
    const AgentPoint & TargetPoint() const { return m_targetPoint; }
    const Coord2f & Velocity() const { return m_velocity; }
    f32 MaxSpeed() const { return m_maxSpeed; }
    f32 MoveSpeed() const { return m_moveSpeed; }
    u32 Facing() const { return m_facingMode; }
    u32 StopTime() const { return m_timeStopMovement; }
    u32 TeamToken() const { return m_teamToken; }

private:
    void Fire() override;

    u32 Now() const;
    AgentPoint Extrapolate(u32 time) const;
    f32 AngleAt(u32 time) const;
    void Rebase();
    void StartSegment(const AgentPoint & point, bool isDetour, bool appliesFacing);
    void StopAt(const AgentPoint & point);
    void EndSegment(u32 time, AgentPoint * point);
    void EndRotation(u32 time);
    void Schedule(u32 time);
    void Notify(u32 code, u32 param, u32 source = 0) const;

    // agcontact.cpp: what is in his way. True: a cell has changed, or his way.
    struct Contact {
        f32 distSq;
        Coord2f offset;
        Coord2f velocity;  // of the other one against his
        f32 reachSq;
    };
    bool UpdateGrid(u32 time, const AgentPoint & point);
    bool CheckObstacles(u32 time, const AgentPoint & point);
    bool CheckAgents(u32 time, const AgentPoint & point, bool recalc, bool anyApproach = false);
    void UpdateNeighbours(u32 time, const AgentPoint & point, bool recalc, bool anyApproach = false);
    bool Minds(const AgentWorld & here, const CAgent & other) const;
    bool CanTouch(const CAgent & other, u32 time, const AgentPoint & point, bool anyApproach,
                  Contact * contact) const;
    void Touch(u32 time, const AgentPoint & point, const CAgent & other, f32 reachSq);
    bool TryDetour(u32 time, const AgentPoint & point, const Coord2f & blocker, f32 reachSq);
    AgentPoint FindDetour(const AgentPoint & point, const Coord2f & blocker, f32 reachSq) const;
    f32 ContactDistanceSq(const CAgent & other) const;
    Rect2f CollisionRect() const;

    u32 m_flags;
    u32 m_timeGridEvent = 0;
    u32 m_timeObstacleEvent = 0;
    u32 m_timeRadiusEvent = 0;
    u32 m_timeStopMovement = 0;
    u32 m_timeRotationEnd = 0;
    u32 m_pointTime;
    f32 m_maxSpeed;
    f32 m_moveSpeed;
    u32 m_detourCount = 0;
    AgentPoint m_point = AgentNoPoint();
    AgentPoint m_segmentPoint = AgentNoPoint();
    AgentPoint m_targetPoint = AgentNoPoint();
    u32 m_targetAgent = 0;
    Coord2f m_velocity = {};
    Coord2f m_facingDir;
    u32 m_facingMode;
    f32 m_rotationRate = 0;
    f32 m_targetAngle = 0;
    f32 m_boundingRadius;
    f32 m_teamRadius;
    u32 m_teamToken;
    u32 m_sightRadii = 0;  // how many his class has
    AgentCells m_cells[AGENT_GRID_LINKS];

    TArray<CAgent *> m_bound;  // those who go with him
    CAgent * m_bindTarget = nullptr;
};
