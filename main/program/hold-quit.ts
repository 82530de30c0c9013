import type { ShellApp } from '#platform/shell/types.ts'

/** Lets the program quit only after `goodbye`, however that ends. Tells whether it has begun. */
export function holdQuit(app: ShellApp, goodbye: () => Promise<void>): () => boolean {
  let state: 'running' | 'closing' | 'closed' = 'running'
  app.on('before-quit', (event) => {
    if (state === 'closed') return
    event.preventDefault()
    if (state === 'closing') return
    state = 'closing'
    void goodbye().finally(() => {
      state = 'closed'
      app.quit()
    })
  })
  return () => state !== 'running'
}
