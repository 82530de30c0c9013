/*
 * Replaces `getUserMedia` with a generated tone, and tells a test whether it was opened or is
 * still on.
 */
import { onTestFinished, vi } from 'vitest'

/** A microphone that hears a tone, until the test ends. */
export function hummingMicrophone() {
  const context = new AudioContext()
  const tone = new OscillatorNode(context, { frequency: 440 })
  const microphone = context.createMediaStreamDestination()
  tone.connect(microphone)
  tone.start()
  const opened: MediaStream[] = []
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    await context.resume()
    // A clone for each caller, so that stopping one leaves the source alive for the next.
    const stream = microphone.stream.clone()
    opened.push(stream)
    return stream
  })
  onTestFinished(async () => {
    vi.restoreAllMocks()
    await context.close()
  })
  /** Whether anyone still listens. */
  const isOn = () => opened.some((stream) => stream.getTracks().some(({ readyState }) => readyState === 'live'))
  const unplug = () => {
    for (const track of opened.flatMap((stream) => stream.getTracks())) {
      track.stop()
      // `stop()` by itself fires no `ended`, which a device that is pulled out does.
      track.dispatchEvent(new Event('ended'))
    }
  }
  return { isOn, unplug, wasOpened: () => opened.length > 0 }
}
