/*
 * Combines the colours that pages report for the desktop with the source chosen by the
 * application, and emits a change only when the visible result differs. Both inputs pass through
 * one comparison of the state before and after.
 */
import { Events } from '../emitter.ts'
import { hearPages } from '../hear-pages.ts'
import { type ThemeFlags, watchTheme } from '../page/functions.js'
import type { PageWorlds } from '../page-world.ts'
import type { ShellTheme } from '../types.ts'

interface ThemeOptions {
  worlds: PageWorlds
  /** Makes every page prefer these colours. */
  applySource(source: ShellTheme['source']): void
}

/** How the user's desktop looks, as any page sees it. */
export function createTheme({ worlds, applySource }: ThemeOptions): ShellTheme {
  const events = new Events<{ changed: [] }>()
  let source: ShellTheme['source'] = 'system'
  let flags: ThemeFlags = { dark: false, highContrast: false }

  const isDark = () => (source === 'system' ? flags.dark : source === 'dark')
  function change(apply: () => void): void {
    // Going from system to dark on a dark desktop gives "true,false" both times, so no event
    // follows.
    const before = [isDark(), flags.highContrast].join()
    apply()
    if ([isDark(), flags.highContrast].join() !== before) events.emit('changed')
  }

  worlds.on('ready', (world) => {
    world.call(watchTheme).catch(() => {}) // the page has gone
  })
  hearPages(worlds, 'theme', (seen) =>
    change(() => {
      flags = seen as ThemeFlags
    }),
  )

  return {
    on: events.on.bind(events),
    get source() {
      return source
    },
    set source(chosen) {
      if (chosen === source) return
      change(() => {
        source = chosen
      })
      // This runs even when no event was emitted, since pages must follow the new source when the
      // desktop changes later.
      applySource(chosen)
    },
    get shouldUseDarkColors() {
      return isDark()
    },
    get shouldUseHighContrastColors() {
      return flags.highContrast
    },
    shouldDifferentiateWithoutColor: false, // no browser tells it
  }
}
