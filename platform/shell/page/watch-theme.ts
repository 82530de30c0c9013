import type { ThemeFlags } from './functions.js'
import type { IsolatedWorld } from './isolated.ts'

/** Reports how the user's desktop looks, now and with each change, as `theme`. */
export function watchTheme(): void {
  const world = globalThis as unknown as IsolatedWorld
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const contrast = matchMedia('(prefers-contrast: more), (forced-colors: active)')
  const report = () =>
    world.tellShell('theme', { dark: dark.matches, highContrast: contrast.matches } satisfies ThemeFlags)
  dark.addEventListener('change', report)
  contrast.addEventListener('change', report)
  report()
}
