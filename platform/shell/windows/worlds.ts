/*
 * Keeps one script target per window and tells listeners when a page can be used. Worlds makes a
 * World for a window and drops it when that window closes. A World is alive between enter and
 * leave; each enter also goes out as a ready event, and the lookups give only living worlds.
 */
import type { Session } from '../browser/pipe.ts'
import { Events } from '../emitter.ts'
import type { PageWorld, PageWorlds } from '../page-world.ts'
import type { Off, ShellWindow } from '../types.ts'
import { evaluate } from './evaluate.ts'

/** The shell's own code in one window's page. It starts anew with each document. */
export class World implements PageWorld {
  readonly window: ShellWindow
  readonly #onReady: (world: World) => void
  /**
   * These listeners belong to the window, not to the document, so they stay through leave and the
   * next enter.
   */
  readonly #heard = new Events<Record<string, [payload: unknown]>>()
  document: { session: Session; contextId: string } | null = null

  constructor(window: ShellWindow, onReady: (world: World) => void) {
    this.window = window
    this.#onReady = onReady
  }

  get isAlive(): boolean {
    return this.document !== null
  }

  enter(session: Session, contextId: string): void {
    this.document = { session, contextId }
    // The document is set first, so a ready listener can run scripts at once.
    this.#onReady(this)
  }

  leave(): void {
    this.document = null
  }

  async run<T>(script: string, options?: { userGesture?: boolean }): Promise<T> {
    if (!this.document) throw new Error('The window shows no page.')
    const { session, contextId } = this.document
    return evaluate(session, script, { ...options, contextId })
  }

  /**
   * The function travels as source text and can't use variables from around it. Arguments pass
   * through JSON, so an undefined one arrives as null.
   */
  call<A extends unknown[], R>(work: (...args: A) => R, ...args: A): Promise<Awaited<R>> {
    return this.run(`(${work})(...${JSON.stringify(args)})`)
  }

  on(name: string, listener: (payload: unknown) => void): Off {
    return this.#heard.on(name, listener)
  }

  hear(name: string, payload: unknown): void {
    this.#heard.emit(name, payload)
  }
}

/** The worlds of all windows. */
export class Worlds extends Events<{ ready: [PageWorld] }> implements PageWorlds {
  readonly #worlds = new Set<World>()

  create(window: ShellWindow): World {
    const world = new World(window, () => this.emit('ready', world))
    this.#worlds.add(world)
    window.on('closed', () => this.#worlds.delete(world))
    return world
  }

  all(): PageWorld[] {
    return [...this.#worlds].filter((world) => world.isAlive)
  }

  of(window: ShellWindow): PageWorld | null {
    return this.all().find((world) => world.window === window) ?? null
  }

  best(): PageWorld | null {
    const alive = this.all()
    // Without a focused window, the one created first among the living wins.
    return alive.find((world) => world.window.isFocused()) ?? alive[0] ?? null
  }
}
