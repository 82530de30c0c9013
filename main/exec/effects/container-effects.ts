import { databasePrograms } from './database-effects.ts'
import type { JudgedEffect } from './judged-effect.ts'
import { type ProgramCall, valuesOf } from './program-call.ts'

export const containerPrograms = ['docker', 'docker-compose', 'podman', 'nerdctl']
const startedInContainers = [...databasePrograms, 'sh', 'bash']

/** What happens in a container ends with it, but for what a database there holds, and for folders of this computer. */
export function containerEffects({ args, changing, looking, starting }: ProgramCall): readonly JudgedEffect[] {
  const [option = '', server = ''] = /=/.test(args[0] ?? '') ? args[0]!.split('=') : args
  if (/^(?:-[cH]|--context|--host)$/.test(option) && !/^(?:default$|unix:)/.test(server)) return [{ effect: 'leaves' }]
  const started = args.findIndex((arg, index) => index > 1 && startedInContainers.includes(arg))
  const losses = started < 0 ? [] : starting(args.slice(started)).filter(({ effect }) => effect === 'loses')
  // Names without a path are volumes of its own.
  const mounts = valuesOf(args, '-v', '--volume', '--mount').flatMap((mount) => {
    const source = /(?:^|,)(?:source|src)=([^,]*)/.exec(mount)?.[1] ?? mount.split(':')[0]!
    if (!/[/~.]/.test(source)) return []
    return /[:,](?:ro|readonly)\b/.test(mount) ? looking(source) : changing(source)
  })
  return [...losses, ...mounts, ...(args.includes('--privileged') ? [{ effect: 'changesOutside' } as const] : [])]
}
