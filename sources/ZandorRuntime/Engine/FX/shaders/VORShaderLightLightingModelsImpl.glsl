    _lightingContribution.diffuse += max(0.0, dot(_surface.normal, _light.direction)) * _light.intensity.rgb;
#ifdef USE_SPECULAR
#ifdef USE_LM_PHONG
    float _highlight = dot(reflect(-_light.direction, _surface.normal), _surface.view);
#else
    float _highlight = dot(normalize(_light.direction + _surface.view), _surface.normal);
#endif
    _highlight = _highlight > 0.0 ? pow(_highlight, _surface.shininess) : 0.0;
    _lightingContribution.specular += _highlight * _light.intensity.rgb;
#endif
