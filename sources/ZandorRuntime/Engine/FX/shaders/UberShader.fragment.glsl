#ifdef USE_PER_VERTEX_LIGHTING
varying vec3 v_diffuse;
#ifdef USE_SPECULAR
varying vec3 v_specular;
#endif
#endif
#ifdef USE_VERTEX_COLOR
varying vec4 v_vertexColor;
#endif
#if (USE_POSITION == 2) || (USE_VIEW == 2)
varying vec3 v_position;
#endif
#if USE_NORMAL == 2
varying vec3 v_normal;
#endif
#if USE_TANGENT == 2
varying vec3 v_tangent;
#endif
#if USE_BITANGENT == 2
varying vec3 v_bitangent;
#endif

#ifdef USE_EMISSION_MAP
uniform sampler2D u_emissionTexture;
#ifdef USE_EMISSION_INTENSITY
uniform float u_emissionIntensity;
#endif
#endif
#ifdef USE_EMISSION_COLOR
uniform vec4 u_emissionColor;
#endif

#ifdef USE_AMBIENT_MAP
uniform sampler2D u_ambientTexture;
#ifdef USE_AMBIENT_INTENSITY
uniform float u_ambientIntensity;
#endif
#endif
#ifdef USE_AMBIENT_COLOR
uniform vec4 u_ambientColor;
#endif

#ifdef USE_DIFFUSE_MAP
uniform sampler2D u_diffuseTexture;
#ifdef USE_DIFFUSE_INTENSITY
uniform float u_diffuseIntensity;
#endif
#endif
#ifdef USE_DIFFUSE_COLOR
uniform vec4 u_diffuseColor;
#endif

#ifdef USE_SPECULAR_MAP
uniform sampler2D u_specularTexture;
#ifdef USE_SPECULAR_INTENSITY
uniform float u_specularIntensity;
#endif
#endif
#ifdef USE_SPECULAR_COLOR
uniform vec4 u_specularColor;
#endif

#ifdef USE_REFLECTIVE_MAP
uniform sampler2D u_reflectiveTexture;
#ifdef USE_REFLECTIVE_INTENSITY
uniform float u_reflectiveIntensity;
#endif
#elif defined(USE_REFLECTIVE_CUBEMAP)
uniform samplerCube u_reflectiveTexture;
uniform mat4 u_viewToCubeWorld;
#ifdef USE_REFLECTIVE_INTENSITY
uniform float u_reflectiveIntensity;
#endif
#endif
#ifdef USE_REFLECTIVE_COLOR
uniform vec4 u_reflectiveColor;
#endif

#ifdef USE_TRANSPARENT_MAP
uniform sampler2D u_transparentTexture;
#ifdef USE_TRANSPARENT_INTENSITY
uniform float u_transparentIntensity;
#endif
#endif
#ifdef USE_TRANSPARENT_COLOR
uniform vec4 u_transparentColor;
#endif

#ifdef USE_MULTIPLY_MAP
uniform sampler2D u_multiplyTexture;
#ifdef USE_MULTIPLY_INTENSITY
uniform float u_multiplyIntensity;
#endif
#endif
#ifdef USE_MULTIPLY_COLOR
uniform vec4 u_multiplyColor;
#endif

#ifdef USE_NORMAL_MAP
uniform sampler2D u_normalTexture;
#ifdef USE_NORMAL_INTENSITY
uniform float u_normalIntensity;
#endif
#endif

#ifdef USE_FRESNEL
uniform vec3 u_fresnel;
#endif
#ifdef USE_NODE_OPACITY
uniform float u_nodeOpacity;
#endif
#ifdef USE_TRANSPARENCY
uniform float u_transparency;
#endif
#ifdef USE_DOUBLE_SIDED
uniform float u_orientationPreserved;
#endif
#ifdef USE_TIME
uniform float u_time;
#endif
#ifdef USE_AMBIENT_LIGHTING
uniform vec4 u_ambientLightColor;
#endif
#ifdef USE_SHININESS
uniform float u_materialShininess;
#endif

// A zero vector stays zero.
vec3 _normalized(vec3 v)
{
    return v * inversesqrt(max(dot(v, v), 1e-30));
}

void main()
{
#ifdef USE_TEXCOORD
__DoTexcoord__
#endif

#ifdef USE_AMBIENT
#ifdef USE_AMBIENT_MAP
    _surface.ambient = texture2D(u_ambientTexture, _surface.ambientTexcoord);
#ifdef USE_AMBIENT_INTENSITY
    _surface.ambient.rgb *= u_ambientIntensity;
#endif
#elif defined(USE_AMBIENT_COLOR)
    _surface.ambient = u_ambientColor;
#else
    _surface.ambient = vec4(0.0);
#endif
#ifdef USE_VERTEX_COLOR
    _surface.ambient *= v_vertexColor;
#endif
#endif

#ifdef USE_DIFFUSE
#ifdef USE_DIFFUSE_MAP
    _surface.diffuse = texture2D(u_diffuseTexture, _surface.diffuseTexcoord);
#ifdef USE_DIFFUSE_INTENSITY
    _surface.diffuse.rgb *= u_diffuseIntensity;
#endif
#elif defined(USE_DIFFUSE_COLOR)
    _surface.diffuse = u_diffuseColor;
#else
    _surface.diffuse = vec4(0.0, 0.0, 0.0, 1.0);
#endif
#ifdef USE_TRANSPARENCY_RGBZERO
#ifdef USE_DIFFUSE_COLOR
    _surface.diffuse.a = 1.0;
#endif
#endif
#ifdef USE_VERTEX_COLOR
    _surface.diffuse *= v_vertexColor;
#endif
#endif

#ifdef USE_SPECULAR
#ifdef USE_SPECULAR_MAP
    _surface.specular = texture2D(u_specularTexture, _surface.specularTexcoord);
#ifdef USE_SPECULAR_INTENSITY
    _surface.specular.rgb *= u_specularIntensity;
#endif
#elif defined(USE_SPECULAR_COLOR)
    _surface.specular = u_specularColor;
#else
    _surface.specular = vec4(0.0);
#endif
#endif

#ifdef USE_EMISSION
#ifdef USE_EMISSION_MAP
    _surface.emission = texture2D(u_emissionTexture, _surface.emissionTexcoord);
#ifdef USE_EMISSION_INTENSITY
    _surface.emission.rgb *= u_emissionIntensity;
#endif
#elif defined(USE_EMISSION_COLOR)
    _surface.emission = u_emissionColor;
#else
    _surface.emission = vec4(0.0);
#endif
#endif

#ifdef USE_MULTIPLY
#ifdef USE_MULTIPLY_MAP
    _surface.multiply = texture2D(u_multiplyTexture, _surface.multiplyTexcoord);
#ifdef USE_MULTIPLY_INTENSITY
    _surface.multiply.rgb = mix(vec3(1.0), _surface.multiply.rgb, u_multiplyIntensity);
#endif
#elif defined(USE_MULTIPLY_COLOR)
    _surface.multiply = u_multiplyColor;
#else
    _surface.multiply = vec4(1.0);
#endif
#endif

#ifdef USE_TRANSPARENT
#ifdef USE_TRANSPARENT_MAP
    _surface.transparent = texture2D(u_transparentTexture, _surface.transparentTexcoord);
#ifdef USE_TRANSPARENT_INTENSITY
    _surface.transparent *= u_transparentIntensity;
#endif
#elif defined(USE_TRANSPARENT_COLOR)
    _surface.transparent = u_transparentColor;
#elif defined(USE_TRANSPARENCY_RGBZERO)
    _surface.transparent = vec4(0.0);
#else
    _surface.transparent = vec4(1.0);
#endif
#endif

#if (USE_POSITION == 2) || (USE_VIEW == 2)
    _surface.position = v_position;
#endif
#if USE_VIEW == 2
    _surface.view = normalize(-v_position);
#endif
#if USE_TANGENT == 2
    _surface.tangent = _normalized(v_tangent);
#endif
#if USE_BITANGENT == 2
    _surface.bitangent = _normalized(v_bitangent);
#endif
#if USE_NORMAL == 2
    _surface.normal = _normalized(v_normal);
#ifdef USE_DOUBLE_SIDED
    _surface.normal *= gl_FrontFacing ? u_orientationPreserved : -u_orientationPreserved;
#endif
#ifdef LACKS_NORMALS
    // A modifier may have given one. What stands in for it looks to the eye from either side.
#ifdef LACKS_FACES
    vec3 _facing = normalize(-v_position);
#else
    vec3 _facing = _normalized(cross(_normalized(_alongX(v_position)), _normalized(_alongY(v_position))));
#endif
    if (v_normal == vec3(0.0))
        _surface.normal = _facing;
#endif
#endif
#ifdef USE_NORMAL_MAP
    // Where the picture is mirrored, u grows along the tangent and v against the bitangent. Neither
    // rounding nor a picture that stands across them may decide that.
    vec3 _px = _alongX(v_position), _py = _alongY(v_position);
    vec2 _tx = _alongX(_surface.normalTexcoord), _ty = _alongY(_surface.normalTexcoord);
    float _area = _tx.x * _ty.y - _tx.y * _ty.x;
    float _rounding = 1e-6 * length(_surface.normalTexcoord) * (length(_tx) + length(_ty));
    vec3 _u = (_px * _ty.y - _py * _tx.y) * sign(_area);
    vec3 _v = (_py * _tx.x - _px * _ty.x) * sign(_area);
    if (abs(_area) > _rounding && dot(_u, _surface.tangent) > 0.1 * length(_u)
        && dot(_v, _surface.bitangent) < -0.1 * length(_v))
        _surface.bitangent = -_surface.bitangent;
    _surface._normalTS = texture2D(u_normalTexture, _surface.normalTexcoord).xyz * 2.0 - 1.0;
#ifdef USE_NORMAL_INTENSITY
    _surface._normalTS = mix(vec3(0.0, 0.0, 1.0), _surface._normalTS, u_normalIntensity);
#endif
    _surface.normal = _normalized(_surface._normalTS.x * _surface.tangent
        + _surface._normalTS.y * _surface.bitangent + _surface._normalTS.z * _surface.normal);
#endif

#ifdef USE_REFLECTIVE
#ifdef USE_REFLECTIVE_MAP
    vec3 _reflected = reflect(-_surface.view, _surface.normal);
    float _sphere = 2.0 * length(_reflected + vec3(0.0, 0.0, 1.0));
    _surface.reflective = texture2D(u_reflectiveTexture, vec2(_reflected.x, -_reflected.y) / max(_sphere, 1e-6) + 0.5);
#elif defined(USE_REFLECTIVE_CUBEMAP)
    vec3 _reflected = reflect(-_surface.view, _surface.normal);
    _surface.reflective = textureCube(u_reflectiveTexture, (u_viewToCubeWorld * vec4(_reflected, 0.0)).xyz);
#elif defined(USE_REFLECTIVE_COLOR)
    _surface.reflective = u_reflectiveColor;
#else
    _surface.reflective = vec4(0.0);
#endif
#ifdef USE_REFLECTIVE_INTENSITY
    _surface.reflective.rgb *= u_reflectiveIntensity;
#endif
#endif
#ifdef USE_FRESNEL
    _surface.fresnel = 1.0 - clamp(dot(_surface.view, _surface.normal), 0.0, 1.0);
    _surface.fresnel = u_fresnel.x + u_fresnel.y * pow(max(_surface.fresnel, 1e-6), u_fresnel.z);
#ifdef USE_REFLECTIVE
    _surface.reflective *= _surface.fresnel;
#endif
#endif
#ifdef USE_SHININESS
    _surface.shininess = u_materialShininess;
#endif

#ifdef USE_SURFACE_MODIFIER
__DoSurfaceModifier__
#endif

    _lightingContribution.ambient = vec3(0.0);
    _lightingContribution.specular = vec3(0.0);
#ifdef USE_LIGHTING
    _lightingContribution.diffuse = vec3(0.0);
#ifdef USE_AMBIENT_LIGHTING
    _lightingContribution.ambient = u_ambientLightColor.rgb;
#endif
#ifdef USE_PER_PIXEL_LIGHTING
__DoLighting__
#else
    _lightingContribution.diffuse = v_diffuse;
#ifdef USE_SPECULAR
    _lightingContribution.specular = v_specular;
#endif
#endif
#ifdef AVOID_OVERLIGHTING
    _lightingContribution.diffuse = clamp(_lightingContribution.diffuse, 0.0, 1.0);
    _lightingContribution.specular = clamp(_lightingContribution.specular, 0.0, 1.0);
#endif
#else
    _lightingContribution.diffuse = vec3(1.0);
#endif

    vec3 _diffuseLight = _lightingContribution.diffuse;
#ifdef LOCK_AMBIENT_WITH_DIFFUSE
    _diffuseLight += _lightingContribution.ambient;
#endif
    _output.color = vec4(_surface.diffuse.rgb * _diffuseLight, _surface.diffuse.a);
#ifdef USE_SPECULAR
    _output.color.rgb += _surface.specular.rgb * _lightingContribution.specular;
#endif
#ifdef USE_AMBIENT
    _output.color.rgb += _surface.ambient.rgb * _lightingContribution.ambient;
#endif
#ifdef USE_EMISSION
    _output.color.rgb += _surface.emission.rgb;
#endif
#ifdef USE_REFLECTIVE
    _output.color.rgb += _surface.reflective.rgb * _lightingContribution.diffuse;
#endif
#ifdef USE_MULTIPLY
    _output.color.rgb *= _surface.multiply.rgb;
#endif
#ifndef DIFFUSE_PREMULTIPLIED
    _output.color.rgb *= _surface.diffuse.a;
#endif

#ifdef USE_NODE_OPACITY
    _output.color *= u_nodeOpacity;
#endif
#ifdef USE_TRANSPARENT
#ifdef USE_TRANSPARENCY
    _surface.transparent *= u_transparency;
#endif
#ifdef USE_TRANSPARENCY_RGBZERO
    _surface.transparent.a = dot(_surface.transparent.rgb, vec3(0.212671, 0.715160, 0.072169));
    _output.color *= 1.0 - _surface.transparent;
#else
    _output.color *= _surface.transparent.a;
#endif
#elif defined(USE_TRANSPARENCY)
#ifndef USE_TRANSPARENCY_RGBZERO
    _output.color *= u_transparency;
#endif
#endif

#ifdef USE_FRAGMENT_MODIFIER
__DoFragmentModifier__
#endif
#ifdef DISCARDS_INVISIBLE
    if (_output.color == vec4(0.0))
        discard;
#endif
    gl_FragColor = _output.color;
}
