/*
 * Reads a safetensors adapter, or just its beginning, and works out which modules it changes, at
 * what rank and how strongly. The JSON header names the tensors; those that differ only in their A
 * or B ending share one Module record, which is filled in as the loop meets them. Norms become
 * deltas only after that loop, because the two tables may come in either order. Where the weights
 * lie beyond the given bytes, names and shapes still count and a fixed norm replaces the measured
 * one.
 */
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import {
  layerCountOf,
  type SurgeryArchitecture,
  type SurgeryModelFamily,
  surgeryFamilies,
} from '#shared/surgery/families.ts'
import { roundTo, type SurgeryLayer, type SurgeryModuleDelta, surgeryLayer } from '#shared/surgery/layer-map.ts'
import { messageOf } from '#shared/text/message-of.ts'

/** What an adapter changes, as far as its file tells. */
export interface AdapterInspection {
  /**
   * Counts tensors, so a module with both A and B adds two here and one to pairCount.
   */
  readonly totalEntries: number
  /** Modules that it changes. */
  readonly pairCount: number
  /**
   * The highest among the modules, or the architecture's default when no shape told one.
   */
  readonly rank: number
  readonly hasMoeOrGateEdits: boolean
  /** Tensors that no surgical adapter may touch. */
  readonly offendingKeys: readonly string[]
  /**
   * One for each layer of the architecture, changed or not.
   */
  readonly layers: readonly SurgeryLayer[]
  readonly meanRelDelta: number
  readonly maxRelDelta: number
  /**
   * Length of the buffer that was given, header included; less than the file's size when only its
   * beginning was read.
   */
  readonly bytesInspected: number
  /** False when the weights weren't among the bytes. */
  readonly normsComputedFromWeights: boolean
}

const MOST_HEADER_BYTES = 67_108_864
/**
 * Tested on the full tensor name, before prefixes and endings are cut. There is no g flag, so
 * test() keeps no position from one name to the next.
 */
const FORBIDDEN = /\.experts\.|ffn_.*exps|shared_expert|router|gate_proj|in_proj_[abz]|mlp\./is
/** Typical size of a module's own weights. */
const REFERENCE_NORM = 12

/** Reads an adapter in the safetensors format. Fails with a message for people. */
export function inspectSafetensorsAdapter(bytes: Buffer, family: SurgeryModelFamily = 'qwen4'): AdapterInspection {
  const { header, data } = readHeader(bytes)
  const architecture = surgeryFamilies[family]
  const modules = new Map<string, Module>()
  const offendingKeys: string[] = []
  let totalEntries = 0
  for (const [name, value] of Object.entries(header)) {
    // The metadata entry describes the file and is no tensor, so it must not be counted or become
    // a module.
    const entry = name === '__metadata__' ? undefined : recordOf(value)
    if (!entry) continue
    totalEntries++
    if (FORBIDDEN.test(name)) offendingKeys.push(name)
    const key = moduleKeyOf(name)
    // The first tensor of a module creates the record, and its partner finds the same object,
    // which measure changes in place.
    const module = modules.get(key) ?? { ...placeOf(key), key, rank: 0, normA: 0, normB: 0, hasWeights: false }
    modules.set(key, module)
    measure(module, name, entry, data)
  }
  const found = [...modules.values()]
  const deltas = found.map((module) => relativeDelta(editNorm(module)))
  const sum = deltas.reduce((total, delta) => total + delta, 0)
  // A module with just one of its two tables is counted as well. The mean divides by at least 1,
  // so an adapter without tensors gives 0 and not NaN.
  return {
    totalEntries,
    pairCount: found.length,
    rank: found.reduce((most, { rank }) => Math.max(most, rank), 0) || architecture.defaultRank,
    hasMoeOrGateEdits: offendingKeys.length > 0,
    offendingKeys,
    layers: layersOf(architecture, found, offendingKeys),
    meanRelDelta: roundTo(5, sum / Math.max(1, found.length)),
    maxRelDelta: roundTo(
      5,
      deltas.reduce((most, delta) => Math.max(most, delta), 0),
    ),
    bytesInspected: bytes.length,
    normsComputedFromWeights: found.some(({ hasWeights }) => hasWeights),
  }
}

/** A module is changed by the product of two thin tables, A and B. */
interface Module {
  readonly key: string
  readonly layer: number
  readonly name: string
  rank: number
  normA: number
  normB: number
  hasWeights: boolean
}

/**
 * The layout is 8 bytes of length, the JSON, then the weights. A length of 9 puts the weights at
 * byte 17, so a buffer of 10 bytes is refused as truncated.
 */
function readHeader(bytes: Buffer): { header: JsonRecord; data: Buffer } {
  if (bytes.length < 10) throw new Error('Safetensors payload too short for 8-byte header length.')
  // The length has 64 bits, read as two halves. Multiplying is needed because a shift in
  // JavaScript wraps at 32 bits; a high half of 1 adds 4294967296 and so fails the limit below.
  const length = bytes.readUInt32LE(0) + bytes.readUInt32LE(4) * 2 ** 32
  if (length <= 2 || length > MOST_HEADER_BYTES) throw new Error(`Invalid safetensors header length: ${length}`)
  const start = 8 + length
  if (bytes.length < start) {
    throw new Error(`Buffer truncated before end of safetensors JSON header (${bytes.length} < ${start}).`)
  }
  const header = recordOf(parsed(bytes.toString('utf8', 8, start)))
  if (!header) throw new Error('Safetensors header JSON is not an object.')
  // The offsets in the header count from the first byte after it, so this view lets them be used
  // unchanged.
  return { header, data: bytes.subarray(start) }
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch (error) {
    throw new Error(`Failed to parse safetensors header JSON: ${messageOf(error)}`)
  }
}

/**
 * Gives both tables of a module the same key:
 * base_model.model.model.layers.3.self_attn.q_proj.lora_A.weight becomes
 * layers.3.self_attn.q_proj, and so does its lora_B.
 */
const moduleKeyOf = (name: string) =>
  name.replace(/\.lora_[AB](\.weight)?$/i, '').replace(/^(base_model\.model\.|model\.|language_model\.)+/, '')

function placeOf(key: string): Pick<Module, 'layer' | 'name'> {
  // A key without a layer number, such as lm_head, goes to layer 0 under its own name.
  // layers.3.self_attn.q_proj gives layer 3 and q_proj.
  const [, layer = 0, rest = key] = /(?:layers\.|blk\.)(\d+)\.([\w.]+)/.exec(key) ?? []
  return { layer: Number(layer), name: rest.split('.').at(-1) || rest }
}

/**
 * The rank comes from the shape alone, so it is known even when the weights are out of reach and
 * the method returns early.
 */
function measure(module: Module, name: string, entry: JsonRecord, data: Buffer) {
  const shape = listOf(entry.shape, numberOf)
  const factor = /\.lora_([AB])(\.|$)/i.exec(name)?.[1]?.toUpperCase()
  if (shape.length >= 2) {
    const [rows, columns] = [shape[0]!, shape[1]!]
    // A is rank by inputs and B is outputs by rank: [32, 2048] as A and [2048, 32] as B both give
    // 32. A tensor that is neither counts with its smaller side.
    module.rank = Math.max(module.rank, factor === 'A' ? rows : factor === 'B' ? columns : Math.min(rows, columns))
  }
  const offsets = Array.isArray(entry.data_offsets) ? entry.data_offsets : []
  const [begin, end] = offsets.map(numberOf)
  if (offsets.length !== 2 || begin === undefined || end === undefined) return
  const norm = tensorL2Norm(data, begin, end, textOf(entry.dtype) ?? 'F32')
  // Zero also comes back for an unlisted type or for bytes out of reach, and then the module keeps
  // its flag as it was.
  if (norm <= 0) return
  module.hasWeights = true
  if (factor === 'A') module.normA = norm
  if (factor === 'B') module.normB = norm
}

const readers: Readonly<Record<string, readonly [width: number, read: (data: Buffer, at: number) => number]>> = {
  F32: [4, (data, at) => data.readFloatLE(at)],
  F16: [2, (data, at) => halfFloat(data.readUInt16LE(at))],
  BF16: [2, (data, at) => brainFloat(data.readUInt16LE(at))],
}

/** The length of a tensor as a vector; 0 when it can't be measured. What is no number is left out. */
export function tensorL2Norm(data: Buffer, begin: number, end: number, type: string): number {
  // A tensor that is only partly in the buffer counts as unmeasured, since the sum over a piece
  // would come out too small.
  const reader = readers[type]
  if (!reader || !Number.isInteger(begin) || begin < 0 || end > data.length) return 0
  const [width, read] = reader
  let sum = 0
  for (let at = begin; at + width <= end; at += width) {
    const value = read(data, at)
    if (Number.isFinite(value)) sum += value * value
  }
  return Math.sqrt(sum)
}

/**
 * One bit of sign, five of exponent, ten of fraction. 0xC000 has exponent 16 and fraction 0, which
 * gives -2.
 */
function halfFloat(bits: number): number {
  const sign = bits & 0x8000 ? -1 : 1
  const [exponent, fraction] = [(bits >> 10) & 31, (bits & 1023) / 1024]
  if (exponent === 31) return fraction ? Number.NaN : sign * Number.POSITIVE_INFINITY
  // Exponent 0 marks zero and the subnormal numbers, which lack the implied leading 1.
  return exponent === 0 ? sign * 2 ** -14 * fraction : sign * 2 ** (exponent - 15) * (1 + fraction)
}

/** The upper half of a number of 32 bits. */
const scratch = new DataView(new ArrayBuffer(4))
/**
 * DataView writes the high byte first, so the bits land in the upper half while the lower half
 * stays 0: 0x3F80 becomes 0x3F800000, which is 1.
 */
function brainFloat(bits: number): number {
  scratch.setUint16(0, bits)
  return scratch.getFloat32(0)
}

/** Without weights a usual size is taken. */
function editNorm({ hasWeights, normA, normB, rank }: Module): number {
  if (!hasWeights) return 0.1
  // The product of the norms is an upper bound for the norm of A times B, scaled down by the root
  // of the rank: 3 and 4 at rank 16 give 12 / 4 = 3. With one table measured, its own norm is
  // taken.
  return normA > 0 && normB > 0 ? (normA * normB) / Math.sqrt(Math.max(1, rank)) : Math.max(normA, normB)
}

/**
 * Held between 0.0005 and 0.15: a norm of 1 gives 0.08333, and from 1.8 upwards the result stays
 * at 0.15.
 */
const relativeDelta = (norm: number) => Math.min(0.15, Math.max(0.0005, norm / REFERENCE_NORM))

const layersOf = (
  architecture: SurgeryArchitecture,
  modules: readonly Module[],
  offendingKeys: readonly string[],
): readonly SurgeryLayer[] =>
  Array.from({ length: layerCountOf(architecture) }, (_, index) => {
    const changed = modules.filter(({ layer }) => layer === index).map((module) => deltaOf(module, architecture))
    // The dots on both sides keep layer 1 from matching a name with .12. in it.
    const gateFrozen = !offendingKeys.some((key) => key.includes(`.${index}.`))
    return surgeryLayer(index, architecture.layerKindAt(index), changed, { gateFrozen })
  })

function deltaOf(module: Module, { defaultRank }: SurgeryArchitecture): SurgeryModuleDelta {
  const norm = editNorm(module)
  return {
    moduleName: module.name,
    tensorKey: module.key,
    rank: module.rank || defaultRank,
    relFrobeniusDelta: roundTo(5, relativeDelta(norm)),
    l2Norm: roundTo(4, norm),
    precisionTier: 'q8_0',
  }
}
