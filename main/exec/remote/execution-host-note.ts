import { recordOf, textOf } from '#shared/json/fields.ts'
import type { StepZeroProbe } from './remote-host-client.ts'

export interface ExecutionHostMove {
  readonly fromLabel: string
  readonly toLabel: string
  readonly hostId: string
  readonly cwd: string
  /** What a look at the new place has told, if it was taken. */
  readonly probe: unknown
}

const mostEntries = 24

/** Tells the model that its tools run elsewhere now, and what it finds there. */
export function formatExecutionHostChangedDelta({ cwd, fromLabel, hostId, probe, toLabel }: ExecutionHostMove): string {
  const move = { kind: 'execution_host_changed', from: fromLabel, to: toLabel, hostId, cwd }
  const attributes = Object.entries(move).map(([name, value]) => `${name}="${value}"`)
  return [
    `<context_delta ${attributes.join(' ')}>`,
    `Tool execution target changed from ${fromLabel} to ${toLabel} (${cwd}). Prior filesystem observations from ${fromLabel} are no longer current.`,
    ...(isProbe(probe) ? describe(probe) : []),
    '</context_delta>',
  ].join('\n')
}

const isProbe = (probe: unknown): probe is StepZeroProbe => textOf(recordOf(probe)?.os) !== undefined

function describe(probe: StepZeroProbe): readonly string[] {
  const { arch, cwd, gitBranch, gitDirtyCount, gitHead, os, shell, toolchains, topLevelEntries } = probe
  const git = `branch=${gitBranch || 'detached'} head=${gitHead || 'unknown'} dirty=${gitDirtyCount}`
  return [
    `Host Environment: os=${os} arch=${arch} shell=${shell} cwd=${cwd}`,
    ...(gitBranch || gitHead ? [`Git: ${git}`] : []),
    ...(toolchains.length > 0 ? [`Toolchains: ${toolchains.join(', ')}`] : []),
    ...(topLevelEntries.length > 0 ? [`Top-Level Entries: ${topLevelEntries.slice(0, mostEntries).join(', ')}`] : []),
  ]
}
