#pragma once

#include "ZandorKit/js/VORJSBGlobalContext.h"

// What scripts see of a class besides the rows of its table, which they see anyway:
//
//   VORJSBClass::classForNativeClass(kVORNodeClass).exposeFunctionForKey("wave"_hb, wave);
//
// It holds for the life of the process and for the classes below, in all contexts that haven't met
// an object of the class yet. A key that the class has already stays as it is, with a line that
// says so.
struct VORJSBClass {
    using Getter = std::function<HBRef<VORJSBValue>(const HBRef<HBObject>& object)>;
    using Setter =
        std::function<void(const HBRef<HBObject>& object, const HBRef<VORJSBValue>& value)>;

    static VORJSBClass& classForNativeClass(HBClass& type); // from any thread

    // Without a setter it is read-only.
    void exposePropertyForKey(const HBRef<HBString>& key, Getter getter, Setter setter = nullptr,
        bool isEnumerable = true);
    void exposeConstantString(const HBRef<HBString>& string, const HBRef<HBString>& key);
    void exposeConstantNumber(double number, const HBRef<HBString>& key);
    void exposeFunctionForKey(const HBRef<HBString>& key, VORJSBBlock block);

    // In the order in which they were exposed.
    struct Property {
        HBRef<HBString> key;
        Getter getter;
        Setter setter;
        bool isEnumerable = false;
        VORJSBBlock function; // in place of a getter
    };
    std::vector<const Property*> properties() const;

private:
    explicit VORJSBClass(HBClass& type)
        : type(type)
    {
    }
    void expose(Property property);

    HBClass& type;
    std::vector<std::unique_ptr<const Property>> exposed;
};
