/*
 * Defines the class record that the script value classes name as their base.
 */
#include "ZandorKit/js/VORJSObject.h"

constinit VORClass kVORJSObjectClass{{.name = "VORJSObject", .base = &kVORObjectClass}};
