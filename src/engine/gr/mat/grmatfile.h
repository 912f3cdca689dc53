// grmatfile.h - artists' material files.
//
// A file holds a header (how many textures, which sort group, what the shader does), the layers, and
// techniques compiled for the back end, which nobody here reads. Files come from outside: a damaged one
// gives a material that draws nothing, and a log line.
//
// One GrMaterialData stands for each file name, read in the background, and for each image given in memory.
// A file of the archive may not be downloaded yet; it is asked for until it is there.
#pragma once
#include "engine/gr/mat/grshader.h"

constexpr u32 GR_SHADER_LEVELS = 4;

struct GrMaterialHeader {
    u32 texArrayRange;  // coordinate sets used, below 9
    u32 textureCount;
    u32 texTransformRange;  // below 9
    u32 sortOrder;
    u32 shaderFlags;
    u32 cubeMask;  // textures that must be cubes
    u32 textureUse[GR_SHADER_LEVELS];
};

class GrMaterialData : public CHandleObject, public GrInterned {
public:
    explicit GrMaterialData(const char16_t * filename);
    GrMaterialData(const void * image, u32 bytes);
    ~GrMaterialData() override;

    u32 ContentHash() const { return GrContentHash().Add(m_image).value; }
    bool IsSame(const GrMaterialData & other) const { return GrIsSameArray(m_image, other.m_image); }

    void Load(bool wait);  // harmless when it is done
    bool IsPending() const { return pendingLink.IsLinked(); }
    bool FindChunk(u32 id, DdiChunk * chunk) const;  // fills data and bytes
    bool ReadHeader(GrMaterialHeader * header) const;

    char16_t * name = nullptr;  // owned; null: given in memory
    THashLink nameLink;
    TLink pendingLink;  // not read yet

private:
    void Accept(const void * image, u32 bytes);

    TArray<u8> m_image;
    struct HFileRec * m_file = nullptr;  // while it is read
};

GrRef<GrMaterialData> GrMaterialDataOfFile(const char16_t * filename);
GrRef<GrMaterialData> GrMaterialDataOfImage(const void * image, u32 bytes);

class GrFileShader : public GrMaterialShader, public GrInterned {
public:
    GrFileShader(GrMaterialData * data, u32 texTransformCount, const i32 * texTransform, u32 creationFlags);

    u32 ContentHash() const;
    bool IsSame(const GrFileShader & other) const;

    bool GetPassStages(u32 pass, u32 * stageCount, GrStageDef * out, bool * lastPass) const override;
    u32 GetTextureUseMask(u32 level) const override;
    bool IsBinary() const override { return true; }

    GrMaterialData & Data() const { return *m_data.Get(); }
    const TArray<i32> & TexTransforms() const { return m_texTransform; }
    const GrMaterialHeader * Resolve();  // null: the data is bad, or not there

private:
    GrRef<GrMaterialData> m_data;
    TArray<i32> m_texTransform;
    u32 m_creationFlags;
    GrMaterialHeader m_header = {};
    bool m_hasHeader = false;
};

GrRef<GrFileShader> GrShaderCreateFile(GrMaterialData * data, u32 texTransformCount, const i32 * texTransform,
                                       u32 flags);

void GrMaterialPollFiles();  // once a frame
bool DdiShaderGetChunk(u32 shader, u32 chunkId, DdiChunk * chunk);
