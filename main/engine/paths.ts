import path from 'node:path'
import { engineNames } from '#platform/engine/index.ts'
import { resolveConfigRoot } from '../base/env/config-folder.ts'

/** Where engine and host keep their files. */
export interface EngineHostPaths {
  /** Or ":memory:". */
  readonly database: string
  /** Holds the engine's configuration. */
  readonly config: string
  /** The next four are absent when the owner of such files knows their place. */
  readonly sessions?: string
  readonly projects?: string
  readonly searchDb?: string
  readonly stores?: string
}

/** What the assembly may say of them. */
export interface GivenPaths {
  /** ":memory:" keeps the engine's data in memory. The other places follow from `configDir`, see below. */
  readonly databasePath?: string
  readonly configDir?: string
  readonly sessionsDir?: string
  readonly projectsDir?: string
  readonly searchDbPath?: string
}

/** A configuration folder of one's own takes everything else along, so that two programs share nothing. */
export function resolveEnginePaths(given: GivenPaths, env: NodeJS.ProcessEnv = process.env): EngineHostPaths {
  const root = resolveConfigRoot(env)
  const usual = path.join(root, engineNames.folder)
  const config = path.resolve(given.configDir?.trim() || usual)
  const apart = config !== path.resolve(usual)
  return {
    database: given.databasePath ?? path.join(root, engineNames.databaseFile),
    config,
    sessions: given.sessionsDir ?? (apart ? path.join(config, 'sessions') : undefined),
    projects: given.projectsDir ?? (apart ? path.join(config, 'projects') : undefined),
    searchDb: given.searchDbPath ?? (apart ? path.join(config, 'agent', 'conversation-search.sqlite') : undefined),
    stores: apart ? path.join(config, 'stores') : undefined,
  }
}
