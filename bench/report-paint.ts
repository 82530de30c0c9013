import { ownProcess } from '#platform/shell/own-process.ts'

// Loaded into the program's process ahead of the program itself. Prints the milliseconds from the start of the process
// until the first page was painted, and quits.
ownProcess.created = (shell) => {
  shell.windows.on('created', ({ page }) => {
    page.on('load-finished', async () => {
      const painted = await page.run<number>(`new Promise((resolve) => {
        const report = (list) => resolve(performance.timeOrigin + list.getEntries()[0].startTime)
        new PerformanceObserver(report).observe({ type: 'paint', buffered: true })
      })`)
      console.log(painted - performance.timeOrigin)
      shell.app.quit()
    })
  })
}
