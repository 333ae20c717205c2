#pragma once

#include <dae.h>
#include <dom/domCOLLADA.h>

#include <map>
#include <string>
#include <vector>

namespace ZDRIOCollada {

class Conditioner;

class ConditionerCreator {
public:
    virtual ~ConditionerCreator() = default;
    virtual std::string getBaseName() const = 0;
    virtual std::string getDescription() const = 0;
    virtual std::string getCategory() const = 0;
    virtual Conditioner* create() const = 0;
};

// A pass over an open document that changes its elements, between the parser and the readers.
class Conditioner : public ConditionerCreator {
public:
    template <class T> struct TypedOption {
        std::string displayName, description;
        T value;
        bool flag = false; // given with texts
    };
    template <class T> using Options = std::map<std::string, TypedOption<T>>;

    virtual bool init() = 0;
    virtual int execute() = 0; // 0: done
    virtual bool setDAE(DAE* document) = 0;
};

// Names, inputs, outputs and options, for programs that let their users put passes together. Each
// getter or setter answers false for what there is not.
class ConditionerBase : public Conditioner {
public:
    ConditionerBase() = default;
    ConditionerBase(const ConditionerBase&)
        : ConditionerBase()
    {
    }

    std::string getCategory() const override { return {}; }
    Conditioner* create() const override;
    bool setDAE(DAE* document) override
    {
        dae = document;
        return true;
    }

    virtual void setName(const std::string& text) { name = text; }
    virtual const std::string& getName() const { return name; }

    virtual void setNumInputs(unsigned count, bool isVariable);
    virtual unsigned getNumInputs() const { return unsigned(inputs.size()); }
    virtual bool hasVariableNumInputs() const { return variableInputCount; }
    virtual bool setInput(unsigned index, const std::string& text);
    virtual const std::string& getInput(unsigned index) const; // empty when there is none

    // A linked output has the name of the input at its place, and can't be edited.
    virtual void setNumOutputs(unsigned count) { outputs.resize(count); }
    virtual unsigned getNumOutputs() const { return unsigned(outputs.size()); }
    virtual bool setOutput(unsigned index, const std::string& text);
    virtual const std::string& getOutput(unsigned index) const;
    virtual bool setOutputProperties(unsigned index, bool linked, bool editable);
    virtual bool isOutputLinked(unsigned index) const;
    virtual bool isOutputEditable(unsigned index) const;

    // The first option of a name stays.
    virtual void addBoolOption(const std::string& key, const std::string& displayName,
        const std::string& description, bool value);
    virtual void addStringOption(const std::string& key, const std::string& displayName,
        const std::string& description, const std::string& value, bool flag);
    virtual void addFloatOption(const std::string& key, const std::string& displayName,
        const std::string& description, float value);
    virtual bool getBoolOption(const std::string& key, bool& value) const;
    virtual bool getStringOption(const std::string& key, std::string& value) const;
    virtual bool getFloatOption(const std::string& key, float& value) const;
    virtual bool setBoolOption(const std::string& key, bool value);
    virtual bool setStringOption(const std::string& key, const std::string& value);
    virtual bool setFloatOption(const std::string& key, float value);
    virtual const Options<bool>& getBoolOptionsMap() const { return boolOptions; }
    virtual const Options<std::string>& getStringOptionsMap() const { return stringOptions; }
    virtual const Options<float>& getFloatOptionsMap() const { return floatOptions; }

protected:
    struct OutputInfo {
        std::string name;
        bool linked = false;
        bool editable = false;
    };

    DAE* dae = nullptr;

private:
    std::string name;
    bool variableInputCount = false;
    std::vector<std::string> inputs{1};
    std::vector<OutputInfo> outputs{{{}, true, false}};
    std::string noText; // what is answered for a place that there is not
    Options<bool> boolOptions;
    Options<std::string> stringOptions;
    Options<float> floatOptions;
};

// The highest offset, 0 without inputs. One more is the number of indices that a corner has.
uint64_t getMaxOffset(const domInputLocalOffset_Array& inputs);

// In the order of the document. False, after a warning, when one of them isn't there.
bool getMorphTargets(domMorph* morph, std::vector<domGeometry*>& targets);

} // namespace ZDRIOCollada
