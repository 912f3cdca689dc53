// avthing.h - what gadgets and things on the ground do, as the server tells it.
//
// A gadget stands idle until the server sets it in motion: a chest opens, a gate rises, a catapult throws. What it does
// has a moment, which its animation tells (AV_EVENT_EXECUTE): only then its stone flies, and only then is seen what was
// bound to it.
//
// A thing on the ground is an agent too. It can be bound, before it is there, to who will drop it: a chest that opens, a
// beast that dies. One that somebody picks up stays until he has bent down for it.
//
// All of this is for the clients of gadgets, items and characters, and for scenes. An agent without such a view is let be.
#pragma once
#include "qv/agentview/avapi.h"
#include "qv/composite/cps.h"

// --- Gadgets ----------------------------------------------------------------------------------------

constexpr u32 AV_GADGET_ANIMATE_ACTIVATION =
    0x2;  // the animation is seen from its start; else it has happened already
constexpr u32 AV_GADGET_ANIMATE_RETURN = 0x4;  // the same for the way back to rest
constexpr u32 AV_GADGET_REPEATS = 0x8;

void AvGadgetActivate(u32 agent, u32 mode);
void AvGadgetIdle(u32 agent, u32 mode);
void AvGadgetLaunch(u32 agent);  // what follows flies when the arm lets go
// key: the server's, by which its landing is told. effect: what flies (consteffect.h).
void AvGadgetProjectile(u32 agent, u32 key, f32 seconds, u32 effect, const MapPos & target);
void AvGadgetProjectileHit(u32 agent, u32 key, u32 damageKind);  // the harm that it does is told next

u32 AvGadgetGetFlags(u32 agent);  // of its row
void AvGadgetSetDisabled(u32 agent, bool isDisabled);
void AvGadgetSetTeamColor(u32 agent, u32 teamColor);  // 0: its own
void AvGadgetSetTeam(u32 agent, u32 team);            // the colours or the tabard of its first party

// --- On the ground ----------------------------------------------------------------------------------

u32 AvItemGetId(u32 agent);  // 0: there is none
void AvItemSetOwner(u32 agent, u32 owner);
void AvItemReload(u32 agent);  // what it is has changed
void AvItemRemove(u32 agent);  // unless somebody is picking it up
void AvItemBind(u32 agent, u32 maker);
void AvItemBindPicker(u32 agent, u32 picker);

// --- Figures ----------------------------------------------------------------------------------------
//
// Statues of people, dressed and larger than life. They are no agents.

constexpr u32 AV_MANNEQUINS = 64;
void AvMannequinSet(u32 index, u32 appearance, u32 count, const CpsSummaryItem * items);
void AvMannequinPlace(u32 index, const Coord3f & position, const Coord2f & facing);
void AvMannequinClear(u32 index);  // its place stays

// --- Events

struct ItemPickedUp {
    u32 item;
};
