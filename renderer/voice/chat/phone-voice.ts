/*
 * Passes the chat's wishes to the phone's app and shows on a `VoiceBoard` what the app makes of
 * them. Requests leave through `#ask` as `voice.` methods, while the app's events arrive in
 * `#hear`; both change the same board, which tells the listeners. Switching on and off goes
 * through `#inTurn`, one after another, because each step decides by the state the one before has
 * left. Speaking, cutting speech short and following an answer don't wait for that queue.
 */
import { Effect } from 'effect'
import { booleanOf, type JsonRecord, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { number, oneOf } from '#shared/json/readers.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import {
  callMobileBridge,
  type MobileEvent,
  mobileHaptic,
  subscribeMobileEvents,
} from '../../host-bridge/phone-bridge.ts'
import { normalizeVoiceSettings, readVoiceSettings, saveVoiceSettings, type VoiceServiceSettings } from '../settings.ts'
import type { ChatVoice, VoiceMode, WrittenAnswer } from './chat-voice.ts'
import { speakableText } from './speakable-text.ts'
import { VoiceBoard } from './voice-board.ts'

const ANSWER_WITHIN_MS = 15_000

const readState = oneOf(['off', 'dictating', 'listening', 'thinking', 'speaking', 'error'], 'off')
/**
 * Keeps the level within 0 and 1: 1.3 becomes 1.
 */
const readLevel = (value: unknown) => Math.min(1, Math.max(0, number()(value)))

/** The phone's app hears and speaks, and tells what it is doing. */
export class PhoneVoice implements ChatVoice {
  /**
   * Ending waits its turn too, so a start that is still under way is ended after it and not
   * overtaken.
   */
  readonly #board = new VoiceBoard(() => void this.#inTurn(() => this.#end()))
  /**
   * Set by `speak` alone, and not emptied afterwards, so it counts only while the state is
   * `speaking`.
   */
  #spokenId = ''
  /** Ends when the app has begun or ended whatever it was asked to. */
  #switched = Promise.resolve()

  constructor() {
    // Subscribed before the state is asked for, so that no event is missed meanwhile.
    subscribeMobileEvents((event) => this.#hear(event))
    void this.#ask('getState').then(({ reply }) => {
      const told = recordOf(reply)
      if (told) this.#takeState(told)
      // Saved here directly, since `saveSettings` would send the app its own settings back.
      if (recordOf(told?.settings)) saveVoiceSettings(normalizeVoiceSettings(told?.settings))
    })
  }

  subscribe: ChatVoice['subscribe'] = (listener) => this.#board.subscribe(listener)

  toggle(what: VoiceMode): Promise<void> {
    return this.#inTurn(() => this.#toggle(what))
  }

  async stop(): Promise<void> {
    // Cutting speech short doesn't queue, so a slow start can't hold it up.
    if (this.#board.view.voiceState === 'speaking') await this.#silence()
    else await this.#inTurn(() => this.#end())
  }

  async speak(text: string, messageId = ''): Promise<void> {
    // Must be read before the silencing, which changes the state and would make a second press
    // look like a new message.
    const isSame = this.#board.view.voiceState === 'speaking' && messageId !== '' && messageId === this.#spokenId
    if (this.#board.view.voiceState === 'speaking') await this.#silence()
    const speakable = speakableText(text)
    if (isSame || !speakable) return
    this.#spokenId = messageId
    // Shown before the app has answered, so a second press in the meantime already silences.
    this.#board.change({ voiceState: 'speaking', voiceError: null })
    const rate = readVoiceSettings().speechRate
    const { error } = await this.#ask('speakText', { text: speakable, rate, ...(messageId && { messageId }) })
    if (error === undefined) return
    // A conversation goes on listening after a failed reading and shows the error beside it.
    const voiceState = this.#board.view.voiceDuplexActive ? 'listening' : 'error'
    this.#board.change({ voiceState, voiceError: error })
  }

  followAnswer({ id: itemId, isWhole: complete, text: fullText }: WrittenAnswer): void {
    if (!this.#board.view.voiceDuplexActive && !readVoiceSettings().autoSpeak) return
    // Sends all of the text so far each time, not just what is new.
    void this.#ask('feedAssistantStream', { itemId, fullText, complete })
  }

  saveSettings(change: Partial<VoiceServiceSettings>): void {
    void this.#ask('saveSettings', { ...saveVoiceSettings(change) })
  }

  /** Who presses or leaves before the app has done what was asked last means what comes of that. */
  #inTurn(work: () => Promise<void>): Promise<void> {
    // `work` is given for both outcomes, so a turn that failed doesn't block those after it.
    this.#switched = this.#switched.then(work, work)
    return this.#switched
  }

  async #toggle(what: VoiceMode) {
    // Read before `#end`, which clears the board. Pressing `conversation` during dictation thus
    // asks for `stopDictation`, then `startDuplex`; pressing it during a conversation only ends
    // that.
    const { voiceDuplexActive, voiceState } = this.#board.view
    const isTalk = what === 'conversation'
    const isOn = isTalk ? voiceDuplexActive : voiceState === 'dictating'
    await this.#end()
    if (isOn) return
    // Not awaited, so the start doesn't wait for the haptic.
    void Effect.runPromise(mobileHaptic(isTalk ? 'medium' : 'light'))
    const { speechRate, vadSilenceCommitMs } = readVoiceSettings()
    const { error = null } = isTalk
      ? await this.#ask('startDuplex', { speechRate, vadSilenceCommitMs })
      : await this.#ask('startDictation')
    if (error !== null) this.#board.change({ voiceState: 'error', voiceError: error })
    else this.#board.change({ voiceState: isTalk ? 'listening' : 'dictating', voiceDuplexActive: isTalk })
  }

  async #silence() {
    await this.#ask('stopSpeaking')
    // The board is read again after the wait, as an event may have changed it. It leaves
    // `speaking` even if the app reported an error.
    this.#board.change({ voiceState: this.#board.view.voiceDuplexActive ? 'listening' : 'off' })
  }

  async #end() {
    // Taken before the silencing, which replaces `speaking`. A conversation in which an answer is
    // being read asks for `stopSpeaking`, then `stopDuplex`.
    const { voiceDuplexActive, voiceState } = this.#board.view
    if (voiceState === 'speaking') await this.#silence()
    if (voiceDuplexActive) await this.#ask('stopDuplex')
    else if (voiceState === 'dictating') await this.#ask('stopDictation')
    this.#board.clear()
  }

  async #ask(what: string, said: JsonRecord = {}) {
    // A failure becomes a value, so callers look at `error` and need no `try`; it is undefined on
    // success.
    const answer = await Effect.runPromise(
      Effect.match(callMobileBridge(`voice.${what}`, said, ANSWER_WITHIN_MS), {
        onSuccess: (reply) => ({ reply, error: undefined }),
        onFailure: ({ message: error }) => ({ reply: undefined, error }),
      }),
    )
    if (answer.error) logNonFatalError('VoiceService', answer.error, what)
    return answer
  }

  #hear({ payload, topic }: MobileEvent) {
    const told = recordOf(payload) ?? {}
    const text = trimmedTextOf(told.text)
    if (topic === 'voice.stateChanged') this.#takeState(told)
    if (topic === 'voice.level') this.#board.change({ voiceLevel: readLevel(told.level) })
    if (topic === 'voice.partialTranscript') this.#board.change({ voicePartial: textOf(told.text) ?? '' })
    if (topic === 'voice.finalTranscript') {
      this.#board.change({ voicePartial: '' })
      if (text) this.#board.tell({ kind: 'dictated', text })
    }
    if (topic === 'voice.autoSubmit') {
      // Without any words the state stays as it was, since no prompt is sent that could be thought
      // about.
      this.#board.change({ voicePartial: '', ...(text && { voiceState: 'thinking' }) })
      if (text) this.#board.tell({ kind: 'said', text })
    }
    if (topic === 'voice.bargeIn') {
      // Only the board changes; nothing is asked of the app.
      this.#board.change({ voiceState: this.#board.view.voiceDuplexActive ? 'listening' : 'off' })
    }
  }

  #takeState(told: JsonRecord) {
    const voiceState = readState(told.state)
    // What the app leaves out keeps its value where that still makes sense: the conversation stays
    // as it was, and an old error stays only while the state is `error`.
    this.#board.change({
      voiceState,
      voiceDuplexActive: booleanOf(told.duplexActive) ?? this.#board.view.voiceDuplexActive,
      voiceError: trimmedTextOf(told.error) ?? (voiceState === 'error' ? this.#board.view.voiceError : null),
      ...(voiceState === 'off' && { voiceLevel: 0, voicePartial: '' }),
    })
  }
}
