import { expect, onTestFinished, test } from 'vitest'
import { buildReferenceSurgerySnapshot } from '#shared/surgery/snapshot.ts'
import { mountSurgeryVizScene } from './scene-host.ts'

test('where there is a graphics card, it draws the scene', async () => {
  const container = document.body.appendChild(document.createElement('div'))
  container.style.cssText = 'width:400px;height:300px'
  const scene = await mountSurgeryVizScene(container, {
    ...{ data: buildReferenceSurgerySnapshot(), focus: 'gates', selectedLayer: 3 },
    ...{ accent: 'cyan', isFrozen: false, showsLabels: true },
  })
  onTestFinished(() => scene.dispose())
  const { backend, drawCalls } = container.querySelector('canvas')!.dataset
  expect([backend, Number(drawCalls)]).toEqual(['webgpu', expect.toSatisfy((calls) => calls > 30)])
})
