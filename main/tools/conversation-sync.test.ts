/*
 * Runs the sync plugin in a test engine with scripted answers, asks three prompts in turn, and
 * then checks the deltas, the completed turns and the stored session.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import type { PluginHandle } from '#platform/engine/index.ts'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { type CompletedTurn, cloudConversationSyncPlugin, type StreamDelta } from './conversation-sync.ts'

test('turns are reported by conversation, also when one report fails', async () => {
  const deltas: StreamDelta[] = []
  const turns: CompletedTurn[] = []
  let reported = Promise.withResolvers<void>()
  let storage: PluginHandle['storage'] | undefined
  const { effect } = cloudConversationSyncPlugin({
    resolveConversationId: () => 'conv_1',
    onStreamDelta: (delta) => void deltas.push(delta),
    async onTurnComplete(turn) {
      turns.push(turn)
      // Resolved before the throw, or the first prompt would wait forever.
      reported.resolve()
      if (turns.length === 1) throw new Error('The cloud is away.')
    },
  })
  // Five answers serve three prompts: the first takes one, the second the error, and the third the
  // other three, with a tool call, an answer that breaks off and its repetition.
  const engine = await startTestEngine({
    answers: [
      [{ think: 'Hm.' }, 'Hel', 'lo'],
      { status: 400, error: 'No.' },
      ['I look. ', { call: 'gone', input: {} }],
      ['Half an', { end: 'lost' }],
      ['Nothing.'],
    ],
    plugin(handle) {
      storage = handle.storage
      return effect(handle)
    },
  })
  onTestFinished(engine.close)
  for (const text of ['Hi', 'And now?', 'Look']) {
    // Renewed before asking, so that the wait below is for this turn and not for one already
    // reported.
    reported = Promise.withResolvers()
    await engine.ask(text)
    await reported.promise
  }
  const heard = deltas.map(({ kind, text }) => `${kind} ${text}`)
  // Only the first turn's pieces are compared.
  expect(heard.slice(0, 3)).toEqual(['reasoning Hm.', 'text Hel', 'text lo'])
  expect(turns).toMatchObject([
    { conversationId: 'conv_1', text: 'Hello', reasoning: 'Hm.', ending: 'finished', errorText: '' },
    { text: '', ending: 'error', errorText: expect.stringContaining('No.') },
    { text: 'I look. Nothing.', ending: 'finished' }, // without the answer that broke off
  ])
  const stored = await Effect.runPromise(storage!.get('conv-session/conv_1'))
  expect(stored).toMatchObject({ sessionId: engine.sessionID })
})
