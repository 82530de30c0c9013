/*
 * Checks in a browser that a part whose loading failed can be asked for again, and that it is kept
 * once it is there.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { hearReports, show } from '#platform/page/stage.fixture.tsx'
import { desktop, local } from '../../app/update/tell.fixture.ts'
import { loadedPart } from './loaded-part.tsx'

test('a part that could not be loaded is asked for again, and drawn at once later on', async () => {
  hearReports()
  let loads = 0
  // Only the first load fails, and the counter shows whether there was one too many.
  const Part = loadedPart(async () => {
    loads += 1
    if (loads === 1) throw new Error('The connection was lost')
    return ({ model }) => <p>{model.authState}</p>
  })
  const props = { model: local, desktop: desktop.desktop, onMessage: () => {} }
  const { element } = show(Part, props)
  await expect.poll(() => element.textContent).toBe('Load again')
  await userEvent.click(element.querySelector('button')!)
  await expect.poll(() => element.textContent).toBe('local_only')

  // Read without polling: a new drawing must have its text at once, and the count must still be 2.
  expect([show(Part, props).element.textContent, loads]).toEqual(['local_only', 2])
})
