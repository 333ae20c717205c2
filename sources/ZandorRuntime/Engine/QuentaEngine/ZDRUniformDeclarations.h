#pragma once

#include <string>
#include <string_view>

// The GLSL text with one declaration for each uniform, the first. Texts of several authors that
// want the same uniform can then stand in one shader.
std::string ZDRRemoveRepeatedUniforms(std::string_view text);
