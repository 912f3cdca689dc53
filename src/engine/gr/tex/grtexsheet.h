// grtexsheet.h - texture sheets: atlases that contain many small textures.
//
// Each rectangle has its own texture object, which shares the sheet's pixels. Destroying the object frees the
// rectangle, which is merged with free neighbours. Fonts store their glyphs in sheets.
#pragma once
#include "engine/gr/grhandle.h"
#include "engine/gr/tex/grtex2dint.h"

HGrTextureSheet GrTextureSheetCreate(Coord2u dims);                                   // as a render target
HGrTexture GrTextureSheetAlloc(HGrTextureSheet sheet, Coord2u dims, GrRectu * rect);  // null: no space
HGrTexture GrTextureSheetGetTexture(HGrTextureSheet sheet);                           // the complete sheet
bool GrTextureSheetCanFit(HGrTextureSheet sheet, Coord2u dims);
bool GrTextureSheetIsFull(HGrTextureSheet sheet);

class GrRectangleSheet {  // allocates rectangles within a larger one, by a binary tree
public:
    struct Node {
        Node * parent;
        Node * child[2];  // both or none
        bool isUsed;
        GrRectu rect;
    };

    explicit GrRectangleSheet(Coord2u dims);
    ~GrRectangleSheet();
    Node * Alloc(Coord2u dims);  // null: no space
    void Free(Node * node);
    bool CanFit(Coord2u dims);
    u32 FreeTexels() const { return m_freeTexels; }
    bool IsEmpty() const { return !m_root->child[0] && !m_root->isUsed; }

private:
    Node * FindFreeNode(Node * node, Coord2u dims);
    Node * MakeNode(Node * parent, const GrRectu & rect);
    void Split(Node * node, Coord2u dims);
    void MergeFreeNodes(Node * node);  // merges free siblings into their parent, up the tree

    MemPool m_nodes;
    Node * m_root;
    u32 m_freeTexels;
};

class GrTextureSheet final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("grts");

    GrTextureSheet(Coord2u dims, GrFormat format, u32 flags);
    ~GrTextureSheet() override;

    GrTexture * Alloc(Coord2u dims, GrRectu * rect);  // reference count 0; null: no space
    // Allocates a rectangle of regionDims, and copies the top left corner of an image into it.
    GrTexture * AllocBits(Coord2u regionDims, const u8 * const * bits, GrFormat format, Coord2u imageDims,
                          u32 levels, GrRectu * rect);
    GrTexture * GetTexture();
    GrRectangleSheet & Allocator() { return m_allocator; }

private:
    struct Allocation {  // an allocated rectangle; may outlive the sheet
        GrTextureSheet * sheet;
        GrRectangleSheet::Node * node;
        TLink link;
    };
    static void Release(GrTexture * texture, uptr allocation);

    GrRectangleSheet m_allocator;
    Coord2u m_dims;
    GrFormat m_format;
    u32 m_flags;
    GrRef<GrTexture> m_texture;  // created on first use
    TList<Allocation, &Allocation::link> m_allocations;
};
