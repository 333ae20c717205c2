struct VOROutput {
    vec4 color;
} _output;
