import type { SmokePage } from './smoke-page.ts'

/**
 * Gives the page another microphone while `work` runs: one that plays a recording, or none. Computers that check the
 * program have none that anybody speaks into.
 */
export async function withMicrophone<Result>(
  page: SmokePage,
  recording: Buffer | null,
  work: () => Promise<Result>,
): Promise<Result> {
  const listen = recording ? `(${playRecording})('${recording.toString('base64')}')` : noMicrophone
  await page.run(`void (navigator.mediaDevices.getUserMedia = ${listen})`)
  try {
    return await work()
  } finally {
    await page.run('void delete navigator.mediaDevices.getUserMedia') // the browser's own stands behind it
  }
}

const noMicrophone = `async () => { throw new DOMException('Nobody speaks in a smoke run.', 'NotFoundError') }`

/** The recording begins when somebody listens. */
const playRecording = `(recording) => async () => {
  const context = new AudioContext()
  const bytes = Uint8Array.from(atob(recording), (letter) => letter.charCodeAt(0))
  const source = new AudioBufferSourceNode(context, { buffer: await context.decodeAudioData(bytes.buffer) })
  const microphone = context.createMediaStreamDestination()
  source.connect(microphone)
  source.start()
  return microphone.stream
}`
