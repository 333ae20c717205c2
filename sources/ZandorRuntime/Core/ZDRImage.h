#pragma once

#include "ZandorRuntime/Core/ZDREntity.h"

extern HBClass kZDRImageContextClass;

struct ZDRImage : ZDREntity {
    static constexpr HBClass& kClass = kZDRImageContextClass;
};
