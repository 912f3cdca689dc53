/*
 * Draws the marks over a skill's icon, one frame class for each kind, and creates them through a
 * table of frame procedures. GmSkillMarkCreate uses the mark's number as table index, child code
 * and depth, so enum, table and drawing order belong together. The setters at the end reach the
 * instance behind a frame, which stores the value or passes it to a bar or clock. Moving marks
 * take their time from FrameMsgTime. Art lists are static members, opened and closed with the
 * class and shared by its frames.
 */
#include "qv/ui/game/skill/gmskillmarks.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/owner.h"
#include "base/rtl/random.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/model/grmodel.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/game/controls/gmhud.h"
#include "qv/ui/game/skill/gmclock.h"
#include "qv/ui/game/skill/gmskillcapture.h"
#include "qv/ui/game/skill/skillart.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// --- one picture

template <const SkinArt & ART, UiArtMode MODE = UI_ART_BLEND, u32 CELL = 0>
class CPicture final : public UiCtlInstance {
public:
    static void OnClassInit() {
        if (IS_LIST) s_art.Open();
    }
    static void OnClassShutdown() {
        if (IS_LIST) s_art.Close();
    }

private:
    // Art cut into cells needs an open list; other art is drawn straight from ART, and its s_art
    // stays closed.
    static constexpr bool IS_LIST = ART.cut == SkinCut::CELLS;
    static inline UiArtList s_art{ART, MODE};

    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        if (IS_LIST)
            s_art.Draw(Id(), draw.client, CELL, FRAME_LAYER_BACKGROUND);
        else
            UiArtDraw(Id(), draw.client, ART, FRAME_LAYER_BACKGROUND, MODE);
    }
};

// What the skills of a town's teacher have as well: a lock's grey, over the whole icon.
class CDimmed final : public UiCtlInstance {
    void OnDraw(const FrameMsgDraw & draw) override {
        // 0x80 in the top byte is an alpha of 128 out of 255, about half.
        constexpr u32 HALF = 0x80FFFFFF, SHOWN = 56;
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        const FilePath file(SKIN_SKILL_LOCK.file);
        HandleOwner<HGrModel> model;
        FrameContentAddArt(Id(), draw.client,
                           {file, SKIN_SKILL_LOCK.dims, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_TINTED},
                           {{0, 0}, {SHOWN, SHOWN}}, FRAME_LAYER_BACKGROUND, model.Out());
        if (model) GrModelSetColor(model, HALF);
    }
};

// --- pictures that move

class Film {  // sixteen pictures, one second; each film begins somewhere else
public:
    // Moves on by one picture at most and drops the time beyond it. Steps of 0.1 s give a new
    // picture on each call, so a round of sixteen then takes 1.6 s instead of one.
    bool Advance(f32 seconds) {  // true: another picture
        m_phase += seconds;
        if (m_phase < EACH) return false;
        m_phase = 0;
        m_picture = (m_picture + 1) % PICTURES;
        return true;
    }
    u32 Picture() const { return m_picture; }

private:
    static constexpr u32 PICTURES = 16;
    static constexpr f32 EACH = 1.0f / PICTURES;

    u32 m_picture = RandomRange(0, PICTURES);
    f32 m_phase = RandomFloat() * EACH;
};

class CPending final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    static inline UiArtList s_art{SKILL_ART_PENDING, UI_ART_MODULATE};

    void OnCreate(FrameParam) override { FrameSubscribe<FrameMsgTime>(Id()); }
    void OnTime(const FrameMsgTime & time) override {
        // Redraws only when the picture changes, not on each tick.
        if (m_film.Advance(time.seconds)) FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND))
            s_art.Draw(Id(), draw.client, m_film.Picture(), FRAME_LAYER_BACKGROUND);
    }

    Film m_film;
};

// Rises from below. Shortly before the charge is lost, it blinks faster and faster.
class CCharge final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    // A part above 1 fills the icon and no more: 1.3 is kept as 1, and a later 1.5 causes no
    // redraw.
    void SetCharge(f32 part) {
        if (CtlSetIfChanged(&m_part, std::clamp(part, 0.0f, 1.0f))) FrameContentClear(Id());
    }
    // Starts the countdown anew and shows a charge that a blink or the end had hidden. 0 or less
    // switches the countdown off, and the charge stays visible.
    void SetFading(f32 seconds) {
        constexpr f32 BLINKS = 4;  // of the last seconds
        m_left = std::max(seconds, 0.0f);
        // The time left at which blinking begins: 4 for 10 s, but 2 for 2 s, which blinks from the
        // next tick on.
        m_nextBlink = std::min(m_left, BLINKS);
        if (CtlSetIfChanged(&m_isHidden, false)) FrameContentClear(Id());
    }

private:
    static inline UiArtList s_art{SKILL_ART_CHARGE, UI_ART_MODULATE};

    void OnCreate(FrameParam) override { FrameSubscribe<FrameMsgTime>(Id()); }
    void OnTime(const FrameMsgTime & time) override {
        constexpr f32 FASTEST = 0.0625f, SLOWEST = 1.0f / 3, SHARE = 0.125f;
        bool isChanged = m_film.Advance(time.seconds);
        if (m_left > 0) {
            m_left -= time.seconds;
            if (m_left <= 0) {
                // Time is up: hidden until the next SetFading, with a redraw only if it was still
                // visible.
                isChanged |= !std::exchange(m_isHidden, true);
            } else if (m_left <= m_nextBlink) {
                m_isHidden = !m_isHidden;
                // The gap is an eighth of the time left, kept between 1/16 and 1/3 s. At 4 s it is
                // 1/3 instead of 0.5, so the next blink is due at 3.67; at 1 s it is 0.125; below
                // 0.5 s it stays at 0.0625.
                m_nextBlink = std::max(m_left - std::clamp(m_left * SHARE, FASTEST, SLOWEST), 0.0f);
                isChanged = true;
            }
        }
        if (isChanged) FrameContentClear(Id());
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_BACKGROUND)) return;
        const f32 part = m_isHidden ? 0 : m_part, level = draw.size.y * part;
        FrameUvRect texels;
        const HandleOwner<HGrMaterial> material =
            FrameImageListGetTexture(s_art.Get(), m_film.Picture(), &texels);
        const auto add = [&](const Rect2f & rect, f32 rows) {
            // Cuts the picture by the same share as its rectangle, so it is uncovered rather than
            // squashed: a part of 0.25 shows a quarter of its rows on a quarter of the icon.
            const FrameUvRect shown = {texels.position, {texels.size.x, texels.size.y * rows}};
            if (rect.y1 > rect.y0)
                FrameContentAddMaterial(Id(), rect, material, shown, FRAME_LAYER_BACKGROUND);
        };
        if (!material) return;
        // Above the level the texture height is 0, which stretches a single row of the picture
        // over the rest.
        add({0, level, draw.size.x, draw.size.y}, 0);
        add({0, 0, draw.size.x, level}, part);
    }

    Film m_film;
    f32 m_part = 1;
    // Infinity less any step is still infinity, so without SetFading the charge neither blinks nor
    // runs out.
    f32 m_left = std::numeric_limits<f32>::infinity();
    f32 m_nextBlink = 0;
    bool m_isHidden = false;
};

// --- time

class CDuration final : public UiCtlInstance {
public:
    void SetColor(u32 color) { UiCtlProgressSmoothSetColor(Child(CHILD_BAR), color); }
    void SetDuration(const GmSkillImageTimes & times);

private:
    static constexpr u32 CHILD_BAR = 0, MOST = 10000;

    void OnCreate(FrameParam) override {
        const FrameId bar =
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, CHILD_BAR, UiCtlProgressSmoothProc);
        CtlProgressSetMax(bar, MOST);
        CtlProgressSetValue(bar, 0);
        FrameIgnoreMouse(bar);
    }
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 WIDTH = 0.85f, ABOVE_EDGE = 0.04f;
        const FrameId bar = Child(CHILD_BAR);
        const f32 width = WIDTH * msg.size.x, pixel = FrameGetPixelSize();
        // Down to a whole pixel: 4% of a height of 56 is 2.24, which becomes 2 if a pixel is 1.
        const f32 y = std::floor(ABOVE_EDGE * msg.size.y / pixel) * pixel;
        FrameSetRect(bar, {(msg.size.x - width) / 2, y}, {width, FrameCalcSize(bar, {width, 0}).y});
    }
};

// The bar is set once and sinks by its rate. 5 s left of 20 give a value of 2500 and a rate of
// -500 a second, so it is empty after 5 s. An infinite time left keeps it full and still; a total
// of 0 empties it.
void CDuration::SetDuration(const GmSkillImageTimes & times) {
    const FrameId bar = Child(CHILD_BAR);
    const auto [left, total] = times;
    const bool isEndless = std::isinf(left);
    const f32 most = static_cast<f32>(MOST);
    const u32 value = isEndless   ? MOST
                      : total > 0 ? MathRoundToUnsigned(std::min(left / total, 1.0f) * most)
                                  : 0;
    // Must come before the new value is set: only a rise, as from a renewed effect, flashes.
    if (value > CtlProgressGetValue(bar)) UiCtlProgressSmoothFlash(bar);
    CtlProgressSetValue(bar, value);
    CtlProgressSetRate(bar, isEndless || total <= 0 ? 0 : -most / total);
}

class CRecharge final : public UiCtlInstance {
public:
    ~CRecharge() noexcept override {}

    // The clock takes the time passed, not the time left: 6 s left of 20 start it at 14.
    void SetTimes(const GmSkillImageTimes & times) {
        const auto [left, total] = times;
        // An endless total starts at 0, as infinity minus infinity would be no number.
        m_clock.Set(std::isfinite(total) ? std::max(total - left, 0.0f) : 0, total);
        FrameSubscribe<FrameMsgTime>(Id());
    }

private:
    void OnCreate(FrameParam) override { m_model = m_clock.CreateModel({0, 0, 1, 1}); }
    void OnTime(const FrameMsgTime & time) override {
        if (m_clock.Advance(time.seconds)) return;
        // Before the notice, so that the end is told once for each run and the frame is left alone
        // after Notify, whose receiver may remove it.
        FrameUnsubscribe<FrameMsgTime>(Id());
        Notify(GmSkillMarkDone{});
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (!draw.Has(FRAME_LAYER_BACKGROUND) || !m_model || MathRectIsEmpty(draw.client)) return;
        FrameModelStretch(m_model, draw.client);
        const HGrModel model = m_model;
        FrameContentAddModels(Id(), 1, &model, FRAME_LAYER_BACKGROUND);
    }

    GmClock m_clock;
    HandleOwner<HGrModel> m_model;
};

// --- what it needs

class CNeeds final : public UiCtlInstance {
public:
    static void OnClassInit() {
        for (UiArtList * art : {&s_gives, &s_needs, &s_weapons, &s_missing}) art->Open();
    }
    static void OnClassShutdown() {
        for (UiArtList * art : {&s_gives, &s_needs, &s_weapons, &s_missing}) art->Close();
    }

    void SetNeeds(const GmSkillNeeds & needs) {
        m_needs = needs;
        FrameContentClear(Id());
    }

private:
    static inline UiArtList s_gives{SKILL_ART_COMBO_RESULTS}, s_needs{SKILL_ART_COMBO_NEEDS},
        s_weapons{SKILL_ART_WEAPONS}, s_missing{SKILL_ART_UNMET_NEEDS};

    void OnDraw(const FrameMsgDraw & draw) override {
        // On an icon of 56 a combo takes 32 by 32 and a weapon 21 by 64, which starts at -8,
        // outside the frame.
        constexpr f32 COMBO = 4.0f / 7, WEAPON_WIDTH = 3.0f / 8, WEAPON_HEIGHT = 8.0f / 7;
        const f32 w = draw.size.x, h = draw.size.y;
        if (draw.Has(FRAME_LAYER_BACKGROUND) && m_needs.isMissing)
            s_missing.Draw(Id(), draw.client, 0, FRAME_LAYER_BACKGROUND);
        if (!draw.Has(FRAME_LAYER_IMAGE)) return;
        if (m_needs.gives < SKILL_COMBOS)
            s_gives.Draw(Id(), {w - COMBO * w, h - COMBO * h, w, h}, m_needs.gives, FRAME_LAYER_IMAGE);
        // Weapon and needed combo share a corner, so a weapon displaces the combo. ~0 fails both
        // tests and draws nothing.
        if (m_needs.weapon < SKILL_ART_WEAPONS.cells)
            s_weapons.Draw(Id(), {0, h - WEAPON_HEIGHT * h, WEAPON_WIDTH * w, h}, m_needs.weapon,
                           FRAME_LAYER_IMAGE);
        else if (m_needs.needs < SKILL_COMBOS)
            s_needs.Draw(Id(), {0, h - COMBO * h, COMBO * w, h}, m_needs.needs, FRAME_LAYER_IMAGE);
    }

    GmSkillNeeds m_needs;
};

class CKey final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

    void SetKey(u32 key) {
        if (CtlSetIfChanged(&m_cell, GmKeyGetLabel(key))) FrameContentClear(Id());
    }

private:
    static inline UiArtList s_art{GM_ART_KEYS_SKILL};

    void OnMeasure(FrameMsgMeasure & msg) override {
        constexpr f32 SIDE = 24;
        // 0 or less means no limit: 0 gives 24, 16 gives 16 and 40 gives 24.
        const auto side = [=](f32 limit) { return limit > 0 && limit < SIDE ? limit : SIDE; };
        msg.size = {side(msg.limit.x), side(msg.limit.y)};
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND) && m_cell != GM_KEY_NO_LABEL)
            s_art.Draw(Id(), draw.client, m_cell, FRAME_LAYER_BACKGROUND);
    }

    u32 m_cell = GM_KEY_NO_LABEL;
};

class CWaiting final : public UiCtlInstance {
public:
    static void OnClassInit() { s_art.Open(); }
    static void OnClassShutdown() { s_art.Close(); }

private:
    static inline UiArtList s_art{SKILL_ART_LOADING};
    static constexpr f32 EACH = 1;  // seconds

    void OnCreate(FrameParam file) override {
        if (!VERIFY(file.Is<u32>())) return;
        m_file = *file.As<u32>();
        FrameSetTimer(Id(), 0, EACH);
    }
    // Asks once a second until the file exists. The fade then takes 1.5 s and destroys the frame,
    // so the mark ends by itself after 2.5 s at the earliest.
    void OnTimer(const FrameMsgTimer &) override {
        constexpr f32 FADES = 1.5f;
        if (FileExists(nullptr, m_file))
            FrameFadeOpacity(Id(), 1, 0, FADES, FRAME_FADE_DESTROY);
        else
            FrameSetTimer(Id(), 0, EACH);
    }
    void OnDraw(const FrameMsgDraw & draw) override {
        if (draw.Has(FRAME_LAYER_BACKGROUND)) s_art.Draw(Id(), draw.client, 0, FRAME_LAYER_BACKGROUND);
    }

    u32 m_file = 0;
};

}  // namespace

FrameId GmSkillMarkCreate(FrameId image, GmSkillMark mark, FrameParam param) {
    // In the order of GmSkillMark, which is the index. An entry left out would shift the later
    // ones and leave a null at the end, yet still compile.
    static constexpr FrameProc PROCS[GM_SKILL_MARKS] = {
        UiCtlInstanceProc<CWaiting>,
        UiCtlInstanceProc<CNeeds>,
        UiCtlInstanceProc<CDuration>,
        UiCtlInstanceProc<CCharge>,
        UiCtlInstanceProc<CRecharge>,
        UiCtlInstanceProc<CPicture<SKILL_ART_SELECTED>>,
        UiCtlInstanceProc<CPending>,
        UiCtlInstanceProc<CPicture<SKILL_ART_READY, UI_ART_MODULATE>>,
        UiCtlInstanceProc<CPicture<SKIN_MARK, UI_ART_BLEND, SKIN_MARK_CROSS>>,
        UiCtlInstanceProc<CPicture<SKIN_MARK, UI_ART_BLEND, SKIN_MARK_TICK>>,
        UiCtlInstanceProc<CKey>,
        UiCtlInstanceProc<CDimmed>,
        UiCtlInstanceProc<CPicture<SKILL_ART_OUTLINE>>,
        UiCtlInstanceProc<CPicture<SKILL_ART_HOVERED, UI_ART_MODULATE>>,
        GmSkillCaptureProc,
    };
    const u32 styles = mark == GM_SKILL_MARK_KEY ? FRAME_STYLE_RELAYOUT_PARENT : FRAME_STYLE_FILL_PARENT;
    const FrameId frame = FrameCreate(image, styles, mark, PROCS[mark], param);
    if (!frame) return frame;
    FrameIgnoreMouse(frame);
    // Depth follows the enum, so the marks overlap in that order however late each is made.
    FrameSetDepth(frame, static_cast<i32>(mark));
    return frame;
}

void GmSkillMarkSetNeeds(FrameId needs, const GmSkillNeeds & what) {
    CtlCall(needs, &CNeeds::SetNeeds, what);
}
void GmSkillMarkSetCharge(FrameId charge, f32 part) { CtlCall(charge, &CCharge::SetCharge, part); }
void GmSkillMarkSetFading(FrameId charge, f32 seconds) { CtlCall(charge, &CCharge::SetFading, seconds); }
void GmSkillMarkSetColor(FrameId duration, u32 color) { CtlCall(duration, &CDuration::SetColor, color); }
void GmSkillMarkSetDuration(FrameId duration, const GmSkillImageTimes & times) {
    CtlCall(duration, &CDuration::SetDuration, times);
}
void GmSkillMarkSetRecharge(FrameId recharge, const GmSkillImageTimes & times) {
    CtlCall(recharge, &CRecharge::SetTimes, times);
}
void GmSkillMarkSetKey(FrameId key, u32 value) { CtlCall(key, &CKey::SetKey, value); }
