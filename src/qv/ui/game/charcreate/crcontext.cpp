/*
 * Stores the choices for a new character, broadcasts what changes, and sends to the server what
 * the server has to apply. Sex, appearance, chapter and step take effect at once, while a
 * profession or colour is only marked as pending by its setter. SendDueRequest, run each frame,
 * sends a pending one after its delay, and only while no answer is awaited. OnProfessionConfirmed
 * and OnItemConfirmed take the answers, end the wait and tell the pages. The flags that IsReady
 * reads change inside ApplyChange, so that a change of readiness is broadcast.
 */
#include "qv/ui/game/charcreate/crcontext.h"
#include "base/rtl/random.h"
#include "base/rtl/time.h"
#include "engine/sound/sound.h"
#include "engine/text/text.h"
#include "qv/item/itcliinv.h"
#include "qv/item/itcliset.h"
#include "qv/mission/msclicreate.h"
#include "qv/pref/prapi.h"
#include "qv/state/msg/msclicreate.h"
#include <bit>
#include <utility>
#include <vector>

// --- appearance

static u32 PickRandomCommonColor(const ConstBodyColors & choices) {
    // Holds indices into choices.colors, since an appearance slot stores the index of a colour. If
    // 1, 4 and 6 are common, the list is {1, 4, 6}, and position 2 gives 6. Without common colours
    // the result is index 0.
    std::vector<u32> commonColors;
    for (u32 i = 0; i < choices.count; ++i)
        if (choices.colors[i].isCommon) commonColors.push_back(i);
    return commonColors.empty() ? 0 : commonColors[RandomRange(0, static_cast<u32>(commonColors.size()))];
}

// Builds one appearance word: every slot's value is moved to its own bits, and the parts are
// combined with OR. This works because each slot is listed once and the word starts at 0.
static u32 MakeRandomAppearance(u32 race, u32 profession, u32 sex) {
    const auto pickAny = [&](CharAppearance slot) {
        return RandomRange(0, ConstCharGetAppearanceCount(slot, race));
    };
    const std::pair<CharAppearance, u32> slots[] = {
        {CHAR_APPEARANCE_FACE, pickAny(CHAR_APPEARANCE_FACE)},
        {CHAR_APPEARANCE_HAIR_STYLE, pickAny(CHAR_APPEARANCE_HAIR_STYLE)},
        {CHAR_APPEARANCE_HAIR_COLOR, PickRandomCommonColor(ConstColorHairGetChoices(race))},
        {CHAR_APPEARANCE_SKIN_COLOR, PickRandomCommonColor(ConstColorSkinGetChoices(race))},
        {CHAR_APPEARANCE_HEIGHT, RandomUnsigned()},
        {CHAR_APPEARANCE_RACE, race},
        {CHAR_APPEARANCE_PROFESSION, profession},
        {CHAR_APPEARANCE_SEX, sex},
    };
    u32 appearance = 0;
    for (const auto & [slot, value] : slots) appearance |= CharCliAppearanceMakeSlot(slot, value);
    return appearance;
}

// Fills all combinations in advance, so that a change of race, sex or profession only selects
// another entry of m_appearances.
CrContext::CrContext(FrameId scene, bool isPvp)
    : m_scene(scene), m_isPvp(isPvp), m_sex(RandomUnsigned() & 1) {
    // The text gender must follow m_sex from the start, because SetSex returns early when the sex
    // does not change.
    TextSetFeminine(m_sex != 0);
    for (u32 race = 0; race < CONST_RACES; ++race)
        for (u32 sex = 0; sex < CR_SEXES; ++sex)
            for (u32 profession = 0; profession < CHAR_PROFESSIONS; ++profession)
                m_appearances[race][sex][profession] = MakeRandomAppearance(race, profession, sex);
    // The list of colours ends with the first choice that is 0, so it is counted before one is
    // picked. All slots start with the same colour, or with 0 if the list is empty.
    u32 colorCount = 0;
    while (ConstItemColorGetChoice(colorCount)) ++colorCount;
    const u32 color = colorCount ? ConstItemColorGetChoice(RandomRange(0, colorCount)) : 0;
    for (u32 & slotColor : m_colors) slotColor = color;
    // Shows one weapon set; for PvP characters two.
    for (u32 weaponSet = 0; weaponSet < ITEM_WEAPON_SETS; ++weaponSet)
        PrefSetFlag(PrefFlagNth(PREF_FLAG_WEAPON_SET1, weaponSet), weaponSet < (isPvp ? 2u : 1u));
}

void CrContext::SetSex(u32 sex) {
    // The range is tested first, so an invalid sex is never stored. Setting the current sex again
    // broadcasts nothing.
    if (sex >= CR_SEXES || std::exchange(m_sex, sex) == sex) return;
    // Comes before the broadcast, so that listeners which build texts already get the new gender.
    TextSetFeminine(sex != 0);
    FrameBroadcast(CrSexChanged{});
}

void CrContext::SetAppearanceSlot(CharAppearance slot, u32 value) {
    constexpr u32 ALL_BITS = ~0u;
    u32 & appearance = m_appearances[m_race][m_sex][m_profession];
    const u32 previous = appearance;
    // A slot filled with ones serves as the mask of its bits: they are cleared first, then the new
    // value is put in. Without the clearing, OR would mix the old value with the new one. Only the
    // entry of the current race, sex and profession changes.
    appearance =
        (appearance & ~CharCliAppearanceMakeSlot(slot, ALL_BITS)) | CharCliAppearanceMakeSlot(slot, value);
    if (appearance != previous) FrameBroadcast(CrAppearanceChanged{slot});
}

// --- steps ------------------------------------------------------------------------------------------------

void CrContext::PlayProfessionMusic() const {
    constexpr i32 MUSIC_MODE = 4;
    constexpr u32 MUSIC_TRACKS[CHAR_PROFESSIONS] = {0,          0xBD8403A2, 0xBFC032E8, 0x84342CB6,
                                                    0x4362D1C8, 0xC7B94686, 0x57339EEC, 0xA068CDB1,
                                                    0xD22A5138, 0xBD6A64DC, 0xBEC4444D};
    // Uses the confirmed profession, not a pending one, so the music changes only with the
    // server's answer.
    SndSetMusic(MUSIC_MODE, static_cast<i32>(MUSIC_TRACKS[m_profession]));
}

void CrContext::SetStep(CrStep step) {
    // m_step starts as CR_STEPS, which is no real step, so even the first call with
    // CR_STEP_CHAPTER counts as a change.
    if (!VERIFY(step < CR_STEPS) || std::exchange(m_step, step) == step) return;
    FrameBroadcast(CrStepChanged{});
    if (step == CR_STEP_PROFESSION) PlayProfessionMusic();
}

// --- server requests

static constexpr u32 PROFESSION_DELAY_MS = 50, COLOR_DELAY_MS = 500;

bool CrContext::IsReady() const {
    // A choice that is pending or unanswered blocks creation, so that the character is not created
    // with clothes or colours that differ from the player's last choice.
    return m_isNameAccepted && !m_isCreated && !m_isRequestPending && !m_pendingColorSlotMask &&
           !m_pendingProfession;
}

template <class ChangeFunction>
void CrContext::ApplyChange(ChangeFunction && change) {
    // Compares readiness before and after, so several flags can change in one call with at most
    // one broadcast. When a pending profession becomes a running request, IsReady is false both
    // times and nothing is sent to the pages.
    const bool wasReady = IsReady();
    change();
    if (IsReady() != wasReady) FrameBroadcast(CrReadyChanged{});
}

void CrContext::SetNameAccepted(bool isAccepted) {
    ApplyChange([&] { m_isNameAccepted = isAccepted; });
}
void CrContext::MarkAsCreated() {
    // This flag is never reset: IsReady stays false from here on, and SendDueRequest returns at
    // once.
    ApplyChange([&] { m_isCreated = true; });
}
void CrContext::EndRequest() {
    ApplyChange([&] { m_isRequestPending = false; });
}

void CrContext::SetChapter(u32 chapter) {
    constexpr u32 FIRST_CHAPTER = 1;
    if (!VERIFY(chapter && chapter <= CONST_RACES)) return;
    m_chapter = chapter;
    // Chapters count from 1 and races from 0, so chapter 3 selects race 2.
    m_race = chapter - 1;
    // Professions of other chapters are not available: falls back to the default one.
    const u32 homeChapter = ConstCharGetProfessionChapter(m_profession);
    // Professions of the first chapter are available in every chapter. A request is made even if
    // the profession stays the same, because it also carries the new chapter to the server.
    RequestProfession(homeChapter == FIRST_CHAPTER || homeChapter == chapter ? m_profession
                                                                             : u32{PROFESSION_SHIELDSWORN});
    FrameBroadcast(CrChapterChanged{});
}

void CrContext::RequestProfession(u32 profession) {
    if (!VERIFY(profession && profession < CHAR_PROFESSIONS)) return;
    // Replaces an earlier choice that has not been sent. m_profession keeps its value until the
    // server confirms.
    ApplyChange([&] { m_pendingProfession = profession; });
    RestartRunningDelay(&m_professionDelayStartMs, PROFESSION_DELAY_MS);
}

void CrContext::SetColor(u32 slot, u32 color) {
    if (!VERIFY(slot < ITEM_EQUIP_SLOTS) || std::exchange(m_colors[slot], color) == color) return;
    // The colour is already stored above, and SendProfessionRequest uses it for later clothes.
    // With no item in the slot there is nothing to recolour now, so a waiting request for it is
    // dropped.
    if (m_isPvp && !GetEquippedItem(slot))
        return ApplyChange([&] { m_pendingColorSlotMask &= ~(1u << slot); });
    ApplyChange([&] { m_pendingColorSlotMask |= 1u << slot; });
    RestartRunningDelay(&m_colorDelayStartMs, COLOR_DELAY_MS);
}

// Each click restarts the delay, so that only the last choice is requested.
void CrContext::RestartRunningDelay(u32 * delayStartMs, u32 delayMs) const {
    const u32 nowMs = TimeGetMs();
    // A delay that is over is left alone, so a single click is sent at the next SendDueRequest.
    // With 500 ms started at 1000, a click at 1200 moves the start to 1200 and the request to
    // 1700, but a click at 1900 leaves it due. The unsigned difference stays right when the clock
    // wraps around.
    if (m_isRequestPending || nowMs - *delayStartMs < delayMs) *delayStartMs = nowMs;
}

void CrContext::SetShowsHeadgear(bool showsHeadgear) {
    if (std::exchange(m_showsHeadgear, showsHeadgear) != showsHeadgear)
        FrameBroadcast(CrItemChanged{EQUIP_HEAD});
}

void CrContext::SendProfessionRequest() {
    const u32 profession = std::exchange(m_pendingProfession, PROFESSION_NONE);
    m_professionDelayStartMs = TimeGetMs();
    // PvP characters are requested with chapter 0. If the call returns false, no answer is
    // awaited.
    m_isRequestPending = CharCliRequestProfession(m_isPvp ? 0 : m_chapter, profession);
    // The server sends the new clothes in its default colours.
    for (u32 slot = 0; slot < CREATE_SLOTS; ++slot) ItemCliRequestColor(slot, m_colors[slot]);
}

void CrContext::SendColorRequest() {
    // Takes the lowest pending slot: mask 0b10100 gives slot 2 and leaves 0b10000 for a later
    // call. The mask must not be 0, since the count would be 32 and the shift below undefined;
    // SendDueRequest checks this.
    const u32 slot = static_cast<u32>(std::countr_zero(m_pendingColorSlotMask));
    m_pendingColorSlotMask &= ~(1u << slot);
    m_colorDelayStartMs = TimeGetMs();
    // The server does not answer for an empty slot.
    m_isRequestPending = ItemCliRequestColor(slot, m_colors[slot]) && GetEquippedItem(slot);
}

void CrContext::SendDueRequest() {
    if (m_isCreated || m_isRequestPending) return;
    const u32 nowMs = TimeGetMs();
    // If both are due, the profession goes first and the colours wait for its answer.
    if (m_pendingProfession && nowMs - m_professionDelayStartMs >= PROFESSION_DELAY_MS)
        ApplyChange([&] { SendProfessionRequest(); });
    else if (m_pendingColorSlotMask && nowMs - m_colorDelayStartMs >= COLOR_DELAY_MS)
        ApplyChange([&] { SendColorRequest(); });
}

void CrContext::OnProfessionConfirmed(u32 profession) {
    // Must be set before the broadcasts, because listeners read the appearance through
    // m_profession.
    m_profession = profession;
    EndRequest();
    FrameBroadcast(CrProfessionChanged{});
    FrameBroadcast(CrAppearanceChanged{CHAR_APPEARANCE_PROFESSION});
    // A new profession brings other clothes, so each slot is reported, not only those that the
    // player has coloured.
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) FrameBroadcast(CrItemChanged{slot});
    if (m_step == CR_STEP_PROFESSION) PlayProfessionMusic();
}

void CrContext::OnItemConfirmed(u32 item) {
    const u32 slot = ItemCliGetEquippedSlot(item);
    // An item that is not in an equipment slot is not taken as the answer, and the wait goes on.
    if (slot >= ITEM_EQUIP_SLOTS) return;
    EndRequest();
    FrameBroadcast(CrItemChanged{slot});
}

u32 CrContext::GetEquippedItem(u32 slot) const {
    bool isActive = false;
    const u32 inventory = ItemCliInventoryGetPlayer();
    const u32 item = inventory ? ItemCliInventoryGetEquipped(inventory, slot, &isActive) : 0;
    // An item that is equipped but not active counts as none. isActive also stays false without an
    // inventory, which gives 0 as well.
    return isActive ? item : 0;
}
