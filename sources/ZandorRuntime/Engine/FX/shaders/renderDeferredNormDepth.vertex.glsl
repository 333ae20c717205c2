uniform mat4 u_modelViewProjectionTransform;
uniform mat4 u_modelViewTransform;
uniform mat4 u_normalTransform;
attribute vec4 a_position;
attribute vec3 a_normal;
varying vec3 v_position;
varying vec3 v_normal;

void main()
{
    v_position = (u_modelViewTransform * a_position).xyz;
    v_normal = (u_normalTransform * vec4(a_normal, 0.0)).xyz;
    gl_Position = u_modelViewProjectionTransform * a_position;
}
