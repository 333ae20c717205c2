#pragma once

#include "ZandorKit/js/VORJSBGlobalContext.h"

// A property or function that an application exposes.
struct VORJSBProperty {
    using Getter = std::function<HBRef<VORJSBValue>(const HBRef<HBObject>& object)>;
    using Setter =
        std::function<void(const HBRef<HBObject>& object, const HBRef<VORJSBValue>& value)>;

    HBRef<HBString> key;
    Getter getter;
    Setter setter; // null: it is read-only
    bool isEnumerable = false;
    VORJSBBlock function; // in place of a getter
};

// What scripts see of a class besides the rows of its table, which they see anyway:
//
//   VORJSBClass::classForNativeClass(kVORNodeClass).exposeFunctionForKey("wave"_hb, wave);
//
// It holds for the life of the process and for the classes below, in contexts that haven't used the
// class yet: expose first, then call VORInitializeJavascriptContext. A key that the class has
// already stays as it is, with a line that says so.
struct VORJSBClass {
    static VORJSBClass& classForNativeClass(HBClass& type); // from any thread

    // Without a setter it is read-only.
    void exposePropertyForKey(const HBRef<HBString>& key, VORJSBProperty::Getter getter,
        VORJSBProperty::Setter setter = nullptr, bool isEnumerable = true);
    void exposeConstantString(const HBRef<HBString>& string, const HBRef<HBString>& key);
    void exposeConstantNumber(double number, const HBRef<HBString>& key);
    void exposeFunctionForKey(const HBRef<HBString>& key, VORJSBBlock block);

    std::vector<const VORJSBProperty*> properties() const; // as they were exposed, for good

private:
    explicit VORJSBClass(HBClass& type)
        : type(type)
    {
    }
    void expose(VORJSBProperty property);

    HBClass& type;
    std::vector<std::unique_ptr<const VORJSBProperty>> exposed;
};
