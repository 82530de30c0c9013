import { messageOf } from '#shared/text/message-of.ts'
import { readVoiceSettings, saveVoiceSettings } from '../settings.ts'
import type { ChatVoice, VoiceMode, WrittenAnswer } from './chat-voice.ts'
import { cleanDictationText } from './clean-dictation.ts'
import { hearSpeech } from './hear-speech.ts'
import { SpeakableStreamChunker, speakableText } from './speakable-text.ts'
import { canSpeak, SpeechQueue } from './speech-queue.ts'
import { VoiceBoard } from './voice-board.ts'

/** Browsers don't tell how loud it is, so these stand for what happens. */
const levels = { waiting: 0.2, hearing: 0.65, thinking: 0.1, speaking: 0.5 }

/** Hears and speaks with what the browser has for it. */
export class BrowserVoice implements ChatVoice {
  readonly #board = new VoiceBoard(() => this.#end())
  readonly #queue = new SpeechQueue(() => this.#rest())
  readonly #answer = new SpeakableStreamChunker()
  /** The message that is being read out, and the one of which the person has heard enough. */
  #spokenId = ''
  #unwantedId: string | null = null
  #stopHearing = () => {}
  /** Said before the browser has ended its recognition by itself, and not sent yet. */
  #saidBefore = ''
  #pause: ReturnType<typeof setTimeout> | undefined

  subscribe: ChatVoice['subscribe'] = (listener) => this.#board.subscribe(listener)

  toggle(what: VoiceMode): void {
    const { voiceDuplexActive, voiceState } = this.#board.view
    const isOn = what === 'conversation' ? voiceDuplexActive : voiceState === 'dictating'
    this.#end()
    if (isOn) return
    const isTalk = what === 'conversation'
    this.#board.change({
      voiceState: isTalk ? 'listening' : 'dictating',
      voiceDuplexActive: isTalk,
      voiceLevel: levels.waiting,
    })
    this.#listen()
  }

  stop(): void {
    if (this.#queue.isSpeaking) this.#silence()
    else this.#end()
  }

  speak(text: string, messageId = ''): void {
    const isSame = this.#queue.isSpeaking && messageId !== '' && messageId === this.#spokenId
    this.#silence()
    const speakable = speakableText(text)
    if (isSame || !speakable) return
    if (this.#board.view.voiceState === 'dictating') this.#end()
    if (canSpeak()) this.#say([speakable], messageId)
    else this.#fail('Browser speech synthesis is unavailable in this environment.')
  }

  followAnswer({ id, isWhole, text }: WrittenAnswer): void {
    const { voiceDuplexActive, voiceState } = this.#board.view
    const isWanted = voiceDuplexActive || (voiceState !== 'dictating' && readVoiceSettings().autoSpeak)
    if (!isWanted || id === this.#unwantedId) return
    const sentences = canSpeak() ? this.#answer.read(id, text, isWhole) : []
    if (sentences.length > 0) this.#say(sentences, id)
    else if (isWhole && voiceState === 'thinking') this.#rest()
  }

  saveSettings: ChatVoice['saveSettings'] = (change) => void saveVoiceSettings(change)

  #say(texts: readonly string[], messageId: string) {
    this.#spokenId = messageId
    this.#board.change({ voiceState: 'speaking', voiceLevel: levels.speaking, voiceError: null })
    this.#queue.add(texts, readVoiceSettings().speechRate)
  }

  /** Drops also what is still to come of the answer. */
  #silence() {
    if (!this.#queue.isSpeaking) return
    this.#unwantedId = this.#spokenId
    this.#queue.silence()
    this.#rest()
  }

  /** Nothing is being said. */
  #rest() {
    if (this.#board.view.voiceDuplexActive) this.#board.change({ voiceState: 'listening', voiceLevel: levels.waiting })
    else this.#board.clear()
  }

  #listen() {
    this.#stopHearing()
    try {
      this.#stopHearing = hearSpeech({
        onHeard: (text) => this.#hear(text),
        onEnded: (error) => this.#goOn(error),
      })
    } catch (error) {
      this.#fail(messageOf(error))
    }
  }

  #hear(text: string) {
    if (text) this.#silence()
    const voicePartial = `${this.#saidBefore} ${text}`.trim()
    this.#board.change({ voicePartial, voiceLevel: voicePartial ? levels.hearing : levels.waiting })
    if (!voicePartial || !this.#board.view.voiceDuplexActive) return
    clearTimeout(this.#pause)
    this.#pause = setTimeout(() => this.#send(), readVoiceSettings().vadSilenceCommitMs)
  }

  /** Browsers end their recognition after a while, or in silence. */
  #goOn(error: string | null) {
    const { voiceDuplexActive, voicePartial } = this.#board.view
    if (error) return this.#fail(error)
    if (!voiceDuplexActive) return this.#end()
    this.#saidBefore = voicePartial
    this.#listen()
  }

  /** The person has made a pause. */
  #send() {
    const text = this.#takeHeard()
    if (!text) return
    this.#board.change({ voiceState: 'thinking', voiceLevel: levels.thinking })
    // The browser would tell the same words again as soon as it is sure of them.
    this.#listen()
    this.#board.tell({ kind: 'said', text })
  }

  #takeHeard(): string {
    clearTimeout(this.#pause)
    const text = cleanDictationText(this.#board.view.voicePartial, readVoiceSettings())
    this.#saidBefore = ''
    this.#board.change({ voicePartial: '' })
    return text
  }

  /** What was dictated goes into the composer. What the person has half said in a conversation that they end is dropped. */
  #end({ hasFailed = false } = {}) {
    const { voiceState } = this.#board.view
    this.#stopHearing()
    this.#silence()
    const text = this.#takeHeard()
    this.#board.clear()
    if (text && (hasFailed || voiceState === 'dictating')) this.#board.tell({ kind: 'dictated', text })
  }

  #fail(voiceError: string) {
    this.#end({ hasFailed: true })
    this.#board.change({ voiceState: 'error', voiceError })
  }
}
