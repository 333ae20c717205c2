#pragma once

#include "ZandorRuntime/Animation/ZDRAnimatableParamController.h"

// Makes the parameters of a node's image filters animatable.
extern const ZDRAnimatableParamControllerCallbacks kZDRHFFilterParamControllerCallbacks;
