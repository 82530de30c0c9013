/*
 * Makes sounds out of oscillators with Web Audio. A tone runs through an envelope of its own into
 * the gain node of its bus, and from there through one master gain to the speakers. play() decides
 * whether an event may sound, turns its cue into tones and records the outcome, while the ambient
 * loop hands its notes to the same tone code on a timer. The bus settings live in the engine and
 * are copied into the nodes, so they can be changed before the audio graph exists; the graph is
 * built when the first tone needs it.
 */
import type { AssetProvenance } from '../world/model.ts'
import { type Tone, tonesOfCue } from './cues.ts'

export type AudioBus = 'music' | 'sfx' | 'ambient' | 'voice'

export interface AudioEvent {
  readonly cue: string
  readonly bus: AudioBus
  readonly provenance: AssetProvenance
  /** From 0 to 1. */
  readonly gain?: number
  /** A factor for the frequencies. */
  readonly pitch?: number
}

/**
 * `played` tells that the event was let through. It is also true where the browser has no sound.
 */
export interface AudioPlayResult {
  readonly played: boolean
  readonly blockedReason?: 'streamer-safe-mode' | 'bus-muted'
}

/** A wish to hear something, and what came of it. */
export interface RecordedAudioEvent {
  readonly event: AudioEvent
  readonly result: AudioPlayResult
}

export interface AudioEngineSnapshot {
  readonly backend: 'web-audio'
  readonly streamerSafeMode: boolean
  readonly ambientRunning: boolean
  readonly buses: Readonly<Record<AudioBus, BusSettings>>
  readonly playedCount: number
  readonly blockedCount: number
}

interface BusSettings {
  readonly volume: number
  readonly muted: boolean
}

export const defaultAudioBusSettings: Readonly<Record<AudioBus, BusSettings>> = {
  music: { volume: 0.45, muted: false },
  sfx: { volume: 0.75, muted: false },
  ambient: { volume: 0.35, muted: false },
  voice: { volume: 0.85, muted: false },
}

const RECORDED_EVENTS = 100
const MASTER_GAIN = 0.85
/**
 * The main note lasts 1.35 seconds, so it has faded just before the next one begins.
 */
const LOOP_MS = 1400
/**
 * In hertz. Eight notes of 1.4 seconds each make a round of 11.2 seconds.
 */
const loopNotes = [146.83, 220, 261.63, 293.66, 329.63, 440, 392, 293.66]

/** Makes the game's sounds. The browser lets nothing sound before the first key or click; until then all is silent. */
export class AudioEngine {
  /**
   * A shallow copy is enough, since #setBus replaces the settings of a bus as a whole and never
   * writes into the shared defaults.
   */
  readonly #buses = { ...defaultAudioBusSettings }
  #isStreamerSafe: boolean
  #graph: { readonly context: AudioContext; readonly buses: ReadonlyMap<AudioBus, GainNode> } | undefined
  #loop: ReturnType<typeof setInterval> | undefined
  #note = 0
  /**
   * These go on counting after the oldest recorded events have been dropped.
   */
  readonly #counts = { playedCount: 0, blockedCount: 0 }
  readonly #recorded: RecordedAudioEvent[] = []

  constructor({ initialStreamerSafeMode = true } = {}) {
    this.#isStreamerSafe = initialStreamerSafeMode
  }

  play(event: AudioEvent): AudioPlayResult {
    const result = this.#play(event)
    this.#counts[result.played ? 'playedCount' : 'blockedCount']++
    this.#recorded.push({ event, result })
    if (this.#recorded.length > RECORDED_EVENTS) this.#recorded.shift()
    return result
  }

  getSnapshot(): AudioEngineSnapshot {
    return {
      backend: 'web-audio',
      streamerSafeMode: this.#isStreamerSafe,
      ambientRunning: this.#loop !== undefined,
      buses: { ...this.#buses },
      ...this.#counts,
    }
  }

  /** The last ones, oldest first. */
  getRecordedEvents(): readonly RecordedAudioEvent[] {
    return [...this.#recorded]
  }

  /**
   * Origin comes before volume: an unverified sound on a muted bus is reported as
   * 'streamer-safe-mode'.
   */
  #play({ cue, bus, provenance, gain = 0.35, pitch = 1 }: AudioEvent): AudioPlayResult {
    if (this.#isStreamerSafe && !isSafeAudioProvenance(provenance)) {
      return { played: false, blockedReason: 'streamer-safe-mode' }
    }
    // A volume of 0 is reported as 'bus-muted' too.
    if (levelOf(this.#buses[bus]) <= 0) return { played: false, blockedReason: 'bus-muted' }
    for (const tone of tonesOfCue(cue)) this.#playTone(bus, tone, clampUnitVolume(gain), pitch)
    return { played: true }
  }

  setBusVolume(bus: AudioBus, volume: number): void {
    this.#setBus(bus, { ...this.#buses[bus], volume: clampUnitVolume(volume) })
  }

  setBusMuted(bus: AudioBus, muted: boolean): void {
    this.#setBus(bus, { ...this.#buses[bus], muted })
  }

  /** Streamers may only let sounds through whose origin is known. */
  setStreamerSafeMode(on: boolean): void {
    this.#isStreamerSafe = on
  }

  isStreamerSafeMode(): boolean {
    return this.#isStreamerSafe
  }

  /** Slow music over a drone, until it is stopped. */
  startAmbientLoop(): void {
    // A second timer would take the place of the first in #loop, and the first could no longer be
    // stopped.
    if (this.#loop !== undefined) return
    this.#loop = setInterval(() => this.#playLoopNote(), LOOP_MS)
    // The timer fires for the first time only after 1.4 seconds.
    this.#playLoopNote()
  }

  stopAmbientLoop(): void {
    // Does nothing when no loop runs. Tones already scheduled ring out, and #note stays, so the
    // next start goes on where the melody was.
    clearInterval(this.#loop)
    this.#loop = undefined
  }

  #setBus(bus: AudioBus, settings: BusSettings): void {
    this.#buses[bus] = settings
    // Without a graph only the settings change; #openGraph reads them when it makes the nodes.
    this.#graph?.buses.get(bus)?.gain.setValueAtTime(levelOf(settings), this.#graph.context.currentTime)
  }

  #playLoopNote(): void {
    // Without a graph the note isn't counted, so the melody doesn't move on unheard.
    if (!this.#openGraph()) return
    const steady = (wave: OscillatorType, from: number, seconds: number, peak: number, delay = 0): Tone => ({
      wave,
      from,
      to: from,
      seconds,
      peak,
      delay,
      isPitched: false,
    })
    const note = loopNotes[this.#note % loopNotes.length] ?? 0
    this.#playTone('music', steady('sine', note, 1.35, 0.14))
    // Every second note gets a fifth above it, a quarter of a second late: 146.83 Hz brings 220.2
    // Hz. Every fourth brings the drone on the ambient bus. These tones don't pass through play(),
    // so they are neither counted nor recorded.
    if (this.#note % 2 === 0) this.#playTone('music', steady('triangle', note * 1.5, 0.9, 0.06, 0.25))
    if (this.#note % 4 === 0) this.#playTone('ambient', { ...steady('sine', 73.42, 2.8, 0.1), to: 82.41 })
    this.#note++
  }

  #playTone(bus: AudioBus, tone: Tone, gain = 1, pitch = 1): void {
    const { context, buses } = this.#openGraph() ?? {}
    const output = buses?.get(bus)
    // Notes of the loop haven't been through the check in #play, so a silent bus is skipped here
    // as well.
    if (!context || !output || levelOf(this.#buses[bus]) <= 0) return
    const { wave, seconds, isPitched } = tone
    // An exponential ramp can't start from or reach 0, so the floor of 30 Hz keeps both ends
    // positive. With a pitch of 0.1, a tone from 220 to 340 Hz runs from 30 to 34.
    const [from, to] = [tone.from, tone.to].map((hertz) => Math.max(30, isPitched ? hertz * pitch : hertz))
    const start = context.currentTime + tone.delay
    const end = start + seconds

    const oscillator = new OscillatorNode(context, { type: wave, frequency: from })
    // Pins the frequency at the start. The ramp runs from the event before it, so a delayed tone
    // would otherwise have begun to slide too early.
    oscillator.frequency.setValueAtTime(from ?? 0, start)
    if (to !== from) oscillator.frequency.exponentialRampToValueAtTime(to ?? 0, end)
    // A tone that begins or ends at once clicks.
    const envelope = new GainNode(context, { gain: 0.0001 })
    envelope.gain.setValueAtTime(0.0001, start)
    // The rise takes a quarter of the tone but at most 20 ms: 17.5 ms for a tone of 0.07 seconds.
    // A peak of 0.5 at a gain of 0.35 rises to 0.175, and 0.001 is the least, even at a gain of 0.
    envelope.gain.linearRampToValueAtTime(Math.max(0.001, tone.peak * gain), start + Math.min(0.02, seconds * 0.25))
    envelope.gain.exponentialRampToValueAtTime(0.0001, end)
    oscillator.connect(envelope).connect(output)
    oscillator.start(start)
    // Stops a little after the envelope has faded, so that the cut itself isn't heard.
    oscillator.stop(end + 0.02)
  }

  /** Nothing where the browser has no sound. */
  #openGraph() {
    // The browser may refuse until there has been a key or a click. The refusal is dropped,
    // because the next tone asks again.
    if (this.#graph?.context.state === 'suspended') this.#graph.context.resume().catch(() => {})
    if (this.#graph || typeof AudioContext === 'undefined') return this.#graph
    try {
      const context = new AudioContext()
      const master = new GainNode(context, { gain: MASTER_GAIN })
      master.connect(context.destination)
      const buses = new Map<AudioBus, GainNode>()
      for (const bus of ['music', 'sfx', 'ambient', 'voice'] as const) {
        const node = new GainNode(context, { gain: levelOf(this.#buses[bus]) })
        node.connect(master)
        buses.set(bus, node)
      }
      // Set only once all the buses are connected, so a failure on the way never leaves half a
      // graph behind.
      this.#graph = { context, buses }
    } catch {
      // No device to play on; the next sound tries again.
    }
    return this.#graph
  }
}

/**
 * Only this one origin is held back; every other one passes.
 */
export const isSafeAudioProvenance = (provenance: AssetProvenance) => provenance !== 'mod-unverified'

/**
 * Between 0 and 1: 1.7 becomes 1 and -2 becomes 0. NaN and the infinities have no sensible nearest
 * value and become 0.7.
 */
export const clampUnitVolume = (volume: number) => (Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 0.7)

const levelOf = ({ volume, muted }: BusSettings) => (muted ? 0 : volume)
