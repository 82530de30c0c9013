// Whole numbers take less than half the memory that floats do, and reading and writing it is most of a frame's work.

/** Light that is as bright as white. Sixteen steps of it make one of the picture's bytes. */
export const WHITE_LIGHT = 4096

/** The brightest that a pixel can be, sixteen times as bright as white. */
export const MOST_LIGHT = 0xffff

/** What the processor draws into, row by row from the top left corner. */
export interface PixelBuffers {
  readonly width: number
  readonly height: number
  /** Red, green and blue light of each pixel, counted so that `WHITE_LIGHT` is white. */
  readonly color: Uint16Array
  /** From 0, the nearest that is shown, to 1. */
  readonly depth: Float32Array
  /** Which triangle is seen, counted from 1; 0 is none. */
  readonly faces: Uint32Array
}

export const makePixelBuffers = (width: number, height: number): PixelBuffers => ({
  width,
  height,
  color: new Uint16Array(width * height * 3),
  depth: new Float32Array(width * height),
  faces: new Uint32Array(width * height),
})

/** Where a point of the picture lies: from 0 to its width or height, as on a graphics card. */
export const toColumn = (ndcX: number, width: number): number => (ndcX * 0.5 + 0.5) * width
export const toRow = (ndcY: number, height: number): number => (0.5 - ndcY * 0.5) * height

export const toByte = (value: number): number => (value <= 0 ? 0 : value >= 1 ? 255 : Math.round(value * 255))
