import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import path from 'node:path'
import { parseArgs } from 'node:util'

/**
 * Stands in for the program that writes down speech. `installTranscribePeer` puts it into a folder, from which it is run:
 *
 *     const program = installTranscribePeer(folder, { text: 'Hello there.' })
 *     const env = { VX_QUORLIX_TRANSCRIBE_DIR: folder }
 */
export function installTranscribePeer(folder: string, script: TranscribeScript) {
  const log = path.join(folder, 'recordings.jsonl')
  const run = `#!${process.execPath}
    import(${JSON.stringify(import.meta.url)}).then((peer) => peer.serve(${JSON.stringify({ ...script, log })}))`
  mkdirSync(folder, { recursive: true })
  writeFileSync(log, '')
  writeFileSync(path.join(folder, 'quorlix-transcribe-serve'), run, { mode: 0o755 })
  writeFileSync(path.join(folder, 'cohere-asr-kernels-cuda.cu'), '')
  return {
    /** Oldest first. */
    recordings: (): readonly ReceivedRecording[] =>
      readFileSync(log, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
  }
}

/** The model's files, as the program looks for them in a home folder, with the recording that its smoke run plays. */
export function writeTranscribeModel(home: string): void {
  const folder = path.join(home, '.vantrel/models/cohere-transcribe-2/nano')
  mkdirSync(path.join(folder, 'tests/audio'), { recursive: true })
  for (const file of ['config.json', 'tokenizer.json', 'model.safetensors'])
    writeFileSync(path.join(folder, file), '{}')
  writeFileSync(path.join(folder, 'tests/audio/en_us-1671__row_000110.wav'), hum())
}

/** Half a second, as a WAV file. */
function hum(): Buffer {
  const samples = Int16Array.from({ length: 8000 }, (_, index) => 8000 * Math.sin(index / 9))
  const header = Buffer.alloc(44)
  header.write('RIFF\0\0\0\0WAVEfmt ', 'latin1')
  header.writeUInt32LE(36 + samples.byteLength, 4)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20) // samples as they are
  header.writeUInt16LE(1, 22) // channel
  header.writeUInt32LE(16_000, 24) // samples a second
  header.writeUInt32LE(32_000, 28) // bytes a second
  header.writeUInt16LE(2, 32) // bytes a sample
  header.writeUInt16LE(16, 34) // bits a sample
  header.write('data', 36, 'latin1')
  header.writeUInt32LE(samples.byteLength, 40)
  return Buffer.concat([header, Buffer.from(samples.buffer)])
}

export interface TranscribeScript {
  /** What it understands, whatever is said. */
  readonly text: string
}

export interface ReceivedRecording {
  readonly query: Readonly<Record<string, string>>
  readonly contentType: string
  readonly bytes: number
  /** The loudest sample of a raw recording. */
  readonly peak: number
  readonly model: string
  readonly quant: string
}

/** What the installed program does. */
export function serve({ log, text }: TranscribeScript & { log: string }): void {
  const flags = ['model-dir', 'kernel', 'host', 'port', 'quant', 'idle-unload', 'token'] as const
  const options = Object.fromEntries(flags.map((flag) => [flag, { type: 'string' as const }]))
  const { values } = parseArgs({ options })
  const missing = flags.filter((flag) => !values[flag])
  if (missing.length > 0) throw new Error(`missing: ${missing.join(', ')}`)

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://host')
    const answer = (status: number, body: object) => response.writeHead(status).end(JSON.stringify(body))
    if (pathname === '/health') return answer(200, { ok: true })
    if (request.headers.authorization !== `Bearer ${values.token}`) return answer(401, { error: 'wrong token' })
    if (pathname === '/v1/unload') return answer(200, {})
    if (request.method !== 'POST' || pathname !== '/v1/audio/transcriptions') return answer(404, { error: pathname })

    const audio = Buffer.concat(await Array.fromAsync(request))
    const contentType = request.headers['content-type'] ?? ''
    const isRaw = contentType === 'audio/pcm'
    if (isRaw ? audio.length % 4 !== 0 : audio.toString('latin1', 0, 4) !== 'RIFF') {
      return answer(400, { error: 'This is no recording.' })
    }
    const samples = isRaw ? new Float32Array(Uint8Array.from(audio).buffer) : new Float32Array()
    const recording: ReceivedRecording = {
      query: Object.fromEntries(searchParams),
      contentType,
      bytes: audio.length,
      peak: samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0),
      model: path.basename(values['model-dir']!),
      quant: values.quant!,
    }
    appendFileSync(log, `${JSON.stringify(recording)}\n`)
    answer(200, { text, duration: audio.length / 64_000, timing: { total_ms: 1 } })
  })
  server.listen(Number(values.port), values.host)
  process.on('SIGTERM', () => process.exit())
}
