/*
 * Switches music and safe audio for the session, and tries out a sound of a mod. Both switches
 * start from the present state, tell the sound player first and patch the state after it, so an
 * exception there leaves the shown state as it was.
 */
import type { WorldwrightSession } from './session.ts'

export function toggleMusic(session: WorldwrightSession): void {
  const musicPlaying = !session.state.musicPlaying
  if (musicPlaying) session.sound.startAmbientLoop()
  else session.sound.stopAmbientLoop()
  session.patch({ musicPlaying })
  if (musicPlaying) session.notify('Music on')
}

/** Streamers may only let sounds through whose origin is known. */
export function toggleStreamerSafeMode(session: WorldwrightSession): void {
  // From the initial `true`, a call gives `false` and ends in the warning.
  const streamerSafeMode = !session.state.streamerSafeMode
  session.sound.setStreamerSafeMode(streamerSafeMode)
  session.patch({ streamerSafeMode })
  if (streamerSafeMode) session.notify('Safe audio on. Unverified mod audio is blocked.')
  else session.notify('Safe audio off', 'warn')
}

export function testUnverifiedModAudio(session: WorldwrightSession): void {
  const track = { cue: 'third_party_mod_bgm', bus: 'music', provenance: 'mod-unverified', gain: 0.3 } as const
  if (session.sound.play(track).played) session.notify('Mod audio played. Safe audio is off.')
  else session.notify('Safe audio blocked this mod track', 'warn')
}
