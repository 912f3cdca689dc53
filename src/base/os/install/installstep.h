// installstep.h - an installation as a list of steps that can be undone.
//
// Revert restores the state before Apply; Remove, for uninstalling, deletes everything. A step can belong to a scope:
// all users, or the current user. The first step with a scope determines which one is used: its own if it succeeds,
// the other one if it fails. Steps of the unused scope are skipped.
#pragma once
#include "base/os/install/install.h"
#include "base/os/system/registry.h"
#include "base/rtl/array.h"
#include <memory>
#include <string>
#include <vector>

enum InNecessity : bool {
    IN_REQUIRED,
    IN_OPTIONAL,  // the installation continues if the step fails
};

class CInStep {
public:
    CInStep(InScope scope, InNecessity necessity) : m_scope(scope), m_isOptional(necessity == IN_OPTIONAL) {}
    virtual ~CInStep() = default;
    virtual bool Apply() = 0;
    virtual void Revert() = 0;  // also called after a failed Apply
    virtual void Remove() = 0;

    const InScope m_scope;
    const bool m_isOptional;
};

using InSteps = std::vector<std::unique_ptr<CInStep>>;

// Returns the steps of the installation. Without an image: those for uninstalling.
InSteps InBuildSteps(const char16_t * program, const char16_t * writePath, const void * image = nullptr,
                     u32 bytes = 0);

bool InApplySteps(const InSteps & steps);  // false: failed, and all steps were reverted
void InRemoveSteps(const InSteps & steps, InScope scope);

std::u16string InGetParentFolder(const std::u16string & folder);  // returns an empty string for the root

class CInFolder : public CInStep {
public:
    // Uninstalling deletes the folder and its parents up to highestFolder, if they are empty. Without a highestFolder
    // it is kept.
    explicit CInFolder(const char16_t * path, std::u16string highestFolder = {},
                       InScope scope = IN_SCOPE_NONE, InNecessity necessity = IN_REQUIRED)
        : CInStep(scope, necessity), m_path(path), m_highestFolder(std::move(highestFolder)) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    std::u16string m_path;
    std::u16string m_highestFolder;
    std::vector<std::u16string> m_createdFolders;  // lowest folder first
};

class CInFile : public CInStep {  // a file, which is made executable
public:
    // The data is not copied.
    CInFile(const char16_t * path, const void * data, u32 bytes)
        : CInStep(IN_SCOPE_NONE, IN_REQUIRED), m_path(path), m_data(data), m_bytes(bytes) {}
    CInFile(const char16_t * path, std::string text, InScope scope, InNecessity necessity)
        : CInStep(scope, necessity), m_path(path), m_text(std::move(text)), m_data(m_text.data()),
          m_bytes(static_cast<u32>(m_text.size())) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    std::u16string m_path;
    std::string m_text;
    const void * m_data;
    u32 m_bytes;
    TArray<u8> m_previousContent;
    bool m_applied = false;
    bool m_fileExisted = false;
};

class CInRegistry : public CInStep {  // a registry key, or a string value in it
public:
    CInRegistry(InScope scope, std::u16string key, std::u16string valueName = {},
                std::u16string valueText = {})
        : CInStep(scope, IN_REQUIRED), m_key(std::move(key)), m_valueName(std::move(valueName)),
          m_valueText(std::move(valueText)) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    HRegKey Root() const { return m_scope == IN_SCOPE_ALL_USERS ? REG_LOCAL_MACHINE : REG_CURRENT_USER; }

    std::u16string m_key;
    std::u16string m_valueName;
    std::u16string m_valueText;
    std::u16string m_previousText;
    bool m_applied = false;
    bool m_keyExisted = false;
};

// A file from an earlier installation, or one that the program has written. Both Apply and Remove delete it.
class CInLeftoverFile : public CInStep {
public:
    explicit CInLeftoverFile(const char16_t * path, InScope scope = IN_SCOPE_NONE)
        : CInStep(scope, IN_OPTIONAL), m_path(path) {}
    bool Apply() override;
    void Revert() override;
    void Remove() override;

private:
    std::u16string m_path;
    TArray<u8> m_content;
    bool m_applied = false;
};
