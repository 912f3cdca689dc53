// dx9cache.h - every vertex and pixel program that the device holds.
//
// Two kinds are asked for. Generated vertex programs are found by what a draw needs (VsGenerate's key);
// one that the device refuses is replaced by a simpler one, with fewer lights and at last without haze,
// under the same key. Programs from material files are added once for each distinct content, counted,
// and made on first use; materials name them by id.
//
// Beside each program stands the list of constants that it reads.
#pragma once
#include "base/rtl/hash.h"
#include "engine/gr/dx9/dx9shadergen.h"
#include "host/device/device.h"
#include <vector>

const u32 DX_NO_PROGRAM = 0xFFFFFFFF;

using DxConstantTable = TArray<DxConstantRegister>;

// A program as a material file holds it; the file's bytes have been checked.
struct DxProgramSource {
    const u32 * tokens = nullptr;
    u32 tokenCount = 0;
    const u32 * registers = nullptr;  // a word a constant: count in the high half, first in the low
    std::vector<const char *> names;  // a name a constant

    bool IsPixel() const { return tokens[0] >> 16 == 0xFFFF; }
};

// What a draw looks for. It is short, since every draw does: a pass adds its coordinate words once.
struct DxVertexKey {
    u32 vertexProgram = DX_NO_PROGRAM;  // of a material; all else is 0 then
    u32 coords = 0;                     // DxShaderCache::AddCoords
    u32 keyWord = 0;
    u32 format = 0;

    bool operator==(const DxVertexKey & other) const = default;
};
inline u32 HashKey(const DxVertexKey & key) {
    return HashU64((u64{key.vertexProgram ^ key.format} << 32 | key.keyWord) * 0x9E3779B97F4A7C15 +
                   key.coords);
}

struct DxVertexShader {
    IDirect3DVertexShader9 * shader = nullptr;  // null: the device takes none for this key
    DxConstantTable constants;
    bool done = false;
    DxVertexKey key;

    ~DxVertexShader() {
        if (shader) shader->Release();
    }
};

// Vertex programs by their keys. A key stands beside its program, and most places are free: one look
// does nearly always.
class DxVertexTable {
public:
    DxVertexTable() { m_places.SetCountZero(64); }
    DxVertexShader * Find(const DxVertexKey & key) const {  // null: there is none
        for (u32 i = HashKey(key);; i++) {
            const Place & place = m_places[i & (m_places.Count() - 1)];
            if (!place.shader || place.key == key) return place.shader;
        }
    }
    void Add(DxVertexShader * shader);
    void Remove(const DxVertexShader * shader);
    TArray<DxVertexShader *> All() const;

private:
    void Rebuild(u32 placeCount, const DxVertexShader * without);

    struct Place {
        DxVertexKey key;
        DxVertexShader * shader;
    };
    TArray<Place> m_places;  // a power of two
    u32 m_count = 0;
};

struct DxPixelShader {
    IDirect3DPixelShader9 * shader = nullptr;  // null: the device refuses it
    DxConstantTable constants;
    bool done = false;  // false: the device had no answer yet; ask again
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

    // A program's id; the same content gives the same one. Each call wants one release.
    u32 AddProgram(const DxProgramSource & source);
    void ReleaseProgram(u32 id);
    const DxPixelShader * GetPixelShader(u32 id);  // null for a wrong id
    bool ProgramWorks(u32 id);                     // the device takes it
    u32 AddCoords(u32 count, const u32 * words);   // equal words have one number
    const DxVertexShader * GetVertexShader(const DxVertexKey & key, u32 boneLimit) {
        const DxVertexShader * found = m_vertexShaders.Find(key);
        return found && found->done ? found : MakeVertexShader(key, boneLimit);
    }

private:
    const DxVertexShader * MakeVertexShader(const DxVertexKey & key, u32 boneLimit);

    DxProgram * Program(u32 id, bool pixel) const;
    DxProgram * FindProgram(const DxProgramSource & source, u32 hash) const;
    void BuildGenerated(DxVertexShader * entry, u32 boneLimit);
    void BuildFromProgram(DxVertexShader * entry);
    void DestroyProgram(DxProgram * program);

    IDirect3DDevice9 * m_device;
    TArray<u32> m_tokens;  // of the program being generated
    TArray<DxCoords> m_coords;
    DxVertexTable m_vertexShaders;
    TArray<DxProgram *> m_shaderData;  // by id; null: free
    TArray<u32> m_freeIds;             // the last freed is used first
};
