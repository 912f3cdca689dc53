// agagent.h - an agent in one of the two worlds.
//
// An agent stands still, or moves in a straight line from one point to the next; it may also rotate. Its timer fires
// at its next event: the end of the movement or rotation, a new grid cell, an obstacle, or the contact with another
// agent.
//
// An undefined point has infinite coordinates. Times are on the clock of the agent's world; 0: none.
#pragma once
#include "engine/agent/agent.h"
#include "engine/agent/aggrid.h"
#include "engine/agent/agrecord.h"

struct AgentWorld;

enum AgentWorldId : u32 {
    WORLD_SYNC,   // the state on the server
    WORLD_ASYNC,  // the state that the player sees
    AGENT_WORLDS,
};

enum AgentFlag : u32 {
    AGENT_FLAG_COLLIDE = 0x1,
    AGENT_FLAG_INVISIBLE = 0x2,            // other agents neither see it nor collide with it
    AGENT_FLAG_PERSISTENT_ROTATION = 0x4,  // keeps rotating while it moves
    AGENT_FLAG_PASS_NEAR_TARGET = 0x8,     // does not stop when an obstacle covers its target
    AGENT_FLAGS = 0xFFFF,                  // set by the server; the others are internal
    INTERNAL_FLAG_DESTROYING = 0x10000,    // removed, but its module has not been notified yet
    INTERNAL_FLAG_IN_WORLD = 0x20000,
    INTERNAL_FLAG_DETOUR = 0x40000,  // is moving around an obstacle
};

constexpr u32 AGENT_NEVER = 0x1FFFFFFF;  // ms

bool AgentIsValidPoint(const AgentPoint & point);
bool AgentIsSamePoint(const AgentPoint & a, const AgentPoint & b);  // also compares the plane
AgentPoint AgentInvalidPoint();

class CAgent final : public AgentTimer {
public:
    // msg: with times on this world's clock.
    CAgent(AgentWorldId world, const AgentAddMsg & msg, const AgentClient & client);
    ~CAgent() override;

    bool IsMoving() const { return m_timeStopMovement != 0; }
    bool IsInWorld() const { return m_flags & INTERNAL_FLAG_IN_WORLD; }
    bool IsDestroying() const { return m_flags & INTERNAL_FLAG_DESTROYING; }

    AgentPoint PointAt(u32 time) const;
    Coord2f FacingAt(u32 time) const;
    u32 PositionChecksum() const;
    void FillAddMsg(AgentAddMsg * msg) const;  // with times on this world's clock

    static constexpr u32 KEEP_PLANE = ~0u;
    void MoveTo(const AgentPoint & target, u32 targetAgent = 0, u32 currentPlane = KEEP_PLANE);
    void Stop();
    void Place(const AgentPoint & point);
    void SetFacing(const Coord2f & direction, u32 mode);  // AgentFacing
    void SetMoveSpeed(f32 moveSpeed, u32 facing);         // applies to the next MoveTo
    void SetMaxSpeed(f32 maxSpeed);
    void SetFlags(u32 flags);
    void SetTeamToken(u32 token);
    void Rotate(f32 targetAngle, f32 rate);
    void StopRotation();
    void EnterOrLeaveGrid();  // leaves it if the agent is invisible
    // Call after the grid was cleared.
    void ResetGridCells() { std::fill(std::begin(m_cells), std::end(m_cells), AgentCells{}); }
    void BindTo(CAgent * target);  // moves along with the target; null: ends this
    void Remove();
    bool CanStartTowards(const AgentPoint & from, const Coord2f & to) const;

    const u32 id;
    const AgentWorldId world;
    const u32 def;
    const AgentClient client;
    u32 ownerData;
    u32 moveNotifyParam = 0;
    u32 rotateNotifyParam = 0;

    // State for the tracker, and for the agent in the other world.
    const AgentPoint & Point() const { return m_point; }
    const AgentPoint & SegmentPoint() const { return m_segmentPoint; }
    const AgentPoint & TargetPoint() const { return m_targetPoint; }
    const Coord2f & Velocity() const { return m_velocity; }
    f32 MaxSpeed() const { return m_maxSpeed; }
    f32 MoveSpeed() const { return m_moveSpeed; }
    u32 FacingMode() const { return m_facingMode; }
    u32 StopTime() const { return m_timeStopMovement; }
    u32 TeamToken() const { return m_teamToken; }

private:
    void Fire() override;

    u32 Now() const;
    AgentPoint Extrapolate(u32 time) const;
    f32 AngleAt(u32 time) const;
    void Rebase();
    enum SegmentKind : bool {
        DIRECT,
        DETOUR
    };
    enum SegmentFacing : bool {
        KEEP_FACING,
        UPDATE_FACING
    };
    void StartSegment(const AgentPoint & point, SegmentKind kind, SegmentFacing facing);
    void StopAt(const AgentPoint & point);
    void EndSegment(u32 time, AgentPoint * point);
    void EndRotation(u32 time);
    void Schedule(u32 time);
    void Notify(u32 code, u32 param, u32 sourceId = 0) const;

    // agcontact.cpp: grid cells, obstacles and other agents. The functions return true if the cells or the path have
    // changed.
    struct Contact {
        f32 distSq;
        Coord2f offset;
        Coord2f velocity;  // velocity of the other agent, relative to this one
        f32 contactDistSq;
    };
    bool UpdateGrid(u32 time, const AgentPoint & point);
    bool CheckObstacles(u32 time, const AgentPoint & point);
    enum ContactDirection : bool {
        APPROACHING,
        ANY_DIRECTION
    };
    enum ContactUpdate : bool {
        KEEP_CONTACT_TIME,  // only the grid cells have changed
        RECALCULATE
    };
    bool CheckAgents(u32 time, const AgentPoint & point, ContactUpdate update = RECALCULATE,
                     ContactDirection direction = APPROACHING);
    void UpdateNeighbours(u32 time, const AgentPoint & point, ContactUpdate update = RECALCULATE,
                          ContactDirection direction = APPROACHING);
    bool IsObstacle(const AgentWorld & agentWorld, const CAgent & other) const;
    bool CanCollide(const CAgent & other, u32 time, const AgentPoint & point, ContactDirection direction,
                    Contact * contact) const;
    void HandleContact(u32 time, const AgentPoint & point, const CAgent & other, f32 contactDistSq);
    bool TryDetour(u32 time, const AgentPoint & point, const Coord2f & blocker, f32 contactDistSq);
    AgentPoint FindDetour(const AgentPoint & point, const Coord2f & blocker, f32 contactDistSq) const;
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
    AgentPoint m_point = AgentInvalidPoint();
    AgentPoint m_segmentPoint = AgentInvalidPoint();
    AgentPoint m_targetPoint = AgentInvalidPoint();
    u32 m_targetAgent = 0;
    Coord2f m_velocity = {};
    Coord2f m_facingDir;
    u32 m_facingMode;
    f32 m_rotationRate = 0;
    f32 m_targetAngle = 0;
    f32 m_boundingRadius;
    f32 m_teamRadius;
    u32 m_teamToken;
    u32 m_sightRadiusCount = 0;
    AgentCells m_cells[AGENT_GRID_LAYERS];

    TArray<CAgent *> m_boundAgents;  // agents that move along with this one
    CAgent * m_bindTarget = nullptr;
};
