/*
 * Finds the entity under a pixel from two sources and tells subscribers of the result. A pick
 * first collects the boxes on the ray, then asks the backend, whose entity wins; the ray adds the
 * position and, unless `cpuFallback` is off, stands in when the backend is busy or finds nothing.
 * The picks of a service share a busy flag, the time of the last hover and the set of subscriber
 * queues. DOM picking is a layer on top, which turns pointer events into backend pixels and calls
 * the same methods. Closing the scope ends the event streams, but picks still return answers.
 */
import { type Cause, Effect, Queue, type Scope, Stream } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Backend, PickResult } from '../core/backend.ts'
import { nonFinitePick, type PickingError } from '../core/errors.ts'
import type { Vec3 } from '../core/numbers.ts'
import type { Scene } from '../core/world.ts'
import { canvasBox } from './canvas-box.ts'
import { type PickBounds, pickEntitiesAlongRay } from './ray.ts'

export type PickKind = 'hover' | 'select' | 'double_click'

export interface PickEvent {
  readonly kind: PickKind
  /**
   * Null for a miss, which is published like a hit.
   */
  readonly entityId: number | null
  /** The pixel that was asked for. */
  readonly xPx: number
  readonly yPx: number
  /** Where the ray through it met the entity's box. */
  readonly worldPos?: Vec3
  /** Who has told the entity: the backend, or the ray. */
  readonly method: PickResult['method'] | 'cpu-ray-aabb'
}

export interface PickServiceOptions {
  /**
   * 67 when left out. A negative number counts as 0, which leaves only the busy backend to hold
   * hovers back.
   */
  readonly hoverThrottleMs?: number
  /** How far a pointer may move, in CSS pixels, between press and release of a click. */
  readonly clickDragThresholdPx?: number
  /** Takes the nearest box on the ray when the backend finds nothing. */
  readonly cpuFallback?: boolean
  /**
   * The clock for the hover interval, `performance.now` by default. Only differences count, so it
   * may start anywhere.
   */
  readonly nowMs?: () => number
  /**
   * An entity listed here is tested by this box alone, not by the one its matrix gives. Of several
   * with the same id, the last one holds.
   */
  readonly bounds?: readonly PickBounds[]
}

export interface DomPickingOptions {
  readonly enableHover?: boolean
  /**
   * Hears only the picks of this canvas, and not the hovers that were held back.
   */
  readonly onPickEvent: (event: PickEvent) => void
}

export interface PickService {
  pickSelect(xPx: number, yPx: number): Effect.Effect<PickEvent, PickingError>
  pickDoubleClick(xPx: number, yPx: number): Effect.Effect<PickEvent, PickingError>
  /** Null when it comes too soon after the last one, or during another pick. */
  pickHover(xPx: number, yPx: number): Effect.Effect<PickEvent | null, PickingError>
  /** All events from now on. It ends with the service. */
  subscribePickEvents(): Effect.Effect<Stream.Stream<PickEvent>, never, Scope.Scope>
  /** Picks where people click. Attached after the orbit controls, so that a part wins over their double click. */
  attachDomPicking(canvas: HTMLCanvasElement, options: DomPickingOptions): Effect.Effect<void, never, Scope.Scope>
}

/** Tells what is under a pixel. It closes with the caller's scope. */
export const makePickService = Effect.fnUntraced(function* (
  world: Scene,
  backend: Backend,
  options: PickServiceOptions = {},
) {
  const { cpuFallback = true, nowMs = () => performance.now(), clickDragThresholdPx = 5 } = options
  const hoverThrottleMs = Math.max(0, options.hoverThrottleMs ?? 67)
  const bounds = [...new Map(options.bounds?.map((box) => [box.entityId, box])).values()]
  const subscribers = new Set<Queue.Queue<PickEvent, Cause.Done>>()
  let isClosed = false
  let isAsking = false
  // Lets the first hover through, whatever the clock says.
  let lastHoverMs = Number.NEGATIVE_INFINITY

  yield* Effect.addFinalizer(() =>
    Effect.sync(() => {
      // Makes later subscriptions end at once, as no one would be left to end their queues.
      isClosed = true
      for (const events of subscribers) Queue.endUnsafe(events)
      subscribers.clear()
    }),
  )

  /** One at a time: what comes meanwhile is left to the ray. */
  const askBackend = (xPx: number, yPx: number) =>
    Effect.suspend(() => {
      // The check is suspended, so it is made when the pick runs and not when its effect is built.
      // Null here means not asked, which differs from an answer without an entity.
      if (isAsking) return Effect.succeed(null)
      isAsking = true
      // Clears the flag after a failure or an interruption too. Otherwise hovers would stop for
      // good and the other picks would be left to the ray.
      return Effect.ensuring(
        backend.pickEntityAt(xPx, yPx),
        Effect.sync(() => {
          isAsking = false
        }),
      )
    })

  const pick = Effect.fnUntraced(function* (kind: PickKind, xPx: number, yPx: number) {
    yield* requireFinite(backend, xPx, yPx)
    // Taken before the backend is asked, so that the positions belong to the frame of the request,
    // even if the world moves on during the wait.
    const hits = pickEntitiesAlongRay(world, null, xPx, yPx, backend.width, backend.height, bounds)
    const answer = yield* askBackend(xPx, yPx)
    const found = answer?.entityId ?? null
    // Entity 0 is a valid find, hence the comparison with null rather than a test for truth.
    const fallback = found === null && cpuFallback ? hits[0] : undefined
    const hit = fallback ?? (found === null ? undefined : (hits.find(({ entityId }) => entityId === found) ?? hits[0]))
    const event: PickEvent = {
      kind,
      entityId: fallback?.entityId ?? found,
      xPx,
      yPx,
      worldPos: hit?.worldPos,
      method: fallback || !answer ? 'cpu-ray-aabb' : answer.method,
    }
    // The queues are unbounded, so a slow reader doesn't hold up the pick.
    if (!isClosed) for (const events of subscribers) Queue.offerUnsafe(events, event)
    return event
  })

  const service: PickService = {
    pickSelect: (xPx, yPx) => pick('select', xPx, yPx),
    pickDoubleClick: (xPx, yPx) => pick('double_click', xPx, yPx),
    pickHover: Effect.fnUntraced(function* (xPx, yPx) {
      // Checked ahead of the interval, so that bad coordinates fail even when the hover would be
      // held back, and don't use up the interval.
      yield* requireFinite(backend, xPx, yPx)
      const now = nowMs()
      if (isAsking || now - lastHoverMs < hoverThrottleMs) return null
      // Set only for a hover that goes through. If refused ones moved it as well, a steadily
      // moving pointer would never get an answer.
      lastHoverMs = now
      return yield* pick('hover', xPx, yPx)
    }),
    subscribePickEvents: Effect.fnUntraced(function* () {
      // Bound to the subscriber's scope: when that closes, the queue gets no more events, though
      // the service goes on.
      const events = yield* Effect.acquireRelease(Queue.unbounded<PickEvent, Cause.Done>(), (queue) =>
        Effect.sync(() => subscribers.delete(queue)),
      )
      if (isClosed) Queue.endUnsafe(events)
      else subscribers.add(events)
      return Stream.fromQueue(events)
    }),
    attachDomPicking: (canvas, { enableHover = false, onPickEvent }) =>
      Effect.asVoid(
        Effect.acquireRelease(
          Effect.sync(() => {
            // One signal for everything: it removes the listeners, interrupts picks under way and
            // silences the callback.
            const attachment = new AbortController()
            const { signal } = attachment
            const at = (ask: PickService['pickHover']) => (event: MouseEvent) => {
              // Measured for each event, since the canvas may have moved or changed its size since
              // the last one.
              const { left, top, width, height } = canvasBox(canvas)
              // From CSS pixels to the backend's. With a canvas 400 wide on the page and a backend
              // width of 800, a pointer 100 from the left edge asks for pixel 200.
              const xPx = ((event.clientX - left) / width) * backend.width
              const yPx = ((event.clientY - top) / height) * backend.height
              const asked = Effect.match(ask(xPx, yPx), {
                onSuccess: (picked) => {
                  if (picked && !signal.aborted) onPickEvent(picked)
                },
                // The pane has been closed or resized while the card was asked.
                onFailure: (error) => logNonFatalError('gx3d', error, 'pick'),
              })
              Effect.runFork(asked, { signal })
            }
            listen(canvas, signal, clickDragThresholdPx, {
              click: at(service.pickSelect),
              doubleClick: at(service.pickDoubleClick),
              hover: enableHover ? at(service.pickHover) : undefined,
            })
            return attachment
          }),
          (attachment) => Effect.sync(() => attachment.abort()),
        ),
      ),
  }
  return service
})

const requireFinite = (backend: Backend, xPx: number, yPx: number): Effect.Effect<void, PickingError> =>
  Number.isFinite(xPx) && Number.isFinite(yPx) ? Effect.void : Effect.fail(nonFinitePick(backend.kind, xPx, yPx))

/** Tells clicks from drags. */
function listen(
  canvas: HTMLCanvasElement,
  signal: AbortSignal,
  clickDragThresholdPx: number,
  on: Readonly<Record<'click' | 'doubleClick', (event: MouseEvent) => void>> & { hover?: (event: MouseEvent) => void },
): void {
  // The press that may become a click, or null.
  let pressed: PointerEvent | null = null
  canvas.addEventListener(
    'pointerdown',
    (event) => {
      pressed = event.button === 0 ? event : null
    },
    { signal },
  )
  canvas.addEventListener(
    'pointerup',
    (event) => {
      const start = pressed?.pointerId === event.pointerId ? pressed : null
      // Forgotten on any release. When a second finger is down and the first is lifted, neither
      // makes a click.
      pressed = null
      if (!start) return
      // Straight from press to release, so a pointer that wanders off and comes back still clicks.
      // With a threshold of 5, a move of 3 and 4 is just within it.
      const distance = Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY)
      if (distance <= clickDragThresholdPx) on.click(event)
    },
    { signal },
  )
  // The single clicks of a double click are reported as well, because `pointerup` can't know that
  // another will follow.
  canvas.addEventListener('dblclick', on.doubleClick, { signal })
  const { hover } = on
  if (!hover) return
  const onMove = (event: PointerEvent) => {
    // A held button means a drag, during which hovers would only be in the way.
    if (event.buttons === 0) hover(event)
  }
  canvas.addEventListener('pointermove', onMove, { signal })
}
