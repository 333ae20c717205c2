attribute vec3 a_position;
attribute vec4 a_color;
uniform mat4 u_modelViewProjectionTransform;
varying vec4 v_vertexColor;

void main()
{
    v_vertexColor = a_color;
    gl_Position = u_modelViewProjectionTransform * vec4(a_position, 1.0);
}
