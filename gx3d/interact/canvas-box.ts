/** Where a canvas lies in the page, in CSS pixels. */
export interface CanvasBox {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

export function canvasBox(canvas: HTMLCanvasElement): CanvasBox {
  const { left, top, width, height } = canvas.getBoundingClientRect()
  if (width > 0 && height > 0) return { left, top, width: Math.max(1, width), height: Math.max(1, height) }
  return { left: 0, top: 0, width: canvas.clientWidth || 640, height: canvas.clientHeight || 480 }
}
