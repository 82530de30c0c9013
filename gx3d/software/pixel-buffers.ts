/** What the processor draws into, row by row from the top left corner. */
export interface PixelBuffers {
  readonly width: number
  readonly height: number
  /** Four floats a pixel, brighter than white where there is so much light. */
  readonly color: Float32Array
  /** From 0, the nearest that is shown, to 1. */
  readonly depth: Float32Array
  /** Which triangle is seen, counted from 1; 0 is none. */
  readonly faces: Uint32Array
}

export const makePixelBuffers = (width: number, height: number): PixelBuffers => ({
  width,
  height,
  color: new Float32Array(width * height * 4),
  depth: new Float32Array(width * height),
  faces: new Uint32Array(width * height),
})

/** Where a point of the picture lies: from 0 to its width or height, as on a graphics card. */
export const toColumn = (ndcX: number, width: number): number => (ndcX * 0.5 + 0.5) * width
export const toRow = (ndcY: number, height: number): number => (0.5 - ndcY * 0.5) * height

export const toByte = (value: number): number => (value <= 0 ? 0 : value >= 1 ? 255 : Math.round(value * 255))
