// grtexfile.h - loads textures from files, and the common base class of 2-D and cube data.
//
// Textures from the same file share their data. Files are read in the background and decoded in later frames, up to a
// limit per frame. Until then, a placeholder is drawn: transparent, or grey with GR_TEXTURE_OPAQUE. Files that are
// missing from the archive are tried again until they have been downloaded. Unusable files are logged, and also
// missing ones when nothing is being downloaded.
//
// Only for the rendering thread.
#pragma once
#include "base/archive/file.h"
#include "base/os/system/path.h"
#include "base/rtl/hash.h"
#include "engine/gr/img/grimage.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtexdecode.h"
#include <optional>

struct GrTextureFile;
class GrTextureLoader;

class GrStoredTexture : public GrTextureData {  // data with pixels in memory
public:
    // Both sides must be powers of two, and at least 4. Returns an error text or null.
    static const char16_t * FindDimsProblem(Coord2u dims);
    static bool CheckDims(Coord2u dims) { return !FindDimsProblem(dims); }

    void RemoveOwner(GrTexture * texture) override;
    void AddOwner(GrTexture * texture, GrTextureAccess access) override;
    u32 GetFlags() const override { return m_flags; }
    void MergeFlags(u32 flags);  // adds the flags of another texture from the same file
    bool IsRenderTarget() const { return m_flags & DDI_TEXTURE_RENDER_TARGET; }
    void ReleaseDeviceCopies();  // devices free their copies, and make new ones when needed

    // Takes over the image of the file. Returns an error text or null; frees an invalid image.
    virtual const char16_t * SetFileImage(const GrFileImage & image) = 0;
    virtual void SetPlaceholder() = 0;  // for unusable files
    const u8 * Placeholder() const;     // one DXT1 block

protected:
    friend class GrTextureLoader;
    explicit GrStoredTexture(u32 flags);
    ~GrStoredTexture() override;

    // requestedLevels only applies with GR_TEXTURE_FORCE_MIP_LEVELS. Missing levels are generated if the format
    // allows it.
    void SetDescription(GrFormat format, Coord2u dims, u32 sourceLevels, u32 requestedLevels);
    void FinishRead();  // waits for the file; afterwards, this object may have been destroyed

    Coord2u m_dims = {};
    u32 m_flags;
    GrFormat m_format = GR_FORMATS;
    u32 m_levels = 0;
    u32 m_ownerCount = 0;
    bool m_ready = false;                     // format and size are final, and pixels are loaded, if any
    bool m_areCopiesReleased = false;         // since the last GetDescription by a device
    bool m_hasContent = true;                 // false: the file is unusable, and the placeholder is drawn
    GrTexture * m_readOnlyTexture = nullptr;  // shared by all users that do not modify it
    GrTextureFile * m_file = nullptr;         // null: not from a file
};

struct GrTextureFileKey {
    char16_t name[MAX_PATH];
    bool hasMips;
};
u32 HashKey(const GrTextureFileKey & key);
bool HashKeyEqual(const GrTextureFileKey & a, const GrTextureFileKey & b);

struct GrTextureFile {
    GrTextureFileKey key;
    GrTextureLoader * loader;
    GrStoredTexture * data;
    HFile openFile = nullptr;  // null unless the file is being loaded
    u32 lastAttempt = 0;       // frame number
    u32 failedAttempts = 0;    // since the last download of any content
    GrFileDecodeTask * decodeTask = nullptr;
    THashLink hashLink;
    TLink pendingLink;  // linked until the file is loaded
};

class GrTextureLoader {  // one for 2-D textures, one for cube textures
public:
    GrTextureLoader(const char16_t * kind, GrFileDecodeProc decode) : m_kind(kind), m_decode(decode) {}
    ~GrTextureLoader();

    GrTextureFile * Find(const char16_t * name, u32 flags) const;
    void Add(GrStoredTexture * data, const char16_t * name, u32 flags);  // begins to load the file
    void Reload(GrTextureFile * file);
    void StopSharing(GrTextureFile * file);  // later requests for the file get new data
    void Destroy(GrTextureFile * file);
    void ProcessFrame();
    // Without waiting, a file that is still being read stays pending. Afterwards, `file` may have been destroyed, and
    // also its data, if only queued modifications had references to it.
    void Load(GrTextureFile * file, GrFileWait wait, u32 * decodedBytes = nullptr);

private:
    void ReportProblem(GrTextureFile * file, const char16_t * problem);
    void Reject(GrTextureFile * file, const char16_t * problem);
    void CountFailedAttempt(GrTextureFile * file);
    void StartDecoding();

    const char16_t * m_kind;  // for log messages
    GrFileDecodeProc m_decode;
    THash<GrTextureFile, &GrTextureFile::hashLink, &GrTextureFile::key> m_files;
    TList<GrTextureFile, &GrTextureFile::pendingLink> m_pending;
    u32 m_frame = 0;
    std::optional<bool> m_isDownloading;  // any content; empty: not queried in this frame yet
};

// Placeholder for textures without pixels.
constexpr Coord2u GR_PLACEHOLDER_DIMS = {4, 4};
constexpr u32 GR_PLACEHOLDER_LEVELS = 1;
constexpr GrFormat GR_PLACEHOLDER_FORMAT = GR_FORMAT_DXT1;
