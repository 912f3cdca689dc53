// propint.h - what is kept of the things on a map, for the files of this folder.
//
// propfile.cpp reads and prepares them, propoutline.* has what one runs into, propview.cpp shows them, and props.cpp
// answers for each of them.
#pragma once
#include "engine/map/props/props.h"
#include "engine/map/services/viewfade.h"
#include "engine/services/partition.h"
#include <vector>

struct PropFile {  // what all props of a model file share
    MapFileName name;
    ViewOccluder body;
};

struct Prop {
    PartitionEntry entry;  // where it is looked for; those that are always listed have none
    PropFile * file;
    const MapFileName * texture = nullptr;  // its own, or null
    Coord3f position;
    Coord3f forward;
    Coord3f up;
    f32 scale;
    u32 id = PROP_NONE;
    u32 flags;

    HModel model = nullptr;  // from the first time that it is in view on
    bool isSettled = false;  // the model's file is there, and was asked for what depends on it
    u32 frame = 0;           // in which it was last moved on
    u32 pass = 0;            // in which it was last drawn, and what of it
    u32 firstPart = 0;
    u32 partCount = 0;

    u32 sequence = 0;
    u32 sequenceFlags = 0;
    bool isTinted = false;
    GrColorAdjustment color;
    u32 team = 0;
    MapTeamColorProc teamPainter = nullptr;

    ViewFade fade;
};

enum PropVisMode : u32 {  // what is shown of them to who looks for faults
    PROP_VIS_COLLISION,
    PROP_VIS_SIGHT,
    PROP_VIS_BOTH,
    PROP_VIS_MODE_9,
    PROP_VIS_MODE_10,
    PROP_VIS_LIGHT,
    PROP_VIS_NORMAL,
    PROP_VIS_MODES,
};

struct PropId {
    u32 id;
    u32 prop;
};

struct PropsLayer {
    TArray<PropFile> files;  // one a name of the map's list
    Partition partition;
    std::vector<Prop> props;
    TArray<PropId> ids;     // sorted
    TArray<Prop *> always;  // whatever the camera sees

    f32 farthest;  // what stands farther away is not drawn
    u32 visMode = PROP_VIS_NORMAL;
    bool fades = true;
    HGrTexture scene = nullptr;  // what is mirrored by those that show the scene
    ViewLine view;
    TArray<Prop *> listed[MAP_VIEWS];
    u32 pass = 0;
    TArray<HGrModel> parts;  // of the last pass

    // Only while a map is prepared
    TArray<PathPoint> outlines;
    TArray<Coord2f> portals;
    TArray<u16> planeOwners;
};

// Its look follows from its file and from what the game asked for: when it gets its model, and when that changes.
void PropPaint(const Prop & prop);
void PropApplyVisMode(const Prop & prop, u32 mode);

inline Prop * PropAt(const PropsLayer * props, u32 index) {
    return VERIFY(props && index < props->props.size()) ? const_cast<Prop *>(&props->props[index]) : nullptr;
}
