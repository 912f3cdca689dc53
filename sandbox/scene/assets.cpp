/*
 * Asks for textures and materials by archive id and lets the caller's Handles own what comes back.
 * A texture from the archive is also noted in s_loading, which AssetsAreLoaded thins out until
 * nothing is waited for. That list does not own its textures, so it is emptied before their owner
 * closes them. AssetsAreWhole stands apart: it opens one file after another and creates nothing.
 */
#include "sandbox/scene/assets.h"
#include "base/archive/file.h"
#include "engine/gr/mat/grmat.h"
#include "engine/gr/tex/grtex.h"
#include "engine/gr/tex/grtex2d.h"
#include "engine/gr/tex/grtexcube.h"

static std::vector<HGrTexture> s_loading;

static bool IsReadable(u32 fileId) {
    const HFile file = FileOpenId(fileId, FILE_OPEN_READ);
    if (!file) return false;
    u32                bytes;
    const void * const data = FileLock(file, &bytes);
    FileUnlock(file, data);
    HandleClose(file);
    // A file that opens but holds nothing counts as unreadable, too.
    return bytes != 0;
}

bool AssetsAreWhole() {
    // Both ends belong to a range, so a single file is written twice, and the ids within a range
    // have to follow each other.
    static constexpr struct {
        u32 first, last;
    } FILES[] = {{FILE_GRASS, FILE_POINTER},
                 {FILE_TERRAIN_MATERIAL, FILE_CRYSTAL_MATERIAL},
                 {FILE_TITLE_GLYPHS, FILE_TITLE_GLYPHS}};
    for (const auto & range : FILES)
        for (u32 file = range.first; file <= range.last; ++file)
            if (!IsReadable(file)) return false;
    return true;
}

bool AssetIsLoaded(HGrTexture texture) { return GrTextureOfHandle(texture)->Data()->IsReady(); }

bool AssetsAreLoaded() {
    // A texture that is ready leaves the list and is not asked again; with nothing asked for, the
    // answer is true at once.
    std::erase_if(s_loading, AssetIsLoaded);
    return s_loading.empty();
}

Handles::~Handles() {
    s_loading.clear();
    for (HandleRec * handle : m_handles) HandleCloseSafe(handle);
}

HGrTexture AssetTexture(Handles * handles, IslandFile file) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(file, path);
    s_loading.push_back(handles->Keep(GrTextureCreateFromFile(path, 0)));
    return s_loading.back();
}

HGrTexture AssetCube(Handles * handles, IslandFile file) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(file, path);
    s_loading.push_back(handles->Keep(GrTextureCubeCreateFromFile(path, 0)));
    return s_loading.back();
}

HGrMaterial AssetMaterial(Handles * handles, IslandFile file, std::initializer_list<HGrTexture> textures) {
    char16_t path[FILE_ID_MAX_PATH];
    FileIdToPath(file, path);
    return handles->Keep(
        GrMaterialCreateFromFile(path, static_cast<u32>(textures.size()), textures.begin(), 0, nullptr, 0));
}

HGrMaterial AssetLayer(Handles * handles, HGrTexture texture, u32 op, u32 texFlags, u32 materialFlags,
                       u32 sortOrder) {
    return handles->Keep(
        GrMaterialCreate(1, &texture, &op, &texFlags, nullptr, nullptr, materialFlags, sortOrder));
}
