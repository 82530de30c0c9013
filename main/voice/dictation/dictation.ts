/*
 * Offers dictation to the windows: settings, model downloads, live sessions and the transcription
 * of whole recordings. A start checks the microphone, the program and the model in that order,
 * brings the program up and only then opens a session. Chunks go into that session, which calls
 * back into the controller to have its audio transcribed, and its guesses go out as events.
 * Stopping takes the session out before its final text is made. The settings are read afresh for
 * each transcription, so a change also affects a session that is already open.
 */
import { randomBytes } from 'node:crypto'
import path from 'node:path'
import type { ShellMedia } from '#platform/shell/types.ts'
import type { DictationModelId } from '#shared/contracts/status.ts'
import type { DictationCalls, DictationEvent, DictationSettings, DictationState } from '#shared/ipc/calls/voice.ts'
import { textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { Feature } from '../../host/feature.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import { ensureMicPermission, readMicPermission } from '../microphone.ts'
import { DictationSession } from './dictation-session.ts'
import { changeDictationSettings, dictationLanguages, readDictationSettings } from './dictation-settings.ts'
import { TranscribeModelFiles } from './model-files.ts'
import { transcribeModels } from './transcribe-models.ts'
import { type Recording, TranscribeLocalSupervisor } from './transcribe-server.ts'

export interface DictationOptions {
  readonly places: SearchPlaces
  readonly media: ShellMedia
  readonly logger: Pick<DesktopLogger, 'info' | 'warn'>
  /** Tells all windows. */
  readonly push: (event: DictationEvent) => void
  /** Those that can be had, unless told otherwise. */
  readonly models?: typeof transcribeModels
}

/** Writes down what a person says, with a model on this computer. */
export class DesktopDictationController implements Feature {
  /**
   * dictationInvokes is declared further down. That works because this line runs when a controller
   * is made, after the whole module has loaded.
   */
  readonly invokes = dictationInvokes(() => this)
  readonly #options: DictationOptions
  readonly #settingsFile: string
  readonly #models: TranscribeModelFiles
  readonly #server: TranscribeLocalSupervisor
  /**
   * Undefined until first asked for, so the settings file isn't read when the controller is made.
   */
  #settings: DictationSettings | undefined
  /**
   * A holder whose `session` is replaced in place. Null means that nobody is dictating.
   */
  readonly #open = personal((): { session: DictationSession | null } => ({ session: null }))

  constructor(options: DictationOptions) {
    const { logger, models, places } = options
    this.#options = options
    this.#settingsFile = path.join(places.homeDir, '.vantrel/desktop/dictation.json')
    // Without `models` this passes undefined, and the default list of TranscribeModelFiles
    // applies.
    this.#models = new TranscribeModelFiles(path.join(places.homeDir, '.vantrel/models/cohere-transcribe-2'), models)
    // Gets the same TranscribeModelFiles, so that the program is started from the very folders the
    // downloads fill.
    this.#server = new TranscribeLocalSupervisor(places, this.#models, logger)
  }

  get settings(): DictationSettings {
    this.#settings ??= readDictationSettings(this.#settingsFile)
    return this.#settings
  }

  /**
   * Looks at the program and the model files anew each time, so it also notices what was removed
   * by hand. The microphone permission is only read here, never asked for.
   */
  async getState(): Promise<DictationState> {
    const { backend, binaryPath } = this.#server.resolvePaths()
    return {
      backend,
      supported: backend !== 'none',
      binaryReady: backend !== 'none' && binaryPath !== null,
      micPermission: readMicPermission(this.#options.media),
      activeSessionId: this.#open().session?.id ?? null,
      config: this.settings,
      models: await this.#models.list(),
      languages: dictationLanguages,
      downloadProgress: this.#models.progress,
    }
  }

  async changeSettings(change: object): Promise<DictationState> {
    // Takes effect before it is written. The program isn't restarted here: a new model or quant is
    // noticed at the next transcription or start.
    this.#settings = changeDictationSettings(this.settings, change)
    try {
      writeFileAtomicSync(this.#settingsFile, JSON.stringify(this.#settings, null, 2))
    } catch (error) {
      logNonFatalError('voice/dictation', error, 'save-settings') // they hold until the program ends
    }
    return this.#tellState()
  }

  async downloadModel(id: DictationModelId): Promise<DictationState> {
    // The progress events go out while this waits. The closing status follows only after a
    // download that succeeded.
    await this.#models.download(id, (progress) => this.#options.push({ kind: 'download_progress', progress }))
    return this.#tellState()
  }

  /** Begins to listen. What another window was just dictating is dropped. */
  async startSession(mayAsk: boolean) {
    // Taken before the first await, so that whatever happens during the slow steps below is
    // noticed at the check after them.
    const left = untilLeft()
    const { media } = this.#options
    const refuse = async (error: string, more?: { needsDownload: true }) => ({
      ok: false as const,
      error,
      ...more,
      status: await this.getState(),
    })
    // Without leave to ask, the present state is merely read, so no question appears.
    const permission = mayAsk ? await ensureMicPermission(media) : readMicPermission(media)
    // Only 'denied' stops here. An answer such as 'unknown' goes on, because the question may
    // still come from elsewhere.
    if (permission === 'denied') {
      return refuse('Microphone access is denied. Enable Microphone for Vantrel in System Settings.')
    }
    const { binaryReady } = await this.getState()
    if (!binaryReady) return refuse('The program for dictation is not on this computer.')
    const { modelId } = this.settings
    if (!(await this.#models.isInstalled(modelId))) {
      return refuse(`Cohere Transcribe 2 (${modelId}) is not downloaded yet.`, { needsDownload: true })
    }
    // The program comes up before there is a session, so the first guess needn't wait for it. If
    // this throws, the session from before stays open, as it is replaced only further down.
    await this.#server.ensureRunning(this.settings)
    left.throwIfAborted()
    // Six random bytes give twelve hex digits after 'dict-'.
    const id = `dict-${randomBytes(6).toString('hex')}`
    const session = new DictationSession(id, {
      transcribe: (audio) => this.transcribe({ audio, contentType: 'audio/pcm' }),
      onPartial: (text) => {
        // A guess can come back after its session was stopped or replaced. Comparing the session
        // itself keeps such late text from the windows.
        if (this.#open().session === session) this.#options.push({ kind: 'partial', sessionId: id, text })
      },
    })
    this.#open().session = session
    return { sessionId: id, status: await this.getState() }
  }

  /** The open session, if it has this id. */
  findSession(id: string | undefined): DictationSession | null {
    // With no open session and no id both sides are undefined and equal, but the result is still
    // null.
    return this.#open().session?.id === id ? this.#open().session : null
  }

  /** Ends the open session, if it has this id or none is given. */
  endSession(id: string | undefined): DictationSession | null {
    const session = id === undefined ? this.#open().session : this.findSession(id)
    // An id that doesn't match leaves the open session alone, so a late stop from one window can't
    // end the dictation of another.
    if (session) this.#open().session = null
    return session
  }

  transcribe(recording: Pick<Recording, 'audio' | 'contentType'> & Partial<Recording>) {
    // What the recording names wins over the settings. A live session names only audio and content
    // type, so it follows the settings as they are at that moment.
    return this.#server.transcribe({ ...this.settings, ...recording })
  }

  async close(): Promise<void> {
    // Comes first, so that guesses still under way find no session and aren't pushed.
    this.#open().session = null
    await Promise.all([this.#models.close(), this.#server.close()])
  }

  async #tellState(): Promise<DictationState> {
    const status = await this.getState()
    this.#options.push({ kind: 'status', status })
    return status
  }
}

const noText = { text: '', result: null }

const dictationInvokes = invokeFamily<DictationCalls, DesktopDictationController>({
  dictationGetStatus: async (dictation) => ({ status: await dictation.getState() }),
  dictationSetConfig: async (dictation, change) => ({ status: await dictation.changeSettings(change) }),
  async dictationDownloadModel(dictation, { modelId }) {
    // An unknown or absent id means the model chosen in the settings.
    const wanted = transcribeModels.find(({ id }) => id === modelId)?.id ?? dictation.settings.modelId
    try {
      return { status: await dictation.downloadModel(wanted) }
    } catch (error) {
      return { ok: false, error: messageOf(error), status: await dictation.getState() }
    }
  },
  // Only an explicit false forbids the question. Leaving the field out allows it.
  dictationStart: (dictation, { requestMicPermission }) => dictation.startSession(requestMicPermission !== false),
  dictationChunk(dictation, { sessionId, pcmBase64, requestPartial }) {
    const session = dictation.findSession(textOf(sessionId))
    if (!session) return { ok: false, error: 'No matching active dictation session' }
    // Read before the new audio is added, so the answer carries the last guess made without this
    // chunk. Newer ones come as events.
    const { partial } = session
    // What is no text counts as no audio, and the session stays open.
    session.add(Buffer.from(textOf(pcmBase64) ?? '', 'base64'))
    if (requestPartial === true) session.requestPartial()
    return { partial }
  },
  async dictationStop(dictation, { sessionId }) {
    // Ended before finish() is awaited, so a second stop meanwhile finds no session and gets the
    // empty text.
    const session = dictation.endSession(textOf(sessionId))
    try {
      const result = await session?.finish()
      return result ? { text: result.text, result } : noText
    } catch (error) {
      // The last guess goes along, so that a failure at the end doesn't cost the person all the
      // words.
      return { ok: false, error: messageOf(error), text: session?.partial }
    }
  },
  dictationCancel(dictation, { sessionId }) {
    dictation.endSession(textOf(sessionId))
    return {}
  },
  async dictationTranscribeWav(dictation, { wavBase64, timestamps, ...choice }) {
    // Lays the choice of this one call over the settings without saving it. With { mode:
    // 'verbatim' } the mode changes and the language stays as set.
    const { mode, language } = changeDictationSettings(dictation.settings, choice)
    const audio = Buffer.from(textOf(wavBase64) ?? '', 'base64')
    // Leaves out modelId and quant even if the caller gave them, so one recording can't make the
    // program restart with another model.
    const wanted = { mode, language, timestamps: timestamps === true }
    return { result: await dictation.transcribe({ audio, contentType: 'audio/wav', ...wanted }) }
  },
})
