/*
 * Checks `PhoneVoice` against a phone's app that is played by two globals: one takes the requests,
 * the other brings answers and events back. `openPhone` notes each method asked for, so the tests
 * can compare both what the chat is told and what the app was asked, in order.
 */
import { afterEach, expect, test } from 'vitest'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import type { ChatVoiceView } from './chat-voice.ts'
import { PhoneVoice } from './phone-voice.ts'

/** A phone's app that does whatever it is asked but what is refused. */
function openPhone(refused: string) {
  const asked: string[] = []
  hostGlobals.__vxAndroidBridge = {
    postMessage(json) {
      const { id, method } = JSON.parse(json)
      asked.push(method)
      const answer = method === refused ? { ok: false, error: { message: 'The microphone is taken.' } } : { ok: true }
      // The answer comes after `postMessage` has returned, as from a real app, so that a second
      // press can fall in between.
      queueMicrotask(() => hostGlobals.__vxMobileRecv?.({ id, ...answer }))
    },
  }
  const tell = (topic: string, payload: object) => hostGlobals.__vxMobileRecv?.({ events: [{ topic, payload }] })
  return { asked, tell }
}

afterEach(() => {
  // The bridge is global and would otherwise stay for the next test.
  delete hostGlobals.__vxAndroidBridge
})

test('the microphone stays on for nobody who has changed their mind while it was opened', async () => {
  const { asked } = openPhone('')
  const voice = new PhoneVoice()
  const leave = voice.subscribe(() => {})
  // Not awaited on purpose. The second press waits its turn, finds the conversation on and ends
  // it.
  void voice.toggle('conversation')
  await voice.toggle('conversation')
  expect(asked.at(-1)).toBe('voice.stopDuplex')
  void voice.toggle('dictation')
  // Leaving while the start is under way queues an end behind it, which nobody here can await,
  // hence the poll.
  leave()
  await expect.poll(() => asked.at(-1)).toBe('voice.stopDictation')
})

test('the app of a phone hears and speaks for the chat', async () => {
  const { asked, tell } = openPhone('voice.startDictation')
  const voice = new PhoneVoice()
  const told: string[] = []
  let view: ChatVoiceView | undefined
  voice.subscribe((news) => {
    if (news.kind === 'changed') view = news.view
    else told.push(`${news.kind}: ${news.text}`)
  })
  await voice.toggle('conversation')
  expect(view).toMatchObject({ voiceState: 'listening', voiceDuplexActive: true })
  tell('voice.autoSubmit', { text: ' Hi ' })
  expect([told, view?.voiceState]).toEqual([['said: Hi'], 'thinking'])
  voice.followAnswer({ id: 'a', text: 'Hello', isWhole: false })
  // The event doesn't mention the conversation, so that stays on. The first stop then only cuts
  // the speech, and the second ends the conversation.
  tell('voice.stateChanged', { state: 'speaking' })
  await voice.stop()
  expect(view).toMatchObject({ voiceState: 'listening', voiceDuplexActive: true })
  await voice.stop()
  expect(view).toMatchObject({ voiceState: 'off', voiceDuplexActive: false })

  await voice.toggle('dictation')
  expect(view).toMatchObject({ voiceState: 'error', voiceError: 'The microphone is taken.' })
  // The first start has no stop before it, because ending asks nothing of the app when all is off.
  expect(asked.filter((method) => method.startsWith('voice.'))).toEqual([
    ...['voice.getState', 'voice.startDuplex', 'voice.feedAssistantStream', 'voice.stopSpeaking', 'voice.stopDuplex'],
    'voice.startDictation',
  ])
})
