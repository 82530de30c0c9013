import { port } from '#platform/page/index.ts'
import { HEIGHT, WIDTH } from './pyramid-layout.ts'

/** Zoom and pan of a drawing, in its own units. */
export interface Zoom {
  readonly x: number
  readonly y: number
  readonly scale: number
}

const wholeDrawing: Zoom = { x: 0, y: 0, scale: 1 }

const SMALLEST = 0.4
const LARGEST = 8
const BUTTON_FACTOR = 1.3
/** A shorter drag is a click. */
const CLICK_SLOP_PX = 3

/** What is at the point stays there. */
export function zoomAt(zoom: Zoom, factor: number, point: { readonly x: number; readonly y: number }): Zoom {
  const scale = Math.min(LARGEST, Math.max(SMALLEST, zoom.scale * factor))
  const ratio = scale / zoom.scale
  return { scale, x: point.x - (point.x - zoom.x) * ratio, y: point.y - (point.y - zoom.y) * ratio }
}

/**
 * Lets a person zoom and move the drawing of a stage, which holds an `svg`, in it an element with `data-zoomed-part`,
 * buttons with `data-zoom-by`, and an `output` for the scale. Writes to them itself, so a redraw changes nothing of it.
 */
export const ZoomAndPan = port('swarm/ZoomAndPan', (stage) => {
  const svg = stage.querySelector('svg')
  const drawing = svg?.querySelector('[data-zoomed-part]')
  const readout = stage.querySelector('output')
  if (!svg || !drawing || !readout) throw new Error('The stage holds no drawing.')

  let zoom = wholeDrawing
  const show = (next: Zoom) => {
    zoom = next
    drawing.setAttribute('transform', `translate(${next.x.toFixed(2)} ${next.y.toFixed(2)}) scale(${next.scale})`)
    readout.textContent = `${Math.round(next.scale * 100)}%`
  }
  show(zoom)

  const toDrawing = (event: MouseEvent) =>
    new DOMPoint(event.clientX, event.clientY).matrixTransform(svg.getScreenCTM()?.inverse())
  const isOnDrawing = ({ target }: Event) => target instanceof Node && svg.contains(target)

  const attached = new AbortController()
  const { signal } = attached
  stage.addEventListener(
    'wheel',
    (event) => {
      if (!isOnDrawing(event)) return
      event.preventDefault()
      // A pinch on a touchpad comes as a wheel with Ctrl, in small steps.
      const power = -event.deltaY * (event.ctrlKey ? 0.01 : 0.0022)
      show(zoomAt(zoom, Math.exp(Math.min(0.5, Math.max(-0.5, power))), toDrawing(event)))
    },
    { passive: false, signal },
  )
  stage.addEventListener('dblclick', (event) => isOnDrawing(event) && show(wholeDrawing), { signal })

  let endDrag = () => {}
  let isClickOfDrag = false
  stage.addEventListener(
    'pointerdown',
    (event) => {
      isClickOfDrag = false
      if (event.button !== 0 || !event.isPrimary || !isOnDrawing(event)) return
      endDrag()
      const { pointerId } = event
      const [pressed, before] = [toDrawing(event), zoom]
      const dragging = new AbortController()
      endDrag = () => {
        dragging.abort()
        delete stage.dataset.panning
      }
      const move = (moved: PointerEvent) => {
        if (moved.pointerId !== pointerId) return
        if (!stage.dataset.panning) {
          if (Math.hypot(moved.clientX - event.clientX, moved.clientY - event.clientY) <= CLICK_SLOP_PX) return
          stage.dataset.panning = 'true'
          // Only now: a pointer that is held from the start would take the click from what it is on.
          stage.setPointerCapture(pointerId)
        }
        const now = toDrawing(moved)
        show({ ...before, x: before.x + now.x - pressed.x, y: before.y + now.y - pressed.y })
      }
      const release = (released: PointerEvent) => {
        if (released.pointerId !== pointerId) return
        isClickOfDrag = stage.dataset.panning !== undefined
        endDrag()
      }
      stage.addEventListener('pointermove', move, { signal: dragging.signal })
      addEventListener('pointerup', release, { signal: dragging.signal })
      addEventListener('pointercancel', release, { signal: dragging.signal })
    },
    { signal },
  )
  stage.addEventListener(
    'click',
    (event) => {
      if (isClickOfDrag) event.stopPropagation()
      isClickOfDrag = false
      const button = event.target instanceof Element && event.target.closest<HTMLElement>('[data-zoom-by]')
      if (!button) return
      const centre = { x: WIDTH / 2, y: HEIGHT / 2 }
      const by = button.dataset.zoomBy
      show(by === 'fit' ? wholeDrawing : zoomAt(zoom, by === 'in' ? BUTTON_FACTOR : 1 / BUTTON_FACTOR, centre))
    },
    { capture: true, signal },
  )
  return {
    detach() {
      endDrag()
      attached.abort()
    },
  }
})
