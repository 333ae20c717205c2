#pragma once

#include <type_traits>

template <class Signature> class HBFunctionRef;

// A function given as an argument, with what it captured. It is borrowed: whoever keeps a function
// for later takes an std::function.
template <class Result, class... Arguments> class HBFunctionRef<Result(Arguments...)> {
public:
    template <class Function>
    requires(!std::is_same_v<Function, HBFunctionRef>) HBFunctionRef(const Function& function)
        : function(&function)
        , call([](const void* function, Arguments... arguments) -> Result {
            return (*static_cast<const Function*>(function))(arguments...);
        })
    {
    }

    Result operator()(Arguments... arguments) const { return call(function, arguments...); }

private:
    const void* function;
    Result (*call)(const void*, Arguments...);
};
