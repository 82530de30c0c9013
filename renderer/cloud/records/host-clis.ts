/*
 * Describes one probe for a command-line agent and the inventory that gathers a host's probes. A
 * probe also records agents that weren't found, with `installed` false.
 */
import { Schema } from 'effect'
import { text } from '#shared/json/schemas.ts'

/** The command-line agents that were found on a machine. */

export const RuntimeCliProbe = Schema.Struct({
  id: text,
  command: text,
  installed: Schema.Boolean,
  resolvedPath: Schema.NullOr(text),
  /** How it was looked for. */
  source: Schema.Literals(['path', 'desktop_bridge', 'capability_tag', 'custom_probe']),
  registryAgentId: Schema.optional(text),
  presetId: Schema.optional(text),
})
export interface RuntimeCliProbe extends Schema.Schema.Type<typeof RuntimeCliProbe> {}

/**
 * `hostId` and `hostLabel` may be null but must be present. `installedCount` is a number of its
 * own, which the schema doesn't compare with `clis`.
 */
export const HostCliInventory = Schema.Struct({
  hostScope: Schema.Literals(['cloud', 'desktop']),
  hostId: Schema.NullOr(text),
  hostLabel: Schema.NullOr(text),
  platform: text,
  online: Schema.Boolean,
  installedCount: Schema.Number,
  clis: Schema.Array(RuntimeCliProbe),
  notes: Schema.Array(text),
})
export interface HostCliInventory extends Schema.Schema.Type<typeof HostCliInventory> {}
