import type { Emitter, Off, ShellWindow } from './types.ts'

/**
 * The shell's own code in a window's page. It runs in an isolated script world that the page's scripts can't see.
 * Menus, notifications, the clipboard and the theme flags live there; the modules that offer them reach it through this.
 */
export interface PageWorld {
  readonly window: ShellWindow
  /** Evaluates a script in the isolated world; awaits promises; the result is plain JSON data. */
  run<T>(script: string, options?: { userGesture?: boolean }): Promise<T>
  /** Calls a self-contained function there, sent as its own text, with plain JSON arguments. */
  call<A extends unknown[], R>(work: (...args: A) => R, ...args: A): Promise<Awaited<R>>
  /** Messages that code in the isolated world sends with `tellShell(name, payload)`. */
  on(name: string, listener: (payload: unknown) => void): Off
}

/** The pages that are alive. `ready` comes for each new document, before its first script has run. */
export interface PageWorlds extends Emitter<{ ready: [PageWorld] }> {
  all(): PageWorld[]
  of(window: ShellWindow): PageWorld | null
  /** The focused window's page, else any live one, else null. */
  best(): PageWorld | null
}
