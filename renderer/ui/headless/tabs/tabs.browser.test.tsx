/*
 * Drives the tabs in a browser by keys, clicks and a value set from outside, and checks focus,
 * requests and panels. A stage plays the owner: showTabs logs each request and hands the value
 * back to the stage, which draws again. The tests start with the first tab selected.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import type { TabsShape } from './shape.ts'
import { Tabs } from './tabs.tsx'

/**
 * The disabled one lies in the middle, so arrow keys have to pass over it.
 */
const tabs = [{ value: 'files' }, { value: 'log', disabled: true }, { value: 'tests' }]

/** Tabs whose owner does as it is asked. Each tells what is selected, and on which side it lies. */
function showTabs(props: Partial<TabsShape['props']> = {}) {
  const log: Array<string> = []
  const stage = show(Stage, {
    draw: (value, play) => (
      <Tabs
        tabs={tabs}
        {...props}
        value={value || 'files'}
        onSelected={({ value, activationDirection }) => {
          log.push(`${value} ${activationDirection}`)
          play(value)
        }}
      >
        {({ list, tab, panel }) => [
          list(<div>{tabs.map(({ value }) => tab(<button type="button">{value}</button>, value))}</div>),
          tabs.map(({ value }) => panel(() => <p class="panel">{value}</p>, value)),
        ]}
      </Tabs>
    ),
  })
  // Gives one text for each panel in the document, such as 'files inert' for one that is still
  // seen but can't be used.
  const panels = () =>
    [...stage.element.querySelectorAll<HTMLElement>('[role=tabpanel]')].map(
      ({ textContent, hidden, inert }) => `${textContent}${hidden ? ' hidden' : ''}${inert ? ' inert' : ''}`,
    )
  const [files, disabled, tests] = stage.element.querySelectorAll('button') as unknown as HTMLElement[]
  return { ...stage, log, panels, files: files!, disabled: disabled!, tests: tests! }
}
const focused = () => document.activeElement

test('arrows move the focus, and the space bar selects', async () => {
  const { files, disabled, tests, log, panels } = showTabs()
  // The space at the end is a key press too: it lands on the disabled tab, which takes the focus
  // but asks for nothing.
  await userEvent.keyboard('{Tab}{ArrowRight} ')
  expect([focused(), log, panels()]).toEqual([disabled, [], ['files']])
  await userEvent.keyboard('{ArrowRight} ')
  expect([focused(), log, tests.ariaSelected]).toEqual([tests, ['tests right'], 'true'])
  // The old panel may outlast the selection for a moment, so the check has to wait.
  await vi.waitFor(() => expect(panels()).toEqual(['tests']))
  expect(document.getElementById(tests.getAttribute('aria-controls')!)!.textContent).toBe('tests')

  // Looping is on when left out, so the arrow leads from the last tab to the first.
  await userEvent.keyboard('{ArrowRight}{Enter}')
  expect([focused(), log]).toEqual([files, ['tests right', 'files left']])
})

test('they can select what the focus comes to, but not what another button than the first has pressed', async () => {
  const { files, tests, log } = showTabs({ activateOnFocus: true, loopFocus: false })
  await userEvent.click(tests, { button: 'right' })
  expect([focused(), log]).toEqual([tests, []])
  // ArrowRight stays on the last tab, Home comes to the one already selected, and only End asks
  // for another.
  await userEvent.keyboard('{ArrowRight}{Home}{End}')
  expect(log).toEqual(['tests right'])
  // Focus and click both reach this tab, yet only one request may be logged.
  await userEvent.click(files)
  expect(log).toEqual(['tests right', 'files left'])
})

test('a panel stays until it has gone out of sight', async () => {
  const style = document.head.appendChild(document.createElement('style'))
  // The transition gives the old panel a time in which it can be seen leaving.
  style.textContent = '.panel{transition:opacity .1s}.panel[data-ending-style]{opacity:0}'
  const { panels, send } = showTabs({ keepMounted: true })
  send(play('tests'))
  await drawn()
  // The leaving panel is inert but not hidden yet, and keepMounted keeps the one that was never
  // shown.
  expect(panels()).toEqual(['files inert', 'log hidden inert', 'tests'])
  await vi.waitFor(() => expect(panels()).toEqual(['files hidden inert', 'log hidden inert', 'tests']))
  style.remove()
})
