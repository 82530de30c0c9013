import { expect, test } from 'vitest'
import type { AppModel } from '../../app/model/app-model.ts'
import type { SaveAppAssistantTurn } from '../../app/model/commands/turns.ts'
import { buildAssistantTurnEvents } from '../../cloud/sync/turn-events.ts'
import { saveVoiceTurn } from './save-turn.ts'
import { endAction, hear, newConversation, upsertTranscript } from './voice-session-snapshot.ts'

test('the account keeps which tools have failed', () => {
  const calls = ['sound', 'broken'].map((id) => ({ id, name: id, args: {} }))
  const asked = hear(upsertTranscript(newConversation, 'user', 'Do it', 1), { kind: 'tool_call', calls }, 2)
  const sound = endAction(asked, 'sound', { status: 'done' })
  const both = endAction(sound, 'broken', { status: 'error' })
  const account = { authState: 'signed_in', cwd: '' } as AppModel
  const saves = saveVoiceTurn(upsertTranscript(both, 'assistant', 'Done.', 3), 'chat', account, {
    now: 4,
    uuid: () => 'turn',
  })
  const { activity } = (saves.at(-1) as { args: Parameters<typeof SaveAppAssistantTurn>[0] }).args
  const events = buildAssistantTurnEvents({ activity, text: 'Done.', errorText: '', ending: 'finished', createdMs: 4 })
  const results = events.filter(({ kind }) => kind === 'tool_result').map(({ toolId, failed }) => [toolId, failed])
  expect(Object.fromEntries(results)).toEqual({ sound: false, broken: true })
})
