#include "qv/composite/cps.h"
#include "base/rtl/log.h"
#include "base/rtl/owner.h"
#include "qv/char/chcli.h"
#include "qv/composite/cpsbody.h"
#include "qv/const/constchar.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include <algorithm>
#include <cmath>

static HandleOwner<HCompositePlayer> s_defaultPlayer;

void CpsInitialize() {}  // all tables are compiled in
void CpsReleaseCaches() {
    CpsReleaseTabards();
    CpsReleaseDyedTextures();
}
void CpsShutdown() {
    s_defaultPlayer.Close();
    CpsReleaseCaches();
}

// --- Creation -----------------------------------------------------------------------------------------

static CComposite * GetComposite(HComposite composite) {
    if (!composite) composite = s_defaultPlayer;
    auto * object = HandleGetObject<CComposite>(composite, CComposite::ACCESS_KEY);
    return VERIFY(object) ? object : nullptr;
}
static CComposite * GetPerson(HCompositePlayer composite) {
    CComposite * object = GetComposite(composite);
    return object && VERIFY(object->IsPerson()) ? object : nullptr;
}

template <class H>
static H CreateHandle(CComposite * composite, HModel * model, f32 * scale) {
    if (model) *model = HandleDuplicate(composite->Model());
    if (scale) *scale = ModelGetScale(composite->Model());
    return HandleCreate<H>(composite, CComposite::ACCESS_KEY);
}

HCompositePlayer CpsCreatePlayer(u32 appearance, const Coord3f & position, HModel * model, f32 * scale,
                                 CpsDetail detail) {
    return CreateHandle<HCompositePlayer>(new CComposite(appearance, position, detail), model, scale);
}

HComposite CpsCreateMonster(u32 modelFile, u32 dyeTexture, const Coord3f & position, HModel * model,
                            f32 * scale) {
    constexpr f32 UNSCALED = 1;
    return CreateHandle<HComposite>(new CComposite(modelFile, dyeTexture, UNSCALED, position), model, scale);
}

static void EquipStarterClothes(CComposite * person, u32 profession) {
    constexpr u32 FIRST_CHAPTER = 1;
    for (u32 type = STARTER_TORSO; type < STARTERS; ++type) {
        CpsItem item;
        item.flags = ITEM_DYEABLE;
        item.compositeId =
            ConstItemGetStarter(FIRST_CHAPTER, profession, static_cast<ConstStarterType>(type), &item.color);
        person->SetItem(ConstCompositeGet(item.compositeId).slot, item);
    }
}

HComposite CpsCreateMonsterById(u32 agent, u32 charClass, const Coord3f & position, HModel * model,
                                f32 * scale) {
    const CharClass * const classData = CharCliClassGetData(charClass);
    const CharClass data = classData ? *classData : CharClass{};
    CComposite * composite;
    if (data.modelFile) {
        constexpr f32 MIN_SCALE = 0.06f, MAX_SCALE = 19;
        const f32 classScale = data.scale > 0 && std::isfinite(data.scale) ? data.scale : 1;
        composite = new CComposite(data.modelFile, data.dyeTexture,
                                   std::clamp(classScale, MIN_SCALE, MAX_SCALE), position);
    } else {
        constexpr u32 PROFESSION_COUNT = CHAR_PROFESSIONS - 1;
        composite = new CComposite(data.appearance, position);
        EquipStarterClothes(composite, data.profession && data.profession < CHAR_PROFESSIONS
                                           ? data.profession
                                           : charClass % PROFESSION_COUNT + 1);
    }
    composite->BindAgent(agent);
    return CreateHandle<HComposite>(composite, model, scale);
}

HModel CpsGetModel(HComposite composite) {
    const CComposite * object = GetComposite(composite);
    return object ? HandleDuplicate(object->Model()) : nullptr;
}

void CpsBindAgent(HComposite composite, u32 agent) {
    if (CComposite * object = GetComposite(composite)) object->BindAgent(agent);
}

void CpsSetDefaultPlayer(HCompositePlayer composite) {
    s_defaultPlayer = composite ? HandleDuplicate(composite) : nullptr;
}

bool CpsUpdateAppearance(HCompositePlayer composite, u32 appearance, f32 * scale) {
    if (scale) *scale = CpsGetBodyScale(appearance);
    CComposite * object = GetPerson(composite);
    if (!object) return false;
    u32 bodyMask = 0;
    for (const CharAppearance slot : {CHAR_APPEARANCE_PROFESSION, CHAR_APPEARANCE_RACE, CHAR_APPEARANCE_SEX})
        bodyMask |= CharCliAppearanceMakeSlot(slot, ~0u);
    if ((object->Appearance() ^ appearance) & bodyMask) return false;
    object->SetAppearance(appearance);
    return true;
}

// --- Equipment ----------------------------------------------------------------------------------------

static void SetValidatedItem(CComposite * composite, u32 slot, CpsItem item) {
    if (item.compositeId && ConstCompositeGet(item.compositeId).kind == COMPOSITE_NONE) {
        LogMsgAt(LOG_NOTICE, __FILE__, __LINE__, "Agent %u has an unknown composite %u in slot %u",
                 composite->Agent(), item.compositeId, slot);
        item.compositeId = 0;
    }
    composite->SetItem(slot, item);
}

void CpsSetItem(HCompositePlayer composite, u32 compositeId, u32 color, u32 material) {
    CComposite * object = GetPerson(composite);
    const u32 slot = ConstCompositeGet(compositeId).slot;
    if (!object || slot >= CPS_SLOTS) return;
    CpsItem item;
    item.compositeId = compositeId;
    item.color = color;
    item.flags = ITEM_DYEABLE;
    item.material = material;
    SetValidatedItem(object, slot, item);
}

void CpsSetSlotItem(HComposite composite, u32 slot, u32 itemId, u32 color) {
    CComposite * object = GetComposite(composite);
    if (!object || !VERIFY(slot < CPS_SLOTS) || (!object->IsPerson() && slot > CPS_SLOT_OFF_HAND)) return;
    const ItemData data = itemId ? ItemCliGetData(itemId) : ItemData{};
    const bool isComposite = data.flags & ITEM_COMPOSITE;
    CpsItem item;
    item.itemId = itemId;
    (isComposite ? item.compositeId : item.modelFile) = data.file;
    item.color = color ? color : data.color;
    item.flags = data.flags;
    item.material = data.material;
    SetValidatedItem(object, slot, item);
}

u32 CpsGetSlotItem(HComposite composite, u32 slot) {
    const CComposite * object = GetComposite(composite);
    return object && VERIFY(slot < CPS_SLOTS) ? object->Item(slot).itemId : 0;
}

HModel CpsGetSlotModel(HComposite composite, u32 slot) {
    const CComposite * object = GetComposite(composite);
    const HModel model = object && VERIFY(slot < CPS_SLOTS) ? object->SlotModel(slot) : nullptr;
    return model ? HandleDuplicate(model) : nullptr;
}

u32 CpsGetSlotFlags(HComposite composite, u32 slot) {
    const CComposite * object = GetComposite(composite);
    if (!object || !VERIFY(slot < CPS_SLOTS)) return 0;
    const u32 flags = ConstCompositeGet(object->Item(slot).compositeId).flags;
    const HModel model = object->SlotModel(slot);
    return flags || !model ? flags : ModelGetFlags(model);
}

void CpsClearItems(HCompositePlayer composite) {
    if (CComposite * object = GetPerson(composite)) object->ClearItems();
}
void CpsSetPartMask(HCompositePlayer composite, u32 visibleParts) {
    if (CComposite * object = GetPerson(composite)) object->SetPartMask(visibleParts);
}
void CpsSetTabard(HCompositePlayer composite, const GuildTabard * tabard, u32 teamColor) {
    CComposite * object = GetPerson(composite);
    if (object && VERIFY(tabard || teamColor)) object->SetTabard(tabard, teamColor);
}
void CpsClearTabard(HCompositePlayer composite) {
    if (CComposite * object = GetPerson(composite)) object->ClearTabard();
}

// --- Queries ------------------------------------------------------------------------------------------

void CpsGetSummary(HCompositePlayer composite, CpsSummary * summary) {
    *summary = {};
    if (!composite && !s_defaultPlayer) return;
    const CComposite * object = GetPerson(composite);
    if (!object) return;
    summary->appearance = object->Appearance();
    for (u32 slot = CPS_SLOT_TORSO; slot < CPS_SLOTS; ++slot) {
        const CpsItem & item = object->Item(slot);
        const u32 costume = slot == CPS_SLOT_HEAD ? CPS_SLOT_COSTUME_HEAD : CPS_SLOT_COSTUME;
        const bool isCovered = slot < CPS_SLOT_COSTUME && object->Item(costume).compositeId;
        if (item.compositeId && !isCovered)
            summary->items[summary->itemCount++] = {
                item.compositeId, item.flags & ITEM_DYEABLE ? item.color : 0, item.material};
    }
}

bool CpsCompositeId(u32 compositeId, CpsCompositeInfo * info) {
    const ConstComposite & row = ConstCompositeGet(compositeId);
    if (info) *info = {row.slot, row.kind, row.profession, row.flags};
    return row.kind != COMPOSITE_NONE;
}
bool CpsItemIsValid(u32 compositeId) { return CpsCompositeId(compositeId, nullptr); }

void CpsGetManifestFiles(u32 count, const u32 * compositeIds, TArray<u32> * fileIds) {
    const auto addFiles = [=](const ConstCompositeFiles & files) {
        for (const u32 file : files.pieces)
            if (file && std::find(fileIds->begin(), fileIds->end(), file) == fileIds->end())
                fileIds->Add(file);
    };
    for (u32 i = 0; i < count; ++i) {
        const ConstComposite & row = ConstCompositeGet(compositeIds[i]);
        addFiles(row.men);
        addFiles(row.women);
    }
}

u32 CpsGetCompositeFile(u32 compositeId) {
    const ConstComposite & row = ConstCompositeGet(compositeId);
    const auto * person = HandleGetObject<CComposite>(s_defaultPlayer, CComposite::ACCESS_KEY);
    return (person && person->IsWoman() ? row.women : row.men).pieces[0];
}
