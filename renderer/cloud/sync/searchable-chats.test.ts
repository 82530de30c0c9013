/*
 * Plays both sides of SearchableChats: a host that keeps texts in a map and answers which are
 * missing, and a cloud whose answers each test sets. A list goes in through takeList, the host is
 * told names first, and texts follow once the faked delay has passed. The tests count reads to
 * show what is asked for again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CloudConversation } from '#shared/ipc/calls/conversations.ts'
import type { JsonRecord } from '#shared/json/fields.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { SearchableChats, textsTold, whenAllTold } from './searchable-chats.ts'

/** What the host knows, and whether there is more. */
const known = new Map<string, { text: string; updatedMs: number; isWhole: boolean }>()
const hear = ({ id, text, updatedMs }: CloudConversation) => {
  const before = known.get(id)
  // A text read before the chat changed is kept, but the newer time stays and the chat still
  // counts as missing its text.
  const isOld = updatedMs < (before?.updatedMs ?? 0)
  if (text) known.set(id, { text, updatedMs: isOld ? before!.updatedMs : updatedMs, isWhole: !isOld })
  else if (!before || before.updatedMs < updatedMs) known.set(id, { text: '', ...before, updatedMs, isWhole: false })
  return id
}
const row = (number: number, updatedMs = number): JsonRecord => ({
  externalId: `c${number}`,
  updatedMs,
  lastEventSeq: 1,
  projectId: 'p',
})
/**
 * Chats 130 down to 81. The list has to reach `CONVERSATION_LIST.limit`, or the older ones are
 * never asked for.
 */
const newest = Array.from({ length: 50 }, (_, index) => row(130 - index))
const all = Array.from({ length: 130 }, (_, index) => row(130 - index))
const textOf = (id: string) => known.get(id)?.text

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  known.clear()
  // Without a desktop bridge takeList returns at once and nothing is told.
  hostGlobals.__vxIdeBridge = {
    platform: 'desktop',
    invokeIde: async (_, said) => {
      const { conversations } = said as { conversations: CloudConversation[] }
      const ids = conversations.map(hear)
      return { ok: true, withoutText: ids.filter((id) => !known.get(id)?.isWhole) }
    },
  }
})

afterEach(() => void vi.useRealTimers())

test('the host learns of all chats, and what was said in them, also what comes meanwhile', async () => {
  const read = vi.fn(async (conversationId: string) => {
    // Chat 7 changes during its own first read, which puts it back at the end of those still to be
    // read.
    if (conversationId === 'c7' && read.mock.calls.length < 130)
      chats.takeList('ada', [row(7, 500), ...newest.slice(1)])
    const messages = [
      { id: '1', role: 'user', text: `Said in ${conversationId}`, activity: [], errorText: '' },
    ] as const
    const snapshot = { conversationId, lastEventSeq: 1, updatedMs: 1, remoteStreaming: false }
    return { ...snapshot, messages: messages.map((message) => ({ ...message, createdMs: 1 })) }
  })
  const chats = new SearchableChats({ listAll: async () => all, read })
  const found: unknown[] = []
  textsTold().start(() => found.push(textOf('c1')))
  chats.takeList('ada', newest)
  expect((await whenAllTold()).get('c1')?.projectId).toBe('p')
  // Names are told at once, while reading waits for the timer.
  expect([known.size, read.mock.calls.length]).toEqual([130, 0])
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(textOf('c1')).toBe('Said in c1'))
  await vi.waitFor(() => expect(known.get('c7')).toMatchObject({ updatedMs: 500, isWhole: true }))
  // One read for each of the 130 chats, and a second one for chat 7.
  expect(read).toHaveBeenCalledTimes(131)
  // What searches then finds the newest soon, and the oldest in the end.
  await vi.waitFor(() => expect([found[0], found.at(-1)]).toEqual(['', 'Said in c1']))
})

test('without the cloud reading stops, and goes on with its next list', async () => {
  let isAway = true
  const read = vi.fn(async (conversationId: string) =>
    isAway ? null : { conversationId, lastEventSeq: 1, updatedMs: 1, remoteStreaming: false, messages: [] },
  )
  const chats = new SearchableChats({ listAll: async () => (isAway ? null : all), read })
  chats.takeList('ada', newest)
  await whenAllTold()
  await vi.advanceTimersByTimeAsync(5000)
  // Three failures in a row end the round.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(3))
  isAway = false
  chats.takeList('ada', newest)
  await whenAllTold()
  expect(known.size).toBe(130)
  await vi.advanceTimersByTimeAsync(5000)
  // The 3 failed reads, the 47 newest still waiting and the 80 that the full list adds make 130.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(130))
})
