import { clampInt, clampNumber } from './numbers.ts'

export type RenderQuality = 'high' | 'medium' | 'low'

/** How the 3D picture becomes what is seen. */
export interface RenderGraphConfig {
  /** `low` goes without bloom. */
  readonly quality: RenderQuality
  /** Goes without bloom and grain. */
  readonly reducedMotion: boolean
  /** Keeps light brighter than white and maps it to the screen's range at the end. Else it is cut off. */
  readonly hdrEnabled: boolean
  readonly bloom: BloomConfig
  readonly exposure: number
  /** How bright black becomes. */
  readonly blackLift: number
  readonly vignetteStrength: number
  readonly grainStrength: number
  /** Device pixels for each CSS pixel, at least 1. The layout's size is the backend's divided by it. */
  readonly dpr: number
}

export interface BloomConfig {
  readonly enabled: boolean
  /** From this luminance on, light glows. */
  readonly threshold: number
  /** Width of the soft transition around it. */
  readonly knee: number
  readonly mix: number
  /** How many times the picture is halved. */
  readonly levels: number
}

export type RenderGraphPatch = Partial<Omit<RenderGraphConfig, 'bloom'>> & { readonly bloom?: Partial<BloomConfig> }

export const DEFAULT_RENDER_GRAPH_CONFIG: RenderGraphConfig = {
  quality: 'high',
  reducedMotion: false,
  hdrEnabled: true,
  bloom: { enabled: true, threshold: 0.85, knee: 0.25, mix: 0.28, levels: 4 },
  exposure: 1.35,
  blackLift: 0.015,
  vignetteStrength: 0.14,
  grainStrength: 0.008,
  dpr: 1,
}

const MAX_BLOOM_LEVELS = 4

/** The pixel ratios that backends draw at. A page that is zoomed out has a lower one, and is drawn finer than need be. */
export const MIN_DPR = 1
export const MAX_DPR = 3
const BLOOM_LEVELS: Readonly<Record<RenderQuality, number>> = { high: MAX_BLOOM_LEVELS, medium: 2, low: 0 }

/** Four half floats. */
const HDR_PIXEL_BYTES = 8

/** `patch` over `base`, every value within its bounds. */
export function normalizeRenderGraphConfig(
  patch?: RenderGraphPatch,
  base: RenderGraphConfig = DEFAULT_RENDER_GRAPH_CONFIG,
): RenderGraphConfig {
  if (!patch) return base
  const { quality = base.quality, reducedMotion = base.reducedMotion, bloom = {} } = patch
  const levels = patch.quality ? BLOOM_LEVELS[patch.quality] : base.bloom.levels
  return {
    quality,
    reducedMotion,
    hdrEnabled: patch.hdrEnabled ?? base.hdrEnabled,
    bloom: {
      enabled: bloom.enabled ?? (patch.quality === 'low' ? false : base.bloom.enabled),
      threshold: clampNumber(bloom.threshold ?? base.bloom.threshold, 0, Number.MAX_VALUE),
      knee: clampNumber(bloom.knee ?? base.bloom.knee, 0.00001, Number.MAX_VALUE),
      mix: clampNumber(bloom.mix ?? base.bloom.mix, 0, Number.MAX_VALUE),
      levels: clampInt(bloom.levels ?? levels, 0, MAX_BLOOM_LEVELS),
    },
    exposure: clampNumber(patch.exposure ?? base.exposure, 0.05, Number.MAX_VALUE),
    blackLift: clampNumber(patch.blackLift ?? base.blackLift, 0, 0.25),
    vignetteStrength: clampNumber(patch.vignetteStrength ?? base.vignetteStrength, 0, 1),
    grainStrength: reducedMotion ? 0 : clampNumber(patch.grainStrength ?? base.grainStrength, 0, 0.015),
    dpr: clampNumber(patch.dpr ?? base.dpr, MIN_DPR, MAX_DPR),
  }
}

export const isBloomActive = ({ quality, reducedMotion, hdrEnabled, bloom }: RenderGraphConfig): boolean =>
  hdrEnabled && bloom.enabled && bloom.levels > 0 && quality !== 'low' && !reducedMotion

export interface BloomMip {
  readonly level: number
  readonly width: number
  readonly height: number
  readonly bytes: number
}

/** The halved pictures that bloom is made of, the first half as wide and high as the frame. */
export function bloomMipChain(width: number, height: number, levels: number): BloomMip[] {
  return Array.from({ length: clampInt(levels, 0, MAX_BLOOM_LEVELS) }, (_, level) => {
    const halved = (side: number) => Math.max(1, Math.floor(side) >> (level + 1))
    const size = { width: halved(width), height: halved(height) }
    return { level, ...size, bytes: hdrBytes(size.width, size.height) }
  })
}

/** What a picture that can be brighter than white takes. */
export const hdrBytes = (width: number, height: number): number => width * height * HDR_PIXEL_BYTES

export const luminance = (r: number, g: number, b: number): number => 0.2126 * r + 0.7152 * g + 0.0722 * b

/** The share of a light that glows. */
export function bloomShare(
  lum: number,
  threshold = DEFAULT_RENDER_GRAPH_CONFIG.bloom.threshold,
  knee = DEFAULT_RENDER_GRAPH_CONFIG.bloom.knee,
): number {
  if (lum <= 0) return 0
  const k = Math.max(knee, 0.00001)
  const soft = Math.min(Math.max(lum - threshold + k, 0), 2 * k)
  return Math.min(Math.max((soft * soft) / (4 * k), lum - threshold) / lum, 1)
}

export const applyBloomMix = (c: number, bloom: number, mix = DEFAULT_RENDER_GRAPH_CONFIG.bloom.mix): number =>
  c + bloom * mix

/** Maps any brightness below 1. */
export const exposureCurve = (c: number, exposure = DEFAULT_RENDER_GRAPH_CONFIG.exposure): number =>
  1 - Math.exp(-Math.max(c, 0) * exposure)

export const applyBlackLift = (c: number, lift = DEFAULT_RENDER_GRAPH_CONFIG.blackLift): number => lift + (1 - lift) * c
