#include "tools/compile/shadertext.h"
#include "host/device/device.h"
#include "host/device/shader.h"
#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <string_view>

namespace {

struct Name {
    const char * text;
    u32 value;
};

constexpr Name VERSIONS[] = {
    {"vs_1_1", SHADER_VS_1_1}, {"vs_2_0", SHADER_VS_2_0}, {"ps_1_1", SHADER_PS_1_1},
    {"ps_1_2", SHADER_PS_1_2}, {"ps_1_3", SHADER_PS_1_3}, {"ps_1_4", SHADER_PS_1_4},
    {"ps_2_0", SHADER_PS_2_0},
};

constexpr Name RESULT_SCALES[] = {{"_x2", 1}, {"_x4", 2}, {"_x8", 3}, {"_d2", 15}, {"_d4", 14}, {"_d8", 13}};

constexpr Name SOURCE_MODIFIERS[] = {
    // Suffixes of a register's name. A minus sign before the name adds 1.
    {"_bias", SHADER_BIAS},      {"_bx2", SHADER_SIGN},       {"_x2", SHADER_DOUBLE},
    {"_dz", SHADER_DIVIDE_BY_Z}, {"_dw", SHADER_DIVIDE_BY_W},
};

constexpr Name USAGES[] = {
    {"position", D3DDECLUSAGE_POSITION}, {"blendindices", D3DDECLUSAGE_BLENDINDICES},
    {"normal", D3DDECLUSAGE_NORMAL},     {"texcoord", D3DDECLUSAGE_TEXCOORD},
    {"tangent", D3DDECLUSAGE_TANGENT},   {"binormal", D3DDECLUSAGE_BINORMAL},
    {"color", D3DDECLUSAGE_COLOR},
};

constexpr Name SAMPLERS[] = {
    {"2d", SHADER_SAMPLER_2D}, {"cube", SHADER_SAMPLER_CUBE}, {"volume", SHADER_SAMPLER_VOLUME}};

struct RegisterName {
    const char * text;
    u8 file;
    u16 number;      // if the name has no digits
    bool hasNumber;  // digits follow the name
    u8 shaderTypes;  // bits: 1 vertex shaders, 2 pixel shaders
};
constexpr RegisterName REGISTERS[] = {
    {"oPos", SHADER_RASTER_OUT, SHADER_RASTER_POSITION, false, 1},
    {"oFog", SHADER_RASTER_OUT, SHADER_RASTER_FOG, false, 1},
    {"oPts", SHADER_RASTER_OUT, SHADER_RASTER_POINTSIZE, false, 1},
    {"oDepth", SHADER_DEPTH_OUT, 0, false, 2},
    {"oD", SHADER_COLOR_OUT, 0, true, 1},
    {"oT", SHADER_TEXCOORD_OUT, 0, true, 1},
    {"oC", SHADER_PIXEL_OUT, 0, true, 2},
    {"aL", SHADER_LOOP_COUNTER, 0, false, 1},
    {"a", SHADER_ADDRESS, 0, true, 1},
    {"i", SHADER_CONST_INT, 0, true, 3},
    {"b", SHADER_CONST_BOOL, 0, true, 3},
    {"l", SHADER_SUBROUTINE, 0, true, 1},
    {"t", SHADER_TEXCOORD, 0, true, 2},
    {"r", SHADER_TEMP, 0, true, 3},
    {"v", SHADER_INPUT, 0, true, 3},
    {"c", SHADER_CONST, 0, true, 3},
    {"s", SHADER_SAMPLER, 0, true, 2},
};

class Line {  // reads one line from left to right
public:
    explicit Line(std::string_view text) : m_rest(text) {}

    bool IsAtEnd() {
        SkipSpaces();
        return m_rest.empty();
    }
    bool Take(char character) {
        SkipSpaces();
        if (m_rest.empty() || m_rest.front() != character) return false;
        m_rest.remove_prefix(1);
        return true;
    }
    std::string_view TakeWord() {
        SkipSpaces();
        usize length = 0;
        while (length < m_rest.size() &&
               (std::isalnum(static_cast<u8>(m_rest[length])) || m_rest[length] == '_'))
            ++length;
        return TakeChars(length);
    }
    char TakeLetter() {
        SkipSpaces();
        const std::string_view letter = TakeChars(std::min<usize>(m_rest.size(), 1));
        return letter.empty() ? '\0' : letter.front();
    }
    template <class Value>
    bool TakeNumber(Value * value) {
        SkipSpaces();
        const auto [end, error] = std::from_chars(m_rest.data(), m_rest.data() + m_rest.size(), *value);
        if (error != std::errc()) return false;
        m_rest.remove_prefix(static_cast<usize>(end - m_rest.data()));
        return true;
    }

private:
    void SkipSpaces() {
        while (!m_rest.empty() && std::isspace(static_cast<u8>(m_rest.front()))) m_rest.remove_prefix(1);
    }
    std::string_view TakeChars(usize length) {
        const std::string_view word = m_rest.substr(0, length);
        m_rest.remove_prefix(length);
        return word;
    }
    std::string_view m_rest;
};

bool RemoveSuffix(std::string_view * word, std::string_view end) {
    if (!word->ends_with(end)) return false;
    word->remove_suffix(end.size());
    return true;
}

class Assembler {
public:
    explicit Assembler(ShaderAssembled * out) : m_out(out) {}

    bool ParseStatement(Line line) {
        const std::string_view word = line.TakeWord();
        if (m_out->tokens.empty()) return ParseVersion(word) && line.IsAtEnd();
        const usize start = m_out->tokens.size();
        bool isComplete;
        if (word == "use") return ParseUse(line) && line.IsAtEnd();
        if (word == "def") {
            isComplete = ParseDefinition<f32>(SHADER_DEF, line);
        } else if (word == "defi") {
            isComplete = ParseDefinition<i32>(SHADER_DEFI, line);
        } else if (word == "defb") {
            isComplete = ParseBooleanDefinition(line);
        } else if (word.starts_with("dcl")) {
            isComplete = ParseDeclaration(word.substr(3), line);
        } else {
            isComplete = ParseInstruction(word, line);
        }
        if (!isComplete || !line.IsAtEnd()) return false;
        const u32 operands = static_cast<u32>(m_out->tokens.size() - start - 1);
        if ((m_version >> 8 & 0xFF) > 1) m_out->tokens[start] |= operands << SHADER_LENGTH_SHIFT;
        return true;
    }

private:
    void Put(u32 token) { m_out->tokens.push_back(token); }
    bool IsPixel() const { return m_version >> 16 == 0xFFFF; }

    bool ParseVersion(std::string_view word) {
        for (const Name & version : VERSIONS) {
            if (word != version.text) continue;
            m_version = version.value;
            Put(m_version);
            return true;
        }
        return false;
    }

    bool ParseUse(Line & line) {
        ShaderUse use = {std::string(line.TakeWord()), 0, 1};
        u32 token;
        if (use.name.empty() || !line.Take(',') || !ParseRegister(line, &token)) return false;
        use.first = token & 0x7FF;
        const bool hasValidCount = !line.Take(',') || line.TakeNumber(&use.count);
        m_out->uses.push_back(use);
        return hasValidCount && use.count && use.first + use.count <= 256;
    }

    bool ParseRegister(Line & line, u32 * token, u32 * modifier = nullptr) {
        std::string_view word = line.TakeWord();
        for (const Name & suffix : SOURCE_MODIFIERS) {
            if (modifier && RemoveSuffix(&word, suffix.text)) *modifier = suffix.value;
        }
        for (const RegisterName & known : REGISTERS) {
            const std::string_view name = known.text;
            if (!word.starts_with(name) || !(known.shaderTypes & (IsPixel() ? 2 : 1))) continue;
            const std::string_view digits = word.substr(name.size());
            u32 registerNumber = known.number;
            if (known.hasNumber && digits.empty() && known.file == SHADER_CONST && line.Take('[')) {
                return ParseRelative(line, token);
            }
            if (known.hasNumber == digits.empty()) continue;
            const auto [end, error] =
                std::from_chars(digits.data(), digits.data() + digits.size(), registerNumber);
            if (known.hasNumber && (error != std::errc() || end != digits.data() + digits.size())) continue;
            *token = ShaderRegister(known.file, registerNumber & 0x7FF);
            return true;
        }
        return false;
    }

    // c[a0.x + 5]: the token contains the number. From version 2 on, a second token contains the register.
    bool ParseRelative(Line & line, u32 * token) {
        u32 registerNumber = 0;
        u32 component = 0;
        const std::string_view base = line.TakeWord();
        if (base == "aL") {
            m_relativeTo = ShaderRegister(SHADER_LOOP_COUNTER, 0) | SHADER_SWIZZLE_NONE
                                                                        << SHADER_SWIZZLE_SHIFT;
        } else {
            if (base != "a0" || !line.Take('.') || !ParseComponent(line.TakeLetter(), &component))
                return false;
            m_relativeTo = ShaderRegister(SHADER_ADDRESS, 0) | (component * 0x55) << SHADER_SWIZZLE_SHIFT;
        }
        if (m_version == SHADER_VS_1_1 && (base == "aL" || component)) return false;
        if (line.Take('+') && !line.TakeNumber(&registerNumber)) return false;
        *token = ShaderRegister(SHADER_CONST, registerNumber & 0x7FF) | SHADER_RELATIVE;
        return line.Take(']');
    }

    static bool ParseComponent(char letter, u32 * component) {
        const char * found = letter ? std::strchr("xyzwrgba", letter) : nullptr;
        if (!found) return false;
        *component = static_cast<u32>(found - "xyzwrgba") & 3;
        return true;
    }

    bool ParseTarget(Line & line, u32 modifiers = 0) {
        u32 token;
        if (!ParseRegister(line, &token)) return false;
        u32 mask = 15;
        if (line.Take('.')) {
            mask = 0;
            for (char letter : line.TakeWord()) {
                u32 component;
                if (!ParseComponent(letter, &component)) return false;
                mask |= 1u << component;
            }
        }
        Put(token | mask << SHADER_MASK_SHIFT | modifiers);
        return true;
    }

    bool ParseSource(Line & line) {
        u32 token;
        u32 modifier = line.Take('!') ? SHADER_NOT : SHADER_MODIFIER_NONE;
        const bool isInverted = line.Take('1');  // 1 - r0
        const bool isNegated = line.Take('-');
        if ((isInverted && !isNegated) || !ParseRegister(line, &token, &modifier)) return false;
        if (isNegated) modifier = isInverted ? SHADER_INVERT : modifier + 1;
        u32 swizzle = SHADER_SWIZZLE_NONE;
        if (line.Take('.')) {
            const std::string_view word = line.TakeWord();
            if (word.empty() || word.size() > 4) return false;
            swizzle = 0;
            for (usize i = 0; i < 4; ++i) {  // the last letter is repeated
                u32 component;
                if (!ParseComponent(word[std::min(i, word.size() - 1)], &component)) return false;
                swizzle |= component << i * 2;
            }
        }
        Put(token | swizzle << SHADER_SWIZZLE_SHIFT | modifier << SHADER_MODIFIER_SHIFT);
        if ((token & SHADER_RELATIVE) && m_version != SHADER_VS_1_1) Put(m_relativeTo);
        return true;
    }

    template <class Value>
    bool ParseDefinition(ShaderOp op, Line & line) {
        Put(op);
        if (!ParseTarget(line)) return false;
        for (u32 i = 0; i < 4; ++i) {
            Value value;
            if (!line.Take(',') || !line.TakeNumber(&value)) return false;
            Put(std::bit_cast<u32>(value));
        }
        return true;
    }

    bool ParseBooleanDefinition(Line & line) {
        Put(SHADER_DEFB);
        if (!ParseTarget(line) || !line.Take(',')) return false;
        const std::string_view value = line.TakeWord();
        Put(value == "true");
        return value == "true" || value == "false";
    }

    bool ParseDeclaration(std::string_view suffix, Line & line) {
        Put(SHADER_DCL);
        if (suffix.empty()) {
            Put(SHADER_OPERAND_BIT);
            return ParseTarget(line);
        }
        suffix.remove_prefix(1);  // the underscore
        for (const Name & kind : SAMPLERS) {
            if (suffix != kind.text) continue;
            Put(SHADER_OPERAND_BIT | kind.value << 27);
            return ParseTarget(line);
        }
        for (const Name & usage : USAGES) {
            if (!suffix.starts_with(usage.text)) continue;
            const std::string_view digits = suffix.substr(std::strlen(usage.text));
            u32 index = 0;
            std::from_chars(digits.data(), digits.data() + digits.size(), index);
            Put(SHADER_OPERAND_BIT | usage.value | (index & 0xF) << 16);
            return ParseTarget(line);
        }
        return false;
    }

    bool ParseInstruction(std::string_view word, Line & line) {
        const u32 coissueFlag = word.empty() && line.Take('+') ? SHADER_COISSUE : 0;
        if (coissueFlag) word = line.TakeWord();
        u32 modifiers = RemoveSuffix(&word, "_sat") ? SHADER_SATURATE : 0;
        for (const Name & scale : RESULT_SCALES) {
            if (RemoveSuffix(&word, scale.text)) modifiers |= scale.value << SHADER_SCALE_SHIFT;
        }
        u32 control = 0;
        if (word == "texldp") control = SHADER_TEXLD_PROJECT;
        if (word == "texldb") control = SHADER_TEXLD_BIAS;
        const std::string name = control ? "texld" : std::string(word);
        const ShaderOpInfo * info = ShaderOpFind(name.c_str(), ShaderVersionBit(m_version));
        if (!info) return false;
        Put(info->op | control << 16 | coissueFlag);
        if (info->hasDest && !ParseTarget(line, modifiers)) return false;
        for (u32 i = 0; i < info->sourceCount; ++i) {
            if ((i || info->hasDest) && !line.Take(',')) return false;
            if (!ParseSource(line)) return false;
        }
        return true;
    }

    ShaderAssembled * m_out;
    u32 m_version = 0;
    u32 m_relativeTo = 0;
};

std::string_view RemoveComment(std::string_view line) {
    return line.substr(0, std::min(line.find(';'), line.find("//")));
}

}  // namespace

ShaderAssembled ShaderAssemble(const char * text) {
    ShaderAssembled out;
    Assembler assembler(&out);
    std::string_view rest = text;
    for (u32 lineNumber = 1; !rest.empty(); ++lineNumber) {
        const usize end = std::min(rest.find('\n'), rest.size());
        const std::string_view line = RemoveComment(rest.substr(0, end));
        rest.remove_prefix(std::min(end + 1, rest.size()));
        if (Line(line).IsAtEnd() || assembler.ParseStatement(Line(line))) continue;
        out.error = "line " + std::to_string(lineNumber) + ": " + std::string(line);
        return out;
    }
    out.tokens.push_back(SHADER_END);
    ShaderProgram program;
    if (!ShaderDecode(out.tokens.data(), static_cast<u32>(out.tokens.size()), &program)) {
        out.error = "an instruction uses a register in a way that this version does not support";
    }
    return out;
}
