import path from 'node:path'
import type { ContainerBinding } from '../host.ts'

const usualWorkdir = '/app'

/** Where this computer mirrors a file of a container. One outside the container's working folder keeps its path. */
export function toHostMirrorPath({ containerWorkdir, hostMirrorDir }: ContainerBinding, named: string): string {
  const workdir = containerWorkdir || usualWorkdir
  const inside = path.posix.relative(workdir, path.posix.resolve(workdir, named.replaceAll('\\', '/')))
  const isOutside = inside === '..' || inside.startsWith('../')
  return isOutside ? named : path.join(hostMirrorDir, inside)
}
