#pragma once

#include "ZandorRuntime/Foundation/ZDRUtils.h"

#include <atomic>

// A hot routine in two forms, one for every processor and one for those with AVX. The first call
// chooses; each later one costs an indirect jump. Functions for AVX are marked one by one with
// [[gnu::target("avx")]], so that the rest of the library runs everywhere.
template <auto plain, auto avx> struct ZDRRoutine;

template <class Result, class... Arguments, Result (*plain)(Arguments...),
    Result (*avx)(Arguments...)>
struct ZDRRoutine<plain, avx> {
    static Result call(Arguments... arguments)
    {
        return chosen.load(std::memory_order_relaxed)(arguments...);
    }

private:
    static Result choose(Arguments... arguments)
    {
        chosen.store(ZDRGetCPUCaps() & kZDRCPUCapAVX ? avx : plain, std::memory_order_relaxed);
        return call(arguments...);
    }

    static inline constinit std::atomic<Result (*)(Arguments...)> chosen = choose;
};
