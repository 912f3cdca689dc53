#include "tools/compile/dx9writer.h"
#include <functional>

// A word of a record: a number, or the offset of data that follows the record.
struct Word {
    u32 value = 0;
    std::function<u32()> target;  // writes the data and returns their position
    Word(u32 number) : value(number) {}
    Word(std::function<u32()> proc) : target(std::move(proc)) {}
};

class Dx9sWriter {  // positions are indices of words
public:
    std::vector<u32> Write(const Dx9sSource & source) {
        Add({0, 0, Count(source.samplers), Table(source.samplers, &Dx9sWriter::Sampler),
             Count(source.programs), Table(source.programs, &Dx9sWriter::Program), Count(source.techniques),
             Table(source.techniques, &Dx9sWriter::Technique)});
        m_words[1] = static_cast<u32>(m_words.size()) * 4 - 8;
        return std::move(m_words);
    }

private:
    template <class T>
    static u32 Count(const T & list) {
        return static_cast<u32>(list.size());
    }

    u32 Add(const std::vector<Word> & record) {
        const u32 at = Count(m_words);
        for (const Word & word : record) m_words.push_back(word.value);
        for (u32 i = 0; i < record.size(); i++)
            if (record[i].target) Link(at + i, record[i].target());
        return at;
    }
    void Link(u32 field, u32 target) { m_words[field] = (target - field) * 4; }

    template <class T>
    Word Table(const std::vector<T> & list, u32 (Dx9sWriter::*write)(const T &)) {
        return Word([this, &list, write] {
            const u32 at = Count(m_words);
            m_words.resize(m_words.size() + list.size());
            for (u32 i = 0; i < list.size(); i++) Link(at + i, (this->*write)(list[i]));
            return at;
        });
    }
    Word Words(std::vector<u32> words) {
        return Word([this, words] { return Add({words.begin(), words.end()}); });
    }
    Word States(const Dx9sStates & states, u32 masks) {
        std::vector<u32> words(masks);
        for (const auto & [state, value] : states)
            words[state / 32] |= 1u << (state % 32), words.push_back(value);
        return Words(words);
    }
    u32 Name(const std::string & name) {
        std::vector<u32> words(name.size() / 4 + 1);
        memcpy(words.data(), name.data(), name.size());
        return Words(words).target();
    }

    u32 Sampler(const Dx9sSource::Sampler & sampler) {
        return Add({sampler.layer, Count(sampler.states), States(sampler.states, 1)});
    }
    u32 Program(const Dx9sSource::Program & program) {
        std::vector<u32> registers;
        std::vector<std::string> names;
        for (const auto & [name, location] : program.constants)
            registers.push_back(location), names.push_back(name);
        return Add({0, 0, Count(program.tokens), Words(program.tokens), Count(registers), Words(registers),
                    Table(names, &Dx9sWriter::Name)});
    }
    u32 Pass(const Dx9sSource::Pass & pass) {
        return Add({YMAT_DATA_CHUNK_PASS, 0, Count(pass.states) + 2, States(pass.states, 2),
                    Count(pass.samplers), Words(pass.samplers), pass.pixelProgram, pass.vertexProgram,
                    Count(pass.coords), Words(pass.coords), Words(pass.transforms), pass.features,
                    pass.flags});
    }  // NOLINT(clang-analyzer-cplusplus.NewDeleteLeaks): the record owns its procedures
    u32 Technique(const Dx9sSource::Technique & technique) {
        return Add({YMAT_DATA_CHUNK_TECHNIQUE, 0, Word([&] { return Name(technique.name); }), 0,
                    Count(technique.passes), Table(technique.passes, &Dx9sWriter::Pass),
                    technique.pixelVersion | technique.vertexVersion << 16});
    }

    std::vector<u32> m_words;
};

std::vector<u32> Dx9sWrite(const Dx9sSource & source) { return Dx9sWriter().Write(source); }
