#ifdef USE_SKINNING
uniform vec4 u_skinningJointMatrices[60];
attribute vec4 a_skinningWeights;
attribute vec4 a_skinningJoints;
#endif
attribute vec4 a_position;
#ifdef USE_NORMAL
attribute vec3 a_normal;
#endif
#ifdef USE_TANGENT
attribute vec4 a_tangent;
#endif
#ifdef NEED_IN_TEXCOORD0
attribute vec2 a_texCoord0;
#endif
#ifdef NEED_IN_TEXCOORD1
attribute vec2 a_texCoord1;
#endif
#ifdef NEED_IN_TEXCOORD2
attribute vec2 a_texCoord2;
#endif
#ifdef NEED_IN_TEXCOORD3
attribute vec2 a_texCoord3;
#endif
#ifdef NEED_IN_TEXCOORD4
attribute vec2 a_texCoord4;
#endif
#ifdef NEED_IN_TEXCOORD5
attribute vec2 a_texCoord5;
#endif
#ifdef NEED_IN_TEXCOORD6
attribute vec2 a_texCoord6;
#endif
#ifdef NEED_IN_TEXCOORD7
attribute vec2 a_texCoord7;
#endif
#ifdef HAS_VERTEX_COLOR
attribute vec4 a_color;
#endif
#ifdef USE_VERTEX_COLOR
varying vec4 v_vertexColor;
#endif
#ifdef USE_PER_VERTEX_LIGHTING
varying vec3 v_diffuse;
#ifdef USE_SPECULAR
varying vec3 v_specular;
#endif
#endif
#ifdef USE_SHININESS
uniform float u_materialShininess;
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

// A zero vector stays zero.
vec3 _normalized(vec3 v)
{
    return v * inversesqrt(max(dot(v, v), 1e-30));
}

void main()
{
    _geometry.position = a_position;
#if defined(LACKS_NORMALS) && !defined(HAS_ZERO_NORMALS)
    _geometry.normal = vec3(0.0);
#elif defined(USE_NORMAL)
    _geometry.normal = a_normal;
#endif
#ifdef USE_TANGENT
    _geometry.tangent = a_tangent;
#endif
#ifdef NEED_IN_TEXCOORD0
    _geometry.texcoords[0] = a_texCoord0;
#endif
#ifdef NEED_IN_TEXCOORD1
    _geometry.texcoords[1] = a_texCoord1;
#endif
#ifdef NEED_IN_TEXCOORD2
    _geometry.texcoords[2] = a_texCoord2;
#endif
#ifdef NEED_IN_TEXCOORD3
    _geometry.texcoords[3] = a_texCoord3;
#endif
#ifdef NEED_IN_TEXCOORD4
    _geometry.texcoords[4] = a_texCoord4;
#endif
#ifdef NEED_IN_TEXCOORD5
    _geometry.texcoords[5] = a_texCoord5;
#endif
#ifdef NEED_IN_TEXCOORD6
    _geometry.texcoords[6] = a_texCoord6;
#endif
#ifdef NEED_IN_TEXCOORD7
    _geometry.texcoords[7] = a_texCoord7;
#endif
#ifdef HAS_VERTEX_COLOR
    _geometry.color = a_color;
#else
    _geometry.color = vec4(1.0);
#endif

#ifdef USE_SKINNING
    vec3 _skinned = vec3(0.0);
#ifdef USE_NORMAL
    vec3 _skinnedNormal = vec3(0.0);
#endif
#ifdef USE_TANGENT
    vec3 _skinnedTangent = vec3(0.0);
#endif
    for (int i = 0; i < MAX_BONE_INFLUENCES; i++) {
        int row = int(a_skinningJoints[i]);
        float weight = a_skinningWeights[i];
        vec4 r0 = u_skinningJointMatrices[row];
        vec4 r1 = u_skinningJointMatrices[row + 1];
        vec4 r2 = u_skinningJointMatrices[row + 2];
        _skinned += weight
            * vec3(dot(_geometry.position, r0), dot(_geometry.position, r1),
                dot(_geometry.position, r2));
#ifdef USE_NORMAL
        // By the inverse transpose. A joint that flattens space adds nothing.
        vec3 c = cross(r1.xyz, r2.xyz);
        float det = dot(r0.xyz, c);
        if (det != 0.0)
            _skinnedNormal += weight / det
                * vec3(dot(_geometry.normal, c), dot(_geometry.normal, cross(r2.xyz, r0.xyz)),
                    dot(_geometry.normal, cross(r0.xyz, r1.xyz)));
#endif
#ifdef USE_TANGENT
        _skinnedTangent += weight
            * vec3(dot(_geometry.tangent.xyz, r0.xyz), dot(_geometry.tangent.xyz, r1.xyz),
                dot(_geometry.tangent.xyz, r2.xyz));
#endif
    }
    _geometry.position = vec4(_skinned, 1.0);
#ifdef USE_NORMAL
    _geometry.normal = _skinnedNormal;
#endif
#ifdef USE_TANGENT
    _geometry.tangent.xyz = _skinnedTangent;
#endif
#endif

#ifdef USE_GEOMETRY_MODIFIER
__DoGeometryModifier__
#endif

#if SEPARATE_PROJECTION
    _surface.position = (u_modelViewTransform * _geometry.position).xyz;
#endif
#ifdef USE_NORMAL
    _surface.normal = _normalized((u_normalTransform * vec4(_geometry.normal, 0.0)).xyz);
#endif
#ifdef USE_TANGENT
    _surface.tangent = _normalized((u_normalTransform * vec4(_geometry.tangent.xyz, 0.0)).xyz);
#endif
#ifdef USE_BITANGENT
    _surface.bitangent = cross(_surface.tangent, _surface.normal);
#endif

#ifdef USE_PER_VERTEX_LIGHTING
    _surface.view = normalize(-_surface.position);
#ifdef USE_SHININESS
    _surface.shininess = u_materialShininess;
#endif
    _lightingContribution.ambient = vec3(0.0);
    _lightingContribution.diffuse = vec3(0.0);
    _lightingContribution.specular = vec3(0.0);
__DoLighting__
    v_diffuse = _lightingContribution.diffuse;
#ifdef USE_SPECULAR
    v_specular = _lightingContribution.specular;
#endif
#endif

#if (USE_POSITION == 2) || (USE_VIEW == 2)
    v_position = _surface.position;
#endif
#if USE_NORMAL == 2
    v_normal = _surface.normal;
#endif
#if USE_TANGENT == 2
    v_tangent = _surface.tangent;
#endif
#if USE_BITANGENT == 2
    v_bitangent = _surface.bitangent;
#endif
#ifdef USE_VERTEX_COLOR
    v_vertexColor = _geometry.color;
#endif
#ifdef USE_TEXCOORD
__DoTexcoord__
#endif

#if SEPARATE_PROJECTION
    gl_Position = u_projectionTransform * vec4(_surface.position, 1.0);
#else
    gl_Position = u_modelViewProjectionTransform * _geometry.position;
#endif
}
