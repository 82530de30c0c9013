/*
 * Moves the playground from draft to run to answer, with `run` as the mark that one is under way.
 * Starting a run puts the whole request in the model, the pieces arrive as `Heard`, and
 * completion, failure or a stop sets `run` back to null.
 */
import { set } from '#platform/page/index.ts'
import { noticeText } from '../labels.ts'
import { AUTOMATIC_MODEL, type MeshHandlers, type Playground, type PlaygroundMessages } from '../page-shape.ts'
import type { MeshOverview } from '../records.ts'
import { load } from '../steps.ts'

export const playgroundHandlers: MeshHandlers<PlaygroundMessages> = {
  ChangedPlayground: (model, { draft }) => set(model, { playground: set(model.playground, draft) }),
  ClickedRunPlayground: (model, _, __, fresh) => {
    const { model: name, tier, temperature, maxTokens, prompt, run } = model.playground
    if (run || !prompt.trim()) return model
    // The settings are copied, so later edits of the draft don't alter this request. A new id
    // tells two runs of the same prompt apart.
    const begun: Partial<Playground> = {
      run: { id: fresh.uuid(), model: name, tier, temperature, maxTokens, prompt },
      output: '',
      telemetry: null,
      error: null,
    }
    return set(model, { playground: { ...model.playground, ...begun } })
  },
  StoppedRun: (model) => load(set(model, { playground: set(model.playground, { run: null }) }), 'credits'),
  Heard: (model, { news }) => {
    const { playground } = model
    switch (news._tag) {
      case 'ReceivedPgDelta': {
        const { text, tokensPerSecond } = news
        // Text is added in the order it arrives, while the rate replaces the one before.
        const grown = set(playground, { output: playground.output + text, telemetry: `${tokensPerSecond} tok/s` })
        return set(model, { playground: grown })
      }
      case 'CompletedPgStream':
        return load(set(model, { playground: set(playground, { run: null, telemetry: news.summary }) }), 'credits')
      case 'FailedPgStream': {
        const error = noticeText(news.reason)
        return set(model, { playground: set(playground, { run: null, telemetry: null, error }) })
      }
    }
  },
}

/** The models that the network offers, for a select. */
export function playgroundModelOptions(overview: MeshOverview | null) {
  const items = overview?.supportedModels.map(({ id, label }) => ({ value: id, label })) ?? []
  // Covers both an overview that is still null and one with no models, so the select has at least
  // one item.
  return items.length > 0 ? items : [{ value: AUTOMATIC_MODEL, label: 'Vantrel Cloud (Auto)' }]
}
