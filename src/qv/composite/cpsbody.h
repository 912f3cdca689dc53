// cpsbody.h - what stands behind an HComposite: who it is, what lies in the equip slots, and what of that shows.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"
#include "base/rtl/list.h"
#include "qv/composite/cps.h"
#include "qv/const/constcomposite.h"
#include "qv/guild/gldcli.h"

struct CpsItem {
    u32 itemId = 0;       // of the item client; 0: put on without one
    u32 compositeId = 0;  // 0: it is a model by itself
    u32 modelFile = 0;
    u32 color = 0;
    u32 flags = 0;  // of the item: they say how its colour is packed
    u32 material = CPS_MATERIAL_DEFAULT;
};

class CComposite final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("cpst");

    CComposite(u32 appearance, const Coord3f & position);  // a person
    CComposite(u32 modelFile, u32 dyeTexture, f32 scale, const Coord3f & position);
    ~CComposite() override;

    HModel Model() const { return m_model; }
    bool IsPerson() const { return m_isPerson; }
    bool IsWoman() const;
    u32 Appearance() const { return m_appearance; }
    void SetAppearance(u32 appearance);
    u32 Agent() const { return m_agent; }
    void BindAgent(u32 agent) { m_agent = agent; }

    const CpsItem & Item(u32 slot) const { return m_items[slot]; }
    void SetItem(u32 slot, const CpsItem & item);
    void ClearItems();
    HModel Held(u32 slot) const { return m_held[slot].model; }
    void SetPartMask(u32 shown);
    void SetTabard(const GuildTabard * tabard, u32 teamColor);
    void ClearTabard();

    void Refresh();  // puts on what changed, and what has come since

    TLink waiting;  // for files

private:
    struct Piece {  // a file in its colour
        u32 file = 0;
        u32 color = 0;
        u32 flags = 0;
        bool operator==(const Piece &) const = default;
    };
    struct Thing {
        Piece piece;
        u32 key = 0;
        HModel model = nullptr;
    };

    Piece PieceOf(const CpsItem & item, u32 file);
    Piece FindClothes(CpsSlot slot, u32 index);
    Piece FindFace();
    Piece FindPart(CpsPart part);
    void Wear(CpsPart part, const Piece & piece);
    void Hold(u32 slot);

    bool m_isPerson;
    u32 m_agent = 0;
    u32 m_appearance = 0;
    u32 m_partMask = ~0u;
    bool m_hasCape = false;
    bool m_hasTabard = false;
    u32 m_teamColor = 0;
    GuildTabard m_tabard = {};
    CpsItem m_items[CPS_SLOTS];
    Piece m_worn[CPS_PARTS];
    Thing m_held[CPS_SLOTS];
    HModel m_model;
};

f32 CpsGetBodyScale(u32 appearance);

// Pictures that many wear alike. The last ones that were asked for are kept.
template <class Key, u32 KEPT>
class CpsShared {
public:
    HGrTexture Find(const Key & key) {  // a new handle, or null
        for (u32 i = 0; i < m_kept.Count(); ++i) {
            if (!(m_kept[i].key == key)) continue;
            const Kept found = m_kept[i];
            m_kept.Delete(i);
            m_kept.Add(found);
            return HandleDuplicate(found.texture);
        }
        return nullptr;
    }
    void Keep(const Key & key, HGrTexture texture) {  // the caller's handle stays his
        if (m_kept.Count() == KEPT) {
            HandleClose(m_kept[0].texture);
            m_kept.Delete(0);
        }
        m_kept.Add({key, HandleDuplicate(texture)});
    }
    void Release() {
        for (const Kept & kept : m_kept) HandleClose(kept.texture);
        m_kept.SetAlloc(0);
    }

private:
    struct Kept {
        Key key;
        HGrTexture texture;
    };
    TArray<Kept> m_kept;
};

HGrTexture CpsTabardTexture(const GuildTabard * tabard, u32 teamColor);  // a new handle
void CpsReleaseTabards();
void CpsReleaseDyed();
