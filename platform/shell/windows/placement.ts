import { setTimeout as sleep } from 'node:timers/promises'
import type { Session } from '../browser/pipe.ts'
import type { WindowBounds, WindowState } from '../browser/protocol.ts'
import type { Events } from '../emitter.ts'
import type { Rect } from '../types.ts'

export type PlacementEvents = { moved: []; resized: []; 'full-screen': [on: boolean] }

const settling = 300
/** How long a busy desktop may take to change the state of a window, ms. It may also refuse. */
const reactionLimit = 3000
/** How often it is asked for the same. */
const attempts = 4
/** In steps: a minimised window that was maximised before has to be restored twice. One more is spare. */
const longestWay = 3

interface Goal {
  wish: WindowBounds & { windowState: WindowState }
  /** How often it has been asked for. */
  asked: number
}

/**
 * Where a window is and in which state. Wishes count at once; what the desktop made of them is learnt soon after. A desktop
 * may also set windows as tiles: then its word is the last.
 */
export class Placement {
  bounds: Rect
  state: WindowState = 'normal'
  readonly #minimum: { width: number; height: number }
  /** Sizes below that from which a larger one was asked for. A tile has its old size back every time. */
  readonly #outgrown = new Set<string>()
  readonly #emit: Events<PlacementEvents>['emit']
  /** What a minimised window or one in full screen goes back to. */
  #restingState: WindowState = 'normal'
  #normalBounds: Rect
  #window = Promise.withResolvers<{ session: Session; windowId: number }>()
  #steps: Promise<void> = Promise.resolve()
  /** What the window is on its way to. What it passes through meanwhile is of no interest. */
  #goal: Goal | null = null
  #soon: NodeJS.Timeout | undefined
  #isOnWayland = false

  constructor(bounds: Rect, minimum: { width: number; height: number }, emit: Events<PlacementEvents>['emit']) {
    this.bounds = bounds
    this.#normalBounds = bounds
    this.#minimum = minimum
    this.#emit = emit
  }

  get normalBounds(): Rect {
    return this.state === 'normal' ? this.bounds : this.#normalBounds
  }

  /** Gives a new window of the browser this place. */
  async attach(session: Session, isOnWayland: boolean): Promise<void> {
    this.#isOnWayland = isOnWayland
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget', {})
    if (bounds.windowState === 'normal') {
      const place = toWindowBounds(this.normalBounds)
      // On Wayland it was opened in this size, and may have become a tile: of one that grows again a part can't be seen.
      if (!isOnWayland) session.tell('Browser.setWindowBounds', { windowId, bounds: place })
      await enterState(session, windowId, this.state).catch(() => {}) // then it is asked again
      this.#goal ??= { wish: { windowState: this.state, ...(this.state === 'normal' && place) }, asked: 1 }
    }
    this.#window.resolve({ session, windowId })
    this.lookSoon()
  }

  detach(): void {
    clearTimeout(this.#soon)
    const before = this.#window
    this.#window = Promise.withResolvers()
    before.resolve(this.#window.promise) // wishes may wait for one that never came
  }

  moveTo(place: Partial<Rect>): void {
    const { width, height, ...corner } = { ...this.normalBounds, ...place }
    const { width: minWidth, height: minHeight } = this.#minimum
    this.#change(toWindowBounds({ ...corner, width: Math.max(width, minWidth), height: Math.max(height, minHeight) }))
  }

  enter(state: WindowState): void {
    if (state !== this.state) this.#change({ windowState: state })
  }

  restore(): void {
    this.enter(this.state === 'maximized' ? 'normal' : this.#restingState)
  }

  setContentSize(width: number, height: number): void {
    this.#goal = null
    this.#step((session, windowId) => session.send('Browser.setContentsSize', { windowId, width, height }))
  }

  /** Something may have changed: learns it now, and once more when the desktop has come to rest. */
  async look(): Promise<void> {
    this.lookSoon()
    const bounds = await this.#read()
    if (bounds && !this.#goal) this.#learn(bounds)
  }

  lookSoon(): void {
    clearTimeout(this.#soon)
    this.#soon = setTimeout(() => this.#settle(), settling)
  }

  #change(wish: WindowBounds): void {
    if (!this.#goal) this.#rest()
    const goal: Goal = { wish: { windowState: 'normal', ...wish }, asked: 0 }
    this.#goal = goal
    this.#learn(goal.wish.windowState === 'normal' ? { ...toWindowBounds(this.normalBounds), ...goal.wish } : goal.wish)
    this.#rest()
    this.#pursue(goal)
  }

  #pursue(goal: Goal): void {
    goal.asked++
    const { windowState, ...size } = goal.wish
    this.#step(async (session, windowId) => {
      await enterState(session, windowId, windowState)
      if (size.width) await session.send('Browser.setWindowBounds', { windowId, bounds: size })
    })
  }

  /** Changes happen one after the other, and wait for a window that isn't there yet. */
  #step(act: (session: Session, windowId: number) => Promise<void>): void {
    this.#steps = this.#steps.then(async () => {
      const { session, windowId } = await this.#window.promise
      await act(session, windowId).catch(() => {}) // the window has gone, or the desktop refuses
      this.lookSoon()
    })
  }

  async #settle(): Promise<void> {
    const steps = this.#steps
    await steps
    const bounds = await this.#read()
    if (!bounds || this.#steps !== steps) return // whoever comes later looks again
    const goal = this.#goal
    const isTooSmall = this.#isTooSmall(bounds)
    const size = `${bounds.width} ${bounds.height}`
    const isTile = isTooSmall && this.#outgrown.has(size)
    if (isTooSmall) this.#outgrown.add(size)
    // The desktop restores a window in its own time, and may overrule what came before that.
    if (goal && goal.asked < attempts && !isTile && !this.#isReached(goal, bounds)) return this.#pursue(goal)
    this.#goal = null
    this.#learn(bounds)
    this.#rest()
    if (isTooSmall && !isTile) this.moveTo({})
  }

  #isTooSmall({ width = 0, height = 0, windowState }: WindowBounds): boolean {
    const isBelow = width < this.#minimum.width || height < this.#minimum.height
    return isBelow && windowState === 'normal' && !this.#isOnWayland
  }

  /** On Wayland the desktop's size counts, and its place is unknown. */
  #isReached({ wish }: Goal, bounds: WindowBounds): boolean {
    return this.#isOnWayland ? bounds.windowState === wish.windowState : includes(bounds, wish)
  }

  #rest(): void {
    if (this.state === 'normal' || this.state === 'maximized') this.#restingState = this.state
    if (this.state === 'normal') this.#normalBounds = this.bounds
  }

  async #read(): Promise<WindowBounds | undefined> {
    const { session, windowId } = await this.#window.promise
    const answer = await session.send('Browser.getWindowBounds', { windowId }).catch(() => null) // the window has gone
    return answer?.bounds
  }

  #learn({ left, top, width, height, windowState = this.state }: WindowBounds): void {
    const { bounds: old, state: oldState } = this
    const now = { x: left ?? old.x, y: top ?? old.y, width: width ?? old.width, height: height ?? old.height }
    this.bounds = now
    this.state = windowState
    if (now.x !== old.x || now.y !== old.y) this.#emit('moved')
    if (now.width !== old.width || now.height !== old.height || windowState !== oldState) this.#emit('resized')
    const isFull = windowState === 'fullscreen'
    if (isFull !== (oldState === 'fullscreen')) this.#emit('full-screen', isFull)
  }
}

function toWindowBounds({ x: left, y: top, width, height }: Rect): WindowBounds {
  return { left, top, width, height }
}

function includes(bounds: WindowBounds, wish: WindowBounds): boolean {
  return Object.entries(wish).every(([name, value]) => bounds[name as keyof WindowBounds] === value)
}

/**
 * The special states follow one another only by way of the normal one. The browser also takes a wish for fulfilled, or
 * refuses it, while the desktop is still busy with the one before: so each step waits until that has happened.
 */
async function enterState(session: Session, windowId: number, wanted: WindowState): Promise<void> {
  const read = async () => (await session.send('Browser.getWindowBounds', { windowId })).bounds.windowState
  let state = await read()
  for (let steps = 0; state !== wanted && steps < longestWay; steps++) {
    const before = state
    const next = before === 'normal' ? wanted : 'normal'
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: next } })
    const limit = Date.now() + reactionLimit
    while (state === before) {
      if (Date.now() > limit) return
      await sleep(25)
      state = await read()
    }
  }
}
