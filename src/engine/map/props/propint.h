// propint.h - the data of props, shared by the files of this folder.
//
// propfile.cpp loads and converts props, propoutline.* computes their outlines, propview.cpp renders them, and
// props.cpp has the functions for single props.
#pragma once
#include "engine/map/props/props.h"
#include "engine/map/services/viewfade.h"
#include "engine/services/partition.h"
#include <vector>

struct PropFile {  // shared by all props with the same model
    MapFileName name;
    ViewOccluder occluder;
};

struct Prop {
    PartitionEntry entry;  // not used by props that are always listed
    PropFile * file;
    const MapFileName * texture = nullptr;  // replaces the model's texture, or null
    Coord3f position;
    Coord3f forward;
    Coord3f up;
    f32 scale;
    u32 id = PROP_NONE;
    u32 flags;

    HModel model = nullptr;     // null until first visible
    bool isReady = false;       // the model's file is loaded, and everything that depends on it is applied
    u32 lastAnimatedFrame = 0;  // prevents animating twice in a frame
    // Last render pass with this prop; its models are then `partCount` entries of PropsLayer::parts.
    u32 renderPass = 0;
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

enum PropVisMode : u32 {  // debug views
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
    TArray<PropFile> files;  // one per model file of the map
    Partition partition;
    std::vector<Prop> props;
    TArray<PropId> ids;           // sorted by id
    TArray<Prop *> alwaysListed;  // props with PROP_FLAG_ALWAYS_LISTED

    f32 maxDistance;  // view distance
    u32 visMode = PROP_VIS_NORMAL;
    bool isFadingEnabled = true;
    HGrTexture sceneTexture = nullptr;  // target of post-processing, for props with PROP_FLAG_POST_TARGET
    ViewLine view;
    TArray<Prop *> visible[MAP_VIEWS];
    u32 renderPass = 0;
    TArray<HGrModel> parts;  // models drawn in the last pass

    // Only used while a map is converted.
    TArray<PathPoint> outlines;
    TArray<Coord2f> portalLines;
    TArray<u16> planeOwners;
};

// Applies team colours or the colour adjustment to the model's texture.
void PropApplyColors(const Prop & prop);
void PropApplyVisMode(const Prop & prop, u32 mode);

inline Prop * GetPropByIndex(const PropsLayer * props, u32 index) {
    return VERIFY(props && index < props->props.size()) ? const_cast<Prop *>(&props->props[index]) : nullptr;
}
