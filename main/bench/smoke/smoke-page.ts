import { setTimeout as wait } from 'node:timers/promises'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'

const usualPollMs = 80
/** A busy computer is slow, not wrong. */
export const patienceMs = 30_000
const signInLater = 'app-local-only-btn'
const modelTrigger = 'app-model-trigger'

/** A page that a smoke run uses as a person does. Elements are named by their test id; a missing one is no error. */
export class SmokePage {
  readonly #window: Pick<ShellWindow, 'page' | 'setContentSize'>
  readonly #page: ShellPage

  constructor(window: Pick<ShellWindow, 'page' | 'setContentSize'>) {
    this.#window = window
    this.#page = window.page
  }

  get url(): string {
    return this.#page.url
  }

  /** Gives plain data. Fails when the script does. For the browser a person does it: only they may begin sounds. */
  run<Result>(script: string): Promise<Result> {
    return this.#page.run<Result>(script, { userGesture: true })
  }

  /** For those who look at pictures of it: nothing is cut off, and it is drawn while it is hidden, too. */
  enlarge(): void {
    this.#window.setContentSize(1440, 900)
    this.#page.setBackgroundThrottling(false)
  }

  /** A PNG of what it shows. */
  capture(): Promise<Uint8Array> {
    return this.#page.capture()
  }

  /** Asks the main process as the page does. Null without the way to it. */
  async invoke(method: string, params: JsonRecord = {}): Promise<JsonRecord | null> {
    const call = `globalThis.desktopCompatBridge?.invokeIde?.(${JSON.stringify(method)}, ${JSON.stringify(params)})`
    return recordOf(await this.run<unknown>(`Promise.resolve(${call}).then((answer) => answer ?? null)`)) ?? null
  }

  /** The first value of an expression that counts as true, or null when the time is up. It is read at least once. */
  async until<Value>(expression: string, withinMs: number, everyMs = usualPollMs): Promise<Value | null> {
    const end = Date.now() + withinMs
    for (;;) {
      const value = await this.run<Value | null>(expression)
      if (value) return value
      if (Date.now() >= end) return null
      await wait(everyMs)
    }
  }

  async has(testId: string, withinMs = 0): Promise<boolean> {
    return (await this.until(`${element(testId)} !== null`, withinMs)) !== null
  }

  /** Of the first such element; null when there is none, or none with a text. */
  text(testId: string, withinMs = 0): Promise<string | null> {
    return this.until(`${element(testId)}?.textContent.trim()`, withinMs)
  }

  /** All that a person could read now. */
  visibleText(): Promise<string> {
    return this.run<string>('document.body.innerText')
  }

  /** Tells whether it could be clicked. */
  async click(testId: string, withinMs = 0): Promise<boolean> {
    const click = `((found) => found && !found.disabled && (found.click(), true))(${element(testId)})`
    return (await this.until(click, withinMs)) !== null
  }

  /** Back to the conversation. */
  async leaveSettings(): Promise<void> {
    await this.click('app-header-menu')
    await this.click('app-settings-back', patienceMs)
  }

  /** Opens what is folded away below a line, as "Advanced". */
  async unfold(testId: string): Promise<void> {
    const trigger = `${element(testId)}?.querySelector('.vx-advanced-trigger')`
    await this.run(`${trigger}?.ariaExpanded === 'true' || ${trigger}?.click()`)
  }

  /** Opens a menu or a list of values and takes what has this name. */
  async pick(testId: string, label: string): Promise<boolean> {
    if (!(await this.click(testId))) return false
    const items = `[...document.querySelectorAll('[role="menuitem"], [role="option"]')]`
    const item = `${items}.find(({ textContent }) => textContent.trim() === ${JSON.stringify(label)})`
    return (await this.until(`((found) => found && (found.click(), true))(${item})`, patienceMs)) !== null
  }

  /** Goes past the sign-in page, if it is shown, and tells whether a model can be chosen now. */
  async enterChatView(): Promise<boolean> {
    if (await this.has(modelTrigger, 2500)) return true
    await this.until(`${element(modelTrigger)} !== null || ${element(signInLater)} !== null`, patienceMs)
    await this.click(signInLater)
    return this.has(modelTrigger, patienceMs)
  }

  /** Opens the list of models and gives what it says of one, or null when that one isn't there. */
  async findModel(modelId: string): Promise<string | null> {
    await this.click(modelTrigger)
    return this.text(modelRow(modelId), patienceMs)
  }

  /** Puts a text in place of what a field holds, by default the composer. Tells whether it could. */
  async write(text: string, testId = 'app-input'): Promise<boolean> {
    const written = `((field) => field && (${writeInto})(field, ${JSON.stringify(text)}))(${element(testId)})`
    return (await this.until(written, patienceMs)) !== null
  }

  /** A key without a text, in the composer. */
  async press(key: string, testId = 'app-input'): Promise<void> {
    const event = `new KeyboardEvent('keydown', { key: '${key}', code: '${key}', bubbles: true, cancelable: true })`
    await this.run(`void ${element(testId)}?.dispatchEvent(${event})`)
    await wait(usualPollMs)
  }

  closeModelPicker(): Promise<void> {
    return this.press('Escape', 'model-picker-search')
  }
}

export const modelRow = (modelId: string) => `model-picker-row-${modelId}`

/** The expression that finds an element in the page. */
export const element = (testId: string) => `document.querySelector(${JSON.stringify(`[data-testid="${testId}"]`)})`

/** The rich editor takes text as the browser offers it; plain fields have to hear of a change. */
const writeInto = `(field, text) => {
  field.focus()
  if (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) {
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value').set.call(field, text)
    field.dispatchEvent(new InputEvent('input', { bubbles: true }))
  } else {
    field.textContent = ''
    const typed = { inputType: 'insertText', data: text, bubbles: true, cancelable: true }
    field.dispatchEvent(new InputEvent('beforeinput', typed))
    if (!field.textContent.trim()) {
      field.textContent = text
      field.dispatchEvent(new InputEvent('input', { bubbles: true }))
    }
  }
  return true
}`
