// What the graphics card's programs read beside strokes, instances and HUD quads. `bytes` is a record's size; each other
// number is where a field starts, counted in floats. A vector has four floats, a matrix sixteen.

/** Shared by all programs that draw meshes. */
export const FRAME_UNIFORMS = { bytes: 96, viewProj: 0, lightDirAndAmbient: 16, lightColor: 20 } as const

/** One for each entity with a mesh. */
export const OBJECT_UNIFORMS = { bytes: 80, model: 0, tint: 16 } as const

export const STROKE_UNIFORMS = { bytes: 144, viewProj: 0, model: 16, viewport: 32 } as const

/** Matrices that strokes may name; the first one is the identity. */
export const STROKE_MODELS = 64

export const GRID_PLANE_UNIFORMS = {
  bytes: 272,
  viewProj: 0,
  cameraEyeAndY: 16,
  spacingAndFog: 20,
  lightingAndExtent: 24,
  color: 28,
  ringCountAndReach: 32,
  rings: 36,
} as const

export const MAX_PULSE_RINGS = 8

export const BLOOM_EXTRACT_UNIFORMS = { bytes: 32, params: 0, extra: 4 } as const

export const BLOOM_BLUR_UNIFORMS = { bytes: 16, params: 0 } as const

export const TONEMAP_UNIFORMS = { bytes: 32, tone: 0, fx: 4 } as const

export const HUD_UNIFORMS = { bytes: 16, viewport: 0 } as const

export const PICK_FRAME_UNIFORMS = { bytes: 64, viewProj: 0 } as const

/** One for each mesh that can be picked. `idAndFlags` are four whole numbers, not floats. */
export const PICK_OBJECT_UNIFORMS = { bytes: 80, model: 0, idAndFlags: 16 } as const
