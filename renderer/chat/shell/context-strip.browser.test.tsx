/*
 * Checks in a real browser, with the styles loaded, that both buttons of the strip stay on one
 * line and inside it when their names are too long.
 */
import { expect, test } from 'vitest'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import { local } from '../../app/update/tell.fixture.ts'
import '../../ui/kit.css'
import { ContextStrip } from './context-strip.tsx'
import './composer-dock.css'

test('where there is no room for both, the names of model and folder are cut off', () => {
  // The model's name has 94 characters, 4 + 9 × 10, far more than fit into 300 pixels.
  const model = { ...local, cwd: '/home/ada/quarterly-reports', selectedModel: `own/${'long-name-'.repeat(9)}` }
  const draw = () => (
    <div style="width: 300px">
      <ContextStrip model={model} desktop onMessage={() => {}} />
    </div>
  )
  const strip = show(Stage, { draw }).element.querySelector('.vx-context-strip')!
  const [first, second] = [...strip.querySelectorAll('button')].map((button) => button.getBoundingClientRect())
  expect(second!.top).toBe(first!.top)
  // Exactly the gap: the buttons neither overlap nor leave unused room between them.
  expect(second!.left - first!.right).toBe(4)
  expect(second!.right).toBeLessThanOrEqual(strip.getBoundingClientRect().right)
})
