/*
 * Drives `ChatStates` with engine events and checks what it tells the windows and what it keeps
 * for the next start. The surroundings are plain variables that the helpers change: open requests,
 * active turns, the chat on screen and the kept endings. Each helper changes its variable before
 * it sends the event, because `ChatStates` asks the surroundings while it handles one. A second
 * instance over the same endings plays the next start of the program.
 */
import { expect, test } from 'vitest'
import type { BackgroundJobRecord, SubagentRecord, WorkStatus } from '#shared/contracts/agent-work.ts'
import type { ChatEnding } from '#shared/contracts/chat-state.ts'
import type { PendingPermission } from '#shared/contracts/questions.ts'
import { personLeaves } from '../../base/person.ts'
import type { EngineHostEvent, TurnEnding } from '../../host/ipc/host-event.ts'
import { ChatStates } from './chat-states.ts'

/**
 * Pass the same `endings` to two calls to play a restart: what the first keeps, the second can
 * recall.
 */
function watch(endings = new Map<string, ChatEnding>()) {
  const asked: PendingPermission[] = []
  const turns = new Set<string>()
  const told: object[] = []
  let shown = ''
  const chats = new ChatStates({
    openRequests: { list: () => ({ permissions: asked, questions: [] }) },
    isTurnActive: (id) => turns.has(id),
    isLookedAt: (id) => id === shown,
    push: (states) => told.push(states),
    kept: {
      // A copy, as from a real read: endings kept or dropped afterwards don't alter the list that
      // `recall` goes through.
      endings: async () => new Map(endings),
      keepEnding: async (id, ending) => void (ending ? endings.set(id, ending) : endings.delete(id)),
    },
  })
  // The turn has to be active first, since `answer_started` marks a chat as working only if
  // `isTurnActive` says so.
  const begin = (conversationId: string) => {
    turns.add(conversationId)
    chats.follow({ kind: 'answer_started', again: false, conversationId })
  }
  // Were the turn still active, `follow` would take this for a prompt that couldn't begin, and
  // would note no ending.
  const end = (conversationId: string, ending: TurnEnding = 'finished') => {
    turns.delete(conversationId)
    chats.follow({ kind: 'ended', ending, text: '', conversationId })
  }
  // The request is listed first because the event itself only leads to a refresh, which reads the
  // list.
  const ask = (conversationId: string) => {
    const request = { id: 'p', sessionId: 's', conversationId, action: 'shell', resources: [], message: '' }
    asked.push(request)
    chats.follow({ kind: 'permission_asked', ...request })
  }
  const answer = () => {
    asked.length = 0
    chats.follow({ kind: 'permission_replied', id: 'p', sessionId: 's', reply: 'once' })
  }
  // The cast is enough, as only the id and status of a subagent are read. Its chat is named by the
  // event; that of a job, by the job.
  const subagent = (conversationId: string, status: WorkStatus): EngineHostEvent => ({
    kind: 'subagent_update',
    subagent: { id: 'sub', status } as SubagentRecord,
    conversationId,
  })
  const command = (conversationId: string, status: WorkStatus): EngineHostEvent => ({
    kind: 'job_update',
    job: { id: 'job', status, conversationId } as BackgroundJobRecord,
  })
  // A turn that ends in the chat shown counts as seen, so `shown` matters beyond this call, too.
  const show = (conversationId: string) => {
    shown = conversationId
    chats.lookAt(conversationId)
  }
  return { answer, ask, begin, chats, command, end, show, subagent, told }
}

test('each chat says what it needs most: an answer, time, another try, a look', () => {
  const { answer, ask, begin, chats, command, end, show, subagent, told } = watch()
  begin('a')
  ask('a')
  expect(chats.current).toEqual({ a: 'waiting' })
  answer()
  expect(chats.current).toEqual({ a: 'working' })
  chats.follow(subagent('a', 'running'))
  end('a')
  // The turn has ended unseen, but the subagent still runs, and that outweighs the ending.
  expect([chats.current, chats.work]).toEqual([{ a: 'working' }, 'agent'])
  chats.follow(command('a', 'running'))
  chats.follow(subagent('a', 'failed')) // and waits for its limit
  // With no agent left, the ending comes before the running job. Once it has been seen, the job
  // alone makes the chat `working`.
  expect([chats.current, chats.work]).toEqual([{ a: 'finished' }, 'command'])
  show('a')
  expect(chats.current).toEqual({ a: 'working' })
  const before = told.length
  chats.follow(command('a', 'running'))
  // The job was already known to run, so no state changes and nothing is pushed.
  expect(told).toHaveLength(before)
  chats.follow(command('a', 'stopped'))
  expect([chats.current, chats.work]).toEqual([{}, null])

  begin('b')
  end('b', 'error')
  // Looking clears only `finished`. A failure stays until the chat goes on.
  show('b')
  expect(chats.current).toEqual({ b: 'failed' })
  begin('b')
  end('b')
  expect(chats.current).toEqual({})
})

test('how a chat has ended is known after the next start, until somebody looks or it goes on', async () => {
  const endings = new Map<string, ChatEnding>()
  const before = watch(endings)
  before.chats.follow({ kind: 'ready', cutOff: ['cut'] })
  for (const id of ['opened', 'read', 'tried']) before.begin(id)
  before.end('opened')
  before.end('read')
  before.end('tried', 'error')
  before.begin('shut down')
  before.chats.cutOff()
  // Comes after `cutOff` and is ignored. Otherwise `interrupted` would wipe out the failure just
  // kept for the next start.
  before.end('shut down', 'interrupted')

  const { begin, chats, end, show } = watch(endings)
  // The chat isn't known yet, so this look clears nothing. `recall` asks once more who is looked
  // at, which is why `opened` is missing below.
  show('opened') // faster than the list is read
  await chats.recall()
  expect(chats.current).toEqual({
    cut: 'failed',
    read: 'finished',
    tried: 'failed',
    'shut down': 'failed',
  })
  begin('shut down')
  end('shut down', 'interrupted')
  show('read')
  begin('tried')
  end('tried', 'interrupted')
  chats.follow({ kind: 'reverted', conversationId: 'cut', files: false, skippedFiles: [], unclearFiles: [] })
  expect([chats.current, [...endings]]).toEqual([{}, []])
})

test('a chat that goes on before the last endings are read has its new one', async () => {
  const endings = new Map<string, ChatEnding>([['one', 'failed']])
  const { begin, chats, end, show } = watch(endings)
  show('one')
  begin('one')
  await chats.recall()
  // This instance never held the old `failed`, yet the kept one must go, so an ending of null is
  // passed on even when nothing changes here.
  end('one')
  expect([chats.current, [...endings]]).toEqual([{}, []])
})

test('whoever has waited longest comes first, and the next person hears of none', () => {
  const { ask, begin, chats, told } = watch()
  chats.follow({ kind: 'ready', cutOff: ['cut'] })
  ask('first')
  begin('second')
  ask('second')
  expect(Object.entries(chats.current)).toEqual([
    ['cut', 'failed'],
    ['first', 'waiting'],
    ['second', 'waiting'],
  ])
  begin('cut')
  // A chat that changes its state moves to the end, while the others keep their order.
  expect(Object.keys(chats.current)).toEqual(['first', 'second', 'cut'])
  personLeaves()
  expect(told.at(-1)).toEqual({ first: 'waiting', second: 'waiting' }) // until the open requests have gone, too
})
