// crcontext.h - everything that the player has chosen for his new character, and the only place where it changes.
//
// The creation screen owns it, and each page gets it as its createParam. Every change is broadcast; pages show what they
// find here. A look is kept for each race, sex and profession, so that whoever goes back finds the one that he left.
//
// The server dresses the figure. It is asked one thing at a time, and not for each click of a hasty player: the last
// profession, and the last colour of each piece, wait until it has answered, and a while after his last click. A
// profession goes first.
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
    CR_STEPS,  // none
};

struct CrAppearanceChanged {  // these are broadcast
    u32 slot;                 // CharAppearance
};
struct CrSexChanged {};
struct CrChapterChanged {};
struct CrReadyChanged {};
struct CrItemChanged {
    u32 slot;  // ItemEquipSlot
};
struct CrProfessionChanged {};
struct CrStepChanged {};

class CrContext {
public:
    CrContext(FrameId scene, bool isPvp);

    FrameId Scene() const { return m_scene; }
    bool IsPvp() const { return m_isPvp; }
    bool ShowsHead() const { return m_showsHead; }  // what he wears on it, while he is made
    CrStep Step() const { return m_step; }
    u32 Chapter() const { return m_chapter; }
    u32 Profession() const { return m_profession; }
    u32 ChosenProfession() const { return m_wantedProfession ? m_wantedProfession : m_profession; }
    u32 Sex() const { return m_sex; }
    u32 Race() const { return m_race; }
    u32 Look() const { return GetAppearance(m_sex); }  // an appearance word
    u32 GetAppearance(u32 sex) const { return m_tex[m_race][sex][m_profession]; }
    u32 Color(u32 slot) const { return m_colors[slot]; }
    u32 Item(u32 slot) const;  // that the figure wears there; 0: nothing
    bool IsWaiting(u32 slot) const { return (m_waitingColors >> slot & 1) != 0; }
    bool IsReady() const;  // the character can be made

    void SetStep(CrStep step);
    void SetChapter(u32 chapter);
    void SetProfession(u32 profession);
    void SetSex(u32 sex);
    void SetLook(CharAppearance slot, u32 value);
    void SetColor(u32 slot, u32 color);
    void SetShowsHead(bool showsHead);
    void SetNameAccepted(bool isAccepted);
    void SetMade();  // nothing more is asked for

    void OnProfession(u32 profession);  // the server's answers
    void OnItem(u32 item);
    void Update();  // each frame

private:
    void Answered();
    void PutOff(u32 * lastMs, u32 restMs) const;
    void AskProfession();
    void AskColor();
    void PlayMusic() const;
    template <class Act>
    void Change(Act && change);  // and tells whether the character can be made now

    FrameId m_scene;
    bool m_isPvp;
    bool m_showsHead = false;
    bool m_isNameAccepted = false;
    bool m_isMade = false;
    bool m_isAsking = false;
    CrStep m_step = CR_STEPS;
    u32 m_chapter = 0;
    u32 m_race = 0;
    u32 m_profession = PROFESSION_SHIELDSWORN;
    u32 m_sex;
    u32 m_wantedProfession = PROFESSION_NONE;  // not asked for yet
    u32 m_waitingColors = 0;                   // a bit for each slot
    u32 m_professionMs = 0, m_colorMs = 0;     // when one was last asked for, or put off
    u32 m_colors[ITEM_EQUIP_SLOTS];
    u32 m_tex[CONST_RACES][2][CHAR_PROFESSIONS];
};
