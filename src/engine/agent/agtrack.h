// agtrack.h - keeps the predicted agents close to what the server says.
//
// Of everybody else it remembers the last seconds of his walk in the server's world, and looks where he was at the
// predicted time: who is a little off gets the right way, who is far off is put there. Of the player's own character it
// remembers his own walk: while the server follows that, nothing is corrected; when it does not, he follows the server as
// all others do.
#pragma once
#include "engine/agent/agagent.h"
#include <vector>

class AgentTracker {
public:
    void OnMove(const CAgent & agent);  // after each change of somebody's walk
    void OnRemove(u32 agent);
    void Update(u32 ms);      // each frame
    void Control(u32 agent);  // he goes by the player's steps
    void Release(u32 agent);  // ... by the server's
    void SetOwn(u32 agent) { m_own = agent; }
    bool IsJustTaken(u32 agent) const;  // by the player: the server may still do what it did with him before
    bool IsOwn(u32 agent) const { return agent == m_own; }  // he looks where the player wants

private:
    struct Step {  // a walk that begins, or a rest
        u32 time;
        AgentPoint point;
        Coord2f velocity;
        f32 maxSpeed;
        f32 moveSpeed;
        u32 facing;
        AgentPoint target;  // where he wanted to go, or rests

        bool IsMoving() const { return velocity.x != 0 || velocity.y != 0; }
    };
    struct Track {
        bool isControlled = false;
        std::vector<Step> steps;          // the oldest first
        AgentPoint end = AgentNoPoint();  // of the last one
        u32 endTime = 0;
        u32 takenTime = 0;  // when the player took him, by the server's clock

        const AgentPoint & EndOf(usize step) const {
            return step + 1 < steps.size() ? steps[step + 1].point : end;
        }
        u32 EndTimeOf(usize step) const { return step + 1 < steps.size() ? steps[step + 1].time : endTime; }
        AgentPoint At(usize step, u32 time) const;
        void ForgetBefore(usize step) { steps.erase(steps.begin(), steps.begin() + static_cast<i64>(step)); }
    };
    struct Place {  // where he was, and where he was going
        AgentPoint point;
        AgentPoint end = AgentNoPoint();
        f32 moveSpeed = 0;  // 0: he was going nowhere
        u32 facing = 0;
    };

    Track & Get(u32 agent);
    void Record(Track * track, const CAgent & agent);
    bool FollowsPlayer(Track * track, const CAgent & agent) const;
    Place FindPlace(Track * track, const CAgent & agent, const AgentPoint & point, u32 time) const;
    void Correct(Track * track, CAgent * agent, u32 time);
    void Settle(const CAgent & own, u32 ms);

    std::vector<Track> m_tracks;  // by agent
    u32 m_own = 0;                // the player's character
    u32 m_restMs = 0;             // so long he has stood, here and there
};
