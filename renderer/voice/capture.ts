import captureWorklet from './capture-worklet.ts?worker&url'
import { loudness } from './samples.ts'

export interface MicrophoneOptions {
  /** Samples a second that are wanted, whatever the device gives. */
  readonly sampleRate: number
  /** How much of what was heard comes at a time. */
  readonly chunkMs: number
  readonly onChunk: (samples: Float32Array<ArrayBuffer>) => void
  /** Hears 20 times a second how loud it is: the root mean square, from 0 to 1. */
  readonly onLevel: (level: number) => void
  /** The device was unplugged, or somebody has forbidden its use: nothing more will be heard. */
  readonly onGone: () => void
  /** Lets go of the microphone, also while the browser still asks the person for it. */
  readonly signal: AbortSignal
}

export interface BrowserAudioInput {
  /** What is heard meanwhile is dropped. */
  setMuted(muted: boolean): void
  /** Gives the rest of what was heard, and lets go of the microphone. */
  stop(): Promise<void>
}

const LEVELS_PER_SECOND = 20
/** Of a browser without audio worklets. */
const SCRIPT_BLOCK_SAMPLES = 2048

/** Listens to the person. Fails with the browser's reason when there is nothing to listen with. */
export async function openMicrophone(options: MicrophoneOptions): Promise<BrowserAudioInput> {
  const { chunkMs, onChunk, onGone, onLevel, sampleRate, signal } = options
  signal.throwIfAborted()
  if (!navigator.mediaDevices) throw new Error('This page has no microphone.')
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  })
  let context: AudioContext | undefined
  let capture: Capture
  const letGo = () => {
    for (const track of stream.getTracks()) track.stop()
  }
  // Also while the browser lets no sound begin, however long that takes.
  signal.addEventListener('abort', letGo, { once: true })
  const close = async () => {
    letGo()
    if (context && context.state !== 'closed') await context.close()
  }
  try {
    signal.throwIfAborted()
    context = new AudioContext({ sampleRate })
    capture = await openCapture(context, sampleRate / LEVELS_PER_SECOND)
    await context.resume()
    signal.throwIfAborted()
  } catch (error) {
    await close()
    throw error
  }

  const chunkSamples = (sampleRate * chunkMs) / 1000
  let heard: Float32Array[] = []
  let isMuted = false
  const handOver = () => {
    const samples = joined(heard)
    heard = []
    if (samples.length > 0) onChunk(samples)
  }
  capture.onBlock = (block) => {
    onLevel(isMuted ? 0 : loudness(block))
    if (isMuted) return
    heard.push(block)
    if (lengthOf(heard) >= chunkSamples) handOver()
  }
  // Nobody hears it of a track that the program itself has stopped.
  for (const track of stream.getTracks()) track.addEventListener('ended', onGone)
  // What isn't connected to the speaker doesn't run. Nothing is heard of it.
  context.createMediaStreamSource(stream).connect(capture.node).connect(context.destination)
  const end = () => {
    capture.onBlock = () => {}
    return close()
  }
  signal.addEventListener('abort', end, { once: true })
  return {
    setMuted(muted) {
      isMuted = muted
      heard = []
    },
    async stop() {
      signal.removeEventListener('abort', end)
      letGo()
      // While the page was busy, words were heard that haven't reached it yet.
      if (context.state === 'running') await capture.finish()
      handOver()
      await end()
    },
  }
}

interface Capture {
  readonly node: AudioNode
  onBlock: (samples: Float32Array) => void
  /** Ends when all has come that was heard until now. */
  finish(): Promise<void>
}

/** Hears what goes through it, away from the page's own thread if the browser can do that. */
async function openCapture(context: AudioContext, blockSamples: number): Promise<Capture> {
  try {
    await context.audioWorklet.addModule(captureWorklet)
    const node = new AudioWorkletNode(context, 'vx-pcm-capture-processor', { processorOptions: { blockSamples } })
    const rest = Promise.withResolvers<void>()
    const finish = () => {
      node.port.postMessage(null)
      return rest.promise
    }
    const capture: Capture = { node, onBlock() {}, finish }
    node.port.onmessage = ({ data }: MessageEvent<Float32Array | null>) =>
      data ? capture.onBlock(data) : rest.resolve()
    return capture
  } catch {
    const node = context.createScriptProcessor(SCRIPT_BLOCK_SAMPLES, 1, 1)
    const capture: Capture = { node, onBlock() {}, async finish() {} }
    node.onaudioprocess = ({ inputBuffer }) => capture.onBlock(inputBuffer.getChannelData(0).slice())
    return capture
  }
}

const lengthOf = (blocks: readonly Float32Array[]) => blocks.reduce((length, block) => length + block.length, 0)

function joined(blocks: readonly Float32Array[]): Float32Array<ArrayBuffer> {
  const all = new Float32Array(lengthOf(blocks))
  let at = 0
  for (const block of blocks) {
    all.set(block, at)
    at += block.length
  }
  return all
}
