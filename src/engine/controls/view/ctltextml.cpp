#include "engine/controls/view/ctltextml.h"
#include "base/rtl/str.h"
#include "engine/controls/ctlcaption.h"
#include "engine/controls/ctlimg.h"
#include "engine/controls/ctlinstance.h"
#include "engine/controls/ctltextbtn.h"
#include "engine/controls/view/ctlmarkup.h"
#include "engine/gr/fnt/grfont.h"

namespace {

enum Child : u32 {  // frames of links; their user data is the link's id
    CHILD_IMAGE = 1,
    CHILD_TEXT,
};

class CtlTextMl : public CtlInstance {
public:
    void OnMessage(const FrameMsg & msg);

    void SetCodedText(const CodedChar * text, u32 images, const char16_t * const * filenames);
    const CodedChar * Coded() const { return m_caption.Coded(); }
    const char16_t * Decoded() const { return m_caption.Text(); }
    void EnableRewriting(bool isOn) { m_isRewritingEnabled = isOn; }
    void Refresh() {
        if (m_isRewritingEnabled && m_caption.HasText()) m_caption.OnLanguage(Id(), {});
    }
    void SetFormat(u32 CtlMarkupFormat::* member, u32 value) {
        if (CtlSetIfChanged(&(m_format.*member), value)) UpdateMarkup();
    }
    std::u16string GetLinkText(u32 link) const;
    std::u16string GetLinkParam(u32 link) const;

private:
    void OnDecodedText(const FrameMsgDecodedText & msg);
    void OnChildNotify(const FrameNotifyMsg & notify);
    bool Rewrite();  // returns false if the frame has been destroyed
    void NotifyLinks();

    void ClearMarkup();   // call it before the text changes
    void UpdateMarkup();  // call it after a change of the text or its format
    void CalcLayout(const Coord2f & size, CtlMarkupLayout * layout) const;
    Coord2f Measure(const Coord2f & limit);
    void LayOut(const Coord2f & size);
    void Draw(const FrameMsgDraw & draw);
    void CreateLinks();
    FrameId CreateLinkFrame(u32 styles, Child code, FrameProc proc, const CtlMarkupFormat & format);

    struct LayoutKey {  // the values that a layout depends on, besides the text
        Coord2f size = {-1, -1};
        f32 pixelSize = 0;
        f32 fontHeight = 0;
        // Value of GrFontCountLateRanges; glyphs that are loaded later change the layout.
        u32 loadedFontRanges = 0;
        bool operator==(const LayoutKey &) const = default;
    };
    LayoutKey GetLayoutKey(const Coord2f & size) const {
        return {size, FrameGetPixelSize(), FrameGetFontHeight(Id()), GrFontCountLateRanges()};
    }
    struct Measured {
        LayoutKey key;
        Coord2f size = {0, 0};
    };

    CtlCaption m_caption;
    CtlMarkupFormat m_format;
    CtlMaterials m_images;
    CtlMarkup m_markup;
    bool m_isRewritingEnabled = false;

    Measured m_measured, m_previousMeasured;  // CtlView measures twice: with and without its scroll bar
    LayoutKey m_layoutKey;
    CtlMarkupLayout m_layout;
    bool m_hadText = false;  // in the last layout pass
};

CtlMarkupBullet s_bullet;
HandleOwner<HGrMaterial> s_bulletMaterial;

}  // namespace

// --- layout -------------------------------------------------------------------------------------------

void CtlTextMl::ClearMarkup() {
    m_markup.Clear();
    m_layout = {};
    m_measured = m_previousMeasured = {};
    m_layoutKey = {};
}

void CtlTextMl::UpdateMarkup() {
    ClearMarkup();
    m_markup.Read({m_caption.Text(), m_caption.Chars()}, m_format, m_images);
    FrameRelayout(Id());
    if (!IsDestroyed()) FrameContentClear(Id());  // causes a redraw
}

void CtlTextMl::CalcLayout(const Coord2f & size, CtlMarkupLayout * layout) const {
    const u32 styles = FrameTestStyles(Id(), FRAME_ALL_STYLES);
    CtlMarkupCalcLayout(m_markup, Id(), size,
                        {.isSingleLine = (styles & CTLTEXTML_STYLE_SINGLE_LINE) != 0,
                         .withoutLinks = (styles & CTLTEXTML_STYLE_EXTRACT_LINKS) != 0,
                         .bullet = &s_bullet},
                        layout);
}

// The result is cached, because a long chat measures all of its lines whenever one is added.
Coord2f CtlTextMl::Measure(const Coord2f & limit) {
    static CtlMarkupLayout s_layout;
    const LayoutKey key = GetLayoutKey(limit);
    if (m_measured.key != key) {
        std::swap(m_measured, m_previousMeasured);
        if (m_measured.key != key) {
            CalcLayout(limit, &s_layout);
            m_measured = {key, s_layout.size};
        }
    }
    return m_measured.size;
}

// Links are only created again if the layout has changed: one of them may be pressed at the moment.
void CtlTextMl::LayOut(const Coord2f & size) {
    if (!CtlSetIfChanged(&m_layoutKey, GetLayoutKey(size))) return;
    CalcLayout(size, &m_layout);
    m_hadText = m_caption.HasText();
    FrameContentClear(Id());  // the text may have been drawn before its first layout
    FrameDestroyChildren(Id());
    if (!IsDestroyed()) CreateLinks();
}

// --- appearance ---------------------------------------------------------------------------------------

static Rect2f ToFrameRect(const Rect2f & rect, f32 height) {
    return MathRectAdd(rect, {0, height, 0, height});
}

void CtlTextMl::Draw(const FrameMsgDraw & draw) {
    constexpr f32 ADDITIONAL_WIDTH = 1e5f;  // avoids another line break because of rounding errors
    // The text may have changed after the layout pass, for example because the mouse highlights it. If there was none
    // before, its frame may still have the position of an earlier text.
    if (m_layoutKey == LayoutKey{} && m_hadText) CalcLayout(draw.size, &m_layout);
    if (draw.Has(FRAME_LAYER_TEXT)) {
        for (const auto & line : m_layout.lines) {
            if (line.format->isLink) continue;
            Rect2f rect = ToFrameRect(line.rect, draw.size.y);
            rect.x1 += ADDITIONAL_WIDTH;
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
    for (const auto & [image, rect, format] : m_layout.images) {
        if (format->isLink) continue;
        FrameContentAddMaterial(Id(), ToFrameRect(rect, draw.size.y), image.material, image.uvRect,
                                FRAME_LAYER_IMAGE);
    }
}

// --- links --------------------------------------------------------------------------------------------

FrameId CtlTextMl::CreateLinkFrame(u32 styles, Child code, FrameProc proc, const CtlMarkupFormat & format) {
    const FrameId child = FrameCreate(Id(), styles, code, proc);
    if (!child) return child;
    FrameSetUserData(child, format.linkId);
    if (format.style != FRAME_TEXT_STYLE_DEFAULT) FrameSetTextStyle(child, format.style);
    return child;
}

void CtlTextMl::CreateLinks() {
    const f32 height = m_layoutKey.size.y;
    const u32 styles = FrameTestStyles(Id(), CTLTEXTML_STYLE_ON_PRESS) ? CTLTEXTBTN_STYLE_ON_PRESS : 0;
    for (const auto & line : m_layout.lines) {
        const CtlMarkupFormat & format = *line.format;
        const FrameId linkFrame =
            format.isLink ? CreateLinkFrame(styles, CHILD_TEXT, CtlTextBtnProc, format) : FRAME_NONE;
        if (!linkFrame) continue;
        CtlTextBtnSetTextFlags(linkFrame, format.linkFontFlags);
        CtlTextBtnSetColor(linkFrame, format.linkColor);
        CtlTextBtnSetHoverColor(linkFrame, format.linkHoverColor);
        CtlTextBtnSetText(linkFrame, line.text.data(), static_cast<u32>(line.text.size()));
        const Rect2f rect = ToFrameRect(line.rect, height);
        FrameSetRect(linkFrame, {rect.x0, rect.y0}, {MathCeil(rect.x1 - rect.x0), rect.y1 - rect.y0});
    }
    for (const auto & [image, layoutRect, format] : m_layout.images) {
        const FrameId linkFrame =
            format->isLink ? CreateLinkFrame(FRAME_STYLE_NONE, CHILD_IMAGE, CtlImgProc, *format) : FRAME_NONE;
        if (!linkFrame) continue;
        const Rect2f rect = ToFrameRect(layoutRect, height);
        FrameSetMouseFlags(linkFrame, FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER);
        FrameSetCursor(linkFrame, FRAME_CURSOR_HAND);
        CtlImgSetImage(linkFrame, {image.material, MathRectGetSize(rect), image.uvRect});
        FrameSetRect(linkFrame, {rect.x0, rect.y0}, MathRectGetSize(rect));
    }
}

void CtlTextMl::OnChildNotify(const FrameNotifyMsg & notify) {
    const u32 link = static_cast<u32>(FrameGetUserData(notify.frame));
    if (const auto * clicked = notify.As<BtnClicked>())
        Notify(LinkClicked{link, clicked->isDoubleClick});
    else if (notify.Is<MousePressed>())
        Notify(LinkClicked{link});
}

void CtlTextMl::NotifyLinks() {
    std::vector<std::pair<u32, std::u16string>> texts;
    const CtlMarkupFormat * format = nullptr;
    for (const CtlMarkup::Node & node : m_markup.Nodes()) {
        if (node.type == CtlMarkup::Node::FORMAT) format = &m_markup.Formats()[node.format];
        if (node.type == CtlMarkup::Node::TEXT && format && format->isLink)
            texts.emplace_back(format->linkId, node.text);
    }
    std::vector<CtlTextMlLink> links;
    for (const auto & [link, text] : texts) links.push_back({link, text.c_str()});
    const CtlTextMlLinks notification = {static_cast<u32>(links.size()), links.data()};
    Notify(notification);
}

// --- the text -----------------------------------------------------------------------------------------

bool CtlTextMl::Rewrite() {
    TArray<char16_t> text;
    text.AddArray(m_caption.Text(), m_caption.Chars() + 1);
    if (!Notify(TextRewriteQuery{text})) return false;  // the control was destroyed
    if (text.IsEmpty() || text.Top()) text.Add(0);
    m_caption.Rewrite(text.Data());
    return true;
}

void CtlTextMl::OnDecodedText(const FrameMsgDecodedText & msg) {
    ClearMarkup();
    if (!m_caption.OnDecodedText(msg)) return;
    const bool isTemporary = CtlCaption::IsTemporaryLanguage(msg);
    if (m_isRewritingEnabled && !Rewrite()) return;
    UpdateMarkup();
    if (IsDestroyed() || !Notify(TextDecoded{isTemporary})) return;
    if (FrameTestStyles(Id(), CTLTEXTML_STYLE_EXTRACT_LINKS)) NotifyLinks();
}

void CtlTextMl::SetCodedText(const CodedChar * text, u32 imageCount, const char16_t * const * filenames) {
    ClearMarkup();
    m_images.clear();
    for (u32 i = 0; i < imageCount; ++i)
        m_images.emplace_back(VERIFY(filenames[i]) ? CtlMarkupOpenImage(filenames[i]) : nullptr);
    if (m_caption.SetCoded(Id(), text)) UpdateMarkup();
}

std::u16string CtlTextMl::GetLinkText(u32 link) const {
    std::u16string text;
    for (const auto & line : m_layout.lines)
        if (line.format->isLink && line.format->linkId == link) text += line.text;
    return text;
}

std::u16string CtlTextMl::GetLinkParam(u32 link) const {
    for (const CtlMarkupFormat & format : m_markup.Formats())
        if (format.isLink && format.linkId == link) return std::u16string(format.linkParam);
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
    case FrameMsgSize::ID: return LayOut(msg.Data<FrameMsgSize>().size);
    case FrameMsgMeasure::ID:
        msg.Data<FrameMsgMeasure>().size = Measure(msg.Data<FrameMsgMeasure>().limit);
        return;
    case FrameMsgTextStyle::ID: return UpdateMarkup();
    case FrameMsgDecodedText::ID: return OnDecodedText(msg.Data<FrameMsgDecodedText>());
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
void CtlTextMlSetDecodeNotify(FrameId text, bool notify) {
    CtlCall(text, &CtlTextMl::EnableRewriting, notify);
}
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
    return CtlCall(text, &CtlTextMl::GetLinkText, link);
}
std::u16string CtlTextMlGetLinkParamText(FrameId text, u32 link) {
    return CtlCall(text, &CtlTextMl::GetLinkParam, link);
}

void CtlTextMlSetBulletArt(const CtlTextMlBullet & bullet) {
    s_bullet = {};
    s_bulletMaterial.Close();
    const Coord2f artSize = bullet.artSize;
    if (!bullet.filename || !VERIFY(artSize.x > 0 && artSize.y > 0)) return;
    s_bulletMaterial = CtlMarkupOpenImage(bullet.filename);
    const FrameUvRect uvRect = {{bullet.viewPosition.x / artSize.x, bullet.viewPosition.y / artSize.y},
                                {bullet.viewSize.x / artSize.x, bullet.viewSize.y / artSize.y}};
    s_bullet = {{s_bulletMaterial, uvRect}, bullet.viewSize, bullet.offset};
}
