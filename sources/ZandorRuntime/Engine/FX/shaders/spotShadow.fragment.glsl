uniform sampler2D colorSampler;
uniform sampler2D depthSampler;
uniform sampler2D lightDepthSampler;
uniform vec2 kernel[32];
uniform float softenFactor;
uniform mat4 camera_MVP_i;
uniform mat4 light_MVP;
uniform vec3 u_lightPos;
uniform vec3 u_lightDir;
uniform vec3 u_lightSpotAtt;
uniform vec4 shadowColor;
varying vec2 TexCoord;

// How much of the spot's light goes there.
float lightAt(vec3 place)
{
    float cosine = dot(normalize(u_lightPos - place), u_lightDir);
    if (u_lightSpotAtt.z == 0.0)
        return step(u_lightSpotAtt.x, cosine + 0.00004);
    return pow(clamp(cosine * u_lightSpotAtt.x + u_lightSpotAtt.y, 0.0, 1.0), u_lightSpotAtt.z);
}

// How much is taken away. The place is in the shadow map, with its depth there. Only in half shade
// the inner points of the kernel count, too.
float shadeAt(vec3 place)
{
    float strength = 100.0 / exp(place.z);
    float sum = 0.0;
    for (int i = 0; i < 32; i++) {
        if (i == 8 && abs(sum / 8.0 - 0.5) >= 0.4375)
            return sum / 8.0;
        float cover = texture2D(lightDepthSampler, place.xy + softenFactor * kernel[i]).r;
        sum += clamp(strength * (place.z - cover), 0.0, 1.0);
    }
    return sum / 32.0;
}

void main()
{
    gl_FragColor = texture2D(colorSampler, TexCoord);
    float depth = texture2D(depthSampler, TexCoord).r;
    if (depth == 1.0 || shadowColor.a == 0.0)
        return; // nothing is there
    vec4 place = camera_MVP_i * vec4(2.0 * vec3(TexCoord, depth) - 1.0, 1.0);
    place /= place.w;
    vec4 seen = light_MVP * place;
    seen /= seen.w;
    float light = lightAt(place.xyz);
    if (light == 0.0 || any(greaterThan(abs(seen.xy), vec2(1.0))) || seen.z >= 1.0)
        return;
    float shade = shadeAt(0.5 * seen.xyz + 0.5) * light * shadowColor.a;
    gl_FragColor = mix(gl_FragColor, vec4(shadowColor.rgb, 1.0), shade);
}
