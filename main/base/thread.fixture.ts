/** What the test of threads calls. */
export const add = async (a: number, b: number) => a + b

export function fail(): never {
  throw Object.assign(new Error('No such thing.'), { code: 'ENOENT' })
}

export const leave = () => process.exit(3)

export function workForEver(): never {
  for (;;);
}

/**
 * Functions can't be cloned, so this answer can't be posted back.
 */
export const uncopyable = () => () => {}

/**
 * Belongs to the loaded module: a new thread counts from 1 again.
 */
let calls = 0
export const countCalls = () => ++calls
