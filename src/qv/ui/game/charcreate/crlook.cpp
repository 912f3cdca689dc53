// Face, hair and skin: for each a grid of small heads, which show the character with one choice each. The grid that the
// player uses is open; of the others only the name is seen.
#include "base/rtl/random.h"
#include "engine/controls/ctltext.h"
#include "engine/frame/input/frunused.h"
#include "engine/text/text.h"
#include "qv/const/constskin.h"
#include "qv/const/consttext.h"
#include "qv/const/constuisound.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/game/charcreate/crpages.h"
#include "qv/ui/game/panels/gmdoll.h"
#include "qv/ui/uiapi.h"
#include "qv/ui/uiart.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// A grid has at most four rows of four. A cell is 5 units larger than a head, which leaves the gap
// between heads.
constexpr u32 COLUMNS = 4, MOST_HEADS = 16;
constexpr f32 CELL = 73, HEAD = 68, TITLE = 23, RIM = 8;
// Growth is added on each side, so a fully grown head measures 78.2 and reaches slightly beyond
// the gap.
constexpr f32 MOST_GROWTH = 5.1f, GLIDE_SECONDS = 0.075f;

// Each picker copies this when it is created, so the struct may be a local of the caller. The
// context is kept as a pointer and must outlive the picker.
struct PickerParam {
    CrContext * context;
    CharAppearance slot;
    u32 view;  // DollView, of the heads
    TextId title;
};
// Sent by a picker to its page, which decides which one opens next.
struct PickerLeft {  // by Tab
    bool isBack;
};

// One grid with its title. Fill creates or updates the heads one by one, Come fades them in, and
// Grow animates their size and the highlight. Heads are kept when the grid closes and reused when
// it opens again.
class CPicker final : public UiCtlInstance {
public:
    void Open(bool isOpen);
    void Appear() { m_presence = 0; }  // its heads come anew

private:
    enum ChildCode : u32 {
        CHILD_TITLE,
        // Must stay last: head i has the child code CHILD_HEADS + i.
        CHILD_HEADS,
    };

    void OnCreate(FrameParam createParam) override;
    void OnSize(const FrameMsgSize & msg) override;
    void OnMeasure(FrameMsgMeasure & msg) override {
        // Closed, only the title strip of 27 units remains. With 9 choices an open grid has 3 rows
        // and is 23 + 219 + 4 = 246 high.
        msg.size = {COLUMNS * CELL + 2 * RIM, TITLE + (m_isOpen ? static_cast<f32>(Rows()) * CELL : 0) + 4};
    }
    void OnDraw(const FrameMsgDraw & draw) override;
    void OnKeyDown(const FrameMsgKeyDown & msg) override;
    void OnNotify(const FrameNotifyMsg & notify) override;
    void OnTimer(const FrameMsgTimer &) override { Fill(); }
    void OnTime(const FrameMsgTime & time) override {
        // Open does not unsubscribe when it closes the grid; the next tick does it here.
        if (!m_isOpen) return FrameUnsubscribe<FrameMsgTime>(Id());
        Come(time.seconds);
        Grow(time.seconds);
    }

    // The heads already show every value of the picker's own slot, so a change there needs only a
    // redraw. Height is removed from the heads in Fill and changes nothing. Any other slot is
    // visible on all heads, so they are filled again.
    void OnLook(const CrAppearanceChanged & msg) {
        if (msg.slot == m_param.slot)
            FrameContentClear(Id());
        else if (msg.slot != CHAR_APPEARANCE_HEIGHT)
            Refill();
    }
    void Refill();
    void Fill();  // one head, and soon the next one
    void Come(f32 seconds);
    void Grow(f32 seconds);

    u32 Count() const {
        const CrContext & context = *m_param.context;
        // The limit protects m_growth, which has room for MOST_HEADS entries.
        return std::min(ConstCharGetAppearanceCount(m_param.slot, context.Race()), MOST_HEADS);
    }
    // Rounds up, so that an incomplete last row counts: 9 heads give (9 + 3) / 4 = 3.
    u32 Rows() const { return (Count() + COLUMNS - 1) / COLUMNS; }
    u32 Chosen() const { return CharCliAppearanceGetSlot(m_param.slot, m_param.context->Look()); }
    static Coord2f PlaceOf(u32 head) {  // column and row
        return {static_cast<f32>(head % COLUMNS), static_cast<f32>(head / COLUMNS)};
    }
    // y grows upwards, so row 0 lies directly below the title and has the largest y. At a height
    // of 246, row 0 starts at 150 and row 2 at 4. The place may lie between cells, which lets the
    // highlight glide. Growth extends all four sides, so the centre stays.
    Rect2f At(const Coord2f & place, f32 growth) const {
        const f32 x = place.x * CELL + RIM, y = m_height - TITLE - (place.y + 1) * CELL;
        return {x - growth, y - growth, x + HEAD + growth, y + HEAD + growth};
    }
    Rect2f RectOf(u32 head) const { return At(PlaceOf(head), m_growth[head].value); }
    void PlaceHead(u32 head) {
        const Rect2f at = RectOf(head);
        FrameSetRect(Child(CHILD_HEADS + head), {at.x0, at.y0}, {at.x1 - at.x0, at.y1 - at.y0});
    }

    PickerParam m_param = {};
    MathSpring m_growth[MOST_HEADS];
    // In columns and rows, not in pixels, so it stays valid when the picker's size changes.
    MathSpring2 m_mark = {GLIDE_SECONDS, {}, {}, {}};  // the place of the chosen one
    f32 m_height = 0;
    f32 m_presence = 0;  // of the heads, from 0 to 1
    // Heads below this index show the current look; it is also the next one that Fill handles.
    u32 m_filled = 0;
    bool m_isOpen = false;
};

void CPicker::OnCreate(FrameParam createParam) {
    if (!VERIFY(createParam.Is<PickerParam>())) return;
    m_param = *createParam.As<PickerParam>();
    std::fill_n(m_growth, MOST_HEADS, MathSpring{GLIDE_SECONDS, 0, 0, 0});
    FrameCreate(Id(), CTLTEXT_STYLE_MIDDLE, CHILD_TITLE, CtlTextProc, TextEncode(m_param.title));
    FrameSetTextStyle(Child(CHILD_TITLE), CONST_STYLE_HEADER_2);
    Listen<CrAppearanceChanged>(&CPicker::OnLook);
    Listen<CrSexChanged>(&CPicker::Refill);
}

void CPicker::Open(bool isOpen) {
    // The page calls this whenever the pointer moves to another frame inside a picker, so repeated
    // calls must not restart the fade or take the focus again.
    if (std::exchange(m_isOpen, isOpen) == isOpen) return;
    for (u32 i = 0; i < MOST_HEADS; ++i)
        if (Child(CHILD_HEADS + i)) FrameShow(Child(CHILD_HEADS + i), m_isOpen && i < Count());
    if (m_isOpen) {
        Appear();
        Fill();
        // Sets the value and not only the target, so that the highlight starts on the chosen head
        // instead of gliding there from an old place.
        m_mark.value = PlaceOf(Chosen());
        FrameSubscribe<FrameMsgTime>(Id());
        FrameSetFocus(Id());
    }
    // The measured height depends on m_isOpen, so the layout has to be done again.
    FrameRecalcSize(Id());
    FrameContentClear(Id());
}

// Another body may have more of them to choose from, or fewer.
void CPicker::Refill() {
    // This works for a closed grid too: Fill returns at once, but the index stays 0, and the next
    // Open updates all heads.
    m_filled = 0;
    for (u32 i = Count(); i < MOST_HEADS; ++i)
        if (Child(CHILD_HEADS + i)) FrameShow(Child(CHILD_HEADS + i), false);
    Fill();
    FrameRecalcSize(Id());
}

void CPicker::Fill() {
    constexpr u32 FACE_AND_HAIR = 1u << CPS_PART_FACE | 1u << CPS_PART_HAIR;
    constexpr f32 STEP_SECONDS = 0.03125f;
    // Ends the chain of timers. Open starts it again where it stopped, or from 0 after Refill.
    if (!m_isOpen || m_filled >= Count()) return;
    // Dolls are set up one per step to spread the work over several frames. The first comes at
    // once, and the last of 16 after 15 steps, about 0.47 s.
    FrameSetTimer(Id(), 0, STEP_SECONDS);
    const u32 code = CHILD_HEADS + m_filled;
    // Clears the picker's own slot to make room for this head's choice, and the height so that the
    // heads do not depend on it.
    const u32 cleared =
        CharCliAppearanceMakeSlot(m_param.slot, ~0u) | CharCliAppearanceMakeSlot(CHAR_APPEARANCE_HEIGHT, ~0u);
    const u32 look = (m_param.context->Look() & ~cleared) | CharCliAppearanceMakeSlot(m_param.slot, m_filled);
    // An existing doll is reused. Only a new one needs its camera, pause and place, but the look
    // below is set each time.
    if (!Child(code)) {
        FrameCreate(Id(), DOLL_STYLE_NO_ITEMS, code, GmDollProc);
        GmDollSetCamera(Child(code), false, false, DOLL_VIEW_BODY);
        GmDollPause(Child(code), RandomFloatRange(0, 2));  // they do not all nod at once
        PlaceHead(m_filled);
    }
    GmDollSetAppearance(Child(code), look);
    // The mask names the parts to hide, so the complement leaves face and hair visible.
    GmDollSetHiddenParts(Child(code), ~FACE_AND_HAIR);
    GmDollSetView(Child(code), m_param.view, true);
    // A head that is added during the fade starts with the opacity that the others have reached.
    GmDollSetAlpha(Child(code), m_presence);
    FrameShow(Child(code), true);
    ++m_filled;
}

void CPicker::Come(f32 seconds) {
    constexpr f32 FADE_SECONDS = 0.5f;
    if (m_presence >= 1) return;
    // Takes half a second: after 0.25 s the heads are half visible. At 1 the method returns early
    // and sets no more opacities.
    m_presence = std::min(1.0f, m_presence + seconds / FADE_SECONDS);
    for (u32 i = 0; i < m_filled; ++i) GmDollSetAlpha(Child(CHILD_HEADS + i), m_presence);
}

// The chosen one and the one below the pointer are larger than the rest.
void CPicker::Grow(f32 seconds) {
    constexpr f32 RESTS = 0.01f;
    const auto IsMoving = [](f32 value, f32 target) { return std::abs(value - target) > RESTS; };
    const u32 chosen = Chosen();
    bool hasMoved = false;
    // Only heads that Fill has reached are animated, so their child frames exist.
    for (u32 i = 0; i < m_filled; ++i) {
        MathSpring & growth = m_growth[i];
        growth.target = i == chosen || FrameHasMouseFocus(Child(CHILD_HEADS + i)) ? MOST_GROWTH : 0;
        // Differences up to 0.01 count as rest. Without this limit, tiny remainders of the spring
        // would cause a redraw in every frame.
        if (!IsMoving(growth.value, growth.target)) continue;
        MathSmoothDamp(&growth, seconds);
        PlaceHead(i);
        hasMoved = true;
    }
    m_mark.target = PlaceOf(chosen);
    if (IsMoving(m_mark.value.x, m_mark.target.x) || IsMoving(m_mark.value.y, m_mark.target.y)) {
        MathSmoothDamp2(&m_mark, seconds);
        hasMoved = true;
    }
    // Only the wells and the highlight move. The panel behind them is in another layer and need
    // not be drawn again.
    if (hasMoved)
        FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND_2) |
                                          FrameLayerBit(FRAME_LAYER_BACKGROUND_3));
}

void CPicker::OnSize(const FrameMsgSize & msg) {
    // Has to be stored before PlaceHead runs, since At measures the rows down from this height.
    m_height = msg.size.y;
    FrameSetRect(Child(CHILD_TITLE), {RIM, msg.size.y - TITLE - 4}, {msg.size.x - 2 * RIM, TITLE + 4});
    for (u32 i = 0; i < MOST_HEADS; ++i)
        if (Child(CHILD_HEADS + i)) PlaceHead(i);
}

void CPicker::OnDraw(const FrameMsgDraw & draw) {
    if (draw.Has(FRAME_LAYER_BACKGROUND))
        UiArtDraw(Id(), draw.client, SKIN_PANEL_RAISED, FRAME_LAYER_BACKGROUND);
    if (!m_isOpen) return;
    // Draws a well for every choice, including those whose head has not been filled yet, so the
    // grid has its full shape at once.
    if (draw.Has(FRAME_LAYER_BACKGROUND_2))
        for (u32 i = 0; i < Count(); ++i)
            UiArtDraw(Id(), RectOf(i), SKIN_PANEL_WELL, FRAME_LAYER_BACKGROUND_2);
    // What lies in one layer may be painted in any order.
    if (draw.Has(FRAME_LAYER_BACKGROUND_3))
        UiArtDrawHighlight(Id(), At(m_mark.value, MOST_GROWTH), FRAME_LAYER_BACKGROUND_3, true, false);
}

void CPicker::OnNotify(const FrameNotifyMsg & notify) {
    // The title has a code below CHILD_HEADS and is ignored. For a head, the code minus
    // CHILD_HEADS is the value of its choice.
    if (notify.childCode < CHILD_HEADS || !notify.Is<MousePressed>()) return;
    UiPlaySound(UI_SOUND_SELECT);
    m_param.context->SetLook(m_param.slot, notify.childCode - CHILD_HEADS);
}

// Around the grid: from the last row to the first one in the same column, and through the rows.
void CPicker::OnKeyDown(const FrameMsgKeyDown & msg) {
    // Limited because the chosen value can lie beyond the heads that are shown. With a count of 0,
    // count - 1 wraps around, but the check below returns before the result is used.
    const u32 count = Count(), at = std::min(Chosen(), count - 1);
    u32 next = at;
    if (!m_isOpen || !count) return;
    switch (msg.key.key) {
    // Adding count first keeps the unsigned value from going below 0: with 10 heads, left from 0
    // gives 9.
    case OS_KEY_LEFT: next = (at + count - 1) % count; break;
    case OS_KEY_RIGHT: next = (at + 1) % count; break;
    // With 10 heads, down from 3 goes to 7. From 7, 11 does not exist, so it returns to 7 % 4 = 3.
    case OS_KEY_DOWN: next = at + COLUMNS < count ? at + COLUMNS : at % COLUMNS; break;
    case OS_KEY_UP:
        // Goes to the same column of the last row, or one row higher if that row is too short.
        // With 10 heads, up from 1 gives 9, but up from 3 gives 11 and then 7.
        next = at >= COLUMNS ? at - COLUMNS : at + (Rows() - 1) * COLUMNS;
        if (next >= count) next -= COLUMNS;
        break;
    // Returns without changing the choice; the page's OnLeft opens another picker.
    case OS_KEY_TAB: return Notify(PickerLeft{(msg.key.modifiers & FRAME_MODIFIER_SHIFT) != 0});
    default: return FrameForwardKey(Id(), msg.key);
    }
    m_param.context->SetLook(m_param.slot, next);
}

// --- the page -------------------------------------------------------------------------------------------------

class CLookPage final : public UiCtlInstance {
    enum ChildCode : u32 {
        CHILD_STYLE,
        CHILD_HAIR,
        CHILD_FACE,
        CHILD_SKIN,
        CHILDREN,
    };

    void OnCreate(FrameParam createParam) override {
        constexpr u32 VIEW_HAIR = 5, VIEW_FACE = 4;
        // The parameter arrives as a pointer to const, but the pickers change the context.
        auto * context = const_cast<CrContext *>(createParam.As<CrContext>());
        if (!VERIFY(context)) return;
        // In the order of ChildCode, because the index is also the child code. The names below
        // follow the same order.
        const PickerParam pickers[CHILDREN] = {
            {context, CHAR_APPEARANCE_HAIR_STYLE, VIEW_HAIR, TextId{415}},
            {context, CHAR_APPEARANCE_HAIR_COLOR, VIEW_HAIR, TextId{416}},
            {context, CHAR_APPEARANCE_FACE, VIEW_FACE, TextId{419}},
            {context, CHAR_APPEARANCE_SKIN_COLOR, DOLL_VIEW_FITTED, TextId{417}}};
        constexpr const char16_t * NAMES[CHILDREN] = {u"HairStyle", u"HairColor", u"FaceType", u"SkinColor"};
        FrameIgnoreMouse(Id());
        for (u32 i = 0; i < CHILDREN; ++i)
            FrameCreate(Id(), FRAME_STYLE_RELAYOUT_PARENT, i, UiCtlInstanceProc<CPicker>, &pickers[i],
                        NAMES[i]);
        FrameSubscribe<FrameMsgMouseFocusMoved>(Id());
        Handle<FrameMsgMouseFocusMoved>(&CLookPage::OnPointer);
        for (u32 i = 0; i < CHILDREN; ++i) HandleChild(i, &CLookPage::OnLeft);
        // Has to come after the loop that creates the pickers, since it calls Open on all of them.
        OpenOnly(CHILD_STYLE);
    }
    void OnLeft(const PickerLeft & left) {
        // CHILDREN - 1 is one step back without going below 0: from the first picker, (0 + 3) % 4
        // opens the last.
        OpenOnly((m_opened + (left.isBack ? CHILDREN - 1 : 1)) % CHILDREN);
    }
    void OnShow(const FrameMsgShow & msg) override {  // hidden, it has lost the keys
        // The child is checked because this message may come before the pickers exist.
        if (!msg.isShown || !Child(m_opened)) return;
        CtlCall(Child(m_opened), &CPicker::Appear);
        FrameSetFocus(Child(m_opened));
    }
    void OnPointer(const FrameMsgMouseFocusMoved & moved) {
        // When the pointer is over no frame, or over one outside the pickers, the open grid stays
        // open.
        if (!moved.now) return;
        for (u32 i = 0; i < CHILDREN; ++i)
            if (FrameIsDescendant(Child(i), moved.now)) return OpenOnly(i);
    }
    void OpenOnly(u32 opened) {
        m_opened = opened;
        // Pickers whose state does not change return at once from Open, so only the old and the
        // new one do any work.
        for (u32 i = 0; i < CHILDREN; ++i) CtlCall(Child(i), &CPicker::Open, i == opened);
    }
    // One column at each side: the figure stands between them.
    void OnSize(const FrameMsgSize & msg) override {
        constexpr f32 EDGE = 12, TOP = 84, GAP = 8;
        // The top of the free space in each column. Children 0 and 1 go to the left column, 2 and
        // 3 to the right.
        f32 y[2] = {msg.size.y - TOP, msg.size.y - TOP};
        for (u32 i = 0; i < CHILDREN; ++i) {
            const u32 column = i / 2;
            const Coord2f size = FrameCalcSize(Child(i), {0, 0});
            // A frame is placed by its lower edge, so its height is subtracted first. At a page
            // height of 800, an open picker of 246 starts at 716 - 246 = 470, and a closed one
            // below it at 470 - 8 - 27 = 435.
            y[column] -= size.y;
            FrameSetRect(Child(i), {column ? msg.size.x - size.x - EDGE : EDGE, y[column]}, size);
            y[column] -= GAP;
        }
    }

    u32 m_opened = CHILD_STYLE;
};

}  // namespace

void CrLookProc(const FrameMsg & msg) { UiCtlInstanceProc<CLookPage>(msg); }
