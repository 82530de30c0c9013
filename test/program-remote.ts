import { ownProcess } from '#platform/shell/own-process.ts'
import type { ShellPage } from '#platform/shell/types.ts'

// Loaded into the program's process ahead of the program itself. Runs what the test sends in the first window's page.
ownProcess.created = ({ app, windows }) => {
  const loaded = new Promise<ShellPage>((resolve) => {
    windows.on('created', ({ page }) => page.on('load-finished', () => resolve(page)))
  })
  process.on('message', async ({ id, script }: { id: number; script: string }) => {
    const page = await loaded
    const answer = await page.run(script).then(
      (result) => ({ id, result }),
      (error: Error) => ({ id, error: error.message }),
    )
    process.send?.(answer)
  })
  process.on('disconnect', () => app.quit())
}
