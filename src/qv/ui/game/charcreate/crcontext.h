// crcontext.h - all choices for the new character, and the only place where they change.
//
// The creation screen owns the context, and each page gets it as its createParam. Every change is broadcast, and
// pages show the context's values. Appearances are kept for each race, sex and profession, so that a player who goes
// back finds the previous one.
//
// The server equips the character. Only one request is sent at a time, and fast clicks do not each cause one: the
// last profession and the last colour of each item stay pending until the server has answered and the player has
// stopped clicking. A pending profession is sent before colours.
#pragma once
#include "engine/frame/frame.h"
#include "qv/const/constchar.h"
#include "qv/const/constcolor.h"
#include "qv/const/constitem.h"

enum CrStep : u32 {
    CR_STEP_CHAPTER,
    CR_STEP_PROFESSION,
    CR_STEP_SEX,
    CR_STEP_APPEARANCE,
    CR_STEP_BODY,
    CR_STEP_NAME,
    CR_STEPS,
};

// Broadcasts
struct CrAppearanceChanged {
    u32 slot;  // CharAppearance
};
struct CrSexChanged {};
struct CrChapterChanged {};
struct CrReadyChanged {};
struct CrItemChanged {
    u32 slot;  // ItemEquipSlot
};
struct CrProfessionChanged {};
struct CrStepChanged {};

constexpr u32 CR_SEXES = 2;

class CrContext {
public:
    CrContext(FrameId scene, bool isPvp);

    FrameId Scene() const { return m_scene; }
    bool IsPvp() const { return m_isPvp; }
    bool ShowsHeadgear() const { return m_showsHeadgear; }
    CrStep Step() const { return m_step; }
    u32 Chapter() const { return m_chapter; }
    u32 Profession() const { return m_profession; }
    // may still be pending
    u32 SelectedProfession() const { return m_pendingProfession ? m_pendingProfession : m_profession; }
    u32 Sex() const { return m_sex; }
    u32 Race() const { return m_race; }
    u32 GetCurrentAppearance() const { return GetAppearance(m_sex); }  // an appearance word
    u32 GetAppearance(u32 sex) const { return m_appearances[m_race][sex][m_profession]; }
    u32 GetColor(u32 slot) const { return m_colors[slot]; }
    u32 GetEquippedItem(u32 slot) const;  // 0: none
    bool IsColorPending(u32 slot) const { return (m_pendingColorSlotMask >> slot & 1) != 0; }
    bool IsReady() const;  // the character can be created

    void SetStep(CrStep step);
    void SetChapter(u32 chapter);
    void RequestProfession(u32 profession);
    void SetSex(u32 sex);
    void SetAppearanceSlot(CharAppearance slot, u32 value);
    void SetColor(u32 slot, u32 color);
    void SetShowsHeadgear(bool showsHeadgear);
    void SetNameAccepted(bool isAccepted);
    void MarkAsCreated();  // The character exists: no further requests.

    void OnProfessionConfirmed(u32 profession);  // server's answers
    void OnItemConfirmed(u32 item);
    void SendDueRequest();  // call it each frame

private:
    void EndRequest();
    void RestartRunningDelay(u32 * delayStartMs, u32 delayMs) const;
    void SendProfessionRequest();
    void SendColorRequest();
    void PlayProfessionMusic() const;
    // Runs `change`, and broadcasts CrReadyChanged if it affects IsReady.
    template <class ChangeFunction>
    void ApplyChange(ChangeFunction && change);

    FrameId m_scene;
    bool m_isPvp;
    bool m_showsHeadgear = false;
    bool m_isNameAccepted = false;
    bool m_isCreated = false;
    bool m_isRequestPending = false;
    CrStep m_step = CR_STEPS;
    u32 m_chapter = 0;
    u32 m_race = 0;
    u32 m_profession = PROFESSION_SHIELDSWORN;
    u32 m_sex;
    u32 m_pendingProfession = PROFESSION_NONE;  // not requested yet
    u32 m_pendingColorSlotMask = 0;
    u32 m_professionDelayStartMs = 0, m_colorDelayStartMs = 0;  // when the delay of the next request started
    u32 m_colors[ITEM_EQUIP_SLOTS];
    u32 m_appearances[CONST_RACES][CR_SEXES][CHAR_PROFESSIONS];
};
