struct VORShaderLightingContribution {
    vec3 ambient;
    vec3 diffuse;
    vec3 specular;
} _lightingContribution;
