import { createHash } from 'node:crypto'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { asError } from '../../base/as-error.ts'
import { safePathSegment } from '../../base/files/path-segment.ts'
import type { CoworkVmBootRequest, CoworkVmSessionHandle } from './cowork-vms.ts'
import { startCoworkEgressProxy } from './egress-proxy.ts'
import { CoworkVmImageMissingError, CoworkVmOperationError, VsockBridgeError } from './errors.ts'
import { CoworkVsockGuestRouter } from './guest-calls.ts'
import { MaskedWorkspaceMount } from './masked-workspace.ts'
import { ensureCoworkVzHelper, startVmHelper } from './vm-helper.ts'
import { type CoworkVmReadiness, ensureSessionDisks, hasContent } from './vm-images.ts'

export interface BootPlaces {
  readonly images: CoworkVmReadiness
  /** Of the helper program, which is built there when it is missing. */
  readonly programFolder: string
  readonly source: string
  readonly warn: (message: string) => void
  /** Ends the machine. */
  readonly signal: AbortSignal
}

const ports = { tools: 10_420, egress: 10_421 } as const
const mountTag = 'vx_workspace'

/** Copies the project, opens the way to the network and starts the machine. */
export async function bootSessionVm(request: CoworkVmBootRequest, places: BootPlaces): Promise<CoworkVmSessionHandle> {
  if (places.images.missingArtifacts.length > 0) throw CoworkVmImageMissingError.of(places.images)
  try {
    return await boot(request, places)
  } catch (error) {
    throw error instanceof VsockBridgeError ? error : asError(CoworkVmOperationError, error)
  }
}

async function boot(request: CoworkVmBootRequest, places: BootPlaces): Promise<CoworkVmSessionHandle> {
  const { egressPolicy = {}, sessionId } = request
  const { images, programFolder, signal, source, warn } = places
  const workspaceRoot = path.resolve(request.workspaceRoot)
  const folder = path.join(images.vmRootDir, 'sessions', safePathSegment(sessionId, 'default'))
  const disks = await ensureSessionDisks(images, folder)
  const stagingRoot = path.join(folder, 'virtiofs')
  const maskedMount = await MaskedWorkspaceMount.prepare({ workspaceRoot, stagingRoot, mountTag, warn })
  const program = await ensureCoworkVzHelper(source, programFolder)
  const sockets = socketPaths(images.vmRootDir, sessionId)
  const egressProxy = await startCoworkEgressProxy(sockets.egress, egressPolicy)
  const given = {
    kernel: images.kernelPath,
    rootfs: disks.rootDisk,
    'session-disk': disks.scratchDisk,
    'mount-dir': maskedMount.mountPath,
    'mount-tag': mountTag,
    'vsock-port': ports.tools,
    'unix-socket': sockets.tools,
    'egress-vsock-port': ports.egress,
    'egress-unix-socket': sockets.egress,
    cpus: Math.max(request.cpus ?? 2, 1),
    'memory-mib': Math.max(request.memoryMiB ?? 2048, 512),
    ...(hasContent(images.initrdPath) && { initrd: images.initrdPath }),
  }
  try {
    const helper = await startVmHelper({
      program,
      cwd: folder,
      signal,
      toolSocketPath: sockets.tools,
      arguments: Object.entries(given).flatMap(([name, value]) => [`--${name}`, String(value)]),
      limitMs: Math.max(request.bootTimeoutMs ?? 20_000, 1000),
    })
    const router = new CoworkVsockGuestRouter(helper.toolSocket, workspaceRoot)
    const syncAndStop = async () => {
      router.dispose()
      await egressProxy.close()
      await helper.stop()
      await maskedMount
        .syncBackToWorkspace()
        .catch((error: unknown) => logNonFatalError('desktop/cowork-vm', error, 'bring-back'))
      return maskedMount.getCumulativeSyncedPaths()
    }
    return { sessionId, workspaceRoot, maskedMount, egressProxy, router, syncAndStop }
  } catch (error) {
    await egressProxy.close()
    throw error
  }
}

/** Short, since the system takes no long ones. */
function socketPaths(rootDir: string, sessionId: string) {
  const name = createHash('sha256').update(`${rootDir}:${sessionId}:${process.pid}`).digest('hex').slice(0, 12)
  return { tools: `/tmp/vx-vz-${name}-t.sock`, egress: `/tmp/vx-vz-${name}-e.sock` }
}
