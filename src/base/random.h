// The engine's random numbers: fast, the same everywhere for a seed, and no secret.

#pragma once

#include <cstdint>

uint32_t vexRand ();
void vexSrand ( uint32_t uSeed );
void vexAutoSrand ();
