/*
 * Connects the page to the host's dictation: its status and events come in through one
 * subscription, the microphone through another. While `listening` is subscribed, a recorder runs
 * and is also kept in `running`, where the stop command finds it. Stopping has to come before the
 * subscription ends, because ending it cancels what is still being recorded. Dictated text goes to
 * the composer by one function, whether it comes from a stop or from the insert command.
 */
import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import type { DictationModelId, DictationStatus } from '#shared/contracts/status.ts'
import type { DictationSettings } from '#shared/ipc/calls/voice.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { list, number, oneOf, recordReader, text } from '#shared/json/readers.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'
import { prefillComposer } from '../../session/composer-bridge.ts'
import { type DictatedText, type DictationStart, LocalDictationRecorder } from './dictate.ts'

export interface KnownDictation extends DictationStatus {
  readonly languages: readonly { readonly code: string; readonly label: string }[]
}

/** What the host tells of dictation: first how it stands, then what happens. */
export type DictationNews =
  | { readonly kind: 'status'; readonly status: KnownDictation }
  | { readonly kind: 'partial'; readonly text: string }
  /** The host has ended the dictation by itself. */
  | { readonly kind: 'final'; readonly text: string }
  | { readonly kind: 'download'; readonly percent: number }

export const dictationNews = subscription<DictationNews>('voice/DictationNews', (emit) => {
  // The first answer and later status events pass through the same decoder. What it can't read is
  // dropped, so listeners keep the last status they got.
  const tellStatus = (told: unknown) => {
    const status = decodeDictationStatus(told)
    if (status) emit({ kind: 'status', status })
  }
  Effect.runPromise(askHost('dictationGetStatus')).then(({ status }) => tellStatus(status))
  return getIdeBridge()?.onIdeEvent?.((told) => {
    const news = recordOf(told)
    // The bridge carries other kinds of events too. For those `event` stays undefined and none of
    // the conditions below holds.
    const event = news?.kind === 'dictation_event' ? recordOf(news.event) : undefined
    if (event?.kind === 'status') tellStatus(event.status)
    if (event?.kind === 'partial' || event?.kind === 'final') {
      emit({ kind: event.kind, text: textOf(event.text) ?? '' })
    }
    if (event?.kind === 'download_progress') {
      emit({ kind: 'download', percent: number()(recordOf(event.progress)?.percent) })
    }
  })
})

/** Null for what is no such status. */
export function decodeDictationStatus(told: unknown): KnownDictation | null {
  // The host's answer is untyped here, so each field is checked by itself and gets a plain value
  // when it doesn't fit. The readers are constants declared further down, so this can't be called
  // while the module is still loading.
  const status = recordOf(told)
  if (!status) return null
  // Gives the id just for a model whose `installed` is exactly true, so a model that is listed but
  // not yet downloaded doesn't count.
  const installed = list((model) => (recordOf(model)?.installed === true ? textOf(recordOf(model)?.id) : null))
  const models = installed(status.models)
  return {
    binaryReady: status.binaryReady === true,
    nanoInstalled: models.includes('cohere-transcribe-2-nano'),
    bigInstalled: models.includes('cohere-transcribe-2-2b'),
    languages: listOf(status.languages, readLanguage),
    ...readConfig(status.config),
  }
}

const readLanguage = recordReader<KnownDictation['languages'][number]>({ code: text(), label: text() })

const readConfig = recordReader<Pick<DictationStatus, 'mode' | 'language' | 'modelId'>>({
  mode: oneOf(['clean', 'verbatim'], 'clean'),
  language: (told) => textOf(told) ?? 'auto',
  modelId: oneOf(['cohere-transcribe-2-nano', 'cohere-transcribe-2-2b'], 'cohere-transcribe-2-nano'),
})

/** The one that runs in this page. */
let running: LocalDictationRecorder | null = null

/**
 * A start that succeeded or failed, the loudness from 0 to 1, or the end of the microphone.
 */
export type Heard = { readonly start: DictationStart } | { readonly level: number } | 'no more'

/** Listens to the person. Whoever stops this without `LocalDictationStop` drops what was said. */
export const listening = subscription<Heard>('voice/Listening', (emit) => {
  const dictation = new LocalDictationRecorder({
    // Speech gives small levels, so they are stretched and capped: 0.1 becomes 0.6, and from about
    // 0.17 on the meter is full.
    level: (level) => emit({ level: Math.min(1, level * 6) }),
    gone: () => emit('no more'),
    // Losing the host to another window is told as a failed start, so listeners meet one shape for
    // both failures.
    lost: (error) => emit({ start: { ok: false, needsDownload: false, error } }),
  })
  running = dictation
  dictation.started.then((start) => emit({ start }))
  // After a stop the recorder has already let go of its microphone, so this cancel doesn't discard
  // the session on the host.
  return () => dictation.cancel()
})

/** Writes what was said behind what stands in the composer. */
export const LocalDictationStop = command<{}, DictatedText>('vantrel/LocalDictationStop', () =>
  Effect.promise(async () => {
    // Needs a `listening` that has begun before. The recorder stays in `running` afterwards, and a
    // second stop gives an empty text.
    const dictated = await running!.stop()
    // The text is inserted even when an error comes with it, so what was understood isn't lost.
    insertDictated(dictated.text)
    return dictated
  }),
)

export const InsertDictatedText = command<{ text: string }>('voice/InsertDictatedText', ({ text }) =>
  Effect.sync(() => insertDictated(text)),
)

function insertDictated(text: string) {
  // Blank text would change the composer for nothing. Other text is passed on untrimmed.
  if (text.trim()) prefillComposer(text, true)
}

/** Gives the reason when it fails. */
export const LocalDictationDownload = command<{ modelId: DictationModelId }, string | null>(
  'vantrel/LocalDictationDownload',
  (wanted) => Effect.map(askHost('dictationDownloadModel', wanted), ({ error }) => error ?? null),
)

export const LocalDictationSetConfig = command<Partial<DictationSettings>, string | null>(
  'vantrel/LocalDictationSetConfig',
  (change) => Effect.map(askHost('dictationSetConfig', change), ({ error }) => error ?? null),
  { mode: 'queue' },
)
