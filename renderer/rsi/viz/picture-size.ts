import { clampNumber } from '#gx3d/core/numbers.ts'

/** How many device pixels a scene is drawn with. */
export interface PictureSize {
  readonly width: number
  readonly height: number
  /** Device pixels for each CSS pixel, at least 1. */
  readonly dpr: number
}

const SMALLEST = { width: 240, height: 220 }
const LARGEST = { width: 1920, height: 1200 }
const MOST_PIXELS = 2_000_000
const RATIO_STEP = 0.25

/** As sharp as the screen, but with no more pixels than can be drawn in time. What is larger still is shown enlarged. */
export function pictureSize(cssWidth: number, cssHeight: number, screenRatio: number, maxRatio: number): PictureSize {
  const scale = Math.min(1, LARGEST.width / cssWidth, LARGEST.height / cssHeight)
  const width = Math.max(SMALLEST.width, Math.round(cssWidth * scale))
  const height = Math.max(SMALLEST.height, Math.round(cssHeight * scale))
  const at = (dpr: number): PictureSize => ({ width: Math.round(width * dpr), height: Math.round(height * dpr), dpr })

  let picture = at(clampNumber(screenRatio, 1, maxRatio))
  while (picture.dpr > 1 && picture.width * picture.height > MOST_PIXELS) {
    picture = at(Math.max(1, picture.dpr - RATIO_STEP))
  }
  return picture
}
