uniform sampler2D u_color;
uniform sampler2D u_depth;
uniform float u_middleZ;
varying vec2 v_texcoord;

// Where a filter has drawn beside the node, its middle gives the depth.
void main()
{
    float depth = texture2D(u_depth, v_texcoord).r;
    gl_FragDepth = depth == 1.0 ? u_middleZ : depth;
    gl_FragColor = texture2D(u_color, v_texcoord);
}
