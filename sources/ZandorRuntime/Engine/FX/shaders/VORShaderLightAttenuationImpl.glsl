#if USE_ATTENUATION == 1
    _light.intensity *= step(_light.dist, _light.att.x);
#elif USE_ATTENUATION == 2
    _light.intensity *= clamp(_light.dist * _light.att.x + _light.att.y, 0.0, 1.0);
#elif USE_ATTENUATION == 3
    _light.intensity *= pow(clamp(_light.dist * _light.att.x + _light.att.y, 0.0, 1.0), _light.att.z);
#endif
#if USE_SPOT_ATTENUATION == 1
    _light.intensity *= step(_light.spot.x, dot(_light.direction, _light.dir));
#elif USE_SPOT_ATTENUATION == 2
    _light.intensity *= clamp(dot(_light.direction, _light.dir) * _light.spot.x + _light.spot.y, 0.0, 1.0);
#elif USE_SPOT_ATTENUATION == 3
    _light.intensity *= pow(clamp(dot(_light.direction, _light.dir) * _light.spot.x + _light.spot.y, 0.0, 1.0), _light.spot.z);
#endif
#ifdef USE_GOBO
    vec4 _goboPosition = _light.goboMatrix * vec4(_surface.position, 1.0);
    _light.intensity *= texture2D(GOBO_SAMPLER, _goboPosition.xy / _goboPosition.w);
#endif
