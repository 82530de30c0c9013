import { port } from '#platform/page/index.ts'

/** ↓ and ↑ lead from the search field to the chats below it, from one to the next, and back. */
export const WalkThreads = port('chat/WalkThreads', (lists) => {
  const walk = (event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, isComposing, key, metaKey, shiftKey } = event
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0
    if (step === 0 || altKey || ctrlKey || metaKey || shiftKey || isComposing || defaultPrevented) return
    const stops = [...lists.querySelectorAll<HTMLElement>('input[type="search"], .vx-sidebar-thread > .vx-row-main')]
    const place = stops.indexOf(event.target as HTMLElement)
    const next = place < 0 ? undefined : stops[place + step]
    if (!next) return
    event.preventDefault()
    next.focus()
  }
  lists.addEventListener('keydown', walk)
  return { detach: () => lists.removeEventListener('keydown', walk) }
})
