/*
 * Plays short calls with the functions of the snapshot and checks what `saveVoiceTurn` makes of
 * them. It returns the conversation first and then the saves, with `false` for one that is not
 * due. The returned conversation has to go into the next step, since it carries `turnStart` and
 * `isNamed`.
 */
import { expect, test } from 'vitest'
import type { AppModel } from '../../app/model/app-model.ts'
import type { SaveAppAssistantTurn } from '../../app/model/commands/turns.ts'
import { buildAssistantTurnEvents } from '../../cloud/sync/turn-events.ts'
import { saveVoiceTurn } from './save-turn.ts'
import { endAction, hear, newConversation, upsertTranscript } from './voice-session-snapshot.ts'

/**
 * `saveVoiceTurn` reads just these two fields of the model, which is why the cast will do.
 */
const account = { authState: 'signed_in', cwd: '' } as AppModel
const fresh = { now: 4, uuid: () => 'turn' }

test('a conversation is named after what the person says first, also when the assistant begins', () => {
  const greeted = upsertTranscript(newConversation, 'assistant', 'Hello!', 1)
  const [afterGreeting, ...greeting] = saveVoiceTurn(
    hear(greeted, { kind: 'turn_complete' }, 2),
    'chat',
    account,
    fresh,
  )
  // A `false` among the saves has no `args` and adds no title, like a save without one.
  const titles = (saves: readonly unknown[]) =>
    saves.flatMap((save) => (save as { args?: { title?: string } }).args?.title ?? [])
  expect(titles(greeting)).toEqual([])
  const asked = upsertTranscript(afterGreeting, 'user', 'Mend the build', 3)
  // Three lines were begun and one was before this turn, so `slice(1 - 3)` takes the question and
  // the answer but not the greeting.
  const [answered, ...first] = saveVoiceTurn(upsertTranscript(asked, 'assistant', 'Done.', 4), 'chat', account, fresh)
  expect(titles(first)).toEqual(['Mend the build'])
  const more = upsertTranscript(hear(answered, { kind: 'turn_complete' }, 5), 'user', 'And the tests', 6)
  expect(titles(saveVoiceTurn(upsertTranscript(more, 'assistant', 'Sure.', 7), 'chat', account, fresh))).toEqual([])
})

test('the account keeps what nobody could answer any more', () => {
  const cut = upsertTranscript(newConversation, 'user', 'Mend the build and', 1)
  // Without `isLast`, a question that has no answer yet would be held back for the next time. No
  // tool has run either, so the assistant's save is `false` and is filtered out below.
  const [, ...saves] = saveVoiceTurn(cut, 'chat', account, fresh, { isLast: true })
  expect(saves.filter(Boolean)).toMatchObject([{ args: { text: 'Mend the build and' } }])
})

test('the account never gets what was said without it', () => {
  const local = { ...account, authState: 'local_only' } as AppModel
  const alone = hear(upsertTranscript(newConversation, 'user', 'A secret', 1), { kind: 'turn_complete' }, 2)
  // Nothing is saved, but `turnStart` moves from 0 to 1. That keeps the first line out of the
  // later save, and the title comes from the second.
  const [after, ...none] = saveVoiceTurn(alone, 'chat', local, fresh)
  expect(none).toEqual([])
  const both = upsertTranscript(upsertTranscript(after, 'user', 'Mend the build', 3), 'assistant', 'Done.', 4)
  const [, ...saves] = saveVoiceTurn(both, 'chat', account, fresh)
  expect(saves).toMatchObject([
    { args: { text: 'Mend the build', title: 'Mend the build' } },
    { args: { text: 'Done.' } },
  ])
})

test('the account keeps which tools have failed', () => {
  const calls = ['sound', 'broken'].map((id) => ({ id, name: id, args: {} }))
  // The calls begin at 2, after the question at 1; tools that began before the first line of a
  // turn are not saved with it.
  const asked = hear(upsertTranscript(newConversation, 'user', 'Do it', 1), { kind: 'tool_call', calls }, 2)
  const sound = endAction(asked, 'sound', { status: 'done' })
  const both = endAction(sound, 'broken', { status: 'error' })
  const saves = saveVoiceTurn(upsertTranscript(both, 'assistant', 'Done.', 3), 'chat', account, fresh)
  const { activity } = (saves.at(-1) as { args: Parameters<typeof SaveAppAssistantTurn>[0] }).args
  // A failed command is saved with `exit: 1`, so the test follows it into the events that are
  // built for the account.
  const events = buildAssistantTurnEvents({ activity, text: 'Done.', errorText: '', ending: 'finished', createdMs: 4 })
  const results = events.filter(({ kind }) => kind === 'tool_result').map(({ toolId, failed }) => [toolId, failed])
  expect(Object.fromEntries(results)).toEqual({ sound: false, broken: true })
})
