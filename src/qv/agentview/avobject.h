// avobject.h - gadgets and items on the ground, as the server reports them.
//
// A gadget is idle until the server activates it: a chest opens, a gate rises, a catapult fires. Its animation has an
// event for the moment of execution (AV_EVENT_EXECUTE), at which the projectile is launched, and the items bound to
// the gadget appear.
//
// Items on the ground are agents, too. Before an item appears, it can be bound to the agent that will drop it, such
// as a chest or a dying monster. An item that a character picks up remains until the character has bent down for it.
//
// Called by qv/gadget, qv/item and qv/char, and by cinematics. Calls for an agent without such a view do nothing.
#pragma once
#include "qv/agentview/avapi.h"
#include "qv/composite/cps.h"

// --- Gadgets ----------------------------------------------------------------------------------------

constexpr u32 AV_GADGET_ANIMATE_ACTIVATION = 0x2;  // plays the animation; else it is at its end
constexpr u32 AV_GADGET_ANIMATE_RETURN = 0x4;      // the same, when it returns to idle
constexpr u32 AV_GADGET_LOOP = 0x8;

void AvGadgetActivate(u32 agent, u32 mode);
void AvGadgetIdle(u32 agent, u32 mode);
void AvGadgetLaunch(u32 agent);  // the projectiles reported next are launched by this animation
// key: the server's id, which AvGadgetProjectileHit repeats. effect: the projectile's model (consteffect.h).
void AvGadgetProjectile(u32 agent, u32 key, f32 seconds, u32 effect, const MapPos & target);
void AvGadgetProjectileHit(u32 agent, u32 key, u32 damageKind);  // call it before the damage events

u32 AvGadgetGetFlags(u32 agent);  // of the gadget's data
void AvGadgetSetDisabled(u32 agent, bool isDisabled);
void AvGadgetSetTeamColor(u32 agent, u32 teamColor);  // 0: the model's own
void AvGadgetSetTeam(u32 agent, u32 team);  // takes the colour or the tabard of the team's first party

// --- Items on the ground ----------------------------------------------------------------------------

u32 AvItemGetId(u32 agent);  // 0: none
void AvItemSetOwner(u32 agent, u32 owner);
void AvItemReload(u32 agent);  // after a change of the item
void AvItemRemove(u32 agent);  // unless a character is picking it up
void AvItemBind(u32 agent, u32 source);
void AvItemBindPicker(u32 agent, u32 picker);

// --- Mannequins -------------------------------------------------------------------------------------
//
// Statues of characters with equipment, larger than life. They are not agents.

constexpr u32 AV_MANNEQUINS = 64;
void AvMannequinSet(u32 index, u32 appearance, u32 count, const CpsSummaryItem * items);
void AvMannequinPlace(u32 index, const Coord3f & position, const Coord2f & facing);
void AvMannequinClear(u32 index);  // keeps the position

// --- Events

struct ItemPickedUp {
    u32 item;
};
