/*
 * Checks how the app model changes when conversations are switched, listed or extended. A step
 * such as `showConversation` gives back an array with the next model first and the requests behind
 * it, so the tests look at `step[0]` for state and use `asked` for what is to be run. The cases
 * about steps start from `signedIn`, change only what matters to them, and may pass a returned
 * model on to the next step.
 */
import { expect, test } from 'vitest'
import type { SessionWakeup } from '#shared/contracts/agent-work.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { initAppModel } from './app-model.ts'
import type { AppStep } from './app-shape.ts'
import { collectChildSessionIds } from './child-sessions.ts'
import { mergeConversationSummaries, upsertConversationSummary } from './conversations.ts'
import { applySessionWakeups } from './session-wakeups.ts'
import { showConversation } from './show-conversation.ts'
import { toAppMessages } from './stored-messages.ts'

const page = { desktop: true, narrow: () => false }
const phone = { desktop: false, narrow: () => true }

/**
 * Leaves out the model and whatever has no `run`, falsy entries included. What remains is a pair
 * of the short name and its arguments.
 */
const asked = ([, ...requests]: AppStep) =>
  requests.flatMap((request) =>
    request && 'run' in request ? [[request.run.replace('vantrel/', ''), request.args]] : [],
  )

const stored = (id: string, text: string, role: 'user' | 'assistant' = 'assistant') => ({
  id,
  role,
  text,
  activity: [],
  errorText: '',
  createdMs: 5,
})

const signedIn = {
  ...initAppModel(page),
  authState: 'signed_in' as const,
  authAccountId: 'acc',
  conversationId: 'a',
  messages: toAppMessages([stored('m1', 'Hello')]),
}

test('an idle conversation is loaded again, a running one waits in the background', () => {
  const toB = showConversation(signedIn, { id: 'b' }, phone)
  expect(toB[0]).toMatchObject({ conversationId: 'b', messages: [], loadingConversationId: 'b', backgroundThreads: {} })
  // The phone layout closes the sidebar once a conversation is chosen.
  expect(toB[0].sidebarOpen).toBe(false)
  // Only the first two requests are compared, in their order; others may follow.
  expect(asked(toB).slice(0, 2)).toEqual([
    ['SetAppConversation', { conversationId: 'b' }],
    ['LoadAppConversation', { accountId: 'acc', conversationId: 'b', gen: 1 }],
  ])

  const running = { ...signedIn, streaming: true, activeTurnId: 't1', rightPaneMode: 'jobs' as const }
  const [away] = showConversation(running, { id: '', projectId: 'p' }, page)
  expect(away).toMatchObject({ conversationId: '', streaming: false, newChatProjectId: 'p', rightPaneMode: 'closed' })
  const back = showConversation(away, { id: 'a' }, page)
  expect(back[0]).toMatchObject({
    streaming: true,
    activeTurnId: 't1',
    messages: signedIn.messages,
    newChatProjectId: null,
  })
  // The kept thread leaves the background when it is shown, and nothing is loaded over the turn
  // that still streams.
  expect(back[0].backgroundThreads).toEqual({})
  expect(asked(back).map(([name]) => name)).not.toContain('LoadAppConversation')
})

test('without an account, conversations come from this machine', () => {
  const local = { ...signedIn, authState: 'local_only' as const, authAccountId: '' }
  const away = showConversation(local, { id: 'b' }, page)
  expect(asked(away)).toContainEqual(['LoadAppConversation', { accountId: '', conversationId: 'b', gen: 1 }])
  // `toBe` asks for the very same array, so `a` must come back from memory and not as a copy.
  expect(showConversation(away[0], { id: 'a' }, page)[0].messages).toBe(signedIn.messages)
})

test('the sidebar keeps one entry for each conversation, newest first', () => {
  const summary = (id: string, updatedMs: number, title = id): ConversationSummary => ({
    id,
    title,
    workspace: '',
    sourceDevice: '',
    updatedMs,
  })
  const shown = [summary('a', 5), summary('b', 3)]
  expect(upsertConversationSummary(shown, summary('b', 9)).map(({ id }) => id)).toEqual(['b', 'a'])
  // An equal `updatedMs` isn't newer, so the other title is ignored and the list itself comes
  // back.
  expect(mergeConversationSummaries(shown, [summary('a', 5, 'renamed')])).toBe(shown)
  // `b` goes from 3 to 6 and `c` comes in with 4, which sorts as 6, 5, 4.
  const merged = mergeConversationSummaries(shown, [summary('c', 4), summary('b', 6, 'renamed')])
  expect(merged.map(({ title }) => title)).toEqual(['renamed', 'a', 'c'])
})

test('sessions of subagents are found in what was said', () => {
  const [message] = toAppMessages([stored('m', 'See ses_abc and (ses_0123abcdEF-9).')])
  const activity = [
    { id: '1', kind: 'subagent', subagentId: ' ses_x ', output: 'ses_0123abcdEF-9 ses_12345678' },
  ] as const
  // `ses_abc` in the text is not taken, while the equally short `ses_x` is, because it stands in
  // `subagentId`; its blanks are cut off. The id that is in both the text and the output is listed
  // once.
  expect(collectChildSessionIds([{ ...message!, activity }])).toEqual(['ses_x', 'ses_0123abcdEF-9', 'ses_12345678'])
})

test('turns that the agent began by itself join the transcript once', () => {
  const wakeup = (id: string, text: string, more: Partial<SessionWakeup> = {}): SessionWakeup => ({
    id,
    text,
    activity: [],
    errorText: '',
    ending: '',
    createdMs: 50,
    durationMs: null,
    ...more,
  })
  const model = { ...signedIn, pendingWakeups: { conversationId: 'a', wakeups: [] } }
  const step = applySessionWakeups(
    model,
    'a',
    [wakeup('w1', 'Hello\n'), wakeup('w2', ' ', { ending: 'acknowledged' }), wakeup('w3', 'Done'), wakeup('w3', 'x')],
    99,
  )
  // `w1` repeats what `m1` says but for the line break, `w2` is blank, and the second `w3` has an
  // id that was already taken. One turn is left to show and to save, and its empty ending is saved
  // as `finished`.
  expect(step[0].messages.map(({ id }) => id)).toEqual(['m1', 'msg-wakeup-w3'])
  expect(step[0].pendingWakeups).toBeNull()
  expect(asked(step)).toMatchObject([['SaveAppAssistantTurn', { turnId: 'oc-wakeup-w3', ending: 'finished' }]])
})
