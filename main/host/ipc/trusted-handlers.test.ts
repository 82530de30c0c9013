/*
 * Sends made-up events through the three handlers and records in one shared log what gets through
 * and what is refused. The second test uses a page that is trusted, so its refusals come from the
 * check of the request.
 */
import { expect, test } from 'vitest'
import type { IpcEvent, ShellPage } from '#platform/shell/types.ts'
import type { DesktopStateSummary } from '#shared/ipc/initial-state.ts'
import { createTrustedIpcHandlers } from './trusted-handlers.ts'

const state = { cwd: '/project' } as DesktopStateSummary
const log: unknown[] = []
const handlers = createTrustedIpcHandlers({
  getInitialState: () => state,
  handleIdeInvoke: async ({ method, params }) => ({ ok: true, method, params }),
  handleMessage: (payload) => log.push(payload),
  onUntrustedSender: (channel, url) => log.push(`${channel} ${url}`),
})

/** A message from a page, or from a frame within a page of the program. */
function from(url: string, inFrame = false): IpcEvent {
  // Page and event share one frame object, because the check compares the two by identity. With
  // `inFrame` the main frame is another object, so the event is refused although its address is
  // the program's own.
  const frame = { url, isMain: !inFrame }
  return { frame, sender: { mainFrame: inFrame ? { url: 'vantrel://app/', isMain: true } : frame } as ShellPage }
}

test("only the program's own pages are heard", async () => {
  const page = from('vantrel://app/index.html')
  expect(handlers.getInitialState(page)).toBe(state)
  expect(await handlers.ideInvoke(page, { method: ' ideGetState ', params: { a: 1 } })).toEqual({
    ok: true,
    method: 'ideGetState',
    params: { a: 1 },
  })
  handlers.message(page, { method: 'submit' })

  // A foreign address, a frame within an own page, and an event without a frame.
  const others = [from('http://localhost:3000/'), from('vantrel://app/', true), { ...page, frame: null }]
  for (const other of others) {
    expect(() => handlers.getInitialState(other)).toThrow('Untrusted sender.')
    expect(await handlers.ideInvoke(other, { method: 'x' })).toEqual({ ok: false, error: 'Untrusted sender.' })
    handlers.message(other, 'never seen')
  }
  // One message from the trusted page, and three refusals for each of the three others: 1 + 3 × 3.
  expect(log).toHaveLength(10)
  expect(log.slice(0, 4)).toEqual([
    { method: 'submit' },
    ...['initial-state', 'ide-invoke', 'message'].map((name) => `vx:desktop:${name} http://localhost:3000/`),
  ])
})

test.each([
  [{ method: 'x'.repeat(129) }, 'Invalid IDE invoke method length.'],
  [{ method: ' ' }, 'Invalid IDE invoke method length.'],
  [{ method: 'x', params: [1] }, "An invoke's params have to be a record."],
  [null, 'An invoke needs a method, as a text.'],
])('%j is no invoke', async (payload, error) => {
  // The stub answers each invoke with `ok: true`, so this result also shows that it was never
  // reached.
  expect(await handlers.ideInvoke(from('vantrel://app/'), payload)).toEqual({ ok: false, error })
})
