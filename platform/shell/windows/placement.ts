import { setTimeout as sleep } from 'node:timers/promises'
import type { Session } from '../browser/pipe.ts'
import type { WindowBounds, WindowState } from '../browser/protocol.ts'
import type { Events } from '../emitter.ts'
import type { Rect } from '../types.ts'

export type PlacementEvents = { moved: []; resized: []; 'full-screen': [on: boolean] }

const settling = 300
/** A desktop may also refuse. Its time begins when it has heard of the wish, and is up after some looks more. */
const patience = { ms: 2000, looks: 5 }

/** Where a window is and in which state. Wishes count at once; what the desktop made of them is learnt soon after. */
export class Placement {
  bounds: Rect
  state: WindowState = 'normal'
  readonly #minimum: { width: number; height: number }
  readonly #emit: Events<PlacementEvents>['emit']
  /** What a minimised window or one in full screen goes back to. */
  #restingState: WindowState = 'normal'
  #normalBounds: Rect
  #window = Promise.withResolvers<{ session: Session; windowId: number }>()
  #steps: Promise<void> = Promise.resolve()
  /** What the window is on its way to. What it passes through meanwhile is of no interest. */
  #goal: { wish: WindowBounds; until: number; looks: number } | null = null
  #soon: NodeJS.Timeout | undefined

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
  async attach(session: Session): Promise<void> {
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget', {})
    if (bounds.windowState === 'normal') {
      const { x: left, y: top, width, height } = this.normalBounds
      session.tell('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
      const windowState = this.state
      if (windowState !== 'normal') session.tell('Browser.setWindowBounds', { windowId, bounds: { windowState } })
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
    const { x, y, width, height } = { ...this.normalBounds, ...place }
    this.#change({
      left: x,
      top: y,
      width: Math.max(width, this.#minimum.width),
      height: Math.max(height, this.#minimum.height),
    })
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
    await this.#read()
  }

  lookSoon(): void {
    clearTimeout(this.#soon)
    this.#soon = setTimeout(() => this.#settle(), settling)
  }

  /** A size fits only the normal state, and the other states follow one another only by way of it. */
  #change(wish: WindowBounds): void {
    const wasSpecial = this.state !== 'normal'
    if (!this.#goal) this.#rest()
    const goal = { wish: { windowState: 'normal', ...wish } as const, until: Number.POSITIVE_INFINITY, looks: 0 }
    this.#goal = goal
    this.#learn({ windowState: 'normal', ...wish })
    this.#rest()
    this.#step(async (session, windowId) => {
      try {
        if (wasSpecial) await becomeNormal(session, windowId)
        await session.send('Browser.setWindowBounds', { windowId, bounds: wish })
      } finally {
        goal.until = Date.now() + patience.ms
      }
    })
    this.lookSoon()
  }

  /** Changes happen one after the other, and wait for a window that isn't there yet. */
  #step(act: (session: Session, windowId: number) => Promise<void>): void {
    this.#steps = this.#steps.then(async () => {
      const { session, windowId } = await this.#window.promise
      await act(session, windowId).catch(() => {}) // the window has gone
    })
  }

  async #settle(): Promise<void> {
    await this.#read()
    if (this.#goal) return
    this.#rest()
    if (this.state !== 'normal') return
    const { width, height } = this.bounds
    if (width < this.#minimum.width || height < this.#minimum.height) this.moveTo({})
  }

  #rest(): void {
    if (this.state === 'normal' || this.state === 'maximized') this.#restingState = this.state
    if (this.state === 'normal') this.#normalBounds = this.bounds
  }

  async #read(): Promise<void> {
    const { session, windowId } = await this.#window.promise
    const answer = await session.send('Browser.getWindowBounds', { windowId }).catch(() => null)
    if (!answer) return
    const goal = this.#goal
    const isWaiting = goal && (Date.now() < goal.until || ++goal.looks < patience.looks)
    if (isWaiting && !includes(answer.bounds, goal.wish)) {
      // The desktop restores a window in its own time, and may overrule a size that came before that.
      const { windowState, ...size } = goal.wish
      if (answer.bounds.windowState === 'normal' && size.width) {
        session.tell('Browser.setWindowBounds', { windowId, bounds: size })
      }
      this.lookSoon()
      return
    }
    this.#goal = null
    this.#learn(answer.bounds)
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

function includes(bounds: WindowBounds, wish: WindowBounds): boolean {
  return Object.entries(wish).every(([name, value]) => bounds[name as keyof WindowBounds] === value)
}

/** The browser refuses to go from one special state to another before the desktop has restored the window. */
async function becomeNormal(session: Session, windowId: number): Promise<void> {
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
  for (let attempt = 0; attempt < 40; attempt++) {
    const { bounds } = await session.send('Browser.getWindowBounds', { windowId })
    if (bounds.windowState === 'normal') return
    await sleep(25)
  }
}
