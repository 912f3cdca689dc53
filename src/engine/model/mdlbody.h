// mdlbody.h - what an instance looks like: the renderer's models that draw it.
//
// It shows the meshes of its own file and of its skins, all on one skeleton. Up to six models of the renderer draw
// them: one while it is solid, two while it is solid and small in the picture, the second with all skins as one mesh,
// one while it is faded, one that lays light over it, and one for what streams out. Each is made when it is first
// wanted, and made anew when clothes or textures change; what the renderer may still be drawing is closed some frames
// later.
#pragma once
#include "engine/model/mdlemit.h"
#include "engine/model/mdljoin.h"
#include <array>
#include <memory>

struct MdlDress {  // a file that is worn
    explicit MdlDress(GrRef<ModelData> file) : data(std::move(file)) {}
    ~MdlDress();
    MdlDress(const MdlDress &) = delete;

    void SetTexture(u32 blit, HGrTexture texture);  // takes the handle

    GrRef<ModelData> data;
    bool isSeen = false;  // its file had come when the models were made
    TArray<u32> colors;
    HGrTexture textures[MODEL_BLITS] = {};  // in the place of the file's own
    TArray<HGrCloth> cloths;
};

class MdlBody {
public:
    static constexpr u32 OWN = 0;  // the dress of the instance's file; that of a skin stands behind it

    MdlBody() = default;
    ~MdlBody() noexcept { Forget(); }

    MdlDress * Dress(u32 index) { return m_dresses[index].get(); }
    void SetDress(u32 index, std::unique_ptr<MdlDress> dress);
    void SetTint(u32 color);      // over everything; white: none
    void SetPlain(bool isPlain);  // light and colours alone
    void SetRenderGroup(u32 group);
    void Forget();  // the models are made anew when they are drawn next

    struct Frame {
        const TArray<GrMatrix> * matrices;  // bones, the world, what turns to the eye
        const MdlPose * pose;
        f32 seconds;
        u32 alpha;
        u32 glow;  // a colour; 0: none
        Coord3f wind;
        bool isSolidOnly;
        u32 level;  // of detail; 0 is the finest
    };
    void Draw(const Frame & frame, MdlEmission * emission, TArray<HGrModel> * renderables);
    HGrModel Shown(u32 * submodels);  // what drew its meshes last; null before they ever were drawn
    void WaitForTextures() const;
    bool IsSettled() const;  // nothing moves but its bones, and all files have come

private:
    enum Look : u32 {
        SOLID,
        SMALL,
        JOINED,  // its place, as soon as there is a picture for the whole
        FADED,
        GLOW,
        DUST,
        LOOKS,
    };
    struct Drawn {
        HGrModel model = nullptr;
        TArray<u32> colors;  // of the submodels; without alpha: hidden
    };
    struct Part {
        HGrGeoset geosets[MDL_LOD_LEVELS];  // null: not seen from so far away
        u32 dress;
        u32 material;
        u32 mesh;   // of the dress, or MDL_NONE
        u32 cloth;  // of the dress, or MDL_NONE
        u32 color;
        bool isTinted;
    };
    struct Scroll {
        Coord2f rate;
        Coord2f at;
    };

    bool HasNewFiles() const;
    void CollectParts();
    void SortParts();
    bool CanJoin(const Part & part);
    void AddPart(u32 dress, u32 material, u32 mesh, u32 cloth);
    MdlSurface BuildSurface(const Part & part);
    HGrMaterial CreateMaterial(MdlSurface surface, MdlLook look);
    void SetLevel(u32 level);
    bool IsJoined();
    i32 ScrollTransform(const Coord2f & rate);
    Drawn & Need(Look look, const MdlEmission * emission);
    void Create(Look look, const MdlEmission * emission, Drawn * drawn);
    void SetColor(Drawn * drawn, u32 submodel, u32 color);
    void SetColors(Look look, Drawn * drawn, const Frame & frame);
    void MoveTextures(HGrModel model);
    void MoveCloths(const Frame & frame, HGrModel model, u32 first);

    std::array<std::unique_ptr<MdlDress>, 1 + MODEL_SKINS> m_dresses;
    std::array<Drawn, LOOKS> m_drawn;
    Look m_look = SOLID;  // in which its meshes were drawn last
    TArray<Part> m_parts;
    u32 m_firstJoined = 0;  // it and those behind it can be one mesh
    MdlJoined m_joined;
    u32 m_level = 0;           // of detail, when it was small last
    TArray<Scroll> m_scrolls;  // one a texture transform
    u32 m_tint = 0xFFFFFFFF;
    u32 m_renderGroup = 0;
    bool m_isPlain = false;
};

// Closes a handle when nothing that was drawn so far needs it any more.
void ModelRetire(HandleRec * handle);
void ModelRetireTick();
void ModelRetireAll();
