vec2 place = (gl_FragCoord.xy - u_floor_viewport.xy) / u_floor_viewport.zw;
#ifdef USE_NORMAL_MAP
place += u_floorJitter * _surface._normalTS.xy;
#endif
vec4 reflection = texture2D(u_floorReflectionColor, place);
float strength = u_floorReflectivity * reflection.a;
#ifdef USE_FALLOFF
vec4 mirrored = u_floorMVP_i
    * vec4(2.0 * vec3(place, texture2D(u_floorReflectionDepth, place).r) - 1.0, 1.0);
float distance = abs(dot(mirrored / mirrored.w, u_floorPlane));
strength *= 1.0 - clamp((distance - u_floorFallOffStart) / u_floorFallOff, 0.0, 1.0);
#endif
if (reflection.a != 0.0)
    _output.color = mix(_output.color, vec4(reflection.rgb / reflection.a, 1.0), strength);
