import { set } from '#platform/page/index.ts'
import {
  type Answer,
  FetchApiKeys,
  FetchCredits,
  FetchEarnStatus,
  FetchForgeJobs,
  FetchOverview,
  FetchTopology,
} from './commands.ts'
import { noticeText } from './labels.ts'
import {
  Event,
  type LoadName,
  type MeshNotice,
  type MeshPageModel,
  type MeshStep,
  Msg,
  type Work,
} from './page-shape.ts'
import type { MeshPageTab } from './tabs.ts'

const loads = {
  overview: () => FetchOverview().as((answer) => Msg.SettledOverview({ answer })),
  earn: () => FetchEarnStatus().as((answer) => Msg.SettledEarnStatus({ answer })),
  topology: () => FetchTopology().as((answer) => Msg.SettledTopology({ answer })),
  jobs: () => FetchForgeJobs().as((answer) => Msg.SettledForgeJobs({ answer })),
  keys: () => FetchApiKeys().as((answer) => Msg.SettledApiKeys({ answer })),
  credits: () => FetchCredits().as((answer) => Msg.SettledCredits({ answer })),
} satisfies Record<LoadName, unknown>

/**
 * Asks the cloud how things are. What is known stays until it answers. After a change this is needed also where the change
 * is shown already: an answer from before it may still be on its way, and is dropped for the new one.
 */
export const load = (model: MeshPageModel, ...names: readonly LoadName[]): MeshStep => [
  set(model, { loading: [...new Set([...model.loading, ...names])] }),
  ...names.map((name) => loads[name]()),
]

/** Takes what the cloud has told. */
export function loaded<Value>(
  model: MeshPageModel,
  name: LoadName,
  { value, error }: Answer<Value>,
  changes: (value: Value) => Partial<MeshPageModel>,
): MeshPageModel {
  const ended = set(model, {
    loading: model.loading.filter((other) => other !== name),
    failures: { ...model.failures, [name]: error && noticeText(error) },
  })
  if (value !== undefined) return set(ended, changes(value))
  // Where nothing is known yet, the reason stands in its place.
  return model[name] === null ? ended : set(ended, { notice: failure(error) })
}

export const goTo = (model: MeshPageModel, tab: MeshPageTab, notice: MeshNotice | null = null): MeshStep => [
  set(model, { tab, notice }),
  Event.ChoseTab({ tab }),
]

/** Something begins that the person has asked for. */
export const begin = (model: MeshPageModel, work: Work): MeshPageModel =>
  set(model, { notice: null, working: [...model.working, work] })

export const end = (model: MeshPageModel, work: Work, notice: MeshNotice): MeshPageModel =>
  set(model, { notice, working: model.working.filter((other) => other !== work) })

export const success = (text: string): MeshNotice => ({ tone: 'success', text })
export const info = (text: string): MeshNotice => ({ tone: 'info', text })
export const failure = (reason = 'That could not be done.', tone: 'danger' | 'warning' = 'danger'): MeshNotice => ({
  tone,
  text: noticeText(reason),
})
