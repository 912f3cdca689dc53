#include "engine/gr/dx9/dx9binary.h"
#include "engine/gr/dx9/dx9shader.h"
#include "engine/gr/dx9/dx9state.h"

// Limits above those of any real material, against files that would use excessive time or memory.
const u32 MAX_SAMPLERS = 256;
const u32 MAX_PROGRAMS = 256;
const u32 MAX_TECHNIQUES = 32;
const u32 MAX_CONSTANTS = 256;
const u32 MAX_NAME_BYTES = 256;

// Indexes of the words in the header and in the records. A link is at the byte offset 4 * index.
enum {
    HEADER_SAMPLER_COUNT = 2,
    HEADER_PROGRAM_COUNT = 4,
    HEADER_TECHNIQUE_COUNT = 6,
    HEADER_WORDS = 8
};
enum {
    SAMPLER_LAYER,
    SAMPLER_VALUE_COUNT,
    SAMPLER_STATES_LINK,
    SAMPLER_WORDS
};
enum {
    PROGRAM_TOKEN_COUNT = 2,
    PROGRAM_TOKENS_LINK,
    PROGRAM_CONSTANT_COUNT,
    PROGRAM_REGISTERS_LINK,
    PROGRAM_NAMES_LINK,
    PROGRAM_WORDS,
};
enum {
    TECHNIQUE_TAG,
    TECHNIQUE_NAME_LINK = 2,
    TECHNIQUE_PASS_COUNT = 4,
    TECHNIQUE_PASSES_LINK,
    TECHNIQUE_VERSIONS,
    TECHNIQUE_WORDS,
};
enum {
    PASS_TAG,
    PASS_STATE_COUNT = 2,
    PASS_STATES_LINK,
    PASS_SAMPLER_COUNT,
    PASS_SAMPLERS_LINK,
    PASS_PIXEL_PROGRAM,
    PASS_VERTEX_PROGRAM,
    PASS_COORD_COUNT,
    PASS_COORDS_LINK,
    PASS_TRANSFORMS_LINK,
    PASS_FEATURES,
    PASS_FLAGS,
    PASS_WORDS,
};

// Reads words and names at byte offsets from the start of the chunk. Returns null if they exceed it.
class Dx9sReader {
public:
    explicit Dx9sReader(const std::vector<u32> & data) : m_words(data.data()), m_bytes(data.size() * 4) {}

    // Returns `count` words at an offset.
    const u32 * GetWords(i64 offset, u64 count) const {
        if (offset < 0 || offset % 4 || static_cast<u64>(offset) > m_bytes) return nullptr;
        if (count > (m_bytes - static_cast<u64>(offset)) / 4) return nullptr;
        return m_words + offset / 4;
    }
    // Returns the target offset of the link at linkOffset.
    i64 FollowLink(i64 linkOffset) const { return linkOffset + static_cast<i32>(m_words[linkOffset / 4]); }
    const u32 * GetLinkedWords(i64 linkOffset, u64 count) const {
        return GetWords(FollowLink(linkOffset), count);
    }
    const char * GetLinkedName(i64 linkOffset) const {
        const i64 offset = FollowLink(linkOffset);
        if (offset < 0 || static_cast<u64>(offset) >= m_bytes) return nullptr;
        const char * name = reinterpret_cast<const char *>(m_words) + offset;
        return memchr(name, 0, std::min<u64>(MAX_NAME_BYTES, m_bytes - static_cast<u64>(offset))) ? name
                                                                                                  : nullptr;
    }

private:
    const u32 * m_words;
    u64 m_bytes;
};

static bool ReadStateBlock(const Dx9sReader & reader, i64 linkOffset, u64 wordCount, EDxStateKind kind,
                           Dx9sBlock * block) {
    block->words = reader.GetLinkedWords(linkOffset, wordCount);
    block->count = static_cast<u32>(wordCount);
    return block->words && DxBlockIsValid(kind, block->count, block->words);
}

static bool ReadSampler(const Dx9sReader & reader, i64 offset, Dx9sFile * file) {
    const u32 * record = reader.GetWords(offset, SAMPLER_WORDS);
    if (!record || record[SAMPLER_VALUE_COUNT] >= SHADER_SAMPLER_STATE_COUNT) return false;
    Dx9sSampler sampler = {record[SAMPLER_LAYER], {}};
    static const u32 NO_STATES = 0;
    sampler.states = {&NO_STATES, 1};
    if (record[SAMPLER_VALUE_COUNT] &&
        !ReadStateBlock(reader, offset + 4 * SAMPLER_STATES_LINK, record[SAMPLER_VALUE_COUNT] + 1,
                        DX_STATE_SAMPLER, &sampler.states))
        return false;
    file->samplers.push_back(sampler);
    return true;
}

static bool ReadProgram(const Dx9sReader & reader, i64 offset, Dx9sFile * file) {
    const u32 * record = reader.GetWords(offset, PROGRAM_WORDS);
    if (!record || !record[PROGRAM_TOKEN_COUNT] || record[PROGRAM_CONSTANT_COUNT] > MAX_CONSTANTS)
        return false;
    DxProgramSource program;
    program.tokenCount = record[PROGRAM_TOKEN_COUNT];
    program.tokens = reader.GetLinkedWords(offset + 4 * PROGRAM_TOKENS_LINK, program.tokenCount);
    if (!program.tokens) return false;
    if (record[PROGRAM_CONSTANT_COUNT]) {
        program.registers =
            reader.GetLinkedWords(offset + 4 * PROGRAM_REGISTERS_LINK, record[PROGRAM_CONSTANT_COUNT]);
        if (!program.registers ||
            !reader.GetLinkedWords(offset + 4 * PROGRAM_NAMES_LINK, record[PROGRAM_CONSTANT_COUNT]))
            return false;
        const i64 nameLinks = reader.FollowLink(offset + 4 * PROGRAM_NAMES_LINK);
        for (u32 i = 0; i < record[PROGRAM_CONSTANT_COUNT]; i++) {
            const char * name = reader.GetLinkedName(nameLinks + i * 4);
            // The upper half is the number of registers.
            if (!name || !(program.registers[i] >> 16)) return false;
            program.names.push_back(name);
        }
    }
    file->programs.push_back(std::move(program));
    return true;
}

static bool SetPassPrograms(const Dx9sFile & file, const u32 * record, Dx9sPass * pass) {
    const usize programCount = file.programs.size();
    if (record[PASS_PIXEL_PROGRAM] >= programCount || !file.programs[record[PASS_PIXEL_PROGRAM]].IsPixel())
        return false;
    pass->pixelProgram = record[PASS_PIXEL_PROGRAM];
    pass->vertexProgram =
        record[PASS_VERTEX_PROGRAM] < programCount ? record[PASS_VERTEX_PROGRAM] : DX_NO_PROGRAM;
    return record[PASS_VERTEX_PROGRAM] >= programCount ||
           !file.programs[record[PASS_VERTEX_PROGRAM]].IsPixel();
}

static bool ReadPass(const Dx9sReader & reader, i64 offset, const Dx9sFile & file,
                     Dx9sTechnique * technique) {
    const u32 * record = reader.GetWords(offset, PASS_WORDS);
    if (!record || record[PASS_TAG] != YMAT_DATA_CHUNK_PASS) return false;
    Dx9sPass pass = {};
    if (record[PASS_STATE_COUNT] && !ReadStateBlock(reader, offset + 4 * PASS_STATES_LINK,
                                                    record[PASS_STATE_COUNT], DX_STATE_RENDER, &pass.states))
        return false;
    if (!SetPassPrograms(file, record, &pass)) return false;

    pass.samplerCount = record[PASS_SAMPLER_COUNT];
    pass.coordCount = record[PASS_COORD_COUNT];
    if (pass.samplerCount > SHADER_MAX_STAGES || pass.coordCount > SHADER_MAX_STAGES) return false;
    if (pass.samplerCount &&
        !(pass.samplers = reader.GetLinkedWords(offset + 4 * PASS_SAMPLERS_LINK, pass.samplerCount)))
        return false;
    for (u32 i = 0; i < pass.samplerCount; i++)
        if (pass.samplers[i] >= file.samplers.size()) return false;
    if (pass.coordCount) {
        pass.coords = reader.GetLinkedWords(offset + 4 * PASS_COORDS_LINK, pass.coordCount);
        pass.transforms = reader.GetLinkedWords(offset + 4 * PASS_TRANSFORMS_LINK, pass.coordCount);
        if (!pass.coords || !pass.transforms) return false;
        // Only generated vertex programs use the coordinate words.
        if (pass.vertexProgram == DX_NO_PROGRAM && !VsTexWordsAreValid(pass.coordCount, pass.coords))
            return false;
    }
    pass.features = record[PASS_FEATURES];
    pass.flags = record[PASS_FLAGS];
    technique->passes.push_back(pass);
    return true;
}

static bool ReadTechnique(const Dx9sReader & reader, i64 offset, Dx9sFile * file) {
    const u32 * record = reader.GetWords(offset, TECHNIQUE_WORDS);
    if (!record || record[TECHNIQUE_TAG] != YMAT_DATA_CHUNK_TECHNIQUE ||
        record[TECHNIQUE_PASS_COUNT] > SHADER_MAX_PASSES)
        return false;
    Dx9sTechnique technique;
    technique.name = reader.GetLinkedName(offset + 4 * TECHNIQUE_NAME_LINK);
    technique.pixelVersion = record[TECHNIQUE_VERSIONS] & 0xFFFF;
    technique.vertexVersion = record[TECHNIQUE_VERSIONS] >> 16;
    if (!technique.name ||
        !reader.GetLinkedWords(offset + 4 * TECHNIQUE_PASSES_LINK, record[TECHNIQUE_PASS_COUNT]))
        return false;
    const i64 tableOffset = reader.FollowLink(offset + 4 * TECHNIQUE_PASSES_LINK);
    for (u32 i = 0; i < record[TECHNIQUE_PASS_COUNT]; i++)
        if (!ReadPass(reader, reader.FollowLink(tableOffset + i * 4), *file, &technique)) return false;
    file->techniques.push_back(std::move(technique));
    return true;
}

using ReadProc = bool (*)(const Dx9sReader & reader, i64 offset, Dx9sFile * file);

// Reads a table. At countOffset is the count, followed by the link to the table.
static bool ReadTable(const Dx9sReader & reader, i64 countOffset, u32 maxCount, ReadProc readEntry,
                      Dx9sFile * file) {
    const u32 count = file->data[static_cast<usize>(countOffset / 4)];
    if (!count) return true;
    if (count > maxCount || !reader.GetLinkedWords(countOffset + 4, count)) return false;
    const i64 tableOffset = reader.FollowLink(countOffset + 4);
    for (u32 i = 0; i < count; i++)
        if (!readEntry(reader, reader.FollowLink(tableOffset + i * 4), file)) return false;
    return true;
}

bool Dx9sParse(const void * data, u32 bytes, Dx9sFile * file) {
    const u32 HEADER_BYTES = 4 * HEADER_WORDS;
    if (bytes < HEADER_BYTES) return false;
    // The chunk's header of 8 bytes is not included in its stored size.
    const u64 chunkBytes = u64{8} + MemLoad<u32>(static_cast<const u8 *>(data) + 4);
    if (chunkBytes < HEADER_BYTES || chunkBytes > bytes) return false;
    file->data.resize(chunkBytes / 4);
    MemCopy(file->data.data(), data, file->data.size() * 4);
    const Dx9sReader reader(file->data);
    return ReadTable(reader, 4 * HEADER_SAMPLER_COUNT, MAX_SAMPLERS, ReadSampler, file) &&
           ReadTable(reader, 4 * HEADER_PROGRAM_COUNT, MAX_PROGRAMS, ReadProgram, file) &&
           ReadTable(reader, 4 * HEADER_TECHNIQUE_COUNT, MAX_TECHNIQUES, ReadTechnique, file);
}
