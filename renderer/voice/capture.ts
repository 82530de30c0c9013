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
  /** Lets go of the microphone, also while the browser still asks the person for it. */
  readonly signal: AbortSignal
}

export interface Microphone {
  /** What is heard meanwhile is dropped. */
  setMuted(muted: boolean): void
  /** Gives the rest of what was heard, and lets go of the microphone. */
  stop(): Promise<void>
}

const levelsPerSecond = 20

/** Listens to the person. Fails with the browser's reason when there is nothing to listen with. */
export async function openMicrophone(options: MicrophoneOptions): Promise<Microphone> {
  const { chunkMs, onChunk, onLevel, sampleRate, signal } = options
  signal.throwIfAborted()
  if (!navigator.mediaDevices) throw new Error('This page has no microphone.')
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  })
  let context: AudioContext | undefined
  const close = async () => {
    for (const track of stream.getTracks()) track.stop()
    if (context && context.state !== 'closed') await context.close()
  }
  try {
    signal.throwIfAborted()
    context = new AudioContext({ sampleRate })
    await context.audioWorklet.addModule(captureWorklet)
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
  const capture = new AudioWorkletNode(context, 'vantrel-capture', {
    processorOptions: { blockSamples: sampleRate / levelsPerSecond },
  })
  capture.port.onmessage = ({ data: block }: MessageEvent<Float32Array>) => {
    onLevel(isMuted ? 0 : loudness(block))
    if (isMuted) return
    heard.push(block)
    if (heard.length * block.length >= chunkSamples) handOver()
  }
  // What isn't connected to the speaker doesn't run. Nothing is heard of it.
  context.createMediaStreamSource(stream).connect(capture).connect(context.destination)
  const end = () => {
    capture.port.onmessage = null
    return close()
  }
  signal.addEventListener('abort', end, { once: true })
  return {
    setMuted(muted) {
      isMuted = muted
      heard = []
    },
    stop() {
      signal.removeEventListener('abort', end)
      handOver()
      return end()
    },
  }
}

function joined(blocks: readonly Float32Array[]): Float32Array<ArrayBuffer> {
  const all = new Float32Array(blocks.reduce((length, block) => length + block.length, 0))
  let at = 0
  for (const block of blocks) {
    all.set(block, at)
    at += block.length
  }
  return all
}
