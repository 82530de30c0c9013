import path from 'node:path'
import { isInside, realPathOf } from '../../exec/workspace/paths.ts'
import type { ContainerBinding } from '../host.ts'

type Mirror = Pick<ContainerBinding, 'containerWorkdir' | 'hostMirrorDir'>

const usualWorkdir = '/app'
const hiddenFolders = ['/tests', '/solution']

const workdirOf = ({ containerWorkdir }: Mirror) => path.posix.normalize(containerWorkdir || usualWorkdir)

/** Where this computer mirrors a file of a container. One outside the container's working folder keeps its path. */
export function toHostMirrorPath(mirror: Mirror, named: string): string {
  const inside = insideOf(mirror, path.posix.resolve(workdirOf(mirror), inContainerForm(named)))
  return inside === undefined ? named : path.join(mirror.hostMirrorDir, inside)
}

/** A path as the container knows it. Agents also name files by their places in the mirror. */
export async function mapHostPathToContainer(mirror: Mirror, named: string): Promise<string> {
  const workdir = workdirOf(mirror)
  if (!path.isAbsolute(named)) return path.posix.resolve(workdir, inContainerForm(named))
  const { hostMirrorDir } = mirror
  const mirrors = hostMirrorDir ? [path.resolve(hostMirrorDir), await realPathOf(hostMirrorDir)] : []
  const place = mirrors.find((folder) => isInside(folder, named))
  return path.posix.resolve(workdir, inContainerForm(place === undefined ? named : path.relative(place, named)))
}

/** From the container's working folder; undefined for what lies elsewhere. */
export function insideOf(mirror: Mirror, containerPath: string): string | undefined {
  const inside = path.posix.relative(workdirOf(mirror), containerPath)
  return inside === '..' || inside.startsWith('../') ? undefined : inside
}

/** What would tell an agent how its work is judged. */
export function isHiddenEvaluationPath(containerPath: string): boolean {
  const plain = path.posix.normalize(containerPath)
  return hiddenFolders.some((folder) => plain === folder || plain.startsWith(`${folder}/`))
}

/** An agent may write a path as Windows does, whatever this computer is. */
const inContainerForm = (named: string) => named.replaceAll('\\', '/')
