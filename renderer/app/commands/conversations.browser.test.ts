/*
 * Loads one conversation twice, with a cloud that has only part of it and a host that has all of
 * it. Between the loads the conversation is noted as partly here, and that note alone makes the
 * prompt missing from the cloud appear.
 */
import { Effect, Layer } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import type { Run } from '#platform/page/index.ts'
import { CloudSync, withoutCloudSync } from '../../cloud/sync/cloud-sync.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import { LoadAppConversation } from '../model/commands/conversations.ts'
import { NotePartlyHere } from '../model/commands/turns.ts'
import { appCommands } from './app-commands.ts'
import { CloudWriter } from './cloud-writer.ts'

test('a conversation that began without an account is whole after the person has signed in', async () => {
  const said = { id: '', role: 'user' as const, activity: [], errorText: '', createdMs: 1 }
  const long = 'x'.repeat(200_000)
  // The cloud lacks `Roof` and has 112,640 of the long prompt's 200,000 characters.
  const stored = ['Cellar', long.slice(0, 112_640)].map((text) => ({ ...said, text }))
  const inCloud = { conversationId: 'c', lastEventSeq: 1, messages: stored }
  const cloud = Layer.effect(
    CloudSync,
    Effect.map(CloudSync, (none) => ({ ...none, loadConversationSnapshot: async () => inCloud })),
  ).pipe(Layer.provide(withoutCloudSync))
  const services = Layer.provide(appCommands, Layer.merge(cloud, CloudWriter.layer))
  const run = <Answer>({ work }: Run<Answer>) =>
    Effect.runPromise(Effect.provide(work as Effect.Effect<Answer>, services))

  const here = ['Roof', 'Cellar', long].map((text) => {
    return { id: text, role: 'user', text, turn: 1, thinking: '', tools: [], ending: null, streaming: false }
  })
  hostGlobals.__vxIdeBridge = { platform: 'web', invokeIde: async () => ({ ok: true, messages: here }) }
  // Removes the bridge and what was stored, so that neither reaches a later test.
  onTestFinished(() => {
    delete hostGlobals.__vxIdeBridge
    localStorage.clear()
  })
  const load = async () => {
    const { result } = await run(LoadAppConversation({ accountId: 'a', conversationId: 'c', gen: 1 }))
    return result.messages.map(({ text }) => text)
  }
  // Of very long prompts the cloud has the beginning.
  expect(await load()).toEqual(['Cellar', long])
  // Before the note, the local copy only completes the cut prompt. After it, the local `Roof` is
  // added too, in its place at the front.
  await run(NotePartlyHere({ conversationId: 'c', accountId: 'a' }))
  expect(await load()).toEqual(['Roof', 'Cellar', long])
})
