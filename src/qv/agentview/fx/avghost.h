// avghost.h - ghosts: effects that stand in the world by themselves, play one sequence and go.
//
// A ghost is a model at a place, or one that follows an agent, turns to another one, or spans both as a beam. When its
// time is over it sends out no more sparks, and goes with the last of them.
//
//     AvGhost * ghost = AvGhostCreate(model, AV_SEQ_FIRST, 0, position, 0);  // once through its sequence
//     AvGhostFollowAgent(ghost, agent);
//
// A pointer is good until the ghost has ended: who keeps one for longer gives it an infinite life and destroys it
// himself, or lets it forget itself (AvGhostSetWeakPointer). Of files that are still to come, whoever wants the ghost asks again (AvGhostCreateFromFile).
#pragma once
#include "engine/model/model.h"
#include "qv/agentview/fx/avtrigger.h"
#include <limits>

constexpr f32 AV_GHOST_FOREVER = std::numeric_limits<f32>::infinity();

constexpr u32 AV_GHOST_CENTERED = 0x1;   // at the middle of the body
constexpr u32 AV_GHOST_LOAD_SYNC = 0x2;  // its file is read at once
constexpr u32 AV_GHOST_INDICATOR = 0x4;  // for the player alone: hidden with names (AvHide)
constexpr u32 AV_GHOST_WATER = 0x8;      // on the surface, around an agent

// The model stays the caller's. seconds: 0 lets it play its sequence once.
AvGhost * AvGhostCreate(HModel model, u32 sequence, f32 seconds, const Coord3f & position, u32 flags);
AvGhost * AvGhostCreateAtAgent(HModel model, u32 sequence, f32 seconds, u32 agent, u32 flags);
// Null: the file is still to come.
AvGhost * AvGhostCreateFromFile(u32 fileId, u32 sequence, f32 seconds, const Coord3f & position, u32 flags);
void AvGhostDestroy(AvGhost * ghost);                            // at once
void AvGhostEnd(AvGhost * ghost, f32 delay);                     // as it would by itself
void AvGhostSetWeakPointer(AvGhost * ghost, AvGhost ** keeper);  // becomes null when it goes

void AvGhostFollowAgent(AvGhost * ghost, u32 agent);
void AvGhostLinkAgents(AvGhost * ghost, u32 other);  // a beam from the followed agent to this one
void AvGhostFaceAgent(AvGhost * ghost, u32 other);
void AvGhostSetFacing(AvGhost * ghost, const Coord2f & facing);
void AvGhostSetScale(AvGhost * ghost, f32 scale);
void AvGhostSetTeamColor(AvGhost * ghost, u32 teamColor);
void AvGhostPlaySequence(AvGhost * ghost, u32 sequence);  // goes on when it plays already

AvGhost * AvGhostFindWaterEffect(u32 agent);  // null: none that goes on

void AvGhostAnimateAll(f32 seconds, TArray<HGrModel> * renderables);
void AvGhostShutdown();

// The colours of a team for models that have a slot for them.
void AvModelSetTeamColor(HModel model, u32 teamColor);
