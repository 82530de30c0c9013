/*
 * Tells whether the images a virtual machine starts from are in a folder, and lays out the two
 * disks of each session. The result of the inspection carries the paths that `ensureSessionDisks`
 * then works from, but the disks are made without a look at `missingArtifacts`, so callers have to
 * read that list first. Whatever is made here goes through `makeWhole`, which is why a file with
 * content can count as finished.
 */
import { constants } from 'node:fs'
import { copyFile, mkdir, open } from 'node:fs/promises'
import path from 'node:path'
import { statsOf } from '../../base/files/stats-of.ts'
import { makeWhole } from './make-whole.ts'
import { runProgram } from './run-program.ts'

/** What a virtual machine starts from, and whether it can. */
export interface CoworkVmReadiness {
  readonly vmRootDir: string
  readonly kernelPath: string
  /** Optional. */
  readonly initrdPath: string
  readonly compressedRootfsPath: string
  readonly decompressedRootfsPath: string
  /** For people. Without an entry the machine can start. */
  readonly missingArtifacts: readonly string[]
}

/** The machine that this program runs on. */
export interface HostMachine {
  readonly platform: string
  readonly arch: string
}

const sessionDiskBytes = 512 * 1024 * 1024
const decompressLimitMs = 120_000

export function inspectCoworkVmReadiness(
  vmRootDir: string,
  { arch, platform }: HostMachine = process,
): CoworkVmReadiness {
  const at = (name: string) => path.join(vmRootDir, name)
  const paths = {
    kernelPath: at('vmlinuz'),
    initrdPath: at('initramfs.img'),
    compressedRootfsPath: at('rootfs.img.zst'),
    decompressedRootfsPath: at('rootfs.img'),
  }
  const isSupported = platform === 'darwin' && arch === 'arm64'
  // Either form of the root image will do, and a lacking `initramfs.img` is never listed. An empty
  // folder on linux-x64 gives three entries: the platform, `vmlinuz` and `rootfs.img.zst`.
  const missingArtifacts = [
    ...(isSupported ? [] : [`darwin-arm64 Virtualization.framework (found ${platform}-${arch})`]),
    ...(hasContent(paths.kernelPath) ? [] : ['vmlinuz']),
    ...(hasContent(paths.compressedRootfsPath) || hasContent(paths.decompressedRootfsPath) ? [] : ['rootfs.img.zst']),
  ]
  return { vmRootDir, ...paths, missingArtifacts }
}

export const hasContent = (file: string) => (statsOf(file)?.size ?? 0) > 0

export interface SessionDisks {
  readonly rootDisk: string
  readonly scratchDisk: string
}

/** The disks of a session, which stay for its next machine. */
export async function ensureSessionDisks(images: CoworkVmReadiness, folder: string): Promise<SessionDisks> {
  await unlessThere(images.decompressedRootfsPath, (file) =>
    runProgram('zstd', ['-d', '-f', images.compressedRootfsPath, '-o', file], decompressLimitMs),
  )
  await mkdir(folder, { recursive: true })
  const [rootDisk, scratchDisk] = [path.join(folder, 'rootfs-cow.img'), path.join(folder, 'sessiondata.img')]
  // Shares blocks with the image where the file system can, and copies in full elsewhere. A root
  // disk that is already there stays, even when the image is newer.
  await unlessThere(rootDisk, (file) => copyFile(images.decompressedRootfsPath, file, constants.COPYFILE_FICLONE))
  await unlessThere(scratchDisk, async (file) => {
    const disk = await open(file, 'w')
    // Lengthens the empty file to 536,870,912 zero bytes, so that `hasContent` finds it next time.
    // The handle is closed on failure too.
    await disk.truncate(sessionDiskBytes).finally(() => disk.close())
  })
  return { rootDisk, scratchDisk }
}

const unlessThere = async (file: string, make: Parameters<typeof makeWhole>[1]) => {
  if (!hasContent(file)) await makeWhole(file, make)
}
