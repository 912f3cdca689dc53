// grmatfile.h - material files.
//
// A file contains a header (texture count, sort group, shader flags), the layers, and compiled techniques, which only
// the back end reads. Files are untrusted: a damaged one is logged, and nothing is drawn with its material.
//
// There is one GrMaterialData per file name, which is loaded in the background, and one per distinct content passed
// in memory. A file may still be missing from the archive. It is tried again each frame until it has been downloaded.
#pragma once
#include "engine/gr/mat/grshader.h"

constexpr u32 GR_SHADER_LEVELS = 4;

struct GrMaterialHeader {
    u32 texArrayRange;  // number of coordinate sets, up to 8
    u32 textureCount;
    u32 texTransformRange;  // number of texture transforms, up to 8
    u32 sortOrder;
    u32 shaderFlags;
    u32 cubeMask;                      // bit i: texture i must be a cube texture
    u32 textureUse[GR_SHADER_LEVELS];  // bit i: texture i is used at this shader level
};

class GrMaterialData : public CHandleObject, public GrInterned {
public:
    explicit GrMaterialData(const char16_t * filename);
    GrMaterialData(const void * image, u32 bytes);
    ~GrMaterialData() override;

    u32 CalcContentHash() const { return GrContentHash().Add(m_fileData).value; }
    bool IsSame(const GrMaterialData & other) const { return GrIsSameArray(m_fileData, other.m_fileData); }

    void Load(GrFileWait wait);  // no effect if already loaded
    bool IsPending() const { return pendingLink.IsLinked(); }
    bool FindChunk(u32 id, DdiChunk * chunk) const;  // fills data and bytes
    bool ReadHeader(GrMaterialHeader * header) const;

    char16_t * name = nullptr;  // owned; null: the data was passed in memory
    THashLink nameLink;
    TLink pendingLink;  // linked until the file is loaded

private:
    void StoreIfValid(const void * fileData, u32 bytes);

    TArray<u8> m_fileData;
    struct HFileRec * m_file = nullptr;  // only open while loading
};

GrRef<GrMaterialData> GrMaterialDataFromFile(const char16_t * filename);
GrRef<GrMaterialData> GrMaterialDataFromMemory(const void * image, u32 bytes);

class GrFileShader : public GrMaterialShader, public GrInterned {
public:
    GrFileShader(GrMaterialData * data, u32 texTransformCount, const i32 * texTransform, u32 creationFlags);

    u32 CalcContentHash() const;
    bool IsSame(const GrFileShader & other) const;

    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * stages, bool * isLastPass) const override;
    u32 GetTextureUseMask(u32 level) const override;
    bool IsBinary() const override { return true; }

    GrMaterialData & Data() const { return *m_data.Get(); }
    const TArray<i32> & TexTransforms() const { return m_texTransform; }
    const GrMaterialHeader * Resolve();  // null: the file is invalid or not loaded

private:
    GrRef<GrMaterialData> m_data;
    TArray<i32> m_texTransform;
    u32 m_creationFlags;
    GrMaterialHeader m_header = {};
    bool m_hasHeader = false;
};

GrRef<GrFileShader> GrShaderCreateFile(GrMaterialData * data, u32 texTransformCount, const i32 * texTransform,
                                       u32 flags);

void GrMaterialPollFiles();  // call once per frame
bool DdiShaderGetChunk(u32 shader, u32 chunkId, DdiChunk * chunk);
