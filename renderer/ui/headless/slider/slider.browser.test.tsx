/*
 * Draws sliders in a browser with real layout, sends them pointer events and keys, and reads the
 * result from the inputs and the focus. The control starts 10 pixels from the left and is 100 long
 * for a range of 100, so a pointer at `10 + value` points at that value. The owner feeds each
 * `Moved` value back through `play`, so an input shows what has been through the owner, not just
 * what was asked for.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Slider } from './slider.tsx'

/** A slider from 0 to 100, 100 pixels long, whose owner does as it is asked. */
function showSlider(props: { disabled?: boolean } = {}) {
  const log: Array<string> = []
  const { element, send } = show(Stage, {
    draw: (value, play) => (
      <Slider
        {...props}
        value={Number(value || 50)}
        onMoved={({ value }) => play(String(value))}
        onCommitted={({ value }) => log.push(`done ${value}`)}
      >
        {({ control, thumb }) =>
          control(
            <div style="position:absolute;left:10px;top:10px;width:100px;height:20px">
              {thumb(
                <div style="position:absolute;left:calc(var(--slider-thumb-position) - 5px);width:10px;height:20px" />,
                <input aria-label="Heat" />,
              )}
            </div>,
          )
        }
      </Slider>
    ),
  })
  const input = element.querySelector('input')!
  // The input lies in the thumb, and the thumb in the control.
  const control = input.parentElement!.parentElement!
  const point = (type: string, value: number, buttons = 1) => {
    const init = { bubbles: true, cancelable: true, pointerId: 1, button: 0, buttons, clientX: 10 + value, clientY: 20 }
    // The event goes to whatever lies at that point, so the layout decides whether the thumb or
    // the control is hit.
    document.elementFromPoint(init.clientX, 20)!.dispatchEvent(new PointerEvent(type, init))
    return input.value
  }
  return { input, control, point, log, setValue: (value: string) => send(play(value)) }
}

test('it follows the pointer and tells when it is let go', () => {
  const { input, point, log } = showSlider()
  // The entries run from left to right, so the focus is read after the press. The thumb covers 45
  // to 55, so 30 is beside it and brings it there. The input gets the focus, but doesn't match
  // `:focus-visible`.
  expect([point('pointerdown', 30), document.activeElement, input.matches(':focus-visible')]).toEqual([
    '30',
    input,
    false,
  ])
  // 120 is past the end and gives 100. Nothing is committed while the drag goes on.
  expect([point('pointermove', 120), point('pointermove', 70), log]).toEqual(['100', '70', []])
  // Once released, the thumb no longer follows, and the one commit has the last value of the drag.
  expect([point('pointerup', 70, 0), point('pointermove', 10), log]).toEqual(['70', '70', ['done 70']])

  // Beside its middle, the thumb doesn't jump.
  expect([point('pointerdown', 73), point('pointerup', 73, 0), log.length]).toEqual(['70', '70', 1])
  // The press was 3 pixels right of the middle and this distance is kept, so 83 gives 80.
  expect([point('pointerdown', 73), point('pointermove', 83)]).toEqual(['70', '80'])
})

test('keys move it, also from right to left', async () => {
  const { input, control, log } = showSlider()
  const press = async (keys: string) => {
    await userEvent.keyboard(keys)
    return input.value
  }
  input.focus()
  // An arrow moves by 1; with Shift it moves by 10, as Page Down does.
  expect([await press('{ArrowRight}'), await press('{Shift>}{ArrowUp}{/Shift}'), await press('{PageDown}')]).toEqual([
    ...['51', '61', '51'],
  ])
  expect([await press('{End}'), await press('{ArrowRight}'), await press('{Home}')]).toEqual(['100', '100', '0'])
  // Six keys, but five commits: ArrowRight at 100 changed nothing.
  expect(log).toEqual(['done 51', 'done 61', 'done 51', 'done 100', 'done 0'])

  control.dir = 'rtl'
  // The slider learns its direction through a message, so the key has to wait until that has been
  // drawn.
  await drawn()
  expect(await press('{ArrowLeft}')).toBe('1')
  // The position is counted from the left, where a value of 1 from right to left lies at 99%.
  expect(input.parentElement!.style.getPropertyValue('--slider-thumb-position')).toBe('99%')
})

test('a disabled one stays where it is', () => {
  const { point, log } = showSlider({ disabled: true })
  // Neither the press nor the release has any effect, and nothing is committed.
  expect([point('pointerdown', 30), point('pointerup', 30, 0), log]).toEqual(['50', '50', []])
})

test('of several thumbs the nearest follows the pointer, and takes the focus along when it changes places', () => {
  const { element } = show(Stage, {
    draw: (value, play) => (
      <Slider
        value={JSON.parse(value || '[20,40]') as number[]}
        thumbCollisionBehavior="swap"
        onMoved={({ value }) => play(JSON.stringify(value))}
      >
        {({ control, thumb, values }) =>
          control(
            <div style="position:absolute;left:10px;top:10px;width:100px;height:20px">
              {values.map((_, index) =>
                thumb(
                  <div style="position:absolute;left:calc(var(--slider-thumb-position) - 5px);width:10px;height:20px" />,
                  <input aria-label={`Thumb ${index}`} />,
                  index,
                ),
              )}
            </div>,
          )
        }
      </Slider>
    ),
  })
  // In the order of the thumbs, so an index here is also a thumb's index.
  const inputs = [...element.querySelectorAll('input')]
  const point = (type: string, value: number) => {
    const init = {
      bubbles: true,
      cancelable: true,
      pointerId: 1,
      button: 0,
      buttons: 1,
      clientX: 10 + value,
      clientY: 20,
    }
    document.elementFromPoint(init.clientX, 20)!.dispatchEvent(new PointerEvent(type, init))
    // Gives all values and the index of the focused input, or -1 if none has the focus.
    return [inputs.map(({ value }) => value).join(), inputs.indexOf(document.activeElement as HTMLInputElement)]
  }
  // 30 is equally far from 20 and 40; here the upper thumb is taken.
  expect(point('pointerdown', 30)).toEqual(['20,30', 1])
  // Passing 20 swaps the places: the values stay in order, and the dragged thumb is now the first,
  // so the focus moves to index 0.
  expect(point('pointermove', 10)).toEqual(['10,20', 0])
  // The same drag goes on past 20 again, and the focus returns to index 1.
  expect(point('pointermove', 50)).toEqual(['20,50', 1])
})
