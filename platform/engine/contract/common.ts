import { homedir } from 'node:os'
import { join } from 'node:path'
import { Data } from 'effect'

export interface Location {
  /** Absolute working folder. */
  readonly directory: string
}
export interface EngineModelRef {
  readonly providerID: string
  readonly id: string
}
export type Json = null | boolean | number | string | readonly Json[] | { readonly [key: string]: Json }
export type JsonSchema = Readonly<Record<string, unknown>>

export class EngineError extends Data.TaggedError('EngineError')<{
  readonly message: string
  readonly code: 'not_found' | 'invalid' | 'unavailable' | 'model' | 'storage'
  /** HTTP status of a failed model request. */
  readonly status?: number
  readonly cause?: unknown
}> {}

/** What a tool or an execute.before hook fails with; the model reads the message as the call's result. */
export class EngineToolError extends Data.TaggedError('EngineToolError')<{
  readonly message: string
  readonly metadata?: Readonly<Record<string, unknown>>
}> {}

/** How the message begins when a call doesn't fit the tool's schema. */
export const invalidArguments = 'Invalid arguments for '

/** Names that the rest of the program needs to find the engine's files and variables. */
export const engineNames = {
  /** Data folder; also the configuration sub-folder. */
  folder: 'vantrel-engine',
  /** Reserved dot-folder in a workspace: never indexed, copied or written by agents. */
  projectFolder: '.vantrel-engine',
  /** Lies directly in the application's configuration root. */
  databaseFile: 'engine.db',
  /** Lies in the engine's configuration folder. */
  configFile: 'engine.json',
  /** Set in every shell the engine starts. */
  sessionVariable: 'VANTREL_ENGINE_SESSION_ID',
  /** Value of x-vantrel-client. */
  clientID: 'vantrel-engine/1',
} as const

/**
 * XDG_DATA_HOME, else LOCALAPPDATA on Windows, else ~/.local/share; with the engine's folder appended.
 * Sub-folders: shell/<session>/<shell>.out, tool-output/<session>/. File: auth.json ({ "<provider>": { "key": "..." } }), only read, by others.
 */
export function engineDataFolder(env: NodeJS.ProcessEnv = process.env): string {
  const local = process.platform === 'win32' ? env.LOCALAPPDATA : undefined
  const base = env.XDG_DATA_HOME || local || join(env.HOME || homedir(), '.local', 'share')
  return join(base, engineNames.folder)
}
