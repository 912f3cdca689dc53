// The layout of marked-up text in a rectangle.
//
// The text is laid out from the top left corner. m_x and m_y are the position of the next character: m_x is relative
// to the left edge of the free space, m_y is the top of the current line. An image at one side (a float) reduces the
// free space until the lines are below it.
#include "base/rtl/array.h"
#include "engine/controls/view/ctlmarkup.h"
#include <algorithm>
#include <cmath>

namespace {

class MarkupLayouter {
public:
    MarkupLayouter(const CtlMarkup & markup, FrameId frame, const Coord2f & size,
                   const CtlMarkupOptions & options, CtlMarkupLayout * layout)
        : m_markup(markup), m_options(options), m_layout(*layout), m_frame(frame), m_bottom(-size.y),
          m_width(size.x), m_right(size.x), m_baseHeight(FrameGetFontHeight(frame)) {}
    void LayOut();

private:
    using Node = CtlMarkup::Node;
    struct Float {  // an image with text beside it
        f32 bottom;
        f32 edge;  // edge of the text beside it, without indentation
        bool isRight;
        bool restoresTextWidth;
    };

    f32 FreeRectLeft() const;
    f32 FreeRectRight() const;
    f32 FreeRectBottom() const;  // lower end of the area for which left and right are valid
    f32 Indent() const { return INDENT * m_baseHeight * static_cast<f32>(m_format->indent); }

    bool IsLeftOut(const CtlMarkupFormat & format) const { return format.isLink && m_options.withoutLinks; }
    f32 FontHeight(const CtlMarkupFormat & format) const;
    void UseFormat(const CtlMarkupFormat & format);
    void EndLine(f32 height) {
        m_y -= height;
        m_x = 0;
    }
    bool RemovePassedFloats();  // returns whether there were any
    bool LayOutText(std::u16string_view text);
    u32 LayOutLines(std::u16string_view text);
    bool KeepWordTogether(usize nodeIndex);
    f32 MeasureWidth(std::u16string_view text, const CtlMarkupFormat & format) const;
    f32 MeasureRestOfWord(usize nodeIndex, usize * endNodeIndex) const;
    void LayOutImage(const Node & node);
    void LayOutBullet(const Node & node);
    void ExtendSize(f32 right, f32 bottom) {  // for text that is aligned left
        right += m_width - FreeRectRight();
        m_layout.size = {std::max(m_layout.size.x, right), std::max(m_layout.size.y, -bottom)};
    }

    static constexpr f32 INDENT = 3;  // relative to the font height
    static constexpr f32 TOLERANCE = 0.01f;

    const CtlMarkup & m_markup;
    const CtlMarkupOptions & m_options;
    CtlMarkupLayout & m_layout;
    FrameId m_frame;
    f32 m_bottom;
    f32 m_width;
    f32 m_left = 0;
    f32 m_right;
    f32 m_baseHeight;
    f32 m_lineDistance = 0;  // from one line to the next
    f32 m_fontHeight = 0;    // height of the current font
    f32 m_x = 0;
    f32 m_y = 0;
    bool m_hasText = false;        // there was text before
    usize m_wordEndNodeIndex = 0;  // the last word that was kept together ends in this node, or before it
    const CtlMarkupFormat * m_format = nullptr;
    std::vector<Float> m_floats;
};

}  // namespace

// --- the free space -----------------------------------------------------------------------------------

f32 MarkupLayouter::FreeRectLeft() const {
    f32 left = m_left;
    for (const Float & image : m_floats)
        if (!image.isRight) left = std::max(left, image.edge);
    return left + Indent();
}

f32 MarkupLayouter::FreeRectRight() const {
    f32 right = m_right;
    for (const Float & image : m_floats)
        if (image.isRight) right = std::min(right, image.edge);
    return right;
}

f32 MarkupLayouter::FreeRectBottom() const {
    f32 bottom = m_bottom;
    for (const Float & image : m_floats) bottom = std::max(bottom, image.bottom);
    return bottom;
}

bool MarkupLayouter::RemovePassedFloats() {
    const usize oldCount = m_floats.size();
    std::erase_if(m_floats, [&](const Float & passedFloat) {
        if (passedFloat.bottom < m_y - TOLERANCE) return false;
        if (!passedFloat.restoresTextWidth && passedFloat.isRight)
            m_right = std::min(m_right, passedFloat.edge);
        if (!passedFloat.restoresTextWidth && !passedFloat.isRight)
            m_left = std::max(m_left, passedFloat.edge);
        return true;
    });
    return m_floats.size() != oldCount;
}

f32 MarkupLayouter::FontHeight(const CtlMarkupFormat & format) const {
    const bool usesFrameStyle = format.style == FRAME_TEXT_STYLE_DEFAULT;
    return usesFrameStyle ? m_baseHeight : FrameTextStyleGetFontHeight(format.style);
}

void MarkupLayouter::UseFormat(const CtlMarkupFormat & format) {
    const f32 height = FontHeight(format);
    if (height != m_fontHeight) EndLine(m_fontHeight);
    const f32 oldIndent = m_format ? Indent() : 0;
    m_format = &format;
    m_fontHeight = height;
    m_lineDistance = height + CTL_MARKUP_LINE_GAP * FrameGetPixelSize();
    // The text that is already in this line does not move.
    if (m_x > 0) m_x += std::max(0.0f, oldIndent - Indent());
}

// --- text ---------------------------------------------------------------------------------------------

static u32 GetFontFlags(const CtlMarkupFormat & format) {
    return format.isLink ? format.linkFontFlags : format.fontFlags;
}

u32 MarkupLayouter::LayOutLines(std::u16string_view text) {
    static TArray<FrameTextLine> s_lines;
    const f32 count = std::max(1.0f, std::ceil((m_y - FreeRectBottom()) / m_lineDistance - TOLERANCE));
    // The height that this number of lines needs.
    const f32 height = count * (m_fontHeight + CTL_MARKUP_LINE_GAP) - CTL_MARKUP_LINE_GAP;
    const f32 left = FreeRectLeft();

    u32 chars = 0;
    Coord2f pen = {m_x, 0};
    FrameTextLayoutParams params = {.chars = &chars, .lines = &s_lines, .pen = &pen};
    s_lines.Clear();
    FrameTextLayout(m_frame,
                    {.text = text.data(),
                     .chars = static_cast<u32>(text.size()),
                     .rect = {left, m_y - height, std::max(left, FreeRectRight()), m_y},
                     .layout = m_options.isSingleLine ? FRAME_TEXT_SINGLE_LINE : FRAME_TEXT_PLAIN,
                     .style = m_format->style,
                     .fontFlags = GetFontFlags(*m_format)},
                    &params, nullptr);
    for (const FrameTextLine & line : s_lines) {
        if (line.chars) m_layout.lines.push_back({{line.text, line.chars}, line.rect, m_format});
        ExtendSize(line.rect.x1, line.rect.y0);
    }
    m_x = pen.x;
    m_y += pen.y;
    m_hasText |= chars > 0;
    return chars;
}

bool MarkupLayouter::LayOutText(std::u16string_view text) {  // returns false if the rectangle is full
    while (!text.empty()) {
        if (!(m_x > 0)) RemovePassedFloats();
        if (m_y < 0 && m_y <= m_bottom + TOLERANCE) return false;
        const u32 chars = LayOutLines(text);
        if (chars && text[chars - 1] == '\n') EndLine(m_lineDistance);
        text.remove_prefix(chars);
        if (text.empty()) break;
        if (m_x > 0)
            EndLine(m_lineDistance);
        else if (!chars)
            m_y = std::min(m_y, FreeRectBottom());  // the space is narrower than a character
        if (!RemovePassedFloats()) return false;
    }
    return true;
}

// --- words that continue after a tag --------------------------------------------------------------------

static bool IsBlank(char16_t character) { return character <= ' '; }

f32 MarkupLayouter::MeasureWidth(std::u16string_view text, const CtlMarkupFormat & format) const {
    constexpr f32 UNLIMITED = 1e6f;
    if (text.empty()) return 0;
    return FrameMeasureText(m_frame, {.text = text.data(),
                                      .chars = static_cast<u32>(text.size()),
                                      .rect = {0, 0, UNLIMITED, m_fontHeight},
                                      .layout = FRAME_TEXT_SINGLE_LINE,
                                      .style = format.style,
                                      .fontFlags = GetFontFlags(format)})
        .x;
}

// Returns the width of what follows this node's text without a possible line break, such as a full stop, or a coloured
// number after its sign. All nodes before *endNodeIndex belong to the word completely.
f32 MarkupLayouter::MeasureRestOfWord(usize nodeIndex, usize * endNodeIndex) const {
    const auto & nodes = m_markup.Nodes();
    const CtlMarkupFormat * format = m_format;
    char16_t previous = nodes[nodeIndex].text.back();
    f32 width = 0;
    while (++nodeIndex < nodes.size()) {
        const Node & node = nodes[nodeIndex];
        if (node.type == Node::FORMAT) {
            format = &m_markup.Formats()[node.format];
            if (FontHeight(*format) != m_fontHeight) break;  // begins a new line
            continue;
        }
        if (node.type != Node::TEXT) break;
        if (IsLeftOut(*format)) continue;
        usize chars = 0;
        while (chars < node.text.size() && !FrameTextCanBreakBetween(previous, node.text[chars]))
            previous = node.text[chars++];
        width += MeasureWidth(node.text.substr(0, chars), *format);
        if (chars < node.text.size()) break;
    }
    *endNodeIndex = nodeIndex;
    return width;
}

// Moves the last word to the next line if there is no space for the rest of it. Returns false if the rectangle is full.
bool MarkupLayouter::KeepWordTogether(usize nodeIndex) {
    const std::u16string_view text = m_markup.Nodes()[nodeIndex].text;
    if (m_options.isSingleLine || !(m_x > 0) || IsBlank(text.back())) return true;
    // Only the beginning of a word moves, else each part of a word that is too long would get its own line.
    if (nodeIndex < m_wordEndNodeIndex) return true;
    if (m_x + MeasureRestOfWord(nodeIndex, &m_wordEndNodeIndex) <=
        FreeRectRight() - FreeRectLeft() + TOLERANCE)
        return true;
    if (m_y - m_lineDistance <= m_bottom + TOLERANCE) return true;  // there is no next line
    CtlMarkupLayout::Line & line = m_layout.lines.back();
    usize start = line.text.size() - 1;
    while (start && !IsBlank(line.text[start - 1]) &&
           !FrameTextCanBreakBetween(line.text[start - 1], line.text[start]))
        --start;
    if (!start && line.rect.x0 <= FreeRectLeft() + TOLERANCE)
        return true;  // the word already has the whole line
    const std::u16string_view word = line.text.substr(start);
    line.text.remove_suffix(word.size());
    while (!line.text.empty() && IsBlank(line.text.back())) line.text.remove_suffix(1);
    line.rect.x1 = line.rect.x0 + MeasureWidth(line.text, *m_format);
    if (line.text.empty()) m_layout.lines.pop_back();
    EndLine(m_lineDistance);
    return LayOutText(word);
}

// --- images -------------------------------------------------------------------------------------------

void MarkupLayouter::LayOutImage(const Node & node) {
    if (m_hasText) EndLine(m_lineDistance);
    RemovePassedFloats();
    const f32 left = FreeRectLeft(), right = FreeRectRight();
    const f32 x = node.side == Node::LEFT    ? left
                  : node.side == Node::RIGHT ? right - node.size.x
                                             : (left + right - node.size.x) / 2;
    const Rect2f rect = {x, m_y - node.size.y, x + node.size.x, m_y};
    ExtendSize(left + node.size.x, rect.y0);
    m_layout.images.push_back({node.image, rect, m_format});
    if (node.side == Node::CENTRE || node.takesFullWidth || right - left <= node.size.x)
        m_y = rect.y0;
    else
        m_floats.push_back({.bottom = rect.y0,
                            .edge = node.side == Node::RIGHT ? rect.x0 : rect.x1 - Indent(),
                            .isRight = node.side == Node::RIGHT,
                            .restoresTextWidth = node.restoresTextWidth});
}

// The bullet is to the left of the item, whose text is indented.
void MarkupLayouter::LayOutBullet(const Node & node) {
    constexpr f32 TEXT_DISTANCE = 0.5f;
    EndLine(m_fontHeight);
    const CtlMarkupBullet * bullet = m_options.bullet;
    if (!bullet || !bullet->image.material) return;
    const Coord2f size = node.size.x > 0 ? node.size : bullet->size;
    const f32 x = FreeRectLeft() + (INDENT - TEXT_DISTANCE) * m_baseHeight - size.x + bullet->offset.x;
    const f32 y = m_y - size.y + bullet->offset.y;
    m_layout.images.push_back({bullet->image, {x, y, x + size.x, y + size.y}, &m_markup.Formats()[0]});
}

// --- interface ----------------------------------------------------------------------------------------

void MarkupLayouter::LayOut() {
    if (m_markup.Formats().empty()) return;
    UseFormat(m_markup.Formats()[0]);
    for (usize i = 0; i < m_markup.Nodes().size(); ++i) {
        const Node & node = m_markup.Nodes()[i];
        switch (node.type) {
        case Node::TEXT:
            if (!IsLeftOut(*m_format) && !(LayOutText(node.text) && KeepWordTogether(i))) return;
            break;
        case Node::FORMAT: UseFormat(m_markup.Formats()[node.format]); break;
        case Node::BREAK:
            EndLine(node.lines == LARGE_BREAK_LINES ? FrameRoundToPixel(LARGE_BREAK_LINES * m_fontHeight)
                                                    : node.lines * m_fontHeight);
            break;
        case Node::BULLET: LayOutBullet(node); break;
        case Node::IMAGE: LayOutImage(node); break;
        }
    }
}

void CtlMarkupCalcLayout(const CtlMarkup & markup, FrameId frame, const Coord2f & size,
                         const CtlMarkupOptions & options, CtlMarkupLayout * layout) {
    layout->size = {0, 0};
    layout->lines.clear();
    layout->images.clear();
    MarkupLayouter(markup, frame, size, options, layout).LayOut();
}
