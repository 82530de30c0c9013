import { hash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import {
  areExactArguments,
  checkClassEModuleArgs,
  type ExactReceipt,
  exactReceipt,
  invokeExactFunction,
  numberOfFunction,
} from './exact-functions.ts'
import { type ClassEWeightModule, evalClassEModule, loadClassEModuleDir } from './weight-module.ts'

/** The exact functions of the program, and those that lie in a folder of the person's. */
export class ClassEModuleRegistry {
  readonly #folder: string
  #loaded: ReadonlyMap<string, ClassEWeightModule> | undefined

  /** The folder is read at the first call. */
  constructor(folder: string) {
    this.#folder = folder
  }

  /** Fails when a module calculates something else than the program's own function of that name. */
  invoke(name: string, numbers: readonly number[]): ExactReceipt {
    this.#loaded ??= loadModules(this.#folder)
    const moduleId = name.trim()
    const module = this.#loaded.get(moduleId)
    if (!module) return invokeExactFunction(moduleId, numbers)
    if (!areExactArguments(numbers)) return exactReceipt(moduleId, numbers, 'arg_out_of_range', [0, 0, 0])
    if (digestNow(module.file) !== module.digest) {
      return exactReceipt(moduleId, numbers, 'weight_digest_mismatch', Array<number>(module.outputs).fill(0))
    }
    const { code, outputs } = evalClassEModule(module, numbers)
    const own = code === 'ok' ? checkClassEModuleArgs(moduleId, numbers) : null
    if (own?.some((value, index) => value !== outputs[index])) {
      throw new Error(`[Class-E Parity Fault] ${moduleId} weight output [${outputs}] != CPU [${own}]`)
    }
    const verdict = code === 'ok' && outputs[0] !== 1 ? 'constraint_refused' : code
    return exactReceipt(moduleId, numbers, verdict, outputs, numberOfFunction(moduleId) || FOREIGN)
  }
}

/** What stands in receipts for a module that isn't the program's. */
const FOREIGN = 99

/** One that can't be trusted is left out. */
function loadModules(folder: string): ReadonlyMap<string, ClassEWeightModule> {
  const modules = new Map<string, ClassEWeightModule>()
  for (const name of namesIn(folder)) {
    try {
      const module = loadClassEModuleDir(path.join(folder, name))
      if (module) modules.set(module.name, module)
    } catch (error) {
      logNonFatalError('exact-modules', error, name)
    }
  }
  return modules
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder).sort()
  } catch {
    return [] // most people have none
  }
}

/** Null when the file has gone. */
function digestNow(file: string): string | null {
  try {
    return hash('sha256', readFileSync(file))
  } catch {
    return null
  }
}
