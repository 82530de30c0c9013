import { Effect } from 'effect'
import { typedKey } from '#shared/text/typed-key.ts'
import { clampNumber } from '../core/numbers.ts'
import type { CameraBookmark, CameraRig } from './camera-rig.ts'
import { canvasBox } from './canvas-box.ts'

export interface OrbitControlsOptions {
  /** Radians for each pixel that the pointer moves. */
  readonly orbitSensitivity?: number
  readonly zoomSensitivity?: number
  /** How long flights to bookmarks take. */
  readonly flyDurationMs?: number
  /** Where keys are heard: the whole window, if nothing else is given. */
  readonly keyboardTarget?: EventTarget
  readonly onUserInteraction?: () => void
  /** Gets the place on the canvas; true keeps the view from being reset. */
  readonly onDoubleClick?: (x: number, y: number) => boolean | undefined
  readonly onReset?: () => void
  readonly onBookmarkSelect?: (bookmark: CameraBookmark, index: number) => void
  readonly onToggleFreeze?: () => void
  readonly onToggleAccent?: () => void
  readonly onScrubDelta?: (delta: number) => void
}

/** The furthest that one turn of the wheel counts. */
const MAX_WHEEL_DELTA = 600

/** Everything that answers to Space itself. */
const CONTROLS = [
  ...['button', 'a[href]', 'summary', 'input', 'select', 'textarea', 'audio', 'video'],
  ...['button', 'link', 'checkbox', 'radio', 'switch', 'tab', 'slider', 'option', 'treeitem'].map(withRole),
  ...['menuitem', 'menuitemcheckbox', 'menuitemradio'].map(withRole),
].join()

/**
 * Turns the view with the pointer (Shift, the middle or the right button move it), comes nearer with the wheel, and
 * resets it with a double click. Whoever opens things by double click listens after this, and so has the last word.
 */
export const attachOrbitControls = (canvas: HTMLCanvasElement, rig: CameraRig, options: OrbitControlsOptions = {}) =>
  Effect.asVoid(
    Effect.acquireRelease(
      Effect.sync(() => {
        const listeners = new AbortController()
        const { touchAction } = canvas.style
        canvas.style.touchAction = 'none' // a finger would scroll the page
        listenToPointer(canvas, rig, options, listeners.signal)
        listenToKeys(canvas, rig, options, listeners.signal)
        return () => {
          listeners.abort()
          canvas.style.touchAction = touchAction
        }
      }),
      (detach) => Effect.sync(detach),
    ),
  )

/** Whether somebody types there. */
export function isEditableTarget(target: EventTarget | null | undefined): boolean {
  if (typeof Element === 'undefined' || !(target instanceof Element)) return false
  if (target instanceof HTMLElement && target.isContentEditable) return true
  return (
    target.getAttribute('contenteditable')?.toLowerCase() === 'true' ||
    ['INPUT', 'TEXTAREA', 'SELECT'].includes(target.tagName.toUpperCase()) ||
    ['textbox', 'combobox', 'searchbox'].includes(target.getAttribute('role') ?? '')
  )
}

interface Drag {
  readonly pointerId: number
  readonly isPan: boolean
  x: number
  y: number
}

function listenToPointer(
  canvas: HTMLCanvasElement,
  rig: CameraRig,
  options: OrbitControlsOptions,
  signal: AbortSignal,
): void {
  const { orbitSensitivity = 0.0065, zoomSensitivity = 0.0014, flyDurationMs = 420 } = options
  const { onUserInteraction, onDoubleClick, onReset } = options
  let drag: Drag | null = null

  const place = ({ clientX, clientY }: MouseEvent) => {
    const { left, top, width, height } = canvasBox(canvas)
    return { x: clientX - left, y: clientY - top, width, height }
  }

  canvas.addEventListener(
    'pointerdown',
    ({ pointerId, button, shiftKey, clientX: x, clientY: y }) => {
      if (button < 0 || button > 2) return
      drag = { pointerId, isPan: button > 0 || shiftKey, x, y }
      capture(canvas, pointerId)
      onUserInteraction?.()
    },
    { signal },
  )

  canvas.addEventListener(
    'pointermove',
    ({ pointerId, shiftKey, clientX, clientY }) => {
      if (drag?.pointerId !== pointerId) return
      const dx = clientX - drag.x
      const dy = clientY - drag.y
      if (dx === 0 && dy === 0) return
      drag.x = clientX
      drag.y = clientY
      if (drag.isPan || shiftKey) {
        const { width, height } = canvasBox(canvas)
        rig.panByScreenDelta(dx, dy, width, height)
      } else {
        rig.orbitBy(-dx * orbitSensitivity, -dy * orbitSensitivity)
      }
      onUserInteraction?.()
    },
    { signal },
  )

  const endDrag = ({ pointerId }: PointerEvent) => {
    if (drag?.pointerId !== pointerId) return
    drag = null
    if (canvas.hasPointerCapture(pointerId)) canvas.releasePointerCapture(pointerId)
  }
  canvas.addEventListener('pointerup', endDrag, { signal })
  canvas.addEventListener('pointercancel', endDrag, { signal })
  canvas.addEventListener('contextmenu', (event) => event.preventDefault(), { signal })

  canvas.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault()
      const { deltaY } = event
      if (!Number.isFinite(deltaY) || deltaY === 0) return
      const { x, y, width, height } = place(event)
      const ndcX = clampNumber((x / width) * 2 - 1, -1, 1)
      const ndcY = clampNumber(1 - (y / height) * 2, -1, 1)
      const factor = Math.exp(clampNumber(deltaY, -MAX_WHEEL_DELTA, MAX_WHEEL_DELTA) * zoomSensitivity)
      rig.zoomByFactor(factor, ndcX, ndcY, width / height)
      onUserInteraction?.()
    },
    { signal, passive: false },
  )

  canvas.addEventListener(
    'dblclick',
    (event) => {
      const { x, y } = place(event)
      if (onDoubleClick?.(x, y) !== true) {
        rig.reset({ durationMs: flyDurationMs })
        onReset?.()
      }
      onUserInteraction?.()
    },
    { signal },
  )
}

function listenToKeys(
  canvas: HTMLCanvasElement,
  rig: CameraRig,
  options: OrbitControlsOptions,
  signal: AbortSignal,
): void {
  const { flyDurationMs: durationMs = 420, keyboardTarget = canvas.ownerDocument.defaultView ?? canvas } = options
  const { onUserInteraction, onReset, onBookmarkSelect, onToggleFreeze, onToggleAccent, onScrubDelta } = options

  /** What a key does here, if anything. */
  function actionOf(event: KeyboardEvent): (() => void) | undefined {
    const { code, shiftKey, target } = event
    const key = typedKey(event)
    if (/^[1-9]$/.test(key)) {
      const index = Number(key) - 1
      const bookmark = rig.getBookmarks()[index]
      if (!bookmark) return
      return () => {
        rig.flyTo(bookmark, { durationMs })
        onBookmarkSelect?.(bookmark, index)
      }
    }
    if (key === ' ' || code === 'Space') {
      return target instanceof Element && target.closest(CONTROLS) ? undefined : onToggleFreeze
    }
    switch (key.toLowerCase()) {
      case 'r':
        return () => {
          rig.reset({ durationMs })
          onReset?.()
        }
      case 'm':
        return onToggleAccent
      case 'arrowleft':
      case 'arrowright': {
        const delta = (key.toLowerCase() === 'arrowleft' ? -1 : 1) * (shiftKey ? 10 : 1)
        return onScrubDelta && (() => onScrubDelta(delta))
      }
    }
  }

  const onKeyDown = (event: Event) => {
    if (!(event instanceof KeyboardEvent) || event.defaultPrevented) return
    if (event.ctrlKey || event.metaKey || event.altKey || isEditableTarget(event.target)) return
    // A field may have taken the focus at this very key.
    if (isEditableTarget(document.activeElement)) return
    const act = actionOf(event)
    if (!act) return
    event.preventDefault()
    act()
    onUserInteraction?.()
  }
  keyboardTarget.addEventListener('keydown', onKeyDown, { signal })
}

function withRole(role: string): string {
  return `[role=${role}]`
}

/** Keeps a drag going outside the canvas. A pointer that has just gone can't be held, and needn't be. */
function capture(canvas: HTMLCanvasElement, pointerId: number): void {
  try {
    canvas.setPointerCapture(pointerId)
  } catch {}
}
