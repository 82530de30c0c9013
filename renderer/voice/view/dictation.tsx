/*
 * Carries a dictation from the click to the text in the composer, and gives its children the state
 * and the callbacks to show it. A toggle leads from rest to “starting”, and the host's answer to
 * “dictating”, to a download or to an error. The microphone is heard just as long as the state is
 * one of the first two, so leaving them ends the listening. Stopping a running dictation asks the
 * host for the text and waits in “transcribing”; cancelling goes straight back to rest.
 */
import type { ComponentChildren } from 'preact'
import { component, every, type Next, once, set, tagged } from '#platform/page/index.ts'
import type { DictationStatus } from '#shared/contracts/status.ts'
import type { DictatedText } from '../dictation/dictate.ts'
import {
  type DictationNews,
  dictationNews,
  type Heard,
  InsertDictatedText,
  LocalDictationDownload,
  LocalDictationStop,
  listening,
} from '../dictation/dictation-model.ts'

/** The host keeps no more of one dictation than two minutes. */
const LONGEST_MS = 119_000

/** What the composer shows of it. */
export interface DictationView {
  readonly voiceDictates: true
  /**
   * Coarser than the state within: starting, transcribing and downloading show as “dictating”,
   * too, and the note tells them apart.
   */
  readonly voiceState: 'off' | 'dictating' | 'error'
  /** From 0 to 1. */
  readonly voiceLevel: number
  readonly voicePartial: string
  /** What is being waited for. */
  readonly voiceNote?: string
  readonly voiceError: string | null
  /**
   * True while neither a stop nor a cancellation would do anything.
   */
  readonly voiceBusy: boolean
  readonly onToggledDictation: () => void
  readonly onStoppedVoice: () => void
  readonly onCancelledDictation: () => void
}

interface DictationShape {
  props: {
    /** A conversation by voice has begun, so that the dictation ends. */
    inCall: boolean
    /** Gets null where the program can't dictate. */
    children: (dictation: DictationView | null) => ComponentChildren
  }
  model: {
    /**
     * Null until the first status arrives; the children get null until then.
     */
    readonly host: DictationStatus | null
    /**
     * A failure has no state of its own: it's “idle” with an error beside it.
     */
    readonly state: 'idle' | 'starting' | 'dictating' | 'transcribing' | 'downloading'
    readonly level: number
    readonly partial: string
    readonly percent: number
    readonly error: string | null
  }
  messages: {
    Told: { news: DictationNews }
    Heard: { heard: Heard }
    LocalDictationToggled: {}
    /** Ends it, and takes away what it says. */
    LocalDictationStopped: {}
    /** Throws away what was said. */
    LocalDictationCancelled: {}
    LocalDictationSettled: DictatedText
    LocalDictationDownloadSettled: { error: string | null }
  }
  events: {}
}
const Msg = tagged<DictationShape['messages']>()

/**
 * Also clears the error, so whoever ends with one must put it after this. Host and percentage
 * aren't touched.
 */
const atRest = { state: 'idle', level: 0, partial: '', error: null } as const

/** Writes what the person says into the composer, which stands within it. */
export const Dictation = component<DictationShape>('Dictation', {
  init: () => ({ ...atRest, host: null, percent: 0 }),
  // Asked again as state and props change. Listening is the same for “starting” and “dictating”,
  // so it goes on when the host says yes. The time limit counts only from then, and stopping ends
  // it.
  subscriptions: ({ state }, { inCall }) => [
    inCall && once('voice/CallBegan', Msg.LocalDictationStopped()),
    dictationNews().as((news) => Msg.Told({ news })),
    (state === 'starting' || state === 'dictating') && listening().as((heard) => Msg.Heard({ heard })),
    state === 'dictating' && every('voice/LongestDictation', LONGEST_MS, () => Msg.LocalDictationStopped()),
  ],
  update: {
    Told: (model, { news }) => {
      if (news.kind === 'status') return set(model, { host: news.status })
      // Other windows dictate and download, too.
      if (news.kind === 'download') return model.state === 'downloading' ? set(model, { percent: news.percent }) : model
      // Words that come late, after a stop or a cancellation, are dropped here.
      if (model.state !== 'dictating') return model
      if (news.kind === 'partial') return set(model, { partial: news.text })
      // The remaining kind is a final text: the host has ended the dictation by itself, so nothing
      // more is asked of it.
      return [set(model, atRest), InsertDictatedText({ text: news.text })]
    },
    Heard: (model, { heard }) => {
      // Has to come before the `in` below, which throws on a string.
      if (heard === 'no more') return stop(model)
      if ('level' in heard) return set(model, { level: heard.level })
      const { error, needsDownload, ok } = heard.start
      if (ok) return set(model, { state: 'dictating' })
      // Without a known host there is no model id to download, so even a missing model is shown as
      // an error.
      if (!needsDownload || !model.host) return set(model, { ...atRest, error })
      const download = LocalDictationDownload({ modelId: model.host.modelId })
      return [
        set(model, { state: 'downloading', percent: 0 }),
        download.as((error) => Msg.LocalDictationDownloadSettled({ error })),
      ]
    },
    // After an error the state is “idle”, so the next click clears it and starts anew.
    LocalDictationToggled: (model) =>
      model.state === 'idle' ? set(model, { ...atRest, state: 'starting' }) : stop(model),
    LocalDictationStopped: stop,
    // Whoever listens no more drops what was heard.
    LocalDictationCancelled: (model) => (isStoppable(model) ? set(model, atRest) : model),
    // Only the error matters here; null leaves the dictation plainly at rest.
    LocalDictationSettled: (model, { error }) => set(model, { ...atRest, error }),
    LocalDictationDownloadSettled: (model, { error }) => set(model, { ...atRest, error }),
  },
  view: ({ model, props, send }) => {
    const { error, host, level, partial, state } = model
    if (!host?.binaryReady) return props.children(null)
    return props.children({
      voiceDictates: true,
      voiceState: error ? 'error' : state === 'idle' ? 'off' : 'dictating',
      voiceLevel: level,
      voicePartial: partial,
      voiceNote: noteOf(model),
      voiceError: error,
      voiceBusy: !error && !isStoppable(model),
      onToggledDictation: () => send(Msg.LocalDictationToggled()),
      onStoppedVoice: () => send(Msg.LocalDictationStopped()),
      onCancelledDictation: () => send(Msg.LocalDictationCancelled()),
    })
  },
})

/** A text that is being written, or a model that comes, isn't stopped any more. */
function stop(model: DictationShape['model']): Next<DictationShape> {
  // Only here can there be words to write. From “starting” it goes to rest without any text, and a
  // second stop during “transcribing” changes nothing, so the host isn't asked twice.
  if (model.state === 'dictating') {
    return [set(model, { state: 'transcribing', level: 0 }), LocalDictationStop().as(Msg.LocalDictationSettled)]
  }
  return isStoppable(model) ? set(model, atRest) : model
}

/**
 * True for “idle” as well, so that a stop or a cancellation also clears an error that still shows.
 */
const isStoppable = ({ state }: DictationShape['model']) => state !== 'transcribing' && state !== 'downloading'

function noteOf({ percent, state }: DictationShape['model']): string | undefined {
  if (state === 'starting') return 'Starting local dictation…'
  if (state === 'transcribing') return 'Transcribing…'
  if (state === 'downloading') return `Downloading Cohere Transcribe 2 (${percent}%)…`
}
