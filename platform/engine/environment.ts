import type { EngineDefinition } from './contract/engine.ts'
import type { EngineParts } from './parts.ts'

/** What the programs that the engine starts get: what this one has, and what it lacks beside the person's terminal. */
export function makeEnvironment({
  loginVariables,
  privateVariables = [],
}: EngineDefinition): EngineParts['environment'] {
  // On Windows a variable is found however its name is written.
  const asFound = (name: string) => (process.platform === 'win32' ? name.toUpperCase() : name)
  const hidden = new Set(privateVariables.map(asFound))
  return () =>
    Object.fromEntries(
      Object.entries({ ...loginVariables?.(), ...process.env }).flatMap(([name, value]) =>
        value === undefined || hidden.has(asFound(name)) ? [] : [[name, value]],
      ),
    )
}
