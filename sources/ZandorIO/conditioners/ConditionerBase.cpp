/*
 * Holds the texts, flags and options that a pass shows to the program that runs it, and finds the
 * targets of a morph for code that works on meshes. Places and keys are checked before use, and a
 * refused setter changes nothing in the object. An output either has a name of its own or borrows
 * the input's at the same index, so the two lists belong together. Options must be added before
 * they can be set.
 */
#include "ZandorIO/conditioners/ConditionerBaseInternal.h"

#include "ZandorIO/Core/ZDRIOLog.h"
#include "ZandorIO/collada/ZDRIOColladaImportInternal.h"

#include <algorithm>

namespace ZDRIOCollada {

Conditioner* ConditionerBase::create() const
{
    // A type that is to be made through the creator interface has to override this, as the base
    // answers null.
    ZDRIOLogErr("Conditioners are made by their types, not by others");
    return nullptr;
}

void ConditionerBase::setNumInputs(unsigned count, bool isVariable)
{
    // Texts below the new count stay and new places are empty. Outputs aren't touched, so one
    // whose input is removed stays linked and then reads as empty.
    inputs.resize(count);
    variableInputCount = isVariable;
}

bool ConditionerBase::setInput(unsigned index, const std::string& text)
{
    if (index >= inputs.size())
        return false;
    inputs[index] = text;
    return true;
}

const std::string& ConditionerBase::getInput(unsigned index) const
{
    return index < inputs.size() ? inputs[index] : noText;
}

bool ConditionerBase::setOutput(unsigned index, const std::string& text)
{
    // A linked output refuses a name, since getOutput would go on answering the input's.
    if (index >= outputs.size() || outputs[index].linked)
        return false;
    outputs[index].name = text;
    return true;
}

const std::string& ConditionerBase::getOutput(unsigned index) const
{
    if (index >= outputs.size())
        return noText;
    return outputs[index].linked ? getInput(index) : outputs[index].name;
}

bool ConditionerBase::setOutputProperties(unsigned index, bool linked, bool editable)
{
    // A link needs an input at the same index and rules out editing: with one input, output 1
    // can't be linked. The checks come before either flag is written.
    if (index >= outputs.size() || (linked && (editable || index >= inputs.size())))
        return false;
    outputs[index].linked = linked;
    outputs[index].editable = editable;
    return true;
}

bool ConditionerBase::isOutputLinked(unsigned index) const
{
    return index < outputs.size() && outputs[index].linked;
}

bool ConditionerBase::isOutputEditable(unsigned index) const
{
    return index < outputs.size() && outputs[index].editable;
}

// Options

template <class T>
static bool get(const Conditioner::Options<T>& options, const std::string& key, T& value)
{
    auto option = options.find(key);
    // value isn't written here, so a default that the caller put there survives a missing key.
    if (option == options.end())
        return false;
    value = option->second.value;
    return true;
}

template <class T>
static bool set(Conditioner::Options<T>& options, const std::string& key, const T& value)
{
    auto option = options.find(key);
    if (option == options.end())
        return false;
    // The texts and the flag stay as they were added.
    option->second.value = value;
    return true;
}

void ConditionerBase::addBoolOption(const std::string& key, const std::string& displayName,
    const std::string& description, bool value)
{
    // insert leaves an existing entry alone, so adding a key again doesn't reset a value set
    // since.
    boolOptions.insert({key, {displayName, description, value}});
}
void ConditionerBase::addStringOption(const std::string& key, const std::string& displayName,
    const std::string& description, const std::string& value, bool flag)
{
    stringOptions.insert({key, {displayName, description, value, flag}});
}
void ConditionerBase::addFloatOption(const std::string& key, const std::string& displayName,
    const std::string& description, float value)
{
    floatOptions.insert({key, {displayName, description, value}});
}

bool ConditionerBase::getBoolOption(const std::string& key, bool& value) const
{
    return get(boolOptions, key, value);
}
bool ConditionerBase::getStringOption(const std::string& key, std::string& value) const
{
    return get(stringOptions, key, value);
}
bool ConditionerBase::getFloatOption(const std::string& key, float& value) const
{
    return get(floatOptions, key, value);
}
bool ConditionerBase::setBoolOption(const std::string& key, bool value)
{
    return set(boolOptions, key, value);
}
bool ConditionerBase::setStringOption(const std::string& key, const std::string& value)
{
    return set(stringOptions, key, value);
}
bool ConditionerBase::setFloatOption(const std::string& key, float value)
{
    return set(floatOptions, key, value);
}

// Shared by the passes and the readers

uint64_t getMaxOffset(const domInputLocalOffset_Array& inputs)
{
    // Inputs may share an offset, so their number doesn't give the stride: offsets 0, 1, 1 give 1,
    // which means two indices for a corner.
    uint64_t offset = 0;
    for (size_t i = 0; i < inputs.getCount(); i++)
        offset = std::max<uint64_t>(offset, inputs[i]->getOffset());
    return offset;
}

static domSource* findTargetSource(domMorph* morph)
{
    auto targets = morph->getTargets();
    domInputLocal* input = nullptr;
    // A morph without targets skips the loop and ends in the warning below. With several
    // MORPH_TARGET inputs the last one counts.
    for (size_t i = 0; targets && i < targets->getInput_array().getCount(); i++) {
        if (getAttribute(targets->getInput_array()[i], "semantic") == "MORPH_TARGET")
            input = targets->getInput_array()[i];
    }
    if (!input) {
        ZDRIOLogWarn("Targets input missing in a <morph> element, ignoring the morph");
        return nullptr;
    }
    auto source = resolve<domSource>(input->getSource());
    if (!source)
        ZDRIOLogWarn("Invalid <input> in a <morph> element, ignoring the morph");
    return source;
}

// Nothing when the source holds something else.
static std::optional<std::vector<std::string>> getTargetIDs(domSource* source)
{
    std::vector<std::string> identifiers;
    // An array that is there but empty gives an empty list, which isn't a failure: the morph then
    // has no targets.
    if (auto references = source->getIDREF_array()) {
        for (size_t i = 0; i < references->getValue().getCount(); i++)
            identifiers.push_back(references->getValue()[i].getID());
    } else if (auto names = source->getName_array()) {
        for (size_t i = 0; i < names->getValue().getCount(); i++)
            identifiers.push_back(names->getValue()[i]);
    } else {
        ZDRIOLogWarn("We only support name arrays and IDREF arrays for morph targets for now, "
                     "ignoring the morph");
        return std::nullopt;
    }
    return identifiers;
}

bool getMorphTargets(domMorph* morph, std::vector<domGeometry*>& targets)
{
    auto source = findTargetSource(morph);
    auto identifiers = source ? getTargetIDs(source) : std::nullopt;
    if (!identifiers)
        return false;
    for (const auto& identifier : *identifiers) {
        auto geometry = getAs<domGeometry>(findElementWithID(source, identifier));
        if (!geometry) {
            ZDRIOLogWarn("Found a morph target which does not exist or is not a geometry, "
                         "ignoring the morph");
            // Targets found before this one stay in the vector, so the caller has to drop it on
            // false.
            return false;
        }
        targets.push_back(geometry);
    }
    return true;
}

} // namespace ZDRIOCollada
