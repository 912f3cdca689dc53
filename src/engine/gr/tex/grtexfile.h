// grtexfile.h - textures that come from files, and what 2-D and cube data have in common.
//
// Whoever asks for a file that is known already shares its data. A file is read in the background and
// decoded in a later frame, a limited amount a frame; until then the texture is transparent, or grey if it is solid. A name that
// stands for a file of the archive may not be there yet: it is tried again until it was downloaded. The log
// names what cannot be shown, and what is not there when nothing is being downloaded.
//
// One thread, the one that builds frames.
#pragma once
#include "base/archive/file.h"
#include "base/os/system/path.h"
#include "base/rtl/hash.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtexdecode.h"
#include <optional>

struct GrTextureFile;
class GrTextureFiles;

class GrStoredTexture : public GrTextureData {  // texture data with pixels in memory
public:
    // Both sides are powers of two, at least 4; else what is wrong with them.
    static const char16_t * FindDimsProblem(Coord2u dims);
    static bool CheckDims(Coord2u dims) { return !FindDimsProblem(dims); }

    void RemoveOwner(GrTexture * texture) override;
    void AddOwner(GrTexture * texture, bool readOnly) override;
    u32 GetFlags() const override { return m_flags; }
    void MergeFlags(u32 flags);  // another user of the same file
    bool IsRenderTarget() const { return m_flags & DDI_TEXTURE_RENDER_TARGET; }
    void MarkStale();  // devices drop their copy and ask again

    // What the file holds. Gives what is wrong with it, and then frees it, or null.
    virtual const char16_t * TakeFile(const GrFilePicture & picture) = 0;
    virtual void TakePlaceholder() = 0;  // the file cannot be shown
    const u8 * Placeholder() const;      // what is shown without pixels

protected:
    friend class GrTextureFiles;
    explicit GrStoredTexture(u32 flags);
    ~GrStoredTexture() override;

    // A wanted number of levels holds only with FORCE_MIP_LEVELS; what is not given is generated if it can be.
    void Describe(GrFormat format, Coord2u dims, u32 levelsGiven, u32 levelsWanted);
    void FinishRead();  // waits for a read in progress; then the last who held this may be gone

    Coord2u m_dims = {};
    u32 m_flags;
    GrFormat m_format = GR_FORMATS;
    u32 m_levels = 0;
    u32 m_ownerCount = 0;
    bool m_ready = false;                     // pixels, or the description of a texture without, are final
    bool m_stale = false;                     // devices were told to drop it and have not asked since
    bool m_hasContent = true;                 // false: a placeholder, which nothing modifies
    GrTexture * m_readOnlyTexture = nullptr;  // shared by all who only read
    GrTextureFile * m_file = nullptr;         // where the pixels come from
};

struct GrTextureFileKey {
    char16_t name[MAX_PATH];
    bool withMips;
};
u32 HashKey(const GrTextureFileKey & key);
bool HashKeyEqual(const GrTextureFileKey & a, const GrTextureFileKey & b);

struct GrTextureFile {
    GrTextureFileKey key;
    GrTextureFiles * files;
    GrStoredTexture * data;
    HFile file = nullptr;  // while it is being read
    u32 lastAttempt = 0;   // frame
    u32 vainAttempts = 0;  // since something was last on its way
    GrFileDecoding * decoding = nullptr;
    THashLink hash;
    TLink pending;  // not loaded yet
};

class GrTextureFiles {  // one for each kind of texture
public:
    GrTextureFiles(const char16_t * kind, GrFileDecodeProc decode) : m_kind(kind), m_decode(decode) {}
    ~GrTextureFiles();

    GrTextureFile * Find(const char16_t * name, u32 flags) const;
    void Add(GrStoredTexture * data, const char16_t * name, u32 flags);  // and tries to load it
    void LoadAgain(GrTextureFile * file);
    void Forget(GrTextureFile * file);  // nobody shares its data from now on
    void Destroy(GrTextureFile * file);
    void ProcessFrame();
    // Without waiting, a file that is still being read stays pending. Afterwards the entry may be gone, and
    // its data too, if only changes in line held it.
    void Load(GrTextureFile * file, bool wait, u32 * decodedBytes = nullptr);

private:
    void Report(GrTextureFile * file, const char16_t * problem);
    void Refuse(GrTextureFile * file, const char16_t * problem);
    void Await(GrTextureFile * file);
    void DecodeAhead();

    const char16_t * m_kind;  // how log lines begin
    GrFileDecodeProc m_decode;
    THash<GrTextureFile, &GrTextureFile::hash, &GrTextureFile::key> m_files;
    TList<GrTextureFile, &GrTextureFile::pending> m_pending;
    u32 m_frame = 0;
    std::optional<bool> m_isDownloading;  // anything, in this frame; none: nobody has asked yet
};

// What is shown in the place of an image: 4 x 4 pixels in DXT1.
constexpr Coord2u GR_PLACEHOLDER_DIMS = {4, 4};
constexpr GrFormat GR_PLACEHOLDER_FORMAT = GR_FORMAT_DXT1;
