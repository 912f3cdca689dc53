#include "base/os/system/regfile.h"
#include "host/system/text.h"
#include <algorithm>
#include <charconv>

static std::u16string ToWide(std::string_view text) {
    std::u16string wideText;
    const char * cursor = text.data();
    const char * end = cursor + text.size();
    while (cursor != end) {
        char16_t encoded[2];
        const u32 count = TextWriteCodePoint(encoded, TextReadCodePoint(&cursor, end));
        wideText.append(encoded, count);
    }
    return wideText;
}

static void AppendUtf8(std::string * dest, const std::u16string & text) {
    const char16_t * cursor = text.data();
    const char16_t * end = cursor + text.size();
    while (cursor != end) {
        char encoded[4];
        const u32 count = TextWriteCodePoint(encoded, TextReadCodePoint(&cursor, end));
        dest->append(encoded, count);
    }
}

// Parses and removes a quoted string at the start of the line. False: there is none.
static bool ParseQuoted(std::string_view * line, std::u16string * text) {
    if (line->empty() || line->front() != '"') return false;
    std::string unescaped;
    for (usize i = 1; i < line->size(); ++i) {
        char character = (*line)[i];
        if (character == '"') {
            line->remove_prefix(i + 1);
            *text = ToWide(unescaped);
            return true;
        }
        if (character == '\\') {
            if (++i == line->size()) return false;
            character = (*line)[i];
            if (character == 'n') character = '\n';
            if (character == 'r') character = '\r';
        }
        unescaped += character;
    }
    return false;
}

static void AppendQuoted(std::string * dest, const std::u16string & text) {
    std::string utf8;
    AppendUtf8(&utf8, text);
    *dest += '"';
    for (const char character : utf8) {
        if (character == '\n' || character == '\r') {
            *dest += character == '\n' ? "\\n" : "\\r";
            continue;
        }
        if (character == '"' || character == '\\') *dest += '\\';
        *dest += character;
    }
    *dest += '"';
}

static void ParseAndAddValue(std::string_view line, RegFileKey * key) {
    RegFileValue value{};
    if (!ParseQuoted(&line, &value.name) || line.empty() || line.front() != '=') return;
    line.remove_prefix(1);
    if (!ParseQuoted(&line, &value.text)) {
        const auto result = std::from_chars(line.data(), line.data() + line.size(), value.number);
        value.isNumber = result.ec == std::errc{};
        if (!value.isNumber) return;
        line.remove_prefix(static_cast<usize>(result.ptr - line.data()));
    }
    if (line.empty())
        key->values.push_back(std::move(value));  // else the line has invalid characters at its end
}

RegFile RegFileParse(const char * text, usize bytes) {
    RegFile file;
    std::string_view remaining(text, bytes);
    while (!remaining.empty()) {
        const usize end = std::min(remaining.find('\n'), remaining.size());
        std::string_view line = remaining.substr(0, end);
        remaining.remove_prefix(std::min(end + 1, remaining.size()));
        if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
        if (line.size() > 2 && line.front() == '[' && line.back() == ']')
            file.keys.push_back({ToWide(line.substr(1, line.size() - 2)), {}});
        else if (!file.keys.empty())
            ParseAndAddValue(line, &file.keys.back());
    }
    return file;
}

std::string RegFileFormat(const RegFile & file) {
    std::string text;
    for (const RegFileKey & key : file.keys) {
        text += '[';
        AppendUtf8(&text, key.path);
        text += "]\n";
        for (const RegFileValue & value : key.values) {
            AppendQuoted(&text, value.name);
            text += '=';
            if (value.isNumber)
                text += std::to_string(value.number);
            else
                AppendQuoted(&text, value.text);
            text += '\n';
        }
    }
    return text;
}
