import { ownProcess } from '#platform/shell/own-process.ts'

// Loaded into the program's process ahead of the program itself. Prints the milliseconds from the start of the process
// until the first window lists a chat and its message field takes keys, and quits.
ownProcess.created = (shell) => {
  shell.windows.on('created', async ({ page }) => {
    const usable = await page.run<number>(`new Promise((resolve) => {
      const look = () => {
        const isUsable =
          document.querySelector('[data-testid="app-sidebar"] [data-testid$="-hit"]') &&
          document.activeElement?.closest('[data-testid="app-input"]')
        if (isUsable) resolve(performance.timeOrigin + performance.now())
        else requestAnimationFrame(look)
      }
      look()
    })`)
    console.log(usable - performance.timeOrigin)
    shell.app.quit()
  })
}
