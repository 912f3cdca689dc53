// cpsbody.h - the object behind an HComposite: its appearance, its equip slots and its visible parts.
#pragma once
#include "base/rtl/array.h"
#include "base/rtl/handle.h"
#include "base/rtl/list.h"
#include "qv/composite/cps.h"
#include "qv/const/constcomposite.h"
#include "qv/guild/gldcli.h"

struct CpsItem {
    u32 itemId = 0;       // id of qv/item; 0: set by composite id
    u32 compositeId = 0;  // 0: the item has its own model
    u32 modelFile = 0;
    u32 color = 0;
    u32 flags = 0;  // of the item: they define how its colour is packed
    u32 material = CPS_MATERIAL_DEFAULT;
};

class CComposite final : public CHandleObject {
public:
    static constexpr u32 ACCESS_KEY = HandleKey("cpst");

    CComposite(u32 appearance, const Coord3f & position, CpsDetail detail = CPS_DETAIL_FULL);  // a person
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
    HModel SlotModel(u32 slot) const { return m_attached[slot].model; }
    void SetPartMask(u32 visibleParts);
    void SetTabard(const GuildTabard * tabard, u32 teamColor);
    void ClearTabard();

    void Refresh();  // updates all parts that have changed or whose files have arrived

    TLink waitingLink;  // for missing files

private:
    struct DyedFile {
        u32 file = 0;
        u32 color = 0;
        u32 flags = 0;
        bool operator==(const DyedFile &) const = default;
    };
    struct AttachedModel {
        DyedFile dyedFile;
        u32 attachKey = 0;
        HModel model = nullptr;
    };

    DyedFile FindOrRequestFile(const CpsItem & item, u32 file);
    DyedFile FindClothingFile(CpsSlot slot, u32 pieceIndex);
    DyedFile FindFaceFile();
    DyedFile FindPartFile(CpsPart part);
    void SetPart(CpsPart part, const DyedFile & dyedFile);
    void ApplyDye(HModel model, const DyedFile & dyedFile, u32 skin = MODEL_NO_SKIN) const;
    void UpdateAttachedModel(u32 slot);

    bool m_isPerson;
    CpsDetail m_detail = CPS_DETAIL_FULL;
    u32 m_agent = 0;
    u32 m_appearance = 0;
    u32 m_partMask = ~0u;
    bool m_hasCape = false;
    bool m_hasTabard = false;
    u32 m_teamColor = 0;
    GuildTabard m_tabard = {};
    CpsItem m_items[CPS_SLOTS];
    DyedFile m_parts[CPS_PARTS];
    AttachedModel m_attached[CPS_SLOTS];
    HModel m_model;
};

f32 CpsGetBodyScale(u32 appearance);

// Cache of textures that several characters share. Keeps the most recently used ones.
template <class Key, u32 CAPACITY>
class CpsTextureCache {
public:
    HGrTexture Find(const Key & key) {  // a new handle, or null
        for (u32 i = 0; i < m_entries.Count(); ++i) {
            if (!(m_entries[i].key == key)) continue;
            const Entry mostRecent = m_entries[i];
            m_entries.Delete(i);
            m_entries.Add(mostRecent);
            return HandleDuplicate(mostRecent.texture);
        }
        return nullptr;
    }
    void Add(const Key & key, HGrTexture texture) {  // duplicates the handle
        if (m_entries.Count() == CAPACITY) {
            HandleClose(m_entries[0].texture);
            m_entries.Delete(0);
        }
        m_entries.Add({key, HandleDuplicate(texture)});
    }
    void Release() {
        for (const Entry & entry : m_entries) HandleClose(entry.texture);
        m_entries.SetCapacity(0);
    }

private:
    struct Entry {
        Key key;
        HGrTexture texture;
    };
    TArray<Entry> m_entries;
};

HGrTexture CpsGetTabardTexture(const GuildTabard * tabard, u32 teamColor, CpsDetail detail);  // a new handle
void CpsReleaseTabards();
void CpsReleaseDyedTextures();
