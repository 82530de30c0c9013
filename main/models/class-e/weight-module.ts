/*
 * Turns a module's folder into checked tables of numbers, and runs such tables on a list of
 * arguments. Loading goes from the manifest to the digest, then to the header and the tables, and
 * throws at the first thing that doesn't hold. Evaluation relies on those checks: it indexes the
 * tables without looking at their sizes again. Arguments or sums that don't fit come back as a
 * code with zeros. A module isn't changed by a run, so it can be kept and run again.
 */
import { hash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { numberOf, parseRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { areExactArguments, type ExactRefusal, isClassEExact } from './exact-functions.ts'

/** An exact function that comes as a file: a small network whose every step is a whole calculation. */
export interface ClassEWeightModule {
  readonly name: string
  readonly file: string
  /** Of the file, as it was when it was read. */
  readonly digest: string
  /**
   * Length of the state, and so of one row in `up`, `gate` and `readout`.
   */
  readonly width: number
  readonly inputs: number
  readonly outputs: number
  /**
   * Run in this order, each on the state that the one before it left.
   */
  readonly layers: readonly Layer[]
  readonly readout: Float64Array
}

/** Tables of one row for each unit, but `down` of one for each number of the state. */
interface Layer {
  readonly units: number
  readonly up: Float64Array
  readonly gate: Float64Array
  /**
   * Laid out the other way round: the number for `index` and `unit` stands at `index * units +
   * unit`.
   */
  readonly down: Float64Array
}

/** Reads a module's folder. Null when it holds none. Fails with a message when what it holds can't be trusted. */
export function loadClassEModuleDir(folder: string): ClassEWeightModule | null {
  const manifestFile = path.join(folder, 'manifest.json')
  if (!existsSync(manifestFile)) return null
  const manifest = parseRecord(readFileSync(manifestFile, 'utf8'))
  const name = textOf(manifest?.name)
  if (!name) throw new Error(`${manifestFile} names no module.`)
  const file = path.join(folder, 'weights.safetensors')
  return loadClassEWeightModule(readFileSync(file), { name, file, expected: textOf(manifest?.weight_digest) })
}

interface Source {
  readonly name: string
  readonly file: string
  readonly expected?: string
}

export function loadClassEWeightModule(bytes: Buffer, { name, file, expected }: Source): ClassEWeightModule {
  const digest = hash('sha256', bytes)
  // The digest calculated here is in lower case, so an expected one in capitals matches too.
  if (expected && expected.toLowerCase() !== digest) {
    throw new Error(`[Class-E Tamper Refusal] weight_digest_mismatch for ${name}: expected ${expected}, got ${digest}`)
  }
  if (bytes.length < 16) throw new Error(`[Class-E Corrupt Artifact] ${name} safetensors buffer too short`)
  // Eight bytes of length, then the JSON header, then the data. With a length of 100, the data
  // begins at byte 108.
  const headerBytes = Number(bytes.readBigUInt64LE(0))
  if (headerBytes === 0 || 8 + headerBytes > bytes.length) {
    throw new Error(`[Class-E Corrupt Header] ${name} invalid header length ${headerBytes}`)
  }
  const header = parseRecord(bytes.toString('utf8', 8, 8 + headerBytes))
  const about = recordOf(header?.__metadata__)
  // A missing count becomes NaN, which the check for safe integers refuses.
  const [width, depth, inputs, outputs] = ['width', 'layers', 'inputs', 'outputs'].map((key) => Number(about?.[key]))
  const isSane = [width, depth, inputs, outputs].every((count) => Number.isSafeInteger(count) && count! >= 0)
  // The state holds a constant 1 before the inputs, so it needs at least one place more than there
  // are inputs. Otherwise `state.set` would fail in the evaluation.
  if (about?.format !== 'exec-vm-v1' || about.dtype !== 'F64' || !isSane || width! <= inputs!) {
    throw new Error(`[Class-E Unsupported Profile] ${name} requires exec-vm-v1 F64 metadata`)
  }

  // Offsets in the header count from here, not from the start of the file.
  const data = bytes.subarray(8 + headerBytes)
  /** Its numbers, of which there have to be enough for so many rows. */
  const table = (tensor: string, rows: (shape: readonly unknown[]) => number): Float64Array => {
    const { dtype, data_offsets: offsets, shape } = recordOf(header?.[tensor]) ?? {}
    if (dtype !== 'F64' || !Array.isArray(offsets)) {
      throw new Error(`[Class-E Missing Tensor] ${name} missing F64 tensor "${tensor}"`)
    }
    const [begin = -1, end = -1] = offsets.map((offset) => numberOf(offset) ?? -1)
    // For 3 rows of width 4 that is 96 bytes. A longer tensor passes as well.
    const needed = rows(Array.isArray(shape) ? shape : []) * width! * 8
    const fits = Number.isSafeInteger(begin) && begin >= 0 && end >= begin && end <= data.length
    if (!fits || (end - begin) % 8 !== 0 || !(end - begin >= needed)) {
      throw new Error(`[Class-E Tensor Bounds] ${name} invalid offsets on "${tensor}"`)
    }
    // Read one by one, because a Float64Array laid over the buffer would need an aligned start and
    // would take the byte order of the machine.
    const values = Float64Array.from({ length: (end - begin) / 8 }, (_, index) => data.readDoubleLE(begin + index * 8))
    const wrong = values.findIndex((value) => !isClassEExact(value))
    if (wrong < 0) return values
    throw new Error(`[Class-E Non-Exact Weight] ${name} tensor "${tensor}" index ${wrong} out of binary64 exact range`)
  }

  const layers = Array.from({ length: depth! }, (_, index): Layer => {
    let units = 0
    // Has to come before the gate and `down`: its shape sets `units`, by which the other two are
    // measured.
    const up = table(`L${index}.ffn.W_up`, ([rows]) => {
      units = numberOf(rows) ?? 0
      return units
    })
    const [gate, down] = ['W_gate', 'W_down'].map((part) => table(`L${index}.ffn.${part}`, () => units))
    return { units, up, gate: gate!, down: down! }
  })
  const readout = table('readout.W_out', () => outputs!)
  return { name, file, digest, width: width!, inputs: inputs!, outputs: outputs!, layers, readout }
}

export interface Evaluation {
  readonly code: 'ok' | ExactRefusal
  readonly outputs: readonly number[]
}

/** Calculates in the order in which the numbers stand, so that every computer comes to the same result. */
export function evalClassEModule(module: ClassEWeightModule, numbers: readonly number[]): Evaluation {
  const { inputs, layers, outputs, readout, width } = module
  const refuse = (code: ExactRefusal) => ({ code, outputs: Array<number>(outputs).fill(0) })
  if (numbers.length !== inputs) return refuse('arity_mismatch')
  if (!areExactArguments(numbers)) return refuse('arg_out_of_range')

  let state = new Float64Array(width)
  // With width 5 and the arguments 7 and 9 the state is 1, 7, 9, 0, 0. The leading 1 lets a row
  // add a constant.
  state.set([1, ...numbers])
  for (const { down, gate, units, up } of layers) {
    // A layer adds to the state. Its units all read the old one, so none sees what another has
    // written.
    const next = state.slice()
    const hidden = new Float64Array(units)
    for (let unit = 0; unit < units; unit++) {
      const [sum, opening] = [up, gate].map((rows) => rowTimes(rows, unit, state))
      // The gate multiplies when positive and shuts otherwise: a sum of 6 gives 18 with an opening
      // of 3, and 0 with -2.
      hidden[unit] = sum! * Math.max(opening!, 0)
      if (![sum!, opening!, hidden[unit]!].every(isClassEExact)) return refuse('numeric_overflow')
    }
    for (let index = 0; index < width; index++) {
      for (let unit = 0; unit < units; unit++) next[index]! += down[index * units + unit]! * hidden[unit]!
      if (!isClassEExact(next[index]!)) return refuse('numeric_overflow')
    }
    state = next
  }
  // Rounding makes 2.5 into 3 and -2.5 into -3.
  return { code: 'ok', outputs: Array.from({ length: outputs }, (_, row) => rounded(rowTimes(readout, row, state))) }
}

/**
 * The table is flat: at width 4, row 2 begins at index 8.
 */
function rowTimes(rows: Float64Array, row: number, state: Float64Array): number {
  let sum = 0
  for (let index = 0; index < state.length; index++) sum += rows[row * state.length + index]! * state[index]!
  return sum
}

/** Halves go away from zero, and there is only one zero. */
const rounded = (value: number) => Math.trunc(value + (value >= 0 ? 0.5 : -0.5)) + 0
