// The reading window: displays typed keys that the input method has not yet converted to text.
#include "base/rtl/str.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/edit/ctlime.h"
#include <algorithm>
#include <string>
#include <vector>

namespace {

// Keeps its own copies of the strings, because drawing and measuring happen long after the input
// method's block was handed to SetReading.
class CtlImeReading : public CtlInstance {
public:
    static void OnClass(FrameMsgClassQuery & query) { query.baseProc = CtlDefProc; }
    void OnMessage(const FrameMsg & msg);
    void SetReading(const ImeReadingString & reading);

private:
    // Call it after a change of the strings or the font; both the drawn content and the size
    // depend on them.
    void Refresh();
    void Draw(const FrameMsgDraw & draw) const;
    void DrawRow(const Coord2f & size) const;
    void DrawColumn(const Coord2f & size, bool drawsError) const;
    Coord2f Measure() const;
    Coord2f MeasureString(const std::u16string & text) const;

    bool m_isHorizontal = false;
    i32 m_errorIndex = -1;  // first invalid string; -1: none
    std::vector<std::u16string> m_strings;
};

constexpr f32 GAP_IN_ROW = 3, GAP_IN_COLUMN = 2;

}  // namespace

void CtlImeReading::Refresh() {
    FrameContentClear(Id());
    FrameRecalcSize(Id());
}

// Replaces all strings. Reading stops at whichever comes first: 20 strings, the number given in
// the header, or the end of the block. A header that announces 25 characters gives at most 20, and
// one that announces 5 with only 3 in the block gives 3.
void CtlImeReading::SetReading(const ImeReadingString & reading) {
    constexpr u32 MAX_STRINGS = 20;
    // The header is followed by one string per character.
    const auto * text = reinterpret_cast<const char16_t *>(&reading + 1);
    const auto * end = text + reading.bytes / sizeof(char16_t);
    m_isHorizontal = reading.isHorizontal;
    // Taken over unchecked. DrawColumn only compares it with existing indexes, so a value out of
    // range marks nothing.
    m_errorIndex = reading.error;
    m_strings.clear();
    while (m_strings.size() < std::min(MAX_STRINGS, reading.characters)) {
        const char16_t * next = StrNextInBlock(&text, end);
        if (!next) break;
        m_strings.emplace_back(next);
    }
    Refresh();
}

// --- appearance ---------------------------------------------------------------------------------------

Coord2f CtlImeReading::MeasureString(const std::u16string & text) const {
    constexpr f32 UNLIMITED = 1e5f;
    return FrameMeasureText(
        Id(), {.text = text.c_str(), .rect = {0, 0, UNLIMITED, UNLIMITED}, .layout = FRAME_TEXT_SINGLE_LINE});
}

// A column has the height of at least four characters, so that it does not grow with each key.
Coord2f CtlImeReading::Measure() const {
    constexpr usize MIN_ROWS = 4;
    const f32 lineHeight = FrameGetFontHeight(Id());
    const usize count = m_strings.size();
    // Starts with one line height across the direction of the text, so that an empty reading still
    // has a thickness.
    Coord2f size = m_isHorizontal ? Coord2f{0, lineHeight} : Coord2f{lineHeight, 0};
    for (const std::u16string & text : m_strings) {
        const Coord2f stringSize = MeasureString(text);
        size = m_isHorizontal ? Coord2f{size.x + stringSize.x, std::max(size.y, stringSize.y)}
                              : Coord2f{std::max(size.x, stringSize.x), size.y + stringSize.y};
    }
    // There is one gap less than there are strings. The test for 0 is needed because count is
    // unsigned and 0 - 1 would wrap around.
    if (m_isHorizontal) return {size.x + GAP_IN_ROW * static_cast<f32>(count ? count - 1 : 0), size.y};
    // Missing rows count as empty lines, gaps included. With a line height of 12, two strings need
    // 24 + 24 + 3 * 2 = 54, the same as four strings; six need 72 + 5 * 2 = 82.
    const usize missingRows = MIN_ROWS - std::min(count, MIN_ROWS);
    return {size.x, size.y + lineHeight * static_cast<f32>(missingRows) +
                        GAP_IN_COLUMN * static_cast<f32>(std::max(count, MIN_ROWS) - 1)};
}

// Advances by the same widths and gap that Measure adds up: strings of 10 and 8 begin at 0 and 13.
// The invalid string is not marked in a row.
void CtlImeReading::DrawRow(const Coord2f & size) const {
    f32 x = 0;
    for (const std::u16string & text : m_strings) {
        // The text is sent to the window itself instead of being added directly, so that a skin
        // can change it first. OnMessage adds it if nobody else handles the message.
        FrameSend(Id(), CtlImeReadingMsgText{{.text = text.c_str(),
                                              .rect = {x, 0, size.x, size.y},
                                              .layout = FRAME_TEXT_SINGLE_LINE | FRAME_TEXT_MIDDLE}});
        x += MeasureString(text).x + GAP_IN_ROW;
    }
}

// The y axis points upwards, so the first string hangs from size.y: at a height of 54 and strings
// of 12, it covers 42 to 54 and the next one ends at 40.
void CtlImeReading::DrawColumn(const Coord2f & size, bool drawsError) const {
    f32 top = size.y;
    for (usize i = 0; i < m_strings.size(); ++i) {
        const f32 bottom = top - MeasureString(m_strings[i]).y;
        // The mark belongs to the face layer and is only requested while that layer is being
        // drawn. An index of -1 matches no string.
        if (static_cast<i32>(i) == m_errorIndex && drawsError)
            FrameContentRequest(Id(), CTL_IME_READING_PART_ERROR, {0, bottom, size.x, top}, FRAME_LAYER_FACE);
        FrameSend(Id(), CtlImeReadingMsgText{{.text = m_strings[i].c_str(),
                                              .rect = {0, bottom, size.x, top},
                                              .layout = FRAME_TEXT_SINGLE_LINE}});
        top = bottom - GAP_IN_COLUMN;
    }
}

void CtlImeReading::Draw(const FrameMsgDraw & draw) const {
    // The text layer decides about everything here: without it, the error mark is not requested
    // either.
    if (!draw.Has(FRAME_LAYER_TEXT)) return;
    if (m_isHorizontal)
        DrawRow(draw.size);
    else
        DrawColumn(draw.size, draw.Has(FRAME_LAYER_FACE));
}

// --- messages -----------------------------------------------------------------------------------------

void CtlImeReading::OnMessage(const FrameMsg & msg) {
    constexpr FrameInsets INSETS = {.left = 3, .bottom = 2, .right = 3, .top = 2};
    static constexpr u32 COLORS[] = {0x80000000, 0xC8C83232};  // indexed by CtlImeReadingPart
    switch (msg.id) {
    case FrameMsgContentRequest::ID: {
        const auto & request = msg.Data<FrameMsgContentRequest>();
        // Parts without a color add nothing. The request ends here in both cases and does not
        // reach the base class.
        if (request.part < ArrayLength(COLORS))
            FrameContentAddColor(Id(), request.rect, COLORS[request.part], request.layer, request.model);
        return;
    }
    case FrameMsgInsets::ID: msg.Data<FrameMsgInsets>().insets = INSETS; return;
    // A new font changes the size of each string, so the window is measured again.
    case FrameMsgTextStyle::ID: Refresh(); break;
    case FrameMsgDraw::ID: Draw(msg.Data<FrameMsgDraw>()); break;
    case FrameMsgMeasure::ID: msg.Data<FrameMsgMeasure>().size = Measure(); break;
    case CtlImeReadingMsgText::ID: return FrameContentAddText(Id(), msg.Data<CtlImeReadingMsgText>().text);
    }
    FrameCallBaseProc(msg);
}

void CtlImeReadingProc(const FrameMsg & msg) { CtlInstanceProc<CtlImeReading>(msg); }
void CtlImeReadingSet(FrameId window, const ImeReadingString & reading) {
    CtlCall(window, &CtlImeReading::SetReading, reading);
}
