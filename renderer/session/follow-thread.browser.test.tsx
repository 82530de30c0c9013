import { expect, test } from 'vitest'
import { Port } from '#platform/page/index.ts'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import { FollowEnd, FollowThreadEnd, followThreadScroll } from './follow-thread.ts'

test('what grows stays at its end until a person scrolls up, and only the transcript is taken back there', async () => {
  const draw = () =>
    [FollowThreadEnd, FollowEnd].map((follow) => (
      <Port key={follow.name} of={follow}>
        <div class="list" style="height: 100px; overflow: auto">
          <div style="height: 500px" />
        </div>
      </Port>
    ))
  const { element } = show(Stage, { draw })
  const lists = [...element.querySelectorAll('.list')]
  const places = () => lists.map(({ scrollTop }) => scrollTop)
  const grow = (height: string) => {
    for (const list of lists) (list.firstElementChild as HTMLElement).style.height = height
  }
  await expect.poll(places).toEqual([400, 400])
  grow('600px')
  await expect.poll(places).toEqual([500, 500])

  for (const list of lists) list.scrollTop = 50
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  followThreadScroll()
  expect(places()).toEqual([500, 50])
})
