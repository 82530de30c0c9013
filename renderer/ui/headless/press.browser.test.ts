/*
 * Sends made-up pointer events to the body and compares the log of callbacks with the expected
 * order, for drags and for clicks after a press.
 */
import { expect, test } from 'vitest'
import { captureClickAfterPress, trackPointerDrag } from './press.ts'

const send = (type: string, init: PointerEventInit = {}) => {
  const event = new PointerEvent(type, { bubbles: true, cancelable: true, pointerId: 1, buttons: 1, ...init })
  document.body.dispatchEvent(event)
  return event
}

test('a drag follows its own pointer, to its release or to the first move without a button', () => {
  const log: Array<string> = []
  const start = () =>
    trackPointerDrag(
      document.body,
      1,
      ({ clientX }) => log.push(`to ${clientX}`),
      () => log.push('end'),
    )
  const stop = start()
  send('pointermove', { clientX: 5 })
  send('pointermove', { clientX: 9, pointerId: 2 })
  send('pointerup', { pointerId: 2 })
  send('pointerup')
  stop()
  send('pointermove')
  // Pointer 2 leaves no trace, nor does the move after `stop`. `splice(0)` also empties the log
  // for the second drag.
  expect(log.splice(0)).toEqual(['to 5', 'end'])

  const stopSecond = start()
  // No button is down any more, as after a release that went unheard: the move still counts, then
  // the drag ends.
  send('pointermove', { clientX: 7, buttons: 0 })
  stopSecond()
  expect(log).toEqual(['to 7', 'end'])
})

test('the click that ends a press can be taken away; the next press has its own', () => {
  const log: Array<string> = []
  const press = send('pointerdown')
  captureClickAfterPress(
    document,
    press,
    (click) => {
      click.preventDefault()
      log.push('click')
    },
    () => log.push('done'),
  )
  send('pointerup')
  expect(send('click').defaultPrevented).toBe(true)
  // Another press finishes the capture at once, so its own click goes through untouched.
  send('pointerdown')
  expect(send('click').defaultPrevented).toBe(false)
  expect(log).toEqual(['click', 'done'])
})
