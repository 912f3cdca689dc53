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
#include "host/device.h"
#include <vector>

const u32 DX_NO_PROGRAM = 0xFFFFFFFF;

using DxConstantTable = TArray<DxConstantRegister>;

// A program as a material file holds it; the file's bytes have been checked.
struct DxProgramSource {
    const u32 * tokens = nullptr;
    u32         tokenCount = 0;
    const u32 * registers = nullptr;  // a word a constant: count in the high half, first in the low
    std::vector<const char *> names;  // a name a constant

    bool IsPixel() const { return tokens[0] >> 16 == 0xFFFF; }
};

struct DxVertexKey {
    u32 vertexProgram = DX_NO_PROGRAM;  // of a material; all else is 0 then
    u32 keyWord = 0;
    u32 format = 0;
    u32 texGenCount = 0;
    u32 texGen[SHADER_MAX_STAGES] = {};

    bool operator==(const DxVertexKey & other) const { return !memcmp(this, &other, sizeof(*this)); }
};

struct DxVertexShader {
    IDirect3DVertexShader9 * shader = nullptr;  // null: the device takes none for this key
    DxConstantTable          constants;
    bool                     done = false;
    DxVertexKey              key;
    THashLink                link;
    TLink                    programLink;  // in the list of its material program
};
u32 HashKey(const DxVertexKey & key);

struct DxPixelShader {
    IDirect3DPixelShader9 * shader = nullptr;  // null: the device refuses it
    DxConstantTable         constants;
    bool                    done = false;  // false: the device had no answer yet; ask again
};

struct DxProgram;
class DxShaderCache {
public:
    explicit DxShaderCache(IDirect3DDevice9 * device) : m_device(device) {}
    ~DxShaderCache();

    // A program's id; the same content gives the same one. Each call wants one release.
    u32                    AddProgram(const DxProgramSource & source);
    void                   ReleaseProgram(u32 id);
    const DxPixelShader *  GetPixelShader(u32 id);  // null for a wrong id
    bool                   ProgramWorks(u32 id);    // the device takes it
    const DxVertexShader * GetVertexShader(const DxVertexKey & key, u32 boneLimit);

private:
    DxProgram * Program(u32 id, bool pixel) const;
    DxProgram * FindProgram(const DxProgramSource & source, u32 hash) const;
    void        BuildGenerated(DxVertexShader * entry, u32 boneLimit);
    void        BuildFromProgram(DxVertexShader * entry);
    void        DestroyEntry(DxVertexShader * entry);
    void        DestroyProgram(DxProgram * program);

    IDirect3DDevice9 * m_device;
    TArray<u32>        m_tokens;  // of the program being generated
    THash<DxVertexShader, &DxVertexShader::link, &DxVertexShader::key> m_vertexShaders;
    TArray<DxProgram *>                                                m_shaderData;  // by id; null: free
    TArray<u32> m_freeIds;  // the last freed is used first
};
