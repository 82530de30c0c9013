/*
 * Feeds real and made events to the watchers that popups rely on: presses and focus outside, the
 * end of a press, and the direction of texts. What they report is collected in a log; splice(0)
 * reads and empties it, so that each step is checked by itself.
 */
import { expect, onTestFinished, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { watchDirection } from './direction.tsx'
import { releasedOutside, watchOutsideInteraction } from './outside-interaction.ts'

test('a popup hears of presses beside it, but not of a finger that scrolls', async () => {
  document.body.innerHTML = '<button id="popup">x</button> <button id="beside">x</button>'
  const popup = document.querySelector<HTMLElement>('#popup')!
  const beside = document.querySelector<HTMLElement>('#beside')!
  const controller = new AbortController()
  // Aborting removes the listeners, which would otherwise outlast the test.
  onTestFinished(() => controller.abort())
  const log: Array<string> = []
  let open = true
  watchOutsideInteraction(popup, controller.signal, {
    open: () => open,
    inside: (node) => popup.contains(node),
    pressed: (type) => log.push(type),
    focused: () => log.push('focus'),
  })

  await userEvent.click(popup)
  expect(log.splice(0)).toEqual([])
  await userEvent.click(beside)
  // The press is reported at pointerdown, before the browser moves the focus.
  expect(log.splice(0)).toEqual(['mouse', 'focus'])

  // A made event is not primary unless told so, and would be ignored.
  const touch = { bubbles: true, isPrimary: true, pointerType: 'touch' }
  beside.dispatchEvent(new PointerEvent('pointerdown', touch))
  expect(log).toEqual([])
  beside.click()
  // The first click has used up the touch, so the second reports nothing.
  beside.click()
  expect(log.splice(0)).toEqual(['touch'])

  // Read anew at each event, so no new watcher is needed.
  open = false
  await userEvent.click(beside)
  expect(log).toEqual([])
})

test('a press that ends on the edge of the popup has not left it', () => {
  document.body.innerHTML = '<div style="position:fixed;left:10px;top:10px;width:50px;height:50px"></div>'
  const released = (clientX: number) => {
    const event = new MouseEvent('mouseup', { clientX, clientY: 20 })
    document.body.dispatchEvent(event)
    // Nothing counts as inside, so only the box decides. It spans 10 to 60 pixels: 60 is still on
    // it, 61 is not.
    return releasedOutside(event, () => false, document.querySelector('div'))
  }
  expect([released(60), released(61)]).toEqual([false, true])
})

test('the direction of texts is followed wherever it is set', async () => {
  document.body.innerHTML = '<section><p></p></section>'
  const log: Array<boolean> = []
  const { stop } = watchDirection(document.querySelector('p')!, (rtl) => log.push(rtl))
  const setDirection = async (direction: string) => {
    // Set on the parent, not on the watched paragraph.
    document.querySelector('section')!.dir = direction
    await Promise.resolve() // observers are told at the end of the task
  }
  await setDirection('rtl')
  await setDirection('ltr')
  stop()
  await setDirection('rtl')
  // The first false is the direction at the start; the change after stop is missing.
  expect(log).toEqual([false, true, false])
})
