/*
 * Builds the layer stack of the scene with the recurrent-state matrix and the sparse-attention
 * arcs beside it, and joins them with the experts into one section. Objects are spawned once;
 * after that each update derives heights, colours, highlights and link states from the telemetry
 * frame and the scene moment. The parts built here keep no counters between updates, so their
 * motion follows directly from elapsed time. The packet stream comes from the caller and is shared
 * by the links, so it has to exist before this section is built.
 */
import { Effect } from 'effect'
import { clampNumber, clampUnit, fract01, type Rgba } from '#gx3d/core/numbers.ts'
import { World } from '#gx3d/core/world.ts'
import type { DataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import { spawnAttentionArcs } from '#gx3d/kit/fields/attention-arcs.ts'
import { spawnTensorMatrix } from '#gx3d/kit/fields/tensor-matrix.ts'
import { ACCENT_CYAN } from '#gx3d/kit/palette.ts'
import { isQsaLayer, type Qwen4TelemetryFrame, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'
import { type SceneBox, spawnBlock, spawnLink, spawnSceneBoxes } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import { buildExperts } from './experts.ts'
import { isWorking, type Qwen4SceneSection } from './section.ts'

const { pleLayerIndex, trunkLayers } = qwen4ModelCard

const AMBER: Rgba = [0.96, 0.68, 0.22, 0.96]
const QSA_BLUE: Rgba = [0.36, 0.62, 1, 0.96]

/**
 * Both the side of the state matrix and the modulus that maps a layer to a column, so the two stay
 * in step.
 */
const STATE_SIDE = 16
/**
 * Length of the attention rail in its own units. Token counts are scaled into 0 to 4095, whatever
 * the size of the context.
 */
const RAIL_TOKENS = 4096

/** How brightly the layers around the one at work shine with it. */
const WAVE = [1, 0.55, 0.25]

/** A slab for each layer. While the model works, a wave runs through them. */
const buildLayers = Effect.gen(function* () {
  const world = yield* World
  const anchor = yield* world.spawnScoped({ transform: { position: [0, 0.5, 0] } })
  const showLayers = yield* spawnSceneBoxes('qwen4.hybrid.layers40', trunkLayers, anchor.id)

  return {
    entityId: anchor.id,
    update(frame: Qwen4TelemetryFrame, { elapsed, selectedKey, selectedLayer }: SceneMoment) {
      const perSecond = frame.phase === 'prefill' ? 18 : 28
      // The wave passes 28 layers a second, or 18 in prefill, and then starts again: with 40
      // layers, 2 seconds at 28 give 56, so layer 16. When the model is not working it rests on
      // the selected layer. That can be trunkLayers, one past the last slab; then no slab is
      // selected and the last two get the outer steps of the wave.
      const atWork = isWorking(frame) ? Math.floor((elapsed * perSecond) % trunkLayers) : selectedLayer
      const slabs = Array.from({ length: trunkLayers }, (_, layer): SceneBox => {
        // Distances past the end of the list read undefined and become 0, so at most five slabs
        // glow and the wave does not wrap from the last layer to the first.
        const wave = WAVE[Math.abs(layer - atWork)] ?? 0
        const isSelected = layer === selectedLayer
        const isQsa = isQsaLayer(layer)
        // A selected sparse layer at the crest reaches 0.96 + 0.22 + 0.18 = 1.36. The centre is
        // raised by half the height, so slabs grow upwards from a fixed base at 0.12.
        const height = (isQsa ? 0.96 : layer === pleLayerIndex ? 0.76 : 0.46) + 0.22 * wave + (isSelected ? 0.18 : 0)
        return {
          center: [0, 0.12 + height / 2, 7 - 0.355 * layer],
          size: [(isQsa ? 2.52 : 2.1) + (isSelected ? 0.2 : 0), height, 0.2],
          rgba: isSelected ? ACCENT_CYAN : layerColor(layer, wave),
          intensity: clampUnit(0.3 + 0.7 * wave),
          isSelected: isSelected || selectedKey === 'qwen4:hybrid_stack',
        }
      })
      showLayers(slabs)
    },
  }
})

/**
 * Sparse layers and the one at pleLayerIndex keep a fixed colour and show the wave by height and
 * intensity alone. The others brighten with it: green goes from 0.44 at rest to 0.84 at the crest.
 */
function layerColor(layer: number, wave: number): Rgba {
  if (isQsaLayer(layer)) return QSA_BLUE
  if (layer === pleLayerIndex) return AMBER
  return [0.16 + 0.12 * wave, 0.44 + 0.4 * wave, 0.5 + 0.36 * wave, 0.92]
}

/** What the gated DeltaNet layers remember. */
const buildRecurrentState = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  yield* spawnBlock([-4.9, 0.07, -0.3], [3.2, 0.14, 3.2], [0.18, 0.82, 0.76, 0.88], 0.44, { interiorFill: 0.22 })
  const matrix = yield* spawnTensorMatrix({
    label: 'qwen4.gdn.state-matrix',
    position: [-4.9, 0.16, -0.3],
    rows: STATE_SIDE,
    cols: STATE_SIDE,
    tileWidth: 0.14,
    tileDepth: 0.14,
    gap: 0.032,
    maxElevation: 0.48,
    accentColor: [0.18, 0.84, 0.76, 1],
    borderColor: [0.16, 0.62, 0.6, 0.85],
  })
  const link = yield* spawnLink({
    id: 'qwen4.gdn.conduit',
    from: [-1.15, 0.55, 0.3],
    to: [-3.4, 0.35, -0.3],
    arcHeight: 0.75,
    rgba: [0.18, 0.84, 0.76, 0.92],
    light: 0.72,
    packetStream,
    packetRate: 1.5,
    packetShape: 'diamond',
    packetSpeed: 4,
    packetSize: 0.13,
  })

  return {
    entityId: matrix.entity.id,
    update(frame: Qwen4TelemetryFrame, { elapsed, selectedLayer }: SceneMoment) {
      const isBusy = isWorking(frame)
      const pattern = frame.phase === 'prefill' ? 'gemm' : 'row-sweep'
      matrix.stepWavefront(elapsed, pattern, { speed: isBusy ? 2.2 : 0.55, accentMix: 0.65 })
      // The selection can also be a sparse layer or the index one past the trunk, and neither has
      // a column here. Columns repeat every 16 layers, so layer 21 lights column 5, as layer 5
      // does.
      if (selectedLayer < trunkLayers && !isQsaLayer(selectedLayer)) {
        matrix.setHighlightBand('col', selectedLayer % STATE_SIDE, 1, 0.9)
      }
      link.setState(isBusy ? 'active' : 'idle')
    },
  }
})

/** Which of the words so far the sparse attention layers look at. */
const buildSparseAttention = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  yield* spawnBlock([-5.2, 0.07, -4.1], [5.9, 0.14, 2.2], [0.38, 0.64, 1, 0.88], 0.46, { interiorFill: 0.2 })
  const arcs = yield* spawnAttentionArcs({
    label: 'qwen4.qsa.sparse-1m-arcs',
    position: [-5.2, 0.16, -4.1],
    maxTokens: RAIL_TOKENS,
    windowLen: 768,
    slotCount: 10,
    globalStride: 2,
    railLength: 5.3,
    slotSpreadZ: 1.25,
    localArcHeight: 0.62,
    globalArcHeight: 1.95,
    cachedWallHeight: 0.36,
    cachedWallBands: 3,
    localColor: [0.24, 0.8, 0.94, 0.92],
    globalColor: [0.38, 0.64, 1, 0.96],
    cachedWallColor: [0.22, 0.42, 0.86, 0.52],
    railColor: [0.32, 0.54, 0.94, 0.78],
  })
  const link = yield* spawnLink({
    id: 'qwen4.qsa.conduit',
    from: [-1.25, 0.72, -3.3],
    to: [-2.8, 0.45, -4.1],
    arcHeight: 0.9,
    rgba: [0.38, 0.64, 1, 0.94],
    packetStream,
    packetRate: 1.4,
    packetShape: 'chevron',
    packetSpeed: 4.4,
    packetSize: 0.13,
  })

  return {
    entityId: arcs.entity.id,
    update(frame: Qwen4TelemetryFrame, { elapsed }: SceneMoment) {
      const isBusy = isWorking(frame)
      const { promptTokens, completionTokens, cacheHitRate } = frame.metrics
      // With 3400 tokens and room for 262144 the ratio below is 11.73 / 18, about 0.65, which
      // gives position 2669. The floor of 512 tokens keeps the logarithm away from zero and puts
      // an empty conversation at 9 / 18, half way along the same rail.
      const tokens = Math.max(512, promptTokens + completionTokens)
      const room = Math.max(RAIL_TOKENS, frame.hardware.contextMaxTokens)
      // Contexts differ by orders of magnitude, so the rail has a logarithmic scale.
      const position = Math.round(clampNumber(Math.log2(tokens) / Math.log2(room), 0.45, 0.96) * (RAIL_TOKENS - 1))
      // A hit rate of 0 is drawn as 0.48. Other rates are held between 0.12 and 0.92, so 0.05
      // shows as 0.12.
      const cached = cacheHitRate > 0 ? clampNumber(cacheHitRate, 0.12, 0.92) : 0.48
      arcs.setAttentionState(position, cached, fract01(elapsed * (isBusy ? 1.8 : 0.4)))
      link.setState(isBusy ? 'active' : 'idle')
    },
  }
})

/** The forty layers, and what they work with. */
export const buildHybridStack = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const layers = yield* buildLayers
  const state = yield* buildRecurrentState(packetStream)
  const attention = yield* buildSparseAttention(packetStream)
  const experts = yield* buildExperts(packetStream)

  // Three entities here share the focus 'hybrid_stack', and the callout of the scene takes the
  // first match in its list, so the stack itself has to stay ahead of the other two.
  const section: Qwen4SceneSection = {
    entities: [
      {
        key: 'qwen4:hybrid_stack',
        entityId: layers.entityId,
        focus: 'hybrid_stack',
        label: '40L HYBRID (30G+10Q)',
        anchor: [0, 1.25, -0.4],
        min: [-1.35, 0, -7.2],
        max: [1.35, 1.1, 7.2],
        summarize: () => ({
          subtitle: '10×3 GATED DELTANET -> QSA',
          value: '30 GDN: 60 MB O(1) S_t · 16QK/32V (hk=hv%16)',
        }),
      },
      {
        key: 'qwen4:gdn_matrix',
        entityId: state.entityId,
        focus: 'hybrid_stack',
        label: 'GDN S_t DELTA MATRIX',
        anchor: [-4.9, 0.95, -0.3],
        min: [-6.5, 0, -1.9],
        max: [-3.3, 1.2, 1.3],
        summarize: () => ({
          subtitle: '30 LAYERS · 60 MB CONSTANT RECURRENT STATE',
          value: 'S_t = exp(A*softplus(a))*S + b*(v - S*k)*k^T',
        }),
      },
      {
        key: 'qwen4:qsa_arcs',
        entityId: attention.entityId,
        focus: 'hybrid_stack',
        layerIndex: 3,
        label: 'QSA 1M SPARSE INDEXER',
        anchor: [-5.2, 1.45, -4.1],
        min: [-8.1, 0, -5.3],
        max: [-2.3, 2.2, -2.9],
        summarize: ({ metrics }) => ({
          subtitle: `MQA 4-TOK K-POOL · TOP-${metrics.qsaActiveBlocks}/512 KV BLOCKS`,
          value: `BUDGET ${metrics.qsaBudgetTokens} TOK · CACHE ${Math.round(metrics.cacheHitRate * 100)}%`,
        }),
      },
      ...experts.entities,
    ],
    update(frame, moment) {
      for (const part of [layers, state, attention, experts]) part.update(frame, moment)
    },
  }
  return section
})
