// What an agent says, in a box over his head whose tail points down to him.
#include "base/archive/filepath.h"
#include "qv/pref/prapi.h"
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

constexpr f32 RIM = 4, TAIL = 8, TAIL_HEIGHT = 10;

class CBubble final : public CAgentText {
    void OnCreate(FrameParam param) override;
    void OnText(const FrameMsgDecodedText & text) override;
    void OnTimer(const FrameMsgTimer &) override { FrameFadeOpacity(Id(), 1, 0, 1, FRAME_FADE_DESTROY); }
    void OnInsets(FrameMsgInsets & insets) override { insets.insets = {RIM, TAIL_HEIGHT, RIM, RIM}; }
    void OnMeasure(FrameMsgMeasure & measure) override { measure.size = TextSize(); }
    void OnDraw(const FrameMsgDraw & draw) override;

    Coord2f BoxSize() override {
        const Coord2f size = TextSize();
        return size.x > 0 ? Coord2f{size.x + 2 * RIM, size.y + RIM + TAIL_HEIGHT} : Coord2f{0, 0};
    }
    bool Place() override;
    void Apply() override;

    Coord2f TextSize();
    void Write();  // what is in it, as the censor leaves it

    std::u16string m_said, m_text;
    Coord2f m_size = {};
    f32 m_tail = 0;  // where it begins
    bool m_isPlayer = false, m_hasTime = false;
};

}  // namespace

void CBubble::OnCreate(FrameParam param) {
    if (!VERIFY(param.Is<BubbleShow>())) return;
    const auto & bubble = *param.As<BubbleShow>();
    m_agent = bubble.agent;
    m_height = ABOVE_HEAD;
    m_isPlayer = bubble.isPlayer;
    m_hasTime = bubble.ms != 0;
    if (m_hasTime) FrameSetTimer(Id(), 0, static_cast<f32>(bubble.ms) / 1000);
    FrameIgnoreMouse(Id());
    SetSeen(false);
    Listen<ChatFilterChanged>(&CBubble::Write);
    FrameDecodeText(Id(), bubble.text);
}

void CBubble::OnText(const FrameMsgDecodedText & text) {
    m_said = text.text;
    Write();
    if (!m_hasTime) FrameSetTimer(Id(), 0, GmTextDisplaySeconds(m_text.c_str()));
    m_hasTime = true;
}

void CBubble::Write() {
    m_text = ChatGetBubbleText(m_said, PrefGetChatFilter(), m_isPlayer);
    m_size = {0, 0};
    FrameRecalcSize(Id());
    FrameContentClear(Id());
}

Coord2f CBubble::TextSize() {
    constexpr f32 WIDEST = 256;
    if (HaveLettersCome()) m_size = {0, 0};
    if (m_size.x > 0 || m_text.empty()) return m_size;
    m_size = FrameMeasureText(Id(), {.text = m_text.c_str(), .rect = {0, 0, WIDEST, 1000}});
    return m_size = {std::max(std::ceil(m_size.x), TAIL + RIM) + 2, std::ceil(m_size.y) + 2};
}

// The tail's end is where the agent is.
bool CBubble::Place() {
    const Coord2f size = BoxSize();
    m_offset.y = size.y / 2;
    return CAgentText::Place();
}

void CBubble::Apply() {
    CAgentText::Apply();
    const f32 width = BoxSize().x;
    const f32 tail = std::clamp(m_anchor.x - m_rect.x0 - TAIL / 2, RIM, width - RIM - TAIL);
    if (std::fabs(tail - m_tail) < 1) return;
    m_tail = tail;
    FrameContentClearLayers(Id(), FrameLayerBit(FRAME_LAYER_BACKGROUND));
}

// Five columns and three rows of the picture: only what lies between the rim and the tail is stretched.
void CBubble::OnDraw(const FrameMsgDraw & draw) {
    constexpr u32 COLUMNS[] = {0, 4, 28, 36, 60, 64},
                  ROWS[] = {0, 4, 54, 64};  // in texels, from the top left
    const Rect2f & r = draw.outer;
    const f32 x[] = {r.x0, r.x0 + RIM, r.x0 + m_tail, r.x0 + m_tail + TAIL, r.x1 - RIM, r.x1};
    const f32 y[] = {r.y1, r.y1 - RIM, r.y0 + TAIL_HEIGHT, r.y0};
    const FilePath file(AT_ART_BUBBLE.file);
    for (u32 row = 0; draw.Has(FRAME_LAYER_BACKGROUND) && row < 3; ++row)
        for (u32 column = 0; column < 5; ++column) {
            const Rect2f part = {x[column], y[row + 1], x[column + 1], y[row]};
            const FrameArtRegion region = {
                {COLUMNS[column], ROWS[row]},
                {COLUMNS[column + 1] - COLUMNS[column], ROWS[row + 1] - ROWS[row]}};
            if (!MathRectIsEmpty(part))
                FrameContentAddArt(Id(), part, {file, AT_ART_BUBBLE.dims}, region, FRAME_LAYER_BACKGROUND);
        }
    if (draw.Has(FRAME_LAYER_TEXT) && !m_text.empty())
        FrameContentAddText(Id(), {.text = m_text.c_str(), .rect = draw.client, .color = 0xFFFFFFFF});
}

void AtBubbleProc(const FrameMsg & msg) { UiCtlInstanceProc<CBubble>(msg); }
