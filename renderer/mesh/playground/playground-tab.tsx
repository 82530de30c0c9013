/*
 * Draws the playground: the prompt with its buttons, the answer, and the settings of the next run.
 * Nothing is stored here; edits go out as `ChangedPlayground` messages and come back through
 * `model.playground`. Whether `run` is null decides most of what is shown: while it is set, the
 * prompt is locked, Stop appears and the answer counts as busy. The curl sample is made from the
 * same draft, so it follows the edits while it is open.
 */
import { CodeBlock } from '../../ui/code/code-block.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { SliderControl } from '../../ui/controls/slider-control.tsx'
import { Textarea } from '../../ui/controls/textarea.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { StatusRing, type StatusRingProps } from '../../ui/primitives/status-ring.tsx'
import { apiAddress } from '../cloud-address.ts'
import { meshModeLabel, tierItems, tierOf } from '../labels.ts'
import { Msg, type Playground, type PlaygroundDraft } from '../page-shape.ts'
import type { Shown } from '../view/pieces.tsx'
import { curlSample } from './code-samples.ts'
import { playgroundModelOptions } from './playground.ts'

/** Tries a model of the network. */
export const PlaygroundTab = (here: Shown) => {
  const { model, send } = here
  const { playground } = model
  const { codeOpen, prompt, run } = playground
  // The draft holds only the model's id, so the label is looked up among the options. An id that
  // isn't offered is shown as it is.
  const name =
    playgroundModelOptions(model.overview).find(({ value }) => value === playground.model)?.label ?? playground.model
  return (
    <div class="vx-mesh-playground" data-testid="mesh-tab-playground">
      <div class="vx-mesh-stack">
        <div class="vx-mesh-head">
          <h2>{name}</h2>
          <p>{meshModeLabel[playground.tier]}</p>
          <Button
            color="secondary"
            variant="ghost"
            size="sm"
            testId="mesh-playground-code-toggle"
            onClick={() => change(here, { codeOpen: !codeOpen })}
          >
            {codeOpen ? 'Hide code' : 'Code'}
          </Button>
          {run && (
            <Button
              color="secondary"
              variant="outline"
              size="sm"
              testId="mesh-playground-stop"
              onClick={() => send(Msg.StoppedRun())}
            >
              Stop
            </Button>
          )}
          <Button
            size="sm"
            loading={run !== null}
            disabled={!prompt.trim()}
            testId="mesh-playground-run"
            onClick={() => send(Msg.ClickedRunPlayground())}
          >
            Run
          </Button>
        </div>
        <Textarea
          value={prompt}
          rows={5}
          placeholder="Enter prompt..."
          ariaLabel="Prompt"
          disabled={run !== null}
          testId="mesh-playground-prompt"
          onInput={(text) => change(here, { prompt: text })}
          attrs={{
            onKeyDown(event) {
              // Ctrl+Enter or Cmd+Enter runs the prompt, while a plain Enter still breaks the
              // line. The shortcut doesn't look at the prompt as the Run button does;
              // `ClickedRunPlayground` itself ignores a blank prompt or a run under way.
              if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
              event.preventDefault()
              send(Msg.ClickedRunPlayground())
            },
          }}
        />
        <Output {...playground} />
        {codeOpen && <CodeBlock language="bash" keyPrefix="pg-curl" code={curlSample(apiAddress(), playground)} />}
      </div>
      <Settings {...here} />
    </div>
  )
}

/**
 * Sends only the fields that changed. The handler merges them into the playground, so the other
 * settings stay as they are.
 */
const change = ({ send }: Shown, draft: Partial<PlaygroundDraft>) => send(Msg.ChangedPlayground({ draft }))

const Output = (playground: Playground) => {
  const { output, run } = playground
  // The heading comes from `standingOf`, but the body below follows the output itself, so pieces
  // that came before a failure stay readable under "Run failed". Output of nothing but blanks
  // counts as none: during a run the skeleton stays, and after an error the body is empty, since
  // the heading already tells the reason.
  const { ring, title, detail } = standingOf(playground)
  return (
    <section class="vx-mesh-output" aria-label="Answer" aria-busy={run !== null} data-testid="mesh-playground-output">
      <div class="vx-mesh-head">
        <StatusRing {...ring} decorative />
        <h3>{title}</h3>
        <p role="status">{detail}</p>
      </div>
      {output.trim() ? (
        <p class="vx-mesh-answer">{output}</p>
      ) : run ? (
        <span class="vx-mesh-skeleton" data-testid="mesh-playground-skeleton" />
      ) : (
        !playground.error && <p class="vx-mesh-metric">Run a prompt</p>
      )}
    </section>
  )
}

interface Standing {
  readonly ring: StatusRingProps
  readonly title: string
  readonly detail: string
}

/**
 * The order of the tests matters. A run comes first, since its output grows while it is still
 * streaming, and an error comes before output, since a failed run may have left some. "Connecting"
 * lasts until the first piece sets the telemetry. A run that completes without text shows "Empty,
 * " and its summary, while one stopped before any piece goes back to "Ready".
 */
function standingOf({ error, output, run, telemetry }: Playground): Standing {
  if (run) return { ring: { state: 'working' }, title: 'Streaming', detail: telemetry ?? 'Connecting' }
  if (error) return { ring: { state: 'semantic', tone: 'alert' }, title: 'Run failed', detail: error }
  if (output.trim()) return { ring: { state: 'semantic' }, title: 'Response', detail: telemetry ?? 'Completed' }
  return { ring: {}, title: 'Output', detail: telemetry ? `Empty, ${telemetry}` : 'Ready' }
}

const Settings = (here: Shown) => {
  // These controls stay usable during a run, because the run carries its own copy of the values; a
  // change counts from the next run on. The token slider moves in steps of 128, so the initial
  // 1024 is its eighth multiple.
  const { maxTokens, model, temperature, tier } = here.model.playground
  return (
    <div class="vx-mesh-settings">
      {/* biome-ignore lint/a11y/noLabelWithoutControl: it holds one */}
      <label>
        <span>Model</span>
        <SelectControl
          value={model}
          items={playgroundModelOptions(here.model.overview)}
          block
          ariaLabel="Model"
          testId="mesh-playground-model"
          onPicked={({ value }) => change(here, { model: value })}
        />
      </label>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: it holds one */}
      <label>
        <span>Privacy tier</span>
        <SelectControl
          value={tier}
          items={tierItems}
          block
          ariaLabel="Privacy tier"
          testId="mesh-playground-tier"
          onPicked={({ value }) => change(here, { tier: tierOf(value) })}
        />
      </label>
      <SliderControl
        label="Temperature"
        value={temperature}
        min={0}
        max={1.5}
        step={0.1}
        testId="mesh-playground-temperature"
        onChange={(value) => change(here, { temperature: value })}
      />
      <SliderControl
        label="Max tokens"
        value={maxTokens}
        min={128}
        max={4096}
        step={128}
        testId="mesh-playground-max-tokens"
        onChange={(value) => change(here, { maxTokens: value })}
      />
    </div>
  )
}
