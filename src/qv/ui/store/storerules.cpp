#include "qv/ui/store/storerules.h"
#include <algorithm>
#include <bit>

enum ChapterBits : u32 {  // of StoreAccount::accessMask; the first three also of ConstStore::chapters
    CHAPTER_FIRST = 0x1,
    CHAPTER_SECOND = 0x2,
    CHAPTER_THIRD = 0x4,
    CHAPTERS = 0x7,
    ALLOWS_FIRST_SKILLS = 0x8,
    ALLOWS_SECOND_SKILLS = 0x10,
    ALLOWS_THIRD_SKILLS = 0x20,
    CHAPTER_BITS = 0x3F,
};
// Bits of StoreAccount::accessMask2. An account can buy the unique ones only once.
static constexpr u64 UNIQUE_EXTRAS = 0x3'0003'3F80, ALLOWS_EXPANSION_SKILLS = 0x1'0000'0000;
static constexpr u32 CHAPTER_GROUPS = STORE_GROUP_FIRST | STORE_GROUP_SECOND | STORE_GROUP_THIRD;

// --- packs

struct StorePack {
    StoreProduct pack;  // the products before it are its parts
    u32 partCount;
    u32 minMissingParts;  // with fewer, the parts are cheaper than the pack
    bool isInBundle;      // part of PRODUCT_FESTIVE_PACKS

    u32 FirstPart() const { return pack - partCount; }
    bool HasPart(u32 product) const { return FirstPart() <= product && product < pack; }
};
static constexpr StorePack PACKS[] = {
    {PRODUCT_MILLER_PACK, 2, 1, true},       {PRODUCT_HARVEST_PACK, 2, 1, true},
    {PRODUCT_MOTH_PACK, 2, 1, true},         {PRODUCT_TOLLKEEPER_PACK, 2, 2, false},
    {PRODUCT_DIVER_PACK, 2, 2, false},       {PRODUCT_FALCONER_PACK, 2, 2, false},
    {PRODUCT_BELLFOUNDER_PACK, 2, 2, false}, {PRODUCT_CLOAK_PACK, 3, 2, false},
};

static u32 CountOwned(const StoreAccount & account, u32 product) {
    const u32 feature = ConstStoreGet(product).feature;
    return feature ? account.featureCount(feature) : 0;
}

// Older packs contained the same skills in other combinations.
static bool OwnsSkillsFromOldPacks(const StoreAccount & account, u32 product) {
    const auto owns = [&](u32 other) { return CountOwned(account, other) != 0; };
    switch (product) {
    case PRODUCT_SHARED_SKILLS:
        return owns(PRODUCT_FIRST_SKILLS_OLD) || owns(PRODUCT_SECOND_SKILLS_OLD) ||
               owns(PRODUCT_THIRD_SKILLS_OLD);
    case PRODUCT_FIRST_SKILLS: return owns(PRODUCT_FIRST_SKILLS_OLD);
    case PRODUCT_SECOND_SKILLS: return owns(PRODUCT_SECOND_SKILLS_OLD);
    case PRODUCT_THIRD_SKILLS: return owns(PRODUCT_THIRD_SKILLS_OLD);
    case PRODUCT_ALL_SKILLS:
        for (u32 skillPack = PRODUCT_FIRST_SKILLS; skillPack <= PRODUCT_EXPANSION_SKILLS; ++skillPack)
            if (!owns(skillPack) && !OwnsSkillsFromOldPacks(account, skillPack)) return false;
        return true;
    default: return false;
    }
}

static u32 SubtractOrZero(u32 total, u32 subtracted) { return total > subtracted ? total - subtracted : 0; }

// --- rules for one product

namespace {

class ProductRules {
public:
    ProductRules(const StoreAccount & account, const StoreCart & cart, u32 product, u32 ignoredProduct)
        : m_account(account), m_cart(cart), m_product(product), m_ignoredProduct(ignoredProduct),
          m_productRow(ConstStoreGet(product)),
          m_ownedChapters(static_cast<u32>(account.accessMask()) & CHAPTER_BITS),
          m_ownedExtras(account.accessMask2()), m_countInCart(CountInCart(product)),
          m_ownedCount(GetOwnedCount(product)) {}

    u32 GetAddableUnits() const;
    StoreRefusal GetRefusal() const;

private:
    u32 CountInCart(u32 product) const { return product == m_ignoredProduct ? 0 : m_cart.GetCount(product); }
    bool IsInCart(u32 product) const { return CountInCart(product) != 0; }
    bool IsGroupInCart(u32 groups) const;
    u32 GetOwnedCount(u32 product) const { return CountOwned(m_account, product); }
    bool IsOwnedOrInCart(u32 product) const { return GetOwnedCount(product) || IsInCart(product); }
    bool HasAnyChapter() const { return m_ownedChapters || IsGroupInCart(STORE_GROUP_ANY); }
    bool UnlocksOwnedChapter() const;

    // How many more units can be added, for different kinds of products.
    u32 GetUniqueUnits() const { return m_ownedCount || m_countInCart ? 0 : 1; }
    u32 GetRemainingUnits() const { return SubtractOrZero(m_productRow.maxCount, m_countInCart); }
    u32 GetExpansionUnits() const;
    u32 GetTravellerGoodsUnits() const;
    u32 GetFeatureUnits() const;
    u32 GetCharacterSlotUnits() const;
    u32 GetSkillPackUnits(u32 ownershipBit, u32 group) const;
    u32 GetStoragePaneUnits() const;
    u32 GetPackUnits(const StorePack & pack) const;
    u32 GetPackPartUnits(const StorePack & pack) const;
    u32 GetBundleUnits() const;

    const StoreAccount & m_account;
    const StoreCart & m_cart;
    u32 m_product;
    u32 m_ignoredProduct;
    const ConstStore & m_productRow;
    u32 m_ownedChapters;
    u64 m_ownedExtras;
    u32 m_countInCart;
    u32 m_ownedCount;
};

}  // namespace

static u32 GetProductGroups(u32 product) {
    switch (StoreGetBaseProduct(product)) {
    case PRODUCT_TRAVELLER_EDITION: return STORE_GROUP_FIRST;
    case PRODUCT_SECOND_CHAPTER: return STORE_GROUP_SECOND;
    case PRODUCT_THIRD_CHAPTER: return STORE_GROUP_THIRD;
    case PRODUCT_EXPANSION: return STORE_GROUP_EXPANSION;
    case PRODUCT_FIRST_WITH_EXPANSION:
    case PRODUCT_FIRST_AND_EXPANSION: return STORE_GROUP_FIRST | STORE_GROUP_EXPANSION;
    case PRODUCT_SECOND_AND_EXPANSION: return STORE_GROUP_SECOND | STORE_GROUP_EXPANSION;
    case PRODUCT_THIRD_AND_EXPANSION: return STORE_GROUP_THIRD | STORE_GROUP_EXPANSION;
    case PRODUCT_ALL_CHAPTERS: return CHAPTER_GROUPS;
    case PRODUCT_ALL_AND_EXPANSION: return CHAPTER_GROUPS | STORE_GROUP_EXPANSION;
    default: return 0;
    }
}

bool ProductRules::IsGroupInCart(u32 groups) const {
    return std::ranges::any_of(m_cart.Entries(), [=, this](const StoreCart::Entry & entry) {
        return IsInCart(entry.product) && (GetProductGroups(entry.product) & groups);
    });
}

bool ProductRules::UnlocksOwnedChapter() const {
    return ((m_productRow.chapters & CHAPTER_FIRST) && IsGroupInCart(STORE_GROUP_FIRST)) ||
           ((m_productRow.chapters & CHAPTER_SECOND) && IsGroupInCart(STORE_GROUP_SECOND)) ||
           ((m_productRow.chapters & CHAPTER_THIRD) && IsGroupInCart(STORE_GROUP_THIRD)) ||
           (m_productRow.chapters & m_ownedChapters);
}

u32 ProductRules::GetAddableUnits() const {
    if (!m_productRow.isForSale) return 0;
    if (m_product == PRODUCT_ALL_CHAPTERS || m_product == PRODUCT_ALL_AND_EXPANSION)
        return std::popcount(m_ownedChapters & CHAPTERS) > 1 || IsGroupInCart(CHAPTER_GROUPS)
                   ? 0
                   : GetRemainingUnits();
    if (UnlocksOwnedChapter()) return 0;
    if (StoreGetBaseProduct(m_product) == PRODUCT_TRAVELLER_EDITION) return GetRemainingUnits();
    if (m_product == PRODUCT_STARTER)
        return m_ownedChapters && !IsGroupInCart(STORE_GROUP_ANY) && !m_ownedCount ? GetRemainingUnits() : 0;
    if (m_product >= PRODUCT_FIRST_AND_EXPANSION && m_product <= PRODUCT_THIRD_AND_EXPANSION)
        return IsInCart(PRODUCT_EXPANSION) || IsGroupInCart(GetProductGroups(m_product) & CHAPTER_GROUPS)
                   ? 0
                   : GetRemainingUnits();
    if (m_productRow.extras & m_ownedExtras & UNIQUE_EXTRAS) return 0;
    if (m_productRow.extras == STORE_EXPANSION && !GetExpansionUnits()) return 0;
    if (m_productRow.extras == STORE_TALES && !(m_ownedChapters & CHAPTERS) && !IsGroupInCart(CHAPTER_GROUPS))
        return 0;
    if (m_productRow.extras == STORE_TRAVELLER_GOODS) return GetTravellerGoodsUnits();
    return GetFeatureUnits();
}

u32 ProductRules::GetExpansionUnits() const {
    if (m_productRow.chapters) return !IsInCart(PRODUCT_EXPANSION) && !IsGroupInCart(STORE_GROUP_FIRST);
    for (const StoreProduct product :
         {PRODUCT_FIRST_WITH_EXPANSION, PRODUCT_FIRST_AND_EXPANSION, PRODUCT_SECOND_AND_EXPANSION,
          PRODUCT_THIRD_AND_EXPANSION, PRODUCT_ALL_AND_EXPANSION})
        if (IsInCart(product)) return 0;
    return (m_ownedChapters & CHAPTERS) || IsGroupInCart(CHAPTER_GROUPS);
}

u32 ProductRules::GetTravellerGoodsUnits() const {
    const bool isAllowed =
        m_productRow.chapters ? !IsInCart(PRODUCT_FIRST_WITH_EXPANSION) : m_ownedChapters & CHAPTER_FIRST;
    return isAllowed ? GetRemainingUnits() : 0;
}

u32 ProductRules::GetFeatureUnits() const {
    for (const StorePack & pack : PACKS) {
        if (m_product == pack.pack) return GetPackUnits(pack);
        if (pack.HasPart(m_product)) return GetPackPartUnits(pack);
    }
    switch (m_product) {
    case PRODUCT_CHARACTER_SLOT: return GetCharacterSlotUnits();
    case PRODUCT_FIRST_SKILLS_OLD:
    case PRODUCT_SECOND_SKILLS_OLD:
    case PRODUCT_THIRD_SKILLS_OLD: return GetUniqueUnits();
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_ALL_UPGRADES: return GetSkillPackUnits(0, STORE_GROUP_ANY);
    case PRODUCT_FIRST_SKILLS: return GetSkillPackUnits(ALLOWS_FIRST_SKILLS, STORE_GROUP_FIRST);
    case PRODUCT_SECOND_SKILLS: return GetSkillPackUnits(ALLOWS_SECOND_SKILLS, STORE_GROUP_SECOND);
    case PRODUCT_THIRD_SKILLS: return GetSkillPackUnits(ALLOWS_THIRD_SKILLS, STORE_GROUP_THIRD);
    case PRODUCT_EXPANSION_SKILLS: return GetSkillPackUnits(0, STORE_GROUP_EXPANSION);
    case PRODUCT_ALL_SKILLS: return OwnsSkillsFromOldPacks(m_account, m_product) ? 0 : GetUniqueUnits();
    case PRODUCT_NAME_CHANGE:
    case PRODUCT_MAKEOVER:
    case PRODUCT_NAME_CHANGE_AND_MAKEOVER:
    case PRODUCT_MERCENARY:
    case PRODUCT_FULL_MAKEOVER:
        return HasAnyChapter() && m_ownedCount + m_countInCart < m_productRow.maxCount
                   ? SubtractOrZero(m_productRow.maxCount, m_ownedCount)
                   : 0;
    case PRODUCT_STORAGE_PANE:
    case PRODUCT_THREE_STORAGE_PANES:
    case PRODUCT_ALL_STORAGE_PANES: return GetStoragePaneUnits();
    case PRODUCT_FESTIVE_PACKS: return GetBundleUnits();
    default: return GetRemainingUnits();
    }
}

// Each chapter after the first one includes two slots, which do not count towards the maxCount.
u32 ProductRules::GetCharacterSlotUnits() const {
    constexpr u32 SLOTS_PER_CHAPTER = 2;
    if (!HasAnyChapter()) return 0;
    const u32 ownedChapterCount = static_cast<u32>(std::popcount(m_ownedChapters & CHAPTERS)) +
                                  ((m_ownedExtras & STORE_EXPANSION) != 0);
    const u32 boughtSlots =
        SubtractOrZero(m_ownedCount, SLOTS_PER_CHAPTER * SubtractOrZero(ownedChapterCount, 1));
    return boughtSlots + m_countInCart < m_productRow.maxCount ? m_productRow.maxCount - boughtSlots : 0;
}

// A chapter's skills need the chapter, or the pack with all skills in the cart.
u32 ProductRules::GetSkillPackUnits(u32 ownershipBit, u32 group) const {
    if (OwnsSkillsFromOldPacks(m_account, m_product)) return 0;
    const bool ownsChapter = group == STORE_GROUP_ANY         ? m_ownedChapters != 0
                             : group == STORE_GROUP_EXPANSION ? (m_ownedExtras & ALLOWS_EXPANSION_SKILLS) != 0
                                                              : (m_ownedChapters & ownershipBit) != 0;
    return ownsChapter || IsGroupInCart(group) || IsInCart(PRODUCT_ALL_SKILLS) ? GetUniqueUnits() : 0;
}

u32 ProductRules::GetStoragePaneUnits() const {
    constexpr u32 PANES_PER_PACK = 3;
    if (!HasAnyChapter()) return 0;
    const u32 paneCount = GetOwnedCount(PRODUCT_STORAGE_PANE) + CountInCart(PRODUCT_STORAGE_PANE) +
                          PANES_PER_PACK * (GetOwnedCount(PRODUCT_THREE_STORAGE_PANES) +
                                            CountInCart(PRODUCT_THREE_STORAGE_PANES));
    const bool hasAllPanes = IsOwnedOrInCart(PRODUCT_ALL_STORAGE_PANES);
    if (m_product == PRODUCT_ALL_STORAGE_PANES) return paneCount || hasAllPanes ? 0 : 1;
    if (hasAllPanes) return 0;
    if (m_product == PRODUCT_STORAGE_PANE) return SubtractOrZero(m_productRow.maxCount, paneCount);
    return paneCount < PANES_PER_PACK ? 2 : paneCount < 2 * PANES_PER_PACK ? 1 : 0;
}

u32 ProductRules::GetPackPartUnits(const StorePack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && IsOwnedOrInCart(PRODUCT_FESTIVE_PACKS)) ||
        IsOwnedOrInCart(pack.pack))
        return 0;
    return GetUniqueUnits();
}

u32 ProductRules::GetPackUnits(const StorePack & pack) const {
    if (!HasAnyChapter() || (pack.isInBundle && IsOwnedOrInCart(PRODUCT_FESTIVE_PACKS))) return 0;
    u32 missingParts = 0;
    for (u32 part = pack.FirstPart(); part < pack.pack; ++part) missingParts += !IsOwnedOrInCart(part);
    return missingParts >= pack.minMissingParts ? GetUniqueUnits() : 0;
}

u32 ProductRules::GetBundleUnits() const {
    constexpr u32 MAX_OWNED_PARTS = 5;  // of six
    if (!HasAnyChapter()) return 0;
    u32 ownedParts = 0;
    for (const StorePack & pack : PACKS) {
        if (!pack.isInBundle) continue;
        if (IsInCart(pack.pack)) return 0;
        ownedParts += pack.partCount * (GetOwnedCount(pack.pack) != 0);
        for (u32 part = pack.FirstPart(); part < pack.pack; ++part) {
            if (IsInCart(part)) return 0;
            ownedParts += GetOwnedCount(part) != 0;
        }
    }
    return ownedParts <= MAX_OWNED_PARTS ? GetUniqueUnits() : 0;
}

StoreRefusal ProductRules::GetRefusal() const {
    const auto refuseUnless = [](bool isAllowed, StoreRefusal refusal) {
        return isAllowed ? STORE_NOT_AVAILABLE : refusal;
    };
    const auto refuseWithoutChapter = [&](bool isOwned, u32 group) {
        return refuseUnless(isOwned || IsGroupInCart(group) || IsInCart(PRODUCT_ALL_SKILLS),
                            STORE_NEEDS_ITS_CHAPTER);
    };
    switch (StoreGetBaseProduct(m_product)) {
    case PRODUCT_EXPANSION:
    case PRODUCT_TALES:
        return refuseUnless((m_ownedChapters & CHAPTERS) || IsGroupInCart(CHAPTER_GROUPS),
                            STORE_NEEDS_ANY_CHAPTER);
    case PRODUCT_STARTER:
        return refuseUnless((m_ownedChapters & CHAPTERS) || IsGroupInCart(STORE_GROUP_ANY),
                            STORE_NEEDS_ANY_CHAPTER);
    case PRODUCT_TRAVELLER_GOODS:
        return refuseUnless(m_ownedChapters & CHAPTER_FIRST, STORE_NEEDS_FIRST_CHAPTER);
    case PRODUCT_SHARED_SKILLS:
    case PRODUCT_ALL_UPGRADES: return refuseWithoutChapter(m_ownedChapters != 0, STORE_GROUP_ANY);
    case PRODUCT_FIRST_SKILLS:
        return refuseWithoutChapter(m_ownedChapters & ALLOWS_FIRST_SKILLS, STORE_GROUP_FIRST);
    case PRODUCT_SECOND_SKILLS:
        return refuseWithoutChapter(m_ownedChapters & ALLOWS_SECOND_SKILLS, STORE_GROUP_SECOND);
    case PRODUCT_THIRD_SKILLS:
        return refuseWithoutChapter(m_ownedChapters & ALLOWS_THIRD_SKILLS, STORE_GROUP_THIRD);
    case PRODUCT_EXPANSION_SKILLS:
        return refuseWithoutChapter((m_ownedExtras & ALLOWS_EXPANSION_SKILLS) != 0, STORE_GROUP_EXPANSION);
    case PRODUCT_CHARACTER_SLOT:
    case PRODUCT_NAME_CHANGE:
    case PRODUCT_MAKEOVER:
    case PRODUCT_NAME_CHANGE_AND_MAKEOVER:
    case PRODUCT_MERCENARY:
    case PRODUCT_FULL_MAKEOVER:
    case PRODUCT_STORAGE_PANE:
    case PRODUCT_FESTIVE_PACKS: return refuseUnless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER);
    default: break;
    }
    const bool isClothes = std::ranges::any_of(
        PACKS, [this](const StorePack & pack) { return m_product == pack.pack || pack.HasPart(m_product); });
    return isClothes ? refuseUnless(HasAnyChapter(), STORE_NEEDS_ANY_CHAPTER) : STORE_NOT_AVAILABLE;
}

u32 StoreRuleGetAddableUnits(const StoreAccount & account, const StoreCart & cart, u32 product,
                             u32 ignoredProduct) {
    return product < STORE_ENTRIES ? ProductRules(account, cart, product, ignoredProduct).GetAddableUnits()
                                   : 0;
}

StoreRefusal StoreRuleGetRefusal(const StoreAccount & account, const StoreCart & cart, u32 product) {
    constexpr u32 MAX_CART_UNITS = 128;
    u32 units = 0;
    for (const StoreCart::Entry & entry : cart.Entries()) units += entry.count;
    if (units >= MAX_CART_UNITS) return STORE_CART_FULL;
    if (product >= STORE_ENTRIES) return STORE_NOT_AVAILABLE;
    const ProductRules rules(account, cart, product, STORE_PRODUCT_NONE);
    return rules.GetAddableUnits() ? STORE_MAY_ADD : rules.GetRefusal();
}
