import { setTimeout as sleep } from 'node:timers/promises'
import type { KeyEvent } from '../browser/protocol.ts'
import type { ShellPage } from '../types.ts'
import type { Page } from '../windows/page.ts'

/** Uses a page as a person does: with real keys and clicks. Elements are named by selectors. */
export interface Driver {
  /** Waits until an element is visible and, when a text is given, contains it. */
  waitFor(selector: string, text?: string): Promise<void>
  /** The visible text of an element, once it is there. */
  text(selector?: string): Promise<string>
  /** Waits while the group around the element takes no press yet. */
  click(selector: string, options?: { button?: 'left' | 'right' | 'middle' }): Promise<void>
  /** Types into whatever has the focus. */
  type(text: string): Promise<void>
  /** A key with its modifiers: "Control+Shift+P", "Escape". */
  press(keys: string): Promise<void>
}

const waitLimit = 60_000
const barredGroup = '[role="group"][aria-disabled="true"]'
const modifierBits: Record<string, number> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }
const keyCodes: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  ' ': 32,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  F10: 121,
  F11: 122,
}

export function driver(page: ShellPage): Driver {
  if (!isOfWindow(page)) throw new Error('Only pages of a window can be driven.')
  const driven: Page = page // functions below don't know that it was looked at

  /** Runs a script with the element as `element` until it gives something. Documents may change meanwhile. */
  async function find<T>(selector: string, script: string): Promise<T> {
    const late = sleep(waitLimit, 'late' as const, { ref: false })
    const search = `(() => {
      const element = document.querySelector(${JSON.stringify(selector)})
      return element?.checkVisibility({ visibilityProperty: true }) ? ${script} : null
    })()`
    for (let found: T | null | 'late' = null; found !== 'late'; await sleep(20)) {
      found = await Promise.race([page.run<T | null>(search).catch(() => null), late])
      if (found !== 'late' && found !== null && found !== false) return found
    }
    const shown = await Promise.race([page.run<string>('document.body.innerText'), sleep(1000, '(no answer)')])
    throw new Error(`Nothing fits ${selector} (${script}). The page shows:\n${shown}`)
  }

  /** Moves the pointer to the middle of an element, until it stands still there: what comes above it may push it away. */
  async function pointAt(selector: string): Promise<{ x: number; y: number }> {
    const findMiddle = () =>
      find<{ x: number; y: number }>(
        selector,
        `(element.scrollIntoView({ block: 'nearest', behavior: 'instant' }), !element.closest('${barredGroup}') &&
          (({ x, y, width, height }) => ({ x: x + width / 2, y: y + height / 2 }))(element.getBoundingClientRect()))`,
      )
    let middle = await findMiddle()
    for (let looks = 0; looks < 50; looks++) {
      await driven.input('Input.dispatchMouseEvent', { type: 'mouseMoved', ...middle }) // takes a while on a busy machine
      await sleep(20)
      const next = await findMiddle()
      if (next.x === middle.x && next.y === middle.y) return next
      middle = next
    }
    return middle
  }

  async function send(type: 'keyDown' | 'keyUp', key: string, modifiers: number): Promise<void> {
    const isText = key.length === 1 && (modifiers & ~modifierBits.Shift!) === 0
    const text = isText ? key : key === 'Enter' ? '\r' : undefined
    const event: KeyEvent = {
      type: type === 'keyDown' && !text ? 'rawKeyDown' : type,
      key,
      code: codeOf(key),
      windowsVirtualKeyCode: keyCodeOf(key),
      modifiers,
      text: type === 'keyDown' ? text : undefined,
    }
    await driven.input('Input.dispatchKeyEvent', event)
  }

  return {
    async waitFor(selector, text = '') {
      await find(selector, `element.innerText.includes(${JSON.stringify(text)})`)
    },
    text: (selector = 'body') => find(selector, 'element.innerText'),
    async click(selector, { button = 'left' } = {}) {
      const press = { ...(await pointAt(selector)), button, clickCount: 1 }
      // Both at once, before anything moves. A page that the click closes doesn't answer any more.
      await Promise.all([
        driven.input('Input.dispatchMouseEvent', { type: 'mousePressed', ...press }),
        driven.input('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }).catch(() => {}),
      ])
    },
    async type(text) {
      for (const character of text) {
        const key = character === '\n' ? 'Enter' : character
        await send('keyDown', key, 0)
        await send('keyUp', key, 0)
      }
    },
    async press(keys) {
      const parts = keys.split('+')
      const key = parts.pop() || '+'
      const modifiers = parts.reduce((bits, name) => bits | (modifierBits[name] ?? 0), 0)
      await send('keyDown', key, modifiers)
      await send('keyUp', key, modifiers)
    },
  }
}

/** The built program has a class of its own for them. */
const isOfWindow = (page: ShellPage): page is Page => 'input' in page

/** Zero for signs: their character codes are the codes of other keys, such as Delete for the full stop. */
function keyCodeOf(key: string): number {
  return keyCodes[key] ?? (/^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0)
}

function codeOf(key: string): string {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`
  if (/^\d$/.test(key)) return `Digit${key}`
  return key === ' ' ? 'Space' : key
}
