#pragma once

#include <type_traits>

template <class Signature> class HBFunctionRef;

// A function given as an argument, with what it captured. It is borrowed: whoever keeps a function
// for later takes an std::function.
template <class Result, class... Arguments> class HBFunctionRef<Result(Arguments...)> {
public:
    template <class Function>
    requires(!std::is_same_v<Function, HBFunctionRef> && !std::is_function_v<Function>)
        HBFunctionRef(const Function& function)
        : function(&function)
        , call([](const void* function, Arguments... arguments) -> Result {
            return (*static_cast<const Function*>(function))(arguments...);
        })
    {
    }
    HBFunctionRef(Result (*function)(Arguments...))
        : function(reinterpret_cast<const void*>(function))
        , call([](const void* function, Arguments... arguments) -> Result {
            return reinterpret_cast<Result (*)(Arguments...)>(const_cast<void*>(function))(
                arguments...);
        })
    {
    }

    Result operator()(Arguments... arguments) const { return call(function, arguments...); }

private:
    const void* function;
    Result (*call)(const void*, Arguments...);
};
