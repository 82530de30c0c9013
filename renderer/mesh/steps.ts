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
import { shortReason } from './labels.ts'
import { Event, type LoadName, type MeshPageModel, type MeshStep, Msg, type Notice, type Work } from './page-shape.ts'
import type { MeshTab } from './tabs.ts'

const loads = {
  overview: () => FetchOverview().as((answer) => Msg.GotOverview({ answer })),
  earn: () => FetchEarnStatus().as((answer) => Msg.GotEarnStatus({ answer })),
  topology: () => FetchTopology().as((answer) => Msg.GotTopology({ answer })),
  jobs: () => FetchForgeJobs().as((answer) => Msg.GotJobs({ answer })),
  keys: () => FetchApiKeys().as((answer) => Msg.GotKeys({ answer })),
  credits: () => FetchCredits().as((answer) => Msg.GotCredits({ answer })),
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
    failures: { ...model.failures, [name]: error && shortReason(error) },
  })
  if (value !== undefined) return set(ended, changes(value))
  // Where nothing is known yet, the reason stands in its place.
  return model[name] === null ? ended : set(ended, { notice: failure(error) })
}

export const goTo = (model: MeshPageModel, tab: MeshTab, notice: Notice | null = null): MeshStep => [
  set(model, { tab, notice }),
  Event.ChoseTab({ tab }),
]

/** Something begins that the person has asked for. */
export const begin = (model: MeshPageModel, work: Work): MeshPageModel =>
  set(model, { notice: null, working: [...model.working, work] })

export const end = (model: MeshPageModel, work: Work, notice: Notice): MeshPageModel =>
  set(model, { notice, working: model.working.filter((other) => other !== work) })

export const success = (text: string): Notice => ({ tone: 'success', text })
export const info = (text: string): Notice => ({ tone: 'info', text })
export const failure = (reason = 'That could not be done.', tone: 'danger' | 'warning' = 'danger'): Notice => ({
  tone,
  text: shortReason(reason),
})
