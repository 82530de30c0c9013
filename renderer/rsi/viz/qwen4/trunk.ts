/*
 * Builds the floor, the four streams with their bridges, the word bars and the word table, and
 * creates the packet stream that the other sections borrow. Each update first condenses frame and
 * moment into one Pace, then hands it to the parts, so that all of them agree on speed, activity
 * and seed. The bars and the highlighted table cells are drawn from a hash of that seed, not from
 * values reported by the model. Apart from a reused array of bar heights, the only memory between
 * updates is the phase and frame number of the last ripple.
 */
import { Effect } from 'effect'
import { clampNumber, fract01, type Rgba } from '#gx3d/core/numbers.ts'
import { World } from '#gx3d/core/world.ts'
import { type DataPacketStream, spawnDataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import { spawnBarSpectrum } from '#gx3d/kit/fields/bar-spectrum.ts'
import { spawnTensorMatrix } from '#gx3d/kit/fields/tensor-matrix.ts'
import { spawnGridPlane } from '#gx3d/kit/grid-plane.ts'
import { ACCENT_CYAN, withAlpha } from '#gx3d/kit/palette.ts'
import { type Qwen4TelemetryFrame, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'
import { type SceneBox, spawnBlock, spawnLink, spawnSceneBoxes } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import { hashStepSeed } from '../step-seed.ts'
import { isWorking, type Qwen4SceneSection } from './section.ts'

const AMBER: Rgba = [0.96, 0.68, 0.22, 1]
const STREAM_CYAN: Rgba = [0.24, 0.85, 0.94, 0.92]
const INPUT_EDGE: Rgba = [0.26, 0.86, 0.95, 0.94]

/**
 * Set 1.42 apart, ten bridges reach from z 6.7 to -6.08 and so stay between the two end blocks.
 */
const BRIDGES = 10
const BARS = 16
const TABLE_SIDE = 16

/** While the model works, the floor ripples at each frame whose number this divides. */
const RIPPLE_EVERY = 4

/** What the model does, and what follows from it for all parts of the section. */
interface Pace extends SceneMoment {
  /**
   * Worked out once per update, so that no part has to test the phase again.
   */
  readonly isBusy: boolean
  /** How often a second a pulse runs along the trunk. */
  readonly pulseRate: number
  /** Another number whenever other words are looked up. */
  readonly seed: number
}

/** The four streams from the words that come in to those that go out. */
const buildStreams = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const world = yield* World
  yield* spawnBlock([0, 0.06, 0], [3, 0.12, 16], [0.22, 0.78, 0.88, 0.85], 0.42, { interiorFill: 0.2 })
  const ends = { interiorFill: 0.35, edgeCorePx: 0.72, edgeGlowPx: 1.9 }
  const input = yield* spawnBlock([0, 0.42, 7.95], [2.5, 0.68, 0.78], INPUT_EDGE, 0.56, ends)
  const output = yield* spawnBlock([0, 0.42, -7.9], [2.4, 0.66, 0.72], INPUT_EDGE, 0.56, ends)
  // The streams lie evenly about the centre line. Every second one runs 0.08 higher and carries
  // another packet shape, which keeps neighbours apart to the eye.
  const streams = yield* Effect.forEach([-0.96, -0.32, 0.32, 0.96], (x, index) =>
    spawnLink({
      id: `qwen4.hc.stream.${index}`,
      from: [x, 1.24, 7.4],
      to: [x, 1.24, -7.4],
      pathKind: 'manhattan',
      elevationY: 1.24 + 0.08 * (index % 2),
      rgba: STREAM_CYAN,
      glowPx: 2.2,
      packetStream,
      packetRate: 1.4,
      packetSpeed: 4.8,
      packetSize: 0.13,
      packetShape: index % 2 === 0 ? 'diamond' : 'chevron',
    }),
  )
  const anchor = yield* world.spawnScoped({ transform: { position: [0, 1.16, 0] } })
  const showBridges = yield* spawnSceneBoxes('qwen4.hc.lowrank-bridges', BRIDGES, anchor.id)

  return {
    entityId: anchor.id,
    update({ phase }: Qwen4TelemetryFrame, { elapsed, isBusy, pulseRate, selectedKey }: Pace) {
      // The bars at the far end belong to the same path, so picking them lights the end blocks and
      // bridges too.
      const isSelected = selectedKey === 'qwen4:hc_streams' || selectedKey === 'qwen4:lm_head'
      input.setHighlighted(isSelected)
      input.setEdgeLight(isBusy ? 0.78 : 0.54)
      output.setHighlighted(isSelected)
      output.setEdgeLight(isBusy ? 0.8 : 0.56)
      streams.forEach((stream, index) => {
        // The error phase does not count as busy, so without this first test a failure would look
        // like idling.
        stream.setState(phase === 'error' ? 'error' : isBusy ? 'active' : 'idle')
        // Pulses follow each other by a quarter of a cycle: at time 0 the four streams stand at 0,
        // 0.25, 0.5 and 0.75.
        stream.setPulsePhase(fract01(elapsed * pulseRate + 0.25 * index))
      })
      const bridges = Array.from({ length: BRIDGES }, (_, index): SceneBox => {
        // Shifts the sine into 0 to 1. Each bridge lags the one before it by 0.55 radians, so the
        // crest travels with the index, from the input towards the output.
        const wave = 0.5 + 0.5 * Math.sin(elapsed * (isBusy ? 5.2 : 1.4) - 0.55 * index)
        return {
          center: [0, 1.28 + 0.035 * wave, 6.7 - 1.42 * index],
          size: [2.3, 0.06 + 0.03 * wave, 0.12],
          rgba: ACCENT_CYAN,
          intensity: wave,
          isSelected,
        }
      })
      showBridges(bridges)
    },
  }
})

/** How likely the next words are. */
const buildWordBars = Effect.gen(function* () {
  const bars = yield* spawnBarSpectrum({
    label: 'qwen4.untied-lm-head',
    position: [0, 0.06, -9.55],
    maxBars: BARS,
    radius: 1.75,
    barWidth: 0.15,
    barDepth: 0.15,
    maxBarHeight: 1.85,
    thresholdValue: 0.2,
  })
  // One array serves every update. It is overwritten in place, so its contents hold only until the
  // next call.
  const values = new Float32Array(BARS)
  return {
    entityId: bars.entity.id,
    update({ seed }: Pace) {
      values.forEach((_, bar) => {
        // Adding the bar number gives each bar its own hash, and an unchanged seed gives the same
        // picture again. The exponential makes later bars lower: the factor is 1 for bar 0 and
        // about 0.037 for bar 15, which therefore always sits at the floor of 0.04.
        values[bar] = Math.max(0.04, ((hashStepSeed(seed, bar + 11) % 1000) / 1000) * Math.exp(-0.22 * bar))
      })
      // The sum has to be taken after all raw values are written and before any is scaled. With 16
      // bars of at least 0.04 it is never below about 0.64, so the division is sound.
      const sum = values.reduce((total, value) => total + value, 0)
      values.forEach((value, bar) => {
        // A bar with a fifth of the total gets 0.42; from a share of about 0.48 on it is cut off
        // at full height.
        values[bar] = clampNumber((value / sum) * 2.1, 0.05, 1)
      })
      bars.updateBars(values, 0, 0.2)
    },
  }
})

/** The table on disk that layer 1 looks words up in, and the filter behind it. */
const buildWordTable = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const edge = withAlpha(AMBER, 0.96)
  const look = { interiorFill: 0.4, edgeCorePx: 0.78, edgeGlowPx: 2 }
  const block = yield* spawnBlock([-5, 0.26, 4.6], [3.35, 0.52, 3.35], edge, 0.6, look)
  const table = yield* spawnTensorMatrix({
    label: 'qwen4.ple.ngram-mmap',
    position: [-5, 0.56, 4.6],
    rows: TABLE_SIDE,
    cols: TABLE_SIDE,
    tileWidth: 0.13,
    tileDepth: 0.13,
    gap: 0.032,
    maxElevation: 0.44,
    accentColor: AMBER,
    borderColor: [0.76, 0.52, 0.18, 0.85],
  })
  // The pool is sized by the kernel length, and the update below makes its taps from the same
  // number.
  const showTaps = yield* spawnSceneBoxes('qwen4.ple.conv1d', qwen4ModelCard.pleConvKernel, block.entityId)
  const link = yield* spawnLink({
    id: 'qwen4.ple.to-blk1',
    from: [-3.35, 0.72, 4.6],
    to: [-1.15, 0.88, 6.42],
    arcHeight: 1.15,
    rgba: edge,
    corePx: 1.05,
    glowPx: 2.3,
    light: 0.78,
    packetStream,
    packetRate: 2.2,
    packetShape: 'square',
    packetSpeed: 4.2,
    packetSize: 0.15,
  })

  return {
    entityId: block.entityId,
    update({ elapsed, isBusy, pulseRate, seed, selectedKey }: Pace) {
      const isSelected = selectedKey === 'qwen4:ple_ngram'
      block.setHighlighted(isSelected)
      block.setEdgeLight(isBusy ? 0.8 : 0.58)
      link.setState(isBusy ? 'active' : 'idle')
      link.setPulsePhase(fract01(1.2 * elapsed * pulseRate))
      const speed = isBusy ? 2.4 : 0.6
      table.stepWavefront(elapsed * (isBusy ? 1.6 : 0.45), 'row-sweep', { speed, accentMix: 0.55 })
      // Row and column use different salts on one seed, so they vary independently and stay put
      // until the seed changes. The remainder keeps both within 0 to 15, and the same row serves
      // band and tile, so the bright tile lies inside the band.
      const row = hashStepSeed(seed, 101) % TABLE_SIDE
      table.setHighlightBand('row', row, 1, 0.9)
      table.setTileGrid(row, hashStepSeed(seed, 202) % TABLE_SIDE, 1, 0, 0.9, 'accent')

      const taps = Array.from({ length: qwen4ModelCard.pleConvKernel }, (_, index): SceneBox => {
        const swing = Math.sin(elapsed * (isBusy ? 4.4 : 1.1) - 0.9 * index)
        // A logistic curve over the signed root of the swing. The sign is taken out first because
        // the root of a negative number is NaN. Swings of -1, 0 and 1 give about 0.1, 0.5 and 0.9,
        // and 0.25 already gives 0.75, so a tap hurries through the middle and lingers near its
        // ends.
        const open = 1 / (1 + Math.exp(-2.2 * Math.sign(swing) * Math.sqrt(Math.abs(swing))))
        const height = 0.26 + 0.82 * open
        // Half the height as centre keeps the foot of the tap at 0, and the const assertion keeps
        // this a tuple of three instead of a plain array.
        const center = [-2.95 + 0.26 * index, height / 2, 5.5] as const
        return { center, size: [0.16, height, 0.16], rgba: edge, intensity: open, isSelected }
      })
      showTaps(taps)
    },
  }
})

/** The floor, the trunk and the word table. The other sections send their packets through its stream. */
export const buildTrunk = Effect.gen(function* () {
  const floor = yield* spawnGridPlane({
    minorSpacing: 2,
    majorEvery: 4,
    minorLight: 0.055,
    majorLight: 0.135,
    fogStart: 9,
    fogEnd: 34,
    color: [0.34, 0.56, 0.68, 1],
    maxPulseRings: 10,
  })
  // Has to come before the streams and the table, whose links are given it when they are spawned.
  const packetStream = yield* spawnDataPacketStream({ capacity: 512, label: 'qwen4.packets' })
  const streams = yield* buildStreams(packetStream)
  const bars = yield* buildWordBars
  const table = yield* buildWordTable(packetStream)
  // Starting from 'idle' means that a first idle frame makes no ring, while a first frame in
  // another phase does.
  let lastPhase: Qwen4TelemetryFrame['phase'] = 'idle'
  let lastSeq = -1

  const ripple = ({ phase, seq }: Qwen4TelemetryFrame, { isBusy }: Pace) => {
    // A ring starts on a change of phase, or during work on a new frame number that is a multiple
    // of 4. The same frame can arrive in several updates, and lastSeq stops it from starting a
    // ring each time: 8 makes one, a repeated 8 and 9 to 11 make none, 12 makes the next.
    if (phase === lastPhase && !(isBusy && seq !== lastSeq && seq % RIPPLE_EVERY === 0)) return
    lastPhase = phase
    lastSeq = seq
    const initialAlpha = isBusy ? 0.34 : 0.18
    const growth = { startRadius: 1.1, endRadius: 12.5, durationSec: 1.6, initialAlpha }
    floor.triggerPulseRing(0, 0, ACCENT_CYAN, growth)
  }

  const section: Qwen4SceneSection = {
    entities: [
      {
        key: 'qwen4:hc_streams',
        entityId: streams.entityId,
        focus: 'hc_streams',
        label: '4-STREAM WIDE HC TRUNK',
        anchor: [0, 1.45, 0.8],
        min: [-1.35, 0.75, -8.3],
        max: [1.35, 1.55, 8.3],
        summarize: ({ metrics }) => ({
          subtitle: 'HC=4 — 4x2048=8192 TRUNK, LOWRANK=256',
          value: `HC_MIX 1/4*SUM(RMS*SIG) · ${metrics.decodeTokPerSec.toFixed(1)} TOK/S`,
        }),
      },
      {
        key: 'qwen4:lm_head',
        entityId: bars.entityId,
        focus: 'hc_streams',
        label: 'UNTIED 248,320 LM_HEAD',
        anchor: [0, 1.25, -9.5],
        min: [-1.8, 0, -11],
        max: [1.8, 1.9, -7.5],
        summarize: ({ metrics }) => ({
          subtitle: 'HC_HEAD COLLAPSE -> 248,320 LOGITS',
          value: `OUT ${metrics.completionTokens} TOK · THINK ${metrics.reasoningTokens} TOK`,
        }),
      },
      {
        key: 'qwen4:ple_ngram',
        entityId: table.entityId,
        focus: 'ple_ngram',
        label: '0-VRAM 20B PLE N-GRAM',
        layerIndex: qwen4ModelCard.pleLayerIndex,
        anchor: [-5, 1.35, 4.6],
        min: [-6.8, 0, 2.8],
        max: [-2, 1.5, 6.4],
        // Both sizes are divided by 1024 for the next larger unit, so 13722 MB reads as 13.4 GB.
        summarize: ({ hardware, metrics }) => ({
          subtitle: `BLK.1 PRE-ATTN — ${(hardware.pleMmapMb / 1024).toFixed(1)} GB MMAP, 0 MB VRAM`,
          value: `8 KB/TOK GATHER · ${(metrics.pleStreamedKb / 1024).toFixed(2)} MB STREAMED`,
        }),
      },
    ],
    update(frame, moment) {
      const { promptTokens, completionTokens, decodeTokPerSec } = frame.metrics
      const isBusy = isWorking(frame)
      // At 40 tokens a second the pulse rate is 1 + 40 / 32 = 2.25; it stays at 1.15 up to 4.8
      // tokens and at 3.6 from 83.2. The seed moves with the token counts and also with time,
      // eight steps a second during work and one otherwise, so the display changes even when no
      // new counts arrive. With 3000 and 400 tokens after 2 busy seconds it is 3000 + 2800 + 16 =
      // 5816.
      const pace: Pace = {
        ...moment,
        isBusy,
        pulseRate: isBusy ? clampNumber(1 + decodeTokPerSec / 32, 1.15, 3.6) : 0.38,
        seed: promptTokens + 7 * completionTokens + Math.floor(moment.elapsed * (isBusy ? 8 : 1)),
      }
      ripple(frame, pace)
      streams.update(frame, pace)
      bars.update(pace)
      table.update(pace)
    },
  }
  // The stream goes out alongside the section because the scene passes it on to the other
  // builders.
  return { ...section, packetStream }
})
