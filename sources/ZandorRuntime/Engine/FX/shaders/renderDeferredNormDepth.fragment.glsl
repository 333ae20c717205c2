varying vec3 v_position;
varying vec3 v_normal;

void main()
{
    vec3 normal = v_normal;
    if (normal == vec3(0.0)) // the mesh has none
        normal = cross(normalize(dFdx(v_position)), normalize(dFdy(v_position)));
    gl_FragColor = vec4(normalize(normal), 1.0);
}
