import { createRequire } from 'node:module'
import path from 'node:path'
import { desktopShell } from '../../base/shell.ts'

/** What lets a trackpad answer a touch. It comes with the program's releases for macOS. */
interface HapticsModule {
  readonly performFeedback: (kind: string) => void
}

export interface HapticsOptions {
  readonly cooldownMs?: number
  readonly platform?: NodeJS.Platform
  readonly clock?: () => number
  readonly nativeModule?: HapticsModule | null
}

const kinds: readonly unknown[] = ['generic', 'alignment', 'levelChange']

/** Lets the trackpad answer what a person does, such as a line that snaps into place. Only Macs can. */
export function createHapticsController({
  cooldownMs = 50,
  platform = process.platform,
  clock = performance.now.bind(performance),
  nativeModule,
}: HapticsOptions = {}) {
  let haptics = nativeModule
  let lastAt = -Infinity
  return {
    /** Tells whether the touch was taken. One that comes too soon after another would only buzz. */
    perform(kind: unknown): boolean {
      const now = clock()
      if (platform !== 'darwin' || !kinds.includes(kind) || now - lastAt < cooldownMs) return false
      lastAt = now
      if (haptics === undefined) haptics = loadHaptics()
      try {
        haptics?.performFeedback(String(kind))
      } catch {
        // Nobody misses a touch.
      }
      return true
    },
    resetCooldown() {
      lastAt = -Infinity
    },
  }
}

function loadHaptics(): HapticsModule | null {
  const require = createRequire(import.meta.url)
  const places = [
    '@vantrelinc/macos-haptics',
    path.join(desktopShell.app.resourcesPath, 'native', 'macos-haptics.node'),
  ]
  for (const place of places) {
    try {
      const found: Partial<HapticsModule> = require(place)
      if (typeof found.performFeedback === 'function') return found as HapticsModule
    } catch {
      // A build without it.
    }
  }
  return null
}
