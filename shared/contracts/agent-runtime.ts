/*
 * Declares effect schemas and derives the static types from them, so a value checked at run time
 * and its TypeScript type follow one definition. The capabilities build on the permission modes,
 * which therefore have to be declared first.
 */
import { Schema } from 'effect'

/** The facts of an agent runtime that every chat session carries. */

export const AgentRuntimeKind = Schema.Literals([
  'native',
  'acp_registry',
  'acp_local',
  'acp_remote',
  'remote_api',
  'remote_ws',
  'openai_compat',
  'a2a',
])
export type AgentRuntimeKind = typeof AgentRuntimeKind.Type

export const PermissionMode = Schema.Literals(['default', 'auto-accept-edits', 'plan', 'auto', 'bypass'])
export type PermissionMode = typeof PermissionMode.Type

/**
 * No key is optional: a record that lacks one fails to decode. `permissionModes` may be empty, but
 * one unknown mode in it rejects the whole record.
 */
export const AgentRuntimeCapabilities = Schema.Struct({
  nativeFork: Schema.Boolean,
  nativeRollback: Schema.Boolean,
  midTurnSteer: Schema.Boolean,
  planCard: Schema.Boolean,
  permissionModes: Schema.Array(PermissionMode),
  supportsCloud: Schema.Boolean,
  supportsLocal: Schema.Boolean,
  supportsRemote: Schema.Boolean,
  supportsSessionList: Schema.Boolean,
  supportsSessionLoad: Schema.Boolean,
  supportsMcpOverAcp: Schema.Boolean,
  supportsElicitation: Schema.Boolean,
  supportsTerminalAuth: Schema.Boolean,
  hasWorkspaceFs: Schema.Boolean,
  hasTerminal: Schema.Boolean,
  hasDiffs: Schema.Boolean,
})
export interface AgentRuntimeCapabilities extends Schema.Schema.Type<typeof AgentRuntimeCapabilities> {}
