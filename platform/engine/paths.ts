/*
 * Gathers an engine's folders: the config folder comes from its definition, while shells and tool
 * output share one data folder.
 */
import { join } from 'node:path'
import { engineDataFolder } from './contract/common.ts'
import type { EngineDefinition } from './contract/engine.ts'
import type { EnginePaths } from './parts.ts'

export function makePaths(definition: EngineDefinition): EnginePaths {
  const data = engineDataFolder()
  return {
    config: definition.config.directory,
    shells: join(data, 'shell'),
    toolOutput: join(data, 'tool-output'),
  }
}
