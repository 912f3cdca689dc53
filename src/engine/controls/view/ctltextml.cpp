#include "engine/controls/view/ctltextml.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/gr/fnt/grfont.h"

namespace {

enum Child : u32 {  // the pieces of links; their user data is the link's id
    CHILD_PICTURE = 1,
    CHILD_TEXT,
};

class CtlTextMl : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

    void SetCodedText(const CodedChar * text, u32 pictures, const char16_t * const * filenames);
    const CodedChar * Coded() const { return m_caption.Coded(); }
    const char16_t * Decoded() const { return m_caption.Text(); }
    void RewriteOn(bool isOn) { m_isRewritten = isOn; }
    void Refresh() {
        if (m_isRewritten && m_caption.IsShown()) m_caption.OnLanguage(Id(), {});
    }
    void SetFormat(u32 CtlMarkupFormat::* member, u32 value) {
        if (CtlSetIfChanged(&(m_format.*member), value)) Read();
    }
    std::u16string LinkText(u32 link) const;
    std::u16string LinkParam(u32 link) const;

private:
    void OnText(const FrameMsgDecodedText & msg);
    void OnChildNotify(const FrameNotifyMsg & notify);
    bool Rewrite();  // false: the frame is gone
    void HandOutLinks();

    void Forget();  // what was read: the text is about to change
    void Read();    // the text or its format is another one
    void Place(const Coord2f & size, CtlMarkupLayout * places) const;
    Coord2f Measure(const Coord2f & limit);
    void Lay(const Coord2f & size);
    void Draw(const FrameMsgDraw & draw);
    void MakeLinks();
    FrameId MakeChild(u32 styles, Child code, FrameProc proc, const CtlMarkupFormat & format);

    struct Key {  // what places depend on, besides the text
        Coord2f size = {-1, -1};
        f32 pixel = 0;
        f32 fontHeight = 0;
        u32 lateRanges = 0;  // letters that have come count as blanks no more
        bool operator==(const Key &) const = default;
    };
    Key KeyOf(const Coord2f & size) const {
        return {size, FrameGetPixelSize(), FrameGetFontHeight(Id()), GrFontCountLateRanges()};
    }
    struct Measured {
        Key key;
        Coord2f size = {0, 0};
    };

    CtlCaption m_caption;
    CtlMarkupFormat m_format;
    CtlMaterials m_pictures;
    CtlMarkup m_markup;
    bool m_isRewritten = false;

    Measured m_measured, m_measuredBefore;  // a view asks twice: without its scroll bar, and with it
    Key m_placedFor;
    CtlMarkupLayout m_places;
};

CtlMarkupBullet s_bullet;
HandleOwner<HGrMaterial> s_bulletMaterial;

}  // namespace

// --- places -------------------------------------------------------------------------------------------

void CtlTextMl::Forget() {
    m_markup.Clear();
    m_places = {};
    m_measured = m_measuredBefore = {};
    m_placedFor = {};
}

void CtlTextMl::Read() {
    Forget();
    m_markup.Read({m_caption.Text(), m_caption.Chars()}, m_format, m_pictures);
    FrameRelayout(Id());
    if (!IsDestroyed()) FrameContentClear(Id());
}

void CtlTextMl::Place(const Coord2f & size, CtlMarkupLayout * places) const {
    const u32 styles = FrameTestStyles(Id(), ~0u);
    CtlMarkupCalcLayout(m_markup, Id(), size,
                        {.isSingleLine = (styles & CTLTEXTML_STYLE_SINGLE_LINE) != 0,
                         .withoutLinks = (styles & CTLTEXTML_STYLE_EXTRACT_LINKS) != 0,
                         .bullet = &s_bullet},
                        places);
}

// A long chat asks each of its lines whenever one is added.
Coord2f CtlTextMl::Measure(const Coord2f & limit) {
    static CtlMarkupLayout s_places;
    const Key key = KeyOf(limit);
    if (m_measured.key != key) {
        std::swap(m_measured, m_measuredBefore);
        if (m_measured.key != key) {
            Place(limit, &s_places);
            m_measured = {key, s_places.size};
        }
    }
    return m_measured.size;
}

// Links are made anew only when they lie elsewhere: one of them may be pressed now.
void CtlTextMl::Lay(const Coord2f & size) {
    if (!CtlSetIfChanged(&m_placedFor, KeyOf(size))) return;
    Place(size, &m_places);
    FrameContentClear(Id());  // a text that came after the layout was painted without places
    FrameDestroyChildren(Id());
    if (!IsDestroyed()) MakeLinks();
}

// --- what it looks like -------------------------------------------------------------------------------

static Rect2f Down(const Rect2f & rect, f32 height) { return MathRectAdd(rect, {0, height, 0, height}); }

void CtlTextMl::Draw(const FrameMsgDraw & draw) {
    constexpr f32 FAR = 1e5f;  // the line is known to fit
    if (draw.Has(FRAME_LAYER_TEXT)) {
        for (const auto & line : m_places.lines) {
            if (line.format->isLink) continue;
            Rect2f rect = Down(line.rect, draw.size.y);
            rect.x1 += FAR;
            FrameContentAddText(Id(), {.text = line.text.data(),
                                       .chars = static_cast<u32>(line.text.size()),
                                       .rect = rect,
                                       .layout = FRAME_TEXT_SINGLE_LINE,
                                       .style = line.format->style,
                                       .fontFlags = line.format->fontFlags,
                                       .color = line.format->color});
        }
    }
    if (!draw.Has(FRAME_LAYER_IMAGE)) return;
    for (const auto & [picture, rect, format] : m_places.pictures) {
        if (format->isLink) continue;
        FrameContentAddMaterial(Id(), Down(rect, draw.size.y), picture.material, picture.texels,
                                FRAME_LAYER_IMAGE);
    }
}

// --- links --------------------------------------------------------------------------------------------

FrameId CtlTextMl::MakeChild(u32 styles, Child code, FrameProc proc, const CtlMarkupFormat & format) {
    const FrameId child = FrameCreate(Id(), styles, code, proc);
    if (!child) return child;
    FrameSetUserData(child, format.linkId);
    if (format.style != FRAME_TEXT_STYLE_DEFAULT) FrameSetTextStyle(child, format.style);
    return child;
}

void CtlTextMl::MakeLinks() {
    const f32 height = m_placedFor.size.y;
    const u32 styles = FrameTestStyles(Id(), CTLTEXTML_STYLE_ON_PRESS) ? CTLTEXTBTN_STYLE_ON_PRESS : 0;
    for (const auto & line : m_places.lines) {
        const CtlMarkupFormat & format = *line.format;
        const FrameId piece =
            format.isLink ? MakeChild(styles, CHILD_TEXT, CtlTextBtnProc, format) : FRAME_NONE;
        if (!piece) continue;
        CtlTextBtnSetTextFlags(piece, format.linkFontFlags);
        CtlTextBtnSetColor(piece, format.linkColor);
        CtlTextBtnSetHoverColor(piece, format.linkHoverColor);
        CtlTextBtnSetText(piece, line.text.data(), static_cast<u32>(line.text.size()));
        const Rect2f rect = Down(line.rect, height);
        FrameSetRect(piece, {rect.x0, rect.y0}, {MathCeil(rect.x1 - rect.x0), rect.y1 - rect.y0});
    }
    for (const auto & [picture, place, format] : m_places.pictures) {
        const FrameId piece = format->isLink ? MakeChild(0, CHILD_PICTURE, CtlImgProc, *format) : FRAME_NONE;
        if (!piece) continue;
        const Rect2f rect = Down(place, height);
        FrameSetMouseFlags(piece, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER, FRAME_MOUSE_NONE);
        FrameSetCursor(piece, FRAME_CURSOR_HAND);
        CtlImgSetImage(piece, {picture.material, MathRectGetSize(rect), picture.texels});
        FrameSetRect(piece, {rect.x0, rect.y0}, MathRectGetSize(rect));
    }
}

void CtlTextMl::OnChildNotify(const FrameNotifyMsg & notify) {
    const u32 link = static_cast<u32>(FrameGetUserData(notify.frame));
    if (const auto * clicked = notify.As<BtnClicked>())
        Notify(LinkClicked{link, clicked->isDouble});
    else if (notify.Is<MousePressed>())
        Notify(LinkClicked{link});
}

void CtlTextMl::HandOutLinks() {
    std::vector<std::pair<u32, std::u16string>> texts;
    const CtlMarkupFormat * format = nullptr;
    for (const CtlMarkup::Node & node : m_markup.Nodes()) {
        if (node.type == CtlMarkup::Node::FORMAT) format = &m_markup.Formats()[node.format];
        if (node.type == CtlMarkup::Node::TEXT && format && format->isLink)
            texts.emplace_back(format->linkId, node.text);
    }
    std::vector<CtlTextMlLink> links;
    for (const auto & [link, text] : texts) links.push_back({link, text.c_str()});
    const CtlTextMlLinks given = {static_cast<u32>(links.size()), links.data()};
    Notify(given);
}

// --- the text -----------------------------------------------------------------------------------------

bool CtlTextMl::Rewrite() {
    TArray<char16_t> text;
    text.AddArray(m_caption.Text(), m_caption.Chars() + 1);
    if (!Notify(TextRewriteQuery{text})) return false;
    if (text.IsEmpty() || text.Top()) text.Add(0);
    m_caption.Rewrite(text.Data());
    return true;
}

void CtlTextMl::OnText(const FrameMsgDecodedText & msg) {
    Forget();
    if (!m_caption.OnText(msg)) return;
    const bool isTemporary = CtlCaption::IsTemporary(msg);
    if (m_isRewritten && !Rewrite()) return;
    Read();
    if (IsDestroyed() || !Notify(TextDecoded{isTemporary})) return;
    if (FrameTestStyles(Id(), CTLTEXTML_STYLE_EXTRACT_LINKS)) HandOutLinks();
}

void CtlTextMl::SetCodedText(const CodedChar * text, u32 pictures, const char16_t * const * filenames) {
    Forget();
    m_pictures.clear();
    for (u32 i = 0; i < pictures; ++i)
        m_pictures.emplace_back(VERIFY(filenames[i]) ? CtlMarkupOpenImage(filenames[i]) : nullptr);
    if (m_caption.SetCoded(Id(), text)) Read();
}

std::u16string CtlTextMl::LinkText(u32 link) const {
    std::u16string text;
    for (const auto & line : m_places.lines)
        if (line.format->isLink && line.format->linkId == link) text += line.text;
    return text;
}

std::u16string CtlTextMl::LinkParam(u32 link) const {
    for (const CtlMarkupFormat & format : m_markup.Formats())
        if (format.isLink && format.linkId == link) return std::u16string(format.linkText);
    return {};
}

// --- messages -----------------------------------------------------------------------------------------

void CtlTextMl::OnMessage(const FrameMsg & msg) {
    switch (msg.id) {
    case FrameMsgCreate::ID:
        FrameSubscribe<FrameMsgLanguage>(Id());
        m_caption.SetCoded(Id(), msg.Data<FrameMsgCreate>().param.As<CodedChar>());
        return;
    case FrameMsgDraw::ID: return Draw(msg.Data<FrameMsgDraw>());
    case FrameMsgChildNotify::ID: return OnChildNotify(msg.Data<FrameMsgChildNotify>().notify);
    case FrameMsgSize::ID: return Lay(msg.Data<FrameMsgSize>().size);
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        return;
    case FrameMsgTextStyle::ID: return Read();
    case FrameMsgDecodedText::ID: return OnText(msg.Data<FrameMsgDecodedText>());
    case FrameMsgLanguage::ID: return m_caption.OnLanguage(Id(), msg.Data<FrameMsgLanguage>());
    }
}

void CtlTextMlProc(const FrameMsg & msg) { CtlInstanceProc<CtlTextMl>(msg); }

void CtlTextMlSetCodedText(FrameId text, const CodedChar * codedText) {
    CtlCall(text, &CtlTextMl::SetCodedText, codedText, 0u, nullptr);
}
void CtlTextMlSetCodedTextImages(FrameId text, const CodedChar * codedText, u32 count,
                                 const char16_t * const * filenames) {
    if (VERIFY(!count || filenames)) CtlCall(text, &CtlTextMl::SetCodedText, codedText, count, filenames);
}
void CtlTextMlSetDecodeNotify(FrameId text, bool notify) { CtlCall(text, &CtlTextMl::RewriteOn, notify); }
void CtlTextMlRefresh(FrameId text) { CtlCall(text, &CtlTextMl::Refresh); }

static void SetFormat(FrameId text, u32 CtlMarkupFormat::* member, u32 value) {
    CtlCall(text, &CtlTextMl::SetFormat, member, value);
}
void CtlTextMlSetColor(FrameId text, u32 color) { SetFormat(text, &CtlMarkupFormat::color, color); }
void CtlTextMlSetTextFlags(FrameId text, u32 flags) { SetFormat(text, &CtlMarkupFormat::fontFlags, flags); }
void CtlTextMlSetLinkColor(FrameId text, u32 color) { SetFormat(text, &CtlMarkupFormat::linkColor, color); }
void CtlTextMlSetLinkHoverColor(FrameId text, u32 color) {
    SetFormat(text, &CtlMarkupFormat::linkHoverColor, color);
}
void CtlTextMlSetLinkTextFlags(FrameId text, u32 flags) {
    SetFormat(text, &CtlMarkupFormat::linkFontFlags, flags);
}

const CodedChar * CtlTextMlGetCodedText(FrameId text) { return CtlCall(text, &CtlTextMl::Coded); }
const char16_t * CtlTextMlGetDecodedText(FrameId text) { return CtlCallOr(u"", text, &CtlTextMl::Decoded); }
std::u16string CtlTextMlGetLinkText(FrameId text, u32 link) {
    return CtlCall(text, &CtlTextMl::LinkText, link);
}
std::u16string CtlTextMlGetLinkParamText(FrameId text, u32 link) {
    return CtlCall(text, &CtlTextMl::LinkParam, link);
}

void CtlTextMlSetBulletArt(const CtlTextMlBullet & bullet) {
    s_bullet = {};
    s_bulletMaterial.Close();
    const Coord2f art = bullet.artSize;
    if (!bullet.filename || !VERIFY(art.x > 0 && art.y > 0)) return;
    s_bulletMaterial = CtlMarkupOpenImage(bullet.filename);
    const FrameUvRect texels = {{bullet.viewPosition.x / art.x, bullet.viewPosition.y / art.y},
                                {bullet.viewSize.x / art.x, bullet.viewSize.y / art.y}};
    s_bullet = {{s_bulletMaterial, texels}, bullet.viewSize, bullet.offset};
}
