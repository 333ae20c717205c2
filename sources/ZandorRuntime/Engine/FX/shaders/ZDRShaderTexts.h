#pragma once

#include "Host/Base/HBString.h"

// The GLSL texts beside this file, by file name: "VORShaderLightDecl.glsl". They are written for
// the legacy profile; see ZDRStringPreprocess.h for the dialect of those from which programs are
// generated. Null, after an error log, for a name that there is not.
HBString* ZDRGetTextResourceWithName(const HBString* name);
