/*
 * Renders a group of two finished commands and reads the titles and summaries of its rows in
 * document order.
 */
import { expect, test } from 'vitest'
import { show } from '#platform/page/stage.fixture.tsx'
import { ActivityGroup } from './activity-group.tsx'

test('a row names its command whole, and stands alone where there is none', () => {
  const commands = ['mv דוחות "שני שמות"', '']
  // The index is also the exit code: 0 passes, 1 fails.
  const items = commands.map((command, index) => ({ id: `${index}`, kind: 'command' as const, command, exit: index }))
  const { element } = show(ActivityGroup, { items, streaming: false })
  const parts = [...element.querySelectorAll('.vx-rail-title, .vx-rail-summary')]
  expect(parts.map(({ textContent }) => textContent)).toEqual(['Ran command', commands[0], 'Command failed'])
})
