// grtexsheet.h - one texture cut into many small ones.
//
// Each rectangle is a texture object of its own over the sheet's shared pixels; when it goes, its place
// is free again and joins the free places around it. Fonts keep their glyphs in sheets.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/tex/grtex2dint.h"

HGrTextureSheet GrTextureSheetCreate(Coord2u dims);                                   // to be drawn into
HGrTexture GrTextureSheetAlloc(HGrTextureSheet sheet, Coord2u dims, GrRectu * rect);  // null: no room
HGrTexture GrTextureSheetGetTexture(HGrTextureSheet sheet);                           // the whole of it
bool GrTextureSheetCanFit(HGrTextureSheet sheet, Coord2u dims);
bool GrTextureSheetIsFull(HGrTextureSheet sheet);

class GrRectangleSheet {  // cuts a rectangle into smaller ones, side to side
public:
    struct Node {
        Node * parent;
        Node * child[2];  // both or none
        bool isUsed;
        GrRectu rect;
    };

    explicit GrRectangleSheet(Coord2u dims);
    ~GrRectangleSheet();
    Node * Alloc(Coord2u dims);  // null: no room
    void Free(Node * node);
    bool CanFit(Coord2u dims);
    u32 FreeTexels() const { return m_freeTexels; }
    bool IsWhole() const { return !m_root->child[0] && !m_root->isUsed; }

private:
    Node * Find(Node * node, Coord2u dims);
    Node * MakeNode(Node * parent, const GrRectu & rect);
    void Split(Node * node, Coord2u dims);
    void Join(Node * node);  // free siblings become their parent

    MemPool m_nodes;
    Node * m_root;
    u32 m_freeTexels;
};

class GrTextureSheet final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grts");

    GrTextureSheet(Coord2u dims, GrFormat format, u32 flags);
    ~GrTextureSheet() override;

    GrTexture * Alloc(Coord2u dims, GrRectu * rect);  // with no reference yet; null: no room
    // A rectangle with these pixels: the top left dataDims of an image.
    GrTexture * AllocBits(Coord2u dataDims, const u8 * const * bits, GrFormat format, Coord2u dims,
                          u32 levels, GrRectu * rect);
    GrTexture * GetTexture();
    GrRectangleSheet & Places() { return m_places; }

private:
    struct Place {  // a rectangle that somebody holds; may live longer than the sheet
        GrTextureSheet * sheet;
        GrRectangleSheet::Node * node;
        TLink link;
    };
    static void Release(GrTexture * texture, uptr place);

    GrRectangleSheet m_places;
    Coord2u m_dims;
    GrFormat m_format;
    u32 m_flags;
    GrRef<GrTexture> m_texture;  // made on first use
    TList<Place, &Place::link> m_held;
};
