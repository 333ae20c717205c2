struct VORShaderSurface {
    vec3 view;
    vec3 position;
    vec3 normal;
    vec3 tangent;
    vec3 bitangent;
    float shininess;
    float fresnel;
    vec3 _normalTS;
