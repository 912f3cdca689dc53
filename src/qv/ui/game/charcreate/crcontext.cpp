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

// --- looks ------------------------------------------------------------------------------------------------

static u32 RandomColor(const ConstBodyColors & choices) {
    std::vector<u32> common;
    for (u32 i = 0; i < choices.count; ++i)
        if (choices.colors[i].isCommon) common.push_back(i);
    return common.empty() ? 0 : common[RandomRange(0, static_cast<u32>(common.size()))];
}

static u32 RandomLook(u32 race, u32 profession, u32 sex) {
    const auto any = [&](CharAppearance slot) {
        return RandomRange(0, ConstCharGetAppearanceCount(slot, race));
    };
    const std::pair<CharAppearance, u32> slots[] = {
        {CHAR_APPEARANCE_FACE, any(CHAR_APPEARANCE_FACE)},
        {CHAR_APPEARANCE_HAIR_STYLE, any(CHAR_APPEARANCE_HAIR_STYLE)},
        {CHAR_APPEARANCE_HAIR_COLOR, RandomColor(ConstColorHairGetChoices(race))},
        {CHAR_APPEARANCE_SKIN_COLOR, RandomColor(ConstColorSkinGetChoices(race))},
        {CHAR_APPEARANCE_HEIGHT, RandomUnsigned()},
        {CHAR_APPEARANCE_RACE, race},
        {CHAR_APPEARANCE_PROFESSION, profession},
        {CHAR_APPEARANCE_SEX, sex},
    };
    u32 look = 0;
    for (const auto & [slot, value] : slots) look |= CharCliAppearanceMakeSlot(slot, value);
    return look;
}

CrContext::CrContext(FrameId scene, bool isPvp)
    : m_scene(scene), m_isPvp(isPvp), m_sex(RandomUnsigned() & 1) {
    TextSetFeminine(m_sex != 0);
    for (u32 race = 0; race < CONST_RACES; ++race)
        for (u32 sex = 0; sex < 2; ++sex)
            for (u32 profession = 0; profession < CHAR_PROFESSIONS; ++profession)
                m_tex[race][sex][profession] = RandomLook(race, profession, sex);
    u32 colors = 0;
    while (ConstItemColorGetChoice(colors)) ++colors;
    const u32 color = colors ? ConstItemColorGetChoice(RandomRange(0, colors)) : 0;
    for (u32 & each : m_colors) each = color;
    // He begins with one set of weapons in sight, and for fights between players with two.
    for (u32 set = 0; set < ITEM_WEAPON_SETS; ++set)
        PrefSetFlag(PrefFlagNth(PREF_FLAG_WEAPON_SET1, set), set < (isPvp ? 2u : 1u));
}

void CrContext::SetSex(u32 sex) {
    if (sex > 1 || std::exchange(m_sex, sex) == sex) return;
    TextSetFeminine(sex != 0);
    FrameBroadcast(CrSexChanged{});
}

void CrContext::SetLook(CharAppearance slot, u32 value) {
    u32 & look = m_tex[m_race][m_sex][m_profession];
    const u32 previous = look;
    look = (look & ~CharCliAppearanceMakeSlot(slot, ~0u)) | CharCliAppearanceMakeSlot(slot, value);
    if (look != previous) FrameBroadcast(CrAppearanceChanged{slot});
}

// --- steps ------------------------------------------------------------------------------------------------

void CrContext::PlayMusic() const {
    constexpr i32 MODE = 4;
    constexpr u32 TRACKS[CHAR_PROFESSIONS] = {0,          0xBD8403A2, 0xBFC032E8, 0x84342CB6,
                                              0x4362D1C8, 0xC7B94686, 0x57339EEC, 0xA068CDB1,
                                              0xD22A5138, 0xBD6A64DC, 0xBEC4444D};
    SndSetMusic(MODE, static_cast<i32>(TRACKS[m_profession]));
}

void CrContext::SetStep(CrStep step) {
    if (!VERIFY(step < CR_STEPS) || std::exchange(m_step, step) == step) return;
    FrameBroadcast(CrStepChanged{});
    if (step == CR_STEP_PROFESSION) PlayMusic();
}

// --- what the server is asked ---------------------------------------------------------------------------------

static constexpr u32 PROFESSION_REST_MS = 50, COLOR_REST_MS = 500;

bool CrContext::IsReady() const {
    return m_isNameAccepted && !m_isMade && !m_isAsking && !m_waitingColors && !m_wantedProfession;
}

template <class Act>
void CrContext::Change(Act && change) {
    const bool wasReady = IsReady();
    change();
    if (IsReady() != wasReady) FrameBroadcast(CrReadyChanged{});
}

void CrContext::SetNameAccepted(bool isAccepted) {
    Change([&] { m_isNameAccepted = isAccepted; });
}
void CrContext::SetMade() {
    Change([&] { m_isMade = true; });
}
void CrContext::Answered() {
    Change([&] { m_isAsking = false; });
}

// A profession of another campaign stays behind there.
void CrContext::SetChapter(u32 chapter) {
    constexpr u32 FIRST = 1;
    if (!VERIFY(chapter && chapter <= CONST_RACES)) return;
    m_chapter = chapter;
    m_race = chapter - 1;
    const u32 home = ConstCharGetProfessionChapter(m_profession);
    SetProfession(home == FIRST || home == chapter ? m_profession : u32{PROFESSION_SHIELDSWORN});
    FrameBroadcast(CrChapterChanged{});
}

void CrContext::SetProfession(u32 profession) {
    if (!VERIFY(profession && profession < CHAR_PROFESSIONS)) return;
    Change([&] { m_wantedProfession = profession; });
    PutOff(&m_professionMs, PROFESSION_REST_MS);
}

void CrContext::SetColor(u32 slot, u32 color) {
    if (!VERIFY(slot < ITEM_EQUIP_SLOTS) || std::exchange(m_colors[slot], color) == color) return;
    if (m_isPvp && !Item(slot)) return Change([&] { m_waitingColors &= ~(1u << slot); });
    Change([&] { m_waitingColors |= 1u << slot; });
    PutOff(&m_colorMs, COLOR_REST_MS);
}

// Who must wait may go on clicking.
void CrContext::PutOff(u32 * lastMs, u32 restMs) const {
    const u32 now = TimeGetMs();
    if (m_isAsking || now - *lastMs < restMs) *lastMs = now;
}

void CrContext::SetShowsHead(bool showsHead) {
    if (std::exchange(m_showsHead, showsHead) != showsHead) FrameBroadcast(CrItemChanged{EQUIP_HEAD});
}

void CrContext::AskProfession() {
    const u32 profession = std::exchange(m_wantedProfession, PROFESSION_NONE);
    m_professionMs = TimeGetMs();
    m_isAsking = CharCliRequestProfession(m_isPvp ? 0 : m_chapter, profession);
    for (u32 slot = 0; slot < CREATE_SLOTS; ++slot)  // the new clothes come in the server's own
        ItemCliRequestColor(slot, m_colors[slot]);
}

void CrContext::AskColor() {
    const u32 slot = static_cast<u32>(std::countr_zero(m_waitingColors));
    m_waitingColors &= ~(1u << slot);
    m_colorMs = TimeGetMs();
    // What is not there is not answered.
    m_isAsking = ItemCliRequestColor(slot, m_colors[slot]) && Item(slot);
}

void CrContext::Update() {
    if (m_isMade || m_isAsking) return;
    const u32 now = TimeGetMs();
    if (m_wantedProfession && now - m_professionMs >= PROFESSION_REST_MS)
        Change([&] { AskProfession(); });
    else if (m_waitingColors && now - m_colorMs >= COLOR_REST_MS)
        Change([&] { AskColor(); });
}

void CrContext::OnProfession(u32 profession) {
    m_profession = profession;
    Answered();
    FrameBroadcast(CrProfessionChanged{});
    FrameBroadcast(CrAppearanceChanged{CHAR_APPEARANCE_PROFESSION});
    for (u32 slot = 0; slot < ITEM_EQUIP_SLOTS; ++slot) FrameBroadcast(CrItemChanged{slot});
    if (m_step == CR_STEP_PROFESSION) PlayMusic();
}

void CrContext::OnItem(u32 item) {
    const u32 slot = ItemCliGetEquippedSlot(item);
    if (slot >= ITEM_EQUIP_SLOTS) return;
    Answered();
    FrameBroadcast(CrItemChanged{slot});
}

u32 CrContext::Item(u32 slot) const {
    bool isShown = false;
    const u32 inventory = ItemCliInventoryGetPlayer();
    const u32 item = inventory ? ItemCliInventoryGetEquipped(inventory, slot, &isShown) : 0;
    return isShown ? item : 0;
}
