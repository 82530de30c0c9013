import type { KeyCombination } from '../menus/accelerator.ts'
import type { WatchedKeys } from './functions.js'
import type { IsolatedWorld } from './isolated.ts'

/** Reports presses of these keys by their id, when the page had no use for them itself. Each call replaces the list. */
export function watchKeys(watched: WatchedKeys[]): void {
  const world = globalThis as unknown as IsolatedWorld & { watchedKeys?: WatchedKeys[] }
  const isWatching = world.watchedKeys !== undefined
  world.watchedKeys = watched
  if (isWatching) return

  function matches(event: KeyboardEvent, wanted: KeyCombination): boolean {
    const typed = event.key.toLowerCase()
    const sameCharacter = typed === wanted.key
    // With Shift or Alt a key types something else, and some layouts lack the character altogether.
    const samePlace = event.code === wanted.code && (event.shiftKey || event.altKey || typed > '~')
    // On some layouts a sign such as "/" needs Shift.
    const shiftMakesSign = sameCharacter && !wanted.shift && wanted.key.length === 1 && !/[a-z ]/.test(wanted.key)
    return (
      (sameCharacter || samePlace) &&
      (event.shiftKey === wanted.shift || shiftMakesSign) &&
      event.ctrlKey === wanted.ctrl &&
      event.altKey === wanted.alt &&
      event.metaKey === wanted.meta
    )
  }

  world.afterPage('keydown', (event) => {
    if (event.defaultPrevented || !event.isTrusted) return
    const pressed = world.watchedKeys!.find(({ keys }) => matches(event, keys))
    if (!pressed) return
    event.preventDefault()
    if (!event.repeat) world.tellShell('key', pressed.id)
  })
}
