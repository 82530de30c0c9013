import type { Session } from './browser/pipe.ts'
import type { ShellScreens } from './types.ts'

/** The displays, as the browser saw them when a window last got the focus. */
export class Screens implements ShellScreens {
  #screens: ReturnType<ShellScreens['all']> = []

  all(): ReturnType<ShellScreens['all']> {
    return this.#screens
  }

  async read(browser: Session): Promise<void> {
    const { screenInfos } = await browser.send('Emulation.getScreenInfos')
    this.#screens = screenInfos.map(
      ({ availLeft: x, availTop: y, availWidth: width, availHeight: height, isPrimary }) => ({
        workArea: { x, y, width, height },
        primary: isPrimary,
      }),
    )
  }
}
