// Places what was read from a marked-up text into a rectangle.
//
// The walk goes down from the top left corner. It knows one point, where the next letters go: `m_x` from the left edge of
// the free space, and `m_y`, the top of the present line. A picture at a side makes that space narrower until the lines
// have passed it.
#include "base/rtl/array.h"
#include "engine/controls/view/ctlmarkup.h"
#include <algorithm>
#include <cmath>

namespace {

class Placing {
public:
    Placing(const CtlMarkup & markup, FrameId frame, const Coord2f & size, const CtlMarkupOptions & options,
            CtlMarkupLayout * places)
        : m_markup(markup), m_options(options), m_places(*places), m_frame(frame), m_bottom(-size.y),
          m_width(size.x), m_right(size.x), m_baseHeight(FrameGetFontHeight(frame)) {}
    void Run();

private:
    using Node = CtlMarkup::Node;
    struct Float {  // a picture that text stands beside
        f32 bottom;
        f32 edge;  // of the text beside it, without an indent
        bool isRight;
        bool textReturns;
    };

    f32 Left() const;
    f32 Right() const;
    f32 Bottom() const;  // as far as the edges hold
    f32 Indent() const { return INDENT * m_baseHeight * static_cast<f32>(m_format->indent); }

    void UseFormat(const CtlMarkupFormat & format);
    void EndLine(f32 height) {
        m_y -= height;
        m_x = 0;
    }
    bool PassFloats();  // false: the lines have passed none
    bool PlaceText(std::u16string_view text);
    u32 PlaceLines(std::u16string_view text);
    bool KeepTogether(usize node);
    f32 Width(std::u16string_view text, const CtlMarkupFormat & format) const;
    bool HasRoomBehind(usize node) const;
    void PlacePicture(const Node & node);
    void PlaceBullet(const Node & node);
    void Grow(f32 right, f32 bottom) {  // for what stands at the left
        right += m_width - Right();
        m_places.size = {std::max(m_places.size.x, right), std::max(m_places.size.y, -bottom)};
    }

    static constexpr f32 INDENT = 3;    // times the font's height
    static constexpr f32 LINE_GAP = 2;  // as between the lines of any text: here in pixels,
    static constexpr f32 ROUNDING = 0.01f;

    const CtlMarkup & m_markup;
    const CtlMarkupOptions & m_options;
    CtlMarkupLayout & m_places;
    FrameId m_frame;
    f32 m_bottom;
    f32 m_width;
    f32 m_left = 0;
    f32 m_right;
    f32 m_baseHeight;
    f32 m_step = 0;    // from line to line
    f32 m_height = 0;  // of the present font
    f32 m_x = 0;
    f32 m_y = 0;
    bool m_hasText = false;  // anywhere above
    const CtlMarkupFormat * m_format = nullptr;
    std::vector<Float> m_floats;
};

}  // namespace

// --- the free space -----------------------------------------------------------------------------------

f32 Placing::Left() const {
    f32 left = m_left;
    for (const Float & each : m_floats)
        if (!each.isRight) left = std::max(left, each.edge);
    return left + Indent();
}

f32 Placing::Right() const {
    f32 right = m_right;
    for (const Float & each : m_floats)
        if (each.isRight) right = std::min(right, each.edge);
    return right;
}

f32 Placing::Bottom() const {
    f32 bottom = m_bottom;
    for (const Float & each : m_floats) bottom = std::max(bottom, each.bottom);
    return bottom;
}

bool Placing::PassFloats() {
    const usize before = m_floats.size();
    std::erase_if(m_floats, [&](const Float & each) {
        if (each.bottom < m_y - ROUNDING) return false;
        if (!each.textReturns && each.isRight) m_right = std::min(m_right, each.edge);
        if (!each.textReturns && !each.isRight) m_left = std::max(m_left, each.edge);
        return true;
    });
    return m_floats.size() != before;
}

void Placing::UseFormat(const CtlMarkupFormat & format) {
    const bool isOwn = format.style == FRAME_TEXT_STYLE_DEFAULT;
    const f32 height = isOwn ? m_baseHeight : FrameTextStyleGetFontHeight(format.style);
    if (height != m_height) EndLine(m_height);
    const f32 before = m_format ? Indent() : 0;
    m_format = &format;
    m_height = height;
    m_step = height + LINE_GAP * FrameGetPixelSize();
    if (m_x > 0) m_x += std::max(0.0f, before - Indent());  // what stands there already stays where it is
}

// --- text ---------------------------------------------------------------------------------------------

static u32 FontFlagsOf(const CtlMarkupFormat & format) {
    return format.isLink ? format.linkFontFlags : format.fontFlags;
}

u32 Placing::PlaceLines(std::u16string_view text) {
    static TArray<FrameTextLine> s_lines;
    const f32 count = std::max(1.0f, std::ceil((m_y - Bottom()) / m_step - ROUNDING));
    const f32 height = count * (m_height + LINE_GAP) - LINE_GAP;  // in which that many have room
    const f32 left = Left();

    u32 chars = 0;
    Coord2f pen = {m_x, 0};
    FrameTextLayoutParams out = {.chars = &chars, .lines = &s_lines, .pen = &pen};
    s_lines.Clear();
    FrameTextLayout(m_frame,
                    {.text = text.data(),
                     .chars = static_cast<u32>(text.size()),
                     .rect = {left, m_y - height, std::max(left, Right()), m_y},
                     .layout = m_options.isSingleLine ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN,
                     .style = m_format->style,
                     .fontFlags = FontFlagsOf(*m_format)},
                    &out, nullptr);
    for (const FrameTextLine & line : s_lines) {
        if (line.chars) m_places.lines.push_back({{line.text, line.chars}, line.rect, m_format});
        Grow(line.rect.x1, line.rect.y0);
    }
    m_x = pen.x;
    m_y += pen.y;
    m_hasText |= chars > 0;
    return chars;
}

bool Placing::PlaceText(std::u16string_view text) {  // false: there is no more room
    while (!text.empty()) {
        if (!(m_x > 0)) PassFloats();
        if (m_y < 0 && m_y <= m_bottom + ROUNDING) return false;
        const u32 placed = PlaceLines(text);
        if (placed && text[placed - 1] == '\n') EndLine(m_step);
        text.remove_prefix(placed);
        if (text.empty()) break;
        if (m_x > 0)
            EndLine(m_step);
        else if (!placed)
            m_y = std::min(m_y, Bottom());  // narrower than a letter
        if (!PassFloats()) return false;
    }
    return true;
}

// --- words that go on behind a tag ----------------------------------------------------------------------

static bool IsWord(char16_t sign) {  // by itself
    constexpr char16_t FIRST_IDEOGRAPH = 0x3000;
    return sign >= FIRST_IDEOGRAPH;
}
static bool IsBlank(char16_t sign) { return sign <= ' '; }

f32 Placing::Width(std::u16string_view text, const CtlMarkupFormat & format) const {
    constexpr f32 ENDLESS = 1e6f;
    if (text.empty()) return 0;
    return FrameMeasureText(m_frame, {.text = text.data(),
                                      .chars = static_cast<u32>(text.size()),
                                      .rect = {0, 0, ENDLESS, m_height},
                                      .layout = FRAME_TEXT_SINGLE_LINE,
                                      .style = format.style,
                                      .fontFlags = FontFlagsOf(format)})
        .x;
}

// Whether this line also has room for a sign behind the node that may not begin the next one: a full stop, say.
bool Placing::HasRoomBehind(usize node) const {
    const CtlMarkupFormat * format = m_format;
    const auto & nodes = m_markup.Nodes();
    while (++node < nodes.size() && nodes[node].type == Node::FORMAT)
        format = &m_markup.Formats()[nodes[node].format];
    if (node == nodes.size() || nodes[node].type != Node::TEXT) return true;
    const std::u16string_view text = nodes[node].text;
    return FrameTextCanBeginLine(text[0]) ||
           m_x + Width(text.substr(0, 1), *format) <= Right() - Left() + ROUNDING;
}

// The word goes to the next line, if that sign has no room on this one. False: there is no more room.
bool Placing::KeepTogether(usize node) {
    const std::u16string_view text = m_markup.Nodes()[node].text;
    if (m_options.isSingleLine || !(m_x > 0) || IsBlank(text.back()) || HasRoomBehind(node)) return true;
    if (m_y - m_step <= m_bottom + ROUNDING) return true;  // there is no next line
    CtlMarkupLayout::Line & line = m_places.lines.back();
    usize start = line.text.size() - 1;
    while (start && !IsBlank(line.text[start - 1]) && !IsWord(line.text[start])) --start;
    if (!start && line.rect.x0 <= Left() + ROUNDING) return true;  // it has the whole line already
    const std::u16string_view word = line.text.substr(start);
    line.text.remove_suffix(word.size());
    while (!line.text.empty() && IsBlank(line.text.back())) line.text.remove_suffix(1);
    line.rect.x1 = line.rect.x0 + Width(line.text, *m_format);
    if (line.text.empty()) m_places.lines.pop_back();
    EndLine(m_step);
    return PlaceText(word);
}

// --- pictures -----------------------------------------------------------------------------------------

void Placing::PlacePicture(const Node & node) {
    if (m_hasText) EndLine(m_step);
    PassFloats();
    const f32 left = Left(), right = Right();
    const f32 x = node.side == Node::LEFT    ? left
                  : node.side == Node::RIGHT ? right - node.size.x
                                             : (left + right - node.size.x) / 2;
    const Rect2f rect = {x, m_y - node.size.y, x + node.size.x, m_y};
    Grow(left + node.size.x, rect.y0);
    m_places.pictures.push_back({node.picture, rect, m_format});
    if (node.side == Node::CENTRE || node.isAlone || right - left <= node.size.x)
        m_y = rect.y0;
    else
        m_floats.push_back({rect.y0, node.side == Node::RIGHT ? rect.x0 : rect.x1 - Indent(),
                            node.side == Node::RIGHT, node.textReturns});
}

// Before the line that it heads, which is further in.
void Placing::PlaceBullet(const Node & node) {
    constexpr f32 DISTANCE = 0.5f;
    EndLine(m_height);
    const CtlMarkupBullet * bullet = m_options.bullet;
    if (!bullet || !bullet->picture.material) return;
    const Coord2f size = node.size.x > 0 ? node.size : bullet->size;
    const f32 x = Left() + (INDENT - DISTANCE) * m_baseHeight - size.x + bullet->offset.x;
    const f32 y = m_y - size.y + bullet->offset.y;
    m_places.pictures.push_back({bullet->picture, {x, y, x + size.x, y + size.y}, &m_markup.Formats()[0]});
}

// --- the walk -----------------------------------------------------------------------------------------

void Placing::Run() {
    if (m_markup.Formats().empty()) return;
    UseFormat(m_markup.Formats()[0]);
    for (usize i = 0; i < m_markup.Nodes().size(); ++i) {
        const Node & node = m_markup.Nodes()[i];
        const bool isSkipped = m_format->isLink && m_options.withoutLinks;
        switch (node.type) {
        case Node::TEXT:
            if (!isSkipped && !(PlaceText(node.text) && KeepTogether(i))) return;
            break;
        case Node::FORMAT: UseFormat(m_markup.Formats()[node.format]); break;
        case Node::BREAK:
            EndLine(node.lines == 1.5f ? FrameRoundToPixel(1.5f * m_height) : node.lines * m_height);
            break;
        case Node::BULLET: PlaceBullet(node); break;
        case Node::PICTURE: PlacePicture(node); break;
        }
    }
}

void CtlMarkupCalcLayout(const CtlMarkup & markup, FrameId frame, const Coord2f & size,
                         const CtlMarkupOptions & options, CtlMarkupLayout * places) {
    places->size = {0, 0};
    places->lines.clear();
    places->pictures.clear();
    Placing(markup, frame, size, options, places).Run();
}
