/*
 * Lets the person choose the model, the language and the form of text for local dictation, and
 * download a model that isn't there. The host's state comes in as news and is the source of what
 * the controls show. A choice is sent to the host, whose reply brings back only an error or null,
 * so the controls move when the next status arrives. A download lasts from the click until its own
 * reply, and news of progress counts only in between.
 */
import { component, set, tagged } from '#platform/page/index.ts'
import type { DictationSettings } from '#shared/ipc/calls/voice.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import {
  type DictationNews,
  dictationNews,
  type KnownDictation,
  LocalDictationDownload,
  LocalDictationSetConfig,
} from '../dictation/dictation-model.ts'

interface DictationSectionShape {
  props: {}
  model: {
    /**
     * Null until the first status arrives; nothing is shown until then.
     */
    readonly host: KnownDictation | null
    /**
     * True only for a download that was begun by this section's button.
     */
    readonly isDownloading: boolean
    readonly percent: number
    /**
     * Shared by changes and downloads: the latest reply replaces it, and null clears it.
     */
    readonly error: string | null
  }
  messages: {
    Told: { news: DictationNews }
    Changed: { change: Partial<DictationSettings> }
    Settled: { error: string | null }
    ClickedDownload: {}
    Downloaded: { error: string | null }
  }
  events: {}
}
const Msg = tagged<DictationSectionShape['messages']>()

/** How the program writes down what a person says. Without the program for it there is nothing to set. */
export const DictationSection = component<DictationSectionShape>('DictationSection', {
  init: () => ({ host: null, isDownloading: false, percent: 0, error: null }),
  subscriptions: () => [dictationNews().as((news) => Msg.Told({ news }))],
  update: {
    Told: (model, { news }) => {
      if (news.kind === 'status') return set(model, { host: news.status })
      // Progress can belong to a download that was begun elsewhere, so it's ignored unless this
      // section waits for one.
      return news.kind === 'download' && model.isDownloading ? set(model, { percent: news.percent }) : model
    },
    // The model stays as it is, so a change that the host refuses doesn't show up as chosen.
    Changed: (model, { change }) => [model, LocalDictationSetConfig(change).as((error) => Msg.Settled({ error }))],
    Settled: (model, { error }) => set(model, { error }),
    ClickedDownload: (model) => {
      // The button appears only with a known host; the check also gives the type its `modelId`.
      if (!model.host) return model
      const download = LocalDictationDownload({ modelId: model.host.modelId })
      // Starts again from 0 %, since `Downloaded` leaves the old percentage standing.
      const next = set(model, { isDownloading: true, percent: 0, error: null })
      return [next, download.as((error) => Msg.Downloaded({ error }))]
    },
    Downloaded: (model, { error }) => set(model, { isDownloading: false, error }),
  },
  view: ({ model: { error, host, isDownloading, percent }, send }) => {
    if (!host?.binaryReady) return null
    const { bigInstalled, language, languages, mode, modelId, nanoInstalled } = host
    // Each model has its own flag in the status; any id other than the big one is judged by
    // `nanoInstalled`.
    const isInstalled = modelId === 'cohere-transcribe-2-2b' ? bigInstalled : nanoInstalled
    // Sends just the setting that was touched, so the others aren't overwritten with values that
    // may be out of date.
    const change = (change: Partial<DictationSettings>) => send(Msg.Changed({ change }))
    return (
      <SettingsSection
        title="Dictation"
        testId="app-settings-dictation"
        rows={[
          <Row
            key="model"
            size="settings"
            title="Model"
            subtitle={error ?? (isDownloading ? `${percent} %` : isInstalled ? undefined : 'Not downloaded')}
            subtitleTone={error ? 'alert' : 'muted'}
            control={
              <>
                {!isInstalled && (
                  <Button
                    color="secondary"
                    variant="outline"
                    size="sm"
                    loading={isDownloading}
                    onClick={() => send(Msg.ClickedDownload())}
                  >
                    Download
                  </Button>
                )}
                <SelectControl
                  value={modelId}
                  items={models}
                  disabled={isDownloading}
                  ariaLabel="Model for dictation"
                  onPicked={({ value }) => change({ modelId: models.find((model) => model.value === value)?.value })}
                />
              </>
            }
          />,
          <Row
            key="language"
            size="settings"
            title="Language"
            control={
              <SelectControl
                value={language}
                items={languages.map(({ code, label }) => ({ value: code, label }))}
                ariaLabel="Language of dictation"
                onPicked={({ value }) => change({ language: value })}
              />
            }
          />,
          <Row
            key="mode"
            size="settings"
            title="Text"
            control={
              <SelectControl
                value={mode}
                items={modes}
                ariaLabel="Text of dictation"
                onPicked={({ value }) => change({ mode: value === 'verbatim' ? value : 'clean' })}
              />
            }
          />,
        ]}
      />
    )
  },
})

/**
 * The values are the ids that the host knows. The picker looks the picked one up in here again,
 * which turns a plain string back into one of these two types.
 */
const models = [
  { value: 'cohere-transcribe-2-nano', label: 'Fast (912 MB)' },
  { value: 'cohere-transcribe-2-2b', label: 'Exact (4.3 GB)' },
] as const

/**
 * Anything picked other than “verbatim” is sent as “clean”.
 */
const modes = [
  { value: 'clean', label: 'Tidied' },
  { value: 'verbatim', label: 'Word for word' },
] as const
