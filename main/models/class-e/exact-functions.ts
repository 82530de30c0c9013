import { createHash } from 'node:crypto'

/**
 * Small functions over whole numbers that models and the program use for checks that must not go wrong. The first result
 * is the verdict: 1 when all is well.
 */
type ExactFunction = (...numbers: readonly number[]) => readonly [verdict: number, second: number, third: number]

export interface ExactReceipt {
  /** It ran, and its verdict is 1. */
  readonly ok: boolean
  readonly moduleId: string
  readonly code: ExactCode
  readonly outputs: readonly number[]
  /** Of the function's number, its arguments and its outputs. */
  readonly sha256Receipt: string
}

export type ExactCode = 'ok' | 'constraint_refused' | ExactRefusal

/** Why there is no result. The last two only concern functions that come as files. */
export type ExactRefusal =
  'unknown_module' | 'arg_out_of_range' | 'arity_mismatch' | 'numeric_overflow' | 'weight_digest_mismatch'

/** Beyond it, sums and products may be rounded. */
const largestExact = 2 ** 50

export const isClassEExact = (value: number): boolean => Number.isFinite(value) && Math.abs(value) <= largestExact
export const areExactArguments = (numbers: readonly number[]): boolean =>
  numbers.every((number) => Number.isInteger(number) && isClassEExact(number))

const bit = (holds: boolean) => (holds ? 1 : 0)
const noneNegative = (...numbers: readonly number[]) => numbers.every((number) => number >= 0)

const verifyDiff: ExactFunction = (start, count, newStart, newCount, lines, one, other) => {
  const isInside = start >= 1 && newStart >= 1 && noneNegative(count, newCount, other) && start - 1 + count <= lines
  return isInside && one === other ? [1, lines + newCount - count, newCount - count] : [0, lines, 0]
}

const rebasePatch: ExactFunction = (x1, x2, x3, x4, x5, x6, x7) => {
  const fits = x1 >= 1 && x4 >= 1 && noneNegative(x2, x3, x5, x6) && x1 + x2 <= x4 && x4 - 1 + x5 <= x7
  return fits ? [1, x4 + x3 - x2, x7 + x3 - x2 + x6 - x5] : [0, 0, x7]
}

/** Each with the count of its arguments. They are numbered in this order, from 1 on. */
const functions: Readonly<Record<string, readonly [count: number, compute: ExactFunction]>> = {
  'vx-exec-diff-verify': [7, verifyDiff],
  'vx-exec-json-schema': [
    8,
    (x1, x2, x3, x4, x5, x6, x7, x8) => {
      const fits = noneNegative(x5, x7) && x5 + x7 <= x8
      const isValid = fits && x1 === 1 && x2 >= 1 && x2 <= x3 && x4 === 1 && x6 === 1
      return [bit(isValid), isValid ? x2 + x5 + x7 : 0, bit(fits)]
    },
  ],
  'vx-exec-dep-sched': [
    6,
    (x1, x2, x3, x4, x5, x6) => {
      const isNext = x1 === 0 && x2 === 0 && x6 === 0 && x3 < x4 && x4 >= 1
      return isNext ? [1, x3 + 1, 10 * x5 + x4 - x3] : [0, x3, 0]
    },
  ],
  'vx-exec-arith-budget': [
    6,
    (x1, x2, x3, x4, x5, x6) => {
      const cost = x3 + x5 * x6
      const isCovered = noneNegative(x1, x2, x3, x5, x6) && cost <= x1 && x2 + cost <= x4
      return isCovered ? [1, x1 - cost, cost] : [0, x1, 0]
    },
  ],
  'vx-exec-patch-rebase': [7, rebasePatch],
  'vx-exec-glob-match': [
    7,
    (x1, x2, x3, x4, x5, x6, x7) => {
      const hasLength = (x3 === 0 && x1 === x2) || (x3 === 1 && x1 >= x2 - 1)
      const hasEnds = noneNegative(x5, x7) && x4 === x5 && x6 === x7 && x5 + x7 <= x1
      const matches = hasLength && hasEnds && x1 >= 1 && x2 >= 1
      return [bit(matches), matches ? x1 - x5 - x7 : 0, bit(hasLength)]
    },
  ],
  'vx-exec-semver-solve': [
    7,
    (x1, x2, x3, x4, x5, x6, x7) => {
      const difference = x1 - x4 || x2 - x5 || x3 - x6
      const isIn = noneNegative(x1, x2, x3, x4, x5, x6) && difference >= 0 && x1 < x7
      return [bit(isIn), isIn ? x7 - x1 - 1 : 0, bit(isIn && difference === 0)]
    },
  ],
  'vx-exec-wire-bounds': [
    7,
    (x1, x2, x3, x4, x5, x6, x7) => {
      const isField = x1 >= 1 && x1 <= x2 && x3 >= 0 && x3 <= 5
      const isInside = isField && x4 >= 1 && noneNegative(x5, x6) && x4 + x5 <= x6 && x6 <= x7
      return isInside ? [1, x4, x6 - x4 - x5] : [0, 0, 0]
    },
  ],
  'vx-exec-regex-nfa': [
    6,
    (x1, x2, x3, x4, x5, x6) => {
      const isSane = noneNegative(x1, x2, x6) && x3 >= x2
      const accepts = isSane && x2 <= x1 && x1 <= x3 && x4 === 1 && x5 === 1 && x6 === 0
      return [bit(accepts), accepts ? x3 - x1 : 0, bit(isSane)]
    },
  ],
  'vx-exec-conf-lint': [
    6,
    (x1, x2, x3, x4, x5, x6) => {
      const isBalanced = noneNegative(x1, x2, x3, x4) && x1 === x2 && x3 === x4 && x5 === 0 && x6 === 0
      return [bit(isBalanced), x1 - x2, x3 - x4]
    },
  ],
  'vx-exec-edit-anchor': [9, (x1, x2, x3, ...rest) => rebasePatch(x1 === 1 && x2 === 1 ? x3 : 0, ...rest)],
  'vx-exec-schema-diff-linked': [
    10,
    (x1, x2, x3, x4, ...rest) => verifyDiff(x1 === 1 && x2 >= 1 && x2 <= x3 ? x4 : 0, ...rest),
  ],
  'vx-exec-wire-patch-linked': [
    10,
    (x1, x2, x3, x4, ...rest) => rebasePatch(x1 >= 1 && x1 <= x2 && x3 >= 0 && x3 <= 65_536 ? x4 : 0, ...rest),
  ],
}

const names = Object.keys(functions)

/** From 1 on; 0 for a name that isn't here. */
export const numberOfFunction = (name: string): number => names.indexOf(name) + 1

/** Calls a function by its name. A call that makes no sense has a receipt as well. */
export function invokeExactFunction(name: string, numbers: readonly number[]): ExactReceipt {
  const moduleId = name.trim()
  const receipt = (code: ExactCode, outputs: readonly number[]) => exactReceipt(moduleId, numbers, code, outputs)
  if (numberOfFunction(moduleId) === 0) return receipt('unknown_module', [])
  if (!areExactArguments(numbers)) return receipt('arg_out_of_range', [0, 0, 0])
  const outputs = checkClassEModuleArgs(moduleId, numbers)
  if (!outputs) return receipt('arity_mismatch', [0, 0, 0])
  return receipt(outputs[0] === 1 ? 'ok' : 'constraint_refused', outputs)
}

/** Null when there is no such function, or when it takes another count of numbers. */
export function checkClassEModuleArgs(name: string, numbers: readonly number[]): readonly number[] | null {
  const known = numberOfFunction(name) > 0 ? functions[name] : undefined
  return known && known[0] === numbers.length ? known[1](...numbers) : null
}

export function exactReceipt(
  moduleId: string,
  numbers: readonly number[],
  code: ExactCode,
  outputs: readonly number[],
  number = numberOfFunction(moduleId),
): ExactReceipt {
  const sha256Receipt = digestOf([number, numbers.length, ...numbers, outputs.length, ...outputs])
  return { ok: code === 'ok', moduleId, code, outputs, sha256Receipt }
}

/** Each number counts with its last 32 bits. */
function digestOf(numbers: readonly number[]): string {
  const words = Buffer.alloc(numbers.length * 4)
  for (const [index, number] of numbers.entries()) words.writeUInt32LE(number >>> 0, index * 4)
  return createHash('sha256').update(words).digest('hex')
}
