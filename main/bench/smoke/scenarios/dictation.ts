import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { isFilledFile } from '../../../local-servers/filled-file.ts'
import { resolveTranscribePaths } from '../../../voice/dictation/transcribe-program.ts'
import { withMicrophone } from '../microphone.ts'
import type { SmokeHost } from '../smoke-host.ts'
import { element, patienceMs, type SmokePage } from '../smoke-page.ts'

/** A recording that lies with the model, and what is said in it. */
const recordingFile = '.vantrel/models/cohere-transcribe-2/nano/tests/audio/en_us-1671__row_000110.wav'
/**
 * Compared with `includes`, so words around it don't matter, but case and spelling do.
 */
const sentence = 'Congress began funding the Obscenity Initiative in fiscal 2005'
const modelId = 'cohere-transcribe-2-nano'

/** A known recording is written down, once as a file, and once as if a person spoke it into the composer. */
export async function runDictationSmoke(host: SmokeHost, page: SmokePage) {
  const { places } = host.localServers
  const wavPath = path.join(places.homeDir, recordingFile)
  const { binaryPath } = resolveTranscribePaths(places)
  // Looked at before anything is asked of the window. `binaryPath` stays null in this result.
  if (!isFilledFile(wavPath)) return { ...nothingHeard, wavPath, error: `Test WAV not found at ${wavPath}` }
  try {
    return { ...(await transcribe(page, await readFile(wavPath))), wavPath, binaryPath }
  } catch (error) {
    // Drops what was found before the error and keeps just its message.
    return { ...nothingHeard, wavPath, error: messageOf(error) }
  }
}

/**
 * Holds a failing value for the fields that `transcribe` reports. A field added there belongs here
 * too.
 */
const nothingHeard = {
  ok: false,
  binaryReady: false,
  binaryPath: null,
  nanoInstalled: false,
  configRoundTripOk: false,
  transcribedText: null,
  transcriptMatched: false,
  durationSec: null,
  totalMs: null,
  composerButtonFound: false,
  composerInsertedText: null,
  composerInsertionMatched: false,
}

async function transcribe(page: SmokePage, recording: Buffer) {
  const told = await page.invoke('dictationGetStatus')
  // Caught in `runDictationSmoke`, where the message becomes `error`.
  if (!told) throw new Error('Desktop IDE bridge unavailable')
  const status = recordOf(told.status)
  // All values in here count towards `ok` through `Object.values`, so a field that should merely
  // be reported belongs in `parts`.
  const facts = {
    binaryReady: status?.binaryReady === true,
    nanoInstalled: listOf(status?.models, recordOf).some(({ id, installed }) => id === modelId && installed === true),
    configRoundTripOk: await changeSettings(page, recordOf(status?.config) ?? {}),
  }
  const wanted = { wavBase64: recording.toString('base64'), mode: 'clean', language: 'auto', timestamps: true }
  const answer = await page.invoke('dictationTranscribeWav', wanted)
  const result = recordOf(answer?.result)
  const transcribedText = textOf(result?.text) ?? null
  // Dictation is tried only when the file gave some text. Otherwise the null or empty text is
  // passed on and the match below is false.
  const composerInsertedText = transcribedText && (await dictate(page, recording))
  const parts = {
    ...facts,
    composerButtonFound: await page.has('vx-composer-voice'),
    transcribedText,
    transcriptMatched: transcribedText?.includes(sentence) === true,
    durationSec: numberOf(result?.duration) ?? null,
    totalMs: numberOf(recordOf(result?.timing)?.total_ms) ?? null,
    composerInsertedText,
    composerInsertionMatched: composerInsertedText?.includes(sentence) === true,
  }
  const ok =
    Object.values(facts).every((isRight) => isRight) && parts.transcriptMatched && parts.composerInsertionMatched
  // `error` speaks of the WAV request alone. When just the composer went wrong it is null, and
  // `composerInsertionMatched` tells.
  return { ok, ...parts, error: answer?.ok === true ? null : (textOf(answer?.error) ?? 'transcription failed') }
}

/** The person's own settings are back afterwards. */
async function changeSettings(page: SmokePage, before: JsonRecord): Promise<boolean> {
  // Counts as changed when the answer repeats both values, not merely when it says `ok`.
  const change = async ({ language, mode }: JsonRecord) => {
    const answer = await page.invoke('dictationSetConfig', { mode, language })
    const config = recordOf(recordOf(answer?.status)?.config)
    return answer?.ok === true && config?.mode === mode && config?.language === language
  }
  const isChanged = await change({ mode: 'verbatim', language: 'en' })
  // Restoring stands on the left of `&&` on purpose: the other way round, a failed change would
  // skip it and leave the test's settings behind.
  return (await change(before)) && isChanged
}

/** Gives what stands in the composer then. */
const dictate = (page: SmokePage, recording: Buffer) =>
  withMicrophone(page, recording, async () => {
    // Empties the composer, so that the text read at the end comes from this recording.
    await page.write('')
    await page.click('vx-composer-voice', patienceMs)
    const listens = `${element('composer-voice-bar')}?.dataset.voiceState === 'dictating'`
    // Waits for the state and the visible wording together, since the time to speak is counted
    // from here.
    await page.until(`${listens} && ${element('composer-voice-status')}?.textContent === 'Dictating…'`, patienceMs)
    // Half a second more than the recording lasts, so its end isn't cut off. A file of 320,044
    // bytes at 32,000 bytes a second gives about 10,001 ms, so the wait is about 10,501 ms; the
    // header's few bytes are counted in.
    await wait(lengthMs(recording) + 500)
    await page.click('vx-composer-voice')
    // Reads `value` from a form field and `textContent` from an editable element, whichever the
    // composer is.
    return page.until<string>(
      `((field) => (field?.value ?? field?.textContent)?.trim())(${element('app-input')})`,
      patienceMs,
    )
  })

/** How long a WAV file plays: its header tells how many bytes a second takes. */
const lengthMs = (wav: Buffer) => (wav.length / wav.readUInt32LE(28)) * 1000
