/*
 * Keeps programs from material files as DxProgram records by id, and the vertex shaders of the
 * device in a hash table by key. AddProgram only copies the content. The device object is created
 * when GetPixelShader or GetVertexShader first needs it, and creation is repeated on later
 * requests until the device has given a definite answer. Material programs and generated ones
 * share the vertex table, so a program id is also part of a key, and the last ReleaseProgram
 * removes that entry before the id is given out again.
 */
#include "engine/gr/dx9/dx9cache.h"
#include "base/rtl/log.h"
#include "engine/gr/dx9/dx9const.h"
#include "engine/gr/dx9/dx9context.h"
#include "host/device/devicestate.h"
#include <string>

// Owns copies of everything in the source, because the device object is created later than
// AddProgram. For a vertex program `pixel` stays empty; its device object is in the vertex table.
struct DxProgram {
    u32 id;
    u32 refCount = 0;
    // Covers the tokens only, so programs that differ just in names or registers have the same
    // hash.
    u32 hash;
    bool isPixelShader;
    TArray<u32> tokens;
    TArray<u32> registers;
    std::string names;  // concatenated, each with its terminator
    DxPixelShader pixel;
};

// The terminators keep the borders between names: "ab", "c" and "a", "bc" give different strings,
// so comparing the strings compares the lists.
static std::string JoinConstantNames(const DxProgramSource & source) {
    std::string names;
    for (const char * name : source.names) names.append(name).push_back(0);
    return names;
}

// Files may refer to registers that do not exist. Up to four registers per constant are loaded, for a matrix; bones
// are clamped later.
static bool IsInRegisterRange(const DxProgram & program, const DxConstantRegister & constant) {
    if (program.isPixelShader) return constant.FirstRegister() < DEVICE_PIXEL_CONSTANTS;
    // A longer constant is tested as if it had four registers, so an array of 60 passes if its
    // first four fit.
    return constant.FirstRegister() + std::min(constant.RegisterCount(), 4u) <= DEVICE_VERTEX_CONSTANTS;
}

// All names except those of scene constants are material constants, and get their index from the core.
static void BuildConstantTable(const DxProgram & program, DxConstantTable * constants) {
    // Moves through the joined names in step with the registers: the name at `name` belongs to the
    // current entry.
    const char * name = program.names.c_str();
    constants->Clear();
    for (const u32 registers : program.registers) {  // count << 16 | first register
        u32 index = ShaderConstantIndex(name);
        // Material constants are numbered from DX_CONSTS upwards. With registers = 0x00040010, the
        // core is told 4 registers, and the constant starts at register 16.
        if (index == DX_CONSTS) index += g_ddi.materialConstantRegister(name, registers >> 16);
        if (IsInRegisterRange(program, {index, registers})) constants->Add({index, registers});
        // Also needed after a constant that was left out, or the following names would be paired
        // with the wrong registers.
        name += strlen(name) + 1;
    }
    std::sort(constants->begin(), constants->end(),
              [](const auto & a, const auto & b) { return a.index < b.index; });
}

//===== Table of vertex programs =====

void DxVertexShaderTable::Add(DxVertexShader * shader) {
    // At most a quarter of the slots is used: with 64 slots, the 17th shader doubles them to 128.
    // Find depends on free slots, since it stops only at one of them or at the key.
    if (m_count * 4 >= m_slots.Count()) Rebuild(m_slots.Count() * 2);
    m_count++;
    // Duplicates are not detected, so the caller must have searched for the key before.
    u32 i = HashKey(shader->key);
    while (m_slots[i & (m_slots.Count() - 1)].shader) i++;
    // The slot has a copy of the key, so the key of a shader must not change while it is in the
    // table.
    m_slots[i & (m_slots.Count() - 1)] = {shader->key, shader};
}

// Just emptying the slot would break searches: if two keys start at slot 5, the second is in slot
// 6, and a free slot 5 would end its search too early.
void DxVertexShaderTable::Remove(const DxVertexShader * shader) { Rebuild(m_slots.Count(), shader); }

void DxVertexShaderTable::Rebuild(u32 slotCount, const DxVertexShader * removedShader) {
    // Collected first, because the slots are cleared next. The shaders themselves are not deleted
    // here.
    const TArray<DxVertexShader *> shaders = GetAll();
    m_slots.Clear();
    m_slots.SetCountZero(slotCount);
    m_count = 0;
    for (DxVertexShader * shader : shaders)
        if (shader != removedShader) Add(shader);
}

TArray<DxVertexShader *> DxVertexShaderTable::GetAll() const {
    TArray<DxVertexShader *> shaders;
    for (const Slot & slot : m_slots)
        if (slot.shader) shaders.Add(slot.shader);
    return shaders;
}

//===== Destruction =====

DxShaderCache::~DxShaderCache() {
    // Must come before the loop below: DestroyProgram takes its vertex shader out of the table, so
    // each one is deleted once. Reference counts don't matter here.
    for (DxProgram * program : m_shaderData)
        if (program) DestroyProgram(program);
    for (const DxVertexShader * vertexShader : m_vertexShaders.GetAll()) delete vertexShader;
}

void DxShaderCache::DestroyProgram(DxProgram * program) {
    // The same key as in IsProgramSupported: everything but the id has its default value.
    if (const DxVertexShader * vertexShader = m_vertexShaders.Find({.vertexProgram = program->id})) {
        m_vertexShaders.Remove(vertexShader);
        delete vertexShader;
    }
    if (program->pixel.shader) program->pixel.shader->Release();
    delete program;
}

//===== Programs from material files =====

DxProgram * DxShaderCache::FindProgram(const DxProgramSource & source, u32 hash) const {
    const std::string names = JoinConstantNames(source);
    const u32 constantCount = static_cast<u32>(source.names.size());
    for (DxProgram * program : m_shaderData) {
        if (!program || program->hash != hash || program->names != names) continue;
        // The counts must be equal before memcmp, which would otherwise read past the end of the
        // shorter array.
        if (program->tokens.Count() != source.tokenCount || program->registers.Count() != constantCount)
            continue;
        if (!memcmp(program->tokens.Data(), source.tokens, source.tokenCount * usize{4}) &&
            (!constantCount ||
             !memcmp(program->registers.Data(), source.registers, constantCount * usize{4})))
            return program;
    }
    return nullptr;
}

u32 DxShaderCache::AddProgram(const DxProgramSource & source) {
    // Also protects IsPixel, which reads the first token.
    if (!VERIFY(source.tokenCount)) return DX_NO_PROGRAM;
    const u32 hash = HashBytes(source.tokens, source.tokenCount * usize{4});
    DxProgram * program = FindProgram(source, hash);
    if (!program) {
        program = new DxProgram;
        program->hash = hash;
        program->isPixelShader = source.IsPixel();
        program->tokens.AddArray(source.tokens, source.tokenCount);
        program->registers.AddArray(source.registers, static_cast<u32>(source.names.size()));
        program->names = JoinConstantNames(source);
        program->id = m_freeIds.IsEmpty() ? m_shaderData.Add(nullptr) : m_freeIds.Pop();
        m_shaderData[program->id] = program;
    }
    // A new program starts at 0, so this counts its first user as well.
    program->refCount++;
    return program->id;
}

DxProgram * DxShaderCache::GetProgram(u32 id, ProgramKind kind) const {
    if (!VERIFY(id < m_shaderData.Count())) return nullptr;
    DxProgram * program = m_shaderData[id];
    return VERIFY(program && program->isPixelShader == (kind == PIXEL_SHADER)) ? program : nullptr;
}

void DxShaderCache::ReleaseProgram(u32 id) {
    if (!VERIFY(id < m_shaderData.Count() && m_shaderData[id])) return;
    DxProgram * program = m_shaderData[id];
    if (--program->refCount) return;
    m_shaderData[id] = nullptr;
    // The id can now be given to another program, so nobody may use it after the last release.
    m_freeIds.Add(id);
    DestroyProgram(program);
}

// Other errors, such as a lost device, do not mean that the device rejects the program.
static bool IsDefiniteResult(HRESULT result) { return SUCCEEDED(result) || result == D3DERR_INVALIDCALL; }

// Invalid programs come from damaged files, so they are only logged.
static void ReportCreationResult(HRESULT result) {
    if (result == D3DERR_INVALIDCALL)
        LogMsg(LOG_ERROR, "The device rejects a material's shader program, result = 0x%x",
               static_cast<u32>(result));
    else
        DxCheck(result);
}

const DxPixelShader * DxShaderCache::GetPixelShader(u32 id) {
    DxProgram * program = GetProgram(id, PIXEL_SHADER);
    if (!program) return nullptr;
    DxPixelShader * pixel = &program->pixel;
    // A rejected program is resolved too, with a null shader, so it isn't sent to the device again
    // for each draw.
    if (pixel->isResolved) return pixel;
    const TArray<u32> & tokens = program->tokens;
    BuildConstantTable(*program, &pixel->constants);
    const HRESULT result = m_device->CreatePixelShader(tokens.Data(), tokens.Count(), &pixel->shader);
    ReportCreationResult(result);
    pixel->isResolved = IsDefiniteResult(result);
    return pixel;
}

bool DxShaderCache::IsProgramSupported(u32 id) {
    if (!VERIFY(id < m_shaderData.Count() && m_shaderData[id])) return false;
    if (m_shaderData[id]->isPixelShader) return GetPixelShader(id)->shader;
    constexpr u32 BONE_LIMIT = 0;  // only generated shaders have bones
    return GetVertexShader({.vertexProgram = id}, BONE_LIMIT)->shader;
}

//===== Vertex programs =====

u32 DxShaderCache::InternCoords(u32 count, const u32 * words) {
    // Entries are never removed, so an id stays valid as long as the cache. `count` must not
    // exceed SHADER_MAX_STAGES, the size of the array in DxCoords.
    for (u32 i = 0; i < m_coords.Count(); i++)
        if (m_coords[i].count == count && std::equal(words, words + count, m_coords[i].words)) return i;
    DxCoords newCoords = {count, {}};
    std::copy(words, words + count, newCoords.words);
    return m_coords.Add(newCoords);
}

// Creates a program, or tries again after an error such as a lost device.
const DxVertexShader * DxShaderCache::BuildVertexShader(const DxVertexKey & key, u32 boneLimit) {
    // An entry may exist from an attempt that failed; it is used again, so that no key is in the
    // table twice.
    DxVertexShader * vertexShader = m_vertexShaders.Find(key);
    if (!vertexShader) {
        vertexShader = new DxVertexShader;
        vertexShader->key = key;
        m_vertexShaders.Add(vertexShader);
    }
    if (key.vertexProgram == DX_NO_PROGRAM)
        GenerateVertexShader(vertexShader, boneLimit);
    else
        CreateProgramVertexShader(vertexShader);
    return vertexShader;
}

void DxShaderCache::CreateProgramVertexShader(DxVertexShader * vertexShader) {
    DxProgram * program = GetProgram(vertexShader->key.vertexProgram, VERTEX_SHADER);
    if (!program) return;
    const TArray<u32> & tokens = program->tokens;
    BuildConstantTable(*program, &vertexShader->constants);
    const HRESULT result = m_device->CreateVertexShader(tokens.Data(), tokens.Count(), &vertexShader->shader);
    ReportCreationResult(result);
    vertexShader->isResolved = IsDefiniteResult(result);
}

// Removes an omni light, else a directional light, else the haze. False: nothing left to remove.
static bool ReduceComplexity(u32 * keyWord) {
    // Example: 1 directional light, 1 omni light and haze become 1 + 0 with haze, then 0 + 0 with
    // haze, then no haze, then false. The features are never reduced.
    const u32 dirLightCount = VsKeyDirLights(*keyWord), omniLightCount = VsKeyOmniLights(*keyWord);
    if (!dirLightCount && !omniLightCount && VsKeyHaze(*keyWord) == VS_HAZE_NONE) return false;
    const u32 haze = dirLightCount || omniLightCount ? VsKeyHaze(*keyWord) : VS_HAZE_NONE;
    *keyWord = VsKeyWord(omniLightCount ? dirLightCount : dirLightCount - !!dirLightCount,
                         omniLightCount - !!omniLightCount, haze, VsKeyFeatures(*keyWord));
    return true;
}

// A reduced program is stored under the original key, so that the next search finds it directly.
void DxShaderCache::GenerateVertexShader(DxVertexShader * vertexShader, u32 boneLimit) {
    const DxVertexKey & key = vertexShader->key;
    const DxCoords & coords = m_coords[key.coords];
    u32 keyWord = key.keyWord;
    do {
        // Stays if VsGenerate fails, so a program that can't be generated is simplified like one
        // that the device rejects.
        HRESULT result = D3DERR_INVALIDCALL;
        if (VsGenerate(&m_tokens, &vertexShader->constants, keyWord, key.format, coords.count, coords.words,
                       boneLimit))
            result = m_device->CreateVertexShader(m_tokens.Data(), m_tokens.Count(), &vertexShader->shader);
        vertexShader->isResolved = IsDefiniteResult(result);
        // After an error such as a lost device, the program isn't simplified. The next request
        // starts again with the full key.
        if (SUCCEEDED(result) || !vertexShader->isResolved) return;
        LogMsg(LOG_ERROR, "Failed to create vertex shader, reducing complexity.\n");
    } while (ReduceComplexity(&keyWord));
}
