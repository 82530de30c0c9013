import path from 'node:path'
import type { EnginePlugin } from '#platform/engine/index.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { personal } from '../../base/person.ts'
import type { Feature } from '../../host/feature.ts'
import type { CoworkEgressPolicy } from './egress-policy.ts'
import type { CoworkEgressProxy } from './egress-proxy.ts'
import type { GuestMachine } from './guest-tools.ts'
import type { MaskedWorkspaceMount } from './masked-workspace.ts'
import { type CoworkVmReadiness, type HostMachine, inspectCoworkVmReadiness } from './vm-images.ts'

export interface CoworkVmBootRequest {
  /** Of the engine. */
  readonly sessionId: string
  readonly workspaceRoot: string
  readonly egressPolicy?: CoworkEgressPolicy
  readonly cpus?: number
  readonly memoryMiB?: number
  readonly bootTimeoutMs?: number
}

/** The virtual machine of a session. */
export interface CoworkVmSessionHandle extends GuestMachine {
  readonly sessionId: string
  readonly maskedMount: MaskedWorkspaceMount
  readonly egressProxy: CoworkEgressProxy
  /** Ends the machine and gives all files that ever came back from it. */
  syncAndStop(): Promise<readonly string[]>
}

export interface CoworkVmManagerOptions {
  readonly homeDir: string
  /** Of the program that runs the machines. */
  readonly source: string
  readonly warn: (message: string) => void
  readonly machine?: HostMachine
}

/** Of the engine host. Subagents belong to the conversation of their session. */
interface ToolHost {
  readonly resolveConversationId: (sessionId: string) => string | null
}

/** By session. */
interface Machines {
  readonly sessions: Map<string, Promise<CoworkVmSessionHandle>>
  readonly running: Map<string, CoworkVmSessionHandle>
  /** Also ends a machine that is still starting. */
  readonly closing: AbortController
}

/** Gives agent sessions virtual machines of their own, in which their tools work on a copy of the project. */
export class CoworkVmManager implements Feature<ToolHost> {
  readonly #options: CoworkVmManagerOptions
  readonly #rootDir: string
  readonly #machines = personal(
    (): Machines => ({ sessions: new Map(), running: new Map(), closing: new AbortController() }),
    (machines) => {
      const end = stopAll(machines).catch((error) => logNonFatalError('cowork-vm', error, 'stop'))
      this.#ending = Promise.all([this.#ending, end])
    },
  )
  /** The machines of people who have left. */
  #ending: Promise<unknown> = Promise.resolve()
  #conversationOf: ToolHost['resolveConversationId'] = () => null

  constructor(options: CoworkVmManagerOptions) {
    this.#options = options
    this.#rootDir = path.resolve(process.env.VX_COWORK_VM_DIR?.trim() || path.join(options.homeDir, '.vantrel', 'vm'))
  }

  async plugins({ resolveConversationId }: ToolHost): Promise<readonly EnginePlugin[]> {
    this.#conversationOf = resolveConversationId
    const { createCoworkVmPlugin } = await import('./guest-tools.ts')
    return [createCoworkVmPlugin((sessionId) => this.machineOf(sessionId))]
  }

  /** Where the tools of a session work, also those of a subagent. */
  machineOf(sessionId: string): CoworkVmSessionHandle | undefined {
    const own = this.getSessionVm(sessionId)
    const { running } = this.#machines()
    if (own || running.size === 0) return own
    const conversation = this.#conversationOf(sessionId)
    if (!conversation) return undefined
    return running.values().find((other) => conversation === this.#conversationOf(other.sessionId))
  }

  inspectReadiness(): CoworkVmReadiness {
    return inspectCoworkVmReadiness(this.#rootDir, this.#options.machine)
  }

  getSessionVm(sessionId: string): CoworkVmSessionHandle | undefined {
    return this.#machines().running.get(sessionId)
  }

  /** A session that has a machine keeps it. */
  bootSessionVm(request: CoworkVmBootRequest): Promise<CoworkVmSessionHandle> {
    const { sessionId } = request
    const machines = this.#machines()
    const known = machines.sessions.get(sessionId)
    if (known) return known
    const booting = this.#boot(request, machines)
    machines.sessions.set(sessionId, booting)
    booting.then(
      (session) => machines.running.set(sessionId, session),
      () => machines.sessions.delete(sessionId),
    )
    return booting
  }

  async close(): Promise<void> {
    await Promise.all([this.#ending, stopAll(this.#machines())])
  }

  async #boot(request: CoworkVmBootRequest, machines: Machines): Promise<CoworkVmSessionHandle> {
    const { homeDir, source, warn } = this.#options
    const { bootSessionVm } = await import('./boot-session-vm.ts')
    const programFolder = path.join(homeDir, '.vantrel', 'bin')
    const session = await bootSessionVm(request, {
      images: this.inspectReadiness(),
      programFolder,
      source,
      warn,
      signal: machines.closing.signal,
    })
    return {
      ...session,
      syncAndStop: () => {
        machines.running.delete(session.sessionId)
        machines.sessions.delete(session.sessionId)
        return session.syncAndStop()
      },
    }
  }
}

async function stopAll({ closing, sessions }: Machines): Promise<void> {
  closing.abort()
  const ended = await Promise.allSettled(sessions.values())
  await Promise.all(ended.map((session) => session.status === 'fulfilled' && session.value.syncAndStop()))
}
