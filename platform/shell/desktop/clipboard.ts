import { copyText } from '../page/functions.js'
import type { PageWorlds } from '../page-world.ts'
import type { ShellClipboard } from '../types.ts'

/** Browsers let a page write there only while it has the focus and its user has just done something. */
export function createClipboard(worlds: PageWorlds): ShellClipboard {
  async function write(text: string): Promise<void> {
    const world = worlds.best()
    if (!world) throw new Error('no window is open')
    const copy = () => world.run<boolean>(`(${copyText})(${JSON.stringify(text)})`, { userGesture: true })
    if (await copy()) return
    const { page } = world.window
    page.setBackgroundThrottling(false) // the page then believes that it has the focus
    await page.run('0') // which is so once it answers
    const isWritten = await copy()
    page.setBackgroundThrottling(true)
    if (!isWritten) throw new Error('the browser refused it')
  }
  return {
    writeText(text) {
      write(text).catch((error) => console.error(`A text did not reach the clipboard: ${error.message}`))
    },
  }
}
