import type { Feature } from '../host/feature.ts'

/** The building game. Nothing of it is loaded before somebody plays. */
export function worldwright(): Feature {
  return {
    menu: {
      file: [{ label: 'Worldwright', click: async () => (await import('./game-window.ts')).openWorldwrightWindow() }],
    },
    start: async () => (await import('./page-requests.ts')).registerWorldwrightIpc(),
  }
}
