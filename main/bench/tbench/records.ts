import type { TBenchSuiteChoice } from '#shared/commands/tbench-command.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'

/** What the parts of a practice run hand to each other. */

export type TBenchSuite = TBenchTaskSummary['suite']

/** A folder whose subfolders are tasks. */
export interface TBenchTaskRoot {
  readonly suite: TBenchSuite
  readonly suiteLabel: string
  readonly dir: string
}

export interface TBenchCatalogOptions {
  readonly env?: NodeJS.ProcessEnv
  readonly homeDir?: string
  readonly extraRoots?: readonly TBenchTaskRoot[]
}

export interface TBenchTask {
  /** The suite and the folder's name, as in `tb2/fix-git`. */
  readonly id: string
  /** The folder's name. */
  readonly slug: string
  readonly suite: TBenchSuite
  readonly suiteLabel: string
  readonly taskDir: string
  readonly name: string
  readonly version: string
  readonly description: string
  readonly category: string
  readonly subcategory: string
  readonly difficulty: string
  readonly tags: readonly string[]
  /** Paths in the practice container that a separate verifier gets. */
  readonly artifacts: readonly string[]
  /** An image that is ready to run. */
  readonly dockerImage: string | null
  readonly hasEnvironmentDockerfile: boolean
  /** Whether the tests run in a copy of the practice container or in an image of their own. */
  readonly verifierMode: 'same' | 'separate'
  readonly hasVerifyScript: boolean
  readonly cpus: number
  readonly memoryMb: number
  readonly buildTimeoutSec: number
  readonly agentTimeoutSec: number
  readonly verifierTimeoutSec: number
  /** What the agent is asked to do. */
  readonly instruction: string
}

export interface TBenchTaskQuery {
  readonly query: string
  readonly suite?: TBenchSuiteChoice
  /** Any task that the query's words fit. */
  readonly random?: boolean
}

export type TBenchTaskResolution =
  { readonly task: TBenchTask; readonly error?: undefined } | { readonly task: null; readonly error: string }

/** How a practice run tells what it is doing. */
export interface TBenchProgress {
  readonly status: (phase: string, detail?: string) => void
  /** Shows something as a command that has begun. It ends with what the returned function is told. */
  readonly step: (label: string) => (end: TBenchStepResult) => void
}

export interface TBenchStepResult {
  readonly exitCode: number
  readonly timedOut?: boolean
  readonly output: string
}

/** A service that runs containers. */
export interface TBenchRuntime {
  readonly dockerBin: string
  /** Its address; null for the one that `docker` itself chooses. */
  readonly dockerHost: string | null
  readonly endpointLabel: string
  readonly serverVersion: string
  /** As in "linux/arm64". */
  readonly osArch: string
}

export interface TBenchImage {
  readonly tag: string
  readonly source: 'cached' | 'pulled' | 'built'
}

/** A container in which the agent of a conversation works on a task. */
export interface TBenchPracticeSession {
  readonly trialId: string
  /** "" for the conversation of prompts that have none. */
  readonly conversationId: string
  readonly task: TBenchTask
  readonly runtime: TBenchRuntime
  readonly image: TBenchImage
  readonly containerName: string
  readonly containerId: string
  readonly containerWorkdir: string
  readonly hostMirrorDir: string
  readonly launcherDir: string
  /** Names in its working folder when it began. */
  readonly initialFiles: readonly string[]
  readonly startedAtMs: number
}

export interface TBenchCriterion {
  readonly name: string
  readonly status: 'passed' | 'failed' | 'other'
  readonly message: string
}

export interface TBenchVerification {
  readonly passed: boolean
  readonly reward: number
  readonly exitCode: number
  readonly timedOut: boolean
  readonly durationMs: number
  readonly mode: TBenchTask['verifierMode']
  readonly testsPassed: number
  readonly testsTotal: number
  readonly criteria: readonly TBenchCriterion[]
  readonly outputTail: string
  readonly verifiedAtMs: number
}
