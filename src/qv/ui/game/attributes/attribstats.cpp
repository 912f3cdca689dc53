// The statistics at the top of the character window: experience, level and skill points.
#include "qv/char/chclistat.h"
#include "qv/ui/controls/uictlinstance.h"
#include "qv/ui/controls/uictlprogress.h"
#include "qv/ui/controls/uictltext.h"
#include "qv/ui/game/attributes/attribpages.h"
#include "qv/ui/uitip.h"
#include <algorithm>

namespace {

// The start of the next level as reported by CharCliGetLevelRange when there is none. It must be
// tested before calculating with that value.
constexpr u32 NO_NEXT_LEVEL = 0xFFFFFFFF;

// The tip of one of the three statistics. It stores which one and reads the values whenever the
// text is built.
class CStatTip final : public UiTipContent {
public:
    explicit CStatTip(uptr stat) : m_stat(static_cast<CharStat>(stat)) {}
    const CodedChar * GetCodedText() override;
    void Subscribe(FrameId tip) override { FrameSubscribe<StatChanged>(tip); }
    bool OnMsg(const FrameMsg & msg) override {  // returns whether the text has changed
        if (!msg.Is<StatChanged>()) return false;
        const u32 changed = msg.Data<StatChanged>().stat;
        // The skill points tip shows numbers from two stats, so a change of either one counts.
        return changed == m_stat ||
               (m_stat == CHAR_STAT_SKILL_POINTS && changed == CHAR_STAT_SKILL_POINTS_TOTAL);
    }

private:
    CharStat m_stat;
};

const CodedChar * CStatTip::GetCodedText() {
    constexpr TextId TEXT_TO_NEXT_LEVEL{774}, TEXT_TO_SKILL_POINT{775}, TEXT_LEVEL{769},
        TEXT_SKILL_POINTS{773};
    if (m_stat == CHAR_STAT_LEVEL) return TextEncode(TEXT_LEVEL);
    if (m_stat == CHAR_STAT_SKILL_POINTS) {
        // Shows spent points out of all points: 30 in total with 4 unspent gives 26. Limiting
        // unspent to the total yields 0 instead of a wrapped number if the two do not match for a
        // moment.
        const u32 unspent = CharCliStatGet(CHAR_STAT_SKILL_POINTS),
                  total = CharCliStatGet(CHAR_STAT_SKILL_POINTS_TOTAL);
        return TextEncode(TEXT_SKILL_POINTS,
                          {{TEXT_NUM1, total - std::min(unspent, total)}, {TEXT_NUM2, total}});
    }
    // Any stat not handled above ends up here, which leaves experience.
    const u32 experience = CharCliStatGet(CHAR_STAT_EXPERIENCE);
    u32 levelStart = 0, nextLevelStart = 0;
    CharCliGetLevelRange(experience, &levelStart, &nextLevelStart);
    // The number is the experience still needed: 1500 with the next start at 2000 gives 500. It is
    // 0 when there is no next level, and the limit keeps the subtraction from wrapping. From
    // CHAR_MAX_LEVEL on, the text speaks of the next skill point instead.
    return TextEncode(
        CharCliStatGet(CHAR_STAT_LEVEL) < CHAR_MAX_LEVEL ? TEXT_TO_NEXT_LEVEL : TEXT_TO_SKILL_POINT,
        {{TEXT_NUM1,
          nextLevelStart == NO_NEXT_LEVEL ? 0 : nextLevelStart - std::min(experience, nextLevelStart)}});
}

// Hovering is switched on along with the tip, so callers need not do it themselves.
void SetStatTip(FrameId owner, CharStat stat, FrameTipAnchor anchor) {
    const UiTipSource source = {
        [](uptr tipStat) -> std::unique_ptr<UiTipContent> { return std::make_unique<CStatTip>(tipStat); },
        stat};
    FrameSetMouseFlags(owner, FRAME_MOUSE_HOVER);
    FrameSetTip(owner, FRAME_STYLE_NONE, UiTipFactoryProc, &source, sizeof source);
    FrameSetTipPlacement(owner, anchor, FRAME_TIP_BOTTOM);
}

// Places the experience bar across the top, with the level at the left and the skill points at the
// right below it. One Refresh fills all three.
class CStatsPanel final : public UiCtlInstance {
    enum : u32 {
        CHILD_EXPERIENCE,
        CHILD_LEVEL,
        CHILD_SKILL_POINTS,
    };
    static constexpr f32 GAP = 4;

    void OnCreate(FrameParam) override {
        constexpr TextId TEXT_LEVEL{768}, TEXT_SKILL_POINTS{772};
        UiCtlProgressStatSetSkin(
            FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_EXPERIENCE, UiCtlProgressStatProc),
            UI_STAT_EXPERIENCE);
        UiCtlStatSetName(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_LEVEL, UiCtlStatProc),
                         TextEncode(TEXT_LEVEL));
        UiCtlStatSetName(FrameCreate(Id(), FRAME_STYLE_SIZED, CHILD_SKILL_POINTS, UiCtlStatProc),
                         TextEncode(TEXT_SKILL_POINTS));
        // The tips are attached to existing frames, so the children have to be created before
        // this.
        SetStatTip(Child(CHILD_EXPERIENCE), CHAR_STAT_EXPERIENCE, FRAME_TIP_TOP);
        SetStatTip(Child(CHILD_LEVEL), CHAR_STAT_LEVEL, FRAME_TIP_TOP);
        SetStatTip(Child(CHILD_SKILL_POINTS), CHAR_STAT_SKILL_POINTS, FRAME_TIP_TOP);
        // The stat is not examined: any StatChanged refreshes the whole panel, including changes
        // of stats not shown here.
        Listen<StatChanged>(&CStatsPanel::Refresh);
        Refresh();
    }
    void Refresh() {
        constexpr TextId TEXT_EXPERIENCE{776};
        const u32 experience = CharCliStatGet(CHAR_STAT_EXPERIENCE);
        u32 levelStart = 0, nextLevelStart = 0;
        CharCliGetLevelRange(experience, &levelStart, &nextLevelStart);
        // The bar covers the current level alone. With a level from 2000 to 4600 and experience of
        // 3300, it shows 1300 of 2600. Without a next level, maximum and value are both 1, so the
        // bar is full.
        CtlProgressSetMax(Child(CHILD_EXPERIENCE),
                          nextLevelStart == NO_NEXT_LEVEL ? 1 : nextLevelStart - levelStart);
        CtlProgressSetValue(Child(CHILD_EXPERIENCE),
                            nextLevelStart == NO_NEXT_LEVEL ? 1 : experience - levelStart);
        // The text on the bar gives the whole experience, not the part within the level.
        CtlProgressSetCodedText(Child(CHILD_EXPERIENCE),
                                TextEncode(TEXT_EXPERIENCE, {{TEXT_NUM1, experience}}));
        UiCtlStatSetNumber(Child(CHILD_LEVEL), static_cast<i32>(CharCliStatGet(CHAR_STAT_LEVEL)));
        UiCtlStatSetNumber(Child(CHILD_SKILL_POINTS),
                           static_cast<i32>(CharCliStatGet(CHAR_STAT_SKILL_POINTS)));
    }

    // A width of 0 asks for the natural size of a child, without wrapping it to a limit.
    static constexpr f32 NO_MAX_WIDTH = 0;
    Coord2f CalcChildSize(u32 child, f32 maxWidth) const {
        return FrameCalcSize(Child(child), {maxWidth, 0});
    }
    void OnMeasure(FrameMsgMeasure & msg) override {
        // The lower row is as high as the taller of its two children. OnSize relies on the same
        // sum of bar, gap and row.
        msg.size = {msg.limit.x, CalcChildSize(CHILD_EXPERIENCE, msg.limit.x).y + GAP +
                                     std::max(CalcChildSize(CHILD_LEVEL, NO_MAX_WIDTH).y,
                                              CalcChildSize(CHILD_SKILL_POINTS, NO_MAX_WIDTH).y)};
    }
    void OnSize(const FrameMsgSize & msg) override {
        // Positions count upwards from the bottom edge, so top is the upper edge of the lower row.
        // A panel 50 high with a bar of 20 gives 50 - 20 - 4 = 26, and a level 18 high is placed
        // at 8.
        const f32 barHeight = CalcChildSize(CHILD_EXPERIENCE, msg.size.x).y,
                  top = msg.size.y - barHeight - GAP;
        const Coord2f levelSize = CalcChildSize(CHILD_LEVEL, NO_MAX_WIDTH),
                      pointsSize = CalcChildSize(CHILD_SKILL_POINTS, NO_MAX_WIDTH);
        FrameSetRect(Child(CHILD_EXPERIENCE), {0, msg.size.y - barHeight}, {msg.size.x, barHeight});
        FrameSetRect(Child(CHILD_LEVEL), {0, top - levelSize.y}, levelSize);
        // Subtracting its own width aligns the child with the right edge. The two children are not
        // kept apart if the panel is narrower than both together.
        FrameSetRect(Child(CHILD_SKILL_POINTS), {msg.size.x - pointsSize.x, top - pointsSize.y}, pointsSize);
    }
};

}  // namespace

void AttribStatsProc(const FrameMsg & msg) { UiCtlInstanceProc<CStatsPanel>(msg); }
