// cps.h - composites: people made of a body, a face, hair, clothes, and what they hold.
//
// An appearance word says how somebody looks; each equip slot holds an item. A composite turns both into one
// model (model.h) that keeps its handle whatever is put on or taken off, so that the agent views, the dolls of
// windows and the character list all show the same person. Clothes bend with the body; weapons hang in the
// hands. Each composite dyes textures of its own.
//
// Parts whose files are still to come appear when they are there (CpsUpdate); the bare body shows meanwhile.
// Appearances and items come from other players: what makes no sense is worn as nothing, or as the next that
// does.
//
// Handles are closed with HandleClose; the model has a handle of its own. One thread, the one that draws.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/model/model.h"

struct GuildTabard;

HANDLE_TYPE(HComposite);
struct HCompositePlayerRec : HCompositeRec {  // whoever takes a composite takes a player's
    static constexpr const char * TYPE_NAME = "HCompositePlayer";
};
using HCompositePlayer = HCompositePlayerRec *;

enum CpsSlot : u32 {
    CPS_SLOT_MAIN_HAND,
    CPS_SLOT_OFF_HAND,
    CPS_SLOT_TORSO,
    CPS_SLOT_LEGS,
    CPS_SLOT_HEAD,
    CPS_SLOT_FEET,
    CPS_SLOT_HANDS,
    CPS_SLOT_COSTUME,       // covers torso, legs, feet and hands
    CPS_SLOT_COSTUME_HEAD,  // covers the head
    CPS_SLOTS,
};

void CpsInitialize();
void CpsShutdown();
void CpsUpdate(f32 seconds);  // once a frame
void CpsReleaseCaches();

// --- Making -----------------------------------------------------------------------------------------

// model: a new handle. scale: how tall it is, which the model has already.
HCompositePlayer CpsCreatePlayer(u32 kind, bool isLowDetail, u32 appearance, const Coord3f & position,
                                 HModel * model, f32 * scale);
HComposite       CpsCreateMonster(u32 modelFile, u32 dyeTexture, const Coord3f & position, HModel * model,
                                  f32 * scale);  // no texture: 0; model and scale may be null
HComposite       CpsCreateMonsterById(u32 agent, u32 charClass, const Coord3f & position, HModel * model,
                                      f32 * scale);
HModel           CpsGetModel(HComposite composite);  // a new handle
void             CpsBindAgent(HComposite composite, u32 agent);

// The one that is meant where a call below is given null. Held until the next one.
void CpsSetDefaultPlayer(HCompositePlayer composite);

// False: what changed needs a new composite. Writes the scale in any case; it may be null.
bool CpsUpdateAppearance(HCompositePlayer composite, u32 appearance, f32 * scale);

// --- What they wear ---------------------------------------------------------------------------------

constexpr u32 CPS_COMPOSITES = 3803;
constexpr u32 CPS_MATERIAL_DEFAULT = 43;

void   CpsSetItem(HCompositePlayer composite, u32 compositeId, u32 color,
                  u32 material);                                             // in the slot it is for
void   CpsSetSlotItem(HComposite composite, u32 slot, u32 item, u32 color);  // of the item client; 0: none
u32    CpsGetSlotItem(HComposite composite, u32 slot);
HModel CpsGetSlotModel(HComposite composite, u32 slot);  // of what is held; a new handle, or null
u32    CpsGetSlotFlags(HComposite composite, u32 slot);
void   CpsClearItems(HCompositePlayer composite);
void   CpsSetPartMasks(HCompositePlayer composite, u32 body, u32 bodyRest, u32 clothes,
                       u32 clothesRest);  // what is shown, one bit a part

void CpsSetTabard(HCompositePlayer composite, const GuildTabard * tabard, u32 teamColor);
void CpsClearTabard(HCompositePlayer composite);
void CpsSetTeamColorId(HCompositePlayer composite, u32 teamColor);  // above 0
void CpsSetTeamColors(HCompositePlayer composite, const GuildTabard * colors, u32 teamColor);
void CpsResetTeamColors(HCompositePlayer composite);

// --- What there is ----------------------------------------------------------------------------------

struct CpsSummaryItem {
    u32 compositeId;
    u32 color;
    u32 material;
};
struct CpsSummary {  // what the character list keeps
    static constexpr u32 ITEMS = 5;
    u32                  appearance;
    u32                  itemCount;
    CpsSummaryItem       items[ITEMS];
};
static_assert(sizeof(CpsSummary) == 68);
void CpsGetSummary(HCompositePlayer composite, CpsSummary * summary);

enum CpsPart : u32 {  // looks to choose from; sex 1 comes first
    CPS_PART_FACE_1 = 10,
    CPS_PART_FACE_0,
    CPS_PART_HAIR_1,
    CPS_PART_HAIR_0,
    CPS_PARTS = 20,
};
u32 CpsGetParts(u32 part, u32 race, u32 profession);  // how many; never 0 faces or styles

struct CpsCompositeInfo {
    u32 slot;
    u32 kind;
    u32 subKind;
    u32 flags;
};
bool CpsCompositeId(u32 compositeId, CpsCompositeInfo * info);  // false: there is none; info may be null
bool CpsItemIsValid(u32 compositeId);

void CpsGetManifestFiles(u32 count, const u32 * compositeIds,
                         TArray<u32> * fileIds);  // appends what they need
u32  CpsGetCompositeFile(u32 compositeId);        // the model that the default player wears of it, or 0

// --- Pictures: new handles, never null ----------------------------------------------------------------

HGrTexture CpsCreateItemIcon(u32 item);
HGrTexture CpsCreatePvpItemIcon(const u32 * row, u32 value);
HGrTexture CpsCreateUnlockIcon(const u32 * row);
HGrTexture CpsLoadUiTexture(u32 fileId);
HGrTexture CpsCreateEmblemTexture(bool isFine);
void       CpsPaintEmblem(HGrTexture texture, bool isFine, u32 emblem, const GuildTabard * tabard);
