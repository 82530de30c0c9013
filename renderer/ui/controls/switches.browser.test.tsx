/*
 * Tries out switches, segments, toggle groups and tabs with real clicks and keys. Where a test
 * needs the state to change, the stage plays the owner: `draw` gets the current scene as a string,
 * and `play` sets the next one. Each test then reads the result from the page, from the form's
 * data or from a mock.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../kit.css'
import { ToggleGroup } from '../headless/toggle-group/toggle-group.tsx'
import { SegmentedControl } from './segmented-control.tsx'
import { StyledTabs } from './styled-tabs.tsx'
import { SwitchControl } from './switch-control.tsx'

test('a switch is switched by its label, and a form gets it', async () => {
  const { element } = show(Stage, {
    draw: (scene, play) => (
      <form>
        <SwitchControl checked={scene === 'on'} name="a" label="A" onCheckedChange={(on) => play(on ? 'on' : 'off')} />
        <SwitchControl checked name="b" label="B" readOnly onCheckedChange={() => play('wrong')} />
        <SwitchControl checked name="c" label="C" disabled onCheckedChange={() => play('wrong')} />
      </form>
    ),
  })
  const form = element.querySelector('form')!
  // `force` skips the wait for an element that can be clicked, which the disabled switch would not
  // pass. Should B or C report a change, the scene would become `wrong` and A would be off again.
  for (const label of form.querySelectorAll('label > span')) await userEvent.click(label, { force: true })
  // A read-only field is still sent with its form, a disabled one is not.
  expect([...new FormData(form)]).toEqual([
    ['a', 'on'],
    ['b', 'on'],
  ])
  // The first button is the switch A. The space bar turns it off, and a field that is off sends
  // nothing.
  form.querySelector('button')!.focus()
  await userEvent.keyboard(' ')
  expect([...new FormData(form)]).toEqual([['b', 'on']])
})

test('one segment is always chosen', async () => {
  const changed = vi.fn()
  // The middle option is disabled, so that the arrow key below has something to skip.
  const options = ['graph', 'list', 'map'].map((value) => ({ value, label: value, disabled: value === 'list' }))
  const { element } = show(Stage, {
    draw: () => <SegmentedControl value="graph" options={options} testId="view" onChange={changed} />,
  })
  const [graph, , map] = element.querySelectorAll('button')
  await userEvent.click(graph!)
  expect(changed).not.toHaveBeenCalled()
  // The arrow moves the focus alone, from `graph` past `list` to `map`. It takes Enter to choose,
  // hence the single call at the end.
  await userEvent.keyboard('{ArrowRight}')
  expect([document.activeElement, map!.dataset.testid]).toEqual([map, 'view-map'])
  await userEvent.keyboard('{Enter}')
  expect(changed.mock.calls).toEqual([['map']])
})

test('a group may have several pressed', async () => {
  const { element } = show(Stage, {
    draw: (scene, play) => (
      <ToggleGroup
        multiple
        value={scene.split(' ')}
        items={[{ value: 'b' }, { value: 'i' }]}
        onToggled={({ value }) => play(value.join(' '))}
      >
        {({ item }) => ['b', 'i'].map((value) => item(<button type="button">{value}</button>, value))}
      </ToggleGroup>
    ),
  })
  const buttons = [...element.querySelectorAll('button')]
  // Reads the attributes anew at each call, as the buttons change between the checks.
  const pressed = () =>
    buttons.filter(({ ariaPressed }) => ariaPressed === 'true').map(({ textContent }) => textContent)
  for (const button of buttons) await userEvent.click(button)
  expect(pressed()).toEqual(['b', 'i'])
  // A second click releases just this button; the other one stays pressed.
  await userEvent.click(buttons[0]!)
  expect(pressed()).toEqual(['i'])
})

test('the line below the selected tab moves with it', async () => {
  const tabs = ['one', 'another'].map((value) => ({ value, label: value, panel: () => value }))
  const { element } = show(Stage, {
    draw: (value, play) => <StyledTabs value={value || 'one'} tabs={tabs} onSelect={play} />,
  })
  const line = element.querySelector<HTMLElement>('.vx-tabs-indicator')!
  for (const tab of element.querySelectorAll<HTMLElement>('[role=tab]')) {
    await userEvent.click(tab)
    // The line's position may be a fraction of a pixel, while `offsetLeft` is a whole number,
    // hence the rounding.
    expect([line.hidden, Math.round(Number.parseFloat(line.style.getPropertyValue('--active-tab-left')))]).toEqual([
      false,
      tab.offsetLeft,
    ])
  }
})
