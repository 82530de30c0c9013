import { constants, statSync } from 'node:fs'
import { copyFile, mkdir, open, rename } from 'node:fs/promises'
import path from 'node:path'
import { runProgram } from './run-program.ts'

/** What a virtual machine starts from, and whether it can. */
export interface CoworkVmReadiness {
  readonly vmRootDir: string
  readonly kernelPath: string
  /** Optional. */
  readonly initrdPath: string
  readonly compressedRootfsPath: string
  readonly rootfsPath: string
  /** For people. Without an entry the machine can start. */
  readonly missing: readonly string[]
}

/** The machine that this program runs on. */
export interface HostMachine {
  readonly platform: string
  readonly arch: string
}

export class CoworkVmImageMissingError extends Error {
  readonly missing: readonly string[]

  constructor({ missing, vmRootDir }: CoworkVmReadiness) {
    super(`Cowork VM missing ${missing.join(', ')} in "${vmRootDir}" — provision under ~/.vantrel/vm/.`)
    this.missing = missing
  }
}

const sessionDiskBytes = 512 * 1024 * 1024
const decompressLimitMs = 120_000

export function inspectReadiness(vmRootDir: string, { arch, platform }: HostMachine = process): CoworkVmReadiness {
  const at = (name: string) => path.join(vmRootDir, name)
  const paths = {
    kernelPath: at('vmlinuz'),
    initrdPath: at('initramfs.img'),
    compressedRootfsPath: at('rootfs.img.zst'),
    rootfsPath: at('rootfs.img'),
  }
  const isSupported = platform === 'darwin' && arch === 'arm64'
  const missing = [
    ...(isSupported ? [] : [`darwin-arm64 Virtualization.framework (found ${platform}-${arch})`]),
    ...(hasContent(paths.kernelPath) ? [] : ['vmlinuz']),
    ...(hasContent(paths.compressedRootfsPath) || hasContent(paths.rootfsPath) ? [] : ['rootfs.img.zst']),
  ]
  return { vmRootDir, ...paths, missing }
}

export const hasContent = (file: string) => (statSync(file, { throwIfNoEntry: false })?.size ?? 0) > 0

export interface SessionDisks {
  readonly rootDisk: string
  readonly scratchDisk: string
}

/** The disks of a session, which stay for its next machine. */
export async function ensureSessionDisks(images: CoworkVmReadiness, folder: string): Promise<SessionDisks> {
  if (!hasContent(images.rootfsPath)) await decompress(images)
  await mkdir(folder, { recursive: true })
  const [rootDisk, scratchDisk] = [path.join(folder, 'rootfs-cow.img'), path.join(folder, 'sessiondata.img')]
  await makeWhole(rootDisk, (file) => copyFile(images.rootfsPath, file, constants.COPYFILE_FICLONE))
  await makeWhole(scratchDisk, async (file) => {
    const disk = await open(file, 'w')
    await disk.truncate(sessionDiskBytes).finally(() => disk.close())
  })
  return { rootDisk, scratchDisk }
}

const decompress = ({ compressedRootfsPath, rootfsPath }: CoworkVmReadiness) =>
  makeWhole(rootfsPath, (file) => runProgram('zstd', ['-d', '-f', compressedRootfsPath, '-o', file], decompressLimitMs))

/** What was cut off in the middle never counts as there. */
async function makeWhole(file: string, make: (temporary: string) => Promise<unknown>): Promise<void> {
  if (hasContent(file)) return
  const temporary = `${file}.${process.pid}-${Date.now()}.part`
  await make(temporary)
  await rename(temporary, file)
}
