/*
 * Checks how `amend` and `amendDrawn` merge attributes, by rendering the result and reading it
 * back from the DOM, and that `amend` throws for a component.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Port, port } from '#platform/page/index.ts'
import { hearReports, Stage, show } from '#platform/page/stage.fixture.tsx'
import { amend, amendDrawn } from './parts.ts'

/**
 * Does nothing itself; it only puts a port between the part and the button.
 */
const Watch = port('Watch', () => {})

test('a part joins what it gives an element to what the caller gave it, also through a port', async () => {
  const clicks: Array<string> = []
  const { element } = show(Stage, {
    draw: () => {
      const part = amend(
        <Port of={Watch}>
          <button
            type="submit"
            class="own"
            style="color: red; "
            aria-controls="list"
            aria-disabled="true"
            onClick={() => clicks.push('caller')}
          >
            Open
          </button>
        </Port>,
        (own) => ({
          type: 'button',
          id: own.id ?? 'trigger',
          class: 'part',
          style: 'top:0',
          'aria-controls': undefined,
          'aria-disabled': undefined,
          'data-open': '',
          onClick: () => clicks.push('part'),
        }),
      )
      // Changes the button's props in place, so it has to run before `draw` returns. The caller's
      // `list` has outlived the part's `undefined`, since id lists are joined.
      amendDrawn(part, { 'aria-controls': 'popup' })
      return part
    },
  })
  const button = element.querySelector('button')!
  const attributes = button.getAttributeNames().map((name) => [name, button.getAttribute(name)])
  // `aria-disabled` is gone because a part's `undefined` wins where nothing is joined.
  expect(Object.fromEntries(attributes)).toEqual({
    type: 'button',
    id: 'trigger',
    class: 'own part',
    style: 'color: red; top: 0px;',
    'aria-controls': 'list popup',
    'data-open': '',
  })
  await userEvent.click(button)
  expect(clicks).toEqual(['caller', 'part'])
})

test('a part refuses a component, whose element it cannot know', () => {
  const reported = hearReports()
  const Fancy = () => <button type="button" />
  // `Fancy` is neither a tag name nor a `Port`, so `ownElement` throws before anything is cloned.
  expect(() => show(Stage, { draw: () => amend(<Fancy />, () => ({})) })).toThrow('not the component Fancy')
  expect(reported()).toEqual([])
})
