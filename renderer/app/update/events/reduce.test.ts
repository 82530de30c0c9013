/*
 * Plays sequences of worker events and user messages through the app's update and checks the model
 * and the requests that come out. The small builders make events for conversation 'c', and atWork
 * gives the usual start: the prompt 'Hi' with an empty reply that streams since 1000. play hands
 * each event to tell, carries the model on and gathers what was asked for. Models are values, so a
 * test can play several endings from the same one, and many do.
 */
import { expect, test } from 'vitest'
import { same } from '#platform/page/same.ts'
import type { ContextChip } from '#shared/contracts/composer-payload.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppModel } from '../../model/app-model.ts'
import { conversationDisplayTitle } from '../../model/conversations.ts'
import { AppMsg } from '../../model/messages.ts'
import type { AppMessage } from '../../model/transcript.ts'
import { changedFiles } from '../../subscriptions/changed-files.ts'
import { atStart, local, message, namesOf, signedIn, type Told, tell } from '../tell.fixture.ts'

/**
 * A bare event takes the next second. This pair is for tests in which the milliseconds between
 * events matter.
 */
type Timed = readonly [at: number, event: AgentWorkerEvent]

/** Applies events one after the other, each a second after the one before or at the time that is given. */
function play(model: AppModel, ...events: readonly (AgentWorkerEvent | Timed)[]) {
  // The clock starts where atWork's reply does, so the first bare event falls at 2000 and the
  // second at 3000. A time that is given moves the clock for the events after it as well.
  let at = 1000
  let next = model
  const asked: Told['asked'][number][] = []
  for (const told of events) {
    // Events are objects with a kind, while a pair is an array and has none, which is enough to
    // tell them apart.
    const [time, event]: Timed = 'kind' in told ? [at + 1000, told] : told
    at = time
    const step = tell(next, AppMsg.WorkerEvent({ event, at }))
    next = step.model
    // Credits requests are left out here, so tests that compare the whole list of names needn't
    // count them.
    asked.push(...step.asked.filter(([name]) => name !== 'FetchAppCredits'))
  }
  // Gives the arguments of each request with that name in the order of asking, and an empty list
  // if there was none. Comparing with a list therefore also checks how often it was asked.
  const argsOf = (wanted: string) => asked.filter(([name]) => name === wanted).map(([, args]) => args)
  // The returned model is the last one, whereas namesOf is given the one that play started with.
  return { model: next, names: namesOf({ model, asked }), argsOf }
}

/**
 * Leaving out the conversation means 'c'. An event that names no conversation at all has to be
 * written out as an object, as some tests below do.
 */
const reply = (text: string, conversationId = 'c'): AgentWorkerEvent => ({ kind: 'reply', text, conversationId })
const thought = (text: string): AgentWorkerEvent => ({ kind: 'thought', text, conversationId: 'c' })
/**
 * Each call bears ticket 1, so where a test asks for two commands, the ticket can't tell them
 * apart.
 */
const ask = (command: string): AgentWorkerEvent => ({ kind: 'ask', command, ticket: 1, conversationId: 'c' })
/**
 * The end of a command carries no ticket, just the command's text.
 */
const command = (name: string, exit = 0): AgentWorkerEvent => ({
  kind: 'command',
  command: name,
  exit,
  timed_out: false,
  output: '',
  conversationId: 'c',
})
const ended = (ending: string, text = '', conversationId = 'c'): AgentWorkerEvent => ({
  kind: 'ended',
  ending,
  text,
  conversationId,
})

/** The person has sent a prompt, and the host has taken it. */
const atWork = (model: AppModel): AppModel => ({
  ...model,
  conversationId: 'c',
  activeTurnId: 'turn',
  streaming: true,
  nextSeq: 2,
  messages: [
    message('msg-1', 'user', 'Hi'),
    message('msg-2', 'assistant', '', { startedAtMs: 1000, streaming: true, statusPhase: 'Sending' }),
  ],
  conversations: [
    {
      id: 'c',
      title: 'Hi',
      workspace: '/p',
      sourceDevice: '',
      updatedMs: 1,
      accountId: model.authAccountId || undefined,
    },
  ],
})
/**
 * Needs a model with at least one message, since the assertion hides an undefined from the
 * compiler without preventing it.
 */
const lastOf = ({ messages }: AppModel): AppMessage => messages.at(-1)!
/**
 * Thoughts and words have text. A command row has none and is shown by its command.
 */
const rowsOf = (model: AppModel) => lastOf(model).activity.map(({ kind, text, command }) => [kind, text ?? command])

// The eight events fall at 2000 to 9000. The reply began at 1000, which gives a duration of 8000,
// and the first thought at 2000 gives a ttftMs of 1000.
test('a reply grows from thoughts, words and deeds, and is kept', () => {
  const { model, argsOf, names } = play(
    atWork(signedIn),
    thought('Let me '),
    thought('look.'),
    reply('I look. '),
    ask('ls'),
    command('ls'),
    reply('There '),
    reply('it is.'),
    ended('finished'),
  )
  // Neighbouring thoughts join into one row. Words that are followed by a command move up into the
  // activity, trimmed, so that just the words after the last deed remain as the reply's text.
  expect(rowsOf(model)).toEqual([
    ['thought', 'Let me look.'],
    ['said', 'I look.'],
    ['command', 'ls'],
  ])
  expect(lastOf(model)).toMatchObject({
    text: 'There it is.',
    streaming: false,
    fadeActive: true,
    durationMs: 8000,
    stats: { model: signedIn.selectedModel, ttftMs: 1000, decodeMs: 8000 },
  })
  // atWork starts with the phase 'Sending', which has to be gone as soon as the agent does
  // something.
  expect(lastOf(model)).not.toHaveProperty('statusPhase')
  // Also for who says nothing.
  expect(lastOf(play(atWork(signedIn), ask('ls'), command('ls')).model)).not.toHaveProperty('statusPhase')
  // An end marked isByProgram leaves the reply without stats, although its text came in like any
  // other.
  const byProgram = { kind: 'ended', ending: 'finished', text: '', conversationId: 'c', isByProgram: true } as const
  expect(lastOf(play(atWork(signedIn), reply('It is off.'), byProgram).model)).not.toHaveProperty('stats')
  // The time in the list is that of the end, the eighth event at 9000.
  expect(model).toMatchObject({ streaming: false, activeTurnId: '', conversations: [{ updatedMs: 9000 }] })
  expect(argsOf('SaveAppAssistantTurn')).toMatchObject([
    { turnId: 'turn', text: 'There it is.', ending: 'finished', startedByHost: false },
  ])
  expect(names.filter((name) => name === 'StreamDelta')).toHaveLength(6)
})

// The name comes with the first status. The second status has no servedName and must not wipe the
// one that is known, and being stopped must not either.
test('an answer that was stopped bears the name of the model that gave it', () => {
  const sending = { kind: 'turn_status', phase: 'Sending', servedName: 'llama3.2:3b', conversationId: 'c' } as const
  const silent = { kind: 'turn_status', phase: 'Nothing heard for 2 minutes', conversationId: 'c' } as const
  const { model } = play(atWork(local), sending, reply('One, '), silent, reply('two'), ended('interrupted'))
  expect(lastOf(model)).toMatchObject({ stopped: true, stats: { servedName: 'llama3.2:3b' } })
})

// A second answer_started without again turns 'Done. ' into a row of its own. The one with again
// drops what came after that: the thought 'Really?' and the half sentence 'Let me che'.
test('of an attempt that failed nothing stays, unless it was the last to say something', () => {
  const asked = (again = false): AgentWorkerEvent => ({ kind: 'answer_started', again, conversationId: 'c' })
  const begun = [asked(), reply('Done. '), asked(), thought('Really?'), reply('Let me che'), asked(true)]
  const { model } = play(atWork(signedIn), ...begun)
  expect(rowsOf(model)).toEqual([['said', 'Done.']])
  expect(lastOf(model)).toMatchObject({ text: '', rawText: '' })
  // An error right after the new attempt began brings the dropped words back, since nothing later
  // was said to take their place.
  expect(lastOf(play(model, ended('error')).model).text).toBe('Let me che')

  // Starts from the same model as the error above. Here the new attempt has words of its own, so
  // the earlier half sentence stays away.
  const whole = play(model, thought('Sure?'), reply('It is.'), ended('finished')).model
  expect(rowsOf(whole)).toEqual([
    ['said', 'Done.'],
    ['thought', 'Sure?'],
  ])
  expect(lastOf(whole).text).toBe('It is.')
  // answerStart is of use while attempts may still be dropped, and must not stay on a finished
  // reply.
  expect(lastOf(whole)).not.toHaveProperty('answerStart')
})

// Each case has the pieces of the second attempt, then what is streamed over both. 'Let me' lies
// within 'Let me che' and sends nothing, and ' check' completes 'Let me check', of which just 'ck'
// is new. In the second case 'Let ' still fits, but 'Let us see.' doesn't, so the whole new answer
// follows after a blank line.
test.each([
  [
    ['Let me', ' check', ' it.'],
    ['Let me che', 'ck', ' it.'],
  ],
  [
    ['Let ', 'us see.', ' Well.'],
    ['Let me che', '\n\nLet us see.', ' Well.'],
  ],
])('on other devices an answer that begins anew goes on: %j', (again, heard) => {
  // Names no conversation and so applies to the shown one.
  const asked = (isAgain: boolean): AgentWorkerEvent => ({ kind: 'answer_started', again: isAgain })
  const { argsOf } = play(
    atWork(signedIn),
    asked(false),
    reply('Let me che'),
    asked(true),
    ...again.map((t) => reply(t)),
  )
  // The lengths must agree as well, so a piece that repeats known text and sends something would
  // fail the case.
  expect(argsOf('StreamDelta')).toMatchObject(heard.map((text) => ({ text })))
})

// 'One' shows at 2000. The piece at 2010 comes too soon and sets a timer of 38 ms, due at 2048.
// The piece at 2020 is held under that same timer, which is why one request is expected and not
// two.
test('text shows once a frame, and what is held back has a timer', () => {
  const { model, argsOf } = play(atWork(local), [2000, reply('One')], [2010, reply(' two')], [2020, reply(' three')])
  expect(lastOf(model)).toMatchObject({ text: 'One', rawText: 'One two three' })
  expect(argsOf('ScheduleAppStreamFlush')).toEqual([{ gen: 1, delayMs: 38, wakeAt: 2048 }])

  // A line that so far has nothing but a list marker is held back, so 'List:' and its line break
  // show without the '- '. The wait is longer here, 120 ms.
  const marker = play(atWork(local), [2000, reply('List:\n- ')])
  expect(lastOf(marker.model).text).toBe('List:\n')
  expect(marker.argsOf('ScheduleAppStreamFlush')).toMatchObject([{ delayMs: 120 }])
})

// Each output event brings the latest lines as a whole and replaces the ones before. After '1\n2'
// and '2\n3' the row has '2\n3', not both joined.
test('a running command shows the last lines that it has printed', () => {
  const printed = (name: string, output: string): AgentWorkerEvent => ({
    kind: 'command_output',
    command: name,
    ticket: 1,
    output,
    conversationId: 'c',
  })
  // Both calls run under the same ticket, so the output has to find its row by the command. The
  // end of 'b' must leave 'a' running.
  const { model } = play(atWork(local), ask('a'), ask('b'), printed('a', '1\n2'), printed('a', '2\n3'), command('b'))
  expect(lastOf(model).activity.map(({ output, running }) => [output, running])).toEqual([
    ['2\n3', true],
    ['', false],
  ])
  // With no turn streaming, output begins no reply, and the two messages of atWork stay two.
  expect(play({ ...atWork(local), streaming: false }, printed('a', '1')).model.messages).toHaveLength(2)
})

/**
 * A revert that left no file behind. Tests below use it as it is or spread it and change single
 * fields.
 */
const undone = { kind: 'reverted', files: true, skippedFiles: [], unclearFiles: [], conversationId: 'c' } as const

test('a conversation whose end was taken back is loaded again, and files that stay changed are named', () => {
  const messages = ['Hi', 'Hello', 'More', 'Done'].map((text, index) =>
    message(text, index % 2 ? 'assistant' : 'user', text),
  )
  const idle = { ...atWork(local), streaming: false, activeTurnId: '', messages }
  // Five files, of which the notice names three and counts the other two. Paths are cut to their
  // last two parts, with backslashes turned into slashes, and a bare name stays whole.
  const skippedFiles = ['/p/a.ts', 'C:\\q\\a.ts', 'c', 'd', 'e']
  const reverted = { kind: 'reverted', files: true, skippedFiles, unclearFiles: [], conversationId: 'c' } as const
  const { argsOf, model } = play(idle, reverted)
  expect(model.toastNotice).toBe('Not undone: p/a.ts, q/a.ts, c and 2 more')
  expect(play(idle, { ...reverted, putBack: true }).model.toastNotice).toBe(
    'Not put back: p/a.ts, q/a.ts, c and 2 more',
  )
  // The number is read from the request and put into the result below, so that the result is taken
  // for the answer to this load.
  const [{ gen }] = argsOf('LoadAppConversation') as [{ gen: number }]
  const result = { accountId: '', conversationId: 'c', gen, ok: true, messages: messages.slice(0, 2) }
  // The four messages shrink to the two that the reloaded transcript still has.
  expect(tell(model, AppMsg.ConversationLoaded({ result })).model.messages).toHaveLength(2)
})

// Builds one undo that left '/p/a.ts' and the command 'git push' behind, then plays different
// further reverts from that same model.
test('what an undo has left is known as long as that is true', () => {
  const [prompt, reply] = [message('1', 'user', 'Hi'), message('2', 'assistant', 'Done')]
  const idle = { ...atWork(local), streaming: false, messages: [prompt, reply] }
  const told = { ...undone, keepsWords: true, skippedFiles: ['/p/a.ts'], unclearFiles: ['/p/c.ts'] }
  const settled = { conversationId: 'c', prompt, keepsWords: true, error: null, commands: ['git push'] }
  const first = tell(play(idle, told).model, AppMsg.SettledUndoTurn({ ...settled, unclearFiles: ['/p/c.ts'] })).model
  const leftAfter = (model: AppModel, event: object) => play(model, { ...told, ...event }).model.leftByUndo
  const commands = ['git push']
  // A revert that reports another file replaces the list of files. The prompt is still the same,
  // so the command stays.
  expect(leftAfter(first, { skippedFiles: ['/p/b.ts'] })).toMatchObject({ files: ['/p/b.ts'], commands })
  const secondPress = { skippedFiles: [], unclearFiles: [] }
  // A second press that skips nothing doesn't mean that the first file was undone, so '/p/a.ts'
  // stays named.
  expect(leftAfter(first, secondPress)).toMatchObject({ files: ['/p/a.ts'], commands })
  // toBe asks for the very same object: a revert elsewhere must not even rebuild this one.
  expect(leftAfter(first, { conversationId: 'other' })).toBe(first.leftByUndo)
  // Once a further prompt stands in the transcript, the commands of the earlier undo no longer
  // belong to what is undone now.
  const wentOn = { ...first, messages: [...first.messages, message('3', 'user', 'More')] }
  expect(leftAfter(wentOn, { skippedFiles: ['/p/b.ts'] })).toMatchObject({ files: ['/p/b.ts'], commands: [] })
})

test('the list of changed files is read anew after a revert, also when as many messages are shown as before', () => {
  const messages = [message('1', 'user', 'Hi')]
  const shown = { ...local, conversationId: 'c', cwd: '/p', chatInfoOpen: true, messages }
  const { model } = play(shown, undone)
  // changedFiles may give a falsy value instead of a subscription, and the args are then
  // undefined.
  const read = (of: AppModel) => (changedFiles(of) || undefined)?.args
  expect(read(shown)).toMatchObject({ cwd: '/p' })
  // The number of messages is the same before and after, so the arguments must differ through
  // something else, or the list wouldn't be read again.
  expect(read(model)).not.toEqual(read(shown))

  // The second call still runs.
  const steps = [ask('a'), ask('b'), command('a'), command('b')]
  // Each round plays the first one, two, three or four steps from the start, so the arguments
  // after each step can be compared with those after the step before.
  const reads = steps.map((_, index) => {
    const { model } = play({ ...atWork(local), cwd: '/p', chatInfoOpen: true }, ...steps.slice(0, index + 1))
    return read(model)
  })
  // Asking for 'b' changes no files and keeps the arguments. The end of 'a' and the end of 'b'
  // each give new ones, although 'b' still runs at the first of them.
  expect(reads.map((each, index) => index > 0 && same(each, reads[index - 1]))).toEqual([false, true, false, false])
})

// The name given to the conversation counts as taken from the prompt when both are the same text.
test('a conversation whose only prompt was taken back is named by the next one, and shown by its old name until then', () => {
  const namesAfter = (title: string, ...prompts: string[]) => {
    const conversations = [{ id: 'c', title, workspace: '', sourceDevice: '', updatedMs: 1 }]
    const messages = prompts.map((text) => message(text, 'user', text))
    const { model } = play({ ...local, conversationId: 'c', conversations, messages }, undone)
    // Read after the revert, so that the loaded result bears the number of the newest load.
    const gen = model.conversationLoadGen
    const result = { accountId: '', conversationId: 'c', gen, ok: true, messages: messages.slice(1), canPutBack: true }
    const loaded = tell(model, AppMsg.ConversationLoaded({ result })).model
    const next = tell(loaded, AppMsg.SubmittedRichComposer({ prompt: 'Next', attachments: [] })).model
    return [loaded, next].map((model) => conversationDisplayTitle(model.conversations[0]!))
  }
  // In the three cases the title is the only prompt's text and gives way to 'Next', differs from
  // the prompt and stays, or stays because 'More' is left in the transcript.
  expect(namesAfter('Hi', 'Hi')).toEqual(['Hi', 'Next'])
  expect(namesAfter('Mine', 'Hi')).toEqual(['Mine', 'Mine'])
  expect(namesAfter('Hi', 'Hi', 'More')).toEqual(['Hi', 'Hi'])
})

// 'a' ends its own call. 'c' matches no call by name and takes the row of 'b', the one still open.
// By then none is open, so 'd' gets a new row. Three rows come out, not four or five.
test('the end of a command finds its call', () => {
  const { model } = play(atWork(local), ask('a'), ask('b'), command('a', 1), command('c', 2), command('d', 3))
  expect(lastOf(model).activity.map(({ command, exit, running }) => [command, exit, running])).toEqual([
    ['a', 1, false],
    ['c', 2, false],
    ['d', 3, false],
  ])
})

// Ticket 7 ties both events together. The id changes from 'pending:x' to 'ses_1' in the same row,
// and the subagent list has the known session alone, with no entry left from the pending one.
test('a subagent keeps its row when its session becomes known', () => {
  const spawned = (id: string): AgentWorkerEvent => ({
    kind: 'subagent_spawned',
    ticket: 7,
    id,
    parentSessionId: 'ses_p',
    agent: 'general',
    description: 'Look',
    prompt: '',
    directory: '',
    status: 'running',
    conversationId: 'c',
  })
  const { model } = play(atWork(local), spawned('pending:x'), spawned('ses_1'))
  expect(lastOf(model).activity).toMatchObject([{ kind: 'subagent', subagentId: 'ses_1', running: true }])
  expect(model.subagents).toMatchObject([{ id: 'ses_1', currentAction: 'Working' }])
})

// The columns are the ending, the words said before, the reason given and what the reply must
// have. An error shows its reason, trimmed, beside the words. A stopped turn shows its reason just
// when nothing was said, as the words otherwise speak for themselves.
test.each([
  ['error', 'So far', ' No credits. ', { errorText: 'No credits.', text: 'So far' }],
  ['interrupted', 'So far', 'Stopped.', { errorText: '', stopped: true }],
  ['interrupted', '', 'Stopped.', { errorText: 'Stopped.', stopped: true }],
])('a turn that ends with %s after "%s" says why where that is needed', (ending, said, reason, last) => {
  const { model } = play(atWork(local), reply(said), ended(ending, reason))
  expect(lastOf(model)).toMatchObject(last)
})

// The started turn and its thought put a reply in the transcript, and the ending 'acknowledged'
// takes it out again. The messages must equal those from before, and nothing is saved.
test('of a turn in which the agent only took note nothing stays', () => {
  const started: AgentWorkerEvent = { kind: 'turn_started', sessionId: 's', autonomous: true, conversationId: 'c' }
  const idle = { ...atWork(signedIn), streaming: false, activeTurnId: '', messages: [message('m', 'user', 'Hi')] }
  const { model, names } = play(idle, started, thought('Nothing new.'), ended('acknowledged'))
  expect(model.messages).toEqual(idle.messages)
  expect(names).not.toContain('SaveAppAssistantTurn')

  // The same start with words and an ordinary ending is saved, under an id made here and marked as
  // the host's.
  const told = play(idle, started, reply('Done.'), ended('finished'))
  expect(told.argsOf('SaveAppAssistantTurn')).toMatchObject([{ turnId: 'host-id-1', startedByHost: true }])
  // No text of such a turn is streamed, but its end is.
  expect(told.argsOf('StreamDelta')).toEqual([{ conversationId: 'c', kind: 'end' }])
})

// The queue has an entry for another conversation in front. It must be passed over and kept, while
// the second entry is sent.
test('a queued follow-up is sent when its turn has ended well', () => {
  const queued = { id: 'q', conversationId: 'c', text: 'And then?', createdAtMs: 1 }
  const waiting = { ...atWork(signedIn), queuedFollowUps: [{ ...queued, id: 'o', conversationId: 'other' }, queued] }
  const { model, names } = play(waiting, reply('Yes.'), ended('finished'))
  expect(model.messages.map(({ text }) => text)).toEqual(['Hi', 'Yes.', 'And then?', ''])
  expect(model).toMatchObject({ streaming: true, submitting: true, queuedFollowUps: [{ id: 'o' }] })
  // The finished answer is saved before the follow-up is submitted, so that the account gets the
  // messages in their order.
  expect(names.slice(-4)).toEqual(['SaveAppAssistantTurn', 'SubmitAppPrompt', 'SaveAppUserMessage', 'FollowThread'])
  // After an error nothing is sent, and both entries wait on.
  expect(play(waiting, ended('error')).model.queuedFollowUps).toHaveLength(2)
})

test('a queued prompt goes to the model that was chosen when it was written, in front and in the background', () => {
  const queue = (model: AppModel, chips: readonly ContextChip[] = []) =>
    tell(model, AppMsg.SubmittedRichComposer({ prompt: 'Then this', attachments: [], chips, action: 'queue' })).model
  const home = { ...atWork(signedIn), selectedModel: 'own/home' }
  const chip = { id: 'm', kind: 'model', refId: 'b/x', label: 'X' } as const
  // Switches the picker to 'paid' after the prompt was queued, then ends the turn. Gives the model
  // sent, the model on the new reply and the picker's choice, which must stay 'paid'.
  const answeredBy = (model: AppModel) => {
    const { argsOf, model: next } = play({ ...model, selectedModel: 'paid' }, ended('finished'))
    const [sent] = argsOf('SubmitAppPrompt') as { model?: string }[]
    // When the conversation was left, its messages are in the background thread, otherwise in the
    // model itself.
    const { messages } = next.backgroundThreads.c ?? next
    return [sent?.model, messages.at(-1)?.model, next.selectedModel]
  }
  const elsewhere = tell(queue(home), AppMsg.StartedNewConversation()).model
  expect([queue(home), elsewhere].map(answeredBy)).toEqual(Array(2).fill(['own/home', 'own/home', 'paid']))
  // A model chip on the prompt goes before the model that was selected when it was queued.
  expect(answeredBy(queue(home, [chip]))).toEqual(['b/x', 'b/x', 'paid'])
  const id = queue(home).queuedFollowUps[0]!.id
  // Here the selection hasn't changed since the prompt was written, and the request names no
  // model.
  const byHand = tell({ ...queue(home), streaming: false }, AppMsg.RequestedSendQueuedNow({ id }))
  expect(byHand.asked[0]).toMatchObject(['SubmitAppPrompt', { text: 'Then this', model: undefined }])
})

// An end without a turn id may be that of the turn before, so while a prompt is being submitted it
// changes nothing at all. An end that names 'turn', the active one, is this turn's own and stops
// it.
test('a prompt that the host has yet to take outlives the turn before it, but not its own', () => {
  const steering = { ...atWork(local), submitting: true }
  expect(play(steering, ended('finished')).model).toEqual(steering)
  const own: AgentWorkerEvent = { kind: 'ended', ending: 'interrupted', text: '', turnId: 'turn', conversationId: 'c' }
  expect(play(steering, own).model.streaming).toBe(false)
})

test('what an agent says before it has read a prompt belongs to the reply above', () => {
  const steered: AgentWorkerEvent = { kind: 'steered', conversationId: 'c' }
  const says = (model: AppModel, text: string) =>
    tell(model, AppMsg.SubmittedRichComposer({ prompt: text, attachments: [] })).model
  // 'Wait' is sent while 'I will' is still growing. Clearing submitting stands for the host having
  // taken it, though the agent hasn't read it yet.
  const waiting = { ...says(play(atWork(signedIn), reply('I will')).model, 'Wait'), submitting: false }
  // The piece before the steered event completes 'I will do it.', and the piece after it goes to
  // the reply below 'Wait'.
  const read = play(waiting, reply(' do it.'), steered, reply('I wait.'))
  expect(read.model.messages.map(({ text }) => text)).toEqual(['Hi', 'I will do it.', 'Wait', 'I wait.'])
  // The prompt is saved when the agent reads it, after the answer above it, which keeps the saved
  // order the same as the shown one.
  expect(read.names.filter((name) => name.startsWith('Save'))).toEqual(['SaveAppAssistantTurn', 'SaveAppUserMessage'])
  expect(read.argsOf('SaveAppAssistantTurn')).toMatchObject([{ turnId: 'turn', text: 'I will do it.' }])
  // The first turn's stream is closed before anything goes out under 'id-1'.
  expect(read.argsOf('StreamDelta')).toMatchObject([{ turnId: 'turn' }, { kind: 'end' }, { turnId: 'id-1' }])
  expect(read.model.activeTurnId).toBe('id-1')

  // A turn that ends before is followed by one for the prompt, unless the person has stopped it.
  const late = play(waiting, ended('finished')).model
  // The turn ended before 'Wait' was read, so the reply below it goes on streaming as the next
  // turn.
  expect(late).toMatchObject({ streaming: true, activeTurnId: 'id-1', messages: [{}, { streaming: false }, {}, {}] })
  // Two prompts wait now. Stopping cuts the running answer and both empty replies, and nothing
  // stays queued.
  const more = { ...says(waiting, 'And more'), submitting: false }
  const stopped = play(more, ended('interrupted'))
  expect(stopped.model).toMatchObject({ streaming: false, activeTurnId: '', queuedFollowUps: [] })
  expect(stopped.model.messages.map(({ text, stopped: isCut }) => [text, isCut])).toEqual([
    ['Hi', undefined],
    ['I will', true],
    ['Wait', undefined],
    ['', true],
    ['And more', undefined],
    ['', true],
  ])
  // It reads them with the next prompt. The account has them until then.
  expect(stopped.argsOf('SaveAppUserMessage')).toMatchObject([{ text: 'Wait' }, { text: 'And more' }])
  // One save for each of the three cut replies, the two empty ones included.
  expect(stopped.argsOf('SaveAppAssistantTurn')).toMatchObject(Array(3).fill({ ending: 'interrupted' }))
  // If that is on its way already, the agent goes on and answers them.
  expect(play(says(waiting, 'And more'), ended('interrupted')).model).toMatchObject({
    activeTurnId: 'id-1',
    streaming: true,
  })

  // It didn't reach the agent, which goes on as before.
  const refused = { kind: 'error', message: 'Full disk', conversationId: 'c' } as const
  // The error names the turn of 'Wait', so just its empty reply is taken out. The prompt itself
  // stays to be seen, and the earlier answer grows on.
  const lost = play(waiting, { ...refused, turnId: 'id-1' }, reply(' do it.')).model
  expect(lost.messages.map(({ text }) => text)).toEqual(['Hi', 'I will do it.', 'Wait'])
  expect(lost.attachmentError).toBe('Full disk')
  // What another window was refused leaves this one waiting.
  expect(play(waiting, refused).model.messages).toEqual(waiting.messages)

  // The agent may read what another window has said before that.
  const [theirs, ours] = ['other', 'id-1'].map((turnId) => ({ ...steered, turnId }) as AgentWorkerEvent)
  // The other window's prompt isn't shown here, but its answer is. That goes in above 'Wait',
  // since the agent read ours later.
  const both = play(waiting, theirs!, reply('To them.'), ours!, reply('To you.'), ended('finished'))
  expect(both.model.messages.map(({ text }) => text)).toEqual(['Hi', 'I will', 'To them.', 'Wait', 'To you.'])
  const saved = both.argsOf('SaveAppAssistantTurn')
  // 'I will' was cut off by the first steering and counts as interrupted. 'To them.' isn't among
  // the saves, being the other window's.
  expect(saved).toMatchObject([
    { text: 'I will', ending: 'interrupted' },
    { turnId: 'id-1', text: 'To you.' },
  ])

  // In another window the prompt isn't known, but the answer to it isn't that window's.
  const beside = play(atWork(signedIn), reply('I will.'), steered, reply('I wait.'), ended('finished'))
  // The second reply begins without a prompt above it and isn't saved from here.
  expect(beside.model.messages.map(({ text }) => text)).toEqual(['Hi', 'I will.', 'I wait.'])
  expect(beside.argsOf('SaveAppAssistantTurn')).toMatchObject([{ turnId: 'turn', text: 'I will.' }])
})

test('a turn of another window is shown but not saved', () => {
  const idle = { ...atWork(signedIn), streaming: false, activeTurnId: '', messages: [message('m', 'user', 'Hi')] }
  const inCloud = play(idle, command('old'), reply('Hello'), ended('finished'))
  expect(inCloud.model.messages.map(({ text }) => text)).toEqual(['Hi', 'Hello'])
  // Unless that is gone.
  expect(inCloud.names).toEqual(['ScheduleAppFadeSettle', 'SaveLeftTurn', 'TakeFollowUps'])

  // The chat was opened while it ran.
  const half = { ...idle, messages: [...idle.messages, message('r', 'assistant', 'Hel', { streaming: true })] }
  // No turn is streaming in the model, yet the last message is. The piece 'lo' must join 'Hel'
  // rather than begin a third message.
  expect(play(half, reply('lo'), ended('finished')).model.messages.map(({ text }) => text)).toEqual(['Hi', 'Hello'])

  // Its prompt is known to the host alone.
  const here = play({ ...idle, authState: 'local_only', authAccountId: '' }, reply('Hello'), ended('finished'))
  // The first load has number 1. It is asked for because this window may lack the prompt.
  expect(here.argsOf('LoadAppConversation')).toMatchObject([{ accountId: '', conversationId: 'c', gen: 1 }])
})

test('what is said in another window stands here at once, and is that window’s to save and to stop', () => {
  const said = (text: string, turnId: string, conversationId = 'c'): AgentWorkerEvent => ({
    kind: 'prompted',
    text,
    turnId,
    model: 'm',
    conversationId,
  })
  const textsOf = ({ messages }: AppModel) => messages.map(({ text }) => text)
  // The turn id is the active one, so this is the echo of the window's own prompt and adds no
  // second 'Hi'.
  expect(play(atWork(signedIn), said('Hi', 'turn')).model.messages).toHaveLength(2)

  const idle = { ...atWork(signedIn), streaming: false, activeTurnId: '', messages: [] }
  const steered: AgentWorkerEvent = { kind: 'steered', turnId: 'b', conversationId: 'c' }
  const asked = play(idle, said('Go', 'a'), reply('I go.'), said('Stop', 'b'))
  // 'Stop' arrives while 'I go.' is still growing, so it stands below with an empty reply that
  // waits to be read.
  expect(textsOf(asked.model)).toEqual(['Go', 'I go.', 'Stop', ''])
  const answered = play(asked.model, steered, reply('I stop.'), ended('finished'))
  expect(textsOf(answered.model)).toEqual(['Go', 'I go.', 'Stop', 'I stop.'])
  // Neither the prompts nor the answers are saved from here, because the turns belong to the other
  // window.
  expect(answered.names.filter((name) => name.startsWith('SaveApp'))).toEqual([])
  // When such a turn is stopped, the empty reply below 'Stop' goes away, unlike in the window that
  // sent it, where it stays and is marked as stopped.
  const stopped = play(asked.model, ended('interrupted')).model
  expect([textsOf(stopped), stopped.streaming]).toEqual([['Go', 'I go.', 'Stop'], false])

  // The chat was opened while it ran, and nothing was heard since.
  const half = { ...idle, messages: [message('r', 'assistant', 'I go', { streaming: true })] }
  const turned = play(half, said('Stop', 'b'), steered, reply('I stop.'), ended('finished'))
  expect(textsOf(turned.model)).toEqual(['I go', 'Stop', 'I stop.'])

  // The cloud was faster than the desktop, which had yet to start.
  const begun = message('r', 'assistant', '', { streaming: true })
  const told = { ...idle, messages: [message('u', 'user', 'Go'), begun] }
  // The prompt and its empty reply are there already, so the event must neither double 'Go' nor
  // begin another reply.
  expect(textsOf(play(told, said('Go', 'a'), reply('I go.'), ended('finished')).model)).toEqual(['Go', 'I go.'])

  // A prompt in a conversation that isn't shown puts it in the list, with the prompt as title and
  // the event's time, 5, as its date.
  const elsewhere = play({ ...local, conversationId: 'c' }, [5, said('Go', 'a', 'd')]).model
  expect(elsewhere).toMatchObject({ messages: [], conversations: [{ id: 'd', title: 'Go', updatedMs: 5 }] })
  const aCommand = { ...said('/infer help', 'b', 'e'), model: '' } as AgentWorkerEvent
  // A prompt with an empty model is a command and brings no conversation 'e' into the list.
  expect(play(elsewhere, aCommand).model.conversations).toHaveLength(1)
})

test('what was said while the page was loaded again is there at the latest when all is said', () => {
  const messages = [message('u', 'user', 'Hi'), message('a', 'assistant', 'Hel', { streaming: true })]
  const result = { accountId: '', conversationId: 'c', messages }
  const resumed = tell(local, AppMsg.ConvexHydrated({ result })).model
  const queuedFollowUps = [{ id: 'q', conversationId: 'c', text: 'And then?', createdAtMs: 1 }]
  const first = play({ ...resumed, queuedFollowUps }, reply(' there'), ended('finished'))
  // The queued follow-up starts at the first end, so the load waits. It would otherwise come in
  // the middle of the new turn.
  expect(first.argsOf('LoadAppConversation')).toEqual([])
  // submitting is cleared by hand, as if the host had taken the follow-up. Its end has nothing
  // queued behind it, and now the one load is asked for.
  const second = play({ ...first.model, submitting: false }, reply('Bye'), ended('finished'))
  expect(second.argsOf('LoadAppConversation')).toHaveLength(1)

  const said = ['Hi', 'Hello there', 'And then?', 'Bye']
  const loaded = said.map((text, index) => message(`m${index}`, index % 2 ? 'assistant' : 'user', text))
  const gen = second.model.conversationLoadGen
  const answer = { accountId: '', conversationId: 'c', gen, ok: true, messages: loaded }
  const whole = tell(second.model, AppMsg.ConversationLoaded({ result: answer })).model
  expect(whole.messages.map(({ text }) => text)).toEqual(said)
  // A reply still marked as partial would have the transcript loaded again at the next end.
  expect(whole.messages.some(({ isPartial }) => isPartial)).toBe(false)
})

test('while a transcript is loaded, what it will hold is not added to it', () => {
  const loading = { ...local, conversationId: 'c', loadingConversationId: 'c', conversationLoadGen: 4 }
  // The piece 'Hello' is dropped, since the transcript on its way will hold it. The end asks for a
  // new load, numbered 5 after 4, as the running one may have been read too early.
  const { model, argsOf } = play(loading, reply('Hello'), ended('finished'))
  expect(model.messages).toEqual([])
  expect(argsOf('LoadAppConversation')).toMatchObject([{ gen: 5 }])
})

test('the list tells of turns in other windows', () => {
  const summary = (id: string, updatedMs: number) => ({ id, updatedMs, title: id, workspace: '', sourceDevice: '' })
  const conversations = [summary('shown', 2), summary('c', 1)]
  const model = { ...local, conversationId: 'shown', conversations }
  const known = play(model, [9, reply('Yes.')], [9, ended('finished')])
  // The event at 9 moves 'c' from the second place to the first, ahead of the conversation dated
  // 2.
  expect(known.model.conversations).toEqual([summary('c', 9), summary('shown', 2)])
  expect(known.names).toEqual(['TakeFollowUps'])
  const unknown = { ...model, conversations: [] }
  // A conversation that isn't in the list can't be moved up, so the newest ones are fetched.
  expect(play(unknown, ended('finished')).names).toEqual(['ListNewestConversations', 'TakeFollowUps'])
  // It may just have been archived.
  expect(play(unknown, ended('interrupted')).names).toEqual([])
})

test('a conversation that was left goes on in the background', () => {
  const { conversationId, activeTurnId, submitting, streaming, cwd, lastSyncedSeq, messages } = atWork(signedIn)
  // Takes the fields of a running turn from atWork and puts them behind another conversation, 'd',
  // which has no turn of its own.
  const thread = { conversationId, activeTurnId, submitting, streaming, cwd, lastSyncedSeq, messages }
  const shown = { ...atWork(signedIn), conversationId: 'd', streaming: false, backgroundThreads: { c: thread } }
  // The second piece names no conversation and still has to reach 'c', whose thread is the one
  // that streams here.
  const { model, argsOf } = play(shown, reply('List:\n- '), { kind: 'reply', text: 'a' }, ended('finished'))
  expect(model.messages).toBe(shown.messages)
  expect(model.backgroundThreads.c).toMatchObject({ streaming: false, messages: [{}, { text: 'List:\n- a' }] })
  expect(argsOf('SaveAppAssistantTurn')).toMatchObject([{ conversationId: 'c', turnId: 'turn', text: 'List:\n- a' }])

  const queuedFollowUps = [{ id: 'q', conversationId: 'c', text: 'And then?', createdAtMs: 1 }]
  // The follow-up of 'c' runs behind as well. The half-written draft and the messages of 'd' must
  // not be touched by it.
  const followed = play({ ...shown, queuedFollowUps, draft: 'Half' }, reply('Yes.'), ended('finished'))
  expect(followed.model).toMatchObject({ conversationId: 'd', draft: 'Half', streaming: false, queuedFollowUps: [] })
  expect(followed.model.messages).toBe(shown.messages)
  expect(followed.model.backgroundThreads.c?.messages.map(({ text }) => text)).toEqual(['Hi', 'Yes.', 'And then?', ''])
  expect(followed.argsOf('SubmitAppPrompt')).toMatchObject([{ conversationId: 'c', text: 'And then?', isBehind: true }])

  // From now on another window works in it.
  expect(play(model, reply('More')).model.backgroundThreads).toEqual({})
})

test('signing out forgets the account, which falling back to this machine does not', () => {
  const auth = (state: 'signed_in' | 'signed_out' | 'local_only' | 'checking', accountId = ''): AgentWorkerEvent => ({
    kind: 'auth',
    state,
    accountId,
    email: '',
    label: '',
  })
  // Signing out empties the page even in the middle of a turn.
  const out = play(atWork(signedIn), auth('signed_out'))
  expect(out.model).toMatchObject({ authState: 'signed_out', messages: [], conversations: [], streaming: false })
  expect([out.model, play(out.model, auth('local_only')).model].map((model) => model.sessionHasEnded)).toEqual([
    true,
    false,
  ])
  // It had ended before the page was there.
  const late = play(atStart, { ...auth('signed_out'), hasEnded: true } as AgentWorkerEvent, auth('signed_out')).model
  expect([late.sessionHasEnded, play(atStart, auth('signed_out')).model.sessionHasEnded]).toEqual([true, false])
  expect(out.names).toContain('ForgetCloudAccess')

  expect(play(atWork(signedIn), auth('signed_in', 'acc')).names).not.toContain('FocusComposer')
  // Falling back to this machine keeps the conversation and its stream, and a later 'checking'
  // doesn't replace 'local_only'.
  const offline = play(atWork(signedIn), auth('local_only'), auth('checking'))
  expect(offline.model).toMatchObject({ authState: 'local_only', conversationId: 'c', streaming: true })
  // After such a fallback a real sign-out still clears everything, but for someone who works
  // locally anyway, as in the next check, it changes nothing.
  expect(play(offline.model, auth('signed_out')).model).toMatchObject({ messages: [], conversations: [] })
  expect(play(atWork(local), auth('signed_out')).model).toMatchObject({ authState: 'local_only', streaming: true })
  expect(play(offline.model, auth('signed_in', 'other')).model).toMatchObject({ messages: [], authAccountId: 'other' })
  expect(play(atStart, reply('x'), auth('signed_in', 'acc')).argsOf('HydrateAppConvex')).toMatchObject([
    { accountId: 'acc' },
  ])

  // The program was started without a network.
  const awaiting = play(atWork({ ...local, awaitedAccountId: 'acc' }), auth('local_only', 'acc'), reply('x'))
  expect(play(awaiting.model, ended('finished')).names).toContain('SaveAppAssistantTurn')
  expect(play(awaiting.model, auth('signed_in', 'acc')).model).toMatchObject({ messages: [{}, { text: 'x' }] })
  expect(play(awaiting.model, auth('signed_in', 'other')).model.messages).toEqual([])
  const left = play(awaiting.model, auth('signed_out'), auth('local_only'))
  expect(left.model).toMatchObject({ authState: 'local_only', awaitedAccountId: '', messages: [], conversations: [] })
  expect(left.names).toContain('ForgetCloudAccess')
})

test('who logs in while an agent answers has all of it here, and the account nothing', () => {
  const auth = { kind: 'auth', state: 'signed_in', accountId: 'acc', email: '', label: 'Ada' } as const
  const say = (model: AppModel, prompt: string) =>
    tell(model, AppMsg.SubmittedRichComposer({ prompt, attachments: [], action: 'steer' }))
  const ack = AppMsg.SubmitAck({ accepted: true, conversationId: 'id-1' })
  // The steps are sending 'Hi', having it accepted as conversation 'id-1' and opening the sign-in
  // form, all while the answer is still due.
  const asked = tell(say({ ...local, loggedInEmail: 'ada@example.org' }, 'Hi').model, ack).model
  const atForm = tell(asked, AppMsg.RequestedSignInFromLocalOnly()).model
  // The sign-in falls between two pieces of the same answer, which must come out whole as 'So
  // far'.
  const half = play(atForm, reply('So ', 'id-1'), auth, reply('far', 'id-1'))
  const steered = say(half.model, 'And then?')
  // The first end closes the turn of 'Hi', the second that of the steering prompt, whose reply
  // stays empty.
  const over = play(tell(steered.model, ack).model, ended('finished', '', 'id-1'), ended('finished', '', 'id-1'))
  expect(over.model.messages.map(({ text }) => text)).toEqual(['Hi', 'So far', 'And then?', ''])
  expect(over.model.conversations).toMatchObject([{ id: 'id-1', title: 'Hi' }])
  const woke = { kind: 'turn_started', sessionId: 's', autonomous: true } as const
  const toCloud = ['SaveAppUserMessage', 'SaveAppAssistantTurn', 'StreamDelta', 'NotePartlyHere']
  // Gathers the names from all three stretches, before, during and after the steering, as one
  // request to the cloud in any of them would be too many.
  expect([...half.names, ...namesOf(steered), ...over.names].filter((name) => toCloud.includes(name))).toEqual([])
  expect(tell(half.model, AppMsg.RequestedLogout()).asked.at(-1)).toEqual(['SignOut', { turns: [] }])
  // What is said next is the account's, but not what the agent begins by itself.
  expect(namesOf(say(over.model, 'Thanks'))).toContain('SaveAppUserMessage')
  // The turn that the host starts after the sign-in belongs to the conversation as it was begun,
  // so it isn't saved to the account either.
  const woken = play(over.model, { ...woke, conversationId: 'id-1' }, ended('finished', 'Done', 'id-1'))
  expect(woken.names).not.toContain('SaveAppAssistantTurn')
  // Nobody sees more of an account that was left.
  const left = play(atWork(signedIn), { ...auth, state: 'signed_out', accountId: '' }, { kind: 'reply', text: 'x' })
  expect(left.model.messages).toEqual([])
})

test('who goes to "Local" while an agent answers finds the whole answer in the account', () => {
  const auth = { kind: 'auth', state: 'local_only', accountId: '', email: 'ada@example.org', label: '' } as const
  // The turn began under the account, so its end is saved there although the page has switched to
  // local by then.
  expect(play(atWork(signedIn), auth, ended('finished', 'Done')).names).toContain('SaveAppAssistantTurn')
})

test('a refused prompt says why where it was sent', () => {
  const error = (conversationId?: string): AgentWorkerEvent => ({ kind: 'error', message: 'Log in.', conversationId })
  // An error that names no conversation is shown in the one that is open. The one for 'd' must
  // leave this model equal to what it was.
  expect(play(atWork(local), error()).model.attachmentError).toBe('Log in.')
  expect(play(atWork(local), error('d')).model).toEqual(atWork(local))
})

test('a program outside prompts in the shown conversation or beside it', () => {
  const prompt = (conversationId: string, focusConversation = false): AgentWorkerEvent => ({
    kind: 'programmatic_prompt',
    conversationId,
    text: 'Go',
    title: 'Go',
    cwd: '/shop',
    model: 'm',
    focusConversation,
  })
  // The outside prompt waits below the running answer like a steering one, so two replies stream
  // at the same time: 'So far' and the empty one.
  const here = play(atWork(signedIn), reply('So far'), prompt('c'))
  expect(here.model.messages.map(({ text, streaming }) => [text, streaming])).toEqual([
    ['Hi', false],
    ['So far', true],
    ['Go', false],
    ['', true],
  ])
  // Conversation 'd' is new, goes to the top of the list and runs as a background thread, while
  // 'c' stays in front.
  const beside = play(atWork(signedIn), prompt('d'))
  expect(beside.model).toMatchObject({ conversationId: 'c', conversations: [{ id: 'd' }, { id: 'c' }] })
  expect(beside.model.backgroundThreads.d).toMatchObject({ streaming: true, messages: [{ text: 'Go' }, { text: '' }] })

  const focused = play(atWork(signedIn), prompt('d', true)).model
  // The thread is complete from its first prompt, so showing it needs no load, and 'c' moves to
  // the background still streaming.
  expect(focused).toMatchObject({ conversationId: 'd', loadingConversationId: '', streaming: true })
  expect(focused.messages.map(({ text }) => text)).toEqual(['Go', ''])
  expect(focused.backgroundThreads.c).toMatchObject({ streaming: true })

  // The cloud has it whole, and where it works: the person's other computers go on there.
  const named = { id: 'd', title: 'Nightly', workspace: '/blog', accountId: 'acc', updatedMs: 1, sourceDevice: '' }
  const answered = play(
    { ...atWork(signedIn), conversations: [named] },
    prompt('d'),
    reply('x', 'd'),
    ended('finished', '', 'd'),
  )
  // The title that the conversation had is kept over the prompt's own, but the workspace follows
  // the prompt's folder.
  expect(answered.model.conversations).toMatchObject([{ title: 'Nightly', workspace: '/shop' }])
  const place = { conversationId: 'd', cwd: '/shop', startedByHost: true }
  expect(answered.argsOf('SaveAppUserMessage')).toMatchObject([{ ...place, text: 'Go' }])
  expect(answered.argsOf('SaveAppAssistantTurn')).toMatchObject([{ ...place, text: 'x' }])
})

test('work of other conversations stays out of this one', () => {
  // Builds a running shell job without output. The last argument overrides single fields, as the
  // failed status below does.
  const job = (id: string, conversationId: string, more = {}) => ({
    id,
    sessionId: '',
    conversationId,
    kind: 'shell',
    status: 'running',
    title: id,
    command: '',
    shellId: '',
    cwd: '',
    outputPath: '',
    pid: null,
    exitCode: null,
    signal: '',
    path: '',
    model: '',
    startedAtMs: 1,
    endedAtMs: null,
    outputPreview: '',
    ...more,
  })
  const update = (...args: Parameters<typeof job>) => ({ kind: 'job_update', job: job(...args) }) as AgentWorkerEvent
  const subagents: AgentWorkerEvent = {
    kind: 'subagents_sync',
    parentSessionId: '',
    subagents: [],
    conversationId: 'd',
  }
  // The empty conversation id isn't the shown 'c', so this empty list must not remove the job that
  // is known.
  const jobs = { kind: 'jobs_sync', parentSessionId: '', jobs: [], conversationId: '' } as const
  const busy = { ...atWork(local), subagents: [{ id: 's' } as AppModel['subagents'][number]], activeJobId: 'a' }
  const { model, argsOf } = play(
    busy,
    update('a', 'c'),
    update('b', 'd'),
    subagents,
    update('a', '', { status: 'failed' }),
    jobs,
  )
  expect(model.jobs).toMatchObject([{ id: 'a', status: 'failed' }])
  expect(model.subagents).toBe(busy.subagents)
  // Asked for once: the first update shows a running job without output, which is no news, and the
  // later one shows it failed.
  expect(argsOf('FetchAppJobDetail')).toEqual([{ jobId: 'a' }])
})

test('what an agent did by itself is added once and saved when it is news', () => {
  const wakeup = { id: 'w', text: 'All tests pass.', activity: [], errorText: '', ending: 'finished', createdMs: 5 }
  const wakeups = (conversationId: string, notify: boolean): AgentWorkerEvent => ({
    kind: 'session_wakeups_sync',
    conversationId,
    sessionId: '',
    notify,
    wakeups: [{ ...wakeup, durationMs: null }],
  })
  const idle = { ...atWork(signedIn), streaming: false }
  const shown = play(idle, wakeups('c', false), wakeups('c', false))
  // The same list comes twice, and the message id made from the wakeup's id keeps the second from
  // adding another row.
  expect(shown.model.messages.map(({ id }) => id)).toEqual(['msg-1', 'msg-2', 'msg-wakeup-w'])
  const saved = [{ turnId: 'oc-wakeup-w', startedByHost: true }]
  expect(shown.argsOf('SaveAppAssistantTurn')).toMatchObject(saved)
  // For a conversation that isn't shown, notify decides: without it nothing happens, with it the
  // wakeup is saved though no message is added here.
  expect(play(idle, wakeups('d', false)).names).toEqual([])
  expect(play(idle, wakeups('d', true)).argsOf('SaveAppAssistantTurn')).toMatchObject(saved)
  // While the transcript is loading, the list is put aside for when the messages are there.
  expect(play({ ...idle, loadingConversationId: 'c' }, wakeups('c', false)).model.pendingWakeups).toMatchObject({
    conversationId: 'c',
  })
})
