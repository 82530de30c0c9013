/*
 * Keeps one transcription program running and sends recordings to it over local HTTP. A recording
 * first makes sure that the program runs with the wanted model and quant, which may mean stopping
 * it and starting it anew. The answer is then parsed and given back with a text that is always a
 * string. The address of the running program is remembered together with its model and quant, and
 * it is forgotten when the program exits, restarts or is closed.
 */
import { randomBytes } from 'node:crypto'
import path from 'node:path'
import type { DictationSettings, Transcript } from '#shared/ipc/calls/voice.ts'
import { type JsonRecord, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import type { DesktopLogger } from '../../base/logger.ts'
import { HttpSidecarSupervisor, localRoot } from '../../base/processes/sidecar.ts'
import type { SearchPlaces } from '../../models/search-places.ts'
import type { TranscribeModelFiles } from './model-files.ts'
import { resolveTranscribePaths, type TranscribePaths, transcribeProgram } from './transcribe-program.ts'

/** After so long without a recording the program gives the model's memory back. */
const idleUnloadSeconds = 120
/**
 * Covers sending the audio and reading the whole answer, but not the start of the program, which
 * is awaited before.
 */
const longestAnswerMs = 60_000

export interface Recording extends DictationSettings {
  readonly audio: Uint8Array<ArrayBuffer>
  /** `audio/pcm`: samples of 32 bits, 16,000 a second. */
  readonly contentType: 'audio/pcm' | 'audio/wav'
  readonly timestamps?: boolean
}

/**
 * `key` is model and quant in one string and `root` is the address that belongs to them. They are
 * set together, so an address is never used for another model.
 */
interface Running {
  readonly key: string
  readonly root: string
}

/** The program that writes down speech. It runs from the first recording on, with one model at a time. */
export class TranscribeLocalSupervisor {
  readonly #places: SearchPlaces
  readonly #models: TranscribeModelFiles
  readonly #logger: Pick<DesktopLogger, 'info' | 'warn'>
  /** Only this run of the program may use the server. */
  readonly #token = randomBytes(24).toString('hex')
  /**
   * Polls the program's health with the token that the program gets on its command line and that
   * each recording carries. All three have to agree.
   */
  readonly #sidecar: HttpSidecarSupervisor<true, string>
  #running: Running | null = null

  constructor(places: SearchPlaces, models: TranscribeModelFiles, logger: Pick<DesktopLogger, 'info' | 'warn'>) {
    this.#places = places
    this.#models = models
    this.#logger = logger
    this.#sidecar = new HttpSidecarSupervisor({
      name: transcribeProgram,
      runName: transcribeProgram,
      // Only `ok: true` counts as healthy. Anything else becomes null, also a plain false.
      parseHealth: (answer) => recordOf(answer)?.ok === true || null,
      healthHeaders: { authorization: `Bearer ${this.#token}` },
      dataFolder: path.join(places.homeDir, '.vantrel'),
      healthPollMs: 100,
      bootTimeoutMs: 30_000,
      stopTimeoutMs: 2000,
    })
  }

  resolvePaths(): TranscribePaths {
    return resolveTranscribePaths(this.#places)
  }

  /** Gives the program's address once it's ready with this model. */
  async ensureRunning({ modelId, quant }: Pick<DictationSettings, 'modelId' | 'quant'>): Promise<string> {
    // For example 'cohere-transcribe-2-nano:q8_0'. Mode and language aren't part of it, as they go
    // along with each recording and need no restart.
    const key = `${modelId}:${quant}`
    // Both checks are needed: the process has to be alive, and it has to be the one with this
    // model and quant.
    if (this.#sidecar.isRunning && this.#running?.key === key) return this.#running.root
    return this.#sidecar.runSingleFlight(key, async (signal) => {
      const root = await this.#start(modelId, quant, signal)
      // Reached only when the health check has passed. A start that failed leaves nothing behind
      // to be reused.
      this.#running = { key, root }
      return root
    })
  }

  async transcribe(recording: Recording): Promise<Transcript & JsonRecord> {
    // Done for each recording, so a program that has exited since the last one is started again
    // here.
    const root = await this.ensureRunning(recording)
    const query = new URLSearchParams({
      mode: recording.mode,
      language: recording.language,
      response_format: 'verbose_json',
      ...(recording.timestamps && { timestamps: 'word' }),
    })
    const { body, ok, status } = await this.#post(`${root}/v1/audio/transcriptions?${query}`, recording)
    // Parsed before the status is looked at, so that an error answer in JSON can be quoted in
    // full. What isn't JSON is cut to 200 characters.
    const answer = parseRecord(body)
    if (!answer) {
      throw new Error(`Invalid JSON from ${transcribeProgram} (${status}): ${body.slice(0, 200)}`)
    }
    if (!ok) throw new Error(`HTTP ${status}: ${JSON.stringify(answer)}`)
    // The other fields pass through as they came. An answer without a text gives ''.
    return { ...answer, text: textOf(answer.text) ?? '' }
  }

  /** For good. */
  async close(): Promise<void> {
    this.#running = null
    await this.#sidecar.close()
  }

  async #post(url: string, { audio, contentType }: Recording) {
    try {
      const headers = { authorization: `Bearer ${this.#token}`, 'content-type': contentType }
      const signal = AbortSignal.timeout(longestAnswerMs)
      const response = await fetch(url, { method: 'POST', headers, body: audio, signal })
      // The body is read inside the try, so running out of time while it arrives is reported as a
      // timeout too.
      return { body: await response.text(), ok: response.ok, status: response.status }
    } catch (error) {
      // AbortSignal.timeout rejects with an error of this name. It gets a readable message and
      // keeps the original as its cause, while other errors pass unchanged.
      const isLate = error instanceof Error && error.name === 'TimeoutError'
      throw isLate ? new Error('Transcription request timed out', { cause: error }) : error
    }
  }

  async #start(modelId: DictationSettings['modelId'], quant: string, signal: AbortSignal): Promise<string> {
    // Forgotten before the old process is stopped, so no failure further down leaves its address
    // in place.
    this.#running = null
    // The old process has to end before the next one starts, as only one model is held at a time.
    await this.#sidecar.stopProcess()
    const { backend, binaryPath, kernelPath } = this.resolvePaths()
    if (backend === 'none' || !binaryPath || !kernelPath)
      throw new Error(`${transcribeProgram} is not on this computer.`)
    // Checked before the spawn, so a missing model gives a clear message and not a program that
    // never becomes healthy.
    if (!(await this.#models.isInstalled(modelId))) throw new Error(`Model ${modelId} is not installed yet`)
    // Looked up for each start, so the address can change from one run to the next.
    const port = await this.#sidecar.findFreePort()
    const root = localRoot(port)
    this.#logger.info('quorlix', `Starting ${transcribeProgram} (${modelId}, ${quant}) on ${root}`)
    await this.#sidecar.spawnAndWaitForHealth(
      {
        command: binaryPath,
        args: [
          ...['--model-dir', this.#models.folderOf(modelId)],
          ...['--kernel', kernelPath],
          ...['--host', '127.0.0.1'],
          ...['--port', `${port}`],
          ...['--quant', quant],
          ...['--idle-unload', `${idleUnloadSeconds}`],
          ...['--token', this.#token],
        ],
        port,
        env: this.#places.env,
        // Clears the address whatever the reason for the exit, so the next recording starts the
        // program again. An exit with code 0 isn't logged.
        onExit: (code, exitSignal) => {
          this.#running = null
          if (code !== 0) this.#logger.warn('quorlix', `${transcribeProgram} exited (code=${code}, sig=${exitSignal})`)
        },
      },
      signal,
    )
    return root
  }
}
