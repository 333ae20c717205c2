uniform sampler2D u_floorReflectionColor;
uniform vec4 u_floor_viewport; // lower left corner and size, in pixels
uniform float u_floorReflectivity;
#ifdef USE_NORMAL_MAP
uniform float u_floorJitter;
#endif
#ifdef USE_FALLOFF
uniform sampler2D u_floorReflectionDepth;
uniform mat4 u_floorMVP_i;
uniform vec4 u_floorPlane;
uniform float u_floorFallOffStart;
uniform float u_floorFallOff;
#endif
