import { createHash } from 'node:crypto'
import { homedir } from 'node:os'
import path from 'node:path'
import type { EnginePlugin } from '#platform/engine/index.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { Feature } from '../../host/feature.ts'
import { safePathSegment } from '../../support/path-segment.ts'
import type { CoworkEgressPolicy } from './egress-policy.ts'
import { type CoworkEgressProxy, startCoworkEgressProxy } from './egress-proxy.ts'
import { GuestCalls } from './guest-calls.ts'
import type { GuestMachine } from './guest-tools.ts'
import { MaskedWorkspace } from './masked-workspace.ts'
import { ensureVmHelper, startVmHelper } from './vm-helper.ts'
import {
  CoworkVmImageMissingError,
  type CoworkVmReadiness,
  ensureSessionDisks,
  type HostMachine,
  hasContent,
  inspectReadiness,
} from './vm-images.ts'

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
export interface CoworkVmSession extends GuestMachine {
  readonly sessionId: string
  readonly workspace: MaskedWorkspace
  readonly egressProxy: CoworkEgressProxy
  /** Ends the machine and gives all files that ever came back from it. */
  stop(): Promise<readonly string[]>
}

export interface CoworkVmsOptions {
  readonly homeDir?: string
  /** Of the helper. */
  readonly source: string
  readonly warn: (message: string) => void
  readonly machine?: HostMachine
}

/** Of the engine host. Subagents belong to the conversation of their session. */
interface ToolHost {
  readonly resolveConversationId: (sessionId: string) => string | null
}

const ports = { tools: 10_420, egress: 10_421 } as const
const mountTag = 'vx_workspace'

/** Gives agent sessions virtual machines of their own, in which their tools work on a copy of the project. */
export class CoworkVms implements Feature<ToolHost> {
  readonly #options: CoworkVmsOptions
  readonly #homeDir: string
  readonly #rootDir: string
  readonly #sessions = new Map<string, Promise<CoworkVmSession>>()
  readonly #running = new Map<string, CoworkVmSession>()

  constructor(options: CoworkVmsOptions) {
    this.#options = options
    this.#homeDir = options.homeDir ?? homedir()
    this.#rootDir = path.resolve(process.env.VX_COWORK_VM_DIR?.trim() || path.join(this.#homeDir, '.vantrel', 'vm'))
  }

  async plugins({ resolveConversationId }: ToolHost): Promise<readonly EnginePlugin[]> {
    const { CoworkVmTools } = await import('./guest-tools.ts')
    const machineOf = (sessionId: string) => {
      const own = this.getSessionVm(sessionId)
      if (own || this.#running.size === 0) return own
      const conversation = resolveConversationId(sessionId)
      if (!conversation) return undefined
      return this.#running.values().find((other) => conversation === resolveConversationId(other.sessionId))
    }
    return [CoworkVmTools(machineOf)]
  }

  inspectReadiness(): CoworkVmReadiness {
    return inspectReadiness(this.#rootDir, this.#options.machine)
  }

  getSessionVm(sessionId: string): CoworkVmSession | undefined {
    return this.#running.get(sessionId)
  }

  /** A session that has a machine keeps it. */
  bootSessionVm(request: CoworkVmBootRequest): Promise<CoworkVmSession> {
    const { sessionId } = request
    const known = this.#sessions.get(sessionId)
    if (known) return known
    const booting = this.#boot(request)
    this.#sessions.set(sessionId, booting)
    booting.then(
      (session) => this.#running.set(sessionId, session),
      () => this.#sessions.delete(sessionId),
    )
    return booting
  }

  async close(): Promise<void> {
    const sessions = await Promise.allSettled(this.#sessions.values())
    await Promise.all(sessions.map((session) => session.status === 'fulfilled' && session.value.stop()))
  }

  async #boot(request: CoworkVmBootRequest): Promise<CoworkVmSession> {
    const { egressPolicy = {}, sessionId } = request
    const workspaceRoot = path.resolve(request.workspaceRoot)
    const images = this.inspectReadiness()
    if (images.missing.length > 0) throw new CoworkVmImageMissingError(images)
    const folder = path.join(this.#rootDir, 'sessions', safePathSegment(sessionId, 'default'))
    const disks = await ensureSessionDisks(images, folder)
    const stagingRoot = path.join(folder, 'virtiofs')
    const { source, warn } = this.#options
    const workspace = await MaskedWorkspace.prepare({ workspaceRoot, stagingRoot, mountTag, warn })
    const program = await ensureVmHelper(source, path.join(this.#homeDir, '.vantrel', 'bin'))
    const sockets = socketPaths(this.#rootDir, sessionId)
    const egressProxy = await startCoworkEgressProxy(sockets.egress, egressPolicy)
    const given = {
      ...{ kernel: images.kernelPath, rootfs: disks.rootDisk, 'session-disk': disks.scratchDisk },
      ...{ 'mount-dir': workspace.mountPath, 'mount-tag': mountTag },
      ...{ 'vsock-port': ports.tools, 'unix-socket': sockets.tools },
      ...{ 'egress-vsock-port': ports.egress, 'egress-unix-socket': sockets.egress },
      cpus: Math.max(request.cpus ?? 2, 1),
      'memory-mib': Math.max(request.memoryMiB ?? 2048, 512),
      ...(hasContent(images.initrdPath) && { initrd: images.initrdPath }),
    }
    try {
      const helper = await startVmHelper({
        ...{ program, cwd: folder, toolSocketPath: sockets.tools },
        arguments: Object.entries(given).flatMap(([name, value]) => [`--${name}`, String(value)]),
        limitMs: Math.max(request.bootTimeoutMs ?? 20_000, 1000),
      })
      const calls = new GuestCalls(helper.toolSocket, workspaceRoot)
      const stop = async () => {
        this.#running.delete(sessionId)
        this.#sessions.delete(sessionId)
        calls.close()
        await egressProxy.close()
        await helper.stop()
        await workspace
          .bringBack()
          .catch((error: unknown) => logNonFatalError('desktop/cowork-vm', error, 'bring-back'))
        return workspace.returnedPaths
      }
      return { sessionId, workspaceRoot, workspace, egressProxy, calls, stop }
    } catch (error) {
      await egressProxy.close()
      throw error
    }
  }
}

/** Short, since the system takes no long ones. */
function socketPaths(rootDir: string, sessionId: string) {
  const name = createHash('sha256').update(`${rootDir}:${sessionId}:${process.pid}`).digest('hex').slice(0, 12)
  return { tools: `/tmp/vx-vz-${name}-t.sock`, egress: `/tmp/vx-vz-${name}-e.sock` }
}
