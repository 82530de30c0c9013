/*
 * Turns whatever a server sent about sessions and machines into a snapshot with fixed types and
 * defaults. The top-level reader hands each list to a reader for one entry, and an entry for which
 * that reader returns null doesn't reach the snapshot. Where a field has two names, the one that
 * the interfaces here use is tried first. A value that isn't a record gives an empty snapshot
 * instead of an error.
 */
import { type JsonRecord, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { maybeNumber, oneOf } from '#shared/json/readers.ts'

/** The sessions of agents that run for the person, on their machines and in the cloud. */
export interface SessionBusSnapshot {
  readonly busMode: string
  readonly updatedAtMs: number
  readonly sessions: readonly BusSession[]
  readonly machines: readonly BusMachine[]
}

export interface BusSession {
  readonly id: string
  readonly kind: 'desktop' | 'cloud' | 'tui' | 'remote'
  readonly harness: string
  readonly machineId: string
  readonly machineLabel: string
  readonly title: string
  readonly cwd: string
  readonly branch: string
  readonly status: 'running' | 'idle' | 'error'
  readonly updatedAtMs: number
  readonly pid: number
  /** The newest of what it did. */
  readonly preview: string
  /** It takes commands from the page. */
  readonly commandable: boolean
  /** The conversation that shows it. */
  readonly conversationId?: string
}

export interface BusMachine {
  readonly id: string
  readonly label: string
  readonly host: string
  readonly platform: string
  readonly online: boolean
  readonly activeRuns: number
  readonly cpuCount?: number
  readonly ramGb?: number
  readonly gpuSummary?: string
}

/** Servers of different age have different names for the fields. */
export function normalizeSessionBusRecord(value: unknown): SessionBusSnapshot {
  const bus = recordOf(value)
  // A record without a time gets the present one; 0 is left for an answer that wasn't a record at
  // all.
  return {
    busMode: textOf(bus?.busMode) ?? textOf(bus?.bus_mode) ?? 'unbounded',
    updatedAtMs: bus ? (numberOf(bus.updatedAtMs) ?? Date.now()) : 0,
    sessions: listOf(bus?.sessions, readSession),
    machines: listOf(bus?.machines, readMachine),
  }
}

function readSession(value: unknown): BusSession | null {
  const told: JsonRecord = recordOf(value) ?? {}
  const id = trimmedTextOf(told.id)
  // The id must not be blank, as it also stands in for a missing title. `harness` entries have to
  // go before the next step, which would turn their unknown kind into `tui`.
  if (!id || told.kind === 'harness') return null
  const kind = oneOf(['desktop', 'cloud', 'tui', 'remote'], 'tui')(told.kind)
  const conversationId = textOf(told.conversationId) ?? textOf(told.chat_id)
  // A session takes commands unless the server said `false`, so a missing `commandable` means yes.
  // `harness` falls back to the kind settled above, not the one that was sent: `ide` gives `tui`
  // for both.
  return {
    id,
    kind,
    harness: textOf(told.harness) ?? kind,
    machineId: textOf(told.machineId) ?? textOf(told.machine_id) ?? 'local',
    machineLabel: textOf(told.machineLabel) ?? textOf(told.machine_label) ?? 'This Computer',
    title: trimmedTextOf(told.title) ?? id,
    cwd: textOf(told.cwd) ?? '',
    branch: textOf(told.branch) ?? '',
    preview: textOf(told.preview) ?? '',
    status: oneOf(['running', 'idle', 'error'], 'idle')(told.status),
    updatedAtMs: numberOf(told.updatedAtMs) ?? numberOf(told.updated_ms) ?? 0,
    pid: numberOf(told.pid) ?? 0,
    commandable: told.commandable !== false,
    ...(conversationId && { conversationId }),
  }
}

function readMachine(value: unknown): BusMachine | null {
  const told: JsonRecord = recordOf(value) ?? {}
  const id = trimmedTextOf(told.id)
  if (!id) return null
  const [cpuCount, ramGb, gpuSummary] = [maybeNumber(told.cpuCount), maybeNumber(told.ramGb), textOf(told.gpuSummary)]
  // Either sign is enough for online, the flag or the status; without one the machine is offline.
  // The numbers are compared with `undefined`, because a plain truth test would also leave out a
  // 0.
  return {
    id,
    label: textOf(told.label) || id,
    host: textOf(told.host) ?? '',
    platform: textOf(told.platform) ?? textOf(told.os) ?? '',
    online: told.online === true || told.status === 'online',
    activeRuns: numberOf(told.activeRuns) ?? 0,
    ...(cpuCount !== undefined && { cpuCount }),
    ...(ramGb !== undefined && { ramGb }),
    ...(gpuSummary && { gpuSummary }),
  }
}
