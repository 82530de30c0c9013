/*
 * Plays a person who talks, dictates and has messages read out, and checks what `BrowserVoice`
 * tells its listener. `openVoice` puts the speech fixture in place before it makes the voice, then
 * keeps the latest view and a list of the texts told. The tests feed in words and endings by hand,
 * so the order of the calls is the story being tested.
 */
import { expect, test } from 'vitest'
import { BrowserVoice } from './browser-voice.ts'
import type { ChatVoiceView } from './chat-voice.ts'
import { openSpeech } from './speech.fixture.ts'

function openVoice() {
  const speech = openSpeech()
  const voice = new BrowserVoice()
  const told: string[] = []
  let view: ChatVoiceView | undefined
  const leave = voice.subscribe((news) => {
    if (news.kind === 'changed') view = news.view
    else told.push(`${news.kind}: ${news.text}`)
  })
  // An error's text comes before the state, so one comparison shows which error it was.
  return { speech, voice, told, leave, state: () => view?.voiceError ?? view?.voiceState }
}

test('a person talks with an agent, and over its answer', async () => {
  const { speech, state, told, voice } = openVoice()
  voice.saveSettings({ vadSilenceCommitMs: 400 })
  voice.toggle('conversation')
  speech.hear('Is it')
  // An ending without an error begins a new recognition. `Is it` is kept and put before `done?`.
  speech.endHearing() // as browsers do after a while
  speech.hear('done?')
  // The prompt goes out by a timer, 400 ms after the last words, so it has to be waited for.
  await expect.poll(() => told).toEqual(['said: Is it done?'])
  expect([state(), speech.isListening()]).toEqual(['thinking', true])

  const answer = { id: 'one', text: 'It is done now. I have', isWhole: false }
  voice.followAnswer(answer)
  voice.followAnswer({ ...answer, text: `${answer.text} changed a file. Look` })
  expect(speech.spoken()).toEqual(['It is done now.'])
  speech.endSpeaking()
  expect(speech.spoken()).toEqual(['It is done now.', 'I have changed a file.'])
  expect(state()).toBe('speaking')
  // Talking over the answer silences it and marks its id as unwanted. The rest that follows is
  // therefore not spoken, and the count stays at two.
  speech.hear('Wait')
  expect(state()).toBe('listening')
  voice.followAnswer({ ...answer, text: `${answer.text} changed a file. Look at it.`, isWhole: true })
  expect(speech.spoken()).toHaveLength(2)

  voice.toggle('conversation')
  // `Wait` had not been sent when the conversation ended, so it is dropped and only the first
  // prompt counts.
  expect([state(), speech.isListening(), told.length]).toEqual(['off', false, 1])
})

test('what is dictated is written as the person writes', () => {
  const { leave, speech, state, told, voice } = openVoice()
  voice.saveSettings({ removeFillerWords: true, customDictionary: ['GitHub'] })
  voice.toggle('dictation')
  speech.hear('um, so I pushed it', 'to github , right')
  voice.toggle('dictation')
  expect(told).toEqual(['dictated: so I pushed it to GitHub, right'])
  voice.toggle('dictation')
  // Silence is no error: the dictation ends with nothing to tell.
  speech.endHearing('no-speech')
  expect([state(), told.length]).toEqual(['off', 1])

  voice.toggle('conversation')
  speech.hear('Mend the build and')
  // A refusal hands the half-said words to the composer, though a conversation was on, so that
  // they aren't lost.
  speech.endHearing('not-allowed')
  expect([state(), speech.isListening()]).toEqual(['Microphone permission was denied.', false])
  expect(told.at(-1)).toBe('dictated: Mend the build and')

  voice.toggle('dictation')
  leave()
  expect(speech.isListening()).toBe(false)
})

test('a message is read out, and silenced by a second press', () => {
  const { speech, state, voice } = openVoice()
  voice.toggle('dictation')
  voice.speak('```\ncode\n```', 'one')
  // Reading out ends the dictation first.
  expect([speech.spoken(), state(), speech.isListening()]).toEqual([['Code block omitted.'], 'speaking', false])
  voice.speak('```\ncode\n```', 'one')
  expect([speech.spoken().length, state()]).toEqual([1, 'off'])
})
