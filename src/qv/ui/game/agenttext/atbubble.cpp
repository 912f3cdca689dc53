// A speech bubble: a box over the agent's head, with a tail that points down to the agent.
#include "base/archive/filepath.h"
#include "qv/pref/prapi.h"
#include "qv/ui/controls/uicolor.h"
#include "qv/ui/game/agenttext/agenttextart.h"
#include "qv/ui/game/agenttext/atbase.h"
#include "qv/ui/game/agenttext/attexts.h"
#include "qv/ui/game/chat/chatmarkup.h"
#include "qv/ui/game/view/gmcontext.h"
#include "qv/ui/uiart.h"
#include "qv/ui/uievents.h"
#include <algorithm>
#include <cmath>

namespace {

constexpr f32 BORDER = 4, TAIL_WIDTH = 8, TAIL_HEIGHT = 10;
constexpr u32 TIMER_END = 0;

// Stays hidden until its text has been decoded, because GetBoxSize returns {0, 0} before that.
// From then on, AgentTextUpdate places it, and the end timer fades it out over one second and
// destroys it.
class CBubble final : public CAgentText {
    void OnCreate(FrameParam param) override;
    void OnDecodedText(const FrameMsgDecodedText & text) override;
    void OnTimer(const FrameMsgTimer &) override { FrameFadeOpacity(Id(), 1, 0, 1, FRAME_FADE_DESTROY); }
    // The tail is below the box, so the lower inset is TAIL_HEIGHT in place of BORDER. GetBoxSize
    // must add the same amounts.
    void OnInsets(FrameMsgInsets & insets) override { insets.insets = {BORDER, TAIL_HEIGHT, BORDER, BORDER}; }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = MeasureText(); }
    void OnDraw(const FrameMsgDraw & draw) override;

    Coord2f GetBoxSize() override {
        const Coord2f size = MeasureText();
        return size.x > 0 ? Coord2f{size.x + 2 * BORDER, size.y + BORDER + TAIL_HEIGHT} : Coord2f{0, 0};
    }
    bool UpdatePlacement() override;
    void ApplyPlacement() override;

    Coord2f MeasureText();
    void RefreshText();  // applies the chat filter

    std::u16string m_originalText, m_text;
    Coord2f m_textSize = {};
    f32 m_tailX = 0;
    bool m_isPlayer = false, m_isTimerSet = false;
};

}  // namespace

void CBubble::OnCreate(FrameParam param) {
    constexpr f32 MS_PER_SECOND = 1000;
    if (!VERIFY(param.Is<BubbleShow>())) return;
    const auto & bubble = *param.As<BubbleShow>();
    m_agent = bubble.agent;
    m_anchorHeight = AT_ABOVE_HEAD;
    m_isPlayer = bubble.isPlayer;
    m_isTimerSet = bubble.displayMs != 0;
    // A displayMs of 0 leaves the timer to OnDecodedText, which derives the time from the text.
    if (m_isTimerSet) FrameSetTimer(Id(), TIMER_END, static_cast<f32>(bubble.displayMs) / MS_PER_SECOND);
    FrameIgnoreMouse(Id());
    SetVisible(false);
    Listen<ChatFilterChanged>(&CBubble::RefreshText);
    FrameDecodeText(Id(), bubble.text);
}

void CBubble::OnDecodedText(const FrameMsgDecodedText & text) {
    m_originalText = text.text;
    RefreshText();
    // Uses the filtered text, so RefreshText has to run first. The flag keeps a later decoding
    // from starting the timer again.
    if (!m_isTimerSet) FrameSetTimer(Id(), TIMER_END, GmTextDisplaySeconds(m_text.c_str()));
    m_isTimerSet = true;
}

void CBubble::RefreshText() {
    // Filters the original text each time, so a change of the filter can also bring words back.
    m_text = ChatGetBubbleText(m_originalText, PrefGetChatFilter(), m_isPlayer);
    // Discards the cached size; this must happen before FrameRecalcSize, or the old size would be
    // used again.
    m_textSize = {0, 0};
    FrameRecalcSize(Id());
    FrameContentClear(Id());
}

Coord2f CBubble::MeasureText() {
    constexpr f32 MAX_WIDTH = 256, MAX_HEIGHT = 1000, SPACING = 2;
    // The size is cached, as it is asked for several times per update. Glyphs that were loaded
    // late can change it, so they force a new measurement.
    if (ConsumeGlyphChange()) m_textSize = {0, 0};
    if (m_textSize.x > 0 || m_text.empty()) return m_textSize;
    m_textSize = FrameMeasureText(Id(), {.text = m_text.c_str(), .rect = {0, 0, MAX_WIDTH, MAX_HEIGHT}});
    // A text of 100.3 x 15.2 gives 103 x 18, and with the border and tail a box of 111 x 32. The
    // minimum width of 14 gives a box of 22, which leaves the tail a range of 4 to 10, so the
    // bounds of the clamp in ApplyPlacement stay in order.
    return m_textSize = {std::max(std::ceil(m_textSize.x), TAIL_WIDTH + BORDER) + SPACING,
                         std::ceil(m_textSize.y) + SPACING};
}

bool CBubble::UpdatePlacement() {
    const Coord2f size = GetBoxSize();
    // The tip of the tail is at the anchor.
    m_offset.y = size.y / 2;
    return CAgentText::UpdatePlacement();
}

void CBubble::ApplyPlacement() {
    CAgentText::ApplyPlacement();
    const f32 width = GetBoxSize().x;
    // The tail keeps pointing at the agent when the view's edge holds the box back. With a box
    // width of 111, an anchor at x 60 puts the box at 3 and the tail at 53; an anchor at x 20 puts
    // the box at 1 and the tail at 15. The clamp keeps the tail off the rounded corners.
    const f32 tailX =
        std::clamp(m_anchor.x - m_rect.x0 - TAIL_WIDTH / 2, BORDER, width - BORDER - TAIL_WIDTH);
    // Shifts of less than one unit are ignored, which saves redrawing the box while the agent
    // moves slightly.
    if (std::fabs(tailX - m_tailX) < 1) return;
    m_tailX = tailX;
    // The text does not depend on the tail, so only the background is drawn again.
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
}

// The art is cut into five columns and three rows, so that only the parts beside and between the tail are stretched.
void CBubble::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 COLUMN_EDGES[] = {0, 4, 28, 36, 60, 64},
                  ROW_EDGES[] = {0, 4, 54, 64};  // texels, from the top left
    constexpr u32 ROWS = 3, COLUMNS = 5;
    const Rect2f & outer = draw.outerRect;
    const f32 x[] = {outer.x0,           outer.x0 + BORDER,
                     outer.x0 + m_tailX, outer.x0 + m_tailX + TAIL_WIDTH,
                     outer.x1 - BORDER,  outer.x1};
    // Runs from top to bottom to match the texel rows, while y on the screen grows upwards. That
    // is why row + 1 gives a cell's lower edge.
    const f32 y[] = {outer.y1, outer.y1 - BORDER, outer.y0 + TAIL_HEIGHT, outer.y0};
    const FilePath file(AT_ART_BUBBLE.file);
    for (u32 row = 0; draw.Has(FRAME_LAYER_BACKGROUND) && row < ROWS; ++row)
        for (u32 column = 0; column < COLUMNS; ++column) {
            const Rect2f cell = {x[column], y[row + 1], x[column + 1], y[row]};
            const FrameArtRegion region = {
                {COLUMN_EDGES[column], ROW_EDGES[row]},
                {COLUMN_EDGES[column + 1] - COLUMN_EDGES[column], ROW_EDGES[row + 1] - ROW_EDGES[row]}};
            // A tail at either end of its range leaves a column beside it without width.
            if (!MathRectIsEmpty(cell))
                FrameContentAddArt(Id(), cell, {file, AT_ART_BUBBLE.dims}, region, FRAME_LAYER_BACKGROUND);
        }
    if (draw.Has(FRAME_LAYER_TEXT) && !m_text.empty())
        FrameContentAddText(Id(), {.text = m_text.c_str(), .rect = draw.clientRect, .color = UI_WHITE});
}

void AtBubbleProc(const FrameMsg & msg) { UiCtlInstanceProc<CBubble>(msg); }
