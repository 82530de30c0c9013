import { cdp } from 'vitest/browser'

/** Writes into the page as an input method does. */

const browser = cdp() as { send?(method: string, params: object): Promise<unknown> }

/** A key that the input method takes for itself. */
export async function pressForMethod(key: string): Promise<void> {
  for (const type of ['rawKeyDown', 'keyUp']) {
    await browser.send?.('Input.dispatchKeyEvent', { type, key, windowsVirtualKeyCode: 229 })
  }
}

/** The text as it stands after one key and another. It isn't settled yet. */
export async function compose(...drafts: readonly string[]): Promise<void> {
  for (const text of drafts) {
    await pressForMethod('Process')
    const [selectionStart, selectionEnd] = [text.length, text.length]
    await browser.send?.('Input.imeSetComposition', { text, selectionStart, selectionEnd })
  }
}

/** Settles what was composed. */
export const commit = (text: string) => browser.send?.('Input.insertText', { text })
