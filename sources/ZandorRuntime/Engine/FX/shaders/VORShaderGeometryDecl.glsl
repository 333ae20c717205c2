struct VORShaderGeometry {
    vec4 position;
    vec3 normal;
    vec4 tangent;
    vec4 color;
    vec2 texcoords[8];
} _geometry;
