/*
 * Puts the chosen part of Qwen4 into words and numbers: a card with the state and a few live
 * figures, and below it details that can be unfolded. The focus in the model picks the text, the
 * selected layer picks the description, and the frame brings the numbers. Nothing is kept here:
 * each press or choice is sent as a message, and the pane's update answers with a new model. When
 * another model answers, the figures that only hold for Qwen4 are left out in both places.
 */
import type { Here } from '#platform/page/index.ts'
import { type Qwen4TelemetryFrame, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'
import { InspectorCard } from '../../../ui/graph/inspector-card.tsx'
import type { StatusRingProps } from '../../../ui/primitives/status-ring.tsx'
import { type Figure, Figures } from './figures.tsx'
import { QWEN4_FOCUS_TEXTS } from './focus-texts.ts'
import { qwen4LayerChoices, qwen4LayerDescriptor } from './layer-descriptor.ts'
import { Msg, type Qwen4PaneShape } from './qwen4-shape.ts'
import { ViewDetails } from './view-details.tsx'

interface InspectorProps extends Here<Qwen4PaneShape> {
  readonly frame: Qwen4TelemetryFrame
  readonly ring: StatusRingProps
  /** Another model answers. Of that only speed and tokens are known. */
  readonly isOther: boolean
}

/** What there is to know of the part that the scene shows. */
export const Qwen4Inspector = ({ model, send, frame, ring, isOther }: InspectorProps) => {
  // The numbers come from the frame that is passed in, not from model.frame, which is null until
  // the host has told something.
  const { focus, isFrozen, selectedLayer } = model
  const { cacheHitRate, completionTokens, decodeTokPerSec, ttftMs } = frame.metrics
  const text = QWEN4_FOCUS_TEXTS[focus]
  const layer = qwen4LayerDescriptor(selectedLayer)
  return (
    <>
      <InspectorCard
        name={text.word}
        ring={ring}
        bullets={[
          `${decodeTokPerSec.toFixed(1)} tok/s`,
          `${ttftMs} ms to start`,
          ...(isOther ? [] : [`${percent(cacheHitRate)}% cache hits`]),
          `${completionTokens} tokens out`,
        ]}
        summary={text.summary}
        action={{ label: isFrozen ? 'Resume' : 'Freeze', onPress: () => send(Msg.Qwen4VizToggledFreeze()) }}
        testId="app-qwen4-viz-inspector"
      />
      <ViewDetails
        text={text}
        prefix="app-qwen4-viz"
        equationTestId="app-qwen4-viz-math-eq-primary"
        open={model.detailsOpen}
        layer={selectedLayer}
        layers={qwen4LayerChoices}
        layerLabel="Layer"
        onOpen={(open) => send(Msg.Qwen4VizToggledDetails({ open }))}
        onLayer={(layerIndex) => send(Msg.Qwen4VizSelectedLayer({ layerIndex }))}
      >
        <p>10×(3 GDN → 1 QSA) + nextn</p>
        <h4 data-testid="app-qwen4-viz-layer-title">{layer.title}</h4>
        <pre>{layer.equation}</pre>
        <p>{layer.memoryNote}</p>
        <p>{text.whyUnique}</p>
        <div data-testid="app-qwen4-viz-kpis">
          <Figures label="Live numbers" figures={liveNumbers(frame, isOther)} />
        </div>
      </ViewDetails>
    </>
  )
}

/**
 * Takes a share from 0 to 1 and gives whole percents: 0.874 becomes 87.
 */
const percent = (rate: number) => Math.round(rate * 100)

/** Every model has these. */
const common: readonly string[] = ['speed', 'tokens']

/**
 * Builds the full list first and filters it at the end, so a new figure is hidden for other models
 * unless its key is added to common.
 */
function liveNumbers({ hardware, metrics }: Qwen4TelemetryFrame, isOther: boolean): readonly Figure[] {
  const { activeWeightsGbPerToken, routedExperts, topKvBlocks, gdnTotalStateMb } = qwen4ModelCard
  const { completionTokens, promptTokens, reasoningTokens, speculativeSpeedup, visionTokens } = metrics
  const experts = `8+1/${routedExperts} (${activeWeightsGbPerToken} GB)`
  // Shown only when drafting gains something: 1.8 gives " (1.80x)", while 1 or less gives nothing.
  // The space in front belongs to it, because it is joined directly to the K value.
  const speedup = speculativeSpeedup > 1 ? ` (${speculativeSpeedup.toFixed(2)}x)` : ''
  const cache = `${percent(metrics.cacheHitRate)}% cache`
  // Counted image tokens win over readiness, so "mmproj ready" shows only while there are none.
  const images = visionTokens > 0 ? `${visionTokens} image tokens` : metrics.visionReady ? 'mmproj ready' : 'text mode'
  // The keys are more than names: common is matched against them, they end the test ids, and their
  // order is the order on the page. The const assertion keeps each value a pair, so that label and
  // value can be taken apart below.
  const values = {
    speed: ['Speed', `${metrics.decodeTokPerSec.toFixed(1)} tok/s · ${metrics.ttftMs} ms`],
    ple: ['Memory', `${(hardware.pleMmapMb / 1024).toFixed(1)} GB · 0 MB VRAM (${metrics.pleStreamedKb} KB)`],
    qsa: ['Attention', `${gdnTotalStateMb} MB S_t · ${metrics.qsaActiveBlocks}/${topKvBlocks} blk (${cache})`],
    mtp: ['Experts', `${experts} · ${metrics.mtpActive ? `K=${metrics.draftK}${speedup}` : 'MTP standby'}`],
    tokens: ['Tokens', `in ${promptTokens} · think ${reasoningTokens} · out ${completionTokens}`],
    vision: ['Vision', `${images} · ${metrics.toolCallCount} tools`],
  } as const
  // For another model this leaves speed and tokens, in that order.
  return Object.entries(values)
    .filter(([name]) => !isOther || common.includes(name))
    .map(([name, [label, value]]) => ({ label, value, testId: `app-qwen4-viz-kpi-${name}` }))
}
