// agtrack.h - keeps the predicted agents close to their state on the server.
//
// For most agents, the tracker records their last seconds of movement on the server, and determines their state at
// the predicted time. Small differences are corrected by a new path, large ones by a teleport. For the player's own
// character, it records the path that the player has chosen. As long as the server follows that path, nothing is
// corrected; otherwise the character follows the server, too.
#pragma once
#include "engine/agent/agagent.h"
#include <vector>

class AgentTracker {
public:
    void OnMove(const CAgent & agent);  // call after each change of an agent's movement
    void OnRemove(u32 agent);
    void Update(u32 ms);                    // call once per frame
    void StartPlayerControl(u32 agent);     // the player controls the movement
    void ReturnControlToServer(u32 agent);  // the server controls it
    void SetControlledAgent(u32 agent) { m_controlledAgent = agent; }
    bool HasPlayerJustTakenControl(u32 agent) const;  // the server may still execute an earlier order
    // The agent whose direction the player controls.
    bool IsControlledAgent(u32 agent) const { return agent == m_controlledAgent; }

private:
    struct HistoryEntry {  // start of a movement, or of standing
        u32 time;
        AgentPoint point;
        Coord2f velocity;
        f32 maxSpeed;
        f32 moveSpeed;
        u32 facing;
        AgentPoint goal;  // target of the movement, or the position if the agent stands

        bool IsMoving() const { return velocity.x != 0 || velocity.y != 0; }
    };
    struct Track {
        bool isPlayerControlled = false;
        std::vector<HistoryEntry> history;     // the oldest first
        AgentPoint end = AgentInvalidPoint();  // end of the last movement
        u32 endTime = 0;
        u32 controlStartTime = 0;  // when the player took control, on the server's clock

        const AgentPoint & GetEnd(usize index) const {
            return index + 1 < history.size() ? history[index + 1].point : end;
        }
        u32 GetEndTime(usize index) const {
            return index + 1 < history.size() ? history[index + 1].time : endTime;
        }
        AgentPoint GetPosition(usize index, u32 time) const;
        void RemoveEntriesBefore(usize index) {
            history.erase(history.begin(), history.begin() + static_cast<i64>(index));
        }
    };
    struct ServerState {  // position and target of the agent on the server
        AgentPoint point;
        AgentPoint target = AgentInvalidPoint();
        f32 moveSpeed = 0;  // 0: it was not moving
        u32 facing = 0;
        Coord2f velocity = {};
    };

    Track & GetTrack(u32 agent);
    void RecordMovement(Track * track, const CAgent & agent);
    bool TryMatchPlayerPath(Track * track, const CAgent & agent) const;
    ServerState FindServerState(Track * track, const CAgent & agent, const AgentPoint & point,
                                u32 time) const;
    void CorrectMovement(Track * track, CAgent * agent, u32 time);
    void ReturnControlWhenIdle(const CAgent & agent, u32 ms);

    std::vector<Track> m_tracks;  // by agent
    u32 m_controlledAgent = 0;    // the player's character
    u32 m_idleMs = 0;             // how long it has been standing in both worlds
};
