/*
 * Runs the queue bar in a browser against a fake cloud in place of `fetch`. The fake holds a
 * revision and two lanes, refuses a change that names another revision, and otherwise counts the
 * revision up and answers with the whole queue. The tests act on the page and set the fake's
 * fields directly to bring about a slow answer, a change from elsewhere or a missing queue.
 * Answers arrive later than the clicks, so the page is polled.
 */
import '../../ui/kit.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { show } from '#platform/page/stage.fixture.tsx'
import { WaitingQueueBar } from './waiting-queue-bar.tsx'

/**
 * The text doubles as the id, which makes test ids such as `waiting-move-now-Paint` predictable.
 */
const item = (item_id: string) => ({ item_id, text: item_id })

/** The cloud keeps the queue, and takes changes only of those who know how it stands. */
function openCloud() {
  const cloud = {
    status: 200,
    revision: 4,
    up_now: [item('Stop')],
    up_next: [item('Sweep'), item('Paint')],
    asked: [] as object[],
    /** Changes are answered after it. */
    ready: Promise.resolve(),
  }
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, init) => {
    const { action, input } = JSON.parse(String(init?.body))
    if (cloud.status !== 200) return Response.json({}, { status: cloud.status })
    // Listing skips the revision check, so the reload after a conflict gets through.
    if (!action.endsWith('list')) {
      cloud.asked.push(input)
      await cloud.ready
      if (input.expected_waiting_revision !== cloud.revision) return Response.json({}, { status: 409 })
      cloud.revision++
      if (action.endsWith('enqueue')) cloud.up_next.push(item(input.text))
      else cloud.up_next = cloud.up_next.filter(({ item_id }) => item_id !== input.item_id)
      // The line before has already taken the item out of `up_next`; here it goes to the end of
      // the other lane, whatever index was asked for.
      if (action.endsWith('move')) cloud.up_now.push(item(input.item_id))
    }
    const { revision: waiting_revision, up_next, up_now } = cloud
    return Response.json({ result: { waiting_revision, up_now, up_next } })
  })
  return cloud
}

const props = { scope: 'account', scopeId: 'a', sessionId: 's', streaming: false } as const
const bar = page.getByTestId('chat-waiting-queue-bar')
const textOf = (lane: string) => page.getByTestId(`waiting-lane-${lane}`)

test('what waits can be changed, and another device that was faster is noticed', async () => {
  const cloud = openCloud()
  show(WaitingQueueBar, props)
  await userEvent.click(page.getByTestId('waiting-move-now-Paint'))
  await expect.poll(() => textOf('up-now').element().textContent).toContain('Paint')
  // `Stop` alone stands in `up_now`, so the place after it is 1.
  expect(cloud.asked[0]).toMatchObject({ item_id: 'Paint', target_lane: 'up_now', target_index: 1 })

  await userEvent.fill(page.getByTestId('waiting-enqueue-input'), ' Varnish ')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => textOf('up-next').element().textContent).toContain('Varnish')
  await expect
    .poll(() => page.getByTestId('waiting-queue-notice').element().textContent)
    .toContain('Queued into Up next (follow-up).')
  const input = page.getByTestId('waiting-enqueue-input')
  await expect.element(input).toHaveValue('')

  // Holds the answer back until another draft has been typed, which must then survive the success
  // of `Polish`.
  const answer = Promise.withResolvers<void>()
  cloud.ready = answer.promise
  await userEvent.fill(input, 'Polish')
  await userEvent.keyboard('{Enter}')
  await userEvent.fill(input, 'And then')
  answer.resolve()
  await expect.poll(() => textOf('up-next').element().textContent).toContain('Polish')
  await expect.element(input).toHaveValue('And then')

  // The move and two enqueues have brought the revision from 4 to 7, which the bar still names;
  // with 9 here the removal gets a 409.
  cloud.revision = 9
  cloud.up_next = [item('Dust')]
  await userEvent.click(page.getByTestId('waiting-remove-Sweep'))
  await expect.poll(() => textOf('up-next').element().textContent).toContain('Dust')
  await expect.poll(() => page.getByTestId('waiting-queue-notice').element().textContent).toContain('revision conflict')
  await expect.element(bar).toHaveAttribute('data-waiting-revision', '9')
})

test('a conversation that the cloud has no queue for shows none', async () => {
  const cloud = openCloud()
  cloud.status = 404
  show(WaitingQueueBar, props)
  // The bar is also absent before anything was asked, so the check has to wait for the request.
  await vi.waitFor(() => expect(fetch).toHaveBeenCalled())
  await expect.element(bar).not.toBeInTheDocument()
})
