// avghost.h - ghosts: visual effects in the world that are not part of an agent's model.
//
// A ghost is a model that plays one sequence. It stays at a position, or follows an agent, faces another agent, or is
// a beam between two agents. At its end it emits no more particles, and is destroyed when the last one has faded.
//
//     AvGhost * ghost = AvGhostCreate(model, AV_SEQ_FIRST, 0, position, 0);  // once through its sequence
//     AvGhostFollowAgent(ghost, agent);
//
// A ghost deletes itself at its end. To keep a pointer, create the ghost with AV_GHOST_FOREVER and destroy it
// yourself, or register the pointer with AvGhostSetWeakPointer.
#pragma once
#include "engine/model/model.h"
#include "qv/agentview/fx/avtrigger.h"
#include <limits>

constexpr f32 AV_GHOST_FOREVER = std::numeric_limits<f32>::infinity();

constexpr u32 AV_GHOST_CENTERED = 0x1;   // at the middle of the agent's body
constexpr u32 AV_GHOST_LOAD_SYNC = 0x2;  // loads the file before it returns
constexpr u32 AV_GHOST_INDICATOR = 0x4;  // a hint for the player: hidden by AvHide, like names
constexpr u32 AV_GHOST_WATER = 0x8;      // on the water's surface, around an agent

// The ghost duplicates the model's handle. seconds: 0 is the length of the sequence.
AvGhost * AvGhostCreate(HModel model, u32 sequence, f32 seconds, const Coord3f & position, u32 flags);
AvGhost * AvGhostCreateAtAgent(HModel model, u32 sequence, f32 seconds, u32 agent, u32 flags);
// Returns null while the file is being downloaded or loaded: try again later.
AvGhost * AvGhostCreateFromFile(u32 fileId, u32 sequence, f32 seconds, const Coord3f & position, u32 flags);
void AvGhostDestroy(AvGhost * ghost);                                 // without fading
void AvGhostEnd(AvGhost * ghost, f32 delay = 0);                      // fades out after the delay in seconds
void AvGhostSetWeakPointer(AvGhost * ghost, AvGhost ** weakPointer);  // set to null with the ghost's end

void AvGhostFollowAgent(AvGhost * ghost, u32 agent);
void AvGhostLinkAgents(AvGhost * ghost, u32 other);  // makes a beam from the followed agent to this one
void AvGhostFaceAgent(AvGhost * ghost, u32 other);
void AvGhostSetFacing(AvGhost * ghost, const Coord2f & facing);
void AvGhostSetScale(AvGhost * ghost, f32 scale);
void AvGhostSetTeamColor(AvGhost * ghost, u32 teamColor);
void AvGhostPlaySequence(AvGhost * ghost, u32 sequence);  // no restart if it is already playing

AvGhost * AvGhostFindWaterEffect(u32 agent);  // null: none, or it is ending

void AvGhostAnimateAll(f32 seconds, TArray<HGrModel> * renderables);
void AvGhostShutdown();

// Recolours the part of the model's texture that shows team colours, if it has one.
void AvModelSetTeamColor(HModel model, u32 teamColor);
