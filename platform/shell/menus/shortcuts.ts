import { hearPages } from '../hear-pages.ts'
import { watchKeys } from '../page/functions.js'
import type { PageWorld, PageWorlds } from '../page-world.ts'
import type { Off, ShellShortcuts, ShellWindow } from '../types.ts'
import { type KeyCombination, parseAccelerator } from './accelerator.ts'

interface Binding {
  id: number
  keys: KeyCombination
  action(window: ShellWindow): void
}

export interface Shortcuts extends ShellShortcuts {
  /** Any number of actions may ask for the same keys; the first one gets them. */
  bind(keys: KeyCombination, action: (window: ShellWindow) => void): Off
}

/** Keys that work in every window of the application, as long as the page has no use for them itself. */
export function createShortcuts(options: { worlds: PageWorlds; isMac: boolean }): Shortcuts {
  const { worlds, isMac } = options
  const bindings = new Map<number, Binding>()
  const registered = new Map<string, Off>()
  let lastId = 0
  let updating = false

  function tell(world: PageWorld): void {
    const watched = [...bindings.values()].map(({ id, keys }) => ({ id, keys }))
    world.call(watchKeys, watched).catch(() => {}) // the page has gone
  }

  /** A menu binds many keys at once; the pages are told once. */
  function update(): void {
    if (updating) return
    updating = true
    queueMicrotask(() => {
      updating = false
      for (const world of worlds.all()) tell(world)
    })
  }

  worlds.on('ready', tell)
  hearPages(worlds, 'key', (id, world) => bindings.get(id as number)?.action(world.window))

  function bind(keys: KeyCombination, action: Binding['action']): Off {
    const id = ++lastId
    bindings.set(id, { id, keys, action })
    update()
    return () => {
      bindings.delete(id)
      update()
    }
  }

  return {
    bind,
    register(accelerator, action) {
      const keys = parseAccelerator(accelerator, isMac)
      if (!keys || registered.has(accelerator)) return false
      registered.set(accelerator, bind(keys, action))
      return true
    },
    unregister(accelerator) {
      registered.get(accelerator)?.()
      registered.delete(accelerator)
    },
  }
}
