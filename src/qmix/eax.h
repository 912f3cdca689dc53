// eax.h - reverb of sound devices: identifiers of the property sets, and their records.
//
// A device groups its properties in sets, each with an identifier. There are five generations of them; outputs use
// the newest that the device has. Devices read the records as bytes: the `static_assert`s protect their sizes.
#pragma once
#include "qmix/reverb.h"

namespace qmix {

enum EaxVersion : u32 {
    EAX_NONE,
    EAX_5,
    EAX_4,
    EAX_3,
    EAX_2
};  // in the order in which outputs try them

constexpr AudioGuid EAX2_LISTENER = {
    0x0306A6A8, 0xB224, 0x11D2, {0x99, 0xE5, 0x00, 0x00, 0xE8, 0xD8, 0xC7, 0x22}};
constexpr AudioGuid EAX2_BUFFER = {
    0x0306A6A7, 0xB224, 0x11D2, {0x99, 0xE5, 0x00, 0x00, 0xE8, 0xD8, 0xC7, 0x22}};
constexpr AudioGuid EAX3_LISTENER = {
    0xA8FA6882, 0xB476, 0x11D3, {0xBD, 0xB9, 0x00, 0xC0, 0xF0, 0x2D, 0xDF, 0x87}};
constexpr AudioGuid EAX3_BUFFER = {
    0xA8FA6881, 0xB476, 0x11D3, {0xBD, 0xB9, 0x00, 0xC0, 0xF0, 0x2D, 0xDF, 0x87}};
constexpr AudioGuid EAX4_CONTEXT = {
    0x1D4870AD, 0x0DEF, 0x43C0, {0xA4, 0x0C, 0x52, 0x36, 0x32, 0x29, 0x63, 0x42}};
constexpr AudioGuid EAX4_SOURCE = {
    0x1B86B823, 0x22DF, 0x4EAE, {0x8B, 0x3C, 0x12, 0x78, 0xCE, 0x54, 0x42, 0x27}};
constexpr AudioGuid EAX4_SLOTS[4] = {
    {0xC4D79F1E, 0xF1AC, 0x436B, {0xA8, 0x1D, 0xA7, 0x38, 0xE7, 0x04, 0x54, 0x69}},
    {0x08C00E96, 0x74BE, 0x4491, {0x93, 0xAA, 0xE8, 0xAD, 0x35, 0xA4, 0x91, 0x17}},
    {0x1D433B88, 0xF0F6, 0x4637, {0x91, 0x9F, 0x60, 0xE7, 0xE0, 0x6B, 0x5E, 0xDD}},
    {0xEFFF08EA, 0xC7D8, 0x44AB, {0x93, 0xAD, 0x6D, 0xBD, 0x5F, 0x91, 0x00, 0x64}},
};
constexpr AudioGuid EAX5_CONTEXT = {
    0x57E13437, 0xB932, 0x4AB2, {0xB8, 0xBD, 0x52, 0x66, 0xC1, 0xA8, 0x87, 0xEE}};
constexpr AudioGuid EAX5_SOURCE = {
    0x5EDF82F0, 0x24A7, 0x4F38, {0x8E, 0x64, 0x2F, 0x09, 0xCA, 0x05, 0xDE, 0xE1}};
constexpr AudioGuid EAX5_SLOTS[4] = {
    {0x91F9590F, 0xC388, 0x407A, {0x84, 0xB0, 0x1B, 0xAE, 0x0E, 0xF7, 0x1A, 0xBC}},
    {0x8F5F7ACA, 0x9608, 0x4965, {0x81, 0x37, 0x82, 0x13, 0xC7, 0xB9, 0xD9, 0xDE}},
    {0x3C0F5252, 0x9834, 0x46F0, {0xA1, 0xD8, 0x5B, 0x95, 0xC4, 0xA0, 0x0A, 0x30}},
    {0xE2EB0EAA, 0xE806, 0x45E7, {0x9F, 0x86, 0x06, 0xC1, 0x57, 0x1A, 0x6F, 0xA3}},
};
constexpr AudioGuid EAX_REVERB_EFFECT = {
    0x0CF95C8F, 0xA3CC, 0x4849, {0xB0, 0xB6, 0x83, 0x2E, 0xCC, 0x18, 0x22, 0xDF}};

// Numbers of properties. EAX_ALL is the complete record of a set.
constexpr u32 EAX_ALL = 1;
constexpr u32 EAX2_LISTENER_ROOM = 2, EAX3_LISTENER_ROOM = 5, EAX4_SLOT_ROOM = 5;
constexpr u32 EAX2_BUFFER_ROOM = 4, EAX3_BUFFER_ROOM = 7, EAX_SOURCE_ROOM = 7;
constexpr u32 EAX_SOURCE_FLAGS = 22, EAX_SOURCE_ACTIVE_SLOTS = 27, EAX5_SOURCE_SPEAKERS = 29;
constexpr u32 EAX_SOURCE_FLAGS_DEVICE = 7, EAX5_SOURCE_FLAGS_RESET = 0x17, EAX5_SOURCE_FLAG_3D = 0x20;
constexpr u32 EAX5_CONTEXT_SPEAKERS = 7, EAX5_CONTEXT_SESSION = 8;
constexpr u32 EAX_SLOT_LOAD = 0x10001, EAX_SLOT_EFFECT = 0x10002, EAX_SLOT_LOCK = 0x10004;

struct Eax2Listener {
    i32 room;
    i32 roomHf;
    f32 roomRolloffFactor;
    f32 decayTime;
    f32 decayHfRatio;
    i32 reflections;
    f32 reflectionsDelay;
    i32 reverb;
    f32 reverbDelay;
    u32 environment;
    f32 environmentSize;
    f32 environmentDiffusion;
    f32 airAbsorptionHf;
    u32 flags;
};
static_assert(sizeof(Eax2Listener) == 56);

struct Eax2Buffer {
    i32 direct;
    i32 directHf;
    i32 room;
    i32 roomHf;
    f32 roomRolloffFactor;
    i32 obstruction;
    f32 obstructionLfRatio;
    i32 occlusion;
    f32 occlusionLfRatio;
    f32 occlusionRoomRatio;
    i32 outsideVolumeHf;
    f32 airAbsorptionFactor;
    u32 flags;
};
static_assert(sizeof(Eax2Buffer) == 52);
constexpr f32 EAX2_OCCLUSION_ROOM_RATIO = 0.5f;  // default of the second generation; 1.5 in later ones

struct EaxReverb {  // the listener in the third generation, the effect of a slot in later ones
    u32 environment;
    f32 environmentSize;
    f32 environmentDiffusion;
    i32 room;
    i32 roomHf;
    i32 roomLf;
    f32 decayTime;
    f32 decayHfRatio;
    f32 decayLfRatio;
    i32 reflections;
    f32 reflectionsDelay;
    Coord3f reflectionsPan;
    i32 reverb;
    f32 reverbDelay;
    Coord3f reverbPan;
    f32 echoTime;
    f32 echoDepth;
    f32 modulationTime;
    f32 modulationDepth;
    f32 airAbsorptionHf;
    f32 hfReference;
    f32 lfReference;
    f32 roomRolloffFactor;
    u32 flags;
};
static_assert(sizeof(EaxReverb) == 112);

// Since the third generation, a buffer takes ReverbChannelProperties unchanged; the fifth adds one value.
static_assert(sizeof(ReverbChannelProperties) == 72);
struct Eax5Source {
    ReverbChannelProperties properties;
    f32 macroFxFactor;
};
static_assert(sizeof(Eax5Source) == 76);

struct EaxSpeakerLevel {  // level of a source, since the fifth generation
    u32 speaker;          // numbered by the device
    i32 level;
};

struct EaxSlotEffect {  // the fifth generation takes the complete record, the fourth its first 28 bytes
    AudioGuid effect;
    i32 volume;
    u32 lock;
    u32 flags;
    i32 occlusion;
    f32 occlusionLfRatio;
};
static_assert(sizeof(EaxSlotEffect) == 36);

Eax2Listener EaxToListener2(const ReverbProperties & properties);
EaxReverb EaxToReverb(const ReverbProperties & properties);
Eax2Buffer EaxToBuffer2(const ReverbChannelProperties & properties);

}  // namespace qmix
