// gmskillimage.h - the picture of a skill, with everything that windows mark on it: how long it still recharges, whether
// it can be used here, the key that uses it. All of them show skills by this control.
//
// A change of its skill drops nothing else. Marks that cannot be seen beside each other give way by themselves.
#pragma once
#include "engine/frame/frame.h"

constexpr u32 GM_SKILL_IMAGE_BY_TYPE = FRAME_STYLE_EX;  // styles: its frame tells what kind of skill it is
constexpr u32 GM_SKILL_IMAGE_WARNS = FRAME_STYLE_EX
                                     << 1;  // what it needs is marked only while that is missing

void GmSkillImageProc(const FrameMsg & msg);  // no createParam

// --- messages to it: FrameSend(image, GmSkillImageSetSkill{skill})

struct GmSkillImageTimes {  // all 0: the mark goes
    f32 left;
    f32 total;
};
struct GmSkillImagePlayCapture {  // it is new
    static constexpr u32 ID = 70;
};
struct GmSkillImageGetModel {  // of the icon alone; the caller closes it
    static constexpr u32 ID = 71;
    HGrModel model = nullptr;
};
struct GmSkillImageSetAgent {  // whose weapon and target count
    static constexpr u32 ID = 72;
    u32 agent;
};
struct GmSkillImageSetCharge {  // adrenaline
    static constexpr u32 ID = 73;
    u32 current;
    u32 needed;
};
struct GmSkillImageSetChargeTimer {  // until it begins to fade
    static constexpr u32 ID = 74;
    f32 seconds;
};
struct GmSkillImageSetCrossed {  // a hero does not use it by himself
    static constexpr u32 ID = 75;
    bool isOn;
};
struct GmSkillImageSetGrey {
    static constexpr u32 ID = 76;
    bool isOn;
};
struct GmSkillImageSetDuration {
    static constexpr u32 ID = 77;
    GmSkillImageTimes seconds;
};
struct GmSkillImageSetDimmed {  // it cannot be used here
    static constexpr u32 ID = 78;
    bool isOn;
};
struct GmSkillImageSetOutline {
    static constexpr u32 ID = 79;
    bool isOn;
};
struct GmSkillImageSetKey {  // OS_KEYS: none
    static constexpr u32 ID = 80;
    u32 key;
};
struct GmSkillImageSetHot {  // the pointer is over it
    static constexpr u32 ID = 81;
    bool isOn;
};
struct GmSkillImageSetPending {  // it is asked for
    static constexpr u32 ID = 82;
    bool isOn;
};
struct GmSkillImageSetCasting {
    static constexpr u32 ID = 83;
    bool isOn;
};
struct GmSkillImageSetRecharge {
    static constexpr u32 ID = 84;
    GmSkillImageTimes seconds;
};
struct GmSkillImageSetSelected {
    static constexpr u32 ID = 85;
    bool isOn;
};
struct GmSkillImageSetShowReady {  // it glows when nothing else is to be said
    static constexpr u32 ID = 86;
    bool isOn;
};
struct GmSkillImageSetSkill {  // 0: an empty place
    static constexpr u32 ID = 87;
    u32 skill;
};
