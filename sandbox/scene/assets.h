// assets.h - what the scene takes out of the data archive, and who closes it.
//
// Files are named by their id. They load in the background: what is not there yet is not drawn.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/grtypes.h"
#include "sandbox/content/island/files.h"
#include <initializer_list>
#include <vector>

class Handles {  // keeps what it is given until it dies
public:
    Handles() = default;
    ~Handles();
    Handles(const Handles &) = delete;
    Handles & operator=(const Handles &) = delete;

    template <class H>
    H Keep(H handle) {
        m_handles.push_back(handle);
        return handle;
    }

private:
    std::vector<HandleRec *> m_handles;
};

bool        AssetsAreWhole();   // the archive holds every file, and each can be read
bool        AssetsAreLoaded();  // all that were asked for
bool        AssetIsLoaded(HGrTexture texture);
HGrTexture  AssetTexture(Handles * handles, IslandFile file);
HGrTexture  AssetCube(Handles * handles, IslandFile file);
HGrMaterial AssetMaterial(Handles * handles, IslandFile file, std::initializer_list<HGrTexture> textures);

// One texture over a colour: op is a GR_TEXOP_..., texFlags what it meets (GR_TEXFLAG_...).
HGrMaterial AssetLayer(Handles * handles, HGrTexture texture, u32 op, u32 texFlags, u32 materialFlags = 0,
                       u32 sortOrder = GR_SORT_DEFAULT);
