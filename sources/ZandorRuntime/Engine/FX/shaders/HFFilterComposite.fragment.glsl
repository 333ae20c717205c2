uniform sampler2D u_color;
uniform sampler2D u_depth;
uniform float u_middleZ;
uniform float u_leastAlpha;
varying vec2 v_texcoord;

// Where a filter has drawn beside the node, its middle gives the depth.
void main()
{
    vec4 color = texture2D(u_color, v_texcoord);
    if (color.a < u_leastAlpha)
        discard;
    float depth = texture2D(u_depth, v_texcoord).r;
    gl_FragDepth = depth == 1.0 ? u_middleZ : depth;
    gl_FragColor = color;
}
