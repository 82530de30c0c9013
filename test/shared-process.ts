import { afterAll, vi } from 'vitest'

// Runs before every test file that shares its process with others: loading the packages takes longer than most tests. So
// each file leaves the process as it was, and the next one gets modules of the project that nobody has used.

const { env } = process
const variables = { ...env }
const globals = Object.getOwnPropertyDescriptors(globalThis)

afterAll(() => {
  vi.resetModules()
  for (const name of Reflect.ownKeys(globalThis)) if (!(name in globals)) Reflect.deleteProperty(globalThis, name)
  Object.defineProperties(globalThis, globals)
  for (const name of Object.keys(env)) if (!(name in variables)) delete env[name]
  Object.assign(env, variables)
})
