#include "base/os/install/installstep.h"
#include "base/os/install/patch.h"
#include "base/os/system/path.h"
#include "base/rtl/str.h"
#include "host/system/file.h"

static bool IsSkipped(const CInStep & step, u32 chosenScope) {
    return step.m_scope && chosenScope && step.m_scope != chosenScope;
}

bool InApplySteps(const InSteps & steps) {
    u32 chosenScope = IN_SCOPE_NONE;
    for (usize i = 0; i < steps.size(); ++i) {
        CInStep & step = *steps[i];
        if (IsSkipped(step, chosenScope)) continue;
        if (step.Apply()) {
            if (step.m_scope) chosenScope = step.m_scope;
            continue;
        }
        if (step.m_scope && !chosenScope) {
            step.Revert();
            chosenScope = IN_SCOPE_ALL_USERS + IN_SCOPE_CURRENT_USER - step.m_scope;  // the other scope
            continue;
        }
        if (step.m_isOptional) continue;
        for (usize revertIndex = i + 1; revertIndex--;)
            if (!IsSkipped(*steps[revertIndex], chosenScope)) steps[revertIndex]->Revert();
        return false;
    }
    return true;
}

void InRemoveSteps(const InSteps & steps, InScope scope) {
    for (usize i = steps.size(); i--;)
        if (!IsSkipped(*steps[i], scope)) steps[i]->Remove();
}

// --- folders ---

static void TrimSlash(std::u16string * path) {
    while (!path->empty() && path->back() == '\\') path->pop_back();
}

std::u16string InGetParentFolder(const std::u16string & folder) {
    char16_t parent[MAX_PATH];
    PathGetDir(parent, folder.c_str(), MAX_PATH);
    std::u16string text = parent;
    TrimSlash(&text);
    return text;
}

bool CInFolder::Apply() {
    HostFileInfo info;
    TrimSlash(&m_path);
    for (std::u16string folder = m_path; !folder.empty() && !HostPathGetInfo(folder.c_str(), &info);
         folder = InGetParentFolder(folder))
        m_createdFolders.push_back(folder);
    return PathCreateDirectory(m_path.c_str(), PATH_CREATE_ALL) == PATH_CREATED;
}

void CInFolder::Revert() {
    for (const std::u16string & folder : m_createdFolders) PathRemoveDirectories(folder.c_str());
    m_createdFolders.clear();
}

void CInFolder::Remove() {
    TrimSlash(&m_path);
    TrimSlash(&m_highestFolder);
    if (m_highestFolder.empty()) return;
    for (std::u16string folder = m_path; folder.size() >= m_highestFolder.size();
         folder = InGetParentFolder(folder))
        PathRemoveDirectories(folder.c_str());
}

// --- files ---

bool CInFile::Apply() {
    m_fileExisted = PathIsFile(m_path.c_str());
    if (m_fileExisted && !OsPatchRead(m_path.c_str(), &m_previousContent)) return false;
    m_applied = OsPatchWrite(m_path.c_str(), m_data, m_bytes);
    return m_applied;
}

void CInFile::Revert() {
    if (!m_applied) return;
    if (m_fileExisted)
        OsPatchWrite(m_path.c_str(), m_previousContent.Data(), m_previousContent.Count());
    else
        Remove();
}

void CInFile::Remove() { PathDeleteFile(m_path.c_str()); }

bool CInLeftoverFile::Apply() {
    m_applied = OsPatchRead(m_path.c_str(), &m_content) && PathDeleteFile(m_path.c_str());
    return m_applied;
}

void CInLeftoverFile::Revert() {
    if (m_applied) OsPatchWrite(m_path.c_str(), m_content.Data(), m_content.Count());
}

void CInLeftoverFile::Remove() { PathDeleteFile(m_path.c_str()); }

// --- the registry ---

bool CInRegistry::Apply() {
    constexpr u32 MAX_CHARS = 2048;
    HRegKey key = OsRegOpenKey(Root(), m_key.c_str(), REG_READ);
    m_keyExisted = key;
    OsRegCloseKey(key);
    key = OsRegCreateKey(Root(), m_key.c_str());
    if (!key) return false;
    m_applied = true;
    bool isWritten = true;
    if (!m_valueName.empty()) {
        char16_t previous[MAX_CHARS];
        OsRegGetString(key, m_valueName.c_str(), MAX_CHARS, previous);
        m_previousText = previous;
        isWritten = OsRegSetString(key, m_valueName.c_str(), m_valueText.c_str());
    }
    OsRegCloseKey(key);
    return isWritten;
}

void CInRegistry::Revert() {
    if (!m_applied) return;
    HRegKey key = OsRegOpenKey(Root(), m_key.c_str(), REG_WRITE);
    if (!m_valueName.empty() && !m_previousText.empty())
        OsRegSetString(key, m_valueName.c_str(), m_previousText.c_str());
    else if (!m_valueName.empty())
        OsRegDeleteValue(key, m_valueName.c_str());
    OsRegCloseKey(key);
    if (!m_keyExisted) OsRegDeleteKey(Root(), m_key.c_str());
}

void CInRegistry::Remove() {
    HRegKey key = OsRegOpenKey(Root(), m_key.c_str(), REG_WRITE);
    if (!m_valueName.empty()) OsRegDeleteValue(key, m_valueName.c_str());
    OsRegCloseKey(key);
    OsRegDeleteKey(Root(), m_key.c_str());
}
