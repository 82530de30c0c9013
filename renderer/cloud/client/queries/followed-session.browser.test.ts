/*
 * Runs `FollowedSession` in a browser against a replaced `fetch`. Each test queues answers for the
 * stream path in `connections`; the mock hands them out in turn, notes the paths in `asked`, and
 * answers snapshot requests by itself. `follow` starts a session and collects the titles it tells.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import { FollowedSession } from './followed-session.ts'

const snapshot = (title: string): ChatSessionSnapshot => ({
  sessionId: 's',
  seq: 1,
  status: 'ready',
  activeTurn: 0,
  title,
  cwd: '',
  model: '',
  messages: [],
  pendingPermit: null,
  todos: [],
  stats: null,
  lastError: null,
  workerPid: null,
})
const bytes = (text: string) => new TextEncoder().encode(text)

/** The connections of the cloud, in turn; the last one stays open. */
let connections: (() => Response)[]
let asked: string[]
beforeEach(() => {
  asked = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (path, init) => {
    asked.push(String(path))
    if (String(path).endsWith('/snapshot')) return Response.json(snapshot('Caught up'))
    return connections.shift()?.() ?? new Response(openUntil(init!.signal!))
  })
})
/**
 * Stays silent until the abort and then fails the read, so the session can leave this connection.
 */
const openUntil = (signal: AbortSignal) =>
  new ReadableStream({ start: (stream) => signal.addEventListener('abort', () => stream.error(signal.reason)) })
const sending =
  (...parts: Uint8Array<ArrayBuffer>[]) =>
  () =>
    new Response(
      new ReadableStream({
        start(stream) {
          for (const part of parts) stream.enqueue(part)
          stream.close()
        },
      }),
    )

function follow() {
  const titles: string[] = []
  const session = new FollowedSession('s', ({ title }) => titles.push(title))
  const ended = session.run()
  onTestFinished(() => session.close())
  return { titles, ended }
}

test('events are read across parts, and connections follow each other', async () => {
  // The JSON is spread over two data lines, and the line break that joins them is harmless before
  // a comma. The `{}` is no snapshot, so it has to be skipped.
  const text = `: hello\r\ndata: ${JSON.stringify(snapshot('Käse')).replace(',', '\r\ndata: ,')}\r\n\r\ndata: {}\r\n\r\n`
  const all = bytes(text)
  // `ä` takes two bytes in UTF-8, so one byte past its start cuts it in half. The cut before the
  // last byte parts the final CR from its LF.
  const cut = bytes(text.slice(0, text.indexOf('ä'))).length + 1
  connections = [
    () => new Response('', { status: 500 }),
    sending(all.slice(0, cut), all.slice(cut, -1), all.slice(-1)),
    sending(bytes(`data:${JSON.stringify(snapshot('Next'))}\n\n`)),
  ]
  const { titles } = follow()
  await vi.waitFor(() => expect(titles).toEqual(['Käse', 'Next']), 5000)

  // The fourth request is the connection that stays open. During a pause between connections, the
  // event would only cut the wait short and fetch no snapshot.
  await vi.waitFor(() => expect(asked).toHaveLength(4), 5000)
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(titles.at(-1)).toBe('Caught up'), 5000)
  await vi.waitFor(() => expect(asked.slice(-2)).toEqual(['/api/sessions/s/snapshot', '/api/sessions/s/stream']), 5000)
})

test('it ends when the person may not see the session', async () => {
  connections = [() => new Response('', { status: 403 })]
  await expect(follow().ended).rejects.toThrow('Stream unauthorized (403)')
})
