import { dockerCommandEnv } from '../../../harness/container/docker.ts'
import type { TBenchProgress, TBenchRuntime } from '../records.ts'
import { runTBenchProcess, type TBenchProcessResult, type ToolOptions } from '../run-tool.ts'

/** One practice run, as its steps see it. */
export interface TBenchRun {
  readonly progress: TBenchProgress
  /** Comes when the person interrupts it. */
  readonly signal?: AbortSignal
}

export type DockerOptions = Omit<ToolOptions, 'env'>

export function runDocker(
  { dockerBin, dockerHost }: Pick<TBenchRuntime, 'dockerBin' | 'dockerHost'>,
  args: readonly string[],
  options: DockerOptions,
): Promise<TBenchProcessResult> {
  return runTBenchProcess(dockerBin, args, {
    ...options,
    env: { ...process.env, ...dockerCommandEnv(dockerHost ?? '') },
  })
}

/** Shows the lines of a command that takes long as the state of the turn. */
export const linesAsStatus =
  ({ progress }: TBenchRun, phase: string) =>
  (line: string): void =>
    progress.status(phase, line.slice(0, 110))
