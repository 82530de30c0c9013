/*
 * Tries the document helpers in a real browser, since tab order, focus rings, inert elements and
 * shadow roots depend on its behaviour. Each test draws its markup into the body, acts on it and
 * compares what the helpers report with what the browser did. The body is emptied after each test,
 * and listeners end through a signal.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { composingTester } from './composing.ts'
import { focusVisibleFor, isFocusVisible } from './focus.ts'
import { restoreFinalFocus, watchFocusReturn } from './focus-return.ts'
import { listenAcrossRoots } from './listen-across-roots.ts'
import { idSelector } from './nodes.ts'
import { tabbableElements } from './tabbable.ts'

afterEach(() => document.body.replaceChildren())

const draw = (html: string) => {
  document.body.innerHTML = html
}
const find = (id: string) => document.querySelector<HTMLElement>(idSelector(id))!
/**
 * Emptying the body doesn't remove listeners on the body or the document, so they need a signal
 * that is aborted when the test finishes.
 */
const untilTestEnds = () => {
  const controller = new AbortController()
  onTestFinished(() => controller.abort())
  return controller.signal
}

test('what the Tab key stops at', async () => {
  // Radios with one name count as one stop per form owner: the checked `a2` stands for its group,
  // and `b1` for the group in the form, where none is checked. An editable element inside another
  // one is no stop of its own.
  draw(`
    <a id="link" href="#">x</a> <a id="anchor">x</a> <button id="off" disabled>x</button>
    <fieldset disabled><input id="in-disabled"></fieldset>
    <div inert><button id="in-inert">x</button></div>
    <div style="visibility:hidden"><button id="invisible">x</button></div>
    <button id="boxless" style="display:none">x</button>
    <details><summary id="summary">x</summary><button id="folded">x</button></details>
    <div id="negative" tabindex="-1">x</div> <div id="focusable" tabindex="0">x</div>
    <div id="editor" contenteditable><b id="inner" contenteditable>x</b></div>
    <input type="radio" name="a" id="a1"> <input type="radio" name="a" id="a2" checked>
    <form><input type="radio" name="a" id="b1"> <input type="radio" name="a" id="b2"></form>
    <button id='quo"te'>x</button>`)
  const stops = tabbableElements(document.body).map(({ id }) => id)
  expect(stops).toEqual(['link', 'summary', 'focusable', 'editor', 'a2', 'b1', 'quo"te'])

  const focused: Array<string> = []
  document.body.addEventListener('focusin', ({ target }) => focused.push((target as Element).id), {
    signal: untilTestEnds(),
  })
  // One Tab for each expected stop, seven here, starting with nothing focused.
  await userEvent.keyboard('{Tab}'.repeat(stops.length))
  expect(focused).toEqual(stops) // the browser agrees
})

test('an overlay learns who wanted the focus back while it was open', async () => {
  draw(
    '<button id="menu">x</button> <button id="item">x</button> <i id="marked" tabindex="-1" data-final-focus="m">x</i>',
  )
  // The click puts the focus on the item, which the watcher then keeps as its `from`.
  await userEvent.click(find('item'))
  const dialog = watchFocusReturn(find('item'))
  onTestFinished(dialog.stop)

  // The menu closes while the dialog has already made its button inert.
  find('menu').inert = true
  // No element is marked with 'none', so `fallback` and `force` alone decide.
  const closed = { root: document, overlayId: 'none', fallback: find('menu'), method: null }
  // Without `force` there is no target, so nothing is tried and nothing is recorded.
  restoreFinalFocus({ ...closed, force: false })
  expect(dialog.backs).toEqual([])
  // The inert menu button refuses the focus, which stays on the item. That is the watcher's
  // `from`, so the button is recorded.
  restoreFinalFocus({ ...closed, force: true })
  expect([document.activeElement?.id, dialog.backs]).toEqual(['item', [find('menu')]])
  // Now the focus has fallen to the body, which no longer equals `from`. The failed attempt counts
  // all the same and records the button a second time.
  find('item').remove()
  restoreFinalFocus({ ...closed, force: true })
  expect(dialog.backs).toHaveLength(2)

  find('menu').inert = false
  restoreFinalFocus({ ...closed, force: true, method: 'keyboard' })
  expect([document.activeElement?.id, isFocusVisible(find('menu'))]).toEqual(['menu', true])
  // The marked element is chosen even without `force`, and ahead of the fallback.
  restoreFinalFocus({ ...closed, overlayId: 'm', force: false, method: 'mouse' })
  expect([document.activeElement?.id, isFocusVisible(find('marked'))]).toEqual(['marked', false])
  // With no method given, the answer comes from the focused element, which shows no ring after the
  // mouse.
  expect(focusVisibleFor(null, document.activeElement)).toBe(false)
})

test.each(['open', 'closed'] as const)('around a shadow root that is %s, each event is heard once', (mode) => {
  draw('<div id="host"><span id="slotted" slot="s"></span></div> <b id="outside"></b>')
  const shadow = find('host').attachShadow({ mode })
  shadow.innerHTML = '<i id="widget"></i><slot name="s"></slot>'
  const widget = shadow.querySelector('i')!
  // Listeners of the first pass still run during the second, but they fill their own `heard`.
  for (const capture of [true, false]) {
    const heard: Array<string> = []
    const hear = ({ target }: Event) => heard.push((target as Element).id)
    listenAcrossRoots(widget, 'click', hear, { capture, signal: untilTestEnds() })
    // Listening on the document alone would name the host for a click on the widget. The host
    // itself comes last, as the case where the event's way down ends at the element that owns the
    // root.
    for (const target of [widget, find('slotted'), find('outside'), find('host')]) target.click()
    expect([capture, heard]).toEqual([capture, ['widget', 'slotted', 'outside', 'host']])
  }
})

test('a key that ends the composition of a text does nothing else', async () => {
  const isComposing = composingTester(document, untilTestEnds())
  const press = (init: KeyboardEventInit = {}) => isComposing(new KeyboardEvent('keydown', { key: 'Enter', ...init }))
  // Before any composition has ended, the time since the last one is infinite, so a plain Enter
  // passes.
  expect([press(), press({ isComposing: true }), press({ keyCode: 229 })]).toEqual([false, true, true])
  document.body.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }))
  // This key is created right after the end, within the 20 ms that still count as composing.
  expect(press()).toBe(true)
  // Each try creates a new event with a later time stamp, so the answer turns false once 20 ms
  // have passed.
  await vi.waitFor(() => expect(press()).toBe(false))
})
