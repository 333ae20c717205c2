#include "ZandorRuntime/FX/ZDREffectProfile.h"

constinit HBClass kZDREffectProfileContextClass{.name = "ZDREffectProfile"};

ZDREffectProfileKind ZDREffectProfileGetProfile(const ZDREffectProfile* profile)
{
    return profile->kind;
}
