struct VORShaderLight {
    vec4 intensity;
    vec3 direction;
    vec3 dir;
    float dist;
    vec4 att;
    vec4 spot;
    mat4 goboMatrix;
};
