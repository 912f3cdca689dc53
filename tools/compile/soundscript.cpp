#include "tools/compile/soundscript.h"
#include "base/archive/file.h"
#include "base/rtl/owner.h"
#include "base/rtl/str.h"
#include "base/services/riff.h"
#include "engine/sound/sndopcode.h"
#include <map>
#include <sstream>

static constexpr const char * NAMES[SND_NUM_OPS] = {
    "push_var",       "store_var",    "push",
    "drop",           "add",          "sub",
    "less",           "jump_if_zero", "jump_if_not_zero",
    "jump",           "end",          "wait",
    "random",         "play",         "pan",
    "volume",         "pitch",        "mode_3d",
    "type",           "loop",         "volume_key",
    "pan_key",        "pitch_key",    "volume_level",
    "category",       "push_mode",    "music",
    "wait_sounds",    "equal",        "room",
    "push_alive",     "stop_music",   "set_mode",
    "push_important", "push_track",   "test_track",
    "amplitude",      "callback",     "fade_music",
    "random_other",   "not_equal",    "fade_type",
    "fade_occlusion", "scale",        "set_var",
    "get_var",        "set_global",   "get_global",
};

namespace {
struct Assembler {
    std::map<std::string, i32> files;
    std::map<std::string, u32> labels;
    std::vector<std::pair<u32, std::string>> jumps;  // offset of the operand, label
    std::u16string strings;
    std::vector<u8> code;

    void Emit(u8 opcode, u32 operand = 0) {
        code.push_back(opcode);
        for (u32 i = 0; i < SND_OPERAND_BYTES[opcode]; ++i) code.push_back(static_cast<u8>(operand >> 8 * i));
    }
    u32 ParseNumber(const std::string & word) const {
        char * end = nullptr;
        const u32 number = static_cast<u32>(std::strtoll(word.c_str(), &end, 0));
        if (!*end) return number;
        const auto file = files.find(word);
        return file == files.end() ? SndNameToId(word.c_str()) : static_cast<u32>(file->second);
    }

    std::string AddFile(std::istringstream & words) {
        std::string name, id;
        char16_t path[FILE_ID_MAX_PATH] = {};
        words >> name >> id;
        FileIdToPath(id.empty() ? 0 : ParseNumber(id), path);
        if (!path[0]) return "a file needs a name and its id";
        const i32 index = static_cast<i32>(files.size());
        if (!files.emplace(name, index).second) return "duplicate file name: " + name;
        strings += path;
        strings += u'\0';
        return {};
    }

    std::string AddInstruction(const std::string & name, std::istringstream & words) {
        u8 opcode = 0;
        while (opcode < SND_NUM_OPS && name != NAMES[opcode]) ++opcode;
        if (opcode == SND_NUM_OPS) return "unknown instruction: " + name;
        std::vector<std::string> arguments;
        for (std::string word; words >> word;) arguments.push_back(word);
        if (SND_OPERAND_BYTES[opcode]) {
            if (arguments.size() != 1) return name + " needs one number";
            const bool isJump = opcode >= SND_OP_JUMP_IF_ZERO && opcode <= SND_OP_JUMP;
            if (isJump) jumps.emplace_back(static_cast<u32>(code.size() + 1), arguments[0]);
            Emit(opcode, isJump ? 0 : ParseNumber(arguments[0]));
            return {};
        }
        for (usize i = arguments.size(); i--;) Emit(SND_OP_PUSH, ParseNumber(arguments[i]));
        Emit(opcode);
        return {};
    }

    std::string AddLine(std::string line) {
        std::string word;
        line.resize(std::min(line.find(';'), line.size()));
        std::istringstream words(line);
        if (!(words >> word)) return {};
        if (word == "file") return AddFile(words);
        if (word.back() != ':') return AddInstruction(word, words);
        word.pop_back();
        return labels.emplace(word, code.size()).second ? "" : "duplicate label: " + word;
    }

    std::string Link() {
        for (const auto & [offset, label] : jumps) {
            const auto target = labels.find(label);
            if (target == labels.end()) return "unknown label: " + label;
            code[offset] = static_cast<u8>(target->second);
            code[offset + 1] = static_cast<u8>(target->second >> 8);
        }
        return code.size() > 0xFFFF ? "the script is too long" : "";
    }
};
}  // namespace

static void WriteChunk(HRiff riff, u32 id, const void * data, usize bytes) {
    if (!bytes) return;
    RiffWriteChunkBegin(riff, id)->AddArray(static_cast<const u8 *>(data), static_cast<u32>(bytes));
    RiffWriteChunkEnd(riff, id);
}

SoundScript SoundScriptCompile(const std::string & text) {
    SoundScript result;
    Assembler assembler;
    std::istringstream lines(text);
    u32 lineNumber = 0;
    for (std::string line; std::getline(lines, line);) {
        ++lineNumber;
        const std::string error = assembler.AddLine(line);
        if (!error.empty()) return {{}, std::to_string(lineNumber) + ": " + error};
    }
    result.error = assembler.Link();
    if (!result.error.empty()) return result;
    const HandleOwner<HRiff> riff = RiffCreate(RIFF_TYPE_SOUND_SCRIPT);
    TArray<u8> image;
    WriteChunk(riff, SND_SCRIPT_STRINGS, assembler.strings.data(), assembler.strings.size() * 2);
    WriteChunk(riff, SND_SCRIPT_CODE, assembler.code.data(), assembler.code.size());
    RiffSave(riff, &image);
    result.image.assign(image.begin(), image.end());
    return result;
}
