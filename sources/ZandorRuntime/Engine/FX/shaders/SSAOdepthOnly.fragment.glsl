uniform sampler2D textureSampler0;
uniform vec3 u_sphereSamples[32];
uniform mat4 u_projectionTransform;
uniform mat4 u_inverseProjectionTransform;
varying vec2 TexCoord;

// What is seen at a place of the picture, in the camera's space.
vec3 placeAt(vec2 texcoord)
{
    vec4 place = u_inverseProjectionTransform
        * vec4(2.0 * vec3(texcoord, texture2D(textureSampler0, texcoord).r) - 1.0, 1.0);
    return place.xyz / place.w;
}

void main()
{
    vec3 center = placeAt(TexCoord);
    float light = 0.0;
    for (int i = 0; i < 32; i++) {
        vec3 around = center + 0.5 * u_sphereSamples[i];
        vec4 seen = u_projectionTransform * vec4(around, 1.0);
        float behind = 0.35 * max(placeAt(0.5 * seen.xy / seen.w + 0.5).z - around.z, 0.0);
        light += 1.0 / (1.0 + behind * behind);
    }
    gl_FragColor = vec4(vec3(light / 32.0), 1.0);
}
