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
#include "qv/const/constcomposite.h"

struct ConstPvpItem;
struct ConstPvpUnlock;
struct GuildTabard;

HANDLE_TYPE(HComposite);
struct HCompositePlayerRec : HCompositeRec {  // whoever takes a composite takes a player's
    static constexpr const char * TYPE_NAME = "HCompositePlayer";
};
using HCompositePlayer = HCompositePlayerRec *;

void CpsInitialize();
void CpsShutdown();
void CpsUpdate(f32 seconds);  // once a frame
void CpsReleaseCaches();

// --- Making -----------------------------------------------------------------------------------------

// model: a new handle. scale: how tall it is, which the model has already; may be null.
HCompositePlayer CpsCreatePlayer(u32 appearance, const Coord3f & position, HModel * model, f32 * scale);
// Model and scale may be null. dyeTexture: in place of the model's own; 0: none.
HComposite CpsCreateMonster(u32 modelFile, u32 dyeTexture, const Coord3f & position, HModel * model,
                            f32 * scale);
// By the class that the server told of; one without a model is a person in the clothes of his profession.
HComposite CpsCreateMonsterById(u32 agent, u32 charClass, const Coord3f & position, HModel * model,
                                f32 * scale);
HModel CpsGetModel(HComposite composite);            // a new handle
void CpsBindAgent(HComposite composite, u32 agent);  // whom the log names

// The one that is meant where a call below is given null. Held until the next one.
void CpsSetDefaultPlayer(HCompositePlayer composite);

// False: what changed (profession, race, sex) needs a new composite. Writes the scale in any case; it may be null.
bool CpsUpdateAppearance(HCompositePlayer composite, u32 appearance, f32 * scale);

// --- What they wear ---------------------------------------------------------------------------------

// In the slot it is for. color: up to four dyes, as items that can be dyed have them.
void CpsSetItem(HCompositePlayer composite, u32 compositeId, u32 color, u32 material);
// An item of the item client; 0: none. Color 0: its own. Creatures have hands alone.
void CpsSetSlotItem(HComposite composite, u32 slot, u32 item, u32 color);
u32 CpsGetSlotItem(HComposite composite, u32 slot);
HModel CpsGetSlotModel(HComposite composite, u32 slot);  // of what is held; a new handle, or null
u32 CpsGetSlotFlags(HComposite composite, u32 slot);     // what it sounds like (MDL_FLAG_...)
void CpsClearItems(HCompositePlayer composite);

enum CpsPart : u32 {  // what of a person is shown, one bit each
    CPS_PART_FACE,
    CPS_PART_HAIR,
    CPS_PART_HEADGEAR,
    CPS_PART_TORSO = 4,
    CPS_PART_LEGS,
    CPS_PART_FEET,
    CPS_PART_CAPE,
    CPS_PART_HANDS,
    CPS_PART_HELD,  // weapons and shields
    CPS_PARTS,
};
void CpsSetPartMask(HCompositePlayer composite, u32 shown);

// A cape with the guild's tabard on it. In a match it takes the team's colour; 0: no team. Null: the team's alone.
void CpsSetTabard(HCompositePlayer composite, const GuildTabard * tabard, u32 teamColor);
void CpsClearTabard(HCompositePlayer composite);

// --- What there is ----------------------------------------------------------------------------------

struct CpsSummaryItem {
    u32 compositeId;
    u32 color;
    u32 material;
};
struct CpsSummary {  // what the character list keeps
    static constexpr u32 ITEMS = 5;
    u32 appearance;
    u32 itemCount;
    CpsSummaryItem items[ITEMS];
};
static_assert(sizeof(CpsSummary) == 68);
// Null: the player's; empty while he has none.
void CpsGetSummary(HCompositePlayer composite, CpsSummary * summary);

struct CpsCompositeInfo {
    u32 slot;
    u32 kind;     // ConstCompositeKind
    u32 subKind;  // the profession that alone wears it, or 0
    u32 flags;
};
bool CpsCompositeId(u32 compositeId, CpsCompositeInfo * info);  // false: there is none; info may be null
bool CpsItemIsValid(u32 compositeId);

// Appends what they need, on men and women.
void CpsGetManifestFiles(u32 count, const u32 * compositeIds, TArray<u32> * fileIds);
u32 CpsGetCompositeFile(u32 compositeId);  // the model that the default player wears of it, or 0

// --- Pictures: new handles, never null ----------------------------------------------------------------

// A model's picture for an inventory is a side stream of its file: 128 x 64 texels, on the left the thing, on the
// right what can be dyed of it. Of these 64 columns each, 52 are shown.
constexpr u32 CPS_ICON_STREAM = 3;

HGrTexture CpsCreateItemIcon(u32 item);
HGrTexture CpsCreatePvpItemIcon(const ConstPvpItem & row, u32 color);
HGrTexture CpsCreateUnlockIcon(const ConstPvpUnlock & row);
HGrTexture CpsLoadUiTexture(u32 fileId);  // of a model, or of a composite

// Twice as wide as high, the upper edge to the right: as the cape shows it, and UiCtlTabardProc.
HGrTexture CpsCreateEmblemTexture(bool isFine);
// As CpsSetTabard.
void CpsPaintEmblem(HGrTexture texture, bool isFine, u32 teamColor, const GuildTabard * tabard);
