#pragma once

#include "Host/Base/HBString.h"

#include <exception>

// Thrown where an application asks for what can't be, such as a node below itself.
struct HBException : std::exception {
    HBException(HBString* name, const HBRef<HBString>& reason)
        : name(name)
        , reason(reason)
    {
    }
    const char* what() const noexcept override { return reason->utf8(); }

    const HBRef<HBString> name;
    const HBRef<HBString> reason;
};
