// The parser for marked-up text. Texts can come from anyone: errors are logged and skipped, and the memory for the
// result is limited to a few times the size of the text.
#include "engine/controls/view/ctlmarkup.h"
#include "base/archive/file.h"
#include "base/archive/filepath.h"
#include "base/rtl/log.h"
#include "base/rtl/str.h"
#include "engine/controls/view/ctlmarkuperror.h"
#include "engine/frame/draw/frmodel.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex2d.h"
#include <algorithm>

namespace {

constexpr u32 MAX_OPEN_TAGS = 64;
constexpr u32 MAX_IMAGES = 256;
constexpr u32 MAX_LOGGED_ERRORS = 16;  // limit per text
constexpr f32 MAX_IMAGE_SIZE = 4096;   // width and height

enum Tag : u8 {
    TAG_LARGE_BREAK,
    TAG_BREAK,
    TAG_IMAGE,
    TAG_PARAGRAPH,
    TAG_QUOTE,
    TAG_LINK,  // this and the following tags have a closing tag
    TAG_BOLD,
    TAG_COLOR,
    TAG_FONT,
    TAG_INDENT,
    TAG_ITEM,
    TAG_UNDERLINE,
    TAG_STRIKE,
    TAG_COUNT,
};
// The first match counts, so "brx" is before "br".
constexpr std::u16string_view TAG_NAMES[TAG_COUNT] = {u"brx", u"br",   u"img",    u"p",  u"quote", u"a", u"b",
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
    PARAM_VALUE,
    PARAM_TEXT,
    PARAM_COUNT,
};
enum ParamKind : u8 {
    KIND_SIDE,
    KIND_PAIR,
    KIND_NUMBER,
    KIND_COLOR,
    KIND_TEXT,
};
constexpr struct {
    std::u16string_view name;
    ParamKind kind;
} PARAM_INFOS[PARAM_COUNT] = {
    {u"halign=", KIND_SIDE},      {u"artSize=", KIND_PAIR},    {u"consumeV=", KIND_NUMBER},
    {u"fileId=", KIND_NUMBER},    {u"color=", KIND_COLOR},     {u"size=", KIND_PAIR},
    {u"hoverColor=", KIND_COLOR}, {u"textFlow=", KIND_NUMBER}, {u"viewPos=", KIND_PAIR},
    {u"viewSize=", KIND_PAIR},    {u"=", KIND_NUMBER},         {u"text=", KIND_TEXT}};

// By CtlMarkup::Node::Side, from 1.
constexpr std::u16string_view SIDE_NAMES[] = {u"center", u"left", u"right"};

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
    u32 presentParams = 0;  // bit n: the tag has Param n
    u32 numbers[PARAM_COUNT] = {};
    Coord2f pairs[PARAM_COUNT] = {};
    std::u16string_view text;

    bool Has(Param param) const { return (presentParams >> param & 1) != 0; }
    u32 GetNumber(Param param, u32 fallback) const { return Has(param) ? numbers[param] : fallback; }
    Coord2f GetPair(Param param, const Coord2f & fallback) const {
        return Has(param) ? pairs[param] : fallback;
    }
};

struct OpenTag {
    Tag tag;
    Params params;
};

}  // namespace

static bool IsBlank(char16_t c) { return c && c <= ' '; }

static i32 GetHexDigit(char16_t c) {  // returns -1 if it is not a digit
    if (c >= '0' && c <= '9') return c - '0';
    c = CharToLowerAscii(c);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

class CtlMarkupReader {
public:
    CtlMarkupReader(CtlMarkup * markup, std::u16string_view text, const CtlMaterials & images)
        : m_markup(*markup), m_images(images), m_position(text.data()), m_end(text.data() + text.size()) {}
    void Read();

private:
    // --- characters
    char16_t CurrentChar() const { return m_position < m_end ? *m_position : u'\0'; }
    bool IsAtEnd() const { return m_position == m_end; }
    bool SkipIfNext(std::u16string_view word);  // skips the word if it is next; not case-sensitive
    void SkipBlanks() {
        while (IsBlank(CurrentChar())) ++m_position;
    }
    template <class IsEnd>
    std::u16string_view ReadUntil(const IsEnd & isEnd) {
        const char16_t * start = m_position;
        while (!IsAtEnd() && !isEnd(*m_position)) ++m_position;
        return {start, static_cast<usize>(m_position - start)};
    }

    // --- parameters
    Params ReadParams();
    bool ReadParam(Param param, Params * params);
    bool ReadValue(Param param, Params * params);
    bool ReadNumber(u32 * number);
    bool ReadHex(u32 maxDigits, u32 * number);
    enum NameKind : bool {
        STYLE_NAME,
        COLOR_NAME,
    };
    bool ReadName(NameKind kind, u32 * number);
    bool ReadPair(Coord2f * pair);
    void ReadText(std::u16string_view * text);

    // --- tags
    void ReadTag();
    void PushOpenTag(Tag tag, const Params & params);
    void PopOpenTag(Tag tag);
    void AddChangedFormat();
    void AddBreak(f32 lines);
    void AddText(usize chars);
    void AddImage(const Params & params);
    bool FindImage(const Params & params, HGrMaterial * material);

    CtlMarkup::Node & AddNode(CtlMarkup::Node::Type type);
    template <MarkupError ERROR, class... Args>
    void LogError(Args... args) {
        constexpr u32 MAX_CHARS = 300;
        char16_t message[MAX_CHARS];
        StrPrintf(message, MAX_CHARS, MARKUP_ERROR_TEXTS[ERROR], args...);
        LogError(message);
    }
    void LogError(const char16_t * message);

    CtlMarkup & m_markup;
    const CtlMaterials & m_images;
    const char16_t * m_position;
    const char16_t * m_end;
    const char16_t * m_tagStart = nullptr;
    std::vector<OpenTag> m_openTags;
    bool m_isFormatDirty = false;
    u32 m_errorCount = 0;
    u32 m_imageCount = 0;
};

// Logs the message with the tag that contains the error.
void CtlMarkupReader::LogError(const char16_t * message) {
    constexpr iptr MAX_CONTEXT_CHARS = 200;
    if (++m_errorCount > MAX_LOGGED_ERRORS) return;
    const char16_t * end = std::find(m_tagStart, std::min(m_end, m_tagStart + MAX_CONTEXT_CHARS), u'>');
    LogMsgAtW(LOG_ERROR, __FILE__, __LINE__, u"%s Context: \"%.*s\".", message,
              static_cast<i32>(end - m_tagStart), m_tagStart);
}

bool CtlMarkupReader::SkipIfNext(std::u16string_view word) {
    if (static_cast<usize>(m_end - m_position) < word.size()) return false;
    for (usize i = 0; i < word.size(); ++i) {
        if (CharToLowerAscii(m_position[i]) != CharToLowerAscii(word[i])) return false;
    }
    m_position += word.size();
    return true;
}

// --- values -------------------------------------------------------------------------------------------

bool CtlMarkupReader::ReadHex(u32 maxDigits, u32 * number) {  // returns false if there are fewer digits
    u32 digitCount = 0;
    for (*number = 0; digitCount < maxDigits && GetHexDigit(CurrentChar()) >= 0; ++digitCount, ++m_position)
        *number = *number << 4 | static_cast<u32>(GetHexDigit(CurrentChar()));
    return digitCount == maxDigits;
}

// Reads the name of a colour or of a text style.
bool CtlMarkupReader::ReadName(NameKind kind, u32 * number) {
    constexpr usize MAX_CHARS = 80;
    const std::u16string_view word = ReadUntil([](char16_t c) { return c == '>' || IsBlank(c); });
    char16_t name[MAX_CHARS];
    if (word.size() >= MAX_CHARS) return false;
    name[word.copy(name, word.size())] = 0;
    if (kind == STYLE_NAME) {
        *number = FrameTextStyleFind(name);
        return *number != FRAME_TEXT_STYLE_DEFAULT;
    }
    for (const auto & namedColor : COLORS) {
        if (StrCmpI(namedColor.name, name)) continue;
        *number = namedColor.color;
        return true;
    }
    return false;
}

bool CtlMarkupReader::ReadNumber(u32 * number) {
    constexpr u32 OPAQUE = 0xFF000000, RGB_DIGITS = 6, ARGB_DIGITS = 8;
    if (SkipIfNext(u"#")) {
        if (!ReadHex(RGB_DIGITS, number)) {
            LogError<MARKUP_HEX_DIGITS>();
            return false;
        }
        *number |= OPAQUE;
        return true;
    }
    if (SkipIfNext(u"@")) return ReadName(COLOR_NAME, number);
    if (SkipIfNext(u"$")) return ReadName(STYLE_NAME, number);
    if (SkipIfNext(u"0x")) {
        ReadHex(ARGB_DIGITS, number);
        return true;
    }
    if (CurrentChar() < '0' || CurrentChar() > '9') return false;
    u64 value = 0;
    for (; CurrentChar() >= '0' && CurrentChar() <= '9'; ++m_position)
        value = std::min<u64>(value * 10 + (CurrentChar() - '0'), ~0u);
    *number = static_cast<u32>(value);
    return true;
}

bool CtlMarkupReader::ReadPair(Coord2f * pair) {
    if (!SkipIfNext(u"(")) {
        LogError<MARKUP_PAIR_BEGIN>();
        return false;
    }
    for (f32 * value : {&pair->x, &pair->y}) {
        u32 number = 0;
        SkipBlanks();
        if (!ReadNumber(&number)) {
            LogError<MARKUP_PAIR_SHORT>();
            return false;
        }
        *value = static_cast<f32>(number);
        SkipBlanks();
        if (value == &pair->x && !SkipIfNext(u",")) {
            LogError<MARKUP_PAIR_COMMA>();
            return false;
        }
    }
    if (SkipIfNext(u")")) return true;
    LogError<MARKUP_PAIR_END>();
    return false;
}

void CtlMarkupReader::ReadText(std::u16string_view * text) {
    constexpr usize MAX_CHARS = 127;
    if (SkipIfNext(u"\"")) {
        *text = ReadUntil([](char16_t c) { return c == '"'; });
        SkipIfNext(u"\"");
    } else {
        *text = ReadUntil([](char16_t c) { return c == '>'; });
    }
    *text = text->substr(0, MAX_CHARS);
}

bool CtlMarkupReader::ReadValue(Param param, Params * params) {
    u32 * number = &params->numbers[param];
    switch (PARAM_INFOS[param].kind) {
    case KIND_SIDE:
        for (const auto & name : SIDE_NAMES) {
            if (!SkipIfNext(name)) continue;
            *number = static_cast<u32>(&name - SIDE_NAMES) + CtlMarkup::Node::CENTRE;
            return true;
        }
        LogError<MARKUP_SIDE_NAME>();
        return false;
    case KIND_PAIR:
        if (ReadPair(&params->pairs[param])) return true;
        LogError<MARKUP_PAIR_VALUE>();
        return false;
    case KIND_TEXT: ReadText(&params->text); return true;
    case KIND_NUMBER:
    case KIND_COLOR: break;
    }
    const bool isColor =
        PARAM_INFOS[param].kind == KIND_COLOR || CurrentChar() == '@' || CurrentChar() == '#';
    if (!ReadNumber(number)) {
        isColor ? LogError<MARKUP_COLOR_VALUE>() : LogError<MARKUP_NUMBER_VALUE>();
        return false;
    }
    if (CurrentChar() == ',' || CurrentChar() == '.') LogError<MARKUP_NUMBER_SEPARATOR>();
    return true;
}

bool CtlMarkupReader::ReadParam(Param param, Params * params) {
    if (params->Has(param)) {
        LogError<MARKUP_PARAM_TWICE>();
        return false;
    }
    if (!ReadValue(param, params)) return false;
    params->presentParams |= 1u << param;
    return true;
}

// Reads the parameters and the end of the tag.
Params CtlMarkupReader::ReadParams() {
    Params params;
    for (SkipBlanks(); !IsAtEnd() && !SkipIfNext(u">"); SkipBlanks()) {
        u32 param = 0;
        while (param < PARAM_COUNT && !SkipIfNext(PARAM_INFOS[param].name)) ++param;
        if (param == PARAM_COUNT) LogError<MARKUP_PARAM_NAME>();
        if (param == PARAM_COUNT || !ReadParam(static_cast<Param>(param), &params))
            ReadUntil([](char16_t c) { return c == '>' || IsBlank(c); });
    }
    return params;
}

// --- formats ------------------------------------------------------------------------------------------

static u32 BrightenColor(u32 color) {
    constexpr u32 INCREASE = 30;
    u32 result = color & 0xFF000000;
    for (const u32 shift : {0, 8, 16}) result |= std::min((color >> shift & 0xFF) + INCREASE, 0xFFu) << shift;
    return result;
}

static void ApplyTag(const OpenTag & open, CtlMarkupFormat * format) {
    const Params & params = open.params;
    switch (open.tag) {
    case TAG_LINK:
        format->isLink = true;
        format->linkId = params.GetNumber(PARAM_VALUE, ~0u);
        format->linkParam = params.text;
        if (params.Has(PARAM_COLOR)) {
            format->linkColor = params.numbers[PARAM_COLOR];
            format->linkHoverColor = BrightenColor(format->linkColor);
        }
        format->linkHoverColor = params.GetNumber(PARAM_HOVER_COLOR, format->linkHoverColor);
        return;
    case TAG_BOLD: format->fontFlags |= GR_FONT_BOLD; return;
    case TAG_UNDERLINE: format->fontFlags |= GR_FONT_UNDERLINE; return;
    case TAG_STRIKE: format->fontFlags |= GR_FONT_STRIKE; return;
    case TAG_COLOR: format->color = params.GetNumber(PARAM_VALUE, 0); return;
    case TAG_FONT: format->style = params.GetNumber(PARAM_VALUE, FRAME_TEXT_STYLE_DEFAULT); return;
    case TAG_INDENT:
    case TAG_ITEM: ++format->indent; return;
    default: return;
    }
}

void CtlMarkupReader::AddChangedFormat() {
    if (!m_isFormatDirty) return;
    m_isFormatDirty = false;
    CtlMarkupFormat format = m_markup.m_formats[0];
    for (const OpenTag & open : m_openTags) ApplyTag(open, &format);
    CtlMarkup::Node & node = m_markup.m_nodes.emplace_back();
    node.type = CtlMarkup::Node::FORMAT;
    node.format = static_cast<u32>(m_markup.m_formats.size());
    m_markup.m_formats.push_back(format);
}

void CtlMarkupReader::PushOpenTag(Tag tag, const Params & params) {
    if (m_openTags.size() >= MAX_OPEN_TAGS) return;
    m_openTags.push_back({tag, params});
    m_isFormatDirty = true;
}

void CtlMarkupReader::PopOpenTag(Tag tag) {
    for (usize i = m_openTags.size(); i--;) {
        if (m_openTags[i].tag != tag) continue;
        m_openTags.erase(m_openTags.begin() + static_cast<iptr>(i));
        m_isFormatDirty = true;
        return;
    }
}

// --- nodes --------------------------------------------------------------------------------------------

CtlMarkup::Node & CtlMarkupReader::AddNode(CtlMarkup::Node::Type type) {
    AddChangedFormat();
    CtlMarkup::Node & node = m_markup.m_nodes.emplace_back();
    node.type = type;
    return node;
}

void CtlMarkupReader::AddBreak(f32 lines) { AddNode(CtlMarkup::Node::BREAK).lines = lines; }

void CtlMarkupReader::AddText(usize chars) {
    if (!chars) return;
    AddNode(CtlMarkup::Node::TEXT).text = {m_position, chars};
    m_position += chars;
}

HGrMaterial CtlMarkupOpenImage(const char16_t * filename) {
    const HandleOwner<HGrTexture> texture =
        GrTextureCreateFromFile(filename, GR_TEXTURE_NO_DETAIL_REDUCTION | GR_TEXTURE_NO_MIPS);
    return FrameMaterialCreate(texture, GR_TEXOP_BLEND_ALPHA, FRAME_TEXFLAGS_FADES);
}

bool CtlMarkupReader::FindImage(const Params & params, HGrMaterial * material) {
    if (params.Has(PARAM_VALUE) && params.Has(PARAM_FILE)) LogError<MARKUP_IMAGE_TWICE>();
    if (params.Has(PARAM_VALUE)) {
        const u32 index = params.numbers[PARAM_VALUE];
        if (index < m_images.size()) {
            *material = m_images[index];
            return true;
        }
        const u32 count = static_cast<u32>(m_images.size());
        LogError<MARKUP_IMAGE_INDEX>(index, count, count ? count - 1 : 0);
        return false;
    }
    if (!params.Has(PARAM_FILE)) {
        LogError<MARKUP_IMAGE_NONE>();
        return false;
    }
    const u32 fileId = params.numbers[PARAM_FILE];
    if (!fileId) return false;  // not available yet
    if (fileId > FILE_ID_MAX || !FileExists(nullptr, fileId)) {
        LogError<MARKUP_IMAGE_FILE>(fileId);
        return false;
    }
    const FilePath path(fileId);
    m_markup.m_openedImages.emplace_back(CtlMarkupOpenImage(path));
    *material = m_markup.m_openedImages.back();
    return *material != nullptr;
}

static bool IsValidImageSize(const Coord2f & size) {
    return size.x > 0 && size.y > 0 && size.x <= MAX_IMAGE_SIZE && size.y <= MAX_IMAGE_SIZE;
}

void CtlMarkupReader::AddImage(const Params & params) {
    if (params.Has(PARAM_VIEW_SIZE) && !params.Has(PARAM_ART_SIZE)) LogError<MARKUP_IMAGE_VIEW>();
    HGrMaterial material = nullptr;
    if (++m_imageCount > MAX_IMAGES || !FindImage(params, &material)) return;
    if (!params.Has(PARAM_SIZE)) return LogError<MARKUP_IMAGE_SIZE>();
    const Coord2f size = params.pairs[PARAM_SIZE];
    const Coord2f artSize = params.GetPair(PARAM_ART_SIZE, size),
                  viewSize = params.GetPair(PARAM_VIEW_SIZE, size);
    const Coord2f viewPosition = params.pairs[PARAM_VIEW_POSITION];
    if (!IsValidImageSize(size) || !(artSize.x > 0 && artSize.y > 0 && viewSize.x > 0 && viewSize.y > 0))
        return LogError<MARKUP_IMAGE_EMPTY>();
    CtlMarkup::Node & node = AddNode(CtlMarkup::Node::IMAGE);
    node.side = static_cast<CtlMarkup::Node::Side>(params.GetNumber(PARAM_SIDE, CtlMarkup::Node::LEFT));
    node.takesFullWidth = params.GetNumber(PARAM_ALONE, 0) != 0;
    node.restoresTextWidth = params.GetNumber(PARAM_FLOW, 1) != 0;
    node.size = size;
    node.image = {material,
                  {{viewPosition.x / artSize.x, viewPosition.y / artSize.y},
                   {viewSize.x / artSize.x, viewSize.y / artSize.y}}};
}

// --- the text -----------------------------------------------------------------------------------------

void CtlMarkupReader::ReadTag() {
    m_tagStart = m_position++;
    const bool isClosing = SkipIfNext(u"/");
    u32 tag = isClosing ? TAG_LINK : 0;  // the tags before it have no closing tag
    while (tag < TAG_COUNT && !SkipIfNext(TAG_NAMES[tag])) ++tag;
    if (tag == TAG_COUNT) {
        LogError<MARKUP_TAG_NAME>();
        ReadUntil([](char16_t c) { return c == '>'; });
        SkipIfNext(u">");
        return;
    }
    const Params params = ReadParams();
    if (isClosing) return PopOpenTag(static_cast<Tag>(tag));
    switch (tag) {
    case TAG_BREAK: return AddBreak(1);
    case TAG_LARGE_BREAK: return AddBreak(LARGE_BREAK_LINES);
    case TAG_PARAGRAPH: return AddBreak(2);
    case TAG_IMAGE: return AddImage(params);
    case TAG_QUOTE:
        return AddText(
            std::min<usize>(params.GetNumber(PARAM_VALUE, ~0u), static_cast<usize>(m_end - m_position)));
    case TAG_ITEM: {
        const Coord2f size = params.GetPair(PARAM_SIZE, {0, 0});
        AddNode(CtlMarkup::Node::BULLET).size = IsValidImageSize(size) ? size : Coord2f{0, 0};
        break;
    }
    }
    PushOpenTag(static_cast<Tag>(tag), params);
}

void CtlMarkupReader::Read() {
    while (!IsAtEnd()) {
        if (*m_position == '<')
            ReadTag();
        else
            AddText(static_cast<usize>(std::find(m_position, m_end, u'<') - m_position));
    }
}

void CtlMarkup::Clear() {
    m_nodes.clear();
    m_formats.clear();
    m_openedImages.clear();
}

void CtlMarkup::Read(std::u16string_view text, const CtlMarkupFormat & base, const CtlMaterials & images) {
    Clear();
    m_formats.push_back(base);
    CtlMarkupReader(this, text, images).Read();
}
