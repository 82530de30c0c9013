/*
 * Plays a group of three boxes and one for all of them inside a form, with the stage as the owner
 * that keeps the value as a joined text. After each click it compares what the parent box says
 * with what the form would send.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, Stage, show } from '#platform/page/stage.fixture.tsx'
import { Checkbox } from './checkbox.tsx'
import { CheckboxGroup } from './checkbox-group.tsx'

test('boxes of a group are checked as it says, and one of them can stand for all', async () => {
  const box = (label: string) => (
    <Checkbox key={label} value={label} disabled={label === 'c'}>
      {({ root }) => root(<button type="button">{label}</button>)}
    </Checkbox>
  )
  const { element } = show(Stage, {
    draw: (value, play) => (
      <form>
        <CheckboxGroup value={value ? value.split(',') : []} name="of" onChanged={({ value }) => play(value.join())}>
          <Checkbox parent>{({ root }) => root(<button type="button">All</button>)}</Checkbox>
          {['a', 'b', 'c'].map(box)}
        </CheckboxGroup>
      </form>
    ),
  })
  await drawn()
  const [all, a, b] = [...element.querySelectorAll('button')] as const
  const state = async () => {
    await drawn()
    const form = new FormData(element.querySelector('form')!)
    return [all!.getAttribute('aria-checked'), form.getAll('of').join()]
  }
  // The third id is that of the disabled box, which the parent controls as well.
  expect(all!.getAttribute('aria-controls')!.split(' ')).toEqual([a!.id, b!.id, expect.any(String)])
  expect(await state()).toEqual(['false', ''])
  await userEvent.click(b!)
  expect(await state()).toEqual(['mixed', 'b'])
  // The disabled one stays as it is.
  await userEvent.click(all!)
  // Two of three are checked, so it is still mixed.
  expect(await state()).toEqual(['mixed', 'a,b'])
  // Both boxes that can change are checked by now, so this click clears them.
  await userEvent.click(all!)
  expect(await state()).toEqual(['false', ''])
})
