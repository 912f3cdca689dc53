// acctclitemplate.h - templates: skill bars and equipment that the player has saved as files, and can share as codes.
//
// A template is a text file with one code, in or below the folder of its type. Its name is the file name without
// ".txt". Paths of folders are relative to the type's folder, with a backslash at both ends; the type's folder itself
// is "\". Each template and folder has an id, which is not reused while the program runs.
//
// A code consists of letters, digits, '-' and '_', with six bits each. It begins with the version and the type;
// acctclitemplate.cpp defines the other fields. Codes come from other players, so values out of range make a code
// invalid.
#pragma once
#include "qv/state/topictypes.h"
#include <string>

enum TemplateType : u32 {
    TEMPLATE_SKILLS,
    TEMPLATE_EQUIPMENT,
    TEMPLATE_NONE,
};

constexpr u32 TEMPLATE_ATTRIBS = 12;
constexpr u32 TEMPLATE_SKILL_SLOTS = 8;
struct TemplateAttrib {
    u32 attribute;
    u32 points;
    bool operator==(const TemplateAttrib &) const = default;
};
struct TemplateSkills {
    u32 primary = 0;  // professions
    u32 secondary = 0;
    u32 attribCount = 0;
    TemplateAttrib attribs[TEMPLATE_ATTRIBS] = {};
    u32 skills[TEMPLATE_SKILL_SLOTS] = {};  // 0: empty
    bool operator==(const TemplateSkills &) const = default;
};

constexpr u32 TEMPLATE_PIECES = 7;
constexpr u32 TEMPLATE_UNLOCKS = 3;
struct TemplatePiece {
    u32 slot = 0;     // equipment slot
    u32 pvpItem = 0;  // 0: the item that is already equipped, with other upgrades
    u32 unlockCount = 0;
    u32 unlocks[TEMPLATE_UNLOCKS] = {};
    u32 dye = 0;
    bool operator==(const TemplatePiece &) const = default;
};
struct TemplateEquipment {
    u32 count = 0;
    TemplatePiece pieces[TEMPLATE_PIECES] = {};
    bool operator==(const TemplateEquipment &) const = default;
};

struct TemplateBuild {  // contains one of both, depending on the type
    TemplateType type = TEMPLATE_NONE;
    TemplateSkills skills;
    TemplateEquipment equipment;
    bool operator==(const TemplateBuild &) const = default;
};

// --- codes ---

TemplateType AcctCliTemplateCodeGetType(const char16_t * code);  // TEMPLATE_NONE: invalid code
bool AcctCliTemplateDecode(const char16_t * code, TemplateBuild * build);
std::u16string AcctCliTemplateEncode(const TemplateBuild & build);

// True if an attribute or skill belongs to the secondary profession.
bool AcctCliTemplateUsesSecondary(const TemplateSkills & skills);

// --- files ---

enum TemplateResult : u32 {
    TEMPLATE_BAD_CODE,
    TEMPLATE_BAD_NAME,  // contains no characters that are allowed in file names
    TEMPLATE_BAD_FILE,  // the file cannot be read, written or deleted
    TEMPLATE_DONE,
    TEMPLATE_EXISTS,  // another template has this name
};

// Reads the folder, unless it was already read since AcctCliTemplateInvalidate. Sends TemplateRemoved, TemplateChanged and
// TemplatesReady.
void AcctCliTemplateLoad(TemplateType type);
// The next AcctCliTemplateLoad reads the folder again; until then, the known templates stay.
void AcctCliTemplateInvalidate(TemplateType type);
bool AcctCliTemplateIsReady(TemplateType type);

std::u16string AcctCliTemplateGetRoot(TemplateType type);  // the folder of this type

// List the direct content of a folder, sorted by id. Start with id 0; false at the end.
bool AcctCliTemplateNextFolder(TemplateType type, const char16_t * folder, u32 * id);
bool AcctCliTemplateNext(TemplateType type, const char16_t * folder, u32 * id);
const char16_t * AcctCliTemplateFolderGetPath(u32 id);
TemplateType AcctCliTemplateGetType(u32 id);  // TEMPLATE_NONE: deleted
const char16_t * AcctCliTemplateGetName(u32 id);
TemplateResult AcctCliTemplateGet(u32 id, TemplateBuild * build);

// `name` is the player's input, and may include subfolders of `folder`.
TemplateResult AcctCliTemplateSave(const char16_t * folder, const char16_t * name,
                                   const TemplateBuild & build);
// The template that would be overwritten by saving under this name; 0: none.
u32 AcctCliTemplateFind(TemplateType type, const char16_t * folder, const char16_t * name);
TemplateResult AcctCliTemplateRename(u32 id, const char16_t * folder, const char16_t * name);
TemplateResult AcctCliTemplateDelete(u32 id);

// --- events ---

struct TemplateAdded {
    u32 templateId;
};
struct TemplateRemoved {
    u32 templateId;
};
struct TemplatesReady {
    u32 type;
};
struct TemplateChanged {
    u32 templateId;
};
