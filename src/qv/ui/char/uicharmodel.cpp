/*
 * Lights character models outside of the world, puts items into their slots and picks the idle
 * stance that suits the weapon. The lights are static and shared by reference count, so a
 * reference must be held before UiCharModelSetLightZone is called. UiCharModelSetSlot checks the
 * items, writes them to the composite and, for the hand slots, passes the deciding item to
 * UiCharModelPlayStance.
 */
#include "qv/ui/char/uicharmodel.h"
#include "base/rtl/owner.h"
#include "engine/gr/model/grlight.h"
#include "engine/gr/model/grmodel.h"
#include "qv/agentview/avkeys.h"
#include "qv/const/constitem.h"
#include "qv/item/itcli.h"
#include <utility>

// --- light --------------------------------------------------------------------------------------------

static constexpr struct {
    u32 color;
    f32 intensity;
    Coord3f direction;
    u32 ambientColor;
} LIGHTS[] = {{0xFF86A4D1, 0.347f, {0.219465f, -0.845841f, 0.484308f}, 0xFF706262},
              {0xFFFFCD7D, 0.323232f, {0, -1, 0}, 0xFF000000}};

// The zone and the lights below exist exactly while this count is not 0.
static u32 s_lightRefs;
static HGrLightZone s_lightZone;
static HGrLight s_lights[ArrayLength(LIGHTS)];

void UiCharModelAddLightRef() {
    // Only the step from 0 to 1 creates the lights; later callers just raise the count.
    if (s_lightRefs++) return;
    s_lightZone = GrLightZoneCreate(GR_LIGHT_ZONE_EXCLUSIVE);
    for (u32 i = 0; i < ArrayLength(LIGHTS); ++i) {
        const auto & light = LIGHTS[i];
        s_lights[i] = GrLightCreateInZone(s_lightZone, GR_LIGHT_DIRECTIONAL, light.color, light.intensity);
        GrLightSetColorSecondary(s_lights[i], light.ambientColor, 1);
        GrLightSetDirection(s_lights[i], light.direction, GR_WORLD_SPACE);
    }
}

void UiCharModelReleaseLightRef() {
    // The first test stops a surplus release before the count can wrap below 0. With two
    // references, the first release leaves 1 and returns, and the second reaches 0 and closes the
    // handles.
    if (!VERIFY(s_lightRefs) || --s_lightRefs) return;
    // The exchange empties each static handle as it is closed, so no stale handle remains until
    // the next reference creates new ones.
    for (HGrLight & light : s_lights) HandleClose(std::exchange(light, nullptr));
    HandleClose(std::exchange(s_lightZone, nullptr));
}

void UiCharModelSetLightZone(u32 count, const HGrModel * models) {
    if (VERIFY(s_lightRefs) && count) GrModelSetLightZone(count, models, s_lightZone);
}

// --- weapons and stances ------------------------------------------------------------------------------

static const char * GetStanceLetters(u32 itemType) {
    // Letters for AvSeqKey, in order of preference, because not every model has all stances.
    switch (itemType) {
    case 1:  // has no equipment slot
    case ITEM_TYPE_AXE:
    case ITEM_TYPE_FOCUS:
    case ITEM_TYPE_SWORD: return "wstuhcr";
    case ITEM_TYPE_BOW: return "bswuhcr";
    case ITEM_TYPE_BUNDLE: return "phbuscr";
    case ITEM_TYPE_HAMMER: return "hbwsucr";
    case ITEM_TYPE_WAND: return "rswcubh";
    case ITEM_TYPE_SHIELD: return "stuhbcr";
    case ITEM_TYPE_STAFF: return "crswuhb";
    case 28: return "tsrcubh";  // has no equipment slot
    case ITEM_TYPE_DAGGERS: return "dswtuhc";
    case ITEM_TYPE_SCYTHE: return "yhcwsur";
    case ITEM_TYPE_SPEAR: return "atrswch";
    // Also serves TYPE_UNARMED, which has no case of its own.
    default: return "usthbcr";
    }
}

void UiCharModelPlayStance(HModel model, u32 item, bool skipsBlend) {
    if (!VERIFY(model)) return;
    constexpr u32 TYPE_UNARMED = 46;
    u32 sequenceCount = 0, firstSequence = 0;
    // Tries one letter after the other until the model has an idle sequence for it. For a bow that
    // is 'b', then 's', then 'w' and so on.
    for (const char * letter = GetStanceLetters(item ? ItemCliGetData(item).type : TYPE_UNARMED);
         *letter && !sequenceCount; ++letter)
        ModelSeqGetRange(model, AvSeqKey(AV_SEQ_IDLE, *letter), &sequenceCount, &firstSequence);
    // If no letter matched, the idle key without a letter is tried, and after that the model's
    // sequence 0 is played.
    if (!sequenceCount) ModelSeqGetRange(model, AV_SEQ_IDLE, &sequenceCount, &firstSequence);
    ModelSeqPlayIndex(model, sequenceCount ? firstSequence : 0,
                      MODEL_PLAY_NO_RESTART | (skipsBlend ? MODEL_PLAY_NO_BLEND : 0));
}

void UiCharModelSetSlot(HComposite composite, HModel model, const u32 (&items)[CPS_SLOTS], const u32 * colors,
                        u32 slot, u32 flags) {
    if (!VERIFY(slot < CPS_SLOTS)) return;
    // An item that the item client does not accept counts as an empty slot, so its data is not
    // looked up further down.
    const auto getItem = [&](u32 slotIndex) {
        return ItemCliValidate(items[slotIndex]) ? items[slotIndex] : 0;
    };
    const auto setItem = [&](u32 slotIndex, u32 item) {
        CpsSetSlotItem(composite, slotIndex, item, colors && item ? colors[slotIndex] : 0);
    };
    const bool isHidden = (slot == CPS_SLOT_HEAD && flags & UI_CHAR_MODEL_NO_HEAD) ||
                          (slot == CPS_SLOT_COSTUME && flags & UI_CHAR_MODEL_NO_COSTUME) ||
                          (slot == CPS_SLOT_COSTUME_HEAD && flags & UI_CHAR_MODEL_NO_COSTUME_HEAD);
    if (isHidden) return setItem(slot, 0);
    // This comparison relies on both hand slots being numbered no higher than CPS_SLOT_OFF_HAND.
    if (slot > CPS_SLOT_OFF_HAND) return setItem(slot, getItem(slot));  // not a hand

    // The items of both hands are set together, because a two-handed weapon hides the other item.
    const u32 mainHand = getItem(CPS_SLOT_MAIN_HAND), offHand = getItem(CPS_SLOT_OFF_HAND);
    const bool isTwoHanded = mainHand && ItemCliGetData(mainHand).flags & ITEM_TWO_HANDED;
    setItem(CPS_SLOT_OFF_HAND, isTwoHanded ? 0 : offHand);
    setItem(CPS_SLOT_MAIN_HAND, mainHand);
    // The condition groups as (slot is the main hand, or mainHand is set). The off-hand item
    // therefore decides the stance only when its own slot is updated while the main hand is empty;
    // updating an empty main hand gives the unarmed stance.
    UiCharModelPlayStance(model, slot == CPS_SLOT_MAIN_HAND || mainHand ? mainHand : offHand,
                          flags & UI_CHAR_MODEL_NO_BLEND);
}
