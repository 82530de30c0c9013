/*
 * Checks in a real browser where a scrolling list stands after its content grows, its width
 * changes or a person uses it. Each test draws lists inside a Port, changes their layout by hand
 * and compares scrollTop with the end, which is the content's height less the 100px of the list.
 * Moves that should happen are polled for; where a list should stay put, the test waits first and
 * then looks once.
 */
import { expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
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
  // 500px of content in a 100px list puts the end at 400; with 600px it is at 500.
  await expect.poll(places).toEqual([400, 400])
  grow('600px')
  await expect.poll(places).toEqual([500, 500])

  for (const list of lists) list.scrollTop = 50
  // The browser reports scrolling along with a frame, so the followers get two frames to notice it
  // before the transcript is called back.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  followThreadScroll()
  expect(places()).toEqual([500, 50])
})

test('who opens something and closes it again is back at the end, unless they have scrolled up', async () => {
  const { element } = show(Stage, {
    draw: () => (
      <Port of={FollowEnd}>
        <div class="list" style="box-sizing: border-box; height: 100px; overflow: auto; border: 0 solid">
          <div>
            <div class="words" style="height: 500px" />
            <button type="button" style="display: block; height: 20px" />
            <div class="step" />
          </div>
        </div>
      </Port>
    ),
  })
  const [list, words, button, step] = ['.list', '.words', 'button', '.step'].map(
    (selector) => element.querySelector<HTMLElement>(selector)!,
  )
  button!.addEventListener('click', () => {
    const opens = !step!.style.height
    step!.style.height = opens ? '300px' : ''
    list!.style.borderRightWidth = opens ? '10px' : '' // so much a scroll bar would take, which tests don't have
  })
  // A fixed wait, because polling for a place that should not change would pass at once.
  const settled = () => new Promise((resolve) => setTimeout(resolve, 150))
  const readStep = async (top?: number) => {
    button!.click()
    await settled()
    // The words grow while the step is open, so that closing it has a new end to return to.
    words!.style.height = `${words!.offsetHeight + 100}px`
    await settled()
    if (top !== undefined) list!.scrollTop = top
    await settled()
    const place = list!.scrollTop
    button!.click()
    await settled()
    return [place, list!.scrollTop]
  }
  // 500 of words and 20 of button, less 100, make 420. Opening the step leaves the list there; on
  // closing, the words have grown to 600, so the end is 520. In the second round the list was
  // scrolled to 50 and stays there.
  await expect.poll(() => list!.scrollTop).toBe(420)
  expect(await readStep()).toEqual([420, 520])
  expect(await readStep(50)).toEqual([50, 50])
})

test('a click that opens something beside the transcript leaves its end in sight', async () => {
  const { element } = show(Stage, {
    draw: () => (
      <Port of={FollowThreadEnd}>
        <div class="list" style="width: 300px; height: 100px; overflow: auto">
          <div>{'Some words. '.repeat(200)}</div>
        </div>
      </Port>
    ),
  })
  const list = element.querySelector<HTMLElement>('.list')!
  const toEnd = () => list.scrollHeight - list.scrollTop - list.clientHeight
  await expect.poll(toEnd).toBeLessThan(1)
  const before = list.scrollHeight
  list.addEventListener('click', () => {
    list.style.width = '150px'
  })
  list.click()
  // Shows that the narrower list did wrap into more lines; without that, still being at the end
  // would prove nothing.
  await expect.poll(() => list.scrollHeight).toBeGreaterThan(before)
  await expect.poll(toEnd).toBeLessThan(1)
})

/**
 * Input sent through the browser's own protocol can select text by dragging, which events made in
 * a script can't.
 */
const browser = cdp() as unknown as { send(method: string, params: object): Promise<unknown> }

test('while an answer grows, a line of it can be dragged over, and a slow click hits', async () => {
  const { element } = show(Stage, {
    draw: () => (
      <Port of={FollowThreadEnd}>
        <div class="list" style="height: 100px; overflow: auto; line-height: 20px">
          <div style="padding: 400px 0 30px">
            <div class="words" style="white-space: pre">
              One line
            </div>
            <button type="button">Open</button>
            <div class="next" style="white-space: pre" />
          </div>
        </div>
      </Port>
    ),
  })
  const list = element.querySelector<HTMLElement>('.list')!
  const [words, button, next] = ['.words', 'button', '.next'].map((selector) => list.querySelector(selector)!)
  const isAtEnd = () => list.scrollHeight - list.scrollTop - list.clientHeight < 1
  const grow = async (place = words!) => {
    const text = place.firstChild ?? place.appendChild(new Text())
    text.nodeValue += '\nand more'
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  }
  const mouse = (type: string, target = words!, x = 0) => {
    // Measured anew for each event, since the target may have moved since the last one.
    const { left, top } = target.getBoundingClientRect()
    const buttons = type === 'mouseReleased' ? 0 : 1
    return browser.send('Input.dispatchMouseEvent', {
      type,
      x: left + x,
      y: top + 5,
      button: 'left',
      buttons,
      clickCount: 1,
    })
  }
  await expect.poll(isAtEnd).toBe(true)
  const top = list.scrollTop
  // Pressed to the right of the text and then moved to its left edge, which selects the line
  // backwards. The list must keep its place through all three growths, the last of them after the
  // release, while the selection stands.
  await mouse('mousePressed', words, 200)
  await grow()
  await mouse('mouseMoved')
  await grow()
  await mouse('mouseReleased')
  await grow()
  expect([getSelection()!.toString(), list.scrollTop]).toEqual(['One line', top])
  // Also with something selected, the end is the end.
  list.scrollTop = list.scrollHeight
  // Each try adds another line, so this passes only if the list follows growth again.
  await expect.poll(() => grow().then(isAtEnd)).toBe(true)

  // Reads the place inside the click itself, so the list has to be back at the end by the time the
  // button hears of it.
  const wasAtEnd = new Promise((resolve) => button!.addEventListener('click', () => resolve(isAtEnd())))
  await mouse('mousePressed', button, 5)
  await grow(next)
  // The line was added below the button, and the list holds still as long as the mouse is down.
  expect(isAtEnd()).toBe(false)
  await mouse('mouseReleased', button, 5)
  expect(await wasAtEnd).toBe(true)
})
