// avsound.h - sounds of agents: footsteps, gear, and hits, which depend on the weapon and on the victim's armour.
//
// All sounds are positional. isFocus: the character that the camera follows is involved, so the sound has priority.
#pragma once
#include "engine/model/model.h"
#include "engine/sound/sound.h"
#include "qv/agentview/avkeys.h"

void AvSoundInit();

// Returns one of the model's files for the key, chosen at random. 0: it has none.
u32 AvSoundPickFile(HModel model, u32 key);

void AvSoundPlayModelKey(HModel model, AvSoundKey key, const Coord3f & position, bool isFocus = false);
void AvSoundPlayFile(u32 fileId, const Coord3f & position, bool isFocus);
void AvSoundPlayFootstep(HModel model, u32 foot, u32 stepClass, u32 tileType, const Coord3f & position,
                         bool isFocus);  // foot: 0 left, 1 right

// Materials, as far as they sound different. One bit each.
constexpr u32 AV_SOUND_PLAIN = 0x8;  // the default
constexpr u32 AV_SOUND_LEATHER = 0x2;
constexpr u32 AV_SOUND_METAL = 0x20;
constexpr u32 AV_SOUND_CHAIN = 0x40;
constexpr u32 AV_SOUND_CLOTH = 0x200;
u32 AvSoundGetMaterials(u32 modelFlags);  // MDL_FLAG_..., also of composites

void AvSoundPlayGear(u32 foot, u32 materials, const Coord3f & position, bool isFocus);

struct AvHitSound {
    u32 hitClass = 0;  // 0: sounds of the attacker's model, 1 to 7: weapons, above: kinds of damage
    u32 materials = AV_SOUND_PLAIN;
    bool isHeavy = false;
    bool isFatal = false;
};
void AvSoundPlayHit(HModel attacker, const AvHitSound & hit, const Coord3f & position, f32 distanceScale,
                    bool isFocus);
void AvSoundPlayIncoming(f32 secondsToImpact, const Coord3f & attacker, const Coord3f & target, bool isFocus);
void AvSoundPlayImpact(const AvHitSound & hit, u32 defence, const Coord3f & position, bool isFocus);
void AvSoundPlaySkillEnd(const Coord3f & position, bool isFocus);

u32 AvSoundHitClassFromDamage(u32 damageKind);
