// cps.h - composites: character models made of a body, a face, hair, clothes and hand items.
//
// A packed appearance value describes the body, and each equip slot holds an item. A composite combines them into one
// model (model.h), whose handle stays the same when the equipment changes. Agent views, figures in windows and the
// character list use it. Clothes are skinned to the body, weapons are attached to the hands.
//
// Parts whose files are still being downloaded appear later (CpsUpdate); until then, the bare body is visible.
// Appearances and items come from other players, so invalid values are replaced by valid ones or by nothing.
//
// Close the handles with HandleClose; the model has its own. Render thread only.
#pragma once
#include "base/rtl/array.h"
#include "engine/gr/grhandle.h"
#include "engine/model/model.h"
#include "qv/const/constcomposite.h"

struct ConstPvpItem;
struct ConstPvpUnlock;
struct GuildTabard;

HANDLE_TYPE(HComposite);
struct HCompositePlayerRec : HCompositeRec {  // so that HCompositePlayer converts to HComposite
    static constexpr const char * TYPE_NAME = "HCompositePlayer";
};
using HCompositePlayer = HCompositePlayerRec *;

void CpsInitialize();
void CpsShutdown();
void CpsUpdate(f32 seconds);  // once per frame
void CpsReleaseCaches();

// --- Creation ---------------------------------------------------------------------------------------

enum CpsDetail : u32 {
    CPS_DETAIL_FULL,
    CPS_DETAIL_REDUCED,  // dyes and the tabard have half the resolution
};
// model: a new handle. scale: already applied to the model; may be null.
HCompositePlayer CpsCreatePlayer(u32 appearance, const Coord3f & position, HModel * model,
                                 f32 * scale = nullptr, CpsDetail detail = CPS_DETAIL_FULL);
// Model and scale may be null. dyeTexture: replaces the model's own; 0: none.
HComposite CpsCreateMonster(u32 modelFile, u32 dyeTexture, const Coord3f & position, HModel * model = nullptr,
                            f32 * scale = nullptr);
// By character class. A class without a model becomes a person in the starter clothes of its profession.
HComposite CpsCreateMonsterById(u32 agent, u32 charClass, const Coord3f & position, HModel * model,
                                f32 * scale);
HModel CpsGetModel(HComposite composite);            // a new handle
void CpsBindAgent(HComposite composite, u32 agent);  // for log messages

// The composite used by the calls below if they get null. Keeps a handle until the next call.
void CpsSetDefaultPlayer(HCompositePlayer composite);

// Returns false if profession, race or sex differ: this needs a new composite. Always sets the scale, which may be
// null.
bool CpsUpdateAppearance(HCompositePlayer composite, u32 appearance, f32 * scale = nullptr);

// --- Equipment --------------------------------------------------------------------------------------

// Equips an item in the slot of its composite id. color: up to four packed dyes, as for dyeable items.
void CpsSetItem(HCompositePlayer composite, u32 compositeId, u32 color, u32 material);
// item: an id of qv/item; 0: none. color 0: the item's own. Monsters only have the two hand slots.
void CpsSetSlotItem(HComposite composite, u32 slot, u32 item, u32 color = 0);
u32 CpsGetSlotItem(HComposite composite, u32 slot);
HModel CpsGetSlotModel(HComposite composite, u32 slot);  // of a hand item; a new handle, or null
u32 CpsGetSlotFlags(HComposite composite, u32 slot);     // MDL_FLAG_..., for the sound of its material
void CpsClearItems(HCompositePlayer composite);

enum CpsPart : u32 {  // visible parts of a person: bit numbers of CpsSetPartMask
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
void CpsSetPartMask(HCompositePlayer composite, u32 visibleParts);

// Shows a cape with the guild's tabard. teamColor replaces its background in matches; 0: no team. tabard null: only
// the team's colour.
void CpsSetTabard(HCompositePlayer composite, const GuildTabard * tabard, u32 teamColor);
void CpsClearTabard(HCompositePlayer composite);

// --- Queries ----------------------------------------------------------------------------------------

struct CpsSummaryItem {
    u32 compositeId;
    u32 color;
    u32 material;
};
struct CpsSummary {  // stored for the character list
    static constexpr u32 ITEMS = 5;
    u32 appearance;
    u32 itemCount;
    CpsSummaryItem items[ITEMS];
};
static_assert(sizeof(CpsSummary) == 68);
// composite null: the default player's; empty if there is none.
void CpsGetSummary(HCompositePlayer composite, CpsSummary * summary);

struct CpsCompositeInfo {
    u32 slot;
    u32 kind;     // ConstCompositeKind
    u32 subKind;  // the only profession that can wear it; 0: all
    u32 flags;
};
bool CpsCompositeId(u32 compositeId, CpsCompositeInfo * info);  // false: unknown id; info may be null
bool CpsItemIsValid(u32 compositeId);

// Appends the model files for men and for women.
void CpsGetManifestFiles(u32 count, const u32 * compositeIds, TArray<u32> * fileIds);
u32 CpsGetCompositeFile(u32 compositeId);  // the model for the default player's sex, or 0

// --- Icons: new handles, never null -----------------------------------------------------------------

// A model file has its inventory icon in a separate stream: 128 x 64 texels, the item on the left, and its dyeable
// parts on the right. 52 of the 64 columns are visible.
constexpr u32 CPS_ICON_STREAM = 3;

HGrTexture CpsCreateItemIcon(u32 item);
HGrTexture CpsCreatePvpItemIcon(const ConstPvpItem & row, u32 color);
HGrTexture CpsCreateUnlockIcon(const ConstPvpUnlock & row);
HGrTexture CpsLoadUiTexture(u32 fileId);  // icon of a model file or of a composite id

// Twice as wide as high, with the upper edge on the right, as the cape and UiCtlTabardProc need it.
HGrTexture CpsCreateEmblemTexture(bool isHighResolution = true);
// teamColor and tabard: see CpsSetTabard.
void CpsPaintEmblem(HGrTexture texture, u32 teamColor, const GuildTabard * tabard,
                    bool isHighResolution = true);
