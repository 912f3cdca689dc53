// dx9cache.h - cache of all vertex and pixel programs of a device.
//
// Generated vertex programs are found by the requirements of a draw (the key word of VsGenerate). If the device
// rejects one, a simpler program is stored under the same key, with fewer lights and finally without haze. Programs
// from material files are stored once per distinct content, with a reference count, and created on first use.
// Materials refer to them by id.
//
// Each program has a list of the constants that it reads.
#pragma once
#include "base/rtl/hash.h"
#include "engine/gr/dx9/dx9shadergen.h"
#include "host/device/device.h"
#include <vector>

const u32 DX_NO_PROGRAM = 0xFFFFFFFF;

using DxConstantTable = TArray<DxConstantRegister>;

// A program from a validated material file.
struct DxProgramSource {
    const u32 * tokens = nullptr;
    u32 tokenCount = 0;
    const u32 * registers = nullptr;  // per constant: register count << 16 | first register
    std::vector<const char *> names;  // per constant

    bool IsPixel() const { return tokens[0] >> 16 == 0xFFFF; }
};

// Key of a vertex program. It is compared for each draw, so it only has the id of the coordinate words.
struct DxVertexKey {
    u32 vertexProgram = DX_NO_PROGRAM;  // program from a material file; the other members are 0 then
    u32 coords = 0;                     // from DxShaderCache::InternCoords
    u32 keyWord = 0;
    u32 format = 0;

    bool operator==(const DxVertexKey & other) const = default;
};
inline u32 HashKey(const DxVertexKey & key) {
    constexpr u64 HASH_FACTOR = 0x9E3779B97F4A7C15;
    return HashU64((u64{key.vertexProgram ^ key.format} << 32 | key.keyWord) * HASH_FACTOR + key.coords);
}

struct DxVertexShader {
    IDirect3DVertexShader9 * shader = nullptr;  // null: the device rejects all programs for this key
    DxConstantTable constants;
    bool isResolved = false;  // false: creation failed for another reason, try again
    DxVertexKey key;

    ~DxVertexShader() {
        if (shader) shader->Release();
    }
};

// Hash table of vertex programs. Keys are stored in the table, and most slots are free, so a search rarely needs more
// than one comparison.
class DxVertexShaderTable {
public:
    DxVertexShaderTable() { m_slots.SetCountZero(64); }
    DxVertexShader * Find(const DxVertexKey & key) const {  // null: not found
        for (u32 i = HashKey(key);; i++) {
            const Slot & slot = m_slots[i & (m_slots.Count() - 1)];
            if (!slot.shader || slot.key == key) return slot.shader;
        }
    }
    void Add(DxVertexShader * shader);
    void Remove(const DxVertexShader * shader);
    TArray<DxVertexShader *> GetAll() const;

private:
    void Rebuild(u32 slotCount, const DxVertexShader * removedShader = nullptr);

    struct Slot {
        DxVertexKey key;
        DxVertexShader * shader;
    };
    TArray<Slot> m_slots;  // the count is a power of two
    u32 m_count = 0;
};

struct DxPixelShader {
    IDirect3DPixelShader9 * shader = nullptr;  // null: the device rejects it
    DxConstantTable constants;
    bool isResolved = false;  // see DxVertexShader
};

struct DxCoords {
    u32 count;
    u32 words[SHADER_MAX_STAGES];  // EVsTexWord
};

struct DxProgram;
class DxShaderCache {
public:
    explicit DxShaderCache(IDirect3DDevice9 * device) : m_device(device) {}
    ~DxShaderCache();

    // Returns the id of a program; equal content has the same id. Each call needs a ReleaseProgram.
    u32 AddProgram(const DxProgramSource & source);
    void ReleaseProgram(u32 id);
    const DxPixelShader * GetPixelShader(u32 id);  // null: invalid id
    bool IsProgramSupported(u32 id);
    u32 InternCoords(u32 count, const u32 * words);  // equal coordinate words have the same id
    const DxVertexShader * GetVertexShader(const DxVertexKey & key, u32 boneLimit) {
        const DxVertexShader * found = m_vertexShaders.Find(key);
        return found && found->isResolved ? found : BuildVertexShader(key, boneLimit);
    }

private:
    const DxVertexShader * BuildVertexShader(const DxVertexKey & key, u32 boneLimit);

    enum ProgramKind : bool {
        VERTEX_SHADER,
        PIXEL_SHADER,
    };
    DxProgram * GetProgram(u32 id, ProgramKind kind) const;
    DxProgram * FindProgram(const DxProgramSource & source, u32 hash) const;
    void GenerateVertexShader(DxVertexShader * vertexShader, u32 boneLimit);
    void CreateProgramVertexShader(DxVertexShader * vertexShader);
    void DestroyProgram(DxProgram * program);

    IDirect3DDevice9 * m_device;
    TArray<u32> m_tokens;  // buffer for the program being generated
    TArray<DxCoords> m_coords;
    DxVertexShaderTable m_vertexShaders;
    TArray<DxProgram *> m_shaderData;  // by id; null: free
    TArray<u32> m_freeIds;
};
