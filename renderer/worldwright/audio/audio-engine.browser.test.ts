/*
 * Measures what the audio engine plays instead of listening to it. The global AudioContext is
 * replaced by an offline one, which renders into a buffer whose loudest sample is then compared.
 * Each measurement has an engine and a recorder of its own, so no sound carries over into the
 * next.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { AudioEngine } from './audio-engine.ts'

afterEach(() => void vi.unstubAllGlobals())

/** The loudest moment of half a second in which somebody plays something. */
async function loudness(play: (engine: AudioEngine) => void): Promise<number> {
  // One channel of 22,050 samples at 44,100 a second makes the half second.
  const recorder = new OfflineAudioContext(1, 22_050, 44_100)
  // An arrow function can't be called with `new`, as the engine does. A constructor that returns
  // an object yields that object, so the engine gets the recorder.
  vi.stubGlobal('AudioContext', function record() {
    return recorder
  })
  play(new AudioEngine())
  const samples = (await recorder.startRendering()).getChannelData(0)
  return samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0)
}

const own = { bus: 'sfx', provenance: 'procedural-synth', gain: 0.4 } as const

it('sounds, the louder the more', async () => {
  const place = await loudness((engine) => engine.play({ ...own, cue: 'place' }))
  expect(place).toBeGreaterThan(0.05)
  expect(await loudness((engine) => engine.play({ ...own, cue: 'place', gain: 1 }))).toBeGreaterThan(place * 2)
  // Objects inherit a `toString`, which must not be taken for a cue; the fallback tone sounds
  // instead.
  expect(await loudness((engine) => engine.play({ ...own, cue: 'toString' }))).toBeGreaterThan(0.02)
  // The first note is scheduled at the start itself, so it is heard although the loop stops at
  // once.
  const music = await loudness((engine) => {
    engine.startAmbientLoop()
    engine.stopAmbientLoop()
  })
  expect(music).toBeGreaterThan(0.02)
})

it('is silent when sounds of unknown origin, or a bus, are switched off', async () => {
  const mod = { cue: 'third_party_mod_bgm', bus: 'music', provenance: 'mod-unverified' } as const
  const silence = await loudness((engine) => {
    expect(engine.play(mod)).toEqual({ played: false, blockedReason: 'streamer-safe-mode' })
    engine.setBusMuted('sfx', true)
    expect(engine.play({ ...own, cue: 'place' })).toEqual({ played: false, blockedReason: 'bus-muted' })
    expect(engine.getSnapshot()).toMatchObject({ streamerSafeMode: true, playedCount: 0, blockedCount: 2 })
    expect(engine.getRecordedEvents().map(({ result }) => result.blockedReason)).toEqual([
      'streamer-safe-mode',
      'bus-muted',
    ])
  })
  // Both events are refused before any oscillator is made, so the silence is exact.
  expect(silence).toBe(0)
  const loud = await loudness((engine) => {
    engine.setStreamerSafeMode(false)
    expect(engine.play(mod)).toEqual({ played: true })
  })
  expect(loud).toBeGreaterThan(0.02)
})
