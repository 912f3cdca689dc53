// Reads a marked-up text. It comes from anywhere: what is wrong in it is named in the log and left out, and nothing in
// it makes the reader keep more than a few times the text's own size.
#include "engine/controls/view/ctlmarkup.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/controls/view/ctlmarkupfault.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include <algorithm>

namespace {

constexpr u32 MOST_OPEN_TAGS = 64;
constexpr u32 MOST_PICTURES = 256;
constexpr u32 MOST_COMPLAINTS = 16;  // of one text
constexpr f32 MOST_SIZE = 4096;      // of a picture's side

enum Tag : u8 {
    TAG_BREAK_MORE,
    TAG_BREAK,
    TAG_PICTURE,
    TAG_PARAGRAPH,
    TAG_QUOTE,
    TAG_LINK,  // from here on they are closed
    TAG_BOLD,
    TAG_COLOR,
    TAG_FONT,
    TAG_INDENT,
    TAG_ITEM,
    TAG_UNDERLINE,
    TAG_STRIKE,
    TAGS,
};
// The first one that the text begins with.
constexpr std::u16string_view TAG_NAMES[TAGS] = {u"brx", u"br",   u"img",    u"p",  u"quote", u"a", u"b",
                                                 u"c",   u"font", u"indent", u"li", u"u",     u"s"};

enum Param : u8 {
    PARAM_SIDE,
    PARAM_ART_SIZE,
    PARAM_ALONE,
    PARAM_FILE,
    PARAM_COLOR,
    PARAM_SIZE,
    PARAM_HOVER_COLOR,
    PARAM_FLOW,
    PARAM_VIEW_POSITION,
    PARAM_VIEW_SIZE,
    PARAM_MAIN,
    PARAM_TEXT,
    PARAMS,
};
enum Kind : u8 {
    KIND_SIDE,
    KIND_PAIR,
    KIND_NUMBER,
    KIND_COLOR,
    KIND_TEXT,
};
constexpr struct {
    std::u16string_view name;
    Kind kind;
} PARAM_ROWS[PARAMS] = {
    {u"halign=", KIND_SIDE},      {u"artSize=", KIND_PAIR},    {u"consumeV=", KIND_NUMBER},
    {u"fileId=", KIND_NUMBER},    {u"color=", KIND_COLOR},     {u"size=", KIND_PAIR},
    {u"hoverColor=", KIND_COLOR}, {u"textFlow=", KIND_NUMBER}, {u"viewPos=", KIND_PAIR},
    {u"viewSize=", KIND_PAIR},    {u"=", KIND_NUMBER},         {u"text=", KIND_TEXT}};

constexpr std::u16string_view SIDE_NAMES[] = {u"center", u"left", u"right"};  // CtlMarkup::Node::Side, from 1

constexpr struct {
    const char16_t * name;
    u32 color;
} COLORS[] = {
    {u"CinName", 0xFFFFD373},       {u"ItemBonus", 0xFFA0F5F8},    {u"ItemCommon", 0xFFFFFFFF},
    {u"ItemAssign", 0xFF6CC16D},    {u"ItemEnhance", 0xFFA0F5F8},  {u"ItemCustom", 0xFFA0A0A0},
    {u"ItemUncommon", 0xFFB38AEC},  {u"ItemRestrict", 0xFFF67D4D}, {u"ItemRare", 0xFFFFD24F},
    {u"ItemSell", 0xFFFFFF00},      {u"ItemUnique", 0xFF00FF00},   {u"Label", 0xFFFFEAB8},
    {u"ItemUniquePvp", 0xFFED1C24}, {u"Quest", 0xFF00FF00},        {u"ItemDull", 0xFFA0A0A0},
    {u"SkillDull", 0xFFA0A0A0},     {u"ItemBasic", 0xFFFFFFFF},    {u"Warning", 0xFFED0002},
};

struct Params {
    u32 given = 0;  // a bit each
    u32 number[PARAMS] = {};
    Coord2f pair[PARAMS] = {};
    std::u16string_view text;

    bool Has(Param param) const { return (given >> param & 1) != 0; }
    u32 Number(Param param, u32 otherwise) const { return Has(param) ? number[param] : otherwise; }
    Coord2f Pair(Param param, const Coord2f & otherwise) const {
        return Has(param) ? pair[param] : otherwise;
    }
};

struct OpenTag {
    Tag tag;
    Params params;
};

}  // namespace

static bool IsBlank(char16_t c) { return c && c <= ' '; }

static i32 HexDigit(char16_t c) {  // below 0: none
    if (c >= '0' && c <= '9') return c - '0';
    c = CharToLowerAscii(c);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

class CtlMarkupReader {
public:
    CtlMarkupReader(CtlMarkup * markup, std::u16string_view text, const CtlMaterials & pictures)
        : m_markup(*markup), m_pictures(pictures), m_at(text.data()), m_end(text.data() + text.size()) {}
    void Read();

private:
    // --- characters
    char16_t Now() const { return m_at < m_end ? *m_at : u'\0'; }
    bool IsOver() const { return m_at == m_end; }
    bool Take(std::u16string_view word);
    void SkipBlanks() {
        while (IsBlank(Now())) ++m_at;
    }
    template <class Ends>
    std::u16string_view TakeUntil(const Ends & ends) {
        const char16_t * start = m_at;
        while (!IsOver() && !ends(*m_at)) ++m_at;
        return {start, static_cast<usize>(m_at - start)};
    }

    // --- parameters
    Params ReadParams();
    bool ReadParam(Param param, Params * params);
    bool ReadValue(Param param, Params * params);
    bool ReadNumber(u32 * number);
    bool ReadHex(u32 most, u32 * number);
    bool ReadName(bool isColor, u32 * number);
    bool ReadPair(Coord2f * pair);
    void ReadText(std::u16string_view * text);

    // --- tags
    void ReadTag();
    void Open(Tag tag, const Params & params);
    void Close(Tag tag);
    void UseFormat();
    void AddBreak(f32 lines);
    void AddText(usize chars);
    void AddImage(const Params & params);
    bool FindPicture(const Params & params, HGrMaterial * material);

    CtlMarkup::Node & Add(CtlMarkup::Node::Type type);
    template <MarkupFault FAULT, class... Args>
    void Complain(Args... args) {
        constexpr u32 MOST_CHARS = 300;
        char16_t what[MOST_CHARS];
        StrPrintf(what, MOST_CHARS, MARKUP_FAULT_TEXTS[FAULT], args...);
        Complain(what);
    }
    void Complain(const char16_t * what);

    CtlMarkup & m_markup;
    const CtlMaterials & m_pictures;
    const char16_t * m_at;
    const char16_t * m_end;
    const char16_t * m_tag = nullptr;  // where the present one begins
    std::vector<OpenTag> m_open;
    bool m_isFormatOld = false;
    u32 m_complaints = 0;
    u32 m_pictureCount = 0;
};

// What is wrong, with the tag in which it is.
void CtlMarkupReader::Complain(const char16_t * what) {
    constexpr iptr MOST_CONTEXT = 200;
    if (++m_complaints > MOST_COMPLAINTS) return;
    const char16_t * end = std::find(m_tag, std::min(m_end, m_tag + MOST_CONTEXT), u'>');
    LogMsgAtW(LOG_ERROR, __FILE__, __LINE__, u"%s Context: \"%.*s\".", what, static_cast<i32>(end - m_tag),
              m_tag);
}

bool CtlMarkupReader::Take(std::u16string_view word) {
    if (static_cast<usize>(m_end - m_at) < word.size()) return false;
    for (usize i = 0; i < word.size(); ++i) {
        if (CharToLowerAscii(m_at[i]) != CharToLowerAscii(word[i])) return false;
    }
    m_at += word.size();
    return true;
}

// --- values -------------------------------------------------------------------------------------------

bool CtlMarkupReader::ReadHex(u32 most, u32 * number) {  // false: not that many digits
    u32 count = 0;
    for (*number = 0; count < most && HexDigit(Now()) >= 0; ++count, ++m_at)
        *number = *number << 4 | static_cast<u32>(HexDigit(Now()));
    return count == most;
}

// Of a colour, or of a text style.
bool CtlMarkupReader::ReadName(bool isColor, u32 * number) {
    constexpr usize MOST = 80;
    const std::u16string_view word = TakeUntil([](char16_t c) { return c == '>' || IsBlank(c); });
    char16_t name[MOST];
    if (word.size() >= MOST) return false;
    name[word.copy(name, word.size())] = 0;
    if (!isColor) {
        *number = FrameTextStyleFind(name);
        return *number != FRAME_TEXT_STYLE_DEFAULT;
    }
    for (const auto & row : COLORS) {
        if (StrCmpI(row.name, name)) continue;
        *number = row.color;
        return true;
    }
    return false;
}

bool CtlMarkupReader::ReadNumber(u32 * number) {
    constexpr u32 OPAQUE = 0xFF000000;
    if (Take(u"#")) {
        if (!ReadHex(6, number)) {
            Complain<MARKUP_HEX_DIGITS>();
            return false;
        }
        *number |= OPAQUE;
        return true;
    }
    if (Take(u"@")) return ReadName(true, number);
    if (Take(u"$")) return ReadName(false, number);
    if (Take(u"0x")) {
        ReadHex(8, number);
        return true;
    }
    if (Now() < '0' || Now() > '9') return false;
    u64 value = 0;
    for (; Now() >= '0' && Now() <= '9'; ++m_at) value = std::min<u64>(value * 10 + (Now() - '0'), ~0u);
    *number = static_cast<u32>(value);
    return true;
}

bool CtlMarkupReader::ReadPair(Coord2f * pair) {
    if (!Take(u"(")) {
        Complain<MARKUP_PAIR_BEGIN>();
        return false;
    }
    for (f32 * value : {&pair->x, &pair->y}) {
        u32 number = 0;
        SkipBlanks();
        if (!ReadNumber(&number)) {
            Complain<MARKUP_PAIR_SHORT>();
            return false;
        }
        *value = static_cast<f32>(number);
        SkipBlanks();
        if (value == &pair->x && !Take(u",")) {
            Complain<MARKUP_PAIR_COMMA>();
            return false;
        }
    }
    if (Take(u")")) return true;
    Complain<MARKUP_PAIR_END>();
    return false;
}

void CtlMarkupReader::ReadText(std::u16string_view * text) {
    constexpr usize MOST = 127;
    if (Take(u"\"")) {
        *text = TakeUntil([](char16_t c) { return c == '"'; });
        Take(u"\"");
    } else {
        *text = TakeUntil([](char16_t c) { return c == '>'; });
    }
    *text = text->substr(0, MOST);
}

bool CtlMarkupReader::ReadValue(Param param, Params * params) {
    u32 * number = &params->number[param];
    switch (PARAM_ROWS[param].kind) {
    case KIND_SIDE:
        for (const auto & name : SIDE_NAMES) {
            if (!Take(name)) continue;
            *number = static_cast<u32>(&name - SIDE_NAMES) + CtlMarkup::Node::CENTRE;
            return true;
        }
        Complain<MARKUP_SIDE_NAME>();
        return false;
    case KIND_PAIR:
        if (ReadPair(&params->pair[param])) return true;
        Complain<MARKUP_PAIR_VALUE>();
        return false;
    case KIND_TEXT: ReadText(&params->text); return true;
    case KIND_NUMBER:
    case KIND_COLOR: break;
    }
    const bool isColor = PARAM_ROWS[param].kind == KIND_COLOR || Now() == '@' || Now() == '#';
    if (!ReadNumber(number)) {
        isColor ? Complain<MARKUP_COLOR_VALUE>() : Complain<MARKUP_NUMBER_VALUE>();
        return false;
    }
    if (Now() == ',' || Now() == '.') Complain<MARKUP_NUMBER_SEPARATOR>();
    return true;
}

bool CtlMarkupReader::ReadParam(Param param, Params * params) {
    if (params->Has(param)) {
        Complain<MARKUP_PARAM_TWICE>();
        return false;
    }
    if (!ReadValue(param, params)) return false;
    params->given |= 1u << param;
    return true;
}

// Up to the tag's end, and over it.
Params CtlMarkupReader::ReadParams() {
    Params params;
    for (SkipBlanks(); !IsOver() && !Take(u">"); SkipBlanks()) {
        u32 param = 0;
        while (param < PARAMS && !Take(PARAM_ROWS[param].name)) ++param;
        if (param == PARAMS) Complain<MARKUP_PARAM_NAME>();
        if (param == PARAMS || !ReadParam(static_cast<Param>(param), &params))
            TakeUntil([](char16_t c) { return c == '>' || IsBlank(c); });
    }
    return params;
}

// --- formats ------------------------------------------------------------------------------------------

static u32 Brighter(u32 color) {
    constexpr u32 MORE = 30;
    u32 result = color & 0xFF000000;
    for (const u32 shift : {0, 8, 16}) result |= std::min((color >> shift & 0xFF) + MORE, 0xFFu) << shift;
    return result;
}

static void Apply(const OpenTag & open, CtlMarkupFormat * format) {
    const Params & params = open.params;
    switch (open.tag) {
    case TAG_LINK:
        format->isLink = true;
        format->linkId = params.Number(PARAM_MAIN, ~0u);
        format->linkText = params.text;
        if (params.Has(PARAM_COLOR)) {
            format->linkColor = params.number[PARAM_COLOR];
            format->linkHoverColor = Brighter(format->linkColor);
        }
        format->linkHoverColor = params.Number(PARAM_HOVER_COLOR, format->linkHoverColor);
        return;
    case TAG_BOLD: format->fontFlags |= GR_FONT_BOLD; return;
    case TAG_UNDERLINE: format->fontFlags |= GR_FONT_UNDERLINE; return;
    case TAG_STRIKE: format->fontFlags |= GR_FONT_STRIKE; return;
    case TAG_COLOR: format->color = params.Number(PARAM_MAIN, 0); return;
    case TAG_FONT: format->style = params.Number(PARAM_MAIN, FRAME_TEXT_STYLE_DEFAULT); return;
    case TAG_INDENT:
    case TAG_ITEM: ++format->indent; return;
    default: return;
    }
}

void CtlMarkupReader::UseFormat() {
    if (!m_isFormatOld) return;
    m_isFormatOld = false;
    CtlMarkupFormat format = m_markup.m_formats[0];
    for (const OpenTag & open : m_open) Apply(open, &format);
    CtlMarkup::Node & node = m_markup.m_nodes.emplace_back();
    node.type = CtlMarkup::Node::FORMAT;
    node.format = static_cast<u32>(m_markup.m_formats.size());
    m_markup.m_formats.push_back(format);
}

void CtlMarkupReader::Open(Tag tag, const Params & params) {
    if (m_open.size() >= MOST_OPEN_TAGS) return;
    m_open.push_back({tag, params});
    m_isFormatOld = true;
}

void CtlMarkupReader::Close(Tag tag) {
    for (usize i = m_open.size(); i--;) {
        if (m_open[i].tag != tag) continue;
        m_open.erase(m_open.begin() + static_cast<iptr>(i));
        m_isFormatOld = true;
        return;
    }
}

// --- nodes --------------------------------------------------------------------------------------------

CtlMarkup::Node & CtlMarkupReader::Add(CtlMarkup::Node::Type type) {
    UseFormat();
    CtlMarkup::Node & node = m_markup.m_nodes.emplace_back();
    node.type = type;
    return node;
}

void CtlMarkupReader::AddBreak(f32 lines) { Add(CtlMarkup::Node::BREAK).lines = lines; }

void CtlMarkupReader::AddText(usize chars) {
    if (!chars) return;
    Add(CtlMarkup::Node::TEXT).text = {m_at, chars};
    m_at += chars;
}

HGrMaterial CtlMarkupOpenImage(const char16_t * filename) {
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(filename, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

bool CtlMarkupReader::FindPicture(const Params & params, HGrMaterial * material) {
    if (params.Has(PARAM_MAIN) && params.Has(PARAM_FILE)) Complain<MARKUP_PICTURE_TWICE>();
    if (params.Has(PARAM_MAIN)) {
        const u32 index = params.number[PARAM_MAIN];
        if (index < m_pictures.size()) {
            *material = m_pictures[index];
            return true;
        }
        const u32 count = static_cast<u32>(m_pictures.size());
        Complain<MARKUP_PICTURE_INDEX>(index, count, count ? count - 1 : 0);
        return false;
    }
    if (!params.Has(PARAM_FILE)) {
        Complain<MARKUP_PICTURE_NONE>();
        return false;
    }
    const u32 file = params.number[PARAM_FILE];
    if (!file || file > FILE_ID_MAX || !FileExists(nullptr, file)) {
        Complain<MARKUP_PICTURE_FILE>(file);
        return false;
    }
    const FilePath path(file);
    m_markup.m_files.emplace_back(CtlMarkupOpenImage(path));
    *material = m_markup.m_files.back();
    return *material != nullptr;
}

static bool IsSize(const Coord2f & size) {
    return size.x > 0 && size.y > 0 && size.x <= MOST_SIZE && size.y <= MOST_SIZE;
}

void CtlMarkupReader::AddImage(const Params & params) {
    if (params.Has(PARAM_VIEW_SIZE) && !params.Has(PARAM_ART_SIZE)) Complain<MARKUP_PICTURE_VIEW>();
    HGrMaterial material = nullptr;
    if (++m_pictureCount > MOST_PICTURES || !FindPicture(params, &material)) return;
    if (!params.Has(PARAM_SIZE)) return Complain<MARKUP_PICTURE_SIZE>();
    const Coord2f size = params.pair[PARAM_SIZE];
    const Coord2f art = params.Pair(PARAM_ART_SIZE, size), view = params.Pair(PARAM_VIEW_SIZE, size);
    const Coord2f position = params.pair[PARAM_VIEW_POSITION];
    if (!IsSize(size) || !(art.x > 0 && art.y > 0 && view.x > 0 && view.y > 0))
        return Complain<MARKUP_PICTURE_EMPTY>();
    CtlMarkup::Node & node = Add(CtlMarkup::Node::PICTURE);
    node.side = static_cast<CtlMarkup::Node::Side>(params.Number(PARAM_SIDE, CtlMarkup::Node::LEFT));
    node.isAlone = params.Number(PARAM_ALONE, 0) != 0;
    node.textReturns = params.Number(PARAM_FLOW, 1) != 0;
    node.size = size;
    node.picture = {material, {{position.x / art.x, position.y / art.y}, {view.x / art.x, view.y / art.y}}};
}

// --- the text -----------------------------------------------------------------------------------------

void CtlMarkupReader::ReadTag() {
    m_tag = m_at++;
    const bool isClosing = Take(u"/");
    u32 tag = isClosing ? TAG_LINK : 0;
    while (tag < TAGS && !Take(TAG_NAMES[tag])) ++tag;
    if (tag == TAGS) {
        Complain<MARKUP_TAG_NAME>();
        TakeUntil([](char16_t c) { return c == '>'; });
        Take(u">");
        return;
    }
    const Params params = ReadParams();
    if (isClosing) return Close(static_cast<Tag>(tag));
    switch (tag) {
    case TAG_BREAK: return AddBreak(1);
    case TAG_BREAK_MORE: return AddBreak(1.5f);
    case TAG_PARAGRAPH: return AddBreak(2);
    case TAG_PICTURE: return AddImage(params);
    case TAG_QUOTE:
        return AddText(std::min<usize>(params.Number(PARAM_MAIN, ~0u), static_cast<usize>(m_end - m_at)));
    case TAG_ITEM: {
        const Coord2f size = params.Pair(PARAM_SIZE, {0, 0});
        Add(CtlMarkup::Node::BULLET).size = IsSize(size) ? size : Coord2f{0, 0};
        break;
    }
    }
    Open(static_cast<Tag>(tag), params);
}

void CtlMarkupReader::Read() {
    while (!IsOver()) {
        if (*m_at == '<')
            ReadTag();
        else
            AddText(static_cast<usize>(std::find(m_at, m_end, u'<') - m_at));
    }
}

void CtlMarkup::Clear() {
    m_nodes.clear();
    m_formats.clear();
    m_files.clear();
}

void CtlMarkup::Read(std::u16string_view text, const CtlMarkupFormat & base, const CtlMaterials & pictures) {
    Clear();
    m_formats.push_back(base);
    CtlMarkupReader(this, text, pictures).Read();
}
