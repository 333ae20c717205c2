#pragma once

// For programs that run scripts in JavaScript. It brings all that ZandorKit/Vorlane.h has, and
// nothing of the script engine.

#include "ZandorKit/Vorlane.h"
#include "ZandorKit/js/VORInitializeJavascriptContext.h"
#include "ZandorKit/js/VORJSBClass.h"
#include "ZandorKit/js/VORJSBDictionaryProxy.h"
#include "ZandorKit/js/VORJSBGlobalContext.h"
